// Picking a field to print: from the objects of a dictionary, from the fields that the source defines, or by
// a typed name. Each list ends by saying which comes next.
#include <climits>
#include <cstdlib>
#include <utility>

#include "compiler/definitions/name_checks.h"
#include "enquiry/common/picking/answers.h"
#include "enquiry/common/picking/dictionary_lists.h"
#include "painter/common/browsing/pick_list.h"
#include "painter/common/text/reader.h"
#include "painter/report/dialogs/dialogs.h"
#include "painter/report/model/model.h"
#include "painter/report/model/texts.h"

namespace painter::report {

namespace {

using enum pnt_text;

// Serves both as the next list to show, for the first four, and as the outcome of a dialog or
// list. `stay` means ask again where you are, `back` return to the list before; `chosen` and
// `cancelled` end the browser.
enum class step { objects, fields, near_fields, code_fields, back, stay, chosen, cancelled };

// Numbered on from `select_command`, so that none of them equals it and one variable can hold them
// all.
enum { find_command = select_command + 1, next_dictionary_command, other_field_command, code_fields_command };

}  // namespace

// The browser opens where it was left.
static std::optional<browsed_dictionary> dictionary;
// The object whose fields are listed. When it is empty the browser opens with the list of objects,
// otherwise with the fields of this one.
static std::string cobj;

// The commands offered depend on the situation: when an enquiry is read there is only selecting,
// and the next dictionary is offered in the list of objects alone.
static list_style style_of(listed kind, pnt_text title, const std::string& subject, int dash,
                           int subject_column) {
    list_style style{kind, text_of(title), subject, dash, subject_column, {}, text_of(browser_keys), true};
    const bool objects = kind == listed::objects && !reading_enquiry();
    style.commands.push_back(
        {select_command, text_of(select_label), text_of(objects ? select_object_help : select_field_help)});
    if (reading_enquiry()) return style;
    style.commands.push_back({find_command, text_of(find_label), text_of(find_help)});
    if (objects)
        style.commands.push_back(
            {next_dictionary_command, text_of(next_dictionary_label), text_of(next_dictionary_help)});
    style.commands.push_back({other_field_command, text_of(other_field_label)});
    style.commands.push_back({code_fields_command, text_of(code_fields_label)});
    return style;
}

static step step_of_key(int key) {
    return key == di_key_previous ? step::back : step::cancelled;
}

namespace {

// The dialog "Other field". Its questions give `stay` for the up arrow, which leads back to the name.
struct other_field {
    di_window* window;
    // A reference into the browser, so whatever the questions store here is still there after the
    // dialog has closed.
    browse_entry& field;

