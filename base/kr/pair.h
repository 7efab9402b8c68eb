/*
 * Holds two values and provides equality, lexicographic order and a hash for them, and counts as
 * relocatable when both members are.
 */
#pragma once

#include "kr/core.h"
#include "kr/functional.h"

namespace kr {

template <class A, class B>
struct pair {
  A first;
  B second;

  pair() : first(), second() {}
  pair(A a, B b) : first(std::move(a)), second(std::move(b)) {}

  friend bool operator==(const pair& a, const pair& b) {
    return a.first == b.first && a.second == b.second;
  }
  friend bool operator<(const pair& a, const pair& b) {
    if (less<A>()(a.first, b.first)) return true;
    // Equal first members leave it to the second: (1, 5) comes before (1, 7).
    return !less<A>()(b.first, a.first) && less<B>()(a.second, b.second);
  }
};

template <class A, class B>
inline constexpr bool relocatable<pair<A, B>> = relocatable<A>&& relocatable<B>;

template <class A, class B>
struct hash<pair<A, B>> {
  unsigned operator()(const pair<A, B>& value) const {
    return combineHashes(hash<A>()(value.first), hash<B>()(value.second));
  }
};

}  // namespace kr
