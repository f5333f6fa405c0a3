// The site's printers, lib/printers, and what kinds of printers understand, lib/printcap.
#include <algorithm>

#include "lib/letter_case.h"
#include "lib/program_hooks.h"
#include "lib/site/capability_file.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"
#include "spool/printing/internal.h"

// read_printer replaces all four together once an entry has passed its checks, so a refused
// printer leaves the values of the one before. print_xml may set prt_is_slave alone.
int prt_is_slave = prt_ordinary;
std::string prt_sysname, prt_list, prt_kill;

// The match is exact: "Slave" does not count. A caller that has the user's own spelling lowers it
// first, as print_xml does.
bool is_terminal_printer(std::string_view name) {
    return name == "slave" || name == "zorclient";
}

static int parse_printer(const std::string& name, printer_entry& printer) {
    // Where a field has two or three spellings, they share its address, so the code after the
    // parsing need not know which one the entry used.
    const cap_item items[] = {
        {"type", &printer.type, cap_text},
        {"form", &printer.form, cap_text},
        {"sysname", &printer.sysname, cap_text},
        {"dev", &printer.dev, cap_text},
        {"device", &printer.dev, cap_text},
        {"lock", &printer.lock, cap_text},
        {"lpr", &printer.lpr, cap_text},
        {"list", &printer.list, cap_text},
        {"kill", &printer.kill, cap_text},
        {"security", &printer.security, cap_number},
        {"no_ff", &printer.no_ff, cap_flag},
        {"no-ff", &printer.no_ff, cap_flag},
        {"no_format", &printer.no_format, cap_flag},
        {"no-format", &printer.no_format, cap_flag},
        {"no_form_type", &printer.no_form_type, cap_flag},
        {"no-form-type", &printer.no_form_type, cap_flag},
        {"leave", &printer.leave, cap_flag},
        {"def_length", &printer.def_length, cap_number},
        {"def-length", &printer.def_length, cap_number},
        {"sheet_feed", &printer.sheet_feed, cap_flag},
        {"sheet-feed", &printer.sheet_feed, cap_flag},
        {"xmlspool", &printer.xmlspool, cap_text},
        {"xml-spool", &printer.xmlspool, cap_text},
        {"xml_spool", &printer.xmlspool, cap_text},
        {"zorclient", &printer.zorclient, cap_flag},
    };
    return parse_cap(name, "lib/printers", items, "PRINTERS");
}

static prt_place place_of(const printer_entry& printer) {
    // The device is looked at first: an entry with dev=slave and the zorclient flag is still
    // prt_terminal. Failing that, the flag or a queue such as //host/q makes it prt_workstation,
    // while a plain queue such as q stays prt_ordinary.
    if (is_terminal_printer(printer.dev)) return prt_terminal;
    const std::string queue = printer.sysname.value_or("");
    const bool is_shared_name = queue.starts_with("//") || queue.starts_with("\\\\");
    return printer.zorclient || is_shared_name ? prt_workstation : prt_ordinary;
}

int read_printer(std::string_view given_name, printer_entry& printer) {
    const std::string name = lower_case(given_name);
    if (parse_printer(name, printer) != 0) return -1;
    // A level above highest_level is lowered to it, so that a user at highest_level can still
    // print. With highest_level at 9, security#12 becomes 9, and a user of level 5 is told that
    // level 9 is required.
    printer.security = std::min<std::int16_t>(printer.security, highest_level);
    if (security < printer.security) {
        format_message2("Sorry, level %d security required for printer '%s'", printer.security, name.c_str());
        return -1;
    }
    // An entry with its own spooler command may do without a queue; the missing name becomes an
    // empty one, because run_spooler dereferences sysname. This has to come before the usual
    // spooler is filled in below: after that each entry would have an lpr, and the complaint about
    // a missing device could not be reached.
    if (printer.lpr && !printer.sysname) {
        printer.sysname = "";
    } else if (!printer.zorclient && printer.xmlspool.empty() && printer.dev.empty() &&
               printer.sysname.value_or("").empty()) {
        format_message2("PRINTERS: no device or system name for '%s'", name.c_str());
        return -1;
    }
    if (!printer.lpr) {
        printer.lpr = default_spooler;
        printer.leave = 0;  // it takes a copy
    }
    // Commands that the entry gives itself are kept. Filling in the missing ones also makes the
    // dereferences below valid.
    if (!printer.list) printer.list = "lpstat -p$0 -o$0";
    if (!printer.kill) printer.kill = "cancel $0";

    // No check is left that could refuse the entry, so the globals describe one printer as a whole
    // and not a mixture of two.
    prt_is_slave = place_of(printer);
    prt_sysname = printer.sysname.value_or("");
    prt_list = *printer.list;
    prt_kill = *printer.kill;
    return 0;
}

int printers(std::string_view name) {
    return read_printer(name, current_or_built_in().printer);
}

int printcap(std::string_view name) {
    // One name for each of the 16 elements of cap.font; the loop below uses the same index for
    // both.
    static constexpr const char* font_names[] = {"font0",  "font1",  "font2",  "font3", "font4",  "font5",
                                                 "font6",  "font7",  "font8",  "font9", "font10", "font11",
                                                 "font12", "font13", "font14", "font15"};
    printer_description& cap = current_or_built_in().cap;
    std::vector<cap_item> items = {
        {"is1", &cap.is1, cap_text},
        {"rs1", &cap.rs1, cap_text},
        {"form", &cap.form, cap_text},
        {"ff", &cap.ff, cap_text},
        {"lf", &cap.lf, cap_text},
        {"nl", &cap.lf, cap_text},
        {"sgr", &cap.sgr, cap_text},
        {"sgr0", &cap.sgr0, cap_text},
        {"acs", &cap.acs, cap_text},
        {"und", &cap.und.on, cap_text},
        {"und0", &cap.und.off, cap_text},
        {"bold", &cap.bold.on, cap_text},
        {"bold0", &cap.bold.off, cap_text},
        {"dim", &cap.dim.on, cap_text},
        {"dim0", &cap.dim.off, cap_text},
        {"italic", &cap.italic.on, cap_text},
        {"italic0", &cap.italic.off, cap_text},
        {"sub", &cap.sub.on, cap_text},
        {"sub0", &cap.sub.off, cap_text},
        {"super", &cap.super.on, cap_text},
        {"super0", &cap.super.off, cap_text},
        {"altchar", &cap.altchar.on, cap_text},
        {"altchar0", &cap.altchar.off, cap_text},
        {"pitch", &cap.pitch, cap_text},
        {"point", &cap.point, cap_text},
        {"home", &cap.home, cap_text},
        {"sheet_feed", &cap.sheet_feed, cap_flag},
        {"sheet-feed", &cap.sheet_feed, cap_flag},
    };
    for (std::size_t font = 0; font < cap.font.size(); ++font)
        items.push_back({font_names[font], &cap.font[font], cap_text});
    if (parse_cap(name, "lib/printcap", items, "PRINTCAP") != 0) return -1;
    // Counts the absent fonts among the first 15 and compares with 15. With font0 and font2
    // defined 13 are absent, so no_fonts becomes false. font15 lies outside the counted range: an
    // entry that defines it alone leaves no_fonts true.
    cap.no_fonts = std::count(cap.font.begin(), cap.font.end() - 1, std::nullopt) == std::ssize(cap.font) - 1;
    return 0;
}
