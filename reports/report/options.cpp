// The statements before the first section: the page's measures, the form, the sort, and defined fields.
#include <algorithm>
#include <set>

#include "compiler/definitions/fields.h"
#include "compiler/definitions/name_checks.h"
#include "enquiry/common/generator.h"
#include "language/type_words.h"
#include "lib/character_columns.h"
#include "lib/values/value_format.h"
#include "reports/report/parsing.h"

namespace rpt {

// Compiles the statements that stand before the first section and stores what they say in
// `report`. compile_option looks the current word up in `options` and calls its function; for a
// word that isn't there it gives false and leaves the word alone. The measures limit each other,
// so width is checked against margin and depth against length, whichever comes first. DEFINE adds
// columns behind the extract's record, and SORT takes extracted columns alone.
constexpr int longest_page = 999, largest_field = 32767;

// The statements met so far. An id goes in before its function runs, so fit_depth_to_length finds
// DEPTH here even while dodepth is at work.
static std::set<word_id> given;

// --- measures ---

// [IS] number [unit]
static std::optional<int> get_measure(word_id unit, int lowest, int highest, report_text refusal) {
    take_is();
    std::optional<int> number = get_whole_number();
    if (!number) return {};
    if (*number < lowest || *number > highest) {
        text_fault(refusal);
        number.reset();
    }
    // The unit is taken even behind a refused number, or it would be read as the next statement.
    skip_word(unit);
    return number;
}

static void dowidth() {
    constexpr int widest_window = 255;
    // Width and margin together may not pass `widest_line`: a margin of 10 leaves 10 columns less
    // for the width. A refused width keeps the old one, while a refused margin becomes 0.
    if (const auto width = get_measure(kw_col, 1, widest_line - report.margin, report_text::wrong_width))
        report.width = generator.on_screen() ? std::min(*width, widest_window) : *width;
}

static void domargin() {
    report.margin = get_measure(kw_col, 0, widest_line - report.width, report_text::wrong_margin).value_or(0);
}

static void fit_depth_to_length() {
    const reports_behind place;
    // A length of 0 sets no bound. With a length of 60, a depth of 66 becomes 60, and this is an
    // error only if a DEPTH statement was given; a default is lowered silently.
    if (report.length == 0 || report.depth <= report.length) return;
    if (given.contains(kw_depth)) outerr(ce_depth_above_length);
    report.depth = report.length;
}

static void dodepth() {
    report.depth = get_measure(kw_lines, 0, longest_page, report_text::wrong_depth).value_or(0);
    fit_depth_to_length();
}

static void dolength() {
    report.length = get_measure(kw_lines, 1, longest_page, report_text::wrong_length).value_or(0);
    fit_depth_to_length();
}

static void dodefault() {
    if (!skip_word(kw_font)) return void(unexpected_word(ce_syntax));
    take_is();
    const int font = get_whole_number().value_or(0);
    if (font > attr_font) outerr(ce_numeric_value_invalid);
    // The mask drops all bits outside the font, also after the error, so that no other attribute
    // gets in.
    report.default_font = static_cast<report_attr>(font & attr_font);
}

static void doform() {
    constexpr std::size_t longest_name = 29;
    skip_word(kw_type);
    take_is();
    if (getword() == w_string)
        report.form_type = text_in_columns(word, longest_name);
    else
        statement_fault(ce_alpha_literal_expected);
}

// Defined fields have no values yet when the rows are sorted.
static void dosort() {
    if (!skip_word(kw_on)) skip_word(kw_by);
    do {
        const bool descending = skip_word(kw_desc);
        getword();
        const rpt_column* const column = named_column();
        if (!column) return;
        // Sort keys are places in the extracted record. A defined field gives a warning and is
        // left out, and the other columns still sort.
        if (column->is_extracted)
            report.order.push_back({column->offset, column->desc, descending});
        else
            warn_msg(text_of(report_text::not_extracted), word);
    } while (!(peek_word() & endstat));
}

// --- defined fields ---

namespace {

// Collects the clauses of one field. The zero and none values tell a clause that hasn't come yet
// from one that has, which is how duplicates are found; settle_form replaces what is left of them.
struct definition {
    xtr_column column{.occurs = 0, .type = column_type::none};  // 0 until a clause says
    bool is_like = false;
};

}  // namespace

static void occurs_clause(definition& field) {
    if (field.column.occurs != 0) outerr(ce_clause_duplicate);
    // One occurrence is what a field has without this clause, so the lowest number is 2.
    if (getword() != w_number || decimals(word_desc) != 0 || word_num < 2 || word_num > largest_field)
        return void(missing_fault(ce_occurrence_invalid));
    field.column.occurs = static_cast<int>(word_num);
    skip_word(kw_times);
}

static void picture_clause(definition& field) {
    if (field.column.desc != 0) outerr(ce_clause_duplicate);
    if (picture_form form; get_picture(form)) field.column.desc = form.desc;
}

static void type_clause(definition& field) {
    if (field.column.type != column_type::none) outerr(ce_clause_duplicate);
    take_is();
    const column_type type = enquiry_type_of_word(getword());
    if (type == column_type::none) return void(missing_fault(ce_type_invalid));
    // `type` is the form in which the value is stored, and `dtype` keeps the type as it was
    // written.
    field.column.type = stored_as(type);
    field.column.dtype = type;
}

static void like_clause(definition& field) {
    xtr_column& column = field.column;
    if (column.type != column_type::none || column.desc != 0) outerr(ce_clause_duplicate);
    getword();
    const rpt_column* const model = named_column();
    if (!model) return;
    field.is_like = true;
    column.desc = model->desc;
    column.type = model->type;
    column.dtype = model->dtype;
    // An OCCURS that came before LIKE wins over the model's. If the model occurs once, the 0 stays
    // and OCCURS may still follow.
    if (column.occurs == 0 && model->occurs > 1) column.occurs = model->occurs;
}

static void read_clauses(definition& field) {
    while (getword() & endclause && !ends_statement()) {
        switch (wordid) {
            case kw_occurs: occurs_clause(field); break;
            case kw_pic: picture_clause(field); break;
            case kw_type: type_clause(field); break;
            case kw_like: like_clause(field); break;
            default: clause_fault(ce_clause_invalid);
        }
    }
    // The word that ended the clauses is the next field's name or the end of the statement, and
    // dodefine reads it again.
    put_back();
}

// A field whose definition is wrong still gets a sound form, so that its uses give no further errors.
static void settle_form(definition& field, bool had_errors) {
    const reports_behind place;
    xtr_column& column = field.column;
    // If a clause was already refused, a message about a missing one would report the same mistake
    // twice.
    if (column.type == column_type::none && column.desc == 0 && !had_errors)
        err_msg("PICTURE/TYPE missing", column.name);
    // A missing type is taken from the picture first; then a missing picture can be taken from the
    // type.
    if (column.type == column_type::none)
        column.type = column.dtype = is_numeric(column.desc) ? column_type::numeric : column_type::alpha;
    if (column.desc == 0)
        column.desc = default_desc(column.type);
    else if (!field.is_like && !checktype(column.type, column.desc))
        outerr(ce_picture_type_mismatch);
    column.occurs = std::max(column.occurs, 1);
    column.length = bytesize(column.desc);
    // 4000 occurrences of 10 bytes make 40000, which is too large. The length of 0 then keeps the
    // field from adding to the record.
    if (column.occurs * column.length > largest_field) {
        outerr(ce_storage_too_large);
        column.length = 0;
    }
}

static void dodefine() {
    getword();
    do {
        if (wordid != w_name) return void(statement_fault(ce_name_invalid));
        definition field;
        // The name is shortened before the tests, so two long names that shorten to the same one
        // count as a duplicate.
        std::string& name = field.column.name = short_name(word);
        errword = name;
        if (checkname(name) != name_good)
            outerr(ce_name_invalid);
        else if (find_column(name))
            outerr(ce_field_defined);
        // Counted after the name is checked, so a wrong name doesn't hide the message about a
        // missing PICTURE or TYPE.
        const int errors = error_cnt;
        read_clauses(field);
        settle_form(field, error_cnt != errors);
        // Each field starts where the record ended: behind 100 bytes, a field of 3 times 4 bytes
        // lies at 100 and the next at 112.
        field.column.offset = report.record_size;
        report.record_size += field.column.occurs * field.column.length;
        add_column(field.column, false);
    } while (!(getword() & endstat));
}

namespace {

struct option {
    word_id id;
    void (*compile)();
    // The error for a second statement of this kind. Empty allows repeats, as for DEFINE.
    std::optional<compile_error> when_repeated = ce_clause_duplicate;
};
constexpr option options[] = {
    {kw_width, dowidth},     {kw_depth, dodepth},       {kw_length, dolength},
    {kw_margin, domargin},   {kw_form, doform},         {kw_sort, dosort, ce_clause_invalid},
    {kw_default, dodefault}, {kw_define, dodefine, {}},
};

}  // namespace

bool compile_option() {
    const option* const found = std::ranges::find(options, wordid, &option::id);
    if (found == std::end(options)) return false;
    consume();
    // Tested before the insertion, so a statement refused inside a section doesn't count as given.
    if (open_section)
        statement_fault(ce_invalid_in_command_group);
    else if (!given.insert(found->id).second && found->when_repeated)
        statement_fault(*found->when_repeated);
    else
        found->compile();
    // True even after an error, because the word was an option and has been consumed.
    return true;
}

}  // namespace rpt
