/*
 * Writes the values of a report as XML elements inside nested sections, and gathers on the way the
 * rows, columns and names from which the stylesheet is made at the end. xml_set_section chooses a
 * section; the first value printed there opens its elements, and a skip ends the line. The
 * elements open in the output can therefore differ from the section chosen. Both are kept in
 * report.sections, and whatever changes the layout marks the stylesheet as stale. fin_sf_xml
 * closes what is open and only then has the stylesheet written.
 */
#include "spool/xml/sections.h"

#include <algorithm>
#include <utility>

#include "display/widgets/dialogs.h"
#include "lib/character_columns.h"
#include "lib/program_hooks.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"
#include "spool/view/xml_view.h"
#include "spool/writer/output.h"
#include "spool/xml/stylesheets.h"
#include "spool/xml/xml_text.h"

constexpr std::size_t longest_name = 39;
constexpr std::string_view body_path = "/detail";

// --- sections ---

// With a name of an element between the separators.
static std::string element_path(std::string_view given) {
    std::string path;
    while (!given.empty()) {
        const std::string_view step = given.substr(0, given.find_first_of("/\\"));
        if (!step.empty()) path += '/' + xml_name(step);
        given.remove_prefix(std::min(step.size() + 1, given.size()));
    }
    return path.empty() ? std::string(body_path) : path;  // outside all sections nothing would be shown
}

static bool lies_within(std::string_view path, std::string_view outer) {
    // The separator is tested because /detail2 doesn't lie within /detail. Everything lies within
    // the empty path, which is how a caller closes all sections.
    return path.starts_with(outer) && (path.size() == outer.size() || path[outer.size()] == '/');
}

// Adds missing parents as well, up to the top. Callers and the lists of children hold on to
// sections while others are added, so the container must leave its entries where they are.
static xml_section& find_xml_section(spool_ctx& report, const std::string& path) {
    const auto [entry, is_new] = report.sections->by_path.try_emplace(path);
    xml_section& section = entry->second;
    if (!is_new) return section;
    section.path = path;
    report.flags |= sf_stale_stylesheet;
    if (const std::size_t end = path.rfind('/'); end > 0) {
        xml_section& parent = find_xml_section(report, path.substr(0, end));
        if (parent.takes_no_lines()) section.sect_flags = section_inside_closed;
        section.parent_line = parent.sect_line - 1;
        parent.children.push_back(&section);
    }
    return section;
}

static void put_element(std::string& out, const std::string& name, std::string_view text, int place = 0) {
    (out += '<') += name;
    if (place > 0) out += " place=\"" + std::to_string(place) + '"';
    out += '>';
    append_xml(out, text);
    ((out += "</") += name) += '>';
}

// The literal isn't shown in an element that has one of its name.
static void put_in_place_of_literal(spool_ctx& report, xml_field& field, std::string_view text) {
    if (!field.has_other_texts) report.flags |= sf_stale_stylesheet;
    field.has_other_texts = true;
    put_element(report.out_buf, field.elem_name, text, field.place);
}

// What most elements lack is a value from then on: a first record with many lines would else leave its mark
// in all others.
static void hide_missing_literals(spool_ctx& report, xml_section& section) {
    for (auto& [line, row] : section.rows)
        for (xml_field& field : row) {
            if (field.literal_in == 0 || field.literal_end != 0) continue;
            if (field.literal_in == section.element_count) {
                ++field.had;
            } else if (++field.lacked <= field.had) {
                put_in_place_of_literal(report, field, "");
            } else {
                field.has_other_texts = true;
                field.literal_end = section.last_tag;
                report.flags |= sf_stale_stylesheet;
            }
        }
}

// Records can have other lines in front of a section than the first one had, and /detail goes on behind it.
static void put_place(spool_ctx& report, xml_section& section) {
    const std::size_t end = section.path.rfind('/');
    if (end == 0) return;
    const int line = find_xml_section(report, section.path.substr(0, end)).sect_line - 1;
    if (line == section.parent_line) return;
    report.out_buf += text_format(" behind=\"%d\"", line);
    if (!std::exchange(section.has_other_places, true)) report.flags |= sf_stale_stylesheet;
}

