/*
 * Holds the form definitions in one sorted list, which is read from and written to a text file,
 * searched, and changed in memory. The changing functions save nothing themselves; write_forms
 * does that afterwards. Reading and writing both end by dropping personal defaults that no longer
 * fit, so pr_list must be filled before read_forms, or valid choices would vanish from the
 * profile. Lookups return pointers into the list, which hold until it is next changed or sorted.
 */
#include "printmgr/settings/forms.h"

#include <fcntl.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <sstream>
#include <tuple>

#include "lib/file_contents.h"
#include "lib/file_writers.h"
#include "lib/new_file.h"
#include "lib/site/paths.h"
#include "lib/site/profile.h"
#include "lib/text.h"
#include "printmgr/settings/printer_lists.h"
#include "printmgr/settings/user_defaults.h"
#include "printmgr/texts.h"

form_definitions all_fl_list;

static bool same_name(std::string_view a, std::string_view b) {
    return lower_case(a) == lower_case(b);
}

bool form_definition::is_of_type(std::string_view type) const {
    return same_name(name, type);
}

// The id alone isn't enough: once the definition with the highest id is removed, the next new one
// gets the same id. The name must match as well, here with its case.
bool form_definition::is_personal_default() const {
    return std::ranges::any_of(uo.forms,
                               [this](auto& chosen) { return chosen.id == id && chosen.name == name; });
}

// False sorts before true, so the negated flag puts a type's default ahead of its other
// definitions. find_a_form relies on this when it takes the first match.
static void sort_forms() {
    std::ranges::stable_sort(all_fl_list, {}, [](const form_definition& form) {
        return std::tuple(lower_case(form.name), !form.system_default, lower_case(form.printer),
                          lower_case(form.printcap));
    });
}

// --- The file ---

std::string forms_path() {
    return nettalvenlib + "forms";
}

static bool read_all_forms() {
    all_fl_list.clear();
    const std::optional<std::string> text = settled_contents(forms_path());
    // A file that doesn't exist counts as an empty list; other errors make the reading fail.
    // Nothing may come between this test and the read that set errno.
    if (!text) return errno == ENOENT;
    std::istringstream file(*text);
    for (std::string line; std::getline(file, line);) {
        // An empty line is skipped too, since line[0] is then the terminating null character.
        if (!std::isalnum(static_cast<unsigned char>(line[0]))) continue;
        const auto field = [&](int number) {
            return std::string(trimmed(get_token_string(line, ',', number)));
        };
        all_fl_list.push_back(
            {leading_number(field(0)), field(1), field(2), field(3), field(4) == "Y", field(5), field(6)});
    }
    sort_forms();
    return true;
}

static void check_personal_defaults() {
    // A choice survives if its id still exists, under the same name and on a printer that the user
    // has. The profile is written again only if something was dropped.
    const auto dropped = std::erase_if(uo.forms, [](const personal_form& chosen) {
        const form_definition* form = find_form_id(chosen.id);
        return !form || form->name != chosen.name || !is_listed_printer(form->printer);
    });
    if (dropped == 0) return;
    mess(txt::there_are, static_cast<int>(dropped), txt::defaults_invalid);
    write_user_forms(false);
}

bool read_forms() {
    if (!read_all_forms()) return false;
    check_personal_defaults();
    return true;
}

// A double quote can stand only between single ones.
std::string as_token(std::string_view value, bool always_quoted) {
    // An empty value stays without quotes even when they are asked for, so that line_of can cut
    // empty fields from the end of a line.
    if (value.empty() || (!always_quoted && value.find_first_of(",'\"") == value.npos))
        return std::string(value);
    // A quote inside closes the token, stands between single quotes and opens the token again: a"b
    // becomes "a"'"'"b".
    std::string token = "\"";
    for (const char byte : value) token += byte == '"' ? std::string(R"("'"'")") : std::string(1, byte);
    return token + '"';
}

static std::string line_of(const form_definition& form) {
    std::string line = std::to_string(form.id);
    for (const std::string& field :
         {as_token(form.name), as_token(form.printer), as_token(form.description, true),
          std::string(form.system_default ? "Y" : ""), as_token(form.printcap), as_token(form.preform)})
        line += ',' + field;
    // Empty fields at the end lose their commas: "7,INV,lp1,,,," is written as "7,INV,lp1". The id
    // in front ensures that something remains.
    return line.substr(0, line.find_last_not_of(',') + 1) + '\n';
}

