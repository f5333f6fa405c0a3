// Fields of every kind under random keys, with values that are longer, more exact and more negative than the
// fields show. A model says what is stored: what was typed, and else what was there before.
#include <algorithm>
#include <map>
#include <random>
#include <sstream>
#include <vector>

#include "tests/screens/clerk.h"
#include "tests/support/storm_setting.h"

using namespace keys;

namespace {

const std::string copy = "\7", rest = "\33[23~", insert = "\33[2~", erase = "\33[3~", backspace = "\x7F";

// Decides how a value is typed and foretold: a text character by character, a number as a whole, a
// moment by its first two characters or as a whole.
enum kind_of_value { text, number, moment };

struct field {
    std::string name, type, picture;
    kind_of_value kind;
    int width;                          // on the screen
    int size = 0;                       // of a text; of a number that is typed, its decimals
    std::string least = {}, most = {};  // of the numbers that stand for its first values
};

// The order is that of the record and of the single-record screen, and in_lists picks from it by
// index, so a field put in between shifts what is picked there.
const std::vector<field> all_fields = {
    {"wide", "PIC X(20)", "PIC X(8)", text, 8, 20},
    {"word", "PIC X(6)", "", text, 6, 6},
    {"ended", "TYPE STRING PIC X(12)", "PIC X(5)", text, 5, 12},
    {"amount", "PIC S9(6)V99", "PIC 'zz,zz9.99'", number, 9, 2, "-999999.99", "999999.99"},
    {"exact", "PIC S9(4)V9999", "PIC 'zzz9.9'", number, 6, 1, "-2000", "2000"},
    {"plain", "PIC S999.99", "", number, 7, 2, "-999.99", "999.99"},
    {"squeezed", "PIC S9(5)V99 TYPE PACKED", "PIC 'zz9.99cr'", number, 8, 2, "-2000", "2000"},
    {"written", "PIC 9(6) TYPE ZONED", "PIC 999", number, 3, 0, "0", "999999"},
    {"rough", "PIC S9(5)V999 TYPE FLOAT", "PIC 'zz9.9'", number, 5, 1, "-200", "200"},
    {"rich", "TYPE MONEY", "PIC '$$,$$9'", number, 6, 0, "-99999", "99999"},
    {"born", "TYPE DATE", "PIC 'dd/mm/yy'", moment, 8, 0, "1", "65000"},
    {"due", "TYPE DATE", "", moment, 11, 0, "1", "65000"},
    {"opens", "TYPE TIME", "PIC 'hh:mm'", moment, 5, 0, "0", "86399"},
    {"shuts", "TYPE TIME", "", moment, 8, 0, "0", "86399"},
    {"stamp", "TYPE DATE-TIME", "PIC 'dd/mm/yy hh:mm'", moment, 14, 0, "100000", "3400000000"},
    {"clock", "TYPE LOCAL-DATE-TIME", "PIC 'dd/mm/yyyy'", moment, 10, 0, "100000", "3400000000"},
    {"paid", "TYPE BOOLEAN", "", number, 1, 0, "0", "1"},
    {"ink", "TYPE COLOR", "", number, 5, 0, "0", "99999"},
    {"edge", "PIC X(30)", "", text, 10, 30},
};
// As many as fit on one line, in the order in which the list accepts them. The last is edge, which
// form puts at the right margin.
const field* const in_lists[] = {&all_fields[0],  &all_fields[3],  &all_fields[4],    &all_fields[7],
                                 &all_fields[10], &all_fields[12], &all_fields.back()};

// Gathers keys without sending them. The methods that type a value also return what should be
// stored afterwards, so keys and model come from the same draws.
struct random_keys {
    std::mt19937 random;
    std::string keys{};

    int below(int limit) { return static_cast<int>(random() % static_cast<unsigned>(limit)); }
    bool one_in(int count) { return below(count) == 0; }
    void press(const std::string& key) { keys += key; }
    // Presses from none up to most keys; the same one may come more than once.
    void press_some(std::initializer_list<std::string> some, int most) {
        for (int i = below(most + 1); i > 0; --i) press(some.begin()[below(static_cast<int>(some.size()))]);
    }

    std::string edit_text(const field& of, const std::string& old);
    std::string type_number(const field& of);
    std::string type_moment(const field& of, const std::string& old);
    std::string leave_unchanged(const field& of, bool arrows);
    std::string change(const field& of, const std::string& old);
    std::string enter_new(const field& of);
};

}  // namespace

// Blanks at the end do not count in comparisons. A value of blanks becomes empty, as npos + 1 is
// 0.
static std::string without_end(std::string value) {
    return value.substr(0, value.find_last_not_of(' ') + 1);
}