// Closes elements until the path lies within the open one, then opens the steps that are missing.
// From /detail/lines to /detail/sums only the last step changes; an empty path closes all.
int xml_output_sect(spool_ctx& report, const std::string& path, bool page_break) {
    std::string& open = report.sections->open_path;
    while (!lies_within(path, open)) {
        xml_section& section = find_xml_section(report, open);
        hide_missing_literals(report, section);
        // The next element of the section is a new record: its lines count from 1 and its fields
        // have not been seen, so they find the same rows and names again.
        section.sect_line = 1;
        for (auto& [field, lines] : section.field_lines) lines.first_line = lines.last_line = 0;
        section.page_break |= page_break;
        const std::size_t last = open.rfind('/');
        (report.out_buf += "</" + open.substr(last + 1) + '>') += xml_line_end;
        open.resize(last);
    }
    while (open.size() < path.size()) {
        const std::size_t from = open.size() + 1;
        // One step at a time: for /detail/lines first /detail, then the whole path.
        open = path.substr(0, path.find('/', from));
        xml_section& section = find_xml_section(report, open);
        ++section.element_count;
        section.last_tag = report.sections->next_tag++;
        report.out_buf += text_format("<%s tag=\"%lu\"", open.c_str() + from, section.last_tag);
        put_place(report, section);
        (report.out_buf += '>') += xml_line_end;
    }
    return sf_line_done(report);
}

// Opens nothing, which is left to the first value. Gives the last line known of the section, or -1
// if it takes no lines of the page.
int xml_set_section(spool_ctx& report, std::string_view path, const section_style& style) {
    if (!report.sections) report.sections = std::make_shared<xml_sections>();
    report.section_path = element_path(path);
    xml_section& section = find_xml_section(report, report.section_path);
    report.sections->current = &section;
    // Flags are only added, and closed wins when both are given. A later colour replaces an
    // earlier one, while the first class name stays.
    section.sect_flags |= style.flags & section_closed ? section_closed : style.flags & section_open;
    if (style.colours.foreground) section.colours.foreground = style.colours.foreground;
    if (style.colours.background) section.colours.background = style.colours.background;
    if (section.class_name.empty()) section.class_name = text_in_columns(style.class_name, longest_name);

    // Coming back to a section between two lines closes what is open inside it, so that its next
    // lines go behind those sections.
    if (section.line_state == xml_section::line_empty && !(report.flags & sf_keep_sections) &&
        lies_within(report.sections->open_path, section.path))
        xml_output_sect(report, section.path);
    return section.takes_no_lines() ? -1 : section.sect_max_line;
}

// Closes the element of this section that is still open, so that the next value starts a new
// record. /detail is left open, and so is a section in the middle of a line.
void xml_begin_section(spool_ctx& report, std::string_view path, const section_style& style) {
    const std::string open = report.sections ? report.sections->open_path : "";
    xml_set_section(report, path, style);
    const std::string& begun = report.section_path;
    const bool is_open = lies_within(open, begun) && begun != body_path;
    if (is_open && report.sections->current->line_state == xml_section::line_empty)
        xml_output_sect(report, begun.substr(0, begun.rfind('/')));
}

// --- rows and fields ---

static std::vector<xml_field>& find_xml_row(spool_ctx& report, xml_section& section, int line) {
    const auto [row, is_new] = section.rows.try_emplace(line);
    if (is_new) report.flags |= sf_stale_stylesheet;
    section.sect_max_line = std::max(section.sect_max_line, line);
    return row->second;
}

static bool is_named_by_line(std::string_view field) {
    return field.starts_with("expr_") || field.starts_with("text_");
}

static xml_field_lines& lines_of_field(xml_section& section, std::string_view name) {
    // Searched by the view first, so that a string is made only for a new name.
    const auto known = section.field_lines.find(name);
    return known != section.field_lines.end() ? known->second : section.field_lines[std::string(name)];
}

