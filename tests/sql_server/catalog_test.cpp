// The catalogue, and who may read which table.
#include <sstream>

#include "lib/text.h"
#include "tests/sql_server/sql_fixture.h"
#include "tests/support/permission_rules.h"

// The program is compiled, run and loaded into the dictionary "own", next to the "firm" of the
// fixture. Only my_notes gets a file with a row; the other objects are there to be listed.
TEST_F(sql_server, describes_the_tables_of_two_dictionaries) {
    run_4gl(R"(FIELD nt-when TYPE TIME  FIELD nt-sum PIC 9.99  FIELD or-no PIC 9(6)  FIELD cu-no PIC 9999
               OBJECT order-notes TYPE ISAM RECORD nt-when nt-sum or-no cu-no END-RECORD KEY nt-when
               OBJECT wages TYPE ISAM RECORD cu-no END-RECORD KEY cu-no
               FIELD my_no PIC 9999  OBJECT my_notes TYPE ISAM FILE "my" RECORD my_no END-RECORD KEY my_no
               OBJECT ~hidden TYPE ISAM RECORD cu-no END-RECORD KEY cu-no
               PROCEDURE main OPEN my_notes CREATE SET my_no = 7 INSERT my_notes END-PROCEDURE)",
            "own");
    // Arguments are separated by commas, and the rows are in the form that ask() gives. Hyphens of
    // names come out as underscores. A table pattern has to fit the whole name, so "order" finds
    // nothing, while the column pattern "ln_p" is content with a beginning. A backslash makes the
    // underscore an ordinary character. A field that OCCURS 3 is three columns, #1 to #3. No
    // object declares a foreign key: order_notes refers to orders because it has both fields of
    // that table's unique key.
    const struct {
        odbc_op request;
        const char *arguments, *rows;
    } cases[] = {
        {odbc_list_tables, ",,order%,'table','VIEW'",
         "||order_lines|TABLE|; ||order_notes|TABLE|; ||orders|TABLE|"},
        {odbc_list_tables, "%,%,w%", "||wages|TABLE|; ||wide|TABLE|"},
        {odbc_list_tables, ",,order\\_lines", "||order_lines|TABLE|"},
        {odbc_list_tables, ",,order", ""},
        {odbc_list_columns, ",,my\\_notes,my\\_no", "||my_notes|my_no|5|SMALLINT|4|2|0|0|0|"},
        {odbc_list_tables, ",,~%", ""},
        {odbc_list_tables, ",,,%", "|||TABLE|"},
        {odbc_list_tables, "%", ""},
        {odbc_list_tables, ",ann", ""},
        {odbc_list_tables, ",,,'VIEW','TABLE'", ""},
        {odbc_list_columns, ",,order_lines,ln_p",
         "||order_lines|ln_parts#1|1|CHAR|2|2|0|0|0|; ||order_lines|ln_parts#2|1|CHAR|2|2|0|0|0|; "
         "||order_lines|ln_parts#3|1|CHAR|2|2|0|0|0|"},
        {odbc_list_columns, ",,order_notes,%",
         "||order_notes|nt_when|10|TIME|8|8|0|0|0|; ||order_notes|nt_sum|8|DOUBLE|15|8|0|10|0|; "
         "||order_notes|or_no|4|INTEGER|8|4|0|0|0|; ||order_notes|cu_no|5|SMALLINT|4|2|0|0|0|"},
        {odbc_list_columns, ",,,cu_si%", "||custs|cu_since|9|DATE|10|10|0|0|0|"},
        // Both have this one. A SELECT reads that of the first.
        {odbc_list_columns, ",,wages", "||wages|cu_no|5|SMALLINT|4|2|0|0|0|"},
        {odbc_list_special_columns, ",,order_lines,R",
         "2|or_no|4|INTEGER|8|4|0|1; 2|ln_no|5|SMALLINT|4|2|0|1"},
        {odbc_list_special_columns, ",,order_lines,V", ""},
        {odbc_list_statistics, ",,orders",
         "||orders|0||index_1|3|1|cu_no|A|0|0|; ||orders|0||index_1|3|2|or_no|D|0|0|; "
         "||orders|1||index_2|3|1|or_qty|A|0|0|"},
        {odbc_list_statistics, ",,order_lines,U",
         "||order_lines|0||index_2|3|1|or_no|A|0|0|; ||order_lines|0||index_2|3|2|ln_no|A|0|0|"},
        {odbc_list_primary_keys, "%,,orders", "||orders|cu_no|1|; ||orders|or_no|2|"},
        {odbc_list_primary_keys, ",,wide", ""},
        {odbc_list_foreign_keys, ",,orders,,,order_notes",
         "||orders|cu_no|||order_notes|cu_no|1|0|0||; ||orders|or_no|||order_notes|or_no|2|0|0||"},
        {odbc_list_foreign_keys, ",,orders,,,custs", "||orders|cu_no|||custs|cu_no|1|0|0||"},
        {odbc_list_types, "S", "CHAR|1|255|'|'||0|1|3|0|0|0|CHAR|0|0"},
        {odbc_list_types, "\2", "SMALLINT|5|4||||0|1|3|0|0|0|SMALLINT|0|0"},
        {odbc_list_types, "?", ""},
    };
    // With DNO=2 the session sees the tables of both dictionaries.
    const auto ann = log_in(";DNO=2");
    for (const auto& [request, arguments, rows] : cases)
        EXPECT_EQ(ann->ask(request, arguments), rows) << arguments;
    // One table under two names: each name has its own record, and the only row, 7, passes the
    // condition.
    EXPECT_EQ(ann->sql("select m.my_no, my_notes.my_no from my_notes m, my_notes where m.my_no > 6"), "7|7");
    // Eight tables of "firm" and three of "own", less one because wages is in both and counts
    // once. The one with a tilde is not listed.
    EXPECT_EQ(ann->rows_of(odbc_list_tables, "").size(), 10u);
    EXPECT_EQ(ann->rows_of(odbc_list_types, "").size(), 7u);

    // The list stays open in its own statement while the loop asks for other lists and runs a
    // SELECT in the same session. None of these may move or end it.
    const int outer = ann->new_statement();
    ann->request(odbc_list_tables, outer, ",,order%");
    for (const std::string table : {"order_lines", "order_notes", "orders"}) {
        // In the row as sent, the table name starts after two bytes.
        EXPECT_TRUE(ann->request(odbc_fetch, outer).data.substr(2).starts_with(table)) << table;
        EXPECT_NE(ann->ask(odbc_list_columns, ",," + table), "");
        EXPECT_EQ(ann->sql("select cu_no from custs"), "1; 2");
    }
    // Exactly three tables fit the pattern, so the fourth fetch has to report the end.
    EXPECT_TRUE(ann->request(odbc_fetch, outer).is_end());
}

