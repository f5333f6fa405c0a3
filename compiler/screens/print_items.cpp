/*
 * Reads one item of a DISPLAY or PRINT statement, a value followed by its clauses, into an item
 * record. read_display_item takes the value first, then lets read_clause handle one clause at a
 * time until a word belongs to something else. Once all clauses are known it settles what depends
 * on several of them: background, blank mask and title. Each clause knows whether it suits
 * DISPLAY, PRINT or both. Coordinates, section, report and the running column are kept in the
 * statement and so carry over from item to item.
 */
#include "compiler/screens/print_items.h"

#include <algorithm>

#include "compiler/clauses.h"
#include "compiler/definitions/fields.h"
#include "compiler/expressions/expressions.h"
#include "compiler/screens/display_clauses.h"
#include "compiler/screens/inputs.h"
#include "compiler/statements/report_statements.h"
#include "dbaccess/dictionary/dictionary.h"
#include "dbaccess/dictionary/dictionary_records.h"
#include "lib/values/value_format.h"

// Whether the current item has a PICTURE. It is reset at the start of each item and still read by
// conv_disp_to_accept afterwards.
bool have_pic;

using rec = display_item_rec;

static bool in_data_grid() {
    return compiling.scr != 0 && (get_code(compiling.scr, screen_rec::s_review) & screen_rec::data_grid) &&
           compiling.in_detail != other_section;
}

// --- clauses that only set bits ---

namespace {

// The statements in which a clause is valid.
enum class form { both, display, print };

struct look_clause {
    word_id keyword;
    form valid;
    int flags;
};
// These clauses take no operands, so read_clause looks here first and a new one needs only a line
// in this table.
constexpr look_clause look_clauses[] = {
    {kw_right, form::both, rec::right},
    {kw_centre, form::both, rec::centre},
    {kw_left, form::both, rec::left},
    {kw_italic, form::both, rec::italic},
    {kw_bold, form::both, rec::bold},
    {kw_underline, form::both, rec::underline},
    {kw_inverse, form::both, rec::inverse},
    {kw_dim, form::both, rec::dim},
    {kw_fixed_width_font, form::both, rec::fixed_width},
    {kw_bell, form::both, rec::bell},
    {kw_right_coordinate, form::display, rec::right_coordinate},
    {kw_centre_coordinate, form::display, rec::centre_coordinate},
    {kw_blink, form::display, rec::blink},
    {kw_static, form::print, rec::is_static},
    {kw_sub_script, form::print, rec::sub_script},
    {kw_super_script, form::print, rec::super_script},
};

}  // namespace

// --- places ---

static void display_coordinates(item_to_show& item) {
    get_coords(item.at(rec::row), true);
    // Passing true lets a DISPLAY stand in the first occurrence of a review; only repeated rows
    // and rows given as expressions are errors.
    check_review_coords(item.at(rec::row), true);
    // This flag is what later allows the item to become a column of a data grid.
    if (compiling.in_detail != other_section) item.add_flags(rec::in_section);
}

static void print_coordinates(item_to_show& item) {
    constexpr int last_row = 999;
    bool literal = false;
    double row = 0;
    // A report's row may go up to 999 and its column up to 255, with no window to check against.
    // After a faulty row the column isn't read.
    if (put_nexpr_ex(item.at(rec::row), last_row, literal, row) != 0) return;
    if (literal && row == 0) outerr(ce_row_column_range);
    get_col(item.at(rec::row), column_to_255);
}

static void place_clause(display_statement& statement, item_to_show& item) {
    conflict_if(item.get(rec::row) != 0 || item.get(rec::column) != 0);
    // This must be decided before the next test, which reads on after IN and so changes wordid.
    const bool column_only = wordid != kw_at_sign;
    if (wordid == kw_in && getword() != kw_column) {
        statement_fault(ce_syntax);
        return;
    }
    // get_col finds the column's operand from the start of the pair, which is why the row's place
    // is passed although no row is read.
    if (column_only)
        get_col(item.at(rec::row), column_to_300);
    else if (statement.printing)
        print_coordinates(item);
    else
        display_coordinates(item);
    // Noted for the whole statement, so later items of the same DISPLAY may go without
    // coordinates.
    statement.have_coords = true;
}

// --- how the value is formatted ---

static void put_format(item_to_show& item, field_desc desc, int width) {
    item.put(rec::desc, desc);
    // A width of 255 is stored as it is, one of 256 or more as 0.
    item.put(rec::width, width < 256 ? width : 0);
}

