#include "language/compile_messages.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <fstream>
#include <sstream>

#include "language/scanner.h"
#include "lib/program_hooks.h"

static std::string shown;

namespace {

class compile_messages : public testing::Test {
  protected:
    void SetUp() override {
        shown.clear();
        err_print = [](std::string_view text) { shown += text; };
        saved = hooks;
        hooks.tidy_up = [](int status) { throw status; };
        errflg = error_cnt = 0;
        open_text("src/../prog.spl", "alpha\nbeta\nIF gamma");
    }
    void TearDown() override {
        close_err_file();
        gw_err_file.clear();
        one_line_error = no_warnings = no_informational = false;
        errflg = error_cnt = 0;
        hooks = saved;
    }
    program_hooks saved;
};

}  // namespace

static std::string contents(const std::string& path) {
    std::ostringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

TEST_F(compile_messages, name_the_word_and_line_that_caused_them) {
    getword();
    getword();
    EXPECT_EQ(outerr(ce_syntax), -1);
    EXPECT_EQ(shown, "\nprog.spl, line 2: ERROR  Syntax error - 'beta'");
    shown.clear();
    getword();  // IF ends the statement, so it will come again: the word before it is to blame
    EXPECT_EQ(warning(ce_syntax), 0);
    EXPECT_EQ(shown, "\nprog.spl, line 2: WARNING  Syntax error - 'beta'");
    shown.clear();
    errword = "customer";
    EXPECT_EQ(inform(ce_object_not_in_dictionary), 0);
    EXPECT_EQ(shown, "\nprog.spl, line 3: INFO  Object not defined in dictionary - 'customer'");
    EXPECT_EQ(errflg, 2);
    EXPECT_EQ(error_cnt, 1);
}

TEST_F(compile_messages, name_the_include_whose_last_word_is_to_blame) {
    open_text("", "#7 \"part.inc\"\nbeta\n#3 \"prog.spl\"\nIF");
    getword();
    getword();
    warning(ce_syntax);
    EXPECT_EQ(shown, "\n\"part.inc\", line 7: WARNING  Syntax error - 'beta'");
}

TEST_F(compile_messages, name_the_source_as_the_user_finds_it) {
    const struct {
        const char *source, *shown;
    } cases[] = {{"\"src/../prog.spl\"", "\"prog.spl\""}, {"\"../a/./prog.spl\"", "\"../a/prog.spl\""}};
    for (const auto& c : cases) {
        shown.clear();
        gw_source = c.source;
        warn_msg("Free text");
        EXPECT_EQ(shown, std::string("\n") + c.shown + ", WARNING  Free text");
    }
}

TEST_F(compile_messages, stop_after_forty_errors) {
    getword();
    for (int i = 0; i < 40; ++i) outerr(ce_syntax);
    shown.clear();
    EXPECT_THROW(err_msg("Free text"), int);
    EXPECT_EQ(shown, "\nprog.spl, line 1: ERROR  Free text\nError limit exceeded - aborting");
    EXPECT_THROW(aborterr(ce_expression_too_complex), int);
    EXPECT_EQ(errflg, -1);
}

TEST_F(compile_messages, are_kept_in_the_error_file) {
    const std::string path = testing::TempDir() + "compile_messages_test.err";
    std::remove(path.c_str());
    gw_err_file = path;
    getword();
    warn_msg("One", "x");
    err_msg("Two", std::string_view("\0", 1));  // as SPACE is
    close_err_file();
    EXPECT_EQ(contents(path), "prog.spl, line 1: WARNING  One - 'x'\nprog.spl, line 1: ERROR  Two\n");
    std::remove(path.c_str());
}

TEST_F(compile_messages, can_be_short_or_suppressed) {
    one_line_error = true;
    for (int i = 0; i < 50; ++i) shown.clear(), outerr_ex(ce_syntax, "xyz");
    EXPECT_EQ(shown, "ERROR  Syntax error - xyz");
    shown.clear();
    no_informational = true;
    inform_msg("quiet");
    EXPECT_EQ(shown, "");
    warn_msg("loud");
    EXPECT_EQ(shown, "WARNING  loud");
    no_warnings = true;
    warn_msg("loud");
    EXPECT_EQ(shown, "WARNING  loud");
}
