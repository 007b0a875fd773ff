"""FILE: what each scope says about its names, a name a row: the lines, and what is recorded there"""
import collections
import itertools
import os
import re
import sys

from pysource import namefacts as nf, stmtspan, syntaxlens
from show import common

PHRASES = {
    nf.kSetPrefix: "set", nf.kGetPrefix: "read", nf.kWithinExprPrefix: "set in the expression",
    nf.kGlobalPrefix: "global", nf.kNonlocalPrefix: "nonlocal",
    nf.kImportPrefix: "import {}", nf.kFromImportPrefix: "from {} import {}", nf.kImportAsNamePrefix: "as {}",
    nf.kTypeHintPrefix: "hint {}", nf.kTypeParameterPrefix: "type parameter {}", nf.kGenericTypeAliasPrefix: "type {}",
    nf.kExpressionEquivPrefix: "= {}", nf.kAugAssignPrefix: "{}= {}", nf.kSetTrailersPrefix: "{} = {}",
    nf.kCalledPrefix: "called {}", nf.kDiscardCallResultStatementPrefix: "statement {}",
    nf.kSetTypeHintPrefix: "annotated", nf.kInferredTypeHintPrefix: "inferred hint {}", nf.kDecoratorPrefix: "decorator {} {}",
    nf.kClassPrefix: "class {}", nf.kFunctionPrefix: "def {}", nf.kMethodPrefix: "method {}", nf.kUnboundMethodPrefix: "def {}",
    nf.kArgPrefix: "= argument {}", nf.kSelfPrefix: "self", nf.kInstancePrefix: "an instance"}


def readable(record):
    record = re.sub(rb" :L\d+$", b"", record)
    kind, text = record[:2], record.decode()[2:].replace("|0|", "").replace(r"\x3a", ":").replace(r"\x3b", ";")
    if kind in (nf.kSpecificUrlPrefix, nf.kSpecificScopePrefix):
        return f"{readable(record.partition(b' ')[2])} [in {os.path.basename(text.partition(' ')[0]) or 'the module'}]"
    if kind == nf.kTypedLiteralPrefix:
        instance, _, value = text.partition(": ")
        return f"= {value} ({instance})" if value else f"some {instance.rstrip(':')}"
    if kind not in PHRASES:
        return f"= {record.decode().replace('|0|', '')}"
    phrase = PHRASES[kind]
    parts = text.split(" ", max(phrase.count("{}") - 1, 0))
    return phrase.format(*parts, "").strip()


class Scopes:
    def __init__(self):
        self.names = collections.defaultdict(lambda: collections.defaultdict(lambda: collections.defaultdict(list)))
        self.around = []  # the classes and functions around a line: indent of the header, and name

    def leave(self, indent):
        while self.around and indent <= self.around[-1][0]:
            self.around.pop()

    def add(self, records, row):
        names = self.names[".".join(name for _, name in self.around) or "the module"]
        for name, record in records or ():
            names[name.decode()][row].append(readable(record))

    def show(self):
        for title, names in self.names.items():
            print(title)
            for name, rows in names.items():
                parts = [f"{', '.join(str(row) for row, _ in group)} {', '.join(phrases)}"
                         for phrases, group in itertools.groupby(rows.items(), lambda item: item[1])]
                print(f"    {name:<16} {'; '.join(parts)}")
            print()


def main(file):
    analyzer = syntaxlens.CPGenAnalyzerImpl(sys.version_info[:3])
    scopes = Scopes()
    first_in_def = False
    for line in common.read_lines(file):
        if line.fType != stmtspan.kComment:
            scopes.leave(line.fIndentLevel)
        if error := analyzer.AnalyzeSingleLogical(line, False, first_in_def):
            print(f"line {line.fFirstLine + error.lineno - 1}: {error.msg}")
        scopes.add(line.fTypeEquivs, line.fFirstLine)
        if line.fLocalScopeName:
            scopes.around.append((line.fIndentLevel, line.fLocalScopeName))
            scopes.add(line.fArgTypeEquivs, line.fFirstLine)
        first_in_def = line.fType == stmtspan.kFunctionDef
    scopes.show()
