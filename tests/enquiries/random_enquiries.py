#!/usr/bin/env python3
"""Random enquiries and changes, beside SQLite on the same records. TALVEN names the installation.
STORM_ROUNDS is the number of enquiries, STORM_SEED picks others."""
import os
import random
import sqlite3
import subprocess
import sys
import tempfile

if not os.environ.get('TALVEN'):
    sys.exit(77)
PROGRAMS = os.path.abspath(os.environ['TALVEN'] + '/bin')
ROUNDS = int(os.environ.get('STORM_ROUNDS', 300))
chance = random.Random(int(os.environ.get('STORM_SEED', 1)))

# Every object has these fields, behind its own name: ta_grp.
PICTURES = {'nr': '999', 'grp': '9', 'num': 'S99', 'amt': 'S999.99 TYPE PACKED', 'txt': 'X(3)'}
KEYS = {
    'ta': ['nr UNIQUE', 'grp DESC num', 'txt amt DESC'],
    'tb': ['grp nr UNIQUE', 'num DESC', 'amt'],
    'tc': ['txt DESC grp num DESC', 'nr'],
    'td': ['num grp', 'txt'],
}
SIZES = {'ta': 40, 'tb': 25, 'tc': 15, 'td': 12}
RELATIONS = ['=', '=', '<>', '<', '<=', '>', '>=']


class Text:
    """The same thing in an enquiry's words and in SQLite's."""

    def __init__(self, ours, theirs=None):
        self.ours, self.theirs = ours, ours if theirs is None else theirs


def text(form, *parts):
    parts = [part if isinstance(part, Text) else Text(str(part)) for part in parts]
    return Text(form.format(*(part.ours for part in parts)), form.format(*(part.theirs for part in parts)))


def listed(parts):
    return text(', '.join(['{}'] * len(parts)), *parts)


# --- values ---

def stored_value(kind):
    if kind == 'txt':
        return ''.join(chance.choices('abc', k=chance.randint(1, 3)))
    return {'nr': chance.randint(1, 40), 'grp': chance.randint(0, 5), 'num': chance.randint(-6, 6),
            'amt': chance.randint(-12, 12) / 4}[kind]


def like_pattern():
    """A _ stands first only: further on it could meet the blanks that pad a field, which SQLite doesn't have."""
    return chance.choice('abc%_') + ''.join(chance.choices('abc%%', k=chance.randint(0, 2)))


def literal(kind):
    """Mostly one that the field may have; sometimes one that it can't hold."""
    if chance.random() < 0.85:
        return repr(stored_value(kind))
    return repr(chance.choice(['abca', 'd', 'bbbb'] if kind == 'txt' else [-1, 2.5, -0.125, 1000, -1000]))


def field(table, kind, prefixed=True):
    return (table + '.' if prefixed else '') + table + '_' + kind


def any_kind():
    return chance.choice(list(PICTURES))


# --- conditions ---

def sub_select(value, kind, tables, may_refer):
    table = chance.choice([other for other in KEYS if other not in tables])
    inner, where = field(table, kind), condition([table], 1, sub_selects=False)
    if may_refer and chance.random() < 0.5:
        link = any_kind()
        where = text('({}) and {} {} {}', where, field(table, link), chance.choice(RELATIONS), field(tables[0], link))
    rows = text('select {} from {} where {}', inner, table, where)
    relation, form = chance.choice(RELATIONS), chance.randrange(5 if may_refer else 4)
    if form == 0:
        return text('{} {} ({})', value, chance.choice(['in', 'not in']), rows)
    if form == 1:
        return text('exists ({})', rows)
    if form == 4:
        return text('{} {} (select {}({}) from {})', value, relation, chance.choice(['min', 'max']), inner, table)
    theirs = ('exists (select 1 from {} where ({}) and {} {} {})' if form == 2 else
              'not exists (select 1 from {} where ({}) and not {} {} {})')
    return Text(f'{value} {relation} {"any" if form == 2 else "all"} ({rows.ours})',
                theirs.format(table, where.theirs, value, relation, inner))


