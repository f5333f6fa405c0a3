// A SELECT from its keyword to its end: the order of its clauses, FOR UPDATE, and the branches of a UNION.
#include <algorithm>

#include "compiler/definitions/objects.h"
#include "compiler/expressions/expressions.h"
#include "compiler/select/select_parts.h"
#include "lib/text.h"

// --- clauses ---

// In SQL a comma parts values: a minus behind it belongs to the next one.
static void select_condition(be24_at clause) {
    // Read by the scanner while the clause is compiled. The scope ends with the function, so the
    // clauses that follow get back whatever value held before.
    const scoped_value commas_are_words(gw_return_comma, select_rules->define_column != nullptr);
    condition_clause(once(current_select, clause));
}

// read_select switches aggregates off once the select list is read, so HAVING has to allow them
// again for its own condition. Both settings fall back on return; an ORDER BY behind it is read
// under the old rules.
static void having_clause() {
    const scoped_value totals(aggregate_ok, true);
    const scoped_value nothing_else(columns.only_aggregates, true);
    select_condition(select_rec::having);
}

// Leaves the word behind them current.
static void parse_clauses(select_draft& draft) {
    // The clauses are taken in whatever order they come. The first word that opens none of them
    // ends the loop while it is still the current word, which for_update_clause then looks at.
    for (;;) {
        switch (getword()) {
            case kw_where: select_condition(select_rec::where); break;
            case kw_group: parse_group_by(draft); break;
            case kw_having: having_clause(); break;
            case kw_order: parse_order_by(draft); break;
            default: return;
        }
    }
}

// --- FOR UPDATE ---

static bool has_groups(code_link select) {
    return get_code(select, select_rec::group_by) != 0 || get_code(select, select_rec::having) != 0 ||
           get_code(select, select_rec::aggregates) != 0;
}

static bool lacks_rowids(code_link object) {
    return get_code(object, object_rec::o_flags) & object_rec::no_rowid;
}

// Asked before a SELECT is locked without the source saying so. It rules out several objects,
// DISTINCT, groups and missing rowids, which read_for_update would answer with errors about a
// clause that nobody wrote. The count comes first, so the head of the FROM list is the sole entry
// when its flags are read.
static bool reads_whole_records(code_link select) {
    const code_link entry = get_code(select, select_rec::from);
    return get_code(select, select_rec::object_count) == 1 && entry_has(entry, sel_from_rec::whole_record) &&
           !select_has(select, select_rec::distinct) && !has_groups(select) &&
           !lacks_rowids(object_of(entry));
}

static void read_for_update() {
    // Set before the checks, so a refused clause leaves its mark too: parse_select then doesn't
    // lock a second time, and parse_union still sees that a branch asked for locks.
    add_bits(current_select, select_rec::flags, select_rec::for_update);
    const code_link entry = get_code(current_select, select_rec::from), object = object_of(entry);
    if (get_code(current_select, select_rec::object_count) > 1) {
        outerr_ex(ce_for_update_single_object, {});
    } else if (has_groups(current_select)) {
        outerr_ex(ce_for_update_with_aggregates, {});
    } else if (select_has(current_select, select_rec::distinct)) {
        outerr_ex(ce_for_update_with_distinct, {});
    } else {
        // Unlike the errors above, this one doesn't keep the object from being flagged and noted
        // as read with locks.
        if (!has_file_type(object, "IM") || lacks_rowids(object))
            outerr_ex(ce_operation_invalid_for_file_type, entry_name(entry));
        add_object_flags(object, object_rec::inserts);
        if (select_rules->note_read) select_rules->note_read(object, true);
    }
}

// From the current word on.
static void for_update_clause() {
    // FOR UPDATE arrives either as one word or as FOR with UPDATE behind it. Any other word goes
    // back to the scanner, because parse_select still has to find ")" or UNION there.
    if (wordid != kw_for && wordid != kw_for_update) return put_back();
    if (wordid == kw_for) {
        consume();
        if (getword() != kw_update) {
            statement_fault(ce_syntax);
            return;
        }
        consume();
    }
    read_for_update();
}

// --- one SELECT ---

// Everything up to FOR UPDATE; false when not even the FROM list is whole.
static bool read_select(select_draft& draft) {
    const scoped_value names_are_columns(use_sel_fields, true);
    const scoped_value totals(aggregate_ok, true);
    const scoped_value of_the_select(aggr_context, -1);
    // An error in the select list alone doesn't end the reading, as FROM may still follow. Only if
    // the statement's end is next as well has the rest been skipped.
    const int errors_before = error_cnt;
    parse_select_list(draft);
    if (error_cnt != errors_before && (peek_word() & endstat)) return false;  // skipped, FROM and all
    // A plain assignment, so that WHERE refuses aggregates; `totals` still restores the value of
    // the surrounding code on each return.
    aggregate_ok = false;
    if (!parse_from(draft)) return false;
    parse_clauses(draft);
    for_update_clause();
    return true;
}

static void complete_select(const select_draft& draft) {
    check_from_objects(draft, true);
    apply_join_conditions(draft);
    resolve_column_numbers(draft);
    analyse_where();
    list_object_fields();
    check_hidden_columns();
    warn_of_hidden_columns();
    // After errors the remaining advice about joins and order is left out.
    if (errflg != 0) return;
    warn_of_unjoined_objects();
    compare_order_lists();
}

