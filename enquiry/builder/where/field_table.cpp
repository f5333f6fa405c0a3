// Collects the names of fields from the model and the dictionary.
#include "enquiry/builder/where/field_table.h"

#include <algorithm>

#include "display/display.h"
#include "enquiry/builder/builder_texts.h"
#include "enquiry/builder/model/model.h"
#include "enquiry/builder/model/reader.h"
#include "enquiry/common/picking/dictionary_lists.h"

namespace zorenq {

// Builds the lists of field names that can be offered, from the model in enq and from the
// dictionary, without changing the model. enquiry_fields first decides whether names need a
// prefix, then gathers the fields of the objects and the calculations, moves the selected ones to
// the front and lets without_repeats cut the list. That order matters, because of equal names the
// first survives and the end is lost when the table is full. object_fields does the same for one
// dictionary object without prefixes, and fields_of_type narrows a finished table.
static bool is_insert() {
    return enq.kind == statement_kind::insert;
}

static const field_list& select_list() {
    return is_insert() ? enq.selfields : enq.fields;
}

// Without its alias a field could be taken for that of another entry of the same object.
static bool names_are_qualified() {
    const auto qualified = [](const enq_field& field) {
        return field.selected && !field.is_unnamed() && !field.qualifier().empty();
    };
    // One qualified name or one such entry decides for the whole table, apart from the names that
    // must_stay_bare keeps back.
    return std::ranges::any_of(select_list(), qualified) ||
           std::ranges::any_of(enq.objects, [](const enq_object& entry) { return !entry.object.empty(); });
}

// A selected name without a qualifier counts for every entry that has such a field. The occurrence
// is compared only when each one is listed by itself.
static bool is_selected(const enq_object& entry, const browse_field& field, bool each_occurrence) {
    if (enq.all_fields) return true;
    return std::ranges::any_of(select_list(), [&](const enq_field& known) {
        return known.selected && known.name == field.name &&
               (!each_occurrence || known.occurrence == field.occurrence) &&
               (known.qualifier().empty() || known.qualifier() == entry.name);
    });
}

// The runner wants a name with prefixes everywhere or nowhere. Without one it joins the objects that have it.
static bool must_stay_bare(const std::string& name, const std::set<std::string>& used) {
    return used.contains(name) || std::ranges::any_of(select_list(), [&](const enq_field& known) {
               if (known.name != name) return false;
               return known.bare ||
                      (known.selected && known.qualifier().empty() && objects_with(name).size() > 1);
           });
}

static void add_object_fields(field_table& fields, const enq_object& entry, bool qualified) {
    const std::set<std::string> used = names_in_statement();
    const bool each_occurrence = is_insert() || enq.kind == statement_kind::update;
    const auto loaded = fields_to_offer(any_dictionary, entry.dictionary_name(), each_occurrence);
    if (!loaded) return;
    for (const browse_field& field : *loaded) {
        // A prefixed name that the statement already uses wins over everything else, so "c.city"
        // keeps its prefix even when the other names have none.
        const bool has_prefix =
            used.contains(entry.name + '.' + field.name) || (qualified && !must_stay_bare(field.name, used));
        const std::string prefix = has_prefix ? entry.name + "." : "";
        // Occurrence 2 of 5 passes on 2 when each is listed, and otherwise the 5.
        const int subscript = each_occurrence ? field.occurrence : field.occurrences;
        fields.push_back({prefix + field.name + make_sub(field.occurrences, subscript), field.type,
                          is_selected(entry, field, each_occurrence)});
    }
}

static void add_calculations(field_table& fields) {
    for (const enq_field& field : enq.fields) {
        if (!field.selected || field.is_unnamed() || !(field.is_calculation() || field.is_input())) continue;
        if (enq.kind == statement_kind::update) continue;  // these are fields of its object
        // In an insert a calculation can be without a name; it is then left out, as nothing could
        // refer to it.
        const std::string name = is_insert() ? field.calculation_name : subscripted_name(field);
        if (!name.empty())
            fields.push_back(
                {name, is_text_type(field.type) ? column_type::alpha : column_type::numeric, true});
    }
}

// The repeat is looked for before the limit, so a full table gives its message only when a new
// name no longer fits, and gives it once.
static field_table without_repeats(const field_table& candidates, builder_text when_full) {
    field_table fields;
    for (const offered_field& field : candidates) {
        if (std::ranges::find(fields, field.name, &offered_field::name) != fields.end()) continue;
        if (fields.size() == most_offered_fields) {
            message_str(text_of(when_full));
            break;
        }
        fields.push_back(field);
    }
    return fields;
}

field_table enquiry_fields() {
    const bool qualified = names_are_qualified();
    field_table fields;
    // An entry that is only a target is passed over, unless it is the sole object and there is
    // nothing else to offer.
    for (const enq_object& entry : enq.objects)
        if (!entry.only_target || enq.objects.size() == 1) add_object_fields(fields, entry, qualified);
    add_calculations(fields);
    // Moves the selected ones forward and keeps the order within both groups. If a name occurs as
    // selected and unselected, the selected one is therefore kept.
    std::ranges::stable_partition(fields, &offered_field::selected);
    return without_repeats(fields, builder_text::too_many_fields);
}

// An object that can't be loaded gives an empty table. No field is marked as selected here.
field_table object_fields(std::string_view object) {
    field_table fields;
    if (const auto loaded = fields_to_offer(any_dictionary, object, true))
        for (const browse_field& field : *loaded)
            fields.push_back({field.name + make_sub(field.occurrences, field.occurrence), field.type});
    return without_repeats(fields, builder_text::too_many_object_fields);
}

// Types are told apart only as text or not text. A field of unknown type fits everywhere, and
// any_type lets all fields through.
field_table fields_of_type(const field_table& fields, column_type type) {
    field_table fitting;
    for (const offered_field& field : fields)
        if (type == any_type || field.type == any_type || is_text_type(field.type) == is_text_type(type))
            fitting.push_back(field);
    return fitting;
}

}  // namespace zorenq
