// How a report is to be printed, as the user sees and edits it. An action that changes these works on a copy.
#pragma once

#include "printmgr/reports/report_file.h"
#include "printmgr/settings/forms.h"

inline constexpr int to_the_end = 9999;

struct print_setup {
    std::string form, printer;
    std::string printcap, preform, description;  // from the form's definition
    int picked_form = 0;                         // the id of a definition that the user has picked himself
    std::string from{"1"};                       // 0 asks for a banner page
    std::string to{std::to_string(to_the_end)};
    std::string copies{"1"};
    std::string page_length;  // of reports without form feeds

    print_setup();  // the user's default printer, no form, everything once

    void take_definition(const form_definition* definition);  // without its printer; none empties
    void use_form(std::string_view name);  // with the printer and all else of its default definition
    void use_form_on_this_printer(std::string_view name);
    void reset_range(const report_facts& report);
};
