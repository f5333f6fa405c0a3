// The fields of dictionary objects. They are linked when the whole program is known: an object that is
// written needs all of its record, others only what the program uses.
#include <optional>

#include "compiler/clauses.h"
#include "compiler/definitions/fields.h"
#include "compiler/definitions/name_checks.h"
#include "compiler/definitions/object_layouts.h"
#include "compiler/definitions/objects.h"
#include "compiler/statements/statements.h"
#include "dbaccess/dictionary/dictionary.h"
#include "dbaccess/dictionary/dictionary_records.h"
#include "lib/program_hooks.h"
#include "lib/values/value_format.h"

using field_record = decltype(dictionary_records::fld);

static std::string name_in(const field_record& field) {
    return std::string(get(field.data(), dict_field::fld_name));
}

static int size_of(const field_record& field) {
    return get(field.data(), dict_field::fld_size) * get(field.data(), dict_field::fld_occurs);
}

// Ends the compilation. Callers go on without a check of their own, relying on it not to return.
[[noreturn]] static void dictionary_fault(const std::string& text) {
    check_dictionary_objects();
    // The text goes in as an argument, since it can hold a field name and a name may contain '%'.
    format_message2("%s", text.c_str());
    tidy_up(-1);
}

static std::string object_name(code_link object) {
    return std::string(code_text(get_code(object, object_rec::o_name)));
}

static bool is_sound(const field_record& field) {
    const field_desc desc = get(field.data(), dict_field::fld_desc);
    // For a number the length is its digits, at most 18; for text the description is itself the
    // length. With 0x2482 that makes 4 + 2 = 6 digits, and the stored size must then be what
    // bytesize gives.
    const int length = is_numeric(desc) ? ::integer_digits(desc) + decimals(desc) : desc;
    return length >= 1 && length <= (is_numeric(desc) ? 18 : object_rec::largest_record) &&
           get(field.data(), dict_field::fld_size) == bytesize(desc) &&
           get(field.data(), dict_field::fld_occurs) >= 1 && size_of(field) <= object_rec::largest_record &&
           checktype(get(field.data(), dict_field::fld_type), desc);
}

// The same field's definition in a dictionary that was opened earlier, if any: it holds for all.
static std::optional<field_record> earlier_definition(const field_record& field, int dictionary) {
    // Serves as the search key below and as the name that the messages show.
    errword = name_in(field);
    for (int earlier = 0; earlier < dictionary; earlier++) {
        // The search by name reads into dict.fld and overwrites it, so `field` must not refer to
        // that buffer.
        put(dict.fld.data(), dict_field::fld_name, errword);
        if (get_field(earlier, 1) < 0) continue;
        auto same = [&](auto place) { return get(dict.fld.data(), place) == get(field.data(), place); };
        // A different form, type or number of occurrences is an error, after which the object's
        // own definition is used. A different column name is only a warning. Where the earlier
        // column has no name, the field's number must agree too.
        if (!same(dict_field::fld_desc) || !same(dict_field::fld_type) || !same(dict_field::fld_occurs)) {
            outerr(ce_dictionary_definitions_differ);
            return std::nullopt;
        }
        const bool unnamed = get(dict.fld.data(), dict_field::fld_col_name).empty();
        if (!same(dict_field::fld_col_name) || (unnamed && !same(dict_field::fld_id)))
            warn_msg("Different column name between dictionaries", errword);
        return dict.fld;
    }
    return std::nullopt;
}

static field_record read_field(code_link object, int field_id) {
    put(dict.fld.data(), dict_field::fld_id, field_id);
    if (get_field(dictionary_of(object), 2) < 0)
        dictionary_fault("Record info. corrupt for object " + object_name(object));
    // Copied before earlier_definition uses the same buffer for other dictionaries.
    const field_record field = dict.fld;
    return earlier_definition(field, dictionary_of(object)).value_or(field);
}

