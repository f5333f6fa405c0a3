// Writing a mailbox or folder back.
//
//  1. Under the lock the file is read again, and it alone says which messages exist. The list in memory says
//     what is to become of those that it knows by their bytes. Only an edited one stays when it is gone from
//     the file, since its text is nowhere else.
//  2. A folder is replaced by a new file. A mailbox is changed in place, since other programs hold it open.
//  3. Before more than single letters of a mailbox change, all of it is on the disk as a rescue copy in
//     `notedir`. The copy goes only when the mailbox is on the disk again, rewritten or as it was.
//  4. A copy is locked by its writer. One that nobody holds was left by a crash, and goes to "Recovered".
//  5. On a full disk there is no room for a copy or a new file, and deleting messages is what makes some. So
//     they are taken out in place, from front to back: whatever ends that, each byte of the others is still
//     in its old place or in its new one. Only a power cut can hurt a message, in a file of many megabytes.
#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <unordered_map>
#include <utility>

#include "lib/new_file.h"
#include "lib/site/mailbox_path.h"
#include "lib/site/user_registration.h"
#include "mail/store/boxes/folders.h"
#include "mail/store/boxes/mail_format.h"
#include "mail/store/boxes/mail_lock.h"
#include "mail/store/boxes/mailbox.h"
#include "mail/store/delivery/daemon_client.h"
#include "mail/store/session.h"
#include "mail/store/store_files.h"

// Other programs add or drop empty lines and markers between messages.
std::string_view identity_of(const mail_msg& message) {
    std::string_view bytes = message.as_read;
    for (std::size_t size = 0; size != bytes.size();) {
        size = bytes.size();
        for (const std::string_view ending : {std::string_view(startofmail), {endofmail}, {"\n"}})
            if (bytes.ends_with(ending)) bytes.remove_suffix(ending.size());
    }
    return bytes;
}

namespace {

constexpr std::string_view rescue_prefix = ".rescue", unfinished_prefix = ".copying";
constexpr char recovered_folder[] = "Recovered";

class rescue_copy {
  public:
    explicit rescue_copy(std::string_view bytes) : path(notedir + std::string(unfinished_prefix) + "XXXXXX") {
        file = file_descriptor(mkostemp(path.data(), O_CLOEXEC));
        if (!file || flock(file.get(), LOCK_EX) != 0) return;
        give_to_user(file.get());
        std::string finished = path;
        finished.replace(notedir.size(), unfinished_prefix.size(), rescue_prefix);
        if (!write_all(file.get(), bytes) || fsync(file.get()) != 0 ||
            rename(path.c_str(), finished.c_str()) != 0)
            return;
        path = finished;
        is_whole = sync_directory_of(path);
    }
    ~rescue_copy() {
        if (file) unlink(path.c_str());
    }
    rescue_copy(const rescue_copy&) = delete;
    rescue_copy& operator=(const rescue_copy&) = delete;

    explicit operator bool() const { return is_whole; }
    void keep() { file.close(); }

  private:
    std::string path;
    file_descriptor file;
    bool is_whole = false;
};

}  // namespace

static bool overwrite_from(int file, std::size_t start, std::string_view bytes) {
    return write_at(file, start, bytes.substr(start)) &&
           ftruncate(file, static_cast<off_t>(bytes.size())) == 0 && fsync(file) == 0;
}

// As where only messages were marked as read: a letter is there or not, and needs no copy.
static std::vector<std::size_t> single_letters_changed(std::string_view before, std::string_view after) {
    std::vector<std::size_t> changed;
    if (before.size() != after.size()) return {};
    for (std::size_t at = 0; at < after.size(); at++) {
        if (before[at] == after[at]) continue;
        if (!changed.empty() && changed.back() + 1 == at) return {};
        changed.push_back(at);
    }
    return changed;
}

