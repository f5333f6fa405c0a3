#!/usr/bin/env python3
"""Random enquiries before and after the builder has saved or converted them, and damaged ones.
STORM_ROUNDS is their number, STORM_SEED picks others."""
import glob
import os
import random
import re
import shutil
import sys

sys.dont_write_bytecode = True
from shop import *

ROUNDS = int(os.environ.get('STORM_ROUNDS', 40))
chance = random.Random(int(os.environ.get('STORM_SEED', 1)))
pick = chance.choice
FIELDS = {'clients': ['cust', 'town', 'sales'], 'items': ['nr', 'cust', 'qty', 'price', 'due']}


def some(things, least=1, most=3):
    return chance.sample(things, min(chance.randint(least, most), len(things)))


def maybe(text, likelihood=0.5):
    return text if chance.random() < likelihood else ''


class Statement:
    """The objects of a statement. It names a field always with a prefix or never."""

    def __init__(self, sources=None):
        self.sources = sources or pick([{'clients': 'clients'}, {'items': 'items'}, {'c': 'clients', 'items': 'items'},
                                        {'items': 'items', 'clients': 'clients'}, {'a': 'clients', 'ab': 'clients'}])
        twice = 'ab' in self.sources
        prefixed = {name: twice or chance.random() < 0.5 for names in FIELDS.values() for name in names}
        self.fields = list(dict.fromkeys((source + '.') * prefixed[name] + name
                                         for source, table in self.sources.items() for name in FIELDS[table]))

    def from_list(self):
        return ' from ' + ', '.join(name if name == table else f'{name} = {table}' for name, table in self.sources.items())

    def number(self, depth=1):
        field = pick([name for name in self.fields if not name.endswith(('town', 'due'))])
        field += f'[{chance.randint(1, 3)}]' * field.endswith('sales')
        if depth == 0:
            return field
        return pick(['{}', '{} + {}', '({} - {}) * 2', 'abs({} - 3)', 'idx(2, {},\n {})', '7 - {}']).format(
            field, self.number(depth - 1))

    def condition(self, depth=2):
        forms = [f'{self.number()} {pick(["<", ">=", "<>"])} {chance.randint(0, 20)}',
                 f'{self.number(0)} {maybe("not")} between 2 and 21', f'{self.number(0)} {maybe("not")} in {{1, 2, 3, 11}}',
                 f'{self.number(0)} in (select distinct s.qty from s = items where s.nr > 2)',
                 f'exists (select * from s = items\nwhere s.qty < {chance.randint(-2, 9)})']
        forms += [f'{name} not like \'B"%\'' for name in self.fields if name.endswith('town')]
        if depth == 0 or chance.random() < 0.3:
            return pick(forms)
        return pick(['{} and {}', '({} or {})', 'not ({} and\n{})']).format(self.condition(depth - 1), self.condition(depth - 1))

    def where(self):
        return maybe(' where ' + self.condition(), 0.7)


def list_clauses(columns, sums):
    """`columns` have names of their own; sorted by them, the rows have groups."""
    named = [name + f'[{chance.randint(1, 3)}]' * (name == 'sales') for name in columns]
    numbers = [name for name in named if name.startswith(('qty', 'price', 'sales', *sums))]
    clauses = [f'title line 1 is "It\'s", {chance.randint(1, 99)}', 'report width is 200', f'unique {pick(named)}',
               f'field title {pick(named)} "Two" \'li"nes\'', 'field order ' + ' '.join(some(named))]
    if len(named) > 1:
        clauses += [f'suppress {named[-1]}']
    for name in numbers[:1]:
        clauses += [f'total {name}', f'subtotal {name} with breaks {named[0]}', f'display pic of {name} is z,zz9.99-']
    return some(clauses, 0, 6), [f'new page on {named[0]}', 'no headings', f'unique record on {named[0]}']


