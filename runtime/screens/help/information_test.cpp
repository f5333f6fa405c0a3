/*
 * Checks the two texts of the information window that are cut to size: the parameter list, whole
 * in 66 columns but ending in dots in 25, and the version.
 */
#include "runtime/screens/help/information.h"
#include "runtime/program/command_words.h"

#include <gtest/gtest.h>

TEST(information, numbers_the_parameters_that_fit) {
    const std::string parameters[] = {"a", "bb", "a long third one"};
    EXPECT_EQ(fmt_param_list(parameters, 66), " 1) a  2) bb  3) a long third one");
    EXPECT_EQ(fmt_param_list(parameters, 25), " 1) a  2) bb  ...");
}

TEST(information, shows_only_the_revision_of_a_header_line) {
    EXPECT_EQ(shown_version("$Header: /src/orders.spl,v 1.42 2020/01/01 $"), "1.42");
    EXPECT_EQ(shown_version("2.4, patched"), "2.4, patched");
}
