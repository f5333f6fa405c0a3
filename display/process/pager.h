// A program's output, shown page by page. This part runs the program and turns the pages; what is derived
// from it draws into its kind of window.
#pragma once

#include "display/process/child_process.h"

// For a program that needs no terminal: what it prints goes into `output`. Its wait status, or -1.
int run_for_output(const arg_vector& arguments, std::string& output);

enum pager_frame { frame_boxed_late = -2, frame_none = 0, frame_boxed = 1, frame_lined = 2 };

class pager {
  public:
    // `at_bottom`: the window reaches the screen's last line, which a frame leaves free.
    pager(int frame_kind, int height, int width, bool at_bottom);
    virtual ~pager() = default;
    int run(const arg_vector& arguments);  // the wait status, or -1 after a message

  protected:
    virtual void draw_box(int top, int bottom) = 0;  // over the whole width; one row is a line
    virtual void put(char character) = 0;            // at `row`, which it advances at the end of a line
    virtual void end_output() {}
    virtual int ask(bool more_to_come) = 0;  // on the prompt row: the key that ends the pause
    virtual void clear_page() = 0;
    virtual void clear_window() = 0;
    virtual void refresh() = 0;

    int first_row = 0, first_col = 0, prompt_row = 0, last_col = 0;  // the text's part of the window
    int row = 0;
    bool text_on_page = false;

  private:
    void draw_frame();
    void take(char character);
    void show_all(int descriptor);
    void finish();

    int frame;
    bool cancelled = false, any_output = false;
};
