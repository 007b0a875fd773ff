// The bytes of what facts rest on: a token table, then the files with their times and scopes, then the imports.
#include <map>

#include "binding/by_name.hpp"
#include "pysource/facts/blockfacts/diagnostics.hpp"
#include "pysource/facts/factspacking/serializer.hpp"
#include "pysource/text/quickreach/quickreach.hpp"
#include "pysource/text/uncollected.hpp"

namespace {

using FileId = unsigned long long;
using ScopesSeen = py::SetOf<py::Ref<CScope>>;

constexpr FileId kUnresolved = 0;
constexpr Py_ssize_t kMostCachedDepends = 4096;  // their keys keep scopes alive

// The database's ids, of which the record's own file needs no lookup.
struct FileIds {
  const Location& own_loc;
  FileId own_id;
  const DatabaseLookup& lookup;

  FileId IdOf(const Location& loc) const {
    if (loc == own_loc) return own_id;
    py::Object id = lookup(loc);
    py::Assert(!id.IsNone());
    return py::As<FileId>(id);
  }
  Location FileOf(FileId id) const { return id == own_id ? own_loc : Location(lookup(py::ToPython(id))); }
};

// Too many scopes are given up for their whole files.
ScopesSeen ScopesToStore(const Location& for_loc, const ScopesSeen& scopes_seen) {
  std::vector<py::Ref<CScope>> kept;
  for (py::Ref<CScope> scope : scopes_seen)
    if (_LocationTypesMatch(scope.For("loc").loc, for_loc)) kept.push_back(std::move(scope));
  if (std::ssize(kept) <= py::As<Py_ssize_t>(BlockFactsGlobal(py::Name<"kMaxNamedDependsScopes">()))) {
    const bool can_share =
        std::ssize(kept) == scopes_seen.size() && scopes_seen && PyFrozenSet_CheckExact(scopes_seen.get());
    return can_share ? scopes_seen : ScopesSeen::Frozen(kept);
  }
  std::vector<py::Ref<CScope>> files;
  for (const py::Ref<CScope>& scope : kept) files.push_back(WildcardScope(scope->loc));
  return ScopesSeen::Frozen(files);
}

struct FileEntry {
  double mtime = kFileDoesNotExistMtime;
  std::vector<ScopeName> names;
};

std::map<FileId, FileEntry> GroupByFile(const ScopesSeen& scopes, const py::Object& dep_mtimes, const FileIds& ids) {
  std::map<FileId, FileEntry> files;
  absl::flat_hash_map<Location, FileEntry*> known;
  for (py::Ref<CScope> scope : scopes) {
    FileEntry*& file = known[scope->loc];
    if (!file) {
      file = &files[ids.IdOf(scope->loc)];
      py::Object mtime = py::Ask<"get">(dep_mtimes, scope->loc, file->mtime);
      file->mtime = py::As<double>(py::Object::Take(PyNumber_Float(mtime.get())));
    }
    file->names.push_back(scope->name);
  }
  for (auto& [id, file] : files) std::sort(file.names.begin(), file.names.end());
  return files;
}

py::Ref<CScope> StoredScope(const Location& loc, const ScopeName& name) try {
  return NormalizedScope(loc, name);
} catch (const py::Error& error) {  // no fault of the program, which assertions are about
  if (!error.Is(PyExc_AssertionError)) throw;
  py::Raise(PyExc_ValueError, "invalid scope name");
}

class DependsReader {
 public:
  DependsReader(CEncodedOctetStreamReader& reader, const InfoBytes& data, const FileIds& ids)
      : reader_(reader), ids_(ids), text_allowed_(MostTextIn(data.size())) {
    reader_.InitWithBytes(data.get());
  }

  Depends Read() {
    for (uint64_t count = reader_.ReadInt(); count; --count) ReadFile();
    for (uint64_t count = reader_.ReadInt(); count; --count) ReadImport();
    return {ScopesSeen::Frozen(scopes_), mtimes_, py::SetOf<ResolvedImport>(imports_.AsFrozenset())};
  }

 private:
  String ReadName() {
    InfoBytes text(reader_.ReadTokenizedBytesUpTo(text_allowed_));
    if (text.size() > text_allowed_) py::Raise(PyExc_ValueError, "texts too long");
    text_allowed_ -= text.size();
    return String(text.view());
  }

  void ReadFile() {
    FileId id = reader_.ReadInt();
    double mtime = DoubleValueForULongLongBits(reader_.ReadInt());
    uint64_t count = reader_.ReadInt();
    Location loc = ids_.FileOf(id);
    if (!loc) py::Print(py::Format("The loc is None when Deserializing seen scopes: %llu", id));
    else if (!_LocationTypesMatch(loc, ids_.own_loc)) loc = {};
    if (loc && loc != ids_.own_loc)
      if (std::optional<double> known = mtimes_.Get(loc); !known || mtime < *known) mtimes_.Set(loc, mtime);
    for (; count; --count)
      if (ScopeName name(ReadName()); loc) scopes_.push_back(StoredScope(loc, name));
  }

