// SERIAL takes the next number from a counter that stands in a record of a file.
#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>
#include <vector>

#include "dbaccess/record_layer.h"
#include "dbaccess/running_loops.h"
#include "lib/program_hooks.h"
#include "lib/values/dates.h"
#include "lib/values/number_tables.h"
#include "lib/values/stored_values.h"
#include "runtime/dispatch.h"
#include "runtime/field_addressing.h"
#include "runtime/statements/get_position.h"
#include "runtime/statements/statements.h"

// The number of an error that the statement takes; else the program ends.
static int taken_error(const char* operation, const object_info& object, op_link error_end,
                       op_link error_codes) {
    if (error_end == 0 || !in_errno_list(error_codes)) ioerror(operation, &object, -1);
    return iserrno != 0 ? iserrno : errno;
}

// Counters start again at 0 behind the largest number of their digits, days behind the last one.
static double next_number(double number, field_desc desc, column_type type) {
    if (has_date_and_time(type)) return number + 1;
    if (type == column_type::date) return number < last_day_number ? number + 1 : 0;
    const auto places = static_cast<std::size_t>(decimals(desc));
    const auto digits =
        static_cast<std::size_t>(std::min(integer_digits(desc) + decimals(desc), most_digits));
    return number + 1 > largest_of_digits[digits] / powers_of_ten[places] ? 0 : number + 1;
}

// A counter in another record than the current one leaves that current.
static void return_to_record(object_info& object, const row_id& rowid,
                             const std::vector<std::uint8_t>& record) {
    isrowid = rowid;
    if (set_rowid(object, 0, false) == 0) object.known = record;
}

int serial(op_link record, op_link error_end, op_link error_codes) {
    const key_spec spec(table_get(record, serial_rec::spec));
    object_info& object = object_at(spec.object);
    if (spec.values == 0)
        std::memcpy(altrec.data(), object.record(), static_cast<std::size_t>(object.layout.record_size));
    leave_loop(object);
    const bool is_ready = need_open(object) == 0;  // a CALL has closed it; other failures are the GET's
    auto taken = object.taken_numbers;
    const row_id before = object.rowid;
    const bool has_record = is_ready && !(object.o_flags & ob_no_current) && keep_known(object);
    const std::vector<std::uint8_t> known = has_record ? object.known : std::vector<std::uint8_t>();
    const field_choice* const selected = object.selected;  // an UPDATE stores no fields that were never read
    const std::int32_t selection = object.selection;
    if (get(spec, get_internal, 0) != 0) return taken_error("SERIAL (GET)", object, error_end, error_codes);

    const op_link field = table_get(record, serial_rec::field);
    std::uint8_t* const receiver =
        field_addr(nullptr, field, table_get(record, serial_rec::subscript), spec.object);
    const int size = element_size(field);
    const auto offset = static_cast<std::size_t>(rec_offs(object, field) + curr_sub * size);
    std::uint8_t* const counter = altrec.data() + offset;
    const std::vector<std::uint8_t> given(counter, counter + size);
    std::ranges::copy(given, receiver);
    join_field(field, spec.object);

    double number = 0;
    get_val(counter, descriptor(field), number);
    store_val(next_number(number, descriptor(field), type_letter(field)), descriptor(field), counter);
    const std::vector<std::uint8_t> next(counter, counter + size);
    if (update(object, 0, altrec.data()) != 0)
        return taken_error("SERIAL (UPDATE)", object, error_end, error_codes);
    unlock(object);
    if (has_record && object.rowid != before) {
        return_to_record(object, before, known);
        object.selected = selected;
        object.selection = selection;
        object.taken_numbers = std::move(taken);
        return 0;
    }
    if (has_record) object.selected = selected;
    std::erase_if(taken, [&](const auto& each) { return object.rowid != before || each.offset == offset; });
    taken.push_back({offset, given, next});
    object.taken_numbers = std::move(taken);
    return 0;
}
