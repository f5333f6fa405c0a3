#!/usr/bin/env bash
# 4GL programs as their users run them: parameters, return values, exit status, reports, children, libraries and
# signals. TALVEN names the installation.
set -u
. "$(dirname "$0")/support/script_checks.sh"
export TMPDIR="$work/tmp"
mkdir tmp

run() { # ARGUMENTS...: fills status and output
    output=$("$TALVEN/bin/zorspl" "$@" < /dev/null 2>&1)
    status=$?
}

reported() { # the end of the last report from here: other tests write to the same log
    awk -v RS='=+\n' -v here="DIRECTORY: $work\n" 'index($0, here) { last = $0 } END { printf "%s", last }' \
        "$TALVEN/lib/error.log" | tail -n 5
}

sessions_of() { # PID: how many records of the session table, 228 bytes each, begin with it
    od -An -v -w228 -tu4 --endian=big "$TALVEN/lib/zorutab" | awk -v pid="$1" '$1 == pid { n++ } END { print n + 0 }'
}

program texts <<'END'
PROCEDURE main DISPLAY "ab" @ 2, 3 DISPLAY "cd" @ 2, 10 MESSAGE "hello" DO inner1 END-PROCEDURE
PROCEDURE inner1 WINDOW @ 5, 3 TO @ 9, 40 DISPLAY "ab" @ 6, 5 "cd" "ef" END-PROCEDURE
END
run -b texts
check 'texts at their columns' "$output" $'  ab     cd\nhello\n    abcdef'

program values <<'END'
PROCEDURE main PARAMETERS n PIC 99.9 t PIC X(4) due OCCURS 2 TYPE DATE
               RETURNING twice OCCURS 2 PIC S999.99 r PIC X(8) d TYPE DATE
  SET twice[1] = n * 2 SET twice[2] = 0 - n
  SET r = t
  SET d = due[2]
  EXIT 3
END-PROCEDURE
END
: > status
run -BpR out status values 1.5 abc 21/6/01 1/2/2003
check 'exit status' "$status $(cat status)" '3 3'
check 'returned values' "$(cat out)" $'3\n-1.5\nabc\n01-FEB-2003'
run -br status values 1.5 abc 21/6/01 1/2/2003
check 'a status file that is not empty stays' "$(cat status)" 3
run -Bp /dev/full values 1.5 abc 21/6/01 1/2/2003
check 'values that are not written' "$status $(grep -c "Can't write return parameters file" <<< "$output")" '255 1'

run -b values 1.5 abc
check 'status without a parameter' "$status" 255
check 'its report' "$(sed -n 1,2p <<< "$output")" \
    $'***  MISCELLANEOUS ERROR  ***\nInsufficient number of parameters passed to program'
for values in '107,02 abc 1/1/20 2/2/20' '1.5 abc 1/1/20 31/2/20' '-1.5 abc 1/1/20 2/2/20' \
    '1.55 abc 1/1/20 2/2/20' '1.5 abcdefghijklmnopqrstuvwxyz 1/1/20 2/2/20'; do
    run -b values $values
    check "parameters $values" "$status $(grep -c '^Value out of range for field: ' <<< "$output")" '255 1'
done
program caller <<'END'
FIELD typed PIC X(8)
PROCEDURE main
  SET typed = "107,02"
  CALL "values" PARAMETERS typed "abc" "1/1/20" "2/2/20" ON ERROR MESSAGE "refused" END-ON
END-PROCEDURE
END
run -b caller
check 'a text that a caller passes for a number' "$status $(grep -c '^refused' <<< "$output")" '0 1'
# A clerk's SELECT goes on only where no row that comes was divided by zero.
program shares <<'END'
OBJECT lots TYPE MEMORY FILE "lots" RECORD lot PIC 9 parts PIC 9 END-RECORD KEY IS lot
FIELD n PIC 9  share PIC 9.9
PROCEDURE main PARAMETERS way PIC 9
  OPEN lots CREATE
  FOR n = 0 TO 2 SET lot = n + 1 SET parts = n INSERT lots END-FOR
  SET n = 0 SET share = 6 / n - 6 % n
  SELECT lot, share = 6 / parts FROM lots WHERE parts > 0 AND share < 9 DETAIL MESSAGE str(share) END-SELECT
  SELECT n = SUM(if-then-else(parts = 0, 0, 6 % parts)) FROM lots DETAIL MESSAGE str(n) END-SELECT
  SWITCH way
    CASE 1 SELECT lot, share = 6 / parts FROM lots DETAIL MESSAGE "row" END-SELECT
    CASE 2 SELECT lot, share = 6 % parts FROM lots WHERE share > 9 DETAIL MESSAGE "row" END-SELECT
    CASE 3 SELECT share = SUM(6 / parts) FROM lots DETAIL MESSAGE "row" END-SELECT
    CASE 4 SELECT lot FROM lots WHERE 6 / parts > 9 DETAIL MESSAGE "row" END-SELECT
    CASE 5 SELECT parts, share = 6 / MAX(parts) FROM lots GROUP BY parts DETAIL MESSAGE "row" END-SELECT
  END-SWITCH
