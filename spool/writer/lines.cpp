// Lines and pages of a report, each in the form that its destination takes.
#include <algorithm>

#include "lib/ascii.h"
#include "lib/character_columns.h"
#include "lib/number_columns.h"
#include "lib/program_hooks.h"
#include "lib/site/settings.h"
#include "lib/text.h"
#include "spool/writer/output.h"
#include "spool/writer/report_screen.h"
#include "spool/xml/document.h"
#include "spool/xml/sections.h"

// When set, a user who won't go on at a full window is taken to tidy_up; otherwise his answer
// changes nothing and the window is cleared.
bool sf_allow_backout;

// --- the current line ---

static int page_lines(const spool_ctx& report) {
    // make_lines allots two cells more than the width for each line: at width 132, 8040 cells are
    // 60 lines. The width mustn't change while the buffer is in use.
    return static_cast<int>(report.page_line.size()) / (report.width + 2);
}

static void use_line(spool_ctx& report, int line) {
    const std::size_t columns = report.width + 2, first = (line - 1) * columns;
    report.line = std::span(report.page_line).subspan(first, columns);
    report.line_attr = std::span(report.page_attr).subspan(first, columns);
    report.line_link = std::span(report.page_link).subspan(first, columns);
}

bool select_page_line(spool_ctx& report) {
    report.line_no = std::max(report.line_no, 1);
    const bool is_on_page = report.line_no <= page_lines(report);
    if (is_on_page) use_line(report, report.line_no);
    return is_on_page;
}

// A trailing blank counts if its attributes aren't the default ones, since it may then be visible.
int used_columns(const spool_ctx& report) {
    int used = report.width;
    while (used > 0 && report.line[used - 1] == U' ' && report.line_attr[used - 1] == report.def_attr) --used;
    return used;
}

int columns_in_sight(const spool_ctx& report) {
    return report.screen ? std::min(report.width, report.screen->width() - 1)
                         : report.width;  // its last stays free
}

std::span<column_letter> put_value(spool_ctx& report, int first, int room, std::string_view text,
                                   bool is_number) {
    // A number's field ends where the user can still see it. In a window of 80 columns and a
    // report as wide, a number at column 75 gets 4 columns at most, a text 5.
    const int end = is_number ? columns_in_sight(report) : report.width;
    if (first >= end) return {};
    const auto columns = report.line.subspan(first, std::min(room, end - first));
    (is_number ? put_number : put_letters)(columns, text);
    return columns;
}

// After every line, and several times as fast as filling it letter by letter.
static void make_blank(std::span<column_letter> line) {
    static const std::u32string blanks(256, U' ');
    while (!line.empty()) {
        const std::size_t count = std::min(line.size(), blanks.size());
        std::copy_n(blanks.begin(), count, line.begin());
        line = line.subspan(count);
    }
}

void reset_sf(spool_ctx& report) {
    make_blank(report.line);
    std::ranges::fill(report.line_attr, report.def_attr);
    if (report.is_xml()) std::ranges::fill(report.line_link, nullptr);
    report.flags &= ~(sf_page_fresh | sf_line_pending);
}

// --- spool files and printers ---

static bool is_coded(const spool_ctx& report) {
    return !report.is_xml() && !report.screen && !(report.flags & sf_to_file);
}

void change_attr(spool_ctx& report, report_attr attributes) {
    if (!is_coded(report)) return;
    const int font = attributes & attr_font;
    // The font goes before the attributes, because a reader may take a font code as dropping them,
    // as the decoding loop in lines_test.cpp does.
    if (font != (report.cur_attr & attr_font))
        report.out_buf += {code_font, static_cast<char>(code_font_base + font)};
    report.out_buf += {code_attributes, static_cast<char>(coded_attributes(attributes))};
    report.cur_attr = attributes;
}

// A line end or form feed inside a printed text counts as one.
static void put_breaks(spool_ctx& report, char which, int count) {
    for (; count > 0; --count) {
        report.out_buf += which;
        sf_line_done(report);
    }
}

