/*
 * Lets the user pick a command, by typing the first letters of its name or from a window of
 * buttons, and runs it as a child process. The list is loaded, extended with the shell entries for
 * users with that right, and shortened to what the window can show before the choice, so that both
 * ways of choosing give an index into the same vector. Running changes the directory first, then
 * gives up the screen, starts the child by its mode letter, and afterwards puts width and
 * directory back. The callbacks in the screen structure borrow the output window, which has to
 * live until the child is done.
 */
#include "display/widgets/command_window.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cctype>
#include <cerrno>

#include "curses/curses.h"
#include "display/client/client_info.h"
#include "display/internal.h"
#include "display/process/child_process.h"
#include "display/widgets/command_list.h"
#include "display/widgets/menus.h"
#include "display/widgets/owned_window.h"
#include "lib/letters.h"
#include "lib/rightful_names.h"
#include "lib/site/message_texts.h"
#include "lib/site/paths.h"
#include "lib/site/settings.h"
#include "lib/site/user_registration.h"
#include "lib/small_letters.h"
#include "lib/text.h"

std::string cmnd_def_home;

constexpr std::uint32_t label_flags = di_fld_right | di_fld_dim;
constexpr int answer_column = 9;

// Null after a message.
static window_owner open_window(std::uint32_t style, int rows, int columns, int row, int column,
                                std::string_view title) {
    window_owner window = open_owned_window(style, rows, columns, row, column, title);
    if (!window) dispmsg("Can't allocate window for command");
    return window;
}

// Null when the window can't be opened, so callers test it before they read an answer; the help
// line is cleared in either case.
static window_owner open_question(std::uint32_t style, int columns, std::string_view title, int prompt) {
    window_owner window = open_window(style, 3, columns, DISP_LINES - 6, 9, title);
    if (window) disp_text(window.get(), label_flags, 1, 0, lang_trans(prompt));
    helpline.clear();
    return window;
}

// --- running ---

static arg_vector shell_arguments(const std::string& command, bool through_runner) {
    arg_vector arguments;
    if (through_runner) arguments.push_back(talvenbin + "zorexec");
    const std::string users_shell = environment_text("SHELL");
    // SHELL serves only for a session without a command. A shell line is run by /bin/sh whatever
    // the user prefers: "ls -l" becomes /bin/sh -c "ls -l", with zorexec in front of it when asked
    // for.
    arguments.push_back(command.empty() && !users_shell.empty() ? users_shell : "/bin/sh");
    if (!command.empty()) arguments.insert(arguments.end(), {"-c", command});
    return arguments;
}

// True when the terminal was wide.
static bool hand_over(const command_screen& screen) {
    if (!di_character_mode() || hooks.x_windows()) return false;
    screen.hide();
    return make_norm_scr() != 0;
}

// An empty directory falls back on cmnd_def_home; when that is empty too, the process stays where
// it is and the way back is skipped. The change of directory comes before the screen is handed
// over, so that a failure can return with nothing to undo.
void do_a_shell(const std::string& command, std::string directory, char mode, const command_screen& screen) {
    if (directory.empty()) directory = cmnd_def_home;
    // Its name may be another folder's by then.
    const file_descriptor before(".", O_PATH | O_DIRECTORY);
    if (!directory.empty() && chdir_rightly_named(directory) != 0)
        return dispmsg("Can't change directory to '%s'", directory.c_str());
    const bool was_wide = hand_over(screen);
    // Callers pass small letters as well as capitals. Zero or an unlisted letter ends up in the
    // plain do_child below.
    mode = static_cast<char>(std::toupper(static_cast<unsigned char>(mode)));
    const arg_vector arguments = shell_arguments(command, mode == 'Y');
    if (mode == 'X' || mode == 'Y')
        xwin_do_child(arguments);
    else if (mode == 'W' || mode == 'C')
        screen.page_output(arguments);
    else
        do_child(arguments);
    if (was_wide) make_wide_scr();
    if (!directory.empty() && fchdir(before.get()) != 0)
        dispmsg("Can't change directory back (errno=%d)", errno);
}