static bool rewrite_in_place(int file, std::string_view before, std::string_view after) {
    if (const auto letters = single_letters_changed(before, after); !letters.empty())
        return std::ranges::all_of(letters,
                                   [&](std::size_t at) { return write_at(file, at, after.substr(at, 1)); }) &&
               fsync(file) == 0;
    const auto same = static_cast<std::size_t>(std::ranges::mismatch(before, after).in1 - before.begin());
    // Cutting messages off the end endangers no other, and so works on a full disk too.
    if (same == after.size()) return overwrite_from(file, same, after);
    if (!claim_notedir()) return false;
    rescue_copy copy(before);
    if (!copy) return false;
    if (overwrite_from(file, same, after)) return true;
    if (!overwrite_from(file, same, before)) copy.keep();
    return false;
}

namespace {

// The messages in memory that have the same bytes.
struct equal_messages {
    std::vector<mail_msg*> known;
    std::size_t in_file = 0, met = 0;

    // When another process has removed some, those are taken to be the ones deleted here.
    const mail_msg* next() {
        if (met == 0 && in_file < known.size())
            std::ranges::stable_partition(known,
                                          [](const mail_msg* one) { return !(one->flags & mail_deleted); });
        return met < known.size() ? known[met++] : nullptr;
    }
};

}  // namespace

static bool was_read_here(const mail_msg& message) {
    return (message.flags & (mail_was_read | mail_kept | mail_deleted)) == mail_was_read;
}

namespace {

// For each message of the file the one in memory, or none; and those in memory that the file has no more.
struct known_messages {
    std::vector<const mail_msg*> present = {}, gone = {};
};

}  // namespace

static known_messages find_known(const stored_mail& now, mailbox& box) {
    std::unordered_map<std::string_view, equal_messages> by_bytes(box.messages.size());
    for (mail_msg& message : box.messages) by_bytes[identity_of(message)].known.push_back(&message);
    std::vector<equal_messages*> groups;
    for (const mail_msg& message : now.messages)
        groups.emplace_back(&by_bytes[identity_of(message)])->in_file++;
    known_messages known;
    for (equal_messages* group : groups) known.present.push_back(group->next());
    for (const auto& [unused, equal] : by_bytes)
        for (std::size_t gone = equal.met; gone < equal.known.size(); gone++)
            known.gone.push_back(equal.known[gone]);
    return known;
}

// What the file is to hold: its present messages, with this session's changes. Those that were read go to
// `read` instead, when that is given.
static std::string merged(const stored_mail& now, mailbox& box, std::vector<const mail_msg*>* read) {
    const known_messages memory = find_known(now, box);
    std::string bytes = now.preamble;
    bytes.reserve(now.bytes->size());
    const auto keep = [&](const mail_msg& message, std::string_view text) {
        if (read && was_read_here(message))
            read->push_back(&message);
        else if (box.type == type_mailbox)
            append_mailbox_form(bytes, message.separator, text);
        else
            end_last_line(bytes.append(text));
    };
    box.arrived = 0;
    auto present = memory.present.begin();
    for (const mail_msg& found : now.messages) {
        const mail_msg* const known = *present++;
        box.arrived += !known;
        if (!known)
            keep(found, found.text());
        else if (!(known->flags & mail_deleted))
            keep(*known, known->changed ? known->text() : found.text());
    }
    for (const mail_msg* gone : memory.gone)
        if ((gone->flags & (mail_edited | mail_deleted)) == mail_edited) keep(*gone, gone->text());
    return bytes;
}

// Mostly the file is as it was read, and needn't be in memory twice.
static std::shared_ptr<const std::string> read_again(const mailbox& box, int file) {
    std::string bytes;
    if (lseek(file, 0, SEEK_SET) != 0 || !read_rest(file, bytes)) return nullptr;
    const auto known = box.messages.empty() ? nullptr : box.messages.front().file;
    return known && *known == bytes ? known : std::make_shared<const std::string>(std::move(bytes));
}

