// pagetext [-t] html-file text-file
//
// Makes the HTML page of a report into lines of text: with marks for attributes and page breaks
// (text_page.h), or with -t plain, with form feeds, in the code of the site's data. After a failure an
// earlier text stays.
#include <fcntl.h>

#include <cstdio>
#include <fstream>

#include "lib/file_rights.h"
#include "lib/held_file.h"
#include "lib/new_file.h"
#include "lib/rightful_names.h"
#include "lib/site/settings.h"
#include "lib/standard_files.h"
#include "lib/terminal_text.h"
#include "reports/convert/html_layout.h"

// What went wrong; empty when nothing did.
static std::string convert(const std::string& html_name, const std::string& text_name, bool plain) {
    if (html_name.empty()) return "Can't find html file name";
    const std::string unreadable = "Can't open " + html_name + " to read.";
    const file_descriptor found(open_rightly_named(html_name, O_RDONLY));
    std::ifstream html(system_name(found.get()));
    if (!html) return unreadable;
    if (text_name.empty()) return "Can't find txt file name.";
    const narrower_mask mask(mode_of_copy(system_name(found.get()), text_name));
    named_output text;
    if (!text.open(text_name)) return "Can't open " + text_name + " to write.";
    const auto write = [&](std::string_view page) { return write_all(text.descriptor(), page); };
    if (!html_to_text(html, plain, write)) return "Write failed.";
    if (html.bad()) return unreadable;
    return text.finish() ? "" : "Write failed.";
}

int main(int argc, char** argv) {
    fill_standard_files();
    print_plainly();
    zor_installed_settings();
    const bool plain = argc == 4 && std::string_view(argv[1]) == "-t";
    if (!plain && (argc != 3 || !*argv[1])) {
        std::fputs("Usage:\npagetext html-file text-file\npagetext -t html-file text-file\n", stdout);
        return -1;
    }
    std::string failure;
    try {
        failure = convert(argv[argc - 2], argv[argc - 1], plain);
    } catch (const std::bad_alloc&) {
        failure = "Can't load memory.";
    }
    std::fputs(failure.c_str(), stdout);
    return failure.empty() ? 0 : -1;
}
