// An XML report in the workstation's viewer. The viewer gets the first page, learns how many there are, and
// asks for the others. A report that is being written shows from its second page on.
#pragma once

#include <ctime>
#include <string_view>
#include <vector>

#include "lib/descriptor.h"
#include "spool/spool.h"
#include "spool/view/workstation_files.h"

struct xml_view {
    file_descriptor document;  // for reading
    workstation_files files;
    int pages_transfer = 0;
    std::vector<std::int64_t> page_offsets;  // where each page begins, and at the end where the last one ends
    int page_count = 0;
    int last_page_sent = 0;
    std::time_t view_time = 0;  // of the last update; 0 before the start
};

// Serves the viewer's request for pages, or its search. False: the user wants the report
// discarded.
bool send_xml_pages(xml_view& view, int reply, std::string_view text);
bool serve_xml_viewer(xml_view& view);  // all its requests, until the user closes it; false as above
void close_xml_transfers(const xml_view& view);

// For the report writer; they do nothing for a report that isn't viewed.
void begin_xml_page(spool_ctx& report);  // before the tag that parts it from the one before
void end_xml_pages(spool_ctx& report);   // before the document's last tag
void end_xml_view(
    spool_ctx& report);  // returns when the user closes the viewer; `sf_viewed` stays if he saw it
