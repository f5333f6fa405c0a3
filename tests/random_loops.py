#!/usr/bin/env -S python3 -B
"""Seeded random EXTRACT and SELECT loops whose bodies use the files that they read, directly, in routines, in a library
and in called programs, against a model of what the handbook promises of loops. Then random GETs, POSITIONs and changes without a
loop, against what it promises of an object's place in its file.

    random_loops.py [PROGRAMS]

TALVEN names the installation; SEED is the first program's. With ZORSERVER=HOST the files are on that file server.
"""
import copy
import functools
import pathlib
import random
import sys
import tempfile

from random_programs import run, seeds

FILES = """FIELD k PIC 999 TYPE ZONED FIELD g PIC 9 TYPE ZONED FIELD v PIC 999 TYPE ZONED FIELD c PIC 9
OBJECT t TYPE KIND FILE "t" RECORD k g v END-RECORD KEYS
OBJECT u TYPE INDEXED FILE "u" RECORD c g END-RECORD KEY c UNIQUE
"""
SECOND = "OBJECT s LIKE t\n"  # on the same file, with the same fields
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
ORDERS = {"k": 1, "g": 2, "k DESC": 1, "g DESC": 2, "": 0, "v, k": None}  # of SELECT, and their keys; none: it sorts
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
        self.shown = self.shown_k = None
        self.own_place = None
        self.broken = False  # a SELECT that was moved
        self.left = False  # its object was used since the last record was read
        self.has_ended_group = False  # since then
        self.changed, self.any_changed = set(), False  # since it began, and by a roll-back
        self.replaced = {}  # what was read into its row
        self.done = {}  # the first keys of records that don't come any more
        self.brought = set()  # by a SELECT: these don't come either, wherever they are moved


class Opened:
    """An object on the file."""

    def __init__(self):
        self.loops = []
        self.current = self.known = self.born = None  # number, values as read, and which of those with that number
        self.locked = False
        self.held = self.member = False  # in a transaction: its driver has the lock, and it takes part
        self.was_closed = False  # since it read its record: then it locks that anew


