// The clauses of ACCEPT, from the program or from the dictionary's validations of the field. Where both give
// a clause, the dictionary's is mostly read and dropped.
#include "compiler/clauses.h"
#include "compiler/definitions/fields.h"
#include "compiler/expressions/expressions.h"
#include "compiler/screens/accept/input_clauses.h"
#include "compiler/screens/display_clauses.h"
#include "compiler/statements/key_clauses.h"
#include "display/keys.h"
#include "lib/letters.h"

using rec = accept_rec;
using look = display_item_rec;

// Reads the clauses of an ACCEPT and collects them in its accept_in_progress record.
// accept_clauses fetches the first word of each clause, and read_clause finds its handler, first
// in the table of bit clauses, then in a switch, until a word ends the statement. The same code
// serves the program and, after it, the dictionary's validations, during which val_f is nonzero. A
// handler whose place is already filled must therefore still read its clause to the end, mostly
// into a scratch buffer, so that the next clause starts at the right word.
static bool in_validations() {
    return val_f != 0;
}

// Goes by the field's own definition, not by rec::desc, which picture_clause may have replaced.
static bool has_numeric_field(const accept_in_progress& accept) {
    return is_numeric(get_code(accept.get(rec::field), field_rec::f_desc));
}

// --- clauses that only set bits ---

namespace {

// The bits go into the 16-bit value at place. excluded names bits of that same value that must not
// be set yet: NO-CLEAR after SHOW-VALUE is a conflict, and so is the reverse.
struct bits_clause {
    word_id keyword;
    be16_at place;
    int bits;
    int excluded = 0;
};
constexpr bits_clause bits_clauses[] = {
    {kw_optional, rec::input_flags, rec::optional},
    {kw_read_only, rec::input_flags, rec::read_only | rec::optional},
    {kw_suppress, rec::input_flags, rec::suppress | rec::optional},
    {kw_blank, rec::input_flags, rec::blank},
    {kw_no_clear, rec::input_flags, rec::no_clear, rec::show_value},
    {kw_show_value, rec::input_flags, rec::show_value, rec::no_clear},
    {kw_background, rec::attributes, look::dim},
    {kw_dim, rec::attributes, look::dim},
    {kw_right, rec::attributes, look::right},
    {kw_right_coordinate, rec::attributes, look::right_coordinate},
    {kw_centre, rec::attributes, look::centre},
    {kw_centre_coordinate, rec::attributes, look::centre_coordinate},
    {kw_left, rec::attributes, look::left},
    {kw_italic, rec::attributes, look::italic},
    {kw_bold, rec::attributes, look::bold},
    {kw_blink, rec::attributes, look::blink},
    {kw_underline, rec::attributes, look::underline},
    {kw_inverse, rec::attributes, look::inverse},
    {kw_sunken, rec::attributes, look::sunken},
    {kw_fixed_width_font, rec::attributes, look::fixed_width},
};

}  // namespace

static bool read_bits_clause(accept_in_progress& accept) {
    // Looks for the word just read. A miss returns false and consumes nothing, so read_clause can
    // go on with its switch.
    const auto clause = std::ranges::find(bits_clauses, wordid, &bits_clause::keyword);
    if (clause == std::end(bits_clauses)) return false;
    conflict_if(accept.get(clause->place) & clause->excluded);
    accept.put(clause->place, accept.get(clause->place) | clause->bits);
    return true;
}

static void case_clause(accept_in_progress& accept, int flag, int opposite) {
    // The program's choice wins: if it said LOWER-CASE, an UPPER-CASE in the validations changes
    // nothing.
    if (!in_validations() || !accept.has_flag(opposite)) accept.add_flags(flag);
}

// --- how the value is shown and padded ---

static void place_clause(accept_in_progress& accept) {
    conflict_if(accept.get(rec::row) != 0 || accept.get(rec::column) != 0);
    get_coords(accept.at(rec::row), true);
    check_review_coords(accept.at(rec::row), true);
}

static void picture_clause(accept_in_progress& accept) {
    picture_form form;
    std::uint8_t dropped[3];
    // dopic writes straight into the mask of the record. A further picture gets a scratch buffer
    // instead, or it would overwrite the first one.
    const picture_kind kind = dopic(form, accept.have_picture ? dropped : accept.at(rec::mask));
    if (kind == picture_error) {
        nextstat();
        return;
    }
    // The exchange stands on the left so that it also marks a picture given as an expression. Such
    // a picture has no form to take a type and width from, so the field's own stay.
    if (std::exchange(accept.have_picture, true) || kind == picture_expression) return;
    if (is_numeric(form.desc) != has_numeric_field(accept)) outerr(ce_picture_not_compatible);
    accept.put(rec::desc, form.desc);
    accept.put(rec::width, form.size);
    // An alpha picture leaves its mark in the type and width alone; the edit mask is stored for
    // numeric ones.
    if (is_numeric(form.desc)) accept.put(rec::mask, putstr(form.edit_mask));
    if (form.dr) accept.add_flags(rec::sign_dr);
}

