// Reads and writes the files ".internet".
#include "mail/desk/tools/address_book.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <set>

#include "mail/desk/picking/shared_files.h"
#include "mail/oldscreen/message_line.h"
#include "mail/store/boxes/mail_lock.h"
#include "mail/store/message/mail_text.h"
#include "mail/store/session.h"

// Keeps one address book in memory between reading its file and writing it back. The constructor
// reads and sorts the entries and keeps a copy in as_read; callers change entries directly, and
// write compares the two to find what this session has changed. It then merges that with the file
// as it stands under the lock, so that sessions working on the same book keep each other's
// changes.
std::string address_book::path_of(list_scope whose) {
    return (whose == list_scope::own ? notedir : pubnotedir) + address_book_file;
}

address_book::address_book(const mail_lock* lock)
    : scope(lock ? list_scope::everybody : list_scope::own), public_lock(lock) {
    read_address_book(path_of(scope), entries);
    sort();
    as_read = entries;
}

void address_book::sort() {
    std::ranges::stable_sort(entries, [](const address_book_entry& a, const address_book_entry& b) {
        const int order = strcmp_cis(a.name, b.name);
        return (order != 0 ? order : strcmp_cis(a.address, b.address)) < 0;
    });
}

const address_book_entry* address_book::find(std::string_view address,
                                             const address_book_entry* except) const {
    const auto found = std::ranges::find_if(entries, [&](const address_book_entry& entry) {
        // Left out by its place in memory, not by its contents, so except must point into entries
        // itself.
        return &entry != except && equal_cis(entry.address, address);
    });
    return found == entries.end() ? nullptr : &*found;
}

static std::string file_line(const address_book_entry& entry) {
    return entry.name + ':' + entry.address + (entry.offered ? ":Y\n" : "\n");
}

static std::set<std::string> lines_of(const std::vector<address_book_entry>& entries) {
    std::set<std::string> lines;
    for (const address_book_entry& entry : entries) lines.insert(file_line(entry));
    return lines;
}

bool address_book::write() {
    const std::set<std::string> before = lines_of(as_read);
    // The sets hide duplicates, so the count is needed to notice that one of two equal entries has
    // been removed.
    if (lines_of(entries) == before && entries.size() == as_read.size()) return true;
    const std::string path = path_of(scope);
    std::string text;
    // What another session has added meanwhile comes in, and what it has removed stays out.
    const auto merge = [&](const std::string& stored) {
        // Say A and B were read, B was changed to C here, and another session added D. The first
        // loop keeps A and C; the second passes over B, which is in before, and adds D, so A, C
        // and D are stored.
        const std::set<std::string> in_file = lines_of(parse_address_book(stored)), here = lines_of(entries);
        for (const address_book_entry& entry : entries)
            if (const std::string line = file_line(entry); in_file.contains(line) || !before.contains(line))
                text += line;
        for (const std::string& line : in_file)
            if (!before.contains(line) && !here.contains(line)) text += line;
        return text;
    };
    const mail_lock own_lock = public_lock ? mail_lock() : create_pub_lock(path);
    const mail_lock& lock = public_lock ? *public_lock : own_lock;
    if (!lock || !change_locked_file(lock, path, scope, merge)) {
        dispmsg("Can't open '%s' - error %d", path.c_str(), errno);
        return false;
    }
    if (text.empty()) unlink(path.c_str());  // another user's stays, empty
    as_read = entries;
    return true;
}
