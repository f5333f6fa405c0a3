// xsltpage -Q -IN report.xml [-XSL stylesheet] -OUT page.html [-OPEN descriptor] [-FOR descriptor]
// xsltpage -Q -XSL stylesheet -OUT harmless.xsl [-FOR descriptor]
//
// Makes an XML report into an HTML page of pure ASCII, by xsltproc. Without -XSL the document names its
// stylesheet. Reports and stylesheets come from sites and other users, so they may neither reach the network,
// nor write files, nor take texts from files that the user of this program can read, nor put into his page
// what runs there (shared_page.xsl). After a failure an earlier page stays.
//
// A program that has the report open hands that on: others could give its name to another one meanwhile.
// Behind -FOR, that says who will see the page: all of them must be allowed to read the stylesheet, too.
//
// Without a report it gives the stylesheet as it may be used on another machine.
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <optional>
#include <thread>
#include <utility>
#include <vector>

#include "lib/file_contents.h"
#include "lib/file_rights.h"
#include "lib/file_writers.h"
#include "lib/new_file.h"
#include "lib/open_to_others.h"
#include "lib/piped_child.h"
#include "lib/rightful_names.h"
#include "lib/site/paths.h"
#include "lib/standard_files.h"
#include "lib/terminal_text.h"
#include "lib/text.h"
#include "reports/convert/html_characters.h"
#include "reports/convert/reading_limits.h"
#include "reports/convert/xml_prolog.h"
#include "spool/xml/stylesheet_parts.h"
#include "spool/xml/stylesheets.h"
#include "spool/xml/xml_text.h"

namespace {

struct options {
    std::string report, stylesheet, page, opened, shown_to;
    // Held from when they are judged: others may exchange what has their names.
    int held = -1, held_stylesheet = -1;
};

}  // namespace

static bool read_options(int argc, char** argv, options& given) {
    for (int at = 1; at < argc; ++at) {
        const std::string_view name = argv[at];
        if (name == "-Q") continue;  // quiet, which it always is but for errors
        std::string* value = name == "-IN"     ? &given.report
                             : name == "-XSL"  ? &given.stylesheet
                             : name == "-OUT"  ? &given.page
                             : name == "-OPEN" ? &given.opened
                             : name == "-FOR"  ? &given.shown_to
                                               : nullptr;
        if (!value || ++at == argc) return false;
        *value = argv[at];
    }
    return !(given.report.empty() && given.stylesheet.empty()) && !given.page.empty();
}

static int complain(const char* what, const std::string& name) {
    std::fprintf(stderr, "xsltpage: can't %s '%s': %s\n", what, name.c_str(), std::strerror(errno));
    return -1;
}

// xsltproc takes names for addresses, in which '%', '#' and others mean something, or for options.
static std::string file_address(const std::string& path) {
    return "file://" + url_path(whole_path(path));
}

// The processor gets it, too. A colleague's pipe would be waited for.
static file_descriptor hold(const std::string& path) {
    file_descriptor file(open_rightly_named(path, O_PATH));
    if (file && is_strangers_pipe(file.get())) {
        file.close();
        errno = EACCES;
    }
    if (file) fcntl(file.get(), F_SETFD, 0);
    return file;
}

// The descriptor that another program has handed on. What is refused isn't tried again by its name.
static file_descriptor take_over(const std::string& number) {
    int file = -1;
    const char* const end = number.data() + number.size();
    if (std::from_chars(number.data(), end, file).ptr == end && fcntl(file, F_GETFD) >= 0)
        return file_descriptor(file);
    errno = EBADF;
    return {};
}

static std::optional<xml_prolog> prolog_of(const std::string& path, const std::string& name) {
    constexpr std::int64_t longest = 0x10000;
    const file_descriptor file(open_rightly_named(path, O_RDONLY));
    std::vector<std::uint8_t> start(longest);
    const std::int64_t count = file ? read_at(file.get(), 0, start) : -1;
    if (count < 0) {
        complain("read", name);
        return std::nullopt;
    }
    const xml_prolog prolog =
        read_xml_prolog({reinterpret_cast<const char*>(start.data()), static_cast<std::size_t>(count)});
    if (prolog.stands_alone) return prolog;
    std::fprintf(stderr, "xsltpage: '%s' is no XML, or takes entities from other files\n", name.c_str());
    return std::nullopt;
}

// The file that a report names as its stylesheet. Given to xsltproc by name, it is the one that was looked
// at.
static std::string stylesheet_of(const std::string& report, std::string_view address) {
    constexpr std::string_view scheme = "file://";
    if (address.starts_with(scheme)) address.remove_prefix(scheme.size());
    std::string path = address.starts_with('/') ? "" : directory_of(report);
    for (std::size_t at = 0; at < address.size(); ++at) {
        int byte = address[at];
        const char* const digits = address.data() + at + 1;
        if (byte == '%' && at + 2 < address.size() &&
            std::from_chars(digits, digits + 2, byte, 16).ptr == digits + 2)
            at += 2;
        path += static_cast<char>(byte);
    }
    return path;
}

