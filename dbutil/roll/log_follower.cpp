/*
 * Walks the log record by record and keeps, for each pair of process and user, the files behind
 * its handles and its open transactions. follow_next reads a record, finds its session and brings
 * the innermost transaction up to date, and follow then hands the record to the method for its
 * type. These tell `holders` which transaction changed which record, whether or not `redo` is set.
 * With `redo` they also repeat the change on the data files, so records must come in log order.
 */
#include "dbutil/roll/log_follower.h"

#include "dbutil/roll/operations.h"
#include "dbutil/roll/options.h"
#include "dbutil/roll/roll_screen.h"
#include "dbutil/roll/undo.h"

// False leaves `records` and `ended` as they were. `ended` holds only while the last record read
// is an end record.
bool log_follower::follow_next(std::uint64_t end) {
    log_record record;
    if (!reader.next(end, record)) return false;
    const tr_rec_type type = record.type();
    if (options.verbose) show_record(static_cast<std::uint16_t>(type), record.offset);
    ++records;
    ended = type == tr_rec_type::end;

    const auto entry = sessions.try_emplace({record.pid(), record.uid()}).first;
    session& writer = entry->second;
    // Undone files serve only an unbroken run of map_number records in this session. Later its
    // handles may stand for other files.
    if (type != tr_rec_type::map_number && !writer.undone_files.empty()) writer.undone_files.clear();
    transaction* open = writer.current();
    const bool joins = type != tr_rec_type::begin && type != tr_rec_type::roll_back;
    // A roll-back starts from `last`, so this must be set before follow. After begin, insert and
    // update it is the update's place; the roll_back record itself is left out, and a begin must
    // not count for the transaction around it.
    if (open && joins && record.previous().length != 0) open->last = record.place();
    follow(record, writer);
    // `entry` is still valid here, as forget_transactions empties sessions without erasing them.
    if (writer.is_idle()) sessions.erase(entry);
    return true;
}

void log_follower::follow(const log_record& record, session& writer) {
    using enum tr_rec_type;
    const auto note_open = [&](file_kind kind) {
        // The kind is part of the key, so one handle number can stand for an indexed and a plain
        // file at once. A handle opened again replaces its old entry.
        writer.files[{record.handle(), kind}] = {&add_fl(record.path(), kind), record.type() == open_text};
    };
    const auto note_closed = [&](file_kind kind) {
        if (writer.get_uf(record, kind)) writer.files.erase({record.handle(), kind});
    };
    switch (record.type()) {
        case begin: return writer.begin(record);
        case commit: return follow_commit(writer);
        case roll_back: return follow_roll_back(record, writer);
        case end: return forget_transactions();
        case open: return note_open(file_kind::indexed);
        case open_fixed:
        case open_text: return note_open(file_kind::plain);
        case close: return note_closed(file_kind::indexed);
        case close_text: return note_closed(file_kind::plain);
        case build: return follow_name(record, file_kind::indexed, true);
        case build_text: return follow_name(record, file_kind::plain, true);
        case erase: return follow_name(record, file_kind::indexed, false);
        case erase_text: return follow_name(record, file_kind::plain, false);
        case insert:
        case remove:
        case update:
        case update_alone:
        case add_index:
        case drop_index: return follow_change(record, writer, file_kind::indexed);
        case insert_text:
        case update_text: return follow_change(record, writer, file_kind::plain);
        case map_number: return follow_renumbering(record, writer);
        case filler: return follow_filler(record, writer);
        case other_gi:
        case other_re:
        case other_rf:
        case other_rs:
        case other_si:
        case other_sp:
        case other_ve: return;
    }
}

void log_follower::follow_commit(session& writer) {
    if (!writer.current()) return;
    // `holders` needs the transaction's first offset, so it is told before the pop.
    holders.note_end(writer.current()->first, true);
    writer.open.pop_back();
}

static record_holders::change_kind kind_of(tr_rec_type change) {
    return change == tr_rec_type::insert   ? record_holders::insertion
           : change == tr_rec_type::remove ? record_holders::deletion
                                           : record_holders::update;
}

