#!/usr/bin/env python3
"""The same question asked as a list, a report, an export, a SELECT and an EXTRACT, beside exact arithmetic. TALVEN names
the installation. STORM_ROUNDS is the number of questions, STORM_SEED picks others."""
import os
import random
import re
import subprocess
import sys
import tempfile
from collections import defaultdict
from decimal import ROUND_HALF_UP, Decimal

if not os.environ.get('TALVEN'):
    sys.exit(77)
PROGRAMS = os.path.abspath(os.environ['TALVEN'] + '/bin')
ROUNDS = int(os.environ.get('STORM_ROUNDS', 3))
chance = random.Random(int(os.environ.get('STORM_SEED', 1)))
ROWS = 25

FIELDS = '''
FIELD nr PIC 9(4)  FIELD grp PIC 9  FIELD town PIC X(3)  FIELD amt PIC S9(9).99  FIELD qty PIC S999  FIELD rate PIC 9.999
FIELD bal PIC S9(7).99 TYPE PACKED  FIELD due PIC S9(8).999
OBJECT sales TYPE INDEXED FILE "sales" RECORD nr grp town amt qty rate bal due END-RECORD
  KEY IS nr UNIQUE  KEY IS grp town nr
'''


def run(program, *arguments):
    done = subprocess.run([f'{PROGRAMS}/{program}', *arguments], stdin=subprocess.DEVNULL, capture_output=True, text=True)
    if done.returncode != 0:
        sys.exit(f'{program} {arguments} ended with {done.returncode}:\n{done.stdout}{done.stderr}')
    return done.stdout


def write(name, text):
    with open(name, 'w') as file:
        file.write(text)


def stored_row(number):
    size = chance.choice([1, 100, 10**4, 10**7])
    return {'nr': number, 'grp': chance.randint(0, 3), 'town': chance.choice(['Ayr', 'Bex', 'Ulm']),
            'amt': Decimal(chance.randint(-99 * size, 99 * size)) / 100, 'qty': chance.randint(-99, 999),
            'rate': Decimal(chance.choice([175, 70, 900, 5, 333, chance.randint(0, 9999)])) / 1000,
            'bal': Decimal(chance.randint(-10**6, 10**6)) / 100, 'due': Decimal(chance.randint(-10**10, 10**10)) / 1000}


# Little is left of these amounts, and that ends in half a cent: in three groups, and so in all together.
def balance_dues(rows):
    for group in range(4):
        members = [row for row in rows if row['grp'] == group]
        if members:
            members[0]['due'] -= sum(row['due'] for row in members)
            members[0]['due'] += Decimal(chance.randint(-10**6, 10**6)) / 100 + (Decimal('0.005') if group < 3 else 0)


# Each as it is written, and in exact arithmetic.
CALCULATIONS = [
    ('qty * bal * 0.9', lambda r: r['qty'] * r['bal'] * Decimal('0.9')),
    ('due', lambda r: r['due']),
    ('amt * rate', lambda r: r['amt'] * r['rate']),
    ('amt / 2', lambda r: r['amt'] / 2),
    ('amt * 7 / 107', lambda r: r['amt'] * 7 / 107),
    ('amt - bal * rate', lambda r: r['amt'] - r['bal'] * r['rate']),
    ('(amt + bal) / 8', lambda r: (r['amt'] + r['bal']) / 8),
    ('qty * 0.125', lambda r: r['qty'] * Decimal('0.125')),
    ('bal * 0.175', lambda r: r['bal'] * Decimal('0.175')),
    ('amt', lambda r: r['amt']),
]
CONDITIONS = [
    ('nr > 0', lambda r: True),
    ('amt > 0', lambda r: r['amt'] > 0),
    ('town = "Ayr" or qty < 500', lambda r: r['town'] == 'Ayr' or r['qty'] < 500),
    ('grp in (1, 2) and not bal < -50.25', lambda r: r['grp'] in (1, 2) and not r['bal'] < Decimal('-50.25')),
    ('amt * rate > 10', lambda r: r['amt'] * r['rate'] > 10),
    ('qty between 0 and 400 and town like "_l%"', lambda r: 0 <= r['qty'] <= 400 and r['town'][1] == 'l'),
]
PICTURE = '-(12)9.99'


def cents(number):
    return number.quantize(Decimal('0.01'), ROUND_HALF_UP)


def numbers(text):
    return [Decimal(word) for word in re.findall(r'-?\d+\.\d\d(?!\d)', text)]


def page(name):
    run('zorsql', '-h', 'page.html', name)
    with open('page.html') as file:
        return file.read()


