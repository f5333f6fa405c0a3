// The where editor, its grid, the expression wizard and the calculation form on a terminal.
#include "tests/builder/builder_fixture.h"

// Keys, and a text that they bring; with a leading '!' one that they take away.
using dialogue = std::vector<std::pair<std::string, std::string>>;

struct wizards_test : builder_test {
    static void talk(terminal& user, const dialogue& steps) {
        for (const auto& [typed, awaited] : steps) {
            if (awaited.starts_with('!'))
                leave(user, typed, awaited.substr(1));
            else
                press(user, typed, awaited);
        }
    }

    static void open_grid(terminal& user) {
        talk(user, {{"", main_screen}, {"w", "Fld~Where"}, {"w", "Criteria1"}});
    }

    // The text of the saved enquiry, with one blank between its words.
    std::string saved(terminal& user) const {
        user.wait_for(main_screen);
        std::istringstream words(save(user));
        std::string text;
        for (std::string word; words >> word;) text += word + ' ';
        return text;
    }

    std::string rows() const {
        book.write_file("rows.enq", file().substr(0, file().find("format is")) + "format is external\n");
        run_enquiry("-b rows.enq");
        return book.run("tr -d '\\r' < rows.txt");
    }

    const std::string enter = keys::enter, cancel = keys::cancel;
};

#define EXPECT_HOLDS(text, piece) EXPECT_PRED_FORMAT2(testing::IsSubstring, piece, text)

TEST_F(wizards_test, the_editor_takes_fields_from_its_list_and_refuses_errors) {
    terminal user = open("select town from c = customers\n");
    talk(user, {{"", main_screen},
                {"w", "*c.town"},
                {"f" + keys::down + "s", "*c.cust-no"},
                {keys::down + "c" + keys::down + ">" + keys::finish, "*>"},
                {"a", "End of text"},
                {enter, "Errors found in expression"},
                {enter + "c" + keys::down + keys::down + keys::down + "1002" + keys::finish, "1002"},
                {cancel, "Save changes ?"},
                {"y", "!Fld~Where"}});
    EXPECT_HOLDS(saved(user), "where c.cust-no > 1002 ");
}

TEST_F(wizards_test, what_does_not_fit_stays_as_it_is) {
    std::string ten_lines = "select town from customers where\ncust-no > 0\n";
    for (int line = 1; line < 10; line++) ten_lines += "and cust-no > 0\n";
    terminal first = open(ten_lines);
    talk(first, {{"", main_screen}, {"w", "lines exceed the limit"}});

    terminal second = open("select town from customers where not (cust-no = 1 and town = \"York\")\n");
    talk(second, {{"", main_screen},
                  {"w", "Fld~Where"},
                  {"w", "too complex"},
                  {enter, "Fld~Where"},
                  {"a", "!Fld~Where"}});
    EXPECT_HOLDS(saved(second), "where not (cust-no = 1 and town = \"York\" ) ");

    terminal third = open(ten_lines.substr(0, ten_lines.rfind("and")));
    open_grid(third);
    talk(third, {{"n", "Relationship"},
                 {"l", "Literal Value"},
                 {"vx" + enter, "Criteria1"},
                 {"a", "Too many criterias."},
                 {enter + "d", "!LIKE"},
                 {"a", "!Criteria1"}});
}

TEST_F(wizards_test, between_in_and_abs_with_go_back) {
    terminal user = open("select quantity from order-lines\n");
    open_grid(user);
    talk(user, {{"n", "Relationship"},
                {"g", "Criteria1"},  // Go Back at the first menu leaves
                {"nbv1.5" + enter, "please enter numeric value."},
                {enter + "3" + enter, "BETWEEN 3 AND"},
                {"g", "INPUT VALUE"},
                {enter, "BETWEEN 3 AND"},  // the old value was offered
                {"elv2" + enter + "op", "AND ( 2 +"},
                {"gg", "Right-Bracket"},
                {"omua", "Field  or"},
                {cancel + "av-3" + enter, "( 2 * ABS ( -3 )"},
                {"re", "Criteria1"},
                {"nniv", "IN  (  VALUE"},
                {"v9" + enter + "dv", "IN  (  VALUE"},
                {"v4" + enter + "vev2" + enter + "opv3" + enter + "e", "( 2 + 3 )"},
                {"a", "[AND].."},
                {keys::right + "nre", "Literal Value"},
                {"v10" + enter + "a", "!Criteria1"}});
    EXPECT_HOLDS(
        saved(user),
        "( ( quantity BETWEEN 3 AND ( 2 * ABS ( -3 ) ) ) AND ( quantity NOT IN { 4, ( 2 + 3 ) } ) ) OR "
        "( quantity = 10 )");
    EXPECT_EQ(rows(), "6\n10\n");
}

