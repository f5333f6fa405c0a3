// A screen made at random, whose fields open, close and set one another, on two pages and in a loop. What its
// question shows is what gets stored, and what VALIDATIONS keep in step stays so.
#pragma once

#include <map>
#include <random>
#include <sstream>
#include <string>
#include <vector>

// Writes the source of a data entry program at random and judges the records that it stores. The
// constructor draws everything through make, which settles the clauses of each field first, then
// lays the fields on one or two pages, perhaps with a loop, and ends with the question. The
// drawing leaves its rules in fields and has_all_parts, from which faults tells later which values
// may be empty and which must agree. A stored record travels as a message from tells_record to
// told, so both have to keep the order of thing_value.
inline const std::string things_file = R"(
    FIELD code PIC 99 a PIC 99 b PIC 99 c PIC 99 d PIC 99 e PIC 99 f PIC 99 g PIC 99
    FIELD part PIC 99 OCCURS 3 piece PIC 99 OCCURS 3 parts PIC 999 n PIC 99 top PIC 99 sent PIC 99
    OBJECT things TYPE INDEXED FILE "things"
        RECORD code a b c d e f g part parts piece END-RECORD KEY code UNIQUE
)";

// The values of a record, in this order; 0 is its code.
enum thing_value { first_field = 1, first_part = 8, sum_of_parts = 11, first_piece = 12, thing_values = 15 };

enum class entered_in { screen, list, procedure };

class random_screen {
  public:
    // The generator is kept by reference and used by below and one_in as well, so it must outlive
    // the screen. Drawing here advances the caller's sequence.
    explicit random_screen(std::mt19937& numbers, entered_in way = entered_in::screen)
        : random(numbers), kind(way) {
        make();
    }

    std::string source = {};  // behind `things_file`

    int below(int limit) { return static_cast<int>(random() % static_cast<unsigned>(limit)); }
    bool one_in(int count) { return below(count) == 0; }

    struct place {
        int row, column;
    };
    // Of a value on the screen, from 1. A list has its records below one another.
    place place_of(int value) const {
        if (kind == entered_in::list) return {3, 5 + value * 7};
        if (value == sum_of_parts) return {16, 10};
        // The fields a to g stand on rows 3 to 9. The remainder puts a piece beside its part:
        // part[2] is value 9 and piece[2] is value 13, and both give row 13. The loop writes the
        // same rows as 11 + n, so the two must change together.
        return {value < first_part ? value + 2 : 12 + (value - first_part) % 4,
                value < first_piece ? 10 : 20};
    }

    // A record that was stored, from the message that tells it: "[1 0 0 ...]".
    static std::vector<int> told(const std::string& message) {
        std::istringstream text(message.substr(message.find('[') + 1));
        std::vector<int> values(thing_values);
        // A number that is missing or can't be read leaves 0 in its place and in all behind it.
        for (int& value : values) text >> value;
        return values;
    }

    // What is wrong with a record behind a question that has shown these texts. Without them, only whether
    // its values are in step.
    std::string faults(const std::vector<int>& stored, const std::vector<std::string>& shown) const {
        std::ostringstream found;
        // Starts at 1, as the code is not compared. An empty text passes only where the field may
        // have been skipped or closed.
        for (std::size_t value = 1; value < shown.size(); ++value)
            if (shown[value] != std::to_string(stored[value]) &&
                !(shown[value].empty() && may_be_empty(static_cast<int>(value), stored)))
                found << "value " << value << " was '" << shown[value] << "', not " << stored[value] << "\n";
        // The rebate is tested for its absence only: with a = 6 the field b is open and may be
        // changed from the 16 that was set, but with a = 4 or less it has to be 0.
        if (stored[first_field] <= 4 && stored[first_field + 1] != 0) found << "a rebate for nothing\n";
        const int sum = stored[first_part] + stored[first_part + 1] + stored[first_part + 2];
        if (has_all_parts && stored[sum_of_parts] != sum) found << "a wrong sum\n";
        return found.str();
    }

  private:
    static constexpr char names[] = "abcdefg";
    struct field {
        char opener = 0;  // else it is always open
        int above = 0;    // which the opener's value must lie
        bool is_shown_closed = false, is_in_if = false;
        std::string clauses = {}, standard = {};
    };

    std::mt19937& random;
    const entered_in kind;
    std::map<char, field> fields = {};
    bool has_all_parts = true;  // else the loop comes to as many as there are now

    // From 3 on it gives d to g. What is set at random is drawn this way, which keeps a, b and c
    // out of it.
    char any_name(int from = 0) { return names[from + below(7 - from)]; }
    static int value_of(char name) { return first_field + name - 'a'; }

