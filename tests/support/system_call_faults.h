// Makes a chosen system call of this thread fail, or ends the process there, whichever code makes it. A
// second thread is asked by the system before each call. For child processes: it cannot be switched off.
#pragma once

#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sched.h>
#include <signal.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <thread>

enum class call_fault {
    death,        // before the call, or halfway through it if it writes
    error,        // EIO
    disk_failure  // it writes a half, if it writes; no later call can write
};

class system_call_faults {
  public:
    // False when the system can't do this.
    static bool start(call_fault fault, long at_call) {
        cpu_set_t here;  // the two threads take turns, which is fastest on one processor
        CPU_ZERO(&here);
        CPU_SET(sched_getcpu(), &here);
        sched_setaffinity(0, sizeof here, &here);
        std::thread(watch, fault, at_call).detach();
        watching.wait(false);
        sock_filter ask = BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_USER_NOTIF);
        const sock_fprog filter{1, &ask};
        prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0);
        listener = static_cast<int>(
            syscall(SYS_seccomp, SECCOMP_SET_MODE_FILTER, SECCOMP_FILTER_FLAG_NEW_LISTENER, &filter));
        return listener >= 0;
    }
    // Calls go through from now on. Tells whether the chosen one has come.
    static bool stop() {
        stopped = true;
        return struck;
    }

  private:
    static inline std::atomic<int> listener = -1;
    static inline std::atomic<bool> watching = false, stopped = false, struck = false;

    static bool is_one_of(const seccomp_data& call, std::initializer_list<long> numbers) {
        return std::find(numbers.begin(), numbers.end(), call.nr) != numbers.end();
    }
    // Those of the memory's keepers, and those that never fail.
    static bool is_spared(const seccomp_data& call) {
        return (call.nr == SYS_mmap && (call.args[3] & MAP_ANONYMOUS)) ||
               is_one_of(call, {SYS_munmap, SYS_madvise, SYS_mprotect, SYS_brk, SYS_futex, SYS_sched_yield,
                                SYS_umask, SYS_getpid, SYS_getuid, SYS_clock_gettime, SYS_rt_sigprocmask,
                                SYS_sigaltstack, SYS_close});
    }
    static long write_half(const seccomp_data& call) {
        if (call.nr == SYS_pwritev2) {
            iovec half = *reinterpret_cast<const iovec*>(call.args[1]);
            half.iov_len /= 2;
            return pwritev2(static_cast<int>(call.args[0]), &half, 1, static_cast<off_t>(call.args[3]),
                            static_cast<int>(call.args[5]));
        }
        return syscall(call.nr, call.args[0], call.args[1], call.args[2] / 2, call.args[3]);
    }

    static void strike(call_fault fault, const seccomp_data& call, seccomp_notif_resp& answer) {
        const bool halves = fault != call_fault::error;
        struck = true;
        answer.flags = 0;
        if (halves && is_one_of(call, {SYS_write, SYS_pwrite64, SYS_pwritev2}))
            answer.val = write_half(call);
        else
            answer.error = -EIO;
        if (fault == call_fault::death) kill(getpid(), SIGKILL);
    }

    static void watch(call_fault fault, long at_call) {
        watching = true;
        watching.notify_one();
        while (listener < 0) sched_yield();  // the other side can't wake it: that call would wait here, too
        for (long calls = 0;;) {
            seccomp_notif asked{};
            if (ioctl(listener, SECCOMP_IOCTL_NOTIF_RECV, &asked) != 0) continue;
            seccomp_notif_resp answer{asked.id, 0, 0, SECCOMP_USER_NOTIF_FLAG_CONTINUE};
            const bool counts = !stopped && !is_spared(asked.data);
            if (counts && ++calls == at_call)
                strike(fault, asked.data, answer);
            else if (counts && struck && fault == call_fault::disk_failure &&
                     is_one_of(asked.data,
                               {SYS_write, SYS_pwrite64, SYS_pwritev2, SYS_ftruncate, SYS_fallocate}))
                answer = {asked.id, 0, -EIO, 0};
            ioctl(listener, SECCOMP_IOCTL_NOTIF_SEND, &answer);
        }
    }
};
