// Clients that send nonsense, leave, never end, or read what is being changed. ODBC_STORM says how many
// damaged requests are sent, ODBC_SEED which, and ODBC_STATEMENTS how many statements one session makes.
#include <filesystem>
#include <iterator>
#include <sstream>
#include <thread>

#include "language/keywords.h"
#include "lib/file_contents.h"
#include "lib/text.h"
#include "tests/select/sample_tables.h"
#include "tests/sql_server/sql_fixture.h"
#include "tests/support/storm_setting.h"

// Puts the server under strain and checks that it still answers, leaves nothing behind and gives
// whole records. Random bytes and damaged statements are drawn from one seeded dice, so a run can
// be repeated; after each of them the session must still answer a sound query. Other tests hang up
// in the middle of a sort, watch the open files and memory of a session's process, and read a
// table while a 4GL program deletes and inserts its records. What the server does in its own time
// is awaited with `wait_until`.
static std::string random_bytes(dice& random, int longest) {
    std::string bytes(random.between(0, longest), '\0');
    for (char& byte : bytes) byte = static_cast<char>(random.between(0, 255));
    return bytes;
}

// Sound statements with a few words changed get much further than random ones.
static std::string damaged_statement(dice& random) {
    // Signs stand apart because the text is split at white space: "sum ( or_qty * 2 )" gives six
    // words, each of which can be changed alone.
    static const char* const sound[] = {
        "select distinct c.cu_name , sum ( or_qty * 2 ) as n from {oj custs c left outer join orders o on "
        "c.cu_no = "
        "o.cu_no } where cu_since > {d '1980-01-01'} group by c.cu_name having count ( * ) > 0 order by 1 "
        "desc",
        "( select * from wages where pay_sum between -1 and 1000 or not cu_no in ( 1 , 2.5 ) ) union all "
        "select "
        "cu_no , or_qty / 0 from orders order by 2",
        "select cu_sales , cu_sales#3 , cu_sales [ cu_no ] , sub_string ( cu_name , 1 , 999 ) 'x' , "
        "max_value ( "
        "cu_name ) from custs where cu_name like 'A%' and sum_array ( cu_sales , 1 , 2 ) = 0 order by "
        "cu_sales#2",
        "select l.* , d = day_name ( today ) , fstr ( 1 , 2 , 3 ) from order_lines l , outer ( wide , wages "
        ") for update",
        "select abs ( pay_sum ) , concat ( 'a' , str ( 1 ) ) , julian ( 1 , 2 , pay_sum ) , min ( cu_no ) "
        "from wages",
    };
    // Each call draws a statement anew, so a word put in may come from quite another statement.
    const auto words_of = [&] {
        std::istringstream text(random.pick(sound));
        return std::vector<std::string>(std::istream_iterator<std::string>(text), {});
    };
    std::vector<std::string> words = words_of();
    // With no changes drawn, the statement goes out as it is.
    for (int changes = random.between(0, 3); changes > 0; --changes) {
        // The empty text takes a word away, the words of statements and verbs give a likely but
        // wrong order, and the long run of one sign tries deep nesting, long numbers and long
        // names.
        const std::string strangers[] = {"",
                                         random.pick(words_of()),
                                         random.pick(words_of()),
                                         random.pick(verb_table).text,
                                         random_bytes(random, 4),
                                         std::string(random.between(1, 600), random.pick("(9a-#."))};
        // A word that was taken away stays in the list as an empty one, so there is always
        // something to pick.
        std::string& word = words[random.between(0, static_cast<int>(words.size()) - 1)];
        // In one case of three the stranger goes behind the word, as in "order desc", else it
        // takes the word's place.
        word = (random.one_in(3) ? word + ' ' : "") + random.pick(strangers);
    }
    return joined(words, " ");
}

TEST_F(sql_server, answers_whatever_it_is_sent) {
    // The same sums are taken at the end, to prove that no request has changed a file.
    const std::string files = output_of("cksum *.dat *.idx wide");
    dice random(setting("ODBC_SEED", 1));
    const auto ann = log_in();
    for (int round = 0; round < setting("ODBC_STORM", 1500); ++round) {
        std::string sent = damaged_statement(random);
        if (random.one_in(4)) {
            // The operations begin above `odbc_disconnect`, which would end the session that all
            // the rounds share.
            const int operation = random.between(odbc_disconnect + 1, 21), statement = random.between(2, 6);
            // Half of these requests keep the damaged statement as their data, whatever the
            // operation; the others carry raw bytes, or two commas with up to three bytes behind.
            if (random.one_in(2))
                sent = random.one_in(2) ? random_bytes(random, 6000) : ",," + random_bytes(random, 3);
            // Column information comes as a row of replies up to an empty one. All must be read,
            // or the next request would take one of them for its own answer.
            odbc_reply reply = ann->request(operation, statement, sent);
            while (operation == odbc_column_info && !reply.data.empty()) reply = ann->reply();
            ann->request(odbc_fetch, statement);
        } else {
            ann->sql(sent);
        }
        // Besides showing that the session lives, this shows that requests and replies are still
        // in step. It stops at the first bad round, so the text shown is the one that did the
        // harm.
        ASSERT_EQ(ann->sql("select cu_name from custs where cu_no = 2"), "Baker")
            << sent << read_file("../messages");
    }
    for (int round = 0; round < 20; ++round) {
        sql_session stranger;
        // Rounds 0 and 10 ask for the seed and wait for the refusal. The other 18 connect without
        // asking and are gone before any answer is read.
        const bool waits = round % 10 == 0;  // a refusal takes its time
        if (waits) stranger.request(odbc_get_seed);
        stranger.send_bytes(
            odbc_client::message(odbc_connect, 0, "DSN=;UID=ann;PWD=" + random_bytes(random, 45)));
        if (waits) {
            EXPECT_EQ(stranger.reply().status, login_denied);
        }
    }
    EXPECT_EQ(output_of("cksum *.dat *.idx wide"), files);
}

