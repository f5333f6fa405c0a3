// Starting other programs: plainly, in place of this one, with the screen put aside, or with their output
// shown page by page in a window.
#pragma once

#include <csignal>
#include <string>
#include <vector>

#include "display/display.h"

// Arguments as the program gets them, its own name first. The environment is this process's when
// none is given.
using arg_vector = std::vector<std::string>;

// The program is looked up along PATH. Children give up rights that this program has and its user lacks.
int fexec(const std::string& program, const arg_vector& arguments, const arg_vector* environment = nullptr);
// These wait and return the wait status, -1 when the program can't be started.
int fexecw(const std::string& program, const arg_vector& arguments, const arg_vector* environment = nullptr);
int fexecu(const std::string& program, const arg_vector& arguments,
           const arg_vector* environment = nullptr);  // keeps the rights
int xfexecw(const std::string& program, const arg_vector& arguments, const arg_vector* environment = nullptr);
// A wait status as a shell tells it: what the program ended with, or 128 + the signal that ended it.
int shell_status(int wait_status);
// Returns, with -1, only when it fails.
int overlay(const std::string& program, const arg_vector& arguments, const arg_vector* environment = nullptr);

// While a child has the terminal, its interrupt and quit keys are not for this program, and the suspend key
// is for nobody. Made before the line is given to the child and kept until it is taken back.
class ignored_interrupts {
  public:
    ignored_interrupts();
    ~ignored_interrupts();
    ignored_interrupts(const ignored_interrupts&) = delete;
    ignored_interrupts& operator=(const ignored_interrupts&) = delete;

  private:
    struct sigaction interrupt, quit, suspend;
};

// With the screen given to the child and redrawn afterwards.
int do_childw(const arg_vector& arguments);
// The same for one that works without the user, perhaps for ever: it is ended when this program is to end.
int do_converter(const arg_vector& arguments);
int do_child(const arg_vector& arguments);
int xwin_do_child(const arg_vector& arguments);  // in a terminal window of its own when this program has one
int xwin_do_childw(const arg_vector& arguments);
// A line for the user's shell; an empty one starts that shell itself. Its wait status, or -1.
int shell(const std::string& command);

// Output page by page. Frame: 0 none, 1 a box, 2 a line above and below, -2 a box once there is output.
int run_child(const arg_vector& arguments, int rows, int cols, int row, int col, int frame);
int wrun_child(const arg_vector& arguments, di_window* window, int frame);
