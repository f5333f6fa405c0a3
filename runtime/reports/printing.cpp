// PRINT: one item goes into the report's current line, or becomes an element of a report with sections.
#include <algorithm>

#include "language/function_table.h"
#include "lib/letters.h"
#include "lib/program_hooks.h"
#include "lib/text.h"
#include "lib/values/value_format.h"
#include "runtime/dispatch.h"
#include "runtime/field_addressing.h"
#include "runtime/program/table_access.h"
#include "runtime/reports/active_report.h"
#include "runtime/screens/shown_values.h"
#include "spool/xml/sections.h"

namespace {

using rec = display_item_rec;

struct print_item {
    const std::uint8_t* record;
    int flags;
    shown_value value = {};
    int element = -1;  // of the array that the value was taken from last
    report_link* link = nullptr;

    // Of what only the long form has.
    template <class Field>
    std::uint32_t extra(Field field) const {
        return flags & rec::is_long ? get(record, field) : 0;
    }

    // The value's operation, when it has only one and that has this code.
    const std::uint8_t* single(op_code code) const { return only_operation(get(record, rec::value), code); }
};

}  // namespace

static report_attr attributes_of(const print_item& item) {
    static constexpr struct {
        int flag;
        report_attr attribute;
    } styles[] = {{rec::underline, attr_underline},
                  {rec::bold, attr_bold},
                  {rec::dim, attr_dim},
                  {rec::italic, attr_italic},
                  {rec::sub_script, attr_subscript},
                  {rec::super_script, attr_superscript}};
    report_attr attributes = 0;
    for (const auto& style : styles)
        if (item.flags & style.flag) attributes |= style.attribute;
    return attributes;
}

// --- drill-down links ---

static report_link* find_drill_def(spool_ctx& report, const print_item& item) {
    const std::uint8_t* const push = item.single(op_push_field);
    const op_link field = push ? get(push, op_push_field_operands::field) : 0;
    const op_link drill_text = field ? table_get(field, field_rec::f_drill) : 0;
    if (drill_text == 0) return nullptr;
    report_link* link = find_link(report, field_name(field));
    if (!link) {
        link = &add_link(report, field_name(field), table_text(drill_text));
        link->value_field = field_named(get(head, op_header::h_fields), link->other_name);
    }
    if (const op_link other = link->value_field) {
        link->value = fmt_fld(field_addr(nullptr, other, 0, 0), descriptor(other), type_letter(other));
        strip_trail(link->value);
    }
    return link;
}

// --- reports with sections ---

static std::string element_name(const spool_ctx& report, const print_item& item) {
    if (const op_link tag = item.extra(rec::tag_text))
        if (const std::string_view name = chain_text(tag); !name.empty()) return std::string(name);
    if (const std::uint8_t* const push = item.single(op_push_field)) {
        const std::string name(field_name(get(push, op_push_field_operands::field)));
        const bool subscripted = get(push, op_push_field_operands::subscript) != 0 && item.element >= 0;
        return subscripted ? name + '_' + std::to_string(item.element + 1) : name;
    }
    const std::uint8_t* const call = item.single(op_function);
    if (call && get(call, op_function_operands::function) == fn_page_no) return "pageno";
    return "expr_" + std::to_string(report.next_column);
}

static report_attr element_flags(const print_item& item) {
    const int side = item.flags & rec::left;
    report_attr flags = attributes_of(item);
    if (side == rec::right || (side == 0 && is_numeric(item.value.desc))) flags |= xml_right;
    if (side == rec::centre) flags |= xml_centred;
    if (item.flags & rec::is_static) flags |= xml_literal;
    return flags;
}

// A text that is to stand on the right, or a number on the left, has its blanks on the other side.
static std::string text_on_its_side(const print_item& item) {
    std::string text(item.value.text);
    const int side = item.flags & rec::left;
    const bool is_number = is_numeric(item.value.desc);
    const std::size_t last = strip_trail(std::string_view(text)).size();
    const std::size_t first = std::min(text.find_first_not_of(' '), text.size());
    if (side == rec::right && !is_number) std::ranges::rotate(text, text.begin() + static_cast<long>(last));
    if (side == rec::left && is_number) std::ranges::rotate(text, text.begin() + static_cast<long>(first));
    return text;
}

