/*
 * Builds an object's layout from the records of the open dictionaries, and tells whether two
 * layouts describe the same record. gen_ob_dict reads the object's record, then its fields, then
 * its keys if its file type has them; the first layout_fault stops the rest. Everything passes
 * through the shared buffers of dict, where the next read replaces the last, so values are copied
 * out before another lookup. Fields come before keys because the parts of a key are looked up
 * among them.
 */
#include "dbaccess/dictionary/dictionary_layouts.h"

#include <unistd.h>

#include <algorithm>
#include <set>
#include <utility>

#include "dbaccess/dictionary/dictionary.h"
#include "dbaccess/dictionary/dictionary_records.h"
#include "lib/table/table_format.h"
#include "lib/values/value_format.h"

int get_object_named(std::string_view name) {
    // The size is 0 while the object is entered, which takes a moment.
    constexpr int most_tries = 500, pause = 10'000;
    // Only an object that is found with size 0 is waited for: 499 pauses of 10 ms, some five
    // seconds. One that still has no size is returned as found, and load_object makes it
    // layout_fault::record_size.
    for (int tries = 1;; tries++) {
        put(dict.obj.data(), dict_object::obj_name, name.substr(0, dict_object::obj_name.length));
        const int dictionary = get_object(-1, 1);
        if (dictionary < 0 || get(dict.obj.data(), dict_object::obj_recsize) != 0 || tries == most_tries)
            return dictionary;
        usleep(pause);
    }
}

bool get_field_numbered(int dictionary, int number) {
    put(dict.fld.data(), dict_field::fld_id, static_cast<unsigned>(number));
    return get_field(dictionary, 2) >= 0;
}

// The dictionary marks keys that allow duplicates and key_rec those that don't, so this bit is
// turned round: 0x0005 gives compressed alone, 0 gives unique alone.
int key_flags_from_dict(int flags) {
    return (flags & dict_key::duplicates ? 0 : key_rec::unique) |
           (flags & dict_key::compressed ? key_rec::compressed : 0) |
           (flags & dict_key::database_only ? key_rec::database_only : 0);
}

static object_field field_in_buffer(std::uint16_t offset) {
    // A set doesn't move its strings as it grows, so a name stays good after the buffer is read
    // over; the same name is kept once.
    static std::set<std::string> names;
    const std::uint8_t* const record = dict.fld.data();
    return {.field = get(record, dict_field::fld_id),
            .name = *names.emplace(get(record, dict_field::fld_name)).first,
            .offset = offset,
            .size = get(record, dict_field::fld_size),
            .occurs = std::max<std::uint16_t>(get(record, dict_field::fld_occurs), 1),
            .desc = get(record, dict_field::fld_desc),
            .type = get(record, dict_field::fld_type)};
}

// Programs take a field from the first dictionary that has its name.
static bool agrees_with_earlier(const object_field& field, int dictionary) {
    for (int earlier = 0; earlier < dictionary; ++earlier) {
        // Overwrites dict.fld, so the field must be a copy by now. The first dictionary with the
        // name decides; the ones after it are not asked.
        put(dict.fld.data(), dict_field::fld_name, field.name);
        if (get_field(earlier, 1) < 0) continue;
        const object_field other = field_in_buffer(0);
        return other.desc == field.desc && other.type == field.type && other.occurs == field.occurs;
    }
    return true;
}

static layout_fault load_fields(dictionary_layout& object, unsigned number) {
    // Zeros after the number put the position before the object's first field. Its records must
    // lie together in the order of key 1, for the loop stops at the first of another object.
    dict.rec.fill(0);
    put(dict.rec.data(), dict_record::obj_id, number);
    pos_record(object.dictionary, 1);
    while (nxt_record(object.dictionary) >= 0) {
        if (get(dict.rec.data(), dict_record::obj_id) != number) return layout_fault::none;
        if (!get_field_numbered(object.dictionary, get(dict.rec.data(), dict_record::fld_id)))
            return layout_fault::record;
        const object_field field = field_in_buffer(get(dict.rec.data(), dict_record::rec_offset));
        const bool is_sound = field.size == bytesize(field.desc) && field.size <= io_max_record &&
                              field.offset + field.width() <= object.layout.record_size;
        if (!is_sound || !agrees_with_earlier(field, object.dictionary)) return layout_fault::record;
        object.layout.fields.push_back(field);
    }
    // The last object in the file ends with ISERR_END. After other errors the list may be cut
    // short, so it is not passed off as whole.
    return iserrno == ISERR_END ? layout_fault::none : layout_fault::record;
}

