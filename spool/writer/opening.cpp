// The life of a report: what kind of output it gets, its head, and its end.
//
// The head of a text spool file, before the coded lines (spool/line_code.h):
//   status and title LF     'S' being written, 'B' made in batch, blank made at a terminal, 'P' printed
//   length "," width LF
//   page count LF           ten digits
//   form type LF
//   80 blanks LF FF         room for the print manager's access list
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "display/widgets/dialogs.h"
#include "lib/ascii.h"
#include "lib/character_columns.h"
#include "lib/held_file.h"
#include "lib/program_hooks.h"
#include "lib/rightful_names.h"
#include "lib/site/paths.h"
#include "lib/text.h"
#include "spool/printing/printing.h"
#include "spool/view/xml_view.h"
#include "spool/writer/output.h"
#include "spool/writer/report_screen.h"
#include "spool/xml/document.h"
#include "spool/xml/stylesheets.h"

// The window for the next report. A text report is shown in it; for an XML report choose_view
// takes it as a wish for the viewer and clears it.
di_window* sf_window;
// The report that is printing directly: set in open_printer, cleared in release, and consulted by
// allowed_printer to refuse a second one.
spool_ctx* sf_printer_owner;
static const spool_ctx* viewed_report;  // the workstation shows one at a time

// head_sf writes this many zeros and fin_sf overwrites them in place, so both must use the same
// width.
constexpr int page_count_digits = 10;

// --- what kind of report ---

static void choose_view(spool_ctx& report) {
    const bool wanted = sf_window || (report.flags & sf_view_only) ||
                        (!(report.flags & (sf_to_printer | sf_spool_only)) && (sf_xml_format & xml_shown));
    sf_window = nullptr;
    report.flags &= ~sf_viewed;
    if (!wanted || _batched || !zorclient_mode || viewed_report) return;
    viewed_report = &report;
    // Without xml_spooled the file serves the viewer alone, and sf_view_only makes fin_sf remove
    // it once the user has seen it.
    report.flags |= sf_xml_format & xml_spooled ? sf_viewed : sf_viewed | sf_view_only;
}

static void choose_kind(spool_ctx& report) {
    const bool on_terminal = sf_window && !_batched && !zorclient_mode;  // which can't show XML
    if (sf_xml_reports() == 0 || (report.flags & sf_plain_text) || on_terminal)
        report.flags = (report.flags & ~(sf_viewed | sf_full_xml)) | sf_plain_text;
    else
        choose_view(report);
    report.window = sf_window;
    report.screen = report_screen_of(sf_window);
}

static int default_depth() {
    // Read once for the whole run. Only values above 10 count, so 10 gives 60.
    static const int given = leading_number(environment_text("ZORDEFDEPTH"));
    return given > 10 ? given : 60;
}

static void settle_sizes(spool_ctx& report) {
    constexpr int footer_room = 6, usual_width = 132;
    // The length must be settled before the depth, which follows from it: length 66 gives depth
    // 60, while length 4 is too short for a footer and gives 4. With neither given, the length
    // stays 0 and the depth is the default.
    if (report.length < 1) report.length = report.screen ? report.screen->height() - 1 : 0;
    if (report.depth == 0 && report.length == 0) report.depth = default_depth();
    if (report.depth == 0)
        report.depth = report.length > footer_room ? report.length - footer_room : report.length;
    if (report.width < 1) report.width = report.screen ? report.screen->width() : usual_width;
}

static bool make_lines(spool_ctx& report) {
    constexpr int longest_page = 32767;
    const int page = report.length > 0 ? report.length : report.depth > 0 ? report.depth : default_depth();
    const int lines = report.flags & sf_full_page ? page : 1;
    if (lines > longest_page) return false;
    // The cast comes before the multiplication, which could overflow an int.
    const std::size_t cells = static_cast<std::size_t>(lines) * (report.width + 2);
    report.page_line.assign(cells, U' ');
    report.page_attr.assign(cells, report.def_attr);
    report.page_link.assign(cells, nullptr);
    report.page_no = report.line_no = report.page_count = 1;
    report.max_line = report.max_width = report.cur_attr = 0;
    // Filling the vectors may have moved their cells, so the spans are set after it.
    select_page_line(report);
    return true;
}

// --- the destination ---

static bool ask_spool_instead() {
    if (_batched) {
        message("Spooling instead!");
        return true;
    }
    // Keys typed before the question appeared mustn't answer it.
    di_drop_typed_ahead();
    return confirm_box("Spool Confirmation", 0, "Spool instead?", false, false) == 1;
}

