#!/usr/bin/env python3
"""Seeded random EXTRACT and SELECT loops whose bodies use the files that they read, directly, in routines, in a library
and in called programs, against a model of what the handbook promises of loops.

    random_loops.py [PROGRAMS]

TALVEN names the installation; SEED is the first program's.
"""
import copy
import os
import random
import subprocess
import sys
import tempfile

FILES = """FIELD k PIC 999 FIELD g PIC 9 FIELD v PIC 999 FIELD c PIC 9
OBJECT t TYPE TYPE_OF_T FILE "t" RECORD k g v END-RECORD KEY k UNIQUE KEY g k
OBJECT u TYPE INDEXED FILE "u" RECORD c g END-RECORD KEY c UNIQUE
"""
# What a library and a called program do with the same file, through an object of their own.
STEPS = """  IF what = 1 GET t KEY IS n LOCK ON ERROR 111 ELSE DELETE t END-ON END-IF
  IF what = 2 SET k = n SET g = n % 3 + 1 SET v = 7 INSERT t ON ERROR 100 END-ON END-IF
  IF what = 3 SET v = 0 EXTRACT t ON INDEX 2 BEFORE g SET v += 1 END-EXTRACT END-IF
"""
LIBRARY = FILES + "PROCEDURE shared EXPORT PARAMETERS what PIC 9 n PIC 999\n" + STEPS + "END-PROCEDURE\n"
CALLED = FILES + "PROCEDURE main PARAMETERS what PIC 9 n PIC 999\n" + STEPS + "END-PROCEDURE\n"
KEYS = [("k",), ("g", "k")]  # of `t`
GROUPS = {1: 1, 2: 2, 3: 3, 4: 2}  # `u`
MOST_STEPS = 400
QUOTED = '"called"'


class Stop(Exception):
    """The run ends with error 10002."""


class TooLong(Exception):
    """A loop that meets its own changes again and again, as the handbook says of EXTRACT."""


class Left(Exception):
    def __init__(self, how):
        self.how = how  # BREAK or CONTINUE


class Loop:
    """A running loop: where it stands, in the order of its key, and which record the program sees."""

    def __init__(self, kind, index, backwards):
        self.kind, self.index, self.backwards = kind, index, backwards
        self.place = None  # behind this key, or before it when `beside`
        self.beside = False
        self.read = self.shown = None
        self.own_place = None
        self.broken = False  # a SELECT that was moved
        self.done = set()


