// REPORT, which defines a report and opens it: its page, where it goes and in which form.
#include <algorithm>

#include "compiler/clauses.h"
#include "compiler/definitions/name_checks.h"
#include "compiler/expressions/expressions.h"
#include "compiler/screens/display_clauses.h"
#include "compiler/screens/screens.h"
#include "compiler/statements/key_clauses.h"
#include "compiler/statements/report_statements.h"
#include "compiler/statements/statements.h"

namespace {

using rec = report_rec;

// Collected apart from the report's record, which holds what earlier PRINT statements have noted.
struct report_definition {
    // Must exist before the clauses are read, because NO-MESSAGE and ON are applied to the
    // operation itself and not to `bytes`.
    code_link operation = 0;
    code_link named = 0;
    // Starts as zeros, and a zero operand means that the clause has not been given; `once` and the
    // checks in `store` depend on that.
    std::array<std::uint8_t, rec::size> bytes{};

    std::uint32_t operand(be24_at place) const { return get(bytes.data(), place); }
    int flags() const { return get(bytes.data(), rec::flags); }

    // The operand of a clause that may be given once.
    std::uint8_t* once(be24_at place) {
        conflict_if(operand(place) != 0);
        return bytes.data() + place.at;
    }
    // A mask that contains the flag itself also makes a repeated clause a conflict. The masks for
    // `to_screen` and `spool_only` leave their own flag out, so repeating those passes.
    void add_flag(int flag, int excluded_by) {
        conflict_if(flags() & excluded_by);
        put(bytes.data(), rec::flags, flags() | flag);
    }
};

}  // namespace

static void alpha_clause(std::uint8_t* operand) {
    take_is();
    code_link chain = 0;
    // After a failure the operand stays 0, as if the clause had not been given.
    if (value_chain(chain) != 0) return;
    put_be24(operand, chain);
    if (shape.numeric()) outerr(ce_alpha_literal_expected);
}

static void name_clause(report_definition& report) {
    conflict_if(report.named != 0);
    take_is();
    const bool is_name = getword() == w_name;
    if (std::string name = word; !is_name || checkname(name) != name_good) {
        outerr(ce_name_invalid);
        return;
    }
    // A name not seen before gets a fresh record with `undefined` set, and the bit stays while
    // other statements merely refer to the report. `store` writes flags without it, so a second
    // REPORT of the same name finds the bit gone and ends in the error.
    report.named = get_report(word);
    if (!(get_code(report.named, rec::flags) & rec::undefined)) outerr(ce_report_name_defined);
}

// The three destinations exclude each other through one mask, which also catches a repeated FILE
// or DIRECT, so the target operand needs no `once`.
static void target_clause(report_definition& report, int flag) {
    report.add_flag(flag, rec::to_file | rec::direct | rec::to_screen);
    if (flag == rec::direct) skip_word(kw_to);
    alpha_clause(report.bytes.data() + rec::target.at);
}

static void procedure_clause(std::uint8_t* operand) {
    take_is();
    if (getword() == w_name)
        put_be24(operand, getscreen(word, false));
    else
        missing_fault(ce_name_invalid);
}

static void number_clause(std::uint8_t* operand, int limit) {
    take_is();
    put_nexpr(operand, limit);
}

static void lines_clause(report_definition& report, be24_at place) {
    std::uint8_t* const operand = report.once(place);
    take_is();
    if (put_nexpr(operand, rec::most_lines) != 0) return;
    // A 0 left in place would read as a clause that was not given, and the clause could then be
    // repeated unnoticed.
    if (get_be24(operand) == 0) put_be24(operand, rec::unlimited);
    // Only plain counts from 1 to `most_lines` can be compared, and a clause not read yet counts
    // as 0 and drops out. The check therefore takes effect at whichever clause comes second: with
    // both counts in range, LENGTH 60 DEPTH 66 fails at DEPTH, and DEPTH 66 LENGTH 60 fails at
    // LENGTH.
    const auto is_limit = [](std::uint32_t lines) { return lines != 0 && lines <= rec::most_lines; };
    const std::uint32_t depth = report.operand(rec::depth), length = report.operand(rec::length);
    if (is_limit(depth) && is_limit(length) && depth > length) outerr(ce_depth_above_length);
    skip_word(kw_line);
}

static void columns_clause(std::uint8_t* operand) {
    number_clause(operand, rec::most_columns);
    skip_word(kw_column);
}

