// The calls that insert, rewrite and delete records: each is one change of the file, or none.
#include <cerrno>
#include <cstring>
#include <utility>

#include "dbaccess/isam/known_record.h"
#include "dbaccess/isam/locate.h"
#include "dbaccess/isam/record_locks.h"
#include "dbaccess/isam/undo_room.h"

// The number behind the value keeps entries of equal values apart and sorts them by record.
static void value_entry(const index_key& key, const std::uint8_t* record, std::uint32_t number,
                        tree_entry& entry) {
    key_value(key.desc, record, entry.data());
    put_number(entry.data(), key.length, number);
}

// The tree of free record numbers has no key values.
const index_key free_numbers = {{ISDUPS, 0, {}}, 0};

namespace {

// How a change is to be made.
struct change_order {
    isam_handle& handle;
    int options;
    is_witness* witness = nullptr;

    // Null without ISLOCK; take_entry then leaves the old value free for others.
    isam_handle* locker() const { return options & ISLOCK ? &handle : nullptr; }
};

}  // namespace

static int begin(const change_order& how, file_change& change) {
    int error = begin_change(*how.handle.file, change);
    // split() looks at this: for an undo it halves nodes rather than leaving one end full.
    change.undoes = how.options & ISUNDO;
    return error;
}

// A change that is refused must leave no lock behind: others need the number of a new record for theirs.
static int lock_for(file_change& change, isam_handle& handle, std::uint32_t number) {
    const int error = lock_record(change.file->control, number);
    // Only a lock that neither this handle nor another one of the process had before is noted in
    // the change. An older one isn't the change's to give up when it fails.
    if (error == 0 && handle.locks.insert(number).second && !other_handle_locks(handle, number))
        change.locks.push_back(number);
    return error;
}

// The last step of each change, also of one that has failed: the functions before it leave their
// error in the change and go on. What commit_change is to tell and to keep must be filled in
// before the call.
static int commit(const change_order& how, file_change& change, std::uint32_t number) {
    // Without ISROOM no room is kept for taking this change back.
    if (!(how.options & ISROOM)) change.keeps = {};
    change.witness = how.witness;
    change.told.path = change.file->path;
    change.told.number = static_cast<std::int32_t>(number);
    int error = commit_change(change);
    // Only a change that was made adds to the handle's share.
    if (error == 0) how.handle.kept += change.keeps;
    if (error != 0)
        for (const std::uint32_t lock : change.locks) how.handle.locks.erase(lock);
    return error;
}

static void count_records(file_change& change, int more) {
    std::uint8_t* meta = alter_meta(change);
    // -1 becomes 0xFFFFFFFF, and the unsigned sum wraps: 10 records become 9. find_tree relies on
    // this count to tell an empty tree from a damaged page.
    put_be32(meta + meta_page::records,
             get_be32(meta + meta_page::records) + static_cast<std::uint32_t>(more));
}

// Another process that freed the value may have to bring it back. Asked last: a value that a record has is
// refused for good.
static void refuse_kept_value(file_change& change, int order, const index_key& key, const tree_entry& entry) {
    shared_control& control = change.file->control;
    // Without any value locks the search for one is saved. An earlier error, such as a duplicate,
    // must not be replaced, and keys that allow duplicates can't clash.
    if (control.block->value_locks == 0 || change.error != 0 || (key.desc.flags & ISDUPS)) return;
    std::size_t length = static_cast<std::size_t>(key.length);
    if (locked_elsewhere(control, value_lock(order, {entry.data(), length}))) change.error = ISERR_KEY_LOCKED;
}

// Needs no test between the two calls: tree_insert does nothing once the change has an error, and
// neither does the check after it.
static void add_entry(file_change& change, int order, const index_key& key, const tree_entry& entry) {
    tree_insert(change, order, key, entry.data());
    refuse_kept_value(change, order, key, entry);
}

// Takes a record's value out of an index. With `keeps`, nobody else can use it before that handle's locks go.
static void take_entry(file_change& change, int order, const index_key& key, const tree_entry& entry,
                       isam_handle* keeps) {
    // Putting the value back may split a node on every level and add a root: for a tree of 2
    // levels that makes 3 pages.
    change.keeps.key_pages += pages_for_entry(change, order);
    tree_remove(change, order, key.length, entry.data());
    if (keeps == nullptr || change.error != 0 || (key.desc.flags & ISDUPS)) return;
    std::uint32_t lock = value_lock(order, {entry.data(), static_cast<std::size_t>(key.length)});
    const int error = lock_for(change, *keeps, lock);
    // The lock stands for a value here, not for a record, so the caller gets the error that says
    // so.
    change.error = error == ISERR_LOCKED ? ISERR_KEY_LOCKED : error;
}

