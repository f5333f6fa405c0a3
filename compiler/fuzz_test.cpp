// Sources that no programmer wrote must end with messages, never with a crash or a hang.
#include <gtest/gtest.h>

#include <random>

#include "tests/support/test_source.h"

// Puts random programs together and compiles them, to see that broken source ends in messages.
// random_source starts with valid fields, an object and a procedure, so that names in the later
// words mean something, and then adds statement openings with random words behind them. All
// choices come from one generator, which the test hands down.
static std::string random_word(std::mt19937& random) {
    static const char* const others[] = {"a",    "b",     "txt", "list",     "o",   "o.a",   "5",
                                         "1.5",  "-3",    "(",   ")",        "[",   "]",     "{",
                                         "}",    "@",     ",",   "\"x\"",    "\"y", "10'-'", "list[2]",
                                         "main", "12:30", "\n",  "31/12/24", ":a",  "$1"};
    if (random() % 2) return others[random() % std::size(others)];
    // Takes keywords from the whole of verb_table but its last entry.
    return std::string(verb_table[random() % (verb_table.size() - 1)].text);
}

// Statements that open something, so that the words behind them get anywhere.
static std::string random_start(std::mt19937& random) {
    static const char* const starts[] = {"PROCEDURE p ",    "SCREEN s @ 1,1 TO 20,80 REVIEW OCCURS 5 DETAIL ",
                                         "MENU m ",         "IF a = 1 ",
                                         "FOR a = 1 TO 5 ", "SWITCH a CASE 1 ",
                                         "EXTRACT o ",      "DISPLAY a @ 1,1 ",
                                         "GET o KEY IS ",   "SET a = ",
                                         "CONFIRM ",        "OBJECT q TYPE ISAM RECORD a END-RECORD KEY a ",
                                         "FIELD f PIC ",    "DO p ",
                                         "MESSAGE ",        "SELECT a FROM o ",
                                         "STRING txt ",     "MODE find "};
    return starts[random() % std::size(starts)];
}

static std::string random_source(std::mt19937& random) {
    std::string text =
        "FIELD a PIC 999 FIELD b PIC 9.99 FIELD txt PIC X(9) FIELD list PIC 99 OCCURS 4\n"
        "OBJECT o TYPE ISAM FILE \"o\" RECORD a txt END-RECORD KEY IS a\nPROCEDURE main\n";
    for (int statements = 3 + static_cast<int>(random() % 10); statements > 0; statements--) {
        text += random_start(random);
        for (int words = static_cast<int>(random() % 8); words > 0; words--)
            text += random_word(random) + ' ';
        if (random() % 3 == 0) text += '\n';
    }
    // Cuts off 0 to 19 characters, so the source can end inside a word or an open text. The fixed
    // start alone is longer than that.
    return text.substr(0, text.size() - random() % 20);
}

TEST(compiler, ends_with_messages_whatever_the_source_is) {
    // The fixed seed gives the same 2000 sources in each run, as long as the word lists and
    // verb_table stay as they are.
    std::mt19937 random(1);
    for (int round = 0; round < 2000; round++) {
        const std::string text = random_source(random);
        SCOPED_TRACE(text);
        test_source source(text);
        // Only a source without errors has a table that can be listed.
        if (source.good()) list_program(source.table);
    }
}
