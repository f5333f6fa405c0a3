#include "lib/site/password_file.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <functional>
#include <optional>
#include <string_view>

#include "lib/file_contents.h"
#include "lib/file_rights.h"
#include "lib/new_file.h"
#include "lib/site/paths.h"

std::string password_file() {
    if (talvendir.empty()) get_talven();
    return talvenlib + "zordbc.passwords";
}

static std::string_view take_line(std::string_view& text) {
    const std::string_view line = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    return line;
}

static std::string_view first_field(std::string_view line) {
    return line.substr(0, line.find(':'));
}

bool find_password(const std::string& user, std::string& stored) {
    stored.clear();
    const std::optional<std::string> all = secret_contents(password_file(), geteuid());
    if (!all) return errno == ENOENT;
    for (std::string_view rest = *all; !rest.empty() && stored.empty();)
        if (const std::string_view line = take_line(rest); first_field(line) == user)
            stored = line.substr(std::min(user.size() + 1, line.size()));
    return true;
}

// Hands over the whole file, or nothing when there is none yet.
static bool change_passwords(const std::function<std::string(const std::optional<std::string>&)>& change) {
    const std::string path = password_file();
    int reason = 0;
    {
        const narrower_mask mask(0600);
        new_file file(path);  // from here on nobody else changes a password
        reason = errno;
        if (file) {
            const std::optional<std::string> old = secret_contents(path, geteuid());
            if ((old || errno == ENOENT) && write_all(file.descriptor(), change(old)) && file.put_in_place())
                return true;
            reason = errno;
        }
    }
    errno = reason;
    return false;
}

bool put_password(const std::string& user, const std::string& stored) {
    return change_passwords([&](const std::optional<std::string>& old) {
        std::string changed;
        for (std::string_view rest = old ? *old : std::string_view(); !rest.empty();)
            if (const std::string_view line = take_line(rest); first_field(line) != user)
                changed.append(line) += '\n';
        return changed + user + ':' + stored + '\n';
    });
}

// --- those of older versions

// Field 11 of a line, which may lack it.
static std::string_view old_password(std::string_view line) {
    constexpr int fields_before = 10;
    for (int field = 0; field < fields_before; ++field)
        line.remove_prefix(std::min(first_field(line).size() + 1, line.size()));
    return line.substr(0, line.find(':'));
}

old_passwords move_old_passwords() {
    const std::string passwords = password_file(), registration = talvenlib + "zoruser";
    const std::optional<std::string> users = file_contents(registration);
    if (!users) return old_passwords::failed;
    std::string found, cleared;
    for (std::string_view rest = *users; !rest.empty();) {
        const char* const start = rest.data();
        const std::string_view line = take_line(rest), stored = old_password(line);
        if (!stored.empty()) found.append(first_field(line)).append(":").append(stored) += '\n';
        cleared.append(start, stored.data()).append(stored.data() + stored.size(), rest.data());
    }
    const bool is_first = access(passwords.c_str(), F_OK) != 0;
    if (is_first &&
        !change_passwords([&](const std::optional<std::string>& made) { return made ? *made : found; }))
        return old_passwords::failed;
    if (found.empty()) return old_passwords::none;
    return replace_file(registration, cleared) ? old_passwords::moved : old_passwords::failed;
}
