// The two keys that run outside commands: the command window, and the run-program key.
#include <algorithm>
#include <cerrno>
#include <climits>
#include <optional>
#include <sstream>
#include <vector>

#include "display/process/notifications.h"
#include "display/widgets/command_window.h"
#include "lib/scoped_value.h"
#include "lib/site/paths.h"
#include "lib/site/settings.h"
#include "lib/text.h"
#include "mail/oldscreen/internal.h"
#include "mail/oldscreen/oldscreen.h"

namespace oldscreen {

constexpr int first_row = 3, last_row = 20, first_col = 3, screen_width = 80;

// A question on the window's last line.
static void ask_at_bottom(WINDOW* window, std::string_view question) {
    wmove(window, window->lines - 1, 0);
    wclrtoeol(window);
    wdisplay(window, A_REVERSE, LINES, 2, question);
}

// One option for each command that finds room, in columns of the given width.
static std::vector<menu_option> options_for(const std::vector<site_command>& commands, int width) {
    constexpr int rows = last_row - first_row + 1;
    std::vector<menu_option> options;
    for (const site_command& command : commands) {
        const int index = static_cast<int>(options.size()), col = first_col + index / rows * width;
        if (index >= rows && col + width > screen_width) break;
        const int padding = _draw_buttons ? std::max(width - 1 - prompt_len(command.label), 0) : 0;
        options.push_back(
            {first_row + index % rows, col, command.label + std::string(padding, ' '), command.help});
    }
    return options;
}

static int choose_by_fast_key(WINDOW* window, const std::vector<site_command>& commands) {
    constexpr int answer_col = 12;
    ask_at_bottom(window, "Fast key:");
    const int choice = fast_key(commands, [&](const std::string& typed) {
        wsdisplay(window, 0, LINES, answer_col, typed, longest_fast_key);
        wmove(window, window->lines - 1, answer_col - 1 + static_cast<int>(typed.size()));
        return get_char(window);
    });
    ask_at_bottom(window, "");
    return choice;
}

static int choose(WINDOW* window, std::vector<site_command>& commands) {
    int width = 0;
    for (const site_command& command : commands) width = std::max(width, prompt_len(command.label) + 1);
    std::vector<menu_option> options = options_for(commands, width);
    commands.resize(options.size());
    const int typed = _opt_fast_key_cmnd ? choose_by_fast_key(window, commands) : show_all_commands;
    if (typed != show_all_commands) return typed;
    const menu_option& last = options.back();
    const int bottom = (last.col > first_col ? last_row : last.row) + 1,
              right = std::min(last.col + width, COLS);
    for (int row = first_row - 1; row <= bottom; row++)
        put_text(window, 0, row - 1, 0, std::string(right, ' '));
    draw_dbox(window, first_row - 1, bottom, 1, right);
    return wget_option(window, options, 0, true);
}

static bool run_typed_command(WINDOW* window, const command_screen& screen) {
    constexpr int answer_col = 11, longest = 59;
    ask_at_bottom(window, "COMMAND:");
    underline(window, LINES, answer_col, longest);
    std::string line;
    const int length = get_input(window, LINES, answer_col, line, longest, false);
    ask_at_bottom(window, "");
    if (length > 0) do_a_shell(std::string(trimmed(line)), {}, 'y', screen);
    return length > 0;
}

static bool run_cmnd(WINDOW* window, const site_command& chosen) {
    const command_screen screen = {
        .hide =
            [=] {
                wclear(window);
                wrefresh(window);
            },
        .page_output = [=](const arg_vector& arguments) { wrun_child(arguments, window, 0); },
    };
    // A line that has a command runs that, whatever it is called.
    if (chosen.command.empty() && chosen.label == "command") return run_typed_command(window, screen);
    const bool is_shell = chosen.command.empty() && chosen.label == "shell";
    const scoped_value<bool> cursor_stays(_endmove, false);
    do_a_shell(chosen.command, is_shell ? "" : chosen.directory, is_shell ? 'x' : chosen.mode, screen);
    return true;
}

bool command_window() {
    const scoped_value<std::string> next_help(helpline, {});
    const owned_window window(newwin(LINES, COLS, 0, 0)), beneath(newwin(LINES, COLS, 0, 0));
    if (!window || !beneath) {
        dispmsg("Can't allocate window for command");
        return false;
    }
    std::vector<site_command> commands = load_cmnd();
    if (may_use_shell()) {
        commands.push_back({.label = "shell", .mode = 'X', .help = "go to the shell"});
        commands.push_back({.label = "command", .mode = 'Y', .help = "perform a shell command"});
    }
    if (commands.empty()) {
        dispmsg("No commands for your security level");
        return false;
    }
    overwrite(curscr, beneath.get());
    overwrite(curscr, window.get());
    const int choice = choose(window.get(), commands);
    const bool ran = choice >= 0 && run_cmnd(window.get(), commands[static_cast<std::size_t>(choice)]);
    curscr->clear_ok = ran;
    wrefresh(beneath.get());
    return ran;
}

// Nothing when the terminal is gone. Notices wait meanwhile: a question of theirs would take the rest of the
// line for its answer.
static std::optional<std::string> read_unseen_line(std::size_t longest) {
    const scoped_value<std::int16_t> notices_wait(is_safe, 0);
    std::string line;
    for (int key; (key = wgetch(stdscr)) != '\r';) {
        if (key == NO_KEY) {
            const bool woken = errno == EINTR;
            serve_signals();
            if (!woken || must_backout) return std::nullopt;
        } else if (key <= UCHAR_MAX && line.size() < longest) {
            line += static_cast<char>(key);
        }
    }
    return line;
}

static void run_program(const std::string& line, std::size_t longest) {
    const std::string program = talvendir + "bin/zorspl";
    if (program.size() + 1 + line.size() >= longest) return message_str("Command issued is too long");
    arg_vector arguments = {program};
    std::istringstream words(line);
    for (std::string word; words >> word;) arguments.push_back(word);
    const scoped_value<bool> cursor_stays(_endmove, false);
    do_childw(arguments);
}

void run_talven_cmnd() {
    constexpr std::size_t longest_line = 200;
    if (const auto line = read_unseen_line(longest_line)) run_program(*line, longest_line);
    serve_signals();
}

}  // namespace oldscreen
