#!/usr/bin/env bash
# One file in several objects, libraries and programs: made anew, in a transaction, or a pipe between two programs.
# TALVEN names the installation.
set -u
. "$(dirname "$0")/support/script_checks.sh"

run() { # PROGRAM: what it says, on one line
    timeout 60 "$TALVEN/bin/zorspl" -b "$1" 2>&1 | xargs -d '\n' | tr -s ' ' | sed 's/ $//'
}

ln -s . linked
cat > files.inc <<'END'
FIELD k PIC 99  FIELD n PIC 999  FIELD sum1 PIC 9999
OBJECT stockf TYPE INDEXED FILE "stock" RECORD k n END-RECORD KEY IS k UNIQUE
OBJECT logf TYPE INDEXED FILE "logged" RECORD k n END-RECORD KEY IS k UNIQUE
OBJECT other-stock LIKE stockf FILE "linked/stock"
END
program book <<'END'
#include "files.inc"
PROCEDURE add-up EXPORT RETURNING all1 PIC 9999
  SET all1 = 0
  EXTRACT stockf SET all1 += n END-EXTRACT
END-PROCEDURE
PROCEDURE post EXPORT
  GET stockf KEY IS 1 LOCK SET n += 1 UPDATE stockf
  GET logf KEY IS 1 LOCK SET n += 1 UPDATE logf
END-PROCEDURE
END

program anew <<'END'
#include "files.inc"
LINK "book"
PROCEDURE sums
  DO add-up RETURNING sum1
  MESSAGE str(sum1)
  SET sum1 = 0
  EXTRACT other-stock SET sum1 += n END-EXTRACT
  MESSAGE str(sum1)
END-PROCEDURE
PROCEDURE refill
  FOR k = 1 TO 3 SET n = 10 INSERT stockf END-FOR
END-PROCEDURE
PROCEDURE main
  OPEN stockf CREATE DO refill DO sums
  OPEN stockf TRUNCATE PERMANENT SET k = 1 SET n = 7 INSERT stockf DO sums
  CLOSE stockf AND REMOVE
  OPEN stockf CREATE DO refill DO sums
  CLOSE other-stock AND REMOVE
  OPEN stockf CREATE SET k = 1 SET n = 8 INSERT stockf DO sums
END-PROCEDURE
END
check 'a file made anew is new for all' "$(run anew)" '30 30 7 7 30 30 8 8'

for loop in 'EXTRACT stockf' 'SELECT * FROM stockf DETAIL'; do
    program anew_in_loop <<END
#include "files.inc"
PROCEDURE main
  OPEN stockf TRUNCATE PERMANENT
  FOR k = 1 TO 3 SET n = 10 INSERT stockf END-FOR
  $loop
    MESSAGE str(k)
    OPEN other-stock TRUNCATE PERMANENT SET k = 2 INSERT other-stock
  END-${loop%% *}
  MESSAGE "went on"
END-PROCEDURE
END
    check "$loop over a file that its body makes anew" "$(run anew_in_loop | grep -o '^1 \|error [0-9]*\|went on' | xargs)" \
        '1 error 10002'
done

program replacing <<'END'
#include "files.inc"
PROCEDURE main OPEN other-stock TRUNCATE PERMANENT END-PROCEDURE
END
program looping <<'END'
#include "files.inc"
PROCEDURE main
  OPEN stockf TRUNCATE PERMANENT FOR k = 1 TO 3 INSERT stockf END-FOR
  EXTRACT stockf MESSAGE str(k) CALL "replacing" END-EXTRACT
END-PROCEDURE
END
check 'a loop whose file a called program has made anew' "$(run looping | grep -o '^1 \*.*10002')" \
    '1 *** I/O ERROR *** I/O OPERATION: EXTRACT (GET) ERROR STATUS: TALVEN error 10002'

for form in 'LEAVING logf' 'ON stockf' 'LEAVING stockf' 'ON logf' ''; do
    program posting <<END
#include "files.inc"
LINK "book"
PROCEDURE main
  OPEN stockf TRUNCATE PERMANENT OPEN logf TRUNCATE PERMANENT
  SET k = 1 SET n = 0 INSERT stockf INSERT logf
  TRANSACTION BEGIN $form
  DO post
  GET other-stock KEY IS 1 LOCK SET n += 10 UPDATE other-stock
  TRANSACTION ROLL-BACK ON ERROR MESSAGE str(file-status) END-ON
  GET stockf KEY IS 1 MESSAGE str(n)
  GET logf KEY IS 1 MESSAGE str(n)
  CLOSE stockf AND REMOVE CLOSE logf AND REMOVE
