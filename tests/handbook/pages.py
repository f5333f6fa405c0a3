"""Reads the pages of the handbook, and the compiler's words."""
import re
from dataclasses import dataclass, field
from pathlib import Path

ROOT = Path(__file__).resolve().parents[2]


@dataclass
class Block:
    line: int  # of the opening fence, or before the first indented line
    marks: list
    lines: list = field(default_factory=list)

    @property
    def text(self):
        return "".join(line + "\n" for line in self.lines)


class Page:
    """A page's blocks of code, and the numbered lines of its prose."""

    def __init__(self, path):
        self.path, self.name = path, str(path.relative_to(ROOT))
        self.blocks, self.prose = [], []
        fenced = indented = None
        previous = ""
        for number, line in enumerate(path.read_text().splitlines(), 1):
            if line.lstrip().startswith("```"):
                margin, indented = line.index("`"), None
                fenced = None if fenced else self.new_block(number, line.strip("` ").split())
            elif fenced:
                fenced.lines.append(line[margin:])
            elif line.startswith("    ") and (indented or not previous):
                indented = indented or self.new_block(number - 1, [])
                indented.lines.append(line[4:])
            elif line:
                indented = None
                self.prose.append((number, line))
            previous = line

    def new_block(self, line, marks):
        self.blocks.append(Block(line, marks))
        return self.blocks[-1]


def read_pages(names=()):
    paths = [Path(name) for name in names] or [ROOT / "README.md", *sorted(ROOT.glob("docs/**/*.md"))]
    return [Page(path) for path in paths]


def plain(word):
    """END-IF, end_if and ENDIF are one word."""
    return re.sub("[-_]", "", word.lower())


def rows_of(source, pattern):
    return re.findall(pattern, (ROOT / source).read_text(), re.M)


# The id of every keyword, by its text and by its name in the code. Words that mean the same share one.
_KEYWORDS = rows_of("language/keywords.inc", r'^KEYWORD\((\w+), "(.*)", (\w+)\)')
ID_OF_WORD = {plain(text): number for _, text, number in _KEYWORDS}
ID_OF_NAME = {name: number for name, _, number in _KEYWORDS}

# The names of the words that start a statement; the other rows of that table only complain.
STATEMENTS = [name for name, action in rows_of("compiler/statements/statement_table.cpp", r"^ +\{kw_(\w+), \w+, (.*)")
              if not re.match("misplaced|unopened_block|stray_|no_longer_supported|ignored", action)]
FUNCTIONS = rows_of("language/functions.inc", r"^FUNCTION\(\d+, (\w+),")
