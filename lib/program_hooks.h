// What the libraries call upward. A program fills in `hooks` before it calls anything else; the defaults suit
// small tools: messages go to standard output, errors end the program, nothing needs a screen or a database.
//
// The functions below the structure are what library code calls. A program's own version is an ordinary
// function of any other name, put into `hooks`.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "lib/site/message_texts.h"

struct object_info;  // the run-time state of one object of a loaded program

enum class conversation_answer { accepted, refused, none };

struct program_hooks {
    // The program. `tidy_up` ends it, or leaves by an exception; it never returns to its caller.
    void (*tidy_up)(int status);
    int (*close_a_file)();                // frees one descriptor after an open failed for lack of one
    void (*write_out_reports)();          // before another program starts, which may read them
    std::span<const message_text> texts;  // the program's own message texts, numbers from 10000

    // Reports of fatal errors. They end the program through `tidy_up`.
    void (*ioerror)(std::string_view operation, const object_info* object, int error, bool show_key);
    void (*execerror)(const std::string& text);
    void (*miscerror)(const std::string& text);

    // The display.
    void (*message)(const std::string& text);         // needs the user's attention
    int (*press_return)();                            // waits for OK: 0 pressed, below 0 not
    void (*di_talven_name)(const std::string& name);  // the product name that windows show
    std::string (*di_curr_module_code)();
    std::string (*di_curr_function_code)();
    bool (*x_windows)();  // the program draws into its own X11 window
    int (*do_child)(
        const std::vector<std::string>& arguments);  // runs a program and waits: its wait status or -1
    void (*zor_signal)();                            // installs the handlers of user notices

    // Keys that the program answers while a field is read.
    int (*give_help)();  // -1: help is switched off and the caller gets the key
    int (*give_phelp)();
    int (*give_nhelp)();
    int (*give_info)();
    int (*di_cust_screen)();
    int (*run_talven_quick_links)(int maintain);
    void (*close_quick_links)();
    void (*print_util)();
    void (*print_screen)();

    // A program that draws with the screen library itself, and never starts the display interface, sets
    // `own_screens` and all that follow here: they show what the shared code has to tell.
    bool own_screens = false;
    void (*own_message)(std::string_view text, bool bell) = nullptr;  // these four keep `msgflag`
    void (*own_info)(std::string_view text) = nullptr;
    int (*own_ackmsg)() = nullptr;
    void (*own_clrmsg)() = nullptr;
    void (*own_refresh_all)() = nullptr;
    bool (*notices_wait)() = nullptr;  // for the next input
    void (*new_mail)() = nullptr;
    // An input that ends with di_key_timeout says that the caller has given up.
    conversation_answer (*ask_for_conversation)(const std::string& caller) = nullptr;

    // The database layer.
    int (*use_network)();        // -1 undecided, 0 files are local, 1 all data is on the default server
    std::string (*host_name)();  // the default server
    int (*io_sort_cmp_str)(std::string_view a, std::string_view b);  // by the installed collating sequence

    // The interpreter, called by the database layer.
    void (*audit_get)(object_info* object, const std::uint8_t* record);
    void (*audit_log)(object_info* object, const std::uint8_t* record,
                      int kind);  // 7 insert, 8 update, 9 delete
};

extern program_hooks hooks;

// Set by the program's start-up when it runs without a terminal dialogue.
extern std::uint8_t _batched;

[[noreturn]] void tidy_up(int status);
int close_a_file();
[[noreturn]] void ioerror(std::string_view operation, const object_info* object, int error,
                          bool show_key = false);
[[noreturn, gnu::format(printf, 1, 2)]] void execerror(const char* format, ...);
[[noreturn, gnu::format(printf, 1, 2)]] void miscerror(const char* format, ...);

// Shows a formatted text through the `message` hook.
[[gnu::format(printf, 1, 2)]] void format_message2(const char* format, ...);
