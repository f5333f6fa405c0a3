/*
 * Checks the row outputs, the removal of repeated rows and the rewriting of INPUTs. Rows are built
 * as plain strings whose bytes lie where the column offsets say, and go through the row_output
 * interface. The results are compared byte for byte, in files or in a collecting output. The file
 * tests work inside the fixture's directory, because the exported files are named without a
 * folder.
 */
#include <random>
#include <set>

#include "enquiry/runner/outputs/batch_queue.h"
#include "enquiry/runner/outputs/row_output.h"
#include "enquiry/runner/runner_texts.h"
#include "language/scanner.h"
#include "lib/file_contents.h"
#include "lib/scoped_value.h"
#include "lib/site/settings.h"
#include "lib/values/value_stack.h"
#include "tests/support/installation_fixture.h"

// Only points into the text, which must live until the row has been written.
static const std::uint8_t* as_row(const std::string& text) {
    return reinterpret_cast<const std::uint8_t*>(text.data());
}

namespace {

struct row_outputs : installation {
    const std::filesystem::path started_in = std::filesystem::current_path();
    // A record has 14 bytes: the name at 0 to 5 and two amounts of 4 digits at 6 and 10, the last
    // digit a decimal. So 00151234 reads as 1.5 and 123.4.
    const xtr_columns columns{{.name = "name", .desc = 6, .length = 6},
                              {.name = "amount",
                               .occurs = 2,
                               .desc = make_desc(fd_digits, 3, 1),
                               .length = 4,
                               .type = column_type::numeric,
                               .offset = 6}};

    void SetUp() override {
        installation::SetUp();
        hooks.texts = runner_texts;
        std::filesystem::current_path(directory);
    }
    void TearDown() override {
        std::filesystem::current_path(started_in);
        installation::TearDown();
    }
    static void write_rows(const std::unique_ptr<row_output>& output) {
        // What follows byte 14 belongs to no column and must show up in no output.
        for (const std::string row : {" a\"b, 00151234hidden", "      00000010hidden"})
            output->write(as_row(row));
        output->finish();
    }
};

}  // namespace

TEST_F(row_outputs, hold_the_visible_columns_and_commas_never_part_a_number) {
    // With this setting the bars give 1,5 while the commas must still give 1.5.
    const scoped_value decimal_comma(dec_point, ',');
    write_rows(make_extern(columns, separated_by::commas, "some/where/sales.enq"));
    // The inner quote is doubled, trailing blanks go, and an empty name keeps one blank.
    EXPECT_EQ(file_contents("sales.prn"), "\" a\"\"b,\",1.5,123.4\r\n\" \",0.0,1.0\r\n");
    write_rows(make_extern(columns, separated_by::bars, "sales"));
    EXPECT_EQ(file_contents("sales.txt"), " a\"b,|1,5|123,4\r\n |0,0|1,0\r\n");

    std::string name;
    write_rows(make_xtr(columns, name));
    // Steps over the heading, 332 bytes for these two columns. The rows follow in full length with
    // nothing between them.
    EXPECT_EQ(file_contents(name)->substr(12 + 2 * 160), " a\"b, 00151234      00000010");
}

TEST_F(row_outputs, a_file_that_cannot_be_made_or_written_ends_the_run) {
    // The link can be opened but refuses what is written, while the folder fails at opening, so
    // both messages are reached.
    std::filesystem::create_symlink("/dev/full", "full.txt");
    std::filesystem::create_directory("folder.txt");
    for (const char* const name : {"full", "folder"})
        EXPECT_EQ(end_status([&] { write_rows(make_extern(columns, separated_by::bars, name)); }), -1);
    EXPECT_EQ(messages, (std::vector<std::string>{"Error writing to 'full.txt' (errno=28)",
                                                  "Can't create 'folder.txt' (errno=21)"}));
}

namespace {

struct collected_rows : row_output {
    std::vector<std::string> rows;
    int finished = 0;
    void write(const std::uint8_t* row) override { rows.emplace_back(text_view(row, 602)); }
    void finish() override { ++finished; }
};

}  // namespace

TEST(distinct_rows, keeps_each_first_row_in_its_place_however_little_memory_there_is) {
    // The three digits at the end of a row fall into both columns, one into the first and two into
    // the second, so comparing one column alone would not do.
    const xtr_columns columns{{.desc = 600, .length = 600},
                              {.occurs = 2, .desc = 1, .length = 1, .offset = 600}};
    // Up to 200 different rows of 602 bytes make about 120,000 bytes: too much for the first size,
    // little for the second.
    for (const std::size_t memory : {10'000, 1'000'000}) {
        collected_rows result;
        const auto output = distinct_rows(columns, result, memory);
        std::vector<std::string> expected;
        std::set<std::string> seen;
        // The fixed seed gives both sizes the same rows.
        std::mt19937 random(1);
        for (int i = 0; i < 500; ++i) {
            const std::string row = std::string(599, 'x') + std::to_string(100 + random() % 200);
            if (seen.insert(row).second) expected.push_back(row);
            // The number behind the record differs each time and must not make a repeated row look
            // new.
            output->write(as_row(row + std::to_string(i)));
        }
        output->finish();
        EXPECT_TRUE(result.rows == expected) << memory;
        EXPECT_EQ(result.finished, 1);
    }
}

TEST(rewrite_query, puts_the_answers_in_place_of_the_inputs_and_leaves_the_rest) {
    const scoped_value parameters(gw_argc, gw_keep_parameters);
    std::vector<std::string> arguments{"first"};
    const std::string text = rewrite_query(
        "# 1 \"sales.enq\"\n"
        "select a = input date \"When\" b = INPUT help is 'No \"input\"' justify 4\n"
        "  upper-case\n"
        "  prompt is \"Who\" from orders // input \"not asked\"\n"
        "where c = $1 and d in (input \"1\", input \"2\", input \"3\") and e = \"input\"\n"
        "format is rpt detail print a pic zz,zz9.99 input \"x\"\n",
        {{"21-JUN-2000", true}, {"6\" nail", false}, {"O'Hara", false}, {"5' 6\"", false}, {"a\\", false}},
        arguments);
    // The help text is not taken for the prompt, and an INPUT over three lines leaves its line
    // ends, so later lines keep their numbers. The inputs in the remark and after FORMAT stay.
    EXPECT_EQ(text,
              "select a = 21-JUN-2000 b = '6\" nail'\n"
              "\n"
              " from orders // input \"not asked\"\n"
              "where c = $1 and d in (\"O'Hara\", $2, $3) and e = \"input\"\n"
              "format is rpt detail print a pic zz,zz9.99 input \"x\"\n");
    // One answer has both kinds of quotes and the other a backslash, so neither fits a literal;
    // they become $2 and $3 behind the argument already there.
    EXPECT_EQ(arguments, (std::vector<std::string>{"first", "5' 6\"", "a\\"}));
}
