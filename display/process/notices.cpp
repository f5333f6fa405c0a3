// What new mail, a diary warning and a request for a conversation show to the user.
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <utility>
#include <vector>

#include "curses/keyboard.h"
#include "display/character/character.h"
#include "display/internal.h"
#include "display/process/child_process.h"
#include "display/process/notices.h"
#include "display/process/notifications.h"
#include "display/widgets/dialogs.h"
#include "lib/ascii.h"
#include "lib/program_hooks.h"
#include "lib/site/conversation_queue.h"
#include "lib/site/mail_in_hand.h"
#include "lib/site/mailbox_path.h"
#include "lib/site/message_texts.h"
#include "lib/site/paths.h"
#include "lib/site/session_table.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"

static volatile std::sig_atomic_t mail_came, talk_came, diary_came;
static std::atomic<std::time_t> talk_came_at;
static volatile std::sig_atomic_t alarm_fired;
static_assert(std::atomic<std::time_t>::is_always_lock_free);

constexpr int answer_seconds = 15;  // how long the other side waits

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

static bool notices_wait();

void zor_signal() {
    is_safe = 1;
    awaits_pause = notices_wait;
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

using notice_clock = std::chrono::steady_clock;

const std::string diary_warning = "Diary appointment warning";
static std::vector<std::string> unread;    // each text once; the last one is next or stands on the line
static notice_clock::time_point shown_at;  // the last one; beyond all time when it must come again

static void show_unread() {
    info_str(unread.back());
    shown_at = notice_clock::now();
}

void di_tell_notice(const std::string& text) {
    constexpr std::size_t most = 10;  // anybody can send them
    std::erase(unread, text);
    if (unread.size() == most) unread.erase(unread.begin() + (unread.front() == diary_warning));
    unread.push_back(text);
    show_unread();
}

// Forgets what has been read: a key was pressed once it had stood for a moment.
static bool must_tell_again() {
    constexpr std::chrono::seconds moment{1};
    if (unread.empty()) return false;
    const bool is_read = last_key_at - shown_at >= moment;
    if (is_read) unread.pop_back();
    if (unread.empty() || (!is_read && di_shows_info(unread.back()))) return false;
    shown_at = notice_clock::time_point::max();
    return true;
}

static void show_mail_notice() {
    constexpr int seconds_between = 60;
    next_mail_notice = std::time(nullptr) + seconds_between;
    if (hooks.own_screens) return hooks.new_mail();
    if (!di_send_mail_notify) return;
    notify_mail(1);
    if (!di_character_mode()) return;
    const bool is_at_desk = get_utab_entry(tab_rec).program == "zormail";
    di_tell_notice(is_at_desk ? "New mail received" : "New mail received - F12 to read");
}

static void show_diary_notice() {
    if (!_batched) di_tell_notice(diary_warning);
}

// "Young" may be typed into a field just when the question comes up: no answer, and it stays for the field.
static bool answers_caller(std::string& typed) {
    constexpr char escape = '\033';  // of an arrow, too
    const auto initial = [](int text) { return lower_letter(lang_trans(text)[0]); };
    const char key = lower_letter(typed[0]);
    const bool has_enter = typed.size() == 2 && (typed[1] == '\r' || typed[1] == '\n');
    const bool is_one_key = typed.size() == 1 || (has_enter && key > ' ');
    const bool is_known =
        is_below_blank(key) || key == initial(common_text::yes) || key == initial(common_text::no);
    if (key == escape || (is_one_key && is_known)) {
        if (!hooks.own_screens && has_enter) typed.pop_back();  // the letter was enough
        return true;
    }
    alarm_fired = 1;
    return false;
}

static conversation_answer ask_for_conversation(const std::string& caller) {
    if (di_in_entry) return conversation_answer::none;
    if (hooks.own_screens) return hooks.ask_for_conversation(caller);
    disp_beep();
    const std::string question = text_format("Request for conversation from %s - accept? ", caller.c_str());
    constexpr int no = 1;
    const bool wanted = yes_no_box("TALVEN Conversation Request", no, question) == 0;
    return wanted ? conversation_answer::accepted : conversation_answer::refused;
}

namespace {

// Anybody can ring or write as often as he likes, and could keep a user from all work, or cover what his
// program says. So after some tries he is refused unseen for a while. For the super-user there is no end to
// patience.
class patience {
  public:
    explicit patience(int most_tries) : most(most_tries) {}
    bool is_over(const std::string& caller) {
        const std::time_t half_a_minute_ago = std::time(nullptr) - 30;
        std::erase_if(tries, [=](const auto& one) { return one.second <= half_a_minute_ago; });
        return !caller.empty() && std::ranges::count(tries, caller, &attempt::first) >= most;
    }
    void wear(const std::string& caller) { tries.emplace_back(caller, std::time(nullptr)); }

  private:
    using attempt = std::pair<std::string, std::time_t>;
    int most;
    std::vector<attempt> tries;
};

}  // namespace

static patience with_callers(1), with_writers(3);
static std::string ringing;  // the caller who waits for an answer

static void tell_line_of(const std::string& sender, const std::string& line) {
    with_writers.wear(sender);
    di_tell_notice(line);
}

// Tells words that need no answer. The signal may be a moment ahead of its message.
static void take_request(bool may_wait) {
    talk_came = 0;
    const int queue = conversation_queue(getpid());
    if (queue < 0) return;  // he has hung up
    const std::string caller = conversation_caller(queue, "");
    if (with_writers.is_over(caller)) {  // his line stays unread, which tells him
        send_conv_msg(queue, conv_answer, conv_refused);
        return;
    }
    const bool is_refused = _batched || with_callers.is_over(caller);
    auto text = receive_conv_msg(queue, conv_request);
    if (!text && !is_refused) {
        talk_came = !may_wait;
        if (!may_wait) return;
        sleep(1);
        text = receive_conv_msg(queue, conv_request);
    }
    if (!_batched && text && text->starts_with(conv_notice_mark))
        tell_line_of(caller, conversation_notice(queue, *text));
    else if (is_refused)
        send_conv_msg(queue, conv_answer, conv_refused);
    else
        ringing = conversation_caller(queue, text.value_or(""));
}

static void show_conversation_request() {
    if (ringing.empty()) take_request(true);
    if (ringing.empty()) return;
    const std::string name = std::exchange(ringing, {});
    const int queue = conversation_queue(getpid());
    if (queue < 0 || std::time(nullptr) - talk_came_at > answer_seconds)
        return tell_line_of(name, name + " requested conversation");
    const std::string caller = conversation_caller(queue, "");
    clrmsg();
    conversation_answer answer;
    alarm_fired = 0;
    {
        alarm_guard time_to_answer(catch_alarm, answer_seconds);
        const scoped_value is_asked(is_answer, answers_caller);
        answer = ask_for_conversation(name);
    }
    const bool too_late = alarm_fired;
    alarm_fired = 0;
    if (answer != conversation_answer::accepted && !di_in_entry) with_callers.wear(caller);
    if (answer == conversation_answer::accepted) {
        if (talvendir.empty()) get_talven();
        do_child({talvendir + "bin/zorwrite"});
    } else if (answer == conversation_answer::refused && !too_late) {
        send_conv_msg(queue, conv_answer, conv_refused);
    }
    clrmsg();
    if (too_late || di_in_entry) tell_line_of(name, name + " requested conversation");
}

static bool showing;
bool di_in_entry = false;

static bool notices_wait() {
    const bool line_is_read = _msg_win && _msg_win->body && current_input.window == _msg_win->body;
    const bool tells_again = must_tell_again();
    return !showing && is_safe &&
           (is_mail_due() || talk_came || !ringing.empty() || diary_came || tells_again) &&
           !(hooks.own_screens ? hooks.notices_wait() : line_is_read);
}

// A second signal of a kind that comes while its notice is shown counts as the same.
static void show_once(volatile std::sig_atomic_t& came, void (*show)()) {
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
    // One for each pause, so that it can be read, and that no keys behind the answer are taken for another.
    // Only whoever sends a line is told whether it came, and doesn't wait for a pause.
    const bool has_paused = std::exchange(user_has_paused, false);
    if (!(has_paused || talk_came) || !notices_wait()) return;
    scoped_value<bool> shown_now(showing, true);
    const int timeout = temp_timeout;
    di_reset_timeout();
    if (!has_paused)
        take_request(false);
    else if (is_mail_due())
        show_once(mail_came, show_mail_notice);
    else if (talk_came || !ringing.empty())
        show_once(talk_came, show_conversation_request);
    else if (diary_came)
        show_once(diary_came, show_diary_notice);
    else
        show_unread();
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
