// An enquiry as a whole: its lines, the comments before the statement, the format line, and the reports of
// errors.
#include "enquiry/builder/model/reader.h"

#include <algorithm>
#include <climits>
#include <utility>

#include "compiler/definitions/name_checks.h"
#include "compiler/expressions/expressions.h"
#include "display/display.h"
#include "enquiry/builder/model/reading.h"
#include "language/scanner_state.h"
#include "lib/scoped_value.h"

namespace zorenq {

namespace {

// The text that is being read.
struct enquiry_source {
    std::string text;
    // Offsets into `text`. `line_end` is one past the line break, and equals the size of the text
    // after the last line.
    std::size_t line_start = 0, line_end = 0;  // of the scanner's line
    bool before_statement = false;             // comment lines go into the model
};

}  // namespace

// There is one source at a time, and reader_at_work doesn't save it: opening another text drops
// what was left of this one.
static enquiry_source source;
static error_reports reports_wanted = error_reports::none;

// The count of errors starts so low that it never reaches the limit that would end the program.
constexpr int no_errors = INT_MIN / 2, most_errors = 40;

// Comments are taken from the line and not from the scanner, which would change their first word. One that
// begins with slashes of its own is kept whole, because such a text is written as it stands.
static bool take_comment(std::string_view line) {
    const auto from_text = [](std::string_view text) {
        return text.substr(std::min(text.find_first_not_of(" \t"), text.size()));
    };
    while (line.ends_with('\n') || line.ends_with('\r')) line.remove_suffix(1);
    line = from_text(line);
    // A blank line counts as taken, so blank lines among the comments don't end them. Any other
    // line goes to the scanner.
    if (!line.starts_with("//")) return line.empty();
    const std::string_view text = from_text(line.substr(2));
    // "// note" is kept as "note", but "//// note" as it stands.
    enq.comments.emplace_back(text.starts_with("//") ? line : text);
    return true;
}

static next_line next_source_line(std::string& line) {
    // Reading also ends after `most_errors` errors. An empty text ends here at once, so the size -
    // 1 below can't wrap and a line has at least one character.
    if (source.line_end == source.text.size() || error_cnt >= no_errors + most_errors) return next_line::end;
    source.line_start = source.line_end;
    // A last line without a line break gives npos, which is brought down to the last character: in
    // "ab\ncd" the lines end at 3 and 5.
    source.line_end = std::min(source.text.find('\n', source.line_start), source.text.size() - 1) + 1;
    line.assign(source.text, source.line_start, source.line_end - source.line_start);
    // The line is reported and then emptied, so the scanner never sees the directive. It leaves
    // `before_statement` alone, and comments after it still go into the model.
    if (line[0] == '#') {
        fault(builder_text::no_directives, line.substr(0, line.find_first_of(" \t\r\n")));
        line.clear();
    } else if (source.before_statement && (source.before_statement = take_comment(line))) {
        line.clear();
    }
    return next_line::read;
}

static void open_source(std::string_view name, std::string text) {
    open_text(name, {});
    gw_nextline = next_source_line;
    // Also sets `before_statement` back to false, so whoever reads a whole statement sets it after
    // this call.
    source = {.text = std::move(text)};
    // The names noted from here on belong to this text only.
    notes = {};
    set_word_classes(
        {enquiry_classes.endstat, enquiry_classes.endclause, enquiry_classes.special | spl_classes.special});
}

static void open_lines(const text_lines& lines) {
    std::string text;
    // The tab keeps a '#' at the start of a line from being the first character, where it would be
    // refused as a directive.
    for (const std::string& line : lines) text += '\t' + line + '\n';
    open_source({}, std::move(text));
}

namespace {

// While it lives, the scanner and the reports of errors are the reader's.
struct reader_at_work {
    // Only `listed` lets err_print write. In the other modes errors are still counted, and
    // has_faults() still sees them.
    explicit reader_at_work(error_reports reports)
        : wanted(reports_wanted, reports),
          short_form(one_line_error, reports != error_reports::listed),
          printer(
              err_print, reports == error_reports::listed ? err_print : [](std::string_view) {}) {}

