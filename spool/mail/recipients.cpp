// Reads the sources of the pick list, and finds and tags its entries.
#include "spool/mail/recipients.h"

#include <pwd.h>
#include <strings.h>

#include <algorithm>
#include <filesystem>
#include <optional>
#include <set>
#include <sstream>
#include <utility>

#include "lib/file_contents.h"
#include "lib/new_file.h"
#include "lib/open_to_others.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/site/user_registration.h"
#include "lib/small_letters.h"
#include "lib/text.h"

// Builds the list from which recipients are picked, and finds and tags entries in it.
// create_mail_help gathers users, mailing lists and address books from the sources asked for, and
// sorts them by name. What comes from public sources is first held against `impostors`, so that it
// can't pass for a person. The members of a mailing list are read when load_members first needs
// them, and are copies of persons in the list; tag_mail_help therefore carries a tag over to each
// entry that is the same person.
static void report(bool wanted, int text, const std::string& path) {
    if (wanted) format_message2("%s %s", lang_trans(text), path.c_str());
}

static std::vector<std::string> fields_of(std::string_view line) {
    std::vector<std::string> fields;
    // The `<=` yields the field behind a last colon, too: "a::b:" gives "a", "", "b" and "". An
    // empty line gives one empty field.
    for (std::size_t start = 0; start <= line.size();) {
        const std::size_t end = std::min(line.find(':', start), line.size());
        fields.emplace_back(trimmed(line.substr(start, end - start)));
        start = end + 1;
    }
    return fields;
}

static std::vector<std::string> filled_lines(const std::string& text) {
    std::vector<std::string> lines;
    std::istringstream stream(text);
    for (std::string line; std::getline(stream, line);)
        if (!strip_trail(line).empty()) lines.push_back(std::move(line));
    return lines;
}

// Appends to `members`, and leaves them as they were if the file can't be read.
bool read_mail_list(const std::string& path, std::vector<std::string>& members) {
    constexpr off_t longest = 1 << 20;  // some 40,000 addresses
    std::string text;
    if (!read_shared(path, text, longest)) return false;
    for (std::string& line : filled_lines(text)) members.push_back(std::move(line));
    return true;
}

std::vector<address_book_entry> parse_address_book(const std::string& text) {
    std::vector<address_book_entry> entries;
    for (const std::string& line : filled_lines(text)) {
        std::vector<std::string> fields = fields_of(line);
        // Columns may be lined up with several colons, so empty fields are dropped:
        // "anna::host!anna:y" and "anna:host!anna:y" are the same. A field can't be left out,
        // then: in "anna:y" the "y" is the address, and the entry isn't offered.
        std::erase(fields, "");
        if (fields.empty()) continue;
        // Short lines get empty fields. Asking an empty string for its character 0 is allowed and
        // gives a NUL, which counts as not offered.
        fields.resize(3);
        entries.push_back({fields[0], fields[1], fields[2][0] == 'Y' || fields[2][0] == 'y'});
    }
    return entries;
}

// Replaces `entries`, unlike read_mail_list, and only when the file could be read.
bool read_address_book(const std::string& path, std::vector<address_book_entry>& entries) {
    std::string text;  // as much as a change reads: what is missing here would be removed there
    if (!read_shared(path, text)) return false;
    entries = parse_address_book(text);
    return true;
}

bool is_working_file(std::string_view name) {
    return name.ends_with(".lok") || name.ends_with(".lock") || name.ends_with(working_name(""));
}

bool read_mail_list_names(const std::string& directory, std::vector<std::string>& names) {
    std::error_code error, ignored;
    // An error while going on ends the loop and makes the result false, though names found before
    // it stay in `names`. A failure to tell whether one entry is a folder goes to `ignored`, and
    // doesn't end the loop.
    for (std::filesystem::directory_iterator file(directory, error), end; !error && file != end;
         file.increment(error)) {
        const std::string name = file->path().filename();
        // The folder of a user whose name begins like a list's is none.
        if (name[0] == mail_list_prefix && !file->is_directory(ignored) && !is_working_file(name))
            names.push_back(name.substr(1));
    }
    return !error;
}

void get_zor_users(mail_help_list& list, bool report_errors) {
    constexpr int name_field = 0, comment_field = 4, host_field = 7;
    if (nettalvendir.empty()) get_talven();
    const std::string path = nettalvendir + "lib/zoruser";
    const std::optional<std::string> users = file_contents(path);
    if (!users) return report(report_errors, common_text::cannot_read, path);
    for (const std::string& line : filled_lines(*users)) {
        std::vector<std::string> fields = fields_of(line);
        // Makes all three fields exist: a line with five fields gets an empty host.
        fields.resize(host_field + 1);
        if (fields[name_field].empty()) continue;
        list.push_back({.pager = fields[comment_field] == "pager",
                        .name = fields[name_field],
                        .comment = fields[comment_field],
                        .host = fields[host_field]});
    }
}

