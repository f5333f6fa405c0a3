// An order costs the product of its objects' costs, so a beginning that is as dear as the best whole order is
// given up. Up to seven objects all other orders are tried. With more, the written order and from each first
// object the cheapest next one come first, and the search ends after a fixed amount of work.
#include "runtime/select/plan_search.h"

#include <cmath>
#include <cstdio>
#include <limits>

#include "runtime/select/engine.h"
#include "runtime/select/index_score.h"

constexpr std::size_t most_for_all_orders = 7;
constexpr long steps_for_more = 10'000;

using object_set = std::uint32_t;  // by written position

static object_set set_of(const sel_object& object) {
    return object_set{1} << object.written_position;
}

namespace {

// How many leading entries of the wanted order the indexes deliver, and whether more can follow.
struct order_state {
    int entries = 0;
    bool ended = false;
    order_state end() const { return {entries, true}; }
};

// The beginning of an order.
struct partial_plan {
    object_set placed = 0;
    order_state order;
    int joined = 0;
    double cost = 0;        // products outgrow every integer
    bool narrowed = false;  // the last object has conditions that its index doesn't serve
    bool reordered = false;
};

struct key_choice {
    const object_key* key = nullptr;
    index_score score{.points = -1};
    order_state order;
    bool backwards = false;
};

class plan_search {
  public:
    plan_search(const sel_state& of, std::span<const int> record_counts, bool list_orders);
    read_plan run();

  private:
    object_set must_precede(const sel_object& object) const;
    bool is_admissible(const sel_object& object, const partial_plan& plan) const;
    bool is_joined(const sel_item& item, object_set placed) const;
    part_use use_of(const sel_item* item, object_set placed) const;
    int order_entry(const sel_item& item) const;
    order_state plan_order_match(const sel_object& object, const object_key& key, order_state state,
                                 bool& backwards) const;
    key_choice choose_key(const sel_object& object, const partial_plan& plan);
    int object_cost(const sel_object& object, const key_choice& choice) const;
    bool is_narrowed(const sel_object& object, const object_key* key, object_set placed) const;
    bool is_looked_up(const sel_object& object, object_set placed) const;
    partial_plan append(sel_object& object, partial_plan plan);
    void list_order(const partial_plan& plan, bool sorts, bool is_best) const;
    void judge(partial_plan plan);
    void try_greedily(sel_object* first);
    void try_all(const partial_plan& plan);

    const sel_state& select;
    std::span<const int> records;
    bool list;
    std::vector<object_set> predecessors;
    std::vector<part_use> uses;
    std::vector<plan_step> steps;  // of the order being tried
    long steps_left = std::numeric_limits<long>::max();

    read_plan best;
    double best_cost = std::numeric_limits<double>::infinity();
    int best_joined = 0;
};

}  // namespace

plan_search::plan_search(const sel_state& of, std::span<const int> record_counts, bool list_orders)
    : select(of), records(record_counts), list(list_orders) {
    for (const sel_object* const object : select.objects) predecessors.push_back(must_precede(*object));
}

// --- which orders give the right rows

static bool are_joined(const sel_object& a, const sel_object& b) {
    for (const sel_item* const item : a.items)
        for (const sel_item* member = item->ring; member != item; member = member->ring)
            if (member->object == &b) return true;
    return false;
}

// An outer group follows the inner objects, the group around it and the earlier groups that it is joined to.
// A group has its empty record where WHERE lets none of its rows through, and that may depend on the groups
// read before: then all keep the written order. Groups are numbered as they are written, so none waits for
// itself.
object_set plan_search::must_precede(const sel_object& object) const {
    if (object.group <= 1) return 0;
    object_set before = 0;
    for (const sel_object* const member : select.objects) {
        if (member->group != object.group) continue;
        for (const sel_object* const other : select.objects)
            if (other->group < object.group &&
                (select.where != 0 || other->group <= 1 || other->group == member->parent_group ||
                 are_joined(*member, *other)))
                before |= set_of(*other);
    }
    return before;
}

bool plan_search::is_admissible(const sel_object& object, const partial_plan& plan) const {
    if ((plan.placed & set_of(object)) || (predecessors[object.written_position] & ~plan.placed))
        return false;
    const int group = steps.empty() ? 0 : steps.back().object->group;
    if (group <= 1 || group == object.group) return true;
    return std::ranges::all_of(select.objects, [&](const sel_object* other) {  // a group stays in one piece
        return other->group != group || (plan.placed & set_of(*other));
    });
}

