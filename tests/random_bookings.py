#!/usr/bin/env -S python3 -B
"""Seeded random SELECT loops over joined files, whose bodies book each due to its account and its town in many ways. The rows
tell what they show, and here each booking is done again: every combination must come once, with what is stored by then, and in
the end the files must hold all bookings.

    random_bookings.py [PROGRAMS]

TALVEN names the installation; SEED is the first program's. With ZORSERVER=HOST the files are on that file server.
"""
import copy
import pathlib
import random
import sys
import tempfile

from random_programs import run, seeds

FILES = """FIELD nr PIC 99 FIELD who PIC 99 FIELD amount PIC 99 FIELD due PIC 99 FIELD town PIC 9 FIELD balance PIC 9(6)
FIELD mark PIC 9 FIELD booked PIC 9(6) FIELD found PIC 999
OBJECT accounts TYPE KIND FILE "accounts" RECORD mark who town balance END-RECORD ACCOUNT-KEYS
OBJECT dues TYPE KIND FILE "dues" RECORD nr who amount due END-RECORD DUE-KEYS
OBJECT towns TYPE KIND FILE "towns" RECORD town booked END-RECORD KEY town UNIQUE
"""
OTHERS = """OBJECT account LIKE accounts
OBJECT apart LIKE accounts NO-JOINS
OBJECT other-dues LIKE dues NO-JOINS
OBJECT other-towns LIKE towns NO-JOINS
"""
ACCOUNT_KEYS = {"KEY who UNIQUE": 1, "KEY mark who KEY who UNIQUE": 2, "KEY who UNIQUE KEY town who": 1, "KEY town KEY who UNIQUE": 2}
DUE_KEYS = {"KEY nr UNIQUE": 1, "KEY nr UNIQUE KEY who nr": 1, "KEY who nr KEY nr UNIQUE": 2}
PAY = "GET accounts ON INDEX {who} KEY IS {given}who LOCK SET balance -= {given}amount {mark} UPDATE accounts"
ORDERS = {"due, nr": ["due", "nr"], "balance, nr": ["balance", "nr"], "who, due, nr": ["who", "due", "nr"]}
ORDERS_OF_ONE = {"balance, who": ["balance", "who"], "town DESC, who": None, "who": ["who"]}
CONDITIONS = {"": lambda row: True, "balance > 10000": lambda row: row["balance"] > 10000, "mark = 0": lambda row: row["mark"] == 0,
              "due < 6": lambda row: row["due"] < 6, "booked < 50": lambda row: row["booked"] < 50}


class Firm:
    """What the files hold."""

    def __init__(self, pick):
        self.towns = {town: 0 for town in range(1, 4)}
        self.accounts = {who: dict(town=pick.randint(1, 3), balance=pick.randint(9000, 11000), mark=0) for who in range(1, 7)}
        self.dues = {nr: dict(who=pick.randint(1, 5), amount=pick.randint(1, 50), due=pick.randint(1, 9)) for nr in range(1, 16)}

    def row(self, nr, who):
        due = self.dues.get(nr, dict(who=who, amount=0, due=0))
        account = self.accounts[who]
        return dict(due, nr=nr, who=who, **account, booked=self.towns[account["town"]])

    def rows(self, is_outer):
        found = [(nr, due["who"]) for nr, due in self.dues.items()]
        return found + [(0, who) for who in self.accounts.keys() - {who for _, who in found} if is_outer]

    def inserts(self):
        lines = [f"SET town = {town} SET booked = 0 INSERT towns" for town in self.towns]
        lines += [f"SET who = {who} SET town = {of['town']} SET balance = {of['balance']} SET mark = 0 INSERT accounts"
                  for who, of in self.accounts.items()]
        return lines + [f"SET nr = {nr} SET who = {of['who']} SET amount = {of['amount']} SET due = {of['due']} INSERT dues"
                        for nr, of in self.dues.items()]


