// The screens of the user's defaults, of his forms, and of the forms of the whole site.
#include <algorithm>

#include "printmgr/screens/pickers.h"
#include "printmgr/screens/screens.h"
#include "printmgr/screens/validators.h"
#include "printmgr/settings/forms_lock.h"
#include "printmgr/settings/user_defaults.h"

static prompted_field default_printer_field(txt prompt, int row, int column) {
    return {prompt, row, column, uo.printer, printer_width, defprinterval, txt::printer_help, [] {
                return show_all_printers(uo.printer);
            }};
}

// --- The site's forms ---

// False when the user has cancelled, or left out what a definition must have.
static bool forms_name_admin_maint(form_definition& form) {
    constexpr int column = 18, printcap_width = 15, preform_width = 55;
    std::string name(form.name), printer(form.printer), printcap(form.printcap), preform(form.preform),
        description(form.description);
    if (!form_accepted(
            {phrase(txt::definition_title),
             8,
             74,
             {{txt::definition_name_prompt, 1, column, name, form_width, formtypeval, txt::form_help},
              {txt::definition_printer_prompt, 2, column, printer, printer_width, check_printer,
               txt::printer_help, [&] { return show_all_printers(printer); }},
              {txt::definition_printcap_prompt,
               3,
               column,
               printcap,
               printcap_width,
               {},
               txt::printcap_help,
               [&] { return show_all_printcaps(printcap); }},
              {txt::definition_preform_prompt,
               4,
               column,
               preform,
               preform_width,
               preformval,
               txt::preform_help,
               {},
               nullptr,
               longest_path},
              {txt::definition_description_prompt,
               5,
               column,
               description,
               form_width,
               {},
               txt::description_help}}}))
        return false;
    if (name.empty() || printer.empty()) {
        mess(name.empty() ? txt::form_mandatory : txt::printer_mandatory);
        return false;
    }
    const auto text = [](const std::string& field) { return std::string(trimmed(field)); };
    form = {form.id,        text(name),   text(printer), text(description), form.system_default,
            text(printcap), text(preform)};
    return true;
}

namespace {

struct forms_administration {
    di_window* window;
    std::string report_form;  // that of the reports in hand
    bool filtered = true;
    form_definitions shown = {};
    list_view view{
        window,
        {3, 11, form_columns(),
         [this](int index) { return form_cells(shown[index], shown[index].system_default ? "S" : ""); }},
        2};

    void create_form_list(int current_id);
    void edit(form_definition form);
    void run();
};

}  // namespace

void forms_administration::create_form_list(int current_id) {
    const int before = view.current();
    const form_definition* wanted = find_form_id(current_id);
    if (wanted && !wanted->is_of_type(report_form)) filtered = false;
    shown = all_fl_list;
    if (filtered && !report_form.empty())
        std::erase_if(shown, [this](const form_definition& form) { return !form.is_of_type(report_form); });
    const auto found = std::ranges::find(shown, current_id, &form_definition::id);
    view.show(static_cast<int>(shown.size()),
              found == shown.end() ? before : static_cast<int>(found - shown.begin()));
}

void forms_administration::edit(form_definition form) {
    const form_definition before = form;
    if (!forms_name_admin_maint(form)) return;
    const bool is_as_before =
        form.name == before.name && form.printer == before.printer && form.preform == before.preform;
    if (!is_as_before && count_form_same(form)) return mess(txt::not_unique);
    create_form_list(store_form(form));
}

void forms_administration::run() {
    const auto with_current = [this](auto change) {
        return [this, change] {
            if (view.has_current(txt::not_on_a_form)) change(form_definition(shown[view.current()]));
        };
    };
    const auto remove = [this](const form_definition& form) {
        remove_form(form.id);
        create_form_list(-1);
    };
    const auto make_default = [this](const form_definition& form) {
        make_system_default(form.id);
        create_form_list(form.id);
    };
    const auto toggle_filter = [this] {
        filtered = !filtered;
        create_form_list(-1);
    };
    const buttons offered = {{txt::add, txt::add_help, [this] { edit({.name = report_form}); }},
                             {txt::correct, txt::correct_form_help,
                              with_current([this](const form_definition& form) { edit(form); })},
                             {txt::remove, txt::remove_form_help, with_current(remove)},
                             list_view::next_screen(txt::next_forms_help),
                             list_view::previous_screen(txt::previous_forms_help),
                             {txt::all_forms, txt::all_forms_help, toggle_filter},
                             {txt::make_default, txt::make_default_help, with_current(make_default)}};
    view.show(0, 0);
    create_form_list(-1);
    while (view.serve(offered)) {
    }
}

