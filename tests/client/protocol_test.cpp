// The bytes on the line to the workstation client, in both directions. The program is client_calls.cpp.
#include <gtest/gtest.h>
#include <sys/msg.h>

#include <algorithm>
#include <csignal>
#include <utility>

#include "tests/support/screen_changes.h"
#include "tests/support/scripted_client.h"

using texts = std::vector<std::string>;

static std::string reply(const std::string& fields) {
    return scripted_client::reply_bytes(fields);
}

// What the program has told about its last call.
static std::string told(scripted_client& user) {
    // The request shows that the call before it has been reported. Taking the text out of the
    // status line then keeps an old result from passing for the next one.
    user.request();
    return std::exchange(user.status[3], "");
}

// Between the announcement and the end of the main window.
static texts conversation(scripted_client& user) {
    // The program must have ended first, as the last two messages are cut off by their place at
    // the end. The first one, the announcement, is left out too.
    EXPECT_EQ(user.wait_for_end(), 0);
    const texts all = user.raw_since(1);
    return {all.begin(), all.end() - 2};
}

TEST(client_protocol, windows_and_fields_go_out_in_order_and_no_text_twice) {
    scripted_client user({client_calls_path, "draw"}, {.version = "6.5V"});
    // The process number stands in the announcement and in the farewell, so the expected texts
    // have to be put together at run time.
    const std::string process = std::to_string(user.line.process());
    const std::string announcement = "pi4F" + process + "P1A;6.5 v1.5";
    // A message is a two-letter command, then numbers that are each followed by their letter, then
    // a text after a semicolon. "cw11I5X3Y40W10H0P;Menu" is thus cw with I 11, X 5, Y 3, W 40, H
    // 10, P 0 and the text "Menu". The announcement comes once more after "pi0P", because the
    // client was let go in between.
    EXPECT_EQ(conversation(user), (texts{"cw11I5X3Y40W10H0P;Menu",
                                         "cf1I0X1.5Y9W0F11P;ab",
                                         "uf1I11P;abc",
                                         "uf1I11P;" + std::string(256, 'x'),
                                         "uf1I11P;abc",
                                         "uf1I11P128F1T0X2Y",
                                         "cf2I2X0Y8W0F10T11P",
                                         "cf3I2X0Y8W0F11T11P2M;x",
                                         "rs0F4T1S11P2I",
                                         "rt2I50H",
                                         "uf3I11P;x",
                                         "uf3I11P2S",
                                         "cf2130706433I0X9Y4W0F3T11P;Go\tf,C:up\t\tf,C:focus\t\t\t2",
                                         "df1I11P",
                                         "cw12I2048F3W2H11P1A",
                                         "tw12I;b/c/main",
                                         "aw12I;T",
                                         "pi0P",
                                         announcement,
                                         "ns7F1H;Wait",
                                         "uw12I1073741824F",
                                         "dw12I",
                                         "uw11I1073741824F",
                                         "dw11I"}));
    // On the line each message stands between "\33m" and a return. raw_since() gives only what is
    // between them.
    const std::string& bytes = user.line.bytes();
    EXPECT_TRUE(bytes.starts_with("\33m" + announcement + "\r"));
    EXPECT_TRUE(bytes.ends_with("\33mpd" + process + "P\r"));
    // Printer data goes out as it is, between an on and an off sequence and in its place among the
    // messages. The sequence in the middle lacks the last bracket of the real off sequence, so it
    // doesn't end the printing.
    EXPECT_NE(bytes.find("df1I11P\r\33d~[(ON])pa\33d~[(OFF]per\33d~[(OFF])\33mcw12I"), bytes.npos);
    EXPECT_TRUE(user.line.echoes());
}

TEST(client_protocol, a_client_that_takes_base64_gets_control_characters) {
    scripted_client user({client_calls_path, "draw"});
    // The same call gave ";abc" at version 6.5. A colon instead of the semicolon announces base64,
    // which can carry what the plain form has to leave out.
    EXPECT_EQ(conversation(user).at(2), "uf1I11P:YQ1iG2M=");
}

