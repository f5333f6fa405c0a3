// The printer that hangs on the user's terminal. While the pass-through is on, the terminal hands it all that
// it receives; so whatever draws, or reads a key, switches it off first.
#pragma once

#include <cstdint>
#include <string_view>

extern std::uint8_t _slave_on;

int have_slave();
int slave_on();   // 0 when the terminal has no printer
int slave_off();  // 1 when it was on

// These switch it on, and give 0 when that can't be done.
int wrt_slave(const char* text);           // carries out padding markers
int wrt_slave_sz(std::string_view bytes);  // unchanged, but for what would end the pass-through

void di_puts(std::string_view text);  // to standard output, not flushed

// While output is held it leaves with flush_terminal, otherwise line by line.
void hold_terminal_output(bool on);
void put_terminal_bytes(std::string_view bytes);  // of any length; a signal loses none that are held
