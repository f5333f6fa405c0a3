// Objects and fields of the dictionary, tried with dictionaries in memory. The functions here stand in for
// those of the library.
#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <utility>

#include "dbaccess/dictionary/dictionary.h"
#include "dbaccess/dictionary/dictionary_records.h"
#include "lib/values/value_format.h"
#include "tests/support/statement_test_source.h"

// The dictionary code reads this count; test_dictionaries sets it and puts it back to 0.
int num_dicts = 0, to_open = 0;
std::array<std::string, 3> dictname, dict_ver;
// Carries both question and answer. The caller fills in the key fields of one of its records, and
// the functions below overwrite that record with the one they find.
dictionary_records dict;

namespace {

using record_bytes = std::vector<std::uint8_t>;
// A run of bytes within a record, given by its offset and length.
struct key_part {
    std::size_t at, length;
};

// One file of each dictionary, its records in the order of their first key.
struct test_file {
    // Key numbers start at 1, so key n is keys[n - 1].
    std::vector<std::vector<key_part>> keys;
    std::array<std::map<std::string, record_bytes>, 3> records;
    // The lowest first key that next may still return, one for each dictionary.
    std::array<std::string, 3> position;

    // Joins the raw bytes of the parts in the order of the key. For the second key of layouts,
    // that is bytes 2 and 3 followed by bytes 0 and 1.
    std::string key_of(const std::uint8_t* record, int number) const {
        std::string key;
        for (const key_part& part : keys[number - 1])
            key.append(reinterpret_cast<const char*>(record) + part.at, part.length);
        return key;
    }
    // A record with the same first key is replaced. The tests depend on this when they enter cust
    // or town again with other values.
    void add(int dictionary, const auto& record) {
        records[dictionary][key_of(record.data(), 1)] = record_bytes(record.begin(), record.end());
    }
    // Returns the dictionary in which the record was found, or -1 with the buffer untouched. A
    // negative dictionary means all of them, and the lowest one wins: with two dictionaries, -1
    // tries 0 and then 1, while 1 tries only itself.
    int get(int dictionary, int number, auto& buffer) {
        for (int i = dictionary < 0 ? 0 : dictionary; i <= (dictionary < 0 ? num_dicts - 1 : dictionary); i++)
            for (const auto& [first_key, record] : records[i])
                if (key_of(record.data(), number) == key_of(buffer.data(), number)) {
                    std::copy(record.begin(), record.end(), buffer.begin());
                    return i;
                }
        return -1;
    }
    int next(int dictionary, auto& buffer) {
        const auto found = records[dictionary].lower_bound(position[dictionary]);
        if (found == records[dictionary].end()) return -1;
        std::copy(found->second.begin(), found->second.end(), buffer.begin());
        // The key with a zero byte appended is the smallest string above it, so the following call
        // starts right behind this record, even if others were added meanwhile.
        position[dictionary] = found->first + '\0';
        return dictionary;
    }
};

}  // namespace

// Shared by all tests in this file, so each test needs its own test_dictionaries to begin with
// empty files.
static test_file objects, fields, layouts, keys, texts;
static std::function<void()> after_reading_a_key;  // what another program does then

namespace {

struct test_dictionaries {
    // Assigning whole files clears the records and positions of the test before. The pairs are
    // offset and length of the key parts: objects and fields have 30 bytes from 0 as their first
    // key and the two bytes at 30 as their second.
    explicit test_dictionaries(int count) {
        objects = {{{{0, 30}}, {{30, 2}}}, {}, {}};
        fields = {{{{0, 30}}, {{30, 2}}}, {}, {}};
        layouts = {{{{0, 2}, {4, 2}}, {{2, 2}, {0, 2}}}, {}, {}};
        keys = {{{{0, 4}}}, {}, {}};
        texts = {{{{0, 6}}}, {}, {}};
        num_dicts = count;
    }
    // Without this, a later test that uses no dictionary would still find one.
    ~test_dictionaries() { num_dicts = 0; }

