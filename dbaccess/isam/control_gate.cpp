// How those who may change the files come in, and are known to be there, whatever others who may only read
// them keep locked. See control.h, rule 11.
#include <fcntl.h>
#include <signal.h>
#include <unistd.h>

#include <cerrno>
#include <thread>

#include "dbaccess/isam/control.h"
#include "lib/rightful_names.h"

// Lets a process that may change the files come in and be seen there even when shared locks of
// readers deny it a lock of its own. It gets `setup` in the control file or, failing that, in the
// gate; then `join_writers` decides whether it may enter and `leave_setup` ends that phase.
// `show_use` needs a row claimed before. A negative process number in `processes` marks a row that
// is locked in the gate, and decides whether the gate stays open.
int gate_patience = 500;

// Success leaves two locks, `setup` shared in the control file and alone in the gate, which
// `leave_setup` frees. Failure leaves neither.
static bool wait_for_gate(shared_control& control, mapped_file& guarded) {
    // With this, nobody comes in who has `setup` alone, and nobody removes the gate.
    if (!wait_for_setup(control, byte_mode::shared)) return false;
    const auto pass = [&] {
        if (control_open_gate(control, guarded) != 0) return false;
        // The gate can lose its name between opening and locking, since `control_open_gate`
        // removes one with wrong rights. A lock on a nameless file stops nobody who opens the gate
        // by name, so the next turn opens it afresh.
        if (lock_byte(control.gate, control_byte::setup, byte_mode::alone) &&
            storage_has_name(control.gate, control.gate.path))
            return true;
        storage_close(control.gate);
        return false;
    };
    if (wait_with_progress(control, pass)) return true;
    lock_byte(control, control_byte::setup, byte_mode::free);
    return false;
}

