// log_cost [INSERTS]: how many records the driver of indexed files inserts with a permanent transaction log
// in the time in which the files alone take ten, what eight writers of eight files make together where one
// makes a hundred, and what a transaction of one insert takes without a permanent log. The best of some turns
// counts, since other programs disturb.
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>

#include "dbaccess/log/trans_log.h"
#include "dbaccess/remote/server_link.h"

using clock_type = std::chrono::steady_clock;
constexpr int record_length = 100;
// Flags of 0 allow no duplicates; the key is the first 8 characters, which measure fills with the
// id.
const is_key_desc key{0, 1, {{0, 8, CHARTYPE}}};

// Seconds for one insert.
template <typename Insert>
static double measure(int inserts, Insert insert) {
    std::uint8_t record[record_length + 1];
    std::memset(record, ' ', sizeof record);
    const auto start = clock_type::now();
    for (long i = 0; i < inserts; ++i) {
        char id[20];
        // Scatters the ids over the file instead of inserting them in order. 7919 is prime, so
        // each id comes once unless it divides the number of inserts: 100000 gives 0, 7919, 15838
        // and so on.
        std::snprintf(id, sizeof id, "%08ld", i * 7919 % inserts);
        // Copies the eight digits without the terminating zero.
        std::memcpy(record, id, 8);
        if (insert(record) != 0) {
            std::printf("insert failed: %d\n", iserrno);
            // In a forked writer this becomes the status that drivers_with_log looks at.
            std::exit(1);
        }
    }
    return std::chrono::duration<double>(clock_type::now() - start).count() / inserts;
}

// The base of the comparison: calls the files directly, with neither driver nor log.
static double files_alone(int inserts) {
    // The turn before has left its file behind.
    iserase("alone");
    // isbuild leaves the new file open for this process alone, so it is closed and opened again
    // without the exclusive lock.
    isclose(isbuild("alone", record_length, &key, ISINOUT + ISEXCLLOCK));
    const int handle = isopen("alone", ISINOUT + ISMANULOCK);
    const double seconds = measure(inserts, [&](std::uint8_t* record) { return iswrcurr(handle, record); });
    isclose(handle);
    return seconds;
}

// Only refers to the path and to the global key, so the caller's path must live until io_cisam
// returns.
static io_call file_call(io_op op, io_mode mode, std::string_view path) {
    return {.op = op, .mode = mode, .path = path, .length = record_length, .keys = {&key, 1}};
}

// Runs in a forked writer, so the log set here is not set in the parent. The result of measure is
// dropped because the parent times all writers together.
static void insert_with_log(const std::string& path, int inserts) {
    _trans_def = new_trans_def("log");
    const int handle = io_cisam(file_call(io_op::open, 0, path));
    measure(inserts, [&](std::uint8_t* record) {
        return io_cisam({.op = io_op::write, .handle = handle, .record = record, .length = record_length});
    });
}

// Seconds for one insert of all writers together; each has a process and a file of his own.
static double drivers_with_log(int writers, int inserts) {
    std::filesystem::remove("log");
    // Makes an empty log and closes it at once, so each turn starts with a log of the same size.
    std::ofstream{"log"};
    const auto path = [](int writer) { return "logged" + std::to_string(writer); };
    // The files are made one after another before the clock starts, so their creation doesn't
    // count.
    for (int writer = 0; writer < writers; ++writer)
        io_cisam({.op = io_op::close, .handle = io_cisam(file_call(io_op::open, mode_create, path(writer)))});
    // From here on the time holds the forks, the opening of log and files, and the wait for the
    // slowest writer.
    const auto start = clock_type::now();
    for (int writer = 0; writer < writers; ++writer)
        if (fork() == 0) {
            insert_with_log(path(writer), inserts);
            _exit(0);
        }
    for (int status = 0; wait(&status) > 0;)
        if (status != 0) std::exit(1);
    // Eight writers with 100000 inserts each in 0.8 seconds give 1 microsecond an insert.
    return std::chrono::duration<double>(clock_type::now() - start).count() / inserts / writers;
}

static double small_transactions(int inserts) {
    // Makes sure that this process has no permanent log while it measures.
    _trans_def.reset();
    const int handle = io_cisam(file_call(io_op::open, mode_create, "small"));
    const double seconds = measure(inserts, [&](std::uint8_t* record) {
        // The results are merged, so a failure of begin, write or commit stops the measurement.
        // The commit is made in either case.
        int result = io_cisam({.op = io_op::begin});
        result |= io_cisam({.op = io_op::write,
                            .mode = mode_in_trans,
                            .handle = handle,
                            .record = record,
                            .length = record_length});
        return result | io_cisam({.op = io_op::commit});
    });
    io_cisam({.op = io_op::close, .handle = handle});
    return seconds;
}

int main(int count, char** arguments) {
    const int inserts = count > 1 ? std::atoi(arguments[1]) : 100'000;
    use_network = 0;
    const auto directory = std::filesystem::temp_directory_path() / "log_cost";
    std::filesystem::create_directory(directory);
    // The files and the log have relative names, so they land here and go with the directory at
    // the end.
    std::filesystem::current_path(directory);
    // One second an insert, far above a usual result, so the first turn replaces it.
    double alone = 1, logged = 1, together = 1, small = 1;
    // The four measurements take turns, so a disturbance of some seconds doesn't spoil all turns
    // of one of them.
    for (int turn = 0; turn < 7; ++turn) {
        alone = std::min(alone, files_alone(inserts));
        logged = std::min(logged, drivers_with_log(1, inserts));
        together = std::min(together, drivers_with_log(8, inserts));
        small = std::min(small, small_transactions(inserts / 10));
    }
    // With 2 us alone and 4 us with the log, this prints 5.0 where the files make ten.
    std::printf("files alone %.2f us, driver with log %.2f us an insert: %.1f where the files make ten\n",
                alone * 1e6, logged * 1e6, 10 * alone / logged);
    // With 4 us for one writer and 1 us for eight together, this prints 400.
    std::printf("eight writers %.2f us an insert: %.0f where one makes a hundred\n", together * 1e6,
                100 * logged / together);
    std::printf("a transaction of one insert without a permanent log: %.2f us\n", small * 1e6);
    std::filesystem::remove_all(directory);
}
