// The OBJECT statement: a file that the program defines itself.
#include "compiler/definitions/objects.h"

#include <set>
#include <utility>
#include <vector>

#include "compiler/clauses.h"
#include "compiler/definitions/fields.h"
#include "compiler/definitions/object_layouts.h"
#include "compiler/statements/statements.h"
#include "dbaccess/dictionary/dictionary.h"
#include "dbaccess/log/trans_log.h"

namespace {

constexpr int most_keys = 16, most_key_fields = 8;

// Gathers what can't be settled while clauses are still being read, because they may come in any
// order. settle_flags, settle_keys and the end of doobject use it.
struct object_definition {
    code_link object = 0;
    code_link like = 0;  // the program object that it was defined LIKE
    bool joins_given = false, no_joins = false, no_rowid = false, has_separator = false;
};

}  // namespace

// FILE, VERSION, SEPARATOR: the literal that must follow.
static bool read_literal() {
    take_is();
    if (getword() == w_string) return true;
    missing_fault(ce_alpha_literal_expected);
    return false;
}

// A literal of the wrong length is reported, but its first character is stored all the same: ";;"
// gives an error and the separator ';'. An empty one stores 0, which counts as not given.
static void character_clause(code_link object, byte_at field) {
    if (!read_literal()) return;
    if (word.size() != 1) outerr(ce_alpha_literal_invalid);
    put_code(object, field, word.empty() ? 0 : static_cast<std::uint8_t>(word[0]));
}

// Case matters in these letters: 't' is fixed-length text and 'T' is plain text. 0 stands for a
// word that is no type.
static char type_letter(word_id id) {
    switch (id) {
        case kw_c_isam_dat: return 'C';
        case kw_db_sequential: return 'D';
        case kw_fixed_length_text: return 't';
        case kw_indexed: return 'I';
        case kw_memory: return 'M';
        case kw_pipe: return 'N';
        case kw_csv: return 'P';
        case kw_sequential: return 'S';
        case kw_text: return 'T';
        case kw_external: return 'E';
        default: return 0;
    }
}

static void type_clause(code_link object) {
    take_is();
    getword();
    const char letter = type_letter(wordid);
    if (letter == 0) {
        missing_fault(ce_type_invalid);
        return;
    }
    put_code(object, object_rec::o_filtype, static_cast<std::uint8_t>(letter));
    // Keys given before such a type are dropped without a report, so KEY a TYPE TEXT passes, while
    // TYPE TEXT KEY a is an error found in settle_keys.
    if (letter != 'I' && letter != 'M') put_code(object, object_rec::o_keylist, 0);
}

// FIELD-JOINS and NO-JOINS share one marker, so a second clause of either kind is a conflict. The
// later one still decides.
static void joins_clause(object_definition& definition, bool no_joins) {
    conflict_if(definition.joins_given);
    definition.joins_given = true;
    definition.no_joins = no_joins;
}

// --- LIKE ---

static void copy_object(code_link object, code_link model) {
    put_code(object, object_rec::o_like, model);
    auto copy = [&](auto field) { put_code(object, field, get_code(model, field)); };
    // A memory object without FILE is given its own name as file name by doobject. Copying that
    // would make both objects use one file.
    const bool named_after_itself =
        get_code(model, object_rec::o_file) == get_code(model, object_rec::o_name);
    if (!named_after_itself) copy(object_rec::o_file);
    copy(object_rec::o_filtype);
    copy(object_rec::o_version);
    copy(object_rec::o_separator);
    copy(object_rec::o_id);
    copy(object_rec::o_dictno);
    copy(object_rec::o_indexed);
    constexpr int copied_flags = object_rec::used_fields_only | object_rec::fields_complete |
                                 object_rec::no_joins | object_rec::no_rowid;
    put_code(object, object_rec::o_flags, get_code(model, object_rec::o_flags) & copied_flags);
    set_record_buffer(object, get_code(model, object_rec::o_recsize));
    for (const code_link link : code_list(get_code(model, object_rec::o_fldobj), fldobj_rec::fo_fldobj))
        link_field(object, get_code(link, fldobj_rec::fo_field), get_code(link, fldobj_rec::fo_offs));
}

