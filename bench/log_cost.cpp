// log_cost [INSERTS]: how many records the driver of indexed files inserts with a permanent transaction log
// in the time in which the files alone take ten. The best of some turns counts, since other programs
// disturb.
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
static constexpr int record_length = 100;
static const is_key_desc key{0, 1, {{0, 8, CHARTYPE}}};

// Seconds for one insert.
template <typename Insert>
static double measure(int inserts, Insert insert) {
    std::uint8_t record[record_length + 1];
    std::memset(record, ' ', sizeof record);
    const auto start = clock_type::now();
    for (long i = 0; i < inserts; ++i) {
        char id[20];
        std::snprintf(id, sizeof id, "%08ld", i * 7919 % inserts);
        std::memcpy(record, id, 8);
        if (insert(record) != 0) {
            std::printf("insert failed: %d\n", iserrno);
            std::exit(1);
        }
    }
    return std::chrono::duration<double>(clock_type::now() - start).count() / inserts;
}

static double files_alone(int inserts) {
    iserase("alone");
    isclose(isbuild("alone", record_length, &key, ISINOUT + ISEXCLLOCK));
    const int handle = isopen("alone", ISINOUT + ISMANULOCK);
    const double seconds = measure(inserts, [&](std::uint8_t* record) { return iswrcurr(handle, record); });
    isclose(handle);
    return seconds;
}

static double driver_with_log(int inserts) {
    std::ofstream{"log"};
    _trans_def = new_trans_def("log");
    const int handle = io_cisam({.op = io_op::open,
                                 .mode = mode_create,
                                 .path = "logged",
                                 .length = record_length,
                                 .keys = {&key, 1}});
    const double seconds = measure(inserts, [&](std::uint8_t* record) {
        return io_cisam({.op = io_op::write, .handle = handle, .record = record, .length = record_length});
    });
    io_cisam({.op = io_op::close, .handle = handle});
    free_trans_def();
    return seconds;
}

int main(int count, char** arguments) {
    const int inserts = count > 1 ? std::atoi(arguments[1]) : 100'000;
    use_network = 0;
    const auto directory = std::filesystem::temp_directory_path() / "log_cost";
    std::filesystem::create_directory(directory);
    std::filesystem::current_path(directory);
    double alone = 1, logged = 1;
    for (int turn = 0; turn < 7; ++turn) {
        alone = std::min(alone, files_alone(inserts));
        logged = std::min(logged, driver_with_log(inserts));
    }
    std::printf("files alone %.2f us, driver with log %.2f us an insert: %.1f where the files make ten\n",
                alone * 1e6, logged * 1e6, 10 * alone / logged);
    std::filesystem::remove_all(directory);
}
