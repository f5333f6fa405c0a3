// Screens whose rows join a hire with its customer and its article, or that look these up. Random modes read,
// enter and change what they like beside the row: the next one finds it in the fields again, and its UPDATE
// changes its own records.
#include <algorithm>
#include <random>

#include "tests/screens/clerk.h"
#include "tests/support/storm_setting.h"

using namespace keys;

namespace {

// code is the key of the customer and item that of the article; the hire's own number is the key
// in shop_files::hires.
struct hire {
    int code, item, fee;
};

// The model of the three files. The session changes it while it makes up the turns, so at the end
// it holds what the program should have stored.
struct shop_files {
    std::map<int, int> credits, stocks;  // by customer and by article
    std::map<int, hire> hires;

    // Order and wording must be those of list.spl, since play() compares the two texts as a whole.
    std::string lines() const {
        std::ostringstream lines;
        for (const auto& [code, credit] : credits) lines << "cust " << code << ' ' << credit << '\n';
        for (const auto& [item, stock] : stocks) lines << "item " << item << ' ' << stock << '\n';
        for (const auto& [number, each] : hires)
            lines << "hire " << number << ' ' << each.code << ' ' << each.item << ' ' << each.fee << '\n';
        return lines.str();
    }
    // Builds the text that PROCEDURE telling displays: hire, customer, article, fee, credit and
    // stock. Hire 1 starts as "1/10/5/0/5/20.". Customer and article are looked up through the
    // hire, so a changed number shows the other record's values.
    std::string row(int number) const {
        const hire& shown = hires.at(number);
        std::ostringstream row;
        row << number << '/' << shown.code << '/' << shown.item << '/' << shown.fee << '/'
            << credits.at(shown.code) << '/' << stocks.at(shown.item) << '.';
        return row.str();
    }
};

// What a mode does, and what the user types in the window that it opens.
struct turn {
    // The empty defaults allow shorter lists such as {"", statements}. An empty expected means
    // that the row isn't compared after this turn.
    std::string keys{}, statements{}, typed{}, expected{};
};

// The program and its user's keys, made up together.
struct session {
    // The starting records must be those that create.spl inserts: hire 2, for instance, has
    // customer 20, article 4 and fee 0. All turns are made here, before the program runs, because
    // their statements are compiled into it.
    session(unsigned seed, bool is_joined) : random(seed), joined(is_joined) {
        for (int i = 1; i <= 5; ++i) {
            files.credits[i * 10] = 5;
            files.stocks[i] = 20;
            files.hires[i] = {i * 10, 6 - i, 0};
        }
        for (int i = 0, count = setting("JOINED_TURNS", 25); i < count; ++i) add_turn();
        // Whatever the last random turn was, its effect on the row is still compared.
        turns.push_back({"t", "", "", files.row(place)});
    }

    shop_files files;
    std::vector<turn> turns;

  private:
    std::mt19937 random;
    bool joined;
    // place is the hire that the screen shows, from 1 to 5. fresh is the code for the next new
    // customer and goes up when one is inserted.
    int place = 1, fresh = 11;

    int any(int limit) { return static_cast<int>(random() % static_cast<unsigned>(limit)); }
    template <class Map>
    int any_other(const Map& file, int than) {
        // Draws until the key differs from than, so the map needs at least one other key.
        for (;;)
            if (const int key = std::next(file.begin(), any(static_cast<int>(file.size())))->first;
                key != than)
                return key;
    }

    // One turn in four moves to a neighbouring hire. The others run a mode with statements, a
    // third of them work on the row itself, the rest something beside it.
    void add_turn() {
        if (any(4) == 0) {
            // At hire 1 the only way is down, at hire 5 it is up, so place stays within 1 to 5.
            const bool down = place == 1 || (place < 5 && any(2));
            place += down ? 1 : -1;
            turns.push_back({down ? keys::down + "t" : keys::up + "t", "", "", files.row(place)});
            return;
        }
        turn made = any(3) == 0 ? work() : read_or_change_beside();
        // Both modes end in PROCEDURE acting: act performs it directly, inline by way of
        // CONFIRMED. The statements are the same for either.
        made.keys = std::string(1, "ai"[any(2)]);
        turns.push_back(made);
        // Without this turn the next mode follows at once and has to find the row as the last one
        // left it.
        if (any(2)) turns.push_back({"t", "", "", files.row(place)});
    }

