// ACCEPT: the field, the program's clauses, then those that the dictionary keeps for the field, and at last
// the defaults and checks that need all of them.
#include "compiler/clauses.h"
#include "compiler/definitions/fields.h"
#include "compiler/screens/accept/input_clauses.h"
#include "compiler/screens/display_clauses.h"
#include "compiler/screens/print_items.h"
#include "compiler/statements/statements.h"
#include "dbaccess/dictionary/dictionary.h"
#include "dbaccess/dictionary/dictionary_records.h"
#include "lib/values/value_format.h"

using rec = accept_rec;

// Compiles an ACCEPT into an op_accept operation and a record of variable length that belongs to
// it. doaccept reads the target, has new_accept fill in what the field itself tells, and reads the
// program's clauses. complete_accept then adds the dictionary's validations, has finish_accept
// apply defaults and checks, and stores the record. During the validations val_f holds their
// field, and the word reader takes its lines from validation_lines instead of the source.
code_link val_f;

// --- validations from the dictionary ---

static std::vector<std::string> validation_lines;  // those still to be compiled, the next one last

static next_line val_nextline(std::string& line) {
    if (validation_lines.empty()) return next_line::end;
    line = std::move(validation_lines.back());
    validation_lines.pop_back();
    return next_line::read;
}

// All lines are read at once, because compiling them reads other texts of the dictionary.
static bool read_validations(int dictionary, code_link field) {
    using doc = dict_documentation;
    constexpr std::size_t longest_line = 79;
    std::uint8_t* const record = dict.doc.data();
    const int id = get_code(field, field_rec::f_fldid);
    put(record, doc::doc_type, doc::validations);
    put(record, doc::doc_id, id);
    put(record, doc::doc_line_no, 1);
    validation_lines.clear();
    // The key set above asks for the first line; the same buffer then receives the lines found.
    // The loop ends at the first one of another type, field or dictionary.
    for (int found = get_doc(dictionary, 1);
         found == dictionary && get(record, doc::doc_type) == doc::validations &&
         get(record, doc::doc_id) == id;
         found = nxt_doc(dictionary))
        validation_lines.push_back(std::string(get(record, doc::doc_line).substr(0, longest_line)) + '\n');
    // val_nextline takes lines from the back: A, B, C are kept as C, B, A and come out as A, B, C.
    std::ranges::reverse(validation_lines);
    return !validation_lines.empty();
}

static void dictionary_validations(accept_in_progress& accept) {
    const code_link field = accept.get(rec::field);
    // The number is stored in 16 bits, and the cast makes 65535 a -1 again. A negative number
    // means that there is no dictionary to ask.
    const int dictionary = static_cast<std::int16_t>(get_code(field, field_rec::f_ldictno));
    if (dictionary < 0) return;
    if (val_f != 0) {
        err_msg("Dictionary validations cannot be nested");
        return;
    }
    if (!read_validations(dictionary, field)) return;
    val_f = field;
    // The reader's state must be saved before its line source, name and line number are replaced
    // below.
    gw_save();
    gw_nextline = val_nextline;
    gw_source = "[" + std::string(short_name(name_of_field(field))) + "]";
    lineno = 0;
    accept_clauses(accept);
    // Has to look at the last word of the validations before gw_restore returns to the program's.
    if (wordid != w_end) outerr(ce_clause_invalid);  // a statement has no place here
    gw_restore();
    val_f = 0;
}

// --- after the last clause ---

static int screen_review() {
    return get_code(compiling.scr, screen_rec::s_review);
}

// Runs after all clauses, so that the field's own flags fill in just what neither the program nor
// the validations have settled. A fill of 0 means that there was no FILL or JUSTIFY.
static void apply_field_flags(accept_in_progress& accept) {
    const int flags = get_code(accept.get(rec::field), field_rec::f_flags);
    if (!accept.has_flag(rec::upper_case | rec::lower_case)) {
        if (flags & field_rec::upper_case)
            accept.add_flags(rec::upper_case);
        else if (flags & field_rec::lower_case)
            accept.add_flags(rec::lower_case);
    }
    if (accept.get(rec::fill) == 0 && (flags & field_rec::right_justify)) {
        accept.put(rec::fill, ' ');
        accept.add_flags(rec::fill_left);
    }
}

static void check_place(accept_in_progress& accept) {
    constexpr std::uint32_t line_length = 134;
    const std::uint32_t column = accept.get(rec::column);
    if (accept.get(rec::row) != 0) {
        const bool in_grid = accept.has_flag(rec::in_detail) && (screen_review() & screen_rec::data_grid);
        // Column 100 with width 33 makes 133 and passes; width 34 gets the warning. A column given
        // as an expression can't be judged here.
        if (!in_grid && !is_chain(column) && column + accept.get(rec::width) >= line_length)
            warning(ce_line_overflow);
    } else if (accept.has_flag(rec::suppress)) {
        // A suppressed field may do without coordinates and gets row 1, column 1. For others they
        // are mandatory.
        accept.put(rec::row, 1);
        accept.put(rec::column, 1);
    } else {
        outerr(ce_coordinates_mandatory);
    }
}

