// Several dictionaries at a time, as the programs of a user with one of his own have them.
#include "dbaccess/dictionary/dictionary_files.h"
#include "dbaccess/dictionary/dictionary_layouts.h"
#include "dbaccess/dictionary/dictionary_records.h"
#include "lib/values/value_format.h"
#include "tests/support/test_program.h"

namespace {

// Each test starts with the files of three dictionaries made and closed again, and with messages
// thrown as program_ended.
struct dictionaries : record_layer {
    void SetUp() override {
        record_layer::SetUp();
        // The throw leaves the call at its message, so that end_of can hand over the text and the
        // test goes on.
        hooks.message = [](const std::string& text) { throw program_ended{text}; };
        for (const char* name : {"own", "site", "more"})
            for (auto& file : dictionary_files) {
                const int handle = open_dictionary_file(file, file.path(name), mode_create);
                ASSERT_GE(handle, 0);
                // Closed with the layout that the opening made; the tests open the files again
                // through dict_open.
                io_gen_ob({.op = io_op::close, .handle = handle}, file.layout);
            }
    }
    void TearDown() override {
        close_dict();
        // One test adds bits to to_open, which outlives it.
        to_open = 0x1F;
        record_layer::TearDown();
    }
    static void add_object(int dictionary, std::string_view name, int id) {
        dict.obj.fill(0);
        put(dict.obj.data(), dict_object::obj_name, name);
        put(dict.obj.data(), dict_object::obj_id, static_cast<unsigned>(id));
        ASSERT_EQ(ins_dict(dictionary_files[object_file], dictionary), 0);
    }
    static int find_object(int dictionary, std::string_view name) {
        dict.obj.fill(0);
        put(dict.obj.data(), dict_object::obj_name, name);
        return get_object(dictionary, 1);
    }
    static std::string name_read() { return std::string(get(dict.obj.data(), dict_object::obj_name)); }
    // The text a call ended with, or an empty one if it came back.
    static std::string end_of(const std::function<void()>& call) {
        try {
            call();
        } catch (const program_ended& end) {
            return end.text;
        }
        return "";
    }
};

}  // namespace

TEST_F(dictionaries, their_files_are_laid_out_as_the_records_say) {
    // In the order of dictionary_file_number, which is that of dictionary_files; the layouts were
    // made in SetUp.
    const int sizes[] = {dict_object::size,   dict_field::size,        dict_record::size,
                         dict_key::size,      dict_obj_rel::size,      dict_prog_rel::size,
                         dict_prog_obj::size, dict_documentation::size};
    for (std::size_t i = 0; i < dictionary_files.size(); ++i)
        EXPECT_EQ(dictionary_files[i].layout.record_size, sizes[i]) << dictionary_files[i].letters;
}

TEST_F(dictionaries, are_searched_in_the_order_they_were_opened) {
    EXPECT_EQ(dict_open("own", false) + dict_open("site", false), 0);
    // A dictionary that is open already is not opened twice, so the count stays 2.
    EXPECT_EQ(dict_open("own", false), 0);
    EXPECT_EQ(num_dicts, 2);
    add_object(0, "customers", 1);
    add_object(1, "customers", 7);
    add_object(1, "orders", 8);
    add_object(1, "parts", 9);
    // With -1 the first dictionary that has the name wins; with a number only that one is read.
    EXPECT_EQ(find_object(-1, "customers"), 0);
    EXPECT_EQ(find_object(1, "customers"), 1);
    EXPECT_EQ(find_object(-1, "orders"), 1);
    EXPECT_EQ(nxt_object(-1), 1) << "reads on where the object was found";
    EXPECT_EQ(name_read(), "parts");
    EXPECT_EQ(find_object(-1, "nothing"), -1);
    // All bits set make the number 65535, so the position is before object 9, the highest.
    dict.obj.fill(0xFF);
    EXPECT_EQ(pos_object(1, 2), 1);  // by number, the highest first
    EXPECT_EQ(nxt_object(1), 1);
    EXPECT_EQ(name_read(), "parts");
}

