#!/usr/bin/env bash
# Mail without a screen, between real users and against Python's mail modules. It has mounts and a network of its own,
# and so takes root.
[ -n "${TALVEN:-}" ] && [ "$(id -u)" = 0 ] || exit 77
exec unshare --mount --net python3 "$(dirname "$0")/delivery.py" "$@"
