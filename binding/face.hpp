// Python faces and C forms of C++ functions, made from their signatures.
#pragma once
#include <array>
#include <functional>
#include <initializer_list>
#include <string>
#include <tuple>
#include <variant>

#include "binding/call.hpp"

namespace py {

struct Arg {
  const char* name = nullptr;
  PyObject* fallback = nullptr;  // null: required
  Arg() = default;
  Arg(const char* name) : name(name) {}
  template <class V>
  Arg(const char* name, V value) : name(name), fallback(Convert<V>::To(value)) {}
};
using Args = std::initializer_list<Arg>;

// What a face calls: a function, a captureless lambda or a member function. A function whose first parameter is an
// instance of a native class can serve as a method of it, one that begins with PyTypeObject* as a class method.
template <class F>
struct Signature;
template <class R, class... A>
struct Signature<R (*)(A...)> {
  using Result = R;
  using All = std::tuple<A...>;
  using Self = void;
};
template <class R, class C, class... A>
struct Signature<R (C::*)(A...)> {
  using Result = R;
  using All = std::tuple<A...>;
  using Self = C;
};
template <class R, class C, class... A>
struct Signature<R (C::*)(A...) const> : Signature<R (C::*)(A...)> {};
template <class R, class... A>
struct Signature<R (*)(A...) noexcept> : Signature<R (*)(A...)> {};
template <class R, class C, class... A>
struct Signature<R (C::*)(A...) noexcept> : Signature<R (C::*)(A...)> {};
template <class R, class C, class... A>
struct Signature<R (C::*)(A...) const noexcept> : Signature<R (C::*)(A...)> {};
template <class Lambda>
requires requires { &Lambda::operator(); }
struct Signature<Lambda> : Signature<decltype(+Lambda())> {};

template <class Tuple>
struct Tail;
template <class First, class... More>
struct Tail<std::tuple<First, More...>> {
  using Type = std::tuple<More...>;
};
template <class Tuple>
struct Head {
  using Type = void;
};
template <class First, class... More>
struct Head<std::tuple<First, More...>> {
  using Type = std::remove_cvref_t<std::remove_pointer_t<First>>;
};

// Calls a member function without virtual dispatch: Base.method(object) runs the body of Base, as in Python, and an
// override written in Python can reach the body that it overrides.
template <class F>
struct Direct;
template <class R, class C, class... A>
struct Direct<R (C::*)(A...)> {
  using Pointer = R (*)(C*, A...);
};
template <class R, class C, class... A>
struct Direct<R (C::*)(A...) const> : Direct<R (C::*)(A...)> {};
template <class R, class C, class... A>
struct Direct<R (C::*)(A...) noexcept> : Direct<R (C::*)(A...)> {};
template <class R, class C, class... A>
struct Direct<R (C::*)(A...) const noexcept> : Direct<R (C::*)(A...)> {};

// A class can name a type DuringCall. An object of it lives while Python calls a method of the class, or a function
// whose first parameter is an instance.
template <class T>
struct CallScope {
  CallScope() {}
};
template <class T>
requires requires { typename T::DuringCall; }
struct CallScope<T> : T::DuringCall {};

enum class Kind { kFunction, kMethod, kClassMethod };

void BindArguments(const char* function, const Arg* args, size_t count, PyObject* const* in, Py_ssize_t given,
                   PyObject* names, PyObject** out, PyObject** rest, PyObject** keywords);

template <auto F, Kind kind>
struct Face {
  using S = Signature<std::remove_const_t<decltype(F)>>;
  static constexpr bool is_member = !std::is_void_v<typename S::Self>;
  static constexpr size_t first = kind == Kind::kFunction || is_member ? 0 : 1;  // the parameter behind self
  static constexpr size_t total = std::tuple_size_v<typename S::All>;
  template <size_t I>
  using At = std::tuple_element_t<I, typename S::All>;
  using Subject = typename Head<std::conditional_t<is_member, std::tuple<typename S::Self>, typename S::All>>::Type;
  template <class T>
  static constexpr bool Has() {
    return []<size_t... I>(std::index_sequence<I...>) {
      return (std::is_same_v<std::remove_cvref_t<At<I>>, T> || ... || false);
    }
    (std::make_index_sequence<total>());
  }
  static constexpr bool has_rest = Has<Rest>(), has_keywords = Has<Keywords>();
  static constexpr size_t count = total - first - has_rest - has_keywords;
  static inline const char* name;
  static inline std::array<Arg, count + 1> args;

