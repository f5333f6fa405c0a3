// What the head of each web page says that programs write.
#pragma once

#include <string>

std::string html_character_set();  // the tag that names the encoding of the site's data