class Model:
    def __init__(self, kind):
        self.kind = kind
        self.records, self.arrivals, self.born, self.unused = {}, {}, {}, []
        self.objects = {"t": Opened(), "s": Opened()}
        self.fields = dict(k=0, g=0, v=0, c=0)
        self.printed, self.steps, self.arrived = [], 0, 0
        self.before = None  # the transaction
        self.refused = None  # what the last statement but for assignments wanted to change, and couldn't
        self.latched = None  # an object's lock keeps the number, also once another object has deleted the record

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
        """Into the fields. A loop remembers what its next section finds in its row, and what it would have found before."""
        for loop in self.loops():
            for field, value in values.items():
                if loop is not by:
                    kept, _ = loop.replaced.get(field, (None, None))
                    found = self.fields[field] if kept is None else kept
                    loop.replaced[field] = (None if found == value else found, found)
        self.fields.update(values)

    def loops(self):
        return [loop for of in self.objects.values() for loop in of.loops]

    def put_back(self, loop):
        """Before a section: what was read since the row came, but not what was assigned. For the loops around this one
        that is one more read."""
        self.read({field: kept for field, (kept, _) in loop.replaced.items() if kept not in (None, self.fields[field])}, loop)
        loop.replaced = {}

    def store_elsewhere(self, number):
        """An UPDATE of another record than a loop's row: what was assigned there is none of the row's."""
        for loop in self.loops():
            if loop.shown != number:
                for field, (_, before) in loop.replaced.items():
                    if field in "kgv":
                        loop.replaced[field] = (before, before)

    def store_in_row(self, of, number):
        """What is stored in a row's own record is the row from then on. Another object does so where the loop has a lock, with
        what it has changed."""
        for loop in self.loops():
            is_own = loop in of.loops
            if loop.shown == number and (is_own or loop.locks):
                for field in "kgv":
                    if is_own or self.fields[field] != of.known[field]:
                        loop.replaced.pop(field, None)

    def note_changed(self, number):
        for loop in self.loops():
            loop.changed.add(number)

    def stand_on(self, of, number, record, locked=False):
        of.current, of.known, of.locked, of.held = number, dict(record), locked, locked
        of.born, of.was_closed = self.born.get(number), False

    def take(self, of, number, record, locked=False, by=None):
        self.stand_on(of, number, record, locked)
        self.read(record, by)

    def forget(self, number):
        """It stands for another record from now on, or for none."""
        for of in self.objects.values():
            for loop in of.loops:
                loop.brought.discard(number)
                loop.changed.discard(number)

    def put(self, record):
        """A new record; its number, which can't be told where the open transaction has freed any."""
        if self.before and not self.before.keys() <= self.records.keys():
            raise TooLong
        self.arrived += 1
        number = len(self.records) + len(self.unused) + 1
        if self.kind == "INDEXED":
            taken = {*self.records, self.latched}
            number = next(free for free in range(1, len(taken) + 2) if free not in taken)
        elif self.unused:
            number = self.unused.pop()
        self.records[number], self.arrivals[number], self.born[number] = record, self.arrived, self.arrived
        self.forget(number)
        return number

    def remove(self, number):
        del self.records[number]
        self.forget(number)
        if self.kind == "MEMORY":
            self.unused.append(number)

    # --- the statements of a body

    def run(self, body):
        for step in body:
            self.steps += 1
            if self.steps > MOST_STEPS:
                raise TooLong
            if step[0] not in ("set", "add", "note", "leave"):
                self.refused = None
            getattr(self, step[0])(*step[1:])

    def note(self, name):
        self.printed.append(f"{name} " + " ".join(str(self.fields[field]) for field in "kgv"))

    def set(self, field, value):
        if self.refused and self.refused[field] == value:
            raise TooLong  # behind a refused UPDATE that may set back what it should have stored
        self.fields[field] = value
        for loop in self.loops():
            kept, before = loop.replaced.get(field, (None, None))
            if kept is not None:
                loop.replaced[field] = (value, before)

    def add(self, field, value):
        self.set(field, self.fields[field] + value)

    def leave(self, how, rest):
        if self.fields["v"] % 5 == rest:
            raise Left(how)

    def insert(self, name):
        of = self.objects[name]
        if of.loops:
            of.loops[-1].left = True
            of.loops[-1].broken |= of.loops[-1].kind == "SELECT"
        of.current, of.member = None, True
        if self.kind != "TEXT" and self.find(self.fields["k"]) is not None:
            self.printed.append("no insert")
            return
        record = {field: self.fields[field] for field in "kgv"}
        number = self.put(record)
        for loop in of.loops:
            loop.done[number] = record["k"]
        if self.kind == "MEMORY":
            self.stand_on(of, number, record)

    def has_current(self, of):
        """Not so when another record has taken its number."""
        if of.current is None:
            return False
        of.member = True
        is_same = self.kind != "MEMORY" or self.born[of.current] == of.born
        return is_same and of.current in self.records and self.records[of.current]["k"] == of.known["k"]

    def is_row(self, loop, number):
        return loop.shown == number and loop.shown_k == self.records[number]["k"]

    def merged(self, of):
        """The current record with what the program has changed; none when that was changed elsewhere, too, unless it
        holds the lock."""
        now, result = self.records[of.current], {}
        for field in "kgv":
            mine, old = self.fields[field], of.known[field]
            if old not in (mine, now[field]) and not of.locked:
                return None
            result[field] = now[field] if mine == old else mine
        return result

    def update(self, name):
        of = self.objects[name]
        record = self.merged(of) if self.has_current(of) else None
        of.held |= self.before is not None and record is not None
        # A transaction keeps the lock, but once changes were merged, the next ones are compared, too.
        of.locked &= self.before is not None and self.records.get(of.current) == of.known
        if record is None or self.find(record["k"]) not in (None, of.current):
            self.printed.append("no update")
            if of.current is not None:
                self.store_elsewhere(of.current)
                self.refused = of.known
            of.current = of.current if self.has_current(of) else None
            return
        rows = [loop for loop in of.loops if self.is_row(loop, of.current)]
        if record["g"] != self.records[of.current]["g"]:
            self.arrived += 1
            self.arrivals[of.current] = self.arrived
        self.records[of.current] = record
        self.store_elsewhere(of.current)
        self.store_in_row(of, of.current)
        self.note_changed(of.current)
        of.known = {field: self.fields[field] for field in "kgv"}
        for loop in rows:
            loop.shown_k = record["k"]
            if loop.kind == "SELECT" and loop.own_place != self.key(of.current, loop.index):
                loop.done[of.current] = record["k"]
        for loop in of.loops:
            if of.current in loop.done:
                loop.done[of.current] = record["k"]

    def delete(self, name):
        of = self.objects[name]
        if not self.has_current(of) or (self.before and self.kind == "INDEXED" and not (of.held or of.was_closed)):
            self.printed.append("no delete")
            of.current = of.current if self.has_current(of) else None
            return
        self.remove(of.current)
        for loop in of.loops:
            loop.done.pop(of.current, None)
            if loop.shown == of.current:
                loop.shown = None
        of.current = None

    def get(self, name, k):
        of = self.objects[name]
        if of.loops:
            of.loops[-1].left = True
        number = self.find(k)
        if number is None:
            self.read({"k": k})
            of.current = None
            self.printed.append("no record")
            return
        self.take(of, number, self.records[number])
        if of.loops:
            loop = of.loops[-1]
            if self.is_row(loop, number):
                loop.place, loop.beside, loop.broken = loop.own_place, False, False
            elif loop.kind == "SELECT":
                loop.broken = True
            else:
                loop.place, loop.beside = self.key(number, loop.index), False

    def position(self, name, k):
        of = self.objects[name]
        self.read({"k": k})
        of.current = None
        if of.loops:
            loop = of.loops[-1]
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

    def transaction(self, end, body):
        self.before, born = copy.deepcopy(self.records), dict(self.born)
        for of in self.objects.values():
            of.locked = of.held = of.member = False
        self.run(body)
        if end == "ROLL-BACK" and self.kind == "INDEXED":
            self.records, self.born = self.before, born
        for loop in self.loops():
            loop.any_changed |= end == "ROLL-BACK"
        self.before = None
        for of in self.objects.values():
            of.locked = of.held = False
            if end == "ROLL-BACK" and of.member:
                of.current = None

    def elsewhere(self, how, what, n):
        if how == "CALL":  # closes the files
            for of in self.objects.values():
                of.locked, of.was_closed = False, True
                for loop in of.loops:
                    loop.left = True
        number = None if self.kind == "TEXT" else self.find(n)
        if what == 1 and number is not None:
            self.remove(number)
        if what == 2 and number is None:
            self.put(dict(k=n, g=n % 3 + 1, v=7))
        if what == 4 and number is not None:
            self.records[number]["v"] += 1
            self.note_changed(number)

    # --- loops

    def next(self, loop):
        """The number of the next record; a SELECT that was moved ends the run."""
        if loop.broken:
            raise Stop
        ahead = []
        for number, record in self.records.items():
            key = self.key(number, loop.index)
            if loop.done.get(number) == record["k"] or number in loop.brought:
                continue
            if loop.place is None or (key < loop.place if loop.backwards else
                                      key >= loop.place if loop.beside else key > loop.place):
                ahead.append((key, number))
        if not ahead:
            return None
        key, number = max(ahead) if loop.backwards else min(ahead)
        loop.place = loop.own_place = key
        loop.beside = loop.left = loop.has_ended_group = False
        return number

    def section(self, of, body):
        """The row is in the fields again. Another record that the section before has read is not to be changed now."""
        loop = of.loops[-1]
        self.put_back(loop)
        if of.current != loop.shown:
            of.current = None
        self.run(body)

    def sections(self, of, sections, changed):
        for field, body in sections:
            if changed(field):
                of.loops[-1].has_ended_group = True
                self.section(of, body)

    def end_groups(self, of, after, changed):
        """The sections behind a group, which have no current record. False after a BREAK."""
        of.current = None
        try:
            self.sections(of, after, changed)
        except Left as left:
            return left.how != "BREAK"
        return True

    def as_stored(self, loop, record):
        """A SELECT's row shows what the program has changed since that was read, as before a sort."""
        is_changed = loop.kind == "SELECT" and (loop.any_changed or loop.shown in loop.changed)
        return dict(self.records.get(loop.shown, record)) if is_changed else record

    def process(self, of, number, record, last, before, body):
        """False after a BREAK."""
        loop = of.loops[-1]
        self.take(of, number, self.as_stored(loop, record), loop.locks, loop)
        loop.replaced = {}
        try:
            self.sections(of, before, lambda field: not last or last[field] != record[field])
            self.section(of, body)
        except Left as left:
            return left.how != "BREAK"
        return True

    def extract(self, name, index, start, way, locks, condition, before, after, body):
        of, loop = self.objects[name], Loop("EXTRACT", index, way.startswith("PREVIOUS"), locks)
        at_start = dict(self.fields)
        if start is not None:
            loop.place, loop.beside = (start,), True
            if loop.backwards:
                loop.place = (start, 10 ** 9)  # from the last record that has the key
            self.read({"kg"[index - 1]: start})
        of.loops.append(loop)
        of.current = None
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
                if last and not self.end_groups(of, after, lambda field: last[field] != record[field]):
                    return
                moved = last and (loop.place != loop.own_place or loop.beside)
                is_read_again = loop.has_ended_group and (self.kind != "TEXT" or locks and loop.left)
                if last and is_read_again and not moved and self.records.get(number) != record:
                    raise TooLong  # it is looked for anew, behind groups that have ended
                loop.shown, loop.shown_k = number, record["k"]
                if not self.process(of, None if moved else number, record, last, before, body):
                    return
                last = record
            of.current = None
            if last:
                if self.end_groups(of, after, lambda field: True):
                    self.read(read, loop)
                of.current = None
            else:
                self.read({field: at_start[field] for field in "kgv"}, loop)
        finally:
            of.loops.pop()

    def is_there(self, row):
        number, _, born = row
        return number in self.records and self.born[number] == born

    def select(self, name, order, locks, least, before, after, body):
        index = ORDERS[order]
        of, loop = self.objects[name], Loop("SELECT", index or 0, order.endswith("DESC"), locks)
        of.loops.append(loop)
        of.current = None
        rows = sorted(self.records.items(), key=lambda entry: (entry[1]["v"], entry[1]["k"]))
        rows = [(number, dict(record), self.born[number]) for number, record in rows if record["k"] >= least]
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
                    if self.kind != "TEXT":
                        loop.brought.add(number)
                else:
                    while rows and not self.is_there(rows[0]):
                        rows.pop(0)
                    if not rows:
                        break
                    row = number, record, _ = rows.pop(0)
                if last and not self.end_groups(of, after, lambda field: last[field] != record[field]):
                    return
                is_gone = index is None and not self.is_there(row)
                if loop.has_ended_group and (is_gone or locks and self.records.get(number) != record):
                    raise TooLong  # likewise
                lost = index is None or loop.broken
                loop.shown, loop.shown_k = number, record["k"]
                if not self.process(of, None if lost else number, record, last, before, body):
                    return
                last = record
            if last:
                self.end_groups(of, after, lambda field: True)
        finally:
            of.loops.pop()


