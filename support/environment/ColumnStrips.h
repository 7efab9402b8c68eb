#pragma once

#include <algorithm>
#include <atomic>

#include "krUtil/Progress.h"
#include "krUtil/blocks.h"

namespace krSupport {

// Calls work(begin, end) for strips of an image's columns on the threads of the installed pool. It
// reports how many are done, and begins no more once the progress is cancelled.
template <class Work>
void forEachColumnStrip(int width, int stripWidth, krUtil::Progress& progress, const Work& work) {
  class Strips : public krUtil::ThreadedChunkAlg {
   public:
    Strips(int width, int stripWidth, const Work& work)
        : m_width(width), m_stripWidth(stripWidth), m_work(work) {
      setNumChunks(krUtil::numBlocks(width, stripWidth));
    }
    void executeChunk(int strip, int thread, int) override {
      if (cancelled(thread)) return;
      const int begin = strip * m_stripWidth;
      m_work(begin, begin + std::min(m_stripWidth, m_width - begin));
      updateProgress(thread, double(++m_done) / getNumChunks());
    }

   private:
    const int m_width, m_stripWidth;
    const Work& m_work;
    std::atomic<int> m_done = 0;
  };

  Strips strips(width, stripWidth, work);
  strips.setProgress(&progress);
  if (!progress.cancelled()) krUtil::ThreadPool::get()->execute(strips);
  progress.set(1);
}

}  // namespace krSupport
