// A window of the display interface as a report's screen.
#include "spool/writer/report_screen.h"

#include "lib/program_hooks.h"

namespace {

class display_screen final : public report_screen {
  public:
    explicit display_screen(di_window* shown_in) : window(shown_in) {}

    int height() const override { return window->height; }
    int width() const override { return window->width; }
    int row() const override { return window->cursor_row; }

    void raise() override {
        // A window that is already on top costs no redraw.
        if (window == _top_win) return;
        di_set_top_win(window);
        if (!zorclient_mode) disp_refresh_all(0);
    }
    void clear() override {
        disp_clear(window);
        go_to_row(0);
    }
    void go_to_row(int row) override { disp_move(window, row, 0); }
    void put(std::string_view text) override {
        // An empty text draws nothing but still refreshes, so what was cleared before it shows.
        if (!text.empty()) disp_text(window, 0, -1, -1, text);
        disp_refresh(window);
    }
    // A negative answer of the window ends the showing.
    bool user_goes_on() override { return press_return(window) >= 0; }

  private:
    // Not owned: nothing here frees it, so it must live as long as the screen does.
    di_window* window;
};

}  // namespace

// Gives null for a null window, so a caller has to test the result.
std::shared_ptr<report_screen> report_screen_of(di_window* window) {
    return window ? std::make_shared<display_screen>(window) : nullptr;
}
