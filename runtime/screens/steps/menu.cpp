// A running MENU: the user moves between its options and chooses, until he or an option leaves it.
#include <fcntl.h>

#include <algorithm>
#include <cerrno>

#include "curses/curses.h"
#include "dbaccess/dbaccess.h"
#include "lib/descriptor.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/site/statistics_file.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"
#include "lib/values/dates.h"
#include "runtime/screens/custom/triggers.h"
#include "runtime/screens/entry/cursor_movement.h"
#include "runtime/screens/entry/pending_keys.h"
#include "runtime/screens/help/help.h"
#include "runtime/screens/showing/show.h"
#include "runtime/screens/steps/labels.h"
#include "runtime/screens/steps/options.h"
#include "runtime/screens/steps/steps.h"

// --- the log ---

// LOG without a text names the option's own, which may be computed and must not break the line.
static std::string log_text(op_link option) {
    const op_link text = table_get(option, option_rec::log);
    // The same operand in both places means that LOG was given no text. Only then is the text
    // evaluated; one of its own is taken from the table as it stands.
    if (text != table_get(option, option_rec::text)) return std::string(table_text(text));
    std::string own = eval_text(text);
    // A line break or '|' would split the record, so "Save|Exit" becomes "Save Exit". As `unsigned
    // char`, accented letters don't count as below the blank.
    std::ranges::replace_if(
        own, [](unsigned char c) { return c < ' ' || c == '|'; }, ' ');
    return own;
}

static void log_option(op_link option, std::int64_t start) {
    std::string program(base_name(prg->path));
    // Cuts at the first dot, so "orders.v2.x" gives "orders". Without a dot `find` returns npos,
    // and the minimum keeps the whole name.
    program.resize(std::min(program.find('.'), program.size()));
    const std::string line = program + '|' + log_text(option) + '|' + user_name + "|0|" +
                             date_and_time_fields(start) + '|' + date_and_time_fields(ztime()) + "|\n";
    // O_APPEND puts each write at the file's current end, even when several processes log at once.
    // A failure only gives a message, as the option has already run.
    const file_descriptor log(talvenlib + "/menu.log", O_WRONLY | O_APPEND | O_CREAT);
    if (!log)
        message("Can't open menu logging file (%s)", err_desc(errno));
    else if (!write_all(log.get(), line))
        message("Error writing to menu logging file (%s)", err_desc(errno));
}

// --- choosing ---

walk_stop run_option(op_link routine, op_link option_operation) {
    const op_link option = option_of(option_operation);
    // A refusal counts as a normal end: none of the option's statements run, and `choose` shows
    // the menu again.
    if (!call_menu_trigger(scr->customisation, option, trigger_before_option)) return walk_ended;
    // What stands before the first option runs before each of them.
    walk_stop stop = proc_group(routine, table_get(routine, screen_rec::s_detail), mode_rec::entry);
    // Reaching the first option is how the common statements end normally. Another stop, such as
    // an EXIT among them, goes to the caller and the chosen option isn't run.
    if (stop.code() != op_option) return stop;
    // Starts behind the option's operation, since the walk stops at an `op_option`.
    stop = proc_group(routine, table_get(option_operation, op_record::next), mode_rec::entry);
    call_menu_trigger(scr->customisation, option, trigger_option);
    return stop;
}

namespace {

// Options are named by their operations here.
struct running_menu {
    op_link routine, list;
    // `current` at 0 ends the menu. `highlighted` is the option now drawn as current, 0 when none
    // is. `last_visible` is where the user returns after running a hidden option.
    op_link current = 0, highlighted = 0, last_visible = 0;
    bool at_once = false;  // the current option is chosen without a key
    bool exited = false;
};

}  // namespace

static void draw(op_link operation, option_state state) {
    disp_button(option_of(operation), state, scr->option_width < 0 ? option_as_text : option_as_button);
}

// Where this gives 0, `offer_options` ends without waiting for a key.
static op_link first_option(op_link list) {
    const op_link preferred = default_option(list);
    return preferred ? preferred : top_left(list);
}

static void move_highlight(running_menu& menu) {
    // Noted before the early return, and not for a hidden option, so that `show_again` has a
    // visible one to go back to.
    if (!option_hidden(option_of(menu.current))) menu.last_visible = menu.current;
    if (menu.current == menu.highlighted) return;
    if (menu.highlighted) draw(menu.highlighted, option_plain);
    draw(menu.highlighted = menu.current, option_current);
    disp_refresh(scr->window);
}

