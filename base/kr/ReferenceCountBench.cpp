/*
 * Times copies of Reference against those of std::shared_ptr, with one loop for both, first on one
 * thread and then on two that share the objects and so their counts.
 */
#include <memory>
#include <thread>
#include <vector>

#include "kr/ReferenceCount.h"
#include "tools/Compare.h"

namespace {

struct Object : kr::ReferenceCount {
  int value = 0;
};

// Copies references to a few objects into a table and over each other.
template <class Reference>
void copyAround(const std::vector<Reference>& objects) {
  std::vector<Reference> table(64);
  // Slot 0 gets object 0, then 1 a round later: no assignment finds the same object already there
  // and skips the counting.
  for (int i = 0; i < 2000000; ++i) table[i & 63] = objects[(i + i / 64) & 7];
  bench::keep(table);
}

template <class Reference>
void onTwoThreads(const std::vector<Reference>& objects) {
  std::thread other([&] { copyAround(objects); });
  copyAround(objects);
  other.join();
}

}  // namespace

int main() {
  std::vector<kr::Reference<Object>> ours;
  std::vector<std::shared_ptr<Object>> theirs;
  for (int i = 0; i < 8; ++i)
    ours.push_back(new Object), theirs.push_back(std::make_shared<Object>());
  bench::compare(
      "Reference copies, one thread", 1.0, [&] { copyAround(ours); }, [&] { copyAround(theirs); },
      20);
  bench::compare(
      "Reference copies, two threads", 1.0, [&] { onTwoThreads(ours); },
      [&] { onTwoThreads(theirs); }, 20);
}
