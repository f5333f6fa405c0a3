#!/usr/bin/env bash
# zorsql over the sample's files: what the language has beyond SQL, its errors, and runs that go wrong.
# TALVEN names the installation.
set -u
examples=$(cd "$(dirname "$0")/../../examples" && pwd)
. "$(dirname "$0")/../support/script_checks.sh"
mkdir spool tmp
export PATH=$TALVEN/bin:$PATH REPORTDIR=$work/spool ZORDICT=firm
"$examples/run" . > messages 2>&1 < /dev/null || { cat messages; exit 1; }
export TMPDIR=$work/tmp
program more << 'END'
FIELD slot PIC 99  FIELD sales PIC 999 OCCURS 3  FIELD note PIC X(6)  FIELD nr PIC 9(5)  FIELD filling PIC X(60)
OBJECT plans TYPE SEQUENTIAL FILE "plans" RECORD slot sales note END-RECORD
OBJECT listed TYPE CSV FILE "listed.csv" RECORD slot END-RECORD
OBJECT many TYPE ISAM FILE "many" RECORD nr filling END-RECORD  KEY IS nr UNIQUE
FIELD stamp TYPE DATE-TIME  OBJECT moments TYPE SEQUENTIAL FILE "moments" RECORD slot stamp END-RECORD
FIELD fee PIC 99  OBJECT fees TYPE ISAM FILE "fees" RECORD stamp note fee END-RECORD  KEY IS stamp note UNIQUE
FIELD seat PIC X(9)  OBJECT seats TYPE SEQUENTIAL FILE "seats" RECORD slot seat END-RECORD
FIELD said PIC X(20) TYPE STRING  OBJECT sayings TYPE SEQUENTIAL FILE "sayings" RECORD nr said END-RECORD
PROCEDURE main  OPEN seats CREATE  OPEN sayings CREATE
  FOR slot = 1 TO 2  SET seat = "Leeds"  INSERT seats  END-FOR
  FOR nr = 1 TO 2  SET said = "Leeds"  IF nr = 2 SET said = concat(said, chr(10), "East") END-IF  INSERT sayings  END-FOR
  OPEN plans CREATE  OPEN many CREATE  OPEN moments CREATE  OPEN fees CREATE
  FOR slot = 1 TO 4  SET sales[1] = slot  SET sales[2] = 10 * slot  SET note = "n"  INSERT plans  END-FOR
  FOR nr = 1 TO 3000  INSERT many  END-FOR
END-PROCEDURE
END
zorspl -b more < /dev/null
zordict load firm more.op6 > /dev/null
printf '3\n1\n' > listed.csv

ask() { # TEXT [OPTION]: the lines that are shown, and the status
    local argument=
    [[ $1 != *'$1'* ]] || argument=7
    printf '%s\n' "$1" > q.enq
    ${heeding:-} zorsql "${2:--e}" q $argument 2>&1 < /dev/null | tr -d '\r' | tr -s '\n ' '/ '
    echo "${PIPESTATUS[0]}"
}
gives() { check "$1" "$(ask "$1")" "$2"; }
says() { # TEXT PATTERN [OPTION]
    local shown
    shown=$(ask "$1" "${3:--e}")
    [[ $shown == *$2 ]] || check "$1" "$shown" "*$2"
}

# --- rows
gives 'select cust-name orders.* from customers, orders where cust-no = 1002' \
    'Harbour Garage|1|02-NOV-2026|1002/Harbour Garage|4|23-NOV-2026|1002/0'
gives 'select c.town o.order-no from c = customers, o = orders where c.cust-no = o.cust-no order by o.order-no desc' \
    'Leeds|6/Hull|4/Leeds|2/Hull|1/0'
gives 'select cust-no order-no from customers outer orders where town <> "Hull"' '1001|2/1001|6/1003|0/0'
says 'select * from customers orders where order-no = 1' \
    "Not joined by 'cust-no', so all pairs come - 'customers, orders'/1001|*/1002|*/1003|*/0"