END-PROCEDURE
END
for way in 0 1 2 3 4 5; do
    run -b -s 5 shares $way
    check "a division by zero in SELECT $way" "$status $(head -n 4 <<< "$output" | tr '\n' '|')" \
        "$([ $way = 0 ] && echo '0 6|3|0|' || echo '255 6|3|0|***  ZERO DIVIDE  ***|')"
done

program settled <<'END'
PROCEDURE main PARAMETERS paid TYPE BOOLEAN MESSAGE "paid " str(paid) END-PROCEDURE
END
said=
for word in True FALSE 1 2 yes; do run -b settled $word; said+="$(grep -oE '^(paid .|Value out)' <<< "$output")|"; done
check 'the words of a flag' "$said" 'paid 1|paid 0|paid 1|Value out|Value out|'
run -b values 1.5 abc
check 'its entry in the log' \
    "$(reported | grep -cE '^(Insufficient number of parameters|PROGRAM TRACE BACK OF values.op6)')" 2
run -z values
check 'an unknown option' "$status $(grep -c '^Usage:' <<< "$output")" '255 1'
run -b nowhere
check 'a missing program' "$status $(grep -c "Can't find 'nowhere.op6'" <<< "$output")" '255 1'

program seeking <<'END'
OBJECT parts TYPE MEMORY FILE "parts" RECORD part-no PIC 99 bin PIC 99 shelf PIC 99 END-RECORD
  KEY IS part-no UNIQUE KEY IS bin shelf
PROCEDURE main OPEN parts CREATE GET parts ON INDEX 2 KEY IS 30 LOOK-UP END-PROCEDURE
END
run -b seeking
check 'the report of a look-up names its key' \
    "$status $(grep -cE '^INDEX NO.: 2|part-no:|bin: 30$|No such record' <<< "$output")" '255 3'

program failing <<'END'
OBJECT parts TYPE INDEXED FILE "parts" RECORD part-no PIC 99 bin PIC X(5) END-RECORD
  KEY IS part-no UNIQUE KEY IS bin
OBJECT away TYPE INDEXED FILE "nowhere/away" RECORD part-no END-RECORD KEY IS part-no
OBJECT notes TYPE TEXT FILE "nowhere/notes" RECORD bin END-RECORD
FIELD n PIC 99
PROCEDURE main PARAMETERS way PIC 99
  OPEN parts CREATE
  FOR part-no = 97 TO 98 SET bin = "left" INSERT parts ON ERROR END-ON END-FOR
  GET parts KEY IS 97 LOCK
  SWITCH way
    CASE 1 SET part-no = 98 INSERT parts
    CASE 2 SET part-no = 98 UPDATE parts
    CASE 3 DELETE parts UPDATE parts NO-WARNINGS
    CASE 4 DELETE parts DELETE parts NO-WARNINGS
    CASE 5 GET parts ON INDEX 2 KEY IS "right"
    CASE 6 GET parts ON INDEX 2 KEY IS "right" LOOK-UP
    CASE 7 GET parts LAST GET parts NEXT
    CASE 8 GET parts FIRST GET parts PREVIOUS
    CASE 9 SERIAL parts part-no KEY IS 5
    CASE 10 OPEN away
    CASE 11 GET away FIRST
    CASE 12 EXTRACT away SET n = 1 END-EXTRACT
    CASE 13 SELECT part-no FROM away DETAIL SET n = 1 END-SELECT
    CASE 14 INSERT notes
    CASE 15 TRANSACTION BEGIN TRANSACTION BEGIN
  END-SWITCH
  MESSAGE "went on"
END-PROCEDURE
END
said=
for way in {1..15}; do
    run -b failing $way
    said+="$(sed -nE 's/^(I.O OPERATION|ERROR STATUS|OBJECT NAME|INDEX NO\.|[[:space:]]+[a-z-]+): */|/p; /went on/p' <<< "$output" | tr -d '\n')"$'\n'
