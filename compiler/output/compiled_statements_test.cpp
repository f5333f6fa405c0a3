// What each statement with its clauses compiles to, to the byte. A program that was compiled years ago runs
// beside one of today, and nothing else looks at every bit that the compiler sets.
//
// If a change is meant, the message says what to put in place of the old number. To see what it is, compile
// the statement with both compilers and compare what `list_table` and `cmp -l` show.
#include <gtest/gtest.h>

#include <cstdint>

#include "lib/scoped_value.h"
#include "tests/support/statement_test_source.h"

namespace {

// Compiles one small program per table entry and checks two things: the messages that came out and
// a 32-bit number computed from the finished table. An entry holds a statement with the result it
// should give, and a setting holds the source that turns such statements into whole programs. The
// test joins the shared definitions, the text in front, the statement and the text behind,
// compiles that and reduces the table to its number with fingerprint. A source that doesn't
// compile counts as 0, so its messages alone tell which error was meant.
struct statement {
    std::uint32_t compiled;  // FNV-1a of the table; 0 behind an error
    // Without a third value the statement must compile in silence. A warning goes with a real
    // number, since a table is still made: the GET with PREVIOUS has both 0xC32C9DB1 and its
    // message. An error goes with 0, as for the STRING with the field nosuch.
    const char *text, *messages = "";
};

// What a group of statements has around it: the ACCEPTs stand inside a screen and the SETs inside
// a procedure, while a FIELD, an OBJECT or a whole SCREEN stands by itself in front of main.
struct setting {
    // The parts are joined as they are, so the first ends with a blank or is empty and the second
    // starts with one; otherwise words would run together. Empty works because the definitions end
    // with a line break.
    const char *before, *after;
    // Each statement gets a program of its own. That is why many entries can define something with
    // the same name, used, and why the order of the list has no effect on the numbers.
    std::vector<statement> statements;
};

// clang-format off
const std::string definitions = R"(
    OBJECT cust TYPE INDEXED FILE "cust"
      RECORD code PIC 9999 town PIC X(10) zip PIC X(5) since TYPE DATE owed PIC s9(5).99 END-RECORD
      KEY code UNIQUE KEY town code DESC
    OBJECT bill TYPE INDEXED RECORD bill-no PIC 9(6) code amount LIKE owed END-RECORD
      KEY bill-no UNIQUE KEY code
    OBJECT notes TYPE TEXT FILE "notes" RECORD txt PIC X(20) END-RECORD
    FIELD n PIC 9999 d TYPE DATE t TYPE TIME s TYPE STRING list PIC 999 OCCURS 5
)";

