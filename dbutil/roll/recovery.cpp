#include "dbutil/roll/recovery.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <map>
#include <optional>
#include <set>
#include <thread>
#include <utility>

#include "dbaccess/log/log_writer.h"
#include "dbutil/roll/log_follower.h"
#include "dbutil/roll/mirror.h"
#include "dbutil/roll/options.h"
#include "dbutil/roll/roll_screen.h"
#include "dbutil/roll/undo.h"
#include "dbutil/roll/uninterrupted.h"
#include "dbutil/roll/waiting_changes.h"
#include "display/process/notifications.h"
#include "lib/descriptor.h"
#include "lib/rightful_names.h"
#include "lib/site/processes.h"
#include "lib/text.h"

static void report_damage(const log_damage& damage) {
    totals.unfinished = true;
    if (damage.unknown_type >= 0) {
        const std::string text = text_format("Unknown log file trans type 0x%x", damage.unknown_type);
        log_error(text);
        tell(text);
    }
    const std::string text = "An unrecoverable error in the transaction log file was encountered",
                      place = "Log file offset = " + std::to_string(damage.offset);
    show_log_error(text, place);
    run_log("*** ERROR ***\n");
    log_error(text);
    log_error(place);
}

// The RW of a transaction and its MR records, in the name of its writer.
static std::vector<tr_records> roll_back_records(const transaction& undone, const undo_result& result) {
    const auto sign = [&](std::uint8_t* head) { tr_put_writer(head, undone.pid, undone.uid); };
    auto batches = tr_roll_back_records(undone.last.offset, undone.last.length, result.moved, sign);
    put(batches.front().bytes.data(), tr_rec_head::by_recovery, 1);
    return batches;
}

namespace {

class log_run {
  public:
    explicit log_run(shared_log& opened) : log(opened), follower(opened) {}

    void process() {
        std::optional<uninterrupted> forward;
        if (follower.redo = options.mode == roll_mode::forward; follower.redo) forward.emplace();
        if (read_log()) {
            const uninterrupted undoing;
            rollback_all();
            if (options.mode == roll_mode::back) finish_last_changes();
            end_log();
        } else {
            const std::string text = "*** No rollbacks attempted ***";
            show_no_roll_backs(text);
            log_error(text);
        }
        show_counts();
        if (may_append) show_failed_files();  // else the log's error stands there
    }

    void tell_end() {
        mark_new_log();
        if (!read_log()) return;
        finish_last_changes();
        change_log([] { return 0; });
        for (const auto& [id, writer] : follower.sessions)
            for (const transaction& open : writer.open)
                if (!open.is_empty()) report_open(open);
        for (const auto& [process, file] : follower.unlogged)
            if (still_runs(process, file.time))
                refuse_copy("'" + file.path +
                            "' is changed from another directory, and this log doesn't get it" +
                            name_of_process(static_cast<pid_t>(process)));
        std::printf("%llu %s\n", static_cast<unsigned long long>(end), options.log.c_str());
    }

  private:
    // --- reading

    // False when the log can't tell which transactions are open.
    bool read_log() {
        try {
            if (options.master) {
                follow_master();
            } else {
                pass_start();
                while (follow_news() && options.mode != roll_mode::look) continue;  // others may be at work
                find_orphans();
                follow_news();
            }
            if (torn) {
                report_damage({end});
                report_lost_change();
            }
            may_append = !torn || end > 0;
            return true;
        } catch (const log_damage& damage) {
            report_damage(damage);
            find_orphans();
            return follower.redo || damage.at_end;
        }
    }

