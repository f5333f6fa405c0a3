// zorxmlprint xml-file printer [-c copies] [-f first-page] [-t last-page] [-OPEN descriptor]
//
// Prints an XML report on a printer for text: its stylesheet makes HTML of it (xsltpage), that becomes lines
// with marks (pagetext), and those a print job. Status 0 means that the printer has the report, which the
// caller may then remove. A program that has the report open hands that on.
#include <fcntl.h>
#include <strings.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <sstream>
#include <utility>

#include "display/process/child_process.h"
#include "display/process/notifications.h"
#include "lib/file_contents.h"
#include "lib/file_rights.h"
#include "lib/held_file.h"
#include "lib/program_hooks.h"
#include "lib/rightful_names.h"
#include "lib/site/paths.h"
#include "lib/site/settings.h"
#include "lib/site/user_registration.h"
#include "lib/standard_files.h"
#include "lib/terminal_text.h"
#include "lib/text.h"
#include "reports/convert/text_page.h"
#include "spool/printing/printing.h"
#include "spool/xml/report_head.h"
#include "spool/xml_pages.h"

namespace {

struct print_order {
    std::string report, printer;
    int copies = 1, first_page = 0, last_page = 0;
    int opened = -1;  // others may give the report's name to another one meanwhile
};

}  // namespace

static bool read_arguments(int argc, char** argv, print_order& order) {
    if (argc < 3 || !*argv[1] || !*argv[2]) return false;
    order = {argv[1], argv[2]};
    for (int at = 1; at + 1 < argc; ++at) {
        const std::string_view option = argv[at];
        if (option == "-c") order.copies = std::max(leading_number(argv[++at]), 1);
        if (option == "-f") order.first_page = std::max(leading_number(argv[++at]), 0);
        if (option == "-t") order.last_page = std::max(leading_number(argv[++at]), 0);
        if (option == "-OPEN") order.opened = leading_number(argv[++at]);
    }
    return true;
}

namespace {

// Others may write beside the report, and could put a link to the user's own files in the place of a page
// that is to be printed. So only the extract lies there, where the stylesheet finds what it refers to; and
// not even that in a folder which is closed to the user.
struct work_files {
    std::string extract, html, text;

    bool make_names(const std::string& report) {
        const std::string folder = directory_of(report) + '.';
        const std::string beside = access(folder.c_str(), W_OK) == 0 ? folder : "";
        return get_tmp_name_ext(html, "", ".html", false) == 0 &&
               get_tmp_name_ext(text, "", ".txt", false) == 0 &&
               get_tmp_name_ext(extract, beside, ".xml", false) == 0;
    }
    ~work_files() {
        for (const std::string& file : {extract, html, text}) unlink(file.c_str());
    }
};

}  // namespace

// A report of only the pages asked for.
static file_descriptor write_page_extract(const print_order& order, const std::string& path) {
    const std::optional<xml_pages> pages = scan_xml_pages(order.opened);
    if (!pages || !pages->report_begin) return {};
    const int first = std::max(order.first_page, 1);
    const int last = order.last_page ? std::min(order.last_page, pages->count()) : pages->count();
    if (first > last) return {};

    file_descriptor extract(path, O_RDWR | O_CREAT | O_EXCL, 0600);
    const auto copy = [&](std::int64_t from, std::int64_t to) {
        return read_blocks(order.opened, from, to - from,
                           [&](std::string_view block) { return write_all(extract.get(), block); });
    };
    const file_range chosen = pages->range(first, last);
    const bool to_the_end = last == pages->count();
    const bool written = extract && copy(0, first > 1 ? *pages->report_begin : chosen.begin) &&
                         copy(chosen.begin, to_the_end ? pages->file_length : chosen.end) &&
                         (to_the_end || write_all(extract.get(), "</report>"));
    return written ? std::move(extract) : file_descriptor();
}

// Tells whoever looks into the failure whether the report was finished at all.
static void show_print_status(int report) {
    std::istringstream lines(file_contents(system_name(report)).value_or(""));
    for (std::string line; std::getline(lines, line);) {
        if (!strcasestr(line.c_str(), "<printed>")) continue;
        std::printf("Print status: %s%s\n", terminal_text(line).c_str(), lines.eof() ? "" : "\n");
        return;
    }
}

static bool make_html(const print_order& order, const std::string& name, int pages, const std::string& html) {
    std::string base = order.report;
    remove_ext(base);
    const file_descriptor for_child(dup(pages)), shown_to(dup(order.opened));
    const int status =
        do_converter({talvenbin + "xsltpage", "-Q", "-IN", name, "-XSL", base + ".xsl", "-OUT", html, "-OPEN",
                      std::to_string(for_child.get()), "-FOR", std::to_string(shown_to.get())});
    if (status == 0) return true;
    std::printf("xsltpage exit(%d)\n", shell_status(status));
    show_print_status(order.opened);
    do_childw({talvenbin + "printfault"});
    return false;
}

