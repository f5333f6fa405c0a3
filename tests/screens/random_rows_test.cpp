// Rows that join a part with its bill and the customer of that, while a colleague changes, removes and
// renumbers their records. The model knows no more than this: the marked row shows its records as they are
// stored by now, and what a mode stores goes into these alone.
#include <algorithm>
#include <random>

#include "tests/screens/clerk.h"
#include "tests/support/storm_setting.h"

using namespace keys;

namespace {

// Plays random sessions of two users on one joined screen and compares the marked row with a model
// kept in three maps. The programs are written once for each kind of screen; for each seed the
// files are filled anew, and a session fills its model with the same nine records. A change goes
// through note, which alters the model and gives the number to type, on either terminal. Then look
// reads the marked row back from the user's screen and sets marked from it, which steers the next
// turn. At the end a batch listing of the files must equal the model's lines.
struct shop_files {
    std::map<int, int> credits;  // by customer
    std::map<int, int> bills;    // the customer, by bill
    std::map<int, int> parts;    // the bill, by part

    std::string lines() const {
        std::ostringstream lines;
        for (const auto& [code, credit] : credits) lines << "cust " << code << ' ' << credit << '\n';
        for (const auto& [bill, code] : bills) lines << "bill " << bill << ' ' << code << '\n';
        for (const auto& [part, bill] : parts) lines << "part " << part << ' ' << bill << '\n';
        return lines.str();
    }
    // A part has a row only while its bill and that bill's customer are both stored. If customer
    // 30 is removed, part 3 with bill 103 loses its row although its own record stays.
    bool has_row(int part) const {
        return parts.contains(part) && bills.contains(parts.at(part)) &&
               credits.contains(bills.at(parts.at(part)));
    }
    auto rows() const {
        return std::ranges::count_if(parts, [&](const auto& part) { return has_row(part.first); });
    }
    std::string row(int part) const {
        if (!has_row(part)) return "none";
        const int bill = parts.at(part), code = bills.at(bill);
        std::ostringstream row;
        row << part << '/' << bill << '/' << code << '/' << credits.at(code);
        return row.str();
    }
};

// The files join through fields of the same name: parts and bills share bill, bills and cust share
// code. With all-parts, a second object for the same records, a new bill can be stored without
// going through parts itself.
const std::string shop_objects = customer_file + R"(
    OBJECT bills TYPE INDEXED FILE "bills" RECORD bill PIC 999 code END-RECORD KEY bill UNIQUE
    OBJECT parts TYPE INDEXED FILE "parts" RECORD part PIC 999 bill place PIC 999 END-RECORD KEY part UNIQUE
    OBJECT all-parts LIKE parts
    FIELD wanted PIC 999 i PIC 999
)";

// What both can do, each with a number that is typed. The last two are left to the colleague.
enum deed {
    // These numbers are typed for what and must agree with the conditions in deeds_of_both. Their
    // order counts too, as any_deed draws below a limit.
    charges,
    gives_bill,
    gives_customer,
    renumbers,
    removes,
    removes_customer,
    enters_customer,
    deeds
};
// Before one value is changed, its record is read again with LOCK, so that the UPDATE keeps what
// the other user has stored in the remaining values.
const std::string deeds_of_both = R"(
    IF what = 0 GET cust KEY IS code LOCK SET credit += wanted UPDATE cust END-IF
    IF what = 1 GET all-parts KEY IS part LOCK SET bill = wanted UPDATE all-parts END-IF
    IF what = 2 GET bills KEY IS bill LOCK SET code = wanted UPDATE bills END-IF
    IF what = 3 GET parts KEY IS part LOCK SET part = wanted UPDATE parts END-IF
    IF what = 4 GET parts KEY IS part LOCK DELETE parts END-IF
    IF what = 5 GET cust KEY IS wanted LOCK DELETE cust END-IF
    IF what = 6 SET code = wanted SET credit = 7 INSERT cust END-IF
)";

class random_rows : public testing::TestWithParam<std::string> {};