    scoped_value<error_reports> wanted;
    scoped_value<bool> short_form;
    scoped_value<err_printer> printer;
    // Each reader starts without errors, and the values from before come back when it ends.
    scoped_value<int> first_error{errflg, 0}, errors{error_cnt, no_errors};
    scoped_value<int> no_parameters{gw_argc, gw_refuse_parameters};
    scoped_value<const scanner_dialect*> dialect{gw_dialect, &builder_dialect};
    scoped_value<bool> quotes{put_quote, true};
};

}  // namespace

static bool end_of_text() {
    // fault() returns false, so "condition || fault(...)" both reports and fails.
    return peek_word() == w_end || fault(builder_text::text_after_query);
}

static bool do_format() {
    take_is();
    switch (take_word()) {
        case kw_lst: lst_parse(); return true;
        case kw_rpt:
            enq.format = output_format::report;
            // Takes everything after the word, further lines included, straight from the source.
            // The scanner doesn't read it, so there is no test for the end of the text.
            enq.report = source.text.substr(source.line_start + static_cast<std::size_t>(word_end));
            return true;
        case kw_lotus: enq.format = output_format::spreadsheet; break;
        case kw_external: enq.format = output_format::external; break;
        case kw_excel:
            enq.format = output_format::excel;
            // The sheet name may be left out.
            if (skip_word(w_string)) enq.excel_sheetname = unquoted(word);
            break;
        default: return fault(builder_text::unknown_format);
    }
    return end_of_text();
}

static bool select_enquiry() {
    enq.kind = statement_kind::select;
    // A part can report an error and still return true, so the error flag is asked as well.
    if (!do_select() || has_faults()) return false;
    if (skip_word(kw_format)) return do_format();
    // List clauses may follow the select without a format word.
    if (!is_list_word()) return end_of_text();
    lst_parse();
    return true;
}

static bool sql_parse() {
    switch (take_word()) {
        case kw_select: return select_enquiry();
        case kw_insert: return do_insert() && end_of_text();
        case kw_update: return do_update() && end_of_text();
        case kw_delete: return do_delete() && end_of_text();
        default: return fault(builder_text::statement_required);
    }
}

// Each union part is read as a statement of its own, into a model that is thrown away.
static bool union_parts_are_sound(std::string_view source_name) {
    // do_select fills the global model, so the main statement is moved aside and put back whether
    // or not the parts are sound. Moving a list keeps its nodes in place, so the references into
    // it still hold.
    enquiry_model main_statement = std::move(enq);
    bool sound = true;
    while (sound && !union_source.empty()) {
        enq = {};
        enq.kind = statement_kind::select;
        // Emptied before the part is read: a text found there afterwards is a further part, and
        // the loop goes on until there is none.
        open_source(source_name, std::exchange(union_source, {}));
        source.before_statement = true;
        sound = (skip_word(kw_select) || fault(builder_text::statement_required)) && do_select() &&
                end_of_text() && !has_faults();
    }
    enq = std::move(main_statement);
    return sound;
}

// --- errors and words ---

static bool is_comment(std::string_view about) {
    // The addresses are compared, so this is true only for the scanner's current word itself and
    // not for a copy with the same letters.
    return wordid == w_comment && about.data() == word.data();
}

// The word is copied, or the report would blame the one before a word that waits to be read again.
bool fault(const std::string& text, std::string_view about) {
    const std::string said = is_comment(about) ? text_of(builder_text::comments_only_at_start) : text;
    const std::string blamed(about);
    // Shown at once in a box. err_msg still gets the error, but its printing is silenced in this
    // mode.
    if (reports_wanted == error_reports::boxes) dispmsg("%s - %s", said.c_str(), blamed.c_str());
    err_msg(said, blamed);
    return false;
}

bool fault(builder_text text, std::string_view about) {
    return fault(text_of(text), about);
}

bool fault(int compile_error, std::string_view about) {
    // A comment in the middle of a statement gets its own message instead of the compiler's.
    if (is_comment(about)) return fault(builder_text::comments_only_at_start);
    outerr_ex(compile_error, std::string(about));
    return false;
}

bool has_faults() {
    // Means the current reader's errors, so ask while its reader_at_work lives.
    return errflg != 0;
}

// A repeat literal, such as 5'*', is spelt out.
std::string unquoted(std::string_view text) {
    // Too short to be a literal.
    if (text.size() < 2) return {};
    if (is_quote(text[0])) return std::string(text.substr(1, text.size() - 2));
    // In 5'*' the quote is at 1, so `letter` is the one character at 2. The length comes from the
    // scanner's `word_desc`, so the literal must still be the current word.
    const std::size_t quote = text.find_first_not_of("0123456789");
    const std::string_view letter = text.substr(quote + 1, text.size() - quote - 2);
    std::string repeated;
    while (repeated.size() < word_desc) repeated += letter;
    return repeated;
}

bool is_list_word() {
    return wordid != w_end && wordid & list_classes.endstat;
}

// --- what others call ---

reading read_enquiry(std::string_view source_name, std::string text, error_reports reports) {
    const reader_at_work at_work(reports);
    enq = {};
    union_source.clear();
    open_source(source_name, std::move(text));
    source.before_statement = true;
    // A text with nothing but comments is empty, though they are in the model by now. One with
    // only a directive has errors.
    if (peek_word() == w_end) return has_faults() ? reading::errors : reading::empty;
    if (!sql_parse() || has_faults()) return reading::errors;
    // Must wait until the main statement has been read, because each part replaces the source.
    if (union_parts_are_sound(source_name)) return reading::statement;
    if (reports != error_reports::none) dispmsg("%s", text_of(builder_text::errors_in_union));
    return reading::errors;
}

source_file enquiry_file;

reading read_enquiry_file(const std::string& path, error_reports reports) {
    // Another path starts a new entry. If the file can't be read, `enq` stays as it was.
    if (enquiry_file.path != path) enquiry_file = {path};
    return read_again(enquiry_file) ? read_enquiry(path, enquiry_file.text, reports) : reading::cant_open;
}

bool is_condition(const text_lines& lines, error_reports reports) {
    const reader_at_work at_work(reports);
    open_lines(lines);
    // The expression must use up the whole text; a word left over makes it false.
    return new_expression().read() && peek_word() == w_end && !has_faults();
}

static bool is_known_to(const enq_field& user, std::string_view written) {
    // Without a dot, npos + 1 is 0 and the whole text is the name.
    const std::size_t dot = written.find('.');
    const std::string_view name = short_name(written.substr(dot + 1));
    for (const enq_object& object : enq.objects) {
        if (dot != written.npos && object.name != short_name(written.substr(0, dot))) continue;
        const auto fields = dictionary_fields(object.dictionary_name());
        // An object that the dictionary doesn't have is taken to have every field, so the name
        // isn't refused on its account.
        if (!fields || std::ranges::count(*fields, name, &enq_field::name) > 0) return true;
    }
    for (const enq_field& other : enq.fields) {
        // In a select a value can use only those before it: with a, b and c, the value of b may
        // name a but not itself or c. In other statements the order doesn't matter.
        if (&other == &user && enq.kind == statement_kind::select) break;
        const bool has_value = other.selected && (other.is_input() || other.is_calculation());
        // Compared with the name as written, prefix included. An insert's target is known by its
        // calculation name, not by the field it fills.
        if (has_value && (other.target ? other.calculation_name : other.name) == written) return true;
    }
    return false;
}

bool is_value_for(const enq_field& field, const text_lines& lines, error_reports reports) {
    // Leaves the names of the expression in `notes`, which outlive its reader. The second reader
    // below only sets up the reports for unknown names, and the first of these ends the check.
    if (!is_condition(lines, reports)) return false;
    const reader_at_work at_work(reports);
    return std::ranges::all_of(notes.names, [&](const std::string& name) {
        return is_known_to(field, name) || fault(builder_text::unknown_field, name);
    });
}

// Calculations that were made on a screen have no size yet, and a later one may use an earlier one's.
static void size_values() {
    const reader_at_work at_work(error_reports::none);
    for (enq_field& field : enq.fields) {
        // The user's input has no size yet, so a nominal one tells text from numbers.
        if (field.is_input()) field.desc = is_text_type(field.type) ? 1 : float_desc(1, 0);
        if (!field.is_calculation()) continue;
        // Goes in list order, so that an earlier value has its size when a later one uses it. A
        // value that can't be read gets size 0.
        open_lines(field.expression);
        expression_reader value = new_expression();
        enq_field sized;
        if (value.read()) take_value(sized, value);
        field.desc = sized.desc;
    }
}

bool yields_number(const enq_field& field) {
    // Sizes are worked out again on each call for a select; other statements use the size that the
    // field has.
    if (enq.kind == statement_kind::select) size_values();
    return is_numeric(field.desc);
}

bool is_title_line(const std::string& line, error_reports reports) {
    // This and words_in open texts of their own, so both must be done before the line is opened;
    // otherwise they would replace it and its noted names.
    size_values();
    const bool needs_statement = words_in({line}).needs_statement;
    const reader_at_work at_work(reports);
    open_lines({line});
    if (!check_title_items() || has_faults()) return false;
    // Aggregates, inputs and selects are refused here, even if the items themselves could be read.
    if (needs_statement) return fault(ce_expression_invalid, line);
    return std::ranges::all_of(notes.names, [](const std::string& name) {
        return selected_names().contains(name) || fault(builder_text::field_not_selected, name);
    });
}

std::set<std::string> drop_deselected_from_titles(const std::set<std::string>& before) {
    const std::set<std::string> selected = selected_names();
    std::set<std::string> dropped;
    for (title_line& line : enq.tlines) {
        // Title items are read without reports, since the user only learns which names were
        // dropped.
        const reader_at_work at_work(error_reports::none);
        open_lines({line.text});
        std::string kept;
        bool is_cut = false;
        // The names are cleared after each item, so that they are those of one item only.
        for (; const std::optional<std::string> item = next_title_item(); notes.names.clear()) {
            std::erase_if(notes.names, [&](const std::string& name) {
                // What remains was selected before and no longer is. With a and b before and only
                // a now, an item with b goes, while one with a name that was never selected stays.
                return selected.contains(name) || !before.contains(name);
            });
            if (notes.names.empty()) kept += *item;
            // Must be asked before the merge, which moves the names out.
            is_cut |= !notes.names.empty();
            dropped.merge(notes.names);
        }
        // An emptied line keeps its place among the others.
        if (is_cut) line.text = kept.empty() ? quoted(" ") : kept;
    }
    return dropped;
}

bool is_readable(const std::string& text, error_reports reports) {
    // read_enquiry writes into `enq`, so the edited model is set aside meanwhile. Its nodes don't
    // move, and references to them hold.
    enquiry_model edited = std::move(enq);
    const reading result = read_enquiry({}, text, reports);
    enq = std::move(edited);
    // An empty text counts as readable.
    return result != reading::errors;
}

words_used words_in(const text_lines& expression) {
    const reader_at_work at_work(error_reports::none);
    // Replaces the source and the notes, so don't call it in the middle of reading another text.
    open_lines(expression);
    words_used used;
    while (take_word() != w_end) {
        if (wordid == w_name) used.names.insert(word);
        used.has_aggregate |= is_aggregate(wordid);
        // An aggregate counts here as well, besides an input and a nested select.
        used.needs_statement |= used.has_aggregate || wordid == kw_input || wordid == kw_select;
    }
    return used;
}

std::set<std::string> names_in_statement() {
    // The pieces are simply strung together, which does no harm because words_in takes single
    // words and doesn't parse an expression.
    text_lines all = enq.where;
    all.insert(all.end(), enq.having.begin(), enq.having.end());
    for (const enq_field& field : enq.fields)
        if (field.selected) all.insert(all.end(), field.expression.begin(), field.expression.end());
    return words_in(all).names;
}

}  // namespace zorenq
