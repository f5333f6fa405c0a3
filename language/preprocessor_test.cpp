/*
 * Runs the preprocessor over small sources in a folder of its own and compares output and reports
 * with expected texts. Each case goes through result_of, which writes the source, preprocesses it
 * and returns the output without folder names. Error texts gather in one global string, which the
 * fixture fills through the printing hook and result_of empties before a run. The fixture also
 * turns the end of the program into a thrown int, so a test can watch for it.
 */
#include "language/preprocessor.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "language/compile_messages.h"
#include "language/scanner.h"
#include "lib/program_hooks.h"

static std::string reports;

namespace {

class preprocessor_test : public testing::Test {
  protected:
    void SetUp() override {
        std::filesystem::create_directories(folder + "inc");
        err_print = [](std::string_view text) { reports += text; };
        one_line_error = true;
        saved = hooks;
        // Ending the program becomes an exception of type int; it passes through preprocess and
        // result_of up to the test.
        hooks.tidy_up = [](int status) { throw status; };
    }
    void TearDown() override {
        std::filesystem::remove_all(folder);
        one_line_error = false;
        errflg = error_cnt = 0;
        hooks = saved;
    }
    // The stream is a temporary, so the file is closed and complete before the next statement
    // reads it.
    void write(const std::string& name, const std::string& text) { std::ofstream(folder + name) << text; }

    // The output without the mark of its first line.
    std::string result_of(const std::string& source) {
        reports.clear();
        write("prog.spl", source);
        preprocessor work;
        work.include_directories = {folder + "inc"};
        preprocess(work, held_file(folder + "prog.spl"));
        // Without a line end find gives npos, and npos + 1 is 0: the whole output stays.
        std::string output = work.output.substr(work.output.find('\n') + 1);
        for (std::size_t at; (at = output.find(folder)) != std::string::npos;)
            output.erase(at, folder.size());
        return output;
    }

    // The process id keeps test programs that run at the same time out of each other's folder.
    const std::string folder = testing::TempDir() + "preprocessor_test." + std::to_string(getpid()) + "/";
    program_hooks saved;
};

}  // namespace

