// Objects and fields from the data dictionary. The select list stands before FROM, so a field first gets its
// form by its name alone; when its statement is complete it gets its object, and joins the other objects that
// have it.
#include <algorithm>
#include <ranges>

#include "compiler/clauses.h"
#include "dbaccess/dictionary/dictionary.h"
#include "dbaccess/dictionary/dictionary_layouts.h"
#include "dbaccess/dictionary/dictionary_records.h"
#include "dbaccess/dictionary/permissions.h"
#include "enquiry/runner/run.h"
#include "enquiry/runner/statement/statement_parts.h"
#include "language/compile_messages.h"
#include "language/scanner.h"
#include "lib/scoped_value.h"
#include "lib/site/user_registration.h"
#include "lib/values/value_format.h"

// Splits at the first dot and cuts both halves to name_length: "A.PRICE" gives "A" and "PRICE", a
// name without a dot an empty prefix.
qualified_name split_name(std::string_view written) {
    const std::size_t dot = written.find('.');
    if (dot == written.npos) return {"", std::string(written.substr(0, name_length))};
    return {std::string(written.substr(0, std::min(dot, name_length))),
            std::string(written.substr(dot + 1, name_length))};
}

// --- objects ---

[[noreturn]] static void unusable_object(const dictionary_layout& found, const std::string& name) {
    // The cases need no break, because `fail` doesn't return.
    const char* const program = run.whoami.c_str();
    switch (found.fault) {
        case layout_fault::no_keys:
            fail(text_format("%s: Can't access key info. for object %s", program, name.c_str()));
        case layout_fault::keys: fail(text_format("dict_error: keys corrupt for '%s'", name.c_str()));
        case layout_fault::key_field:
            fail(text_format("dict_error: key field '%s' not in record for '%s'", found.faulty_field.c_str(),
                             name.c_str()));
        default: fail(text_format("%s: Error getting dictionary definition for '%s'", program, name.c_str()));
    }
}

// Returns null if the dictionary has no usable entry, after a message. Other faults of the layout
// end the program. Lack of security or permission is reported too, but the object is still added,
// so that the rest of the statement can be checked against it.
query_object* add_object(const std::string& name, const std::string& dictionary_name) {
    const reports_behind place;
    const dictionary_layout found = gen_ob_dict(dictionary_name);
    if (found.fault == layout_fault::no_object || found.fault == layout_fault::record_size) {
        outerr_ex(found.dictionary < 0 ? ce_object_not_in_dictionary : ce_record_size_invalid,
                  dictionary_name);
        return nullptr;
    }
    if (found.fault != layout_fault::none) unusable_object(found, dictionary_name);
    if (get(dict.obj.data(), dict_object::obj_sec) > security)
        err_msg("You have insufficient security to access object", dictionary_name);
    if (db_perm_check({}, {}, found.layout.name) != 0) outerr_ex(ce_object_not_permitted, dictionary_name);
    // Heads and fields hold pointers to these entries, so an entry must keep its address while
    // others are added.
    query_object& object = enquiry.objects.emplace_back();
    // Cut to the same length as a prefix in `split_name`, or a long name would not be found again
    // by `object_named`.
    object.name = name.substr(0, name_length);
    object.layout = found.layout;
    object.dictionary = found.dictionary;
    return &object;
}

const object_field* field_named(const query_object& object, std::string_view name) {
    const auto found = std::ranges::find(object.layout.fields, name, &object_field::name);
    return found == object.layout.fields.end() ? nullptr : &*found;
}

// Looks for the name given in the statement, which may differ from the one in the dictionary.
static query_object* object_named(const query_head& head, const std::string& name) {
    const auto found = std::ranges::find(head.objects, name, &query_object::name);
    return found == head.objects.end() ? nullptr : *found;
}

// --- fields ---

// Of the field whose entry was read last.
static bool is_within_level(std::string_view name) {
    if (get(dict.fld.data(), dict_field::fld_sec) <= security) return true;
    err_msg("You have insufficient security to access field", name);
    return false;
}

// Reads the entry first, as `is_within_level` judges whatever entry lies in dict.fld. If none is
// read the test is skipped, so that it doesn't judge the entry of another field.
bool may_use_field(const query_object& object, const object_field& field) {
    return !get_field_numbered(object.dictionary, static_cast<int>(field.field)) ||
           is_within_level(field.name);
}

query_field& new_field(query_head& head) {
    query_field& field = enquiry.fields.emplace_back();
    // Numbers count from 1, and a field starts as the only one in its ring. The fields are linked
    // by pointers, so they must not move when more are added.
    field.number = field.ring = static_cast<std::uint32_t>(enquiry.fields.size());
    field.head = &head;
    field.line = lineno;
    head.fields.push_back(&field);
    return field;
}

static query_field& field_like(query_head& head, const object_field& form) {
    query_field& field = new_field(head);
    field.name = form.name;
    field.desc = form.desc;
    field.length = form.size;
    field.occurs = form.occurs;
    field.type = field.dtype = form.type;
    return field;
}

