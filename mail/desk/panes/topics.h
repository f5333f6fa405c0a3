// The subjects of the open folder: one entry for each message, and what the panes show of it.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "mail/store/boxes/mailbox.h"

// What a line shows is taken from the message when the line is drawn: opening a folder parses no header.
struct topic_entry {
    mail_msg* message = nullptr;
    bool tag = false;
};

// In the file's order for a mailbox; a folder's by date, as the user's defaults say.
std::vector<topic_entry> topics_of(mailbox& box);

bool check_if_read(const mailbox& box, const mail_msg& message);  // all in a folder are
std::string_view subject_line_of(const mail_msg& message);
std::string subject_text(const mail_msg& message);  // after "Subject: ", without the line's end

std::string size_text(std::size_t bytes, bool at_least_one);  // "  12KB"
// The 62 columns of a subject's line. `shows_addressee`: in place of the sender.
std::string topic_line(const mail_msg& message, bool shows_addressee);

// A message as it can be known again after its folder was written and read anew.
struct subject_mark {
    std::string from_line, subject_line;
    std::size_t body_hash = 0;
};
subject_mark mark_of(const mail_msg& message);
// Its place among those that aren't deleted, or -1. Of several that fit, the one at `expected` wins.
int find_marked(const std::vector<topic_entry>& topics, const subject_mark& mark, int expected);
