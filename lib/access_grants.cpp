/*
 * Turns a file's mode, or its POSIX access list if it has one, into grants for a single right, and
 * judges from them whether a user, a group or everybody has it. The order matters: the owner's
 * grant comes first and that for everybody last, and user_is_allowed relies on the last place.
 * Questions of membership go to the system's accounts, with a set answer for when these can't
 * tell.
 */
#include "lib/access_grants.h"

#include <endian.h>
#include <grp.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <pwd.h>
#include <sys/stat.h>

#include <algorithm>
#include <cstring>

#include "lib/site/account.h"

static access_grants listed_grants(const file_rights& file, mode_t right) {
    constexpr std::size_t head = sizeof(posix_acl_xattr_header), each = sizeof(posix_acl_xattr_entry);
    if (file.list.size() < head + each) return {};
    std::vector<posix_acl_xattr_entry> entries((file.list.size() - head) / each);
    std::memcpy(entries.data(), &file.list[head], entries.size() * each);
    // A list without a mask entry limits nothing. The mask is looked up beforehand because it
    // stands after the entries that it limits.
    unsigned mask = S_IRWXO;
    for (const auto& entry : entries)
        if (le16toh(entry.e_tag) == ACL_MASK) mask = le16toh(entry.e_perm);
    access_grants grants{{grantee::user, file.st_uid, true}};
    for (const auto& entry : entries) {
        const unsigned tag = le16toh(entry.e_tag), rights = le16toh(entry.e_perm);
        // An entry of rw under a mask of r has 6 & 2 set but 4 & 2 clear, so writing is refused.
        // The entry for all others isn't subject to the mask.
        const bool allowed = (rights & right) != 0, unmasked = allowed && (mask & right);
        if (tag == ACL_USER) grants.push_back({grantee::user, le32toh(entry.e_id), unmasked});
        if (tag == ACL_GROUP_OBJ) grants.push_back({grantee::group, file.st_gid, unmasked});
        if (tag == ACL_GROUP) grants.push_back({grantee::group, le32toh(entry.e_id), unmasked});
        if (tag == ACL_OTHER) grants.push_back({grantee::everybody, 0, allowed});
    }
    return grants;
}

access_grants grants_of(const file_rights& file, mode_t right) {
    if (!file.list.empty()) return listed_grants(file, right);
    // Shifting by 3 brings the group's bits to where the others have theirs: with mode 0640 and
    // S_IROTH, 064 & 4 is set for the group, and 0640 & 4 is 0 for the others.
    return {{grantee::user, file.st_uid, true},
            {grantee::group, file.st_gid, (file.st_mode >> 3 & right) != 0},
            {grantee::everybody, 0, (file.st_mode & right) != 0}};
}

bool belongs_to(uid_t user, gid_t group, bool if_unknown) {
    const std::optional<account> known = find_account(user);
    return known ? std::ranges::count(groups_of(*known), group) > 0 : if_unknown;
}

// The list of a group doesn't have those whose first one it is. Where the accounts can't be listed, as in
// some directories, this user's is missing, too.
static bool is_first_group_of_others(gid_t number, uid_t user) {
    bool has_others = false, is_listed = false;
    setpwent();
    while (const passwd* const one = getpwent()) {
        is_listed |= one->pw_uid == user;
        has_others |= one->pw_uid != user && one->pw_gid == number;
    }
    endpwent();
    // If the user himself didn't turn up, the enumeration can't show that nobody else has the
    // group.
    return has_others || !is_listed;
}

std::optional<uid_t> only_member(gid_t number) {
    const group* const found = getgrgid(number);
    if (!found) return std::nullopt;
    const std::string name = found->gr_name;
    for (char** member = found->gr_mem; *member; ++member)
        if (*member != name) return std::nullopt;
    const std::optional<account> same_name = find_account(name);
    if (!same_name || is_first_group_of_others(number, same_name->user)) return std::nullopt;
    return same_name->user;
}

bool may_act_as_anybody(uid_t user) {
    // Looked up once per process. If that fails, 0 leaves the super-user as the only one.
    static const uid_t installer = [] {
        struct stat program;
        return stat("/proc/self/exe", &program) == 0 ? program.st_uid : 0;
    }();
    return user == 0 || user == installer;
}

bool is_colleague(uid_t user) {
    return user != geteuid() && !may_act_as_anybody(user);
}

static bool user_is_allowed(const access_grants& grants, uid_t user) {
    if (may_act_as_anybody(user)) return true;
    const auto named = std::ranges::find_if(
        grants, [&](const access_grant& one) { return one.kind == grantee::user && one.id == user; });
    if (named != grants.end()) return named->allowed;
    // One group that allows is enough. Belonging only to refused ones shuts the user out even if
    // all others may, as with mode 0604.
    bool is_in_group = false;
    for (const access_grant& one : grants)
        if (one.kind == grantee::group && belongs_to(user, one.id, false)) {
            if (one.allowed) return true;
            is_in_group = true;
        }
    return !is_in_group && !grants.empty() && grants.back().allowed;
}

// Whoever is named and refused might be one of them.
bool are_allowed(const access_grants& grants, const access_grant& people) {
    if (people.kind == grantee::user) return user_is_allowed(grants, people.id);
    // An empty list means that nothing could be told, so the answer is no.
    bool all = !grants.empty(), all_users = all, own_group = false;
    for (const access_grant& one : grants) {
        all &= one.allowed;
        all_users &= one.allowed || one.kind != grantee::user;
        own_group |= one.allowed && one.kind == grantee::group && one.id == people.id;
    }
    // For a group, refusals of other groups don't count, since its own grant is enough for the
    // members; a refused user does count.
    return all || (all_users && own_group && people.kind == grantee::group);
}

// are_allowed needs the refusals that are dropped here, so it has to be asked with the full list.
access_grants only_allowed(access_grants grants) {
    std::erase_if(grants, [](const access_grant& one) { return !one.allowed; });
    return grants;
}
