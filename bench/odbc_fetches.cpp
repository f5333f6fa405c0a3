// The client of bench/odbc_speed: reads the same rows from the SQL server and from PostgreSQL, in turns, and
// compares the best of three runs.
//   odbc_fetches PORT SERVER-PID CONNECT-STRING PASSWORD POSTGRESQL-CONNECTION ROWS
#include <libpq-fe.h>
#include <sched.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <memory>

#include "tests/support/odbc_client.h"

// Times one query against two servers, first with rows asked for in groups of 1000, then one by
// one with all processes on a single processor. Each timed run also adds up the amounts, and the
// totals must agree before a speed counts. At the end it reads how much private memory the server
// process holds while a statement is open. The exit status is 0 if both speeds and the memory keep
// their limits, 1 if one does not, and 2 if the measurement itself fails.
const std::string query = "select nr, code, amount, note from sale";
// The column counts from 0 in the select list of the query, so 2 is the amount.
constexpr int amount_column = 2, sent_ahead = 1000, most_megabytes = 32;

static void require(bool holds, const char* what) {
    if (holds) return;
    std::fprintf(stderr, "odbc_fetches: %s\n", what);
    std::exit(2);
}

// Four bytes, highest first, which is how both readers get the amount; text would not do here.
static std::int64_t amount_at(const char* bytes) {
    return get_be32(reinterpret_cast<const std::uint8_t*>(bytes));
}

// Both return the total of the amounts of so many rows, asked for in groups.
static std::int64_t read_ours(odbc_client& client, int rows, int group) {
    const int statement = client.new_statement();
    require(client.request(odbc_execute, statement, query).status == 0, "the server refuses the query");
    // Looked up once, since the amount is taken from the same place in each row.
    const int offset = client.columns(statement).at(amount_column).offset;
    std::string fetches;
    // A group of fetches goes out in one piece before the first reply is read, so it costs one
    // round trip. With a group of 1 each row costs its own.
    for (int i = 0; i < group; ++i) fetches += odbc_client::message(odbc_fetch, statement);
    std::int64_t total = 0;
    for (int done = 0; done < rows; done += group) {
        client.send_bytes(fetches);
        // As many replies are read as fetches were sent, or the next request would meet a leftover
        // one. A fetch past the end adds nothing: 2500 rows in groups of 1000 send 3000 fetches.
        for (int i = 0; i < group; ++i)
            if (const odbc_reply row = client.reply(); row.status == 0) total += amount_at(&row.data[offset]);
    }
    client.request(odbc_drop, statement);
    return total;
}

static std::int64_t read_theirs(PGconn* connection, int rows, int group) {
    // A cursor lives only inside a transaction, hence the BEGIN. BINARY delivers the bytes that
    // amount_at expects instead of digits.
    PQclear(PQexec(connection, ("BEGIN; DECLARE sales BINARY NO SCROLL CURSOR FOR " + query).c_str()));
    const std::string fetch = "FETCH " + std::to_string(group) + " FROM sales";
    std::int64_t total = 0;
    for (int done = 0; done < rows; done += group) {
        const std::unique_ptr<PGresult, decltype(&PQclear)> result(PQexec(connection, fetch.c_str()),
                                                                   PQclear);
        // The last group may be smaller, so the result's own count is used.
        for (int i = 0, count = PQntuples(result.get()); i < count; ++i)
            total += amount_at(PQgetvalue(result.get(), i, amount_column));
    }
    // Ends the transaction and with it the cursor, so the next run can declare the same name.
    PQclear(PQexec(connection, "COMMIT"));
    return total;
}

// Runs the reader once and hands its total back through the reference. 100000 rows in half a
// second give 200000.
template <class Read>
static double rows_a_second(int rows, std::int64_t& total, Read read) {
    const auto start = std::chrono::steady_clock::now();
    total = read();
    return rows / std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// The two sides take turns and each keeps its best run.
static bool compare(odbc_client& client, PGconn* connection, int rows, int group, double least_ratio) {
    double ours = 0, theirs = 0;
    for (int run = 0; run < 3; ++run) {
        std::int64_t our_total = 0, their_total = 0;
        ours = std::max(ours, rows_a_second(rows, our_total, [&] { return read_ours(client, rows, group); }));
        theirs = std::max(
            theirs, rows_a_second(rows, their_total, [&] { return read_theirs(connection, rows, group); }));
        // Equal totals show that both read the same amounts; the second condition rules out that
        // both read nothing.
        require(our_total == their_total && our_total > 0, "the totals differ");
    }
    std::printf(
        "%4d at a time   zordbc %8.0f rows/s   PostgreSQL %8.0f rows/s   %.2f times (at least %.1f)\n", group,
        ours, theirs, ours / theirs, least_ratio);
    // With a least ratio of 1.5, 300000 rows against 180000 pass, since 270000 are needed.
    return ours >= least_ratio * theirs;
}

// Binds the processes to the processor on which this one runs now; the number 0 stands for the
// caller. The binding lasts, so main calls this after the comparison in groups.
static void share_one_processor(std::initializer_list<pid_t> processes) {
    cpu_set_t one;
    CPU_ZERO(&one);
    CPU_SET(sched_getcpu(), &one);
    for (const pid_t process : processes)
        require(sched_setaffinity(process, sizeof one, &one) == 0, "can't choose the processor");
}

// The anonymous resident memory that Linux reports for the process, in kilobytes. Without such a
// line the result is 0.
static int private_kilobytes(pid_t process) {
    std::ifstream status("/proc/" + std::to_string(process) + "/status");
    int kilobytes = 0;
    for (std::string word; status >> word;)
        if (word == "RssAnon:") status >> kilobytes;
    return kilobytes;
}

int main(int count, char** arguments) {
    require(count == 7, "started by bench/odbc_speed");
    const int server = std::atoi(arguments[2]), rows = std::atoi(arguments[6]);
    odbc_client client(std::atoi(arguments[1]));
    require(client.log_in(arguments[3], arguments[4]).status == 0, "can't log in to the server");
    const std::unique_ptr<PGconn, decltype(&PQfinish)> connection(PQconnectdb(arguments[5]), PQfinish);
    require(PQstatus(connection.get()) == CONNECTION_OK, "can't connect to PostgreSQL");

    const bool fast_in_groups = compare(client, connection.get(), rows, sent_ahead, 1.5);
    share_one_processor({0, server, PQbackendPID(connection.get())});
    // A tenth of the rows, because each one now takes a round trip.
    const bool fast_singly = compare(client, connection.get(), rows / 10, 1, 1.0);

    const int statement = client.new_statement();
    client.request(odbc_execute, statement, query + " where nr >= " + arguments[6] + " or amount < 0");
    // The statement has run, made one fetch and is not dropped, so what the server holds for it is
    // part of the memory read next.
    client.request(odbc_fetch, statement);
    const int kilobytes = private_kilobytes(server);
    std::printf("private memory of the connection: %.1f MB (under %d)\n", kilobytes / 1024.0, most_megabytes);
    return fast_in_groups && fast_singly && kilobytes < most_megabytes * 1024 ? 0 : 1;
}
