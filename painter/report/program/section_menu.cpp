// The list of the source's sections with the row of commands below it.
#include "painter/report/program/section_menu.h"

#include <algorithm>
#include <cstdlib>

#include "display/widgets/letter_menu.h"
#include "enquiry/common/picking/answers.h"
#include "enquiry/common/picking/list_window.h"
#include "painter/common/text/reader.h"
#include "painter/report/canvas/canvas.h"
#include "painter/report/dialogs/dialogs.h"
#include "painter/report/model/texts.h"
#include "painter/report/program/command_groups.h"
#include "painter/report/program/source.h"

namespace painter::report {

namespace {

using enum pnt_text;

// A command is known by its label.
struct menu_command {
    pnt_text label, help;
};
// The order is that of the buttons, and a button's number is used as an index into this list.
// Programs have no commands to add, remove or set options.
constexpr menu_command program_commands[] = {
    {paint_label, paint_help},     {multi_paint_label, multi_paint_help}, {edit_label, edit_help},
    {display_label, display_help}, {compile_label, check_help},           {execute_label, execute_help},
};
constexpr menu_command enquiry_commands[] = {
    {paint_label, paint_help}, {multi_paint_label, multi_paint_help}, {add_label, add_help},
    {edit_label, edit_help},   {remove_label, remove_help},           {display_label, display_help},
    {check_label, check_help}, {execute_label, execute_help},         {others_label, others_help},
};

}  // namespace

// A kind without a letter gets a blank, which keeps the headings in line.
static char letter_of(unit_kind kind) {
    switch (kind) {
        case unit_kind::screen: return 'S';
        case unit_kind::menu: return 'M';
        case unit_kind::procedure: return 'P';
        default: return ' ';
    }
}

// For the whole report `removal` keeps its initial values: no text, and not marked as empty. The
// question is therefore asked, and a yes passes an empty text to `re_name`.
static void doremove(const section_range& sections) {
    group_removal removal{};
    if (sections.whole)
        message_str(text_of(removing_all));
    else
        removal = remove_cmdgrp(source.text, sections.first);
    // A group that was only a heading goes without a question.
    if (removal.was_empty || confirm(text_of(group_not_empty), false) == confirm_yes) re_name(removal.rest);
}

// None when the user goes back to the menu.
static std::optional<int> ask_repeating_factor() {
    const window_owner window = open_dialog(3, narrow_window, 20, 0, text_of(multi_paint_label));
    if (!window) return std::nullopt;
    disp_text(window.get(), 0, 1, 2, text_of(repeating_factor));
    const answer_series alone;
    std::string answer;
    const int result = getdanswer(window.get(), 1, 20, 2, "", answer);
    if (result == di_key_cancel || result == di_key_previous) return std::nullopt;
    // An empty answer, letters, 0 and negative numbers all become 1.
    return std::max(std::atoi(answer.c_str()), 1);
}

namespace {

// Shows a copy of the parsed sections and serves one command after another. The marks live in that
// copy, so a rebuild loses them; commands that leave the text alone must avoid one if the marks
// are to stay.
class section_menu {
  public:
    section_menu();
    void run();

  private:
    void rebuild();
    void show_sect(int row, int item) const;
    std::optional<pnt_text> next_command();
    bool serve(pnt_text command);
    bool re_dopan() const;
    void paint_sections(int count) const;

    // May also be the line for the whole report, which has no counterpart in `ssect`.
    rpt_section& current() { return tbl_sect[static_cast<std::size_t>(list.view.current)]; }
    // The list has one line more than there are sections: with 3 sections the count is 4 and the
    // last section is 2.
    int last_section() const { return list.count - 2; }
    // The line behind the last section stands for the whole source, and `lines_of` then ignores
    // the number and the count.
    section_range range_of(int item, int count = 1) const { return {item, count, item > last_section()}; }

