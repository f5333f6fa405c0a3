#include "printmgr/screens/validators.h"

#include <pwd.h>
#include <sys/stat.h>

#include <algorithm>
#include <climits>
#include <filesystem>

#include "lib/site/user_registration.h"
#include "printmgr/screens/pickers.h"
#include "printmgr/settings/printer_lists.h"
#include "printmgr/settings/user_defaults.h"
#include "spool/printing/printing.h"

// --- Numbers ---

static bool has_only(std::string_view text, std::string_view characters = "0123456789") {
    return text.find_first_not_of(characters) == std::string_view::npos;
}

static verdict number_between(const field_text& value, int least, int most, txt::number not_numeric,
                              const std::string& out_of_range) {
    if (!has_only(value)) return refuse(not_numeric);
    return value.number() >= least && value.number() <= most ? verdict::accepted : refuse(out_of_range);
}

static std::string range_up_to(int most) {
    return phrase(txt::range_from, 0, txt::range_to, most, txt::range_inclusive);
}

verdict dayval(field_text& value) {
    return has_only(value) ? verdict::accepted : refuse(txt::invalid_days);
}

verdict copyval(field_text& value) {
    return number_between(value, 1, 999, txt::copies_not_numeric, phrase(txt::copies_out_of_range));
}

verdict skipval(field_text& value) {
    return has_only(value, "-0123456789") ? verdict::accepted : refuse(txt::skip_not_numeric);
}

verdict lineval(field_text& value) {
    constexpr int most_held = 20;
    return number_between(value, 0, most_held, txt::invalid_line, range_up_to(most_held));
}

verdict scalval(field_text& value) {
    return number_between(value, 50, 100, txt::scale_not_numeric, phrase(txt::scale_out_of_range));
}

verdict lengthval(field_text& value) {
    return number_between(value, 1, INT_MAX, txt::length_not_numeric, phrase(txt::length_not_positive));
}

verdict fromval(field_text& value, int pages) {
    if (!has_only(value)) return refuse(txt::from_not_numeric);
    if (pages < 1 || value.number() <= pages) return verdict::accepted;
    value = std::to_string(pages);
    return refuse(range_up_to(pages));
}

verdict toval(field_text& value, int from) {
    const verdict found =
        number_between(value, 1, INT_MAX, txt::to_not_numeric, phrase(txt::to_not_positive));
    return found == verdict::accepted && value.number() < from ? refuse(txt::to_before_from) : found;
}

// --- Letters ---

static verdict one_of(field_text& value, std::string_view letters, txt::number otherwise) {
    map2upper(value.room());
    return value.empty() || letters.find(value.letter()) != letters.npos ? verdict::accepted
                                                                         : refuse(otherwise);
}

verdict yesnoval(field_text& value) {
    return one_of(value, "YN", txt::yes_or_no);
}

verdict xmltxtval(field_text& value) {
    return one_of(value, "XHT", txt::format_help);
}

verdict sortbyval(field_text& value) {
    return one_of(value, "UD", txt::user_or_date);
}

verdict formsizeval(field_text& value) {
    const verdict found = one_of(value, "NW", txt::normal_or_wide);
    if (found == verdict::refused) value = "N";
    return found;
}

// --- Printers ---

verdict check_printer(field_text& value) {
    map2lower(value.room());
    if (is_slave_name(value)) {
        info_str(lang_trans(txt::slave_warning));
        return verdict::accepted;
    }
    if (value.empty())
        mess(txt::printer_mandatory);
    else if (!is_listed_printer(value) || printers(value) != 0)
        mess(txt::printer, in_quotes(value), txt::printer_not_defined);
    else
        return verdict::accepted;
    return verdict::undone;
}

verdict defprinterval(field_text& value) {
    return value.empty() ? verdict::accepted : check_printer(value);
}

verdict gprinterval(field_text& value) {
    if (value.empty()) value = uo.printer;
    return check_printer(value);
}

// --- Names and files ---

verdict formtypeval(field_text& value) {
    if (lower_case(value) == lower_case(no_form_name())) value = "";
    return value.empty() ? refuse(txt::form_mandatory) : verdict::accepted;
}

// Also turns its backslashes into slashes.
static bool path_has_blank(field_text& value) {
    std::ranges::replace(value.room(), '\\', '/');
    return value.str().find(' ') != std::string::npos;
}

static std::filesystem::file_status status_of(const field_text& path) {
    std::error_code missing;
    return std::filesystem::status(path.str(), missing);
}

verdict preformval(field_text& value) {
    const bool has_blank = path_has_blank(value);
    if (!value.empty() && !exists(status_of(value)))
        return refuse(txt::preprinted_form, in_quotes(value), txt::does_not_exist);
    return has_blank ? refuse(txt::blank_in_name) : verdict::accepted;
}

