/*
 * Compiles small sources and checks either the tables that come out or the messages. The first
 * test reads objects back through layout and keys, which turn linked records into short strings.
 * The other two run lists of cases through messages_of and compare the full text, so a message too
 * many fails just like a missing one.
 */
#include <gtest/gtest.h>

#include "tests/support/statement_test_source.h"

// Shows each field as name@offset in record order, then the record size, as in "f@0 g@10 16".
static std::string layout(const test_source& source, std::string_view name) {
    const table_view& table = source.table;
    const std::uint32_t object = find_object(source, name);
    std::string shown;
    for (std::uint32_t link :
         table_list(table, table.get(object, object_rec::o_fldobj), fldobj_rec::fo_fldobj)) {
        const std::uint32_t field = table.get(link, fldobj_rec::fo_field);
        shown += std::string(table.text(table.get(field, field_rec::f_name))) + '@' +
                 std::to_string(table.get(link, fldobj_rec::fo_offs)) + ' ';
    }
    return shown + std::to_string(table.get(object, object_rec::o_recsize));
}

// Shows each key as number:flags and its fields, with a minus before a descending one, as in "2:0
// -f; ".
static std::string keys(const test_source& source, std::string_view name) {
    const table_view& table = source.table;
    std::string shown;
    for (std::uint32_t key :
         table_list(table, table.get(find_object(source, name), object_rec::o_keylist), key_rec::next)) {
        shown += std::to_string(table.get(key, key_rec::number)) + ':' +
                 std::to_string(table.get(key, key_rec::flags));
        for (std::uint32_t part : table_list(table, table.get(key, key_rec::parts), key_part_rec::next)) {
            shown += table.get(part, key_part_rec::descending) ? " -" : " ";
            shown += table.text(table.get(table.get(part, key_part_rec::field), field_rec::f_name));
        }
        shown += "; ";
    }
    return shown;
}

TEST(objects, records_and_keys_are_laid_out_in_source_order) {
    test_source source(
        "OBJECT a FILE IS \"cust\" TYPE IS INDEXED VERSION \"3\" RECORD f PIC X(10) g PIC 9(4) OCCURS 3 "
        "END-RECORD "
        "KEY IS f UNIQUE COMPRESS KEY f DESC\n"
        "OBJECT b LIKE a NO-JOINS\n"
        "OBJECT x TYPE EXTERNAL RECORD f END-RECORD\n"
        "PROCEDURE main SET f = \"x\" END-PROCEDURE");
    ASSERT_TRUE(source.good()) << test_messages;
    const table_view& table = source.table;
    const std::uint32_t a = find_object(source, "a"), b = find_object(source, "b"),
                        x = find_object(source, "x");
    // f takes bytes 0 to 9, and g follows with 3 occurrences of 2 bytes each, which makes 16.
    EXPECT_EQ(layout(source, "a"), "f@0 g@10 16");
    EXPECT_EQ(layout(source, "b"), "f@0 g@10 16");
    // UNIQUE and COMPRESS together give the flags 5. The second key has no options, and its DESC
    // shows as the minus.
    EXPECT_EQ(keys(source, "a"), "1:5 f; 2:0 -f; ");
    EXPECT_EQ(keys(source, "b"), keys(source, "a"));
    EXPECT_EQ(table.get(b, object_rec::o_like), a);
    // The copied object has the same layout but must not share the model's buffer.
    EXPECT_NE(table.get(b, object_rec::o_record), table.get(a, object_rec::o_record));
    // b has no RECORD clause, so fields_complete came from a, while no_joins is its own.
    EXPECT_EQ(table.get(b, object_rec::o_flags), object_rec::fields_complete | object_rec::no_joins);
    EXPECT_EQ(table.text(table.get(b, object_rec::o_file)), "cust");
    EXPECT_EQ(table.get(a, object_rec::o_version), '3');
    EXPECT_EQ(table.get(x, object_rec::o_separator), '|');
    // The last object with joins is where a field lives.
    EXPECT_EQ(table.get(find_field(source, "f"), field_rec::f_addr), table.get(x, object_rec::o_record));
    // b also holds g but is NO-JOINS, and x doesn't hold it, so g stays in the record of a at its
    // offset 10.
    EXPECT_EQ(table.get(find_field(source, "g"), field_rec::f_addr), table.get(a, object_rec::o_record) + 10);
    EXPECT_EQ(table.header(op_header::h_nobjects), 3);
}

