// Which clauses of a statement may stand together, in either order and twice.
#include <gtest/gtest.h>

#include "lib/scoped_value.h"
#include "tests/support/statement_test_source.h"

namespace {

// Checks how the compiler judges pairs of clauses, one statement at a time. A table holds the
// source around the clauses, the clauses themselves and the verdicts expected. For every ordered
// pair from one list, a clause with itself included, the test compiles a source with the shared
// definitions in front and turns the messages into one character. The characters for one last
// clause, joined, must equal its string in the table, so the order of the list is also the order
// of the characters.
struct clause {
    const char* text;
    // The string belongs to the clause that comes last; an index in it stands for the clause that
    // comes first. In the CONFIRM list DEFAULT NO has "x.....x.": index 0 says that DEFAULT NO
    // twice is an error, index 6 that AUTO followed by DEFAULT NO is one. AUTO has '.' at index 0,
    // so DEFAULT NO followed by AUTO passes.
    const char*
        behind;  // what it gets behind each clause of the list: an error (x), a warning (w) or nothing
};

// The source around a pair. `before` has to end in a space and `after` to begin with one, because
// the test adds a space only between the two clauses.
struct statement {
    const char *before, *after;
    std::vector<clause> clauses;
};

// clang-format off
const std::string definitions = R"(
    OBJECT cust TYPE INDEXED FILE "cust" RECORD code PIC 9999 town PIC X(10) owed PIC s9(5).99 END-RECORD
      KEY code UNIQUE KEY town code
    FIELD n PIC 9999 s TYPE STRING
    PROCEDURE other SET n = 1 END-PROCEDURE
)";