    void add_field(int dictionary, int id, std::string_view name, column_type type, field_desc desc,
                   int occurs = 1, std::string_view column = "") {
        std::array<std::uint8_t, 118> record{};
        std::uint8_t* to = record.data();
        put(to, dict_field::fld_name, name);
        put(to, dict_field::fld_col_name, column);
        put(to, dict_field::fld_id, id);
        // The size follows from the description, so the two agree whatever a test passes.
        put(to, dict_field::fld_size, bytesize(desc));
        put(to, dict_field::fld_desc, desc);
        put(to, dict_field::fld_occurs, occurs);
        put(to, dict_field::fld_type, type);
        fields.add(dictionary, record);
    }
    // Adds the object and one layout record for each pair of field and offset. With an empty list
    // the layouts entered earlier stay, so a test can change just the size or type of an object.
    void add_object(int dictionary, int id, std::string_view name, char type, int size,
                    const std::vector<std::pair<int, int>>& fields_and_offsets) {
        std::array<std::uint8_t, 144> record{};
        put(record.data(), dict_object::obj_name, name);
        put(record.data(), dict_object::obj_file, name);
        put(record.data(), dict_object::obj_id, id);
        put(record.data(), dict_object::obj_recsize, size);
        put(record.data(), dict_object::obj_type, static_cast<std::uint8_t>(type));
        objects.add(dictionary, record);
        for (const auto& [field, offset] : fields_and_offsets) {
            std::array<std::uint8_t, 6> layout{};
            put(layout.data(), dict_record::obj_id, id);
            put(layout.data(), dict_record::fld_id, field);
            put(layout.data(), dict_record::rec_offset, offset);
            layouts.add(dictionary, layout);
        }
    }
    // parts holds field ids in key order. descending is the index of one part within that list,
    // not a field id, and -1 means that none is descending.
    void add_key(int dictionary, int object, int number, int flags, const std::vector<int>& parts,
                 int descending = -1) {
        std::array<std::uint8_t, 32> record{};
        put(record.data(), dict_key::obj_id, object);
        put(record.data(), dict_key::index_no, number);
        put(record.data(), dict_key::key_flags, flags);
        put(record.data(), dict_key::num_fields, parts.size());
        for (std::size_t i = 0; i < parts.size(); i++) put(record.data(), dict_key::k_fld_id(i), parts[i]);
        if (descending >= 0) put(record.data(), dict_key::k_desc_flag(descending), 'Y');
        keys.add(dictionary, record);
    }
    void add_text(int dictionary, int type, int id, std::string_view text) {
        std::array<std::uint8_t, 86> record{};
        put(record.data(), dict_documentation::doc_type, type);
        put(record.data(), dict_documentation::doc_id, id);
        put(record.data(), dict_documentation::doc_line, text);
        texts.add(dictionary, record);
    }
    // cust: code, town and three sums, by code and by town and code (descending).
    void add_customers(int dictionary) {
        add_field(dictionary, 1, "code", column_type::numeric, 0x2080);
        add_field(dictionary, 2, "town", column_type::alpha, 10, 1, "town");
        add_field(dictionary, 3, "sums", column_type::numeric, 0x2080, 3);
        // The numbers fit together: code takes 2 bytes from 0, town 10 from 2, and the three sums
        // 2 each from 12, which makes 18.
        add_object(dictionary, 7, "cust", 'I', 18, {{1, 0}, {2, 2}, {3, 12}});
        add_key(dictionary, 7, 1, 0, {1});
        // Town comes first and code second, so the descending part 1 is code.
        add_key(dictionary, 7, 2, 5, {2, 1}, 1);
    }
};

}  // namespace

// Shows the fields linked to an object as name@offset, each followed by a blank, in the order of
// the chain. The expected texts therefore end in a blank.
static std::string linked_fields(const test_source& source, std::string_view object) {
    const table_view& table = source.table;
    std::string shown;
    for (std::uint32_t link : table_list(table, table.get(find_object(source, object), object_rec::o_fldobj),
                                         fldobj_rec::fo_fldobj)) {
        const std::uint32_t field = table.get(link, fldobj_rec::fo_field);
        shown += text_format("%s@%d ", std::string(table.text(table.get(field, field_rec::f_name))).c_str(),
                             table.get(link, fldobj_rec::fo_offs));
    }
    return shown;
}

int open_dict(const std::string&, bool) {
    return 0;
}
void close_dict() {}
int get_object(int dictionary, int key) {
    return objects.get(dictionary, key, dict.obj);
}
int get_field(int dictionary, int key) {
    return fields.get(dictionary, key, dict.fld);
}
int get_record(int dictionary, int key) {
    return layouts.get(dictionary, key, dict.rec);
}
// Only notes where to start, from the first key in dict.rec, and succeeds even if no record
// follows. The end shows when nxt_record returns -1.
int pos_record(int dictionary, int) {
    layouts.position[dictionary] = layouts.key_of(dict.rec.data(), 1);
    return dictionary;
}
int nxt_record(int dictionary) {
    return layouts.next(dictionary, dict.rec);
}
int get_key(int dictionary, int key) {
    const int found = keys.get(dictionary, key, dict.key);
    // The exchange empties the function before it is called, so it runs after one key only and
    // doesn't disturb later reads.
    if (after_reading_a_key) std::exchange(after_reading_a_key, nullptr)();
    return found;
}
int get_doc(int dictionary, int key) {
    return texts.get(dictionary, key, dict.doc);
}
// This and the functions below answer -1, the same value that test_file gives when it finds
// nothing.
int pos_key(int, int) {
    return -1;
}
int nxt_key(int) {
    return -1;
}
int nxt_doc(int) {
    return -1;
}
int get_pr(int, int) {
    return -1;
}
int pos_pr(int, int) {
    return -1;
}
int nxt_pr(int) {
    return -1;
}
int ins_pr(int, int) {
    return -1;
}
int get_po(int, int) {
    return -1;
}
int pos_po(int, int) {
    return -1;
}
int nxt_po(int) {
    return -1;
}
int ins_po(int, int) {
    return -1;
}
int upd_po(int, int) {
    return -1;
}
int del_po(int) {
    return -1;
}

