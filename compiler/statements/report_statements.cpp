// The statements that move about in a report or end it: REPORT SECTION, REPORT FINISH, SKIP, NEED and PAGE.
// Without ON they mean the unnamed report that was opened last.
#include "compiler/statements/report_statements.h"

#include "compiler/clauses.h"
#include "compiler/expressions/expressions.h"
#include "compiler/screens/display_clauses.h"
#include "compiler/statements/statements.h"

// Sets `need_rep` for the statements that work inside a report. REPORT FINISH does not come
// through here and leaves it unset.
static code_link begin_statement(word_id keyword, op_code code) {
    compiling.need_rep = true;
    gendeb(keyword);
    return genop(code);
}

// The name behind ON. Without one the result is 0, and the statement is skipped.
static code_link report_name(code_link operation, be24_at place) {
    if (getword() != w_name) {
        statement_fault(ce_report_name_not_defined);
        return 0;
    }
    // The report may be defined further down: an unknown name is entered as undefined, and
    // `undef_reps` complains later if no definition follows.
    const code_link report = get_report(word);
    put_code(operation, place, report);
    return report;
}

static void optional_report(code_link operation, be24_at place) {
    if (skip_word(kw_on)) report_name(operation, place);
}

void do_report_finish() {
    gendeb(kw_finish);
    optional_report(genop(op_report_finish), op_report_finish_operands::report);
}

// --- sections ---

static void section_flag(code_link section, int flag, int excluded_by) {
    conflict_if(get_code(section, report_section_rec::flags) & excluded_by);
    add_bits(section, report_section_rec::flags, flag);
}

// Of a report that is defined further down nothing is known yet.
static void section_report(code_link operation) {
    const code_link report = report_name(operation, op_report_section_operands::report);
    // The 0 of a missing name must be turned away first, since link 0 is where the operation
    // header lies and its bytes would be read as flags. One test then lets through a report that
    // is FULL-XML or not defined yet.
    if (report != 0 &&
        !(get_code(report, report_rec::flags) & (report_rec::full_xml | report_rec::undefined)))
        err_msg("Report must be FULL-XML", word);
}

static void section_clause(code_link operation, code_link section) {
    using rec = report_section_rec;
    switch (wordid) {
        case kw_hidden: return section_flag(section, rec::hidden, rec::hidden | rec::can_hide);
        case kw_can_hide: return section_flag(section, rec::can_hide, rec::hidden | rec::can_hide);
        case kw_colour: docolor(once(section, rec::foreground), code_at(section, rec::background)); return;
        case kw_scale: {
            std::uint8_t* const operand = once(section, rec::scale);
            take_is();
            put_nexpr(operand, chain_fraction);
            return;
        }
        // The flag is set before the text is read and doubles as the guard against a second style
        // class.
        case kw_style_class:
            section_flag(section, rec::has_style_class, rec::has_style_class);
            text_clause(code_at(section, rec::style_class), text_untranslated, ce_alpha_expression_required);
            return;
        case kw_on: return section_report(operation);
        default: statement_fault(ce_syntax);
    }
}

void do_report_sect() {
    const code_link operation = begin_statement(kw_section, op_report_section);
    // Finishing a section needs no record, so only the operation and an optional report are
    // produced.
    if (skip_word(kw_finish)) return optional_report(operation, op_report_section_operands::report);
    const code_link section = getbss(report_section_rec::size);
    put_code(operation, op_report_section_operands::section, section);
    text_clause(code_at(section, report_section_rec::name), text_untranslated, ce_alpha_expression_required);
    // The name has been read by now, so just clauses remain. The loop also stops at a word that
    // begins no clause, and `put_back` hands the word that ended it to the next reader.
    for (getword(); is_clause_word() && !ends_statement(); getword()) section_clause(operation, section);
    put_back();
}

// --- lines and pages ---

static bool line_count(code_link operation) {
    if (put_nexpr(code_at(operation, op_lines_operands::lines), report_rec::most_lines) != 0) {
        nextstat();
        return false;
    }
    if (get_code(operation, op_lines_operands::lines) == 0) outerr(ce_numeric_value_invalid);
    return true;
}

void doskip() {
    const code_link operation = begin_statement(kw_skip, op_skip);
    const bool to_line = skip_word(kw_to);
    put_code(operation, op_lines_operands::to, to_line);
    if (to_line) skip_word(kw_line);
    // The word is only peeked at, so the number or the ON is still there for `line_count` or
    // `optional_report` to read.
    if (peek_word() != kw_on && !ends_statement()) {
        if (!line_count(operation)) return;
        if (!to_line) skip_word(kw_line);
    } else if (to_line) {
        statement_fault(ce_numeric_literal_expected);
        return;
    } else {
        put_code(operation, op_lines_operands::lines, 1);
    }
    optional_report(operation, op_lines_operands::report);
}

// Unlike SKIP, there is no default count: a NEED without a number fails in `line_count`.
void doneed() {
    const code_link operation = begin_statement(kw_need, op_need);
    if (!line_count(operation)) return;
    skip_word(kw_line);
    optional_report(operation, op_lines_operands::report);
}

void dopage() {
    const code_link operation = begin_statement(kw_page, op_page);
    // The clauses may come in any order, and the two flags are added independently of each other.
    for (getword(); !ends_statement(); getword()) {
        switch (wordid) {
            case kw_no_header:
                add_bits(operation, op_page_operands::flags, op_page_operands::no_header);
                break;
            case kw_no_footer:
                add_bits(operation, op_page_operands::flags, op_page_operands::no_footer);
                break;
            case kw_on: report_name(operation, op_page_operands::report); break;
            default: statement_fault(ce_clause_invalid);
        }
    }
}
