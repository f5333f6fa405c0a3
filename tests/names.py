#!/usr/bin/env python3
"""One name for each thing. Lists the types, aliases and variables of headers that have a namesake in another header:
whoever links both gets one destructor for the two. Also what only one source uses and doesn't keep to itself, as
docs/source/README.md says it should. With a build folder, also what two libraries define."""
import collections
import re
import subprocess
import sys
from pathlib import Path

ROOT = Path(__file__).resolve().parent.parent
# Each program's own, and those that the SQL server has in place of the interpreter's.
MEANT_TWICE = {"uo", "whoami", "yesnoval", "proc", "suberror", "ti_p"}
TYPE = re.compile(r"(?:struct|class|union|enum(?: class)?) (\w+)(?: final)?(?: : .*)? \{")
SHARED = re.compile(r"using (\w+) = |extern [^(]*?(\w+)(?:\[.*\])?;")
FUNCTION = re.compile(r"(?!.*(?:operator|PrintTo| = )|TEST)[^/#}\s][^(]*?([\w:]+)\(.*\{$")


def output(*command):
    return subprocess.run(command, cwd=ROOT, capture_output=True, text=True, check=True).stdout


def source_faults():
    texts = {name: (ROOT / name).read_text() for name in output("git", "ls-files", "*.h", "*.cpp").split()}
    declared = {own for name in texts if name.endswith(".h") for own in re.findall(r"(?:struct|class) (\w+);", texts[name])}
    owners = {}
    for name, text in texts.items():
        inside = []  # the namespaces, outermost first
        for number, line in enumerate(text.splitlines(), 1):
            if opened := re.match(r"namespace ?(.*) \{$", line):
                inside.append(opened[1])
            elif line.startswith("}  // namespace"):
                inside.pop()
            elif name.endswith(".h") and (found := TYPE.match(line) or SHARED.match(line)):
                own = next(filter(None, found.groups()))
                other = owners.setdefault("::".join([*inside, own]), name)
                if other != name and own not in MEANT_TWICE:
                    yield f"{name}:{number}: {own} is also in {other}"
            elif name.endswith(".cpp") and "" not in inside and (found := TYPE.match(line)) and found[1] not in declared:
                yield f"{name}:{number}: {found[1]} belongs into a namespace without a name"
            elif "" in inside and (found := FUNCTION.match(line)) and "::" not in found[1]:
                yield f"{name}:{number}: {found[1]} should be static, and outside the namespace"


def library_faults(build):
    symbols = output("nm", "-g", "--defined-only", *Path(build).resolve().glob("lib*.a"))
    places = collections.Counter(re.findall(r"^\w+ [TDBR] (?:_Z(\d+))?((?!__)\w+)", symbols, re.M))
    for (length, symbol), count in places.items():
        own = symbol[: int(length or len(symbol))]
        if count > 1 and own not in MEANT_TWICE:
            yield f"{own} is defined in two libraries"


faults = [*source_faults(), *(fault for build in sys.argv[1:] for fault in library_faults(build))]
if faults:
    print(*faults, sep="\n")
sys.exit(bool(faults))
