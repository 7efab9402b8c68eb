#pragma once

#include <cstddef>
#include <utility>
#include <vector>

namespace krModeling::CNetTopo {

// Memory for records of one size, which goes with the pool. Unlike those of kr::BlockAllocator its
// blocks grow to large pages, since page faults are most of the time of building a large network.
class RecordPool {
 public:
  explicit RecordPool(std::size_t recordSize) : m_recordSize(recordSize) {}
  ~RecordPool();
  RecordPool(const RecordPool&) = delete;
  RecordPool& operator=(const RecordPool&) = delete;

  void* alloc();
  void free(void* record);

 private:
  void addBlock();

  std::size_t m_recordSize;
  std::size_t m_blockSize = 512;  // half that of the next
  std::vector<void*> m_blocks;
  char *m_unused = nullptr, *m_end = nullptr;  // of the newest block
  void* m_free = nullptr;  // each free record begins with the next one's address
};

}  // namespace krModeling::CNetTopo