TEST_F(sql_server, shows_the_tables_that_the_rules_allow) {
    // The second word of a rule is a database name, and this list gives the data directory the
    // name firm. The blanks behind the name must not keep it from fitting.
    write_file("../lib/databases", "other|/elsewhere|x\nfirm" + std::string(90, ' ') + '|' + data + " |y\n");
    // A rule has a user, a database, a letter in either case and an object pattern. Rules for
    // others change nothing, and a single G refuses whatever it doesn't name. The closer rule
    // wins, wherever it stands: "wa*" beats "w*", "orders" beats "orders*", and the G that names
    // ann and firm beats the D for order-lines in any database. In the last case the A rules take
    // w* and o* out of ann's grant, and wide comes back by the rule for all users.
    const std::pair<std::vector<std::string>, std::string> cases[] = {
        {{"bob * D *", "* other D *"}, "big custs gone order_lines orders parts_list wages wide "},
        {{"ann * G cust*"}, "custs "},
        {{"* * D *", "ann firm g order-*", "ann * D order-lines", "* firm G wages"}, "order_lines wages "},
        {{"* * D w*", "* * G wa*", "* * G o*", "* * d orders", "* * G orders*"}, "order_lines wages "},
        {{"ann * G *", "ann * A w*", "ann * A o*", "* * G wide"}, "big custs gone parts_list wide "},
    };
    // Each call logs in anew, so the list comes from a session that started under the rules just
    // written.
    const auto tables = [&] {
        std::string names;
        for (const text_row& row : log_in()->rows_of(odbc_list_tables, "")) names += row[2] + ' ';
        return names;
    };
    for (const auto& [rules, allowed] : cases) {
        run_4gl(program_for_rules(rules));
        EXPECT_EQ(tables(), allowed) << rules[0];
    }
    // Sessions run as ann, who can't read a file of mode 600 that belongs to root. Without the
    // list of databases no table is shown, rather than all of them.
    shell("chmod 600 ../lib/databases");
    EXPECT_EQ(tables(), "");
    // The list is made readable again first, so that the empty answer is due to the rule files
    // alone.
    shell("chmod 644 ../lib/databases; chmod 600 ../sysinfo/DBPERM0*");
    EXPECT_EQ(tables(), "");
    // A missing index counts like an unreadable one: it does not mean that there are no rules.
    shell("rm ../sysinfo/DBPERM0.idx");
    EXPECT_EQ(tables(), "");
}

