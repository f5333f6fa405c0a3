#!/usr/bin/env bash
# opinfo, opstat and zorcmpnls, on whole tables and on cut and damaged ones; idxstamp.
. "$(dirname "$0")/helpers.sh"

program common 'VERSION-NUMBER 1.2.3
PROCEDURE main MESSAGE "Good morning" MESSAGE "Bye" END-PROCEDURE
PROCEDURE greet EXPORT MESSAGE "Hello" END-PROCEDURE'
program user 'LINK "common" PROCEDURE main DO greet END-PROCEDURE API book MESSAGE "x" END-API'
run opinfo common.spl missing
says opinfo 0 $'Program: common.spl\n    common.spl compiled on' ' version = 1.2.3' 'contains exported routines' \
    "Can't open missing.op6 (errno=2)"
run opinfo -e common
says 'opinfo -e' 0 $'    Exported routines:\n       greet'
run opinfo -a user
says 'opinfo -a' 0 $'Component libraries used:\n       common' $'API routines defined:\n       book'
run opinfo -x user
says 'another option' 1 'Usage: opinfo [-e|-a] <program list>'
run opstat common
says opstat 0 $'Total fields = 0\nTotal objects = 0\nTotal screens = 2\nTotal text message = '
texts=$(sed -n 's/.*text message = //p' <<< "$output")

# A translator fills in the entry that the first look-up has made.
export ZORLANGDIR="$work" ZORLANGUAGE=fr
mask=$(umask) && umask 002
run zorcmpnls -x common
umask "$mask"
says 'all texts' 0 "'Good morning'" "'Bye'"
check 'nobody else may change them' "$(stat -c %a common_fr.nls)" 644
check 'a file without translations' "$(wc -c < common_fr.nls)" $((11 + 3 * (texts + 1)))
program translate 'FIELD prog-id PIC 9(8) FIELD kind PIC X FIELD ours PIC X(80) FIELD theirs PIC X(80)
FIELD met PIC X
OBJECT texts TYPE ISAM FILE "LANGfr1" RECORD prog-id kind ours theirs met END-RECORD KEY IS prog-id kind ours UNIQUE
PROCEDURE main
  EXTRACT texts LOCK DETAIL IF ours = "Good morning" SET theirs = "Bonjour" UPDATE texts END-IF END-EXTRACT
END-PROCEDURE'
zorspl -bc 0 translate
chmod 664 common_fr.nls
run zorcmpnls -v common
says 'translated texts' 0 $'\'Good morning\'\n        \'Bonjour\''
check 'for all who could read the old ones' "$(stat -c %a common_fr.nls)" 664
check 'the program shows it' "$(zorspl -b 0 common | tr -d ' \n')" BonjourBye
long=$(printf 'x%.0s' {1..80})
program alike "PROCEDURE main MESSAGE \"${long}one\" MESSAGE \"${long}two\" MESSAGE \"ÄÖ\" END-PROCEDURE"
run zorcmpnls alike
says 'texts that begin alike' 0 "Not translated, as another text begins with the same 80 bytes: '$long'"
check 'a text without letters of ASCII' "$(grep -c ÄÖ LANGfr1.dat)" 1
run env -u ZORLANGDIR zorcmpnls common
says 'no language files' 1 'Language mapping not set up'
for command in 'zorcmp -ln common' 'zorspl -b 0 common' 'opinfo common' 'opstat common' 'bcheck LANGfr1'; do
    check "lost output of $command" "$($command 2>&1 > /dev/full; echo $?)" $'Error writing to standard output\n255'
done
run idxstamp -v 4 LANGfr1 missing
says idxstamp 1 "Can't open 'missing.idx' (errno=2)" '1 files changed to C-ISAM version number 4'

size=$(wc -c < common.op6)
head -c 94 common.op6 > short.op6
head -c 120 common.op6 > cut.op6
head -c 200 /dev/zero > zeros.op6
run opinfo short cut zeros
says 'opinfo on cut tables' 0 $'Error reading header\n' 'Error reading header info.' 'was 0x0 (needed 0xd0aff0a)'
run opstat short zeros
says 'opstat on cut tables' 0 'Error reading operations table' 'Not operations table format'
run zorcmpnls cut
says 'zorcmpnls on a cut table' 1 "Not the correct operation table format - 'cut.op6'"
RANDOM=7
for number in $(seq 60); do
    cp common.op6 "bad$number.op6"
    for at in $((RANDOM % 95)) $((RANDOM % size)) $((RANDOM % size)); do
        printf "\\x$(printf %x $((RANDOM % 256)))" | dd of="bad$number.op6" bs=1 seek=$at conv=notrunc status=none
    done
done
for tool in '0 opinfo -e' '0 opinfo -a' '0 opstat' '1 zorcmpnls'; do
    ${tool#* } bad*.op6 > messages
    check "${tool#* } on damaged tables" $? "${tool%% *}"
done
exit $failed
