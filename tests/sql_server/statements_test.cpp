// Statements: their results, their errors and their lives.
#include <csignal>

#include "tests/select/reference_rows.h"
#include "tests/sql_server/sql_fixture.h"
#include "tests/support/storm_setting.h"

// Sends SQL text to the fixture's server through an ODBC client session and compares the rows,
// column names and error texts that come back. Plain checks go through `sql`, which folds rows and
// failure into one string; tests that need several statements at once pass handles from
// `new_statement` to `request` and fetch row by row. Later tests compare generated statements with
// a reference database, and kill the file server in the middle of a fetch. Rows arrive with the
// fetches that follow an execute, so the order of requests on a handle matters.
TEST_F(sql_server, gives_columns_in_the_order_of_the_select_list) {
    write_file("parts.txt", "a|b|c|7\n");
    // Columns are divided by '|' and rows by "; ". The quantities 2 and 9999 thus give big_qty 200
    // and 999900, in ascending order, and `idx(2, 7, -cu_no)` picks its second value, so that of
    // customers 1 and 2 only -2 is below -1.
    const struct {
        const char *text, *rows, *names;
    } cases[] = {
        {"(SELECT cu_name,\r\ncu_no FROM custs WHERE cu_since>{d '1990-01-01'})", "Abel|1", "cu_name cu_no"},
        {"select c.cu_no, or_qty*100 as big_qty, cu_since 'Since' from custs c, orders o where "
         "c.cu_no=o.cu_no "
         "order by big_qty",
         "1|200|45349; 1|999900|45349", "cu_no big_qty Since"},
        {"select * from wages, orders where or_qty = 2", "1|999999999999|11|1|2; 2|5|11|1|2",
         "cu_no pay_sum or_no cu_no or_qty"},
        {"select cu_sales#3, cu_no from custs where cu_sales#03 < 20 order by cu_sales#003", "-4|2; 12.5|1",
         "cu_sales#3 cu_no"},
        {"select cu_sales from custs where cu_sales[3] < 0", "0|0|-4|0|0|0|0|0|0|0|0|0",
         "cu_sales#01 cu_sales#02 cu_sales#03 cu_sales#04 cu_sales#05 cu_sales#06 cu_sales#07 cu_sales#08 "
         "cu_sales#09 cu_sales#10 cu_sales#11 cu_sales#12"},
        {"select p.* from parts_list p where ln_parts#02 = 'b' order by 4", "a|b|c|7",
         "ln_parts#1 ln_parts#2 ln_parts#3 ln_no"},
        {"select sum_array(cu_sales, 1, 12) s, cu_since d from custs order by d", "-4|31046; 12.5|45349",
         "s d"},
        {"select pay_sum * pay_sum as p from wages where cu_no = 2 or pay_sum < 0", "25", "p"},
        {"select pay_sum / (cu_no - 1) as p from wages where cu_no > 1", "5", "p"},
        {"select -cu_no as m, -1 n from custs where idx(2, 7, -cu_no) < -1 and cu_no not in (4, -cu_no)",
         "-2|-1", "m n"},
        {"select cu_name, '' t from custs where ''<>cu_name and cu_name <> '' and cu_name like 'A%'", "Abel|",
         "cu_name t"},
        {"select * from wages order by pay_sum for update", "2|5; 1|999999999999", "cu_no pay_sum"},
        {"select cu_name, o.or_no from {oj custs c left outer join orders o on c.cu_no = o.cu_no} where "
         "o.or_no = 10",
         "Abel|10", "cu_name or_no"},
        {"select cu_name, o.or_no from {oj custs c left outer join orders o on c.cu_no = o.cu_no} order by 2",
         "Baker|0; Abel|10; Abel|11", "cu_name or_no"},
        {"select count(*), max(cu_name) from custs", "2|Baker", "Calc1 Calc2"},
        {"select upper_case(concat('a text that is just forty letters long: ', cu_name)) t from custs where "
         "cu_no = 1",
         "A TEXT THAT IS JUST FORTY LETTERS LONG: ABEL", "t"},
        {"select idx(cu_no, 'S', 'low') k, idx(cu_no, 5, 2.75) v from custs order by v", "low|2.75; S|5",
         "k v"},
        {"select cu_no from custs where date_time(cu_since, 0, 0) between {d '1985-01-01'} and {d '1990-01-01'}",
         "2", "cu_no"},
        {"select cu_since from custs where cu_no = 2 union select cu_since + 1 from custs where cu_no = 1",
         "31046; 45350", "cu_since"},
    };
    const auto ann = log_in();
    // The names must be asked for after the rows, because `column_names` takes no text and speaks
    // of the statement just executed.
    for (const auto& [text, rows, names] : cases) {
        EXPECT_EQ(ann->sql(text), rows) << text;
        EXPECT_EQ(ann->column_names(), names) << text;
    }
    // In the rows a date is a plain day number such as 45349. That it is a date shows in the
    // column's description alone, so this is compared apart, and under an alias.
    ann->sql("select cu_since as d from custs");
    const result_column date = ann->columns(ann->statement).at(0);
    EXPECT_EQ(std::tuple(date.type, date.desc, date.width), std::tuple(column_type::date, 0x2640, 8));
}

