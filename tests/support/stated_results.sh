# Programs that state their results in comments. On the line that a report of the compiler names:
#   // expect: ERROR Invalid clause - 'x'
# (also WARNING, INFO and FATAL; several on a line each begin with "// expect:"). Any other text is a line of output;
# a form feed there is the line "<page>". Other files, such as included ones, must compile without a report. The
# functions work in the current folder, with the installation that TALVEN names; they print what differs and then fail.
# There are hundreds of programs, so they start few processes.
report_kinds='ERROR|WARNING|INFO|FATAL'

read_stated() { # SOURCE: sets stated_reports, as "line: text", and stated_output
    local line number=0 text
    stated_reports= stated_output=
    while IFS= read -r line || [ -n "$line" ]; do
        number=$((number + 1))
        while [[ $line == *"// expect:"* ]]; do
            line=${line#*// expect:}
            [[ ${line%%// expect:*} =~ ^\ *(.*[^ ])? ]]
            text=${BASH_REMATCH[1]}
            if [[ $text =~ ^($report_kinds)\  ]]; then
                stated_reports+="$number: $text"$'\n'
            else
                stated_output+=$text$'\n'
            fi
        done
    done < "$1"
}

same_lines() { # WHAT STATED GOT
    [ "$2" = "$3" ] || diff -u --label "expected $1" --label "$1" <(printf %s "$2") <(printf %s "$3")
}

compiles_as_stated() { # OPTIONS NAME...: all in one run of the compiler
    local names=("${@:2}") name line reports refused= said status result=0
    local sources=" ${names[*]/%/.spl} "
    rm -f "${names[@]/%/.op6}"
    said=$("$TALVEN/bin/zorcmp" "$@" < /dev/null 2>&1)
    status=$?
    while IFS= read -r line; do
        [[ $line =~ ^(.*),\ line\ [0-9]+:\ ($report_kinds)\  && $sources != *" ${BASH_REMATCH[1]//\"} "* ]] &&
            { echo "unstated: $line"; result=1; }
    done <<< "$said"
    for name in "${names[@]}"; do
        reports=
        while IFS= read -r line; do
            [[ $line =~ ^\"$name\.spl\",\ line\ ([0-9]+):\ ($report_kinds)\ +(.*) ]] &&
                reports+="${BASH_REMATCH[1]}: ${BASH_REMATCH[2]} ${BASH_REMATCH[3]}"$'\n'
        done <<< "$said"
        read_stated "$name.spl"
        same_lines "reports of $name" "$stated_reports" "$reports" || result=1
        if [[ $stated_reports =~ [0-9]:\ (ERROR|FATAL)\  ]]; then
            refused=yes
            [ ! -e "$name.op6" ] || { echo "$name: compiled with errors"; result=1; }
        elif [ ! -e "$name.op6" ]; then
            echo "$name: not compiled"
            [ $result -ne 0 ] || echo "$said"
            result=1
        fi
    done
    # 99 is a sanitizer's.
    if [ -n "$refused" ]; then [ $status -ne 0 ] && [ $status -ne 99 ]; else [ $status -eq 0 ]; fi ||
        { echo "$name: the compiler ended with $status"; [ $result -ne 0 ] || echo "$said"; result=1; }
    return $result
}

prints_as_stated() { # SOURCE COMMAND...
    local line shown=
    "${@:2}" < /dev/null > "$1.shown" 2>&1
    while IFS= read -r line || [ -n "$line" ]; do
        [[ $line =~ ^(.*[^ ])? ]]
        shown+=${BASH_REMATCH[1]//$'\f'/<page>$'\n'}$'\n'
    done < "$1.shown"
    read_stated "$1"
    same_lines "output of $1" "$stated_output" "$shown"
}
