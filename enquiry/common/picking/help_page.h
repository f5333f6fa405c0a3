// Pages a program's help file in a window over the whole screen.
#pragma once

#include <string>

// Waits for OK after each page; the cancel key stops. False when the file can't be read.
bool show_help_page(const std::string& path, int page_lines);
