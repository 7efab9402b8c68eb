#include "kr/SmallObject.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "kr/core.h"

namespace kr {

namespace {

constexpr std::size_t kStep = 16, kLargest = 1024, kNumKinds = kLargest / kStep + 1;
constexpr int kFull = 64;  // blocks that go between a thread and the stock at once

struct Block {
  Block* below;
  Block* nextPile;  // in the stock, with this one on top
  int count;        // of that pile
};

std::size_t kindOf(std::size_t size) { return (std::max(size, sizeof(Block)) + kStep - 1) / kStep; }

struct Pile {
  void add(void* block) {
    top = ::new (block) Block{top, nullptr, 0};
    ++count;
  }
  void* take() {
    --count;
    return std::exchange(top, top->below);
  }

  Block* top = nullptr;
  int count = 0;
};

// What no thread needs at the moment, of one size.
class Stock {
 public:
  void add(const Pile& pile) noexcept {
    if (pile.count == 0) return;
    const std::lock_guard lock(m_mutex);
    pile.top->nextPile = std::exchange(m_first, pile.top);
    pile.top->count = pile.count;
  }
  Pile take(std::size_t size) {
    {
      const std::lock_guard lock(m_mutex);
      if (m_first) {
        Block* const top = std::exchange(m_first, m_first->nextPile);
        return {top, top->count};
      }
    }
    Pile pile;
    char* const blocks = static_cast<char*>(allocateAligned(64, kFull * size));
    for (int i = kFull; i-- > 0;) pile.add(blocks + i * size);
    return pile;
  }

 private:
  std::mutex m_mutex;
  Block* m_first = nullptr;
};

// Objects may still go while the process ends, so the stocks stay.
Stock& stockOf(std::size_t kind) {
  static Stock* const sStocks = new Stock[kNumKinds];
  return sStocks[kind];
}

// What a thread has at hand of each size. With two piles it goes to the stock only after so many
// blocks, also where it makes and deletes in turn.
struct AtHand {
  Pile first, second;
};
thread_local constinit AtHand sAtHand[kNumKinds];

struct GivesBackAtExit {
  ~GivesBackAtExit() {
    for (std::size_t kind = 0; kind < kNumKinds; ++kind)
      for (Pile AtHand::*pile : {&AtHand::first, &AtHand::second})
        stockOf(kind).add(std::exchange(sAtHand[kind].*pile, {}));
  }
  void begin() {}
};
thread_local GivesBackAtExit sGivesBackAtExit;

}  // namespace

// Checked builds leave the objects to the heap, which finds those that are used after their end.
void* SmallObject::operator new(std::size_t size) {
#ifdef KR_CHECKED
  return ::operator new(size);
#endif
  if (size > kLargest) return ::operator new(size);
  const std::size_t kind = kindOf(size);
  AtHand& blocks = sAtHand[kind];
  if (blocks.first.count == 0) std::swap(blocks.first, blocks.second);
  if (blocks.first.count == 0) {
    sGivesBackAtExit.begin();
    blocks.first = stockOf(kind).take(kind * kStep);
  }
  return blocks.first.take();
}

void SmallObject::operator delete(void* object, std::size_t size) noexcept {
#ifdef KR_CHECKED
  return ::operator delete(object);
#endif
  if (size > kLargest) return ::operator delete(object);
  const std::size_t kind = kindOf(size);
  AtHand& blocks = sAtHand[kind];
  if (blocks.first.count == kFull) {
    sGivesBackAtExit.begin();
    stockOf(kind).add(blocks.second);
    blocks.second = std::exchange(blocks.first, {});
  }
  blocks.first.add(object);
}

}  // namespace kr