static layout_fault load_key_parts(dictionary_layout& object, object_key& key) {
    const int parts = get(dict.key.data(), dict_key::num_fields);
    if (parts < 1 || parts > dict_key::most_parts) return layout_fault::keys;
    for (int part = 0; part < parts; ++part) {
        const std::uint16_t field = get(dict.key.data(), dict_key::k_fld_id(part));
        key.parts.push_back({field, get(dict.key.data(), dict_key::k_desc_flag(part)) == 'Y'});
        if (object.layout.find(field)) continue;
        // Tells a number the dictionary doesn't know from a field that merely isn't in this
        // record, for which a name can be given.
        if (!get_field_numbered(object.dictionary, field)) return layout_fault::keys;
        object.faulty_field = get(dict.fld.data(), dict_field::fld_name);
        return layout_fault::key_field;
    }
    return layout_fault::none;
}

static layout_fault load_keys(dictionary_layout& object, unsigned number) {
    // Keys are numbered from 1 without gaps: with 1, 2 and 4 in the file the list ends at 2.
    for (int index = 1;; ++index) {
        put(dict.key.data(), dict_key::obj_id, number);
        put(dict.key.data(), dict_key::index_no, static_cast<unsigned>(index));
        if (get_key(object.dictionary, 1) < 0) return index == 1 ? layout_fault::no_keys : layout_fault::none;
        const int flags = key_flags_from_dict(get(dict.key.data(), dict_key::key_flags));
        if (flags & key_rec::database_only) return layout_fault::none;
        object_key key{index, static_cast<std::uint16_t>(flags), {}};
        if (const layout_fault fault = load_key_parts(object, key); fault != layout_fault::none) return fault;
        object.layout.keys.push_back(std::move(key));
    }
}

// Of the object whose record is in the buffer.
static layout_fault load_object(dictionary_layout& object) {
    const std::uint8_t* const record = dict.obj.data();
    object_layout& layout = object.layout;
    layout.name = get(record, dict_object::obj_name);
    layout.file = get(record, dict_object::obj_file);
    layout.record_size = get(record, dict_object::obj_recsize);
    layout.flags = object_rec::fields_complete;
    layout.file_type = static_cast<char>(get(record, dict_object::obj_type));
    layout.suffix = static_cast<char>(get(record, dict_object::obj_version));
    layout.separator = static_cast<char>(get(record, dict_object::obj_sep));
    if (layout.file_type == 'E' && layout.separator == 0) layout.separator = '|';
    if (layout.record_size < 1 || layout.record_size > io_max_record) return layout_fault::record_size;
    const unsigned number = get(record, dict_object::obj_id);
    const layout_fault fault = load_fields(object, number);
    const bool has_keys = layout.file_type == 'I' || layout.file_type == 'M';
    return fault == layout_fault::none && has_keys ? load_keys(object, number) : fault;
}

// Who finds the same record before and after has read all of one definition.
dictionary_layout gen_ob_dict(std::string_view name) {
    for (;;) {
        dictionary_layout object;
        object.dictionary = get_object_named(name);
        // Copied before the fields and keys are read, which leave dict.obj alone; its name is then
        // the key of the second read.
        const auto before = dict.obj;
        object.fault = object.dictionary < 0 ? layout_fault::no_object : load_object(object);
        if (object.dictionary < 0 || get_object(object.dictionary, 1) < 0 || dict.obj == before)
            return object;
    }
}

bool has_same_record(const object_layout& old, const object_layout& object) {
    const auto lies_alike = [](const object_field& a, const object_field& b) {
        const auto form = [](const object_field& field) {
            return is_numeric(field.desc) ? field.desc & ~(fd_integers | fd_rounded) : 0;
        };
        return a.offset == b.offset && a.size == b.size && a.occurs == b.occurs && a.type == b.type &&
               form(a) == form(b);
    };
    // Places alone would let two like fields change names: a at 0 and b at 2 against b at 0 and a
    // at 2. A name the old layout lacks is a mere renaming.
    const auto has_moved = [&old](const object_field& field) {
        const auto before = std::ranges::find(old.fields, field.name, &object_field::name);
        return before != old.fields.end() && before->offset != field.offset;
    };
    return old.record_size == object.record_size &&
           std::ranges::equal(old.fields, object.fields, lies_alike) &&
           std::ranges::none_of(object.fields, has_moved);
}