static void picture_clause(item_to_show& item) {
    // A picture and the blank clauses both decide the mask, so they exclude each other in
    // whichever order they come.
    conflict_if(have_pic || item.blank_when_zero || item.blank_decimals);
    picture_form form;
    const shown_picture picture = read_shown_picture(item.value, item.at(rec::mask), form);
    // A literal picture replaces the format and width that put_value took from the value. For any
    // other picture `form` isn't used.
    if (picture == shown_picture::literal) put_format(item, form.desc, form.size);
    have_pic = true;
}

// `blank` is the flag of the clause being read. Only that flag and the picture are tested, so the
// two blank clauses may be combined; put_blank_mask turns them into one mask later.
static void blank_clause(item_to_show& item, bool& blank) {
    conflict_if(blank || have_pic);
    if (is_numeric(item.get(rec::desc)))
        blank = true;
    else
        outerr(ce_field_must_be_numeric);
}

// --- titles and tags ---

static void title_clause(item_to_show& item) {
    // COLUMN-TITLE means something only in a data grid. Elsewhere it draws a warning, but its text
    // is still read so that the next clause is found.
    const bool ignored = wordid == kw_column_title && !in_data_grid();
    if (ignored) warn_msg("Clause ignored", word);
    conflict_if(!ignored && item.get(rec::title) != 0);
    take_is();
    code_link title = 0;
    // A title that isn't kept is compiled as untranslated text, and its result is dropped.
    const bool kept = !ignored && !item.no_title && item.get(rec::title) == 0;
    if (!text_chain(title, kept ? text_display : text_untranslated, ce_alpha_expression_required)) return;
    if (kept) {
        item.put(rec::title, title);
        item.add_long_flags();
    }
    if (!skip_word(kw_at_sign)) return;
    get_coords(item.at(rec::title_row), true);
    check_review_coords(item.at(rec::row), true);
    item.add_long_flags();
}

static void tag_clause(const display_statement& statement, item_to_show& item) {
    item.add_long_flags();
    // The same word takes a text in PRINT and a whole number from 1 to 65535 in DISPLAY.
    if (statement.printing) {
        text_clause(item.at(rec::tag_text), text_untranslated, ce_alpha_expression_required);
        return;
    }
    take_is();
    getword();
    if (is_whole_number(1, 0xFFFF, ce_numeric_value_invalid))
        item.put(rec::tag, static_cast<std::uint32_t>(word_num));
}

// --- clauses of PRINT ---

static void font_clause(item_to_show& item) {
    conflict_if(item.get(rec::font) != 0);
    take_is();
    getword();
    // Font numbers start at 1, so 0 in the record can mean that no FONT was given.
    if (is_whole_number(1, 15, ce_numeric_literal_expected))
        item.put(rec::font, static_cast<std::uint32_t>(word_num));
}

static void section_clause(display_statement& statement) {
    // The section belongs to the statement, so a second SECTION is a conflict even when it follows
    // another item.
    conflict_if(statement.section != 0);
    take_is();
    text_chain(statement.section, text_untranslated, ce_alpha_expression_required);
}

static void report_clause(display_statement& statement) {
    conflict_if(statement.report != 0);
    if (getword() == w_name)
        statement.report = get_report(word);
    else
        missing_fault(ce_report_name_not_defined);
}

// --- dispatch ---

namespace {

// What follows a clause: another clause, the end of the item, or an error after which the item
// can't be used.
enum class reading { goes_on, item_ended, given_up };

}  // namespace

// Reports a clause that belongs to the other statement. Reading goes on, so later clauses of the
// item are still checked.
static reading wrong_form(const display_statement& statement) {
    const bool column = !statement.printing && (wordid == kw_column || wordid == kw_in);
    clause_fault(column ? ce_clause_invalid : ce_clause_duplicate);
    return reading::goes_on;
}

static reading print_clause(display_statement& statement, item_to_show& item) {
    if (!statement.printing) return wrong_form(statement);
    switch (wordid) {
        case kw_column:
        case kw_in: place_clause(statement, item); break;
        case kw_font: font_clause(item); break;
        case kw_section: section_clause(statement); break;
        case kw_on: report_clause(statement); break;
        case kw_no_new_line: statement.newline = false; break;
        default:  // PITCH, POINT
            err_msg("Clause not implemented", word);
            // The operands of these clauses are skipped, so that reading can resume at the next
            // clause.
            nextclause();
    }
    return reading::goes_on;
}

