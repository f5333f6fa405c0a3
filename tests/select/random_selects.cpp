/*
 * Builds random SELECTs as pairs of texts that grow side by side, one in the dialect under test
 * and one for SQLite that must give the same rows. Except for whole records of one table, a
 * statement starts with from_list, which joins sample tables and collects the columns that later
 * steps may select, group, sort or test. The select list, WHERE and groups are drawn from those
 * columns, and finish wraps the SQLite side and fills in the result. Host field numbers and their
 * SET statements gather in the generator on the way, so one generator serves one statement.
 */
#include "tests/select/random_selects.h"

#include <numeric>

#include "lib/text.h"

namespace {

constexpr int work_fields = 12;    // of each kind
constexpr int pattern_length = 3;  // of host fields, whose padding would be part of the pattern

// A piece of a statement in both languages.
struct phrase {
    // Adding phrases adds both sides, so a piece that differs is written once as a pair and the
    // rest stays in step. phrase("", x) adds x for SQLite alone.
    std::string ours, theirs;

    phrase(const char* both = "") : ours(both), theirs(both) {}
    phrase(const std::string& both) : ours(both), theirs(both) {}
    phrase(std::string our_text, std::string their_text)
        : ours(std::move(our_text)), theirs(std::move(their_text)) {}
};
phrase operator+(const phrase& a, const phrase& b) {
    return {a.ours + b.ours, a.theirs + b.theirs};
}

}  // namespace

// Emptiness is judged by our side alone, so a list must not begin with a member that has text for
// SQLite only: the next member would replace it.
static void add_to_list(phrase& list, const phrase& member, const char* between = ", ") {
    list = list.ours.empty() ? member : list + between + member;
}

namespace {

// Something that has a value in each row.
struct operand {
    phrase text;
    bool is_text = false;
    std::string field = {};  // when it is a column as it stands
    // Stays -1 for anything computed, which is how finish knows to sort by the receiving field
    // instead of the expression.
    int table = -1;          // its place in the FROM list
};
using operands = std::vector<operand>;

// The objects of one SELECT.
struct sources {
    phrase from;
    phrase joins;             // conditions for WHERE
    operands shown = {};      // what may be selected, grouped and ordered by
    operands tested = {};     // what WHERE may ask about: no column of an outer object
    std::string shared = {};  // a field that joins the objects by being named
};

struct generator {
    dice& random;
    const sample_tables& tables;
    const bool in_program;
    // This default and the next draw from `random` and read `in_program`, so those members must
    // stay declared above them.
    bool with_prefixes = random.one_in(3);
    bool with_aliases = !in_program && random.one_in(2);
    random_select result = {};
    // One count serves the three kinds of host field: a text that follows host-n1 becomes host-t2.
    // No name is thus set twice in a statement, and after work_fields of them as_value goes back
    // to literals.
    int hosts = 0;

    operands of_kind(operands list, bool is_text) const {
        std::erase_if(list, [&](const operand& one) { return one.is_text != is_text; });
        return list;
    }

    // --- conditions ---

    // Many lie between, or beyond, the values that a column can hold.
    std::string number_literal() {
        static const char* const awkward[] = {"1.25", "1.75",  "2.5",      "-0.5", "-2.25", "0.04",
                                              "5.96", "-5",    "99",       "99.5", "100",   "-99",
                                              "-100", "65537", "-1000000", "1.3"};
        return random.one_in(2) ? random.pick(awkward) : std::to_string(random.between(-2, 7));
    }

    // `kind` names the host fields that may stand for the literal: n numbers, t texts, p patterns.
    phrase as_value(const std::string& literal, char kind) {
        // An empty text is ' ' on our side, while the SQLite tables hold it as ''.
        const std::string theirs = literal == "' '" ? "''" : literal;
        if (!in_program || hosts == work_fields || !random.one_in(3)) return {literal, theirs};
        const std::string host = text_format("host-%c%d", kind, ++hosts);
        // For 1.25 our side may read ":host-n1", with "SET host-n1 = 1.25 " in the preparation,
        // while SQLite still reads 1.25.
        result.preparation += "SET " + host + " = " + literal + ' ';
        return {':' + host, theirs};
    }

