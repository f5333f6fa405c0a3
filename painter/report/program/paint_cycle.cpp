// One visit to the canvas: a range is loaded, laid out, painted and saved.
#include <utility>

#include "painter/report/canvas/canvas.h"
#include "painter/report/canvas/paint.h"
#include "painter/report/dialogs/dialogs.h"
#include "painter/report/model/texts.h"
#include "painter/report/program/source.h"
#include "painter/report/reading/parser.h"

namespace painter::report {

// Puts the sections into `atext`. None, after a message, when they can't be painted.
static std::optional<source_range> loadtext(const section_range& sections) {
    std::optional<source_range> range = lines_of(sections);
    if (range) atext = line_store(range->text, range->first_line);
    session.changed = false;
    if (range && atext.size() <= most_text_lines && atext.long_lines() == 0) return range;
    dispmsg("%s", text_of(!range                           ? pnt_text::error_loading
                          : atext.size() > most_text_lines ? pnt_text::too_many_lines
                                                           : pnt_text::line_too_long));
    return std::nullopt;
}

static paint_answer paint_in_window() {
    for (;;) {
        const window_owner window =
            open_dialog(mode_row + 1, session.screensize, 0, 0, text_of(pnt_text::program_title));
        if (!window) return paint_answer::discard;
        const paint_answer answer = paint(window.get());
        if (!std::exchange(session.changesize, false)) return answer;
    }
}

// True when the range is to be laid out again. After a save that has failed the user is back on the canvas.
static bool paint_and_save(const source_range& range) {
    using enum paint_answer;
    for (;;) {
        const paint_answer answer = paint_in_window();
        const bool saving = answer == save || answer == save_and_relay;
        if (!saving || re_name(range.with(atext.text())))
            return answer == discard_and_relay || answer == save_and_relay;
    }
}

void dopaint(const section_range& sections, paint_mode mode) {
    session.mode = mode;
    const bool unseen = mode == paint_mode::into_background;
    while (const std::optional<source_range> range = loadtext(sections)) {
        if (!parse(unseen ? error_reports::none : error_reports::then_ask)) return;
        if (unseen) return make_scr();
        if (!paint_and_save(*range)) return;
    }
}

}  // namespace painter::report
