// The screen on which every outgoing text is written: messages, notes and news items.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "mail/store/message/message.h"

// True when the message was sent to everybody, which they say.
bool send_new_mail();
bool send_reply(const mail_msg& original);
bool send_forward(const mail_msg& original);

void enter_news();                           // a new item for the news board
bool enter_note(const std::string& folder);  // true when it is filed
// A subject line, an empty one and a body, or the last two alone; none when there is no window for it.
// A text that the user leaves as it is comes back byte for byte.
std::optional<std::string> edit_note(std::string_view text);