says 'select slot stamp fee from plans moments fees' "Not joined by 'note', so all pairs come - 'plans, fees'/0"
gives 'select slot stamp note fee from plans moments fees' 0
gives 'select order-no from customers, orders where customers.cust-no = 1001 and orders.cust-no = 1001' 2/6/0
gives 'select orders.order-no l.item-no from orders l = order-lines
       where orders.order-no between l.order-no and l.order-no and orders.order-no = 1' '1|B-100/1|N-100/0'
gives 'select cust-no note from customers outer plans where note = cust-name' '1001| /1002| /1003| /0'
gives 'select amount slot from order-lines outer plans where order-no = 4 and slot = amount' '59.40|0/0'
gives 'select p.slot q.slot r.slot from p = plans outer q = plans outer r = plans where q.slot = p.slot + 1 and r.slot = q.slot + 1' \
    '1|2|3/2|3|4/3|4|0/4|0|0/0'
gives 'select cust-no count from customers outer orders where town <> " " group by cust-no' '1001|2/1002|2/1003|1/0'
gives 'select cust-no n = count(*) sum(quantity) from orders order-lines where order-no > 0 group by cust-no having n > 2' \
    '1002|3|14.000000/0'
says 'select item-no order-no count from order-lines group by item-no order by order-no desc' \
    'lists are different/N-100|6|2/S-005|4|1/D-450|2|1/B-100|1|1/0'
gives 'select slot nr from seats, sayings where seat = said' '1|1/2|1/0'
says 'select p.slot from p = plans, q = plans where p.slot = q.slot' '4 records extracted (from 7 records tested)*/0' -b
says 'select p.slot from p = plans, q = plans where p.slot = q.slot + 1' '3 records extracted (from 7 records tested)*/0' -b
says 'select p.slot from p = plans, q = plans where q.slot * 2 = p.slot' '2 records extracted (from 6 records tested)*/0' -b
says 'select slot from moments where stamp between 1-jan-2025 and today' "A DATE counts days, a DATE-TIME seconds - 'stamp'/0"
says 'select slot from moments where year(stamp) = 2025' "A DATE counts days, a DATE-TIME seconds - 'stamp'/0"
says 'select slot from moments where stamp in (1-jan-2025)' "A DATE counts days, a DATE-TIME seconds - 'stamp'/0"
says 'select slot from moments where stamp in (select ordered-on from orders)' "a DATE-TIME seconds - 'stamp'/0"
says 'delete from moments where stamp > today' "A DATE counts days, a DATE-TIME seconds - 'stamp'/1"
says 'select slot from moments where stamp - system-time < 30' "differ by the time zone - 'stamp'/0"
says 'select slot from moments where today - stamp < 30' "A DATE counts days, a DATE-TIME seconds - 'stamp'/0"
gives 'select slot from moments where stamp > (today - 25567) * 86400' 0
gives 'select slot from moments where month(stamp / 86400 + 25567) = 13' 0
says 'select slot from moments where stamp > system-time - 7 * 86400' "differ by the time zone - 'stamp'/0"
says 'delete from moments where stamp > system-time' "differ by the time zone - 'stamp'/1"
says 'update moments set stamp = date-time(today, 8:00, false) + 60' "differ by the time zone - 'stamp'/1"
says 'insert into moments (stamp) select now = system-time from orders' "differ by the time zone - 'stamp'/1"
gives 'select slot from moments where stamp + system-time - gmt > system-time and system-time - gmt < 86400' 0
gives 'update moments set stamp = date-time(today, 8:00, true) where slot > 99' 0
heeding='env TZ=Asia/Tokyo' gives 'select order-no date-time(ordered-on, 8:00, false) date-time(ordered-on, 8:00, true)
       format-pic(date-time(ordered-on, 8:00, true) + 60, "hh:mm") from orders where order-no = 1' \
    '1|02-NOV-2026 08:00:00|02-NOV-2026 08:00:00|08:01/0'
