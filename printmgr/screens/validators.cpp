/*
 * Checks what the user types into fields, and ties the print fields to a print setup. A validator
 * gets the text by reference, may rewrite it, and shows its message before it returns a refusal.
 * `refused` leaves the text in the field, while `undone` has `prompted_fields::judge` put the last
 * good one back. `setup_fields` goes further: an accepted form or printer also brings its form
 * definition into the setup. Its `take` has to be given the report, so that the page limit, the
 * report's own form and the length field fit it.
 */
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
    // Empty text passes, as nothing in it is outside the set; `dayval` thus accepts an empty
    // field.
    return text.find_first_not_of(characters) == std::string_view::npos;
}

static field_verdict number_between(const std::string& value, int least, int most, txt not_numeric,
                                    const std::string& out_of_range) {
    // A sign isn't a digit, so "-5" is refused as not numeric and not as out of range. For copies,
    // "2x" gets the first message and "1000" the second.
    if (!has_only(value)) return refuse(not_numeric);
    return leading_number(value) >= least && leading_number(value) <= most ? field_verdict::accepted
                                                                           : refuse(out_of_range);
}

static std::string range_up_to(int most) {
    return phrase(txt::range_from, 0, txt::range_to, most, txt::range_inclusive);
}

field_verdict dayval(std::string& value) {
    return has_only(value) ? field_verdict::accepted : refuse(txt::invalid_days);
}

field_verdict copyval(std::string& value) {
    return number_between(value, 1, 999, txt::copies_not_numeric, phrase(txt::copies_out_of_range));
}

field_verdict skipval(std::string& value) {
    // Lets the minus sign through, unlike the other number checks, and tests neither its place nor
    // a range.
    return has_only(value, "-0123456789") ? field_verdict::accepted : refuse(txt::skip_not_numeric);
}

field_verdict lineval(std::string& value) {
    constexpr int most_held = 20;
    return number_between(value, 0, most_held, txt::invalid_line, range_up_to(most_held));
}

field_verdict scalval(std::string& value) {
    return number_between(value, 50, 100, txt::scale_not_numeric, phrase(txt::scale_out_of_range));
}

field_verdict lengthval(std::string& value) {
    return number_between(value, 1, INT_MAX, txt::length_not_numeric, phrase(txt::length_not_positive));
}

field_verdict fromval(std::string& value, int pages) {
    if (!has_only(value)) return refuse(txt::from_not_numeric);
    // A page count below 1 sets no limit. In a report of 12 pages, "20" is changed to "12" but
    // still refused, so the user sees the new number before it counts.
    if (pages < 1 || leading_number(value) <= pages) return field_verdict::accepted;
    value = std::to_string(pages);
    return refuse(range_up_to(pages));
}

field_verdict toval(std::string& value, int from) {
    const field_verdict found =
        number_between(value, 1, INT_MAX, txt::to_not_numeric, phrase(txt::to_not_positive));
    // The range may be a single page: with From at 5, "5" is accepted and "4" is not.
    return found == field_verdict::accepted && leading_number(value) < from ? refuse(txt::to_before_from)
                                                                            : found;
}

// --- Letters ---

static field_verdict one_of(std::string& value, std::string_view letters, txt otherwise) {
    map2upper(value);
    // The first letter decides, after the whole text was put in capitals: "yes" becomes "YES" and
    // passes. Empty text passes too.
    return value.empty() || letters.find(value[0]) != letters.npos ? field_verdict::accepted
                                                                   : refuse(otherwise);
}

field_verdict yesnoval(std::string& value) {
    return one_of(value, "YN", txt::yes_or_no);
}

field_verdict xmltxtval(std::string& value) {
    return one_of(value, "XHT", txt::format_help);
}

field_verdict sortbyval(std::string& value) {
    return one_of(value, "UD", txt::user_or_date);
}

