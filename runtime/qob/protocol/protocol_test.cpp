/*
 * Feeds fixed texts to the readers of property lists, command lines and configurations, and fixed
 * sizes and times to the throttle, and compares what comes out. Lists are compared in one written
 * form, <key|value> for each element, so that a single string shows values, order and dropped
 * elements alike. The throttle's calls share one object and build on each other, so neither their
 * order nor their times can be changed singly.
 */
#include <gtest/gtest.h>

#include "runtime/qob/protocol/command.h"
#include "runtime/qob/protocol/config.h"
#include "runtime/qob/protocol/throttle.h"

static std::string shown(const ZorAPIProperties& list) {
    std::string text;
    for (const auto& [key, value] : list) text += '<' + key + '|' + value + '>';
    return text;
}

TEST(properties, are_read_from_their_text) {
    // A doubled quote within quotes stands for one. An element without a key, a value or a `=` is
    // dropped, and a quote left open drops its element and what follows: c=3 is not read.
    const std::pair<const char*, const char*> cases[] = {
        {R"(a="1", b='two', c="x""y")", R"(<a|1><b|two><c|x"y>)"},
        {" a = one two ,b=2 ", "<a|one two><b|2>"},
        {R"(a="x""""y", b='it''s')", R"(<a|x""y><b|it's>)"},
        {R"(a="1,2=3" junk, b=4)", "<a|1,2=3><b|4>"},
        {R"(a="x" "y")", R"(<a|x" "y>)"},
        {R"(a="", b=, =3, d=4, rest)", "<d|4>"},
        {R"(a=1, b="open, c=3)", "<a|1>"},
    };
    for (const auto& [text, wanted] : cases) {
        ZorAPIProperties list;
        ZorAPIProperties_AddElementsFromString(list, text);
        EXPECT_EQ(shown(list), wanted) << text;
        // Written out and read again, the list must stay the same, so a value such as x"y needs
        // its quoting back.
        ZorAPIProperties again;
        ZorAPIProperties_AddElementsFromString(again, ZorAPIProperties_ToString(list, ", "));
        EXPECT_EQ(shown(again), wanted) << text;
    }
}

TEST(commands, are_read_from_their_line) {
    // A list that is not closed gives no elements, but the command is still accepted.
    const std::pair<const char*, const char*> cases[] = {
        {"who", "who"},
        {R"(CALL orders (id="7"))", "call orders<id|7>"},
        {"  list(a=(1), b=2) more", "list<a|(1)><b|2>"},
        {"list (a=1", "list"},
        {"first the rest  ", "the rest"},
    };
    for (const auto& [line, wanted] : cases) {
        ZorAPICommand command;
        ASSERT_TRUE(ZorAPICommand_SetRequestLine(command, line));
        EXPECT_EQ((command.is_call ? "call " : "") + command.name + shown(command.request), wanted);
    }
}

TEST(configuration, takes_the_sections_that_its_dataset_names) {
    const std::vector<std::string> lines = {"[Broker]",
                                            "Port=1",
                                            "[Services]",
                                            "program=other",
                                            " [ broker.MAIN ] ",
                                            "# Port=2",
                                            "host='far', PORT=3",
                                            "Port=4",
                                            "[Dataset.firm]",
                                            "broker=main, services=firm",
                                            "max-kbps=8",
                                            "[Services.firm]",
                                            " \r",
                                            R"(program="$APP/shop", login=ann, max=3)",
                                            "[Dataset.lost]",
                                            "broker=none, services=none"};
    // `broker=main` leads to [ broker.MAIN ], whatever its case and blanks, and not to the plain
    // [Broker] with port 1. Of PORT=3 and Port=4 the first counts.
    const ZorAPIConfig firm = ZorAPIConfig_Create(lines, "firm");
    EXPECT_EQ(firm.host + ':' + firm.port + ' ' + firm.max_kbps, "far:3 8");
    ASSERT_EQ(firm.services.size(), 1u);
    EXPECT_EQ(firm.services[0].program + firm.services[0].login + firm.services[0].max, "$APP/shopann3");
    // Neither falls back on the plain [Broker] and [Services].
    for (const char* data_set : {"lost", ""}) {
        const ZorAPIConfig config = ZorAPIConfig_Create(lines, data_set);
        EXPECT_TRUE(config.port.empty() && config.services.empty()) << data_set;
    }
}

TEST(throttle, pauses_longer_while_the_average_stays_too_high) {
    qob_throttle throttle{.bytes_a_second = 128};
    // The first call starts the window at 970: 3840 bytes in 30 seconds are 128 a second, which is
    // not yet above the limit.
    EXPECT_EQ(throttle.pause_after(30 * 128, 1000), 0u);
    EXPECT_EQ(throttle.pause_after(30, 1000), 1u);
    // 4870 bytes in 31 seconds are 157 a second, and the call before had to wait too, hence 2.
    EXPECT_EQ(throttle.pause_after(1000, 1001), 2u);
    EXPECT_EQ(throttle.pause_after(10, 1020), 0u);
    EXPECT_EQ(throttle.pause_after(100000, 1020), 1u);
    EXPECT_EQ(throttle.pause_after(10, 1081), 0u) << "after an idle minute";
    // The call at 1081 began a window at 1051. Without a new one the average would be divided by 0
    // seconds.
    EXPECT_EQ(throttle.pause_after(10, 1051), 0u) << "the clock was set back to the window's start";
}
