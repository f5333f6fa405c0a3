// The builder's main screen, and the editors that its menus open: what the user does there ends up in the
// file.
#include <algorithm>
#include <iterator>
#include <set>

#include "tests/builder/builder_fixture.h"
#include "tests/support/screen_changes.h"

using namespace keys;

namespace {

// One case for check: the text put into test.enq, the keys to type with what each must bring up,
// and a fragment that the saved file must hold. The fragment does double duty, since its words
// also count as permitted ones.
struct editing {
    std::string enquiry;
    std::vector<std::pair<std::string, std::string>> steps;  // keys, and the text that they bring
    std::string saved;                                       // a part of the file
};

struct editors : builder_test {
    // Turns each character that is no letter, digit or hyphen into a blank and splits at the
    // blanks, so that layout, quotes and operators drop out: "cust-no" stays one word, while
    // "zz9.99" becomes zz9 and 99. The set is sorted, as std::ranges::includes needs it, and
    // forgets how often and in which order the words came.
    static std::set<std::string> words_of(std::string text) {
        // The cast matters because isalnum is undefined for a negative char, which a letter beyond
        // ASCII can be. The loop changes the method's own copy of the text.
        for (char& letter : text)
            if (!std::isalnum(static_cast<unsigned char>(letter)) && letter != '-') letter = ' ';
        std::istringstream words(text);
        return {std::istream_iterator<std::string>(words), {}};
    }

    // After the steps the main screen must be on top again, and nothing else may have come into the file.
    void check(const std::vector<editing>& cases) {
        for (const editing& each : cases) {
            SCOPED_TRACE(each.saved);
            // Each case overwrites test.enq and starts its own builder, so no case builds on the
            // one before it.
            terminal user = open(each.enquiry);
            user.wait_for(main_screen);
            for (const auto& [typed, awaited] : each.steps) press(user, typed, awaited);
            // Types cancel and expects the question about changes, which is why the steps must
            // lead back to the main screen and must really have changed something.
            const std::string text = save(user);
            EXPECT_NE(text.find(each.saved), std::string::npos) << text;
            run_enquiry("-bc test");
            // A converted list gets a whole layout whose words are neither in the enquiry nor in
            // the fragment, so the comparison of words below would fail for it. The case that
            // converts to a report therefore ends with the search for its fragment.
            if (each.saved.find("format is rpt") != std::string::npos) continue;  // a whole report came
            // The builder may write a format clause that the enquiry didn't have, hence the three
            // added words. The blank before them keeps "format" from growing together with the
            // last word of the fragment, and the line end of the enquiry does the same for the
            // first one.
            const std::set<std::string> known = words_of(each.enquiry + each.saved + " format is lst");
            // This works in one direction: a word in the file that is in neither source fails the
            // case, but a word that went missing does not. A loss is noticed only if the fragment
            // covers it, so a case about removal needs a fragment that spans the gap, such as
            // "cust-name\nfrom" after town was taken out.
            EXPECT_TRUE(std::ranges::includes(known, words_of(text))) << text;
        }
    }
};

const std::string towns = "select cust-no cust-name town from customers\n";
const std::string prices = "select item-no price from items\n";
const std::string main_menu = "Comment  Edit";

}  // namespace