    phrase value(bool is_text) {
        if (!in_program && !is_text && random.one_in(8)) {
            // Day 1 is {d '1900-01-02'} for us and 1 for SQLite.
            const int day = random.between(1, 6);  // a date is its number, from 0
            return {text_format("{d '1900-01-%02d'}", day + 1), std::to_string(day)};
        }
        return as_value(is_text ? quoted(random_text(random, 4)) : number_literal(), is_text ? 't' : 'n');
    }

    // "_" is never last: here it would match the blank that pads a field.
    phrase pattern() {
        static const char* const patterns[] = {"a%",  "ab%", "b%",  "z%", "zz%", "%a",     "%b%",
                                               "a%b", "_a%", "a_b", "ab", "%",   "aaaaaa%"};
        const std::string text = quoted(random.pick(patterns));
        // The 2 counts the quotes: 'ab%' has five characters and may go into a host field, while
        // 'a%' stays a literal.
        return text.size() == pattern_length + 2 ? as_value(text, 'p') : phrase(text);
    }

    phrase relation() {
        static const char* const relations[] = {" = ", " = ", " < ", " <= ", " > ", " >= ", " <> "};
        return random.pick(relations);
    }

    // SQLite has no tolerance for what binary fractions leave of a sum.
    operand calculated(const operand& number) {
        // Nothing puts parentheses round the number, so it must be a single column or function
        // call; a sum would be multiplied only in its last part.
        static const char* const steps[] = {" - 1", " + 0.5", " * 2", " * -1"};
        const phrase sum = number.text + random.pick(steps);
        // The + 0 turns a negative zero, which 0 * -1 leaves, into an ordinary one.
        return {{sum.ours, "round(" + sum.theirs + ", 4) + 0"}};
    }

    // `others` must hold a column of the same kind as `column`, since case 3 picks from them.
    // condition passes the list that `column` came from, so a column may also be compared with
    // itself.
    phrase test(const operand& column, const operands& others) {
        const bool is_text = column.is_text;
        const phrase left = !is_text && random.one_in(10) ? calculated(column).text : column.text;
        const char* const negation = random.one_in(5) ? " NOT" : "";
        switch (random.between(0, 9)) {
            case 0: {
                // Draws get statements of their own here because C++ leaves open which operand of
                // + is evaluated first. Two calls of value in one expression could swap their
                // draws and their host numbers.
                const phrase low = value(is_text);
                return left + negation + " BETWEEN " + low + " AND " + value(is_text);
            }
            case 1: {
                phrase set;
                for (int count = random.between(1, 5); count > 0; count--) add_to_list(set, value(is_text));
                return left + negation + " IN (" + set + ")";
            }
            case 2: {
                const phrase first = value(is_text);
                return first + relation() + left;
            }
            case 3: {
                const phrase compared = left + relation();
                return compared + random.pick(of_kind(others, is_text)).text;
            }
            case 4:
            case 5:
                // Numbers drop to the plain comparison, which they therefore get in six of the ten
                // cases, against four for texts.
                if (is_text) return left + negation + " LIKE " + pattern();
                [[fallthrough]];
            default: {
                const phrase compared = left + relation();
                return compared + value(is_text);
            }
        }
    }

    // Tests of the same column meet often, for that is what makes ranges.
    phrase condition(const operands& columns, const operand& favourite, int depth) {
        if (depth == 0) return test(random.one_in(3) ? random.pick(columns) : favourite, columns);
        const bool either = random.one_in(2);
        // Both arms get a smaller depth, so the recursion ends; depth 3 gives at most eight tests.
        const phrase first = condition(columns, favourite, random.between(0, depth - 1));
        const operand& next = either || random.one_in(2) ? favourite : random.pick(columns);
        const phrase second = condition(columns, next, random.between(0, depth - 1));
        // The parentheses keep an OR from reaching into the join conditions that where_clause puts
        // in front with AND.
        return phrase(random.one_in(8) ? "NOT (" : "(") + first + (either ? " OR " : " AND ") + second + ")";
    }

