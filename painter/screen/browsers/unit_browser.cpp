// The list "SCREENS IN FILE", from which units are painted, edited, printed and put behind one another.
#include <algorithm>
#include <set>
#include <string>
#include <vector>

#include "display/widgets/dialogs.h"
#include "lib/letter_case.h"
#include "painter/screen/browsers/browser_parts.h"
#include "painter/screen/browsers/browsers.h"
#include "painter/screen/canvas/canvas.h"
#include "painter/screen/commands/paint.h"
#include "painter/screen/program/session.h"
#include "painter/screen/program/source_names.h"

namespace painter::screen {

namespace {

enum unit_command {
    // Shares its number with the list's own selection, so selecting a line paints that unit; the
    // others count on from there.
    paint_command = select_command,
    edit_command,
    order_command,
    unorder_command,
    spool_command,
    display_command,
    locate_command,
    verbose_command,
};

}  // namespace

static painter::list_style units_style() {
    using text = screen_text;
    // Built anew for each list, so the subject is the source name of that moment.
    return {.kind = painter::listed::units,
            .title = text_of(text::units_title),
            .subject = names.sopname,
            .dash_column = 17,
            .subject_column = 19,
            .commands = {button(paint_command, text::paint_button, text::paint_button_help),
                         button(edit_command, text::edit_button, text::edit_button_help),
                         button(order_command, text::order_button, text::order_button_help),
                         button(unorder_command, text::unorder_button, text::unorder_button_help),
                         button(spool_command, text::spool_button, text::spool_button_help),
                         button(display_command, text::display_button),
                         button(locate_command, text::locate_button, text::locate_button_help),
                         button(verbose_command, text::verbose_button, text::verbose_button_help)},
            .keys_line = text_of(text::unit_list_keys)};
}

// Searches from the top without regard to case and stops at the first name that contains the
// pattern, so the same pattern leads to the same line again.
static void dolocate(painter::pick_list& list) {
    const auto pattern = ask_line(screen_text::locate_title, screen_text::pattern_label);
    if (!pattern) return;
    const auto found = std::ranges::find_if(list.entries, [&](const painter::browse_entry& entry) {
        return lower_case(entry.name).find(lower_case(*pattern)) != std::string::npos;
    });
    if (found == list.entries.end())
        mess(text_of(screen_text::no_match));
    else
        list.grid.go_to(static_cast<int>(found - list.entries.begin()));
}

namespace {

// Keeps what must outlast a single showing of the list: its order, the line it stood on and the
// units marked as background. `choose` builds the list itself anew each time, and serves commands
// until one needs the whole screen.
class unit_browser {
  public:
    int choose();  // a command that needs the whole screen, for `curr_scr`; or a key that leaves the list
    void forget_background();

  private:
    void load(painter::pick_list& list);
    bool serve(painter::pick_list& list, int command);

    // Has the same order as the list's entries, so a line number is an index into both. The
    // pointers lead into `sscr` and are only good until the units are made anew; `load` renews
    // them.
    std::vector<pnt_screen*> units;  // as listed
    std::set<std::string> behind;    // by name, as an edit makes the units anew
    bool is_by_name = false;
    // Put back when the list is next opened.
    int current = 0;
};

}  // namespace

// Refills `units` and the entries together; changing one without the other would make a line stand
// for the wrong unit.
void unit_browser::load(painter::pick_list& list) {
    units.clear();
    for (pnt_screen& unit : sscr) units.push_back(&unit);
    // Stable, so names that differ only in case stay in the order of the source. Without the sort
    // that order holds for all.
    if (is_by_name)
        std::ranges::stable_sort(units, {}, [](pnt_screen* unit) { return lower_case(unit->name); });
    list.entries.clear();
    for (const pnt_screen* unit : units) {
        // The screen bit is tested first, so a unit with both bits counts as a screen. An asterisk
        // takes the place of the letter for a unit in the background.
        const char kind = unit->kind & screen_unit ? 'S' : unit->kind & menu_unit ? 'M' : 'P';
        list.entries.push_back({.name = unit->name, .mark = behind.contains(unit->name) ? '*' : kind});
    }
    list.redraw();
}

// False for what can't be done with the list on the screen.
bool unit_browser::serve(painter::pick_list& list, int command) {
    switch (command) {
        case paint_command:
        case edit_command:
        case di_key_cancel:
        case di_key_previous: return false;
        case order_command:
        case unorder_command:
            // One branch for both orders. The cursor keeps its line number, which may now be
            // another unit's; `choose` looks that up at the next command.
            is_by_name = command == order_command;
            load(list);
            break;
        case display_command:
            // Marked only if `put_behind` reports success; the reload then shows the asterisk.
            if (put_behind()) behind.insert(curr_scr->name);
            load(list);
            break;
        case spool_command: doprint(); break;
        case locate_command: dolocate(list); break;
        case verbose_command: change_verbose(); break;
        default: disp_beep();
    }
    return true;
}

// Needs at least one unit, as each command is applied to the one at the cursor. `showscreens` sees
// to that.
int unit_browser::choose() {
    const window_owner window = open_list_window();
    const browsed_dictionary none;
    painter::pick_list list(window.get(), units_style(), none, {});
    list.grid.current = current;
    load(list);
    for (;;) {
        const int command = list.next_command();
        // Both are set before the command is served, as printing, painting and the background work
        // on `curr_scr`, and the line has to be known after the list is gone.
        current = list.grid.current;
        curr_scr = units[current];
        if (!serve(list, command)) return command;
    }
}

// The drawn background and the marks go together, or the list would show asterisks for units that
// are no longer behind anything.
void unit_browser::forget_background() {
    clear_background();
    behind.clear();
}

void showscreens() {
    static unit_browser browser;  // a cancelled save question leads back to the list as it was
    // Tested again after each command, since an edit can leave a source without units.
    while (!sscr.empty()) {
        disp_clear(full_win);
        const int command = browser.choose();
        // Leaves without the message below, which is only for a source that has no units.
        if (command < 0) return;
        if (command == edit_command) {
            // An edit keeps the background, whereas painting uses it up.
            doed();
        } else {
            dopaint();
            browser.forget_background();
        }
    }
    acknowledge(text_of(screen_text::no_units));
}

}  // namespace painter::screen
