// HELP-SCREEN: the compiler writes a screen of its own for an ACCEPT's help key. It lists the records of an
// object in a data grid, and its mode Select hands one field back.
#include <algorithm>

#include "compiler/clauses.h"
#include "compiler/definitions/fields.h"
#include "compiler/definitions/objects.h"
#include "compiler/expressions/expression_parts.h"
#include "compiler/screens/accept/input_clauses.h"
#include "compiler/screens/display_clauses.h"
#include "compiler/screens/screens.h"
#include "compiler/select/selects.h"
#include "compiler/statements/statements.h"
#include "display/display.h"
#include "language/function_table.h"
#include "lib/character_columns.h"

namespace {

// The 24 rows are just the limit of what OCCURS may say; place_window allows fewer, 19 at most on
// 24 lines. The default last row is that of the last record, so a list below row 10 fills rows 11
// to 20.
constexpr std::size_t most_columns = 20;
constexpr int most_rows = 24, default_top = 10, default_last_row = 20, least_width = 12;

// The title is the string behind the field's name or, without one, the short name of the field.
struct column {
    code_link field;
    std::string title;
};

// Gathers what the clauses say until the screen can be written. Window and primary object go
// straight into the screen's own record, the rest waits here. Zero stands for a clause not given:
// rows without OCCURS, returned.field without USING.
struct help_screen {
    input_target accepted;
    code_link screen = 0;
    std::vector<column> columns = {};
    code_link columns_object = 0;  // their prefix
    input_target returned = {};    // USING
    int rows = 0;

    int get(auto place) const { return static_cast<int>(get_code(screen, place)); }
    void put(auto place, int value) const { put_code(screen, place, value); }
    code_link primary() const { return get_code(screen, screen_rec::s_primary); }
    // The prefix with which the screen itself names the fields of its object.
    code_link own_prefix() const {
        // An object without joins is its own prefix; with joins the fields are named without one.
        // The columns and the returned field must both use this form.
        return get_code(primary(), object_rec::o_flags) & object_rec::no_joins ? primary() : 0;
    }
};

// While it lives, the help screen is the routine being compiled.
struct inner_routine {
    // The whole state is copied, so whatever the clauses and the written statements change in it
    // is undone on each way out of help_screen_clause, early returns included.
    const compile_state outer = compiling;

    explicit inner_routine(code_link screen) {
        compiling.scr = screen;
        compiling.in_detail = detail_section;
        // The new screen has no input yet. Without this its first column would be linked to an
        // input of the outer routine.
        compiling.procaccept = 0;
    }
    ~inner_routine() { compiling = outer; }
    inner_routine(const inner_routine&) = delete;
};

}  // namespace

static bool has_numbers(code_link field) {
    return is_numeric(get_code(field, field_rec::f_desc));
}

// --- clauses; false gives the help screen up ---

static bool skip_statement() {
    nextstat();
    return false;
}

// Takes names until another word comes, each with an optional title. An empty list passes here and
// is reported by is_complete.
static bool showing_clause(help_screen& help) {
    conflict_if(!help.columns.empty());
    take_is();
    while (skip_word(w_name)) {
        if (help.columns.size() == most_columns) {
            err_msg("Too many fields in HELP-SCREEN", word);
            return skip_statement();
        }
        code_link prefix = 0;
        const code_link field = get_fld(word, &prefix);
        if (field == 0) return skip_statement();
        // Each prefix is compared with that of the column before; the first has nothing to be
        // compared with. The error doesn't end the clause.
        if (!help.columns.empty() && prefix != help.columns_object) outerr(ce_prefixes_not_consistent);
        help.columns_object = prefix;
        const bool titled = skip_word(w_string);
        // The field was looked up before the title was read, because both arrive in word.
        help.columns.push_back({field, titled ? word : std::string(short_name(name_of_field(field)))});
    }
    return true;
}

static bool using_clause(help_screen& help) {
    take_is();
    if (getword() != w_name) {
        missing_fault(ce_field_name_expected);
        return false;
    }
    help.returned.field = get_fld(word, &help.returned.object);
    if (help.returned.field == 0) return skip_statement();
    // The choice is handed back by a SET, so both fields must be numeric or both not: n can take
    // code but not town. Reading goes on after the error, so later clauses are still checked.
    if (has_numbers(help.returned.field) != has_numbers(help.accepted.field)) outerr(ce_field_incompatible);
    // The SET that emit_selection writes gives no subscript for the accepted field.
    if (help.accepted.subscript != 0) err_msg("USING cannot be used if ACCEPTed field is subscripted");
    return true;
}

static bool occurs_clause(help_screen& help) {
    take_is();
    // A word that isn't a number gives the help screen up. A number outside 1 to 24 leaves rows as
    // it was, and the clauses go on.
    const bool is_number = getword() == w_number;
    if (is_whole_number(1, most_rows, ce_numeric_literal_expected)) help.rows = static_cast<int>(word_num);
    return is_number;
}

