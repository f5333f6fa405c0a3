#include "mail/store/services/pick_lists.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "mail/store/boxes/folders.h"
#include "mail/store/delivery/delivery.h"
#include "mail/store/message/header_fields.h"
#include "mail/store/message/mail_text.h"
#include "mail/store/session.h"
#include "mail/store/store_files.h"
#include "spool/mail/recipients.h"

std::vector<pick_entry> user_name_list, list_name_list, note_name_list, user_in_list, teledex_list;

constexpr char list_detail[] = "LIST";

static void sort_by(std::vector<pick_entry>& list, std::string pick_entry::*key) {
    std::ranges::stable_sort(
        list, [&](const pick_entry& a, const pick_entry& b) { return strcmp_cis(a.*key, b.*key) < 0; });
}

static void add_topics(std::vector<pick_entry>& list, topic_kind kind, bool is_private) {
    const std::string& directory = is_private ? notedir : pubnotedir;
    std::vector<std::string> names;
    if (!(kind == list_topics ? read_mail_list_names(directory, names) : read_folder_names(names)))
        screen_message("Can't open directory '%s'", directory.c_str());
    for (const std::string& name : names)
        list.push_back({.name = name, .detail = list_detail, .is_private = is_private});
}

bool load_topics(topic_kind kind, bool verbose, bool with_new_entry) {
    std::vector<pick_entry>& list = kind == list_topics ? list_name_list : note_name_list;
    list.clear();
    add_topics(list, kind, true);
    if (with_new_entry) list.push_back({.name = "<new folder>", .detail = list_detail, .is_private = true});
    if (kind == list_topics) add_topics(list, kind, false);
    sort_by(list, &pick_entry::name);
    if (list.empty() && verbose) mail_message("No %s found", kind == list_topics ? "lists" : "topics");
    return !list.empty();
}

static void add_people(std::vector<pick_entry>& list, const mail_help_list& people, bool is_private) {
    for (const mail_help_entry& person : people)
        list.push_back({person.name, person.comment, person.host, false, is_private, person.pager});
}

// A list's member that is an e-mail address or a mere login has no entry among the users and the books, and
// gets one.
static void select_outsider(const std::string& name) {
    if (smtp_host(name))
        user_name_list.push_back({.name = name, .address = name, .selected = true});
    else if (is_user_or_login(name))
        user_name_list.push_back({.name = name, .selected = true});
}

bool load_names(bool keep_selected) {
    const std::vector<pick_entry> before = std::exchange(user_name_list, {});
    const mail_help_list users = create_mail_help(mail_help_users);
    if (users.empty()) {
        screen_message("Error reading zoruser file");
        return false;
    }
    load_topics(list_topics, false);
    user_name_list = list_name_list;
    add_people(user_name_list, users, false);
    add_people(user_name_list, create_mail_help(mail_help_private_book), true);
    add_people(user_name_list, create_mail_help(mail_help_public_book), false);
    sort_by(user_name_list, &pick_entry::name);
    std::ranges::stable_partition(
        user_name_list, [](const pick_entry& entry) { return entry.name[0] < '0' || entry.name[0] > '9'; });

    for (const pick_entry& old : before) {
        if (!keep_selected || !old.selected) continue;
        if ((old.address == old.name || old.address.empty()) && !old.is_list() &&
            std::ranges::count(user_name_list, old.name, &pick_entry::name) == 0)
            select_outsider(old.name);
        for (pick_entry& entry : user_name_list)
            entry.selected |=
                entry.name == old.name && entry.detail == old.detail && entry.is_private == old.is_private;
    }
    return true;
}

bool load_list(const std::string& listfile) {
    user_in_list.clear();
    std::vector<std::string> members;
    if (!read_mail_list(listfile, members)) {
        mail_message("Error reading list file");
        return false;
    }
    for (const std::string& member : members) {
        user_in_list.push_back({.name = member});
        get_default_host(member, user_in_list.back().address);
    }
    sort_by(user_in_list, &pick_entry::name);
    if (members.empty()) mail_message("No names found in list");
    return !members.empty();
}

std::vector<pick_entry> parse_teledex(std::string_view text, bool is_private) {
    std::vector<pick_entry> entries;
    while (!text.empty()) {
        const std::string line(without_newline(take_line(text)));
        const auto tabs = std::ranges::count(line, '\t');
        if (tabs != 1 && tabs != 2) continue;
        const std::size_t first = line.find('\t'), last = line.rfind('\t');
        entries.push_back({.name = line.substr(0, first),
                           .detail = tabs == 2 ? line.substr(first + 1, last - first - 1) : "",
                           .address = line.substr(last + 1),
                           .is_private = is_private});
    }
    return entries;
}

bool load_tel(bool use_company) {
    teledex_list.clear();
    for (const bool is_private : {false, true}) {
        const std::string& path = is_private ? pri_teledex_file : pub_teledex_file;
        std::string text;
        if (!read_shared(path, text) && errno != ENOENT) {
            mail_message("Can't open '%s' - error %d", path.c_str(), errno);
            teledex_list.clear();
            return false;
        }
        for (pick_entry& entry : parse_teledex(text, is_private)) teledex_list.push_back(std::move(entry));
    }
    sort_by(teledex_list, use_company ? &pick_entry::detail : &pick_entry::name);
    if (teledex_list.empty()) mail_message("No telephone entries found");
    return !teledex_list.empty();
}

// False when nobody has that name. Of several, the user's own entry counts, not what others call so.
static bool select_person(std::string_view name) {
    const auto person = std::ranges::find_if(
        user_name_list, [&](const pick_entry& entry) { return !entry.is_list() && entry.name == name; });
    return person != user_name_list.end() && (person->selected = true);
}

bool select_users(const std::string& listfile) {
    std::vector<std::string> members;
    if (!read_mail_list(listfile, members)) return false;
    for (const std::string& member : members)
        if (!select_person(member)) select_outsider(member);
    return true;
}

void select_forwarded_people(const mail_msg& message) {
    select_person(word_of(from_line_of(message), 1));
    // They follow the lines that delivery puts first.
    for (const mail_line line : split_lines(header_of(message.text())))
        if (line.starts_with(">>From ")) select_person(word_of(line, 1));
}
