// The editors of conditions, comments, titles, labels, report width, output format, DISTINCT and outer joins.
#include "enquiry/builder/forms/option_editors.h"

#include <algorithm>
#include <utility>

#include "enquiry/builder/files/files.h"
#include "enquiry/builder/forms/form_parts.h"
#include "enquiry/builder/forms/line_editor.h"
#include "enquiry/builder/model/reader.h"
#include "enquiry/builder/model/writer.h"
#include "enquiry/builder/where/where_editor.h"
#include "enquiry/common/picking/answers.h"
#include "lib/letter_case.h"

namespace zorenq {

using enum builder_text;

// --- conditions and comments ---

static void list_selected_fields(di_window* window) {
    constexpr int rows = 8, columns = 2, column_width = 40;
    // In an insert or update each occurrence of an array is a field of its own; otherwise the
    // first one stands for the whole array.
    const bool each_occurrence = enq.kind == statement_kind::insert || enq.kind == statement_kind::update;
    int shown = 0;
    for (const enq_field& field : enq.kind == statement_kind::insert ? enq.selfields : enq.fields) {
        if (!field.selected || field.is_unnamed() || (!each_occurrence && field.occurrence > 1)) continue;
        // The area above the rule holds 16 names; further ones are left out without a message.
        if (shown == rows * columns) break;
        const std::string& prefix =
            field.object_qualifier.empty() ? field.alias_qualifier : field.object_qualifier;
        const std::string name =
            (prefix.empty() ? "" : prefix + '.') + field.name +
            make_sub(field.occurrences, each_occurrence ? field.occurrence : field.occurrences);
        // Fills row by row: the sixth name, with `shown` at 5, lands on row 3 in column 40. Names
        // are cut to 39 characters so that the two columns never touch.
        disp_text(window, 0, 1 + shown / columns, shown % columns * column_width,
                  name.substr(0, column_width - 1));
        shown++;
    }
}

// Both clauses share the list of selected fields in the upper part. For WHERE the window stays
// open until auto_help returns, as its owner lives to the end of the method; HAVING is edited here
// as plain lines.
void mod_where(condition_clause clause) {
    const window_owner window = open_wide_window(DISP_LINES - 1, 0);
    if (!window) return;
    disp_text(window.get(), title_look, 0, 31, text_of(selected_fields_heading));
    list_selected_fields(window.get());
    disp_box(window.get(), 0, 9, 0, 1, DISP_COLS);
    if (clause == condition_clause::where) return auto_help();
    disp_text(window.get(), title_look, 10, 30, text_of(having_heading));
    show_prompt(window.get(), 12, 2, having_command);
    // The lines are judged together as one condition, not line by line, so a condition may run
    // over several rows.
    const auto check = [](const text_lines& lines) {
        return unless_in_error(is_condition(lines, error_reports::boxes));
    };
    mod_lines(window.get(), enq.having, {12, 20, 9, 77}, {.check = check});
}

void mod_comments() {
    const window_owner window = open_wide_window(13, 10);
    if (!window) return;
    show_heading(window.get(), 35, comments_heading);
    // Eight comments can be edited. Further ones bring the warning of mod_lines and are kept.
    mod_lines(window.get(), enq.comments, {3, 10, 2, 77});
}

// --- titles, labels and the report's width ---

constexpr int number_width = 3;
constexpr std::size_t most_tlines = 9;  // a tenth could be neither read nor run

// Digits, or nothing unless the text begins with a number above 0.
static std::string positive_number(const std::string& value) {
    const int number = leading_number(value);
    return number > 0 ? std::to_string(number) : "";
}

// An empty field is refused just like 0. No replacement is given, so the refused text is cleared
// from the field.
static field_verdict number_form(std::string& value) {
    return positive_number(value).empty() ? refuse_entry(value, number_expected) : field_verdict::accepted;
}

// Lets any entry pass once sc_finished is set, so the label numbers may be left empty. mod_label
// therefore runs them through positive_number again before they reach the model.
static field_verdict label_number_form(std::string& value) {
    return sc_finished ? field_verdict::accepted : number_form(value);
}

// Titles and labels share enq.tlines, and enq.labels tells which of the two it holds. Lines of one
// sort must be removed before the other can be edited; with no lines at all, either may be begun.
static bool may_edit_tlines(bool labels) {
    if (enq.tlines.empty() || enq.labels == labels) return true;
    tell_user(labels_and_titles);
    return false;
}

static bool check_tlines(const text_lines& lines) {
    // The label form has ten rows, so a tenth line can be typed and is turned back here. Empty
    // lines at the end are already gone, but those in between count.
    if (lines.size() > most_tlines) return tell_user(too_many_label_lines), false;
    // An empty line passes because it only holds its number for the lines behind it.
    const auto is_sound = [](const std::string& line) {
        return line.empty() || is_title_line(line, error_reports::boxes);
    };
    if (std::ranges::all_of(lines, is_sound)) return true;
    tell_user(text_needs_quotes);
    return false;
}

// Turns the numbered pieces into one string for each line, has them edited, and turns them back.
// The model is untouched until the form is accepted. The result tells the caller whether to take
// over its further fields as well.
static bool edit_tlines(di_window* window, bool labels, const line_area& area,
                        std::span<const screen_field> further_fields = {}) {
    for (int row = area.first_row; row <= area.last_row; row++)
        disp_textf(window, 0, row, 2, "Line %d", row - area.first_row + 1);
    text_lines lines;
    for (const title_line& piece : enq.tlines) {
        lines.resize(std::max<std::size_t>(lines.size(), piece.number));
        // A line without a text gives a label its height, and must be seen to be taken away.
        lines[piece.number - 1] += piece.text.empty() ? "\" \" " : piece.text;
    }
    info_str(text_of(text_needs_quotes));
    const bool accepted =
        mod_lines(window, lines, area, {.have_numbers = true, .check = check_tlines}, further_fields);
    // Comes before the result is looked at, so that the hint disappears after a cancel too.
    clrmsg();
    if (!accepted) return false;
    // Each line that is not empty comes back as a single piece, however many it was joined from.
    // Numbers count the empty lines as well: "A", "", "B" gives pieces 1 and 3.
    enq.tlines.clear();
    for (int number = 1; const std::string& line : lines) {
        if (!line.empty()) enq.tlines.push_back({.number = number, .text = line});
        ++number;
    }
    // Without any line left the enquiry no longer counts as labels.
    enq.labels = labels && !lines.empty();
    return true;
}

void mod_title() {
    if (!may_edit_tlines(false)) return;
    const window_owner window = open_wide_window(11, 12);
    if (!window) return;
    show_heading(window.get(), 33, title_lines_heading);
    edit_tlines(window.get(), false, {3, 8, 9, 77});
}

void mod_label() {
    if (!may_edit_tlines(true)) return;
    const window_owner window = open_wide_window(20, 3);
    if (!window) return;
    show_heading(window.get(), 33, label_heading);
    disp_box(window.get(), 0, 14, 0, 1, DISP_COLS);
    show_prompt(window.get(), 16, 1, label_width_prompt);
    show_prompt(window.get(), 18, 3, label_repeat_prompt);
    // The fields write into these copies, so a cancelled form leaves the enquiry's width and
    // repeat alone.
    std::string width = enq.labwidth, repeat = enq.labrepeat;
    const std::array numbers{text_field(16, 16, width, number_width, label_number_form),
                             text_field(18, 16, repeat, number_width, label_number_form)};
    if (!edit_tlines(window.get(), true, {3, 12, 9, 77, 5}, numbers)) return;
    // When the last label line was removed, both numbers go with it.
    enq.labwidth = enq.labels ? positive_number(width) : "";
    enq.labrepeat = enq.labels ? positive_number(repeat) : "";
}

void mod_width() {
    const window_owner window = open_wide_window(7, 16);
    if (!window) return;
    show_heading(window.get(), 33, report_width_heading);
    show_prompt(window.get(), 3, 2, report_width_prompt);
    std::string width = enq.repwidth;
    std::array fields{text_field(3, 17, width, number_width, number_form)};
    if (run_form(window.get(), fields, 6)) enq.repwidth = positive_number(width);
}

// --- the output format ---

static bool ask_excel_name() {
    constexpr std::size_t longest_sheet_name = 198;
    const window_owner window = open_wide_window(5, 18);
    if (!window) return false;
    show_prompt(window.get(), 1, 30, excel_name_prompt);
    // Repeats until typed_text can take the answer, offering the last answer again after each
    // message. A negative result of getanswer leaves the old name in place.
    for (std::string answer = enq.excel_sheetname.empty() ? " " : enq.excel_sheetname;;
         tell_user(both_quotes)) {
        const answer_series alone;
        if (getanswer(window.get(), 3, 1, 0, answer, answer) < 0) return false;
        if (const auto name = typed_text(trimmed(answer))) {
            enq.excel_sheetname = name->substr(0, longest_sheet_name);
            return true;
        }
    }
}

void no_headings() {
    // The order is that of the buttons, so the index of the chosen button is also the index into
    // this table.
    static constexpr std::pair<output_format, builder_text> formats[] = {
        {output_format::list, list_option},
        {output_format::excel, excel_option},
        {output_format::external, external_option},
        {output_format::spreadsheet, spreadsheet_option}};
    const window_owner window = open_builder_window(8, 29, 9, 26);
    if (!window) return;
    show_heading(window.get(), 5, output_format_heading);
    std::vector<menu_button> options;
    int preset = 0;
    for (int index = 0; const auto& [format, label] : formats) {
        if (format == enq.format) preset = index;
        options.push_back(menu_entry(label, {}, 3 + index++, 2));
    }
    const int choice = di_get_option(window.get(), options, preset, true, 0);
    if (choice < 0) return;
    const auto chosen = formats[choice].first;
    // Keeps the rule that a sort which needs the list goes with no other format. The ORDER BY
    // editor holds the same rule from its side, refusing such a field while another format is set.
    if (chosen != output_format::list && std::ranges::any_of(enq.ordlist, needs_list_to_sort))
        return tell_user(only_lists_sort_so);
    // Any answer but yes keeps the present format.
    if (chosen != output_format::list && has_list_section() &&
        confirm(text_of(layout_goes), false) != confirm_yes)
        return;
    // The name is asked for before the format is set, so giving up there keeps the old format too.
    if (chosen != output_format::excel || ask_excel_name()) enq.format = chosen;
}

// --- DISTINCT and outer joins ---

void sel_unique_records() {
    const window_owner window = open_wide_window(7, 16);
    if (!window) return;
    show_heading(window.get(), 28, distinct_heading);
    show_prompt(window.get(), 3, 2, distinct_prompt);
    std::string answer = yes_no(enq.distinct);
    // The prompt starts in column 2, so this leaves one blank behind it: a prompt of 20 characters
    // ends in column 21 and the field stands in 23.
    std::array fields{
        text_field(3, 3 + static_cast<int>(std::string_view(text_of(distinct_prompt)).size()), answer, 1)};
    if (run_form(window.get(), fields, 6)) enq.distinct = is_yes(answer);
}

namespace {

// A working copy of one object's entry, filled by load. The checks change only this copy;
// mod_optional writes the answer into the enquiry.
struct join_form {
    std::size_t shown = 0;  // among the enquiry's objects
    std::string name{}, optional{};