TEST_F(editors, fields_are_selected_and_deselected) {
    // One dictionary object under two aliases, so that both offer the same field names. A field
    // taken from b then goes through a form where it may get a name of its own, and the file must
    // say which alias it belongs to.
    const std::string twice = "select a.cust-no from a = customers, b = customers\n";
    // Enter in the right-hand list turns a field on or off. In the first case the star stands for
    // all fields; two steps down lead to town, and deselecting it leaves the other two written out
    // by name. In the cases with "Please select:" one step down leads from items to the entry for
    // calculations, and r removes the first of them: of price = 1 and stock = 2 only the second
    // remains. The last case with aliases shows that the keyword select is refused as a name and
    // that other is then taken.
    check({
        {"select * from customers order by town\n",
         {{"s", "OBJECTS"}, {right + down + down + enter + cancel, main_menu}},
         "select\n\tcust-no\n\tcust-name\nfrom\n\tcustomers\nformat"},
        {"select cust-name from customers orders\n",
         {{"s", "OBJECTS"}, {down + right + down + enter, "* ordered-on"}, {cancel, main_menu}},
         "\tcust-name\n\tordered-on\n"},
        {"select item-no price * 2 from items\n",
         {{"", "<expr 1>"},
          {"s", "OBJECTS"},
          {down + right + enter, "Please select:"},
          {"r" + cancel, main_menu}},
         "select\n\titem-no\nfrom"},
        {twice,
         {{"s", "b (customers)"},
          {down + right + down + enter, "Ask for Calculation"},
          {"n\ry\r", "Accept"},
          {"a", "* cust-name"},
          {cancel, main_menu}},
         "\ta.cust-no\n\tb.cust-name\n"},
        {twice,
         {{"s", "OBJECTS"},
          {down + right + down + enter, "Ask for Calculation"},
          {"\r\rselect\r", "Invalid name"},
          {"\rother\r", "Accept"},
          {"a" + cancel, main_menu}},
         "\tother = b.cust-name\n"},
        {"update items set price = 1 stock = 2\n",
         {{"s", "OBJECTS"}, {down + right + enter, "Please select:"}, {"r" + cancel, "Fields Comment"}},
         "set\n\tstock = 2\n"},
    });
}

TEST_F(editors, field_lists_take_fields_at_their_insertion_point) {
    // In the first case the insertion point starts behind both entries; right, up, up puts it
    // before cust-no, and left leads back to the selected fields. Two steps down reach town, which
    // goes in descending at the front. Two steps up reach cust-no again, and enter on a field
    // already in the list takes it out, which leaves town and cust-name. In the second case cancel
    // at the question for the direction adds nothing. In the last one cust-name is chosen before
    // cust-no, and the field order keeps that sequence.
    check({
        {towns + "order by cust-no cust-name\n",
         {{"o", "<New Field>"},
          {right + up + up + left + down + down + enter, "Descend"},
          {"d", "*town"},
          {up + up + enter + cancel, main_menu}},
         "order by town descending cust-name\n"},
        {towns + "order by town\n",
         {{"o", "<New Field>"}, {enter, "Descend"}, {cancel + cancel, main_menu}},
         "order by town\n"},
        {towns + "order by town descending\n",
         {{"o", "<New Field>"},
          {down + down + enter + enter, "Descend"},
          {"a", "*town"},
          {cancel, main_menu}},
         "order by town\n"},
        {"select town count(*) from customers\n",
         {{"g", "GROUP BY"},
          {enter + cancel + "h", "HAVING CONDITIONS"},
          {"ccount(*) > 0 1" + finish, "Errors found in expression"},
          {enter + "ccount(*) > 0" + finish, main_menu}},
         "group by town\nhaving\n\tcount(*) > 0\n"},
        {towns,
         {{"ru", "Unique on"},
          {enter + cancel + "d", "Field order"},
          {down + enter + up + enter + cancel, "Report Menu"},
          {"p", "Page break on"},
          {down + down + enter + cancel + cancel, main_menu}},
         "unique record on cust-no\nfield order is cust-name cust-no\nnew page on town\n"},
    });
}

