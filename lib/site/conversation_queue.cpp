#include "lib/site/conversation_queue.h"

#include <cstring>

#include "lib/site/processes.h"
#include "lib/site/session_table.h"

namespace {

struct conv_msg {
    long type = 0;
    char text[longest_conv_text] = {};
};

}  // namespace

key_t conversation_key(pid_t called) {
    constexpr key_t conversation_mark = 0x4D000000;
    return called | conversation_mark;
}

int conversation_queue(pid_t called) {
    return msgget(conversation_key(called), 0);
}

// That of a closed one comes by its place in the system's list, with which the number ends.
std::optional<msqid_ds> state_of(int queue) {
    constexpr int places = 32768;
    msqid_ds state{};
    const bool is_known = msgctl(queue, IPC_STAT, &state) == 0 ||
                          (queue >= 0 && msgctl(queue % places, MSG_STAT_ANY, &state) == queue);
    return is_known ? std::optional(state) : std::nullopt;
}

pid_t live_caller(int queue, pid_t called) {
    const std::optional<msqid_ds> state = state_of(queue);
    return state && state->msg_lspid != called && process_exists(state->msg_lspid) ? state->msg_lspid : 0;
}

std::string conversation_caller(int queue, const std::string& given_name) {
    const std::optional<msqid_ds> state = state_of(queue);
    if (!state) return "somebody";
    const uid_t maker = state->msg_perm.cuid;
    return maker == 0 ? given_name : login_name(maker);
}

std::string conversation_notice(int queue, std::string_view request) {
    const std::string sender = conversation_caller(queue, "");
    return (sender.empty() ? "" : sender + ": ") + std::string(request.substr(1));
}

bool send_conv_msg(int queue, conv_type type, std::string_view text) {
    conv_msg message{.type = type};
    return msgsnd(queue, &message, text.copy(message.text, sizeof message.text), IPC_NOWAIT) == 0;
}

std::optional<std::string> receive_conv_msg(int queue, conv_type type) {
    conv_msg message;
    const ssize_t length = msgrcv(queue, &message, sizeof message.text, type, IPC_NOWAIT | MSG_NOERROR);
    if (length < 0) return std::nullopt;
    return std::string(message.text, strnlen(message.text, static_cast<std::size_t>(length)));
}