// Do processes that may only read the file keep it, for longer than they need to come?
static bool readers_stay(shared_control& control, int patience) {
    for (int turn = 0; turn < patience; turn++) {
        // Asking for the byte alone meets any lock, asking for it shared meets only one held
        // alone. Taken for the first but not for the second means that just shared locks are
        // there.
        const bool is_kept = byte_is_taken(control, control_byte::setup) &&
                             !byte_is_taken(control, control_byte::setup, 0, byte_mode::shared);
        if (!is_kept) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return true;
}

bool wait_for_setup_or_gate(shared_control& control, mapped_file& guarded, int patience, bool for_changes) {
    if (lock_byte(control, control_byte::setup, byte_mode::alone)) return true;
    if (!readers_stay(control, patience) && wait_for_setup(control, byte_mode::alone)) return true;
    // Also reached when the wait above failed. The second look keeps the gate from being used to
    // pass somebody who holds `setup` alone.
    return for_changes && readers_stay(control, 1) && wait_for_gate(control, guarded);
}

// Asks the gate, which this process may have open: its own locks count only for others. Who can't see it must
// take it that somebody is there.
template <class question>
static bool ask_gate(const shared_control& control, bool without, question is_there) {
    if (control.gate.descriptor >= 0) return is_there(control.gate);
    mapped_file gate;
    const std::string name = control.file.path + gate_ending;
    int error = storage_open(gate, name, O_RDONLY | O_NOFOLLOW);
    if (error != 0 && error != ENOENT && clear_wrong_gate(name)) error = ENOENT;
    // Without a gate, `has_row_in_gate` wants true, so that the row still counts as held, but
    // `gate_is_lost` wants false, to notice the loss.
    const bool answer = error == 0 ? is_there(gate) : error != ENOENT || without;
    storage_close(gate);
    return answer;
}

bool join_writers(shared_control& control, bool exclusive, bool& first) {
    first = lock_byte(control, control_byte::writers, byte_mode::alone);
    if (first) {
        if (control.gate.descriptor < 0) remove_gate(control.file.path);
        return true;
    }
    if (errno != EAGAIN || exclusive || !lock_byte(control, control_byte::writers, byte_mode::shared))
        return false;
    // Perhaps only readers prevented the lock alone. Who sees no lock held alone is therefore
    // first too, though he has `writers` only shared.
    first = !others_change_files(control);
    return !first || !gate_is_lost(control);
}

bool is_first_at(const shared_control& control, const mapped_file& guarded, int patience) {
    // The second way succeeds without the index lock, so true does not mean that it is held.
    return lock_index(guarded, byte_mode::alone, patience) ||
           (!byte_is_taken(guarded, control_byte::setup, 0, byte_mode::shared) &&
            !is_used_for_changes(guarded) && !ask_gate(control, false, is_kept_alone));
}

static bool is_in_gate(const shared_control& control) {
    return control.gate.descriptor >= 0 && control.me != 0 && control_row(control) < named_rows &&
           load_once(control.block->processes[control_row(control)]) < 0;
}

void leave_setup(shared_control& control) {
    if (control.gate.descriptor >= 0) lock_byte(control.gate, control_byte::setup, byte_mode::free);
    // Closing the gate would drop the row's lock with it. `setup` in the control file goes last,
    // because it keeps others from removing the gate meanwhile.
    if (!is_in_gate(control)) storage_close(control.gate);
    lock_byte(control, control_byte::setup, byte_mode::free);
}

bool others_change_files(const shared_control& control) {
    return is_kept_alone(control.file) || ask_gate(control, false, is_kept_alone);
}

bool claim_row_in_gate(shared_control& control, mapped_file& guarded, std::uint32_t& row) {
    if (control.gate.descriptor < 0 && control_open_gate(control, guarded) != 0) return false;
    for (row = 1; row < named_rows; row++) {
        if (!lock_byte(control.gate, control_byte::rows, byte_mode::alone, row)) continue;
        // This fails if somebody holds the row alone in the control file; the gate's lock is then
        // given back and the next row tried.
        if (lock_byte(control, control_byte::rows, byte_mode::shared, row)) return true;
        lock_byte(control.gate, control_byte::rows, byte_mode::free, row);
    }
    return false;
}

void show_use(shared_control& control, mapped_file& guarded) {
    const std::uint32_t row = control_row(control);
    show_control(control, guarded);
    if (lock_byte(guarded, control_byte::rows, byte_mode::alone, row) || row >= named_rows) return;
    if (control.gate.descriptor < 0 && control_open_gate(control, guarded) != 0) return;
    if (lock_byte(control.gate, control_byte::rows, byte_mode::alone, row))
        control.block->processes[row] = -getpid();
}

bool has_row_in_gate(const shared_control& control, std::uint32_t row) {
    return ask_gate(control, true, [&](const mapped_file& gate) {
        return byte_is_taken(gate, control_byte::rows, row, byte_mode::shared);
    });
}

bool gate_is_lost(const shared_control& control) {
    const std::vector<std::int32_t> processes = control_processes(control);
    for (std::uint32_t row = 1; row < processes.size(); row++) {
        if (processes[row] >= 0 || processes[row] == INT32_MIN) continue;
        // Signal 0 only asks whether the process exists; EPERM means that it does, under another
        // user.
        const bool lives = kill(-processes[row], 0) == 0 || errno == EPERM;
        const auto is_there = [&](const mapped_file& gate) {
            return byte_is_taken(gate, control_byte::rows, row, byte_mode::shared);
        };
        if (lives && !ask_gate(control, false, is_there)) return true;
    }
    return false;
}

void leave_gate(shared_control& control) {
    // Must run while the gate is open, or `is_in_gate` says no and the entry stays, for which
    // `gate_is_lost` would seek a lock.
    if (is_in_gate(control)) control.block->processes[control_row(control)] = 0;
}

void remove_gate(const std::string& control_name) {
    const std::string name = control_name + gate_ending;
    if (access(name.c_str(), F_OK) != 0) return;
    mapped_file gate;
    const int error = storage_open(gate, name, O_RDONLY | O_NOFOLLOW);
    if (error != 0)
        clear_wrong_gate(name);
    else if (!is_kept_alone(gate))  // by who has come with another control file
        unlink_rightly_named(name);
    storage_close(gate);
}
