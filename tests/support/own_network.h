// A network that only this process and its children see. It takes the super-user.
#pragma once

#include <net/if.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstring>

class own_network {
  public:
    own_network() {
        if (unshare(CLONE_NEWNET) != 0) return;
        const int fd = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
        ifreq loopback{};
        std::strcpy(loopback.ifr_name, "lo");
        loopback.ifr_flags = IFF_UP | IFF_RUNNING;
        ready = ioctl(fd, SIOCSIFFLAGS, &loopback) == 0;
        close(fd);
    }
    bool ready = false;
};