TEST_F(editors, the_field_form_stores_what_its_category_offers) {
    // The field with OCCURS 3 gives the form three elements to page through, sales[1] to sales[3].
    const std::string takings =
        "FIELD shop PIC XX FIELD sales PIC 999 OCCURS 3\n"
        "OBJECT takings TYPE INDEXED FILE \"takings\" RECORD shop sales END-RECORD KEY IS shop UNIQUE";
    define(takings);
    // The only statement of this program opens takings with CREATE. It runs after the definition
    // and before check, which starts zorsql on an enquiry about takings.
    book.compile("main", takings + "\nPROCEDURE main OPEN takings CREATE END-PROCEDURE");
    book.run_batch();
    const std::string asked =
        "select item-no wanted = input alpha uppercase prompt is \"Which\" from items\n";
    // Each return passes one entry of the form, in the order suppress, unique, title, picture,
    // display type, total, so the number of returns decides which entry the next letters reach.
    // The question for a subtotal follows once the form is accepted; answering n there removes the
    // one the enquiry had. Of two titles for price the later one counts, and a single blank as
    // title removes it. With sales, p and n go round in a ring: p on sales[1] leads to sales[3],
    // and n there leads back to sales[1].
    check({
        {prices,
         {{down + "m", "FIELD MODIFY"},
          {"cq\r", "Enter Y or N only"},
          {"\r\ry\r'It\"s' each\rzz9.99\rx\r", "Type not in"},
          {"\rm\ry\ry\r", "Subtotal on price"},
          {enter + cancel, main_menu}},
         "unique price\nfield title of price is 'It\"s' \"each\"\ndisplay pic of price is zz9.99\n"
         "display type of price is money\ntotal on price\nsubtotal on price\n\twith breaks on item-no\n"},
        {prices + "format is lst subtotal on price with breaks on item-no total on price\n",
         {{down + "m", "With break on: item-no"}, {"an\r", main_menu}},
         "format is lst\ntotal on price\n"},
        {prices + "format is lst field title price \"One\" field title price \"Pieces\"\n",
         {{down + "m", "\"Pieces\""}, {finish + enter, main_menu}},
         "format is lst\nfield title of price is \"Pieces\"\n"},
        {prices + "format is lst field title price \"Pieces\" total price\n",
         {{down + "m", "FIELD MODIFY"}, {"c\r\r \r" + finish + enter, main_menu}},
         "format is lst\ntotal on price\n"},
        {asked,
         {{right + "m", "Input Prompt :"},
          {"c\r\r\r\r\r\rm\r'a\" b' c\r", "both kinds of quotes"},
          {"\rHow much\ru\r", "Not allow input data"},
          {enter + finish + enter, main_menu}},
         "wanted = input\n\t\tmoney\n\t\tprompt is \"How much\"\n"},
        {"select item-no twofold = price * 2 from items\n",
         {{right + "m", "Mod-Expression"},
          {"a\r\r", "FIELD CALCULATION - twofold"},
          {"cprice * 3" + finish, main_menu}},
         "twofold = price * 3\n"},
        {"select shop sales from takings\n",
         {{"", "sales[3]"},
          {down + "m", "Field : sales[1]"},
          {"p", "Field : sales[3]"},
          {"cy" + finish + enter, ""},
          {"n", "Field : sales[1]"},
          {cancel, main_menu}},
         "format is lst\nsuppress sales[3]\n"},
    });
}