class session {
  public:
    session(const screen_program& of_shop, unsigned seed)
        : shop(of_shop), random(seed), user(of_shop.start()), colleague(of_shop.start("other")) {
        // The model must start with what the create program stores: part 3 has bill 103, that has
        // customer 30, and his credit is 5.
        for (int i = 1; i <= parts; ++i) {
            files.credits[i * 10] = 5;
            files.bills[100 + i] = i * 10;
            files.parts[i] = 100 + i;
        }
        user.wait_for("Tell");
    }

    void play() {
        look("");
        for (int i = 0, count = setting("ROWS_TURNS", 30); i < count && !testing::Test::HasFailure(); ++i) {
            if (any(3) == 0) let_colleague_work();
            // Asked after the colleague's deed, which may have taken the marked row away. The user
            // then has to move, because work looks up the bill and the customer with at, which
            // throws for a missing one.
            if (!files.has_row(marked) || any(3) == 0)
                look(std::vector{up, down, down, page_up, page_down}[static_cast<std::size_t>(any(5))], true);
            else if (any(4) == 0)
                look_beside();
            else
                work();
        }
        leave(user);
        colleague.type(stop_all);
        EXPECT_EQ(shop.run_batch("list"), files.lines()) << history;
    }

  private:
    static constexpr int parts = 9, fewest_rows = 3;
    inline static const std::string page_down = "\33[6~";

    // Takes the remainder itself, as the standard fixes the numbers of mt19937 but leaves those of
    // the distributions to each library. A limit of 0 would divide by zero, so any_of needs a file
    // with records.
    int any(int limit) { return static_cast<int>(random() % static_cast<unsigned>(limit)); }
    template <class Map>
    int any_of(const Map& file) {
        return std::next(file.begin(), any(static_cast<int>(file.size())))->first;
    }

    // What a deed does to the row of that part, as it was when it was begun. Gives the number to be typed.
    int note(deed what, int part, int bill, int code) {
        switch (what) {
            case charges: files.credits.at(code) += 1; return 1;
            case gives_bill:
                // Draws again while fewer than three rows are left and this part has none. With
                // three rows left, a bill whose customer is missing is accepted too.
                do files.parts.at(part) = any_of(files.bills);
                while (files.rows() < fewest_rows && !files.has_row(part));
                return files.parts.at(part);
            case gives_customer: return files.bills.at(bill) = any_of(files.credits);
            case renumbers:
                files.parts.erase(part);
                files.parts[++fresh] = bill;
                return fresh;
            case removes: files.parts.erase(part); return 0;
            case removes_customer:
                for (;;) {
                    // Takes a customer out on trial. That stands if no row was lost or at least
                    // three are left; otherwise his credit is put back and another is drawn. His
                    // number stays in absent until he is entered again, so at most one is missing
                    // at a time.
                    const auto before = files.rows();
                    absent = any_of(files.credits);
                    const int credit = files.credits.extract(absent).mapped();
                    if (files.rows() == before || files.rows() >= fewest_rows) return absent;
                    files.credits[absent] = credit;
                }
            default: files.credits[absent] = 7; return std::exchange(absent, 0);
        }
    }
    deed any_deed(int limit) {
        const auto what = static_cast<deed>(any(limit));
        if (what == removes_customer || what == enters_customer)
            return absent ? enters_customer : removes_customer;
        // Half of the renumberings and removals become charges, and once five have taken place, so
        // do the rest. As any(2) comes first, spare_rows goes down only when that half was not
        // drawn.
        return what >= renumbers && (any(2) || --spare_rows < 0) ? charges : what;
    }

    void let_colleague_work(int limit = deeds) {
        // Half of the time he takes the user's marked row, where the two meet. The part must have
        // a row, because his program reads part, bill and customer by number before it does the
        // deed.
        int part = files.has_row(marked) && any(2) ? marked : any_of(files.parts);
        while (!files.has_row(part)) part = any_of(files.parts);
        const deed what = any_deed(limit);
        const int bill = files.parts.at(part), wanted = note(what, part, bill, files.bills.at(bill));
        history += "colleague " + std::to_string(what) + " part " + std::to_string(part) + " " +
                   std::to_string(wanted) + "\n";
        press(colleague,
              std::to_string(part) + "\r" + std::to_string(what) + "\r" + std::to_string(wanted) + "\r",
              "done " + std::to_string(++done) + ".");
    }

