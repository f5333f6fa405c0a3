// The menus Report, Extra and Others, the forms for the program's settings, and the help page.
#include <cstdlib>

#include "enquiry/builder/files/files.h"
#include "enquiry/builder/forms/form_parts.h"
#include "enquiry/builder/forms/option_editors.h"
#include "enquiry/builder/forms/ordered_list.h"
#include "enquiry/builder/model/conversion.h"
#include "enquiry/builder/model/reader.h"
#include "enquiry/builder/model/writer.h"
#include "enquiry/builder/program/main_screen.h"
#include "enquiry/builder/program/program.h"
#include "enquiry/common/picking/help_page.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"

namespace zorenq {

using text = builder_text;

namespace {
// Runs the builder's pop-up menus from tables that pair a label and a help text with the function
// behind them. `choose` puts a table up and hands back the index of the chosen entry, and
// `run_popup` repeats this until the user leaves. The Report menu has a loop of its own, since its
// entries depend on the output format and one of them replaces the model. The entries of Report
// and Extra work on the shared model and set `changed` themselves, while the settings forms edit
// copies that count only once accepted.
struct popup_entry {
    text label, help;
    void (*run)();
};
}  // namespace

// The index of the entry that was chosen, below 0 when the user leaves.
static int choose(di_window* window, std::span<const popup_entry> entries, int current) {
    // Screen rows start at 1, but the buttons follow the order of the table, so the number that
    // comes back indexes `entries` directly.
    std::vector<menu_button> options;
    for (int row = 1; const popup_entry& entry : entries)
        options.push_back(menu_entry(entry.label, entry.help, row++, 2));
    return di_get_option(window, options, current, true, 0);
}

// The last choice is passed back as the next starting point, so the cursor stays on it. A window
// that could not be opened ends the loop before anything is asked.
static void run_popup(const window_owner& window, std::span<const popup_entry> entries) {
    for (int choice = 0; window && (choice = choose(window.get(), entries, choice)) >= 0;)
        entries[choice].run();
}

// --- Report ---

// The text was readable a moment ago. Should the dictionary have changed since, a partial model must not be
// left to be saved.
static void read_again(const std::string& list) {
    // Any other result ends in `tidy_up`, which unwinds by an exception, so callers go on only
    // with a whole model.
    if (read_enquiry(enquiry_path, list, error_reports::boxes) == reading::statement) return;
    tell_user(text::cant_modify);
    tidy_up(status_failed);
}

// The conversion needs a model fresh from the reader and spoils it, and the file is to be replaced only once:
// so the enquiry is read from its text in memory, and once more when the old file stays.
static bool convert_list() {
    // Only a list can be converted, and not one that prints labels and has `tlines` as well.
    if (enq.format != output_format::list || (enq.labels && !enq.tlines.empty())) {
        tell_user(text::cant_convert);
        return false;
    }
    if (confirm(text_of(text::convert_question), false) != confirm_yes) return false;
    info_str(text_of(text::converting));
    // Taken from the model and not from the file, so edits that are not saved yet survive a
    // conversion that fails or is declined.
    const std::string list = enquiry_text();
    if (!reads_back(list)) return false;
    read_again(list);
    // `re_parse` is reached only when the conversion succeeded, and then loads the new file. If
    // either fails, the list is read back from memory. The answer is true in both cases, because
    // the model has been read anew whether or not a report was made.
    if (!convert_rpt(runs_or_is_wanted) || !re_parse()) read_again(list);
    return true;
}

bool do_report(di_window* main_window) {
    // The last entry has no function: the loop catches its index first, because it needs the
    // answer of `convert_list`.
    static constexpr popup_entry entries[] = {
        {text::unique_record, text::unique_record_help,
         [] { mod_ordlist(list_kind::unique_records, enq.unirec); }},
        {text::report_title, text::report_title_help, mod_title},
        {text::field_order, text::field_order_help,
         [] { mod_ordlist(list_kind::field_order, enq.fldorder); }},
        {text::page_breaks, text::page_breaks_help, [] { mod_ordlist(list_kind::new_page, enq.newpage); }},
        {text::report_width, text::report_width_help, mod_width},
        {text::label_format, text::label_format_help, mod_label},
        {text::output_format_command, text::output_format_help, no_headings},
        {text::list_to_report, text::list_to_report_help, nullptr}};
    // Positions in the table above, to be kept in step with it. The conversion must stay last:
    // `first(7 + is_list)` offers all eight entries for a list and the first seven otherwise.
    constexpr int format_entry = 6, conversion_entry = 7;
    const window_owner window = open_builder_window(10, 19, 12, 61, text_of(text::report_menu));
    for (int choice = 0; window;) {
        // Looked at anew each time round, since the format entry can change what the menu may
        // offer.
        const bool is_list = enq.format == output_format::list;
        disp_clear(window.get());
        choice = enq.format == output_format::excel
                     ? format_entry
                     : choose(window.get(), std::span(entries).first(conversion_entry + is_list), choice);
        if (choice < 0) break;
        if (choice == conversion_entry) {
            // After a true answer the caller must load its lists again, so the menu closes. A
            // refusal leaves it open.
            if (convert_list()) return true;
            continue;
        }
        // Set before the entry runs, so it doesn't depend on what the form reports.
        changed = true;
        entries[choice].run();
        if (choice != format_entry) continue;
        show_format(main_window);
        disp_refresh_all(0);
        // With this format the next round would open the same form again without a menu, and the
        // user could not get out.
        if (enq.format == output_format::excel) break;
    }
    return false;
}

// --- Extra ---

void do_extra() {
    static constexpr popup_entry entries[] = {
        {text::outer_join, text::outer_join_help, [] { changed = true, mod_optional(); }},
        {text::distinct, text::distinct_help, [] { changed = true, sel_unique_records(); }}};
    // The window's owner is a temporary that lives until `run_popup` returns, so the window stays
    // open for the whole loop.
    run_popup(open_builder_window(4, 15, 18, 64, text_of(text::extra_menu)), entries);
}

// --- Others ---

namespace {
struct setting {
    text prompt;
    // Refers to the caller's string, which an accepted form overwrites.
    std::string& value;
};
}  // namespace

// Two settings, one below the other. False when the form was cancelled.
static bool settings_form(text heading, int heading_column, int column, int width, setting upper,
                          setting lower) {
    const window_owner window = open_wide_window(8, 15);
    if (!window) return false;
    show_heading(window.get(), heading_column, heading);
    show_prompt(window.get(), 3, 2, upper.prompt);
    show_prompt(window.get(), 4, 2, lower.prompt);
    // The form edits these copies, so a cancelled one leaves both settings as they were.
    std::string first = upper.value, second = lower.value;
    std::array fields{text_field(3, column, first, width), text_field(4, column, second, width)};
    if (!run_form(window.get(), fields, 7)) return false;
    upper.value = first;
    lower.value = second;
    return true;
}

// The form writes straight into `builder`, which `run_editor` consults at each call, so the next
// edit already uses the new editor.
static void change_editor() {
    settings_form(text::editor_heading, 32, 14, 64, {text::editor_prompt, builder.editor},
                  {text::parameters_prompt, builder.editor_parameters});
}

// These settings live in the process's environment, so the form works on local strings that are
// exported only after it was accepted.
static void change_dict() {
    std::string global = environment_text("ZORDICT"), local = environment_text("ZORUSRDICT");
    if (!settings_form(text::dictionary_heading, 30, 10, 67, {text::global_prompt, global},
                       {text::local_prompt, local}))
        return;
    const auto export_name = [](const char* variable, const std::string& name) {
        // An empty name removes the variable, since one set to an empty text would still exist for
        // whoever looks it up.
        name.empty() ? unsetenv(variable) : put_env(variable, name);
    };
    export_name("ZORDICT", global);
    export_name("ZORUSRDICT", local);
}

// None of these entries touches `changed`: the settings are no part of the enquiry.
void do_others() {
    static constexpr popup_entry entries[] = {
        {text::change_data, text::change_data_help, [] { do_chdir(builder.data_directory, true); }},
        {text::change_dictionary, text::change_dictionary_help, change_dict},
        {text::change_editor, text::change_editor_help, change_editor}};
    run_popup(open_builder_window(5, 21, 17, 59, text_of(text::other_menu)), entries);
}

// --- help ---

int give_help() {
    constexpr int page_lines = 23;
    const std::string path = talvenbin + "zorenq.hlp";
    if (!show_help_page(path, page_lines))
        message("%s '%s' %s", text_of(text::help_file), path.c_str(), text_of(text::not_found));
    return 0;
}

}  // namespace zorenq
