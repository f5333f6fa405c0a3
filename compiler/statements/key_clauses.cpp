/*
 * Fills an index_spec from the clauses by which a statement picks a key and a place in it.
 * on_index stores the number of a key and, when just its leading parts are named, their count.
 * keyis finds the key again by that number and compiles one value per part; fin_index checks the
 * SAME or DIFFERENT fields against the key and stores their number as the count instead. Results
 * pass from clause to clause through the spec and the caller's field list. A key_fields of 0
 * stands for the whole key.
 */
#include "compiler/statements/key_clauses.h"

#include <algorithm>

#include "compiler/clauses.h"
#include "compiler/definitions/fields.h"
#include "compiler/definitions/objects.h"
#include "compiler/expressions/expression_parts.h"

// ON INDEX stops reading at this many and leaves a further name to the caller, while SAME and
// DIFFERENT report it.
constexpr std::size_t most_fields = 8;

static void add_flags(std::uint8_t* spec, int flags) {
    put(spec, index_spec::flags, get(spec, index_spec::flags) | flags);
}

static code_link chosen_key(const std::uint8_t* spec) {
    return find_key(get(spec, index_spec::object), get(spec, index_spec::index));
}

static std::vector<code_link> parts_of(code_link key) {
    return code_list(get_code(key, key_rec::parts), key_part_rec::next);
}

void init_index(std::uint8_t* spec) {
    put(spec, index_spec::index, 1);
    add_flags(spec, index_spec::always);
}

code_link new_index_spec(code_link object) {
    const code_link spec = getbss(index_spec::size);
    put_code(spec, index_spec::object, object);
    init_index(code_at(spec));
    return spec;
}

// Takes the first part of the object's first key, whatever key the clauses chose, and replaces the
// field list of the spec. For an object without keys the spec stays as it is.
void read_one_key_field(std::uint8_t* spec) {
    const code_link key = get_code(get(spec, index_spec::object), object_rec::o_keylist);
    const code_link part = key == 0 ? 0 : get_code(key, key_rec::parts);
    if (part == 0) return;
    const code_link use = getbss(field_use_rec::size);
    put_code(use, field_use_rec::field, get_code(part, key_part_rec::field));
    put(spec, index_spec::fields, use);
}

// --- ON INDEX ---

namespace {

// A field in the order of an index.
struct ordered_field {
    code_link field;
    bool descending;
};

}  // namespace

// Needs at least as many parts as fields, so begins_with must have accepted the key before.
static bool same_order(const std::vector<code_link>& parts, const std::vector<ordered_field>& fields) {
    for (std::size_t i = 0; i < fields.size(); i++)
        if ((get_code(parts[i], key_part_rec::descending) != 0) != fields[i].descending) return false;
    return true;
}

static bool begins_with(const std::vector<code_link>& parts, const std::vector<ordered_field>& fields) {
    if (parts.size() < fields.size()) return false;
    for (std::size_t i = 0; i < fields.size(); i++)
        if (get_code(parts[i], key_part_rec::field) != fields[i].field) return false;
    return true;
}

// The key whose leading parts are these fields: one that has no more parts and the same order if there is
// one, else the first in the same order, else the first. Keys of the database alone can't be chosen.
static code_link key_by_fields(code_link object, const std::vector<ordered_field>& fields) {
    code_link best = 0;
    bool best_order = false;
    for (const code_link key : code_list(get_code(object, object_rec::o_keylist), key_rec::next)) {
        // Ends the search instead of passing over the key, so this relies on such keys standing at
        // the end of the list.
        if (get_code(key, key_rec::flags) & key_rec::database_only) break;
        const std::vector<code_link> parts = parts_of(key);
        if (!begins_with(parts, fields)) continue;
        const bool order = same_order(parts, fields);
        if (order && parts.size() == fields.size()) return key;
        // An earlier find gives way just once: when its order differs and this key has the right
        // one.
        if (best != 0 && (best_order || !order)) continue;
        best = key;
        best_order = order;
    }
    return best;
}

static bool belongs(code_link object, code_link field, code_link prefix) {
    return (prefix == 0 || prefix == object) && in_object(object, field);
}

