// GROUP BY and ORDER BY, and which column a name or a number means there.
#include <algorithm>

#include "compiler/definitions/fields.h"
#include "compiler/definitions/objects.h"
#include "compiler/expressions/expressions.h"
#include "compiler/select/select_parts.h"

// Parses GROUP BY and ORDER BY into chains of entries on the current SELECT and settles which
// select item each entry means. A name is resolved while it is read, by resolve_select_field. A
// column number is kept in draft.numbers with its entry, because its meaning depends on the
// finished result columns, and resolve_column_numbers fills the entry in later. Both ways end in
// take_item, which refuses aggregates and marks sort keys. compare_order_lists reads the items of
// all entries, so the numbers must be resolved before it runs.
constexpr int most_entries = 8;

// --- names ---

// An item that the statement has already, under this prefix (0 none) or one that can only mean the same.
// A selected one comes before others.
static code_link known_item(code_link prefix, code_link field) {
    const bool one_object = get_code(current_select, select_rec::object_count) == 1;
    code_link found = 0;
    for (code_link item : items_of(current_select)) {
        if (field_of(item) != field || is_host(item) || item_has(item, sel_item_rec::ring_duplicate))
            continue;
        // A computed item has no object behind it, so only a name without prefix can mean it. It
        // is returned at once, ahead of stored items that also fit.
        if (item_has(item, sel_item_rec::computed)) {
            if (prefix == 0) return item;
            continue;
        }
        const code_link its_prefix = item_has(item, sel_item_rec::with_prefix) ? entry_of(item) : 0;
        // Prefixes may differ when FROM has one object: A and ORD.A are then the same column,
        // unless the written prefix keeps its fields apart under rules with host fields.
        const bool same =
            its_prefix == prefix ||
            (one_object && (prefix == 0 || !keeps_fields_apart(prefix) || !select_rules->host_fields));
        // The first match stays until a selected one replaces it, so an unselected item is
        // returned only when no selected one fits.
        if (same && (found == 0 || item_has(item, sel_item_rec::selected))) found = item;
    }
    return found;
}

// The entry that selects the field with its whole record; 0 when there is none.
static code_link whole_holder(code_link field) {
    const bool one_object = get_code(current_select, select_rec::object_count) == 1;
    code_link found = 0;
    for (code_link entry : entries_of(current_select)) {
        if (!entry_has(entry, sel_from_rec::whole_record) || !select_rules->holds(object_of(entry), field))
            continue;
        // With host fields the first holder serves, but among several objects one that keeps its
        // fields apart is passed over, since a bare name doesn't mean its field. Without host
        // fields a second holder makes the name ambiguous.
        if (select_rules->host_fields) {
            if (one_object || !keeps_fields_apart(entry)) return entry;
        } else if (found != 0) {
            err_msg("Ambiguous column", name_of_field(field));
            break;
        } else {
            found = entry;
        }
    }
    return found;
}

// The item for a field of that object. It has no prefix where the statement names the field without one, or
// will when the object's whole record is listed: sorting changes nothing about the joins.
static code_link item_in_object(code_link entry, code_link field) {
    if (const code_link known = find_stored_item(entry, field)) return known;
    if (keeps_fields_apart(entry)) return item_for_field(entry, field);
    const bool plain = find_stored_item(0, field) != 0 || entry_has(entry, sel_from_rec::whole_record);
    return item_for_field(plain ? 0 : entry, field);
}

// An entry counts only if it is flagged as named; one that merely has the same object is reported
// as missing from FROM.
static code_link named_entry(std::string_view name) {
    const code_link object = select_rules->find_object(short_name(name));
    if (object == 0) return 0;
    for (code_link entry : entries_of(current_select))
        if (object_of(entry) == object && entry_has(entry, sel_from_rec::named)) return entry;
    err_msg("Object not in FROM list", name);
    return 0;
}

static code_link not_selected(std::string_view name) {
    outerr_ex(ce_field_not_selected, name);
    return 0;
}

// --- lists ---

static void take_item(code_link entry, code_link item, bool orders, bool descending) {
    // The entry of a column number was appended with item 0 and gets its real item here, even if
    // the aggregate is then refused.
    put_code(entry, list_rec::item, item);
    if (item_has(item, sel_item_rec::uses_aggregate))
        err_msg(orders ? "Cannot ORDER BY an aggregate field" : "Cannot GROUP BY an aggregate field",
                column_name(item));
    if (!orders || item_has(item, sel_item_rec::order_key)) return;  // its first direction decides
    // In ORDER BY A, A DESC the second entry doesn't get here, so A stays ascending. The flags
    // belong to the item, not to the entry.
    add_bits(item, sel_item_rec::flags,
             sel_item_rec::order_key | (descending ? sel_item_rec::descending : 0));
}

static bool read_direction() {
    return !skip_word(kw_asc) && !skip_word(kw_ascending) && skip_word(kw_desc);
}

// One entry, from the current word on; false after an error.
static bool list_entry(select_draft& draft, be24_at list, bool orders) {
    // Line and number are saved now because looking for a direction moves on to further words.
    const int line = lineno;
    const double number = word_num;
    code_link item = 0;
    if (wordid == w_name) {
        // Equal rows couldn't be told apart by what isn't among their columns.
        const bool only_selected =
            !orders || draft.union_head != 0 || select_has(current_select, select_rec::distinct);
        // GROUP BY, a UNION and DISTINCT accept only selected columns; ORDER BY of a plain SELECT
        // may add one that isn't in the result.
        item = resolve_select_field(word, !only_selected);
        if (item == 0) return false;
    } else if (wordid != w_number) {
        outerr(ce_field_name_expected);
        put_back();
        return false;
    }
    // For GROUP BY the direction isn't even looked for, so ASC or DESC behind a name isn't taken
    // as part of the entry.
    const bool descending = orders && read_direction();
    const code_link entry = append_item(code_at(current_select, list), item);
    const reports_at at_the_entry(line);
    if (item != 0)
        take_item(entry, item, orders, descending);
    else
        draft.numbers.push_back({entry, number, orders, descending, line});
    return true;
}