// The stylesheet that makes others' harmless.
static std::string harmless_maker() {
    get_talven();
    return talvenbin + "shared_page.xsl";
}

// A stylesheet can be made to work for ever, and whoever prints a colleague's report would wait for it.
static void limit_time() {
    constexpr rlim_t longest = 60;  // seconds of the processor: for a hundred thousand pages
    struct rlimit limit;
    if (getrlimit(RLIMIT_CPU, &limit) != 0 || limit.rlim_cur <= longest) return;
    limit.rlim_cur = longest;
    setrlimit(RLIMIT_CPU, &limit);
}

static void limit_reading(const char* processor, int held, const std::string& report, int held_stylesheet,
                          const std::string& stylesheet) {
    reading_limits limits;
    std::vector<held_file> texts;
    texts.emplace_back(report, file_descriptor(held));
    texts.emplace_back(stylesheet, file_descriptor(held_stylesheet));
    for (const held_file& text : texts) limits.allow(text.file.get());
    limits.allow(harmless_maker());
    // Where it can't be read it can't be run: a site may have its own, or a script in its place.
    const std::string program = find_program_file(processor, environment_text("PATH"));
    limits.allow(program);
    for (const char* libraries : {"../lib", "../lib64"}) limits.allow(directory_of(program) + libraries);

    // A link there could have come from others with the report: only the site's lead anywhere.
    // A colleague's stylesheet would show what is closed to her.
    const bool is_own = is_users_own_work(stylesheet);
    const std::string folder = "custom_xsl", beside = directory_of(report);
    std::error_code error;
    for (const auto& [place, may_be_link] : {std::pair{std::string(), false},
                                             {beside, false},
                                             {nettalvendir, true},
                                             {environment_text("KVX") + '/', true}}) {
        const std::string path = place + folder;
        if (place == "/" || (!may_be_link && std::filesystem::is_symlink(path, error))) continue;
        if (is_own && is_in_users_place(path + "/."))
            limits.allow(path);
        else
            texts.emplace_back(path + "/.");
    }
    limits.allow_shared_files_beside(texts);
    limits.set();
}

// Becomes xsltproc, which ends with the process that reads its page.
constexpr char processor_run[] = "--processor";
static int run_processor(char** files, char** command) {
    prctl(PR_SET_PDEATHSIG, SIGTERM);
    limit_time();
    limit_reading(command[0], std::atoi(files[0]), files[1], std::atoi(files[2]), files[3]);
    execvp(command[0], command);
    return complain("run", command[0]);
}

namespace {

// What a child that is started meanwhile says of errors. It holds lines of a stylesheet that others may have
// written, so this program prints it.
class child_errors {
  public:
    child_errors() {
        int ends[2];
        if (pipe2(ends, O_CLOEXEC) != 0) return;
        dup2(file_descriptor(ends[1]).get(), STDERR_FILENO);
        reader = std::thread([this, from = ends[0]] {
            static constexpr std::size_t enough = 1 << 16;
            read_blocks(file_descriptor(from).get(), [this](std::string_view block) {
                text += block.substr(0, enough - std::min(enough, text.size()));
                return true;
            });
        });
    }
    ~child_errors() { print(); }
    child_errors(const child_errors&) = delete;
    child_errors& operator=(const child_errors&) = delete;

    void child_has_started() { dup2(own.get(), STDERR_FILENO); }
    void print() {  // waits for its end
        child_has_started();
        if (reader.joinable()) reader.join();
        std::fputs(std::exchange(text, {}).c_str(), stderr);
    }

  private:
    const file_descriptor own{fcntl(STDERR_FILENO, F_DUPFD_CLOEXEC, 0)};
    std::thread reader;
    std::string text;
};

}  // namespace

// Whoever waits at a terminal learns for what: his report may be large, or a colleague's stylesheet endless.
static std::string waiting_text;
static void tell_of_long_wait(const std::string& report) {
    constexpr unsigned long_wait = 3;
    if (!isatty(STDERR_FILENO)) return;
    waiting_text = "xsltpage: still at work on '" + terminal_text(report) + "'\r\n";
    std::signal(SIGALRM, [](int) {
        const int error = errno;
        write_all(STDERR_FILENO, waiting_text);
        errno = error;
    });
    alarm(long_wait);
}

