// The node classes as Python types, and the tables that say which of them stands for a symbol of the grammars.
#include "pysource/records/syntaxlens/syntaxlens.hpp"

// Only the name in front of the colon counts; the rest tells which form of the rule the class was written for.
static py::Object Rules(std::initializer_list<const char*> texts) {
  // A new list is made at each call, so no two classes share one and a change to one class's rules
  // leaves the others alone.
  py::Object list = py::MakeList();
  for (const char* text : texts) py::Append(list.get(), py::ToPython(text).get());
  return list;
}

// Registers T as a Python subclass of Base and hands back the unfinished class, to which the
// caller adds methods before Done(). Base has to be registered earlier, which sets the order of
// the calls in this code.
template <class T, class Base>
static py::Class<T> Node(py::Module& m, const char* name) {
  py::Class<T> made(m, name);
  made.template Extends<Base>();
  // Whether the Python type is open follows the C++ class: one marked final stays closed.
  if constexpr (!std::is_final_v<T>) made.Open();
  return made;
}

// Registers the classes that the later functions build on: CNode first, then CExpression and what
// derives from it. AddNodes relies on these being there.
void AddBasicNodes(py::Module& m) {
  py::Class<CNodeClassInfo>(m, "CNodeClassInfo")
      .Open()
      .Init<&CNodeClassInfo::Init>({{"cls"}, {"nodetype"}, {"name"}})
      .Done();
  // Nodes show their fields to Python as read-only; the tree is built and changed from C++. The
  // empty kSupportedRules is what a subclass inherits when it names no rules of its own, so a
  // lookup on any node class finds a list.
  py::Class<CNode>(m, "CNode")
      .Open()
      .Init<&CNode::Init>({{"cls_info", nullptr}})
      .Computed<[](CNode& node) { return node.fChildren.empty() ? std::optional<NodeList>() : node.fChildren; }>(
          "fChildren")
      .ReadOnly<&CNode::fText>("fText")
      .ReadOnly<&CNode::fContext>("fContext")
      .ReadOnly<&CNode::fClsInfo>("fClsInfo")
      .ReadOnly<&CNode::fNextFree>("fNextFree")
      .Method<&CNode::GetChildCount>("GetChildCount")
      .Method<&CNode::GetChildText>("GetChildText", {{"child_i"}})
      .Method<&CNode::GetChild>("GetChild", {{"child_i"}})
      .Method<&CNode::GetStateName>("GetStateName")
      .Method<&CNode::_DoesChildTextMatch>("_DoesChildTextMatch", {{"text"}})
      .Repr<&CNode::Repr>()
      .Done({{"kSupportedRules", Rules({})}});
  // GetSubExpr and GetSubExprCount are the common way to walk an expression. Subclasses that lay
  // out their children differently register their own versions under the same names.
  Node<CExpression, CNode>(m, "CExpression")
      .Method<&CExpression::GetSubExpr>("GetSubExpr", {{"i"}})
      .Method<&CExpression::GetSubExprCount>("GetSubExprCount")
      .Done({{"kSupportedRules", Rules({})}});
  // Names no rule and inherits the empty list; MakeClsForState ties this class to atom instead.
  Node<CAtom, CExpression>(m, "CAtom")
      .Method<&CAtom::GetSubExpr>("GetSubExpr", {{"i"}})
      .Method<&CAtom::GetSubExprCount>("GetSubExprCount")
      .Method<&CAtom::GetInitialBracket>("GetInitialBracket")
      .Method<&CAtom::IsLiteral>("IsLiteral")
      .Method<&CAtom::IsComprehension>("IsComprehension")
      .Method<&CAtom::IsTwoPlusStringLiterals>("IsTwoPlusStringLiterals")
      .Method<&CAtom::IsSetLiteral>("IsSetLiteral")
      .Method<&CAtom::GetDictLiteralPairList>("GetDictLiteralPairList")
      .Method<&CAtom::GetSetLiteralMemberList>("GetSetLiteralMemberList")
      .Done();
  // Extends CNode and not CExpression, because .x, (x) or [x] is no expression without the atom in
  // front of it.
  Node<CTrailer, CNode>(m, "CTrailer")
      .Method<&CTrailer::GetDotName>("GetDotName")
      .Method<&CTrailer::GetNestedNode>("GetNestedNode")
      .Method<&CTrailer::GetInitialToken>("GetInitialToken")
      .Done();
  // One class serves the whole ladder of binary operators, from or_test down to term, plus the
  // prefix form of not_test. All these rules put operators between terms, so a + b - c has three
  // terms and two operators.
  Node<COperatorExpression, CExpression>(m, "COperatorExpression")
      .Method<&COperatorExpression::GetOperatorStr>("GetOperatorStr", {{"operator_i"}})
      .Method<&COperatorExpression::GetTermCount>("GetTermCount")
      .Method<&COperatorExpression::GetTerm>("GetTerm", {{"term_index"}})
      .Done({{"kSupportedRules",
              Rules({"or_test: and_test ('or' and_test)*", "and_test: not_test ('and' not_test)*",
                     "not_test: 'not' not_test | comparison", "comparison: expr (comp_op expr)*",
                     "expr: xor_expr ('|' xor_expr)*", "xor_expr: and_expr ('^' and_expr)*",
                     "and_expr: shift_expr ('&' shift_expr)*", "shift_expr: arith_expr (('<<'|'>>') arith_expr)*",
                     "arith_expr: term (('+'|'-') term)*", "term: factor (('*'|'/'|'%'|'//') factor)*"})}});
  // A common base for CAtomExpr and CPower, with no rule of its own. WriteNodeWithin in the text
  // converter treats both through this type.
  Node<CAtomWithTrailers, CExpression>(m, "CAtomWithTrailers")
      .Method<&CAtomWithTrailers::GetAtom>("GetAtom")
      .Method<&CAtomWithTrailers::GetTrailers>("GetTrailers")
      .Done({{"kSupportedRules", Rules({})}});
  // GetAtom and GetTrailers are registered again, so Python finds this class's versions before the
  // inherited ones. An optional AWAIT may come first, which shifts the atom by one child: in await
  // f(x) the atom is the second child.
  Node<CAtomExpr, CAtomWithTrailers>(m, "CAtomExpr")
      .Method<&CAtomExpr::GetAtom>("GetAtom")
      .Method<&CAtomExpr::GetTrailers>("GetTrailers")
      .Method<&CAtomExpr::GetPrefix>("GetPrefix")
      .Done({{"kSupportedRules", Rules({"atom_expr: [AWAIT] atom trailer*"})}});
}

