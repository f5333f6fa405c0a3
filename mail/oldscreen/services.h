// What the mail program starts and is told while its screen stands: commands, child programs, reports,
// notices. `do_childw` and its kin (display/process/child_process.h), `zor_signal`, `zor_ctrl` and `zor_utab`
// serve this layer as they are.
#pragma once

#include <functional>

#include "curses/curses.h"
#include "display/process/child_process.h"

struct spool_ctx;

namespace oldscreen {

// In place of "New mail received". Runs at a safe point, usually inside the wait for a key, whose window and
// cursor are put back afterwards.
extern std::function<void()> on_new_mail;

// Opens a text report; a numbered one has four digits. It is filled and finished as spool/spool.h says.
int open_report(spool_ctx& report, std::string_view title);
extern WINDOW* sf_window;  // set before `open_report`: the report is shown there, a window's fill at a time
int print_screen(WINDOW* window);  // the whole screen as a report: 0, or -1

bool command_window();   // F3. True when a command was run
void run_talven_cmnd();  // reads the arguments of the 4GL run time unseen, and runs it

// A program's output page by page; frames as for the display interface's calls of these names.
int run_child(const arg_vector& arguments, int rows, int cols, int row, int col, int frame);
int wrun_child(const arg_vector& arguments, WINDOW* window, int frame);

}  // namespace oldscreen