TEST_F(editors, the_report_and_extra_menus_set_the_options) {
    check({
        {towns,
         {{"rt", "TITLE LINES"},
          {"c\r\"Towns\" town" + finish + "f", "Cannot have label and title lines"},
          {"\rwc0\r", "Number expected"},
          {"\r60\r" + cancel, main_menu}},
         "report width is 60\ntitle line 2 is \"Towns\" town\n"},
        {towns + "format is lst label width 36 label line 1 town label line 3 cust-name label line 6\n",
         {{"rf", "LABEL FORMAT"}, {"c\"To \" town" + finish, "Report Menu"}, {cancel, main_menu}},
         "label width is 36\nlabel line 1 is \"To \" town\nlabel line 3 is cust-name\nlabel line 6 is \" "
         "\"\n"},
        {towns,
         {{"rf", "LABEL FORMAT"},
          {"ccust-name" + std::string(10, '\r') + "30\r2\rl", "Can't convert this report"},
          {enter + cancel, main_menu}},
         "label width is 30 repeating 2\nlabel line 1 is cust-name\n"},
        {towns,
         {{"ro", "OUTPUT FORMAT"},
          {"s", "Format: SPREAD SHEET"},
          {"od", "Excel file name:"},
          {cancel + cancel, main_menu}},
         "format is lotus\n"},
        {towns + "format is lst total on cust-no\n",
         {{"ros", "drops the list's layout"}, {"n", "Format: LST"}, {cancel, main_menu}},
         "total on cust-no\n"},
        {towns,
         {{"rod", "Excel file name:"},
          {"towns\r", "Format: EXCEL"},
          {"m", "Not available in EXCEL"},
          {"\rr", "OUTPUT FORMAT"},
          {cancel, main_menu}},
         "format is excel \"towns\"\n"},
        {"select cust-no order-no from customers orders\n",
         {{"xd", "Select only unique"},
          {"cy\ro", "OPTIONAL JOINS"},
          {"citems\r", "object 'items' not selected"},
          {"\rorders\ry\r" + cancel + cancel, main_menu}},
         "select\ndistinct\n\tcust-no\n\torder-no\nfrom\n\tcustomers\n\touter orders\n"},
    });
}

TEST_F(editors, what_is_chosen_shows_in_every_window) {
    // Each clause here is the source of a mark below: the descending order gives price its star
    // and its D, and the clauses on worth fill in picture, total and subtotal in the form.
    terminal user = open(
        "select item-no price stock worth = price * stock from items order by price descending\n"
        "format is lst total on worth subtotal on worth with breaks on item-no display pic worth zz9\n");
    // The four pictures belong to one session, and the keys of each start from the place where the
    // one before stopped. That is why the third and fourth begin with cancel: the open window has
    // to go before o or m can reach the main menu. In the fourth, right moves from the column of
    // items to that of the calculations, so m opens the form for worth.
    expect_looks(user, {
                           {"", R"(
1|Type: SELECT  Format: LST                                          Enquiry: test
3|┌─────────┬─────────────┐
4|│ items   │ calculation │
5|├─────────┼─────────────┤
6|│ item-no │ worth       │  {r2-8}
7|│ price   │             │
8|│ stock   │             │
9-20|│         │             │
21|└─────────┴─────────────┘
22|Select Modify-Field Where Group-by Having Order-by Comment  Edit Report eXtra ^77)"},
                           {"s" + right + down, R"(
1|Typ┌───────────────────────────────────────────────────────────────────────┐test
2|   │                                                                       │
3|┌──│              OBJECTS                              FIELDS              │  {u55-64}
4|│ i│                                                                       │
5|├──│◆ items                              * item-no                         │  {b6-30}
6|│ i│  calculation                      ◆   item-name                       │  {r2-2 r41-71}
7|│ p│                                     * price                           │
8|│ s│                                     * stock                           │
9-19|│  │                                                                       │
20|│  │───────────────────────────────────────────────────────────────────────│
21|└──│     New-Object Calculation Alias Validation Doc Next-Scr Prev-Scr     │ ^70
22|Sel└───────────────────────────────────────────────────────────────────────┘a  {u0-2})"},
                           {cancel + "o" + right + up + left + down + down, R"(
1|Typ┌─────────────────────────────────────────────────────────────────────────┐st
2|   │                                                                         │
3|┌──│                             FIELD ORDER                                 │  {r33-43}
4|│ i│                                                                         │
5|├──│          Selected Fields                        Order by                │
6|│ i│ ┌────────────────────────────────┐ ┌────────────────────────────────┐   │  {r2-2}
7|│ p│ │ item-no                        │ │<New Field>                     │   │
8|│ s│ │*price                          │ │price                          D│   │
9|│  │ │ stock                          │ │                                │   │  {r6-37}
10|│  │ │ worth                          │ │                                │   │
11-19|│  │ │                                │ │                                │   │
20|│  │ └────────────────────────────────┘ └────────────────────────────────┘   │
21|└──│                                                                         │
22|Sel│                            Next-Scr Prev-Scr                            │ ^49)"},
                           {cancel + right + "m", R"(
1|Type: SELECT  Format: LST                                          Enquiry: test
2|
3|┌─────────┬─────────────┐
4|────────────────────────────────────────────────────────────────────────────────
5|
6|                                 FIELD MODIFY  {r33-44}
7|
8|  Field : worth
9|
10|  Suppress     : N
11|  Unique       : N
12|  Title        :
13|  Picture      : zz9
14|  Display Type :
15|  Total        : Y
16|
17|                                 Accept Correct  {r33-38} ^47
18|────────────────────────────────────────────────────────────────────────────────
19|
20|  Subtotal     : Y With break on: item-no
21|Mod-Expression : Y
22|
23|Accept the current values)"},
                       });
}

