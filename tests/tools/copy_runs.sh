#!/usr/bin/env bash
# zorcopy in batch: new versions, unloading and loading, single copies, and what goes wrong on the way.
. "$(dirname "$0")/helpers.sh"
export ZORDICT="$work/firm" TZ=XYZ-5
zordict create firm
define() { # DEFINITIONS
    program defined "$1 PROCEDURE main MESSAGE \"x\" END-PROCEDURE"
    zordict load "$ZORDICT" defined.op6 > messages 2>&1 || { cat messages; failed=1; }
}
lines_of() { zorcopy -bpt "$1" - out.txt > messages && tr -d '\r' < out.txt; }
files() { echo "$@"; }

# --- versions: five objects with the same fields
version() { # LETTER FIELDS RECORD
    local objects= name
    for name in one two three four :five; do # a colon names a file on this machine
        objects+=" OBJECT ob-${name#:} TYPE ISAM FILE \"$name\" VERSION \"$1\" RECORD nr $3 END-RECORD KEY IS nr UNIQUE"
    done
    define "FIELD nr PIC 9(6) $2 $objects"
}
mkdir versions && cd versions || exit 1
version a 'FIELD who PIC X(4) FIELD qty PIC 999 FIELD gone PIC X' 'who qty gone'
seq 20000 | sed 's/.*/&,"Ann",7,"g"/' > many.txt
seq 20000 | sed 's/.*/&,0.00,"Ann",7.0/' > wanted.txt
head -3 many.txt > few.txt
zorcopy -bp - many.txt ob-one > messages
for name in two three four five; do zorcopy -bp - few.txt ob-$name > messages; done
version b 'FIELD who PIC X(6) FIELD qty PIC 999 FIELD gone PIC X' 'who qty gone'
version c 'FIELD who PIC X(9) FIELD qty PIC 9(7).9 FIELD fee PIC S9(6).99 TYPE PACKED' 'fee who qty'

if unshare -m true 2> /dev/null; then
    mkdir small
    run unshare -m sh -c 'mount -t tmpfs -o size=400k none small && zorcopy -bY -w small ob-one; echo "=$? [$(ls small)]"'
    says 'a full disk' 0 "Error encountered writing to file '$work/versions/small/onec'" 'error 131' '=2 []'
fi
copy_half_way() { # and stop there; again when it was too quick
    local turn
    for turn in {1..100}; do
        zorcopy -bY ob-one > messages &
        while kill -0 $! 2> /dev/null && [ ! -s 'onec.new~.dat' ]; do sleep 0.01; done
        kill -STOP $! 2> /dev/null && ! ls onec.[di]* &> /dev/null && return
        { kill -CONT $!; wait $!; rm onec.*; } 2> /dev/null
    done
}
program clerk 'FIELD fee PIC S9(6).99 TYPE PACKED FIELD who PIC X(9) FIELD qty PIC 9(7).9 FIELD nr PIC 9(6)
    OBJECT ob-one TYPE ISAM FILE "one" VERSION "c" RECORD nr fee who qty END-RECORD KEY IS nr UNIQUE
    PROCEDURE main OPEN ob-one CREATE SET nr = 88 INSERT ob-one END-PROCEDURE'
copy_half_way
run zorspl -b clerk
kill -CONT $!
wait $!
check 'a file that a clerk has made meanwhile stays' "$? $status $(files one*.dat)" '2 0 onea.dat onec.dat'
run zorcopy -bY ob-one
says 'records that were left behind are named' 1 \
    "onec' is there already, with 1 record(s), but its old version '$work/versions/onea' still has 20000"
rm onec.*
copy_half_way
{ kill -KILL $! && wait $!; } 2> /dev/null
run zorcopy -bY 4
says 'four children' 0 "'gone' is not present in destination object" "/twoa' not removed!" "/fivec' = 3"
check 'from the first version' "$(lines_of ob-one | cmp - wanted.txt)" ''
check 'what is left' "$(files one* *.tmp)" 'onea.dat onea.idx onea.lok onec.dat onec.idx onec.lok *.tmp'
check 'the log has the lines of the children' "$(grep -c '^Object : ob-f' zorcopy.log)" 2
cp fivec.dat before.dat
run zorcopy -bx ob-five
rm fivec.dat fivec.idx
run zorcopy -bl ob-five
check 'one on this machine is unloaded and loaded' "$status$(cmp fivec.dat before.dat)" 0
run zorcopy -bY ob-two nothing
says 'a second run' 1 'Nothing to copy for object: ob-two' 'Object not in dictionary: nothing'
check 'it converts nothing' "$(grep -c '^Object :' zorcopy.log zorcopy.log1 | head -1)" zorcopy.log:0
touch onea.dat
run zorcopy -bY ob-one
says 'an old version that was used again' 1 "'$work/versions/onea' has been changed later"
touch onec.dat