static reading display_clause(const display_statement& statement, item_to_show& item) {
    if (statement.printing) return wrong_form(statement);
    switch (wordid) {
        // Only the wish is recorded here, and the last of the two clauses wins. read_display_item
        // turns it into a flag after all clauses.
        case kw_foreground: item.background = false; break;
        case kw_background: item.background = true; break;
        case kw_data:
        case kw_sunken:
            // DATA or SUNKEN and PROMPT exclude each other, whichever comes first.
            conflict_if(item.has_flag(rec::prompt));
            item.add_flags(rec::data | (wordid == kw_sunken ? rec::sunken : 0));
            break;
        case kw_prompt:
            conflict_if(item.has_flag(rec::data));
            item.add_flags(rec::prompt);
            break;
        // Holds back titles read after this clause and the one from the dictionary; a title
        // already stored stays.
        case kw_no_title: item.no_title = true; break;
        default: title_clause(item);
    }
    return reading::goes_on;
}

static reading look(const display_statement& statement, item_to_show& item, const look_clause& clause) {
    // A clause is wrong only when it is reserved for the other statement: BLINK is refused in
    // PRINT, STATIC in DISPLAY, and BOLD is valid in both.
    if (clause.valid == (statement.printing ? form::display : form::print)) return wrong_form(statement);
    item.add_flags(clause.flags);
    return reading::goes_on;
}

static void scale_clause(item_to_show& item) {
    conflict_if(item.get(rec::scale) != 0);
    take_is();
    put_nexpr(item.at(rec::scale), chain_fraction);
    item.add_long_flags();
}

static void colour_clause(item_to_show& item) {
    colours_once(item.at(rec::foreground), item.at(rec::background));
    item.add_long_flags();
}

// NO NEW-LINE, the only clause whose first word isn't one of a clause.
static reading no_clause(display_statement& statement) {
    if (getword() != kw_new_line) {
        statement_fault(ce_syntax);
        return reading::given_up;
    }
    // Unlike the single word NO-NEW-LINE, this form ends the item, so no clause can follow it.
    conflict_if(!statement.printing);
    statement.newline = false;
    return reading::item_ended;
}

// Expects the clause's keyword as the current word and leaves the last word of the clause behind
// it, since the caller reads the next one.
static reading read_clause(display_statement& statement, item_to_show& item) {
    for (const look_clause& clause : look_clauses)
        if (clause.keyword == wordid) return look(statement, item, clause);
    switch (wordid) {
        case kw_no: return no_clause(statement);
        case kw_at_sign: place_clause(statement, item); break;
        case kw_picture: picture_clause(item); break;
        case kw_blank_when_zero: blank_clause(item, item.blank_when_zero); break;
        case kw_blank_decimals_when_zero: blank_clause(item, item.blank_decimals); break;
        case kw_scale: scale_clause(item); break;
        case kw_color: colour_clause(item); break;
        case kw_tag: tag_clause(statement, item); break;
        case kw_column:
        case kw_in:
        case kw_font:
        case kw_section:
        case kw_on:
        case kw_no_new_line:
        case kw_pitch:
        case kw_point: return print_clause(statement, item);
        case kw_foreground:
        case kw_background:
        case kw_data:
        case kw_sunken:
        case kw_prompt:
        case kw_no_title:
        case kw_title:
        case kw_column_title: return display_clause(statement, item);
        default:
            // A word that starts no clause belongs to the next item or statement and is put back.
            // A clause word that isn't handled above is an error.
            if (ends_statement() || !is_clause_word()) {
                put_back();
                return reading::item_ended;
            }
            statement_fault(ce_syntax);
            return reading::given_up;
    }
    return reading::goes_on;
}

// --- the item ---

// Outside a screen's DETAIL and in menus, texts belong to the background.
static bool default_background() {
    return in_routine_kind(screen_rec::menu) ||
           (in_routine_kind(screen_rec::screen) && compiling.in_detail != detail_section);
}

static void put_value(const display_statement& statement, item_to_show& item) {
    const value_to_show& value = item.value;
    item.put(rec::value, value.chain);
    item.put(rec::type, value.type);
    // Without a format there is nothing to measure, and the width stays 0. A literal picture may
    // replace both later.
    put_format(item, value.desc, value.desc == 0 ? 0 : dispsize(value.desc, value.type));
    if (value.field != 0 && statement.printing)
        get_fld_drill(get_code(value.field, op_push_field_operands::field));
}