static void AddArgumentsAndImports(py::Module& m) {
  // A plain object and not a node: it does not extend CNode and has no place in the tree.
  py::Class<CAsName>(m, "CAsName").Open().Init<&CAsName::Init>().Done();
  // Both import statements offer GetAsNameList, so a caller can read the imported names the same
  // way from either.
  Node<CImportNamesStmt, CNode>(m, "CImportNamesStmt").Method<&CImportNamesStmt::GetAsNameList>("GetAsNameList").Done();
  Node<CFromImportStmt, CNode>(m, "CFromImportStmt")
      .Method<&CFromImportStmt::GetFromString>("GetFromString")
      .Method<&CFromImportStmt::GetImportStar>("GetImportStar")
      .Method<&CFromImportStmt::GetAsNameList>("GetAsNameList")
      .Method<&CFromImportStmt::_GetImportIndex>("_GetImportIndex")
      .Done();
  // Also no node. Its fields can be written from Python, unlike those of CNode.
  py::Class<CArgInfo>(m, "CArgInfo")
      .Open()
      .Init<&CArgInfo::Init>()
      .Writable<&CArgInfo::name>("name")
      .Writable<&CArgInfo::value>("value")
      .Writable<&CArgInfo::prefix>("prefix")
      .Writable<&CArgInfo::type_expr>("type_expr")
      .Done();
  // Describes an argument at a call, while CFunctionParameterDef describes one in a definition.
  // The two share no base but CNode.
  Node<CSingleUsedArgumentNode, CNode>(m, "CSingleUsedArgumentNode")
      .Method<&CSingleUsedArgumentNode::GetPrefix>("GetPrefix")
      .Method<&CSingleUsedArgumentNode::GetName>("GetName")
      .Method<&CSingleUsedArgumentNode::GetValue>("GetValue")
      .Method<&CSingleUsedArgumentNode::IsUnparenthesizedGenExpr>("IsUnparenthesizedGenExpr")
      .Method<&CSingleUsedArgumentNode::GetNameAssigned>("GetNameAssigned")
      .Method<&CSingleUsedArgumentNode::GetNamedRightHandExpression>("GetNamedRightHandExpression")
      .Done();
  // Covers three rules with different shapes. The first may hold a nested list in parentheses, as
  // Python 2 allows in def f(a, (b, c)), and the other two may hold a type after a colon.
  Node<CFunctionParameterDef, CNode>(m, "CFunctionParameterDef")
      .Method<&CFunctionParameterDef::GetNestedListNode>("GetNestedListNode")
      .Method<&CFunctionParameterDef::GetName>("GetName")
      .Method<&CFunctionParameterDef::GetTypeExpr>("GetTypeExpr")
      .Done({{"kSupportedRules", Rules({"fpdef: NAME | '(' fplist ')'", "tfpdef: NAME [':' test]",
                                        "tfpdef_star: NAME [':' (test | star_expr)]"})}});
  // The rule given here is the Python 2 list inside such parentheses. MakeClsForState adds
  // typedargslist and varargslist, so parameter lists of def and lambda come out as this class
  // too.
  Node<CDefiningArglistNode, CNode>(m, "CDefiningArglistNode")
      .Done({{"kSupportedRules", Rules({"fplist: fpdef (',' fpdef)* [',']"})}});
  // Matches arglist through the table in MakeClsForState, so it needs no rule here.
  Node<CUsedArglistNode, CNode>(m, "CUsedArglistNode").Done();
  Node<CParametersNode, CNode>(m, "CParametersNode").Done();
}

