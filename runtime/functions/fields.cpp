// Functions that look at the program's own definitions: fields by reference or by name, and objects.
#include <cstring>

#include "dbaccess/dbaccess.h"
#include "lib/site/given_names.h"
#include "lib/site/settings.h"
#include "lib/text.h"
#include "lib/values/number_tables.h"
#include "lib/values/value_format.h"
#include "runtime/functions/built_in.h"

// The stack holds the field's reference as a number. Without the feature the default hook answers
// with an empty field: no address, size 0, type numeric.
static field_argument field_at(int entry, bool of_row = false) {
    return fn_hooks.get_fld_info(static_cast<std::uint32_t>(stack[entry].number), of_row);
}

static void size_of(int at, int) {
    give_number(at, field_at(at).size, float_desc(4));
}
static void occurrence(int at, int) {
    give_number(at, field_at(at).occurs, float_desc(4));
}
// With 2 decimals the step is 1 / 100 and is given with 2 places; a text field has a step of 0.
static void smallest_increment(int at, int) {
    const field_desc desc = field_at(at).desc;
    const int places = is_numeric(desc) ? decimals(desc) : 0;
    const double step = is_numeric(desc) ? 1 / powers_of_ten[static_cast<std::size_t>(places)] : 0;
    give_number(at, step, float_desc(1, places));
}

// Counted in units of the last decimal, so callers divide by the power of ten: a field with 3
// digits before the point and 2 behind it takes entry 5 of `largest_shown`, divided by 100.
static double largest_value(const field_argument& field) {
    const int digits = integer_digits(field.desc) + decimals(field.desc);
    switch (field.type) {
        case column_type::date: return UINT16_MAX;
        case column_type::time: return seconds_per_day - 1;
        case column_type::date_time:
        // 49700 days are 4294080000 seconds, about ten days short of what 32 bits hold.
        case column_type::local_date_time: return 49700.0 * seconds_per_day;
        default: return largest_shown[static_cast<std::size_t>(std::min(digits, most_digits))];
    }
}
// A text of so many equal characters.
static void give_fill(int at, int length, std::uint8_t character) {
    length = std::min(length, longest_expr_text);
    std::uint8_t* text = get_expr_cbuf(length);
    std::memset(text, character, static_cast<std::size_t>(length));
    give_text(at, text_view(text, length));
}
static void max_value(int at, int) {
    const field_argument field = field_at(at);
    // The descriptor of a text is its length, so it can be passed as one.
    if (!is_numeric(field.desc)) return give_fill(at, field.desc, _high_char);
    const double scale = powers_of_ten[static_cast<std::size_t>(decimals(field.desc))];
    give_number(at, largest_value(field) / scale, field.desc);
}
static void min_value(int at, int) {
    field_argument field = field_at(at);
    if (!is_numeric(field.desc)) return give_fill(at, field.desc, 0);
    // A date or time would get its upper limit with a minus; as a number it goes by its digits.
    // Without a sign the least value is 0.
    field.type = column_type::numeric;
    const double scale = powers_of_ten[static_cast<std::size_t>(decimals(field.desc))];
    give_number(at, field.desc & fd_signed ? -largest_value(field) / scale : 0, field.desc);
}

// Of the elements from one position to another, counted from 1.
static void sum_array(int at, int) {
    const field_argument field = field_at(at, true);
    // Positions are cut to the array: with 5 elements, 0 to 9 becomes 1 to 5. If `from` is then
    // above `to`, the loop adds nothing.
    const std::size_t from = std::max<std::size_t>(position_at(at + 1, field.occurs), 1);
    const std::size_t to = std::min<std::size_t>(position_at(at + 2, field.occurs), field.occurs);
    double sum = 0;
    for (std::size_t element = from; element <= to; ++element) {
        double value = 0;
        get_val(field.address + (element - 1) * field.size, field.desc, value);
        sum = sum_of(sum, value);
    }
    // An empty range gives 0 with the field's own descriptor and type, a sum is a plain floating
    // number.
    const bool any = from <= to;
    give_number(at, sum, any ? field_desc{fd_float} : field.desc, any ? column_type::numeric : field.type);
}

namespace {

// "NAME" or "NAME[3]", with blanks between the parts. The element is 0 when the text goes on in another way.
struct named_element {
    std::string_view name;
    int element = 1;
};

}  // namespace

