// Turns the statements of a unit into objects: ACCEPT, OPTION, DISPLAY, BOX and CONFIRM, at any depth. The
// after section and what follows a CONFIRM are not painted, nor are the blocks of an ACCEPT.
#include <algorithm>
#include <map>
#include <utility>

#include "language/compile_messages.h"
#include "lib/character_columns.h"
#include "lib/values/value_format.h"
#include "painter/common/parse_errors.h"
#include "painter/common/text/reader.h"
#include "painter/screen/canvas/canvas.h"
#include "painter/screen/model/screen_texts.h"
#include "painter/screen/reading/reading.h"

namespace painter::screen {

using painter::clause;
using painter::item;
using painter::text_position;

// A row or column of 0 is not given, or not a whole number.
static bool is_given(position place) {
    return place.row != 0 && place.column != 0;
}

// RIGHT-COORDINATE prevails when both clauses are there.
static anchor_cell anchor_of(const item& source) {
    if (source.find(kw_right_coordinate)) return anchor_cell::last;
    return source.find(kw_centre_coordinate) ? anchor_cell::middle : anchor_cell::first;
}

namespace {

// Reads the statements of one unit in text order and gathers their objects. `read_objects` sets
// `section` at each new section and takes `objects` at the end. The outline and the unit are held
// by reference and must outlive the reader. The methods share the text reader's current `word`, so
// it has to be used before the next word is read.
class object_reader {
  public:
    object_reader(const painter::outline& whole, pnt_screen& its_unit) : text(whole), unit(its_unit) {}

    void read_statement(int index);

    unit_objects objects;
    int section = detail_section;

  private:
    // `first_value` is 0 for an at sign and 1 for a prompt, whose first value is its text.
    std::optional<position> position_in(const clause& source, std::size_t first_value = 0) const;
    position written_position(const item& source) const;
    // A position that isn't given stays unshifted, so its 0 can still be recognised later.
    position on_canvas(position written) const {
        return is_given(written) ? unit.on_canvas(written) : written;
    }
    bool check_position(const item& source, word_id excuse, bool needs_both) const;
    void note_detail_row(position written);
    void begin(pnt_item& object, const item& source, text_position start) const;
    // Counts from 1, separately for each section and kind, since a new map entry starts at 0.
    int next_order(object_kind kind) { return ++orders[{section, kind}]; }
    template <class Object>
    void add(std::vector<Object>& table, object_kind kind, Object object);
    template <class Data>
    void read_picture(const item& source, Data& object, bool of_undefined_field) const;
    const clause* prompt_clause(const item& source) const;
    void acc_prompt(const item& source);

    void read_subscript(const item& source, pnt_field& field) const;
    void doaccept(const item& source, text_position start);
    void dooption(const item& source, text_position start);
    void dis_line(const item& source, text_position start, std::string literal);
    void dis_expr(const item& source, text_position start);
    void dis_box(const item& source, text_position start);
    void doconfirm(const item& source, text_position start);

