// Opening and making control files. They hold records, and all who may change the file that one guards must
// be able to open it: so it has that file's rights, whoever made it. See control.h.
#include <endian.h>
#include <fcntl.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "dbaccess/isam/control.h"
#include "lib/access_grants.h"
#include "lib/descriptor.h"
#include "lib/file_contents.h"
#include "lib/held_file.h"
#include "lib/open_to_others.h"
#include "lib/rightful_names.h"

constexpr char access_list[] = "system.posix_acl_access";

static posix_acl_xattr_entry list_entry(int tag, mode_t rights, std::uint32_t id = ACL_UNDEFINED_ID) {
    return {htole16(static_cast<std::uint16_t>(tag)), htole16(rights & (ACL_READ | ACL_WRITE)), htole32(id)};
}

using list_entries = std::vector<posix_acl_xattr_entry>;

static std::string list_text(const list_entries& entries) {
    const posix_acl_xattr_header head{htole32(POSIX_ACL_XATTR_VERSION)};
    std::string text(reinterpret_cast<const char*>(&head), sizeof head);
    return text.append(reinterpret_cast<const char*>(entries.data()), entries.size() * sizeof entries[0]);
}

static list_entries entries_of(const std::string& list) {
    list_entries entries(
        (std::max(list.size(), sizeof(posix_acl_xattr_header)) - sizeof(posix_acl_xattr_header)) /
        sizeof(posix_acl_xattr_entry));
    if (!entries.empty())
        std::memcpy(entries.data(), &list[sizeof(posix_acl_xattr_header)],
                    entries.size() * sizeof entries[0]);
    return entries;
}

// Only root can give a file away. Others name the owner and the group of the guarded file in an access list,
// with all whom its own list names.
static std::string list_for(const file_rights& guarded, bool same_group) {
    const mode_t owner = guarded.st_mode >> 6, group = guarded.mode_of_group() >> 3, others = guarded.st_mode;
    const mode_t all = ACL_READ | ACL_WRITE, widest = guarded.list.empty() ? all : guarded.st_mode >> 3;
    const list_entries named = entries_of(guarded.list);
    list_entries list{list_entry(ACL_USER_OBJ, all), list_entry(ACL_USER, owner, guarded.st_uid)};
    const auto add_named = [&](int tag) {
        for (const posix_acl_xattr_entry& entry : named)
            if (le16toh(entry.e_tag) == tag)
                list.push_back(list_entry(tag, le16toh(entry.e_perm) & widest, le32toh(entry.e_id)));
    };
    add_named(ACL_USER);
    list.push_back(list_entry(ACL_GROUP_OBJ, same_group ? group : others));
    list.push_back(list_entry(ACL_GROUP, group, guarded.st_gid));
    add_named(ACL_GROUP);
    list.push_back(list_entry(ACL_MASK, all));
    list.push_back(list_entry(ACL_OTHER, others));
    return list_text(list);
}

// Whether the owner of one file may use the other; `right` as others have it. Only a member can give a file
// to a group.
static bool owner_may_use(const struct stat& own, int other, mode_t right) {
    file_rights used;
    if (fstat(other, &used) != 0) return false;
    if (own.st_uid == 0 || own.st_uid == used.st_uid || (used.st_mode & right)) return true;
    if (!(used.st_mode & right << 3) || !read_rights(other, used)) return false;
    return used.list.empty() ? own.st_gid == used.st_gid
                             : are_allowed(grants_of(used, right), {grantee::user, own.st_uid, true});
}

// Whether nobody but perhaps its owner has a right to the one file that he lacks for the other.
static bool is_no_wider(int file, int other, mode_t right) {
    file_rights a, b;
    if (!read_rights(file, a) || !read_rights(other, b)) return false;
    if (b.st_mode & right) return true;
    access_grants people = grants_of(a, right);
    if (people.empty()) return false;
    people.erase(people.begin());
    const access_grants of_other = grants_of(b, right);
    return std::ranges::all_of(
        people, [&](const access_grant& one) { return !one.allowed || are_allowed(of_other, one); });
}

// Whether the one is closed to others who have a right to the other one.
static bool is_half_closed(int first, int second) {
    file_rights a, b;
    return !read_rights(first, a) || !read_rights(second, b) ||
           may_let_others(a, S_IROTH) != may_let_others(b, S_IROTH) ||
           may_let_others(a, S_IWOTH) != may_let_others(b, S_IWOTH) ||
           (a.st_gid != b.st_gid &&
            !(is_no_wider(first, second, S_IROTH) && is_no_wider(second, first, S_IROTH)));
}