    bool may_be_empty(int value, const std::vector<int>& stored) const {
        // Parts and pieces may be empty in any case, as the loop may be absent or end before it
        // comes to them.
        if (value >= first_part) return true;
        const field& of = fields.at(names[value - first_field]);
        // Openness is judged by the stored values. If d opens when a > 4 and a was stored as 4,
        // then d was closed, and its text may be empty unless SHOW-VALUE keeps it on the screen.
        const bool is_open =
            of.opener == 0 || stored[static_cast<std::size_t>(value_of(of.opener))] > of.above;
        return of.is_in_if || (!is_open && !of.is_shown_closed);
    }

    // "0 TO 7", and perhaps statements for what lies above it.
    std::string allows() {
        const std::string otherwise = std::string(" ON ERROR SET ") + any_name(3) + " = 9 END-ON";
        return " ALLOW 0 TO 7" + (one_in(2) ? otherwise : "");
    }

    // The first two are the sort of a customer and his rebate: the sort's VALIDATIONS give him one, or none.
    // Nothing else sets these, nor the number of parts, which is the third.
    std::string validations(char name) {
        // The sort sets the rebate: a = 6 gives 16, and a = 3 gives 0. The limit of 4 is the same
        // one that opens b in make_field and that faults tests.
        std::string sets = name == 'a' ? " SET b = if-then-else(a > 4, a + 10, 0)" : "";
        for (int i = one_in(2) ? 1 + below(2) : 0; i > 0; --i) {
            std::ostringstream set;
            set << " SET " << any_name(3) << " = if-then-else(" << any_name() << " > " << below(9) << ", "
                << any_name() << ", " << below(9) << ")";
            sets += set.str();
        }
        if (name > 'c' && one_in(4)) sets += comes_back(name);
        return sets.empty() ? "" : " VALIDATIONS" + sets + " END-VALIDATIONS";
    }

    void make_field(char name) {
        field& made = fields[name];
        std::ostringstream clauses;
        if (name == 'b' || (name > 'c' && one_in(2))) {
            made.opener = name == 'b' ? 'a' : any_name();
            // A field can't open itself, so a takes its place. The opener may well stand behind
            // the field it opens, or on the other page.
            if (made.opener == name) made.opener = 'a';
            made.above = name == 'b' ? 4 : 1 + below(7);
            made.is_shown_closed = one_in(2);
            clauses << " WHEN " << made.opener << " > " << made.above
                    << (made.is_shown_closed ? " SHOW-VALUE" : "");
        }
        made.standard = std::string(1, name);
        if (name > 'c' && one_in(3)) made.standard = std::string(1, any_name()) + " + 1";
        // The loop may run to c, and part and piece have three elements, so a higher number would
        // lead past their end.
        if (name == 'c') clauses << " ALLOW 0 TO 3";
        if (name > 'c' && one_in(3)) clauses << allows();
        made.clauses = clauses.str() + validations(name);
    }

    // Once for each record, as no value might please all fields.
    std::string comes_back(char name) {
        // The field sent keeps the code of the record that was sent back last. A second 6 in the
        // same record therefore passes, where otherwise two fields that set each other could go
        // round without end.
        const std::string how[] = {"", " OPTIONAL", " AUTO"}, of(1, name);
        return " IF " + of + " = 6 AND sent <> code SET sent = code SET " + of + " = 5 RE-ENTER" +
               how[below(3)] + " END-IF";
    }

    std::string before_question() {
        const std::string set = std::string(" SET ") + any_name(3) + " = " + any_name() + " + 1";
        const char last = any_name(3);
        // A duplicate would bring along the code of its model, which is a UNIQUE key, so it gets
        // the next free one. A procedure has no screen modes and goes without this.
        const std::string copies = " IF SCREEN-MODE = duplicate SET code = top + 1 END-IF";
        // Only a field that is asked in every case can be entered again from here. This reads
        // is_in_if, so the pages and the call of the second page must have been made before the
        // question.
        return " BEFORE" + (kind == entered_in::procedure ? "" : copies) + (one_in(2) ? set : "") +
               (one_in(3) && !fields[last].is_in_if && !fields[last].opener ? comes_back(last) : "");
    }

    std::string at(int value) const {
        const place of = place_of(value);
        return " @ " + std::to_string(of.row) + "," + std::to_string(of.column);
    }

    std::string accept(char name) {
        const field& of = fields[name];
        return std::string("ACCEPT ") + name + at(value_of(name)) + " OPTIONAL DEFAULT " + of.standard +
               of.clauses + "\n";
    }