// Both callbacks keep the bare pointer, so the window must outlive the returned structure. A null
// window is allowed for hiding, which then only asks for the clearing.
static command_screen screen_of(di_window* output) {
    const auto hide = [output] {
        disp_clear_ok(1);
        // The window has only been defined up to here, and the first call activates it; a later
        // one finds a body and blanks it.
        if (output && !output->body) {
            activate_window(output);
        } else if (output) {
            disp_clear(output);
            disp_refresh(output);
        }
    };
    return {hide, [output](const arg_vector& arguments) { wrun_child(arguments, output, 0); }};
}

static bool run_typed_command(di_window* output) {
    constexpr int longest = 49, longest_letter = 4;
    // The input is limited by columns, not bytes, so there is room for 49 letters of four bytes
    // and the terminator: 197 bytes.
    std::array<char, longest * longest_letter + 1> line{};
    int length = 0;
    // The question's window belongs to this statement and is gone before the command starts.
    // Without a window the length stays 0, and a negative result is raised to 0 below; both count
    // as an empty command, which runs nothing.
    if (const window_owner window =
            open_question(0, 60, lang_trans(common_text::command), common_text::command_label))
        length = di_input_ex(window.get(), 0, 1, answer_column, line, longest, di_in_by_columns);
    const std::string command(trimmed({line.data(), static_cast<std::size_t>(std::max(length, 0))}));
    if (!command.empty()) do_a_shell(command, {}, 'y', screen_of(output));
    return !command.empty();
}

static bool run_cmnd(const site_command& chosen) {
    const window_owner output(define_window(nullptr, 0, DISP_LINES - 1, DISP_COLS, 0, 0));
    // A line that has a command runs that, whatever it is called.
    if (chosen.command.empty() && chosen.label == lang_trans(common_text::command))
        return run_typed_command(output.get());
    // The entries that cmnd adds carry no command and are known by their labels alone, so a site's
    // line named "shell" without a command comes here too.
    if (chosen.command.empty() && chosen.label == "shell") {
        do_a_shell({}, {}, 'x', screen_of(output.get()));
    } else {
        tmp_end_disp_int();
        do_a_shell(chosen.command, chosen.directory, chosen.mode, screen_of(output.get()));
    }
    return true;
}

// --- choosing ---

// Without the marks of hot letters, which nobody types.
static bool starts_as_typed(std::string label, std::string_view typed) {
    // The step past an erased mark spares the second of a pair: "R&&D" is compared as "R&D".
    for (std::size_t at = 0; (at = label.find('&', at)) != label.npos; ++at) label.erase(at, 1);
    return compare_beginning(label, typed) == 0;
}

int fast_key(const std::vector<site_command>& commands,
             const std::function<int(const std::string& typed)>& ask) {
    // Makes the help key come back as a key while names are typed; the old value returns when the
    // function ends.
    const scoped_value<std::int16_t> own_help_key(return_help_key, 1);
    // Stays at this value as long as nothing typed has fitted a name, so the full list opens when
    // the length limit ends the loop.
    int last_match = show_all_commands;
    for (std::string typed; typed.size() < longest_fast_key;) {
        int key = ask(typed);
        if (key == di_key_left)
            key = di_key_backspace;  // a terminal gives that for it when no field is edited
        if (key < 0 || (key == di_key_enter && typed.empty())) {
            clrmsg();
            return key == di_key_help ? show_all_commands : no_command;
        }
        int matches = 0;
        if (key >= ' ') {
            typed += static_cast<char>(key);
            // A letter of several bytes arrives one byte at a time. Until it is complete it is
            // neither compared nor answered with a beep.
            if (whole_characters(typed, typed.size()).size() < typed.size()) continue;  // more bytes come
            for (std::size_t i = 0; i < commands.size(); ++i)
                if (starts_as_typed(commands[i].label, typed)) ++matches, last_match = static_cast<int>(i);
        }
        if (matches == 1) return last_match;
        // Taking off one byte and then cutting back to whole characters removes the entire last
        // letter, however many bytes it has.
        if (key == di_key_backspace && !typed.empty())
            typed.resize(whole_characters(typed, typed.size() - 1).size());
        else if (matches == 0)
            disp_beep();
    }
    return last_match;
}