class Writer:
    """Random statements, and their text."""

    def __init__(self, seed, kind):
        self.kind = kind  # of `t`; what lies in memory is the program's own
        self.random, self.names, self.routines, self.in_transaction = random.Random(seed), 0, [], False

    def name(self):
        self.names += 1
        return f"{self.names}"

    def body(self, depth):
        pick = self.random
        steps = [("note", self.name())]
        for _ in range(pick.choice([0, 1, 1, 2, 3])):
            steps += self.step(depth)
        return steps

    def object(self):
        return self.random.choice("ttts")

    def step(self, depth):
        pick, k, form, on = self.random, self.random.randint(1, 24), self.random.random(), self.object()
        if form < 0.1:
            return [("set", "g", pick.randint(1, 4))]
        if form < 0.2:
            return [("get_u", pick.randint(1, 5))]
        if form < 0.28:
            return [("set", "k", k), ("insert", on)]
        if form < 0.35:
            return [("leave", pick.choice(["BREAK", "CONTINUE"]), pick.randrange(5))]
        if form < 0.58 and self.kind != "TEXT":
            return pick.choice([
                *2 * [[("add", "v", pick.randint(1, 4)), ("update", on)]],
                [("set", *pick.choice([("g", pick.randint(1, 4)), ("k", k)])), ("update", on)],
                [("delete", on)], [("get", on, k)], [("get", on, k)], [("position", on, k)]])
        if form < 0.8 or depth == 0:
            what = pick.choice({"MEMORY": [0], "TEXT": [2, 3], "INDEXED": [1, 2, 3, 4]}[self.kind])
            how = "DO" if self.in_transaction else pick.choice(["DO", "DO", "DO", "CALL"])
            return [("elsewhere", how, what, k)] if what else []
        if not self.in_transaction and pick.random() < 0.2:
            self.in_transaction = True
            inner = "transaction", pick.choice(["COMMIT", "ROLL-BACK", "ROLL-BACK"]), [self.loop(depth - 1)]
            self.in_transaction = False
        else:
            inner = self.loop(depth - 1)
        return [inner if pick.random() < 0.6 else ("routine", f"r{self.name()}", [inner])]

    def groups(self, depth):
        return [("g", self.body(depth))] if self.random.random() < 0.3 else []

    def loop(self, depth):
        pick, name, locks = self.random, self.object(), self.kind != "TEXT" and self.random.random() < 0.3
        groups = self.groups(0), self.groups(0)
        if pick.random() < 0.4:
            order = pick.choice(["", "v, k"] if self.kind == "TEXT" else [order for order in ORDERS if order])
            return "select", name, order, locks and order != "v, k", pick.choice([0, 0, 5]), *groups, self.body(depth)
        index = 0 if self.kind == "TEXT" else pick.choice([1, 2])
        start = None if index == 0 or pick.random() < 0.5 else pick.randint(1, 3 if index == 2 else 24)
        way = pick.choice(["NEXT", "NEXT", "PREVIOUS"]) if index else ""
        if index == 2 and start is not None:
            way += pick.choice([" SAME g", " SAME g", " DIFFERENT g"])
        return "extract", name, index, start, way, locks, pick.choice([None, None, 0, 1]), *groups, self.body(depth)

    def text(self, step):
        kind, *rest = step
        if kind == "note":
            return f'MESSAGE "{rest[0]} " str(k) " " str(g) " " str(v)'
        if kind in ("set", "add"):
            return f"SET {rest[0]} {'+' * (kind == 'add')}= {rest[1]}"
        if kind == "leave":
            return f"IF v % 5 = {rest[1]} {rest[0]} END-IF"
        if kind in ("insert", "update", "delete"):
            return f'{kind.upper()} {rest[0]} ON ERROR MESSAGE "no {kind}" END-ON'
        if kind == "get":
            return f'GET {rest[0]} KEY IS {rest[1]} ON ERROR 111 MESSAGE "no record" END-ON'
        if kind == "position":
            return f"POSITION {rest[0]} KEY IS {rest[1]}"
        if kind == "get_u":
            return f"GET u KEY IS {rest[0]} ON ERROR 111 END-ON"
        if kind == "elsewhere":
            return f"{rest[0]} {dict(DO='shared', CALL=QUOTED)[rest[0]]} PARAMETERS {rest[1]} {rest[2]}"
        if kind == "routine":
            self.routines.append(f"PROCEDURE {rest[0]}\n{self.lines(rest[1])}END-PROCEDURE\n")
            return f"DO {rest[0]}"
        if kind == "transaction":
            return f"TRANSACTION BEGIN\n{self.lines(rest[1])}TRANSACTION {rest[0]}"
        if kind == "extract":
            name, index, start, way, locks, condition, before, after, body = rest
            head = f"EXTRACT {name}" + f" ON INDEX {index}" * (index > 0) + f" KEY IS {start}" * (start is not None)
            head += f" {way}" + f" WHERE v % 3 <> {condition}" * (condition is not None) + " LOCK" * locks
        else:
            name, order, locks, least, before, after, body = rest
            forced = f" ON INDEX {ORDERS[order]}" * bool(ORDERS[order])  # or it might be sorted
            head = f"SELECT * FROM {name}{forced} WHERE k >= {least}" + f" ORDER BY {order}" * bool(order)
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
        parts += [("set", "k", k), ("set", "g", pick.randint(1, 3)), ("set", "v", pick.randint(0, 20)), ("insert", "t")]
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
    text = 'LINK "library"\n' + FILES + SECOND + "".join(writer.routines)
    text += "PROCEDURE main\nOPEN t TRUNCATE PERMANENT OPEN u TRUNCATE PERMANENT\n"
    text += "".join(f"SET c = {c} SET g = {g} INSERT u\n" for c, g in GROUPS.items())
    return text + "SET c = 0\n" + main + "END-PROCEDURE\n", model.printed, ends


