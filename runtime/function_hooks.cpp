/*
 * Connects the built-in functions with the running program by filling `fn_hooks` with functions
 * that look up its screen, mode, fields and arguments. They read `scr`, `prg`, `prg_main` and
 * `head` at each call, so answers follow the program and screen of that moment, and `scr` may be
 * null. Names set through the hooks go to the workstation and are also kept in `prg_main`, from
 * where `send_program_codes` can send them again.
 */
#include "runtime/function_hooks.h"

#include "curses/curses.h"
#include "display/client/client_info.h"
#include "lib/program_hooks.h"
#include "lib/scoped_value.h"
#include "runtime/field_addressing.h"
#include "runtime/field_arguments.h"
#include "runtime/program/procedures.h"
#include "runtime/program/program_end.h"
#include "runtime/program/working_directory.h"
#include "runtime/reports/reports.h"
#include "runtime/screens/help/quick_links.h"
#include "runtime/screens/modes/modes.h"
#include "runtime/screens/screen_state.h"
#include "runtime/statements/statement_operations.h"
#include "spool/spool.h"

static op_link find_field_of_program(std::string_view name) {
    // A local of the current screen hides a field of the program with the same name.
    if (scr)
        if (const op_link local = field_named(get(scr->record(), screen_rec::s_locals), name)) return local;
    return field_named(get(head, op_header::h_fields), name);
}

static running_mode mode_of_screen() {
    if (!scr) return {};
    const scr_frame& frame = frame_with_mode(*scr);
    if (!frame.mode) return {.has_list = frame.has_modes()};
    // A mode's link is valid only in the table of its own program; for another program's mode, the
    // name is looked up in this one.
    const op_link mode = frame.mode->program == prg ? frame.mode->mode : mode_named(frame.mode->name);
    return {static_cast<int>(mode), frame.mode->name, frame.has_modes()};
}

static int review_row() {
    if (!scr || (get(scr->record(), screen_rec::s_flags) & screen_rec::kind) == screen_rec::menu) return 0;
    const scr_frame& frame = frame_with_mode(*scr);
    // Base, line and row all come from the frame with the mode, which needn't be `scr` itself.
    return get(frame.record(), screen_rec::s_base) + frame.review_line + frame.row;
}

static int wait_for_input() {
    const scoped_value clicks_count(x_mouse_allowed, std::uint8_t{1});
    return di_input_char(scr ? scr->window : nullptr);
}

static void set_status_name(function_code which, std::string_view name, int help_id) {
    // Limits for the kept copies alone: a code of 12 characters is sent whole but kept as 9.
    constexpr std::size_t longest_area = 59, longest_code = 9;
    if (which == fn_set_data_area_name) {
        di_data_area(name, is_beta_release());
        prg_main->data_area = name.substr(0, longest_area);
    } else if (which == fn_set_function_code) {
        di_function_code(name);
        prg_main->function_code = name.substr(0, longest_code);
    } else if (which == fn_set_module_code) {
        di_module_code(name);
        prg_main->module_code = name.substr(0, longest_code);
    } else {
        // Every other code ends here. Help belongs to the current program, not to `prg_main`.
        prg->help_file = name;
        prg->help_id = static_cast<std::uint32_t>(help_id);
    }
}

void send_program_codes() {
    di_module_code(prg_main->module_code);
    di_function_code(prg_main->function_code);
    di_data_area(prg_main->data_area, is_beta_release());
}

void install_function_hooks() {
    fn_hooks.review_row = review_row;
    fn_hooks.wait_for_input = wait_for_input;
    fn_hooks.refresh_quick_links = [] {
        // Without a screen or a selection the answer is false, and no lookup is made.
        return scr && scr->selection && quick_links_lookup(scr->selection, links_of_record);
    };
    fn_hooks.set_status_name = set_status_name;
    fn_hooks.mode = mode_of_screen;
    fn_hooks.get_fld_info = get_fld_info;
    fn_hooks.find_field = find_field_of_program;
    fn_hooks.report = report_state;
    fn_hooks.xml_reports = [] { return sf_xml_reports() != 0; };
    // Refers to the program's own strings without copying them, as `directory` does below.
    fn_hooks.arguments = [] { return std::span<const std::string>(prg_main->arguments); };
    // The detour keeps the result from being negative: -1 comes out as 65535.
    fn_hooks.escape = [] { return static_cast<int>(static_cast<std::uint16_t>(escape)); };
    fn_hooks.exit_status = [] { return int{exit_status}; };
    fn_hooks.directory = [] { return std::string_view(prg_main->directory); };
    fn_hooks.cd = change_data_directory;
    fn_hooks.environment_changes = [] { note_files(true); };
    fn_hooks.environment_changed = [](std::string_view name) {
        if (name == "ZORPATH") recalc_shl_path_num();
    };
}
