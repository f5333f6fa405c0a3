#!/usr/bin/env python3
"""The exact texts that the builder saves and converts, and the errors that leave a file as it is."""
import os
import re
import sys

sys.dont_write_bytecode = True
from shop import *

LONG = 'x' * 600
LST = 'format is lst\n'
SAVED = [
    (f'//Hello `World`\n//\n///usr\n//// old\n// {LONG}\n', f'// Hello `World`\n//\n// /usr\n//// old\n// {LONG}\n'),
    ('SELECT UNIQUE c.Town, sales, sales[2], v = qty*2 + sum(qty) FROM c = clients, OPTIONAL items\n'
     'having v > 1 group c.town where sales[1] in {1, 2} and\n town like "A%" order on c.town desc',
     'select\ndistinct\n\tc.town\n\tsales\n\tsales[2]\n\tv = qty*2 + sum (qty)\nfrom\n\tc = clients\n\touter items\n'
     'where\n\tsales[1] in { 1 2 } and\n\ttown like "A%"\norder by c.town descending\ngroup by c.town\n'
     'having\n\tv > 1\n' + LST),
    ('select nr, c.*, qty from items c = clients format external',
     'select\n\tnr\n\tc.cust\n\tc.town\n\tc.sales\n\tqty\nfrom\n\titems\n\tc = clients\nformat is external\n'),
    ('select clients.* from clients where cust = 1 format excel \'a "b"\'',
     'select\n\tclients.*\nfrom\n\tclients\nwhere\n\tcust = 1\nformat is excel \'a "b"\'\n'),
    # Without its prefix the sort field would join the objects, or clash with the condition's.
    ('select * from clients items where items.nr > 2 sort by cust nr qty',
     'select\n\t*\nfrom\n\tclients\n\titems\nwhere\n\titems.nr > 2\norder by clients.cust items.nr qty\n' + LST),
    ('select items.* from clients items where nr > 2 sort by cust nr',
     'select\n\titems.*\nfrom\n\tclients\n\titems\nwhere\n\tnr > 2\norder by items.cust nr\n' + LST),
    ('select nr from items where exists (select distinct * from clients where town = "a")',
     'select\n\tnr\nfrom\n\titems\nwhere\n\texists (select distinct * from clients where town = "a" )\n' + LST),
    ('select t = input upper-case alpha justify 4 help "It\'s" \'Say "x"\', v = qty * input money "Rate" from items',
     'select\n\tt = input\n\t\talpha\n\t\tuppercase\n\t\tjustify 4\n\t\thelp is "It\'s"\n\t\tprompt is \'Say "x"\'\n'
     '\tv = qty * input money prompt is "Rate"\nfrom\n\titems\n' + LST),
    ('update clients sales[2] = 1 town = input lower_case help "h" "Town" sales[1] = sales[2]',
     'update clients\nset\n\tsales[2] = 1\n\ttown = input alpha lowercase help is "h" "Town"\n\tsales[1] = sales[2]\n'),
    ('insert kept (extra months3 amount) select c.cust sales n = input number "N" from c = clients',
     'insert into kept\n(\n\textra\n\tmonths3\n\tamount\n)\nselect\n\tc.cust\n\tsales\n\tn = input\n\t\tnumeric\n'
     '\t\tprompt is "N"\nfrom\n\tc = clients\n'),
    ('delete items where qty not between 1 and 2', 'delete from items\nwhere\n\tqty not between 1 and 2\n'),
    (f'select nr from items format rpt // Kept\r\n#if 0\n  {LONG} "',
     f'select\n\tnr\nfrom\n\titems\nformat is rpt // Kept\r\n#if 0\n  {LONG} "\n'),
    ('select nr from items union all select cust,\n\'a\' from clients where town = \'"\' order nr',
     'select\n\tnr\nfrom\n\titems\nunion all\nselect cust\n\t"a"\nfrom clients\nwhere town = \'"\'\norder by nr\n' + LST),
    ('select * from clients total sales[3] new page town sub-total sales[1] with breaks cust within 2, 4\n'
     'display type cust money display pic sales[2] is zz,zz9 field title town \'A\' "B" fields order town cust town\n'
     'unique record town distinct town suppress cust title row 2 "T" today() pic dd/mm/yy no header report width 80\n'
     'sort desc town cust',
     'select\n\t*\nfrom\n\tclients\norder by town descending cust\n' + LST + 'report width is 80\nno headings\n'
     'title line 2 is "T" today () pic dd/mm/yy\nsuppress cust\nunique town\nunique record on town\n'
     'field order is town cust\nfield title of town is "A" "B"\ndisplay pic of sales[2] is zz,zz9\n'
     'display type of cust is money\ntotal on sales[3]\nsubtotal on sales[1]\n\twith breaks on cust\n\twithin 2 4\n'
     'new page on town\n'),
    ('select nr due from items display pic due "DD mmm yy" display pic nr \'z,zz9\'',
     'select\n\tnr\n\tdue\nfrom\n\titems\n' + LST + 'display pic of nr is z,zz9\ndisplay pic of due is ddbmmmbyy\n'),
    # ORDER BY would choose another row of each group.
    ('select cust nr from items group by cust sort by cust nr',
     'select\n\tcust\n\tnr\nfrom\n\titems\ngroup by cust\n' + LST + 'sort by cust nr\n'),
    ('select whose = town, n = qty + 1 from clients items group by town order by town',
     'select\n\twhose = town\n\tn = qty + 1\nfrom\n\tclients\n\titems\norder by whose\ngroup by whose\n' + LST),
    ('select nr qty cust from items subtotal qty with breaks cust subtotal nr with breaks qty',
     'select\n\tnr\n\tqty\n\tcust\nfrom\n\titems\n' + LST +
     'subtotal on qty\n\twith breaks on cust\nsubtotal on nr\n\twith breaks on qty\n'),
]

