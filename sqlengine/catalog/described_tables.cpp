/*
 * Reads tables, fields and keys from the dictionaries through the shared record buffers in dict. A
 * search puts its key into a buffer, calls the dictionary and finds the answer in the same buffer,
 * so results are copied into the described_ types before the next read. find_table and table_walk
 * also ask for the user's permission; fields_of and keys_of don't, and rely on a table that came
 * from one of those two.
 */
#include "sqlengine/catalog/described_tables.h"

#include <algorithm>
#include <utility>

#include "dbaccess/dictionary/dictionary.h"
#include "dbaccess/dictionary/dictionary_layouts.h"
#include "dbaccess/dictionary/dictionary_records.h"
#include "dbaccess/dictionary/permissions.h"

static described_table table_just_read(int dictionary) {
    const std::uint8_t* const record = dict.obj.data();
    return {.name = std::string(get(record, dict_object::obj_name)),
            .description = std::string(get(record, dict_object::obj_doc)),
            .dictionary = dictionary,
            .id = get(record, dict_object::obj_id),
            .file_type = static_cast<char>(get(record, dict_object::obj_type))};
}

static bool may_be_read(const std::string& table) {
    return db_perm_check({}, {}, table) == 0;
}

std::optional<described_table> find_table(const std::string& name) {
    put(dict.obj.data(), dict_object::obj_name, name);
    // Gives the number of the dictionary that has the table, or a negative one if there is none.
    const int dictionary = get_object(-1, 1);
    if (dictionary < 0) return std::nullopt;
    const described_table table = table_just_read(dictionary);
    return may_be_read(table.name) ? std::optional(table) : std::nullopt;
}

// "CUST%" gives the prefix CUST and "CUST" the same prefix as an exact name. An empty pattern
// isn't exact, and its empty prefix fits all names.
table_walk::table_walk(const std::string& pattern)
    : prefix(pattern.substr(0, pattern.find('%'))), exact(!pattern.empty() && prefix == pattern) {}

std::optional<described_table> table_walk::next_in(int dictionary) const {
    // The position is set anew with each call, since other reads may have used the buffer and the
    // file between two rows.
    put(dict.obj.data(), dict_object::obj_name, last.value_or(prefix));
    pos_object(dictionary, 1);
    while (nxt_object(dictionary) >= 0) {
        described_table table = table_just_read(dictionary);
        // The names come in order, so the first that doesn't fit ends the search in this
        // dictionary.
        if (exact ? table.name != prefix : !table.name.starts_with(prefix)) break;
        // The walk starts at the last name again, so that one must be skipped, here and in the
        // other dictionaries that have it too.
        if ((!last || table.name > *last) && !table.name.starts_with(old_version_mark)) return table;
    }
    return std::nullopt;
}

std::optional<described_table> table_walk::next() {
    for (;;) {
        std::optional<described_table> first;
        for (int dictionary = 0; dictionary < num_dicts; ++dictionary)
            if (auto table = next_in(dictionary); table && (!first || table->name < first->name))
                first = std::move(table);
        if (!first) return first;
        // Must be set before the permission is tested, or a table that may not be read would be
        // found again without end.
        last = first->name;
        if (may_be_read(first->name)) return first;
    }
}

static std::optional<described_field> find_field(int dictionary, int id) {
    if (!get_field_numbered(dictionary, id)) return std::nullopt;
    const std::uint8_t* const record = dict.fld.data();
    return described_field{.name = std::string(get(record, dict_field::fld_name)),
                           .description = std::string(get(record, dict_field::fld_doc)),
                           .desc = get(record, dict_field::fld_desc),
                           .type = get(record, dict_field::fld_type),
                           .occurs = get(record, dict_field::fld_occurs)};
}

std::vector<described_field> fields_of(const described_table& table) {
    std::vector<described_field> fields;
    put(dict.rec.data(), dict_record::obj_id, static_cast<unsigned>(table.id));
    // Offset 0 sets the start before the table's first field; the loop ends where the entries of
    // another table begin.
    put(dict.rec.data(), dict_record::rec_offset, 0);
    pos_record(table.dictionary, 1);
    while (nxt_record(table.dictionary) >= 0 && get(dict.rec.data(), dict_record::obj_id) == table.id)
        if (auto field = find_field(table.dictionary, get(dict.rec.data(), dict_record::fld_id)))
            fields.push_back(std::move(*field));
    return fields;
}

std::vector<described_key> keys_of(const described_table& table) {
    std::vector<described_key> keys;
    std::uint8_t* const record = dict.key.data();
    // Files of other types have no keys, so the loop doesn't start for them. Otherwise it counts
    // up to the first number that isn't found.
    for (int number = 1; table.file_type == 'I'; ++number) {
        put(record, dict_key::obj_id, static_cast<unsigned>(table.id));
        put(record, dict_key::index_no, static_cast<unsigned>(number));
        if (get_key(table.dictionary, 1) < 0) break;
        const int flags = get(record, dict_key::key_flags);
        described_key key{number, (flags & dict_key::duplicates) != 0,
                          (flags & dict_key::database_only) != 0};
        // The count comes from the file, so it is limited to the parts that the record has room
        // for.
        const int parts = std::min<int>(get(record, dict_key::num_fields), dict_key::most_parts);
        for (int part = 0; part < parts; ++part) {
            auto field = find_field(table.dictionary, get(record, dict_key::k_fld_id(part)));
            // A key with an unknown field is left out as a whole, and the list ends with the keys
            // before it.
            if (!field) return keys;
            field->descending = get(record, dict_key::k_desc_flag(part)) == 'Y';
            key.parts.push_back(std::move(*field));
        }
        keys.push_back(std::move(key));
    }
    return keys;
}

// By name, because each dictionary numbers its fields in its own way.
bool holds_field(const described_table& table, const std::string& name) {
    return std::ranges::count(fields_of(table), name, &described_field::name) > 0;
}
