// One end of a call between two sessions, over the queue of lib/site/conversation_queue.h.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "lib/site/conversation_queue.h"
#include "lib/site/session_table.h"

// The live sessions at other terminals than this one's, in the table's order.
std::vector<utab_entry> other_terminal_sessions();

class call {
  public:
    // Makes the session's queue, puts the request there and signals it. Null when the session takes no
    // notices or somebody else is calling it.
    static std::unique_ptr<call> ring(const utab_entry& session, std::string_view request);
    // Who is calling the session; empty for nobody. One caller at a time has its line.
    static std::string caller_of(const utab_entry& session);
    // Accepts the call that waits for this program's parent; null when there is none.
    static std::unique_ptr<call> answer();

    call(int queue_id, bool calling, pid_t process, std::string name);  // for these two
    ~call();                                                            // hangs up
    call(const call&) = delete;
    call& operator=(const call&) = delete;

    // The caller's. None of these calls waits.
    bool request_was_read() const;
    std::optional<bool> accepted();  // nothing while there is no answer

    const std::string& partner() const { return partner_name; }
    bool say(std::string_view line) const;
    std::optional<std::string> next_line() const;
    bool has_ended();  // lines that were said before may still be there

  private:
    void await_end_read() const;

    int queue;
    bool is_caller;
    pid_t partner_process;
    std::string partner_name;
    bool talking = false;
};