static int open_printer(spool_ctx& report) {
    if (print_set(report.printer, report.length, report.width, 0, 0, report.form_type) == 0) {
        report.print_ctx = print_save_pc();
        sf_printer_owner = &report;
        return 0;
    }
    if (!ask_spool_instead()) {
        errno = ENOENT;
        return -1;
    }
    // Without sf_to_printer the report counts as a spool file, and head_sf, which runs later,
    // writes it a head. The path is emptied so that the file doesn't take the old one.
    report.flags &= ~sf_to_printer;
    report.path.clear();
    return create_report_file(report);
}

static int open_destination(spool_ctx& report) {
    if (report.screen) {
        ackmsg();
        report.screen->clear();
        report.screen->raise();
        report.screen->put({});
        return 0;
    }
    // An XML report for a printer goes to a file first, and fin_sf prints from that.
    if ((report.flags & sf_to_printer) && !report.is_xml()) return open_printer(report);
    if (report.path.empty() && report.printer.empty()) report.flags &= ~sf_to_printer;
    return create_report_file(report);
}

// --- the head ---

static bool has_text_head(const spool_ctx& report) {
    return !report.is_xml() && !report.screen && !(report.flags & (sf_to_file | sf_to_printer));
}

// A line end in it would push the lines of the head out of their places.
static std::string one_line(std::string_view text) {
    std::string line(text);
    std::ranges::replace_if(line, is_control, ' ');
    return line;
}

static int head_sf(spool_ctx& report, di_text given_title) {
    constexpr std::size_t longest_title = 59, access_list = 80;
    const std::string title = one_line(given_title);
    report.title = text_in_columns(title, longest_title);
    report.form_type = one_line(report.form_type);
    if (report.is_xml()) return begin_xml(report, given_title.given() ? di_text(title) : di_text());
    if (!has_text_head(report)) return 0;
    std::string& head = report.out_buf;
    head = 'S' + title + text_format("\n%d,%d\n", report.length, report.width);
    // Taken before the zeros are added, and a file offset too, since the head is written first.
    // The title "two lines", length 4 and width 132 give 17.
    report.head = {.status = 0, .page_count = head.size()};
    head.append(page_count_digits, '0') += '\n';
    // A form type that begins with a blank isn't recorded, but its line stays, so the lines below
    // keep their places.
    if (!report.form_type.starts_with(' ')) head += report.form_type;
    (head += '\n').append(access_list, ' ') += "\n\f";
    return flush_sf(report);
}

// --- opening and ending ---

static void release(spool_ctx& report) {
    // This also runs for a report that was never opened, so the globals are cleared only if they
    // point to this one. It leaves full_path, printer, flags and write_error, which fin_sf still
    // reads afterwards. The spans are emptied along with the vectors they point into.
    if (report.fd >= 0) note_written_report(report);
    close_report_file(report);
    forget_report(report);
    if (sf_printer_owner == &report) sf_printer_owner = nullptr;
    if (viewed_report == &report) viewed_report = nullptr;
    report.set_aside = false;
    report.window = nullptr;
    report.screen.reset();
    report.line = {};
    report.line_attr = {};
    report.line_link = {};
    report.page_line.clear();
    report.page_attr.clear();
    report.page_link.clear();
    report.sections.reset();
    report.view.reset();
    report.links.clear();
    report.out_buf.clear();
}

// A report destroyed without fin_sf gets no patched head: a text spool file keeps its 'S' and the
// ten zeros.
spool_ctx::~spool_ctx() {
    release(*this);
}

static void remove_files(spool_ctx& report) {
    std::string path = report.full_path;
    unlink_rightly_named(path);
    if (!report.is_xml()) return;
    unlink_rightly_named(stylesheet_path(report));
    unlink_rightly_named(change_ext(path, ".acl"));
}

// A numbered file without its head would only puzzle the print manager's user.
static int give_up(spool_ctx& report) {
    // Saved for the caller, because removing and closing files may change it. The files go before
    // release, which closes the descriptor tested here.
    const int error = errno;
    if (report.numbered && report.fd >= 0) remove_files(report);
    release(report);
    errno = error;
    return -1;
}

static void forget_last_run(spool_ctx& report) {
    constexpr std::uint32_t lasting = sf_plain_text | sf_spool_only | sf_viewed | sf_full_xml | sf_full_page |
                                      sf_view_only | sf_to_file | sf_to_printer | sf_short_number |
                                      sf_by_pages;
    // The other flags belong to a single run. They are dropped only now because callers may still
    // read them after fin_sf, such as sf_viewed.
    report.flags &= lasting;
    report.write_error = 0;
    report.numbered = false;
}

