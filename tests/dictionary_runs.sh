#!/usr/bin/env bash
# A data dictionary from its creation to the programs that use it. TALVEN names the installation.
set -u
. "$(dirname "$0")/support/script_checks.sh"

compile() { "$TALVEN/bin/zorcmp" "$@" < /dev/null > messages 2>&1 || { cat messages; failed=1; }; }
zordict() { # ARGUMENTS...: fills status and output
    output=$("$TALVEN/bin/zordict" "$@" 2>&1)
    status=$?
}

cat > orders.spl << 'END'
FIELD ord-no PIC 9999  FIELD ord-name PIC X(20)  FIELD qty PIC 99 OCCURS 3  FIELD old PIC X
OBJECT orders TYPE ISAM FILE "orders" RECORD ord-no ord-name qty old END-RECORD
  KEY IS ord-no UNIQUE  KEY IS ord-name DESC
PROCEDURE main
  OPEN orders CREATE
  SET ord-no = 1  SET ord-name = "First"  SET qty[2] = 7  INSERT orders
  SET ord-no = 2  SET ord-name = "Second"  SET qty[2] = 8  INSERT orders
END-PROCEDURE
END
cat > list.spl << 'END'
PROCEDURE main
  GET orders KEY IS 2
  MESSAGE ord-name
  IF qty[2] = 8 MESSAGE "8 pieces" END-IF
END-PROCEDURE
END
show_list() { "$TALVEN/bin/zorspl" -b list < /dev/null 2>&1 | sed 's/ *$//' | tr '\n' ','; }

compile -ln orders
"$TALVEN/bin/zorspl" -b orders < /dev/null
zordict create demo
check 'a new dictionary' "$status$output" 0
zordict load demo orders.op6
check 'loading' "$status $output" "0 1 objects entered into 'demo'"
compile -l -g demo list
check 'another program reads the file' "$(show_list)" 'Second,8 pieces,'
mkdir trial
sed 's/orders/trials/' orders.spl > trial/trials.spl
(cd trial && export ZORPATH="$work" && "$TALVEN/bin/zordict" create demo && compile -ln trials &&
    "$TALVEN/bin/zordict" load demo trials.op6 > messages)
check 'the one just made here is filled, not that of the search path' \
    "$(grep -la trials demoO4.dat trial/demoO4.dat)" trial/demoO4.dat
zordict create demo
check 'a dictionary that exists' "$status" 1

# Programs that are loaded at the same time take turns.
"$TALVEN/bin/zordict" create busy
for number in 1 2 3 4 5 6; do
    echo "FIELD own-$number PIC 99  FIELD shared PIC X(20)
OBJECT file-$number TYPE ISAM FILE \"f$number\" RECORD own-$number shared END-RECORD  KEY IS own-$number
PROCEDURE main  OPEN file-$number  END-PROCEDURE" > "busy$number.spl"
    compile -ln "busy$number"
done
for number in 1 2 3 4 5 6; do "$TALVEN/bin/zordict" load busy "busy$number.op6" >> busy.log 2>&1 & done
wait
check 'loading at the same time' "$(sort -u busy.log)" "1 objects entered into 'busy'"

