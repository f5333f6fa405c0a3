/*
 * Enters a group of text fields together, and runs small option windows made of such fields and
 * two buttons. The constructor turns the described fields into the display library's table, in the
 * same order, with `judge` as the validator of all of them. `enter` first records the present
 * texts as good, lets the user edit, and finally puts back what still stands refused. `run_form`
 * goes from the fields to the buttons, and from Correct back to the fields.
 */
#include "printmgr/screens/prompted_fields.h"

#include <algorithm>

prompted_fields::prompted_fields(di_window* in, std::vector<prompted_field> described)
    : window(in), fields(std::move(described)) {
    for (const prompted_field& field : fields) {
        if (field.prompt != txt{}) show_labels(window, {{field.prompt, field.row, 0}});
        // The entry points to the caller's own string, which must therefore outlive this object.
        // The lambda keeps `this`, hence no copying, and the index that the entry is about to get.
        screen_field entry{.row = field.row,
                           .col = field.column,
                           .value = &field.value,
                           .input_length = field.longest,
                           .width = field.width,
                           .validate = [this, index = table.size()](std::string&) { return judge(index); },
                           .help_number = static_cast<int>(field.help),
                           .enabled = field.enabled};
        if (field.lookup) entry.lookup = field.lookup;
        table.push_back(std::move(entry));
    }
}

// A validator may change other fields, so all are shown again.
field_verdict prompted_fields::judge(std::size_t index) {
    // Once a validator has completed the entry, no further one runs until `enter` resets this.
    if (completed) return field_verdict::accepted;
    const prompted_field& field = fields[index];
    const field_verdict found = field.validate ? field.validate(field.value) : field_verdict::accepted;
    if (found == field_verdict::undone) field.value = last_good[index];
    refused[index] = found == field_verdict::refused;
    if (is_refusal(found)) return found;
    // A refused field keeps its older good text, even when another field passes after it.
    for (std::size_t each = 0; each < fields.size(); ++each)
        if (!refused[each]) last_good[each] = fields[each].value;
    completed = found == field_verdict::complete;
    return completed ? field_verdict::complete : field_verdict::changed_others;
}

int prompted_fields::enter(bool in_order) {
    last_good.clear();
    for (const prompted_field& field : fields) last_good.push_back(field.value);
    refused.assign(fields.size(), false);
    completed = false;
    int result = di_get_screen(window, table, in_order);
    // With free movement the user can walk past a field that was refused.
    if (result != di_key_cancel && !in_order && std::ranges::count(refused, true) > 0) {
        completed = false;
        result = di_get_screen(window, table, true);
    }
    for (std::size_t index = 0; index < fields.size(); ++index)
        if (refused[index]) fields[index].value = last_good[index];
    show();
    return result;
}

int run_form(option_form form) {
    constexpr int correct_button = 1;
    const window_owner window = open_window(form.rows, form.columns, form.title);
    if (!window) return di_key_cancel;
    show_labels(window.get(), form.labels);
    prompted_fields fields(window.get(), std::move(form.fields));
    fields.show();
    // Escape from the fields still leads to the buttons; finishing early skips them.
    if (!form.buttons_first && fields.enter() == di_key_finish) return di_key_finish;

    menu_button choices[] = {menu_entry({txt::accept, txt::accept_help}),
                             menu_entry({txt::correct, txt::correct_help})};
    for (menu_button& choice : choices) choice.row = static_cast<std::int16_t>(window->height - 1);
    const auto follow = [&](di_window*, std::span<screen_field>, int choice) {
        return choice == correct_button ? fields.enter(false) : choice;
    };
    return di_get_form(window.get(), {}, choices, 0, follow, 0);
}
