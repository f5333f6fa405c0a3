/*
 * Raises real signals in the test's own process and checks what reaches the screen, the message
 * queue or the exit status. The notice tests let the handlers set their flags, then start an input
 * call with scripted keys, during which pending notices are shown, and search `history` for the
 * text. Tests of signals that end a program run in a child process, because handlers and flags
 * such as `must_backout` would otherwise stay behind for later tests. Those that share the process
 * put back what they changed.
 */
#include "display/process/notifications.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/msg.h>
#include <unistd.h>

#include <filesystem>

#include "curses/internal.h"
#include "curses/keyboard.h"
#include "display/process/notices.h"
#include "lib/new_file.h"
#include "lib/site/user_registration.h"
#include "tests/support/test_screen.h"

namespace {

class notices : public test_screen {
  protected:
    void SetUp() override {
        test_screen::SetUp();
        init_disp_int();
        di_send_mail_notify = 1;
        zor_signal();
    }
    // The handlers and the `awaits_pause` hook go before the screen does, so that no later signal
    // or key read shows notices on it.
    void TearDown() override {
        for (int signal_number : {SIGUSR1, SIGUSR2, SIGABRT}) signal(signal_number, SIG_DFL);
        awaits_pause = nullptr;
        test_screen::TearDown();
    }
    static bool was_shown(const std::string& text) { return history.find(text) != std::string::npos; }
};

}  // namespace

// Each call sets the time of the last key, which the next call judges: a notice counts as read if
// that key came at least a second after it was shown. With -60 the warning stays unread and comes
// again. "Backup at six" then stands in front of it; the first 5 marks that text as read, which
// uncovers the warning, and the second 5 does the same for the warning, so the last call finds
// nothing left.
TEST_F(notices, come_again_until_a_key_follows_once_they_could_be_read) {
    const auto is_told = [](std::chrono::seconds key_after) {
        history.clear();
        script = {'x'};
        di_input_char(nullptr);
        last_key_at = std::chrono::steady_clock::now() + key_after;
        return was_shown("Diary appointment warning");
    };
    using std::chrono::seconds;
    raise(SIGABRT);
    EXPECT_TRUE(is_told(seconds(-60)))
        << "and the line is cleared by a key that was meant for something else";
    EXPECT_TRUE(is_told(seconds(-60)));
    di_tell_notice("Backup at six");
    EXPECT_FALSE(is_told(seconds(5)));
    EXPECT_TRUE(is_told(seconds(5)));
    EXPECT_FALSE(is_told(seconds(0)));
}

// `safe` ends the section and serves signals, yet shows no notice; that is left to the input call.
// There each pause brings one notice, with due mail before the diary, so the warning appears only
// after such mail has had its turn.
TEST_F(notices, wait_until_the_user_is_asked) {
    not_safe();
    raise(SIGUSR1);
    raise(SIGUSR1);
    no_io_sig();
    raise(SIGABRT);
    safe();
    EXPECT_FALSE(was_shown("New mail"));
    script = {'x'};  // they take no key
    EXPECT_EQ(di_input_char(nullptr), 'x');
    EXPECT_TRUE(was_shown("Diary appointment warning"));
}

TEST_F(notices, come_up_at_the_next_input_call) {
    raise(SIGABRT);
    script = {'x'};
    EXPECT_EQ(di_input_char(nullptr), 'x');
    EXPECT_TRUE(was_shown("Diary appointment warning"));
}

// `zor_signal` looks at `_batched` while installing, so it has to run again after the switch.
// SIGUSR1 is then ignored and leaves no flag for the second `safe`.
TEST_F(notices, mail_is_silent_in_batch_runs) {
    _batched = 1;
    zor_signal();
    raise(SIGUSR1);
    safe();
    _batched = 0;
    safe();
}

namespace {

// The layout that System V message queues ask for: the type comes first, and the sizes given to
// `msgsnd` and `msgrcv` count the text alone.
struct queued_text {
    long type;
    char text[85];
};

}  // namespace

// The test plays the caller, on a queue whose key comes from its own process number. Both signals
// arrive before the input call and count as one request: 'n' refuses it, and 'x' is left for the
// input itself.
TEST_F(notices, a_refused_conversation_is_answered_once) {
    const int queue = msgget(static_cast<key_t>(getpid() | 0x4D000000), IPC_CREAT | 0600);
    ASSERT_GE(queue, 0);
    queued_text request = {2, "ann"}, answer = {};
    msgsnd(queue, &request, 3, 0);
    raise(SIGUSR2);
    raise(SIGUSR2);
    script = {'n', 'x'};
    EXPECT_EQ(di_input_char(nullptr), 'x');
    EXPECT_TRUE(was_shown("Request for conversation from ann - accept?"));
    EXPECT_EQ(msgrcv(queue, &answer, sizeof answer.text, 1, IPC_NOWAIT), 1);
    EXPECT_EQ(answer.text[0], 'N');
    // Type 0 takes a message of whatever type, so this failure shows that the request was consumed
    // and no second answer sent.
    EXPECT_LT(msgrcv(queue, &answer, sizeof answer.text, 0, IPC_NOWAIT), 0);
    // Such a queue outlives its process unless it is removed.
    msgctl(queue, IPC_RMID, nullptr);
}