    // The torn record's change can stand in its file, where nothing undoes it, and a restore lacks it.
    void report_lost_change() {
        log_error("Take a new backup: the log has lost its end, and files may have changes that stood there");
        std::vector<std::uint8_t> bytes(tr_max_record);
        const std::int64_t count = read_at(log.descriptor(), static_cast<std::int64_t>(end), bytes);
        if (count <= tr_image_record::image) return;
        const std::size_t length = get(bytes.data(), tr_rec_head::length);
        bytes.resize(std::min(length, static_cast<std::size_t>(count)));
        if (bytes.size() <= tr_image_record::image) return;
        const log_record record{end, bytes};
        using enum tr_rec_type;
        const bool indexed =
            std::ranges::count(std::array{insert, remove, update, update_alone}, record.type());
        const const_bytes image = record.bytes.subspan(tr_image_record::image);
        const bool has_number = std::ranges::count(image, 0) != std::ssize(image);  // as a whole
        const auto writer = follower.sessions.find({record.pid(), record.uid()});
        if (!indexed || !has_number || writer == follower.sessions.end()) return;
        const auto file = writer->second.files.find({record.handle(), file_kind::indexed});
        if (file == writer->second.files.end()) return;
        log_error(text_format("Lost with the log's end: a change of record %d in '%s'", record.number(),
                              file->second.file->path.c_str()));
    }

    // Programs may have opened there what they have changed later.
    void pass_start() {
        const bool redo = std::exchange(follower.redo, false);
        try {
            while (follower.follow_next(options.start)) continue;
        } catch (const log_damage&) {
            abort_run("The log has no record that begins at the place given with -o");
        }
        follower.redo = redo;
    }

    // Follows the log to where it ends now; false when it had not grown.
    bool follow_news() {
        const int error = as_owner(log, [&] {
            const int failure = log.settle(end);
            torn = static_cast<std::uint64_t>(lseek(log.descriptor(), 0, SEEK_END)) > end;
            return failure;
        });
        if (error != 0) report_write_error(error);
        if (error != 0 || end < follower.position()) throw log_damage{follower.position()};
        if (end == follower.position()) return false;
        while (follower.follow_next(end)) show_progress();
        return true;
    }

    // What the local log has already tells the handles that the master's programs are still using.
    void follow_master() {
        follower.redo = false;
        follow_news();
        follower.redo = true;
        follower.records = 0;
        follower.ended = false;
        show_mirror_state("Catching Up");
        for (fetched news; (news = next_trans(log, end, follower.ended)) != fetched::nothing;) {
            if (news == fetched::reset) follower.restart();
            if (follower.follow_next(end)) show_progress();
        }
        find_orphans();
    }

    void show_progress() {
        using namespace std::chrono;
        if (!options.master && follower.position() * 100 >= (percentage + 1) * end)
            show_percentage(static_cast<long>(percentage = follower.position() * 100 / end));
        if (follower.records % 100 != 0) return;
        serve_signals();
        if (options.batch || steady_clock::now() < next_show) return;
        next_show = steady_clock::now() + milliseconds(50);
        show_counts();
    }

    // By its first record a log is known again, when a backup is to be brought up to date.
    void mark_new_log() {
        tr_records mark;
        mark.add(tr_rec_type::filler, tr_rec_head::size);
        const int error = as_owner(log, [&] { return log.end() == 0 ? log.append(mark.bytes) : 0; });
        if (error != 0) report_write_error(error);
    }

    static void refuse_copy(const std::string& reason) {
        totals.unfinished = true;
        tell(reason);
    }

    static void report_open(const transaction& open) {
        refuse_copy((open.orphan ? "A killed program has left a transaction open, run 'zorroll -c'"
                                 : "A transaction is open") +
                    name_of_process(static_cast<pid_t>(open.pid)));
    }

    void find_orphans() {
        for (auto& [id, writer] : follower.sessions)
            for (transaction& open : writer.open)
                open.orphan = options.master || !writer_lives(open, log.descriptor());
    }

    // --- undoing

