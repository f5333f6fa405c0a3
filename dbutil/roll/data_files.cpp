/*
 * Keeps one entry for each data file that the caller names, opens the files on demand and changes
 * their records. add_fl enters a name and settles whether the file is ignored; open_data_file must
 * succeed before the isam calls, which need its descriptor and record length. Open files compete
 * for descriptors, so the least needed one is closed when they run short and is opened again by
 * the next open_data_file. Names that lead to the same file share, through first_name, one
 * translation between the record numbers in the log and those here.
 */
#include "dbutil/roll/data_files.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <filesystem>
#include <map>
#include <sstream>
#include <utility>

#include "dbaccess/drivers/plain_files.h"
#include "dbaccess/isam/isam.h"
#include "dbaccess/isam/last_change.h"
#include "dbaccess/log/control_file.h"
#include "dbutil/roll/databases.h"
#include "dbutil/roll/options.h"
#include "dbutil/roll/roll_screen.h"
#include "display/process/notifications.h"
#include "lib/descriptor.h"
#include "lib/piped_child.h"
#include "lib/rightful_names.h"
#include "lib/site/error_log.h"
#include "lib/site/paths.h"
#include "lib/text.h"

// No entry is ever erased, and a map leaves its nodes in place, so references from add_fl and the
// pointers in open_files and first_name stay valid.
static std::map<std::pair<std::string, file_kind>, roll_file> files;
static std::vector<roll_file*> open_files;
// A clock that ticks with every add_fl and open_data_file. The file whose last_use equals it was
// asked for last, and close_least_needed spares it.
static std::uint64_t uses = 0;

// Programs print to terminals and to /dev/null like to files, and the log has that too.
static bool is_device(const std::string& path) {
    struct stat status;
    return stat(path.c_str(), &status) == 0 && !S_ISREG(status.st_mode) && !S_ISDIR(status.st_mode);
}

// Programs reach a file also through links to its folder, or to itself.
static roll_file* first_name_of(roll_file& file) {
    static std::map<std::pair<std::string, file_kind>, roll_file*> first_names;
    if (file.state == file_state::ignored) return &file;
    std::error_code error;
    // An indexed file has no file under its bare path, so a link to the file itself is only
    // followed with the extension of its data part.
    const std::string name = file.path + (file.kind == file_kind::indexed ? ".dat" : "");
    const std::string place = std::filesystem::weakly_canonical(name, error);
    // The first name entered for a place stays its first name; later ones get a pointer to it. A
    // path that can't be resolved stands for itself.
    return error ? &file : first_names.try_emplace({place, file.kind}, &file).first->second;
}

roll_file& add_fl(std::string_view name, file_kind kind) {
    const auto [entry, is_new] = files.try_emplace({std::string(name), kind});
    roll_file& file = entry->second;
    file.last_use = ++uses;
    if (!is_new) return file;
    file.name = path_without_dots(name);  // a forged one could lead out of a folder that has yet to be made
    file.kind = kind;
    file.bcheck_pending = options.bcheck && kind == file_kind::indexed;
    // Settings tell a mirror what else it may change: they are no data.
    file.transient = is_in_temporary_directory(file.name) || base_name(file.name) == zor_db_file ||
                     (kind == file_kind::plain && is_device(file.name));
    const std::optional<std::string> path = check_path(file.name);
    file.path = path.value_or(file.name);
    if (!path || file.transient || is_in_temporary_directory(file.path) || !check_db(file.path))
        file.state = file_state::ignored;
    // This comes last because first_name_of reads the path, kind and state set above.
    file.first_name = first_name_of(file);
    return file;
}

roll_file& unknown_file() {
    return add_fl("/tmp/dummyfile", file_kind::indexed);
}

std::vector<const roll_file*> files_by_last_use() {
    std::vector<const roll_file*> list;
    for (const auto& [key, file] : files) list.push_back(&file);
    std::ranges::sort(list, std::greater{}, &roll_file::last_use);
    return list;
}

// --- descriptors

bool lacks_descriptors(int error) {
    return error == EMFILE || error == ENFILE || error == ISERR_TOO_MANY_FILES;
}

