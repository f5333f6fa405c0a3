// The desk's commands as tables, and the loop that serves them and the keys of the panes.
#include "mail/desk/program/main_menu.h"

#include <span>
#include <vector>

#include "mail/desk/commands/folder_commands.h"
#include "mail/desk/commands/hand_offs.h"
#include "mail/desk/commands/subject_commands.h"
#include "mail/desk/panes/panes.h"
#include "mail/desk/program/defaults.h"
#include "mail/desk/reading/reader.h"
#include "mail/desk/tools/tools.h"
#include "mail/oldscreen/oldscreen.h"

using namespace oldscreen;

// Declared ahead because foldermenu holds its address, while its body needs the tables below.
static void xtra_menu();

namespace {

// The first four members become a menu_option; the action stays here and is found again by the
// index that the menu returns.
struct desk_command {
    int row, column;
    const char* label;
    const char* help;
    void (*action)();
};

// The place in this table is the number of the command, so a new entry may go anywhere but before
// Read, which read_command expects at 0.
constexpr desk_command foldermenu[] = {
    {22, 1, "Read", "Read subject in current folder", do_read_subject},
    {22, 6, "Send", "Send mail", do_send_mail},
    {22, 11, "New", "Create a new Folder/Subject", do_new_folder_subject},
    {22, 15, "Move", "Move subject to another folder", do_move_subject},
    {22, 20, "Copy", "Copy subject to another folder", do_copy_subject},
    {22, 25, "Delete", "Delete a Folder/Subject", do_delete_folder_subject},
    {22, 32, "Forward", "Forward subject in current folder", do_forward_subject},
    {22, 40, "Print", "Print subject in current folder", do_print_subject},
    {22, 46, "Edit", "Edit subject in current folder", do_edit_subject},
    {22, 51, "Tag", "Tag/Untag a subject for Move, Copy, Delete or Print operation", do_tag_untag},
    {22, 55, "Appointments", "Check your appointments diary", do_appointments},
    {22, 68, "Goto", "Goto a folder", do_goto_folder},
    {22, 73, "E&xtra", "More command menu", xtra_menu}};
constexpr int read_command = 0;

// The labels are padded to 15 columns, not counting the &, so that they have equal width in the
// popup.
constexpr desk_command extra_commands[] = {
    {4, 3, "Find Text      ", "Search for text in one or more folders", find_text},
    {5, 3, "Send to &Zorterm", "Transfer the current (or selected) subjects to the PC via ZORTERM",
     send2zorterm},
    {6, 3, "Calculator     ", "Calculator", calculate},
    {7, 3, "C&alendar       ", "Calendar", show_cal},
    {8, 3, "List           ", "Maintain mailing lists", do_list},
    {9, 3, "W&rite          ", "Write to a user", do_write},
    {10, 3, "News           ", "News utility", do_news},
    {11, 3, "Todo           ", "Check todo list", do_todo},
    {12, 3, "Wall           ", "Write to all users in talven", do_wall},
    {13, 3, "Status         ", "Status of mail, news, diary, todo", show_status},
    {14, 3, "Defaults       ", "User Defaults", do_defaults},
    {15, 3, "Internet       ", "Private Internet Address Database", do_internet_addr},
    {16, 3, "Telede&x        ", "Teledex", do_teledex}};

}  // namespace

// Keeps the order of the table, so that an index into the result also fits the commands it was
// built from.
static std::vector<menu_option> options_of(std::span<const desk_command> commands) {
    std::vector<menu_option> options;
    for (const desk_command& command : commands)
        options.push_back({command.row, command.column, command.label, command.help});
    return options;
}

static void draw_desk() {
    display_heading(stdscr);
    refresh_mail();
    wrefresh(stdscr);
}

// It comes back after each of its tools, until the user leaves it.
static void xtra_menu() {
    // The popup's place is reckoned from LINES and COLS and so follows the size of the terminal:
    // with 24 by 80 the last two numbers are 3 and 59.
    const form_text title[] = {{1, 2, A_UNDERLINE, "Extra Options"}};
    std::vector<menu_option> options = options_of(extra_commands);
    // The last choice goes back in as the starting position, so Calendar (3) is offered again
    // after the calendar closes. A negative result ends the loop before it could index the table.
    for (int choice = 0;
         (choice = get_popup({17, 19, LINES - 21, COLS - 21}, title, options, {}, choice)) >= 0;) {
        extra_commands[choice].action();
        draw_desk();
    }
}

// Keys without a case here do nothing.
static void move_in_panes(int key) {
    switch (key) {
        case key_mouse_pressed:
        case key_mouse_released: o2m_rev_mouse(); break;
        case key_left: o2m_rev_left_line(); break;
        case key_right: o2m_rev_right_line(); break;
        case key_down: o2m_rev_next_line(o2m_focused); break;
        case key_up: o2m_rev_prev_line(o2m_focused); break;
        case key_finish: o2m_rev_next_scr(o2m_many, 1); break;
        case key_back: o2m_rev_prev_scr(o2m_many, 1); break;
    }
}

static int wait_in_menu(menu_table options, int position) {
    take_new_mail();
    // The pane counts rows and columns from 1, curses from 0.
    wmove(stdscr, o2m_hdr.focused->row - 1, o2m_hdr.focused->col - 1);
    // Set just for the time of the wait, and taken back before a command can run.
    re_check_inbox = true;
    const int choice = wget_mode_arrow(stdscr, options, position, true);
    re_check_inbox = false;
    // Selecting a subject, or clicking where o2m_rev_mouse finds something, amounts to the Read
    // command. Another click is returned as it is, and move_in_panes has no case for it.
    return choice == key_select || (choice == key_mouse_click && o2m_rev_mouse() >= 0) ? read_command
                                                                                       : choice;
}

void run_desk(bool reads_at_once) {
    on_new_mail = check_inbox;
    open_desk();
    // Comes before the first drawing of the desk, since the reader takes the whole screen and the
    // desk has to be drawn over it.
    if (reads_at_once) read_first_unread();
    draw_desk();
    std::vector<menu_option> options = options_of(foldermenu);
    // The position is the command last used and survives movements in the panes: after Delete (5)
    // and a few arrow keys the bar still starts at 5.
    for (int position = 0, choice; (choice = wait_in_menu(options, position)) != key_escape;) {
        // Commands count from 0, so a negative choice is a key and must not reach the table. The
        // panes handle it without a new drawing of the whole desk.
        if (choice < 0) {
            move_in_panes(choice);
            continue;
        }
        position = choice;
        foldermenu[choice].action();
        draw_desk();
    }
    close_desk();
}
