#!/usr/bin/env python3
"""The list generator alone, on extracts made here. TALVEN names the installation."""
import html.parser
import os
import random
import re
import resource
import signal
import struct
import subprocess
import sys
import tempfile
import unittest
import xml.etree.ElementTree as xml

if not os.environ.get('TALVEN'):
    sys.exit(77)
ZORLST = os.path.abspath(os.environ['TALVEN'] + '/bin/zorlst')


def alpha(name, length, drill=''):
    return dict(name=name, desc=length, length=length, type='A', occurs=1, drill=drill,
                store=lambda text: text.ljust(length).encode('latin-1'))


def number(name, integers, places=0, occurs=1, type='N'):
    length = 2 if integers + places <= 4 else 4
    return dict(name=name, desc=0x2000 | integers << 5 | places, length=length, type=type, occurs=occurs, drill='',
                store=lambda value: round(value * 10**places).to_bytes(length, 'big'))


def extract(columns, rows):
    descriptors, offset = b'', 0
    for c in columns:
        name, letter = c['name'].encode(), c['type'].encode()
        descriptors += struct.pack('>30shHhcc40s80sh', name, c['occurs'], c['desc'], c['length'], letter, letter, name,
                                   c['drill'].encode(), offset)
        offset += c['occurs'] * c['length']
    stores = [c['store'] for c in columns for _ in range(c['occurs'])]
    records = b''.join(store(value) for row in rows for store, value in zip(stores, row))
    return struct.pack('>hhihh', 9029, len(columns), 0, offset, 0) + descriptors + records


COLUMNS = [alpha('area', 5), alpha('shop', 4), number('qty', 4), number('price', 3, 2)]
SALES = extract(COLUMNS, [('north', 'a', 50, 1.5), ('north', 'a', 120, 2), ('north', 'b', 130, 10), ('south', 'b', 700, 0.25)])
ARRAY = extract([alpha('area', 5), number('m', 2, occurs=3), number('due', 4, type='D')], [('north', 1, 2, 3, 36695)])


