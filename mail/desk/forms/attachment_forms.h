// The forms for the files that go with a message, those that are taken out of one, and the PC's file.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "display/widgets/field_verdict.h"
#include "mail/store/message/attachments.h"

struct found_attachment;

// Edits the files to send and their `attach_encoding`.
void attach_mime_maint(std::vector<outgoing_file>& files, int& encoding);
// Edits what is to be done with each attachment, and the directory; true when the user chose Extract.
bool detach_mime_maint(std::vector<found_attachment>& attachments, std::string& directory);
// The file to make of a message's text, `name` being the proposal; false when cancelled.
bool detach_file_maint(std::string& name);

enum class pc_subjects { all, current, tagged };
std::optional<std::string> pc_name_maint(std::string_view folder, pc_subjects which);

// Checks of file names, as the forms make them: 0, or -1 after a message. They may tidy the name.
field_verdict attachfileval(std::string& path);
field_verdict detachdirval(std::string& path);
field_verdict detachfileval(std::string& path);