    di_window* const window = di_get_std_win();
    std::span<const menu_command> commands;
    std::vector<menu_button> buttons;
    std::vector<rpt_section> tbl_sect;  // the sections, and then "whole report"
    list_review list{.view = {.row = 2, .column = 4, .lines = 15}, .width = 74};
};

}  // namespace

section_menu::section_menu() : commands(program_commands) {
    if (reading_enquiry()) commands = enquiry_commands;
    // Made in the order of `commands`, so that the number of a pressed button finds its command.
    for (const menu_command& command : commands)
        buttons.push_back(
            {.label_number = static_cast<int>(command.label), .help_number = static_cast<int>(command.help)});
    buttons[0].row = 18;
    buttons[0].col = 2;
    // The function keeps `this`, so a menu must not be copied or moved once it is made.
    list.line = [this](int row, int item) { show_sect(row, item); };
}

void section_menu::rebuild() {
    constexpr std::size_t extension_length = 4;
    const std::string_view title = text_of(reading_enquiry() ? sections_title : screens_title);
    // Cuts the extension with its dot: `sales.enq` is shown as `sales`.
    const std::string dispname = source.path.substr(0, source.path.size() - extension_length);
    const int dash_column = static_cast<int>(title.size()) + 2;
    disp_clear(window);
    disp_text(window, di_fld_reverse, 0, 1, title);
    disp_text_sz(window, 0, 0, dash_column, "- " + dispname, narrow_window - dash_column);
    disp_box(window, 0, 17, 0, 6, narrow_window);
    disp_text(window, 0, 20, 2, text_of(menu_keys));
    disp_text(window, 0, 21, 2, text_of(reading_enquiry() ? sections_hint : screens_hint));

    // Must be followed by the extra line and the new count, since `last_section` and `range_of`
    // rely on both.
    tbl_sect = ssect;
    tbl_sect.push_back({text_of(whole_report)});
    list.count = static_cast<int>(tbl_sect.size());
    session.mm = false;
    // The background was laid from marks that the new list no longer has.
    clear_background();
}

void section_menu::show_sect(int row, int item) const {
    if (item == no_item) return show_review_text(window, list, row, "");
    const rpt_section& section = tbl_sect[static_cast<std::size_t>(item)];
    // A mark hides the letter of the kind.
    const char flag = section.marked ? '*' : letter_of(section.kind);
    show_review_text(window, list, row, std::string{flag, ' '} + section.heading);
}

std::optional<pnt_text> section_menu::next_command() {
    for (bool first = true;; first = false) {
        rev_listw(window, list, first);
        // The first round starts on the first button; later rounds stay on the one the user had
        // reached.
        const int key = di_get_mode_or_scroll(window, buttons, first ? 0 : current_menu_opt);
        if (key >= 0) return commands[static_cast<std::size_t>(key)].label;
        if (key == di_key_cancel || key == di_key_timeout) return std::nullopt;
        if (scroll_list(list.view, list.count, key)) continue;
        // The click is tried for every key left over, so that it can choose a line; only
        // `di_key_lookup` on a line goes on to paint it.
        if (mouse_select(window, list.view, list.count, list.width) && key == di_key_lookup)
            return paint_label;
    }
}

// Lays the other marked sections into the background. False when there are none.
bool section_menu::re_dopan() const {
    bool any = false;
    for (int item = 0; item < list.count; ++item) {
        // The current section is left out, because it is painted on top and would otherwise appear
        // twice.
        if (item == list.view.current || !tbl_sect[static_cast<std::size_t>(item)].marked) continue;
        dopaint(range_of(item), paint_mode::into_background);
        any = true;
    }
    return any;
}

void section_menu::paint_sections(int count) const {
    // `re_dopan` runs while the arguments are worked out, so the background is complete before the
    // canvas opens.
    dopaint(range_of(list.view.current, count), re_dopan() ? paint_mode::over_background : paint_mode::alone);
}

// True when the menu is to be built anew, which takes the marks away.
bool section_menu::serve(pnt_text command) {
    const section_range chosen = range_of(list.view.current);
    // The commands that leave the switch by `break` are judged by this copy: the menu is rebuilt
    // only if the text has changed.
    const std::string before = source.text;
    switch (command) {
        case paint_label:
            // A marked section is only viewed; an unmarked one is painted, over the other marked
            // ones if there are any.
            current().marked ? dopaint(chosen, paint_mode::view_only) : paint_sections(1);
            return true;
        case multi_paint_label: {
            // The question makes sense only if another section follows. The last section and the
            // whole report are painted once without asking. A factor beyond the end is cut down by
            // `lines_of`.
            const std::optional<int> count = chosen.first < last_section() ? ask_repeating_factor() : 1;
            if (count) paint_sections(*count);
            return count.has_value();
        }
        case edit_label:
            doed(chosen);
            // The edited text may have fewer sections, so the old position can't be kept.
            list.view.current = 0;
            return true;
        case compile_label:
        case check_label: docmp(); return true;
        case execute_label: dospl(); return true;
        // Changes no text and so causes no rebuild, which would take away the mark just set.
        case display_label: current().marked = !current().marked; break;
        case add_label: doadd(); break;
        case remove_label: doremove(chosen); break;
        default: doother(); break;
    }
    return source.text != before;
}

void section_menu::run() {
    // The first round always builds, so `tbl_sect` has its extra line before it is compared below.
    // The loop also ends when a command has left no sections.
    for (bool stale = true; !ssect.empty();) {
        if (stale) rebuild();
        const std::optional<pnt_text> command = next_command();
        if (!command) return;
        // A command goes by the file as it is now, but not to another section than the user has chosen.
        const bool changed = follow_changes();
        // Compares only the headings, leaving out the line for the whole report. If they agree,
        // the chosen number still means the same section, even though its text or line may have
        // changed.
        const bool same_list = std::ranges::equal(ssect, std::span(tbl_sect).first(tbl_sect.size() - 1), {},
                                                  &rpt_section::heading, &rpt_section::heading);
        if (!same_list) dispmsg("%s", text_of(changed_by_another));
        // The order matters: with another list `serve` isn't called and the command is dropped,
        // while `changed` stands last so that it can't keep `serve` from running.
        stale = !same_list || serve(*command) || changed;
    }
    // Reached only when no sections are left; a user who leaves the menu returns above.
    disp_clear(window);
    dispmsg("%s", text_of(no_sections));
}

void showscreens() {
    section_menu().run();
}

}  // namespace painter::report
