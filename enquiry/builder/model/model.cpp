// What the reader and the screens both do to the model.
#include "enquiry/builder/model/model.h"

#include <algorithm>
#include <cerrno>
#include <iterator>
#include <ranges>
#include <utility>

#include "dbaccess/dictionary/dictionary.h"
#include "dbaccess/dictionary/dictionary_layouts.h"
#include "dbaccess/dictionary/dictionary_records.h"
#include "display/display.h"
#include "enquiry/builder/builder_texts.h"
#include "enquiry/builder/program/program.h"
#include "enquiry/common/picking/dictionary_lists.h"
#include "lib/program_hooks.h"
#include "lib/scoped_value.h"

namespace zorenq {

// Keeps the enquiry under edit in the one global `enq`, with the operations that search and change
// it. A field is a run of neighbouring list nodes, one for each occurrence, and other parts of the
// model point straight at those nodes, so fields are appended by append_field and taken out by
// remove_field. Names are cut to `longest_name` before they are compared or stored, so that a long
// name finds the entry it made earlier. Dictionary look-ups share the buffers `dict` and
// `curr_dict`, which each look-up puts back before it returns.
enquiry_model enq;

// --- objects ---

static std::vector<enq_object>::iterator find_object(std::string_view object, std::string_view alias) {
    // With an alias both parts must match. Without one, what counts is the name that the enquiry
    // itself uses.
    const auto named = std::ranges::find_if(enq.objects, [&](const enq_object& entry) {
        return alias.empty() ? entry.name == object : entry.object == object && entry.name == alias;
    });
    if (named != enq.objects.end() || !alias.empty()) return named;
    // Nothing is called this, so an entry that has it under an alias will do: "customer" finds the
    // entry with name "c" and object "customer".
    return std::ranges::find(enq.objects, object, &enq_object::object);
}

enq_object& add_object(std::string_view object, std::string_view alias) {
    object = object.substr(0, longest_name);
    alias = alias.substr(0, longest_name);
    if (const auto known = find_object(object, alias); known != enq.objects.end()) return *known;
    // ("customer", "c") gives name "c" and object "customer"; without an alias the name is
    // "customer" and the object stays empty, which dictionary_name() relies on. The strings are
    // copied here, before the list may be cleared, because the arguments may be views into its
    // entries.
    enq_object entry{.name = std::string(alias.empty() ? object : alias),
                     .object = std::string(alias.empty() ? "" : object)};
    if (enq.kind == statement_kind::update || enq.kind == statement_kind::remove) enq.objects.clear();
    return enq.objects.emplace_back(std::move(entry));
}

void remove_object(std::string_view object, std::string_view alias) {
    const auto known = find_object(object.substr(0, longest_name), alias.substr(0, longest_name));
    if (known != enq.objects.end()) enq.objects.erase(known);
}

void set_insert_target(std::string_view object) {
    // A copy, since `object` may be a view into the entry that the next statement replaces.
    const std::string name(object.substr(0, longest_name));
    enq.objects = {{.name = name, .object = {}, .only_target = true}};
    // Targets of an earlier object go; fields that the insert reads from stay.
    enq.fields.remove_if([](const enq_field& field) { return field.target; });
    // An object that the dictionary doesn't have leaves the insert without target fields.
    for (enq_field& form : dictionary_fields(name).value_or(std::vector<enq_field>{})) {
        form.target = true;
        append_field(enq.fields, form);
    }
}

// --- the dictionary ---

static enq_field field_in_buffer() {
    // Copies out of the shared buffer, so it must run right after a field record was read and
    // before the next one is.
    const std::uint8_t* const entry = dict.fld.data();
    enq_field field;
    field.name = get(entry, dict_field::fld_name);
    // The count is taken as signed, and anything below 1 becomes 1, so that a field always has at
    // least one node: 0 and -1 both give 1.
    field.occurrences = std::max<int>(static_cast<std::int16_t>(get(entry, dict_field::fld_occurs)), 1);
    field.type = get(entry, dict_field::fld_type);
    field.desc = get(entry, dict_field::fld_desc);
    return field;
}

enq_field dictionary_field(std::string_view name, int dictionary) {
    // Both guards put the caller's records back on return, after the result has been built from
    // the buffer.
    const scoped_value records(dict);
    const scoped_value current(curr_dict);
    name = name.substr(0, longest_name);
    // A negative result means not found. The caller then gets a field with the cut name, no type
    // and one occurrence.
    if (read_field(dictionary, name) >= 0) return field_in_buffer();
    enq_field unknown;
    unknown.name = name;
    return unknown;
}

int dictionary_of(std::string_view object) {
    const scoped_value records(dict);
    const scoped_value current(curr_dict);
    return read_object(any_dictionary, object);
}

namespace {
struct record_fields {
    std::vector<enq_field> fields;
    bool is_whole = true;  // the dictionary has every field that the record names
};
}  // namespace

// None when there is no such object. An incomplete record still yields the fields that were found,
// with `is_whole` false, and each caller decides what that means.
static std::optional<record_fields> read_record(int dictionary, std::string_view object) {
    const scoped_value records(dict);
    const scoped_value current(curr_dict);
    record_fields record;
    const record_state state =
        for_each_field(dictionary, object, [&] { record.fields.push_back(field_in_buffer()); });
    if (state == record_state::no_object) return std::nullopt;
    record.is_whole = state == record_state::whole;
    return record;
}

static void tell_of_corrupt_record(std::string_view object) {
    dispmsg("%s: %s %s", program_invocation_short_name, text_of(builder_text::record_info_corrupt),
            std::string(object).c_str());
}

std::optional<std::vector<enq_field>> dictionary_fields(std::string_view object) {
    std::optional<record_fields> record = read_record(any_dictionary, object);
    if (!record) return std::nullopt;
    // An incomplete record ends the work here, unlike in fields_to_offer and objects_with. Nothing
    // is returned after tidy_up, so it must not come back.
    if (record->is_whole) return std::move(record->fields);
    tell_of_corrupt_record(object);
    tidy_up(status_failed);
}

std::optional<std::vector<browse_field>> fields_to_offer(int dictionary, std::string_view object,
                                                         bool each_occurrence) {
    static std::set<std::string> told;
    const std::optional<record_fields> record = read_record(dictionary, object);
    // `told` lasts as long as the program. The name is put in only when the record is incomplete,
    // and the message appears only when it was not there yet.
    if (record && !record->is_whole && told.emplace(object).second) tell_of_corrupt_record(object);
    return load_fields(dictionary, object, each_occurrence);
}

std::vector<const enq_object*> objects_with(std::string_view field_name) {
    std::vector<const enq_object*> owners;
    for (const enq_object& object : enq.objects) {
        const std::optional<record_fields> record = read_record(any_dictionary, object.dictionary_name());
        // An incomplete record counts with the fields it has, and no message is given. The
        // pointers lead into `enq.objects` and hold only until that changes.
        if (record && std::ranges::count(record->fields, field_name, &enq_field::name) > 0)
            owners.push_back(&object);
    }
    return owners;
}

// --- fields ---

enq_field& append_field(field_list& list, enq_field form) {
    // `form` is a copy that serves as the stamp: with 3 occurrences it leaves nodes numbered 1, 2
    // and 3, and the caller gets node 1.
    form.occurrence = 1;
    enq_field& first = list.emplace_back(form);
    while (++form.occurrence <= form.occurrences) list.push_back(form);
    return first;
}

// The nodes of all occurrences; an empty range when the field isn't in the list.
static std::ranges::subrange<field_list::iterator> nodes_of(field_list& list, const enq_field& field) {
    // Compares addresses and not names, so a field of another list gives an empty range.
    // occurrence_of relies on that when it tries both lists.
    auto first = std::ranges::find_if(list, [&](const enq_field& node) { return &node == &field; });
    if (first == list.end()) return {first, first};
    while (first != list.begin() && first->occurrence > 1) --first;
    // The run ends before the next occurrence 1, so two entries of the same array side by side
    // stay apart.
    auto end = std::next(first);
    while (end != list.end() && end->occurrence > 1 && end->name == first->name) ++end;
    return {first, end};
}

enq_field& add_field(std::string_view name, std::string_view qualifier, bool select, int dictionary) {
    name = name.substr(0, longest_name);
    const auto first_that = [&](auto fits) {
        return std::ranges::find_if(enq.fields, [&](const enq_field& field) {
            return field.name == name && field.occurrence == 1 && !field.target && fits(field);
        });
    };
    auto known = first_that(
        [&](const enq_field& field) { return qualifier.empty() || field.qualifier() == qualifier; });
    // Second choice: an unselected field of this name under whatever qualifier. The loop below
    // then gives it the one asked for.
    if (known == enq.fields.end()) known = first_that([](const enq_field& field) { return !field.selected; });
    enq_field& first =
        known != enq.fields.end() ? *known : append_field(enq.fields, dictionary_field(name, dictionary));
    for (enq_field& node : nodes_of(enq.fields, first)) {
        // Only ever switches on; a call without `select` leaves a selected field selected.
        node.selected |= select;
        if (!qualifier.empty() && node.qualifier() != qualifier) node.alias_qualifier = qualifier;
    }
    return first;
}

void loadfields(std::string_view object) {
    // Looked up once, so that each field is taken from the dictionary that has the object.
    const int dictionary = dictionary_of(object);
    for (const enq_field& form : dictionary_fields(object).value_or(std::vector<enq_field>{}))
        add_field(form.name, {}, true, dictionary);
}

int next_unique() {
    int last = 0;
    for (const enq_field& field : enq.fields) last = std::max(last, field.unique);
    // Gaps are not filled: 1 and 3 in use give 4, and none in use gives 1.
    return last + 1;
}

void remove_field(const enq_field& field) {
    // References are cleared while the nodes still exist, since they are found by node address and
    // would otherwise lead to freed memory.
    const auto nodes = nodes_of(enq.fields, field);
    for (const enq_field& node : nodes) {
        const auto forget = [&](field_refs& list) {
            return std::erase_if(list, [&](const enq_field_ref& ref) { return ref.field == &node; });
        };
        for (field_refs* list : {&enq.group_by, &enq.ordlist, &enq.fldorder, &enq.unirec, &enq.newpage})
            forget(*list);
        // A subtotal ends only when it loses its last break here; one that had no breaks before is
        // left alone.
        for (enq_field& other : enq.fields)
            if (forget(other.breaks) > 0 && other.breaks.empty()) other.subtotal = false;
    }
    enq.fields.erase(nodes.begin(), nodes.end());
}

void deselect(enq_field& node) {
    node.selected = false;
    // An empty prompt and expression make the node a plain field again for is_input() and
    // is_calculation().
    node.prompt.clear();
    node.expression.clear();
}

std::set<std::string> selected_names() {
    std::set<std::string> names;
    for (const enq_field& field : enq.fields)
        if (field.selected) names.insert(field.name);
    return names;
}

enq_field* getfield(std::string_view text, field_list& among) {
    const std::size_t dot = text.find('.');
    const std::string_view prefix = text.substr(0, dot == text.npos ? 0 : std::min(dot, longest_name));
    // Without a dot, npos + 1 wraps to 0 and the whole text is the name. "c.sales" gives prefix
    // "c" and name "sales".
    const std::string_view name = text.substr(dot + 1, longest_name);
    const auto found = std::ranges::find_if(among, [&](const enq_field& field) {
        // Without a dot any qualifier fits, and the first in list order wins.
        return field.name == name && (dot == text.npos || field.qualifier() == prefix);
    });
    return found == among.end() ? nullptr : &*found;
}

enq_field* occurrence_of(const enq_field& field, int occurrence) {
    for (field_list* list : {&enq.fields, &enq.selfields})
        for (enq_field& node : nodes_of(*list, field))
            if (node.occurrence == occurrence) return &node;
    return nullptr;
}

// --- names and texts ---

std::string nextname() {
    // Digits alone are what is_unnamed() recognises, so the first is "1".
    return std::to_string(++enq.expr_cnt);
}

std::string dummyname() {
    for (int number = 1;; ++number) {
        const std::string name = "temp-field-" + std::to_string(number);
        const auto has_it = [&](const enq_field& field) {
            return field.name == name || field.calculation_name == name;
        };
        if (std::ranges::none_of(enq.fields, has_it) && std::ranges::none_of(enq.selfields, has_it))
            return name;
    }
}

std::string make_sub(int occurrences, int occurrence) {
    return occurrences > 1 ? '[' + std::to_string(occurrence) + ']' : "";
}

std::string subscripted_name(const enq_field& field) {
    return field.name + make_sub(field.occurrences, field.occurrence);
}

std::string full_name(const enq_field& field) {
    return field.prefix() + (field.prefix().empty() ? "" : ".") + subscripted_name(field);
}

std::string shown_name(const enq_field& field) {
    return field.is_unnamed() ? "<expr " + field.name + '>' : subscripted_name(field);
}

const char* type_word(column_type type) {
    switch (type) {
        case column_type::money: return "money";
        case column_type::date: return "date";
        case column_type::numeric: return "numeric";
        case column_type::string: return "string";
        case column_type::time: return "time";
        default: return "alpha";
    }
}

std::string quoted(std::string_view text) {
    // The text must not hold both kinds of quotes; typed_text turns such input away.
    const char quote = text.find('"') == text.npos ? '"' : '\'';
    return quote + std::string(text) + quote;
}

std::optional<std::string> typed_text(std::string_view typed) {
    // The quotes enclose the text only if the opening one comes back first at the very end: "a" is
    // stripped, while "a" + "b" keeps all its quotes.
    const bool enclosed = typed.size() >= 2 && (typed[0] == '"' || typed[0] == '\'') &&
                          typed.find(typed[0], 1) == typed.size() - 1;
    if (enclosed) typed = typed.substr(1, typed.size() - 2);
    // Checked after stripping, so 'say "x"' passes as say "x".
    if (typed.find('"') != typed.npos && typed.find('\'') != typed.npos) return std::nullopt;
    return std::string(typed);
}

}  // namespace zorenq
