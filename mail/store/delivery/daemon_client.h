// The client side of the mail daemon's protocol. A short is two bytes, high byte first; a string is a short
// with its length, then its bytes. A read gives up after a minute and closes the connection,
// since a late answer would be taken for that of the next request.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "lib/descriptor.h"

enum mail_daemon_code {
    request_end = 0,
    request_log_on = 1,
    request_read_inbox = 12,
    request_deliver = 14,
    request_rewrite_inbox = 16,
    request_check_inbox = 18,
    request_setup_diary = 24,
    request_create_folder = 26,
    request_delete_folder = 28,
    request_read_profile = 30,
    request_write_profile = 32,
    request_list_folders = 34,
    request_read_folder = 36,
    request_append = 38,
    request_check_folder = 40,
    request_rewrite_folder = 42,
    request_access_folder = 44,
    request_read_message = 46,
    request_replace_message = 48,
    request_mark_read = 50,
    request_mark_deleted = 52,
    request_diary_counts = 54,
    request_greeting = 56,
    request_find_text = 58,
    // The first short of a connection.
    session_connection = 6001,
    delivery_connection = 6969
};

inline constexpr int end_of_mailbox = -1;  // ends the lines of a whole mailbox or folder

struct daemon_connection {
    file_descriptor socket;
    bool timed_out = false;
    bool is_logged_on = false;
    bool is_trusted = false;  // from the first answer on; nothing of a message is sent before

    bool connect(const std::string& host);
    void end();  // tells the daemon so, and closes
    bool write_short(int value);
    bool write_str(std::string_view text);
    bool write_line(std::string_view line);   // a long one in several strings
    bool write_lines(std::string_view text);  // a string for each line, then the short 0
    int read_short();                         // -1 also when it fails
    std::optional<std::string> read_bytes(std::size_t count);
    // Appends strings until the length that ends them; false when the connection broke first.
    bool read_lines(std::string& text, int end_mark = 0);

    // Sends shorts and strings.
    template <class... values>
    bool send(const values&... value) {
        return (send_one(value) && ...);
    }
    // The same, and gives the short that answers; -1 when anything fails.
    template <class... values>
    int ask(const values&... value) {
        return send(value...) ? read_short() : -1;
    }

  private:
    bool send_one(int value) { return write_short(value); }
    bool send_one(std::string_view text) { return write_str(text); }
    bool write_net(std::string_view bytes);
};

extern daemon_connection daemon_session;  // of a user who is not at home

// Opens the session with all its messages, from "Connecting to ..." on. False: the program is to end with -1.
bool log_on_to_daemon(const std::string& program_name);
void log_off_daemon();  // nothing without a session
