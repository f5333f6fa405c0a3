/*
 * Finds and enters the report directory, lists its names and gives access to its files, whether
 * they lie on this machine or on a server. Entering comes first, because it settles which of the
 * two holds for all later calls. File contents go through the same driver calls in both cases,
 * while status and rights are asked of the system for a local file and of the driver for a remote
 * one. A failed call that goes through checked leaves its reason in errno, where callers look for
 * it.
 */
#include "printmgr/reports/report_directory.h"

#include <fcntl.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <climits>
#include <cstring>
#include <filesystem>
#include <map>
#include <utility>

#include "dbaccess/copy_rights.h"
#include "dbaccess/drivers/file_rowid.h"
#include "dbaccess/drivers/plain_files.h"
#include "dbaccess/remote/server_link.h"
#include "display/display.h"
#include "lib/file_rights.h"
#include "lib/held_file.h"
#include "lib/program_hooks.h"
#include "lib/rightful_names.h"
#include "lib/site/paths.h"
#include "lib/text.h"
#include "printmgr/texts.h"

std::string dir_path;

constexpr int block_size = 4096;

// Moves a driver's reason for a failure into `errno`.
static int checked(int result) {
    // If the driver gives no reason, errno stays as the system has set it.
    if (result < 0 && iserrno != 0) errno = iserrno;
    return result;
}

// The usual directory comes first, and the list is never empty. It is REPORTDIR, or else SPOOLDIR,
// or else "reports" below the current directory, or the current directory itself if there is none.
// With ALTREPORTDIRS as "/a;/b" the result is the usual one, /a and /b.
std::vector<std::string> get_report_directories() {
    std::string usual(trimmed(environment_text("REPORTDIR")));
    if (usual.empty()) usual = trimmed(environment_text("SPOOLDIR"));
    std::error_code none;
    if (usual.empty())
        usual = current_directory() + (std::filesystem::is_directory("reports", none) ? "/reports" : "");
    std::vector<std::string> directories = words_of(environment_text("ALTREPORTDIRS"), ";,");
    directories.insert(directories.begin(), usual);
    return directories;
}

static bool enter_on_server(const std::string& host, const std::string& directory) {
    // A host without a server is tried for a while.
    if (!_batched) show_progress(phrase(txt::connecting_to, host));
    if (conn_server(host) < 0) return false;
    if (!_batched) clrmsg();
    io_answer answer;
    io_net(0, {.op = io_op::environment, .path = "REPORTDIR", .answer = &answer});
    // A REPORTDIR that the server names goes before the directory behind the colon. If both are
    // empty, the server's directory isn't changed, and that is a success.
    dir_path = answer.text.empty() ? directory : answer.text;
    return dir_path.empty() || checked(io_net(0, {.op = io_op::change_dir, .path = dir_path})) >= 0;
}

bool enter_report_directory(const std::string& place) {
    io_refuses_devices = true;  // a pipe with a report's name would keep the list waiting for ever
    // The first colon or slash decides. "host:/reports" is remote, "/a:b" is local because its
    // slash comes first, and "c:/x" is local because a single letter before the colon isn't taken
    // for a host.
    const std::size_t colon = place.find_first_of(":/");
    use_network = colon != std::string::npos && colon > 1 && place[colon] == ':';
    dir_path = place;
    if (use_network) {
        if (enter_on_server(place.substr(0, colon), place.substr(colon + 1))) return true;
    } else if (chdir_rightly_named(place) == 0) {
        // Replaces what was given, perhaps a relative path, by the full path of the directory now
        // entered.
        dir_path = current_directory();
        return true;
    }
    // Saved at once, since the calls that build the message may change errno. The failed name is
    // told and leaves dir_path empty.
    const int error = errno;
    mess(txt::cannot_enter_directory, in_quotes(std::exchange(dir_path, {})), errno_note(error));
    return false;
}

bool directory_is_remote() {
    return use_network > 0;
}

// The directory driver looks for its pattern anywhere in a name, and its '*' repeats what stands before it.
// A backslash would part directory and name there, so its other signs are put into sets, behind a line end
// that keeps '~' from negating them.
static std::string driver_pattern(std::string_view pattern) {
    // The pattern for all names becomes the empty one, which is found in every name.
    if (pattern == "?*") return {};
    std::string translated = "^";
    // "a*.txt" becomes "^a?*.txt$", whose first and last signs tie the pattern to the whole name.
    // A '$' in a name becomes a set of a line end and '$'.
    for (const char sign : pattern) {
        if (sign == '*')
            translated += "?*";
        else if (std::strchr("[^~$", sign))
            translated += {'[', '\n', sign, ']'};
        else
            translated += sign;
    }
    return translated + '$';
}

std::vector<std::string> names_matching(std::string_view pattern) {
    std::vector<std::string> names;
    // A pattern with a directory in it matches nothing, so the search can't leave the report
    // directory.
    if (pattern != base_name(pattern)) return names;
    std::array<std::uint8_t, NAME_MAX + 1> name{};
    const std::string search = "./" + driver_pattern(pattern);
    io_call call{.op = io_op::open, .path = search, .record = name.data(), .length = name.size()};
    call.handle = io_dir(call);
    // A directory that can't be opened gives the same empty list as one without a match.
    if (call.handle < 0) return names;
    call.op = io_op::read;
    call.mode = mode_next;
    while (io_dir(call) >= 0) {
        const std::string_view found = get_text(name);
        if (found.find('/') == std::string_view::npos) names.emplace_back(found);
        // A shorter name read next could otherwise keep the end of this one behind it.
        name.fill(0);
    }
    io_dir({.op = io_op::close, .handle = call.handle});
    return names;
}