TEST_F(dictionaries, make_missing_registration_files_but_no_others) {
    for (const char* file : {"ownPR4.idx", "ownPR4.dat", "siteF4.idx"}) std::filesystem::remove(file);
    // Without an open dictionary there is nothing to search.
    EXPECT_EQ(get_pr(-1, 1), -1);
    // Must be set before dict_open, which goes by these bits when it opens the files.
    to_open |= dict_opens_programs | dict_opens_version;
    std::ofstream("own-dict.ver") << "Version 1.2   \n";
    EXPECT_EQ(dict_open("own", true), 0);
    EXPECT_EQ(dict_ver[0], "Version 1.2");
    EXPECT_EQ(ins_pr(0, 1), 0) << iserrno;
    // An insert has to name its dictionary: -1, good for searches, fails here.
    EXPECT_EQ(ins_pr(-1, 1), -1);
    EXPECT_EQ(end_of([] { dict_open("site", true); }), "Can't open dictionary file 'siteF4'");
    EXPECT_EQ(end_of([] { dict_open("nowhere", true); }), "Can't find dict. 'nowhere' in search path");
}

TEST_F(dictionaries, are_three_at_most) {
    for (const char* name : {"own", "site", "more"}) EXPECT_EQ(dict_open(name, true), 0);
    // No files were made for this one, yet the message is about the number of dictionaries, so
    // that is checked first.
    EXPECT_EQ(end_of([] { dict_open("most", true); }), "Too many dictionaries open");
}

TEST_F(dictionaries, an_object_whose_keys_are_not_its_own_is_told) {
    dict_open("own", false);
    const int size = bytesize(binary_desc(9));
    for (const unsigned field : {1, 2}) {
        dict.fld.fill(0);
        put(dict.fld.data(), dict_field::fld_name, field == 1 ? "code" : "elsewhere");
        put(dict.fld.data(), dict_field::fld_id, field);
        put(dict.fld.data(), dict_field::fld_size, static_cast<unsigned>(size));
        put(dict.fld.data(), dict_field::fld_desc, binary_desc(9));
        ASSERT_EQ(ins_dict(dictionary_files[field_file], 0), 0);
    }
    // Field 1 is in each object's record, field 2 only in the dictionary and field 3 nowhere, so a
    // key on 2 can be told by name and one on 3 can't.
    const struct {
        unsigned parts, field;
        layout_fault fault;
    } cases[] = {{1, 1, layout_fault::none},
                 {dict_key::most_parts, 1, layout_fault::none},
                 {dict_key::most_parts + 1, 1, layout_fault::keys},
                 {0, 1, layout_fault::keys},
                 {1, 2, layout_fault::key_field},
                 {1, 3, layout_fault::keys}};
    for (unsigned number = 1; const auto& [parts, field, fault] : cases) {
        const std::string name = "object" + std::to_string(number);
        dict.rec.fill(0);
        put(dict.rec.data(), dict_record::obj_id, number);
        put(dict.rec.data(), dict_record::fld_id, 1u);
        ASSERT_EQ(ins_dict(dictionary_files[record_file], 0), 0);
        dict.key.fill(0);
        put(dict.key.data(), dict_key::obj_id, number);
        put(dict.key.data(), dict_key::index_no, 1u);
        put(dict.key.data(), dict_key::num_fields, parts);
        // Eight slots are filled whatever the number of parts; nine parts are refused by their
        // count, before a slot is read.
        for (int part = 0; part < dict_key::most_parts; ++part)
            put(dict.key.data(), dict_key::k_fld_id(part), field);
        ASSERT_EQ(ins_dict(dictionary_files[key_file], 0), 0);
        dict.obj.fill(0);
        put(dict.obj.data(), dict_object::obj_name, name);
        // The last use of the number in a round, so that name, field and key records carry the
        // same one.
        put(dict.obj.data(), dict_object::obj_id, number++);
        put(dict.obj.data(), dict_object::obj_recsize, static_cast<unsigned>(size));
        put(dict.obj.data(), dict_object::obj_type, static_cast<unsigned>('I'));
        ASSERT_EQ(ins_dict(dictionary_files[object_file], 0), 0);
        const dictionary_layout read = gen_ob_dict(name);
        EXPECT_EQ(read.fault, fault) << parts << " parts, field " << field;
        EXPECT_EQ(read.faulty_field, fault == layout_fault::key_field ? "elsewhere" : "");
        // load_keys adds a key after its parts have passed, so a faulty one leaves the list empty.
        EXPECT_EQ(read.layout.keys.size(), fault == layout_fault::none ? 1 : 0);
    }
}