done
check 'the reports of failed statements' "$said" '|INSERT|C-ISAM error 100 - Duplicate value in a unique key|parts|1|98
|UPDATE|C-ISAM error 100 - Duplicate value in a unique key|parts|1|98
|UPDATE|C-ISAM error 112 - No current record|parts|1|97
|DELETE|C-ISAM error 112 - No current record|parts|1|97
|GET|C-ISAM error 111 - No such record|parts|2|right
|LOOKUP|C-ISAM error 111 - No such record|parts|2|right
|GET NEXT|C-ISAM error 110 - End or beginning of file|parts|1
|GET PREVIOUS|C-ISAM error 110 - End or beginning of file|parts|1
|SERIAL (GET)|C-ISAM error 111 - No such record|parts|1
|OPEN|System error 2 - No such file or directory|away|1
|GET FIRST|System error 2 - No such file or directory|away|1|97
|OPEN (EXTRACT)|System error 2 - No such file or directory|away|1
|OPEN (SELECT)|System error 2 - No such file or directory|away|1
|INSERT|System error 2 - No such file or directory|notes
|BEGIN TRANS|TALVEN error 10006 - Transaction is in progress
'

program aborting <<'END'
FIELD n PIC 99
PROCEDURE main DO worker END-PROCEDURE
PROCEDURE worker SET n = 7 ABORT "number" n " is bad" END-PROCEDURE
END
run -b aborting
check 'ABORT tells the user once' "$status $output" '255 number 7 is bad'
check 'and the log where it was' "$(reported | tr -d '\t' | tr '\n' ' ' | sed 's/CURRENT.*PROGRAM/PROGRAM/')" \
    'MESSAGE: number 7 is bad PROGRAM TRACE BACK OF aborting.op6: worker main '
ZORRUNSTATS="$work/statistics" ZORRUNSTATSLEVEL=2 run -b aborting
check 'statistics' "$(cut -d'|' -f 2,3 statistics | tr '\n' ' ')" "S|$(id -un) 2|main 2|worker E|$(id -un) "

program caller <<'END'
FIELD a OCCURS 2 PIC S999.99  FIELD b PIC X(8)  FIELD d TYPE DATE  FIELD mine PIC 99
PROCEDURE main
  SET mine = 42
  CALL "values" PARAMETERS 2.5 "x y" "1/1/20" "2/2/21" RETURNING a b d
  MESSAGE a[1] a[2] b d mine EXIT-STATUS
  CALL "values" EXTERNAL PARAMETERS 2.5 "x y" "1/1/20" "2/2/21" RETURNING a b d
  MESSAGE a[1] a[2] b d mine EXIT-STATUS
  COMMAND "echo" PARAMETERS 0.25 1 / 3 86633621.76 9999999999999.98 123456789012345
  CALL "nowhere" ON ERROR MESSAGE "not found" END-ON
  CALL "values" PARAMETERS 2.5 ON ERROR MESSAGE "failed" END-ON
  CALL "values" EXTERNAL PARAMETERS 2.5 RETURNING a ON ERROR MESSAGE "failed outside" END-ON
  CALL "values" EXTERNAL PARAMETERS 2.5
  MESSAGE "left to the caller" EXIT-STATUS
  CALL "lost" ON ERROR MESSAGE "lost" END-ON
  COMMAND "sh" PARAMETERS "-c" "exit 5"
  MESSAGE "sh " EXIT-STATUS
END-PROCEDURE
END
program lost <<'END'
FIELD a PIC 9
PROCEDURE main CALL "values" EXTERNAL HOME "/nowhere" RETURNING a END-PROCEDURE
END
run -b caller
check 'the same values from both kinds of child' "$(sed -n 1p <<< "$output")" "$(sed -n 2p <<< "$output")"
check 'the values' "$(sed -n 1p <<< "$output" | tr -s ' ')" ' 5.00 -2.50x y 02-FEB-202142 3'
check 'numbers as words' "$(grep ^0.25 <<< "$output")" '0.25 0.33333333 86633621.76 9999999999999.98 123456789012345'
check 'failures of children' "$(grep -xE 'not found|failed.*|left.*|lost|sh +5' <<< "$output" | tr -s ' ' | tr '\n' '|')" \
    'not found|failed|failed outside|left to the caller 255|lost|sh 5|'
check 'a child that failed leaves its caller alone' "$status" 0
check 'temporary files' "$(ls tmp)" ''

# The second call finds nothing of the first one, whose loop was planned there.
program unbooked <<'END'
FIELD k PIC 9
OBJECT held TYPE INDEXED FILE "held" RECORD k END-RECORD KEY k UNIQUE
PROCEDURE main
  OPEN held CREATE
  REPORT FILE "unbooked.xml" NO-MESSAGE
  SELECT * FROM held ORDER BY k DETAIL PRINT "never" END-SELECT
  TRANSACTION BEGIN SET k = 1 INSERT held
  PRINT "half a line"
