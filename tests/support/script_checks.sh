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
utf8_site() { # makes an installation there that differs in its data mode only
    mkdir "$work/utf8_site" "$work/utf8_site/lib" && ln -s "$TALVEN"/* "$work/utf8_site" 2> "$work/has_lib"
    ln -s "$TALVEN"/lib/* "$work/utf8_site/lib" && rm "$work/utf8_site/lib/zorctrl" &&
        cp "$TALVEN/lib/zorctrl" "$work/utf8_site/lib" && chmod u+w "$work/utf8_site/lib/zorctrl" &&
        printf M | dd of="$work/utf8_site/lib/zorctrl" bs=1 seek=232 conv=notrunc status=none
}