// A message from another session needn't wait for a pause: `talk_came` alone lets
// `di_show_notices` go on, and `take_request(false)` puts a text with the notice mark straight on
// the line.
TEST_F(notices, reach_whoever_types_without_a_pause) {
    const int queue = msgget(static_cast<key_t>(getpid() | 0x4D000000), IPC_CREAT | 0600);
    queued_text notice = {2, "~Backup at six"};
    msgsnd(queue, &notice, sizeof notice.text, 0);
    raise(SIGUSR2);
    awaits_pause = nullptr;
    di_show_notices();
    script = {'x'};
    di_input_char(nullptr);
    EXPECT_TRUE(was_shown("Backup at six"));
    msgctl(queue, IPC_RMID, nullptr);
}

// The handlers add 1, 10 or 100, so the sum tells which of them ran.
static int rang;

TEST(alarms, nest_and_go_on_with_the_time_left) {
    set_alarm_proc([](int) { rang++; });
    alarm(1000);
    {
        alarm_guard inner([](int) { rang += 10; }, 500);
        // Shows that at most the inner guard's 500 seconds are running, not the outer 1000, and
        // starts 500 anew.
        EXPECT_LE(alarm(500), 500u);
        alarm_guard longer([](int) { rang += 100; }, 900);  // the one that rings sooner keeps its place
        raise(SIGALRM);
        EXPECT_EQ(rang, 10);
    }
    raise(SIGALRM);
    // The outer handler is back and has added its 1; its alarm goes on with 1000 seconds less
    // those that passed.
    EXPECT_EQ(rang, 11);
    const unsigned left = alarm(0);
    EXPECT_GT(left, 900u);
    set_alarm_proc(nullptr);
}

TEST(io_sections, put_off_what_would_end_the_program) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // in a process that no other test has prepared
    EXPECT_EXIT(
        {
            no_io_sig();
            raise(SIGTERM);
            std::fputs("still here", stderr);
            safe();
            std::exit(0);
        },
        testing::KilledBySignal(SIGTERM), "still here");
}

TEST_F(notices, the_general_timeout_backs_the_session_out) {
    temp_timeout = -1;
    di_set_timeout();
    while (!have_timeout) usleep(10'000);  // pause() could begin just after the alarm
    EXPECT_EQ(must_backout, 1);
    // Stops the timeout but not the backing out: the input call still returns a cancel until
    // `must_backout` is cleared by hand.
    di_reset_timeout();
    EXPECT_EQ(di_input_char(nullptr), di_key_cancel);
    must_backout = 0;
    di_set_timeout();
    // `alarm(0)` returns the seconds left of a pending alarm; 0 means that none was started after
    // the reset.
    EXPECT_EQ(alarm(0), 0u);
}

// Nothing is ever written to the pipe, so input can't end the wait. The signal comes before
// `await_input` and must still be noticed there. Success is exit code 1, from `true`.
TEST(stop_signals, end_a_wait_for_a_key_that_begins_just_after_them) {
    const auto wait_after_signal = [] {
        int silent[2];
        if (pipe(silent) != 0) return false;
        prepare_key_wake();
        back_out_on_signals();
        raise(SIGTERM);
        alarm(20);
        return !await_input(silent[0]) && stop_signal == SIGTERM && must_backout == 1;
    };
    EXPECT_EXIT(_exit(wait_after_signal()), testing::ExitedWithCode(1), "");
}

static int lock_of_another, notices_left;

// A lock from `flock` belongs to the opened file, so a second opening in the same process has to
// wait for it too. With SIGTERM noted beforehand `new_file` must give up, which exits with 0.
// Otherwise alarms interrupt the wait every 5 ms; nine must leave it waiting, and the tenth closes
// the lock after about 50 ms, so that the file opens and the exit code is 1.
TEST(stop_signals, end_the_wait_for_another_writer_of_a_file_but_notices_do_not) {
    std::string directory = "/tmp/writersXXXXXX";
    ASSERT_TRUE(mkdtemp(directory.data()));
    const std::string path = directory + "/file";
    const auto is_opened = [&](bool ends_before) {
        lock_of_another = open(working_name(path).c_str(), O_RDWR | O_CREAT, 0600);
        flock(lock_of_another, LOCK_EX);
        end_tidily_on_signals();
        notices_left = ends_before ? 1 : 10;
        set_alarm_proc([](int) {
            if (--notices_left == 0) close(lock_of_another);
        });
        if (ends_before) {
            raise(SIGTERM);
            alarm(20);
        } else {
            ualarm(5000, 5000);
        }
        return static_cast<bool>(new_file(path));
    };
    EXPECT_EXIT(_exit(is_opened(true)), testing::ExitedWithCode(0), "");
    EXPECT_EXIT(_exit(is_opened(false)), testing::ExitedWithCode(1), "");
    std::filesystem::remove_all(directory);
}
