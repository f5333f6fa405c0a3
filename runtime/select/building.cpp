// Makes the state of a select from its compiled records: items, objects and lists before the planning, and
// the places in the row after it.
#include "display/display.h"
#include "lib/program_hooks.h"
#include "runtime/program/runtime_texts.h"
#include "runtime/select/engine.h"

using item_flag = sel_item_rec;

// Describes a field that isn't read from an object's record, hence the offset 0. A field that
// doesn't repeat may have 0 occurrences in the table and counts as one, so that its width doesn't
// become 0.
static object_field read_field(const table_view& table, std::uint32_t field) {
    return {.field = field,
            .name = table.text(table.get(field, field_rec::f_name)),
            .offset = 0,
            .size = table.get(field, field_rec::f_size),
            .occurs = std::max<std::uint16_t>(table.get(field, field_rec::f_occurs), 1),
            .desc = table.get(field, field_rec::f_desc),
            .type = table.get(field, field_rec::f_type)};
}

// Appends an item and returns its address. Objects, rings and order lists keep such addresses, so
// `items` must never move its elements. With an object, the field comes from the object's layout
// and its place follows from where the record stands in the row; before sel_alloc_rows that place
// is only provisional.
sel_item* sel_add_fs(sel_state* select, std::uint32_t field, sel_object* object) {
    sel_item& item = select->items.emplace_back();
    item.field = object ? field_in(*object->info, field) : read_field(table_of(*select), field);
    item.object = object;
    if (!object) return &item;
    item.place = object->record_place + item.field.offset;
    object->items.push_back(&item);
    return &item;
}

// Can change the select: where no item has the field but an object is read as a whole record, a
// new item is added for it. Such an item has no table record and isn't in `by_number`. Null means
// that the row can't supply the field.
sel_item* sel_item_for_field(sel_state* select, std::uint32_t field) {
    for (sel_item& item : select->items)
        if (item.field.field == field && !item.has(item_flag::host_field | item_flag::ring_duplicate))
            return &item;
    for (sel_object* const object : select->objects)
        if (object->whole_record && object->info->layout.find(field))
            return sel_add_fs(select, field, object);
    return nullptr;
}

sel_item* item_of_record(const sel_state& select, std::uint32_t record) {
    const std::size_t number = table_of(select).get(record, sel_item_rec::number);
    // The item's number is tried as an index first, and its record compared, as numbers with gaps
    // or another start would lead to a wrong item. In that case the search below finds it.
    if (number < select.by_number.size() && select.by_number[number]->record == record)
        return select.by_number[number];
    const auto found = std::ranges::find(select.by_number, record, &sel_item::record);
    return found == select.by_number.end() ? nullptr : *found;
}

// Works on the compiled records alone and so needs no built state. They are read from the table of
// `db_current`, which must therefore be the program that `select` belongs to.
bool in_select(std::uint32_t select, std::uint32_t field) {
    if (select == 0) return false;
    const table_view& table = *db_current->table;
    for (const auto item : table_list(table, table.get(select, select_rec::items), sel_item_rec::next))
        if ((table.get(item, sel_item_rec::flags) & item_flag::selected) &&
            table.get(item, sel_item_rec::field) == field)
            return true;
    for (const auto from : table_list(table, table.get(select, select_rec::from), sel_from_rec::next))
        if ((table.get(from, sel_from_rec::flags) & sel_from_rec::whole_record) &&
            db_current->object(table.get(from, sel_from_rec::object)).layout.find(field))
            return true;
    return false;
}

// --- the lists

static void build_objects(sel_state& select) {
    const table_view& table = table_of(select);
    for (const auto from :
         table_list(table, table.get(select.select, select_rec::from), sel_from_rec::next)) {
        // `objects` holds addresses of the elements of `from_list`, so these must stay where they
        // are. The planning can then work on the pointers while `written_position` still tells the
        // place in the statement, from 0.
        sel_object& object = select.from_list.emplace_back();
        object.info = &select.program->object(table.get(from, sel_from_rec::object));
        object.from = from;
        object.field_list = table.get(from, sel_from_rec::fields);
        object.whole_record = table.get(from, sel_from_rec::flags) & sel_from_rec::whole_record;
        object.written_position = static_cast<int>(select.objects.size());
        object.group = table.get(from, sel_from_rec::group);
        object.parent_group = table.get(from, sel_from_rec::parent_group);
        object.index = table.get(from, sel_from_rec::forced_index);
        select.objects.push_back(&object);
    }
    // What comes later can rely on at least one object.
    if (select.objects.empty()) throw bad_table_link(select.select);
}

