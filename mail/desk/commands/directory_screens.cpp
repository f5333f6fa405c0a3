// The screens of the mailing lists and of the telephone directory: a menu each, over the work in picking/.
#include "mail/desk/commands/hand_offs.h"
#include "mail/desk/forms/form_parts.h"
#include "mail/desk/message/screen_services.h"
#include "mail/desk/panes/desk_screen.h"
#include "mail/desk/picking/mailing_lists.h"
#include "mail/desk/picking/pick_list.h"
#include "mail/desk/picking/teledex.h"
#include "mail/oldscreen/oldscreen.h"

using namespace oldscreen;

// The rows between the two belong to the list or the entries, which the handlers clear and redraw.
constexpr int title_row = 3, menu_row = 22;

// A full screen with a menu bar. `act` gets each choice and gives the option that is highlighted next.
static void run_screen(menu_table options, void (*draw)(WINDOW*), int (*act)(WINDOW*, int choice)) {
    const popup_window screen(no_border, full_screen);
    WINDOW* const window = screen.get();
    // Without a window the command ends quietly, before anything is drawn.
    if (!window) return;
    display_heading(window);
    draw(window);
    // Only the three keys below end the loop. Another negative choice runs nothing and asks again
    // at the same position.
    for (int position = 0;;) {
        clr_mail(window, menu_row, menu_row);
        const int choice = wget_mode(window, options, position, true);
        if (choice == key_escape || choice == key_back || choice == key_finish) return;
        if (choice >= 0) position = act(window, choice);
    }
}

// Draws the screen at first and again after the choices in `act_on_lists`. With no current list,
// as may be after a deletion, the rows are cleared so that no old names stay.
static void show_current_list(WINDOW* window) {
    const bool is_public = !current_list.name.empty() && !current_list.is_private;
    wdisplay(window, A_REVERSE, title_row, 1, "List");
    wsdisplay(window, 0, title_row, 6, current_list.name + (is_public ? " (Pub)" : ""), 20);
    if (current_list.name.empty()) {
        clr_mail(window, title_row + 1, 19);
    } else {
        display_list(window, current_list);
    }
}

static int act_on_lists(WINDOW* window, int choice) {
    // In the order of `listmenu`, as the choice is an index into it. The two that need a current
    // list come last, which lets `choice >= add_user` test for both.
    enum { select, create, remove, add_user, remove_user };
    if (choice >= add_user && current_list.name.empty()) {
        message_str("No current list");
        return select;
    }
    if (choice == select) select_list();
    // A new list goes straight on to choosing its users; if `new_list` gives false, nothing is
    // added.
    if (choice == create && new_list(window)) {
        dispmsg("Now select users to add to list");
        add_to_list();
    }
    if (choice == remove) del_list(window);
    if (choice == add_user) add_to_list();
    if (choice == remove_user) del_from_list();
    show_current_list(window);
    // Adding and removing users stay highlighted to be repeated; after the others the menu returns
    // to "select".
    return choice >= add_user ? choice : select;
}

void do_list() {
    // Each column is the one before plus the length of its word and a blank: "add-user" at 22 has
    // 8 letters, so the next starts at 31. The order must stay that of the enum in `act_on_lists`.
    menu_option listmenu[] = {{menu_row, 1, "select", "Select another list"},
                              {menu_row, 8, "create", "Create a new list"},
                              {menu_row, 15, "delete", "Delete a list"},
                              {menu_row, 22, "add-user", "Add users to the current list"},
                              {menu_row, 31, "remove-user", "Remove users from the current list"}};
    run_screen(listmenu, show_current_list, act_on_lists);
}

static int act_on_teledex(WINDOW* window, int choice) {
    // In the order of `telmenu`; a new option has to be put in the same place in both.
    enum { find, enter, modify, remove, swap_order };
    if (choice == swap_order) {
        use_company = !use_company;
        // The heading is drawn again after the switch, since the order has changed under it.
        tel_heading(window);
        return find;
    }
    if (choice == enter) {
        add_tel(window);
        clr_mail(window, title_row + 1, 20);
        return choice;
    }
    // Only find, modify and delete get this far, so the last branch can only mean delete.
    const pick_mode mode = choice == find     ? pick_mode::find_number
                           : choice == modify ? pick_mode::modify_number
                                              : pick_mode::delete_numbers;
    clr_mail(window, menu_row, menu_row);
    // `show` must stand first: it does the work for all three modes, and with the operands swapped
    // it would run for deletions alone. The directory is written only when it gives true for a
    // deletion.
    if (show(mode) && choice == remove) write_new_tel();
    return choice;
}

void do_teledex() {
    menu_option telmenu[] = {{menu_row, 1, "find", "Find a number"},
                             {menu_row, 6, "enter", "Enter a new number"},
                             {menu_row, 12, "modify", "Modify a number"},
                             {menu_row, 19, "delete", "Delete a number"},
                             {menu_row, 26, "name/company", "Swap between searching on name or company"}};
    run_screen(telmenu, tel_heading, act_on_teledex);
}