// The groups differ in what surrounds the statement. The first two put it into the DETAIL part of
// a screen that main runs. In the third main runs used, so an entry there has to define a screen
// or menu of that name; in the fourth main refers to nothing that the entry defines. The fifth
// puts the statement behind SET n = 0 in main and supplies helper for DO. The last declares old
// with NO-JOINS, which lets :old.code compile, while :bill.code in the fifth gives the error about
// NO-JOINS.
const setting settings[] = {
    {"SCREEN asked PRIMARY cust ALLOW entry correct remove DETAIL ",
     " END-SCREEN PROCEDURE main OPEN cust DO asked END-PROCEDURE", {
    {0x8302DBA2, R"(ACCEPT code @ 3,20 TITLE "Number" @ 3,2 HELP "Of the customer" PIC zzz9 ALLOW 1 TO 99 200)"},
    {0xA4E557AD, R"(ACCEPT code @ 3,20 DISALLOW 7 VALUE-TITLE "Seven" DEFAULT n + 1 OPTIONAL TAG 12)"},
    {0x81CCDC27, R"(ACCEPT town @ 3,20 UPPER-CASE JUSTIFY BOLD UNDERLINE)"},
    {0xF38D66A7, R"(ACCEPT town @ 3,20 FILL WITH LEADING ZEROS BLANK COLOUR RED ON WHITE SCALE 150)"},
    {0x9C7559FE, R"(ACCEPT town @ 3,20 WHEN n > 3 SHOW-VALUE READ-ONLY)"},
    {0xEC8D8AC0, R"(ACCEPT town @ 3,20 WHEN n > 3 NO-CLEAR TIME-OUT 20 ON ERROR SET n = 1 END-ON)"},
    {0xDF1CCF80, R"(ACCEPT town @ 3,20 BLINK ITALIC INVERSE DIM CENTRE FIXED-WIDTH-FONT HELP-CONTEXT "f", 3)"},
    {0x31BE53BD, R"(ACCEPT town @ 3,20 FILL TRAILING "*" LEFT SUNKEN NO-TITLE SCALE 80 CENTRE-COORDINATE)"},
    {0x59840653, R"(ACCEPT town SUPPRESS DEFAULT "Here")"},
    {0x2153299C, R"(ACCEPT owed @ 4,20 BLANK-WHEN-ZERO RIGHT)"},
    {0x38BE47CD, R"(ACCEPT owed @ 4,20 BLANK-DECIMALS-WHEN-ZERO NO-TITLE)"},
    {0x98EF6BBB, R"(ACCEPT n @ 3,20 LOOK-UP IN cust)"},
    {0x0CD0DF1E, R"(ACCEPT n @ 3,20 LOOK-UP NOT IN cust ON INDEX 1 KEY IS n)"},
    {0x598EEAAB, R"(ACCEPT n @ 3,20 ON ERROR SET n = 1 END-ON VALIDATIONS IF n = 2 RE-ENTER END-IF END-VALIDATIONS)"},
    {0xCBD01F88, R"(ACCEPT n @ 3,20 BEFORE-ACCEPT SET n = 4 END-BEFORE-ACCEPT ON HELP-KEY SET n = 5 END-ON)"},
    {0xFB145865, R"(ACCEPT n @ 3,20 ON UP-ARROW SET n = 1 END-ON ON DOWN-ARROW SET n = 2 END-ON ON LEFT-ARROW SET n =
       3 END-ON ON RIGHT-ARROW SET n = 4 RE-ENTER OPTIONAL END-ON)"},
    {0xB8CF0F89, R"(ACCEPT n @ 3,20 HELP-SCREEN @ 5,10 PRIMARY cust SHOWING code "No" town USING code OCCURS 6)"},
    {0xEE5DA288, R"(ACCEPT n @ 3,20 HELP-SCREEN PRIMARY cust SHOWING code town zip USING code)"},
    {0x4B95264A, R"(ACCEPT list[2] @ 3,20)"},
    {0xCF1E4031, R"(ACCEPT code @ 3,20 CONFIRM END-CONFIRM)"},
    {0x5D2CE9F5, R"(CONFIRM PROMPT "Right" @ 20,5 DEFAULT NO WINDOW WHEN n > 1 END-CONFIRM)"},
    {0xFC6DB6F8, R"(CONFIRM NO-PROMPT NO-WINDOW DEFAULT IS YES END-CONFIRM)"},
    {0x0764EA8C, R"(CONFIRM WHEN n = 1 AUTO CONFIRMED SET n = 1 END-CONFIRM)"},
    {0xCE3495D3, R"(CONFIRM BEFORE SET n = 1 CONFIRMED SET n = 2 NOT-CONFIRMED SET n = 3 AFTER SET n = 4 END-CONFIRM)"},
    {0, R"(CONFIRM AUTO PROMPT "Right" END-CONFIRM)",
     "ERROR  Duplicate or incompatible clause - 'prompt'"},
    {0, R"(CONFIRM NO-PROMPT PROMPT "Right" END-CONFIRM)",
     "ERROR  Duplicate or incompatible clause - 'prompt'"},
    {0, R"(CONFIRM @ 3,4 AUTO END-CONFIRM)",
     "ERROR  Duplicate or incompatible clause - 'auto'"},
    {0x617ED1C7, R"(DISPLAY town @ 5,5 BOLD "and" DIM zip @ 5,30 COLOUR BLUE ON WHITE)"},
    {0x2E6D4ED3, R"(DISPLAY owed @ 5,5 PIC zz,zz9.99cr RIGHT-COORDINATE TITLE "Debts" @ 5,2 TAG 3)"},
    {0x7FB79D54, R"(DISPLAY n @ 5,5 CENTRE-COORDINATE BACKGROUND DISPLAY n @ 6,5 FOREGROUND SUNKEN SCALE 80)"},
    {0x8556233B, R"(DISPLAY BITMAP "logo" @ 2,2 TO @ 4,9 BACKGROUND NO-ASPECT-RATIO)"},
    {0x800A5C78, R"(DISPLAY BOX @ 2,2 TO @ 9,70 DOUBLE TITLE "Who" COLOUR RED)"},
    {0x3455ADD6, R"(BOX @ 2,2 TO @ 9,70 SUNKEN NO-CROSS BOX-CHARACTER 5 @ 3,3)"},
    {0xD08F28F3, R"(ACCEPT n @ 3,3 REFRESH n REFRESH DATA REFRESH PROMPTS REFRESH)"},
    {0xD604AD86, R"(CLEAR CLEAR LINES 3 TO 5 CLEAR 4 CLEAR DATA CLEAR PROMPTS @ 2,2 TO @ 5,9)"},
    {0x4FD8B17C, R"(IF SCREEN-MODE = entry CONTINUE-ENTRY ELSE CONTINUE END-IF)"},
    }},
    {"SCREEN asked FORM-ENTRY DETAIL ",
     " END-SCREEN PROCEDURE main OPEN cust DO asked END-PROCEDURE", {
    {0xB5FCE55B, R"(CHECK-BOX n @ 3,20 VALUES 1 0 TITLE "Active" BEFORE-CHECK-BOX SET n = 1 END END-CHECK-BOX)"},
    {0xF5AFC359, R"(RADIO-BUTTON n @ 3,20 1 TITLE "One" @ 4,20 2 TITLE "Two" END-RADIO-BUTTON)"},
    {0x4FACAE20, R"(OPTION "More" @ 20,3 HELP "All" WHEN n > 1 SET n = 1 END-OPTION)"},
    {0x8EC98FEA, R"(ACCEPT s @ 4,20 ACCEPT d @ 5,20 DEFAULT TODAY ACCEPT t @ 6,20)"},
    }},
    {"",
     " PROCEDURE main OPEN cust DO used END-PROCEDURE", {
    {0x66FE71FA, R"(SCREEN used PRIMARY cust ON INDEX 2 SAME town ALLOW search show REVIEW OCCURS 9 BY 2 DETAIL
       ACCEPT code @ 3,5 ACCEPT town @ 4,5 END-SCREEN)"},
    {0xDB6F9E2D, R"(SCREEN used PRIMARY cust ON INDEX town DIFFERENT town REVIEW OCCURS 9 REVIEW-FROM-END
       NO-REVIEW-ROW-SEPARATORS DETAIL DISPLAY town @ 3,5 END-SCREEN)"},
    {0x4722BD6B, R"(SCREEN used PRIMARY cust WHERE owed > 0 REVIEW OCCURS 5 REVIEW-BOTTOM-TO-TOP REVIEW COLOUR RED ON
       WHITE DETAIL ACCEPT code @ 3,5 END-SCREEN)"},
    {0xD2F21C16, R"(SCREEN used SELECT code, town FROM cust WHERE code > n ORDER BY town DETAIL ACCEPT code @ 3,5
       ACCEPT town @ 4,5 END-SCREEN)"},
    {0xCFC73A35, R"(SCREEN used SELECT DISTINCT town FROM cust REVIEW OCCURS 5 DETAIL ACCEPT town @ 4,5 END-SCREEN)"},
    {0xC4951C68, R"(SCREEN used SELECT * FROM cust, bill WHERE bill.code = cust.code REVIEW OCCURS 5 DETAIL ACCEPT
       town @ 4,5 END-SCREEN)"},
    {0x5A50DFA7, R"(SCREEN used PRIMARY cust DATA-GRID OCCURS 8 DETAIL ACCEPT code @ 3,5 ACCEPT town @ 3,15
       COLUMN-TITLE "Town" END-SCREEN)"},
    {0x750A94D7, R"(SCREEN used FORM-ENTRY WINDOW @ 2,2 TO @ 20,70 RELATIVE TO @ 1,1 TITLE "All" NO-HIDE
       STOP-EXIT-ALL POSITION-ON-OK DETAIL ACCEPT n @ 3,5 END-SCREEN)"},
    {0xB06C0482, R"(SCREEN used SEQUENTIAL-ENTRY NO-OK-CANCEL LEAVE-PARENT-SCREEN PROMPT @ 22,1 DETAIL ACCEPT n @ 3,5
       END-SCREEN)"},
    {0x6F792FF0, R"(SCREEN used PRIMARY cust START-ON-CURRENT-RECORD FIND-FOR-CURRENCY STAY-IN-CORRECT
       PROMPT-FOR-SEARCH DETAIL ACCEPT code @ 3,5 AFTER BACK-TO-DETAIL END-SCREEN)"},
    {0xB7A7D9E9, R"(MODE again PROMPT "Again" HELP "Once more" PERFORM twice CURRENT LOCK WHEN n > 1 SECURITY 4
       PROCEDURE twice SET n = 2 END-PROCEDURE SCREEN used PRIMARY cust ALLOW search again DETAIL ACCEPT
       code @ 3,5 END-SCREEN)"},
    {0x482FFCA2, R"(MODE add PROMPT "New" ENTRY-ONCE PROCESS ONCE NO-HIDE ICON 4 COLOUR RED SCREEN used PRIMARY cust
       ALLOW add remove DETAIL ACCEPT code @ 3,5 END-SCREEN)"},
    {0xE842F8F5, R"(MENU used WINDOW @ 2,2 TO @ 20,70 BEFORE DISPLAY "Choose" @ 2,2 DETAIL OPTION "One" @ 3,5 HELP
       "The first" WHEN n > 1 SECURITY LEVEL 3 LOG "one" SET n = 1 OPTION "Two" @ 4,5 HOT-KEY 5 COLOUR
       RED SET n = 2 AFTER SET n = 3 END-MENU)"},
    {0x46371E07, R"(MENU used OPTION "A" HIDDEN HOT-KEY 3 SET n = 1 OPTION "B" @ 3,5 TO @ 4,20 ICON SCREEN-ICON
       DEFAULT-BUTTON 1 SET n = 2 END-MENU)"},
    {0xACD25961, R"(MENU used OPTION "A" @ 3,5 BITMAP "a" TEXT-POSITION 2 NO-ASPECT-RATIO BITMAP-FOCUS "b"
       BITMAP-HOVER "c" BITMAP-PUSHED "d" BITMAP-GREYED "e" SET n = 1 END-MENU)"},
    }},
    {"",
     " PROCEDURE main SET n = 0 END-PROCEDURE", {
    {0xB4457C81, R"(PROCEDURE used PARAMETERS a PIC 99 b LIKE town RETURNING c PIC X LOCAL e TYPE DATE SET a = 1
       END-PROCEDURE)"},
    {0xC4F52542, R"(FIELD a TYPE MONEY b TYPE DATE-TIME c PIC s9(7).99 TYPE PACKED e TYPE BOOLEAN f TYPE FLOAT g LIKE
       town OCCURS 3 TIMES h PIC X(9) UPPER-CASE i PIC X(9) RIGHT-JUSTIFY DB-COLUMN-NAME "other")"},
    {0xBEDC2B00, R"(FIELD a PIC X(5) USE-NAME-IN-DB b PIC X(5) DRILL-BACK "c" c TYPE LOCAL-DATE-TIME)"},
    {0xF9A51BC4, R"(OBJECT a LIKE cust FILE "other" VERSION "b" NO-JOINS OBJECT b TYPE MEMORY RECORD code zip
       END-RECORD KEY code DESC zip COMPRESS)"},
    {0x38C9D99C, R"(OBJECT a TYPE EXTERNAL FILE "$HOME/a" SEPARATOR ";" RECORD code zip END-RECORD OBJECT b TYPE CSV
       RECORD code END-RECORD OBJECT c TYPE C-ISAM-DAT LIKE cust)"},
    {0xE3520090, R"(API used PARAMETERS a PIC 99 RETURNING b PIC 99 SET b = a END-API)"},
    }},
    {"PROCEDURE helper PARAMETERS a PIC 99 RETURNING b PIC 99 SET b = a END-PROCEDURE PROCEDURE main SET n = 0 ",
     " END-PROCEDURE", {
    {0xD5063650, R"(SET n += 2 SET n -= 1 SET n *= 3 SET n /= 4 SET n %= 5 SET list[*] = 1 SET list[n] = n)"},
    {0xE1B33F94, R"(SET n = (n + 2) * 3 - n / 2 SET s = town SET d = since + 30)"},
    {0xF808B5EA, R"(STRING s APPENDING "a" STRING s INSERTING "b" AT 2 STRING s REPLACING "c" AT n)"},
    {0, R"(STRING nosuch APPENDING "a")",
     "ERROR  Field not defined - 'nosuch'"},
    {0xDEC68A7F, R"(STRING s DELETING AT 2 TO 4 STRING s DELETING 3)"},
    {0x22DAB397, R"(IF n = 1 AND (town LIKE "A%" OR NOT zip = "x") SET n = 2 ELSE-IF n <> 3 SET n = 4 ELSE SET n = 5
       END-IF)"},
    {0x0521A31E, R"(SWITCH n CASE 1 2 SET n = 3 CASE OF 4 SET n = 5 ELSE SET n = 6 END-SWITCH)"},
    {0xDC2DAC2F, R"(SWITCH ON COLLATE town CASE "a" SET n = 3 END-SWITCH SWITCH ASCII town CASE "a" END-SWITCH)"},
    {0xCF4E7D4C, R"(FOR n = 1 TO 9 STEP 2 SET n = n END-FOR FOR n = 9 DOWN TO 1 BREAK END-FOR)"},
    {0x733913EC, R"(WHILE n < 3 SET n += 1 CONTINUE END-WHILE REPEAT SET n += 1 UNTIL n > 9 SET n += 2 END-REPEAT)"},
    {0x43DB8136, R"(MESSAGE "n is " n PIC zz9 NO-BELL PAUSE ACKNOWLEDGE "So" n PROMPT "Yes" ABORT "End" n)"},
    {0x86E0570E, R"(DO helper PARAMETERS 3 RETURNING n EXIT 4)"},
    {0x30F5FBD9, R"(CALL "other" PARAMETERS n 3 RETURNING s HOME "/tmp" MAX-PARAMETERS 2 ON ERROR SET n = 1 END-ON)"},
    {0x06F3C54C, R"(CALL "other" BATCH CALL "other" BACKGROUND CALL "other" WAIT CALL "other" EXTERNAL)"},
    {0x2ACD00B8, R"(CALL "other" LEAVE-FILES-OPEN)"},
    {0xDF731C89, R"(COMMAND "ls" PARAMETERS n PAUSE COMMAND "ls" NO-REFRESH NO-XTERM COMMAND "ls" EXTERNAL)"},
    {0x6BD4519E, R"(ENQUIRE "debts" SPOOL NO-PAUSE PARAMETERS n ENQUIRE "debts" BATCH)"},
    {0x90416E93, R"(GET cust GET cust KEY IS n GET cust ON INDEX 2 LAST KEY IS "A" GET cust FIRST GET cust LAST GET
       cust NEXT)"},
    {0xEC4EF74F, R"(GET town zip FROM cust ON INDEX 2 KEY IS "A" LOCK ON ERROR 107 111 SET n = 1 ELSE SET n = 2
       END-ON)"},
    {0xC32C9DB1, R"(GET cust ON INDEX town NEXT SAME town GET cust ON INDEX 2 PREVIOUS DIFFERENT town GET cust
       CURRENT)",
     "WARNING  Clause not supported on relational databases - 'previous'"},
    {0x2C4DE2DD, R"(GET cust KEY IS n LOOK-UP ON ERROR SET n = 1 END-ON)"},
    {0xBA6CADDA, R"(POSITION BEFORE cust KEY IS n POSITION AFTER cust ON INDEX 2 KEY IS "A" POSITION cust FIRST)"},
    {0xD5874E54, R"(POSITION cust NO-WARNINGS LAST)"},
    {0x1A2738BC, R"(EXTRACT cust ON INDEX 2 KEY IS "A" NEXT SAME town WHERE owed > 1 FINISH WHEN owed > 9 LOCK BEFORE
       town SET n = 1 DETAIL SET n += 1 AFTER town SET n = 2 END-EXTRACT)"},
    {0x2F4A3E30, R"(EXTRACT cust ALL PREVIOUS SET n += 1 END-EXTRACT)",
     "WARNING  Clause not supported on relational databases - 'previous'"},
    {0xC36F7AA1, R"(EXTRACT cust ON INDEX 2 NEXT DIFFERENT town SET n += 1 END-EXTRACT)",
     "WARNING  No starting key given"},
    {0xFC0B74FF, R"(INSERT INTO cust UPDATE cust UPDATE owed IN cust NO-WARNINGS LOCK DELETE FROM cust NO-WARNINGS)"},
    {0x4E5672C3, R"(INSERT cust ON ERROR 100 SET n = 1 END-ON DELETE cust ON ERROR SET n = 1 END-ON)"},
    {0xD9847801, R"(OPEN cust FILE "c2" CREATE PRIVATE LOCK OPEN bill READ-ONLY LOCAL ON ERROR SET n = 1 END-ON)"},
    {0x7061028A, R"(OPEN cust TEMPORARY OPEN bill TRUNCATE PERMANENT INDEX-ON-CLOSE OPEN notes APPEND)"},
    {0x445FC425, R"(CLOSE cust AND REMOVE CLOSE ALL CLOSE ALL LOCAL)"},
    {0x5E7F44FB, R"(SERIAL bill bill-no ON ERROR SET n = 1 END-ON)"},
    {0xA648B0B1, R"(INITIALISE cust LEAVING code zip SAVE cust RESTORE town FROM cust RESTORE cust LEAVING code)"},
    {0xB8468F36, R"(PUSH cust POP town FROM cust PUSH cust POP cust LEAVING ALL)"},
    {0, R"(INITIALISE cust LEAVING code nosuch)",
     "ERROR  Field not defined - 'nosuch'"},
    {0xBE6A27EF, R"(UNLOCK cust UNLOCK ALL UNLOCK ALL LOCAL LOCK-METHOD NO-WAIT LOCK-METHOD WAIT LOCK-METHOD
       WAIT-WITH-TIMEOUT)"},
    {0x1E922EC5, R"(TRANSACTION BEGIN ON cust FREE-LOCKS ON ERROR SET n = 1 END-ON TRANSACTION COMMIT)"},
    {0xAC3E134B, R"(TRANSACTION BEGIN LEAVING bill TRANSACTION ROLL-BACK ON ERROR SET n = 1 END-ON)"},
    {0x561B1612, R"(AUDIT ON cust bill TO "audit" AUDIT OFF cust AUDIT OFF)"},
    {0xC564A281, R"(SELECT code, town FROM cust WHERE owed > n ORDER BY town DESC, code FOR UPDATE DETAIL SET n += 1
       END-SELECT)"},
    {0x5FD8BE53, R"(SELECT DISTINCT town FROM cust UNION ALL SELECT town FROM cust WHERE code = 3 DETAIL SET n = 1
       END-SELECT)"},
    {0xE0492A93, R"(SELECT town, n = COUNT(*) FROM cust GROUP BY town HAVING SUM(owed) > 3 BEFORE town SET n = 1
       DETAIL SET n = 2 AFTER town SET n = 3 END-SELECT)"},
    {0xCDBABA0D, R"(SELECT cust.code, amount FROM cust, bill WHERE cust.code = bill.code AND amount BETWEEN 1 AND 5
       AND town IN ("A", "B") DETAIL SET n = 1 END-SELECT)"},
    {0, R"(SELECT town FROM cust ORDER BY town ORDER BY code DETAIL SET n = 1 END-SELECT)",
     "ERROR  Duplicate or incompatible clause - 'order'"},
    {0, R"(SELECT town FROM cust GROUP BY town GROUP BY town DETAIL SET n = 1 END-SELECT)",
     "ERROR  Duplicate or incompatible clause - 'group'"},
    {0, R"(SELECT *, town FROM cust DETAIL SET n = 1 END-SELECT)",
     "ERROR  Not valid when SELECT * used - 'town'"},
    {0x0D725C6B, R"(SELECT n = MAX(code) FROM cust DETAIL END-SELECT)"},
    {0, R"(SELECT town FROM cust WHERE code = :bill.code DETAIL SET n = 1 END-SELECT)",
     "ERROR  Object not declared as NO-JOINS - ':bill.code'"},
    {0xE6F21868, R"(REPORT "Debts" LENGTH 66 DEPTH 60 WIDTH 80 MARGIN 3 FORM TYPE "bill" NO-MESSAGE SPOOL-ONLY ON
       ERROR SET n = 1 END-ON PRINT n PIC zz9 COLUMN 5 BOLD "x" COL 20 NO-NEWLINE SKIP 2 LINES SKIP TO
       LINE 9 NEED 4 PAGE NO-FOOTER NO-HEADER REPORT FINISHED)"},
    {0x2525DF19, R"(REPORT NAME r FILE "out" NO-XML DEFAULT PITCH 12 PRINT n FONT 3 ITALIC ON r SET DEFAULT FONT = 2
       ON r REPORT FINISHED ON r)"},
    {0x8896B53E, R"(REPORT "Form" NAME r FULL-PAGE LENGTH 20 WIDTH 80 PRINT n @ 3,4 ON r REPORT FINISHED ON r)"},
    {0xA95FEB9C, R"(REPORT "X" FULL-XML REPORT SECTION "top" HIDDEN COLOUR RED SCALE 120 PRINT n SECTION "top" TAG
       "n" STATIC REPORT SECTION FINISH REPORT FINISHED)"},
    {0x9FADA583, R"(REPORT DIRECT TO "lp" PRINT n UNDERLINE RIGHT REPORT FINISHED REPORT TO-SCREEN PRINT n REPORT
       FINISHED)"},
    }},
    {"OBJECT old TYPE INDEXED FILE \"old\" NO-JOINS RECORD code owed END-RECORD KEY code PROCEDURE main ",
     " END-PROCEDURE", {
    {0x58DAD358, R"(SELECT town FROM cust WHERE code = :old.code AND owed > :owed DETAIL SET n = 1 END-SELECT)"},
    }},
};
// clang-format on

}  // namespace