field_verdict formsizeval(std::string& value) {
    const field_verdict found = one_of(value, "NW", txt::normal_or_wide);
    // The verdict stays a refusal although the text is now valid, so the replacement isn't taken
    // without the user.
    if (found == field_verdict::refused) value = "N";
    return found;
}

// --- Printers ---

field_verdict check_printer(std::string& value) {
    map2lower(value);
    // Such a name is accepted with a warning, before the printer list is consulted.
    if (is_slave_name(value)) {
        info_str(text_of(txt::slave_warning));
        return field_verdict::accepted;
    }
    if (value.empty())
        mess(txt::printer_mandatory);
    else if (!is_listed_printer(value) || printers(value) != 0)
        mess(txt::printer, in_quotes(value), txt::printer_not_defined);
    else
        return field_verdict::accepted;
    // Reached after either message. As `undone` and not `refused`, it makes the field show its
    // last good printer again.
    return field_verdict::undone;
}

field_verdict defprinterval(std::string& value) {
    return value.empty() ? field_verdict::accepted : check_printer(value);
}

field_verdict gprinterval(std::string& value) {
    // An empty field stands for the user's default printer, which is then checked like a typed
    // one.
    if (value.empty()) value = uo.printer;
    return check_printer(value);
}

// --- Names and files ---

field_verdict formtypeval(std::string& value) {
    // The name that stands for no form counts as empty, in whatever case it is typed, and is
    // refused with it.
    if (lower_case(value) == lower_case(no_form_name())) value = "";
    return value.empty() ? refuse(txt::form_mandatory) : field_verdict::accepted;
}

// Also turns its backslashes into slashes.
static bool path_has_blank(std::string& value) {
    std::ranges::replace(value, '\\', '/');
    return value.find(' ') != std::string::npos;
}

static std::filesystem::file_status status_of(const std::string& path) {
    std::error_code missing;
    // The overload with an error code doesn't throw; for a missing file it returns a status for
    // which `exists` is false.
    return std::filesystem::status(path, missing);
}

field_verdict preformval(std::string& value) {
    // Must come before the file is looked for, since it also rewrites the slashes in the path. A
    // missing file is reported ahead of a blank in its name.
    const bool has_blank = path_has_blank(value);
    if (!value.empty() && !exists(status_of(value)))
        return refuse(txt::preprinted_form, in_quotes(value), txt::does_not_exist);
    return has_blank ? refuse(txt::blank_in_name) : field_verdict::accepted;
}

field_verdict textval(std::string& value) {
    constexpr int level_to_overwrite_any = 8;
    if (value.empty()) return refuse(txt::file_mandatory);
    struct stat file {};
    if (stat(value.c_str(), &file) != 0) return field_verdict::accepted;
    const passwd* user = getpwnam(user_name.c_str());
    // In a remote directory no file counts as the user's own, so below level 8 an existing file is
    // refused there. From level 8 on the owner doesn't matter, but the question whether to
    // overwrite is still asked.
    const bool is_own = !directory_is_remote() && user && user->pw_uid == file.st_uid;
    if (security < level_to_overwrite_any && !is_own)
        return refuse(phrase(txt::sorry) + ',', txt::file_word, in_quotes(value), txt::may_not_overwrite);
    return user_confirms(txt::overwrite_question) ? field_verdict::accepted : field_verdict::refused;
}

field_verdict pcfileval(std::string& value) {
    if (value.empty()) return refuse(txt::pc_mandatory);
    return path_has_blank(value) ? refuse(txt::blank_in_pc_name) : field_verdict::accepted;
}

field_verdict hpformval(std::string& value) {
    if (value.empty()) return refuse(txt::file_mandatory);
    const bool has_blank = path_has_blank(value);
    // Kept for the messages, because `value` is cut or emptied below.
    const std::string path = value;
    const std::filesystem::file_status status = status_of(value);
    if (exists(status) && has_blank) {
        // Keeps what stands before the first blank: "a.pcl old" becomes "a.pcl". It is refused all
        // the same, as the shortened name hasn't been looked up yet.
        value = path.substr(0, path.find(' '));
        return refuse(txt::blank_in_name);
    }
    if (exists(status) && !is_directory(status)) return field_verdict::accepted;
    value = "";
    return exists(status) ? refuse(in_quotes(path), txt::is_a_directory)
                          : refuse(txt::pcl_file, in_quotes(path), txt::does_not_exist);
}