# Where no log is kept, nothing undoes what a killed load has begun. The next one completes it.
mkdir cut && cd cut || exit 1
cut_version() { # LETTER FIELDS OBJECT
    echo "FIELD cut-no PIC 99 FIELD cut-fee PIC 9(5) $3
        OBJECT cut-one TYPE SEQUENTIAL FILE \"one\" VERSION \"$1\" RECORD cut-no $2 END-RECORD
        OBJECT cut-two TYPE SEQUENTIAL FILE \"two\" VERSION \"$1\" RECORD cut-no $2 END-RECORD
        PROCEDURE main OPEN cut-one CREATE OPEN cut-two CREATE END-PROCEDURE" > "$1.spl"
    compile -ln "$1"
}
cut_version a '' ''
cut_version b cut-fee 'OBJECT cut-index TYPE INDEXED FILE "index" RECORD cut-no END-RECORD KEY IS cut-no'
load_after_kill() { # VERSION OBJECTS FILE: the kill comes when that one is no longer empty
    "$TALVEN/bin/zordict" load firm "$1.op6" > messages &
    until [ -s "$3" ] || ! kill -0 $! 2> /dev/null; do :; done
    kill -9 $!
    wait $! 2> /dev/null
    zordict load firm "$1.op6"
    check "version $1 behind a killed load" "$status $output" "0 $2 objects entered into 'firm'"
}
for turn in 1 2 3; do # a kill can come too late
    rm -f one* two* firm*
    "$TALVEN/bin/zorspl" -b a < /dev/null
    "$TALVEN/bin/zordict" create firm & # the next run completes this, too
    until [ -e firmR4.idx ]; do :; done
    kill -9 $!
    wait $! 2> /dev/null
    [ -e firmD4.idx ] || zordict create firm
    zordict create firm
    check 'a dictionary that is there' "$status $output" "1 zordict: 'firmD4': System error 17 - File exists"
    load_after_kill a 2 firmR4.dat
    load_after_kill b 3 firmK4.dat
    ZORDICT=firm "$TALVEN/bin/zorcopy" -bY > messages
    check 'the old versions are known' "$? $(grep -c 'Old version of data removed' messages)" '0 2'
done
cd ..

# An object of another program may have the field, but not in another form.
echo 'FIELD ord-name PIC X(9)
OBJECT other TYPE ISAM FILE "other" RECORD ord-name END-RECORD KEY IS ord-name
PROCEDURE main  OPEN other  END-PROCEDURE' > other.spl
compile -ln other
zordict load demo other.op6
check 'another form of a field' "$status $output" \
    "1 zordict: object 'other', field 'ord-name': object 'orders' has another field of that name"
echo 'PROCEDURE main  OPEN other  END-PROCEDURE' > user.spl
"$TALVEN/bin/zorcmp" -l -g demo user < /dev/null > messages
check 'nothing of it was entered' "$(grep -c 'Object not defined in dictionary' messages)" 1

# Two programs have each an object of its own on a record that gets a new version, and one that shares a field.
mkdir apart && cd apart || exit 1
apart() { # LETTER PICTURE
    for program in one two; do
        echo "FIELD ap-no PIC 99 FIELD ap-sum PIC $2
            OBJECT buyers TYPE INDEXED FILE \"buyers\" VERSION \"$1\" RECORD ap-no ap-sum END-RECORD KEY IS ap-no
            OBJECT $program-buyers LIKE buyers NO-JOINS
            OBJECT $program-year LIKE buyers FILE \"$program\" VERSION \"$1\"
            PROCEDURE main
              IF \"$1\" = \"a\"
                OPEN buyers CREATE OPEN $program-year CREATE SET ap-no = 1 SET ap-sum = 7 INSERT buyers INSERT $program-year
              END-IF
              GET $program-buyers FIRST MESSAGE str($program-buyers.ap-sum) GET $program-year FIRST MESSAGE str(ap-sum)
            END-PROCEDURE" > $program.spl
        compile -ln $program
    done
}
show() { for program in one two; do "$TALVEN/bin/zorspl" -b $program < /dev/null 2>&1; done | tr -d ' ' | tr '\n' ','; }
apart a 99
"$TALVEN/bin/zordict" create firm
for program in one two; do "$TALVEN/bin/zordict" load firm $program.op6 > messages; done
show > messages
apart b 'S9(6).99'
waits() { echo "zordict: object '$1' shares a field that has changed: load the new version of its program, too"; }
zordict load firm one.op6
check 'the first of two programs' "$status $output" \
    "0 $(waits two-buyers)$(printf '\n%s' "$(waits two-year)" "3 objects entered into 'firm'")"
