// Which program and routine are current.
#include "runtime/program/program_state.h"

#include <sys/mman.h>

#include <algorithm>
#include <utility>

prg_rec* prg = nullptr;
main_program* prg_main = nullptr;
const std::uint8_t* head = nullptr;
std::uint32_t head_length = 0;
std::uint8_t* dhead = nullptr;
std::span<object_info> oi_tab;
scr_frame* scr = nullptr;
std::int16_t exit_status = 0;

// The area of the program that ended last: programs that call others over and over take it again.
static std::span<std::uint8_t> spare_area;

// Reserves twice the length or 16 MiB, whichever is more, and 256 KiB on top: 3 MiB of data take
// 16.25 MiB, 10 MiB take 20.25 MiB. A fresh mapping of this size costs little, as its pages take
// memory only once they are touched.
bool table_data::fill(const std::uint8_t* from, std::size_t length) {
    constexpr std::size_t farthest = 1 << 24, longest = 1 << 18;  // of a field's place, and of what it takes
    release();
    const std::size_t wanted = std::max(2 * length, farthest) + longest;
    if (spare_area.size() >= wanted) {
        reserved = std::exchange(spare_area, {});
    } else {
        void* const memory =
            mmap(nullptr, wanted, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
        if (memory == MAP_FAILED) return false;
        reserved = {static_cast<std::uint8_t*>(memory), wanted};
    }
    std::copy_n(from, length, reserved.data());
    return true;
}

// Keeps this area as the spare one and unmaps the spare that it replaces, so that at most one
// waits for the next `fill`.
void table_data::release() {
    if (reserved.empty()) return;
    std::swap(reserved, spare_area);
    if (!reserved.empty()) munmap(reserved.data(), reserved.size());
    reserved = {};
}

// `program` must not be null and must have its `main` set. The frame comes from the main program,
// so a library sees the same running routine as its caller.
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

static std::vector<std::vector<std::uint8_t>> spare_memory;

std::vector<std::uint8_t> memory_for_locals() {
    if (spare_memory.empty()) return {};
    std::vector<std::uint8_t> memory = std::move(spare_memory.back());
    spare_memory.pop_back();
    return memory;
}

void keep_for_next_call(std::vector<std::uint8_t>&& locals) {
    // `clear` empties the vector but leaves its capacity, which is what the next routine gains.
    locals.clear();
    spare_memory.push_back(std::move(locals));
}
