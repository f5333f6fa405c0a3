// Print jobs: a printer of lib/printers is chosen, report lines are sent to it in the language that its entry
// of lib/printcap describes, and the job goes to a spooler, a device or the terminal's own printer.
//
//     print_set, print_fmt for every line, print_end
//
// One job is current. Every failure has been shown to the user when a call gives -1. A job that could not be
// written is abandoned: whatever is asked of it afterwards gives -1, and so does its print_end.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "lib/descriptor.h"
#include "spool/line_code.h"

using cap_string = std::optional<std::string>;

// An entry of lib/printers.
struct printer_entry {
    std::string type;            // its entry in lib/printcap
    std::string form;            // a file that is sent before every page
    cap_string sysname;          // the spooler's queue; empty when `lpr` needs no name
    std::string dev;             // or a device; "slave" and "zorclient" stand for the terminal's printer
    std::string lock;            // a file that exists while the device is in use
    cap_string lpr, list, kill;  // the spooler's commands, see `spooler_arguments`
    std::string xmlspool;        // the host that prints its XML reports
    std::int16_t security = 0, def_length = 0;
    std::int16_t no_ff = 0;  // no form feed ends the job
    std::int16_t leave = 0;  // the spooler reads the print file later, and removes it
    std::int16_t no_format = 0, no_form_type = 0, sheet_feed = 0, zorclient = 0;
};

// An entry of lib/printcap.
struct printer_description {
    struct on_off {
        cap_string on, off;
    };
    cap_string is1, rs1;  // at the start and the end of a job
    cap_string form;      // sets depth and width of the page
    cap_string ff, lf, sgr, sgr0;
    std::string acs;  // pairs of a line-drawing letter and the printer's character
    on_off und, bold, dim, italic, altchar, sub, super;
    std::array<cap_string, 16> font;
    cap_string pitch, point;
    cap_string home;  // behind a forms file
    std::int16_t sheet_feed = 0;
    bool no_fonts = true;
};

// How far the codes of the report have been read: a line may come in pieces.
struct print_line_state {
    line_decoder decoder;
    report_attr attributes = 0;
    std::uint8_t level = 0;
};

struct print_pc {
    printer_entry printer;
    printer_description cap;
    std::array<char, 128> line_drawing{};  // the printer's character for each line-drawing letter

    bool running = false;    // between print_set and print_end or print_abort
    bool abandoned = false;  // by print_abort
    std::string path;        // the print file or the device; empty for the terminal's printer
    file_descriptor output;
    file_descriptor forms;
    file_descriptor lock;  // of the device, see device_lock.h
    bool owns_file = false;
    std::string buffer;
    std::size_t buffer_size = 0;

    print_line_state line;
    report_attr attributes = 0;  // what the printer has been told
    int line_count = 0;          // on this page
    int depth = 0;               // below 0: the report has no form feeds, a page is so many lines
    int pages_to_skip = 0;
    int pages_to_print = 0;  // 0: all
    bool range_done = false;
    int caller_value = -1;
};

// --- Printers ---

enum prt_place { prt_ordinary = 0, prt_terminal = 1, prt_workstation = 2 };

// Of the printer that was read last.
extern int prt_is_slave;  // a `prt_place`
extern std::string prt_sysname, prt_list, prt_kill;

// Read an entry of lib/printers or lib/printcap into the current context: 0 or -1.
int printers(std::string_view name);
int printcap(std::string_view name);

// The words of a spooler's command, with $0, $1 and $2 replaced by the values, where there are so many, and
// $$ by $. A value never makes further words.
std::vector<std::string> spooler_arguments(std::string_view command, const std::vector<std::string>& values);

// --- Jobs ---

struct print_options {
    int depth = 0;  // 0: the printer's own; see `print_pc`
    int width = 0;
    int buffer_size = 0;  // 0: the usual one
    int pages_to_skip = 0, pages_to_print = 0;
    std::string_view form_type = {};   // the stationery that must be in the printer
    std::string_view printcap = {};    // instead of the printer's `type`
    std::string_view forms_file = {};  // instead of the printer's `form`
    int caller_value = -1;
};

// Start a job and make it current: 0 or -1. No printer's name means the terminal's printer.
int print_set_ex(std::string_view printer, const print_options& options);
int print_set(std::string_view printer, int depth, int width, int pages_to_skip = 0, int pages_to_print = 0,
              std::string_view form_type = {});

// Ends the current job and hands it to the spooler: 0 or -1. With `only_copy` the print file of a job that
// the spooler did not take is kept, and the user is told its name.
int print_end(int copies, bool only_copy = false);
int print_abort(bool show_write_error);  // always -1
// Whether the current job goes to a spooler. A device and the terminal's printer need a job for each copy.
bool spooler_makes_copies();

// Prints an XML report; 0 for pages and copies means all pages, once. 0 or -1. `opened` is the report, open
// in programs that this one starts, too, where others could give its name to another one.
int print_xml(const std::string& report, std::string_view printer, std::string_view form_type, int first_page,
              int last_page, int copies, int opened = -1);

// --- Output to the current job ---

constexpr int print_range_done = -2;  // the last page that the job asks for has been printed

// Prints a line in the code of spool files, with its line end or form feed; bold and underline that the
// printer lacks are overprinted only when the line comes whole. An empty text flushes. 0, -1 or
// `print_range_done`.
int print_fmt(std::string_view line);

// Tells the printer an attribute word of reports; gives those of bold and underline that it can't show.
report_attr print_set_attr(report_attr attributes);
int print_out_char(char character, int count);  // a count below 1 flushes
int print_out_str(std::string_view text, int times);
int print_out_lf();  // 0, -1 or `print_range_done`
int print_out_ff();
int print_form_file();

// --- Several jobs at a time ---

print_pc* print_get_pc();             // null when none is current
print_pc* print_save_pc();            // moves the current job into a context of its own, which is current
int print_set_pc(print_pc* context);  // makes a saved job current: 0 or -1
void print_free_pc(print_pc* context);