END-PROCEDURE
END
program twice_unbooked <<'END'
PROCEDURE main
  CALL "unbooked" ON ERROR MESSAGE "first" END-ON
  COMMAND "tail" PARAMETERS "-n" "1" "unbooked.xml"
  CALL "unbooked" ON ERROR MESSAGE "second" END-ON
END-PROCEDURE
END
run -b twice_unbooked
check 'a called program that ends in a transaction leaves finished reports and no loops' \
    "$(tr -d '\r' <<< "$output" | grep -xE 'first|second|</report>|.*Sanitizer.*' | xargs)" 'first </report> second'
run -b unbooked
check 'so does one that nobody has called' "$status $(tail -n 1 unbooked.xml | tr -d '\r')" '255 </report>'

program 100 <<'END'
PROCEDURE main PARAMETERS due TYPE DATE RETURNING again TYPE DATE
  MESSAGE str(month(due))
  SET again = due
  EXIT 256
END-PROCEDURE
END
program abroad <<'END'
FIELD first-day PIC S9(5)
PROCEDURE main
  CALL "100" PARAMETERS julian(14, 7, 2020)
  CALL "100" EXTERNAL PARAMETERS julian(14, 7, 2020)
  SET first-day = 46110
  CALL "100" EXTERNAL PARAMETERS first-day
  CALL "100" BATCH PARAMETERS first-day
  CALL "100" PARAMETERS first-day RETURNING first-day
  MESSAGE str(first-day) " " str(EXIT-STATUS)
  MESSAGE system_time
END-PROCEDURE
END
printf '#!/bin/sh\nshift 2\n"$TALVEN/bin/zorspl" -b 0 "$@"\nexit 0\n' > at_once  # a queue that doesn't wait
chmod +x at_once
before=$(TZ=EAST-5 date +%H)
ZORBATCH=$PWD/at_once TZ=EAST-5 ZORMONTHS=janvier,fevrier,mars,avril,mai,juin,juillet,aout,septembre,octobre,novembre,decembre run -b abroad
check 'July stays July for a child whose name is a number' "$(head -n 2 <<< "$output")" $'7\n7'
check 'a number and the date that it counts are one value' "$(sed -n 3,6p <<< "$output" | tr '\n' ' ')" '3 3 3 46110 255 '
check 'the local time' "$(grep -cE " ($before|$(TZ=EAST-5 date +%H)):" <<< "$output")" 1

program opens <<'END'
PROCEDURE main PARAMETERS opening TYPE TIME due TYPE DATE fee PIC 99.9
  MESSAGE opening PIC hh:mm:ss " " str(due) " " str(fee)
END-PROCEDURE
END
program doors <<'END'
FIELD worked TYPE TIME
PROCEDURE main
  CALL "opens" PARAMETERS "12.50" "31.12.2026" 3
  CALL "opens" PARAMETERS 45000 46110 3
  SET worked = 100000
  CALL "opens" PARAMETERS worked 46110 20 / 3
  CALL "opens" EXTERNAL PARAMETERS worked 46110 20 / 3
END-PROCEDURE
END
run -b doors
check 'a text that CALL passes is read as if it was typed, and a number is a value' "$output" \
    $'12:50:00 46385 3\n12:30:00 46110 3\n27:46:40 46110 6.7\n27:46:40 46110 6.7'

program closing <<'END'
PROCEDURE main RETURNING at-night PIC 9(5) due PIC 9(5) early PIC X(5)
  SET at-night = 45000 SET due = 46110 SET early = "12.50"
END-PROCEDURE
END
program evening <<'END'
FIELD at-night TYPE TIME due TYPE DATE early TYPE TIME
PROCEDURE main
  CALL "closing" RETURNING at-night due early MESSAGE at-night " " str(due) " " early
  CALL "closing" EXTERNAL RETURNING at-night due early MESSAGE at-night " " str(due) " " early
END-PROCEDURE
END
run -b evening
check 'so are those that it returns' "$output" $'12:30:00 46110 12:50:00\n12:30:00 46110 12:50:00'

