#!/usr/bin/env python3
"""Seeded random assignments and conditions over every storage kind, as globals, locals, elements and fields of
objects, against the same calculation in exact fractions.

    random_statements.py [PROGRAMS [STATEMENTS]]

TALVEN names the installation. When OTHER_TALVEN names a second one, the two are compared with each other instead,
also on what exact fractions can't tell: overflow, division, remainders and the bytes of the records.
"""
import os
import random
import subprocess
import sys
import tempfile
from fractions import Fraction
from operator import add, eq, ge, gt, le, lt, mul, ne, sub

OTHER = os.environ.get("OTHER_TALVEN")
KINDS = ["", "TYPE PACKED", "TYPE ZONED", "TYPE FLOAT"]
SHAPES = [(4, 0), (2, 2), (6, 2), (9, 3), (12, 2)]  # digits before and behind the point
RELATIONS = {"=": eq, "<>": ne, "<": lt, "<=": le, ">": gt, ">=": ge}
WORDS = ["", "a", "ab", "abc", "b", "Zug"]
ELEMENTS = 3


class Number:
    def __init__(self, name, kind, shape, signed, array):
        self.name, self.kind, self.signed, self.array = name, kind, signed, array
        self.digits, self.places = shape
        self.exact = kind == "" or kind == "TYPE ZONED"  # the others keep more decimals than they show

    def definition(self):
        picture = "S" * self.signed + "9" * self.digits + ("." + "9" * self.places) * (self.places > 0)
        return f"{self.name} PIC {picture} {self.kind} " + f"OCCURS {ELEMENTS}" * self.array

    def rounded(self, value):
        unit = 10**self.places
        return Fraction(int(abs(value) * unit + Fraction(1, 2)), unit) * (-1 if value < 0 else 1)

    def takes(self, value):
        """Whether fractions tell what is stored."""
        if abs(self.rounded(value)) >= min(10**self.digits, 10**4) or (value < 0 and not self.signed):
            return False
        return self.exact or (self.rounded(value) == value and (self.kind != "TYPE FLOAT" or value * 4 % 1 == 0))