    void load(std::size_t object) {
        // Wraps round, so callers may step past the end: with three objects, 3 becomes 0. There
        // must be at least one object.
        shown = object % enq.objects.size();
        name = enq.objects[shown].name;
        optional = yes_no(enq.objects[shown].optional);
    }

    // Typing the name of another selected object moves the form to it. load then refills both
    // fields, hence changed_others. An unknown name is reported and replaced by that of the object
    // still shown.
    field_verdict check_name() {
        const std::string typed = lower_case(name);
        const auto found = std::ranges::find(enq.objects, typed, &enq_object::name);
        if (found != enq.objects.end()) {
            load(found - enq.objects.begin());
            return field_verdict::changed_others;
        }
        message("%s '%s' %s", text_of(object_word), typed.c_str(), text_of(not_selected));
        name = enq.objects[shown].name;
        return field_verdict::refused;
    }

    field_verdict check_optional() {
        const std::string typed = upper_case(optional);
        if (typed.empty() || typed == "Y" || typed == "N") return field_verdict::accepted;
        return refuse_entry(optional, yes_or_no_only, yes_no(enq.objects[shown].optional));
    }
};

}  // namespace

void mod_optional() {
    if (enq.objects.empty()) return;
    const window_owner window = open_wide_window(8, 15);
    if (!window) return;
    show_heading(window.get(), 32, optional_joins_heading);
    show_prompt(window.get(), 3, 4, object_prompt);
    show_prompt(window.get(), 4, 2, optional_prompt);
    join_form form;
    // The checks work on the whole form, since a new name changes the other field too, and so
    // ignore the string they are given.
    std::array fields{
        text_field(3, 13, form.name, 40, [&](std::string&) { return form.check_name(); }),
        text_field(4, 13, form.optional, 1, [&](std::string&) { return form.check_optional(); })};
    // In the order of the buttons below, whose index di_get_mode gives back.
    enum { correct, next, previous };
    std::array buttons{menu_entry(builder_text::correct_label, correct_join_help, 7),
                       menu_entry(next_object, next_object_help, 7),
                       menu_entry(previous_object, previous_object_help, 7)};
    center_menu(window.get(), buttons, 0);
    for (int choice = correct; choice != di_key_cancel && choice != di_key_finish;) {
        // Brings `shown` back into range after a step and shows the model's values again, so
        // typing that was not accepted is dropped.
        form.load(form.shown);
        di_show_screen(window.get(), fields);
        choice = di_get_mode(window.get(), buttons, std::max(choice, 0), true, 0);
        // The name may have been changed in the form, so the answer goes to the object shown now,
        // not to the one the pass began with.
        if (choice == correct && is_accepted(di_get_screen(window.get(), fields, false)))
            enq.objects[form.shown].optional = is_yes(form.optional);
        if (choice == next) form.shown++;
        // Adding one less than the count steps back without going below 0, which an unsigned index
        // could not hold: among three objects, 0 becomes 2, and 2 becomes 4, which load turns into
        // 1.
        if (choice == previous) form.shown += enq.objects.size() - 1;
    }
}

}  // namespace zorenq
