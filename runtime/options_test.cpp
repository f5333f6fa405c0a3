#include "runtime/options.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "display/display.h"
#include "lib/site/settings.h"

TEST(options, share_an_argument_and_take_the_next_ones) {
    static std::string taken;
    static const auto note = [](const std::string& value) { taken += '<' + value + '>'; };
    static const option table[] = {{'t', option_value::required, note},
                                   {'p', option_value::required, note},
                                   {'b', option_value::digits, note}};
    const struct {
        std::vector<std::string> arguments;
        const char* taken;
        std::size_t left;
    } cases[] = {{{"-TP", "5", "out", "prog", "a"}, "<5><out>", 2},
                 {{"-b", "12", "prog"}, "<12>", 1},
                 {{"-b", "prog"}, "<>", 1},
                 {{"-b", "", "prog"}, "<>", 1}};
    for (const auto& test : cases) {
        std::vector<std::string> arguments = test.arguments;
        taken.clear();
        EXPECT_TRUE(read_options(arguments, table));
        EXPECT_EQ(taken, test.taken);
        EXPECT_EQ(arguments.size(), test.left);
    }
    for (std::vector<std::string> arguments : {std::vector<std::string>{"-z", "prog"}, {"-t"}})
        EXPECT_FALSE(read_options(arguments, table));
}

TEST(options, give_the_timeout_in_minutes) {
    set_input_timeout("5");
    di_set_timeout();
    EXPECT_EQ(alarm(0), 300u);
    di_reset_timeout();
    input_timeout = 0;
}
