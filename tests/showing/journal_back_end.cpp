// Makes zorspl_with_journal of zorspl: what only the workstation client can show is written to the file
// "journal", and on a mode bar the letters Q and M are that client's keys for quick links.
#include <fstream>

#include "display/backend.h"
#include "display/client/client_styles.h"
#include "lib/text.h"

// The file is opened, appended to and closed for each line, so a test can read the journal while
// the program still runs. Trailing blanks go, so a control without a text leaves none behind its
// flags.
static void write_line(const std::string& line) {
    std::ofstream("journal", std::ios::app) << strip_trail(std::string_view(line)) << '\n';
}

// Rests on the order of the field types: whatever is numbered below di_bitmap_field is left to the
// character back end.
static bool is_the_clients(const di_field* field) {
    return field->type >= di_bitmap_field;
}

static di_field* activate(di_field* field, di_text text, int focus) {
    if (!is_the_clients(field)) return di_character_back_end.activate_field(field, text, focus);
    // All these fields get the same id, so the journal tells them apart by type and position.
    field->client_id = 1;
    write_line(text_format("new %d @%d,%d %dx%d %x %s", field->type, field->row, field->col, field->height,
                           field->width, field->flags, std::string(text).c_str()));
    return field;
}

static di_field* update(di_field* field, int mode, std::uint32_t bits, double row, double col,
                        std::uint16_t foreground, std::uint16_t background, di_text text) {
    if (!is_the_clients(field))
        return di_character_back_end.update_field(field, mode, bits, row, col, foreground, background, text);
    // A negative row means the field's own. A grid column made at row 0 is told its first cell
    // with row 1, hence "@1,2" after "@0,2". The column is the field's in either case.
    write_line(text_format("set %d @%d,%d %x %s", field->type, row < 0 ? field->row : static_cast<int>(row),
                           field->col, field->flags, std::string(text).c_str()));
    return field;
}

static int read_button(di_window* window, di_key current) {
    for (;;) {
        if (window->style & di_win_quick_links)
            write_line(window->style & di_win_has_quick_links ? "links" : "none");
        // Q and M never reach the caller: each runs its quick-link function, and the loop then
        // notes the state of the links again before it reads the next key.
        const int key = di_character_back_end.button(window, current);
        if (key != 'Q' && key != 'M') return key;
        disp_proc_fn(key == 'Q' ? di_key_run_quick_links : di_key_edit_quick_links);
    }
}

[[gnu::constructor]] static void keep_journal() {
    // A copy, so the operations not replaced below stay those of the character back end. It is
    // static because its address is handed over and has to outlive this function.
    static di_back_end_operations operations = di_character_back_end;
    operations.activate_field = activate;
    operations.update_field = update;
    operations.button = read_button;
    di_replace_back_end(&operations);
}
