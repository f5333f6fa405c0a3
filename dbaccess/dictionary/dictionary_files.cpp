/*
 * Describes the eight files that make up a dictionary, and turns each description into the layout
 * and key list that the drivers want. The tables of fields and keys are tied together in
 * `dictionary_files`, where each entry also points to its record buffer in `dict`. Opening a file
 * defines it first, once per run; all open dictionaries then share that layout and differ only in
 * handle and index. A key's place in its table, counted from 1, is the key number that the calls
 * on dictionaries use.
 */
#include "dbaccess/dictionary/dictionary_files.h"

#include "lib/program_hooks.h"

// The first number isn't a size in bytes: the three `number` fields of record_fields fill the 6
// bytes of `dict.rec`, so each takes 2.
constexpr field_desc digit = make_desc(fd_binary, 1, 0), number = make_desc(fd_binary, 4, 0),
                     long_number = make_desc(fd_binary, 8, 0);
constexpr char format_version = '4';

// Order and sizes of the fields decide where each value lies in the record. They must fit the
// buffer in `dict` and the files that exist already, so a change here needs both to follow.
static gen_field object_fields[] = {
    {"obj_name", 30, column_type::string},         {"obj_id", number, column_type::numeric},
    {"obj_old_id", number, column_type::numeric},  {"obj_doc", 40, column_type::string},
    {"obj_recsize", number, column_type::numeric}, {"obj_sec", digit, column_type::numeric},
    {"obj_file", 40, column_type::string},         {"obj_group", 8, column_type::string},
    {"obj_version", 1, column_type::string},       {"obj_type", 1, column_type::string},
    {"obj_sep", 1, column_type::string},           {"obj_filler1", 1, column_type::string},
    {"obj_date", number, column_type::date},       {"obj_time", long_number, column_type::time},
    {"obj_user", 8, column_type::string}};
const gen_key object_keys[] = {{.parts = {{{"obj_name"}}}}, {.parts = {{{"obj_id", true}}}}};

static gen_field field_fields[] = {
    {"fld_name", 30, column_type::string},        {"fld_id", number, column_type::numeric},
    {"fld_old_id", number, column_type::numeric}, {"fld_like_id", number, column_type::numeric},
    {"fld_size", number, column_type::numeric},   {"fld_desc", number, column_type::numeric},
    {"fld_type", 1, column_type::string},         {"fld_filler1", 1, column_type::string},
    {"fld_sec", digit, column_type::numeric},     {"fld_occurs", number, column_type::numeric},
    {"fld_doc", 40, column_type::string},         {"fld_col_name", 16, column_type::string},
    {"fld_flags", number, column_type::numeric},  {"fld_date", number, column_type::date},
    {"fld_time", long_number, column_type::time}, {"fld_user", 8, column_type::string}};
// Key 3 allows duplicates, since many fields can refer to the same one by fld_like_id.
const gen_key field_keys[] = {{.parts = {{{"fld_name"}}}},
                              {.parts = {{{"fld_id", true}}}},
                              {.parts = {{{"fld_like_id"}}}, .flags = gen_key_dups}};

static gen_field record_fields[] = {{"obj_id", number, column_type::numeric},
                                    {"fld_id", number, column_type::numeric},
                                    {"rec_offset", number, column_type::numeric}};
// Key 1 puts the fields of an object in the order of their offsets, so reading on from its first
// gives the record from front to back. Key 2 answers the opposite question: which objects contain
// a field.
const gen_key record_keys[] = {{.parts = {{{"obj_id"}, {"rec_offset"}}}},
                               {.parts = {{{"fld_id"}, {"obj_id"}}}}};

// A key has room for eight parts, whose fields and flags stand in two parallel arrays. Four
// numbers, eight field ids and eight flags make 8 + 16 + 8 = 32 bytes, the size of `dict.key`.
static gen_field key_fields[] = {
    {"obj_id", number, column_type::numeric},      {"index_no", number, column_type::numeric},
    {"key_flags", number, column_type::numeric},   {"num_fields", number, column_type::numeric},
    {"k_fld_id", number, column_type::numeric, 8}, {"k_desc_flag", 1, column_type::alpha, 8}};
