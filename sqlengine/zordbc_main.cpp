// zordbc: the server through which ODBC clients read the firm's data in SQL.
#include "lib/standard_files.h"
#include "sqlengine/server/server.h"

int main(int count, char** arguments) {
    fill_standard_files();
    return run_odbc_server(count, arguments);
}