# What takes a file's place is as open as that was; a new file follows the umask.
modes() { stat -c %a "$@" | tr '\n' ' '; }
chmod 600 twoc.dat; chmod 640 threec.dat
(umask 077; zorcopy -bpt ob-two - made.txt; chmod 606 made.txt; zorcopy -bpt ob-two - made.txt; zorcopy -bpt ob-two - new.txt) > messages
check 'a text file' "$(modes made.txt new.txt)" '606 600 '

# Without a loss the old file goes; duplicates under a new key are one.
version d 'FIELD who PIC X(9) FIELD qty PIC X(5) FIELD fee PIC S9(6).99 TYPE PACKED' 'qty fee who'
run zorcopy -bY ob-two
says 'nothing is lost' 0 'Old version of data removed'
check 'the new version' "$(modes twod.*)" '600 600 600 '
check 'a number becomes a text' "$(lines_of ob-two | head -1) $(files twoc*)" '1,"7.0",0.00,"Ann" twoc*'
define 'FIELD who PIC X(9) FIELD nr PIC 9(6) FIELD qty PIC X(5) FIELD fee PIC S9(6).99 TYPE PACKED
    OBJECT ob-two TYPE ISAM FILE "second" RECORD nr qty fee who END-RECORD KEY IS who UNIQUE'
run zorcopy -bY ob-two
says 'duplicates' 1 'DUPLICATE:' ' who = Ann' '2 duplicate record(s) not copied' "/twod' not removed!"

# What doesn't fit into its new field is a loss as well; a number of another form isn't.
stock() { # LETTER FIELDS
    define "FIELD s-id PIC 9 $2 OBJECT stock TYPE ISAM FILE \"stock\" VERSION \"$1\"
        RECORD s-id s-qty s-fee s-who s-code s-net END-RECORD KEY IS s-id UNIQUE"
}
stock a 'FIELD s-qty PIC S9(7) FIELD s-fee PIC S9(6).99 FIELD s-who PIC X(9) FIELD s-code PIC X(5) FIELD s-net PIC S9(6).99'
printf '%s\n' '1,4000,12.00,"Ann","12",-1.23' '2,40000,12.34,"Annabel","12b",99.99' '3,-7,0,"","",0' > 'a\..\b$HOME'
zorcopy -bp - 'a\..\b$HOME' stock > messages  # whose name somebody else has chosen
stock b 'FIELD s-qty PIC S9(4) FIELD s-fee PIC S9(6) FIELD s-who PIC X(3) FIELD s-code PIC 9(4) FIELD s-net PIC X(6)'
run zorcopy -bY stock
says 'values that do not fit' 1 "'s-qty' can't hold '40000'" "'s-fee' can't hold '12.34'" "'s-who' can't hold 'Annabel'" \
    "'s-code' can't hold '12b'" ' s-id = 2' "/stocka' not removed!"
check 'the others fit' "$(grep -c "can't hold" <<< "$output") $(lines_of stock | sed 2d | tr '\n' ' ')" \
    '4 1,4000,12,"Ann",12,"-1.23" 3,-7,0,"",0,"0.00" '

# Moments and texts become what they say, whoever copies; what their new field can't say is a loss.
visits() { # LETTER TYPE...
    define "FIELD v-id PIC 9 FIELD v-day $2 FIELD v-made $3 FIELD v-left $4 FIELD v-born $5 FIELD v-due $6 FIELD v-fee $7
        FIELD v-sum $8 OBJECT visits TYPE ISAM FILE \"visits\" VERSION \"$1\"
        RECORD v-id v-day v-made v-left v-born v-due v-fee v-sum END-RECORD KEY IS v-id UNIQUE"
}
here=$TZ TZ=GMT0BST,M3.5.0/1,M10.5.0
visits a 'TYPE DATE' 'TYPE DATE-TIME' 'TYPE DATE-TIME' 'PIC X(11)' 'TYPE DATE' 'PIC X(8)' 'PIC 9(5).99'
cat > visits.txt << 'END'
1,"14-JUN-2026","25-JUL-2025 01:54:31","01-JUL-2024 00:00:00","08-DEC-1995","17-AUG-1949","1,250.5",58.54
2,"","","","","","",0
END
zorcopy -bp - visits.txt visits > messages
visits b 'TYPE DATE-TIME' 'TYPE LOCAL-DATE-TIME' 'TYPE DATE' 'TYPE DATE' 'PIC X(11)' 'PIC 9(5).99' 'PIC X(8)'
ZORDECPT=, ZORMONTHS=janvier,fevrier,mars,avril,mai,juin,juillet,aout,septembre,octobre,novembre,decembre \
    run zorcopy -bY visits
