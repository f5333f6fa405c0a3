// Programs that host and workstation start for each other, among them the setup of a client that is too old.
#include <algorithm>
#include <cstdlib>
#include <vector>

#include "display/client/protocol.h"
#include "display/client/services.h"
#include "display/internal.h"
#include "display/process/child_process.h"
#include "display/widgets/dialogs.h"
#include "lib/file_contents.h"
#include "lib/site/paths.h"
#include "lib/text.h"

// --- on the workstation ---

// A program may stand there with options behind it.
static std::string as_task_program(const std::string& word) {
    const bool quoted = word.starts_with('"') || word.starts_with('\'');
    const bool needs_quotes = word.empty() || word.find(' ') < word.find('.');
    return needs_quotes && !quoted ? '"' + word + '"' : word;
}

// The workstation parts the task at blanks. Often an argument is what somebody has stored, such as the name
// of a customer's letter, so it stays one whatever it holds.
static std::string as_task_argument(const std::string& word) {
    const char first = word.empty() ? '\0' : word[0];
    const bool quoted = (first == '"' || first == '\'') && word.find(first, 1) == word.size() - 1;
    if (quoted || (!word.empty() && word.find_first_of(" \t\"'") == word.npos)) return word;
    std::string text = "\"" + word;
    text.erase(std::remove(text.begin() + 1, text.end(), '"'), text.end());
    return text + '"';
}

int di_serv_exec_task(std::span<const std::string> arguments, std::string_view directory, bool no_wait) {
    std::string task = std::string(directory) + ';' + as_task_program(arguments[0]);
    for (const std::string& word : arguments.subspan(1)) task += ' ' + as_task_argument(word);
    // With these bytes left out, the workstation would run something that nobody has asked for.
    const bool forged = task.find_first_of("\r\033") != task.npos || directory.find(';') != directory.npos;
    if (forged || !di_serv.started || _batched) return di_task_not_found;
    di_serv_resume();
    di_serv_write(std::string("\033vx") + (no_wait ? ";" : "w;") + task + '\r');
    di_serv_flush();
    const int answer = di_getchar_of_sequence();
    if (answer == '3') return di_task_started;
    if (answer == '2') return di_task_no_directory;
    return answer == '1' || answer < 0 ? di_task_not_found : 0;
}

// --- on the host ---

void LaunchApp(std::string_view request) {
    constexpr std::size_t most_arguments = 99;
    if (talvenbin.empty()) get_talven();
    arg_vector arguments{talvenbin + "zorspl", talvenbin + "launch"};
    for (std::size_t start;
         arguments.size() < most_arguments && (start = request.find_first_not_of(' ')) != request.npos;) {
        const bool quoted = request[start] == '"' || request[start] == '\'';
        const char ends_with = quoted ? request[start] : ' ';
        request.remove_prefix(start + quoted);
        arguments.emplace_back(request.substr(0, request.find(ends_with)));
        request.remove_prefix(std::min(arguments.back().size() + 1, request.size()));
    }
    do_childw(arguments);
}

// --- a client that is too old ---

static std::string setup_program() {
    constexpr std::size_t longest_path = 259;
    std::string path = environment_text("ZORCLIENT_SETUP").substr(0, longest_path);
    if (!path.empty()) return path;
    if (talvenlib.empty()) get_talven();
    path = file_contents(talvenlib + "zorclient_setup").value_or("");
    path.resize(std::min({path.find('\n'), path.size(), longest_path}));
    return strip_trail(path);
}

// Every client can behave as a terminal.
static void fall_back_to_characters() {
    di_serv_end();
    setenv(std::getenv("ZORTERM") ? "ZORTERM" : "TERM", "zorterm", 1);
    di_choose_back_end(false);
    di_back_end().start();
    // The windows that the program has defined so far were never shown, and stay so.
    _top_win = _curr_win = nullptr;
    init_disp_int();
}

static void offer_setup(const std::string& program) {
    constexpr std::string_view title = "Automatic ZORCLIENT update";
    if (program.empty() || yes_no_box(title, 0, "Run the ZORCLIENT setup program?") != 0) return;
    message_box(title, "Please logout and exit ZORCLIENT before installing the new version.");
    if (di_serv_exec_task({&program, 1}, {}, true) >= 0) tidy_up(0);
    dispmsg("Unable to run '%s'", program.c_str());
}

void check_version() {
    constexpr double oldest_version = 4.0;
    if (_zorclient_version >= oldest_version) return;
    fall_back_to_characters();
    message("NOTE: The version of ZORCLIENT is too old (please update)!");
    message("%s %f", "The minimum supported version is:", oldest_version);
    offer_setup(setup_program());
    dispmsg("Unable to continue - Aborting!");
    tidy_up(-1);
}