summer_time=CET-1CEST,M3.5.0,M10.5.0/3
TZ=$summer_time program seasons <<'END'
FIELD stamp TYPE DATE-TIME  FIELD i PIC 99
OBJECT turns TYPE MEMORY FILE "turns" RECORD i END-RECORD KEY IS i
PROCEDURE main
  FOR i = 1 TO 7 STEP 6
    SET stamp = date-time(julian(9, i, 2026), 12:00, TRUE)
    MESSAGE stamp " " str(hour(stamp)) " " time-from-date-time(stamp, TRUE)
  END-FOR
  SET stamp = {ts '2046-07-09 11:59:00'} + 60
  IF {ts '2046-07-09 12:00:00'} = stamp MESSAGE stamp END-IF
  ACCEPT stamp SUPPRESS DEFAULT {ts '2026-07-09 12:00:00'}
  MESSAGE stamp
  FOR stamp = {ts '2026-07-09 11:00:00'} + 3600 TO {ts '2026-07-09 12:00:00'} MESSAGE stamp END-FOR
  OPEN turns CREATE  INSERT turns
  SELECT stamp = IF-THEN-ELSE(i > 0, {ts '2026-07-09 12:00:00'}, {ts '2026-01-09 12:00:00'}) FROM turns
  DETAIL MESSAGE stamp END-SELECT
  SET stamp = {d '2026-07-09'}
  IF stamp = {d '2026-07-09'} AND stamp < {d '2026-07-10'} MESSAGE stamp END-IF
  MESSAGE date-time(julian(9, 7, 2026), 12:00, FALSE)
  SET stamp = ({d '2026-07-09'} - {d '1970-01-01'}) * 86400
  IF stamp > {d '2026-07-09'} AND stamp < {ts '2026-07-09 24:00:00'} MESSAGE date-from-date-time(stamp, TRUE) END-IF
END-PROCEDURE
END
TZ=$summer_time run -b seasons
check 'noon in winter and in summer' "$output" \
    $'09-JAN-2026 12:00:00 11 12:00:00\n09-JUL-2026 12:00:00 10 12:00:00\n09-JUL-2046 12:00:00\n09-JUL-2026 12:00:00\n09-JUL-2026 12:00:00\n09-JUL-2026 12:00:00\n09-JUL-2026 00:00:00\n09-JUL-2026 12:00:00\n09-JUL-2026'

program looking <<'END'
FIELD entry1 PIC X(4)
PROCEDURE main
  IF START_DIR_SEARCH("tmp", "^sub") SET entry1 = NEXT_DIR_ENTRY END-IF
  CALL "moving"
  SET entry1 = NEXT_DIR_ENTRY
  IF entry1 = "sub1" OR entry1 = "sub2" MESSAGE "both" END-IF
END-PROCEDURE
END
program moving <<'END'
PROCEDURE main IF CD("/") AND START_DIR_SEARCH("/", "tmp") END-IF END-PROCEDURE
END
mkdir tmp/sub1 tmp/sub2
run -b looking
check 'a search goes on after a child has moved away' "$output" both

mkdir first second
(cd second && program parts <<'END'
FIELD calls PIC 99
PROCEDURE library-init SET calls = 40 END-PROCEDURE
PROCEDURE tally EXPORT PARAMETERS amount PIC 99 RETURNING n PIC 99
  SET calls = calls + amount SET n = calls
END-PROCEDURE
PROCEDURE whose EXPORT MESSAGE "second" END-PROCEDURE
END
)
export KVX="$work/second" ZORPATH="first::second"
program user <<'END'
LINK "parts"
FIELD n PIC 99
PROCEDURE main
  DO tally PARAMETERS 1 RETURNING n
  DO tally PARAMETERS 1 RETURNING n
  MESSAGE n
  DO whose
END-PROCEDURE
END
run -b user
check 'routines of a library' "$output" $'42\nsecond'
(cd second && program days <<'END'
PROCEDURE next-day EXPORT PARAMETERS a-day TYPE DATE RETURNING another TYPE DATE SET another = a-day + 1 END-PROCEDURE
END
)
printf '%s\n' 'LINK "days" FIELD stamp TYPE DATE-TIME FIELD due TYPE DATE' 'PROCEDURE main' \
    'DO next-day PARAMETERS today RETURNING due' 'DO next-day PARAMETERS stamp RETURNING due' \
    'DO next-day PARAMETERS today RETURNING stamp' END-PROCEDURE > caller.spl
check 'their dates and moments' "$("$TALVEN/bin/zorcmp" -ln caller 2>&1 | grep -o 'line .*')" \
    "line 4: WARNING  A DATE counts days, a DATE-TIME seconds - 'next-day:a-day'
line 5: WARNING  A DATE counts days, a DATE-TIME seconds - 'next-day:another'"
(cd first && program parts <<'END'
PROCEDURE whose EXPORT MESSAGE "first" END-PROCEDURE
END
)
run -b user
check 'a library earlier on the path' "$output" $'42\nfirst'
rm first/parts.op6
ZORPATH="first:second:second" run -b "$work/user"
check 'a library in a relative folder' "$output" $'42\nsecond'
rm second/parts.op6
run -b user
check 'a missing library' "$(grep -c "Can't find 'parts.op6' (containing 'tally')" <<< "$output")" 1
unset KVX ZORPATH

