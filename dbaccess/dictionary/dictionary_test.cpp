// Several dictionaries at a time, as the programs of a user with one of his own have them.
#include "dbaccess/dictionary/dictionary_files.h"
#include "dbaccess/dictionary/dictionary_records.h"
#include "tests/support/test_program.h"

namespace {

struct dictionaries : record_layer {
    void SetUp() override {
        record_layer::SetUp();
        hooks.message = [](const std::string& text) { throw program_ended{text}; };
        for (const char* name : {"own", "site", "more"})
            for (auto& file : dictionary_files) {
                const int handle = open_dictionary_file(file, file.path(name), mode_create);
                ASSERT_GE(handle, 0);
                io_gen_ob({.op = io_op::close, .handle = handle}, file.layout);
            }
    }
    void TearDown() override {
        close_dict();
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
    const int sizes[] = {dict_object::size,   dict_field::size,        dict_record::size,
                         dict_key::size,      dict_obj_rel::size,      dict_prog_rel::size,
                         dict_prog_obj::size, dict_documentation::size};
    for (std::size_t i = 0; i < dictionary_files.size(); ++i)
        EXPECT_EQ(dictionary_files[i].layout.record_size, sizes[i]) << dictionary_files[i].letters;
}

TEST_F(dictionaries, are_searched_in_the_order_they_were_opened) {
    EXPECT_EQ(dict_open("own", false) + dict_open("site", false), 0);
    EXPECT_EQ(dict_open("own", false), 0);
    EXPECT_EQ(num_dicts, 2);
    add_object(0, "customers", 1);
    add_object(1, "customers", 7);
    add_object(1, "orders", 8);
    add_object(1, "parts", 9);
    EXPECT_EQ(find_object(-1, "customers"), 0);
    EXPECT_EQ(find_object(1, "customers"), 1);
    EXPECT_EQ(find_object(-1, "orders"), 1);
    EXPECT_EQ(nxt_object(-1), 1) << "reads on where the object was found";
    EXPECT_EQ(name_read(), "parts");
    EXPECT_EQ(find_object(-1, "nothing"), -1);
    dict.obj.fill(0xFF);
    EXPECT_EQ(pos_object(1, 2), 1);  // by number, the highest first
    EXPECT_EQ(nxt_object(1), 1);
    EXPECT_EQ(name_read(), "parts");
}

TEST_F(dictionaries, make_missing_registration_files_but_no_others) {
    for (const char* file : {"ownPR4.idx", "ownPR4.dat", "siteF4.idx"}) std::filesystem::remove(file);
    EXPECT_EQ(get_pr(-1, 1), -1);
    to_open |= dict_opens_programs | dict_opens_version;
    std::ofstream("own-dict.ver") << "Version 1.2   \n";
    EXPECT_EQ(dict_open("own", true), 0);
    EXPECT_EQ(dict_ver[0], "Version 1.2");
    EXPECT_EQ(ins_pr(0, 1), 0) << iserrno;
    EXPECT_EQ(ins_pr(-1, 1), -1);
    EXPECT_EQ(end_of([] { dict_open("site", true); }), "Can't open dictionary file 'siteF4'");
    EXPECT_EQ(end_of([] { dict_open("nowhere", true); }), "Can't find dict. 'nowhere' in search path");
}

TEST_F(dictionaries, are_three_at_most) {
    for (const char* name : {"own", "site", "more"}) EXPECT_EQ(dict_open(name, true), 0);
    EXPECT_EQ(end_of([] { dict_open("most", true); }), "Too many dictionaries open");
}
