#include "language/compile_messages.h"

#include <fcntl.h>

#include <cstdio>
#include <filesystem>
#include <memory>

#include "language/error_file.h"
#include "language/scanner.h"
#include "lib/file_rights.h"
#include "lib/new_file.h"
#include "lib/program_hooks.h"
#include "lib/text.h"

namespace {

constexpr err_table_entry messages[] = {
#define COMPILE_MESSAGE(number, name, text, argument) {text, message_argument::of_##argument},
#include "language/compile_messages.inc"
#undef COMPILE_MESSAGE
};
static_assert(std::size(messages) == ce_form_entry_required + 1);

constexpr const char* kinds[] = {"INFO ", "WARNING ", "ERROR ", "FATAL "};
enum message_kind { information, warning_message, error_message, fatal_error };

struct file_closer {
    void operator()(std::FILE* file) const { std::fclose(file); }
};

}  // namespace

static std::unique_ptr<std::FILE, file_closer> err_file;
static bool err_file_line_open = false;  // something was written, so the next report needs a line break first

static void print_on_stdout(std::string_view text) {
    std::fwrite(text.data(), 1, text.size(), stdout);
}

static bool on_screen() {
    return err_screen_form && err_print == err_screen_form->print;
}

static void finish_line() {
    if (on_screen())
        err_screen_form->shown();
    else
        std::fflush(stdout);
}

static void write_err_file(std::string_view text) {
    if (!err_file) return;
    std::fwrite(text.data(), 1, text.size(), err_file.get());
    std::fflush(err_file.get());
    err_file_line_open = true;
}

// Without detours through "." and "..", but with those that lead out of the current directory: editors go to
// the place that a report names. The preprocessor's names stand in quotes.
static std::string plain_source_name(const std::string& source) {
    const bool quoted = source.size() > 1 && source.front() == '"';
    const std::string name = quoted ? source.substr(1) : source;
    return (quoted ? "\"" : "") + std::filesystem::path(name).lexically_normal().string();
}

// Shows a message and returns the line that it names.
static int report(message_kind kind, std::string_view text, std::string_view argument) {
    int line = lineno;
    const std::string* source = &gw_source;
    // A word that the parser handed back belongs to what comes next: the one before it is to blame.
    if (argument.data() == word.data() && gwflag & gw_again) {
        argument = prev_word;
        line = prev_lineno;
        source = &prev_source;
    }
    argument = before_nul(argument);  // SPACE is a text of one NUL
    std::string shown = kinds[kind];
    shown.append(" ").append(text);
    if (one_line_error) {
        if (!argument.empty()) shown.append(" - ").append(argument);
        err_print(shown);
        return line;
    }
    if (!argument.empty()) shown.append(" - '").append(argument).append("'");
    if (line > 0) shown.insert(0, "line " + std::to_string(line) + ": ");
    if (!source->empty()) shown.insert(0, plain_source_name(*source) + ", ");
    move_err();
    write_err(shown);
    finish_line();
    return line;
}

static std::string_view argument_of(int number) {
    return messages[number].argument == message_argument::of_word ? word : errword;
}

const std::span<const err_table_entry> err_table{messages};

std::string gw_err_file;
std::string errword;
bool one_line_error = false;
bool no_warnings = false;
bool no_informational = false;
int errflg = 0;
int error_cnt = 0;
err_printer err_print = print_on_stdout;
const err_screen* err_screen_form = nullptr;

static mode_t err_file_mode = 0666;

void keep_messages_as_private_as(const std::string& source) {
    err_file_mode = mode_of_copy(source, gw_err_file);
}

std::string pass_source(const held_file& source) {
    fcntl(source.file.get(), F_SETFD, 0);
    return "-f" + std::to_string(source.file.get());
}

void write_err(std::string_view text) {
    err_print(text);
    if (!err_file && !gw_err_file.empty()) {
        const narrower_mask mask(err_file_mode);
        file_descriptor file = open_to_append(gw_err_file);
        if (file) err_file.reset(fdopen(file.release(), "a"));
        err_file_line_open = false;
    }
    write_err_file(text);
}

void move_err() {
    if (one_line_error) return;
    if (err_file_line_open) write_err_file("\n");
    if (on_screen())
        err_screen_form->next_line();
    else
        err_print("\n");
}

void close_err_file() {
    if (err_file_line_open) write_err_file("\n");
    err_file.reset();
    err_file_line_open = false;
}

int err_msg(std::string_view text, std::string_view argument) {
    const int line = report(error_message, text, argument);
    if (errflg == 0) errflg = line > 0 ? line : -1;
    if (++error_cnt > most_errors && !one_line_error) {
        move_err();
        write_err("Error limit exceeded - aborting");
        finish_line();
        tidy_up(-1);
    }
    return -1;
}

int warn_msg(std::string_view text, std::string_view argument) {
    if (!no_warnings) report(warning_message, text, argument);
    return 0;
}

int inform_msg(std::string_view text, std::string_view argument) {
    if (!no_warnings && !no_informational) report(information, text, argument);
    return 0;
}

void abort_msg(std::string_view text, std::string_view argument) {
    ++error_cnt;
    errflg = -1;
    report(fatal_error, text, argument);
    tidy_up(-1);
}

int outerr(int number) {
    return err_msg(messages[number].text, argument_of(number));
}
int outerr_ex(int number, std::string_view argument) {
    return err_msg(messages[number].text, argument);
}
int warning(int number) {
    return warn_msg(messages[number].text, argument_of(number));
}
int inform(int number) {
    return inform_msg(messages[number].text, argument_of(number));
}
void aborterr(int number) {
    abort_msg(messages[number].text, argument_of(number));
}