void close_data_file(roll_file& file) {
    // The descriptor is -1 while the file is closed, so closing twice does no harm.
    if (file.descriptor < 0) return;
    (file.kind == file_kind::indexed ? isclose : close)(std::exchange(file.descriptor, -1));
    std::erase(open_files, &file);
}

void close_all_names(const roll_file& file) {
    // Works on a copy of the list, as close_data_file erases from open_files and would spoil the
    // iteration.
    for (roll_file* open : std::vector(open_files))
        if (open->first_name == file.first_name) close_data_file(*open);
}

// Plain files go first: they are quickly opened again.
static bool close_least_needed() {
    const auto need = [](const roll_file* file) {
        // False sorts before true: the file in use comes last, plain files precede indexed ones,
        // and age decides among equals. With uses at 10, a plain file used at 9 is closed before
        // an indexed one used at 4.
        return std::tuple(file->last_use == uses, file->kind == file_kind::indexed, file->last_use);
    };
    const auto least = std::ranges::min_element(open_files, {}, need);
    // The file in use sorts last, so it is the least needed only when no other is open. Its caller
    // still works with the descriptor.
    if (least == open_files.end() || (*least)->last_use == uses) return false;
    close_data_file(**least);
    return true;
}

void close_a_data_file() {
    // Counts the calls in a row that found no data file to close. The first two try vclose, the
    // third ends the run, and any success starts the count again.
    static int vain_tries = 0;
    if (close_least_needed()) {
        vain_tries = 0;
    } else if (++vain_tries < 3) {
        vclose();
    } else {
        write_statistics();
        abort_run("Error in close_a_file - files not releasing");
    }
}

static bool lacks_room(int error) {
    return error == ISERR_NO_SPACE || error == ENOSPC || error == EDQUOT;
}

// The call gives 0 or an error number and may run many times, so a failed attempt must leave
// nothing that spoils the next. Only a mirror waits for room; otherwise the caller gets the error
// at once. An error of another kind ends the wait and is returned.
int with_room(const std::function<int()>& call) {
    int error = with_descriptors(call);
    if (!options.master || !lacks_room(error)) return error;
    constexpr char text[] = "The disk is full: mirroring waits for room";
    error_log().add(options.program, text);
    run_log("%s\n", text);
    show_mirror_state("Disk full");
    while (lacks_room(error)) {
        sleep(1);
        serve_signals();
        error = with_descriptors(call);
    }
    show_mirror_state("");
    return error;
}

// Logs, control files and child programs need descriptors too, at moments when none can be made free.
static void keep_descriptors_spare() {
    // The file about to be opened is counted too. With a limit of 256 and 78 files open, 79 * 3 +
    // 20 = 257 is too many and one is closed; with 77 open, 254 fits.
    constexpr rlim_t spare = 20, of_a_file = 3;
    rlimit limit{};
    getrlimit(RLIMIT_NOFILE, &limit);
    while ((open_files.size() + 1) * of_a_file + spare > limit.rlim_cur && close_least_needed()) continue;
}

void forget_replacements() {
    for (auto& [key, file] : files) file.replaced_at = 0;
}

// The state and bcheck_pending stay as they are: a file that failed to open isn't tried again, and
// one already checked isn't checked again. A refused file, however, is examined anew.
void close_data_files() {
    for (auto& [key, file] : files) {
        close_data_file(file);
        tr_free_recnos(file);
        file.replaced_at = 0;
        file.unkept_number = 0;
        file.refused = false;
    }
}

// It belongs to the owner of the database, and this terminal perhaps to the super-user. Gives what it says of
// a file that isn't good.
static std::string run_bcheck(const roll_file& file) {
    piped_child bcheck({talvenbin + "bcheck", "-y", file.path}, piped_child::from_all_output);
    if (!bcheck) return run_log("*** Error %d running bcheck\n", errno), std::string();
    constexpr int pause = 1000;  // milliseconds
    std::array<char, 4096> text;
    std::string findings;
    for (ssize_t length = 1; length > 0 || (length < 0 && errno == EINTR);) {
        // Waits for output one second at a time, so that a stopped bcheck is noticed even though
        // it prints nothing and never closes its output.
        pollfd output{bcheck.output(), POLLIN, 0};
        while (poll(&output, 1, pause) <= 0) bcheck.end_if_stopped();
        length = read(bcheck.output(), text.data(), text.size());
        if (length > 0) findings.append(text.data(), static_cast<std::size_t>(length));
    }
    run_log("%s", findings.c_str());
    const int status = bcheck.wait();
    return WIFEXITED(status) && WEXITSTATUS(status) != 0 ? findings : std::string();
}

