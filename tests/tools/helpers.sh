# For the scripts here: a directory of their own, and the programs of the installation that TALVEN names.
set -u
. "$(dirname "$0")/../support/script_checks.sh"
PATH="$TALVEN/bin:$PATH"
exec < /dev/null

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
