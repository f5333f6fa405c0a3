// A back end for tests: it paints what the display interface shows into lines of text, and plays the user
// from a script of keys and typed texts.
#pragma once

#include <gtest/gtest.h>

#include <deque>
#include <stdexcept>

#include "curses/keyboard.h"
#include "display/internal.h"
#include "display/process/notices.h"

// Paints what the display interface shows into a grid of 25 lines by 80 columns and answers its
// requests for input from a queue. A test fills the queue first and then runs the code under test;
// each read saves the grid before it hands out an entry, so screens that have since been painted
// over can still be checked. The grid and the queue are static, because the operations are plain
// functions that know no fixture object. An entry without text counts as a key, one with text as
// characters typed into a field.
struct scripted_input {
    int key = 0;
    std::string text = {};

    // Both constructors convert implicitly, so a script can mix the two kinds, as in {"Anna",
    // di_key_down}.
    scripted_input(int pressed) : key(pressed) {}
    scripted_input(const char* typed) : text(typed) {}
};

class test_screen : public testing::Test {
  protected:
    static inline std::vector<std::string> lines;
    static inline std::vector<std::string> seen;  // the lines when the last key was read
    static inline std::string history;            // every line that was seen, once
    static inline std::deque<scripted_input> script;
    static inline int redraws;         // of the whole screen
    static inline std::string widths;  // W and N for each time that it was made wide or normal
    static inline std::vector<int> asked_buttons;

    void SetUp() override {
        lines.assign(25, std::string(80, ' '));
        script.clear();
        history.clear();
        redraws = 0;
        widths.clear();
        asked_buttons.clear();
        _batched = 0;
        must_backout = 0;
        msgflag = 0;
        have_pending_key = pass_thru_pending_key = 0;
        // Throws in place of ending the process, so a test can expect the end and read its status
        // from the text, such as "ended 0".
        hooks.tidy_up = [](int status) { throw std::runtime_error("ended " + std::to_string(status)); };
        di_replace_back_end(&operations);
    }
    void TearDown() override {
        // Keys left over mean that the program asked for less input than the test foresaw.
        EXPECT_TRUE(script.empty()) << "keys that nobody read: " << script.size();
        end_disp_int();
        di_replace_back_end(nullptr);
    }

    // What a line shows, without trailing blanks.
    static std::string line(int row) { return trimmed(lines.at(row)); }
    static std::string trimmed(const std::string& text) {
        return text.substr(0, text.find_last_not_of(' ') + 1);
    }

  private:
    // Row and column count from the window's corner. Text shorter than the width is filled up with
    // blanks and longer text is cut: "ab" in width 5 gives "ab" and three blanks. What lies beyond
    // the window's right edge or the grid is dropped, but the window's height is not checked.
    static void paint(const di_window* window, int row, int col, int width, std::string_view text) {
        row += window->row;
        for (int i = 0; i < width && row < 25 && col + i < window->width; i++) {
            const int at = window->col + col + i;
            if (at < 80) lines[row][at] = i < static_cast<int>(text.size()) ? text[i] : ' ';
        }
    }
    static void erase(const di_field* field) {
        paint(field->window, field->row, field->col, field->width, {});
    }

    // The text is also kept in the field, where change and field_text find it later. Types above
    // di_button_field are neither stored nor painted.
    static di_field* show(di_field* field, di_text text, int) {
        if (text.given() && field->type <= di_button_field) {
            field->text = text;
            paint(field->window, field->row, field->col, field->width, text);
        }
        return field;
    }
    static di_field* change(di_field* field, int, std::uint32_t, double row, double col, std::uint16_t,
                            std::uint16_t, di_text text) {
        // A copy, because show assigns to the field's text, which may be the very text that is
        // shown. A field that moves without a new text takes its old one along.
        const std::string shown(text.given() ? text : di_text(field->text));
        // A negative row means that the field stays where it is. Otherwise the old place is erased
        // while the field still holds its old position.
        if (row >= 0) {
            erase(field);
            field->row_fp = row;
            field->col_fp = col;
            field->row = di_cells(row);
            field->col = di_cells(col);
        }
        return show(field, shown, 0);
    }
    static void clear(di_window* window, double row, double col, double rows, double cols, int, std::uint16_t,
                      std::uint16_t) {
        // Zero or less stands for the window's full height or width; destroy_window relies on this
        // to clear everything.
        if (rows <= 0) rows = window->height;
        if (cols <= 0) cols = window->width;
        for (int i = 0; i < rows; i++)
            paint(window, static_cast<int>(row) + i, static_cast<int>(col), static_cast<int>(cols), {});
    }

