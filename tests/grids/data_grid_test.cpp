// Sorting, filtering and totalling a data grid, and moving in it with the mouse.
#include <algorithm>
#include <csignal>

#include "tests/grids/sales.h"

using namespace client_keys;

namespace {

enum { off, equal, less, greater, one_of, between, like, contains, negated = 16, any_case = 32 };

}  // namespace

// The title and lines of the window, without blanks.
static texts aggregates(grid_user& user, const std::string& heading) {
    user.reply("a" + user.column(heading));
    std::string shown = user.screen();
    std::erase(shown, ' ');
    user.press(enter);
    texts lines = lines_of(shown);
    lines.resize(6);
    return lines;
}

static std::string current_row(grid_user& user) {
    for (const auto& [id, field] : user.window().fields)
        if (field.type == client_field::grid) return user.grid_rows().at(field.current_row - 1);
    return {};
}

TEST(data_grid, sorts_by_columns_until_the_user_takes_that_back) {
    for (const char* rows :
         {"OCCURS 16 PRIMARY sale", "OCCURS 16 SELECT nr, town, amount FROM sale",
          "OCCURS 16 SELECT nr, town, amount FROM sale GROUP BY nr, town, amount",
          "OCCURS 16 SELECT * FROM sale WHERE nr < 5 UNION ALL SELECT * FROM sale WHERE nr >= 5",
          "OCCURS 16 SELECT * FROM sale WHERE nr >= :nr"}) {  // as it was at first, not the row's
        SCOPED_TRACE(rows);
        const sales shop(sales_grid(rows));
        grid_user user(shop);
        EXPECT_EQ(user.grid_rows(), shop.rows(""));
        for (int i = 0; i < 3; ++i) user.press(client_keys::down);
        user.sort({{"Town", false}, {"Amount", true}});
        EXPECT_EQ(user.grid_rows(), shop.rows("ORDER BY town DESC, amount"));
        EXPECT_EQ(aggregates(user, "Amount")[4],
                  "Total:" + shop.query("SELECT printf('%.2f', sum(amount)) FROM sale")[0]);
        user.press(info);
        user.acknowledge("(User Sort/Filter)");
        user.filter("Nr", less, "9");
        user.sort({{"Nr", false}});
        EXPECT_EQ(user.grid_rows(), shop.rows("WHERE nr < 9 ORDER BY nr DESC"));
        user.sort({});
        EXPECT_EQ(user.grid_rows(), shop.rows("WHERE nr < 9"));
        user.leave();
    }
}

TEST(data_grid, marks_its_key_column_and_sorts_as_seen_also_from_bottom_to_top) {
    for (const bool upwards : {false, true}) {
        const sales shop(
            sales_grid(upwards ? "OCCURS 16 PRIMARY sale REVIEW-BOTTOM-TO-TOP" : "OCCURS 16 PRIMARY sale"));
        grid_user user(shop);
        EXPECT_EQ(user.field("Nr").sort_order, upwards ? 2 : 1);
        EXPECT_EQ(user.field("Town").sort_order, 0);
        user.sort({{"Amount", true}});
        EXPECT_EQ(user.grid_rows(), shop.rows("ORDER BY amount"));
        user.leave();
    }
}

TEST(data_grid, filters_with_each_operator) {
    const struct {
        const char* heading;
        int operation;
        const char *values, *condition;
    } cases[] = {{"Town", equal, "ulm", "town = 'ULM'"},  // the column is UPPER-CASE
                 {"Amount", less, "-10", "amount < -10"},
                 {"Amount", greater, "90.25", "amount > 90.25"},
                 {"Town", one_of, " ulm , 'KIEL,HAFEN' ,\"BERN\"", "town IN ('ULM', 'KIEL,HAFEN', 'BERN')"},
                 {"Nr", between, "4,9", "nr BETWEEN 4 AND 9"},
                 {"Town", like, "B_%N", "town LIKE 'B_%N'"},
                 {"Town", contains | negated | any_case, "e", "town NOT LIKE '%e%'"},
                 {"Nr", greater, "99", "nr > 99"}};
    const sales shop;
    grid_user user(shop);
    for (const auto& one : cases) {
        user.filter(one.heading, one.operation, one.values);
        EXPECT_EQ(user.grid_rows(), shop.rows(std::string("WHERE ") + one.condition)) << one.condition;
        user.filter(one.heading, off, "");
    }
    user.filter("Nr", less, "3");
    user.filter("Town", like, "B%");
    user.filter("Nr", greater, "3");
    user.filter("Amount", like, "1%");
    user.acknowledge("LIKE only valid for alpha columns: amount");
    EXPECT_EQ(user.grid_rows(), shop.rows("WHERE nr > 3 AND town LIKE 'B%'"));
    user.leave();
}

