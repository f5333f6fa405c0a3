// Reads a report in PCL, text with escape sequences for fonts, moves and the page, and carries it out on
// PostScript pages. Sequences that it doesn't know are passed over.
//
//   ESC & l 1 o 8 D     the family "&l", then parameters: a number and a letter, the last one a capital
#pragma once

#include "lib/letters.h"
#include "reports/convert/postscript_pages.h"

class pcl_reader {
  public:
    explicit pcl_reader(postscript_pages& target) : pages(target) {}
    void take(unsigned char byte);  // texts are in the code of the site's data
    void finish();

  private:
    struct parameter {
        double digits = 0, divisor = 1;
        int sign = 0;  // 0: none was given
        bool has_digits = false, has_point = false;
        double value() const { return (sign < 0 ? -digits : digits) / divisor; }
    };

    void take_text(unsigned char byte);
    void take_escape(unsigned char byte);
    void take_number(unsigned char byte);
    void end_parameter(unsigned char letter);
    void pitch_command(double value);
    void page_command(int letter, double value);
    void move_command(int letter, double value, bool relative);
    void font_command(int letter, double value);

    postscript_pages& pages;
    enum { in_text, in_escape, in_number } state = in_text;
    unsigned char family = 0, group = 0;
    parameter number;
    utf8_reader letters;
};
