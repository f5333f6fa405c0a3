// The machine's users, as the system knows them.
#pragma once

#include <sys/types.h>

#include <optional>
#include <string>
#include <vector>

struct account {
    std::string name, home;
    uid_t user;
    gid_t group;
};

std::optional<account> find_account(const std::string& name);
std::optional<account> find_account(uid_t user);
std::vector<gid_t> groups_of(const account& user);  // his own comes first