static void forms_admin(const std::string& report_form) {
    const forms_lock lock;
    if (!lock) return;
    if (!read_forms()) return mess(txt::cannot_open_file, forms_path());
    const form_definitions before = all_fl_list;
    if (const window_owner window = open_window(14, 75, phrase(txt::system_forms_title))) {
        show_labels(window.get(), form_headings());
        show_labels(window.get(), {{txt::system_wide_legend, 0, 59}});
        forms_administration{window.get(), report_form}.run();
    }
    if (all_fl_list != before) write_forms();
}

// --- The user's forms ---

// Of each type the definition that is printed with, or else the first.
static form_definitions construct_user_forms_list() {
    form_definitions types;
    for (const form_definition& form : usable_forms()) {
        if (!types.empty() && types.back().is_of_type(form.name)) continue;
        const form_definition* chosen = find_a_form(form.name);
        types.push_back(chosen ? *chosen : form);
    }
    return types;
}

static void choose_personal_default(form_definition form) {
    if (usable_forms(form.name).size() == 1)
        mess(txt::only_one_form, in_quotes(form.name));
    else if (show_default_forms(std::string(form.name), form))
        make_personal_default(form);
}

static void forms_entry_maint(di_window* window, const std::string& report_form) {
    show_labels(window, form_headings());
    show_labels(window, {{txt::personal_legend, 0, 50}});
    prompted_fields printer(window, {default_printer_field(txt::default_printer_prompt, 0, 17)});
    printer.show();
    form_definitions types;
    const auto forms_maint_line = [&](int index) {
        const form_definition& form = types[index];
        return form_cells(form, form.system_default ? "S" : form.is_personal_default() ? "U" : "");
    };
    list_view view(window, {3, 12, form_columns(), forms_maint_line}, 2);
    const auto renew = [&](int current) {
        types = construct_user_forms_list();
        view.show(static_cast<int>(types.size()), current);
    };
    const auto maintain = [&] {
        if (view.has_current(txt::not_on_a_form)) choose_personal_default(types[view.current()]);
        renew(view.current());
    };
    const auto administer = [&] {
        forms_admin(report_form);
        renew(view.current());
    };
    renew(0);
    while (view.serve({list_view::next_screen(txt::next_forms_help),
                       list_view::previous_screen(txt::previous_forms_help),
                       {txt::maintain, txt::maintain_help, maintain},
                       {txt::default_printer, txt::default_printer_help, [&] { printer.enter(); }},
                       {txt::administration, txt::administration_help, administer}})) {
    }
}

static void user_defaults_maint(di_window* window, const report_list& list) {
    constexpr int column = 17;
    show_labels(window, {{txt::review_heading, 6, 0}});
    prompted_fields fields(
        window,
        {default_printer_field(txt::printer_name_prompt, 1, column),
         {txt::print_first_prompt, 2, column, uo.print_first, number_width, yesnoval, txt::print_first_help},
         {txt::scale_prompt, 3, column, uo.scale, number_width, scalval},
         {txt::reprint_prompt, 4, column, uo.confirm_reprint, number_width, yesnoval, txt::reprint_help},
         {txt::sort_prompt, 7, column, uo.list_sort, number_width, sortbyval, txt::sort_help},
         {txt::filter_prompt, 8, column, uo.list_filter, number_width, yesnoval, txt::filter_help}});
    const buttons offered = {{txt::correct, txt::correct_help, [&] { fields.enter(false); }},
                             {txt::forms, txt::forms_help, [&] { forms_maint(list); }}};
    button_bar bar(window, 11);
    do {
        fields.show();
    } while (bar.choose(offered) != di_key_cancel);
}

void forms_maint(const report_list& list) {
    if (const window_owner window = open_window(15, 76, phrase(txt::personal_forms_title)))
        forms_entry_maint(window.get(), common_form(list.chosen()));
    write_user_forms(true);
}

void user_defaults(workplace& place) {
    if (const window_owner window = open_window(11, 35, phrase(txt::defaults_title)))
        user_defaults_maint(window.get(), place.list);
    write_user_defaults();
    uo.scale_in_use = uo.scale;
    // The list's setup is for any of its reports, so it doesn't take the current one's form.
    if (place.from == origin::report_list || !read_rl(place.list, place.setup, open_quietly))
        place.setup.use_form(place.setup.form);
}
