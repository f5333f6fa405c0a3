// Whatever the statements of a screen only look at, its user sees and stores the same as without them. Both
// programs get the same random keys.
#include <random>
#include <utility>

#include "tests/screens/clerk.h"
#include "tests/support/storm_setting.h"

using namespace keys;

namespace {

// Both the file set-up in the test and the tally in random_keys start from this number, so that
// the generator knows how many records are left without asking the program.
constexpr int first_records = 9;

struct kind {
    std::string name, clauses;
    bool is_list = false, stays_in_correct = false;
    bool has_second_screen = false;  // on which its last fields stand
};

// The user's next keys. They lead from the mode bar back to it, and never to a question that drops those
// behind it.
class random_keys {
  public:
    random_keys(const kind& of_screen, unsigned seed) : screen(of_screen), random(seed) {}

    // At two records or fewer the choice is fixed at 4, which enters one, so a removal starts from
    // at least three and leaves at least two. Of the ten draws, 7 to 9 fall to the default and
    // correct a record. Forms turn the two list keys into plain arrows.
    std::string next() {
        // Behind a removal one of the two arrows may find no record.
        if (!std::exchange(is_on_record, true)) return any(3) ? up + down : enter_record();
        switch (records > 2 ? any(10) : 4) {
            case 0: return down;
            case 1: return up;
            case 2: return screen.is_list ? finish : down;
            case 3: return screen.is_list ? page_up : up;
            case 4: return enter_record();
            case 5:
                // Makes the next call start with arrows, or with a new record in one case of
                // three, before any key that needs a current record.
                is_on_record = false;
                --records;
                return "ry" + enter;
            case 6: ++records; return "d" + unused_code() + town() + enter + "y" + enter + leave_correct();
            default: return correct();
        }
    }

  private:
    // Takes the remainder of the raw draw, because the standard fixes the output of mt19937 but
    // not that of its distributions. The limit must be above zero.
    int any(int limit) { return static_cast<int>(random() % static_cast<unsigned>(limit)); }
    // Steps by 37 within 0 to 999, which meets all thousand values before one comes back, and adds
    // 1 to a multiple of ten in the result only: 100 leads to 137, 174 and so on, and 470 is typed
    // as 471 while the next step still counts from 470 to 507.
    std::string unused_code() {
        last_code = (last_code + 37) % 1000;
        return std::to_string(last_code + (last_code % 10 == 0)) + enter;
    }
    std::string town() { return std::string(1, static_cast<char>('a' + any(26))) + enter; }
    std::string enter_record() {
        ++records;
        return "e" + unused_code() + town() + enter + "y" + enter + cancel;
    }
    // With STAY-IN-CORRECT one more cancel is needed to get back to the mode bar, after a
    // duplicate as well as after a correction.
    std::string leave_correct() const { return screen.stays_in_correct ? cancel : ""; }
    std::string correct() {
        const std::string first = "c" + (any(3) ? enter : unused_code());
        const std::string rest = town() + (any(2) ? enter : "8" + enter) + "y" + enter;
        return first + rest + leave_correct();
    }

