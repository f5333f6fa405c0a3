// Lays a list's columns out, and writes the report source that prints them.
#include "enquiry/builder/model/conversion.h"

#include <algorithm>
#include <map>
#include <ranges>
#include <sstream>
#include <utility>

#include "display/display.h"
#include "enquiry/builder/builder_texts.h"
#include "enquiry/builder/model/reader.h"
#include "enquiry/builder/model/report_names.h"
#include "enquiry/builder/model/writer.h"
#include "enquiry/common/column_layout.h"
#include "enquiry/common/result_size.h"
#include "lib/text.h"
#include "lib/values/pictures.h"
#include "lib/values/value_format.h"

namespace zorenq {

namespace {

// Turns the list enquiry held in `enq` into report source that prints the same. The columns are
// measured and placed first; `report_source` then writes definitions, page header, `before`
// groups, detail, `after` groups and footer, in that order. Without unique records the detail
// section prints the line, and marks set in the `before` groups tell which unique fields are new.
// With them the line moves to the `after` section of its keys, and the report compares with values
// kept from the last line. Conversion alters `enq`, so the old statement is copied out as comments
// before anything else.
constexpr int usual_width = 132;
constexpr int widest_report = 300;  // a list may be far wider

using group = std::vector<const enq_field*>;

struct column {
    const enq_field* field = nullptr;
    int size = 0;
    title_lines title{};
    int position = 0;
};

}  // namespace

static group group_of(const field_refs& refs) {
    group fields;
    for (const enq_field_ref& ref : refs) fields.push_back(ref.field);
    return fields;
}

static std::string in_col(int position) {
    return " in col " + std::to_string(std::max(position, 1));
}

static std::string picture_of(const enq_field& field) {
    return field.picture.empty() ? "" : " pic is " + field.picture;
}

// True for a field with a picture of its own, for text and for a time. The widening of sums and
// products asks this first, because its arithmetic needs a plain number.
static bool is_shown_as_it_is(const enq_field& field) {
    return !field.picture.empty() || !is_numeric(field.desc) || field.type == column_type::time;
}

// A sum has more digits than its field, a product more than its factors.
static std::string picture_with_room(const enq_field& field, int width) {
    if (is_shown_as_it_is(field)) return picture_of(field);
    const bool may_be_negative = field.is_calculation() || (field.desc & fd_signed);
    const int places = decimals(field.desc), sign = may_be_negative;  // the first of its places is no digit
    // Fills `width` columns: one goes to the closing 9, and places + 1 to the decimals with their
    // point. Width 12 with 2 decimals gives 12 - 1 - 3 = 8, so `z(8)9.99`, or `-(8)9.99` if it may
    // be negative. The upper bound keeps the digits within `most_result_digits`; a signed picture
    // may have one floating place more there, as its first place holds just the sign.
    const int floating =
        std::clamp(width - 1 - (places > 0 ? places + 1 : 0), 1, most_result_digits - 1 + sign - places);
    return (may_be_negative ? " pic is -(" : " pic is z(") + std::to_string(floating) + ")9" +
           (places > 0 ? '.' + std::string(static_cast<std::size_t>(places), '9') : "");
}

// What ends the subtotals, from the outermost in: as in the list, a break also ends those written behind it.
static std::map<const enq_field*, group> subtotal_groups() {
    group subtotalled;
    for (const enq_field& field : enq.fields)
        if (field.subtotal) subtotalled.push_back(&field);
    std::ranges::sort(subtotalled, {}, &enq_field::subtotal_place);
    std::map<const enq_field*, group> groups;
    group keys;
    for (const enq_field* field : subtotalled) {
        for (const enq_field* key : group_of(field->breaks))
            if (std::ranges::count(keys, key) == 0) keys.push_back(key);
        // Keys pile up, so a group begins with the keys of the groups before it. If the first
        // subtotal breaks on A and the second on B, they get {A} and {A, B}; a second one that
        // breaks on A again gets {A} too, and both end together.
        groups[field] = keys;
    }
    return groups;
}

// Such a field prints its subtotal in the line of its unique record.
static bool shows_subtotal(const enq_field& field) {
    return field.subtotal && !field.suppress && !enq.unirec.empty() &&
           group_of(field.breaks) == group_of(enq.unirec);
}

// What ends the rows of one line. One that shows a subtotal ends with that.
static group line_keys(const std::map<const enq_field*, group>& subtotals) {
    group keys = group_of(enq.unirec);
    // Subtotal groups begin with one another, so the longest is the innermost. With a unique
    // record on B and subtotals on A, then B, the second subtotal has the keys {A, B}, which
    // replace the single B. Without unique records no subtotal is shown this way, and the result
    // stays empty.
    for (const auto& [field, own] : subtotals)
        if (shows_subtotal(*field) && own.size() > keys.size()) keys = own;
    return keys;
}

static group changing_fields() {
    group fields = group_of(enq.newpage);
    for (const enq_field& field : enq.fields)
        if (field.unique != 0 && std::ranges::count(fields, &field) == 0) fields.push_back(&field);
    return fields;
}

// --- the layout ---

static column measured(const enq_field& field) {
    constexpr int most_title_lines = 20;
    const field_desc desc = field.picture_desc != 0 ? field.picture_desc : field.desc;
    column made{&field, std::max(dispsize(desc, field.type), dispsize(desc, field.display_type)),
                field.titles};
    if (picture_form form; !field.picture.empty() && picture(field.picture, form) > 0)
        made.size = std::max(made.size, form.size);
    if (made.title.empty() && !field.is_unnamed()) made.title = {field.name};
    // Titles from the statement keep their lines; a name that serves as title is folded when it is
    // wider than the values. If `reflow_title` gives nothing, the name stays on one line and
    // widens the column in `lay_out`.
    if (field.titles.empty() && made.size < title_width(made.title))
        made.title = reflow_title(made.title, made.size, most_title_lines).value_or(made.title);
    centre_title(made.title, title_width(made.title));
    return made;
}

static std::vector<column> lay_out(int width) {
    group order = group_of(enq.fldorder);
    for (const enq_field& field : enq.fields)
        if (std::ranges::count(order, &field) == 0) order.push_back(&field);
    std::vector<column> columns;
    std::vector<int> widths;
    for (const enq_field* field : order) {
        if (field->suppress) continue;
        const column& added = columns.emplace_back(measured(*field));
        widths.push_back(std::max(added.size, title_width(added.title)));
    }
    const column_spacing spacing = space_columns(widths, width);
    const auto takes_room = [](const enq_field& field) {
        return (field.total || field.subtotal) && field.picture.empty();
    };
    // A sum without a picture grows to the left in `with_room`. Later columns have the gap to
    // their neighbour for that, while the first one has just what `first_position` leaves it.
    const bool is_summed = !columns.empty() && takes_room(*columns.front().field);
    const std::vector<int> positions =
        column_positions(widths, spacing, first_position(spacing, is_summed, 1));
    for (std::size_t i = 0; i < columns.size(); ++i) columns[i].position = positions[i];
    return columns;
}

// --- the top of a page ---

static std::string page_number(int label, int number, const char* indent) {
    return "\"Pageno.\"" + in_col(label) + '\n' + indent + "pageno()" + in_col(number) + '\n';
}

// Date and time stand right of the first title line as far as there is room. `width` is 0 when none is set.
static std::string right_of_title(int title_end, int width) {
    if (width == 0)
        return std::string(title_end < 95 ? "\t\ttoday () in col 95\n" : "") +
               (title_end < 108 ? "\t\ttod() in col 108\n" : "") + "\t\t" + page_number(118, 126, "\t\t");
    // With a width of 132 the date starts at 97, the time at 110, the page label at 119 and the
    // number at 127, so its six columns end at 132. A title that ends at 100 drops the date and
    // keeps the time; the page number is printed whatever the title's length.
    const int date = width - 35, time = width - 22;
    return "\t\t" + (title_end < date ? "today ()" + in_col(date) + "\n \t\t" : "") +
           (title_end < time ? "tod()" + in_col(time) + "\n \t\t" : "") +
           page_number(width - 13, width - 5, " \t\t");  // the number takes six columns
}

static std::string wr_heading(const title_line& title, int width) {
    // At a width of 80 a title of 40 starts at 40 - 20 = 20 and ends at 60. That is past 45 and
    // 58, so `right_of_title` leaves out date and time and prints the page number alone. A title
    // wider than the page starts in column 1.
    const int start = std::max((width > 0 ? width : usual_width) / 2 - title.width / 2, 1);
    const int end = width > 0 ? start + title.width : usual_width / 2 + title.width / 2;
    // The column has to stand right behind the first item. `title_item` ends `first_piece` before
    // a picture, so the picture of the first item follows its column, as do the other items.
    const std::string first = title.text.empty() ? "\" \"" : title.text.substr(0, title.first_piece);
    return "\tprint " + first + in_col(start) +
           std::string(strip_trail(std::string_view(title.text).substr(title.first_piece))) + '\n' +
           (title.number == 1 ? right_of_title(end, width) : "");
}

static std::string title_lines_of_header(int width) {
    std::string text;
    for (const title_line& title : enq.tlines) text += wr_heading(title, width);
    if (!text.empty()) return text;
    // The same places as beside a title: 95, 108, 118 and 126 without a width, 45, 58, 67 and 75
    // for a width of 80. Up to 40 the row starts in column 1 instead.
    const int date = width == 0 ? 95 : width > 40 ? width - 35 : 1;
    const int page = date + (width == 0 ? 23 : 22);
    return "\tprint today()" + in_col(date) + "\n\t\ttod()" + in_col(date + 13) + "\n\t\t" +
           page_number(page, page + 8, "\t\t");
}

// --- the report ---

namespace {

// Built for one conversion, from the model as it stands at construction. `fits_a_report` can be
// asked at once, while `headings_dropped` has its value only after `text` has run, because
// `column_headings` sets it. Members are initialised in the order of declaration, so `has_line`
// may use `kept` and `names`, and must stay below both.
class report_source {
  public:
    std::string text();
    bool fits_a_report() const;
    bool headings_dropped = false;