// What is typed stands before the cursor, and what was there behind it. Enter drops that, but for what is out
// of sight when the cursor has been copied up to the field's edge.
std::string random_keys::edit_text(const field& of, const std::string& old) {
    std::string typed, behind = old;
    // Runs parallel to typed: true where the cursor passed over an old character by copying it,
    // false where a new one was put in.
    std::vector<bool> copied;
    bool inserting = false;
    const auto room = static_cast<std::size_t>(of.size);
    const auto add = [&](char character, bool is_copy) {
        // With the cursor behind the last position a further character has no effect.
        if (typed.size() == room) return;
        typed += character;
        copied.push_back(is_copy);
        // Overwriting uses up the old character under the cursor, inserting pushes it on. With
        // "abc" there, an x leaves "bc" behind it in the first case and "abc" in the second, so
        // inserting can make the whole longer than the field.
        if (!inserting) behind.erase(0, 1);
    };
    // Up to three keys more than the field has room for, so that its end is reached and overrun
    // now and then.
    for (int i = below(of.size + 4); i > 0; --i) {
        switch (below(10)) {
            case 0:
                press(insert);
                inserting = !inserting;
                break;
            case 1:
                press(erase);
                if (typed.size() < room) behind.erase(0, 1);
                break;
            case 2:
                // In these two states the key is not pressed at all, so the model needs no rule
                // for them.
                if (inserting || typed.empty()) break;
                press(backspace);
                typed.pop_back();
                copied.pop_back();
                // The character is replaced by a blank and the rest does not move up: with "ab"
                // before the cursor and "c" behind, "a" and " c" remain.
                behind.insert(0, 1, ' ');
                break;
            case 3:
            case 4:
                press(copy);
                // Copying past the old text gives a blank. While inserting, the copied character
                // also stays behind the cursor, so it counts as a new one.
                add(behind.empty() ? ' ' : behind[0], !inserting);
                break;
            default: {
                const auto letter = static_cast<char>(one_in(6) ? ' ' : 'a' + below(26));
                press(std::string(1, letter));
                add(letter, false);
            }
        }
    }
    const std::string whole = without_end(typed + behind);
    const bool fits = whole.size() <= room;
    // Holds if the last character was copied and the cursor has reached the visible edge. After
    // eight copies in wide, which shows 8 of its 20 characters, Enter keeps the other twelve.
    const bool keeps_rest =
        !copied.empty() && copied.back() && typed.size() >= static_cast<std::size_t>(of.width);
    const bool takes_rest = fits && one_in(2);
    if (!fits && keeps_rest && typed.size() < room) press(" ");  // which ends the text there
    press(takes_rest ? rest : enter);
    // With nothing typed, Enter leaves the old value even if characters were erased. The rest key
    // takes what is left after erasing, unless that is blank.
    if (typed.empty()) return takes_rest && !whole.empty() ? whole : old;
    return takes_rest || (keeps_rest && fits) ? whole : without_end(typed);
}

std::string random_keys::type_number(const field& of) {
    // Narrow fields get one digit, others up to two. The decimal is never 0, so the typed text,
    // such as 42.7, has no closing zero that the listed number would lack.
    std::string typed = std::to_string(1 + below(of.width > 3 ? 99 : 9));
    if (of.size > 0) typed += "." + std::to_string(1 + below(9));
    // With blanks up to the field's end, there is no rest to be taken.
    if (one_in(2)) {
        // The difference cannot be negative: the longest number, 99.9, has four characters, and
        // the fields with decimals show at least five.
        press(std::string(static_cast<std::size_t>(of.width) - typed.size(), ' ') + typed + rest);
    } else {
        press(typed + enter);
    }
    return typed;
}

// A day or an hour, and the rest as it is; or the whole of it.
std::string random_keys::type_moment(const field& of, const std::string& old) {
    const std::string day = "29-FEB-2024", time = "23:05:59";
    // An empty old value has no rest to keep, so a full one is made up for it, by type: a day, an
    // hour, or both.
    std::string value = !old.empty()             ? old
                        : of.type == "TYPE DATE" ? day
                        : of.type == "TYPE TIME" ? time
                                                 : day + " " + time;
    // 10 to 19 is valid both as a day of any month and as an hour, so whatever follows can stay.
    const std::string first = std::to_string(10 + below(10));
    // Relies on values beginning with two digits: with 14, "29-FEB-2024" becomes "14-FEB-2024" and
    // "23:05:59" becomes "14:05:59".
    value.replace(0, 2, first);
    if (old.empty() || one_in(3)) {
        press(value + enter);
    } else if (one_in(2)) {
        press(first + rest);
    } else {
        // Copies the rest of what the field shows. What its picture leaves out has to survive too:
        // 12 typed over 09:15:42 in opens gives 12:15:42, although only hh:mm is shown.
        press(first);
        for (int i = 2; i < of.width; ++i) press(copy);
        press(enter);
    }
    return value;
}