static void take_model(object_definition& definition) {
    const code_link object = definition.object;
    if (getword() != w_name) {
        missing_fault(ce_object_name_expected);
        return;
    }
    if (const code_link model = find_program_object(word)) {
        // This can happen because doobject enters the new object before it reads the clauses.
        if (model == object) {
            err_msg("Defining object as itself", word);
            return;
        }
        definition.like = model;
        copy_object(object, model);
        return;
    }
    errword = short_name(word);
    const int dictionary = find_dictionary_object(word);
    // Stored before obj_from_dict runs, which reads the number from the object. After a failed
    // search it is -1, the value for no dictionary.
    put_code(object, object_rec::o_dictno, dictionary);
    if (dictionary < 0)
        clause_fault(ce_object_not_in_dictionary);
    else
        obj_from_dict(object);
}

// What the object has been given already stays its own: a work file must not become the model's file.
static void like_clause(object_definition& definition) {
    const code_link object = definition.object;
    once(object, object_rec::o_record);
    const code_link file = get_code(object, object_rec::o_file);
    const auto type = get_code(object, object_rec::o_filtype);
    const auto version = get_code(object, object_rec::o_version);
    const auto separator = get_code(object, object_rec::o_separator);
    take_model(definition);
    // Only clauses before LIKE need this help, since later ones simply overwrite what was copied.
    // FILE "x" LIKE a and LIKE a FILE "x" both end with "x".
    if (file != 0) put_code(object, object_rec::o_file, file);
    if (type != 0) put_code(object, object_rec::o_filtype, type);
    if (version != 0) put_code(object, object_rec::o_version, version);
    if (separator != 0) put_code(object, object_rec::o_separator, separator);
}

// --- RECORD ---

static bool is_linked(code_link object, code_link field) {
    for (const code_link link : code_list(get_code(object, object_rec::o_fldobj), fldobj_rec::fo_fldobj))
        if (get_code(link, fldobj_rec::fo_field) == field) return true;
    return false;
}

// The field that an entry names or defines; 0 when there is none, which is then reported.
static code_link record_field() {
    // Copied, because reading one word ahead replaces `word`.
    const std::string name = word;
    const code_link known = getcache(name);
    getword();
    // The next word tells a definition from a mere name: in `f PIC X(10) g` the PIC makes f a new
    // field, while a following name or END-RECORD leaves f to be looked up.
    const bool has_clauses = !ends_statement() && (wordid & (endclause | special));
    put_back();
    if (known != 0) {
        if (has_clauses) {
            outerr_ex(ce_field_defined, name);
            // The clauses must be read even after the error, or they would be taken for the next
            // entries of the record.
            fld_definition(name, true);  // reads the clauses
        }
        return known;
    }
    return has_clauses ? fld_definition(name, false) : get_fld(name);
}

// Compares only the first 16 characters of column names, so two longer names that differ after
// that count as the same. Fields without a column name are not checked.
static void check_column_name(code_link object, code_link field) {
    const auto column_of = [](code_link of) {
        return code_text(get_code(of, field_rec::f_dbname)).substr(0, 16);
    };
    if (get_code(field, field_rec::f_dbname) == 0) return;
    for (const code_link link : code_list(get_code(object, object_rec::o_fldobj), fldobj_rec::fo_fldobj)) {
        const code_link other = get_code(link, fldobj_rec::fo_field);
        // The field is linked by now, so the list holds it too and it must not be compared with
        // itself.
        if (other != field && column_of(other) == column_of(field)) {
            warn_msg("DB column name used by another field in object", name_of_field(field));
            return;
        }
    }
}

static void record_clause(code_link object) {
    take_is();
    add_object_flags(object, object_rec::fields_complete);
    if (get_code(object, object_rec::o_record) != 0) {
        outerr(ce_clause_duplicate);
        // A second record starts from an empty list, so that its offsets don't mix with those of
        // the first.
        put_code(object, object_rec::o_fldobj, 0);
    }
    int record_size = 0;
    for (getword(); !ends_statement(); getword()) {
        const code_link field = record_field();
        if (field == 0) continue;
        if (is_linked(object, field)) err_msg("Field already defined in record", name_of_field(field));
        link_field(object, field, record_size);
        // The running size is also the offset of the next field. With f of 10 bytes and g of 2
        // bytes occurring 3 times, f lies at 0, g at 10, and the record ends at 16.
        record_size += get_code(field, field_rec::f_occurs) * get_code(field, field_rec::f_size);
        check_column_name(object, field);
    }
    if (wordid == kw_end_record || wordid == kw_end)
        consume();
    else
        err_msg("END-RECORD missing", word);
    if (record_size < 1 || record_size > object_rec::largest_record) {
        outerr(ce_record_size_invalid);
        // Without a buffer, a first record leaves o_record at 0, so doobject reports the missing
        // fields as well.
        return;
    }
    set_record_buffer(object, record_size);
    // With a record of its own the object no longer belongs to a dictionary, so in_object searches
    // its links instead.
    put_code(object, object_rec::o_dictno, -1);
}

