// What a file's mode and its access list say about one right, and whom they mean.
#pragma once

#include <sys/types.h>

#include <optional>
#include <string>
#include <vector>

#include "lib/file_rights.h"

enum class grantee { user, group, everybody };

// What one line of an access list says.
struct access_grant {
    grantee kind;
    id_t id;
    bool allowed;
};
using access_grants = std::vector<access_grant>;

// `right` as all others have it in the mode, such as S_IROTH. The owner comes first, as he can change the
// rights, and all others last. None when it can't be told.
access_grants grants_of(const file_rights& file, mode_t right);
access_grants only_allowed(access_grants grants);

// The super-user, and whoever owns this program: he could have changed it, too.
bool may_act_as_anybody(uid_t user);
bool is_colleague(uid_t user);  // neither this user, nor who may act as him

// Whether the user, all of the group, or everybody may do it. Groups are compared by their ids, not by who
// belongs to them.
bool are_allowed(const access_grants& grants, const access_grant& people);

bool belongs_to(uid_t user, gid_t group, bool if_unknown);
std::optional<uid_t> only_member(gid_t number);  // of a group that a user has for himself
