// Runs the same work on this system's indexed files and on its peers, with 1, 4 and 8 processes, and prints
// calls per second and how often faster we are. Then 100 and 400 processes insert into one of our files: how
// much they do together, and how many processors that keeps busy.
#include <spawn.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <map>
#include <random>
#include <thread>
#include <vector>

#include "peers.h"

using clock_type = std::chrono::steady_clock;

// Set in main before the first fork, so the children inherit the value.
static unsigned records = 200000;
// The index is the phase number used throughout; the COBOL program gets the name itself as its
// first argument.
const char* const phases[] = {"insert", "read", "next", "rewrite"};

namespace {

// A null open marks a peer that runs as programs of its own, through run_cobol.
struct peer {
    const char* name;
    std::unique_ptr<store> (*open)(const std::string& directory, bool create);
};

// Lies in memory shared by the parent and its forked children. The barrier starts them together,
// and the counters bring back their results.
struct gate {
    pthread_barrier_t start;
    std::atomic<int> at_work, failed;
    std::atomic<long> processor_time;  // of the work alone, in microseconds
};

struct pace {
    double calls = 0;  // a second; 0: it has failed
    double processors = 0;
};

}  // namespace

// Calls of one process. The inserts are shared out, the other phases are not: with 200000 records
// and 8 processes each makes 25000 inserts, but 200000 reads and 100000 rewrites.
static unsigned calls_of(int phase, int processes) {
    return phase == 0 ? records / static_cast<unsigned>(processes) : phase == 3 ? records / 2 : records;
}

// Does the calls of one process in one phase and stops at the first that fails.
static bool work(store& store, int phase, unsigned process, unsigned processes, unsigned calls) {
    // Each process draws its own repeatable sequence. A seed of 0 would count as 1 and give
    // processes 0 and 1 the same one.
    std::minstd_rand random(process + 1);
    bench_record record;
    if (phase == 2 && !store.first()) return false;
    for (unsigned call = 0; call < calls; call++) {
        bool done = true;
        switch (phase) {
            // The processes take turns in the numbers, so no two insert the same: of 4 processes,
            // process 1 inserts 1, 5, 9 and so on.
            case 0: done = store.insert(make_record(call * processes + process)); break;
            case 2: done = store.next(record); break;
            default:
                // Draws below the number of records. The default of 200000 divides evenly by 4 and
                // 8, so the insert phase has covered that whole range.
                set_number(record, static_cast<unsigned>(random()) % records);
                done = store.read(record);
                if (phase == 3) {
                    // Only the rest changes; name and group stay as read. The LMDB and SQLite
                    // peers rely on this, as their rewrites leave the indexes alone.
                    std::snprintf(record.rest, sizeof record.rest, "%u", call);
                    done = done && store.rewrite(record);
                }
        }
        if (!done) return std::printf("call %u of %s failed\n", call, phases[phase]), false;
    }
    return true;
}

// User and system time of this process together, in microseconds.
static long processor_time() {
    struct rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    const auto microseconds = [](const timeval& time) { return time.tv_sec * 1'000'000 + time.tv_usec; };
    return microseconds(usage.ru_utime) + microseconds(usage.ru_stime);
}