// --- UNION ---

// The caller holds the link of the first SELECT, so its record becomes the head and a copy the first branch.
static code_link split_off_head(code_link head) {
    // The copy is taken before anything is cleared, so the branch keeps the clauses and aggregates
    // that the head loses. Owner and next stay with the head alone, which remains the record in
    // the program's list of SELECTs. The head also keeps its items, against which compare_columns
    // measures the later branches.
    const code_link branch = getbss(select_rec::size);
    std::copy_n(code_at(head), select_rec::size, code_at(branch));
    for (be24_at of_head : {select_rec::owner, select_rec::next}) put_code(branch, of_head, 0);
    for (be24_at of_branch : {select_rec::order_by, select_rec::group_by, select_rec::where,
                              select_rec::having, select_rec::aggregates})
        put_code(head, of_branch, 0);
    put_code(head, select_rec::aggregate_count, 0);
    put_code(head, select_rec::branch, branch);
    clear_bits(head, select_rec::flags, select_rec::has_aggregate);
    add_bits(head, select_rec::flags, select_rec::union_head | select_rec::distinct);
    return branch;
}

// Numbers convert into each other, but a date or a time is only ever itself.
static bool compatible(code_link first, code_link second) {
    if (holds_number(first) != holds_number(second)) return false;
    const column_type type = get_code(first, field_rec::f_type), other = get_code(second, field_rec::f_type);
    if (holds_number(first) && type != other && (is_moment(type) || is_moment(other))) return false;
    return get_code(first, field_rec::f_occurs) == get_code(second, field_rec::f_occurs);
}

static void compare_columns(code_link head, code_link branch) {
    const std::vector<code_link> wanted = result_columns(head), given = result_columns(branch);
    for (std::size_t i = 0; i < std::min(wanted.size(), given.size()); i++)
        if (!compatible(field_of(wanted[i]), field_of(given[i])))
            err_msg("Incompatible fields in UNION", column_name(given[i]));
    if (wanted.size() != given.size()) err_msg("Number of SELECTed fields must match in UNION");
}

// The current word is UNION; `head` is 0 at the statement's first.
static void parse_union(code_link head) {
    code_link branch = current_select;
    if (head == 0) {
        head = current_select;
        branch = split_off_head(head);
    }
    // A branch may have an order that is just its GROUP BY, or neither, where both links are 0.
    // Only an order list that differs from the grouping counts as an ORDER BY here.
    if (get_code(head, select_rec::order_by) != 0 ||
        get_code(branch, select_rec::order_by) != get_code(branch, select_rec::group_by))
        err_msg("ORDER BY only valid for final SELECT in UNION");
    put_code(head, select_rec::order_by, 0);
    // DISTINCT is set once, when the head is split off, and a single ALL removes it for the whole
    // chain: in "a UNION ALL b UNION c" the second UNION doesn't bring it back.
    if (skip_word(kw_all)) clear_bits(head, select_rec::flags, select_rec::distinct);
    const bool in_parentheses = skip_word(kw_left_paren);
    if (getword() != kw_select) {
        err_msg("SELECT expected after UNION", word);
        nextstat();
        return;
    }
    const int line = lineno;
    // The call reads any further UNION itself, so the chain is built by recursion and each later
    // branch is compared with the head on the way back.
    const code_link next = parse_select(false, in_parentheses, head, 0);
    put_code(branch, select_rec::branch, next);
    const reports_at at_the_branch(line);
    if (select_has(branch, select_rec::for_update) || select_has(next, select_rec::for_update))
        outerr_ex(ce_for_update_in_union, {});
    compare_columns(head, next);
}

// With an owner the record goes to the front of the program's list, newest first; without one it
// is reachable only through the link returned.
code_link new_select(code_link owner) {
    const code_link select = getbss(select_rec::size);
    put_code(select, select_rec::flags, select_rec::compiling);
    if (owner == 0) return select;
    put_code(select, select_rec::owner, owner);
    prepend_record(code_at(0, op_header::h_selects), select_rec::next, select);
    return select;
}

code_link parse_select(bool implicit_update, bool in_parentheses, code_link union_head, code_link owner) {
    const int line = lineno;
    trace_select(text_format("SELECT at line %d", line));
    consume();
    const scoped_value this_select(current_select, new_select(owner));
    const scoped_value expected(named_in_routine, read_names_ahead());
    select_draft draft{.union_head = union_head};
    const bool whole = read_select(draft);
    // The ")" may close this SELECT before a UNION, as in "(SELECT ...) UNION", or close the whole
    // union. Taken here, it is not demanded again at the end.
    if (in_parentheses && skip_word(kw_right_paren)) in_parentheses = false;
    const bool continued = skip_word(kw_union);
    if (whole) {
        const reports_at at_the_keyword(line);
        if (implicit_update && !continued && !select_has(current_select, select_rec::for_update) &&
            reads_whole_records(current_select))
            read_for_update();
        complete_select(draft);
    }
    // Must come before parse_union, which may copy this record into a branch; the copy would keep
    // the flag.
    clear_bits(current_select, select_rec::flags, select_rec::compiling);
    if (continued) parse_union(union_head);
    if (in_parentheses && getword() != kw_right_paren) statement_fault(ce_syntax);
    // Read before the scoped value gives the outer SELECT back, so it is still the record made
    // above, which is the head if a UNION followed.
    return current_select;
}
