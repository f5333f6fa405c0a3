// The System V message queue over which two sessions converse. The caller makes it, under a key that holds
// the called process's id, and removes it.
#pragma once

#include <sys/msg.h>
#include <sys/types.h>

#include <optional>
#include <string>
#include <string_view>

enum conv_type : long {
    conv_answer = 1,   // `conv_accepted` or `conv_refused`
    conv_request = 2,  // the caller's name, or after `conv_notice_mark` words that need no answer
    conv_caller_line = 3,
    conv_called_line = 4,
    conv_end = 5,
};
constexpr std::string_view conv_accepted = "Y", conv_refused = "N";
constexpr char conv_notice_mark = '~';
constexpr std::size_t longest_conv_text = 85;

key_t conversation_key(pid_t called);
int conversation_queue(pid_t called);  // -1 when there is none

std::optional<msqid_ds> state_of(int queue);  // also of one that is closed to this user

// The process that is calling this one; 0 when the queue is one that a killed caller has left behind.
pid_t live_caller(int queue, pid_t called);

// Who is calling: the user who has made the queue, whatever name he gives. The super-user may call for
// others.
std::string conversation_caller(int queue, const std::string& given_name);

// The words of a request that needs no answer, behind the name of their sender; the super-user's stand alone.
std::string conversation_notice(int queue, std::string_view request);

// Neither waits. `errno` tells why nothing came: ENOMSG while the queue exists.
bool send_conv_msg(int queue, conv_type type, std::string_view text);
std::optional<std::string> receive_conv_msg(int queue, conv_type type);
