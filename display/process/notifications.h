// Notices that other sessions send with signals (new mail, a conversation, a diary warning), the protected
// sections during which they wait, and alarms.
//
// 1. Signal handlers only set flags and wake a waiting key read.
// 2. What they ask for is done by serve_signals, which runs where nothing is half done: in `safe`, when an
//    input call starts, and in the key reader whenever its wait was interrupted.
// 3. Notices wait until the user pauses in the last one: the keys that he types are meant for the field, and
//    nobody may be there while a program works, whose locks would wait. Nor are they shown while unsafe.
// 4. Inside an I/O section a signal that ends the program waits for the section's end. A program with its
//    own handlers looks at io_processing in them, and leaves the rest to io_sig_proc.
#pragma once

#include <csignal>
#include <cstdint>
#include <ctime>

extern std::int16_t is_safe;                      // 1: notices are shown as soon as they come
extern volatile std::sig_atomic_t io_processing;  // 1 inside an I/O section
extern void (*volatile io_sig_proc)(int);         // put off by a handler; `safe` runs it with io_sig
extern volatile std::sig_atomic_t io_sig;

void zor_signal();  // installs the handlers, once per session
int not_safe(int value = 0);
void safe();
void no_io_sig();
int unblock_sig(int signal_number);  // this signal may end the program inside the section too

void mail_signal(int signal_number);
void write_signal(int signal_number);
void diary_signal(int signal_number);
void catch_alarm(int signal_number);
void set_alarm_proc(void (*handler)(int));  // null ignores alarms

// For a screen program: a signal that would end it at once ends it through `tidy_up` instead, so that the
// terminal is given back; a second one ends it at once.
void end_tidily_on_signals();

// For a tool that chooses its own moments to stop: a signal that would end it is noted in `stop_signal` and
// backs out of every input, also of one that is just about to wait.
void back_out_on_signals();
void note_stop_signal(int signal_number);  // their handler
extern volatile std::sig_atomic_t stop_signal;

// For every program with handlers of its own: from now on they end the waits of lib/lock_wait.h.
void tell_waits_of_signals();

// Does what signals have asked for, but shows no notices.
void serve_signals();
// The same where a signal or a pause has ended a wait for keys. There the user can be asked, so a program
// that notes some signals itself adds its part.
void serve_signals_in_wait();
extern void (*serve_noted_signals)();

// For the input timeout: it rang again although the program is already backing out.
extern volatile std::sig_atomic_t di_timeout_in_backout;

// An alarm in another one's place. The other goes on afterwards with the time that it had left; one that
// rings sooner keeps its place.
class alarm_guard {
  public:
    alarm_guard(void (*handler)(int), unsigned seconds);
    ~alarm_guard();
    alarm_guard(const alarm_guard&) = delete;
    alarm_guard& operator=(const alarm_guard&) = delete;

  private:
    struct sigaction previous;
    unsigned seconds_left;
    std::time_t started;
    bool in_place;
};

int any_mail();  // 1 when the user's mailbox holds mail that no program has in hand
