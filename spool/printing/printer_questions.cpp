// What a print job may have to ask its user: whether the right stationery is in the printer, and whether to
// go on waiting for a printer that another job has.

#include <cerrno>
#include <thread>

#include "display/display.h"
#include "display/text_width.h"
#include "lib/program_hooks.h"
#include "lib/site/processes.h"
#include "lib/text.h"
#include "spool/form_types.h"
#include "spool/printing/device_lock.h"
#include "spool/printing/internal.h"

// The time between two attempts at a lock. With five silent checks about ten seconds pass before
// lock_device asks the user. The tests shorten it to a millisecond.
std::chrono::milliseconds device_lock_pause{2000};

// One letter, in upper case. Enter alone gives the one offered, a user who backs out says 'N'.
static char ask_letter(di_window* window, int row, int col, char offered) {
    char typed[2] = {offered, 0};
    const int key = di_input(window, 0, row, col, typed, 1);
    // Backing out outranks whatever has been typed, and must_backout ends the question even if the
    // key itself was an ordinary one.
    if (key == di_key_cancel || key == di_key_previous || must_backout) return 'N';
    map2upper(typed);
    return key > 0 ? typed[0] : offered;
}

// Without a window the question can't be put, and the answer is false, so the job is refused
// instead of printing on unknown paper.
static bool user_has_loaded_it(const std::string& loaded) {
    constexpr int height = 5, width = 78, top = 4, left = 1, longest_shown = 24;
    di_window* window = define_window(nullptr, 0, height, width, top, left);
    if (!window || activate_window(window) < 0) {
        if (window) destroy_window(window);
        message("Error allocating window");
        return false;
    }
    const std::string_view question = lang_trans(common_text::form_question);
    disp_text(window, 0, 1, 0,
              std::string(lang_trans(common_text::loaded_form)).append(text_of_width(loaded, longest_shown)));
    disp_text(window, 0, 2, 0, lang_trans(common_text::other_form_needed));
    disp_text(window, 0, 3, 0, question);
    char answer;
    // Nothing is offered here, so Enter alone gives 0 and the question comes again: the user has
    // to type Y or N. Backing out counts as N and ends the loop.
    while (true) {
        helpline = lang_trans(common_text::form_help);
        answer = ask_letter(window, 3, text_width(question) + 1, 0);
        if (answer == 'Y' || answer == 'N') break;
        message_str(lang_trans(common_text::y_or_n_only));
    }
    destroy_window(window);
    return answer == 'Y';
}

static bool record_form_type(const std::string& printer, std::string_view form_type) {
    const form_type_status status = write_form_type(printer, form_type);
    if (status == form_type_status::done) return true;
    // Saved first, as the calls that build the message could change errno.
    const int error = errno;
    format_message2(
        status == form_type_status::seek_failed ? "Error %d seeking on '%s'" : "Error %d writing to '%s'",
        error, form_types_path().c_str());
    return false;
}

static bool user_waits_on(const std::string& in_use) {
    // In a batch run nobody can answer, so the job gives up the printer instead of waiting without
    // end.
    if (_batched) return false;
    const std::string question = in_use + " RETRY (Y/N)?";
    disp_beep();
    info_str(question);
    di_window* line = _msg_win ? _msg_win : std_win;
    if (!line) return false;
    const int col = std::min(text_width(question) + 1, line->width - 2);
    return ask_letter(line, line->height - 1, col, 'Y') != 'N';
}

bool stationery_is_loaded(const std::string& printer, std::string_view form_type) {
    constexpr int least_cols = 80, least_lines = 24;
    const std::string_view needed = form_type.empty() ? "<none>" : recorded_form_type(form_type);
    const loaded_form loaded = read_form_type(printer);
    if (loaded.status == form_type_status::no_access)
        format_message2("No access to form type file '%s'", form_types_path().c_str());
    // A form type file that can't be read does not stop the printing; with no access the user has
    // at least been told.
    if (loaded.status != form_type_status::done || loaded.form_type == needed) return true;
    if (loaded.form_type) {
        // Where nobody is asked, nobody has changed the paper: the record stays.
        if (_batched || DISP_COLS < least_cols || DISP_LINES < least_lines) return true;
        if (!user_has_loaded_it(*loaded.form_type)) return false;
    }
    // Reached without a question when the printer has no record yet, so its first job decides what
    // is recorded. If the record can't be written, the job is refused.
    return record_form_type(printer, needed);
}

file_descriptor lock_device(const std::string& name, const printer_entry& printer) {
    constexpr int silent_checks = 5;
    // Built anew for each use, since the lock may have passed to another owner during the wait.
    const auto in_use = [&] {
        return "PRINTER " + name + " (" + printer.dev + ") IS IN USE" + name_of_owner(printer.lock);
    };
    file_descriptor lock;
    bool trying = true, waited = false;
    for (int checks = 0; trying && !(lock = take_device_lock(printer.lock));) {
        // EEXIST means that another job has the printer, which may pass. Any other error would
        // come back at each attempt, so the loop ends with an empty descriptor.
        if (errno != EEXIST) {
            format_message2("Can't create printer lock file '%s' (errno=%d)", printer.lock.c_str(), errno);
            trying = false;
        } else if (checks == silent_checks) {
            // Five failed attempts each end in a pause, and the sixth comes here. After a yes the
            // count starts again, so the next failure shows the in-use line once more and five
            // further pauses follow.
            checks = 0;
            trying = user_waits_on(in_use());
        } else {
            if (checks++ == 0) info_str(in_use());
            waited = true;
            std::this_thread::sleep_for(device_lock_pause);
        }
    }
    if (waited) clrmsg();
    return lock;
}
