"""A small firm in a folder of its own, for the tests of saved enquiries. TALVEN names the installation,
REWRITE the program rewrite_enquiry."""
import os
import subprocess
import sys
import tempfile

if not os.environ.get('TALVEN') or not os.environ.get('REWRITE'):
    sys.exit(77)
PROGRAMS = os.path.abspath(os.environ['TALVEN'] + '/bin')
REWRITE = os.path.abspath(os.environ['REWRITE'])

SOURCE = '''
FIELD cust PIC 99  FIELD town PIC X(6)  FIELD sales PIC S9(5) OCCURS 3
FIELD nr PIC 999  FIELD qty PIC S9(5)  FIELD price PIC 9(4).99  FIELD due TYPE DATE  FIELD spent TYPE TIME  FIELD worn PIC 99 TYPE ZONED
FIELD amount PIC S9(7)  FIELD extra PIC S9(7)  FIELD remark PIC X(12)  FIELD months3 PIC S9(5) OCCURS 3
OBJECT clients TYPE INDEXED FILE "clients" RECORD cust town sales END-RECORD KEY IS cust UNIQUE
OBJECT items TYPE INDEXED FILE "items" RECORD nr cust qty price due END-RECORD KEY IS nr UNIQUE
OBJECT shifts TYPE INDEXED FILE "shifts" RECORD nr spent worn END-RECORD KEY IS nr UNIQUE
OBJECT kept TYPE INDEXED FILE "kept" RECORD amount extra remark months3 END-RECORD KEY IS amount
PROCEDURE main
OPEN clients CREATE  OPEN items CREATE  OPEN kept CREATE  OPEN shifts CREATE
'''


def run(program, *arguments, check=True):
    # Other tests search the installed programs for leaks, which takes a quarter of so short a run.
    environment = None if program == REWRITE else {**os.environ, 'ASAN_OPTIONS': 'detect_leaks=0'}
    done = subprocess.run([os.path.join(PROGRAMS, program), *arguments], stdin=subprocess.DEVNULL,
                          capture_output=True, encoding='latin-1', env=environment)
    if check and done.returncode != 0:
        sys.exit(f'{program} {" ".join(arguments[:3])} ended with {done.returncode}:\n{done.stdout}{done.stderr}')
    return done


def write(name, text):
    with open(name, 'w', encoding='latin-1', newline='') as file:
        file.write(text)


def read(name):
    with open(name, encoding='latin-1', newline='') as file:
        return file.read()


def rewritten(texts, how='save'):
    """The texts as the builder leaves them, and the run."""
    names = [f'e{number}.enq' for number in range(len(texts))]
    for name, text in zip(names, texts):
        write(name, text)
    done = run(REWRITE, how, *names, check=False)
    ended_early = len(names) > 1 and 'all read' not in done.stderr
    if done.returncode not in (0, 1) or ended_early or 'Sanitizer' in done.stderr:
        sys.exit(f'the builder ended with {done.returncode}:\n{done.stdout[-500:]}{done.stderr}')
    return [read(name) for name in names], done


def open_shop():
    folder = tempfile.TemporaryDirectory()
    os.chdir(folder.name)
    os.environ.update(ZORDICT='firm', ZORUSRDICT='', TMPDIR=folder.name)
    lines = []
    for cust in range(1, 6):
        lines += [f'SET cust = {cust} SET town = "{["Ayr", "Bath", "Cork"][cust % 3]}"']
        lines += [f'SET sales[{month}] = {(cust * month * 7) % 5 + 10 * month}' for month in (1, 2, 3)] + ['INSERT clients']
    for nr in range(1, 13):
        lines += [f'SET nr = {nr} SET cust = {nr * 5 % 4 + 1} SET qty = {nr * 7 % 11 - 2} SET price = {nr * 1.25}',
                  f'SET due = {nr}/03/2020 INSERT items',
                  f'SET spent = {6000 + nr} SET worn = {80 + nr} INSERT shifts']
    write('fill.spl', SOURCE + '\n'.join(lines) + '\nEND-PROCEDURE\n')
    run('zorcmp', '-ln', 'fill')
    run('zorspl', '-b', 'fill')
    run('zordict', 'create', 'firm')
    run('zordict', 'load', 'firm', 'fill.op6')
    return folder