program endless <<'END'
FIELD i PIC 99
PROCEDURE main MESSAGE "on" WHILE i < 1 SET i = 0 END-WHILE END-PROCEDURE
END
program waiting <<'END'
FIELD i PIC 99
PROCEDURE main FOR i = 1 TO 9 CALL "endless" ON ERROR MESSAGE "again" END-ON END-FOR END-PROCEDURE
END
program recursion <<'END'
PROCEDURE main DO main END-PROCEDURE
END
run -b recursion
check 'an endless recursion' "$status $(sed -n 2p <<< "$output")" '255 Procedures call each other without end'
stopped_by() { # SIGNAL PROGRAM
    rm -f output # of the run before, which said "on" too
    "$TALVEN/bin/zorspl" -b "$2" > output 2>&1 &
    until grep -qs on output; do sleep 0.01; done
    kill "-$1" $!
    wait $!
}
stopped_by TERM endless
check 'a computing run ends on SIGTERM' "$? $(cat output)" '15 on'
stopped_by TERM waiting
check 'and so do the programs that wait for it' "$? $(cat output)" '15 on'
stopped_by INT endless
check 'an interrupted run says so' "$? $(grep -c 'TERMINATION SIGNAL: 2 (keyboard interrupt)' output)" '255 1'

program sleeping <<'END'
PROCEDURE main MESSAGE "on" MESSAGE str(sleep(1)) END-PROCEDURE
END
stopped_by USR2 sleeping
check 'a call from another user cuts no sleep short' "$? $(cat output)" $'0 on\n0'

program posting <<'END'
FIELD k PIC 9(6) t PIC X(60) i PIC 99
OBJECT o TYPE INDEXED FILE "posted" RECORD k t END-RECORD KEY k UNIQUE
PROCEDURE main
  OPEN o CREATE
  TRANSACTION BEGIN
  FOR k = 1 TO 3000 INSERT o END-FOR
  MESSAGE "on"
  WHILE i < 1 SET i = 0 END-WHILE
END-PROCEDURE
END
program posted <<'END'
FIELD k PIC 9(6) t PIC X(60) n PIC 9(6)
OBJECT o TYPE INDEXED FILE "posted" RECORD k t END-RECORD KEY k UNIQUE
PROCEDURE main EXTRACT o SET n += 1 END-EXTRACT MESSAGE str(n) END-PROCEDURE
END
(ulimit -S -f 100; run -b posting; grep -o 'Current transaction rolled back' <<< "$output") > output
run -b posted
check 'a file that may not grow undoes the transaction' "$(cat output) $output" 'Current transaction rolled back 0'
for signal in XCPU ALRM PWR; do
    stopped_by $signal posting
    run -b posted
    check "SIG$signal undoes the transaction" "$output" 0
done

circle() { # OPCODE: the last assignment of "sums", or the last addition in it, becomes its own successor
    python3 - "$1" <<'END'
import sys
table = bytearray(open("sums.op6", "rb").read())
link = lambda at: int.from_bytes(table[at:at + 3], "big")
def last(op): return last(link(op)) if link(op) else op
op = last(link(link(12) + 57))  # of the first routine's body
if table[op + 3] != int(sys.argv[1]): op = last(link(op + 4))
table[op:op + 3] = op.to_bytes(3, "big")
open("circle.op6", "wb").write(table)
END
}
program sums <<'END'
FIELD i PIC 99
PROCEDURE main MESSAGE "on" SET i = i + 1 END-PROCEDURE
END
circle 14
stopped_by TERM circle
check 'statements in a circle end on SIGTERM' "$? $(cat output)" '15 on'
circle 6
run -b circle
check 'an expression in a circle is refused' "$status ${output##*$'\n'}" '255 Internal error in operations table - aborting'

program newer <<'END'
PROCEDURE main MESSAGE "new" END-PROCEDURE
END
for way in 'program patient < newer.spl' 'cp newer.op6 patient.op6'; do
    program patient <<'END'
FIELD i PIC 99
PROCEDURE main
  MESSAGE "on"
  COMMAND "sh" PARAMETERS "-c" "until [ -e replaced ]; do sleep 0.01; done"
  FOR i = 1 TO 40 IF SLEEP(0) = 0 END-IF END-FOR
  MESSAGE "old"
END-PROCEDURE
END
    rm -f output replaced
    "$TALVEN/bin/zorspl" -b patient > output 2>&1 &
    until grep -qs on output; do sleep 0.01; done
    eval "$way"
    run -b patient
    touch replaced
    wait $!
    check "a running program keeps its table after: $way" "$(tail -n 1 output) $output" 'old new'