    phrase where_clause(const sources& objects) {
        phrase where = objects.joins;
        if (!random.one_in(6)) {
            const operand& favourite = random.pick(objects.tested);
            add_to_list(where, condition(objects.tested, favourite, random.between(0, 3)), " AND ");
        }
        return where.ours.empty() ? where : " WHERE " + where;
    }

    // --- FROM ---

    operands columns_of(const sample_table& table, int place, bool outer, bool with_tie) const {
        operands columns;
        for (const sample_column& column : table.columns) {
            // The tie is recognised as the last column by its address, so `column` has to be a
            // reference into the table.
            const bool is_tie = &column == &table.columns.back();
            if (is_tie && !with_tie) continue;
            const std::string full = table.name + '.' + column.name;
            // Our side may use the bare name, as column names begin with their table's name; the
            // tie is named alike in every table and needs the prefix. For an outer object coalesce
            // turns the NULLs of an unmatched row into our zeros and blanks: tb.tbn1 becomes
            // coalesce(tb.tbn1, 0.0).
            columns.push_back({{with_prefixes || is_tie ? full : column.name,
                                outer ? "coalesce(" + full + (column.is_text() ? ", '')" : ", 0.0)") : full},
                               column.is_text(),
                               column.name,
                               place});
        }
        return columns;
    }

    // Under an alias, which begins with the table's name and "_", a table may be read twice.
    sample_table table_at(const std::vector<int>& order, int place) {
        if (!with_aliases) return tables[order[place]];
        // With the order {2, 0}, place 1 reads tables[2] again one time in three, as tc_1 beside
        // tc_0. The place in the name keeps the two apart.
        sample_table table = tables[order[random.one_in(3) ? 0 : place]];
        table.name += '_' + std::to_string(place);
        return table;
    }

    phrase object_name(const sample_table& table) {
        // The table's own name is what stands before the first "_", so the name of a sample table
        // must not contain one. tc_1 is written "tc AS tc_1" or "tc tc_1".
        if (with_aliases)
            return table.name.substr(0, table.name.find('_')) + (random.one_in(2) ? " AS " : " ") +
                   table.name;
        if (!in_program || table.keys.empty() || !random.one_in(5)) return table.name;
        // Keys count from 1. An index must not change which rows come, so SQLite gets the bare
        // name.
        return {text_format("%s ON INDEX %d", table.name.c_str(),
                            random.between(1, static_cast<int>(table.keys.size()))),
                table.name};
    }

    // An unmatched object shows the values that it was sought by, so its side of the join is used no further.
    void join_outer(sources& objects, const sample_table& table, int place) {
        // Without its tie a table has five columns, so all take part: one or two from the end go
        // into ON and the others are shown.
        operands columns = random.some(columns_of(table, place, true, false), 5);
        phrase on;
        operands partners = objects.shown;
        for (int count = random.one_in(4) ? 2 : 1; count > 0; count--) {
            const operand own = columns.back();
            columns.pop_back();
            const operands fitting = of_kind(partners, own.is_text);
            if (fitting.empty()) continue;
            const operand other = random.pick(fitting);
            // The partner's field goes out under every alias, so a second equality asks about a
            // different field.
            std::erase_if(partners, [&](const operand& one) { return one.field == other.field; });
            // Inside ON SQLite compares our own column plainly, for the NULLs arise only when no
            // row matches. A partner from an earlier outer object keeps its coalesce, so the zeros
            // and blanks shown there can find rows here.
            add_to_list(on, other.text + " = " + phrase(own.text.ours, table.name + '.' + own.field),
                        " AND ");
        }
        objects.from = objects.from +
                       phrase(random.one_in(2) ? ", OUTER " : " LEFT OUTER JOIN ", " LEFT JOIN ") +
                       object_name(table) + " ON " + on;
        // Kept out of `tested`, these columns also can't serve as partners in a later inner join.
        objects.shown.insert(objects.shown.end(), columns.begin(), columns.end());
    }

