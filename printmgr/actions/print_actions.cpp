// Printing from the screen, and looking after a printer: its stationery and its queue.
#include <cerrno>

#include "display/process/child_process.h"
#include "printmgr/actions/actions.h"
#include "printmgr/output/printing.h"
#include "printmgr/screens/pickers.h"
#include "printmgr/screens/validators.h"
#include "printmgr/settings/printer_lists.h"
#include "printmgr/settings/user_defaults.h"
#include "spool/form_types.h"
#include "spool/printing/printing.h"

static bool print_setup_maint(setup_fields fields, txt what) {
    std::string title = phrase(what);
    const std::string& form = fields.setup.form;
    if (!form.empty() && form != no_form_name()) title = phrase(title, "-", form);
    return form_accepted({title, 9, 50, fields.in_form(), true});
}

static bool has_printer(const print_setup& setup) {
    if (setup.printer.empty()) mess(txt::no_printer_given);
    return !setup.printer.empty();
}

static bool choose_other_printer(print_setup& setup) {
    if (!show_fly_printers(setup.printer)) return false;
    setup.use_form_on_this_printer(setup.form);
    return true;
}

static bool may_print_again(const report_facts& report) {
    constexpr int no = 0;
    return report.state != report_state::printed || uo.confirm_reprint[0] != 'Y' ||
           confirm_box(phrase(txt::reprint_prompt), 0, phrase(report.name + ':', txt::reprint_question),
                       false, false) != no;
}

static bool print_and_mark(report_list_entry& entry, report_file& report, const print_setup& setup) {
    print_claim claim(report.facts.name);
    announce(txt::now_printing, report.facts);
    const print_result result = print_report(report, setup, claim);
    if (result == print_result::whole) change_mode(entry, report, true);
    const bool waits_for_more =
        result == print_result::in_part && report.facts.state != report_state::printed;
    if (waits_for_more) mess(txt::printed_in_part);
    return result != print_result::failed && !waits_for_more;
}

// These two give false when a report wasn't printed whole, so that nobody is asked to remove it.
static bool print_current(report_list_entry& entry, print_setup setup, bool from_list,
                          bool on_other_printer) {
    std::optional<report_file> report = open_entry(entry, with_messages | with_security);
    if (!report || !may_print_again(report->facts)) return false;
    if (from_list) {
        setup.use_form(report->facts.form);
        setup.reset_range(report->facts);
    }
    if (on_other_printer || (!from_list && setup.printer.empty())) {
        if (!choose_other_printer(setup)) return false;
    } else if (from_list) {
        setup_fields fields{setup};
        fields.take(report->facts);
        if (!print_setup_maint(fields, txt::print_title)) return false;
    }
    if (!has_printer(setup) || !may_go_on_with(report->facts)) return false;
    return print_and_mark(entry, *report, setup);
}

static bool print_tagged(report_list& list, print_setup setup, bool on_other_printer) {
    const std::string form = common_form(list.tagged);
    if (find_a_form(form)) setup.use_form(form);
    const bool chosen =
        on_other_printer
            ? choose_other_printer(setup)
            : print_setup_maint({.setup = setup, .own_form = form, .range_enabled = 0, .length_enabled = 0},
                                txt::print_tagged_title);
    if (!chosen || !has_printer(setup)) return false;
    bool all_printed = true;
    for (report_list_entry* entry : list.tagged) {
        std::optional<report_file> report = open_entry(*entry, with_security);
        all_printed &= report && report->facts.state != report_state::being_spooled &&
                       may_print_again(report->facts) && print_and_mark(*entry, *report, setup);
    }
    return all_printed;
}

void print_file(workplace& place, bool on_other_printer) {
    report_list& list = place.list;
    const bool has_printed = list.works_on_tags()
                                 ? print_tagged(list, place.setup, on_other_printer)
                                 : print_current(*list.current_entry(), place.setup,
                                                 place.from == origin::report_list, on_other_printer);
    if (!has_printed) return;
    rem_marked(list);
    clrmsg();
}