  void ReadImport() {
    FileId from_id = reader_.ReadInt();
    String name = ReadName();
    FileId target_id = reader_.ReadInt();
    ResolvedImport import{ids_.FileOf(from_id), name, target_id == kUnresolved ? Location() : ids_.FileOf(target_id)};
    if (import.from_loc) imports_.Add(import);
    else py::Print(py::Format("The loc is None when Deserializing resolved imports: %llu", from_id));
  }

  CEncodedOctetStreamReader& reader_;
  const FileIds& ids_;
  size_t text_allowed_;
  std::vector<py::Ref<CScope>> scopes_;
  DepMtimes mtimes_ = DepMtimes::New();
  ImportSet imports_;
};

}  // namespace

py::Object DatabaseLookup::operator()(const py::Object& key) const {
  if (!cache.IsNone())
    if (py::Object known = py::Ask<"get">(cache, key); !known.IsNone()) return known;
  return py::Call(function.OrNone(), key);
}

// ---- texts with a table of their own

size_t CBlockFactsSerializer::GetTokenIndex(std::string_view text) {
  InfoBytes token(text);
  if (std::optional<size_t> known = fTokens.Get(token)) return *known;
  size_t index = fTokens.size();
  fTokens.Set(token, index);
  return index;
}

void CBlockFactsSerializer::WriteStr(std::string_view text) {
  do {
    size_t separator = text.find_first_of(" (),.[]");
    std::string_view token = text.substr(0, std::max<size_t>(separator, 1));
    text.remove_prefix(token.size());
    fWriteBuffer->WriteEncodedInt(2 * GetTokenIndex(token) + text.empty());
  } while (!text.empty());
}

void CBlockFactsSerializer::WriteTokens() {
  fHeadBuffer->WriteEncodedInt(fTokens.size());
  for (auto [token, index] : fTokens) {
    fHeadBuffer->WriteEncodedInt(token.size());
    fHeadBuffer->Write(token);
  }
}

// ---- dependencies

InfoBytes CBlockFactsSerializer::SerializeDepends(const Location& for_loc, uint64_t for_file_id,
                                                  const ScopesSeen& scopes_seen, const py::Object& dep_mtimes,
                                                  const py::SetOf<ResolvedImport>& resolved_imports,
                                                  const DatabaseLookup& id_of_file) {
  if (!scopes_seen && resolved_imports.empty()) return InfoBytes("");
  py::Object mtimes = dep_mtimes.IsNone() ? py::MakeDict() : dep_mtimes;
  ScopesSeen scopes = ScopesToStore(for_loc, scopes_seen);
  py::Object times = py::Object::Take(PyFrozenSet_New(py::Ask<"items">(mtimes).get()));
  py::Object key = LeaveToReferenceCount(py::MakeTuple(py::ToPython(for_file_id), scopes, times, resolved_imports));
  if (InfoBytes known = _fDependsCache.Get(key)) return known;

  FileIds ids{for_loc, for_file_id, id_of_file};
  std::map<FileId, FileEntry> files = GroupByFile(scopes, mtimes, ids);
  Writing writing(*this);
  CWritableOctetStream& out = *fWriteBuffer;
  out.WriteEncodedInt(files.size());
  for (const auto& [id, file] : files) {
    out.WriteEncodedInt(id);
    out.WriteEncodedInt(ULongLongValueForDoubleBits(file.mtime));
    out.WriteEncodedInt(file.names.size());
    for (const ScopeName& name : file.names) WriteStr(name);
  }
  out.WriteEncodedInt(resolved_imports.size());
  for (ResolvedImport import : resolved_imports) {
    out.WriteEncodedInt(ids.IdOf(import.from_loc));
    WriteStr(import.name);
    out.WriteEncodedInt(import.target_loc ? ids.IdOf(import.target_loc) : kUnresolved);
  }
  WriteTokens();

  InfoBytes bytes(fHeadBuffer->ToBytesWithTail(out));
  if (_fDependsCache.size() >= kMostCachedDepends) ClearDependsCache();
  for (const py::Object& time : py::Each(times.get())) LeaveToReferenceCount(time);
  LeaveToReferenceCount(times), LeaveToReferenceCount(scopes);
  _fDependsCache.Set(key, bytes);
  return bytes;
}

Depends CBlockFactsSerializer::DeserializeDepends(const Location& for_loc, uint64_t for_file_id,
                                                  const InfoBytes& serialized, const DatabaseLookup& file_of_id) {
  if (serialized.empty()) return {};
  FileIds ids{for_loc, for_file_id, file_of_id};
  return DependsReader(*fEncodedReader, serialized, ids).Read();
}
