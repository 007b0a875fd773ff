// The things that the whole analysis hands around, each with a type of its own. A handle is one owned reference and
// converts at a face by itself; an empty one stands for absence, and is None to Python.
#pragma once

#include <absl/hash/hash.h>

#include <string>
#include <string_view>

#include "binding/binding.hpp"

// A handle of a str or bytes object, read in place as UTF-8. It compares and hashes as its text; no text reads as "".
template <class Self>
class TextHandle : public py::Handle {
 public:
  using Handle::Handle;
  operator std::string_view() const { return view(); }
  std::string_view view() const { return get() ? Self::View(get()) : std::string_view(); }
  size_t size() const { return view().size(); }
  bool empty() const { return view().empty(); }  // also without a text: `if (text)` tells the two apart
  bool starts_with(auto&& prefix) const { return view().starts_with(prefix); }
  bool ends_with(auto&& suffix) const { return view().ends_with(suffix); }

  friend bool operator==(const TextHandle& a, const TextHandle& b) {
    return a.get() == b.get() || (a && b && a.view() == b.view());
  }
  friend bool operator==(const TextHandle& a, std::string_view b) { return a && a.view() == b; }
  friend bool operator==(const TextHandle& a, const char* b) { return a && a.view() == b; }
  friend bool operator<(const TextHandle& a, const TextHandle& b) { return a.view() < b.view(); }
  template <class State>
  friend State AbslHashValue(State state, const TextHandle& text) {  // the interpreter keeps the hash with the text
    return State::combine(std::move(state), text ? py::Hash(text.get()) : 0);
  }
};

// A str: a name, an expression, a hint, a URL.
class String : public TextHandle<String> {
 public:
  static constexpr PyTypeObject* kType = &PyUnicode_Type;
  using TextHandle::TextHandle;
  explicit String(std::string_view utf8) : TextHandle(py::MakeStr(utf8)) {}
  explicit String(const char* utf8) : String(std::string_view(utf8)) {}
  static std::string_view View(PyObject* str) { return py::ViewStr(str); }

  template <py::Text text>
  static String Constant() {  // made once: String::Constant<"__init__">()
    return String(py::Object::Share(py::Name<text>()));
  }
};

// The name of one scope of a file, such as "Outer|0|.Box|0|[int]:" (see scope_names.hpp). It is a String, but a String
// becomes one only by saying so.
class ScopeName : public String {
 public:
  using String::String;
  template <std::derived_from<String> Text>
  explicit ScopeName(Text text) : String(static_cast<String&&>(text)) {}
};

// A bytes object with one packed record, or several joined by ";" (see records.hpp).
class InfoBytes : public TextHandle<InfoBytes> {
 public:
  static constexpr PyTypeObject* kType = &PyBytes_Type;
  using TextHandle::TextHandle;
  explicit InfoBytes(std::string_view utf8) : TextHandle(py::MakeBytes(utf8)) {}
  explicit InfoBytes(const char* utf8) : InfoBytes(std::string_view(utf8)) {}
  static std::string_view View(PyObject* bytes) { return py::ViewBytes(bytes); }
};

// A parameter that is kept, or may come back as it is. It takes any text, and makes an object only when it gets none.
template <class Kept>
struct TextArg : Kept {
  TextArg() = default;
  explicit TextArg(std::same_as<py::Object> auto trusted) : Kept(std::move(trusted)) {}
  template <std::convertible_to<std::string_view> Text>
  TextArg(const Text& text) : Kept(Take(text)) {}

 private:
  template <class Text>
  static py::Object Take(const Text& text) {
    if constexpr (std::derived_from<Text, std::conditional_t<std::derived_from<Kept, String>, String, Kept>>)
      return text;
    else if constexpr (std::derived_from<Text, py::Object>) return text ? Kept(text.view()) : Kept();
    else return Kept(std::string_view(text));
  }
};
using StringArg = TextArg<String>;
using ScopeNameArg = TextArg<ScopeName>;
using InfoBytesArg = TextArg<InfoBytes>;

// A field into which Python may put anything: it is checked when its text is read.
template <std::derived_from<String> Text>
struct Unchecked : Text {
  static constexpr PyTypeObject* kType = nullptr;
  using Text::Text;
  Unchecked(Text text) : Text(std::move(text)) {}
};

// A file, folder or other resource: an object of the IDE. There is one for each URL, so they are compared by identity.
class Location : public py::Handle {
 public:
  using Handle::Handle;
  String Url() const { return py::As<String>(py::GetAttr(OrNone(), py::Name<"fUrl">())); }

  friend bool operator==(const Location& a, const Location& b) { return a.get() == b.get(); }
  template <class State>
  friend State AbslHashValue(State state, const Location& loc) {
    return State::combine(std::move(state), loc.get());
  }
};

static_assert(sizeof(String) == sizeof(void*) && sizeof(ScopeName) == sizeof(void*) &&
              sizeof(InfoBytes) == sizeof(void*) && sizeof(Location) == sizeof(void*));

// The order in which things are taken that came in a set, whose own order differs from process to process.
inline bool SortsBefore(const String& a, const String& b) {
  return a && b ? PyUnicode_Compare(a.get(), b.get()) < 0 : bool(b);
}
inline bool SortsBefore(const InfoBytes& a, const InfoBytes& b) { return a < b; }
inline bool SortsBefore(const Location& a, const Location& b) {
  return a != b && b && (!a || SortsBefore(a.Url(), b.Url()));
}
