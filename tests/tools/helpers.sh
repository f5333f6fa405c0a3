# For the scripts here: a directory of their own, and the programs of the installation that TALVEN names.
set -u
[ -n "${TALVEN:-}" ] || exit 77
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
cd "$work" || exit 1
PATH="$TALVEN/bin:$PATH"
exec < /dev/null
failed=0

check() { # WHAT GOT WANTED
    [ "$2" = "$3" ] && return
    printf '%s: got "%s", not "%s"\n' "$1" "$2" "$3"
    failed=1
}
run() { # COMMAND...: fills status and output
    output=$("$@" 2>&1)
    status=$?
}
says() { # WHAT STATUS TEXT...: of the last run
    local what=$1 text
    check "$what: status" "$status" "$2"
    shift 2
    for text; do [[ $output = *"$text"* ]] || check "$what" "$output" "... $text ..."; done
}
program() { # NAME SOURCE
    printf '%s\n' "$2" > "$1.spl"
    zorcmp -ln "$1" > messages 2>&1 || { cat messages; failed=1; }
}
