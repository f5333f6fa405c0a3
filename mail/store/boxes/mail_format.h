// How messages stand in a file. In a mailbox each begins with a separator line, "From SENDER DATE", and may
// be framed by the two marker lines; in a folder each begins with a form feed, which belongs to its text.
#pragma once

#include <string>
#include <string_view>

#include "mail/store/message/message.h"

inline constexpr std::string_view form_feed_line = "\f\n";

struct stored_mail {
    std::shared_ptr<const std::string> bytes;
    std::string preamble;  // a mailbox's lines before its first message, such as "Forward to ..."
    mail_list messages;
};

// What the daemon sends is split at every separator, also inside a digest.
stored_mail read_the_mail(std::string bytes, mail_type type, bool from_daemon = false);
stored_mail read_the_mail(std::shared_ptr<const std::string> bytes, mail_type type, bool from_daemon = false);

void append_mailbox_form(std::string& file, std::string_view separator, std::string_view text);
// A message as it is filed: with its form feed, marked as read, and nothing in it that would split it.
std::string folder_form(std::string_view text);
// The mark of an attached note takes the next separator into its message, and a digest all up to its closing
// boundary. What would take the mailbox's next message gets a blank before the mark, or the boundary.
std::string closed_in_itself(const std::string& text);
// A changed text, such that it is read back as one message.
std::string in_one_piece(std::string text, mail_type type);
