// The stylesheet of the basic style, which only varies with the report's links, and the pieces that the full
// style's has too.
#include "spool/xml/stylesheet_parts.h"
#include "spool/xml/stylesheets.h"
#include "spool/xml/xml_text.h"

// Neither argument is escaped here. The body has to be finished markup, with its own line end if
// the closing tag is to begin a line.
std::string xsl_template(std::string_view match, std::string_view body) {
    return "<xsl:template match=\"" + std::string(match) + "\">\n" + std::string(body) + "</xsl:template>\n";
}

std::string xsl_value_of(std::string_view path) {
    return "<xsl:value-of select=\"" + std::string(path) + "\"/>";
}

// Leaves the stylesheet element open: the caller adds its templates and the closing tag.
std::string stylesheet_start(const std::string& head) {
    return R"(<?xml version="1.0"?>
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
<xsl:output method="html"/>
)" + xsl_template("/", head + R"( <body topmargin="0" leftmargin="0" alink="blue" vlink="blue">
  <xsl:apply-templates/>
 </body>
)");
}

// The words of an address have no way to hold a quote, which would begin another one. %22 is one to whoever
// reads the address.
static std::string word_value_of(std::string_view path) {
    // The added %22 makes sure that there is one to cut at, because substring-before gives nothing
    // when its mark is missing. So a"b%22c loses its quote, becomes ab%22c%22 and ends as ab.
    return xsl_value_of("substring-before(concat(translate(" + std::string(path) +
                        ", '&quot;', ''), '%22'), '%22')");
}

// An empty `other_value` means that each such argument is read from the element named after its
// word, which is where `put_link_end` puts it.
std::string link_address(const report_link& link, std::string_view own_value, std::string_view other_value) {
    std::string out =
        "<xsl:attribute name=\"href\">talven:\"" + xsl_value_of("/report/report_info/data_dir") + '"';
    for (const link_argument& argument : link.arguments) {
        out += " \"";
        if (argument.kind == link_argument::literal)
            out += xml_text(argument.word);
        else if (argument.kind == link_argument::own_value)
            out += word_value_of(own_value);
        else
            out += word_value_of(other_value.empty() ? xml_name(argument.word) : other_value);
        out += '"';
    }
    // Words that the link lacks are sent as empty ones, so that the later places of the address
    // are still there.
    for (std::size_t n = link.arguments.size(); n < report_link::most_arguments; ++n) out += " \"\"";
    return out + "</xsl:attribute>\n";
}

static std::string link_template(const report_link& link) {
    // Selects the text child alone. The argument values that stand beside it in the link's element
    // would otherwise appear on the page.
    const std::string name = xml_name(link.name), text = "<xsl:apply-templates select=\"text\"/>";
    // The address has to come before the content, since XSLT takes no attribute once an element
    // has children. It replaces the plain href written in the tag.
    return xsl_template(name, "\t<a href=\"#" + name + "\">" + link_address(link, "text") + "\t\t" +
                                  (link.as_span ? "<span>" + text + "</span>" : text) + "\n\t</a>\n");
}

int gen_basic_xsl(spool_ctx& report) {
    const std::string inner = "<xsl:apply-templates/>";
    std::string out = stylesheet_start(gen_basic_xml_style(report));
    // Has to stay ahead of the other /report/ templates. Patterns with a path have equal priority
    // in XSLT, and a processor that accepts such a conflict takes the last match.
    out += xsl_template("/report/*", " <!-- Suppress all undefined sections -->\n");
    out += xsl_template("/report/page_header", " <h1><pre>" + inner + "</pre></h1>\n");
    out += xsl_template("/report/detail", " <pre>" + inner + "</pre>\n");
    out += xsl_template("/report/page_detail", " <pre>" + inner + "</pre>\n");
    out += xsl_template("/report/page", " <center><hr/></center>\n");
    out += xsl_template("line", ' ' + inner + '\n');
    for (const std::string element : {"i", "sub", "sup", "u", "b"})
        out += xsl_template(element, "\t<" + element + '>' + inner + "</" + element + ">\n");
    out += xsl_template("text", '\t' + inner + '\n');
    // Only links known by now get a template. For later ones `end_basic_body` writes the
    // stylesheet again if it is marked stale.
    for (const report_link& link : report.links) out += link_template(link);
    return write_stylesheet(report, out + "</xsl:stylesheet>\n");
}