// A number for a record: the first free one from `from` on that nobody else has locked, else the next; for a
// new one, whose `from` is 0, first the last free one. This process may have deleted a record through one
// handle that it has locked through another, which would take the new one for it.
static std::uint32_t take_number(const isam_handle& handle, file_change& change, std::uint32_t from,
                                 bool& appended) {
    // Locks of other processes always count. Those of other handles in this process don't count
    // for the number asked for, which a roll-back must be able to get again.
    const auto may_take = [&](std::uint32_t number) {
        const bool is_back = number == from;  // by a roll-back: it gets its own
        return !locked_elsewhere(change.file->control, number) &&
               (is_back || !other_handle_locks(handle, number));
    };
    tree tree;
    tree_path path;
    std::uint8_t wanted[8] = {};  // as much as searches load
    put_number(wanted, 0, from);
    // A tree without levels has nothing to search, and the number then comes from the end of the
    // file.
    const bool has_free = find_tree(change.view, 0, 0, tree) && tree.levels > 0;
    // Others may have locked very many: one end isn't enough, or a file whose records are all replaced again
    // and again grew each time.
    for (const bool forwards : {true, false}) {
        // Only a new record may take any number. With a given one, going on from the last free
        // number would lead away from it.
        if (!forwards && from != 0) break;
        // Forwards starts at the first free number not below `from`. With 3, 7 and 9 free, `from`
        // 5 gives 7, and 0 gives 3.
        bool found = has_free && (forwards ? tree_find(change.view, tree, wanted, path)
                                           : tree_last(change.view, tree, path));
        // At most 16 numbers are tried in each direction, so many locked ones cost room in the
        // file rather than time.
        for (int tries = 0; found && path.levels > 0 && tries < 16; tries++) {
            // Copied out of the leaf, because tree_remove moves the entries that the path points
            // to. The zeros behind the 4 bytes make up the 8 that a search loads.
            tree_entry entry = {};
            std::memcpy(entry.data(), path_entry(tree, path), 4);
            if (const std::uint32_t number = get_be32(entry.data()); may_take(number)) {
                tree_remove(change, 0, 0, entry.data());
                appended = false;
                return number;
            }
            found = forwards ? tree_next(change.view, tree, path) : tree_previous(change.view, tree, path);
        }
    }
    std::uint8_t* meta = alter_meta(change);
    std::uint32_t slots = get_be32(meta + meta_page::slots);
    // Callers get numbers as signed 32-bit ones, so 2147483647 is the last. The error stays in the
    // change, and the steps after this go on until commit.
    if (slots >= 0x7FFFFFFF) change.error = ISERR_NO_SPACE;
    put_be32(meta + meta_page::slots, slots + 1);
    appended = true;
    // Record numbers start at 1: behind 5 slots comes number 6.
    return slots + 1;
}

// Inserts under the number given, when that is free.
static int insert(const change_order& how, const std::uint8_t* record, std::uint32_t& number) {
    // `number` goes in as a wish, 0 for none, and comes out as the number taken. It must be
    // settled before the keys, since every entry contains it.
    isam_file& file = *how.handle.file;
    std::vector<std::uint8_t>& slot = how.handle.record;
    file_change change;
    if (int error = begin(how, change)) return error;
    bool appended;
    number = take_number(how.handle, change, number, appended);
    tree_entry entry;
    int order = 0;
    for (const index_key& key : file.keys) {
        value_entry(key, record, number, entry);
        // Trees are counted from 1 in the order of the keys; tree 0 has the free numbers.
        add_entry(change, ++order, key, entry);
    }
    count_records(change, 1);
    // A slot is the record and one more byte that tells whether it exists. The handle's buffer
    // serves to build it and is overwritten even if the change fails.
    std::memcpy(slot.data(), record, slot.size() - 1);
    slot.back() = record_exists;
    alter_data(change, slot_at(file, number), slot.data(), slot.size(), appended);
    // Comes after all that can refuse the record, so that an earlier error is kept and no lock is
    // taken for nothing.
    if (how.locker() != nullptr && change.error == 0) change.error = lock_for(change, how.handle, number);
    // Taking the insert back puts its number into tree 0, which can need pages too; pages_for_undo
    // counts them by this.
    change.keeps.inserts = 1;
    return commit(how, change, number);
}

