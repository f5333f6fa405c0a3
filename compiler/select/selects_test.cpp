// What the SELECT compiler writes, read back as a text. Rows are tested in tests/select and tests/4gl.
#include <gtest/gtest.h>

#include <iterator>
#include <numeric>
#include <random>
#include <set>
#include <sstream>

#include "compiler/definitions/fields.h"
#include "compiler/definitions/object_layouts.h"
#include "compiler/definitions/objects.h"
#include "compiler/expressions/expressions.h"
#include "compiler/select/select_parts.h"
#include "lib/values/value_format.h"
#include "tests/support/statement_test_source.h"

const std::string definitions =
    "OBJECT cust TYPE INDEXED RECORD code PIC 9999 town PIC X(10) END-RECORD KEY code UNIQUE KEY town code "
    "DESC\n"
    "OBJECT ord TYPE INDEXED RECORD ono PIC 9999 code qty PIC 99.9 END-RECORD KEY ono\n"
    "OBJECT part TYPE INDEXED RECORD pno PIC 9999 sizes PIC 99 OCCURS 3 END-RECORD KEY pno\n"
    "OBJECT old1 TYPE MEMORY NO-JOINS RECORD code town END-RECORD KEY code\n"
    "OBJECT old2 TYPE MEMORY NO-JOINS RECORD code qty END-RECORD KEY code\n"
    "FIELD n PIC 9999 FIELD m PIC 9999\n";

// Three spellings tell where a value comes from: ":qty" is the routine's field, "=n" a computed
// column without a FROM entry, "ord.qty" a column of an object. The host test comes first, so such
// an item is not shown as a computed one.
static std::string name_of(code_link item) {
    const std::string name = column_name(item);
    if (is_host(item)) return ':' + name;
    return entry_of(item) == 0 ? '=' + name : std::string(entry_name(entry_of(item))) + '.' + name;
}

// The direction is a flag of the item and not of the list record that points to it. With no order
// nothing is added, not even the word.
static std::string order_of(code_link select) {
    std::string shown;
    for (code_link entry : code_list(get_code(select, select_rec::order_by), list_rec::next)) {
        const code_link item = get_code(entry, list_rec::item);
        shown += ' ' + name_of(item) + (item_has(item, sel_item_rec::descending) ? " desc" : "");
    }
    return shown.empty() ? "" : " order" + shown;
}

// Each ring once, its members in the order of their names.
static std::string joins_of(code_link select) {
    // Each member of a ring builds the same text, and the set keeps one of them. It also sorts the
    // rings, so the expected texts don't depend on the order of the items.
    std::set<std::string> rings;
    for (code_link item : items_of(select)) {
        // Two items can have the same name, as when one column gets two items under the SQL rules.
        // A plain set would merge them, and the ring "old1.code old1.code" would look like a
        // single item and be left out.
        std::multiset<std::string> members;
        for (code_link other : items_of(select))
            if (is_join(item, other)) members.insert(name_of(other));
        std::string ring = " join";
        for (const std::string& member : members) ring += ' ' + member;
        if (members.size() > 1) rings.insert(ring);
    }
    return std::accumulate(rings.begin(), rings.end(), std::string());
}

// Writes a range as its bounds in brackets: ">" for a lower one, "<" for an upper one, "=" behind
// it if the value itself belongs to it, "~" for LIKE. So "ono = 5" becomes "[>=5<=5] equal" and
// "ono NOT BETWEEN 2 AND 4" becomes "[<2] [>4]". A range without bounds shows as "[]".
static std::string ranges_of(code_link item) {
    std::string shown;
    for (code_link range : code_list(get_code(item, sel_item_rec::ranges), key_range_rec::next)) {
        shown += " [";
        for (code_link bound : code_list(get_code(range, key_range_rec::bounds), key_bound_rec::next)) {
            const int flags = get_code(bound, key_bound_rec::flags);
            const code_link value = get_code(bound, key_bound_rec::value);
            const field_desc desc = get_code(value, op_literal_operands::desc);
            shown += flags & key_bound_rec::like ? "~" : flags & key_bound_rec::lower ? ">" : "<";
            if ((flags & key_bound_rec::inclusive) && !(flags & key_bound_rec::like)) shown += '=';
            // A bound is either an item, shown by its name as in ">:n", or a literal formatted by
            // its own description. `desc` matters only for the literal.
            std::string text = get_code(value, op_record::code) == op_push_column
                                   ? name_of(get_code(value, op_column_operands::item))
                                   : fmt_fld(code_at(get_code(value, op_literal_operands::literal)), desc,
                                             is_numeric(desc) ? column_type::numeric : column_type::alpha);
            // Drops the blanks of the formatted value, so the expected texts need not know its
            // width.
            std::erase(text, ' ');
            shown += text;
        }
        shown += ']';
    }
    if (item_has(item, sel_item_rec::one_equality)) shown += " equal";
    return shown.empty() ? "" : ' ' + name_of(item) + shown;
}

