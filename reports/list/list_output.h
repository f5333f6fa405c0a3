// The lines of a list and its pages, as text or as a web page. A line of columns is built with the put_ calls
// and written with `outline`.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "reports/list/list_columns.h"

// The record that values, headings and summaries are taken from.
extern const std::uint8_t* shown_record;

// Writes a text over a line of `column_letter`s, as far as the line goes.
void overwrite(std::u32string& line, int position, std::string_view text,
               std::size_t most_columns = std::string_view::npos);

void start_output();

// A number that has outgrown its column, as a large total may, takes the blanks before it.
std::string number_text(const list_column& column, double number);

void putval(const list_column& column);  // its value in `shown_record`
void put_group_sum(const list_column& column, double sum);
void put_bar_behind(const list_column& column);
void put_sum(const list_column& column, std::string_view text);  // in a block of totals or subtotals

enum class line_place { anywhere, on_this_page };
void outline(line_place place = line_place::anywhere);

// Lines without columns. The alignment is that of a web page's cell.
void out_label_line(const std::u32string& text);
void out_summary_line(const std::string& title, const std::string& number, const char* align);

void ask_new_page();     // before the next line
void turn_full_page();   // now, if it is full
void fill_in_heading();  // the values of title or label lines
