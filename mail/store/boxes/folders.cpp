/*
 * Keeps the user's folders as files in `notedir` and files messages by appending to them. A name
 * is cut with `folder_name`; when `is_user_home` the work is then done on the file itself,
 * otherwise `daemon_session` is asked to do it. Messages are brought into folder form before they
 * are sent or reach `append_here`, which holds the folder's lock while it writes. The pane's
 * `folder_list` is built from the names found, then given its kinds and its order.
 */
#include "mail/store/boxes/folders.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "lib/character_columns.h"
#include "lib/new_file.h"
#include "lib/site/user_registration.h"
#include "mail/store/boxes/mail_format.h"
#include "mail/store/boxes/mail_lock.h"
#include "mail/store/boxes/mailbox.h"
#include "mail/store/delivery/daemon_client.h"
#include "mail/store/message/mail_text.h"
#include "mail/store/session.h"
#include "mail/store/store_files.h"
#include "spool/mail/recipients.h"

// Replaced by `load_user_folders` and reordered by `arrange_user_folders`, so after either call an
// index or a reference into it may mean another entry or none.
std::vector<folder_entry> folder_list;

// Folder "Box" is the file "NBox" in `notedir`.
constexpr char folder_prefix = 'N';
constexpr char inbox_name[] = "Inbox";

// Names that agree in their first 14 columns are one folder, since paths and requests are built
// from the cut name.
std::string folder_name(std::string_view text) {
    return std::string(text_in_columns(text, longest_folder_name));
}

// An empty name would leave the bare prefix as the file's name, and a slash would make the path
// point into another directory.
static bool is_folder_name(std::string_view name) {
    return !name.empty() && name.find('/') == name.npos && std::ranges::none_of(name, is_control) &&
           !is_working_file(name);
}

// The name isn't checked here, so `is_folder_name` has to be asked before the path is used.
// `notedir` must end in a slash, as none is put in.
std::string make_notefile(std::string_view folder) {
    return notedir + folder_prefix + folder_name(folder);
}

// For "return refuse(...)".
static bool refuse(bool verbose, const char* before, const std::string& topic, const char* after) {
    if (verbose) mail_box_message("%s '%s' %s", before, topic.c_str(), after);
    return false;
}

static bool daemon_does(int request, const std::string& topic, bool verbose, const char* verb) {
    if (daemon_session.ask(request, topic) == 1) return true;
    if (verbose) mail_message("Cannot %s folder over network ", verb);
    return false;
}

bool create_new_folder(std::string_view folder, bool verbose) {
    const std::string topic = folder_name(folder);
    if (topic == inbox_name) return refuse(verbose, "Folder", topic, "already exists");
    if (!is_folder_name(topic)) return refuse(verbose, "Error creating the", topic, "folder");
    if (!is_user_home) return daemon_does(request_create_folder, topic, verbose, "create");
    // O_EXCL makes the test and the creation one step: of two programs that create the same
    // folder, one gets EEXIST.
    const file_descriptor file(make_notefile(topic), O_WRONLY | O_CREAT | O_EXCL, mailbox_mode);
    if (!file && errno == EEXIST) return refuse(verbose, "Folder", topic, "already exists");
    if (!file) return refuse(verbose, "Error creating the", topic, "folder");
    set_mail_owner(file.get(), user_name);
    // Until the directory is synced, a crash could lose the new file's name.
    sync_directory_of(make_notefile(topic));
    return true;
}

bool delete_folder(std::string_view folder, bool verbose) {
    const std::string topic = folder_name(folder), path = make_notefile(folder);
    if (topic == inbox_name) return refuse(verbose, "Folder", topic, "cannot be deleted");
    if (!is_user_home) return daemon_does(request_delete_folder, topic, verbose, "delete");
    if (!access_folder(topic, verbose)) return false;
    mail_lock lock = create_lock(path);  // a message that is being filed would go with it
    // EAGAIN means that somebody else holds the folder, which then stays. Any other failure to
    // lock doesn't prevent removal, as unlinking needs rights to the directory and not to the
    // file.
    const bool removed = (lock || errno != EAGAIN) && unlink(path.c_str()) == 0;
    lock.release();
    return removed || refuse(verbose, "Folder", topic, "could not be deleted");
}

bool access_folder(std::string_view folder, bool verbose) {
    const std::string topic = folder_name(folder);
    // 1 is yes, 0 is no, and a negative answer from the daemon is a failure of the network, which
    // has its own message and silences the one below.
    const int answer = is_user_home ? is_folder_name(topic) && access(make_notefile(topic).c_str(), F_OK) == 0
                                    : daemon_session.ask(request_access_folder, topic);
    if (answer < 0 && verbose) mail_message("Cannot access folder over network ");
    return answer == 1 || refuse(verbose && answer >= 0, "Folder", topic, "does not exist");
}

static bool append_here(std::string_view folder, std::string_view filed) {
    // A name that is refused thus leaves EINVAL and not the error of some earlier call.
    errno = EINVAL;
    if (!is_folder_name(folder_name(folder))) return false;
    const std::string path = make_notefile(folder);
    // With `true` a missing folder is made by filing into it.
    const mail_lock lock = create_lock(path, true);
    if (lock.created()) set_mail_owner(lock.file(), user_name);
    // For a file just made its directory entry must reach the disk too, or the text could be lost
    // along with the name.
    return lock && append_whole(lock.file(), filed) && (!lock.created() || sync_directory_of(path));
}