says 'moments of another type' 0 'Old version of data removed'
check 'they are the same' "$(lines_of visits)" '1,"14-JUN-2026 00:00:00","25-JUL-2025 01:54:31","01-JUL-2024","08-DEC-1995","17-AUG-1949",1250.50,"58.54"
2,"","","","","",0.00,"0.00"'
cat > visits.txt << 'END'
3,"14-JUN-2026 08:00:59","25-JUL-2025 01:54:31","01-JUL-2024","08-DEC-1995","soon",1,"12,50"
4,"","","","","","","10 12"
END
zorcopy -bpm - visits.txt visits > messages
visits c 'TYPE DATE' 'TYPE TIME' 'TYPE TIME' 'TYPE DATE-TIME' 'TYPE DATE' 'PIC 9(5).99' 'PIC 9(5).99'
run zorcopy -bY visits
says 'moments that lose something' 1 "'v-day' can't hold '14-JUN-2026 08:00:59'" "'v-made' can't hold '25-JUL-2025 01:54:31'" \
    "'v-left' can't hold '01-JUL-2024'" "'v-due' can't hold 'soon'" "'v-sum' can't hold '12,50'" "'v-sum' can't hold '10 12'" \
    "/visitsb' not removed!"
check 'what is left of them' "$(lines_of visits | sed -n 3,4p)" \
    '3,"14-JUN-2026","01:54:31","00:00:00","08-DEC-1995 00:00:00","",1.00,0.00
4,"","00:00:00","00:00:00","","",0.00,0.00'

dues() { # LETTER TYPE...
    define "FIELD d-id PIC 9 FIELD d-paid $2 FIELD d-at $3 FIELD d-on $4 OBJECT dues TYPE ISAM FILE \"dues\" VERSION \"$1\"
        RECORD d-id d-paid d-at d-on END-RECORD KEY IS d-id UNIQUE"
}
dues a 'PIC X' 'TYPE DATE-TIME' 'PIC 9(6)'
cat > dues.txt << 'END'
1,"Y","26-OCT-2025 00:30:00",45000
2,"n","26-OCT-2025 01:30:00",0
3,"x","",10626
END
TZ=UTC zorcopy -bp - dues.txt dues > messages
dues b 'TYPE BOOLEAN' 'PIC X(20)' 'TYPE DATE'
run zorcopy -bY dues
says 'values of two meanings' 1 "'d-on' takes numbers for days since 1900, or for seconds" "/duesa' not removed!" \
    "'d-at' can't hold '26-OCT-2025 01:30:00'" "'d-paid' can't hold 'x'"
check 'one of them is taken' "$(grep -c "can't hold" <<< "$output") $(lines_of dues)" '2 1,1,"26-OCT-2025 01:30:00","17-MAR-2023"
2,0,"26-OCT-2025 01:30:00",""
3,0,"","04-FEB-1929"'
TZ=$here

# Packed and floating numbers have more decimals than their pictures show, and hours can go beyond the day.
shifts() { # LETTER PICTURE
    definitions="FIELD h-id PIC 9 FIELD h-time TYPE TIME FIELD h-rate TYPE FLOAT FIELD h-sum PIC 9(5) $2
        OBJECT shifts TYPE ISAM FILE \"shifts\" VERSION \"$1\" RECORD h-id h-time h-rate h-sum END-RECORD KEY IS h-id UNIQUE"
    define "$definitions"
}
shifts a 'TYPE PACKED'
program worked "$definitions PROCEDURE main OPEN shifts CREATE SET h-id = 1 SET h-time = 8:30 SET h-sum = 8 INSERT shifts
    SET h-id = 2 SET h-time += 72000 SET h-rate = 0.0000625 SET h-sum = 7.6 INSERT shifts END-PROCEDURE"
