// The data dictionary: what the objects, fields and keys of an installation are, which programs use them, and
// their help texts. Up to three dictionaries are open at a time, numbered from 0 in the order they were
// opened; -1 as a number means any of them.
#pragma once

#include <sys/types.h>

#include <array>
#include <cstdint>
#include <string>

#include "dbaccess/drivers/drivers.h"

extern int num_dicts;
extern int curr_dict;                        // the one that the last operation used
extern std::array<std::string, 3> dictname;  // path prefix of their files
extern std::array<std::string, 3> dict_ver;  // version text, often empty
extern std::array<io_mode, 3> dict_mode;     // where their files are

// The files that are opened, as a mask.
enum : int {
    dict_opens_objects = 0x0001,
    dict_opens_fields = 0x0002,
    dict_opens_records = 0x0004,
    dict_opens_keys = 0x0008,
    dict_opens_documentation = 0x0010,
    dict_opens_relations = 0x0080,  // this one and the next two are made when they are missing
    dict_opens_programs = 0x0100,
    dict_opens_program_objects = 0x0200,
    dict_opens_version = 0x0400,
};
extern int to_open;  // at first the five that describe objects

// The records that the calls read into and write from. Keys are filled in here before a call.
struct dictionary_records {
    std::array<std::uint8_t, 144> obj{};
    std::array<std::uint8_t, 120> fld{};
    std::array<std::uint8_t, 6> rec{};
    std::array<std::uint8_t, 32> key{};
    std::array<std::uint8_t, 86> doc{};
    std::array<std::uint8_t, 10> o_r{};
    std::array<std::uint8_t, 26> prog_r{};
    std::array<std::uint8_t, 6> po_r{};
};
extern dictionary_records dict;

// Opens the named dictionary, or without a name those of ZORUSRDICT, ZORDISTDICT and ZORDICT. The program
// ends when there is none or its files can't be opened; -1 when only the help texts can't.
int open_dict(const std::string& name, bool read_only);
int dict_open(const std::string& name, bool read_only);
extern std::int16_t dict_trap_open_errors;  // set before dict_open: a dictionary that is not there gives -1
void close_dict();
uid_t dict_owner(const std::string& name);  // see ordinary_owner

// get: the record with the key value in the buffer; pos: the place from which nxt reads on. They return the
// dictionary that has it, or -1. ins, upd and del return 0 or -1.
int get_object(int dictionary, int key_number);
int pos_object(int dictionary, int key_number);
int nxt_object(int dictionary);
int get_field(int dictionary, int key_number);
int pos_field(int dictionary, int key_number);
int nxt_field(int dictionary);
int get_record(int dictionary, int key_number);
int pos_record(int dictionary, int key_number);
int nxt_record(int dictionary);
int get_key(int dictionary, int key_number);
int pos_key(int dictionary, int key_number);
int nxt_key(int dictionary);
int get_doc(int dictionary, int key_number);
int pos_doc(int dictionary, int key_number);
int nxt_doc(int dictionary);
int get_or(int dictionary);
int pos_or(int dictionary);
int nxt_or(int dictionary);
int ins_or(int dictionary, int key_number);
int get_pr(int dictionary, int key_number);
int pos_pr(int dictionary, int key_number);
int nxt_pr(int dictionary);
int ins_pr(int dictionary, int key_number);
int upd_pr(int dictionary, int key_number);
int del_pr(int dictionary);
int get_po(int dictionary, int key_number);
int pos_po(int dictionary, int key_number);
int nxt_po(int dictionary);
int ins_po(int dictionary, int key_number);
int upd_po(int dictionary, int key_number);
int del_po(int dictionary);
