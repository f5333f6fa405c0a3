// Looks for a staged change in its file. See log_evidence.h.
#include "dbaccess/log/log_evidence.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <filesystem>
#include <string>
#include <vector>

#include "dbaccess/isam/isam.h"
#include "dbaccess/isam/storage.h"
#include "lib/descriptor.h"
#include "lib/file_writers.h"
#include "lib/held_file.h"
#include "lib/rightful_names.h"

// Returns 0 only when `to` has been filled. A file that ends too early, say after 3 of 8 bytes,
// gives EILSEQ, which `weigh_evidence` counts as a change that was made.
int read_exactly(int descriptor, std::uint64_t offset, byte_span to) {
    const std::int64_t count = read_at(descriptor, static_cast<std::int64_t>(offset), to);
    return count < 0 ? errno : count < std::ssize(to) ? EILSEQ : 0;
}

static int look_at_record(const log_evidence& evidence, const_bytes new_bytes, const file_writers& writers,
                          bool& made) {
    std::vector<std::uint8_t> record;
    const int error = ispeek(std::string(evidence.path), static_cast<std::int32_t>(evidence.what.place),
                             record, [&](int file) { return writers.may_all(file, S_IROTH); });
    // This must look at `error` before the next line turns it into 0: for a deleted record, not
    // finding it is the proof.
    made = evidence.what.sign == log_sign::record_gone ? error == ISERR_NOT_FOUND
                                                       : error == 0 && std::ranges::equal(record, new_bytes);
    // That there is no such record is an answer and not a failure, and so is a wrong format.
    return error == ISERR_NOT_FOUND || error == ISERR_FORMAT ? 0 : error;
}

static int look_at_name(const log_evidence& evidence, const file_writers& writers, bool& made) {
    const log_sign sign = evidence.what.sign;
    const bool indexed = sign == log_sign::index_is || sign == log_sign::index_gone;
    const std::string name = std::string(evidence.path) + (indexed ? ".idx" : "");
    struct stat status;
    if (lstat(name.c_str(), &status) != 0) {
        // ENOENT is returned even when it proves the change; `weigh_evidence` lets it pass and
        // keeps `made` as it is.
        made = errno == ENOENT && (sign == log_sign::index_gone || sign == log_sign::file_gone);
        return errno;
    }
    // `lstat` has measured the link itself, whose size is the length of the path in it. So
    // `status` is filled again from the file that it leads to.
    if (sign == log_sign::file_empty && S_ISLNK(status.st_mode)) {
        const file_descriptor file(open_rightly_named(name, O_PATH));
        if (!file || !writers.may_all_write(file.get()) || fstat(file.get(), &status) != 0) return EACCES;
    }
    // An index made anew under the same name has another inode, so the name alone proves nothing.
    // For the two signs of a missing file, a name that is still there leaves `made` false.
    made = (sign == log_sign::index_is && status.st_ino == evidence.what.place) ||
           (sign == log_sign::file_empty && status.st_size == 0);
    return 0;
}

// `found` is what stands where the `wanted` bytes belong. Only what is plainly a part of this very write is
// touched, or of an earlier try to take it back.
static int take_back(mapped_file& file, const log_evidence& evidence, const_bytes found, const_bytes wanted) {
    const log_evidence::facts& what = evidence.what;
    if (what.sign != log_sign::bytes_replaced) {
        // Only a beginning of the new bytes may be cut off. If the file had 100 bytes and 7 of 20
        // new ones arrived, it goes back to 100. As `old_size` isn't beyond `place`, the cut can't
        // lengthen the file.
        const bool torn = !found.empty() && std::ranges::equal(found, wanted.first(found.size())) &&
                          what.old_size <= what.place;
        return torn && ftruncate(file.descriptor, static_cast<off_t>(what.old_size)) != 0 ? errno : 0;
    }
    if (found.size() != wanted.size() || std::ranges::equal(found, evidence.before)) return 0;
    // Each byte must be the new or the old one. With "aaaa" before and "bbbb" wanted, "bbaa" is
    // put back, but "bbca" holds somebody else's byte and stays. `before` must be as long as the
    // new bytes, since both are read by the same index.
    for (std::size_t at = 0; at < found.size(); ++at)
        if (found[at] != wanted[at] && found[at] != evidence.before[at]) return 0;
    return storage_write(file, what.place, evidence.before);
}