bool is_user_or_login(const std::string& name) {
    user_entry entry;
    return get_zor_user(name, entry) == 0 || getpwnam(name.c_str());
}

// Anybody can make a public list or entry, so none stands in for a person here, also not for who writes his
// name with a capital or in full, nor for an e-mail address or for whom the user himself calls so.
static auto impostors(list_scope scope) {
    mail_help_list users;
    std::vector<address_book_entry> own;
    // The user's own lists and entries are trusted with any name, so nothing is read for them.
    if (scope == list_scope::everybody) {
        get_zor_users(users, false);
        read_address_book(mail_list_directory(list_scope::own) + address_book_file, own);
    }
    std::set<std::string> names;
    for (const address_book_entry& entry : own) names.insert(small_letters(entry.name));
    for (const mail_help_entry& user : users) {
        names.insert(small_letters(user.name));
        // A comment of one word, such as "pager", is no full name and keeps no list from being
        // called so.
        if (user.comment.find(' ') != std::string::npos)
            names.insert(small_letters(user.comment));  // a full name
    }
    // The names are captured by copy, as the test is used after this function has returned.
    return [scope, names](const std::string& name) {
        if (scope != list_scope::everybody) return false;
        if (name.find_first_of("@!") != name.npos) return true;
        const std::string wanted = small_letters(name);
        if (names.contains(wanted)) return true;
        const passwd* const account = getpwnam(wanted.c_str());  // lists may be called like the system's own
        // Has to be worked out before the next getpwnam, which may overwrite what `account` points
        // to.
        const bool is_person = account && (account->pw_uid == 0 || account->pw_uid >= first_person);
        // Spelled exactly like an account, a name is refused whatever the account's number. In
        // other letters it is refused only for root or a person: with a system account "news"
        // below `first_person` and none called "News", a list may be "News" but not "news".
        return is_person || (wanted == name ? account : getpwnam(name.c_str())) != nullptr;
    };
}

// The same test that get_zor_lists applies to public lists. Each call reads the users and the
// user's own book again.
bool may_name_public_list(const std::string& name) {
    return !impostors(list_scope::everybody)(name);
}

void get_email_lists(mail_help_list& list, list_scope scope, bool report_errors) {
    const std::string path = mail_list_directory(scope) + address_book_file;
    std::vector<address_book_entry> book;
    if (!read_address_book(path, book)) return report(report_errors, common_text::cannot_read, path);
    // Anybody can make the public one as long as he likes, and each name is looked for among the accounts.
    constexpr std::size_t most_public = 40'000;
    if (scope == list_scope::everybody && book.size() > most_public) book.resize(most_public);
    const auto is_impostor = impostors(scope);
    // An entry whose name is its own address can't pass for somebody else, so it needs no test.
    for (const address_book_entry& entry : book)
        if (entry.offered && (entry.name == entry.address || !is_impostor(entry.name)))
            list.push_back({.name = entry.name, .host = entry.address});
}

void get_zor_lists(mail_help_list& list, list_scope scope, bool report_errors) {
    const std::string directory = mail_list_directory(scope);
    std::vector<std::string> names;
    if (!read_mail_list_names(directory, names))
        return report(report_errors, common_text::cannot_open_directory, directory);
    // Removes nothing in the user's own scope, where the test is false for every name.
    std::erase_if(names, impostors(scope));
    for (const std::string& name : names)
        list.push_back(
            {.kind = scope == list_scope::own ? recipient_kind::private_list : recipient_kind::public_list,
             .name = name,
             .comment = lang_trans(common_text::list_for_users)});
}

bool is_one_recipient(std::string_view name) {
    return name.find_first_of(" \t\r\n,;") == name.npos;
}

// One who is neither registered nor in a book: an e-mail address, or a mere login. A book no longer has the
// others.
static bool is_outsider(const std::string& name) {
    // A name with a '.' already counts as an address here, so only plain names are looked up among
    // users and accounts.
    return is_one_recipient(name) && (is_mail_address(name) || is_user_or_login(name));
}