static void put_byte_run(spool_ctx& report, std::uint8_t byte, int count) {
    if (byte == '\n' || byte == '\f') return put_breaks(report, static_cast<char>(byte), count);
    std::string& out = report.out_buf;
    // What would be read as a code can't stand for itself even among box characters.
    if ((report.cur_attr & attr_line_drawing) && byte > code_level && byte < code_repeat) {
        out.append(count, static_cast<char>(byte));
        return;
    }
    // 130 equal signs become 0xFF '=' and 0x83 '=', that is 127 and 3 of them. A byte from
    // code_repeat up needs a count even when it stands alone, or it would be read as one; a
    // control byte gets code_literal in front.
    for (; count > 0; count -= longest_run) {
        const int times = std::min(count, longest_run);
        if (times > 1 || byte >= code_repeat) out += static_cast<char>(code_repeat + times);
        if (byte < ' ') out += code_literal;
        out += static_cast<char>(byte);
    }
}

static void put_run(spool_ctx& report, column_letter letter, int count) {
    if (letter <= 0xFF) return put_byte_run(report, static_cast<std::uint8_t>(letter), count);
    std::string bytes;
    append_letter(bytes, letter);
    // A count repeats a single byte, so a letter of several bytes is written out each time.
    for (; count > 0; --count)
        for (const char byte : bytes) put_byte_run(report, static_cast<std::uint8_t>(byte), 1);
}

static void put_coded_line(spool_ctx& report) {
    const int used = used_columns(report);
    column_letter run = U' ';
    // The margin opens the first run and so merges with leading blanks: a margin of 2 and the text
    // " a" give 0x83, a blank and "a". Without a margin, a first letter that isn't blank ends a
    // run of length 0, which writes nothing.
    int count = report.margin;
    for (int column = 0; column < used; ++column, ++count) {
        const report_attr attributes = report.line_attr[column];
        if (report.line[column] == run && attributes == report.cur_attr) continue;
        if (count == 1 && run >= U' ' && run <= U'~')  // most runs
            report.out_buf += static_cast<char>(run);
        else
            put_run(report, run, count);
        if (attributes != report.cur_attr) change_attr(report, attributes);
        run = report.line[column];
        count = 0;
    }
    put_run(report, run, count);
    // Leaves the default font and no other attributes, and cur_attr tells the next line so.
    if (report.cur_attr != report.def_attr) change_attr(report, report.def_attr & attr_font);
}

// --- plain files and windows ---

static void put_plain_line(spool_ctx& report) {
    report.out_buf.append(report.margin, ' ');
    for (const column_letter letter : report.line.first(used_columns(report)))
        if (letter >= U' ' && letter <= U'~')
            report.out_buf += static_cast<char>(letter);
        else if (letter < U' ' && letter != U'\n' && letter != U'\r' && letter != U'\f')
            report.out_buf += plain_character(static_cast<std::uint8_t>(letter));
        else
            append_letter(report.out_buf, letter);
}

static void turn_window(report_screen& screen) {
    screen.raise();
    if (!screen.user_goes_on() && sf_allow_backout) tidy_up(0);
    screen.clear();
}

// The last row is for the OK button.
static void put_window_line(spool_ctx& report) {
    report_screen& screen = *report.screen;
    std::string text = text_in(report.line.first(columns_in_sight(report)));
    reset_sf(report);  // a user who backs out doesn't want to see it at the program's end either
    screen.raise();
    // Rows count from 0: of 24 rows, 0 to 22 take lines, and at row 23 the user is asked.
    if (screen.row() >= screen.height() - 1) turn_window(screen);
    for (char& c : text)
        if (is_below_blank(c)) c = c == box_old_horizontal ? '+' : plain_character(c);
    screen.put(strip_trail(text));
}

// --- all ---

static bool is_wide(column_letter letter) {
    // The value is made of the letter's UTF-8 bytes. Two of them reach only to U+07FF, below the
    // letters of two columns, so the decoding can be skipped.
    if (letter <= 0xFFFF) return false;  // of two bytes at most
    std::string bytes;
    append_letter(bytes, letter);
    return columns_of_letter(first_utf8_letter(bytes).code) == 2;
}