END-PROCEDURE
END
    case $form in
        'LEAVING logf' | 'ON stockf') left='0 1' ;;
        'LEAVING stockf' | 'ON logf') left='11 0' ;;
        *) left='0 0' ;;
    esac
    check "roll-back of a transaction $form" "$(run posting)" "$left"
done

for start in '' 'TRANSACTION BEGIN'; do
    program replaced <<END
#include "files.inc"
PROCEDURE main
  OPEN stockf TRUNCATE PERMANENT
  SET k = 2 SET n = 0 INSERT stockf
  GET stockf KEY IS 2
  GET other-stock KEY IS 2 LOCK DELETE other-stock SET k = 9 INSERT other-stock
  $start
  SET k = 2 SET n = 1
  UPDATE stockf NO-WARNINGS ON ERROR MESSAGE str(file-status) END-ON
  DELETE stockf NO-WARNINGS ON ERROR MESSAGE str(file-status) END-ON
  TRANSACTION COMMIT
  EXTRACT stockf MESSAGE str(k) END-EXTRACT
END-PROCEDURE
END
    check "another record under the number of the one read: $start" "$(run replaced)" '10011 10011 9'
done

# The last piece is sold once: both read it before one of them writes.
program selling <<'END'
#include "files.inc"
PROCEDURE main
  GET stockf KEY IS 1
  COMMAND "sh" NO-REFRESH PARAMETERS "-c" "touch read.$PPID; while [ $(ls read.* | wc -l) -lt 2 ]; do sleep 0.01; done"
  SET n = n - 1
  UPDATE stockf NO-WARNINGS ON ERROR MESSAGE str(file-status) EXIT END-ON
  MESSAGE "sold"
END-PROCEDURE
END
program shelf <<'END'
#include "files.inc"
PROCEDURE main OPEN stockf TRUNCATE PERMANENT SET k = 1 SET n = 1 INSERT stockf END-PROCEDURE
END
run shelf
run selling > sale1 &
run selling > sale2 &
wait
check 'two sales of the last piece' "$(sort sale1 sale2 | xargs)" '10011 sold'

# Each waits until the other has left the file.
for way in 'OPEN stockf TRUNCATE PERMANENT' 'CLOSE stockf AND REMOVE ON ERROR END-ON'; do
    program emptying <<END
#include "files.inc"
PROCEDURE main
  GET stockf FIRST GET other-stock FIRST
  COMMAND "sh" NO-REFRESH PARAMETERS "-c" "touch seen.\$PPID; while [ \$(ls seen.* | wc -l) -lt 2 ]; do sleep 0.01; done"
  $way
  MESSAGE "done"
END-PROCEDURE
END
    run shelf
    rm -f seen.*
    run emptying > emptied1 &
    run emptying > emptied2 &
    wait
    check "two that look and then $way" "$(grep -ho 'done$' emptied1 emptied2 | xargs)" 'done done'
done

cat > dated.inc <<'END'
FIELD k PIC 99  FIELD g PIC 9  FIELD d PIC 99
OBJECT dated TYPE INDEXED FILE "dated" RECORD k g d END-RECORD KEY k UNIQUE KEY IS g d
END
program moving <<'END'
#include "dated.inc"
PROCEDURE main GET dated KEY IS 1 LOCK SET d = 50 UPDATE dated END-PROCEDURE
END
program adding <<'END'
#include "dated.inc"
PROCEDURE main SET k = 9 SET g = 1 SET d = 50 INSERT dated END-PROCEDURE
END
# Nothing comes twice, whoever moves it ahead; what is new there comes, also under a deleted one's number.
all='SELECT * FROM dated WHERE g = 1 ORDER BY g, d'
somebody='COMMAND "zorspl" NO-REFRESH PARAMETERS "-b"'
move='GET twin KEY IS 1 LOCK SET twin.d = 50 UPDATE twin'
remove='GET twin KEY IS 1 LOCK DELETE twin'
while IFS='|' read -r select step wanted; do
    program counting <<END
#include "dated.inc"
FIELD c PIC 9  FIELD many PIC 99  FIELD steps PIC 9
OBJECT twin LIKE dated NO-JOINS
OBJECT noted TYPE INDEXED FILE "noted" RECORD c END-RECORD KEY c
OBJECT kinds LIKE noted NO-JOINS
PROCEDURE main
  OPEN dated TRUNCATE PERMANENT
  OPEN noted TRUNCATE PERMANENT
  FOR c = 1 TO 2 INSERT noted END-FOR
  FOR k = 1 TO 4 SET g = 1 SET d = k INSERT dated END-FOR
  $select
  DETAIL
    MESSAGE str(d) "/" str(many)
    IF d = 2 AND steps = 0 SET steps = 1 SET c = 3 INSERT noted $step END-IF
  END-SELECT
