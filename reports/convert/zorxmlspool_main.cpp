// zorxmlspool [-P printer] [-c copies] [-f first-page] [-t last-page] [-o p|l] [-x] [-OPEN descriptor] host
//             xml-file
//
// Sends pages of an XML report, with its stylesheet, to a print server. Status 0 means that the server has
// taken the job, and the caller may remove the report. A program that has the report open hands that on.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cinttypes>
#include <csignal>
#include <cstdio>

#include "dbaccess/remote/sockets.h"
#include "lib/descriptor.h"
#include "lib/rightful_names.h"
#include "lib/standard_files.h"
#include "lib/terminal_text.h"
#include "lib/text.h"
#include "reports/convert/print_server_link.h"
#include "spool/xml/document.h"
#include "spool/xml/stylesheets.h"

namespace {

// Reads the command line into one record, names the stylesheet after the report, opens both files,
// connects to the server and sends the job. The record is filled in steps: read_arguments sets
// what the caller asked for, main adds the stylesheet's name, and deliver adds the open files and
// the byte ranges to send. The job holds bare descriptor numbers whose owners are locals of
// deliver, so the sending has to finish inside it. A step that fails ends the program with a
// status other than 0, and the caller then keeps its report.
struct command {
    std::string program, host;
    print_server_job job;
    // A negative number means that deliver opens the report by its name; -OPEN replaces it with a
    // descriptor the caller already holds.
    int opened = -1;
    bool trace = false, wants_help = false;
};

}  // namespace

// Gives 1 for portrait, 2 for landscape and 0 for a word that is neither, which read_arguments
// uses to decide whether -o has a value at all.
static int orientation_of(std::string_view word) {
    return word == "p" || word == "P" ? 1 : word == "l" || word == "L" ? 2 : 0;
}

// False means that main prints the usage: for -?, for an option whose value is missing, or when
// fewer than two plain words were given.
static bool read_arguments(int argc, char** argv, command& given) {
    constexpr std::size_t longest_printer = 259;
    print_server_job& job = given.job;
    for (int at = 1; at < argc && !given.wants_help; ++at) {
        const std::string_view word = argv[at];
        if (word == "-OPEN" && at + 1 < argc) {
            given.opened = leading_number(argv[++at]);
            continue;
        }
        const char option = word.size() == 2 && word[0] == '-' ? word[1] : '\0';
        // These options step to the next argument below, so one that comes last is refused here,
        // before argv is read past its last word.
        if (option && std::string_view("Pcfto").find(option) != word.npos && at + 1 == argc) return false;
        switch (option) {
            case '?': given.wants_help = true; break;
            case 'x': given.trace = true; break;
            case 'P': job.printer = std::string_view(argv[++at]).substr(0, longest_printer); break;
            case 'c': job.copies = leading_number(argv[++at]); break;
            case 'f': job.first_page = leading_number(argv[++at]); break;
            case 't': job.last_page = leading_number(argv[++at]); break;
            case 'o':
                // The value of -o may be left out, so the next word is looked at first and
                // consumed only if it is an orientation. In "-o l host a.xml" the l is taken; in
                // "-o host a.xml" the word host stays and becomes the host.
                if (orientation_of(argv[at + 1])) job.orientation = orientation_of(argv[++at]);
                break;
            default:
                // The first plain word becomes the host and the second the report; once both are
                // set, further ones are ignored.
                if (job.report.name.empty()) (given.host.empty() ? given.host : job.report.name) = word;
        }
    }
    return !given.wants_help && !job.report.name.empty();
}

static std::string stylesheet_of(const std::string& report) {
    constexpr std::size_t extension = sizeof ".xml" - 1;
    if (report.size() <= extension) return report;
    // With the extension, "sales.xml" loses 4 of its 9 characters and becomes "sales.xsl"; plain
    // "sales" gives the same name. Mixed case such as ".Xml" is not recognised, so it stays in
    // front of the added ".xsl".
    const bool has_extension = report.ends_with(".xml") || report.ends_with(".XML");
    return report.substr(0, report.size() - (has_extension ? extension : 0)) + ".xsl";
}

static void trace_command(const command& given) {
    const print_server_job& job = given.job;
    std::fprintf(stderr,
                 "Command Line\nHost       : %s:%d\nXML file   : %s\nXSL file   : %s\nPrinter    : %s\n"
                 "Copies     : %d\nFrom page  : %d\nTo page    : %d\nOrientation: %d\n\n",
                 given.host.c_str(), print_server_port, job.report.name.c_str(), job.stylesheet.name.c_str(),
                 job.printer.c_str(), job.copies, job.first_page, job.last_page, job.orientation);
}

