// What zormail does without a screen. Each runs after `start_command_line_session`.
#pragma once

#include <optional>
#include <span>
#include <string>

// Sends the standard input. The arguments are recipients and pairs "-a FILE". True when everybody got it,
// with every file.
bool send_mail_to(std::span<const std::string> arguments);

// Moves the Inbox's first unread message, of that subject if one is given, to a file; true when it did.
bool do_file_first_unread(const std::string& path, const std::optional<std::string>& subject);
// For a program's mail-read: removes the message of its note (see lib/site/mail_in_hand.h) from the Inbox,
// and copies the next one to the file, which it notes. Without a file it only removes.
bool do_next_for_program(const std::string& note, const std::string& path);

// Whether the installation has the program that the pager mode needs; says so when not. To be asked before
// any fork; the exit status is then 1.
bool has_pager_program();
// Passes the pager users' mail on until a signal ends the program.
[[noreturn]] void do_pager(const std::string& mailbox_name, bool ignore_new_mail_signal);