    void join_inner(sources& objects, const sample_table& table, int place) {
        // Only one of the ties is used: in a program they are all the same field.
        const operands columns = columns_of(table, place, false, place == 0 && objects.shared.empty());
        const operand own = random.pick(columns);
        const phrase name = object_name(table);
        if (place == 0) {
            objects.from = name;
        } else if (!objects.shared.empty()) {
            // We only name the objects and the shared field joins them. SQLite has to be told: ",
            // tb ON tb.tie = ta.tie".
            objects.from =
                objects.from + ", " + name + phrase("", " ON " + table.name + ".tie = " + objects.shared);
        } else {
            // `tested` already holds the first object's columns, with numbers and texts among
            // them, so a partner of either kind exists.
            const phrase equality = own.text + " = " + random.pick(of_kind(objects.tested, own.is_text)).text;
            if (random.one_in(2)) {
                objects.from = objects.from + " INNER JOIN " + name + " ON " + equality;
            } else {
                objects.from = objects.from + ", " + name;
                // At place 1 the condition is left out one time in eight, for a full product of at
                // most 24 by 24 rows. From place 2 on it is required, or the product would grow
                // much further.
                if (place > 1 || !random.one_in(8)) add_to_list(objects.joins, equality, " AND ");
            }
        }
        for (operands* list : {&objects.shown, &objects.tested})
            list->insert(list->end(), columns.begin(), columns.end());
    }

    sources from_list() {
        std::vector<int> order(tables.size());
        std::iota(order.begin(), order.end(), 0);
        // The repeats are weights: four in ten statements read one object and one in ten reads
        // four.
        order = random.some(order, random.pick(std::vector{1, 1, 1, 1, 2, 2, 2, 3, 3, 4}));
        sources objects;
        // Two readings of one table have the same column names, so aliases force prefixes.
        with_prefixes |= with_aliases;
        // A program has no aliases, so the plain table name is also the one in SQLite's FROM. Once
        // this is set, the objects are joined by the tie and none of them is outer.
        if (in_program && order.size() > 1 && random.one_in(6))
            objects.shared = tables[order[0]].name + ".tie";
        for (int place = 0; place < static_cast<int>(order.size()); place++) {
            if (place > 0 && objects.shared.empty() && random.one_in(3))
                join_outer(objects, table_at(order, place), place);
            else
                join_inner(objects, table_at(order, place), place);
        }
        if (!in_program && random.one_in(3)) objects.from.ours = "{oj " + objects.from.ours + "}";
        if (!objects.shared.empty()) {
            // Place 0 marks the tie as a real column, so finish sorts by its name and doesn't take
            // it for a computed one.
            const operand tie{{"tie", objects.shared}, false, "tie", 0};
            objects.shown.push_back(tie);
            objects.tested.push_back(tie);
            // Naming the tie here makes sure that the statement uses the field that joins its
            // objects. The condition filters nothing, as sample values end at 99.9.
            objects.joins = tie.text + " < 100";
        }
        return objects;
    }

    // --- the select list ---

    // Gives a computed column the field that receives it.
    operand assigned(const operand& value, int place) const {
        // Place 2 gives outn3 or outt3. The highest number is 6, from three groups and three
        // aggregates in grouped_select, well within work_fields.
        const std::string field = text_format("out%c%d", value.is_text ? 't' : 'n', place + 1);
        return {{field + " = " + value.text.ours, value.text.theirs}, value.is_text, field};
    }

    operand aggregate(const operands& columns) {
        const operand& any = random.pick(columns);
        // Never empty, because the first object brings at least its numeric id.
        const operands numbers = of_kind(columns, false);
        const phrase number = random.pick(numbers).text;
        switch (random.between(0, 6)) {
            case 0: return {"COUNT(*)"};
            case 1: return {"COUNT(DISTINCT " + any.text + ")"};
            case 2: return {(random.one_in(3) ? "SUM(DISTINCT " : "SUM(") + number + ")"};
            case 3:
                // Only a program has a field that takes more decimals than the column has.
                if (in_program) return {(random.one_in(3) ? "AVG(DISTINCT " : "AVG(") + number + ")"};
                [[fallthrough]];
            // MIN and MAX keep the kind of their column, so a text is received by a text field.
            case 4: return {"MIN(" + any.text + ")", any.is_text};
            default: return {"MAX(" + any.text + ")", any.is_text};
        }
    }

