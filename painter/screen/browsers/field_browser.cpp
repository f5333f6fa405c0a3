// The way to a new field on the canvas: lists of objects, of their fields, and of the fields that the source
// defines, each of which leads to the others.
#include <algorithm>
#include <utility>

#include "display/widgets/dialogs.h"
#include "enquiry/common/picking/dictionary_lists.h"
#include "painter/screen/browsers/browser_parts.h"
#include "painter/screen/browsers/browsers.h"
#include "painter/screen/editors/editors.h"
#include "painter/screen/model/model.h"

namespace painter::screen {

using painter::browse_entries;
using painter::browse_entry;

namespace {

// As the list shown, none ends the loop in choose; as the list before, it means that there is
// nothing to go back to.
enum class list_kind { none, objects, unit_objects, fields, code_fields };

// The numbers start behind select_command so that serve can tell these buttons from a selection in
// one switch.
enum field_command {
    find_command = select_command + 1,
    next_dictionary_command,
    other_field_command,
    code_fields_command
};

constexpr int any_dictionary = -1;

}  // namespace

static const painter::pnt_object* source_object(const std::string& name) {
    // The result points into pobj and holds only for as long as pobj is not changed.
    const auto found = std::ranges::find(pobj, name, &painter::pnt_object::name);
    return found == pobj.end() ? nullptr : &*found;
}

static browse_entries entries_of_unit_objects() {
    browse_entries entries;
    for (const std::string& object : curr_scr->objects) {
        // The dictionary goes before the source: an object that is found there but that the user
        // may not see stays hidden, even if the source defines one of the same name.
        const bool is_in_dictionary = read_object(any_dictionary, object) >= 0;
        if (is_in_dictionary ? painter::may_see_object(any_dictionary, object)
                             : source_object(object) != nullptr)
            entries.push_back({object});
    }
    if (entries.empty()) painter::tell_no_objects();
    return entries;
}

static browse_entries entries_of_code_fields() {
    browse_entries entries;
    for (const auto& field : curr_scr->locals)
        painter::add_field_entries(entries, field.name, field.occurs, curr_scr->name);
    // A local field hides a global one of the same name, so that one is left out here. The globals
    // carry no unit name in the list.
    for (const auto& field : painter::scal)
        if (std::ranges::count(curr_scr->locals, field.name, &painter::pnt_calc_field::name) == 0)
            painter::add_field_entries(entries, field.name, field.occurs);
    return entries;
}

// A unit with a SELECT has only the fields that this names.
static browse_entries selected_among(const browse_entries& fields) {
    if (curr_scr->select_fields.empty()) return fields;
    browse_entries entries;
    // The outer loop goes over the names of the SELECT, so the entries come in its order and not
    // in the object's. An entry is added for each occurrence of a field, and a name that this
    // object lacks adds nothing.
    for (const std::string& name : curr_scr->select_fields)
        for (const browse_entry& field : fields)
            if (field.name == name) entries.push_back(field);
    return entries;
}

static browse_entries entries_of_object(int dictionary, const std::string& object) {
    // The dictionary in use is asked first, then the objects that the source defines, and last
    // whichever dictionary has the object. If none knows it, the list is empty.
    if (const auto fields = painter::field_entries(dictionary, object)) return selected_among(*fields);
    const painter::pnt_object* const defined = source_object(object);
    if (!defined)
        return selected_among(painter::field_entries(any_dictionary, object).value_or(browse_entries()));
    browse_entries entries;
    for (const auto& field : defined->fields) painter::add_field_entries(entries, field.name, field.occurs);
    return entries;
}

static void mark_painted(browse_entries& fields) {
    for (browse_entry& entry : fields)
        for (const pnt_field& field : painted.sfld)
            if (field.name == entry.name && field.subscript == entry.occurrence) entry.mark = '*';
}

namespace {

// Works as a small state machine. The value of shown says which list is up; choose builds that
// list and passes its commands to serve, which sets shown to the next list or to none. The members
// field and is_display_only have a meaning only after choose has returned true.
class field_browser {
  public:
    explicit field_browser(browsed_dictionary& in_use);
    // False when the user gives up.
    bool choose();

    browse_entry field;
    bool is_display_only = false;

  private:
    bool lists_objects() const { return shown == list_kind::objects || shown == list_kind::unit_objects; }
    painter::list_style style() const;
    browse_entries entries() const;
    void go_to(list_kind next);
    void open_object(const painter::pick_list& list);
    void take(const std::optional<browse_entry>& chosen);
    bool serve(painter::pick_list& list, int command);

