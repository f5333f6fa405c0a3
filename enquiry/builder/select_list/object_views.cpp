// Makes the lists of objects and fields from the model and the dictionary.
#include "enquiry/builder/select_list/object_views.h"

#include <algorithm>
#include <utility>

#include "display/display.h"
#include "enquiry/builder/builder_texts.h"

namespace zorenq {

// A select takes arrays whole; the other statements deal with single occurrences.
static bool lists_each_occurrence() {
    return enq.kind != statement_kind::select;
}

static bool is_field_calc(const enq_field& field) {
    return field.is_input() || field.is_calculation();
}

// A node without an alias counts for every object that has the field, so one choice can mark it in
// several entries. Calculations and inputs are kept out even when they share a field's name.
static bool is_selection_of(const enq_field& node, const obj_fld_entry& entry, const browse_field& field) {
    return node.selected && node.name == field.name && node.occurrence == field.occurrence &&
           !is_field_calc(node) && (node.alias_qualifier.empty() || node.alias_qualifier == entry.name);
}

std::string listed_field::label() const {
    if (calculation && calculation->is_unnamed()) return shown_name(*calculation);
    // For a select the count stands in for the occurrence, as no single one is meant.
    return name + make_sub(occurrences, lists_each_occurrence() ? occurrence : occurrences);
}

static obj_fld_entry calculations() {
    obj_fld_entry entry{.name = "calculation", .object = {}, .fields = {}, .holds_calculations = true};
    for (enq_field& node : enq.fields)
        if (node.selected && is_field_calc(node) && (node.occurrence == 1 || lists_each_occurrence()))
            entry.fields.push_back({{node.name, node.occurrence, node.occurrences, true, node.type}, &node});
    return entry;
}

std::vector<obj_fld_entry> load_obj_fld() {
    std::vector<obj_fld_entry> entries;
    for (const enq_object& object : enq.objects) {
        const auto fields =
            fields_to_offer(any_dictionary, object.dictionary_name(), lists_each_occurrence());
        if (!fields)
            message("%s '%s'", text_of(builder_text::cant_access_object), object.dictionary_name().c_str());
        // An object that can't be read, or has no fields, is left out and the rest go on. So an
        // entry's index need not be that of its object in `enq.objects`.
        if (!fields || fields->empty()) continue;
        // This reference holds because nothing is added to `entries` until the fields are done.
        obj_fld_entry& entry = entries.emplace_back(obj_fld_entry{object.name, object.object, {}});
        for (browse_field field : *fields) {
            field.selected = std::ranges::any_of(
                enq.fields, [&](const enq_field& node) { return is_selection_of(node, entry, field); });
            entry.fields.push_back({std::move(field)});
        }
    }
    // Added last, and only when it has something to show.
    if (obj_fld_entry entry = calculations(); !entry.fields.empty()) entries.push_back(std::move(entry));
    return entries;
}

enq_field* model_field(const obj_fld_entry& entry, const listed_field& field) {
    if (field.calculation) return field.calculation;
    // Narrower than the test that marks a field: a node qualified with another object is passed
    // over, so a marked field can still give null.
    const auto found = std::ranges::find_if(enq.fields, [&](const enq_field& node) {
        return is_selection_of(node, entry, field) &&
               (node.object_qualifier.empty() || node.object_qualifier == entry.name);
    });
    return found == enq.fields.end() ? nullptr : &*found;
}

}  // namespace zorenq