    // Only a reference is kept, so the kind must outlive the generator.
    const kind& screen;
    std::mt19937 random;
    int last_code = 100, records = first_records;
    bool is_on_record = true;
};

// What else can stand where a program looks at the file; tried with other seeds than the first.
const std::string other_looks[] = {
    "SAVE cust EXTRACT cust IF code > 40 BREAK END-IF END-EXTRACT RESTORE cust",
    "SAVE cust SELECT * FROM cust ORDER BY town DETAIL BREAK END-SELECT RESTORE cust",
    "SELECT n = SUM(credit) FROM cust DETAIL END-SELECT",
    "SAVE cust GET cust FIRST ON ERROR SET n = 1 END-ON GET cust NEXT ON ERROR SET n = 1 END-ON RESTORE cust",
    "SAVE cust GET cust LAST ON ERROR SET n = 1 END-ON RESTORE cust",
    "SAVE cust GET cust NEXT ON ERROR SET n = 1 END-ON RESTORE cust",
    "SELECT * FROM cust WHERE credit = 5 DETAIL "
    "SELECT * FROM cust WHERE code > 300 DETAIL SET n += 1 END-SELECT END-SELECT",
};

class looking : public testing::TestWithParam<kind> {
  protected:
    // Builds the same screen with or without the looking statements; without them each place holds
    // a single space. The mode tell counts up and shows its count, and skips the confirmation, so
    // one key is enough to run it.
    static std::string program(const kind& screen, bool looks) {
        const auto seed = static_cast<unsigned>(setting("LOOK_SEED", 1));
        std::mt19937 random(seed);
        const auto look = [&](const std::string& statements) {
            // Seed 1 keeps the statements written at each place. Other seeds draw 0 to 9: 0 to 6
            // pick from other_looks, 7 to 9 keep the written ones. A look may change n, which no
            // screen shows.
            const std::size_t other =
                seed == 1 ? std::size(other_looks) : random() % (std::size(other_looks) + 3);
            return looks ? " " + (other < std::size(other_looks) ? other_looks[other] : statements) + " "
                         : " ";
        };
        // A list has the whole record on row 3, beside the code; a form puts the later fields on
        // row 4.
        const std::string row = screen.is_list ? " @ 3," : " @ 4,";
        const std::string later_fields = "ACCEPT town" + row + "20 VALIDATIONS" +
                                         look(
                                             "SAVE cust GET cust KEY IS 30 ON ERROR SET n = 1 END-ON "
                                             "RESTORE cust") +
                                         "END-VALIDATIONS ACCEPT credit" + row + "40 DEFAULT 5";
        const std::string call = look("IF SCREEN-MODE = entry OR SCREEN-MODE = correct CALL \"sub\" END-IF");
        const std::string sum = "EXTRACT cust SET n += credit END-EXTRACT";
        return "FIELD n PIC 9(6) told PIC 9999 MODE tell PROMPT \"Tell\" PERFORM telling "
               "SCREEN main " +
               screen.clauses + " ALLOW search entry correct duplicate remove tell DETAIL" + look(sum) +
               "ACCEPT code @ 3,10" + look("SELECT * FROM cust DETAIL SET n += credit END-SELECT") +
               (screen.has_second_screen ? "DO page-two SAME ONCE SUB-SCREEN" : later_fields) + call +
               "CONFIRM WHEN SCREEN-MODE <> tell BEFORE" + look("SET n = 5") +
               "CONFIRMED IF SCREEN-MODE <> tell" + look(sum) + "END-IF " +
               "END-CONFIRM AFTER BACK-TO-DETAIL END-SCREEN SCREEN page-two DETAIL " + later_fields +
               " END-SCREEN PROCEDURE telling SET told += 1 "
               "DISPLAY concat(\"told \", str(told), \".\") @ 16,12 END-PROCEDURE";
    }
};

}  // namespace

TEST_P(looking, changes_nothing_for_the_user) {
    const std::string called =
        customer_file +
        "FIELD n PIC 9(6) PROCEDURE main EXTRACT cust SET n += credit END-EXTRACT END-PROCEDURE";
    const customers plain(first_records, program(GetParam(), false)),
        shop(first_records, program(GetParam(), true));
    // The program with looks may call sub, so it is compiled before the terminals start. The plain
    // one has no call.
    shop.write_file("sub.spl", called + "\n");
    shop.run("zorcmp -ln sub");
    terminal user = plain.start(), other = shop.start();
    user.wait_for("Tell");
    other.wait_for("Tell");
    random_keys keys(GetParam(), static_cast<unsigned>(setting("LOOK_SEED", 1)));
    std::string history;
    for (int told = 1, turns = setting("LOOK_STORM", 30); told <= turns; ++told) {
        const std::string typed = keys.next();
        history += testing::PrintToString(typed) + " ";
        // The count is new in each turn, so the text of an earlier turn can't be taken for this
        // one, and the dot keeps "told 1" from matching "told 10". The field told has four digits,
        // which limits the turns to 9999.
        for (terminal* const each : {&user, &other})
            press(*each, typed + "t", "told " + std::to_string(told) + ".");
        // Stops at the first difference, with all keys typed so far in readable form.
        ASSERT_EQ(other.screen(), user.screen()) << history;
    }
    EXPECT_EQ(shop.stored(), plain.stored()) << history;
}

// Designated initializers must follow the order of the members in kind; flags left out are false.
static const kind kinds[] = {
    {.name = "form", .clauses = "PRIMARY cust"},
    {.name = "form_entry", .clauses = "PRIMARY cust FORM-ENTRY"},
    {.name = "two_screens", .clauses = "PRIMARY cust FORM-ENTRY", .has_second_screen = true},
    {.name = "list", .clauses = "PRIMARY cust REVIEW OCCURS 4", .is_list = true},
    {.name = "corrected_list",
     .clauses = "PRIMARY cust STAY-IN-CORRECT REVIEW OCCURS 4",
     .is_list = true,
     .stays_in_correct = true},
};
// GoogleTest takes only letters, digits and underscores in these names, and each must be unique.
INSTANTIATE_TEST_SUITE_P(at, looking, testing::ValuesIn(kinds),
                         [](const auto& each) { return each.param.name; });
