// "Add": the list of the command groups that the report may still get, and the fields of a break.
#include <algorithm>
#include <utility>

#include "curses/curses.h"
#include "display/widgets/letter_menu.h"
#include "enquiry/common/picking/list_window.h"
#include "lib/letter_case.h"
#include "lib/scoped_value.h"
#include "painter/report/dialogs/dialogs.h"
#include "painter/report/model/texts.h"
#include "painter/report/program/command_groups.h"
#include "painter/report/program/section_menu.h"
#include "painter/report/program/source.h"

namespace painter::report {

namespace {

using enum pnt_text;

// One line of the list. The name is also the beginning of the heading that will be written into
// the source.
struct offered_group {
    std::string_view name;
    std::string_view synonym{};  // under which the report may have it already
    // The heading needs field names behind the name, so a report may have several such groups.
    bool on_fields = false;
};
constexpr offered_group cmd_grp[] = {
    {"report header"}, {"header", "heading"}, {"before", {}, true}, {"after", {}, true},
    {"detail"},        {"footer", "footing"}, {"report footer"},
};

}  // namespace

// Compares by the beginning of the heading in lower case. A report with `HEADING` is not offered
// `header`, while `report header` doesn't stand in the way of `header`, as it begins otherwise.
// The test for an empty synonym is needed because every text starts with an empty one.
static std::vector<offered_group> offered_groups() {
    std::vector<offered_group> offered;
    for (const offered_group& group : cmd_grp) {
        const auto is_it = [&](const rpt_section& section) {
            const std::string heading = lower_case(section.heading);
            return heading.starts_with(group.name) ||
                   (!group.synonym.empty() && heading.starts_with(group.synonym));
        };
        // Groups on fields stay on offer even when the report has one; `doadd` finds a repeated
        // heading once the fields are known.
        if (group.on_fields || std::ranges::none_of(ssect, is_it)) offered.push_back(group);
    }
    return offered;
}

namespace {

struct candidate {
    std::string name;
    bool chosen = false;
};

}  // namespace

// Takes the first of the three sort lists that has anything in it. Without one the user is told so
// and gets all fields of `scal`. The order of the result matters, since `toggle` marks by
// position.
static std::vector<candidate> candidate_fields() {
    const field_list& sorted = !sorton.empty() ? sorton : !groupby.empty() ? groupby : orderby;
    if (sorted.empty()) message_str(text_of(no_sort_fields));
    std::vector<candidate> fields;
    for (const pnt_calc_field& field : sorted.empty() ? scal : sorted) fields.push_back({field.name});
    return fields;
}

// A break on a field is a break on all that are sorted before it.
static void toggle(std::span<candidate> fields, std::size_t item) {
    // The exchange clears the mark and tells whether there was one; a field that was marked needs
    // nothing more.
    if (std::exchange(fields[item].chosen, false)) return;
    // With the fields a, b, c and item 1 this marks a and b, which gives the heading `before a b`.
    for (candidate& field : fields.first(item + 1)) field.chosen = true;
}

// Works on the caller's fields in place and returns nothing. When the window can't be opened no
// mark is set, which `heading_for` takes as no choice.
static void sel_fld(std::vector<candidate>& fields) {
    // These are the positions in `buttons` below, and must keep its order.
    enum { toggle_button, next_button, previous_button };
    const window_owner window = open_dialog(21, 40, 2, 20);
    if (!window) return;
    disp_text(window.get(), di_fld_reverse, 1, 14, text_of(select_field_title));
    const auto button = [](std::int16_t row, pnt_text label, pnt_text help) {
        return menu_button{row, 3, static_cast<int>(label), static_cast<int>(help)};
    };
    menu_button buttons[] = {button(19, toggle_label, toggle_help),
                             button(-1, next_screen_label, next_screen_help),
                             button(-1, previous_screen_label, previous_screen_help)};
    list_review list{.view = {.row = 3, .column = 4, .lines = 15}, .width = 30};
    list.count = static_cast<int>(fields.size());
    list.line = [&](int row, int item) {
        const candidate field = item == no_item ? candidate() : fields[static_cast<std::size_t>(item)];
        show_review_text(window.get(), list, row, (field.chosen ? '*' : ' ') + field.name);
    };
    for (;;) {
        rev_listw(window.get(), list, true);
        int key = di_get_mode_or_scroll(window.get(), buttons, toggle_button);
        // Leaving by either key keeps the marks that are set: this is also how the user finishes
        // the choice.
        if (key == di_key_cancel || key == di_key_timeout) return;
        // The two paging buttons are turned into the keys that `scroll_list` knows, so button and
        // key take the same path.
        key = key == next_button ? di_key_finish : key == previous_button ? di_key_previous : key;
        if (scroll_list(list.view, list.count, key)) continue;
        // A button has a number from 0 up, so only other keys are tried as a click on a row. Of
        // the clicks just `di_key_lookup` goes on to toggle.
        const bool clicked = key < 0 && mouse_select(window.get(), list.view, list.count, list.width);
        // With no fields there is no current item to index, whatever key was pressed.
        if (fields.empty() || (key != toggle_button && !(clicked && key == di_key_lookup))) continue;
        toggle(fields, static_cast<std::size_t>(list.view.current));
        if (list.view.current + 1 < list.count) next_row(list.view, list.count);
    }
}

// None when a break has got no field.
static std::optional<std::string> heading_for(const offered_group& group) {
    // Joins the marked names in their sort order, each behind a blank. A group without fields is
    // done with its name alone.
    std::string heading(group.name);
    if (!group.on_fields) return heading;
    std::vector<candidate> fields = candidate_fields();
    sel_fld(fields);
    for (const candidate& field : fields)
        if (field.chosen) heading += ' ' + field.name;
    // Nothing was added to the name, so no field is marked.
    if (heading == group.name) return std::nullopt;
    return heading;
}

static std::optional<offered_group> choose_group(di_window* window) {
    // Made anew at each call, because the group added last time may no longer be on offer. It is
    // never empty, as `before` and `after` are always in it, so the current item can be indexed
    // below without a test.
    const std::vector<offered_group> offered = offered_groups();
    list_review list{.view = {.row = 2, .column = 3, .lines = static_cast<int>(std::size(cmd_grp))},
                     .width = 15};
    list.count = static_cast<int>(offered.size());
    list.line = [&](int row, int item) {
        show_review_text(window, list, row,
                         item == no_item ? "" : offered[static_cast<std::size_t>(item)].name);
    };
    const scoped_value<std::uint8_t> mouse(x_mouse_allowed, 1);
    for (bool first = true;; first = false) {
        rev_listw(window, list, first);
        disp_refresh(window);
        const int key = di_input_char(window);
        if (key == di_key_cancel || key == di_key_timeout) return std::nullopt;
        const bool is_click = key == di_key_mouse_select || key == di_key_lookup ||
                              key == di_key_review_click || key == di_key_review_double_click;
        // Enter takes the current line wherever the mouse is, while a click counts only when it
        // hits a line of the list.
        if (key == di_key_enter || (is_click && mouse_select(window, list.view, list.count, list.width)))
            return offered[static_cast<std::size_t>(list.view.current)];
        scroll_list(list.view, list.count, key);
    }
}

// The window stays open while one group after another is added, until the list is cancelled.
// `re_name` lists the sections again after a save, and the next round's offer and the place of the
// next group both depend on that.
void doadd() {
    const window_owner window = open_dialog(11, 21, 2, 0, text_of(add_group_title));
    if (!window) return;
    while (const std::optional<offered_group> group = choose_group(window.get())) {
        const std::optional<std::string> heading = heading_for(*group);
        if (heading && has_heading(*heading))
            message_str(text_of(group_exists));
        else if (heading)
            re_name(add_cmdgrp(source.text, *heading));
    }
}

}  // namespace painter::report
