// The work copy from its making to the save question, and the paint cycle of a unit in it.
#include "painter/screen/program/session.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <optional>

#include "display/process/editor.h"
#include "display/widgets/dialogs.h"
#include "display/widgets/owned_window.h"
#include "lib/scoped_value.h"
#include "lib/text.h"
#include "painter/common/text/reader.h"
#include "painter/screen/browsers/browsers.h"
#include "painter/screen/canvas/canvas.h"
#include "painter/screen/commands/paint.h"
#include "painter/screen/program/listing.h"
#include "painter/screen/program/sorting.h"
#include "painter/screen/program/source_names.h"
#include "painter/screen/program/work_copy.h"
#include "painter/screen/reading/parser.h"

namespace painter::screen {

using painter::atext;
using painter::source_range;

// Points to a local of `paint_source` and is of use only while that runs.
static work_copy* pnt_file;  // of the session
// Kept for the session because the macros are collected again each time the text is read anew.
static bool skip_include_file;

// The window stays up for as long as the caller keeps the owner. When it can't be opened the owner
// is empty, and the work goes on without it.
static window_owner show_waiting(screen_text text) {
    constexpr int rows = 4, columns = 30;
    window_owner window =
        open_owned_window(0, rows, columns, (DISP_LINES - rows) / 2, (DISP_COLS - columns) / 2, {});
    if (window) {
        disp_text(window.get(), 0, 1, 1, text_of(text));
        disp_refresh(window.get());
    }
    return window;
}

static void tell_file_error(screen_text what, const std::string& path, int reason) {
    acknowledge(text_format("%s '%s' - %s %d", text_of(what), path.c_str(), text_of(screen_text::error_word),
                            reason));
}

// In a box, where there is room for a whole path.
static void tell_not_saved(const painter::save_result& result) {
    std::string text = result.status == painter::save_status::changed_by_another
                           ? text_of(screen_text::changed_by_another)
                           : text_format("%s (%s)", text_of(screen_text::cant_create_new_file),
                                         std::strerror(result.reason));
    if (!result.kept_in.empty())
        text += text_format(" - '%s' %s", result.kept_in.c_str(), text_of(screen_text::contains_new_file));
    mess(text);
}

// Reads `errno`, so it must come straight after the call that failed.
static void tell_not_written() {
    tell_not_saved({painter::save_status::failed, errno, {}});
}

static void do_init_parse(error_reports reports) {
    const window_owner waiting =
        reports == error_reports::none ? nullptr : show_waiting(screen_text::parsing_program);
    // Macros come from the source file by its name, while the units are read from the work copy's
    // text.
    painter::collect_macros(names.splname, skip_include_file);
    painter::name_in_reports(names.splname);
    init_parse(pnt_file->text(), reports);
}

// Moves what stands before a unit's first word on its line from the front of one text to the end of another.
static void hand_over_line_start(const pnt_screen& unit, std::string& from, std::string& to) {
    const std::string start = from.substr(0, unit.column);
    if (trimmed(start).empty()) return;
    to += start;
    from.erase(0, start.size());
}

// The text of `curr_scr` reaches to the next unit.
static std::optional<source_range> range_of_unit() {
    // `curr_scr` must point into `sscr`; otherwise the search ends at the end of the list and
    // there is nothing to step to.
    const auto next =
        std::next(std::ranges::find_if(sscr, [](pnt_screen& unit) { return &unit == curr_scr; }));
    auto range = painter::cut_range(pnt_file->text(), curr_scr->line,
                                    next == sscr.end() ? painter::to_the_end : next->line);
    if (!range) {
        acknowledge(text_of(screen_text::error_loading_text));
        return std::nullopt;
    }
    // The cut is made by whole lines, so a line that two units share needs mending at both ends:
    // the next unit's line gives its start to this text, and this text gives its own start to the
    // part before.
    if (next != sscr.end()) hand_over_line_start(*next, range->after, range->text);
    hand_over_line_start(*curr_scr, range->text, range->before);
    return range;
}

static std::optional<source_range> loadtext() {
    auto range = range_of_unit();
    if (!range) return std::nullopt;
    // Replaces the shared text even when the unit is then refused for its long lines.
    atext = painter::line_store(range->text, range->first_line);
    if (atext.long_lines() == 0) return range;
    acknowledge(text_of(screen_text::line_too_long));
    return std::nullopt;
}

static std::string out_text(paint_result how) {
    if (how == paint_result::save) return atext.text();
    return sorted_text(det_word,
                       how == paint_result::sorted_by_row ? sort_order::by_row : sort_order::by_column);
}

// False after the message of a failure.
static bool store_painted(std::string new_text) {
    // An unchanged text is neither written nor read again, so `sscr` and `curr_scr` stay as they
    // are.
    if (new_text == pnt_file->text()) return true;
    window_owner waiting = show_waiting(screen_text::updating_file);
    if (pnt_file->store(std::move(new_text))) {
        do_init_parse(error_reports::none);
        return true;
    }
    // Saved at once, because closing the window may change `errno`. The window has to go before
    // the message comes up.
    const int reason = errno;
    waiting.reset();
    tell_not_saved({painter::save_status::failed, reason, {}});
    return false;
}

static bool open_work_copy() {
    const work_copy::opening result = pnt_file->open(names.splname, names.pntname);
    if (result == work_copy::opening::being_painted) acknowledge(text_of(screen_text::being_painted));
    if (result == work_copy::opening::source_unreadable)
        acknowledge(text_format("%s '%s'", text_of(screen_text::cant_open_source), names.splname.c_str()));
    if (result == work_copy::opening::not_created) tell_not_written();
    return result == work_copy::opening::done;
}

namespace {

// How a round ended: `done` gives exit status 0, `failed` ends the session with the failure
// status, and `go_on` leads back to the list of units.
enum class ending { done, failed, go_on };

}  // namespace

// The user goes on for as long as his text is in no file.
static ending re_name2spl() {
    const painter::save_result result = pnt_file->copy_back();
    if (result) return ending::done;
    tell_not_saved(result);
    // If the new text was kept in some other file the session may end, though as a failure.
    return result.kept_in.empty() ? ending::go_on : ending::failed;
}

static ending browse_units() {
    showscreens();
    if (!pnt_file->differs()) return ending::done;
    stop_exit_all();
    const int answer = ask_yes_no(screen_text::save_source_question, yes);
    // Leaving the question by a key is neither yes nor no, and goes back to the units.
    return answer == yes ? re_name2spl() : answer == no ? ending::done : ending::go_on;
}

// A source with a single unit needs no list, and is copied back without the save question.
static ending paint_only_unit() {
    curr_scr = &sscr.front();
    dopaint();
    return re_name2spl();
}

void dopaint() {
    const auto range = loadtext();
    if (!range || !parse(error_reports::then_ask)) return;
    // When storing fails, painting resumes on the text in memory. The unit isn't loaded again,
    // which would throw the user's work away. The range from before the loop still fits, as it
    // holds what surrounds the unit.
    for (bool resume = false;; resume = true) {
        const paint_result result = paint(resume);
        if (result == paint_result::discard || store_painted(range->with(out_text(result)))) return;
    }
}

bool put_behind() {
    // Set before the parse, which has to know that this unit only stands behind the painted one.
    const scoped_value only_shown(second, true);
    return loadtext() && parse(error_reports::none);
}

void doed() {
    const auto range = range_of_unit();
    if (!range) return;
    const edit_result edited = edit_text(range->text, ".spl");
    if (edited.status == edit_status::not_written)
        tell_file_error(screen_text::cant_create_work_file, edited.path, edited.reason);
    if (edited.status == edit_status::not_read)
        tell_file_error(screen_text::cant_reopen_work_file, edited.path, edited.reason);
    if (edited.status == edit_status::unchanged) acknowledge("     ");
    if (edited.status != edit_status::changed) return;
    const std::string new_text = range->with(edited.text);
    // The message comes first because it needs `errno`. The edited text is then held, so that a
    // failed write doesn't lose it, and for that reason it is passed to `store` as a copy.
    if (!pnt_file->store(new_text)) {
        tell_not_written();
        pnt_file->hold(new_text);
    }
    // Needed after either outcome, since the lines and columns in `sscr` belong to the text before
    // the edit.
    do_init_parse(error_reports::then_ask);
}

void doprint() {
    // Prints the work copy's text, with changes that aren't saved yet; the source's name only
    // decides the file's rights.
    if (const auto range = range_of_unit()) spool_listing(range->text, pnt_file->source_name());
}

int paint_source(bool skip_include_files) {
    work_copy copy;
    const scoped_value in_use(pnt_file, &copy);
    if (!open_work_copy()) return status_failed;
    skip_include_file = skip_include_files;
    do_init_parse(error_reports::then_ask);
    // A source in which no unit was found also goes to the list. If `must_backout` stops the loop
    // below while the ending is still `go_on`, the exit status tells of failure.
    ending end = sscr.size() == 1 ? paint_only_unit() : browse_units();
    while (end == ending::go_on && must_backout <= 0) end = browse_units();
    // The copy is removed after a failure too. Trouble in removing it is reported but doesn't
    // change the exit status.
    if (!copy.remove()) tell_file_error(screen_text::cant_remove, copy.name(), errno);
    return end == ending::done ? 0 : status_failed;
}

}  // namespace painter::screen