// --- the index of one object

bool plan_search::is_joined(const sel_item& item, object_set placed) const {
    for (const sel_item* member = item.ring; member != &item; member = member->ring) {
        if (member->object && (placed & set_of(*member->object))) return true;
        if (select.has(sel_outer_references) && member->has(sel_item_rec::outer_reference)) return true;
    }
    return false;
}

part_use plan_search::use_of(const sel_item* item, object_set placed) const {
    if (!item) return part_use::unnamed;
    if (is_joined(*item, placed)) return part_use::joined;
    if (item->has(sel_item_rec::one_equality)) return part_use::equality;
    return item->conditions != 0 ? part_use::range : part_use::free;
}

// The first entry of the wanted order that has the item's value, from 0; -1 without one.
int plan_search::order_entry(const sel_item& item) const {
    const auto& order = select.read_order;
    const auto found =
        std::ranges::find_if(order, [&](const sel_item* entry) { return same_ring(item, *entry); });
    return found == order.end() ? -1 : static_cast<int>(found - order.begin());
}

order_state plan_search::plan_order_match(const sel_object& object, const object_key& key, order_state state,
                                          bool& backwards) const {
    if (select.read_order.empty() || state.ended) return state;
    // A screen over a key shows the file in that key's order rather than sort all of it.
    const bool any_key_order = select.has(sel_of_screen) && !select.user_sorted;
    for (const object_key_part& part : key.parts) {
        const sel_item* const item = obj_item_for_field(object, part.field);
        const int entry = item ? order_entry(*item) : -1;
        if (entry < 0 || entry > state.entries) return state.end();
        const bool opposite = is_descending(*select.read_order[entry]) != part.descending;
        if (&part == &key.parts.front()) backwards = opposite;
        if (opposite != backwards) return state.end();
        if (entry < state.entries) continue;
        if (!any_key_order && !item->has(sel_item_rec::one_equality) &&
            !keeps_value_order(item->field, object.info->layout.file_type))
            return state.end();
        ++state.entries;
    }
    // Behind equal keys the next object would start its order again for each of them.
    if (!(key.flags & key_rec::unique)) return state.end();
    for (const sel_item* const item : object.items) {
        const int entry = order_entry(*item);
        if (entry >= state.entries && !is_descending(*select.read_order[entry])) return state.end();
    }
    return state;
}

key_choice plan_search::choose_key(const sel_object& object, const partial_plan& plan) {
    key_choice chosen{.order = plan.order.end()};
    for (const object_key& key : usable_keys(object.info->layout)) {
        if (object.index > 0 && key.number != object.index) continue;
        uses.clear();
        for (const object_key_part& part : key.parts)
            uses.push_back(use_of(obj_item_for_field(object, part.field), plan.placed));
        key_choice choice{&key, score_index(uses, key.flags & key_rec::unique), {}, false};
        choice.order = plan_order_match(object, key, plan.order, choice.backwards);
        choice.score.points += order_points(choice.order.entries - plan.order.entries);
        if (choice.score.points > chosen.score.points) chosen = choice;
    }
    return chosen;
}

// --- costs

static std::uint32_t first_field(const object_key* key) {
    return key && !key->parts.empty() ? key->parts.front().field : 0;
}

int plan_search::object_cost(const sel_object& object, const key_choice& choice) const {
    const int position = static_cast<int>(steps.size());
    const index_score& score = choice.score;
    const bool unique = choice.key && (choice.key->flags & key_rec::unique);
    int cost;
    if (score.exact && (position == 0 || score.joined)) {
        cost = position == 0 ? 4 : 8;
    } else if (score.joined) {
        cost = position > 1 && first_field(choice.key) != first_field(steps.back().key) ? 60 : 20;
    } else if (position == 0 && score.limited) {
        cost = (unique ? 40 : 150) / (score.constant ? 2 : 1);
    } else {
        const int count = records[object.written_position];
        cost = unique ? std::min(count / 10, 200) : std::min(count, 500);
        cost = (cost == 1 ? 2 : cost) + 50 * position;
    }
    return score.limited ? cost / 2 : cost;
}

