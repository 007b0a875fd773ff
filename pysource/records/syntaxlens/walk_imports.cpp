// Names, imports, and the statements that declare names.
#include "pysource/records/namefacts/namefacts.hpp"
#include "pysource/records/syntaxlens/drafts.hpp"

// ---- names

void CNodeWalker::_VisitNameLiteral(CNameLiteral& node, CNode* atom_node, const NodeSpan& all_trailers, int trailer_i) {
  // In "a.b.c" the atom comes with trailer_i -1 and is named "a"; trailer 0 gives "a.b" and
  // trailer 1 "a.b.c". Only for the last is more_follows false, since 1 + 1 is not below 2.
  if (!all_trailers) return VisitName(node, TokenText(node), false);
  bool more_follows = trailer_i + 1 < all_trailers.size();
  if (trailer_i < 0) return VisitName(node, TokenText(node), more_follows);
  ChainText text(*this, atom_node, all_trailers);
  VisitName(node, text.First(trailer_i + 1), more_follows);
}

// What more trailers act on is read, whatever happens to the whole.
void CNodeWalker::VisitName(CNode& leaf, BytesArgument name, bool more_follows) {
  if (name.IsNone() || leaf.HasText("None") || leaf.HasText("True") || leaf.HasText("False")) return;
  // This test comes before the one for storing: in "a.b = 1" the name a is read although the walk
  // is binding, because b is reached through it.
  if (more_follows || is_loading_names_) return _ProcessLoadName(name);
  if (!is_storing_in_sub_expr_) return;  // the statement records what it binds
  auto tok_i = py::Convert<Py_ssize_t>::From(leaf.fContext.OrNone(), nullptr);
  AddRecord(name, PackedOps().PackWithinExpr(tok_i));
}

void CNodeWalker::_ProcessLoadName(std::string_view name) {
  // Counted before duplicates are dropped, so a name that is read again adds to the walk's text
  // size again.
  CountText(name.size());
  loaded_names_.Add(name);
}

void CNodeWalker::_ProcessNamesFound(CNode* node) {
  // An import reads no names from the scope, so it gets no get records.
  if (Is<CImportNamesStmt>(node) || Is<CFromImportStmt>(node)) return;
  for (size_t i = 0; i < loaded_names_.size(); ++i) AddRecord(loaded_names_[i], kGetPrefix);
}

void CNodeWalker::_VisitDottedName(CDottedName& node) {
  Draft name;
  for (size_t i = 0; i < node.fChildren.size(); ++i) {
    *name += TokenText(*node.fChildren[i]);
    // Children alternate between names and dots, so the even ones end a prefix: "a.b.c" reads "a",
    // "a.b" and "a.b.c".
    if (i % 2 == 0) _ProcessLoadName(*name);
  }
}

// ---- imports

static std::string_view TextOf(const py::Own<py::Str>& name) { return py::ViewStr(name.OrNone()); }

void CNodeWalker::_VisitImportNames(CImportNamesStmt& node) {
  for (const py::Ref<CAsName>& item : node.GetAsNameList()) {
    // "import a.b as c" binds c, with an import record for "a.b" and an as-name record for "c".
    // Plain "import a.b" binds a, and its import record names "a" alone.
    std::string_view bound = TextOf(item->as_name ? item->as_name : item->module_name);
    bool binds_top = bound.find('.') != bound.npos;  // "import a.b" binds a
    if (binds_top) bound = bound.substr(0, bound.find('.'));
    AddRecord(bound, kSetPrefix);
    AddRecord(bound, Utf8Concat({kImportPrefix, binds_top ? bound : TextOf(item->module_name)}));
    if (item->as_name) AddRecord(bound, Utf8Concat({kImportAsNamePrefix, item->as_name}));
  }
}

void CNodeWalker::_VisitFromImport(CFromImportStmt& node) {
  py::Own<py::Str> module = node.GetFromString();
  // A star binds no name that is known here, so the one record is filed under "*" and no set
  // record is made.
  if (node.GetImportStar()) return AddRecord("*", PackedOps().PackFromImport(module.get(), "*"));
  for (const py::Ref<CAsName>& item : node.GetAsNameList()) {
    std::string_view bound = TextOf(item->as_name ? item->as_name : item->module_name);
    AddRecord(bound, kSetPrefix);
    // For "from m import x as y" the records are filed under y, but this one holds the original
    // name x, by which m knows it.
    AddRecord(bound, PackedOps().PackFromImport(module.get(), item->module_name.get()));
    if (item->as_name) AddRecord(bound, Utf8Concat({kImportAsNamePrefix, bound}));
  }
}

// ---- global and nonlocal

void CNodeWalker::_VisitGlobalStmt(CGlobalStmt& node) {
  // The statement only declares where a name belongs. It binds nothing, so there is no set record.
  for (const py::Object& name : py::Each(node.GetUtf8NameList().OrNone())) AddRecord(name, kGlobalPrefix);
}

void CNodeWalker::_VisitNonlocalStmt(CNonlocalStmt& node) {
  for (const py::Object& name : py::Each(node.GetUtf8NameList().OrNone())) AddRecord(name, kNonlocalPrefix);
}