TEST_F(editors, the_menus_stand_in_whole_frames) {
    terminal user = open(towns);
    user.wait_for(main_screen);
    // The first pair is spelled out because the type of the list is deduced from it; the bare
    // braces of the second couldn't supply one.
    for (const auto& [typed, title] : {std::pair{"r", "Report Menu"}, {"x", "Extra Menu"}}) {
        press(user, typed, title);
        EXPECT_EQ(user.text(user.find(title).row + 2, 79, 1), "│") << user.screen();
        // The next letter is meant for the main menu, so this menu has to be closed first.
        press(user, cancel, main_menu);
    }
}

TEST_F(editors, what_would_not_run_is_refused_where_it_is_typed) {
    // Enter closes the message and c opens the text for correction once more. What follows it is
    // the whole new text, since the refused one is replaced.
    const std::string again = enter + "c";
    // A refusal comes in two steps, first the reason and then, after enter, a general message, so
    // each wrong text takes two waits. In the title line the unquoted words are read as field
    // names, which is why "our" is reported. The form refuses a picture or type that doesn't fit
    // item-name, a text: zz9 and money fail where xxx and alpha pass, and a total or subtotal is
    // turned down because it needs a number.
    check({
        {"select item-no price * 2 from items\n",
         {{right + "m", "FIELD CALCULATION"},
          {"cprice *" + finish, "End of text found"},
          {enter, "Errors found in expression"},
          {again + "prise * 3" + finish, "Field not defined - prise"},
          {enter, "Errors found in expression"},
          {again + "items.price * 3" + finish, main_menu}},
         "\titems.price * 3\n"},
        {towns,
         {{"rt", "TITLE LINES"},
          {"cOur towns" + finish, "Field not in SELECT list - our"},
          {enter, "surrounded by quotes"},
          {again + "town pic zz9" + finish, "The picture doesn't suit"},
          {enter, "surrounded by quotes"},
          {again + "\"On\" today() pic dd/mm/yy today()" + finish + cancel, main_menu}},
         "title line 1 is \"On\" today() pic dd/mm/yy today()\n"},
        {"select item-no what = item-name from items\n",
         {{right + "m", "FIELD MODIFY"},
          {"c\r\r\rx(\r", "Invalid picture"},
          {enter + "zz9" + finish, "The picture doesn't suit"},
          {again + "\r\r\rxxx\rm" + finish, "The display type doesn't suit"},
          {again + "\r\r\r\ra\ry\r", "Only a number can have"},
          {enter, "Picture      : xxx"},  // behind the box
          {"c\r\r\r\r\rn\ry\r", "Only a number can have"},
          {enter + finish, main_menu}},
         "format is lst\ndisplay pic of what is xxx\ndisplay type of what is alpha\n"},
    });
}