def write_source(work, name, kind, text):
    with open(f"{work}/{name}.spl", "w") as file:
        file.write(text.replace("KIND", kind).replace("KEYS", KEYS * (kind != "TEXT")))
    run(work, "zorcmp", "-lnw", name)


@functools.cache
def compiled_others(kind):
    steps = STEPS + KEYED_STEPS * (kind != "TEXT")
    with tempfile.TemporaryDirectory() as work:
        for name, head in OTHERS.items():
            write_source(work, name, kind, f"{FILES}{head} PARAMETERS what PIC 9 n PIC 999\n{steps}END-PROCEDURE\n")
        return {name: pathlib.Path(work, f"{name}.op6").read_bytes() for name in OTHERS}


def check(seed, kind):
    text, expected, ends = program(seed, kind)
    with tempfile.TemporaryDirectory() as work:
        for name, table in compiled_others(kind).items():
            pathlib.Path(work, f"{name}.op6").write_bytes(table)
        write_source(work, "loops", kind, text)
        printed = [" ".join(line.split()) for line in run(work, "zorspl", "-b", "loops").splitlines()]
        printed = [line for line in printed if line != "*** Rolling back current transaction ***"]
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


# --- places

PLACES = """FIELD k PIC 999 g PIC 9 v PIC 9 n PIC 9(6) c PIC 999
OBJECT t TYPE KIND FILE "w" RECORD k g v n END-RECORD KEY k UNIQUE KEY g KEY v DESC k
OBJECT s LIKE t NO-JOINS
PROCEDURE lead-away
  IF c % 4 = 0 GET t LAST END-IF
  IF c % 4 = 1 EXTRACT t ON INDEX 2 SET n += 0 END-EXTRACT END-IF
  IF c % 4 = 2 POSITION t ON INDEX 3 FIRST END-IF
  IF c % 4 = 3 SELECT n = COUNT(*) FROM t DETAIL END-SELECT END-IF
END-PROCEDURE
PROCEDURE main
OPEN t HOW
REPORT "r" FILE "/dev/null" NO-XML NO-MESSAGE DEPTH 2 HEADER lead-away
"""
LEADING = {1: "k", 2: "g", 3: "v"}
END = float("inf")


