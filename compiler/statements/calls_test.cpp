/*
 * Compiles small programs from strings and compares either the messages or the flags of the
 * emitted operation with what is expected. Most cases insert their statements into one fixed
 * program, whose routines are defined behind the calls, so both sides of the comparison between
 * call and definition are used. The library test compiles a library to disk first and then
 * programs that link it. The tables hold one case per row, and the case's source is printed when
 * it fails.
 */
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "compiler/output/emission.h"
#include "tests/support/statement_test_source.h"

// The statements go into `main`, ahead of the definitions of scr1 and arr, so the first call there
// is noted and the definition is compared with it. The calls in plain1 come behind the definitions
// and are compared with the declared fields. The variables are set first, so that the cases can
// use n, txt and list.
static std::string with_routines(const std::string& statements) {
    return "FIELD n PIC 9999 txt PIC X(5) list PIC 99 OCCURS 3\n"
           "PROCEDURE main SET n = 1 SET txt = \"x\" SET list = 1\n" +
           statements +
           "\nEND-PROCEDURE\n"
           "SCREEN scr1 PARAMETERS a PIC 9 b PIC X RETURNING c PIC 9 SET a = 1 SET c = 2 IF b = \"x\" END-IF "
           "END-SCREEN\n"
           "PROCEDURE arr PARAMETERS d PIC 99 OCCURS 3 IF d[1] END-IF END-PROCEDURE\n"
           "PROCEDURE plain1 DO arr PARAMETERS list DO scr1 PARAMETERS 1 \"x\" END-PROCEDURE\n"
           "PROCEDURE late1 DO plain1 DO late1 END-PROCEDURE";
}

// Checks the flags word that a DO ends up with. SHOW alone keeps its flag, while SHOW entry
// expects 0 because a second mode removes it. LOCAL, SUB-SCREEN and SAME together give 0x0A01,
// which is 0x0800 + 0x0200 + 0x0001.
TEST(calls, carry_flags_and_modes) {
    const struct {
        const char* call;
        int code, flags;
    } cases[] = {
        {"DO plain1 ONCE", op_do, 0x2000},
        {"DO plain1 SHOW", op_do, 0x1000},
        {"DO plain1 SHOW entry", op_do, 0},
        {"DO LOCAL plain1 SUB-SCREEN SAME", op_do, 0x0A01},
        {"DO scr1 ONCE INITIAL-MODE entry PARAMETERS n txt", op_do_with, 0x2000},
    };
    for (const auto& test : cases) {
        test_source source(with_routines(test.call));
        ASSERT_TRUE(source.good()) << test.call << test_messages;
        EXPECT_EQ(source.table.get(find_operation(source, test.code), op_do_operands::flags), test.flags)
            << test.call;
    }
}

// A wrong first call is not reported at the call but where the definition is read, so the quoted
// word often comes from there: DO arr PARAMETERS n names the 3 of OCCURS 3. The second row takes a
// result only in its second call, which is allowed.
TEST(calls, must_pass_what_the_routine_declares) {
    constexpr const char* mismatch = "ERROR  Parameter list mismatch - ";
    const struct {
        const char* calls;
        std::string messages;
    } cases[] = {
        {"DO scr1 PARAMETERS n txt RETURNING n DO scr1 PARAMETERS 5 \"x\"", ""},
        {"DO scr1 PARAMETERS 1 txt DO scr1 PARAMETERS n txt RETURNING n", ""},
        {"DO scr1", mismatch + std::string("'parameters'")},
        {"DO scr1 PARAMETERS n", mismatch + std::string("'x'")},
        {"DO scr1 PARAMETERS txt txt", "ERROR  Parameters not of correct type - '9'"},
        {"DO arr PARAMETERS list", ""},
        {"DO arr PARAMETERS n", "ERROR  Parameter has different field occurrence factor - '3'"},
        {"DO arr PARAMETERS list + 1", "ERROR  Invalid array parameter - '1'"},
        {"DO plain1 INITIAL-MODE entry SHOW", "ERROR  Syntax error - 'show'"},
        {"DO 5", "ERROR  Screen name expected - '5'"},
        {"DO nowhere", "ERROR  Screen/Procedure not defined - 'nowhere'"},
    };
    for (const auto& test : cases) {
        const std::string messages = messages_of(with_routines(test.calls));
        // One mistake can lead to further messages, so only the first is compared. Without a "; "
        // find returns npos and substr keeps the whole text, which also covers the empty one.
        const std::size_t first = messages.find("; ");
        EXPECT_EQ(messages.substr(0, first), test.messages) << test.calls << "\n" << messages;
    }
}