static void build_item(sel_state& select, std::uint32_t record) {
    const table_view& table = table_of(select);
    const std::uint32_t flags = table.get(record, sel_item_rec::flags);
    const auto from =
        std::ranges::find(select.objects, table.get(record, sel_item_rec::from), &sel_object::from);
    // Host fields, computed items and items without a known object get no object: nothing of them
    // is copied from a record, and their field is described from the table instead.
    const bool is_read =
        from != select.objects.end() && !(flags & (item_flag::host_field | item_flag::computed));
    sel_item& item = *sel_add_fs(&select, table.get(record, sel_item_rec::field), is_read ? *from : nullptr);
    item.record = record;
    item.flags = flags;
    item.conditions = table.get(record, sel_item_rec::ranges);
    if (item.has(item_flag::host_field)) item.host_object = table.get(record, sel_item_rec::host_object);
    if (item.has(item_flag::computed)) {
        item.expression = table.get(record, sel_item_rec::expression);
        select.computed.push_back(&item);
    }
    // In the order of the chain for now; build_items sorts the list when it is complete.
    select.by_number.push_back(&item);
}

static void build_hosts_of_branches(sel_state& select) {
    const table_view& table = table_of(select);
    // The chain starts behind the select itself, whose own host fields are already among its
    // items. Only the host fields of the other branches are gathered here.
    for (const auto branch :
         table_list(table, table.get(select.select, select_rec::branch), select_rec::branch)) {
        for (const auto record :
             table_list(table, table.get(branch, select_rec::items), sel_item_rec::next)) {
            if (!(table.get(record, sel_item_rec::flags) & item_flag::host_field)) continue;
            sel_item& host = select.hosts_of_branches.emplace_back();
            host.record = record;
            host.flags = item_flag::host_field;
            host.field = read_field(table, table.get(record, sel_item_rec::field));
            host.host_object = table.get(record, sel_item_rec::host_object);
        }
    }
}

// For links that the table must be able to resolve: throws where item_of_record would return null.
static sel_item* needed_item(const sel_state& select, std::uint32_t record) {
    sel_item* const item = item_of_record(select, record);
    if (!item) throw bad_table_link(record);
    return item;
}

static void build_items(sel_state& select) {
    const table_view& table = table_of(select);
    for (const auto record :
         table_list(table, table.get(select.select, select_rec::items), sel_item_rec::next))
        build_item(select, record);
    std::ranges::sort(select.by_number, {},
                      [&](auto* item) { return table.get(item->record, sel_item_rec::number); });
    // Joining two rings exchanges the links of two members, which leaves rings whatever the table says.
    for (sel_item& item : select.items) {
        // This needs a loop of its own, since a partner can come later in the chain than the item
        // that names it. An item without a partner is paired with itself, which changes nothing.
        const std::uint32_t partner = table.get(item.record, sel_item_rec::ring);
        sel_item* const other = partner ? needed_item(select, partner) : &item;
        // With the rings A-B and C, exchanging the links of A and C gives A to C, C to B, B to A.
        // Within one ring the same exchange would split it, hence the test.
        if (!same_ring(item, *other)) std::swap(item.ring, other->ring);
    }
}

// Whether an expression takes a value from outside the select. It follows the nested chains of
// subscripts, arguments and choices, and stops at the first such field. An operation that gets a
// nested chain of its own needs a case here, or the fields in it go unnoticed.
static bool names_field_of_program(const sel_state& select, std::uint32_t chain) {
    const table_view& table = table_of(select);
    const auto any_in = [&](be24_at operand, std::uint32_t operation) {
        return names_field_of_program(select, table.get(operation, operand));
    };
    for (const auto operation : table_list(table, chain, op_record::next)) {
        switch (table.get(operation, op_record::code)) {
            case op_push_field:
                // A field of the select can still have a subscript that comes from the program, so
                // both are looked at.
                if (!in_select(select.select, table.get(operation, op_push_field_operands::field)) ||
                    any_in(op_push_field_operands::subscript, operation))
                    return true;
                break;
            case op_argument:
                if (any_in(op_argument_operands::chain, operation)) return true;
                break;
            case op_choose:
                if (any_in(op_choose_operands::when_true, operation) ||
                    any_in(op_choose_operands::when_false, operation) ||
                    any_in(op_choose_operands::condition, operation))
                    return true;
                break;
            default: break;
        }
    }
    return false;
}

