/*
 * Times kr::vector against std::vector for the same work: a million appends of three element
 * types, many short lists, copying with sorting, and iteration. Each comparison gets one function
 * for ours and one for the standard one.
 */
#include <algorithm>
#include <random>
#include <vector>

#include "kr/ReferenceCount.h"
#include "kr/vector.h"
#include "tools/Compare.h"

template <class T, class Value>
void compareAppend(const char* name, const Value& value) {
  constexpr int kCount = 1000000;
  bench::compare(
      name, 1.0,
      [&] {
        kr::vector<T> v;
        // Nothing is reserved, so the time includes all growing.
        for (int i = 0; i < kCount; ++i) v.append(value(i));
        bench::keep(v);
      },
      [&] {
        std::vector<T> v;
        for (int i = 0; i < kCount; ++i) v.push_back(value(i));
        bench::keep(v);
      },
      30);
}

int main() {
  compareAppend<int>("vector<int> append", [](int i) { return i; });
  struct Point {
    double x, y, z;
  };
  compareAppend<Point>("vector<Point> append", [](int i) { return Point{i + 0.5, 1, 2}; });
  const kr::Reference<kr::ReferenceCount> object(new kr::ReferenceCount);
  // Each append copies a reference and so changes the count of the one object.
  compareAppend<kr::Reference<kr::ReferenceCount>>("vector<Reference> append",
                                                   [&](int) { return object; });
  auto shortLists = [](auto list, auto append) {
    for (int i = 0; i < 100000; ++i) {
      list.clear();
      // Starts without storage each time, so kr::vector grows to 8, 16 and 24 places for its 20
      // elements; the outer list mainly gives the type.
      decltype(list) fresh;
      for (int k = 0; k < 20; ++k) append(fresh, k);
      bench::keep(fresh);
    }
  };
  bench::compare(
      "vector<int> append, 20 at a time", 1.0,
      [&] { shortLists(kr::vector<int>(), [](auto& v, int i) { v.append(i); }); },
      [&] { shortLists(std::vector<int>(), [](auto& v, int i) { v.push_back(i); }); }, 30);

  std::mt19937 random(1);
  kr::vector<double> ours(1000000);
  for (double& x : ours) x = random();
  // Both sides sort the same numbers.
  const std::vector<double> theirs(ours.begin(), ours.end());
  bench::compare(
      "vector<double> copy and sort", 1.0,
      [&] {
        // Sorting a copy leaves the source unsorted for the next run.
        kr::vector<double> v = ours;
        std::sort(v.begin(), v.end());
        bench::keep(v);
      },
      [&] {
        std::vector<double> v = theirs;
        std::sort(v.begin(), v.end());
        bench::keep(v);
      });
  auto sum = [](const auto& v) {
    for (int round = 0; round < 20; ++round) {
      double sum = 0;
      for (double x : v) sum += x;
      // The second pass goes by index, which in kr::vector includes the bounds check of
      // operator[].
      for (int i = 0; i < static_cast<int>(v.size()); ++i) sum += v[i];
      bench::keep(sum);
    }
  };
  bench::compare(
      "vector<double> iterate", 1.0, [&] { sum(ours); }, [&] { sum(theirs); }, 20);
}