// Just notes the wish in blank. finish_accept builds the mask after the last clause, when the type
// can't change any more. A mask that is already there, as from a PICTURE, is a conflict.
static void blank_clause(accept_in_progress& accept, bool& blank) {
    conflict_if(accept.get(rec::mask) != 0);
    if (is_numeric(accept.get(rec::desc)))
        blank = true;
    else
        outerr(ce_field_must_be_numeric);
}

// Stored as a leading fill with spaces, just like FILL LEADING SPACE. Both clauses share
// rec::fill, so one counts as already given after the other.
static void justify_clause(accept_in_progress& accept) {
    if (already_given(accept.get(rec::fill))) return;
    if (has_numeric_field(accept)) err_msg("Can only justify an alpha field");
    accept.put(rec::fill, ' ');
    accept.add_flags(rec::fill_left);
}

// 0 after an error.
static char fill_character() {
    switch (getword()) {
        case kw_space: return ' ';
        case kw_zero: return '0';
        case w_string:
            if (!word.empty() && first_utf8_letter(word).bytes > 1)  // the program stores one byte
                err_msg("Can only fill with a character of ASCII", word);
            else if (word.size() > 1)
                warn_msg("Can only fill with a single character", word);
            // An empty literal fills with spaces. Of "*-" the asterisk is used, after the warning.
            return word.empty() ? ' ' : word[0];
        default: missing_fault(ce_alpha_literal_expected); return 0;
    }
}

static void fill_clause(accept_in_progress& accept) {
    // Must be asked before the new character is stored, and the words below are read in either
    // case. The field's type matters just for a clause that is kept.
    const bool dropped = already_given(accept.get(rec::fill));
    if (!dropped && has_numeric_field(accept)) err_msg("Can only fill an alpha field");
    take_is();
    skip_word(kw_with);
    const bool leading = skip_word(kw_leading);
    // TRAILING is what happens without either word, so it is accepted and not recorded.
    if (!leading) skip_word(kw_trailing);
    const char character = fill_character();
    if (dropped) return;
    // Where char is signed, a byte above 127 would otherwise be widened to a negative number.
    accept.put(rec::fill, static_cast<std::uint8_t>(character));
    if (leading) accept.add_flags(rec::fill_left);
}

static void colour_clause(accept_in_progress& accept) {
    const colour_result result =
        docolor(accept.at(rec::foreground), accept.at(rec::background), {.keys_may_follow = true});
    // docolor has then taken the ON itself, and on_key_clause starts with the word behind it.
    if (result == colour_result::function_key_follows) on_key_clause(accept);
}

// --- texts ---

static void title_clause(accept_in_progress& accept) {
    // COLUMN-TITLE counts in the detail section of a data grid. Elsewhere the program gets a
    // warning, while the dictionary's clause is passed over silently, as the same validations may
    // serve a field inside and outside of grids.
    const bool in_grid = (get_code(compiling.scr, screen_rec::s_review) & screen_rec::data_grid) &&
                         compiling.in_detail == detail_section;
    const bool ignored = wordid == kw_column_title && !in_grid;
    if (ignored && !in_validations()) warn_msg("Clause ignored", word);
    // already_given comes last, so it isn't asked at all about a title that is ignored or ruled
    // out by NO-TITLE.
    const bool dropped = ignored || accept.no_title || already_given(accept.get(rec::title));
    // Takes the place of the title and then of its coordinates, so it has to be large enough for
    // either.
    std::uint8_t unused[coord_rec::size];
    std::uint8_t* const title = accept.at(rec::title);
    text_clause(dropped ? unused : title, dropped ? text_untranslated : text_display,
                ce_alpha_expression_required);
    if (!skip_word(kw_at_sign)) return;
    // get_coords below is handed the row's address alone, so the column is asked for here on its
    // own; the result isn't needed.
    accept.at(rec::title_column);
    get_coords(dropped ? unused : accept.at(rec::title_row), true);
    check_review_coords(accept.at(rec::row), true);
}