    const painter::outline& text;
    pnt_screen& unit;
    std::map<std::pair<int, object_kind>, int> orders;  // the latest of each section and kind
};

}  // namespace

// --- what all objects have ---

std::optional<position> object_reader::position_in(const clause& source, std::size_t first_value) const {
    if (source.values.size() < first_value + 2) return std::nullopt;
    return position{get_coord(text, source.values[first_value]).value_or(0),
                    get_coord(text, source.values[first_value + 1]).value_or(0)};
}

position object_reader::written_position(const item& source) const {
    const clause* const place = source.find(kw_at_sign);
    return place ? position_in(*place).value_or(position{}) : position{};
}

// Whether there is an object. Positions that only the run time can work out are no error.
bool object_reader::check_position(const item& source, word_id excuse, bool needs_both) const {
    const position written = written_position(source);
    // An ACCEPT needs only one of the two: @2.5,1 is read as row 0 and column 1 and still makes an
    // object. An OPTION needs both, so @0,7 fails.
    if (needs_both ? is_given(written) : written != position{}) return true;
    const auto words = text.words_in(source.span);
    const clause* const place = source.find(kw_at_sign);
    const auto is_fraction = [this](painter::text_span value) {
        return !value.empty() && !get_coord(text, value);
    };
    // Three things excuse a missing position: the clause `excuse`, a macro anywhere in the item,
    // and a coordinate that is a fraction or a string. They only prevent the message; there is no
    // object either way.
    const bool excused = source.find(excuse) ||
                         std::ranges::count(words, w_macro, &painter::source_word::id) > 0 ||
                         (place && std::ranges::any_of(place->values, is_fraction));
    if (!excused) report_at(source.span.start, ce_coordinates_mandatory);
    return false;
}

void object_reader::note_detail_row(position written) {
    // The row is kept as written, not shifted to the canvas. A row of 0 leaves it open for the
    // next statement.
    if (section == detail_section && unit.first_detail_row == 0) unit.first_detail_row = written.row;
}

// Fills what the kinds of objects share. Values with a rule of their own, such as the attributes
// of an OPTION or the place of a BOX, must be set afterwards, or this would replace or mix them.
void object_reader::begin(pnt_item& object, const item& source, text_position start) const {
    object.at = on_canvas(written_position(source));
    object.text_line = start.line;
    object.text_column = start.column;
    object.section = section;
    for (const clause& each : source.clauses) read_value_clause(text, each, object);
}

template <class Object>
void object_reader::add(std::vector<Object>& table, object_kind kind, Object object) {
    object.order = next_order(kind);
    // The index is the table's size before the push, so this must come before the object is
    // stored. `table` has to be the one that belongs to `kind`.
    objects.in_text_order.push_back({kind, static_cast<int>(table.size())});
    table.push_back(std::move(object));
}

// A picture gives the width, unless it is computed at run time; an invalid one gives a single cell.
template <class Data>
void object_reader::read_picture(const item& source, Data& object, bool of_undefined_field) const {
    object.width = dispsize(object.desc, object.type);
    const clause* const written = source.find(kw_picture);
    if (!written) return;
    // `dopic` takes no position, so the reader is put on the clause first.
    read_word_at(written->span.start);
    const painter::picture_clause picture = painter::dopic(unit.locals);
    object.clauses.picture = picture.computed ? source_words(text, written->operands) : picture.text;
    if (picture.computed) return;
    object.picture_desc = picture.desc;
    object.width = picture.valid ? picture.size : 1;
    // An undefined field has no type of its own, so a picture that isn't numeric makes it alpha; a
    // defined one keeps its type.
    if (of_undefined_field && picture.desc != 0 && !is_numeric(picture.desc))
        object.type = column_type::alpha;
}

// The first one counts. In a DISPLAY, the word PROMPT has no text.
const clause* object_reader::prompt_clause(const item& source) const {
    for (const clause& each : source.clauses) {
        // NO-TITLE hides only what comes behind it; a PROMPT before it still counts.
        if (each.keyword == kw_no_title) break;
        const bool gives_text = each.keyword == kw_prompt || each.keyword == kw_title ||
                                (each.keyword == kw_column_title && unit.is_data_grid);
        if (gives_text && !each.values.empty()) return &each;
    }
    return nullptr;
}

// Of the object that was added last. As at run time: without a position of its own a prompt heads its column
// of the review area, or ends one cell before its owner's position; and it never reaches that position.
void object_reader::acc_prompt(const item& source) {
    const clause* const written = prompt_clause(source);
    if (!written) return;
    // The owner is the last entry in text order, so this has to be called right after `add`.
    const canvas_cell owner = objects.in_text_order.back();
    const position value = objects.item(owner).at;
    const std::optional<position> own = position_in(*written, 1);
    pnt_prompt prompt{owner, literal_text(text, written->values[0]).value_or(""), {}, own && is_given(*own)};
    const int length = text_columns(prompt.text);
    // Review rows are compared as written, so the canvas position is turned back first. The
    // heading goes one row above the first detail row: with first row 4 and `origin_row` 0 it
    // stands on row 3.
    if (prompt.has_position)
        prompt.at = unit.on_canvas(*own);
    else if (section == detail_section && unit.in_review_rows(unit.as_written(value).row))
        prompt.at = {unit.first_detail_row + unit.origin_row - 1, value.column};
    else
        prompt.at = {value.row, std::max(value.column - length - 1, unit.left_edge())};
    const int room = value.column - prompt.at.column;
    // Cuts a prompt that would run into its value and leaves one blank. 'Name:' for a value in
    // column 4 would start at 4 - 5 - 1 = -2, so it starts at the left edge, 1; the room is 3, and
    // 'Na' is left. A prompt whose own position is at or behind the value stays whole.
    if (prompt.at.row == value.row && (room > 0 || !prompt.has_position) && length > room)
        prompt.text.resize(text_in_columns(prompt.text, std::max(room - 1, 0)).size());
    objects.prompts.push_back(std::move(prompt));
}

// --- ACCEPT and OPTION ---

void object_reader::read_subscript(const item& source, pnt_field& field) const {
    const auto words = text.words_in(source.value);
    if (words.size() < 2 || words[1].id != kw_left_bracket) return;
    const painter::text_span inside{words[1].span.end, words.back().span.start};
    field.subscript_text = source_words(text, {words[1].span.start, source.value.end});
    // Holds for `[n + 1]`; only a single number between the brackets, as in `[3]`, replaces it.
    field.subscript = computed_subscript;
    if (words.back().id != kw_right_bracket)
        report_at(words.back().span.start, ce_subscript_invalid);
    else if (const auto index = text.words_in(inside); index.size() == 1 && index[0].id == w_number)
        field.subscript = std::max(get_coord(text, inside).value_or(0), 0);
}

void object_reader::doaccept(const item& source, text_position start) {
    const painter::source_word& name = text.words[word_index(text, start) + 1];
    if (!painter::is_name(read_word_at(name.span.start))) return report_at(name.span.start, ce_name_invalid);
    // Copied at once, since later reads replace `word`.
    const std::string full_name = word;
    pnt_field field;
    // Keeps a prefix such as `main.` and `name_length` letters behind it. Without a point `find`
    // gives npos, and npos + 1 wraps to 0, so the letters count from the start.
    field.name = full_name.substr(0, full_name.find('.') + 1 + name_length);
    begin(field, source, start);
    const painter::found_field found = painter::getfield(full_name, unit.locals);
    field.type = found.shown_type();
    field.desc = found.desc;
    field.like = found.like;
    read_subscript(source, field);
    read_picture(source, field, !found);
    // Comes before the check of the position, so that errors in the clauses are reported even when
    // there is no object.
    check_clauses(text, kw_accept, source);
    if (!check_position(source, kw_suppress, false)) return;
    note_detail_row(written_position(source));
    // With CENTRE-COORDINATE, a text of 5 cells at column 5 covers 3 to 7, but a number of 5 at
    // column 15 ends there and covers 11 to 15.
    field.anchor = anchor_of(source);
    // The display aligns a number to the right, and an alignment to the right prevails.
    if (field.anchor == anchor_cell::middle && is_numeric(field.desc) && !is_moment(field.type))
        field.anchor = anchor_cell::last;
    add(objects.sfld, field_object, std::move(field));
    acc_prompt(source);
}

void object_reader::dooption(const item& source, text_position start) {
    pnt_option option;
    begin(option, source, start);
    const auto words = text.words_in(source.value);
    const bool translated = words.size() > 1 && words[0].id == kw_translate;
    option.text =
        source_words(text, {translated ? words[1].span.start : source.value.start, source.value.end});
    // Set after `begin`, so it replaces the attributes read from the clauses.
    option.attributes = attr_bold;
    check_clauses(text, kw_option, source);
    if (check_position(source, kw_hidden, true)) add(objects.sopt, option_object, std::move(option));
}

// --- DISPLAY and BOX ---

void object_reader::dis_line(const item& source, text_position start, std::string literal) {
    pnt_line line;
    begin(line, source, start);
    line.text = std::move(literal);
    line.anchor = anchor_of(source);
    add(objects.sline, line_object, std::move(line));
    acc_prompt(source);
}

void object_reader::dis_expr(const item& source, text_position start) {
    const position written = written_position(source);
    // Comes before the return, because a DISPLAY that gives no object can still mark the first
    // detail row. Unlike ACCEPT, a DISPLAY without a full position is passed over in silence.
    note_detail_row(written);
    if (source.value.empty() || !is_given(written) || source.find(kw_column)) return;
    if (std::optional<std::string> literal = literal_text(text, source.value))
        return dis_line(source, start, std::move(*literal));
    pnt_expr shown;
    begin(shown, source, start);
    shown.text = source_words(text, source.value);
    const auto words = text.words_in(source.value);
    // An IN among the words of the value, as in `n in {1, 2}`, belongs to the expression and not
    // to a clause IN COLUMN.
    const shown_expression value =
        getexpr(unit, source.value.start, std::ranges::count(words, kw_in, &painter::source_word::id) > 0);
    shown.desc = value.desc;
    shown.type = value.type;
    read_picture(source, shown, value.has_undefined_field);
    shown.anchor = anchor_of(source);
    add(objects.sexpr, expression_object, std::move(shown));
    acc_prompt(source);
}

void object_reader::dis_box(const item& source, text_position start) {
    std::vector<position> corners;
    // An unreadable position still counts as a corner, because the number of corners tells the
    // form: none is a frame around the window, one is an error, two are a box.
    for (const clause& each : source.clauses)
        if (each.keyword == kw_at_sign) corners.push_back(position_in(each).value_or(position{}));
    if (corners.size() == 1) return report_at(source.span.end, ce_syntax);
    pnt_box box;
    begin(box, source, start);
    box.of_window = corners.empty();
    if (box.of_window && unit.window_first.row < 1) return;
    box.first = box.of_window ? unit.window_first : corners[0];
    box.second = box.of_window ? unit.window_last : corners[1];
    box.at = on_canvas(box.first);
    const auto fits = [this](position written) {
        const position corner = on_canvas(written);
        return corner.row >= 1 && corner.row <= last_row + 1 && corner.column >= 1 &&
               corner.column <= canvas_columns;
    };
    // A box that doesn't fit isn't painted but still uses up a number: if it comes first in its
    // section, the next box gets order 2, though it is at index 0 of the table.
    if (fits(box.first) && fits(box.second))
        add(objects.sbox, box_object, std::move(box));
    else
        next_order(box_object);
}

// --- CONFIRM ---

void object_reader::doconfirm(const item& source, text_position start) {
    pnt_confirm confirm;
    begin(confirm, source, start);
    confirm.exists = true;
    if (const clause* const prompt = source.find(kw_prompt)) {
        const auto literal = prompt->values.empty() ? std::nullopt : literal_text(text, prompt->values[0]);
        confirm.has_prompt = true;
        confirm.text = literal.value_or("");
        if (const auto own = position_in(*prompt, 1)) confirm.at = on_canvas(*own);
        // Anything but a string or a macro is an error. `merror` takes no position, so the word is
        // read here first.
        if (!literal && read_word_at(prompt->operands.start) != w_macro)
            painter::merror(ce_alpha_literal_expected);
    }
    if (const clause* const answer = source.find(kw_default)) {
        const word_id id = read_word_at(answer->operands.start);
        if (id == w_string || id == kw_local_yes || id == kw_local_no)
            confirm.default_answer = id == w_string ? word[0] : id == kw_local_yes ? 'Y' : 'N';
        else if (id != w_macro)
            painter::merror(ce_alpha_literal_expected);
    }
    // Must come before the usual place is filled in, after which a missing part could no longer be
    // told.
    confirm.has_position = is_given(confirm.at);
    // The text is settled first, because the usual place is worked out from it. Row and column are
    // then filled in one by one, so a given row survives a missing column.
    if (confirm.text.empty()) confirm.text = text_of(screen_text::standard_confirm);
    const position usual = usual_confirm_place(confirm.text);
    if (confirm.at.row == 0) confirm.at.row = usual.row;
    if (confirm.at.column == 0) confirm.at.column = usual.column;
    // There is one place for a CONFIRM: another one replaces it without a second entry in the text
    // order.
    if (!objects.sconf.exists) objects.in_text_order.push_back({confirm_object, 0});
    objects.sconf = std::move(confirm);
}

// --- statements ---

void object_reader::read_statement(int index) {
    const word_id keyword = text[index].keyword;
    text_position start = text[index].span.start;
    const std::vector<item> items = painter::items_of(text, index);
    for (const item& source : items) {
        // The first item starts at the keyword, later ones at themselves: in `display 'b' @5,1 'c'
        // @6,1` the text 'b' is noted at DISPLAY and 'c' at its own string.
        if (&source != &items.front()) start = source.span.start;
        switch (keyword) {
            case kw_accept: doaccept(source, start); break;
            case kw_option: dooption(source, start); break;
            case kw_confirm: doconfirm(source, start); break;
            // A check box gives no object here, but its row can be the first detail row.
            case kw_check_box: note_detail_row(written_position(source)); break;
            case kw_display:
            case kw_box: source.is_box ? dis_box(source, start) : dis_expr(source, start); break;
            default: break;
        }
    }
    // From here on `read_objects` passes over statements until another section begins.
    if (keyword == kw_confirm) section = after_section;
}

unit_objects read_objects(const painter::outline& text, int unit_index, pnt_screen& unit) {
    using painter::statement_role;
    object_reader reader(text, unit);
    unit.first_detail_row = 0;
    // Goes through the outline entry by entry, so statements inside IF or REPEAT are met, too.
    for (int index = unit_index + 1; index < text[unit_index].behind;) {
        const painter::statement& entry = text[index];
        if (entry.role == statement_role::section) reader.section = static_cast<int>(entry.section);
        if (entry.role == statement_role::statement && reader.section != after_section)
            reader.read_statement(index);
        // Jumping to `behind` skips the blocks of an ACCEPT; the `max` guarantees a step forward
        // even if `behind` is no larger than the index.
        index = entry.keyword == kw_accept ? std::max(entry.behind, index + 1) : index + 1;
    }
    return std::move(reader.objects);
}

}  // namespace painter::screen
