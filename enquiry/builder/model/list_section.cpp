// Reads the clauses behind "format is lst".
#include <algorithm>
#include <utility>

#include "enquiry/builder/model/reading.h"
#include "language/type_words.h"
#include "lib/scoped_value.h"
#include "lib/text.h"
#include "lib/values/pictures.h"
#include "lib/values/value_format.h"

namespace zorenq {

// Reads the list section clause by clause into `enq`. `lst_parse` loops, `list_clause` picks a
// reader by the first word, and that reader takes the rest of the clause. A reader that returns
// false makes the loop skip to the next statement, so later clauses are still read. The end of a
// clause is found by comparing the next word with `endstat`, which holds the list's own classes
// while the section is read; the two functions for single title items are called from outside and
// set it themselves.
static bool at_clause_end() {
    return peek_word() & endstat;
}

static bool expect(word_id id, int compile_error = ce_syntax) {
    return skip_word(id) || fault(compile_error);
}

static bool read_digits(std::string& digits) {
    // Nine digits are at most 999,999,999, which a 32-bit integer holds. Signs and decimal points
    // are refused too, and on a fault `digits` keeps its old value.
    constexpr std::size_t most_digits = 9;
    if (peek_word() != w_number || word.find_first_not_of("0123456789") != word.npos ||
        word.size() > most_digits)
        return fault(ce_numeric_value_invalid);
    digits = word;
    consume();
    return true;
}

namespace {

// While it lives, a picture that is read ahead, behind a field that may have a subscript, is no faulty date.
struct before_picture {
    const scanner_dialect dialect = [] {
        scanner_dialect lenient = *gw_dialect;
        lenient.date_errors = false;
        return lenient;
    }();
    // Points to `dialect` and so has to be declared below it: members are destroyed in reverse,
    // and `gw_dialect` gets its old value back before the copy is gone.
    const scoped_value<const scanner_dialect*> used{gw_dialect, &dialect};
};

}  // namespace

// A picture is one raw word. What was read ahead may have been cut at a comma, so it is read once more.
static bool read_picture(std::string& text, picture_form& form) {
    do {
        // The flag for raw reading is set anew in each round, so that the word behind IS is read
        // raw as well.
        if (gwflag & gw_again && wordid != w_end) gw_reread();
        gwflag = w_raw;
    } while (getword() == kw_is);
    text = wordid == w_string ? unquoted(word) : word;
    std::ranges::replace(text, ' ', 'b');  // which shows one, and needs no quotes
    map2lower(text);
    return (!ends_statement() && wordid != w_comment && picture(text, form) >= 0) ||
           fault(ce_picture_invalid);
}

// --- title and label lines ---

static int width_of(const expression_size& size) {
    if (!size.numeric()) return size.alphasize;
    constexpr int most_digits = 31;  // of a descriptor
    const bool is_one_number = size.terms == 1 && size.numbers == 1;
    // A single number has a known sign, so it gets a sign place only if it is negative. A
    // calculation gets one digit more and a sign: 5 whole digits are measured as 6, up to the
    // limit of 31.
    if (is_one_number)
        return dispsize(float_desc(size.ints, size.decs) | (size.last_number < 0 ? fd_signed : 0), size.type);
    return dispsize(signed_float_desc(std::min(size.ints + 1, most_digits), size.decs), size.type);
}

static bool title_item(title_line& line, bool must_suit = false) {
    expression_reader item = new_expression();
    if (!item.read()) return false;
    const bool is_first = line.text.empty();
    for (const std::string& piece : item.lines) line.text.append(strip_trail(piece)).append(" ");
    // Leaves out the blank just added: `"Orders"` with its quotes has 8 characters, the text then
    // has 9, and `first_piece` is 8. The picture is appended later and so lies behind this mark.
    if (is_first) line.first_piece = static_cast<int>(line.text.size()) - 1;
    if (!skip_word(kw_pic)) return line.width += width_of(item.size), true;
    std::string text;
    picture_form form;
    if (!read_picture(text, form)) return false;
    if (must_suit && is_numeric(form.desc) != item.size.numeric())
        return fault(builder_text::picture_mismatch, text);
    line.text += "pic " + text + ' ';
    line.width += form.size;
    return true;
}

bool check_title_items() {
    const scoped_value classes(endstat, list_classes.endstat);
    for (title_line line; !at_clause_end();)
        if (!title_item(line, true)) return false;
    return wordid == w_end || fault(ce_syntax);
}

std::optional<std::string> next_title_item() {
    const scoped_value classes(endstat, list_classes.endstat);
    title_line item;
    // None stands for the end of the items as well as for one that can't be read.
    return !at_clause_end() && title_item(item) ? std::optional(item.text) : std::nullopt;
}

static bool title_or_label_line(bool is_label) {
    constexpr int last_line = 9;
    if (!enq.tlines.empty() && enq.labels != is_label) return fault(ce_label_and_title_lines);
    enq.labels = is_label;
    std::string number;
    if (!read_digits(number)) return false;
    title_line line{.number = leading_number(number), .text = {}};
    if (line.number < 1 || line.number > last_line) return fault(ce_numeric_value_invalid);
    take_is();
    while (!at_clause_end())
        if (!title_item(line)) return false;
    // Reached only when the whole line could be read, so a faulty line leaves no half of itself in
    // the model.
    enq.tlines.push_back(std::move(line));
    return true;
}

static bool dolabel() {
    if (skip_word(kw_line)) return title_or_label_line(true);
    if (!expect(kw_width)) return false;
    take_is();
    if (!read_digits(enq.labwidth)) return false;
    if (!skip_word(kw_repeating)) return true;
    if (!read_digits(enq.labrepeat)) return false;
    skip_word(kw_times);
    return true;
}

static bool doreport() {
    if (!expect(kw_width)) return false;
    take_is();
    return read_digits(enq.repwidth);
}

// --- clauses about fields ---

static enq_field* field_behind(word_id optional_word) {
    skip_word(optional_word);
    const std::optional<enq_field_ref> ref = read_field();
    return ref ? ref->field : nullptr;
}

static bool mark_fields(bool enq_field::*mark) {
    field_refs named;
    if (!read_fields(named)) return false;
    // The names are read to the end first, so a fault among them leaves no field marked.
    for (const enq_field_ref& ref : named) ref.field->*mark = true;
    return true;
}

static bool dounique() {
    if (!skip_word(kw_record)) {
        field_refs named;
        if (!read_fields(named)) return false;
        // One number for the whole statement: its fields count as new together, and the report
        // finds them by it.
        const int statement = next_unique();
        for (const enq_field_ref& ref : named) ref.field->unique = statement;
        return true;
    }
    if (!enq.unirec.empty()) fault(ce_clause_duplicate);
    // After the fault for a second clause, reading goes on, and the later fields replace the
    // earlier ones instead of adding to them.
    enq.unirec.clear();
    skip_word(kw_on);
    return read_fields(enq.unirec);
}

static bool doorder() {
    take_is();
    field_refs named;
    if (!read_fields(named)) return false;
    // A field named twice keeps its first place, so it can't get two columns.
    for (const enq_field_ref& ref : named)
        if (std::ranges::count(enq.fldorder, ref.field, &enq_field_ref::field) == 0)
            enq.fldorder.push_back(ref);
    return true;
}

static bool dofield() {
    if (skip_word(kw_order)) return doorder();
    enq_field* const field = expect(kw_title) ? field_behind(kw_of) : nullptr;
    if (!field) return false;
    take_is();
    field->titles.clear();  // a later statement counts
    do {
        if (!expect(w_string, ce_alpha_literal_expected)) return false;
        field->titles.push_back(unquoted(word));
    } while (!at_clause_end());
    return true;
}

static bool dodisplay() {
    if (skip_word(kw_pic)) {
        // Has to live before `field_behind` is called, since looking for a subscript already reads
        // the picture's first word.
        const before_picture lenient;
        enq_field* const field = field_behind(kw_of);
        if (!field) return false;
        picture_form form;
        if (!read_picture(field->picture, form)) return false;
        field->picture_desc = form.desc;
        return true;
    }
    enq_field* const field = expect(kw_type) ? field_behind(kw_of) : nullptr;
    if (!field) return false;
    take_is();
    field->display_type = enquiry_type_of_word(getword());
    return field->display_type != column_type::none || fault(ce_type_invalid);
}

static bool dototal() {
    enq_field* const field = field_behind(kw_on);
    return field && (field->total = true);
}

static bool dosubtot() {
    enq_field* const field = field_behind(kw_on);
    if (!field) return false;
    if (field->subtotal) return fault(ce_clause_duplicate, field->name);
    field->subtotal = true;
    // The field is marked just above and counts itself, so the first subtotal gets place 1 and the
    // second 2. The report nests its groups by this number, so the order of the statements
    // matters.
    field->subtotal_place = static_cast<int>(std::ranges::count(enq.fields, true, &enq_field::subtotal));
    if (!expect(kw_with, ce_with_breaks_needed) || !expect(kw_breaks, ce_with_breaks_needed)) return false;
    skip_word(kw_on);
    if (!read_fields(field->breaks)) return false;
    if (!skip_word(kw_within)) return true;
    expression_reader limits = new_expression();
    for (; !at_clause_end(); consume()) {
        if (wordid == w_comment) return fault(builder_text::comments_only_at_start);
        limits.copy_word();
    }
    field->within = std::move(limits.lines);
    return true;
}

static bool dopage() {
    if (!expect(kw_page)) return false;
    skip_word(kw_on);
    return read_fields(enq.newpage);
}

// --- the section ---

static bool list_clause() {
    switch (take_word()) {
        case kw_title: return expect(kw_line) && title_or_label_line(false);
        case kw_label: return dolabel();
        case kw_report: return doreport();
        // The assignment also is the result: without HEADINGS the flag stays false and the clause
        // fails.
        case kw_no: return enq.no_headings = expect(kw_headings);
        case kw_suppress: return mark_fields(&enq_field::suppress);
        case kw_unique: return dounique();
        case kw_field: return dofield();
        case kw_display: return dodisplay();
        case kw_total: return dototal();
        case kw_sub_total: return dosubtot();
        case kw_new: return dopage();
        case kw_sort: enq.list_sorts = true; return dosort(false);
        case kw_if:
        case kw_set: return fault(builder_text::statement_not_implemented);
        case kw_else:
        case kw_end: return fault(ce_conditional_nesting);
        default: return fault(ce_statement_unknown);
    }
}

void lst_parse() {
    const scoped_value classes(endstat, list_classes.endstat);
    while (peek_word() != w_end)
        if (!list_clause()) nextstat();
}

}  // namespace zorenq
