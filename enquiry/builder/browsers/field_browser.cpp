// The screen "FIELDS IN OBJECT". What choosing a field means depends on the kind of enquiry: a select shows
// it, an update sets it, and an insert takes it as the value of the target's field of the same name.
#include <algorithm>

#include "enquiry/builder/browsers/browser_parts.h"
#include "enquiry/builder/builder_texts.h"
#include "enquiry/builder/program/program.h"
#include "enquiry/builder/wizards/calculation_form.h"

namespace zorenq {

// Offers the fields of one object in a grid and turns each choice into a change of the shared
// enquiry `enq`. `show_object` builds the browser, `load` fills its list, and `serve` handles one
// command at a time until it returns false or the insert walk is over. A choice goes through
// `select` to the toggle for the kind of enquiry, while `calculate` takes an expression from the
// form instead. The marks in the grid are not stored but read from the nodes of `enq` through
// `node_of`.
static bool stands_for(const enq_field& node, const browse_field& field) {
    return node.name == field.name && node.occurrence == field.occurrence;
}

// Of several under different aliases, one that is selected.
static enq_field* node_of(const browse_field& field) {
    enq_field* found = nullptr;
    // The first match is kept until a selected one turns up: of an unselected, a selected and
    // another selected node, the second is returned. Null means that the enquiry has no node of
    // this name and occurrence.
    for (enq_field& node : enq.fields)
        if (stands_for(node, field) && (!found || (node.selected && !found->selected))) found = &node;
    return found;
}

static bool is_selected(const browse_field& field) {
    const enq_field* node = node_of(field);
    return node && node->selected;
}

namespace {

struct field_browser {
    browser_screen screen;
    const std::string& object;
    // Shared with the object browser, so a walk that ends here closes both screens.
    insert_walk& walk;
    // In the same order as `screen.items`, since the grid's position is used as an index into
    // both.
    std::vector<browse_field> fields{};

