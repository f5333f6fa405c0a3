#include "runtime/function_hooks.h"

#include "runtime/field_addressing.h"
#include "runtime/functions/functions.h"
#include "runtime/procedures.h"
#include "runtime/statement_operations.h"
#include "runtime/working_directory.h"

static field_argument describe_field(std::uint32_t field, bool) {
    return {.address = field_addr(nullptr, field, 0, 0),
            .occurs = static_cast<std::uint16_t>(element_count(field)),
            .size = static_cast<std::uint16_t>(element_size(field)),
            .desc = descriptor(field),
            .type = type_letter(field)};
}

static op_link field_named(op_link first, std::string_view name) {
    constexpr std::size_t compared = 30;
    for (const auto field : table_list(prg->table, first, field_rec::f_next))
        if (table_text(table_get(field, field_rec::f_name)).substr(0, compared) == name.substr(0, compared))
            return field;
    return 0;
}

static op_link find_field_of_program(std::string_view name) {
    if (scr)
        if (const op_link local = field_named(get(scr->record(), screen_rec::s_locals), name)) return local;
    return field_named(get(head, op_header::h_fields), name);
}

void install_function_hooks() {
    fn_hooks.get_fld_info = describe_field;
    fn_hooks.find_field = find_field_of_program;
    fn_hooks.arguments = [] { return std::span<const std::string>(prg_main->arguments); };
    fn_hooks.escape = [] { return static_cast<int>(static_cast<std::uint16_t>(escape)); };
    fn_hooks.exit_status = [] { return int{exit_status}; };
    fn_hooks.directory = [] { return std::string_view(prg_main->directory); };
    fn_hooks.cd = change_data_directory;
    fn_hooks.environment_changed = [](std::string_view name) {
        if (name == "ZORPATH") recalc_shl_path_num();
    };
}