// Hands on what the processor makes of the report, or of the stylesheet itself, by the last words of its
// command. False after a message.
static bool run(const options& given, const std::vector<std::string>& words, const block_taker& take) {
    std::vector<std::string> command = {"/proc/self/exe",
                                        processor_run,
                                        std::to_string(given.held),
                                        given.report,
                                        std::to_string(given.held_stylesheet),
                                        given.stylesheet,
                                        "xsltproc",
                                        "--nonet",
                                        "--novalid",
                                        "--nowrite",
                                        "--nomkdir"};
    command.insert(command.end(), words.begin(), words.end());
    child_errors errors;
    piped_child processor(command, piped_child::from_output);
    errors.child_has_started();
    if (!processor) return complain("run", command[0]) == 0;

    bool any = false;
    const bool taken = read_blocks(processor.output(), [&](std::string_view block) {
        any = true;
        return take(block);
    });
    if (!taken) return complain("write", given.page) == 0;
    const int status = processor.wait();
    errors.print();
    if (status == 0 && any) return true;
    const bool took_too_long = WIFSIGNALED(status) && WTERMSIG(status) == SIGXCPU;
    std::fprintf(stderr, "xsltpage: no page could be made of '%s'%s\n",
                 (given.report.empty() ? given.stylesheet : given.report).c_str(),
                 took_too_long ? ": its stylesheet needs too much time" : "");
    return false;
}

// The stylesheet without what could harm those who open its pages.
static bool make_harmless(const options& given, const std::string& place, const block_taker& take) {
    return run(
        given,
        {"--stringparam", "script", toggle_function(), "--stringparam", "images", image_address(""),
         "--stringparam", "place", place, file_address(harmless_maker()), file_address(given.stylesheet)},
        take);
}

static int transform(options given, named_output& page) {
    const auto write = [&](std::string_view block) { return write_all(page.descriptor(), block); };
    const auto finish = [&] { return page.finish() ? 0 : complain("write", given.page); };
    const bool is_named_by_report = given.stylesheet.empty();
    if (!given.report.empty()) {
        const std::optional<xml_prolog> report = prolog_of(system_name(given.held), given.report);
        if (!report) return 1;
        if (is_named_by_report) given.stylesheet = stylesheet_of(given.report, report->stylesheet);
    }
    const file_descriptor held = hold(given.stylesheet);
    if (!held) return complain("read", given.stylesheet), 1;
    given.held_stylesheet = held.get();
    if (!prolog_of(system_name(held.get()), given.stylesheet)) return 1;
    // A colleague could give his report the reader's private one, in which there are texts of his reports.
    const file_descriptor shown_to(given.shown_to.empty() ? file_descriptor() : take_over(given.shown_to));
    if (!given.shown_to.empty() && !shown_to) return complain("use", given.shown_to), 1;
    const int report = shown_to ? shown_to.get() : is_named_by_report ? given.held : -1;
    if (report >= 0 && !may_all_read_who_read(report, held.get())) {
        std::fprintf(stderr,
                     "xsltpage: '%s' is closed to some who may read the report: give it the same rights\n",
                     given.stylesheet.c_str());
        return 1;
    }
    if (given.report.empty()) return make_harmless(given, "", write) ? finish() : 1;
    tell_of_long_wait(given.report);

    std::string stylesheet = trusted_stylesheet(system_name(held.get()));
    const file_descriptor harmless(stylesheet.empty() ? memfd_create("stylesheet", 0) : -1);
    if (stylesheet.empty()) {
        const auto keep = [&](std::string_view block) { return write_all(harmless.get(), block); };
        if (!make_harmless(given, file_address(given.stylesheet), keep)) return 1;
        stylesheet = system_name(harmless.get());
    }
    if (!harmless) given.stylesheet = stylesheet;
    ascii_html ascii;
    const bool made = run(given, {file_address(stylesheet), file_address(given.report)},
                          [&](std::string_view block) { return write(ascii.take(block)); });
    alarm(0);
    if (!made) return 1;
    return write(ascii.finish()) ? finish() : complain("write", given.page);
}

int main(int argc, char** argv) {
    fill_standard_files();
    print_plainly();
    if (argc > 6 && argv[1] == std::string_view(processor_run)) return run_processor(argv + 2, argv + 6);
    options given;
    if (!read_options(argc, argv, given)) {
        std::fputs(
            "Usage: xsltpage -Q -IN xml-file [-XSL xsl-file] -OUT html-file\n"
            "       xsltpage -Q -XSL xsl-file -OUT xsl-file\n",
            stderr);
        return 1;
    }
    const file_descriptor report = given.opened.empty() ? hold(given.report) : take_over(given.opened);
    if (!report && !given.report.empty()) return complain("read", given.report), 1;
    given.held = report.get();
    const narrower_mask mask(
        mode_of_copy(given.report.empty() ? given.stylesheet : system_name(given.held), given.page));
    named_output page;
    return page.open(given.page) ? transform(given, page) : complain("create", given.page);
}