// Takes the text apart from the front; the name stays a view of the caller's text. "total [ 3 ]"
// gives element 3, "total" element 1, "total[3" and "total x" give 0.
static named_element read_name(std::string_view text) {
    // For nothing but blanks the search gives `npos`, which `min` turns into the whole length.
    auto skip_blanks = [&] { text.remove_prefix(std::min(text.find_first_not_of(' '), text.size())); };
    auto take = [&](char c) {
        const bool found = text.starts_with(c);
        text.remove_prefix(found);
        skip_blanks();
        return found;
    };
    skip_blanks();
    named_element named{.name = text.substr(0, text.find_first_of(" ["))};
    text.remove_prefix(named.name.size());
    skip_blanks();
    if (take('[')) {
        // Stays 0 for empty brackets, so "total[]" names nothing.
        named.element = 0;
        // Held at 65536, so that long numbers can't overflow; it is one more than `occurs` can be,
        // and `find_element` turns it down.
        for (; !text.empty() && text[0] >= '0' && text[0] <= '9'; text.remove_prefix(1))
            named.element = std::min(named.element * 10 + (text[0] - '0'), UINT16_MAX + 1);
        skip_blanks();
        if (!take(']')) named.element = 0;
    }
    if (!text.empty()) named.element = 0;
    return named;
}
constexpr std::size_t longest_element_name = 99;

// The element that a text names; without an address when there is none. Case doesn't count in names.
static field_argument find_element(int entry) {
    // `map2lower` works in place, so it gets a copy and the program's text keeps its case. The
    // length asked of `text_to_nul` is the size of the copy, and `named.name` points into it.
    std::array<char, longest_element_name> copy;
    const std::string_view text = text_to_nul(entry, copy.size());
    std::copy(text.begin(), text.end(), copy.begin());
    map2lower({copy.data(), text.size()});
    const named_element named = read_name({copy.data(), text.size()});
    const std::uint32_t reference =
        named.element > 0 && !named.name.empty() ? fn_hooks.find_field(named.name) : 0;
    if (reference == 0) return {};
    field_argument field = fn_hooks.get_fld_info(reference, false);
    if (named.element > field.occurs) return {};
    // The hook gives the first element; for element 3 of size 4 the address moves on by 8 bytes.
    field.address += (named.element - 1) * field.size;
    return field;
}

static void give_element(int at, const field_argument& field) {
    if (!is_numeric(field.desc)) {
        give_text(at, text_view(field.address, field.desc), field.type);
        return;
    }
    double value;
    get_val(field.address, field.desc, value);
    give_number(at, value, fd_float, field.type);
}
static void get_field_value(int at, int) {
    const field_argument field = find_element(at);
    if (!field.address) return give_text(at, " ");
    if (!is_numeric(field.desc)) return give_element(at, field);
    // `shown` must live until `give_copy` has copied from it. Leading blanks are dropped, and a
    // text of blanks only becomes empty.
    const std::string shown = fmt_fld(field.address, field.desc, field.type);
    give_copy(at, std::string_view(shown).substr(std::min(shown.find_first_not_of(' '), shown.size())));
}
static void get_field_value_numeric(int at, int) {
    const field_argument field = find_element(at);
    // A missing field and a text both give 0, so a program can't tell them from a number that is
    // 0.
    if (!field.address || !is_numeric(field.desc)) return give_number(at, 0, binary_desc(1));
    give_element(at, field);
}

static const object_info& object_of(int entry) {
    return db_current->object(static_cast<std::uint32_t>(stack[entry].number));
}
// As the name for another object it leads to the same file.
static void file_name(int at, int) {
    const object_info& object = object_of(at);
    const std::string& name = object.name ? *object.name : object.layout.file;
    give_copy(at, as_given(name), column_type::string);
}
static void file_version(int at, int) {
    const object_info& object = object_of(at);
    // One character without a terminator, hence the length of 1: a blank for an object without a
    // suffix.
    give_copy(at, {object.o_flags & ob_no_suffix ? " " : &object.layout.suffix, 1});
}
static void file_status(int at, int) {
    // The outcome of the last C-ISAM call; a later one replaces it.
    give_number(at, static_cast<std::int16_t>(iserrno));
}

// Files are the only database there is.
static void db_type(int at, int) {
    give_text(at, "C-ISAM");
}
static void db_table_name(int at, int) {
    give_text(at, {"", 1}, column_type::string);
}
// Answers for the statements on schemas and users: `pushfunction` checks their arguments, but
// nothing is done with them.
static void refused(int at, int) {
    give_number(at, -1);
}

constexpr built_in list[] = {
    {fn_size_of, size_of},
    {fn_occurance, occurrence},
    {fn_smallest_increment, smallest_increment},
    {fn_max_value, max_value},
    {fn_min_value, min_value},
    {fn_sum_array, sum_array},
    {fn_get_field_value, get_field_value},
    {fn_get_field_value_numeric, get_field_value_numeric},
    {fn_file_name, file_name},
    {fn_file_version, file_version},
    {fn_file_status, file_status},
    {fn_data_base_type, db_type},
    {fn_data_base_table_name, db_table_name},
    {fn_data_base_command, refused},
    {fn_create_db_schema, refused},
    {fn_create_db_user, refused},
    {fn_grant_db_schema, refused},
    {fn_revoke_db_schema, refused},
    {fn_change_db_schema_password, refused},
    {fn_change_db_user_password, refused},
};

constinit const std::span<const built_in> field_functions = list;
