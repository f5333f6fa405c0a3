// As much of HTML as report pages use: a stream of tags and texts, and where a tag's style puts its text.
// Nothing is an error; a tag that is never closed ends the input.
#pragma once

#include <istream>
#include <optional>
#include <string>

enum class html_name {
    none,
    // Text behind these is not the report's, unless a rule of their own places it.
    comment,
    doctype,
    body,
    div,
    head,
    html,
    p,
    style,
    table,
    td,
    title,
    tr,
    // Text behind these stands in the body by itself.
    br,
    a,
    pre,
    b,
    u,
    i,
    center,
    hr,
    sup,  // or sub
    other,
};

// In columns and lines, each of which is 1.2 of the style's units.
struct html_place {
    int left = 0, width = 0;
    std::optional<int> top;
    bool aligned_left = false;
    bool hidden = false;
};

struct html_token {
    enum { start_tag, end_tag, text } kind = start_tag;
    html_name name = html_name::none;
    html_place place = {};      // of a start tag
    std::string contents = {};  // of a text, in the code of the site's data
};

std::optional<html_token> read_html(std::istream& input);  // none at the end
