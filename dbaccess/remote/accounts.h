// For the daemons that work in the name of the machine's users.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>

#include "lib/site/account.h"

bool has_expired(const account& user);  // only the super-user can tell: false for others

// Give up root's rights for good: 0, or the error number. `become` also puts the user's name and home in the
// environment, and takes a temporary directory out of it that is closed to him. This process keeps its
// standard files, but programs that it runs get no terminal and nothing that the user couldn't open.
int take_identity(uid_t user, gid_t group, std::span<const gid_t> groups);
int become(const account& user);
int become(uid_t user);  // for work that the super-user has asked for
// Then: goes to "/" if the folder in which the super-user has started a daemon is closed to the user, who
// could open files there as /proc/self/cwd/NAME. Tells whether it is.
bool leave_closed_folder();
// The system's audit log puts what a process does down to who has logged in: for a daemon's client or job
// that is its user. `become` sees to it.
void note_login(uid_t user);
void replace_kept_files();  // for such a program: by lib/error.log
// As `waitpid`, for a child that has become another user: if he stops it, it is killed.
pid_t wait_for_users_child(pid_t child, int& status, int options = 0);

// With whose rights the super-user works on files that others may have written: the owner of the first place
// that belongs to anybody else, be it a link or what that leads to.
uid_t ordinary_owner(std::initializer_list<std::string> places);

// A stranger learns nothing from a refused log-in. The reason is for the operator, in lib/error.log.
void log_refused_login(const std::string& daemon, int connection, std::string name, const std::string& why);
