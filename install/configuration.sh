#!/usr/bin/env bash
# Gives an installation the directories and configuration files with which its programs work at once. What is there
# already belongs to the site and stays as it is.
set -eu
from="$(cd "$(dirname "$0")" && pwd)/lib"
to="$1"

directory() { [ -d "$to/$2" ] || install -d -m "$1" "$to/$2"; }
directory 755 ""
directory 755 bin
directory 755 lib
directory 755 lbin     # the site's own programs
directory 755 nls      # translations, a folder for each language
directory 755 sysinfo
directory 755 images
directory 1777 batch   # jobs and diaries belong to the users who make them
directory 1777 diary
directory 1777 news    # unless the machine has a news directory of its own

# file MODE NAME: made from the standard input.
file() { [ -e "$to/lib/$2" ] || { cat > "$to/lib/$2.new" && chmod "$1" "$to/lib/$2.new" && mv "$to/lib/$2.new" "$to/lib/$2"; }; }
for name in printers printcap zorcmnd zorvmt.key zorapi.conf product_name; do file 644 "$name" < "$from/$name"; done
head -c 512 /dev/zero | file 644 zorctrl  # zero bytes mean the defaults

# Run when an XML report can't be printed. What is to happen then, the site writes into it.
[ -e "$to/bin/printfault" ] || { echo '#!/bin/sh' > "$to/bin/printfault" && chmod 755 "$to/bin/printfault"; }

# The first user may do everything and registers the others. Without a name he is known by his number. The name that
# his mail bears is for him to add.
me="$(id -un 2>/dev/null || id -u)"
{
    echo "$me:9:E::"
    if [ -n "${SUDO_USER:-}" ] && [ "$SUDO_USER" != "$me" ]; then echo "$SUDO_USER:9:E::"; fi
} | file 644 zoruser

# Every user's programs write to these. Made only when first needed, they would shut out all but their maker.
for name in zorutab error.log menu.log formtype; do file 666 "$name" < /dev/null; done
head -c 32 /dev/zero | file 666 forms.lok

# Who may write to it may change the forms of all users.
file 644 forms < /dev/null

# Beside the blocks of a report that its reader can open and close.
for name in open.gif close.gif; do [ -e "$to/images/$name" ] || install -m 644 "$from/../images/$name" "$to/images"; done
