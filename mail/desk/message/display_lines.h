// A message as the user sees it: lines that fit the screen, with the header fields that matter, the decoded
// text and a marker for each attachment.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "mail/store/boxes/mailbox.h"
#include "mail/store/message/mime.h"

struct found_attachment {
    bool extract = true;     // to be written to a file
    bool remove = true;      // and then taken out of the message
    bool text_mode = false;  // carriage returns are dropped from base64
    int type = mime_none, subtype = mime_none, encoding = mime_none;  // none: uuencoded
    std::string file_name;
    std::string description;

    // Where it stands in the message's text. The offsets count from the end of that text, so that they stay
    // true when a header line changes or is added, as when the message is marked read.
    std::size_t start_from_end = 0;       // its boundary or "begin" line; not used for the whole message
    std::size_t content_from_end = 0;     // its content, after its header
    std::size_t end_from_end = 0;         // what follows it: the next boundary line
    std::string boundary;                 // of the multipart around it; empty when it is the whole message
    bool takes_closing_boundary = false;  // the last part of the whole message, and no digest's

    std::size_t content_start(std::string_view text) const { return text.size() - content_from_end; }
    std::size_t content_end(std::string_view text) const { return text.size() - end_from_end; }
};

struct shown_message {
    std::vector<std::string> lines;  // each with its newline where the message has one
    std::vector<found_attachment> attachments;
    std::string email_address, full_name;  // of the "From:" line
    std::string spool_file;                // the first report that it mentions
};

// In the site's data. The separator comes first when the message has one; "*** End of Message ***" last.
shown_message build_display_lines(const mail_msg& message);
// A MIME message's body alone.
std::string display_body(const mail_msg& message, std::size_t width);
// For the reader: says that it is working, fetches the message, and makes the report that it mentions the one
// of the print key. `box` is null for a news item.
std::optional<shown_message> do_read_one_subject(mailbox* box, mail_msg& message);
