// PRINT: items with their columns, pictures and attributes.
#include <algorithm>
#include <utility>

#include "compiler/expressions/expressions.h"
#include "enquiry/common/generator.h"
#include "enquiry/common/made_texts.h"
#include "enquiry/common/result_size.h"
#include "lib/letters.h"
#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"
#include "reports/report/parsing.h"
#include "reports/report/values.h"

namespace rpt {

namespace {

// Compiles a PRINT statement into one rpt_print_item per item and appends them to the block.
// doprint takes an item through three steps: compile_value finds its form and width,
// compile_clauses lets clauses change them, and place_item gives it a column and works out where
// the next item goes. This struct carries what the steps share. Just `item` is moved into the
// block, so whatever printing needs must be in there.
struct item_in_work {
    rpt_print_item item;
    int width = 0;          // 0: known only when it is printed
    int further_bytes = 0;  // of a text's letters, for which blanks follow
    bool keeps_line = false;
};

}  // namespace

// Reads `shape`, which the last compiled expression has left, so it must run before another chain
// is compiled.
static field_desc desc_of_value(const rpt_print_item& item) {
    if (item.only_column) return shown_desc(*item.only_column);
    if (const code_link literal = single_literal(item.value))
        return get_code(literal, op_literal_operands::desc);
    // The length of such a text is known only when it is evaluated; formatted then takes it from
    // the stack.
    if (shape.alpha()) return 0;
    return result_desc(fd_float, shape.ints + 1, shape.decs);
}

static bool compile_value(item_in_work& work) {
    rpt_print_item& item = work.item;
    if (value_chain(item.value) != 0) return false;
    item.only_column = only_column_of(item.value);
    item.only_aggregate = only_aggregate_of(item.value);
    item.desc = desc_of_value(item);
    item.type = shape.type;
    work.width = is_numeric(item.desc) ? dispsize(item.desc, item.type) : item.desc;
    // A literal of 10 bytes whose letters need 8 columns has width 10 and 2 further bytes.
    // place_item takes these off again, so that the next item follows the letters.
    if (const code_link literal = single_literal(item.value); literal != 0 && !is_numeric(item.desc))
        work.further_bytes =
            work.width -
            needed_columns(text_view(code_at(get_code(literal, op_literal_operands::literal)), item.desc));
    return true;
}

static void font_clause(rpt_print_item& item) {
    if (item.attributes & attr_font) outerr(ce_clause_duplicate);
    take_is();
    const int font = get_whole_number(1).value_or(0);
    // attr_font is both the highest font number and the mask of its bits. After an error the
    // number is cut to these bits, so that it can't set other attributes.
    if (font > attr_font) outerr(ce_numeric_value_invalid);
    item.attributes |= static_cast<report_attr>(font & attr_font);
}

static void picture_clause(item_in_work& work) {
    picture_form form;
    if (!get_picture(form)) return;
    if (is_numeric(form.desc) != is_numeric(work.item.desc)) {
        const reports_behind place;
        outerr(ce_picture_not_compatible);
        return;
    }
    // From here on the picture alone decides the width. The further bytes belonged to the
    // literal's own length and would move the next item too far left.
    work.item.desc = form.desc;
    work.width = form.size;
    work.further_bytes = 0;
    if (is_numeric(form.desc)) work.item.edit_mask = form.edit_mask;
}

// Sections that print outside the rows add no columns to the table. put_html relies on this: a
// header item at a column not listed here makes its line a title.
static bool makes_table_columns() {
    return generator.form == output_form::html_table && !in_page_section() &&
           open_section != &report.rep_header && open_section != &report.rep_footer;
}

static void column_clause(rpt_print_item& item) {
    code_link chain;
    if (value_chain(chain) != 0) return;
    const reports_behind place;
    if (shape.alpha()) return void(outerr(ce_numeric_literal_expected));
    item.column = 0;
    // A literal column is checked and stored now. Another expression is kept as a chain, which
    // calc_col evaluates at each print. After a wrong literal both stay 0, and place_item puts the
    // item behind the one before.
    item.column_value = single_literal(chain) ? 0 : chain;
    if (item.column_value) return;

    const field_desc desc = get_code(chain, op_literal_operands::desc);
    const double column = literal_value(chain);
    if (decimals(desc) != 0 || desc & fd_signed) return void(outerr(ce_field_name_expected));
    if (column < 1 || column > widest_line) return text_fault(report_text::wrong_column);
    item.column = static_cast<int>(column);
    if (makes_table_columns()) report.table_columns.try_emplace(item.column);
}

// False when the current word is no clause of an item.
static bool item_clause(item_in_work& work) {
    rpt_print_item& item = work.item;
    switch (wordid) {
        case kw_bold: item.attributes |= attr_bold; break;
        case kw_dim: item.attributes |= attr_dim; break;
        case kw_italic: item.attributes |= attr_italic; break;
        case kw_underline: item.attributes |= attr_underline; break;
        case kw_sub_script: item.attributes |= attr_subscript; break;
        case kw_super_script: item.attributes |= attr_superscript; break;
        case kw_font: font_clause(item); break;
        case kw_pic: picture_clause(work); break;
        case kw_in:
            if (getword() != kw_col) return false;
            [[fallthrough]];
        case kw_col: column_clause(item); break;
        case kw_no:
            if (getword() != kw_new_line) return false;
            [[fallthrough]];
        case kw_no_new_line: work.keeps_line = true; break;
        default: return false;
    }
    return true;
}

static bool compile_clauses(item_in_work& work) {
    while ((getword() & endclause || wordid == kw_no) && !ends_statement())
        if (!item_clause(work)) return statement_fault(ce_syntax) == 0;
    // The word that ended the loop may be the first one of the next item's value.
    put_back();
    return true;
}

// Gives the column for an item that follows, 0 when that is not known yet.
static int place_item(item_in_work& work, int running_column) {
    rpt_print_item& item = work.item;
    if (item.column == 0 && item.column_value == 0) item.column = running_column;
    if (item.column == 0) return 0;
    const reports_behind place;
    // `end` is the first column behind the item. At column 76 with width 5 it is 81, which still
    // fits a report of width 80; the next item goes to 82, after one blank. A width of 0 makes the
    // result 0, and then items without a column are placed by `rcol` at run time.
    const int end = item.column + work.width;
    if (end > widest_line + 1)
        text_fault(report_text::line_too_large);
    else if (end - work.further_bytes > report.width + 1)
        warn_msg(text_of(report_text::line_exceeds_width), word);
    return work.width > 0 ? end - work.further_bytes + 1 : 0;
}

void doprint(statements& block) {
    if (in_title) report.have_rep_title = true;
    bool keeps_line = false;
    int running_column = 1;
    do {
        item_in_work work;
        if (!compile_value(work) || !compile_clauses(work)) return void(nextstat());
        running_column = place_item(work, running_column);
        // One NO NEW LINE holds for the whole statement, whichever item it stands at. Otherwise
        // the last item ends the line.
        keeps_line = keeps_line || work.keeps_line;
        work.item.ends_line = ends_statement() && !keeps_line;
        block.push_back({std::move(work.item)});
    } while (!ends_statement());
}

}  // namespace rpt
