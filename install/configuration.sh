#!/usr/bin/env bash
# Gives an installation the directories and configuration files with which its programs work at once. What is there
# already belongs to the site and stays as it is. Tests do this by the hundred, so it starts few programs.
set -eu
from="$(dirname "$0")"
to="$1"

# missing FOLDER NAME...: sets "names" to those that aren't there yet.
missing() {
    local name
    names=()
    for name in "${@:2}"; do [ -e "$1/$name" ] || names+=("$name"); done
    [ ${#names[@]} != 0 ]
}

[ -d "$to" ] || install -d "$to"
# The site's own programs belong into lbin, and translations into nls, a folder for each language.
if missing "$to" bin lib lib/new lbin nls sysinfo images; then install -d -m 755 "${names[@]/#/$to/}"; fi
# Jobs and diaries belong to the users who make them. The machine may have a news directory of its own.
if missing "$to" batch diary news; then install -d -m 1777 "${names[@]/#/$to/}"; fi

# Beside the blocks of a report that its reader can open and close.
if missing "$to/images" open.gif close.gif; then install -m 644 "${names[@]/#/$from/images/}" "$to/images"; fi

# Run when an XML report can't be printed. What is to happen then, the site writes into it.
[ -e "$to/bin/printfault" ] || { echo '#!/bin/sh' > "$to/bin/printfault" && chmod 755 "$to/bin/printfault"; }

# The files of "lib" are made in a folder of their own and then moved, so that an interrupted installation leaves no half
# of one. What it has left there is older than what the site may have made since.
new="$to/lib/new"
for left in "$new"/*; do [ ! -e "$left" ] || rm "$left"; done
if missing "$to/lib" printers printcap zorcmnd zorvmt.key zorapi.conf product_name; then
    install -m 644 "${names[@]/#/$from/lib/}" "$new"
fi
# file NAME COMMAND...: holds what the command prints.
file() { [ -e "$to/lib/$1" ] || "${@:2}" > "$new/$1"; }
zero_bytes() { printf '\0%.0s' "$@"; }
# The first user may do everything and registers the others. Without a name he is known by his number. The name that
# his mail bears is for him to add.
users() {
    local me
    me="$(id -un 2>/dev/null || id -u)"
    echo "$me:9:E::"
    if [ -n "${SUDO_USER:-}" ] && [ "$SUDO_USER" != "$me" ]; then echo "$SUDO_USER:9:E::"; fi
}
umask 022
file zorctrl zero_bytes {1..512}  # they mean the defaults
file zoruser users
file forms :  # who may write to it may change the forms of all users
file forms.lok zero_bytes {1..32}
# Every user's programs write to these. Made only when first needed, they would shut out all but their maker.
umask 000
for name in zorutab error.log menu.log formtype; do file "$name" :; done

files=("$new"/*)
[ ! -e "${files[0]}" ] || mv "${files[@]}" "$to/lib"
rmdir "$new"

# Whoever can open the lock can keep the forms from those who administer them. So it is for these alone.
mode="$(stat -c %a "$to/lib/forms")"
chown --reference="$to/lib/forms" "$to/lib/forms.lok" && chmod "${mode//[0-5]/0}" "$to/lib/forms.lok"