// Fields that exist only for a sub-select are passed over, so the enclosing statement doesn't take
// them for its own.
query_field* find_field(const query_head& head, const qualified_name& named) {
    for (query_field* const field : head.fields)
        if (field->name == named.name && field->prefix == named.prefix && !field->serves_inner_only)
            return field;
    return nullptr;
}

// True after a message. The same name may stand under several prefixes, but not both with and
// without one: "A.PRICE" beside "PRICE" is refused. Undefined fields are left out, since they have
// had their message.
static bool clashes(const qualified_name& named) {
    for (const query_field* const other : scope->head->fields) {
        if (other->name != named.name || other->serves_inner_only || other->is_undefined) continue;
        if (other->is_calculated) return err_msg("Calc. field contained in objects", named.name);
        if (other->prefix.empty() != named.prefix.empty())
            return outerr_ex(ce_prefixes_all_or_none, named.name);
    }
    return false;
}

// Shows the word as it is written: a prefix may be half of "price*1.1".
static void not_defined(const std::string& prefix, const std::string& name) {
    outerr_ex(ce_field_not_defined, prefix.empty() ? name : prefix + '.' + name);
}

// Has no kind, so that it agrees with whatever stands beside it.
static query_field* undefined_field(const qualified_name& named) {
    not_defined(named.prefix, named.name);
    query_field& field = new_field(*scope->head);
    field.name = named.name;
    field.prefix = named.prefix;
    field.type = column_type::numeric;
    // Marked as calculated so that `end_query` doesn't look for its object and report it a second
    // time.
    field.is_calculated = field.is_undefined = true;
    return &field;
}

query_field* add_field(const qualified_name& named) {
    if (query_field* const known = find_field(*scope->head, named)) return known;
    const reports_behind place;
    if (clashes(named)) return nullptr;
    const query_object* const object = object_named(*scope->head, named.prefix);
    std::uint8_t* const entry = dict.fld.data();
    // The name goes into the entry buffer as the key that get_field searches by; the entry found
    // then lies in the same buffer. An empty name isn't searched for.
    put(entry, dict_field::fld_name, named.name);
    if (named.name.empty() || get_field(object ? object->dictionary : -1, 1) < 0)
        return undefined_field(named);
    is_within_level(named.name);
    const field_desc desc = get(entry, dict_field::fld_desc);
    // Field number and offset stay 0 until the object is known. An entry with 0 occurrences counts
    // as 1, so that subscript 1 is valid.
    query_field& field =
        field_like(*scope->head, {0, named.name, 0, static_cast<std::uint16_t>(bytesize(desc)),
                                  std::max<std::uint16_t>(get(entry, dict_field::fld_occurs), 1), desc,
                                  get(entry, dict_field::fld_type)});
    field.prefix = named.prefix;
    return &field;
}

// The position may be at most the size of the list. A field stands there once, since it has a
// single offset in the row.
void select_field(query_field& field, std::size_t position) {
    if (field.is_selected) {
        err_msg("Field already selected", field.name);
        return;
    }
    field.is_selected = true;
    std::vector<query_field*>& selected = field.head->selected;
    selected.insert(selected.begin() + static_cast<std::ptrdiff_t>(position), &field);
}

static void fetch_drill_text(query_field& field) {
    // The three parts of the key must be set before get_doc reads. The field must have its object
    // already, and its name is taken to be in there.
    std::uint8_t* const entry = dict.doc.data();
    put(entry, dict_documentation::doc_type, dict_documentation::drill_back);
    put(entry, dict_documentation::doc_id, field_named(*field.object, field.name)->field);
    put(entry, dict_documentation::doc_line_no, 0);
    if (get_doc(field.object->dictionary, 1) >= 0) field.drill = get(entry, dict_documentation::doc_line);
}

// --- the end of a statement ---

static query_field* field_at(const query_head& head, const query_object& object, const object_field& stored) {
    // Finds only fields that have been attached, as others have no object yet.
    for (query_field* const field : head.fields)
        if (field->object == &object && field->name == stored.name) return field;
    return nullptr;
}

// Binds a field to its object and to the offset in its record. The form taken by name must agree
// with the stored one, or expressions compiled from it would read the bytes wrongly.
static void attach(query_field& field, query_object& object, const object_field& stored) {
    if (stored.desc != field.desc || stored.type != field.type || stored.occurs != field.occurs)
        outerr_ex(ce_dictionary_definitions_differ, field.name);
    else if (errflg == 0)
        may_use_field(object, stored);
    // Has to run before the object is set below, or the search could find this very field instead
    // of an earlier one for the same data.
    if (const query_field* const same = field_at(*field.head, object, stored)) join_rings(field, *same);
    field.object = &object;
    field.record_offset = stored.offset;
}

