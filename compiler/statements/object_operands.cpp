/*
 * Reads the names behind a statement's keyword: a lone object, a star with a preposition and an
 * object, or fields followed by the preposition and their object. Errors that skip the statement
 * come back as 0, false or an empty operand, which the caller has to test for. Fields that don't
 * belong to the object are reported while reading goes on.
 */
#include "compiler/statements/object_operands.h"

#include "compiler/clauses.h"
#include "compiler/definitions/fields.h"
#include "compiler/definitions/objects.h"

code_link read_object() {
    if (getword() == w_name) return getobject(word);
    statement_fault(ce_object_name_expected);
    return 0;
}

void require_file_type(code_link object, std::string_view letters) {
    if (!has_file_type(object, letters)) outerr(ce_operation_invalid_for_file_type);
}

namespace {

// The fields that a statement names, in their order, and the object before their points.
struct named_fields {
    std::uint8_t head[3]{};
    code_link prefix = 0;

    code_link first() const { return get_be24(head); }
};

}  // namespace

static bool add_field(named_fields& list, const std::string& name) {
    code_link prefix = 0;
    const code_link field = get_fld(name, &prefix);
    if (field == 0) {
        nextstat();
        return false;
    }
    // Prefixes must agree from one field to the next, and having none counts as different: a field
    // with an object before its point, followed by one without, is reported.
    if (list.first() != 0 && prefix != list.prefix) outerr(ce_prefixes_not_consistent);
    list.prefix = prefix;
    const code_link use = getbss(field_use_rec::size);
    put_code(use, field_use_rec::field, field);
    put_code(use, field_use_rec::kind, field_use_rec::named);
    append_record(list.head, field_use_rec::next, use);
    return true;
}

static void check_fields(const named_fields& list, code_link object) {
    for (const code_link use : code_list(list.first(), field_use_rec::next)) {
        const code_link field = get_code(use, field_use_rec::field);
        if ((list.prefix == 0 || list.prefix == object) && in_object(object, field)) continue;
        // The current word is past the field by now, so the message needs the field's name from
        // here.
        errword = name_of_field(field);
        outerr(ce_field_not_in_given_object);
    }
}

object_operand read_object_or_fields(word_id preposition) {
    getword();
    if (wordid == kw_star && skip_word(preposition)) return {.object = read_object()};
    if (wordid != w_name) {
        statement_fault(ce_object_name_expected);
        return {};
    }
    // The first name can't be judged before the next word is known: another name or the
    // preposition makes it a field, otherwise it is the object. It is copied because getword
    // replaces `word`.
    const std::string first = word;
    getword();
    if (wordid != w_name && wordid != preposition) {
        put_back();
        return {.object = getobject(first)};
    }
    named_fields list;
    if (!add_field(list, first)) return {};
    for (; wordid == w_name; getword())
        if (!add_field(list, word)) return {};
    if (wordid != preposition) {
        statement_fault(ce_syntax);
        return {};
    }
    const code_link object = read_object();
    if (object != 0) check_fields(list, object);
    return {object, list.first()};
}

// A field outside the object is reported but still returned. 0 means that the field wasn't found
// and the statement was skipped.
code_link field_of_object(code_link object) {
    code_link prefix = 0;
    const code_link field = get_fld(word, &prefix);
    if (field == 0)
        nextstat();
    else if ((prefix != 0 && prefix != object) || !in_object(object, field))
        outerr(ce_field_not_in_object);
    return field;
}

bool read_leaving_fields(code_link object, std::uint8_t* head) {
    for (getword(); !ends_statement(); getword()) {
        if (wordid != w_name) {
            statement_fault(ce_field_name_expected);
            return false;
        }
        const code_link field = field_of_object(object);
        if (field == 0) return false;
        const code_link entry = getbss(fldlist_rec::size);
        put_code(entry, fldlist_rec::fl_field, field);
        // Prepending turns the order round: LEAVING town zip is chained as zip, then town.
        prepend_record(head, fldlist_rec::fl_next, entry);
    }
    return true;
}
