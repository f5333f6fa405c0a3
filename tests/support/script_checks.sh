# How a test script begins: it needs the installation that TALVEN names, works in a folder of its own, and ends with
# "exit $failed".
[ -n "${TALVEN:-}" ] || exit 77
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
cd "$work" || exit 1
failed=0

check() { # WHAT GOT WANTED
    [ "$2" = "$3" ] && return
    printf '%s: got "%s", not "%s"\n' "$1" "$2" "$3"
    failed=1
}
program() { # NAME: compiles the standard input
    cat > "$1.spl"
    "$TALVEN/bin/zorcmp" -ln "$1" < /dev/null > messages 2>&1 || { cat messages; failed=1; }
}
