"""Tests of the analysis that are written as Python source, with the expectations beside it: tests/**/*.cases.

    === an attribute set in __init__ is found on the instance      the title, by which pytest knows the case
    from shop import Shop                                          main.py, until another file begins
    Shop().sold    #? list()
    Shop()         #. sold sell -nothing
    --- shop.py
    class Shop: ...

    EXPR  #?   what it is: int() an instance, None, class:A, def:f, module:shop.stock. Exactly these; with `...` at
               least these; `nothing` for no answer; -int(): not this
    EXPR  #.   the names offered once a dot is typed behind it: these at least; -name: not this
    EXPR  #(   the keywords offered once ( is typed
    EXPR  #[   the keys offered once [ is typed
    pass  #:   the names visible in that line

What stands before a file's first title is a comment.
"""
import dataclasses
import re

import pytest

MARKED = re.compile(r"(.*?\S)\s+#([?.(\[:]) (.+)$")


@dataclasses.dataclass
class Question:
    path: str
    line: int
    code: str
    mark: str
    words: list

    def ask(self, workspace, text):
        """The answer, as a set of words."""
        if self.mark == "?":
            return {word(*answer) for answer in workspace.Resolve(self.path, self.line, self.code.strip())}
        rows = text.split("\n")
        typed = rows[self.line - 1] = self.code.removesuffix("pass") + "0, " if self.mark == ":" else self.code + self.mark
        workspace.Edit(self.path, "\n".join(rows))
        workspace.Settle()
        names = set(workspace.Complete(self.path, self.line, len(typed)))
        workspace.Close(self.path)
        workspace.Settle()
        return {name[:-1] for name in names if name.endswith("=")} if self.mark == "(" else names

    def complain(self, got):
        """What is wrong with an answer; "" if nothing is."""
        banned = {word[1:] for word in self.words if word.startswith("-")}
        wanted = {word for word in self.words if not word.startswith("-")} - {"...", "nothing"}
        exact = "nothing" in self.words or (self.mark == "?" and wanted and "..." not in self.words)
        faults = {"lacks": wanted - got, "has": got - wanted if exact else got & banned}
        said = ", ".join(f"{label} {' '.join(sorted(words))}" for label, words in faults.items() if words)
        return said and f"{self.path}:{self.line}  {self.code.strip()}  #{self.mark} {said}"


def word(kind, module, name):
    leaf = name.rpartition(".")[2]
    if kind == "instance":
        return "None" if leaf in ("None", "NoneType") else leaf + "()"
    return {"module": f"module:{module}", "class": f"class:{leaf}", "function": f"def:{leaf}"}[kind]


class Case:
    def __init__(self, title, first_row, rows):
        self.title, self.first_row = title, first_row
        self.files, self.questions = {}, []
        path = "main.py"
        for row in rows:
            if row.startswith("--- "):
                path = row[4:].strip()
                self.files[path] = ""
                continue
            text = self.files.get(path, "")
            if found := MARKED.match(row):
                row = found[1]
                self.questions.append(Question(path, text.count("\n") + 1, row, found[2], found[3].split()))
            self.files[path] = f"{text}{row}\n"

    def run(self, open_workspace):
        workspace = open_workspace(self.files)
        complaints = [question.complain(question.ask(workspace, self.files[question.path])) for question in self.questions]
        if any(complaints) or not self.questions:
            pytest.fail("\n".join(filter(None, complaints)) or "the case asks nothing", pytrace=False)


def read_cases(path):
    rows = path.read_text("utf-8").splitlines()
    starts = [index for index, row in enumerate(rows) if row.startswith("=== ")]
    return [Case(rows[start][4:], start, rows[start + 1:end]) for start, end in zip(starts, [*starts[1:], None])]


class CaseFile(pytest.File):
    def collect(self):
        for case in read_cases(self.path):
            item = CaseItem.from_parent(self, name=case.title, callobj=case.run)
            item.case = case
            yield item


class CaseItem(pytest.Function):
    def reportinfo(self):
        return self.path, self.case.first_row, self.name