// "columns from objects", an outer one with its group and that group's parent; then joins, ranges and order.
static std::string described(code_link select) {
    // The marks come in the order of this table, whatever the order of the flags' bits. For a
    // UNION only the head is described, so the objects of later branches don't appear.
    std::string shown;
    const std::pair<int, const char*> marks[] = {{select_rec::union_head, "union "},
                                                 {select_rec::distinct, "distinct "},
                                                 {select_rec::has_aggregate, "totals "},
                                                 {select_rec::for_update, "locked "}};
    for (const auto& [flag, mark] : marks)
        if (select_has(select, flag)) shown += mark;
    // Result columns only. Items that serve a join, a condition or the order turn up further on,
    // if they have something to show there.
    for (code_link item : result_columns(select)) shown += name_of(item) + ' ';
    shown += "from";
    for (code_link entry : entries_of(select)) {
        shown += ' ' + std::string(entry_name(entry));
        if (const int index = get_code(entry, sel_from_rec::forced_index)) shown += text_format("#%d", index);
        // Group 1 is the ordinary one and stays unmarked. "cust, OUTER (ord, OUTER part)" gives
        // "ord(2/1) part(3/2)": ord is outer to group 1, and part to the group of ord.
        if (const int group = get_code(entry, sel_from_rec::group); group > 1)
            shown += text_format("(%d/%d)", group, get_code(entry, sel_from_rec::parent_group));
    }
    shown += joins_of(select);
    // Goes through all items in the order of their records, so ranges may appear in another order
    // than the conditions of the source.
    for (code_link item : items_of(select)) shown += ranges_of(item);
    return shown + order_of(select);
}

// The errors and warnings, or else the SELECT of a loop.
static std::string compiled(const std::string& statement, const std::string& routine = "PROCEDURE main ") {
    // `routine` opens a procedure, and the text added behind the statement gives its loop a body
    // and closes both. A test that needs parameters passes another opening.
    const scoped_value quiet(no_informational, true);
    const std::string text = definitions + routine + statement + " DETAIL SET n = m END-SELECT END";
    std::string messages = messages_of(text);
    // Takes one of the two blanks behind the first "ERROR". Warnings and fatal errors keep both,
    // which is why the expected texts differ in this.
    if (const std::size_t gap = messages.find("R  "); gap != messages.npos) messages.erase(gap + 1, 1);
    // Few of these statements join their objects, which they are not about.
    const bool only_unjoined =
        messages.starts_with("WARNING  Not joined") && messages.find(';') == messages.npos;
    // A lone warning about unjoined objects is passed over and the SELECT described instead. With
    // a ";" there are several messages, and then all are returned, this one included.
    if (!messages.empty() && !only_unjoined) return messages;
    // Compiled a second time, now into a source that stays alive while its records are read.
    const test_source source(text);
    return described(get_code(find_operation(source, op_select), op_select_operands::select));
}

namespace {

// What the two texts are depends on the test: a whole statement, a condition for WHERE, or the
// clauses of a screen.
struct select_case {
    const char *source, *result;
};

}  // namespace