done

program searching <<'END'
FIELD i PIC 99
OBJECT ord TYPE ISAM FILE "ord" RECORD i END-RECORD KEY IS i
PROCEDURE main
  OPEN ord CREATE
  FOR i = 1 TO 30 INSERT ord END-FOR
  MESSAGE "on"
  EXTRACT ord WHERE SLEEP(1) > 1 END-EXTRACT
END-PROCEDURE
END
rm -f output
"$TALVEN/bin/zorspl" -b searching > output 2>&1 &
until grep -qs on output; do sleep 0.01; done
kill $!
wait $!
check 'a search that finds nothing ends on SIGTERM' "$?" 15

program locking <<'END'
FIELD i PIC 99
OBJECT ord TYPE ISAM FILE "ord" RECORD i END-RECORD KEY IS i
PROCEDURE main GET ord FIRST LOCK MESSAGE "locked" WHILE i < 99 SET i = 1 END-WHILE END-PROCEDURE
END
"$TALVEN/bin/zorspl" -b locking > first/output 2>&1 &
holder=$!
until grep -qs locked first/output; do sleep 0.01; done
program refused <<'END'
FIELD i PIC 99
OBJECT ord TYPE ISAM FILE "ord" RECORD i END-RECORD KEY IS i
PROCEDURE main
  LOCK-METHOD NO-WAIT
  SET i = 1 POSITION ord FIRST
  GET ord NEXT SAME i LOCK ON ERROR 107 END-ON
  GET ord NEXT SAME i ON ERROR 110 MESSAGE "one order" END-ON
END-PROCEDURE
END
run -b refused
check 'a refused record is not taken for the end of its group' "$status $output" '0 one order'
rm -f output
"$TALVEN/bin/zorspl" -b locking > output 2>&1 &
until grep -qs "WAITING FOR ord ($(id -un), .*, process $holder)" output; do sleep 0.01; done
kill $!
wait $!
check 'and so does a wait for a lock' "$?" 15
check 'a running program stands in the session table' "$(sessions_of $holder)" 1
kill $holder
wait $holder
check 'and leaves it' "$(sessions_of $holder)" 0

program probing <<'END'
FIELD i PIC 99
OBJECT ord TYPE ISAM FILE "ord" RECORD i END-RECORD KEY IS i
PROCEDURE main
  LOCK-METHOD NO-WAIT
  GET ord KEY IS 1 LOCK ON ERROR 107 MESSAGE "taken" ELSE MESSAGE "free" END-ON
END-PROCEDURE
END
program freeing <<'END'
FIELD i PIC 99
OBJECT ord TYPE ISAM FILE "ord" RECORD i END-RECORD KEY IS i
PROCEDURE look COMMAND "sh" PARAMETERS "-c" "$TALVEN/bin/zorspl -b probing" END-PROCEDURE
PROCEDURE main
  GET ord KEY IS 1 LOCK DO look
  UNLOCK ALL LOCAL DO look
  GET ord KEY IS 1 LOCK UNLOCK ALL DO look
  SET i = 2 INSERT ord ON ERROR END-ON
  SELECT * FROM ord ORDER BY i DESC FOR UPDATE AFTER i IF i = 2 BREAK END-IF END-SELECT
  DO look
END-PROCEDURE
END
run -b freeing
check 'UNLOCK ALL, and the end of a loop, let others have the records' "$status $output" $'0 taken\nfree\nfree\nfree'

program noting <<'END'
FIELD t PIC X
OBJECT notes TYPE TEXT FILE "notes" RECORD t END-RECORD
PROCEDURE main MESSAGE "on" WHILE t = " " INSERT notes END-WHILE END-PROCEDURE
END
: > notes
coproc python3 -c 'import fcntl, sys
notes = open("notes", "r+")
fcntl.lockf(notes, fcntl.LOCK_EX, 1, 2**63 - 2)
print(flush=True)
sys.stdin.read()'
holder=$COPROC_PID
read -r -u "${COPROC[0]}"
stopped_by TERM noting
check 'and a wait for a text file' "$? $(wc -c < notes)" '15 0'
kill $holder

program changing <<'END'
FIELD i PIC 99  FIELD state1 PIC X
OBJECT jobs TYPE ISAM FILE "jobs" RECORD i state1 END-RECORD KEY IS i
PROCEDURE main
  OPEN jobs TRUNCATE PERMANENT
  SET state1 = "o" FOR i = 1 TO 2 INSERT jobs END-FOR
  CLOSE jobs OPEN jobs
  GET jobs FIRST LOCK
  COMMAND "sh" PARAMETERS "-c" "touch held; until grep -qs WAITING output; do sleep 0.01; done"
  SET state1 = "d" UPDATE jobs