// A record may leave out lines, and its fields still have the names that they have in other records.
static void give_element_name(xml_section& section, xml_field& field) {
    std::string name = field.fld_name;
    std::ranges::replace(name, '-', '_');
    if (is_named_by_line(name))
        name = "ln" + std::to_string(section.sect_line) + '_' + name;
    else if (field.is_repeated)
        name += '_' + std::to_string(++lines_of_field(section, field.fld_name).repeats);
    name = xml_name(name);
    // A name may be shared by the same field in different places, which are then numbered. Another
    // field, or a repeated one, gets underscores until its name is new.
    const auto is_free = [&] {
        const auto known = section.element_names.find(name);
        return known == section.element_names.end() ||
               (!field.is_repeated && known->second.fld_name == field.fld_name);
    };
    while (!is_free()) name += '_';
    const auto [known, is_new] = section.element_names.try_emplace(name, xml_element_name{field.fld_name});
    if (!is_new) field.place = ++known->second.other_places;
    field.elem_name = name;
}

// A field is known by its line, column and name and by whether it is a repeat. Flags, colours and
// link come from its first value; later ones don't change them.
static xml_field& find_xml_field(spool_ctx& report, xml_section& section, std::string_view name,
                                 bool is_repeated, const xml_value& value) {
    std::vector<xml_field>& row = find_xml_row(report, section, section.sect_line);
    for (xml_field& known : row)
        if (known.column == value.column && known.is_repeated == is_repeated && known.fld_name == name)
            return known;
    // Keeps the row sorted by column, on which the stylesheet relies when fields move aside for an
    // icon. The reference holds until the next field is added to this row.
    xml_field& field = *row.emplace(std::ranges::lower_bound(row, value.column, {}, &xml_field::column));
    field.fld_name = name;
    field.is_repeated = is_repeated;
    field.column = value.column;
    field.fld_flags = value.flags;
    field.colours = value.colours;
    field.link = value.link;
    // Only in the first record: a literal that turned up later would also be shown in the records
    // already written. The section must have been opened by now, or the count would still be 0.
    if ((value.flags & xml_literal) && section.element_count == 1) {
        field.literal = value.text;
        field.literal_in = 1;
    }
    give_element_name(section, field);
    report.flags |= sf_stale_stylesheet;
    return field;
}

std::string link_element(const xml_field& field) {
    return text_format("xtra_drill_%02d", field.link_no);
}

static std::string_view without_padding(std::string_view text, report_attr flags) {
    return flags & xml_right ? without_leading_blanks(text) : strip_trail(text);
}

// Gives false when the line has the field in another column already.
static bool note_line(xml_section& section, xml_field_lines& lines, const xml_value& value) {
    if (lines.last_line == section.sect_line && lines.last_column != value.column) {
        if (!std::exchange(lines.warned, true)) {
            message("Field '%s' occurs multiple times in XML print line", std::string(value.name).c_str());
            ackmsg();
        }
        return false;
    }
    if (lines.first_line == 0) lines.first_line = section.sect_line;
    lines.last_line = section.sect_line;
    lines.last_column = value.column;
    return true;
}

