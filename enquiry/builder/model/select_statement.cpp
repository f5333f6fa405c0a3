// Reads a select statement, also as the second half of an insert and as a union part.
#include <algorithm>
#include <utility>

#include "compiler/definitions/name_checks.h"
#include "enquiry/builder/model/reading.h"

namespace zorenq {

// Builds the model of a select in the order of its text: the select list, the from list, then the
// clauses. All of them reach the items through this function, so the same code serves a select and
// the second half of an insert, and enq.kind must be set before. The select list is read before
// its objects are known, so "object.*" first leaves a placeholder, which do_select replaces once
// it has the from list. Prefixes are settled last, when `notes` holds the names that the clauses
// used.
field_list& selected_items() {
    return enq.kind == statement_kind::insert ? enq.selfields : enq.fields;
}

// The from list hasn't been read at this point, so the dictionaries alone decide whether the
// prefix is an object's name or an alias.
static void set_qualifier(enq_field& field, const std::string& prefix) {
    (dictionary_of(prefix) >= 0 ? field.object_qualifier : field.alias_qualifier) = prefix;
}

// --- the select list ---

static bool is_item(std::string_view prefix, std::string_view name) {
    // The prefix counts: `a.qty`, `b.qty` and a plain `qty` are three different items.
    return std::ranges::any_of(selected_items(), [&](const enq_field& item) {
        return item.name == name && item.qualifier() == prefix;
    });
}

static void add_value(std::string name, const expression_reader& value) {
    enq_field item;
    item.name = std::move(name);
    item.selected = true;
    take_value(item, value);
    selected_items().push_back(std::move(item));
}

static bool calculation(std::string name) {
    if (name.find('.') != name.npos) return fault(builder_text::prefix_not_allowed, name);
    if (checkname(name) != name_good) return fault(ce_name_invalid, name);
    // Cut before the comparison, so that two names which differ only behind the limit are found to
    // be the same.
    name.resize(std::min(name.size(), longest_name));
    if (is_item({}, name)) return fault(ce_field_defined, name);
    expression_reader value = new_expression();
    if (!value.read()) return false;
    add_value(name, value);
    return true;
}

static void plain_field(const std::string& prefix, std::string_view name) {
    enq_field form = dictionary_field(name, prefix.empty() ? any_dictionary : dictionary_of(prefix));
    // A select drops a field that is named twice without an error, while an insert keeps both.
    if (enq.kind == statement_kind::select && is_item(prefix, form.name)) return;
    form.selected = true;
    if (!prefix.empty()) set_qualifier(form, prefix);
    append_field(selected_items(), form);
}

static bool sel_field() {
    // Both are copied because reading on replaces the current word and may move to another line.
    const std::string written = word;
    const int line = lineno;
    const std::size_t dot = written.find('.');
    // "a.qty" gives "a" and "qty". Without a dot the prefix is empty, and dot + 1 wraps to 0, so
    // the name is the whole word.
    const std::string prefix = written.substr(0, dot == written.npos ? 0 : std::min(dot, longest_name));
    const std::string name = written.substr(dot + 1);
    if (dot != written.npos && (prefix.empty() || name.empty())) return fault(ce_field_name_expected);
    if (name == "*") {
        // A node without a name keeps the place until the from list has told what the prefix stands for.
        selected_items().emplace_back().star = prefix;
        return true;
    }
    if (skip_word(kw_equal)) return calculation(written);
    expression_reader value = new_expression();
    if (!value.read_behind(written, line)) return false;
    // A name may be the start of an expression, so that is read first. If nothing but the name and
    // its blank came out, it is a plain field; "qty * price" becomes a calculation under a
    // generated name.
    if (value.lines == text_lines{written + ' '})
        plain_field(prefix, name);
    else
        add_value(nextname(), value);
    return true;
}

static bool select_item() {
    if (skip_word(w_name)) return sel_field();
    if (wordid != w_number && wordid != w_string && wordid != kw_left_paren && !(wordid & special))
        return fault(ce_field_name_expected);
    expression_reader value = new_expression();
    if (!value.read()) return false;
    add_value(nextname(), value);
    return true;
}

static bool do_fld_select() {
    enq.distinct = skip_word(kw_distinct);
    enq.all_fields = skip_word(kw_star);
    // Nothing may follow "*" but the word that ends the list.
    if (enq.all_fields) return peek_word() & endstat || fault(builder_text::no_other_selections);
    while (!(peek_word() & endstat))
        if (!select_item()) return false;
    return true;
}

// --- the from list ---

static bool from_entry(std::vector<enq_object>& from) {
    enq_object entry;
    entry.optional = skip_word(kw_optional) || skip_word(kw_outer);
    if (!skip_word(w_name)) return fault(ce_object_name_expected);
    entry.name = short_name(word);
    // Compared after shortening. One object may still be listed twice, under two aliases: "c =
    // customer" has the name "c" and the object "customer".
    if (std::ranges::count(from, entry.name, &enq_object::name) > 0)
        return fault(ce_name_defined, entry.name);
    if (skip_word(kw_equal)) {
        if (!skip_word(w_name)) return fault(ce_object_name_expected);
        entry.object = short_name(word);
    }
    from.push_back(std::move(entry));
    return true;
}

static bool do_from(std::vector<enq_object>& from) {
    if (!skip_word(kw_from)) return fault(builder_text::from_expected);
    do {
        if (!from_entry(from)) return false;
    } while (!(peek_word() & endstat) && !is_list_word() && wordid != w_comment);
    return true;
}

// The target of an insert is there already, and stays first.
static void keep_objects(const std::vector<enq_object>& from) {
    for (int place = 0; const enq_object& entry : from) {
        // If b and then the target a are in the from list, a stays in objects[0] and gets
        // from_place 1. An alias that is merely spelt like the target is an object of its own and
        // is appended.
        if (enq.kind == statement_kind::insert && entry.name == enq.objects[0].name && entry.object.empty()) {
            enq.objects[0] = entry;
            enq.objects[0].from_place = place;
        } else {
            enq.objects.push_back(entry);
        }
        ++place;
    }
}

// --- "*" and "object.*" ---

static field_list fields_of(const enq_object& object) {
    field_list nodes;
    // An object without a dictionary gives an empty list. load_stars reports that, while
    // load_all_fields just adds nothing.
    for (enq_field& form : dictionary_fields(object.dictionary_name()).value_or(std::vector<enq_field>{})) {
        form.selected = true;
        (object.object.empty() ? form.object_qualifier : form.alias_qualifier) = object.name;
        append_field(nodes, form);
    }
    return nodes;
}

static void mark_star(field_list& nodes, const std::string& star) {
    for (enq_field& node : nodes) {
        node.star = star;
        // Counts nodes and not fields: three fields, one of which has 4 occurrences, make 6.
        node.star_nodes = static_cast<int>(nodes.size());
    }
}

static void load_all_fields(const std::vector<enq_object>& from) {
    field_list& items = selected_items();
    // Goes by the from list and not by enq.objects, where the target of an insert has been moved
    // to the front.
    for (const enq_object& object : from) items.splice(items.end(), fields_of(object));
    mark_star(items, "*");
}

static bool load_stars(const std::vector<enq_object>& from) {
    field_list& items = selected_items();
    for (auto item = items.begin();
         (item = std::ranges::find(item, items.end(), "", &enq_field::name)) != items.end();) {
        const auto object = std::ranges::find(from, item->star, &enq_object::name);
        if (object == from.end()) return fault(ce_object_not_in_from, item->star);
        field_list nodes = fields_of(*object);
        if (nodes.empty()) return fault(ce_object_not_in_dictionary, object->dictionary_name());
        mark_star(nodes, item->star + ".*");
        // erase gives the item behind the placeholder, and splice puts the nodes in front of that.
        // So they stand where "object.*" stood, and the search goes on behind them.
        item = items.erase(item);
        items.splice(item, nodes);
    }
    return true;
}

// A statement names a field either always or never with a prefix. So "object.*" can be spelt out unless one
// of its fields stands somewhere without. A field of "*" keeps its object's name only where it needs it.
static void settle_prefixes() {
    field_list& items = selected_items();
    std::set<std::string> needed{"*"};
    for (enq_field& item : items) {
        item.bare = !item.star.empty() && notes.bare_names.contains(item.name);
        if (item.bare) needed.insert(item.star);
        // The count equals the occurrences only if no other item has this name. Then, if nobody
        // wrote it with a prefix, the object's name can go.
        if (item.star == "*" && !notes.prefixed_names.contains(item.name) &&
            std::ranges::count(items, item.name, &enq_field::name) == item.occurrences)
            item.object_qualifier.clear();
    }
    // Needs a second pass, because the last field of an "object.*" may be the one that keeps the
    // star for all of its nodes.
    for (enq_field& item : items)
        if (!needed.contains(item.star)) item.star.clear();
}

// --- lists of fields ---

std::optional<enq_field_ref> read_occurrence(enq_field& first) {
    const std::optional<int> subscript = new_expression().read_subscript();
    if (!subscript) return std::nullopt;
    // Without a subscript the reference is to the first node, and `whole` tells that all
    // occurrences are meant. For a field of 3, subscript 2 gives the second node and 4 is an
    // error.
    if (subscript == expression_reader::no_subscript)
        return enq_field_ref{.field = &first, .whole = first.occurrences > 1};
    if (enq_field* const node = occurrence_of(first, *subscript)) return enq_field_ref{node};
    fault(ce_numeric_value_invalid, first.name);
    return std::nullopt;
}

// A renamed column, by the name of the field that it takes.
static enq_field* renamed(const std::string& field) {
    // After "total = qty" the field "qty" is found as `total`. The blank is the one that the
    // expression reader leaves behind a word.
    const auto item = std::ranges::find(selected_items(), text_lines{field + ' '}, &enq_field::expression);
    return item == selected_items().end() ? nullptr : &*item;
}

std::optional<enq_field_ref> read_field() {
    if (!skip_word(w_name)) return fault(ce_field_name_expected), std::nullopt;
    const std::string written = word;
    const std::size_t dot = written.find('.');
    const std::string name(short_name(written.substr(dot + 1)));
    enq_field* const without_prefix = getfield('.' + name, selected_items());
    // The order of the lookups decides: a word without a prefix tries the form ".name" before the
    // word as written. Under "*" a prefixed word may fall back to that form, and a renamed column
    // comes last.
    enq_field* first = dot == written.npos ? without_prefix : nullptr;
    if (!first) first = getfield(written, selected_items());
    if (!first && enq.all_fields) first = without_prefix;
    if (!first && enq.kind == statement_kind::select) first = renamed(written);
    if (!first) return fault(builder_text::field_not_selected, written), std::nullopt;
    std::optional<enq_field_ref> ref = read_occurrence(*first);
    if (ref && dot != written.npos) ref->prefix = written.substr(0, dot);
    (dot == written.npos ? notes.bare_names : notes.prefixed_names).insert(name);
    return ref;
}

bool read_fields(field_refs& list) {
    do {
        const std::optional<enq_field_ref> ref = read_field();
        if (!ref) return false;
        list.push_back(*ref);
    } while (next_is(w_name));
    return true;
}

bool dosort(bool descending_follows) {
    // Unlike the other clauses, a second one is reported but still read, and replaces the first.
    if (!enq.ordlist.empty()) fault(ce_clause_duplicate);
    enq.ordlist.clear();
    if (!skip_word(kw_by)) skip_word(kw_on);
    do {
        // The word stands before the field or behind it, never both, as the caller says.
        const bool preceded = !descending_follows && skip_word(kw_descending);
        const std::optional<enq_field_ref> ref = read_field();
        if (!ref) return false;
        const bool descending = preceded || (descending_follows && skip_word(kw_descending));
        // Naming a field again changes nothing in the order.
        if (std::ranges::count(enq.ordlist, ref->field, &enq_field_ref::field) == 0)
            ref->field->descending = descending;
        enq.ordlist.push_back(*ref);
    } while (!(peek_word() & endstat) && !is_list_word());
    return true;
}

// --- the clauses ---

static bool condition(text_lines& lines) {
    if (!lines.empty()) return fault(ce_clause_duplicate);
    expression_reader reader = new_expression();
    const bool is_read = reader.read();
    // Kept after an error too, so that a second clause is still seen as a duplicate if anything
    // was read.
    lines = std::move(reader.lines);
    return is_read;
}

bool do_where() {
    return condition(enq.where);
}

static bool clause() {
    switch (take_word()) {
        case kw_where: return do_where();
        case kw_having: return condition(enq.having);
        case kw_order: return enq.kind == statement_kind::insert ? fault(ce_clause_invalid) : dosort(true);
        case kw_group:
            if (!enq.group_by.empty()) return fault(ce_clause_duplicate);
            skip_word(kw_by);
            return read_fields(enq.group_by);
        case kw_union:
            if (!enq.union_part.empty()) return fault(ce_clause_duplicate);
            do_union();
            // do_union gives no result; its errors show in has_faults at the end of do_select.
            return true;
        default: return fault(ce_statement_unknown);
    }
}

// After an error it goes on with the next clause, so that the user sees all errors at once.
bool do_select() {
    std::vector<enq_object> from;
    if (!do_fld_select()) nextstat();
    if (!do_from(from)) nextstat();
    keep_objects(from);
    if (enq.all_fields)
        load_all_fields(from);
    else
        load_stars(from);
    // Stops in front of "format" or the end without taking the word, which is left to the caller.
    while ((peek_word() & endstat || wordid == w_comment) && wordid != kw_format && wordid != w_end)
        if (!clause()) nextstat();
    // Must wait for the clauses, as a name in a condition or a group decides whether "object.*"
    // can be spelt out.
    settle_prefixes();
    // Asks for all errors, since the results of load_stars and of the failed steps above were
    // dropped.
    return !has_faults();
}

}  // namespace zorenq
