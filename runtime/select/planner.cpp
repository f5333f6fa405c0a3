// Turns the cheapest order of a select's objects into what the join needs: for each object its limited key
// parts, the joins and conditions to test, and the outer group that it leads.
#include "lib/program_hooks.h"
#include "runtime/select/engine.h"
#include "runtime/select/plan_search.h"

using item_flag = sel_item_rec;

// Only files of fixed-length records say cheaply how many they have.
static std::vector<int> plan_row_counts(sel_state& select) {
    // In `object_cost` 999 records weigh 99 with a unique index (999 / 10) and 500 without one
    // (the ceiling), before the position is added.
    constexpr int assumed = 999;
    // One object has only one order, so no status call is spent on it and `plan_can_be_kept` stays
    // as it was.
    if (select.objects.size() == 1) return {0};
    std::vector<int> counts;
    for (sel_object* const object : select.objects) {
        io_answer status;
        const bool asked = object->info->layout.file_type == 'S';
        const bool known =
            asked && get_file_status(*object->info, status, 0) == 0 && status.file.records >= 0;
        // One count for each object, in the order of `select.objects`. The search looks them up by
        // `written_position`, so this must run before `sel_plan` rearranges the objects.
        counts.push_back(known ? status.file.records : assumed);
        // Cleared even where the call failed: the plan depends on an answer that may be another
        // next time.
        if (asked) select.plan_can_be_kept = false;
    }
    return counts;
}

// The item must equal all members of its ring in the first object that has any: two of one object are not
// compared with each other anywhere else.
static void find_joins(const sel_state& select, sel_object& object, sel_item& item) {
    // Walks the ring once around from the item. The first match becomes its source, and each match
    // a join to test. With B.x in a ring with A.x and A.y, and A read first, B.x gets one source
    // and two joins.
    const auto join_to = [&](auto is_source) {
        for (sel_item* member = item.ring; member != &item; member = member->ring) {
            if (!is_source(*member)) continue;
            if (!item.source) item.source = member;
            object.joins.push_back({&item, member});
        }
    };
    // `select.objects` is in the plan's order by now, so this stops at the object itself: what is
    // read later has no value yet.
    for (const sel_object* const earlier : select.objects) {
        if (earlier == &object || item.source) break;
        join_to([&](const sel_item& member) { return member.object == earlier; });
    }
    // Outer references count only where no earlier object has a member of the ring.
    if (!item.source && select.has(sel_outer_references))
        join_to([](const sel_item& member) { return member.has(item_flag::outer_reference); });
}

// `key_items` takes the leading key parts that have items, and the first without one ends it. Of
// these, only the unbroken run that is joined or has conditions is numbered as limits. With key
// (a, b, c), a joined, b free and c with a range, all three are key items, but only a is limited:
// `limited_parts` is 1. Needs the sources that `find_joins` sets.
static void build_key_chain(sel_state& select, sel_object& object, const object_key& key) {
    for (const object_key_part& part : key.parts) {
        sel_item* item = obj_item_for_field(object, part.field);
        if (!item && object.whole_record) item = sel_add_fs(&select, part.field, &object);
        if (!item) break;
        object.key_items.push_back(item);
    }
    for (sel_item* const item : object.key_items) {
        // A cursor takes limits for a part only if those before it have some, so the first gap
        // ends them. So does an item that has its number already, as when a key names a field
        // twice.
        if ((!item->source && item->conditions == 0) || item->limited_part >= 0) break;
        item->limited_part = object.limited_parts++;
    }
}

// A joined key item behind a gap doesn't count, as it doesn't limit the reading.
static bool is_joined_by_key(const sel_object& object) {
    const auto limited = std::span(object.key_items).first(static_cast<std::size_t>(object.limited_parts));
    return std::ranges::any_of(limited, &sel_item::source);
}

static void find_values(const sel_state& select, sel_object& object) {
    const table_view& table = table_of(select);
    const std::span earlier(select.objects.begin(), std::ranges::find(select.objects, &object));
    // Tells where a pushed column's value comes from, seen from this object. Anything but a plain
    // column without subscript gives an empty answer. An item of no object counts as known, like
    // those of earlier objects.
    const auto field_of = [&](std::uint32_t operation) -> tested_field {
        if (table.get(operation, op_record::code) != op_push_column ||
            table.get(operation, op_column_operands::subscript) != 0)
            return {};
        const sel_item* const item = item_of_record(select, table.get(operation, op_column_operands::item));
        if (!item || item->has(item_flag::computed)) return {};
        const bool is_known = !item->object || std::ranges::count(earlier, item->object) > 0;
        return {is_known                  ? value_origin::known
                : item->object == &object ? value_origin::own
                                          : value_origin::elsewhere,
                item->field.desc};
    };
    object.value_joins = find_value_joins(table, select.where, field_of);
}

