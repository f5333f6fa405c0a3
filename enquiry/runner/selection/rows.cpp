// The way of a selected row: sorted into its group, summed up with it, sorted again, and freed of repeats.
#include <algorithm>
#include <map>
#include <utility>

#include "enquiry/runner/selection/selection.h"
#include "enquiry/runner/selection/values.h"
#include "lib/scoped_value.h"
#include "lib/values/value_stack.h"

static std::vector<sort_key> sort_keys(const std::vector<order_entry>& order) {
    std::vector<sort_key> keys;
    // An array gives one key for each element: offset 10, length 4 and three elements make keys at
    // 10, 14 and 18.
    for (const auto& [field, descending] : order)
        for (int element = 0; element < field->occurs; ++element)
            keys.push_back({field->offset + element * field->length, field->desc, descending});
    return keys;
}

namespace {

// Hands on the last row of each group, with the aggregates of the whole group.
class grouped_rows final : public row_output {
  public:
    grouped_rows(query_head& statement, row_output& output)
        : head(statement),
          next(output),
          keys(sort_keys(head.group)),
          last(head.row.size()),
          key(sort_key_length(keys)),
          last_key(key) {
        for (query_aggr* const aggregate : head.aggregates) aggregate->total.clear();
    }

    // Rows must come sorted by the group fields, because a row is compared just with the one
    // before it: the keys A, B, A would make three groups.
    void write(const std::uint8_t* row) override {
        check_for_signal();
        make_sort_key(keys, row, key.data());
        // The old group ends before its last row is overwritten, as that row is still to be handed
        // on.
        if (has_rows && key != last_key) end_group();
        key.swap(last_key);
        std::copy_n(row, last.size(), last.begin());
        has_rows = true;
        const scoped_value<const std::uint8_t*> from_row(head.group_row, last.data());
        for (query_aggr* const aggregate : head.aggregates) {
            // Distinct values are collected first and added when the group ends, once repeats can
            // be told.
            if (const query_field* const field = aggregate->distinct_field) {
                held.try_emplace(aggregate, field->desc).first->second.add(value_of(*field));
            } else if (aggregate->total.needs_value()) {
                // Leaves the value on the stack, where add() takes it.
                evaluate(aggregate->argument);
                aggregate->total.add();
            } else {
                ++aggregate->total.count;
            }
        }
    }

    // Without a row there is no group, so nothing is written, not even a count of zero.
    void finish() override {
        if (has_rows) end_group();
        next.finish();
    }

  private:
    void add_held_values() {
        for (auto& [aggregate, values] : held)
            while (const std::uint8_t* const value = values.next()) {
                sp = -1;
                pushfld(value, aggregate->distinct_field->desc, aggregate->distinct_field->type);
                aggregate->total.add();
            }
        held.clear();
    }

    void end_group() {
        // Must come first, since the columns and HAVING use the complete totals.
        add_held_values();
        const scoped_value<const std::uint8_t*> from_row(head.group_row, last.data());
        // An overflow is kept back until HAVING has accepted the group, so that a rejected group
        // does not report one.
        const query_field* too_large = nullptr;
        for (query_field* const column : head.selected)
            if (column->has_aggregate && !calculate_column(*column, last.data()) && !too_large)
                too_large = column;
        if (head.having == 0 || chain_holds(head.having)) {
            if (too_large) column_overflow(*too_large);
            next.write(last.data());
        }
        for (query_aggr* const aggregate : head.aggregates) aggregate->total.clear();
    }

    query_head& head;
    row_output& next;
    std::vector<sort_key> keys;
    std::vector<std::uint8_t> last, key, last_key;
    std::map<query_aggr*, distinct_values> held;  // until the group ends
    bool has_rows = false;
};

}  // namespace

void row_stages::put_before(std::unique_ptr<row_output> stage) {
    // The stage was made with the old entrance as its output, so it becomes the new entrance.
    // Holding the stages by pointer keeps their addresses when the vector grows.
    entrance = stages.emplace_back(std::move(stage)).get();
}

// Built from the output backwards: a row passes the row order, the grouping, the group order and
// DISTINCT, as far as they are asked for. With none of them the output itself is the entrance.
row_stages::row_stages(query_head& head, row_output& output) : entrance(&output) {
    const int length = static_cast<int>(head.row.size());
    if (head.is_distinct) put_before(distinct_rows(visible_columns(head), *entrance));
    if (!head.group_order.empty()) put_before(sorted_rows(length, sort_keys(head.group_order), *entrance));
    if (head.is_grouped()) put_before(std::make_unique<grouped_rows>(head, *entrance));
    if (!head.row_order.empty()) put_before(sorted_rows(length, sort_keys(head.row_order), *entrance));
}
