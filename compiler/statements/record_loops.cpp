// EXTRACT and SELECT loops: statements for every record read, and for the first and last one of each group.
#include <algorithm>
#include <vector>

#include "compiler/clauses.h"
#include "compiler/definitions/fields.h"
#include "compiler/definitions/objects.h"
#include "compiler/expressions/expression_parts.h"
#include "compiler/select/selects.h"
#include "compiler/statements/key_clauses.h"
#include "compiler/statements/lock_levels.h"
#include "compiler/statements/statements.h"

// The statements of a section; its keyword is consumed.
static code_link section(word_id keyword, word_id loop_end) {
    // The statements go between startproc and endproc into a chain of their own, whose link the
    // caller stores in its group or loop record. It ends before the word that starts the next
    // section or closes the loop.
    startproc();
    gendeb(keyword);
    statements_until({loop_end, kw_before, kw_after, kw_detail, kw_end});
    // Whether the section left a way on must not carry over to what is compiled next.
    compiling.no_path = false;
    return endproc();
}

// --- SELECT ---

static code_link select_section(word_id keyword) {
    // The old value is put back rather than true, because a loop can stand inside a section of
    // another one.
    const bool outer = use_sel_fields;
    use_sel_fields = false;  // names in the statements are the program's fields again
    code_link chain = section(keyword, kw_end_select);
    use_sel_fields = outer;
    return chain;
}

// Reads the names behind BEFORE or AFTER, then the section. The group is linked into its list
// first, so groups keep the order in which they were written.
static void select_group(code_link operation, be24_at list, word_id keyword) {
    code_link group = getbss(sel_group_rec::size);
    append_record(code_at(operation, list), sel_group_rec::next, group);
    consume();
    while (!(getword() & endstat)) {
        if (wordid == kw_no_warnings) continue;
        if (wordid != w_name) {
            statement_fault(ce_field_name_expected);
            break;
        }
        const std::string name = word;
        // A name that gives no field is left out, and the names behind it are still read.
        if (code_link item = resolve_select_field(name, false))
            prepend_item(code_at(group, sel_group_rec::fields), item);
    }
    // The aggregates that the section's statements use become the group's own; a loop inside them has others.
    const code_link outer = aggr_context;
    aggr_context = 0;
    put_code(group, sel_group_rec::statements, select_section(keyword));
    // The section's statements fill aggr_context while they are compiled, so it is read after
    // select_section and before the outer one returns.
    put_code(group, sel_group_rec::aggregates, aggr_context);
    aggr_context = outer;
}

// How many operations so far may have put values into fields that they don't name.
static std::uint32_t filling_operations() {
    // The table file is included with OPERATION defined to add the count of an operation if its
    // row says that it fills. Callers compare two of these sums: a difference means that such an
    // operation was compiled in between.
    std::uint32_t count = 0;
#define OPERATION(number, name, length, fills) count += fills ? opcnt[number] : 0;
#include "lib/table/operations.inc"
#undef OPERATION
    return count;
}

// The value can come from the screen's primary object or from any source noted so far. That
// includes reads around the loop, the loop's own SELECT, and a GET within its sections.
static bool has_a_value(code_link field) {
    const code_link shown = get_code(compiling.scr, screen_rec::s_primary);
    if (shown != 0 && in_object(shown, field)) return true;
    return std::ranges::any_of(compiling.sources, [field](const record_source& source) {
        return source.object != 0 ? in_object(source.object, field)
                                  : was_field_selected(source.select, 0, field);
    });
}

// Such a field still has the value of another record.
static void warn_of_columns_left_out(code_link select, std::vector<field_mention> named) {
    while (!named.empty()) {
        const field_mention first = named.front();
        // Must come before the erase, which also removes the mention that assigns. An assignment
        // counts wherever it stands among the mentions, even behind the first use.
        const bool is_assigned = std::ranges::any_of(
            named, [&first](const field_mention& use) { return use.field == first.field && use.assigned; });
        std::erase_if(named, [&first](const field_mention& use) { return use.field == first.field; });
        if (is_assigned || !leaves_out(select, first.field) || has_a_value(first.field)) continue;
        const reports_at at_its_name(first.line);
        warn_msg("Not selected, so it has no value of the row", name_of_field(first.field));
    }
}