// Each list is a square: n clauses, each with a string of n characters. A new clause needs a
// string of its own and one more character in every other string of its list, at the index of its
// place there. The square need not be symmetric: for OPEN, CREATE followed by TEMPORARY is an
// error (index 1 of TEMPORARY), while TEMPORARY followed by CREATE is accepted (index 6 of
// CREATE).
const statement statements[] = {
    {"SCREEN main ACCEPT n @ 2,2 CONFIRM ", " END-CONFIRM END-SCREEN", {
    {"DEFAULT NO", "x.....x."},
    {"WHEN n = 1", ".x......"},
    {"PROMPT 'Good'", "..xx..x."},
    {"NO-PROMPT", "..xx..x."},
    {"WINDOW", "........"},
    {"NO-WINDOW", "........"},
    {"AUTO", "..xx..xx"},
    {"@ 3,4", "......xx"},
    }},
    {"SCREEN main PRIMARY cust ACCEPT town @ 2,12 ", " END-SCREEN", {
    {"PIC X(5)", "............................"},
    {"UPPER-CASE", "............................"},
    {"LOWER-CASE", "............................"},
    {"RIGHT-JUSTIFY", "...xx..........xx..........."},
    {"FILL WITH LEADING '0'", "...xx......................."},
    {"BOLD", "............................"},
    {"DIM", "............................"},
    {"COLOUR RED", "............................"},
    {"TITLE 'Town' @ 2,2", "........x............w......"},
    {"NO-TITLE", "............................"},
    {"HELP 'Where'", "..........x................."},
    {"HELP-SCREEN PRIMARY cust SHOWING town USING town", "...........xx..............."},
    {"ON HELP-KEY SET n = 1 END-ON", "...........xx..............."},
    {"ON UP-ARROW SET n = 1 END-ON", ".............x.............."},
    {"DEFAULT 'A'", "..............x............."},
    {"ALLOW 'A' 'B'", "...............x............"},
    {"DISALLOW 'C'", "................x..........."},
    {"LOOK-UP IN cust ON INDEX 2", ".................x.........."},
    {"OPTIONAL", "............................"},
    {"READ-ONLY", "............................"},
    {"SUPPRESS", "............................"},
    {"WHEN n = 1", "........w............x......"},
    {"SHOW-VALUE", ".......................x...."},
    {"NO-CLEAR", "......................x....."},
    {"TIME-OUT 5 ON ERROR SET n = 1 END-ON", "........................xx.."},
    {"ON ERROR SET n = 1 END-ON", "........................xx.."},
    {"SCALE 80", "..........................x."},
    {"TAG 3", "............................"},
    }},
    {"MENU main OPTION 'A' @ 3,3 ", " SET n = 1 END-MENU", {
    {"TO @ 4,9", "x........"},
    {"HELP 'This'", ".x......."},
    {"WHEN n = 1", "..x......"},
    {"SECURITY LEVEL 3", "...x....."},
    {"HIDDEN", "....x...."},
    {"HOT-KEY 3", ".....x..."},
    {"ICON 4", "......x.."},
    {"BITMAP 'a'", ".......x."},
    {"LOG 'a'", "........x"},
    }},
    {"SCREEN main PRIMARY cust REVIEW OCCURS 5 ", " DETAIL ACCEPT code @ 3,3 END-SCREEN", {
    {"WINDOW @ 2,2 TO @ 20,70", "x............"},
    {"COLOUR RED", ".x..........."},
    {"TITLE 'All'", "..x.........."},
    {"DATA-GRID OCCURS 5", "............."},
    {"REVIEW-FROM-START", ".....x.x....."},
    {"REVIEW-FROM-END", "....x..x....."},
    {"REVIEW-BOTTOM-TO-TOP", "............."},
    {"START-ON-CURRENT-RECORD", "....xx......."},
    {"FORM-ENTRY", ".........x..."},
    {"SEQUENTIAL-ENTRY", "........x...."},
    {"NO-OK-CANCEL", "..........x.."},
    {"ALLOW search entry", "............."},
    {"STAY-IN-CORRECT", "............."},
    }},
    {"OBJECT a TYPE INDEXED ", " RECORD code town END-RECORD KEY code PROCEDURE main SET n = 1 END-PROCEDURE", {
    {"FILE 'a'", "..w.."},
    {"VERSION 'b'", "..w.."},
    {"SEPARATOR ';'", "wwwww"},
    {"NO-JOINS", "..wx."},
    {"NO-ROWID", "..w.x"},
    }},
    {"FIELD a ", " PROCEDURE main SET n = 1 END-PROCEDURE", {
    {"PIC 99", "xx.x.xxx."},
    {"TYPE DATE", "xxxx.xxx."},
    {"TYPE PACKED", ".xxx.xxx."},
    {"LIKE town", "xxxx.xxx."},
    {"OCCURS 3", "....xxxxx"},
    {"UPPER-CASE", "xxx.xxxxx"},
    {"LOWER-CASE", "xxx.xxxxx"},
    {"RIGHT-JUSTIFY", "xxx.xxxxx"},
    {"DB-COLUMN-NAME 'b'", "....xxxxx"},
    }},
    {"PROCEDURE main OPEN cust ", " END-PROCEDURE", {
    {"FILE 'a'", "..x........"},
    {"CREATE", "..........."},
    {"PRIVATE", "x.xxxx.x.xx"},
    {"LOCK", "..x........"},
    {"READ-ONLY", "..x........"},
    {"LOCAL", "..x........"},
    {"TEMPORARY", ".x..x..x.x."},
    {"PERMANENT", "..x...x...."},
    {"TRUNCATE", "..........."},
    {"APPEND", "..x........"},
    {"ON ERROR SET n = 1 END-ON", "..x.......x"},
    }},
    {"PROCEDURE main GET cust ON INDEX 2 ", " END-PROCEDURE", {
    {"KEY IS 'A'", "xxxxxxx..."},
    {"FIRST", "xxxxxxx..."},
    {"NEXT", "xxxxxxx.x."},
    {"PREVIOUS", "xxxxxxxwxw"},
    {"CURRENT", "xxxxxxx..."},
    {"NEXT SAME town", "xxxxxxx.x."},
    {"NEXT DIFFERENT town", "xxxxxxx.x."},
    {"LOCK", "...w....x."},
    {"LOOK-UP", "...w...x.."},
    {"ON ERROR SET n = 1 END-ON", "...w.....x"},
    }},
    {"PROCEDURE main EXTRACT cust ON INDEX 2 ", " SET n = 1 END-EXTRACT END-PROCEDURE", {
    {"ALL", "..ww..."},
    {"NEXT", ".xxx..."},
    {"PREVIOUS", "wxxxwww"},
    {"NEXT SAME town", "wxxxwww"},
    {"WHERE owed > 1", "..wwx.."},
    {"FINISH WHEN owed > 9", "..ww.x."},
    {"LOCK", "..ww..."},
    }},
    {"PROCEDURE main CALL 'a' ", " END-PROCEDURE", {
    {"PARAMETERS n", "x........."},
    {"RETURNING n", ".x........"},
    {"HOME '/'", "..x......."},
    {"WAIT", "...xxxx..."},
    {"NO-WAIT", ".x.xxxx..."},
    {"BATCH", ".x.xxxx..."},
    {"BACKGROUND", ".x.xxxx..."},
    {"EXTERNAL", ".........."},
    {"LEAVE-FILES-OPEN", ".........."},
    {"ON ERROR SET n = 1 END-ON", ".........x"},
    }},
    {"PROCEDURE main REPORT 'a' ", " PRINT n REPORT FINISHED END-PROCEDURE", {
    {"NAME r", "x..........."},
    {"FILE 'a'", ".x....xx...."},
    {"LENGTH 66", "..x........."},
    {"DEPTH 60", "...x........"},
    {"MARGIN 3", "....x......."},
    {"FORM TYPE 'a'", ".....x......"},
    {"DIRECT TO 'lp'", ".x....xx...."},
    {"TO-SCREEN", ".x....x.x..."},
    {"SPOOL-ONLY", ".......x...."},
    {"FULL-XML", ".........xx."},
    {"NO-XML", ".........xx."},
    {"ON ERROR SET n = 1 END-ON", "...........x"},
    }},
    {"PROCEDURE main REPORT 'a' PRINT n ", " REPORT FINISHED END-PROCEDURE", {
    {"PIC zz9", "x........"},
    {"COLUMN 5", ".x......."},
    {"BOLD", "........."},
    {"DIM", "........."},
    {"RIGHT", "........."},
    {"CENTRE", "........."},
    {"FONT 3", "......x.."},
    {"COLOUR RED", ".......x."},
    {"NO-NEWLINE", "........."},
    }},
    {"SCREEN main DISPLAY n @ 3,20 ", " END-SCREEN", {
    {"PIC zz9", "xx............"},
    {"BLANK-WHEN-ZERO", "xx............"},
    {"TITLE 'N' @ 3,3", "..x..........."},
    {"NO-TITLE", ".............."},
    {"BOLD", ".............."},
    {"DIM", ".............."},
    {"FOREGROUND", ".............."},
    {"BACKGROUND", ".............."},
    {"SUNKEN", ".............."},
    {"RIGHT", ".............."},
    {"CENTRE", ".............."},
    {"COLOUR RED", "...........x.."},
    {"SCALE 80", "............x."},
    {"TAG 3", ".............."},
    }},
    {"PROCEDURE main SELECT town, n = COUNT(*) FROM cust ", " DETAIL SET n = 1 END-SELECT END-PROCEDURE", {
    {"WHERE owed > 1", "x....xx"},
    {"GROUP BY town", ".x...xx"},
    {"HAVING SUM(owed) > 1", "..x..xx"},
    {"ORDER BY town", "...x.xx"},
    {"UNION SELECT town, n = COUNT(*) FROM cust", "...x.xx"},
    {"BEFORE town SET n = 2", "......."},
    {"AFTER town SET n = 3", "......."},
    }},
    {"SCREEN main PRIMARY cust ON INDEX 2 SAME town ALLOW entry ", " DETAIL ACCEPT code @ 3,3 AFTER SET n = 1 END-SCREEN", {
    {"WHERE owed > 1", "x......."},
    {"START-ON-CURRENT-RECORD", "........"},
    {"FIND-FOR-CURRENCY", "........"},
    {"PROMPT-FOR-SEARCH", "........"},
    {"POSITION-ON-OK", "....x..."},
    {"PROMPT @ 22,1", "........"},
    {"NO-HIDE", "........"},
    {"LEAVE-PARENT-SCREEN", "........"},
    }},
    {"MODE m ", " PROCEDURE main SET n = 1 END-PROCEDURE SCREEN z PRIMARY cust ALLOW m END-SCREEN", {
    {"PROMPT 'M'", "..........."},
    {"HELP 'M'", "..........."},
    {"PERFORM other", "..........."},
    {"ENTRY", "..........."},
    {"CORRECT", "..........."},
    {"ONCE", "..........."},
    {"CURRENT", "..........."},
    {"LOCK", "..........."},
    {"WHEN n = 1", "........x.."},
    {"SECURITY 3", "..........."},
    {"ICON 3", "..........x"},
    }},
};
// clang-format on

}  // namespace

