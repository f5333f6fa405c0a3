// Opening and leaving folders as the cursor moves, and taking in new mail.
#include "mail/desk/panes/panes.h"

#include <unistd.h>

#include <algorithm>
#include <optional>
#include <utility>

#include "display/process/notices.h"
#include "mail/oldscreen/oldscreen.h"
#include "mail/store/session.h"

mailbox mailfile;
std::vector<topic_entry> topic_list;
o2m_rev_pane folder_pane, topic_pane;
o2m_rev_ctl o2m_hdr;
bool re_check_inbox = false;

static std::optional<folder_entry> opened;  // a copy, by which it is found again when the list is sorted
static bool re_refresh_inbox = false;       // a notice of new mail waits
static bool inbox_has_grown = false;        // since the user was last told so

constexpr int first_pane_row = 4, pane_rows = 17;
constexpr int inbox_readings = 3;  // a transfer program may deliver a little after the notice

void move_cursor(o2m_rev_pane& pane, int element) {
    element = std::max(std::min(element, pane.elements - 1), 0);
    const int lowest = pane.top_row + std::min(pane.rows - 1, element);
    pane.row = std::clamp(pane.row + element - pane.current, pane.top_row, lowest);
    pane.current = element;
}

static void load_folder() {
    const folder_entry& entry = current_folder();
    opened = entry;
    mailfile = mailbox_of(entry);
    read_mail(mailfile);
    topic_list = topics_of(mailfile);
    topic_pane.elements = static_cast<int>(topic_list.size());
    topic_pane.current = std::max(std::min(entry.current_subject, topic_pane.elements - 1), 0);
    topic_pane.row = entry.current_row;
    move_cursor(topic_pane, topic_pane.current);
    if (topic_list.empty()) o2m_hdr.focused = &folder_pane;
}

static bool has_changes() {
    return std::ranges::any_of(mailfile.messages, [](const mail_msg& message) { return message.flags != 0; });
}

// What was read in the Inbox goes to the read-mail folder.
bool save_open_folder() {
    if (!has_changes()) return true;
    return mailfile.type == type_folder ? rewrite_mail(mailfile) : rewrite_inbox(mailfile, uo.read_mail);
}

namespace {

struct write_back {
    bool succeeded;
    int staying;  // subjects
};

}  // namespace

static write_back cleanup_mail() {
    folder_entry& entry = current_folder();
    write_back result = {true, topic_pane.elements};
    if (has_changes()) {
        info_msg("Rewriting %s - Please Wait...", entry.name.c_str());
        result.succeeded = save_open_folder();
        clear_information();
        if (result.succeeded) result.staying = static_cast<int>(mailfile.messages.size() - mailfile.arrived);
    }
    entry.current_subject = std::max(topic_pane.current - (topic_pane.elements - result.staying), 0);
    entry.current_row = topic_pane.row;
    return result;
}

static void forget_folder() {
    topic_list.clear();
    topic_pane.elements = 0;
    mailfile = {};
    opened.reset();
}

static void focus_folder_vert(o2m_rev_pane&, int arriving) {
    if (!arriving) {
        cleanup_mail();
        forget_folder();
        return;
    }
    info_str("Loading...");
    load_folder();
    focus_topic_horiz(topic_pane, subjects_have_focus());
    clear_information();
}

void open_desk() {
    folder_pane = {.top_row = first_pane_row,
                   .col = 1,
                   .rows = pane_rows,
                   .width = 15,
                   .elements = static_cast<int>(folder_list.size()),
                   .line = show_folder_line,
                   .focus = focus_folder_horiz,
                   .select = focus_folder_vert};
    topic_pane = {.top_row = first_pane_row,
                  .col = 18,
                  .rows = pane_rows,
                  .width = 63,
                  .line = show_topic_line,
                  .focus = focus_topic_horiz,
                  .select = {}};
    o2m_hdr = {.one = &folder_pane, .many = &topic_pane, .host = oldscreen::window_list_host(stdscr)};
    start_o2m_array(o2m_hdr, 0);
}

void close_desk() {
    end_o2m_array();
}

int find_folder(std::string_view name) {
    for (int index = static_cast<int>(folder_list.size()) - 1; index >= 0; index--)
        if (folder_list[index].name == name) return index;
    return -1;
}

void change_folder(int index) {
    focus_folder_vert(folder_pane, 0);
    move_cursor(folder_pane, index);
    focus_folder_vert(folder_pane, 1);
}

bool get_folder_topic() {
    const auto [succeeded, staying] = cleanup_mail();
    forget_folder();
    focus_folder_vert(folder_pane, 1);
    if (mailfile.type == type_mailbox && topic_pane.elements > staying) inbox_has_grown = true;
    return succeeded;
}

void remove_current_folder() {
    forget_folder();
    folder_list.erase(folder_list.begin() + folder_pane.current);
    folder_pane.elements--;
    move_cursor(folder_pane, folder_pane.current);
    focus_folder_vert(folder_pane, 1);
}

std::string current_folder_name() {
    return opened ? opened->name : "";
}

void folders_rearranged() {
    arrange_user_folders();
    if (!opened) return;
    const auto open = std::ranges::find_if(folder_list, [](const folder_entry& entry) {
        return entry.name == opened->name && (entry.kind == kind_inbox) == (opened->kind == kind_inbox);
    });
    folder_pane.elements = static_cast<int>(folder_list.size());
    move_cursor(folder_pane, static_cast<int>(open - folder_list.begin()));
}

void folder_added(const std::string& name) {
    if (find_folder(name) < 0) folder_list.push_back({.name = name});
    folders_rearranged();
}

int inbox_count(bool own_store) {
    mailbox box = own_store ? inbox() : local_inbox();
    // The daemon knows one open folder, which the desk's commands refer to.
    const bool displaces = box.with_daemon && mailfile.with_daemon;
    if (displaces && mailfile.type == type_mailbox) return topic_pane.elements;
    if (displaces) focus_folder_vert(folder_pane, 0);
    read_mail(box);
    if (displaces) focus_folder_vert(folder_pane, 1);
    return static_cast<int>(box.messages.size());
}

void take_new_mail() {
    if (current_folder().kind != kind_inbox || !std::exchange(re_refresh_inbox, false)) return;
    for (int reading = 1; get_folder_topic(), !inbox_has_grown && reading < inbox_readings; reading++)
        sleep(1);
    refresh_mail();
    wrefresh(stdscr);
    if (std::exchange(inbox_has_grown, false)) info_str("New mail received");
}

void check_inbox() {
    if (!opened || opened->kind != kind_inbox) {
        di_tell_notice("New mail received");
        return;
    }
    re_refresh_inbox = true;
    // Not beneath the window of a hot key, and not within itself: reading may ask a question.
    if (oldscreen::top_window() != stdscr || !std::exchange(re_check_inbox, false)) return;
    take_new_mail();
    re_check_inbox = true;
}
