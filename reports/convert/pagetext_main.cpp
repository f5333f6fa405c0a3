// pagetext [-t] html-file text-file
//
// Makes the HTML page of a report into lines of text: with marks for attributes and page breaks
// (text_page.h), or with -t plain, with form feeds. After a failure there is no text.
#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <fstream>

#include "lib/file_rights.h"
#include "lib/standard_files.h"
#include "reports/convert/html_layout.h"

// What went wrong; empty when nothing did.
static std::string convert(const std::string& html_name, const std::string& text_name, bool plain) {
    if (html_name.empty()) return "Can't find html file name";
    const std::string unreadable = "Can't open " + html_name + " to read.";
    std::ifstream html(html_name);
    if (!html) return unreadable;
    if (text_name.empty()) return "Can't find txt file name.";
    file_descriptor text = create_anew(text_name);
    if (!text) return "Can't open " + text_name + " to write.";
    const auto write = [&](std::string_view page) { return write_all(text.get(), page); };
    const bool written = html_to_text(html, plain, write) && text.close();
    if (written && !html.bad()) return "";
    unlink(text_name.c_str());
    return written ? unreadable : "Write failed.";
}

int main(int argc, char** argv) {
    fill_standard_files();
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