class Model:
    def __init__(self, kind):
        self.kind = kind
        self.records, self.number, self.loops = {}, 0, []
        self.fields = dict(k=0, g=0, v=0, c=0)
        self.current = None  # of `t`: number and values as read
        self.printed, self.steps = [], 0

    def key(self, record, index):
        return tuple(record[name] for name in KEYS[index - 1])

    def find(self, k):
        return next((number for number, record in self.records.items() if record["k"] == k), None)

    def take(self, number):
        self.current = number
        self.fields.update(self.records[number])

    # --- the statements of a body

    def run(self, body):
        for step in body:
            self.steps += 1
            if self.steps > MOST_STEPS:
                raise TooLong
            getattr(self, step[0])(*step[1:])

    def note(self, name):
        self.printed.append(f"{name} " + " ".join(str(self.fields[field]) for field in "kgv"))

    def set(self, field, value):
        self.fields[field] = value

    def add(self, field, value):
        self.fields[field] += value

    def leave(self, how, rest):
        if self.fields["v"] % 5 == rest:
            raise Left(how)

    def insert(self):
        if self.loops and self.loops[-1].kind == "SELECT":
            self.loops[-1].broken = True
        self.current = None
        if self.find(self.fields["k"]) is not None:
            self.printed.append("no insert")
            return
        self.number += 1
        self.records[self.number] = {field: self.fields[field] for field in "kgv"}
        for loop in self.loops:
            loop.done.add(self.number)
        if self.kind == "MEMORY":
            self.current = self.number

    def update(self):
        record = self.records.get(self.current)
        other = self.find(self.fields["k"])
        if record is None or other not in (None, self.current):
            self.printed.append("no update")
            return
        before = dict(record)
        record.update({field: self.fields[field] for field in "kgv"})
        for loop in self.loops:
            if loop.kind == "SELECT" and loop.shown == self.current:
                if self.key(before, loop.index) != self.key(record, loop.index):
                    loop.done.add(self.current)

    def delete(self):
        if self.current not in self.records:
            self.printed.append("no delete")
            return
        del self.records[self.current]
        self.current = None

    def get(self, k):
        number = self.find(k)
        if number is None:
            self.fields["k"], self.current = k, None
            self.printed.append("no record")
            return
        self.take(number)
        if self.loops:
            loop = self.loops[-1]
            if number == loop.shown:
                loop.place, loop.beside, loop.broken = loop.own_place, False, False
            elif loop.kind == "SELECT":
                loop.broken = True
            else:
                loop.place, loop.beside = self.key(self.records[number], loop.index), False

    def position(self, k):
        self.fields["k"], self.current = k, None
        if self.loops:
            loop = self.loops[-1]
            if loop.kind == "SELECT":
                loop.broken = True
            elif loop.index == 1:
                loop.place, loop.beside = (k,), True

    def get_u(self, c):
        if c in GROUPS:
            self.fields.update(c=c, g=GROUPS[c])
        else:
            self.fields["c"] = c

    def routine(self, name, body):
        self.run(body)

    def elsewhere(self, how, what, n):
        number = self.find(n)
        if what == 1 and number is not None:
            del self.records[number]
        if what == 2 and number is None:
            if any(loop.own_place and loop.own_place[-1] == n for loop in self.loops):
                raise TooLong  # whether it comes once more is nowhere promised
            self.number += 1
            self.records[self.number] = dict(k=n, g=n % 3 + 1, v=7)

    # --- loops

    def next(self, loop):
        """The number of the next record; a SELECT that was moved ends the run."""
        if loop.broken:
            raise Stop
        ahead = []
        for number, record in self.records.items():
            key = self.key(record, loop.index)
            if number in loop.done:
                continue
            if loop.place is None or (key < loop.place if loop.backwards else
                                      key >= loop.place if loop.beside else key > loop.place):
                ahead.append((key, number))
        if not ahead:
            return None
        key, number = max(ahead) if loop.backwards else min(ahead)
        loop.place, loop.own_place, loop.beside, loop.read = key, key, False, number
        return number

    def sections(self, sections, changed):
        for field, body in sections:
            if changed(field):
                self.run(body)

    def extract(self, index, start, way, condition, before, after, body):
        loop = Loop("EXTRACT", index, way.startswith("PREVIOUS"))
        at_start = dict(self.fields)
        if start is not None:
            loop.place, loop.beside = (start,), True
            if loop.backwards:
                loop.place = (start, 1000)  # from the last record that has the key
            self.fields[KEYS[index - 1][0]] = start
        self.loops.append(loop)
        self.current = None
        last, read = None, None
        try:
            while (number := self.next(loop)) is not None:
                record = dict(self.records[number])
                if "SAME" in way and self.key(record, index)[0] != start:
                    break
                read = record
                if condition is not None and record["v"] % 3 == condition:
                    continue
                try:
                    if last:
                        self.current = None
                        try:
                            self.sections(after, lambda field: last[field] != record[field])
                        except Left as left:
                            if left.how == "BREAK":
                                raise
                        # what a section has moved moves only the loop
                    moved = loop.place != loop.own_place or loop.beside
                    self.fields.update(record)
                    self.current = None if last and moved else number
                    loop.shown = number
                    previous, last = last, record
                    self.sections(before, lambda field: not previous or previous[field] != record[field])
                    self.run(body)
                except Left as left:
                    if left.how == "BREAK":
                        return
            self.current = None
            if last:
                try:
                    self.sections(after, lambda field: True)
                except Left:
                    pass
                self.fields.update(read)
                self.current = None
            else:
                self.fields = at_start
        finally:
            self.loops.pop()

    def select(self, order, least, before, after, body):
        index = {"k": 1, "g, k": 2}.get(order, 0)
        loop = Loop("SELECT", index or 1, False)
        self.loops.append(loop)
        self.current = None
        rows = sorted(self.records.items(), key=lambda entry: (entry[1]["v"], entry[1]["k"]))
        rows = [(number, dict(record)) for number, record in rows if record["k"] >= least]
        last = None
        try:
            while True:
                if index:
                    number = self.next(loop)
                    while number is not None and self.records[number]["k"] < least:
                        number = self.next(loop)
                    if number is None:
                        break
                    record = dict(self.records[number])
                elif not rows:
                    break
                else:
                    number, record = rows.pop(0)
                try:
                    if last:
                        self.current = None
                        try:
                            self.sections(after, lambda field: last[field] != record[field])
                        except Left as left:
                            if left.how == "BREAK":
                                raise
                    self.fields.update(record)
                    self.current = number if index and not loop.broken else None
                    loop.shown = number
                    previous, last = last, record
                    self.sections(before, lambda field: not previous or previous[field] != record[field])
                    self.run(body)
                except Left as left:
                    if left.how == "BREAK":
                        return
            self.current = None
            if last:
                try:
                    self.sections(after, lambda field: True)
                except Left:
                    pass
        finally:
            self.loops.pop()


