// A pass over a screen's rows that may take long. While it lasts the interrupt key cancels it instead of
// ending the program, and after two seconds the workstation client is told, which then offers that.
#pragma once

#include <chrono>

#include "display/client/client_info.h"
#include "lib/scoped_value.h"
#include "runtime/select/select.h"

class row_progress {
  public:
    enum kind { over = 0, reading = 2, filtering = 3 };  // as di_sorting has them

    explicit row_progress(kind of_pass) : what(of_pass) { di_cancel_sort = 0; }

    // For each row. Telling the client forgets an interrupt that came before.
    void show_when_due() {
        if (shown || std::chrono::steady_clock::now() <= patience_ends) return;
        di_sorting(what);
        shown = true;
    }
    bool is_shown() const { return shown; }
    bool is_cancelled() const { return di_cancel_sort != 0; }

    // True when the pass was cancelled.
    bool end() {
        const bool cancelled = is_cancelled();
        are_sorting = may_cancel.before;
        if (shown) {
            clrmsg();
            di_sorting(over);
        }
        di_cancel_sort = 0;
        return cancelled;
    }

  private:
    kind what;
    bool shown = false;
    scoped_value<std::int16_t> may_cancel{are_sorting, 1};
    std::chrono::steady_clock::time_point patience_ends =
        std::chrono::steady_clock::now() + std::chrono::seconds(2);
};