// All but the time, which stands in the head and in a text.
static std::uint32_t fingerprint(const table_view& table) {
    // Offset of the text with the time in the code area. The first hashed range stops just before
    // it.
    const std::uint32_t ident = table.header(op_header::h_ident);
    // Only the characters are left out. For a text of 30 characters at 100 the gap runs from 100
    // to 129, and hashing goes on at 130.
    const std::uint32_t behind_it = ident + static_cast<std::uint32_t>(table.text(ident).size());
    // Start value of 32-bit FNV-1a; the factor below is its prime. With other constants each
    // number above that isn't 0 would have to be replaced.
    std::uint32_t hash = 0x811C9DC5;
    // Holds hash by reference, so the three ranges continue one another as if their bytes stood in
    // one row, and the order of the calls matters. The end of a range is exclusive; a range whose
    // start isn't below its end adds nothing.
    const auto take = [&](const std::uint8_t* bytes, std::uint32_t from, std::uint32_t to) {
        // The byte goes in before the multiplication, which is what sets FNV-1a apart from FNV-1.
        // The product wraps at 32 bits because hash is unsigned. A single byte 0x61 turns
        // 0x811C9DC5 into 0x811C9DA4 and then into 0xE40C292C.
        for (std::uint32_t at = from; at < to; ++at) hash = (hash ^ bytes[at]) * 0x01000193;
    };
    // The first four bytes hold the time and are passed over. The rest up to the text counts, so a
    // changed value in the head shows up as well.
    take(table.code, sizeof(std::uint32_t), ident);
    // Ends at the length of the table and not at the size of the area, so that unused room behind
    // it has no say. Links are hashed like other bytes: one more operation near the start can
    // change many of them, so the number says that something changed but not how much.
    take(table.code, behind_it, table.code_length);
    take(table.data, 0, table.data_length);
    return hash;
}