// A failed statement must not spoil the session, so after every error the same session has to
// answer a sound statement.
TEST_F(sql_server, answers_an_error_and_goes_on) {
    // It grows by two characters from 41 to 4001, which makes a set of 1981 numbers. It must be
    // refused for its size, as is the short statement with 5000 blanks behind it.
    std::string long_set = "select cu_no from custs where cu_no in (1";
    while (long_set.size() < 4000) long_set += ",1";
    // Several errors come from the data and not from the text: customer 1 makes `cu_no - 1` zero,
    // which is a bad subscript and a bad divisor, and the pay of 999999999999 is too large when
    // squared or put into a column made for cu_no. Error texts write names with hyphens, so or_no
    // appears as or-no.
    const std::pair<std::string, std::string> cases[] = {
        {"", "No statement passed"},
        {"update custs set cu_no = 1", ""},
        {"select cu_no from custs" + std::string(5000, ' '), "Query is too large"},
        {"select cu_no from custs)", "Syntax error ')'"},
        {"select cu_no from nothing", "ERROR  Table not defined - nothing"},
        {"select x.cu_no from nothing x", "ERROR  Object not defined in dictionary - nothing"},
        {"select x.or_no from custs x", "ERROR  Column not in table - or-no"},
        {"select * from custs, orders custs", "ERROR  Table name already defined - custs"},
        {"select cu_no from custs where date_time(cu_since, 0, 1) > cu_since",
         "ERROR  A DATE counts days, a DATE-TIME seconds - cu-since"},
        {"select cu_no from custs where date_time(cu_since, 0, 1) > system_time - 3600",
         "ERROR  DATE-TIME and LOCAL-DATE-TIME differ by the time zone - 3600"},
        {"select (((no_such from custs", "ERROR  Field not defined - no-such"},
        {"select cu_no as cu_name from custs", "ERROR  Defined field is present in Object/s - cu-name"},
        {"select cu_name || 'x' from custs", "ERROR  Field not defined - ||"},
        {"select cu_sales#13 from custs", "ERROR  Invalid subscript amount - cu-sales#13"},
        {"select cu_no#1 from custs", "ERROR  Field not subscripted - cu-no#1"},
        {"select if_then_else(1 = 1, 2, 3) from custs", "ERROR  Field name expected - if_then_else"},
        {"select 1 + (attach) from custs", "FATAL  Function not implemented - attach"},
        {long_set + ")", "Query is too large"},
        {"select * from wide a, wide b", "Row too large"},
        {"select cu_no from gone", "OPEN gone - I/O error 2"},
        {"select cu_sales[cu_no - 1] from custs", "Subscripting error - cu-sales[0]"},
        {"select sleep(100) from custs", "Function unknown - code = 80"},
        {"select pay_sum * pay_sum as p from wages", "Value too large for column - p"},
        {"select pay_sum / (cu_no - 1) as p from wages", "Division by zero"},
        {"select cu_no from wages where pay_sum % (cu_no - 1) = 0", "Division by zero"},
        {"select cu_no from custs union select pay_sum from wages", "Value too large for column - cu_no"},
    };
    const auto ann = log_in();
    for (const auto& [text, error] : cases) {
        // `ask` puts the rows before the failure, so a text that begins with "-1/0 " also proves
        // that no row came first.
        EXPECT_EQ(ann->sql(text), "-1/0 " + error) << text;
        EXPECT_EQ(ann->sql("select cu_name from custs where cu_no = 1 + 1"), "Baker") << text;
    }
    // Here the error comes late: both rows of the first select are delivered before the second
    // one's file is found missing. The failure follows the rows without a divider, "2" and then
    // "-1/2", and its value is now the error number.
    EXPECT_EQ(ann->sql("select cu_no from custs union all select cu_no from gone"),
              "1; 2-1/2 OPEN gone - I/O error 2");
    // A fetch after such a failure gives the error again, not an end of rows that would make the
    // result look complete.
    EXPECT_EQ(ann->request(odbc_fetch, ann->statement).value, ENOENT);
    // A statement that fails at once leaves no rows and nothing of the former error, so a fetch
    // finds the end.
    ann->sql("select");
    EXPECT_TRUE(ann->request(odbc_fetch, ann->statement).is_end());
}

