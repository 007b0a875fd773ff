// What the analysis found in a logical line: pairs of a name and a packed record about it.
#pragma once

#include <string>

#include "pysource/text/textkit/textkit.hpp"

// A line has several, and most are read once, by native code. So they lie behind each other in one text, until Python
// asks for a list of tuples; from then on they are that list. Copies have one of their own.
class LineRecords {
 public:
  LineRecords() = default;
  LineRecords(const LineRecords& other) : texts_(other.texts_), list_(other.list_ ? other.MakeList() : nullptr) {}
  LineRecords(LineRecords&&) = default;
  LineRecords& operator=(LineRecords other) noexcept {
    texts_.swap(other.texts_);
    std::swap(list_, other.list_);
    return *this;
  }
  explicit operator bool() const { return list_ || !texts_.empty(); }

  void Append(std::string_view name, std::string_view ibytes) {
    if (list_) return Append(py::MakeBytes(name), py::MakeBytes(ibytes));
    if (texts_.empty()) texts_.reserve(kUsualSize);
    const size_t sizes[] = {name.size(), ibytes.size()};
    texts_.append(reinterpret_cast<const char*>(sizes), sizeof sizes).append(name).append(ibytes);
  }
  void Append(py::Object name, py::Object ibytes);  // the list will hold these very objects

  void ForEach(auto use) const {  // use(name, ibytes), both UTF-8
    for (const char *at = texts_.data(), *end = at + texts_.size(); at != end;) {
      size_t sizes[2];
      memcpy(sizes, at, sizeof sizes);
      std::string_view name(at + sizeof sizes, sizes[0]), ibytes(name.data() + name.size(), sizes[1]);
      at = ibytes.data() + ibytes.size();
      use(name, ibytes);
    }
    for (Py_ssize_t i = 0; list_ && i < PyList_GET_SIZE(list_.get()); ++i) {
      py::Object pair = py::Object::Share(PyList_GET_ITEM(list_.get(), i)), name = Item(pair, 0),
                 ibytes = Item(pair, 1);
      use(Utf8Part(name).text, Utf8Part(ibytes).text);
    }
  }

  const py::Object& List();                      // the records themselves: what Python code adds to it is one more
  py::Object MakeList() const;                   // a new list
  PyObject* get() const { return list_.get(); }  // for the collector

 private:
  static py::Object Item(const py::Object& pair, Py_ssize_t i) {
    return py::Object::Take(PySequence_GetItem(pair.get(), i));
  }

  static constexpr size_t kUsualSize = 150;
  std::string texts_;  // the sizes of name and record, the name, the record; and so on
  py::Object list_;
};

template <>
struct py::Convert<LineRecords> {  // for pickles
  static LineRecords From(PyObject* o, const char* name);
  static PyObject* To(const LineRecords& records) { return records ? records.MakeList().release() : Py_None; }
};
