/*
 * Reads the clauses of a routine's header one by one into the routine's record, up to the word
 * that begins the first statement. read_routine_header fetches a word and read_clause finds its
 * handler, first in a table of clauses that only set bits, then among those for screens, then in a
 * switch. Each step answers with a reading value that continues the loop, ends the header or gives
 * the definition up. The handlers share the current word through wordid, word and word_num, and
 * conflicts between clauses are found from what earlier ones left in the record or in
 * routine_header.
 */
#include "compiler/definitions/routine_headers.h"

#include "compiler/clauses.h"
#include "compiler/definitions/objects.h"
#include "compiler/expressions/expressions.h"
#include "compiler/screens/display_clauses.h"
#include "compiler/screens/inputs.h"
#include "compiler/screens/screens.h"
#include "compiler/select/selects.h"

constexpr int least_review_lines = 25;  // a review area of so many rows fills the screen

static int options(code_link routine) {
    return get_code(routine, screen_rec::s_options);
}
static int review(code_link routine) {
    return get_code(routine, screen_rec::s_review);
}
static int flags(code_link routine) {
    return get_code(routine, screen_rec::s_flags);
}

// --- clauses that only set bits ---

namespace {

enum class valid_in {
    any,
    screens,         // elsewhere the definition is given up
    screens_mostly,  // elsewhere an error, but the clause is compiled
    menus,           // likewise
};

// One row for each keyword. Both the bits to set and those excluded belong to the field at place,
// so conflicts between different fields need contradicts_start.
struct bits_clause {
    word_id keyword;
    valid_in kinds;
    be16_at place;
    int bits;
    int excluded = 0;  // bits of the same place that it can't go with
};
// Both clauses exclude this whole pair, their own bit included, so giving either one twice is a
// conflict as well. Most other rows leave out their own bit and can be repeated.
constexpr int ok_options = screen_rec::no_ok_cancel | screen_rec::position_on_ok;
constexpr bits_clause bits_clauses[] = {
    {kw_find_for_currency, valid_in::screens, screen_rec::s_flags, screen_rec::find_for_currency},
    {kw_form_entry, valid_in::screens_mostly, screen_rec::s_options, screen_rec::form_entry,
     screen_rec::sequential_entry},
    {kw_no_hide, valid_in::any, screen_rec::s_flags, screen_rec::no_hide},
    {kw_no_ok_cancel, valid_in::screens, screen_rec::s_options, screen_rec::no_ok_cancel, ok_options},
    {kw_no_prompt_for_search, valid_in::screens, screen_rec::s_flags, screen_rec::no_prompt_for_search},
    {kw_no_review_column_separators, valid_in::screens, screen_rec::s_review,
     screen_rec::no_column_separators},
    {kw_no_review_row_separators, valid_in::screens, screen_rec::s_review, screen_rec::no_row_separators},
    {kw_no_review_separators, valid_in::screens, screen_rec::s_review,
     screen_rec::no_column_separators | screen_rec::no_row_separators},
    {kw_position_on_ok, valid_in::screens, screen_rec::s_options, screen_rec::position_on_ok, ok_options},
    {kw_prompt_search, valid_in::screens, screen_rec::s_flags, screen_rec::prompt_search},
    {kw_review_bottom_to_top, valid_in::screens, screen_rec::s_review, screen_rec::bottom_to_top},
    {kw_review_from_current, valid_in::screens, screen_rec::s_review, screen_rec::from_current,
     screen_rec::from_end | screen_rec::from_start},
    {kw_review_from_end, valid_in::screens, screen_rec::s_review, screen_rec::from_end,
     screen_rec::from_current | screen_rec::from_start},
    {kw_review_from_start, valid_in::screens, screen_rec::s_review, screen_rec::from_start,
     screen_rec::from_end | screen_rec::from_current},
    {kw_sequential_entry, valid_in::screens_mostly, screen_rec::s_options, screen_rec::sequential_entry,
     screen_rec::form_entry},
    {kw_start_on_current_record, valid_in::screens, screen_rec::s_flags, screen_rec::start_on_current_record},
    {kw_stay_in_correct, valid_in::screens, screen_rec::s_flags, screen_rec::stay_in_correct},
    {kw_stop_exit_all, valid_in::any, screen_rec::s_flags, screen_rec::stop_exit_all_key},
    {kw_tree_view, valid_in::menus, screen_rec::s_flags, screen_rec::tree_view},
};

}  // namespace

