#include "lib/site/mailbox_path.h"

#include <pwd.h>
#include <unistd.h>

#include <utility>

#include "lib/site/paths.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"

std::string find_mail_dir(std::string_view user) {
    if (const std::string own = environment_text("MAIL"); !own.empty()) {
        const std::string name = own.substr(directory_of(own).size());
        if (name == user_name || getpwnam(name.c_str())) return directory_of(own).append(user);
        if (user == user_name) return own;
    }
    for (const char* directory : {"/usr/mail/", "/usr/spool/mail/"})
        if (access(directory, F_OK) == 0) return std::string(directory).append(user);
    return std::string("/var/spool/mail/").append(user);
}

std::string private_inbox_path() {
    if (talvendir.empty()) get_talven();
    return talvendir + "diary/" + user_name + "/mailbox";
}

std::string own_inbox_path() {
    std::string path = environment_text("MAIL");
    if (path.empty()) path = find_mail_dir(user_name);
    return access(path.c_str(), F_OK) == 0 || access((directory_of(path) + '.').c_str(), W_OK | X_OK) == 0
               ? path
               : private_inbox_path();
}

std::vector<std::string> inbox_paths() {
    std::vector<std::string> paths = {own_inbox_path()};
    if (std::string other = private_inbox_path(); other != paths[0]) paths.push_back(std::move(other));
    return paths;
}
