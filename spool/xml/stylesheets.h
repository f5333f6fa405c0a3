// The stylesheet beside every XML report, which makes HTML of it. A site may have stylesheets of its own in
// folders custom_xsl, or only style rules in custom_css, named after a form type or a report's title.
#pragma once

#include <string>
#include <string_view>

#include "lib/descriptor.h"
#include "spool/spool.h"

std::string stylesheet_path(const spool_ctx& report);

// 0 or -1. A stylesheet that can't be created is told to the user; one that can't be written is a loss of the
// report's.
int gen_basic_xsl(spool_ctx& report);
int xml_gen_xsl(spool_ctx& report);  // the full style's, unless the site has one

// Gives the report the site's stylesheet of that name, if there is one.
void find_custom_xsl(spool_ctx& report, std::string_view name);

// The site's own, of which a report has a copy: the one in the installation or in KVX with the same text.
// Empty for all others: also what lies in the user's own folder can have come there from somebody else.
std::string trusted_stylesheet(const std::string& path);
// For another machine, which would do whatever it says: without what could harm there, unless it is trusted.
// Whoever may read the open report must be allowed to read it, too, when one is given: its page shows texts
// of the stylesheet.
file_descriptor open_harmless_stylesheet(const std::string& path, int report = -1);
