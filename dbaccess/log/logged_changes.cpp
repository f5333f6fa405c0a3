// For each kind of change its records, and the evidence by which it can be found in its file.
#include "dbaccess/log/logged_changes.h"

#include <unistd.h>

#include <cerrno>
#include <optional>

#include "dbaccess/drivers/drivers.h"
#include "dbaccess/log/log_writer.h"

namespace {

// Fills in the records and the evidence, while the log is held: 0 or a system error.
using describer = std::function<int(const is_change& change, tr_records& records, log_evidence& evidence)>;

// One try at a change. The callbacks keep `this`, so the object must stay where it was built, and
// `describe` is a reference that has to outlive it.
struct log_witness {
    const describer& describe;
    tr_turn turn{*_trans_def};
    tr_records records;
    log_evidence evidence;
    // Stays 0 when the kit fails before it announces anything, so `change_and_log` can tell the
    // log's refusal from a failure of the call itself.
    int refusal = 0;

    is_witness calls{[this](const is_change& change) { return announce(change); },
                     [this] { turn.confirm(records); }, [this] { turn.withdraw(records, evidence); }};

    explicit log_witness(const describer& how) : describe(how) {}

    // The log is taken first, so what a describer reads from the file is read while the log is
    // held. Any refusal ends in `release`: the witness still exists while `tr_patience` pauses,
    // and would otherwise keep the log from others during that time.
    int announce(const is_change& change) {
        evidence.path = change.path;
        refusal = turn.take();
        if (refusal == 0) refusal = describe(change, records, evidence);
        // A record that is too long never reaches `stage`. EMSGSIZE only makes the refusal
        // non-zero; `change_and_log` looks at `too_long` and reports `tr_record_too_long` instead.
        if (refusal == 0) refusal = records.too_long ? EMSGSIZE : turn.stage(records, evidence);
        if (refusal == 0) return 0;
        turn.release();
        return tr_cannot_write;
    }
};

// The record layer shows a wait for a locked record, and lets the user give up.
enum class when_held { wait, tell_locked };

}  // namespace

// Runs the call again with a fresh witness until the log takes the records or patience ends.
// `call` must therefore bear repeating after a refused announcement.
static int change_and_log(const describer& describe, const tr_kit_call& call,
                          when_held held = when_held::wait) {
    if (_trans_def->fd < 0 && tr_log_open() != 0) return tr_abort();
    for (tr_patience patience;;) {
        log_witness witness(describe);
        const int result = call(&witness.calls), refusal = witness.refusal;
        // The log had no objection, so the result stands as it is, even if it is an error of the
        // kit's own.
        if (refusal == 0) return result;
        // Returns without `tr_abort`, as does the next case: the transaction goes on and the
        // caller may try again.
        if (refusal == EBUSY && held == when_held::tell_locked) return io_fail(ISERR_LOCKED);
        if (refusal == EMFILE) return io_fail(EMFILE);  // the caller knows which files he can spare
        // Waiting can't make a record shorter, so this case gets no further try.
        if (witness.records.too_long)
            iserrno = tr_record_too_long;
        else if (patience.try_again(refusal))
            continue;
        else
            tr_refused(refusal);
        return tr_abort();
    }
}

// Splits the number: the low 32 bits go into the record, the next 8 into its head. 4294967301,
// which is 2^32 + 5, becomes 5 with a `place_high` of 1. Numbers must stay below 2^40. The pointer
// is good until the next record is added.
static std::uint8_t* add_numbered(tr_records& to, tr_rec_type type, int handle, std::int64_t number,
                                  const_bytes image) {
    std::uint8_t* record = to.add(type, tr_image_record::image, image);
    put(record, tr_image_record::handle, handle);
    put(record, tr_image_record::number, static_cast<std::uint32_t>(number));
    put(record, tr_rec_head::place_high, static_cast<std::uint8_t>(number >> 32));
    return record;
}

// Only the length of `new_bytes` is kept here, not the bytes.
static log_evidence::facts facts(log_sign sign, std::uint64_t place = 0, const_bytes new_bytes = {}) {
    return {sign, static_cast<std::uint32_t>(new_bytes.size()), place, 0};
}

// `add` puts the record of a change to a record of an indexed file together.
template <typename Add>
static int change_record(bool in_trans, log_sign sign, const_bytes new_bytes, const tr_kit_call& call,
                         const Add& add) {
    // Outside a transaction a temporary log has nothing to undo, so the kit works without a
    // witness.
    if (!in_trans && !tr_permanent()) return call(nullptr);
    if (!_trans_def) return io_fail(tr_no_transaction);
    const auto describe = [&](const is_change& change, tr_records& records, log_evidence& evidence) {
        add(change, records);
        records.chained = in_trans;
        evidence.what = facts(sign, static_cast<std::uint64_t>(change.number), new_bytes);
        return 0;
    };
    // `std::cref` spares a copy of the lambda, which lives until the call returns.
    return change_and_log(std::cref(describe), call, when_held::tell_locked);
}