// Where a screen starts to show records can be said in one way only.
static bool contradicts_start(code_link routine, word_id keyword) {
    // The start on the current record is kept in s_flags and the review's start in s_review, which
    // is why the excluded bits of the table can't cover this. Each pair is tested from both sides,
    // so the order of the clauses doesn't matter; select_clause has the other half of the test for
    // REVIEW-FROM-END.
    const bool starts_on_current = (flags(routine) & screen_rec::start_on_current_record) != 0;
    switch (keyword) {
        case kw_review_from_end: return starts_on_current || get_code(routine, screen_rec::s_select) != 0;
        case kw_review_from_start: return starts_on_current;
        case kw_start_on_current_record:
            return (review(routine) & (screen_rec::from_end | screen_rec::from_start)) != 0;
        default: return false;
    }
}

static void set_bits(code_link routine, const bits_clause& clause) {
    // The test must come before the bits are added: NO-OK-CANCEL excludes its own bit and would
    // otherwise conflict with itself.
    conflict_if((get_code(routine, clause.place) & clause.excluded) ||
                contradicts_start(routine, clause.keyword));
    add_bits(routine, clause.place, clause.bits);
}

// --- modes ---

static void allowed_modes() {
    take_is();
    do {
        getword();
        // SEARCH stands for five modes at once; other words add one mode each.
        if (wordid == kw_search)
            for (const char* mode : {"next-scr", "prev-scr", "find", "next", "prev"}) add_mod_ml(mode);
        else
            add_mod_ml(wordid == kw_prev ? "prev" : wordid == kw_show ? "~-show" : word);
        // The next word is only peeked at, so a clause word that ends the list is still there for
        // read_clause. NEXT and PREV are modes here and must not end the list even where they
        // count as clause words.
        peek_word();
    } while (!ends_statement() && (!is_clause_word() || wordid == kw_next || wordid == kw_prev));
}

// --- places and sizes ---

static bool coordinates(std::uint8_t* record) {
    // True only if the at sign was there and get_coords returned 0; callers stop reading their
    // clause otherwise.
    if (getword() != kw_at_sign) {
        missing_fault(ce_row_column_range);
        return false;
    }
    return get_coords(record, false) == 0;
}

// Exchanges the two values if they are in the wrong order. Values for which is_chain holds can't
// be compared as plain numbers and stay as they are.
static void put_in_order(code_link routine, be24_at low, be24_at high) {
    const std::uint32_t first = get_code(routine, low), last = get_code(routine, high);
    if (is_chain(first) || is_chain(last) || first <= last) return;
    put_code(routine, low, last);
    put_code(routine, high, first);
}

static void window_clause(routine_header& header) {
    const code_link routine = header.routine;
    conflict_if(get_code(routine, screen_rec::s_window) != 0 ||
                (flags(routine) & screen_rec::leave_parent_screen));
    // The at sign is only looked at here, since coordinates reads it again.
    header.whole_screen = !next_is(kw_at_sign);
    if (header.whole_screen) {
        // The whole screen is rows 1 to 24 and columns 1 to 80. A row other than 0 in s_window
        // also marks the window as given, which the conflict tests here and for
        // LEAVE-PARENT-SCREEN rely on.
        put_code(routine, screen_rec::s_window, 1);
        put_code(routine, screen_rec::s_window_left, 1);
        put_code(routine, screen_rec::s_window_bottom, 24);
        put_code(routine, screen_rec::s_window_right, 80);
        return;
    }
    if (!coordinates(code_at(routine, screen_rec::s_window))) return;
    if (getword() != kw_to) {
        wordid == kw_at_sign ? clause_fault(ce_syntax) : missing_fault(ce_syntax);
        return;
    }
    if (!coordinates(code_at(routine, screen_rec::s_window_bottom))) return;
    // Rows and columns are ordered separately, so any two opposite corners will do: row 20, column
    // 10 to row 5, column 70 becomes row 5, column 10 to row 20, column 70.
    put_in_order(routine, screen_rec::s_window, screen_rec::s_window_bottom);
    put_in_order(routine, screen_rec::s_window_left, screen_rec::s_window_right);
    // RELATIVE may be left out, and so may the TO after it; only with RELATIVE does a third pair
    // of coordinates follow.
    if (!skip_word(kw_relative)) return;
    skip_word(kw_to);
    coordinates(code_at(routine, screen_rec::s_relpos));
}

