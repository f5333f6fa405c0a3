// Coming to a shared log: its control file, and finding out where the log ends when that can't tell. See
// shared_log.h.
#include <fcntl.h>
#include <pthread.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <utility>
#include <vector>

#include "dbaccess/log/log_block.h"
#include "lib/descriptor.h"
#include "lib/file_writers.h"

constexpr std::uint64_t log_mark = 0x7472'206C'6F67'0001;
constexpr std::size_t control_size = log_block_at + sizeof(log_block);

// Never destroyed: logs may be closed after everything else at the end of a program.
static std::vector<shared_log*>& all_logs() {
    static const union lasting {
        mutable std::vector<shared_log*> logs;
        lasting() : logs() {}
        ~lasting() {}
    } all;
    return all.logs;
}

// A child that kept the descriptors would keep its parent's row alive.
shared_log::shared_log() {
    [[maybe_unused]] static const int watched = pthread_atfork(nullptr, nullptr, [] {
        for (shared_log* log : all_logs()) {
            log->control.me = 0;  // the row is still the parent's
            log->close();
        }
    });
    all_logs().push_back(this);
}

shared_log::~shared_log() {
    close();
    std::erase(all_logs(), this);
}

void shared_log::close() {
    if (block != nullptr) leave_gate(control);
    storage_close(file);
    storage_close(control.file);
    storage_close(control.gate);
    control = {};
    block = nullptr;
    depth = 0;
    recognised = false;
    agreed_at = 0;
    size_limit = 0;
}

int shared_log::open(const std::string& path, const file_writers* namers) {
    for (int turn = 0; turn < 100; ++turn) {
        bool again = false;
        const int error = join(path, namers, again);
        if (error == EBUSY) note_holder();
        if (error != 0 || again) close();
        if (!again) return error;
    }
    return EBUSY;
}

void shared_log::note_holder() {
    holder = 0;
    for (const mapped_file* locked : {&file, &control.file})
        if (holder == 0 && locked->descriptor >= 0) holder = process_in_the_way(*locked);
}

// A power cut leaves zeros where the disk had no time for the records, also in front of the end that the
// control file knows: then the end is looked for from the log's start. Most records end in another byte.
static std::uint64_t end_before_boot(const mapped_file& file, std::uint64_t known) {
    std::uint8_t last = 0;
    const bool is_sound = known > 0 && read_exactly(file.descriptor, known - 1, {&last, 1}) == 0 && last != 0;
    return is_sound ? known : 0;
}

// A control file that came with a copy of its log, or in an archive, can be anybody's. Its evidence would say
// what belongs into which file: so its change counts as made.
static void trust_no_evidence(log_block& block) {
    const log_slot slot = block.slot;
    if (slot.staged) set_slot(block, slot.offset, slot.length);
}

// Nobody else has the log open. After a power cut some pages of the control file may be older than others:
// then only the offset can be believed.
void shared_log::adopt() {
    control_share_rights(control, file, block->mark == log_mark && block->inode == file.inode);
    if (block->mark != log_mark)
        set_slot(*block, 0);
    else if (!control_is_of_this_boot(control))
        set_slot(*block, end_before_boot(file, block->slot.load().offset));
    else if (block->inode != file.inode)
        trust_no_evidence(*block);
    block->inode = control.block->guarded = file.inode;
    block->reserved = 0;
    block->writers = 0;
    block->mark = log_mark;
    control_stamp(control);
}

// Could these bytes, however few, be the start of a record?
static bool begins_record(const_bytes bytes) {
    std::uint8_t head[] = {0, tr_rec_head::size, 'B', 'W'};
    std::memcpy(head, bytes.data(), std::min(bytes.size(), sizeof head));
    if (bytes.size() == 1) return head[0] <= tr_max_record >> 8;
    const int length = get(head, tr_rec_head::length);
    const auto is_letter = [](std::uint8_t c) { return c >= 'A' && c <= 'Z'; };
    return length >= tr_rec_head::size && length <= tr_max_record && is_letter(head[2]) && is_letter(head[3]);
}

bool was_never_a_log(const std::string& path) {
    std::error_code error;
    const std::string file = std::filesystem::canonical(path, error).string();
    return !error && std::filesystem::file_size(file, error) < tr_rec_head::size && !error &&
           access((file + ".lok").c_str(), F_OK) != 0;
}

// The name of the log could be that of any other file, by mistake or not. A log that has lost its first
// records in a power cut, and begins with zeros, is none any more: recovery couldn't read it.
static int check_for_log(const mapped_file& file) {
    std::uint8_t head[tr_rec_head::size];
    const std::int64_t count = read_at(file.descriptor, 0, head);  // it may be emptied at this moment
    if (count < 0) return errno;
    const auto length = static_cast<std::size_t>(count);
    const bool is_log =
        length == 0 || (length == sizeof head ? tr_is_sound_head(head) : begins_record({head, length}));
    return is_log ? 0 : EINVAL;
}

