/*
 * Reads the records of one file and writes them to another, each by the way that suits its type
 * and place. A record_reader is opened, started and read until it gives false: text comes from a
 * mapping, the rest through the driver, and an indexed file open to others is read with a list of
 * the record numbers already brought. A record_writer is begun with create or open_to_add, takes
 * records by write, and ends with finish, keep_aside or discard. Until finish has succeeded, a
 * file made anew on this machine lies under its working name, except for devices and pipes.
 */
#include "dbutil/copy/record_files.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <tuple>
#include <utility>

#include "dbaccess/copy_rights.h"
#include "dbaccess/isam/filling.h"
#include "dbaccess/layouts.h"
#include "dbaccess/log/other_folders.h"
#include "dbutil/copy/copy_run.h"
#include "lib/file_rights.h"
#include "lib/new_file.h"
#include "lib/open_to_others.h"
#include "lib/rightful_names.h"

namespace zorcopy {

static bool fail(int error) {
    iserrno = error;
    return false;
}

// --- reading

bool record_reader::open(bool alone) {
    if (!file.open(mode_read_only | mode_tolerant | (alone ? mode_lock : 0))) return false;
    may_change = !alone && layout.file_type == 'I' && file.is_local();
    struct stat status;
    if (!holds_lines(layout) || !file.is_local() || fstat(file.handle(), &status) != 0) return true;
    const auto size = static_cast<std::size_t>(status.st_size);
    // An empty file or a pipe can't be mapped. `mapped` then stays empty, and read goes through
    // the driver instead.
    const void* const bytes = mmap(nullptr, size, PROT_READ, MAP_PRIVATE, file.handle(), 0);
    if (bytes != MAP_FAILED) mapped = {static_cast<const char*>(bytes), size};
    return true;
}

bool record_reader::start(bool from_the_end) {
    backwards = from_the_end;
    brought.clear();
    next_missed = 1;
    unread = mapped;
    // Only `unread` is shortened, because close needs the start and size of the whole mapping.
    if (unread.starts_with("\xEF\xBB\xBF")) unread.remove_prefix(3);  // with which spreadsheets mark UTF-8
    number = 0;
    for (std::size_t at = 0; backwards && at < mapped.size(); at += longest_line) {
        const long ends = std::ranges::count(mapped.substr(at, longest_line), '\n');
        // Reading backwards has no check of its own for the length of a line, so a stretch of
        // longest_line bytes without a line end, with more behind it, is refused here.
        if (ends == 0 && mapped.size() - at > longest_line) return fail(EFBIG);
        number += ends;
    }
    // One more than the number of lines, as read counts down before it reads. Both "a\nb\n" (2 + 0
    // + 1) and "a\nb" (1 + 1 + 1) give 3, so the last line gets number 2.
    if (backwards && !mapped.empty()) number += !mapped.ends_with('\n') + 1;
    std::vector<std::uint8_t> record = empty_record(layout);
    // A pipe has no place to go to.
    return file.call(io_op::position, backwards ? mode_last : mode_first, record.data()) >= 0 ||
           layout.file_type == 'N';
}

int record_reader::known_count() {
    int count = -1;
    if (layout.file_type == 'I') file.count_records(count);
    return count;
}

// The last line needs no line end.
bool record_reader::read_line(std::uint8_t* record) {
    if (unread.empty()) return fail(ISERR_END);
    std::string_view line;
    if (backwards) {
        // Takes off the end of this line only; that of the line before stays for the next call.
        // From "a\nb\n" comes "b", with "a\n" left. In the first line rfind gives npos, and npos +
        // 1 is 0.
        if (unread.ends_with('\n')) unread.remove_suffix(1);
        line = unread.substr(unread.rfind('\n') + 1);
        unread.remove_suffix(line.size());
    } else {
        const std::size_t end = unread.substr(0, longest_line).find('\n');
        if (end == unread.npos && unread.size() > longest_line) return fail(EFBIG);
        line = unread.substr(0, end);
        // The 1 is for the line end. A last line without one would run past the text, hence the
        // min.
        unread.remove_prefix(std::min(line.size() + 1, unread.size()));
    }
    line = line.substr(0, line.find_last_not_of('\r') + 1);
    (layout.file_type == 'P' ? sep_prn : sep_extern)(layout, record, line);
    return true;
}

// Those that somebody has moved to where reading by the key had passed already. Their numbers never change.
bool record_reader::read_missed(std::uint8_t* record) {
    static constexpr is_key_desc by_number{};
    // A key description without parts means the order of record numbers. With 1, 2 and 4 brought
    // and 3 deleted, the search starts at 3, finds 4, passes it over, and finds nothing from 5 on.
    // That becomes ISERR_END, the one error that copy_objs takes for a regular end.
    for (;; ++next_missed) {
        while (has_number(brought, static_cast<std::uint32_t>(next_missed))) ++next_missed;
        isrecnum = next_missed;
        if (isstart(file.handle(), &by_number, 0, record, ISGTEQ) != 0 ||
            isread(file.handle(), record, ISNEXT) != 0)
            return fail(iserrno == ISERR_NOT_FOUND ? ISERR_END : iserrno);
        next_missed = isrecnum;
        if (add_number(brought, static_cast<std::uint32_t>(isrecnum))) return true;
    }
}

bool record_reader::read_once(std::uint8_t* record) {
    // A record whose key was changed during the reading can turn up a second time. add_number then
    // gives false and the record is passed over.
    while (file.call(io_op::read, backwards ? mode_previous : mode_next, record) >= 0)
        if (add_number(brought, static_cast<std::uint32_t>(isrecnum))) return true;
    return iserrno == ISERR_END && read_missed(record);
}

bool record_reader::read(std::uint8_t* record) {
    number += backwards ? -1 : 1;
    if (!mapped.empty()) return read_line(record);
    if (may_change) return read_once(record);
    return file.call(io_op::read, backwards ? mode_previous : mode_next, record) >= 0;
}

mode_t record_reader::mode_of_copy(const std::string& copy) {
    if (file.is_local()) return mode_of_local_copy(layout.file_type, file.handle(), file.path(), copy);
    io_file_status status;
    return file.find_status(status) ? mode_of_remote_copy(status) : 0666;
}

std::optional<file_rights> record_reader::rights() const {
    const int records = file.is_local() ? file_of_records(layout.file_type, file.handle()) : -1;
    file_rights found;
    return records >= 0 && read_rights(records, found) ? std::optional(found) : std::nullopt;
}

void record_reader::close() {
    // The destructor calls close again, so `mapped` is emptied here lest the same memory be
    // unmapped twice.
    if (!mapped.empty()) munmap(const_cast<char*>(mapped.data()), mapped.size());
    mapped = unread = {};
    file.close();
}

// --- writing

// Beside the file that it will replace, as a new_file is.
static std::string name_beside(const data_file& target, const copy_side& destination) {
    // A rename can't cross file systems, so where the name is a link the working file goes beside
    // the file it leads to.
    const bool is_one_file = target.is_local() && destination.layout.file_type != 'I';
    return working_name(is_one_file ? behind_links(target.path()) : destination.file);
}

record_writer::record_writer(const copy_plan& what)
    : plan(what),
      layout(what.destination.layout),
      target(layout, what.destination.file),
      working(layout, name_beside(target, what.destination)) {}

record_writer::~record_writer() {
    discard();
}

bool record_writer::has_lost_its_index() const {
    return layout.file_type == 'I' && target.is_local() && isunindexed(target.path());
}

bool record_writer::open_in_place(io_mode mode) {
    if (!writes_blocks()) return (written = &target)->open(mode);
    // Nothing is created or cut off here: each write goes to the end, even if others add lines
    // meanwhile.
    in_place = file_descriptor(open_rightly_named(target.path(), O_WRONLY | O_APPEND));
    return in_place || fail(errno);
}

bool record_writer::may_change() const {
    if (_db_locked || !target.is_local()) return !_db_locked;
    const folder_rule rule = rule_beside(target.path(), layout.file_type);
    return refusal_beside(rule, target.path(), layout.file_type) == 0;
}

// A colleague may have put a text there to read what is added. Into an indexed file that all use, private
// records are brought on purpose.
bool record_writer::open_to_add(record_reader& source) {
    if (!may_change()) return fail(ISERR_FILE_LOCKED);
    if (!open_in_place(mode_tolerant)) return false;
    const narrower_mask mask(source.mode_of_copy(target.path()));
    if (in_place && !is_in_users_place(target.path()) && !may_hold_output(in_place.get(), target.path()))
        return fail(EACCES);
    if (const off_t size = in_place ? lseek(in_place.get(), 0, SEEK_END) : 0; size > 0) {
        const file_descriptor lines(open_rightly_named(target.path(), O_RDONLY));
        char last = '\n';  // other programs may leave the last line without its end
        // The missing line end goes into the block ahead of the first record; otherwise that
        // record would be joined to the old last line. If the byte can't be read, `last` keeps its
        // '\n' and nothing is added.
        if (pread(lines.get(), &last, 1, size - 1) == 1 && last != '\n') block = "\r\n";
    }
    return true;
}

// A new version has the records of the old one, and its rights: under the new name a colleague may have put
// an empty file that is open to him.
void record_writer::find_replaced(const record_reader& source) {
    if (plan.is_conversion) return void(replaced = source.rights());
    file_rights status;
    if (read_rights(target.path() + (layout.file_type == 'I' ? ".dat" : ""), status)) replaced = status;
}

// An indexed file is made for its user alone: a colleague may have put one there, open to himself. Its three
// files are open: under their names others may lie by now.
bool record_writer::take_rights() const {
    const auto give = plan.is_conversion || !replaced ? give_rights_of : give_rights_of_replaced;
    // A plain file that replaces nothing keeps the rights with which it was made.
    if (plain) return !replaced || give(*replaced, plain->descriptor()) || fail(errno);
    file_rights rights;
    if (replaced) rights = *replaced;
    // Without a predecessor an indexed file takes after the claim, which was made in the same
    // place, but with the mode of a new file.
    if (!replaced && !read_rights(claim->descriptor(), rights)) return fail(errno);
    // The claim is closed where a folder or a text has the bare name.
    if (!replaced) rights.st_mode = mode_of_new_file();
    return std::ranges::all_of(isallfiles(working.handle()),
                               [&](int file) { return give(rights, file) || fail(errno); });
}

bool record_writer::create(record_reader& source, bool is_there) {
    if (!may_change()) return fail(ISERR_FILE_LOCKED);
    if (!target.is_local()) {  // the server's umask counts there
        // 066 picks reading and writing by group and others: 0600 leaves 0 and gives a private
        // file, 0640 leaves 040 and does not.
        const io_mode rights = source.mode_of_copy(target.path()) & 066 ? 0 : mode_private;
        return is_unfinished = open_in_place(mode_create | mode_lock | rights);
    }
    struct stat status;
    const bool is_indexed = layout.file_type == 'I';
    const bool is_special =
        !is_indexed && stat(target.path().c_str(), &status) == 0 && !S_ISREG(status.st_mode);
    if (is_special || layout.file_type == 'N') {
        if (!open_in_place(mode_create)) return false;
        const int opened = in_place ? in_place.get() : file_of_records(layout.file_type, target.handle());
        const bool is_exchanged = is_special && fstat(opened, &status) == 0 && S_ISREG(status.st_mode);
        return !is_exchanged || fail(EACCES);  // a colleague has put a file of his there meanwhile
    }
    const narrower_mask mask(source.mode_of_copy(target.path()));
    const std::string old = target.path() + (is_indexed ? ".dat" : "");
    // A rename asks for rights to the folder only, not to the file it replaces, so leave to write
    // in the old file is tested here. That there is none is no hindrance.
    if (faccessat(AT_FDCWD, old.c_str(), W_OK, AT_EACCESS) != 0 && errno != ENOENT) return fail(errno);
    // Decides in finish whether a file under the final name may be replaced. If none was there
    // now, one that turns up during the copy is not overwritten.
    replaces = is_there || std::filesystem::is_symlink(old);  // one that leads nowhere
    if (!(is_indexed ? claim : plain).emplace(target.path())) return fail(errno);
    find_replaced(source);
    if (plain && !take_rights()) return false;
    if (writes_blocks()) return true;
    written = &working;
    if (!is_indexed) return working.open(0);
    // Set before the rights are given and filling begins, so that a failure in either still has
    // the new file erased by discard.
    is_unfinished = working.open(mode_create | mode_lock | mode_private);
    return is_unfinished && take_rights() && isfill(working.handle()) == 0;
}

// What is there stays whole lines.
bool record_writer::flush() {
    if (block.empty()) return true;
    const int file = plain ? plain->descriptor() : in_place.get();
    // The size before the write is what the file is cut back to if only a part gets through. A
    // pipe has no size, and lseek gives -1.
    const off_t size = lseek(file, 0, SEEK_END);
    const int error = write_all(file, block) ? 0 : errno;
    // Emptied after a failure too, or the flush in keep_aside would write the same lines again.
    block.clear();
    if (error != 0 && size >= 0) std::ignore = ftruncate(file, size);
    return error == 0 || fail(error);
}

bool record_writer::write(std::uint8_t* record) {
    constexpr std::size_t block_size = 256 * 1024;
    if (written) return written->call(io_op::write, 0, record) >= 0;
    const auto line_of = layout.file_type != 'P' ? gen_extern : settings.unloaddata ? gen_whole_prn : gen_prn;
    block.append(line_of(layout, record)).append("\r\n");
    // Lines gather until the block is full, so an error may come to light long after the record
    // that is named with it. With 100 bytes a line, each 2622nd call writes.
    return block.size() < block_size || flush();
}

bool record_writer::finish_indexed() {
    const std::string from = std::filesystem::absolute(working.path()),
                      to = std::filesystem::absolute(target.path());
    // Both files must be on the disk before the rename, or a breakdown could leave the right name
    // on unfinished data. The folder follows, so that the new name lasts.
    if (!sync_file(from + ".dat") || !sync_file(from + ".idx")) return fail(errno);
    return isrename(from, to, replaces) == 0 && (sync_directory_of(to) || fail(errno));
}

bool record_writer::finish() {
    // What is still in the block goes out first, and files are closed before they are renamed, as
    // a close can bring a late write error.
    if (!flush() || (written && !written->close())) return false;
    if (in_place && !in_place.close()) return fail(errno);
    if (plain && !(replaces ? plain->put_in_place() : plain->put_in_free_place())) return fail(errno);
    if (!plain && written == &working && !finish_indexed()) return false;
    // Reached only when all went well. After an earlier return the flag still stands, and discard
    // erases what the driver had made.
    is_unfinished = false;
    return true;
}

std::string record_writer::keep_aside() {
    // A failure here is passed over: what did reach the file is kept.
    flush();
    if (written) written->close();
    is_unfinished = false;
    if (plain) return plain->keep_aside();
    return written == &working ? working.path() : target.path();
}

bool record_writer::discard() {
    if (written) written->close();
    plain.reset();
    in_place.close();
    // The flag is cleared as it is read, so the destructor's second call erases nothing. A merged
    // file never had it set and stays.
    return !std::exchange(is_unfinished, false) || written->erase();
}

}  // namespace zorcopy
