// xsltpage -Q -IN report.xml [-XSL stylesheet] -OUT page.html
//
// Makes an XML report into an HTML page of pure ASCII, by xsltproc. Without -XSL the document names its
// stylesheet. Stylesheets come from sites and users, so they may neither reach the network nor write files.
// After a failure there is no page.
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>

#include "lib/piped_child.h"
#include "lib/site/paths.h"
#include "lib/standard_files.h"
#include "reports/convert/html_characters.h"
#include "spool/xml/xml_text.h"

namespace {

struct options {
    std::string report, stylesheet, page;
};

bool read_options(int argc, char** argv, options& given) {
    for (int at = 1; at < argc; ++at) {
        const std::string_view name = argv[at];
        if (name == "-Q") continue;  // quiet, which it always is but for errors
        std::string* value = name == "-IN"    ? &given.report
                             : name == "-XSL" ? &given.stylesheet
                             : name == "-OUT" ? &given.page
                                              : nullptr;
        if (!value || ++at == argc) return false;
        *value = argv[at];
    }
    return !given.report.empty() && !given.page.empty();
}

bool complain(const char* what, const std::string& name) {
    std::fprintf(stderr, "xsltpage: can't %s '%s': %s\n", what, name.c_str(), std::strerror(errno));
    return false;
}

// xsltproc takes names for addresses, in which '%', '#' and others mean something, or for options.
std::string file_address(const std::string& path) {
    return "file://" + url_path(path[0] == '/' ? path : current_directory() + '/' + path);
}

bool transform(const options& given, file_descriptor& page) {
    std::vector<std::string> command = {"xsltproc", "--nonet", "--novalid", "--nowrite", "--nomkdir"};
    if (!given.stylesheet.empty()) command.push_back(file_address(given.stylesheet));
    command.push_back(file_address(given.report));
    piped_child processor(command, piped_child::from_output);
    if (!processor) return complain("run", command[0]);

    ascii_html ascii;
    bool any = false;
    const auto copy = [&](std::string_view block) { return any = write_all(page.get(), ascii.take(block)); };
    if (!read_blocks(processor.output(), copy) || !write_all(page.get(), ascii.finish()) || !page.close())
        return complain("write", given.page);
    // It ends well, with nothing, when the stylesheet that the document names is missing.
    if (processor.wait() == 0 && any) return true;
    std::fprintf(stderr, "xsltpage: no page could be made of '%s'\n", given.report.c_str());
    return false;
}

}  // namespace

int main(int argc, char** argv) {
    fill_standard_files();
    options given;
    if (!read_options(argc, argv, given)) {
        std::fputs("Usage: xsltpage -Q -IN xml-file [-XSL xsl-file] -OUT html-file\n", stderr);
        return 1;
    }
    unlink(given.page.c_str());
    file_descriptor page(given.page, O_WRONLY | O_CREAT | O_EXCL);
    if (!page) return !complain("create", given.page);
    if (transform(given, page)) return 0;
    unlink(given.page.c_str());
    return 1;
}
