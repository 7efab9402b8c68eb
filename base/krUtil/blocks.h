#pragma once

#include <algorithm>

#include "krUtil/ThreadPool.h"

namespace krUtil {

inline int numBlocks(int n, int blockSize) { return n > 0 ? (n - 1) / blockSize + 1 : 0; }

// Cuts n items into blocks and calls work(block, begin, end) for each of them, on all threads of
// the installed pool. How it cuts them does not depend on the pool, so that results that are put
// together block by block are the same on every machine.
template <class Work>
void forEachBlock(int n, int blockSize, const Work& work) {
  class Blocks : public ThreadedChunkAlg {
   public:
    Blocks(int n, int blockSize, const Work& work) : m_n(n), m_size(blockSize), m_work(work) {
      setNumChunks(numBlocks(n, blockSize));
    }
    void executeChunk(int block, int, int) override {
      const int begin = block * m_size;
      m_work(block, begin, begin + std::min(m_size, m_n - begin));
    }

   private:
    int m_n, m_size;
    const Work& m_work;
  };
  Blocks blocks(n, blockSize, work);
  const bool worthThreads = blocks.getNumChunks() > 1;
  (worthThreads ? ThreadPool::get() : ThreadPool::getSingleThreadedPool())->execute(blocks);
}

}  // namespace krUtil
