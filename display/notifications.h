// Notices that other sessions send with signals (new mail, a conversation, a diary warning), and the
// protected sections during which they wait.
//
// 1. Signal handlers only set flags and wake a waiting key read.
// 2. What a notice shows is shown by serve_signals, which runs where nothing is half done: in `safe` and in
// the key
//    reader, before it waits and whenever its wait is interrupted.
// 3. Between not_safe or no_io_sig and safe no notice is shown.
#pragma once

#include <csignal>
#include <cstdint>

extern std::int16_t is_safe;        // 1: notices are shown as soon as they come
extern std::int32_t io_processing;  // 1 inside an I/O section

// A handler that was put off because its signal came inside an I/O section; `safe` runs it.
extern void (*volatile io_sig_proc)(int);
extern volatile std::sig_atomic_t io_sig;

void zor_signal();  // installs the handlers, once per session
int not_safe(int value = 0);
void safe();
void no_io_sig();
int unblock_sig(int signal_number);

void mail_signal(int signal_number);
void write_signal(int signal_number);
void diary_signal(int signal_number);
void catch_alarm(int signal_number);
void set_alarm_proc(void (*handler)(int));  // null ignores alarms

// Does what signals have asked for. True when the screen may have changed.
bool serve_signals();

int any_mail();  // 1 when the user's mailbox holds mail
