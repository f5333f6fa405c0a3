// The cursor of a pick list: entries stand column by column on a page, and the cursor never rests on an empty
// place.
#pragma once

class pick_cursor {
  public:
    pick_cursor(int row_count, int column_count, int entry_count)
        : rows(row_count), columns(column_count), count(entry_count) {}

    int first() const { return top; }  // the page's first entry
    int row() const { return cursor_row; }
    int column() const { return cursor_column; }
    int current() const { return entry_at(cursor_row, cursor_column); }
    int entry_at(int at_row, int at_column) const;  // -1 for an empty place or one outside the page
    bool page_precedes() const { return top > 0; }
    bool page_follows() const { return top + page_size() < count; }

    void up();
    void down();
    void left();   // from the first column back a page, when there is one
    void right();  // from the last column on a page, when there is one
    void previous_page();
    void next_page();
    bool move_to(int at_row, int at_column);  // false when no entry stands there
    void show_entry(int entry);

  private:
    int page_size() const { return rows * columns; }
    void start_page(int entry);

    int rows, columns, count;
    int top = 0, cursor_row = 0, cursor_column = 0;
};