static bool ends_list() {
    return is_clause_word() || ends_statement() || wordid == kw_right_paren;
}

static void parse_list(select_draft& draft, be24_at list, bool orders) {
    once(current_select, list);
    // The chain starts empty, so the entries read now don't end up behind those of an earlier
    // list.
    put_code(current_select, list, 0);
    skip_word(kw_by);
    getword();
    for (int count = 1;; count++) {
        // Tested for equality, so the ninth entry is reported and the tenth isn't reported again,
        // while parsing goes on to the end of the list.
        if (count == most_entries + 1)
            err_msg(orders ? "Too many fields in ORDER BY list" : "Too many fields in GROUP BY list", word);
        if (!list_entry(draft, list, orders)) {
            nextclause();
            return;
        }
        getword();
        if (ends_list()) return put_back();
    }
}

static std::vector<code_link> listed_items(be24_at list) {
    std::vector<code_link> items;
    for (code_link entry : code_list(get_code(current_select, list), list_rec::next))
        items.push_back(get_code(entry, list_rec::item));
    return items;
}

// Looks for a selected item first, then for an object whose whole record is selected, and only
// then, if allowed, for an item that isn't in the result. Returns 0 when nothing fits.
code_link resolve_select_field(std::string_view first_word, bool allow_unselected) {
    const std::string full_name = get_qualified_name(first_word);
    const reports_behind at_the_name;
    // A view into full_name, which therefore has to live until the function returns.
    std::string_view name = full_name;
    if (name.starts_with(':')) {
        err_msg("Host fields not allowed here", name);
        return 0;
    }
    code_link prefix = 0;
    if (const std::size_t point = name.find('.'); point != name.npos) {
        prefix = named_entry(name.substr(0, point));
        if (prefix == 0) return 0;
        name.remove_prefix(point + 1);
    }
    // The objects' columns come before the general lookup, so that a routine's field of the same
    // name doesn't hide the column.
    code_link field = column_behind(prefix, name);
    if (field == 0) field = select_rules->find_field(name, nullptr);
    if (field == 0) return 0;
    if (prefix != 0 && !select_rules->holds(object_of(prefix), field)) return not_selected(name);

    const code_link known = known_item(prefix, field);
    if (known != 0 && item_has(known, sel_item_rec::selected)) {
        if (item_has(known, sel_item_rec::uses_aggregate) && !aggregate_ok)
            outerr_ex(ce_aggregates_invalid, name);
        return known;
    }
    const code_link holder = prefix != 0 ? prefix : whole_holder(field);
    if (holder != 0 && entry_has(holder, sel_from_rec::whole_record)) return item_in_object(holder, field);
    if (!allow_unselected) return not_selected(name);
    if (known != 0) return known;
    return prefix != 0 ? item_in_object(prefix, field) : item_for_field(0, field);
}

void parse_group_by(select_draft& draft) {
    parse_list(draft, select_rec::group_by, false);
}

// Behind a later branch of a UNION it orders the whole.
void parse_order_by(select_draft& draft) {
    const scoped_value ordered(current_select, draft.union_head != 0 ? draft.union_head : current_select);
    parse_list(draft, select_rec::order_by, true);
}

void resolve_column_numbers(const select_draft& draft) {
    for (const select_draft::column_number& written : draft.numbers) {
        const reports_at at_the_number(written.line);
        // Numbers in an ORDER BY behind a UNION count the columns of its head, those in GROUP BY
        // the columns of their own SELECT.
        const std::vector<code_link> items =
            result_columns(written.orders && draft.union_head != 0 ? draft.union_head : current_select);
        // The range is checked on the double, since converting one that doesn't fit an integer is
        // undefined. With four columns 3 takes items[2]; 2.5 is within the range but becomes 2,
        // differs from what was written and is refused.
        const bool within = written.number >= 1 && written.number <= static_cast<double>(items.size());
        const std::size_t number = within ? static_cast<std::size_t>(written.number) : 0;
        if (within && static_cast<double>(number) == written.number)
            take_item(written.entry, items[number - 1], written.orders, written.descending);
        else
            err_msg("Invalid field number");
    }
}

// The rows of a group must follow each other, so all that they are grouped by is sorted on.
void compare_order_lists() {
    const std::vector<code_link> grouped = listed_items(select_rec::group_by);
    std::vector<code_link> ordered = listed_items(select_rec::order_by);
    if (grouped.empty()) return;
    if (ordered.empty()) {
        // Both clauses now share one chain, so a change to its entries shows in both.
        put_code(current_select, select_rec::order_by, get_code(current_select, select_rec::group_by));
        return;
    }
    // No warning when ORDER BY is a leading part of GROUP BY: A against A, B passes, while B
    // against A, B or A, B, C against A, B is reported.
    if (std::ranges::mismatch(ordered, grouped).in1 != ordered.end())
        warn_msg("GROUP BY and ORDER BY lists are different");
    for (code_link item : grouped) {
        if (std::ranges::find(ordered, item) != ordered.end()) continue;
        // Remembered here too, so that a column listed twice in GROUP BY is appended once. GROUP
        // BY A, B with ORDER BY B sorts on B, then A.
        ordered.push_back(item);
        add_bits(item, sel_item_rec::flags, sel_item_rec::order_key);
        append_item(code_at(current_select, select_rec::order_by), item);
    }
}
