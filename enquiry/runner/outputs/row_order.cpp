// The outputs that stand before another one and change which rows it gets, and in what order.
#include <algorithm>
#include <climits>
#include <optional>
#include <unordered_set>
#include <utility>

#include "enquiry/runner/outputs/row_output.h"
#include "lib/values/stored_values.h"
#include "lib/values/value_format.h"

namespace {

class sorted_output final : public row_output {
  public:
    sorted_output(int row_length, std::vector<sort_key> order, row_output& following)
        : rows(std::in_place, row_length, std::move(order)), next(following) {}

    void write(const std::uint8_t* row) override { rows->add(row); }
    void finish() override {
        while (const std::uint8_t* const row = rows->next()) next.write(row);
        rows.reset();  // a sort further on needs the memory
        next.finish();
    }

  private:
    std::optional<row_sort> rows;
    row_output& next;
};

// The first rows are remembered and passed on at once. When the memory is full, new rows are numbered and
// sorted by their values to find the repeated ones, then sorted back by their numbers.
class distinct_output final : public row_output {
  public:
    distinct_output(const xtr_columns& columns, row_output& following, std::size_t bytes)
        : length(record_length(columns)), memory(bytes), next(following) {
        for (const xtr_column& column : columns)
            for (int i = 0; i < column.occurs; ++i)
                values.push_back({column.offset + i * column.length, column.desc});
        key.resize(sort_key_length(values));
        numbered.resize(static_cast<std::size_t>(length + bytesize(number_desc)));
    }

    void write(const std::uint8_t* row) override {
        constexpr std::size_t cost_of_an_entry = 80;
        if (seen.size() * (key.size() + cost_of_an_entry) >= memory) return hold_back(row);
        if (seen.insert(key_of(row)).second) next.write(row);
    }

    void finish() override {
        seen = decltype(seen)();
        if (held) pass_on_held_rows();
        next.finish();
    }

  private:
    static constexpr field_desc number_desc = binary_desc(13);

    const std::string& key_of(const std::uint8_t* row) {
        make_sort_key(values, row, reinterpret_cast<std::uint8_t*>(key.data()));
        return key;
    }

    void hold_back(const std::uint8_t* row) {
        if (seen.contains(key_of(row))) return;
        if (!held) held.emplace(static_cast<int>(numbered.size()), values, memory, INT_MAX);
        std::copy_n(row, length, numbered.begin());
        store_val(++held_count, number_desc, numbered.data() + length);
        held->add(numbered.data());
    }

    void pass_on_held_rows() {
        row_sort first_ones(static_cast<int>(numbered.size()), {{length, number_desc}}, memory);
        std::string previous;
        while (const std::uint8_t* const row = held->next()) {
            if (key_of(row) == previous) continue;
            previous = key;
            first_ones.add(row);
        }
        held.reset();
        while (const std::uint8_t* const row = first_ones.next()) next.write(row);
    }

    int length;
    std::size_t memory;
    row_output& next;
    std::vector<sort_key> values;
    std::string key;
    std::unordered_set<std::string> seen;

    std::optional<row_sort> held;
    std::vector<std::uint8_t> numbered;
    double held_count = 0;
};

}  // namespace

int record_length(const xtr_columns& columns) {
    int length = 0;
    for (const xtr_column& column : columns)
        length = std::max(length, column.offset + column.occurs * column.length);
    return length;
}

std::unique_ptr<row_output> sorted_rows(int row_length, std::vector<sort_key> order, row_output& next) {
    return std::make_unique<sorted_output>(row_length, std::move(order), next);
}

std::unique_ptr<row_output> distinct_rows(const xtr_columns& columns, row_output& next, std::size_t memory) {
    return std::make_unique<distinct_output>(columns, next, memory);
}