zorspl -b worked
run zorcopy -bx shifts
says 'hours beyond the day' 1 "'h-time' has a value that a line can't carry" ' h-id = 2'
check 'all decimals' "$(tr -d '\r' < shiftsa.dif | tr '\n' ' ')" '1,"08:30:00",0.0000,8 2,"????????",0.0000625,7.6 '
shifts b ''
run zorcopy -bx
says 'a file that is not converted yet' 1 "/shiftsa' is older than the dictionary's description"
run zorcopy -bY shifts
says 'decimals that were hidden' 1 "'h-sum' can't hold '7.6'" "/shiftsa' not removed!"

# --- unloading and loading
mkdir ../books && cd ../books || exit 1
define 'FIELD id PIC 999 FIELD remark PIC X(600) FIELD owed PIC S9(6).99 TYPE PACKED OCCURS 2 FIELD due TYPE DATE
    FIELD stamp TYPE DATE-TIME
    OBJECT bills TYPE ISAM FILE "bills" RECORD id remark owed due stamp END-RECORD KEY IS id UNIQUE
    OBJECT journal TYPE SEQUENTIAL FILE "journal" RECORD id due END-RECORD'
cat > bills.txt << END
1,"say ""a"",b and 'c'",-12.50,0.05,"29-FEB-2000","01-MAR-2024 23:30:00"
2,"$(printf '%0600d' 1)",999999.99,-0.01,"",""
3,"a|b""",0.00,0.00,"31-DEC-1949",""
END
printf %s "$(cat bills.txt)" > open.txt
run zorcopy -bp - open.txt bills
says 'a last line without its end' 0 "/bills' = 3"
check 'the data file has no more than the records' "$(wc -c < bills.dat)" $((3 * 619))
cp bills.dat before.dat
run zorcopy -bx
says unloading 0 'Unloading Data'
check 'the lines' "$(tr -d '\r' < bills.dif | cmp - bills.txt)" ''
rm bills.*[dt][xa]* bills.lok
for part in dat idx; do echo > "bills.new~.$part"; done # as a colleague could put there, to read what is written
chmod 666 bills.new~.*
run zorcopy -bl
check 'loading gives the same records' "$status$(cmp bills.dat before.dat)" 0
check 'a new file follows the umask' "$(modes bills.dat bills.idx)" '664 664 '
rm -f bills.lok
run bcheck bills
says 'the loaded file' 0 good
check 'a check writes nothing' "$(files bills.*)" 'bills.dat bills.dif bills.idx'
rm bills.idx
run zorcopy -bl
says 'records without an index' 2 'has records but no index'
check 'they stay' "$(files bills.[di][ad]*)" bills.dat
if command -v flock > /dev/null; then
    for moment in 0.1 0.14 0.18 0.2 0.22 0.24 0.28 0.4; do # a signal that comes just before the wait ends it, too
        run flock 'bills.new~' timeout -k 9 $moment zorcopy -blt
        [ "$status" = 124 ] || break
    done
    check 'a copy waits while another puts its file in place' "$status $(files bills.[di][ad]*)" '124 bills.dat'
fi
run zorcopy -blt
check 'replaced when asked' "$status $(files bills.[din][ade]*)" '0 bills.dat bills.idx'
mkdir other
program mover 'FIELD nr PIC 9(6) FIELD filling PIC X(99)
    OBJECT clients TYPE ISAM FILE "clients" RECORD nr filling END-RECORD KEY IS nr UNIQUE
    PROCEDURE main PARAMETERS old PIC 9(6) later PIC 9(6)
        IF old = 0 OPEN clients CREATE SET filling = 99"x" FOR nr = 1 TO 30000 INSERT clients END-FOR EXIT END-IF
        GET clients KEY IS old LOCK SET nr = later UPDATE clients END-PROCEDURE'
