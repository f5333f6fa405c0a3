// Between the signal handling and what notices show.
#pragma once

#include <string>
#include <string_view>

void di_install_handler(int signal_number, void (*handler)(int), int flags = 0);
// Those that have come, each kind once, when the user has paused and the program isn't in a protected
// section.
void di_show_notices();
// On the message line, as a box would take keys that are meant for what stands below it. What is covered or
// cleared before its user can have read it comes again when he next pauses.
void di_tell_notice(const std::string& text);
bool di_shows_info(std::string_view text);  // the message line
// A question would take the rest of an entry: one is begun, or may be at the workstation, which keeps it to
// itself.
extern bool di_in_entry;
