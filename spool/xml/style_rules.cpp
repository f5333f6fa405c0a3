// The style rules in a report's stylesheet: sizes and colours, for paper and for the screen.
#include "lib/site/paths.h"
#include "lib/text.h"
#include "spool/xml/stylesheet_parts.h"
#include "spool/xml/xml_text.h"

constexpr const char *usual_size = "10pt", *wide_height = "1.8em", *usual_height = "1.2em";
constexpr const char* page_rules = "   CENTER {page-break-before: always}\n   HR {display: none}\n";

static std::string setting(const char* name, const char* otherwise) {
    const std::string value = environment_text(name);
    return value.empty() ? otherwise : value;
}

std::string header_foreground() {
    return setting("ZORXMLHEADERFG", "white");
}
std::string header_background() {
    return setting("ZORXMLHEADERBG", "#003399");
}
// Up to 80 columns get 10pt and 81 get 6.7pt, unless the environment sets a size, which then holds
// for both. It is escaped here, so callers insert it as it is.
static std::string print_size(const spool_ctx& report) {
    return xml_text(setting("ZORXMLPRINTSIZE", report.width <= 80 ? usual_size : "6.7pt"));
}
// 60 lines fill a sheet.
static const char* print_height(const spool_ctx& report) {
    // The heights are relative to the type: 1.2 times 10pt gives lines of 12pt, and 1.8 times
    // 6.7pt gives 12.06pt. So wide and narrow reports get about the same number of lines on a
    // sheet.
    return report.width <= 80 ? usual_height : wide_height;
}
static std::string display_size() {
    return xml_text(setting("ZORXMLDISPLAYSIZE", usual_size));
}

std::string css_colour(std::uint32_t colour) {
    // The leading zeros matter: 0x001F must become #0000ff, not #ff.
    return text_format("#%06x", sf_rgb15_to_rgb24(colour));
}

// Of a report that has a foreground colour.
static std::string own_colours(const spool_ctx& report) {
    const std::string colour = "color: " + css_colour(report.fg_colour);
    return report.bg_colour ? colour + "; background: " + css_colour(report.bg_colour) : colour;
}

static std::string site_colours() {
    const std::string front = environment_text("ZORXMLDETAILFG"), back = environment_text("ZORXMLDETAILBG");
    // Each colour brings a semicolon in front, so that the text can be appended to a rule that
    // font_rule has left open. It is empty when the site sets neither.
    return xml_text((front.empty() ? "" : "; color: " + front) +
                    (back.empty() ? "" : "; background: " + back));
}

// Without its end.
static std::string font_rule(const std::string& element, const std::string& size, const char* line_height) {
    const std::string indent(element.size() + 5, ' ');
    return "   " + element + " {font-family: \"Courier New\";\n" + indent + "font-size: " + size +
           "; font-weight: 400;\n" + indent + "line-height: " + line_height + "; white-space: nowrap";
}

static std::string body_rule(const spool_ctx& report, const std::string& size, const char* line_height,
                             const std::string& more = {}) {
    // `more` stands behind the report's colours, and of two settings of one property CSS takes the
    // later. It must begin with a semicolon, since nothing before it ends with one.
    const std::string colours = report.fg_colour ? ";\n         " + own_colours(report) : "";
    return font_rule("BODY", size, line_height) + colours + more + "}\n";
}

// Its colours cover all columns, also those beyond the window, and nothing of the row below.
static std::string header_rule(const std::string& size, const char* line_height, const std::string& colours) {
    return "   H1 PRE {margin-bottom: -0.8em}\n" + font_rule("H1", size, line_height) + ";\n" + colours +
           "; min-width: max-content; text-decoration: none}\n";
}

static std::string custom_rules(const spool_ctx& report, std::string_view of_style) {
    // The first name with a usable file wins: the form type, then the title, then the style's
    // general name. A block is not empty even around a file without rules, so such a file also
    // replaces the built-in ones.
    for (const std::string_view name :
         {std::string_view(report.form_type), std::string_view(report.title), of_style})
        if (std::string block = sf_insert_css(report, name); !block.empty()) return block;
    return {};
}

std::string gen_basic_xml_style(const spool_ctx& report) {
    std::string out = custom_rules(report, "basic-xml");
    if (!out.empty()) return out;
    // Without a foreground the report counts as uncoloured, and its background is ignored, too.
    const bool coloured = report.fg_colour != 0;
    out = std::string(" <style>\n  @media print {\n") + page_rules;
    out += body_rule(report, print_size(report), print_height(report));
    out += header_rule(print_size(report), print_height(report),
                       "       " + (coloured ? own_colours(report) : "color: black; background: white"));
    out +=
        "   A {color: black; text-decoration: none}\n   SPAN {color: black; text-decoration: none}\n   }\n";

    const std::string header = coloured ? css_colour(report.fg_colour) : xml_text(header_foreground());
    out += "  @media screen {\n";
    out += body_rule(report, display_size(), usual_height, coloured ? "" : site_colours());
    out += header_rule(
        display_size(), usual_height,
        coloured ? "      " + own_colours(report)
                 : "       color:" + header + "; background-color: " + xml_text(header_background()));
    out += "   H1 A {color:white; font-weight:bold}\n   H1 A:Visited {color:white; font-weight:bold}\n";
    return out + "   SPAN {color: " + header + "; text-decoration: none}\n   }\n </style>\n";
}

std::string gen_xml_style(const spool_ctx& report) {
    std::string out = custom_rules(report, "full-xml");
    if (!out.empty()) return out;
    out =
        " <style>\n  SUB, SUP {position: relative; top: 0.3em; vertical-align: baseline}\n"
        "  SUP {top: -0.4em}\n  @media print {\n";
    // 6.7pt is 0.67 of 10pt, so pictures shrink with the text of a wide report. Other sizes from
    // the environment get the same factor.
    if (print_size(report) != usual_size) out += "   IMG {zoom: 0.67}\n";
    out += std::string("   STRONG {display: none}\n") + page_rules;
    out += body_rule(report, print_size(report), print_height(report));
    out += "   A {color: black; text-decoration: none}\n  }\n  @media screen {\n";
    // Unlike in the basic style, the site's colours are added for a coloured report as well, and
    // as they come last, they win on the screen.
    return out + body_rule(report, display_size(), usual_height, site_colours()) + "  }\n </style>\n";
}