    void load();
    bool is_the_changed_object() const;
    bool toggle_shown(const browse_field& field);
    bool toggle_updated(const browse_field& field);
    void note_source(const enq_field& node);
    bool toggle_inserted(const browse_field& field);
    void select();
    void calculate();
    bool serve(int command);
};

}  // namespace

void field_browser::load() {
    const int dictionary = screen.dictionary.number();
    const bool whole_arrays = enq.kind == statement_kind::select;
    // A list that can't be loaded becomes an empty one. `serve` then has no current item and does
    // not call `select`, which indexes `fields` unchecked.
    fields = fields_to_offer(dictionary, object, !whole_arrays).value_or(std::vector<browse_field>());
    const std::vector<std::string> keys = load_keys(dictionary, object);
    for (const browse_field& field : fields) {
        // For a select the label is made from the count of occurrences, otherwise from the number
        // of the one occurrence that the entry stands for.
        const int number = whole_arrays ? field.occurrences : field.occurrence;
        screen.items.push_back({field.name, "  " + field.name + make_sub(field.occurrences, number),
                                std::ranges::find(keys, field.name) != keys.end()});
    }
    screen.subject = object;
    // The function holds `this`, so the browser must stay where it is once `load` has run.
    screen.is_marked = [this](int item) { return is_selected(fields[item]); };
}

// Says so when it is not.
bool field_browser::is_the_changed_object() const {
    // The first object of the enquiry is the one being changed. With no object yet, any will do,
    // and the toggle adds it.
    if (enq.objects.empty() || enq.objects.front().dictionary_name() == object) return true;
    message("%s '%s'", text_of(builder_text::must_select_from), enq.objects.front().name.c_str());
    return false;
}

bool field_browser::toggle_shown(const browse_field& field) {
    enq.all_fields = false;  // "*" would also bring the fields that were not chosen
    if (const enq_field* first = node_of(field); first && first->selected) {
        // Occurrences are counted from 1 until there is no further one, so an array is deselected
        // as a whole.
        for (int number = 1; enq_field* node = occurrence_of(*first, number); ++number) deselect(*node);
        return true;
    }
    add_field(field.name, {}, true, screen.dictionary.number());
    add_object(object);
    return true;
}

bool field_browser::toggle_updated(const browse_field& field) {
    if (!is_the_changed_object()) return false;
    enq_field* node = node_of(field);
    if (node && node->selected) {
        deselect(*node);
        return true;
    }
    // The new node is added unselected, and then the node of the wanted occurrence is looked up,
    // for instance the third of five.
    if (!node)
        node = occurrence_of(add_field(field.name, {}, false, screen.dictionary.number()), field.occurrence);
    // The form needs the node to exist already. Selecting it and adding the object wait until the
    // form is accepted, so a cancelled form leaves the field unselected.
    if (!node || !other_field({.field = node, .shown_object = object})) return false;
    node->selected = true;
    add_object(object);
    return true;
}

void field_browser::note_source(const enq_field& node) {
    if (new_enq != enquiry_age::insert_walk) return;
    const enq_object& target = enq.objects.front();
    // Remembers the nodes whose value is read from the target itself. `only_target` must have been
    // cleared before the call, or the node is not noted.
    if (target.name == object && !target.only_target) walk.read_from_target.insert(&node);
}

bool field_browser::toggle_inserted(const browse_field& field) {
    if (new_enq == enquiry_age::existing && !is_the_changed_object()) return false;
    enq_field* const node = node_of(field);
    // A field without a namesake among the nodes changes none of them, but counts as done, so the
    // cursor moves on.
    if (!node) return true;
    if (node->selected) {
        deselect(*node);
        // Left in the from list, the target would multiply the rows.
        if (walk.read_from_target.erase(node) > 0 && walk.read_from_target.empty())
            enq.objects.front().only_target = true;
    } else {
        node->expression = {field.name + make_sub(field.occurrences, field.occurrence)};
        node->selected = true;
        add_object(object).only_target = false;
        note_source(*node);
    }
    walk.go_to(*node);
    return true;
}

void field_browser::select() {
    const browse_field& field = fields[screen.grid.current];
    const bool done = enq.kind == statement_kind::insert   ? toggle_inserted(field)
                      : enq.kind == statement_kind::update ? toggle_updated(field)
                                                           : toggle_shown(field);
    // A refused or cancelled choice leaves both the cursor and `viewchange` as they were.
    if (!done) return;
    viewchange = true;
    down_o(screen.grid);
}

void field_browser::calculate() {
    enq_field* target = nullptr;
    if (enq.kind == statement_kind::insert) {
        // The command is also served on an empty list, so that is tested before the index is used.
        if (fields.empty() || !(target = node_of(fields[screen.grid.current]))) return;
        walk.go_to(*target);
    }
    if (!other_field({.field = target, .shown_object = object})) return;
    viewchange = true;
    // Without a target, as in a select or an update, the calculation belongs to no line of the
    // grid and the cursor stays.
    if (!target) return;
    note_source(*target);
    down_o(screen.grid);
}

// False when the browser is to close.
bool field_browser::serve(int command) {
    const browser_item* const item = screen.current();
    const int dictionary = screen.dictionary.number();
    switch (command) {
        case di_key_cancel:
        case di_key_previous:
        case di_key_finish:
        case find_command: return false;
        case select_command:
            if (item) select();
            break;
        case calculation_command: calculate(); break;
        case doc_command:
            if (item) show_val(documentation_kind::field, item->name, dictionary);
            break;
        case validations_command:
            if (item) show_val(documentation_kind::validations, item->name, dictionary);
            break;
        case keys_command: show_keys(dictionary, object); break;
        case skip_field_key: walk.skip(); break;
        default: message_str(text_of(builder_text::invalid_option));
    }
    return true;
}

bool show_object(di_window* window, const browsed_dictionary& dictionary, const std::string& object,
                 insert_walk& walk) {
    field_browser browser{{window, browsed::fields, dictionary}, object, walk};
    browser.load();
    while (!walk.is_over() && browser.serve(browser.screen.next_command())) {
    }
    // The object browser takes false as the sign that the object is unused and drops it.
    return std::ranges::any_of(enq.fields, [&](const enq_field& node) {
        return node.selected &&
               std::ranges::find(browser.fields, node.name, &browse_field::name) != browser.fields.end();
    });
}

}  // namespace zorenq