// Every class here but CPatternNode and its four subclasses extends CStmt, which AddNodes
// registers beforehand.
static void AddCompoundStatements(py::Module& m) {
  // Found by the name classdef in the table of MakeClsForState, as CFuncdefStmt is by funcdef.
  Node<CClassdefStmt, CStmt>(m, "CClassdefStmt")
      .Method<&CClassdefStmt::GetClassName>("GetClassName")
      .Method<&CClassdefStmt::GetBaseClassList>("GetBaseClassList")
      .Done();
  Node<CFuncdefStmt, CStmt>(m, "CFuncdefStmt")
      .Method<&CFuncdefStmt::GetParameters>("GetParameters")
      .Method<&CFuncdefStmt::GetReturnType>("GetReturnType")
      .Method<&CFuncdefStmt::GetSuite>("GetSuite")
      .Done();
  // Takes the whole chain of if, elif and else as one node, since the grammar keeps the branches
  // as children of a single if_stmt.
  Node<CIfStmt, CStmt>(m, "CIfStmt")
      .Method<&CIfStmt::GetTestExpression>("GetTestExpression")
      .Done({{"kSupportedRules", Rules({"if_stmt: 'if' test ':' suite ('elif' test ':' suite)* ['else' ':' suite]"})}});
  // Neither a rule here nor the table in MakeClsForState names a grammar symbol for the match and
  // case classes or the patterns below. Adding a rule to one of them would be a change of
  // behaviour, not a mere note.
  Node<CMatchStmt, CStmt>(m, "CMatchStmt").Method<&CMatchStmt::GetTestExpression>("GetTestExpression").Done();
  Node<CCaseStmt, CStmt>(m, "CCaseStmt")
      .Method<&CCaseStmt::GetPattern>("GetPattern")
      .Method<&CCaseStmt::GetGuard>("GetGuard")
      .Method<&CCaseStmt::GetBody>("GetBody")
      .Done();
  // Must stand before the four pattern classes that extend it. They add no methods, so their type
  // is what tells the kinds of pattern apart.
  Node<CPatternNode, CNode>(m, "CPatternNode").Done();
  Node<CSequencePatternNode, CPatternNode>(m, "CSequencePatternNode").Done();
  Node<CMappingPatternNode, CPatternNode>(m, "CMappingPatternNode").Done();
  Node<CClassArgumentPatternNode, CPatternNode>(m, "CClassArgumentPatternNode").Done();
  Node<CClassPatternNode, CPatternNode>(m, "CClassPatternNode").Done();
}

