// zorprint, the print manager: its command line. Without a screen the status is 0 only when every report that
// was to be printed, converted or mailed has been.
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include "curses/curses.h"
#include "lib/ascii.h"
#include "lib/program_hooks.h"
#include "lib/site/user_registration.h"
#include "lib/standard_files.h"
#include "printmgr/output/mailing.h"
#include "printmgr/output/printing.h"
#include "printmgr/program.h"
#include "printmgr/screens/screens.h"
#include "spool/mail/mail.h"

using arguments = std::span<const std::string>;

static int status_of(bool succeeded) {
    return succeeded ? 0 : status_failed;
}

// Takes the first argument if it is that option. Only the first letter of an option counts.
static bool take_option(arguments& given, std::string_view option) {
    // The option need only begin the argument, so "-mail" is taken as "-m" and the rest of the
    // word is ignored. The caller's view is shortened, which lets the handler behind it start with
    // its own arguments.
    const bool found = !given.empty() && given[0].starts_with(option);
    if (found) given = given.subspan(1);
    return found;
}

// Starts up in the directory of a report's path, if that has one; gives the report's name.
static std::string startup_for(const std::string& path, manager_options options) {
    const std::string name(base_name(path));
    // Equal lengths mean that the path has no directory part; the start-up then gets the options
    // as they came.
    if (name.size() == path.size()) {
        startup(options);
        return name;
    }
    // The slash before the name is cut off as well: "dir/#12" gives 7 - 3 - 1 = 3 letters, "dir".
    // For "/#12" the sum is 0, and the lower limit of 1 keeps the "/" of the root directory.
    const std::string directory = path.substr(0, std::max<std::size_t>(path.size() - name.size() - 1, 1));
    std::error_code error;
    const bool can_enter =
        std::filesystem::is_directory(directory, error) && access(directory.c_str(), X_OK) == 0;
    // Start-up takes place even if the directory cannot be entered, then with ".", so that the
    // message below comes from a started program. In that case tidy_up ends the run and no name is
    // given back.
    options.directory = can_enter ? std::filesystem::absolute(directory, error).string() : ".";
    startup(options);
    if (can_enter) return name;
    mess(txt::cannot_change_directory, directory);
    tidy_up(status_failed);
}

// A pattern has nine characters, unless it is the whole name of a file.
static std::string as_pattern(const std::string& name) {
    constexpr std::size_t longest_pattern = 9;
    // "123456789.xml" stays whole if such a file is stored, and otherwise becomes "123456789".
    // Callers pass what startup_for returns, so the program has been started before the file is
    // looked for.
    return name.size() > longest_pattern && stored_file_exists(name) ? name : name.substr(0, longest_pattern);
}

// Names of nobody are passed over; without any other the program ends.
static addressees recipients_from(arguments names) {
    addressees to{create_mail_help(mail_help_everything), {}};
    for (const std::string& name : names) to.add(name);
    if (!to.empty()) return to;
    mess(txt::no_recipient);
    tidy_up(status_failed);
}

// --- One report ---

static bool print_named(report_file& report, const std::string& printer) {
    // The claim lives until the function returns, and so covers both the printing and the change
    // of mode after it.
    print_claim claim(report.facts.name);
    mess(txt::now_printing, report.facts.name + '-' + report.facts.title());
    print_setup setup;
    setup.printer = printer;
    setup.use_form_on_this_printer(report.facts.form);
    // Marked as printed, a report that is still growing would go with the next `-d`.
    const bool is_growing = report.facts.state == report_state::being_spooled;
    // The mode is changed only after a print that did not fail. If that change fails, the result
    // is false although the report was printed.
    return print_report(report, setup, claim) != print_result::failed &&
           (is_growing || report.change_mode(true));
}

static bool mail_named(report_file& report, arguments names) {
    // This comes first because it ends the program when nobody is left to mail to, before any mail
    // is begun.
    const addressees to = recipients_from(names);
    mail_start(report.facts.title());
    mess(txt::now_mailing, report.facts.name + '-' + report.facts.title());
    std::string typed;
    for (const std::string& name : to.typed) typed += ' ' + name;
    if (!typed.empty()) mess(trimmed(typed));
    // The list of users is mailed only if send2mail succeeded; a failure of either gives false.
    return send2mail(report) && mail2user_list(to, false);
}

static bool is_spool_name(std::string_view name) {
    // The two searches agree when there is one dot or none, so a name with two dots, such as
    // "1.2.xml", is refused unless it starts with "#".
    return name.starts_with('#') || (is_xml_name(name) && name.find('.') == name.rfind('.'));
}

// Lists show the number of an XML report alone.
static std::string with_extension(const std::string& path) {
    const std::string_view name = base_name(path);
    // all_of is true for an empty name, so that is ruled out first; a path that ends in a slash
    // would otherwise get ".xml" behind it.
    const bool is_number = !name.empty() && std::ranges::all_of(name, is_digit);
    return is_number ? path + ".xml" : path;
}

// A name alone opens the screen, a name and a printer print the report, and a name, -m and
// recipients mail it. The name is judged before start-up, so a wrong call ends with the usage
// status and starts nothing.
static int spool_line_option(arguments given, const std::string& backing_screen = {}) {
    const std::string path = given.empty() ? "" : with_extension(given[0]);
    if (!is_spool_name(base_name(path))) return status_usage;
    given = given.subspan(1);
    if (given.empty()) {
        print_utility(
            as_pattern(startup_for(path, {.backing_screen = backing_screen, .choose_directory = true})));
        return 0;
    }
    const bool mails = take_option(given, "-m");
    if (given.empty()) return status_usage;
    std::optional<report_file> report =
        stat_report(startup_for(path, {.without_screen = true}), with_messages | with_security);
    // A report that stat_report does not give counts as failed. When printing, arguments behind
    // the printer are not looked at.
    return status_of(report && (mails ? mail_named(*report, given) : print_named(*report, given[0])));
}

