// The sample application at the workstation client: a clerk's day, a lost client, and random replies.
#include <algorithm>
#include <random>

#include "tests/support/sample_fixture.h"
#include "tests/support/scripted_client.h"

using namespace client_keys;

namespace {

// The constructor calls load(), so the data is in place before a test body runs. Clients made by
// at_client() in one test share the same book, so a later session meets what an earlier one
// stored.
struct sample_at_client : sample {
    sample_at_client() { load(); }
    scripted_client at_client() const { return scripted_client(book, "desk"); }
};

}  // namespace

static void click(scripted_client& user, std::initializer_list<const char*> labels) {
    for (const char* label : labels) user.click(label);
}

// An empty text still counts as an entry and passes its field, so {"1005", "Nobody", ""} goes
// through three fields, not two.
static void fill(scripted_client& user, std::initializer_list<const char*> texts) {
    for (const char* text : texts) user.enter(text);
}

// Waiting for the message comes first because forms have an "OK" of their own, and a click made
// too early could land there.
static void acknowledge(scripted_client& user, const std::string& message) {
    user.wait_for(message);
    user.click("OK");
}

static void find(scripted_client& user, const std::string& key) {
    user.click("Find");
    user.enter(key);
}

TEST_F(sample_at_client, a_clerks_day_leaves_the_same_files_as_on_a_terminal) {
    scripted_client user = at_client();
    click(user, {"Customers", "Entry"});
    // 1002 is taken, so the form refuses it and stays open. The fill with 1004 then goes into this
    // same entry.
    user.enter("1002");
    acknowledge(user, "Value already present in object - customers");
    fill(user, {"1004", "Abbey Forge", "Bath"});
    user.click("OK");
    fill(user, {"1005", "Nobody", ""});
    user.click("OK");
    // Cancel comes after two of the three texts, so 1006 is given up halfway and must not turn up
    // in the files.
    fill(user, {"1006", "Never"});
    click(user, {"Cancel", "Yes"});
    find(user, "1003");
    user.click("Correct");
    user.press(tab);
    user.enter_and_click("Selby", "OK");
    find(user, "1001");
    user.click("Remove");
    // 1001 has orders, so its removal is refused outright. 1005, entered above without any, is
    // removed after a Yes.
    acknowledge(user, "This customer has orders and must stay");
    find(user, "1005");
    click(user, {"Remove", "Yes"});
    user.press(cancel);

    click(user, {"Orders", "Entry"});
    fill(user, {"7", "24/11/2026"});
    user.press(help);
    // The pick list has to show the customer entered earlier in this session, which proves that it
    // reads the stored file.
    user.wait_for("Abbey Forge Bath");
    user.click("Choose");
    user.press(enter);
    user.click("OK");
    user.press(help);
    user.press(down);
    user.click("Choose");
    user.press(enter);
    user.enter("2");
    // The refusal leaves the cursor at the quantity, so the 1 that follows replaces the 2.
    acknowledge(user, "Only 1 in stock");
    user.enter("1");
    user.click("Yes");
    fill(user, {"b-100", "3"});
    // Cancel at the confirmation goes back to the quantity instead of dropping the line, so 4
    // takes the place of 3.
    user.click("Cancel");
    user.enter("4");
    user.click("Yes");
    fill(user, {"n-100", "9"});
    user.click("Yes");
    user.enter("s-005");
    user.press(cancel);
    // The first Yes gives up the unfinished s-005 line. Remove then takes away the n-100 line, and
    // Correct works on the B-100 line that is left, raising it from 4 to 10.
    click(user, {"Yes", "Remove", "Yes", "Correct"});
    user.enter("10");
    user.click("Yes");
    user.wait_for("1 D-450 Cordless drill 1 149.00\n2 B-100 Bolt M8, box of 100 10 125.00\nEntry");
    user.press(cancel);
    user.wait_for("Worth 274.00");
    user.press(cancel);

    user.click("Month end");
    for (int i = 0; i < 2; i++) user.press(enter);
    acknowledge(user, "All customers                             678.34");

    user.wait_for("Quit");
    EXPECT_EQ(user.open_windows(), 1u);
    user.click("Quit");
    EXPECT_EQ(user.wait_for_end(), 0);
    EXPECT_EQ(user.messages.back().command, "pd");
    EXPECT_EQ(contents(), after_the_day);
}

