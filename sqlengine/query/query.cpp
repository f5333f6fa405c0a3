/*
 * Runs one compiled SELECT on the interpreter's engine. The constructor builds a program around
 * the compiled table, `start` opens the selection, and only then can `columns` describe the row
 * and `fetch` hand it out as raw bytes. The engine works on global pointers to the current
 * program, so `start`, `fetch` and the destructor see to it that they are set. Errors leave by
 * `tidy_up`, so callers work inside `attempt`.
 */
#include "sqlengine/query/query.h"

#include <utility>

#include "lib/program_hooks.h"
#include "lib/scoped_value.h"
#include "lib/values/value_stack.h"
#include "runtime/program/program_state.h"
#include "runtime/select/engine.h"
#include "sqlengine/odbc_format.h"
#include "sqlengine/query/evaluation.h"
#include "sqlengine/return_point.h"
#include "sqlengine/sql_names.h"

sql_query::sql_query(compiled_query table)
    : compiled(std::move(table)), program(std::make_unique<main_program>()) {
    constexpr std::size_t longest_record = 256;  // may be read at any link
    const auto length = static_cast<std::uint32_t>(compiled.code.size());
    // This can move the area, so it must come before `program->table` takes the address. `length`
    // leaves the padding out.
    compiled.code.resize(length + longest_record);
    program->main = program.get();
    program->table = {compiled.code.data(), length, compiled.data.data(),
                      static_cast<std::uint32_t>(compiled.data.size())};
    if (!program->data.fill(compiled.data.data(), compiled.data.size()))
        miscerror("Can't allocate program stack area");
    program->db.table = &program->table;
    program->db.data = program->data.data();
    load_objects(program->db);
    for (object_info& object : program->db.objects) object.o_flags |= ob_read_only;
}

sql_query::~sql_query() {
    // Closing may change `iserrno`, and `attempt` clears the message; both are put back for a
    // caller who has yet to report them.
    const scoped_value<int> kept_iserrno(iserrno);
    set_prg_ptrs(program.get());
    // A file whose server has gone can't be closed in order. It was only read, and the others must be closed.
    const scoped_value first_error(odbc_err_msg, std::string());
    attempt(sel_finish_all);
    for (object_info& object : program->db.objects) attempt([&] { close_file(object, false); });
    attempt([&] { close_all_prg(program->db, true); });
    // The program is about to be freed, so nothing may lead to it any more. The `fetch` of another
    // query sees the difference and sets its own.
    prg = prg_main = nullptr;
    db_current = nullptr;
}

void sql_query::start() {
    set_prg_ptrs(program.get());
    // An error in an earlier statement may have left values on the stack.
    sp = -1;
    selection = sel_start(compiled.select);
    if (!selection) miscerror("Internal error");
    // A row must fit into the data of one reply.
    if (selection->joined_row.size() > odbc_longest_row) miscerror("Row too large");
}

std::unique_ptr<sql_query> start_query(compiled_query compiled) {
    auto query = std::make_unique<sql_query>(std::move(compiled));
    query->start();
    return query;
}

std::vector<result_column> sql_query::columns() const {
    std::vector<result_column> all;
    for (const sel_item& item : selection->items) {
        if (!is_result_column(item)) continue;
        const object_field& field = item.field;
        const std::string name = map_to_sql_name(field.name);
        // With a place of 20 and elements of 4 bytes, the third one is at 20 + 2 * 4 = 28.
        for (int i = 0; i < field.occurs; ++i)
            all.push_back({field.occurs > 1 ? name + sub_suffix(i + 1, field.occurs) : name, field.type,
                           field.desc, field.size, item.place + i * field.size});
    }
    return all;
}

std::string_view sql_query::fetch() {
    if (prg != program.get()) set_prg_ptrs(program.get());
    sp = -1;
    if (sel_fetch(selection, sel_next) != 0) return {};
    for (const sel_item* const item : selection->computed)
        if (is_overflow(selection->row + item->place, item->field.desc)) report_overflow(item->field.name);
    return {reinterpret_cast<const char*>(selection->row), selection->joined_row.size()};
}
