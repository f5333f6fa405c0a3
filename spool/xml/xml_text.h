// Texts and names as they may stand in XML. Whatever goes through here leaves a document well-formed.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "spool/line_code.h"

// Appends the first character of a text that isn't empty; gives the number of bytes that it had.
std::size_t map_xml_char(std::string& out, std::string_view text);
void append_xml(std::string& out, std::string_view text);
std::string xml_text(std::string_view text);
// The way back, also for what web pages have: a text with its references to characters replaced.
std::string decode_references(std::string_view text);
std::string xsl_attribute(std::string_view text);  // where a stylesheet would evaluate what is in braces
std::string xml_comment(std::string_view text);

// A name for an element: '_' takes the place of what a name can't hold.
std::string xml_name(std::string_view text);
std::string url_path(std::string_view path);  // a file's path as part of an address

// "<u><b>" and the like for the attributes, and the tags that end them.
void open_attribute_tags(std::string& out, report_attr attributes);
void close_attribute_tags(std::string& out, report_attr attributes);

inline constexpr std::string_view xml_line_end = "\r\n", xml_hard_blank = "&#160;";

std::uint32_t sf_rgb15_to_rgb24(std::uint32_t colour);