static int start_report(spool_ctx& report, di_text title) {
    settle_sizes(report);
    if (!make_lines(report)) {
        errno = ENOMEM;
        return give_up(report);
    }
    // The destination comes before the head, since a printer that can't be opened may turn the
    // report into a spool file, which needs one.
    if (open_destination(report) != 0 || head_sf(report, title) != 0) return give_up(report);
    report.flags |= sf_page_fresh;
    // cur_attr begins at 0, so other defaults must be coded before the first line.
    if (report.def_attr != 0) change_attr(report, report.def_attr);
    return 0;
}

// May be called again during a run: a direct print job becomes the current one, a file set aside
// is taken up, and an open report is left as it is. Only otherwise does a new run begin.
int spool(spool_ctx& report, di_text title) {
    if (report.print_ctx) return print_set_pc(report.print_ctx);
    if (report.set_aside) return take_up_report_file(report);
    if (report.is_open()) return 0;
    forget_last_run(report);
    choose_kind(report);
    return start_report(report, title);
}

int spool_to_screen(spool_ctx& report, std::shared_ptr<report_screen> screen) {
    // Unlike spool(), this doesn't look for a run in progress, so the report mustn't be open.
    forget_last_run(report);
    report.flags |= sf_plain_text;
    report.screen = std::move(screen);
    return start_report(report, nullptr);
}

int set_aside_sf(spool_ctx& report) {
    if (report.fd < 0) return 0;
    // The lines so far must be in the file while it is set aside, as others may append to it.
    // spool() or fin_sf takes it up again.
    flush_sf(report);
    report.set_aside = true;
    return sf_status(report);
}

// The printing functions tell the user themselves what goes wrong. A job that the spooler refuses is kept,
// but one whose last lines can't be written is lost.
static void end_print_job(spool_ctx& report) {
    if (print_set_pc(report.print_ctx) == 0) print_end(1, true);
    if (report.print_ctx->abandoned) sf_note_loss(report);
    print_free_pc(std::exchange(report.print_ctx, nullptr));
}

int fin_sf(spool_ctx& report) {
    if (!report.is_open()) return 0;
    if (report.screen) report.screen->raise();
    if (report.set_aside && take_up_report_file(report) != 0) sf_note_loss(report);
    // The buffered page must go out before the document's end, and both before the flush. Only
    // then is the page count final.
    write_buffered_page(report);
    if (report.is_xml()) end_xml(report);
    flush_sf(report);
    if (has_text_head(report)) {
        patch_figure(report, report.head.page_count, page_count_digits, report.page_count);
        // The status goes last, so a head that no longer says 'S' already has its page count.
        patch_status(report, _batched ? 'B' : ' ');
    }
    if (report.print_ctx) end_print_job(report);
    end_xml_view(report);
    const bool to_print = report.is_xml() && (report.flags & sf_to_printer) && !report.printer.empty();
    // Goes to the converter: while the program ran, others may have given the report's name to a private one.
    const file_descriptor written(to_print ? open(system_name(report.fd).c_str(), O_RDONLY) : -1);
    release(report);

    const bool has_served =
        to_print ? report.write_error == 0 && print_xml(report.full_path, report.printer, report.form_type, 0,
                                                        0, 0, written.get()) == 0
                 : (report.flags & sf_viewed) && (report.flags & sf_view_only) && report.write_error == 0;
    // The printer has taken the report, or the user has seen one that wasn't to be kept. The
    // emptied path keeps the next run from using the old name.
    if (has_served) {
        remove_files(report);
        report.path.clear();
    } else if (to_print && report.write_error == 0) {
        message("The report is kept in '%s'", report.full_path.c_str());
    }
    return sf_status(report);
}

// --- direct printing ---

static bool is_listed(std::string list, std::string name) {
    map2lower(list);
    map2lower(name);
    std::ranges::replace_if(
        list, [](unsigned char c) { return c <= ' ' || c == ':' || c == ','; }, ' ');
    const bool is_word = !name.empty() && name.find(' ') == name.npos;
    // The blanks around both make only whole entries match: "laser:Line1, x" has "line1" and "x"
    // but not "line". A name with a blank in it could span two entries, so it is refused above.
    return is_word && (' ' + list + ' ').find(' ' + name + ' ') != list.npos;
}

bool allowed_printer(const spool_ctx& report) {
    // A list decides alone, whether or not another report is printing directly. The path holds the
    // printer's name here.
    if (const std::string list = environment_text("ZORPRINTERS"); !list.empty())
        return is_listed(list, report.path);
    if (!sf_printer_owner || sf_printer_owner == &report) return true;
    message("Cannot do simultaneous direct reports - spooling instead");
    ackmsg();
    return false;
}