NR = 'select nr from items '
REFUSED = [
    ('drop items', 'SEL/UPD/INS/DEL required'),
    ('#define A 1\n' + NR, 'line 1: ERROR  Lines that begin with #'),
    (NR + '\n// late', 'Comments only allowed at start of text'),
    (NR + 'where nr = ""', 'Invalid character'),
    (NR + 'on index 1', 'Object name expected'),
    (NR + 'order by nr asc', 'Field name expected'),
    (NR + 'where nr in (1, 2)', 'Invalid operator'),
    (NR + 'where nr = 1 where nr = 2', 'Duplicate or incompatible clause'),
    (NR + 'where nr = select 1 from items', 'Sub query must be within brackets'),
    (NR + 'where ' + '(' * 5000, 'complex'),
    (NR + 'format csv', 'Unknown report format'),
    (NR + 'format lotus total nr', 'Unknown text after query'),
    (NR + 'format lst if nr = 1 endif', 'Statement not implemented yet'),
    (NR + 'total qty', 'Field not in SELECT list'),
    (NR + 'title line 10 is "a"', 'Numeric value invalid'),
    (NR + 'union\n\nselect nr + from items', 'line 3: ERROR  End of text found in expression'),
    ('select ab.nr from ab = items order by a.nr', 'Field not in SELECT list'),
    ('select sales from clients total sales[4]', 'Numeric value invalid'),
    ('select sales cust from clients total sales[cust + 1]', 'Numeric value invalid'),
    ('select sum(abs(qty) + max(qty)) from items', 'cannot be nested'),
    ('select *, nr from items', 'No other selections allowed'),
    ('update items qty = 1 format lst', 'Unknown text after query'),
    ('insert kept (nr) select nr from items', 'Field not contained in object'),
    ('insert kept (extra) select nr qty from items', "don't match"),
    ('insert kept values (1)', 'VALUES clause not implemented'),
]

LIST = ('select\n\tcust\n\tqty\nfrom\n\titems\n' + LST + 'report width is 80\ntitle line 1 is "Quantities, by client"\n'
        'unique cust\nfield title of qty is "Pieces" "sold"\ntotal on qty\nsubtotal on qty\n\twith breaks on cust\n')