// Each case is one source with the messages it must give, in order. An empty text means that the
// source has to compile without a word. Several cases come in pairs around a limit, such as a last
// field of 33 or 34 characters for the longest record in a logged transaction.
TEST(objects, faulty_definitions_are_reported) {
    // One field more than a key may have.
    const std::string nine = "a b c d e f g h i";
    const std::string record =
        " RECORD a PIC 9 b PIC 9 c PIC 9 d PIC 9 e PIC 9 f PIC 9 g PIC 9 h PIC 9 i PIC 9 END-RECORD ";
    std::string seventeen_keys;
    // One key more than an object may have. They are all equal, but the case uses a memory object,
    // for which equal keys draw no warning.
    for (int i = 0; i < 17; i++) seventeen_keys += " KEY a";
    const struct {
        std::string source, messages;
    } cases[] = {
        {"OBJECT 5" + record,
         "ERROR  Object name expected - '5'; ERROR  Incorrect nesting of conditional statements - "
         "'end-record'; ERROR  Field not defined - 'a'"},
        {"OBJECT o TYPE TEXT RECORD a PIC 9 b PIC X(1000) OCCURS 5 END-RECORD",
         "ERROR  Record size for object is invalid - 'end-record'; ERROR  No fields defined for object - "
         "'end-record'"},
        {"OBJECT o TYPE TEXT" + record + "KEY a", "ERROR  File cannot have keys - 'a'"},
        {"OBJECT o" + record + "KEY a TYPE TEXT", ""},
        {"OBJECT o TYPE MEMORY" + record, "ERROR  No keys defined for object - 'end-record'"},
        {"OBJECT o TYPE MEMORY" + record + "KEY " + nine, "ERROR  Incorrect number of fields in key - 'i'"},
        {"OBJECT o TYPE MEMORY" + record + seventeen_keys, "ERROR  Too many keys defined - 'key'"},
        {"OBJECT o TYPE INDEXED" + record + "KEY a b KEY b DESC KEY b KEY a KEY b a KEY b UNIQUE",
         "WARNING  No file can have the same key twice - 'b'"},
        {"OBJECT o TYPE INDEXED" + record + "KEY a KEY b KEY b DB-INDEX-ONLY", ""},
        {"FIELD z PIC 9 OBJECT o TYPE MEMORY" + record + "KEY z",
         "ERROR  Field not contained in object - 'z'"},
        {"OBJECT o FIELD-JOINS NO-JOINS TYPE TEXT" + record,
         "ERROR  Duplicate or incompatible clause - 'no-joins'"},
        {"OBJECT o TYPE EXTERNAL SEPARATOR IS \";;\"" + record, "ERROR  Invalid alpha literal string - ';;'"},
        {"OBJECT o TYPE CSV SEPARATOR \";\"" + record, "WARNING  Clause ignored - 'separator'"},
        {"OBJECT o TYPE FILE \"x\"" + record, "ERROR  Invalid TYPE - 'file'"},
        {"FIELD a PIC 9 OBJECT o LIKE o",
         "ERROR  Defining object as itself - 'o'; ERROR  No fields defined for object - 'o'"},
        {"FIELD a PIC 9 OBJECT o LIKE p",
         "ERROR  Object not defined in dictionary - 'p'; ERROR  No fields defined for object - 'p'"},
        {"OBJECT o TYPE TEXT RECORD a PIC 9 a END-RECORD", "ERROR  Field already defined in record - 'a'"},
        {"FIELD a PIC 9 OBJECT o TYPE TEXT RECORD a PIC X(5) END-RECORD",
         "ERROR  Field name already exists or defined - 'a'"},
        {"OBJECT o TYPE TEXT RECORD a PIC 9 DB-COLUMN-NAME \"x\" b PIC 9 DB-COLUMN-NAME \"x\" END-RECORD",
         "WARNING  DB column name used by another field in object - 'b'"},
        {"OBJECT o TYPE INDEXED RECORD a PIC 9 b PIC X(999) OCCURS 2 c PIC X(33) END-RECORD KEY a", ""},
        {"OBJECT o TYPE INDEXED RECORD a PIC 9 b PIC X(999) OCCURS 2 c PIC X(34) END-RECORD KEY a OBJECT p "
         "LIKE o",
         "WARNING  Record too long to be changed in a logged transaction - 'o'"},
        {"OBJECT o TYPE TEXT RECORD a PIC 9 PROCEDURE q END-PROCEDURE", "ERROR  END-RECORD missing - '9'"},
        {"OBJECT o TYPE TEXT" + record + "OBJECT o", "ERROR  Object already defined or referenced - 'o'"},
    };
    // The added procedure uses the field a, so a source has to define it, if need be by a FIELD
    // clause of its own. In the first case the record is never read, hence the extra message that
    // a isn't defined.
    for (const auto& test : cases)
        EXPECT_EQ(messages_of(test.source + "\nPROCEDURE main SET a = 1 END-PROCEDURE"), test.messages)
            << test.source;
}

// The notice is due if any path reaches UPDATE with a record that was read without LOCK. One
// unlocked branch of an IF is enough, but a path that leaves the loop by BREAK before the UPDATE
// doesn't count. UNLOCK ALL and a CALL without LEAVE-FILES-OPEN end a lock, while a later GET with
// LOOK-UP leaves it in force.
TEST(objects, unlocked_records_are_noticed_on_every_path) {
    constexpr const char* notice = "INFO  Record may not be locked - 'cust'";
    const struct {
        const char* statements;
        // False means that no message at all may appear, not just that this notice is absent.
        bool noticed;
    } cases[] = {
        {"GET cust KEY 1 UPDATE cust", true},
        {"GET cust KEY 1 LOCK UPDATE cust", false},
        {"GET cust KEY 1 UPDATE cust NO-WARNINGS", false},
        {"GET cust KEY 1 LOCK GET cust KEY 1 LOOK-UP DELETE cust", false},
        {"IF n GET cust KEY 1 LOCK ELSE GET cust KEY 2 LOCK END-IF UPDATE cust", false},
        {"IF n GET cust KEY 1 LOCK ELSE GET cust KEY 2 END-IF UPDATE cust", true},
        {"WHILE n GET cust KEY 1 LOCK IF n GET cust KEY 2 BREAK END-IF UPDATE cust END-WHILE", false},
        {"IF n UNLOCK ALL END-IF UPDATE cust", true},
        {"GET cust KEY 1 LOCK CALL \"x\" UPDATE cust", true},
        {"GET cust KEY 1 LOCK CALL \"x\" LEAVE-FILES-OPEN UPDATE cust", false},
        {"GET temp1 KEY 1 UPDATE temp1", false},
        {"UPDATE cust", false},
    };
    // The statements alone name objects that they don't define; with_objects makes a whole source
    // of them.
    for (const auto& test : cases)
        EXPECT_EQ(messages_of(with_objects(test.statements)), test.noticed ? notice : "") << test.statements;
}