  private:
    std::string mark(const enq_field& field) {
        return names.new_mark(field) + make_sub(field.occurrences, field.occurrence);
    }
    // Alone, a sum of no rows would be blank, and one of times a number.
    std::string sum_of(const enq_field& field) const {
        return "sum(" + names.value(field) + ") + " + (field.type == column_type::time ? "00:00" : "0");
    }
    std::string with_room(const column& shown, const std::string& number) const;
    std::string set_new(const char* value, int of_unique = 0);
    std::string differs(const group& fields);
    std::string is_new(const enq_field& field);
    std::string keep_line();
    std::string definitions();
    std::string column_headings();
    std::vector<group> groups() const;
    std::string group_head(std::string head, const group& keys) const;
    std::string wr_before(const group& keys);
    std::string wr_detail();
    std::string wr_print();
    std::string wr_unique_record();
    std::string wr_after(const group& keys);
    std::string sums(const group& fields, const char* behind_suppressed);

    const int width = leading_number(enq.repwidth);
    // Laid out first: the columns that `names` adds are not printed, and its dummy names are no titles.
    const std::vector<column> columns = lay_out(width > 0 ? width : usual_width);
    const std::map<const enq_field*, group> subtotals = subtotal_groups();
    report_names names;
    // What comes only with a change goes by the record of the line before. With unique records that isn't the
    // record before, and the report keeps the values itself.
    const group kept = enq.unirec.empty() ? group{} : changing_fields();
    const std::string has_line = kept.empty() ? "" : names.own_field("has-line");

