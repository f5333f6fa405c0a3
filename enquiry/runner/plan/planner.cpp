// Every admissible order of the objects gets points; the one with the most is taken.
#include "enquiry/runner/plan/planner.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <ranges>
#include <span>

#include "dbaccess/dbaccess.h"
#include "enquiry/runner/plan/conditions.h"
#include "enquiry/runner/run.h"
#include "lib/table/table_format.h"
#include "lib/text.h"
#include "runtime/select/index_score.h"

const query_field* joined_field(const query_field& field, std::span<query_object* const> order) {
    const auto earlier = std::ranges::subrange(order.begin(), std::ranges::find(order, field.object));
    const query_field* from_outside = nullptr;
    for (const query_field* const other : field.head->fields) {
        if (other->ring != field.ring) continue;
        if (std::ranges::count(earlier, other->object) > 0) return other;
        if (other->outer) from_outside = other;
    }
    return from_outside;
}

namespace {

using object_order = std::vector<query_object*>;

struct part_facts {
    const object_field* stored;
    const query_field* field = nullptr;  // null when the statement doesn't name it
    std::optional<std::vector<value_range>> ranges{};
    bool is_equality = false;
    bool is_in_sort_order = false;
};

struct index_facts {
    int number;
    bool is_unique;
    std::vector<part_facts> parts{};
};

// How far the objects read so far deliver the wanted order.
struct order_progress {
    std::size_t entries = 0;
    bool is_final = false;
};

struct index_choice {
    const index_facts* index = nullptr;
    index_score score{};
    order_progress progress{};
};

struct plan {
    object_order order{};
    std::vector<const index_facts*> indexes{};
    int points = -1, joins = -1;
    bool needs_sort = true;
};

// What the points of an object depend on, of those before it.
struct order_state {
    int joined_in_a_row = 0, indexed = 0;
};

class planner {
  public:
    explicit planner(query_head& statement);
    void make_plan();

  private:
    index_facts facts_of(const query_object& object, const object_key& key,
                         const where_analysis& where) const;
    order_progress deliver(const index_facts& index, bool finds_one, order_progress before) const;
    index_choice choose_index(const object_order& order, std::size_t position, order_progress before) const;
    int prev_join(const object_order& order, std::size_t position, const index_facts& index) const;
    int object_points(const object_order& order, std::size_t position, const index_choice& chosen,
                      order_state& state) const;
    plan try_order(const object_order& order) const;
    void search(object_order order, object_order rest);
    void attach_limits(query_object& object, const index_facts& index) const;
    void list_order() const;

    query_head& head;
    std::map<const query_object*, std::vector<index_facts>> indexes;
    plan best;
};

}  // namespace

// --- what is known before the search ---

static bool is_one_value(const std::vector<value_range>& ranges) {
    return ranges.size() == 1 && std::ranges::any_of(ranges[0], [](const value_bound& bound) {
               return (bound.flags & (op_condition::outcomes | op_condition::like)) == op_condition::equal;
           });
}

index_facts planner::facts_of(const query_object& object, const object_key& key,
                              const where_analysis& where) const {
    index_facts index{key.number, (key.flags & key_rec::unique) != 0};
    for (const object_key_part& key_part : key.parts) {
        part_facts& part = index.parts.emplace_back(object.layout.find(key_part.field));
        if (part.stored->occurs != 1) continue;
        for (const query_field* const field : head.fields)
            if (!part.field && field->object == &object && field->name == part.stored->name)
                part.field = field;
        if (part.field) part.ranges = where.ranges_of(*part.field);
        part.is_equality = part.ranges && is_one_value(*part.ranges);
        part.is_in_sort_order = !key_part.descending && keeps_value_order(*part.stored, object.file->state);
    }
    return index;
}

planner::planner(query_head& statement) : head(statement) {
    constexpr long unknown_count = 999;
    const where_analysis where(head.where);
    where.join_equal_fields();
    for (query_object* const object : head.objects) {
        std::vector<index_facts>& own = indexes[object];
        for (const object_key& key : usable_keys(object->layout))
            own.push_back(facts_of(*object, key, where));
        io_answer answer;
        const bool is_known = head.objects.size() > 1 && get_file_status(*object->file, answer, 0) >= 0 &&
                              answer.file.records >= 0;
        object->records = is_known ? answer.file.records : unknown_count;
    }
}

// --- points ---

