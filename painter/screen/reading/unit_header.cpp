// The header of a unit: its local fields, the objects that it shows, its window and its review area. Clauses
// that mean nothing to the canvas are passed over.
#include <algorithm>

#include "language/compile_messages.h"
#include "painter/common/parse_errors.h"
#include "painter/common/text/reader.h"
#include "painter/screen/model/screen_texts.h"
#include "painter/screen/reading/reading.h"

namespace painter::screen {

namespace {

// The highest numbers that take_count lets through for BUTTON-SIZE, for the count of a REVIEW and
// for the lines behind its BY. The lowest is 1 for all three.
constexpr int widest_button = 80, most_review_entries = 24, most_entry_lines = 12;
constexpr position whole_screen_first{1, 1}, whole_screen_last{24, 80};

// Each clause's reader starts behind its keyword, and stops at the first word that it doesn't want.
class header_reader {
  public:
    // Reading starts one word behind the statement's first word, so scr_name has to run before
    // scr_clauses. The outline is held by reference and must outlive the reader.
    header_reader(const painter::outline& whole, const painter::statement& entry, header_pass its_pass)
        : text(whole), at(entry.first_word + 1), end(word_index(whole, entry.head_end)), pass(its_pass) {}

    bool scr_name(word_id keyword);
    void scr_clauses();

    pnt_screen unit;

  private:
    // This may be called when `at` has reached `end`: word_index stops at the outline's last word,
    // so there is still a word to look at there.
    const painter::source_word& next() const { return text.words[at]; }
    // Moves on only when the word matches. `at` starts at 1 or more, so the value of `++at` counts
    // as true.
    bool take(word_id id) { return next().id == id && ++at; }
    bool at_name() const { return painter::is_name(next().id); }
    std::string take_name();
    painter::text_span take_expression();
    std::optional<int> take_count(int highest);
    bool take_position(position& place);
    void report(int compile_error) const { report_at(next().span.start, compile_error); }
    void report(screen_text error) const;

    void button_size();
    void local_fields();
    bool add_object();
    void scr_primary();
    bool do_field_select();
    bool do_from();
    void field_order(screen_text star, screen_text no_field);
    void scr_select();
    bool get_win_coord();
    bool get_relwin_coord();
    void scr_window();
    void scr_review();