// --- The print setup ---

void setup_fields::take(const report_facts& report) {
    own_form = report.form;
    pages = report.pages;
    // The table of fields points to this flag, so the length can be entered only for a report
    // without form feeds.
    length_enabled = !report.has_form_feeds;
}

// The definition that the user has picked holds against the default one, while he keeps its form type.
const form_definition* setup_fields::picked() const {
    const form_definition* definition = setup.picked_form ? find_form_id(setup.picked_form) : nullptr;
    return definition && definition->is_of_type(setup.form) ? definition : nullptr;
}

field_verdict setup_fields::formval(std::string& value, const std::string& before) {
    if (value.empty()) value = no_form_name();
    // In the form field `value` is `setup.form` itself, so `picked` already compares with the
    // newly typed type. A definition picked from the list goes before the one that `find_a_form`
    // gives.
    if (value == no_form_name() || !usable_forms(value).empty()) {
        setup.take_definition(picked() ? picked() : find_a_form(value));
        return field_verdict::accepted;
    }
    // A form without usable definitions may stay if it was there when the fields were made or is
    // the report's own. The setup's definition isn't changed then.
    if (value == before || value == own_form) return field_verdict::accepted;
    mess(txt::form_button, in_quotes(value), txt::form_not_defined);
    value = own_form.empty() ? no_form_name() : own_form;
    return field_verdict::refused;
}

field_verdict setup_fields::printerval(std::string& value, bool may_be_empty) {
    const field_verdict found = may_be_empty ? defprinterval(value) : gprinterval(value);
    // A refused or empty printer leaves description, form and definition untouched.
    if (found != field_verdict::accepted || value.empty()) return found;
    setup.description.clear();
    const form_definition* definition = picked();
    // The picked definition holds if it is for this printer; otherwise one of the same form type
    // is looked for on the printer. When there is none, the form stays and the description remains
    // empty.
    if (!definition || value != definition->printer) definition = find_a_form(setup.form, value);
    if (definition) {
        setup.form = definition->name;
        setup.take_definition(definition);
    }
    return found;
}

std::vector<prompted_field> setup_fields::in_form() {
    constexpr int column = 14;
    // `before` is copied when the fields are made, because the field overwrites `setup.form`. The
    // lambdas and the enabled flags refer to this object, which must outlive the returned fields.
    const auto valid_form = [this, before = setup.form](std::string& value) {
        return formval(value, before);
    };
    const auto valid_printer = [this](std::string& value) { return printerval(value, false); };
    const auto valid_from = [this](std::string& value) { return fromval(value, pages); };
    // Reads From at the moment of the check, so a value just typed there already counts.
    const auto valid_to = [this](std::string& value) { return toval(value, leading_number(setup.from)); };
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
        {txt::length_prompt, 6, column, setup.page_length, number_width, lengthval, {}, {}, &length_enabled}};
}

std::vector<prompted_field> setup_fields::on_screen() {
    // The rows follow the order of the fields in `in_form`; one added there needs a row here.
    // Prompts are dropped because `show_report_frame` draws them on these same rows.
    constexpr int column = 18, rows[] = {6, 8, 9, 10, 11, 12};
    std::vector<prompted_field> fields = in_form();
    for (std::size_t at = 0; at < fields.size(); ++at) {
        fields[at].prompt = {};
        fields[at].row = rows[at];
        fields[at].column = column;
    }
    // Field 1 is the printer. Here it may stay empty, whereas `in_form` alone would fill in the
    // user's default.
    fields[1].validate = [this](std::string& value) { return printerval(value, true); };
    return fields;
}
