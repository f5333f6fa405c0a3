// A shop, a warehouse with a machine of its own, and a partner, on a day on which everything is restarted and
// shops ask again when they get no answer. In the evening all must have the same figures.
#include <gtest/gtest.h>

#include <sstream>

#include "lib/text.h"
#include "lib/values/stored_values.h"
#include "tests/month/firm.h"
#include "tests/screens/clerk.h"
#include "tests/support/odbc_client.h"

using namespace keys;

namespace {

// Two of these stand again in text further down: 6801 in the line written to ../ports, 6802 in the
// command that starts web_shop. A change has to be made in both places.
constexpr int order_port = 6801, price_port = 6802, sql_port = 27033;
// The sed line in the constructor sets the last number of each price line to 1000, so 4000 counts
// on four items. The 70 are the 50 and 20 pieces of delivery.csv.
constexpr int first_stock = 4000, delivered = 70;

// The views of the day are compared with plain ==, without tolerance, so they must count exactly
// the same orders.
struct books {
    double orders = 0, pieces = 0, turnover = 0;
    friend bool operator==(const books&, const books&) = default;
};

struct day {
    // Has to stay in front of warehouse, whose initializer already reads site.installation.
    firm site;
    const std::string warehouse = site.installation / "warehouse";
    books sold;  // as the shop's customers have heard it

