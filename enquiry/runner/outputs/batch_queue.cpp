/*
 * Asks for a queue and a starting time, then has zorbatch queue a copy of the enquiry. The dialog
 * checks its fields one by one and turns them into options; a cancel there ends everything before
 * a file exists. Next the preprocessed text is written to a copy with the user's answers in it,
 * which may add arguments, so the command gets its arguments only afterwards. The copy is removed
 * here if the submission surely failed, and otherwise left for the job.
 */
#include "enquiry/runner/outputs/batch_queue.h"

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <optional>

#include "display/process/child_process.h"
#include "enquiry/runner/outputs/row_output.h"
#include "enquiry/runner/runner_texts.h"
#include "language/compile_messages.h"
#include "lib/descriptor.h"
#include "lib/file_contents.h"
#include "lib/site/paths.h"
#include "lib/text.h"

namespace {

// The text holds the starting value at first and the accepted answer later. The width is also the
// length to which an answer is filled up, and highest is still allowed.
struct dialog_field {
    int offset;  // from the end of the question
    int width, highest;
    runner_text refusal;
    std::string text{};
};
// These index the array and give the order in which fill_in asks, so the initial values in
// ask_queue_and_time must keep it.
enum { queue_field, hour_field, minute_field, field_count };
using dialog_fields = std::array<dialog_field, field_count>;

constexpr int title_row = 1, field_row = 2, question_column = 2;

}  // namespace

// A time may stay empty; what is given is filled up with a zero.
static bool checkisnum(dialog_field& field, bool may_be_empty) {
    std::string& text = field.text;
    if (text.empty() && may_be_empty) return true;
    // The test for digits comes first, so a sign or a blank inside is refused before the number is
    // compared.
    if (text.empty() || text.find_first_not_of("0123456789") != text.npos ||
        leading_number(text) > field.highest) {
        mess(text_of(field.refusal));
        return false;
    }
    // The text must not be longer than the width, or the unsigned subtraction would wrap;
    // read_field cuts it to that. An hour of 7 becomes 07.
    text.insert(0, static_cast<std::size_t>(field.width) - text.size(), '0');
    return true;
}

static void show_field(di_window* window, int column, const dialog_field& field) {
    di_field* const shown = define_field(di_input_field, window, 0, di_fld_underline, 1, field.width,
                                         field_row, column + field.offset);
    if (shown) activate_field(shown, field.text);
}

static int read_field(di_window* window, int column, dialog_field& field) {
    // Room for two digits and a closing zero; a field wider than 2 needs a larger array.
    std::array<char, 3> typed{};
    std::ranges::copy(field.text, typed.begin());
    const int key = di_input(window, di_fld_underline, field_row, column + field.offset, typed, field.width);
    // A positive result serves as the length of what was typed, cut to the width. With zero or
    // less the field keeps its old text.
    if (key > 0) field.text = trimmed({typed.data(), static_cast<std::size_t>(std::min(key, field.width))});
    return key;
}

// False when the user cancels.
static bool fill_in(di_window* window, dialog_fields& fields) {
    const std::string question = text_of(runner_text::which_queue);
    const int column = question_column + static_cast<int>(question.size());
    disp_text(window, 0, field_row, question_column, question);
    // Labels are placed back from the fields: with offsets 10 and 13 the six characters of the
    // time label fill 4 to 9, the hour 10 and 11, the colon 12 and the minute 13 and 14.
    disp_text(window, 0, field_row, column + fields[hour_field].offset - 6, "Time: ");
    disp_text(window, 0, field_row, column + fields[minute_field].offset - 1, ":");
    disp_text(window, 0, title_row, column + fields[hour_field].offset - 2, "HOUR");
    disp_text(window, 0, title_row, column + fields[minute_field].offset, "MINUTE");
    for (const dialog_field& field : fields) show_field(window, column, field);

    // There is no step in the loop head: a refused entry is asked again. Going back skips the
    // check, but the way forward leads through each field once more, so true means that all three
    // passed.
    for (int current = queue_field; current < field_count;) {
        dialog_field& field = fields[current];
        const int key = read_field(window, column, field);
        if (key == di_key_cancel || key == di_key_previous) return false;
        if (key >= di_key_enter || key == di_key_close) {
            if (!checkisnum(field, current != queue_field)) continue;
            show_field(window, column, field);
            ++current;
        } else if ((key == di_key_up || key == di_key_left) && current != queue_field) {
            --current;
        } else {
            disp_beep();
        }
    }
    return true;
}