TEST_F(preprocessor_test, replaces_macros_and_keeps_lines) {
    // A #define leaves an empty line, and so does a line joined to the one before. A macro isn't
    // replaced again inside its own replacement: A gives B, B gives A, and there it stops.
    const struct {
        const char *source, *output;
    } cases[] = {
        {"#define LIMIT 10 // ten\nx = LIMIT, -LIMIT LIMITS MY-LIMIT", "\nx = 10, -10 LIMITS MY-LIMIT\n"},
        {"#define A 1\n'A' \"it's A\" A // don't A\nA", "\n'A' \"it's A\" 1 // don't A\n1\n"},
        {"#define A 1\nhttp://A 3'A' A", "\nhttp://1 3'A' 1\n"},
        {"#define ADD(a, b) (a + b)\nADD(x, ADD(1, ',')) ADD", "\n(x + (1 + ',')) ADD\n"},
        {"#define A B\n#define B A\nA B", "\n\nA B\n"},
        {"#define A (A * 2)\n#define F(x) x + 1\n#define G(x) F(x)\nF(A) G(F(A))",
         "\n\n\n(A * 2) + 1 (A * 2) + 1 + 1\n"},
        {"#define F(x) x + 1\n#define CALL(f) f(2)\nCALL(F)", "\n\n2 + 1\n"},
        {"#define F(x) x + 1\n#define G F\n#define H G\nG(2) -H (3) G H(G)(4)",
         "\n\n\n2 + 1 -3 + 1 F F + 1(4)\n"},
        {"#define LONG one \\\n two\nLONG", "\n\none  two\n"},
        {"a \\\nb\r\nc // \\\nd", "a b\n\nc // \\\nd\n"},
        {"a /* don't\n# no directive\n*/ b '/* text */'", "a \n\n  b '/* text */'\n"},
        {"#define A 1\n#undef A\nA", "\n\nA\n"},
        {"\xEF\xBB\xBF#define A 1\nA", "\n1\n"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(result_of(c.source), c.output);
        EXPECT_EQ(reports, "") << c.source;
    }
    const std::string long_line(3 << 20, '.');
    // EXPECT_EQ would print both texts of 3 MB when they differ.
    EXPECT_TRUE(result_of(long_line) == long_line + '\n');
}

TEST_F(preprocessor_test, keeps_the_parts_whose_conditions_hold) {
    // 10 - 4 - 3 must count from the left: that is 3, so != 3 fails; from the right it would be 9
    // and hold. The divisions by NONE, which is 0, stand where the left side has already decided.
    const struct {
        const char* condition;
        bool holds;
    } cases[] = {
        {"#if VERSION >= 65 && VERSION < 70", true},
        {"#if defined(VERSION) && !defined NONE", true},
        {"#if NONE || 2 + 3 * 4 == 14 && (7 % 4) == 3", true},
        {"#if 10 - 4 - 3 != 3 || -1 > 0", false},
        {"#if NONE != 0 && 100 / NONE > 5", false},
        {"#if !NONE || 7 % (1 && NONE)", true},
        {"#ifdef NONE", false},
        {"#ifdef VERSION of the release", true},
        {"#ifndef NONE", true},
    };
    for (const auto& c : cases) {
        const std::string source =
            std::string("#define VERSION 65\n") + c.condition + "\nyes\n#else\nno\n#endif";
        EXPECT_EQ(result_of(source), c.holds ? "\n\nyes\n\n\n\n" : "\n\n\n\nno\n\n") << c.condition;
        EXPECT_EQ(reports, "");
    }
    EXPECT_EQ(
        result_of(
            "#if 0\n#if 1\na\n#else\nb\n#endif\n#include \"none\"\n#elif 1\nc\n#elif 1\nd\n#else\ne\n#endif"),
        "\n\n\n\n\n\n\n\nc\n\n\n\n\n\n");
    EXPECT_EQ(reports, "");
}

TEST_F(preprocessor_test, includes_files_and_marks_where_lines_come_from) {
    write("beside.inc", "one\n");
    // The same name means another file here: the folder of the including file comes before the
    // include directories.
    write("inc/further.inc", "#include \"beside.inc\"\n#define TWO 2\n");
    write("inc/beside.inc", "other\n");
    EXPECT_EQ(result_of("a\n#include \"beside.inc\"\n#include 'further.inc'\nTWO"),
              "a\n# 1 \"beside.inc\"\none\n# 3 \"prog.spl\"\n"
              "# 1 \"inc/further.inc\"\n# 1 \"inc/beside.inc\"\nother\n# 2 \"inc/further.inc\"\n\n"
              "# 4 \"prog.spl\"\n2\n");
    EXPECT_EQ(reports, "");
}

TEST_F(preprocessor_test, reports_what_is_wrong_and_never_hangs) {
    // A0 is two words and each further macro doubles that, so A59 would be 2^60 words; replacing
    // has to give up with a report.
    std::string doubling = "#define A0 x x\n";
    for (int i = 1; i < 60; ++i) {
        const std::string before = "A" + std::to_string(i - 1);
        doubling += "#define A" + std::to_string(i) + " " + before + " " + before + "\n";
    }
    const struct {
        std::string source;
        const char* report;
    } cases[] = {
        {"#include \"none.inc\"", "Can't open include file - none.inc"},
        {"#include none.inc", "Name of include file expected - none.inc"},
        {"#inculde \"x\"", "Directive is invalid or not known - inculde"},
        {"#if 1 +\n#endif", "Invalid condition - 1 +"},
        {"#if (0 && 1) || 1 / 0\n#endif", "Invalid condition - (0 && 1) || 1 / 0"},
        {"#ifdef\n#endif", "Invalid condition"},
        {"#if " + std::string(100000, '(') + "\n#endif", "Invalid condition - ((("},
        {"#if 1\n", "#endif missing"},
        {"#else", "Directive without #if - else"},
        {"/* open", "Comment is not closed"},
        {"#define 1 2", "Invalid macro definition - 1 2"},
        {"#define F(a) a\nF(1", "Invalid use of a macro - F(1"},
        {"#define F(a) a\nF(1, 2)", "Invalid use of a macro - F(1, 2)"},
        {doubling + "A59", "Invalid use of a macro - A59"},
    };
    for (const auto& c : cases) {
        result_of(c.source);
        EXPECT_TRUE(reports.starts_with(std::string("ERROR  ") + c.report)) << reports.substr(0, 100);
        EXPECT_NE(errflg, 0);
        // Cleared so that the next case has to set it itself.
        errflg = 0;
    }
    one_line_error = false;
    // The reports of the table above don't count towards the limit.
    error_cnt = 0;
    EXPECT_THROW(result_of("#include \"prog.spl\"\n#include \"prog.spl\""), int) << "after forty reports";
}