def ask(rows, number):
    is_hard = number < 2  # these two calculations are hard for doubles, in all rows
    form, value = CALCULATIONS[number] if is_hard else chance.choice(CALCULATIONS)
    where, holds = CONDITIONS[0] if is_hard else chance.choice(CONDITIONS)
    chosen = sorted((row for row in rows if holds(row)), key=lambda row: (row['grp'], row['nr']))
    groups = defaultdict(list)
    for row in chosen:
        groups[row['grp']].append(value(row))
    sums = [cents(sum(values)) for values in groups.values()]
    whole = cents(sum(map(value, chosen)))
    wanted = [cents(number) for values in groups.values() for number in values + [sum(values)]] + [whole]

    select = f'select nr grp town amt qty rate bal due v = {form} from sales where {where} order by grp nr\n'
    only = 'suppress nr grp town amt qty rate bal due\n'
    listed = f'display pic of x is {PICTURE}\nsubtotal on x with breaks on grp\ntotal on x\nreport width 60\n'
    write('column.enq', select + 'format is lst\n' + only + listed.replace(' x', ' v'))
    write('set.enq', select + 'format is lst\n' + only + 'suppress v\nset w = ' + form + '\n' + listed.replace(' x', ' w'))
    write('report.enq', select + f'''format is rpt
detail
  print v pic {PICTURE}
after grp
  print sum({form}) pic {PICTURE}
report footer
  print sum(v) pic {PICTURE}
''')
    write('rows.enq', f'select grp s = sum({form}) from sales where {where} group by grp order by grp\n')
    write('all.enq', f'select s = sum({form}) from sales where {where}\n')
    write('ask.spl', FIELDS + f'''
FIELD v PIC S9(12).99  FIELD exact PIC S9(11).9(6)  FIELD s PIC S9(12).99  FIELD t PIC S9(11).9(6)  FIELD u PIC S9(11).9(6)
PROCEDURE main
  OPEN sales
  SELECT * FROM sales WHERE {where} ORDER BY grp, nr
  DETAIL SET v = {form} SET exact = {form} SET t += {form} MESSAGE str(v)
  AFTER grp SET s = SUM({form}) MESSAGE str(s) SET s = SUM(exact) MESSAGE "e " str(s)
  END-SELECT
  SET s = t MESSAGE str(s)
  SELECT grp, s = SUM({form}) FROM sales WHERE {where} GROUP BY grp DETAIL MESSAGE "g " str(s) END-SELECT
  EXTRACT sales ON INDEX 2 WHERE {where}
    SET u += {form}
  END-EXTRACT
  SET s = u MESSAGE "x " str(s)
END-PROCEDURE
''')
    answers = {name: numbers(page(name)) for name in ('column', 'set', 'report')}
    run('zorcmp', '-ln', 'ask')
    said = run('zorspl', '-b', 'ask').splitlines()
    answers['SELECT'] = [Decimal(line) for line in said if line[0] not in 'egx']
    if not chosen:
        return 0
    expected = dict.fromkeys(answers, wanted)
    for letter, way, total in ('e', 'SUM of what DETAIL sets', sums), ('g', 'GROUP BY', sums), ('x', 'EXTRACT', [whole]):
        answers[way] = [Decimal(line[2:]) for line in said if line[0] == letter]
        expected[way] = total
    answers['export'] = [cents(Decimal(line.split(',')[-1])) for name in ('rows', 'all')
                         for line in run('zorsql', '-l', name).splitlines()]
    expected['export'] = sums + [whole]
    for way, answer in answers.items():
        if answer != expected[way]:
            wrong = [f'{a} for {b}' for a, b in zip(answer, expected[way]) if a != b]
            print(f'{form} where {where}: {way} gives {len(answer)} of {len(expected[way])}, {wrong[:4]}')
            return 1
    return 0


def main():
    rows = [stored_row(number) for number in range(1, ROWS + 1)]
    balance_dues(rows)
    statements = [' '.join(f'SET {name} = {str(value) if name != "town" else repr(value)}' for name, value in row.items())
                  + ' INSERT sales' for row in rows]
    write('fill.spl', FIELDS + 'PROCEDURE main\nOPEN sales CREATE\n' + '\n'.join(statements) + '\nEND-PROCEDURE\n')
    run('zorcmp', '-ln', 'fill')
    run('zorspl', '-b', 'fill')
    run('zordict', 'create', 'firm')
    run('zordict', 'load', 'firm', 'fill.op6')
    sys.exit(sum(ask(rows, number) for number in range(ROUNDS)) > 0)


with tempfile.TemporaryDirectory() as folder:
    os.chdir(folder)
    os.environ.update(ZORDICT='firm', TMPDIR=folder, ASAN_OPTIONS='detect_leaks=0')
    main()