  static PyObject* Call(PyObject* self, PyObject* const* in, Py_ssize_t given, PyObject* names) noexcept {
    return Guard<PyObject*>(nullptr, [&] {
      PyObject *sorted[count + 1], *rest = nullptr, *keywords = nullptr;
      PyObject* const* bound = in;
      if (size_t(given) != count || names || has_rest || has_keywords) {
        bound = sorted;
        bool by_position = size_t(given) < count && !names && !has_rest && !has_keywords && args[given].fallback;
        if (by_position) [[likely]] {  // the last ones left out
          for (size_t i = 0; i < count; ++i) sorted[i] = i < size_t(given) ? in[i] : args[i].fallback;
        } else
          BindArguments(name, args.data(), count, in, given, names, sorted, has_rest ? &rest : nullptr,
                        has_keywords ? &keywords : nullptr);
      }
      return Invoke(self, bound, Object::Adopt(rest), Object::Adopt(keywords));
    });
  }
  static PyObject* Invoke(PyObject* self, PyObject* const* bound, Object rest, Object keywords) {
    PyObject* result = Py_None;
    auto call = [&](auto&&... values) {
      auto run = [&]() -> decltype(auto) {
        CallScope<Subject> scope;
        if constexpr (is_member)
          return reinterpret_cast<typename Direct<std::remove_const_t<decltype(F)>>::Pointer>(F)(
              Native<typename S::Self>(self), std::forward<decltype(values)>(values)...);
        else if constexpr (kind == Kind::kMethod) {
          using Self = At<0>;
          if constexpr (std::is_same_v<Self, PyObject*>) return F(self, std::forward<decltype(values)>(values)...);
          else return F(*Native<std::remove_reference_t<Self>>(self), std::forward<decltype(values)>(values)...);
        } else if constexpr (kind == Kind::kClassMethod)
          return F(reinterpret_cast<PyTypeObject*>(self), std::forward<decltype(values)>(values)...);
        else return F(std::forward<decltype(values)>(values)...);
      };
      if constexpr (std::is_void_v<typename S::Result>) run();
      else result = Convert<typename S::Result>::To(run());
    };
    [&]<size_t... I>(std::index_sequence<I...>) {
      std::tuple<Number<I>...> numbers{ReadNumber<I>(bound)...};
      [[maybe_unused]] auto read = [&]<size_t J>(std::integral_constant<size_t, J>) -> decltype(auto) {
        using T = At<J + first>;
        if constexpr (std::is_same_v<std::remove_cvref_t<T>, Rest>) return Rest{rest};
        else if constexpr (std::is_same_v<std::remove_cvref_t<T>, Keywords>) return Keywords{keywords};
        else if constexpr (kIsNumber<J>) return Number<J>(std::get<J>(numbers));
        else return Convert<T>::From(bound[J], args[J].name);
      };
      InOrder{call, read(std::integral_constant<size_t, I>())...};
    }
    (std::make_index_sequence<total - first>());
    return result;
  }

