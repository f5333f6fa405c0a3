#include "compiler/definitions/fields.h"

#include <algorithm>
#include <optional>
#include <unordered_map>
#include <utility>

#include "compiler/clauses.h"
#include "compiler/definitions/objects.h"
#include "compiler/expressions/expressions.h"
#include "compiler/statements/statements.h"
#include "dbaccess/dictionary/dictionary.h"
#include "dbaccess/dictionary/dictionary_records.h"
#include "lib/program_hooks.h"
#include "lib/values/stored_values.h"
#include "lib/values/value_format.h"

constexpr int most_local_storage = 65500;

static std::unordered_map<std::string_view, code_link> known_fields;  // names lie in the code area
static code_link last_field;                                          // of the program's list
static code_link local_scope;                                         // the routine whose fields are found

void reset_fields() {
    known_fields.clear();
    last_field = local_scope = 0;
}

void open_local_fields(code_link routine) {
    local_scope = routine;
}

void enter_field(code_link field) {
    if (last_field == 0)
        put_code(0, op_header::h_fields, field);
    else
        put_code(last_field, field_rec::f_next, field);
    last_field = field;
    known_fields.emplace(short_name(name_of_field(field)), field);
}

names_of_program::names_of_program() : routine(std::exchange(local_scope, 0)) {}
names_of_program::~names_of_program() {
    local_scope = routine;
}

std::vector<code_link> local_fields() {
    if (local_scope == 0) return {};
    return code_list(get_code(local_scope, screen_rec::s_locals), field_rec::f_next);
}

code_link local_field(std::string_view name) {
    if (local_scope == 0) return 0;
    code_link field = get_code(local_scope, screen_rec::s_locals);
    while (field != 0 && !same_name(name_of_field(field), name)) field = get_code(field, field_rec::f_next);
    return field;
}

code_link getcache(std::string_view name) {
    if (const code_link own = local_field(name)) return own;
    const auto known = known_fields.find(short_name(name));
    return known == known_fields.end() ? 0 : known->second;
}

// Reads a field's record from the first dictionary that has it; -1 when none has.
static int find_dictionary_field(std::string_view name) {
    put(dict.fld.data(), dict_field::fld_name, short_name(name));
    return get_field(-1, 1);
}

bool is_field(std::string_view name) {
    if (const std::size_t dot = name.find('.'); dot != name.npos) name.remove_prefix(dot + 1);
    return getcache(name) != 0 || find_dictionary_field(name) >= 0;
}

void note_field_format(code_link field) {
    shape.add_field(name_of_field(field), get_code(field, field_rec::f_desc),
                    get_code(field, field_rec::f_type));
}

// --- storage ---

static int storage_size(code_link field) {
    return get_code(field, field_rec::f_occurs) * get_code(field, field_rec::f_size);
}

static void give_local_storage(code_link field) {
    const int start = std::max<int>(get_code(local_scope, screen_rec::s_locsize), 2);
    const int end = start + storage_size(field);
    if (end > most_local_storage) err_msg("Local field data storage size overflow", name_of_field(field));
    put_code(field, field_rec::f_addr, start);
    put_code(local_scope, screen_rec::s_locsize, end);
}

void give_storage(code_link field) {
    if (get_code(field, field_rec::f_addr) != 0 || get_code(field, field_rec::f_join) != 0) return;
    if (dictionary_of_field(field) == field_rec::local_field)
        give_local_storage(field);
    else if (dictionary_of_field(field) == field_rec::program_field)
        put_code(field, field_rec::f_addr, dgetbss(storage_size(field)));
}

// --- references ---

static void check_dictionary_size(code_link field) {
    if (get_code(field, field_rec::f_occurs) >= 1 && storage_size(field) <= object_rec::largest_record)
        return;
    format_message2("Storage size too great for field '%s'", std::string(name_of_field(field)).c_str());
    tidy_up(-1);
}

// Enters the dictionary field whose record is in `dict.fld`.
static code_link field_from_dictionary(int dictionary) {
    const std::uint8_t* record = dict.fld.data();
    const std::string_view name = get(record, dict_field::fld_name);
    const std::string_view column = get(record, dict_field::fld_col_name);
    const code_link name_text = putstr(name);
    const code_link field = getbss(field_rec::size);
    const int number = take_number(op_header::h_nfields);
    put_code(field, field_rec::f_number, number);
    put_code(field, field_rec::f_name, name_text);
    put_code(field, field_rec::f_occurs, get(record, dict_field::fld_occurs));
    put_code(field, field_rec::f_type, get(record, dict_field::fld_type));
    put_code(field, field_rec::f_desc, get(record, dict_field::fld_desc));
    put_code(field, field_rec::f_size, bytesize(get(record, dict_field::fld_desc)));
    put_code(field, field_rec::f_fldid, get(record, dict_field::fld_id));
    put_code(field, field_rec::f_flags, get(record, dict_field::fld_flags) & 7);
    put_code(field, field_rec::f_dictno, dictionary);
    put_code(field, field_rec::f_ldictno, dictionary);
    if (!column.empty()) put_code(field, field_rec::f_dbname, column == name ? name_text : putstr(column));
    check_dictionary_size(field);
    enter_field(field);
    return field;
}

