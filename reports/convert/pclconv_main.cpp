// pclconv [-f form-file] [report]: turns a report in PCL into PostScript on standard output. The form, a
// piece of PostScript, is drawn on every page.
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

#include "lib/descriptor.h"
#include "lib/rightful_names.h"
#include "lib/site/settings.h"
#include "lib/standard_files.h"
#include "lib/terminal_text.h"
#include "reports/convert/pcl_reader.h"

// Leaves a name null when its argument is absent. False means that the usage should be shown.
static bool read_arguments(int argc, char** argv, const char*& form, const char*& report) {
    for (int at = 1; at < argc; ++at) {
        const bool is_option = argv[at][0] == '-';
        // The test moves `at` on to the form's name, so `is_option` has to be taken before it. An
        // -f at the very end has no name and is refused.
        if (is_option && (std::string_view(argv[at]) != "-f" || ++at == argc)) return false;
        // A name that was already there means a second form or a second report.
        if (std::exchange(is_option ? form : report, argv[at])) return false;
    }
    return true;
}

static bool open_given(const char* program, const char* name, file_descriptor& file) {
    // Without a name this succeeds and leaves `file` unopened; main() then reads standard input
    // for the report.
    if (!name || (file = file_descriptor(open_rightly_named(name, O_RDONLY)))) return true;
    std::fprintf(stderr, "%s: Can't open '%s' (errno=%d)\r\n", program, name, errno);
    return false;
}

int main(int argc, char** argv) {
    fill_standard_files();
    print_plainly();
    zor_installed_settings();
    const char *form_name = nullptr, *report_name = nullptr;
    if (!read_arguments(argc, argv, form_name, report_name)) {
        std::fprintf(stderr, "Usage: %s [-f <form-file>] [ <HP-LaserJet-report> ]\r\n", argv[0]);
        return -1;
    }
    file_descriptor form, report;
    if (!open_given(argv[0], report_name, report) || !open_given(argv[0], form_name, form)) return -1;

    postscript_pages pages(stdout, form.get());
    pcl_reader reader(pages);
    const bool read = read_blocks(report ? report.get() : STDIN_FILENO, [&](std::string_view block) {
        for (const char byte : block) reader.take(static_cast<unsigned char>(byte));
        return true;
    });
    // The reader goes first, since it may still print a letter, and pages.finish() writes the
    // trailer.
    reader.finish();
    pages.finish();
    // Output is buffered, so a full disk may show only at the flush; ferror() also catches earlier
    // failed writes.
    return read && std::fflush(stdout) == 0 && !std::ferror(stdout) ? 0 : -1;
}