END-PROCEDURE
END
program taking <<'END'
FIELD i PIC 99  FIELD state1 PIC X
OBJECT jobs TYPE ISAM FILE "jobs" RECORD i state1 END-RECORD KEY IS i
PROCEDURE main EXTRACT jobs LOCK WHERE state1 = "o" MESSAGE "job " str(i) END-EXTRACT END-PROCEDURE
END
rm -f output
"$TALVEN/bin/zorspl" -b changing &
until [ -e held ]; do sleep 0.01; done
"$TALVEN/bin/zorspl" -b taking > output 2>&1
wait $!
check 'a record is tested again after the wait for it' "$(grep ^job\  output)" 'job 2'

for type in TEXT SEQUENTIAL; do
    program unreadable <<END
FIELD i PIC 99
OBJECT lines1 TYPE $type FILE "/proc/self/mem" RECORD i END-RECORD
PROCEDURE main EXTRACT lines1 END-EXTRACT MESSAGE "all read" END-PROCEDURE
END
    run -b unreadable
    check "a read error is not the end of a $type file" "$status $(grep -c 'EXTRACT (GET)' <<< "$output")" '255 1'
done

# The temporary log is emptied under the transaction, so that nothing can be undone.
for ending in 'TRANSACTION ROLL-BACK' 'INSERT books' 'ABORT "enough"' EXIT; do
    program undoing <<END
FIELD i PIC 99
OBJECT books TYPE ISAM FILE "books" RECORD i END-RECORD KEY IS i UNIQUE
PROCEDURE main
  OPEN books TRUNCATE PERMANENT
  TRANSACTION BEGIN INSERT books
  COMMAND "sh" PARAMETERS "-c" "find /proc/\$PPID/fd -lname '*/tmp/talven.*' -exec truncate -s 0 {} +"
  $ending
END-PROCEDURE
END
    run -b undoing
    failure='Rollback failed: the transaction stands half undone'
    check "the user hears of a failed rollback at $ending" "$(tail -n 1 <<< "$output")" "$failure"
    check "and so does the log at $ending" "$(reported | tail -n 1)" "$failure"
done

program cut <<'END'
FIELD i PIC 99
OBJECT books TYPE ISAM FILE "books" RECORD i END-RECORD KEY IS i
PROCEDURE main
  OPEN books TRUNCATE PERMANENT INSERT books
  COMMAND "truncate" PARAMETERS "-s" "0" "books.dat"
  GET books FIRST
END-PROCEDURE
END
ASAN_OPTIONS=${ASAN_OPTIONS:-}:handle_sigbus=0 run -b cut
lost="'$work/books.dat' was cut short while it was in use, or its disk fails"
check 'the user hears why a file ends his program' "$status $(grep -c "^$lost" <<< "$output")" '135 1'
check 'and so does the log' "$(grep -c "^$lost" "$TALVEN/lib/error.log")" 1

program silent <<'END'
FIELD i PIC 99
OBJECT kept TYPE ISAM FILE "kept" RECORD i END-RECORD KEY IS i
PROCEDURE main OPEN kept CREATE MESSAGE "a" INSERT kept MESSAGE "b" CLOSE kept OPEN kept GET kept FIRST END-PROCEDURE
END
"$TALVEN/bin/zorspl" -b silent >&- 2>&-
check 'messages to a closed output stay out of the data' "$?" 0

program audited <<'END'
FIELD i PIC 99
OBJECT kept TYPE ISAM FILE "kept" RECORD i END-RECORD KEY IS i
PROCEDURE main OPEN kept CREATE AUDIT kept TO "changes.log" INSERT kept MESSAGE "done" END-PROCEDURE
END
coproc colleague { exec python3 -c 'import fcntl
file = open("changes.log", "w"); fcntl.lockf(file, fcntl.LOCK_EX); print("locked", flush=True); input()'; }
locker=$colleague_PID
read -r <&"${colleague[0]}"
"$TALVEN/bin/zorspl" -b audited < /dev/null > audited.out 2>&1 &
until grep -qs '^WAITING' audited.out || ! kill -0 $! 2> /dev/null; do sleep 0.01; done
echo >&"${colleague[1]}"
wait
check 'whom an audit file waits for' "$(sed 's/(.*,/(/' audited.out | xargs)" "WAITING FOR changes.log ( process $locker) done"

truncate -s 200 patient.op6
run -b patient
check 'a short table' "$status $(grep -c "Error reading op.table - 'patient.op6'" <<< "$output")" '255 1'
exit $failed