class Writer:
    """Random statements, and their text."""

    def __init__(self, seed, kind):
        self.kind = kind  # of `t`; what lies in memory is the program's own
        self.random, self.names, self.routines = random.Random(seed), 0, []

    def name(self):
        self.names += 1
        return f"{self.names}"

    def body(self, depth):
        pick = self.random
        steps = [("note", self.name())]
        for _ in range(pick.choice([0, 1, 1, 2, 3])):
            steps += self.step(depth)
        return steps

    def step(self, depth):
        pick, k, form = self.random, self.random.randint(1, 24), self.random.random()
        if form < 0.1:
            return [("set", "g", pick.randint(1, 4))]
        if form < 0.2:
            return [("get_u", pick.randint(1, 5))]
        if form < 0.3:
            return [("add", "v", pick.randint(1, 4)), ("update",)]
        if form < 0.35:
            return [("set", *pick.choice([("g", pick.randint(1, 4)), ("k", k)])), ("update",)]
        if form < 0.42:
            return [("delete",)]
        if form < 0.5:
            return [("set", "k", k), ("insert",)]
        if form < 0.56:
            return [("get", k)]
        if form < 0.58:
            return [("position", k)]
        if form < 0.65:
            return [("leave", pick.choice(["BREAK", "CONTINUE"]), pick.randrange(5))]
        if (form < 0.8 or depth == 0) and self.kind == "MEMORY":
            return []
        if form < 0.8 or depth == 0:
            return [("elsewhere", pick.choice(["DO", "DO", "DO", "CALL"]), pick.randint(1, 3), k)]
        inner = self.loop(depth - 1)
        return [inner if pick.random() < 0.6 else ("routine", f"r{self.name()}", [inner])]

    def groups(self, depth):
        return [(self.random.choice("gg"), self.body(depth))] if self.random.random() < 0.3 else []

    def loop(self, depth):
        pick, index = self.random, self.random.choice([1, 2])
        groups = self.groups(0), self.groups(0)
        if pick.random() < 0.4:
            order, least = pick.choice(["k", "g, k", "g, k", "v, k"]), pick.choice([0, 0, 5])
            return "select", order, least, *groups, self.body(depth)
        start = None if pick.random() < 0.5 else pick.randint(1, 3 if index == 2 else 24)
        way = pick.choice(["NEXT", "NEXT", "PREVIOUS"]) + " SAME g" * (index == 2 and start is not None)
        return "extract", index, start, way, pick.choice([None, None, 0, 1]), *groups, self.body(depth)

    def text(self, step):
        kind, *rest = step
        if kind == "note":
            return f'MESSAGE "{rest[0]} " str(k) " " str(g) " " str(v)'
        if kind in ("set", "add"):
            return f"SET {rest[0]} {'+' * (kind == 'add')}= {rest[1]}"
        if kind == "leave":
            return f"IF v % 5 = {rest[1]} {rest[0]} END-IF"
        if kind in ("insert", "update", "delete"):
            return f'{kind.upper()} t ON ERROR MESSAGE "no {kind}" END-ON'
        if kind == "get":
            return f'GET t KEY IS {rest[0]} ON ERROR 111 MESSAGE "no record" END-ON'
        if kind == "position":
            return f"POSITION t KEY IS {rest[0]}"
        if kind == "get_u":
            return f"GET u KEY IS {rest[0]} ON ERROR 111 END-ON"
        if kind == "elsewhere":
            return f"{rest[0]} {dict(DO='shared', CALL=QUOTED)[rest[0]]} PARAMETERS {rest[1]} {rest[2]}"
        if kind == "routine":
            self.routines.append(f"PROCEDURE {rest[0]}\n{self.lines(rest[1])}END-PROCEDURE\n")
            return f"DO {rest[0]}"
        if kind == "extract":
            index, start, way, condition, before, after, body = rest
            head = f"EXTRACT t ON INDEX {index}" + f" KEY IS {start}" * (start is not None) + f" {way}"
            head += f" WHERE v % 3 <> {condition}" * (condition is not None)
        else:
            order, least, before, after, body = rest
            forced = {"k": " ON INDEX 1", "g, k": " ON INDEX 2"}.get(order, "")  # or it might be sorted
            head = f"SELECT * FROM t{forced} WHERE k >= {least} ORDER BY {order}"
        sections = "".join(f"\n {name} {field}\n{self.lines(steps)}"
                           for name, groups in (("BEFORE", before), ("AFTER", after)) for field, steps in groups)
        return f"{head}{sections}\n DETAIL\n{self.lines(body)}END-{kind.upper()}"

    def lines(self, body):
        return "".join(self.text(step) + "\n" for step in body)


