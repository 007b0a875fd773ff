// Facts in the compact form in which they are kept while nobody reads them, and in which the database has them.
#pragma once

#include "pysource/facts/blockfacts/block_facts.hpp"

// For each other file that a scan has read, the time of the version that it read.
using DepMtimes = py::DictOf<Location, double>;

class _CSerializedRecord final : public py::Instance {
 public:
  static constexpr int kKept = 2000;

  py::Ref<CBlockFactsKey> key;
  InfoBytes serialized_data;  // means something only with the token table of the for-scope's file
  InfoBytes class_ibytes;     // the classes and imports among the facts, to be found without decoding
  InfoBytes import_ibytes;
  py::SetOf<py::Ref<CScope>> scopes_seen;  // both sets are frozen
  DepMtimes dep_mtimes;
  py::SetOf<ResolvedImport> resolved_imports;
  bool depends_transient = false;
  bool incomplete = false;
  bool to_write = false;
  double disk_mtime = 0;

  PY_COLLECTED(py::Instance, scopes_seen, dep_mtimes, resolved_imports)

  FactsChange IsEquivalent(const _CSerializedRecord* other) const;
  bool IsTransient() const { return !(disk_mtime > 1) || depends_transient; }
  bool DbgValidate(bool print_errors = true) const;  // whether class_ibytes holds classes only
};

using SerializedRecords = absl::InlinedVector<py::Ref<_CSerializedRecord>, 4>;

py::Ref<_CSerializedRecord> _SerializedRecord(FactsKey key, InfoBytes serialized_data, InfoBytes class_ibytes,
                                              InfoBytes import_ibytes, py::FrozenSet scopes_seen,
                                              py::FrozenSet resolved_imports, bool incomplete, bool modified,
                                              double disk_mtime, bool depends_transient, DepMtimes dep_mtimes);
