// Makes, opens and removes indexed files for their driver, and checks that a file is what the program takes
// it for.
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "dbaccess/drivers/cisam_node.h"
#include "dbaccess/drivers/plain_files.h"
#include "dbaccess/isam/keys.h"
#include "dbaccess/log/logged_changes.h"
#include "lib/file_rights.h"
#include "lib/scoped_value.h"

// Keys as the kit takes them: a number in a field of another width is compared as characters.
static std::vector<is_key_desc> kit_keys(std::span<const is_key_desc> keys) {
    std::vector<is_key_desc> result(keys.begin(), keys.end());
    for (auto& key : result) {
        // ISDESC is masked out for the test and put back afterwards: a descending LONGTYPE part of
        // length 2 becomes a descending CHARTYPE part.
        for (auto& part : std::span(key.part, key.parts))
            if ((part.type & ~ISDESC) == LONGTYPE && part.length != 4)
                part.type = CHARTYPE | (part.type & ISDESC);
        if (key.flags & ISDUPS) key.flags |= DCOMPRESS;
    }
    return result;
}

// Keys may come from another host.
static bool keys_are_sound(std::span<const is_key_desc> keys) {
    // kit_keys uses the number of parts as the bound of its walk through the array, so this check
    // has to come before it.
    return std::all_of(keys.begin(), keys.end(),
                       [](const auto& key) { return key.parts >= 0 && key.parts <= is_max_parts; });
}

static bool same_key(const is_key_desc& a, const is_key_desc& b) {
    // Of the flags only ISDUPS counts. The DCOMPRESS that kit_keys adds makes no difference here.
    return ((a.flags ^ b.flags) & ISDUPS) == 0 && same_parts(a, b);
}

