/*
 * Holds the values of a sub-select in ascending order without repeats, and tells how another value
 * relates to them. Values are drawn from the sorted source until it is empty, filling memory first
 * and then blocks of a work file. A search picks the block by its first value, loads it unless it
 * is already there, and halves its way to the member. The lowest and highest members stay in
 * memory, so less and greater need no reading.
 */
#include "enquiry/runner/selection/value_set.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cmath>
#include <ranges>
#include <string>

#include "enquiry/common/result_size.h"
#include "enquiry/runner/outputs/row_output.h"
#include "enquiry/runner/runner_texts.h"
#include "lib/descriptor.h"
#include "lib/site/paths.h"
#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"

distinct_values::distinct_values(field_desc of, std::size_t memory)
    : form{0, of}, values(bytesize(of), {form}, memory, INT_MAX) {}

const std::uint8_t* distinct_values::next() {
    while (const std::uint8_t* const value = values.next()) {
        // Sized each time, since the swap below hands back the older buffer, which is empty at
        // first.
        key.resize(sort_key_length({&form, 1}));
        make_sort_key({&form, 1}, value, key.data());
        if (key == last_key) continue;
        key.swap(last_key);
        return value;
    }
    return nullptr;
}

static bool is_unknown(const plain_value& value) {
    return value.numeric && std::isnan(value.number);
}

// --- filling ---

value_set::value_set(distinct_values& source, field_desc of, std::size_t memory)
    : desc(of), length(static_cast<std::size_t>(bytesize(of))) {
    // A block holds whole values: 512 of 8 bytes make 4096 bytes, while of 200 bytes it takes not
    // 20 but 32, which make 6400.
    constexpr std::size_t usual_block = 4096, fewest_in_block = 32;
    block_size = std::max(usual_block / length, fewest_in_block) * length;
    while (const std::uint8_t* const value = source.next()) {
        if (is_unknown(value_in(value, desc))) {
            has_unknown = true;
            continue;
        }
        // As the values ascend, those in memory lie below those in the file, and the last one seen
        // is the highest.
        values& room = kept.size() < memory ? kept : block;
        room.insert(room.end(), value, value + length);
        highest.assign(value, value + length);
        if (block.size() == block_size) write_block();
    }
    if (!block.empty()) write_block();
}

void value_set::write_block() {
    if (std::string name; !file && !(file = open_work_file(name)))
        file_failure(runner_text::cant_create, name);
    block_writer writer(file.get());
    if (!writer.write(const_bytes(block)) || !writer.flush())
        file_failure(runner_text::error_writing_to, get_tmp_dir());
    block_starts.insert(block_starts.end(), block.data(), block.data() + length);
    file_size += block.size();
    block.clear();
}

// --- searching ---

void value_set::read_block(std::size_t number) {
    if (number == block_number) return;
    block_number = number;
    // The last block may be short: of 10000 bytes in blocks of 4096, block 2 has 1808.
    block.resize(std::min(block_size, file_size - number * block_size));
    if (read_at(file.get(), static_cast<std::int64_t>(number * block_size), block) != std::ssize(block))
        file_failure(runner_text::error_reading, get_tmp_dir());
}

int value_set::order(const plain_value& value, const std::uint8_t* member) const {
    plain_value other = value_in(member, desc);
    if (other.numeric) other.number = compared_amount(other.number, desc);
    return cmp_values(value, other);
}

// How many of the members do not lie above the value.
std::size_t value_set::count_up_to(const plain_value& value, const values& members) const {
    // With the members 10, 20 and 30, the value 25 reaches two and 5 none. The halving relies on
    // their ascending order.
    const auto places = std::views::iota(std::size_t{0}, members.size() / length);
    const auto is_reached = [&](std::size_t place) { return order(value, &members[place * length]) >= 0; };
    return static_cast<std::size_t>(std::ranges::partition_point(places, is_reached) - places.begin());
}

bool value_set::is_among(const plain_value& value, const values& members) const {
    const std::size_t count = count_up_to(value, members);
    return count > 0 && order(value, &members[(count - 1) * length]) == 0;
}

bool value_set::contains(const plain_value& value) {
    const std::size_t blocks = count_up_to(value, block_starts);
    // A value below the start of the first block, or with no block written, can be found in memory
    // alone.
    if (blocks == 0) return is_among(value, kept);
    read_block(blocks - 1);
    return is_among(value, block);
}

// The flags add up over the members: with 10, 20 and 30, the value 30 is greater and equal, and 20
// is less as well. An unknown member adds no_relation.
int value_set::relations_of(const plain_value& value) {
    const int unknown = has_unknown ? no_relation : 0;
    if (kept.empty()) return unknown;
    if (is_unknown(value)) return no_relation;
    return unknown | (order(value, highest.data()) < 0 ? cmp_less : 0) |
           (order(value, kept.data()) > 0 ? cmp_greater : 0) | (contains(value) ? cmp_equal : 0);
}