// A column that joins is listed once by "*": for cust and ord the result has cust.code but no
// ord.code, whereas old1 and old2 each keep their own code. Naming only town and qty leaves the
// two objects unjoined.
TEST(selects, find_the_objects_and_the_order_of_their_columns) {
    // Column numbers count in the finished list. In "ord.*, n = qty * 2, ono" the whole object
    // waits for FROM and its fields go behind the named columns, giving n, ono, code, qty; so
    // "ORDER BY 1, 3 DESC" means n and then code. With GROUP BY code, ono and an order that names
    // only code, ono is added to the order.
    const select_case cases[] = {
        {"SELECT * FROM cust, ord",
         "cust.code cust.town ord.ono ord.qty from cust ord join cust.code ord.code"},
        {"SELECT town, qty FROM cust, ord", "cust.town ord.qty from cust ord"},
        {"SELECT ord.qty, code FROM cust, OUTER ord",
         "ord.qty cust.code from cust ord(2/1) join cust.code ord.code"},
        {"SELECT * FROM old1, old2, cust",
         "old1.code old1.town old2.code old2.qty cust.code cust.town from old1 old2 cust"},
        {"SELECT ord.*, n = qty * 2, ono FROM ord ORDER BY 1, 3 DESC",
         "=n ord.ono ord.code ord.qty from ord order =n ord.code desc"},
        {"SELECT qty = qty * 2, ono FROM ord", "=qty ord.ono from ord"},
        {"SELECT n = if-then-else(qty > 1, 2, 3), sizes FROM ord, part", "=n part.sizes from ord part"},
        {"SELECT ono, n FROM ord ORDER BY n DESC", "WARNING  Column not in any tables selected - 'n'"},
        {"SELECT old1.town FROM old1, old2 ORDER BY old2.code", "old1.town from old1 old2 order old2.code"},
        {"SELECT town FROM cust, ord ORDER BY ord.code", "cust.town from cust ord order ord.code"},
        {"SELECT * FROM old1 ORDER BY town", "old1.code old1.town from old1 order old1.town"},
        {"SELECT code, ono, n = COUNT(*) FROM ord GROUP BY code, ono ORDER BY code DESC",
         "totals ord.code ord.ono =n from ord order ord.code desc ord.ono"},
        {"SELECT * FROM cust ON INDEX town FOR UPDATE", "locked cust.code cust.town from cust#2"},
        {"SELECT town FROM cust, OUTER (ord, OUTER part), (old1)",
         "cust.town from cust ord(2/1) part(3/2) old1"},
        {"SELECT town FROM {OJ cust LEFT OUTER JOIN ord ON (cust.code = ord.code) AND (qty = cust.code)}",
         "cust.town from cust ord(2/1) join cust.code ord.code ord.qty"},
        {"SELECT code, n = COUNT(*) FROM ord GROUP BY 1 UNION SELECT code, n = 0 FROM cust ORDER BY 1 DESC",
         "union distinct ord.code =n from ord order ord.code desc"},
        {"SELECT ono FROM ord UNION ALL (SELECT code FROM cust) UNION SELECT pno FROM part",
         "union ord.ono from ord"},
    };
    for (const select_case& test : cases) EXPECT_EQ(compiled(test.source), test.result) << test.source;
}

// Conditions under AND narrow a range: "> 1", ">= 1", "<= 9" and "< 12" leave [>1<=9]. Those under
// OR add ranges, sorted and without repeats, so IN (3, 1, 3) gives 1 and 3. "(ono < 3 OR ono > 6)
// AND (ono BETWEEN 1 AND 8)" crosses both and gives [>=1<3] [>6<=8].
TEST(selects, learn_joins_and_ranges_from_their_conditions) {
    // A part that gives no bound is left out under AND, as the upper end of "BETWEEN 3 AND qty +
    // 1", but under OR it spoils the whole: "ono = 1 OR qty = 2" gives nothing. A range on one
    // member of a ring is given to the others too, so "ono > 4" also bounds cust.code.
    const select_case cases[] = {
        {"ono = 5", " ord.ono [>=5<=5] equal"},
        {"5 < ono", " ord.ono [>5]"},
        {"ono > 5 AND ono < 3", ""},
        {"ono > 1 AND ono >= 1 AND ono <= 9 AND ono < 12", " ord.ono [>1<=9]"},
        {"ono IN (3, 1, 3)", " ord.ono [>=1<=1] [>=3<=3]"},
        {"ono < 5 OR ono > 3", " ord.ono []"},
        {"ono NOT BETWEEN 2 AND 4", " ord.ono [<2] [>4]"},
        {"(ono < 3 OR ono > 6) AND (ono BETWEEN 1 AND 8)", " ord.ono [>=1<3] [>6<=8]"},
        {"ono = 1 OR qty = 2", ""},
        {"ono <> 5", ""},
        {"qty >= 1.25", " ord.qty [>=1.25]"},
        {"ono - 1 BETWEEN 3 AND 5", ""},
        {"ono BETWEEN 3 AND qty + 1", " ord.ono [>=3]"},
        {"if-then-else(ono = 1, 2, 3) = 2 AND abs(qty) > 1 AND ono < 9", " ord.ono [<9]"},
        {"ono = :n OR ono = 2 OR ono = m", " ord.ono [>=2<=2] [>=:n<=:n] [>=:m<=:m]"},
        {"ono = :sizes[qty]", ""},
        {"town LIKE 'A%' AND town > 'AB'", " cust.town [~A%>AB]"},
        {"'A' LIKE town OR town NOT LIKE 'B%'", ""},
        {"cust.code = ono AND ono > 4", " join cust.code ord.ono cust.code [>4] ord.ono [>4]"},
        {"cust.code = ono OR qty > 4", ""},
    };
    // The select list has a constant only, so cust and ord don't join by their common field, and a
    // join in the result comes from the condition under test.
    for (const select_case& test : cases)
        EXPECT_EQ(compiled("SELECT n = 1 FROM cust, ord WHERE " + std::string(test.source)),
                  "=n from cust ord" + std::string(test.result))
            << test.source;
}