void log_follower::follow_change(const log_record& record, session& writer, file_kind kind) {
    const session_file* changed = writer.get_uf(record, kind);
    transaction* open = writer.current();
    // A record without a predecessor stands alone even while a transaction is open.
    const bool joins = open && record.previous().length != 0;
    // A null stays as the mark of a handle whose file isn't known.
    if (joins && kind == file_kind::indexed) open->files[record.handle()] = changed ? changed->file : nullptr;
    dead.own = joins ? open->first : untold_undo::no_transaction;
    if (redo) redo_change(record, changed, dead);
    const bool is_of_record =
        record.type() != tr_rec_type::add_index && record.type() != tr_rec_type::drop_index;
    if (!changed || kind != file_kind::indexed || !is_of_record) return;
    // By the first name, a record reached through two names of a file has one identity.
    const record_id id{changed->file->first_name, record.number()};
    joins ? holders.note_change(id, open->first, kind_of(record.type()), record.place())
          : holders.note_lone_change(id, kind_of(record.type()), record.place());
}

void log_follower::follow_name(const log_record& record, file_kind kind, bool builds) {
    roll_file& file = add_fl(record.path(), kind);
    // Set for erasing as well as building, and kept with the first name so that every other name
    // of the file finds it.
    file.first_name->replaced_at = record.offset;
    if (redo) builds ? rf_build(record, file) : rem_file(file);
}

void log_follower::follow_roll_back(const log_record& record, session& writer) {
    const std::optional<transaction> undone = writer.take_rolled_back(record);
    // Asked before note_end, which tells `holders` that the transaction is over.
    const taken_records taken_over = undone ? holders.taken_over(undone->first) : taken_records();
    if (undone) holders.note_end(undone->first, false);
    // A transaction whose `last` has no length changed nothing, so it isn't counted as tried
    // either.
    if (!undone || !redo || undone->last.length == 0) return;
    ++totals.tried[op_roll_back];
    if (get(record.head(), tr_rec_head::by_recovery))
        undo_by_images(log, *undone, taken_over);
    else
        undo_as_writer(log, *undone);
}

void log_follower::follow_renumbering(const log_record& record, session& writer) {
    // The undone transaction's files go first; the session's open handles are asked only when it
    // has none for this handle.
    const auto undone = writer.undone_files.find(record.handle());
    roll_file* file = undone != writer.undone_files.end() ? undone->second : nullptr;
    if (const session_file* open = file ? nullptr : writer.get_uf(record, file_kind::indexed))
        file = open->file;
    const auto number = static_cast<std::int32_t>(get(record.head(), tr_map_record::new_number));
    // The new number counts as an insertion outside any transaction, so later changes to it are
    // matched with this record.
    if (file && number > 0)
        holders.note_lone_change({file->first_name, number}, record_holders::insertion, record.place());
    if (!redo) return;
    if (file)
        redo_renumbering(record, *file);
    else
        count_failure(unknown_file(), op_update);
}

void log_follower::follow_filler(const log_record& record, session& writer) {
    const std::uint8_t notice = get(record.head(), tr_rec_head::notice);
    // The notice names its transaction by the offset of the first record; `|=` leaves the flags of
    // the others as they are.
    if (notice == tr_makes_copies)
        for (transaction& open : writer.open) open.has_copies |= open.first == record.previous().offset;
    if (notice == tr_changes_unlogged) {
        // A later notice from the same process replaces the earlier one.
        unlogged[record.pid()] = {std::string(record.path()), record.time()};
        if (redo) report_unlogged(record);
    }
    if (notice == tr_end_was_lost && redo) report_lost_end(record);
}

// Handles stay: the programs that have them may still be running.
void log_follower::forget_transactions() {
    for (auto& [id, writer] : sessions) writer.open.clear();
    holders.forget();
    dead.forget();
}

void log_follower::restart() {
    reader.restart();
    forget_transactions();
    // Offsets noted in the old log would be wrong against those of the new one, which start over.
    forget_replacements();
    records = 0;
}
