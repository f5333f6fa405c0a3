// The local fields of a routine and its lists of parameters and results. Calls that were compiled before the
// definition have left what they pass as the lists' entries, and are checked against it here.
#include "compiler/clauses.h"
#include "compiler/definitions/fields.h"
#include "compiler/definitions/routine_headers.h"

static code_link define_local(code_link routine) {
    const code_link field = fld_definition(word, true);
    prepend_record(code_at(routine, screen_rec::s_locals), field_rec::f_next, field);
    return field;
}

bool is_listed(code_link first, code_link end, code_link field) {
    for (code_link entry = first; entry != end; entry = get_code(entry, param_rec::next))
        if (get_code(entry, param_rec::field) == field) return true;
    return false;
}

namespace {

// A list being compared with the entries that earlier calls made.
struct checked_list {
    be24_at head;
    code_link expected = 0;  // the entry that the next field must match
    bool checking = false;
};

}  // namespace

static void add_entry(code_link routine, const checked_list& list, code_link field) {
    const code_link entry = getbss(param_rec::size);
    put_code(entry, param_rec::field, field);
    append_record(code_at(routine, list.head), param_rec::next, entry);
}

static void check_entry(code_link entry, code_link field) {
    const bool numeric = is_numeric(get_code(field, field_rec::f_desc));
    const bool defined = get_code(field, field_rec::f_desc) != 0;
    if (defined && numeric != (get_code(entry, param_rec::field) != 0))
        outerr(ce_parameter_types_wrong);
    else if (get_code(entry, param_rec::occurs) != get_code(field, field_rec::f_occurs))
        outerr(ce_parameter_occurrences_differ);
    put_code(entry, param_rec::field, field);
    put_code(entry, param_rec::occurs, 0);
}

static void list_field(code_link routine, checked_list& list, field_list kind, code_link field) {
    if (list.expected != 0) {
        check_entry(list.expected, field);
        list.expected = get_code(list.expected, param_rec::next);
        return;
    }
    if (list.checking && kind == field_list::parameters) {
        outerr(ce_parameter_list_mismatch);
        return;
    }
    list.checking = false;  // calls may take fewer results than there are
    add_entry(routine, list, field);
}

// A field that is local already: fine in another list, but it can't be defined again.
static void check_known_local(code_link routine, const checked_list& list, field_list kind, code_link field) {
    const std::string name = word;
    if (kind == field_list::locals) {
        outerr(ce_field_defined);
    } else if (is_listed(get_code(routine, list.head), list.expected, field)) {
        err_msg("Field name duplicated in list", name);
    }
    peek_word();
    if (wordid != kw_picture && wordid != kw_type && wordid != kw_like) return;
    if (kind != field_list::locals) outerr_ex(ce_field_defined, name);
    fld_definition(name, true);  // reads its clauses
}

void read_field_list(routine_header& header, field_list kind) {
    const code_link routine = header.routine;
    checked_list list{kind == field_list::returned ? screen_rec::s_returns : screen_rec::s_params};
    if (kind != field_list::locals) list.expected = get_code(routine, list.head);
    list.checking = list.expected != 0;
    skip_word(kw_fields);
    take_is();
    do {
        if (getword() != w_name) {
            statement_fault(ce_name_invalid);
            return;
        }
        code_link field = local_field(word);
        if (field == 0)
            field = define_local(routine);
        else
            check_known_local(routine, list, kind, field);
        if (kind != field_list::locals) list_field(routine, list, kind, field);
        peek_word();
    } while (wordid == w_name);
    if (list.checking && list.expected != 0) outerr(ce_parameter_list_mismatch);
}