// Tests both sides of the limit on ranges. The list starts with 0 and runs to 99, which makes 100
// values that still fit; one more and the column gets a warning in place of its ranges.
TEST(selects, give_up_on_conditions_that_are_too_large) {
    std::string values = "0", joins = "ono = qty";
    for (int i = 1; i < 100; i++) values += text_format(", %d", i);
    // Makes 41 equalities of the same two columns. Repeats count towards the limit on joins
    // although they add nothing to the ring, and going over it is fatal.
    for (int i = 0; i < 40; i++) joins += " AND ono = qty";
    EXPECT_TRUE(compiled("SELECT ono FROM ord WHERE ono IN (" + values + ")").ends_with("[>=99<=99]"));
    EXPECT_EQ(compiled("SELECT ono FROM ord WHERE ono IN (" + values + ", 100)"),
              "WARNING  Range expressions too complicated to optimise - 'ono'");
    EXPECT_EQ(compiled("SELECT ono FROM ord WHERE " + joins), "FATAL  Too many field joins in condition");
}

// Here qty and code are both columns and parameters of the routine. In a condition the bare name
// is the parameter, until the same SELECT also writes :qty; then the bare name is the column. In
// "qty BETWEEN 1 AND ono" the parameter is the middle value, so the condition turns into a lower
// bound of ono.
TEST(selects, tell_columns_from_the_routines_fields_of_their_names) {
    const std::string hidden = "Write ord.qty for the column, or :qty for the routine's field - 'qty'";
    // A condition that compares the parameter with constants alone, as "qty = 2", tests no column
    // and is refused. A ":qty" inside quotes doesn't count as naming the field, and one in the
    // first branch of a UNION doesn't help the second. A selected qty draws a warning unless "qty
    // = :qty" makes both values the same.
    const std::pair<const char*, std::string> cases[] = {
        {"ono FROM ord WHERE qty = :qty", "ord.ono from ord ord.qty [>=:qty<=:qty] equal"},
        {"ono FROM ord WHERE ono > qty", "ord.ono from ord ord.ono [>:qty]"},
        {"ono FROM ord, part WHERE ono > qty AND 'x' <> ':qty'", "ord.ono from ord part ord.ono [>:qty]"},
        {"ono FROM ord WHERE ord.qty > qty", "ord.ono from ord ord.qty [>:qty]"},
        {"ono FROM ord WHERE ono > :qty AND qty < 5", "ord.ono from ord ord.ono [>:qty] ord.qty [<5]"},
        {"ono FROM ord WHERE qty BETWEEN 1 AND ono", "ord.ono from ord ord.ono [>=:qty]"},
        {"ono FROM ord WHERE if-then-else(ono > 1, 2, 3) = abs(qty)", "ord.ono from ord"},
        {"ono FROM ord WHERE qty = 2", "ERROR " + hidden},
        {"ono FROM ord WHERE ono = 1 OR NOT (abs(qty) IN (2, :n))", "ERROR " + hidden},
        {"ono FROM ord WHERE if-then-else(qty = 1, 2, 3) = ono", "ERROR " + hidden},
        {"ono FROM ord, cust WHERE code > 5",
         "ERROR Rename the routine's field, which hides the column - 'code'"},
        {"ono FROM ord INNER JOIN part ON qty = pno", "ERROR Write ord.qty for the column - 'qty'"},
        {"ono FROM ord WHERE qty = :qty UNION SELECT ono FROM ord WHERE qty = 3", "ERROR " + hidden},
        {"n = ono * qty FROM ord", "=n from ord"},
        {"n = qty * 2 FROM ord", "WARNING  " + hidden},
        {"ono, n = SUM(qty) FROM ord GROUP BY ono", "totals ord.ono =n from ord order ord.ono"},
        {"ono FROM ord ORDER BY qty", "ord.ono from ord order ord.qty"},
        {"ono, qty FROM ord", "WARNING  The sections see the routine's field, not the column - 'qty'"},
        {"ono, qty FROM ord WHERE qty = :qty", "ord.ono ord.qty from ord ord.qty [>=:qty<=:qty] equal"},
        {"ono, qty FROM ord WHERE qty > :qty",
         "WARNING  The sections see the routine's field, not the column - 'qty'"},
        {"old2.code FROM old2 WHERE old2.qty = qty", "old2.code from old2 old2.qty [>=:qty<=:qty] equal"},
    };
    // The parameters are given pictures of their own, so in this test the names exist in the
    // routine as well as in the objects.
    for (const auto& [statement, result] : cases)
        EXPECT_EQ(
            compiled("SELECT " + std::string(statement), "PROCEDURE p PARAMETERS qty PIC 99 code PIC 99 "),
            result)
            << statement;
    const std::string screen = definitions + "SCREEN s PARAMETERS qty PIC 99 PRIMARY ord WHERE ";
    const std::string unseen = "The sections see the routine's field";
    // On a screen the equality silences the warning when ALLOW has search and correct, but not
    // when it has entry; with ">" the values may differ and the warning comes in any case.
    for (const auto& [clauses, warns] : {std::pair("qty = :qty ALLOW search correct", false),
                                         {"qty = :qty ALLOW search entry", true},
                                         {"qty > :qty ALLOW search", true}})
        EXPECT_EQ(messages_of(screen + clauses + " DETAIL END-SCREEN").find(unseen) != std::string::npos,
                  warns)
            << clauses;
    EXPECT_NE(messages_of(screen + "qty = 2 DETAIL END-SCREEN").find(hidden), std::string::npos);
    // A bare name in a screen's WHERE follows the same rule as in a statement and becomes a bound
    // with a colon.
    const test_source source(screen + "ono > qty DETAIL END-SCREEN");
    EXPECT_EQ(described(get_code(find_routine(source, "s"), screen_rec::s_select)),
              "locked ord.ono ord.code ord.qty from ord ord.ono [>:qty] order ord.ono");
}