// Flags of -1 mark a statement that must be refused. The order of the words matters: NO-WAIT
// RETURNING n compiles, RETURNING n NO-WAIT does not.
TEST(calls, run_other_programs_and_commands) {
    const struct {
        const char* statement;
        int code, flags;
    } cases[] = {
        {"COMMAND \"ls\" PAUSE", op_command, 0x0004},
        {"CALL \"x\" PARAMETERS n txt + 1 EXTERNAL LEAVE-FILES-OPEN", op_call, -1},
        {"CALL \"x\" PARAMETERS n txt WAIT EXTERNAL", op_call, 0x0300},
        {"SPL \"x\" EXTERNAL LEAVE-FILES-OPEN HOME \"/\" MAX-PARAMS 5", op_call, 0x0080},
        {"CALL \"x\" NO-WAIT RETURNING n", op_call, 0x0001},
        {"ENQUIRY \"x\" SPOOL NO-PAUSE", op_enquire, 0x000A},
        {"COMMAND \"ls\" PAUSE NO-REFRESH", op_command, -1},
        {"SPL \"x\" SPOOL", op_call, -1},
        {"CALL \"x\" RETURNING n NO-WAIT", op_call, -1},
        {"CALL 5", op_call, -1},
    };
    // The number of texts that the fixed program has by itself. It has to be taken before the
    // loop, since each compilation there is measured against it.
    const int usual_texts = [] {
        const test_source plain(with_routines(""));
        return ti_count();
    }();
    for (const auto& test : cases) {
        test_source source(with_routines(test.statement));
        EXPECT_EQ(source.good(), test.flags >= 0) << test.statement << test_messages;
        // A refused statement has no operation to look at.
        if (!source.good()) continue;
        // The flags of these statements are not in the operation but in a record that it refers
        // to.
        const std::uint32_t record =
            source.table.get(find_operation(source, test.code), op_run_operands::record);
        EXPECT_EQ(source.table.get(record, run_rec::flags), test.flags) << test.statement;
        EXPECT_EQ(ti_count(), usual_texts) << test.statement << ": no name or folder is to be translated";
    }
}

namespace {

// A component library on disk, compiled from a text.
struct library_file {
    // The destructor removes the whole folder that holds this path and not just the file, so a
    // library needs a folder of its own.
    std::filesystem::path path;

    library_file(const std::filesystem::path& where, const std::string& text) : path(where) {
        test_source source(text);
        EXPECT_TRUE(source.good()) << test_messages;
        std::filesystem::create_directories(path.parent_path());
        std::ofstream file(path, std::ios::binary);
        // The code is written first and the data directly behind it, each with the length that the
        // table gives.
        file.write(reinterpret_cast<const char*>(source.table.code), source.table.code_length);
        file.write(reinterpret_cast<const char*>(source.table.data), source.table.data_length);
    }
    ~library_file() { std::filesystem::remove_all(path.parent_path()); }
};

}  // namespace

// Covers a routine taken from a library: its parameters are compared as for one of the program's
// own, a routine without EXPORT is not found, and NO-OVERRIDES forbids a second definition.
TEST(component_libraries, supply_the_routines_that_a_program_lacks) {
    const std::string directory = testing::TempDir() + "component_libraries_test";
    const library_file library(
        directory + "/common.op6",
        "PROCEDURE greet EXPORT NO-OVERRIDES PARAMETERS who PIC X(9) RETURNING n PIC 9 "
        "SET n = 1 IF who = \"x\" END-IF END-PROCEDURE PROCEDURE hidden1 END-PROCEDURE");
    // The folder has to be known before the first program with a LINK is compiled. It is unset at
    // the end so that later tests don't see it.
    setenv("KVX", directory.c_str(), 1);
    const message_case cases[] = {
        {"PROCEDURE main DO greet PARAMETERS \"x\" END", ""},
        {"PROCEDURE main DO greet PARAMETERS 5 END", "ERROR  Parameters not of correct type - 'greet:who'"},
        {"PROCEDURE main DO greet END", "ERROR  Parameter list mismatch - 'greet:who'"},
        {"PROCEDURE main DO greet PARAMETERS \"x\" 5 END", "ERROR  Parameter list mismatch - 'greet:who'"},
        {"PROCEDURE main DO hidden1 END", "ERROR  Screen/Procedure not defined - 'hidden1'"},
        {"PROCEDURE main DO greet END PROCEDURE greet EXPORT END",
         "ERROR  Overrides must be in a file the same name as the base component library - 'greet'; "
         "ERROR  You are not permitted to override this routine - 'greet'"},
    };
    for (const auto& test : cases)
        EXPECT_EQ(messages_of("LINK \"common\"\n" + std::string(test.source)), test.messages) << test.source;
    // A library that is missing doesn't stop the compilation, so the call of its routine is
    // reported too.
    EXPECT_EQ(messages_of("LINK \"other\" PROCEDURE main DO greet END"),
              "ERROR  Can't find component library - 'other'; ERROR  Screen/Procedure not defined - 'greet'");

    // With a single library linked, the routine must refer to the head of the program's library
    // list, and it keeps the export number from the library.
    test_source source("LINK \"common\" PROCEDURE main DO greet PARAMETERS \"x\" END");
    const std::uint32_t greet = find_routine(source, "greet");
    EXPECT_EQ(source.table.get(greet, screen_rec::s_library), source.table.header(op_header::h_libraries));
    EXPECT_EQ(source.table.get(greet, screen_rec::s_export), 1);
    unsetenv("KVX");
}
