// The questions that begin a new enquiry, the one of Find, and the confirmation box.
#include <unistd.h>

#include <algorithm>
#include <filesystem>

#include "enquiry/builder/files/files.h"
#include "enquiry/builder/files/name_list.h"
#include "enquiry/builder/forms/form_parts.h"
#include "enquiry/builder/model/reader.h"
#include "enquiry/builder/program/program.h"
#include "enquiry/common/picking/answers.h"
#include "enquiry/common/picking/questions.h"
#include "lib/character_columns.h"
#include "lib/letter_case.h"
#include "lib/new_file.h"

namespace zorenq {

using enum builder_text;

// Asks its questions in windows of their own and turns the answers into a path, a kind of
// statement or a yes or no. For a new enquiry a typed name passes through path_for, which
// completes and checks it, and then through create, which asks, writes the file and makes it the
// current enquiry_file. When either of them gives up, askfile offers the name again, so it ends
// with a file written or with the user leaving.
constexpr int longest_file_name = 14;
constexpr int heading_column = 31, name_row = 3, question_row = 5, answer_column = 38;

static bool exists(const std::string& path) {
    return ::access(path.c_str(), F_OK) == 0;
}

// None, after a message, when it can't be an enquiry's.
static std::optional<std::string> path_for(std::string name) {
    // The dot is looked for in the last part of the path, so a dot in a directory's name doesn't
    // stand in for the extension.
    if (base_name(name).find('.') == std::string::npos) name += enquiry_extension;
    // A bare name goes into the query directory; a name that brings a directory of its own is kept
    // as it was typed.
    const std::string path =
        base_name(name) == name ? make_absolute_file(builder.query_directory, name) : name;
    // The limit of 14 columns counts the extension and holds for new files; an existing file with
    // a longer name can still be chosen.
    if (!path.ends_with(enquiry_extension))
        message("%s '%s'", text_of(extension_must_be), std::string(enquiry_extension).c_str());
    else if (!exists(path) && text_columns(base_name(path)) > longest_file_name)
        message_str(text_of(file_name_too_long));
    else
        return path;
    return std::nullopt;
}

static bool may_write(const std::string& path) {
    // An existing file needs to be writable itself. A new one needs a directory that can be
    // written and searched, and an empty parent path stands for the current directory.
    if (exists(path)) return ::access(path.c_str(), W_OK) == 0;
    const std::string directory = std::filesystem::path(path).parent_path();
    return ::access(directory.empty() ? "." : directory.c_str(), W_OK | X_OK) == 0;
}

static void ask_on_row(di_window* window, int column, std::string_view question) {
    disp_clear_area(window, question_row, 1, 1, window->width - 2, di_clear_all);
    disp_text(window, 0, question_row, column, question);
}

// Asks whether to, and for the comment. Nothing is written before the last answer: who goes back or cancels
// finds an old file whole.
static bool create(di_window* window, const std::string& path) {
    const bool is_new = !exists(path);
    ask_on_row(window, is_new ? 2 : 7, text_of(is_new ? create_question : overwrite_question));
    // Anything but a clear yes, leaving the question included, ends here with the file untouched.
    if (getyn(window, question_row, answer_column, is_new) != 1) return false;
    if (may_write(path)) {
        ask_on_row(window, 2, text_of(file_comment_prompt));
        std::string comment;
        const int key = getdanswer(window, question_row, 12, 0, "", comment);
        if (key == di_key_up || key == di_key_previous || key == di_key_cancel) return false;
        // The comment becomes one line of the enquiry's text: "sales" is stored as "//sales",
        // while "//sales" keeps its own slashes. An empty answer stays empty and gives an empty
        // file.
        if (!comment.empty()) comment = (comment.starts_with("//") ? "" : "//") + comment + '\n';
        source_file made{path, comment, held_file(path)};
        // enquiry_file changes after the write has succeeded, so a failure leaves the current
        // enquiry in place and falls through to the message below.
        if (replace_held_file(made.held, comment)) return enquiry_file = std::move(made), true;
    }
    message("%s '%s'", text_of(cant_create_file), path.c_str());
    return false;
}

std::optional<std::string> askfile(std::string_view preset) {
    std::string name(base_name(preset));
    // What precedes the name, less its slash, is the directory: "a/x" gives "a". For "/x" the
    // length is 1, and the maximum keeps the slash that is the root itself.
    if (const std::size_t length = preset.size() - name.size(); length > 0)
        builder.query_directory = preset.substr(0, std::max<std::size_t>(length - 1, 1));
    const window_owner window = open_wide_window(7, 16);
    if (!window) return std::nullopt;
    disp_text(window.get(), title_look, 1, heading_column, text_of(addition_heading));
    disp_text(window.get(), 0, name_row, 5, text_of(file_name_prompt));
    for (;;) {
        // An empty question wipes what a refused round has left on the row.
        ask_on_row(window.get(), 2, "");
        const answer_series series;
        // The same string is the preset and the answer, so after a refusal the user corrects the
        // last entry instead of typing it again.
        const int result = getanswer(window.get(), name_row, answer_column, 0, name, name);
        if (result == di_key_up) continue;
        if (result < 0) return std::nullopt;
        const auto path = path_for(std::string(trimmed(name)));
        if (path && create(window.get(), *path)) return path;
    }
}

statement_kind ask_type_enquiry() {
    constexpr int rows = 6;
    const window_owner window = open_wide_window(rows, 17);
    if (!window) return statement_kind::none;
    disp_box(window.get(), 0, 0, 0, rows, window->width);
    disp_text(window.get(), title_look, 1, heading_column, text_of(addition_heading));
    disp_text(window.get(), 0, 3, 2, text_of(kind_question));
    for (;;) {
        std::string answer;
        const answer_series alone;
        const int result = getdanswer(window.get(), 3, 69, 1, "S", answer);
        if (result == di_key_up || result == di_key_down) continue;
        if (result <= 0) return statement_kind::none;
        // An unknown letter gets a message and the question comes again; just the first letter
        // counts, in either case.
        switch (lower_case(answer)[0]) {
            case 's': return statement_kind::select;
            case 'u': return statement_kind::update;
            case 'i': return statement_kind::insert;
            case 'd': return statement_kind::remove;
            default: message_str(text_of(kind_letters));
        }
    }
}

constexpr question_texts questions = {static_cast<int>(cant_define_window), static_cast<int>(yes_help),
                                      static_cast<int>(no_help), static_cast<int>(cancel_help)};

std::optional<std::string> ask_name_to_find(std::string_view prompt) {
    const answer_series alone;
    return ask_name(questions, prompt);
}

int confirm(std::string_view text, bool yes_preselected) {
    return ask_confirmation(questions, {}, text, yes_preselected);
}

}  // namespace zorenq