// A device or a pipe: there is nothing to look at afterwards.
static int change_then_log(const describer& describe, const tr_file_call& call) {
    // A failed call leaves no trace in the log. Afterwards the describer gets an empty change, and
    // its return value is not looked at, because asking a pipe for its size fails.
    const int result = call();
    if (result < 0) return result;
    tr_records records;
    log_evidence unused;
    describe({}, records, unused);
    return wr_tr_head(records) == 0 ? result : tr_abort();
}

// Does for a system call what the kit does for its own changes: announces, then confirms or
// withdraws. The -1 after a refused announcement never reaches the caller, since `change_and_log`
// goes by the refusal.
static int change_plain_file(const tr_plain_file& file, const describer& describe, const tr_file_call& call) {
    if (!tr_permanent()) return call();
    if (file.full_path.empty()) return change_then_log(describe, call);
    return change_and_log(describe, [&](is_witness* witness) {
        if (witness->announce({.path = file.full_path}) != 0) return -1;
        const int result = call(), error = errno;
        if (result >= 0)
            witness->confirm();
        else
            witness->withdraw();
        // `error` was taken right after the call, because confirming or withdrawing may change
        // `errno`.
        iserrno = result >= 0 ? 0 : error;
        errno = error;
        return result;
    });
}

// With a mode, the file is new.
static int change_name(tr_rec_type type, log_sign sign, std::string_view path, std::optional<mode_t> mode,
                       const tr_plain_file& file, const tr_file_call& call) {
    const auto describe = [&](const is_change&, tr_records& records, log_evidence& evidence) {
        mode ? records.add_new_file(type, tr_path_record::path, path, *mode)
             : records.add_with_path(type, tr_path_record::path, path);
        evidence.what = facts(sign);
        return 0;
    };
    return change_plain_file(file, describe, call);
}

// Asked before the log is taken, so that the transaction survives; a record found too long in
// `change_and_log` would end it. Exactly `tr_max_record` bytes still fit.
static bool is_too_long(const_bytes data) {
    return tr_permanent() && tr_image_record::image + data.size() > tr_max_record;
}

// The size is asked while the log is held: where files can't be locked, writers of lines wait only for it.
static int append(const tr_plain_file& file, log_sign sign, std::int64_t position, const_bytes data,
                  const tr_file_call& call) {
    if (is_too_long(data)) return io_fail(tr_record_too_long);
    const auto describe = [&](const is_change&, tr_records& records, log_evidence& evidence) {
        const off_t size = lseek(file.handle, 0, SEEK_END);
        const bool is_line = sign == log_sign::line_added;
        const std::int64_t line_end = size + static_cast<std::int64_t>(data.size()) + 1;
        // A line is logged with the place where it ends, line feed included, but its evidence has
        // the place where it starts. With 10 bytes added to a file of 100, the record says 111 and
        // the evidence 100.
        add_numbered(records, tr_rec_type::insert_text, file.handle, is_line ? line_end : position, data);
        evidence.what = facts(sign, static_cast<std::uint64_t>(is_line ? size : position), data);
        evidence.what.old_size = static_cast<std::uint64_t>(size);
        evidence.file = file.handle;
        // With a negative size the values above are useless, but the refusal keeps them from being
        // staged.
        return size < 0 ? errno : 0;
    };
    return change_plain_file(file, std::cref(describe), call);
}

// --- indexed files

int tr_insert(int handle, const_bytes record, bool in_trans, const tr_kit_call& call) {
    return change_record(in_trans, log_sign::record_is, record, call,
                         [&](const is_change& change, tr_records& to) {
                             // The number is known only once the kit announces the change. A
                             // temporary log does without the image, as taking an insert back
                             // needs just the number.
                             add_numbered(to, tr_rec_type::insert, handle, change.number,
                                          tr_permanent() ? record : const_bytes{});
                         });
}

int tr_delete(int handle, std::size_t length, bool in_trans, const tr_kit_call& call) {
    return change_record(in_trans, log_sign::record_gone, {}, call,
                         [&](const is_change& change, tr_records& to) {
                             // The old image serves the undoing, so outside a transaction its
                             // length is 0. `length` must not exceed what `change.before` points
                             // to.
                             add_numbered(to, tr_rec_type::remove, handle, change.number,
                                          {change.before, in_trans ? length : 0});
                         });
}

