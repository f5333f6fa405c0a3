#!/usr/bin/env bash
# Installs those Debian packages that this machine lacks. An argument names a list in packages/, or else one package:
#   packages.sh build          what building and running the programs needs
#   packages.sh build tests    and what the tests need
#   packages.sh gawk           the peer of a benchmark
set -eu
cd "$(dirname "$0")/packages"
missing=()
for name in $(for word; do if [ -f "$word.txt" ]; then cat "$word.txt"; else echo "$word"; fi; done); do
    [ "$(dpkg-query -W -f '${db:Status-Status}' "$name" 2>/dev/null)" = installed ] || missing+=("$name")
done
[ ${#missing[@]} -gt 0 ] || exit 0
as_root=()
if [ "$(id -u)" != 0 ]; then
    command -v sudo > /dev/null || { echo "Let root install these packages first: ${missing[*]}"; exit 1; }
    as_root=(sudo)
fi
export DEBIAN_FRONTEND=noninteractive
"${as_root[@]}" apt-get update -q
"${as_root[@]}" apt-get install -y -q --no-install-recommends "${missing[@]}"
