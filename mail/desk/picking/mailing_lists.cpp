// The commands of the mailing-list screen. A list is a file with one member on each line.
#include "mail/desk/picking/mailing_lists.h"

#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <set>
#include <vector>

#include "lib/character_columns.h"
#include "lib/text.h"
#include "mail/desk/message/screen_services.h"
#include "mail/desk/picking/answers.h"
#include "mail/desk/picking/pick_list.h"
#include "mail/desk/picking/shared_files.h"
#include "mail/oldscreen/oldscreen.h"
#include "mail/store/services/pick_lists.h"
#include "mail/store/session.h"
#include "spool/mail/recipients.h"

using namespace oldscreen;
using name_set = std::set<std::string, std::less<>>;

mailing_list current_list;

std::string mailing_list::path() const {
    return (is_private ? notedir : pubnotedir) + mail_list_prefix + name;
}

static list_scope scope_of(const mailing_list& list) {
    return list.is_private ? list_scope::own : list_scope::everybody;
}

static mailing_list pick_one_list(pick_mode mode) {
    if (!show(mode)) return {};
    const auto marked = std::ranges::find_if(list_name_list, &pick_entry::selected);
    return {marked->name, marked->is_private};
}

bool select_list() {
    const mailing_list list = pick_one_list(pick_mode::select_list);
    if (list.name.empty()) return false;
    current_list = list;
    return true;
}

// False when the user cancelled.
static bool ask_new_list(WINDOW* window, mailing_list& list) {
    constexpr int name_col = 7, name_width = 13, private_col = 31;
    for (;;) {
        if (getdanswer(window, question_row, name_col, name_width, "", list.name) < 1) return false;
        if (strip_trail(list.name).empty()) return false;
        if (!getpwnam(list.name.c_str())) break;
        message_str("List name cannot be a user name");
    }
    const int answer = ask_yes_or_no(window, question_row, private_col, "Y", nullptr);
    list.is_private = answer == answered_yes;
    if (answer < 0 || list.is_private || may_name_public_list(list.name)) return answer >= 0;
    message_str("List name cannot be a user name");  // nobody could mail to it
    return ask_new_list(window, list);
}

bool new_list(WINDOW* window) {
    clr_mail(window, question_row, question_row);
    wdisplay(window, A_DIM, question_row, 1, "List: ");
    wdisplay(window, A_DIM, question_row, 21, "Private: ");
    for (mailing_list list; ask_new_list(window, list);) {
        errno = EINVAL;  // for a name that would be taken for another list's lock
        if (!is_working_file(list.name) && create_shared_file(list.path(), scope_of(list))) {
            current_list = list;
            return true;
        }
        if (errno != EEXIST) {
            dispmsg("Error %d creating list", errno);
            break;
        }
        message_str("List already exists");
    }
    return false;
}

bool del_list(WINDOW* window) {
    const mailing_list list = pick_one_list(pick_mode::delete_list);
    if (list.name.empty()) return false;
    const std::string question =
        "Are you sure you want to delete list '" + list.name + (list.is_private ? "' ? " : " (Pub)' ? ");
    wdisplay(window, A_DIM, second_question_row, 1, question);
    const int answer =
        ask_yes_or_no(window, second_question_row, text_columns(question) + 1, "N", "Enter Y or N");
    clr_mail(window, second_question_row, second_question_row);
    if (answer != answered_yes) return false;
    if (unlink(list.path().c_str()) != 0) {
        dispmsg("Error %d deleting list", errno);
        return false;
    }
    message_str("List deleted");
    if (current_list.path() == list.path()) current_list = {};
    return true;
}

static void change_members(const name_set& leaving, const std::vector<std::string>& joining) {
    const auto change = [&](std::string_view before) {
        std::string after;
        name_set written;
        const auto write = [&](std::string_view member) {
            if (!member.empty() && written.emplace(member).second) after.append(member) += '\n';
        };
        for (const mail_line line : split_lines(before))
            if (!leaving.contains(strip_trail(line))) write(strip_trail(line));
        for (const std::string& member : joining) write(member);
        return after;
    };
    if (!change_shared_file(current_list.path(), scope_of(current_list), change))
        dispmsg("Error %d writing list", errno);
}

void add_to_list() {
    std::vector<std::string> members, joining;
    read_mail_list(current_list.path(), members);
    if (!show(pick_mode::add_members)) return;
    name_set marked, leaving;
    for (const pick_entry& entry : user_name_list) {
        if (!entry.selected) continue;
        marked.insert(entry.name);
        if (std::ranges::find(members, entry.name) == members.end()) joining.push_back(entry.name);
    }
    // A name that is neither a user, a login nor an address has no entry to be marked, and drops out.
    for (const std::string& member : members)
        if (!marked.contains(member)) leaving.insert(member);
    change_members(leaving, joining);
}

void del_from_list() {
    if (!show(pick_mode::remove_members)) return;
    name_set leaving;
    for (const pick_entry& member : user_in_list)
        if (member.selected) leaving.insert(member.name);
    change_members(leaving, {});
}

void display_list(WINDOW* window, const mailing_list& list) {
    constexpr int first_row = 5, rows = 15, first_col = 3, width = 10;
    clr_ft(window, first_row - 1, first_row + rows - 1);
    if (!load_list(list.path())) return;
    const int columns = (window->beg_col + window->cols - first_col) / width;
    const int shown = std::min(static_cast<int>(user_in_list.size()), rows * columns);
    for (int i = 0; i < shown; i++)
        wsdisplay(window, 0, first_row + i % rows, first_col + i / rows * width,
                  user_in_list[static_cast<std::size_t>(i)].name, width);
}
