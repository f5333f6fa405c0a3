// The clauses of a SELECT behind its list.
#include <algorithm>
#include <span>

#include "compiler/clauses.h"
#include "compiler/expressions/expressions.h"
#include "enquiry/runner/statement/statement_parts.h"
#include "lib/scoped_value.h"
#include "lib/table/table_format.h"

// Only looks ahead, so the word found is left for the caller. The peek must come first, because
// the tests behind it use the wordid that it sets. The bracket ends the lists of a sub-select.
static bool ends_list() {
    return (peek_word() & endstat) || wordid == kw_right_paren || wordid == kw_sort || wordid == kw_into;
}

// --- FROM ---

static int index_by_fields(query_object& object) {
    constexpr std::size_t most_parts = 8;
    std::vector<std::uint32_t> parts;
    // The list ends where the next object begins.
    for (; peek_word() == w_name; getword()) {
        const object_field* const field = field_named(object, split_name(word).name);
        if (!field) break;
        if (parts.size() == most_parts) return outerr(ce_no_such_index);
        parts.push_back(field->field);
    }
    for (const object_key& key : object.layout.keys) {
        // The fields must match in number and order. For an index on A and B, the list A B finds
        // it, but B A or A alone does not. If two indexes have the same fields, the first is
        // taken.
        if (!std::ranges::equal(key.parts, parts, {}, &object_key_part::field)) continue;
        object.given_index = key.number;
        return 0;
    }
    return outerr(ce_no_such_index);
}

static int on_index(query_object& object) {
    if (getword() != kw_index) return outerr(ce_syntax);
    if (!skip_word(w_number)) return index_by_fields(object);
    // With three indexes 1 to 3 are good, 0 and 4 are unknown indexes, and 1.5 or -1 is no valid
    // number at all. The range is tested on the floating value, so a huge number is refused before
    // the cast to int could overflow.
    if (decimals(word_desc) != 0 || word_num < 0) return outerr(ce_numeric_value_invalid);
    if (word_num < 1 || word_num > static_cast<double>(object.layout.keys.size()))
        return outerr(ce_no_such_index);
    object.given_index = static_cast<int>(word_num);
    return 0;
}

// Reads one entry, for example OPTIONAL B = ORDERS ON INDEX 2. B is then the name used in the
// enquiry and ORDERS the one looked up in the dictionary; without the equal sign one name serves
// for both.
static int from_entry() {
    constexpr std::size_t most_objects = 30;
    std::vector<query_object*>& objects = scope->head->objects;
    const bool is_optional = skip_word(kw_optional) || skip_word(kw_outer);
    if (getword() != w_name) return outerr(ce_object_name_expected);
    const std::string name = word;
    std::string dictionary_name = name;
    if (skip_word(kw_equal)) {
        if (getword() != w_name) return outerr(ce_object_name_expected);
        dictionary_name = word;
    }
    // Only the names used in the enquiry must differ, so A = ORDERS and B = ORDERS can stand side
    // by side to join an object with itself.
    if (std::ranges::count(objects, name, &query_object::name) > 0)
        return err_msg("Object multiply defined", name);
    if (objects.size() == most_objects) return err_msg("Too many objects", name);
    query_object* const object = add_object(name, dictionary_name);
    if (!object) return 1;
    objects.push_back(object);
    // Taken after the push, so positions count from 1.
    object->from_pos = static_cast<int>(objects.size());
    object->is_optional = is_optional;
    return skip_word(kw_on) ? on_index(*object) : 0;
}

static int do_from() {
    if (!skip_word(kw_from)) return err_msg("FROM expected", word);
    do {
        if (from_entry()) return 1;
    } while (!ends_list());
    return 0;
}

// --- conditions ---

static int condition_clause(code_link& chain) {
    // A chain of 0 means that the clause hasn't been read yet, which is how a second WHERE or
    // HAVING is noticed.
    if (chain != 0) return outerr(ce_clause_duplicate);
    return condition_chain(chain) || check_sub_selects(chain);
}

// WHERE itself is already read. UPDATE and DELETE come here too, through optional_where.
int do_where() {
    const scoped_value in_where(scope->clause, select_scope::where);
    return condition_clause(scope->head->where);
}

static int do_having() {
    const scoped_value in_having(scope->clause, select_scope::having);
    const scoped_value aggregates(aggregate_ok, true);
    return condition_clause(scope->head->having);
}

