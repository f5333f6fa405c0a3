// Makes zorspl_with_controls of zorspl: its terminal operates check boxes and radio buttons, as otherwise
// only the workstation client does.
#include "display/backend.h"

static int read_control_key(di_field* control) {
    info_str("Waiting");
    return di_curses_input_char(control->window);
}

[[gnu::constructor]] static void offer_controls() {
    static di_back_end_operations operations = di_character_back_end;
    operations.check_box = read_control_key;
    di_replace_back_end(&operations);
}
