// The FIELD statement and the clauses that define fields, here and in OBJECT statements and routine headers.
#include "compiler/clauses.h"
#include "compiler/definitions/fields.h"
#include "compiler/definitions/name_checks.h"
#include "compiler/statements/statements.h"
#include "dbaccess/dictionary/dictionary.h"
#include "dbaccess/dictionary/dictionary_records.h"
#include "language/type_words.h"
#include "lib/values/value_format.h"

constexpr int largest_field = 32767;
constexpr int case_flags = field_rec::upper_case | field_rec::lower_case | field_rec::right_justify;

static constexpr field_desc any_amount(field_desc storage) {
    return make_desc(storage | fd_signed, 14, 4);
}

static void picture_clause(code_link field) {
    if (get_code(field, field_rec::f_desc) != 0) {
        clause_fault(ce_clause_duplicate);
        return;
    }
    picture_form form;
    if (dopic(form, nullptr) == picture_plain) put_code(field, field_rec::f_desc, form.desc);
}

static void type_clause(code_link field) {
    if (get_code(field, field_rec::f_type) != column_type::none) {
        clause_fault(ce_clause_duplicate);
        return;
    }
    take_is();
    getword();
    const column_type type = type_of_word(wordid);
    if (type == column_type::none) return void(missing_fault(ce_type_invalid));
    if (wordid == kw_color) put_code(field, field_rec::f_desc, binary_desc(5));
    put_code(field, field_rec::f_type, stored_as(type));
    consume();  // STRING also starts a statement
}

static void copy_field(code_link field, code_link model) {
    auto copy = [&](auto place) { put_code(field, place, get_code(model, place)); };
    copy(field_rec::f_fldid);
    copy(field_rec::f_ldictno);
    copy(field_rec::f_desc);
    copy(field_rec::f_type);
    put_code(field, field_rec::f_flags, get_code(model, field_rec::f_flags) & case_flags);
    if (get_code(field, field_rec::f_occurs) == 0) copy(field_rec::f_occurs);
}

static void copy_dictionary_field(code_link field, int dictionary) {
    const std::uint8_t* record = dict.fld.data();
    put_code(field, field_rec::f_ldictno, dictionary);
    put_code(field, field_rec::f_fldid, get(record, dict_field::fld_id));
    put_code(field, field_rec::f_desc, get(record, dict_field::fld_desc));
    put_code(field, field_rec::f_type, get(record, dict_field::fld_type));
    put_code(field, field_rec::f_flags, get(record, dict_field::fld_flags) & case_flags);
    if (get_code(field, field_rec::f_occurs) == 0)
        put_code(field, field_rec::f_occurs, get(record, dict_field::fld_occurs));
}

static void like_clause(code_link field) {
    if (get_code(field, field_rec::f_type) != column_type::none || get_code(field, field_rec::f_desc) != 0 ||
        get_code(field, field_rec::f_flags) != 0) {
        clause_fault(ce_clause_duplicate);
        return;
    }
    getword();
    if (const code_link model = getcache(word)) {
        if (model == field)
            err_msg("Field defined as itself", word);
        else
            copy_field(field, model);
    } else {
        errword = short_name(word);
        put(dict.fld.data(), dict_field::fld_name, errword);
        const int dictionary = get_field(-1, 1);
        if (dictionary < 0) {
            outerr(ce_field_not_defined);
            nextunident();
        } else {
            copy_dictionary_field(field, dictionary);
        }
    }
    if (get_code(field, field_rec::f_occurs) == 0) put_code(field, field_rec::f_occurs, 1);
}

static void occurs_clause(code_link field) {
    getword();
    if (wordid != w_number || decimals(word_desc) != 0 || word_num < 1 || word_num > largest_field) {
        missing_fault(ce_occurrence_invalid);
        return;
    }
    put_code(field, field_rec::f_occurs, static_cast<std::uint32_t>(word_num));
    skip_word(kw_times);
}

static void case_clause(code_link field, int flag, int other) {
    int flags = get_code(field, field_rec::f_flags);
    if (flags & other) warning(ce_both_cases_specified);
    put_code(field, field_rec::f_flags, (flags & ~other) | flag);
}

static void text_clause(code_link field, be24_at place) {
    once(field, place);
    take_is();
    if (getword() == w_string)
        put_code(field, place, putstr(word));
    else
        missing_fault(ce_syntax);
}

