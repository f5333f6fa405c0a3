// Reads the enquiry or has a new one set up, and runs the main screen with its commands.
#include "enquiry/builder/program/main_screen.h"

#include <algorithm>
#include <filesystem>

#include "display/text_width.h"
#include "enquiry/builder/browsers/browsers.h"
#include "enquiry/builder/files/files.h"
#include "enquiry/builder/forms/field_form.h"
#include "enquiry/builder/forms/form_parts.h"
#include "enquiry/builder/forms/option_editors.h"
#include "enquiry/builder/forms/ordered_list.h"
#include "enquiry/builder/model/reader.h"
#include "enquiry/builder/model/writer.h"
#include "enquiry/builder/program/program.h"
#include "enquiry/builder/program/trial_run.h"
#include "enquiry/builder/select_list/field_panel.h"
#include "enquiry/builder/select_list/select_editor.h"
#include "language/screen_messages.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/site/user_registration.h"

namespace zorenq {

using text = builder_text;

// --- the file ---

bool reads_back(const std::string& enquiry) {
    // The text is tried on the reader before it gets near the file. On false save_enquiry gives
    // up, and the old file remains.
    if (is_readable(enquiry, error_reports::boxes)) return true;
    tell_user(text::not_saved);
    return false;
}

bool runs_or_is_wanted() {
    const std::optional<objection> found = runner_objection();
    if (!found) return true;
    dispmsg("%s", found->text.c_str());
    // A warning is shown and saving goes on. After another objection the user is asked, and an
    // answer other than yes stops the saving.
    return found->is_warning || confirm(text_of(text::save_all_the_same), false) == confirm_yes;
}

bool save_enquiry() {
    // The text is made once, so that what was checked is exactly what is stored.
    const std::string enquiry = enquiry_text();
    // The order matters: a text that can't be read back isn't offered for saving all the same, and
    // the file is touched last. On a failure changed stays set, so leaving the screen asks again.
    if (!reads_back(enquiry) || !runs_or_is_wanted() || !store_enquiry(enquiry)) return false;
    changed = false;
    return true;
}

// The reports of errors take the place of what the main window shows.
static reading read_file() {
    disp_clear(nullptr);
    err_curr = 0;
    const reading result = read_enquiry_file(enquiry_path, error_reports::listed);
    // A file that can't be opened ends the program here, so the callers needn't deal with this
    // result.
    if (result == reading::cant_open) {
        message("%s '%s'", text_of(text::cant_open), enquiry_path.c_str());
        tidy_up(status_failed);
    }
    // Model and file agree after reading, so there is nothing to save.
    changed = false;
    return result;
}

bool re_parse() {
    const reading result = read_file();
    if (result == reading::errors) {
        tell_user(text::cant_modify);
        tidy_up(status_failed);
    }
    // What is left besides a statement gives false: edit_enquiry then has a new enquiry set up,
    // and report leaves the screen.
    return result == reading::statement;
}

static std::filesystem::file_time_type modification_time() {
    std::error_code error;
    // With the error code a failure ends in a message to the user and not in an exception.
    const auto time = std::filesystem::last_write_time(enquiry_path, error);
    if (!error) return time;
    tell_user(text::stat_error);
    tidy_up(status_failed);
}

// --- the head of the screen ---

void show_format(di_window* window) {
    constexpr int column = 22, width = 12;
    std::string_view name;
    switch (enq.format) {
        case output_format::list: name = "LST"; break;
        case output_format::report: name = "RPT"; break;
        case output_format::spreadsheet: name = text_of(text::spreadsheet_format); break;
        case output_format::external: name = text_of(text::external_format); break;
        case output_format::excel: name = text_of(text::excel_format); break;
    }
    // A shorter name would otherwise leave the end of a longer one standing.
    disp_clear_area(window, 1, column, 1, width, di_clear_all);
    disp_text_sz(window, 0, 1, column, name, width);
}

static void show_head(di_window* window) {
    constexpr int label_width = 9, first_free_column = 35;
    // The value of the kind is the index, so the names have to follow the order of statement_kind.
    static constexpr const char* kind_names[] = {"", "SELECT", "INSERT", "UPDATE", "DELETE"};
    disp_clear(window);
    show_prompt(window, 1, 0, text::type_caption);
    disp_text(window, 0, 1, 6, kind_names[static_cast<int>(enq.kind)]);
    show_prompt(window, 1, 14, text::format_caption);
    show_format(window);
    // Of a long path the end says most.
    std::string_view name = enquiry_path;
    // Takes for granted that the path ends with the extension, as the characters are cut off
    // without a look at them.
    name.remove_suffix(enquiry_extension.size());
    name = end_in_columns(name, DISP_COLS - first_free_column - label_width);
    // The name ends at the right edge. On a screen of 80 columns it gets at most 36, and one of 10
    // columns starts at 70 with its caption at 61.
    const int column = DISP_COLS - text_width(name);
    show_prompt(window, 1, column - label_width, text::enquiry_caption);
    disp_text(window, 0, 1, column, name);
}

// --- the commands ---

namespace {

enum class command { select, modify, where, group_by, having, order_by, comment, edit, report, extra };

struct command_entry {
    command code;
    text label, help;
};

}  // namespace

// Deletes and updates get a short menu with the commands that their statements have a use for.
// Other kinds share the long one, so run_command itself has to turn down the order and the report
// for an insert.
static std::vector<command_entry> commands_of(statement_kind kind) {
    const command_entry select{command::select, text::select_label, text::select_help},
        where{command::where, text::where_command, text::where_help},
        comment{command::comment, text::comment_command, text::comment_help},
        edit{command::edit, text::edit_command, text::edit_enquiry_help};
    if (kind == statement_kind::remove) return {select, where, comment, edit};
    if (kind == statement_kind::update)
        return {
            select, where, {command::modify, text::modify_fields, text::modify_field_help}, comment, edit};
    return {select,
            {command::modify, text::modify_field, text::modify_field_help},
            where,
            {command::group_by, text::group_by_command, text::group_by_help},
            {command::having, text::having_command, text::having_help},
            {command::order_by, text::order_by_command, text::order_by_help},
            comment,
            edit,
            {command::report, text::report_command, text::report_help},
            {command::extra, text::extra_command, text::extra_help}};
}

namespace {

// Loads the screen once and then serves keys until is_left is set. Panel and menu are made from
// the model, so whoever selects other fields or reads the file again must call reload.
class main_screen {
  public:
    explicit main_screen(di_window* main) : window(main), panel(main) {}
    void run();