 private:
  // Of several arguments that don't fit, the error is about the first, but numbers come before all others.
  template <size_t I>
  static constexpr bool kIsNumber = std::is_arithmetic_v<std::remove_cvref_t<At<I + first>>>;
  template <size_t I>
  using Number = std::conditional_t<kIsNumber<I>, std::remove_cvref_t<At<I + first>>, std::monostate>;
  template <size_t I>
  static Number<I> ReadNumber([[maybe_unused]] PyObject* const* bound) {
    if constexpr (kIsNumber<I>) return Convert<Number<I>>::From(bound[I], args[I].name);
    else return {};
  }
  struct InOrder {  // braces evaluate what they hold from left to right, a call need not
    InOrder(auto& call, auto&&... values) { call(std::forward<decltype(values)>(values)...); }
  };
};

// Fills in what a face knows of its registration.
PyMethodDef Describe(const char* name, Args args, const char*& its_name, Arg* its_args, size_t count, void* function,
                     int flags);
template <auto F, Kind kind>
PyMethodDef Def(const char* name, Args args = {}) {
  using Its = Face<F, kind>;
  return Describe(name, args, Its::name, Its::args.data(), Its::count, reinterpret_cast<void*>(&Its::Call),
                  kind == Kind::kClassMethod ? METH_CLASS : 0);
}

// ---- C forms, for compiled code outside the library: borrowed references in, a new reference or the error value out,
// and no C++ exception.
template <class T>
struct CType {  // objects of every kind
  using Type = PyObject*;
  static constexpr const char* text = "PyObject *";
  static decltype(auto) In(PyObject* o) { return Convert<T>::From(o, "argument"); }
  static PyObject* Out(T value) { return Convert<T>::To(std::move(value)); }
};
template <>
struct CType<void> {
  using Type = PyObject*;
  static constexpr const char* text = "PyObject *";
};
template <class T>
requires(std::is_arithmetic_v<T> ||
         (std::is_pointer_v<T> && !std::derived_from<std::remove_pointer_t<T>, Instance>)) struct CType<T> {
  using Type = std::conditional_t<std::is_same_v<T, bool>, int, T>;
  static constexpr const char* text = std::is_same_v<T, PyObject*>              ? "PyObject *"
                                      : std::is_same_v<T, bool>                 ? "int"
                                      : std::is_integral_v<T>                   ? kIntegerName<T>
                                      : std::is_same_v<T, double>               ? "double"
                                      : std::is_same_v<T, const char*>          ? "char const *"
                                      : std::is_same_v<T, const unsigned char*> ? "unsigned char const *"
                                      : std::is_same_v<T, Py_ssize_t*>          ? "Py_ssize_t *"
                                                                                : "void *";
  static T In(Type value) { return T(value); }
  static Type Out(T value) {
    if constexpr (std::is_same_v<T, PyObject*>) return Py_NewRef(value);
    else return Type(value);
  }
};

template <auto F, auto failed, class S = Signature<std::remove_const_t<decltype(F)>>, class All = typename S::All>
struct CForm;
template <auto F, auto failed, class S, class... A>
struct CForm<F, failed, S, std::tuple<A...>> {
  using Result = typename CType<typename S::Result>::Type;
  static Result Call(typename CType<A>::Type... args) noexcept {
    return Guard<Result>(Failed(), [&]() -> Result {
      if constexpr (std::is_void_v<typename S::Result>) {
        F(CType<A>::In(args)...);
        return Py_None;
      } else return CType<typename S::Result>::Out(F(CType<A>::In(args)...));
    });
  }
  static constexpr Result Failed() {
    if constexpr (std::is_pointer_v<Result>) return nullptr;
    else return Result(failed);
  }
  static const char* Signature() {
    static const std::string text = [] {  // as C writes a function type: int (char const *, int)
      std::string result = CType<typename S::Result>::text;
      result += result.back() == '*' ? "(" : " (";
      [[maybe_unused]] const char* between = "";
      ((result += std::exchange(between, ", "), result += CType<A>::text), ...);
      return result + (sizeof...(A) ? ")" : "void)");
    }();
    return text.c_str();
  }
};

// ---- overriding from Python. An instance of a Python subclass is built as T::FromPython<T>, whose virtual functions
// look for a Python method first; instances of native classes pay nothing for it.
Object FindOverride(PyObject* self, PyObject* name, PyTypeObject* native);  // the bound method, or empty
template <class R>
struct Override {
  Object method;
  R operator()(auto... args) const {
    static_assert(!std::is_pointer_v<R> && !std::is_reference_v<R>,
                  "what a Python method returns must be owned: let the virtual function return Ref<T> or Object");
    Object result = Call(method.get(), std::move(args)...);
    if constexpr (!std::is_void_v<R>) return Convert<R>::From(result.get(), nullptr);
  }
};

// In a native class that Python may subclass:
//   template <class T>
//   struct FromPython : Base::FromPython<T> {
//     PY_OVERRIDES(Py_ssize_t, Scan, (Py_ssize_t end), (end))
//   };
#define PY_OVERRIDES(Result, name, parameters, arguments)                                           \
  Result name parameters override {                                                                 \
    if (::py::Object method = ::py::FindOverride(this->self(), ::py::Name<#name>(), ::py::type<T>)) \
      return ::py::Override<Result>{method} arguments;                                              \
    return T::name arguments;                                                                       \
  }

}  // namespace py