TEST_F(wizards_test, substring_concat_and_input_with_go_back) {
    terminal user = open("select town from customers\n");
    open_grid(user);
    talk(user, {{"nbus", "   FROM:"},
                {"a", "Need finish all the entry."},
                {enter + "svH,ul'l" + enter + "fv1" + enter + "tv3" + enter + "a", "AND"},
                {"g", "STRING: \"H,ul'l\""},
                {"auo", "STRING ,"},
                {"a", "please select STRING."},
                {enter + "sv'\"x" + enter, "both kinds of quotes"},
                {enter + "Le" + enter + "sfsa", "Criteria1"},
                {"nnli" + enter, "Please enter prompt"},
                {enter + "Not in" + enter + enter + "u" + enter + "5" + enter, "Criteria1"},
                {"a", "!Criteria1"}});
    EXPECT_HOLDS(saved(user),
                 "( ( town BETWEEN SUBSTRING ( \"H,ul'l\", 1, 3) AND CONCAT ( \"Le\", town ) ) AND "
                 "( town NOT LIKE INPUT ALPHA uppercase right-justify 5 prompt is \"Not in\" ) )");
    EXPECT_HOLDS(run_enquiry("-b test.enq; true"), "INPUT can't be answered in batch");  // so it was compiled
}

TEST_F(wizards_test, an_empty_text_becomes_a_blank) {
    terminal user = open("select town from customers\n");
    open_grid(user);
    talk(user, {{"nrev\"\"" + enter, "Criteria1"}, {"a", "!Criteria1"}});
    EXPECT_HOLDS(saved(user), "( town = \" \" )");
}

TEST_F(wizards_test, a_part_of_a_cell_is_corrected_or_deleted) {
    terminal user =
        open("select cust-no from customers where cust-no > 1 and cust-no < 5 and cust-no <> 3\n");
    open_grid(user);
    talk(user, {{enter, "Select Expresstion"},
                {keys::down + enter, "INPUT VALUE"},
                {"<= 1002" + enter, "!Select Expresstion"},
                {"d", "Select Expresstion"},
                {"d", "!Select Expresstion"},
                {cancel, "Save changes ?"},
                {"y", "!Criteria1"}});
    saved(user);
    EXPECT_EQ(rows(), "1001\n1002\n");
}

TEST_F(wizards_test, calculations_and_inputs_come_from_the_form) {
    terminal user = open("select stock from items where item-no = \"D-450\"\n");
    talk(user, {{"", main_screen},
                {"s", "OBJECTS"},
                {"cstock" + enter, "Field 'stock' is not a calculation"},
                {enter + "cselect" + enter, "Invalid name"},
                {enter + "Twice" + enter + "x" + enter, "Enter C or I only"},
                {enter + enter, "Calculation wizard ?"},
                {"ynefsomv2" + enter + "e", "!CALCULATION"},
                {"cwho" + enter + "i" + enter + "q" + enter, "Type not in allowed set"},
                {enter + "a" + enter + "Who" + enter + "u" + enter + "-3" + enter, "Invalid length"},
                {enter + keys::up + "l" + enter + "8" + enter, "!CALCULATION"},
                {cancel, "!OBJECTS"}});
    EXPECT_HOLDS(saved(user),
                 "twice = stock * 2 who = input alpha lowercase justify 8 prompt is \"Who\" from");
}
