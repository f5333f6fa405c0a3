#!/usr/bin/env python3
"""Checks what the handbook points to: its links, and its lists of statements and functions against the compiler's tables.

    references.py [PAGE.md ...]     with pages, only their links

A list is the first column of the tables in docs/language/statements.md, or in docs/language/functions*.md; each text in
backticks there begins with a name. Every statement must also stand in an example that is compiled.
"""
import re
import sys

from pages import FUNCTIONS, ID_OF_NAME, ID_OF_WORD, ROOT, STATEMENTS, Page, plain, read_pages, rows_of


def anchors(path):
    headings = [line.lstrip("# ") for _, line in Page(path).prose if line.startswith("#")]
    return {re.sub(r"[^\w -]", "", heading.lower()).replace(" ", "-") for heading in headings}


def links(page):
    """Line, text, file and anchor of each link that stays in the repository."""
    for number, line in page.prose:
        for link in re.findall(r"\]\(([^):]+)\)", re.sub("`[^`]*`", "", line)):
            name, _, anchor = link.partition("#")
            yield number, link, (page.path.parent / name).resolve() if name else page.path, anchor


def broken_links(pages):
    for page in pages:
        for number, link, target, anchor in links(page):
            if not target.exists() or (anchor and anchor not in anchors(target)):
                yield f"{page.name}:{number}: the link to {link} leads nowhere"


def lost_pages(pages):
    linked = {target for page in pages for _, _, target, _ in links(page) if target != page.path}
    return [f"{page.name}: no link leads here" for page in pages if page.path not in linked | {ROOT / "README.md"}]


def list_faults(pages, pattern, kind, names):
    ids = {ID_OF_NAME[name] for name in names}
    listed = set()
    for page in (page for page in pages if page.path.match(pattern)):
        for number, line in page.prose:
            first_cell = line.split("|")[1] if line.startswith("|") else ""
            for word in re.findall(r"`([\w-]+)[^`]*`", first_cell):
                listed.add(ID_OF_WORD.get(plain(word)))
                if ID_OF_WORD.get(plain(word)) not in ids:
                    yield f"{page.name}:{number}: {word} is no {kind}"
    yield from (f"{pattern}: the {kind} {name} is missing" for name in names if ID_OF_NAME[name] not in listed)


def statements_without_example(pages):
    code = "".join(block.text for page in pages for block in page.blocks if block.marks[:1] == ["spl"])
    used = {ID_OF_WORD.get(plain(word)) for word in re.findall(r"[\w-]+", re.sub(r'".*?"|//.*', "", code))}
    return [f"no example shows the statement {name}" for name in STATEMENTS if ID_OF_NAME[name] not in used]


def reserved_word_faults():
    page = Page(ROOT / "docs/language/reserved_words.md")
    listed, taken = set(map(plain, page.blocks[0].text.split())), set(filter(str.isalnum, ID_OF_WORD))
    return [f"{page.name}: {word} is {'missing' if word in taken else 'not reserved'}" for word in sorted(listed ^ taken)]


def option_faults():
    """The print manager's options. With -s another program calls it."""
    taken = set(rows_of("printmgr/zorprint_main.cpp", r'(?:take_option\(given, |starts_with\()"(-\w)"')) - {"-s"}
    name = "docs/tools/print_manager.md"
    section = (ROOT / name).read_text().split("\n## The command line\n")[1].split("\n## ")[0]
    described = set(re.findall(r"(?<![\w-])-\w\b", " ".join(re.findall(r"`([^`]*)`", section))))
    return [f"{name}: the option {option} is {'missing' if option in taken else 'not known'}"
            for option in sorted(taken ^ described)]


pages = read_pages(sys.argv[1:])
faults = list(broken_links(pages))
if not sys.argv[1:]:
    faults += lost_pages(pages)
    faults += list_faults(pages, "docs/language/statements.md", "statement", STATEMENTS)
    faults += list_faults(pages, "docs/language/functions*.md", "function", FUNCTIONS)
    faults += statements_without_example(pages)
    faults += reserved_word_faults()
    faults += option_faults()
for fault in faults:
    print(fault)
sys.exit(bool(faults))