bool parts_may_meet(mapped_file& index, mapped_file& data) {
    const int first = storage_descriptor(index), second = storage_descriptor(data);
    struct stat a, b;
    if (fstat(first, &a) != 0 || fstat(second, &b) != 0) return false;
    if (has_rights_of(a, b)) return true;
    return owner_may_use(a, second, S_IROTH) && owner_may_use(b, first, S_IROTH) &&
           (!is_half_closed(first, second) ||
            (is_in_users_place(index.path) && is_in_users_place(data.path)));
}

bool index_has_no_other_readers(mapped_file& index, mapped_file& data) {
    return is_no_wider(storage_descriptor(index), storage_descriptor(data), S_IROTH);
}

namespace {

enum class audience { users, writers };  // of the guarded file

}  // namespace

// Whoever may write gets both rights where only writers count; nobody runs a control file.
static mode_t rights_for(audience who, mode_t rights) {
    constexpr mode_t reading = 0444, writing = 0222;
    return who == audience::users ? rights & (reading | writing)
                                  : (rights & writing) | (rights & writing) << 1;
}

static bool read_model(mapped_file& guarded, audience who, file_rights& model) {
    if (!read_rights(storage_descriptor(guarded), model)) return false;
    model.st_mode = rights_for(who, model.st_mode);
    if (model.list.empty()) return true;
    list_entries entries = entries_of(model.list);
    for (posix_acl_xattr_entry& entry : entries)
        entry.e_perm = htole16(static_cast<std::uint16_t>(rights_for(who, le16toh(entry.e_perm))));
    model.list = list_text(entries);
    return true;
}

static bool has_rights(int descriptor, mapped_file& guarded, audience who = audience::users) {
    file_rights model;
    struct stat own;
    if (!read_model(guarded, who, model) || fstat(descriptor, &own) != 0) return false;
    const bool same_group = model.st_gid == own.st_gid, is_same = same_group && model.st_uid == own.st_uid;
    if (is_same && (own.st_mode & 0777) != (model.st_mode & 0666)) return false;
    if (is_same && model.list.empty()) return true;
    const std::string wanted = is_same ? model.list : list_for(model, same_group);
    std::string found(wanted.size(), '\0');
    return fgetxattr(descriptor, access_list, found.data(), found.size()) == std::ssize(found) &&
           found == wanted;
}

static void give_rights(int descriptor, mapped_file& guarded, audience who = audience::users) {
    file_rights model;
    struct stat own;
    if (!read_model(guarded, who, model) || fstat(descriptor, &own) != 0) return;
    if (own.st_nlink > 1) return;  // a link that someone laid to a file of another
    bool same_owner = model.st_uid == own.st_uid || fchown(descriptor, model.st_uid, model.st_gid) == 0;
    bool same_group =
        model.st_gid == own.st_gid || fchown(descriptor, static_cast<uid_t>(-1), model.st_gid) == 0;
    const bool is_same = same_owner && same_group;
    const std::string list = is_same ? model.list : list_for(model, same_group);
    if (!list.empty() && fsetxattr(descriptor, access_list, list.data(), list.size(), 0) == 0) return;
    if (list.empty()) fremovexattr(descriptor, access_list);  // the folder may give one to each new file
    mode_t mode = model.mode_of_group() & 0666;
    if (!same_group) mode = (mode & 0606) | (mode & 06) << 3;
    if (mode != (own.st_mode & 0777)) fchmod(descriptor, mode);
}

void control_share_rights(shared_control& control, mapped_file& guarded, bool keeps_content) {
    if (has_rights(control.file.descriptor, guarded)) return;
    constexpr std::size_t state_at = offsetof(control_block, state),
                          behind = state_at + sizeof(std::uint64_t);
    if (!keeps_content && control.file.size > behind) {
        const std::vector<std::uint8_t> zeros(control.file.size - behind);
        if (storage_write(control.file, 0, std::span(zeros).first(state_at)) != 0 ||
            storage_write(control.file, behind, zeros) != 0)
            return;
    }
    give_rights(control.file.descriptor, guarded);
}

// Closing such a control file would take nothing from those who have it open: they would go on reading there
// what is changed in the guarded file, and could write what is to be changed. While others change that file
// by it they need it: a new one would shut everybody else out until they are gone.
static bool others_may_have_it_open(shared_control& control, mapped_file& guarded) {
    const int own = control.file.descriptor, other = storage_descriptor(guarded);
    return !has_rights(own, guarded) && !is_used_with(control, guarded) &&
           !(is_no_wider(own, other, S_IROTH) && is_no_wider(own, other, S_IWOTH));
}

// What `control_open` has made last: it may lack rights that the file system can't give.
static std::pair<dev_t, ino_t> newly_made;

