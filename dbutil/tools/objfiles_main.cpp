// objfiles [-o OBJECT] [-d DICTIONARY]: shows the data file of an object of the dictionary, and creates,
// empties or deletes it.
#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <ctime>
#include <optional>

#include "dbaccess/dbaccess.h"
#include "dbaccess/dictionary/dictionary_layouts.h"
#include "dbaccess/dictionary/dictionary_records.h"
#include "dbutil/data_file.h"
#include "dbutil/utility_texts.h"
#include "display/process/notifications.h"
#include "display/widgets/dialogs.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/site/session_table.h"
#include "lib/site/settings.h"
#include "lib/site/user_registration.h"
#include "lib/standard_files.h"
#include "runtime/options.h"
#include "spool/user_interface.h"

namespace {

// The security a user needs before do_object offers any change; below it the object is only shown.
constexpr int level_for_changes = 8;
constexpr int name_row = 3, name_column = 16, question_row = 16, label_column = 9, value_column = 22;

struct chosen_object {
    object_layout layout;
    std::string filename;
    // Set by a successful count alone. After a failed open it stays false, and ask_what_to_do then
    // offers no deletion.
    bool is_there = false;
    int records = 0;  // below 0: there may be some
};

}  // namespace

// Installed by main as hooks.tidy_up. ackmsg comes first, while the display is still up. std::exit
// doesn't return to main, so the destructors of main's locals don't run.
static void end_program(int status) {
    ackmsg();
    end_disp_int();
    io_terminate(status);
    end_utab();
    std::exit(status);
}

// The value is cut so that the window's last column stays free: in a window 80 wide, 80 - 22 - 1
// leaves 57 characters.
static void show_pair(int row, int column, tx label, std::string_view value) {
    disp_text(std_win, 0, row, column, text_of(label));
    disp_text(std_win, 0, row, value_column, value.substr(0, std_win->width - value_column - 1));
}

static void show_frame(const std::string& dictionary) {
    constexpr int date_column = 56, date_length = 24;
    const std::time_t now = std::time(nullptr);
    disp_clear(di_get_std_win(text_of(tx::objfiles_title)));
    disp_text(std_win, 0, 0, 0, user_name);
    // ctime ends its text with a newline, which the length of 24 leaves out. From column 56 the
    // date fills columns 56 to 79.
    disp_text(std_win, 0, 0, date_column, std::string_view(std::ctime(&now), date_length));
    disp_box(std_win, 0, 1, 0, 1, 80);
    // The dictionary has to be open before dictname[0] is shown below. A failure ends the program
    // here, with the frame half drawn.
    if (open_dict(dictionary, true) != 0) tidy_up(-1);
    disp_box(std_win, 0, 19, 1, 4, 79);
    show_pair(20, 2, tx::dictionary_prompt, dictname[0]);
    const std::string server = environment_text("ZORSERVER");
    show_pair(21, 2, server.empty() ? tx::directory_prompt : tx::host_prompt,
              server.empty() ? current_directory() : server);
}

// Opens the file read-only, so that looking at an object doesn't create its file. A missing file
// leaves records at 0, as nothing can be lost there; other failures set it to -1, and is_sure then
// treats the file as one with records.
static void show_file_state(chosen_object& object) {
    const auto show = [](const std::string& text) { disp_text(std_win, 0, 10, label_column, text); };
    data_file file(object.layout, object.filename);
    if (!file.open(mode_tolerant | mode_read_only)) {
        if (iserrno == ENOENT) return show(text_of(tx::no_file));
        object.records = -1;
        return show(text_of(tx::cannot_access));
    }
    // A count can succeed and still give a number below 0; the file is then reported as existing,
    // without a number.
    object.is_there = file.count_records(object.records);
    if (!object.is_there) object.records = -1;
    if (!object.is_there)
        message("%s '%s'", text_of(tx::no_status), object.filename.c_str());
    else
        show(object.records < 0 ? text_of(tx::file_exists)
                                : text_format("%s = %d", text_of(tx::file_has_records), object.records));
}

// Shows the object; none when it can't be used.
static std::optional<chosen_object> find_obj(const std::string& name) {
    // The level is taken from dict.obj before the fault is looked at, but used only in the branch
    // without a fault.
    const dictionary_layout found = gen_ob_dict(name);
    const object_layout& layout = found.layout;
    const int level = get(dict.obj.data(), dict_object::obj_sec);
    if (found.fault == layout_fault::no_object) {
        message("%s", text_of(tx::object_not_found));
    } else if (found.fault != layout_fault::none) {
        message("%s", text_of(tx::bad_definition));
        message("%s", text_of(tx::may_be_corrupt));
    } else if ((layout.file_type == 'I' || layout.file_type == 'M') && gen_ob_kd(layout).empty()) {
        message("%s", text_of(tx::bad_keys));
    } else {
        chosen_object object{layout, data_file_name(layout.file, layout.suffix)};
        show_pair(6, label_column, tx::description_prompt, get(dict.obj.data(), dict_object::obj_doc));
        show_pair(7, label_column, tx::file_prompt, object.filename);
        show_file_state(object);
        // By now the object is on the screen, whatever the user's level. A level that is too low
        // only withholds the result, so that do_object stops: an object of level 5 is returned at
        // security 5, but not at 4.
        if (level <= security) return object;
        message("%s %d %s", text_of(tx::level_required), level, text_of(tx::to_access));
    }
    return std::nullopt;
}