REPORT = ''.join('//' + line for line in LIST.splitlines(True)) + '''select
\tcust
\tqty
from
\titems
format is rpt
field new-cust pic 9
report header
\tpage
header
\tprint "Quantities, by client" in col 30
\t\ttod() in col 58
 \t\t"Pageno." in col 67
 \t\tpageno() in col 75
\tskip 1
\tprint
\t\t"cust" in col 23
\t\t"Pieces" in col 51
\tprint
\t\t" sold" in col 51
\tskip 1
before cust
\tset new-cust = 1

detail
\tif (new-cust)
\t\tprint cust in col 23 no newline
\tendif
\tprint qty in col 51 no newline
\tskip
\tset new-cust = 0
after cust
\tprint
\t\t"------" in col 51
\tprint
\t\tsum(qty) + 0 in col 38 pic is -(18)9
\tskip
report footer
\tprint
\t\t"------" in col 51
\tprint
\t\tsum(qty) + 0 in col 38 pic is -(18)9
'''

STEM = 'a' * 26
COLLIDING = f'select {STEM}x = qty, {STEM}y = price, nr, new-nr = 5 from items unique {STEM}x unique {STEM}y unique nr'
NUMBERED = [f'new-{STEM}x', f'new-{STEM[1:]}1', 'new-nr1']

failures = []


def expect(given, got, wanted):
    if got != wanted:
        failures.append(f'{given[:300]}\ngives  {got!r}\nwanted {wanted!r}')


with open_shop():
    for given, wanted in SAVED:
        for text in given, wanted:
            (saved,), done = rewritten([text])
            expect(text, saved + done.stdout, wanted)
    for given, message in REFUSED:
        (saved,), done = rewritten([given])
        expect(given, saved, given)
        expect(given, message if message in done.stdout and done.returncode == 1 else done.stdout, message)
    expect(LIST, rewritten([LIST], 'convert')[0][0], REPORT)
    (report,), _ = rewritten([COLLIDING], 'convert')
    expect(COLLIDING, [line.split()[1] for line in report.splitlines() if line.startswith('field ')], NUMBERED)
    # The fields of one UNIQUE are shown again together.
    for clauses, marks in ('unique cust nr\n', 2), ('unique cust\nunique nr\n', 1):
        together = 'select\n\tcust\n\tnr\nfrom\n\titems\n' + LST + clauses
        expect(together, rewritten([together])[0][0], together)
        (report,), _ = rewritten([together], 'convert')
        expect(together, report.split('before nr')[0].count(' = 1'), marks)
    # However a day is written, the days since then are a number, and their sum ends below them.
    days = [f'select since = due - {day} from items {LST}total since' for day in ('due', '1-jan-2020', "{d '2020-01-01'}")]
    of_fields, *of_literals = [report.split('detail')[1] for report in rewritten(days, 'convert')[0]]
    expect(days, of_literals, [of_fields] * 2)
    run('zorsql', '-h', 'page.html', 'e0')
    # No page of headings alone stands before the first group, nor do they miss where there is none.
    by_cust, each_half = 'order by cust ' + LST, f'order by nr {LST}unique record on half '
    for rows, pages in (('nr > 0 ' + by_cust, ['1', '2', '3', '4']), ('nr > 99 ' + by_cust, ['1']),
                        ('nr > 0 ' + each_half, ['1', '2']), ('nr > 99 ' + each_half, ['1'])):
        by_client = f'select cust nr half = integer(nr / 7) from items where {rows} new page on cust total nr'
        rewritten([by_client], 'convert')
        run('zorsql', '-h', 'page.html', 'e0')
        expect(by_client, re.findall(r'Pageno\. *(\d+)', read('page.html')), pages)
    # A factor with a sign makes no date of the product.
    products = [f'select n = qty * {factor} from items {LST}total n' for factor in ('2', '-2', '+2')]
    plain, *others = [report.split('detail')[1] for report in rewritten(products, 'convert')[0]]
    expect(products, others, [plain] * 2)
    too_wide = NR + 'report width is 400'
    expect(too_wide, rewritten([too_wide], 'convert')[0][0], too_wide)
    os.chmod('e0.enq', 0o640)
    rewritten([NR])
    expect('the mode', os.stat('e0.enq').st_mode & 0o777, 0o640)
sys.exit('\n\n'.join(failures) or 0)
