// SERIAL takes the next number from a counter that stands in a record of a file.
#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>
#include <vector>

#include "dbaccess/places.h"
#include "dbaccess/record_layer.h"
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
    // With a time in the value there is no largest one to compare with, so such a counter goes up
    // without starting again.
    if (has_date_and_time(type)) return number + 1;
    if (type == column_type::date) return number < last_day_number ? number + 1 : 0;
    const auto places = static_cast<std::size_t>(decimals(desc));
    const auto digits =
        static_cast<std::size_t>(std::min(integer_digits(desc) + decimals(desc), most_digits));
    // With 2 integer digits and 2 decimals, digits is 4 and the largest number is 9999 / 100 =
    // 99.99. So 98.50 gives 99.50, but 99 gives 0, since 100 no longer fits.
    return number + 1 > largest_of_digits[digits] / powers_of_ten[places] ? 0 : number + 1;
}

static int take_number(op_link record, const key_spec& spec, object_info::taken_number& taken,
                       op_link error_end, op_link error_codes) {
    object_info& object = object_at(spec.object);
    if (need_open(object) != 0) return taken_error("OPEN (SERIAL)", object, error_end, error_codes);
    if (get(spec, get_internal, 0) != 0) return taken_error("SERIAL (GET)", object, error_end, error_codes);

    const op_link field = table_get(record, serial_rec::field);
    std::uint8_t* const receiver =
        field_addr(nullptr, field, table_get(record, serial_rec::subscript), spec.object);
    const int size = element_size(field);
    // Counts from the start of the record, so the same offset serves in altrec and in
    // object.known. An element of 4 bytes with curr_sub 2 in a field at 10 stands at 18.
    taken.offset = static_cast<std::size_t>(rec_offs(object, field) + curr_sub * size);
    std::uint8_t* const counter = altrec.data() + taken.offset;
    // The program receives the number as it stood before the step up: a counter of 7 gives 7 to
    // the receiver, and 8 goes into the file.
    taken.number.assign(counter, counter + size);
    std::ranges::copy(taken.number, receiver);
    join_field(field, spec.object);

    double number = 0;
    get_val(counter, descriptor(field), number);
    store_val(next_number(number, descriptor(field), type_letter(field)), descriptor(field), counter);
    taken.next.assign(counter, counter + size);
    if (update(object, 0, altrec.data()) != 0)
        return taken_error("SERIAL (UPDATE)", object, error_end, error_codes);
    unlock(object);
    return 0;
}

// The program has the current record without the next number, which an UPDATE leaves there.
static void note_taken(object_info& object, object_info::taken_number&& taken) {
    if (!keep_known(object)) return;
    std::ranges::copy(taken.next, object.known.data() + taken.offset);
    // Holds one entry for each offset: a second number from the same counter replaces the first.
    std::erase_if(object.taken_numbers, [&](const auto& each) { return each.offset == taken.offset; });
    object.taken_numbers.push_back(std::move(taken));
}

int serial(op_link record, op_link error_end, op_link error_codes) {
    const key_spec spec(table_get(record, serial_rec::spec));
    object_info& object = object_at(spec.object);
    if (spec.values == 0)
        std::memcpy(altrec.data(), object.record(), static_cast<std::size_t>(object.layout.record_size));
    noted_place noted = note_place(object);
    // Both values are copied out here because noted is moved away before they are last needed.
    const bool had_record = (noted.flags & ob_no_current) == 0;
    const row_id before = noted.rowid;
    object_info::taken_number taken;
    const int error = take_number(record, spec, taken, error_end, error_codes);
    // Must be worked out before the place is given back, while object.rowid still names the
    // counter's record. Only a counter in the program's own current record is noted.
    const bool is_own = error == 0 && had_record && object.rowid == before;
    // Also after an error that the statement takes, so the handler finds the object where the
    // program had left it.
    give_back_place(object, std::move(noted), true);
    if (is_own) note_taken(object, std::move(taken));
    return error;
}