bool write_forms() {
    std::string content;
    for (const form_definition& form : all_fl_list) content += line_of(form);
    const bool written = replace_or_overwrite_file(forms_path(), content);
    if (written)
        check_personal_defaults();
    else
        mess(txt::cannot_write_forms, forms_path(), txt::file_word);
    return written;
}

bool is_open_to_administrators(const std::string& preform) {
    file_writers administrators;
    // O_PATH needs no read permission on the file itself, so a file that this user can't read is
    // examined as well. If it can't be opened at all, the answer is true.
    const file_descriptor file(preform, O_PATH);
    return !file || (administrators.add_file_and_all_above(forms_path()) &&
                     administrators.may_all(file.get(), S_IROTH));
}

// --- Looking up ---

form_definitions usable_forms(std::string_view type) {
    form_definitions found;
    for (const form_definition& form : all_fl_list)
        if (is_listed_printer(form.printer) && (type.empty() || form.is_of_type(type))) found.push_back(form);
    return found;
}

const form_definition* find_a_form(std::string_view type, std::string_view printer) {
    const form_definition* found = nullptr;
    for (const form_definition& form : all_fl_list) {
        if (type.empty() || !form.is_of_type(type) || !is_listed_printer(form.printer)) continue;
        if (!printer.empty() && !same_name(form.printer, printer)) continue;
        // The personal default wins wherever it stands in the list, so the loop goes on after a
        // first find.
        if (form.is_personal_default()) return &form;
        // Without a printer only the site's default will do. With one, the first definition on it
        // is taken, which is the site's default if that is on this printer.
        if (!found && (form.system_default || !printer.empty())) found = &form;
    }
    return found;
}

const form_definition* find_form_id(int id) {
    const auto found = std::ranges::find(all_fl_list, id, &form_definition::id);
    return found == all_fl_list.end() ? nullptr : &*found;
}

// --- Changes ---

bool count_form_same(const form_definition& form) {
    // The form's own id is left out, so an edited definition doesn't clash with its stored self.
    return std::ranges::any_of(all_fl_list, [&](const form_definition& other) {
        return other.id != form.id && other.is_of_type(form.name) && same_name(other.printer, form.printer) &&
               same_name(other.preform, form.preform);
    });
}

static int get_next_form_id() {
    // One more than the highest id, and at least 1, because store_form takes 0 to mean a new
    // definition.
    return all_fl_list.empty() ? 1
                               : std::max(std::ranges::max(all_fl_list, {}, &form_definition::id).id, 0) + 1;
}

// The only definition of a type is its default.
static void settle_default(const std::string& type) {
    const auto of_type = [&](const form_definition& form) { return form.is_of_type(type); };
    // With two or more definitions no flag is changed, so a type can be left without a default
    // after its default is removed.
    if (std::ranges::count_if(all_fl_list, of_type) == 1)
        std::ranges::find_if(all_fl_list, of_type)->system_default = true;
    sort_forms();
}

int store_form(form_definition form) {
    const auto old = std::ranges::find(all_fl_list, form.id, &form_definition::id);
    if (form.id == 0 || old == all_fl_list.end()) {
        form.id = get_next_form_id();
        all_fl_list.push_back(form);
    } else {
        // A copy, because the next lines overwrite the entry and the sort moves it.
        const std::string old_type = old->name;
        // The caller's flag is ignored for an existing definition. It stays the default only
        // within its old type; moved to another, it becomes the default there only if it is alone.
        form.system_default = old->system_default && form.is_of_type(old_type);
        *old = form;
        settle_default(old_type);
    }
    settle_default(form.name);
    return form.id;
}

// The id must be in the list, as the result of the search is used unchecked.
void remove_form(int id) {
    const auto form = std::ranges::find(all_fl_list, id, &form_definition::id);
    const std::string type = form->name;
    all_fl_list.erase(form);
    settle_default(type);
}

void make_system_default(int id) {
    const std::string type = find_form_id(id)->name;
    for (form_definition& form : all_fl_list)
        if (form.is_of_type(type)) form.system_default = form.id == id;
    sort_forms();
}

void make_personal_default(const form_definition& form) {
    // At most one choice per type remains. The site's default isn't recorded, so a user who picks
    // it follows the site if that default changes later.
    std::erase_if(uo.forms, [&](const personal_form& chosen) { return form.is_of_type(chosen.name); });
    if (!form.system_default) uo.forms.push_back({form.id, form.name});
}