void print_all(workplace& place) {
    print_setup setup = place.setup;
    setup.form = no_form_name();
    setup.take_definition(nullptr);
    if (print_setup_maint({.setup = setup, .range_enabled = !place.list.works_on_tags(), .length_enabled = 0},
                          txt::print_unprinted_title) &&
        has_printer(setup))
        do_print_all(place.list, setup, false);
}

// --- The stationery in a printer ---

// Gives the printer's name in the file of form types, and what the file says of it.
static field_verdict formprinterval(std::string& printer, std::string& system_name, std::string& form) {
    const field_verdict found = gprinterval(printer);
    if (found != field_verdict::accepted) return found;
    if (is_slave_name(printer) || prt_is_slave != prt_ordinary) {
        printer = uo.printer;
        return refuse(txt::slave_has_no_form);
    }
    const printer_entry& entry = print_get_pc()->printer;
    system_name = entry.sysname.value_or(entry.dev);
    form = read_form_type(system_name).form_type.value_or(no_form_name());
    return found;
}

static field_verdict formfileval(std::string& form) {
    if (form.empty()) form = no_form_name();
    return field_verdict::accepted;
}

void form_type(const print_setup& setup) {
    const form_type_status file = read_form_type({}, true).status;
    if (file == form_type_status::no_access) mess(txt::no_form_type_access, in_quotes(form_types_path()));
    if (file != form_type_status::done) return;

    std::string printer = setup.printer, form;
    std::optional<std::string> system_name;
    const auto valid_printer = [&](std::string& value) {
        std::string name;
        const field_verdict found = formprinterval(value, name, form);
        if (found == field_verdict::accepted) system_name = name;
        return found;
    };
    const int result = run_form({phrase(txt::form_type_title),
                                 5,
                                 50,
                                 {{txt::type_printer_prompt, 1, 17, printer, printer_width, valid_printer,
                                   txt::printer_help, [&] { return show_all_printers(printer); }},
                                  {txt::type_prompt, 2, 17, form, form_width, formfileval, txt::type_help}}});
    if (result < 0 || !system_name) return;
    const form_type_status written = write_form_type(*system_name, form);
    if (written == form_type_status::done) return mess(txt::form_type_changed);
    const int error = errno;
    mess(txt::error, error, written == form_type_status::seek_failed ? txt::seeking_on : txt::writing_to,
         in_quotes(form_types_path()));
}

// --- The queue of a printer ---

static bool which_printer(std::string& printer) {
    if (pr_list.empty()) {
        mess(txt::no_printers_available);
        return false;
    }
    if (printer.empty()) printer = pr_list[0];
    return pr_list.size() == 1 ||
           form_accepted({phrase(txt::choose_printer_title),
                          4,
                          35,
                          {{txt::printer_name_prompt, 1, 15, printer, printer_width, gprinterval,
                            txt::printer_help, [&] { return show_all_printers(printer); }}}});
}

// Reads the entry of the printer that the user chooses.
static bool choose_queue(std::string printer, txt for_slave) {
    if (!which_printer(printer)) return false;
    if (is_slave_name(printer))
        mess(for_slave);
    else if (printers(printer) != 0)
        mess(txt::printer_definition, in_quotes(printer), txt::is_invalid);
    else
        return true;
    return false;
}

static void run_spooler_command(const std::string& command) {
    const window_owner window = open_owned_window(0, 24, 80, 0, 0, {});
    if (!window) return info_str(text_of(txt::no_window));
    wrun_child(spooler_arguments(command, {prt_sysname, ""}), window.get(), 0);
}

void show_status(const print_setup& setup) {
    if (choose_queue(setup.printer, txt::slave_has_no_queue)) run_spooler_command(prt_list);
}

void cancel_job(const print_setup& setup) {
    if (choose_queue(setup.printer, txt::cannot_cancel_slave) && user_confirms(txt::cancel_question))
        run_spooler_command(prt_kill);
}
