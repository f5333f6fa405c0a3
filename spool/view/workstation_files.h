// An XML report and its stylesheet as files on the user's workstation, to be viewed or printed there.
#pragma once

#include <string>

#include "spool/xml_pages.h"

// The numbers of the transfers; 0 for one that isn't open.
struct workstation_files {
    int xml_transfer = 0, xsl_transfer = 0;
    std::string stylesheet_name;  // that the workstation has given it
};

// Null, or the text of what went wrong. The viewer may be started at once, to wait for its pages.
const char* open_workstation_files(workstation_files& files, bool start_viewer = false);

// These end the transfer's data; false when the file can't be read or the client has gone.
bool send_range(int transfer, int file, file_range range);
bool send_document(const workstation_files& files, int file, std::int64_t length);  // naming that stylesheet
// A running report's stylesheet is sent again in small steps.
bool send_stylesheet(const workstation_files& files, const std::string& path, bool again = false);

int print_xml_on_workstation(const std::string& report, const std::string& queue, int first_page,
                             int last_page, int copies, int opened);  // as in print_xml
