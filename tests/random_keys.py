#!/usr/bin/env -S python3 -B
"""Seeded random objects, whose keys have several fields of all types, up and down, and random GETs by parts of these
keys, neighbours, loops, changes and roll-backs, against a sorted list.

    random_keys.py [OBJECTS]

TALVEN names the installation; SEED is the first object's. With ZORSERVER=HOST the files are on that file server.
"""
import copy
import random
import sys
import tempfile

from random_programs import run, seeds

WORDS = ["a", "ab", "abc", "a b", " a", "b", "Z", "zz", "~"]
AMOUNTS = [-70000.25, -1.5, -0.5, 0, 0.5, 0.75, 300]
MOMENTS = [0, 1, 3600, 40000, 65000]
TYPES = {
    "text": ("PIC X(30)", WORDS), "string": ("PIC X(4) TYPE STRING", WORDS),
    "small": ("PIC S9(4)", [-300, -2, -1, 0, 1, 255, 256, 9999]),
    "wide": ("PIC 9(9)", [0, 1, 255, 256, 65536, 999999999]),
    "amount": ("PIC S9(5).99", AMOUNTS), "packed": ("PIC S9(5).99 TYPE PACKED", AMOUNTS),
    "double": ("PIC S9(5).99 TYPE FLOAT", AMOUNTS), "float": ("PIC S9(3).9 TYPE FLOAT", [-70.5, -0.5, 0, 0.5, 300]),
    "digits": ("PIC 9(4) TYPE ZONED", [0, 1, 9, 10, 9999]), "truth": ("TYPE BOOLEAN", [0, 1]),
    "day": ("TYPE DATE", MOMENTS), "hour": ("TYPE TIME", MOMENTS), "moment": ("TYPE LOCAL-DATE-TIME", MOMENTS),
}


def literal(value):
    return f'"{value}"' if isinstance(value, str) else str(value)


class Falling:
    """The value of a DESC field."""

    def __init__(self, value):
        self.value = value

    def __lt__(self, other):
        return other.value < self.value

    def __eq__(self, other):
        return other.value == self.value


