// What the tests of the indexed files share: a directory that disappears, child processes, records that show
// whether they are whole.
#pragma once

#include <gtest/gtest.h>
#include <sched.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/mount.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <random>
#include <string>

#include "dbaccess/isam/check.h"
#include "dbaccess/isam/handles.h"
#include "dbaccess/isam/isam.h"
#include "tests/support/user_namespace.h"

struct scratch_directory {
    std::filesystem::path path;

    explicit scratch_directory(const std::string& parent = std::filesystem::temp_directory_path()) {
        std::string name = parent + "/isamXXXXXX";
        path = mkdtemp(name.data());
    }
    ~scratch_directory() {
        iscleanup();
        std::filesystem::remove_all(path);
    }
    std::string file(const std::string& name) const { return path / name; }
};

// Memory that parent and children see; it outlives children that get killed.
template <class shared_data>
struct shared {
    shared_data* data;
    shared() {
        void* memory =
            mmap(nullptr, sizeof(shared_data), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
        data = new (memory) shared_data();
    }
    ~shared() { munmap(data, sizeof(shared_data)); }
    shared_data* operator->() const { return data; }
};

// Runs `work` in a child process, which ends with what it returns.
template <class worker>
pid_t start_child(worker work) {
    pid_t child = fork();
    if (child != 0) return child;
    _exit(work());
}

inline int wait_for(pid_t child) {
    int status = 0;
    waitpid(child, &status, 0);
    return status;
}

// Only memory-backed storage of its own can really be filled up. For a child process, which alone sees it.
inline constexpr int cannot_mount = 77;  // its exit status otherwise
inline bool mount_small_disk(const std::string& directory, const std::string& size) {
    return enter_user_namespace() && unshare(CLONE_NEWNS) == 0 &&
           mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
           mount("none", directory.c_str(), "tmpfs", 0, ("size=" + size).c_str()) == 0;
}

inline void fill_disk(const std::string& name) {
    std::ofstream filler(name);
    while (filler << std::string(1000, 'x') << std::flush) continue;
}

// Every index fits the records. Returns the faults. `file_use::check` finds them without writing anything.
inline std::string faults_of(const std::string& path, file_use use = file_use::change) {
    isam_file* file = nullptr;
    const bool alone = use != file_use::check;
    if (int error = open_file(path, use, alone, file)) return "cannot be opened: " + std::to_string(error);
    std::string faults;
    verify_indexes(*file, [&](const std::string& line) { faults += line + "\n"; });
    close_file(*file, alone);
    return faults;
}

// The same in every run, unless the environment gives another.
inline std::uint32_t random_seed() {
    const char* given = getenv("ISAM_SEED");
    std::uint32_t seed = given != nullptr ? static_cast<std::uint32_t>(std::stoul(given)) : 20061;
    std::printf("ISAM_SEED=%u\n", seed);
    return seed;
}