// --- KEY ---

static int key_count(code_link object) {
    return static_cast<int>(code_list(get_code(object, object_rec::o_keylist), key_rec::next).size());
}

// The fields of a key; -1 when one is unknown.
static int key_fields(code_link object, code_link key) {
    int count = 0;
    for (getword(); wordid == w_name; getword(), count++) {
        const code_link field = get_fld(word);
        if (field == 0) {
            nextclause();
            return -1;
        }
        if (!in_object(object, field)) outerr(ce_field_not_in_object);
        if (get_code(field, field_rec::f_occurs) > 1) err_msg("Key field cannot be an array", word);
        add_key_part(key, field, skip_word(kw_desc));
    }
    put_back();
    return count;
}

static void key_clause(code_link object) {
    take_is();
    // The number comes from the keys present now, so after a type that dropped them it starts
    // again at 1.
    const int number = key_count(object) + 1;
    const code_link key = add_key(object, number, 0);
    if (number > most_keys) outerr(ce_too_many_keys);
    const int fields = key_fields(object, key);
    // The key stays in the list with the parts read so far, which keeps settle_keys from also
    // reporting an object without keys.
    if (fields < 0) return;
    int flags = 0;
    // The options may come in any order, and repeating one changes nothing.
    for (;;) {
        if (skip_word(kw_unique))
            flags |= key_rec::unique;
        else if (skip_word(kw_db_index_only))
            flags |= key_rec::database_only;
        else if (skip_word(kw_compress))
            flags |= key_rec::compressed;
        else
            break;
    }
    put_code(key, key_rec::flags, flags);
    if (fields < 1 || fields > most_key_fields) outerr(ce_key_field_count);
}

// --- the statement ---

static void object_clause(object_definition& definition) {
    const code_link object = definition.object;
    switch (wordid) {
        case kw_field_joins: return joins_clause(definition, false);
        case kw_no_joins: return joins_clause(definition, true);
        case kw_no_rowid:
            conflict_if(definition.no_rowid);
            definition.no_rowid = true;
            return;
        case kw_file:
            if (read_literal()) put_code(object, object_rec::o_file, putstr(word));
            return;
        case kw_version: return character_clause(object, object_rec::o_version);
        case kw_separator:
            definition.has_separator = true;
            return character_clause(object, object_rec::o_separator);
        case kw_type: return type_clause(object);
        case kw_key: return key_clause(object);
        case kw_record: return record_clause(object);
        case kw_like: return like_clause(definition);
        default: clause_fault(ce_clause_invalid);
    }
}

// Flags may have come from a LIKE model, so FIELD-JOINS first clears an inherited NO-JOINS before
// the object's own is set. NO-ROWID can only be added, not taken back, and brings used_fields_only
// with it.
static void settle_flags(const object_definition& definition) {
    int flags = get_code(definition.object, object_rec::o_flags);
    if (definition.joins_given) flags &= ~object_rec::no_joins;
    if (definition.no_joins) flags |= object_rec::no_joins;
    if (definition.no_rowid) flags |= object_rec::no_rowid | object_rec::used_fields_only;
    put_code(definition.object, object_rec::o_flags, flags);
}

// Unless the object is NO-JOINS, its fields live in its record.
static void place_fields(code_link object) {
    if (get_code(object, object_rec::o_flags) & object_rec::no_joins) return;
    for (const code_link link : code_list(get_code(object, object_rec::o_fldobj), fldobj_rec::fo_fldobj))
        put_code(get_code(link, fldobj_rec::fo_field), field_rec::f_addr,
                 get_code(object, object_rec::o_record) + get_code(link, fldobj_rec::fo_offs));
}

