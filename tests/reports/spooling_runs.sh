#!/usr/bin/env bash
# Reports of 4GL programs as they arrive in the spool, and what the user hears when they can't. TALVEN names the
# installation.
set -u
. "$(dirname "$0")/../support/script_checks.sh"
export LC_ALL=C
unset REPORTDIR ZORXMLREPORTS

run() { # ARGUMENTS...: fills status and output, with an empty spool
    rm -rf reports && mkdir reports
    output=$("$TALVEN/bin/zorspl" -b "$@" < /dev/null 2>&1)
    status=$?
}
said() { grep -c -- "$1" <<< "$output"; }

program hello <<'END'
PROCEDURE main REPORT "Hello" LENGTH 20 WIDTH 40 NO-XML PRINT "hello" END-PROCEDURE
END
run hello
check 'the message' "$(said '^SPOOLING: .*/reports/#P[0-9]\{5\} - Hello$')" 1
printf 'BHello\n20,40\n0000000001\n\n%80s\n\fhe\x82lo\n' '' | cmp - reports/* || failed=1

program long <<'END'
FIELD n PIC 9999
PROCEDURE main REPORT "Long" NO-MESSAGE FOR n = 1 TO 3000 PRINT "line" n END-FOR END-PROCEDURE
END
export ZORXMLREPORTS=no
run long
mv reports/* alone
for _ in 1 2 3 4 5 6 7 8; do "$TALVEN/bin/zorspl" -b long < /dev/null & done
wait
check 'eight at once' "$(for file in reports/*; do cmp alone "$file" && echo whole; done | wc -l) $(sed -n 3p alone)" \
    '8 0000000050'

program watched <<'END'
PROCEDURE main REPORT NO-MESSAGE PRINT "so far" COMMAND "grep" PARAMETERS "-rch" "so.far" "reports" END-PROCEDURE
END
run watched
check 'a child sees what was printed' "$(said '^1$')" 1

# --- failures ---

program lost <<'END'
PROCEDURE main PARAMETERS how PIC X(8)
  REPORT NAME good1 NO-MESSAGE
  PRINT "kept" ON good1
  REPORT FILE "/dev/full" NO-XML NO-MESSAGE
  IF how = "line" PRINT "x" MESSAGE "went on" END-IF
  IF how = "end" PRINT "x" NO-NEWLINE END-IF
  IF how = "finished" REPORT FINISHED ON good1 PRINT "x" ON good1 END-IF
END-PROCEDURE
END
for how in line end; do
    run lost $how
    check "a full device at the $how" "$status $(said 'Error writing to spool file - /dev/full') $(said 'went on')" '255 1 0'
    check 'and the other report' "$(grep -c '^B$\|kept' reports/*)" 2
done
run lost finished
check 'a finished report' "$status $(said "Report 'good1' is not active")" '255 1'
REPORTDIR=$work/missing run hello
check 'no directory' "$status $(said "CAN'T CREATE SPOOL FILE '$work/missing/#P.*(errno=2)")" '255 1'

# More than a pipe holds, for a reader who leaves after the first line.
program piped <<'END'
FIELD n PIC 9(5)
PROCEDURE main REPORT FILE "pipe" NO-XML NO-MESSAGE FOR n = 1 TO 50000 PRINT "a line of some length" n END-FOR END-PROCEDURE
END
mkfifo pipe
head -1 pipe > /dev/null &
output=$(timeout -s KILL 60 "$TALVEN/bin/zorspl" -b piped < /dev/null 2>&1)
check 'a pipe without its reader' "$?" 255

# A limit on the size of files stands for a full disk. The log of errors may be beyond it.
for ZORXMLREPORTS in no spool; do
    output=$(trap '' XFSZ; ulimit -f 8; run long; echo "$output"; echo "status $status")
    check "a full disk, $ZORXMLREPORTS XML" "$(said 'status 255') $(said 'Error writing to spool file - ')" '1 1'
    check 'what was written stays, as unfinished' "$(cat reports/* | grep -ac '^SLong\|<printed>S<')" 1
done

# --- XML, as far as the reader ---

page_text() {
    "$TALVEN/bin/xsltpage" -Q -IN reports/*.xml -OUT page.html && "$TALVEN/bin/pagetext" -t page.html page.txt &&
        sed 's/\f/<page>/' page.txt | iconv -f latin1 -t utf-8 | tr -d '\r' | sed 's/\xC2\xA0/ /g; s/ *$//' | grep .
}
program orders <<'END'
FIELD order-no PIC 99   DRILL-BACK "show %town%"
FIELD town PIC X(6)
FIELD sums PIC 999.9 OCCURS 2
PROCEDURE main
  REPORT "Orders" FULL-XML NO-MESSAGE DEPTH 3 WIDTH 40 HEADER top1
  PAGE
  SET town = concat("K", ascii-char(246), "ln") SET sums[2] = 12.5
  FOR order-no = 9 TO 11
    REPORT SECTION "/detail/Order"
    PRINT order-no IN COLUMN 3 town TAG "a<b" IN COLUMN 10 sums[2] IN COLUMN 20
    REPORT SECTION "lines" HIDDEN
    PRINT "one" STATIC IN COLUMN 5
    PRINT "two" IN COLUMN 5
    REPORT SECTION "/detail"
  END-FOR
END-PROCEDURE
PROCEDURE top1 PRINT "Page" STATIC page-no PIC 9 END-PROCEDURE
END
run orders
check 'sections and elements' "$(sed '1,/<\/report_info>/d; /<\/order>/q; s/ tag="[0-9]*"//' reports/*.xml | tr -d '\r\n')" \
    "$(printf %s '<page_header><pageno>1</pageno></page_header><detail><order><order_no>9</order_no>' \
        '<xtra_drill_01>K&#246;ln</xtra_drill_01><a_b>K&#246;ln</a_b><sums_2>12.5</sums_2>' \
        '<lines><ln2_expr_5>two</ln2_expr_5></lines></order>')"
check 'their page' "$(page_text)" 'Page 1
   9     Köln       12.5
  10     Köln       12.5
<page>Page 2
  11     Köln       12.5'
sed -i 's/<xtra_drill_01>K/&" "9%22/' reports/*.xml
page_text > page.lines
check 'a value that holds quotes is one argument' "$(grep -o 'talven:[^>]*' page.html | head -n 1 | grep -o '%20%22show.*')" \
    '%20%22show%22%20%22K%209%22%20%229%22%20%22%22"'

program rows <<'END'
FIELD n PIC 99
PROCEDURE main
  REPORT "Rows" FULL-XML NO-MESSAGE
  FOR n = 9 TO 11
    REPORT SECTION "/row"
    PRINT n
    REPORT SECTION "part" PRINT n
    REPORT SECTION "/row/part" PRINT n
    IF n = 9 REPORT SECTION FINISH END-IF
  END-FOR
END-PROCEDURE
END
run rows
check 'a row for each record' "$(sed '1,/<\/report_info>/d; /<\/report>/d; s/ tag="[0-9]*"//' reports/*.xml | tr -d '\r\n')" \
    "$(printf '<row><n>%d</n><part><n>%d</n></part><part><n>%d</n></part></row>' 9 9 9 10 10 10 11 11 11)"
check 'their page' "$(page_text)" $' 9\n 9\n 9\n10\n10\n10\n11\n11\n11'

# Records that leave out lines, or that the end of a page breaks.
for depth in 60 4; do
    program "optional$depth" <<END
FIELD n PIC 9 phone PIC X(3) amt PIC 99
PROCEDURE main
  REPORT "Optional lines" FULL-XML NO-MESSAGE DEPTH $depth
  FOR n = 1 TO 4
    SET amt = n * 10 SET phone = idx(n, " ", "12", " ", "34")
    REPORT SECTION "/row"
    PRINT "No." STATIC n
    IF phone <> SPACES PRINT "Phone" STATIC phone amt END-IF
    PRINT "Owes" STATIC amt TAG "due" phone
  END-FOR
END-PROCEDURE
END
    run "optional$depth"
    check "lines are left out, $depth on a page" "$(page_text | sed 's/<page>//')" \
        $'No. 1\nOwes 10\nNo. 2\nPhone 12  20\nOwes 20 12\nNo. 3\nOwes 30\nNo. 4\nPhone 34  40\nOwes 40 34'
    check 'and their values keep their names' "$(grep -o '<due[^<]*' reports/*.xml | sed 's/ place="."//' | tr -d '\n')" \
        '<due>10<due>20<due>30<due>40'
done

# Lines of a section among those below it, also where the first record has none.
for depth in 0 7; do
    program "among$depth" <<END
FIELD n PIC 9 k PIC 9
PROCEDURE main
  REPORT "Among" FULL-XML NO-MESSAGE DEPTH $depth
  FOR n = 1 TO 4
    REPORT SECTION "/detail"
    IF n > 1 PRINT "Customer" STATIC n END-IF
    REPORT SECTION "/detail/order"
    IF n = 3 PRINT "urgent" STATIC END-IF
    FOR k = 1 TO n - 1 PRINT "item" STATIC k SECTION "item" END-FOR
    PRINT "Order" STATIC n
    REPORT SECTION "/detail"
    PRINT "Sum" STATIC n TAG "total"
  END-FOR
END-PROCEDURE
END
    run "among$depth"
    check "sections keep their places, $depth on a page" "$(page_text | sed 's/<page>//' | paste -sd,)" \
        'Order 1,Sum 1,Customer 2,item 1,Order 2,Sum 2,Customer 3,urgent,item 1,item 2,Order 3,Sum 3,Customer 4,item 1,item 2,item 3,Order 4,Sum 4'
done

program foot <<'END'
FIELD k PIC 9
PROCEDURE main
  REPORT "Foot" FULL-XML NO-MESSAGE DEPTH 3
  FOR k = 1 TO 5 PRINT "line" k IF k > 2 SKIP 2 END-IF END-FOR
END-PROCEDURE
END
run foot
check 'empty lines that the page has no room for' "$status $(page_text | paste -sd,)" \
    '0 line 1,line 2,line 3,<page>line 4,<page>line 5'

program sides <<'END'
FIELD t PIC X(6) n PIC 9(4)
PROCEDURE main
  REPORT "Sides" FULL-XML NO-MESSAGE
  SET t = "ab" SET n = 12
  PRINT "|" t RIGHT IN COLUMN 3 n LEFT IN COLUMN 10 "|" IN COLUMN 15
END-PROCEDURE
END
run sides
check 'a text on the right and a number on the left' "$(page_text)" '|     ab 12   |'

program beside <<'END'
PROCEDURE main
  REPORT "Beside an icon" FULL-XML NO-MESSAGE
  REPORT SECTION "/detail/order" PRINT "Order" "1201" "of today"
  REPORT SECTION "item" HIDDEN PRINT "item"
END-PROCEDURE
END
run beside
check 'an icon moves what it would cover' "$(page_text)" '  Order 1201 of today'

program uneven <<'END'
FIELD n PIC 9 k PIC 9 most PIC 9
PROCEDURE main
  REPORT "Uneven" FULL-XML NO-MESSAGE DEPTH 0
  FOR n = 1 TO 6
    REPORT SECTION "/row"
    SET most = 1 IF n = 1 OR n = 6 SET most = 3 END-IF
    FOR k = 1 TO most PRINT "Item" STATIC k END-FOR
  END-FOR
END-PROCEDURE
END
run uneven
check 'a long first record' "$(page_text | tr -dc 0-9)" 1231111123
check 'and its texts' "$(page_text | grep -c '^Item .$')" 10
check 'leave no mark in all others' "$(grep -o '<ln._expr_1></' reports/*.xml | wc -l)" 2

program slip <<'END'
FIELD n PIC 99
PROCEDURE main
  REPORT NAME slip1 FILE "slip.txt" FULL-PAGE LENGTH 6 WIDTH 30 NO-XML NO-MESSAGE
  PRINT "Delivery note" @ 1,1 ON slip1
  FOR n = 5 TO 8 PRINT n @ n,1 ON slip1 END-FOR
END-PROCEDURE
END
run slip
check 'a value below the page' "$status $(said "The report's page ends before line 7") $(tr -d '\n' < slip.txt)" '255 1 Delivery note 5 6'

program numbers <<'END'
PROCEDURE main
  REPORT "First" NO-XML NO-MESSAGE PRINT "x" REPORT FINISHED
  COMMAND "sh" PARAMETERS "-c" "ls reports/#P* > first; rm reports/*"
  REPORT "Second" NO-XML NO-MESSAGE PRINT "x" REPORT FINISHED
END-PROCEDURE
END
run numbers
number_in() { sed 's/.*#P//' <<< "$1"; }
check 'a program goes on from its last number' "$(number_in reports/*)" \
    "$(printf %05d $(((10#$(number_in "$(cat first)") + 1) % 100000)))"

program towns <<'END'
FIELD n PIC 99
PROCEDURE main
  REPORT NO-MESSAGE DEPTH 3 MARGIN 2 HEADER top1
  PAGE
  FOR n = 9 TO 11 PRINT n BOLD concat("K", ascii-char(246), "ln <&>") IN COLUMN 10 END-FOR
END-PROCEDURE
PROCEDURE top1 PRINT "Page" page-no PIC 9 END-PROCEDURE
END
run towns
check 'the page of lines' "$(page_text)" '  Page 1
   9       Köln <&>
  10       Köln <&>
<page>  Page 2
  11       Köln <&>'
exit $failed
