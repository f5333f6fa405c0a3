// The SQL server: a daemon that only accepts connections, and a process for each of them, which logs its
// client in, becomes that user and answers his requests.
#pragma once

int run_odbc_server(int count, char** arguments);

// Returns only when the client is logged in. While debugging, the process needn't be able to become the user.
void odbc_login(bool debugging);
// Returns when the client has disconnected or left; all its statements are dropped then.
void odbc_requests();