// Traces are among the messages, so `compiled` returns them and not the description. The join of
// ON is listed before that of WHERE, and the range written for ono appears under qty, which lies
// on the same ring.
TEST(selects, are_traced_on_request) {
    const scoped_value tracing(cmp_options.cmp_debug_level, 1);
    EXPECT_EQ(
        compiled("SELECT town FROM cust, ord ON cust.code = ord.code WHERE qty = ono AND town LIKE 'A%' AND "
                 "ono > :n"),
        "SELECT at line 7; code JOIN TO code; qty JOINED TO ono; Range list : town;  RANGE 1;   LIKE A%; "
        "Range list : qty;  RANGE 1;   > n");
}

// A screen takes its order from the key: index 2 of cust is town and then code descending, and
// REVIEW-FROM-END turns both directions round. SAME adds an equality with the program's field of
// that name. Records are locked without FOR UPDATE, but not with DIFFERENT, which makes the rows
// distinct, nor in a UNION.
TEST(selects, read_the_records_of_screens) {
    const select_case cases[] = {
        {"PRIMARY cust ON INDEX 2", "locked cust.code cust.town from cust order cust.town cust.code desc"},
        {"PRIMARY cust ON INDEX 2 REVIEW OCCURS 5 REVIEW-FROM-END",
         "locked cust.code cust.town from cust order cust.town desc cust.code"},
        {"PRIMARY cust ON INDEX 2 DIFFERENT town", "distinct cust.town from cust order cust.town"},
        {"PRIMARY cust ON INDEX 2 SAME town WHERE code < 3 OR code > 5",
         "locked cust.code cust.town from cust cust.code [<3] [>5] cust.town [>=:town<=:town] equal order "
         "cust.town "
         "cust.code desc"},
        {"PRIMARY SAME old1",
         "locked old1.code old1.town from old1 old1.code [>=:code<=:code] equal order old1.code"},
        {"PARAMETERS code PIC 99 PRIMARY cust", "locked cust.code cust.town from cust order cust.code"},
        {"SELECT * FROM cust", "locked cust.code cust.town from cust"},
        {"SELECT * FROM cust UNION SELECT * FROM old1", "union distinct cust.code cust.town from cust"},
    };
    for (const select_case& test : cases) {
        const test_source source(definitions + "SCREEN s " + test.source + " DETAIL RE-SELECT END-SCREEN");
        // Ends the test at the first source that doesn't compile, since the lines below read its
        // records.
        ASSERT_TRUE(source.good()) << test.source << test_messages;
        const code_link screen = find_routine(source, "s"), select = get_code(screen, screen_rec::s_select);
        EXPECT_EQ(described(select), test.result) << test.source;
        // The screen's SELECT has to be the first in the program's list and carry the screen's
        // name text as its owner. For the UNION this shows that the head is the record that stays
        // linked.
        EXPECT_EQ(get_code(0, op_header::h_selects), select);
        EXPECT_EQ(get_code(select, select_rec::owner), get_code(screen, screen_rec::s_name));
        EXPECT_TRUE(select_has(select, select_rec::of_screen));
    }
}

