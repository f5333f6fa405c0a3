// The rules of the fields that several screens have, or that need to know nothing but their text. Each tells
// the user what is wrong.
#pragma once

#include "printmgr/screens/field_set.h"
#include "printmgr/settings/print_setup.h"

verdict dayval(field_text& value);
verdict copyval(field_text& value);
verdict skipval(field_text& value);
verdict lineval(field_text& value);
verdict scalval(field_text& value);
verdict lengthval(field_text& value);
verdict fromval(field_text& value, int pages);  // of the report; 0 when unknown
verdict toval(field_text& value, int from);

verdict yesnoval(field_text& value);
verdict xmltxtval(field_text& value);
verdict sortbyval(field_text& value);
verdict formsizeval(field_text& value);

verdict check_printer(field_text& value);
verdict defprinterval(field_text& value);  // may be empty
verdict gprinterval(field_text& value);    // empty means the user's default printer

verdict formtypeval(field_text& value);
verdict preformval(field_text& value);
verdict textval(field_text& value);  // a file to be written
verdict pcfileval(field_text& value);
verdict hpformval(field_text& value);

// The six fields of a print setup, which stand on the main screen, the report screen and in a form of their
// own.
struct setup_fields {
    print_setup& setup;
    std::string own_form = {};  // of the report: needs no definition
    int pages = 0;
    int range_enabled = 1, length_enabled = 1;

    void take(const report_facts& report);
    std::vector<form_field> on_screen();  // without prompts; the printer may stay empty
    std::vector<form_field> in_form();

  private:
    verdict formval(field_text& value, const std::string& before);
    verdict printerval(field_text& value, bool may_be_empty);
    const form_definition* picked() const;
};
