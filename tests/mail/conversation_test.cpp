// Users who talk through zorwrite: ann at her mail desk, bob in a 4GL screen.
#include <gtest/gtest.h>
#include <sys/msg.h>

#include <csignal>

#include "lib/site/conversation_queue.h"
#include "tests/mail/mail_site.h"

namespace {

// Each test gets a fresh site with a small 4GL program, "order". A clerk sits in that program and
// can be called; a caller runs zorwrite and has already named whom he wants. The queue between two
// users is looked up by the process of the one who is called, never by the caller's.
struct conversations : testing::Test {
    mail_site site;

    conversations() {
        site.compile("order",
                     "PROCEDURE main\n  LOCAL FIELD item PIC X(10)\n  DISPLAY \"Item\" @ 3,1\n  ACCEPT "
                     "item @ 3,10\nEND-PROCEDURE\n");
    }
    struct clerk : user_terminal {
        // Returns once the field is on the screen, so a call made after this finds the program
        // waiting for input.
        clerk(const mail_site& site, const std::string& user)
            : user_terminal(site, user, {"zorspl", "order"}) {
            wait_for("Item");
        }
    };
    struct caller : user_terminal {
        // Does not wait for an outcome, since that may be a conversation, a refusal or an error
        // message.
        caller(const mail_site& site, const std::string& user, const std::string& called)
            : user_terminal(site, user, {"zorwrite"}) {
            wait_for("User to talk to:");
            type(called + "\r");
        }
    };
    static bool has_queue(const terminal& called) { return conversation_queue(called.process()) >= 0; }
};

}  // namespace

TEST_F(conversations, lines_go_both_ways_until_one_side_cancels) {
    clerk bob(site, "bob");
    caller ann(site, "ann", "bob");
    bob.wait_for("Request for conversation from ann");
    msqid_ds queue{};
    // The contents of queue mean nothing if this fails, hence the ASSERT. The mask below leaves
    // the permission bits, which must shut out other users.
    ASSERT_EQ(msgctl(conversation_queue(bob.process()), IPC_STAT, &queue), 0);
    EXPECT_EQ(queue.msg_perm.mode & 0777, 0600);
    bob.type("y");
    bob.wait_for("Conversation with ann");
    ann.wait_for("Conversation with bob");
    // Left unfinished on purpose: the line from ann arrives in between, and bob's must still go
    // out as "Half a line".
    bob.type("Half a li");
    // The backspace takes the x away again.
    ann.type("Lunchx\b?\r");
    bob.wait_for("ann: Lunch?");
    bob.type("ne\r");
    ann.wait_for("bob: Half a line");
    // Line and cancel are sent at once, yet the line must still reach bob before the notice of the
    // end.
    ann.type("Bye\r" + keys::cancel);
    EXPECT_EQ(ann.wait_for_end(), 0);
    // The queue has to be gone even though bob has not yet acknowledged the end.
    EXPECT_FALSE(has_queue(bob));
    bob.wait_for("ann has ended the conversation");
    EXPECT_GE(bob.find("ann: Bye").row, 0);
    bob.type("\r");
    bob.wait_until_gone("ann has ended");
    // Shows that the keys go to the field of the program again.
    bob.type("nut");
    bob.wait_for("nut");
}

TEST_F(conversations, no_letter_is_cut_in_half) {
    site.run("printf M | dd of=$TALVEN/lib/zorctrl bs=1 seek=232 conv=notrunc");
    clerk bob(site, "bob");
    caller ann(site, "ann", "bob");
    bob.answer("Request for conversation from ann", "y");
    ann.wait_for("Conversation with bob");
    // Ends up with 29 letters of three bytes, 87 in all. After 28 letters, 84 bytes, one byte is
    // left: too little for the last letter, which is dropped whole, but enough for the x. The
    // blank after each letter in the expected text is the second cell of a wide character.
    std::string typed = "茶", said = "ann: ";
    for (int i = 0; i < 28; i++) {  // a line has room for 85 bytes
        typed += "茶";
        said += "茶 ";
    }
    ann.press(typed + "x\r", said + "x");
    bob.wait_for(said + "x");

    user_terminal carl(site, "carl", {"zorwrite", "-a"});
    // A notice that is too long is turned down rather than cut, so carl types it again with 28
    // letters, exactly 84 bytes.
    carl.answer("Notice:", typed + "\r");
    carl.answer("A line has room for 84 bytes", "\r");
    carl.type(typed.substr(0, 84) + "\r");
    // Skips the five bytes of "ann: ". The blank is added because the line as read lacks the one
    // after its last letter.
    bob.wait_until([&] { return bob.line(23) + ' ' == said.substr(5); }, "the whole notice");
}

