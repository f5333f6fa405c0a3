// The screen "OBJECTS IN DICTIONARY": choosing the objects of the enquiry, and their aliases.
#include <algorithm>

#include "compiler/definitions/name_checks.h"
#include "enquiry/builder/browsers/browser_parts.h"
#include "enquiry/builder/builder_texts.h"
#include "enquiry/builder/files/files.h"
#include "enquiry/builder/forms/line_editor.h"
#include "enquiry/builder/program/program.h"
#include "enquiry/builder/wizards/calculation_form.h"
#include "lib/text.h"

namespace zorenq {

// Lets the user choose objects of a dictionary for the shared enquiry `enq`, or give them aliases.
// `view` opens the window and runs an `object_browser`, whose `run` loads the names and hands
// commands to `serve` until that returns false or the insert walk is over. `select` then asks for
// aliases, takes all the fields through `auto_select`, or opens the field browser; an object that
// comes back without a selected field goes to `drop_unused`. The dictionary and the last position
// outlive a call in statics.
constexpr int browser_rows = 23;

// Where the user was last.
static browsed_dictionary dictionary_in_use;
static int last_object = 0;

static bool is_entry_of(const enq_object& entry, std::string_view object) {
    // Without an alias the object's own name is in `name`. With one, the alias is there and
    // `object` holds the dictionary's name: alias C of CUSTOMER is found through `object`.
    return entry.name == object || entry.object == object;
}

// False, after a message, when one of them can't be a name.
static bool check_aliases(text_lines& aliases) {
    for (std::string& alias : aliases) {
        // Trimmed in place, so the form shows the trimmed names when it comes up again after a
        // refusal.
        alias = std::string(trimmed(alias));
        if (checkname(alias) == 0) continue;
        message("%s '%s'", text_of(builder_text::invalid_name), alias.c_str());
        return false;
    }
    return true;
}

// Its fields go with it: no list would show them any more, and the runner would refuse them.
static void remove_alias(const std::string& object, const std::string& alias) {
    remove_object(object, alias);
    const auto is_its = [&](const enq_field& field) { return field.qualifier() == alias; };
    // Each search begins anew at the front, because `remove_field` changes the list and an
    // iterator kept across the call could be stale.
    for (auto field = enq.fields.begin();
         (field = std::ranges::find_if(enq.fields, is_its)) != enq.fields.end();)
        remove_field(*field);
}

static void ask_alias(const std::string& object) {
    constexpr int rows = 22, columns = 44;
    const window_owner window = open_builder_window(rows, columns, 1, (DISP_COLS - columns) / 2);
    if (!window) return;
    show_centred(window.get(), title_look, 1, text_format(text_of(builder_text::alias_for), object.c_str()));
    disp_text(window.get(), 0, 3, 2, text_of(builder_text::alias_caption));
    // The names as they were are kept beside the edited copy, so that the difference can be
    // applied afterwards.
    text_lines before;
    for (const enq_object& entry : enq.objects)
        if (entry.object == object) before.push_back(entry.name);
    text_lines aliases = before;
    do {
        // Leaving the form here discards the edited copy before anything in the enquiry has been
        // touched.
        if (!mod_lines(window.get(), aliases, {3, 19, 9, 39}, {.are_aliases = true})) return;
    } while (!check_aliases(aliases));
    // With A and B before and B and C after, A is removed together with its fields, and B and C
    // are passed to `add_object`. A renamed alias therefore loses its fields too.
    for (const std::string& alias : before)
        if (std::ranges::find(aliases, alias) == aliases.end()) remove_alias(object, alias);
    for (const std::string& alias : aliases) add_object(object, alias);
    viewchange = true;
}

static void auto_select(const std::string& object, int dictionary) {
    add_object(object);
    // The false asks for the same list that the field browser offers for a select.
    for (const browse_field& field :
         fields_to_offer(dictionary, object, false).value_or(std::vector<browse_field>()))
        add_field(field.name, {}, true, dictionary);
    viewchange = true;
}

// An object without a selected field leaves the enquiry; its aliases stay.
static void drop_unused(const std::string& object) {
    for (enq_object& entry : enq.objects) {
        if (!is_entry_of(entry, object)) continue;
        viewchange = true;
        // An entry with an alias is passed over, and the search goes on for the one without.
        if (!entry.object.empty()) continue;
        // Both ways out return at once, since the list that the loop walks through has been
        // changed.
        if (enq.kind != statement_kind::insert || &entry != &enq.objects.front())
            return remove_object(object);
        // Without its target an insert begins again.
        enq.objects.clear();
        while (!enq.fields.empty()) remove_field(enq.fields.front());
        // With this age, `select` takes the next chosen object as the target and starts the walk
        // again.
        new_enq = enquiry_age::fresh;
        return;
    }
}

namespace {

struct object_browser {
    browser_screen screen;
    view_mode mode;
    // Parallel to `screen.items`; the marks and `find` use positions in it.
    std::vector<std::string> names{};
    // Kept here rather than in the field browser, so that one insert can take its values from
    // several objects in turn.
    insert_walk walk{};

