// Forms under random keys, beside a colleague who changes the same file. A model says which record the form
// shows, and what is stored.
#include <algorithm>
#include <random>

#include "tests/screens/clerk.h"
#include "tests/support/storm_setting.h"

using namespace keys;

namespace {

// The same fields and keys, whatever stands around the fields.
struct form_kind {
    // The clauses stand between the screen's name and ALLOW, the fields in DETAIL behind code. The
    // default starts with ACCEPT, and correct() goes by that word to choose its keys.
    std::string clauses, fields = "ACCEPT town @ 4,10 ACCEPT credit @ 5,10 DEFAULT 5";
};

// GoogleTest finds PrintTo by argument-dependent lookup, so it has to stay in the namespace of
// form_kind.
void PrintTo(const form_kind& kind, std::ostream* out) {
    *out << kind.clauses << ": " << kind.fields;
}

}  // namespace

// Mode tell raises told and shows it at 16,12, where the test waits for it.
static std::string form_over(const form_kind& kind) {
    return R"(
        FIELD told PIC 9999
        MODE tell PROMPT "Tell" PERFORM telling
        SCREEN main )" +
           kind.clauses + R"( ALLOW search entry correct duplicate remove tell
        DETAIL
            ACCEPT code @ 3,10 )" +
           kind.fields + R"(
            CONFIRM WHEN SCREEN-MODE <> tell END-CONFIRM
        END-SCREEN
        SCREEN second-page DETAIL ACCEPT town @ 4,10 ACCEPT credit @ 5,10 DEFAULT 5 END-SCREEN
        PROCEDURE telling
            SET told += 1
            DISPLAY concat("told ", str(told), ".") @ 16,12
        END-PROCEDURE)";
}

namespace {

// A function that returns keys also brings file, place and state to where those keys should lead.
// The model is therefore ahead of the terminal until type_and_tell() has sent them;
// expect_record() then compares the two.
class random_form : public testing::TestWithParam<form_kind> {
  protected:
    // The terminal and the colleague are initialised from shop, so it must be declared before
    // them.
    const customers shop{9, form_over(GetParam())};
    customer_map file;
    // After a removal the old code stays here, because neighbour() searches from it: with 30
    // removed, down leads to 40 and up to 20.
    int place = 10;  // of the record that is shown, or was
    enum {
        on_record,
        removed,  // nothing is shown
        left,     // it is shown, but isn't one of the form's any more
        somewhere
    } state = on_record;
    int told = 0;
    std::mt19937 random{static_cast<unsigned>(setting("FORM_SEED", 1))};
    terminal user = shop.start();
    colleague other{shop};
    std::string history;

    random_form() {
        for (int code = 10; code <= 90; code += 10) file[code] = {"town" + std::to_string(code), 5};
    }

    int any(int limit) { return static_cast<int>(random() % static_cast<unsigned>(limit)); }
    // Draws until a code is free, so at least one from 1 to 120 must be.
    int unused_code() {
        for (;;)
            if (const int code = 1 + any(120); !file.contains(code)) return code;
    }
    // The one condition the model knows is credit < 50; a kind with another WHERE needs its own
    // test here. The code must be in file, or at() throws.
    bool is_selected(int code) const {
        return GetParam().clauses.find("WHERE") == std::string::npos || file.at(code).credit < 50;
    }

    // Codes come in ascending order: going down, the first one above place is kept; going up, each
    // one below overwrites the last. From 30, with 20 and 40 beside it, that gives 40 or 20. The
    // result 0 means none, as codes start at 1.
    int neighbour(bool down) const {
        int found = 0;
        for (const auto& [code, record] : file)
            if (is_selected(code) && (down ? code > place && found == 0 : code < place)) found = code;
        return found;
    }
    std::string step(bool down) {
        int next = neighbour(down);
        // A record that no longer belongs to the form is left even at the end of the file, by
        // turning to the other side. In the other states place and state stay as they are there.
        if (next == 0 && state == left) next = neighbour(!down);
        if (next != 0) place = next, state = on_record;
        return down ? ::down : up;
    }

    std::string change_elsewhere() {
        const int code = 1 + any(120);
        if (code == place) return "";
        const std::string number = std::to_string(code);
        if (!file.contains(code)) {
            other.does(colleague::inserts, code);
            file[code] = {"o" + number, 5};
        } else if (any(2)) {
            other.does(colleague::deletes, code);
            file.erase(code);
        } else {
            other.does(colleague::renames, code);
            file[code].town = "u" + number;
        }
        history += "[" + number + "] ";
        // The step is worked out after file has changed, so an inserted 35 is what follows 30, not
        // 40.
        return step(any(2));
    }

    std::string find() {
        const auto found = std::next(file.begin(), any(static_cast<int>(file.size())));
        if (!is_selected(found->first)) return "";
        place = found->first;
        state = on_record;
        return "f" + std::to_string(place) + "\r";
    }