// Programs open it again now, and nobody would ask for what it lacks.
static void report_mended(const roll_file& file, const std::string& findings) {
    totals.unfinished = true;
    std::istringstream lines(findings);
    for (std::string line; std::getline(lines, line);) tell(line);
    const std::string advice =
        "'" + file.path + "' was damaged and may lack records: restore it from the backup and the log";
    log_error(advice);
    tell(advice);
}

// open_once pairs these by position with the descriptors from isfiles, so the order matters.
constexpr std::array file_parts{".dat", ".idx"};

bool may_change_unwatched(roll_file& file) {
    if (!options.scan || file.state == file_state::ignored) return true;
    // The refusal is remembered, so a file is reported and counted as an error once, not for every
    // change, until close_data_files clears it.
    if (file.refused) return false;
    const auto is_missing_or_open_to_all = [&](const char* part) {
        // O_PATH gets hold of the file without needing permission to read it. A part that doesn't
        // exist is no obstacle, but any other failure is.
        const file_descriptor found(file.path + part, O_PATH);
        return found ? may_all_change(found.get(), file.path + part) : errno == ENOENT;
    };
    const bool is_its_own = std::ranges::all_of(
        file_parts, [&](const char* part) { return is_business_of_log(file.path + part); });
    if (is_its_own && std::ranges::all_of(file_parts, is_missing_or_open_to_all)) return true;
    ++file.errors;
    file.refused = true;
    for (const std::string& text :
         {is_its_own
              ? text_format(
                    "'%s' is closed to some who may write the log or put another file there (errno=%d)",
                    file.path.c_str(), EACCES)
              : "'" + file.path + "' is private, or of a database with another log",
          std::string("See that what the log would change there is data, and run 'zorroll -b'")}) {
        run_log("*** %s\n", text.c_str());
        tell(text);
    }
    return false;
}

static int open_once(roll_file& file) {
    if (file.kind == file_kind::plain) {
        file.descriptor = open_rightly_named(file.path, O_RDWR);
        return file.descriptor < 0 ? errno : 0;
    }
    file.descriptor = isopen(file.path, ISINOUT + ISEXCLLOCK);
    if (file.descriptor < 0) return iserrno;
    // may_change_unwatched looked at names, which can lead to other files by now. This asks again
    // about the descriptors that were really opened.
    const auto may_all_change_both = [&] {
        return std::ranges::equal(isfiles(file.descriptor), file_parts, [&](int part, const char* extension) {
            return may_all_change(part, file.path + extension);
        });
    };
    if (options.scan && !may_all_change_both()) {
        isclose(std::exchange(file.descriptor, -1));  // it has taken another's place
        return EACCES;
    }
    is_file_info info{};
    isindexinfo(file.descriptor, &info);
    file.record_length = static_cast<std::size_t>(info.record_length);
    return 0;
}

bool open_data_file(roll_file& file) {
    // Set even when the file is already open, since this is what keeps it from being closed while
    // the caller works on it.
    file.last_use = ++uses;
    if (file.descriptor >= 0) return true;
    // On a mirror, its folder may have come only after the log had named it.
    if (options.master && !check_db(file.path)) file.state = file_state::ignored;
    if (file.state != file_state::active || file.refused) return false;
    keep_descriptors_spare();
    // The flag is cleared before the check runs, so a file closed for want of descriptors isn't
    // checked again when it is reopened.
    const std::string damage = std::exchange(file.bcheck_pending, false) ? run_bcheck(file) : std::string();
    if (const int error = with_room([&] { return open_once(file); })) {
        ++file.errors;
        // Later calls return false at the state test above, so the error is logged and counted
        // once.
        file.state = file_state::failed;
        run_log("*** Error opening '%s' (errno=%d)\n\n", file.path.c_str(), error);
        return false;
    }
    open_files.push_back(&file);
    if (!damage.empty()) report_mended(file, damage);
    return true;
}