static int view_line_option(arguments given) {
    if (given.empty()) return status_failed;
    const std::string pattern = as_pattern(startup_for(given[0], {}));
    report_list list = create_report_list(search_pattern(pattern), "");
    if (list.size() == 0) {
        mess(pattern, txt::missing_or_private);
        return status_failed;
    }
    print_setup setup;
    workplace place{list, setup, origin::report_screen};
    type_file(place, true);
    return 0;
}

// A program that has judged the report says behind -i which file that was: others may have exchanged it
// since.
static std::string take_identity(arguments& given) {
    if (given.empty() || given[0].compare(0, 2, "-i") != 0) return {};
    // A bare "-i" is taken off too but gives an empty identity, which the caller treats as if none
    // had been named.
    const std::string identity = given[0].substr(2);
    given = given.subspan(1);
    return identity;
}

// The options are looked for once each, in the order -h, -q, -i; the two arguments behind them are
// the report and the file to write.
static int text_line_option(arguments given) {
    const converted_form format = take_option(given, "-h") ? converted_form::html : converted_form::text;
    const bool quiet = take_option(given, "-q");
    const std::string judged = take_identity(given);
    if (given.size() < 2) return status_usage;
    _no_output = quiet;
    if (quiet && !std::freopen("/dev/null", "w", stderr)) return status_failed;  // the converters too
    const std::string pattern = as_pattern(startup_for(given[0], {.without_screen = true}));
    report_list list = create_report_list(search_pattern(pattern), "");
    // An empty list is told but does not end the run: write_text_file still gets it, and its
    // result decides the status.
    if (list.size() == 0) mess(txt::no_reports_for_user);
    if (!judged.empty())
        for (report_list_entry* entry : list.all()) entry->facts.status.identity = judged;
    return status_of(write_text_file(list, given[1], format, page_breaks::empty_lines) ==
                     text_result::created);
}

// --- All reports of a user ---

static report_list reports_of(const std::string& owner) {
    // Callers can rely on at least one report. Having none is no failure, so the program ends here
    // with status 0.
    report_list list = create_report_list(search_pattern(""), owner);
    if (list.size() > 0) return list;
    mess(txt::no_reports_for_user);
    tidy_up(0);
}

static int delete_line_option(arguments given) {
    constexpr std::int64_t usual_days = 7, longest_days = 1'000'000;
    if (given.size() > 2) return status_usage;
    bool everybodys = false;
    std::int64_t days = 0;
    for (const std::string& word : given) {
        const bool all = word.starts_with("-a");
        // An empty word has a null character at 0 and is refused here too. As a sign is refused,
        // the days cannot become negative.
        if (!all && (word[0] < '0' || word[0] > '9')) return status_usage;
        everybodys |= all;
        // The last word decides the days: "-a 3" gives 3, "3 -a" gives 7, and no word at all gives
        // 0. strtoll stops at its largest value on overflow, and the limit then brings that down
        // to 1,000,000.
        days =
            all ? usual_days : std::min<std::int64_t>(std::strtoll(word.c_str(), nullptr, 10), longest_days);
    }
    startup({.without_screen = true});
    report_list list = reports_of(everybodys ? "" : user_name);
    return status_of(del_reports(list, everybodys, days));
}

static int print_line_option(arguments given, bool batched_only) {
    startup({.without_screen = true});
    print_setup setup;
    if (!given.empty()) setup.printer = given[0];
    report_list list = reports_of(user_name);
    return status_of(do_print_all(list, setup, batched_only));
}

static int batch_line_option(arguments given) {
    if (!take_option(given, "-m")) return print_line_option(given, true);
    if (given.empty()) return status_usage;
    startup({.without_screen = true});
    // Without reports the program ends here with status 0, before the recipients are examined.
    report_list list = reports_of(user_name);
    return status_of(do_mail_all(list, recipients_from(given), true));
}

// --- The screens ---

static int run_manager(manager_options options) {
    options.choose_directory = true;
    startup(options);
    print_utility({});
    return 0;
}

static int tempfile_line_option(arguments given) {
    if (given.size() == 1) return run_manager({.backing_screen = given[0]});
    // Exactly one argument is handed on, so spool_line_option can only open the screen or refuse
    // the name; it cannot print or mail from here.
    return given.size() == 2 ? spool_line_option(given.subspan(1), given[0]) : status_usage;
}

static int run(arguments given) {
    if (given.empty()) return run_manager({});
    if (take_option(given, "-v")) return view_line_option(given);
    if (take_option(given, "-d")) return delete_line_option(given);
    if (take_option(given, "-p")) return print_line_option(given, false);
    if (take_option(given, "-b")) return batch_line_option(given);
    if (take_option(given, "-t")) return text_line_option(given);
    if (take_option(given, "-s")) return tempfile_line_option(given);
    // At this place -h names a directory; behind -t the same letter asks for HTML, which
    // text_line_option takes for itself.
    if (take_option(given, "-h")) return given.empty() ? status_usage : run_manager({.directory = given[0]});
    if (take_option(given, "-?")) return status_usage;
    restricted_access = take_option(given, "-r");
    return spool_line_option(given);
}

int main(int count, char** words) {
    fill_standard_files();
    install_program(count > 0 ? words[0] : "zorprint");
    // With a count of 0 both ends are the same pointer and the list is empty. The handlers hold
    // views of these strings, which therefore have to last until run has returned.
    const std::vector<std::string> given(words + (count > 0), words + count);
    tidy_up(run(given));
}