static void help_clause(accept_in_progress& accept) {
    std::uint8_t unused[3];
    if (already_given(accept.get(rec::help)))
        text_clause(unused, text_untranslated, ce_alpha_expression_required);
    else
        text_clause(accept.at(rec::help), text_help, ce_alpha_expression_required);
}

static void help_context_clause(accept_in_progress& accept) {
    std::uint8_t unused[3];
    // The context decides for the number as well, so that both come from the same clause.
    const bool dropped = in_validations() && accept.get(rec::help_context) != 0;
    text_clause(dropped ? unused : accept.at(rec::help_context), text_untranslated,
                ce_alpha_expression_required);
    put_nexpr(dropped ? unused : accept.at(rec::help_number), any_literal);
}

// --- values ---

static void default_clause(accept_in_progress& accept) {
    const bool dropped = already_given(accept.get(rec::default_value));
    take_is();
    code_link chain = 0;
    // The value is read before dropped is looked at, so the words of a dropped default are
    // consumed, too.
    if (!field_value_chain(accept.get(rec::field), chain, ce_value_not_compatible) || dropped) return;
    accept.put(rec::default_value, chain);
    // A field with a default need not be filled in, so the clause implies OPTIONAL.
    accept.add_flags(rec::optional);
}

static bool listed_value(code_link field, code_link entry, be24_at place) {
    code_link chain = 0;
    if (!field_value_chain(field, chain, ce_literal_not_compatible)) {
        missing_fault(ce_literal_expected);
        return false;
    }
    put_code(entry, place, chain);
    return true;
}

// UPPER-CASE and LOWER-CASE are functions, too, and so no clause words.
static bool ends_value_list() {
    // Looks ahead without taking the word, which the next round of the list or accept_clauses must
    // still read.
    peek_word();
    return ends_statement() || is_clause_word() || wordid == kw_upper_case || wordid == kw_lower_case;
}

static void value_list_clause(accept_in_progress& accept, be24_at place) {
    // Zeroed because it serves as the head of a list, and 0 means an empty one to append_record.
    // The entries of a dropped list are chained up here and don't reach the ACCEPT.
    std::uint8_t unused[3] = {};
    std::uint8_t* const head = already_given(accept.get(place)) ? unused : accept.at(place);
    const code_link field = accept.get(rec::field);
    take_is();
    do {
        const code_link entry = getbss(value_range_rec::size);
        append_record(head, value_range_rec::next, entry);
        if (!listed_value(field, entry, value_range_rec::low)) return;
        // Without TO just the low value is filled in. The values 1 TO 5 and 9 make two entries:
        // low 1 with high 5, and low 9 alone.
        if (skip_word(kw_to) && !listed_value(field, entry, value_range_rec::high)) return;
        if (skip_word(kw_value_title))
            text_clause(code_at(entry, value_range_rec::title), text_display, ce_alpha_expression_required);
    } while (!ends_value_list());
}

static void number_clause(accept_in_progress& accept, be24_at place, int limit) {
    take_is();
    put_nexpr(accept.at(place), limit);
}

static void tag_clause(accept_in_progress& accept) {
    take_is();
    getword();
    // Accepts 1 to 65535; with 0 or 65536 the tag stays unset.
    if (is_whole_number(1, 0xFFFF, ce_numeric_value_invalid))
        accept.put(rec::tag, static_cast<std::uint32_t>(word_num));
}

// --- ON ---

namespace {

struct key_word {
    word_id keyword;
    di_key_code key;
};
constexpr key_word key_words[] = {{kw_down_arrow, di_key_down},
                                  {kw_right_arrow, di_key_right},
                                  {kw_left_arrow, di_key_left},
                                  {kw_up_arrow, di_key_up},
                                  {kw_help_key, di_key_help}};

}  // namespace

static bool has_block_for(const accept_in_progress& accept, di_key_code key) {
    for (const code_link entry : code_list(accept.get(rec::on_keys), on_key_rec::next))
        if (static_cast<std::int16_t>(get_code(entry, on_key_rec::key)) == key) return true;
    return false;
}

static void key_block(accept_in_progress& accept, di_key_code key) {
    // For the help key a mark in the accept is asked and set in one step; the other keys are
    // looked up in the list of blocks. This must happen before the new entry is linked in, or the
    // key would find itself.
    const bool taken =
        key == di_key_help ? std::exchange(accept.have_help_key, true) : has_block_for(accept, key);
    conflict_if(taken);
    const code_link entry = getbss(on_key_rec::size);
    put_code(entry, on_key_rec::key, static_cast<std::uint16_t>(key));
    prepend_record(accept.at(rec::on_keys), on_key_rec::next, entry);
    // Holds just while the block is compiled, so that its statements can tell that they stand
    // behind an up or left arrow.
    compiling.in_up_left_arrow = key == di_key_up || key == di_key_left;
    input_block(code_at(entry, on_key_rec::statements), kw_end_on, "END-ON (function key) missing",
                compiling.procaccept);
    compiling.in_up_left_arrow = false;
}