says 'update moments set stamp = today' "A DATE counts days, a DATE-TIME seconds - 'stamp'/1"
says 'insert into moments (stamp) select ordered-on from orders' "A DATE counts days, a DATE-TIME seconds - 'stamp'/1"
says 'select slot from plans where slot = 9 and note like "n*" or 2' "*and ? - 'n*'*always true - '2'/1/2/3/4/0"
says 'select slot from plans where note = "number"  or note = "numbers"' "compared with - 'numbers'/0"
says 'select slot * 1/2 from plans where slot > 9' "reads as a date - '1/2'/0"
says 'update items set price = 10/2' "reads as a date - '10/2'/1"
says 'insert into plans (slot) select half = 10-2 from customers' "reads as a date - '10-2'/1"
says 'select order-no from orders where ordered-on > 2026' "A year is no date - '2026'/1/2/4/6/0"
says 'select slot from moments where stamp between 2025 and 2026' "no date - '2025'*no date - '2026'/0"
says 'delete from orders where ordered-on >= year(today) - 5' "A year is no date - 'year'/1"
says 'update orders set ordered-on = 2005' "A year is no date - '2005'/1"
says 'insert into plans (slot) select order-no from orders where ordered-on > 2005' "A year is no date - '2005'/1"
says 'insert into orders (order-no ordered-on) select order-no d = year(ordered-on) from orders' "no date - 'year'/1"
gives 'select order-no from orders where year(ordered-on) < 2026 or ordered-on > today + 2000 or ordered-on in (0, 7)' 0
gives "select slot from moments where stamp > {ts '2025-01-01 00:00'} or slot > 9 and today > 1-jan-2025" 0
gives 'select slot from plans where slot in (select slot from listed)' 1/3/0
gives 'select sum(quantity) from order-lines where order-no > 99' 0
gives 'select sum(nr * 1000 + 0.25) from many' 4501500750.000000/0
gives 'select * from customers order by town' '1002|Harbour Garage|Hull/1001|Baker & Sons|Leeds/1003|Mill Lane School|York/0'
gives 'select item-no from items where stock > 0 sort by stock desc' 'B-100/N-100/S-005/D-450/0'
gives 'select twice = stock * 2 from items where twice > 20 order on twice' 52/72/0
gives 'select cust-no from customers where not cust-no > all (select cust-no from orders)' 1001/1002/0
gives 'select town (select max(order-no) from orders where orders.cust-no = customers.cust-no) from customers
       where town < "Y"' 'Leeds|6/Hull|4/0'
gives "select order-no from orders where ordered-on > {d '20/11/2026'} and order-no < num(\$1) - 1" 4/0
says 'select sales sales[2] + 1 sum-array(sales, 1, 3) from plans where slot = 2' 'SUM-ARRAY not*/2|20|0|21|22.000000/0'
says 'select cust-no town order-no from orders customers where cust-no > 1001 order by cust-no' \
    '1: customers (index 1)/ cust-no range/2: orders (index 2)/ cust-no joined to customers.cust-no/*performs sort/*2 records extracted (from 2 records tested)*/0' -bd
says 'select cust-no from customers on index cust-name, orders' 'using FROM order)/1: customers (index 2)/*/0' -bd

says 'select slot from plans format is lst sort on desc slot unique record slot' \
    "behind FORMAT - 'sort'*behind FORMAT - 'record'/1/2/3/4/0"
says 'select slot from plans format is rpt sort on desc slot detail print slot "sort"' "behind FORMAT - 'sort'/1/2/3/4/0"
for format in csv external 'excel "towns"' lst; do
    echo "select town from customers format is $format" > q.enq
    zorsql -H page.html q > messages 2>&1 < /dev/null
    check "a web page of $format" "$? $(grep -c Leeds page.html) $(cat messages)" '0 1 '
    rm -f page.html
done

