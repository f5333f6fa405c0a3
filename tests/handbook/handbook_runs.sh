#!/usr/bin/env bash
# Holds the handbook and README.md against the programs of the installation that TALVEN names: the examples, the lists
# of statements and of functions, and the links. With pages, only their examples and links.
#   handbook_runs.sh [PAGE.md ...]
#
# The words behind a block's opening fence say what becomes of it:
#   spl             A program. It compiles with just the reports that it states, and is run if it states output: see
#                   ../support/stated_results.sh. Statements without a routine are put into PROCEDURE main.
#   spl sample      The same behind #include "files.inc".
#   spl detail      Statements in the DETAIL of a screen, behind the same include.
#   spl dictionary  Compiled with the dictionary that ZORDICT names.
#   enq             An enquiry. It is run in batch, or with -l if it states rows.
#   console         Lines that begin with "$ " are run by a shell without a terminal. The others are all that these
#                   print; "..." stands for any lines.
#   sh run          Commands that end with 0 in a shell of their own. /srv/firm and the home directory are the folders
#                   firm and home of the page.
#   form, sh, text  Not checked: the form of a statement, commands, anything else.
# A further word with a dot is the name under which the block is saved: "spl stock.spl", "spl stock.inc" (which is not
# compiled by itself), "text prices.csv". Other examples are named after their line in the page, and reports about
# them count the page's lines. A block without a mark must not look like a program.
#
# The examples of a page run in their order in one folder, a copy of the sample with its data and ZORDICT=firm. A page
# that holds <!-- examples: empty folder --> starts with nothing.
set -u
here=$(cd "$(dirname "$0")" && pwd)
root=${here%/tests/handbook}
pages=()
for page in "$@"; do pages+=("$(realpath "$page")"); done
. "$here/../support/stated_results.sh"
TMPDIR=/var/tmp . "$here/../support/script_checks.sh"  # recovery passes over /tmp
export PATH=$TALVEN/bin:$PATH PYTHONDONTWRITEBYTECODE=1

# The steps that examples.py writes into each page's script.
compile() { compiles_as_stated "$@" || failed=1; }
run() { [ ! -e "$1.op6" ] || prints_as_stated "$1.spl" zorspl -b "$1" || failed=1; }
enquire() {
    read_stated "$1.enq"
    if [ -n "$stated_output" ]; then
        prints_as_stated "$1.enq" zorsql -l "$1" || failed=1
    else
        said=$(zorsql -b "$1" < /dev/null 2>&1) || { echo "$1.enq: $said"; failed=1; }
    fi
}
converse() { # COMMANDS OUTPUT: in this shell, so that cd and export last
    set +u
    . "$1" < /dev/null > "$2.got" 2>&1
    set -u
    "$here/examples.py" --match "$2" "$2.got" || failed=1
}
obey() { # COMMANDS
    if (export HOME=$folder/home && eval "${1//\/srv\/firm/$folder\/firm}") < /dev/null > obeyed 2>&1; then return; fi
    printf '%s\nfails:\n' "$1"
    cat obeyed
    failed=1
}

try_page() { # SCRIPT
    failed=0
    echo "--- ${1##*/} was broken off" > "$1.failed"  # stays when a step ends this shell
    folder=$1.folder
    mkdir "$folder" && cd "$folder" || exit 1
    . "$1" > "$1.said" 2>&1
    if [ $failed -eq 0 ]; then rm "$1.failed"; else { echo "--- $page"; cat "$1.said"; } > "$1.failed"; fi
}

"$root/examples/run" sample > messages 2>&1 < /dev/null || { cat messages; exit 1; }
"$here/references.py" "${pages[@]}" || failed=1
"$here/examples.py" "$work" "${pages[@]}" || failed=1
started=0 side_by_side=4
for script in "$work"/*.steps; do
    [ -e "$script" ] || continue
    [ $((started++)) -lt $side_by_side ] || wait -n
    try_page "$script" &
done
wait
if compgen -G "*.failed" > /dev/null; then cat ./*.failed; failed=1; fi
exit $failed
