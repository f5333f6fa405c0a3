/*
 * Turns the changes of a transaction into a set of values and tests an older transaction against
 * those of the waiting ones: one shared value is enough for have_built_on to say yes. Both sides
 * come from values_of, so they compare alike. Only transactions already passed to add count.
 */
#include "dbutil/roll/waiting_changes.h"

#include <algorithm>
#include <array>

#include "dbaccess/isam/isam.h"
#include "dbaccess/isam/keys.h"
#include "dbutil/roll/undo.h"

std::set<waiting_changes::value> waiting_changes::values_of(shared_log& log, const transaction& open) {
    std::set<value> found;
    const auto add_key_values = [&](roll_file& file, const_bytes record) {
        is_key_desc key{};
        // An empty image, as an insertion has before and a deletion after, fails the length test
        // and gives no key values.
        if (!open_data_file(file) || record.size() != file.record_length) return;
        for (int number = 1; isindexinfo(file.descriptor, &key, number) == 0; ++number) {
            const int length = key_length(key, static_cast<int>(record.size()));
            if (length < 0 || (key.flags & ISDUPS)) continue;
            std::vector<std::uint8_t> bytes(static_cast<std::size_t>(length));
            key_value(key, record.data(), bytes.data());
            found.insert({file.first_name, number, std::move(bytes)});
        }
    };
    walk_back(log, open, [&](const log_record& change, roll_file* file) {
        if (!file) return;
        std::vector<std::uint8_t> number(sizeof(std::int32_t));
        stlong(change.number(), number.data());
        found.insert({file->first_name, 0, std::move(number)});
        for (const const_bytes record : {change.before(), change.after()}) add_key_values(*file, record);
    });
    return found;
}

bool waiting_changes::have_built_on(shared_log& log, const transaction& older) const {
    return !values.empty() &&
           std::ranges::any_of(values_of(log, older), [&](const value& one) { return values.contains(one); });
}

void waiting_changes::add(shared_log& log, const transaction& waits) {
    for (const value& one : values_of(log, waits)) {
        const auto& [file, key, bytes] = one;
        // Keeps unkept_number above each number added: 7 raises it to at least 8. The cap before
        // adding 1 prevents an overflow, so INT32_MAX gives INT32_MAX.
        if (key == 0)
            file->unkept_number =
                std::max(file->unkept_number, std::min(ldlong(bytes.data()), INT32_MAX - 1) + 1);
        values.insert(one);
    }
}