TEST_F(sample_at_client, the_next_record_costs_its_changed_texts_and_one_wait) {
    scripted_client user = at_client();
    user.click("Customers");
    user.press(down);
    user.wait_for("1002");
    // The count is taken once 1002 is on the screen, so that only the messages for the step to
    // 1003 are examined.
    const std::size_t before = user.messages.size();
    user.press(down);
    user.wait_for("1003");
    std::vector<std::string> texts;
    int waits = 0;
    for (std::size_t i = before; i < user.messages.size(); i++) {
        if (user.messages[i].text) texts.push_back(*user.messages[i].text);
        // Whatever is neither a field nor a window update counts as a wait. Any further kind of
        // message, such as a window drawn anew, would raise the sum above 1.
        waits += user.messages[i].command != "uf" && user.messages[i].command != "uw";
    }
    EXPECT_EQ(texts, (std::vector<std::string>{"1003", "Mill Lane School", "York"}));
    EXPECT_EQ(waits, 1) << testing::PrintToString(user.raw_since(before));
}

// --- random and cut replies. CLIENT_STORM says how many, CLIENT_SEED which. ---

using generator = std::mt19937;

template <class List>
static auto one_of(generator& random, const List& list) {
    // The plain remainder is enough for a test and, unlike a standard distribution, gives the same
    // pick for the same number with every library. The list must not be empty, as that would
    // divide by zero.
    return list[random() % std::size(list)];
}

static std::string random_reply(generator& random, const client_window& window) {
    static const char* const letters[] = {"a", "b", "b",  "c",  "d",  "d",  "d",  "f",  "h", "k", "o", "r",
                                          "s", "t", "mR", "md", "mm", "mp", "mr", "mu", "m", "v", "?"};
    static const char* const numbers[] = {"",    "0",     "1",          "2",           "3",  "4",
                                          "6",   "8",     "9",          "12",          "64", "128",
                                          "512", "65535", "2147483647", "99999999999", "1.5"};
    std::string bytes = std::string("\33n") + one_of(random, letters);
    // Two times in three the reply names a field that exists, so that it gets past the first check
    // of its number. The test for an empty window keeps the remainder from dividing by zero.
    if (random() % 3 && !window.fields.empty())
        bytes +=
            std::to_string(std::next(window.fields.begin(), random() % window.fields.size())->first) + 'I';
    for (int count = random() % 3; count > 0; count--)
        bytes += std::string(one_of(random, numbers)) + "SSSFFXYXYCBPIV"[random() % 14];
    // Besides short texts there are format characters, a colon text with bytes that base64 lacks,
    // and 600 digits to overrun a short field.
    const std::string texts[] = {"", "", ";", ";1", ";%s%n", ":AAAA", ":*\377=", ";" + std::string(600, '9')};
    // Maintaining the quick links starts a program that the sample lacks, whose error report takes a key.
    if (bytes.starts_with("\33nk") && bytes.find("4S") != bytes.npos) return random_reply(random, window);
    return bytes + one_of(random, texts) + '\r';
}