// --- the rules of SQL statements, over the objects of a program ---

static code_link define_column(std::string_view name) {
    // A computed column must bring a new name: "qty AS n" fails because n is a field of the
    // program. The error is reported here and 0 returned, as the policy asks of its look-ups.
    if (getcache(name) != 0) {
        outerr_ex(ce_name_defined, name);
        return 0;
    }
    // The kind comes from `shape`, which describes the expression just compiled: text keeps its
    // size, a number becomes binary with the same digits before and behind the point. Occurring
    // once, the field doesn't count as an array.
    const code_link field = getbss(field_rec::size);
    put_code(field, field_rec::f_name, putstr(name));
    put_code(field, field_rec::f_desc,
             shape.alpha() ? shape.size : make_desc(fd_binary, shape.ints, shape.decs));
    put_code(field, field_rec::f_occurs, 1);
    put_code(field, field_rec::f_dictno, field_rec::program_field);
    // Entering the field lets later clauses find it by name, as "ORDER BY twice" does.
    enter_field(field);
    return field;
}

// The alias is an object record of its own that shares the table's fields and record. As a
// NO-JOINS object it keeps its columns apart, so x and y join only where a condition such as
// "x.code = y.code" says so.
static code_link define_alias(std::string_view alias, std::string_view table) {
    const code_link model = getobject(table), object = new_object(alias);
    for (be24_at shared : {object_rec::o_fldobj, object_rec::o_record})
        put_code(object, shared, get_code(model, shared));
    put_code(object, object_rec::o_dictno, -1);
    add_object_flags(object, object_rec::no_joins);
    return object;
}