bool plan_search::is_narrowed(const sel_object& object, const object_key* key, object_set placed) const {
    const auto is_named = [&](const object_key_part& part) { return obj_item_for_field(object, part.field); };
    if (key && std::ranges::any_of(key->parts, is_named)) return false;
    return std::ranges::any_of(object.items, [&](const sel_item* item) {
        return item->conditions != 0 || is_joined(*item, placed);
    });
}

// By a calculated value, among the records before it.
bool plan_search::is_looked_up(const sel_object& object, object_set placed) const {
    return std::ranges::any_of(select.calculated_joins, [&](const calculated_join& join) {
        return (join.objects & set_of(object)) && (join.objects & ~(placed | set_of(object))) == 0;
    });
}

// Adds a step, which the caller takes away again.
partial_plan plan_search::append(sel_object& object, partial_plan plan) {
    const key_choice choice = choose_key(object, plan);
    const int position = static_cast<int>(steps.size()), alone = object_cost(object, choice);
    const int cost = !choice.score.joined && is_looked_up(object, plan.placed) ? alone / 4 : alone;
    if (choice.score.joined && !(choice.score.exact && position == 0)) ++plan.joined;
    plan.cost = position == 0 ? cost : plan.cost * ((plan.narrowed ? cost / 2 : cost) + 2);
    plan.narrowed = is_narrowed(object, choice.key, plan.placed);
    plan.reordered |= position != object.written_position;
    plan.order = choice.order;
    plan.placed |= set_of(object);
    steps.push_back({&object, choice.key, choice.backwards, cost});
    return plan;
}

// --- the search

void plan_search::list_order(const partial_plan& plan, bool sorts, bool is_best) const {
    std::string line = "  ";
    for (const plan_step& step : steps) {
        const int index = step.key ? step.key->number : step.object->index;
        line += step.object->info->layout.name;
        if (index != 0) line += "(" + std::to_string(index) + ")";
        line += " " + std::to_string(step.cost) + " ";
    }
    char total[100];
    std::snprintf(total, sizeof total, "%s(%d/%.0f)%s", sorts ? " +sort " : "", plan.joined, plan.cost,
                  is_best ? "*" : "");
    sel_hooks.plan_line(line + total);
}

void plan_search::judge(partial_plan plan) {
    const bool sorts = plan.order.entries != static_cast<int>(select.read_order.size());
    if (sorts) plan.cost = plan.cost * 3 + 300;
    if (plan.reordered) plan.cost += std::floor(plan.cost / 3) + 200;
    const bool is_best = plan.joined >= best_joined && plan.cost < best_cost;
    if (is_best) {
        best = {steps, !sorts};
        best_cost = plan.cost;
        best_joined = plan.joined;
    }
    if (list) list_order(plan, sorts, is_best);
}

// Without a first object: the written order, as far as outer groups allow it.
void plan_search::try_greedily(sel_object* first) {
    partial_plan plan = first ? append(*first, {}) : partial_plan{};
    while (steps.size() < select.objects.size()) {
        sel_object* next = nullptr;
        int least = 0;
        for (sel_object* const object : select.objects) {
            if (!is_admissible(*object, plan)) continue;
            const int cost = first ? object_cost(*object, choose_key(*object, plan)) : 0;
            if (!next || cost < least) next = object, least = cost;
        }
        plan = append(*next, plan);
    }
    judge(plan);
    steps.clear();
}

void plan_search::try_all(const partial_plan& plan) {
    if (steps.size() == select.objects.size()) return judge(plan);
    for (sel_object* const object : select.objects) {
        if (!is_admissible(*object, plan)) continue;
        if (--steps_left < 0) return;
        const partial_plan longer = append(*object, plan);
        if (longer.cost < best_cost) try_all(longer);
        steps.pop_back();
    }
}

read_plan plan_search::run() {
    if (select.objects.size() > most_for_all_orders) {
        try_greedily(nullptr);
        for (sel_object* const object : select.objects)
            if (is_admissible(*object, {})) try_greedily(object);
        steps_left = steps_for_more;
    }
    try_all({});
    return best;
}

read_plan plan_orders(const sel_state& select, std::span<const int> records, bool list) {
    return plan_search(select, records, list).run();
}
