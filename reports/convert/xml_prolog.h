// What an XML file says before its first element.
#pragma once

#include <string>
#include <string_view>

struct xml_prolog {
    // False for a text whose document type names other files: these would be read with the rights of whoever
    // converts the report, and shown in it. Also for what can't be judged, such as a code that is no ASCII.
    bool stands_alone = false;
    std::string stylesheet;  // the address that the document names; may be relative
};

// `text` is the file's start, or all of it.
xml_prolog read_xml_prolog(std::string_view text);
