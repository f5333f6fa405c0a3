// The text that the mail editor works on: lines of 80 columns, a cursor, and what the keys do to them.
// Nothing here draws.
#pragma once

#include <string>
#include <string_view>
#include <vector>

inline constexpr int editor_columns = 80;

struct mail_screen_line {
    std::string text = std::string(editor_columns, ' ');  // always all columns
    bool hard_end = false;                                // ends a paragraph: no word is pulled across it

    bool is_blank() const { return length() == 0; }
    bool is_gap() const { return hard_end && is_blank(); }  // an empty line that is meant
    int length() const;                                     // without the trailing blanks
    std::string_view trimmed() const { return std::string_view(text).substr(0, length()); }
};

mail_screen_line finished_line(std::string_view text);  // of at most 80 characters, with a hard end

// The cursor's line always exists. Operations that return false were refused and have changed nothing.
class text_buffer {
  public:
    std::vector<mail_screen_line> lines{1};
    int row = 0, col = 0;
    bool insert_mode = true;

    bool type(char character, bool continues_word);  // `continues_word`: the key before was no blank either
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
    bool ins_a_space();
    void follow_word_down();
    void wrap_word(int from, bool with_blank);
    void make_room(int at, int width);
    void continue_paragraph(int at);
    void close_up();
    void pull_words_up(int at);
};
