// The data dictionary as the compiler reads it. Dictionaries are numbered from 0 in the order they were
// opened; -1 as a number means any of them. Record layouts are those of the dictionary files.
#pragma once

#include <array>
#include <cstdint>
#include <string>

extern int num_dicts;                        // open dictionaries, at most 3
extern std::array<std::string, 3> dictname;  // path prefix of their files
extern std::array<std::string, 3> dict_ver;  // version text, often empty
extern int to_open;                          // which files `open_dict` opens, as a mask

// The records that the calls read into and write from. Keys are filled in here before a call.
struct dictionary_records {
    std::array<std::uint8_t, 144> obj{};
    std::array<std::uint8_t, 120> fld{};
    std::array<std::uint8_t, 6> rec{};
    std::array<std::uint8_t, 32> key{};
    std::array<std::uint8_t, 86> doc{};
    std::array<std::uint8_t, 26> prog_r{};
    std::array<std::uint8_t, 6> po_r{};
};
extern dictionary_records dict;

// Opens the named dictionary, or those of the environment for an empty name. Ends the program when it can't.
int open_dict(const std::string& name, bool read_only);
void close_dict();

// get: the record with the key value in the buffer; pos: the place from which nxt reads on. The dictionary
// that has it, or -1.
int get_object(int dictionary, int key_number);
int get_field(int dictionary, int key_number);
int get_record(int dictionary, int key_number);
int pos_record(int dictionary, int key_number);
int nxt_record(int dictionary);
int get_key(int dictionary, int key_number);
int pos_key(int dictionary, int key_number);
int nxt_key(int dictionary);
int get_doc(int dictionary, int key_number);
int nxt_doc(int dictionary);
int get_pr(int dictionary, int key_number);
int pos_pr(int dictionary, int key_number);
int nxt_pr(int dictionary);
int ins_pr(int dictionary, int key_number);
int get_po(int dictionary, int key_number);
int pos_po(int dictionary, int key_number);
int nxt_po(int dictionary);
int ins_po(int dictionary, int key_number);
int upd_po(int dictionary, int key_number);
int del_po(int dictionary);