static void AddOtherStatements(py::Module& m) {
  // The list after del is one child even for a single target, as the rule has exprlist behind the
  // keyword.
  Node<CDelStmt, CStmt>(m, "CDelStmt")
      .Method<&CDelStmt::GetExpressions>("GetExpressions")
      .Done({{"kSupportedRules", Rules({"del_stmt: 'del' exprlist"})}});
  // One decorator line, with its line end as part of the rule. CMultipleDecorators below stands
  // for one or more of these in a row.
  Node<CSingleDecorator, CNode>(m, "CSingleDecorator")
      .Done({{"kSupportedRules", Rules({"decorator: '@' dotted_name [ '(' [arglist] ')' ] NEWLINE"})}});
  // An expression by type, so code that handles expressions accepts the name in a decorator. It is
  // separate from a dotted name in ordinary code, which is an atom with trailers.
  Node<CDottedName, CExpression>(m, "CDottedName")
      .Done({{"kSupportedRules", Rules({"dotted_name: NAME ('.' NAME)*"})}});
  Node<CMultipleDecorators, CNode>(m, "CMultipleDecorators")
      .Done({{"kSupportedRules", Rules({"decorators: decorator+"})}});
  // Used for two symbols, lambdef and lambdef_nocond, both listed in MakeClsForState.
  Node<CLambdaExpr, CExpression>(m, "CLambdaExpr").Done();
  Node<CGlobalStmt, CStmt>(m, "CGlobalStmt").Method<&CGlobalStmt::GetUtf8NameList>("GetUtf8NameList").Done();
  // Has the same method as CGlobalStmt but no common base for it, so a caller that takes both has
  // to ask by method name or test for both types.
  Node<CNonlocalStmt, CStmt>(m, "CNonlocalStmt").Method<&CNonlocalStmt::GetUtf8NameList>("GetUtf8NameList").Done();
  Node<CForStmt, CStmt>(m, "CForStmt")
      .Method<&CForStmt::GetTarget>("GetTarget")
      .Method<&CForStmt::GetInExpression>("GetInExpression")
      .Method<&CForStmt::GetBody>("GetBody")
      .Method<&CForStmt::GetElseBody>("GetElseBody")
      .Done();
  // This class, CWithItem and CPassStmt add nothing to their bases; their children are read with
  // the general methods of CNode.
  Node<CWithStmt, CStmt>(m, "CWithStmt").Done();
  Node<CWithItem, CNode>(m, "CWithItem").Done();
  Node<CPassStmt, CStmt>(m, "CPassStmt").Done();
  // Two forms of one rule: the first also takes the Python 2 comma, as in except E, e, the second
  // takes just as with a name. Both have except_clause in front of the colon and so lead to the
  // same entry.
  Node<CExceptClause, CNode>(m, "CExceptClause")
      .Done({{"kSupportedRules", Rules({"except_clause: 'except' [test [('as' | ',') test]]",
                                        "except_clause: 'except' [test ['as' NAME]]"})}});
  // The Python name GetPostEqualsTestExpr stands for the C++ method ExprAfterEqual, which takes
  // the number of the equal sign. In a = b = c there are two to choose from. CAnnotatedAssignNode
  // has a method of the same Python name without an argument, since its rule allows one equal sign
  // at most.
  Node<CExprStmt, CStmt>(m, "CExprStmt")
      .Method<&CExprStmt::GetEqualCount>("GetEqualCount")
      .Method<&CExprStmt::GetAugAssignOp>("GetAugAssignOp")
      .Method<&CExprStmt::GetAnnotatedAssignNode>("GetAnnotatedAssignNode")
      .Method<&CExprStmt::GetInitialTestExpr>("GetInitialTestExpr")
      .Method<&CExprStmt::ExprAfterEqual>("GetPostEqualsTestExpr", {{"equal_num"}})
      .Done();
  // Holds what follows the target in x: int = 1, from the colon on. The target itself stays a
  // child of the statement around it.
  Node<CAnnotatedAssignNode, CNode>(m, "CAnnotatedAssignNode")
      .Method<&CAnnotatedAssignNode::GetTypeHintNode>("GetTypeHintNode")
      .Method<&CAnnotatedAssignNode::GetPostEqualsTestExpr>("GetPostEqualsTestExpr")
      .Done({{"kSupportedRules", Rules({"annassign: ':' test ['=' test]"})}});
  // Extends CNode directly, so the methods for subexpressions are not there, unlike on
  // COperatorExpression.
  Node<CBinaryOp, CNode>(m, "CBinaryOp").Done();
  Node<CTestExpr, CExpression>(m, "CTestExpr").Done();
  Node<CReturnStmt, CStmt>(m, "CReturnStmt").Method<&CReturnStmt::GetValue>("GetValue").Done();
}

