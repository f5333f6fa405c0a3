/*
 * Compiles short statements and compares what comes out: operands of the generated operation, a
 * listing of the code, or the messages. Tables of cases drive the tests, and a row that fails
 * prints its source text. Where operands are checked the path is the same: build a test_source,
 * find the operation by its code, then read a place in it or in the record it points to. The
 * expected flags are plain numbers instead of the named constants, so a constant that changes its
 * value shows up here.
 */
#include <gtest/gtest.h>

#include "tests/support/statement_test_source.h"

// A statement that doesn't compile gives its messages in place of the spec, so a failing row shows
// the reason and no operation is looked up.
static std::string spec_of(const std::string& statement, int code) {
    test_source source(with_objects(statement));
    if (!source.good()) return test_messages;
    const std::uint32_t spec = source.table.get(find_operation(source, code), op_database_operands::record);
    return text_format("%x index %d fields %d", source.table.get(spec, index_spec::flags),
                       source.table.get(spec, index_spec::index),
                       source.table.get(spec, index_spec::key_fields));
}

// The flags are bits in hex, and every row carries the 800 that init_index sets. The row with LAST
// KEY shows how they add up: ON INDEX town names one of the three parts of index 2, which gives
// 1000 and a count of 1, LAST adds 20, and KEY adds 8000 because its one value fills that count,
// so 9820. A count of 0 stands for the whole key. In the row with DIFFERENT, ON INDEX first stores
// 2 and fin_index then replaces it by 1.
TEST(database_statements, say_how_they_reach_a_record) {
    const struct {
        int code;
        const char *statement, *spec;
    } cases[] = {
        {op_get, "GET cust", "800 index 1 fields 0"},
        {op_get, "GET log1", "801 index 1 fields 0"},
        {op_get, "GET cust KEY IS 5 LOCK", "8840 index 1 fields 0"},
        {op_get, "GET cust CURRENT", "880 index 0 fields 0"},
        {op_get, "GET cust ON INDEX 2 KEY \"x\"", "1800 index 2 fields 1"},
        {op_get, "GET cust ON INDEX town LAST KEY \"x\"", "9820 index 2 fields 1"},
        {op_get, "GET cust ON INDEX town code DESC zip NEXT", "801 index 2 fields 0"},
        {op_get, "GET cust ON INDEX town code NEXT DIFFERENT town", "1809 index 2 fields 1"},
        {op_get, "GET cust ON INDEX 2 KEY \"x\" 5 \"y\"", "8800 index 2 fields 0"},
        {op_get, "GET cust KEY 5 LOOK-UP", "c800 index 1 fields 0"},
        {op_position, "POSITION cust", "801 index 1 fields 0"},
        {op_position, "POSITION AFTER cust KEY IS 5", "a00 index 1 fields 0"},
        {op_position, "POSITION AFTER cust ON INDEX 2 KEY IS \"x\"", "1a00 index 2 fields 1"},
        {op_position, "POSITION BEFORE cust", "801 index 1 fields 0"},
        {op_position, "POSITION log1 FIRST", "810 index 1 fields 0"},
    };
    for (const auto& test : cases) EXPECT_EQ(spec_of(test.statement, test.code), test.spec) << test.statement;
}

// `place` says which operand to read, so one table can cover operations whose operands differ in
// layout. Statements that share an operation are told apart by the flags: SAVE and PUSH both give
// op_save, with 0 and 1.
TEST(database_statements, store_their_clauses) {
    const struct {
        int code;
        be16_at place;
        const char* statement;
        int flags;
    } cases[] = {
        {op_close, op_database_operands::flags, "CLOSE cust AND REMOVE", 1},
        {op_close, op_database_operands::flags, "CLOSE ALL LOCAL", 2},
        {op_unlock, op_object_operands::flags, "UNLOCK ALL LOCAL", 2},
        {op_save, op_object_operands::flags, "SAVE cust", 0},
        {op_save, op_object_operands::flags, "PUSH cust", 1},
        {op_restore, op_object_operands::flags, "POP cust LEAVING ALL", 3},
        {op_restore, op_object_operands::flags, "RESTORE town zip FROM cust", 4},
        {op_update, op_update_operands::flags, "UPDATE * IN cust LOCK", 0x40},
        {op_begin, op_database_operands::flags, "BEGIN WORK LEAVING cust, log1 FREE-LOCKS", 3},
        {op_begin, op_database_operands::flags, "TRANSACTION BEGIN ON cust", 0},
        {op_locking_method, op_locking_method_operands::method, "LOCK-METHOD IS WAIT", 2},
        {op_audit, op_audit_operands::flags, "AUDIT OFF", 1},
    };
    for (const auto& test : cases) {
        test_source source(with_objects(test.statement));
        // Ends the test at a statement that doesn't compile, since the look-up below needs an
        // operation to find.
        ASSERT_TRUE(source.good()) << test_messages;
        EXPECT_EQ(source.table.get(find_operation(source, test.code), test.place), test.flags)
            << test.statement;
    }
}