TEST_F(editors, clauses_are_written_in_a_form_that_runs) {
    // Heads is a count over groups, so its order is written as a sort clause of the format and not
    // as order by. The conversion has to reword it, from "sort by" in the list to "sort on" in the
    // report. In the insert, the fields offered for grouping come from its select, where town
    // stands second.
    check({
        {"select town heads = count(*) from customers group by town\n",
         {{"o", "<New Field>"}, {down + enter, "Descend"}, {"d" + cancel, main_menu}},
         "sort by descending heads\n"},
        {"select town heads = count(*) from customers group by town format is lst sort by descending heads\n",
         {{"rl", "Are you sure"}, {"y", "Format: RPT"}, {"g", "GROUP BY"}, {cancel, main_menu}},
         "format is rpt\nsort on descending heads\n"},
        {"insert into items (item-no item-name) select least = min(item-no) town from items customers\n",
         {{"g", "GROUP BY"}, {down + enter, "*town"}, {cancel, main_menu}},
         "group by town\n"},
    });
}

TEST_F(editors, a_text_that_could_not_be_opened_again_is_not_saved) {
    // Town is removed from the select list while group by still names it, and that makes the text
    // invalid. The steps are written out here because check expects its enquiry to be saved.
    const std::string grouped = "insert into items (item-name) select town from customers group by town\n";
    terminal user = open(grouped);
    user.wait_for(main_screen);
    press(user, "s", "OBJECTS");
    press(user, down + down + right + enter, "Please select:");
    press(user, "r" + cancel, main_menu);
    press(user, cancel, "Save changes ?");
    press(user, "y", "Field not in SELECT list - town");
    press(user, enter, "is not saved");
    // Unlike a text that merely would not run, this one brings no question whether to save it all
    // the same. The builder reports the error, and the file keeps its former content to the
    // letter.
    EXPECT_EQ(file(), grouped);
}

TEST_F(editors, the_menus_make_nothing_that_the_runner_refuses) {
    const std::string counted = "select town n = count(*) from customers group by town\n";
    const std::string only_lists = "Only a list can be ordered";
    check({
        {towns + "format is lst title line 1 \"In\" town cust-no pic 9999 title line 2 town\n",
         {{"s", "OBJECTS"}, {right + down + down + enter + cancel, "label lines: town"}, {enter, main_menu}},
         "title line 1 is \"In\" cust-no pic 9999\ntitle line 2 is \" \"\n"},
        {counted + "format is lst sort by n\n",
         {{"ro", "External"}, {down + down + enter, only_lists}, {enter + cancel, main_menu}},
         "format is lst\nsort by n\n"},
        {counted + "format is external\n",
         {{"o", "<New Field>"}, {down + enter, only_lists}, {enter + cancel, main_menu}},
         "customers\ngroup by town\n"},
        {counted,
         {{"g", "<New Field>"}, {down + enter, "can't form groups"}, {enter + cancel, main_menu}},
         "group by town\n"},
    });
}

// Behind the inner one, the outer subtotal would end at each of its breaks.
TEST_F(editors, a_new_subtotal_goes_before_those_inside_it) {
    // Three steps down lead from order-no to amount. The break proposed for it is order-no, the
    // outer field of the order, while quantity already breaks on order-line, the inner one. The
    // new clause must therefore stand first, although it was added last.
    check(
        {{"select order-no order-line quantity amount from order-lines order by order-no order-line\n"
          "format is lst subtotal quantity with breaks order-line\n",
          {{down + down + down + "m", "FIELD MODIFY"},
           {"ay" + enter, "Subtotal on amount"},
           {enter + cancel, main_menu}},
          "subtotal on amount\n\twith breaks on order-no\nsubtotal on quantity\n"}});
}

