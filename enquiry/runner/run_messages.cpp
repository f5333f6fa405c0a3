// Progress lines, and the reports of the errors that end a run.
#include <algorithm>
#include <cerrno>
#include <cstdio>

#include "dbaccess/dbaccess.h"
#include "display/text_width.h"
#include "enquiry/runner/run.h"
#include "enquiry/runner/runner_texts.h"
#include "language/compile_messages.h"
#include "language/screen_messages.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/table/table_format.h"
#include "lib/values/value_format.h"
#include "runtime/program/database_error.h"

static bool is_line_open;  // on standard error: compile reports don't end theirs

// Also serves as `err_print` when there is no window, so compile reports pass through here and
// `is_line_open` stays right for them too.
static void print_error(std::string_view text) {
    // An empty text leaves the state as it was, and back() must not be called on it.
    if (!text.empty()) is_line_open = text.back() != '\n';
    std::fwrite(text.data(), 1, text.size(), stderr);
    std::fflush(stderr);
}

// The newline goes through print_error, which clears `is_line_open`, so a second call adds no
// empty line.
void end_compile_reports() {
    if (is_line_open) print_error("\n");
}

void show_line(const std::string& text, bool highlighted) {
    if (!run.has_window()) return;
    move_err();
    dtext(highlighted ? di_fld_bold | di_fld_dim : 0, text);
    drefresh();
}

void show_note(const std::string& text) {
    if (run.has_window())
        message_str(text, false);
    else
        print_error(text + '\n');
}

void show_failure(const std::string& text) {
    // The text is passed as an argument and not as the format, so a percent sign in it, say from a
    // file name, is shown as it is.
    if (run.has_window())
        dispmsg("%s", text.c_str());
    else
        print_error(text + '\n');
    // The failure has been shown, so end_enquiry need not ask for another key.
    run.no_pause = true;
}

// The status of -1 reaches the parent process as 255.
void fail(const std::string& text) {
    show_failure(text);
    end_enquiry(-1);
}

// --- boxes ---

[[noreturn]] static void error_box(runner_text title, std::vector<std::string> lines) {
    constexpr int first_cleared = 2, title_row = 6;
    // Title and empty line go on top of the caller's lines, on the screen as well as on standard
    // error.
    lines.insert(lines.begin(), {text_format("*** %s ***", text_of(title)), ""});
    // An error may come before the window has been opened, so `std_win` is tested as well.
    if (!run.has_window() || !std_win) {
        for (const std::string& line : lines) print_error(line + '\n');
        end_enquiry(-1);
    }
    disp_clear_area(std_win, first_cleared, 0, std_win->height - first_cleared, std_win->width, di_clear_all);
    disp_beep();
    int row = title_row;
    for (const std::string& line : lines) disp_text(std_win, 0, row++, 1, line);
    // The box itself doesn't wait. At a terminal the pause in end_enquiry gives time to read it,
    // so an earlier `no_pause` is overruled; a batch run has nobody to wait for.
    run.no_pause = _batched;
    end_enquiry(-1);
}

// The record's first key; or of a duplicate its unique ones, since one of these refuses it.
static void dumpkey(query_object& object, bool is_duplicate, std::vector<std::string>& lines) {
    constexpr field_desc longest_text = 39;
    if (object.layout.keys.empty()) return;
    // INSERT builds its record in the buffer of the file, while records that were read are in the
    // cursor of their object.
    const std::uint8_t* const record =
        &object == enquiry.statement().target ? object.file->record() : object.cursor.record();
    lines.push_back(text_format("%s    :", text_of(runner_text::key_is)));
    for (const object_key& key : object.layout.keys) {
        if (is_duplicate ? !(key.flags & key_rec::unique) : &key != &object.layout.keys.front()) continue;
        for (const object_key_part& part : key.parts) {
            const object_field& field = *object.layout.find(part.field);
            // A text is cut to 39, but the descriptor of a number says how it is stored and must
            // stay as it is.
            const field_desc shown = is_numeric(field.desc) ? field.desc : std::min(field.desc, longest_text);
            lines.push_back("    " + std::string(field.name) + ": " +
                            fmt_fld(record + field.offset, shown, field.type));
        }
    }
}

static void report_ioerror(std::string_view operation, const object_info* file, int error, bool show_key) {
    // An error of -1 means that the caller has no code. It is then taken from `iserrno` if that is
    // positive, else from `errno`, and before any other call could change them.
    if (error == -1) error = iserrno > 0 ? iserrno : errno;
    const std::string status = database_error_text(error);
    std::vector<std::string> lines{text_of(runner_text::operation) + (" : " + std::string(operation))};
    // The object is found by the address of its file. A null file would match an object that has
    // none open, hence the test of `file` below.
    const auto object = std::ranges::find(enquiry.objects, file, &query_object::file);
    const bool is_known = file && object != enquiry.objects.end();
    if (is_known) {
        // A suffix below a blank, such as 0, is shown as a blank, so that no control character
        // gets into the line.
        lines.push_back(text_of(runner_text::object) + ("    : " + object->name));
        lines.push_back(text_of(runner_text::file) + ("      : " + swap_environ(object->layout.file)));
        lines.push_back(
            text_format("%s   : %c", text_of(runner_text::version), std::max(object->layout.suffix, ' ')));
    } else {
        show_note(text_of(runner_text::no_object_name));
    }
    lines.push_back(text_of(runner_text::status) + ("    : " + status));
    // The key is read from the object's record, so it can't be shown for an unknown file.
    if (is_known && show_key) dumpkey(*object, error == ISERR_DUPLICATE, lines);
    error_box(runner_text::io_error, lines);
}

void suberror(const query_field& field, long subscript) {
    error_box(runner_text::subscripting_error,
              {text_format("%s      : %s", text_of(runner_text::field_name), field.name.c_str()),
               text_format("%s : %ld", text_of(runner_text::subscript_value), subscript)});
}

static void report_miscerror(const std::string& text) {
    constexpr std::size_t longest = 79;
    // With the empty line given here the title is in row 6 and the text in row 9; the text is cut
    // to a width of 79.
    error_box(runner_text::miscellaneous_error, {"", std::string(text_of_width(text, longest))});
}

// Needs the command line to have been read, because has_window() depends on the destination, the
// HTML form and the options.
void install_enquiry_reports() {
    hooks.ioerror = report_ioerror;
    hooks.miscerror = hooks.execerror = report_miscerror;
    if (run.has_window()) {
        err_start = 2;
        // On a screen of 24 lines the reports end at 21 at the latest; a lower limit that was set
        // before is kept.
        err_end = std::min(err_end, DISP_LINES - 3);
        show_reports_on_screen();
    } else {
        err_print = print_error;
        hooks.message = show_note;
    }
}