    void load();
    void find();
    bool select(const std::string& object);
    bool serve(int command);
    void run();
};

}  // namespace

void object_browser::load() {
    info_str(text_of(builder_text::loading));
    names = load_objects(screen.dictionary.number());
    // `load` runs again for each change of dictionary, so the items of the last one have to go
    // first.
    screen.items.clear();
    for (const std::string& name : names) screen.items.push_back({name, name});
    screen.subject = screen.dictionary.path();
    screen.redraw();
    clrmsg();
}

void object_browser::find() {
    if (const auto typed = ask_name_to_find(text_of(builder_text::object_prompt)))
        screen.grid.current = nearest_name(names, *typed);
}

// True when the browser has done its job.
bool object_browser::select(const std::string& object) {
    const int dictionary = screen.dictionary.number();
    // Tested before anything is changed, so an object that can't be read does not get into the
    // enquiry.
    if (read_object(dictionary, object) < 0) {
        message_str(cant_access(browsed::objects, object));
        return false;
    }
    screen.redraw();
    if (mode == view_mode::aliases) {
        ask_alias(object);
        return false;
    }
    const bool fresh = new_enq == enquiry_age::fresh;
    // No is the starting value, so the cases that ask nothing go on to the field browser. An
    // answer that is neither yes nor no does neither and returns to the list.
    int all = confirm_no;
    if (enq.kind == statement_kind::remove) {
        // Only the fields of the object chosen last stay selected for a removal, because
        // `auto_select` runs after this.
        for (enq_field& field : enq.fields) field.selected = false;
        all = confirm_yes;
    } else if (fresh && enq.kind == statement_kind::select) {
        all = confirm(text_of(builder_text::select_all_question), false);
    } else if (fresh && enq.kind == statement_kind::insert) {
        set_insert_target(object);
        walk.start();
        viewchange = true;
    }
    if (all == confirm_yes) auto_select(object, dictionary);
    if (all == confirm_no && !show_object(screen.window, screen.dictionary, object, walk))
        drop_unused(object);
    return all == confirm_yes;
}

// False when the browser is to close.
bool object_browser::serve(int command) {
    const browser_item* const item = screen.current();
    switch (command) {
        case di_key_cancel:
        case di_key_previous:
        case di_key_finish: return false;
        // An empty list keeps the browser open, as does a `select` that has not finished the job.
        case select_command: return !item || !select(item->name);
        case find_command: find(); break;
        case next_dictionary_command:
            dictionary_in_use.next_dict();
            // The next dictionary may have fewer objects than the present position.
            screen.grid.current = 0;
            load();
            break;
        case calculation_command:
            // During an insert walk a calculation has to belong to a field of the target, which
            // the field browser sees to.
            if (new_enq != enquiry_age::insert_walk && other_field()) viewchange = true;
            break;
        case keys_command:
            if (item) show_keys(screen.dictionary.number(), item->name);
            break;
        case doc_command:
            if (item) show_val(documentation_kind::object, item->name, screen.dictionary.number());
            break;
        case skip_field_key: walk.skip(); break;
        default: message_str(text_of(builder_text::invalid_option));
    }
    return true;
}

void object_browser::run() {
    // Set before `load`, which already redraws the list with its marks.
    screen.is_marked = [this](int item) {
        return std::ranges::any_of(enq.objects,
                                   [&](const enq_object& entry) { return is_entry_of(entry, names[item]); });
    };
    load();
    const std::string_view hint = mode == view_mode::aliases ? text_of(builder_text::assign_aliases) : "";
    while (!walk.is_over() && serve(screen.next_command(hint))) {
    }
}

bool view(view_start start, view_mode mode) {
    viewchange = false;
    if (dictionary_in_use.path().empty()) dictionary_in_use = first_dictionary();
    if (const window_owner window = open_wide_window(browser_rows, 0)) {
        object_browser browser{{window.get(), browsed::objects, dictionary_in_use}, mode};
        if (start == view_start::last_place) browser.screen.grid.current = last_object;
        // Choosing a target or dropping it can change the age while the browser runs; the caller
        // gets back the one it came with.
        const enquiry_age age = new_enq;
        browser.run();
        new_enq = age;
        last_object = browser.screen.grid.current;
    }
    // If the window could not be opened, this tells of the enquiry as it was.
    return std::ranges::any_of(enq.fields, &enq_field::selected);
}

}  // namespace zorenq
