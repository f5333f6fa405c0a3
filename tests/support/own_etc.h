// For a process in a mount namespace of its own: a shell line that gives it an /etc of its own, too. A list
// that is mounted over /etc/passwd alone is gone as soon as somebody adds a user to this machine.
#pragma once

inline constexpr char making_own_etc[] =
    "mkdir etc && mount -t tmpfs none etc && cp -a /etc/. etc && mount --move etc /etc && rmdir etc";
