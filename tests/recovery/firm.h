// For tests of recovery: an installation, a logged database and programs that work in it. They lie in
// /var/tmp, since zorroll passes over all that is in /tmp.
#pragma once

#include <atomic>
#include <thread>

#include "dbaccess/remote/server_link.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/site/session_table.h"
#include "lib/text.h"
#include "tests/support/driver_file.h"
#include "tests/support/expect_holds.h"
#include "tests/support/isam_testing.h"
#include "tests/support/log_model.h"
#include "tests/support/terminal_harness.h"

namespace fs = std::filesystem;

inline void make_installation(const std::string& path) {
    ASSERT_EQ(std::system((configuration_script " " + path).c_str()), 0);
    fs::remove_all(path + "/bin");
    for (const std::string folder : {"/", "/lib/"})
        for (const auto& entry : fs::directory_iterator(built_installation + folder))
            if (const auto name = path + folder + entry.path().filename().string(); !fs::exists(name))
                fs::create_symlink(entry.path(), name);
}

struct logged_firm : testing::Test {
    scratch_directory folder{"/var/tmp"};
    const std::string home = folder.file("talven"), data = folder.file("data"), log = folder.file("logs/log");
    std::string output;  // of the last command

    void SetUp() override {
        fs::permissions(folder.path, fs::perms(0755));
        make_installation(home);
        setenv("TALVEN", home.c_str(), 1);
        unsetenv("TMPDIR");
        get_talven();
        use_network = 0;
        _batched = 1;
        for (const char* name : {"data", "logs"}) fs::create_directory(folder.file(name));
        fs::current_path(data);
        std::ofstream{log};
        set_locked(false);
    }
    void TearDown() override { fs::current_path("/"); }

    void set_locked(bool locked) const {
        std::ofstream(data + "/.zor_db") << "logfile=" << log << "\nlogging=yes\n"
                                         << (locked ? "locked=Repair\n" : "");
    }
    // The status of a shell line, which finds the installation's programs.
    int run(const std::string& line) {
        const std::string file = folder.file("output");
        const int status =
            std::system(("PATH=$TALVEN/bin:$PATH; (" + line + ") </dev/null >" + file + " 2>&1").c_str());
        output = file_text(file);
        return WEXITSTATUS(status);
    }
    void back_up() { ASSERT_EQ(run("rm -rf ../backup; cp -a . ../backup"), 0); }
    void restore() {
        ASSERT_EQ(run("rm -f ./*; cp -a ../backup/. ."), 0);
        set_locked(true);
    }

    // A process that logs its changes and is in the session table.
    template <typename Work>
    pid_t start_program(Work work) const {
        return start_child([&] {
            _trans_def = new_trans_def(log);
            zor_utab("books", data);
            return work();
        });
    }
};

// Accounts in two indexed files, with a journal of lines and one of fixed records.
struct ledgers {
    static constexpr int accounts = 30, opening_amount = 1000, length = 40;
    driver_file left, right, lines, fixed;

    explicit ledgers(const std::string& in)
        : left{in + "/ileft", length},
          right{in + "/iright", length},
          lines{in + "/text", length},
          fixed{in + "/sfixed", length} {}
    std::array<driver_file*, 4> all() { return {&left, &right, &lines, &fixed}; }

    static std::string account(int number, long amount) { return text_format("%04d%8ld", number, amount); }
    static long amount_of(const std::string& record) { return std::stol(record.substr(4, 8)); }
    static stored_files contents() { return stored_files({"ileft", "iright", "text", "sfixed"}); }
    static long total() {
        long sum = 0;
        for (const auto& [name, records] : contents().records)
            for (const auto& [number, record] : records) sum += amount_of(record);
        return sum;
    }

    int create() {
        int result = 0;
        for (driver_file* file : all()) result |= file->open(mode_create) | file->close();
        result |= left.open_for_changes();
        for (int number = 0; number < accounts; ++number)
            result |= left.write(account(number, opening_amount));
        return result | left.close();
    }

    // An account that is emptied is closed, one that is missing opened. False when another program is in the
    // way.
    bool move_amount(std::mt19937& random) {
        const bool rightwards = random() % 2;
        driver_file &from = rightwards ? left : right, &to = rightwards ? right : left;
        const int payer = random() % accounts, payee = random() % accounts;
        if (from.lock(account(payer, 0)) != 0) return false;
        const long held = amount_of(from.record), amount = random() % 3 == 0 ? held : held / 2;
        if ((amount == held ? from.remove() : from.rewrite(account(payer, held - amount))) != 0) return false;
        if (to.lock(account(payee, 0)) == 0)
            return to.rewrite(account(payee, amount_of(to.record) + amount)) == 0;
        return iserrno == ISERR_NOT_FOUND && to.write(account(payee, amount)) == 0;
    }

    // For ever with a count below 0, unless something fails.
    int work(std::uint32_t seed, long count, std::atomic<long>* done = nullptr) {
        std::mt19937 random(seed);
        bool failed = false;
        const auto check = [&](const char* step, int result) {
            if (result != 0) std::fprintf(stderr, "%s: error %d\n", step, iserrno);
            failed |= result != 0;
        };
        for (driver_file* file : all()) check("open", file->open_for_changes());
        while (!failed && count-- != 0) {
            check("begin", begin_work());
            const bool moved = move_amount(random) && (random() % 2 || move_amount(random));
            check("write a line", lines.write(std::to_string(random())));
            check("write", fixed.write(std::to_string(random())));
            if (random() % 4 == 0 && fixed.call(io_op::read, mode_first | mode_lock) == 0)
                check("rewrite", fixed.rewrite(std::to_string(random())));
            check("end", moved && random() % 5 != 0 ? commit_work() : roll_back_work());
            for (driver_file* file : {&left, &right, &fixed}) file->call(io_op::release);
            if (done) ++*done;
        }
        return failed;
    }
};

// Says yes to the first question of a zorroll on a terminal.
inline void confirm(terminal& user) {
    user.wait_for("Continue? [Y/N]");
    user.type("y\r");
}

inline int acknowledge_last(terminal& user, const std::string& text) {
    answer(user, text, "\r");
    return user.wait_for_end();
}