// The object before the point of a name, 0 when it means nothing here, none when there is no such object. It
// must keep its fields apart, or the prefix would change nothing.
static std::optional<code_link> prefix_object(std::string_view name, bool allowed) {
    if (!allowed) {
        outerr(ce_prefix_not_allowed);
        return 0;
    }
    const code_link object = getobject(short_name(name));
    if (object == 0) return std::nullopt;
    if (get_code(object, object_rec::o_flags) & object_rec::no_joins) return object;
    outerr(ce_object_not_no_joins);
    return 0;
}

code_link get_fld(std::string_view full_name, code_link* object) {
    const std::string text(full_name);  // the caller's may be the current word
    std::string_view name = text;
    std::optional<code_link> prefix = 0;
    if (object) *object = 0;
    if (const std::size_t dot = name.find('.'); dot != name.npos) {
        prefix = prefix_object(name.substr(0, dot), object != nullptr);
        if (!prefix) return 0;
        name.remove_prefix(dot + 1);
    }
    code_link field = *prefix != 0 ? field_in_record(*prefix, name) : 0;
    if (field == 0) field = getcache(name);
    if (field != 0) {
        give_storage(field);
    } else {
        const int dictionary = find_dictionary_field(name);
        if (dictionary < 0) {
            errword = short_name(name);
            outerr(ce_field_not_defined);
            return 0;
        }
        field = field_from_dictionary(dictionary);
    }
    if (*prefix != 0) {
        note_prefixed_field(*prefix, name_of_field(field));
        if (in_object(*prefix, field))
            *object = *prefix;
        else
            outerr(ce_field_not_in_object);
    }
    note_field_format(field);
    return field;
}

// --- drill-back texts ---

// Fields defined LIKE one of the dictionary share its text, but with their own name in the %NAME% groups.
static std::string with_own_name(std::string_view text, std::string_view dictionary_name,
                                 std::string_view own_name) {
    const std::string group = "%" + std::string(dictionary_name) + "%";
    std::string result;
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t end = text[at] == '%' ? text.find('%', at + 1) : text.npos;
        if (end == text.npos) {
            result += text[at++];
            continue;
        }
        const std::string_view found = text.substr(at, end + 1 - at);
        result += found == group ? "%" + std::string(own_name) + "%" : std::string(found);
        at = end + 1;
    }
    return result;
}

void get_fld_drill(code_link field) {
    const int dictionary = static_cast<std::int16_t>(get_code(field, field_rec::f_ldictno));
    if (dictionary < 0 || get_code(field, field_rec::f_drill) != 0) return;
    const int field_id = get_code(field, field_rec::f_fldid);
    put(dict.doc.data(), dict_documentation::doc_type, dict_documentation::drill_back);
    put(dict.doc.data(), dict_documentation::doc_id, field_id);
    put(dict.doc.data(), dict_documentation::doc_line_no, 0);
    if (get_doc(dictionary, 1) < 0) return;
    std::string text(get(dict.doc.data(), dict_documentation::doc_line));
    if (text.empty()) return;
    put(dict.fld.data(), dict_field::fld_id, field_id);
    if (get_field(dictionary, 2) >= 0)
        text = with_own_name(text, get(dict.fld.data(), dict_field::fld_name), name_of_field(field));
    put_code(field, field_rec::f_drill, putstr(text));
}

// --- storage and first values, after the last statement ---

// The place in the record of an object that keeps its fields apart, for a field that only such objects hold.
static data_offset place_in_record(code_link field) {
    data_offset place = 0;
    for (const code_link link : code_list(get_code(field, field_rec::f_join), fldobj_rec::fo_join)) {
        const code_link object = get_code(link, fldobj_rec::fo_object);
        if (!(get_code(object, object_rec::o_flags) & object_rec::no_joins))
            abort_msg("Internal error, no data for joined field", name_of_field(field));
        place = get_code(object, object_rec::o_record) + get_code(link, fldobj_rec::fo_offs);
    }
    return place;
}

// False for a field of the program that nothing uses.
static bool settle_storage(code_link field) {
    const bool linked = get_code(field, field_rec::f_join) != 0;
    const bool of_program = dictionary_of_field(field) < 0;
    errword = name_of_field(field);
    if (!of_program && !linked) warning(ce_field_not_in_objects);
    if (get_code(field, field_rec::f_addr) != 0) return true;
    if (!linked && of_program) {
        inform(ce_field_not_referenced);
        return false;
    }
    put_code(field, field_rec::f_addr, linked ? place_in_record(field) : dgetbss(storage_size(field)));
    return true;
}

static void put_null_value(code_link field) {
    const data_offset own = get_code(field, field_rec::f_addr);
    const column_type type = get_code(field, field_rec::f_type);
    if (!set_null_val(data_area + own, get_code(field, field_rec::f_desc), type,
                      get_code(field, field_rec::f_occurs)))
        return;
    for (const code_link link : code_list(get_code(field, field_rec::f_join), fldobj_rec::fo_join)) {
        const data_offset copy = get_code(get_code(link, fldobj_rec::fo_object), object_rec::o_record) +
                                 get_code(link, fldobj_rec::fo_offs);
        if (copy != own) std::copy_n(data_area + own, storage_size(field), data_area + copy);
    }
}

void init_fields() {
    for (const code_link field : code_list(get_code(0, op_header::h_fields), field_rec::f_next))
        if (settle_storage(field)) put_null_value(field);
}