static void default_clause(report_definition& report) {
    constexpr int largest_size = 254;
    switch (getword()) {
        case kw_font: return number_clause(report.once(rec::font), rec::last_font);
        case kw_pitch: return number_clause(report.once(rec::pitch), largest_size);
        case kw_point: return number_clause(report.once(rec::point), largest_size);
        default: missing_fault(ce_syntax);
    }
}

static void colour_clause(report_definition& report) {
    std::uint8_t* const background = report.bytes.data() + rec::background.at;
    // Guarding the foreground is enough to catch a second COLOUR. When docolor meets a function
    // key instead of a colour, what follows is an ON clause and is handled just as `read_clause`
    // handles one.
    if (docolor(report.once(rec::foreground), background, {.keys_may_follow = true}) ==
        colour_result::function_key_follows)
        on_error(report.operation, true, error_codes::none);
}

static void read_clause(report_definition& report) {
    switch (wordid) {
        case kw_title: return alpha_clause(report.once(rec::title));
        case kw_name: return name_clause(report);
        case kw_file: return target_clause(report, rec::to_file);
        case kw_direct: return target_clause(report, rec::direct);
        case kw_to_screen:
            return report.add_flag(rec::to_screen, rec::to_file | rec::direct | rec::spool_only);
        case kw_spool_only: return report.add_flag(rec::spool_only, rec::to_screen);
        case kw_full_page: return report.add_flag(rec::full_page, rec::full_page | rec::full_xml);
        case kw_full_xml: return report.add_flag(rec::full_xml, rec::full_page | rec::full_xml | rec::no_xml);
        case kw_no_xml: return report.add_flag(rec::no_xml, rec::no_xml | rec::full_xml);
        case kw_no_message: return put_code(report.operation, op_report_operands::no_message, 1);
        case kw_form: {
            std::uint8_t* const operand = report.once(rec::form);
            skip_word(kw_type);
            return alpha_clause(operand);
        }
        case kw_header: return procedure_clause(report.once(rec::header));
        case kw_footer: return procedure_clause(report.once(rec::footer));
        case kw_length: return lines_clause(report, rec::length);
        case kw_depth: return lines_clause(report, rec::depth);
        case kw_width: return columns_clause(report.once(rec::width));
        case kw_margin: return columns_clause(report.once(rec::margin));
        case kw_default: return default_clause(report);
        case kw_colour: return colour_clause(report);
        case kw_on: return on_error(report.operation, true, error_codes::none);
        default: clause_fault(ce_clause_invalid);
    }
}

static void store(report_definition& report) {
    const reports_behind end;
    const code_link record = report.named ? report.named : get_report({});
    const bool printed_on = get_code(record, rec::flags) & rec::undefined;
    // These must be read before the copy below overwrites the record. Until the report is defined,
    // its width and length hold what earlier PRINT statements reached.
    const std::uint32_t widest = get_code(record, rec::width), last_row = get_code(record, rec::length);
    put(report.bytes.data(), rec::number, take_number(op_header::h_nreports));
    // Name and link are carried over because the copy replaces the whole record; without them the
    // name would be lost and the list of reports would end here.
    put(report.bytes.data(), rec::name, get_code(record, rec::name));
    put(report.bytes.data(), rec::next, get_code(record, rec::next));
    std::ranges::copy(report.bytes, code_at(record));
    put_code(report.operation, op_report_operands::report, record);

    const bool full_page = report.flags() & rec::full_page;
    // The record now holds the new definition, while `last_row` and `widest` are the old notes. If
    // a PRINT had noted column 90 and the definition says WIDTH 80, the warning appears.
    if (printed_on && exceeds_report(record, last_row, widest)) warning(ce_previous_print_outside_report);
    if (printed_on && last_row != 0 && !full_page) outerr(ce_previous_print_with_at);
    // LENGTH 0 satisfies this, because `lines_clause` has stored it as `unlimited`.
    if (full_page && (report.operand(rec::length) == 0 || report.operand(rec::width) == 0))
        err_msg("FULL-PAGE REPORT requires WIDTH and LENGTH");
    if (full_page && report.named == 0) err_msg("FULL-PAGE only valid for named reports");
}

void doreport() {
    if (skip_word(kw_finish)) return do_report_finish();
    if (skip_word(kw_section)) return do_report_sect();
    compiling.have_rep = true;
    gendeb(kw_report);
    report_definition report{.operation = genop(op_report)};
    peek_word();
    // A first word that cannot begin a clause, or that is marked `special`, begins the title
    // expression. It fills the same operand as TITLE, so giving both is a conflict.
    if (!ends_statement() && (!is_clause_word() || (wordid & special))) alpha_clause(report.once(rec::title));
    for (getword(); !ends_statement(); getword()) read_clause(report);
    store(report);
}