// Whether the file is what the program takes it for: 0, or an error number.
static int check_file(int handle, const io_call& call, is_file_info& info) {
    const bool tolerant = (call.mode & mode_tolerant) != 0;
    if (isindexinfo(handle, &info) != 0 || info.record_length > io_max_record) return ISERR_FORMAT;
    const bool shorter = call.length > 0 && call.length < info.record_length;
    // For a file with records of 120 bytes, a tolerant caller may give 100 but not 140 or 0; any
    // other caller must give 120.
    if (info.record_length != call.length && !(tolerant && shorter)) return ISERR_FORMAT;
    if (tolerant) return 0;
    // The number runs on over all wanted keys, so the file must have them in the same order.
    // Numbers without parts are skipped. Further keys behind the last wanted one do no harm, but
    // one in between gives ISERR_KEY.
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

// Its number may come back with another file. A permanent log hears of it from the object.
int cisam_close_for_good(int handle) {
    // Asked before the node is emptied in the next statement, which wipes `changed`.
    const bool must_tell = cisam_nodes[handle].changed && tr_is_open() && !tr_permanent();
    // The exchange stands on the left of the || so that it is carried out in any case: an empty
    // node is what marks a handle as not open.
    const bool tells_log = std::exchange(cisam_nodes[handle], {}).logged || must_tell;
    const int result = isclose(handle);
    // The caller is to see the error of isclose, not one from telling the log.
    const scoped_value<int> kept_iserrno(iserrno);
    if (tells_log) tr_fclose(handle, 'I');
    return result;
}

int cisam_close(const io_call& call) {
    const bool known = call.handle >= 0 && call.handle < static_cast<int>(cisam_nodes.size());
    if (!known || cisam_nodes[call.handle].saved.empty()) return isclose(call.handle);
    cisam_node& node = cisam_nodes[call.handle];
    // A file that the open transaction has changed, or whose object belongs to it, stays open
    // behind the program's back; end_transaction closes it. Only when its files are gone is it
    // closed at once.
    const bool takes_part = tr_is_open() && (node.changed || (call.mode & mode_in_trans));
    if (!takes_part || isgone(call.handle)) return cisam_close_for_good(call.handle);
    node.left = node.changed = true;
    iserrno = 0;
    return 0;
}

bool cisam_tells_log(int handle) {
    const bool left = handle < static_cast<int>(cisam_nodes.size()) && cisam_nodes[handle].left;
    // The mark makes cisam_close_for_good tell the log later, unless cisam_was_logged has taken it
    // away before.
    if (left) cisam_nodes[handle].logged = true;
    return left;
}

bool cisam_was_logged(int handle) {
    return std::exchange(cisam_nodes[handle].logged, false);
}

// The result is that of the last handle closed, and false when none was chosen. Closing empties
// the node, so `left` is gone with it.
template <typename Choice>
static bool close_left(Choice is_chosen) {
    bool closed = false;
    for (int handle = 0; handle < static_cast<int>(cisam_nodes.size()); ++handle)
        if (cisam_nodes[handle].left && is_chosen(handle)) closed = cisam_close_for_good(handle) == 0;
    return closed;
}

bool cisam_spare_one() {
    if (_trans_def && _trans_def->rolling_back) return false;  // it undoes them at this very moment
    bool found = false;
    // `found` stops the choice after the first file made in this transaction, so one call gives up
    // one handle at most.
    const bool closed = close_left([&](int handle) { return !found && (found = cisam_nodes[handle].made); });
    if (closed && _trans_def) _trans_def->has_spared = true;
    return closed;
}

static io_mode manner_of(io_mode mode) {
    // Temporary files count as locked ones. Two opens that differ only in other mode bits have the
    // same manner and can share a handle in take_back.
    return (mode & mode_read_only) | (mode & (mode_lock | mode_temporary) ? mode_lock : 0);
}

// The handle that the transaction has left on the same file takes the place of the new one: otherwise a long
// one that comes back again and again would need more and more of them.
static int take_back(int handle, io_mode manner) {
    // The manner must agree too, or a writer could be given a handle that was opened for reading
    // only. The index of a node is its handle, hence the pointer difference.
    const auto is_same = [&](const cisam_node& node) {
        return node.left && node.manner == manner &&
               isidentity(static_cast<int>(&node - cisam_nodes.data())) == isidentity(handle);
    };
    const auto found = std::ranges::find_if(cisam_nodes, is_same);
    if (found == cisam_nodes.end()) return handle;
    // The new handle has no node of its own yet, so the kit's close is enough.
    isclose(handle);
    return static_cast<int>(found - cisam_nodes.begin());
}

int cisam_open(const io_call& call) {
    if (!keys_are_sound(call.keys)) return io_fail(ISERR_KEY);
    const std::string path(call.path);
    const io_mode manner = manner_of(call.mode);
    const bool exclusive = (manner & mode_lock) != 0;
    int handle =
        isopen(path, (manner & mode_read_only ? ISINPUT : ISINOUT) + (exclusive ? ISEXCLLOCK : ISMANULOCK));
    if (handle < 0) return handle;
    is_file_info info{};
    // A file just built comes here with mode_create still set and skips this check; open_made
    // compares the inode instead.
    const bool wants_own = (call.mode & (mode_private | mode_create)) == mode_private;
    const bool is_refused = wants_own && std::ranges::any_of(isfiles(handle), is_others_choice);
    // The error is held in a variable because isclose may set iserrno anew.
    if (const int error = is_refused ? EACCES : check_file(handle, call, info); error != 0) {
        isclose(handle);
        return io_fail(error);
    }
    handle = take_back(handle, manner);
    if (handle >= static_cast<int>(cisam_nodes.size())) cisam_nodes.resize(handle + 1);
    cisam_node& node = cisam_nodes[handle];
    // The node starts afresh, which also clears `left`, so that the end of the transaction won't
    // close a handle in use again. What the transaction must still know of the file is carried
    // over.
    const cisam_node before = std::exchange(node, {});
    node.manner = manner;
    node.changed = before.changed;
    node.made = before.made;
    node.logged = before.logged;
    // From here on the node counts as open, as its saved copy is no longer empty. It has the
    // length of the file's records, while `length` is what the program knows and may be smaller.
    node.saved.resize(info.record_length);
    node.length = call.length;
    if (exclusive) node.lock = whole_file;
    if (!call.keys.empty()) isstart(handle, &call.keys[0], 0, node.saved.data(), ISFIRST);
    return handle;
}

static int unused_handle() {
    // With handles 0 and 1 open and 2 empty the result is 2; when all nodes are in use it is the
    // number behind the last.
    const auto is_unused = [](const cisam_node& node) { return node.saved.empty(); };
    return static_cast<int>(std::ranges::find_if(cisam_nodes, is_unused) - cisam_nodes.begin());
}

// Makes the files, and notes which index it was.
static int create_noted(const io_call& call, std::span<const is_key_desc> keys, is_creation how,
                        const is_witness* log, std::uint64_t& inode) {
    // Works on a copy of the log's witness, or on one that does nothing, so that the inode can be
    // picked up on the way and the log's answer still decides.
    is_witness witness = log ? *log : is_witness{{}, [] {}, [] {}};
    witness.announce = [&](const is_change& change) {
        inode = change.inode;
        return log ? log->announce(change) : 0;
    };
    return iscreate(std::string(call.path), call.length, keys, how, &witness);
}

// A colleague may have put other files there since the private ones were made.
static int open_made(const io_call& call, std::uint64_t inode) {
    const int handle = cisam_open(call);
    // Only private files are compared. The inode was noted while they were made, so another one
    // under the same name is refused.
    if (handle < 0 || !(call.mode & mode_private) || isidentity(handle)[1] == inode) return handle;
    cisam_close_for_good(handle);
    return io_fail(EACCES);
}

int cisam_build(const io_call& call) {
    if (call.keys.empty() || !keys_are_sound(call.keys)) return io_fail(ISERR_KEY);
    if (call.length < 1 || call.length > io_max_record) return io_fail(ISERR_ARGUMENT);
    const std::string path(call.path);
    const auto keys = kit_keys(call.keys);
    const is_creation how{.replaces = !(call.mode & mode_keep),
                          .is_private = (call.mode & mode_private) != 0};
    std::uint64_t inode = 0;
    const auto create = [&](is_witness* log) { return create_noted(call, keys, how, log, inode); };
    // The mode is read before anything is created, while the files to be replaced are still there.
    const mode_t mode = how.is_private ? 0600 : mode_of_replaced(path + ".dat");
    if (tr_build(unused_handle(), call.length, keys, path, mode, create) != 0) return -1;
    close_left(isgone);
    const int handle = open_made(call, inode);
    // Lets cisam_spare_one choose this handle once the program has closed it within the
    // transaction.
    if (handle >= 0) cisam_nodes[handle].made = tr_is_open();
    return handle;
}

int cisam_erase(const io_call& call) {
    const std::string path(call.path);
    const int result = tr_erase(path, [&](is_witness* witness) {
        if (iserase(path, witness) == 0) return 0;
        // Only a lack of descriptors leads to the second attempt; any other error goes back as it
        // is.
        const bool no_descriptors = iserrno == ISERR_TOO_MANY_FILES || iserrno == EMFILE;
        return no_descriptors ? iserase(path, witness, true) : -1;
    });
    if (result == 0) close_left(isgone);
    return result;
}

int cisam_exists(const io_call& call) {
    // The index alone decides; a data file without it doesn't count.
    return access((std::string(call.path) + ".idx").c_str(), F_OK) == 0 ? 0 : io_fail(errno);
}