class Loop:
    """A statement, and what its body does."""

    def __init__(self, pick, kind, who_key, nr_key):
        self.is_single = pick.random() < 0.2  # the accounts alone, each of which pays the same
        self.is_outer, has_town = not self.is_single and pick.random() < 0.25, not self.is_single and pick.random() < 0.5
        objects = ["accounts", "dues"] + ["towns"] * has_town
        pick.shuffle(objects)
        if self.is_outer:
            objects = [name for name in objects if name != "dues"] + ["OUTER dues"]
        if self.is_single:
            objects = ["accounts"]
        self.has_town = has_town
        self.order = pick.choice(["", "", *(ORDERS_OF_ONE if self.is_single else ORDERS)])
        unfit = ["booked"] * (not has_town)
        unfit += ["due"] * (self.is_outer or self.is_single)  # that would decide about the rows without a due
        self.condition = pick.choice(["", *(each for each in CONDITIONS if not any(field in each for field in unfit))])
        columns = "nr, who, amount, due, mark, balance, town" + ", booked" * has_town
        self.columns = pick.choice(["*", "who, mark, balance, town" if self.is_single else columns])
        self.ways = [self.way(pick, kind, who_key) for _ in range(2)]
        self.deletes = None if self.is_single or pick.random() < 0.5 else (pick.randint(1, 15), pick.randint(1, 15))
        self.is_taken_back = kind == "INDEXED" and pick.random() < 0.3
        statement = f"SELECT {self.columns} FROM {', '.join(objects)}"
        is_plain = not (self.is_outer or self.is_single or self.condition or self.order or self.columns == "*")
        if is_plain and pick.random() < 0.5:
            statement += f" WHERE nr < 8 UNION ALL {statement} WHERE nr > 7"
        statement += f" WHERE {self.condition}" * bool(self.condition) + f" ORDER BY {self.order}" * bool(self.order)
        statement += " FOR UPDATE" * (self.is_single and pick.random() < 0.5)
        self.lines = [statement, "DETAIL", "SET nr = 0 SET amount = 7" * self.is_single,
                      'MESSAGE "row " str(nr) " " str(who) " " str(balance) " " str(mark)' + ' " " str(booked)' * has_town,
                      "IF nr % 2 = 0", self.ways[0][0], "ELSE", self.ways[1][0], "END-IF"]
        if self.deletes:
            first, gone = self.deletes
            delete = f"GET other-dues ON INDEX {nr_key} KEY IS {gone} LOCK ON ERROR 111 ELSE DELETE other-dues END-ON"
            if self.is_taken_back:
                delete = f"TRANSACTION BEGIN {delete} TRANSACTION ROLL-BACK"
            self.lines.append(f"IF nr = {first} {delete} END-IF")
        if pick.random() < 0.2:
            self.lines.append(pick.choice(["SELECT * FROM accounts, dues DETAIL SET found += 1 END-SELECT",
                                           "SELECT found = COUNT(*) FROM accounts DETAIL END-SELECT",
                                           "EXTRACT apart SET found += 1 END-EXTRACT"]))
        self.has_fee = pick.random() < 0.3  # taken when the loop has read the next row
        if self.has_fee:
            fees = [f"GET apart ON INDEX {who_key} KEY IS who LOCK SET apart.balance -= 1 UPDATE apart"]
            fees += ["DO pay PARAMETERS who 1 0", 'CALL "called" PARAMETERS who 1 0'] * (kind == "INDEXED")
            self.lines += ["AFTER " + "nr " * (not self.is_single) + "who", pick.choice(fees)]
        self.lines.append("END-SELECT")

    def way(self, pick, kind, who_key):
        """The text, and whether it books, marks, books to the town."""
        marks, in_town = pick.random() < 0.3, self.has_town and pick.random() < 0.5
        mark = "SET mark = 1" * marks
        apart = "SET apart.mark = 1" * marks
        ways = [f"GET apart ON INDEX {who_key} KEY IS who LOCK SET apart.balance = balance - amount {apart} UPDATE apart",
                f"GET account ON INDEX {who_key} KEY IS who LOCK SET balance -= amount {mark} UPDATE account",
                PAY.format(who=who_key, given="", mark=mark)]
        if self.order == "" and self.columns == "*":
            ways += 2 * [f"SET balance -= amount {mark} UPDATE accounts NO-WARNINGS"]
        if kind == "INDEXED":
            ways += [f"DO pay PARAMETERS who amount {marks:d}", f'CALL "called" PARAMETERS who amount {marks:d}']
        text = pick.choice(ways)
        if in_town:
            text += " GET other-towns KEY IS town LOCK SET other-towns.booked = booked + amount UPDATE other-towns"
        books = True
        if kind == "INDEXED" and "CALL" not in text and pick.random() < 0.3:
            books = pick.random() < 0.5
            text = f"TRANSACTION BEGIN {text} TRANSACTION {'COMMIT' if books else 'ROLL-BACK'}"
        return text, books, marks, in_town

    def check(self, firm, lines):
        """What the rows tell is right by now; then the firm books as the body does."""
        at_start = copy.deepcopy(firm)
        keys = [(0, who) for who in firm.accounts] if self.is_single else firm.rows(self.is_outer)
        expected = [key for key in keys if CONDITIONS[self.condition](firm.row(*key))]
        shown = []
        for line in lines:
            nr, who, *values = map(int, line.split()[1:])
            if (nr, who) not in expected:
                return f"{line} comes again, or is none"
            expected.remove((nr, who))
            shown.append((nr, who))
            row = firm.row(nr, who)
            row["amount"] += 7 * self.is_single
            stored = [row[field] for field in ["balance", "mark"] + ["booked"] * self.has_town]
            if values != stored:
                return f"{line}, and not {stored}"
            _, books, marks, in_town = self.ways[nr % 2]
            if books:
                firm.accounts[who]["balance"] -= row["amount"]
                firm.accounts[who]["mark"] |= marks
                firm.towns[row["town"]] += row["amount"] * in_town
            firm.accounts[who]["balance"] -= self.has_fee
            if self.deletes and nr == self.deletes[0] and not self.is_taken_back:
                gone = firm.dues.pop(self.deletes[1], None)
                if gone and (self.deletes[1], gone["who"]) in expected:
                    expected.remove((self.deletes[1], gone["who"]))
                    rows_left = [*shown, *((nr, due["who"]) for nr, due in firm.dues.items())]
                    if self.is_outer and gone["who"] not in [who for _, who in rows_left]:
                        expected.append((0, gone["who"]))
        if expected:
            return f"{expected} don't come"
        by = dict(ORDERS, **ORDERS_OF_ONE).get(self.order)
        if by:
            place = [[at_start.row(*key)[field] for field in by] for key in shown if key in keys]
            if place != sorted(place):
                return f"the order is {shown}"
        return None