// The copy has key records of its own but shares the list of parts with the model, so a change to
// a part shows in both.
static void copy_keys(code_link object, code_link model) {
    for (const code_link key : code_list(get_code(model, object_rec::o_keylist), key_rec::next)) {
        const code_link copy = add_key(object, get_code(key, key_rec::number), get_code(key, key_rec::flags));
        put_code(copy, key_rec::parts, get_code(key, key_rec::parts));
    }
}

// The direction belongs to the comparison, so b and b DESC are different keys.
static std::vector<std::pair<int, int>> parts_of(code_link key) {
    std::vector<std::pair<int, int>> parts;
    for (const code_link part : code_list(get_code(key, key_rec::parts), key_part_rec::next))
        parts.emplace_back(get_code(part, key_part_rec::field), get_code(part, key_part_rec::descending));
    return parts;
}

// No indexed file can have two of the same fields, so that neither `OPEN` nor `CREATE` would ever succeed.
static void warn_of_equal_keys(code_link object) {
    std::set<std::vector<std::pair<int, int>>> known;
    for (const code_link key : code_list(get_code(object, object_rec::o_keylist), key_rec::next)) {
        if (get_code(key, key_rec::flags) & key_rec::database_only) return;
        // A key without parts is passed over. Order counts but options don't: KEY a b and KEY b a
        // differ, while KEY b and KEY b UNIQUE are equal.
        if (const auto parts = parts_of(key); !parts.empty() && !known.insert(parts).second)
            warn_msg("No file can have the same key twice", name_of_field(parts.front().first));
    }
}

// Keys are settled after all clauses because TYPE may follow KEY. Keys of the object's own replace
// those of its model altogether; only without any are they taken from the LIKE object or the
// dictionary. If that brings none either, it is an error.
static void settle_keys(const object_definition& definition) {
    const code_link object = definition.object;
    const bool has_keys = get_code(object, object_rec::o_keylist) != 0;
    if (!has_file_type(object, "IM")) {
        if (has_keys) outerr(ce_file_without_keys);
    } else if (has_keys) {
        if (has_file_type(object, "I")) warn_of_equal_keys(object);
    } else {
        if (definition.like != 0)
            copy_keys(object, definition.like);
        else if (dictionary_of(object) >= 0)
            load_dict_keys(object);
        if (get_code(object, object_rec::o_keylist) == 0) outerr(ce_object_without_keys);
    }
}

void doobject() {
    if (getword() != w_name) {
        statement_fault(ce_object_name_expected);
        return;
    }
    // Names are cut to 40 characters before they are looked up or stored.
    const std::string name = word.substr(0, 40);
    errword = name;
    // An object that was loaded from the dictionary by an earlier use is found here too.
    if (find_program_object(name)) {
        err_msg("Object already defined or referenced", name);
        nextstat();
        return;
    }
    if (find_dictionary_object(name) >= 0) {
        statement_fault(ce_object_in_dictionary);
        return;
    }
    object_definition definition{.object = new_object(name)};
    for (getword(); is_clause_word() && !ends_statement(); getword()) object_clause(definition);
    put_back();

    const reports_behind end;
    const code_link object = definition.object;
    // The flags come first, as place_fields goes by NO-JOINS after all clauses have had their say.
    settle_flags(definition);
    // An object from a dictionary may lack links at this point, since loadfields adds them later.
    // One with its own record must have them.
    if (get_code(object, object_rec::o_record) == 0 ||
        (get_code(object, object_rec::o_fldobj) == 0 && dictionary_of(object) < 0))
        outerr(ce_object_without_fields);
    place_fields(object);
    settle_keys(definition);
    // Nobody else sees a file in memory, but the program finds it by a name.
    if (file_type(object) == 'M' && get_code(object, object_rec::o_file) == 0)
        put_code(object, object_rec::o_file, get_code(object, object_rec::o_name));
    // Decided only now, because SEPARATOR, TYPE and LIKE may come in any order.
    if (file_type(object) == 'E' && get_code(object, object_rec::o_separator) == 0)
        put_code(object, object_rec::o_separator, '|');
    if (file_type(object) != 'E' && definition.has_separator) warn_msg("Clause ignored", "separator");
    // An object made by LIKE isn't warned about again, since its model already had the warning if
    // it was due.
    const bool has_own_record = definition.like == 0 && dictionary_of(object) < 0;
    if (file_type(object) == 'I' && has_own_record &&
        get_code(object, object_rec::o_recsize) > tr_longest_updated)
        warn_msg("Record too long to be changed in a logged transaction", name);
}