TEST(selects, follow_the_policy_of_their_program) {
    // The members left out keep their defaults: no host fields, no ON INDEX, no note of what is
    // read, no traces. A name that two objects hold is therefore ambiguous, and one that none
    // holds is an error where the 4GL would look for a program field.
    const select_policy sql{getobject, get_fld, program_selects.load_fields, define_column, define_alias};
    const scoped_value rules(select_rules, &sql);
    const select_case cases[] = {
        {"SELECT qty * 2 AS twice, town 'place', more = qty + 1 FROM old1, old2 ORDER BY twice",
         "=twice =place =more from old1 old2 order =twice"},
        {"SELECT old1. * FROM old1 WHERE code = 5 ORDER BY town",
         "old1.code old1.town from old1 old1.code [>=5<=5] equal order old1.town"},
        {"SELECT code FROM old1 WHERE old1 . code > 5",
         "old1.code from old1 join old1.code old1.code old1.code [>5] old1.code [>5]"},
        {"SELECT qty FROM old1 x, old2 AS y WHERE x.code = y.code", "y.qty from x y join x.code y.code"},
        {"SELECT code FROM old1, old2", "ERROR Ambiguous column - 'code'"},
        {"SELECT * FROM old1, old2 ORDER BY code", "ERROR Ambiguous column - 'code'"},
        {"SELECT qty FROM old1", "ERROR Column not in any tables selected - 'qty'"},
        {"SELECT qty AS n FROM old2", "ERROR Name already defined - 'n'"},
        {"SELECT sizes + 1 FROM part", "ERROR Can't reference entire array here - 'sizes'"},
        {"SELECT qty FROM old2 AS 5", "ERROR Object name expected - '5'"},
    };
    for (const select_case& test : cases) EXPECT_EQ(compiled(test.source), test.result) << test.source;
    // A column selected twice and an aggregate without a name both get made-up names that start
    // with Calc and end in a number. Erasing the digits keeps the test independent of that number;
    // it also turns old2 into old.
    std::string unnamed = compiled("SELECT qty, qty, COUNT(*) FROM old2");
    std::erase_if(unnamed, [](char c) { return std::isdigit(c); });
    EXPECT_EQ(unnamed, "totals old.qty =Calc =Calc from old");
}

// Good statements with a few words changed get much further than random ones.
TEST(selects, end_with_messages_whatever_is_wrong_with_them) {
    // Blanks stand around most signs because the statements are cut into words at them, and a word
    // is what the changes below replace or add to.
    const char* const statements[] = {
        "PROCEDURE p SELECT DISTINCT town , n = SUM ( qty ) FROM cust ON INDEX 2 , OUTER ( ord , part ON pno "
        "= ono ) "
        "WHERE code IN ( 1 , :m ) OR town LIKE 'a%' GROUP BY 1 HAVING n > 2 ORDER BY town DESC AFTER town "
        "SET m = MAX ( n )",
        "PROCEDURE p PARAMETERS m PIC 99 code PIC 99 SELECT old1.* , m FROM old1 WHERE old1.code BETWEEN "
        ":sizes [ 1 ] AND 5 UNION ALL ( "
        "SELECT n , * "
        "FROM { OJ cust LEFT OUTER JOIN old2 ON ( cust.code = old2.code ) } ) ORDER BY 2 BEFORE m DETAIL",
        "SCREEN s PARAMETERS code PIC 99 PRIMARY cust ON INDEX 2 SAME town WHERE NOT ( code < :n ) REVIEW "
        "OCCURS 3 DETAIL RE-SELECT "
        "END "
        "SCREEN t SELECT * FROM ord WHERE qty = code FOR UPDATE DETAIL"};
    std::vector<std::vector<std::string>> sources;
    for (const char* statement : statements) {
        std::istringstream text(statement);
        sources.emplace_back(std::istream_iterator<std::string>(text), std::istream_iterator<std::string>());
    }
    // Without define_alias, this policy also sends the changed statements through a FROM that
    // takes no aliases.
    const select_policy sql{getobject, get_fld, program_selects.load_fields, define_column};
    // The fixed seed makes each run try the same statements, so a failure can be repeated.
    std::mt19937 random(1);
    for (int round = 0; round < 3000; round++) {
        std::vector<std::string> words = sources[round % sources.size()];
        // One round in four uses the SQL rules, except for the source that begins with SCREEN. The
        // first word is looked at before any change is made to it.
        const scoped_value rules(select_rules,
                                 round % 4 == 0 && words[0] != "SCREEN" ? &sql : &program_selects);
        for (int changes = 1 + random() % 3; changes > 0; changes--) {
            const std::vector<std::string>& other = sources[random() % sources.size()];
            // One time in three the stranger is empty. It then deletes the chosen word or leaves
            // it as it was; otherwise a word of any of the sources takes its place or follows it.
            const std::string stranger = random() % 3 == 0 ? "" : other[random() % other.size()];
            std::string& changed = words[random() % words.size()];
            changed = random() % 2 ? stranger : changed + ' ' + stranger;
        }
        std::string text = definitions;
        for (const std::string& one : words) text += one + ' ';
        SCOPED_TRACE(text);
        const test_source source(text + "END END");
        // Errors and warnings are expected here and pass; the test fails on a fatal message, and
        // the trace above then shows the source that led to it.
        EXPECT_EQ(test_messages.find("FATAL"), std::string::npos) << test_messages;
    }
}
