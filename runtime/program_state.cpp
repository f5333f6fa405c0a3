// Which program and routine are current.
#include "runtime/program_state.h"

prg_rec* prg = nullptr;
main_program* prg_main = nullptr;
const std::uint8_t* head = nullptr;
std::uint32_t head_length = 0;
std::uint8_t* dhead = nullptr;
std::span<object_info> oi_tab;
scr_frame* scr = nullptr;
std::int16_t exit_status = 0;

// Switches all of these together, so that links, data and database belong to one program. The
// frame comes from program->main, so a library shares the one of its main program.
void set_prg_ptrs(prg_rec* program) {
    prg = program;
    prg_main = program->main;
    head = program->table.code;
    head_length = program->table.code_length;
    dhead = program->data.data();
    oi_tab = program->db.objects;
    db_current = &program->db;
    scr = prg_main->frame;
}

std::string_view table_text(op_link link) {
    return prg->table.text(link);
}