// A letter of two columns may have lost one of them to a value that was printed later.
static void blank_half_letters(std::span<column_letter> line) {
    for (std::size_t column = 0; column < line.size(); ++column) {
        // The second column of a wide letter holds no_bytes. If one half has been overwritten, the
        // other becomes a blank and the rest of the line keeps its columns. An intact pair is
        // stepped over, or its second half would be taken for a stray one.
        const bool has_room = column + 1 < line.size() && line[column + 1] == no_bytes;
        if (line[column] == no_bytes || (!has_room && is_wide(line[column])))
            line[column] = U' ';
        else if (has_room && is_wide(line[column]))
            ++column;
    }
}

// Writes the current line without ending it, which is left to skip_sf, and blanks the buffer for
// the next.
int put_sf(spool_ctx& report) {
    if ((report.flags & sf_full_xml) || !report.is_open()) return -1;
    if (_multi_byte_data == 'M') blank_half_letters(report.line);
    if (report.is_xml())
        put_sf_xml_line(report);
    else if (report.screen)
        put_window_line(report);
    else if (report.flags & sf_to_file)
        put_plain_line(report);
    else
        put_coded_line(report);
    reset_sf(report);
    return sf_status(report);
}

static void end_line(spool_ctx& report) {
    // Held at the last row, where put_window_line finds the window full.
    if (report_screen* const screen = report.screen.get())
        return screen->go_to_row(std::min(screen->row() + 1, screen->height() - 1));
    if (!report.is_xml()) {
        report.out_buf += '\n';
    } else {
        // A line that isn't open yet is put first, even when empty, so that there is one to close.
        if (!(report.flags & sf_line_open)) put_sf(report);
        close_xml_line(report);
    }
    sf_line_done(report);
}

int skip_sf(spool_ctx& report, int lines) {
    if (!report.is_open()) return -1;
    if (report.flags & sf_full_xml) return skip_sf_xml(report, lines, false);
    for (; lines > 0; --lines) {
        end_line(report);
        report.max_line = std::max(report.max_line, report.line_no++);
    }
    report.flags &= ~sf_page_fresh;
    return sf_status(report);
}

void write_buffered_page(spool_ctx& report) {
    if (!(report.flags & sf_full_page)) return;
    int last = page_lines(report);
    for (; last > 0; --last) {
        use_line(report, last);
        if (used_columns(report) > 0) break;
    }
    // skip_sf moves line_no on, and put_sf blanks each line for the next page. The report must be
    // open: on a closed one skip_sf returns without moving, and the loop wouldn't end.
    for (report.line_no = 1; report.line_no <= last;) {
        use_line(report, report.line_no);
        put_sf(report);
        skip_sf(report, 1);
    }
    report.line_no = 1;
    use_line(report, 1);
}

int page_sf(spool_ctx& report, bool soft) {
    if (!report.is_open()) return -1;
    // On a page where nothing has been printed, a call only uses up the flag, so a program may
    // begin with page_sf without getting an empty first page. A second call in a row does end the
    // page.
    if (report.flags & sf_page_fresh) {
        report.flags &= ~sf_page_fresh;
        report.page_no = std::max(report.page_no, 1);  // the program can have begun a new count
        return 0;
    }
    write_buffered_page(report);
    report.line_no = 1;
    ++report.page_no;
    ++report.page_count;
    if (report.screen) {
        turn_window(*report.screen);
    } else if (report.flags & sf_full_xml) {
        page_sf_xml(report, soft);
    } else if (report.is_xml()) {
        close_xml_line(report);
        if (report.flags & sf_page_break_pending) end_line(report);  // an empty page has one empty line
        report.flags |= sf_page_break_pending;
    } else {
        report.out_buf += '\f';
    }
    report.flags |= sf_page_fresh;
    return sf_page_done(report);
}