    // Between the fields.
    std::string statement() {
        const std::string set = std::string("SET ") + any_name(3) + " = " + any_name() + " + 1\n";
        return one_in(2) ? set : std::string("IF ") + any_name() + " > 4 " + set + "END-IF\n";
    }

    std::string loop() {
        // Decides for faults whether the sum is tested. It stays true when there is no loop.
        has_all_parts = one_in(2);
        const bool counts = one_in(2);
        const std::string last = has_all_parts ? "3" : "c";
        std::string text = counts ? "SET n = 1 WHILE n <= " + last : "FOR n = 1 TO " + last;
        text +=
            " ACCEPT part[n] @ 11 + n,10 OPTIONAL DEFAULT part[n]"
            " VALIDATIONS SET parts = part[1] + part[2] + part[3] END-VALIDATIONS\n";
        if (one_in(2))
            text += std::string("ACCEPT piece[n] @ 11 + n,20 OPTIONAL DEFAULT ") +
                    (one_in(2) ? "piece" : "part") + "[n] WHEN part[n] <> 0\n";
        // Leaving early is drawn only for a loop that need not come to all three parts.
        if (!has_all_parts && one_in(3)) text += "IF part[n] = 9 BREAK END-IF\n";
        return text + (counts ? "SET n += 1 END-WHILE\n" : "END-FOR\n") + "ACCEPT parts" + at(sum_of_parts) +
               " READ-ONLY DEFAULT parts\n";
    }

    std::string question() {
        std::string text =
            "CONFIRM" + before_question() + " CONFIRMED SET top = if-then-else(code > top, code, top) ";
        if (kind == entered_in::procedure) text += "INSERT things ";
        return text + tells_record() + " END-CONFIRM ";
    }

    std::string page(int from, int to) {
        std::string text;
        for (int i = from; i < to; ++i) {
            const char name = names[i];
            bool& is_in_if = fields[name].is_in_if;
            // Set anew for each field, and never true for a, b and c. The mark stays even when the
            // ELSE asks for the same field, so faults is then more lenient than it need be.
            is_in_if = i > 2 && one_in(6);
            if (is_in_if) text += "IF a > 2 ";
            text += accept(name);
            if (is_in_if) text += (one_in(2) ? "ELSE " + accept(name) : "") + "END-IF\n";
            if (i > 2 && one_in(6)) text += statement();
        }
        return text;
    }

    std::string call_of_second_page(int from) {
        const std::string call = "DO second-page SAME ONCE SUB-SCREEN\n";
        if (!one_in(4)) return call;
        // With a = 3 the second page is skipped and its fields may stay empty. This has to follow
        // page, which would overwrite the marks.
        for (int i = from; i < 7; ++i) fields[names[i]].is_in_if = true;
        return "IF a <> 3 " + call + "END-IF\n";
    }

    void make() {
        for (const char* name = names; *name; ++name) make_field(*name);
        const bool has_pages = kind == entered_in::screen && one_in(2);
        // The first page gets three to six fields, so it always has a, b and c, and at least g is
        // left for the second. A loop on either page thus comes after c, which may be its limit.
        const int on_first = has_pages ? 3 + below(4) : 7;
        std::string first = "ACCEPT code" + at(0) + " READ-ONLY DEFAULT top + 1\n" + page(0, on_first);
        std::string second = has_pages ? page(on_first, 7) : "";
        if (kind != entered_in::list && one_in(2)) (has_pages && one_in(2) ? second : first) += loop();
        if (has_pages) first += call_of_second_page(on_first);
        if (kind == entered_in::procedure) {
            // Each stored record raises top, as its code is top + 1, and at 99, the highest that
            // PIC 99 holds, the program ends. Here the question has to insert the record itself.
            source = "PROCEDURE main WHILE top < 99 DO enter END-WHILE END-PROCEDURE\nPROCEDURE enter\n" +
                     first + question() + "END-PROCEDURE\n";
            return;
        }
        const std::string form = one_in(3) ? " FORM-ENTRY" : "";
        source = "SCREEN main PRIMARY things" + (kind == entered_in::list ? " REVIEW OCCURS 5" : form) +
                 " ALLOW search entry correct duplicate DETAIL\n" + first + question() + "END-SCREEN\n";
        if (has_pages) source += "SCREEN second-page" + form + " DETAIL\n" + second + "END-SCREEN\n";
    }

  public:
    static std::string tells_record() {
        std::string text = "MESSAGE concat('[', str(code)";
        for (const char* name = names; *name; ++name) text += std::string(", ' ', str(") + *name + ")";
        for (const std::string value :
             {"part[1]", "part[2]", "part[3]", "parts", "piece[1]", "piece[2]", "piece[3]"})
            text += ", ' ', str(" + value + ")";
        return text + ", ']')";
    }
};
