// A death or an error at each single step of one change: afterwards the log tells what the files hold, also
// when those who come next die while they settle it.
#include "dbaccess/log/log_block.h"
#include "tests/support/driver_file.h"
#include "tests/support/isam_testing.h"
#include "tests/support/log_model.h"
#include "tests/support/system_call_faults.h"
#include "tests/support/test_program.h"

namespace {

// The first three exist when a change is tried; the last two do not, so that `create` and
// `create_text` have a file to make.
struct all_files {
    driver_file indexed{"indexed", 40}, fixed{"sequential", 40}, text{"text", 40};
    driver_file new_indexed{"inew", 40}, new_text{"tnew", 40};
};

}  // namespace

// Names all five files of `all_files`, so that one which a change has created shows up as well as
// one it has removed. A file added there has to be added here.
static stored_files contents() {
    return stored_files({"indexed", "sequential", "text", "inew", "tnew"});
}

static int open_all(all_files& f) {
    return f.indexed.open_for_changes() | f.fixed.open_for_changes() | f.text.open_for_changes();
}
static int lock_one(all_files& f) {
    return open_all(f) | f.indexed.lock("0002") | f.fixed.call(io_op::read, mode_first);
}
// Leaves a transaction open in which 0001 has given way to 0007 and 0003 has become 0008, with the
// record 0002 locked for the change to come. A commit or rollback thus has a delete, an insert and
// an update to deal with.
static int change_three(all_files& f) {
    return open_all(f) | begin_work() | f.indexed.lock("0001") | f.indexed.remove() |
           f.indexed.write("0007seven") | f.indexed.lock("0003") | f.indexed.rewrite("0008eight") |
           f.indexed.lock("0002");
}
static int open_log(all_files&) {
    return tr_log_open();
}
static int without_maps(all_files& f) {
    storage_test.no_maps = true;
    return lock_one(f);
}
static int nothing(all_files&) {
    return 0;
}

namespace {

// `prepare` runs before the fault is armed, so that only the steps of `make` are counted. The name
// is more than a label: `check_answer` chooses by it what to expect.
struct one_change {
    const char* name;
    int (*prepare)(all_files&);
    int (*make)(all_files&);
};

const one_change changes[] = {
    {"insert", open_all, [](all_files& f) { return f.indexed.write("0005five"); }},
    {"insert_without_maps", without_maps, [](all_files& f) { return f.indexed.write("0005five"); }},
    {"update", lock_one, [](all_files& f) { return f.indexed.rewrite("0009nine"); }},
    {"delete", lock_one, [](all_files& f) { return f.indexed.remove(); }},
    {"update_in_a_transaction", change_three, [](all_files& f) { return f.indexed.rewrite("0009nine"); }},
    {"begin", nothing, [](all_files&) { return begin_work(); }},
    {"commit", change_three, [](all_files&) { return commit_work(); }},
    {"rollback", change_three, [](all_files&) { return roll_back_work(); }},
    {"append_record", open_all, [](all_files& f) { return f.fixed.write("0005five"); }},
    {"rewrite_record", lock_one, [](all_files& f) { return f.fixed.rewrite(std::string(40, 'x')); }},
    {"append_line", open_all, [](all_files& f) { return f.text.write("a line of text"); }},
    {"create", open_log, [](all_files& f) { return f.new_indexed.open(mode_create | mode_keep); }},
    {"truncate", open_log, [](all_files& f) { return f.indexed.open(mode_create); }},
    {"remove", open_log, [](all_files& f) { return f.indexed.erase(); }},
    {"create_text", open_log, [](all_files& f) { return f.new_text.open(mode_create); }},
    {"truncate_text", open_log, [](all_files& f) { return f.text.open(mode_create); }},
    {"remove_text", open_log, [](all_files& f) { return f.text.erase(); }},
};

// The initial values are what remains of a writer that was killed: he was struck and has not
// ended.
struct outcome {
    bool struck = true, ended = false, half_undone = false;
    int result = 0;
};

class every_step : public record_layer, public testing::WithParamInterface<one_change> {
  protected:
    scratch_directory fast{"/dev/shm"};
    std::optional<stored_files> before;

    void SetUp() override {
        record_layer::SetUp();
        if (wait_for(start_child([] { return system_call_faults::start(call_fault::error, 0) ? 0 : 1; })) !=
            0)
            GTEST_SKIP() << "the system lets nobody watch system calls";
        enter("start");
        all_files f;
        for (driver_file* file : {&f.indexed, &f.fixed, &f.text}) {
            ASSERT_EQ(file->open(mode_create), 0);
            for (const char* record : {"0001one", "0002two", "0003three"}) ASSERT_EQ(file->write(record), 0);
            file->close();
        }
        // An empty log belongs to the files as they are now: `before` is the state from which its
        // records will have to lead to what is found later.
        std::ofstream{"log"};
        before = contents();
    }
    // Goes back to the scratch directory first: the names are relative to it, and the folder to be
    // removed may be the current one.
    void enter(const char* name) {
        std::filesystem::current_path(fast.path);
        std::filesystem::remove_all(name);
        std::filesystem::create_directory(name);
        std::filesystem::current_path(name);
    }
    bool is(std::string_view name) const { return GetParam().name == name; }

    // Without a fault of a call, the process dies at a step between two stores.
    static void arm(std::optional<call_fault> fault, long at) {
        // `at` counts from here. If the preparation has taken 12 steps between stores, 3 means
        // death at step 15.
        if (fault)
            system_call_faults::start(*fault, at);
        else
            storage_test.die_at = storage_test.steps + at;
    }