END-PROCEDURE
END
    check "$select with $step" "$(PATH=$TALVEN/bin:$PATH run counting)" "$wanted"
done <<END
$all|$somebody "moving"|1/0 2/0 3/0 4/0
$all|$move|1/0 2/0 3/0 4/0
$all|SELECT * FROM dated DETAIL SET many += 1 END-SELECT $move|1/0 2/0 3/4 4/4
$all|$remove SET twin.k = 9 SET twin.g = 1 SET twin.d = 50 INSERT twin|1/0 2/0 3/0 4/0 50/0
$all|$remove $somebody "adding"|1/0 2/0 3/0 4/0 50/0
$all FOR UPDATE|$move|1/0 2/0 3/0 4/0
$all FOR UPDATE|$remove $somebody "adding"|1/0 2/0 3/0 4/0 50/0
SELECT d, kinds.c FROM dated, kinds WHERE g = 1 ORDER BY g, d|$move|1/0 1/0 2/0 2/0 2/0 3/0 3/0 3/0 4/0 4/0 4/0
SELECT g, d, many = COUNT(*) FROM dated WHERE g = 1 GROUP BY g, d|$move|1/1 2/1 3/1 4/1
END
program renumbering <<'END'
#include "dated.inc"
PROCEDURE main GET dated KEY IS 1 LOCK SET k = 50 UPDATE dated END-PROCEDURE
END
program raising <<'END'
#include "dated.inc"
OBJECT others LIKE dated
PROCEDURE main
  OPEN dated TRUNCATE PERMANENT
  FOR k = 1 TO 4 SET g = 1 SET d = 0 INSERT dated END-FOR
  SELECT * FROM dated ORDER BY k FOR UPDATE
  DETAIL
    SET d += 1 UPDATE dated
    IF k = 2 COMMAND "zorspl" PARAMETERS "-b" "renumbering" NO-REFRESH END-IF
    IF k = 3                                // a new one, though it gets a deleted one's number
      GET others KEY IS 2 LOCK DELETE others
      SET k = 9 SET d = 0 INSERT others
      GET others KEY IS 3
    END-IF
  END-SELECT
  EXTRACT dated MESSAGE str(k) "/" str(d) END-EXTRACT
END-PROCEDURE
END
check 'a SELECT changes each record once' "$(PATH=$TALVEN/bin:$PATH run raising)" '3/1 4/1 9/1 50/1'

mkdir switched_off
ln -s "$TALVEN"/* switched_off
rm switched_off/lib
cp -r "$TALVEN/lib" switched_off/lib
printf N | dd of=switched_off/lib/zorctrl bs=1 seek=122 conv=notrunc status=none
check 'roll-back where transactions are switched off' "$(TALVEN=$PWD/switched_off run posting)" '122 11 1'

for type in TEXT CSV; do
    program lines <<END
OBJECT p TYPE $type FILE "/dev/stdin" RECORD t PIC X(5) END-RECORD
PROCEDURE main EXTRACT p MESSAGE t "|" END-EXTRACT END-PROCEDURE
END
    check "$type lines from a pipe" "$(printf 'a\nb\n\nlonger than it\nend' | run lines)" \
        'a | b | | longe| end |'
    check "an empty pipe of $type lines" "$(printf '' | run lines)" ''
done

# Both ends without or with READ-ONLY, and the writer first or the reader.
for type in TEXT CSV PIPE; do
    for reading in 'OPEN p CREATE READ-ONLY' 'OPEN p READ-ONLY' 'OPEN p'; do
        rm -f fifo
        case $type$reading in PIPE*CREATE*) ;; *) mkfifo fifo ;; esac
        echo "OBJECT p TYPE $type FILE \"fifo\" RECORD t PIC X(5) END-RECORD" > p.inc
        program reader <<END
#include "p.inc"
PROCEDURE main $reading WHILE TRUE GET p NEXT ON ERROR 110 EXIT END-ON MESSAGE t END-WHILE END-PROCEDURE
END
        program writer <<'END'
#include "p.inc"
FIELD i PIC 9
PROCEDURE main
  WHILE NOT file-exists("fifo", FALSE) END-WHILE
  FOR i = 1 TO 3 SET t = str(i) INSERT p END-FOR
END-PROCEDURE
END
        run writer > written &
        check "$type from program to program with $reading" "$(run reader)$(wait; cat written)" '1 2 3'
    done
done
exit $failed
