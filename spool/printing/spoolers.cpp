// The programs that do the printing: the system's spooler for a finished print file, and the converters for
// XML reports.
#include <algorithm>
#include <utility>

#include "display/process/child_process.h"
#include "lib/letter_case.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "spool/printing/internal.h"
#include "spool/view/workstation_files.h"

// A byte above a blank belongs to a word, including those beyond ASCII, hence the unsigned
// comparison. Splitting looks at the command alone, so "-d$0" with the queue "two words" stays one
// word.
std::vector<std::string> spooler_arguments(std::string_view command, const std::vector<std::string>& values) {
    constexpr std::size_t most_words = 19;
    std::vector<std::string> words;
    bool in_word = false;
    for (std::size_t at = 0; at < command.size(); ++at) {
        const bool was_in_word = std::exchange(in_word, static_cast<unsigned char>(command[at]) > ' ');
        if (!in_word) continue;
        // What follows the nineteenth word is dropped.
        if (!was_in_word && words.size() == most_words) break;
        if (!was_in_word) words.emplace_back();
        const char name = command[at] == '$' && at + 1 < command.size() ? command[at + 1] : '\0';
        // With three values $0 to $2 are replaced, while $3 is copied as it stands. A $ at the
        // very end has no name behind it and is copied too.
        const bool is_value = name >= '0' && name - '0' < std::ssize(values);
        words.back() += is_value ? std::string_view(values[name - '0']) : command.substr(at, 1);
        // The second character is passed over only if it has been used up: $$ gives one $, but of
        // $x both characters remain.
        if (is_value || name == '$') ++at;
    }
    return words;
}

// The screen is drawn again first, as the program that failed may have written on it and the
// message has to stay visible.
void show_printing_error(int wait_status) {
    disp_refresh_all(1);
    format_message2("Error printing file (status %d)", shell_status(wait_status));
}

// The usual one only puts a copy into the queue. Others may print by themselves, for hours.
static arg_vector with_limit(arg_vector words, std::string_view command) {
    // timeout gives 124 when the five minutes are over, which then appears as the status in the
    // error message. The command's text decides, so an entry that writes the usual command itself
    // is limited as well.
    if (command == default_spooler) words.insert(words.begin(), {"timeout", "--foreground", "300"});
    return words;
}

// The job's printer must have lpr and sysname set, as both are dereferenced. Copies below 1 become
// 1, so print_end(0) still prints once.
bool run_spooler(const print_pc& job, int copies) {
    const arg_vector words = spooler_arguments(
        *job.printer.lpr, {*job.printer.sysname, job.path, std::to_string(std::max(copies, 1))});
    // A command of blanks alone gives no words; this has to be caught before the first word is
    // used below.
    if (words.empty()) {
        format_message2("Empty printer spooler command line - can't print");
        return false;
    }
    if (main_win) tmp_end_disp_int();
    // The unlimited words are kept for the message, which is to name the spooler and not timeout.
    const arg_vector limited = with_limit(words, *job.printer.lpr);
    const int status = fexecw(limited[0], limited);
    if (status == -1) {
        format_message2("Can't run line printer spooler '%s'", words[0].c_str());
    } else if (status != 0) {
        show_printing_error(status);
    } else if (job.printer.lpr != default_spooler) {  // that one writes nothing on the screen
        disp_refresh_all(1);
    }
    return status == 0;
}

// --- XML reports ---

static arg_vector page_options(int first_page, int last_page, int copies, int opened) {
    arg_vector options;
    // Numbers below 1 are left out, which leaves the choice to the converter: copies 4 and pages 2
    // to 3 give -c 4 -f 2 -t 3, and zeros give nothing. A descriptor may be 0, so that test
    // differs.
    for (const auto& [option, value] : {std::pair("-c", copies), {"-f", first_page}, {"-t", last_page}})
        if (value > 0) options.insert(options.end(), {option, std::to_string(value)});
    if (opened >= 0) options.insert(options.end(), {"-OPEN", std::to_string(opened)});
    return options;
}

// The groups are joined in the order given, and an empty one adds no word, so callers can pass
// optional parts without a test.
static int run_converter(const char* program, std::initializer_list<arg_vector> arguments) {
    if (talvendir.empty()) get_talven();
    arg_vector words = {talvenbin + program};
    for (const arg_vector& group : arguments) words.insert(words.end(), group.begin(), group.end());
    const int status = do_converter(words);
    if (status != 0) show_printing_error(status);
    return status == 0 ? 0 : -1;
}

// A text job that is current stays so: it may be another report's, still being written.
int print_xml(const std::string& report, std::string_view given_name, std::string_view form_type,
              int first_page, int last_page, int copies, int opened) {
    const std::string name = lower_case(given_name);
    // A local entry, not that of the current context, so a text job in progress keeps its printer.
    // The globals of the last printer read do change.
    printer_entry printer;
    // With no name nothing is read, and prt_is_slave keeps its value from the printer before.
    if (is_terminal_printer(name)) {
        prt_is_slave = prt_terminal;
    } else if (!name.empty() && read_printer(name, printer) != 0) {
        return -1;
    }
    const std::string queue = printer.sysname.value_or("");
    const arg_vector pages = page_options(first_page, last_page, copies, opened);
    // An XML host comes before all else: neither the place of the printer nor its stationery is
    // looked at. An empty queue leaves out -P altogether, so that no empty word follows it.
    if (!printer.xmlspool.empty())
        return run_converter(
            "zorxmlspool",
            {queue.empty() ? arg_vector{} : arg_vector{"-P", queue}, pages, {printer.xmlspool, report}});
    if (prt_is_slave != prt_ordinary) {
        if (zorclient_mode)
            return print_xml_on_workstation(report, queue, first_page, last_page, copies, opened);
        format_message2("ZORCLIENT is required for slave/workstation printing.");
        return -1;
    }
    // A queue that is set but empty passes, as read_printer makes one for an entry with its own
    // lpr.
    if (!printer.sysname && printer.dev.empty()) {
        format_message2("No printer queue name (sysname) defined - can't print");
        return -1;
    }
    // Here, as the converter can't ask anybody.
    if (!printer.no_form_type && !stationery_is_loaded(printer.sysname.value_or(printer.dev), form_type))
        return -1;
    return run_converter("zorxmlprint", {{report, name}, pages});
}