// The next object can go on only where no two records of this one agree in all that was delivered.
order_progress planner::deliver(const index_facts& index, bool finds_one, order_progress before) const {
    if (before.is_final) return before;
    const std::vector<order_entry>& wanted = head.row_order;
    std::size_t done = before.entries;
    for (const part_facts& part : index.parts) {
        const auto is_of_part = [&part](const order_entry& entry) {
            return part.field && entry.field->ring == part.field->ring;
        };
        if (done < wanted.size() && is_of_part(wanted[done]) && !wanted[done].descending &&
            part.is_in_sort_order)
            ++done;
        else if (std::ranges::none_of(std::span(wanted).first(done), is_of_part))
            return {done, !finds_one};
    }
    return {done, !index.is_unique};
}

index_choice planner::choose_index(const object_order& order, std::size_t position,
                                   order_progress before) const {
    const query_object& object = *order[position];
    index_choice chosen{.progress = {before.entries, true}};
    for (const index_facts& index : indexes.at(&object)) {
        if (object.given_index != 0 && index.number != object.given_index) continue;
        std::vector<part_use> uses;
        for (const part_facts& part : index.parts)
            uses.push_back(part.is_equality                                 ? part_use::equality
                           : part.field && joined_field(*part.field, order) ? part_use::joined
                           : part.ranges                                    ? part_use::range
                                                                            : part_use::unnamed);
        index_choice tried{&index, score_index(uses, index.is_unique, true)};
        tried.progress = deliver(index, tried.score.exact, before);
        tried.score.points += order_points(static_cast<int>(tried.progress.entries - before.entries));
        if (!chosen.index || tried.score.points > chosen.score.points) chosen = tried;
    }
    return chosen;
}

// The last earlier position whose object is joined to a part of the index; -1 without one.
int planner::prev_join(const object_order& order, std::size_t position, const index_facts& index) const {
    while (position-- > 0)
        for (const query_field* const field : head.fields)
            for (const part_facts& part : index.parts)
                if (field->object == order[position] && part.field && part.field->ring == field->ring)
                    return static_cast<int>(position);
    return -1;
}

// What an order of the objects earns. Some of it counts once for each object that is still to come.
namespace worth {
constexpr int join = 1000, later_join = 100, join_to_the_last = 200, join_behind_a_join = 100;
constexpr int each_to_come = 30;
constexpr long most_for_a_smaller_partner = 10;
constexpr int unindexed_start = 5000, start_with_one_record = 10000;
constexpr int range = 200, first_range = 800, range_behind_a_join = 50;
constexpr int no_sort = 80, ordered_column = 40;
}  // namespace worth

int planner::object_points(const object_order& order, std::size_t position, const index_choice& chosen,
                           order_state& state) const {
    const query_object& object = *order[position];
    const int place = static_cast<int>(position), left = static_cast<int>(head.objects.size()) - place;
    const index_score& score = chosen.score;
    if (chosen.index) ++state.indexed;
    if (score.joined) {
        const int partner = prev_join(order, position, *chosen.index);
        int points = worth::join + worth::later_join * place;
        if (partner == place - 1)
            points += worth::join_to_the_last;
        else if (state.joined_in_a_row > 0)
            points += worth::join_behind_a_join;
        ++state.joined_in_a_row;
        const long fewer = partner >= 0 ? order[static_cast<std::size_t>(partner)]->records : 0;
        if (fewer > 0 && object.records > fewer)
            points += (static_cast<int>(std::min(object.records / fewer, worth::most_for_a_smaller_partner)) +
                       worth::each_to_come) *
                      left;
        return points;
    }
    if (state.indexed == 0) return worth::unindexed_start;
    if (object.records <= 1 || score.constant) {
        if (state.indexed == 1) state.indexed = 0;
        return place == 0                   ? worth::start_with_one_record
               : state.joined_in_a_row == 0 ? worth::each_to_come * left
                                            : 0;
    }
    if (state.joined_in_a_row == 0)
        return score.limited
                   ? worth::each_to_come * left + worth::range + (state.indexed <= 1 ? worth::first_range : 0)
                   : 0;
    if (!score.limited && !score.exact) state.joined_in_a_row = 0;
    return score.limited ? worth::range_behind_a_join : 0;
}