// --- GROUP BY and ORDER BY ---

static query_field* field_of_list() {
    if (getword() != w_name) {
        outerr(ce_field_name_expected);
        return nullptr;
    }
    const qualified_name named = split_name(word);
    query_field* field = find_field(*scope->head, named);
    // The fields behind a star are not in the list yet, so an unknown name can't be refused here.
    // It is added and noted as one that the stars are expected to bring.
    if (!field && !scope->stars.empty()) {
        if ((field = add_field(named))) scope->expected_from_stars.push_back(field);
        return field;
    }
    if (field && !field->has_aggregate) return field;
    field ? outerr(ce_aggregates_invalid) : err_msg("Field not in SELECT list", word);
    return nullptr;
}

static int field_list(std::vector<order_entry>& list, bool with_direction) {
    if (!list.empty()) return outerr(ce_clause_duplicate);
    // BY may be left out. ORDER also takes ON in its place, but GROUP does not.
    if (!skip_word(kw_by) && with_direction) skip_word(kw_on);
    do {
        query_field* const field = field_of_list();
        if (!field) return 1;
        const bool descending = with_direction && skip_word(kw_descending);
        // Ascending is the default, so its words are read and dropped.
        if (with_direction && !descending && !skip_word(kw_asc)) skip_word(kw_ascending);
        list.push_back({field, descending});
    } while (!ends_list());
    return 0;
}

static int do_order_by() {
    query_head& head = *scope->head;
    // Rows of a sub-select or of an INSERT are not put in order.
    if (head.parent || head.kind == statement_kind::insert) return outerr(ce_clause_invalid);
    return field_list(head.row_order, true);
}

// Groups must come together, whatever order is wanted in the end.
static void settle_orders(query_head& head) {
    if (head.group.empty()) return;
    // A copy, because row_order may be replaced below while the wanted order is still needed.
    const std::vector<order_entry> wanted = head.row_order;
    const auto differ =
        std::ranges::mismatch(wanted, head.group, {}, &order_entry::field, &order_entry::field);
    // No warning comes when the wanted list is a beginning of the groups: GROUP BY A B with ORDER
    // BY A is quiet, with ORDER BY B it is not.
    if (differ.in1 != wanted.end()) warn_msg("GROUP BY and ORDER BY lists are different");
    const auto leading = std::span(wanted).first(std::min(wanted.size(), head.group.size()));
    // The same fields in another sequence still bring each group together. GROUP BY A B with ORDER
    // BY B A C keeps the wanted order. With ORDER BY C the rows are sorted by A B instead, and C
    // is left for group_order to apply to the finished groups.
    if (std::ranges::is_permutation(leading, head.group, {}, &order_entry::field, &order_entry::field))
        return;
    head.row_order = head.group;
    head.group_order = wanted;
}

static int clause() {
    switch (wordid) {
        case kw_where: return do_where();
        case kw_having: return do_having();
        case kw_group: return field_list(scope->head->group, false);
        case kw_order:
        case kw_sort: return do_order_by();
        case kw_into: return err_msg("Clause not implemented", word);
        default: return outerr(ce_statement_unknown);
    }
}

// After an error: skips to the next word that begins a clause, unless that may be a sub-select's.
static bool skip_clause() {
    // Inside a sub-select, or after one broke off, the next WHERE could belong to either level, so
    // reading on would only bring misleading messages.
    if (scope->outer || scope->has_broken_sub_select) return false;
    nextstat();
    return true;
}

// Lets the remaining clauses be checked after a bad one. The error still stands in errflg, so the
// enquiry is given up in the end.
static bool resumes() {
    return skip_clause() &&
           (wordid == kw_where || wordid == kw_group || wordid == kw_having || wordid == kw_order);
}

// Returns 0 also when errors were reported but reading could go on, so callers must look at errflg
// as well.
int do_select() {
    if (do_fld_select() && !(skip_clause() && wordid == kw_from)) return 1;
    if (do_from() && !resumes()) return 1;
    // Clauses may come in any sequence. The closing bracket is left for the enclosing select and
    // FORMAT for do_format.
    while (ends_list() && wordid != kw_right_paren && wordid != kw_format && wordid != w_end) {
        consume();
        if (clause() && !resumes()) return 1;
    }
    // After an error the lists may be incomplete, and a warning about them would mislead.
    if (errflg == 0) settle_orders(*scope->head);
    return 0;
}
