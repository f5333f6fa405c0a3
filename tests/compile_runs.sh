#!/usr/bin/env bash
# The compiler as its users call it: options, files and exit status. TALVEN names the installation.
set -u
. "$(dirname "$0")/support/script_checks.sh"
zorcmp="$TALVEN/bin/zorcmp"

compile() { # ARGUMENTS...: fills status and output
    output=$("$zorcmp" "$@" < /dev/null 2>&1)
    status=$?
}
bytes() { # FILE OFFSET COUNT
    od -An -v -tx1 -j"$2" -N"$3" "$1" | tr -d ' \n'
}

echo 'PROCEDURE main  MESSAGE "Hello, world"  END-PROCEDURE' > hello.spl
compile -ln hello.txt
check 'status of a good program' $status 0
check 'its result' "$(grep -c 'No errors found' <<< "$output")" 1
check 'version' "$(bytes hello.op6 4 2)" 0003
check 'magic' "$(bytes hello.op6 33 4)" 0d0aff0a
check 'flags' "$(bytes hello.op6 49 2)" c006
code=$((16#$(bytes hello.op6 51 4))) data=$((16#$(bytes hello.op6 55 4)))
check 'lengths are multiples of eight' $((code % 8 + data % 8)) 0
check 'lengths add up to the file' $((code + data)) "$(stat -c %s hello.op6)"

{ printf '%299s' '' | tr ' ' '\n'; echo 'PROCEDURE main PAUSE foo END-PROCEDURE'; } > late.spl
compile -ln late
check 'status of an error in line 300' $status 255
check 'its report' "$(grep -c "line 300: ERROR  Statement is invalid or not known - 'foo'" late.err)" 1
check 'its count' "$(tail -n 1 <<< "$output")" '*** Errors found = 1'
check 'table of a program with errors' "$(ls late.op6 2> /dev/null)" ''

yes '"abc' | head -n 50 > broken.spl
compile -ln broken hello
check 'status tells of an error in any source' $((status != 0)) 1
check 'reports before the compiler gives up' "$(grep -c 'ERROR' <<< "$output")" 41
check 'giving up' "$(grep -c 'Error limit exceeded - aborting' broken.err)" 1

mkdir out sources
cp hello.spl sources/
compile -lno out sources/hello
check 'table in the output directory' "$(ls out)" hello.op6
compile -lnt sources/hello
check 'test compile' "$status $(ls sources)" '0 hello.spl'

echo '#include "nowhere.inc"' > include.spl
compile -ln include
check 'status when the preprocessor fails' $((status != 0)) 1
check 'and its result' "$(grep -c 'No errors found' <<< "$output")" 0
compile -ln nosuch
check 'status without a source' $((status != 0)) 1

output=$(TMPDIR=/nowhere "$zorcmp" -ln hello < /dev/null 2>&1)
check 'no folder for temporary files' "$? $(grep -oE "in '/nowhere'|found = 1" <<< "$output" | xargs -d '\n')" "255 in '/nowhere' found = 1"

for arguments in '' '-ln' '-lnq hello' '-ln -I' '-ln -g dictionary hello' '-lp'; do
    compile $arguments
    check "usage for '$arguments'" "$status ${output:0:13}" '255 Usage: zorcmp'
done

ln hello.op6 running.op6 # a program that runs keeps the table it started with
echo 'PROCEDURE other  PAUSE  END-PROCEDURE' > hello.spl
echo half > hello.tmp # of somebody else, who is compiling the same program
compile -ln hello
check 'the table in use stays as it is' "$(grep -c other running.op6)$(grep -c other hello.op6)" 01
check 'files left behind' "$(ls ./*.tmp)" ./hello.tmp

mkdir languages
for i in 1 2 3 4 5 6; do
    ZORLANGDIR=$PWD/languages ZORLANGUAGE=fr "$zorcmp" -ln hello < /dev/null > "messages$i" 2>&1 &
done
wait
check 'compilers that create the language files together' "$(grep -c "Can't open/create" messages? | grep -vc ':0')" 0

echo 'FIELD a PIC 99  OBJECT one TYPE ISAM FILE "one" RECORD a END-RECORD KEY IS a
PROCEDURE main  GET one KEY IS 1 LOCK  UPDATE one  END-PROCEDURE' > user.spl
compile -ln user
"$TALVEN/bin/zordict" create dict
"$TALVEN/bin/zordict" load dict user.op6 > /dev/null
echo 'PROCEDURE main  GET one KEY IS 1 LOCK  UPDATE one  END-PROCEDURE' > user.spl
for _ in first again; do
    compile -lpg SALES dict user
    check 'status of a registration' $status 0
    check 'the registered program' "$(bytes dictPR4.dat 0 27)" 7573657200000000000053414c45530000000000000000007ffe0a
    check 'what it does to its object' "$(bytes dictPO4.dat 0 7)" 7ffe0001000a0a
done
exit $failed
