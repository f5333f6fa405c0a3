#include "runtime/screens/entry/field_input.h"

#include <algorithm>

#include "lib/character_columns.h"
#include "lib/program_hooks.h"
#include "lib/site/settings.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"
#include "lib/values/dates.h"
#include "runtime/field_addressing.h"
#include "runtime/program/runtime_texts.h"
#include "runtime/screens/custom/triggers.h"
#include "runtime/screens/entry/control_input.h"
#include "runtime/screens/entry/field_checks.h"
#include "runtime/screens/entry/field_entry.h"
#include "runtime/screens/entry/pending_keys.h"
#include "runtime/screens/entry/taken_text.h"
#include "runtime/screens/entry/value_lists.h"
#include "runtime/screens/help/help.h"
#include "runtime/screens/screen_state.h"
#include "runtime/screens/showing/drawing.h"
#include "runtime/screens/showing/show.h"
#include "runtime/screens/steps/labels.h"

using rec = accept_rec;

bool when(op_link chain) {
    return condition_holds(chain);
}

static std::string field_name(const accept_desc& input) {
    return std::string(table_text(table_get(input.field(), field_rec::f_name)));
}

// --- help ---

bool has_own_help(const accept_desc& input) {
    return input.get(rec::help_screen) != 0 || on_key_listed(input, di_key_help) ||
           find_accept_trigger(scr->customisation, input, trigger_on_help);
}

std::optional<bool> help_by_trigger(const accept_desc& input) {
    if (!find_accept_trigger(scr->customisation, input, trigger_on_help)) return std::nullopt;
    std::string value = put_field(input);
    call_accept_trigger(scr->customisation, input, trigger_on_help, &value);
    std::string answer = std::exchange(input.custom->returned_text, std::nullopt).value_or("");
    if (strip_trail(answer).empty()) return false;
    put_fill(input, answer);
    return valid_default(input, answer, true) != check_refused;
}

static std::string format_help(const accept_desc& input) {
    switch (type_letter(input.field())) {
        case column_type::boolean:
        case column_type::floating:
        case column_type::numeric:
        case column_type::zoned:
            return text_format("%s %d",
                               text_of(input.desc & fd_signed ? runtime_text::number_help
                                                              : runtime_text::positive_number_help),
                               decimals(input.desc));
        case column_type::date:
            return text_of(date_format == '2'   ? runtime_text::month_first_help
                           : date_format == '3' ? runtime_text::year_first_help
                                                : runtime_text::day_first_help);
        case column_type::date_time:
        case column_type::local_date_time: return text_of(runtime_text::date_time_help);
        case column_type::time: return text_of(runtime_text::time_help);
        default:
            if (is_numeric(input.desc)) return {};
            return text_format("%s %d", text_of(runtime_text::alpha_help), descriptor(input.field()));
    }
}

static std::string help_line(const accept_desc& input) {
    constexpr std::size_t size = 100;
    if (input.help && (expert || !input.help->empty())) return *input.help;
    const std::string list = value_list_help(input, size);
    const std::string usual = field_name(input) + " - " + format_help(input);
    return list.empty() ? std::string(text_in_columns(usual, size - 1)) : list;
}

static void set_field_help(const accept_desc& input) {
    constexpr std::size_t longest_path = 259;
    helpfield = input.field();
    helpfield_file = eval_text(input.get(rec::help_context)).substr(0, longest_path);
    helpfield_id = get_nexpr(input.get(rec::help_number), -1);
    help_start = 1;
}

// --- reading ---

std::uint32_t accept_attr(const accept_desc& input) {
    std::uint32_t flags = 0;
    if (input.has(rec::fill_left) && input.get(rec::fill) == ' ') flags |= di_fld_right;
    if (input.has(rec::blank)) flags |= di_fld_no_echo;
    if (input.has(rec::upper_case))
        flags |= di_fld_upper_case;
    else if (input.has(rec::lower_case))
        flags |= di_fld_lower_case;
    if (is_numeric(input.desc)) {
        const column_type type = type_letter(input.field());
        flags |= is_moment(type) ? di_fld_centred : di_fld_right;
        if (type == column_type::date) flags |= di_fld_date;
    }
    if (input.has(rec::read_only)) flags |= di_fld_disabled;
    if (has_own_help(input)) flags |= di_fld_has_look_up;
    return flags;
}

int input_length(const accept_desc& input) {
    constexpr int date_length = 11, date_time_length = 20, most = longest_input;
    if (!is_numeric(input.desc)) return std::min<int>(descriptor(input.field()), most);
    const column_type type = type_letter(input.field());
    return std::clamp(input.width,
                      type == column_type::date ? date_length
                      : has_date_and_time(type) ? date_time_length
                                                : 1,
                      most);
}

static std::uint32_t field_flags(const accept_desc& input) {
    using look = display_item_rec;
    constexpr int kept = look::alignment | look::italic | look::dim | look::fixed_width;
    const int attributes = (input.attributes & kept) | (input.has(rec::in_detail) ? look::in_section : 0);
    const bool leaves_sideways = on_key_listed(input, di_key_left) || on_key_listed(input, di_key_right);
    return accept_attr(input) | field_flags(attributes, true, input.row) |
           (leaves_sideways ? di_fld_side_arrows : 0);
}

static int input_options(const accept_desc& input, int mode) {
    int options = di_in_keep_text;
    if (on_key_listed(input, di_key_up) || on_key_listed(input, di_key_down)) options |= di_in_row_arrows;
    if ((scr->flags & frame_by_mouse) && mode == free_movement) options |= di_in_clicked;
    if (re_enter != 0) options |= di_in_again;
    scr->flags &= ~frame_by_mouse;
    return options;
}