    // The colleague may come in between, when the user's step has begun.
    void begin(const std::string& typed) {
        history += testing::PrintToString(typed) + "\n";
        user.type(typed);
        if (any(2)) return;
        wait_until_idle(user);
        // This limit leaves charging, giving a bill and giving a customer. Removing or renumbering
        // is kept out, since the user's deed still has to find its records by their old numbers.
        let_colleague_work(renumbers);
    }

    void work() {
        const deed what = any_deed(removes_customer);
        // Taken before begin, since the user's program goes on with the row it had when the key
        // was typed, whatever the colleague stores meanwhile.
        const int part = marked, bill = files.parts.at(part), code = files.bills.at(bill);
        begin("w" + std::to_string(what) + "\r");
        // A renumbered part takes along the bill that is stored by now, as its record is read
        // again. If the colleague has just given part 4 bill 107 instead of 104, the new part 201
        // has bill 107.
        const int wanted = note(what, part, what == renumbers ? files.parts.at(part) : bill, code);
        if (what == renumbers) marked = wanted;
        look(std::to_string(wanted) + "\r" + (what == removes ? down + up : ""));
    }

    void look_beside() {
        if (any(2)) return look(std::string(1, "brs"[any(3)]));
        // The card's screen moves through cust, the same object that the row joins. After the
        // visit to other customers the marked row must still show its own.
        begin("c" + down);
        look(down + cancel);
    }

    // The step behind the keys has the row as it is stored by now.
    void look(const std::string& typed, bool moves = false) {
        history += testing::PrintToString(typed) + "\n";
        // The t starts the mode that raises the number told on the screen. Once the next number is
        // there, the keys before it have been worked off, and an older screen can't be taken for
        // the new one.
        user.type(typed + "t");
        user.wait_until([&] { return user.find("told " + std::to_string(told + 1) + ".").row >= 0; },
                        "the next turn behind\n" + history);
        ++told;
        wait_until_idle(user);
        const int line = std::max(user.find("◆").row, 1);
        const std::string shown =
            user.line(line).substr(std::min<std::size_t>(user.line(line).find('=') + 1, 70));
        // Reads up to the first slash: "3/103/30/5." gives 3. Text without a leading number gives
        // 0, which is no part, so that play moves on.
        marked = std::atoi(shown.c_str());
        if (!moves && !files.has_row(marked)) return;  // it stays on the screen until he moves
        // After a move the part must have a row. If it has none, row gives "none" and the
        // comparison fails.
        EXPECT_EQ(shown, files.row(marked) + ".") << history << user.screen();
    }

    const screen_program& shop;
    std::mt19937 random;
    shop_files files;
    terminal user, colleague;
    std::string history;
    int spare_rows = 5;  // that a sorted list may lose
    int marked = 1, fresh = 200, absent = 0, told = 0, done = 0;
};

}  // namespace