// EXPECT records a failure and goes on, so one run shows each entry that a change has touched.
// That tells whether it reached only the statements it was meant for.
TEST(compiled_statements, are_the_same_to_the_byte) {
    // The table lists only ERROR and WARNING messages, so informational ones have to be off while
    // the programs compile.
    const scoped_value quiet(no_informational, true);
    for (const setting& one : settings)
        for (const statement& each : one.statements) {
            // The definitions are part of each program, so one more field or key in them can
            // change all the numbers but the zeros. What only a few statements need costs less in
            // a setting of its own, as with the object old.
            const std::string program = definitions + one.before + each.text + one.after;
            // The whole text is compared, so an extra warning fails just as a missing one does.
            // For entries with 0 this is the check that counts, since a different error would give
            // 0 below as well.
            EXPECT_EQ(messages_of(program), each.messages) << each.text;
            // Compiled here for its table, as messages_of gives only the messages. The source has
            // to live until fingerprint has read the table through it.
            const test_source source(program);
            // After an error no table is read and the number is 0. An entry that should compile
            // but doesn't therefore also fails by its number.
            const std::uint32_t compiled = source.good() ? fingerprint(source.table) : 0;
            // Shows the number as the table writes it, with eight hex digits, because googletest
            // by itself prints both sides in decimal. A new entry can start with 0 and take its
            // number from this message, once its listing has been looked at.
            EXPECT_EQ(compiled, each.compiled) << text_format("0x%08X", compiled) << ' ' << each.text;
        }
}