def program(seed, kind):
    """The text of a program, and what it prints."""
    writer, model, parts, ends = Writer(seed, kind), Model(kind), [], False
    pick = writer.random
    for k in pick.sample(range(1, 25), 9):
        parts += [("set", "k", k), ("set", "g", pick.randint(1, 3)), ("set", "v", pick.randint(0, 20)), ("insert",)]
    model.run(parts)
    while len(parts) < 60 and not ends:
        part, trial = [("note", writer.name()), writer.loop(2)], copy.deepcopy(model)
        trial.steps = 0
        try:
            trial.run(part)
        except TooLong:
            continue
        except Stop:
            if pick.random() < 0.8:
                continue  # or no program would be long
            ends = True
        model = trial
        parts += part
    main = writer.lines(parts)
    text = 'LINK "library"\n' + FILES + "".join(writer.routines)
    text += "PROCEDURE main\nOPEN t TRUNCATE PERMANENT OPEN u TRUNCATE PERMANENT\n"
    text += "".join(f"SET c = {c} SET g = {g} INSERT u\n" for c, g in GROUPS.items())
    return text + "SET c = 0\n" + main + "END-PROCEDURE\n", model.printed, ends


def run(work, command, *arguments):
    done = subprocess.run([f"{os.environ['TALVEN']}/bin/{command}", *arguments], cwd=work, text=True, timeout=60,
                          stdin=subprocess.DEVNULL, stdout=subprocess.PIPE, stderr=subprocess.STDOUT)
    if command == "zorcmp" and done.returncode != 0:
        sys.exit(f"{arguments[-1]} doesn't compile:\n{done.stdout[-2000:]}")
    return done.stdout


def check(seed, kind):
    text, expected, ends = program(seed, kind)
    with tempfile.TemporaryDirectory() as work:
        for name, source in ("library", LIBRARY), ("called", CALLED), ("loops", text):
            with open(f"{work}/{name}.spl", "w") as file:
                file.write(source.replace("TYPE_OF_T", kind))
            run(work, "zorcmp", "-lnw", name)
        printed = [" ".join(line.split()) for line in run(work, "zorspl", "-b", "loops").splitlines()]
    report = printed.index("*** I/O ERROR ***") if "*** I/O ERROR ***" in printed else len(printed)
    ended = any("10002" in line for line in printed[report:])
    for number, wanted in enumerate(expected):
        got = printed[number] if number < report else "the end"
        if got != wanted:
            where = "\n".join(printed[max(number - 5, 0):number + 12])
            print(text)
            sys.exit(f"seed {seed}, message {number + 1}: {got}, not {wanted}\n{where}")
    if report != len(expected) or ended != ends:
        print(text)
        sys.exit(f"seed {seed}: it ends otherwise\n" + "\n".join(printed[report - 3:][:12]))


def main():
    if not os.environ.get("TALVEN"):
        sys.exit(77)
    first = int(os.environ.get("SEED", 1))
    for seed in range(first, first + int(sys.argv[1] if len(sys.argv) > 1 else 6)):
        check(seed, "MEMORY" if seed % 4 == 0 else "INDEXED")


main()
