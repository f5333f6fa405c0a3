// Lays the painted range out: follows its PRINT and SKIP statements from row to row, as the run time will.
#include <algorithm>
#include <map>

#include "display/display.h"
#include "enquiry/common/picking/answers.h"
#include "language/compile_messages.h"
#include "lib/scoped_value.h"
#include "painter/common/text/reader.h"
#include "painter/report/canvas/canvas.h"
#include "painter/report/model/texts.h"
#include "painter/report/reading/parser.h"
#include "painter/report/reading/reading.h"

namespace painter::report {

namespace {

// One run goes through the whole outline in text order and carries `place` from statement to
// statement. What it finds goes into `painted`.
class layout_pass {
  public:
    void run();

  private:
    void read_statement(int index);
    void read_locals(text_span head);
    void doskip(text_span span);
    bool read_count(rpt_skip& skip, text_span span);

    const outline text = walk_text();
    layout_place place;
    std::map<int, layout_place> block_starts;  // by the index of the block's statement
    bool row_is_line = true;                   // of the page. No longer once the page may have been turned.
};

}  // namespace

// Parameters are described like locals, and both like any other field.
void layout_pass::read_locals(text_span head) {
    const scoped_value quiet(reperror, error_reports::none);
    const auto words = text.words_in(head);
    // Both neighbours of a word are looked at, hence the loop leaves out the first and the last. A
    // name is being described when PIC, TYPE, LIKE or OCCURS follows; one right behind LIKE is
    // only referred to.
    for (std::size_t at = 1; at + 1 < words.size(); ++at) {
        const word_id next = words[at + 1].id;
        if (words[at].id != w_name || words[at - 1].id == kw_like) continue;
        if (next != kw_pic && next != kw_type && next != kw_like && next != kw_occurs) continue;
        read_word_at(words[at].span.start);
        if (const auto field = fld_definition(locals)) locals.push_back(*field);
    }
}

// False when only the run time will know the count, or after an error.
bool layout_pass::read_count(rpt_skip& skip, text_span span) {
    read_word_at(span.start);
    consume();
    // Until a number is found, an empty span right behind SKIP.
    skip.number = {word_span().end, word_span().end};
    skip.to_line = take_word(kw_to);
    if (skip.to_line) take_word(kw_line);
    const auto rest_is = [&](word_id id) { return peek_word() == id || word_span().start >= span.end; };
    // A bare SKIP, also with ON behind it, keeps the default count of `rpt_skip`.
    if (rest_is(kw_on) && !skip.to_line) return true;
    getword();
    const text_span number = word_span();
    // Taken before `rest_is` looks ahead, because that changes the current word.
    const std::optional<int> count = whole_number();
    const bool in_statement = number.start < span.end;
    // In a program, anything but a single number is left to the run time without an error. An
    // enquiry goes on to the check below, where `skip n` is an invalid value.
    if (!reading_enquiry() && in_statement && (wordid != w_number || !(rest_is(kw_line) || rest_is(kw_on))))
        return false;
    read_word_at(number.start);
    if (!count || *count < 1) return merror(ce_numeric_value_invalid), false;
    skip.number = number;
    skip.count = *count;
    return true;
}

void layout_pass::doskip(text_span span) {
    rpt_skip skip;
    // The index that this statement gets when it is added below, so no other may be added in
    // between.
    skip.statement = static_cast<int>(painted.statements.size());
    skip.ends_open_row = place.row_open;
    // An open row is ended first. With row 1 open, SKIP 2 starts at row 2 and wants row 1 + 2 = 3:
    // one row is skipped.
    skip.row = place.row + place.row_open;
    const bool is_known = read_count(skip, span);
    const int wanted = !is_known ? skip.row : skip.to_line ? skip.count - 1 : place.row + skip.count;
    // A count is at least 1, so only SKIP TO can fail here: after two printed rows, SKIP TO 1
    // wants row 0. Once rows are no longer lines of the page, this is accepted and skips nothing.
    if (is_known && wanted <= place.row && row_is_line) merror(ce_numeric_value_invalid);
    skip.rows = std::max(wanted - skip.row, 0);
    if (is_known) painted.sskip.push_back(skip);
    row_is_line &= is_known;
    painted.statements.push_back({.span = span,
                                  .row = place.row,
                                  .next_row = skip.row + skip.rows,
                                  .report = report_clause(text, span),
                                  .items = {}});
    place = {.row = skip.row + skip.rows};
}

static void level_out(const statement& end_word) {
    if (reperror == error_reports::none || end_word.next == atext.end()) return;
    clrmsg();
    message("%s %d", text_of(pnt_text::level_out), end_word.span.start.line + 1);
    ackmsg();
}

void layout_pass::read_statement(int index) {
    const statement& next = text[index];
    if (next.role == statement_role::stray_end) return level_out(next);
    if (next.role == statement_role::unit) {
        locals.clear();
        // A unit behind painted statements starts at a line that can't be told from the text.
        row_is_line &= painted.statements.empty();
        return read_locals({next.span.start, next.head_end});
    }
    // Kept for each statement that holds others, before these move `place`.
    if (next.behind > index + 1) block_starts[index] = place;
    switch (next.keyword) {
        case kw_case:
        case kw_else:
        case kw_else_if:
            // Alternatives start at the same row. When an IF at row 1 prints two rows, ELSE goes
            // back from row 3 to row 1, and what follows the block continues from its last branch.
            // With `session.mm` the branches stay one below the other.
            if (!session.mm && block_starts.contains(next.parent)) place = block_starts[next.parent];
            break;
        case kw_print: dodisplay(text, index, place); break;
        case kw_skip: doskip(next.span); break;
        case kw_page:
        case kw_need: row_is_line = false; break;
        default: break;
    }
}

void layout_pass::run() {
    painted = {};
    locals.clear();
    for (int index = 0; index < text.size(); ++index) read_statement(index);
    painted.next_row = place.row;
}

static std::optional<pnt_text> passed_limit() {
    // Reaching a limit is still allowed; only one more object passes it.
    if (painted.sline.size() > most_literals) return pnt_text::too_many_literals;
    if (painted.sexpr.size() > most_expressions) return pnt_text::too_many_expressions;
    if (painted.sskip.size() > most_skips) return pnt_text::too_many_skips;
    return std::nullopt;
}

static bool wants_to_paint() {
    constexpr int answer_column = 49;
    const answer_series alone;
    disp_text(_curr_win, 0, mode_row, 0, text_of(pnt_text::still_paint));
    return getyn(_curr_win, mode_row, answer_column, false) == 1;
}

bool parse(error_reports how) {
    before_first_report = dclear;
    const reporting_errors reports(how);
    layout_pass().run();
    fill_canvas();
    const std::optional<pnt_text> limit = passed_limit();
    // Errors in the text don't make a quiet parse fail, only a passed limit does.
    if (how == error_reports::none) return !limit;
    if (limit) {
        message_str(text_of(*limit));
        ackmsg();
        return false;
    }
    // With `acknowledged` the result is true in spite of errors; the question is put only for
    // `then_ask`, and only after an error.
    return parse_errors == 0 || how != error_reports::then_ask || wants_to_paint();
}

// --- where an object stands in the text ---

static int statement_of(canvas_cell object) {
    return object.kind == skip_kind ? painted.sskip[object.number].statement : placed(object).statement;
}

line_range end_edit(canvas_cell object) {
    const auto own = painted.statements.begin() + statement_of(object);
    // For a print item the range runs on over statements without items, a SKIP included. For a
    // skip, the next laid out statement of either kind ends it.
    const auto next = std::find_if(own + 1, painted.statements.end(), [&](const row_statement& other) {
        return object.kind == skip_kind || !other.items.empty();
    });
    const int end = next == painted.statements.end() ? atext.size() : next->span.start.line;
    // Covers at least the statement's own lines, even when the next one starts on the same line.
    return {own->span.start.line, std::max(end, own->span.end.line + 1)};
}

std::string section_of(canvas_cell object) {
    const reporting_errors quiet(error_reports::none);
    const text_position place = painted.statements[statement_of(object)].span.start;
    const statement_role heads = reading_enquiry() ? statement_role::section : statement_role::unit;
    std::optional<text_position> heading;
    // The last heading before the object wins.
    for (const statement& each : walk_text().statements)
        if (each.role == heads && each.span.start < place) heading = each.span.start;
    if (!heading) return {};
    set_text(*heading);
    // `read_heading` begins with the next word, so nothing may be read before it.
    if (reading_enquiry()) return read_heading();
    getword();
    consume();
    const std::string keyword = word;
    getword();
    return keyword + ' ' + word;
}

}  // namespace painter::report
