#include "mail/oldscreen/forms.h"

#include <vector>

#include "display/widgets/moves.h"
#include "lib/scoped_value.h"
#include "lib/text.h"
#include "mail/oldscreen/internal.h"
#include "mail/oldscreen/output.h"

namespace oldscreen {

static bool is_edited(const wscreen_field& field) {
    return !field.enable || *field.enable > 0;
}

static void show_field(WINDOW* window, const wscreen_field& field, cell attributes) {
    if (!field.enable || *field.enable >= 0)
        wsdisplay(window, attributes, field.row, field.col, *field.text, field.width - 1);
}

void wshow_screen(WINDOW* window, field_table fields) {
    for (const wscreen_field& field : fields) show_field(window, field, norm_attr());
}

namespace {

// One form that is being filled in.
struct form_input {
    WINDOW* window;
    field_table fields;
    bool sequential;
    int current = 0;
    bool finishing = false;    // the remaining fields are only validated
    bool with_help = true;     // off while the user stays in the same field
    bool highlighted = false;  // the current field has its editing look

    const wscreen_field& field() const { return fields[current]; }
    int read();
    void leave_for(int index);
    void validate();
    void pick();
    int moved_by(int key) const;
    bool handle(int key);
};

}  // namespace

int form_input::read() {
    const bool mandatory = sequential && !field().validate;
    if (mandatory) finishing = false;
    if (finishing) return key_enter;
    if (!highlighted) show_field(window, field(), und_attr());
    helpline = with_help ? field().help : "";
    highlighted = true;
    with_help = false;
    const scoped_value<std::uint8_t> mouse(x_mouse_allowed, 1);
    const scoped_value<std::int16_t> help_key(return_help_key, field().pick ? 1 : 0);
    pass_thru_pending_f4 = true;
    return get_input(window, field().row, field().col, *field().text, field().width - 1, mandatory);
}

void form_input::leave_for(int index) {
    show_field(window, field(), norm_attr());
    highlighted = false;
    with_help = index != current;
    current = index;
}

void form_input::validate() {
    const field_verdict verdict =
        field().validate ? field().validate(*field().text) : field_verdict::accepted;
    if (is_refusal(verdict)) {
        if (verdict == field_verdict::missing && !finishing) message_str("Data Mandatory");
        finishing = have_pending_f4 = false;
        return leave_for(current);
    }
    if (verdict == field_verdict::complete) finishing = true;
    if (verdict == field_verdict::changed_others) wshow_screen(window, fields);
    leave_for(current + 1);
}

void form_input::pick() {
    const int answer = field().pick(current);
    wshow_screen(window, fields);
    if (answer == 0 || answer == -1) return leave_for(current);
    validate();
}

// The field that an arrow key or the mouse leads to; the current one when it leads nowhere.
int form_input::moved_by(int key) const {
    std::vector<entry_place> places;
    for (const wscreen_field& one : fields) places.push_back({one.row, one.col, is_edited(one)});
    if (sequential) {
        const int before = next_in_table(places, current, -1);
        return (key == key_up || key == key_left) && before < current ? before : current;
    }
    if (key == key_up || key == key_down) return next_by_row(places, current, key == key_down ? 1 : -1);
    if (key != key_mouse_pressed) return next_in_reading_order(places, current, key == key_right ? 1 : -1);
    for (int index = 0; index < std::ssize(fields); index++)
        if (places[index].usable && mouse_is_at(fields[index].row, fields[index].col, fields[index].width))
            return index;
    return current;
}

// False when the form is abandoned.
bool form_input::handle(int key) {
    if (key > 0) strip_trail(*field().text);
    switch (key > 0 ? key_enter : key) {
        case key_escape:
        case key_back: leave_for(current); return false;
        case key_finish: finishing = true; [[fallthrough]];
        case key_enter: validate(); break;
        case key_up:
        case key_down:
        case key_left:
        case key_right:
            if (sequential && moved_by(key) == current) beep();
            leave_for(moved_by(key));
            break;
        case key_mouse_pressed:
            if (moved_by(key) != current) leave_for(moved_by(key));
            break;
        case key_mouse_released: break;
        default:
            if ((key == key_help || key == key_mouse_click) && field().pick) {
                pick();
            } else {
                beep();
                leave_for(current);
            }
    }
    return true;
}

int wget_screen(WINDOW* window, field_table fields, bool sequential) {
    wshow_screen(window, fields);
    have_pending_f4 = false;  // of another screen
    form_input form{window, fields, sequential};
    while (form.current < std::ssize(fields)) {
        if (!is_edited(form.field())) {
            form.current++;
        } else if (!form.handle(form.read())) {
            return key_escape;
        }
    }
    return form.finishing ? key_finish : 0;
}

}  // namespace oldscreen