zordict load "$ZORDICT" mover.op6 > messages
zorspl -b mover 0 0
caught=
for turn in {1..100}; do # until it is caught in the middle, which takes a release a hundredth of a second
    zorcopy -bx -w other clients > messages &
    until [ -s 'other/clients.dif.new~' ] || ! kill -0 $! 2> /dev/null; do :; done
    kill -STOP $! 2> /dev/null && [ -s 'other/clients.dif.new~' ] && caught=yes && break
    { kill -CONT $!; wait $!; rm other/*; } 2> /dev/null
done
zorspl -b mover 1 90000
zorspl -b mover 30000 0
kill -CONT $!
wait $!
status=$?
[ -z "$caught" ] || check 'each record comes once, though somebody moves it' \
    "$status $(cut -d, -f1 other/clients.dif | sort -n | sed -n '1p;$p;$=' | xargs)" '0 0 29999 30000'
rm other/* clients.*
run zorcopy -bx -w other bills
check 'another directory' "$status $(files other/*)" '0 other/bills.dif'
run env -C other zorcopy -bx bills
says 'from where the file is not' 1 'Nothing to copy for object: bills'

# --- lines that don't fit
define 'FIELD pr-id PIC 99 FIELD pr-name PIC X(5) FIELD pr-fee PIC S9(4).99 FIELD pr-due TYPE DATE
    OBJECT prices TYPE ISAM FILE "prices" RECORD pr-id pr-name pr-fee pr-due END-RECORD KEY IS pr-id UNIQUE'
cat > prices.txt << 'END'
1,"Ann  ","1,234.50","01-MAR-2024",,""
2,"Bob",abc,""

4,"Dora",1,234.50,"01-MAR-2024"
5,"Emilia",0.990,""
6,"Fay",1.00,"31-FEB-2024"
7,"Gus",99999999999,""
8,"Hal",9.00,
9,"Ida
10,"Jo","12,50"
11,"Kim","1.234,50"
12,"Lea",1,1/1/1900
,,,
13,"Max","-1,234.50",
14,"Nell",17.605,
15,"Oz",
16,"Pam",10 12,
17,"Quin", 1 234.50 ,
END
sed -i $'1s/^/\xEF\xBB\xBF/' prices.txt
wrong="2: 'pr-fee' can't hold 'abc'|3 is empty|4: 'pr-due' can't hold '234.50'|5: 'pr-name' can't hold 'Emilia'"
wrong+="|6: 'pr-due' can't hold '31-FEB-2024'|7: 'pr-fee' can't hold '99999999999'|9: 'pr-name' can't hold '\"Ida'|"
wrong+="10: 'pr-fee' can't hold '12,50'|11: 'pr-fee' can't hold '1.234,50'|12: 'pr-due' can't hold '1/1/1900'|13 is empty|"
wrong+="15: 'pr-fee' can't hold '17.605'|16: no value for 'pr-due'|17: 'pr-fee' can't hold '10 12'|"
said() { sed -n 's/^ *Line //p' <<< "$output" | "${@:-cat}" | tr '\n' '|'; }
run zorcopy -bp - prices.txt prices
says 'lines that do not fit' 1 '13 line(s) not copied' "/prices' = 5"
check 'each is named' "$(said)" "$wrong"
check 'the others are stored' "$(lines_of prices | tr '\n' ' ')" '1,"Ann",1234.50,"01-MAR-2024" 5,"Emili",0.99,"" 8,"Hal",9.00,"" 13,"Max",-1234.50,"" 17,"Quin",1234.50,"" '
run zorcopy -bptr - prices.txt prices
check 'backwards' "$status $(said tac)" "1 $wrong"
printf '%s\n' '1|Ann|1.00|' '2|Bob|1.00||x' '' '4||||' '5|Eve' > prices.txt
run zorcopy -bt - prices.txt prices
check 'lines without quotes' "$status $(said)" "1 2: no field for 'x'|3 is empty|5: no value for 'pr-fee'|"

# --- single copies
run zorcopy -b bills - piped.txt
says 'the separator in a text' 1 'WARNING: Data could be lost' "'remark'" ' id = 3'
check 'its record stays' "$(tail -1 piped.txt)" $'3|a b"|0.00|0.00|31-DEC-1949|\r'
printf last > unended.txt
run zorcopy -bm bills - unended.txt
check 'a last line without its end gets one first' "$(head -1 unended.txt)" $'last\r'
run zorcopy -br bills journal
run zorcopy -b bills journal
says 'a file that is there' 2 'remains unchanged.'
run zorcopy -bm bills journal
check 'backwards, then merged' "$(lines_of journal | cut -c1 | tr -d '\n')" 321123
printf '%s\n' '1,"29-FEB-2000"' 2, 3, > short.txt
run zorcopy -bptr - short.txt journal
check 'lines backwards, over the old records' "$(lines_of journal | cut -c1 | tr -d '\n')" 321
run sh -c 'ulimit -f 1; zorcopy -bpt bills - piped.txt'
says 'a write error' 2 'File too large' 'remains unchanged.'
check 'leaves the old file' "$(wc -l < piped.txt) $(files piped*)" '3 piped.txt'

while IFS='|' read -r arguments text; do
    run zorcopy -b $arguments < /dev/null
    says "zorcopy $arguments" 2 "$text"
done << 'END'
-T bills journal|Usage:
-c 1x bills journal|Usage:
-xu|Usage:
bills journal more|Usage:
-i|-i option only valid
-z bills journal|-z option only valid
- a - b|must be different
bills nothing|Object 'nothing' not defined in dictionary
bills ob-one|No fields are joined
- missing bills|Error 2 - Can't open source file
-w missing bills journal|Can't open/create destination file
END

# --- texts that an older version has cut inside a letter, as single bytes still are
define 'FIELD town PIC X(6) FIELD heads PIC 9
    OBJECT towns TYPE ISAM FILE "towns" RECORD town heads END-RECORD KEY IS town UNIQUE
    OBJECT cities TYPE ISAM FILE "cities" RECORD town heads END-RECORD KEY IS town UNIQUE'
printf '%s\n' '"Łódź",1' '"Łód",2' '"Żarów",3' > towns.txt
zorcopy -bp - towns.txt towns > messages
utf8_site
installed=$TALVEN TALVEN=$work/utf8_site
run zorcopy -b towns cities
says 'a text without its end, between objects' 1 "'town' can't hold 'Łód" 'DUPLICATE:' '1 duplicate record(s)'
zorcopy -bx towns > messages
run zorcopy -blt towns
says 'in a line' 1 "Line 2: 'town' can't hold 'Łód" 'DUPLICATE:' '1 duplicate record(s)'
for object in cities towns; do check "the $object" "$(lines_of $object | tr '\n' ' ')" '"Łód",2 "Żaró",3 '; done
TALVEN=$installed

# --- two objects on one file
shared() { # VERSION FIELDS OTHER-VERSION OTHER-FIELDS [OTHER-FILE]
    define "FIELD sh-nr PIC 9(6) FIELD sh-name PIC X(4) FIELD sh-new PIC X FIELD sh-rest PIC XXX
        OBJECT ob-mine TYPE ISAM FILE \"shared\" VERSION \"$1\" RECORD sh-nr $2 END-RECORD KEY IS sh-nr UNIQUE
        OBJECT ob-yours TYPE ISAM FILE \"${5:-shared}\" VERSION \"$3\" RECORD sh-nr $4 END-RECORD KEY IS sh-nr UNIQUE"
}
shared a sh-name a sh-name
echo '1,Ann' > short.txt
zorcopy -bp - short.txt ob-mine > messages
shared b 'sh-name sh-new' a sh-name
run zorcopy -bY ob-mine
says 'a file that another object still has' 1 "'ob-yours' has its records in the same file" "/shareda' not removed!"
rm sharedb.*
shared c 'sh-name sh-new' c 'sh-name sh-new'
mkdir disk2 && mv shareda.* disk2 && ln -s disk2/shareda.* .
run zorcopy -bY ob-mine
says 'one that both had, on another disk' 0 'Old version of data removed' "/disk2/shareda.dat' not removed!"
shared d sh-name d 'sh-new sh-rest'
zorcopy -bY ob-mine > messages
shared e 'sh-name sh-new' e 'sh-new sh-rest'
run zorcopy -bY ob-mine
says 'other records in it' 1 "-ob-yours' has its records in the same file" "/sharedd' not removed!"
shared f sh-name f sh-name
zorcopy -bY ob-mine > messages
for turn in 1 2 3; do
    run zorcopy -bx 2 ob-mine ob-yours
    rm sharedf.dat sharedf.idx
    run zorcopy -bl 2 ob-mine ob-yours
    [ $status = 0 ] || break
done
check 'two children wait for each other where both have one file' "$status$(files sharedf.dat)" 0sharedf.dat
shared g sh-name f sh-name moved
run zorcopy -bY ob-mine ob-yours
says 'two that part' 1 "-ob-yours' has its records in the same file" "/movedf' = 1"

mkdir logged && printf 'logging=on\nlogfile=log\n' | tee logged/.zor_db > kept
shared h sh-name h sh-name
for line in '-bY ob-mine' '-bt bills journal'; do
    run zorcopy -w logged $line
    says "into a folder with a log: $line" 2 "/logged/"
done
mv kept .zor_db
run zorcopy -bY
says 'with a log' 2 'You cannot reorganise'
run zorcopy -bt bills journal
says 'a copy with a log' 2 'transaction logging enabled'
echo 'readonly=backup' > .zor_db
run zorcopy -blt
says 'a read-only database' 2 'Error 113'
exit $failed