// Parses the SELECT, then its sections into the operation, and last compares the fields they
// mention with those selected. aggregate_ok and current_select are put back by hand at the end, so
// a return in between would leave them wrong for an outer loop.
void do_sel_loop() {
    conditional_code depth(1, 1);
    const code_link outer_select = current_select;
    const bool outer_aggregates = aggregate_ok;
    gendeb(kw_select);
    code_link operation = genop(op_select);
    const code_link select = parse_select(false, false, 0, 0);
    put_code(operation, op_select_operands::select, select);
    current_select = select;
    // Taken behind parse_select, so that just the operations of the sections make a difference.
    const std::uint32_t filling_before = filling_operations();
    std::vector<field_mention> named;
    // Mentions are collected from here on, which keeps the fields of the SELECT itself out of the
    // list.
    scoped_value noting(mentioned_fields, &named);
    const scoped_value sources_around(compiling.sources);
    compiling.sources.push_back({.select = select});

    bool any = false, detail = false;
    // The start of a unit ends the loop as well; otherwise a missing END-SELECT would draw the
    // rest of the program into it.
    while (getword() != kw_end_select && wordid != kw_end && !starts_unit()) {
        const word_id keyword = wordid;
        // Set anew for each section, so aggregates are accepted behind AFTER and refused in BEFORE
        // and DETAIL.
        aggregate_ok = keyword == kw_after;
        if (keyword == kw_before) {
            select_group(operation, op_select_operands::before, keyword);
        } else if (keyword == kw_after) {
            select_group(operation, op_select_operands::after, keyword);
        } else if (keyword == kw_detail) {
            // DETAIL has a single place in the operation, while BEFORE and AFTER append to lists
            // and may be repeated.
            conflict_if(detail);
            detail = true;
            consume();
            put_code(operation, op_select_operands::detail, select_section(keyword));
        } else {
            consume();  // a statement's keyword would come back for ever
            statement_fault(ce_statement_unknown);
            continue;
        }
        // Not reached for an unknown word, so a loop with nothing but such words is also reported
        // as having no sections.
        any = true;
        depth.end_branch();
    }
    close_block({kw_end_select, kw_end}, "END-SELECT missing");
    if (!any) err_msg("Missing BEFORE, AFTER or DETAIL sections");
    // After errors the mentions can't be relied on. If an operation in the sections may fill
    // fields without naming them, one left out of the SELECT could still have got its value there,
    // so nothing is warned of.
    if (errflg == 0 && filling_operations() == filling_before) warn_of_columns_left_out(select, named);
    gendeb(kw_end_select);
    aggregate_ok = outer_aggregates;
    current_select = outer_select;
}

// --- EXTRACT ---

static void extract_lock(code_link spec, code_link object) {
    // The lock is noted in the spec, on the object and in the lock level, where extract_clauses
    // had put the object down as not locked.
    put_code(spec, index_spec::flags, get_code(spec, index_spec::flags) | index_spec::lock);
    add_object_flags(object, object_rec::locks);
    if (!has_file_type(object, "IMS")) outerr(ce_operation_invalid_for_file_type);
    flag_lock(object, true);
}

namespace {

// Filled by the clauses and read again for each group and after the last section. An object of 0
// marks an EXTRACT whose object could not be read.
struct extract_state {
    code_link extract, spec, object;
    bool all = false;
    bool condition_is_sound = false;
    int condition_line = 0;
    std::vector<code_link> direct_fields = {};  // of SAME or DIFFERENT

    bool has_key() const { return get_code(spec, index_spec::values) != 0; }
};

}  // namespace

