/*
 * Undoes an open transaction by following its log records from the newest back to its beginning.
 * One way reverses each change in turn, without comparing the files first. The other gathers the
 * changes by record and compares their images with what the files hold now, so it can take up an
 * undo that was cut short and notice what others have changed since. Both check the whole chain
 * before they change a record. The second repeats its steps while that helps, then reports what it
 * couldn't set back and which records have new numbers.
 */
#include "dbutil/roll/undo.h"

#include <algorithm>
#include <cerrno>

#include "dbaccess/dbaccess.h"
#include "dbutil/roll/operations.h"
#include "dbutil/roll/options.h"

using record_bytes = std::vector<std::uint8_t>;

// The visitor gets the changes newest first, with a null file for an unknown handle. Damage may be
// thrown after some have been visited, so callers that change data run check_chain first.
void walk_back(shared_log& log, const transaction& open, const change_visitor& visit) {
    std::set<int> closed;
    record_bytes room;
    for (log_place place = open.last; place.length != 0;) {
        const log_record record = read_record(log, place, room);
        const tr_rec_type type = record.type();
        place = record.previous();
        // Offsets must fall with each step, so a damaged chain can't go round for ever, and a
        // begin record must be its end.
        const bool leads_back =
            place.length == 0 || (type != tr_rec_type::begin && place.offset < record.offset);
        if (record.pid() != open.pid || record.uid() != open.uid || record.offset < open.first || !leads_back)
            throw log_damage{record.offset};
        // Going back, the close is met before the older changes made through that handle, which
        // are then skipped. Of insert, close, insert on handle 3, only the later insert is
        // visited.
        if (type == tr_rec_type::close) closed.insert(record.handle());
        const bool can_be_undone = type == tr_rec_type::insert || !record.before().empty();
        if (!can_be_undone || closed.contains(record.handle())) continue;
        const auto known = open.files.find(record.handle());
        roll_file* file = known == open.files.end() ? nullptr : known->second;
        // A change from before the file was replaced is passed over: with replaced_at 500, one at
        // 400 isn't visited.
        if (!file || file->first_name->replaced_at <= record.offset) visit(record, file);
    }
}

// Walks the chain without changing anything, so that damage throws before the first undo. An
// unknown handle leaves a null, which is taken out.
std::set<roll_file*> check_chain(shared_log& log, const transaction& open) {
    std::set<roll_file*> files;
    walk_back(log, open, [&](const log_record&, roll_file* file) { files.insert(file); });
    files.erase(nullptr);
    return files;
}

static roll_operation reverse_of(const log_record& change) {
    const roll_operation done = operation_of(change.type());
    return done == op_insert ? op_delete : done == op_delete ? op_insert : op_update;
}

// False when the change stays because its file is ignored, unknown or can't be opened; the last two are
// failures.
static bool reach(const log_record& change, roll_file* file) {
    if (file && open_data_file(*file)) return true;
    if (!file || file->state == file_state::failed)
        count_failure(file ? *file : unknown_file(), reverse_of(change));
    return false;
}

// --- as the writer did

static int reverse(const log_record& change, roll_file& file) {
    std::int32_t number = change.number();
    if (change.type() == tr_rec_type::insert) return isam_delete(file, tr_take_recno(file, number));
    if (change.type() == tr_rec_type::update)
        return isam_update(file, tr_get_recno(file, number), change.before());
    // The record may come back under another number. If 7 returns as 12, the mapping lets the
    // older changes of 7, which the walk meets next, find it.
    const int error = isam_insert(file, number, change.before());
    if (error == 0) tr_map_returned(file, change.number(), number);
    return error;
}

void undo_as_writer(shared_log& log, const transaction& open) {
    check_chain(log, open);
    walk_back(log, open, [](const log_record& change, roll_file* file) {
        // A change that can't be undone is counted or reported, and the walk goes on to the older
        // ones.
        if (!reach(change, file)) return;
        if (const int error = reverse(change, *file))
            report_failure(*file, reverse_of(change), change.number(), error, change.before());
    });
}

// --- by images

namespace {

// A record number that the transaction has changed, once or more often.
struct touched_record {
    roll_file* file;
    int handle;
    // `logged` is the number in the log, `here` the one under which the record is looked for in
    // the file.
    std::int32_t logged, here;
    log_place newest{}, oldest{};  // the changes that tell how it was left, and how it was found
    bool exists_in_end = false;    // after the newest change
    bool was_deleted = false;      // by any of them
    bool on_its_way = false;       // this walk has met the state in which it stands
    bool settled = false;
    // What others have found under its number, see taken_records: one of its states, or something that the
    // log doesn't tell.
    bool had_returned = false, may_have_returned = false;
    bool had_gone = false;  // they could insert one there
    bool changed_by_another = false;
    bool returned = false;  // by an insert
    int error = 0;          // of the last try
};

class image_undo {
  public:
    image_undo(shared_log& from, const transaction& open, const taken_records& not_ours,
               const std::function<bool()>& teller)
        : log(from), taken_over(not_ours), tell_of_copies(teller), has_copies(open.has_copies) {
        // This only gathers the changes; no record is written before run().
        check_chain(log, open);
        walk_back(log, open, [this](const log_record& change, roll_file* file) { collect(change, file); });
    }

