// Who uses the mail store, where its files are, and how the store speaks to him.
#pragma once

#include <string>

// Set once by `start_mail_session`. Directories end in '/'.
extern std::string maildir;     // the Inbox: the system's mailbox, or "mailbox" in `notedir` for want of one
extern std::string pubnotedir;  // public lists, address book and telephone directory
extern std::string notedir;     // the user's folders and private lists
extern std::string newsdir;
extern std::string pub_teledex_file, pri_teledex_file;
extern std::string sendmaildir;             // the mail transfer program
extern std::string startofmail, endofmail;  // lines around each message of a mailbox; mostly empty
extern std::string nominated_host;          // the user's home mail host
extern bool is_user_home;                   // false: his mail is with the daemon of `nominated_host`
extern bool has_network;

// For the user in `user_name`, after `zor_ctrl`.
void start_mail_session();
// The same for a program without a screen, whose user need not be registered.
void start_command_line_session();
void check_mail_type();  // sets the two marker lines

// Makes `notedir` when it is missing, here or with the daemon; true when it made one.
bool setup_diary(bool verbose);
// Whether `notedir` is a directory of the user's own, making it first if need be. It says why not, and the
// desk then ends.
bool claim_notedir();

// The user's defaults. The desk reads them from the profile.
struct user_defaults {
    std::string sent_mail;  // folder names; empty: none
    std::string read_mail = "Read_Mail";
    std::string deleted_mail;
    std::string preferred_editor = "N";
    std::string suppress_unread = "N";
    std::string sort_order = "A";
    std::string expand_text = "Y";
};
extern user_defaults uo;

// How the store speaks. A program with a screen fills this in and sets `use_curses`; the defaults print a
// line on the standard output, and wait for a lock as long as it takes.
struct mail_dialogue {
    void (*message)(const std::string& text);       // on the message line; an empty text clears it
    void (*acknowledged)(const std::string& text);  // there too, and waits until the user has seen it
    void (*box)(const std::string& text);
    bool (*retry)(const std::string& text);  // a box with two buttons; true for "Retry"
};
extern mail_dialogue dialogue;
extern bool use_curses;

[[gnu::format(printf, 1, 2)]] void mail_message(const char* format, ...);
[[gnu::format(printf, 1, 2)]] void mail_box_message(const char* format, ...);
[[gnu::format(printf, 1, 2)]] void screen_message(const char* format, ...);  // only with `use_curses`

// The log of the option -x, /tmp/zormail.log. Without it `debug_log` does nothing.
bool open_debug_log();
bool is_debugging();
[[gnu::format(printf, 1, 2)]] void debug_log(const char* format, ...);

// Hands a file to the user, as far as this process may. A negative mode stays as it is.
void give_to_user(int file, int mode = -1);
