/*
 * Builds the META tag from the data mode: utf-8 for 'M', nothing for 'D', else iso-8859-1.
 */
#include "lib/html_head.h"

#include "lib/site/settings.h"
#include "lib/text.h"

std::string html_character_set() {
    if (_multi_byte_data == 'D') return "";  // it may be any of several
    return text_format("<META HTTP-EQUIV=\"Content-Type\" CONTENT=\"text/html; charset=%s\">",
                       _multi_byte_data == 'M' ? "utf-8" : "iso-8859-1");
}