class Walk(Model):
    """Writes statements over one object and knows what they print. The place is a value between the keys, or that of the
    record that was read last, whether that is still there or not."""

    def __init__(self, seed, kind):
        super().__init__(kind)
        self.random, self.lines = random.Random(seed), []
        self.fields = dict(k=0, g=0, v=0)
        self.current = None  # the number of the record
        self.last = None  # that, and its values, also when it is gone
        self.found = None  # these as they were read, whatever the program has changed
        self.is_open = False  # for an UPDATE
        self.inserted = False  # nothing to go on from
        self.index, self.place = 1, (-END,)
        self.saved = None
        self.edge = None  # the key of the file's last record, or first, where reading on has ended beyond it
        self.is_blurred = False  # behind changes of a record that is gone by now, or beside one that may go

    def key(self, number, index, record=None):
        record = record or self.records[number]
        if index != 2:
            return (record["k"], 0) if index == 1 else (-record["v"], record["k"], 0)
        return record["g"], self.arrivals[number] if self.kind == "MEMORY" else number

    def say(self, text):
        self.lines.append(text)

    def tell(self, statement, number, error="none"):
        label = len(self.printed)
        if number is not None:
            self.latched = number if statement.endswith("LOCK") else None
        self.say(f'{statement} ON ERROR END-ON MESSAGE "{label} " str(FILE-STATUS) " " str(k)')
        self.printed.append(f"{label} {error}" if number is None else f"{label} 0 {self.records[number]['k']}")

    def stand(self, number, index):
        record = self.records[number]
        self.index, self.place = index, self.key(number, index)
        self.current, self.last, self.last_born = number, (number, dict(record)), self.born[number]
        self.found, self.edge = dict(record), None
        self.is_open, self.inserted, self.is_blurred = True, False, False
        self.fields.update({field: record[field] for field in "kgv"})

    def stand_between(self, index, place):
        self.index, self.place = index, place
        self.current = self.last = self.edge = None
        self.is_open = self.inserted = self.is_blurred = False

    def is_there(self):
        """Another record may have got its number."""
        record = self.records.get(self.current)
        if record is None or (self.kind == "MEMORY" and self.born[self.current] != self.last_born):
            return False
        return record["k"] == self.last[1]["k"]

    def order(self, index):
        return sorted(self.records, key=lambda number: self.key(number, index))

    def on(self, index):
        return f"ON INDEX {index} " if index != 1 or self.random.random() < 0.3 else ""

    # --- statements

    def seek(self):
        pick, index = self.random, self.random.randint(1, 3)
        order, on, lock = self.order(index), self.on(index), self.random.choice(["", " LOCK"])
        form = pick.randrange(5)
        if form < 2:
            self.tell(f"GET t {on}{['FIRST', 'NO-WARNINGS LAST'][form]}{lock}", order[-form])
            return self.stand(order[-form], index)
        field = LEADING[index]
        value = pick.randint(0, 40 if index == 1 else 5)
        if pick.random() < 0.7:
            value = self.records[pick.choice(order)][field]
        equal = [number for number in order if self.records[number][field] == value]
        bound = -value if index == 3 else value
        if form == 2 and equal and index == 3:  # the others have no further part
            self.tell(f"GET t {on}NO-WARNINGS LAST KEY IS {value}{lock}", equal[-1])
            return self.stand(equal[-1], index)
        self.tell(f"GET t {on}KEY IS {value}{lock}", equal[0] if equal else None)
        if equal:
            return self.stand(equal[0], index)
        greater = [number for number in order if self.key(number, index) > (bound,)]
        is_before_next = index == 3 and greater  # where only a part of the key was given
        self.stand_between(index, self.key(greater[0], index)[:-1] + (-END,) if is_before_next else (bound, -END))
        self.fields[field] = value

    def position(self):
        pick, index = self.random, self.random.randint(1, 3)
        order, on, form = self.order(index), self.on(index), pick.randrange(5)
        if form < 2:
            self.say(f"POSITION t {on}{['FIRST', 'NO-WARNINGS LAST'][form]}")
            return self.stand_between(index, self.key(order[-1], index) + (1,) if form else (-END,))
        value = pick.randint(0, 40 if index == 1 else 5)
        self.say(f"POSITION {'AFTER ' * (form == 2)}t {on}KEY IS {value}")
        self.stand_between(index, (-value if index == 3 else value, END if form == 2 else -END))
        self.fields[LEADING[index]] = value

    def go_by(self, index):
        """False where the handbook doesn't tell the place by another key."""
        if index == self.index or self.inserted:
            return True
        if self.is_there() and self.key(self.current, index) == self.key(self.current, index, self.found):
            place = self.key(self.current, index)
        elif self.last:
            number, record = self.last[0], self.found
            if self.kind == "MEMORY" and index == 2 and any(each["g"] == record["g"] for each in self.records.values()):
                return False
            place = self.key(number, index, record) if self.kind == "INDEXED" or index != 2 else (record["g"], 0)
        else:
            place = (-END,)
        self.index, self.place, self.edge = index, place, None
        return True

    def neighbour(self):
        pick = self.random
        index, forwards = pick.choice([self.index, self.index, pick.randint(1, 3)]), pick.random() < 0.6
        group = pick.choice(["", "", "SAME", "DIFFERENT"])
        if (group == "SAME" and not self.last) or not self.go_by(index):
            return  # behind the end of a group it fails at once
        field = LEADING[index]
        text = f"GET t {self.on(index)}{'NEXT' if forwards else 'NO-WARNINGS PREVIOUS'} {group} {field * bool(group)}"
        text += pick.choice(["", " LOCK"])
        if self.inserted:
            return self.tell(text, None, "112")
        ahead = [number for number in self.order(index)
                 if (self.key(number, index) > self.place if forwards else self.key(number, index) < self.place)]
        ahead = ahead if forwards else ahead[::-1]
        if self.edge and any(min(self.edge, self.place) < self.key(number, index) < max(self.edge, self.place)
                             for number in self.records):
            return  # what has come between the file's end and a place beyond it may be taken for new, or not
        is_same = [self.records[number][field] == self.fields[field] for number in ahead]
        skipped = 0
        if group == "DIFFERENT" and self.last:
            skipped = next((at for at, same in enumerate(is_same) if not same), len(ahead))
        if skipped < len(ahead) and (group != "SAME" or is_same[0]):
            self.tell(text, ahead[skipped])
            return self.stand(ahead[skipped], index)
        self.tell(text, None)
        behind = END if forwards else -END
        if skipped == 0 and ahead:  # the next group
            return self.stand_between(index, self.key(ahead[0], index)[:-1] + (-behind,))
        if skipped:  # the last group
            return self.stand_between(index, self.key(ahead[0], index)[:1] + (behind,))
        beside = (0.5 if forwards else -0.5) if self.last else 0
        self.stand_between(index, self.place[:-1] + (self.place[-1] + beside,))
        self.edge = self.key(self.order(index)[-forwards], index)

    def get_current(self):
        if self.inserted or self.current is None:
            return self.tell("GET t CURRENT", None, "112")
        is_moved = self.is_there() and self.place != self.key(self.current, self.index)
        if self.is_there() and (self.is_blurred or not is_moved):  # somebody else's change leaves the place
            self.tell("GET t CURRENT", self.current)
            self.stand(self.current, self.index)

    def change(self):
        """Of the current record, as long as it is what the program has read."""
        if not self.is_open or not self.is_there() or self.records[self.current] != self.last[1]:
            return
        number, pick, self.latched = self.current, self.random, None
        if pick.random() < 0.5 and len(self.records) > 5:
            self.say("DELETE t NO-WARNINGS")
            self.remove(number)
            self.current, self.is_open = None, False
            return
        field, value = pick.choice([("k", pick.randint(1, 40)), ("g", pick.randint(1, 4)), ("v", pick.randint(1, 4))])
        if field == "k" and self.find(value) is not None:
            return
        self.say(f"SET k = {self.last[1]['k']} SET g = {self.last[1]['g']} SET v = {self.last[1]['v']}")
        self.say(f"SET {field} = {value} UPDATE t NO-WARNINGS")
        self.rewrite(number, field, value)
        self.is_blurred = True
        self.last = number, dict(self.records[number])
        self.fields.update(self.last[1])

    def rewrite(self, number, field, value):
        if field == "g" and self.records[number]["g"] != value:
            self.arrived += 1
            self.arrivals[number] = self.arrived
        self.records[number] = dict(self.records[number], **{field: value})

    def add(self):
        record = dict(k=self.random.randint(1, 40), g=self.random.randint(1, 4), v=self.random.randint(1, 4))
        if self.find(record["k"]) is not None or (self.is_blurred and not self.last):
            return
        name = self.random.choice("tss") if self.lines else "t"
        prefix = "s." * (name == "s")
        self.say(" ".join(f"SET {prefix}{field} = {value}" for field, value in record.items()) + f" INSERT {name}")
        number = self.put(record)
        if name == "t":
            self.stand(number, self.index)
            if self.kind == "INDEXED":
                self.current, self.last, self.inserted, self.is_open = None, None, True, False

    def change_elsewhere(self):
        if self.is_blurred and not self.last:
            return
        number = self.random.choice(list(self.records))
        self.say(f"GET s KEY IS {self.records[number]['k']} LOCK")
        if self.random.random() < 0.5 and len(self.records) > 5:
            self.say("DELETE s")
            return self.remove(number)
        field, value = self.random.choice("gv"), self.random.randint(1, 4)
        self.say(f"SET s.{field} = {value} UPDATE s")
        self.rewrite(number, field, value)

    def come_between(self):
        """What leaves the place as it is."""
        pick = self.random
        self.is_blurred |= self.last is None
        k = self.records[pick.choice(list(self.records))]["k"]
        form = pick.randrange(7)
        if form in (2, 4):  # closes the files, or reads
            self.latched = None
        if form == 0:
            self.say(f"SERIAL t n KEY IS {k}")
        if form == 1:
            self.say("SELECT c = COUNT(*) FROM t DETAIL END-SELECT")
            self.is_open = False
        if form == 2:
            self.say('CALL "nobody" ON ERROR END-ON')  # which closes the files
        if form == 3:
            self.say(f"GET t KEY IS {pick.choice([k, 900])} LOOK-UP ON ERROR END-ON")
        if form == 4:
            self.say(f"SET c = {pick.randrange(4)} PRINT c PRINT c PRINT c")
            self.is_open = False
        if form == 5:
            self.say("SAVE t")
            self.saved = dict(self.fields)
        if form == 6 and self.saved:
            self.say("RESTORE t")
            self.fields.update(self.saved)