static void find_calculated_joins(sel_state& select) {
    const table_view& table = table_of(select);
    // The type is written out because the lambda calls itself for computed items, which name the
    // objects of their expression.
    const object_finder objects_of = [&](std::uint32_t operation) -> named_objects {
        if (table.get(operation, op_record::code) != op_push_column) return {};
        const sel_item* const item = item_of_record(select, table.get(operation, op_column_operands::item));
        if (!item) return {};
        if (item->has(item_flag::computed))
            return {objects_in(table, {item->expression, 0}, objects_of), false};
        // The bit is the position in `select.objects` at the time of the call: the written one
        // before the search, the plan's after it. For an item without an object the position is
        // the end, and isn't used.
        const auto at = std::ranges::find(select.objects, item->object) - select.objects.begin();
        const std::uint32_t object = item->object ? 1u << at : 0;
        return {object, table.get(operation, op_column_operands::subscript) == 0};
    };
    select.calculated_joins = find_calculated_joins(table, select.where, objects_of);
}

// WHERE tests every row again, so the last object needs no filters, unless they spare computed columns a row
// that they are not meant for.
static void choose_filters(sel_state& select, sel_object& object) {
    const auto is_per_row = [](const sel_item* item) { return !item->has(item_flag::uses_aggregate); };
    const bool computes = std::ranges::any_of(select.computed, is_per_row);
    // Say A is read before B, and no computed column is per row. A condition on A's limited key
    // part goes to `ranged` only, one on another field of A to both lists, and one on a field of B
    // outside its key to neither. With such a column all three go to both. Items with a source are
    // left to the joins.
    for (sel_item* const item : object.items) {
        if (item->conditions == 0 || item->source) continue;
        const bool in_key = item->limited_part >= 0;
        const bool filters = computes || (!in_key && &object != select.objects.back());
        if (filters) object.filters.push_back(item);
        if (filters || in_key) select.ranged.push_back(item);
    }
}

static void mark_group_leaders(const sel_state& select) {
    sel_object* leader = nullptr;
    for (sel_object* const object : select.objects) {
        if (object->group <= 1) continue;
        // Works because the search keeps a group in one piece. Groups 1, 2, 2, 3 give the second
        // object a size of 2 and the fourth a size of 1.
        if (!leader || leader->group != object->group) leader = object;
        ++leader->group_size;
    }
}

// A screen is positioned by the fields of its order; without one of its own, that of the index will do.
static void take_order_from_key(sel_state& select, const object_key* key) {
    const sel_object& object = first_object(select);
    for (sel_item* const item : object.key_items) {
        // A later key part sorts only within equal values of those before it, so the order can't
        // leave one out.
        if (!object.whole_record && !item->has(item_flag::selected | item_flag::one_equality)) break;
        item->flags |= item_flag::order_key;
        // `order` is empty at the start and grows with the key items, so its size is the number of
        // the current part. Without a key there are no key items, and `key` isn't touched.
        if (key->parts[select.order.size()].descending) item->flags |= item_flag::descending;
        select.order.push_back(item);
    }
    select.read_order = select.order;
}

static void plan_distinct(sel_state& select) {
    const sel_object& object = first_object(select);
    if (select.objects.size() > 1 || object.whole_record || !select.computed.empty()) return;
    if (select.has(sel_grouped) || !select.read_order_delivered) return;
    const auto is_kept = [](const sel_item* item) {
        return item->has(item_flag::selected | item_flag::order_key);
    };
    const auto is_leading = [](const sel_item* item) {
        return is_result_column(*item) && item->field.occurs == 1;
    };
    // Kept items must all be leading key parts. With key (a, b, c), if a and b are leading and
    // just these are kept, 2 equals 2 and `distinct_parts` is 2. If c is kept but isn't a result
    // column, 3 stands against 2 and the index can't do it.
    const auto leading = std::ranges::find_if_not(object.key_items, is_leading) - object.key_items.begin();
    if (leading == 0 || leading != std::ranges::count_if(object.items, is_kept)) return;
    select.distinct_parts = static_cast<int>(leading);
    select.flags |= sel_index_distinct;
}

