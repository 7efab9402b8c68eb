/*
 * Times kr's ordered and hashed maps against their standard counterparts on the same million
 * shuffled keys. One comparison inserts and erases everything, the other looks up each key in maps
 * filled beforehand.
 */
#include <algorithm>
#include <map>
#include <numeric>
#include <random>
#include <unordered_map>
#include <vector>

#include "kr/map.h"
#include "kr/unordered_map.h"
#include "tools/Compare.h"

namespace {

constexpr int kCount = 1000000;

template <class Ours, class Standard>
void compareMaps(const char* changing, const char* finding) {
  std::vector<int> keys(kCount);
  std::iota(keys.begin(), keys.end(), 0);
  std::shuffle(keys.begin(), keys.end(), std::mt19937(1));
  std::vector<int> others = keys;
  // Erasing and finding in a second random order keeps these accesses from following the order of
  // insertion, in which nodes may lie side by side in memory.
  std::shuffle(others.begin(), others.end(), std::mt19937(2));

  Ours ours;
  Standard standard;
  for (int key : keys) ours.insert(key, key), standard.insert({key, key});
  bench::compare(
      changing, 0.9,
      [&] {
        Ours map;
        for (int key : keys) map.insert(key, key);
        for (int key : others) map.eraseMatching(key);
        bench::keep(map);
      },
      [&] {
        Standard map;
        for (int key : keys) map.insert({key, key});
        for (int key : others) map.erase(key);
        bench::keep(map);
      },
      5);
  auto findAll = [&](const auto& map) {
    long sum = 0;
    // Every key is in the map, so the result can be used without a check against the end.
    for (int key : others) sum += map.find(key)->second;
    bench::keep(sum);
  };
  bench::compare(
      finding, 1.05, [&] { findAll(ours); }, [&] { findAll(standard); }, 9);
}

}  // namespace

int main() {
  compareMaps<kr::map<int, int>, std::map<int, int>>("map, a million keys: insert and erase",
                                                     "map, a million keys: find");
  compareMaps<kr::unordered_map<int, int>, std::unordered_map<int, int>>(
      "unordered_map, a million keys: insert and erase", "unordered_map, a million keys: find");
}