    static phrase select_list(const operands& columns, bool distinct) {
        phrase list;
        // SQLite's columns are named by position, c1, c2 and so on, so that finish can refer to
        // them from outside the inner SELECT.
        for (std::size_t i = 0; i < columns.size(); i++)
            add_to_list(list, columns[i].text + phrase("", text_format(" AS c%zu", i + 1)));
        return (distinct ? "SELECT DISTINCT " : "SELECT ") + list;
    }

    // --- statements ---

    // The first `shown` of the columns are selected; ORDER BY takes some of those at the places `sortable`.
    random_select finish(const phrase& statement, const operands& columns, std::size_t shown,
                         std::vector<int> sortable) {
        // The reference selects the shown columns and then repeats those that it is sorted by.
        // reference_database::difference reads that tail to see which rows tie.
        std::vector<std::string> kept;
        for (std::size_t i = 0; i < shown; i++) {
            result.columns.push_back({columns[i].field, columns[i].is_text});
            kept.push_back(text_format("c%zu", i + 1));
        }
        phrase order;
        for (int place : random.some(std::move(sortable), random.between(0, 3))) {
            const operand& column = columns[place];
            // A position can only stand for a selected column. With two of three columns shown and
            // a sort by the third, we may write "ORDER BY tan2 DESC", and SQLite gets "SELECT c1,
            // c2, c3 FROM (...) ORDER BY c3 DESC".
            const std::string name = static_cast<std::size_t>(place) < shown && random.one_in(4)
                                         ? std::to_string(place + 1)
                                     : column.table < 0 ? column.field
                                                        : column.text.ours;
            kept.push_back(text_format("c%d", place + 1));
            add_to_list(order, phrase(name, kept.back()) + (random.one_in(3) ? " DESC" : ""));
        }
        const phrase whole = phrase("", "SELECT " + joined(kept, ", ") + " FROM (") + statement +
                             phrase("", ")") + (order.ours.empty() ? order : " ORDER BY " + order);
        result.text = whole.ours;
        result.reference = whole.theirs;
        return result;
    }

    static std::vector<int> places(std::size_t count) {
        std::vector<int> all(count);
        std::iota(all.begin(), all.end(), 0);
        return all;
    }

    random_select plain_select() {
        const sources objects = from_list();
        const bool distinct = random.one_in(4);
        operands columns = random.some(objects.shown, random.between(1, distinct ? 3 : 6));
        // The computed column goes to the front because ORDER BY names its receiving field, so it
        // has to be selected, and at least the first column is shown.
        if (random.one_in(5))
            columns.insert(columns.begin(),
                           assigned(calculated(random.pick(of_kind(objects.shown, false))), 0));
        // With DISTINCT the sort columns must be among the selected ones, so none is held back.
        const std::size_t shown =
            distinct ? columns.size() : random.between(1, static_cast<int>(columns.size()));
        // Our list stops at the shown columns, while SQLite's inner SELECT also carries the hidden
        // ones for the sort.
        const phrase list{select_list({columns.begin(), columns.begin() + shown}, distinct).ours,
                          select_list(columns, distinct).theirs};
        return finish(list + " FROM " + objects.from + where_clause(objects), columns, shown,
                      places(columns.size()));
    }

    random_select whole_records() {
        // The table is taken under its own name here, without table_at, so object_name must not
        // write an alias.
        with_aliases = false;
        const sample_table& table = random.pick(tables);
        // These have to stay in the table's order, tie included, since * delivers them that way.
        const operands columns = columns_of(table, 0, false, true);
        const sources objects{object_name(table), {}, columns, columns};
        const phrase list{random.one_in(2) ? "SELECT *" : "SELECT " + table.name + ".*",
                          select_list(columns, false).theirs};
        return finish(list + " FROM " + objects.from + where_clause(objects), columns, columns.size(),
                      places(columns.size()));
    }