// Each record of the detail belongs to one row: it holds the unique key of the master, which is no other's.
static bool is_detail_of(const sel_object& master, const sel_object& detail) {
    const auto is_joined = [&](const object_key_part& part) {
        const sel_item* const item = obj_item_for_field(master, part.field);
        return item &&
               std::ranges::any_of(detail.items, [&](const sel_item* own) { return same_ring(*own, *item); });
    };
    // One unique key is enough, but each of its parts must be joined: a part of it could still fit
    // several masters.
    return std::ranges::any_of(usable_keys(master.info->layout), [&](const object_key& key) {
        return (key.flags & key_rec::unique) && std::ranges::all_of(key.parts, is_joined);
    });
}

// Its record leads to those of all others: to that of which it is a detail, and so on.
static bool leads_to_all(const sel_state& select, const sel_object& object) {
    // The list grows while it is walked, hence the index. With customers, orders and lines, each
    // joined by the unique key of the one before, lines reach orders and then customers, while
    // customers reach nobody.
    std::vector<const sel_object*> known = {&object};
    for (std::size_t i = 0; i < known.size(); ++i)
        for (const sel_object* const other : select.objects)
            if (std::ranges::count(known, other) == 0 && is_detail_of(*other, *known[i]))
                known.push_back(other);
    return known.size() == select.objects.size();
}

static void mark_shared(const sel_state& select) {
    const sel_object* before = nullptr;
    for (sel_object* const object : select.objects) {
        // Passed on to all objects behind. Read as customers, orders, lines, none is shared; read
        // as lines, orders, customers, the last two are, since many lines may lead to one order.
        object->is_shared =
            before && (before->is_shared || before->group > 1 || !is_detail_of(*before, *object));
        object->is_of_one_row = leads_to_all(select, *object);
        before = object;
    }
}

static void show_plan(const sel_state& select) {
    const auto full_name = [](const sel_item& item) {
        return (item.object ? item.object->info->layout.name : "") + "." + std::string(item.field.name);
    };
    sel_hooks.plan_line("Extraction order:");
    for (const sel_object* const object : select.objects) {
        sel_hooks.plan_line("  " + object->info->layout.name + " - index " + std::to_string(object->index));
        for (const sel_item* const item : std::span(object->key_items).first(object->limited_parts))
            sel_hooks.plan_line(item->source
                                    ? "    " + full_name(*item) + " joined to " + full_name(*item->source)
                                    : "    " + std::string(item->field.name) + " - range");
    }
}

// The steps depend on each other: the search needs the calculated joins and the written order, key
// chains need the sources, and filters need the limited parts.
void sel_plan(sel_state& select, select_hooks::plan_detail detail) {
    // Sets of objects have one bit for each, so this comes before they are built.
    if (select.objects.size() > most_select_objects) miscerror("Too many objects in FROM list");
    if (detail == select_hooks::all_plans) sel_hooks.plan_line("Object/Index combinations tried:");
    if (select.objects.size() > 1) find_calculated_joins(select);
    const read_plan plan = plan_orders(select, plan_row_counts(select), detail == select_hooks::all_plans);
    select.read_order_delivered = plan.delivers_order;
    // From here on, earlier, first and last mean the plan's order.
    std::ranges::transform(plan.steps, select.objects.begin(), &plan_step::object);
    for (const plan_step& step : plan.steps) {
        sel_object& object = *step.object;
        // If the rows are sorted afterwards anyway, the index is read forwards.
        object.backwards = step.backwards && plan.delivers_order;
        for (sel_item* const item : object.items) find_joins(select, object, *item);
        if (step.key) {
            object.index = step.key->number;
            build_key_chain(select, object, *step.key);
        }
        // The first object has none before it to take values from.
        if (&object != &first_object(select) && !is_joined_by_key(object)) {
            find_values(select, object);
            object.joined_without_key = !object.joins.empty() || !object.value_joins.empty();
        }
        choose_filters(select, object);
    }
    mark_group_leaders(select);
    mark_shared(select);
    const auto is_outer = [](const sel_object* object) { return object->group > 1; };
    // Their bits stood for written positions, so they are found anew for the plan's order, and
    // only outer groups need them now.
    select.calculated_joins.clear();
    if (std::ranges::any_of(select.objects, is_outer)) find_calculated_joins(select);
    if (select.has(sel_of_screen) && select.order.empty())
        take_order_from_key(select, plan.steps.front().key);
    // Comes after the order is taken from the key, which marks more items as kept.
    if (select.has(sel_distinct)) plan_distinct(select);
    if (detail != select_hooks::no_plan) show_plan(select);
}
