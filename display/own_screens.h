// For a program that draws with the screen library itself and never starts the display interface. What the
// shared code shows (messages, notices, the screen after a child) is then handed to the program's own layer.
#pragma once

#include <string>
#include <string_view>

enum class conversation_answer { accepted, refused, none };

struct own_screen_layer {
    // In place of message_str, info_str, ackmsg and clrmsg. They keep `msgflag`.
    void (*show_message)(std::string_view text, bool bell);
    void (*show_info)(std::string_view text);
    int (*acknowledge)();
    void (*clear_message)();
    void (*refresh_all)();

    bool (*notices_wait)();  // for the next input
    void (*new_mail)();
    // An input that ends with di_key_timeout says that the caller has given up.
    conversation_answer (*ask_for_conversation)(const std::string& caller);
};

extern const own_screen_layer* own_screens;  // null in every other program
