# Programs that state their results in comments. On the line that a report of the compiler names:
#   // expect: ERROR Invalid clause - 'x'
# (also WARNING, INFO and FATAL; several on a line each begin with "// expect:"). Any other text is a line of output;
# a form feed there is the line "<page>". The functions work in the current folder, with the installation that TALVEN
# names; they print what differs and then fail.
report_kinds='ERROR|WARNING|INFO|FATAL'

statements_of() { # SOURCE: "line: text" for each comment
    awk '{ n = split($0, part, /\/\/ expect: */)
           for (i = 2; i <= n; i++) { sub(/ +$/, "", part[i]); print FNR ": " part[i] } }' "$1"
}
stated_reports() { statements_of "$1" | grep -E "^[0-9]+: ($report_kinds) "; }
stated_output() { statements_of "$1" | grep -vE "^[0-9]+: ($report_kinds) " | sed 's/^[0-9]*: //'; }

compiles_as_stated() { # OPTIONS NAME...: all in one run of the compiler
    local name result=0 said status refused=
    for name in "${@:2}"; do rm -f "$name.op6"; done
    said=$("$TALVEN/bin/zorcmp" "$@" < /dev/null 2>&1)
    status=$?
    for name in "${@:2}"; do
        sed -nE "s/^\"?$name\.spl\"?, line ([0-9]+): ($report_kinds) +/\1: \2 /p" <<< "$said" |
            diff -u --label "expected reports of $name" --label "reports" <(stated_reports "$name.spl") - || result=1
        refused=$(stated_reports "$name.spl" | grep -E '^[0-9]+: (ERROR|FATAL) ')
        if [ -n "$refused" ]; then
            [ ! -e "$name.op6" ] || { echo "$name: compiled with errors"; result=1; }
        elif [ ! -e "$name.op6" ]; then
            echo "$name: not compiled"
            [ $result -ne 0 ] || echo "$said"
            result=1
        fi
    done
    # The status tells of the last source; 99 is a sanitizer's.
    if [ -n "$refused" ]; then [ $status -ne 0 ] && [ $status -ne 99 ]; else [ $status -eq 0 ]; fi ||
        { echo "$name: the compiler ended with $status"; [ $result -ne 0 ] || echo "$said"; result=1; }
    return $result
}

prints_as_stated() { # SOURCE COMMAND...
    "${@:2}" < /dev/null 2>&1 | sed 's/ *$//; s/\f/<page>\n/g' |
        diff -u --label "expected output of $1" --label "output" <(stated_output "$1") -
}