  private:
    void reload();
    void serve(int key);
    void run_command(command code);
    void select_fields(const std::string& name = {}, const std::string& object = {});
    void modify_field();
    void edit_file();
    void report();
    void ask_to_leave();

    di_window* window;
    field_panel panel;
    // Filled in reload together with menu, one button for each entry, so that the number of a
    // button is an index into this list. While it is empty, no enquiry has been on the screen yet.
    std::vector<command_entry> commands;
    std::vector<menu_button> menu;
    bool is_left = false;
};

}  // namespace

void main_screen::reload() {
    constexpr int menu_row = 22;
    if (enq.objects.empty()) {
        // An enquiry that was on the screen goes from its file only if the user wants that.
        const bool is_kept = !commands.empty() && confirm(text_of(text::save_question), false) != confirm_yes;
        // The screen is left with the file untouched or with the emptied enquiry stored. If
        // storing fails, it stays open with a model that has no objects.
        is_left = is_kept || save_enquiry();
        if (is_left) return;
    }
    info_str(text_of(text::loading));
    panel.load();
    clrmsg();
    show_head(window);
    panel.draw();
    commands = commands_of(enq.kind);
    menu.clear();
    for (const command_entry& entry : commands)
        menu.push_back(menu_entry(entry.label, entry.help, menu.empty() ? menu_row : -1));
}

void main_screen::select_fields(const std::string& name, const std::string& object) {
    // Set before the selection starts, so even one that is broken off counts as a change.
    changed = true;
    // Has to be noted before the selection changes the fields, because the titles are compared
    // with it afterwards.
    const std::set<std::string> before = selected_names();
    if (!sel_obj_fld(name, object)) return;
    for (const std::string& gone : drop_deselected_from_titles(before))
        dispmsg("%s %s", text_of(text::gone_from_titles), gone.c_str());
    reload();
}

void main_screen::modify_field() {
    if (enq.kind == statement_kind::remove) return tell_user(text::not_for_delete);
    if (enq.format == output_format::excel) return tell_user(text::not_in_excel);
    enq_field* const field = panel.current_field();
    if (!field) return tell_user(text::put_cursor_on_field);
    // The refusals above come first and leave the mark alone.
    changed = true;
    mod_field(*field);
}

void main_screen::edit_file() {
    // The editor works on the file and not on the model. Changes that weren't saved would be lost
    // when the file is read again, so a failed save ends the command.
    if (changed && !save_enquiry()) return;
    // Taken after the save, which changes the time itself. If the time is the same after the
    // editor, the model still holds and isn't read again.
    const auto before = modification_time();
    run_editor(enquiry_path);
    if (modification_time() == before) return;
    const reading result = read_file();
    if (result == reading::errors) tell_user(text::cant_modify);
    // Errors that were made in the editor close the screen with a message, whereas re_parse would
    // end the whole program.
    is_left = result != reading::statement;
    if (!is_left) reload();
}

void main_screen::report() {
    if (enq.format != output_format::report) {
        if (do_report(window)) reload();
    } else if (save_enquiry() && enq_do_child({talvenbin + "zorr_pnt", enquiry_path})) {
        // The child was given the path and may have rewritten the file, so the model is read anew.
        // For the same reason the enquiry had to be saved before the call.
        is_left = !re_parse();
        if (!is_left) reload();
    }
}

void main_screen::run_command(command code) {
    if ((code == command::order_by || code == command::report) && enq.kind != statement_kind::select)
        return tell_user(text::only_for_select);
    // Cases that return leave the mark to what they call. Those that break end in the line below,
    // and so count as a change even if the user altered nothing.
    switch (code) {
        case command::select: return select_fields();
        case command::modify: return modify_field();
        case command::edit: return edit_file();
        case command::report: return report();
        case command::extra: return do_extra();
        case command::where: mod_where(condition_clause::where); break;
        case command::having: mod_where(condition_clause::having); break;
        case command::group_by: mod_ordlist(list_kind::group_by, enq.group_by); break;
        case command::order_by: mod_ordlist(list_kind::order_by, enq.ordlist); break;
        case command::comment: mod_comments(); break;
    }
    changed = true;
}

// A user who is gone cancels every question: then the file stays as it is.
void main_screen::ask_to_leave() {
    // Without changes there is no question, and the answer counts as no.
    const int answer = changed ? confirm(text_of(text::save_question), true) : confirm_no;
    // A yes leaves only if the save succeeds, so a failed one keeps the user's work on the screen.
    is_left = answer == confirm_no || (answer == confirm_yes && save_enquiry()) || must_backout > 0;
}

void main_screen::serve(int key) {
    // Numbers from 0 up are buttons of the menu, in the order of commands. Keys have negative
    // codes.
    if (key >= 0) return run_command(commands[key].code);
    if (key == di_key_cancel) return ask_to_leave();
    // The panel gets the key first. Of what it doesn't take, only a mouse click and the lookup key
    // go on: on a field they open its form, on a heading the selection for that object.
    if (panel.steer(key) || (key != di_key_mouse_select && key != di_key_lookup)) return;
    if (panel.click_on_field())
        modify_field();
    else if (const obj_fld_entry* entry = panel.clicked_heading())
        select_fields(entry->name, entry->object);
}

void main_screen::run() {
    // The first reload may already set is_left, when the enquiry has no objects. Then no key is
    // read.
    for (reload(); !is_left;) serve(di_get_mode_arrow(window, menu, 0, true, 0));
}

// False when the user doesn't say what kind it is to be.
static bool set_up_new_enquiry() {
    // Below the highest level there is no question, and the new enquiry is a select.
    enq.kind = security < highest_level ? statement_kind::select : ask_type_enquiry();
    if (enq.kind == statement_kind::none) return false;
    // Counts as fresh only while view runs.
    new_enq = enquiry_age::fresh;
    view(view_start::top);
    new_enq = enquiry_age::existing;
    changed = true;
    // Only the reader makes the items of an insert's select part, which its clauses refer to.
    if (enq.kind == statement_kind::insert && !enq.objects.empty() && save_enquiry()) re_parse();
    // Saving and reading an insert have cleared the mark. It is set again, so that leaving the
    // screen still asks.
    changed = true;
    mod_where(condition_clause::where);
    return true;
}

void edit_enquiry(di_window* window) {
    new_enq = enquiry_age::existing;
    // The screen is made once the model is filled, from the file or by the user. If the user
    // doesn't choose a kind, there is no screen at all.
    if (re_parse() || set_up_new_enquiry()) main_screen(window).run();
}

}  // namespace zorenq