// Takes the clauses in whatever order they come. The first word that isn't one of them goes back
// to the ACCEPT, as BOLD does in SHOWING code BOLD.
static bool read_clauses(help_screen& help) {
    for (bool good = true; good;) {
        switch (getword()) {
            case kw_at_sign:
                conflict_if(help.get(screen_rec::s_window) != 0);
                get_coords(code_at(help.screen, screen_rec::s_window), false);
                break;
            case kw_primary: scr_primary(); break;
            case kw_showing: good = showing_clause(help); break;
            case kw_using: good = using_clause(help); break;
            case kw_occurs: good = occurs_clause(help); break;
            default: put_back(); return true;
        }
    }
    return false;
}

// --- checks ---

static bool refused(std::string_view reason, std::string_view argument = {}) {
    err_msg(reason, argument);
    return false;
}

// Fixes the window's rows and stores them. The right edge is left to emit_detail, which learns it
// from the columns. The sums are done while compiling, so coordinates that are expressions are
// refused first.
static bool place_window(help_screen& help) {
    if (is_chain(help.get(screen_rec::s_window)) || is_chain(help.get(screen_rec::s_window_left)))
        return refused("HELP-SCREEN window coordinates cannot be expressions");
    if (help.get(screen_rec::s_window) == 0) {
        help.put(screen_rec::s_window, default_top);
        help.put(screen_rec::s_window_left, 1);
    }
    const int top = help.get(screen_rec::s_window);
    // A window at row 5 gets 15 rows this way. From row 20 on the result is zero or less, which
    // the next check refuses.
    if (help.rows == 0) help.rows = default_last_row - top;
    if (help.rows < 1) return refused("HELP-SCREEN OCCURS amount is too small");
    // Besides the records the window takes the title row and three more: top 10 with 10 rows ends
    // at 23, which still fits 24 lines.
    const int bottom = top + help.rows + 3;
    if (bottom >= std::max(24, DISP_LINES)) return refused("HELP-SCREEN extends past bottom of screen");
    help.put(screen_rec::s_window_bottom, bottom);
    help.put(screen_rec::s_occurs, help.rows);
    help.put(screen_rec::s_lines, 1);
    help.put(screen_rec::s_base, top + 1);
    return true;
}

// Reports the field itself, so that callers need just pass the false on.
static bool in_help_object(const help_screen& help, code_link field, code_link prefix) {
    if ((prefix == 0 || prefix == help.primary()) && in_object(help.primary(), field)) return true;
    return refused("Field not contained in help object", name_of_field(field));
}

static bool check_fields(help_screen& help) {
    if (help.columns_object != 0 && help.columns_object != help.primary()) {
        outerr(ce_prefixes_not_consistent);
        return false;
    }
    if (dictionary_of_field(help.accepted.field) == field_rec::local_field)  // out of another routine's reach
        return refused("HELP-SCREEN cannot be used if ACCEPTed field is local",
                       name_of_field(help.accepted.field));
    // Without USING the accepted field is itself the one handed back, and must then belong to the
    // help object. For n with PRIMARY cust this is refused.
    if (help.returned.field == 0) help.returned = {help.accepted.field, help.accepted.object};
    if (!in_help_object(help, help.returned.field, help.returned.object)) return false;
    // The check above needs the prefix as the program wrote it. From here on the field is named as
    // the screen's own statements name it.
    help.returned.object = help.own_prefix();
    // The prefix of the columns has been checked above, so none is passed. The first field outside
    // the object ends the search, with one message.
    return std::ranges::all_of(help.columns,
                               [&](const column& shown) { return in_help_object(help, shown.field, 0); });
}

// PRIMARY has to be settled first, since check_fields looks the fields up in that object.
static bool is_complete(help_screen& help) {
    if (help.primary() == 0) return refused("No PRIMARY clause for HELP-SCREEN");
    if (help.columns.empty()) return refused("No SHOWING clause for HELP-SCREEN");
    return place_window(help) && check_fields(help);
}

// --- the screen's statements ---

// IF SCREEN-MODE = select  SET accepted = returned  EXIT  END-IF
static void emit_selection(const help_screen& help) {
    const code_link test = genop(op_if);
    // The condition is compiled into a chain of its own, both operands before the comparison. The
    // IF then gets that chain.
    startproc();
    push_function(fn_screen_mode, 0);
    push_mode(is_mode("~-select"));
    put_code(genop(op_compare), op_condition::flags, op_condition::equal);
    put_code(test, op_if_operands::condition, endproc());
    // When the accepted field itself is handed back, the record chosen already holds its value,
    // and EXIT is enough.
    if (help.returned.field != help.accepted.field || help.returned.object != help.accepted.object) {
        const code_link assignment = genop(op_set);
        put_code(assignment, op_set_operands::field, help.accepted.field);
        put_code(assignment, op_set_operands::object, help.accepted.object);
        startproc();
        push_input_field(help.returned);
        put_code(assignment, op_set_operands::value, endproc());
    }
    // The false target is the EXIT, the last operation of the block, whether or not a SET stands
    // before it.
    put_code(test, op_if_operands::false_target, genop(op_exit));
}

