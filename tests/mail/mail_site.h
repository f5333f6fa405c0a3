// An installation with the registered users ann, bob and carl, for tests of the mail programs.
//
//     mail_site site;
//     site.deliver("ann", "bob", "Lunch", "At one?\n");
//     mail_desk ann(site, "ann");
//
// Each program runs in a mount namespace of its own, in which its user is the first in /etc/passwd and
// neither the machine's mailboxes nor its transfer program are to be seen. All of them share one user id.
#pragma once

#include <string>
#include <vector>

#include "tests/support/file_text.h"
#include "tests/support/screen_program.h"

// The keys that have another meaning in the mail program.
namespace keys {
inline const std::string f1 = "\33OP", f2 = "\33OQ", f4 = "\33OS", f12 = "\33[24~";
inline const std::string insert = "\33[2~", del = "\33[3~", backspace = "\b";
}  // namespace keys

class mail_site : public screen_program {
  public:
    mail_site();

    std::string run_as(const std::string& user, const std::string& command) const;  // like `run`

    // Appends an unread message to the mailbox. All are dated 1 March 2021, a minute apart.
    void deliver(const std::string& to, const std::string& from, const std::string& subject,
                 const std::string& body);

    std::filesystem::path mailbox(const std::string& user) const;
    std::filesystem::path notes(const std::string& user) const;  // the directory of his folders, made here
    std::filesystem::path folder(const std::string& user, const std::string& name) const;
    std::filesystem::path home(const std::string& user) const;

  private:
    int delivered = 0;
};

// A program of the installation on a terminal of the user's, in the data directory.
struct user_terminal : terminal {
    user_terminal(const mail_site& site, const std::string& user, const std::vector<std::string>& command,
                  terminal_options options = {});

    void press(const std::string& keys, const std::string& then_shown) { ::press(*this, keys, then_shown); }
    void answer(const std::string& shown, const std::string& keys) { ::answer(*this, shown, keys); }
    void close(const std::string& keys, const std::string& then_gone) {
        type(keys);
        wait_until_gone(then_gone);
    }
};

// His desk, once its menu stands.
struct mail_desk : user_terminal {
    mail_desk(const mail_site& site, const std::string& user, terminal_options options = {});
};

void store(const std::filesystem::path& file, const std::string& content);
