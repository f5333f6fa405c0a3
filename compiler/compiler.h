// What all parts of the compiler share: the options of the run, and where in the program the compilation
// stands.
#pragma once

#include <string>
#include <vector>

#include "compiler/output/emission.h"

struct compiler_options {
    bool debug = false;  // statement marks in the table
    bool summary = false;
    bool need_dict = true;
    bool use_disp_int = true;   // false: line mode, messages on standard output
    bool check_offsets = true;  // compare the record layouts of dictionary objects
    bool prog_object = false;   // register the program and its objects under `sysname`
    bool test_compile = false;  // write no table
    int cmp_debug_level = 0;    // 1 traces SELECTs, 99 writes operation statistics
    std::string sysname;
    std::string global_dict, user_dict;
    std::string output_directory;
    std::vector<std::string> include_directories;
};
extern compiler_options cmp_options;

// What puts a record's values into the program's fields: an object that is read, or a SELECT.
struct record_source {
    code_link object = 0, select = 0;
};

enum routine_section { other_section = 0, detail_section = 1, after_section = -1 };

// Where the compilation stands. `parse` starts each source with a fresh one.
struct compile_state {
    code_link scr = 0;     // screen_rec of the current routine, 0 before the first
    bool no_path = false;  // the statement before left the block, so nothing reaches the next one
    int in_loop = 0;       // depth of loops
    int in_if = 0;         // depth of conditional code, loops included
    int no_jump = 0;       // depth of EXTRACT and SELECT loops
    int in_detail = other_section;
    // The fields that SET statements have changed so far.
    std::vector<code_link> assigned = {};
    // Of the current routine: the loops around, and each GET before.
    std::vector<record_source> sources = {};
    code_link procaccept = 0;       // the routine's latest input operation
    bool have_accept = false;       // an input stands in the DETAIL, outside conditional code
    bool in_up_left_arrow = false;  // inside an ON UP-ARROW or ON LEFT-ARROW block
    bool need_rep = false;          // a statement prints into a report
    bool have_rep = false;          // a REPORT was defined
};
extern compile_state compiling;

inline bool in_routine_kind(int kind) {
    return compiling.scr != 0 &&
           (get_code(compiling.scr, screen_rec::s_flags) & screen_rec::kind) == unsigned(kind);
}

// The table version being written: each feature that older run times lack raises it.
extern int opt_version;
int max_opt_ver(int version);

extern std::string filename;  // the current source, with extension .spl

void parse();           // compiles the opened source into the table's areas
void proc_stat();       // compiles the statement that starts with the current word
int nextclause();       // skips to the word that ends the clause or statement, for recovery; -1
void complete_table();  // fills in the header and adds what belongs at the end
// Completes and writes the table. Failures are reported and end the source.
void write_optable(const std::string& path, const std::string& source);
extern std::uint32_t opsize;  // bytes written
