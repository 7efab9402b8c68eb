#include "kr/SmallObject.h"

#include <sys/mman.h>

#include <algorithm>
#include <bit>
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

struct LargePage;

// Where the blocks lie. Its place tells which chunk a block belongs to.
struct Chunk {
  static constexpr std::size_t kSize = 1 << 16;

  explicit Chunk(LargePage& page) : page(page) {}

  static Chunk& of(void* block) {
    return *reinterpret_cast<Chunk*>(reinterpret_cast<std::uintptr_t>(block) & ~(kSize - 1));
  }

  LargePage& page;
  Chunk *next = nullptr, *former = nullptr;  // of those with free blocks
  Pile free;
};
constexpr std::size_t kFirstBlock = 64;
static_assert(sizeof(Chunk) <= kFirstBlock);

// Those that have something free, the last one first.
template <class T>
class Chain {
 public:
  T* first() const { return m_first; }
  bool hasOnly(const T& link) const { return m_first == &link && !link.next; }
  void add(T& link) {
    link.former = nullptr;
    link.next = std::exchange(m_first, &link);
    if (link.next) link.next->former = &link;
  }
  void remove(T& link) {
    (link.former ? link.former->next : m_first) = link.next;
    if (link.next) link.next->former = link.former;
  }

 private:
  T* m_first = nullptr;
};

// What the system gives and gets back as one. Tried instead of all this: TBB's allocator and
// another one were as quick at best, and kept all memory that was ever used.
struct LargePage {
  static constexpr std::size_t kSize = 2 << 20;
  static constexpr std::uint32_t kAll = ~0u;
  static_assert(kSize == 32 * Chunk::kSize);

  char* start = nullptr;
  std::uint32_t spare = kAll;  // a bit for each chunk that holds no objects
  std::uint32_t idle = 0;      // those of them that still have memory
  LargePage *next = nullptr, *former = nullptr;
};

// Chunks without objects, for those of any size. Making the pages of many small objects one by one
// took longer than making the objects, and giving them back so took longer than their end: so the
// chunks are cut from large pages, and these stay for good, but without memory while they are
// empty.
class SpareChunks {
 public:
  Chunk* take() {
    const std::lock_guard lock(m_mutex);
    if (!m_usable.first()) addPages();
    LargePage& page = *m_usable.first();
    const std::uint32_t chunk = page.spare & -page.spare;
    page.spare ^= chunk;
    if (page.idle & chunk) --m_numIdle;
    page.idle &= ~chunk;
    if (page.spare == 0) m_usable.remove(page);
    return ::new (page.start + std::countr_zero(chunk) * Chunk::kSize) Chunk(page);
  }
  // What goes in another order than it came leaves something in most pages for long. Then their
  // chunks go back by themselves.
  void add(Chunk& chunk) noexcept {
    constexpr int kMostIdle = 64, kMostScattered = 1024;
    LargePage& page = chunk.page;
    const std::uint32_t bit = 1u << (reinterpret_cast<char*>(&chunk) - page.start) / Chunk::kSize;
    const std::lock_guard lock(m_mutex);
    if (page.spare == 0) m_usable.add(page);
    page.spare |= bit;
    page.idle |= bit;
    ++m_numIdle;
    if (m_numIdle > (page.spare == LargePage::kAll ? kMostIdle : kMostScattered)) giveBack(page);
  }

 private:
  void addPages() {
    constexpr int kAtOnce = 16;
    char* start = static_cast<char*>(allocateAligned(LargePage::kSize, kAtOnce * LargePage::kSize));
    LargePage* const pages = new LargePage[kAtOnce];
    for (int i = kAtOnce; i-- > 0;) {
      pages[i].start = start + i * LargePage::kSize;
      m_usable.add(pages[i]);
    }
  }

  void giveBack(LargePage& page) noexcept {
    m_numIdle -= std::popcount(page.idle);
    if (page.spare == LargePage::kAll) {
      madvise(page.start, LargePage::kSize, MADV_DONTNEED);
      page.idle = 0;
    }
    for (; page.idle; page.idle &= page.idle - 1)
      madvise(page.start + std::countr_zero(page.idle) * Chunk::kSize, Chunk::kSize, MADV_DONTNEED);
  }

  std::mutex m_mutex;
  Chain<LargePage> m_usable;
  int m_numIdle = 0;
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
    if (!m_usable.first()) addChunk(size);
    Chunk& chunk = *m_usable.first();
    const Pile taken = chunk.free.cutOff(most);
    if (chunk.free.count == 0) m_usable.remove(chunk);
    return taken;
  }
  void add(Pile pile, std::size_t size) noexcept {
    const std::lock_guard lock(m_mutex);
    while (pile.count > 0) {
      void* const block = pile.take();
      Chunk& chunk = Chunk::of(block);
      if (chunk.free.count == 0) m_usable.add(chunk);
      chunk.free.add(block);
      const bool isUnused = chunk.free.count == countIn(size);
      if (!isUnused || m_usable.hasOnly(chunk)) continue;  // one stays for the next ones
      m_usable.remove(chunk);
      spareChunks().add(chunk);
    }
  }

 private:
  static int countIn(std::size_t size) { return int((Chunk::kSize - kFirstBlock) / size); }

  void addChunk(std::size_t size) {
    Chunk& chunk = *spareChunks().take();
    char* const first = reinterpret_cast<char*>(&chunk) + kFirstBlock;
    for (int i = countIn(size); i-- > 0;) chunk.free.add(first + i * size);
    m_usable.add(chunk);
  }

  std::mutex m_mutex;
  Chain<Chunk> m_usable;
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