// One clause, whose keyword is the current word; false when there is no such clause.
static bool extract_clause(extract_state& state) {
    std::uint8_t* spec = code_at(state.spec);
    switch (wordid) {
        case kw_index: put_back(); [[fallthrough]];  // as if ON stood before it
        case kw_on: on_index(spec); return true;
        case kw_all:
            // ALL looks for key values and KEY looks for ALL, so the two conflict in either order.
            conflict_if(state.has_key());
            state.all = true;
            return true;
        case kw_key:
            conflict_if(state.all);
            keyis(spec);
            return true;
        // PREVIOUS and NEXT share one path, because get_direct works from the current word.
        case kw_previous:
            if (has_file_type(state.object, "ID")) warning(ce_clause_not_relational);
            [[fallthrough]];
        case kw_next: get_direct(spec, state.direct_fields); return true;
        case kw_lock: extract_lock(state.spec, state.object); return true;
        case kw_finish:
            // WHEN is optional behind FINISH. Any other word is the start of the condition and
            // goes back.
            if (getword() != kw_when) put_back();
            condition_clause(once(state.extract, extract_rec::finish));
            return true;
        case kw_when:
            // The condition is checked after the sections, when reading has moved far on. Its
            // result and its line are therefore kept now.
            state.condition_is_sound = condition_clause(once(state.extract, extract_rec::when)) == 0;
            state.condition_line = prev_lineno;
            return true;
        default: return false;
    }
}

// The order counts: flags are written before fin_index completes the spec, and look_up is added
// afterwards.
static void complete_spec(extract_state& state) {
    const reports_behind end;
    int flags = get_code(state.spec, index_spec::flags);
    if ((flags & (index_spec::same | index_spec::different)) && !state.has_key())
        warn_msg("No starting key given");
    // An EXTRACT that names no direction goes forwards.
    if (!(flags & (index_spec::next | index_spec::prev))) flags |= index_spec::next;
    put_code(state.spec, index_spec::flags, flags);
    fin_index(code_at(state.spec), state.direct_fields);
    // Read again from the spec, as the local flags don't have what fin_index may have changed.
    put_code(state.spec, index_spec::flags, get_code(state.spec, index_spec::flags) | index_spec::look_up);
    // SAME holds the loop to one key value, so its records count as found by key; other loops run
    // through the file.
    const bool same = flags & index_spec::same;
    if (same) note_key_values(state.object, get_code(state.spec, index_spec::values));
    warn_of_hidden_fields(state.object, same ? record_use::found_by_key : record_use::other);
}

// Everything between EXTRACT and its sections; false when the statement has no object.
static bool extract_clauses(extract_state& state) {
    // The spec is made and linked before the object is read, so the record has one even after an
    // error. doextract goes on to the sections in any case and tells a failure by the object of 0.
    state.spec = getbss(index_spec::size);
    put_code(state.extract, extract_rec::spec, state.spec);
    init_index(code_at(state.spec));
    if (getword() != w_name) {
        statement_fault(ce_object_name_expected);
        return false;
    }
    state.object = getobject(word);
    if (state.object == 0) return false;
    put_code(state.spec, index_spec::object, state.object);
    flag_lock(state.object, false);
    while (!(getword() & endstat)) {
        if (extract_clause(state)) continue;
        // The clauses behind an unknown one aren't read, but the spec is still completed from
        // those before it.
        statement_fault(ce_clause_invalid);
        break;
    }
    complete_spec(state);
    return true;
}

namespace {

// The name is kept as the program wrote it, for the warning.
struct group_field {
    code_link field;
    std::string name;
};

}  // namespace