// Returns 0 even when no key fits, since the clause has then been read to its end; an unknown
// field skips the rest of it. A field with another object's prefix is reported but still takes
// part in the search.
static int index_by_fields(std::uint8_t* spec) {
    const code_link object = get(spec, index_spec::object);
    std::vector<ordered_field> fields;
    while (getword() == w_name && fields.size() < most_fields) {
        code_link prefix = 0;
        const code_link field = get_fld(word, &prefix);
        if (field == 0) return nextclause();
        if (prefix != 0 && prefix != object) outerr(ce_field_not_in_object);
        fields.push_back({field, skip_word(kw_desc)});
    }
    put_back();
    const code_link key = fields.empty() ? 0 : key_by_fields(object, fields);
    if (key == 0) {
        outerr(ce_no_such_index);
        return 0;
    }
    const std::vector<code_link> parts = parts_of(key);
    if (!same_order(parts, fields)) warn_msg("Possible confusion over ascending/descending key fields", word);
    // Naming town and code DESC of an index on town, code DESC and zip stores 2 and marks the key
    // as partial. Naming all three leaves the count alone.
    if (fields.size() < parts.size()) {
        put(spec, index_spec::key_fields, fields.size());
        add_flags(spec, index_spec::partial_key);
    }
    put(spec, index_spec::index, get_code(key, key_rec::number));
    return 0;
}

static int index_by_number(std::uint8_t* spec) {
    if (decimals(word_desc) != 0 || word_num < 0) return clause_fault(ce_numeric_value_invalid);
    code_link key = get_code(get(spec, index_spec::object), object_rec::o_keylist);
    while (key != 0 && !(get_code(key, key_rec::flags) & key_rec::database_only) &&
           get_code(key, key_rec::number) != word_num)
        key = get_code(key, key_rec::next);
    // The loop also stops on a key of the database alone, so that case has to be told apart from a
    // match.
    if (key == 0 || (get_code(key, key_rec::flags) & key_rec::database_only))
        outerr(ce_no_such_index);
    else
        put(spec, index_spec::index, get_code(key, key_rec::number));
    return 0;
}

// ON INDEX has to come before KEY IS, because the values are compiled against the parts of the key
// chosen by then. The wrong order is reported, but the clause is still read.
int on_index(std::uint8_t* spec) {
    if (get(spec, index_spec::values) != 0) outerr(ce_on_index_before_key);
    if (getword() != kw_index) return missing_fault(ce_syntax);
    if (getword() == w_number) return index_by_number(spec);
    put_back();
    return index_by_fields(spec);
}

// --- KEY IS ---

static bool ends_values() {
    return ends_statement() || is_clause_word() || wordid == kw_first || wordid == kw_last ||
           (wordid == w_name && !is_field(word));
}

// The value for a key part; false when it doesn't suit the part's field.
static bool key_value(std::uint8_t* spec, code_link part) {
    // The comparison of alpha() with is_numeric() below is true for a mismatch: an alpha value for
    // a numeric field, or a numeric value for an alpha one.
    const code_link field = get_code(part, key_part_rec::field);
    code_link chain = 0;
    if (value_chain(chain, get_code(field, field_rec::f_type)) != 0 ||
        shape.alpha() == is_numeric(get_code(field, field_rec::f_desc)))
        return false;
    check_moment(field, chain);
    // Behind another value -1 is the next one, though `n - 1` may have been meant.
    if (get(spec, index_spec::values) != 0 && single_literal(chain) != 0 && !shape.alpha()) {
        const reports_behind end;
        check_compared(field, literal_value(chain), op_condition::equal);
    }
    // Appended last, because the test above takes an empty list as the sign of a first value.
    append_item(spec + index_spec::values.at, chain);
    return true;
}

