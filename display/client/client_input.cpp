// Asking the workstation client for input. The user edits there; the program hears of it when she leaves the
// field. A request is repeated as long as what comes is nothing to return.
#include <algorithm>

#include "display/client/protocol.h"
#include "display/internal.h"
#include "lib/composed_letters.h"
#include "lib/site/settings.h"

// `current` is the field that replies without a field id are about; without one, typed characters are keys.
template <class Request>
static int ask(di_serv_wait& wait, const di_field* current, Request request) {
    di_window& window = *wait.window;
    const std::uint32_t current_id = current ? current->client_id : 0;
    for (bool again = false;; again = true) {
        // What a function key has run may have redrawn the window.
        const auto found = std::ranges::find(window.fields, current_id, &di_field::client_id);
        if (current && found == window.fields.end()) return di_key_cancel;
        window.current_field = current ? found->get() : nullptr;
        request(again).end_msg();
        const int key = di_serv_reply(wait);
        if (key != di_key_none) return key;
        if (must_backout) return di_key_cancel;
    }
}

// What the user has typed is what the client shows.
static void keep_entry(di_field* field, const std::string& text, int row) {
    if (di_serv_same_data(field, text, row)) return;
    if (di_serv.echo_input) di_serv_begin_for("uf", *field).end_msg(text);
    di_serv_keep_text(field, text, row);
}

// The client sends all that stands in the field, also when the user has changed only a part.
static di_entry_origin compare_with_shown(const di_field& field, std::string_view text, int row) {
    if (!di_serv_same_data(&field, field.text, row)) return {};
    const auto [differs, shown] =
        std::mismatch(text.rbegin(), text.rend(), field.text.rbegin(), field.text.rend());
    return {.past_end = {},
            .unchanged = text == field.text,
            .taken = static_cast<std::size_t>(differs - text.rbegin())};
}

static int input_text(std::string_view command, di_field* field, int row, std::span<char> buffer, int length,
                      int flags) {
    if (!field->client_id) di_serv_act_fld(field, {}, 0);
    buffer = buffer.first(std::min<std::size_t>(std::max(length, 0), buffer.size()));
    di_serv_wait wait{di_serv_wait::text_input, field->window, buffer.size()};
    const int result = ask(wait, field, [&](bool again) {
        return di_serv_begin_for(command, *field)
            .put_nonzero(again ? flags | di_in_again | di_in_keep_text : flags, 'F')
            .put_int_if(length != field->width, length, 'M')
            .put_nonzero(row, 'Y');
    });
    if (result <= 0) return result;
    const int shown_row = row ? row : field->row;
    if (_multi_byte_data == 'M' && !di_serv_same_data(field, wait.text, shown_row))
        wait.text = composed_utf8(wait.text);
    wait.give_text(buffer);
    di_entered = compare_with_shown(*field, wait.text, shown_row);
    keep_entry(field, wait.text, shown_row);
    return static_cast<int>(wait.text.size());
}

constexpr std::size_t short_text = 40;

int di_serv_input(di_field* field, std::span<char> buffer, int length, int flags) {
    flags &= di_in_client_bits;
    return input_text("if", field, 0, buffer, length, flags);
}

int di_serv_input_col(di_field* column, int row, std::span<char> buffer, int length, int flags) {
    return input_text("id", column, row, buffer, length, flags);
}

int di_serv_button(di_window* window, di_key current) {
    const di_field* const button = current ? find_field(window, di_button_field, current, -1, -1) : nullptr;
    const std::uint32_t button_id = button ? button->client_id : 0;
    di_serv_wait wait{di_serv_wait::button, window, short_text};
    return ask(wait, nullptr, [&](bool) {
        return di_serv_begin("ib").put_int(window->client_id, 'P').put_nonzero(button_id, 'I');
    });
}

int di_serv_check_box(di_field* field) {
    const std::uint32_t id = field->client_id;
    di_serv_wait wait{di_serv_wait::key, field->window, short_text};
    return ask(wait, nullptr, [&](bool again) {
        return di_serv_begin("ir")
            .put_int(id, 'I')
            .put_int(wait.window->client_id, 'P')
            .put_nonzero(again, 'F');
    });
}

int di_serv_input_char(di_window* window) {
    di_serv_wait wait{di_serv_wait::key, window, short_text};
    return ask(wait, nullptr, [&](bool) { return di_serv_begin("ic").put_int(window->client_id, 'P'); });
}

int di_serv_get_fld_text(di_field* field, std::span<char> buffer) {
    if (!field->client_id) return 0;
    const scoped_value kept(field->window->current_field);
    di_serv_wait wait{di_serv_wait::service, field->window, buffer.size()};
    const int result = ask(wait, field, [&](bool) {
        return di_serv_begin_for("vf", *field).put_nonzero(static_cast<std::uint32_t>(buffer.size()), 'M');
    });
    wait.give_text(buffer);
    return result < 0 ? result : static_cast<int>(wait.text.size());
}