// An error outweighs a warning: messages with both give 'x'. Whatever else is not empty counts as
// 'w', so a message of a third kind would look like a warning.
static char judgement(const std::string& messages) {
    return messages.find("ERROR") != messages.npos ? 'x' : messages.empty() ? '.' : 'w';
}

TEST(clauses, exclude_some_others_and_themselves) {
    // Informational messages would turn a '.' into a 'w', since judgement() does not tell them
    // from warnings. OPEN with TRUNCATE, for one, reports an assumption through inform_msg, yet
    // its string holds nothing but dots.
    const scoped_value quiet(no_informational, true);
    // A list of n clauses costs n * n compilations; the one for ACCEPT town, with 28 clauses,
    // takes 784.
    for (const statement& one : statements)
        for (const clause& last : one.clauses) {
            std::string behind;
            // Walks the same list without leaving out `last`, which is what covers a clause given
            // twice.
            for (const clause& first : one.clauses)
                behind += judgement(
                    messages_of(definitions + one.before + first.text + ' ' + last.text + one.after));
            // The string is compared as a whole, and EXPECT_EQ lets the loop go on after a
            // mismatch, so one run shows all that differ. The added text names the statement and
            // the last clause; the first clause is the one at the index where the two strings
            // part.
            EXPECT_EQ(behind, last.behind) << one.before << last.text;
        }
}