def comparison(tables, prefixed, sub_selects):
    kind = any_kind()
    value, form = field(chance.choice(tables), kind, prefixed), chance.randrange(10)
    negation = chance.choice(['', '', 'not '])
    if form == 0:
        return text('{} {}between {} and {}', value, negation, literal(kind), literal(kind))
    if form == 1:
        return text('{} {}in ({})', value, negation, listed([literal(kind) for _ in range(chance.randint(1, 4))]))
    if form == 2 and sub_selects:
        return sub_select(value, kind, tables, may_refer=prefixed)
    if form == 3:
        return text('{} {} {}', literal(kind), chance.choice(RELATIONS), value)
    if form in (4, 5) and kind == 'txt':
        return text("{} {}like '{}'", value, negation, like_pattern())
    if form == 4:
        other = field(chance.choice(tables), chance.choice(['grp', 'num']), prefixed)
        return text('{} {} {} * 2 - 1', value, chance.choice(RELATIONS), other)
    return text('{} {} {}', value, chance.choice(RELATIONS), literal(kind))


def condition(tables, depth, prefixed=True, sub_selects=True):
    form = chance.randrange(6) if depth > 0 else 0
    if form < 2:
        return comparison(tables, prefixed, sub_selects)
    left, right = (condition(tables, depth - 1, prefixed, sub_selects) for _ in range(2))
    return text(['{} and {}', '({}) and ({})', '({} or {})', 'not ({} %s {})' % chance.choice(['and', 'or'])][form - 2],
                left, right)


# --- statements ---

def aggregate(tables, numeric=False):
    table = chance.choice(tables)
    return chance.choice([
        'count(*)', f'count(distinct {field(table, any_kind())})', f'sum({field(table, "amt")})',
        f'sum(distinct {field(table, "num")})', f'min({field(table, "num")})',
        f'max({field(table, "amt" if numeric else "txt")})'])


def named(number, expression):
    return Text(f'result{number} = {expression}', expression)


def enquiry():
    """Its text, and the places of the columns that it is ordered by."""
    tables = chance.sample(list(KEYS), chance.choice([1, 1, 2, 2, 3]))
    where = text('({})', condition(tables, 2))
    for one, other in zip(tables, tables[1:]):
        kind = any_kind()
        where = text('{} = {} and {}', field(one, kind), field(other, kind), where)
    fields = chance.sample([field(table, kind) for table in tables for kind in PICTURES], chance.randint(1, 3))
    distinct, groups = '', Text('')
    if chance.random() < 0.35:
        fields = fields[:chance.randint(0, 2)]
        columns = fields + [named(i, aggregate(tables)) for i in range(chance.randint(1, 2))]
        having = Text('', 'having count(*) > 0')  # no rows give no row
        if chance.random() < 0.4:
            test = f'{aggregate(tables, numeric=True)} {chance.choice(RELATIONS)} {chance.randint(0, 3)}'
            having = Text('having ' + test, f'{having.theirs} and {test}')
        groups = text('{} {}', 'group by ' + ', '.join(fields) if fields else '', having)
    else:
        distinct = chance.choice(['', '', 'distinct'])
        columns = fields + [named(0, field(tables[0], 'amt') + ' * 2 + 1')] * chance.randint(0, 1)
    order = chance.sample(range(len(fields)), chance.randint(0, len(fields)))
    order_by = ', '.join(fields[place] + chance.choice(['', ' desc']) for place in order)
    return text('select {} {} from {} where {} {} {}', distinct, listed(columns), ', '.join(tables), where, groups,
                'order by ' + order_by if order else ''), order