# --- errors of the text
while IFS='|' read -r text message; do says "$text" "ERROR $message*/1"; done << 'END'
drop orders|Statement not implemented
select town from customers union select town from customers|Statement is invalid or not known
select town town from customers|Field already selected
select town from items|Field not contained in any objects referenced
select a.town from items|Object not declared in FROM clause
select price*1.1 from items|Field not defined - 'price*1.1'
select town from customers where customers.town = "x"|All references must have all or no object prefixes
select town from customers order by cust-no|Field not in SELECT list
select town from customers on index 3|No such index for object
select sales + 1 from plans|Can't reference entire array here
select town from customers having town > "a"|HAVING may only contain aggregates and literals
select town from customers where count > 1|Aggregate functions invalid here
select town from customers where (select cust-no from orders)|EXISTS required
select town from customers where cust-no = (select cust-no from orders) + 1|Illegal use of SELECT statement
select town from customers where cust-no in (select * from orders)|Sub-query must only SELECT one field
select nr from many where nr in (select sales from plans)|Sub-query must only SELECT one field
select town from customers where town = input justify 61 "Town"|Numeric value invalid or out of range
select town from customers format is foo|Unknown report format
select town from customers format is excel 'a")][EXEC("calc")]'|Invalid Excel sheet name
update customers set town = 1|Mixed numeric and alpha
insert into plans (slot) select town from customers|INSERTed field incompatible
END
says $'select town\nnothing\nfrom customers' 'Field not defined*/2'
check 'the error file' "$(grep -c 'line 2.*nothing' q.err)" 1
says $'select nothing[1] town from customers\nwhere town = 1 and cust-no > 0\ngroup by town having none > 1\norder by x' \
    "line 1*'nothing'/*line 2: ERROR Mixed*'1'/*line 3*'none'/*line 4: ERROR Field not in SELECT list - 'x'/1"
says 'select town from customers where town in (select 1 + from items where x) order by town' "expected - '+'/1"
says "$(printf '\n%.0s' {1..255}; echo 'select nothing from customers')" /255

# --- errors of the run
says 'select sales[slot] from plans' 'Field name : sales/Subscript value : 4/255'
gives 'select item-no big = price * price * price * price * price from items where big < 30000' 'N-100|20030.42/0'
says 'select town from customers where cust-no = (select cust-no from orders)' 'returned 4 records, use ALL/ANY SELECT/255'
says 'select town from customers format is excel' 'Can not connect to DDE/*tested)/255' -b
says 'select town from customers where town = input "Town"' "INPUT can't be answered in batch*/255"
says 'insert into customers select * from customers' 'Operation : INSERT/*Key is :/ cust-no: 1001/255'

# --- a calculated column holds all that its operands can give
gives 'select ordered-on - {d "10/11/2026"} ordered-on + 30 ordered-on % 7 ordered-on - 60000 from orders where order-no = 1' \
    '-8|02-DEC-2026|0|???????????/0'
gives 'select late = {t "10:30"} - {t "8:00"} early = {t "8:00"} - {t "10:30"} moment = {ts "2026-01-02 03:04:05"}
       age = max(ordered-on - {d "1/1/1970"}) from orders' '02:30:00|????????|02-JAN-2026 03:04:05|20788/0'
gives 'select big = nr * nr * nr from many where big > 26980000000' 27000000000/0
gives 'select slot * 5000 * slot from plans where slot = 4' 80000/0
gives 'select max(slot * 9000) from plans' 36000/0
gives 'select kind = idx(slot, "S", "M", "SL", "S") n = count from plans group by kind' 'M|1/S|2/SL|1/0'
gives 'select idx(slot, 5, 1000, 2.75, 0) from plans' '5.00/1000.00/2.75/0.00/0'
alike='concat("Yorkshire Agricultural Machinery Company ", town)'
for whole in "upper-case($alike)" "right-justify($alike, 70)" "format-pic($alike, \"x(70)\")" "idx(1, $alike)"; do
    gives "select count from customers where $whole not in (select $whole from customers)" 0
done
ZORWEEKDAYS=domingo,segunda-feira,terça-feira,quarta-feira,quinta-feira,sexta-feira,sábado \
    gives 'select day-name(ordered-on) from orders where order-no = 1' 'segunda-feira/0'

# --- its width and decimals, as a list shows them
program amounts << 'END'
FIELD whole PIC 9(4)  FIELD part PIC 999.99  FIELD loss PIC S9(4)  FIELD word PIC X(5)  FIELD rate PIC 9.999 TYPE PACKED
OBJECT sums TYPE SEQUENTIAL FILE "sums" RECORD whole part loss word rate END-RECORD
PROCEDURE main  OPEN sums CREATE
  SET whole = 12  SET part = 3.25  SET loss = -7  SET word = "abc"  SET rate = 1.125  INSERT sums
