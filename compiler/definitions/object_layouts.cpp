/*
 * Builds and searches the linked records that describe an object: its links to fields, its keys
 * and the parts of those keys. A name in the source comes in through getobject, which returns an
 * object the program has already or makes one from the dictionary, filling it by obj_from_dict and
 * then load_dict_keys. Dictionary lookups take their search values from the shared `dict` buffers
 * and leave their results there, so a record must be used or copied before the next lookup of its
 * kind. Each object record taken from a dictionary is also kept here, so that
 * check_dictionary_objects can compare it later.
 */
#include "compiler/definitions/object_layouts.h"

#include <map>
#include <set>
#include <string>
#include <vector>

#include "compiler/clauses.h"
#include "compiler/definitions/fields.h"
#include "compiler/definitions/objects.h"
#include "compiler/expressions/expressions.h"
#include "compiler/statements/statements.h"
#include "dbaccess/dictionary/dictionary.h"
#include "dbaccess/dictionary/dictionary_layouts.h"
#include "dbaccess/dictionary/dictionary_records.h"

namespace {

// The records of the dictionary's objects, as they were when the source first named them.
struct dictionary_object {
    int dictionary;
    decltype(dict.obj) record;
};

struct source_place {
    std::string source;
    int line;
};

}  // namespace

static std::vector<dictionary_object> read_objects;
// An object loaded from the dictionary gets in here as well at its second use, when getobject
// finds it as known. check_file_names passes over it by its dictionary number.
static std::map<code_link, source_place> first_uses;  // of the program's own objects
static std::set<code_link> objects_opened_by_name;

// The links kept here mean something only for the program being compiled, so they must be dropped
// before another one is.
void reset_objects() {
    read_objects.clear();
    first_uses.clear();
    objects_opened_by_name.clear();
}

void note_opened_by_name(code_link object) {
    objects_opened_by_name.insert(object);
}

void check_file_names() {
    for (const auto& [object, use] : first_uses) {
        const bool has_name = get_code(object, object_rec::o_file) != 0 || dictionary_of(object) >= 0;
        if (has_name || objects_opened_by_name.contains(object)) continue;
        // The report is made after the use was read, so line and source name are set back to the
        // first use for this one warning.
        const reports_at line(use.line);
        const scoped_value source(gw_source, use.source);
        warn_msg("Object has no FILE", code_text(get_code(object, object_rec::o_name)));
    }
}

// The old record goes into the buffer first because the lookup takes its search value from there.
// The lookup then overwrites it with the present record, and a missing or differing one ends the
// compilation. The former content of `dict.obj` is lost.
void check_dictionary_objects() {
    for (const dictionary_object& object : read_objects) {
        dict.obj = object.record;
        if (get_object(object.dictionary, 1) < 0 || dict.obj != object.record)
            abort_msg("Object was changed in the dictionary meanwhile, compile again",
                      get(object.record.data(), dict_object::obj_name));
    }
}

code_link new_object(std::string_view name) {
    const code_link name_text = putstr(name);
    const code_link object = getbss(object_rec::size);
    append_record(code_at(0, op_header::h_objects), object_rec::o_next, object);
    const int number = take_number(op_header::h_nobjects);
    put_code(object, object_rec::o_name, name_text);
    put_code(object, object_rec::o_number, number);
    // Dictionaries are numbered from 0, so "none" must be -1. dictionary_of gets the sign back by
    // its cast to 16 bits.
    put_code(object, object_rec::o_dictno, -1);
    return object;
}

void set_record_buffer(code_link object, int record_size) {
    put_code(object, object_rec::o_recsize, record_size);
    // The buffer is rounded up to an even size while o_recsize keeps the exact one: a record of 33
    // bytes gets 34, one of 34 stays at 34.
    put_code(object, object_rec::o_record, dgetbss((record_size + 1) & ~1));
}

// One link record sits in two lists. In the object's list it goes to the end, which keeps the
// order of the record; in the field's list it goes to the front, so the newest object comes first.
code_link link_field(code_link object, code_link field, int offset) {
    const code_link link = getbss(fldobj_rec::size);
    put_code(link, fldobj_rec::fo_object, object);
    put_code(link, fldobj_rec::fo_field, field);
    put_code(link, fldobj_rec::fo_offs, offset);
    prepend_record(code_at(field, field_rec::f_join), fldobj_rec::fo_join, link);
    append_record(code_at(object, object_rec::o_fldobj), fldobj_rec::fo_fldobj, link);
    return link;
}