plan planner::try_order(const object_order& order) const {
    plan tried{.order = order, .points = 0, .joins = 0};
    order_state state;
    order_progress progress;
    for (std::size_t i = 0; i < order.size(); ++i) {
        const index_choice chosen = choose_index(order, i, progress);
        tried.indexes.push_back(chosen.index);
        tried.points += object_points(order, i, chosen, state);
        if (i > 0 && chosen.score.joined) ++tried.joins;
        if (i > 0 && order[i]->from_pos > order[i - 1]->from_pos) ++tried.points;
        progress = chosen.progress;
    }
    tried.needs_sort = progress.entries < head.row_order.size();
    if (!head.row_order.empty() && !tried.needs_sort) tried.points += worth::no_sort * (tried.joins + 1);
    tried.points += worth::ordered_column * static_cast<int>(progress.entries);
    return tried;
}

// --- the search ---

// Optional objects come last and as in FROM: their order decides which of them gets null values.
void planner::search(object_order order, object_order rest) {
    constexpr std::size_t most_permuted = 7;  // beyond that, the best next object is taken for good
    if (rest.empty()) {
        std::ranges::copy_if(head.objects, std::back_inserter(order), &query_object::is_optional);
        const plan tried = try_order(order);
        if (tried.joins >= best.joins && tried.points > best.points) best = tried;
        return;
    }
    const auto with = [&order](query_object* next) {
        object_order longer = order;
        longer.push_back(next);
        return longer;
    };
    object_order candidates = rest;
    if (rest.size() > most_permuted)
        candidates = {*std::ranges::max_element(
            rest, {}, [&](query_object* next) { return try_order(with(next)).points; })};
    for (query_object* const next : candidates) {
        object_order others = rest;
        std::erase(others, next);
        search(with(next), others);
    }
}

void planner::attach_limits(query_object& object, const index_facts& index) const {
    object.index = index.number;
    for (const part_facts& part : index.parts) {
        const query_field* const partner = part.field ? joined_field(*part.field, best.order) : nullptr;
        if (!partner && !part.ranges) break;
        object.limits.push_back(partner ? key_limit{partner} : key_limit{nullptr, *part.ranges});
    }
}

static bool has_given_index(const query_head& head) {
    return std::ranges::any_of(head.objects, &query_object::given_index);
}

static std::string part_text(const query_object& object, std::size_t place, const part_facts& part) {
    const std::string name(part.stored->name);
    if (place >= object.limits.size()) return "        " + name + " no join/range";
    const query_field* partner = object.limits[place].joined_to;
    if (!partner) return "        " + name + (part.is_equality ? " range (equal)" : " range");
    return "    " + name + " joined to " + (partner->outer ? partner->prefix : partner->object->name) + '.' +
           partner->name;
}

void planner::list_order() const {
    if (!head.parent)
        show_line(has_given_index(head) ? "File extraction order: (using FROM order)"
                                        : "File extraction order:");
    for (std::size_t i = 0; i < best.order.size(); ++i) {
        const query_object& object = *best.order[i];
        show_line(text_format("%zu: %s (index %d)%s", i + 1, object.name.c_str(), object.index,
                              object.is_optional ? " optional/outer join" : ""));
        for (std::size_t part = 0; best.indexes[i] && part < best.indexes[i]->parts.size(); ++part)
            show_line(part_text(object, part, best.indexes[i]->parts[part]));
    }
    if (!head.row_order.empty() && !best.needs_sort) show_line("Extraction order performs sort");
}

void planner::make_plan() {
    if (has_given_index(head)) {
        best = try_order(head.objects);
    } else {
        object_order required(head.objects.rbegin(), head.objects.rend());
        std::erase_if(required, [](const query_object* object) { return object->is_optional; });
        search({}, required);
    }
    for (std::size_t i = 0; i < best.order.size(); ++i) {
        query_object& object = *best.order[i];
        if (best.indexes[i]) attach_limits(object, *best.indexes[i]);
        if (run.develop_mode && i > 0 && std::ranges::none_of(object.limits, &key_limit::joined_to))
            show_note(text_format("No key field join%s for object '%s'",
                                  object.limits.empty() ? " or range" : "", object.name.c_str()));
    }
    const bool selects = head.kind == statement_kind::select || head.kind == statement_kind::insert;
    if (run.develop_mode && selects && run.has_window()) list_order();
    head.objects = best.order;
    if (!best.needs_sort) head.row_order.clear();
}

void join_objs(query_head& head) {
    planner(head).make_plan();
}