static bool append_to_folder(std::string_view folder, std::string_view filed) {
    if (is_user_home) {
        if (append_here(folder, filed)) return true;
        mail_message("Error writing note");
        return false;
    }
    // The daemon's 0 invites the text, and only its 1 after the last line counts as filed.
    if (daemon_session.ask(request_append, folder_name(folder)) == 0 && daemon_session.write_lines(filed) &&
        daemon_session.read_short() == 1)
        return true;
    mail_box_message("Cannot send note over network ");
    return false;
}

static std::string folder_form_of(const mail_msg& message) {
    std::string text = message.separator == "\n" ? "" : message.separator;
    // Otherwise the separator would run into the message's first line. `folder_form` looks for it
    // on the first line, where it is kept unquoted.
    end_last_line(text);
    return folder_form(text.append(message.text()));
}

// Each form begins with a form feed and ends its last line, so joined they are split again at the
// same places.
static std::string folder_forms_of(std::span<const mail_msg* const> messages) {
    std::string all;
    for (const mail_msg* message : messages) all += folder_form_of(*message);
    return all;
}

bool write_note(std::string_view folder, std::string_view text) {
    return append_to_folder(folder, folder_form(text));
}

bool file_message(std::string_view folder, const mail_msg& message) {
    return append_to_folder(folder, folder_form_of(message));
}

// Over the network each message is a request of its own, so if the third of five fails the result
// is 2. At home one append takes them all, and the result is their number or 0.
std::size_t file_messages(std::string_view folder, std::span<const mail_msg* const> messages) {
    if (!is_user_home) {
        std::size_t filed = 0;
        while (filed < messages.size() && file_message(folder, *messages[filed])) filed++;
        return filed;
    }
    return !messages.empty() && append_to_folder(folder, folder_forms_of(messages)) ? messages.size() : 0;
}

// With no messages it still locks the folder, and makes one that is missing.
bool file_silently(std::string_view folder, std::span<const mail_msg* const> messages) {
    return append_here(folder, folder_forms_of(messages));
}

bool read_folder_names(std::vector<std::string>& names) {
    std::vector<std::string> files;
    const bool is_read = read_directory(notedir, files);
    // Names are added to what the caller has in `names`, also when reading the directory failed
    // halfway.
    for (const std::string& file : files)
        if (file.front() == folder_prefix && is_folder_name(file.substr(1)) &&
            access((notedir + file).c_str(), R_OK) == 0)
            names.push_back(file.substr(1));
    return is_read;
}

static bool ask_folder_names(std::vector<std::string>& names) {
    if (!daemon_session.send(request_list_folders)) return false;
    // Each name comes after its length; 0 ends the list and a negative length is a failure. Names
    // read before a failure stay in `names`.
    for (int length; (length = daemon_session.read_short()) != 0;) {
        const std::optional<std::string> file = length > 0 ? daemon_session.read_bytes(length) : std::nullopt;
        if (!file) return false;
        // The first character is the file's prefix: "NBox" and a newline give "Box". A lone
        // newline leaves nothing to cut, and `substr(1)` of an empty text would throw.
        names.emplace_back(without_newline(*file).substr(file->front() == '\n' ? 0 : 1));
    }
    return true;
}

void load_user_folders() {
    folder_list = {{.name = inbox_name, .kind = kind_inbox}};
    std::vector<std::string> names;
    if (is_user_home) {
        if (!read_folder_names(names)) mail_message("Unable to open the %s directory", notedir.c_str());
    } else {
        folder_list.push_back(
            {.name = inbox_name + std::string(" (LOCAL)"), .kind = kind_inbox, .is_local_inbox = true});
        if (!ask_folder_names(names)) mail_box_message("Cannot find folders over network ");
    }
    for (const std::string& name : names) folder_list.push_back({.name = name});
    arrange_user_folders();
}

void arrange_user_folders() {
    for (folder_entry& entry : folder_list) {
        if (entry.kind == kind_inbox) continue;
        // The first match wins: a folder set for both deleted and sent mail counts as deleted
        // mail. Anything that no longer matches falls back to `kind_other`.
        entry.kind = entry.name == uo.deleted_mail ? kind_deleted_mail
                     : entry.name == uo.sent_mail  ? kind_sent_mail
                     : entry.name == uo.read_mail  ? kind_read_mail
                                                   : kind_other;
    }
    // The numbers of `folder_kind` are the order of the pane: Inbox, read, sent, deleted, then the
    // others by name.
    std::ranges::stable_sort(folder_list, [](const folder_entry& a, const folder_entry& b) {
        return a.kind != b.kind ? a.kind < b.kind : strcmp_cis(a.name, b.name) < 0;
    });
}

mailbox mailbox_of(const folder_entry& entry) {
    if (entry.kind != kind_inbox) return folder_box(entry.name);
    return entry.is_local_inbox ? local_inbox() : inbox();
}