def change(database):
    """Its text, and the object that it changes."""
    table, form = chance.choice(list(KEYS)), chance.randrange(4)
    size = database.execute('select count(*) from ' + table).fetchone()[0]
    if form == 0 and size > 8:
        where = condition([table], 1, prefixed=False)
        return text('delete from {} where {} = {} and ({})', table, field(table, 'grp', False), literal('grp'), where), table
    if form == 1 and table in ('tc', 'td') and size < 60:  # they have no unique key
        source = chance.choice(list(KEYS))
        return text('insert into {} select {} from {} where {}', table,
                    listed([field(source, kind) for kind in PICTURES]), source, condition([source], 2)), table
    values = {'grp': '5 - {}', 'num': '0 - {}', 'amt': '{} + 0.25', 'txt': repr(stored_value('txt'))}
    assignments = [field(table, kind, False) + ' = ' + values[kind].format(field(table, kind, False))
                   for kind in chance.sample(list(values), chance.randint(1, 2))]
    return text('update {} set {} where {}', table, listed(assignments), condition([table], 2, prefixed=False)), table


# --- running ---

def run(program, *arguments):
    done = subprocess.run([f'{PROGRAMS}/{program}', *arguments], stdin=subprocess.DEVNULL, capture_output=True, text=True)
    if done.returncode != 0:
        asked = open('random.enq').read() if program == 'zorsql' else ''
        sys.exit(f'{asked}{program} ended with {done.returncode}:\n{done.stdout}{done.stderr}')
    return done.stdout


def zorsql(option, statement):
    with open('random.enq', 'w') as file:
        print(statement.ours, file=file)
    return run('zorsql', option, 'random')


def fill(database):
    definitions, statements = [], []
    for table, keys in KEYS.items():
        names = [field(table, kind, False) for kind in PICTURES]
        definitions += [f'FIELD {name} PIC {picture}' for name, picture in zip(names, PICTURES.values())]
        definitions.append(f'OBJECT {table} TYPE INDEXED FILE "{table}" RECORD {" ".join(names)} END-RECORD')
        definitions += ['KEY IS ' + ' '.join(field(table, word, False) if word in PICTURES else word for word in key.split())
                        for key in keys]
        statements.append(f'OPEN {table} CREATE')
        database.execute(f'create table {table} ({", ".join(names)})')
        for number in range(1, SIZES[table] + 1):
            record = [number] + [stored_value(kind) for kind in list(PICTURES)[1:]]
            statements += [f'SET {name} = {value!r}' for name, value in zip(names, record)] + ['INSERT ' + table]
            database.execute(f'insert into {table} values (?, ?, ?, ?, ?)', record)
    with open('fill.spl', 'w') as file:
        print('\n'.join(definitions + ['PROCEDURE main'] + statements + ['END-PROCEDURE']), file=file)
    run('zorcmp', '-ln', 'fill')
    run('zorspl', '-b', 'fill')
    run('zordict', 'create', 'firm')
    run('zordict', 'load', 'firm', 'fill.op6')


def comparable(row):
    return tuple(value if isinstance(value, str) and value.isalpha() else float(value) for value in row)


def compare(database, statement, order, after=''):
    ours = [comparable(line.split('|')) for line in zorsql('-e', statement).splitlines()]
    theirs = [comparable(row) for row in database.execute(statement.theirs)]

    def in_order(rows):
        return [[row[place] for place in order] for row in rows]
    if sorted(ours) != sorted(theirs) or in_order(ours) != in_order(theirs):
        sys.exit(f'{after}\n{statement.ours}\ngives  {ours}\nSQLite {theirs}')
    return len(ours)


def main():
    database = sqlite3.connect(':memory:')
    fill(database)
    answered = sum(compare(database, *enquiry()) > 0 for _ in range(ROUNDS))
    if answered < ROUNDS // 3:
        sys.exit(f'only {answered} enquiries had rows')
    for _ in range(ROUNDS // 6):
        statement, table = change(database)
        zorsql('-b', statement)
        database.execute(statement.theirs)
        compare(database, Text('select * from ' + table), [], after=statement.ours)


with tempfile.TemporaryDirectory() as folder:
    os.chdir(folder)
    # Other tests search for leaks, which takes a quarter of so short a run.
    os.environ.update(ZORDICT='firm', TMPDIR=folder, ASAN_OPTIONS='detect_leaks=0')
    main()
