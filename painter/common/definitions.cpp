/*
 * Parses the fields that a source defines and finds the type, descriptor and occurrences that
 * belong to a field's name. The readers share the scanner's current word; one that meets a word it
 * can't use puts it back for the next. `read_definition` turns a name and its clauses into a
 * field, which FIELD statements and records add to `scal` and LOCAL clauses to the caller's list.
 * As each field is recorded before the next is read, a LIKE clause can refer to the fields before
 * it. `getfield` searches these lists first and then the dictionaries.
 */
#include "painter/common/definitions.h"

#include <algorithm>

#include "compiler/definitions/name_checks.h"
#include "dbaccess/dictionary/dictionary.h"
#include "dbaccess/dictionary/dictionary_records.h"
#include "language/compile_messages.h"
#include "language/type_words.h"
#include "lib/letter_case.h"
#include "lib/values/pictures.h"
#include "painter/common/parse_errors.h"
#include "painter/common/text/reader.h"

namespace painter {

// Nothing here empties the list or looks for duplicates. Of two fields with the same name,
// `getfield` finds the one recorded first.
field_list scal;

constexpr int most_occurrences = 32767;
// The descriptor of a text is its plain length, so 40 stands for x(40).
constexpr field_desc one_digit = float_desc(1), any_amount = signed_float_desc(14, 4), usual_text = 40;

static bool in_report_painter() {
    return gw_dialect == &report_painter_dialect;
}

static void skip_statement(int error) {
    // The report comes before the skip, which moves on from the word that it names.
    merror(error);
    painter::nextstat();
}

// --- clauses ---

static bool occurs_clause(pnt_calc_field& field) {
    if (is_name(getword())) {  // a macro, whose value is unknown
        field.occurs = in_report_painter() ? 2 : 1;
    } else if (wordid == w_number && decimals(word_desc) == 0 && word_num >= 1 &&
               word_num <= most_occurrences) {
        field.occurs = static_cast<int>(word_num);
    } else {
        // Reached by 0, by 2.5 and by 40000. The rest of the statement is skipped, and false makes
        // `read_definition` drop the field.
        skip_statement(in_report_painter() ? ce_occurrence_invalid : ce_clause_duplicate);
        return false;
    }
    take_word(kw_times);
    return true;
}

static void dotype(pnt_calc_field& field) {
    take_word(kw_is);
    field.type = type_of_word(getword());
    if (field.type == column_type::none) {
        merror(ce_type_invalid);
        // A word that begins another clause is left for the next reader. Any other wrong word is
        // swallowed, so that the definition can go on behind it.
        if (wordid & endclause) put_back();
        return;
    }
    if (wordid == kw_color) field.desc = float_desc(5);
    consume();  // STRING also starts a statement
}

static void like_clause(pnt_calc_field& field, const field_list& locals) {
    if (!is_name(getword())) return;
    const found_field model = getfield(word, locals);
    field.type = model.type;
    // An unknown model needs no test here, because `getfield` then gives a number of one digit.
    field.desc = model.desc;
    // Passed on so that money copied from a dictionary field, even through several LIKE clauses,
    // is still shown as money.
    field.like = model.like;
    // Zero means that no OCCURS clause has come yet. With a model of 10 occurrences, LIKE alone
    // gives 10, while OCCURS 2 gives 2 whether it stands before or after LIKE.
    if (field.occurs == 0) field.occurs = model.occurs;
}

static void pic_clause(pnt_calc_field& field) {
    const picture_clause picture = dopic();
    field.desc = picture.desc;
    // An invalid picture leaves the descriptor at 0, and a type given by another clause then
    // supplies the usual one.
    if (!picture.valid && !picture.computed && in_report_painter())
        pmsg(err_table[ce_picture_invalid].text, picture.text);
}

// Reads up to the first word that is no clause of a definition, which stays. False when the statement was
// skipped.
static bool read_clauses(pnt_calc_field& field, const field_list& locals) {
    for (;;) {
        switch (getword()) {
            case kw_occurs:
                if (!occurs_clause(field)) return false;
                break;
            case kw_pic: pic_clause(field); break;
            case kw_type: dotype(field); break;
            case kw_like: like_clause(field, locals); break;
            case kw_db_column_name:
            case kw_drill_back:
                take_word(kw_is);
                // The name or string that follows is passed over unchecked, as the painter keeps
                // nothing of it.
                getword();
                break;
            case kw_upper_case:
            case kw_lower_case:
            case kw_right_justify:
            case kw_use_name_in_db: break;
            default: put_back(); return true;
        }
    }
}

// --- definitions ---

namespace {

// In a FIELD statement every name has clauses, and no other clause can follow them.
enum class place { statement, list };

}  // namespace

static std::optional<pnt_calc_field> read_definition(place where, const field_list& locals) {
    // `occurs` starts at 0, against the usual 1, so that `like_clause` can tell whether a count
    // was given.
    pnt_calc_field field{.name = lower_case(word.substr(0, name_length)), .occurs = 0, .line = lineno};
    if (where == place::statement && is_name(peek_word())) {
        // A name directly behind the field's name must be a known macro or be written with
        // capitals, which is taken for a macro too. In `a AMOUNT b pic x` the field `a` becomes a
        // number of one digit and reading goes on with `b`. Any other name skips the statement.
        if (wordid != w_macro && !word_had_capitals) {
            painter::nextstat();
            return {};
        }
        consume();  // a macro stands for the clauses
        skip_macro_func();
        field.type = column_type::numeric;
        field.desc = one_digit;
    }
    if (!read_clauses(field, locals)) return {};
    // Behind the clauses only the next field's name or the end of the statement may follow.
    // Anything else drops this field and skips the rest.
    if (where == place::statement && !is_name(wordid) && !(wordid & endstat)) {
        painter::nextstat();
        return {};
    }
    if (field.type == column_type::none && field.desc == 0) return {};
    // Turns the 0 for "not given" into one occurrence.
    field.occurs = std::max(field.occurs, 1);
    pictype(field);
    return field;
}

static bool is_field_name() {
    // Cut to 30 characters first, so that what lies beyond has no say in whether the name is
    // valid.
    std::string name = word.substr(0, name_length);
    return wordid == w_macro || (wordid == w_name && checkname(name) == name_good);
}

// The names of a LOCAL or RECORD clause; those with clauses of their own are definitions.
static void read_list(const field_list& locals, const auto& take) {
    take_word(kw_is);
    do {
        getword();
        if (!is_field_name()) {
            merror(ce_name_invalid);
            // The word is put back because it may itself begin the clause that `nextclause` looks
            // for.
            put_back();
            painter::nextclause();
            return;
        }
        // A name without type and picture is passed over and the list goes on. `take` may append
        // to the same list that `locals` refers to, which is how a later LIKE finds an earlier
        // local.
        if (const std::optional<pnt_calc_field> field = read_definition(place::list, locals)) take(*field);
        skip_macro_func();  // the name was that of a macro with arguments
    } while (is_name(peek_word()));
}

// Whether a word that was read raw starts an expression: a macro, a function's name with its bracket, or a
// field.
static bool starts_expression(std::string_view text, const field_list& locals) {
    // Words of nothing but x or z, such as `xxx`, are pictures even if a field has that name.
    if (text.find_first_not_of('x') == text.npos || text.find_first_not_of('z') == text.npos) return false;
    const std::size_t bracket = text.find_first_of("([");
    const std::string first(text.substr(0, bracket));
    if (wordid == w_macro) return true;
    // In `x(5)` the part before the bracket is looked up as a function's name; if it is none, the
    // word remains a picture. A square bracket is a subscript, so `total[3]` asks for the field
    // `total`.
    if (bracket != text.npos && text[bracket] == '(') return (getverb(first) & special) != 0;
    return static_cast<bool>(getfield(first, locals));
}

static void skip_computed_picture() {
    // The word was read raw as a picture, so it is read again as ordinary words to find where the
    // expression ends.
    gw_reread();
    getword();
    skip_macro_func();
    if (!take_word(kw_left_bracket)) return;
    // Counts open brackets: in `f(a, g(b))` the count goes 1, 2, 1, 0. The end of the statement
    // stops the loop too if a bracket is never closed.
    for (int open = 1; open > 0 && !(getword() & endstat);)
        open += wordid == kw_left_bracket ? 1 : wordid == kw_right_bracket ? -1 : 0;
}

found_field getfield(std::string_view name, const field_list& locals) {
    // `o.b` becomes `b`. Without a dot, `find` gives npos, and adding 1 wraps it to 0, so the
    // whole name stays.
    name.remove_prefix(name.find('.') + 1);  // the name of its object
    const std::string wanted = lower_case(name.substr(0, name_length));
    if (const auto local = std::ranges::find(locals, wanted, &pnt_calc_field::name); local != locals.end())
        return {*local, defined_in::unit};
    if (const auto own = std::ranges::find(scal, wanted, &pnt_calc_field::name); own != scal.end())
        return {*own, defined_in::source};

    std::uint8_t* const record = dict.fld.data();
    // The search key goes into the shared field record, so whatever `dict.fld` held before is
    // lost.
    put(record, dict_field::fld_name, wanted);
    if (get_field(-1, 1) < 0)
        return {{.name = wanted, .desc = one_digit, .type = column_type::numeric}, defined_in::nowhere};
    const column_type type = get(record, dict_field::fld_type);
    return {{.name = wanted,
             .desc = static_cast<field_desc>(get(record, dict_field::fld_desc)),
             .type = type,
             .occurs = std::max<int>(get(record, dict_field::fld_occurs), 1),
             .like = true},
            defined_in::dictionary};
}

// As the painter shows such fields, not as they are stored.
static field_desc usual_desc(column_type type) {
    if (is_text_type(type)) return usual_text;
    if (type == column_type::boolean) return desc_boolean;
    if (type == column_type::date) return float_desc(6);
    return type == column_type::blob ? 1 : any_amount;
}

void pictype(pnt_calc_field& field) {
    // The type has to be settled first, as the usual descriptor depends on it. PIC X alone gives
    // alpha; TYPE ALPHA alone gives a length of 40.
    if (field.type == column_type::none)
        field.type = is_numeric(field.desc) ? column_type::numeric : column_type::alpha;
    if (field.desc == 0) field.desc = usual_desc(field.type);
}

picture_clause dopic(const field_list& locals) {
    picture_clause clause;
    if (get_picture_word() & endstat) return clause;
    clause.text = lower_case(word);
    // A quoted picture is taken literally, even if it spells the name of a field.
    clause.computed = wordid != w_string && starts_expression(clause.text, locals);
    if (clause.computed) {
        skip_computed_picture();
        return clause;
    }
    picture_form form;
    // When the picture can't be read, `clause` keeps its text for the caller's report, and its
    // descriptor and size stay 0.
    if (picture(clause.text, form) >= 0) clause = {clause.text, form.desc, form.size, false, true};
    take_word(kw_rounded);
    return clause;
}

std::optional<pnt_calc_field> fld_definition(const field_list& locals) {
    return read_definition(place::statement, locals);
}

void dofield() {
    consume();
    do {
        getword();
        // Fields already read from this statement stay in `scal`.
        if (!is_field_name()) return skip_statement(ce_name_invalid);
        if (std::optional<pnt_calc_field> field = fld_definition()) scal.push_back(*field);
    } while (!(peek_word() & endstat));
}

void dolocalfield(field_list& locals) {
    consume();
    take_word(kw_field);
    read_list(locals, [&](const pnt_calc_field& field) { locals.push_back(field); });
}

std::optional<pnt_object> doobject() {
    consume();
    if (!is_name(getword())) {
        skip_statement(ce_object_name_expected);
        return {};
    }
    // Unlike the names of fields, that of the object keeps its capitals.
    pnt_object object{word.substr(0, name_length), lineno, {}};
    while (!(getword() & endstat)) {
        // The object's other clauses, such as its type and keys, are passed over word by word.
        if (wordid != kw_record) continue;
        // No locals are needed for LIKE: the record's earlier fields are already in `scal`.
        read_list({}, [&](pnt_calc_field field) {
            field.line = 0;
            object.fields.push_back(field);
            scal.push_back(field);
        });
        if (!take_word(kw_end_record)) take_word(kw_end);
    }
    return object;
}

}  // namespace painter