int tr_update(int handle, const_bytes after, bool in_trans, const tr_kit_call& call) {
    return change_record(
        in_trans, log_sign::record_is, after, call, [&](const is_change& change, tr_records& to) {
            // Decides which images are logged. For a record of 80 bytes, a permanent log gets 160
            // in an open transaction, old before new, and 80 outside one, just the new. A
            // temporary log gets the old 80.
            const bool alone = tr_permanent() && !tr_is_open();
            std::uint8_t* record =
                to.add(alone ? tr_rec_type::update_alone : tr_rec_type::update, tr_update_record::image,
                       {change.before, alone ? 0 : after.size()}, tr_permanent() ? after : const_bytes{});
            put(record, tr_update_record::handle, handle);
            put(record, tr_update_record::number, static_cast<std::uint32_t>(change.number));
            // The length of one image, not of both; old and new are equally long.
            put(record, tr_update_record::image_length, static_cast<unsigned>(after.size()));
        });
}

int tr_build(int handle, int record_length, std::span<const is_key_desc> keys, std::string_view path,
             mode_t mode, const tr_kit_call& call) {
    if (!tr_permanent()) return call(nullptr);
    const auto describe = [&](const is_change& change, tr_records& records, log_evidence& evidence) {
        // There must be at least one key.
        const is_key_desc& primary = keys.front();
        std::uint8_t* to = records.add_new_file(
            tr_rec_type::build, tr_build_record::part + tr_part::size * primary.parts, path, mode);
        put(to, tr_build_record::mode, ISINOUT + ISEXCLLOCK);
        put(to, tr_build_record::record_length, record_length);
        put(to, tr_build_record::key_flags, primary.flags);
        put(to, tr_build_record::parts, primary.parts);
        // The last use of `to`: adding the next record may move the bytes it points into.
        put(to, tr_build_record::key_length, tr_put_keyparts(to + tr_build_record::part, primary));
        records.add_open(handle, path, 'I');
        // The batch rebuilds the file step by step. With three keys it has five records: build,
        // open, two further indexes, close.
        for (const is_key_desc& key : keys.subspan(1)) records.add_index(tr_rec_type::add_index, handle, key);
        records.add_close(handle, 'I');
        // The inode tells the new file from another one of the same name.
        evidence.what = facts(log_sign::index_is, change.inode);
        return 0;
    };
    return change_and_log(describe, call);
}

int tr_erase(std::string_view path, const tr_kit_call& call) {
    if (!tr_permanent()) return call(nullptr);
    const auto describe = [&](const is_change&, tr_records& records, log_evidence& evidence) {
        records.add_with_path(tr_rec_type::erase, tr_path_record::path, path);
        evidence.what = facts(log_sign::index_gone);
        return 0;
    };
    return change_and_log(describe, call);
}

// --- plain files

int tr_settle() {
    // An empty batch: going through the log's turn is what matters, not writing.
    tr_records none;
    return !tr_permanent() || wr_tr_head(none) == 0 ? 0 : tr_abort();
}

int tr_tbuild(std::string_view path, mode_t mode, const tr_plain_file& file, const tr_file_call& call) {
    return change_name(tr_rec_type::build_text, log_sign::file_empty, path, mode, file, call);
}

int tr_terase(std::string_view path, const tr_plain_file& file, const tr_file_call& call) {
    return change_name(tr_rec_type::erase_text, log_sign::file_gone, path, std::nullopt, file, call);
}

// The position is not used for lines; `append` takes the end of the file.
int tr_tinsert_line(const tr_plain_file& file, const_bytes without_line_feed, const tr_file_call& call) {
    return append(file, log_sign::line_added, 0, without_line_feed, call);
}

int tr_tinsert(const tr_plain_file& file, std::int64_t position, const_bytes data, const tr_file_call& call) {
    return append(file, log_sign::bytes_added, position, data, call);
}

int tr_tupdate(const tr_plain_file& file, std::int64_t position, const_bytes data, const tr_file_call& call) {
    if (is_too_long(data)) return io_fail(tr_record_too_long);
    // Declared outside the lambda because the evidence refers to these bytes until the change is
    // confirmed or withdrawn.
    std::vector<std::uint8_t> before;
    const auto describe = [&](const is_change&, tr_records& records, log_evidence& evidence) {
        add_numbered(records, tr_rec_type::update_text, file.handle, position, data);
        evidence.what = facts(log_sign::bytes_replaced, static_cast<std::uint64_t>(position), data);
        // Sized before the evidence refers to it, since resizing may move the bytes. Each try
        // reads them anew, as others may have changed the file in between.
        before.resize(data.size());
        evidence.before = before;
        evidence.file = file.handle;
        // If the old bytes can't be read, the change is refused before it is made.
        return read_exactly(file.handle, evidence.what.place, before);
    };
    return change_plain_file(file, std::cref(describe), call);
}