def selection():
    """The text, and whether the report that it is converted to prints the very same values."""
    statement = Statement()
    plain = some(statement.fields)
    items, tail, sums = list(plain), '', ['worth']
    shape = chance.random()
    if shape < 0.15:
        items = ['*']
    elif shape < 0.3:
        source = pick(list(statement.sources))
        plain = [name for name in plain if name.startswith(source + '.')]
        items = [maybe('worth = 5'), source + '.*', maybe('17')]
    elif shape < 0.45:
        plain = [name for name in statement.fields if name.endswith('cust')][:1]
        items = plain + [f'worth = sum({statement.number(0)})', maybe('count(*)')]
        tail = f' group by {plain[0]}' + maybe(' having count(*) > 1')
    else:
        items += [maybe('worth = ' + statement.number()), maybe(f'1 + {statement.number()}'), maybe("'a\"b'", 0.2)]
    keys = [name for name in plain if not name.endswith('sales')]
    order = ' order by ' + ' '.join(name + maybe(' desc') for name in keys) if keys else ''
    text = maybe('//A Comment\n') + 'select ' + maybe('distinct ', 0.1) + ', '.join(filter(None, items))
    text += statement.from_list() + statement.where() + tail + order
    names = [name.split('.')[-1] for name in plain] + ['worth'] * any(item.startswith('worth') for item in items)
    if not names or len(set(names)) < len(names) or (shape < 0.15 and len(statement.sources) > 1):
        return text, True
    clauses, others = list_clauses(names, sums)
    others = some(others, 0, 1)
    is_alike = not others or others[0].startswith('unique')
    return text + '\nformat is lst ' + '\n'.join(clauses + others), is_alike


def change():
    table = pick(list(FIELDS))
    statement = Statement({table: table})
    kind = chance.random()
    if kind < 0.2:
        return f'delete {table} where {statement.condition()}'
    if kind < 0.5:
        names = [name for name in statement.fields if name.endswith(('qty', 'price', 'sales'))]
        targets = [name + sub for name in names for sub in (['[1]', '[2]', '[3]'] if name.endswith('sales') else [''])]
        return f'update {table} ' + ', '.join(f'{name} = abs({statement.number()})' for name in some(targets)) + statement.where()
    if kind < 0.6:
        return pick(['insert kept (amount remark months3) select * from clients',
                     'insert kept select 4, clients.* from clients where cust > 2',
                     'insert kept select 4, c.* from items c = clients where nr < 3'])
    statement = Statement()
    values = {'extra': statement.number(), 'amount': 'named = ' + statement.number(), 'remark': '"it\'s"'}
    arrays = [name for name in statement.fields if name.endswith('sales')]
    values.update({'months3': arrays[0]} if arrays and maybe('whole') else {'months3[2]': '3 * ' + statement.number(0)})
    targets = some(list(values), 2, 4)
    return f'insert into kept ({" ".join(targets)}) select ' + ', '.join(values[name] for name in targets) + \
        statement.from_list() + statement.where()


def zorsql(text, *options):
    write('asked.enq', text + '\n')
    done = run('zorsql', *options, 'asked', check=False)
    if done.returncode != 0:
        sys.exit(f'{text}\nends with {done.returncode}:\n{done.stdout}{done.stderr}')
    return done.stdout


def printed(text):
    """Without the date, the time and the page number."""
    zorsql(text, '-h', 'page.html')
    lines = re.sub(r'<[^>]*>|&#?\w+;', ' ', read('page.html')).splitlines()
    return [re.sub(r'(\d+[-/ ]\w+[-/ ]\d+ +)?(\d\d:\d\d(:\d\d)? +)?Page.*', '', line).strip() for line in lines]


def outcome(text):
    if re.match(r'(//.*\n)*select', text):
        return printed(text)
    zorsql(text, '-b')
    rows = [zorsql('select * from ' + table, '-e') for table in ('clients', 'items', 'kept')]
    for name in glob.glob('start/*'):
        shutil.copy(name, '.')
    return rows


def values_in(lines):
    return [value for line in lines for value in re.findall(r'(?<![\w\[.])\d[\d,.]*|Ayr|Bath|Cork', line)]