TEST(dictionary_objects, have_the_fields_that_the_program_needs) {
    test_dictionaries dictionaries(1);
    dictionaries.add_customers(0);
    // A GET by key needs only the fields of the keys, code and town, so sums is left out. SELECT *
    // and INSERT need the whole record. Two cases define a parameter or local field with the name
    // of a dictionary field, which must not change the links.
    const struct {
        const char *statement, *fields;
        int flags;
    } cases[] = {
        {"GET cust KEY 5", "code@0 town@2 ", object_rec::used_fields_only},
        {"PARAMETERS code PIC 99 GET cust KEY code", "code@0 town@2 ", object_rec::used_fields_only},
        {"LOCAL town PIC 9 SELECT * FROM cust DETAIL SET town = 1 END-SELECT", "code@0 town@2 sums@12 ",
         object_rec::fields_complete},
        {"INSERT cust", "code@0 town@2 sums@12 ", object_rec::inserts | object_rec::fields_complete},
    };
    for (const auto& test : cases) {
        test_source source("PROCEDURE main " + std::string(test.statement) + " END");
        ASSERT_TRUE(source.good()) << test_messages;
        const std::uint32_t object = find_object(source, "cust");
        EXPECT_EQ(linked_fields(source, "cust"), test.fields);
        EXPECT_EQ(source.table.get(object, object_rec::o_flags), test.flags);
        // Town lies at offset 2, so its address must be that of the object's record plus 2.
        EXPECT_EQ(source.table.get(find_field(source, "town"), field_rec::f_addr),
                  source.table.get(object, object_rec::o_record) + 2);
        const std::uint32_t first = source.table.get(object, object_rec::o_keylist);
        const std::uint32_t second = source.table.get(first, key_rec::next);
        // Key flags 0 in the dictionary become unique, and 5 becomes compressed without unique.
        EXPECT_EQ(source.table.get(first, key_rec::flags), key_rec::unique);
        EXPECT_EQ(source.table.get(second, key_rec::flags), key_rec::compressed);
        // Follows the second key to its second part, which is code, the descending one.
        EXPECT_EQ(
            source.table.get(source.table.get(source.table.get(second, key_rec::parts), key_part_rec::next),
                             key_part_rec::descending),
            1);
    }
}

TEST(dictionary_objects, entered_anew_meanwhile_make_no_program) {
    test_dictionaries dictionaries(1);
    dictionaries.add_customers(0);
    // Runs in the middle of the compilation, once the first key has been read. The object keeps
    // its id 7 but loses its size and all its layouts, so what was read before no longer fits what
    // comes after.
    after_reading_a_key = [&] {
        dictionaries.add_object(0, 7, "cust", 'I', 0, {});
        layouts.records[0].clear();
    };
    // town is named after the GET, so the compiler needs more of the object than its keys.
    test_source source("PROCEDURE main GET cust MESSAGE town END");
    EXPECT_FALSE(source.good());
    EXPECT_NE(test_messages.find("changed in the dictionary"), std::string::npos) << test_messages;
}

