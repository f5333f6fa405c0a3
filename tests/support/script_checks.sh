# How a test script begins: it needs the installation that TALVEN names, works in a folder of its own, and ends with
# "exit $failed".
[ -n "${TALVEN:-}" ] || exit 77
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
cd "$work" || exit 1
failed=0

# Before a command: root heeds the modes of files like everybody.
heeding_modes=
[ "$(id -u)" != 0 ] || heeding_modes='setpriv --bounding-set -dac_override --inh-caps -dac_override'

check() { # WHAT GOT WANTED
    [ "$2" = "$3" ] && return
    printf '%s: got "%s", not "%s"\n' "$1" "$2" "$3"
    failed=1
}
program() { # NAME: compiles the standard input
    cat > "$1.spl"
    "$TALVEN/bin/zorcmp" -ln "$1" < /dev/null > messages 2>&1 || { cat messages; failed=1; }
}