// What a rewrite and a delete need first: the old record, which nobody else has locked. An error gives up the
// files.
static int begin_with_record(const change_order& how, std::uint32_t number, file_change& change) {
    isam_handle& handle = how.handle;
    // What isexpect() gave holds for one attempt, also for one that fails here. Left in place, it
    // would be compared with some later record.
    const void* const known = std::exchange(handle.known, nullptr);
    if (int error = begin(how, change)) return error;
    int error = fetch(handle, change.view, number);
    if (error == 0 && locked_elsewhere(handle.file->control, number)) error = ISERR_LOCKED;
    // The comparison happens inside the change, with the record just fetched, and leaves out the
    // byte for its existence.
    if (error == 0 && known && std::memcmp(handle.record.data(), known, handle.record.size() - 1) != 0)
        error = ESTALE;
    if (error != 0) drop_change(change);
    // Points into the handle's buffer, which must therefore keep the old record until commit;
    // rewrite and remove only read it.
    change.told.before = handle.record.data();
    return error;
}

// The part of a record in which two differ, to 8 bytes.
static std::span<const std::uint8_t> changed_part(const std::uint8_t* old, const std::uint8_t* record,
                                                  std::size_t length) {
    // Cuts off equal blocks of 8 bytes from both ends. For 20 bytes that differ at byte 10, `from`
    // stops at 8 and `to` at 12, so 4 bytes are written. Equal records may leave a rest of up to 7
    // bytes, as 16 to 20 here.
    std::size_t from = 0, to = length;
    while (from + 8 <= to && std::memcmp(old + from, record + from, 8) == 0) from += 8;
    while (to >= from + 8 && std::memcmp(old + to - 8, record + to - 8, 8) == 0) to -= 8;
    return {record + from, to - from};
}

// True if any part of the key shares a byte with the changed range. For a change of 8 to 12, a
// part at 10 does, one at 12 doesn't. Callers still have to compare the values, as the range may
// contain equal bytes.
static bool key_reaches(const is_key_desc& key, std::size_t from, std::size_t length) {
    return std::any_of(key.part, key.part + key.parts, [&](const is_key_part& part) {
        std::size_t start = static_cast<std::size_t>(part.start);
        return start < from + length && from < start + static_cast<std::size_t>(part.length);
    });
}

static int rewrite(const change_order& how, std::uint32_t number, const std::uint8_t* record) {
    isam_handle& handle = how.handle;
    isam_file& file = *handle.file;
    file_change change;
    if (int error = begin_with_record(how, number, change)) return error;
    std::span<const std::uint8_t> changed =
        changed_part(handle.record.data(), record, handle.record.size() - 1);
    std::size_t from = static_cast<std::size_t>(changed.data() - record);
    // Remembered from before the change: only if the handle's path was up to date then may it be
    // taken over into the new state.
    std::uint64_t state = change.view.state;
    tree_entry before, after;
    int order = 0;
    for (const index_key& key : file.keys) {
        order++;
        // Spares building both values for keys that the change can't touch.
        if (!key_reaches(key.desc, from, changed.size())) continue;
        value_entry(key, handle.record.data(), number, before);
        value_entry(key, record, number, after);
        // Compared without the number, which is the same in both. Equal values leave the tree as
        // it is, and the handle's path with it.
        if (std::memcmp(before.data(), after.data(), static_cast<std::size_t>(key.length)) == 0) continue;
        take_entry(change, order, key, before, how.locker());
        add_entry(change, order, key, after);
    }
    // Asked after the loop over the keys and before the data is altered, so that the answer is
    // about the trees.
    bool same_keys = file.changed.empty();
    // Only the bytes that differ are written; the byte for the record's existence lies behind them
    // and stays.
    alter_data(change, slot_at(file, number) + from, changed.data(), changed.size(), false);
    int error = commit(how, change, number);
    // The way to the handle's place is still good.
    if (error == 0 && same_keys && handle.path_state == state) handle.path_state = change.view.state;
    return error;
}

static int remove(const change_order& how, std::uint32_t number) {
    isam_handle& handle = how.handle;
    isam_file& file = *handle.file;
    file_change change;
    if (int error = begin_with_record(how, number, change)) return error;
    change.makes_room = true;
    tree_entry entry;
    int order = 0;
    for (const index_key& key : file.keys) {
        // The entries are built from the record as the file has it, since tree_remove fails unless
        // value and number are both found.
        value_entry(key, handle.record.data(), number, entry);
        take_entry(change, ++order, key, entry, how.locker());
    }
    // The entry is used again. What the last key left behind the number doesn't matter, as a
    // search in tree 0 compares 4 bytes only.
    put_number(entry.data(), 0, number);
    // free_numbers has to allow duplicates: its values have no length and are all equal, so as a
    // unique key it would refuse every second number.
    tree_insert(change, 0, free_numbers, entry.data());
    count_records(change, -1);
    const std::uint8_t deleted = 0;
    // Deleting changes this one byte of the slot; the record's own bytes stay.
    alter_data(change, slot_at(file, number) + slot_size(file) - 1, &deleted, 1, false);
    change.keeps.deletes = 1;
    return commit(how, change, number);
}