    // A record may find its old key held by one that is set back later: so again, while that helps.
    undo_result run() {
        // `before` starts one higher so that a first pass is made. If 3 records become 1 and then
        // stay 1, the second pass has settled nothing and ends the loop.
        for (std::size_t left = records.size(), before = left + 1; left != 0 && left < before;) {
            // Each pass starts at the newest change again, so it has to meet the present state
            // anew.
            for (auto& [key, record] : records) record.on_its_way = false;
            for (const auto& [place, record] : steps)
                if (!record->settled) take_step(place, *record);
            before = std::exchange(left, std::ranges::count_if(records, [](const auto& entry) {
                                       return !entry.second.settled;
                                   }));
        }
        for (auto& [key, record] : records) conclude(record);
        return std::move(result);
    }

  private:
    void collect(const log_record& change, roll_file* file) {
        const bool reached = reach(change, file);
        // A known file that isn't transient makes the result incomplete if it isn't reached, even
        // when it is ignored, or if its path and name differ.
        if (file && !file->transient && (!reached || file->path != file->name)) result.complete = false;
        if (!reached) return;
        const touched_record first{file, change.handle(), change.number(),
                                   tr_get_recno(*file, change.number())};
        // Handles whose files share a first_name share an entry. As the walk goes backwards,
        // changes at 300, 200 and 100 give newest 300, set once, and oldest 100, overwritten each
        // time.
        const auto [entry, is_new] = records.try_emplace({file->first_name, change.number()}, first);
        touched_record& record = entry->second;
        if (is_new) {
            record.newest = change.place();
            record.exists_in_end = change.type() != tr_rec_type::remove;
        }
        record.was_deleted |= change.type() == tr_rec_type::remove;
        record.oldest = change.place();
        compare_with_found(change, record);
        // Entries of a std::map stay in place when others are added, so the pointer remains valid.
        steps.emplace_back(change.place(), &record);
    }

    void compare_with_found(const log_record& change, touched_record& record) {
        const auto taken = taken_over.find({record.file->first_name, record.logged});
        if (taken == taken_over.end() || taken->second.length == 0) return;
        const log_record first = read_record(log, taken->second, oldest_room);
        const const_bytes theirs = first.before();
        if (first.type() == tr_rec_type::insert || first.type() == tr_rec_type::map_number) {
            record.had_gone = true;
            return;
        }
        record.may_have_returned = theirs.empty();
        // This is done for each change, so a match with any one of the before images is enough.
        record.had_returned |= !theirs.empty() && std::ranges::equal(theirs, change.before());
    }

    // Starts from what the file really holds. If updates at 200 and 300 turned A into B and then
    // C, and the file holds B, the step at 300 writes nothing and the one at 200 writes A, which
    // settles the record.
    void take_step(log_place place, touched_record& record) {
        record.error =
            open_data_file(*record.file) ? isam_read(*record.file, record.here, now) : ISERR_NOT_OPEN;
        if (record.error != 0) return;
        const log_record change = read_record(log, place, change_room);
        const const_bytes found = read_record(log, record.oldest, oldest_room).before();
        // The file already has the state from before the transaction, or others have worked on
        // from a restored one: nothing is written.
        if ((record.settled = std::ranges::equal(now, found) || record.had_returned)) return;
        if (record.may_have_returned && !found.empty()) {
            record.settled = record.changed_by_another = true;
            return;
        }
        // Under a number that others have taken, even an equal record doesn't count as the
        // transaction's own.
        const bool is_anothers =
            !now.empty() && taken_over.contains({record.file->first_name, record.logged});
        record.on_its_way |= !is_anothers && std::ranges::equal(now, change.after());
        if (record.on_its_way) {
            record.error = set_state(record, change.before());
            record.settled = record.error == 0 && std::ranges::equal(change.before(), found);
        } else if (place.offset == record.oldest.offset) {
            // No state of the transaction was met down to its oldest change. If it updated A to B
            // and the file holds X, X stays and the record is reported. If it deleted A and the
            // number now holds X, A is returned elsewhere and X is no failure.
            record.changed_by_another =
                record.exists_in_end && !(record.had_gone && (found.empty() || record.was_deleted));
            if (record.was_deleted && !found.empty()) record.error = return_elsewhere(record, found);
            record.settled = record.error == 0;
        }
    }

    // From `now`. A roll-forward counts what the log says, a roll-back what it does.
    int set_state(touched_record& record, const_bytes state) {
        roll_file& file = *record.file;
        // An empty image means no record: A to empty deletes, empty to A inserts, A to B updates.
        // So `now` must be up to date here.
        const roll_operation operation = state.empty() ? op_delete : now.empty() ? op_insert : op_update;
        if (options.mode == roll_mode::back) count_attempt(file, operation);
        if (operation == op_delete) return isam_delete(file, record.here);
        if (operation == op_update) return isam_update(file, record.here, state);
        const int error = isam_insert(file, record.here, state);
        record.returned |= error == 0;
        return error;
    }

