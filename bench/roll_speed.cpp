// roll_speed [INSERTS]: the rate at which zorroll -F replays logged inserts, beside that at which the indexed
// files take the same records directly, and the memory that it needs. The best of some turns counts, since
// other programs disturb.
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "dbaccess/log/trans_log.h"
#include "dbaccess/remote/server_link.h"

// The key is the first 8 characters of the record, just where insert_all writes its digits.
constexpr int record_length = 100;
// 64 << 20 is 67,108,864 bytes. The closing printf in main names 64 MB as fixed text, so the two
// change together.
constexpr rlim_t memory_limit = 64 << 20;
const is_key_desc key{0, 1, {{0, 8, CHARTYPE}}};

template <typename Insert>
static int insert_all(int inserts, Insert insert) {
    std::string record(record_length, ' ');
    for (long i = 0; i < inserts; ++i) {
        // Spreads the keys instead of inserting them in ascending order. With 1,000,000 inserts, i
        // = 1 gives 00007919 and i = 127 gives 1,005,713 % 1,000,000, so 00005713. As 7919 is
        // prime, the numbers are all different unless `inserts` is a multiple of it.
        for (long digits = i * 7919 % inserts, at = 8; at-- > 0; digits /= 10)
            record[static_cast<std::size_t>(at)] = static_cast<char>('0' + digits % 10);
        if (insert(reinterpret_cast<std::uint8_t*>(record.data())) != 0) return 1;
    }
    return 0;
}

// Seconds that a process of its own takes for it.
template <typename Work>
static double measure(Work work) {
    const auto start = std::chrono::steady_clock::now();
    // The child leaves with _exit, so it neither flushes output buffered by the parent nor runs
    // its exit handlers. The result of `work` becomes the exit status, and anything but 0 ends the
    // benchmark.
    if (fork() == 0) _exit(work());
    int status = 0;
    if (wait(&status) < 0 || status != 0) {
        std::printf("failed with status %d\n", status);
        std::exit(1);
    }
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

static int insert_with_log(int inserts) {
    const std::string path = std::filesystem::absolute("orders");
    _trans_def = new_trans_def("log");
    const int handle = io_cisam(
        {.op = io_op::open, .mode = mode_create, .path = path, .length = record_length, .keys = {&key, 1}});
    return tr_fopen(handle, path, 'I') | insert_all(inserts, [&](std::uint8_t* record) {
               return io_cisam(
                   {.op = io_op::write, .handle = handle, .record = record, .length = record_length});
           });
}

static int insert_directly(int inserts) {
    const int handle = isbuild("orders", record_length, &key, ISINOUT + ISEXCLLOCK);
    // The inserts are over before isclose gives up the handle. A failure of either makes the
    // result nonzero.
    const int result = insert_all(inserts, [&](std::uint8_t* record) { return iswrcurr(handle, record); });
    return result | isclose(handle);
}

// The limit counts all memory but that of shared files.
static int roll_forward() {
    const rlimit limit{memory_limit, memory_limit};
    // Both the limit and the redirected output outlast execl, so they apply to zorroll. execl
    // returns only when it fails, and its -1 then reaches `measure` as a nonzero status.
    if (setrlimit(RLIMIT_DATA, &limit) != 0 || !std::freopen("/dev/null", "w", stdout)) return 1;
    return execl(built_installation "/bin/zorroll", "zorroll", "-F", "log", nullptr);
}

int main(int count, char** arguments) {
    const int inserts = count > 1 ? std::atoi(arguments[1]) : 1'000'000;
    use_network = 0;
    setenv("TALVEN", built_installation, 1);
    // The children inherit this working directory, so relative names such as "orders" and "log"
    // mean the same files in each of them.
    char directory[] = "/var/tmp/roll_speed.XXXXXX";  // zorroll passes over /tmp
    if (!mkdtemp(directory) || chdir(directory) != 0) return 1;
    std::ofstream{"log"};
    std::ofstream(".zor_db") << "locked=Benchmark\n";
    // Runs once to write the log that all turns replay, and its time is dropped. It also leaves an
    // "orders" file, which the first iserase removes.
    measure([&] { return insert_with_log(inserts); });
    double direct = 1e9, rolled = 1e9;
    for (int turn = 0; turn < 5; ++turn) {
        iserase("orders");
        direct = std::min(direct, measure([&] { return insert_directly(inserts); }));
        // The replay must start without the file that the direct inserts have just built.
        iserase("orders");
        rolled = std::min(rolled, measure(roll_forward));
    }
    std::printf("%d inserts: directly %.2f s, rolled forward %.2f s within 64 MB: %.2f of the rate\n",
                inserts, direct, rolled, direct / rolled);
    std::filesystem::remove_all(directory);
}
