// The objects and columns that a SELECT names, as records of the current one, and its columns and aggregates
// as operands of expressions.
#include <algorithm>
#include <unordered_map>

#include "compiler/definitions/objects.h"
#include "compiler/expressions/expressions.h"
#include "compiler/select/select_parts.h"

code_link current_select;
// Negative while aggregates belong to the select list. From 0 up it is the head of a chain that
// put_aggr extends.
std::int32_t aggr_context = -1;
column_context columns;

// Some errors show only at the end of the statement, which may stand many lines below their cause.
static std::unordered_map<code_link, int> first_lines;

// The map isn't emptied, but new_item and entry_for_object write the line for each record they
// make, so a link that is used again has its current line. An unknown record gives 0.
int line_of(code_link record) {
    return first_lines[record];
}

void trace_select(const std::string& line) {
    if (!select_rules->traces || !select_rules->traces()) return;
    write_err(line);
    move_err();
}

// Puts together a name whose parts may come as separate words: "a" ".b", "a" "." "b" and "a." "b"
// all give a.b, and "a." "*" gives a.*. Other words are only peeked at and left for the caller.
std::string get_qualified_name(std::string_view first_word) {
    std::string name(first_word);
    if (name.starts_with(':')) return name;
    // A string that consists of a point is no separator, hence the test for w_string.
    if (name.find('.') == name.npos &&
        (peek_word() == w_name ? word.starts_with('.') : word == "." && wordid != w_string)) {
        getword();
        name += word;
    }
    if (name.ends_with('.') && (peek_word() == w_name || wordid == kw_star)) {
        getword();
        name += word;
    }
    return name;
}

// --- objects ---

code_link entry_for_object(code_link object) {
    // An object has one entry however often it is named. One made for a prefix in the select list
    // lacks the named flag until place_entry reaches it.
    for (code_link entry : entries_of(current_select))
        if (object_of(entry) == object) return entry;
    const code_link entry = getbss(sel_from_rec::size);
    put_code(entry, sel_from_rec::object, object);
    append_record(code_at(current_select, select_rec::from), sel_from_rec::next, entry);
    first_lines[entry] = lineno;
    return entry;
}

// Gives 0 for an unknown name and then makes no entry.
code_link add_object(std::string_view name) {
    const code_link object = select_rules->find_object(short_name(name));
    if (object == 0) return 0;
    if (select_rules->note_read) select_rules->note_read(object, false);
    return entry_for_object(object);
}

// --- items ---

code_link new_item(code_link from, code_link field) {
    const code_link item = getbss(sel_item_rec::size);
    put_code(item, sel_item_rec::number, take_number(select_rec::item_count, current_select));
    put_code(item, sel_item_rec::field, field);
    put_code(item, sel_item_rec::from, from);
    // A ring of one, the item being its own successor: is_join and join_rings follow this link
    // without a test for 0.
    put_code(item, sel_item_rec::ring, item);
    // Records how the column was written. When resolve fills in the entry later it leaves this
    // flag alone, so column_for can still tell that there was no prefix.
    put_code(item, sel_item_rec::flags, sel_item_rec::column | (from != 0 ? sel_item_rec::with_prefix : 0));
    append_record(code_at(current_select, select_rec::items), sel_item_rec::next, item);
    first_lines[item] = lineno;
    return item;
}

// With `from` 0 it finds a column named without a prefix, as long as resolve hasn't given it an
// entry.
code_link find_stored_item(code_link from, code_link field) {
    for (code_link item : items_of(current_select))
        if (field_of(item) == field && entry_of(item) == from && is_stored(item)) return item;
    return 0;
}

static code_link host_item(code_link field, code_link object) {
    // The object is part of the match, so a field reached through two objects gets two items.
    for (code_link item : items_of(current_select))
        if (field_of(item) == field && is_host(item) && get_code(item, sel_item_rec::host_object) == object)
            return item;
    const code_link item = new_item(0, field);
    put_code(item, sel_item_rec::host_object, object);
    add_bits(item, sel_item_rec::flags, sel_item_rec::host_field);
    return item;
}

