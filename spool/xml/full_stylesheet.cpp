// The stylesheet of the full style: a template for each section, which puts every field at its column and
// the sections inside it behind their lines, some in blocks that a click opens and closes.
#include <algorithm>

#include "lib/site/paths.h"
#include "lib/text.h"
#include "spool/xml/sections.h"
#include "spool/xml/stylesheet_parts.h"
#include "spool/xml/stylesheets.h"
#include "spool/xml/xml_text.h"

// The icon shows what a click will do: a closed block has open.gif, an open one close.gif.
constexpr char open_icon[] = "open.gif", close_icon[] = "close.gif";

// A column is 1.2ex, reckoned in whole tenths: 3 columns are 36 tenths, written 3.6ex. That needs
// no rounding, and no locale can put a comma into it.
static std::string ex_units(int columns) {
    const long long tenths = columns * 12LL;
    return text_format("%lld.%lldex", tenths / 10, tenths % 10);
}

// A length of so many characters. Browsers take the last one that they know: `ch` is a column in each font,
// `ex` only in some.
static std::string length_rule(const std::string& name, int columns) {
    return name + ": " + ex_units(columns) + "; " + name + ": " + std::to_string(columns) + "ch";
}

std::string image_address(const std::string& file) {
    get_talven();
    std::string site = environment_text("ZORXMLWEB");
    if (site.empty()) site = "file://" + talvendir;
    // One slash at the end is taken off, as the next line brings its own.
    if (site.ends_with('/')) site.pop_back();
    return site + "/images/" + file;
}

// The script compares the display style of the element itself, so a block must carry none or block
// there from the start, as gen_xsl_children writes it. The address is escaped because the script
// stands inside an XML file.
std::string toggle_function() {
    const auto turn = [](const std::string& display, const char* icon) {
        return "    {row_id.style.display = \"" + display + "\"; image_id.src = \"" +
               xml_text(image_address(icon)) + "\" }\n";
    };
    return "  function ToggleView (row_id, image_id)\n   {\n   if (row_id.style.display == \"block\")\n" +
           turn("none", open_icon) + "   else\n" + turn("block", close_icon) + "   }\n";
}

// A background of 0 means none. Both callers ask for a foreground first, so a background alone has
// no effect.
static std::string colour_style(const xml_colours& colours) {
    const std::string style = "color:" + css_colour(colours.foreground);
    return colours.background ? style + ";background:" + css_colour(colours.background) : style;
}

namespace {

// The sections that come behind one line of their parent.
struct child_group {
    std::string paths;  // as a selection; empty for none
    // One icon opens and closes the whole group, so the group has a single state.
    bool starts_closed = false;
};

struct section_template {
    spool_ctx& report;
    const xml_section& section;
    std::string out = {};
    // Browsers give links a colour of their own, so that of the section is repeated on each link.
    // Empty leaves it to the browser or the site's rules.
    std::string link_colour = {};
    int blocks = 0;  // that can be closed, so far

    // Each block of a section needs a name of its own on the page.
    std::string block_id(char kind) const {
        // With tag 5 the first block is S5 and its icon I5, the second S5_1 and I5_1. The tag is
        // filled in when the stylesheet runs, and xml_output_sect gives no two elements the same
        // one.
        return kind + xsl_value_of("@tag") + (blocks > 0 ? '_' + std::to_string(blocks) : "");
    }
};

}  // namespace

// The elements of a section behind that line of its parent; empty for none. A site may use the stylesheet for
// other records, too, so those with several places are looked for everywhere.
static std::string elements_at(const xml_section& parent, const xml_section& section, int line) {
    // The step below the parent: /detail/lines inside /detail gives lines.
    const std::string name = section.path.substr(parent.path.size() + 1), all = "./" + name;
    if (!section.has_other_places) return line == section.parent_line ? all : "";
    const std::string number = std::to_string(line);
    std::string found = "key('behind', concat(@tag, ' " + number + "'))[self::" + name + ']';
    // An element at the usual line carries no mark of its place.
    if (line == section.parent_line) found += '|' + all + "[not(@behind)]";
    // Places beyond the last line have no line in the template to show them, so the last one takes
    // them all.
    if (line == parent.sect_max_line) found += '|' + all + "[@behind > " + number + ']';
    return found;
}