static int choose_by_fast_key(const std::vector<site_command>& commands) {
    const window_owner window =
        open_question(di_win_dialog, 40, lang_trans(common_text::hot_key_label), common_text::hot_key_label);
    if (!window) return no_command;
    return fast_key(commands, [&](const std::string& typed) {
        disp_text_sz(window.get(), 0, 1, answer_column, typed, longest_fast_key);
        di_cursor_pos(window.get(), 1, answer_column + static_cast<int>(typed.size()));
        return di_input_char(window.get());
    });
}

constexpr int rows_of_a_column = 20;

// The distance between the columns. Commands that find no room in them are dropped.
static int fit_columns(std::vector<site_command>& commands) {
    constexpr int screen_width = 80;
    int width = 15;
    for (const site_command& entry : commands) width = std::max(width, buttonlen(entry.label) + 1);
    // Without this limit a label wider than the screen would make the division below 0 and drop
    // the whole list.
    width = std::min(width, screen_width);
    // With a longest button of 19 the width is 20, which gives 4 columns of 20 rows, or 80
    // commands. The shell entries stand at the end, so they are the first to go.
    commands.resize(std::min<std::size_t>(commands.size(), screen_width / width * rows_of_a_column));
    return width;
}

static int choose_in_window(const std::vector<site_command>& commands, int width) {
    std::vector<menu_button> buttons;
    for (const site_command& entry : commands) {
        const int index = static_cast<int>(buttons.size());
        // Columns are filled downwards: at width 20, index 23 lands in row 3, column 20. The label
        // is padded to one less than the width, which keeps neighbours apart.
        buttons.push_back(
            {.row = static_cast<std::int16_t>(index % rows_of_a_column),
             .col = static_cast<std::int16_t>(index / rows_of_a_column * width),
             .label = entry.label + std::string(std::max(width - 1 - buttonlen(entry.label), 0), ' '),
             .help = entry.help});
    }
    const int rows = std::min(static_cast<int>(buttons.size()), rows_of_a_column) + 1;
    // The last button stands in the rightmost column. The list must not be empty here; cmnd
    // returns earlier when it is.
    const int columns = buttons.back().col + width;
    const window_owner window =
        zorclient_mode ? open_window(0, rows, columns, 1, 0, lang_trans(common_text::hot_key_menu))
                       : open_window(0, rows, std::min(columns, DISP_COLS - 1), 1, 1, {});
    // Negative results are folded into no_command, because a -1 passed on would read as
    // show_all_commands.
    const int choice = window ? di_get_option(window.get(), buttons, 0, true, width - 1) : no_command;
    return choice < 0 ? no_command : choice;
}

// The second right takes the first away: a user who has both gets no shell.
bool may_use_shell() {
    return (zoruser_flags & right_command_window) && !(zoruser_flags & right_internet);
}

int cmnd() {
    std::vector<site_command> commands = load_cmnd();
    if (may_use_shell()) {
        commands.push_back({.label = "shell", .mode = 'X', .help = lang_trans(common_text::shell_help)});
        commands.push_back({.label = lang_trans(common_text::command),
                            .mode = 'Y',
                            .help = lang_trans(common_text::command_help)});
    }
    if (commands.empty()) {
        dispmsg("%s", lang_trans(common_text::no_commands));
        return 0;
    }
    const int width = fit_columns(commands);
    int choice = _opt_fast_key_cmnd ? choose_by_fast_key(commands) : show_all_commands;
    if (choice == show_all_commands) choice = choose_in_window(commands, width);
    const bool ran = choice >= 0 && run_cmnd(commands[static_cast<std::size_t>(choice)]);
    if (zorclient_mode) di_serv_restore_codes();
    return ran;
}

int mail_util(int result) {
    do_childw({talvendir + "bin/zormail", "-r"});
    return result;
}