    day() {
        site.run(
            "printf 'ann:5\\ncarl:9\\n' >> ../lib/zoruser && echo 'Open sesame' | zorpwd carl && "
            "install -d -o carl -g books -m 2770 ../warehouse && echo 6801,shop,carl,,shelf_orders > "
            "../ports");
        // York becomes a name that opens with a quote and never closes it, to try every reader of
        // the lists. Shop and warehouse each load copies of their own.
        site.as("carl", R"sh(zordict create $ZORDICT && cd ../programs &&
            for name in load_prices customer_form month_end shelf_orders deliveries statement web_shop; do
                zorcmp -ln $name || exit
            done
            zordict load $ZORDICT month_end.op6 && chmod -R g-w . && mkdir ~/lists &&
            sed "s/\"York\"/'s-Gravenh/" customers.csv > ~/lists/customers.csv &&
            sed 's/,[0-9]*$/,1000/' prices.csv > ~/lists/prices.csv &&
            for place in data warehouse; do
                cd $TALVEN/$place && cp ~/lists/*.csv . && zorspl -b 0 load_prices || exit
            done)sh");
    }

    // Each line gets a new shell, so WAREHOUSE is exported every time. Programs started this way
    // inherit it.
    std::string as(const std::string& user, const std::string& line) const {
        return site.as(user, "export WAREHOUSE=" + warehouse + "; " + line);
    }
    void start_file_server() const { as("root", "zorserver $WAREHOUSE"); }
    void start_service() const { as("root", "zorapiports ../ports"); }

    // As often as it takes to be told what has become of the call.
    static std::string call(int port, const std::string& request) {
        using std::chrono::steady_clock;
        std::string answer;
        // No connection, an empty answer and status=-1 lead to another try on a new connection;
        // status=0 and status=1 end the loop. A request may thus arrive again after it was carried
        // out, so the service has to know an order by its number. After 60 seconds the last answer
        // is returned, perhaps an empty one.
        for (const auto end = steady_clock::now() + std::chrono::seconds(60); steady_clock::now() < end;) {
            const file_descriptor line = connect_to(port);
            if (line) answer = ask(line, "call " + request);
            if (answer.starts_with("status=") && !answer.starts_with("status=-1")) break;
            usleep(50'000);
        }
        return answer;
    }

    std::string order(int number, int customer, const std::string& item, int pieces) {
        const std::string request = text_format("take-order (new-order=%d, buyer=%d, wanted=%s, pieces=%d)",
                                                number, customer, item.c_str(), pieces);
        // Orders 5, 10, 15 and so on are sent once in advance. `line` lives only as long as this
        // if statement, so the call below repeats an order that may be booked already.
        if (const file_descriptor line = connect_to(order_port); line && number % 5 == 0)
            write_all(line.get(), "call " + request + '\n');  // and never hears of it
        const std::string answer = call(order_port, request);
        const std::string costs = "status=0 (costs=\"";
        // An order counts once, however often it was sent, and a refused one not at all. From
        // status=0 (costs="25") stod reads 25 and stops at the quote.
        if (answer.starts_with(costs)) {
            ++sold.orders;
            sold.pieces += pieces;
            sold.turnover += std::stod(answer.substr(costs.size()));
        }
        return answer;
    }

    // The numbers of a statement's only row.
    std::vector<double> ask_sql(const std::string& directory, const std::string& statement) const {
        // The SQL server runs for this one question only; DIR decides whether it is put to the
        // shop or to the warehouse.
        as("root", "zordbc");
        odbc_client client(sql_port);
        EXPECT_EQ(client.log_in("DSN=firm;UID=carl;DIR=" + directory, "Open sesame").status, 0);
        const int number = client.new_statement();
        EXPECT_EQ(client.request(odbc_execute, number, statement).status, 0);
        std::vector<double> values;
        const std::vector<result_column> columns = client.columns(number);
        const odbc_reply row = client.request(odbc_fetch, number);
        for (const result_column& column : columns)
            get_val(reinterpret_cast<const std::uint8_t*>(&row.data[column.offset]), column.desc,
                    values.emplace_back());
        as("root", "zordbc -s");
        return values;
    }
};

}  // namespace

TEST(a_shop_its_warehouse_and_a_partner, agree_in_the_evening_of_a_bad_day) {
    if (!firm::can_have_own_machine()) GTEST_SKIP() << "needs the super-user";
    day today;
    today.start_file_server();
    today.start_service();
    today.as("carl", R"(ZORSERVER=localhost:$WAREHOUSE zorapi -w 6802 web_shop > ~/service 2>&1 &
                        echo $! > ~/pid)");
    terminal ann = today.site.at_terminal("ann", "zorspl customer_form");
    ann.wait_for("Baker & Sons");
    // Her open change keeps customer 1001 busy. That is why the loop orders for 1002 and 1003
    // only, and why order 25 is refused until she cancels.
    press(ann, "c", "The name on the invoice");  // and goes to lunch

    const char* const items[] = {"B-100", "N-100", "S-005"};
    // The number is also the count of pieces: 1 to 24 make 300, order 25 adds one, and the
    // warehouse must end with 4000 + 70 - 301 = 3769.
    for (int number = 1; number <= 24; ++number) {
        // Nobody waits until a restarted server is ready, since `call` tries again. At 24 both are
        // restarted.
        if (number % 3 == 0) {
            today.as("root", "zorserver -s");
            today.start_file_server();
        }
        if (number % 8 == 0) {
            today.as("root", "zorapiports -s");
            today.start_service();
        }
        EXPECT_HOLDS(day::call(price_port, std::string("ask-price (wanted=") + items[number % 3] + ')'),
                     "status=0");
        EXPECT_HOLDS(today.order(number, 1002 + number % 2, items[number % 3], number), "status=0");
        ASSERT_FALSE(HasFailure()) << today.site.run("tail -n 20 ../lib/error.log");
    }
    // A refusal is a final answer, so `call` does not repeat it. The number stays free and is used
    // again below.
    EXPECT_EQ(today.order(25, 1001, "B-100", 1), "status=1 (costs=\"0\")");

    // The job is queued while no batch daemon runs, and the next one must find it. If the comma
    // inside the quoted town split the line, the 20 pieces would be lost.
    today.as("root", "zorbatch -d && zorbatch -s");
    today.as("carl", R"(printf "B-100,'s-Hertogenbosch,50\nD-450,'Oss, near it',20\n" > delivery.csv &&
                        zorbatch -q s deliveries)");
    today.as("root", "zorbatch -d");
    // The mail shows that the job is through; only then may the daemon be stopped.
    today.site.wait_until_true("grep -q '^Subject: ' /var/mail/carl");
    today.as("root", "zorbatch -s");

    press(ann, cancel, "Correct values on the screen");
    EXPECT_HOLDS(today.order(25, 1001, "B-100", 1), "status=0");
    leave(ann);
    today.as("root", "kill $(cat ~carl/pid) && zorapiports -s && zorserver -s");

    const std::vector<double> shop =
        today.ask_sql(today.site.directory, "select count(*), sum(quantity), sum(amount) from order_lines");
    EXPECT_EQ((books{shop.at(0), shop.at(1), shop.at(2)}), today.sold);
    EXPECT_EQ(today.ask_sql(today.warehouse, "select sum(stock) from items").at(0),
              first_stock + delivered - today.sold.pieces);
    books partner;
    std::istringstream statement(today.as("carl", R"(zorspl -b 0 statement && python3 -c '
import csv
for order, town, item, pieces, amount in csv.reader(open("statement.csv")):
    print(pieces, amount, town)')"));
    // One row is one order. The town is printed last because it may contain blanks, and getline
    // keeps the blank before it, hence " Leeds".
    for (double pieces, amount; statement >> pieces >> amount; ++partner.orders) {
        partner.pieces += pieces;
        partner.turnover += amount;
        std::string town;
        std::getline(statement, town);
        EXPECT_TRUE(town == " Leeds" || town == " Hull" || town == " 's-Gravenh") << town;
    }
    EXPECT_EQ(partner, today.sold);
    EXPECT_EQ(today.site.processes_left(), "");
}