// Left out are the keys that start other programs, or that the line itself takes.
static std::string random_answer(generator& random, const client_window& window) {
    static const std::string keys[] = {enter,    enter,     enter,    tab,  up,   down,
                                       down,     left,      right,    "\b", "y",  cancel,
                                       previous, first_row, last_row, help, info, finish};
    static const char* const entries[] = {"1", "2", "8", "1001", "b-100", "n-100", "3/11/2026", ""};
    switch (random() % 8) {
        case 0:
        case 1: return one_of(random, keys);
        case 2: return scripted_client::reply_bytes(std::string("d;") + one_of(random, entries));
        case 3: {
            const std::string whole = random_reply(random, window);
            // The length is at most one less than the whole, so the closing return is lost at
            // least. Half of the replies get one back and arrive complete but shortened. The
            // others stay open until the next escape.
            return whole.substr(0, random() % whole.size()) + (random() % 2 ? "\r" : "");
        }
        case 4:
        case 5:
            // Each visible button is taken with a chance of one in three, so the first gets 1/3,
            // the second 2/9 and the third 4/27. When none is taken, a random reply is sent
            // instead.
            for (const auto& [id, field] : window.fields)
                if (field.type == client_field::button && !field.hidden() && random() % 3 == 0)
                    return scripted_client::reply_bytes("b" + std::to_string(id) + "I");
            [[fallthrough]];
        default: return random_reply(random, window);
    }
}

// An unknown escape key ends whatever was cut short, rings the bell, and has the request repeated.
static void answer_and_wait(scripted_client& user, const std::string& bytes) {
    // Only what is sent from here on counts, or the bell of an earlier turn would end the wait at
    // once.
    const std::size_t before = user.line.bytes().size();
    user.press(bytes + "\33?");
    user.wait_until(
        [&] {
            const std::string& sent = user.line.bytes();
            return user.line.has_ended() || (sent.find("\a\33mi", before) != sent.npos && user.is_asked());
        },
        "the next request");
}

TEST_F(sample_at_client, a_lost_client_leaves_orders_and_stock_as_they_were) {
    const std::string before = contents();
    for (const char* mode : {"Entry", "Correct", "Remove"}) {
        SCOPED_TRACE(mode);
        scripted_client user = at_client();
        click(user, {"Orders", "Lines", mode});
        // Entry asks for item and quantity, Correct for the quantity alone, and Remove for
        // neither. All three then stop at the confirmation.
        if (mode[0] == 'E') user.enter("b-100");
        if (mode[0] != 'R') user.enter("3");
        user.wait_for("Confirm");
        // This button reply lacks its closing return when the line goes, so it must not pass for a
        // click that confirms.
        user.line.type("\33nb3");
        user.line.hang_up();
        EXPECT_EQ(user.wait_for_end(), 1);
        EXPECT_EQ(contents(), before);
    }
    expect_no_goods_lost();
}

TEST_F(sample_at_client, survives_random_and_cut_replies) {
    make_user_a_clerk();
    generator random(setting("CLIENT_SEED", 15));
    // A session takes at most 100 replies, so 600 need at least six sessions, and more when a
    // reply ends one early.
    for (int left = setting("CLIENT_STORM", 600); left > 0;) {
        scripted_client user = at_client();
        user.click(random() % 3 ? "Orders" : "Customers");
        if (random() % 2 && user.screen().find("Lines") != std::string::npos) user.click("Lines");
        std::string history;
        for (int turns = 100; turns > 0 && left > 0 && !user.line.has_ended(); --turns, --left) {
            const std::string bytes = random_answer(random, user.window());
            // Forty bytes identify a reply well enough, and the long run of nines would otherwise
            // bury the history that each failure prints.
            history += ' ' + testing::PrintToString(bytes.substr(0, 40));
            try {
                answer_and_wait(user, bytes);
            } catch (const std::exception& error) {
                FAIL() << history << '\n' << error.what();
            }
        }
        ASSERT_EQ(book.run("cat \"$TALVEN/lib/error.log\""), "") << history;
        user.line.hang_up();
        const int status = user.wait_for_end();
        // 1 is the status after a lost line, and 0 comes when the replies themselves led to a
        // regular end. Anything else, such as a crash, fails.
        ASSERT_TRUE(status == 0 || status == 1) << status << history;
        book.run(": > \"$TALVEN/lib/error.log\"");  // it notes a transaction that the lost line has undone
    }
    book.run("bcheck customers items orders order_lines");
    expect_no_goods_lost();
}