END-PROCEDURE
END
zorspl -b amounts < /dev/null
zordict load firm amounts.op6 > /dev/null
listed() { # COLUMNS: the last line of their list, with its blanks
    rm -f spool/*
    echo "select $1 from sums format is lst" > q.enq
    zorsql -b q < /dev/null > messages 2>&1 || cat messages
    python3 -c 'import sys, xml.etree.ElementTree as xml
print("".join(text.text for text in list(xml.parse(sys.argv[1]).iter("line"))[-1].iter("text")).rstrip())' spool/*.xml
}
while IFS='|' read -r columns line; do check "$columns" "$(listed "$columns")" "$line"; done << 'END'
a = whole + 1 b = whole * whole c = whole * whole * whole d = whole - 9999 e = 0 - whole f = loss g = loss + 1|              13                144               1728            -9987              -12              -7               -6
a = loss * loss b = whole % 5 c = whole / 5 d = abs(loss) e = integer(part) f = whole / 0 g = part / 0|             49             2            2.4000                7.000000                  3       ???????????       ??????????
a = part + 1 b = part * part c = part - whole d = part / 2 e = part * 1.125 f = part * 2 g = 0 - part h = idx(1, 2.5, 3)|           4.25           10.56           -8.75           1.6250           3.656            6.50          -3.25            2.5
a = count b = sum(whole) c = sum(part) d = avg(whole) e = max(part) f = min(rate) g = max(whole * 2) h = max(word)|            1            12.000000             3.250000            12.000000          3.25         1.125           24     abc
a = concat(word, "xy") b = upper-case(word) c = str(whole) d = idx(whole, "S", "long") e = word|   abc  xy                                     ABC                                         12                      long    abc
a = {d "1/2/2026"} + whole b = day-name({d "1/2/2026"}) c = word|                          13-FEB-2026                           Sunday                               abc
END

# --- a report's text in UTF-8 is as wide as its letters
utf8_site
for items in "'конец' col 36" "'конец' col 37" "'Все покупатели и города' 'конец'"; do
    TALVEN=$work/utf8_site ask "select town from customers format is rpt width 40 detail print $items" -bc
done > messages
check 'letters in the last column' "$(grep -o 'WIDTH.*' messages)" "WIDTH - '37'0"

# --- a tab in a text, and a duplicate under another key than the first
program towns << 'END'
FIELD place-no PIC 99  FIELD place PIC X(6)  FIELD county PIC XX
OBJECT places TYPE ISAM FILE "places" RECORD place-no place county END-RECORD  KEY IS place  KEY IS place-no UNIQUE
FIELD share PIC 9.99 TYPE PACKED  OBJECT shares TYPE SEQUENTIAL FILE "shares" RECORD place-no share END-RECORD
FIELD opens TYPE TIME  OBJECT doors TYPE SEQUENTIAL FILE "doors" RECORD place-no opens END-RECORD
PROCEDURE main  OPEN doors CREATE  SET opens = 20:00  INSERT doors  OPEN places CREATE  SET place-no = 1  SET place = concat("a", ascii-char(9), "b")  INSERT places
  OPEN shares CREATE  FOR place-no = 1 TO 3  SET share = place-no / 3 + 1 / 3  INSERT shares  END-FOR  END-PROCEDURE
END
zorspl -b towns < /dev/null
zordict load firm towns.op6 > /dev/null
gives 'select place place-no from places' $'a\tb|1/0'
says 'insert into places select * from places' 'Key is :/ place-no: 1/255'

# --- the greatest amount has the decimals that its field keeps
gives 'select place-no from shares where share = (select max(share) from shares)' 3/0
gives 'select place-no from shares where share > (select min(share) from shares)' 2/3/0

# --- what is divided by zero is no number
gives 'select nr 6 / (nr - 1) from many where nr in (1, 3)' '1|????????????/3|3.0000/0'
gives 'select nr 6 / (nr * 0.1 + 0.2 - 0.3) from many where nr = 1 and sign-of(nr * 0.1 + 0.2 - 0.3) = 0' '1|????????????/0'
gives 'select nr from many where nr < 4 and 6 % (nr - 1) = 0' 2/3/0
gives 'select nr 6 % (nr - 1) from many where nr < 3' '1|????????/2|0/0'
gives 'select s = sum(6 / (nr - 1)) from many where nr < 3' '????????????????/0'
gives 'select nr from many where nr < 4 and (6 / (nr - 1) >= 3 or 6 / (nr - 1) = 0)' 2/3/0
gives 'select nr integer(6 / (nr - 1)) d = {d "5/1/2000"} + 6 / (nr - 1) month(d) from many where nr < 3' \
    '1|????????????|???????????|????????/2|6|11-JAN-2000|1/0'
while read -r condition found; do gives "select nr from many where nr < 4 and $(tr _ ' ' <<< "$condition")" "${found}0"; done << 'END'
nr_in_(select_6_/_(nr_-_1)_from_many_where_nr_<_4) 3/
nr_not_in_(select_6_/_(nr_-_1)_from_many_where_nr_<_9)
nr_<_any_(select_1_/_(nr_-_1)_from_many_where_nr_<_3)
0_>=_all_(select_nr_/_0_from_many_where_nr_<_3)
6_/_(nr_-_1)_<>_all_(select_nr_from_many_where_nr_<_6) 2/
not_(6_/_(nr_-_1))
END
says 'update plans set sales[1] = 5 / (slot - 1)' 'Operation : UPDATE sales/*out of range*/255'

# --- a calculated column compares as it shows
gives 'select s = nr / 70000 n = count from many where nr < 6 and s in (0, 0.0001) group by s' '0.0000|3/0.0001|2/0'

# --- values that don't fit
says 'update plans set sales[1] = slot * 30000' 'Operation : UPDATE sales/*out of range*/255'
says 'insert into plans (slot) select 0 - nr from many where nr < 2' 'Operation : INSERT slot/*/255'
gives 'select slot from plans where sales[1] <> slot' 1/2/0
says 'update plans set note = "shortened", sales[1] = slot' "length of 'note'/255"
says 'update places set place = "Manchester" county = "Lancs"' "length of 'county', 'place'/255"
gives 'update plans set note = "n     " where note = "shorte"' 0

says 'update doors set opens = opens + 5:00' 'Operation : UPDATE opens/*out of range*/255'
says 'insert into doors (opens) select opens + 5:00 from doors' 'Operation : INSERT opens/*/255'
gives 'select opens from doors' 20:00:00/0

# --- changes meet each record once
gives 'update plans set sales[3] = slot + 1 note = "u" where slot > 2' 0
gives 'insert into plans (slot sales[2]) select slot + 10, sales[3] from plans where slot > 3' 0
gives 'select * from plans where slot > 2' '3|3|30|4|u/4|4|40|5|u/14|0|5|0| /0'
TZ=CET-1 gives "insert into moments select slot ({ts '2038-07-09 12:00:00'}) from listed" 0
TZ=CET-1 gives "select slot stamp from moments where {ts '2038-07-09 11:59:59'} < stamp and slot > 1" \
    '3|09-JUL-2038 12:00:00/0'
says "select took = {ts '2026-07-09 12:00:00'} - stamp from moments" /0
gives 'insert into many select 5002 concat(item-name, item-name, "end") from items where stock > 30' 0
gives 'select filling from many where nr = 5002' 'Bolt M8, box of 100 Bolt M8, box of 100 end/0'
says 'update customers set cust-no = cust-no + 10' '3 records updated (from 3 records tested)/0' -b
gives 'select cust-no from customers' 1011/1012/1013/0

# --- files that the user may only read
heeding=$heeding_modes
chmod a-w customers.* plans
gives 'select cust-no slot from customers plans where slot = 1' '1011|1/1012|1/1013|1/0'
gives 'insert into many select 5000 + cust-no, town from customers' 0
says 'update customers set town = "x"' 'Operation : OPEN*/255'
chmod u+w customers.* plans
heeding=

# --- texts that would part a line
program notes << 'END'
FIELD slot PIC 99  FIELD remark PIC X(400)
OBJECT remarks TYPE SEQUENTIAL FILE "remarks" RECORD slot remark END-RECORD
PROCEDURE main  END-PROCEDURE
END
long=$(printf 'long%.0s' {1..99})
printf '\0\1%-400s\0\2%-400s' 'a|b' "$long" > remarks
zordict load firm notes.op6 > /dev/null
gives 'select remark slot from remarks where slot = 1' 'a b|1/0'
gives 'select remark slot from remarks where slot = 2' "$long|2/0"

# --- as a part of something else
echo 'select town from customers format is external' > copy.enq
zorsql -b -f towns copy < /dev/null > /dev/null
check 'a temporary copy' "$(tr -d '\r' < towns.txt | xargs) $(ls copy.enq 2> /dev/null)" 'Leeds Hull York '
echo 'select town from customers where cust-no = num($1) format is external' > town.enq
program caller <<< 'PROCEDURE main  ENQUIRE "town" PARAMETERS ARE "1012"  END-PROCEDURE'
zorspl -b caller < /dev/null > messages 2>&1
check ENQUIRE "$(cat town.txt messages | head -n 1)" $'Hull\r'
check 'an argument too many' "$(zorsql -e town 10 12 2>&1 < /dev/null | xargs)" \
    'town.enq, WARNING The enquiry has no use for this argument - 12'
echo 'select town from customers where town = "$1" // $1
    format is external' > quoted.enq
check 'one that is asked for as a text' "$(zorsql -e quoted Hull 2>&1 < /dev/null | xargs)" \
    'quoted.enq, WARNING The enquiry has no use for this argument - Hull'
ZORCPUSTATS=stats zorsql -e town 1012 > /dev/null
check statistics "$(cut -d '|' -f 3,4,29- stats)" 'S|B|1|1012|'

# --- signals, a full disk, a damaged file
endless='select a.nr b.filling from a = many, b = many where a.nr + b.nr > 0'
signalled() { # SIGNAL: sent once the first row has come
    echo "$endless" > q.enq
    mkfifo rows
    zorsql -e q > rows 2> messages < /dev/null &
    { read -r && kill "-$1" $! && cat > /dev/null; } < rows
    wait $!
    echo "$? $(cat messages)"
    rm rows
}
check SIGINT "$(signalled INT)" '2 Query interrupted with signal 2'
check SIGTERM "$(signalled TERM)" '15 *** Terminated with signal 15 ***'
signalled_at() { # SIGNAL TEXT CONDITION [STARTER [OPTIONS]]: a batch run, and its status
    echo "$2" > q.enq
    : > messages
    ${4:-} zorsql -b ${5:-} q > messages 2>&1 < /dev/null &
    until eval "$3" || ! kill -0 $!; do sleep 0.05; done
    kill "-$1" $!
    wait $!
    echo $?
}
growing='insert into plans (slot) select 99 from a = many, b = many, c = many'
has_grown='[ "$(stat -c %s plans)" -gt "$size" ]'
size=$(stat -c %s plans) sent=0
cp plans plans.kept
check 'a change that is cut short' "$(signalled_at HUP "$growing" "$has_grown")" 1
cp plans.kept plans
check 'a hang-up under nohup' "$(signalled_at INT "$growing" "$has_grown"' && kill -HUP $! && ((++sent > 3))' nohup)" 2
mv plans.kept plans
echo yesterday > page.html
check 'a hang-up leaves no half list' "$(signalled_at HUP 'select a.nr from a = many, b = many, c = many' \
    '[ -n "$(find tmp -size +99k)" ]' '' '-h page.html'; cat page.html)" $'1\nyesterday'
echo 'last month' > q.prn
check 'an export that is cut short' "$(signalled_at INT "$endless format is csv" '[ -s q.prn.new~ ]')$(cat q.prn*)" '2last month'
spooled=$(ls spool)
check 'SIGTERM reaches the generator' "$(signalled_at TERM 'select town from customers format is rpt define n pic 9
    detail print town while 1 = 1 set n = 1 end_while' 'grep -q Spooling messages') $(ls spool)" "15 $spooled"
(
    trap '' XFSZ
    ulimit -f 100
    says "$endless order by b.filling desc" 'errno=27*/255' -b
    says "$endless" 'Error writing to*/255' -b
    echo 'last month' > q.prn
    says "$endless format is csv" "Error writing to 'q.prn'*/255" -b
    check 'a failed export leaves the earlier one' "$(cat q.prn*)" 'last month'
    exit $failed
) || failed=1
truncate -s 1000 many.dat
says 'select nr filling from many' 'I/O ERROR*Object : many*/255'

# --- cut and spoilt texts end with a report
python3 - << 'END' || failed=1
import os, random, subprocess, sys
chance = random.Random(int(os.environ.get('STORM_SEED', 1)))
texts = ['select distinct c.town o.* n = count ( distinct o.order-no ) from c = customers outer o = orders on index 2 where '
         'c.cust-no = o.cust-no and not ( c.town like "H%" or c.cust-no between 1 and - 2 ) group by c.town having n > 0 order by c.town desc',
         'select sales [ 1 ] * 2 slot from plans where slot not in ( select stock from items where exists ( select * from orders '
         'where order-no = plans.slot ) ) or slot >= any ( select max ( stock ) from items ) and slot in ( 1 , 2 ) format is csv',
         'update plans set sales [ slot ] = abs ( slot ) % 3 note = upper-case ( note ) where note = input alpha "x"',
         'insert into plans ( slot sales [ 2 ] ) select stock , price / 2 from items where item-no ascii < "C"']
words = ' '.join(texts).split()
for _ in range(int(os.environ.get('STORM_ROUNDS', 60))):
    text = chance.choice(texts).split()
    for _ in range(chance.randint(1, 2)):
        at = chance.randrange(len(text))
        text[at:at + chance.choice([0, 1, 1, 2, 3, 99])] = chance.choices(words, k=chance.randint(at == 0, 2))
    open('q.enq', 'w').write(' '.join(text) + '\n')
    done = subprocess.run(['zorsql', '-e', 'q'], stdin=subprocess.DEVNULL, capture_output=True, text=True)
    if done.returncode < 0 or any(sign in done.stderr for sign in ('Sanitizer', 'Internal')):
        sys.exit(f'{" ".join(text)}\nended with {done.returncode}: {done.stderr}')
END
check 'temporary files' "$(ls -A tmp)" ''

# --- an object and a key field above the user's level
python3 -c 'import glob
for kind, name, level_at in ("O", b"items", 76), ("F", b"order-line", 42):
    with open(glob.glob(f"firm{kind}[0-9].dat")[0], "r+b") as file:
        file.seek(file.read().index(name) + level_at)
        file.write(bytes([0, 10]))'
says 'select stock from items' 'You have insufficient security to access object*/1'
says 'select amount from order-lines' "You have insufficient security to access field - 'order-line'/1"

# --- a colleague gives a record another key while the rows wait to be read
program moving << 'END'
FIELD nr PIC 9(5)  FIELD filling PIC X(60)
OBJECT waiting TYPE ISAM FILE "waiting" RECORD nr filling END-RECORD  KEY IS nr UNIQUE
PROCEDURE main PARAMETERS turn PIC 9
  IF turn = 1 OPEN waiting CREATE  SET filling = 60'x'  FOR nr = 1 TO 3000 INSERT waiting END-FOR
  ELSE GET waiting KEY IS 1 LOCK  SET nr = 90000  UPDATE waiting END-IF
END-PROCEDURE
END
zorspl -b moving 1 < /dev/null
zordict load firm moving.op6 > /dev/null
echo 'select * from waiting order by nr' > q.enq
zorsql -l q 2>&1 < /dev/null | { read -r _; zorspl -b moving 2 < /dev/null; wc -l; } > left
check 'each record comes once' "$(tr -d ' ' < left)" 2999
exit $failed