class Program:
    """Writes statements over the object `t`, and `s` on the same file, and knows what they print."""

    def __init__(self, seed, kind):
        self.random, self.kind = random.Random(seed), kind
        self.records, self.arrivals, self.unused = {}, {}, []  # by their numbers; equal ones in memory come by arrival
        self.changes = self.last_no = 0
        self.lines, self.printed = [], []
        self.current = self.index = None
        self.choose_shape()
        for _ in range(self.random.choice([3, 12, 30])):
            self.insert()
        steps = [self.insert, self.get, self.neighbour, self.loop, self.update, self.delete]
        if kind == "INDEXED":
            steps.append(self.transaction)
        for step in self.random.choices(steps, [1, 2, 4, 2, 2, 1, 1][:len(steps)], k=110):
            step()
        for index in range(1, len(self.keys) + 1):
            self.loop(index)

    def choose_shape(self):
        pick = self.random
        kinds = pick.sample(list(TYPES), pick.randint(2, 6))
        self.values = {f"a-{kind}": pick.sample(TYPES[kind][1], min(4, len(TYPES[kind][1]))) for kind in kinds}
        self.keys = [(["serial-no"], set(), True)]  # fields, which of them fall, whether it is unique
        for _ in range(pick.randint(1, 5)):
            fields = pick.sample([*self.values, "serial-no"], pick.randint(1, min(4, len(self.values))))
            if all(set(fields) != set(other) for other, _, _ in self.keys):
                self.keys.append((fields, {field for field in fields if pick.random() < 0.4}, pick.random() < 0.2))

    def definition(self):
        fields = " ".join(f"{name} {TYPES[name[2:]][0]}" for name in self.values)
        keys = "".join("\nKEY " + " ".join(field + " DESC" * (field in falling) for field in fields) + " UNIQUE" * unique
                       for fields, falling, unique in self.keys)
        return (f"FIELD serial-no PIC 9(4) {fields} digest PIC 9(6)\n"
                f'OBJECT t TYPE {self.kind} FILE "t" RECORD serial-no {" ".join(self.values)} END-RECORD{keys}\n'
                "OBJECT s LIKE t NO-JOINS\n")

    def text(self):
        opened = "TRUNCATE PERMANENT" if self.kind == "INDEXED" else "CREATE"
        return f"{self.definition()}PROCEDURE main\nOPEN t {opened}\n" + "\n".join(self.lines) + "\nEND-PROCEDURE\n"

    # --- the file

    def key(self, index, record, parts=None):
        fields, falling, _ = self.keys[index - 1]
        return [Falling(record[field]) if field in falling else record[field] for field in fields[:parts]]

    def order(self, index):
        def place(number):
            return self.key(index, self.records[number]), self.arrivals[number][index - 1]
        return sorted(self.records, key=place)

    def is_taken(self, record, own=None):
        return any(unique and self.key(index, other) == self.key(index, record) and number != own
                   for index, (_, _, unique) in enumerate(self.keys, 1) for number, other in self.records.items())

    def put(self, number, record):
        """In memory a record with another key comes behind its equals."""
        old, self.changes = self.records.get(number), self.changes + 1
        self.arrivals[number] = [
            number if self.kind == "INDEXED" else
            self.arrivals[number][index - 1] if old and self.key(index, old) == self.key(index, record) else self.changes
            for index in range(1, len(self.keys) + 1)]
        self.records[number] = record

    # --- statements

    def tell(self, statement, result, shown='"0"'):
        """`result`: what it shows, or a tuple of errors."""
        label = len(self.printed)
        self.lines.append(f'{statement} ON ERROR MESSAGE "{label} " str(FILE-STATUS)'
                          f' ELSE MESSAGE "{label} " {shown} END-ON')
        self.printed.append(result if isinstance(result, tuple) else (str(result),))

    def some_values(self, fields):
        return {field: self.random.choice(self.values[field]) for field in fields}

    def insert(self):
        self.last_no += 1
        record = dict({"serial-no": self.last_no}, **self.some_values(self.values))
        name, prefix = self.random.choice([("t", ""), ("s", "s.")])
        self.lines.append(" ".join(f"SET {prefix}{field} = {literal(value)}" for field, value in record.items()))
        self.current = None
        if self.is_taken(record):
            return self.tell(f"INSERT {name}", 100)
        self.tell(f"INSERT {name}", 0)
        number = next(free for free in range(1, len(self.records) + 2) if free not in self.records)
        self.put(number, record)

    def get(self, lock=""):
        pick, index = self.random, self.random.randint(1, len(self.keys))
        fields, order = self.keys[index - 1][0], self.order(index)
        parts = pick.randint(1, len(fields))
        wanted = self.records[pick.choice(order)]
        if pick.random() < 0.2:
            wanted = dict({"serial-no": pick.randint(1, self.last_no)}, **self.some_values(self.values))
        last = pick.random() < 0.3 and parts < len(fields)
        key = self.key(index, wanted, parts)
        equal = [number for number in order if self.key(index, self.records[number], parts) == key]
        self.current, self.index = equal[-last] if equal else None, index
        values = " ".join(literal(wanted[field]) for field in fields[:parts])
        error = ("110", "111") if last else ("111",) if parts == len(fields) else ("110",)
        self.tell(f"GET t ON INDEX {index} {'NO-WARNINGS LAST' * last} KEY IS {values}{lock}",
                  self.records[self.current]["serial-no"] if equal else error, "str(serial-no)")

    def neighbour(self):
        if not self.current:
            return self.get()
        pick, order, fields = self.random, self.order(self.index), self.keys[self.index - 1][0]
        forwards, group, parts = pick.random() < 0.6, pick.choice(["", "SAME", "DIFFERENT"]), pick.randint(1, len(fields))
        at, here = order.index(self.current), self.key(self.index, self.records[self.current], parts)
        ahead = order[at + 1:] if forwards else order[:at][::-1]
        same = [self.key(self.index, self.records[number], parts) == here for number in ahead]
        if group:
            ahead = [number for number, is_same in zip(ahead, same) if is_same == (group == "SAME")]
        self.current = ahead[0] if ahead else None
        self.tell(f"GET t ON INDEX {self.index} {'NEXT' if forwards else 'NO-WARNINGS PREVIOUS'} {group} "
                  + " ".join(fields[:parts]) * bool(group),
                  self.records[self.current]["serial-no"] if ahead else ("110", "10004"), "str(serial-no)")

    def loop(self, index=None):
        pick, index = self.random, index or self.random.randint(1, len(self.keys))
        fields, order, backwards, start = self.keys[index - 1][0], self.order(index), self.random.random() < 0.4, ""
        way = "PREVIOUS" if backwards else "NEXT"
        if pick.random() < 0.6:
            parts, wanted = pick.randint(1, len(fields)), self.records[pick.choice(order)]
            start = "KEY IS " + " ".join(literal(wanted[field]) for field in fields[:parts])
            group, place = pick.randint(0, parts), self.key(index, wanted, parts)
            way += " SAME " * (group > 0) + " ".join(fields[:group])
            order = [number for number in order
                     if self.key(index, self.records[number], group) == self.key(index, wanted, group)
                     and not (place < self.key(index, self.records[number], parts) if backwards else
                              self.key(index, self.records[number], parts) < place)]
        digest = 0
        for number in order[::-1] if backwards else order:
            digest = (digest * 7 + self.records[number]["serial-no"]) % 9973
        self.lines.append(f"SET digest = 0 EXTRACT t ON INDEX {index} {start} {way} "
                          "SET digest = (digest * 7 + serial-no) % 9973 END-EXTRACT "
                          f'MESSAGE "{len(self.printed)} " str(digest)')
        self.printed.append((str(digest),))
        self.current = None

    def update(self):
        self.get(" LOCK")
        if not self.current:
            return
        fields = self.random.sample(list(self.values), self.random.randint(1, 2))
        changes = self.some_values(fields)
        record, some = dict(self.records[self.current], **changes), " ".join(fields) + " IN "
        self.lines.append(" ".join(f"SET {field} = {literal(value)}" for field, value in changes.items()))
        is_taken = self.is_taken(record, self.current)
        self.tell(f"UPDATE {self.random.choice(['', some])}t", 100 if is_taken else 0)
        if not is_taken:
            self.put(self.current, record)
        self.current = None

    def delete(self):
        self.get(" LOCK")
        if self.current and len(self.records) > 3 and self.kind == "INDEXED":  # in memory numbers come back otherwise
            self.lines.append("DELETE t")
            del self.records[self.current]
            self.current = None

    def transaction(self):
        """Ends with deletions: their numbers are free behind it only."""
        before = copy.deepcopy((self.records, self.arrivals))
        self.lines.append("TRANSACTION BEGIN")
        self.current = None
        for step in self.random.choices([self.update, self.loop], k=3) + [self.delete, self.delete]:
            step()
        undone = self.random.random() < 0.6
        self.lines.append("TRANSACTION ROLL-BACK" if undone else "TRANSACTION COMMIT")
        if undone:
            self.records, self.arrivals = before
        self.current = None


def check(seed, kind):
    program = Program(seed, kind)
    with tempfile.TemporaryDirectory() as work:
        with open(f"{work}/keys.spl", "w") as file:
            file.write(program.text())
        run(work, "zorcmp", "-lnw", "keys")
        printed = run(work, "zorspl", "-b", "keys").splitlines()
    for number, wanted in enumerate(program.printed):
        got = printed[number] if number < len(printed) else "the end"
        if got.split()[0] != str(number) or got.split()[-1] not in wanted:
            at = next(at for at, line in enumerate(program.lines) if f'MESSAGE "{number} "' in line)
            sys.exit(f"seed {seed} {kind}: {got}, not {' or '.join(wanted)}, behind\n{program.definition()}"
                     + "\n".join(program.lines[max(at - 12, 0):at + 1]))


def main():
    for seed in seeds():
        check(seed, ["INDEXED", "INDEXED", "MEMORY"][seed % 3])


main()
