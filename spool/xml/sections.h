// The full style of XML reports. The program prints into sections with paths like /detail/order, which become
// nested elements, and each value becomes an element with its field's name. Where the values stand on the
// page is noted here on the way, and goes into the stylesheet at the end.
#pragma once

#include <map>

#include "spool/spool.h"

// Beside the attributes of a printed value.
inline constexpr report_attr xml_right = 0x800, xml_centred = 0x1000;
// Never changes, and so stands in the stylesheet only: but for elements that have it not or otherwise, and
// for texts that the section's first element didn't have.
inline constexpr report_attr xml_literal = 0x2000;

struct xml_colours {
    std::uint32_t foreground = 0, background = 0;  // 15-bit RGB, 0 for none
};

// The layout of a section is that of its lines in all of its elements. Their records may have the same line
// in different ways, when they leave out others or when a page ends among them. So a line has a field for
// each column where a value of that name was printed, and those that share an element's name have a `place`
// each.
struct xml_field {
    std::string fld_name, elem_name;
    bool is_repeated = false;  // an earlier line of the element has this field, too
    int place = 0;             // 0: the first one of the name, which is not told
    int column = 0;
    int fld_width = 0;  // of its longest value
    report_attr fld_flags = 0;
    xml_colours colours;
    const report_link* link = nullptr;
    int link_no = 0;  // of the element with the link's other value; 0 while there is none

    std::string literal;
    int literal_in = 0;       // the section's last element that had it; 0: this isn't a literal
    int had = 0, lacked = 0;  // elements
    bool has_other_texts = false;
    unsigned long literal_end = 0;  // elements from this tag on have it as a value; 0: none
};

struct xml_element_name {
    std::string fld_name;
    int other_places = 0;
};

// Where a field was printed in the element that is open; a line of 0 is none.
struct xml_field_lines {
    int first_line = 0, last_line = 0, last_column = 0;
    int repeats = 0;  // names given to fields that are repeated
    bool warned = false;
};

enum xml_section_flag {
    section_closed = 1,  // a block that the reader can open
    section_open = 2,    // or close
    section_inside_closed = 4,
};

struct xml_section {
    std::string path, class_name;
    std::vector<xml_section*> children;          // oldest first
    std::map<int, std::vector<xml_field>> rows;  // by line, each in the order of its columns
    int sect_flags = 0;
    int sect_line = 1;  // in the element that is open
    int sect_max_line = 1;
    int parent_line = 0;            // it comes behind this line of its parent,
    bool has_other_places = false;  // or behind others: elements there tell theirs
    enum { line_empty, line_entered, line_written } line_state = line_empty;
    bool page_break = false;  // came while it was open
    int element_count = 0;
    unsigned long last_tag = 0;  // of its elements
    xml_colours colours;

    int link_count = 0;
    std::map<std::string, xml_field_lines, std::less<>> field_lines;
    std::map<std::string, xml_element_name> element_names;

    bool takes_no_lines() const { return sect_flags & (section_closed | section_inside_closed); }
};

struct xml_sections {
    std::map<std::string, xml_section> by_path;
    xml_section* current = nullptr;  // declared or printed into last
    std::string open_path;           // the elements that are open in the file
    unsigned long next_tag = 0;
};

struct section_style {
    int flags = 0;
    xml_colours colours = {};
    std::string_view class_name = {};
};
// Makes the path the report's `section_path`. Gives the section's lines, or -1 when it is in a closed block.
int xml_set_section(spool_ctx& report, std::string_view path, const section_style& style = {});
// For a program that declares the section for each of its records: an open element of it ends here. Only the
// report's body /detail goes on.
void xml_begin_section(spool_ctx& report, std::string_view path, const section_style& style);
// Closes and opens elements until those of a declared path are open.
int xml_output_sect(spool_ctx& report, const std::string& path, bool page_break = false);

struct xml_value {
    std::string_view name, text;
    report_attr flags = 0;
    int column = 1;
    xml_colours colours = {};
    const report_link* link = nullptr;
};
// Into the section declared last. Also -1, after a message, when the field has another column in this line.
int print_sf_xml(spool_ctx& report, const xml_value& value);
int skip_sf_xml(spool_ctx& report, int lines, bool to_line);
int page_sf_xml(spool_ctx& report, bool soft);
void fin_sf_xml(spool_ctx& report);

std::string link_element(const xml_field& field);  // the name that its `link_no` gives
