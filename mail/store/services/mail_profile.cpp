#include "mail/store/services/mail_profile.h"

#include "lib/site/profile.h"
#include "mail/store/delivery/daemon_client.h"
#include "mail/store/session.h"

std::string read_profile(bool verbose, const std::string& section, const std::string& key,
                         const std::string& fallback) {
    if (is_user_home) return get_profile_string(section, key, fallback);
    if (section.empty()) return fallback;
    const int length = daemon_session.ask(request_read_profile, section, key);
    const std::optional<std::string> value = length >= 0 ? daemon_session.read_bytes(length) : std::nullopt;
    if (!value && verbose) mail_message("Cannot read profile over network ");
    return value ? value->substr(0, value->find('\0')) : fallback;
}

void write_profile(bool verbose, const std::string& section, const std::string& key,
                   const std::string& value) {
    if (is_user_home)
        write_profile_string(section, key, value);
    else if (!section.empty() && !daemon_session.send(request_write_profile, section, key, value) && verbose)
        mail_box_message("Cannot write profile over network ");
}

void flush_mail_profile() {
    if (is_user_home && !write_profile_cache()) mail_message("Cannot write profile");
}