    turn work() {
        // A reference, so the changes below go into the model itself.
        hire& own = files.hires.at(place);
        switch (any(5)) {
            case 0:
                // On a joined screen the statements add 1 through hires and then 10 through
                // far-hires, 11 in all; otherwise just the 1.
                own.fee += joined ? 11 : 1;
                return {
                    "",
                    std::string("SET fee += 1 UPDATE hires NO-WARNINGS") +
                        (joined ? " GET far-hires KEY IS hire LOCK SET far-hires.fee += 10 UPDATE far-hires"
                                : "")};
            case 1: ++files.credits[own.code]; return {"", "SET credit += 1 UPDATE cust NO-WARNINGS"};
            case 2: ++files.stocks[own.item]; return {"", "SET stock += 1 UPDATE items NO-WARNINGS"};
            case 3:
                // The model is changed first, and the statements are then made from the new
                // number.
                own.code = any_other(files.credits, own.code);
                return {"", number_given("code", "cust", own.code)};
            default:
                own.item = any_other(files.stocks, own.item);
                return {"", number_given("item", "items", own.item)};
        }
    }

    // By the number alone, with its record, or through another object.
    std::string number_given(const std::string& field, const std::string& object, int number) {
        const std::string given = std::to_string(number), set = "SET " + field + " = " + given;
        // The GET in case 1 needs no SET, because reading the record puts its key into the field
        // that UPDATE hires stores. The way through all-hires is taken on joined screens alone.
        switch (any(joined ? 3 : 2)) {
            case 0: return set + " UPDATE hires NO-WARNINGS";
            case 1: return "GET " + object + " KEY IS " + given + " UPDATE hires NO-WARNINGS";
            default: return "GET all-hires KEY IS hire LOCK " + set + " UPDATE all-hires NO-WARNINGS";
        }
    }

    // The hire itself stays as it is in these cases; only customers and articles change in the
    // model. A case that doesn't touch files must leave the stored records alone too.
    turn read_or_change_beside() {
        const hire own = files.hires.at(place);
        // Neither number belongs to the hire on the screen, so reading or changing these records
        // must not show in its row.
        const int other = any_other(files.credits, own.code), article = any_other(files.stocks, own.item);
        const std::string at = std::to_string(other), at_own = std::to_string(own.code),
                          unused = std::to_string(fresh);
        // A colleague who has waited for the record books as soon as the program has let it go.
        const std::string books =
            " GET far-cust KEY IS " + at_own + " LOCK SET far-cust.credit += 10 UPDATE far-cust";
        switch (any(24)) {
            case 0: return {"", "GET cust KEY IS " + at};
            // No customer has this code yet. Nothing is stored, so fresh isn't raised.
            case 1: return {"", "GET cust KEY IS " + unused + " ON ERROR 111 END-ON"};
            case 2: return {"", "EXTRACT cust ALL DETAIL SET other += 1 END-EXTRACT"};
            case 3:
                // The text in unused was made from fresh before it is raised here, so model and
                // statement mean the same customer.
                files.credits[fresh++] = 60;
                return {"", "SET code = " + unused + " SET credit = 60 INSERT cust"};
            // The code of another customer is put into the field. The statement is expected to
            // fail with error 100, and the model keeps both records unchanged.
            case 4: return {"", "SET code = " + at + " UPDATE cust NO-WARNINGS ON ERROR 100 END-ON"};
            case 5: return {"", "SET code = " + at + " INSERT cust ON ERROR 100 END-ON"};
            // The keys move about in the window over the row; play() adds the one that closes it.
            case 6: return {"", "DO card", down + down};
            case 7: return {"", "DO card", up};
            case 8: files.credits[own.code] = 70; return {"", "DO card", "c\r70\ry\r"};
            // The window sets the credit to 70, whatever it was before.
            case 9: return {"", "CALL \"reader\""};
            case 10: files.credits[own.code] += 10; return {"", "CALL \"writer\" PARAMETERS " + at_own};
            case 11:
                files.credits[own.code] += 10;
                return {"", "GET all-cust KEY IS " + at_own + " LOCK SET credit += 10 UPDATE all-cust"};
            case 12: return {"", "GET all-cust KEY IS " + at};
            case 13:
                files.credits[other] += 10;
                return {"", "GET all-cust KEY IS " + at + " LOCK SET credit += 10 UPDATE all-cust"};
            case 14: files.credits[own.code] += 10; return {"", books};
            case 15:
                files.credits[other] += 10;
                return {"", "GET cust KEY IS " + at + " LOCK SET credit += 10 UPDATE cust"};
            case 16:
                files.credits[fresh++] = 60;
                return {"", "SET code = " + unused + " SET credit = 60 INSERT all-cust"};
            case 17:
                files.stocks[article] += 10;
                return {"",
                        "GET items KEY IS " + std::to_string(article) + " LOCK SET stock += 10 UPDATE items"};
            case 18:
                return {"", "SET item = " + std::to_string(article) +
                                " UPDATE items NO-WARNINGS ON ERROR 100 END-ON"};
            case 19:
                // Where hires is the screen's PRIMARY object, the reading goes through all-hires
                // instead.
                if (!joined) return {"", "GET all-hires KEY IS 3"};
                return {"", "GET hires KEY IS " + std::to_string(any_other(files.hires, place))};
            case 20:
                files.credits[fresh] = 80;
                return {"", "DO new-card", std::to_string(fresh++) + "\r80\ry\r"};
            // The window stores 70 and the booking adds 10 to it, hence 80. Had either used an old
            // record, the sum would differ.
            case 21: files.credits[own.code] = 80; return {"", "DO card" + books, "c\r70\ry\r"};
            case 22:
                // 1 from the screen's own UPDATE and 10 from the booking that follows.
                files.credits[own.code] += 11;
                return {"", "SET credit += 1 UPDATE cust NO-WARNINGS" + books};
            default: return {"", "EXTRACT hires ALL DETAIL GET cust KEY IS code SET other += 1 END-EXTRACT"};
        }
    }
};

// The main program and the four beside it are compiled with these same objects, so they agree on
// the files. place is a second number in a hire, for a sort order that isn't the key's.
const std::string shop_objects = customer_file + R"(
    OBJECT items TYPE INDEXED FILE "items" RECORD item PIC 99 stock PIC 999 END-RECORD KEY item UNIQUE
    OBJECT hires TYPE INDEXED FILE "hires" RECORD hire PIC 99 code item fee PIC 999 place LIKE hire END-RECORD KEY hire UNIQUE
    OBJECT all-cust LIKE cust
    OBJECT all-hires LIKE hires
    OBJECT far-cust LIKE cust NO-JOINS
    OBJECT far-hires LIKE hires NO-JOINS
)";

}  // namespace