    // The one that was last at work comes first: it may have built on the others.
    std::vector<const transaction*> open_transactions() const {
        std::vector<const transaction*> list;
        for (const auto& [id, writer] : follower.sessions) {
            if (options.verbose) tell(text_format("active session ul_xid=%u,ul_uid=%d", id.first, id.second));
            for (const auto& [handle, open] : writer.files)
                if (options.verbose)
                    tell(text_format("fd=%d,name='%s'", handle.first, open.file->name.c_str()));
            for (const transaction& open : writer.open) list.push_back(&open);
        }
        std::ranges::sort(list, std::greater{}, [](const transaction* open) { return open->last.offset; });
        return list;
    }

    bool has_broken_chain(const transaction& open) {
        try {
            changed_files[&open] = check_chain(log, open);
            return false;
        } catch (const log_damage& damage) {
            report_damage(damage);
            may_append = false;
            return true;
        }
    }

    void rollback_all() {
        if (options.mode == roll_mode::back) show_final_roll_back();
        std::vector<const transaction*> list = open_transactions();
        const bool broken =
            std::erase_if(list, [&](const auto* open) { return has_broken_chain(*open); }) > 0;
        for (const transaction* open : list) {
            serve_signals();
            if (!roll_back(*open)) leave_open(*open);
        }
        if (!broken) return;
        write_statistics();
        abort_run("Rollforward aborted! - zorroll.log created");
    }

    // Of programs that had no time to close their files: a backup may come next.
    void finish_last_changes() {
        std::set<roll_file*> unclosed;
        for (const auto& [id, writer] : follower.sessions)
            for (const auto& [handle, open] : writer.files) unclosed.insert(open.file);
        for (roll_file* file : unclosed) totals.unfinished |= !finish_last_change(*file);
    }

    // A roll-forward undoes what it can: it has begun with a backup, and won't come again.
    bool can_undo_in(roll_file& file) const {
        return may_change_unwatched(file) && (follower.redo || file.transient || open_data_file(file));
    }

    // As a whole, and so does an older one on which it may have built. Half undone, it would be undone again
    // later, over what others have done since.
    bool waits_for_operator(const transaction& open) {
        const bool refused = std::ranges::count_if(changed_files[&open], [this](roll_file* file) {
                                 return !can_undo_in(*file);
                             }) > 0;
        const bool waits = refused || waiting.have_built_on(log, open);
        if (waits) waiting.add(log, open);
        return waits;
    }

    // True when the log has been told.
    bool roll_back(const transaction& open) {
        if ((!open.orphan && !follower.redo) || waits_for_operator(open)) return false;
        if (options.verbose) tell("rolling back transaction");
        const undo_result result = undo_by_images(log, open, follower.holders.taken_over(open.first), [&] {
            tr_records mark;
            std::uint8_t* head = mark.add(tr_rec_type::filler, tr_rec_head::size);
            tr_put_writer(head, open.pid, open.uid);
            tr_put_offset(head, open.first);
            put(head, tr_rec_head::notice, tr_makes_copies);
            return append(mark);
        });
        for (const tr_moved_record& moved : result.moved)
            tr_take_recno(*open.files.at(moved.handle), moved.logged);
        if (!open.is_empty() && (result.complete || follower.redo)) ++totals.tried[op_roll_back];
        return open.orphan && result.complete &&
               std::ranges::all_of(roll_back_records(open, result),
                                   [&](const auto& some) { return append(some); });
    }

    // By a roll-forward that was told to take a part of the files, or has met a database that isn't locked.
    // One into a copy leaves the real files to their own recovery.
    bool is_half_undone(const transaction& open) {
        bool undone = false, left = false;
        for (const roll_file* file : changed_files[&open])
            if (!file->transient) (file->state == file_state::ignored ? left : undone) = true;
        return undone && left && !options.strip_to && !options.prefix && !options.master;
    }

