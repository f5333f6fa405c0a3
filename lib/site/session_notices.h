// Signals that tell another session of new mail (SIGUSR1) or of a conversation (SIGUSR2). The session table
// may hold the number of a process that is long gone, and these signals kill a stranger who has it now.
#pragma once

#include <sys/types.h>

// Signals the process if it stands in the session table, is a program of this installation, and catches both
// SIGUSR2 and this signal. False also where this user may not look.
bool signal_session(pid_t process, int signal_number);

// Whether there is such a process, and it is a program of this installation. Of another user's process its
// name tells that, if he is registered: one that he has started through a link with another name doesn't
// count. Where the system hides it, it is taken for granted.
bool runs_own_program(pid_t process);

// Removes a call to such a process that its killed caller has left behind, and that keeps all others from
// calling; through zornotify where it was another user's.
bool free_line(pid_t process);

// Signals such a process, through zornotify where the right is lacking. False: it was passed over.
bool notify_session(pid_t process, int signal_number);
