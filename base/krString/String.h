#pragma once

#include <compare>
#include <cstdlib>
#include <cstring>

#include "kr/core.h"
#include "kr/functional.h"
#include "krString/format.h"

namespace krString {

class String {
 public:
  unsigned length() const { return m_length; }  // in bytes or UTF-16 code units
  bool isEmpty() const { return m_length == 0; }

 protected:
  String() = default;

  unsigned m_length = 0;
  unsigned m_capacity = 0;
};

// What CString and IString (T) have in common. Short texts lie within the object. Positions
// beyond the end count as the end, and a count of npos reaches to the end. Every operation may
// be given a part of the text that it changes.
template <class T, class C>
class Text : public String {
 public:
  static constexpr unsigned npos = ~0u;

  Text() { m_capacity = kLocalCapacity; }
  Text(const C* text) : Text(View<C>(text)) {}
  Text(View<C> text) : Text() { fill(text); }
  explicit Text(C c) : Text(1, c) {}
  Text(unsigned count, C c) : Text() { fill(count, c); }
  Text(const Text& other) : Text(View<C>(other)) {}
  Text(Text&& other) noexcept : Text() { swapText(other); }
  ~Text() {
    if (!isLocal()) std::free(m_heap);
  }

  T& assign(View<C> text) { return replace(0, npos, text); }
  T& assign(C c) { return assign(1, c); }
  T& assign(unsigned count, C c) {
    self().changed();
    fill(count, c);
    return self();
  }

  operator View<C>() const { return {data(), m_length}; }

  C operator[](unsigned i) const { return i < m_length ? data()[i] : C(0); }
  C& operator[](unsigned i) {
    self().mayChange();
    return i < m_length ? data()[i] : outside();
  }

  unsigned find(View<C> text, unsigned from = 0) const;
  unsigned find(C c, unsigned from = 0) const;
  unsigned rfind(View<C> text, unsigned from = npos) const;
  unsigned rfind(C c, unsigned from = npos) const;
  T substr(unsigned position, unsigned count = npos) const;

  T& append(View<C> text) { return replace(m_length, 0, text); }
  T& append(C c) {
    if (m_length == m_capacity) return append(View<C>(&c, 1));
    self().changed();
    C* end = data() + m_length++;
    end[0] = c;
    end[1] = 0;
    return self();
  }
  T& operator+=(View<C> text) { return append(text); }
  T& operator+=(C c) { return append(c); }
  T& prepend(View<C> text) { return replace(0, 0, text); }
  T& prepend(C c) { return prepend(View<C>(&c, 1)); }
  T& insert(unsigned position, View<C> text) { return replace(position, 0, text); }
  T& erase(unsigned position = 0, unsigned count = npos) { return replace(position, count, {}); }
  T& remove(unsigned position, unsigned count) { return erase(position, count); }
  T& replace(unsigned position, unsigned count, View<C> text);
  T& replace(const T& what, const T& with);  // all occurrences; none for an empty `what`

  T& strip(C c);     // removes it from the start
  T& rstrip(C c);    // and from the end
  T& stripSpaces();  // white space at the start only
  T& rstripSpaces();
  T& toLowerCase();  // one code unit at a time
  T& toUpperCase();

  int compare(const T& other) const;  // negative, 0 or positive, by code units
  int compareNoCase(const T& other) const;

  template <class... Arguments>
  int format(const C* format, const Arguments&... arguments) {
    const Argument list[] = {Argument(arguments)..., 0};
    return formatTo(self(), format, list, sizeof...(arguments));
  }

  friend bool operator==(const T& a, const T& b) {
    return a.m_length == b.m_length && !std::memcmp(a.data(), b.data(), a.m_length * sizeof(C));
  }
  friend bool operator==(const T& a, const C* b) { return View<C>(a) == View<C>(b); }
  friend std::strong_ordering operator<=>(const T& a, const T& b) { return a.compare(b) <=> 0; }
  friend T operator+(T a, View<C> b) { return std::move(a.append(b)); }
  friend T operator+(T a, C b) { return std::move(a.append(b)); }

 protected:
  static constexpr unsigned kLocalCapacity = sizeof(C) == 1 ? 15 : 11;

  bool isLocal() const { return m_capacity == kLocalCapacity; }
  C* data() { return isLocal() ? m_local : m_heap; }
  const C* data() const { return isLocal() ? m_local : m_heap; }
  void swapText(Text& other) noexcept;

  // Room for `length` units in place of the present text, to be written by the caller, who then
  // calls setLength.
  C* reserveNew(std::size_t length);
  void setLength(std::size_t length) {
    m_length = static_cast<unsigned>(length);
    data()[length] = 0;
  }

 private:
  T& self() { return static_cast<T&>(*this); }
  void reserve(std::size_t length);
  void fill(View<C> text);  // these two don't touch T, which may be under construction
  void fill(unsigned count, C c);
  static C& outside();

  union {
    C m_local[kLocalCapacity + 1] = {};
    C* m_heap;
  };
};

}  // namespace krString
