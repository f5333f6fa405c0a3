// Reads objects, fields, keys and documentation from the dictionary into plain lists.
#include "enquiry/common/picking/dictionary_lists.h"

#include <algorithm>

#include "dbaccess/dictionary/dictionary.h"
#include "dbaccess/dictionary/dictionary_layouts.h"
#include "dbaccess/dictionary/dictionary_records.h"
#include "lib/site/paths.h"

// The object and field files are searched through this index whenever a record is wanted by its
// name.
constexpr int by_name = 1;    // a key of the object and field files
constexpr int first_key = 1;  // of the other files
constexpr char indexed_file = 'I';
constexpr std::size_t most_key_names = 32;

// An empty path counts as no such dictionary, which is how `next_dict` and `first_dictionary` find
// out whether there is one.
std::string browsed_dictionary::path() const {
    return environment_text(local ? "ZORUSRDICT" : "ZORDICT");
}

// They are opened from the user's to the system's; a name that was looked up along a path has changed since.
int browsed_dictionary::number() const {
    // The match is on the whole text of the path, so another spelling of the same directory is not
    // found.
    const std::string name = path();
    for (int open = 0; open < num_dicts; ++open)
        if (dictname[open] == name) return open;
    // Without a match the user's is taken to be the first and the system's the last, 2 when three
    // are open. With none open it is 0, not -1, which would mean any.
    return local ? 0 : std::max(num_dicts - 1, 0);
}

// The other one's path is tested before the change, so `local` stays as it is when there is
// nothing to change to.
void browsed_dictionary::next_dict() {
    if (!browsed_dictionary{!local}.path().empty()) local = !local;
}

browsed_dictionary first_dictionary() {
    return {.local = browsed_dictionary{}.path().empty()};
}

// The buffer's name field serves as the search key, so the object that was in `dict.obj` is lost
// even when the search fails. Callers go on with the dictionary returned, which matters when they
// asked for any.
int read_object(int dictionary, std::string_view name) {
    put(dict.obj.data(), dict_object::obj_name, name);
    return get_object(dictionary, by_name);
}

int read_field(int dictionary, std::string_view name) {
    put(dict.fld.data(), dict_field::fld_name, name);
    return get_field(dictionary, by_name);
}

static std::string field_name() {
    return std::string(get(dict.fld.data(), dict_field::fld_name));
}

// Copies what the later code needs, since the next read of a field overwrites the buffer.
// `occurrence` stays at 1.
static browse_field field_in_hand() {
    return {.name = field_name(),
            .occurrences = get(dict.fld.data(), dict_field::fld_occurs),
            .type = get(dict.fld.data(), dict_field::fld_type)};
}

std::vector<std::string> load_objects(int dictionary) {
    std::vector<std::string> names;
    put(dict.obj.data(), dict_object::obj_name, "");
    pos_object(dictionary, by_name);
    while (nxt_object(dictionary) >= 0) {
        // The view looks into the buffer that the next read fills again, so the name is copied
        // into the list first.
        const std::string_view name = get(dict.obj.data(), dict_object::obj_name);
        if (name.starts_with(old_version_mark)) break;  // these sort behind all others
        names.emplace_back(name);
    }
    return names;
}

// Each name is cut to the text's length before it is compared: "cust" equals "cu", while "cash" is
// below it.
int nearest_name(const std::vector<std::string>& names, std::string_view text) {
    const auto found = std::ranges::find_if(names, [&](std::string_view name) {
        return io_sort_cmp_str(name.substr(0, text.size()), text) >= 0;
    });
    // When all names are below the text the search ends behind the last, and one is taken off: 3
    // becomes 2 for three names. An empty list gives 0, which is then no valid index.
    return static_cast<int>(found - names.begin()) - (found == names.end() && !names.empty());
}

record_state for_each_field(int dictionary, std::string_view object, const std::function<void()>& take) {
    // From here on `dictionary` is the one that has the object, so that its record entries and
    // fields are read from the same place.
    if ((dictionary = read_object(dictionary, object)) < 0) return record_state::no_object;
    const int id = get(dict.obj.data(), dict_object::obj_id);
    // The key begins with the object's number. With the rest of the buffer cleared, the position
    // is before its first entry.
    dict.rec.fill(0);
    put(dict.rec.data(), dict_record::obj_id, id);
    pos_record(dictionary, first_key);
    record_state state = record_state::whole;
    // Entries of the next object follow directly under this key, so the change of number ends the
    // walk.
    while (nxt_record(dictionary) >= 0 && get(dict.rec.data(), dict_record::obj_id) == id) {
        // A missing field is passed over and noted in the result; the fields after it still reach
        // `take`.
        if (get_field_numbered(dictionary, get(dict.rec.data(), dict_record::fld_id)))
            take();
        else
            state = record_state::field_missing;
    }
    return state;
}