static void AddOtherExpressions(py::Module& m) {
  // In one form of the rule the value follows yield directly, in the other a yield_arg stands
  // between them. GetValue and IsYieldFrom exist on both this class and CYieldArg, so callers can
  // ask the outer node.
  Node<CYieldExpr, CExpression>(m, "CYieldExpr")
      .Method<&CYieldExpr::GetValue>("GetValue")
      .Method<&CYieldExpr::IsYieldFrom>("IsYieldFrom")
      .Done({{"kSupportedRules", Rules({"yield_expr: 'yield' [testlist]", "yield_expr: 'yield' [yield_arg]"})}});
  // Either from with one expression or a plain list. In yield from x the word from is a child of
  // this node and not of the yield expression.
  Node<CYieldArg, CNode>(m, "CYieldArg")
      .Method<&CYieldArg::GetValue>("GetValue")
      .Method<&CYieldArg::IsYieldFrom>("IsYieldFrom")
      .Done({{"kSupportedRules", Rules({"yield_arg: 'from' test | testlist"})}});
  // Four rule names share this class: exprlist, testlist, testlist_star_expr and testlist_comp,
  // the last in two forms. Since testlist_comp may hold a comprehension or a list with commas,
  // IsTuple and IsGenExpr are there to tell which one a node is.
  Node<CTestListStarExpr, CExpression>(m, "CTestListStarExpr")
      .Method<&CTestListStarExpr::GetSubExpr>("GetSubExpr", {{"i"}})
      .Method<&CTestListStarExpr::GetSubExprCount>("GetSubExprCount")
      .Method<&CTestListStarExpr::IsTuple>("IsTuple")
      .Method<&CTestListStarExpr::IsGenExpr>("IsGenExpr")
      .Done({{"kSupportedRules",
              Rules({"exprlist: expr (',' expr)* [',']", "testlist: test (',' test)* [',']",
                     "testlist_star_expr: (test|star_expr) (',' (test|star_expr))* [',']",
                     "testlist_comp: test ( comp_for | (',' test)* [','] )",
                     "testlist_comp: (namedexpr_test|star_expr) ( comp_for | (',' (namedexpr_test|star_expr))* "
                     "[','] )"})}});
  // Names and keywords have separate classes, although CNodeFactory gives both the token number of
  // NAME. Test the class, not the number, to tell them apart.
  Node<CNameLiteral, CExpression>(m, "CNameLiteral").Done();
  Node<CKeywordLiteral, CExpression>(m, "CKeywordLiteral").Done();
  // Stands for comp_for, sync_comp_for and list_for, so the loops of all comprehensions are read
  // with the same methods in either grammar.
  Node<CCompForNode, CNode>(m, "CCompForNode")
      .Method<&CCompForNode::IsAsync>("IsAsync")
      .Method<&CCompForNode::GetTargetNode>("GetTargetNode")
      .Method<&CCompForNode::GetInNode>("GetInNode")
      .Method<&CCompForNode::GetCompIterNode>("GetCompIterNode")
      .Done();
  // The inside of a list display in the Python 2 grammar. It extends CNode, so it registers
  // GetSubExpr and GetSubExprCount itself instead of inheriting them.
  Node<CListmakerNode, CNode>(m, "CListmakerNode")
      .Method<&CListmakerNode::GetSubExprCount>("GetSubExprCount")
      .Method<&CListmakerNode::GetSubExpr>("GetSubExpr", {{"i"}})
      .Done({{"kSupportedRules", Rules({"listmaker: test ( list_for | (',' test)* [','] )"})}});
  // The two forms differ in where the trailers are. In the first, x.y ** 2 has atom, trailer, **
  // and factor side by side; in the second, x.y is one atom_expr child. GetAtom and GetTrailers
  // are therefore registered for this class as well.
  Node<CPower, CAtomWithTrailers>(m, "CPower")
      .Method<&CPower::GetAtom>("GetAtom")
      .Method<&CPower::GetTrailers>("GetTrailers")
      .Method<&CPower::GetExponentNode>("GetExponentNode")
      .Done({{"kSupportedRules", Rules({"power: atom trailer* ['**' factor]", "power: atom_expr ['**' factor]"})}});
  // A leaf made from a NUMBER token; MakeClsForState links the two. The methods work from the
  // token's text.
  Node<CNumberLiteral, CExpression>(m, "CNumberLiteral")
      .Method<&CNumberLiteral::IsFloat>("IsFloat")
      .Method<&CNumberLiteral::GetNumericValue>("GetNumericValue")
      .Done();
  // One node per literal token, so adjacent strings are several of these under one CAtom. The text
  // keeps prefix and quotes, and the methods here take it apart.
  Node<CStringLiteral, CExpression>(m, "CStringLiteral")
      .Method<&CStringLiteral::GetNonRawPrefixChar>("GetNonRawPrefixChar")
      .Method<&CStringLiteral::GetStringPrefix>("GetStringPrefix")
      .Method<&CStringLiteral::GetStringContents>("GetStringContents")
      .Method<&CStringLiteral::GetStringValue>("GetStringValue")
      .Done();
  // The sign in front of a value: -x is a factor with an operator, not a number with a sign.
  Node<CFactorExpr, CExpression>(m, "CFactorExpr").Method<&CFactorExpr::GetUnaryOperator>("GetUnaryOperator").Done();
  Node<CNamedExpr, CExpression>(m, "CNamedExpr")
      .Method<&CNamedExpr::GetAssignedName>("GetAssignedName")
      .Method<&CNamedExpr::GetRightHandExpression>("GetRightHandExpression")
      .Done({{"kSupportedRules", Rules({"namedexpr_test: test [':=' test]"})}});
  // Like the two statements after it, it names no rule here and has no entry in the table below.
  Node<CTypeParameter, CNode>(m, "CTypeParameter")
      .Method<&CTypeParameter::GetName>("GetName")
      .Method<&CTypeParameter::GetNameNode>("GetNameNode")
      .Method<&CTypeParameter::GetPrefix>("GetPrefix")
      .Method<&CTypeParameter::_GetNameIndex>("_GetNameIndex")
      .Method<&CTypeParameter::GetSpecNode>("GetSpecNode")
      .Method<&CTypeParameter::GetDefaultNode>("GetDefaultNode")
      .Done();
  // Keeps the type parameters and the statement they apply to side by side, so the class or
  // function itself is one step further down.
  Node<CWithTypeParameters, CStmt>(m, "CWithTypeParameters")
      .Method<&CWithTypeParameters::GetTypeParameters>("GetTypeParameters")
      .Method<&CWithTypeParameters::GetTypeParameterScopedStatement>("GetTypeParameterScopedStatement")
      .Done();
  Node<CTypeAliasStmt, CStmt>(m, "CTypeAliasStmt")
      .Method<&CTypeAliasStmt::GetTypeParameters>("GetTypeParameters")
      .Method<&CTypeAliasStmt::GetAliasName>("GetAliasName")
      .Method<&CTypeAliasStmt::GetAliasDefinition>("GetAliasDefinition")
      .Done();
}