    bool ends_subtotal(const group& keys, const enq_field& field) const {
        return field.subtotal && subtotals.at(&field) == keys;
    }
};

}  // namespace

bool report_source::fits_a_report() const {
    const auto fits = [](const column& shown) {
        // The last column used, counted from 1: position 290 with a width of 11 ends at 300 and
        // fits, a width of 12 doesn't.
        return shown.position + std::max(shown.size, title_width(shown.title)) - 1 <= widest_report;
    };
    return width <= widest_report && std::ranges::all_of(columns, fits) &&
           std::ranges::all_of(enq.tlines,
                               [](const title_line& title) { return title.width <= widest_report; });
}

// The marks of one UNIQUE, or all.
std::string report_source::set_new(const char* value, int of_unique) {
    std::string text;
    for (const enq_field& field : enq.fields)
        if (field.unique != 0 && (of_unique == 0 || field.unique == of_unique))
            text += "\tset " + mark(field) + " = " + value + '\n';
    return text;
}

static group fields_of(int unique) {
    group fields;
    for (const enq_field& field : enq.fields)
        if (field.unique == unique) fields.push_back(&field);
    return fields;
}

// Whether one of the fields has another value than in the line above.
std::string report_source::differs(const group& fields) {
    // No fields would give an empty condition. Both callers rule that out: a unique field is among
    // the fields of its own statement, and the page test is written only if `newpage` has fields.
    std::string text;
    for (const enq_field* field : fields)
        text += (text.empty() ? "not (" : " or not (") + names.group_key(*field) + " = " +
                names.last_value(*field) + ')';
    return text;
}

std::string report_source::is_new(const enq_field& field) {
    // The first line has none above it to compare with, so the test of the flag makes its unique
    // fields new.
    return enq.unirec.empty() ? mark(field) : has_line + " = 0 or " + differs(fields_of(field.unique));
}

std::string report_source::keep_line() {
    if (kept.empty()) return {};
    // Must run after the line is printed. Set earlier, the last values would equal the current
    // ones, and `differs` would see no change.
    std::string text = "\tset " + has_line + " = 1\n";
    for (const enq_field* field : kept)
        text += "\tset " + names.last_value(*field) + " = " + names.group_key(*field) + '\n';
    return text;
}

std::string report_source::definitions() {
    std::string text = kept.empty() ? "" : "field " + has_line + " pic 9\n";
    std::set<std::string> defined;
    for (const enq_field* field : kept)
        if (const std::string name = names.last_value(*field); defined.insert(name).second)
            text += "field " + name + " like " + names.group_key(*field) + '\n';
    if (!enq.unirec.empty()) return text;
    for (const enq_field& field : enq.fields) {
        if (field.unique == 0) continue;
        const std::string name = names.new_mark(field);
        // Occurrences of a repeating field can share a name, which is defined once with `occurs`;
        // `mark` adds the subscript.
        if (!defined.insert(name).second) continue;
        text += "field " + name + " pic 9";
        if (field.occurrences > 1) text += " occurs " + std::to_string(field.occurrences);
        text += '\n';
    }
    return text;
}

std::string report_source::column_headings() {
    constexpr std::size_t longest_statement = 800;
    std::size_t levels = 0;
    for (const column& shown : columns) levels = std::max(levels, shown.title.size());
    std::string text;
    for (std::size_t level = 0; level < levels; ++level) {
        // One statement prints one title line of the columns. The length is tested before a
        // heading is added, so a statement of 799 characters still takes one more, and one of 800
        // takes none. A statement that still equals `lead` has no headings and is left out.
        const std::string lead = "\tprint\n";
        std::string statement = lead;
        for (const column& shown : columns) {
            if (level >= shown.title.size() || shown.title[level].empty()) continue;
            if (statement.size() >= longest_statement)
                headings_dropped = true;
            else
                statement += "\t\t" + quoted(shown.title[level]) + in_col(shown.position) + '\n';
        }
        if (statement != lead) text += statement;
    }
    return text;
}

std::vector<group> report_source::groups() const {
    std::vector<group> all;
    const auto add_before = [&](const group& keys) {
        if (!keys.empty() && std::ranges::count(all, keys) == 0) all.push_back(keys);
    };
    if (enq.unirec.empty())
        for (const enq_field& field : enq.fields)
            if (field.unique != 0) add_before({&field});
    group outer_first;
    for (const auto& [field, keys] : subtotals) outer_first.push_back(field);
    // The map is ordered by address, which says nothing of nesting, so the fields are sorted by
    // place again.
    std::ranges::sort(outer_first, {}, &enq_field::subtotal_place);
    for (const enq_field* field : outer_first) add_before(subtotals.at(field));
    if (enq.unirec.empty()) add_before(group_of(enq.newpage));
    add_before(line_keys(subtotals));
    return all;
}

std::string report_source::group_head(std::string head, const group& keys) const {
    for (const enq_field* key : keys) head += ' ' + names.group_key(*key);
    return head + '\n';
}

std::string report_source::wr_before(const group& keys) {
    std::string text = group_head("before", keys);
    if (!enq.unirec.empty()) return text;
    // A change of one unique field makes the fields of its whole UNIQUE statement new, as they
    // share its number.
    if (keys.size() == 1 && keys.front()->unique != 0) text += set_new("1", keys.front()->unique);
    return text + (keys == group_of(enq.newpage) ? "\tpage\n" : "");
}

// A unique field is new until it is printed.
std::string report_source::wr_detail() {
    return "\ndetail\n" + (enq.unirec.empty() ? wr_print() + set_new("0") : "");
}

std::string report_source::wr_print() {
    if (columns.empty()) return {};
    // A unique column is printed under an `if`. If there is one, each column gets its own print
    // with `no newline`, and `skip` ends the line; otherwise one statement prints them together.
    const bool one_by_one =
        std::ranges::any_of(columns, [](const column& shown) { return shown.field->unique != 0; });
    std::string text = one_by_one ? "" : "\tprint\n";
    for (const column& shown : columns) {
        const enq_field& field = *shown.field;
        if (field.unique != 0) text += "\tif (" + is_new(field) + ")\n\t";
        text += one_by_one ? "\tprint " : "\t\t";
        const std::string value = shows_subtotal(field) ? sum_of(field) : names.value(field);
        const bool may_grow =
            shows_subtotal(field) || (field.is_calculation() && field.type == column_type::numeric);
        text += may_grow ? with_room(shown, value) : value + in_col(shown.position) + picture_of(field);
        text += one_by_one ? " no newline" : "";
        text += field.unique != 0 ? "\n\tendif\n" : "\n";
    }
    return text + (one_by_one ? "\tskip\n" : "");
}

// Without a picture a sum or a product takes the blanks before its column, as in the list.
std::string report_source::with_room(const column& shown, const std::string& number) const {
    const enq_field& field = *shown.field;
    if (is_shown_as_it_is(field)) return number + in_col(shown.position) + picture_of(field);
    const int widest_sum = 1 + most_result_digits + (decimals(field.desc) > 0);
    // The right edge stays, and the start moves left to one blank behind the neighbour at most. A
    // column at 40 of size 8 ends before 48; a neighbour at 25 of size 10 fills up to 34, so the
    // start can go back to 36. That leaves 12 columns, enough for `z(8)9.99` where the field has 2
    // decimals.
    const int end = shown.position + shown.size;
    int start = std::max(end - std::max(widest_sum, shown.size), 1);
    for (const column& other : columns)
        if (other.position < shown.position) start = std::max(start, other.position + other.size + 1);
    return number + in_col(start) + picture_with_room(field, end - start);
}

// The sums under their columns, and those of suppressed fields on lines of their own.
std::string report_source::sums(const group& fields, const char* behind_suppressed) {
    constexpr int digits_for_a_million_rows = 6;
    std::string underlines, values, suppressed;
    for (const enq_field* field : fields) {
        // A suppressed field has no column and so isn't found. Its sum gets a line with its name,
        // and six digits more than its values: a million times 999 is 999,000,000, nine digits
        // instead of three.
        const auto shown = std::ranges::find(columns, field, &column::field);
        if (shown == columns.end()) {
            suppressed +=
                "\tprint " + quoted(subscripted_name(*field) + " = ") + ' ' + sum_of(*field) +
                picture_with_room(*field, dispsize(field->desc, field->type) + digits_for_a_million_rows) +
                '\n';
        } else {
            underlines += "\n\t\t" + quoted(std::string(shown->size, '-')) + in_col(shown->position);
            values += "\n\t\t" + with_room(*shown, sum_of(*field));
        }
    }
    return (values.empty() ? "" : "\tprint" + underlines + "\n\tprint" + values + '\n') +
           (suppressed.empty() ? "" : suppressed + behind_suppressed);
}

// Above all sums that end with it.
std::string report_source::wr_unique_record() {
    if (enq.unirec.empty()) return {};
    std::string text = group_head("after", line_keys(subtotals));
    // The order counts: first the page break, then the line, then the values to keep for the next
    // one. The test of the flag spares the first line a second new page, since the report header
    // has already started one.
    if (!enq.newpage.empty())
        text +=
            "\tif (" + has_line + " = 1 and (" + differs(group_of(enq.newpage)) + "))\n\t\tpage\n\tendif\n";
    return text + wr_print() + keep_line();
}

std::string report_source::wr_after(const group& keys) {
    group summed;
    for (const enq_field& field : enq.fields)
        if (!shows_subtotal(field) && ends_subtotal(keys, field)) summed.push_back(&field);
    if (summed.empty() && keys == line_keys(subtotals)) return {};  // `wr_unique_record` has the line
    return group_head("after", keys) + (summed.empty() ? "" : sums(summed, "") + "\tskip\n");
}

std::string report_source::text() {
    std::string text = width > usual_width ? "width " + std::to_string(width) + '\n' : "";
    // The first group's new page is the first one.
    const bool has_page_groups = !enq.newpage.empty() && enq.unirec.empty();
    text += definitions() + (has_page_groups ? "" : "report header\n\tpage\n");
    text += "header\n" + title_lines_of_header(width) + "\tskip 1\n" + column_headings() + "\tskip 1\n";
    const std::vector<group> outer_first = groups();
    for (const group& keys : outer_first) text += wr_before(keys);
    text += wr_detail() + wr_unique_record();
    // The same list backwards, so the innermost group closes first and its sums stand above those
    // of the outer ones.
    for (const group& keys : outer_first | std::views::reverse) text += wr_after(keys);
    group totalled;
    for (const enq_field& field : enq.fields)
        if (field.total) totalled.push_back(&field);
    // Without rows no `before` section runs to start the first page, so the footer does it.
    const char* const page_without_rows = has_page_groups ? "\tif (count = 0)\n\t\tpage\n\tendif\n" : "";
    return text + "report footer\n" + page_without_rows + sums(totalled, "\n");
}

// ORDER BY takes no count or sum, so such an order moves from the statement into the report, and so does that
// of groups.
static std::string take_sort_option() {
    const auto is_aggregated = [](const enq_field_ref& ref) {
        return words_in(ref.field->expression).has_aggregate;
    };
    if (!sorts_groups_in_list() && std::ranges::none_of(enq.ordlist, is_aggregated)) return {};
    std::string text = "sort on";
    // Emptying the list in the model is what takes the order out of the statement, which
    // `enquiry_text` writes after this.
    for (const enq_field_ref& ref : std::exchange(enq.ordlist, {}))
        text += (ref.field->descending ? " descending " : " ") + ref.field->name;
    return text + '\n';
}

std::optional<converted_enquiry> convert_to_report() {
    std::string text;
    // Must come first, while the model still is the list: the format, the source and the order
    // change below.
    std::istringstream list(enquiry_text());
    for (std::string line; std::getline(list, line);) text += "//" + line + '\n';
    report_source report;
    if (!report.fits_a_report()) return std::nullopt;
    enq.format = output_format::report;
    enq.report = report.text();
    enq.report.insert(0, '\n' + take_sort_option());
    return converted_enquiry{text + enquiry_text(), report.headings_dropped};
}

bool convert_rpt(bool (*may_store)()) {
    const std::optional<converted_enquiry> converted = convert_to_report();
    if (!converted) dispmsg("%s", text_of(builder_text::cant_convert));
    // The tests stop at the first that fails: `may_store` isn't asked when there is nothing to
    // store, and without its consent the file isn't written.
    if (!converted || !may_store() || !store_enquiry(converted->text)) return false;
    if (converted->headings_dropped) {
        clrmsg();
        message_str(text_of(builder_text::too_many_fields));
    }
    return true;
}

}  // namespace zorenq
