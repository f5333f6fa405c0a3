// What programs tell the user: messages in a box of their own, information texts on the message line, and the
// OK buttons that acknowledge them.
#include <utility>

#include "display/client/client_info.h"
#include "display/expected_message.h"
#include "display/internal.h"
#include "display/kept_message.h"
#include "display/process/notices.h"
#include "display/text_width.h"
#include "display/widgets/dialogs.h"
#include "lib/program_hooks.h"
#include "lib/scoped_value.h"
#include "lib/site/message_texts.h"
#include "lib/text.h"

std::int16_t msgflag;
bool di_message_erased = false;
static std::string shown_info;

// Of the OK buttons of ackmsg and press_return; apart from all keys that callers use.
constexpr di_key acknowledge_key = 0x7F000003, press_return_key = 0x7F000004;
constexpr std::uint32_t ok_flags = di_fld_centred | di_fld_highlighted;

void message(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    const std::string text = text_vformat(format, arguments);
    va_end(arguments);
    message_str(text);
}

// Told while the user leaves all screens, when nothing is drawn. He sees them as soon as somebody asks him.
static std::vector<std::string> untold;

static void keep_untold(std::string_view text) {
    constexpr std::size_t most = 10;  // a program may complain in a loop
    if (untold.size() < most && std::ranges::find(untold, text) == untold.end()) untold.emplace_back(text);
}

void di_tell_untold() {
    const scoped_value expected(message_is_expected, true);  // what he has typed behind that key
    for (const std::string& text : std::exchange(untold, {})) message_box(talven_name, text);
}

void di_tell_untold_at_end() {
    if (untold.empty() || _batched || must_backout >= 0) return;
    stop_exit_all();
    di_tell_untold();
}

void message_str(std::string_view text, bool bell) {
    if (hooks.own_screens) return hooks.own_message(text, bell);
    if (!_batched && must_backout < 0) {
        keep_untold(text);
    } else if (_batched || must_backout) {
        info_str(text);
    } else {
        message_box(talven_name, text, bell);
    }
    msgflag = 0;
}

void dispmsg(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    const std::string text = text_vformat(format, arguments);
    va_end(arguments);
    if (hooks.own_screens) flushinp();  // keys typed ahead were meant for a screen without the message
    message_str(text);
    ackmsg();
}

void info_msg(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    const std::string text = text_vformat(format, arguments);
    va_end(arguments);
    info_str(text);
}

void info_str(std::string_view text) {
    std::string shown(text);  // the text may be on the line that is now cleared
    if (hooks.own_screens) {
        hooks.own_info(shown);
        shown_info = std::move(shown);
        return;
    }
    ackmsg();
    if (_batched) {
        di_end_batch_line();
        dtext(0, "\n");
        dtext(0, shown);
        di_end_batch_line();
    } else if (di_back_end().set_message) {
        di_back_end().set_message(shown);
    } else if (_msg_win) {
        std::string line(text_of_width(shown, std::max(_msg_win->width - 1, 0)));
        std::ranges::replace(line, '\n', ' ');
        disp_text(_msg_win, 0, 0, 0, line);
        disp_refresh(_msg_win);
    }
    msgflag = -1;
    shown_info = std::move(shown);
}

bool di_shows_info(std::string_view text) {
    return msgflag < 0 && shown_info == text;
}

di_kept_message::di_kept_message() : text(msgflag < 0 ? shown_info : std::string()) {}

di_kept_message::~di_kept_message() {
    if (main_win && msgflag == 0 && !text.empty() && !_batched && !must_backout) info_str(text);
}

void di_erase_message() {
    msgflag = 0;
    if (!_msg_win) return;
    di_message_erased = true;
    for (std::size_t i = _msg_win->fields.size(); i-- > 0;) {
        di_field* field = _msg_win->fields[i].get();
        if (field->type != di_button_field || field->key != acknowledge_key) destroy_field(field);
    }
}

