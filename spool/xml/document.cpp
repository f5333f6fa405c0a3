/*
 * Writes a report as an XML document, from the head to the patching of its figures at the end.
 * `begin_xml` writes a head with placeholders and remembers their places, `put_sf_xml_line` turns
 * the current line into runs of equal looks, and `end_xml` closes what is open and fills the head
 * in. Text goes through `out_buf`, but the patches go straight to the file, so they have to wait
 * for the last flush. Bits in `flags` remember which line and page section are open and whether a
 * page break is still to be written, and each step closes elements by them.
 */
#include "spool/xml/document.h"

#include <algorithm>
#include <utility>

#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/text.h"
#include "spool/view/xml_view.h"
#include "spool/writer/output.h"
#include "spool/xml/sections.h"
#include "spool/xml/stylesheets.h"
#include "spool/xml/xml_text.h"

int sf_xml_format;

int sf_xml_reports() {
    std::string wanted = environment_text("ZORXMLREPORTS");
    map2lower(wanted);
    // Anything else, also an unset variable, asks for both.
    sf_xml_format = wanted == "no" || wanted == "false"           ? 0
                    : wanted == "spool" || wanted == "spool-only" ? xml_spooled
                    : wanted == "view" || wanted == "view-only"   ? xml_shown
                                                                  : xml_spooled | xml_shown;
    // Showing needs a client and a user at it. Without them even "view" turns into spooling, not
    // into no XML at all.
    if ((sf_xml_format & xml_shown) && (_batched || !zorclient_mode)) sf_xml_format = xml_spooled;
    return sf_xml_format;
}

// --- the head ---

constexpr int count_digits = 8, size_digits = 4;

static void put_line(spool_ctx& report, std::string_view line) {
    (report.out_buf += line) += xml_line_end;
}

// Gives the place of the value in the file.
static std::size_t put_info(spool_ctx& report, const std::string& name, std::string_view value) {
    // An offset in the buffer, which is one in the file only while nothing has been flushed. The
    // head is therefore built whole before its first flush. If the buffer holds 100 bytes, the
    // value of page_count begins at 112, behind its tag of 12.
    const std::size_t place = (report.out_buf += '<' + name + '>').size();
    append_xml(report.out_buf, value);
    put_line(report, "</" + name + '>');
    return place;
}

std::string xml_start(std::string_view stylesheet) {
    return R"(<?xml version="1.0"?>)" + std::string(xml_line_end) +
           R"(<?xml-stylesheet type="text/xsl" href=")" + url_path(stylesheet) + "\" ?>" +
           std::string(xml_line_end);
}

static void put_head(spool_ctx& report, di_text title) {
    const std::string path = stylesheet_path(report);
    // Only the file name is referred to, so a reader looks for the stylesheet beside the report.
    // Without a slash, `rfind` gives npos, which plus 1 is 0, and the whole path is taken.
    report.out_buf += xml_start(std::string_view(path).substr(path.rfind('/') + 1));
    put_line(report, "<report>");
    put_line(report, "<report_info>");
    // The zeros reserve exactly the width that `patch_figure` writes over later. A value of
    // another length would damage the markup behind it.
    report.head.page_count = put_info(report, "page_count", std::string(count_digits, '0'));
    // Stays S in a report that is cut short or has lost something.
    report.head.status = put_info(report, "printed", "S");
    if (title.given()) put_info(report, "title", title);
    if (!report.form_type.empty() && report.form_type[0] != ' ')
        put_info(report, "form_type", report.form_type);
    put_info(report, "length", std::to_string(report.length));
    put_info(report, "width", std::to_string(report.width));
    report.head.real_length = put_info(report, "real_length", std::string(size_digits, '0'));
    report.head.real_width = put_info(report, "real_width", std::string(size_digits, '0'));
    if (report.def_attr != 0) put_info(report, "def_font_num", std::to_string(report.def_attr));
    put_info(report, "data_dir", _zor_cwd.empty() ? current_directory() : _zor_cwd);
    put_info(report, "style_sheet_type", report.flags & sf_full_xml ? "full" : "basic");
    put_line(report, "</report_info>");
}

// The basic stylesheet comes first, and if it fails no head is written. A custom stylesheet is
// looked for by form type, and by title only when that found none.
int begin_xml(spool_ctx& report, di_text title) {
    if (!(report.flags & sf_full_xml) && gen_basic_xsl(report) != 0) return -1;
    put_head(report, title);
    if (flush_sf(report) != 0) return -1;
    begin_xml_page(report);
    if (report.flags & sf_full_xml) xml_set_section(report, "/detail");
    find_custom_xsl(report, report.form_type);
    if (!(report.flags & sf_custom_stylesheet)) find_custom_xsl(report, report.title);
    return sf_status(report);
}

static void fin_sf_xml_head(spool_ctx& report) {
    const head_places& head = report.head;
    patch_figure(report, head.page_count, count_digits, report.page_count);
    // A maximum of 0 means that none was noted, and the nominal size stands in. 66 lines become
    // 0066, and 12000 would become 9999.
    patch_figure(report, head.real_length, size_digits,
                 report.max_line > 0 ? report.max_line : report.length);
    patch_figure(report, head.real_width, size_digits,
                 report.max_width > 0 ? report.max_width : report.width);
    // Last on purpose: after a failure in any figure before it, `patch` writes nothing and the old
    // status remains.
    patch_status(report, _batched ? 'B' : 'N');
}

