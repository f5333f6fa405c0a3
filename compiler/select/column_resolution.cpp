// When a SELECT is read to its end: which object each column comes from, and the columns of objects that are
// selected whole.
#include "compiler/definitions/fields.h"
#include "compiler/definitions/objects.h"
#include "compiler/select/select_parts.h"

static std::vector<code_link> fields_of(code_link entry) {
    std::vector<code_link> fields;
    for (code_link link : code_list(get_code(object_of(entry), object_rec::o_fldobj), fldobj_rec::fo_fldobj))
        for (code_link column : select_rules->columns_of(get_code(link, fldobj_rec::fo_field)))
            fields.push_back(column);
    return fields;
}

static std::vector<code_link> holders_of(code_link item, bool no_joins) {
    std::vector<code_link> entries = entries_of(current_select);
    std::erase_if(entries, [&](code_link entry) {
        return keeps_fields_apart(entry) != no_joins ||
               !select_rules->holds(object_of(entry), field_of(item));
    });
    return entries;
}

// Ordinary objects that share a field are joined by it.
static void give_to_all(code_link item, const std::vector<code_link>& holders) {
    put_code(item, sel_item_rec::from, holders.front());
    for (std::size_t i = 1; i < holders.size(); i++) {
        const code_link duplicate = new_item(holders[i], field_of(item));
        put_code(duplicate, sel_item_rec::flags, sel_item_rec::column | sel_item_rec::ring_duplicate);
        join_rings(item, duplicate);
    }
}

// With and without its prefix a column may have two items; on one ring they have the same joins and ranges.
static void give_to_one(code_link item, code_link entry) {
    if (const code_link twin = find_stored_item(entry, field_of(item))) join_rings(item, twin);
    put_code(item, sel_item_rec::from, entry);
}

// A field of the program has no place in a row. Where it is selected or sorted on, a column that is computed
// from it stands in.
static void give_to_program(code_link item) {
    constexpr int in_the_row = sel_item_rec::selected | sel_item_rec::order_key | sel_item_rec::descending;
    const int uses = get_code(item, sel_item_rec::flags) & in_the_row;
    clear_bits(item, sel_item_rec::flags, in_the_row);
    add_bits(item, sel_item_rec::flags, sel_item_rec::host_field);
    if (uses == 0) return;
    if (is_array(field_of(item))) err_msg("Column not in any tables selected", column_name(item));
    const code_link stand_in = new_item(0, field_of(item));
    add_bits(stand_in, sel_item_rec::flags, uses | sel_item_rec::computed);
    startproc();
    push_column(item);
    put_code(stand_in, sel_item_rec::expression, endproc());
    remove_record(code_at(current_select, select_rec::items), sel_item_rec::next, stand_in);
    put_code(stand_in, sel_item_rec::next, get_code(item, sel_item_rec::next));
    put_code(item, sel_item_rec::next, stand_in);
    for (be24_at list : {select_rec::order_by, select_rec::group_by})
        for (code_link entry : code_list(get_code(current_select, list), list_rec::next))
            if (get_code(entry, list_rec::item) == item) put_code(entry, list_rec::item, stand_in);
}

// A record's field may be meant as a column, with its object forgotten in the FROM list.
static void warn_of_host_field(code_link item) {
    const code_link field = field_of(item);
    if (item_has(item, sel_item_rec::selected) || item_has(item, sel_item_rec::order_key))
        warn_msg("Column not in any tables selected", column_name(item));
    else if (dictionary_of_field(field) >= 0 || get_code(field, field_rec::f_join) != 0)
        warn_msg("Host fields should have a colon (:) prefix", column_name(item));
}

static void resolve(code_link item, bool warn_of_host_fields) {
    const reports_at at_its_name(line_of(item));
    std::vector<code_link> holders = holders_of(item, false);
    if (!holders.empty()) return give_to_all(item, holders);
    if (select_rules->host_fields) {
        if (warn_of_host_fields) warn_of_host_field(item);
        return give_to_program(item);
    }
    holders = holders_of(item, true);
    if (holders.size() != 1)
        err_msg(holders.empty() ? "Column not in any tables selected" : "Ambiguous column",
                column_name(item));
    if (!holders.empty()) give_to_one(item, holders.front());
}

// Selecting an ordinary object whole names each of its fields, without a prefix unless it has one already.
static void name_whole_object(code_link entry) {
    const reports_at at_its_name(line_of(entry));
    select_rules->load_fields(object_of(entry));
    if (keeps_fields_apart(entry)) return;
    for (code_link field : fields_of(entry))
        if (find_stored_item(entry, field) == 0) item_for_field(0, field);
}

// The item that stands in the result for a field of an object.
static code_link column_for(code_link entry, code_link field) {
    code_link found = 0;
    for (code_link item : items_of(current_select)) {
        if (field_of(item) != field || !is_stored(item) || item_has(item, sel_item_rec::ring_duplicate))
            continue;
        const bool shared = !keeps_fields_apart(entry) && !item_has(item, sel_item_rec::with_prefix);
        if ((entry_of(item) == entry || shared) && (found == 0 || item_has(item, sel_item_rec::selected)))
            found = item;
    }
    return found != 0 ? found : new_item(entry, field);
}

void check_from_objects(const select_draft& draft, bool warn_of_host_fields) {
    for (code_link entry : entries_of(current_select)) {
        const reports_at at_its_name(line_of(entry));
        if (!entry_has(entry, sel_from_rec::named))
            err_msg("Referenced object not in FROM list", entry_name(entry));
    }
    for (code_link entry : draft.whole_objects) name_whole_object(entry);
    for (code_link item : items_of(current_select))
        if (is_stored(item) && entry_of(item) == 0) resolve(item, warn_of_host_fields);
    for (code_link entry : draft.whole_objects) {
        for (code_link field : fields_of(entry)) {
            const code_link item = column_for(entry, field);
            if (!item_has(item, sel_item_rec::selected)) select_item(item);
        }
    }
}

void list_object_fields() {
    for (code_link item : items_of(current_select)) {
        const code_link entry = entry_of(item);
        if (entry == 0 || entry_has(entry, sel_from_rec::whole_record)) continue;
        const code_link use = getbss(field_use_rec::size);
        put_code(use, field_use_rec::field, field_of(item));
        put_code(use, field_use_rec::kind,
                 item_has(item, sel_item_rec::selected) ? field_use_rec::named : field_use_rec::looked_up);
        append_record(code_at(entry, sel_from_rec::fields), field_use_rec::next, use);
    }
}