// They all come while he types.
TEST_F(conversations, and_notices_take_no_key_that_is_meant_for_the_field) {
    site.compile("count", R"(FIELD customer PIC 99 pieces PIC 99 remark PIC X(10)
        PROCEDURE main ACCEPT customer @ 3,1 ACCEPT pieces @ 4,1
          DISPLAY "Customer" @ 6,1 customer @ 6,10 "Pieces" @ 7,1 pieces @ 7,10
          ACCEPT remark @ 8,1 END-PROCEDURE)");
    user_terminal bob(site, "bob", {"zorspl", "count"});
    bob.wait_for("Positive numeric");
    bob.press("4", "4");
    // While the program is stopped, the call, two signals and the remaining keys pile up, so that
    // it finds them all together when it continues.
    kill(bob.process(), SIGSTOP);
    caller ann(site, "ann", "bob");
    ann.wait_for("Waiting for bob to answer");
    kill(bob.process(), SIGUSR1);
    kill(bob.process(), SIGABRT);
    // Completes the 42 begun above and enters 7 for the pieces. Had a notice or the question
    // swallowed a key, the two lines checked below would differ.
    bob.type("2\r7\r");
    kill(bob.process(), SIGCONT);
    bob.wait_for("New mail received");
    // Lines count from 0, so 5 is screen row 6.
    EXPECT_EQ(bob.line(5), "Customer 42");
    EXPECT_EQ(bob.line(6), "Pieces    7");
    // Return alone counts as a refusal.
    bob.answer("Request for conversation from ann", "\r");
    ann.wait_for("bob has refused the conversation");
    bob.wait_for("Diary appointment warning");

    {
        caller carl(site, "carl", "bob");
        // The n could also be an answer to the question, but all three letters belong to the
        // remark. The "nuts" at the end proves that none was lost.
        bob.answer("Request for conversation from carl", "nut");
        bob.wait_for("carl requested conversation");
    }
    caller again(site, "ann", "bob");
    bob.wait_for("ann requested conversation");
    bob.press("s", "nuts");
}

TEST_F(conversations, the_desk_refuses_or_accepts_and_outlives_a_killed_caller) {
    mail_desk ann(site, "ann");
    caller refused(site, "bob", "ann");
    ann.wait_for("Request for conversation from bob - accept (Y/N)?");
    ann.type("N\r");
    refused.wait_for("ann has refused the conversation");
    EXPECT_FALSE(has_queue(ann));

    caller carl(site, "carl", "ann");
    ann.wait_for("Request for conversation from carl");
    ann.type("Y\r");
    ann.wait_for("Conversation with carl");
    ann.type("Hello\r");
    carl.wait_for("ann: Hello");
    // This signal cannot be caught, so carl has no chance to say goodbye or clean up; ann's side
    // must notice and remove the queue.
    kill(carl.process(), SIGKILL);
    // Until it has been waited for, a killed process keeps its process id.
    carl.wait_for_end();
    ann.wait_for("carl has ended the conversation");
    EXPECT_FALSE(has_queue(ann));
    ann.type("\r");
    ann.wait_for("Appointments");
}

TEST_F(conversations, a_notice_reaches_every_other_terminal) {
    mail_desk ann(site, "ann");
    clerk bob(site, "bob");
    user_terminal carl(site, "carl", {"zorwrite", "-a"});
    carl.wait_for("Notice:");
    carl.type("Backup at six\r");
    ann.wait_for("Backup at six");
    bob.wait_for("Backup at six");
    EXPECT_EQ(carl.wait_for_end(), 0);
    // A notice must leave no queue behind at either terminal.
    EXPECT_FALSE(has_queue(ann) || has_queue(bob));
}

TEST_F(conversations, the_desk_starts_a_call_and_a_notice_and_comes_back) {
    clerk bob(site, "bob");
    mail_desk ann(site, "ann");
    ann.press("x", "Extra Options");
    ann.press("r", "User to talk to:");
    ann.type("bob\r");
    bob.answer("Request for conversation from ann", "y");
    ann.answer("Conversation with bob", keys::cancel);
    // Clears the message so that the notice sent next can be told apart from it.
    bob.answer("ann has ended the conversation", "\r");
    bob.wait_until_gone("ann has ended");
    // Waiting for the menu first shows that the ended call led back to the desk.
    ann.answer("Extra Options", "w");
    ann.answer("Notice:", "Backup at six\r");
    bob.wait_for("Backup at six");
    ann.wait_for("Extra Options");
}

TEST_F(conversations, a_name_may_be_longer_than_the_session_table_keeps) {
    const std::string name = "bartholomew.baker-brown";
    // Appends, so that ann keeps her entry. The account and home must exist before the clerk
    // starts.
    site.run("echo " + name + ":9 >> ../lib/zoruser; mkdir ../home/" + name + "; echo " + name +
             ":x:0:0::/:/bin/sh > ../home/" + name + "/.passwd");
    clerk called(site, name);
    // The start of the name is enough to call him, while the refusal gives all 23 characters.
    caller ann(site, "ann", "bart");
    called.answer("Request for conversation from ann", "n");
    ann.wait_for(name + " has refused the conversation");
}

TEST_F(conversations, nobody_calls_himself_or_an_absent_user) {
    // Her only terminal is the one she calls from, so there is nobody to reach.
    caller ann(site, "ann", "ann");
    ann.wait_for("ann is not working at another terminal");
    ann.type("\r");
    EXPECT_EQ(ann.wait_for_end(), 1);
}