TEST(client_protocol, what_is_there_is_changed_moved_and_cleared) {
    scripted_client user({client_calls_path, "change"}, {.version = "6.5V"});
    user.request();
    // An update names only what has changed: a text, flags or a place, as the three for field 8
    // show. Numbers are not used again, so the field made after 3 is removed still becomes 7, and
    // a late message can't hit the wrong field.
    EXPECT_EQ(user.raw_since(1), (texts{"cw11I4X2Y44W14H0P;Stock",
                                        "cf1I2X0Y9W128F50S3C4B11P;Shelf",
                                        "cf2I35X0Y6W131136F11P;12.5",
                                        "hf2I11P;Pieces",
                                        "cf3I2X1Y6W0F11P;part 1",
                                        "cf4I2X2Y6W0F11P;part 2",
                                        "cf5I2X3Y6W0F11P;part 3",
                                        "cf6I2X4Y6W0F11P;part 4",
                                        "df3I11P",
                                        "rs1F4T11P",
                                        "rs2F4T1S11P",
                                        "cf7I0X5Y36W4H0F4T11P;Order",
                                        "cf8I2X6Y6W32F1T11P;100",
                                        "af8I11P",
                                        "cf9I12X6Y4W8192F11P;each",
                                        "cf10I20X6Y7W0F11P;by hand",
                                        "df10I11P",
                                        "xw11I1X6Y30W1H5C16384B",
                                        "uf8I11P;7",
                                        "uf8I11P128F",
                                        "uf8I11P128F1T",
                                        "uf8I11P4X6Y",
                                        "cf11I2X7Y4W0F11P;gone",
                                        "cf12I9X7Y5W0F11P;stays",
                                        "df11I11P",
                                        "xw11I1F1X7Y8W1H16384C16384B",
                                        "cf13I1X10Y20W3H0F5T11P",
                                        "rm9X13I11P",
                                        "rm14X",
                                        "rm",
                                        "cf14I3X10Y6W16F11P;row 10",
                                        "cf15I3X11Y6W16F11P;row 11",
                                        "cf16I3X12Y6W16F11P;row 12",
                                        "rc12Y13I11P",
                                        "rc11Y13I11P",
                                        "df14I11P",
                                        "rs10F12T11P13I",
                                        "rt13I50H",
                                        "df16I11P",
                                        "xw11I1X11Y20W1H16384C16384B",
                                        "rt13I40H",
                                        "uw11I0X3Y;Stock of parts",
                                        "cc11P",
                                        "mc11P3Y5X",
                                        "dc11P",
                                        "cf17I0X13Y3W0F11P;End",
                                        "ic11P"}));
}

