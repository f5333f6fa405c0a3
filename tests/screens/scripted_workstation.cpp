// Makes zorspl_at_workstation of zorspl: its user sits at a workstation client, of which there is only a
// script. Each wait prints what the window offers, and takes a line of the standard input:
//
//     =TEXT [KEY]    types the text, and leaves the field with Enter or with a key that is then pending
//     KEY            one of `named_keys`
//     click LABEL    a click on the button with this text;  pick LABEL: on the field
//     filter FIELD OPERATION VALUE...    shows the rows that pass this filter, from the first
//
// In what is printed ">" marks the focus, "(...)" what is disabled and "*" what is checked.
#include <algorithm>
#include <iostream>
#include <map>
#include <memory>
#include <sstream>

#include "curses/curses.h"
#include "display/backend.h"
#include "lib/text.h"
#include "runtime/screens/custom/customisation.h"
#include "runtime/screens/entry/pending_keys.h"
#include "runtime/screens/lists/user_filters.h"

namespace {

const std::map<std::string, int> named_keys = {{"enter", di_key_enter},     {"cancel", di_key_cancel},
                                               {"finish", di_key_finish},   {"help", di_key_help},
                                               {"up", di_key_up},           {"down", di_key_down},
                                               {"right", di_key_right},     {"space", ' '},
                                               {"first", di_key_first_row}, {"last", di_key_last_row},
                                               {"F2", INT16_MIN | 2},       {"back-tab", di_key_back_tab}};

std::map<const di_field*, std::map<int, std::string>> texts;  // a grid's column has one for each row

std::string label_of(const di_field* field) {
    std::string label;
    for (const auto& [row, text] : texts[field])
        label += (label.empty() ? "" : "/") + std::string(trimmed(text));
    std::erase(label, '&');
    return label.empty() ? "_" : label;
}

di_field* note_text(di_field* field, int row, di_text text) {
    if (text.given()) texts[field][field->type == di_grid_column ? row : 0] = text;
    if (field->type == di_grid_column) texts[field].erase(0);  // its heading
    return field;
}

void print_window(const di_window& window, const di_field* focus) {
    std::vector<const di_field*> shown;
    for (const auto& field : window.fields)
        if (texts.contains(field.get()) && !(field->flags & di_fld_hidden)) shown.push_back(field.get());
    std::ranges::sort(shown, {}, [](const di_field* field) { return std::pair(field->row, field->col); });
    std::string line;
    for (const di_field* field : shown) {
        const bool checked = field->type != di_button_field && (field->flags & di_fld_chosen);
        const std::string label = (checked ? "*" : "") + label_of(field);
        line += (line.empty() ? "" : " ") + std::string(field == focus ? ">" : "") +
                (field->flags & di_fld_disabled ? "(" + label + ")" : label);
    }
    std::cout << line << std::endl;
}

int set_filter(const std::string& field, std::istream& words) {
    user_filter filter{.field = find_field_by_name(field).field};
    words >> filter.operation;
    for (std::string value; words >> value;) filter.values.push_back(value);
    scr->grid = std::make_unique<grid_view>();
    scr->grid->filters = {filter};
    return di_key_first_row;
}

int next_key(const di_window& window, std::istream& words) {
    std::string word, label;
    words >> word >> label;
    x_field_id = 0;
    x_mouse_row = x_mouse_col = -1;
    if (named_keys.contains(word)) return named_keys.at(word);
    if (word == "filter") return set_filter(label, words);
    for (const auto& field : window.fields)
        if (texts.contains(field.get()) && label_of(field.get()) == label) x_field_id = field->key;
    return word == "click" ? di_key_field_clicked : di_key_mouse_select;
}

int wait_on(di_window* window, const di_field* focus, std::span<char> buffer = {}) {
    print_window(*window, focus);
    std::string line, typed;
    if (!std::getline(std::cin, line)) {
        must_backout = 1;
        return di_key_cancel;
    }
    std::istringstream words(line);
    if (!line.starts_with('=')) return next_key(*window, words);
    words >> typed;
    if (!words.eof()) exit_key_pending(next_key(*window, words));
    return static_cast<int>(typed.copy(buffer.data(), buffer.size(), 1));
}

[[gnu::constructor]] void connect_workstation() {
    static di_back_end_operations client{};
    client.start = [] { zorclient_mode = 1; };
    client.activate_field = [](di_field* field, di_text text, int) { return note_text(field, 0, text); };
    client.update_field = [](di_field* field, int, std::uint32_t, double row, double, std::uint16_t,
                             std::uint16_t, di_text text) { return note_text(field, int(row), text); };
    client.destroy_field = [](di_field* field, int) { texts.erase(field); };
    client.clear_review = [](di_window* window, di_field*, int first, int last) {
        for (const auto& field : window->fields)
            for (int row = first; field->type == di_grid_column && row <= last; ++row)
                texts[field.get()].erase(row);
    };
    client.input_field = [](di_field* field, std::span<char> buffer, int, int) {
        texts[field];
        return wait_on(field->window, field, buffer);
    };
    client.input_grid_column = [](di_field* column, int, std::span<char> buffer, int, int) {
        return wait_on(column->window, column, buffer);
    };
    client.button = [](di_window* window, di_key key) {
        return wait_on(window, find_field(window, di_button_field, key, -1, -1));
    };
    client.check_box = [](di_field* field) { return wait_on(field->window, field); };
    client.set_message = [](std::string_view) {};
    di_replace_back_end(&client);
}

}  // namespace
