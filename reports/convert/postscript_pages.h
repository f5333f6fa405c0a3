// Pages of text as a PostScript program, written to a stream by one who thinks like a line printer: a
// position, a font, margins and line feeds. Measures are points from the lower left corner.
//
// Nothing but characters is written at once. Other changes leave a request, and the requests become
// PostScript before the next character, so that only the last of many moves or fonts appears.
#pragma once

#include <cstdio>

inline constexpr double points_per_inch = 72;

struct postscript_font {
    int typeface = 0;           // 4 Helvetica, 5 Times, any other Courier
    int weight = 0, style = 0;  // bold and italic unless 0
    double size = 12;
    double pitch = 10;  // columns in an inch, of Courier
    bool operator==(const postscript_font&) const = default;
};

class postscript_pages {
  public:
    // The form, a piece of PostScript, is drawn on every page; below 0 there is none.
    postscript_pages(std::FILE* stream, int form_file);
    void finish();

    double line_height = standard_line;      // points
    double top_margin = 0, left_margin = 0;  // lines and columns
    double column_width() const { return points_per_inch / current_font.pitch; }

    void print(unsigned code);  // of a letter, in Unicode
    void carriage_return();
    void line_feed();  // with a carriage return
    void form_feed();
    // From the margin, or from where the next character would stand; rightwards and downwards.
    void move_across(double points, bool relative);
    void move_down(double points, bool relative);

    const postscript_font& font() const { return current_font; }
    void set_font(const postscript_font& font);  // also when it is the same
    void set_underline(bool on);
    void set_paper(double short_side, double long_side);
    void set_page_height(double points);
    void set_portrait(bool upright);  // also resets line height and margins

  private:
    static constexpr double standard_line = 12;
    enum request : unsigned {  // met in this order
        draw_underline = 0x01,
        end_page = 0x02,
        select_font = 0x04,
        set_up_page = 0x08,
        draw_form = 0x10,
        move_to_position = 0x20,
        start_underline = 0x40,
    };

    void end_string();
    void meet_requests();
    void meet(request wanted);
    void write_underline();
    void write_font();
    void write_page_setup();
    void write_form();
    void write_position();
    void find_position();
    void find_corner();
    void change_size(double new_width, double new_height);
    double margin_x() const { return corner_x + left_margin * column_width(); }
    double margin_y() const { return corner_y - top_margin * line_height; }

    std::FILE* out;
    int form;
    unsigned requests = select_font | set_up_page | draw_form | move_to_position;
    postscript_font current_font;
    double width = 594, height = 840;  // as the page is read
    bool portrait = true, was_portrait = true;
    double turned_height = 0;           // with which this page was turned; 0: it wasn't
    double corner_x = 0, corner_y = 0;  // of what can be printed on, at the top left
    double x = 0, y = 0;
    bool at_top_left = true;  // wherever the margins will put that: `x` and `y` don't count
    bool in_setup = true, in_string = false, underlining = false, ended = false;
};