// Turns the session into the source of one program. Each turn with statements becomes an IF on the
// field turn, which PROCEDURE acting raises by one whenever it runs.
static std::string program_of(const std::string& screen, const session& played) {
    const bool is_sorted = screen.find("BY place") != std::string::npos;  // its rows have no current record
    std::string acts;
    int number = 0;
    // Moves and plain tells have no statements and don't run acting, so they must not be counted.
    // If a move comes first and an act second, that act is turn 1.
    for (const turn& each : played.turns)
        if (!each.statements.empty())
            acts += "IF turn = " + std::to_string(++number) + " " + each.statements + " END-IF\n";
    // A PRIMARY screen looks up customer and article in its DETAIL, a joined one has them in its
    // row. new-card has the title "Correct" because play() waits for that word before it types in
    // a window.
    return shop_objects + R"(
        FIELD turn PIC 999 told PIC 999 other PIC 999
        MODE act PROMPT "Act" CURRENT PERFORM acting
        MODE inline PROMPT "Inline" CURRENT
        MODE tell PROMPT "Tell" CURRENT PERFORM telling
        SCREEN main )" +
           screen + R"( ALLOW act inline tell search
        DETAIL
            DISPLAY hire @ 2,5 )" +
           (screen.starts_with("PRIMARY") ? "GET cust KEY IS code GET items KEY IS item" : "") + R"(
            DISPLAY code @ 2,10 credit @ 2,20 stock @ 2,30
            CONFIRM WHEN FALSE CONFIRMED IF SCREEN-MODE = inline DO acting END-IF END-CONFIRM
        END-SCREEN
        SCREEN card WINDOW @ 8,1 TO @ 14,60 PRIMARY cust START-ON-CURRENT-RECORD ALLOW search correct
        DETAIL ACCEPT code @ 10,5 ACCEPT credit @ 10,20 CONFIRM END-CONFIRM END-SCREEN
        SCREEN new-card WINDOW @ 8,1 TO @ 14,60 PRIMARY cust ALLOW entry-once
        DETAIL ACCEPT code @ 10,25 TITLE "Correct" ACCEPT credit @ 11,25 CONFIRM END-CONFIRM END-SCREEN
        PROCEDURE acting
            SET turn += 1
            )" +
           (is_sorted ? "GET hires KEY IS hire GET cust KEY IS code GET items KEY IS item\n" : "") + acts +
           R"(
            SET told += 1
            DISPLAY concat("told ", str(told), ".") @ 16,12
        END-PROCEDURE
        PROCEDURE telling
            SET told += 1
            DISPLAY concat(str(hire), "/", str(code), "/", str(item), "/", str(fee), "/", str(credit), "/", str(stock), ".   ") @ 17,12
            DISPLAY concat("told ", str(told), ".") @ 16,12
        END-PROCEDURE
)";
}

