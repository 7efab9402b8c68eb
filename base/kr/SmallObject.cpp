#include "kr/SmallObject.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <mutex>
#include <utility>

#include "kr/core.h"

namespace kr {

namespace {

constexpr std::size_t kStep = 16, kLargest = 1024, kNumKinds = kLargest / kStep + 1;
constexpr int kFull = 64;  // blocks that go between a thread and the stock at once

std::size_t kindOf(std::size_t size) { return (size + kStep - 1) / kStep; }

struct Block {
  Block* next;
};
struct Pile {
  void add(void* block) {
    top = ::new (block) Block{top};
    ++count;
  }
  void* take() {
    --count;
    return std::exchange(top, top->next);
  }
  // Its last block still names the next one, which the count hides.
  Pile cutOff(int most) {
    const Pile part{top, std::min(count, most)};
    for (int i = 0; i < part.count; ++i) top = top->next;
    count -= part.count;
    return part;
  }

  Block* top = nullptr;
  int count = 0;
};

// Where the blocks lie. Its place tells which chunk a block belongs to.
struct Chunk {
  static constexpr std::size_t kSize = 1 << 16;

  static Chunk& of(void* block) {
    return *reinterpret_cast<Chunk*>(reinterpret_cast<std::uintptr_t>(block) & ~(kSize - 1));
  }

  Chunk *next = nullptr, *former = nullptr;  // of those with free blocks
  Pile free;
};
constexpr std::size_t kFirstBlock = 64;
static_assert(sizeof(Chunk) <= kFirstBlock);

// Chunks without objects, for those of any size. They are cut from large areas, which the system
// fills with large pages: making the pages of many small objects one by one took longer than making
// the objects. An area stays for good, but the system gets back the memory of most spare chunks,
// except for the first page, which holds the list.
class SpareChunks {
 public:
  void* take() {
    const std::lock_guard lock(m_mutex);
    if (m_chunks.count > 0) return m_chunks.take();
    if (m_uncut == 0) {
      constexpr std::size_t kLargePage = 2 << 20, kArea = 16 * kLargePage;
      m_area = static_cast<char*>(allocateAligned(kLargePage, kArea));
      m_uncut = kArea / Chunk::kSize;
    }
    --m_uncut;
    return std::exchange(m_area, m_area + Chunk::kSize);
  }
  void add(void* chunk) noexcept {
    constexpr int kKept = 64;  // with their memory, as they are likely to be needed soon
    constexpr std::size_t kPage = 4096;
    const std::lock_guard lock(m_mutex);
    if (m_chunks.count >= kKept)
      madvise(static_cast<char*>(chunk) + kPage, Chunk::kSize - kPage, MADV_DONTNEED);
    m_chunks.add(chunk);
  }

 private:
  std::mutex m_mutex;
  Pile m_chunks;
  char* m_area = nullptr;
  int m_uncut = 0;  // chunks of the area that nobody has had yet
};

// Objects may still go while the process ends, so what is left stays.
SpareChunks& spareChunks() {
  static SpareChunks* const sSpare = new SpareChunks;
  return *sSpare;
}

// What no thread has at hand, of one size.
class Stock {
 public:
  Pile take(std::size_t size, int most) {
    const std::lock_guard lock(m_mutex);
    if (!m_first) addChunk(size);
    const Pile taken = m_first->free.cutOff(most);
    if (m_first->free.count == 0) unlink(*m_first);
    return taken;
  }
  void add(Pile pile, std::size_t size) noexcept {
    const std::lock_guard lock(m_mutex);
    while (pile.count > 0) {
      void* const block = pile.take();
      Chunk& chunk = Chunk::of(block);
      if (chunk.free.count == 0) link(chunk);
      chunk.free.add(block);
      const bool isUnused = chunk.free.count == countIn(size);
      if (!isUnused || (&chunk == m_first && !chunk.next)) continue;  // one stays for the next ones
      unlink(chunk);
      spareChunks().add(&chunk);
    }
  }

 private:
  static int countIn(std::size_t size) { return int((Chunk::kSize - kFirstBlock) / size); }

  void addChunk(std::size_t size) {
    char* const place = static_cast<char*>(spareChunks().take());
    Chunk* const chunk = ::new (place) Chunk;
    for (int i = countIn(size); i-- > 0;) chunk->free.add(place + kFirstBlock + i * size);
    link(*chunk);
  }
  void link(Chunk& chunk) {
    chunk.former = nullptr;
    chunk.next = std::exchange(m_first, &chunk);
    if (chunk.next) chunk.next->former = &chunk;
  }
  void unlink(Chunk& chunk) {
    (chunk.former ? chunk.former->next : m_first) = chunk.next;
    if (chunk.next) chunk.next->former = chunk.former;
  }

  std::mutex m_mutex;
  Chunk* m_first = nullptr;
};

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

thread_local constinit bool sHasGivenBack = false;

struct GivesBackAtExit {
  ~GivesBackAtExit() {
    sHasGivenBack = true;
    for (std::size_t kind = 0; kind < kNumKinds; ++kind)
      for (Pile AtHand::*pile : {&AtHand::first, &AtHand::second})
        stockOf(kind).add(std::exchange(sAtHand[kind].*pile, {}), kind * kStep);
  }
  void begin() {}
};
thread_local GivesBackAtExit sGivesBackAtExit;

// Whoever keeps blocks at hand asks first, so that they don't go with the thread. What ends in it
// after they were given back, like its other variables, must leave none.
bool mayKeepBlocks() {
  if (!sHasGivenBack) sGivesBackAtExit.begin();
  return !sHasGivenBack;
}

}  // namespace

// Checked builds leave the objects to the heap, which finds those that are used after their end
// or end as something else.
void* SmallObject::operator new(std::size_t size) {
#ifdef KR_CHECKED
  return ::operator new(size);
#endif
  if (size > kLargest) return ::operator new(size);
  const std::size_t kind = kindOf(size);
  AtHand& blocks = sAtHand[kind];
  if (blocks.first.count == 0) std::swap(blocks.first, blocks.second);
  if (blocks.first.count == 0)
    blocks.first = stockOf(kind).take(kind * kStep, mayKeepBlocks() ? kFull : 1);
  return blocks.first.take();
}

void SmallObject::operator delete(void* object, std::size_t size) noexcept {
#ifdef KR_CHECKED
  return ::operator delete(object, size);
#endif
  if (size > kLargest) return ::operator delete(object);
  const std::size_t kind = kindOf(size);
  AtHand& blocks = sAtHand[kind];
  if (blocks.first.count == kFull) {
    stockOf(kind).add(blocks.second, kind * kStep);
    blocks.second = std::exchange(blocks.first, {});
  }
  blocks.first.add(object);
  if (blocks.first.count == 1 && !mayKeepBlocks())
    stockOf(kind).add(std::exchange(blocks.first, {}), kind * kStep);
}

}  // namespace kr
