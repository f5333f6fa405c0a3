// The rules of the fields that several screens have, or that need to know nothing but their text. Each tells
// the user what is wrong.
#pragma once

#include "printmgr/screens/prompted_fields.h"
#include "printmgr/settings/print_setup.h"

field_verdict dayval(std::string& value);
field_verdict copyval(std::string& value);
field_verdict skipval(std::string& value);
field_verdict lineval(std::string& value);
field_verdict scalval(std::string& value);
field_verdict lengthval(std::string& value);
field_verdict fromval(std::string& value, int pages);  // of the report; 0 when unknown
field_verdict toval(std::string& value, int from);

field_verdict yesnoval(std::string& value);
field_verdict xmltxtval(std::string& value);
field_verdict sortbyval(std::string& value);
field_verdict formsizeval(std::string& value);

field_verdict check_printer(std::string& value);
field_verdict defprinterval(std::string& value);  // may be empty
field_verdict gprinterval(std::string& value);    // empty means the user's default printer

field_verdict formtypeval(std::string& value);
field_verdict preformval(std::string& value);
field_verdict textval(std::string& value);  // a file to be written
field_verdict pcfileval(std::string& value);
field_verdict hpformval(std::string& value);

// The six fields of a print setup, which stand on the main screen, the report screen and in a form of their
// own.
struct setup_fields {
    print_setup& setup;
    std::string own_form = {};  // of the report: needs no definition
    int pages = 0;
    int range_enabled = 1, length_enabled = 1;

    void take(const report_facts& report);
    std::vector<prompted_field> on_screen();  // without prompts; the printer may stay empty
    std::vector<prompted_field> in_form();

  private:
    field_verdict formval(std::string& value, const std::string& before);
    field_verdict printerval(std::string& value, bool may_be_empty);
    const form_definition* picked() const;
};