    random_select grouped_select() {
        const sources objects = from_list();
        operands columns = random.some(objects.shown, random.between(0, 3));
        const std::size_t grouped = columns.size();
        phrase groups;
        for (const operand& column : columns) add_to_list(groups, column.text);
        // Without groups at least one aggregate is needed, or the select list would be empty.
        for (int count = random.between(grouped == 0 ? 1 : 0, 3); count > 0; count--)
            columns.push_back(assigned(aggregate(objects.shown), static_cast<int>(columns.size())));
        phrase statement =
            select_list(columns, random.one_in(6)) + " FROM " + objects.from + where_clause(objects);
        if (grouped > 0) statement = statement + " GROUP BY " + groups;
        // Without groups SQLite answers an empty input with one row, which this drops. A group has
        // at least one row, so groups are unaffected.
        statement = statement + phrase("", " HAVING COUNT(*) > 0");
        if (random.one_in(3)) {
            const operand total = aggregate(objects.shown);
            // SQLite's side has its HAVING already, so the test goes on with AND there. Rounding
            // removes binary remainders before the comparison.
            const phrase compared =
                phrase(" HAVING ", " AND ") +
                phrase(total.text.ours,
                       total.is_text ? total.text.theirs : "round(" + total.text.theirs + ", 7)") +
                relation();
            statement =
                statement + compared + (total.is_text ? "'ab'" : std::to_string(random.between(1, 4)));
        }
        return finish(statement, columns, columns.size(), places(grouped));
    }

    // The first branch says how wide the columns are. So all branches read the same columns, unless the first
    // assigns them to fields that hold anything.
    random_select union_select() {
        with_aliases = false;  // an alias can't be given twice in a statement
        const bool widened = in_program && random.one_in(2);
        // Chosen once for the statement, since in a mixture the removal of duplicates would depend
        // on the order of the branches.
        const char* const between = random.one_in(3) ? " UNION ALL " : " UNION ";
        sources objects = from_list();
        operands columns = random.some(objects.shown, random.between(1, 3)), first = columns;
        for (std::size_t i = 0; widened && i < first.size(); i++)
            first[i] = assigned(first[i], static_cast<int>(i));
        phrase statement;
        for (int branches = random.between(2, 3); branches > 0; branches--) {
            const bool is_first = statement.ours.empty();
            if (widened && !is_first) {
                objects = from_list();
                // The kind comes from the first branch, so a field such as outn1 receives numbers
                // in every branch.
                for (std::size_t i = 0; i < columns.size(); i++)
                    columns[i] =
                        assigned(random.pick(of_kind(objects.shown, first[i].is_text)), static_cast<int>(i));
            }
            phrase branch =
                select_list(is_first ? first : columns, random.one_in(6)) + " FROM " + objects.from;
            branch = branch + where_clause(objects);
            // A widened column's text is an assignment such as "outn1 = ...", which can't stand in
            // GROUP BY.
            if (!widened && random.one_in(6)) {
                phrase groups;
                for (const operand& column : columns) add_to_list(groups, column.text);
                branch = branch + " GROUP BY " + groups + " HAVING COUNT(*) > 1";
            }
            add_to_list(statement, branch, between);
        }
        return finish(statement, first, first.size(), places(first.size()));
    }
};

}  // namespace

random_select make_random_select(dice& random, const sample_tables& tables, select_dialect dialect) {
    // A new generator per statement starts host numbers at 1 again and draws prefixes and aliases
    // anew.
    generator statement{random, tables, dialect == select_dialect::program};
    switch (random.between(0, 9)) {
        case 0: return statement.whole_records();
        case 1: return statement.union_select();
        case 2:
        case 3: return statement.grouped_select();
        default: return statement.plain_select();
    }
}

std::string work_field_definitions() {
    std::string text;
    for (int i = 1; i <= work_fields; i++) {
        // Seven digits and two decimals hold every number literal, from 0.04 to -1000000.
        text += text_format("FIELD host-n%d PIC S9(7).99 FIELD host-t%d PIC X(8) FIELD host-p%d PIC X(%d)\n",
                            i, i, i, pattern_length);
        // Six decimals leave room for averages, and eight characters for the longest text column,
        // which has five.
        text += text_format("FIELD outn%d PIC S9(8).9(6) FIELD outt%d PIC X(8)\n", i, i);
    }
    return text;
}