// Presses keys that must not alter the value and returns the one that ends the field, which the
// caller has yet to press.
std::string random_keys::leave_unchanged(const field& of, bool arrows) {
    if (arrows && one_in(3)) {
        press_some({"x", "7", copy, insert, backspace, erase}, 5);
        return right;  // which drops all that
    }
    // Inserting and erasing change nothing as long as no character is typed. Copies go at least to
    // the visible edge, eight in wide, because Enter after fewer would cut a text off there.
    if (one_in(3))
        press_some({insert, erase}, 3);
    else if (one_in(3))
        for (int i = of.width + below(of.size + 1); i > 0; --i) press(copy);
    else if (one_in(2))
        return rest;
    return enter;
}

std::string random_keys::change(const field& of, const std::string& old) {
    switch (of.kind) {
        case text: return edit_text(of, old);
        case number: return type_number(of);
        default: return type_moment(of, old);
    }
}

// What the list shows for a field that was never filled: a time is midnight, while a date or a
// text is blank.
static std::string nothing_in(const field& of) {
    return of.kind == number ? "0" : of.type == "TYPE TIME" ? "00:00:00" : "";
}

// Has to equal what the list program writes before the "=": the code in two places, a blank and
// the name, as in " 7 wide".
static std::string key_of(int code, const field& of) {
    return (code < 10 ? " " : "") + std::to_string(code) + " " + of.name;
}

// In a new record a field begins as zero or blank, which Enter takes.
std::string random_keys::enter_new(const field& of) {
    // The editing starts from an empty text, so copies give blanks and there is no old value to
    // fall back on.
    if (of.kind == text) return edit_text(of, "");
    if (one_in(3)) {
        press(one_in(2) ? rest : enter);
        return nothing_in(of);
    }
    return of.kind == number ? type_number(of) : type_moment(of, "");
}

// Begins all three programs, so that they agree on the layout of the file they share.
static std::string fields_of_file() {
    std::string record = "FIELD code PIC 99 ";
    for (const field& one : all_fields) record += "FIELD " + one.name + " " + one.type + "\n";
    record += "OBJECT things TYPE INDEXED FILE 'things' RECORD code ";
    for (const field& one : all_fields) record += one.name + " ";
    return record + "END-RECORD KEY code UNIQUE\n";
}

namespace {

constexpr int records = 6;

using stored_values = std::map<std::string, std::string>;  // by "number field"

// Writes and compiles three programs: create fills the file, list tells what is in it, and main is
// the screen under test. The file is filled before the constructor returns.
struct things : screen_program {
    things(std::mt19937& random, bool as_list) {
        std::string create = fields_of_file() + "PROCEDURE main OPEN things CREATE\n",
                    list = fields_of_file() + "PROCEDURE main EXTRACT things ALL DETAIL\n";
        for (int no = 1; no <= records; ++no) {
            create += "SET code = " + std::to_string(no) + "\n";
            for (const field& one : all_fields) {
                create += "SET " + one.name + (one.kind == text ? " = " : " = 0 + ");
                if (one.kind == text) {
                    std::string letters;
                    for (auto length = random() % static_cast<unsigned>(one.size + 1); length > 0; --length)
                        letters += static_cast<char>(random() % 7 ? 'A' + random() % 26 : ' ');
                    // The closing blank keeps the literal from being empty when no letters were
                    // drawn; without_end takes it off again when the list is read.
                    create += "'" + letters + " '\n";
                } else {
                    const double least = std::stod(one.least), most = std::stod(one.most);
                    // The generator's numbers end one below 4294967296, so the fraction stays
                    // under 1 and the value under most.
                    const double value =
                        least + (most - least) * static_cast<double>(random()) / 4294967296.0;
                    // Numbers get six decimals, more than the screen shows, while moments have to
                    // be whole.
                    create += one.kind == number ? std::to_string(value)
                                                 : std::to_string(static_cast<std::int64_t>(value));
                    create += "\n";
                }
            }
            create += "INSERT things\n";
        }
        // One line for each field of each record, such as " 3 word=AB", which stored takes apart
        // at the "=".
        for (const field& one : all_fields)
            list += "MESSAGE code ' " + one.name + "=' " +
                    (one.kind == number ? "str(" + one.name + ")" : one.name) + "\n";
        write_file("create.spl", create + "END-PROCEDURE\n");
        write_file("list.spl", list + "END-EXTRACT END-PROCEDURE\n");
        write_file("main.spl", fields_of_file() + form(as_list));
        run("zorcmp -l -n main create list && zorspl -b 0 create");
    }

