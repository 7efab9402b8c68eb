#include "modeldefn/toponet/core/RecordPool.h"

#include <algorithm>
#include <cstdlib>
#include <new>

#include "kr/core.h"

namespace krModeling::CNetTopo {
namespace {

constexpr std::size_t kCacheLine = 64;
constexpr std::size_t kLargestBlock = 64 << 20;  // allocateAligned asks for large pages for it

// The address sanitizer sees the use of a freed record only when each has a block of its own.
#ifdef __SANITIZE_ADDRESS__
constexpr bool kPools = false;
#else
constexpr bool kPools = true;
#endif

}  // namespace

RecordPool::~RecordPool() {
  for (void* block : m_blocks) std::free(block);
}

void* RecordPool::alloc() {
  if (!kPools) return ::operator new(m_recordSize);
  if (m_free) return std::exchange(m_free, *static_cast<void**>(m_free));
  if (std::size_t(m_end - m_unused) < m_recordSize) addBlock();
  return std::exchange(m_unused, m_unused + m_recordSize);
}

void RecordPool::free(void* record) {
  if (!kPools) return ::operator delete(record);
  m_free = ::new (record) void*(m_free);
}

void RecordPool::addBlock() {
  m_blockSize = std::min(2 * m_blockSize, kLargestBlock);
  void* block = kr::allocateAligned(kCacheLine, m_blockSize);
  m_blocks.push_back(block);
  m_unused = static_cast<char*>(block);
  m_end = m_unused + m_blockSize;
}

}  // namespace krModeling::CNetTopo
