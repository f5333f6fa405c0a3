"""What the tests of random programs share: they run TALVEN's programs, and go from seed to seed."""
import os
import subprocess
import sys


def run(work, command, *arguments):
    environment = dict(os.environ)
    if server := environment.get("ZORSERVER"):
        environment["ZORSERVER"] = f"{server}:{work}"
    done = subprocess.run([f"{environment['TALVEN']}/bin/{command}", *arguments], cwd=work, text=True, timeout=60,
                          env=environment, stdin=subprocess.DEVNULL, stdout=subprocess.PIPE, stderr=subprocess.STDOUT)
    if command == "zorcmp" and done.returncode != 0:
        sys.exit(f"{arguments[-1]} doesn't compile:\n{done.stdout[-2000:]}")
    return done.stdout


def seeds():
    """As many as the command line says, from SEED on."""
    if not os.environ.get("TALVEN"):
        sys.exit(77)
    first = int(os.environ.get("SEED", 1))
    return range(first, first + int(sys.argv[1] if len(sys.argv) > 1 else 6))
