// The words of a line, counted into the dictionaries that the editor completes words from.
#include "pysource/text/codelexer/codelexer.hpp"
#include "pysource/text/stmtspan/quotes.hpp"
#include "pysource/text/stmtspan/token_lists.hpp"

// Runs of letters, numeric characters and underscores.
static void AppendWords(PyObject* words, std::string_view text) {
  // The byte where the current run began. For "ab, c_1" the comma closes "ab", the blank after it
  // closes an empty run, which adds nothing, and the end of the text closes "c_1".
  size_t start = 0;
  auto close = [&](size_t end) {
    if (end > start) py::Append(words, py::MakeStr(text.substr(start, end - start)).get());
  };
  for (size_t i = 0; i < text.size();) {
    Py_UCS4 c = GetFirstCodeUnitBuf(text.data(), i, text.size());
    // Continuation bytes are skipped along with their lead byte, so a word is never cut inside a
    // character.
    size_t next = i + 1;
    while (next < text.size() && (text[next] & 0xc0) == 0x80) ++next;
    if (c != '_' && !Py_UNICODE_ISALNUM(c)) {
      close(i);
      start = next;
    }
    i = next;
  }
  // A run that reaches the end has no separator after it to close it.
  close(text.size());
}

py::Object _GetWordsFromText(PyObject* txt) {
  py::Object words = py::MakeList();
  AppendWords(words.get(), py::ViewStr(txt));
  return words;
}

py::Object CStmtSpan::_GetWords(bool include_exp_logicals) const {
  py::Object code_words = py::MakeList(), str_words = py::MakeList(), comment_words = py::MakeList();
  const _CEmbeddedExpInfo* info = EmbeddedExpInfo();
  Tokens toks((info ? info->fAllToks : fToks).OrNone());  // there f-strings are in parts
  Items ttypes((info ? info->fAllTokTypes : fTokTypes).OrNone());
  for (Py_ssize_t i = 0; i < toks.size(); ++i) {
    std::string_view text = py::ViewStr(toks[i]);
    switch (AsInt(ttypes[i])) {
      case kTokenId_NAME:
        // A name is a word already, so the token's own str is added without being split.
        py::Append(code_words.get(), toks[i]);
        break;
      case kTokenId_STRING:
        // Only the body is split, so prefix letters such as the r of a raw string don't count as
        // words.
        AppendWords(str_words.get(), StringLiteral(WithoutErrorPrefix(text), true).body);
        break;
      case kTokenId_FSTRING_MIDDLE:
        AppendWords(str_words.get(), text);
        break;
      case kTokenId_COMMENT:
        AppendWords(comment_words.get(), text);
        break;
    }
  }
  if (include_exp_logicals && info) {
    Items lines(info->fExpLogicals);
    for (Py_ssize_t i = 0; i < lines.size(); ++i) {
      auto& line = py::Convert<CStmtSpan&>::From(lines[i], "exp_logicals");
      if (!line.IsOfType(kStringifiedTypeHint) && !line.IsOfType(kCommentedTypeHint)) continue;
      // Passing false limits the recursion to one level. The names in a stringified hint therefore
      // count twice: as string words from the literal and as code words from its line.
      py::Object words = line._GetWords(false);
      py::Check(PyList_Extend(code_words.get(), PyTuple_GET_ITEM(words.get(), 0)));
      py::Check(PyList_Extend(str_words.get(), PyTuple_GET_ITEM(words.get(), 1)));
      py::Check(PyList_Extend(comment_words.get(), PyTuple_GET_ITEM(words.get(), 2)));
    }
  }
  return py::MakeTuple(code_words, str_words, comment_words);
}

void CStmtSpan::_UpdateSingleWordDict(Py_ssize_t diff, PyObject* word_list, PyObject* word_dict) {
  Items words(word_list);
  for (Py_ssize_t i = 0; i < words.size(); ++i) {
    // Tested inside the loop, so None is accepted as a dictionary as long as there are no words to
    // count.
    if (word_dict == Py_None) py::Raise(PyExc_AttributeError, "'NoneType' object has no attribute '%.30s'", "get");
    const py::Object word = py::Object::Share(words[i]), known = py::Lookup(word_dict, word.get());
    // A word that occurs twice in the list is counted in two steps: with a diff of -1, a count of
    // 2 goes to 1 and then to 0, where the entry is deleted. An unknown word starts from 0.
    Py_ssize_t count = diff + (known ? py::Convert<Py_ssize_t>::From(known.get(), "") : 0);
    if (count != 0) py::SetItem(word_dict, word.get(), py::ToPython(count).get());
    else if (known) py::Check(PyDict_DelItem(word_dict, word.get()));
  }
}

// Calling this again with the opposite diff takes the words back, provided that the line still
// yields the same ones. The dictionaries are updated one after the other, so an error in a later
// one leaves the earlier ones changed.
void CStmtSpan::UpdateWordDicts(Py_ssize_t diff, PyObject* code_word_dict, PyObject* str_word_dict,
                                PyObject* comment_word_dict) const {
  py::Object words = _GetWords(true);
  _UpdateSingleWordDict(diff, PyTuple_GET_ITEM(words.get(), 0), code_word_dict);
  _UpdateSingleWordDict(diff, PyTuple_GET_ITEM(words.get(), 1), str_word_dict);
  _UpdateSingleWordDict(diff, PyTuple_GET_ITEM(words.get(), 2), comment_word_dict);
}
