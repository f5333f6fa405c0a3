// A report source as a whole: options first, then sections of statements.
#include <algorithm>

#include "compiler/definitions/fields.h"
#include "compiler/expressions/expressions.h"
#include "enquiry/common/generator.h"
#include "reports/report/parsing.h"
#include "reports/report/values.h"

namespace rpt {

// Reads a report source into `report`. parse first compiles what stands before the sections, where
// `open_section` is null and statements are refused, then calls command for each section. command
// finds the section from its head, sets what the statement compilers ask about it, and compiles
// its body up to the next head.
report_program report;
section* open_section;
bool in_title;

const rpt_column* find_column(std::string_view name) {
    // Statements and group keys keep this pointer. A deque leaves it valid when more fields are
    // added at its end.
    const auto found = std::find_if(report.fields.rbegin(), report.fields.rend(),
                                    [&](const rpt_column& column) { return same_name(column.name, name); });
    return found == report.fields.rend() ? nullptr : &*found;
}

const rpt_column* named_column() {
    const bool is_name = wordid == w_name;
    const rpt_column* const column = is_name ? find_column(word) : nullptr;
    if (!column) {
        errword = word;
        statement_fault(is_name ? ce_field_not_defined : ce_field_name_expected);
    }
    return column;
}

std::optional<int> get_whole_number(int lowest) {
    constexpr double beyond_all_limits = 100000;
    // Cut to 100000 before the conversion, so that a longer number can't overflow an int. Callers
    // with a limit of their own still see that it is too large.
    if (getword() == w_number && decimals(word_desc) == 0 && !(word_desc & fd_signed) && word_num >= lowest)
        return static_cast<int>(std::min(word_num, beyond_all_limits));
    statement_fault(ce_numeric_value_invalid);
    return {};
}

bool get_picture(picture_form& form) {
    std::uint8_t computed[3];
    const picture_kind kind = dopic(form, computed);
    // A picture worked out at run time is reported here, because the mask and width must be known
    // while compiling.
    if (kind == picture_expression) outerr(ce_picture_invalid);
    return kind == picture_plain || kind == picture_edited;
}

bool starts_section() {
    return wordid == kw_report || wordid == kw_header || wordid == kw_footer || wordid == kw_before ||
           wordid == kw_after || wordid == kw_detail;
}

static section* new_group(std::deque<rpt_group>& groups) {
    rpt_group& group = groups.emplace_back();
    getword();
    do {
        const rpt_column* const key = named_column();
        if (!key) break;
        // group_changed compares with the next row of the extract, where a defined field has no
        // place. Such a key is reported and left out, and the keys behind it are still read.
        if (key->is_extracted)
            group.keys.push_back(key);
        else
            text_fault(report_text::not_extracted);
    } while (!(getword() & endstat));
    return &group;
}

// Reads a section's head. What follows a wrong one is still checked.
static section* section_head() {
    // Takes the statements behind a wrong head. Nothing runs them.
    static section lost;
    const word_id head = wordid;
    consume();
    switch (head) {
        case kw_before: return new_group(report.before);
        case kw_after: return new_group(report.after);
        case kw_header: return &report.page_header;
        case kw_footer: return &report.page_footer;
        case kw_detail: return &report.detail;
        default: break;
    }
    if (skip_word(kw_header)) return &report.rep_header;
    if (skip_word(kw_footer)) return &report.rep_footer;
    unexpected_word(ce_syntax);
    return &lost;
}

static void command() {
    // Asked before section_head, which moves on from this word.
    const bool is_after = wordid == kw_after;
    open_section = section_head();
    if (!open_section->body.empty()) text_fault(report_text::section_defined);
    in_title = open_section == &report.rep_header;
    // Totals make sense where rows have gone before. These are the sections whose lists proc_row
    // adds to.
    aggregate_ok = is_after || open_section == &report.rep_footer || open_section == &report.page_footer;
    // Must come before the body, whose expressions put their aggregates into this list.
    collect_aggregates_in(open_section->aggregates);
    compile_block(open_section->body, {});
}

void parse() {
    set_word_classes(report_classes);
    skip_to_section();
    statements misplaced;
    compile_block(misplaced, {});
    while (getword() != w_end) command();
}

}  // namespace rpt