// The length of the text in the buffer, or the key that ended the input.
static int read_field(const accept_desc& input, int options, std::span<char> buffer) {
    const std::uint32_t flags = field_flags(input);
    // At a terminal a number ends with its picture, and what is typed behind that comes on its own.
    const bool ends_with_picture = !zorclient_mode && is_numeric(input.desc);
    const int length = ends_with_picture ? input.width : input_length(input);
    pass_thru_pending_key = any_pending_key;
    if (input.get(rec::time_out) != 0) temp_timeout = get_nexpr(input.get(rec::time_out), 0);
    const window_place place = in_window(input.row, input.column);
    if (in_grid(input.row))
        return di_input_col(find_grid_column(place.column), options, scr->review_line + 1, buffer, length);
    return di_input_fp(scr->window, flags, place.row, place.column, buffer, length, options, 1.0,
                       width_in_window(input), input.size_percent, input.foreground, input.background);
}

// The blank key of input methods for Japanese and Chinese gives a wide one, which nobody sees there.
static void narrow_last_blanks(std::string& text) {
    constexpr std::string_view wide = "\u3000";
    while (_multi_byte_data == 'M') {
        const std::string_view seen = strip_trail(std::string_view(text));
        if (!seen.ends_with(wide)) break;
        text.replace(seen.size() - wide.size(), wide.size(), " ");
    }
}

// 0, or the key that ended the input.
static int read_text(const accept_desc& input, int options, std::string& text) {
    if (_batched && !must_backout) miscerror("ACCEPT in batched program");
    set_field_help(input);
    const scoped_value full(return_when_full, input.has(rec::auto_return));
    text.assign(longest_input + 1, '\0');
    const int result = read_field(input, options, text);
    temp_timeout = 0;
    helpfield = 0;
    text.resize(std::max(result, 0));
    if (result > 0 && is_numeric(descriptor(input.field()))) text += di_entered.past_end;
    return std::min(result, 0);
}

// --- one field ---

namespace {

struct field_step {
    accept_desc& input;
    const int mode;
    const bool store_anyway;
    int options = input_options(input, mode);
    bool unasked = re_enter == re_enter_automatic;
    bool shows_value = true;  // or the default, and not a text that was refused
    bool value_taken = false;
    const std::uint16_t default_date = def_date;

    ~field_step() { def_date = default_date; }

    bool is_closed() const { return input.has(rec::suppress | rec::read_only); }

    // Where the user has taken over what the field shows, he means its value, and not the part in sight.
    void replace_taken_parts(std::string& text) {
        if (text.empty() || !shows_value) return;
        def_date = default_date;
        value_taken = di_entered.unchanged;
        if (value_taken)
            text.clear();
        else if (mode == free_movement || re_enter < 0)
            text = with_hidden_parts(input, text, di_entered.taken);
    }

    check_result check(std::string text, bool is_default = false) const {
        narrow_last_blanks(text);
        put_fill(input, text);
        def_date = default_date;
        return is_default ? valid_default(input, text, store_anyway) : valid(input, text, store_anyway);
    }

    check_result check_typed(const std::string& text) const {
        // A terminal has left the rest of the old value behind it, which has no part in it.
        if (!zorclient_mode && !input.has(rec::blank)) show_typed(input, text);
        return check(text);
    }

    check_result check_empty_input() const {
        if (re_enter == re_enter_optional) return valid_as_stored(input, store_anyway);
        if (input.has(rec::optional) || input.custom->default_text) return check(put_default(input), true);
        message_str(text_of(runtime_text::field_mandatory));
        return check_refused;
    }

    // The step's result, or none when the field must be read again.
    std::optional<input_end> after_check(check_result checked) {
        if (checked != check_refused) return checked == check_passed ? accept_stored : accept_failed;
        options |= di_in_again;
        shows_value = false;
        if (!is_closed()) return look_up_wants_help ? std::optional(input_end(di_key_help)) : std::nullopt;
        message("%s: %s", field_name(input).c_str(), text_of(runtime_text::invalid_default));
        ackmsg();
        if (input.has(rec::suppress)) return input_end(di_key_cancel);
        input.flags &= ~rec::read_only;
        look_up_wants_help = false;
        return std::nullopt;
    }

    std::optional<input_end> pass() {
        if ((scr->flags & (frame_ok | frame_button_pressed)) || re_enter != 0) unpress_screen_button();
        // A value that fails when it is checked unasked is then asked for.
        if (std::exchange(unasked, false)) return after_check(valid_as_stored(input, store_anyway));
        std::string text;
        if (!is_closed() || re_enter != 0) {
            const int key = read_text(input, options, text);
            if (key == di_key_timeout) return must_backout ? input_end(di_key_cancel) : accept_failed;
            if (key < 0) return input_end(key);
            replace_taken_parts(text);
        }
        if (!text.empty()) return after_check(check_typed(text));
        if (value_taken && mode == free_movement && re_enter == re_enter_mandatory)
            return after_check(valid_as_stored(input, store_anyway));
        if (mode == free_movement) return accept_unchanged;
        return after_check(check_empty_input());
    }
};

}  // namespace

input_end accept_field(accept_desc& input, int mode, bool has_error_block, bool by_mouse, bool redisplay) {
    look_up_wants_help = false;
    if (input.is_control()) return accept_control(input, redisplay);
    field_step step{input, mode, has_error_block};
    helpline = by_mouse ? std::string() : help_line(input);
    std::optional<input_end> result;
    while (!result) result = step.pass();
    helpline.clear();
    return *result;
}