static child_group children_at(const xml_section& section, int line, bool drill_down) {
    child_group group;
    // The order of a selection doesn't change the output, which follows the document. It decides
    // only which child gives the group its first state: of those chosen, the one added last.
    for (auto at = section.children.rbegin(); at != section.children.rend(); ++at) {
        const xml_section& child = **at;
        const bool in_block = child.sect_flags & (section_closed | section_open);
        const std::string elements = in_block == drill_down ? elements_at(section, child, line) : "";
        if (elements.empty()) continue;
        if (group.paths.empty()) group.starts_closed = child.sect_flags & section_closed;
        group.paths += (group.paths.empty() ? "" : "|") + elements;
    }
    return group;
}

// Must run before anything else is written, because its result is whether the output is still
// empty. A class goes before the section's own colours, and these before the usual ones of the
// page header.
static bool open_block(section_template& to) {
    const xml_section& section = to.section;
    if (!section.class_name.empty()) {
        to.out += " <div class=\"" + xsl_attribute(section.class_name) + "\">\n";
    } else if (section.colours.foreground) {
        to.link_colour = css_colour(section.colours.foreground);
        to.out += " <div style=\"" + colour_style(section.colours) + "\">\n";
    } else if (section.path == "/page_header") {
        to.link_colour = xsl_attribute(header_foreground());
        const bool site_has_one = !environment_text("ZORXMLHEADERBG").empty();
        to.out += " <div style=\"color:" + to.link_colour +
                  "; background-color:" + (site_has_one ? " " : "") + xsl_attribute(header_background()) +
                  ";" + length_rule("width", to.report.width) + "\">\n";
    }
    return !to.out.empty();
}

// The condition leaves the icon out in records that have nothing behind this line. It stands in
// STRONG, which the print rules of the page hide, so paper shows none.
static void gen_xsl_toggle(section_template& to, const child_group& group) {
    to.out += " <xsl:if test=\"" + group.paths + "\">\n <div style=\"left: 0; position: absolute\">\n";
    to.out += "  <strong><img src=\"" +
              xsl_attribute(image_address(group.starts_closed ? open_icon : close_icon)) + "\">\n";
    to.out += "   <xsl:attribute name=\"id\">" + to.block_id('I') + "</xsl:attribute>\n";
    // The names are given without quotes, since browsers offer elements with an id as variables of
    // that name.
    to.out += "   <xsl:attribute name=\"onclick\">ToggleView(" + to.block_id('S') + ',' + to.block_id('I') +
              ")</xsl:attribute>\n";
    to.out += "  </img></strong>\n </div>\n </xsl:if>\n";
}

static void gen_xsl_children(section_template& to, const child_group& group, bool drill_down) {
    if (group.paths.empty()) return;
    if (drill_down) {
        to.out += std::string(" <div style=\"DISPLAY: ") + (group.starts_closed ? "none" : "block") + "\">";
        to.out += "<xsl:attribute name=\"id\">" + to.block_id('S') + "</xsl:attribute>\n";
        // Counted only after the id is written: the icon of this line was named with the same
        // number, and the next block needs another.
        ++to.blocks;
    }
    to.out += " <xsl:apply-templates select=\"" + group.paths + "\"/>\n";
    if (drill_down) to.out += " </div>\n";
}

// A name used at several places is told apart by its place: the second has [@place=1], and the
// first must then exclude those that carry one.
static std::string path_of_value(const xml_section& section, const xml_field& field) {
    const std::string path = "./" + field.elem_name;
    if (field.place > 0) return path + "[@place=" + std::to_string(field.place) + ']';
    return section.element_names.at(field.elem_name).other_places > 0 ? path + "[not(@place)]" : path;
}

// A processor drops text of blanks alone from a stylesheet, but not hard blanks. They are put in
// after the escaping, which would else spoil their reference.
static std::string literal_text(std::string_view text) {
    std::string literal;
    for (const char c : xml_text(text)) literal += c == ' ' ? xml_hard_blank : std::string_view(&c, 1);
    return literal;
}

static std::string field_value(const section_template& to, const xml_field& field) {
    const std::string own = path_of_value(to.section, field);
    if (field.literal_in != 0) {
        const std::string literal = literal_text(field.literal);
        if (!field.has_other_texts) return literal;
        // From the record with this tag on, the literal is no longer assumed. With an end of 9,
        // records up to tag 8 show it unless they have an element of their own; later ones show
        // only what their element holds.
        const std::string end =
            field.literal_end > 0 ? " and @tag &lt; " + std::to_string(field.literal_end) : "";
        return "<xsl:if test=\"not(" + own + ")" + end + "\">" + literal + "</xsl:if>" + xsl_value_of(own);
    }
    if (!field.link) return xsl_value_of(own);
    const std::string style = to.link_colour.empty() ? "" : " style=\"color:" + to.link_colour + '"';
    return "<a href=\"#" + field.elem_name + '"' + style + '>' +
           link_address(*field.link, own, link_element(field)) + xsl_value_of(own) + "</a>";
}