    // This refers to the caller's dictionary, so a change made here is still there the next time
    // that a field is picked.
    browsed_dictionary& dictionary;
    std::string cobj;  // whose fields are listed
    // The constructor leaves the fields of the source as the first list when the unit has no
    // objects.
    list_kind shown = list_kind::code_fields, shown_before = list_kind::none;
    bool is_chosen = false;
};

}  // namespace

field_browser::field_browser(browsed_dictionary& in_use) : dictionary(in_use) {
    if (curr_scr->objects.empty()) return;
    cobj = curr_scr->objects.front();
    // With a single object there is nothing to choose from, so its fields come up at once.
    shown = curr_scr->objects.size() == 1 ? list_kind::fields : list_kind::unit_objects;
}

painter::list_style field_browser::style() const {
    using text = screen_text;
    // The title set here is that of the fields from the source; the other lists replace it below.
    painter::list_style look{.kind = lists_objects() ? painter::listed::objects : painter::listed::fields,
                             .title = text_of(text::code_fields_title),
                             .commands = {button(find_command, text::find_button, text::find_button_help),
                                          button(next_dictionary_command, text::next_dictionary_button,
                                                 text::next_dictionary_button_help),
                                          button(other_field_command, text::other_field_button),
                                          button(code_fields_command, text::code_fields_button)},
                             .keys_line = text_of(text::field_list_keys)};
    const auto set_title = [&](screen_text title, const std::string& subject, int dash_column) {
        look.title = text_of(title);
        look.subject = subject;
        look.dash_column = dash_column;
        look.subject_column = dash_column + 2;
    };
    if (lists_objects()) set_title(text::objects_title, dictionary.path(), 23);
    if (shown == list_kind::fields) {
        set_title(text::fields_title, cobj, 18);
        std::erase_if(look.commands,
                      [](const auto& entry) { return entry.command == next_dictionary_command; });
    }
    return look;
}

browse_entries field_browser::entries() const {
    if (shown == list_kind::objects) return painter::object_entries(dictionary);
    if (shown == list_kind::unit_objects) return entries_of_unit_objects();
    browse_entries fields =
        shown == list_kind::fields ? entries_of_object(dictionary.number(), cobj) : entries_of_code_fields();
    // Only lists of fields get this far, since an object has no mark to show.
    mark_painted(fields);
    return fields;
}

void field_browser::go_to(list_kind next) {
    // Only one step back is kept. Going from the dictionary's objects to those of the next
    // dictionary stays in the same kind of list, so it is not recorded, and Previous still leads
    // to the list before both.
    if (next != shown) shown_before = shown;
    shown = next;
}

void field_browser::open_object(const painter::pick_list& list) {
    // The list must have a current entry. serve makes sure of it for a selection, and for a search
    // by the result of go_near.
    cobj = list.current()->name;
    go_to(list_kind::fields);
}

void field_browser::take(const std::optional<browse_entry>& chosen) {
    // This is only a warning: the user is still asked, and may take the field.
    if (chosen && !valid_input_fld(chosen->name))
        message("%s '%s' %s", text_of(screen_text::using_field), chosen->name.c_str(),
                text_of(screen_text::may_cause_errors));
    const int answer = !chosen ? di_key_cancel
                               : yes_no_box(text_of(screen_text::display_only_title), no,
                                            text_of(screen_text::display_only_question));
    // The list shown is left unchanged here, so choose puts up the same one again.
    if (answer == di_key_previous || answer == di_key_up) return;
    is_chosen = answer == yes || answer == no;
    is_display_only = answer == yes;
    // No choice counts as a cancel above, so chosen holds an entry when this is reached.
    if (is_chosen) field = *chosen;
    shown = list_kind::none;
}

// False when this list is to go.
bool field_browser::serve(painter::pick_list& list, int command) {
    switch (command) {
        case di_key_cancel: shown = list_kind::none; break;
        // The exchange clears the list before, so a second Previous in a row gets none and ends
        // the browser.
        case di_key_previous: shown = std::exchange(shown_before, list_kind::none); break;
        case select_command:
            // In an empty list there is nothing to select, and the list stays up.
            if (!list.current()) return true;
            lists_objects() ? open_object(list) : take(*list.current());
            break;
        case find_command:
            if (lists_objects()) {
                const auto name = ask_line(screen_text::find_button, screen_text::object_label);
                // Without a name, or without an object near it, the user stays in this list. In a
                // list of fields there is no search by name; the button leads to the objects
                // instead.
                if (!name || !list.go_near(*name)) return true;
            }
            lists_objects() ? open_object(list) : go_to(list_kind::objects);
            break;
        case next_dictionary_command:
            // The dictionary has to change before the list goes, because the next one takes its
            // title and entries from it.
            dictionary.next_dict();
            go_to(list_kind::objects);
            break;
        case other_field_command: take(get_other()); break;
        case code_fields_command: go_to(list_kind::code_fields); break;
        default: mess(text_of(screen_text::invalid_list_option)); return true;
    }
    return false;
}

bool field_browser::choose() {
    const window_owner window = open_list_window();
    while (shown != list_kind::none) {
        // Each round builds a new list, in the same window, from what shown, cobj and the
        // dictionary say now.
        painter::pick_list list(window.get(), style(), dictionary, entries());
        if (lists_objects() && list.entries.empty()) {
            dictionary = first_dictionary();  // or an empty one could never be left again
            return false;
        }
        // The body is empty because serve does the work: it returns true to go on with this list
        // and false to have it replaced.
        while (serve(list, list.next_command())) {
        }
    }
    return is_chosen;
}

void get_a_field() {
    // It is set up on the first call only and kept between calls, so the user finds the dictionary
    // that was used last.
    static browsed_dictionary dictionary = first_dictionary();
    field_browser browser(dictionary);
    const bool is_chosen = browser.choose();
    // This is set after a cancel too, since the list window has been over the canvas in either
    // case.
    clrs = true;
    // A field for display only is added as an expression, any other as an input, in both cases
    // with its subscript.
    if (is_chosen)
        browser.is_display_only ? add_expr(browser.field.subscripted())
                                : add_field(browser.field.subscripted());
}

}  // namespace painter::screen