    step ask();
    step ask_about_unknown();
    step ask_subscript(int occurs = INT_MAX);
    void show_question(pnt_text question) const;
};

}  // namespace

// All questions share row 4; without the clearing a shorter one would leave the end of a longer
// one behind.
void other_field::show_question(pnt_text question) const {
    disp_clear_area(window, 4, 0, 1, window->width, di_clear_all);
    disp_text(window, 0, 4, 2, text_of(question));
}

// The default for `occurs` is for a name that wasn't found: with no known number of occurrences,
// only the lower bound can be checked.
step other_field::ask_subscript(int occurs) {
    show_question(subscript_prompt);
    for (std::string answer;;) {
        const int result = getdanswer(window, 4, 21, 3, "", answer);
        if (result == di_key_up) return step::stay;
        if (result == di_key_down) continue;
        if (result < 0) return step_of_key(result);
        // An empty answer takes the field without a subscript; `occurrence` stays as it was.
        if (result == 0) return step::chosen;
        // With 12 occurrences, 1 to 12 are taken, while 0 and 13 bring the message and the
        // question again. Text that isn't a number gives 0 from `atoi` and is refused the same
        // way.
        if (const int number = std::atoi(answer.c_str()); number > 0 && number <= occurs) {
            field.occurrence = number;
            return step::chosen;
        }
        message_str(text_of(invalid_subscript));
    }
}

step other_field::ask_about_unknown() {
    show_question(search_similar);
    int answer;
    do answer = getyn(window, 4, 50, false);
    while (answer == di_key_down);
    if (answer == di_key_up) return step::stay;
    if (answer < 0) return step_of_key(answer);
    // A yes lists fields with similar names. A no keeps the unknown name as typed and asks for its
    // subscript.
    return answer == 1 ? step::near_fields : ask_subscript();
}

step other_field::ask() {
    // Removes the second question when the user has come back from it to the name.
    disp_clear_area(window, 4, 0, 1, window->width, di_clear_all);
    std::string name;
    answer_series series;
    // The name typed before is offered again, as `field` outlives each round of questions.
    const int result = getanswer(window, 3, 21, 30, field.name, name);
    series.begin_anew();
    if (result < 0) return result == di_key_up ? step::stay : step_of_key(result);
    if (checkname(name) != name_good) {
        message_str(text_of(invalid_field_name));
        return step::stay;
    }
    // Must be stored before the lookup: for an unknown name, `showall` searches by `field.name`.
    field.name = name;
    const found_field found = getfield(name);
    return !found ? ask_about_unknown() : found.occurs > 1 ? ask_subscript(found.occurs) : step::chosen;
}

namespace {

// Each list method shows one list and returns the step that follows from what the user did. `run`
// acts on that step, so the lists never call one another.
struct field_browser {
    di_window* window;
    browse_entry field{};  // the chosen one, or the name near which fields are listed