// BUTTON-SIZE and WINDOW-POSITION. False when the definition can't go on.
static bool number_clause(code_link routine, be24_at place, bool& negative) {
    once(routine, place);
    take_is();
    bool literal = false;
    double value = 0;
    if (put_nexpr_ex(code_at(routine, place), chain_large, literal, value) != 0) {
        nextclause();
        return false;
    }
    // The sign is known only for a literal. With any other expression negative becomes false,
    // whatever the value may turn out to be.
    negative = literal && value < 0;
    return true;
}

// --- the review area ---

static bool whole_number(int lowest, int highest, bool& valid) {
    // The result tells whether a number was there at all, and valid whether it can be used. A
    // number that is out of range is reported but still gives true, so the caller can read the
    // rest of its clause.
    if (getword() != w_number) {
        missing_fault(ce_numeric_literal_expected);
        return false;
    }
    valid = decimals(word_desc) == 0 && word_num >= lowest && word_num <= highest;
    if (!valid) outerr(ce_numeric_value_invalid);
    return true;
}

static void review_occurs(code_link routine) {
    bool valid = false;
    if (!whole_number(2, 0xFFFF, valid)) return;
    // A refused number gets this far too, so its range is tested again before the conversion:
    // 70000 is stored as 0, while 1 is reported but stored as it is.
    put_code(routine, screen_rec::s_occurs,
             word_num > 0 && word_num <= 0xFFFF ? static_cast<std::uint32_t>(word_num) : 0);
    if (skip_word(kw_by)) {
        if (!whole_number(1, 5, valid)) return;
        if (valid) put_code(routine, screen_rec::s_lines, static_cast<std::uint32_t>(word_num));
    }
    add_bits(routine, screen_rec::s_review, screen_rec::has_review);
    // Rows times lines for each row: OCCURS 13 BY 2 makes 26 and gives the warning, 12 BY 2 makes
    // 24 and doesn't. After an error the numbers may be wrong, so nothing is compared.
    if (errflg == 0 && get_code(routine, screen_rec::s_occurs) * get_code(routine, screen_rec::s_lines) >=
                           least_review_lines)
        warn_msg("Review area may exceed window");
}

static void review_clause(code_link routine) {
    getword();
    if (wordid == kw_occurs) {
        review_occurs(routine);
    } else if (wordid == kw_color) {
        colours_once(code_at(routine, screen_rec::s_rcolour), code_at(routine, screen_rec::s_rbackground));
    } else {
        // The unexpected word is put back, because it may be the start of the next clause.
        err_msg("REVIEW/DATA-GRID requires OCCURS factor", word);
        put_back();
    }
}

// --- what the screen shows ---

static void select_clause(code_link routine) {
    consume();
    // A SELECT replaces the other ways of saying what the screen shows, so it can't follow WHERE,
    // a primary object or another SELECT.
    conflict_if((review(routine) & screen_rec::from_end) || get_code(routine, screen_rec::s_select) != 0 ||
                get_code(routine, screen_rec::s_where) != 0 || get_code(routine, screen_rec::s_primary) != 0);
    const code_link select = parse_select(true, false, 0, get_code(routine, screen_rec::s_name));
    if (select == 0) return;
    put_code(routine, screen_rec::s_select, select);
    const int select_flags = get_code(select, select_rec::flags);
    const code_link from = get_code(select, select_rec::from);
    // A SELECT for update also gives the screen its primary object, the first one in the FROM
    // list. Without a FROM entry s_primary stays unset.
    if ((select_flags & select_rec::for_update) && from != 0)
        put_code(routine, screen_rec::s_primary, get_code(from, sel_from_rec::object));
    put_code(select, select_rec::flags, select_flags | select_rec::of_screen);
}

