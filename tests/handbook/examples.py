#!/usr/bin/env python3
"""Takes the examples out of the pages, as handbook_runs.sh describes them.

    examples.py FOLDER [PAGE.md ...]     writes for each page the script FOLDER/NAME.steps, and its blocks beside it
    examples.py --match STATED PRINTED   compares what commands have printed with what their block states
"""
import re
import sys
from pathlib import Path
from shlex import quote

from pages import ID_OF_NAME, ID_OF_WORD, STATEMENTS, plain, read_pages

MARKS = {"spl", "sample", "detail", "dictionary", "enq", "console", "form", "sh", "run", "text", "cpp"}
STATEMENT_IDS = {ID_OF_NAME[name] for name in STATEMENTS}


def looks_like_a_program(block):
    first_words = re.findall(r"^([A-Z][A-Z-]+) ", block.text, re.M)
    return any(ID_OF_WORD.get(plain(word)) in STATEMENT_IDS for word in first_words)


def whole_program(block, keeps_page_lines):
    before, after = [], []
    if {"sample", "detail"} & set(block.marks):
        before.append('#include "files.inc"')
    if "detail" in block.marks:
        before.append("SCREEN main FORM-ENTRY DETAIL")
        after.append("CONFIRM END-CONFIRM END-SCREEN")
    elif not re.search(r"^(PROCEDURE|SCREEN|MENU|API)\b", block.text, re.M | re.I):
        before.append("PROCEDURE main")
        after.append("END-PROCEDURE")
    padding = [""] * (block.line - len(before)) if keeps_page_lines else []
    return "\n".join(padding + before + block.lines + after) + "\n"


class Script:
    """The steps of one page. Programs that follow each other are compiled in one run of the compiler."""

    def __init__(self, page, folder):
        self.base = folder / page.name.replace("/", "_")
        self.preparation = [f"page={quote(page.name)}"]
        self.steps, self.programs, self.runs = [], [], []
        if not any("<!-- examples: empty folder -->" in line for _, line in page.prose):
            self.preparation += [f"cp -a {quote(str(folder))}/sample/. .", "export ZORDICT=firm"]

    def keep(self, name, text):
        path = Path(f"{self.base}.{name}")
        path.write_text(text)
        return quote(str(path))

    def flush(self):
        if self.programs:
            self.steps += ["compile -ln " + " ".join(self.programs)] + self.runs
        self.programs, self.runs = [], []

    def add(self, block):
        kind = block.marks[0]
        if "run" in block.marks:
            self.flush()
            self.steps.append(f"obey {quote(block.text)}")
            return
        given = next((mark for mark in block.marks if "." in mark), None)
        if not given and kind not in ("spl", "enq", "console"):
            return
        name = given or f"line_{block.line}.{kind}"
        stem, is_program = name.rpartition(".")[0], name.endswith(".spl")
        joins_others = is_program and "dictionary" not in block.marks
        if not joins_others or stem in self.programs:
            self.flush()
        if kind == "console":
            return self.add_commands(block)
        text = whole_program(block, not given) if is_program else block.text
        self.steps.append(f"printf %s {quote(text)} > {quote(name)}")
        runs = [f"run {stem}"] if re.search("// expect:(?! *(ERROR|WARNING|INFO|FATAL) )", text) else []
        if joins_others:
            self.programs.append(stem)
            self.runs += runs
        elif is_program:
            self.steps += [f"compile -l {stem}"] + runs
        elif kind == "enq":
            self.steps.append(f"enquire {stem}")

    def add_commands(self, block):
        commands = "".join(line[2:] + "\n" for line in block.lines if line.startswith("$ "))
        output = "".join(line + "\n" for line in block.lines if not line.startswith("$ "))
        self.steps.append(f"converse {self.keep(block.line, commands)} {self.keep(f'line_{block.line}', output)}")

    def write(self):
        self.flush()
        if self.steps:
            self.keep("steps", "\n".join(self.preparation + self.steps) + "\n")


def write_scripts(folder, names):
    sound = True
    for page in read_pages(names):
        script = Script(page, folder)
        for block in page.blocks:
            unknown = [mark for mark in block.marks if mark not in MARKS and "." not in mark]
            if unknown or (not block.marks and looks_like_a_program(block)):
                print(f"{page.name}:{block.line}: this block needs one of the marks of handbook_runs.sh")
                sound = False
            elif block.marks:
                script.add(block)
        script.write()
    return sound


def matches(stated, printed):
    def lines_of(path):
        return [line.rstrip() for line in path.read_text(errors="replace").splitlines()]

    pattern = "".join("(.*\n)*" if line == "..." else re.escape(line) + "\n" for line in lines_of(stated))
    text = "".join(line + "\n" for line in lines_of(printed))
    if re.fullmatch(pattern, text):
        return True
    print(f"the commands at {stated.suffix[1:]} print:\n{text}instead of:\n{stated.read_text()}")
    return False


if sys.argv[1] == "--match":
    sys.exit(not matches(Path(sys.argv[2]), Path(sys.argv[3])))
sys.exit(not write_scripts(Path(sys.argv[1]), sys.argv[2:]))
