/*
 * Moves the user's choices between the profile and uo. The printer stands in a shared section, the
 * rest in the one named by whoami, which must be set first. Simple options go through one table
 * for reading and writing, while the personal forms are two parallel lists of ids and names.
 * Changes are handed over entry by entry and then committed together.
 */
#include "printmgr/settings/user_defaults.h"

#include "lib/site/paths.h"
#include "lib/site/profile.h"
#include "printmgr/settings/forms.h"
#include "printmgr/settings/printer_lists.h"
#include "printmgr/texts.h"

std::string whoami;
user_options uo;

namespace {

constexpr char shared_section[] = "Global", printer_key[] = "Printer";
constexpr char form_ids_key[] = "Form Id", form_names_key[] = "Form Name";

struct stored_option {
    const char* key;
    // Refers to the member of uo itself, so reading can assign through a const table entry.
    std::string& value;
    std::string otherwise;
};

}  // namespace

static std::vector<stored_option> stored_options() {
    // The environment sets only the fallback for this option; a value in the profile goes before
    // it.
    const bool confirms = environment_text("ZORPRINT_CONFIRM_REPRINT").starts_with('Y');
    return {{"List Sort", uo.list_sort, "U"},
            {"List Filter", uo.list_filter, "Y"},
            {"Print Option First", uo.print_first, "Y"},
            {"Default Scale", uo.scale, "80"},
            {"Confirm Reprint", uo.confirm_reprint, confirms ? "Y" : "N"}};
}

static void read_user_forms() {
    const std::string ids = get_profile_string(whoami, form_ids_key);
    const std::string names = get_profile_string(whoami, form_names_key);
    uo.forms.clear();
    // The number of forms read so far is the position of the next name. The third id thus takes
    // token 2 of the names.
    for (const std::string& id : words_of(ids, ","))
        uo.forms.push_back(
            {leading_number(id), get_token_string(names, ',', static_cast<int>(uo.forms.size()))});
}

static void commit() {
    if (!write_profile_cache()) mess(txt::cannot_write_defaults);
}

void get_user_defaults() {
    uo.printer = get_profile_string(shared_section, printer_key, pr_list.empty() ? "" : pr_list[0]);
    for (const stored_option& option : stored_options())
        option.value = get_profile_string(whoami, option.key, option.otherwise);
    uo.scale_in_use = uo.scale;
    read_user_forms();
    flush_profile_cache();
}

void write_user_defaults() {
    write_profile_string(shared_section, printer_key, uo.printer);
    for (const stored_option& option : stored_options())
        write_profile_string(whoami, option.key, option.value);
    commit();
}

void write_user_forms(bool with_printer) {
    if (with_printer) write_profile_string(shared_section, printer_key, uo.printer);
    std::string ids, names;
    for (const personal_form& form : uo.forms) {
        // The ids decide about the comma for both lists, as an id is never empty but a name could
        // be. Forms 3 "A" and 7 "B,C" give the ids 3,7 and the names A,"B,C".
        const char* const separator = ids.empty() ? "" : ",";
        ids += separator + std::to_string(form.id);
        names += separator + as_token(form.name);
    }
    write_profile_string(whoami, form_ids_key, ids);
    write_profile_string(whoami, form_names_key, names);
    commit();
}