// The last object of FROM that has the field takes it; those before it get copies.
static void join_objects(query_field& field) {
    // With a field in A, B and C of FROM A, B, C, the field itself goes to C, B gets a copy of it,
    // and A a copy of the one in B. All of them share a ring.
    const query_field* previous = nullptr;
    for (query_object* const object : field.head->objects | std::views::reverse) {
        const object_field* const stored = field_named(*object, field.name);
        if (!stored) continue;
        // Adds to head.fields, which is why `end_query` goes through a copy of that list.
        query_field& own = previous ? field_like(*field.head, field.form()) : field;
        attach(own, *object, *stored);
        if (previous) {
            own.copy_of = previous;
            join_rings(own, *previous);
            if (run.develop_mode)
                show_note(text_format("Auto join of '%s' in '%s' and '%s'", field.name.c_str(),
                                      previous->object->name.c_str(), object->name.c_str()));
        }
        previous = &own;
    }
    if (!previous) outerr_ex(ce_field_not_in_objects, field.name);
}

// The enclosing statement finds the object when it ends itself.
static void leave_to_outer(query_field& field) {
    // A twin with the same form is added to the enclosing statement, and this field refers to it
    // through `outer`, from where `value_of` reads. If that statement doesn't know the prefix
    // either, its own end passes the twin further out.
    query_field& outer = field_like(*scope->outer->head, field.form());
    outer.prefix = field.prefix;
    outer.line = field.line;
    outer.serves_inner_only = true;
    // Outside WHERE the sub-select may be judged for a group, so the value has to be carried in
    // the row.
    outer.serves_groups = scope->outer->clause != select_scope::where;
    field.outer = &outer;
    field.head->is_correlated = true;
}

static void resolve(query_field& field) {
    // Messages then name the line where the field was written, not the end of the statement.
    const scoped_value where_it_stood(lineno, field.line);
    // Without a prefix a field is sought only in the objects of its own statement; only a prefix
    // can lead to an enclosing one.
    if (field.prefix.empty()) return join_objects(field);
    query_object* const object = object_named(*field.head, field.prefix);
    if (!object && scope->outer)
        leave_to_outer(field);
    else if (!object)
        err_msg("Object not declared in FROM clause", field.prefix);
    else if (const object_field* const stored = field_named(*object, field.name))
        attach(field, *object, *stored);
    else
        not_defined(field.prefix, field.name);
}

static void select_all_of(query_object& object, std::size_t position) {
    query_head& head = *scope->head;
    for (const object_field& stored : object.layout.fields) {
        // A field that was already named for this object is used again instead of getting a twin.
        query_field* field = field_at(head, object, stored);
        if (!field) attach(*(field = &field_like(head, stored)), object, stored);
        // The position advances with each field, which keeps their order in the object, and is
        // held to the end of the list.
        select_field(*field, std::min(position++, head.selected.size()));
    }
}

static void expand_stars() {
    query_head& head = *scope->head;
    // Goes from the last star to the first, because each insertion shifts what stands behind it.
    // With stars at 0 and 2, filling 2 first leaves position 0 valid.
    for (const whole_object& star : scope->stars | std::views::reverse) {
        if (star.name.empty())
            for (query_object* const object : head.objects) select_all_of(*object, head.selected.size());
        else if (query_object* const object = object_named(head, star.name))
            select_all_of(*object, star.position);
        else
            err_msg("Object not declared in FROM clause", star.name);
    }
    for (const query_field* const field : scope->expected_from_stars)
        if (errflg == 0 && std::ranges::count(head.selected, field->ring, &query_field::ring) == 0)
            err_msg("Field not in SELECT list", field->name);
}

// Keys show in the order of the rows, and a text file is always taken apart whole.
static void check_unnamed_fields(const query_object& object) {
    // Checks fields that the statement may not name but whose content it still reveals or reads:
    // all of them for type 'E', and for type 'I' those that are part of a key.
    const object_layout& layout = object.layout;
    for (const object_field& field : layout.fields) {
        const auto has_it = [&field](const object_key& key) {
            return std::ranges::count(key.parts, field.field, &object_key_part::field) > 0;
        };
        if (layout.file_type == 'E' || (layout.file_type == 'I' && std::ranges::any_of(layout.keys, has_it)))
            may_use_field(object, field);
    }
}

void end_query() {
    query_head& head = *scope->head;
    // Resolving can append fields to the head, which would upset a loop over its own list. Those
    // it appends are attached already.
    for (query_field* const field : std::vector(head.fields))
        if (!field->is_calculated) resolve(*field);
    // Comes after resolving, since the stars recognise fields already named by their objects.
    expand_stars();
    // What follows relies on each selected field of an object being properly attached, so it is
    // left out after an error.
    if (errflg != 0) return;
    for (const query_object* const object : head.objects) check_unnamed_fields(*object);
    if (head.target) check_unnamed_fields(*head.target);
    for (query_field* const field : head.selected)
        if (field->object) fetch_drill_text(*field);
    warn_of_unjoined_objects(head);
}
