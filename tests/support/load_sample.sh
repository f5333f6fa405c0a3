#!/usr/bin/env bash
# Makes the folder that tests copy: the sample's sources, its programs, its data and the dictionary "firm".
#   load_sample.sh INSTALLATION FOLDER
set -eu
examples=$(cd "$(dirname "$0")/../../examples" && pwd)
unset DISPLAY "${!ZOR@}"
export TALVEN=$1 PATH=$1/bin:$PATH
rm -rf "$2"
mkdir "$2"
cd "$2"
cp "$examples"/*.spl "$examples"/*.inc "$examples"/*.csv .
quietly() { said=$("$@" 2>&1 < /dev/null) || { echo "$said"; exit 1; }; }
for source in *.spl; do quietly zorcmp -ln "$source"; done
quietly zorspl -b order_book
quietly zordict create firm
quietly zordict load firm month_end.op6
