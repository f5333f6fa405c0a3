#include "runtime/function_hooks.h"

#include "lib/program_hooks.h"
#include "runtime/field_addressing.h"
#include "runtime/field_arguments.h"
#include "runtime/program/procedures.h"
#include "runtime/program/working_directory.h"
#include "runtime/reports/reports.h"
#include "runtime/statements/statement_operations.h"
#include "spool/spool.h"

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
