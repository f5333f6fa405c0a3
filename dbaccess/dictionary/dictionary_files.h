// The files of a dictionary, for the library that reads them and the program that fills them: what each is
// called and holds, and where it is open.
#pragma once

#include <array>
#include <span>

#include "dbaccess/dictionary/dictionary.h"
#include "dbaccess/system_files.h"

struct dictionary_file {
    const char* letters;
    int mask;  // the bit of `to_open`
    gen_object definition;
    std::span<gen_field> fields;
    std::span<const gen_key> keys;
    std::uint8_t* buffer;

    struct {
        int handle = -1;
        int key = 1;  // that the file is in the order of
    } in[3]{};
    object_layout layout{};  // made at the first use
    std::vector<is_key_desc> kit_keys{};

    std::string path(std::string_view dictionary) const {
        return std::string(dictionary) + letters + definition.suffix;
    }
};

enum dictionary_file_number {
    object_file,
    field_file,
    record_file,
    key_file,
    relation_file,
    program_file,
    program_object_file,
    documentation_file
};
extern std::array<dictionary_file, 8> dictionary_files;  // opened in this order

// Where the files of a dictionary are: their path prefix, and the mode with which the drivers reach them.
struct dictionary_place {
    std::string path;
    io_mode mode;
};
dictionary_place place_dictionary(const std::string& name);

// Makes the file's description. A description that can't be made ends the program.
void define_dictionary_file(dictionary_file& file, const std::string& path);
int open_dictionary_file(dictionary_file& file, const std::string& path, io_mode mode);

// Any file of a dictionary. The record is the file's own buffer when left out.
int get_dict(dictionary_file& file, int dictionary, int key_number, std::uint8_t* record = nullptr);
int pos_dict(dictionary_file& file, int dictionary, int key_number, std::uint8_t* record = nullptr);
int nxt_dict(dictionary_file& file, int dictionary, std::uint8_t* record = nullptr);
int ins_dict(dictionary_file& file, int dictionary, std::uint8_t* record = nullptr);
int upd_dict(dictionary_file& file, int dictionary, std::uint8_t* record = nullptr);
int del_dict(dictionary_file& file, int dictionary);
