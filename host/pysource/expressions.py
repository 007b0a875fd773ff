"""From what a person has typed to expressions that the engine takes: one line, without comments or continuations."""
import keyword
import re

from pysource import codelexer, namefacts
from pysource.codelexer import (kTokenId_BACKSLASH, kTokenId_COMMENT, kTokenId_FSTRING_END, kTokenId_FSTRING_MIDDLE,
                                kTokenId_FSTRING_START, kTokenId_NAME, kTokenId_NEWLINE, kTokenId_NUMBER, kTokenId_STRING)

kOpeners, kClosers = ("(", "[", "{"), (")", "]", "}")
kNamedLiterals = ("None", "True", "False")
kOpeningQuotes = re.compile(r"""([A-Za-z]*)('''|\"""|'|")""")


def Tokenize(text):
    return CCursor(text).fTokens


def ForEngine(tokens):
    """Their text; "" for what is no expression and would be taken for the engine's own notation."""
    if not tokens or tokens[0] in (".", "...", ":", ":=") or ";" in tokens:
        return ""
    if kOpeningQuotes.match(tokens[-1]) and not _IsClosed(tokens[-1]):
        return ""
    if any(tokens[i + 1:i + 3] == ["[", "]"] and _EndsOperand(tokens[i]) for i in range(len(tokens) - 2)):
        return ""
    if tokens[:3] == ["(", ")", "."]:
        tokens = ["(", "(", ")", ")", *tokens[2:]]
    elif tokens[0][0] == "." or (tokens[0][0].isdigit() and len(tokens) > 1):
        tokens = ["(", tokens[0], ")", *tokens[1:]]
    return namefacts.JoinTokens(tokens).decode()


class CCursor:
    """The end of a statement's text, where the next character would be typed.

    fTokens are those before it. A complete f-string is one of them; one that the cursor stands in counts as a bracket.
    """

    def __init__(self, text):
        self.fTokens = []
        self.fInText = False  # of a comment, a string or a number
        self._fOpenFstrings = []  # their places among the tokens
        kinds = []
        texts = codelexer.Tokenize(text.encode(errors="replace").replace(b"\0", b" "), None, kinds, True)
        for token, kind in zip(texts, kinds):
            self._Add(token, kind)
        last = kinds[-1] if kinds else None
        self._fIsInWord = last == kTokenId_NAME and text.endswith(texts[-1])
        self._fIsInString = last == kTokenId_STRING and not _IsClosed(texts[-1])
        in_fstring_text = self._fOpenFstrings and self._FindOpenBracket(len(self.fTokens), self._fOpenFstrings[-1]) is None
        first = -2 if kinds[-2:] == [kTokenId_NUMBER, kTokenId_NAME] else -1  # 1_ is two tokens until it goes on
        in_number = kTokenId_NUMBER in kinds[first:] and text.endswith("".join(texts[first:]))
        in_comment = last == kTokenId_COMMENT and not texts[-1].endswith("\n")
        self.fInText = bool(self._fIsInString or in_fstring_text or in_number or in_comment)

    def _Add(self, token, kind):
        if kind == kTokenId_FSTRING_START:
            self._fOpenFstrings.append(len(self.fTokens))
            self.fTokens.append('t""' if "t" in token.lower() else '""')
        elif kind == kTokenId_FSTRING_END and self._fOpenFstrings:
            del self.fTokens[self._fOpenFstrings.pop() + 1:]
        elif kind == kTokenId_STRING and "\n" in token:
            self.fTokens.append(kOpeningQuotes.match(token)[1] + '""')
        elif kind not in (kTokenId_COMMENT, kTokenId_NEWLINE, kTokenId_BACKSLASH, kTokenId_FSTRING_MIDDLE):
            self.fTokens.append(token)

    def _GetPrevious(self):
        """The token before the word or string that is being typed, and its index."""
        index = len(self.fTokens) - 1 - (self._fIsInWord or self._fIsInString)
        return (self.fTokens[index] if index >= 0 else None), index

    def IsBehindDot(self):
        return self._GetPrevious()[0] == "."

    def IsInDecorator(self):
        """But not among the arguments that it is called with."""
        return self.fTokens[:1] == ["@"] and self._FindOpenBracket(len(self.fTokens)) is None

    def GetOwner(self):
        """What stands before the dot."""
        return self._GetOperandBefore(self._GetPrevious()[1])

    def GetSubscripted(self):
        """What stands before the "[" right behind which the cursor is, or ""."""
        previous, index = self._GetPrevious()
        return self._GetOperandBefore(index) if previous == "[" else ""

    def GetCallee(self):
        """What is called, if an argument can begin here; else ""."""
        previous, index = self._GetPrevious()
        opener = self._FindOpenBracket(index + 1) if previous in ("(", ",") else None
        if opener is None or self.fTokens[opener] != "(" or self.fTokens[max(opener - 2, 0)] in ("def", "class"):
            return ""
        return self._GetOperandBefore(opener)

    def IsBehindColon(self):
        """Whether the colon that ends a header has been passed."""
        depth = 0
        for token in self.fTokens:
            depth += (token in kOpeners) - (token in kClosers)
            if token == ":" and depth == 0:
                return True
        return False

    def _FindOpenBracket(self, end, first=0):
        """The index of the innermost bracket that is open before that token, or None."""
        depth = 0
        for index in reversed(range(first, end)):
            depth += (self.fTokens[index] in kClosers) - (self.fTokens[index] in kOpeners)
            if depth < 0:
                return index
        return None

    def _GetOperandBefore(self, end):
        """The atom, with its attributes, calls and subscripts, that ends before that token."""
        tokens, start = self.fTokens, end
        while start > 0 and _EndsOperand(tokens[start - 1]):
            if tokens[start - 1] in kClosers:
                start = self._FindOpenBracket(start - 1)
                if start is None:
                    break
                if tokens[start] != "{" and start > 0 and _EndsOperand(tokens[start - 1]):
                    continue
            else:
                start -= 1
                if start > 0 and tokens[start - 1] == ".":
                    start -= 1
                    continue
            return ForEngine(tokens[start:end])
        return ""


def _EndsOperand(token):
    if token.isidentifier():
        return token in kNamedLiterals or not keyword.iskeyword(token)
    return token in kClosers or token[-1] in "'\"" or token.lstrip(".")[:1].isdigit()


def _IsClosed(string):
    opening = kOpeningQuotes.match(string)
    body = string[opening.end():]
    inside = body.removesuffix(opening[2])
    return inside != body and (len(inside) - len(inside.rstrip("\\"))) % 2 == 0
