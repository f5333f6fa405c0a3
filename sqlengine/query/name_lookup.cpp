// Records are made by the 4GL compiler's readers of the dictionary, with these differences:
//
// 1. Every table comes through `load_table`, which asks for the user's permission. All are NO-JOINS.
// 2. The select list stands before FROM, so an alias is first met as an unknown table. Its record waits
//    empty.
// 3. An element of an array is a field of its own, which lies inside the array's place in each record.
#include "sqlengine/query/name_lookup.h"

#include <algorithm>
#include <charconv>
#include <map>
#include <utility>

#include "compiler/definitions/fields.h"
#include "compiler/definitions/object_layouts.h"
#include "compiler/definitions/objects.h"
#include "compiler/expressions/expressions.h"
#include "compiler/select/select_parts.h"
#include "compiler/statements/statements.h"
#include "dbaccess/dictionary/dictionary.h"
#include "dbaccess/dictionary/dictionary_records.h"
#include "dbaccess/dictionary/permissions.h"
#include "lib/program_hooks.h"
#include "lib/values/value_format.h"
#include "sqlengine/query/evaluation.h"
#include "sqlengine/sql_names.h"

// Pairs sort by array first, so the elements of one array lie side by side in the order of their
// numbers, and `link_elements` relies on that. Both maps hold links into the compiler's table,
// which are good for one statement only.
static std::map<std::pair<code_link, int>, code_link> elements;  // by their array and their number from 1
static std::map<code_link, code_link> arrays;                    // by their elements

// A statement may have so many bytes of records, whatever its operations are counted as the longest.
static void check_size() {
    constexpr std::uint32_t largest_query = 65500, operation_size = 21;
    std::uint32_t size = code_length() + data_length();
    // The length of the code has each operation at its own size, so only the difference is added:
    // ten operations of 5 bytes add 10 * (21 - 5) = 160.
    for (int code = 0; code < static_cast<int>(opcnt.size()); ++code)
        size += opcnt[code] * (operation_size - op_length(code, false));
    if (size > largest_query) miscerror("Query is too large");
}

static std::string name_of(code_link field) {
    return std::string(code_text(get_code(field, field_rec::f_name)));
}

// A name may have a "_" in the dictionary, too.
static std::string name_in_dictionary(std::string_view sql_name, bool (*is_known)(std::string_view)) {
    const std::string name = map_to_hyphens(sql_name), other = map_to_underscores(sql_name);
    // The form with hyphens wins when both names are known, and also when neither is. So a table
    // that isn't known yet gets the same name here as `add_obj_alias` gives to an alias, and the
    // two meet.
    return !is_known(name) && is_known(other) ? other : name;
}

static std::string field_in_dictionary(std::string_view sql_name) {
    return name_in_dictionary(sql_name, is_field);
}

static std::string table_in_dictionary(std::string_view sql_name) {
    return name_in_dictionary(sql_name, [](std::string_view name) {
        return find_program_object(name) != 0 || find_dictionary_object(name) >= 0;
    });
}

// --- tables

static bool is_unknown(code_link object) {
    return dictionary_of(object) < 0;
}

static void refuse_unknown(code_link object) {
    if (is_unknown(object)) err_msg("Table not defined", code_text(get_code(object, object_rec::o_name)));
}

static code_link new_table(const std::string& name) {
    check_size();
    const code_link object = new_object(name);
    add_object_flags(object, object_rec::no_joins);
    return object;
}

// False when no dictionary has the table.
static bool load_table(code_link object, const std::string& table) {
    const int dictionary = find_dictionary_object(table);
    if (dictionary < 0) return false;
    errword = get(dict.obj.data(), dict_object::obj_name);
    // The permission is asked under the dictionary's name of the table, not the alias, and before
    // the record gets its dictionary number. A refused table therefore stays unknown.
    if (db_perm_check({}, {}, errword) != 0) outerr(ce_object_not_permitted);
    put_code(object, object_rec::o_dictno, dictionary);
    obj_from_dict(object);
    load_dict_keys(object);
    return true;
}

static code_link find_table(std::string_view sql_name) {
    const std::string name = table_in_dictionary(sql_name);
    if (const code_link known = find_program_object(name)) return known;
    const code_link object = new_table(name);
    // A failure is let pass: the name may be an alias that FROM explains later. `complete_tables`
    // refuses the records that are still empty at the end.
    load_table(object, name);
    return object;
}

