// What new mail, a diary warning and a request for a conversation show to the user.
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>

#include "display/internal.h"
#include "display/process/child_process.h"
#include "display/process/conversation_queue.h"
#include "display/process/notices.h"
#include "display/process/notifications.h"
#include "display/widgets/dialogs.h"
#include "lib/program_hooks.h"
#include "lib/site/mail_in_hand.h"
#include "lib/site/mailbox_path.h"
#include "lib/site/paths.h"
#include "lib/site/session_table.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"

static volatile std::sig_atomic_t mail_came, talk_came, diary_came;
static std::atomic<std::time_t> talk_came_at;
static volatile std::sig_atomic_t alarm_fired;
static_assert(std::atomic<std::time_t>::is_always_lock_free);

static constexpr int answer_seconds = 15;  // how long the other side waits

void mail_signal(int) {
    mail_came = 1;
    wake_key_read();
}

void write_signal(int) {
    if (!talk_came) talk_came_at = std::time(nullptr);
    talk_came = 1;
    wake_key_read();
}

void diary_signal(int) {
    diary_came = 1;
    wake_key_read();
}

void catch_alarm(int) {
    alarm_fired = 1;
    wake_key_read();
}

void zor_signal() {
    is_safe = 1;
    // They wake the key reader; whatever else waits, such as output to a slow reader, just goes on.
    di_install_handler(SIGUSR1, _batched ? SIG_IGN : mail_signal, SA_RESTART);
    di_install_handler(SIGUSR2, write_signal, SA_RESTART);
    di_install_handler(SIGABRT, diary_signal, SA_RESTART);
}

static std::time_t next_mail_notice;

// Anybody can tell of mail as often as he likes, too.
static bool is_mail_due() {
    return mail_came && (hooks.own_screens || std::time(nullptr) >= next_mail_notice);
}

static void show_mail_notice() {
    constexpr int seconds_between = 60;
    next_mail_notice = std::time(nullptr) + seconds_between;
    if (hooks.own_screens) return hooks.new_mail();
    if (!di_send_mail_notify) return;
    notify_mail(1);
    if (!di_character_mode() || (_curr_win && _curr_win == _msg_win)) return;
    clrmsg();
    if (get_utab_entry(tab_rec).program == "zormail") {
        info_str("New mail received");
    } else {
        di_drop_typed_ahead();
        message_str("New mail received - F12 to read");
    }
}

static void show_diary_notice() {
    if (_batched) return;
    clrmsg();
    di_drop_typed_ahead();
    message_str("Diary appointment warning");
}

// The signal may be a moment ahead of its message.
static std::string receive_request(int queue) {
    for (int tries = 0; queue >= 0 && tries < 2; tries++) {
        if (tries > 0) sleep(1);
        if (const auto text = receive_conv_msg(queue, conv_request)) return *text;
    }
    return {};
}

static conversation_answer ask_for_conversation(const std::string& caller) {
    if (hooks.own_screens) return hooks.ask_for_conversation(caller);
    disp_beep();
    const std::string question = text_format("Request for conversation from %s - accept? ", caller.c_str());
    const bool wanted = yes_no_box("TALVEN Conversation Request", 0, question) == 0;
    return wanted ? conversation_answer::accepted : conversation_answer::refused;
}

static conversation_answer show_one_way_notice(const std::string& text) {
    message_str(text);
    if (!hooks.own_screens) return conversation_answer::refused;
    ackmsg();
    return conversation_answer::none;
}

// Anybody can ring as often as he likes, and his questions could keep a user from all work. So whoever wasn't
// answered is refused unseen for a while, and who had only a word to say is not waited for when he has more.
// For the super-user there is no end to patience.
class patience {
  public:
    bool is_over(const std::string& caller) const {
        return !caller.empty() && caller == last_caller && std::time(nullptr) < quiet_until;
    }
    void end(const std::string& caller) {
        constexpr int quiet_seconds = 30;
        last_caller = caller;
        quiet_until = std::time(nullptr) + quiet_seconds;
    }

  private:
    std::string last_caller;
    std::time_t quiet_until = 0;
};

static void show_conversation_request() {
    static patience with_callers, with_notices;
    if (std::time(nullptr) - talk_came_at > answer_seconds) return;
    const int queue = conversation_queue(getpid());
    if (queue < 0) return;  // he has hung up
    const auto refuse = [queue] { send_conv_msg(queue, conv_answer, conv_refused); };
    if (_batched) return refuse();  // nobody is there to talk
    const std::string caller = conversation_caller(queue, "");
    const bool has_rung = with_callers.is_over(caller) || with_notices.is_over(caller);
    std::string text = has_rung ? receive_conv_msg(queue, conv_request).value_or("") : receive_request(queue);
    const bool one_way = text.starts_with(conv_notice_mark);
    patience& with_him = one_way ? with_notices : with_callers;
    if (with_him.is_over(caller)) return one_way ? info_str(text.substr(1)) : refuse();
    clrmsg();
    di_drop_typed_ahead();
    if (one_way)
        text.erase(0, 1);
    else
        text = conversation_caller(queue, text);
    conversation_answer answer;
    alarm_fired = 0;
    {
        alarm_guard time_to_answer(catch_alarm, answer_seconds);
        answer = one_way ? show_one_way_notice(text) : ask_for_conversation(text);
    }
    const bool too_late = alarm_fired;
    alarm_fired = 0;
    if (answer != conversation_answer::accepted) with_him.end(caller);
    if (answer == conversation_answer::accepted) {
        if (talvendir.empty()) get_talven();
        do_child({talvendir + "bin/zorwrite"});
    } else if (answer == conversation_answer::refused && !too_late) {
        refuse();
    }
    clrmsg();
    if (too_late) info_str(one_way ? text : text + " requested conversation");
}

static bool showing;

// A second signal of a kind that comes while its notice is shown counts as the same.
static void show_once(volatile std::sig_atomic_t& came, void (*show)()) {
    if (!came) return;
    came = 0;
    show();
    came = 0;
}

void di_show_notices() {
    // Without an answer in time the other side has given up: the question that is shown ends like a timeout.
    if (showing && alarm_fired) {
        have_timeout = 1;
        temp_timeout = 1;
    }
    if (showing || !is_safe || !(is_mail_due() || talk_came || diary_came)) return;
    if (hooks.own_screens && hooks.notices_wait()) return;
    scoped_value<bool> shown_now(showing, true);
    const int timeout = temp_timeout;
    di_reset_timeout();
    if (is_mail_due()) show_once(mail_came, show_mail_notice);
    show_once(talk_came, show_conversation_request);
    show_once(diary_came, show_diary_notice);
    temp_timeout = timeout;
    if (timeout) di_set_timeout();
}

int any_mail() {
    const auto has_mail = [](const std::string& path) {
        struct stat mailbox {};
        return stat(path.c_str(), &mailbox) == 0 && mailbox.st_size > 0 &&
               !is_all_in_hand(path, static_cast<std::size_t>(mailbox.st_size));
    };
    return !user_name.empty() && std::ranges::any_of(inbox_paths(), has_mail);
}