def write_source(work, name, kind, keys, text):
    text = (FILES + text).replace("KIND", kind).replace("ACCOUNT-KEYS", keys[0]).replace("DUE-KEYS", keys[1])
    pathlib.Path(work, f"{name}.spl").write_text(text)
    run(work, "zorcmp", "-lnw", name)


def check(seed, kind):
    pick = random.Random(seed)
    keys = pick.choice([*ACCOUNT_KEYS]), pick.choice([*DUE_KEYS])
    who_key = ACCOUNT_KEYS[keys[0]]
    firm = Firm(pick)
    loops = [Loop(pick, kind, who_key, DUE_KEYS[keys[1]]) for _ in range(8)]
    text = 'LINK "library"\n' * (kind == "INDEXED") + OTHERS + "PROCEDURE main\n"
    text += "".join(f"OPEN {name} {'TRUNCATE PERMANENT' if kind == 'INDEXED' else 'CREATE'}\n" for name in ("accounts", "dues", "towns"))
    text += "\n".join(firm.inserts()) + "\n"
    text += "".join(f'MESSAGE "loop"\n' + "\n".join(loop.lines) + "\n" for loop in loops)
    text += 'MESSAGE "loop" EXTRACT apart MESSAGE str(apart.who) " " str(apart.balance) " " str(apart.mark) END-EXTRACT\n'
    text += 'EXTRACT other-towns MESSAGE str(other-towns.town) " " str(other-towns.booked) END-EXTRACT\nEND-PROCEDURE\n'
    given = "PARAMETERS p-who PIC 99 p-amount PIC 99 p-mark PIC 9\n"
    pay = PAY.format(who=who_key, given="p-", mark="IF p-mark = 1 SET mark = 1 END-IF") + "\nEND-PROCEDURE\n"
    with tempfile.TemporaryDirectory() as work:
        if kind == "INDEXED":
            write_source(work, "library", kind, keys, f"PROCEDURE pay EXPORT {given}{pay}")
            write_source(work, "called", kind, keys, f"PROCEDURE main {given}{pay}")
        write_source(work, "bookings", kind, keys, text)
        printed = [" ".join(line.split()) for line in run(work, "zorspl", "-b", "bookings").splitlines()]
    printed = [line for line in printed if line != "*** Rolling back current transaction ***"]
    parts = "\n".join(printed).split("loop")[1:]
    for loop, part in zip(loops, parts):
        lines = part.strip().splitlines()
        rows = [line for line in lines if line.startswith("row ")]
        wrong = loop.check(firm, rows) or (None if rows == lines else "\n".join(lines))
        if wrong:
            sys.exit(f"seed {seed} {kind} {keys}\n" + "\n".join(loop.lines) + f"\n{wrong}\n" + "\n".join(lines))
    stored = [f"{who} {of['balance']} {of['mark']}" for who, of in firm.accounts.items()]
    stored += [f"{town} {booked}" for town, booked in firm.towns.items()]
    if sorted(parts[-1].split("\n")[1:]) != sorted(stored):
        sys.exit(f"seed {seed}: the files hold {parts[-1]}, not {stored}")


def main():
    for seed in seeds():
        check(seed, ["INDEXED", "INDEXED", "MEMORY"][seed % 3])


main()