void clrmsg() {
    if (hooks.own_screens) return hooks.own_clrmsg();
    msgflag = 0;
    if (_batched) return;
    if (di_back_end().set_message) return void(di_back_end().set_message(""));
    di_erase_message();
    if (std::exchange(di_message_erased, false)) disp_refresh(_msg_win);
}

static bool is_one_of(int key, std::initializer_list<int> keys) {
    return std::ranges::find(keys, key) != keys.end();
}

namespace {

struct ok_button {
    di_window* window;
    di_key key;
    std::uint32_t flags;
    int row, col, width;
    std::string label;
};

}  // namespace

// Shows the button, when it isn't there yet, and waits until one of the keys comes: that key, or -1.
static int wait_for_ok(const ok_button& ok, di_key current, std::initializer_list<int> until) {
    bool created = false;
    int key = di_key_cancel;
    do {
        di_field* button = find_field(ok.window, di_button_field, ok.key, ok.row, ok.col);
        if (!button) {
            button = define_field(di_button_field, ok.window, ok.key, ok.flags, 1, ok.width, ok.row, ok.col);
            created = true;
        }
        if (!button) return di_key_cancel;
        activate_field(button, ok.label, 1);
        disp_refresh(ok.window);
        helpline.clear();
        oldhelpline.clear();
        key = di_button(ok.window, current);
    } while (!is_one_of(key, until));
    if (created) {
        destroy_field(find_field(ok.window, di_button_field, ok.key, ok.row, ok.col));
        disp_refresh(ok.window);  // the next window may open without drawing this one
    }
    return key;
}

static std::string ok_label(const char* narrow_label) {
    return DISP_COLS <= 20 ? narrow_label : lang_trans(common_text::ok);
}

int ackmsg() {
    if (hooks.own_screens) return hooks.own_ackmsg();
    if (_batched || must_backout) {
        msgflag = 0;
        return -1;
    }
    if (!zorclient_mode && !_msg_win) init_disp_int();
    if (msgflag == 0) return 0;
    const bool waits = msgflag > 0 && _msg_win;
    msgflag = 0;
    int key = di_key_enter;
    if (waits) {
        const std::string label = ok_label("<ENT>");
        const int width = std::max(text_width(label), 8);
        const ok_button ok{_msg_win, acknowledge_key, ok_flags, 0, DISP_COLS - width - 1, width, label};
        key =
            wait_for_ok(ok, acknowledge_key,
                        {di_key_enter, di_key_cancel, di_key_previous, di_key_finish, di_key_field_clicked});
    }
    clrmsg();
    return key == di_key_cancel || key == di_key_previous ? -1 : 0;
}

// The OK and Cancel buttons of a screen can't be chosen while the user is to press this one.
static void hide_screen_buttons(di_window* window) {
    for (di_key key : {di_ok_button_key, di_cancel_button_key}) {
        di_field* button = find_field(window, di_button_field, key, -1, -1);
        if (button && !(button->flags & di_fld_hidden)) update_field(button, 0, di_fld_hidden, -1, -1, {});
    }
}

int press_return(di_window* window) {
    if (_batched || must_backout) return -1;
    if (!window && di_character_mode()) window = _msg_win;
    if (!window) window = _top_win ? _top_win : std_win;
    if (!window) return -1;
    if (window->width < 4) {
        message_box(talven_name, lang_trans(common_text::press_ok));
        return 0;
    }
    hide_screen_buttons(window);
    const std::string label = ok_label("<OK>");
    const int width = std::max(text_width(label), 8);
    const int col = std::max(std::min<int>(window->width, DISP_COLS) - width - 1, 0);
    const ok_button ok{window, press_return_key, ok_flags | di_fld_ok_button, window->height - 1, col, width,
                       label};
    const int key = wait_for_ok(
        ok, 0,
        {di_key_enter, di_key_cancel, di_key_previous, di_key_finish, di_key_help, di_key_field_clicked});
    if (key == di_key_help) return di_key_help;
    return key == di_key_cancel || key == di_key_previous ? -1 : 0;
}

void notify_mail(int flag) {
    di_tell(&di_back_end_operations::notify_mail, flag);
}
