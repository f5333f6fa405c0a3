#!/usr/bin/env python3
"""Seeded random EXTRACT and SELECT loops whose bodies use the files that they read, directly, in routines, in a library
and in called programs, against a model of what the handbook promises of loops.

    random_loops.py [PROGRAMS]

TALVEN names the installation; SEED is the first program's. With ZORSERVER=HOST the files are on that file server.
"""
import copy
import os
import random
import subprocess
import sys
import tempfile

FILES = """FIELD k PIC 999 TYPE ZONED FIELD g PIC 9 TYPE ZONED FIELD v PIC 999 TYPE ZONED FIELD c PIC 9
OBJECT t TYPE KIND FILE "t" RECORD k g v END-RECORD KEYS
OBJECT u TYPE INDEXED FILE "u" RECORD c g END-RECORD KEY c UNIQUE
"""
KEYS = "KEY k UNIQUE KEY g"  # of `t`, unless it is a text file
# What a library and a called program do with the same file, through an object of their own.
KEYED_STEPS = """  IF what = 1 GET t KEY IS n LOCK ON ERROR 111 ELSE DELETE t END-ON END-IF
  IF what = 4 GET t KEY IS n LOCK ON ERROR 111 ELSE SET v += 1 UPDATE t END-ON END-IF
"""
STEPS = """  IF what = 2 SET k = n SET g = n % 3 + 1 SET v = 7 INSERT t ON ERROR 100 END-ON END-IF
  IF what = 3 SET v = 0 EXTRACT t BEFORE g SET v += 1 END-EXTRACT END-IF
"""
OTHERS = {"library": "PROCEDURE shared EXPORT", "called": "PROCEDURE main"}
GROUPS = {1: 1, 2: 2, 3: 3, 4: 2}  # `u`
ORDERS = {"k": 1, "g": 2, "": 0, "v, k": None}  # of SELECT, and the key that brings them; none: it sorts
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

    def __init__(self, kind, index, backwards=False, locks=False):
        self.kind, self.index, self.backwards, self.locks = kind, index, backwards, locks
        self.place = None  # behind this key, or before it when `beside`
        self.beside = False
        self.shown = None
        self.own_place = self.own_k = None
        self.broken = False  # a SELECT that was moved
        self.left = False  # its object was used since the last record was read
        self.replaced = {}  # what was read into its row: the values before and after
        self.done = {}  # the first keys of records that don't come any more