// Reports a handle that isn't open for changes itself, so callers return -1 without setting an
// error.
static isam_handle* find_changer(int number) {
    isam_handle* handle = find_handle(number);
    if (handle == nullptr) return nullptr;
    if (!handle->for_changes) return result(ISERR_NOT_OPEN), nullptr;
    return handle;
}

// Keeps the pointer, not a copy: the record must live and stay unchanged until the next rewrite or
// delete through this handle.
void isexpect(int handle, const void* known) {
    if (isam_handle* changer = find_changer(handle)) changer->known = known;
}

// After isdelcurr the place is `gone` or `gap`, so a second delete or a rewrite of the current
// record is refused until the handle stands on one again.
static bool has_current(const isam_handle& handle) {
    return handle.place == place::on || handle.place == place::before;
}

int iswrcurr(int handle, const void* record, int options, is_witness* witness) {
    isam_handle* writer = find_changer(handle);
    if (writer == nullptr) return -1;
    if (record == nullptr) return result(ISERR_ARGUMENT);
    const std::uint8_t* bytes = static_cast<const std::uint8_t*>(record);
    // 0 asks for any number. The handle's place moves to the new record only when the insert has
    // succeeded.
    std::uint32_t number = 0;
    if (int error = insert({*writer, options, witness}, bytes, number)) return result(error);
    stand_on(*writer, place::on, number, bytes);
    isrecnum = static_cast<std::int32_t>(number);
    return result(0);
}

// Unlike iswrcurr, this leaves the handle's place alone. If the number isn't free the record gets
// another one, so callers must look at isrecnum.
int iswrrec(int handle, std::int32_t number, const void* record, int options) {
    isam_handle* writer = find_changer(handle);
    if (writer == nullptr) return -1;
    // 0 would mean any number to take_number, and a negative one would become a huge unsigned one.
    if (record == nullptr || number < 1) return result(ISERR_ARGUMENT);
    std::uint32_t found = static_cast<std::uint32_t>(number);
    if (int error = insert({*writer, options}, static_cast<const std::uint8_t*>(record), found))
        return result(error);
    isrecnum = static_cast<std::int32_t>(found);
    return result(0);
}

int isrewcurr(int handle, const void* record, int options, is_witness* witness) {
    isam_handle* writer = find_changer(handle);
    if (writer == nullptr) return -1;
    if (record == nullptr) return result(ISERR_ARGUMENT);
    if (!has_current(*writer)) return result(ISERR_NO_CURRENT);
    const std::uint8_t* bytes = static_cast<const std::uint8_t*>(record);
    if (int error = rewrite({*writer, options, witness}, writer->number, bytes)) return result(error);
    // New key values may have moved the record within its index, so the place is set anew from the
    // new bytes; whether it is on or before the record stays.
    stand_on(*writer, writer->place, writer->number, bytes);
    isrecnum = static_cast<std::int32_t>(writer->number);
    return result(0);
}

int isrewrec(int handle, std::int32_t number, const void* record, int options, is_witness* witness) {
    isam_handle* writer = find_changer(handle);
    if (writer == nullptr) return -1;
    if (record == nullptr) return result(ISERR_ARGUMENT);
    const std::uint8_t* bytes = static_cast<const std::uint8_t*>(record);
    if (int error = rewrite({*writer, options, witness}, static_cast<std::uint32_t>(number), bytes))
        return result(error);
    isrecnum = number;
    return result(0);
}

int isdelcurr(int handle, int options, is_witness* witness) {
    isam_handle* writer = find_changer(handle);
    if (writer == nullptr) return -1;
    if (!has_current(*writer)) return result(ISERR_NO_CURRENT);
    if (int error = remove({*writer, options, witness}, writer->number)) return result(error);
    // Keeps the difference between on and before for the calls that move on from here. A failed
    // delete returns earlier and leaves the place.
    writer->place = writer->place == place::on ? place::gone : place::gap;
    isrecnum = static_cast<std::int32_t>(writer->number);
    return result(0);
}

// Works by number alone: neither needs a current record nor changes the handle's place.
int isdelrec(int handle, std::int32_t number, int options) {
    isam_handle* writer = find_changer(handle);
    if (writer == nullptr) return -1;
    if (int error = remove({*writer, options}, static_cast<std::uint32_t>(number))) return result(error);
    isrecnum = number;
    return result(0);
}
