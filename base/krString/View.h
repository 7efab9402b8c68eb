#pragma once

#include <string_view>

namespace krString {

// Borrowed text, to take CString, IString and C strings alike. A null pointer is empty text.
template <class C>
struct View : std::basic_string_view<C> {
  using std::basic_string_view<C>::basic_string_view;
  View(const C* text) : std::basic_string_view<C>(text ? text : &kEmpty) {}
  View(std::basic_string_view<C> text) : std::basic_string_view<C>(text) {}

 private:
  static constexpr C kEmpty = 0;
};

}  // namespace krString