class Model:
    def __init__(self, kind):
        self.kind = kind
        self.records, self.arrivals, self.loops = {}, {}, []
        self.fields = dict(k=0, g=0, v=0, c=0)
        self.current = self.known = None  # of `t`: number, and values as read
        self.locked = False
        self.printed, self.steps, self.arrived = [], 0, 0

    def key(self, number, index):
        """Equal ones of an indexed file stand in the order of their numbers, in memory in that of their arrival."""
        if index == 0:
            return (number,)
        record = self.records[number]
        if index == 1:
            return (record["k"],)
        return record["g"], self.arrivals[number] if self.kind == "MEMORY" else number

    def find(self, k):
        return next((number for number, record in self.records.items() if record["k"] == k), None)

    def read(self, values, by=None):
        """Into the fields. A loop remembers what that replaces in its row."""
        for loop in self.loops:
            for field, value in values.items():
                if loop is not by:
                    before, read = loop.replaced.get(field, (None, None))
                    now = self.fields[field]
                    loop.replaced[field] = (before if now == read else now, value)
        self.fields.update(values)

    def put_back(self, loop):
        """Before a section: what was read since the row came, but not what was assigned."""
        for field, (before, read) in loop.replaced.items():
            if self.fields[field] == read:
                self.fields[field] = before
        loop.replaced = {}

    def take(self, number, record, locked=False, by=None):
        self.current, self.known, self.locked = number, dict(record), locked
        self.read(record, by)

    def put(self, record):
        """A new record; its number."""
        self.arrived += 1
        number = self.arrived
        if self.kind == "INDEXED":
            number = next(free for free in range(1, len(self.records) + 2) if free not in self.records)
        self.records[number], self.arrivals[number] = record, self.arrived
        return number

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
        if self.loops:
            self.loops[-1].left = True
            self.loops[-1].broken |= self.loops[-1].kind == "SELECT"
        self.current = None
        if self.kind != "TEXT" and self.find(self.fields["k"]) is not None:
            self.printed.append("no insert")
            return
        record = {field: self.fields[field] for field in "kgv"}
        number = self.put(record)
        for loop in self.loops:
            loop.done[number] = record["k"]
        if self.kind == "MEMORY":
            self.take(number, record)

    def has_current(self):
        """Not so when another record has taken its number."""
        return self.current in self.records and self.records[self.current]["k"] == self.known["k"]

    def merged(self):
        """The current record with what the program has changed; none when that was changed elsewhere, too, unless it
        holds the lock."""
        now, result = self.records[self.current], {}
        for field in "kgv":
            mine, old = self.fields[field], self.known[field]
            if old not in (mine, now[field]) and not self.locked:
                return None
            result[field] = now[field] if mine == old else mine
        return result

    def update(self):
        record = self.merged() if self.has_current() else None
        if record is None or self.find(record["k"]) not in (None, self.current):
            self.printed.append("no update")
            return
        before = [self.key(self.current, index) for index in (0, 1, 2)]
        if record["g"] != self.records[self.current]["g"]:
            self.arrived += 1
            self.arrivals[self.current] = self.arrived
        self.records[self.current] = record
        self.known, self.locked = {field: self.fields[field] for field in "kgv"}, False
        for loop in self.loops:
            if loop.kind == "SELECT" and loop.shown == self.current:
                if before[loop.index] != self.key(self.current, loop.index):
                    loop.done[self.current] = record["k"]
            if self.current in loop.done:
                loop.done[self.current] = record["k"]

    def delete(self):
        if not self.has_current():
            self.printed.append("no delete")
            return
        del self.records[self.current]
        for loop in self.loops:
            loop.done.pop(self.current, None)
        self.current = None

    def get(self, k):
        if self.loops:
            self.loops[-1].left = True
        number = self.find(k)
        if number is None:
            self.read({"k": k})
            self.current = None
            self.printed.append("no record")
            return
        self.take(number, self.records[number])
        if self.loops:
            loop = self.loops[-1]
            if number == loop.shown:
                loop.place, loop.beside, loop.broken = loop.own_place, False, False
            elif loop.kind == "SELECT":
                loop.broken = True
            else:
                loop.place, loop.beside = self.key(number, loop.index), False

    def position(self, k):
        self.read({"k": k})
        self.current = None
        if self.loops:
            loop = self.loops[-1]
            loop.left = True
            if loop.kind == "SELECT":
                loop.broken = True
            elif loop.index == 1:
                loop.place, loop.beside = (k,), True

    def get_u(self, c):
        if c in GROUPS:
            self.read(dict(c=c, g=GROUPS[c]))
        else:
            self.fields["c"] = c

    def routine(self, name, body):
        self.run(body)

    def elsewhere(self, how, what, n):
        if how == "CALL":  # closes the files
            self.locked = False
            for loop in self.loops:
                loop.left = True
        number = None if self.kind == "TEXT" else self.find(n)
        if what == 1 and number is not None:
            del self.records[number]
        if what == 2 and number is None:
            number = self.put(dict(k=n, g=n % 3 + 1, v=7))
            if any(n in (loop.own_k, loop.done.get(number)) for loop in self.loops):
                raise TooLong  # whether it comes once more is nowhere promised
        if what == 4 and number is not None:
            self.records[number]["v"] += 1

    # --- loops

    def next(self, loop):
        """The number of the next record; a SELECT that was moved ends the run."""
        if loop.broken:
            raise Stop
        ahead = []
        for number, record in self.records.items():
            key = self.key(number, loop.index)
            if loop.done.get(number) == record["k"]:
                continue
            if loop.place is None or (key < loop.place if loop.backwards else
                                      key >= loop.place if loop.beside else key > loop.place):
                ahead.append((key, number))
        if not ahead:
            return None
        key, number = max(ahead) if loop.backwards else min(ahead)
        loop.place, loop.own_place, loop.own_k = key, key, self.records[number]["k"]
        loop.beside = loop.left = False
        return number

    def sections(self, sections, changed):
        for field, body in sections:
            if changed(field):
                self.put_back(self.loops[-1])
                self.run(body)

    def end_groups(self, after, changed):
        """The sections behind a group, which have no current record. False after a BREAK."""
        self.current = None
        try:
            self.sections(after, changed)
        except Left as left:
            return left.how != "BREAK"
        return True

    def process(self, number, record, last, before, body):
        """False after a BREAK."""
        loop = self.loops[-1]
        self.take(number, record, loop.locks, loop)
        loop.replaced = {}
        try:
            self.sections(before, lambda field: not last or last[field] != record[field])
            self.put_back(loop)
            self.run(body)
        except Left as left:
            return left.how != "BREAK"
        return True

    def extract(self, index, start, way, locks, condition, before, after, body):
        loop = Loop("EXTRACT", index, way.startswith("PREVIOUS"), locks)
        at_start = dict(self.fields)
        if start is not None:
            loop.place, loop.beside = (start,), True
            if loop.backwards:
                loop.place = (start, 10 ** 9)  # from the last record that has the key
            self.read({"kg"[index - 1]: start})
        self.loops.append(loop)
        self.current = None
        last = read = None
        try:
            while (number := self.next(loop)) is not None:
                record = dict(self.records[number])
                if "SAME" in way and record["g"] != start:
                    break
                if "DIFFERENT" in way and last and record["g"] == last["g"]:
                    continue
                read = record
                if condition is not None:  # which sees the record in the fields
                    fields = {field: self.fields[field] for field in "kgv"}
                    self.read(record, loop)
                    self.read(fields, loop)
                    if record["v"] % 3 == condition:
                        continue
                if last and not self.end_groups(after, lambda field: last[field] != record[field]):
                    return
                moved = last and (loop.place != loop.own_place or loop.beside)
                if last and locks and loop.left and not moved and self.records.get(number) != record:
                    raise TooLong  # it is looked for anew, behind groups that have ended
                loop.shown = number
                if not self.process(None if moved else number, record, last, before, body):
                    return
                last = record
            self.current = None
            if last:
                self.end_groups(after, lambda field: True)
                self.read(read, loop)
                self.current = None
            else:
                self.read({field: at_start[field] for field in "kgv"}, loop)
        finally:
            self.loops.pop()

    def select(self, order, locks, least, before, after, body):
        index = ORDERS[order]
        loop = Loop("SELECT", index or 0, locks=locks)
        self.loops.append(loop)
        self.current = None
        rows = sorted(self.records.items(), key=lambda entry: (entry[1]["v"], entry[1]["k"]))
        rows = [(number, dict(record)) for number, record in rows if record["k"] >= least]
        last = None
        try:
            while True:
                if index is not None:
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
                if last and not self.end_groups(after, lambda field: last[field] != record[field]):
                    return
                lost = index is None or loop.broken
                lost = lost or (locks and loop.left and self.records.get(number) != record)
                loop.shown = number
                if not self.process(None if lost else number, record, last, before, body):
                    return
                last = record
            read_by_body = self.current, self.known, self.locked
            if last:
                self.end_groups(after, lambda field: True)
            if index is not None:
                self.current = None
            elif self.current is None:  # the rows come from the sort
                self.current, self.known, self.locked = read_by_body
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
        if form < 0.28:
            return [("set", "k", k), ("insert",)]
        if form < 0.35:
            return [("leave", pick.choice(["BREAK", "CONTINUE"]), pick.randrange(5))]
        if form < 0.58 and self.kind != "TEXT":
            return pick.choice([
                [("add", "v", pick.randint(1, 4)), ("update",)], [("add", "v", pick.randint(1, 4)), ("update",)],
                [("set", *pick.choice([("g", pick.randint(1, 4)), ("k", k)])), ("update",)],
                [("delete",)], [("get", k)], [("get", k)], [("position", k)]])
        if form < 0.8 or depth == 0:
            what = pick.choice({"MEMORY": [0], "TEXT": [2, 3], "INDEXED": [1, 2, 3, 4]}[self.kind])
            return [("elsewhere", pick.choice(["DO", "DO", "DO", "CALL"]), what, k)] if what else []
        inner = self.loop(depth - 1)
        return [inner if pick.random() < 0.6 else ("routine", f"r{self.name()}", [inner])]

    def groups(self, depth):
        return [("g", self.body(depth))] if self.random.random() < 0.3 else []

    def loop(self, depth):
        pick, locks = self.random, self.kind != "TEXT" and self.random.random() < 0.3
        groups = self.groups(0), self.groups(0)
        if pick.random() < 0.4:
            order = pick.choice(["", "v, k"] if self.kind == "TEXT" else ["k", "g", "g", "v, k"])
            return "select", order, locks and order != "v, k", pick.choice([0, 0, 5]), *groups, self.body(depth)
        index = 0 if self.kind == "TEXT" else pick.choice([1, 2])
        start = None if index == 0 or pick.random() < 0.5 else pick.randint(1, 3 if index == 2 else 24)
        way = pick.choice(["NEXT", "NEXT", "PREVIOUS"]) if index else ""
        if index == 2 and start is not None:
            way += pick.choice([" SAME g", " SAME g", " DIFFERENT g"])
        return "extract", index, start, way, locks, pick.choice([None, None, 0, 1]), *groups, self.body(depth)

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
            index, start, way, locks, condition, before, after, body = rest
            head = "EXTRACT t" + f" ON INDEX {index}" * (index > 0) + f" KEY IS {start}" * (start is not None)
            head += f" {way}" + f" WHERE v % 3 <> {condition}" * (condition is not None) + " LOCK" * locks
        else:
            order, locks, least, before, after, body = rest
            forced = f" ON INDEX {ORDERS[order]}" * bool(ORDERS[order])  # or it might be sorted
            head = f"SELECT * FROM t{forced} WHERE k >= {least}" + f" ORDER BY {order}" * bool(order)
            head += " FOR UPDATE" * locks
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
    environment = dict(os.environ)
    if server := environment.get("ZORSERVER"):
        environment["ZORSERVER"] = f"{server}:{work}"
    done = subprocess.run([f"{environment['TALVEN']}/bin/{command}", *arguments], cwd=work, text=True, timeout=60,
                          env=environment, stdin=subprocess.DEVNULL, stdout=subprocess.PIPE, stderr=subprocess.STDOUT)
    if command == "zorcmp" and done.returncode != 0:
        sys.exit(f"{arguments[-1]} doesn't compile:\n{done.stdout[-2000:]}")
    return done.stdout


def check(seed, kind):
    text, expected, ends = program(seed, kind)
    steps = STEPS + KEYED_STEPS * (kind != "TEXT")
    sources = {name: f"{FILES}{head} PARAMETERS what PIC 9 n PIC 999\n{steps}END-PROCEDURE\n"
               for name, head in OTHERS.items()}
    with tempfile.TemporaryDirectory() as work:
        for name, source in (sources | {"loops": text}).items():
            with open(f"{work}/{name}.spl", "w") as file:
                file.write(source.replace("KIND", kind).replace("KEYS", KEYS * (kind != "TEXT")))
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
        check(seed, ["TEXT", "INDEXED", "MEMORY", "INDEXED"][seed % 4])


main()