static void put_blank_mask(item_to_show& item) {
    if (!item.blank_when_zero && !item.blank_decimals) return;
    // Runs after all clauses, as both blank flags go into a single mask. It can't overwrite a
    // picture, because the clauses have already been reported as conflicting.
    item.put(rec::mask, putstr(make_blank_pic(item.get(rec::desc), item.value.type, item.blank_when_zero,
                                              item.blank_decimals)));
}

static void track_place(display_statement& statement, const item_to_show& item) {
    const std::uint32_t row = item.get(rec::row), column = item.get(rec::column);
    // A literal column sets the position, and an item without one continues where the last ended.
    // Column 10 with width 8 leads to 18, and a following item of width 5 to 23, which is then the
    // widest. An expression can't be followed, so the position just advances by the width.
    if (column != 0 && !is_chain(column)) statement.column = column;
    statement.column += item.get(rec::width);
    statement.widest = std::max(statement.widest, statement.column);
    // A row known only at run time counts as row 1.
    if (row != 0)
        statement.largest_row = std::max(statement.largest_row, is_chain(row) ? std::uint32_t{1} : row);
}

static void add_dictionary_title(item_to_show& item) {
    // A title from the clauses, NO-TITLE, or a value that isn't a plain field leaves the
    // dictionary out of it.
    if (item.no_title || item.get(rec::title) != 0 || item.value.field == 0) return;
    const code_link title =
        dictionary_title(get_code(item.value.field, op_push_field_operands::field), item.get(rec::row));
    if (title == 0) return;
    item.put(rec::title, title);
    item.add_long_flags();
}

// Returns false when the value or a clause can't be read; the item is then incomplete and must not
// be used.
bool read_display_item(display_statement& statement, item_to_show& item) {
    have_pic = false;
    if (!read_shown_value(item.value, statement.printing ? text_print : text_display)) return false;
    // The clauses rely on this: the blank clauses test the format stored here, and a picture may
    // replace it.
    put_value(statement, item);
    for (reading state = reading::goes_on; state == reading::goes_on;) {
        getword();
        state = read_clause(statement, item);
        if (state == reading::given_up) return false;
    }
    // FOREGROUND or BACKGROUND decides if given. Otherwise the item goes to the background where
    // that is the default, unless it is marked as DATA. The dim bit records the result, for
    // DISPLAY only.
    const bool background = item.background.value_or(default_background() && !item.has_flag(rec::data));
    if (background && !statement.printing) item.add_flags(rec::dim);
    put_blank_mask(item);
    if (!statement.printing && !statement.have_coords) outerr(ce_coordinates_mandatory);
    // Has to follow the clauses, since a picture may have changed the width and a column may have
    // been given.
    track_place(statement, item);
    if (!statement.printing) add_dictionary_title(item);
    return true;
}

code_link dictionary_title(code_link field, std::uint32_t row) {
    // The number is stored without a sign, and the cast brings negative ones back: 65535 becomes
    // -1, which means there is no dictionary to ask.
    const int dictionary = static_cast<std::int16_t>(get_code(field, field_rec::f_ldictno));
    if (!in_data_grid() || dictionary < 0 || is_chain(row)) return 0;
    // Only rows of the review area get a title. With base 5, 2 lines and 3 occurrences these are
    // rows 5 to 10; a row given as an expression can't be placed and gets none.
    const std::uint32_t base = get_code(compiling.scr, screen_rec::s_base);
    const std::uint32_t lines =
        get_code(compiling.scr, screen_rec::s_lines) * get_code(compiling.scr, screen_rec::s_occurs);
    if (row < base || row >= base + lines) return 0;
    // dict.doc is both the key of the lookup and the buffer for its answer, so type, field and
    // line must be set before get_doc and the text read after it.
    put(dict.doc.data(), dict_documentation::doc_type, dict_documentation::column_title);
    put(dict.doc.data(), dict_documentation::doc_id, get_code(field, field_rec::f_fldid));
    put(dict.doc.data(), dict_documentation::doc_line_no, 0);
    // A lookup that fails gives no title and no error, and neither does an empty text below.
    if (get_doc(dictionary, 1) < 0) return 0;
    const std::string_view text = get(dict.doc.data(), dict_documentation::doc_line);
    return text.empty() ? 0 : literal_text_chain(text, text_display);
}
