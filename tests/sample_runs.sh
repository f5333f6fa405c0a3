#!/usr/bin/env bash
# The sample application, twice: the second time its files are there and its orders known. TALVEN names the installation.
set -u
[ -x "${TALVEN:-}/bin/zorspl" ] || exit 77
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
examples="$(dirname "$0")/../examples"
"$examples/run" "$work" > "$work/first" 2>&1
"$examples/run" "$work" > "$work/second" 2>&1
reports=$(cat << 'REPORTS'
SPOOLING: month_end.txt - Month end
Orders of 11/2026                       Page   1
------------------------------------------------
Baker & Sons         Leeds
  09-NOV-2026   2 Cordless drill          298.00
  less  5.0 % discount                    283.10

Harbour Garage       Hull
  02-NOV-2026   4 Bolt M8, box of 100      50.00
  02-NOV-2026   4 Nut M8, box of 100       29.00
  23-NOV-2026   6 Spanner 13 mm            59.40
  less  2.5 % discount                    134.94

All customers                             418.04
The enquiries: a list and a report in the spool, stock.prn for a spreadsheet, and the list again as sales.html
REPORTS
)
sed 's/ *$//' "$work/first" "$work/second" | diff -u --label wanted --label output <(cat << OUTPUT
Price list: 4 items added, 0 changed
Order 1 entered
Order 2 entered
Order 3 refused: only 1 of D-450
Order 4 entered
Order 5 refused: no customer 1009
Order 6 entered
$reports
Price list: 0 items added, 4 changed
Order 1 refused: entered before
Order 2 refused: entered before
Order 3 refused: only 2 of S-005
Order 4 refused: entered before
Order 5 refused: no customer 1009
Order 6 refused: entered before
$reports
OUTPUT
) -
