// The text that the mail editor works on: lines of 80 columns, a cursor, and what the keys do to them. A wide
// letter has two columns, and the cursor never stands on the second. Nothing here draws.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "lib/character_columns.h"

inline constexpr int editor_columns = 80;

struct mail_screen_line {
    std::u32string text = std::u32string(editor_columns, U' ');  // always all columns
    bool hard_end = false;  // ends a paragraph: no word is pulled across it

    bool is_blank() const { return length() == 0; }
    bool is_gap() const { return hard_end && is_blank(); }  // an empty line that is meant
    bool is_one_word() const;
    int length() const;  // without the trailing blanks
    std::u32string_view trimmed() const { return std::u32string_view(text).substr(0, length()); }
};

mail_screen_line finished_line(std::u32string text);  // of at most 80 columns, with a hard end

// The cursor's line always exists. Operations that return false were refused and have changed nothing.
class text_buffer {
  public:
    std::vector<mail_screen_line> lines{1};
    int row = 0, col = 0;
    bool insert_mode = true;

    // One letter of the site's data. `continues_word`: the key before was no blank either.
    bool type(std::string_view letter, bool continues_word);
    void enter();
    void delete_character();
    void backspace();

    void right();
    bool left();
    void down();
    bool up();
    void move_rows(int count);  // as far as there are lines

    void insert_line(int before);
    int size() const { return static_cast<int>(lines.size()); }

  private:
    bool join_mark(std::string_view mark);
    bool put(column_letter letter, bool continues_word);
    void go_on_below();
    void leave_second_column();
    bool ins_a_space();
    void follow_word_down();
    void wrap_word(int from, bool with_blank);
    void make_room(int at, int width);
    void make_room_in_word(int at, int from, int width);
    void continue_paragraph(int at);
    void close_up();
    void pull_words_up(int at);
};
