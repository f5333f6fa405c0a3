/*
 * Keeps a stack of levels, one per open branch, and notes in them which objects may have lost
 * their record lock. Notes go to the innermost level; check_record_lock asks from there outwards,
 * and pop_lock_level folds a finished branch into the one around it. With an empty stack nothing
 * is noted, so a level has to be opened first, which pop_all_lock_levels does as well.
 */
#include "compiler/statements/lock_levels.h"

#include <utility>
#include <vector>

#include "compiler/definitions/objects.h"
#include "language/compile_messages.h"
#include "language/scanner.h"

namespace {

struct lock_entry {
    code_link object;
    lock_state state;
};

// A branch of the code. Its own state stands for the objects without an entry.
struct lock_level {
    // `locked` also covers a branch that has changed nothing, so a look-up goes on to the level
    // outside.
    lock_state state = lock_state::locked;
    std::vector<lock_entry> entries;

    lock_entry* find(code_link object) {
        for (lock_entry& entry : entries)
            if (entry.object == object) return &entry;
        return nullptr;
    }
};

}  // namespace

static std::vector<lock_level> lock_levels;  // the innermost last

void new_lock_level() {
    lock_levels.emplace_back();
}

void pop_lock_level() {
    if (lock_levels.empty()) return;
    const lock_level inner = std::move(lock_levels.back());
    lock_levels.pop_back();
    if (lock_levels.empty()) return;
    lock_level& outer = lock_levels.back();
    for (const lock_entry& entry : inner.entries) {
        if (entry.state == lock_state::locked) continue;
        if (lock_entry* known = outer.find(entry.object)) {
            // The branch may not have run, so a lock lost in it becomes doubtful outside. One
            // already lost there stays lost.
            if (known->state == lock_state::locked) known->state = lock_state::on_some_paths;
        } else {
            outer.entries.push_back({entry.object, lock_state::on_some_paths});
        }
    }
    if (inner.state != lock_state::locked && outer.state == lock_state::locked)
        outer.state = lock_state::on_some_paths;
}

void clear_sub_lock_level(bool left) {
    if (lock_levels.empty()) return;
    // Once branches have met, one path without the lock is enough to treat it as gone. Behind a
    // statement that leaves, `locked` makes pop_lock_level carry nothing outwards.
    auto settle = [left](lock_state& state) {
        if (left)
            state = lock_state::locked;
        else if (state == lock_state::on_some_paths)
            state = lock_state::unlocked;
    };
    settle(lock_levels.back().state);
    for (lock_entry& entry : lock_levels.back().entries) settle(entry.state);
}

void pop_all_lock_levels() {
    lock_levels.clear();
    new_lock_level();
}

lock_state flag_lock(code_link object, bool locked) {
    if (lock_levels.empty() || file_type(object) != 'I') return lock_state::unlocked;
    const lock_state now = locked ? lock_state::locked : lock_state::unlocked;
    if (lock_entry* known = lock_levels.back().find(object)) return std::exchange(known->state, now);
    lock_levels.back().entries.push_back({object, now});
    return lock_state::locked;
}

// Takes back a flag_lock, given the state which that call returned.
void restore_lock(code_link object, lock_state before) {
    if (lock_levels.empty()) return;
    if (lock_entry* known = lock_levels.back().find(object)) known->state = before;
}

void flag_unlock_all() {
    if (lock_levels.empty()) return;
    lock_levels.back().state = lock_state::unlocked;
    // An entry takes precedence over the level's own state, so both have to change.
    for (lock_entry& entry : lock_levels.back().entries) entry.state = lock_state::unlocked;
}

void check_record_lock(code_link object) {
    if (file_type(object) != 'I') return;
    for (auto level = lock_levels.rbegin(); level != lock_levels.rend(); ++level) {
        const lock_entry* known = level->find(object);
        const lock_state state = known ? known->state : level->state;
        if (state == lock_state::unlocked) {
            inform_msg("Record may not be locked", word);
            return;
        }
        // An entry settles the question even when it is on_some_paths, which gives no message.
        if (known) return;
    }
}