// Three results over the same 2000 records are read in step, so a position, sort or buffer shared
// between statements would show as a wrong number.
TEST_F(sql_server, keeps_its_statements_apart) {
    const auto ann = log_in();
    const int up = ann->new_statement(), down = ann->new_statement(), sorted = ann->new_statement();
    // Makes one number of a reply: the row's first four bytes, high byte first, or the negated
    // value when the fetch failed. Record numbers start at 1, so zero or less means that there was
    // no row. The status has to be looked at first, since a failed reply need not hold four bytes.
    const auto next = [&](int statement) {
        const odbc_reply row = ann->request(odbc_fetch, statement);
        return row.status != 0 ? -row.value
                               : int(get_be32(reinterpret_cast<const std::uint8_t*>(row.data.data())));
    };
    EXPECT_TRUE(ann->columns(up).empty());
    ann->request(odbc_execute, up, "select big_no from big");
    ann->request(odbc_execute, down, "select big_no from big order by big_no desc");
    ann->request(odbc_execute, sorted, "select big_copy from big order by big_copy");
    for (int row = 1; row <= 300; ++row) {
        // Row 1 expects 1, 2000, 1 and row 300 expects 300, 1701, 300. The braces make the three
        // fetches run from left to right, and the parentheses keep their commas from dividing the
        // macro's arguments.
        ASSERT_EQ((std::vector{next(up), next(down), next(sorted)}), (std::vector{row, 2001 - row, row}));
        // Now and then the session's own statement runs another sort, which must not move the
        // three that are half read.
        if (row % 100 == 0) ann->sql("select big_copy from big where big_no < 9 order by 1");
    }
    // Closing ends the result but keeps the handle: a fetch finds no more rows, and a new execute
    // starts again at the first. Dropping gives up the handle itself, may be repeated without an
    // error, and makes a later execute fail.
    EXPECT_EQ(ann->request(odbc_close, up).status, 0);
    EXPECT_EQ(next(up), -odbc_no_more_rows);
    EXPECT_EQ(ann->request(odbc_execute, up, "select big_no from big").status, 0);
    EXPECT_EQ(ann->request(odbc_drop, down).status, 0);
    EXPECT_EQ(ann->request(odbc_drop, down).status, 0);
    EXPECT_EQ(ann->request(odbc_execute, down, "select").data, "Internal error - lost statement");
    // `up` has begun anew, `down` fails with the value 0, and `sorted` goes on behind its 300 rows
    // as if nothing had happened.
    EXPECT_EQ((std::vector{next(up), next(down), next(sorted)}), (std::vector{1, 0, 301}));
}

