// The desk of a user whose mail is with the daemon of another machine. The daemon here notes each request.
#include <gtest/gtest.h>
#include <netinet/in.h>

#include <thread>

#include "tests/mail/mail_site.h"
#include "tests/support/own_network.h"

using namespace keys;
using testing::IsSubstring;

namespace {

// Serves one connection on a thread of its own. serve() reads a request number, then the helpers
// read the arguments and answer, and number() and text() note in the log whatever they read. The
// log has no lock: requests() joins the thread before it returns it, so a test must end its
// session first or it will wait.
class test_daemon {
  public:
    explicit test_daemon(int request_to_break_at = -1) : breaks_at(request_to_break_at) {
        const sockaddr_in address{AF_INET, htons(6969), {INADDR_ANY}, {}};
        // Bound and listening before the thread starts, so a program may connect as soon as the
        // constructor is done.
        EXPECT_EQ(bind(listener, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
        listen(listener, 1);
        server = std::thread([this] { serve(); });
    }
    ~test_daemon() {
        // Wakes a thread still waiting in accept() when no program ever connected; without it the
        // join would hang.
        shutdown(listener, SHUT_RDWR);
        requests();
        close(listener);
    }
    std::string requests() {  // once the session has ended: a line for each, with its arguments
        // Both a test and the destructor call this, and a thread can be joined just once.
        if (server.joinable()) server.join();
        return log;
    }

  private:
    int read_short() {
        unsigned char bytes[2];
        // High byte first, giving 0 to 65535. A connection that ends yields -1, which no valid
        // value can equal.
        return recv(line, bytes, 2, MSG_WAITALL) == 2 ? bytes[0] << 8 | bytes[1] : -1;
    }
    std::string text() {
        // A broken connection counts as empty text, so loops that read up to an empty one still
        // end.
        std::string bytes(std::max(read_short(), 0), '\0');
        if (!bytes.empty()) recv(line, bytes.data(), bytes.size(), MSG_WAITALL);
        // Text with its own line break gets no blank after it, so messages stand in the log as
        // they were sent.
        log += bytes.empty() || bytes.ends_with('\n') ? bytes : bytes + ' ';
        return bytes;
    }
    int number() {
        const int value = read_short();
        log += std::to_string(value) + ' ';
        return value;
    }
    void answer(int value) {
        const char bytes[] = {static_cast<char>(value >> 8), static_cast<char>(value)};
        // With the flag, a program that has already gone causes an error here and not a SIGPIPE
        // that would kill the test.
        send(line, bytes, 2, MSG_NOSIGNAL);
    }
    void answer(const std::string& bytes) {
        answer(static_cast<int>(bytes.size()));
        send(line, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    }
    void take_message() {
        answer(0);
        while (!text().empty()) {
        }
        answer(1);
    }
    void give_message(const std::string& subject) {
        for (const std::string& one : {"Subject: " + subject + '\n', std::string("Status: N\n"),
                                       std::string("\n"), "About " + subject + ".\n"})
            answer(one);
    }
    void give_inbox() {
        answer(0);
        for (const std::string& subject : inbox) {
            answer("From bob Mon Mar  1 09:00:00 2021\n");
            answer("");  // ends a message that is sent alone, but no inbox
            give_message(subject);
        }
        // Goes out as the bytes 255 255, which cannot be mistaken for the length of a further
        // line.
        answer(-1);
    }
    void serve() {
        line = accept(listener, nullptr, nullptr);
        // Ends on 0, on a lost connection, or on the request to break at, which is noted but not
        // answered. The line break is added after a request is handled, so a session that closes
        // properly leaves "\n0 " at the end of the log.
        for (int request; (request = number()) > 0 && request != breaks_at; log += '\n') {
            // A number without a case, such as the 6001 that opens a session, is noted and gets no
            // answer.
            switch (request) {
                case 1: text(); break;
                case 12: give_inbox(); break;
                case 14: text(), text(), take_message(); break;
                case 16:
                    // Now the messages emptied by request 52 really go, and the later ones move
                    // up.
                    std::erase(inbox, "");
                    answer(0), answer(0);
                    break;
                case 18: answer(!inbox.empty()); break;
                case 24:
                case 56: answer(1); break;
                case 26: text(), answer(1); break;
                case 30: text(), answer(text() == "Read Mail" ? "Read_Mail" : ""); break;
                case 32: text(), text(), text(); break;
                case 34: answer("Ngeneral"), answer("NRead_Mail"), answer(0); break;
                case 38: text(), take_message(); break;
                case 44: text(), answer(1); break;
                case 46: give_message(inbox.at(number())), answer(0); break;
                case 50: number(); break;
                // Emptied, not erased: the program goes on using the old numbers, so after 52 0
                // the second message is still 1.
                case 52: inbox.at(number()) = ""; break;
            }
        }
        close(line);
    }

    const int breaks_at;
    // Closed on exec, so that the programs the tests start do not inherit the socket.
    const int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    int line = -1;
    std::vector<std::string> inbox = {"Lunch", "Stock", "Audit"};
    std::string log;
    std::thread server;
};

struct desk_daemon : testing::Test {
    mail_site site;
    own_network network;

    void SetUp() override {
        ASSERT_TRUE(network.ready);
        // The last field names another machine, which sends the desk to the daemon for the mail of
        // these users.
        store(site.installation / "lib/zoruser",
              "ann:9:::Ann Archer:::elsewhere\nbob:9:::Bob Baker:::elsewhere\n");
    }
    static void log_on(user_terminal& user) {
        user.wait_for("WARNING: Network mail access is now restricted");
        user.press(enter, "Appointments");
    }
};

}  // namespace

TEST_F(desk_daemon, a_session_reads_files_deletes_and_sends) {
    // Lies in the local mailbox, which the daemon knows nothing of; it must show up further down
    // the list once the daemon's three messages are gone.
    site.deliver("ann", "carl", "Here", "On this machine.\n");
    test_daemon daemon;
    user_terminal ann(site, "ann", {"zormail"});
    log_on(ann);
    ann.press("r", "About Lunch.");
    ann.press("m", "<RETURN> to select folder");
    ann.press("g\r", "About Stock.");
    ann.press("d", "Delete this subject");
    ann.press("y", "About Audit.");
    ann.press("r", "Header");
    ann.press("n", "Press Home/Cancel to send.");
    // Cancel sends the reply; it does not discard it.
    ann.press("Tomorrow." + cancel, "copy-to-Folders");
    ann.press("s", "N-Subj");
    ann.press(cancel, "Subject(s) - 0 ");
    ann.press(down, "1KB Here");
    ann.type(cancel);
    EXPECT_EQ(ann.wait_for_end(), 0);

    // Taken after the program has ended, since this waits for the connection to close.
    const std::string requests = daemon.requests();
    EXPECT_TRUE(requests.starts_with("6001 \n56 \n1 ann \n")) << requests;
    EXPECT_TRUE(requests.ends_with("\n0 ")) << requests;
    // The leading line break ties a request to the start of a line. Where one string spans several
    // requests, their order is checked too: the copy is stored with 38 before 52 0 deletes the
    // original.
    for (const char* request : {"\n30 zormail Sent Mail \n", "\n18 \n12 \n46 0 \n",
                                "\n38 general \f\nFrom bob Mon Mar  1 09:00:00 2021\nSubject: Lunch\nStatus: "
                                "R\n\nAbout Lunch.\n\n52 0 \n",
                                "\n52 1 \n", "\n14 bob ann Subject: Re: Audit\nStatus: N\n\nTomorrow.\n",
                                "\n38 Read_Mail \f\n", "\n52 2 \n50 2 \n16 \n"})
        EXPECT_PRED_FORMAT2(IsSubstring, request, requests);
}

TEST_F(desk_daemon, without_a_daemon_the_program_ends) {
    user_terminal ann(site, "ann", {"zormail"});
    ann.wait_for("Cannot connect to mail daemon over network");
    ann.type(enter);
    EXPECT_EQ(ann.wait_for_end(), 255);
}

TEST_F(desk_daemon, a_connection_that_breaks_while_filing_deletes_nothing) {
    // The daemon hangs up as soon as it has read the 38, before any of the message.
    test_daemon daemon(38);
    user_terminal ann(site, "ann", {"zormail"});
    log_on(ann);
    ann.press(right + "m", "<RETURN> to select folder");
    ann.press("g\r", "Cannot send note over network");
    ann.press(enter, "Unable to move subject to  'general' folder");
    ann.close(enter, "Unable to move");
    // All three are still there: a message is deleted only once its copy has been filed.
    ann.wait_for("Subject(s) - 3 ");
}