// Returns the columns that it takes.
static int emit_column(const help_screen& help, const column& shown, int at) {
    const int top = help.get(screen_rec::s_window);
    accept_in_progress accept = new_accept(genop(op_accept), {shown.field, help.own_prefix()});
    // The next column's ACCEPT is linked behind this one.
    compiling.procaccept = accept.operation;
    accept.length = accept_rec::size;
    accept.add_flags(accept_rec::in_detail);
    // The field goes into the first row of records, the same as s_base, and its title into the row
    // above.
    accept.put(accept_rec::row, top + 1);
    accept.put(accept_rec::column, at);
    accept.put(accept_rec::title, literal_text_chain(shown.title, text_display));
    accept.put(accept_rec::title_row, top);
    accept.put(accept_rec::title_column, at);
    complete_accept(accept, val_f == 0);
    // The wider of title and field decides, so neither runs into the next column.
    return std::max<int>(text_columns(shown.title), accept.get(accept_rec::width));
}

static void emit_detail(const help_screen& help) {
    const int left = help.get(screen_rec::s_window_left);
    startproc();
    // The test for a choice comes before the inputs, so in mode Select the screen is left before a
    // column is accepted.
    emit_selection(help);
    int at = left + 2;
    for (const column& shown : help.columns) at += emit_column(help, shown, at) + 1;
    put_code(help.screen, screen_rec::s_detail, endproc());
    // The position now lies behind the last column and its gap. In a window at column 70, code and
    // town start at 72 and 77 and leave 88, so the edge is 89, too wide for 80 columns. A narrow
    // list still gets an edge 12 to the right of the left one.
    const int right = std::max(at + 1, left + least_width);
    if (right > std::max(80, DISP_COLS)) err_msg("HELP-SCREEN is too wide");
    help.put(screen_rec::s_window_right, right);
}

// The record is saved before the list and restored when the user leaves without choosing.
static void emit_before_and_after(const help_screen& help) {
    const code_link box = getbss(box_rec::size);
    box_around_window(box);
    startproc();
    put_code(genop(op_box), op_box_operands::box, box);
    put_code(genop(op_save), op_object_operands::object, help.primary());
    put_code(help.screen, screen_rec::s_before, endproc());
    startproc();
    put_code(genop(op_restore), op_object_operands::object, help.primary());
    put_code(help.screen, screen_rec::s_after, endproc());
}

static void open_screen(const help_screen& help) {
    help.put(screen_rec::s_flags, screen_rec::screen);
    help.put(screen_rec::s_review, screen_rec::has_review | screen_rec::from_start | screen_rec::data_grid |
                                       screen_rec::referenced);
    // The first is the mode that emit_selection asks for, so both places must spell it alike.
    for (const char* mode : {"~-select", "find", "next-scr", "prev-scr", "next", "prev"}) add_mod_ml(mode);
}

void help_screen_clause(accept_in_progress& accept) {
    // The mark is shared with the clause for the help key, so ON HELP-KEY followed by HELP-SCREEN
    // is a conflict, just as two HELP-SCREENs are.
    conflict_if(std::exchange(accept.have_help_key, true));
    help_screen help{.accepted = {accept.get(accept_rec::field), accept.get(accept_rec::object),
                                  accept.get(accept_rec::subscript)},
                     .screen = getscreen("", true)};
    accept.put(accept_rec::help_screen, help.screen);
    const inner_routine inner(help.screen);
    open_screen(help);
    const bool read = read_clauses(help);
    // This is done for a screen with faulty clauses too, as long as its PRIMARY was understood.
    if (help.primary() != 0) {
        add_object_flags(help.primary(), object_rec::fields_complete);
        finish_conv_primary();
    }
    // Kept because check_fields fills in a field when USING is missing. The warning at the end is
    // meant for a field that the program named.
    const code_link used = help.returned.field;
    const reports_behind clause;
    if (!read || !is_complete(help)) return;
    // The detail goes first: it sets the window's right edge, and the box is drawn around the
    // window.
    emit_detail(help);
    emit_before_and_after(help);
    endscreen(true);
    if (used != 0 && std::ranges::count(help.columns, used, &column::field) == 0)
        warn_msg("USING field not being shown", name_of_field(used));
}
