/*
 * Fills and changes the settings for printing a report. A form's name is looked up with
 * find_a_form, and the definition found supplies the printer capability, pre-printed form and
 * description. The two ways of choosing a form differ in whether the printer follows the form or
 * stays.
 */
#include "printmgr/settings/print_setup.h"

#include "lib/site/paths.h"
#include "printmgr/settings/user_defaults.h"
#include "printmgr/texts.h"

static std::string default_page_length() {
    const std::string given = environment_text("ZORLENGTH");
    // Digits alone count: "66" is used, while "-5" and "6x" give "70".
    const bool is_number = !given.empty() && given.find_first_not_of("0123456789") == given.npos;
    return is_number ? std::to_string(leading_number(given)) : "70";
}

print_setup::print_setup() : form(no_form_name()), printer(uo.printer), page_length(default_page_length()) {}

void print_setup::take_definition(const form_definition* definition) {
    const form_definition& taken = definition ? *definition : form_definition{};
    printcap = taken.printcap;
    preform = taken.preform;
    description = taken.description;
}

void print_setup::use_form(std::string_view name) {
    form = name.empty() ? no_form_name() : std::string(name);
    // A name chosen here replaces a definition that was picked by id.
    picked_form = 0;
    const form_definition* definition = find_a_form(name);
    printer = definition ? definition->printer : uo.printer;
    take_definition(definition);
}

void print_setup::use_form_on_this_printer(std::string_view name) {
    form = name.empty() ? no_form_name() : std::string(name);
    // Without a matching definition the earlier printcap, preform and description stay, unlike in
    // use_form, which empties them.
    if (const form_definition* definition = find_a_form(name, printer)) take_definition(definition);
}

void print_setup::reset_range(const report_facts& report) {
    from = "1";
    to = std::to_string(to_the_end);
    copies = "1";
    page_length =
        report.has_form_feeds && report.length > 0 ? std::to_string(report.length) : default_page_length();
}
