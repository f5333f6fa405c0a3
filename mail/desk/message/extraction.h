// Writing a message's attachments to files and taking them out of the message.
#pragma once

#include <string>
#include <vector>

#include "mail/desk/message/display_lines.h"

// The command "Attachments", with its forms. `attachments` are those of the message's display lines, which
// are to be built anew afterwards. 0 when nothing was done or something failed; else 1, or how many it
// removed.
int do_attachments(mailbox& box, mail_msg& message, std::vector<found_attachment> attachments);

// The bytes of the file.
std::string extract_attachment(std::string_view text, const found_attachment& attachment);
// The text without those attachments that are marked `remove`.
std::string delete_attachments(std::string_view text, const std::vector<found_attachment>& attachments);