// `entry` must be an element of `list`. Callers have to go on with the returned reference, as the
// list may grow here and leave `entry` pointing nowhere. Members once loaded are kept; a list
// without any is read again at each call.
mail_help_entry& load_members(mail_help_list& list, mail_help_entry& entry) {
    if (entry.kind == recipient_kind::person || !entry.members.empty()) return entry;
    const list_scope scope =
        entry.kind == recipient_kind::private_list ? list_scope::own : list_scope::everybody;
    std::vector<std::string> names;
    if (!read_mail_list(mail_list_directory(scope) + mail_list_prefix + entry.name, names)) {
        report(true, common_text::cannot_read, mail_list_prefix + entry.name);
        return entry;
    }
    // A position outlasts the growth of the list, a reference doesn't.
    const std::ptrdiff_t place = &entry - list.data();
    // Members are looked for among persons only, so one that is called like a mailing list doesn't
    // bring in that list.
    mail_help_list people = list;
    std::erase_if(people, [](const mail_help_entry& other) { return other.kind != recipient_kind::person; });
    for (const std::string& name : names) {
        // An address must also be the one that mail to the entry would use. With name "anna" and
        // host "h", the entry is found for "anna@h", but its e-mail name is just "anna"; the
        // address is then treated as an outsider's.
        int index = find_mail_help(people, name);
        // Of a whole address, an entry tells at most whose it is.
        if (index >= 0 && name.find_first_of("@!") != name.npos && get_email_name(people[index]) != name)
            index = -1;
        if (index < 0 && is_outsider(name)) {
            index = static_cast<int>(people.size());
            // Goes into both lists: into `people`, so that a second mention finds it, and into
            // `list`, so that it can be tagged and counted there.
            list.push_back(people.emplace_back(mail_help_entry{.name = name}));
        }
        // Names that are neither found nor an outsider's are left out without a message.
        if (index >= 0) list[place].members.push_back(people[index]);
    }
    return list[place];
}

mail_help_list create_mail_help(int sources) {
    mail_help_list list;
    // Of two that have one name, the first is found: the user's own.
    if (sources & mail_help_users) get_zor_users(list, false);
    if (sources & mail_help_private_lists) get_zor_lists(list, list_scope::own, false);
    if (sources & mail_help_private_book) get_email_lists(list, list_scope::own, false);
    if (sources & mail_help_public_lists) get_zor_lists(list, list_scope::everybody, false);
    if (sources & mail_help_public_book) get_email_lists(list, list_scope::everybody, false);
    // The sort must be stable: entries whose names differ at most in capitals stay in the order of
    // the sources above. find_first_mail_help needs the names in order.
    std::ranges::stable_sort(list, [](const mail_help_entry& a, const mail_help_entry& b) {
        return strcasecmp(a.name.c_str(), b.name.c_str()) < 0;
    });
    return list;
}

bool is_mail_address(std::string_view text) {
    return text.find_first_of("@!.") != std::string_view::npos;
}

// With the name "anna", a host "@h" gives "anna@h", a host "b@h" replaces the name altogether, and
// a host "h", which is no address, gives just "anna".
std::string get_email_name(const mail_help_entry& entry) {
    if (entry.host.starts_with('@')) return entry.name + entry.host;
    return is_mail_address(entry.host) ? entry.host : entry.name;
}

// The host comes out with a leading '@' in both notations, as get_email_name expects it: "anna@h"
// and "h!anna" both give "anna" and "@h". The last mark counts, so "a!b@c" is split into "a!b" and
// "@c".
email_name split_email_name(std::string_view address) {
    const std::size_t mark = address.find_last_of("@!");
    if (mark == std::string_view::npos) return {std::string(address), {}};
    const std::string before(address.substr(0, mark)), after(address.substr(mark + 1));
    return address[mark] == '@' ? email_name{before, '@' + after} : email_name{after, '@' + before};
}

// Accepts the name, the e-mail name, or name and host joined by '@' where the host is stored
// without one. The first match wins; -1 if there is none.
int find_mail_help(const mail_help_list& list, std::string_view text) {
    const auto found = std::ranges::find_if(list, [&](const mail_help_entry& entry) {
        return entry.name == text || get_email_name(entry) == text ||
               (!entry.host.empty() && entry.name + '@' + entry.host == text);
    });
    return found == list.end() ? -1 : static_cast<int>(found - list.begin());
}

int find_first_mail_help(const mail_help_list& list, std::string_view prefix) {
    const auto found = std::ranges::find_if(
        list, [&](const mail_help_entry& entry) { return compare_beginning(entry.name, prefix) >= 0; });
    // Behind all names, the last entry is taken: with three entries, 3 - 1 = 2. An empty list
    // gives -1.
    return static_cast<int>(found - list.begin()) - (found == list.end());
}

void tag_mail_help(mail_help_list& list, mail_help_entry& entry, bool tagged) {
    // Must come before the loading below, after which `entry` may no longer be valid.
    entry.tagged = tagged;
    // Only tagging loads the members; untagging makes do with those already there. A person in two
    // tagged lists loses the tag when one of them is untagged.
    for (mail_help_entry& member : (tagged ? load_members(list, entry) : entry).members) {
        member.tagged = tagged;
        for (mail_help_entry& other : list)
            if (same_person(other, member)) other.tagged = tagged;
    }
}

// Members keep their tags here; the picker's open_list brings them into line with the list before
// it shows them.
void untag_mail_help(mail_help_list& list) {
    for (mail_help_entry& entry : list) entry.tagged = false;
}

// Mailing lists are passed over, as their members are counted as persons in the list.
int count_mail_help_marked(const mail_help_list& list) {
    return static_cast<int>(std::ranges::count_if(list, [](const mail_help_entry& entry) {
        return entry.tagged && entry.kind == recipient_kind::person;
    }));
}
