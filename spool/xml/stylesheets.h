// The stylesheet beside every XML report, which makes HTML of it. A site may have stylesheets of its own in
// folders custom_xsl, or only style rules in custom_css, named after a form type or a report's title.
#pragma once

#include <string>
#include <string_view>

#include "spool/spool.h"

// Ends a user's copy of a stylesheet that others may have written. It tells xsltpage what the copy's owner no
// longer does: to limit what the stylesheet can read.
inline constexpr std::string_view others_work_mark = "\n<?others-work?>\n";

std::string stylesheet_path(const spool_ctx& report);

// 0 or -1. A stylesheet that can't be created is told to the user; one that can't be written is a loss of the
// report's.
int gen_basic_xsl(spool_ctx& report);
int xml_gen_xsl(spool_ctx& report);  // the full style's, unless the site has one

// Gives the report the site's stylesheet of that name, if there is one.
void find_custom_xsl(spool_ctx& report, std::string_view name);