// What may yet become an alias holds anything for the time being.
static bool holds(code_link object, code_link field) {
    if (is_unknown(object)) {
        for (code_link entry : entries_of(current_select))
            if (object_of(entry) == object && entry_has(entry, sel_from_rec::named)) refuse_unknown(object);
        return true;
    }
    // The record lists the array and not yet its elements, which `link_elements` adds only at the
    // end.
    const auto array = arrays.find(field);
    return in_object(object, array == arrays.end() ? field : array->second);
}

// For `SELECT c.name FROM customer c`, `find_table` has made an empty record "c". It is filled
// from customer in place, so what the select list already links to it stays good. An alias that
// already has a table is refused.
static code_link add_obj_alias(std::string_view sql_alias, std::string_view sql_table) {
    const std::string alias = map_to_hyphens(sql_alias), table = table_in_dictionary(sql_table);
    if (alias == table) return find_table(table);
    code_link object = find_program_object(alias);
    if (object == 0) object = new_table(alias);
    if (!is_unknown(object)) err_msg("Table name already defined", alias);
    for (code_link entry : entries_of(current_select))
        if (object_of(entry) == object && entry_has(entry, sel_from_rec::named)) refuse_unknown(object);
    if (!load_table(object, table)) outerr_ex(ce_object_not_in_dictionary, table);
    // `holds` accepted columns unseen while the record was empty, so those of the select list are
    // checked now that the table is known.
    for (code_link item : items_of(current_select))
        if (entry_of(item) != 0 && object_of(entry_of(item)) == object && !holds(object, field_of(item)))
            err_msg("Column not in table", column_name(item));
    return object;
}

static void load_whole_table(code_link object) {
    refuse_unknown(object);
    loadfields(object, true);
}

// --- columns

static code_link element_of(code_link array, int number, const std::string& name) {
    // The reference stays good while the map grows. If `check_size` leaves from here, the entry
    // stays 0, which counts as not made.
    code_link& element = elements[{array, number}];
    if (element != 0) return element;
    check_size();
    element = getbss(field_rec::size);
    std::copy_n(code_at(array), field_rec::size, code_at(element));
    for (const be24_at link : {field_rec::f_next, field_rec::f_addr, field_rec::f_join})
        put_code(element, link, 0);
    put_code(element, field_rec::f_name, putstr(name));
    put_code(element, field_rec::f_occurs, 1);
    put_code(element, field_rec::f_number, take_number(op_header::h_nfields));
    // Element 3 of an array whose column is "sales" gets the column "sales_3"; without a column
    // name there is nothing to number.
    if (const std::string column(code_text(get_code(array, field_rec::f_dbname))); !column.empty())
        put_code(element, field_rec::f_dbname, putstr(text_format("%s_%d", column.c_str(), number)));
    arrays[element] = array;
    return element;
}

static code_link find_unprefixed(std::string_view sql_name) {
    const std::size_t mark = sql_name.find('#');
    const std::string digits(mark == sql_name.npos ? "" : sql_name.substr(mark + 1));
    // Only digits behind the "#" make an element: "sales#3" is split into "sales" and 3, while
    // "sales#" and "sales#x" are looked up as whole names.
    if (digits.empty() || digits.find_first_not_of("0123456789") != digits.npos)
        return get_fld(field_in_dictionary(sql_name));

    const std::string base = field_in_dictionary(sql_name.substr(0, mark)), name = base + '#' + digits;
    // A computed column may have been given such a name itself, and goes before an element.
    if (const code_link computed = getcache(name); computed != 0 && dictionary_of_field(computed) < 0)
        return get_fld(name);
    const code_link array = get_fld(base);
    int number = 0;
    // When the digits are too many for an int, `from_chars` leaves the 0 in place, so the range
    // check below refuses them too.
    std::from_chars(digits.data(), digits.data() + digits.size(), number);
    if (!is_array(array)) err_msg("Field not subscripted", name);
    if (number < 1 || number > get_code(array, field_rec::f_occurs))
        err_msg("Invalid subscript amount", name);
    return element_of(array, number, name);
}