TEST(data_grid, highlights_rows_and_cells_and_keeps_none_out) {
    const sales shop;
    grid_user user(shop);
    for (const auto& [mode, expected] :
         {std::pair{1, std::set<int>{13, 14}}, {2, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}}}) {
        user.request();
        const std::size_t before = user.messages.size();
        user.filter("Nr", greater, "12", mode);
        std::set<int> lit;
        for (const client_message& row : user.sent("rh", before))
            if (row['S']) lit.insert(static_cast<int>(row['Y']));
        EXPECT_EQ(lit, expected);
        EXPECT_EQ(user.grid_rows(), shop.rows(""));
    }
    user.filter("Nr", off, "");
    user.request();
    const std::size_t before = user.messages.size();
    user.filter("Amount", less, "0", 0, "255C65280B");  // red on green
    std::set<std::string> coloured;
    for (const client_message& cell : user.sent("uf", before))
        if (cell['C'] == 0xFC00 && cell['B'] == 0x83E0) coloured.insert(std::to_string(cell['Y']));
    const texts negative = shop.query("SELECT nr FROM sale WHERE amount < 0");
    EXPECT_EQ(coloured, std::set(negative.begin(), negative.end()));
    EXPECT_EQ(user.grid_rows(), shop.rows(""));
    user.leave();
}

TEST(data_grid, starts_with_the_view_that_the_client_has_kept) {
    const sales shop;
    grid_user user(shop);
    user.answer = [&](const client_message& message) -> std::optional<std::string> {
        if (message.command != "gv") return {};
        const auto town = std::ranges::find(user.messages, "Town", &client_message::text);
        const std::string id = std::to_string((*town)['I']) + "I";
        std::string bytes;
        for (const std::string& reply : texts{"o", "o" + id + "1F", "f0S", "f" + id + "17F;ULM", "r1S"})
            bytes += user.reply_bytes(reply);
        return bytes;
    };
    EXPECT_EQ(user.grid_rows(), shop.rows("WHERE town <> 'ULM' ORDER BY town, nr"));
    user.leave();
}

TEST(data_grid, a_customisation_filters_rows_for_good) {
    const std::pair<const char*, const char*> cases[] = {
        {"=,7", "nr = 7"},         {"<=,7", "nr <= 7"}, {">=, 7", "nr >= 7"},
        {"! <=,7", "nr > 7"},      {"<,7", "nr < 7"},   {"!between,2,12", "nr NOT BETWEEN 2 AND 12"},
        {"in,3,5", "nr IN (3, 5)"}};
    const sales shop;
    for (const auto& [filter, condition] : cases) {
        grid_user user(shop, "main", shop.customised({std::string("accept\nname = nr\nfilter = ") + filter}));
        user.filter("Nr", off, "");
        EXPECT_EQ(user.grid_rows(), shop.rows(std::string("WHERE ") + condition)) << filter;
        user.leave();
    }
    grid_user user(
        shop, "main",
        shop.customised({"accept\nname = nr\nfilter = near,7", "accept\nname = town\nfilter = contains,l"}));
    user.acknowledge("Invalid PCS filter operation: near,7");
    EXPECT_EQ(user.grid_rows(), shop.rows("WHERE town LIKE '%L%'"));
    user.leave();
}

TEST(data_grid, aggregates_the_rows_that_pass_its_filters) {
    const sales shop;
    grid_user user(shop);
    const auto figures = [&](const std::string& condition) {
        return shop.query(R"(SELECT printf('Aggregatesfor:Amount
Rows:%d
Minimum:%.2f
Maximum:%.2f
Total:%.2f
Average:%.2f', count(*), min(amount), max(amount), sum(amount), avg(amount)) FROM sale )" +
                          condition);
    };
    EXPECT_EQ(aggregates(user, "Amount"), figures(""));
    EXPECT_EQ(user.grid_rows(), shop.rows(""));
    user.sort({{"Town", true}});
    user.filter("Nr", greater, "5");
    EXPECT_EQ(aggregates(user, "Amount"), figures("WHERE nr > 5"));
    EXPECT_EQ(aggregates(user, "Town"),
              (texts{"Aggregatesfor:Town", "Rows:9", "Minimum:A&B<C>", "Maximum:ULM", "Total:", "Average:"}));
    user.filter("Nr", greater, "50");
    EXPECT_EQ(aggregates(user, "Nr"),
              (texts{"Aggregatesfor:Nr", "Rows:0", "Minimum:", "Maximum:", "Total:", "Average:"}));
    user.leave();
}