static void prepare(const screen_program& shop, const std::string& rows) {
    // The keys that session types are the first letters of these prompts, and look searches for
    // the equals sign of the DISPLAY. In working, what is asked before wanted, just as work types
    // them.
    shop.write_file("main.spl", shop_objects + R"(
        FIELD what PIC 9 told PIC 9999
        MODE act PROMPT "Work" CURRENT LOCK PERFORM working
        MODE beside PROMPT "Beside" CURRENT PERFORM reading
        MODE card PROMPT "Card" CURRENT PERFORM looking
        MODE redraw PROMPT "Redraw" CURRENT
        MODE select-anew PROMPT "Select" CURRENT
        MODE tell PROMPT "Tell" CURRENT PERFORM telling
        SCREEN main SELECT )" + rows +
                                    R"( ALLOW search act beside card redraw select-anew tell
        DETAIL
            DISPLAY concat("=", str(part), "/", str(bill), "/", str(code), "/", str(credit), ".") @ 2,5
            CONFIRM WHEN FALSE CONFIRMED
                IF SCREEN-MODE = select-anew RE-SELECT REFRESH REVIEW END-IF
                IF SCREEN-MODE = redraw REFRESH REVIEW END-IF
            END-CONFIRM
        END-SCREEN
        SCREEN own-card WINDOW @ 12,1 TO @ 18,60 PRIMARY cust START-ON-CURRENT-RECORD ALLOW search
        DETAIL DISPLAY code @ 14,5 credit END-SCREEN
        PROCEDURE working ACCEPT what @ 20,5 ACCEPT wanted @ 20,10 )" +
                                    deeds_of_both + R"( END-PROCEDURE
        PROCEDURE reading EXTRACT parts ALL DETAIL GET bills KEY IS bill SET i += 1 END-EXTRACT END-PROCEDURE
        PROCEDURE looking DO own-card END-PROCEDURE
        PROCEDURE telling SET told += 1 DISPLAY concat("told ", str(told), ".") @ 20,50 END-PROCEDURE)");
    shop.write_file("other.spl", shop_objects + R"(
        FIELD what PIC 9 done PIC 9999 which PIC 999
        PROCEDURE main
            WHILE 1
                ACCEPT which @ 3,3 ACCEPT what @ 4,3 ACCEPT wanted @ 5,3
                GET parts KEY IS which GET bills KEY IS bill GET cust KEY IS code )" +
                                     deeds_of_both + R"(
                SET done += 1
                DISPLAY concat("done ", str(done), ".") @ 6,3
            END-WHILE
        END-PROCEDURE)");
    // All credits start equal, so at first place alone decides an order by credit. A charge then
    // moves the row.
    shop.write_file("create.spl", shop_objects + R"(
        PROCEDURE main
            OPEN cust TRUNCATE PERMANENT OPEN bills TRUNCATE PERMANENT OPEN parts TRUNCATE PERMANENT
            FOR i = 1 TO 9
                SET code = i * 10 SET credit = 5 INSERT cust
                SET bill = 100 + i INSERT bills
                SET part = i SET place = i INSERT parts
            END-FOR
        END-PROCEDURE)");
    shop.write_file("list.spl", shop_objects + R"(
        PROCEDURE main
            EXTRACT cust ALL DETAIL MESSAGE concat("cust ", str(code), " ", str(credit)) END-EXTRACT
            EXTRACT bills ALL DETAIL MESSAGE concat("bill ", str(bill), " ", str(code)) END-EXTRACT
            EXTRACT parts ALL DETAIL MESSAGE concat("part ", str(part), " ", str(bill)) END-EXTRACT
        END-PROCEDURE)");
    shop.run("zorcmp -l -n main other create list");
}

TEST_P(random_rows, show_their_records_as_stored_whoever_changes_them) {
    const screen_program shop;
    prepare(shop, GetParam());
    const int first = setting("ROWS_SEED", 1), count = setting("ROWS_STORM", 2);
    for (int seed = first; seed < first + count && !HasFailure(); ++seed) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        // The last session has left the files changed, while a new model starts from the nine
        // records again.
        shop.run("zorspl -b 0 create");
        session(shop, static_cast<unsigned>(seed)).play();
    }
}

const std::string whole = "* FROM parts, bills, cust ",
                  columns = "part, bill, code, credit FROM parts, bills, cust ",
                  list = " REVIEW OCCURS 4 REVIEW-FROM-START";
INSTANTIATE_TEST_SUITE_P(kinds, random_rows,
                         testing::Values(whole + "ORDER BY part", whole + "ORDER BY credit, place",
                                         whole + "ORDER BY part" + list,
                                         whole + "ORDER BY credit, place" + list,
                                         columns + "ORDER BY part" + list,
                                         columns + "ORDER BY credit, place" + list));