static void print_element(spool_ctx& report, const print_item& item) {
    const auto colour = [&](be24_at field) {
        return static_cast<std::uint32_t>(get_nexpr(item.extra(field), 0));
    };
    const xml_colours colours{colour(rec::foreground), colour(rec::background)};
    const std::string name = element_name(report, item);
    if (const op_link section = item.extra(rec::section)) enter_print_section(report, section);
    print_sf_xml(report,
                 {name, text_on_its_side(item), element_flags(item), report.next_column, colours, item.link});
}

// --- reports of lines ---

// A text of a function, without a picture, has no field's width.
static bool has_no_width(const print_item& item) {
    return !is_numeric(item.value.desc) && get(item.record, rec::desc) == 0 &&
           get(item.record, rec::mask) == 0;
}

// Only what has a field's width has room of its own for its further bytes.
static int room_of(const print_item& item) {
    const bool is_of_source = item.single(op_push_text) || item.single(op_push_literal);
    const bool is_trimmed = has_no_width(item) && get(item.record, rec::type) == column_type::string;
    return std::min(is_of_source || is_trimmed ? needed_columns(item.value.text) : item.value.printed_width(),
                    widest_value);
}

// What stands behind the last letter of a function's text stays.
static int covered_columns(const print_item& item) {
    const bool ends_in_letter = has_no_width(item) && !item.value.text.ends_with(' ');
    return ends_in_letter ? std::min(needed_columns(item.value.text), widest_value) : room_of(item);
}

static void print_text(spool_ctx& report, const print_item& item) {
    if (report.flags & sf_full_page) {
        if (!select_page_line(report)) {
            if (item.value.text.find_first_not_of(' ') == std::string::npos) return;
            miscerror("The report's page ends before line %d", report.line_no);
        }
        report.flags &= ~sf_page_fresh;
    } else {
        report.flags |= sf_line_pending;
    }
    const int first = report.next_column - 1;
    const auto columns =
        put_value(report, first, covered_columns(item), item.value.text, is_numeric(item.value.desc));
    if (columns.empty()) return;
    const report_attr font = item.extra(rec::font) & attr_font;
    std::fill_n(&report.line_attr[first], columns.size(),
                attributes_of(item) | (font ? font : report.def_attr));
    if (report.is_xml()) mark_link(report.line_link.subspan(first), columns, item.link);
}

// --- both ---

static bool page_is_full(const spool_ctx& report) {
    return !(report.flags & (sf_line_pending | sf_full_page | sf_no_page_check)) && report.depth > 0 &&
           report.line_no > report.depth;
}

static void evaluate(print_item& item) {
    constexpr field_desc longest_text = 2047;  // a line cuts by columns, a section's element holds all
    item.value = show_value({.chain = get(item.record, rec::value),
                             .picture = get(item.record, rec::mask),
                             .desc = get(item.record, rec::desc),
                             .type = get(item.record, rec::type),
                             .longest = longest_text,
                             .printed = true});
    item.element = curr_sub;
}

constexpr int last_column = 32767;

void print(op_link record, op_link link) {
    const active_report report = select_report(record);
    if (page_is_full(*report)) page(report.record, false, false, true);
    if (!report->is_open()) return print(record, link);  // its header has finished it and opened it anew

    print_item item{table_at(link), table_get(link, rec::flags)};
    evaluate(item);
    if (const std::uint32_t column = get(item.record, rec::column))
        report->next_column = std::min(row_col_int(column), last_column);
    if (const std::uint32_t row = get(item.record, rec::row)) report->line_no = row_col_int(row);
    if (report->is_xml()) item.link = find_drill_def(*report, item);

    const bool in_own_section = report.has(sf_full_xml) && item.extra(rec::section) != 0;
    const std::string outer = in_own_section ? report->section_path : std::string();
    if (report.has(sf_full_xml))
        print_element(*report, item);
    else
        print_text(*report, item);
    if (item.flags & rec::new_line)
        skip(report.record, 0, false);
    else
        report->next_column = std::min(report->next_column + room_of(item) + 1, last_column);
    if (in_own_section) xml_set_section(*report, outer);
    check_written(report);
}