static void where_clause(routine_header& header) {
    const code_link routine = header.routine;
    // A WHERE after a SELECT counts as a duplicate too. The header remembers the clause itself,
    // because conv_primary_when can deal with it before anything is put in s_where.
    const bool duplicate = header.where_given || get_code(routine, screen_rec::s_select) != 0;
    header.where_given = true;
    if (duplicate)
        outerr(ce_clause_duplicate);
    else if (conv_primary_when(true))
        return;
    // A duplicate comes here as well, after its report, so that its condition is read and not
    // mistaken for further clauses.
    condition_clause(code_at(routine, screen_rec::s_where));
}

// --- the rest ---

static void colour_clause(code_link routine) {
    colours_once(code_at(routine, screen_rec::s_colour), code_at(routine, screen_rec::s_background));
    if (get_code(routine, screen_rec::s_background) != 0) return;
    // One colour alone is that of the window.
    put_code(routine, screen_rec::s_background, get_code(routine, screen_rec::s_colour));
    put_code(routine, screen_rec::s_colour, 0);
}

static void export_clause(code_link routine) {
    max_opt_ver(6);
    add_bits(routine, screen_rec::s_options, screen_rec::exported);
    const code_link before = get_code(0, op_header::h_exports);
    const code_link entry = getbss(export_rec::size);
    // New entries go to the front of the list, so the head has the highest ordinal and must be
    // read before the new entry is put there. The first export gets 0, the next 1.
    put_code(entry, export_rec::ordinal, before == 0 ? 0 : get_code(before, export_rec::ordinal) + 1);
    put_code(entry, export_rec::routine, routine);
    prepend_record(code_at(0, op_header::h_exports), export_rec::next, entry);
    give_export_number(routine);
}

static void override_clause(code_link routine, int bit) {
    if (!(options(routine) & screen_rec::exported)) err_msg("Clause must follow EXPORT", word);
    // Testing both bits makes the two override clauses exclude each other and also catches either
    // one given twice.
    conflict_if(options(routine) & (screen_rec::no_overrides | screen_rec::can_override));
    add_bits(routine, screen_rec::s_options, bit);
}

static void help_clause() {
    if (getword() != kw_key) {
        statement_fault(ce_syntax);
        return;
    }
    take_is();
    // The literal is read but not stored; the clause has no effect beyond the warning.
    if (getword() == w_string)
        warn_msg("Obsolete clause", "help");
    else
        statement_fault(ce_alpha_literal_expected);
}

static void title_clause(code_link routine) {
    if (get_code(routine, screen_rec::s_title) != 0) {
        clause_fault(ce_clause_duplicate);
        return;
    }
    text_clause(code_at(routine, screen_rec::s_title), text_display, ce_alpha_expression_required);
}

// Calls compiled before the definition leave their parameters in s_params. A routine known before
// with an empty list was therefore named without parameters, and PARAMETERS now contradicts that.
// The list is read in any case, and read_field_list compares it with the entries there are.
static void parameter_clause(routine_header& header) {
    if (header.params_given)
        outerr(ce_clause_duplicate);
    else if (header.known_before && get_code(header.routine, screen_rec::s_params) == 0)
        outerr(ce_parameter_list_mismatch);
    header.params_given = true;
    read_field_list(header, field_list::parameters);
}

// There is no test for an empty list as in parameter_clause, because earlier calls may take fewer
// results than the routine returns.
static void returning_clause(routine_header& header) {
    conflict_if(header.returns_given);
    header.returns_given = true;
    read_field_list(header, field_list::returned);
}

// --- dispatch ---

namespace {

enum class reading { goes_on, header_ended, given_up };

}  // namespace

// Must agree with clause_of_screen, whose default case is WHERE: a keyword added only here would
// be read as a WHERE clause.
static bool needs_screen(word_id keyword) {
    switch (keyword) {
        case kw_allow:
        case kw_data_grid:
        case kw_primary:
        case kw_prompt:
        case kw_review:
        case kw_where: return true;
        default: return false;
    }
}

static reading wrong_kind() {
    statement_fault(ce_clause_invalid);
    return reading::given_up;
}

