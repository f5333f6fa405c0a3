// Makes, opens and removes indexed files for their driver, and checks that a file is what the program takes
// it for.
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "dbaccess/drivers/cisam_node.h"
#include "dbaccess/log/trans_log.h"

// Keys as the kit takes them: a number in a field of another width is compared as characters.
static std::vector<is_key_desc> kit_keys(std::span<const is_key_desc> keys) {
    std::vector<is_key_desc> result(keys.begin(), keys.end());
    for (auto& key : result) {
        for (auto& part : std::span(key.part, key.parts))
            if ((part.type & ~ISDESC) == LONGTYPE && part.length != 4)
                part.type = CHARTYPE | (part.type & ISDESC);
        if (key.flags & ISDUPS) key.flags |= DCOMPRESS;
    }
    return result;
}

// Keys may come from another host.
static bool keys_are_sound(std::span<const is_key_desc> keys) {
    return std::all_of(keys.begin(), keys.end(),
                       [](const auto& key) { return key.parts >= 0 && key.parts <= is_max_parts; });
}

static bool same_key(const is_key_desc& a, const is_key_desc& b) {
    if (a.parts != b.parts || ((a.flags ^ b.flags) & ISDUPS) != 0) return false;
    for (int i = 0; i < a.parts; ++i)
        if (a.part[i].start != b.part[i].start || a.part[i].length != b.part[i].length ||
            a.part[i].type != b.part[i].type)
            return false;
    return true;
}

// Whether the file is what the program takes it for: 0, or an error number.
static int check_file(int handle, const io_call& call, is_file_info& info) {
    const bool tolerant = (call.mode & mode_tolerant) != 0;
    if (isindexinfo(handle, &info) != 0 || info.record_length > io_max_record) return ISERR_FORMAT;
    const bool shorter = call.length > 0 && call.length < info.record_length;
    if (info.record_length != call.length && !(tolerant && shorter)) return ISERR_FORMAT;
    if (tolerant) return 0;
    int number = 0;
    for (const auto& wanted : kit_keys(call.keys)) {
        is_key_desc found{};
        do {
            if (++number > info.keys || isindexinfo(handle, &found, number) != 0) return ISERR_KEY;
        } while (found.parts == 0);
        if (!same_key(wanted, found)) return ISERR_KEY;
    }
    return 0;
}

int cisam_open(const io_call& call) {
    if (!keys_are_sound(call.keys)) return io_fail(ISERR_KEY);
    const std::string path(call.path);
    const bool exclusive = (call.mode & (mode_lock | mode_temporary)) != 0;
    const int handle = isopen(
        path, (call.mode & mode_read_only ? ISINPUT : ISINOUT) + (exclusive ? ISEXCLLOCK : ISMANULOCK));
    if (handle < 0) return handle;
    is_file_info info{};
    if (const int error = check_file(handle, call, info); error != 0) {
        isclose(handle);
        return io_fail(error);
    }
    if (handle >= static_cast<int>(cisam_nodes.size())) cisam_nodes.resize(handle + 1);
    cisam_node& node = cisam_nodes[handle] = {};
    node.saved.resize(info.record_length);
    node.length = call.length;
    if (exclusive) node.lock = whole_file;
    if (!call.keys.empty()) isstart(handle, &call.keys[0], 0, node.saved.data(), ISFIRST);
    return handle;
}

// Ends a failed creation: nothing of the file stays, neither here nor, when the log still works, where that
// is followed.
static int drop_new_file(int handle, const std::string& path, bool log_works) {
    const int error = iserrno;
    isclose(handle);
    iserase(path);
    if (log_works && tr_permanent() && tr_fclose(handle, 'I') == 0) tr_erase(path);
    return io_fail(error);
}

int cisam_build(const io_call& call) {
    if (call.keys.empty() || !keys_are_sound(call.keys)) return io_fail(ISERR_KEY);
    if (call.length < 1 || call.length > io_max_record) return io_fail(ISERR_ARGUMENT);
    const std::string path(call.path);
    const auto keys = kit_keys(call.keys);
    constexpr int build_mode = ISINOUT + ISEXCLLOCK;
    if (!(call.mode & mode_keep)) iserase(path);
    const mode_t mask = umask(077);
    if (!(call.mode & mode_private)) umask(mask);
    const int handle = isbuild(path, call.length, &keys[0], build_mode);
    umask(mask);
    if (handle < 0) return handle;
    if (tr_build(handle, build_mode, call.length, keys[0], path) != 0)
        return drop_new_file(handle, path, false);
    for (std::size_t i = 1; i < keys.size(); ++i) {
        if (isaddindex(handle, &keys[i]) != 0) return drop_new_file(handle, path, true);
        if (tr_cindex(handle, keys[i]) != 0) return drop_new_file(handle, path, false);
    }
    if (tr_permanent() && tr_fclose(handle, 'I') != 0) return drop_new_file(handle, path, false);
    if (isclose(handle) != 0) return -1;
    return cisam_open(call);
}

int cisam_erase(const io_call& call) {
    const std::string path(call.path);
    int result = iserase(path);
    if (result != 0 && (iserrno == ISERR_TOO_MANY_FILES || iserrno == EMFILE)) {
        // No descriptor is left to look at the file: remove its parts unseen.
        if (unlink((path + ".dat").c_str()) != 0) return io_fail(errno);
        unlink((path + ".idx").c_str());
        unlink((path + ".lok").c_str());
        result = 0;
    }
    return result == 0 ? tr_erase(path) : result;
}

int cisam_exists(const io_call& call) {
    return access((std::string(call.path) + ".idx").c_str(), F_OK) == 0 ? 0 : io_fail(errno);
}