    outcome make_change(std::optional<call_fault> fault, long at, pid_t& writer) {
        enter("tried");
        std::filesystem::copy(fast.path / "start", ".");
        // Memory that the child shares, as a killed writer can return nothing. The whole outcome
        // is stored only after the change has come back, so `ended` stays false if he dies on the
        // way.
        const shared<outcome> seen;
        writer = start_child([&] {
            _trans_def = new_trans_def("log");
            all_files f;
            if (GetParam().prepare(f) != 0) return 1;
            arm(fault, at);
            seen->result = GetParam().make(f);
            *seen.data = {system_call_faults::stop(), true, tr_half_undone, seen->result};
            return 0;
        });
        const int status = wait_for(writer);
        // A failed preparation shows here as well: it ends with 1 and leaves `ended` false, so
        // that SIGKILL is expected.
        EXPECT_EQ(status, seen->ended ? 0 : SIGKILL);
        return *seen.data;
    }

    static bool slot_is_taken() {
        log_slot slot;
        std::ifstream("log.lok")
            .seekg(log_block_at + offsetof(log_block, slot))
            .read(reinterpret_cast<char*>(&slot), sizeof slot);
        return slot.length != 0;
    }

    // Each one gets a step further than the one before, until one is through.
    static void let_next_owners_die(std::optional<call_fault> fault) {
        for (long at = 1; slot_is_taken(); ++at) {
            ASSERT_LT(at, 1000);
            const int status = wait_for(start_child([&] {
                shared_log log;
                std::uint64_t end = 0;
                if (log.open("log") != 0) return 1;
                // Armed after the opening, so the steps counted are those from `settle` on.
                arm(fault, at);
                const int error = log.settle(end);
                system_call_faults::stop();
                return error;
            }));
            ASSERT_TRUE(status == 0 || status == SIGKILL) << status;
        }
    }

    void check(const outcome& seen, pid_t writer) {
        const stored_files found = contents();
        // A rollback that was cut short leaves the files between two states. `log_model` gets the
        // writer's number for this case only; after a death during a commit, say, the set is
        // empty.
        const bool undoing = seen.half_undone || (is("rollback") && !seen.ended);
        const auto stopped =
            undoing ? std::set{static_cast<std::uint32_t>(writer)} : std::set<std::uint32_t>{};
        const std::string types = record_types("log");
        ASSERT_EQ(log_model(*before, "log", stopped).differences(found), "") << types;
        if (seen.ended) check_answer(seen, found, types);
        // Nothing that was left is in the way.
        for (driver_file file : {all_files().indexed, all_files().new_indexed}) {
            ASSERT_TRUE(file.open() == 0 || (iserrno == ENOENT && file.open(mode_create | mode_keep) == 0))
                << iserrno;
            file.close();
            ASSERT_EQ(faults_of(std::filesystem::absolute(file.name)), "");
        }
    }

    void check_answer(const outcome& seen, const stored_files& found, const std::string& types) {
        // The last record of the log must agree with the answer, both ways: CW stands at its end
        // exactly when the commit returned 0.
        if (is("commit") || is("begin")) {
            EXPECT_EQ(types.ends_with(is("begin") ? "BW " : "CW "), seen.result == 0) << types;
        } else if (is("rollback")) {
            EXPECT_EQ(types.ends_with("RW "), !seen.half_undone) << types;
            EXPECT_EQ(seen.result == 0, !seen.half_undone);
        } else if (is("update_in_a_transaction")) {
            // The transaction is still open when the writer ends, and its changes stay in the
            // file, so a successful rewrite is found there. No other step writes a key 0009.
            EXPECT_EQ(found.records.at("indexed").at(2).starts_with("0009"), seen.result == 0);
        } else if (seen.result == 0) {
            EXPECT_NE(found, *before);
        } else if (!is("create") && !is("truncate") && !is("append_record") && !is("rewrite_record")) {
            EXPECT_EQ(found, *before);  // the others can fail after the change: to open, to find their place
        }
    }

    // Some calls are made only once in a tick of the clock.
    void try_every_step(std::optional<call_fault> fault) {
        for (const int pace : {0, 1}) {
            SCOPED_TRACE(pace == 0 ? "within one tick" : "with ever new ticks");
            storage_test.tick_pace = pace;
            try_steps(fault);
        }
        // The settings are global and would reach the next test.
        storage_test = {};
    }

    void try_steps(std::optional<call_fault> fault) {
        // With a change of seven steps, tries 1 to 7 are struck and try 8 runs through, which ends
        // the loop. Each try starts from a fresh copy of the files.
        for (long at = 1; !HasFailure(); ++at) {
            SCOPED_TRACE("at step " + std::to_string(at));
            pid_t writer = 0;
            const outcome seen = make_change(fault, at, writer);
            // The deaths of those who come next are tried only after his own; a writer who got an
            // error and went on is judged by his answer.
            if (!seen.ended) let_next_owners_die(fault);
            ASSERT_EQ(settle_log("log"), 0);
            check(seen, writer);
            if (seen.struck) continue;
            EXPECT_EQ(seen.result, 0);
            // If the very first try ran through, no step was hit and the test would have shown
            // nothing.
            EXPECT_GT(at, 1);
            break;
        }
    }
};

}  // namespace

TEST_P(every_step, death_at_a_system_call) {
    try_every_step(call_fault::death);
}
TEST_P(every_step, death_between_two_stores) {
    try_every_step(std::nullopt);
}
TEST_P(every_step, error_of_one_system_call) {
    try_every_step(call_fault::error);
}
TEST_P(every_step, failure_of_the_disk_for_good) {
    try_every_step(call_fault::disk_failure);
}

// The names become part of the test names, where googletest takes only letters, digits and
// underscores.
INSTANTIATE_TEST_SUITE_P(of, every_step, testing::ValuesIn(changes),
                         [](const auto& change) { return std::string(change.param.name); });