// Where records would be lost, the question says so, and Enter alone keeps them.
static bool is_sure(const chosen_object& object, bool deletes) {
    constexpr int yes = 0, no = 1;
    // Counts -1 as a loss too, since the file may hold records. Only a known 0 preselects yes,
    // even for a deletion.
    const bool loses = object.records != 0;
    std::string question = text_of(deletes ? tx::sure_to_delete
                                   : loses ? tx::sure_to_empty
                                           : tx::sure_to_create);
    // With 12 records the question begins with "12" and the words on the loss. An unknown number
    // adds nothing here, yet no stays preselected.
    if (object.records > 0)
        question.insert(0, text_format("%d %s ", object.records, text_of(tx::records_will_be_lost)));
    return yes_no_box(text_of(tx::confirm_title), loses ? no : yes, question) == yes;
}

// Creating and emptying are the same step, an open with mode_create; only the message tells them
// apart, by is_there. A close that fails counts as a failure to create, and iserrno gives the
// reason in either case.
static void change_file(const chosen_object& object, bool deletes) {
    if (!is_sure(object, deletes)) return;
    data_file file(object.layout, object.filename);
    const char* const name = object.filename.c_str();
    if (deletes ? file.erase() : file.open(mode_create) && file.close())
        message("%s '%s' %s", text_of(tx::the_file), name,
                text_of(deletes           ? tx::deleted
                        : object.is_there ? tx::reset
                                          : tx::created));
    else
        message("%s '%s' (%s)", text_of(deletes ? tx::cannot_delete : tx::cannot_create), name,
                err_desc(iserrno));
}

static bool leaves(int key) {
    return key == di_key_cancel || key == di_key_previous;
}

// Asks until an answer leads to a change or the user leaves. A 'D' is accepted only where the file
// is there; otherwise the message says that there is none, and the question comes again.
static void ask_what_to_do(const chosen_object& object) {
    const std::string question =
        text_of(tx::create_or_reset) + std::string(object.is_there ? text_of(tx::or_delete) : "") + "?";
    disp_text(std_win, 0, question_row, 0, question);
    for (;;) {
        // Made anew in each round, so that a wrong answer is replaced by the proposed 'C'.
        char answer[] = "C";
        // The field begins two columns behind the end of the question: after 30 characters, in
        // columns 0 to 29, it is at column 32.
        const int key = di_input(std_win, 0, question_row, static_cast<int>(question.size()) + 2, answer, 1);
        if (leaves(key) || key == di_key_up) return;
        map2upper(answer);
        if (key < 0)
            disp_beep();
        else if (key == di_key_enter || answer[0] == 'C' || answer[0] == ' ')
            return change_file(object, false);
        else if (answer[0] == 'D' && object.is_there)
            return change_file(object, true);
        else
            message("%s", text_of(answer[0] == 'D' ? tx::no_file : tx::c_or_d));
    }
}

// Takes a copy of the name, as it is turned to lower case for the look-up. find_obj has already
// told the user why when it returns nothing.
static void do_object(std::string name) {
    map2lower(name);
    const std::optional<chosen_object> object = find_obj(name);
    if (!object) return;
    if (security < level_for_changes)
        dispmsg("%s", text_of(tx::needs_level_8));
    else
        ask_what_to_do(*object);
}

// Runs before a name is asked for or shown, so that the lines of the previous object are gone.
static void show_name_prompt() {
    disp_clear_area(std_win, 2, 0, 17, std_win->width, di_clear_all);
    disp_text_sz(std_win, 0, name_row, 0, text_of(tx::name_prompt), name_column - 1);
}

// Empty when the user leaves.
static std::string ask_for_name() {
    constexpr int longest = dict_object::obj_name.length;
    show_name_prompt();
    for (;;) {
        char name[longest + 1] = "";
        const int key = di_input(std_win, 0, name_row, name_column, name, longest);
        if (leaves(key)) return {};
        // The result of di_input serves as the length typed. Keys below 0 that don't leave are
        // taken as length 0, which gives an empty text, a beep and another try.
        const std::string_view typed = trimmed({name, static_cast<std::size_t>(std::max(key, 0))});
        if (!typed.empty()) return std::string(typed);
        disp_beep();
    }
}

int main(int argc, char** argv) {
    fill_standard_files();
    install_user_interface();
    db_install_hooks();
    hooks.texts = utility_texts;
    // Set before the display starts and signals are handled, so that end_program is in place when
    // one of the later steps has to end the program.
    hooks.tidy_up = end_program;
    init_disp_int();
    end_tidily_on_signals();
    zor_ctrl();
    zor_user();
    zor_utab(argv[0], current_directory());
    zor_db();

    // Being optional, it tells a missing -o from one with an empty name.
    std::optional<std::string> object;
    std::string dictionary;
    const option options[] = {
        {'o', option_value::required, [&](const std::string& name) { object = name; }},
        {'d', option_value::required, [&](const std::string& name) { dictionary = name; }}};
    std::vector<std::string> arguments(argv + 1, argv + argc);
    // Words left over after the options are an error too: the object is named by -o only.
    if (!read_options(arguments, options, option_style::exact) || !arguments.empty()) {
        message("%s: %s [-o %s] [-d %s]", text_of(tx::objfiles_usage), argv[0], text_of(tx::object_word),
                text_of(tx::dictionary_word));
        tidy_up(-1);
    }
    show_frame(dictionary);
    if (object) {
        show_name_prompt();
        disp_text(std_win, 0, name_row, name_column, *object);
        do_object(*object);
    } else {
        // An empty name can only mean that the user leaves, since ask_for_name refuses to return
        // one that was typed.
        for (std::string name; !(name = ask_for_name()).empty();) do_object(name);
    }
    close_dict();
    tidy_up(0);
}