static reading clause_of_screen(routine_header& header) {
    const code_link routine = header.routine;
    switch (wordid) {
        case kw_allow: allowed_modes(); break;
        case kw_data_grid:
            // The bit is the only difference from REVIEW; the rest of the clause is read the same
            // way.
            add_bits(routine, screen_rec::s_review, screen_rec::data_grid);
            review_clause(routine);
            break;
        case kw_primary: scr_primary(); break;
        case kw_prompt: coordinates(code_at(routine, screen_rec::s_prompt)); break;
        case kw_review: review_clause(routine); break;
        default: where_clause(header); break;
    }
    return reading::goes_on;
}

static reading read_bits_clause(const routine_header& header, const bits_clause& clause) {
    const bool is_screen = header.kind == screen_rec::screen, is_menu = header.kind == screen_rec::menu;
    // Only this case leaves before set_bits. The errors below are reported and the bits still set,
    // as with TREE-VIEW in a screen.
    if (clause.kinds == valid_in::screens && !is_screen) return wrong_kind();
    if ((clause.kinds == valid_in::screens_mostly && !is_screen) ||
        (clause.kinds == valid_in::menus && !is_menu))
        outerr(ce_clause_invalid);
    set_bits(header.routine, clause);
    return reading::goes_on;
}

static reading read_number_clause(routine_header& header, be24_at place, bool& negative) {
    return number_clause(header.routine, place, negative) ? reading::goes_on : reading::given_up;
}

static reading read_clause(routine_header& header) {
    const code_link routine = header.routine;
    const bool is_screen = header.kind == screen_rec::screen;
    // The table comes first, so a keyword listed there never reaches the switch below.
    for (const bits_clause& clause : bits_clauses)
        if (clause.keyword == wordid) return read_bits_clause(header, clause);
    if (needs_screen(wordid)) return is_screen ? clause_of_screen(header) : wrong_kind();
    bool negative = false;
    switch (wordid) {
        case kw_button_size:
            if (header.kind != screen_rec::menu) outerr(ce_clause_invalid);
            return read_number_clause(header, screen_rec::s_button, negative);
        case kw_window_position:
            max_opt_ver(7);
            // The sign goes into the header for the checks at the end, while BUTTON-SIZE leaves it
            // in a local variable that is dropped.
            return read_number_clause(header, screen_rec::s_winpos, header.negative_position);
        case kw_can_override: override_clause(routine, screen_rec::can_override); break;
        case kw_no_overrides: override_clause(routine, screen_rec::no_overrides); break;
        case kw_color: colour_clause(routine); break;
        case kw_export: export_clause(routine); break;
        case kw_help: help_clause(); break;
        case kw_leave_parent_screen:
            // An earlier WINDOW has left its row in s_window, which once finds here. The opposite
            // order is caught by window_clause, which tests the flag set below.
            once(routine, screen_rec::s_window);
            add_bits(routine, screen_rec::s_flags, screen_rec::leave_parent_screen);
            break;
        case kw_local: read_field_list(header, field_list::locals); break;
        case kw_parameters: parameter_clause(header); break;
        case kw_returning: returning_clause(header); break;
        case kw_title: title_clause(routine); break;
        case kw_window: window_clause(header); break;
        // The same word has three meanings: an error in a menu, a clause in a screen, and in other
        // routines a statement, which ends the header.
        case kw_select:
            if (header.kind == screen_rec::menu) return wrong_kind();
            if (!is_screen) return reading::header_ended;  // the first statement
            select_clause(routine);
            break;
        default:
            // A word that is no clause ends the header if a statement can end there; otherwise it
            // is reported and reading goes on with the next word.
            if (ends_statement()) return reading::header_ended;
            statement_fault(ce_clause_invalid);
    }
    return reading::goes_on;
}

bool read_routine_header(routine_header& header) {
    reading state = reading::goes_on;
    while (state == reading::goes_on) {
        getword();
        state = read_clause(header);
    }
    if (state == reading::given_up) return false;
    // The word that ended the header belongs to the first statement and must be there for whoever
    // reads on. A definition that was given up returns before this, with nothing put back and no
    // final check.
    put_back();
    // A named object, so that it lasts until check_routine_header has returned.
    const reports_behind end;
    check_routine_header(header);
    return true;
}