// Key 2 has duplicates because an object can have several indexes.
const gen_key key_keys[] = {{.parts = {{{"obj_id"}, {"index_no"}}}},
                            {.parts = {{{"obj_id"}}}, .flags = gen_key_dups}};

static gen_field relation_fields[] = {
    {"obj_id", number, column_type::numeric},        {"to_obj_id", number, column_type::numeric},
    {"from_relation", 1, column_type::alpha},        {"to_relation", 1, column_type::alpha},
    {"from_index_no", number, column_type::numeric}, {"to_index_no", number, column_type::numeric}};
// One object can have relations to many others, so obj_id alone can't be unique.
const gen_key relation_keys[] = {{.parts = {{{"obj_id"}}}, .flags = gen_key_dups}};

static gen_field program_fields[] = {{"prog_name", 10, column_type::alpha},
                                     {"sys_name", 14, column_type::alpha},
                                     {"prog_id", number, column_type::numeric}};
// With sys_name in front, the programs of one system stand together.
const gen_key program_keys[] = {{.parts = {{{"sys_name"}, {"prog_name"}}}}, {.parts = {{{"prog_id"}}}}};

static gen_field use_fields[] = {{"prog_id", number, column_type::numeric},
                                 {"obj_id", number, column_type::numeric},
                                 {"prog_flags", number, column_type::numeric}};
// Key 1 allows one record for each pair of program and object; key 2 leads from an object to the
// programs that use it.
const gen_key use_keys[] = {{.parts = {{{"prog_id"}, {"obj_id"}}}},
                            {.parts = {{{"obj_id"}}}, .flags = gen_key_dups}};

static gen_field documentation_fields[] = {{"doc_type", digit, column_type::numeric},
                                           {"doc_id", number, column_type::numeric},
                                           {"doc_line_no", number, column_type::numeric},
                                           {"doc_line", 80, column_type::string}};
// The line number comes last, so that the lines of one text follow each other in order.
const gen_key documentation_keys[] = {{.parts = {{{"doc_type"}, {"doc_id"}, {"doc_line_no"}}}}};

static constexpr gen_object defined(const char* name) {
    return {name, 'I', format_version};
}

// The order must match the constants such as object_file that serve as indexes. dict_open goes
// through it too: with the object file first, a missing dictionary shows before anything else is
// opened.
std::array<dictionary_file, 8> dictionary_files{{
    {"O", dict_opens_objects, defined("dict_object"), object_fields, object_keys, dict.obj.data()},
    {"F", dict_opens_fields, defined("dict_field"), field_fields, field_keys, dict.fld.data()},
    {"R", dict_opens_records, defined("dict_record"), record_fields, record_keys, dict.rec.data()},
    {"K", dict_opens_keys, defined("dict_key"), key_fields, key_keys, dict.key.data()},
    {"OR", dict_opens_relations, defined("dict_obj_rel"), relation_fields, relation_keys, dict.o_r.data()},
    {"PR", dict_opens_programs, defined("dict_prog_rel"), program_fields, program_keys, dict.prog_r.data()},
    {"PO", dict_opens_program_objects, defined("dict_prog_obj"), use_fields, use_keys, dict.po_r.data()},
    {"D", dict_opens_documentation, defined("dict_documentation"), documentation_fields, documentation_keys,
     dict.doc.data()},
}};

// A filled key list marks the file as defined, so only the first call does the work. An empty one
// afterwards means that either step failed, and the program ends.
void define_dictionary_file(dictionary_file& file, const std::string& path) {
    if (!file.kit_keys.empty()) return;
    if (auto layout = gen_ob(path, file.definition, file.fields, file.keys)) {
        file.layout = std::move(*layout);
        file.kit_keys = gen_ob_kd(file.layout);
    }
    if (!file.kit_keys.empty()) return;
    format_message2("Internal error defining '%s'", path.c_str());
    tidy_up(-1);
}

// Returns the handle, or a negative value with the reason in `iserrno`. Every file starts on key
// 1, which the caller has to note as its index.
int open_dictionary_file(dictionary_file& file, const std::string& path, io_mode mode) {
    define_dictionary_file(file, path);
    return io_gen_ob({.op = io_op::open, .mode = mode, .path = path, .keys = file.kit_keys, .key = 1},
                     file.layout);
}