int control_refuse_stranger(shared_control& control, mapped_file& guarded, bool& refused) {
    char mark[sizeof control_mark] = {};
    struct stat own;
    if (pread(control.file.descriptor, mark, sizeof mark, 0) < 0 || fstat(control.file.descriptor, &own) != 0)
        return errno;
    const bool is_blank = std::ranges::all_of(mark, [](char byte) { return byte == 0; });
    // Any new file is blank, also a private one that somebody is about to write.
    const bool is_new = file_identity(control.file.descriptor) == newly_made;
    refused = is_blank ? !is_new && !has_rights(control.file.descriptor, guarded)
                       : std::memcmp(mark, control_mark, sizeof mark) != 0;
    // Its length costs a colleague nothing, but whoever adopts it memory and disk.
    constexpr off_t longest = 1 << 26;
    refused = refused || (own.st_size > longest && !is_used_with(control, guarded)) ||
              !owner_may_use(own, storage_descriptor(guarded), S_IWOTH) ||
              others_may_have_it_open(control, guarded);
    return refused && unlink_rightly_named(control.file.path) != 0 && errno != ENOENT ? errno : 0;
}

// The file gets its name when it has its rights, where the file system can do that: a maker who dies in
// between would shut all others out.
static int make_control(const std::string& name, mapped_file& guarded, file_descriptor& made,
                        audience who = audience::users) {
    const rightful_place place(name);
    if (!place.folder) return errno;
    const int folder = place.folder.get();
    made = file_descriptor(openat(folder, ".", O_TMPFILE | O_RDWR | O_CLOEXEC, 0600));
    if (made) {
        give_rights(made.get(), guarded, who);
        const std::string nameless = system_name(made.get());
        if (linkat(AT_FDCWD, nameless.c_str(), folder, place.name.c_str(), AT_SYMLINK_FOLLOW) == 0) return 0;
    }
    made = file_descriptor(openat(folder, place.name.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (!made) return errno == EEXIST ? 0 : errno;
    give_rights(made.get(), guarded, who);
    return 0;
}

// A control file that shuts out a user of the guarded file, whose rights have changed perhaps, makes way
// when nobody is using it and no change is seen to wait in it.
static bool clear_away(shared_control& control, const std::string& name, mapped_file& guarded) {
    mapped_file old;
    std::uint64_t state = 0;
    bool waits = storage_open(old, name, O_RDONLY | O_NOFOLLOW) == 0 &&
                 pread(old.descriptor, &state, sizeof state, offsetof(control_block, state)) > 0 &&
                 (state & 3) != 0;
    storage_close(old);
    control.file.path = name;
    if (waits || !guarded.writable || !is_first_at(control, guarded)) return false;
    bool gone =
        faccessat(AT_FDCWD, name.c_str(), R_OK | W_OK, AT_EACCESS) == 0 || unlink_rightly_named(name) == 0;
    lock_index(guarded, byte_mode::free);
    return gone;
}

int control_open(shared_control& control, const std::string& name, mapped_file& guarded) {
    int error = 0;
    file_descriptor made;
    newly_made = {};
    for (int turn = 0; turn < 100; turn++) {  // others make and remove it too
        error = storage_open(control.file, name, O_RDWR | O_NOFOLLOW);
        if (error == EACCES && clear_away(control, name, guarded)) continue;
        if (error == 0 && made) newly_made = file_identity(made.get());
        if (error != ENOENT) return error;
        if (int refused = make_control(name, guarded, made)) return refused;
    }
    return error;
}

// Only the system's list of locks tells whether somebody is known by a gate that can't be opened.
bool clear_wrong_gate(const std::string& name) {
    struct stat status;
    if (lstat(name.c_str(), &status) != 0) return errno == ENOENT;
    const std::optional<std::string> locks = file_contents("/proc/locks");
    if (!locks || locks->find(':' + std::to_string(status.st_ino) + ' ') != locks->npos) return false;
    return unlink_rightly_named(name) == 0 || errno == ENOENT;
}

int control_open_gate(shared_control& control, mapped_file& guarded) {
    const std::string name = control.file.path + gate_ending;
    int error = 0;
    file_descriptor made;
    bool is_new = false;
    for (int turn = 0; turn < 100; turn++) {  // others make and remove it too
        error = storage_open(control.gate, name, O_RDWR | O_NOFOLLOW);
        // One with other rights may be of somebody who can only read the files by now.
        const bool is_right = error == 0 && (is_new || is_kept_alone(control.gate) ||
                                             has_rights(control.gate.descriptor, guarded, audience::writers));
        if (is_right) return 0;
        storage_close(control.gate);
        if (error == 0 && unlink_rightly_named(name) != 0 && errno != ENOENT) return errno;
        if (error != 0 && error != ENOENT && !clear_wrong_gate(name)) return error;
        if (int refused = make_control(name, guarded, made, audience::writers)) return refused;
        is_new = true;
    }
    return error != 0 ? error : EACCES;
}