zordict load firm two.op6
check 'the second' "$status $output" "0 3 objects entered into 'firm'"
ZORDICT=firm "$TALVEN/bin/zorcopy" -bY > messages
check 'the new version for both' "$? $(echo [!f]*.dat) $(show)" '0 buyersb.dat oneb.dat twob.dat 7,7,7,7,'
ZORDICT=firm "$TALVEN/bin/zorcopy" -bY > messages
check 'nothing is left to copy' "$? $(grep -c "Nothing to copy. Where programs need a new version" messages)" '0 1'
cd ..

# Its own program may change it, and leave fields out.
sed -i 's/X(20)/X(9)/; s/ FIELD old PIC X$//; s/ qty old / qty /' orders.spl
compile -ln orders
rm orders.dat orders.idx
"$TALVEN/bin/zorspl" -b orders < /dev/null
zordict load demo orders.op6
check 'loading again' "$status" 1 # with a warning
compile -l -g demo list
check 'the new layout' "$(show_list)" 'Second,8 pieces,'
echo 'PROCEDURE main  SET old = "x"  END-PROCEDURE' > user.spl
"$TALVEN/bin/zorcmp" -l -g demo user < /dev/null > messages
check 'a field that is gone' "$(grep -c "not defined - 'old'" messages)" 1

# A field that objects share changes the records of all, also where only one got a new version.
echo 'FIELD sh-no PIC 99  FIELD sh-town PIC X(9)  FIELD sh-fee PIC S9(6).99
OBJECT shops TYPE ISAM FILE "shops" VERSION "a" RECORD sh-no sh-town END-RECORD KEY IS sh-no
OBJECT firms TYPE ISAM FILE "firms" RECORD sh-town sh-no END-RECORD KEY IS sh-no
OBJECT codes TYPE ISAM FILE "codes" RECORD sh-no sh-fee END-RECORD KEY IS sh-no
PROCEDURE main  OPEN shops  END-PROCEDURE' > shops.spl
entered="3 objects entered into 'demo'"
changed() { echo "zordict: WARNING: the record or a key of object '$1' has changed: it needs a new VERSION, or its file can't be read"; }
while IFS='|' read -r edit warning; do
    sed -i "$edit" shops.spl
    compile -ln shops
    zordict load demo shops.op6
    check "shared fields: $edit" "$status $output" "$((${#warning} > 0)) ${warning:+$(changed "$warning")$'\n'}$entered"
done << 'END'
|
s/X(9)/X(12)/; s/"a"/"b"/|firms
s/sh-no PIC 99/sh-no PIC 9/; s/"b"/"c"/|
s/S9(6).99/S9(6).9/|codes
s/^OBJECT codes/FIELD sh-net PIC S9(6).9 &/; s/"codes"/"codes2"/; s/sh-fee END/sh-fee sh-net END/|
s/sh-fee sh-net END/sh-net sh-fee END/|codes
s/sh-net/sh-sum/g|
/^OBJECT firms/s/$/ KEY IS sh-town/|firms
/^OBJECT firms/s/ KEY IS sh-town$//|
/^OBJECT firms/s/$/ UNIQUE/|firms
/^OBJECT firms/s/UNIQUE$/DESC UNIQUE/|firms
END
echo 'PROCEDURE main  SELECT sh-town, sh-fee FROM shops, codes DETAIL END-SELECT  END-PROCEDURE' > user.spl
"$TALVEN/bin/zorcmp" -l -g demo user < /dev/null > messages
check 'objects that share a field which is not named' "$(grep -c "Not joined by 'sh-no'" messages)" 1
zordict load demo orders.spl
check 'something else than a program' "$status $output" \
    "1 zordict: 'orders.spl' is not a compiled program of this version"
# As a power cut leaves it.
size=$(stat -c %s shops.op6)
for whole in 20 40 60 80; do
    truncate -s $((size * whole / 100)) shops.op6
    truncate -s "$size" shops.op6
    zordict load demo shops.op6
    check "a program of which $whole % are whole" "$status $output" "1 zordict: 'shops.op6' is damaged"
    compile -ln shops
done
exit $failed