// Plays one seed: makes the session, compiles its program, creates the files anew, types the turns
// and compares the rows and finally the files. prepare() must have run, as create and list come
// from there.
static void play(const screen_program& shop, const std::string& screen, unsigned seed) {
    const session played(seed, !screen.starts_with("PRIMARY"));
    shop.write_file("main.spl", program_of(screen, played));
    shop.run("zorcmp -l -n main && zorspl -b 0 create");
    terminal user = shop.start();
    user.wait_for("Tell");
    std::string history;
    int told = 0;
    for (const turn& each : played.turns) {
        history += testing::PrintToString(each.keys) + " " + each.statements + " " +
                   testing::PrintToString(each.typed) + "\n";
        if (each.typed.empty()) {
            user.type(each.keys);
        } else {
            // The window has to be open before its keys are typed, or they would go to the main
            // screen.
            press(user, each.keys, "Correct");
            // card stays open after its work and needs cancel; new-card allows a single entry and
            // gets none.
            user.type(each.typed + (each.statements.starts_with("DO card") ? cancel : ""));
        }
        // acting and telling both raise told, and a turn runs exactly one of them, so one more is
        // awaited each time.
        const std::string awaited = "told " + std::to_string(++told) + ".";
        user.wait_until([&] { return user.find(awaited).row >= 0 && user.cursor().row == 22; },
                        awaited + " behind\n" + history);
        if (each.expected.empty()) continue;
        ASSERT_EQ(user.line(16).substr(11), each.expected) << history << user.screen();
    }
    // The user leaves before list reads the files, so the whole session is behind them.
    leave(user);
    EXPECT_EQ(shop.run_batch("list"), played.files.lines()) << history;
}

namespace {

// The parameter is the text between the screen's name and ALLOW.
class random_joined : public testing::TestWithParam<std::string> {};

}  // namespace

// These programs don't depend on the seed, so they are compiled once; play() writes main.spl for
// each seed.
static void prepare(const screen_program& shop) {
    shop.write_file("reader.spl", shop_objects + "PROCEDURE main GET cust KEY IS 30 END-PROCEDURE\n");
    shop.write_file("writer.spl", shop_objects + R"(
        PROCEDURE main PARAMETERS wanted PIC 999
            GET cust KEY IS wanted LOCK SET credit += 10 UPDATE cust
        END-PROCEDURE
)");
    // TRUNCATE empties files that an earlier seed has filled. place gets the same number as hire,
    // so both sort orders show the rows in the order that the session assumes.
    shop.write_file("create.spl", shop_objects + R"(
        FIELD i PIC 99
        PROCEDURE main
            OPEN cust TRUNCATE PERMANENT OPEN items TRUNCATE PERMANENT OPEN hires TRUNCATE PERMANENT
            FOR i = 1 TO 5
                SET code = i * 10 SET credit = 5 INSERT cust
                SET item = i SET stock = 20 INSERT items
            END-FOR
            FOR i = 1 TO 5 SET hire = i SET code = i * 10 SET item = 6 - i SET fee = 0 SET place = i INSERT hires END-FOR
        END-PROCEDURE
)");
    shop.write_file("list.spl", shop_objects + R"(
        PROCEDURE main
            EXTRACT cust ALL DETAIL MESSAGE concat("cust ", str(code), " ", str(credit)) END-EXTRACT
            EXTRACT items ALL DETAIL MESSAGE concat("item ", str(item), " ", str(stock)) END-EXTRACT
            EXTRACT hires ALL DETAIL
                MESSAGE concat("hire ", str(hire), " ", str(code), " ", str(item), " ", str(fee))
            END-EXTRACT
        END-PROCEDURE
)");
    shop.run("zorcmp -l -n reader writer create list");
}

TEST_P(random_joined, rows_keep_their_records) {
    const screen_program shop;
    prepare(shop);
    const int first = setting("JOINED_SEED", 1), count = setting("JOINED_STORM", 2);
    // Stops at the first seed that fails. With the defaults the seeds are 1 and 2; JOINED_SEED
    // starts at another one.
    for (int seed = first; seed < first + count && !HasFailure(); ++seed) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        play(shop, GetParam(), static_cast<unsigned>(seed));
    }
}

// The kinds ordered by place make acting read its three records again before it changes them.
INSTANTIATE_TEST_SUITE_P(kinds, random_joined,
                         testing::Values("SELECT * FROM hires, cust, items ORDER BY hire",
                                         "SELECT * FROM hires, cust, items ORDER BY hire REVIEW OCCURS 3 "
                                         "REVIEW-FROM-START",
                                         "SELECT * FROM hires, cust, items ORDER BY place",
                                         "SELECT * FROM hires, cust, items ORDER BY place REVIEW OCCURS 3 "
                                         "REVIEW-FROM-START",
                                         "PRIMARY hires", "PRIMARY hires REVIEW OCCURS 3 REVIEW-FROM-START"));