// Without a prefix a name joins the ordinary objects that hold the field, with one it tells them apart. A
// statement can't mean both.
static void check_prefixes(code_link from, code_link field) {
    for (code_link item : items_of(current_select)) {
        // Goes on only for a mix, where one of the two names has a prefix and the other hasn't.
        if (field_of(item) != field || !is_stored(item) || (entry_of(item) == 0) == (from == 0)) continue;
        // Such an object isn't joined by a shared field name, so both forms may stand side by
        // side.
        if (keeps_fields_apart(from != 0 ? from : entry_of(item))) continue;
        outerr_ex(ce_prefixes_all_or_none, column_name(item));
        return;
    }
}

code_link item_for_field(code_link from, code_link field) {
    if (const code_link known = find_stored_item(from, field)) return known;
    check_prefixes(from, field);
    return new_item(from, field);
}

code_link add_field(code_link from, std::string_view name) {
    const bool of_program = select_rules->host_fields && name.starts_with(':');
    // add_column turns away a name like a.:b before it gets here.
    if (of_program && from != 0) abort_msg("Internal error in add_field", name);
    code_link prefix = 0;
    const bool of_routine = from == 0 && !of_program && means_routine_field(name);
    code_link field = of_program || of_routine ? 0 : column_behind(from, name);
    // Asked when column_behind finds nothing, and at once for names with a colon or of a routine.
    // As a number of_program is 1 or 0, so :total is looked up as total and other names stay
    // whole.
    if (field == 0) field = select_rules->find_field(name.substr(of_program), &prefix);
    if (field == 0) return 0;
    if (of_program) return host_item(field, prefix);
    // A field that comes with a host object is acceptable only behind a colon, and that case has
    // returned above.
    if (prefix != 0) {
        err_msg("Invalid host field", name);
        return 0;
    }
    // The error doesn't end the look-up: an item is made all the same, and the caller can read on.
    if (from != 0) {
        if (!select_rules->holds(object_of(from), field)) err_msg("Column not in table", name);
    } else {
        // The name may mean a computed column, whose own item then serves in place of a new one.
        for (code_link item : items_of(current_select))
            if (field_of(item) == field && item_has(item, sel_item_rec::computed)) return item;
    }
    const code_link item = item_for_field(from, field);
    if (of_routine) named_in_routine.of_routine.push_back(item);
    return item;
}

code_link add_column(std::string_view name) {
    const reports_behind at_the_name;
    const std::size_t point = name.find('.');
    // A name with a colon goes on whole, so the point in :rec.f isn't taken for the end of an
    // object's name.
    if (point == name.npos || name.starts_with(':')) return add_field(0, name);
    const code_link from = add_object(name.substr(0, point));
    name.remove_prefix(point + 1);
    if (from != 0 && name.starts_with(':')) {
        err_msg("Invalid host field", name);
        return 0;
    }
    return from == 0 ? 0 : add_field(from, name);
}

// result_columns reads the list in its order, so the item moves to the end to become the last
// column. A second call would move it again, which is why check_from_objects tests the flag first.
void select_item(code_link item) {
    add_bits(item, sel_item_rec::flags, sel_item_rec::selected);
    std::uint8_t* const first = code_at(current_select, select_rec::items);
    remove_record(first, sel_item_rec::next, item);
    append_record(first, sel_item_rec::next, item);
}

std::vector<code_link> result_columns(code_link select) {
    std::vector<code_link> items = items_of(select);
    std::erase_if(items, [](code_link item) { return !item_has(item, sel_item_rec::selected); });
    return items;
}

// With object 0 a selection from any object counts. An object selected whole counts even where the
// item lacks the selected flag, but there must be some item for the field.
bool was_field_selected(code_link select, code_link object, code_link field) {
    return std::ranges::any_of(items_of(select), [&](code_link item) {
        if (field_of(item) != field) return false;
        const bool of_object = entry_of(item) != 0 && object_of(entry_of(item)) == object;
        if (of_object && entry_has(entry_of(item), sel_from_rec::whole_record)) return true;
        return item_has(item, sel_item_rec::selected) && (object == 0 || of_object);
    });
}

// True if an object of the select holds the field and the result lacks it, unless the select also
// uses the field as one of the program.
bool leaves_out(code_link select, code_link field) {
    const bool is_column = std::ranges::any_of(
        entries_of(select), [field](code_link entry) { return in_object(object_of(entry), field); });
    const bool is_host_field = std::ranges::any_of(items_of(select), [field](code_link item) {
        return field_of(item) == field && item_has(item, sel_item_rec::host_field);
    });
    return is_column && !is_host_field && !was_field_selected(select, 0, field);
}

// --- rings ---