    static scripted_input next() {
        // Plays a user who has stopped typing for as long as awaits_pause asks for it, so notices
        // get their chance before the next key is taken.
        while (awaits_pause && awaits_pause()) {
            user_has_paused = true;
            di_show_notices();
        }
        // Without this a program that wants more keys than the script has would never come to an
        // end.
        if (script.empty()) throw std::runtime_error("the program waits for a key");
        const scripted_input input = script.front();
        script.pop_front();
        seen = lines;
        // The newline takes part in the search, so "item 1" is still added after "item 10". A line
        // that is the end of a longer one already there is left out, but a search in the history
        // finds it all the same.
        for (const std::string& shown : seen)
            if (const std::string text = trimmed(shown) + '\n'; history.find(text) == history.npos)
                history += text;
        return input;
    }
    // Returns the key for an entry without text, otherwise the number of characters put into the
    // buffer. With length 4, "Zurich" gives "Zuri" and 4.
    static int type(di_field* field, std::span<char> buffer, int length, int) {
        const scripted_input input = next();
        if (input.text.empty()) return input.key;
        const int typed = std::min(length, static_cast<int>(input.text.size()));
        std::copy_n(input.text.begin(), typed, buffer.begin());
        show(field, input.text, 0);
        return typed;
    }

    static constexpr di_back_end_operations operations = {
        .start = nullptr,
        .end = nullptr,
        .suspend = nullptr,
        .resize =
            [](bool wide) {
                // Notes only changes: wide, wide, normal gives "WN".
                const char width = wide ? 'W' : 'N';
                if (widths.empty() || widths.back() != width) widths += width;
            },
        .activate_window = nullptr,
        .update_window = nullptr,
        .destroy_window = [](di_window* window) { clear(window, 0, 0, 0, 0, 0, 0, 0); },
        .tag_window = nullptr,
        .activate_field = show,
        .update_field = change,
        .destroy_field =
            [](di_field* field, int) {
                if (field->type <= di_button_field) erase(field);
            },
        .field_help = nullptr,
        .clear_area = clear,
        .scroll = nullptr,
        .move_cursor = nullptr,
        .refresh = nullptr,
        .refresh_all = [](int) { redraws++; },
        .clear_on_refresh = nullptr,
        .flush = nullptr,
        .terminal_cursor = nullptr,
        .set_terminal_cursor = nullptr,
        .input_field = type,
        .input_grid_column = nullptr,
        .input_char = [](di_window*) { return next().key; },
        .button =
            [](di_window*, di_key current) {
                // Records the button offered as the current one, so a test can check the default
                // as well as the answer.
                asked_buttons.push_back(current);
                return next().key;
            },
        .check_box = nullptr,
        .field_text =
            [](di_field* field, std::span<char> buffer) {
                // Keeps one place for the closing zero: a buffer of 5 takes at most 4 characters.
                // The count returned leaves the zero out.
                const std::size_t length = std::min(field->text.size(), buffer.size() - 1);
                std::copy_n(field->text.begin(), length, buffer.begin());
                buffer[length] = 0;
                return static_cast<int>(length);
            },
        .current_review_row =
            [](di_field* review, int row) {
                // The mark stands one column to the left of the list, or in column 0 when the list
                // begins there. Rows that are not current get a blank, which removes an old mark.
                paint(review->window, row, std::max(review->col - 1, 0), 1,
                      row == review->current_row ? "*" : " ");
            },
        .highlight_grid_row = nullptr,
        .scroll_review = nullptr,
        .clear_review = nullptr,
        .set_scroll_bar = nullptr,
        .set_message = nullptr,
        .notify_mail = nullptr,
    };
};
