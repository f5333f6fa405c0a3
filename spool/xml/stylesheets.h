// The stylesheet beside every XML report, which makes HTML of it. A site may have stylesheets of its own in
// folders custom_xsl, or only style rules in custom_css, named after a form type or a report's title.
#pragma once

#include <string>
#include <string_view>

#include "lib/descriptor.h"
#include "spool/spool.h"

// Stands in a user's stylesheet that holds what others may have written. It tells what the owner no longer
// does: that the stylesheet must be kept from reading his files, and its pages from running scripts.
inline constexpr std::string_view others_work_mark = "\n<?others-work?>\n";

std::string stylesheet_path(const spool_ctx& report);

// 0 or -1. A stylesheet that can't be created is told to the user; one that can't be written is a loss of the
// report's.
int gen_basic_xsl(spool_ctx& report);
int xml_gen_xsl(spool_ctx& report);  // the full style's, unless the site has one

// Gives the report the site's stylesheet of that name, if there is one.
void find_custom_xsl(spool_ctx& report, std::string_view name);

// Where the same text stands as the user himself or the site has written it: that path, or one of the site's
// of which a colleague's report has a copy. Empty when others may have written it.
std::string trusted_stylesheet(const std::string& path);
// For another machine, which would do whatever it says: without what could harm there, unless it is trusted.
file_descriptor open_harmless_stylesheet(const std::string& path);