def places(seed, kind):
    """The text of a program, and what it prints."""
    walk = Walk(seed, kind)
    while len(walk.records) < 12:
        walk.add()
    steps = [walk.seek, walk.position, walk.neighbour, walk.get_current, walk.change, walk.add, walk.change_elsewhere,
             walk.come_between]
    for step in walk.random.choices(steps, [5, 3, 14, 2, 5, 2, 4, 8], k=200):
        step()
    how = "TRUNCATE PERMANENT" if kind == "INDEXED" else "CREATE"
    return PLACES.replace("HOW", how) + "\n".join(walk.lines) + "\nEND-PROCEDURE\n", walk.printed


def stated(got, wanted):
    errors = {"none": ("110", "111", "10004"), "112": ("112",)}.get(wanted[1])
    return got == wanted if errors is None else got[:1] == wanted[:1] and got[1] in errors


def check_places(seed, kind):
    text, expected = places(seed, kind)
    with tempfile.TemporaryDirectory() as work:
        write_source(work, "places", kind, text)
        printed = run(work, "zorspl", "-b", "places").splitlines()
    for number, wanted in enumerate(expected):
        got = printed[number] if number < len(printed) else "the end"
        if not stated(got.split(), wanted.split()):
            lines = text.splitlines()
            at = next(at for at, line in enumerate(lines) if f'MESSAGE "{number} "' in line)
            sys.exit(f"places {seed} {kind}: {got}, not {wanted}, behind\n" + "\n".join(lines[max(at - 12, 0):at + 1]))


def main():
    for seed in seeds():
        check(seed, ["TEXT", "INDEXED", "MEMORY", "INDEXED"][seed % 4])
        check_places(seed, ["INDEXED", "MEMORY"][seed % 2])


main()
