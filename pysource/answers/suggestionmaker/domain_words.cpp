#include "pysource/answers/suggestionmaker/domain_words.hpp"

#include <span>

#include "binding/by_name.hpp"
#include "pysource/records/namefacts/expression_text.hpp"
#include "pysource/records/placestash/placestash.hpp"

namespace {

constexpr std::string_view kWords[] = {
#define WORD(name, text) text,
    DOMAIN_WORDS(WORD)
#undef WORD
};
constexpr std::span<const std::string_view> kBasicTypeNames = std::span(kWords).subspan(DomainWords::kDict);

bool IsPackage(const Location& loc) {
  return py::Ask<"GetLocalName", String>(py::Loaded<"vexabase.location">(), loc).starts_with("__init__.");
}

}  // namespace

py::SetOf<String> DomainWords::BasicTypeNames() {
  auto names = py::SetOf<String>::New();
  for (std::string_view name : kBasicTypeNames) names.Add(String(name));
  return names;
}

void DomainWords::Add(std::string_view word) {
  if (const auto* known = std::ranges::find(kWords, word); known != std::end(kWords)) Add(Word(known - kWords));
  else if (std::ranges::count(others_, word, &String::view) == 0) others_.emplace_back(word);
}

void DomainWords::AddJoined(std::string_view words) {
  for (std::string_view word : NonNestedParts(words, ';')) Add(word);
}

void DomainWords::AddFor(const Answers& resolved, CPlaceStash& places) {
  for (const Answer& single : resolved) {
    switch (char kind = single->kind()) {
      case kMethodKind:
      case kUnboundMethodKind:
        Add(kMethod);
        break;
      case kFunctionKind:
        Add(kFunction);
        break;
      case kInstanceKind:
      case kClassKind:
        Add(kind == kClassKind ? kClass : kInstance);
        if (places.IsBuiltinLoc(single->loc())) AddForClass(single->ClassName());
        break;
      case kTypedLiteralKind:
        Add(kLiteral);
        AddForClass(single->ClassName());
        break;
      case kModuleKind:
        Add(kModule);
        if (IsPackage(single->loc())) Add(kPackage);
        break;
    }
  }
}

void DomainWords::AddForClass(std::string_view cls_name) {
  std::string_view name = CutSuffixes(cls_name).plain;
  if (std::ranges::count(kBasicTypeNames, name)) Add(name);
  else if (name == "str" || name == "unicode") Add(kString);
  else if (name.ends_with("Error")) Add(kException);
}

py::TupleOf<String> DomainWords::Tuple() const {
  static py::Variable made;
  if (!made) made = py::MakeDict();
  py::DictOf<uint32_t, py::TupleOf<String>> tuples(made.value);
  if (others_.empty())
    if (py::TupleOf<String> shared = tuples.Get(bits_)) return shared;
  std::vector<String> words = others_;
  for (size_t i = 0; i < std::size(kWords); ++i)
    if (bits_ >> i & 1) words.emplace_back(kWords[i]);
  auto tuple = py::TupleOf<String>::Of(words);
  if (others_.empty()) tuples.Set(bits_, tuple);
  return tuple;
}
