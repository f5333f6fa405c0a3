#!/usr/bin/env bash
# SELECT loops among other programs and in trouble: locks, a full disk, signals. TALVEN names the installation.
set -u
. "$(dirname "$0")/../support/script_checks.sh"
export TMPDIR="$work/tmp"
mkdir tmp

program() { # NAME STATEMENTS
    cat > "$1.spl" <<END
FIELD nr PIC 9(5)  FIELD rank1 PIC 999  FIELD amount PIC 9(5)  FIELD note PIC X(200) OCCURS 10  FIELD i PIC 9(5)
FIELD tally PIC 9(9)  FIELD side1 PIC 9(5)
OBJECT acc TYPE ISAM FILE "acc" RECORD nr rank1 amount END-RECORD KEY IS nr UNIQUE
OBJECT wide TYPE ISAM FILE "wide" RECORD side1 note END-RECORD KEY IS side1 UNIQUE
PROCEDURE main $2
END-PROCEDURE
END
    "$TALVEN/bin/zorcmp" -lnw "$1" < /dev/null > messages 2>&1 || { cat messages; failed=1; }
}
run() {
    "$TALVEN/bin/zorspl" -b 0 "$1" < /dev/null 2>&1
}
start() { # NAME: in the background, until it has said "on"
    "$TALVEN/bin/zorspl" -b 0 "$1" < /dev/null > "$1.out" 2>&1 &
    until grep -qs '^on' "$1.out" || ! kill -0 $! 2> /dev/null; do sleep 0.01; done
}

program fill 'OPEN acc CREATE  OPEN wide CREATE
  FOR nr = 1 TO 200 SET rank1 = nr * 7 % 200 INSERT acc END-FOR
  FOR side1 = 1 TO 200 INSERT wide END-FOR'
run fill

# Both begin when the file "go" is there.
for order in '' 'ORDER BY rank1'; do
    program "add${order:+_sorted}" 'LOCK-METHOD IS WAIT  MESSAGE "on"
  WHILE FILE-EXISTS("go", 0) = 0 SET i = 0 END-WHILE
  FOR i = 1 TO 5
    SELECT * FROM acc '"$order"' FOR UPDATE DETAIL SET amount = amount + 1 UPDATE acc END-SELECT
  END-FOR'
done
program right 'SELECT tally = COUNT(*) FROM acc WHERE amount = 10 DETAIL MESSAGE STR(tally) END-SELECT'
start add
start add_sorted
touch go
wait
check 'two programs add to the same records' "$(run right)" 200

program hold 'GET acc KEY IS 100 LOCK  MESSAGE "on"  WHILE i = 0 SET i = 0 END-WHILE'
start hold
holder=$!
for order in 'nr' 'rank1'; do
    program impatient 'LOCK-METHOD IS NO-WAIT
  SELECT * FROM acc ORDER BY '$order' FOR UPDATE
    DETAIL SET i = i + 1
    AFTER amount MESSAGE "total " STR(SUM(amount))
  END-SELECT
  MESSAGE "total"'
    output=$(run impatient)
    check "a locked record ends the run, by $order" \
        "$? $(grep -c 'GET NEXT (SELECT)' <<< "$output") $(grep -c '^total' <<< "$output")" '255 1 0'
done
program refused 'LOCK-METHOD IS NO-WAIT  GET acc KEY IS 102
  WHILE nr > 98 AND i < 9
    CALL "nobody" ON ERROR END-ON
    GET acc NO-WARNINGS PREVIOUS LOCK ON ERROR END-ON
    SET i = i + 1
  END-WHILE
  MESSAGE STR(nr) "after" STR(i)'
check 'reading back passes a locked record, also behind a CALL' "$(run refused | tail -n 1)" '98after4'
kill $holder
wait $holder

program walk 'LOCK-METHOD IS WAIT
  SELECT * FROM acc FOR UPDATE DETAIL SET i = i + 1 IF nr = 99 MESSAGE "at 99" END-IF END-SELECT
  MESSAGE STR(i)'
program move 'GET acc KEY IS 100 LOCK  MESSAGE "on"
  COMMAND "sh" PARAMETERS "-c" "until grep -q 99 walk.out; do sleep 0.01; done; sleep 0.2"
  SET nr = 300 UPDATE acc'
touch walk.out
start move
run walk > walk.out
wait
check 'a record that moves while the loop waits for it comes once' "$(tail -n 1 walk.out)" 200

program moved 'SELECT nr FROM acc DETAIL GET acc LAST END-SELECT'
output=$(run moved)
check 'another statement moves the object' "$? $(grep -c 10002 <<< "$output")" '255 1'

program partly 'SELECT nr FROM acc WHERE nr = 1 FOR UPDATE DETAIL UPDATE acc END-SELECT'
output=$(run partly)
check 'fields that were not selected are not written' "$? $(grep -c 10007 <<< "$output")" '255 1'

# 80 MB of rows, and no temporary file may take a megabyte.
program large 'SELECT nr, side1, note FROM acc, wide ORDER BY rank1 DETAIL SET i = i + 1 END-SELECT MESSAGE STR(i)'
check 'a sort larger than memory' "$(run large)" 40000
output=$(trap '' XFSZ; ulimit -f 512; run large)
check 'a sort without room' "$? $(grep -c "Error 27 updating sort file '" <<< "$output") $(ls -A tmp)" '255 1 '

if unshare -rm true 2> /dev/null; then
    export -f run
    output=$(unshare -rm bash -c 'mount -t tmpfs -o size=3m none tmp || exit; run large; echo "$? left:$(ls -A tmp)"')
    check 'a sort on a full disk' "$(grep -c "Error 28 updating sort file '" <<< "$output") $(tail -1 <<< "$output")" \
        '1 255 left:'
fi

# A hundred million combinations, of which none qualifies.
for order in '' 'ORDER BY rank1'; do
    program endless 'OPEN acc TRUNCATE PERMANENT  OPEN wide TRUNCATE PERMANENT
  FOR nr = 1 TO 20000 INSERT acc END-FOR  FOR side1 = 1 TO 5000 INSERT wide END-FOR  MESSAGE "on"
  SELECT nr FROM acc, wide WHERE nr + side1 = 0 '"$order"' DETAIL SET i = 1 END-SELECT MESSAGE "off"'
    rm -f endless.out
    start endless
    sleep 0.2
    kill $!
    wait $!
    check "SIGTERM ends a join that finds nothing $order" "$? $(cat endless.out)" '15 on'
done
exit $failed
