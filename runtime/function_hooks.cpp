#include "runtime/function_hooks.h"

#include "lib/program_hooks.h"
#include "runtime/field_addressing.h"
#include "runtime/functions/functions.h"
#include "runtime/program/procedures.h"
#include "runtime/program/working_directory.h"
#include "runtime/reports/reports.h"
#include "runtime/select/select.h"
#include "runtime/statements/statement_operations.h"
#include "spool/spool.h"

// In a SELECT, a function is given an item of the selection instead of a field.
static field_argument get_fld_info(std::uint32_t reference, bool of_row) {
    constexpr std::uint32_t is_item = 0x800000;
    const op_link item = reference & is_item ? reference & ~is_item : 0;
    const op_link field = item ? table_get(item, sel_item_rec::field) : reference;
    const bool in_row = item && of_row && !(table_get(item, sel_item_rec::flags) & sel_item_rec::host_field);
    if (in_row && !curr_sh) miscerror("Internal error 1 in get_fld_info");
    return {.address = in_row ? sel_item_value(item) : field_addr(nullptr, field, 0, 0),
            .occurs = static_cast<std::uint16_t>(element_count(field)),
            .size = static_cast<std::uint16_t>(element_size(field)),
            .desc = descriptor(field),
            .type = type_letter(field)};
}

static op_link find_field_of_program(std::string_view name) {
    if (scr)
        if (const op_link local = field_named(get(scr->record(), screen_rec::s_locals), name)) return local;
    return field_named(get(head, op_header::h_fields), name);
}

static running_mode mode_of_screen() {
    if (!scr) return {};
    if (!scr->mode) return {.has_list = scr->has_modes()};
    return {static_cast<int>(scr->mode->mode), scr->mode->name, scr->has_modes()};
}

void install_function_hooks() {
    fn_hooks.mode = mode_of_screen;
    fn_hooks.get_fld_info = get_fld_info;
    fn_hooks.find_field = find_field_of_program;
    fn_hooks.report = report_state;
    fn_hooks.xml_reports = [] { return sf_xml_reports() != 0; };
    fn_hooks.arguments = [] { return std::span<const std::string>(prg_main->arguments); };
    fn_hooks.escape = [] { return static_cast<int>(static_cast<std::uint16_t>(escape)); };
    fn_hooks.exit_status = [] { return int{exit_status}; };
    fn_hooks.directory = [] { return std::string_view(prg_main->directory); };
    fn_hooks.cd = change_data_directory;
    fn_hooks.environment_changed = [](std::string_view name) {
        if (name == "ZORPATH") recalc_shl_path_num();
    };
}