static void gen_xsl_field(section_template& to, const xml_field& field, int column) {
    // Columns count from 1, so column 11 with a width of 3 reaches 13. This takes in columns
    // gained by moving aside for an icon.
    to.report.max_width = std::max(to.report.max_width, column + field.fld_width - 1);
    to.out += " <div style=\"" + length_rule("left", column - 1) + "; position: absolute; white-space: pre";
    // Without a width there would be nothing to align within.
    if (field.fld_flags & xml_right) to.out += "; text-align:right; " + length_rule("width", field.fld_width);
    if (field.colours.foreground) to.out += ';' + colour_style(field.colours);
    to.out += "\">";
    // Not around the place: that would be reckoned in letters of their size, and no line be drawn under it.
    open_attribute_tags(to.out, field.fld_flags);
    to.out += field_value(to, field);
    close_attribute_tags(to.out, field.fld_flags);
    to.out += "</div>\n";
}

// An icon takes the first columns. What stands there moves on, and what would then be covered, too.
static void gen_xsl_fields(section_template& to, const std::vector<xml_field>& row, bool beside_icon) {
    constexpr int icon_columns = 2;
    int first_free = beside_icon ? icon_columns + 1 : 1;
    for (const xml_field& field : row) {
        // No field moves more than two columns. Beside an icon, one in column 1 with a width of 3
        // goes to 3 and makes 7 the first free column; the next, in column 5, goes to 7. One in
        // column 20 stays, and so do those behind it. The row must be sorted by column for this.
        const int column = std::clamp(first_free, field.column, field.column + icon_columns);
        gen_xsl_field(to, field, column);
        if (column > field.column) first_free = column + field.fld_width + 1;
    }
}

// The icon goes before the fields, as they need to know of it, and before its block, which raises
// the number that both names use.
static void gen_xsl_line(section_template& to, int line) {
    const child_group block = children_at(to.section, line, true);
    if (!block.paths.empty()) gen_xsl_toggle(to, block);
    if (const auto row = to.section.rows.find(line); row != to.section.rows.end()) {
        gen_xsl_fields(to, row->second, !block.paths.empty());
        to.out += " <br/>\n";
    }
    gen_xsl_children(to, children_at(to.section, line, false), false);
    gen_xsl_children(to, block, true);
}

static std::string gen_xsl_section(spool_ctx& report, const xml_section& section) {
    section_template to{report, section};
    const bool has_block = open_block(to);
    for (int line = 0; line <= section.sect_max_line; ++line) gen_xsl_line(to, line);
    if (has_block) to.out += " </div>\n";
    const std::string match = "/report" + section.path;
    return xml_comment("Section: " + match) + '\n' + xsl_template(match, to.out);
}

int xml_gen_xsl(spool_ctx& report) {
    // The site's own stylesheet isn't written over.
    if (report.flags & sf_custom_stylesheet) return 0;
    const char* const rule = " <CENTER><HR/></CENTER>\n";
    std::string out = stylesheet_start(gen_xml_style(report) +
                                       " <!-- Script to open/close drill down blocks -->\n <script>\n" +
                                       toggle_function() + " </script>\n");
    // elements_at asks for the key only for such sections.
    const auto has_key = [](const auto& entry) { return entry.second.has_other_places; };
    if (std::ranges::any_of(report.sections->by_path, has_key))
        out += "<xsl:key name=\"behind\" match=\"*[@behind]\" use=\"concat(../@tag, ' ', @behind)\"/>\n";
    // These patterns have equal priority by default, and a processor that goes on after such a
    // conflict takes the last that matches. So this one must stand before the others, or it would
    // hide the sections.
    out += "<!-- Suppress all undefined sections -->\n" + xsl_template("/report/*", "");
    out += "<!-- Process a page break -->\n" + xsl_template("/report/page", rule);
    out += "<!-- Process a soft (auto generated) page break -->\n" + xsl_template("/report/soft_page", rule);
    out += "<!-- Process a soft line break (skip to) -->\n" + xsl_template("/report/br", " <br/>\n");
    for (const auto& [path, section] : report.sections->by_path) out += gen_xsl_section(report, section);
    return write_stylesheet(report, out + "</xsl:stylesheet>\n");
}
