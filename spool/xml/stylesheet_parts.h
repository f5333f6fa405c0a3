// What the stylesheets of both styles are put together from.
#pragma once

#include <string>
#include <string_view>

#include "spool/spool.h"

std::string gen_basic_xml_style(const spool_ctx& report);
std::string gen_xml_style(const spool_ctx& report);
// The style block with the site's rules of that name; empty when it has none.
std::string sf_insert_css(const spool_ctx& report, std::string_view name);

// The only script of pages: it opens and closes a block. shared_page.xsl puts it into others' pages, too.
std::string toggle_function();
std::string image_address(const std::string& file);  // of the installation's, for browsers

std::string css_colour(std::uint32_t colour);  // of 15-bit RGB
std::string header_foreground();               // the site's, not yet escaped
std::string header_background();

// From the start to the end of the template for the whole page, which begins with `head`.
std::string stylesheet_start(const std::string& head);
std::string xsl_template(std::string_view match, std::string_view body);
std::string xsl_value_of(std::string_view path);

// The attribute with a link's address. Other values come from `other_value`, or else from their fields'
// names.
std::string link_address(const report_link& link, std::string_view own_value,
                         std::string_view other_value = {});

int write_stylesheet(spool_ctx& report, const std::string& text);