// The report's head, the pages asked for and its end. Without a head it is one page. What the file says
// before its report could make the server read files of its own, or obey another stylesheet.
static bool choose_pages(print_server_job& job, bool trace) {
    std::optional<xml_pages> pages = scan_xml_pages(job.report.file, xml_tags::at_line_starts);
    if (!pages) {
        if (trace) std::fputs("Failure to seek to end of XML file\n", stderr);
        return false;
    }
    if (!pages->report_begin) {
        std::printf("'%s' is no XML report, aborting !!!\n", job.report.name.c_str());
        return false;
    }
    // The scan gives the position behind the opening tag. Stepping back its 8 characters puts the
    // tag into the prologue: a report_begin of 50 gives 42.
    const std::int64_t begin = *pages->report_begin - std::ssize(std::string_view("<report>"));
    // This text takes the place of whatever precedes the report in the file. It names the
    // stylesheet without its directory; when there is no slash, rfind gives npos, and adding 1
    // wraps to 0, which keeps the whole name.
    job.report.start = xml_start(job.stylesheet.name.substr(job.stylesheet.name.rfind('/') + 1));
    if (!pages->info_end) {
        pages->info_end = begin;
        pages->breaks.clear();
    }
    // Page numbers are forced into the report's range: with 5 pages, first page 9 becomes 5, and a
    // last page of 0 or less means page 5. The corrected numbers stay in the job.
    job.first_page = std::clamp(job.first_page, 1, pages->count());
    job.last_page = job.last_page > 0 ? std::min(job.last_page, pages->count()) : pages->count();
    const file_range prologue{begin, *pages->info_end};
    // A report without an end gets an empty epilogue at the end of the file.
    const file_range epilogue{pages->report_end.value_or(pages->file_length), pages->file_length};
    file_range chosen = pages->range(job.first_page, job.last_page);
    // A last page before the first would give a range that ends before it begins; this makes it
    // empty, so that no length is negative.
    chosen.end = std::max(chosen.begin, chosen.end);
    job.report.pieces = {prologue, chosen, epilogue};
    if (!trace) return true;
    std::fprintf(stderr,
                 "Parse Results\nPage From/To/Count      : %d, %d, %d\nFile Length             : %" PRId64
                 "\n",
                 job.first_page, job.last_page, pages->count(), pages->file_length);
    for (const auto& [label, piece] : {std::pair("Prologue Position/Span  ", prologue),
                                       {"Print Page Position/Span", chosen},
                                       {"Epilogue Position/Span  ", epilogue}})
        std::fprintf(stderr, "%s: %" PRId64 ", %" PRId64 "\n", label, piece.begin, piece.length());
    return true;
}

// The job only borrows the descriptor's number. Ownership goes back to the caller, who must keep
// the result for as long as the job is in use.
static file_descriptor opened_as(const char* kind, file_descriptor opened, file_pieces& file, bool trace) {
    file.file = opened.get();
    if (!opened) std::printf("Cannot open the %s file '%s', aborting !!!\n", kind, file.name.c_str());
    if (opened && trace) std::fprintf(stderr, "Opened the file '%s'\n", file.name.c_str());
    return opened;
}

static bool deliver(command& given) {
    print_server_job& job = given.job;
    const file_descriptor report =
        opened_as("XML",
                  file_descriptor(given.opened >= 0 ? fcntl(given.opened, F_DUPFD_CLOEXEC, 0)
                                                    : open_rightly_named(job.report.name, O_RDONLY)),
                  job.report, given.trace);
    if (!report) return false;
    const file_descriptor stylesheet = opened_as(
        "XSL", open_harmless_stylesheet(job.stylesheet.name, report.get()), job.stylesheet, given.trace);
    if (!stylesheet) return false;
    // The stylesheet goes out whole, as one piece from 0 to the offset of its end.
    job.stylesheet.pieces = {{0, lseek(stylesheet.get(), 0, SEEK_END)}};

    const file_descriptor server(open_server(given.host, print_server_port, given.program.c_str()));
    if (!server) {
        std::printf("Cannot establish a connection with the host '%s' on port (%d), error (%d)\n",
                    given.host.c_str(), print_server_port, errno);
        return false;
    }
    if (given.trace)
        std::fprintf(stderr, "Opened a connection with the host '%s' on port '%d'\n", given.host.c_str(),
                     print_server_port);
    // If choose_pages refuses the report, nothing of the job is sent over the connection.
    const bool sent = choose_pages(job, given.trace) && send_print_job(server.get(), job, given.trace);
    if (given.trace) std::fputs("Closed the connection with the host\n", stderr);
    return sent;
}

int main(int argc, char** argv) {
    fill_standard_files();
    print_plainly();
    command given;
    given.program = argv[0];
    // Keeps what follows the last slash or backslash; without one, npos + 1 is 0 and nothing is
    // erased.
    given.program.erase(0, given.program.find_last_of("/\\") + 1);
    if (!read_arguments(argc, argv, given)) {
        std::printf(
            "Usage: %s [-P printer] [-c copies] [-f frompage] [t topage] [-o [p | l]] host xmlfile\n       "
            "%s -?\n",
            given.program.c_str(), given.program.c_str());
        return given.wants_help ? 0 : -1;
    }
    // There is nothing to tidy up that the end of the process doesn't.
    for (const int signal_number : {SIGINT, SIGHUP, SIGQUIT, SIGALRM}) std::signal(signal_number, _exit);
    // When the server closes the connection early, a write then fails with an error that can be
    // handled, instead of killing the process.
    std::signal(SIGPIPE, SIG_IGN);
    given.job.stylesheet.name = stylesheet_of(given.job.report.name);
    if (given.trace) trace_command(given);
    return deliver(given) ? 0 : -1;
}