TEST(data_grid, totals_no_dates_and_refuses_what_is_not_selected) {
    const sales shop(R"(SCREEN main DATA-GRID OCCURS 16 PRIMARY sale ALLOW search remove DETAIL
        ACCEPT nr @ 3,3 TITLE "Nr"  DISPLAY due @ 3,10 TITLE "Due"
        SET twice = nr * 2  DISPLAY twice @ 3,30 TITLE "Twice"  DISPLAY nr + 1 @ 3,40 TITLE "Sum" END-SCREEN)");
    const std::string refusal = "Cannot sort, filter or aggregate this field";
    grid_user user(shop);
    const texts rows = user.grid_rows(), dates = aggregates(user, "Due");
    EXPECT_EQ(dates[2], "Minimum:" + user.field("Due").cells.begin()->second);
    EXPECT_EQ(dates[4], "Total:");
    for (const std::string heading : {"Twice", "Sum"}) {
        user.reply("a" + user.column(heading));
        user.acknowledge(refusal);
        user.sort({{heading.c_str(), false}});
        user.acknowledge(refusal);
        user.filter(heading, equal, "2");
        user.acknowledge(heading == "Twice" ? refusal + ": twice" : refusal);
        EXPECT_EQ(user.grid_rows(), rows);
    }
    user.leave();
}

TEST(data_grid, refuses_a_user_without_the_right_and_forgets_his_requests) {
    const sales shop("PROCEDURE main DO grid DO plain END-PROCEDURE\n" + sales_grid().replace(7, 4, "grid") +
                     R"(
        SCREEN plain PRIMARY sale ALLOW search remove DETAIL ACCEPT nr @ 22,20 TITLE "Plain" END-SCREEN)");
    shop.withhold_rights(0x10);
    grid_user user(shop);
    user.sort({{"Nr", false}});
    user.acknowledge("Sorry, you do not have Column Sort/Filter privilege");
    user.filter("Nr", equal, "1");
    user.acknowledge("Sorry, you do not have Column Sort/Filter privilege");
    user.reply("a" + user.column("Nr"));
    user.acknowledge("Sorry, you do not have Column Sort/Filter/Aggregate privilege");
    EXPECT_EQ(user.grid_rows(), shop.rows(""));
    user.press(cancel);
    user.wait_for("Plain");
    user.leave();
}

TEST(data_grid, follows_clicks_and_the_scroll_bar) {
    const sales shop(sales_grid("OCCURS 4 PRIMARY sale"));
    const texts rows = shop.rows("");
    const struct {
        const char* reply;
        int first_shown, current;
    } steps[] = {{"mr5X4Y", 0, 2}, {"mr5X3Y", 0, 1}, {"mr5X9Y", 0, 1}, {"t2S", 0, 2},    {"t1S", 0, 1},
                 {"mr5X5Y", 0, 3}, {"t2S", 1, 4},    {"t4S", 5, 8},    {"mr5X2Y", 5, 5}, {"t3S", 1, 1}};
    grid_user user(shop);
    for (const auto& step : steps) {
        user.reply(step.reply);
        EXPECT_EQ(user.grid_rows(), texts(&rows[step.first_shown], &rows[step.first_shown + 4]))
            << step.reply;
        EXPECT_EQ(current_row(user), rows[step.current]) << step.reply;
    }
    user.leave();
}

// The join has more rows than anybody would wait for.
TEST(data_grid, whatever_takes_long_can_be_cancelled) {
    std::string files, from = "sale", fill;
    for (const std::string name : {"ka", "kb", "kc", "kd"}) {
        files += "OBJECT " + name + "s TYPE INDEXED FILE \"" + name + "\" RECORD " + name +
                 "n PIC 999 END-RECORD KEY " + name + "n UNIQUE\n";
        fill += "OPEN " + name + "s CREATE FOR " + name + "n = 1 TO 300 INSERT " + name + "s END-FOR\n";
        from += ", " + name + "s";
    }
    const sales shop(files + "PROCEDURE main " + fill + " DO grid END-PROCEDURE\n" +
                     sales_grid("OCCURS 4 SELECT nr, town, amount, kan, kbn, kcn, kdn FROM " + from)
                         .replace(7, 4, "grid"));
    grid_user user(shop);
    const texts rows = user.grid_rows();
    const auto interrupt = [&](const std::string& progress) {
        user.wait_until([&] { return user.messages.back().raw == progress; }, progress);
        kill(user.line.process(), SIGINT);
        user.request();
    };
    user.sort({{"Amount", true}, {"Town", false}});
    interrupt("ns9F1H");
    user.acknowledge("Reverting to default sort order!");
    EXPECT_EQ(user.grid_rows(), rows);

    user.filter("Town", equal, "NOWHERE");
    interrupt("ns9F3H");
    user.acknowledge("Ignoring all existing column filters");
    EXPECT_EQ(user.grid_rows(), rows);

    user.reply("a" + user.column("Amount"));
    interrupt("ns9F2H");
    EXPECT_EQ(user.grid_rows().size(), rows.size());

    user.reply("k7S");  // there is no report program, which would say so
    interrupt("ns9F2H");
    EXPECT_EQ(user.grid_rows(), rows);
    EXPECT_EQ(shop.run("find ../tmp -name 'XPRT*'"), "");
    user.leave();
}