    // Perhaps one that is declined, and perhaps one that is confirmed.
    std::string enter(const customer& fresh) {
        const int code = unused_code();
        const std::string start = std::to_string(code) + "\r" + fresh.town + "\r";
        // One time in three a whole record is typed first and declined; its empty credit line
        // leaves the default. Nothing is stored, so the same code can be typed again.
        const std::string keys = any(3) ? "e" : "e" + start + "\rn\r";
        if (any(3) == 0) {
            if (state != on_record) state = somewhere;
            return keys + cancel;
        }
        file[code] = fresh;
        place = code;
        // With a credit of 60 the record is stored but not selected under WHERE, so
        // expect_record() has to learn from the screen which one is shown.
        state = is_selected(code) ? on_record : somewhere;
        return keys + start + std::to_string(fresh.credit) + "\ry\r" + cancel;
    }

    std::string correct(const customer& changed) {
        const int code = unused_code();
        const std::string credit = std::to_string(changed.credit);
        // Perhaps the user goes back from the question, and forward again: from the last field, or the first
        // where the others stand on a page or in an IF.
        const std::string forward = GetParam().fields.starts_with("ACCEPT") ? "\r" : "\r\r\r";
        const std::string yes = (any(3) ? "" : up + forward) + "y\r";
        switch (any(5)) {
            case 0: return "c\r" + changed.town + "\r" + credit + "\rn\r\r";
            case 1: return "c\r" + changed.town + "\r" + cancel + "\r";
            case 2: file[place].town = changed.town; return "c\r" + changed.town + finish + yes;
            case 3:
                // The right side is evaluated first: the record is taken out under its old code,
                // then put back under the new one.
                file[code] = file.extract(place).mapped();
                place = code;
                return "c" + std::to_string(code) + "\r\r\r" + yes;
            default:
                file[place].credit = changed.credit;
                if (!is_selected(place)) state = left;
                return "c\r\r" + credit + "\r" + yes;
        }
    }

    // What the user types next; the model does the same.
    std::string next_keys(int turn) {
        const customer fresh = {"t" + std::to_string(turn), any(4) ? 7 : 60};
        // Of 16 numbers, 0 to 4 step, 5 finds, 6 and 7 enter, 8 to 10 correct, 11 removes, 12
        // duplicates, and 13 to 15 let the colleague act.
        const int what = any(16);
        if (what < 5) return step(what < 3);
        if (what == 5) return find();
        if (what < 8) return enter(fresh);
        if (what > 12) return change_elsewhere();
        // Correcting, removing and duplicating need a record that the form still holds; without
        // one, just the mode tell is typed.
        if (state != on_record) return "";
        if (what < 11) return correct(fresh);
        if (what == 11) {
            if (any(3) == 0) return "rn\r";
            file.erase(place);
            state = removed;
            return "ry\r";
        }
        const int code = unused_code();
        file[code] = customer(file[place]);
        place = code;
        return "d" + std::to_string(code) + "\r\r\ry\r";
    }

    void type_and_tell(const std::string& typed) {
        history += testing::PrintToString(typed) + " ";
        // The number rises with each turn, so an earlier message can't be taken for this one, and
        // the full stop keeps "told 1." from matching "told 12.".
        press(user, typed + "t", "told " + std::to_string(++told) + ".");
        user.wait_until([&] { return user.cursor().row == 22; }, "the mode bar");
    }

    void expect_record() {
        const std::string number = user.text(2, 9, 3);
        if (state == somewhere) {
            // A blank field gives 0, which isn't in file, so an empty form fails the check below.
            place = std::atoi(number.c_str());
            state = on_record;
            ASSERT_TRUE(file.contains(place) && is_selected(place));
        }
        // Screen positions count from 0 here, so code at 3,10 is read at 2,9. An empty form gives
        // 3 + 1 + 8 + 3 = 15 blanks.
        ASSERT_EQ(number + ' ' + user.text(3, 9, 8) + user.text(4, 9, 3) + '\n',
                  state == removed ? std::string(15, ' ') + '\n' : line_of(place, file.at(place)));
    }
};

}  // namespace

TEST_P(random_form, shows_its_record_and_stores_what_is_confirmed) {
    user.wait_for("Tell");
    for (int turn = 0, turns = setting("FORM_STORM", 60); turn < turns; ++turn) {
        type_and_tell(next_keys(turn));
        // An ASSERT in a helper returns from that helper alone; this macro is what ends the test.
        ASSERT_NO_FATAL_FAILURE(expect_record()) << history << "\n" << user.screen();
    }
    EXPECT_EQ(shop.stored(), lines_of(file));
}

// The last two kinds put town and credit on another page or in IFs. Their fields don't start with
// ACCEPT, so correct() uses three Enters to come forward again.
INSTANTIATE_TEST_SUITE_P(kinds, random_form,
                         testing::Values(form_kind{"PRIMARY cust"},
                                         form_kind{"PRIMARY cust WHERE credit < 50"},
                                         form_kind{"FORM-ENTRY PRIMARY cust"},
                                         form_kind{"SELECT * FROM cust ORDER BY code FOR UPDATE"},
                                         form_kind{"PRIMARY cust", "DO second-page SAME ONCE SUB-SCREEN"},
                                         form_kind{"PRIMARY cust",
                                                   "IF code > 0 ACCEPT town @ 4,10 END-IF "
                                                   "IF code > 0 ACCEPT credit @ 5,10 DEFAULT 5 END-IF"}));
