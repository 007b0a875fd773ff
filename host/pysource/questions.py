"""Questions about a place in a file: what an expression is there, and what can be typed there."""
from pysource import blockcontentstash, expressions, namefacts, stmtspan, suggestionmaker

kNoAliases = frozenset()


class CQuestion:
    """All its steps share one context, and so one allowance of time. It ends with its `with` block."""

    def __init__(self, mgr, analysis, line):
        self._fAnalysis = analysis
        self._fRows = analysis.fLogicalCache.fRows
        self._fPath = analysis.fLocation.fFilename
        if not isinstance(line, int) or not 1 <= line <= len(self._fRows):
            raise ValueError(f"No line {line!r} in {self._fPath!r}")
        self._fRow = line - 1
        self._fPlaces = mgr.fLocCache
        self._fEngine = mgr.fDeduceCore._fNativeEngine
        self.fIncomplete = self.fScopesSeen = None

    def __enter__(self):
        self._fContext = self._fEngine.NewContext()
        return self

    def __exit__(self, *exception):
        self.fIncomplete = self._fContext.fReasonIncomplete
        self.fScopesSeen = self._fContext.ScopesSeen()
        self._fContext.Done()

    def IsInHeader(self):
        line = self._fAnalysis.GetLineAt(self._fRow)
        return line is not None and stmtspan.IsScopeStartLogical(line)

    def _FindScope(self, name):
        """The scope of that name and its facts. One without facts answers nothing, so the next around it is taken."""
        scope = namefacts.NormalizedScope(self._fAnalysis.fLocation, name)
        while not scope.IsTopLevelModule():
            facts = self._fEngine.GetBlockFacts(scope, self._fContext)
            if facts is not None and not facts.does_not_exist:
                return scope, facts
            scope = scope.Parent()
        return scope, None

    def _Evaluate(self, scope, text):
        """The engine's answers for an expression, as they come."""
        if not text:
            return set()
        return self._fEngine.Resolve(scope.ExprIn(text), self._fContext)

    def _Reduce(self, answers):
        """Modules, classes, instances and defs in the place of hints and aliases."""
        self._fEngine._ReplaceTypingConstructs(answers, kNoAliases, self._fContext)
        return self._fEngine.ReduceResolved(frozenset(answers), False, False, self._fContext)

    # ---- what an expression is

    def Resolve(self, expression):
        if not isinstance(expression, str):
            raise TypeError(f"The expression must be a str, not {type(expression).__name__}")
        row = self._fRows[self._fRow].expandtabs()
        scope, _ = self._FindScope(self._fAnalysis.FindScopeContainingLine(self._fRow, len(row) - len(row.lstrip())))
        answers = self._Reduce(self._Evaluate(scope, expressions.ForEngine(expressions.Tokenize(expression))))
        return sorted({described for answer in answers for described in self._Describe(answer)})

    def _Describe(self, answer):
        if answer.IsModule():
            return [self._Name("module", answer.scope)]
        if answer.IsDef():
            return [self._Name("function", answer.GetDefinedScope())]
        scope = answer.GetClassScope()
        if scope is None:
            return []
        kind = "class" if answer.IsClass() else "instance"
        if self._fPlaces.IsTypingLoc(scope.loc) and (meant := self._FindClassesMeant(answer, scope)) is not None:
            return [self._Name(kind, scope) for scope in meant]
        return [self._Name(kind, scope)]

    def _FindClassesMeant(self, answer, scope):
        """The classes that a special form of typing stands for; None for an ordinary class."""
        match scope.LeafName():
            case "Never" | "NoReturn" if not answer.IsClass():
                return []
            case "LiteralString" if not answer.IsClass():
                return [self._fPlaces.GetBuiltinScope().ChildScope("str")]
            case "Literal" if scope.IsLeafSpecialized():
                details = self._fEngine._fDetailsStore.GetClassDetails(scope, self._fContext)
                return [cls.fDefinedScope for cls in getattr(details, "fTypeOfDetailsList", None) or ()]
            case "NamedTuple" if name := answer.GetNamedTupleName(self._fPlaces):
                return [name.scope.ChildScope(name.name)]
            case "NewType" if scope.IsLeafSpecialized():
                terms = scope.LeafSubTermList()[-1:]  # none of "NewType[t'a']"
                bases = [base for term in terms for base in self._Reduce(self._fEngine.Resolve(term, self._fContext))]
                return [base.GetClassScope() for base in bases if base.GetClassScope()]
        return None

    def _Name(self, kind, scope):
        module = self._fPlaces.GetImportNameForLoc(self._fPlaces.GetPrimaryLocation(scope.loc))
        return kind, module, namefacts.RemoveAllScopeSuffixes(scope.UnspecializedName())

    # ---- what can be typed

    def Complete(self, column):
        row = self._fRows[self._fRow]
        if not isinstance(column, int) or not 0 <= column <= len(row):
            raise ValueError(f"No column {column!r} in line {self._fRow + 1} of {self._fPath!r}")
        line = self._fAnalysis.GetLineAt(self._fRow)
        above = self._fRows[line.fFirstLine:self._fRow] if line else []
        cursor = expressions.CCursor("\n".join([*above, row[:column]]))
        if line and line.fLocalScopeName and cursor.IsBehindColon():
            name = blockcontentstash.GetFullNameForScopeDef(line)  # the body stands in the line of its header
        else:
            name = self._fAnalysis.FindScopeContainingLine(self._fRow, len(row[:column].expandtabs()))
        scope, facts = self._FindScope(name)

        if (subscripted := cursor.GetSubscripted()) and (keys := self._Build(self._Evaluate(scope, subscripted), keys=True)):
            return keys
        if cursor.fInText:
            return {}
        if cursor.IsBehindDot():
            return self._Build(self._FindOwners(scope, cursor), visible_from=scope.AsExpr())
        keywords = self._FindKeywords(scope, callee) if (callee := cursor.GetCallee()) else {}
        return self._FindVisibleNames(scope, facts) | keywords

    def _FindOwners(self, scope, cursor):
        """What stands before the dot."""
        text, answers = cursor.GetOwner(), set()
        if "." in text and cursor.IsInDecorator():  # @Base.width.setter means the property, not its value
            for place, _, _ in self._fEngine.LookupName(scope.ExprIn(text), self._fContext, non_none_only=True):
                answers |= self._fEngine.Resolve(place, self._fContext)
        answers = answers or self._Evaluate(scope, text)
        return {owner for answer in answers for owner in (self._FindMade(answer) if self._IsProperty(answer) else [answer])}

    def _IsProperty(self, answer):
        return answer.IsDef() and self._fEngine.IsSingleResolvedProperty(answer, self._fContext)

    def _FindMade(self, accessor):
        """What its decorators make of the def: an instance of property has a setter, one of cached_property has none."""
        scope = accessor.GetDefinedScope().Parent()
        for decorator in self._fEngine._fCallableSupport.GetUnpackedDefInfo(accessor).decorators:
            name = "property" if decorator.endswith((".getter", ".setter", ".deleter")) else decorator
            yield from (namefacts.CreateSingleResolvedForInstance(cls.loc, cls.GetDefinedScopeName())
                        for cls in self._Evaluate(scope, name) if cls.IsClass())

    def _FindVisibleNames(self, scope, facts):
        if scope.IsTopLevelModule():
            here = namefacts.CreateSingleResolvedForModule(scope.loc)
        else:
            here = namefacts.SingleResolvedInfoWithScope(facts.scope_ibytes, scope.Parent())
        return self._Build({here}, for_attrib=False)  # no visible_from: it would hide a def's own __x

    def _FindKeywords(self, scope, callee):
        callees = self._Reduce(self._Evaluate(scope, callee))
        defs = {answer for answer in callees if answer.IsDef()}
        if classes := {answer for answer in callees if answer.IsClass()}:
            defs.update(self._fEngine.GetDefsInvokedWhenCalled(classes, False, self._fContext))
        if any(answer.IsInstance() for answer in callees):
            defs.update(answer for answer in self._Evaluate(scope, callee + ".__call__") if answer.IsDef())
        found = self._Build(defs, invocation_keyword_args_only=True)  # all at once: a second call would intersect
        return {name + "=": words for name, words in found.items()}

    def _Build(self, answers, keys=False, **options):
        if not answers:
            return {}
        builder = suggestionmaker.CSuggestionMaker(self._fEngine, **options)
        try:
            (builder.BuildSubscript if keys else builder.Build)(answers, self._fContext)
            return dict(builder.GetCompletionsDict())
        finally:
            builder.destroy()