// Groups of records follow each other only when their fields lead the key that the records are read by.
static void check_leading_fields(code_link object, int index, std::vector<group_field> fields) {
    // Goes along the parts of the key and crosses off the named fields until a part was not named.
    // For a key of A, B, C the names B and A are both crossed off in any order; with A and C the
    // walk stops at B, and C is warned of.
    const code_link found = find_key(object, index);
    if (found == 0) return;
    const reports_behind end;
    for (const code_link part : code_list(get_code(found, key_rec::parts), key_part_rec::next)) {
        const code_link field = get_code(part, key_part_rec::field);
        // Erases a field named twice in one go, so a repeated name gives no warning.
        if (std::erase_if(fields, [&](const group_field& named) { return named.field == field; }) == 0) break;
    }
    for (const group_field& field : fields) warn_msg("Field is not a leading key field", field.name);
}

// The fields are checked against the index of the spec, so the clauses must be complete by now.
static void extract_group(const extract_state& state, be24_at list, word_id keyword) {
    code_link group = getbss(extract_group_rec::size);
    append_record(code_at(state.extract, list), extract_group_rec::next, group);
    consume();
    bool check = true;
    std::vector<group_field> fields;
    while (!(getword() & endstat)) {
        // One NO-WARNINGS anywhere among the names turns the check off for the whole group, also
        // for names before it.
        if (wordid == kw_no_warnings) {
            check = false;
            continue;
        }
        const std::string name = word;
        code_link object = 0;
        const code_link field = wordid == w_name ? get_fld(name, &object) : 0;
        if (field == 0) {
            statement_fault(ce_field_name_expected);
            break;
        }
        // Two ways to fail: the name was found through a different object, or the field is not
        // part of the extracted one. The field still joins the group, so reading goes on to the
        // next name.
        if ((object != 0 && object != state.object) || (state.object != 0 && !in_object(state.object, field)))
            err_msg("Field not contained in EXTRACTed object", name);
        prepend_item(code_at(group, extract_group_rec::fields), field);
        fields.push_back({field, name});
    }
    if (check && state.object != 0)
        check_leading_fields(state.object, get_code(state.spec, index_spec::index), std::move(fields));
    put_code(group, extract_group_rec::statements, section(keyword, kw_end_extract));
}

// Clauses fill the record, sections add their chains to it, and the WHEN condition is checked at
// the end against what the sections assign.
void doextract() {
    conditional_code depth(1, 1);
    extract_state state{.extract = getbss(extract_rec::size), .spec = 0, .object = 0};
    // Marks where this loop starts in the list of assignments, so that the check at the end gets
    // its own and none from before.
    const std::size_t assigned_before = compiling.assigned.size();
    gendeb(kw_extract);
    put_code(genop(op_extract), op_extract_operands::record, state.extract);
    extract_clauses(state);
    // The loop's object, and whatever its sections read, are taken off the list of sources again
    // when the loop is done.
    const scoped_value sources_around(compiling.sources);
    compiling.sources.push_back({.object = state.object});

    bool detail = false;
    while (getword() != kw_end_extract && wordid != kw_end && !starts_unit()) {
        const word_id keyword = wordid;
        if (keyword == kw_before) {
            extract_group(state, extract_rec::before, keyword);
        } else if (keyword == kw_after) {
            extract_group(state, extract_rec::after, keyword);
        } else {
            // Unlike in SELECT, a word that is neither BEFORE nor AFTER begins the detail section,
            // and a second one conflicts.
            conflict_if(detail);
            detail = true;
            // Without DETAIL the current word already belongs to the first statement and must stay
            // unread.
            if (keyword == kw_detail) consume();
            put_code(state.extract, extract_rec::detail, section(kw_detail, kw_end_extract));
        }
        depth.end_branch();
    }
    // Only behind the sections is it known which fields they assign. A condition with an error is
    // not looked at again.
    if (state.condition_is_sound) {
        const reports_at condition(state.condition_line);
        check_record_condition(get_code(state.extract, extract_rec::when), state.object,
                               std::span(compiling.assigned).subspan(assigned_before));
    }
    close_block({kw_end_extract, kw_end}, "END-EXTRACT missing");
    gendeb(kw_end_extract);
}
