#!/usr/bin/env bash
# What every program that writes a file does when one is there already: with its rights, with a link to it, with a
# device, with a file that may only be read, and with what stood in it when the disk is full or the program is killed
# half way. And what a new one lets others see of private files. What the painters, the enquiry builder and mail save is tried with their screens, indexed files with the kit.
. "$(dirname "$0")/helpers.sh"
export OUT=out ZORDICT=$work/firm ZORLANGDIR=$work ZORLANGUAGE=de LC_ALL=C
# The limits below would meet a table of sessions that other tests have filled, too.
mkdir own && ln -s "$TALVEN"/* own && rm own/lib && cp -r "$TALVEN/lib" own && : > own/lib/zorutab && export TALVEN=$work/own

# --- something for all of them to read
mkdir in && cd in || exit 1
items='FIELD item PIC 9(4) FIELD what PIC X(30)
    OBJECT items TYPE ISAM FILE "items" RECORD item what END-RECORD KEY IS item UNIQUE'
print_items='EXTRACT items PRINT item what END-EXTRACT END-PROCEDURE'
program make "$items PROCEDURE main OPEN items CREATE SET what = \"a thing\" FOR item = 1 TO 400 INSERT items END-FOR
    REPORT \"All\" FILE \"paper.xml\" NO-MESSAGE $print_items"
program report "$items PROCEDURE main REPORT FILE \"out\" NO-XML NO-MESSAGE $print_items"
program lines "$items OBJECT result TYPE TEXT FILE \"out\" RECORD what END-RECORD
    PROCEDURE main OPEN result TRUNCATE PERMANENT EXTRACT items INSERT result END-EXTRACT END-PROCEDURE"
program audited "$items PROCEDURE main AUDIT items TO \"\$OUT\" GET items FIRST LOCK DELETE items END-PROCEDURE"
{
    ZORXMLREPORTS=yes zorspl -b make && zordict create "$ZORDICT" && zordict load "$ZORDICT" make.op6 &&
        xsltpage -Q -IN paper.xml -OUT paper.html && zorcmpnls make
} > messages 2>&1 || { cat messages; failed=1; }
echo 'select item what from items' > list.enq
printf 'select item what from items\nformat is csv\n' > commas.enq
printf 'select item what from items\nformat is external\n' > bars.enq
printf 'select item what from items\nformat is rpt\ndetail\nprint item what\n' > print.enq
yes 'a line of PCL' | head -n 400 > lines.pcl
printf 'tiny|a terminal,\n\tam, cols#80, lines#24, clear=\\E[H\\E[2J, cup=\\E[%%i%%p1%%d;%%p2%%dH,\n' > tiny.ti
mkdir -p terminals/t
cd ..

try() { # PREPARATION LINE: in a fresh copy of all that. Fills status
    rm -rf try && cp -r in try && cd try || exit 1
    eval "$1"
    eval "$2" > messages 2>&1
    status=$?
    cd ..
}

# Name, output, and what a write that fails leaves there: the old file, or a part of the new one.
while read -r out leaves line; do
    try "mkdir kept; echo old > kept/old; chmod 600 kept/old; ln -sf \$PWD/kept/old $out" "$line"
    cp try/kept/old wanted
    size=$(stat -c %s wanted)
    check "$line, through a link to a private file" \
        "$status $((size > 50)) $(readlink "try/$out") $(stat -c %a try/kept/old)" "0 1 $PWD/try/kept/old 600"

    try "ln -sf /dev/full $out" "$line"
    check "$line, to a full device" "$((status != 0)) $(readlink "try/$out")" '1 /dev/full'

    # A program that is compiled again takes the place of a colleague's.
    if [[ $line != zorcmp* ]]; then
        try "echo old > $out; chmod 400 $out" "$heeding_modes bash -c '$line'"
        check "$line, to a file that may only be read" "$((status != 0)) $(cat "try/$out")" '1 old'
    fi

    # The system kills whoever writes beyond the limit, unless he takes no notice.
    for notice in "trap '' XFSZ;" ''; do
        try "echo old > $out" "(${notice}ulimit -f $((size > 1024)); $line)"
        left=$(cat "try/$out")
        [[ $leaves = old || $(cat wanted) != "$left"* ]] || left=part
        how=${notice:+on a full disk}
        check "$line, ${how:-killed half way}" "$((status != 0)) $left" "1 $leaves"
    done
done << 'END'
commas.prn  old   zorsql -b commas
bars.txt    old   zorsql -b bars
out         old   zorsql -b -H out list
out         old   zorsql -b -h out print
out         old   zorcopy -bpt items - out
make.op6    old   zorcmp -ln make
make_de.nls old   zorcmpnls make
terminals/t/tiny old  termcomp -o terminals tiny.ti
out         old   zorpp report.spl out
out         old   xsltpage -Q -IN paper.xml -OUT out
out         old   pagetext -t paper.html out
out         old   zorprint -t paper.xml out
out         part  zorspl -b report
out         part  zorspl -b lines
out         part  pclconv lines.pcl > out
out         part  escfilter < lines.pcl > out
out         part  termdump vt100 > out
out         part  zorsql -l list > out
END

while read -r out line; do
    try 'chmod 600 items.* paper.*' "(umask 022; $line)"
    check "$line, of private files" "$status $(stat -c %a "try/$out")" '0 600'
done << 'END'
commas.prn  zorsql -b commas
bars.txt    zorsql -b bars
out         zorsql -b -H out list
out         zorsql -b -h out print
items.dif   zorcopy -bx
items.dat   zorcopy -bx && rm items.dat items.idx && zorcopy -bl
out         xsltpage -Q -IN paper.xml -OUT out
out         pagetext -t paper.html out
out         zorprint -t paper.xml out
out         zorspl -b audited
lines.log   zorspl -bl lines
END

# The group that may read them isn't the one that the new file gets from its folder.
while read -r rights wanted line; do
    [ "$(id -u)" = 0 ] || break
    try "chmod $rights items.* paper.*; install -d -g 1 -m 2775 far" "(umask 002; $line)"
    check "$line, of files with mode $rights, for another group" "$status $(stat -c %a try/far/* | sort -u)" "0 $wanted"
done << 'END'
660 600  zorsql -b -H far/out list
660 600  REPORTDIR=far zorsql -b print
660 600  xsltpage -Q -IN paper.xml -OUT far/out
660 600  pagetext -t paper.html far/out
660 600  zorprint -t paper.xml far/out
660 600  zorcopy -bpt items - far/out
660 600  OUT=far/out zorspl -b audited
664 664  pagetext -t paper.html far/out
604 600  pagetext -t paper.html far/out
END

# Whoever may read a new file keeps what a colleague has allowed him.
for rights in 022:666 077:600; do
    [ "$(id -u)" = 0 ] || break
    for line in 'pagetext -t paper.html out' 'zorcopy -bpt items - out'; do
        try 'echo old > out; chmod 666 out; chown 1234 out' "(umask ${rights%:*}; $line)"
        check "$line, over a colleague's file, umask ${rights%:*}" "$status $(stat -c %a try/out)" "0 ${rights#*:}"
    done
done
exit $failed
