// The canonical form of an enquiry. Reading it and writing it again gives the same bytes.
#include "enquiry/builder/model/writer.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <set>
#include <span>
#include <utility>

#include "display/display.h"
#include "enquiry/builder/builder_texts.h"
#include "enquiry/builder/model/model.h"
#include "enquiry/builder/model/reader.h"
#include "language/keywords.h"
#include "lib/new_file.h"
#include "lib/text.h"

namespace zorenq {

// Builds the text of an enquiry from the model in enq. First the prefixes are settled, then come
// the comments, the statement according to its kind and, for a select with objects, the format
// section. The clause writers return finished lines, or an empty string when there is nothing to
// say, so their results can simply be joined. Writing also touches the model: settle_prefixes sets
// qualifiers, and insert_item gives names to values that need one. Storing the text is a separate
// step, which replaces the held file.
static std::string line(std::string_view text) {
    return std::string(strip_trail(text)) + '\n';
}

// `lead` stands before the first line that isn't empty, `indent` before the others.
static std::string lines_behind(std::string lead, const text_lines& lines, std::string_view indent = {}) {
    std::string text;
    // With the lead "x = ", no indent and the lines "a +", "" and "b", the result is "x = a +" and
    // "b": an empty line is dropped and doesn't use up the lead. If there are only empty lines,
    // the lead isn't written either, so a clause without content disappears as a whole.
    for (const std::string& next : lines)
        if (!trimmed(next).empty())
            text += line(std::exchange(lead, indent) + (next[0] == '#' ? " " : "") + next);
    return text;
}

static std::string prefixed(const std::string& prefix, const std::string& name) {
    return prefix.empty() ? name : prefix + '.' + name;
}

// An input counts as a value even when its expression is empty. Expression lines that hold nothing
// but blanks don't count.
static bool has_value(const enq_field& field) {
    return field.is_input() || std::ranges::any_of(field.expression, [](const std::string& text) {
               return !trimmed(text).empty();
           });
}

// Whether clauses may name the field.
static bool is_listed(const enq_field& field) {
    // After "select *" the calculated fields aren't written in the select list, so a clause that
    // named one would refer to nothing.
    return field.selected && !field.is_unnamed() &&
           !(enq.all_fields && enq.kind == statement_kind::select && has_value(field));
}

// --- values ---

// Each behind `separator`.
static std::string input_options(const enq_field& field, const std::string& separator) {
    // The separator decides the layout: line feed and tabs for a named value, a blank in an
    // update. It also ends the text, so that the prompt can follow directly.
    std::string text = separator + type_word(field.type);
    if (field.input_case != letter_case::as_typed)
        text += separator + (field.input_case == letter_case::upper ? "uppercase" : "lowercase");
    if (field.justify > 0) text += separator + "justify " + std::to_string(field.justify);
    if (!field.help.empty()) text += separator + "help is " + quoted(field.help);
    return text + separator;
}

// An expression of empty lines gives an empty string, not a name with nothing behind the equals
// sign.
static std::string named_value(const std::string& name, const enq_field& field) {
    if (!field.is_input()) return lines_behind('\t' + name + " = ", field.expression);
    return line('\t' + name + " = input" + input_options(field, "\n\t\t") + "prompt is " +
                quoted(field.prompt));
}

// Without a name, "- a" would continue the item before it, and "a = b" would be a calculation called a.
static bool can_stand_alone(const text_lines& expression) {
    std::string text;
    for (const std::string& piece : expression) text.append(trimmed(piece)).append(" ");
    text = trimmed(text);
    map2lower(text);
    // In "sum(b) + 1" the first word ends at the bracket and is "sum". Without a blank or bracket
    // the whole text is the first word.
    const std::size_t first_end = std::min(text.find_first_of(" \t(["), text.size());
    const word_id first = getverb(text.substr(0, first_end));
    // A known word decides the matter at once, by its class. With 0 the look of the text has to
    // decide.
    if (first != 0) return first & (enquiry_classes.special | spl_classes.special);
    // In "10 + b" the first word ends at position 2, and the first character that can't belong to
    // a number is the blank at 2, so this is a literal. In "b2 + 1" the letter at 0 comes before
    // the end at 2, so it isn't.
    const bool is_literal =
        text.find_first_of("\"'") < first_end || text.find_first_not_of("0123456789+-./:") >= first_end;
    return is_literal || !trimmed(std::string_view(text).substr(first_end)).starts_with("= ");
}

// The fields that an update or an insert gives values to, in the order of the file.
static std::vector<enq_field*> assigned_fields() {
    std::vector<enq_field*> assigned;
    // An insert takes the fields that are marked as targets, an update those that aren't. The
    // result points into enq.fields, so those entries must stay where they are while it is in use.
    for (enq_field& field : enq.fields)
        if (field.selected && has_value(field) && field.target == (enq.kind == statement_kind::insert))
            assigned.push_back(&field);
    // Place 0 sorts behind the others: places 0, 2, 1 become 1, 2, 0. Fields with equal places
    // keep the order of the model.
    std::ranges::stable_sort(
        assigned, {}, [](const enq_field* field) { return std::pair(field->place == 0, field->place); });
    return assigned;
}

// --- the select list ---

static bool is_whole_star(field_list::const_iterator node) {
    // A star can be written again as long as its run of entries is complete. Once one of them is
    // deselected or has a value of its own, the fields have to be named one by one.
    const enq_field& first = *node;
    for (int count = 0; count < first.star_nodes; ++count, ++node)
        if (node == enq.fields.end() || node->star != first.star || !node->selected || has_value(*node))
            return false;
    // An entry with an empty star ends up here as well and gets false.
    return first.star.ends_with(".*");
}

static std::string select_item(const enq_field& field) {
    if (!has_value(field)) return line('\t' + prefixed(field.prefix(), field.name));
    if (!field.is_unnamed()) return named_value(field.name, field);
    if (can_stand_alone(field.expression)) return lines_behind("\t", field.expression);
    // The line end is taken off first, so that the bracket closes on the last line of the
    // expression: "a = b" becomes "(a = b )".
    return line(std::string(strip_trail(lines_behind("\t(", field.expression))) + " )");
}

static std::string select_list() {
    if (enq.all_fields) return "\t*\n";
    std::string text;
    std::set<std::string> joined;  // one item serves all the objects that such a name joins
    for (auto node = enq.fields.cbegin(); node != enq.fields.cend();) {
        const bool is_star = is_whole_star(node);
        // The occurrences of an array are entries of their own but make one item, which is written
        // at occurrence 1.
        if (is_star)
            text += line('\t' + node->star);
        else if (node->selected && node->occurrence == 1 && (!node->bare || joined.insert(node->name).second))
            text += select_item(*node);
        // Stepping over the whole star keeps its fields from being written again behind it.
        // is_whole_star has found that many entries before the end, so the step can't go too far.
        std::advance(node, is_star ? node->star_nodes : 1);
    }
    return text;
}

// --- insert ---

namespace {

// The two sides of an insert. They have to stay in step, as values go to targets by position:
// whoever adds an item must add the targets that it serves, which are several for an array or a
// star.
struct insert_lists {
    std::string targets, items;
    std::set<std::string> values;  // a field can be selected only once under its own name
};

}  // namespace

// An array or a star that the file gave as one item is written so again while its targets are untouched. How
// many targets it has served.
static std::size_t item_as_read(std::span<enq_field* const> targets, insert_lists& lists) {
    // Places count from 1, so place 3 is the entry at index 2 of selfields. A target with place 0
    // or a place behind the end has no item to be compared with.
    const int place = targets[0]->place;
    if (place < 1 || place > std::ssize(enq.selfields)) return 0;
    auto item = std::next(enq.selfields.begin(), place - 1);
    const enq_field& first = *item;
    // How many targets the item needs: the length of the array, or the number of fields behind the
    // star. A single plain field is left to insert_item, and so is an item that needs more targets
    // than are left.
    const std::size_t count = first.star.empty() ? first.occurrences : first.star_nodes;
    if ((first.star.empty() && count == 1) || count > targets.size()) return 0;
    // Names are gathered here first and go to the lists once the checks have passed. A return of 0
    // must leave the lists as they were, because insert_item then writes the same target.
    std::string names;
    for (std::size_t i = 0; i < count; ++i, ++item) {
        const enq_field& target = *targets[i];
        if (item == enq.selfields.end() || item->star != first.star || target.is_input() ||
            target.expression != text_lines{full_name(*item)} || !target.calculation_name.empty())
            return 0;
        // An array can go over as a whole only to an array of the same length, occurrence by
        // occurrence. Its target is then named once, without a subscript.
        const bool is_array = item->occurrences > 1;
        if (is_array && (target.occurrence != item->occurrence || target.occurrences != item->occurrences))
            return 0;
        if (item->occurrence == 1) names += line('\t' + (is_array ? target.name : subscripted_name(target)));
    }
    // A run that begins in the middle of an array isn't the item as a whole.
    if (first.occurrence != 1) return 0;
    lists.targets += names;
    lists.items += line('\t' + (first.star.empty() ? prefixed(first.qualifier(), first.name) : first.star));
    return count;
}

static void insert_item(enq_field& target, insert_lists& lists) {
    lists.targets += line('\t' + subscripted_name(target));
    if (target.calculation_name.empty()) {
        const std::string value = lines_behind("\t", target.expression);
        // A plain field has no blank, bracket or quote in it, and something besides the characters
        // of a number: "t.a" is one, "12.5" isn't.
        const bool is_field = trimmed(value).find_first_of(" \n[\"'") == value.npos &&
                              value.find_first_not_of("\t\n 0123456789+-./:") != value.npos;
        // If two targets both get the field a, the first item is written as "a", while the second
        // fails to go into the set and is written with a name before it. Other expressions aren't
        // recorded.
        const bool is_repeated = is_field && !lists.values.insert(value).second;
        if (!target.is_input() && !is_repeated && can_stand_alone(target.expression)) {
            lists.items += value;
            return;
        }
        // The name is kept in the model, so a later writing uses it again instead of making
        // another.
        target.calculation_name = dummyname();
    }
    lists.items += named_value(target.calculation_name, target);
}

static insert_lists lists_of_insert() {
    insert_lists lists;
    const std::vector<enq_field*> targets = assigned_fields();
    for (std::size_t next = 0; next < targets.size();) {
        // Arrays and stars are tried first, as they may serve several targets at once. With 0 the
        // target gets an item of its own, and the step below is at least 1, so the loop moves on.
        const std::size_t served = item_as_read(std::span(targets).subspan(next), lists);
        if (served == 0) insert_item(*targets[next], lists);
        next += std::max<std::size_t>(served, 1);
    }
    return lists;
}

// --- the clauses of the statement ---

static std::string from_list() {
    std::vector<enq_object> from = enq.objects;
    if (enq.kind == statement_kind::insert && from.size() > 1) {
        // The target is the first object of the model, but the file may have it elsewhere in the
        // list or not at all. With objects t, a, b and from_place 1 the rotation gives a, t, b.
        // The place is held within the list, which may have become shorter.
        const auto place = std::min<std::ptrdiff_t>(from[0].from_place, std::ssize(from) - 1);
        if (from[0].only_target)
            from.erase(from.begin());
        else
            std::rotate(from.begin(), from.begin() + 1, from.begin() + 1 + place);
    }
    std::string text = "from\n";
    for (const enq_object& entry : from)
        text += line((entry.optional ? "\touter " : "\t") + entry.name +
                     (entry.object.empty() ? "" : " = " + entry.object));
    return text;
}

// The first line may already begin with the keyword. It is cut off there, so that "where a = 1"
// doesn't come out with two of them. The lines are a copy for that reason, and the model keeps its
// own.
static std::string condition(const std::string& keyword, text_lines lines) {
    if (!lines.empty() && lines[0].starts_with(keyword + ' ')) lines[0].erase(0, keyword.size() + 1);
    return lines_behind(keyword + "\n\t", lines, "\t");
}

// The prefix that was given with the reference goes before that of the field. A reference to a
// whole array has no subscript.
static std::string name_in_statement(const enq_field_ref& ref) {
    const enq_field& field = *ref.field;
    const std::string prefix = ref.prefix.empty() ? field.prefix() : ref.prefix;
    return prefixed(prefix, ref.whole ? field.name : subscripted_name(field));
}

// Fields that are no longer listed are passed over. When none is left, the lead goes too, so there
// is no "order by" without a name behind it.
template <class Name>
static std::string fields_line(const std::string& lead, const field_refs& refs, Name name_of) {
    std::string names;
    for (const enq_field_ref& ref : refs)
        if (is_listed(*ref.field)) names += ' ' + name_of(ref);
    return names.empty() ? names : line(lead + names);
}

bool sorts_groups_in_list() {
    return enq.list_sorts && !enq.group_by.empty();
}

// Both order_line and sort_clause ask this, with opposite answers. That way the sort keys stand
// either in the statement or in the list section, not in both.
static bool is_sorted_in_list() {
    return enq.format == output_format::list &&
           (sorts_groups_in_list() || std::ranges::any_of(enq.ordlist, needs_list_to_sort));
}

static std::string order_line() {
    if (enq.kind != statement_kind::select || is_sorted_in_list()) return {};
    return fields_line("order by", enq.ordlist, [](const enq_field_ref& ref) {
        return name_in_statement(ref) + (ref.field->descending ? " descending" : "");
    });
}

static std::string select_part(const std::string& items) {
    const std::string text = (enq.distinct ? "select\ndistinct\n" : "select\n") + items + from_list() +
                             condition("where", enq.where);
    const std::string groups =
        fields_line("group by", enq.group_by, name_in_statement) + condition("having", enq.having);
    // With a union, the groups and their condition belong to the first select and must come before
    // the union part, while the order applies to the joined rows and comes last. Without one, the
    // order goes before the groups.
    return enq.union_part.empty() ? text + order_line() + groups
                                  : text + groups + enq.union_part + order_line();
}

static std::string insert_statement() {
    const insert_lists lists = lists_of_insert();
    return line("insert into " + enq.objects[0].name) +
           (lists.targets.empty() ? "" : "(\n" + lists.targets + ")\n") + select_part(lists.items);
}

static std::string update_statement() {
    std::string text = line("update " + enq.objects[0].name) + "set\n";
    for (const enq_field* field : assigned_fields()) {
        // Here an input fits on one line, with blanks between its options and the bare prompt at
        // the end, unlike the lines that named_value gives it.
        if (field->is_input())
            text += line('\t' + full_name(*field) + " = input" + input_options(*field, " ") +
                         quoted(field->prompt));
        else
            text += named_value(full_name(*field), *field);
    }
    return text + condition("where", enq.where);
}

// --- the list section ---

static std::string list_fields_line(const std::string& lead, const field_refs& refs) {
    // The list section names fields without the prefix that name_in_statement puts before them.
    return fields_line(lead, refs, [](const enq_field_ref& ref) { return subscripted_name(*ref.field); });
}

// `clause` gets each field with its name, and gives its lines or nothing.
template <class Clause>
static std::string for_each_field(Clause clause) {
    std::string text;
    for (const enq_field& field : enq.fields)
        if (is_listed(field)) text += clause(field, subscripted_name(field));
    return text;
}

static std::string marked_fields(const std::string& lead, bool enq_field::*mark) {
    return for_each_field([&](const enq_field& field, const std::string& name) {
        return field.*mark ? line(lead + name) : "";
    });
}

static std::string unique_clauses() {
    // Fields with the same number share a clause, and the map puts the clauses in the order of the
    // numbers. If a, b and c have 2, 1 and 2, this gives "unique b" and then "unique a c". Number
    // 0 stands for no clause.
    std::map<int, field_refs> statements;
    for (enq_field& field : enq.fields)
        if (field.unique != 0 && is_listed(field)) statements[field.unique].push_back({&field});
    std::string text;
    for (const auto& [number, fields] : statements) text += list_fields_line("unique", fields);
    return text;
}

static std::string page_clauses() {
    std::string text;
    if (!enq.labwidth.empty())
        text += line("label width is " + enq.labwidth +
                     (enq.labrepeat.empty() ? "" : " repeating " + enq.labrepeat));
    if (!enq.repwidth.empty()) text += line("report width is " + enq.repwidth);
    if (enq.no_headings) text += "no headings\n";
    // The text of a title line is written as it stands, whereas field titles get their quotes when
    // they are written.
    for (const title_line& title : enq.tlines)
        text += line((enq.labels ? "label line " : "title line ") + std::to_string(title.number) + " is " +
                     title.text);
    return text;
}

static std::string title_clause(const enq_field& field, const std::string& name) {
    if (std::ranges::all_of(field.titles, &std::string::empty)) return {};
    std::string text = "field title of " + name + " is";
    // An empty title before or between others is written as a blank, so that the later ones keep
    // their position: "A", "" and "B" become "A", " " and "B".
    for (const std::string& title : field.titles) text += ' ' + quoted(title.empty() ? " " : title);
    return line(text);
}

static std::string picture_clause(const enq_field& field, const std::string& name) {
    return field.picture.empty() ? "" : line("display pic of " + name + " is " + field.picture);
}

static std::string type_clause(const enq_field& field, const std::string& name) {
    if (field.display_type == column_type::none) return {};
    return line("display type of " + name + " is " + type_word(field.display_type));
}

static std::string subtotal_clause(const enq_field& field, const std::string& name) {
    // A subtotal whose break fields have all been deselected is left out altogether, together with
    // its "within" lines.
    const std::string breaks = list_fields_line("\twith breaks on", field.breaks);
    if (!field.subtotal || breaks.empty()) return {};
    return line("subtotal on " + name) + breaks + lines_behind("\twithin ", field.within);
}

// The higher, the more often a subtotal breaks: how far into the order of the rows its breaks reach, and then
// how many they are.
static std::pair<std::ptrdiff_t, std::size_t> depth_of(const enq_field& field) {
    const field_refs& order = enq.ordlist.empty() ? enq.group_by : enq.ordlist;
    // If the order is a, b, c, breaks on a and c give the pair 2, 2 and a break on b gives 1, 1. A
    // field that isn't in the order counts as lying behind its end.
    std::ptrdiff_t reach = 0;
    for (const enq_field_ref& key : field.breaks)
        reach = std::max(reach, std::ranges::find(order, key.field, &enq_field_ref::field) - order.begin());
    return {reach, field.breaks.size()};
}

// Their order decides the sums: a break also ends the subtotals that are written behind it. So those that
// were read keep their order, and a new one goes before the first that lies inside it.
static std::string subtotal_clauses() {
    std::vector<const enq_field*> placed, added;
    for (const enq_field& field : enq.fields)
        if (is_listed(field) && field.subtotal) (field.subtotal_place > 0 ? placed : added).push_back(&field);
    std::ranges::sort(placed, {}, &enq_field::subtotal_place);
    // With depths 0, 1 and 2, 1 in place, a new subtotal of depth 1, 1 goes between them. Equal
    // depth isn't inside, and if nothing lies inside the new one, it goes to the end. It then
    // counts as placed for those that follow.
    for (const enq_field* field : added) {
        const auto is_inside = [&](const enq_field* other) { return depth_of(*other) > depth_of(*field); };
        placed.insert(std::ranges::find_if(placed, is_inside), field);
    }
    std::string text;
    for (const enq_field* field : placed) text += subtotal_clause(*field, subscripted_name(*field));
    return text;
}

static std::string sort_clause() {
    if (!is_sorted_in_list()) return {};
    return fields_line("sort by", enq.ordlist, [](const enq_field_ref& ref) {
        return (ref.field->descending ? "descending " : "") + subscripted_name(*ref.field);
    });
}

// has_list_section tests whether this is empty, so a part without content must give an empty
// string and not a lone line end.
static std::string list_section() {
    return page_clauses() + marked_fields("suppress ", &enq_field::suppress) + unique_clauses() +
           list_fields_line("unique record on", enq.unirec) +
           list_fields_line("field order is", enq.fldorder) + for_each_field(title_clause) +
           for_each_field(picture_clause) + for_each_field(type_clause) +
           marked_fields("total on ", &enq_field::total) + subtotal_clauses() +
           list_fields_line("new page on", enq.newpage) + sort_clause();
}

bool has_list_section() {
    return enq.format == output_format::list && !list_section().empty();
}

static std::string format_section() {
    switch (enq.format) {
        case output_format::report:
            // The report's text follows the keyword directly, so what separates the two has to be
            // in enq.report itself. At most a line end is added, and trailing blanks aren't
            // stripped as line would do.
            return "format is rpt" + enq.report + (enq.report.ends_with('\n') ? "" : "\n");
        case output_format::spreadsheet: return "format is lotus\n";
        case output_format::external: return "format is external\n";
        case output_format::excel:
            // Without a sheet name, line takes off the blank behind "excel".
            return line("format is excel " +
                        (enq.excel_sheetname.empty() ? "" : quoted(enq.excel_sheetname)));
        default: return "format is lst\n" + list_section();
    }
}

bool needs_list_to_sort(const enq_field_ref& key) {
    return key.field->selected &&
           ((key.field->occurrences > 1 && !key.whole) || words_in(key.field->expression).has_aggregate);
}

// The runner wants a name with prefixes everywhere or nowhere. A field that was selected without one takes
// the one under which a condition or a value has it.
static void settle_prefixes() {
    const std::set<std::string> used = names_in_statement();
    for (enq_field& field : enq.fields) {
        if (!field.selected || has_value(field) || !field.qualifier().empty() || used.contains(field.name))
            continue;
        const auto is_it = [&](const std::string& name) { return name.ends_with('.' + field.name); };
        if (std::ranges::none_of(used, is_it)) continue;
        const std::vector<const enq_object*> owners = objects_with(field.name);
        // If t alone has the field a and a condition says t.a, the selected a becomes t.a as well.
        // With several owners the name stays as it is, since the choice would be open. The kind of
        // qualifier depends on whether the name is an alias for an object.
        if (owners.size() == 1 && used.contains(prefixed(owners[0]->name, field.name)))
            (owners[0]->object.empty() ? field.object_qualifier : field.alias_qualifier) = owners[0]->name;
    }
}

static std::string statement_text() {
    std::string text;
    for (const std::string& comment : enq.comments)
        text += line((comment.starts_with("//") ? "" : "// ") + comment);
    // This has to come before the switch, as the statements below take the first object without
    // asking whether there is one.
    if (enq.objects.empty()) return text;
    switch (enq.kind) {
        case statement_kind::select: return text + select_part(select_list());
        case statement_kind::insert: return text + insert_statement();
        case statement_kind::update: return text + update_statement();
        case statement_kind::remove:
            return text + line("delete from " + enq.objects[0].name) + condition("where", enq.where);
        default: return text;
    }
}

std::string enquiry_text() {
    // Prefixes must be settled before the text is put together, because the names are written with
    // the qualifiers that are set here.
    if (enq.kind == statement_kind::select) settle_prefixes();
    const bool has_format = enq.kind == statement_kind::select && !enq.objects.empty();
    return statement_text() + (has_format ? format_section() : "");
}

bool store_enquiry(const std::string& text) {
    // The copy in memory changes only after the file has been replaced. If that fails, it still
    // agrees with the old file.
    if (replace_held_file(enquiry_file.held, text)) return enquiry_file.text = text, true;
    dispmsg("%s '%s'", text_of(builder_text::cant_overwrite), enquiry_file.path.c_str());
    return false;
}

}  // namespace zorenq