// The option that has run may have changed which ones are offered.
static void show_again(running_menu& menu) {
    show_options(menu.routine);
    // Forces `move_highlight` to draw the current option, even if it is the same one as before.
    menu.highlighted = 0;
    menu.current = menu.last_visible;
    if (menu.current == 0 || !option_available(option_of(menu.current)))
        menu.current = first_option(menu.list);
}

static void choose(running_menu& menu) {
    const op_link option = option_of(menu.current);
    draw(menu.current, option_pressed);
    disp_refresh(scr->window);
    // Taken before the question, so the logged time includes the user's answer to it.
    const std::int64_t start = ztime();
    const op_link confirm = confirm_of(menu.routine);
    const walk_stop stop = confirm ? confirm_option(confirm, menu.routine, menu.current)
                                   : run_option(menu.routine, menu.current);
    sub_screen = 0;  // an escape goes no further up than a menu
    if (table_get(option, option_rec::log) != 0) log_option(option, start);
    // Only EXIT sets `exited`. After a BREAK or a back-out `current` is 0 as well, but `menu`
    // still runs the section behind the options, which may bring the user back.
    menu.exited = stop.code() == op_exit;
    if (stop == backed_out || menu.exited || stop.code() == op_break)
        menu.current = 0;
    else
        show_again(menu);
}

static void act_on_key(running_menu& menu, int key) {
    op_link& current = menu.current;
    switch (key) {
        // The click first moves to an option as a mouse movement does; the next round of
        // `offer_options` then chooses it, once it has been highlighted.
        case di_key_field_clicked: menu.at_once = true; [[fallthrough]];
        case di_key_mouse_moved: current = mouse_moved(menu.routine, menu.list, current, op_option); break;
        case di_key_back_tab:
        case di_key_left:
        case di_key_backspace: current = left_arrow(menu.list, current, op_option); break;
        case di_key_right:
        case di_key_tab:
        case ' ': current = right_arrow(menu.list, current, op_option); break;
        case di_key_down: current = down_arrow(menu.list, current, op_option); break;
        case di_key_up: current = up_arrow(menu.list, current, op_option); break;
        case di_key_finish:
        case di_key_close:
        case di_key_enter: choose(menu); break;
        case di_key_previous:
        case di_key_cancel: current = 0; break;
        default:
            // Negative codes that aren't hot keys are ignored; other keys are looked up among the
            // options.
            if (key < 0 && !is_hot_key(key)) break;
            const found_option found = find_option(menu.routine, current, key, false);
            current = found.operation;
            // Decides whether the option found is run in the next round or only highlighted.
            menu.at_once = found.run;
    }
}

// True when an option has left the menu with EXIT.
static bool offer_options(op_link routine) {
    running_menu menu{routine, table_get(routine, screen_rec::s_detail)};
    menu.current = first_option(menu.list);
    scr->flags |= frame_review_line;
    while (menu.current != 0) {
        stop_finishing();
        move_highlight(menu);
        // Reading the flag clears it, so one click or hot key runs an option once and the next
        // round waits for a key again.
        const bool at_once = std::exchange(menu.at_once, false);
        act_on_key(menu,
                   at_once ? di_key_enter : wait_on_button(static_cast<di_key>(option_of(menu.current))));
    }
    scr->flags &= ~frame_review_line;
    have_pending_key = 0;
    return menu.exited;
}

int wait_on_button(di_key button) {
    helpline.clear();
    helpfield = 0;
    help_start = 1;
    // The mouse setting returns to its former value when the wait is over.
    const scoped_value mouse(x_mouse_allowed, 1);
    return di_button(scr->window, button);
}

bool after_section_goes_back(op_link routine) {
    const scoped_value outcome(escape);  // of the screen, whatever the section calls
    const walk_stop stop = proc_group(routine, table_get(routine, screen_rec::s_after), mode_rec::entry);
    // Only a return to the DETAIL offers the menu again, and a positive `must_backout` overrules
    // even that. A negative one is called off first.
    if (stop.code() != op_back_to_detail || must_backout > 0) return false;
    if (must_backout < 0) stop_exit_all();
    return true;
}

void menu(op_link routine) {
    // Nobody can choose in a batched program, so this is an error, unless the program is already
    // backing out.
    if (_batched && must_backout == 0) miscerror("Menu OPTION in batched program");
    have_pending_key = 0;
    do {
        show_options(routine);
        // EXIT leaves at once, without the section behind the options.
        if (offer_options(routine)) return;
        // Cleared first, so that the section doesn't see the cancel that ended the menu.
        escape = conf_esc = 0;
    } while (after_section_goes_back(routine));
}
