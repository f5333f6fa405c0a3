// What the section menu changes in a report enquiry: its command groups and its page options. Each call gives
// the new text of a source that `init_parse` has just read, and needs no terminal.
#pragma once

#include <string>
#include <string_view>

#include "painter/report/model/model.h"

namespace painter::report {

// In the order of a report.
enum class group_kind { other = -1, report_header, header, before, detail, after, footer, report_footer };
group_kind cmdgrp_id(std::string_view heading);

bool has_heading(std::string_view heading);
// The source with an empty group under this heading, at its place among the others.
std::string add_cmdgrp(std::string_view source, std::string_view heading);

struct group_removal {
    std::string rest;
    bool was_empty = false;  // it had nothing but its heading
};
group_removal remove_cmdgrp(std::string_view source, int section);

// Rewrites, adds or removes the statements of the options that differ from `options`.
std::string rewrite_options(std::string_view source, const page_options& wanted);

}  // namespace painter::report
