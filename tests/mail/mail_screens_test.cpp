// What the desk's forms and lists look like, whole.
#include <gtest/gtest.h>

#include "tests/mail/mail_site.h"
#include "tests/support/screen_changes.h"

using namespace keys;

// The test is one long session at one terminal, so each step begins where the one before it ended,
// and a step added, dropped or moved changes what the following ones must expect. Reading Lunch in
// the second step, for example, takes it out of the Inbox: the heading goes from Subject(s) - 2 to
// Subject(s) - 1, and the status window much later counts 1 mail message. The same keys can also
// lead to different places: cancel, cancel and s open the status window after Find Text, but Send
// after the mailing lists, because by then the Extra menu has been left.
TEST(mail_screens, look_as_they_should) {
    // The site registers ann, bob and carl, and the user list after F2 shows these names, with Ann
    // Archer as the description of ann. Its count of deliveries starts at zero, so the first
    // message is dated 09:00 and the second 09:01, which the Time column of the desk repeats.
    mail_site site;
    // The body holds one line of text and a uuencoded file, from the begin line with its mode and
    // name to end. The message screen must not show the encoded lines: row 7 has the text, row 9
    // announces a Unix-to-Unix attachment and row 10 gives the name menu. The same name fills the
    // only entry of the Extract Attachments form, so without this block the step with xa would
    // have nothing to list. Lunch is delivered first because r opens the message on the first row.
    site.deliver("ann", "bob", "Lunch", "At one?\nbegin 644 menu\n#0V%T\n`\nend\n");
    // This message is not opened in any step, so it is the one that stays in the Inbox once Lunch
    // has been read, and the status window counts it. Both messages are far smaller than a
    // kilobyte and are listed with 1KB each, while the heading gives 1KB as the total too, with
    // both of them or with this one alone.
    site.deliver("ann", "carl", "Stock", "Twelve crates left.\n");
    // A mailing list is a file whose name is L and the name of the list, with one member on each
    // line. It shows up as team (L) between carl and Zoe in the user names, and the step after
    // that types team as the addressee, which the program repeats as Send mail to team. The call
    // of notes also makes the directory of ann, and that has to come before the writing, because
    // store opens the file without making directories.
    store(site.notes("ann") / "Lteam", "bob\ncarl\n");
    // Each line holds a name, a company and a number with tabs between them. The two teledex steps
    // show neither entry: rows 4 and 5 go blank when the address book closes, and n then changes
    // row 2 alone, from numbers by name to numbers by company. If the program listed the entries
    // as soon as the teledex opens, they would appear here as additional rows.
    store(site.notes("ann") / ".TELEDEX", "Zed\tAcme\t111\nMum\tHome\t222\n");
    // The fields are name, address and a flag, separated by colons. The address book shows them on
    // row 5, with the Y under Include, and Zoe also stands among the user names after F2, below
    // the registered users and the list. The teledex is reached from Internet in the Extra menu
    // with one step down, so the order of these two entries matters to the keys as well.
    store(site.notes("ann") / ".internet", "Zoe:zoe@example.com:Y\n");
    // The content counts, because the file browser shows the size of each file: first and its
    // newline are 6 bytes. The file must exist before the touch below, whose *.txt the shell
    // expands to the names it finds at that moment.
    site.write_file("one.txt", "first\n");
    // This one has 7 bytes, one more than the other, so a size printed beside the wrong name fails
    // the test. Both names end in txt and therefore stay in the browser when the last step narrows
    // the list to *.txt; the directory empty stays too, although its name does not fit the
    // pattern.
    site.write_file("two.txt", "second\n");
    // The browser prints times, so everything it lists gets a fixed one, and .. is included
    // because the parent directory is listed too. The order matters: without the mkdir first,
    // touch would create a plain file called empty. The time set on .. holds only until an entry
    // is made or removed directly in that directory, so this must come after preparations that
    // write there.
    site.run("mkdir empty; touch -d '2021-03-01 09:05' *.txt empty ..");
    // The constructor returns only when the word Appointments is on the screen, so the first step
    // can compare the desk without pressing a key. All the files above are written before this
    // line, and the first screen already counts both messages. The pattern below asks for 9:05 and
    // not 09:05, because the window of the Extension step covers the row of the directory empty up
    // to the 9. Rows of plain files have no slash, so their sizes are still compared.
    mail_desk ann(site, "ann");
    // The first line with the time, and a directory, which has another size on each kind of disk.
    const std::regex of_this_machine("^ZO.*|(Directory: |/.*9:05 )[^│]*");
    // Each step is the keys to type and the rows that must then differ from the screen before. A
    // row has its number, or a range such as 6-19 for equal rows, then its text; one with no text
    // must have become blank. Braces give a letter for the style and the columns it covers:
    // {u3-21} on row 5 of the Extract form spans the 19 characters of Extract Attachments. A caret
    // gives the column of the cursor in that row, so {r0-3} ^4 puts it right behind the word Next.
    expect_looks(ann,
                 {
                     {"", R"(
0|...
1|────────────────┬───────────────────────────────────────────────────────────────
2| Folders        │ Date  Time  From     Size   Subject(s) - 2    Total -    1KB  {u1-14}
3|◆Inbox          │◆Mar 1 09:00 bob         1KB Lunch ^0
4| Read_Mail      │ Mar 1 09:01 carl        1KB Stock  {b1-15 r18-79}
5| general        │
6-19|                │
20|────────────────┴───────────────────────────────────────────────────────────────
21|Read Send New Move Copy Delete Forward Print Edit Tag Appointments Goto Extra)"},
                     {"r", R"(
1|────────────────────────────────────────────────────────────────────────────────
2|From bob Mon Mar  1 09:00:00 2021
3|From: bob
4|To: ann
5|Subject: Lunch
6|
7|At one?
8|
9|*** Unix-to-Unix attachment ***
10|*** menu ***
11|*** End of Message ***
12-19|
20|────────────────────────────────────────────────────────────────────────────────
21|Next Prev N-Subj P-Subj Send Move Copy Delete Reply Forward Print Edit Extra  {r0-3} ^4
23|Show next screen)"},
                     {"xa", R"(
4|To┌─────────────────────────────────────────────────────────────────────────┐
5|Su│Extract Attachments                                                      │  {u3-21}
6|  │                                                                         │
7|At│ Directory: ...│
8|  │                                                                         │
9|**│ Extract Delete Convert File Name                                        │
10|**│◆Y       Y      N       menu                                             │
11|**│                                                                         │
12-15|  │                                                                         │
16|  │ Description:                                                            │
17-18|  │                                                                         │
19|  └──Extract─Correct─Directory─Next-scr─Prev-scr────────────────────────────┘  {r5-11} ^12
21|Next Prev N-Subj P-Subj Send Move Copy Delete Reply Forward Print Edit Extra  {u71-75}
23|Extract the attachments to disk)"},
                     {cancel + "c", R"(
4|To: ann                                      ┌─────────────────────────────────┐
5|Subject: Lunch                               │ Folders                         │  {u47-53}
6|                                             │                                 │
7|At one?                                      │◆<new folder>                    │ ^46
8|                                             │ general                         │
9|*** Unix-to-Unix attachment ***              │ Read_Mail                       │  {b47-60}
10|*** menu ***                                 │                                 │
11|*** End of Message ***                       │                                 │
12-17|                                             │                                 │
18|                                             │ <RETURN> to select folder       │
19|                                             └─────────────────────────────────┘
21|Next Prev N-Subj P-Subj Send Move Copy Delete Reply Forward Print Edit Extra  {u34-37}
23|Type in name to position on entry)"},
                     {cancel + cancel + "n", R"(
1|────────────────┬───────────────────────────────────────────────────────────────
2| Folders        │ Date  Time  From     Size   Subject(s) - 1    Total -    1KB  {u1-14}
3|◆Inbox          │◆Mar 1 09:01 carl        1KB Stock
4| Read_Mail      │  {b1-15}
5| general        │
6-8|                │
9|                │      ┌────────────────────────────────┐
10|                │      │ Create a new folder or subject │
11|                │      │ within the Inbox folder ?      │
12-13|                │      │                                │
14|                │      └─────────Folder─Subject─────────┘  {r40-46} ^47
15-19|                │
20|────────────────┴───────────────────────────────────────────────────────────────
21|Read Send New Move Copy Delete Forward Print Edit Tag Appointments Goto Extra  {u10-12}
23|Create a new subject within the current folder)"},
                     {cancel + "x", R"(
3|◆Inbox          │◆Mar 1 09:01 carl        1KB Stock        ┌─────────────────┐
4| Read_Mail      │                                          │ Extra Options   │  {b1-15 u61-73}
5| general        │                                          │                 │
6|                │                                          │ Find Text       │  {r61-75} ^76
7|                │                                          │ Send to Zorterm │
8|                │                                          │ Calculator      │
9|                │                                          │ Calendar        │
10|                │                                          │ List            │
11|                │                                          │ Write           │
12|                │                                          │ News            │
13|                │                                          │ Todo            │
14|                │                                          │ Wall            │
15|                │                                          │ Status          │
16|                │                                          │ Defaults        │
17|                │                                          │ Internet        │
18|                │                                          │ Teledex         │
19|                │                                          └─────────────────┘
21|Read Send New Move Copy Delete Forward Print Edit Tag Appointments Goto Extra  {u72-76}
23|Search for text in one or more folders)"},
                     {"c", R"(
1|────────────────────────────────────────────────────────────────────────────────
2|
3|   ┌────────────┐
4|   │ 7  8  9  * │  CALCULATOR  {r19-28} ^29
5|   │            │
6|   │ 4  5  6  / │
7|   │            │
8|   │ 1  2  3  + │
9|   │            │
10|   │ 0  .  -  = │
11|   └────────────┘
12-19|
20|────────────────────────────────────────────────────────────────────────────────
21|
23|)"},
                     {cancel + "d", R"(
1|────────────────┬───────────────────────────────────────────────────────────────
2| Folders        │ Date  Time  From     Size   Subject(s) - 1    Total -    1KB  {u1-14}
3|◆Inbox          │◆Mar 1 09:01 carl        1KB Stock
4| Read_Mail      │   ┌──────────────────────────────────────┐  {b1-15}
5| general        │   │User Defaults                         │  {u21-33}
6|                │   │                                      │
7|                │   │Folders                               │  {u21-27}
8|                │   │Read            : Read_Mail           │
9|                │   │Sent            :                     │
10|                │   │Deleted         :                     │
11|                │   │                                      │
12|                │   │Pref Editor     : N                   │
13|                │   │Suppress Unread : N                   │
14|                │   │Sort Order      : A                   │
15|                │   │Expand Text     : Y                   │
16-17|                │   │                                      │
18|                │   └────────────Accept─Correct────────────┘  {r33-38} ^39
19|                │
20|────────────────┴───────────────────────────────────────────────────────────────
21|Read Send New Move Copy Delete Forward Print Edit Tag Appointments Goto Extra  {u72-76}
23|Accept the current values)"},
                     {cancel + "f", R"(
4| Read_Mail      │  {b1-15}
5| general        │
6|       ┌───────────────────────────────────────────────────────────────┐
7|       │Find Text                                                      │  {u8-16}
8|       │                                                               │
9|       │Text :                                                         │  {u16-64} ^16
10|       │From :                                                         │
11|       │                                                               │
12|       │        Folders             Messages                           │  {u16-22 u36-43}
13|       │        [*] All             [*] All                            │
14|       │        [ ] Current         [ ] Subject (Faster search)        │
15-16|       │                                                               │
17|       └───────────────────────────────────────────────────────────────┘
18|                │
23|Text to search for)"},
                     {cancel + cancel + "s", R"(
6|                │        ┌────────────────────────────┐
7|                │        │                            │
8|                │        │    1 Mail messages         │
9|                │        │                            │
10|                │        │    0 News items            │
11|                │        │                            │
12|                │        │    0 Diary appointments    │
13|                │        │                            │
14|                │        │    0 Todo list entries     │
15-16|                │        │                            │
17|                │        └───────────Close────────────┘  {r37-41} ^42
23|Close this window)"},
                     {cancel + "i", R"(
1|────────────────────────────────────────────────────────────────────────────────
2|Maintain Private Internet Address Database  {u0-41}
3|
4| Name                 E-mail Address                                     Include
5|◆Zoe                  zoe@example.com                                       Y
6-19|
20|────────────────────────────────────────────────────────────────────────────────
21|
22| Add Correct Remove Next-scr Prev-scr Move-Public Public  {r1-3} ^4
23|Add a new record)"},
                     {cancel + down + enter, R"(
2|Telephone numbers by name
4-5|
21|Find Enter Modify Delete Name/company  {r0-3} ^4
22|
23|Find a number)"},
                     {"n", R"(
2|Telephone numbers by company)"},
                     {cancel + "n", R"(
2| Date  Time  From     Subject
21|Read Enter Print Old Delete  {r0-3} ^4
23|Read a news item)"},
                     {cancel + "l", R"(
2|List  {r0-3}
21|Select Create Delete Add-user Remove-user  {r0-5} ^6
23|Select another list)"},
                     {cancel + cancel + "s", R"(
2|
21|Send mail to  {u13-76} ^13
23|Press <F2> to show user names)"},
                     {f2, R"(
2|                                   ┌──────────────────────────────────────────┐
3|                                   │ TALVEN user names                        │  {r37-53}
4|                                   │                                          │
5|                                   │   ann                                    │ ^38
6|                                   │   bob                                    │
7|                                   │   carl                                   │
8|                                   │   team (L)                               │
9|                                   │   Zoe                                    │
10-15|                                   │                                          │
16|                                   │ Description : Ann Archer                 │
17|                                   │ Host Machine:                            │
18|                                   │ <RETURN> select user(s) to send mail to  │
19|                                   │                                          │
20|───────────────────────────────────└──────────────────────────────────────────┘
23|Type in name to position on entry.)"},
                     {cancel + "team\r", R"(
2|Subject: ^9
3-19|
20|────────────────────────────────────────────────────────────────────────────────
21|Send mail to team
22|Press Home/Cancel to send.
23|Arrow, DEL char and INS char keys can be used.)"},
                     {"Hi\rHello" + cancel, R"(
2|Subject: Hi
3|Hello
21|Send send-Registered Other-users copy-to-Folders Cancel Edit Attachment  {r0-3} ^4
22|
23|Send the mail)"},
                     {"a", R"(
4|  ┌─────────────────────────────────────────────────────────────────────────┐
5|  │Include Attachments                               Encoding: M.I.M.E      │  {u3-21}
6|  │                                                                         │
7|  │ File Name                                                               │
8-13|  │                                                                         │
14|  │ Description                                                             │
15-17|  │                                                                         │
18|  └──Add─Correct─Remove─Next-scr─Prev-scr─Encoding──────────────────────────┘  {r5-7} ^8
21|Send send-Registered Other-users copy-to-Folders Cancel Edit Attachment  {u61-70}
23|Add a file to the attachment list)"},
                     {"a" + f2, R"(
1|──│File System Browser                                                      │───  {u3-21}
2|Su│                                                                         │
3|He│ Directory: ...│
4|  │ File Type: All Files (*)                                                │
5|  │                                                                         │
6|  │ Name                                            Date/Time         Bytes │
7|  │◆../                                             Mar  1 09:05 ...│
8|  │ empty/                                          Mar  1 09:05 ...│
9|  │ one.txt                                         Mar  1 09:05          6 │
10|  │ two.txt                                         Mar  1 09:05          7 │
14|  │                                                                         │
18-19|  │                                                                         │
20|──│                                                                         │───
21|Se│ Select Directory Type Extension Next-scr Prev-scr                       │  {r4-9} ^10
22|  └─────────────────────────────────────────────────────────────────────────┘
23|Select a file from the list)"},
                     {"t", R"(
9|  │ one.txt                                   ┌───────────────────────────┐ │
10|  │ two.txt                                   │ File Type                 │ │  {u48-72}
11|  │                                           │                           │ │
12|  │                                           │ All Files (*)             │ │  {r48-72} ^73
13|  │                                           │ Hidden Files (.*)         │ │
14|  │                                           │ Spool Files (#P*)         │ │
15|  │                                           │ Enquiry Files (*.enq)     │ │
16|  │                                           │ 4GL Program Files (*.spl) │ │
17|  │                                           │ Operations Files (*.op4)  │ │
18|  │                                           │ Help Files (*.hlp)        │ │
19|  │                                           └───────────────────────────┘ │
21|Se│ Select Directory Type Extension Next-scr Prev-scr                       │  {u21-24}
23|)"},
                     {cancel + "e", R"(
8|  │ empty/          ┌──────────────────────────────────────┐9:05 ...│
9|  │ one.txt         │User Defined Extension                │9:05          6 │  {u21-42}
10|  │ two.txt         │                                      │9:05          7 │
11|  │                 │ Extension :                          │                │  {u34-36} ^34
12-13|  │                 │                                      │                │
14|  │                 └──────────────────────────────────────┘                │
15-19|  │                                                                         │
21|Se│ Select Directory Type Extension Next-scr Prev-scr                       │  {u26-34}
23|Enter a file extension (e.g. 'enq' for *.enq files))"},
                     {"txt" + enter + enter, R"(
4|  │ File Type: User Defined Extension (*.txt)                               │
8|  │ empty/                                          Mar  1 09:05 ...│
9|  │ one.txt                                         Mar  1 09:05          6 │
10|  │ two.txt                                         Mar  1 09:05          7 │
11-14|  │                                                                         │
21|Se│ Select Directory Type Extension Next-scr Prev-scr                       │  {r4-9} ^10
23|Select a file from the list)"},
                 },
                 of_this_machine);
}
