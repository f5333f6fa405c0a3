// Only in a user namespace may an ordinary user mount.
#pragma once

#include <sched.h>
#include <unistd.h>

#include <fstream>
#include <string>

// This process becomes the super-user of a new one, and its children share it.
inline bool enter_user_namespace() {
    const std::string user = std::to_string(geteuid()), group = std::to_string(getegid());
    return unshare(CLONE_NEWUSER) == 0 && std::ofstream("/proc/self/setgroups") << "deny" << std::flush &&
           std::ofstream("/proc/self/uid_map") << "0 " + user + " 1" << std::flush &&
           std::ofstream("/proc/self/gid_map") << "0 " + group + " 1" << std::flush;
}
