// A firm's machine: a real installation that root has made, and the ordinary users ann, bob and carl of the
// group "books". Its network, list of users, mailboxes and /tmp are its own, which takes the super-user.
//
//     programs/  sources, compiled programs and the dictionary
//     data/      the files, with the spool in reports/
//     log/       the transaction log
#pragma once

#include <set>
#include <string>

#include "lib/descriptor.h"
#include "tests/support/expect_holds.h"
#include "tests/support/screen_program.h"

class firm : public screen_program {
  public:
    static bool can_have_own_machine();  // first; from then on this process is on it
    firm();
    ~firm();  // kills what still runs

    // A shell line as it follows the user's login, in the data directory. Like `run` otherwise.
    std::string as(const std::string& user, const std::string& line) const;
    terminal at_terminal(const std::string& user, const std::string& line) const;
    // What a page of the handbook prints, from the line that begins so to the end of the example.
    std::string handbook_commands(const std::string& page, const std::string& first) const;
    void wait_until_true(const std::string& line) const;  // of root's shell line

    std::string processes_left() const;  // after they had time to end
    std::set<std::string> programs_never_started();

  private:
    std::vector<std::string> login(const std::string& user, const std::string& line) const;

    file_descriptor starts;  // tells of each file of bin that is opened
};

// The far end of a program's connection.
class listener {
  public:
    explicit listener(int port);
    file_descriptor accept() const;

  private:
    file_descriptor socket;
};
file_descriptor connect_to(int port);  // none when nobody listens there
std::string ask(const file_descriptor& connection, const std::string& request);  // a line for a line
std::string next_line(const file_descriptor& connection);

// What the month has no need of: every further program does its job once.
void do_odd_jobs(const firm& site);
