// The small tools of the Extra menus. Each runs in a window of its own until the user leaves it.
#pragma once

#include <string>

void calculate();
void show_cal();
void show_status();
void do_news();
void do_internet_addr();  // the private address book
// Offers the sender of a message for the private address book.
void do_add_email_addr(const std::string& name, const std::string& address);
