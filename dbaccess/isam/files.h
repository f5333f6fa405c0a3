// Opening, closing, creating and removing the three files of an indexed file, and what must be put right
// before anyone uses them.
#pragma once

#include <string>

#include "dbaccess/isam/pages.h"

enum class file_use {
    read,  // does without the right to write
    change,
    check,   // writes nothing, and keeps those away who would; opens what can be opened at all
    repair,  // the same to put it right, which is left to the caller
};

// All return 0 or an error number. Paths are absolute.
int open_file(const std::string& path, file_use use, bool exclusive, isam_file*& file);
void close_file(isam_file& file, bool exclusive);  // one handle fewer
int create_file(const isam_file& plan, is_creation how, is_witness* witness);
int erase_file(const std::string& path, is_witness* witness);
int remove_names(const std::string& path, is_witness* witness);  // whoever may be using them

// A process that died may have left a new index file with the old data file, or with none.
bool creation_is_unfinished(const std::string& path);
int finish_creation(const std::string& path);

// Keeps every other process out, for one more handle or one call. ISERR_LOCKED when another has the file
// open.
int exclude_others(isam_file& file);
void admit_others(isam_file& file);

isam_file* find_open(const std::string& path, bool for_changes = false);
isam_file& remember_file(std::unique_ptr<isam_file> file);
void close_parts(isam_file& file);
bool maps_can_be_written(const isam_file& file);
std::string control_name(const std::string& path);  // beside the index file that a link leads to
void vouch_for_indexes(isam_file& file);            // the next process to open the file need not compare them
std::vector<std::uint8_t> first_pages(const isam_file& file);  // 0 to 3, of a file without records
bool head_is_sound(isam_file& file, std::uint32_t page);       // 0, 2 or 3, as they should be
extern int times_forked;  // files opened before a fork are lost to the child

int release_descriptors();  // returns how many were closed

// The key descriptions as they stand in pages 2 and 3.
bool read_keys(isam_file& file);
void write_keys(const isam_file& file, std::uint8_t* page);