    static std::string form(bool as_list) {
        // The mode tell counts its calls on the screen, which lets the test see when the keys
        // before it have been worked off.
        std::string screen = R"(
            FIELD told PIC 9999
            MODE tell PROMPT "Tell" PERFORM telling
            PROCEDURE telling
                SET told += 1
                DISPLAY concat("told ", str(told), ".") @ 22,50
            END-PROCEDURE
            SCREEN main PRIMARY things )";
        screen += as_list ? "REVIEW OCCURS 4 ALLOW search entry correct tell DETAIL ACCEPT code @ 3,3\n"
                          : "ALLOW search entry correct tell DETAIL ACCEPT code @ 1,20\n";
        int row = 2, column = 7;
        const auto accept = [&](const field& one) {
            // In a list the fields follow one another with a blank between: wide at 7 shows 8
            // characters, so amount is at 16. Edge is at 71 in both forms, and its ten visible
            // characters end in column 80.
            const int place = one.name == "edge" ? 71 : as_list ? column : 20;
            screen += "ACCEPT " + one.name + " @ " + std::to_string(as_list ? 3 : row++) + "," +
                      std::to_string(place) + " " + one.picture + " OPTIONAL\n";
            column += one.width + 1;
        };
        if (as_list)
            for (const field* one : in_lists) accept(*one);
        else
            for (const field& one : all_fields) accept(one);
        return screen + "CONFIRM AUTO END-CONFIRM END-SCREEN\n";
    }

    // Runs the list program at each call, so it tells what is in the file and not what the screen
    // shows.
    stored_values stored() const {
        stored_values values;
        std::istringstream lines(run_batch("list"));
        for (std::string line; std::getline(lines, line);) {
            const std::size_t at = line.find('=');
            values[line.substr(0, at)] = without_end(line.substr(at + 1));
        }
        return values;
    }
};

class random_fields : public testing::TestWithParam<bool> {};

}  // namespace

TEST_P(random_fields, hold_what_was_typed_and_else_what_they_held) {
    random_keys typist{std::mt19937(static_cast<unsigned>(setting("FIELD_SEED", 1)))};
    // Draws the first records from the typist's generator, so one seed settles both the data and
    // the keys.
    const things program(typist.random, GetParam());
    // Read back from the file instead of taken from the numbers drawn, which may have been rounded
    // when they were stored.
    stored_values expected = program.stored();
    std::map<std::string, std::string> history;
    terminal user = program.start("main", {.patience = std::chrono::seconds(setting("FIELD_PATIENCE", 120))});
    user.wait_for("Tell");
    std::vector<const field*> fields(std::begin(in_lists), std::end(in_lists));
    // The fields have to be visited in the order in which form accepts them, or keys would land in
    // the wrong ones.
    if (!GetParam()) {
        fields.clear();
        for (const field& one : all_fields) fields.push_back(&one);
    }
    int last_new = records;
    for (int turn = 1, turns = setting("FIELD_STORM", 20); turn <= turns; ++turn) {
        // The code is PIC 99, so there is no new record after 99.
        const bool is_new = typist.one_in(5) && last_new < 99;
        const int no = is_new ? ++last_new : 1 + typist.below(last_new);
        // A new record begins with e and its number; an old one is brought up by f and its number,
        // and c goes on to correct it.
        typist.keys = is_new ? "e" + std::to_string(no) + "\r" : "f" + std::to_string(no) + "\rc\r";
        // Covers all fields, also those that the list form leaves out: nothing is typed into them,
        // and they have to be stored as zero or blank.
        if (is_new)
            for (const field& one : all_fields) expected[key_of(no, one)] = nothing_in(one);
        for (const field* const one : fields) {
            const std::string name = key_of(no, *one);
            const std::size_t start = typist.keys.size();
            // A reference into the map, so the value foretold for this turn is the old one when
            // the record comes up again.
            std::string& value = expected[name];
            if (is_new) {
                value = typist.enter_new(*one);
            } else if (typist.one_in(2)) {
                value = typist.change(*one, value);
            } else {
                // The last field gets no arrow and is always ended with Enter or the rest key.
                typist.press(typist.leave_unchanged(*one, one != fields.back()));
            }
            history[name] += testing::PrintToString(typist.keys.substr(start)) + " -> " + value + "\n";
        }
        if (is_new) typist.press(cancel);  // of the next one
        SCOPED_TRACE(testing::PrintToString(typist.keys));
        // The t calls the mode tell once the record is done. The count must be that of this turn,
        // and the full stop keeps "told 1" from being found in "told 12".
        press(user, typist.keys + "t", "told " + std::to_string(turn) + ".");
    }
    leave(user);
    // Goes through the whole file, so a change to a record or field that was never visited is
    // found too.
    for (const auto& [name, value] : program.stored())
        EXPECT_EQ(value, expected[name]) << name << "\n" << history[name];
}

// False is the screen with all the fields of one record, true the list of four lines with some of
// them.
INSTANTIATE_TEST_SUITE_P(screens, random_fields, testing::Values(false, true));
