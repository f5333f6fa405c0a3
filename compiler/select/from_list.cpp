// The FROM list: objects with their aliases or indexes, the groups of outer joins, and ON conditions.
#include "compiler/expressions/expressions.h"
#include "compiler/select/select_parts.h"

namespace {

// A group of objects that are found, or not found, together.
struct join_group {
    // Number 0 belongs to no group, so as a parent it marks the outermost one. In FROM a, OUTER
    // (b, OUTER c) a is in group 1, b in group 2 with parent 1, and c in group 3 with parent 2.
    int number, parent;
};
constexpr join_group inner_group{1, 0};

struct from_reader {
    select_draft& draft;
    int join_level = inner_group.number;  // the highest group so far
};

}  // namespace

// Returns false so that a parser can report and give up in one statement; in join_column and
// read_object that false becomes the link 0.
static bool fail(int error) {
    statement_fault(error);
    return false;
}

// Takes the next word even if it is a different one, so a caller can't try another reading after a
// failure.
static bool expect(word_id id) {
    return getword() == id || fail(ce_syntax);
}

// --- ON ---

static code_link join_column() {
    if (getword() != w_name) return fail(ce_syntax);
    const code_link item = add_column(get_qualified_name(word));
    // A column that isn't found doesn't go through fail, so this path calls nextstat itself.
    if (item == 0) nextstat();
    return item;
}

static column_type type_of_column(code_link item) {
    const code_link field = get_code(item, sel_item_rec::field);
    return field == 0 ? column_type::none : column_type{get_code(field, field_rec::f_type)};
}

// Only notes the comparisons in the draft: a column without a prefix has no object until the whole
// FROM list is read, so the joins are made later, by apply_join_conditions.
static bool parse_join_on(select_draft& draft) {
    do {
        if (skip_word(kw_left_paren)) {
            if (!parse_join_on(draft)) return false;
            if (getword() != kw_right_paren) return fail(ce_operator_invalid);
            // In a do loop this goes on to the test for AND, so (a.x = b.x) AND a.y = b.y is read
            // to its end.
            continue;
        }
        const code_link left = join_column();
        if (left == 0 || !expect(kw_equal)) return false;
        // Kept for apply_join_conditions, which reports when lineno has moved on.
        const int line = lineno;
        const code_link right = join_column();
        if (right == 0) return false;
        check_moments(type_of_column(left), type_of_column(right), word);
        draft.joins.push_back({left, right, line});
    } while (skip_word(kw_and));
    return true;
}

// `entry` is 0 behind a nested list.
static bool on_clauses(select_draft& draft, code_link entry) {
    // A loop, since ON INDEX and an ON with conditions may both follow one object.
    while (skip_word(kw_on)) {
        if (entry != 0 && select_rules->read_index && next_is(kw_index)) {
            put_code(entry, sel_from_rec::forced_index, select_rules->read_index(object_of(entry)));
            add_bits(current_select, select_rec::flags, select_rec::forced_index);
        } else if (!parse_join_on(draft)) {
            return false;
        }
    }
    return true;
}

// --- objects ---

// The entry for the object that the current word names, or for its alias; 0 after an error.
static code_link read_object() {
    // A copy, since the look-ahead for an alias changes word.
    const std::string name = word;
    if (!select_rules->define_alias) return add_object(name);
    // In FROM a, b the comma has to be seen as a word: it shows that b is the next object and not
    // an alias of a.
    const scoped_value commas_are_words(gw_return_comma, true);
    if (skip_word(kw_comma)) return add_object(name);
    const bool announced = skip_word(kw_as);
    // A string can be an alias only behind AS. Without AS, a word that isn't a name belongs to
    // what follows and is put back.
    if (getword() != w_name && !(announced && wordid == w_string)) {
        if (announced) return fail(ce_object_name_expected);
        put_back();
        return add_object(name);
    }
    const code_link object = select_rules->define_alias(std::string(word), name);
    if (object == 0) return 0;
    const code_link entry = entry_for_object(object);
    add_bits(entry, sel_from_rec::flags, sel_from_rec::aliased);
    return entry;
}

