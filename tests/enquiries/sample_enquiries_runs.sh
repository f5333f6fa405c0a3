#!/usr/bin/env bash
# The enquiries of the sample application, from the files to what their readers see. TALVEN names the installation.
set -u
examples=$(cd "$(dirname "$0")/../../examples" && pwd)
page=$examples/../docs/enquiries/enquiry_lists.md
. "$(dirname "$0")/../support/script_checks.sh"
export PATH=$TALVEN/bin:$PATH REPORTDIR=$work/spool ZORDICT=firm
mkdir spool

enquire() { zorsql "$@" < /dev/null > messages 2>&1 || { cat messages; failed=1; }; }
spooled() { # ENQUIRY: its lines below the heading, with one blank between words
    rm -f spool/*
    enquire -b "$1"
    python3 -c 'import sys, xml.etree.ElementTree as xml
lines = [" ".join("".join(t.text for t in line.iter("text")).split()) for line in xml.parse(sys.argv[1]).iter("line")]
print("/".join(lines[lines.index("") + 1:]))' spool/*.xml
}
cells() { # PAGE: a line for each row
    python3 -c 'import html.parser, sys
class Cells(html.parser.HTMLParser):
    def handle_starttag(self, tag, _): print({"tr": "\n", "td": "|"}.get(tag, ""), end="")
    def handle_data(self, text): print(text.strip(), end="")
Cells().feed(open(sys.argv[1]).read())' "$1" | tail -n +2
}

"$examples/run" . > messages 2>&1 < /dev/null || { cat messages; exit 1; }
month_end=$(awk '/discount|All customers/ { printf "%s ", $NF }' month_end.txt)
check 'the list' "$(spooled sales)" "Baker & Sons 2 09-NOV-2026 Cordless drill 298.00/--------/298.00/\
Harbour Garage 1 02-NOV-2026 Bolt M8, box of 100 50.00/1 02-NOV-2026 Nut M8, box of 100 29.00/\
4 23-NOV-2026 Spanner 13 mm 59.40/--------/138.40/--------/436.40"
check 'the report' "$(spooled owed | tr / '\n' | awk '{ printf "%s ", $NF }')" "$month_end"

program rename << 'END'
#include "files.inc"
PROCEDURE main
  GET items KEY IS "D-450" LOCK  SET item-name = "<b>"  UPDATE items
  GET items KEY IS "N-100" LOCK  SET item-name = 'Nut, 1/4"'  UPDATE items
END-PROCEDURE
END
zorspl -b rename < /dev/null
enquire -H sales.html sales
check 'the web page' "$(cells sales.html)" '|Customer|Order|Date|Item|Amount
|Baker & Sons|2|09-NOV-2026|<b>|298.00
|||||--------
|||||298.00
|Harbour Garage|1|02-NOV-2026|Bolt M8, box of 100|50.00
||1|02-NOV-2026|Nut, 1/4"|29.00
||4|23-NOV-2026|Spanner 13 mm|59.40
|||||--------
|||||138.40
|||||--------
|||||436.40'
enquire -b stock
check 'the spreadsheet' "$(python3 -c 'import csv; print([row for row in csv.reader(open("stock.prn"))][2])')" \
    "['N-100', 'Nut, 1/4\"', '7.25', '26']"

sed -n '/^```enq towns.enq/,/^```$/{//!p}' "$page" > towns.enq
check 'the first enquiry' "$(spooled towns | grep -o -- '--/[0-9.]*' | tr -d '\n')" --/138.40--/370.50

sed 's/^FIELD cust-no *PIC 9999/& DRILL-BACK "show_customer %cust-no% %town%"/' files.inc > linked.inc
program linked <<< $'#include "linked.inc"\nPROCEDURE main OPEN customers END-PROCEDURE'
zordict load firm linked.op6 > /dev/null
echo 'select cust-no town from customers where cust-no = 1002' > linked.enq
spooled linked > /dev/null
check 'a drill-down link' "$(grep -o '<cust-no>.*</cust-no>' spool/*.xml)" '<cust-no><text>1002</text><town>Hull</town></cust-no>'
check 'its program' "$(grep -om 1 show_customer spool/*.xsl | uniq)" show_customer
exit $failed
