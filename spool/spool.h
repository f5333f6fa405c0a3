// The report writer. It takes a report line by line and makes of it a text spool file, an XML document with
// its stylesheet, a file of plain text, a print job, or the contents of a window.
//
//   spool_ctx report;  report.width = 80;  spool(report, "Title");
//   for each line: put_letters(report.line, text);  put_sf(report);  skip_sf(report, 1);
//   between pages: page_sf(report);
//   fin_sf(report);
//
// Calls give 0, or -1 with `errno` set. Once something was lost, every later write and `fin_sf` fail too, and
// the file's head goes on saying that the report is not finished.
#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "display/display.h"
#include "lib/letters.h"
#include "spool/drill_links.h"
#include "spool/line_code.h"

class report_screen;
struct print_pc;
struct xml_sections;
struct xml_view;

enum spool_flag : std::uint32_t {
    // The caller's, before `spool`.
    sf_plain_text = 0x1,      // never XML; `spool` sets it for every report that is text
    sf_spool_only = 0x2,      // never shown on the workstation by itself
    sf_short_number = 0x100,  // a numbered file gets four digits, as the mail program's have
    sf_full_xml = 0x80,       // sections and named elements in place of lines (spool/xml/sections.h)
    sf_full_page = 0x200,     // a page is held until it ends, and filled in any order
    sf_view_only = 0x400,     // only to be looked at
    sf_to_file = 0x800,       // plain text without a head, to `path`
    sf_to_printer = 0x1000,
    sf_by_pages = 0x10000,  // a file with a name of the caller's is written as a numbered one is

    // The caller's, while the report runs.
    sf_keep_sections = 0x20,  // declaring a section closes no elements; until the line ends
    sf_line_pending = 0x4000,
    sf_no_page_check = 0x8000,  // a page header or footer is being printed
    sf_in_header = 0x100000,

    // The writer's.
    sf_stale_stylesheet = 0x4,
    sf_viewed = 0x8,
    sf_line_open = 0x10,
    sf_page_break_pending = 0x40,
    sf_page_fresh = 0x2000,  // nothing stands on the page yet
    sf_custom_stylesheet = 0x80000,
    sf_detail_open = 0x200000,
    sf_header_open = 0x400000,
    sf_page_detail_open = sf_detail_open | sf_header_open,
};

// Where in a file's head the last figures go, from its start.
struct head_places {
    std::size_t status = 0, page_count = 0, real_length = 0, real_width = 0;
};

struct spool_ctx {
    // What the caller may set before `spool`; sizes left at 0 get their defaults.
    std::uint32_t flags = 0;
    std::string path;  // empty: `spool` makes a numbered file
    std::string printer, form_type;
    int margin = 0, width = 0;
    int depth = 0;                               // lines of a page that the body may take
    int length = 0;                              // of a page
    report_attr def_attr = 0;                    // a font number
    std::uint32_t fg_colour = 0, bg_colour = 0;  // 15-bit RGB, 0 for none
    float pitch = 0, point = 0;                  // kept for the caller

    // The current line, `width` + 2 columns.
    std::span<column_letter> line;
    std::span<report_attr> line_attr;
    std::span<report_link*> line_link;
    std::int32_t page_no = 0, line_no = 0;  // from 1
    int next_column = 1;                    // kept for the caller: where his next text goes

    // The rest is the writer's.
    std::string title;
    std::list<report_link> links;  // newest first
    std::int32_t page_count = 0, max_line = 0, max_width = 0;
    report_attr cur_attr = 0;

    std::string full_path;  // stays good when the program changes its directory
    head_places head;
    int fd = -1;
    bool set_aside = false;  // the program writes another report meanwhile
    bool numbered = false;   // the file is one of the report directory
    int write_error = 0;     // the `errno` of the first write that failed
    print_pc* print_ctx = nullptr;
    di_window* window = nullptr;  // what `sf_window` was
    std::shared_ptr<report_screen> screen;
    std::string out_buf;

    std::vector<column_letter> page_line;  // one line, or with sf_full_page `length` of them
    std::vector<report_attr> page_attr;
    std::vector<report_link*> page_link;

    std::string section_path;  // full style: declared last
    std::shared_ptr<xml_sections> sections;
    std::shared_ptr<xml_view> view;

    spool_ctx() = default;
    spool_ctx(const spool_ctx&) = delete;
    spool_ctx& operator=(const spool_ctx&) = delete;
    ~spool_ctx();

    bool is_open() const { return fd >= 0 || print_ctx || screen; }
    bool is_xml() const { return !(flags & sf_plain_text); }
};

extern di_window* sf_window;       // set before `spool`: the report goes into this window
extern bool sf_allow_backout;      // a user who cancels at a full window ends the program
extern std::string sf_spool_file;  // the numbered file made last
extern spool_ctx* sf_printer_owner;

// Opens the output and writes its head. For a report that is open, takes it up again.
int spool(spool_ctx& report, di_text title);
// Writes what is held back, as another report comes before the next `spool`.
int set_aside_sf(spool_ctx& report);
int flush_sf(spool_ctx& report);
// Numbered files are written a page at a time. This writes what all of them hold back, for another program
// to read; it is called by itself before every fork.
void flush_reports();

inline constexpr int widest_value = 255;  // so many columns one takes at most

int columns_in_sight(const spool_ctx& report);  // of the line: a window can be narrower
// Puts a value into the current line, as far as that goes, and gives its columns. A number shows as question
// marks where line or window ends before it does.
std::span<column_letter> put_value(spool_ctx& report, int first, int room, std::string_view text,
                                   bool is_number);

int put_sf(spool_ctx& report);  // writes the current line without its end, and clears it
void reset_sf(spool_ctx& report);
int skip_sf(spool_ctx& report, int lines);          // ends the line
int page_sf(spool_ctx& report, bool soft = false);  // soft: because the page is full
bool select_page_line(spool_ctx& report);           // sf_full_page: `line_no`, unless the page ends before it
// Completes and closes the output. `path` stays, unless the file was printed and removed.
int fin_sf(spool_ctx& report);

// Where numbered files go: REPORTDIR, or "reports" in the data directory, or that itself. Ends with '/'.
std::string report_directory();

// Whether the user may print directly to the destination in `path`. Nothing here asks.
bool allowed_printer(const spool_ctx& report);

// What becomes of reports without sf_plain_text, by ZORXMLREPORTS; 0: they are text too.
enum xml_mode { xml_spooled = 1, xml_shown = 2 };
extern int sf_xml_format;
int sf_xml_reports();