// --- the basic style ---

static std::string page_section_name(std::uint32_t section) {
    return section == sf_page_detail_open ? "page_detail"
           : section == sf_header_open    ? "page_header"
                                          : "detail";
}

// One of the flags of open page sections, or 0 for none.
static void enter_page_section(spool_ctx& report, std::uint32_t section) {
    // `sf_page_detail_open` is also the mask for all three sections, so the bits of the other two
    // have to lie within it.
    const std::uint32_t open = report.flags & sf_page_detail_open;
    if (section == open) return;
    if (open) put_line(report, "</" + page_section_name(open) + '>');
    if (section) put_line(report, '<' + page_section_name(section) + '>');
    report.flags = (report.flags & ~sf_page_detail_open) | section;
}

// A page that begins without a header is one page_detail to its end, even if `sf_in_header` is set
// later. One that begins with header lines has a page_header and then a detail.
static std::uint32_t page_section_of_line(const spool_ctx& report) {
    const std::uint32_t open = report.flags & sf_page_detail_open;
    if (open == sf_page_detail_open) return open;
    if (report.flags & sf_in_header) return sf_header_open;
    return open ? sf_detail_open : sf_page_detail_open;
}

void close_xml_line(spool_ctx& report) {
    if (report.flags & sf_line_open) put_line(report, "</line>");
    report.flags &= ~sf_line_open;
}

// Blanks alone would be dropped on the way to the reader, so the first of them is a hard one. So is the first
// of a margin.
static void put_text_run(std::string& out, int margin, std::string_view text) {
    // A margin of 3 becomes a hard blank and two plain ones. Without a margin the text must have
    // at least one character, as the first is taken off when all are blank.
    out += "<text>";
    if (margin > 0) {
        (out += xml_hard_blank).append(margin - 1, ' ');
    } else if (text.find_first_not_of(' ') == text.npos) {
        out += xml_hard_blank;
        text.remove_prefix(1);
    }
    append_xml(out, text);
    out += "</text>";
}

static void put_link_end(std::string& out, const report_link& link) {
    for (const link_argument& argument : link.arguments) {
        if (argument.kind != link_argument::other_field) continue;
        const std::string name = xml_name(argument.word);
        out += '<' + name + '>' + xml_text(link.value) + "</" + name + '>';
    }
    out += "</" + xml_name(link.name) + '>';
}

static void put_run(std::string& out, int margin, std::string_view text, report_attr attributes,
                    const report_link* link) {
    // The margin gets a text element of its own ahead of the tags, so that no underline or link
    // reaches into it. The exchange keeps it from being written twice.
    if (margin > 0 && (attributes || link)) put_text_run(out, std::exchange(margin, 0), {});
    const int font = attributes & attr_font;
    open_attribute_tags(out, attributes);
    if (font) out += "<font" + std::to_string(font) + '>';
    if (link) out += '<' + xml_name(link->name) + '>';
    put_text_run(out, margin, text);
    // Closing goes in the reverse order of opening: link, font, attributes.
    if (link) put_link_end(out, *link);
    if (font) out += "</font" + std::to_string(font) + '>';
    close_attribute_tags(out, attributes);
}

void put_sf_xml_line(spool_ctx& report) {
    const int used = used_columns(report);
    report.max_width = std::max(report.max_width, used);
    close_xml_line(report);
    // A break is written only when a line follows it, so a report doesn't end in an empty page.
    // The section is closed first, because the stylesheet expects the page element directly under
    // the report.
    if (report.flags & sf_page_break_pending) {
        report.flags &= ~sf_page_break_pending;
        enter_page_section(report, 0);
        begin_xml_page(report);
        put_line(report, "<page/>");
    }
    enter_page_section(report, page_section_of_line(report));
    report.out_buf += "<line>";
    report.flags |= sf_line_open;
    // With no columns used the loop below does nothing, and the line would be empty and could
    // collapse.
    if (used == 0) report.out_buf += xml_hard_blank;
    // If columns 0 to 3 are bold and 4 to 9 plain, the runs are 0 to 4 and 4 to 10, ends excluded.
    // Links are compared by pointer, and only the first run carries the margin.
    for (int first = 0, end = 0; first < used; first = end) {
        const report_attr attributes = report.line_attr[first];
        const report_link* const link = report.line_link[first];
        while (end < used && report.line_attr[end] == attributes && report.line_link[end] == link) ++end;
        put_run(report.out_buf, first == 0 ? report.margin : 0,
                text_in(report.line.subspan(first, end - first)), attributes, link);
    }
}

// --- the end ---

static void end_basic_body(spool_ctx& report) {
    close_xml_line(report);
    enter_page_section(report, 0);
    // The break was counted but no line came after it, so that page is taken back before the head
    // gets its count.
    if (report.flags & sf_page_break_pending) {
        --report.page_no;
        --report.page_count;
    }
    if ((report.flags & sf_stale_stylesheet) && !(report.flags & sf_custom_stylesheet)) gen_basic_xsl(report);
}

void end_xml(spool_ctx& report) {
    if (report.flags & sf_full_xml)
        fin_sf_xml(report);
    else
        end_basic_body(report);
    end_xml_pages(report);
    put_line(report, "</report>");
    flush_sf(report);
    fin_sf_xml_head(report);
}