    const painter::outline& text;
    // `at` is the next word to read, and `end` the first one that no longer belongs to the header.
    int at, end;  // among its words
    header_pass pass;
};

}  // namespace

// --- words ---

std::string header_reader::take_name() {
    // The outline holds just the place of a word, so the scanner reads it again and leaves its
    // text in the global `word`. Callers check at_name first.
    read_word_at(text.words[at++].span.start);
    return word.substr(0, name_length);
}

// Without an expression here the span is empty and `at` stays, which get_coord then turns into no
// coordinate. With `at` 7 and `behind` 10 the span covers words 7 to 9.
painter::text_span header_reader::take_expression() {
    const painter::text_position start = next().span.start;
    const int behind = painter::skip_expression(text, at);
    if (behind == at) return {start, start};
    at = behind;
    return {start, text.words[behind - 1].span.end};
}

// Takes a whole number from 1 to `highest`. Anything else stays unread, so that an error is
// reported at that very word, and button_size can still judge it by the scanner's `wordid`.
std::optional<int> header_reader::take_count(int highest) {
    if (read_word_at(next().span.start) != w_number) return std::nullopt;
    if (decimals(word_desc) != 0 || word_num < 1 || word_num > highest) return std::nullopt;
    ++at;
    return static_cast<int>(word_num);
}

// False without an `@`, or when either half gives no coordinate; `place` is then unchanged, though
// the words behind the `@` have been passed.
bool header_reader::take_position(position& place) {
    if (!take(kw_at_sign)) return false;
    // The row's initializer is complete before the column's begins, so the two expressions are
    // taken in the order of the text.
    const std::optional<int> row = get_coord(text, take_expression()),
                             column = get_coord(text, take_expression());
    if (row && column) place = {*row, *column};
    return row && column;
}

void header_reader::report(screen_text error) const {
    // The scanner has to read the word first, because the message shows the global `word`.
    read_word_at(next().span.start);
    painter::pmsg(text_of(error), word);
}

// --- sizes and fields ---

// A size that is computed at run time is not known here, but no error.
void header_reader::button_size() {
    take(kw_is);
    const std::optional<int> size = take_count(widest_button);
    unit.button_size = size.value_or(own_button_sizes);
    if (size) return;
    // `wordid` and `word` are still those of the word that take_count turned down. For 81 the size
    // becomes own_button_sizes, and the error comes in the listing pass alone. A name is an error
    // when getfield doesn't find it with the locals read so far; a string or the start of another
    // clause is one in either pass.
    const bool wrong = wordid == w_number ? pass == header_pass::listing
                       : wordid == w_name ? !painter::getfield(word, unit.locals)
                                          : wordid == w_string || (wordid & endclause);
    if (wrong) report(ce_clause_duplicate);
}

// Parameters and results are local fields too.
void header_reader::local_fields() {
    // dolocalfield reads from the scanner and not from the outline, so the scanner is set behind
    // the clause's keyword, the word at `at - 1`.
    painter::set_text(text.words[at - 1].span.end);
    painter::dolocalfield(unit.locals);
    painter::peek_word();
    // Back from the scanner to the outline: reading goes on at the word where the scanner stopped.
    // The maximum keeps `at` from moving backwards, so scr_clauses can't meet the same keyword
    // again.
    at = std::max(at, word_index(text, painter::word_span().start));
}

// --- PRIMARY and SELECT ---

bool header_reader::add_object() {
    // The name is consumed in either pass but kept just for painting, so both passes go through
    // the words alike.
    if (!at_name()) return report(ce_object_name_expected), false;
    const std::string name = take_name();
    if (pass == header_pass::painting) unit.objects.push_back(name);
    return true;
}

void header_reader::scr_primary() {
    if (!take(kw_same)) take(kw_is);
    add_object();
}

// Reads up to and including FROM. Names behind a star are an error, but they are still read, so
// that FROM is found behind them. Without FROM the result is false and scr_select gives up the
// rest of the clause.
bool header_reader::do_field_select() {
    if (!take(kw_distinct)) take(kw_all);
    if (take(kw_star)) {
        if (at_name()) report(screen_text::no_other_selections);
    } else if (!at_name()) {
        report(screen_text::no_select_field);
    }
    while (at_name()) {
        const std::string name = take_name();
        if (pass == header_pass::painting) unit.select_fields.push_back(name);
        // A field may be given a value, as in `name = expression`. The canvas has no use for it,
        // so it is passed over.
        if (take(kw_equal)) take_expression();
    }
    return take(kw_from) || (report(screen_text::from_expected), false);
}

// The words of joins, with their conditions, stand between the names.
bool header_reader::do_from() {
    // A join may open with brackets before its first name.
    while (take(kw_left_paren)) {
    }
    if (!add_object()) return false;
    while (at < end) {
        if (at_name()) {
            add_object();
        } else if (take(kw_on)) {
            take(kw_index);
            // The condition is skipped as a whole; otherwise the field names in it would be taken
            // for objects.
            take_expression();
        } else if (!(next().id & endclause) || next().id == kw_left || next().id == kw_optional) {
            // LEFT and OPTIONAL are let through by name, because they belong to the list of
            // objects even if they are marked as starting a clause. Another word with that mark
            // ends the list.
            ++at;
        } else {
            break;
        }
    }
    return true;
}

void header_reader::field_order(screen_text star, screen_text no_field) {
    // A number is accepted as well as a name, as in `order by 2`. An error doesn't move `at`; the
    // loop at the end passes over whatever stands there, up to the next clause or the end of the
    // header.
    take(kw_by);
    if (next().id == kw_star)
        report(star);
    else if (!at_name() && next().id != w_number)
        report(no_field);
    while (at < end && !(next().id & endclause)) ++at;
}

void header_reader::scr_select() {
    if (!do_field_select() || !do_from()) return;
    // These clauses may come in any order and more than once; the first word that starts none of
    // them ends the loop.
    for (;;) {
        if (take(kw_where) || take(kw_having))
            take_expression();
        else if (take(kw_order))
            field_order(screen_text::order_by_star, screen_text::no_order_field);
        else if (take(kw_group))
            field_order(screen_text::group_by_star, screen_text::no_group_field);
        else
            break;
    }
    if (take(kw_for) && !take(kw_update)) report(ce_for_update_single_object);
}

// --- WINDOW and REVIEW ---

bool header_reader::get_win_coord() {
    // The operands run from left to right, which is the order of the text: `@2,1 to @20,80`. If
    // the second corner fails, the first has already been stored.
    return take_position(unit.window_first) && take(kw_to) && take_position(unit.window_last);
}

bool header_reader::get_relwin_coord() {
    take(kw_to);
    position origin;
    if (!take_position(origin)) return false;
    // The origin is kept as an offset: `relative to @5,10` gives row 4 and column 9, and `@1,1`
    // shifts nothing.
    unit.origin_row = origin.row - 1;
    unit.origin_column = origin.column - 1;
    return true;
}

void header_reader::scr_window() {
    bool good = true;
    if (next().id == kw_at_sign) {
        // RELATIVE may stand behind the corners or before them. Either way the other part may be
        // absent, but one that has begun must be complete.
        good = get_win_coord() && (!take(kw_relative) || get_relwin_coord());
    } else if (take(kw_relative)) {
        good = get_relwin_coord() && (next().id != kw_at_sign || get_win_coord());
    } else {
        // A bare WINDOW covers the whole screen.
        unit.window_first = whole_screen_first;
        unit.window_last = whole_screen_last;
    }
    if (!good) report(ce_coordinates_expected);
}

void header_reader::scr_review() {
    if (next().id == kw_color) return;  // of the area that another clause makes
    unit.kind |= review_unit;
    // scr_clauses has already stepped over the keyword, so it is the word before `at`.
    unit.is_data_grid = text.words[at - 1].id == kw_data_grid;
    take(kw_occurs);
    // A macro's number isn't known here, so the value stays as it was and counts as good. `review
    // occurs 10 by 2` gives 10 entries of 2 lines. With 25 entries the count becomes 0, an error
    // is reported, and BY is not looked at.
    const auto count = [this](int& value, int highest) {
        if (take(w_macro)) return true;
        value = take_count(highest).value_or(0);
        if (value == 0) report(ce_clause_duplicate);
        return value != 0;
    };
    if (count(unit.review_count, most_review_entries) && take(kw_by))
        count(unit.review_lines, most_entry_lines);
}

// --- the whole ---

bool header_reader::scr_name(word_id keyword) {
    if (!at_name()) return report(ce_screen_name_invalid), false;
    // The word before `at` is still the unit's keyword, so this has to come before take_name. Its
    // line counts from the start of the text, and first_line makes it a line of the source.
    unit.line = painter::atext.first_line() + text.words[at - 1].span.start.line;
    unit.column = text.words[at - 1].span.start.column;
    unit.kind = keyword == kw_screen ? screen_unit : keyword == kw_menu ? menu_unit : procedure_unit;
    unit.name = take_name();
    return true;
}

void header_reader::scr_clauses() {
    // Steps over one word at a time and hands over to a clause's reader, which moves `at` further.
    // A word that starts no known clause is passed over, and a reader that gives up leaves the
    // rest to this loop.
    for (int open_brackets = 0; at < end;) {
        switch (text.words[at++].id) {
            case kw_left_paren: ++open_brackets; break;
            case kw_right_paren: --open_brackets; break;
            case kw_button_size: button_size(); break;
            case kw_local:
            case kw_parameters:
            case kw_returning: local_fields(); break;
            case kw_primary: scr_primary(); break;
            case kw_review:
            case kw_data_grid: scr_review(); break;
            case kw_window: scr_window(); break;
            case kw_select:
                // A SELECT within brackets is part of an expression, and its objects aren't the
                // unit's.
                if (open_brackets == 0) scr_select();
                break;
            default: break;
        }
    }
}

std::optional<pnt_screen> read_header(const painter::outline& text, int unit_index, header_pass pass) {
    header_reader reader(text, text[unit_index], pass);
    // A unit without a valid name yields nothing, and its clauses aren't read.
    if (!reader.scr_name(text[unit_index].keyword)) return std::nullopt;
    reader.scr_clauses();
    return reader.unit;
}

}  // namespace painter::screen