    // A roll-forward has just made the transaction's changes itself: nobody has been here before it.
    int return_elsewhere(touched_record& record, const_bytes image) {
        if (options.mode == roll_mode::back) {
            const bool may_be_equal = has_equal_keys(*record.file);
            // With unique first keys, an equal record must be this one, already returned. Where
            // keys may repeat it could be somebody else's, so it is looked for only if the log had
            // copies as possible.
            if (const auto number = !may_be_equal || has_copies ? find_copy(*record.file, image) : 0) {
                record.here = number;
                record.returned = true;
                return 0;
            }
            // Told once, before the first such insert. If that fails, nothing is inserted and the
            // record stays unsettled.
            if (may_be_equal && !copies_are_told && !(copies_are_told = tell_of_copies())) return ENOSPC;
        }
        // An empty `now` makes set_state insert. The larger number is asked for: 7 with an
        // unkept_number of 120 gives 120.
        now.clear();
        record.here = std::max(record.here, record.file->first_name->unkept_number);
        return set_state(record, image);
    }

    static bool has_equal_keys(const roll_file& file) {
        is_key_desc key{};
        // If the index can't be described, keys are taken to repeat, which is the cautious answer.
        return isindexinfo(file.descriptor, &key, 1) != 0 || (key.flags & ISDUPS);
    }

    // The number of an equal record that stands for no other one of the transaction, or 0.
    std::int32_t find_copy(roll_file& file, const_bytes image) {
        is_key_desc key{};
        if (image.size() != file.record_length || isindexinfo(file.descriptor, &key, 1) != 0) return 0;
        record_bytes other(image.size());
        const auto has_same_key = [&](const is_key_part& part) {
            return std::equal(&image[part.start], &image[part.start] + part.length, &other[part.start]);
        };
        // Two equal deleted records need two copies: one at 40 that stands for the first isn't
        // taken for the second.
        const auto is_spoken_for = [&](const auto& entry) {
            const touched_record& one = entry.second;
            return one.file->first_name == file.first_name && one.here == isrecnum && one.returned;
        };
        // Starts at the first record with an equal key and reads on until the key changes. isread
        // leaves the number of the record just read in isrecnum.
        if (isstart(file.descriptor, &key, 0, image.data(), ISEQUAL) != 0) return 0;
        while (isread(file.descriptor, other.data(), ISNEXT) == 0 &&
               std::all_of(key.part, key.part + key.parts, has_same_key))
            if (std::ranges::equal(other, image) && std::ranges::none_of(records, is_spoken_for))
                return isrecnum;
        return 0;
    }

    // With these an operator can put right what others have built on.
    void show_states(const touched_record& record, const_bytes found) {
        if (!open_data_file(*record.file) || isam_read(*record.file, record.here, now) != 0) now.clear();
        dump_state("Before the transaction", found);
        // Read into change_room, as `found` comes from oldest_room and mustn't be overwritten.
        dump_state("As the transaction left it", read_record(log, record.newest, change_room).after());
        dump_state("Now", now);
    }

    void conclude(const touched_record& record) {
        roll_file& file = *record.file;
        const log_record oldest = read_record(log, record.oldest, oldest_room);
        const bool existed = !oldest.before().empty();
        if (!record.settled || record.changed_by_another) {
            // Named after the whole task, not the last step: a record that was updated and then
            // deleted is a failed insert.
            const roll_operation operation = !existed             ? op_delete
                                             : record.was_deleted ? op_insert
                                                                  : op_update;
            report_failure(file, operation, record.logged,
                           record.settled ? err_changed_by_another : record.error, oldest.before());
            if (record.settled) show_states(record, oldest.before());
            // A duplicate key is reported but doesn't by itself make the result incomplete.
            if (!record.settled && record.error != ISERR_DUPLICATE) result.complete = false;
        }
        // A record that the transaction had itself inserted may be back for a while during the
        // steps, and needs no mapping. An older one, logged as 7 and now at 120, is mapped and
        // noted as moved.
        if (existed && record.returned && record.here != tr_get_recno(file, record.logged)) {
            tr_map_returned(file, record.logged, record.here);
            result.moved.push_back({record.handle, record.logged, record.here});
        }
    }

    shared_log& log;
    const taken_records& taken_over;
    const std::function<bool()>& tell_of_copies;
    const bool has_copies;  // as the log had it
    // Changes once the copies are told, while has_copies keeps the state from the start.
    bool copies_are_told = has_copies;
    std::map<std::pair<roll_file*, std::int32_t>, touched_record> records;
    std::vector<std::pair<log_place, touched_record*>> steps;  // newest first
    // Separate buffers, as a step compares the present record with images from two log records.
    record_bytes now, change_room, oldest_room;
    undo_result result;
};

}  // namespace

undo_result undo_by_images(shared_log& log, const transaction& open, const taken_records& taken_over,
                           const std::function<bool()>& tell_of_copies) {
    // run() moves the result out, so an image_undo serves for one run.
    return image_undo(log, open, taken_over, tell_of_copies).run();
}