static code_link find_column(std::string_view given, code_link* prefix_object) {
    const std::string name(given);  // may be the current word
    const std::size_t point = name.rfind('.');
    if (prefix_object) *prefix_object = 0;
    check_size();
    if (point == name.npos) return find_unprefixed(name);
    if (!prefix_object) outerr(ce_prefix_not_allowed);
    *prefix_object = find_table(name.substr(0, point));
    const code_link field = find_unprefixed(name.substr(point + 1));
    if (!holds(*prefix_object, field)) outerr(ce_field_not_in_object);
    return field;
}

// However the statement wrote an element, among all of its array it has as many digits as they.
static std::vector<code_link> columns_of(code_link field) {
    if (!is_array(field)) return {field};
    std::vector<code_link> all;
    const int count = get_code(field, field_rec::f_occurs);
    for (int number = 1; number <= count; ++number) {
        const std::string name = name_of(field) + sub_suffix(number, count);
        all.push_back(element_of(field, number, name));
        // An element that the statement named itself comes back in its first spelling. Only the
        // name is replaced, so places that link to the record stay good.
        if (name_of(all.back()) != name) put_code(all.back(), field_rec::f_name, putstr(name));
    }
    return all;
}

static field_desc computed_desc() {
    if (shape.alpha()) return static_cast<field_desc>(shape.size);
    // The digits before the point come first, and the decimals get what is left of 18: 12 and 8
    // give 6 places, 5 and 2 keep both, 20 and 2 give none.
    const int places = std::clamp(computed_digits - shape.ints, 0, shape.decs);
    return make_desc(fd_binary | fd_signed, computed_digits - places, places);
}

static code_link add_fld_alias(std::string_view sql_name) {
    const std::string name = map_to_hyphens(sql_name);
    if (getcache(name) != 0) outerr_ex(ce_name_defined, name);
    const field_desc desc = computed_desc();
    const code_link field = getbss(field_rec::size);
    put_code(field, field_rec::f_name, putstr(name));
    put_code(field, field_rec::f_number, take_number(op_header::h_nfields));
    // This number in place of a dictionary's is how `find_unprefixed` tells a computed column from
    // one of a table.
    put_code(field, field_rec::f_dictno, field_rec::program_field);
    put_code(field, field_rec::f_ldictno, field_rec::program_field);
    put_code(field, field_rec::f_occurs, 1);
    put_code(field, field_rec::f_type, shape.type);
    put_code(field, field_rec::f_desc, desc);
    put_code(field, field_rec::f_size, bytesize(desc));
    enter_field(field);
    return field;
}

// Behind the fields that make up the record.
static void link_elements(code_link object) {
    for (code_link link : code_list(get_code(object, object_rec::o_fldobj), fldobj_rec::fo_fldobj)) {
        const code_link array = get_code(link, fldobj_rec::fo_field);
        // In an array at offset 40 with elements of 4 bytes, the third is at 40 + 2 * 4 = 48. If
        // two tables have the array, each gets the elements at its own offsets.
        for (auto one = elements.lower_bound({array, 0}); one != elements.end() && one->first.first == array;
             ++one)
            link_field(object, one->second,
                       get_code(link, fldobj_rec::fo_offs) +
                           (one->first.second - 1) * get_code(array, field_rec::f_size));
    }
}

// `begin_statement` points the compiler's `select_rules` here, so the shared parser of SELECT asks
// these functions what names mean.
const select_policy sql_selects{
    .find_object = find_table,
    .find_field = find_column,
    .load_fields = load_whole_table,
    .define_column = add_fld_alias,
    .define_alias = add_obj_alias,
    .holds = holds,
    .columns_of = columns_of,
};

// Links of the last statement would lead to whatever the next one puts in their place. The counts
// go as well, since `check_size` measures one statement.
void forget_names() {
    elements.clear();
    arrays.clear();
    opcnt = {};
}

// The order matters: empty records are refused before fields are loaded, and `link_elements` needs
// the lists and offsets that `load_obj_fields` leaves. The size is checked again at the end
// because these steps add to the table.
void complete_tables() {
    const std::vector<code_link> objects = code_list(get_code(0, op_header::h_objects), object_rec::o_next);
    std::ranges::for_each(objects, refuse_unknown);
    check_size();
    load_obj_fields();
    std::ranges::for_each(objects, link_elements);
    init_fields();
    check_size();
}
