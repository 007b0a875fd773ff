// Domain words say what kind of thing an offered name stands for: ("attrib", "method", "inherited").
#pragma once

#include <cstdint>
#include <vector>

#include "pysource/records/namefacts/resolved_info.hpp"

class CPlaceStash;

// clang-format off
#define DOMAIN_WORDS(WORD)                                                                                    \
  WORD(Argument, "argument") WORD(Imported, "imported") WORD(Attrib, "attrib") WORD(Inherited, "inherited")   \
  WORD(InstanceAttribute, "instance-attribute") WORD(Method, "method") WORD(Function, "function")             \
  WORD(Instance, "instance") WORD(Literal, "literal") WORD(Class, "class") WORD(Module, "module")             \
  WORD(Package, "package") WORD(String, "string")                                                             \
  /* from here on: the names of basic types */                                                                \
  WORD(Dict, "dict") WORD(List, "list") WORD(Tuple, "tuple") WORD(Int, "int") WORD(Float, "float")            \
  WORD(Bool, "bool") WORD(Frame, "frame") WORD(Exception, "exception")
// clang-format on

// A set of words. Names with the same words share one tuple.
class DomainWords {
 public:
  enum Word {
#define WORD(name, text) k##name,
    DOMAIN_WORDS(WORD)
#undef WORD
  };
  static py::SetOf<String> BasicTypeNames();

  void Add(Word word) { bits_ |= 1u << word; }
  void Add(std::string_view word);
  void AddJoined(std::string_view words);  // as facts keep them
  void AddFor(const Answers& resolved, CPlaceStash& places);
  py::TupleOf<String> Tuple() const;

 private:
  void AddForClass(std::string_view cls_name);

  uint32_t bits_ = 0;
  std::vector<String> others_;  // facts may carry words of their own
};