verdict textval(field_text& value) {
    constexpr int level_to_overwrite_any = 8;
    if (value.empty()) return refuse(txt::file_mandatory);
    struct stat file {};
    if (stat(value.str().c_str(), &file) != 0) return verdict::accepted;
    const passwd* user = getpwnam(user_name.c_str());
    const bool is_own = !directory_is_remote() && user && user->pw_uid == file.st_uid;
    if (security < level_to_overwrite_any && !is_own)
        return refuse(phrase(txt::sorry) + ',', txt::file_word, in_quotes(value), txt::may_not_overwrite);
    return user_confirms(txt::overwrite_question) ? verdict::accepted : verdict::refused;
}

verdict pcfileval(field_text& value) {
    if (value.empty()) return refuse(txt::pc_mandatory);
    return path_has_blank(value) ? refuse(txt::blank_in_pc_name) : verdict::accepted;
}

verdict hpformval(field_text& value) {
    if (value.empty()) return refuse(txt::file_mandatory);
    const bool has_blank = path_has_blank(value);
    const std::string path = value.str();
    const std::filesystem::file_status status = status_of(value);
    if (exists(status) && has_blank) {
        value = path.substr(0, path.find(' '));
        return refuse(txt::blank_in_name);
    }
    if (exists(status) && !is_directory(status)) return verdict::accepted;
    value = "";
    return exists(status) ? refuse(in_quotes(path), txt::is_a_directory)
                          : refuse(txt::pcl_file, in_quotes(path), txt::does_not_exist);
}

// --- The print setup ---

void setup_fields::take(const report_facts& report) {
    own_form = report.form;
    pages = report.pages;
    length_enabled = !report.has_form_feeds;
}

// The definition that the user has picked holds against the default one, while he keeps its form type.
const form_definition* setup_fields::picked() const {
    const form_definition* definition = setup.picked_form ? find_form_id(setup.picked_form) : nullptr;
    return definition && definition->is_of_type(setup.form) ? definition : nullptr;
}

verdict setup_fields::formval(field_text& value, const std::string& before) {
    if (value.empty()) value = no_form_name();
    if (value == no_form_name() || !usable_forms(value).empty()) {
        setup.take_definition(picked() ? picked() : find_a_form(value));
        return verdict::accepted;
    }
    if (value == before || value == own_form) return verdict::accepted;
    mess(txt::form_button, in_quotes(value), txt::form_not_defined);
    value = own_form.empty() ? no_form_name() : own_form;
    return verdict::refused;
}

verdict setup_fields::printerval(field_text& value, bool may_be_empty) {
    const verdict found = may_be_empty ? defprinterval(value) : gprinterval(value);
    if (found != verdict::accepted || value.empty()) return found;
    setup.description.clear();
    const form_definition* definition = picked();
    if (!definition || value != definition->printer) definition = find_a_form(setup.form, value);
    if (definition) {
        setup.form = definition->name;
        setup.take_definition(definition);
    }
    return found;
}

std::vector<form_field> setup_fields::in_form() {
    constexpr int column = 14;
    const auto valid_form = [this, before = setup.form.str()](field_text& value) {
        return formval(value, before);
    };
    const auto valid_printer = [this](field_text& value) { return printerval(value, false); };
    const auto valid_from = [this](field_text& value) { return fromval(value, pages); };
    const auto valid_to = [this](field_text& value) { return toval(value, setup.from.number()); };
    return {
        {txt::form_prompt, 1, column, setup.form, form_width, valid_form, txt::form_help,
         [this] { return show_all_forms(setup); }},
        {txt::printer_prompt, 2, column, setup.printer, printer_width, valid_printer, txt::printer_help,
         [this] { return show_all_avail_printers(setup); }},
        {txt::from_prompt,
         3,
         column,
         setup.from,
         number_width,
         valid_from,
         txt::from_help,
         {},
         &range_enabled},
        {txt::to_prompt, 4, column, setup.to, number_width, valid_to, txt::to_help, {}, &range_enabled},
        {txt::copies_prompt, 5, column, setup.copies, number_width, copyval, txt::copies_help},
        {txt::length_prompt, 6, column, setup.page_length, number_width, lengthval, 0, {}, &length_enabled}};
}

std::vector<form_field> setup_fields::on_screen() {
    constexpr int column = 18, rows[] = {6, 8, 9, 10, 11, 12};
    std::vector<form_field> fields = in_form();
    for (std::size_t at = 0; at < fields.size(); ++at) {
        fields[at].prompt = 0;
        fields[at].row = rows[at];
        fields[at].column = column;
    }
    fields[1].validate = [this](field_text& value) { return printerval(value, true); };
    return fields;
}