bool finish_last_change(roll_file& file) {
    if (file.kind != file_kind::indexed || file.state != file_state::active) return true;
    const int error =
        with_descriptors([&] { return isfinish(file.path, [&] { return may_change_unwatched(file); }); });
    if (error == 0) return true;
    ++file.errors;
    const std::string text =
        text_format("Error finishing the last change of '%s' (errno=%d)", file.path.c_str(), error);
    run_log("*** %s\n\n", text.c_str());
    if (options.mode == roll_mode::look) tell(text);
    return false;
}

// --- records

template <typename Call>
static int kit_call(Call call) {
    // Turns the convention of the isam calls, a result other than 0 with the reason in iserrno,
    // into the plain error number that with_room examines.
    return with_room([&] { return call() == 0 ? 0 : iserrno; });
}

// The number is the wanted one on entry, with 1 as the lowest, and the one really used on success.
// After an error it is unchanged.
int isam_insert(roll_file& file, std::int32_t& number, const_bytes record) {
    // The isam call gets only a pointer, so a shorter record would be read beyond its end.
    if (record.size() != file.record_length) return ISERR_ARGUMENT;
    const int error = kit_call([&] { return iswrrec(file.descriptor, std::max(number, 1), record.data()); });
    if (error == 0) number = isrecnum;
    return error;
}

int isam_update(roll_file& file, std::int32_t number, const_bytes record) {
    if (record.size() != file.record_length) return ISERR_ARGUMENT;
    return kit_call([&] { return isrewrec(file.descriptor, number, record.data()); });
}

int isam_delete(roll_file& file, std::int32_t number) {
    return kit_call([&] { return isdelrec(file.descriptor, number); });
}

int isam_read(roll_file& file, std::int32_t number, std::vector<std::uint8_t>& record) {
    static constexpr is_key_desc by_number{};
    record.resize(file.record_length);
    const int error =
        kit_call([&] { return isposition(file.descriptor, &by_number, number, record.data()); });
    if (error != 0) record.clear();
    // A missing record is no error: the result is 0 and the record is empty, so callers must look
    // at both.
    return error == ISERR_NOT_FOUND ? 0 : error;
}

// --- record numbers

std::int32_t tr_get_recno(const roll_file& file, std::int32_t logged) {
    const auto& numbers = file.first_name->numbers;
    const auto pair = numbers.find(logged);
    return pair == numbers.end() ? logged : pair->second;
}

std::int32_t tr_logged_recno(const roll_file& file, std::int32_t here) {
    const auto& numbers = file.first_name->numbers;
    // The map is ordered by logged number, so the way back is a search through all pairs.
    const auto pair = std::ranges::find(numbers, here, [](const auto& one) { return one.second; });
    return pair == numbers.end() ? here : pair->first;
}

// Gives the number here and ends its pair, after which a pair that tr_map_returned had set aside
// counts again.
std::int32_t tr_take_recno(roll_file& file, std::int32_t logged) {
    const std::int32_t here = tr_get_recno(file, logged);
    roll_file& first = *file.first_name;
    // The erase must come first, as insert wouldn't replace a pair that is still there.
    first.numbers.erase(logged);
    if (auto pair = first.displaced.extract(logged)) first.numbers.insert(std::move(pair));
    return here;
}

void tr_map_recno(roll_file& file, std::int32_t logged, std::int32_t here) {
    auto& numbers = file.first_name->numbers;
    if (here != logged)
        numbers[logged] = here;
    else if (!numbers.empty())
        numbers.erase(logged);
}

// Sets the present pair aside instead of overwriting it. With 7 at 12, mapping 7 to 15 makes
// tr_take_recno give 15 first and 12 the next time.
void tr_map_returned(roll_file& file, std::int32_t logged, std::int32_t here) {
    roll_file& first = *file.first_name;
    if (auto pair = first.numbers.extract(logged)) first.displaced.insert(std::move(pair));
    tr_map_recno(file, logged, here);
}

// Clears the pairs for all names of the file, not just this one.
void tr_free_recnos(roll_file& file) {
    file.first_name->numbers.clear();
    file.first_name->displaced.clear();
}