std::optional<std::vector<browse_field>> load_fields(int dictionary, std::string_view object,
                                                     bool each_occurrence) {
    std::vector<browse_field> fields;
    const record_state state = for_each_field(dictionary, object, [&] {
        browse_field field = field_in_hand();
        // An array of 3 gives three entries numbered 1 to 3, or else a single one with
        // `occurrences` 3.
        for (; field.occurrence <= (each_occurrence ? field.occurrences : 1); ++field.occurrence)
            fields.push_back(field);
    });
    // Missing fields are not reported here; the list is just shorter by them.
    if (state == record_state::no_object) return std::nullopt;
    return fields;
}

std::vector<browse_field> load_fields_from(int dictionary, std::string_view name, std::size_t most) {
    std::vector<browse_field> fields;
    put(dict.fld.data(), dict_field::fld_name, name);
    pos_field(dictionary, by_name);
    // The size is tested first, so a full list costs no further read. The name can be tested only
    // after the read that brings it.
    while (fields.size() < most && nxt_field(dictionary) >= 0 && !field_name().starts_with(old_version_mark))
        fields.push_back(field_in_hand());
    return fields;
}

std::optional<std::vector<browse_key>> object_keys(int dictionary, std::string_view object) {
    dictionary = read_object(dictionary, object);
    // The type is looked at only when the object was found, because otherwise the buffer does not
    // hold it.
    if (dictionary < 0 || get(dict.obj.data(), dict_object::obj_type) != indexed_file) return std::nullopt;
    std::vector<browse_key> keys;
    // Keys are numbered from 1 without gaps as far as this loop is concerned: the first number not
    // found ends the list.
    for (int number = 1;; ++number) {
        // A successful read replaces the whole key buffer, so both parts of the search key are set
        // in each round. The object's number comes from `dict.obj`, which must not be read into
        // meanwhile.
        put(dict.key.data(), dict_key::obj_id, get(dict.obj.data(), dict_object::obj_id));
        put(dict.key.data(), dict_key::index_no, number);
        if (get_key(dictionary, first_key) < 0) return keys;
        browse_key& key = keys.emplace_back();
        key.unique = !(get(dict.key.data(), dict_key::key_flags) & dict_key::duplicates);
        const int parts = std::min<int>(get(dict.key.data(), dict_key::num_fields), dict_key::most_parts);
        for (int part = 0; part < parts; ++part) {
            const bool known = get_field_numbered(dictionary, get(dict.key.data(), dict_key::k_fld_id(part)));
            // An unknown field keeps its place as an empty name, so that the other parts stay in
            // their positions.
            key.fields.push_back(known ? field_name() : "");
        }
    }
}

std::vector<std::string> load_keys(int dictionary, std::string_view object) {
    std::vector<std::string> names;
    // An object that is missing or not indexed counts as one without keys. A field that is part of
    // two keys is listed twice.
    for (const browse_key& key : object_keys(dictionary, object).value_or(std::vector<browse_key>()))
        names.insert(names.end(), key.fields.begin(), key.fields.end());
    if (names.size() > most_key_names) names.resize(most_key_names);
    return names;
}

std::optional<std::vector<std::string>> load_documentation(int dictionary, documentation_kind kind,
                                                           std::string_view name) {
    const bool of_object = kind == documentation_kind::object;
    // Validations belong to a field, so every kind but the object's is looked up among the fields.
    dictionary = of_object ? read_object(dictionary, name) : read_field(dictionary, name);
    if (dictionary < 0) return std::nullopt;
    const int id =
        of_object ? get(dict.obj.data(), dict_object::obj_id) : get(dict.fld.data(), dict_field::fld_id);
    std::vector<std::string> lines;
    for (int number = 1;; ++number) {
        // The kind's number is part of the stored key and keeps a field's description apart from
        // its validations, which share one id. The values of the enumeration therefore must match
        // the files.
        put(dict.doc.data(), dict_documentation::doc_type, static_cast<int>(kind));
        put(dict.doc.data(), dict_documentation::doc_id, id);
        put(dict.doc.data(), dict_documentation::doc_line_no, number);
        // The first missing number ends the text. An object or field without any text gives an
        // empty list, not none.
        if (get_doc(dictionary, first_key) < 0) return lines;
        lines.emplace_back(get(dict.doc.data(), dict_documentation::doc_line));
    }
}