// Sets the named flag, whose absence check_from_objects reports. A second naming is an error and
// leaves the position and group of the first as they are.
static void place_entry(select_draft& draft, code_link entry, join_group group, bool outer) {
    if (entry_has(entry, sel_from_rec::named)) {
        const reports_behind at_the_name;
        outerr_ex(ce_clause_duplicate, entry_name(entry));
        return;
    }
    put_code(entry, sel_from_rec::position, take_number(select_rec::object_count, current_select));
    put_code(entry, sel_from_rec::group, group.number);
    put_code(entry, sel_from_rec::parent_group, group.parent);
    add_bits(entry, sel_from_rec::flags, sel_from_rec::named | (outer ? sel_from_rec::outer : 0));
    // A prefix in the select list may have made the entry ahead of its turn.
    std::uint8_t* const first = code_at(current_select, select_rec::from);
    // An entry made just now moves as well, which does no harm; named entries thus stand in the
    // order of their positions.
    remove_record(first, sel_from_rec::next, entry);
    append_record(first, sel_from_rec::next, entry);
    if (select_has(current_select, select_rec::all_fields)) {
        add_bits(entry, sel_from_rec::flags, sel_from_rec::whole_record);
        draft.whole_objects.push_back(entry);
    }
}

// The words before an object that say how it is joined.
static bool read_join_kind(bool& outer) {
    getword();
    outer = wordid == kw_outer || wordid == kw_optional || wordid == kw_left;
    switch (wordid) {
        case kw_left: return expect(kw_outer) && expect(kw_join);
        case kw_inner: return expect(kw_join);
        case kw_right: return fail(ce_join_not_supported);
        case kw_outer:
        case kw_optional: return true;
        // The word begins the object itself, so parse_from_list has to read it again.
        default: put_back(); return true;
    }
}

static bool ends_list() {
    peek_word();
    // These words begin another join and are tested ahead of is_clause_word. RIGHT goes on, too,
    // so that read_join_kind can report it as not supported.
    if (wordid == kw_optional || wordid == kw_left || wordid == kw_right) return false;
    return is_clause_word() || ends_statement() || wordid == kw_right_paren || wordid == kw_right_brace;
}

static bool parse_from_list(from_reader& reader, join_group own_group) {
    do {
        bool outer;
        if (!read_join_kind(outer)) return false;
        // An outer join opens a new group under that of the list; other objects share the list's
        // own. The counter is in the reader, which nested lists share, so no number is given
        // twice. FROM a OUTER b OUTER (c, d) puts a in group 1, b in 2, c and d in 3; groups 2 and
        // 3 both have parent 1.
        const join_group group = outer ? join_group{++reader.join_level, own_group.number} : own_group;
        code_link entry = 0;
        if (getword() == kw_left_paren) {
            if (!parse_from_list(reader, group) || !expect(kw_right_paren)) return false;
        } else if (wordid == kw_left_brace) {
            // The ODBC form { oj ... }, whose content is read like a list in parentheses.
            if (!expect(kw_oj) || !parse_from_list(reader, group) || !expect(kw_right_brace)) return false;
        } else {
            if (wordid != w_name) return fail(ce_object_name_expected);
            entry = read_object();
            if (entry == 0) return false;
            place_entry(reader.draft, entry, group, outer);
        }
        if (!on_clauses(reader.draft, entry)) return false;
    } while (!ends_list());
    return true;
}

// Whether several objects hold the column.
static bool is_shared(code_link item) {
    return item_has(get_code(item, sel_item_rec::ring), sel_item_rec::ring_duplicate);
}

static bool check_join_condition(code_link left, code_link right) {
    const code_link left_field = field_of(left), right_field = field_of(right);
    // A column that isn't stored is refused before entries are compared. Two columns of one entry
    // pass if either is shared, because its ring also reaches the other objects that hold it.
    if (!is_stored(left) || !is_stored(right))
        refuse_joined_value(is_stored(left) ? right : left);
    else if (entry_of(left) == entry_of(right) && !is_shared(left) && !is_shared(right))
        err_msg("JOIN objects are the same", column_name(right));
    else if (holds_number(left_field) != holds_number(right_field) ||
             get_code(left_field, field_rec::f_occurs) != get_code(right_field, field_rec::f_occurs))
        outerr_ex(ce_field_incompatible, column_name(right));
    else
        return true;
    return false;
}

bool parse_from(select_draft& draft) {
    if (getword() != kw_from) {
        err_msg("FROM expected", word);
        nextstat();
        return false;
    }
    from_reader reader{draft};
    return parse_from_list(reader, inner_group);
}

// Needs check_from_objects to have run: before that, columns without a prefix have entry 0 and
// would seem to be of the same object. One bad condition leaves all of them unjoined.
void apply_join_conditions(const select_draft& draft) {
    for (const auto& [left, right, line] : draft.joins) {
        const reports_at at_the_condition(line);
        if (!check_join_condition(left, right)) return;
    }
    // A loop of its own, because is_shared looks at the next member of a ring and join_rings
    // changes it: joining between the checks could alter the answer of a later one.
    for (const auto& [left, right, line] : draft.joins)
        if (join_rings(left, right)) trace_select(column_name(left) + " JOIN TO " + column_name(right));
}
