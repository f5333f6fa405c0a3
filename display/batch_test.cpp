// Batch runs: texts and messages on standard output, no user.
#include <gtest/gtest.h>

#include <stdexcept>

#include "display/internal.h"

namespace {

class batch : public testing::Test {
  protected:
    void SetUp() override {
        _batched = 1;
        hooks.tidy_up = [](int status) { throw std::runtime_error("ended " + std::to_string(status)); };
        testing::internal::CaptureStdout();
    }
    void TearDown() override {
        end_disp_int();
        _batched = 0;
    }
    static std::string output() {
        end_disp_int();
        std::fflush(stdout);
        return testing::internal::GetCapturedStdout();
    }
};

}  // namespace

TEST_F(batch, prints_each_screen_row_on_one_line) {
    di_window* window = define_window(nullptr, 0, 10, 60, 2, 3);
    EXPECT_EQ(activate_window(window, "Title"), 0);
    disp_text(window, 0, 1, 0, "one");
    disp_text(window, 0, 1, 8, "two");
    disp_text(window, 0, 1, 2, "left of it");
    disp_text(window, 0, 5, 0, "lower");
    disp_clear(window);
    disp_box(window, 0, 0, 0, 5, 5);
    disp_beep();
    EXPECT_EQ(output(), "   one     two\n     left of it\n   lower\n");
}

TEST_F(batch, prints_messages_on_lines_of_their_own) {
    disp_text(nullptr, 0, 1, 0, "text");
    message("%d records", 5);
    info_str("done");
    disp_text(nullptr, 0, 3, 30, "text");
    EXPECT_EQ(output(), "text\n5 records\ndone\n" + std::string(30, ' ') + "text\n");
}

TEST_F(batch, a_program_without_output_prints_nothing) {
    EXPECT_EQ(ackmsg(), -1);
    EXPECT_EQ(press_return(nullptr), -1);
    init_disp_int();
    EXPECT_EQ(output(), "");
}

TEST_F(batch, the_51st_input_call_ends_the_program) {
    char text[10] = "x";
    for (int call = 0; call < 50; call++)
        EXPECT_EQ(call % 2 ? di_input_char(nullptr) : di_input(nullptr, 0, 0, 0, text, 5), -1);
    EXPECT_THROW(di_button(nullptr, 0), std::runtime_error);
    EXPECT_EQ(di_button(nullptr, 0), -1);  // counted anew
    EXPECT_EQ(output(), "");
}
