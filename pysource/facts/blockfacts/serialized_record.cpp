/*
 * Puts facts that are already encoded into one record, tells how two records differ, and checks
 * the class part of one. _SerializedRecord fills the fields of a new record from its arguments and
 * encodes nothing itself; IsEquivalent and DbgValidate then only read them.
 */
#include "pysource/facts/blockfacts/serialized_record.hpp"

#include "binding/by_name.hpp"
#include "pysource/records/namefacts/namefacts.hpp"
#include "pysource/text/uncollected.hpp"

py::Ref<_CSerializedRecord> _SerializedRecord(FactsKey key, InfoBytes serialized_data, InfoBytes class_ibytes,
                                              InfoBytes import_ibytes, py::FrozenSet scopes_seen,
                                              py::FrozenSet resolved_imports, bool incomplete, bool modified,
                                              double disk_mtime, bool depends_transient, DepMtimes dep_mtimes) {
  auto record = LeaveToReferenceCount(py::New<_CSerializedRecord>());
  record->key = std::move(key);
  record->serialized_data = std::move(serialized_data);
  record->class_ibytes = std::move(class_ibytes);
  record->import_ibytes = std::move(import_ibytes);
  record->scopes_seen = LeaveToReferenceCount(py::SetOf<py::Ref<CScope>>(py::Object::Share(scopes_seen)));
  record->resolved_imports = LeaveToReferenceCount(py::SetOf<ResolvedImport>(py::Object::Share(resolved_imports)));
  record->dep_mtimes = LeaveToReferenceCount(std::move(dep_mtimes));
  record->depends_transient = depends_transient;
  record->incomplete = incomplete;
  record->to_write = modified;
  record->disk_mtime = disk_mtime;
  return record;
}

FactsChange _CSerializedRecord::IsEquivalent(const _CSerializedRecord* other) const {
  // A null record counts as changed facts. A difference in the key or the data outranks one in
  // `incomplete`, and differences in other fields, such as class_ibytes or disk_mtime, don't count
  // at all.
  if (!other || key != other->key || serialized_data != other->serialized_data) return kInfoChanged;
  return incomplete == other->incomplete ? kNoChange : kIncompleteChanged;
}

bool _CSerializedRecord::DbgValidate(bool print_errors) const {
  if (!class_ibytes) py::RaiseExpected("bytes", Py_None);
  bool is_valid = true;
  for (std::string_view record : NonNestedParts(class_ibytes, ';')) {
    if (KindOf(record) == kClassKind) continue;
    is_valid = false;
    // With printing on, the loop goes on so that each non-class part is reported; without it, the
    // first one settles the answer.
    if (!print_errors) break;
    py::Print(py::Format("Failure in DbgValidate(): self.key=%R", key.OrNone()));
    py::Print(py::Format("  Non-class: self.class_ibytes=%R", class_ibytes.get()));
  }
  return is_valid;
}