class Program:
    def __init__(self, seed):
        self.random = random.Random(seed)
        self.values, self.expected, self.index = {}, [], 1
        self.globals, self.locals, self.joined = (self.numbers(prefix) for prefix in ("g", "l", "j"))
        self.texts = {"t1": "", "t2": "", "lt": ""}

    def numbers(self, prefix):
        pick = self.random
        shapes = SHAPES + [(16, 2), (18, 0)] * bool(OTHER)
        return [Number(f"{prefix}{n}x", KINDS[n % 4] if n < 8 else "", pick.choice(shapes), pick.random() < 0.7,
                       pick.random() < 0.4) for n in range(12)]

    def place(self):
        """A numeric field, how the program names it, and the key of its value."""
        pick = self.random
        group = pick.choice([self.globals, self.locals, self.joined])
        field = pick.choice(group)
        prefix = pick.choice(["", "apart."]) if group is self.joined else ""
        subscript, element = "", 0
        if field.array:
            text, element = pick.choice([("k", self.index), ("4 - k", 4 - self.index), ("2", 2), ("(k + 3) / 5", 1)])
            subscript = f"[{text}]"
        return field, prefix + field.name + subscript, (prefix == "apart.", field.name, element)

    def expression(self, depth):
        pick = self.random
        if depth == 0 or pick.random() < 0.2:
            if pick.random() < 0.6:
                _, text, key = self.place()
                return text, self.values.get(key, Fraction(0))
            text = pick.choice([str(pick.randrange(20)), f"{pick.randrange(99)}.{pick.randrange(100):02}", "0.25"])
            return text, Fraction(text)
        (left, a), (right, b) = self.expression(depth - 1), self.expression(pick.randrange(depth))
        form = pick.random()
        if form < 0.05:
            return f"ABS({left})", abs(a)
        if form < 0.1:
            return f"(-({left}))", -a
        if form < 0.15:
            text, truth = self.condition(0)
            return f"IF-THEN-ELSE({text}, {left}, {right})", a if truth else b
        if OTHER and form < 0.45:
            divisor = pick.choice([f"(ABS({right}) + 0.3)", "7", "k"])  # a zero would end the run
            return pick.choice([f"({left} % {right})", f"({left} / {divisor})"]), 0
        sign, operation = pick.choice([("+", add), ("-", sub), ("*", mul)])
        value = 0 if OTHER else operation(a, b)
        if abs(value) > 10**5 or value * 10**4 % 1:  # stays clear of the margins of doubles
            return left, a
        return f"({left} {sign} {right})", value

    def condition(self, depth):
        pick = self.random
        form = pick.random()
        if depth > 0 and form < 0.7:
            (left, a), (right, b) = self.condition(depth - 1), self.condition(depth - 1)
            if form < 0.1:
                return f"NOT ({left})", not a
            return (f"({left} AND {right})", a and b) if form < 0.4 else (f"({left} OR {right})", a or b)
        sign, relation = pick.choice(list(RELATIONS.items()))
        form = pick.random()
        if form < 0.15:
            name, word = pick.choice(list(self.texts)), pick.choice(WORDS[1:])
            return f'{name} {sign} "{word}"', relation(self.texts[name], word)
        _, name, key = self.place()
        (right, b), (last, c), a = self.expression(1), self.expression(0), self.values.get(key, 0)
        if form < 0.25:
            return f"{name} BETWEEN {right} AND {last}", b <= a <= c
        if form < 0.35:
            return f"{name} IN {{0 {last} 7}}", a in (0, c, 7)
        return f"{name} {sign} {right}", relation(a, b)

    def assignment(self):
        """Its text, the key that it changes, and the new value."""
        while True:
            field, name, key = self.place()
            text, value = self.expression(self.random.randrange(4))
            if OTHER or field.takes(value):
                return f"SET {name} = {text}", key, field.rounded(value)

    def statement(self):
        pick = self.random
        form = pick.random()
        if form < 0.05:
            self.index = pick.randint(1, ELEMENTS)
            return f"SET k = {self.index}"
        if form < 0.1:
            name, source = pick.choice(list(self.texts)), pick.choice(list(self.texts) + WORDS[1:])
            text = source if source in self.texts else f'"{source}"'
            self.texts[name] = self.texts.get(source, source)
            return f"SET {name} = {text}"
        if form < 0.25:
            _, name, key = self.place()
            self.expected.append(str(self.values.get(key, 0) * 1000))
            return f"MESSAGE STR({name} * 1000)"
        if OTHER and form < 0.27:
            return "INSERT one INSERT two INSERT apart"
        text, key, value = self.assignment()
        if form < 0.6:
            condition, truth = self.condition(2)
            otherwise = self.assignment()
            text = f"IF {condition} {text} ELSE {otherwise[0]} END-IF"
            key, value = (key, value) if truth else otherwise[1:]
        self.values[key] = value
        return text

    def source(self, statements):
        lines = ["FIELD k PIC 9 FIELD t1 PIC X(4) FIELD t2 PIC X(4)"]
        lines += ["FIELD " + field.definition() for field in self.globals + self.joined]
        for name, clause in ("one", ""), ("two", ""), ("apart", "NO-JOINS"):
            record = " ".join(field.name for field in self.random.sample(self.joined, len(self.joined)))
            lines.append(f'OBJECT {name} TYPE SEQUENTIAL FILE "{name}" {clause} RECORD {record} END-RECORD')
        lines += ["PROCEDURE main LOCAL lt PIC X(6)"] + ["LOCAL " + field.definition() for field in self.locals]
        lines += ["SET k = 1"] + ["OPEN one CREATE OPEN two CREATE OPEN apart CREATE"] * bool(OTHER)
        lines += [self.statement() for _ in range(statements)] + ["END-PROCEDURE"]
        return "".join(wrapped(line) for line in lines)


def wrapped(line):
    words = line.split(" ")
    return "".join(" ".join(words[at:at + 12]) + "\n" for at in range(0, len(words), 12))


def run(installation, source):
    """The lines that a program prints, and the files that it writes."""
    with tempfile.TemporaryDirectory() as work:
        with open(f"{work}/random.spl", "w") as file:
            file.write(source)
        for command in ["zorcmp", "-lnw", "random"], ["zorspl", "-b", "random"]:
            done = subprocess.run([f"{installation}/bin/{command[0]}"] + command[1:], cwd=work, text=True,
                                  env=dict(os.environ, TALVEN=installation), stdin=subprocess.DEVNULL,
                                  stdout=subprocess.PIPE, stderr=subprocess.STDOUT)
            if done.returncode != 0:
                sys.exit(f"{command[0]} failed:\n{done.stdout[-2000:]}")
        files = [open(f"{work}/{name}", "rb").read() for name in sorted(os.listdir(work)) if "random" not in name]
        return done.stdout.split(), files


def main():
    if not os.environ.get("TALVEN"):
        sys.exit(77)
    programs, statements = [int(word) for word in sys.argv[1:]] + [2, 1500][len(sys.argv) - 1:]
    first = int(os.environ.get("SEED", 1))
    for seed in range(first, first + programs):
        program = Program(seed)
        source = program.source(statements)
        printed, files = run(os.environ["TALVEN"], source)
        expected, expected_files = run(OTHER, source) if OTHER else (program.expected, files)
        for number, (got, wanted) in enumerate(zip(printed, expected), 1):
            if got != wanted:
                sys.exit(f"seed {seed}, message {number}: {got}, not {wanted}")
        if len(printed) != len(expected) or files != expected_files:
            sys.exit(f"seed {seed}: the number of messages or the records differ")


main()