// Takes the deleted messages out and changes nothing else. False also when there are none. A step is no
// longer than the room before it, so that what it writes over is on the disk already, unless that takes too
// many.
static bool drop_deleted(mailbox& box, int file) {
    constexpr std::size_t most_steps = 2000;
    const std::shared_ptr<const std::string> bytes = read_again(box, file);
    if (!bytes) return false;
    const stored_mail now = read_the_mail(bytes, box.type);
    const known_messages memory = find_known(now, box);
    std::size_t end = now.preamble.size();
    auto present = memory.present.begin();
    for (const mail_msg& message : now.messages) {
        const mail_msg* const known = *present++;
        if (known && (known->flags & mail_deleted)) continue;
        for (std::string_view rest = message.as_read; !rest.empty();) {
            const std::size_t moved_by = offset_in(*now.bytes, rest) - end;
            const std::string_view step =
                moved_by == 0 ? rest : rest.substr(0, std::max(moved_by, bytes->size() / most_steps));
            if (moved_by > 0 && !(write_at(file, end, step) && fdatasync(file) == 0)) return false;
            end += step.size();
            rest.remove_prefix(step.size());
        }
    }
    return end < bytes->size() && ftruncate(file, static_cast<off_t>(end)) == 0 && fsync(file) == 0;
}

namespace {

// Where the messages go that were read in this session. Without a name they stay. When it fails, nothing is
// written at all.
struct destination {
    std::string name = {};
    bool failed = false;
};

}  // namespace

static bool try_rewriting(mailbox& box, const mail_lock& lock, destination& folder) {
    const std::shared_ptr<const std::string> before = read_again(box, lock.file());
    if (!before) return false;
    const stored_mail now = read_the_mail(before, box.type);
    std::vector<const mail_msg*> read;
    std::string after = merged(now, box, folder.name.empty() ? nullptr : &read);
    folder.failed = !read.empty() && !file_silently(folder.name, read);
    if (folder.failed) return true;
    // Whatever comes now, nothing is filed twice, and on a full disk these make room.
    for (mail_msg& message : box.messages)
        if (!folder.name.empty() && was_read_here(message)) message.flags |= mail_deleted;
    if (after != *now.bytes && !(box.type == type_folder ? replace_file(box.path, after)
                                                         : rewrite_in_place(lock.file(), *now.bytes, after)))
        return false;
    box.messages = read_the_mail(std::move(after), box.type).messages;
    return true;
}

static bool rewrite_locked(mailbox& box, const mail_lock& lock, destination& folder) {
    if (try_rewriting(box, lock, folder)) return true;
    const bool is_full = errno == ENOSPC || errno == EDQUOT || errno == EFBIG;
    return is_full && drop_deleted(box, lock.file()) && try_rewriting(box, lock, folder);
}

static bool rewrite_file(mailbox& box, destination& folder) {
    const mail_lock lock = create_lock(box.path);
    if (lock || errno != ENOENT) return lock && rewrite_locked(box, lock, folder);
    box.messages.clear();  // another process has removed all of it
    box.arrived = 0;
    return true;
}

// The daemon has been told of each change already.
static bool rewrite_with_daemon(mailbox& box) {
    const bool is_folder = box.type == type_folder;
    if ((is_folder ? daemon_session.ask(request_rewrite_folder, box.folder)
                   : daemon_session.ask(request_rewrite_inbox)) == 0) {
        if (daemon_session.read_short() == 0) {
            box.messages.remove_if([](const mail_msg& message) { return message.flags & mail_deleted; });
            for (mail_msg& message : box.messages) message.flags = 0;
            return true;
        }
        mail_message("get ack from server");
    }
    mail_message("Error on rewrite %s over the network", is_folder ? "folder" : "mail");
    return false;
}

