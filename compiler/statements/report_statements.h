// Reports of the program, as other statements refer to them.
#pragma once

#include <string_view>

#include "compiler/output/emission.h"

// The report of that name; one that is not defined yet is entered as referenced. Without a name, a new one.
code_link get_report(std::string_view name);
void undef_reps();  // reports every report that was referenced and never defined

// Whether a place lies outside the page, as far as literals in the definition tell.
bool exceeds_report(code_link report, std::uint32_t row, std::uint32_t column);

// Behind REPORT and their own word.
void do_report_finish();
void do_report_sect();