namespace {

// Sends the text that pagetext makes to the current print job, as the lines of a text report.
class marked_text_printer {
  public:
    void print_line(std::string_view line, bool has_end) {
        if (has_end && line.ends_with('\r')) line.remove_suffix(1);
        const bool ends_page = line.ends_with(page_break_mark);
        if (ends_page) line.remove_suffix(page_break_mark.size());
        std::string coded = std::exchange(page_end, ends_page ? "\f" : "");
        while (!line.empty()) line.remove_prefix(take_next(line, coded));
        if (has_end && !ends_page) coded += '\n';
        if (!coded.empty()) print_fmt(coded);
    }
    void finish() const {
        if (!page_end.empty() || !print_get_pc()->printer.no_ff) print_out_ff();
    }

  private:
    // Gives the number of bytes that it has used.
    std::size_t take_next(std::string_view text, std::string& coded) {
        for (const page_mark& mark : page_marks) {
            if (!text.starts_with(mark.on) && !text.starts_with(mark.off)) continue;
            attributes &= ~mark.attribute;
            if (text.starts_with(mark.on)) attributes |= mark.attribute;
            coded += {code_attributes, static_cast<char>(coded_attributes(attributes))};
            return mark.on.size();
        }
        const bool ends_page = text.starts_with(page_break_mark);
        coded += ends_page ? "\f" : coded_text(text.substr(0, 1));
        return ends_page ? page_break_mark.size() : 1;
    }

    report_attr attributes = 0;
    std::string page_end;  // held back: a further page may never come, and the paper's form with it
};

}  // namespace

// None of it reaches the HTML.
static xml_report_head head_of(int report) {
    std::string start;
    read_blocks(report, 0, xml_report_head::longest, [&start](std::string_view block) {
        start += block;
        return true;
    });
    xml_report_head head;
    std::istringstream lines(std::move(start));
    for (std::string line; std::getline(lines, line) && head.take_line(line, 0);) {
    }
    return head;
}

static bool print_text(const std::string& path, const print_order& order) {
    const xml_report_head head = head_of(order.opened);
    const narrower_mask mask(
        mode_of_copy(system_name(order.opened), get_tmp_dir() + '/'));  // where the spooler's file lies
    for (int copy = 1;; ++copy) {
        std::ifstream text(path);
        if (!text) return false;
        if (print_set(order.printer, head.length, head.width) != 0) {
            std::puts("Error: print_set");
            return false;
        }
        if (head.font != 0)
            print_fmt(std::string{code_font, static_cast<char>(code_font_base + head.font), code_attributes,
                                  static_cast<char>(coded_attributes(0))});
        marked_text_printer printer;
        for (std::string line; std::getline(text, line);) printer.print_line(line, !text.eof());
        if (text.bad()) return print_abort(false) == 0;
        printer.finish();
        const bool is_last = copy == order.copies || spooler_makes_copies();
        if (print_end(order.copies) != 0) {  // also when the job could not be written
            std::puts("Error: print_end");
            return false;
        }
        if (is_last) return true;
    }
}

static bool print_report(print_order& order) {
    const file_descriptor report(order.opened >= 0 ? fcntl(order.opened, F_DUPFD_CLOEXEC, 0)
                                                   : open_rightly_named(order.report, O_RDONLY));
    if (!report) {
        std::printf("Can't open '%s' (errno=%d)\n", terminal_text(order.report).c_str(), errno);
        return false;
    }
    order.opened = report.get();
    work_files work;
    if (!work.make_names(order.report)) return false;
    const bool some_pages = order.first_page || order.last_page;
    const file_descriptor extract = some_pages ? write_page_extract(order, work.extract) : file_descriptor();
    if (some_pages && !extract) return false;
    return make_html(order, some_pages ? work.extract : order.report,
                     some_pages ? extract.get() : report.get(), work.html) &&
           do_converter({talvenbin + "pagetext", work.html, work.text}) == 0 && print_text(work.text, order);
}

int main(int argc, char** argv) {
    fill_standard_files();
    _batched = 1;
    di_install_hooks();
    init_disp_int();
    end_tidily_on_signals();
    zor_installed_settings();
    print_order order;
    if (!read_arguments(argc, argv, order)) tidy_up(-1);
    zor_user();  // a printer may be for some users only
    tidy_up(print_report(order) ? 0 : -1);
}