static int compare_bytes(mapped_file& file, const log_evidence& evidence, const_bytes new_bytes, bool& made) {
    // Also keeps the subtraction below from wrapping, as sizes are unsigned.
    if (file.size < evidence.what.place) return 0;
    std::vector<std::uint8_t> wanted(new_bytes.begin(), new_bytes.end());
    if (evidence.what.sign == log_sign::line_added) wanted.push_back('\n');
    // May be shorter than `wanted`, or empty when the file ends at `place`; then the comparison
    // fails and `take_back` sees how much arrived.
    std::vector<std::uint8_t> found(std::min<std::uint64_t>(wanted.size(), file.size - evidence.what.place));
    if (const int error = read_exactly(file.descriptor, evidence.what.place, found)) return error;
    made = found == wanted;
    return made || !file.writable ? 0 : take_back(file, evidence, found, wanted);
}

bool lies_hidden(const std::string& path) {
    std::error_code error;
    // The canonical path has no "." or ".." parts left, so a match is a file or folder whose name
    // begins with a dot.
    return std::filesystem::canonical(path, error).string().find("/.") != path.npos;
}

static int look_at_bytes(const log_evidence& evidence, const_bytes new_bytes, const file_writers& writers,
                         bool& made) {
    mapped_file file;
    const bool is_own = evidence.file >= 0;  // by its name another one may lie there by now
    const std::string path = is_own ? system_name(evidence.file) : std::string(evidence.path);
    int error = storage_open(file, path, O_RDWR);
    // Without the right to write, the bytes can still be compared, though not taken back.
    if (lacks_rights(error)) error = storage_open(file, path, O_RDONLY);
    struct stat status;
    const auto may_be_another = [&] {  // by a second name, as an archive can bring it
        return lies_hidden(path) || fstat(file.descriptor, &status) != 0 || status.st_nlink > 1;
    };
    // A file found by its name must be one that all the writers may change, with a single name and
    // no hidden part in its path. An own descriptor needs none of this.
    if (error == 0 && !is_own && (!writers.may_all_write(file.descriptor) || may_be_another()))
        error = EACCES;
    if (error == 0) error = compare_bytes(file, evidence, new_bytes, made);
    storage_close(file);
    return error;
}

static int look(const log_evidence& evidence, const_bytes new_bytes, const file_writers& writers,
                bool& made) {
    switch (evidence.what.sign) {
        case log_sign::record_is:
        case log_sign::record_gone: return look_at_record(evidence, new_bytes, writers, made);
        case log_sign::index_is:
        case log_sign::index_gone:
        case log_sign::file_empty:
        case log_sign::file_gone: return look_at_name(evidence, writers, made);
        case log_sign::bytes_added:
        case log_sign::line_added:
        case log_sign::bytes_replaced: return look_at_bytes(evidence, new_bytes, writers, made);
    }
    return 0;
}

// Which files there are tells something, too.
static bool may_all_enter_folder(const file_writers& writers, std::string_view path) {
    const rightful_place place{std::string(path)};
    return place.folder && writers.may_all(place.folder.get(), S_IXOTH);
}

// Returns an error only for troubles that may pass, so that the question can be asked again.
// Otherwise it returns 0, and `made` holds the answer.
int weigh_evidence(const log_evidence& evidence, const_bytes new_bytes, int written_in, bool& made) {
    // The functions below leave `made` alone when they return early, so it has to start as false.
    made = false;
    if (const int error = check_spare_descriptors()) return error;
    file_writers writers(file_writers::ever);
    const bool may_look =
        evidence.file >= 0 || (writers.add(written_in) && may_all_enter_folder(writers, evidence.path));
    const int error = may_look ? look(evidence, new_bytes, writers, made) : EACCES;
    constexpr std::array passing{EMFILE, ENFILE, ENOMEM, EINTR, EIO, ENOSPC, EDQUOT};
    if (std::ranges::count(passing, error) > 0) return error;
    constexpr std::array no_such_file{0, ENOENT, ENOTDIR, EISDIR, EINVAL, ELOOP, ENAMETOOLONG};
    // A file that isn't there leaves the answer as it was found: false for added bytes, true for a
    // file that should be gone. Any other error, such as EACCES, hides the truth, and the change
    // then counts as made.
    if (std::ranges::count(no_such_file, error) == 0) made = true;
    return 0;
}
