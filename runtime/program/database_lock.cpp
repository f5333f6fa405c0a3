// Tells the user that the database is locked, read-only or free again, each time that changes.
#include <utility>

#include "dbaccess/dbaccess.h"
#include "display/display.h"
#include "runtime/program/runtime_texts.h"
#include "runtime/program/table_loader.h"

namespace {

struct lock_notice {
    std::string first, second;
    bool with_reason = true;
};

}  // namespace

// The order of the tests matters: read-only is also nonzero and would otherwise be reported as
// locked. The terminal's own lock shows only when _db_locked is 0.
static lock_notice current_notice() {
    constexpr int read_only = 2;
    if (_db_locked == read_only)
        return {text_of(runtime_text::database_read_only), text_of(runtime_text::no_changes)};
    if (_db_locked) return {text_of(runtime_text::database_locked), text_of(runtime_text::no_access)};
    if (_db_real_lock)
        return {"WARNING: the database you are accessing has been locked.  As you are",
                "on the terminal that locked the database you are granted full access."};
    return {text_of(runtime_text::database_not_locked), "", false};
}

// Gives -1 while the database is locked to this user, or when no window can be had, and 0
// otherwise. A changed state is shown once, but a locked one at every call. Starting from {0, 0}
// keeps a database that was free all along from being announced.
int ck_db_locked() {
    constexpr int locked = 1;
    static std::pair<int, int> shown{0, 0};
    const std::pair<int, int> now{_db_locked, _db_real_lock};
    if (now == shown && _db_locked != locked) return 0;
    shown = now;

    const bool has_reason = !_db_lck_reason.empty();
    // The reason takes one more line, so the window starts a row higher and still ends at the same
    // place: 16 + 7 = 17 + 6.
    di_window* const window = define_window(main_win, 0, has_reason ? 7 : 6, 79, has_reason ? 16 : 17, 0);
    if (!window) {
        message("Error allocating window");
        return -1;
    }
    di_drop_typed_ahead();
    activate_window(window);
    disp_beep();
    disp_box(window, 2, 0, 0, 0, 0);
    const lock_notice notice = current_notice();
    disp_text(window, 0, 2, 2, notice.first);
    if (!notice.second.empty()) disp_text(window, 0, 3, 2, notice.second);
    if (has_reason && notice.with_reason)
        disp_text(window, 0, 4, 2, text_of(runtime_text::lock_reason) + _db_lck_reason);
    press_return(window);
    destroy_window(window);
    disp_flush();
    return _db_locked == locked ? -1 : 0;
}
