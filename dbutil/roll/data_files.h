// The files that a log names, as zorroll has them: opened when they are needed and closed when descriptors
// run short, with the numbers that their records have here. They are changed through the kit and the system's
// own calls, never through the drivers, which would log again.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "dbutil/roll/run_log.h"
#include "lib/bytes.h"

enum class file_kind { indexed, plain };
enum class file_state { active, ignored, failed };

struct roll_file {
    std::string name;              // as logged, without "." and ".."
    std::string path;              // on this machine
    roll_file* first_name = this;  // or the entry of another name by which the log had it before
    file_kind kind = file_kind::indexed;
    file_state state = file_state::active;
    bool transient = false;  // a temporary file, a device or settings: nobody misses its changes
    bool refused = false;    // by `may_change_unwatched`, for the log at hand
    bool bcheck_pending = false;
    int descriptor = -1;  // a handle of the kit for an indexed file
    std::size_t record_length = 0;
    std::uint64_t last_use = 0;
    std::array<long, record_operations> counts{};
    long errors = 0;
    unsigned missing_from = 0;  // the process whose unlogged changes were reported last: it marks each open

    // These stand with the first name only.
    std::uint64_t replaced_at = 0;  // where the log last tells that it was built or erased
    // Behind all that transactions have changed which wait for an operator: what returns under another number
    // leaves them theirs.
    std::int32_t unkept_number = 0;
    // From logged record numbers to those here, where they differ.
    std::unordered_map<std::int32_t, std::int32_t> numbers;
    // While a record that an undo brought back goes by a number that another one has taken: that one's pair.
    std::unordered_map<std::int32_t, std::int32_t> displaced;
};

// The entry of a name, which lasts as long as the run.
roll_file& add_fl(std::string_view name, file_kind kind);
roll_file& unknown_file();  // stands in for those of unknown handles; it is always ignored
std::vector<const roll_file*> files_by_last_use();

// Opens an active file unless it is open. False when it is ignored or refused or has failed, now or before.
bool open_data_file(roll_file& file);
// False when only an operator can decide on it: it is reported then, and never opened.
bool may_change_unwatched(roll_file& file);
bool finish_last_change(roll_file& file);  // see isfinish
void close_data_file(roll_file& file);
void close_all_names(const roll_file& file);  // before another file takes its place
// Frees a descriptor, but none of the file last asked for. Ends the run when that can't be done.
void close_a_data_file();
void forget_replacements();  // when the log begins anew, but the files go on
void close_data_files();     // at the end of a log, whose offsets and numbers mean nothing to the next one

// Repeats a call that gives 0 or an error number for as long as it lacks descriptors.
bool lacks_descriptors(int error);
template <typename Call>
int with_descriptors(Call call) {
    int error;
    while ((error = call()) != 0 && lacks_descriptors(error)) close_a_data_file();
    return error;
}

// The same. A mirror also waits until its disk has room: what it left out would be missing for good.
int with_room(const std::function<int()>& call);

// Records of an open indexed file, by their numbers here: 0 or an error number. An insert takes the number if
// that is free, and tells which it took.
int isam_insert(roll_file& file, std::int32_t& number, const_bytes record);
int isam_update(roll_file& file, std::int32_t number, const_bytes record);
int isam_delete(roll_file& file, std::int32_t number);
int isam_read(roll_file& file, std::int32_t number, std::vector<std::uint8_t>& record);  // empty: none there

std::int32_t tr_get_recno(const roll_file& file, std::int32_t logged);
std::int32_t tr_logged_recno(const roll_file& file, std::int32_t here);
std::int32_t tr_take_recno(roll_file& file, std::int32_t logged);  // and forgets the pair
void tr_map_recno(roll_file& file, std::int32_t logged, std::int32_t here);
void tr_map_returned(roll_file& file, std::int32_t logged, std::int32_t here);  // by an undo
void tr_free_recnos(roll_file& file);
