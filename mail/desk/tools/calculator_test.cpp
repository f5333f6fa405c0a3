#include "mail/desk/tools/calculator.h"

#include <gtest/gtest.h>

#include <string_view>
#include <utility>

TEST(calculator, applies_operators_in_the_order_typed) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"7+5=", "12"},
        {"7+5=*2=", "24"},
        {"7+5=3+1=", "4"},
        {"1/3=", "0.33333333"},
        {"2.5+2.5=", "5"},
        {"10/0=", "10"},
        {"100=", "100"},
        {"6+*2=", "12"},
        {"6*-2=", "-12"},
        {"-4=", "-4"},
        {"0*-5=", "0"},
        {"1x23<", "12"},
        {"123456789012345678901", "12345678901234567890"},
        {"100000000000*100000000000=", "1.000000000000e+22"},
        {"58954419.33+768.23=", "58955187.56"},
        {"376368397.14-376368397=", "0.14"},
        {"376368397654.14+0.01=", "376368397654.15"},
        {"1000000000*1000000000=", "1000000000000000000"},
    };
    for (const auto& [keys, shown] : cases) {
        calculator machine;
        for (const char key : keys) key == '<' ? machine.rub_out() : machine.press(key);
        EXPECT_EQ(machine.display(), shown) << keys;
    }
}