static void build_aggregates(sel_state& select) {
    const table_view& table = table_of(select);
    select.aggregates.resize(table.get(select.select, select_rec::aggregate_count));
    const std::uint32_t first = table.get(select.select, select_rec::aggregates);
    for (const auto record : table_list(table, first, sel_aggr_rec::next)) {
        const std::size_t number = table.get(record, sel_aggr_rec::number);
        // The number is the index of the aggregate's slot. The slots are laid out by
        // `aggregate_count`, and a larger number would write behind them.
        if (number >= select.aggregates.size()) throw bad_table_link(record);
        sel_aggr& aggregate = select.aggregates[number];
        aggregate.record = record;
        aggregate.argument = table.get(record, sel_aggr_rec::argument);
        aggregate.of_group = table.get(record, sel_aggr_rec::chain) == sel_aggr_rec::in_select_list;
        // Looked up only for aggregates outside the select list; for the others it stays false.
        aggregate.of_program = !aggregate.of_group && names_field_of_program(select, aggregate.argument);
        aggregate.value.function = aggregate_of_word(table.get(record, sel_aggr_rec::function));
        // Without an argument there are no values to compare, so DISTINCT has no effect.
        aggregate.value.distinct = aggregate.argument != 0 && table.get(record, sel_aggr_rec::distinct) != 0;
        // Set before any value arrives, so that a minimum or maximum of no rows still comes out as
        // a number or as a text.
        aggregate.value.numeric = is_numeric(table.get(record, sel_aggr_rec::desc));
    }
}

// `list` is the link in the select's record at which the chain starts, so ORDER BY and GROUP BY
// share this walk. An entry whose item can't be found throws.
static std::vector<sel_item*> sel_order_list(const sel_state& select, be24_at list) {
    const table_view& table = table_of(select);
    std::vector<sel_item*> items;
    for (const auto entry : table_list(table, table.get(select.select, list), list_rec::next))
        items.push_back(needed_item(select, table.get(entry, list_rec::item)));
    return items;
}

// The user's columns take the place of the statement's order, behind its leading items that have one value.
static void take_sort_fields(sel_state& select, std::span<const sel_sort_field> sort_fields) {
    // The flags of the old order go from all items. sel_build sets `order_key` again when the new
    // order is final; `descending` is set below, for the user's columns.
    for (sel_item& item : select.items) item.flags &= ~(item_flag::order_key | item_flag::descending);
    const auto is_open = [](const sel_item* item) { return !item->has(item_flag::one_equality); };
    // Only the unbroken start is kept: from A, B, C, where A and C have one value, just A stays,
    // and a user's column D makes it A, D.
    select.order.erase(std::ranges::find_if(select.order, is_open), select.order.end());
    for (const sel_sort_field& wanted : sort_fields) {
        sel_item* const item = sel_item_for_field(&select, wanted.field);
        if (!item) {
            const std::string name(read_field(table_of(select), wanted.field).name);
            message("%s: %s", text_of(runtime_text::cannot_use_column), name.c_str());
            ackmsg();
            // The columns before this one stay in the order; this one and those after it are left
            // out.
            break;
        }
        if (!wanted.ascending) item->flags |= item_flag::descending;
        select.order.push_back(item);
    }
    select.user_sorted = true;
    // The order now depends on columns that the statement doesn't name.
    select.plan_can_be_kept = false;
}

// The rows of a group must come one after the other. As far as it can, this order is that of the result, too.
static std::vector<sel_item*> order_for_grouping(const sel_state& select) {
    std::vector<sel_item*> order;
    const auto take = [&](sel_item* item) {
        // An item is taken once, at its first place. One that uses an aggregate has no value until
        // its group is complete, so rows can't be read in its order.
        if (std::ranges::count(order, item) == 0 && !item->has(item_flag::uses_aggregate))
            order.push_back(item);
    };
    // First the ordered items that are in the group, then the rest of the group, then the rest of
    // the order. GROUP BY a, b with ORDER BY b, c gives b, a, c: the groups stay together and
    // already come in the order of b.
    for (sel_item* const item : select.order)
        if (std::ranges::count(select.group, item) > 0) take(item);
    std::ranges::for_each(select.group, take);
    std::ranges::for_each(select.order, take);
    return order;
}

