/*
 * Keeps the transactions that one writer has begun and not ended, and judges whether that writer
 * may still be at work. A begin record adds to `open` and an RW takes one out, so a current
 * transaction stands last. Changed files go with their transaction, while handles are looked up in
 * the session.
 */
#include "dbutil/roll/sessions.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>

#include "lib/site/error_log.h"
#include "lib/site/processes.h"

void session::begin(const log_record& record) {
    // Only the last entry can be current. One without changes is dropped; another stays,
    // superseded, and an RW can still take it.
    if (transaction* old = current()) {
        old->superseded = true;
        if (old->is_empty()) open.pop_back();
    }
    transaction& begun = open.emplace_back();
    begun.pid = record.pid();
    begun.uid = record.uid();
    begun.time = record.time();
    begun.first = record.offset;
    begun.last = record.place();
}

std::optional<transaction> session::take_rolled_back(const log_record& record) {
    const log_place newest = record.previous();
    // With records 100 to 300 open, an RW pointing to 300 takes that transaction. One pointing to
    // 40 finds none.
    auto found = std::ranges::find_if(open, [&](const transaction& one) {
        return newest.length != 0 && one.first <= newest.offset && newest.offset <= one.last.offset;
    });
    if (found == open.end()) {
        // One that points at an earlier transaction says a second time that that is undone.
        if (!current() || (newest.length != 0 && newest.offset < current()->first)) return std::nullopt;
        // Without a place, or with one past the last known record, the current transaction is
        // meant.
        --found;
    }
    transaction taken = std::move(*found);
    open.erase(found);
    taken.last = newest;
    undone_files = taken.files;
    return taken;
}

const session_file* session::get_uf(const log_record& record, file_kind kind) const {
    if (const auto found = files.find({record.handle(), kind}); found != files.end()) return &found->second;
    run_log("\nError in log - can't find fd for session\nUID=%d,PID=%u,Text flag=%d\ntype=0x%x,time=%s\n\n",
            record.uid(), record.pid(), kind == file_kind::plain, static_cast<unsigned>(record.type()),
            system_date_text(record.time()).c_str());
    return nullptr;
}

// Also when the system doesn't tell, as about the processes of other users.
static bool may_have_open(pid_t process, int descriptor) {
    namespace fs = std::filesystem;
    struct stat wanted, found;
    std::error_code error;
    if (fstat(descriptor, &wanted) != 0) return true;
    fs::directory_iterator entry("/proc/" + std::to_string(process) + "/fd", error);
    for (; !error && entry != fs::directory_iterator(); entry.increment(error)) {
        // ENOENT means that the descriptor was closed meanwhile; another failure counts as perhaps
        // open.
        if (stat(entry->path().c_str(), &found) != 0
                ? errno != ENOENT
                : found.st_dev == wanted.st_dev && found.st_ino == wanted.st_ino)
            return true;
    }
    return static_cast<bool>(error);
}

bool still_runs(std::uint32_t process, std::uint32_t written) {
    // A record of second 1000 may come from a process begun at 1000.7, so the limit is 1001.
    const timespec latest{static_cast<time_t>(written) + 1, 0};  // the log has whole seconds
    return process_predates(static_cast<pid_t>(process), latest);
}

bool writer_lives(const transaction& open, int log_descriptor) {
    const auto process = static_cast<pid_t>(open.pid);
    return !open.superseded && process != getpid() && still_runs(open.pid, open.time) &&
           may_have_open(process, log_descriptor);
}