// The caller must destroy the window it gets. One that was defined but can't be activated is
// destroyed here, and the result is null.
static di_window* open_window(std::uint32_t style, int height, int width, int row, int column) {
    di_window* const window = define_window(di_get_std_win(), style, height, width, row, column);
    if (window && activate_window(window) >= 0) return window;
    if (window) destroy_window(window);
    message_str(text_of(runner_text::cant_allocate_window));
    return nullptr;
}

// The options of zorbatch that say where and when the job runs.
static std::optional<arg_vector> ask_queue_and_time() {
    dialog_fields fields{{{0, 1, 3, runner_text::wrong_queue, "0"},
                          {10, 2, 23, runner_text::wrong_hour},
                          {13, 2, 59, runner_text::wrong_minute}}};
    move_err();
    const int row = di_get_curr_y();
    di_window* const window = open_window(0, 4, 70, 10, 5);
    if (!window) return {};
    const bool accepted = fill_in(window, fields);
    destroy_window(window);
    dmove(row + 1, 0);
    if (!accepted) return {};

    arg_vector options;
    const std::string &hour = fields[hour_field].text, &minute = fields[minute_field].text;
    // One part alone is completed with 00: hour 07 gives 0700, minute 30 gives 0030. With both
    // empty there is no -t at all.
    if (!hour.empty() || !minute.empty())
        options = {"-t", (hour.empty() ? "00" : hour) + (minute.empty() ? "00" : minute)};
    options.insert(options.end(), {"-b", fields[queue_field].text});
    return options;
}

// The copy stands outside this process's own temporary folder, because the job removes it; and where the
// system's start leaves it, too.
static std::string write_copy(const queued_enquiry& enquiry, std::vector<std::string>& arguments) {
    std::string name = whole_path(get_tmp_dir());
    if (name == "/tmp") name = "/var/tmp";
    const std::optional<std::string> source = file_contents(enquiry.preprocessed);
    file_descriptor file;
    // The folder goes in as a copy, because name also receives the path of the new file. An
    // unreadable source leaves the descriptor empty, so the next check catches both failures, and
    // *source is there after it.
    if (source) file = create_tmp_file(name, std::string(name), ".enq");
    if (!file) file_failure(runner_text::cant_create, name);
    const std::string text = rewrite_query(*source, enquiry.answers, arguments);
    if (write_all(file.get(), text) && file.close()) return name;
    // The message shows errno, which unlink may change.
    const int error = errno;
    unlink(name.c_str());
    errno = error;
    file_failure(runner_text::error_writing_to, name);
}

// False when the job is surely not in the queue.
static bool submit(const arg_vector& command) {
    di_window* const window = open_window(di_win_frameless, DISP_LINES - 1, DISP_COLS, 0, 0);
    if (!window) return false;
    const int status = wrun_child(command, window, 0);
    destroy_window(window);
    // A zorbatch that was ended by a signal may have queued the job already, so this counts as
    // submitted and the copy stays.
    return status != -1 && !(WIFEXITED(status) && WEXITSTATUS(status) != 0);
}

void put_in_batch(const queued_enquiry& enquiry) {
    const std::optional<arg_vector> options = ask_queue_and_time();
    if (!options) return;
    arg_vector command{talvendir + "bin/zorbatch", "-q", "q"}, arguments = enquiry.arguments;
    command.insert(command.end(), options->begin(), options->end());

    // Whoever may write the file could put something else there until the job runs.
    const std::string copy = write_copy(enquiry, arguments);
    command.push_back("-z");
    if (enquiry.is_debug) command.push_back("-x");
    if (!enquiry.authors.empty()) command.insert(command.end(), {"-a", enquiry.authors});
    command.insert(command.end(),
                   {"-f", enquiry.display_name.empty() ? enquiry.name : enquiry.display_name, copy});
    // Last and in this order, because the copy refers to them by number: after one argument of the
    // user, an answer that became an argument is $2.
    command.insert(command.end(), arguments.begin(), arguments.end());
    if (!submit(command)) unlink(copy.c_str());
}