// The steps depend on each other: items look up their objects, and the order lists look up items.
// The user's columns must be in place before `read_order` is derived, and `order_key` is set last,
// on whatever the order has become.
void sel_build(sel_state& select, std::span<const sel_sort_field> sort_fields) {
    const table_view& table = table_of(select);
    build_objects(select);
    build_items(select);
    build_aggregates(select);
    select.order = sel_order_list(select, select_rec::order_by);
    if (select.has(sel_union)) {
        // A union isn't grouped or read by rowid as a whole. Its conditions and groups aren't
        // taken over here either, so `where`, `having` and `group` keep their initial values.
        select.flags &= ~(sel_grouped | sel_rowid_mode);
        build_hosts_of_branches(select);
    } else {
        select.where = table.get(select.select, select_rec::where);
        select.having = table.get(select.select, select_rec::having);
        select.group = sel_order_list(select, select_rec::group_by);
        // HAVING without GROUP BY also groups, with an empty `group` list.
        if (!select.group.empty() || select.having != 0) select.flags |= sel_grouped;
    }
    // Before the user's columns are taken, so that they replace this order too.
    if (select.order.empty()) select.order = select.group;
    if (!sort_fields.empty()) take_sort_fields(select, sort_fields);
    select.read_order = select.has(sel_grouped) ? order_for_grouping(select) : select.order;
    for (sel_item* const item : select.order) item->flags |= item_flag::order_key;
}

// --- the row

static void plan_copies(sel_object& object) {
    if (object.whole_record) {
        object.copies = {{0, object.record_place, object.info->layout.record_size}};
        return;
    }
    for (const sel_item* const item : object.items) {
        sel_copy* const last = object.copies.empty() ? nullptr : &object.copies.back();
        // Neighbours in the record that are also neighbours in the row become one copy: 4 bytes
        // from 0 to 20 and 2 bytes from 4 to 24 make 6 bytes from 0 to 20. Only the last copy is
        // compared, so items that come in another order stay apart.
        if (last && last->from + last->length == item->field.offset && last->to + last->length == item->place)
            last->length += item->field.width();
        else
            object.copies.push_back({item->field.offset, item->place, item->field.width()});
    }
}

// A screen goes back to the records of its row, whatever its modes have read, and a loop to those that were
// sorted before the program has changed them. Other rows are made of many.
static std::size_t count_identified(const sel_state& select) {
    if (select.has(sel_rowid_mode)) return 1;
    const bool has_records = !select.has(sel_grouped | sel_union | sel_distinct);
    return has_records && select.has(sel_of_screen | sel_sort_required) ? select.objects.size() : 0;
}

// A screen finds out what others have changed since in the records of its sorted rows, and so goes on to
// those that are joined by now. For that the sort record also keeps the values that have joined them.
static bool sorts_whole_rows(const sel_state& select) {
    return select.has(sel_of_screen) && !select.has(sel_rowid_mode) && select.identified > 0;
}

// Lays out the row: rowids, whole records, then selected and ordering items, then the rest. It
// must run after the planning, because `sel_sort_required` decides whether rowids are kept.
void sel_alloc_rows(sel_state& select) {
    select.identified = count_identified(select);
    int length = static_cast<int>(select.identified) * rowid_length;
    for (sel_object* const object : select.objects) {
        if (!object->whole_record) continue;
        object->record_place = length;
        length += object->info->layout.record_size;
        // These items got their places when `record_place` wasn't known yet. Items that sel_add_fs
        // adds from now on get the right place at once.
        for (sel_item* const item : object->items) item->place = object->record_place + item->field.offset;
    }
    constexpr int in_sort_record = item_flag::selected | item_flag::order_key;
    for (const bool sorted : {true, false}) {
        for (sel_item& item : select.items) {
            // Host fields take no room in the row, and items of a whole record already lie within
            // it.
            if (item.has(item_flag::host_field) || (item.object && item.object->whole_record)) continue;
            if (item.has(in_sort_record) != sorted) continue;
            item.place = length;
            length += item.field.width();
        }
        // The sort record is the front part of the row: with 16 bytes of rowids, 20 of sorted
        // items and 30 of others it has 36 bytes. Grouping comes after the sort and can need the
        // other items as well, so there the second pass extends it to 66.
        if (sorted || select.has(sel_grouped)) select.sort_length = std::max(length, 1);
    }
    // Also covers the fields that are neither selected nor ordered by, such as those used only for
    // joining.
    if (sorts_whole_rows(select)) select.sort_length = std::max(length, 1);
    // Only now does every item have its final place.
    for (sel_object* const object : select.objects) plan_copies(*object);
    // At least one byte, as a select that only counts may need no field at all.
    select.joined_row.resize(std::max(length, 1));
    if (select.has(sel_grouped)) select.group_row = select.joined_row;
    // Taken after the resize, which can move the bytes. A later change of the size would leave
    // `row` pointing to the old ones.
    select.row = select.joined_row.data();
}