int shared_log::join(const std::string& path, const file_writers* namers, bool& again) {
    if (const int error = storage_open(file, path, O_RDWR)) return error;
    if (namers && !namers->may_all_write(file.descriptor)) {
        again = !storage_has_name(file, path);
        return again ? 0 : EPERM;
    }
    if (const int error = check_for_log(file)) return error;
    std::error_code failure;
    const std::string real_path = std::filesystem::canonical(path, failure), name = real_path + ".lok";
    if (failure) return failure.value();
    if (access((real_path + ".idx").c_str(), F_OK) == 0) return EEXIST;  // the control file is that file's
    if (const int error = control_open(control, name, file)) return error;
    if (!wait_for_setup_or_gate(control, file, gate_patience, true)) return EBUSY;
    again = !storage_has_name(control.file, name) || !storage_has_name(file, path);
    if (again) return 0;
    if (const int error = control_refuse_stranger(control, file, again); error != 0 || again) return error;

    bool first = false;
    if (!join_writers(control, false, first)) return EBUSY;
    std::uint64_t reserved = 0;  // on a full disk, touching a hole kills the process
    if (const int error = storage_reserve(control.file, reserved, control_size, true)) return error;
    if (const int error = storage_map(control.file, control_size, true)) return error;
    control.block = reinterpret_cast<control_block*>(control.file.bytes);
    block = reinterpret_cast<log_block*>(control.file.bytes + log_block_at);
    const auto is_free = [&] { return !byte_is_taken(file, control_byte::writers, 0, byte_mode::shared); };
    if (!wait_with_progress(control, is_free)) return EBUSY;
    if (first) {
        if (!is_first_at(control, file)) return EBUSY;
        // Those who needed the control file may have left meanwhile.
        if (const int error = control_refuse_stranger(control, file, again); error != 0 || again)
            return error;
        adopt();
    }
    if (control_is_of_another_machine(control)) return EBUSY;
    if (block->inode != file.inode) {  // those who still write the log that was here keep their control file
        if (unlink(name.c_str()) != 0) return errno;
        again = true;
        return 0;
    }
    if (!lock_byte(control, control_byte::writers, byte_mode::shared) ||
        !lock_index(file, byte_mode::shared) || !control_claim_row(control, &file))
        return EBUSY;
    show_use(control, file);
    block->writers = std::max(block->writers.load(), control_row(control));
    leave_setup(control);
    return 0;
}

// --- the end of the log

int shared_log::is_same_log(std::uint64_t size, bool& same) {
    const std::uint64_t offset = block->slot.load().offset;
    same = size >= offset;
    if (!same) return 0;
    std::uint8_t head[tr_rec_head::size];
    const std::size_t length = std::min<std::uint64_t>(offset, sizeof head);
    if (const int error = read_exactly(file.descriptor, 0, {head, length})) return error;
    same = std::memcmp(head, block->first_head, length) == 0;
    return 0;
}

constexpr std::size_t type_end = tr_rec_head::type.at + width_of(tr_rec_head::type);
constexpr std::uint64_t chunk_size = 0x40000;
constexpr std::uint64_t most_blank = 0x10000000;  // that a power cut leaves

static int is_blank(int descriptor, std::uint64_t from, std::uint64_t size, bool& blank) {
    std::vector<std::uint8_t> chunk;
    for (blank = true; blank && from < size; from += chunk.size()) {
        const off_t next = lseek(descriptor, static_cast<off_t>(from), SEEK_DATA);  // a hole can be endless
        if (next < 0 && errno == ENXIO) break;
        from = std::max(from, static_cast<std::uint64_t>(std::max<off_t>(next, 0)));
        if (from >= size) break;
        chunk.resize(std::min(size - from, chunk_size));
        if (const int error = read_exactly(descriptor, from, chunk)) return error;
        blank = std::ranges::count(chunk, 0) == std::ssize(chunk);
    }
    return 0;
}

// Follows the lengths from a record's start. Behind damage nothing can be told: records go to the file's end,
// unless zeros do. These can begin within the last record, or behind the first bytes of the next.
int shared_log::find_end(std::uint64_t from, std::uint64_t size) {
    std::vector<std::uint8_t> chunk;
    std::uint64_t last = from;
    bool is_torn = false;  // the last record, if nothing but zeros follows
    for (bool goes_on = true; goes_on && from < size;) {
        chunk.resize(std::min(size - from, chunk_size));
        if (const int error = read_exactly(file.descriptor, from, chunk)) return error;
        control_show_progress(control);
        goes_on = from + chunk.size() < size;
        for (const_bytes rest = chunk; !rest.empty() && (!goes_on || rest.size() >= tr_max_record);) {
            if (!begins_record(rest)) {
                const const_bytes begun = rest.first(std::min(rest.size(), type_end - 1));
                bool blank = false;
                if (const int error = is_blank(file.descriptor, from + begun.size(), size, blank))
                    return error;
                if (blank && size - from > most_blank) return EFBIG;
                is_torn &= blank && std::ranges::count(begun, 0) == std::ssize(begun);
                from = !blank ? size : is_torn ? last : from;
                goes_on = false;
                break;
            }
            if (rest.size() < tr_rec_head::size || rest.size() < get(rest.data(), tr_rec_head::length)) break;
            const std::size_t length = get(rest.data(), tr_rec_head::length);
            last = std::exchange(from, from + length);
            is_torn = tr_is_torn(rest.first(length), last);
            rest = rest.subspan(length);
        }
    }
    if (from == size && is_torn) from = last;
    if (from >= log_size_limit) return EFBIG;
    const std::size_t known = std::min<std::uint64_t>(from, sizeof block->first_head);
    if (const int error = read_exactly(file.descriptor, 0, {block->first_head, known})) return error;
    set_slot(*block, from);
    torn = size - from;
    return 0;
}