TEST_F(editors, a_workstation_client_clicks_on_boxes_and_lists) {
    std::string fields, names;
    // Twenty fields are more than the 15 rows of the list can show, so the last of them is reached
    // only by scrolling. Numbers from 10 to 29 have two digits each, so no name is the beginning
    // of another and a wait can't match the wrong field.
    for (int number = 10; number < 30; ++number) {
        fields += "FIELD part" + std::to_string(number) + " PIC 9\n";
        names += " part" + std::to_string(number);
    }
    define(fields + "OBJECT wide TYPE INDEXED FILE \"wide\" RECORD" + names +
           " END-RECORD KEY IS part10 UNIQUE");
    scripted_client user = open_at_client("select part10 part11 from wide\n");
    user.wait_for("part11");
    user.point(client_mouse::click, 7, 3);
    user.wait_for("FIELD MODIFY");
    user.wait_for("part11");
    user.press(client_keys::cancel);
    user.press(client_keys::cancel);
    user.wait_for(main_screen);
    user.point(client_mouse::click, 4, 3);
    user.wait_for("OBJECTS");
    user.reply("t4S");  // a page down on the scroll bar
    user.wait_for("part29");
    // The list fills rows 5 to 19. A page down moves it by 15, which puts part25 into row 5 and
    // part26 into row 6.
    user.point(client_mouse::double_click, 6, 45);
    user.wait_for("* part26");
    user.press(client_keys::cancel);
    user.click("Order-by");
    user.wait_for("<New Field>");
    // The selected fields start in row 7 with part10 and part11, so the newly added part26 is in
    // row 9.
    user.point(client_mouse::double_click, 9, 8);
    user.click("Descend");
    user.wait_for("*part26");
    user.point(client_mouse::click, 7, 45);  // moves the insertion point
    user.wait_for("<New Field>");
    // With the insertion point now before part26, part10 goes in front of it although it is chosen
    // second. The file must show that order.
    user.point(client_mouse::double_click, 7, 8);
    user.click("Ascend");
    user.wait_for("*part10");
    user.press(client_keys::cancel);
    user.wait_for(main_screen);
    user.press(client_keys::cancel);
    user.click("Yes");
    EXPECT_EQ(user.wait_for_end(), 0);
    EXPECT_NE(file().find("order by part10 part26 descending\n"), std::string::npos) << file();
}

TEST_F(editors, the_line_editor_keeps_what_it_cannot_show) {
    const std::string wide = "// " + std::string(150, 'w') + "\n";
    // With the first line and the wide one this makes ten lines of comment, of which only the
    // first is edited.
    const std::string rest = "// 3\n// 4\n// 5\n// 6\n// 7\n// 8\n// 9\n// 10\n";
    // Return closes the warning, c starts the correction, and the blank empties the first line.
    // The other nine must come back unchanged, including the 153 characters of the wide one.
    check({{"// 1\n" + wide + rest + towns,
            {{"c", "Warning: lines exceed the limit"}, {"\rc \r\r" + finish, main_menu}},
            wide + rest + "select"}});
    // The search in check would also succeed with the first comment still in place. That the file
    // begins with the wide line proves it is gone.
    EXPECT_TRUE(file().starts_with(wide));
}

TEST_F(editors, boxes_that_do_not_fit_are_reached_with_the_arrows) {
    // The three aliases have 28, 29 and 28 letters, 85 together even without frames, which is more
    // than a row of 80 columns holds.
    terminal user = open(
        "select town from the-first-long-name-of-alias = customers, "
        "the-second-long-name-of-alias = customers, the-third-long-name-of-alias = customers\n");
    user.wait_for("-->");
    EXPECT_EQ(user.find("the-third").row, -1);
    press(user, left, "At first");
    // The first step to the right still finds its box on the screen; it takes the second to move
    // the view, and then the arrow for hidden boxes on the left appears.
    press(user, right + right, "<--");
    press(user, right, "At last");
    EXPECT_EQ(user.find("the-third"), (terminal::position{4, 2}));
    press(user, left, "the-first");
    // Looking around changed nothing, so cancel ends the builder without a question.
    user.type(cancel);
    EXPECT_EQ(user.wait_for_end(), 0);
}