code_link add_key(code_link object, int number, int flags) {
    const code_link key = getbss(key_rec::size);
    put_code(key, key_rec::number, number);
    put_code(key, key_rec::flags, flags);
    append_record(code_at(object, object_rec::o_keylist), key_rec::next, key);
    return key;
}

code_link add_key_part(code_link key, code_link field, bool descending) {
    const code_link part = getbss(key_part_rec::size);
    put_code(part, key_part_rec::field, field);
    put_code(part, key_part_rec::descending, descending);
    append_record(code_at(key, key_rec::parts), key_part_rec::next, part);
    return part;
}

// --- finding ---

code_link find_program_object(std::string_view name) {
    code_link object = get_code(0, op_header::h_objects);
    while (object != 0 && !same_name(code_text(get_code(object, object_rec::o_name)), name))
        object = get_code(object, object_rec::o_next);
    return object;
}

int find_dictionary_object(std::string_view name) {
    return get_object_named(short_name(name));
}

code_link getobject(std::string_view name) {
    if (code_link known = find_program_object(name)) {
        // try_emplace leaves an existing entry alone, so the place of the first use stays.
        first_uses.try_emplace(known, gw_source, lineno);
        return known;
    }
    errword = short_name(name);
    const int dictionary = find_dictionary_object(name);
    if (dictionary < 0) {
        statement_fault(ce_object_not_in_dictionary);
        return 0;
    }
    // The steps depend on each other: obj_from_dict reads the dictionary number from the object
    // and the record that the search left in `dict.obj`, and load_dict_keys needs the type and id
    // that obj_from_dict stores.
    const code_link object = new_object(name);
    put_code(object, object_rec::o_dictno, dictionary);
    obj_from_dict(object);
    load_dict_keys(object);
    return object;
}

code_link find_key(code_link object, int number) {
    code_link key = get_code(object, object_rec::o_keylist);
    while (key != 0 && get_code(key, key_rec::number) != number) key = get_code(key, key_rec::next);
    return key;
}

// The dictionary's own number for a field; below 0 when that dictionary doesn't know it.
static int field_id_in(int dictionary, code_link field) {
    // Ids count only within their own dictionary, so a field from elsewhere is looked up by its
    // name.
    if (dictionary_of_field(field) == dictionary) return get_code(field, field_rec::f_fldid);
    put(dict.fld.data(), dict_field::fld_name, name_of_field(field));
    if (get_field(dictionary, 1) < 0) return -1;
    return get(dict.fld.data(), dict_field::fld_id);
}

static bool record_holds(code_link object, int field_id) {
    put(dict.rec.data(), dict_record::fld_id, field_id);
    put(dict.rec.data(), dict_record::obj_id, get_code(object, object_rec::o_id));
    return get_record(dictionary_of(object), 2) >= 0;
}

// An object without a dictionary is answered from its links. For any other the dictionary is
// asked, which works before its fields have been linked.
bool in_object(code_link object, code_link field) {
    if (dictionary_of(object) < 0) {
        code_link link = get_code(object, object_rec::o_fldobj);
        while (link != 0 && get_code(link, fldobj_rec::fo_field) != field)
            link = get_code(link, fldobj_rec::fo_fldobj);
        return link != 0;
    }
    // A field that the program defined itself is never part of a dictionary record, even if the
    // names agree.
    if (dictionary_of_field(field) < 0) return false;
    const int field_id = field_id_in(dictionary_of(object), field);
    return field_id >= 0 && record_holds(object, field_id);
}

// Whether the dictionary puts a field of that name into the object's record.
static bool dictionary_holds(code_link object, std::string_view name) {
    if (dictionary_of(object) < 0) return false;
    put(dict.fld.data(), dict_field::fld_name, short_name(name));
    return get_field(dictionary_of(object), 1) >= 0 &&
           record_holds(object, get(dict.fld.data(), dict_field::fld_id));
}

bool holds_name(code_link object, std::string_view name) {
    // While this lives, a routine's own field of the same name doesn't stand in for the program's.
    const names_of_program all_fields;
    const code_link field = getcache(name);
    return field != 0 ? in_object(object, field) : dictionary_holds(object, name);
}

// Asking holds_name first means that get_fld is called only for a name known to be in the record.
// The current shape is put back afterwards, since get_fld may change it in the middle of an
// expression.
code_link field_in_record(code_link object, std::string_view name) {
    if (!holds_name(object, name)) return 0;
    const names_of_program all_fields;
    const value_shape outside = shape;
    const code_link field = get_fld(name);
    shape = outside;
    return field;
}