TEST_F(sql_server, leaves_nothing_behind_a_client_that_goes_in_the_middle_of_a_sort) {
    const auto ann = log_in();
    // This union fails after its first half, so the check for an empty folder below also covers
    // what a failed statement might leave.
    EXPECT_NE(ann->sql("select cu_no from custs union select cu_no from gone"), "");
    // The answer to the first request tells that the second, which would take hours, is under way.
    ann->send_bytes(odbc_client::message(odbc_prepare) +
                    odbc_client::message(odbc_execute, ann->statement,
                                         "select distinct a.big_copy, c.big_copy from big a, big b, big c"));
    // The 2000 records taken three times make 8,000,000,000 combinations, so the sort cannot be
    // over before the client hangs up.
    EXPECT_EQ(ann->reply().status, 0);
    ann->hang_up();
    wait_until([&] { return sessions().empty() && std::filesystem::is_empty(folder + "/tmp"); });
}

TEST_F(sql_server, stays_level_over_many_statements) {
    const auto ann = log_in();
    // Ann's is the sole session, so the first entry is the process that serves her; this has to
    // follow the log-in.
    const std::string process = text_format("/proc/%d/", sessions().at(0).pid);
    const auto use_after = [&](int statements) {
        // A sorted join, a union that fails, a result of which one row is left unread and a
        // statement that is refused: each may leave something different behind.
        const char* const texts[] = {
            "select cu_name from custs c, orders o where c.cu_no = o.cu_no order by 1",
            "select cu_no from wages union select cu_no from gone", "select * from wages",
            "select no_such from wide"};
        for (int i = 0; i < statements; ++i) {
            const int statement = ann->new_statement();
            ann->request(odbc_execute, statement, texts[i % std::size(texts)]);
            ann->request(odbc_fetch, statement);
            EXPECT_EQ(ann->request(odbc_drop, statement).status, 0);
        }
        const std::string status = file_contents(process + "status").value();
        // `sizeof "RssAnon"` counts the closing zero, which makes 8, the length of "RssAnon:". The
        // pointer thus stands behind the colon, and atoi skips the blanks before the number.
        return std::pair(std::distance(std::filesystem::directory_iterator(process + "fd"), {}),
                         std::atoi(status.c_str() + status.find("RssAnon:") + sizeof "RssAnon"));
    };
    // The first hundred statements let caches and buffers reach their size. After that no file may
    // stay open, and with 1000 more statements the bound of 200 kilobytes allows about 0.2 for
    // each.
    const auto [files, kilobytes] = use_after(100);
    const auto [later_files, later_kilobytes] = use_after(setting("ODBC_STATEMENTS", 1000));
    EXPECT_EQ(later_files, files);
#ifndef __SANITIZE_ADDRESS__  // which keeps freed memory aside
    EXPECT_LT(later_kilobytes, kilobytes + 200);
#endif
}

TEST_F(sql_server, gives_eight_clients_whole_records_of_a_table_that_is_changed) {
    // Every fifth of the 2000 records is deleted and put back, 400 in a round, so 1600 are never
    // touched. The file "enough" is looked for only between rounds, when all records are back.
    write_file("changes.spl", firm_definitions + R"(
        FIELD i PIC 9(7)
        PROCEDURE main
          WHILE NOT file-exists("enough", 0)
            FOR i = 1 TO 400
              SET big-no = i * 5  GET big LOCK  DELETE big
            END-FOR
            FOR i = 1 TO 400
              SET big-no = i * 5  SET big-copy = big-no  INSERT big
            END-FOR
            MESSAGE "round"
          END-WHILE
        END-PROCEDURE)");
    std::thread changer(
        [&] { EXPECT_EQ(shell("zorcmp -lnw changes > rounds && zorspl -b 0 changes >> rounds"), 0); });
    // Readers that began while the program was still being compiled would meet a table at rest.
    wait_until([&] { return read_file("rounds").find("round") != std::string::npos; });
    std::vector<std::jthread> readers;
    for (int reader = 0; reader < 8; ++reader)
        readers.emplace_back([&, reader] {
            const auto ann = log_in(text_format(";HOST=desk%d", reader));
            int last = 0, untouched = 0;
            // Both fields must agree, or the record is a mixture, and the numbers must rise, so
            // none comes twice. A multiple of 5 may be missing, but the 1600 others may not.
            for (const text_row& row : ann->rows_of(odbc_execute, "select * from big order by big_no")) {
                EXPECT_TRUE(row[0] == row[1] && std::stoi(row[0]) > last) << row[0] << ' ' << row[1];
                last = std::stoi(row[0]);
                untouched += last % 5 != 0;
            }
            EXPECT_EQ(ann->failure, "");
            EXPECT_EQ(untouched, 1600);
        });
    // Clearing the vector joins the eight threads, so the changes go on until the last reader is
    // done. Only then may "enough" be written, without which the join below would never return.
    readers.clear();
    write_file("enough", "");
    changer.join();
    EXPECT_EQ(read_file("rounds").find("ERROR"), std::string::npos) << read_file("rounds");
}
