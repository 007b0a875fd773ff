// Names, imports, and the statements that declare names.
#include "pysource/namefacts/namefacts.hpp"
#include "pysource/syntaxlens/drafts.hpp"

// ---- names

void CNodeWalker::_VisitNameLiteral(CNameLiteral& node, CNode* atom_node, const NodeSpan& all_trailers, int trailer_i) {
  if (!all_trailers) return VisitName(node, TokenText(node), false);
  // trailer_i is the last trailer that belongs to the name, -1 for the bare atom. For a.b.c, -1
  // gives "a" and 0 gives "a.b", both with more to follow; 1 gives "a.b.c" with nothing after it.
  bool more_follows = trailer_i + 1 < all_trailers.size();
  if (trailer_i < 0) return VisitName(node, TokenText(node), more_follows);
  ChainText text(*this, atom_node, all_trailers);
  VisitName(node, text.First(trailer_i + 1), more_follows);
}

// What more trailers act on is read, whatever happens to the whole.
void CNodeWalker::VisitName(CNode& leaf, BytesArgument name, bool more_follows) {
  // The leaf is tested, not the full name, so a chain that starts at one of these constants is
  // dropped as well.
  if (name.IsNone() || leaf.HasText("None") || leaf.HasText("True") || leaf.HasText("False")) return;
  if (more_follows || _fLoadNameContext) return _ProcessLoadName(name);
  if (!_fStoreWithinSubExpr) return;  // the statement records what it binds
  auto tok_i = py::Convert<Py_ssize_t>::From(leaf.fContext.OrNone(), nullptr);
  _AddTypeEquiv(py::MakeBytes(name).get(), PackedOps().PackWithinExpr(tok_i).get());
}

// Only collects the name; _ProcessNamesFound turns the collection into records.
void CNodeWalker::_ProcessLoadName(std::string_view name) {
  CountText(name.size());
  _fLoadedNames.Add(name);
}

void CNodeWalker::_ProcessNamesFound(CNode& node) {
  // Import statements get their records from _VisitImportNames and _VisitFromImport, so names
  // collected while walking them are not recorded as reads too.
  if (Is<CImportNamesStmt>(&node) || Is<CFromImportStmt>(&node)) return;
  for (size_t i = 0; i < _fLoadedNames.size(); ++i)
    _AddTypeEquiv(py::MakeBytes(_fLoadedNames[i]).get(), kGetPrefix.get());
}

void CNodeWalker::_VisitDottedName(CDottedName& node) {
  Draft name;
  for (size_t i = 0; i < node.fChildren.size(); ++i) {
    *name += TokenText(*node.fChildren[i]);
    // Even children are names and odd ones the dots, so "a.b.c" loads "a", "a.b" and "a.b.c".
    if (i % 2 == 0) _ProcessLoadName(*name);
  }
}

// ---- imports

void CNodeWalker::_VisitImportNames(CImportNamesStmt& node) {
  for (const py::Ref<CAsName>& item : node.GetAsNameList()) {
    // The alias wins over the module name. "import a.b as c" binds c, whose info names a.b, and
    // gets a second record for the alias.
    py::Object bound = AsUtf8((item->as_name ? item->as_name : item->module_name).OrNone());
    std::string_view name = Utf8Part(bound).text;
    py::Object info;
    if (size_t dot = name.find('.'); dot != name.npos) {  // "import a.b" binds a
      // name may view the bytes that bound held until now, so it must not be read after this
      // assignment.
      bound = py::MakeBytes(name.substr(0, dot));
      info = Utf8Concat({kImportPrefix, bound});
    } else info = Utf8Concat({kImportPrefix, item->module_name});
    _AddNameDefined(bound.get());
    _AddTypeEquiv(bound.get(), info.get());
    if (item->as_name) _AddTypeEquiv(bound.get(), Utf8Concat({kImportAsNamePrefix, item->as_name}).get());
  }
}

void CNodeWalker::_VisitFromImport(CFromImportStmt& node) {
  py::Own<py::Str> module = node.GetFromString();
  // A star import is recorded under "*" and defines no name, since the statement doesn't tell
  // which names it brings in.
  if (node.GetImportStar()) {
    _AddTypeEquiv(py::MakeBytes("*").get(), PackedOps().PackFromImport(module.get(), "*").get());
    return;
  }
  for (const py::Ref<CAsName>& item : node.GetAsNameList()) {
    // "from m import a as b" defines b and gives it two records: one with m and a, one that marks
    // b as an alias.
    py::Object bound = AsUtf8((item->as_name ? item->as_name : item->module_name).OrNone());
    _AddNameDefined(bound.get());
    _AddTypeEquiv(bound.get(), PackedOps().PackFromImport(module.get(), item->module_name.get()).get());
    if (item->as_name) _AddTypeEquiv(bound.get(), Utf8Concat({kImportAsNamePrefix, bound}).get());
  }
}

// ---- global and nonlocal

void CNodeWalker::_VisitGlobalStmt(CGlobalStmt& node) {
  // The prefix alone is the info: the statement says where a name lives, not what it holds, and
  // _AddNameDefined is not called for it.
  for (const py::Object& name : py::Each(node.GetUtf8NameList().OrNone()))
    _AddTypeEquiv(name.get(), kGlobalPrefix.get());
}

void CNodeWalker::_VisitNonlocalStmt(CNonlocalStmt& node) {
  for (const py::Object& name : py::Each(node.GetUtf8NameList().OrNone()))
    _AddTypeEquiv(name.get(), kNonlocalPrefix.get());
}
