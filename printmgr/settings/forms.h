// lib/forms says how each type of stationery is printed on. A line is one definition:
//
//     id,form type,printer,"description",Y for the type's default,printcap entry,pre-printed form
//
// A user may prefer another definition of a type to the default one, and sees only those of his printers.
#pragma once

#include <string>
#include <string_view>
#include <vector>

struct form_definition {
    int id = 0;
    std::string name = {}, printer = {}, description = {};
    bool system_default = false;
    std::string printcap = {}, preform = {};

    bool is_of_type(std::string_view type) const;  // whatever the case
    bool is_personal_default() const;
    bool operator==(const form_definition&) const = default;
};
using form_definitions = std::vector<form_definition>;

extern form_definitions all_fl_list;  // by type, each type's default first

std::string forms_path();
// Also forgets the personal defaults whose definitions are gone. False when the file can't be read.
bool read_forms();
bool write_forms();  // under a `forms_lock`; false after a message
// Whether all who administer the forms may read the file that goes before each page, which they have named:
// it could be a private one of the user's. Also true of none.
bool is_open_to_administrators(const std::string& preform);

std::string as_token(std::string_view value, bool always_quoted = false);  // for `get_token_string`

// Those of the user's printers: of one type, or without a name all.
form_definitions usable_forms(std::string_view type = {});
// The user's own default of the type, else the site's. With a printer: among its definitions, or else any of
// them.
const form_definition* find_a_form(std::string_view type, std::string_view printer = {});
const form_definition* find_form_id(int id);

// --- Changes, in memory ---

bool count_form_same(const form_definition& form);  // another has its type, printer and pre-printed form
int store_form(form_definition form);               // without an id as a new one; gives the id
void remove_form(int id);
void make_system_default(int id);
void make_personal_default(const form_definition& form);
