// The message area of zorcopy, its log, and how a run ends.
#include "dbutil/copy/copy_run.h"

#include <fcntl.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <fstream>
#include <utility>

#include "dbaccess/dictionary/dictionary.h"
#include "display/display.h"
#include "display/process/notifications.h"
#include "lib/descriptor.h"
#include "lib/file_rights.h"
#include "lib/program_hooks.h"
#include "lib/site/error_log.h"
#include "lib/site/session_table.h"
#include "lib/text.h"

namespace zorcopy {

object_troubles troubles;
// The worst level of the run. It never goes down, and end_run makes it the exit status.
static exit_level level_so_far = level_clean;

void raise_level(exit_level level) {
    level_so_far = std::max(level_so_far, level);
}

void note_warning() {
    // With pausing::never nobody looks at the screen, so no warning is noted. note_loss sets its
    // own flag regardless.
    troubles.warning |= settings.dontstop != pausing::never;
}

void note_loss() {
    troubles.loss = true;
    note_warning();
}

void note_fatal(exit_level level) {
    troubles.fatal = true;
    raise_level(level);
}

// --- the screen

constexpr int first_row = 3, last_row = 21;
// Starts one above the area, because next_row counts up before a message is written.
static int messno = first_row - 1;  // the row of the last message
static bool shows_progress = false;
static std::ofstream log;

void start_display() {
    disp_clear(di_get_std_win("ZORCOPY"));
}

void show_heading(tx heading) {
    constexpr int dictionary_end = 72, directory_end = 67;
    const auto before = [](int column, const std::string& text) {
        // The start of the label, chosen so that the text behind it ends in a fixed column. A
        // dictionary name of 3 letters gives 69; with the 6 characters of "Dict: " it fills
        // columns 75 to 77.
        return std::max(column - static_cast<int>(text.size()), 0);
    };
    disp_clear(std_win);
    disp_text(std_win, 0, 0, 1, text_of(heading));
    disp_text(std_win, 0, 0, before(dictionary_end, settings.dict), "Dict: " + settings.dict);
    disp_text(std_win, 0, 1, before(directory_end, home),
              lang_trans(common_text::directory_label) + (" " + home));
}

static void press_ok() {
    // Set only while the key is awaited.
    msgflag = 1;
    press_return(std_win);
    msgflag = 0;
}

// Unlike press_ok this can throw `stopped`. next_row and end_run use press_ok, so a full screen or
// the end of the run doesn't throw.
void wait_for_return() {
    press_ok();
    check_signals();
}

void clear_messages() {
    disp_clear_area(std_win, first_row, 0, last_row - first_row + 1, std_win->width, di_clear_all);
    messno = first_row - 1;
}

static void next_row() {
    shows_progress = false;
    // Row 21 is the last one. After a pause, if there is one, the area is cleared and the next
    // message goes to row 3.
    if (messno >= last_row) {
        const bool in_trouble = troubles.warning || troubles.fatal;
        if (settings.dontstop == pausing::always || (settings.dontstop != pausing::never && in_trouble))
            press_ok();
        clear_messages();
    }
    ++messno;
}

void mess_nolog(const std::string& text) {
    if (settings.is_child()) return;
    next_row();
    // An empty text has already used up its row, which makes the blank line.
    if (text.empty()) return;
    disp_text_sz(std_win, 0, messno, 0, text, _batched ? static_cast<int>(text.size()) : std_win->width);
    disp_refresh(std_win);
    disp_flush();
}

static void tell(const std::string& text) {
    // Written before the screen part, which may wait for a key, and which shows nothing at all in
    // a child.
    if (log.is_open()) log << text << '\n';
    mess_nolog(text);
}

void mess(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    const std::string text = text_vformat(format, arguments);
    va_end(arguments);
    tell(text);
}

void blank_line() {
    tell("");
}

void end_progress() {
    // The flag is reset at the same time, so a second call doesn't move up another row.
    if (std::exchange(shows_progress, false)) --messno;
}

void show_progress(const std::string& text) {
    // Goes one row up, and mess_nolog one down again: a line on row 7 is replaced on row 7. The
    // flag is set last because next_row clears it.
    end_progress();
    mess_nolog(text);
    shows_progress = true;
}

// Gives the key code, or above 0 the length of the answer.
static int ask_in_column(int column, std::string& answer, int length) {
    // One more than the answer may have, for the end mark.
    answer.resize(static_cast<std::size_t>(length) + 1, '\0');
    const int key = di_input(std_win, 0, messno, column, answer, length);
    check_signals();
    // A key code below 0 leaves an empty answer, so ask_yes takes it as no.
    answer.resize(static_cast<std::size_t>(std::max(key, 0)));
    return key;
}

bool read_answer(std::string& answer, int length) {
    next_row();
    answer.clear();
    // Only cancelling gives false; an empty answer can come with true.
    return ask_in_column(0, answer, length) != di_key_cancel;
}

bool ask_yes(std::string question) {
    constexpr int answer_column = 78;
    constexpr std::size_t room = answer_column - 1, kept_start = 20;
    const std::string gap = "...";
    // Cuts to exactly 77 characters: of 100, 26 are taken out from position 20 on and 3 dots put
    // in.
    if (question.size() > room) question.replace(kept_start, question.size() + gap.size() - room, gap);
    next_row();
    disp_text_sz(std_win, 0, messno, 0, question, room);
    std::string answer = "N";
    ask_in_column(answer_column, answer, 1);
    return answer == "y" || answer == "Y";
}

// --- the log

constexpr char log_name[] = "zorcopy.log";

static void rename_old_logs() {
    constexpr int oldest = 9;
    const auto name = [](int age) { return log_name + (age > 0 ? std::to_string(age) : ""); };
    std::remove(name(oldest).c_str());
    // From the oldest down, so that no name is still in use when the next log moves there: 8
    // becomes 9 first, and zorcopy.log becomes zorcopy.log1 last. Logs that don't exist are passed
    // over.
    for (int age = oldest; age > 0; --age) std::rename(name(age - 1).c_str(), name(age).c_str());
}

bool open_log() {
    if (!settings.is_child()) rename_old_logs();
    const file_descriptor file = create_for_user_alone(settings.is_child() ? settings.tmp_logname : log_name);
    if (!file) return false;
    // Opens the very file just created, not whatever has its name by now. The stream has a
    // descriptor of its own, so `file` may close on return.
    log.open("/proc/self/fd/" + std::to_string(file.get()));
    // A child's log gets no heading, since the parent repeats its lines among its own messages.
    if (log && !settings.is_child()) {
        const char* const work = settings.unloaddata ? "UNLOADING DATA"
                                 : settings.loads()  ? "LOADING DATA"
                                                     : "UPDATING DATA FOR NEW VERSIONS";
        log << "ZORCOPY LOG FILE - " << work << "\nDictionary " << settings.dict << "\nDirectory " << home
            << "\n\n";
    }
    return log.is_open();
}

void log_time(tx label) {
    if (log.is_open()) log << text_of(label) << ' ' << system_date_text(std::time(nullptr));
    flush_log();
}

// A disk that was full may have room again.
void flush_log() {
    // After a failed write the stream would ignore everything until its error state is cleared.
    log.clear();
    if (log.is_open()) log.flush();
}

// --- the end

void catch_signals() {
    back_out_on_signals();
    set_alarm_proc(note_stop_signal);
    std::signal(SIGXFSZ, SIG_IGN);  // a file that may not grow is a write error
}

void check_signals() {
    // Called at points where leaving is possible; the exception lets destructors tidy up on the
    // way out.
    if (stop_signal != 0) throw stopped{stop_signal};
}

void allow_input_again(int signal_number) {
    // After SIGHUP the terminal may be gone, so input stays closed.
    if (signal_number != SIGHUP) must_backout = 0;
}

void end_run(int status) {
    static bool ending = false;  // closing something may fail and lead here again
    if (!std::exchange(ending, true)) {
        close_dict();
        if (log.is_open()) {
            // Closed before the message that names it, so the file is complete by then.
            log.close();
            mess_nolog(text_of(tx::log_created));
        }
        // Without a window there is nothing to wait at. With pausing::never it still waits when
        // `status` itself is level_error, but not for an error that only raise_level knows.
        if (std_win && (settings.dontstop != pausing::never || status == level_error)) press_ok();
        end_disp_int();
        io_terminate(status);
        end_utab();
    }
    // A status below 0 goes out unchanged. Otherwise the worse of the two counts, and in a child
    // this is what child_has_ended reads.
    std::exit(status < 0 ? status : std::max<int>(status, level_so_far));
}

}  // namespace zorcopy