// --- from the dictionary ---

void obj_from_dict(code_link object) {
    read_objects.push_back({dictionary_of(object), dict.obj});
    const std::uint8_t* record = dict.obj.data();
    const std::string_view file = get(record, dict_object::obj_file);
    const char type = static_cast<char>(get(record, dict_object::obj_type));
    if (!file.empty()) put_code(object, object_rec::o_file, putstr(file));
    put_code(object, object_rec::o_filtype, static_cast<std::uint8_t>(type));
    put_code(object, object_rec::o_version, get(record, dict_object::obj_version));
    put_code(object, object_rec::o_id, get(record, dict_object::obj_id));
    if (type == 'E') {
        const int separator = get(record, dict_object::obj_sep);
        // A separator of 0 in the dictionary means that none was given, and the bar takes its
        // place.
        put_code(object, object_rec::o_separator, separator != 0 ? separator : '|');
    }
    if (type == 'I') put_code(object, object_rec::o_indexed, get(record, dict_object::obj_filler1) == 'Y');

    const int record_size = get(record, dict_object::obj_recsize);
    // After this report the size is 0 and no buffer is made, but the object stays in the program.
    if (record_size < 1 || record_size > object_rec::largest_record) {
        outerr(ce_record_size_invalid);
        put_code(object, object_rec::o_recsize, 0);
    } else if (get_code(object, object_rec::o_record) == 0) {
        set_record_buffer(object, record_size);
    } else {
        // A buffer that exists already is kept, and only the size is taken over.
        put_code(object, object_rec::o_recsize, record_size);
    }
}

// A dictionary that changed during the compilation can look corrupt. The check therefore comes
// first and aborts with its own message if that is the cause.
[[noreturn]] static void keys_fault(std::string_view text, std::string_view object) {
    check_dictionary_objects();
    abort_msg(text, object);
}

// The program's field that a key part of the dictionary names.
static code_link key_part_field(code_link object, int field_id) {
    const std::string object_name(code_text(get_code(object, object_rec::o_name)));
    if (!get_field_numbered(dictionary_of(object), field_id))
        keys_fault("dict_error: keys corrupt in object", object_name);
    const std::string name(get(dict.fld.data(), dict_field::fld_name));
    const code_link field = get_fld(name);
    if (field == 0) keys_fault("dict_error: keys corrupt in object", object_name);
    if (!record_holds(object, field_id))
        keys_fault("dict_error: key field not in record for object", object_name);
    if (get_code(field, field_rec::f_occurs) > 1)
        keys_fault("dict_error: key field is subscripted in object", object_name);
    return field;
}

void load_dict_keys(code_link object) {
    if (!has_file_type(object, "IM") || get_code(object, object_rec::o_keylist) != 0) return;
    const std::string name(code_text(get_code(object, object_rec::o_name)));
    const value_shape saved_shape = shape;  // an expression may be the first to name the object
    const names_of_program all_fields;      // and a routine that has a field of a key field's name
    bool database_only = false;
    for (int number = 1;; number++) {
        put(dict.key.data(), dict_key::obj_id, get_code(object, object_rec::o_id));
        put(dict.key.data(), dict_key::index_no, number);
        if (get_key(dictionary_of(object), 1) < 0) {
            if (number == 1) keys_fault("Can't access key info. for object", name);
            break;
        }
        // Copied because resolving the key's fields goes back to the dictionary while the parts
        // are still being read.
        const auto record = dict.key;
        const int flags = key_flags_from_dict(get(record.data(), dict_key::key_flags));
        // Database-only keys must be the last ones: once one was seen, a normal key after it is an
        // error.
        if (database_only && !(flags & key_rec::database_only))
            keys_fault("dict_err: DB-only index preceeds normal index", name);
        database_only = (flags & key_rec::database_only) != 0;
        const int parts = get(record.data(), dict_key::num_fields);
        if (parts < 1 || parts > dict_key::most_parts) keys_fault("dict_error: keys corrupt in object", name);
        const code_link key = add_key(object, number, flags);
        for (int part = 0; part < parts; part++) {
            const code_link field = key_part_field(object, get(record.data(), dict_key::k_fld_id(part)));
            add_key_part(key, field, get(record.data(), dict_key::k_desc_flag(part)) == 'Y');
        }
    }
    shape = saved_shape;
}
