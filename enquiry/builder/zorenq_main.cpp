// zorenq, the enquiry builder: its command line, its start and its end. With a file it edits that one
// enquiry; without one the file manager hands it enquiries, and takes over again after each.
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <new>

#include "dbaccess/dbaccess.h"
#include "dbaccess/dictionary/dictionary.h"
#include "display/process/notifications.h"
#include "enquiry/builder/files/files.h"
#include "enquiry/builder/forms/form_parts.h"
#include "enquiry/builder/program/main_screen.h"
#include "enquiry/builder/program/program.h"
#include "language/screen_messages.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/site/session_table.h"
#include "lib/site/settings.h"
#include "lib/site/user_registration.h"
#include "lib/standard_files.h"
#include "lib/text.h"
#include "spool/user_interface.h"

namespace zorenq {

namespace {

constexpr int status_out_of_memory = -7;

struct program_end {
    int status;  // above 0: a signal
};

struct command_line {
    bool add = false;
    std::optional<std::string> file;
};

}  // namespace

[[noreturn]] static void usage(const std::string& program) {
    message("%s %s [-a] [-e directory] file.enq", text_of(builder_text::usage), program.c_str());
    tidy_up(status_failed);
}

static command_line read_command_line(const arg_vector& words) {
    command_line given;
    for (std::size_t next = 1; next < words.size();) {
        const std::string& word = words[next++];
        if (!word.starts_with('-')) {
            if (given.file) usage(words[0]);
            given.file = word;
            continue;
        }
        for (const char letter : word.substr(1)) {
            if (letter == 'a')
                given.add = true;
            else if ((letter == 'e' || letter == 's') && next < words.size())
                builder.query_directory = words[next++];
            else
                usage(words[0]);
        }
    }
    return given;
}

static void install_hooks() {
    hooks.texts = builder_texts;
    install_user_interface();
    db_install_hooks();
    hooks.tidy_up = [](int status) { throw program_end{status}; };
    hooks.give_help = give_help;
    show_reports_on_screen();
}

static void start_program(const std::string& program) {
    get_talven();
    end_tidily_on_signals();
    init_disp_int();
    zor_ctrl();
    zor_user();
    if (!(zoruser_flags & (right_odbc | right_developer))) security = 1;

    const std::string editor = environment_text("EDIT");
    builder.editor = editor.empty() ? talvenbin + "zorwp" : editor;
    builder.runner = talvenbin + "zorsql";
    builder.query_directory = builder.data_directory = current_directory();
    if (builder.data_directory.empty()) {
        message("getcwd: %s", std::strerror(errno));
        tidy_up(status_failed);
    }
    zor_utab(std::string(base_name(program)), builder.data_directory);
}

// The file to edit, which is asked for and created when it is a directory, is missing, or is to be added and
// has a text already.
static std::optional<std::string> settle_file(std::string path, bool add) {
    if (path.ends_with('/') || path.ends_with('\\')) return askfile(path);
    if (!path.ends_with(enquiry_extension)) path += enquiry_extension;
    std::error_code error;
    if (std::filesystem::exists(path, error) && !(add && !std::filesystem::is_empty(path, error)))
        return path;
    return askfile(path);
}

static void edit_file(di_window* window, const std::string& path, bool add) {
    const std::optional<std::string> settled = settle_file(path, add);
    if (!settled) return;
    enquiry_path = *settled;
    to_open = dict_opens_objects | dict_opens_fields | dict_opens_records | dict_opens_keys |
              dict_opens_documentation;
    open_dict("", true);
    edit_enquiry(window);
}

// An enquiry that is given up or interrupted leads back to the list. Other signals end the program.
static void run_file_manager(di_window* window) {
    for (;;) {
        close_dict();
        disp_clear(window);
        const std::optional<std::string> path = file_manager();
        if (!path) return;
        try {
            edit_file(window, *path, false);
        } catch (const program_end& end) {
            if (end.status > 0 && end.status != SIGINT && end.status != SIGQUIT) throw;
            ackmsg();
        }
    }
}

static int run(const arg_vector& words) {
    try {
        start_program(words[0]);
        const command_line given = read_command_line(words);
        di_window* const window = di_get_std_win(text_of(builder_text::program_title));
        if (!window)
            info_str(text_of(builder_text::cant_define_window));
        else if (given.file)
            edit_file(window, *given.file, given.add);
        else
            run_file_manager(window);
        return 0;
    } catch (const std::bad_alloc&) {
        tell_user(builder_text::out_of_memory);
        return status_out_of_memory;
    }
}

// A further signal, or a failure, can come back here from inside a step. The steps behind it are still taken.
[[noreturn]] static void leave(int status) {
    static constexpr void (*steps[])() = {[] { close_dict(); }, end_disp_int, end_utab,
                                          [] { io_terminate(0); }};
    static const int first_status = status;
    static std::size_t taken = 0;
    hooks.tidy_up = leave;
    while (taken < std::size(steps)) steps[taken++]();
    std::exit(first_status);
}

}  // namespace zorenq

int main(int count, char** words) {
    fill_standard_files();
    zorenq::install_hooks();
    int status = 0;
    try {
        status = zorenq::run(count > 0 ? arg_vector(words, words + count) : arg_vector{"zorenq"});
    } catch (const zorenq::program_end& end) {
        status = end.status;
    }
    zorenq::leave(status);
}