    void leave_open(const transaction& open) {
        left_open = true;
        if (follower.redo && !is_half_undone(open)) return;
        totals.unfinished = true;
        const std::string text =
            text_format("Transaction of pid %u is left open%s%s", open.pid,
                        follower.redo ? " in files that were passed over, run 'zorroll -b' there" : "",
                        open.orphan ? "" : ": its program is still running");
        run_log("*** %s\n\n", text.c_str());
        if (options.scan || follower.redo) tell(text);
    }

    // --- appending

    static void report_write_error(int error) {
        totals.unfinished = true;
        const std::string text = text_format("Error %d writing to log file", error);
        log_error(text);
        tell(text);
    }

    // Covers a torn record, then does the rest.
    template <typename Work>
    bool change_log(Work work) {
        if (!may_append) return false;
        const int error = as_owner(log, [&] {
            others_write |= log.end() != end;
            int failure = log.cut_torn_end();
            if (failure == 0) failure = work();
            if (!others_write) end = log.end();
            return failure;
        });
        if (error != 0) report_write_error(error);
        return may_append = error == 0;
    }

    bool append(tr_records records) {
        records.note_zeros();
        return change_log([&] { return log.append(records.bytes); });
    }

    // Whoever has written since the log was read may have begun a transaction.
    void end_log() {
        tr_records mark;
        mark.add(tr_rec_type::end, tr_rec_head::size);
        mark.note_zeros();
        const bool wanted = !left_open && follower.records > 0 && !follower.ended;
        change_log([&] { return wanted && !others_write ? log.append(mark.bytes) : 0; });
    }

    shared_log& log;
    log_follower follower;
    std::uint64_t end = 0;  // of the log, as far as this run has seen or written it
    bool torn = false;      // a part of a record stands behind that
    bool may_append = false, others_write = false, left_open = false;
    std::map<const transaction*, std::set<roll_file*>> changed_files;
    waiting_changes waiting;
    std::uint64_t percentage = 0;
    std::chrono::steady_clock::time_point next_show{};
};

}  // namespace

std::chrono::steady_clock::time_point end_of_patience() {
    static const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
    return end;
}

// Two at once would keep each other from the files. Programs don't heed this lock, and anybody who may read
// the log can take it.
static bool wait_for_other_run(int log) {
    using namespace std::chrono;
    const auto deadline = end_of_patience();
    while (flock(log, LOCK_EX | LOCK_NB) != 0) {
        if (errno != EWOULDBLOCK || steady_clock::now() >= deadline) return false;
        std::this_thread::sleep_for(milliseconds(100));
        serve_signals();
    }
    return true;
}

bool log_open(shared_log& log, const std::string& path) {
    if (options.master) file_descriptor(open_rightly_named(path, O_RDWR | O_CREAT)).close();
    if (const int error = with_descriptors([&] { return log.open(path); })) {
        totals.unfinished = true;
        tell(text_format("Error opening log file '%s' (errno=%d)", path.c_str(), error) +
             (error == EBUSY ? name_of_process(log.who_held()) : ""));
        return false;
    }
    if (options.master) return validate_logs(log);
    if (!wait_for_other_run(log.descriptor()))
        tell(text_format("WARNING: could not lock log file (errno=%d)", errno));
    return true;
}

// A slip in the name of a directory would look like a roll-forward that had nothing to do.
static void check_choice_of_files() {
    const std::vector<const roll_file*> files = files_by_last_use();
    const auto is_unused = [](const roll_file* file) { return file->state == file_state::ignored; };
    if ((!options.directory && !options.prefix) || files.empty() || !std::ranges::all_of(files, is_unused))
        return;
    totals.unfinished = true;
    const std::string text = "No file in the log is one of those that -d or -p has chosen";
    log_error(text);
    tell(text);
}

void tell_log_end(shared_log& log) {
    log_run(log).tell_end();
    log.close();
}

void process_log(shared_log& log) {
    log_run(log).process();
    check_choice_of_files();
    write_statistics();
    close_data_files();
    log.close();
    report_gaps_in_run_log();
}