    step get_other();
    step serve(int command);
    step pick_field(const list_style& style, browse_entries entries);
    step showobjects();
    step showfields();
    step showcalcs();
    step showall();
    bool run();
};

}  // namespace

step field_browser::get_other() {
    const window_owner dialog = open_dialog(6, narrow_window, 17, 0);
    if (!dialog) return step::stay;
    disp_text(dialog.get(), di_fld_reverse, 1, 34, text_of(other_field_title));
    disp_text(dialog.get(), 0, 3, 8, text_of(field_name_prompt));
    // Emptied before `questions` binds to it, so the dialog starts without a name or subscript
    // from an earlier choice.
    field = {};
    other_field questions{dialog.get(), field};
    step next;
    do {
        next = questions.ask();
    } while (next == step::stay);
    // Going back from the dialog only closes it. Turned into `stay`, it leaves the user in the
    // list from which it was opened.
    return next == step::back ? step::stay : next;
}

// What is the same in all lists.
step field_browser::serve(int command) {
    switch (command) {
        case other_field_command: return get_other();
        case code_fields_command: return step::code_fields;
        case di_key_cancel:
        case di_key_previous: return step_of_key(command);
        default: return step::stay;
    }
}

step field_browser::pick_field(const list_style& style, browse_entries entries) {
    pick_list list(window, style, *dictionary, std::move(entries));
    for (;;) {
        const int command = list.next_command();
        // Finding works on objects, so from a list of fields this command leads to the list of
        // objects first.
        if (command == find_command) return step::objects;
        // `current` is tested because the list may be empty, for instance when the source defines
        // no fields.
        if (command == select_command && list.current()) {
            field = *list.current();
            return step::chosen;
        }
        // `serve` gives `stay` for a command it doesn't know, and the loop asks the list again.
        if (const step next = serve(command); next != step::stay) return next;
    }
}

step field_browser::showobjects() {
    browse_entries entries = object_entries(*dictionary);
    // A dictionary without objects shows no list at all; `run` goes back to the place before.
    if (entries.empty()) return step::back;
    pick_list list(window, style_of(listed::objects, objects_title, dictionary->path(), 23, 25), *dictionary,
                   std::move(entries));
    for (;;) {
        const int command = list.next_command();
        if (command == select_command) {
            cobj = list.current()->name;
            return step::fields;
        }
        if (command == next_dictionary_command) {
            // This changes the dictionary shared by all lists. The object's name belonged to the
            // old one and is cleared, and the return lets `run` note the new place and build the
            // list anew.
            dictionary->next_dict();
            cobj.clear();
            return step::objects;
        }
        // After the search the command still passes through `serve`, which answers `stay`, so the
        // same list remains with its new position.
        if (command == find_command)
            if (const auto name = ask_object()) list.go_near(*name);
        if (const step next = serve(command); next != step::stay) return next;
    }
}

step field_browser::showfields() {
    auto entries = field_entries(dictionary->number(), cobj);
    // Only a missing result leads back. A result without entries is still shown as an empty list.
    if (!entries) return step::back;
    return pick_field(style_of(listed::fields, fields_title, cobj, 18, 21), std::move(*entries));
}

step field_browser::showcalcs() {
    browse_entries entries;
    for (const pnt_calc_field& defined : scal) add_field_entries(entries, defined.name, defined.occurs);
    const step next = pick_field(style_of(listed::fields, code_fields_title, {}, 0, 0), std::move(entries));
    // The field came from the source and not from an object, so the next opening begins with the
    // list of objects.
    if (next == step::chosen) cobj.clear();
    return next;
}

step field_browser::showall() {
    constexpr std::size_t compared = 4, most_entries = 36;
    browse_entries entries;
    // Only the first four characters are compared: "customer" searches with "cust". A shorter name
    // is used whole, as `substr` stops at its end.
    for (const browse_field& found :
         load_fields_from(dictionary->number(), field.name.substr(0, compared), most_entries))
        add_field_entries(entries, found.name, found.occurrences);
    if (entries.size() > most_entries) entries.resize(most_entries);
    if (entries.empty()) {
        dispmsg("%s", text_of(no_matching_names));
        return step::back;
    }
    return pick_field(style_of(listed::fields, near_fields_title, field.name, 13, 15), std::move(entries));
}

// True when a field was chosen. The way back leads through the lists that were shown, to the objects at last.
bool field_browser::run() {
    // Dictionary and object are kept as copies, since the lists change the shared ones while the
    // user moves on.
    struct place {
        step list;
        browsed_dictionary source;
        std::string object;
    };
    // The objects lie at the bottom even when the browser opens with fields. With `cobj` set to
    // "orders", the first step back goes from its fields to the objects, and the second empties
    // `way` and ends the browser without a choice.
    std::vector<place> way{{step::objects, *dictionary, cobj}};
    for (step list = cobj.empty() ? step::objects : step::fields;;) {
        // A new place is noted when the list changes or when the dictionary does, so going back
        // also returns to the dictionary seen before. After a step back both are equal and nothing
        // is added twice.
        if (list != way.back().list || dictionary->local != way.back().source.local)
            way.push_back({list, *dictionary, cobj});
        list = list == step::objects       ? showobjects()
               : list == step::fields      ? showfields()
               : list == step::near_fields ? showall()
                                           : showcalcs();
        if (list == step::chosen || list == step::cancelled) return list == step::chosen;
        if (list != step::back) continue;
        // The top entry is the list just left; the one below it says what to show and restores the
        // dictionary and object that went with it.
        way.pop_back();
        if (way.empty()) return false;
        list = way.back().list;
        dictionary = way.back().source;
        cobj = way.back().object;
    }
}

void get_a_field() {
    // Looked up on the first call only; later ones go on with the dictionary where the user
    // stopped.
    if (!dictionary) dictionary = first_dictionary();
    window_owner window = open_dialog(23, narrow_window, 0, 0);
    if (!window) return;
    field_browser browser{window.get()};
    const bool chosen = browser.run();
    // Closes the browser before `add_expr` opens its own dialog. From here on `browser.window`
    // points to nothing usable, and only `field` may be read.
    window.reset();
    if (chosen) add_expr(browser.field.subscripted());
}

}  // namespace painter::report
