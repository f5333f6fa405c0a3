/*
 * Sets up, carries and ends a call by messages in one System V queue, whose key comes from the
 * process id of the called session. The caller makes the queue and leaves a request; the called
 * side finds it through its parent's process id, takes the request and sends an answer. From then
 * on each side sends lines of one type and reads the other, so that both directions share the
 * queue. The queue's own state, such as its last reader and message count, shows what the other
 * end has done.
 */
#include "mail/talk/call.h"

#include <pwd.h>
#include <sys/msg.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <utility>

#include "display/display.h"
#include "lib/site/session_notices.h"
#include "lib/site/user_registration.h"

static std::vector<utab_entry> all_sessions() {
    return read_session_table().value_or(std::vector<utab_entry>());
}

std::vector<utab_entry> other_terminal_sessions() {
    const std::string own_terminal = get_utab_entry(tab_rec).tty;
    std::vector<utab_entry> sessions = all_sessions();
    std::erase_if(sessions, [&](const utab_entry& session) {
        return session.tty.starts_with('<') || session.tty == own_terminal || !process_exists(session.pid);
    });
    return sessions;
}

// Only the maker and the called user may use it.
static int make_queue(const utab_entry& session) {
    free_line(session.pid);
    const passwd* const account = getpwnam(session.user.c_str());
    // With IPC_EXCL an existing queue of this key gives -1, so a second caller fails here instead
    // of joining the first one's call.
    const int queue = msgget(conversation_key(session.pid), IPC_CREAT | IPC_EXCL | 0600);
    if (auto state = state_of(queue); state && account) {
        // Mode 0600 admits the owner and the creator: the called user becomes the one, and the
        // caller stays the other.
        state->msg_perm.uid = account->pw_uid;
        msgctl(queue, IPC_SET, &*state);
    }
    return queue;
}

call::call(int queue_id, bool calling, pid_t process, std::string name)
    : queue(queue_id), is_caller(calling), partner_process(process), partner_name(std::move(name)) {}

std::unique_ptr<call> call::ring(const utab_entry& session, std::string_view request) {
    const int queue = make_queue(session);
    if (queue < 0) return nullptr;
    auto made = std::make_unique<call>(queue, true, session.pid, session.user);
    // The request goes in before the signal, so that it is there when the session looks. On
    // failure the destructor of made removes the queue at once, since talking is still false.
    if (!send_conv_msg(queue, conv_request, request) || !notify_session(session.pid, SIGUSR2)) return nullptr;
    return made;
}

std::string call::caller_of(const utab_entry& session) {
    const int queue = conversation_queue(session.pid);
    return queue < 0 ? "" : conversation_caller(queue, "root");
}

std::unique_ptr<call> call::answer() {
    const int queue = conversation_queue(getppid());
    const pid_t caller = live_caller(queue, getppid());
    if (!caller) return nullptr;
    // What came while the parent was starting this program is still there, and may be only a notice.
    if (const auto request = receive_conv_msg(queue, conv_request);
        request && request->starts_with(conv_notice_mark)) {
        message_str(conversation_notice(queue, *request));
        return nullptr;
    }
    if (!send_conv_msg(queue, conv_answer, conv_accepted)) return nullptr;
    const std::vector<utab_entry> sessions = all_sessions();
    const auto session = std::ranges::find(sessions, caller, &utab_entry::pid);
    const std::string given_name = session == sessions.end() ? "caller" : session->user;
    auto made = std::make_unique<call>(queue, false, caller, conversation_caller(queue, given_name));
    made->talking = true;
    return made;
}

// The last lines would go with the queue.
void call::await_end_read() const {
    // At most 60 waits of 50 ms, so three seconds.
    constexpr int tries = 60, microseconds = 50'000;
    for (int i = 0; i < tries && process_exists(partner_process); i++) {
        const auto state = state_of(queue);
        if (!state || state->msg_qnum == 0) return;
        usleep(microseconds);
    }
}

call::~call() {
    // The end message goes first, so the wait below covers it too. The called side leaves the
    // queue to the caller, unless that process is gone.
    if (talking) send_conv_msg(queue, conv_end, {});
    if (talking && is_caller) await_end_read();
    if (is_caller || !process_exists(partner_process)) msgctl(queue, IPC_RMID, nullptr);
}

bool call::request_was_read() const {
    const auto state = state_of(queue);
    // A new queue has 0 here until the first message is taken. A queue that is gone counts as
    // read.
    return !state || state->msg_lrpid != 0;
}

std::optional<bool> call::accepted() {
    const auto answer = receive_conv_msg(queue, conv_answer);
    if (!answer) return std::nullopt;
    talking = *answer == conv_accepted;
    // Not the session itself talks, but the program that it has started.
    if (const auto state = state_of(queue); state && talking) partner_process = state->msg_lspid;
    return talking;
}

bool call::say(std::string_view line) const {
    return send_conv_msg(queue, is_caller ? conv_caller_line : conv_called_line, line);
}

std::optional<std::string> call::next_line() const {
    return receive_conv_msg(queue, is_caller ? conv_called_line : conv_caller_line);
}

bool call::has_ended() {
    // Taking the end message removes it, but talking stays false, so later calls still return true
    // and the destructor sends no end back.
    if (receive_conv_msg(queue, conv_end) || !state_of(queue) || !process_exists(partner_process))
        talking = false;
    return !talking;
}