def counted(count):
    return extract([number('n', 6), number('ten', 6)], [(n, n // 10) for n in range(count)])


class Cells(html.parser.HTMLParser):
    def __init__(self, page):
        super().__init__()
        self.rows, self.inside = [], False
        self.feed(page)
        self.rows = [[cell.strip() for cell in row] for row in self.rows]

    def handle_starttag(self, tag, attributes):
        if tag == 'tr':
            self.rows.append([])
        if tag == 'td':
            self.rows[-1].append('')
            self.inside = True

    def handle_endtag(self, tag):
        self.inside &= tag != 'td'

    def handle_data(self, text):
        if self.inside:
            self.rows[-1][-1] += text


class Lists(unittest.TestCase):
    maxDiff = None

    def setUp(self):
        folder = tempfile.TemporaryDirectory()
        self.addCleanup(folder.cleanup)
        os.chdir(folder.name)
        os.mkdir('tmp')
        os.environ.update(TMPDIR=folder.name + '/tmp', ZORXMLREPORTS='yes')

    def write(self, section, data):
        with open('q.enq', 'w', encoding='latin-1') as enquiry, open('q.xtr', 'wb') as rows:
            enquiry.write('select unique area $1 from sales format is lst\n' + section + '\n')
            rows.write(data)

    def zorlst(self, section, data=SALES, words='-b q.enq q.xtr out', **options):
        self.write(section, data)
        done = subprocess.run([ZORLST] + words.split(), stdin=subprocess.DEVNULL, capture_output=True, **options)
        self.assertEqual(os.listdir('tmp'), [])
        return done.returncode, (done.stdout + done.stderr).decode('latin-1').strip()

    def output(self, *arguments):
        self.assertEqual(self.zorlst(*arguments), (0, ''))
        with open('out', encoding='latin-1') as out:
            return out.read()

    def pages(self, section, data=SALES):
        self.output(section, data)
        pages = [[]]
        for element in xml.parse('out').iter():
            if element.tag == 'page':
                pages.append([])
            if element.tag == 'line':
                pages[-1].append(''.join(t.text for t in element.iter('text')).replace('\xa0', ' ').rstrip())
        return pages

    def body(self, section, data=SALES):
        """The lines below the heading, with one blank between words, joined by slashes."""
        lines = self.pages(section, data)[0]
        return '/'.join(' '.join(line.split()) for line in lines[lines.index('') + 1:])

    def test_columns_and_headings_stand_in_their_places(self):
        wide = extract([alpha('customer-account-number', 6), number('n', 6)], [('K1', 7)])
        for section, data, lines in [
            ('report width 60', wide, ['                   TALVEN SQL/LST - q.enq         Page    1',
                                       '               customer                  n',
                                       '               account',
                                       '                number',
                                       '',
                                       '                K1                          7']),
            ('report width 50 title line 2 "Area " area "," qty * 2 pic zz9 "!" field order price qty\n'
             'field title of qty "Pieces" "sold" display pic price is z,zz9.99 suppress shop unique record on shop', SALES,
             ['                                        Page    1',
              '                 Area north,240!',
              '        price          Pieces        area',
              '                        sold',
              '',
              '           2.00          120         north',
              '           0.25          700         south']),
            ('no headings suppress m[1] m[3] display type m[2] money display pic area "XX"', ARRAY,
             ['no| $2|20-JUN-2000|']),
            ('label width 9 repeating 3 times label line 1 area label line 2 shop "-" qty', SALES,
             ['north    north    north', 'a   -  50a   - 120b   - 130', 'south', 'b   - 700']),
            ('label width 4 repeating 2 label line 1 shop subtotal qty with breaks area', SALES,
             ['a   a', 'b', '----', ' 300', 'b', '----', ' 700']),
            ('report width 7 suppress ten', counted(1), ['e    1', '  n', '', '     0']),
        ]:
            with self.subTest(section):
                self.assertEqual(self.pages(section, data), [lines])

    def test_breaks_totals_and_calculations(self):
        for section, wanted in [
            ('suppress price unique area subtotal qty with breaks area total qty',
             'north a 50/a 120/b 130/----/300/south b 700/----/700/----/1000'),
            ('suppress area shop subtotal on qty with breaks on area sub-total price with breaks shop',
             '50 1.50/120 2.00/------/3.50/130 10.00/---- ------/300 10.00/700 0.25/---- ------/700 0.25'),
            ('suppress area shop price subtotal qty with breaks qty within 10 100 110 500',
             '----/0/50/----/50/120/130/----/250/700/----/700'),
            ('sort desc qty suppress area shop price subtotal qty with breaks qty within 125 150 500',
             '----/0/700/----/700/130/----/130/120/50/----/170'),
            ('suppress area shop price set part = 100 / (qty - 120) suppress part subtotal qty with breaks part within 0 9',
             '50/120/----/170/130/----/130/700/----/700'),
            ('suppress shop qty price total price subtotal qty with breaks area within "s"',
             'north/north/north/qty = 300/south/qty = 700/Total price = 13.75'),
            ('suppress price unique record on area subtotal qty with breaks area total qty', 'north b 300/south b 700/----/1000'),
            ('suppress area shop price unique record on qty subtotal qty with breaks qty within 125',
             '50/120/----/170/130/700/----/830'),
            ('suppress area shop qty price total qty', '/Total qty = 1000'),
            ('suppress area shop price set part = qty / 1000000 suppress part subtotal qty with breaks part',
             '50/120/130/----/300/700/----/700'),
            ('suppress qty price unique record area shop unique area', 'north a/b/south b'),
            ('suppress area shop qty price set count += 1 set cost = qty * price total cost',
             '1 75.00/2 240.00/3 1300.00/4 175.00/---------/1790.00'),
            ('suppress area shop price if qty > 200 set kind = "big" else_if shop = "b" or qty < 60 set kind = upper_case(shop)\n'
             'else if qty > 0 set kind = "x" end end_if', '50 A/120 x/130 B/700 big'),
            ('suppress area shop price if qty < 100 set age = "new" else-if qty < 130 set age = "over 10" else set age = "over 20" end\n'
             'subtotal qty with breaks age', '50 new/----/50/120 over 10/----/120/130 over 20/700 over 20/----/830'),
            # So has one that takes its text from such a column.
            ('suppress area shop price set age = "new" set was = age if qty > 100 set age = "over 100" end set was = age suppress age',
             '50 new/120 over 100/130 over 100/700 over 100'),
            ('suppress area shop price if qty < 100 set age = "new" else set was = age set age = "over 100" end suppress age',
             '50/120 new/130 over 100/700 over 100'),
            # A picture shortens what is shown, not what the groups go by.
            ('suppress area shop price set age = "new" display pic age x(4) if qty > 60 set age = concat("over" str(qty)) end\n'
             'subtotal qty with breaks age', '50 new/----/50/120 over/----/120/130 over/----/130/700 over/----/700'),
            ('suppress shop qty price total qty subtotal price with breaks area set total twice = total qty * 2\n'
             'set subtotal net = subtotal price - 1 with breaks area set total more = twice + 1',
             'north/north/north/price = 13.50/net = 12.50/south/price = 0.25/net = -0.75/'
             'Total qty = 1000/twice = 2000/more = 2001'),
            # The record is the group's last one, not the first of the next group.
            ('suppress shop price subtotal qty with breaks area set subtotal both = subtotal qty + qty with breaks area',
             'north 50/north 120/north 130/----/300/both = 430/south 700/----/700/both = 1400'),
            # A shop's line stands in each of its areas.
            ('suppress price set part = qty unique record on shop subtotal part with breaks area subtotal qty with breaks shop',
             'north a 170 120/north b 130 130/------/300/south b 700 700/------/700'),
            ('suppress qty sort by desc shop price', 'south b 0.25/north b 10.00/north a 1.50/north a 2.00'),
            ('suppress area shop price set n += 1 sort descending n', '700 1/130 2/120 3/50 4'),
        ]:
            with self.subTest(section):
                self.assertEqual(self.body(section), wanted)
        self.assertEqual(self.body('total qty', extract(COLUMNS, [])), '----/0')
        self.assertEqual(self.body('suppress area due set s = sum_array(m, 2, 3) display pic s 99', ARRAY), '1 2 3 5')
        april = 1743465600
        calls = extract([number('begun', 8, type='L'), number('qty', 4)], [(april - 1, 5), (april, 7)])
        self.assertEqual(self.body('suppress begun subtotal qty with breaks begun within 1-apr-2025', calls), '5/----/5/7/----/7')

    def test_a_sum_with_more_digits_than_its_column_is_whole_where_there_is_room(self):
        grown = extract([alpha('area', 5), number('qty', 4)], [('north', 9000)] * 3)
        for section, last_line in [('total qty', '27000'), ('subtotal qty with breaks area', '27000'),
                                   ('suppress area report width 20 total qty', '27000'),
                                   ('suppress qty total qty', 'Total qty = 27000'), ('report width 10 total qty', '3E+4')]:
            with self.subTest(section):
                self.assertEqual(self.body(section, grown).split('/')[-1], last_line)

    def test_the_end_of_a_line_cuts_no_digits_off(self):
        data = extract([alpha('area', 5), number('qty', 4)], [('north', 9876)])
        self.assertEqual(self.zorlst('report width 8 total qty', data), (0, 'q.enq, WARNING  Report line truncated'))
        with open('out') as out:
            lines = out.read().partition('<detail>')[2]
        self.assertIn('??', lines)
        self.assertNotIn('98', lines)
        self.assertEqual(self.pages('label width 8 repeating 2 label line 1 area qty', data), [['north???']])
        three = extract([alpha('area', 5)], [('north',), ('south',), ('west',)])
        self.assertEqual(self.pages('label width 66 repeating 3 label line 1 area', three),
                         [['north'.ljust(66) + 'south'.ljust(66) + 'west']])
        self.assertIn('north???', self.pages('suppress qty report width 8 title line 2 area qty', data)[0])
        self.assertEqual(self.pages('suppress qty report width 8 total qty', data)[0][-1], 'Tota9876')

    def test_pages_turn_when_full_or_asked_and_never_inside_a_block(self):
        for section, count, lengths in [
            ('', 113, [59, 59, 4]),
            ('total n', 112, [59, 61]),
            ('new page on ten', 25, [13, 13, 8]),
            ('new page on ten unique record on n', 25, [13, 13, 8]),
            ('subtotal n with breaks n within 56', 58, [61, 7]),
            ('subtotal n with breaks n within 55', 58, [60, 8]),
        ]:
            with self.subTest(section):
                pages = self.pages(section, counted(count))
                self.assertEqual([len(page) for page in pages], lengths)
                self.assertEqual(pages[1][0][121:], ' Page    2')

    def test_errors_name_their_line_and_stop_the_list(self):
        for section, message in [
            ('suppress nothing', "Field not defined - 'nothing'"),
            ('unique on area', "Field not defined - 'on'"),
            ('suppress 5', 'Field name expected'),
            ('select', 'Statement is invalid'),
            ('end', 'Incorrect nesting'),
            ('no way', 'Syntax error'),
            ('title line one "x"', 'Syntax error'),
            ('title line 10 "x"', 'Numeric value invalid'),
            ('title line 1 "x" label line 1 "y"', 'LABEL LINE and TITLE LINE'),
            ('title line 1' + ' 500"x"' * 5, 'Title/Label line overflow'),
            ('title line 1 $1', 'Parameter substitution not allowed'),
            ('label width 1024 repeating 2', 'Title/Label line overflow'),
            ('report width 3000', 'Numeric value invalid'),
            ('display type area date', 'PICTURE & TYPE not compatible'),
            ('display type area blue', 'Invalid TYPE'),
            ('display pic area 999', 'PICTURE not compatible'),
            ('display pic area 9x', 'Invalid PICTURE'),
            ('field title area 40"x"', 'Field title too large'),
            ('field title area' + ' "x"' * 10, 'Too many title lines for field'),
            ('total m', 'Field requires a subscript'),
            ('total m[4]', 'subscript is out of range'),
            ('total m[2.5]', 'Invalid subscript'),
            ('total due[1]', 'should not be subscripted'),
            ('total area', 'must be numeric'),
            ('total due total due', 'Duplicate'),
            ('sort due sort area', 'Duplicate'),
            ('subtotal due total due', 'WITH BREAKS needed'),
            ('subtotal due with breaks due within 5 5', 'ascending order'),
            ('subtotal due with breaks due area within 5', 'WITHIN only valid'),
            ('subtotal due with breaks area within "too long"', 'not compatible with field'),
            ('unique area ' * 51, 'overflow for field sets'),
            ('set due = 0', "Can't change an extracted field"),
            ('set select = 0', 'Name invalid or reserved'),
            ('set a = "x" set a += 1', 'Invalid operator'),
            ('set a = "x" set a = 1', 'Mixed numeric and alpha'),
            ('set a = sum(due)', 'Aggregate functions invalid'),
            ('set a = (select x from y)', 'Illegal use of SELECT'),
            ('if due > any (1) end', 'SELECT statement expected'),
            ('set a = page_no(other)', 'Function not implemented'),
            ('set a = total due', 'Field not totalled'),
            ('set a = subtotal due', 'Field not subtotalled'),
            ('set n = 1 total n subtotal n with breaks area set subtotal s = 100 * subtotal n / total n with breaks area',
             'only the sum so far'),
            ('if due > 1 suppress area end', 'END missing or statement invalid'),
            ('if due > 1 set total t = 1 end', 'not conditional'),
        ]:
            with self.subTest(section):
                status, shown = self.zorlst(section + '\nreport width 80', ARRAY, '-b -f shown.enq q.enq q.xtr out')
                self.assertEqual(status, 2)
                with open('shown.err') as errors:
                    self.assertRegex(errors.readline(), 'line 2: ERROR .*' + re.escape(message))
                os.remove('shown.err')
                self.assertFalse(os.path.exists('out'))
        self.assertEqual(self.zorlst('\n' * 254 + 'end')[0], 255)
        self.assertIn('END missing', self.zorlst('if qty > 1 set a = 1')[1])
        self.assertEqual((self.zorlst('', words='-b -c q.enq q.xtr out'), os.path.exists('out')), ((0, ''), False))
        self.assertRegex(self.zorlst('set n = 1 set n = 10/2')[1], "WARNING +This reads as a date - '10/2'")

    def test_what_ends_a_run_says_why(self):
        def changed(place, value):
            return SALES[:place] + struct.pack('>h', value) + SALES[place + 2:]
        with open('look.ini', 'w') as look:
            look.write('page_color=red\n\n')
        usual = '-b q.enq q.xtr out'
        for words, section, data, message in [
            ('-b q.enq q.xtr', '', SALES, "Can't display to screen if batched"),
            ('-b q.enq q.xtr out look.ini', '', SALES, 'Usage: '),
            ('-h q.enq q.xtr out look.ini', '', SALES, 'Unsupported attribute format--'),
            ('-b q.enq none.xtr out', '', SALES, "can't open 'none.xtr'"),
            ('-b q.enq q.xtr no/out', '', SALES, "Can't create spool file 'no/out'"),
            ('-H q.enq q.xtr /dev/full', '', SALES, "Cannot write to the file '/dev/full'"),
            (usual, '', SALES[:11], 'error reading dataset header'),
            (usual, '', changed(0, 1), 'invalid extraction header magic number'),
            (usual, '', changed(2, 51), 'too many fields'),
            (usual, '', changed(2, 0), 'no fields'),
            (usual, '', changed(8, 5001), 'record length invalid (5001)'),
            (usual, '', changed(12 + 158, 11), "Error reading 'q.xtr'"),
            (usual, '', SALES[:-1], 'read error on extraction file'),
            (usual, 'sort qty', SALES[:-1], 'read error on extraction file'),
            (usual, '', extract([alpha('long', 2047)], []), 'Output line too large'),
            (usual, 'title line 9 "x"', SALES, 'Too many title lines specified'),
        ]:
            with self.subTest(message):
                status, shown = self.zorlst(section, data, words)
                self.assertEqual(status, 255)
                self.assertIn(message, shown)

    def test_a_full_disk_in_the_middle_of_the_list_is_told(self):
        def limit_files():
            signal.signal(signal.SIGXFSZ, signal.SIG_IGN)
            resource.setrlimit(resource.RLIMIT_FSIZE, (50000, 50000))
        for option, as_xml in [('-b', 'yes'), ('-b', 'no'), ('-h', 'no')]:
            os.environ['ZORXMLREPORTS'] = as_xml
            status, shown = self.zorlst('', counted(20000), option + ' q.enq q.xtr out', preexec_fn=limit_files)
            self.assertEqual((status, shown), (255, "Cannot write to the file 'out' (errno=27)"))
        with open('out', 'w') as page:
            page.write('last month')
        self.zorlst('', counted(20000), '-h q.enq q.xtr out', preexec_fn=limit_files)
        with open('out') as page:
            self.assertEqual((page.read(), os.path.exists('out.new~')), ('last month', False))

    def test_only_a_missing_source_counts_as_empty(self):
        self.assertEqual(self.zorlst('', words='-b none.enq q.xtr out'), (0, ''))
        self.assertEqual(self.zorlst('', words='-b tmp q.xtr out'), (255, "can't open 'tmp'"))

    def test_a_signal_ends_the_list_with_its_number(self):
        self.write('sort desc n', counted(20000))
        os.mkfifo('out')  # the list can't be finished before it is read
        program = subprocess.Popen([ZORLST, '-h', 'q.enq', 'q.xtr', 'out'], stdin=subprocess.DEVNULL, stdout=subprocess.PIPE)
        with open('out') as out:
            out.read(1)
            program.terminate()
            self.assertNotIn('</HTML>', out.read())
        self.assertIn(b'*** Terminated with signal 15 ***', program.communicate()[0])
        self.assertEqual((program.returncode, os.listdir('tmp')), (15, []))

    def test_values_with_a_drill_text_are_links(self):
        columns = [alpha('cust', 4, ' %cust% detail %area%'), alpha('area', 5)]
        self.output('', extract(columns, [('k1', 'north'), (' k2', 'a&b')]))
        links = [(link.findtext('text'), link.findtext('area')) for link in xml.parse('out').iter('cust')]
        self.assertEqual(links, [('k1', 'north'), ('k2', 'a&b')])

    def test_a_web_page_has_every_cell(self):
        data = extract([alpha('name', 5), number('qty', 4), number('a-b', 1)], [('<b>', 1, 1), ('<b>', 2, 1), ('A&B', 4, 1)])
        page = self.output('title line 1 "<i>" unique name subtotal qty with breaks name total qty\n'
                           'set total twice = total qty * 2', data, '-H q.enq q.xtr out')
        self.assertEqual(Cells(page).rows, [
            ['name', 'qty', 'a'], ['', '', 'b'], ['<b>', '1', '1'], ['', '2', '1'], ['', '----', ''], ['', '3', ''],
            ['A&B', '4', '1'], ['', '----', ''], ['', '4', ''], ['', '----', ''], ['', '7', ''], ['twice =      14']])
        self.assertRegex(page, '<H4>\n *&lt;i&gt;\n</H4>')
        self.assertIn('<TR>\n<TD><P ALIGN= LEFT><FONT FACE="Verdana,Helvetica,Arial" COLOR=#000000 SIZE=0   >'
                      '&lt;b&gt;      </FONT></P></TD><TD><P ALIGN=RIGHT>', page)
        many = extract([number('c%d' % i, 2) for i in range(50)], [range(50)])
        page = self.output('no headings', many, '-H q.enq q.xtr out')
        self.assertEqual(Cells(page).rows, [[str(i) for i in range(50)]])
        page = self.output('label width 9 repeating 3 label line 1 area label line 2 shop', SALES, '-H q.enq q.xtr out')
        self.assertEqual(Cells(page).rows, [['north', 'north', 'north'], ['a', 'a', 'b'], ['south'], ['b']])

    def test_a_web_page_has_each_title_above_its_rows(self):
        pages = 'title line 1 "In " area suppress area qty price new page on area shop'
        for option in ['-h', '-H']:
            page = self.output(pages, SALES, option + ' q.enq q.xtr out')
            words = re.sub('<[^>]*>', ' ', page.split('<BODY')[1]).split()[1:]
            self.assertEqual(words, 'In north shop a a b In south shop b'.split())
            self.assertEqual(page.count('<TABLE'), page.count('</TABLE>'))

    def test_a_web_page_of_plain_lines_follows_its_format_file(self):
        with open('look.ini', 'w') as look:
            look.write('PAGE_COLOR=\'#FF0000 onload=a()\'\r\nheading_font="Courier New"><s a="\nheading_size=5')
        page = self.output('report width 9 title line 1 "a<b"', extract([alpha('name', 5)], [('x&y',)]),
                           '-h -f /some/where/sales.enq q.enq q.xtr out look.ini')
        self.assertEqual(page, '<HTML>\n<HEAD>\n<TITLE>TALVEN SQL/LST - sales.enq</TITLE>\n'
                               '<META HTTP-EQUIV="Content-Type" CONTENT="text/html; charset=iso-8859-1">\n</HEAD>\n<BODY BGCOLOR=#FF0000>\n'
                               '<PRE>\n<FONT COLOR=#000000 FACE="Courier New&gt;&lt;s a=" SIZE=5 >\n   a&lt;b\n<BR>name\n<BR>x&amp;y\n'
                               '</PRE>\n</BODY>\n</HTML>\n')
        self.assertIn(' FACE="Courier New,monospace" ', self.output('no headings', extract([alpha('name', 5)], [('x',)]), '-h q.enq q.xtr out'))

    def test_spoilt_sections_and_extracts_never_crash(self):
        chance = random.Random(1)
        words = ('title line 1 "x" qty * 2 pic zz9 label width 9 repeating 2 display pic price z9.9 display type qty date '
                 'field order shop field title qty "a" "b" new page on area unique record on shop unique area '
                 'sort desc qty area total qty subtotal price with breaks qty within 1 200 report width 9 no headings '
                 'if qty in { 1 2 } set a = concat ( area shop ) else set b += max_value ( price ) end '
                 'set total t = total qty / 0 set subtotal s = subtotal price with breaks area').split()
        for _ in range(int(os.environ.get('STORM_ROUNDS', 30))):
            section, data = list(words), bytearray(SALES)
            if chance.random() < 0.5:
                for _ in range(chance.randint(1, 3)):
                    place = chance.randrange(len(section))
                    section[place:place + chance.choice([0, 1, 1, 99])] = chance.sample(words, 1)
            else:
                for _ in range(chance.randint(1, 6)):
                    column = 12 + 160 * chance.randrange(4)
                    place = chance.choice([column + chance.randrange(30, 40), column + 159, -chance.randint(1, 60)])
                    data[place] = chance.choice([0, 1, 2, 4, 0x20, 0x40, 0xFF, ord('D'), ord('J'), chance.randrange(256)])
            status, shown = self.zorlst(' '.join(section), data, chance.choice(['-b', '-h', '-H']) + ' q.enq q.xtr out')
            self.assertTrue(status in (0, 2, 255) and 'Sanitizer' not in shown, (status, shown, section, data))


unittest.main()