static bool file_as_recovered(int copy) {
    std::string bytes;
    if (!read_rest(copy, bytes)) return false;
    const stored_mail rescued = read_the_mail(std::move(bytes), type_mailbox);
    std::vector<const mail_msg*> messages;
    for (const mail_msg& message : rescued.messages) messages.push_back(&message);
    create_new_folder(recovered_folder, false);
    return file_messages(recovered_folder, messages) == messages.size();
}

// A crash between its two steps leaves the messages in both mailboxes, not in none.
static bool move_all(const mail_lock& from, const mail_lock& to) {
    std::string bytes;
    return from && to && read_rest(from.file(), bytes) && append_whole(to.file(), bytes) &&
           ftruncate(from.file(), 0) == 0;
}

static bool rewrite(mailbox& box, const mail_lock* held, destination& folder) {
    if (box.with_daemon) return rewrite_with_daemon(box);
    const bool rewritten = held ? rewrite_locked(box, *held, folder) : rewrite_file(box, folder);
    if (folder.failed) mail_message("Error writing note");
    if (!rewritten) dialogue.acknowledged("Can't re-write '" + box.path + "'");
    return rewritten;
}

bool rewrite_mail(mailbox& box, mail_lock* held) {
    destination none;
    return rewrite(box, held, none);
}

bool rewrite_inbox(mailbox& box, const std::string& folder) {
    destination read_mail{is_user_home ? folder : ""};
    if (!is_user_home && !folder.empty()) {
        // Beforehand: an Inbox is not to be locked for as long as the daemon's answers may take.
        std::vector<mail_msg*> read;
        for (mail_msg& message : box.messages)
            if (was_read_here(message)) read.push_back(&message);
        move_messages(box, read, folder);
    }
    return rewrite(box, nullptr, read_mail) && (!read_mail.failed || rewrite_mail(box));
}

// Writes the file without them, as if they alone had been read.
static bool move_here(const mailbox& box, std::span<mail_msg* const> chosen, const std::string& folder) {
    mailbox leaving{box.type, box.path, box.folder, false, {}};
    for (const mail_msg* message : chosen)
        leaving.messages.emplace_back(*message).flags = mail_was_read | (message->flags & mail_edited);
    destination there{folder};
    const bool is_there = access(box.path.c_str(), F_OK) == 0;  // or another desk has deleted the folder
    return is_there && rewrite(leaving, nullptr, there) && !there.failed;
}

std::size_t move_messages(mailbox& box, std::span<mail_msg* const> chosen, const std::string& folder) {
    const std::size_t moved = !is_user_home                    ? file_messages(folder, chosen)
                              : move_here(box, chosen, folder) ? chosen.size()
                                                               : 0;
    for (mail_msg* message : chosen.first(moved)) delete_subject(box, *message, true);
    return moved;
}

void recover_mail() {
    finish_public_changes();
    std::vector<std::string> names;
    read_directory(notedir, names);
    for (const std::string& name : names) {
        const bool is_whole = name.starts_with(rescue_prefix);
        if (!is_whole && !name.starts_with(unfinished_prefix)) continue;
        const std::string path = notedir + name;
        const file_descriptor copy = open_mail_file(path, O_RDONLY);
        if (!copy || flock(copy.get(), LOCK_EX | LOCK_NB) != 0 || access(path.c_str(), F_OK) != 0) continue;
        if (!is_whole || file_as_recovered(copy.get())) unlink(path.c_str());
    }
}

void move_private_inbox() {
    const mailbox old = mailbox_at(private_inbox_path());
    if (old.path == maildir || !check_mail(old)) return;
    mail_lock from = create_lock(old.path);  // first, as all do who lock both
    mail_lock to = create_lock(maildir, true);
    if (to.created()) set_mail_owner(to.file(), user_name);
    if (move_all(from, to)) return;
    to.release();
    from.release();
    mail_box_message("Can't move the mail of '%s' to '%s'", old.path.c_str(), maildir.c_str());
}