TEST(dictionary_objects, must_agree_with_themselves_and_the_program) {
    // Each change spoils one thing in the customers' dictionary. An object size of 20 contradicts
    // fields that end at 18, a key on field 3 uses the subscripted sums, and big would need 5
    // times 1000 bytes. Cases with an empty change have their fault in the source.
    const struct {
        const char* source;
        void (*change)(test_dictionaries&);
        const char* messages;
    } cases[] = {
        {"PROCEDURE main INSERT cust END",
         [](test_dictionaries& all) { all.add_object(0, 7, "cust", 'I', 20, {}); },
         "dict_err: record size wrong for object 'cust'"},
        {"PROCEDURE main INSERT cust END",
         [](test_dictionaries& all) { all.add_field(0, 2, "town", column_type::boolean, 10); },
         "dict_err: definition of field 'town' invalid"},
        {"PROCEDURE main GET cust END", [](test_dictionaries&) { keys.records[0].clear(); },
         "FATAL  Can't access key info. for object - 'cust'"},
        {"PROCEDURE main GET cust END", [](test_dictionaries& all) { all.add_key(0, 7, 1, 2, {1}); },
         "FATAL  dict_err: DB-only index preceeds normal index - 'cust'"},
        {"PROCEDURE main GET cust END", [](test_dictionaries& all) { all.add_key(0, 7, 1, 0, {3}); },
         "FATAL  dict_error: key field is subscripted in object - 'cust'"},
        {"FIELD code PIC 9 PROCEDURE main GET cust END", [](test_dictionaries&) {},
         "WARNING  Defined field is present in Object/s - 'code'; ERROR  Defined field is present in "
         "Object/s - 'code'"},
        {"OBJECT o TYPE SEQUENTIAL RECORD n PIC 9 END-RECORD "
         "PROCEDURE main GET cust SELECT n FROM o WHERE n = code DETAIL SET n = 1 END-SELECT END",
         [](test_dictionaries&) {}, "WARNING  Host fields should have a colon (:) prefix - 'code'"},
        {"OBJECT cust PROCEDURE main END", [](test_dictionaries&) {},
         "ERROR  Object contained in dictionary - 'cust'"},
        {"PROCEDURE main SET big = \"x\" END",
         [](test_dictionaries& all) { all.add_field(0, 9, "big", column_type::alpha, 1000, 5); },
         "Storage size too great for field 'big'"},
        {"PROCEDURE main SET code = 1 END", [](test_dictionaries&) {},
         "WARNING  Field not contained in any objects referenced - 'code'"},
    };
    // Messages sent through the hook are collected with the others, so that the comparison sees
    // them too. The old hook is put back after the loop for the tests that follow.
    const auto saved = hooks.message;
    hooks.message = [](const std::string& text) { test_messages += text; };
    for (const auto& test : cases) {
        // Made anew for each case, so one change can't affect the next case.
        test_dictionaries dictionaries(1);
        dictionaries.add_customers(0);
        test.change(dictionaries);
        EXPECT_EQ(messages_of(test.source), test.messages) << test.source;
    }
    hooks.message = saved;
}

TEST(dictionary_objects, may_leave_gaps_when_offsets_are_not_checked) {
    test_dictionaries dictionaries(1);
    dictionaries.add_customers(0);
    // The fields still end at 18, which leaves 22 bytes of the 40 unused.
    dictionaries.add_object(0, 7, "cust", 'I', 40, {});
    cmp_options.check_offsets = false;
    EXPECT_EQ(messages_of("PROCEDURE main INSERT cust END"), "");
    // The option is global, so it is set back for the other tests.
    cmp_options.check_offsets = true;
}

TEST(dictionary_objects, use_the_definitions_of_earlier_dictionaries) {
    test_dictionaries dictionaries(2);
    // The object is only in dictionary 1, while dictionary 0 has a town of its own that is found
    // first. The same definition passes silently, another column name gives a warning, and a
    // length of 12 instead of 10 is an error.
    dictionaries.add_customers(1);
    dictionaries.add_field(0, 30, "town", column_type::alpha, 10, 1, "town");
    EXPECT_EQ(messages_of("PROCEDURE main INSERT cust END"), "");
    // Replaces the town entered above, because the name is the first key of a field.
    dictionaries.add_field(0, 30, "town", column_type::alpha, 10, 1, "city");
    EXPECT_EQ(messages_of("PROCEDURE main INSERT cust END"),
              "WARNING  Different column name between dictionaries - 'town'");
    dictionaries.add_field(0, 30, "town", column_type::alpha, 12);
    EXPECT_EQ(messages_of("PROCEDURE main INSERT cust END"),
              "ERROR  Dictionary field definitions are different - 'town'");
}

TEST(dictionary_objects, serve_as_models) {
    test_dictionaries dictionaries(1);
    dictionaries.add_customers(0);
    // Belongs to field 1, which is code, the model for acct.
    dictionaries.add_text(0, dict_documentation::drill_back, 1, "run %code% %other% 100%");
    test_source source(
        "OBJECT copy1 LIKE cust FILE \"x\" FIELD acct LIKE code\n"
        "PROCEDURE main INSERT copy1 PRINT acct END");
    errflg = 0;  // PRINT lacks its REPORT
    EXPECT_EQ(linked_fields(source, "copy1"), "code@0 town@2 sums@12 ");
    const std::uint32_t acct = find_field(source, "acct");
    EXPECT_EQ(source.table.get(acct, field_rec::f_desc), 0x2080);
    // Only the placeholder with the model's name is changed to the new field. %other% and the
    // single percent sign stay as they were.
    EXPECT_EQ(source.table.text(source.table.get(acct, field_rec::f_drill)), "run %acct% %other% 100%");
}
