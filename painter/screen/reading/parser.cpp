/*
 * Turns source text into the units, fields and objects that are painted, and finds the way back
 * from a painted object to its statement. init_parse goes through the whole source once and fills
 * the lists; it leaves no unit current, so `curr_scr` has to be set before parse is called. parse
 * then reads the text in `atext` again, replaces *curr_scr and `painted`, and fills the canvas
 * from scratch. find and end_edit work on the text as it is now and share st_line and st_col: the
 * first sets them, the second starts there.
 */
#include "painter/screen/reading/parser.h"

#include <algorithm>
#include <utility>

#include "display/display.h"
#include "display/widgets/dialogs.h"
#include "language/compile_messages.h"
#include "painter/common/text/reader.h"
#include "painter/screen/canvas/canvas.h"
#include "painter/screen/model/messages.h"
#include "painter/screen/reading/reading.h"

namespace painter::screen {

using painter::atext;
using painter::outline;
using painter::statement_role;

// Start of the statement that find met last, or the end of the text when it met none.
int st_line, st_col;

static std::size_t fields_of_source;  // how many `scal` had after the latest init_parse

// --- reports ---

static void move_to_reports() {
    constexpr int report_row = 3, report_column = 1;
    disp_move(full_win, report_row, report_column);
}

// Without a window there is nothing to clear, and reports can come before there is one.
static void make_room_for_reports() {
    if (!full_win) return;
    disp_clear(full_win);
    move_to_reports();
    clrs = true;
}

// Whether to paint.
static bool settle_errors(error_reports reports) {
    // Quiet reading or no errors means paint. With `acknowledged` the user only confirms having
    // seen the errors, and painting goes on; otherwise the user is asked, and only a yes paints.
    if (reports == error_reports::none || painter::parse_errors == 0) return true;
    if (reports == error_reports::acknowledged) {
        msgflag = 1;
        ackmsg();
        return true;
    }
    move_to_reports();
    return ask_yes_no(screen_text::paint_despite_errors, yes) == yes;
}

static void check_blocks(const outline& text, int unit, error_reports reports) {
    if (reports == error_reports::none) return;
    // `behind` is the index after the unit's last statement, so other units in the text are not
    // checked.
    for (int index = unit + 1; index < text[unit].behind; ++index) {
        const painter::statement& entry = text[index];
        if (entry.role == statement_role::clause_block && text.end_word(index) == painter::no_statement)
            report_at(entry.next, ce_end_missing);
        if (entry.role == statement_role::stray_end)
            acknowledge(std::string(text_of(screen_text::level_out)) + ' ' +
                        std::to_string(atext.first_line() + entry.span.start.line));
    }
}

// --- the whole source ---

static void read_definition(const painter::statement& entry) {
    if (entry.role != statement_role::statement || (entry.keyword != kw_field && entry.keyword != kw_object))
        return;
    // dofield and doobject read on from behind the keyword, so the reader is put on it and
    // consumes it first.
    read_word_at(entry.span.start);
    painter::consume();
    if (entry.keyword == kw_field)
        painter::dofield();
    else if (std::optional<painter::pnt_object> object = painter::doobject())
        pobj.push_back(std::move(*object));
}

// Starts from empty lists, so it can be called again for another source. On errors it returns
// false but keeps what it could read.
bool init_parse(std::string_view source, error_reports reports) {
    curr_scr = nullptr;
    sscr.clear();
    pobj.clear();
    painter::scal.clear();
    painter::before_first_report = make_room_for_reports;
    const painter::text_change borrowed;
    const painter::reporting_errors reporting(reports);
    atext = painter::line_store(source);
    const outline text = painter::walk_text();
    // Goes in text order, so the fields defined above a unit are known when its header is read.
    for (int index = 0; index < text.size(); ++index) {
        if (text[index].role != statement_role::unit)
            read_definition(text[index]);
        else if (std::optional<pnt_screen> unit = read_header(text, index, header_pass::listing))
            sscr.push_back(std::move(*unit));
    }
    fields_of_source = painter::scal.size();
    if (painter::parse_errors == 0) return true;
    acknowledge(text_of(screen_text::errors_in_code));
    return false;
}

// --- the painted unit ---

// The editor may have put definitions before the unit.
static bool read_unit(const outline& text, error_reports reports) {
    // Drops the fields that an earlier parse added, which would otherwise pile up: with 12 from
    // the source and 2 added, 14 go back to 12. The minimum keeps resize from appending empty
    // fields.
    painter::scal.resize(std::min(painter::scal.size(), fields_of_source));
    const int unit = text.first_unit();
    if (unit == painter::no_statement) return report_at(atext.end(), ce_screen_name_invalid), false;
    // Objects are left out: `pobj` is not cut back as `scal` is, so they would be added again at
    // each parse.
    for (int index = 0; index < unit; ++index)
        if (text[index].keyword == kw_field) read_definition(text[index]);
    std::optional<pnt_screen> header = read_header(text, unit, header_pass::painting);
    if (!header) return false;
    // The list of units goes by the source as it was saved.
    header->name = curr_scr->name;
    header->line = curr_scr->line;
    header->column = curr_scr->column;
    *curr_scr = std::move(*header);
    // Comes after the new header is in place, because read_objects works on the unit it is given.
    painted = read_objects(text, unit, *curr_scr);
    check_blocks(text, unit, reports);
    return true;
}

bool parse(error_reports reports) {
    const painter::reporting_errors reporting(reports);
    painted = {};
    const bool has_unit = read_unit(painter::walk_text(), reports);
    fill_canvas();
    if (second) add_to_background();
    if (has_unit) return settle_errors(reports);
    // Without a unit there is nothing to paint, so the user isn't asked whether to; the errors are
    // only acknowledged.
    if (reports != error_reports::none) settle_errors(error_reports::acknowledged);
    return false;
}

// --- statements of objects ---

const pnt_item* find(canvas_cell object) {
    // Static because the result points into it: the pointer holds until the next call of find.
    static unit_objects now;
    object = painted.owner_of(object);
    const painter::reporting_errors quiet(error_reports::none);
    const outline text = painter::walk_text();
    // A copy, so that reading the objects again changes neither the current unit nor `painted`.
    pnt_screen unit = *curr_scr;
    now = text.first_unit() == painter::no_statement ? unit_objects{}
                                                     : read_objects(text, text.first_unit(), unit);
    for (const canvas_cell candidate : now.in_text_order) {
        if (candidate.kind != object.kind) continue;
        const pnt_item &sought = painted.item(object), &found = now.item(candidate);
        // Objects are matched by kind, section and order in the text, as the cells of the two
        // readings needn't agree.
        if (found.order != sought.order || found.section != sought.section) continue;
        st_line = found.text_line;
        st_col = found.text_column;
        return &found;
    }
    st_line = atext.size();
    st_col = 0;
    message_str(text_of(screen_text::statement_not_found));
    return nullptr;
}

// Whether `next` begins a new group of statements. A DISPLAY group ends at an ACCEPT, but an
// ACCEPT group takes in the displays behind it. Nothing ends a CONFIRM, so it runs to the end of
// the text.
static bool ends_group(word_id first, word_id next) {
    if (first == kw_confirm) return false;
    if (next == first || next == kw_confirm) return true;
    return first == kw_display && (next == kw_accept || next == kw_box || next == kw_option);
}

int end_edit() {
    const painter::reporting_errors quiet(error_reports::none);
    const outline text = painter::walk_text();
    const painter::text_position start{st_line, st_col};
    const int index = text.statement_at(start);
    if (index == painter::no_statement) return std::min(st_line + 1, atext.size());
    const painter::statement& own = text[index];
    // A box, or a position that is not the exact start of a statement, gets that statement alone
    // and no group.
    if (own.keyword == kw_box || own.span.start != start)
        return std::max(own.next.line, own.span.end.line + 1);
    // Starts behind the statement's own block, so what stands inside the block can't end the
    // group.
    for (int next = std::max(own.behind, index + 1); next < text.size(); ++next)
        if (text[next].role == statement_role::statement && ends_group(own.keyword, text[next].keyword))
            return std::max(text[next].span.start.line, own.span.end.line + 1);
    return atext.size();
}

}  // namespace painter::screen
