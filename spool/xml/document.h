// The document of an XML report, for the report writer: its head and end, and the lines of the basic style.
//
//   <report><report_info>...</report_info>
//     <page_header> lines </page_header> <detail> lines </detail>     or  <page_detail> lines </page_detail>
//     <page/> ...
//   </report>
//
// A line is <line>, then for each run of columns that look alike <text> inside the tags of its attributes
// and its link, then </line>. The body of the full style is in sections.h.
#pragma once

#include "spool/spool.h"

// What stands before the report: the file name of its stylesheet.
std::string xml_start(std::string_view stylesheet);
int begin_xml(spool_ctx& report, di_text title);
void put_sf_xml_line(spool_ctx& report);  // leaves its element open
void close_xml_line(spool_ctx& report);
void end_xml(spool_ctx& report);
