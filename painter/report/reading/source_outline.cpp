// The pass over the whole source: its page options, its sections or units, and the fields that it defines.
#include <algorithm>

#include "display/display.h"
#include "language/compile_messages.h"
#include "painter/common/text/reader.h"
#include "painter/report/model/texts.h"
#include "painter/report/reading/parser.h"
#include "painter/report/reading/reading.h"

namespace painter::report {

// --- headings ---

std::string read_heading() {
    // The caller has set the reader to the start of the statement. The heading begins with the
    // keyword's own text, which is the whole heading of a section other than BEFORE, AFTER and
    // REPORT.
    const word_id keyword = getword();
    consume();
    std::string heading = word;
    if (keyword == kw_report) {
        getword();
        if (wordid == kw_header || wordid == kw_footer)
            return wordid == kw_header ? "report header" : "report footer";
        // The empty heading keeps enquiry_statement from listing a section for a REPORT that has
        // neither HEADER nor FOOTER behind it.
        merror(ce_syntax);
        return {};
    }
    if (keyword != kw_before && keyword != kw_after) return heading;
    while (getword() == w_name && heading.size() + 1 + word.size() <= longest_heading) heading += ' ' + word;
    return heading;
}

static void doscreen(const statement& unit) {
    getword();
    consume();
    getword();
    const unit_kind kind = unit.keyword == kw_screen ? unit_kind::screen
                           : unit.keyword == kw_menu ? unit_kind::menu
                                                     : unit_kind::procedure;
    ssect.push_back({word.substr(0, name_length), unit.span.start.line + 1, kind});
}

// --- page options ---

static int* option_named(word_id keyword) {
    // The pointer leads into the shared options, so that domargin can store through it. Null tells
    // the callers that the word names no option.
    switch (keyword) {
        case kw_width: return &options.width;
        case kw_depth: return &options.depth;
        case kw_length: return &options.length;
        case kw_margin: return &options.margin;
        default: return nullptr;
    }
}

// Behind the option's keyword. A program may compute the value, which leaves it unknown.
static void domargin(int& option) {
    constexpr int widest_margin = canvas_columns - 2;
    take_word(kw_is);
    // In a program a word that is no number leaves the option as it was. In an enquiry it goes on
    // to whole_number, which finds no number in it, and so gets the error.
    if (getword() != w_number && !reading_enquiry()) return;
    const std::optional<int> value = whole_number();
    if (!value || *value < 0) return void(merror(ce_numeric_value_invalid));
    // The address tells the margin from the other options, which have no upper limit here. A
    // margin of canvas_columns - 2 is kept, but one column more makes it 0, not the widest margin.
    option = &option == &options.margin && *value > widest_margin ? 0 : *value;
}

static void dofont() {
    take_word(kw_is);
    getword();
    const std::optional<int> font = whole_number();
    if (!font || *font < 0 || *font > last_font) return void(merror(ce_numeric_value_invalid));
    options.dfont = *font;
}

static void do_report(std::span<const source_word> words) {
    // The size is tested first because words[1] does not exist in a REPORT that stands alone.
    if (words.size() < 2 || words[1].id == kw_finish || words[1].id == kw_section) return;
    for (const source_word& each : words) {
        if (int* const option = option_named(each.id)) {
            // domargin reads on from the reader's position, which must therefore be moved behind
            // this keyword. The loop goes over the outline's words and is not disturbed by that.
            set_text(each.span.end);
            domargin(*option);
        }
    }
}

// --- statements ---

static void enquiry_statement(const statement& next) {
    set_text(next.span.start);
    if (next.role == statement_role::section || next.keyword == kw_report) {
        if (const std::string heading = read_heading(); !heading.empty())
            ssect.push_back({heading, next.span.start.line + 1});
        return;
    }
    // What follows reads on from behind the keyword. A section has to branch off before this, as
    // read_heading takes the keyword itself.
    getword();
    consume();
    if (int* const option = option_named(next.keyword)) return domargin(*option);
    if (next.keyword == kw_sort) return loadgroup();
    if (next.keyword == kw_field) return dofield();
    if (next.keyword == kw_default && take_word(kw_font)) dofont();
}

static void program_statement(const outline& text, const statement& next) {
    set_text(next.span.start);
    // This comes before the keyword is consumed, since doscreen expects to read the unit's keyword
    // and then its name.
    if (next.role == statement_role::unit) return doscreen(next);
    getword();
    consume();
    if (next.keyword == kw_object) doobject();
    if (next.keyword == kw_field) dofield();
    if (next.keyword == kw_report) do_report(text.words_in(next.span));
}

// From the start of the text to behind FORMAT IS RPT; none when the enquiry has another format.
static std::optional<text_span> get_format(const outline& text) {
    auto next = std::ranges::find(text.words, kw_format, &source_word::id);
    if (next == text.words.end()) return std::nullopt;
    // IS may be left out: FORMAT RPT is accepted as well as FORMAT IS RPT.
    if ((++next)->id == kw_is) ++next;
    if (next->id != kw_rpt) return std::nullopt;
    return text_span{{}, next->span.end};
}

static void say(pnt_text text, error_reports how) {
    // With none, the caller learns of the trouble only from the state that init_parse returns.
    if (how == error_reports::none) return;
    message_str(text_of(text));
    ackmsg();
}

source_state init_parse(std::string_view source, error_reports how) {
    const text_change lent;
    atext = line_store(source);
    // The options, sections and field lists outlive a parse, and reading only adds to them or
    // overwrites single values. Without a reset here, what an earlier source defined would stay in
    // force for this one.
    options = {};
    ssect.clear();
    for (field_list* const list : {&scal, &locals, &groupby, &orderby, &sorton}) list->clear();
    noncomm_lineno = 1;
    before_first_report = dclear;
    const reporting_errors reports(how);
    const outline text = walk_text();
    if (reading_enquiry()) {
        const std::optional<text_span> head = get_format(text);
        // This returns before a statement has been applied, so ssect is still empty for an enquiry
        // with another format.
        if (!head) return say(pnt_text::format_not_rpt, how), source_state::not_a_report;
        noncomm_lineno = head->end.line + 2;
        read_enquiry_head(*head);
        // The statements within the head are left to read_enquiry_head. Taking them here too would
        // read them twice.
        for (const statement& next : text.statements)
            if (next.span.start >= head->end) enquiry_statement(next);
    } else {
        for (const statement& next : text.statements) program_statement(text, next);
    }
    // Errors do not stop the loops above, so the sections and fields that could be read are there
    // even when the state is has_errors.
    if (parse_errors == 0) return source_state::sound;
    say(pnt_text::errors_in_code, how);
    return source_state::has_errors;
}

}  // namespace painter::report