// --- dispatch ---

// Clauses that only make sense in a program.
static void program_clause(accept_in_progress& accept) {
    // read_clause sends three words here, so what remains after the at sign and WHEN is
    // VALIDATION.
    if (in_validations())
        statement_fault(ce_not_in_dictionary);
    else if (wordid == kw_at_sign)
        place_clause(accept);
    else if (wordid == kw_when)
        when_clause(accept.at(rec::when));
    else
        input_block(accept.at(rec::validations), kw_end_validation, "END-VALIDATIONS missing",
                    compiling.procaccept);
}

static void read_clause(accept_in_progress& accept) {
    if (read_bits_clause(accept)) return;
    switch (wordid) {
        case kw_at_sign:
        case kw_when:
        case kw_validation: program_clause(accept); break;
        case kw_on: on_key_clause(accept); break;
        // This block gets the ACCEPT before this one as its context, where other blocks get
        // compiling.procaccept: its statements run before the present field is accepted.
        case kw_before_accept:
            input_block(accept.at(rec::before), kw_end_before_accept, "END-BEFORE-ACCEPT missing",
                        accept.get(rec::previous));
            break;
        case kw_picture: picture_clause(accept); break;
        case kw_upper_case: case_clause(accept, rec::upper_case, rec::lower_case); break;
        case kw_lower_case: case_clause(accept, rec::lower_case, rec::upper_case); break;
        case kw_justify: justify_clause(accept); break;
        case kw_fill: fill_clause(accept); break;
        case kw_blank_when_zero: blank_clause(accept, accept.blank_when_zero); break;
        case kw_blank_decimals_when_zero: blank_clause(accept, accept.blank_decimals); break;
        // Undoes BACKGROUND and DIM, and also the dim that note_context presets. It can't be a
        // line of bits_clauses, as that table just sets bits.
        case kw_foreground: accept.put(rec::attributes, accept.get(rec::attributes) & ~look::dim); break;
        case kw_color: colour_clause(accept); break;
        case kw_title:
        case kw_prompt:
        case kw_column_title: title_clause(accept); break;
        case kw_no_title: accept.no_title = true; break;
        case kw_help: help_clause(accept); break;
        case kw_help_context: help_context_clause(accept); break;
        case kw_help_screen: help_screen_clause(accept); break;
        case kw_default: default_clause(accept); break;
        case kw_allow: value_list_clause(accept, rec::allow); break;
        case kw_disallow: value_list_clause(accept, rec::disallow); break;
        case kw_look_up: look_up_clause(accept); break;
        case kw_tag: tag_clause(accept); break;
        case kw_time_out: number_clause(accept, rec::time_out, any_literal); break;
        case kw_scale:
            conflict_if(accept.get(rec::scale) != 0);
            number_clause(accept, rec::scale, chain_fraction);
            break;
        case kw_auto_return:
            accept.add_flags(rec::auto_return);
            warn_msg("AUTO-RETURN not currently implemented");
            break;
        // The rest of the clause is skipped, or its words would be reported as invalid clauses.
        case kw_edit:
            err_msg("EDIT clause no longer supported");
            nextclause();
            break;
        default: statement_fault(ce_clause_invalid);
    }
}

// Expects ON to have been read already. ON ERROR belongs to the operation and the key blocks to
// the record. If the next word isn't ERROR it is still unread, and getword then fetches it as the
// name of a key.
void on_key_clause(accept_in_progress& accept) {
    if (in_validations()) {
        statement_fault(ce_not_in_dictionary);
    } else if (next_is(kw_error)) {
        on_error(accept.operation, true, error_codes::none);
    } else if (const auto named = std::ranges::find(key_words, getword(), &key_word::keyword);
               named != std::end(key_words)) {
        key_block(accept, named->key);
    } else {
        statement_fault(ce_syntax);
    }
}

void accept_clauses(accept_in_progress& accept) {
    // A handler must leave the last word of its clause as the current one, because the loop reads
    // on from there. The word that ends the statement stays in wordid for the caller.
    for (getword(); !ends_statement(); getword()) read_clause(accept);
}