static void settle_title(accept_in_progress& accept) {
    const code_link field = accept.get(rec::field);
    if (accept.get(rec::title) == 0 && !accept.no_title)
        if (const code_link title = dictionary_title(field, accept.get(rec::row)))
            accept.put(rec::title, title);
    // The field comes and goes with its WHEN, but its title would stay. In a routine with a review
    // or a data grid there is no warning.
    const bool vanishes = accept.get(rec::when) != 0 && !accept.has_flag(rec::show_value | rec::no_clear);
    const bool is_heading = screen_review() & (screen_rec::has_review | screen_rec::data_grid);
    if (vanishes && accept.get(rec::title) != 0 && !is_heading)
        warn_msg("TITLEs are not conditional", name_of_field(field));
}

static void finish_accept(accept_in_progress& accept) {
    apply_field_flags(accept);
    // Needs the final type, which a PICTURE in the program or in the validations may have changed.
    if (accept.blank_when_zero || accept.blank_decimals)
        accept.put(rec::mask, putstr(make_blank_pic(accept.get(rec::desc),
                                                    get_code(accept.get(rec::field), field_rec::f_type),
                                                    accept.blank_when_zero, accept.blank_decimals)));
    // Must come before settle_title, which passes on the row that may be set here.
    check_place(accept);
    finish_look_up(accept);
    // ON ERROR may stand before or after TIME-OUT, so this can't be checked until all clauses have
    // been read.
    if (accept.get(rec::time_out) != 0 && get_code(accept.operation, op_stored_operands::error_end) == 0)
        err_msg("TIMEOUT requires ON ERROR");
    settle_title(accept);
    get_fld_drill(accept.get(rec::field));
}

void complete_accept(accept_in_progress& accept, bool with_validations) {
    const reports_behind statement;
    accepts_in_progress.push_back(&accept);
    if (with_validations) dictionary_validations(accept);
    accepts_in_progress.pop_back();
    finish_accept(accept);
    // The record goes into the table when nothing changes it any more, cut to the length in use.
    put_code(accept.operation, op_stored_operands::record,
             putlit({accept.record.data(), static_cast<std::size_t>(accept.length)}));
    put_code(accept.operation, op_stored_operands::length, accept.length);
}

// --- the statement ---

accept_in_progress new_accept(code_link operation, const input_target& target) {
    const field_desc desc = get_code(target.field, field_rec::f_desc);
    accept_in_progress accept;
    accept.operation = operation;
    // Still the ACCEPT before this one, so doaccept must not set compiling.procaccept until this
    // function has returned.
    accept.put(rec::previous, compiling.procaccept);
    accept.put(rec::field, target.field);
    accept.put(rec::subscript, target.subscript);
    accept.put(rec::desc, desc);
    // The width that follows from the field's type; a PICTURE may replace it.
    accept.put(rec::width, dispsize(desc, get_code(target.field, field_rec::f_type)));
    if (target.object != 0) accept.put(rec::object, target.object);
    return accept;
}

static void note_context(accept_in_progress& accept) {
    const bool in_section = compiling.in_detail != other_section;
    // An ACCEPT inside an IF might not be reached, so it doesn't count for have_accept.
    if (compiling.in_if != 0)
        accept.add_flags(rec::conditional);
    else if (in_section)
        compiling.have_accept = true;
    if (in_section) accept.add_flags(rec::in_detail);
    // Overwrites all attributes, so it has to happen before the clauses add theirs.
    if (in_routine_kind(screen_rec::screen) && compiling.in_detail != detail_section)
        accept.put(rec::attributes, display_item_rec::dim);
}

void doaccept() {
    compiling.in_up_left_arrow = false;
    genop(op_no_operation);  // RE-ENTER goes on behind the operation before an input
    gendeb(kw_accept);
    const code_link operation = genop(op_accept);
    const bool after_confirm = get_code(compiling.scr, screen_rec::s_confirm) != 0;
    if (after_confirm) outerr(ce_after_confirm);
    const std::optional<input_target> target = read_input_target();
    // Without a target the operation stays in the code with no record; no clauses are read.
    if (!target) return;
    accept_in_progress accept = new_accept(operation, *target);
    // After the confirmation the ACCEPT is an error, though it is compiled to the end to find
    // further ones. It then doesn't become the current ACCEPT.
    if (!after_confirm) compiling.procaccept = operation;
    note_context(accept);
    // The list holds the address of a local variable, which must be taken off again before this
    // function returns.
    accepts_in_progress.push_back(&accept);
    accept_clauses(accept);
    accepts_in_progress.pop_back();
    complete_accept(accept);
}