// Links one field at its place in the record. False when the program doesn't use it and needn't have it.
static bool load_field(code_link object, const field_record& definition, int offset, bool must_have) {
    const std::string name = name_in(definition);
    // get_fld brings the field into the program if need be, while getcache finds only what the
    // program already knows. That is how unused fields stay out.
    const code_link field = must_have ? get_fld(name) : getcache(name);
    if (field == 0) {
        if (must_have) dictionary_fault("Internal error in loadfields");
        return false;
    }
    // A negative number means that the field doesn't come from a dictionary, so its name clashes
    // with the object's field.
    if (dictionary_of_field(field) < 0) {
        errword = name;
        outerr(ce_field_in_object);
    }
    if (!is_sound(definition)) dictionary_fault("dict_err: definition of field '" + name + "' invalid");
    // Keeps the field inside the record: 4 bytes at offset 10 fit a record of 14 bytes but not one
    // of 13.
    if (offset + size_of(definition) > get_code(object, object_rec::o_recsize))
        dictionary_fault("dict_err: record size wrong for object '" + object_name(object) + "'");
    link_field(object, field, offset);
    const bool joins = !(get_code(object, object_rec::o_flags) & object_rec::no_joins);
    // The first joining object to be linked gives the field its address. Later ones that share it
    // are linked too but leave the address alone.
    if (joins && get_code(field, field_rec::f_addr) == 0)
        put_code(field, field_rec::f_addr, get_code(object, object_rec::o_record) + offset);
    return true;
}

void loadfields(code_link object, bool all_fields) {
    const int dictionary = dictionary_of(object);
    // An object whose fields are linked already is left alone, so a second call does no harm; one
    // without a dictionary has nothing to read.
    if (get_code(object, object_rec::o_fldobj) != 0 || dictionary < 0) return;
    const int object_id = get_code(object, object_rec::o_id);
    put(dict.rec.data(), dict_record::obj_id, object_id);
    // Starts at the object's lowest offset; the loop then reads on until an entry belongs to
    // another object.
    put(dict.rec.data(), dict_record::rec_offset, 0);
    pos_record(dictionary, 1);
    int total = 0;
    bool complete = true;
    while (nxt_record(dictionary) >= 0 && get(dict.rec.data(), dict_record::obj_id) == object_id) {
        const int offset = get(dict.rec.data(), dict_record::rec_offset);
        // With this option the fields must adjoin: sizes 2 and 5 need offsets 0 and 2, and a
        // record of 7 bytes.
        if (cmp_options.check_offsets && offset != total)
            dictionary_fault("dict_err: rec offsets invalid for object " + object_name(object));
        const field_record field = read_field(object, get(dict.rec.data(), dict_record::fld_id));
        total += size_of(field);
        // An unused field doesn't end the loop, as later ones may be used and the total needs them
        // all.
        if (!load_field(object, field, offset, all_fields)) complete = false;
    }
    if (cmp_options.check_offsets && total != get_code(object, object_rec::o_recsize))
        dictionary_fault("dict_err: record size wrong for object '" + object_name(object) + "'");
    if (complete) add_object_flags(object, object_rec::fields_complete);
}

static bool needs_whole_record(code_link object) {
    constexpr int written = object_rec::inserts | object_rec::deletes | object_rec::updates;
    return (get_code(object, object_rec::o_flags) & (object_rec::fields_complete | written)) != 0 ||
           has_file_type(object, "EP");
}

void load_obj_fields() {
    const code_link first = get_code(0, op_header::h_objects);
    // Whole records go first because they bring new fields into the program. An object of the
    // second pass that shares such a field then finds it and links it as well, which it would miss
    // in the opposite order.
    for (const code_link object : code_list(first, object_rec::o_next))
        if (needs_whole_record(object)) loadfields(object, true);
    for (const code_link object : code_list(first, object_rec::o_next)) {
        if (get_code(object, object_rec::o_fldobj) != 0) continue;
        loadfields(object, false);
        add_object_flags(object, object_rec::used_fields_only);
    }
}