def saved_twice(texts, how='save'):
    saved, done = rewritten(texts, how)
    if done.returncode != 0:
        sys.exit(done.stdout + '\n' + texts[int(re.search(r'e(\d+)\.enq', done.stdout)[1])])
    again, done = rewritten(saved)
    for first, second in zip(saved, again):
        if how == 'save' and first != second or done.returncode != 0:
            sys.exit(f'{first}\nis saved again as\n{second}\n{done.stdout}')
    return saved


def damaged(text):
    words = re.findall(r'\s+|[^\s]+', text)
    for _ in range(chance.randint(1, 3)):
        place = chance.randrange(len(words))
        words[place] = pick(['', pick(words), pick(words) + ' ', words[place][:-1], chr(chance.randrange(256)), ' union ',
                             '[99999999999]', ' input "p" ', '\n#', ' // ', '.', '.*', '(', "3'x'", ' $1 '])
    text = ''.join(words)
    return text[:chance.randrange(len(text) + 1)] if chance.random() < 0.2 else text


with open_shop():
    os.mkdir('start')
    for name in glob.glob('clients.*') + glob.glob('items.*') + glob.glob('kept.*'):
        shutil.copy(name, 'start')
    lists = [selection() for _ in range(ROUNDS * 3 // 4)]
    texts = [text for text, _ in lists] + [change() for _ in range(ROUNDS // 4)]
    outcomes = [outcome(text) for text in texts]
    for text, before, saved in zip(texts, outcomes, saved_twice(texts)):
        if outcome(saved) != before:
            sys.exit(f'{text}\nand\n{saved}\ndiffer:\n{before}\n{outcome(saved)}')

    lists = lists[:ROUNDS // 3]
    for (text, is_alike), before, report in zip(lists, outcomes, saved_twice([text for text, _ in lists], 'convert')):
        after = printed(report)
        has_one_page = len(before) < 50 and zorsql(text, '-e') != ''
        if is_alike and has_one_page and values_in(after) != values_in(before):
            sys.exit('\n'.join([report, 'prints', *after, 'and not', *before]))

    grouped = 'select cust nr qty from items order by cust format is lst total qty '
    special = ['select nr qty from items where nr > 99 format is lst total qty', grouped + 'no headings',
               grouped + 'unique record on cust', grouped + 'unique record on cust subtotal qty with breaks cust',
               'select cust nr qty price from items order by cust nr format is lst unique cust unique record on cust '
               'subtotal qty with breaks cust subtotal price with breaks nr',
               grouped + 'new page on cust subtotal qty with breaks cust',
               grouped + 'suppress qty unique record on cust subtotal qty with breaks cust',
               'select cust nought = cust * 0 qty price from items order by cust format is lst suppress nought '
               'display pic price -z,zz9.99 subtotal price with breaks cust subtotal qty with breaks nought',
               'select town kind = cust * 0 qty part = qty from clients items order by town format is lst total qty unique record '
               'on kind subtotal part with breaks town subtotal qty with breaks kind',
               # The town of the line above comes back after others within a run, and its customer isn't shown.
               'select part = integer(nr / 3) nr cust town from clients items order by nr format is lst unique town unique record on part',
               'select nr town cust from clients items order by nr format is lst suppress cust unique town cust',
               'select part = integer(cust / 2) cust sales from clients order by cust format is lst suppress sales[2] '
               'unique sales[1] sales[2] unique record on part',
               'select cust nr qty from items group by cust format is lst total qty sort by cust desc nr',
               'select cust nr qty from items order by cust format is lst report width is 250',
               'select a.nr n = b.nr from a = items b = items format is lst total n',
               'select nr spent worn area = worn * worn qtr = nr / 4 large = nr * 1000000000000 from shifts format is lst '
               'display pic large -(16)9 total spent total worn total qtr total large']
    for text, report in zip(special, saved_twice(special, 'convert')):
        if values_in(printed(report)) != values_in(printed(text)):
            sys.exit('\n'.join([report, 'prints', *printed(report), 'and not', *printed(text)]))

    # What can still be read is saved in a form that lasts; the rest is left alone.
    broken = [damaged(pick(texts)) for _ in range(ROUNDS * 5)]
    saved_twice([saved for text, saved in zip(broken, rewritten(broken)[0]) if saved != text])
    rewritten(broken, 'convert')