bool is_join(code_link first, code_link second) {
    // Goes around once from `first` and relies on the ring being closed, as new_item and
    // join_rings keep it.
    code_link member = first;
    do {
        if (member == second) return true;
        member = get_code(member, sel_item_rec::ring);
    } while (member != first);
    return false;
}

bool join_rings(code_link first, code_link second) {
    // Exchanging the successors makes one ring of two, but would cut a ring apart if both items
    // were on it. With rings A-B and C-D, joining A and C gives A, D, C, B and back to A.
    if (is_join(first, second)) return false;
    const code_link behind_first = get_code(first, sel_item_rec::ring);
    put_code(first, sel_item_rec::ring, get_code(second, sel_item_rec::ring));
    put_code(second, sel_item_rec::ring, behind_first);
    return true;
}

// --- operands ---

code_link push_column(code_link item) {
    const code_link operation = genop(op_push_column);
    put_code(operation, op_column_operands::item, item);
    put_code(operation, op_column_operands::desc, get_code(field_of(item), field_rec::f_desc));
    return operation;
}

static void check_aggregate_rules(code_link item) {
    const reports_behind at_the_name;
    // A column computed from an aggregate follows an aggregate's rules: HAVING accepts it where it
    // refuses a plain column, and another aggregate can't contain it.
    const bool is_total = item_has(item, sel_item_rec::uses_aggregate);
    if (is_total) columns.aggr_used = true;  // what is computed from a total waits for the group's end, too
    if (in_aggregate) {
        add_bits(item, sel_item_rec::flags, sel_item_rec::in_aggregate);
        if (is_total) outerr_ex(ce_aggregates_nested, column_name(item));
    } else if (columns.only_aggregates) {
        if (!is_total) outerr_ex(ce_having_only_aggregates, column_name(item));
    } else if (is_total && !aggregate_ok) {
        outerr_ex(ce_aggregates_invalid, column_name(item));
    }
}

// The look-up has added the field's kind to `shape`.
int put_sel_field(std::string_view name) {
    // Returns 1 only if there is no such column. Misuse of an aggregate or an array is reported
    // but gives 0, as the operation exists by then.
    const code_link item = add_column(get_qualified_name(name));
    if (item == 0) {
        nextstat();
        return 1;
    }
    check_aggregate_rules(item);
    const code_link operation = push_column(item), field = field_of(item);
    // subscript is called for a plain field whatever word follows. An array without a bracket is
    // meant whole, and is noted in whole_array where array_ok permits it.
    if (!is_array(field) || next_is(kw_left_bracket)) {
        put_code(operation, op_column_operands::subscript, subscript(get_code(field, field_rec::f_occurs)));
    } else if (columns.array_ok) {
        columns.whole_array = field;
    } else {
        const reports_behind at_the_name;
        err_msg("Can't reference entire array here", column_name(item));
    }
    return 0;
}

code_link put_aggr(word_id function, bool distinct, code_link argument) {
    if (current_select == 0) {
        // An earlier error may be the reason why there is no select, so a second message is held
        // back.
        if (errflg == 0) err_msg("Internal error in put_aggr");
        return 0;
    }
    columns.aggr_used = true;
    const code_link aggregate = getbss(sel_aggr_rec::size);
    put_code(aggregate, sel_aggr_rec::number, take_number(select_rec::aggregate_count, current_select));
    put_code(aggregate, sel_aggr_rec::function, function);
    put_code(aggregate, sel_aggr_rec::argument, argument);
    put_code(aggregate, sel_aggr_rec::distinct, distinct);
    // Here shape must still describe the argument, so nothing may be read between the argument and
    // this call that changes it.
    put_code(aggregate, sel_aggr_rec::desc,
             shape.numeric() ? make_desc(fd_binary, shape.ints, shape.decs) : shape.size);
    prepend_record(code_at(current_select, select_rec::aggregates), sel_aggr_rec::next, aggregate);
    if (aggr_context < 0) {
        put_code(aggregate, sel_aggr_rec::chain, sel_aggr_rec::in_select_list);
        add_bits(current_select, select_rec::flags, select_rec::has_aggregate);
    } else {
        put_code(aggregate, sel_aggr_rec::chain, aggr_context);
        // The new aggregate becomes the head and points to the former one: starting from 0,
        // aggregates A and then B give the chain B, A, 0.
        aggr_context = static_cast<std::int32_t>(aggregate);
    }
    return aggregate;
}