// TRUNCATE alone gives 20, but 28 with FILE IS, because TEMPORARY is then assumed and brings its
// own bit. An INFO message doesn't stop the compilation, so the flags are compared in those rows
// too. PRIVATE passes here next to CREATE, while the refusals further down reject it on its own.
TEST(database_statements, open_files_in_the_way_their_clauses_say) {
    const struct {
        const char* clauses;
        int flags;
        const char* messages;
    } cases[] = {
        {"cust LOCK READ-ONLY", 0x003, ""},
        {"cust TRUNCATE FILE IS \"x\"", 0x028, "INFO  TEMPORARY assumed for TRUNCATE with FILE IS - 'cust'"},
        {"cust TRUNCATE", 0x020, "INFO  PERMANENT assumed for TRUNCATE without FILE IS - 'cust'"},
        {"cust PRIVATE CREATE INDEX-ON-CLOSE", 0x190, ""},
        {"temp1 PERMANENT TRUNCATE", 0x020, "INFO  PERMANENT ignored for MEMORY files - 'permanent'"},
    };
    for (const auto& test : cases) {
        const std::string text = with_objects(std::string("OPEN ") + test.clauses);
        EXPECT_EQ(messages_of(text), test.messages) << test.clauses;
        test_source source(text);
        const std::uint32_t record =
            source.table.get(find_operation(source, op_open), op_database_operands::record);
        EXPECT_EQ(source.table.get(record, open_rec::flags), test.flags) << test.clauses;
    }
}

// The number behind # is that of the operation before the one to go on with. So success #4 in the
// first listing goes on at 5, behind the error block. In the second it also goes on at 5, now the
// start of the ELSE part, while the error block ends with jump #5 and goes on at 6.
TEST(database_statements, go_on_behind_the_error_block_when_they_succeed) {
    const struct {
        const char *statements, *listing;
    } cases[] = {
        {"INSERT cust ON ERROR 100 -5 SET n = 1 SET n = 2 END-ON SET n = 3",
         "1 set n to 0\n2 insert cust success #4\n3 set n to 1\n4 set n to 2\n5 set n to 3\n"},
        {"DELETE cust NO-WARNINGS ON ERROR SET n = 1 ELSE SET n = 2 END SET n = 3",
         "1 set n to 0\n2 delete cust success #4\n3 set n to 1\n4 jump #5\n5 set n to 2\n6 set n to 3\n"},
    };
    for (const auto& test : cases)
        EXPECT_EQ(test_source(with_objects(test.statements)).listing(), test.listing) << test.statements;
}

// Several messages of one statement are joined by a semicolon. GET log1 KEY 5 has two because
// keyis reports the file type and still goes on to the key. NEXT and KEY are tried in both orders,
// as the one that comes second must be refused.
TEST(database_statements, refuse_clauses_that_contradict_each_other) {
    constexpr const char* duplicate = "ERROR  Duplicate or incompatible clause - ";
    const struct {
        const char* statement;
        std::string messages;
    } cases[] = {
        {"OPEN cust TEMPORARY PERMANENT", duplicate + std::string("'permanent'")},
        {"OPEN cust PRIVATE", duplicate + std::string("'private'")},
        {"CLOSE ALL REMOVE", duplicate + std::string("'remove'")},
        {"POSITION AFTER cust FIRST", duplicate + std::string("'first'")},
        {"GET cust NEXT KEY IS 5", duplicate + std::string("'key'")},
        {"GET cust KEY IS 5 NEXT", duplicate + std::string("'next'")},
        {"GET cust LOCK LOOK-UP", duplicate + std::string("'look-up'")},
        {"GET cust ON ERROR 111 SET n = 1 END-ON ON ERROR 107 SET n = 2 END-ON",
         duplicate + std::string("'error'")},
        {"GET cust PREV", "WARNING  Clause not supported on relational databases - 'prev'"},
        {"GET cust NO-WARNINGS PREV", ""},
        {"GET log1 KEY 5",
         "ERROR  I/O operation invalid for object's file type - 'key'; "
         "ERROR  Key values not compatible with key format required - 'key'"},
        {"GET cust KEY \"x\"", "ERROR  Key values not compatible with key format required - 'x'"},
        {"GET cust ON INDEX 3", "ERROR  No such index for object - '3'"},
        {"GET cust ON INDEX town code DESC KEY \"x\" 5 \"y\"",
         "ERROR  Key values not compatible with key format required - 'y'"},
        {"GET cust LAST KEY 5", "ERROR  Cannot specify full key unless last field is alpha - '5'"},
        {"GET cust ON INDEX town code DESC LAST KEY \"x\" 5",
         "ERROR  Cannot specify full key unless last field is alpha - '5'"},
        {"GET cust ON INDEX 2 NEXT SAME code",
         "ERROR  Only leading key fields allowed for SAME/DIFF - 'code'"},
        {"GET town FROM log1", "ERROR  Field not defined in object - 'town'"},
        {"GET town zip cust", "ERROR  Field not defined - 'cust'"},
        {"INSERT cust LOCK", "ERROR  Must use GET to maintain locks - 'lock'"},
        {"INSERT 5", "ERROR  Object name expected - '5'"},
        {"SERIAL cust town", "ERROR  Field must be numeric - 'town'"},
        {"INITIALISE cust LEAVING town txt", "ERROR  Field not contained in object - 'txt'"},
        {"COMMIT", "ERROR  Syntax error - 'commit'"},
        {"AUDIT OFF cust TO \"x\"", "ERROR  Invalid clause - 'to'"},
        {"INSERT cust ON ERROR SET n = 1",
         "ERROR  Incorrect nesting of conditional statements - 'end-procedure'; "
         "ERROR  END-ON missing - 'end-procedure'"},
    };
    for (const auto& test : cases)
        EXPECT_EQ(messages_of(with_objects(test.statement)), test.messages) << test.statement;
}