// Runs one phase in forked processes and measures it from the moment all have opened their store
// until the last has done its calls. Opening and closing stay outside the time.
static pace run_phase(const peer& peer, const std::string& directory, int phase, int processes) {
    // Shared and anonymous: parent and children see the same memory after fork, without a file
    // behind it.
    void* memory = mmap(nullptr, sizeof(gate), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    // The word struct is needed because the variable hides the type's name. The parentheses set
    // the counters to zero.
    gate* gate = new (memory) struct gate();
    pthread_barrierattr_t shared;
    pthread_barrierattr_init(&shared);
    // Without this attribute the barrier would be defined only for threads of one process.
    pthread_barrierattr_setpshared(&shared, PTHREAD_PROCESS_SHARED);
    // One more than the children, since the parent waits too and starts its clock when all are
    // ready.
    pthread_barrier_init(&gate->start, &shared, static_cast<unsigned>(processes) + 1);
    gate->at_work = processes;
    unsigned calls = calls_of(phase, processes);
    for (int process = 0; process < processes; process++) {
        // The parent goes on forking; what follows in the loop is done by the child, up to its
        // _exit.
        if (fork() != 0) continue;
        // Opened after the fork, so that each process has its own connection; SQLite and LMDB
        // forbid carrying one across.
        std::unique_ptr<store> store = peer.open(directory, false);
        pthread_barrier_wait(&gate->start);
        const long before = processor_time();
        if (!work(*store, phase, static_cast<unsigned>(process), static_cast<unsigned>(processes), calls))
            gate->failed++;
        gate->processor_time += processor_time() - before;
        // Counted down before the store is closed, and after the processor time is added, so the
        // parent finds that sum complete.
        gate->at_work--;
        store.reset();
        // Leaves without flushing the output buffer copied from the parent, whose text would
        // otherwise appear twice.
        _exit(0);
    }
    pthread_barrier_wait(&gate->start);
    clock_type::time_point start = clock_type::now();
    while (gate->at_work > 0) std::this_thread::sleep_for(std::chrono::microseconds(200));
    // Taken before the children are reaped. The polling above may notice the end some 200
    // microseconds late.
    double seconds = std::chrono::duration<double>(clock_type::now() - start).count();
    while (wait(nullptr) > 0) continue;
    pace pace;
    // One failed process leaves the whole pace at 0. Otherwise 4 processes with 200000 calls each
    // in 2 seconds make 400000 a second, and 6 seconds of processor time in them make 3 processors
    // busy.
    if (gate->failed == 0)
        pace = {calls * static_cast<double>(processes) / seconds,
                static_cast<double>(gate->processor_time) * 1e-6 / seconds};
    munmap(memory, sizeof(struct gate));
    return pace;
}

#ifdef PEER_cobol
// Starts the program without waiting for it; run_cobol collects it with wait. The arguments come
// by value because posix_spawn wants pointers to writable characters, ended by a null.
static void start_cobol(std::vector<std::string> arguments) {
    std::vector<char*> words = {const_cast<char*>(PEER_cobol)};
    for (std::string& argument : arguments) words.push_back(argument.data());
    words.push_back(nullptr);
    pid_t child;
    if (posix_spawn(&child, PEER_cobol, nullptr, nullptr, words.data(), environ) != 0)
        std::puts("cannot start COBOL");
}

// COBOL processes start by themselves, which costs them some milliseconds of each phase. They see each
// other's changes only with DB_HOME, but with that every read crashes (3.1.2): so they read without, and
// several cannot rewrite.
static double run_cobol(const std::string& directory, int phase, int processes) {
    // The started programs inherit this directory; no argument names it. main has to leave it
    // again before it removes it.
    std::filesystem::current_path(directory);
    unsetenv("DB_HOME");
    if (phase == 0 && processes > 1) setenv("DB_HOME", directory.c_str(), 1);
    // A rate of 0 is printed as a dash.
    if (phase == 3 && processes > 1) return 0;
    // The file must be complete before the inserting processes start, hence the wait.
    if (phase == 0) {
        start_cobol({"create", "0", "0", "0", "0"});
        wait(nullptr);
    }
    unsigned calls = calls_of(phase, processes);
    clock_type::time_point start = clock_type::now();
    for (int process = 0; process < processes; process++)
        start_cobol({phases[phase], std::to_string(process), std::to_string(processes), std::to_string(calls),
                     std::to_string(records)});
    // The statuses are merged, so a single program that ends badly makes the rate 0.
    int status, failed = 0;
    while (wait(&status) > 0) failed |= status;
    double seconds = std::chrono::duration<double>(clock_type::now() - start).count();
    return failed ? 0 : calls * static_cast<double>(processes) / seconds;
}
#endif

// Our own files must stay first: main measures the others against the first entry, and run_crowds
// uses it alone.
const peer peers[] = {
    {"talven", open_isam},
#ifdef PEER_sqlite
    {"sqlite", open_sqlite},
#endif
#ifdef PEER_bdb
    {"bdb", open_bdb},
#endif
#ifdef PEER_lmdb
    {"lmdb", open_lmdb},
#endif
#ifdef PEER_cobol
    {"cobol", nullptr},
#endif
};

// Other programs disturb the processes of a crowd much, so the best of some turns counts.
static pace run_crowd(const peer& peer, const std::string& directory, int processes) {
    pace best;
    for (int turn = 0; turn < 3; turn++) {
        // Each turn starts with an empty directory, since it inserts the same numbers again.
        std::filesystem::remove_all(directory);
        std::filesystem::create_directory(directory);
        // The returned store is destroyed at once, so the parent holds no open file when it forks.
        peer.open(directory, true);
        const pace now = run_phase(peer, directory, 0, processes);
        // A failed turn has 0 calls and so can't replace the best.
        if (now.calls > best.calls) best = now;
    }
    return best;
}

static void run_crowds(const std::string& directory) {
    std::printf(
        "\ntogether into one file: thousand inserts a second (part of what one makes), processors busy\n");
    // What one process makes is the measure for the crowds: a crowd at half that speed prints
    // 0.50.
    const double alone = run_crowd(peers[0], directory, 1).calls;
    for (int processes : {100, 400}) {
        const pace crowd = run_crowd(peers[0], directory, processes);
        std::printf("%-8s %4d %6.0f (%.2f) %5.1f\n", peers[0].name, processes, crowd.calls / 1000,
                    crowd.calls / alone, crowd.processors);
        std::fflush(stdout);
    }
    std::filesystem::remove_all(directory);
}

int main(int count, char** arguments) {
    std::string parent = count > 1 ? arguments[1] : std::filesystem::temp_directory_path().string();
    if (count > 2) records = static_cast<unsigned>(std::atoi(arguments[2]));
    std::printf("%-8s %4s %12s %12s %12s %12s   thousand calls a second (talven is faster by)\n", "", "proc",
                phases[0], phases[1], phases[2], phases[3]);
    for (int processes : {1, 4, 8}) {
        double ours[4] = {};
        for (const peer& peer : peers) {
            std::string directory = parent + "/isam_bench";
            std::filesystem::remove_all(directory);
            std::filesystem::create_directory(directory);
            if (peer.open) peer.open(directory, true);
            std::printf("%-8s %4d", peer.name, processes);
            // The order matters: the first phase fills the file that the other three read and
            // change.
            for (int phase = 0; phase < 4; phase++) {
                double rate = 0;
                if (peer.open) rate = run_phase(peer, directory, phase, processes).calls;
#ifdef PEER_cobol
                if (!peer.open) rate = run_cobol(directory, phase, processes);
#endif
                if (&peer == peers) ours[phase] = rate;
                // For a rate of 0 the format has no place for the number, and printf ignores the
                // extra argument.
                std::printf(rate > 0 ? " %6.0f" : "      -", rate / 1000);
                // Ours divided by theirs: 300 thousand against 100 thousand prints x3.0.
                if (&peer != peers && rate > 0)
                    std::printf(" x%-4.1f", ours[phase] / rate);
                else
                    std::printf("      ");
                std::fflush(stdout);
            }
            std::printf("\n");
            // run_cobol may have changed into the directory that is removed next.
            std::filesystem::current_path("/");
            std::filesystem::remove_all(directory);
        }
    }
    run_crowds(parent + "/isam_bench");
}