// --- Files ---

static const std::string& login_of(uid_t uid) {
    static std::map<uid_t, std::string> known;
    // An unknown uid is remembered too, with an empty name, so the user database is asked only
    // once for each uid. References into a map stay valid when others are added, which makes it
    // possible to return one.
    const auto [place, is_new] = known.try_emplace(uid);
    if (const passwd* entry = is_new ? getpwuid(uid) : nullptr) place->second = entry->pw_name;
    return place->second;
}

static std::optional<file_status> local_status(int file) {
    struct stat found {};
    // A negative descriptor fails here, so callers may pass on the result of a failed opening.
    if (fstat(file, &found) != 0) return std::nullopt;
    return file_status{found.st_uid,   login_of(found.st_uid), false,
                       found.st_mtime, found.st_size,          identity_text(file)};
}

std::optional<file_status> status_without_opening(const std::string& name) {
    if (directory_is_remote()) return std::nullopt;
    // O_PATH needs no right to read the file and doesn't wait for the other end of a pipe. The
    // descriptor lasts until local_status is done with it.
    return local_status(file_descriptor(name, O_PATH).get());
}

stored_file::stored_file(const std::string& name, access wanted) {
    const io_mode mode = wanted == for_reading ? mode_read_only
                         : wanted == emptied   ? mode_create
                         : wanted == alone     ? mode_lock
                                               : 0;
    handle = checked(io_binary({.op = io_op::open, .mode = mode, .path = name, .length = block_size}));
    // Only a local file is checked against its name. The check follows the opening and is made on
    // the open file, so a later change of the name can't put another file in its place.
    if (handle < 0 || directory_is_remote() || is_rightly_named(handle, name)) return;
    // The handle becomes -1 so that the destructor doesn't close it again. errno is set after the
    // closing, which could change it, and EACCES keeps print_claim from taking this for somebody
    // else's lock.
    io_binary({.op = io_op::close, .handle = std::exchange(handle, -1)});
    errno = EACCES;
}

stored_file::~stored_file() {
    // Closing mustn't hide the reason of an earlier failure that the caller has yet to tell.
    const int error = errno;
    if (handle >= 0) io_binary({.op = io_op::close, .handle = handle});
    errno = error;
}

// The call points into the string, which must keep its size and place until the driver has
// answered.
static io_call call_with(io_op operation, int handle, std::string& bytes) {
    return {.op = operation,
            .mode = operation == io_op::read ? mode_next : 0,
            .handle = handle,
            .record = reinterpret_cast<std::uint8_t*>(bytes.data()),
            .length = static_cast<int>(bytes.size())};
}

bool stored_file::read(std::string& block) {
    // The driver gets room for a full block, and the string is then cut to what came. At the end
    // of the file the result is true with an empty block, and only a failure gives false.
    block.resize(block_size);
    const int count = checked(io_binary(call_with(io_op::read, handle, block)));
    block.resize(std::clamp(count, 0, block_size));
    return count >= 0;
}

bool stored_file::seek(std::int64_t offset) {
    std::string unused(block_size, '\0');
    // The offset isn't part of the call but goes ahead of it as a row id, so nothing that puts
    // another row id may come between.
    put_file_rowid(offset);
    return checked(io_binary(call_with(io_op::set_rowid, handle, unused))) >= 0;
}

bool stored_file::write_at(std::int64_t offset, std::string bytes) {
    // Each write seeks for itself and doesn't depend on where the last read or write ended.
    return seek(offset) && checked(io_binary(call_with(io_op::write, handle, bytes))) >= 0;
}

// The driver's answer has room for only 16 bits of the uid and 14 letters of the name.
std::optional<file_status> stored_file::status() const {
    if (!directory_is_remote()) return local_status(handle);
    io_answer answer;
    if (checked(io_binary({.op = io_op::info, .handle = handle, .key = -1, .answer = &answer})) < 0)
        return std::nullopt;
    const io_file_status& told = answer.status;
    // A name that fills the field has no zero byte behind it, so its length is bounded by the
    // field. Such a name counts as cut even if it happens to fit exactly.
    const std::string owner(told.owner.data(), strnlen(told.owner.data(), told.owner.size()));
    return file_status{told.uid,      owner,     owner.size() == told.owner.size(),
                       told.modified, told.size, answer.text};
}

mode_t stored_file::mode_of_copy(const std::string& copy) const {
    if (!directory_is_remote()) return ::mode_of_copy(system_name(handle), copy);
    io_answer answer;
    const io_call question{.op = io_op::info, .handle = handle, .key = -1, .answer = &answer};
    // If the server doesn't answer, the copy is for its owner alone.
    return io_binary(question) < 0 ? 0600 : mode_of_remote_copy(answer.status);
}

file_descriptor stored_file::for_children() const {
    // A duplicate made by dup stays open in programs that are started, even if the original closes
    // then. A remote file has no descriptor on this machine, hence -1.
    return file_descriptor(directory_is_remote() ? -1 : dup(handle));
}

bool stored_file_exists(const std::string& name) {
    return io_binary({.op = io_op::exists, .path = name}) >= 0;
}

bool erase_stored_file(const std::string& name) {
    return checked(io_binary({.op = io_op::erase, .path = name})) >= 0;
}

std::optional<std::string> stored_file::contents() {
    std::string whole, block;
    do {
        // A failure halfway gives nothing at all, so a caller never takes a part for the whole.
        // Reading starts where the file stands at the moment, and an empty block ends it.
        if (handle < 0 || !read(block)) return std::nullopt;
        whole += block;
    } while (!block.empty());
    return whole;
}
