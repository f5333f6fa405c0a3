// The window that a report is shown in, page by page. The writer decides what stands where and when the user
// is asked; a screen only draws.
#pragma once

#include <memory>
#include <string_view>

#include "spool/spool.h"

class report_screen {
  public:
    virtual ~report_screen() = default;

    virtual int height() const = 0;
    virtual int width() const = 0;
    virtual int row() const = 0;  // of the cursor, from 0

    // Between two lines of a report the program may have asked its user something, or called another program.
    virtual void raise() {}
    virtual void clear() = 0;  // the cursor goes to the first row
    virtual void go_to_row(int row) = 0;
    virtual void put(std::string_view text) = 0;  // at the cursor, and shown at once
    virtual bool user_goes_on() = 0;              // at a full window
};

std::shared_ptr<report_screen> report_screen_of(di_window* window);

// `spool` for a text report and a program that draws without the display interface.
int spool_to_screen(spool_ctx& report, std::shared_ptr<report_screen> screen);