int print_sf_xml(spool_ctx& report, const xml_value& value) {
    if (!report.sections) return -1;
    xml_section& section = *report.sections->current;
    // Opened only now, so a section that is chosen but gets no value leaves no element.
    if (report.sections->open_path != section.path) xml_output_sect(report, section.path);
    if (section.line_state == xml_section::line_empty) section.line_state = xml_section::line_entered;
    report.flags &= ~sf_page_fresh;

    const std::string_view name = text_in_columns(value.name, longest_name);
    xml_field_lines& lines = lines_of_field(section, name);
    if (!note_line(section, lines, value)) return -1;
    const bool is_literal = value.flags & xml_literal;
    // The field was already on an earlier line of this record. Literals and names that carry their
    // line need no number.
    const bool is_repeated = lines.first_line != section.sect_line && !is_literal && !is_named_by_line(name);
    xml_field& field = find_xml_field(report, section, name, is_repeated, value);
    // Taken from the text with its padding, so "  4" is 3 wide although only the 4 is written.
    field.fld_width = std::max(field.fld_width, std::min(static_cast<int>(value.text.size()), widest_value));

    const std::string_view text = without_padding(value.text, value.flags);
    if (field.literal_in != 0 && field.literal_end == 0) {
        // Notes that this record has the field, even with another text, so that closing the
        // section doesn't count it as missing.
        field.literal_in = section.element_count;
        // Nothing is written, as the stylesheet shows the text, and the line isn't marked as
        // written either.
        if (is_literal && value.text == field.literal) return sf_status(report);
        put_in_place_of_literal(report, field, text);
    } else {
        if (text.empty()) return sf_status(report);
        put_element(report.out_buf, field.elem_name, text, field.place);
    }
    section.line_state = xml_section::line_written;
    if (field.link && !field.link->other_name.empty()) {
        // The number is given at first use and then stays, as the stylesheet finds the value by it
        // in each record.
        if (field.link_no == 0) field.link_no = ++section.link_count;
        put_element(report.out_buf, link_element(field), field.link->value);
    }
    return sf_status(report);
}

// --- lines and pages ---

static void skip_to_line(spool_ctx& report, xml_section& section, int line) {
    section.sect_line = std::max(line, 1);
    find_xml_row(report, section, section.sect_line);
    xml_output_sect(report, "");
    for (; report.line_no < line; ++report.line_no) report.out_buf += "<br/>";
    report.out_buf += xml_line_end;
}

static void skip_lines(spool_ctx& report, xml_section& section, int lines) {
    // Hidden sections count their own lines but take none of the page, and so can't outgrow it.
    if (!section.takes_no_lines()) {
        if (report.depth > 0 && section.sect_line > report.depth && !(report.flags & sf_no_page_check)) {
            message("FATAL: Section '%s' has too many lines for report!", section.path.c_str());
            tidy_up(-1);
        }
        report.line_no += lines;
    }
    section.sect_line += lines;
    for (int line = section.sect_max_line; line < section.sect_line; ++line)
        find_xml_row(report, section, line);
}

int skip_sf_xml(spool_ctx& report, int lines, bool to_line) {
    if (!report.sections) return -1;
    xml_section& section = *report.sections->current;
    // A line on which nothing was written has nothing to end.
    if (section.line_state == xml_section::line_written) report.out_buf += xml_line_end;
    section.line_state = xml_section::line_empty;
    if (to_line)
        skip_to_line(report, section, lines);
    else
        skip_lines(report, section, lines);
    report.flags &= ~(sf_keep_sections | sf_page_fresh);
    // line_no is the line to be printed next, so the last one used is one less.
    report.max_line = std::max(report.max_line, report.line_no - 1);
    return sf_line_done(report);
}

int page_sf_xml(spool_ctx& report, bool soft) {
    // The page element belongs directly in the report. Each section closed here is marked, for the
    // warning at the end.
    xml_output_sect(report, "", true);
    begin_xml_page(report);
    (report.out_buf += soft ? "<soft_page/>" : "<page/>") += xml_line_end;
    return sf_status(report);
}

// The lines of such a section come again on the next page, which its programmer should know.
static void warn_of_page_breaks(const xml_sections& sections) {
    if (security < highest_level || _batched) return;
    for (const auto& [path, section] : sections.by_path) {
        if (!section.page_break || section.rows.empty() || path == "/page_footer") continue;
        message_box("XML Report Warning",
                    path + (section.takes_no_lines() ? ": Page break in hidden section"
                                                     : ": Page break in non-empty (parent) section"));
    }
}

void fin_sf_xml(spool_ctx& report) {
    // Comes first because closing can still end a literal, which the stylesheet must know.
    xml_output_sect(report, "");
    xml_gen_xsl(report);
    warn_of_page_breaks(*report.sections);
}