// SELECT_STORM says how many databases are tried, SELECT_SEED the seed of the first.
TEST_F(sql_server, delivers_the_rows_that_sqlite_does) {
    const int first = setting("SELECT_SEED", 1);
    // With SELECT_SEED 7 and SELECT_STORM 3 the seeds 7, 8 and 9 are tried. A failure ends the
    // loop only after all statements of that seed have run.
    for (int seed = first; seed < first + setting("SELECT_STORM", 4) && !HasFailure(); ++seed) {
        // The tables and the statements are drawn from the same dice, so the seed alone brings
        // back a failing case, as long as the order of the draws stays the same.
        dice random(seed);
        sample_tables tables = make_sample_tables(random);
        // The type has to change before the definitions, the files and the reference are made from
        // the tables, or they would not agree.
        for (sample_table& table : tables)
            if (table.file_type == 'M') table.file_type = 'I';
        // All seeds use the same data directory, so the files of the one before must go first.
        shell("rm -f t[a-d] t[a-d].*");
        run_4gl(object_definitions(tables) + fill_procedure(tables) +
                    "PROCEDURE main DO fill-tables END-PROCEDURE\n",
                "own");
        const reference_database reference(tables);
        // The log-in follows the program, so that the session begins when the dictionary and the
        // files of this seed are complete.
        const auto ann = log_in(";DNO=1");
        for (int count = 0; count < 150; ++count) {
            const random_select statement = make_random_select(random, tables, select_dialect::sql);
            const std::vector<text_row> rows = ann->rows_of(odbc_execute, statement.text);
            // The sum is empty only if the server reported no failure and the rows agree with the
            // reference.
            EXPECT_EQ(ann->failure + reference.difference(statement, rows), "")
                << "seed " << seed << ": " << statement.text << '\n'
                << statement.reference;
        }
    }
}

TEST_F(sql_server, mixes_up_no_files_when_it_has_lost_a_file_server) {
    // The GET stands behind a condition that is never true. The program can thus enter `far` into
    // the dictionary without reaching for the file server, which is started afterwards.
    run_4gl(
        "FIELD big-no PIC 9(7)  FIELD big-copy PIC 9(7)  OBJECT far TYPE ISAM FILE 'localhost:big' RECORD "
        "big-no "
        "big-copy END-RECORD KEY big-no UNIQUE  PROCEDURE main IF 1 = 2 THEN GET far END-IF END-PROCEDURE",
        "own");
    ASSERT_EQ(shell("chmod a+w big.* && zorserver $PWD >> ../messages 2>&1"), 0);
    const auto ann = log_in(";DNO=1");
    const int first = ann->new_statement(), second = ann->new_statement();
    // One row is fetched from each, so both statements have the remote file open, with rows still
    // to come, when the server dies.
    for (const int statement : {first, second}) {
        EXPECT_EQ(ann->request(odbc_execute, statement, "select big_no from far").data, "");
        EXPECT_EQ(ann->request(odbc_fetch, statement).status, 0);
    }
    const std::vector<utab_entry> all = read_session_table().value();
    // The ODBC session itself must live on, for its behaviour after the loss is the subject.
    // Entries with pid 0 are passed over because kill(0, ...) would hit the test's own process
    // group.
    for (const utab_entry& entry : all)
        if (entry.pid != 0 && entry.program != "TALVEN ODBC") kill(entry.pid, SIGKILL);
    odbc_reply last;
    // Rows that were under way before the kill may still arrive, so it reads until a fetch fails
    // and then checks that the cause was the server and not the end of the rows.
    while ((last = ann->request(odbc_fetch, first)).status == 0) {
    }
    EXPECT_TRUE(last.data.starts_with("SERVER ")) << last.data;

    // On the new connection these have the handles that the two had before.
    ann->request(odbc_execute, first, "select a.big_no from far a, far b");
    EXPECT_EQ(ann->request(odbc_fetch, first).status, 0);
    // The old statement has to fail although its handle numbers are valid again, since they now
    // belong to the files of `first`.
    EXPECT_NE(ann->request(odbc_fetch, second).status, 0);
    // Closing it must not close those files either, which the next fetch from `first` proves.
    ann->request(odbc_close, second);
    EXPECT_EQ(ann->request(odbc_fetch, first).status, 0);
    shell("zorserver -s 2> /dev/null");
}
