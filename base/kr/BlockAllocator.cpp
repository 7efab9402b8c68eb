#include "kr/BlockAllocator.h"

#include <algorithm>
#include <cstdlib>

namespace kr {

BlockAllocator::~BlockAllocator() {
  while (m_blocks) std::free(std::exchange(m_blocks, m_blocks->former)->start);
}

void BlockAllocator::swap(BlockAllocator& other) noexcept {
  std::swap(m_free, other.m_free);
  std::swap(m_unused, other.m_unused);
  std::swap(m_end, other.m_end);
  std::swap(m_blocks, other.m_blocks);
  std::swap(m_nodeSize, other.m_nodeSize);
  std::swap(m_nodesPerBlock, other.m_nodesPerBlock);
  std::swap(m_largestBlock, other.m_largestBlock);
  std::swap(m_numAllocated, other.m_numAllocated);
}

// The link to the former block lies behind the nodes, so that these begin on a cache line in
// large blocks: nodes of 32 or 64 bytes then never lie across two.
void BlockAllocator::addBlock() {
  const int nodes = std::max(m_nodesPerBlock, 1);
  const std::size_t bytes = std::size_t{static_cast<unsigned>(nodes)} * m_nodeSize;
  const std::size_t whole = bytes + sizeof(Block);
  char* start =
      static_cast<char*>(bytes < 4096 ? reallocate(nullptr, whole) : allocateAligned(64, whole));
  m_blocks = ::new (start + bytes) Block{m_blocks, start};
  m_unused = start;
  m_end = start + bytes;
  m_nodesPerBlock = std::max(nodes, std::min(2 * nodes, m_largestBlock / m_nodeSize));
}

// Freed nodes are filled with a mark behind the link. A node that still carries it may have been
// freed before: then the list of free nodes tells.
void BlockAllocator::checkFreed(void* node) {
  constexpr int kMark = 0xDD;
  auto* rest = static_cast<unsigned char*>(node) + sizeof(FreeNode);
  const std::size_t size = m_nodeSize - sizeof(FreeNode);
  if (std::all_of(rest, rest + size, [](unsigned char byte) { return byte == kMark; }) && size)
    for (FreeNode* f = m_free; f; f = f->next) KR_CHECK(f != node);
  std::memset(rest, kMark, size);
}

}  // namespace kr