TEST(client_protocol, a_terminal_shows_the_same_changes) {
    terminal user({client_calls_path, "change"});
    // The notes in braces count columns from 0, borders included: the title "Stock" fills 23 to
    // 27. Part 1 is gone here as it is at the client, where field 3 is removed.
    expect_looks(user, {{"", R"(
0|   ┌────────────────────────────────────────────┐
1|   │                   Stock                    │  {u23-27}
2|   │  Shelf                              12.5   │  {b6-14 u39-44}
3|   │  part 2                                    │
4|   │                                            │
5|   │  part 3                                    │
6|   │  part 4                                    │
7|   │┌──────────────────────────────────┐        │
8|   ││   7                              │        │
9|   ││        stays                     │        │
10|   │└──────────────────────────────────┘        │
11|   │                                            │
12|   │   row 11                                   │
13|   │◆                                           │
14|   │                                            │
15|   │End                                         │ ^7
16|   └────────────────────────────────────────────┘)"}});
}

TEST(client_protocol, keys_and_replies_end_a_wait_for_a_button) {
    const std::string sixth = reply("o2I1F");
    // An empty result means that the program took nothing and repeated its request. Field 1 is
    // reported as 70 and field 2 as 71, and a place is given as row, then column, so X 9 and Y 8
    // become 8,9. A number too large for its type is not returned, and the key after it counts
    // instead. A reply that is cut short likewise gives way to the key that follows.
    const std::pair<std::string, std::string> cases[] = {
        {"\t", "9"},
        {"\b", "8"},
        {"\3y", "121"},
        {"\33F", "-4"},
        {"\1C\r", "-4"},
        {"\1\33E", "-37"},
        {"\1z\n", "-8"},
        {"\1J\r", ""},  // nothing to return: asked again
        {"\1Cx", ""},
        {"\33?", ""},
        {reply("r5S"), "5"},
        {reply("r;x"), "1"},
        {reply("r"), "0"},
        {reply("r5S12P"), "-1"},
        {reply("r99999999999S") + "\v", "-7"},
        {"\33nr5S;cut\33S", "-36"},
        {"\33nr5?\f", "-9"},
        {reply("b1I"), "-26 #70@3,7"},
        {reply("b1I1.5X4Y"), "-26 #70@3,7"},
        {reply("b9I"), ""},
        {reply("s1I9X8Y"), "-19 #70@8,9"},
        {reply("mR2I4Y"), "-40 #71@4,0"},
        {reply("h65S"), "-32703"},
        {reply("k7S"), "-47"},
        {reply("k1S11P"), "-1"},
        {reply("o") + reply("o2I2F") + reply("o1I1F") + reply("o1F"), "-34 -71 +70"},
        {sixth + sixth + sixth + sixth + sixth + sixth, "-34 +71 +71 +71 +71 +71"},
        {reply("f1F"), ""},
        {reply("f") + reply("f2I3F7B;10") + reply("f1I4F6C7B:YWJj") + reply("f1F"),
         "-35 71/3/10/0 70/4/abc/7"},
    };
    // One session serves the whole table, so anything a case leaves unread would spoil the result
    // of the next.
    scripted_client user({client_calls_path, "button"});
    EXPECT_EQ(user.request().raw, "ib11P1I");
    // told() waits for the next request, so a case is judged only when the program is ready for
    // another.
    for (const auto& [bytes, result] : cases) {
        user.press(bytes);
        EXPECT_EQ(told(user), result) << testing::PrintToString(bytes);
    }
}

TEST(client_protocol, a_text_input_gives_the_length_of_what_it_got) {
    // The field holds four bytes, so "overlong" comes back as "over" with the length 4. Characters
    // typed outside a reply are not part of the text, which is why "ignored" and a tab give 0.
    const std::pair<std::string, std::string> cases[] = {
        {"ignored\t", "0"},
        {"\b", "-10"},
        {reply("d;overlong"), "4 over"},
        {reply("d:QU I="), "2 AB"},
        {reply("d:QUJDREVG"), "4 ABCD"},
        {reply("d128S1F;x"), "1 x #70@0,0"},
        {reply("r4000S"), ""},
    };
    scripted_client user({client_calls_path, "field"});
    for (const auto& [bytes, result] : cases) {
        // The request has to look the same after every case. Only when the table is done does the
        // one with 3F follow.
        EXPECT_EQ(user.request().raw, "if3I11P");
        user.press(bytes);
        EXPECT_EQ(told(user), result) << testing::PrintToString(bytes);
    }
    EXPECT_EQ(user.request().raw, "if3I11P3F");

    scripted_client greek({client_calls_path, "utf8-field"});
    // Each Greek letter takes two bytes. After "x" and one letter three of the four bytes are
    // used, and a second letter would be split, so it is dropped whole. Without the "x" two
    // letters fit exactly.
    for (const auto& [typed, taken] :
         {std::pair("d;x\u0391\u0392", "3 x\u0391"), {"d;\u0391\u0392\u0393", "4 \u0391\u0392"}}) {
        greek.press(reply(typed));
        EXPECT_EQ(told(greek), taken);
    }
}

TEST(client_protocol, services_send_what_the_client_and_the_settings_allow) {
    const auto run = [](const client_options& options) {
        scripted_client user({client_calls_path, "services"}, options);
        // The answer to the first question is typed ahead, before conversation() waits for the end
        // of the run.
        user.reply("r2147418114S");
        std::string all;
        for (const std::string& message : conversation(user)) all += message + '|';
        return all;
    };
    // What lies between these two parts depends on the client's version and on ZORXMLACK, and the
    // three runs below differ only there.
    const std::string start = "ns3F;0|ei;calc\tsheet|ns3F;0|ft1I1F|";
    const std::string end =
        "vxw;C:;\"my prog.exe\" \"a.b c\" \"\" 'x y' \"a /b\"|ns3F;1|ns3F;-1|ns3F;-1|xv3F1I|ns3F;1|";
    const std::string text_chunks = "ft1I9F;t,a\n |ft1I9F;e,AQ==|";
    // Only this client is sent the "sv" message, and the program then reports 1 where the older
    // ones lead to 0. It also gets plain text after "t," as far as possible, while 4V7S gets
    // base64 after "e," throughout.
    EXPECT_EQ(run({.version = "6.4V", .environment = {{"ZORXMLACK", "YES"}}}),
              start + text_chunks + "ft1I19F;t,b|ns3F;-1|sv;key\tvalue|ns3F;1|" + end);
    // Without acknowledgement the last chunk has 8 before its F. With it the number is ten more
    // than otherwise, as 18 and 19 in the other two runs show.
    EXPECT_EQ(run({.version = "6.3V", .environment = {{"ZORXMLACK", "OFF"}}}),
              start + text_chunks + "ft1I8F;e,Yg==|ns3F;-1|ns3F;0|" + end);
    EXPECT_EQ(run({.version = "4V7S", .environment = {{"ZORXMLACK", "YES"}}}),
              start + "ft1I8F;e,YQ0KIA==|ft1I8F;e,AQ==|ft1I18F;e,Yg==|ns3F;-1|ns3F;0|" + end);
}

TEST(client_protocol, a_picture_travels_once_and_a_large_file_whole) {
    const screen_program site;
    // The fixed file time of 1000 seconds is what appears before the D, so the expected messages
    // are the same on every run. truncate makes the 33 megabytes without writing them.
    site.run("printf BM > logo; touch -d @1000 logo; truncate -s 33M huge");
    scripted_client user({"env", "-C", site.directory, client_calls_path, "pictures"});
    texts sent = conversation(user);
    sent.resize(8);
    // The client is first asked whether it has the picture of that date and then gets its bytes.
    // The second use sends only the name.
    EXPECT_EQ(sent, (texts{"si1F1000D;logo", "si1000D;logo\te,Qk0=", "ns3F;f,logo", "ns3F;f,logo",
                           "ns3F;f,C:\\logo", "ns3F;", "ns3F;", "ns3F;"}));
    std::string bytes(200000, 0);
    // 251 is a prime, so the pattern doesn't line up with blocks of a power of two, and a lost or
    // swapped block would show.
    for (std::size_t i = 0; i < bytes.size(); i++) bytes[i] = static_cast<char>(i % 251);
    EXPECT_TRUE(user.transfers[1].data == bytes);
}

TEST(client_protocol, the_client_is_asked_again_for_a_picture_that_fifty_others_have_followed) {
    const screen_program site;
    // The numbers 0 to 50 make 51 files, one more than the fifty after which the first is
    // forgotten.
    site.run("for n in $(seq 0 50); do printf BM > $n; touch -d @1000 $n; done");
    scripted_client user({"env", "-C", site.directory, client_calls_path, "many-pictures"});
    texts sent = conversation(user);
    // Two messages for each of the 51 pictures must have come and more must follow, or the erase
    // below would run past the end.
    ASSERT_GT(sent.size(), 2u * 51);
    sent.erase(sent.begin(), sent.begin() + 2 * 51);  // a question and the picture for each
    sent.resize(3);
    // Picture 1 is still known and goes by name alone. Picture 0 has dropped out, so there is a
    // question again, but the client has kept its copy and no bytes follow.
    EXPECT_EQ(sent, (texts{"ns3F;f,1", "si1F1000D;0", "ns3F;f,0"}));
}

TEST(client_protocol, a_notice_cuts_no_reply_in_two) {
    scripted_client user({client_calls_path, "field"}, {.version = "6.5V4F"});
    user.press("\33nd;a");
    // The signal arrives when half of the reply has been sent. The program must put off the notice
    // or read on after it, and both the whole text "ab" and exactly one "nm" have to appear.
    kill(user.line.process(), SIGUSR1);
    user.line.type("b\r");
    user.wait_until([&] { return user.status[3] == "2 ab"; }, "the whole text");
    user.wait_until([&] { return std::ranges::count(user.raw_since(0), "nm") == 1; }, "the mail notice");
}

TEST(client_protocol, an_answer_that_comes_during_a_notice_reaches_its_service) {
    scripted_client user({client_calls_path, "viewer"});
    user.request();
    // The key is made from the process number, so the test and the program find the same queue
    // without telling each other.
    const int queue = msgget(user.line.process() | 0x4D000000, IPC_CREAT | 0600);
    const struct {
        long type;
        char text[4];
    } request = {2, "ann"};
    // The size counts only the three letters, neither the type in front nor the closing zero. The
    // message has to be in the queue before the signal makes the program look there.
    ASSERT_EQ(msgsnd(queue, &request, 3, 0), 0);
    kill(user.line.process(), SIGUSR2);
    user.wait_until([&] { return user.messages.back().command == "ib"; }, "the question");
    user.wait_for("Request for conversation");
    // Both go out in one piece while the notice is open. The reply belongs to the service that was
    // waiting before, so it must be kept until Enter has closed the notice, and the 7 proves that
    // it was.
    user.press(reply("r7S") + client_keys::enter);
    user.wait_for_end();
    // A System V queue outlives the processes that used it, so it is removed by hand, after the
    // program has ended.
    msgctl(queue, IPC_RMID, nullptr);
    EXPECT_EQ(user.status[3], "7");
}