// False when the word belongs to what stands around the definition.
static bool field_clause(code_link field, bool local) {
    switch (wordid) {
        case kw_picture: picture_clause(field); return true;
        case kw_type: type_clause(field); return true;
        case kw_like: like_clause(field); return true;
        case kw_occurs: occurs_clause(field); return true;
        case kw_upper_case: case_clause(field, field_rec::upper_case, field_rec::lower_case); return true;
        case kw_lower_case: case_clause(field, field_rec::lower_case, field_rec::upper_case); return true;
        case kw_right_justify: case_clause(field, field_rec::right_justify, 0); return true;
        case kw_use_name_in_db:
            once(field, field_rec::f_dbname);
            put_code(field, field_rec::f_dbname, get_code(field, field_rec::f_name));
            return true;
        case kw_db_column_name: text_clause(field, field_rec::f_dbname); return true;
        case kw_drill_back: text_clause(field, field_rec::f_drill); return true;
        default:
            if (local && is_clause_word()) return false;
            clause_fault(ce_clause_invalid);
            return true;
    }
}

static field_desc storage_of_type(column_type type, field_desc desc) {
    constexpr field_desc sizes = fd_rounded | fd_signed | fd_integers | fd_decimals;
    if (!is_numeric(desc)) return desc;
    switch (type) {
        case column_type::zoned: return (desc & sizes) | fd_digits;
        case column_type::floating: return (desc & sizes) | fd_float;
        case column_type::packed: return (desc & sizes) | fd_packed;
        default: return desc;
    }
}

static void settle_type(code_link field) {
    column_type type = get_code(field, field_rec::f_type);
    field_desc desc = get_code(field, field_rec::f_desc);
    if (type != column_type::none && desc != 0) {
        desc = storage_of_type(type, desc);
        if (!checktype(type, desc)) outerr(ce_picture_type_mismatch);
    } else if (type != column_type::none) {
        desc = default_desc(type);
    } else if (desc != 0) {
        type = is_numeric(desc) ? column_type::numeric : column_type::alpha;
    } else {
        err_msg("PICTURE/TYPE missing", word);
        type = column_type::alpha;
    }
    put_code(field, field_rec::f_type, type);
    put_code(field, field_rec::f_desc, desc);
    conflict_if(is_numeric(desc) && (get_code(field, field_rec::f_flags) & case_flags));
}

static void settle_size(code_link field) {
    if (get_code(field, field_rec::f_occurs) == 0) put_code(field, field_rec::f_occurs, 1);
    int size = bytesize(get_code(field, field_rec::f_desc));
    if (size * get_code(field, field_rec::f_occurs) > largest_field) {
        outerr(ce_storage_too_large);
        size = 0;
    }
    put_code(field, field_rec::f_size, size);
}

static code_link new_field(const std::string& name) {
    const code_link name_text = putstr(short_name(name));
    const code_link field = getbss(field_rec::size);
    const int number = take_number(op_header::h_nfields);
    put_code(field, field_rec::f_name, name_text);
    put_code(field, field_rec::f_number, number);
    put_code(field, field_rec::f_fldid, -1);
    put_code(field, field_rec::f_dictno, field_rec::program_field);
    put_code(field, field_rec::f_ldictno, -1);
    return field;
}

field_desc default_desc(column_type type) {
    switch (type) {
        case column_type::alpha:
        case column_type::string: return 40;
        case column_type::none:
        case column_type::numeric:
        case column_type::money: return any_amount(fd_binary);
        case column_type::zoned: return any_amount(fd_digits);
        case column_type::packed: return any_amount(fd_packed);
        case column_type::floating: return any_amount(fd_float);
        case column_type::boolean: return desc_boolean;
        case column_type::date: return desc_date;
        case column_type::time:
        case column_type::date_time:
        case column_type::local_date_time: return desc_time;
        case column_type::blob: return 1;
    }
    return any_amount(fd_binary);
}

code_link fld_definition(std::string_view given_name, bool local) {
    std::string name(given_name);
    if (checkname(name) != name_good) outerr_ex(ce_name_invalid, name);
    const code_link field = new_field(name);
    if (local) {
        put_code(field, field_rec::f_dictno, field_rec::local_field);
    } else {
        enter_field(field);
        errword = short_name(name);
        put(dict.fld.data(), dict_field::fld_name, errword);
        if (get_field(-1, 1) >= 0) warning(ce_field_in_object);
    }
    if (is_mode(name) != 0) warn_msg("Potential conflict between field and mode of same name", name);
    for (getword(); !ends_statement() && (wordid & (endclause | special)); getword())
        if (!field_clause(field, local)) break;
    put_back();
    const reports_behind end;
    settle_type(field);
    settle_size(field);
    return field;
}

void dofield() {
    for (getword();; getword()) {
        if (getcache(word) != 0) outerr(ce_field_defined);
        if (wordid != w_name) {
            statement_fault(ce_name_invalid);
            return;
        }
        fld_definition(word, false);
        getword();
        const bool ended = ends_statement();
        put_back();
        if (ended) return;
    }
}
