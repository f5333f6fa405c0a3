// The command "Attachments": its questions, and the order that removes nothing which was not written.
#include "mail/desk/message/extraction.h"

#include <sys/xattr.h>

#include <algorithm>
#include <cerrno>
#include <set>

#include "lib/new_file.h"
#include "lib/site/paths.h"
#include "mail/desk/forms/attachment_forms.h"
#include "mail/oldscreen/message_line.h"
#include "mail/store/message/header_fields.h"
#include "mail/store/session.h"

// The sender has written it: programs mustn't take it for the user's own work (`is_users_own_work`).
static bool write_attachment(const std::string& path, std::string_view bytes) {
    // The result follows the file alone: what setxattr returns is ignored, so on a file system
    // without extended attributes the attachment still counts as written.
    if (write_named_output(path, bytes)) {
        setxattr(path.c_str(), "user.xdg.origin.email.from", "", 0, 0);
        return true;
    }
    if (errno == ENOSPC || errno == EDQUOT || errno == EFBIG || errno == EIO)
        mail_box_message("Error %d writing the '%s' attachment file", errno, path.c_str());
    else
        mail_box_message("Cannot open the '%s' attachment file", path.c_str());
    return false;
}

// Runs when the message has no attachments in its list. The body may then be a single attached
// note, known by the mark at its start.
static int copy_attached_note(const mail_msg& message) {
    std::string_view note = body_of(message.text());
    if (note.starts_with(' ')) note.remove_prefix(1);  // see closed_in_itself
    if (!note.starts_with(attached_note_mark)) {
        mail_box_message("There are no attachments found in this subject");
        return 0;
    }
    std::string path;
    if (!detach_file_maint(path) || path.empty()) return 1;
    info_msg("Copying attachment to %s", path.c_str());
    // The mark was only tested, not cut off, so the file begins with it.
    if (!write_attachment(path, note)) return 0;
    mail_box_message("Attachment %s written", path.c_str());
    return 1;
}

// Compares just the names marked for extraction; empty ones are passed over, as write_attachments
// writes no file for them. With "a.txt" marked twice the second insert fails and the answer is
// false; with one of the two unmarked it is true.
static bool names_differ(const std::vector<found_attachment>& attachments) {
    std::set<std::string> names;
    for (const found_attachment& attachment : attachments) {
        if (!attachment.extract || attachment.file_name.empty() || names.insert(attachment.file_name).second)
            continue;
        mail_box_message("ERROR: Attachment %s is multiply defined in your list",
                         attachment.file_name.c_str());
        return false;
    }
    return true;
}

// False when a file failed. One that was asked for and is not written stays in the message.
static bool write_attachments(std::string_view text, std::vector<found_attachment>& attachments,
                              const std::string& directory) {
    bool none_failed = true;
    for (found_attachment& attachment : attachments) {
        // An attachment that is not to be extracted keeps its `remove` mark as it came.
        if (!attachment.extract) continue;
        // Directory "/home/x" gives "/home/x/a.txt" for the name "a.txt" and for "/a.txt" alike.
        std::string path =
            directory + (attachment.file_name.starts_with('/') ? "" : "/") + attachment.file_name;
        // A path that is not accepted is no failure: the attachment just loses its `remove` mark,
        // so delete_attachments leaves it in the text.
        if (attachment.file_name.empty() || detachfileval(path) != field_verdict::accepted) {
            attachment.remove = false;
            continue;
        }
        info_msg("Extracting attachment to %s", path.c_str());
        // One assignment clears both the result and the `remove` mark; the loop goes on with the
        // other attachments.
        if (!write_attachment(path, extract_attachment(text, attachment)))
            none_failed = attachment.remove = false;
    }
    return none_failed;
}

// The list is a copy, so the names, marks and defaults set here don't reach the caller. The order
// is fixed: default names, form, check of names, files, and the message last.
int do_attachments(mailbox& box, mail_msg& message, std::vector<found_attachment> attachments) {
    if (attachments.empty()) return copy_attached_note(message);
    std::string directory = environment_text("HOME");
    if (directory.empty()) directory = current_directory();
    // The number is the place in the list, not a count of nameless ones: "a.txt" followed by an
    // empty name gives "attach2".
    for (std::size_t index = 0; index < attachments.size(); index++)
        if (attachments[index].file_name.empty())
            attachments[index].file_name = "attach" + std::to_string(index + 1);
    // The names are compared after the form, which may have changed them. Up to here no file is
    // written and the message is untouched.
    if (!detach_mime_maint(attachments, directory) || directory.empty() || !names_differ(attachments))
        return 0;

    const bool none_failed = write_attachments(message.text(), attachments, directory);
    // Counted only after the writing, which clears the mark of each attachment whose file failed.
    const auto removed = std::ranges::count_if(attachments, &found_attachment::remove);
    if (removed > 0 && !replace_subject(box, message, delete_attachments(message.text(), attachments)))
        return 0;
    if (none_failed) mail_box_message("Attachments processed");
    // With two removed and a third that failed, the result is 2. With none removed it is 1 or 0,
    // depending on whether a file failed.
    return removed > 0 ? static_cast<int>(removed) : none_failed;
}
