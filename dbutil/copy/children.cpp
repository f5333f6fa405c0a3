/*
 * Runs several copies of this program side by side, one object each. multi_zorcopy enters a new
 * process in a free slot of zorcopy_pid, and waits first for one to end when all slots are taken.
 * However the end of a child is noticed, its slot goes through free_slot, which raises the level
 * of the run and passes the child's log on to the parent's messages. settings.num_zorcopys must be
 * set before, and wait_for_zorcopys(true) collects the children that still run.
 */
#include "dbutil/copy/children.h"

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdio>
#include <fstream>

#include "dbutil/copy/copy_run.h"
#include "display/process/child_process.h"
#include "display/process/notifications.h"
#include "lib/site/paths.h"
#include "lib/site/session_table.h"
#include "lib/text.h"

namespace zorcopy {

static std::array<pid_t, most_children> zorcopy_pid{};  // 0: the slot is free

// The number of slots when none has it.
static int slot_of(pid_t child) {
    // Only the first num_zorcopys slots are searched, so slot_of(0) gives the first free slot
    // within the limit of this run.
    const auto first = zorcopy_pid.begin();
    return static_cast<int>(std::find(first, first + settings.num_zorcopys, child) - first);
}

static int running_children() {
    return most_children - static_cast<int>(std::ranges::count(zorcopy_pid, 0));
}

// Not in the data folder: a colleague could put a pipe or a link there until it is read.
static std::string child_log(int slot) {
    return private_tmp_dir() + text_format("/zorcopy_%d.tmp", slot);
}

static void show_child_zorcopy_log(int slot) {
    constexpr std::size_t longest_piece = 98;
    std::ifstream log(child_log(slot));
    if (!log) return;
    if (settings.verbose) mess("Output of zorcopy (%d):", slot);
    for (std::string line; std::getline(log, line);) {
        // In a line without any other character find_last_not_of gives npos, and npos + 1 is 0, so
        // the whole line is erased.
        line.erase(line.find_last_not_of('\r') + 1);
        // The test for 0 lets an empty line through as one blank message. A line of 200 characters
        // becomes pieces of 98, 98 and 4.
        for (std::size_t at = 0; at == 0 || at < line.size(); at += longest_piece)
            mess("%s", line.substr(at, longest_piece).c_str());
    }
    std::remove(child_log(slot).c_str());
}

static void free_slot(int slot, exit_level level) {
    zorcopy_pid[slot] = 0;
    raise_level(level);
    // This comes before the log is shown, because next_row looks at troubles.warning when it
    // decides whether a full screen waits for the user.
    if (level != level_clean) note_warning();
    show_child_zorcopy_log(slot);
}

static void child_has_ended(pid_t child, int status) {
    const int slot = slot_of(child);
    // wait() reports any child of this process, also one that has no slot here.
    if (slot == settings.num_zorcopys) return;
    const bool has_warned = WIFEXITED(status) && WEXITSTATUS(status) == level_warning;
    // A child exits with its own exit_level, see end_run. Whatever is neither 0 nor level_warning
    // counts as an error, also death by a signal.
    free_slot(slot, status == 0 ? level_clean : has_warned ? level_warning : level_error);
}

static void give_up_children() {
    blank_line();
    mess("WARNING: wait failed for child copy processes!");
    mess("Unable to identify status of copy");
    blank_line();
    // With ECHILD there is nothing left to wait for, so all slots must be freed or the loop in
    // wait_for_zorcopys would not end.
    for (int slot = 0; slot < most_children; ++slot)
        if (zorcopy_pid[slot] != 0) free_slot(slot, level_warning);
}

static void look_for_vanished_children() {
    for (int slot = 0; slot < most_children; ++slot) {
        if (zorcopy_pid[slot] == 0 || process_exists(zorcopy_pid[slot])) continue;
        blank_line();
        mess("Unable to identify status of copy");
        free_slot(slot, level_warning);
    }
}

// The child, or minus the reason why none has ended.
static pid_t wait_a_while(int& status) {
    constexpr unsigned seconds = 30;
    const alarm_guard alarm([](int) {}, seconds);
    const pid_t child = wait(&status);
    // The result is made before the guard is destroyed, so errno is still that of wait().
    return child < 0 ? -errno : child;
}

void wait_for_zorcopys(bool all) {
    // With 3 running and all false, 2 may be left, so one end is enough. With none running the
    // loop is not entered.
    const int most_left = all ? 0 : std::max(running_children() - 1, 0);
    while (running_children() > most_left) {
        int status = 0;
        const pid_t child = wait_a_while(status);
        if (child > 0)
            child_has_ended(child, status);
        else if (child == -ECHILD)
            give_up_children();
        else
            look_for_vanished_children();
    }
}

void multi_zorcopy(const std::string& object) {
    if (running_children() == settings.num_zorcopys) wait_for_zorcopys(false);
    // A stop signal that came during the wait throws here, before another child is started.
    check_signals();
    const int slot = slot_of(0);
    arg_vector arguments = settings.command;
    // The -f makes the new process a child, see become_child. It stands behind the options passed
    // on, so its effect on pausing is the last one.
    arguments.insert(arguments.end(), {"-f", child_log(slot), object});
    errno = ENOENT;  // of a program that is not found
    const pid_t child = private_tmp_dir().empty() ? -1 : fexec(arguments[0], arguments);
    if (child < 0) {
        // Saved at once, since the messages below may change errno.
        const int error = errno;
        blank_line();
        mess("Can't execute: %s (errno=%d)", arguments[0].c_str(), error);
        mess("NOTE: Object not processed: %s", object.c_str());
        blank_line();
        raise_level(level_error);
        return;
    }
    zorcopy_pid[slot] = child;
    mess_nolog("Invoking " + object + " process ...");
    mess_nolog("");
    if (settings.verbose) mess("Invoked zorcopy (%d)", slot);
}

}  // namespace zorcopy
