#!/usr/bin/env bash
# Installs a build into an empty directory and uses it as its first user does.
set -eu
build="$1"
TALVEN="$(mktemp -d)"
export TALVEN
trap 'rm -rf "$TALVEN"' EXIT
me="$(id -un)"

install_it() { (umask 077 && cmake --install "$build" --prefix "$TALVEN" > /dev/null); }
# expect STATUS TEXT: what the program says and how it ends.
expect() {
    status=0
    output="$("$TALVEN/bin/zorspl" -b "$TALVEN/hello" < /dev/null 2>&1)" || status=$?
    [ "$status" = "$1" ] && [[ "$output" == $2 ]] && return
    echo "wanted $1 and '$2', got $status and '$output'"
    exit 1
}

install_it
cp "$(dirname "$0")/4gl/hello.spl" "$TALVEN"
(cd "$TALVEN" && bin/zorcmp -ln hello < /dev/null)
expect 0 "Hello, world"
[ "$(stat -c %a "$TALVEN/lib/zorutab" "$TALVEN/lib/error.log" | uniq)" = 666 ]
[ "$(stat -c %a "$TALVEN/bin" "$TALVEN/bin/zorspl" "$TALVEN/lib" | uniq)" = 755 ]  # all users may run the programs
[ "$(id -u)" != 0 ] || [ -u "$TALVEN/bin/zornotify" ]

# The site's registration stays when the system is installed again, also after a run that was interrupted.
echo "someone else:1" > "$TALVEN/lib/zoruser"
mkdir "$TALVEN/lib/new"
echo "$me:9" > "$TALVEN/lib/new/zoruser"
install_it
expect 255 "Sorry, user is not registered in the system - $me"
mkdir "$TALVEN/nls/fr"
echo '5022 "Inconnu"' > "$TALVEN/nls/fr/5999.txt"
ZORLANGUAGE=fr expect 255 "Inconnu - $me"

truncate -s 511 "$TALVEN/lib/zorctrl"
expect 255 "TALVEN system not installed!"
rm "$TALVEN/lib/zorctrl"
expect 255 "TALVEN system not installed!"