TEST_F(sql_server, has_no_way_round_a_refusal) {
    // The GET is never reached, so the program runs without a file wages2.
    run_4gl(
        "FIELD cu-no PIC 9999  FIELD pay-sum PIC 9(12)  OBJECT wages TYPE ISAM FILE 'wages2' RECORD cu-no "
        "pay-sum END-RECORD KEY cu-no UNIQUE KEY pay-sum  PROCEDURE main IF 1 = 2 THEN GET wages END-IF "
        "END-PROCEDURE");
    // Loading a second definition of wages into "firm" leaves the first one there under the name
    // ~5-wages.
    ASSERT_EQ(shell("zordict load $ZORDICT program.op6 > /dev/null"), 0);
    const std::string old_version = "select cu_no from ~5_wages";
    // Without rules the earlier definition can be read, so the refusal further down comes from the
    // rule and not from a bad name.
    ASSERT_EQ(log_in()->sql(old_version), "1; 2");
    // The rule names only wages, yet it has to hold for ~5-wages too.
    run_4gl(program_for_rules({"ann * G *", "ann * D wages"}));
    const auto ann = log_in();
    EXPECT_EQ(ann->sql(old_version), "-1/0 ERROR  You are not permitted access to this object - ~5-wages");
    // The refusal must also come when the table has an alias, is written with a backslash, stands
    // in the second half of a union or is the argument of a function.
    for (const char* text :
         {"select * from wages", "select w.pay_sum from wages w", "select * from wa\\ges custs2",
          "select cu_no from custs union select cu_no from wages",
          "select file_name(wages), pay_sum from wages"})
        EXPECT_EQ(ann->sql(text), "-1/0 ERROR  You are not permitted access to this object - wages") << text;
    EXPECT_TRUE(ann->sql("select size_of(:wages.pay_sum), pay_sum from wages").starts_with("-1/0 ERROR"));
    // Lists give no error for a refused table. They are empty, as for a table that doesn't exist.
    for (const odbc_op request :
         {odbc_list_tables, odbc_list_columns, odbc_list_statistics, odbc_list_primary_keys})
        EXPECT_EQ(ann->ask(request, ",,wages"), "");
    EXPECT_EQ(ann->ask(odbc_list_special_columns, ",,wages,R"), "");
    // Asked both ways round, with wages as the table that refers and as the one referred to.
    EXPECT_EQ(ann->ask(odbc_list_foreign_keys, ",,custs,,,wages") +
                  ann->ask(odbc_list_foreign_keys, ",,wages,,,custs"),
              "");
    // An alias is only a name: custs may be read under the file name of the refused table.
    EXPECT_EQ(ann->sql("select cu_no from custs wages2"), "1; 2");
}
