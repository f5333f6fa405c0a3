/*
 * Compiles small sources and checks the operations table that results: how the two areas hand out
 * space, how translatable texts are kept, and which operations statements become. The area tests
 * call the allocators directly. The statement tests read back a listing or the collected messages,
 * and they share the global areas and options with the rest of the run, so they put back what they
 * change.
 */
#include "compiler/output/emission.h"

#include <gtest/gtest.h>

#include "tests/support/test_source.h"

TEST(areas, data_blocks_of_even_size_are_aligned) {
    // The odd sizes 1 and 3 follow each other at 0 and 1 and leave the break at 4. The next single
    // byte moves it to 5, so the block of 2 starts at the next multiple of four, 8, and ends at
    // 10.
    dsetbss(0);
    EXPECT_EQ(dgetbss(1), 0u);
    EXPECT_EQ(dgetbss(3), 1u);
    EXPECT_EQ(dgetbss(1), 4u);
    EXPECT_EQ(dgetbss(2), 8u);
    EXPECT_EQ(data_length(), 10u);
    dsetbss(0);
}

TEST(areas, a_program_may_fill_the_code_area_and_no_more) {
    test_source source(with_fields("PAUSE"));
    compiling_source = true;
    getbss(code_area_size - code_length());
    EXPECT_THROW(getbss(1), source_abandoned);
    compiling_source = false;
    EXPECT_NE(test_messages.find("FATAL  Exceeded maximum operations table limit"), std::string::npos);
}

TEST(texts, long_ones_end_with_a_nul_because_their_length_is_not_kept) {
    const std::string text(300, 'x');
    test_source source(with_fields("SET txt = TRANSLATE \"" + text + "\"") + "PROCEDURE p MESSAGE \"" + text +
                       "\"");
    // The two newest numbers belong to the SET and the MESSAGE text. A length of 0 in the entry
    // means that the text runs up to its NUL.
    for (int number = ti_count(); number > ti_count() - 2; number--) {
        EXPECT_EQ(code_text(ti_str_offs(number)), text);
        EXPECT_EQ(ti_table()[std::size_t(number) * text_item::size + text_item::length.at], 0);
    }
}

TEST(statements, targets_name_the_operation_to_go_on_behind) {
    test_source source(
        with_fields("IF a = 1 ELSE-IF b = 2 SET b = 3 ELSE SET b = 4 END-IF "
                    "SWITCH a CASE 1 2 SET b = 5 CASE 3 END-SWITCH "
                    "FOR a = 9 DOWN TO 1 STEP 2 IF b BREAK END END"));
    // The false branch of operation 1 names #2, the jump that ends the first branch, so a failed
    // test goes on with operation 3, the ELSE-IF. Numbers start again at 1 inside the braces,
    // where each chain is counted by itself.
    EXPECT_EQ(source.listing(),
              "1 if a 1 = false #2\n"
              "2 jump #6\n"
              "3 if b 2 = false #5\n"
              "4 set b to 3\n"
              "5 jump #6\n"
              "6 set b to 4\n"
              "7 switch a case #8 no case #11\n"
              "8 case next #11\n"
              "9 set b to 5\n"
              "10 jump #11\n"
              "11 case\n"
              "12 set a to 9\n"
              "13 while a 1 >= do {\n"
              "    1 if b 0 <> false #2\n"
              "    2 break\n"
              "} step {\n"
              "    1 set a to a 2 -\n"
              "}\n");
}

TEST(statements, nested_beyond_all_measure_end_the_source) {
    std::string nested;
    // Each IF without its END-IF stays open, far more of them than most_levels allows. The source
    // must end with one error, not one for each IF.
    for (int i = 0; i < 50000; i++) nested += "IF 1 ";
    test_source source(with_fields(nested));
    EXPECT_NE(test_messages.find("FATAL  Operations nested too deeply"), std::string::npos);
    EXPECT_EQ(error_cnt, 1);
}

TEST(statements, debug_information_marks_each_statement) {
    cmp_options.debug = true;
    test_source source(with_fields("IF a SET b = abs(a) END-IF EXIT"));
    // Reset before the expectation, so that later tests compile without markers.
    cmp_options.debug = false;
    EXPECT_EQ(source.listing(),
              "1 marker\n"
              "2 marker\n"
              "3 if a 0 <> false #5\n"
              "4 marker\n"
              "5 set b to (a) function-2/1\n"
              "6 marker\n"
              "7 marker\n"
              "8 exit\n");
}
