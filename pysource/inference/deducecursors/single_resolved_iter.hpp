// Turns records into answers: those of one name, or all that a lookup found.
#pragma once

#include "pysource/inference/deducecore/lookup_results.hpp"
#include "pysource/inference/deducecursors/info_bytes_iter.hpp"

class CDeducedTraits;

// Two things happen to an answer on its way out: a function of a source file becomes the class that its stub declares,
// and what is read inside a specialized class is specialized with it.
//
//     for (const Answer& answer : CSingleResolvedIter(engine.LookupName(term, ctx), engine, ctx, filter)) ...
class CSingleResolvedIter : public Cursor {
 public:
  CInfoBytesIter* _fInfoBytesIter = nullptr;  // while there are records to read
  py::Ref<CDeducedTraits> _fSpecializedClsDetails;
  LookupResults _fRemainingLookupResults;  // the next one last
  const CKindFilter* _fPrefixFilter = nullptr;
  bool _fTransformSingles = true;
  InfoBytes _fPyiClassForMismatchTransform;

  CSingleResolvedIter() = default;
  CSingleResolvedIter(InfoBytes compound_ibytes, CScope& default_scope, CDeduceCore& engine, CInferContext& ctx,
                      const CKindFilter* prefix_filter = nullptr) {
    _Init(std::move(compound_ibytes), &default_scope, &engine, &ctx, prefix_filter);
  }
  CSingleResolvedIter(const LookupResults& lookup_results, CDeduceCore& engine, CInferContext& ctx,
                      const CKindFilter* prefix_filter = nullptr) {
    _InitWithNameLookupResults(lookup_results, &engine, &ctx, prefix_filter);
  }

  virtual Answer GetNext();  // empty at the end
  Position<CSingleResolvedIter> begin() { return {*this}; }

  void _Init(InfoBytes compound_ibytes, CScope* default_scope, CDeduceCore* engine, CInferContext* ctx,
             const CKindFilter* prefix_filter, bool transform_singles = true);
  void _InitWithNameLookupResults(const LookupResults& lookup_results, CDeduceCore* engine, CInferContext* ctx,
                                  const CKindFilter* prefix_filter, bool transform_singles = true);
  void _Clear();
  void EndReader();  // gives it back to its pool

  struct ResultStart {  // one of the two, or nothing for a result without answers
    Answer answer;      // that is ready, as that of a special form
    const InfoEntry* first_entry = nullptr;
  };
  virtual ResultStart _PopNextLookupResultAndGetNext();

  virtual void _InitSpecializedClsInfo(CScope* default_scope, CDeduceCore* engine, CInferContext* ctx);
  virtual void _InitClassMismatchTransform();
  virtual Answer _GetSingleForInfoBytes(const py::Ref<CScope>& scope, const InfoBytes& ibytes);
  virtual Answer _TransformClassMismatch(const Answer& single);

  int VisitReferences(visitproc visit, void* arg) override;
  void DropReferences() override;
  template <class T>
  struct FromPython;

 private:
  void Begin(CDeduceCore* engine, CInferContext* ctx, const CKindFilter* prefix_filter, bool transform_singles);
  void OpenReader(InfoBytes compound_ibytes, CScope* default_scope);
  void DropReader();
  const InfoEntry* NextEntry();
  void FindClassMismatch(InfoBytes records, py::Ref<CScope> default_scope);

  CInfoBytesIter own_reader_;              // on the stack
  py::Ref<CInfoBytesIter> pooled_reader_;  // for Python, which can ask for it
};
