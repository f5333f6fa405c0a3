/*
 * Checks the sort against a stable sort that compares the stored values themselves, not the byte
 * keys. Random rows with few different values give many ties, and sorted() sends them through
 * add() and next() with several memory sizes, so that both the sort in memory and the merge of
 * runs are met. The failures are tried in child processes, as they end the program.
 */
#include "enquiry/common/row_sort.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <array>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <random>

#include "lib/program_hooks.h"
#include "lib/values/value_stack.h"

constexpr field_desc name_desc = 11, amount_desc = make_desc(fd_packed | fd_signed, 4, 2);
constexpr field_desc sum_desc = signed_float_desc(10, 2);
// The name takes bytes 0 to 10, the amount 11 to 14, the sum 15 to 22 and the serial number 23 to
// 26.
constexpr int amount_at = 11, sum_at = 15, serial_at = 23;
using row = std::array<std::uint8_t, 27>;

static std::vector<row> random_rows(std::uint32_t count) {
    // The count is the seed, so a failing case comes back with the same rows.
    std::mt19937 random(count);
    // The second and third name count as equal, since the text ends at the NUL; the fourth has a
    // byte above 127, which must not compare as negative.
    const char* const names[] = {"CUSTOMER A ", "CUSTOMER\0xy", "CUSTOMER   ", "CUSTOMER \xC4 ",
                                 "ADAMS      "};
    std::vector<row> rows(count);
    for (std::uint32_t serial = 0; serial < count; ++serial) {
        std::uint8_t* const bytes = rows[serial].data();
        std::memcpy(bytes, names[random() % std::size(names)], name_desc);
        store_val(static_cast<int>(random() % 7 - 3) * 33.25, amount_desc, bytes + amount_at);
        // 3 * 0.1 - 0.1 and 2 * 0.1 differ in their last bits, yet must count as equal sums.
        store_val(static_cast<int>(random() % 5) * 0.1 - static_cast<int>(random() % 5) * 0.1, sum_desc,
                  bytes + sum_at);
        // No two rows are alike, so comparing whole rows shows when rows with equal keys have
        // changed places.
        put_be32(bytes + serial_at, serial);
    }
    return rows;
}

static int compare_values(const row& a, const row& b, const sort_key& key) {
    if (!is_numeric(key.desc))
        return cmp(text_view(&a[key.offset], key.desc), text_view(&b[key.offset], key.desc));
    double left, right;
    get_val(&a[key.offset], key.desc, left);
    get_val(&b[key.offset], key.desc, right);
    return cmp(left, right);
}

static std::vector<row> sorted(const std::vector<row>& rows, const std::vector<sort_key>& keys,
                               std::size_t memory) {
    row_sort sort(sizeof(row), keys, memory);
    for (const row& one : rows) sort.add(one.data());
    std::vector<row> result;
    while (const std::uint8_t* bytes = sort.next())
        std::memcpy(result.emplace_back().data(), bytes, sizeof(row));
    // Asking again after the end must give null once more.
    EXPECT_EQ(sort.next(), nullptr);
    return result;
}

TEST(row_sort, gives_the_order_of_a_stable_sort_with_the_systems_comparisons_in_memory_and_over_runs) {
    const std::vector<sort_key> orders[] = {
        {{0, name_desc}, {amount_at, amount_desc, true}},
        {{sum_at, sum_desc}, {0, name_desc, true}},
        {{amount_at, amount_desc}},
    };
    for (const std::vector<sort_key>& keys : orders)
        for (const std::uint32_t count : {0, 1, 2, 10, 11, 3000}) {
            const std::vector<row> rows = random_rows(count);
            std::vector<row> expected = rows;
            std::ranges::stable_sort(expected, [&](const row& a, const row& b) {
                for (const sort_key& key : keys)
                    if (const int order = compare_values(a, b, key)) return (order < 0) != key.descending;
                return false;
            });
            for (const row& one : rows)
                for (const sort_key& key : keys)
                    EXPECT_EQ(same_value(&one[key.offset], &rows[0][key.offset], key.desc),
                              compare_values(one, rows[0], key) == 0);
            // In 670 bytes the first two orders hold ten rows: a key of 24, a row of 27 and a
            // place of 16 make 67 each. So 10 rows stay in memory and the eleventh causes a run.
            // 3000 rows in 100000 bytes make three runs.
            for (const std::size_t memory : {std::size_t{670}, std::size_t{100000}, row_sort::usual_memory})
                EXPECT_TRUE(sorted(rows, keys, memory) == expected) << count << " rows in " << memory;
        }
}

static void show_messages_on_standard_error() {
    hooks.message = [](const std::string& text) { std::fputs(text.c_str(), stderr); };
}

TEST(row_sort, failures_end_the_program_with_a_message) {
    // An exit status keeps eight bits, so -1 arrives as 255.
    const auto ends = testing::ExitedWithCode(255);
    const auto sort_over_runs = [] {
        show_messages_on_standard_error();
        sorted(random_rows(500), {{0, name_desc}}, 1000);
    };
    // A key of exactly 512 bytes is still accepted; one byte more is not.
    const row_sort longest(600, {{0, 512}});
    EXPECT_EXIT((show_messages_on_standard_error(), row_sort(600, {{0, 513}})), ends,
                "sort: sort key size is too large");
    const auto allow_small_files_only = [] {
        const rlimit small{5000, 5000};
        // Ignoring the signal lets the write fail with an error; otherwise the signal would end
        // the process before the message.
        std::signal(SIGXFSZ, SIG_IGN);
        setrlimit(RLIMIT_FSIZE, &small);
    };
    EXPECT_EXIT((allow_small_files_only(), sort_over_runs()), ends, "sort: error writing new work file");
    EXPECT_EXIT((setenv("TMPDIR", "/nowhere", 1), sort_over_runs()), ends, "sort: can't create /nowhere");
}