int keyis(std::uint8_t* spec) {
    conflict_if(get(spec, index_spec::values) != 0);
    if (get(spec, index_spec::index) == 0) put(spec, index_spec::index, 1);
    if (!has_file_type(get(spec, index_spec::object), "IM")) outerr(ce_operation_invalid_for_file_type);
    take_is();
    const code_link key = chosen_key(spec);
    if (key == 0) return clause_fault(ce_key_values_not_compatible);

    const std::vector<code_link> parts = parts_of(key);
    std::size_t count = 0;
    for (; count < parts.size(); count++) {
        peek_word();
        if (ends_values()) break;
        if (!key_value(spec, parts[count])) return clause_fault(ce_key_values_not_compatible);
    }
    // Must come before the test for a full key: without a count from ON INDEX, no values at all
    // would equal the 0 in `wanted`.
    if (count == 0) return clause_fault(ce_key_values_not_compatible);
    const std::size_t wanted = get(spec, index_spec::key_fields);  // from ON INDEX
    if (wanted != 0 && count > wanted) outerr(ce_key_values_not_compatible);
    // With three parts and no fields from ON INDEX, one value gives a count of 1 and a partial
    // key. Behind ON INDEX town the same value equals `wanted` and makes the key full, next to the
    // partial flag that ON INDEX has already set.
    if (count == parts.size() || count == wanted) {
        add_flags(spec, index_spec::full_key);
    } else {
        put(spec, index_spec::key_fields, count);
        add_flags(spec, index_spec::partial_key);
    }
    return 0;
}

// A count of 2 gives the field of the second part, a count of 0 that of the last. The result is 0
// when the key isn't found, has no parts or has fewer than the count.
code_link last_key_field(const std::uint8_t* spec) {
    const code_link key = chosen_key(spec);
    if (key == 0) return 0;
    const std::vector<code_link> parts = parts_of(key);
    const std::size_t count = get(spec, index_spec::key_fields);
    if (parts.empty() || count > parts.size()) return 0;
    return get_code(count == 0 ? parts.back() : parts[count - 1], key_part_rec::field);
}

// --- NEXT, PREV, SAME, DIFFERENT ---

void get_same_fields(std::uint8_t* spec, std::vector<code_link>& fields) {
    const code_link object = get(spec, index_spec::object);
    add_flags(spec, wordid == kw_same ? index_spec::same : index_spec::different);
    if (!has_file_type(object, "IM")) outerr(ce_operation_invalid_for_file_type);
    while (getword() == w_name && is_field(word)) {
        const std::string name = word;
        code_link prefix = 0;
        const code_link field = get_fld(name, &prefix);
        if (field == 0) continue;
        if (!belongs(object, field, prefix)) outerr(ce_field_not_in_object);
        // Dropping a repeated field keeps the size of the list equal to the number of different
        // fields, which fin_index stores as the count.
        if (std::find(fields.begin(), fields.end(), field) != fields.end())
            warn_msg("Field already specified", name);
        else if (fields.size() == most_fields)
            err_msg("Too many fields specified", name);
        else
            fields.push_back(field);
    }
    put_back();
}

int get_direct(std::uint8_t* spec, std::vector<code_link>& fields) {
    constexpr int directions =
        index_spec::next | index_spec::prev | index_spec::first | index_spec::last | index_spec::current;
    // Tested before the new bit goes in, else the clause would conflict with itself.
    conflict_if(get(spec, index_spec::flags) & directions);
    add_flags(spec, wordid == kw_prev ? index_spec::prev : index_spec::next);
    getword();
    if (wordid == kw_same || wordid == kw_different)
        get_same_fields(spec, fields);
    else
        put_back();
    return 0;
}

int fin_index(std::uint8_t* spec, const std::vector<code_link>& fields) {
    if (!(get(spec, index_spec::flags) & (index_spec::same | index_spec::different)) || fields.empty())
        return 0;
    const code_link key = chosen_key(spec);
    if (key == 0) {
        put_back();
        return clause_fault(ce_key_values_not_compatible);
    }
    // The fields may stand in any order as long as together they are the leading parts. With a key
    // of town, code and zip, `code town` leaves nothing over, while `town zip` stops at code and
    // reports zip.
    std::vector<code_link> left = fields;
    for (code_link part : parts_of(key)) {
        const auto found = std::find(left.begin(), left.end(), get_code(part, key_part_rec::field));
        if (found == left.end()) break;
        left.erase(found);
    }
    for (code_link field : left)
        err_msg("Only leading key fields allowed for SAME/DIFF", name_of_field(field));
    // Has to be read before the put below replaces the count that an earlier clause left.
    const std::size_t wanted = get(spec, index_spec::key_fields);
    if (wanted != 0 && wanted < fields.size()) err_msg("Too many fields specified for SAME/DIFF", word);
    put(spec, index_spec::key_fields, fields.size());
    return 0;
}