// The parser takes the classes in the order in which they stand in the module.
void AddNodes(py::Module& m) {
  // Must come first, since the three functions called below register statements that extend it.
  Node<CStmt, CNode>(m, "CStmt").Done();
  // The rule also covers a lambda in its second branch, but a lambda alone is a lambdef and gets
  // CLambdaExpr from the table.
  Node<CIfElseExpression, CExpression>(m, "CIfElseExpression")
      .Done({{"kSupportedRules", Rules({"test: or_test ['if' or_test 'else' test] | lambdef"})}});
  Node<CStarExpression, CExpression>(m, "CStarExpression")
      .Method<&CStarExpression::GetStarredExpression>("GetStarredExpression")
      .Done({{"kSupportedRules", Rules({"star_expr: '*' expr"})}});
  // These four calls fix the order of the classes in the module, so moving one of them, or a line
  // within them, changes what the parser goes through.
  AddArgumentsAndImports(m);
  AddCompoundStatements(m);
  AddOtherStatements(m);
  AddOtherExpressions(m);
}

// Gives a new dict at each call, so a caller may change it freely. It complements kSupportedRules:
// a class needs an entry here or a rule there to be tied to a symbol, and power is the one name
// that has both.
py::Object MakeClsForState() {
  // Keys in capitals are tokens, the others are rules of the grammar. A symbol may be absent from
  // one of the two grammars, as list_for is from that of Python 3. An ellipsis has no class of its
  // own and becomes a plain CExpression. The table is built at each call, so the types must be
  // registered before the first one.
  const std::pair<const char*, PyTypeObject*> table[] = {
      {"NAME", py::type<CNameLiteral>},
      {"STRING", py::type<CStringLiteral>},
      {"NUMBER", py::type<CNumberLiteral>},
      {"ELLIPSIS", py::type<CExpression>},
      {"with_stmt", py::type<CWithStmt>},
      {"with_item", py::type<CWithItem>},
      {"pass_stmt", py::type<CPassStmt>},
      {"expr_stmt", py::type<CExprStmt>},
      {"return_stmt", py::type<CReturnStmt>},
      {"power", py::type<CPower>},
      {"trailer", py::type<CTrailer>},
      {"atom", py::type<CAtom>},
      {"funcdef", py::type<CFuncdefStmt>},
      {"global_stmt", py::type<CGlobalStmt>},
      {"nonlocal_stmt", py::type<CNonlocalStmt>},
      {"lambdef", py::type<CLambdaExpr>},
      {"lambdef_nocond", py::type<CLambdaExpr>},
      {"parameters", py::type<CParametersNode>},
      {"typedargslist", py::type<CDefiningArglistNode>},
      {"varargslist", py::type<CDefiningArglistNode>},
      {"arglist", py::type<CUsedArglistNode>},
      {"argument", py::type<CSingleUsedArgumentNode>},
      {"classdef", py::type<CClassdefStmt>},
      {"for_stmt", py::type<CForStmt>},
      {"import_name", py::type<CImportNamesStmt>},
      {"import_from", py::type<CFromImportStmt>},
      {"comp_for", py::type<CCompForNode>},
      {"sync_comp_for", py::type<CCompForNode>},
      {"list_for", py::type<CCompForNode>},
      {"factor", py::type<CFactorExpr>},
  };
  py::Object cls_for_state = py::MakeDict();
  // All names in the table differ. A repeated one would replace the earlier class without an
  // error.
  for (auto& [name, cls] : table)
    py::SetItem(cls_for_state.get(), py::ToPython(name).get(), reinterpret_cast<PyObject*>(cls));
  return cls_for_state;
}
