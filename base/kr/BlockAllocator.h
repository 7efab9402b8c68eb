#pragma once

#include <cstddef>
#include <utility>

#include "kr/core.h"

namespace kr {

// Storage for many nodes of one size, aligned to 16 bytes when the size is a multiple of 16. The
// first block holds `nodesPerBlock` nodes, each later one twice as many, up to `largestBlock` bytes.
class BlockAllocator {
 public:
  BlockAllocator(int nodeSize, int nodesPerBlock, int largestBlock = 64 << 10)
      : m_nodeSize(nodeSize < 8 ? 8 : (nodeSize + 7) & ~7),
        m_nodesPerBlock(nodesPerBlock),
        m_largestBlock(largestBlock) {}
  BlockAllocator(BlockAllocator&& other) noexcept
      : BlockAllocator(other.m_nodeSize, other.m_nodesPerBlock, other.m_largestBlock) {
    swap(other);
  }
  BlockAllocator& operator=(BlockAllocator&& other) noexcept {
    BlockAllocator(std::move(other)).swap(*this);
    return *this;
  }
  ~BlockAllocator();  // returns every block at once, whatever is still in use
  void swap(BlockAllocator& other) noexcept;

  void* alloc() {
    ++m_numAllocated;
    if (m_free) return std::exchange(m_free, m_free->next);
    if (m_unused == m_end) addBlock();
    return std::exchange(m_unused, m_unused + m_nodeSize);
  }
  void free(void* node) {  // the next one to be handed out
#ifdef KR_CHECKED
    checkFreed(node);
#endif
    --m_numAllocated;
    m_free = ::new (node) FreeNode{m_free};
  }
  int numAllocated() const { return m_numAllocated; }

 private:
  struct FreeNode {
    FreeNode* next;
  };
  struct Block {
    Block* former;
    char* start;
  };

  void addBlock();
  void checkFreed(void* node);

  FreeNode* m_free = nullptr;
  char* m_unused = nullptr;  // what no one has had yet of the newest block
  char* m_end = nullptr;
  Block* m_blocks = nullptr;
  int m_nodeSize;
  int m_nodesPerBlock;  // of the next block
  int m_largestBlock;
  int m_numAllocated = 0;
};

}  // namespace kr
