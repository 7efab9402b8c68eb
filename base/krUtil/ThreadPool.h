#pragma once

#include <atomic>

namespace krUtil {

class Progress;

// What data-parallel algorithms have in common. Thread 0 is the one that started them, the only
// one that speaks to the progress.
class ThreadedAlgBase {
 public:
  ThreadedAlgBase() = default;
  ThreadedAlgBase(const ThreadedAlgBase& other) { *this = other; }
  ThreadedAlgBase& operator=(const ThreadedAlgBase& other);
  virtual ~ThreadedAlgBase() = default;

  void setProgress(Progress* progress) { m_progress = progress; }
  bool cancelled(int thread);  // every thread sees it once thread 0 has
  void updateProgress(int thread, double fraction);

  // The slice [begin, end) of `count` items that a thread works on.
  int getBeginIndex(int thread, int numThreads, int count) const;
  int getEndIndex(int thread, int numThreads, int count) const;

 private:
  Progress* m_progress = nullptr;
  std::atomic<bool> m_cancelled = false;
};

// An algorithm in as many parts as the pool has threads. They run at once, or one after the other
// where threads are short, so they must not wait for each other.
class ThreadedAlg : public ThreadedAlgBase {
 public:
  virtual void initialize(int /*numThreads*/) {}
  virtual void execute(int thread, int numThreads) = 0;
  virtual void finalize() {}
};

// An algorithm cut into chunks, each of which goes to the next thread that is free.
class ThreadedChunkAlg : public ThreadedAlgBase {
 public:
  virtual ~ThreadedChunkAlg() = default;
  virtual void initialize(int /*numThreads*/) {}
  virtual void executeChunk(int chunk, int thread, int numThreads) = 0;
  virtual void finalize() {}

  void setNumChunks(int n) { m_numChunks = n; }
  int getNumChunks() const { return m_numChunks; }

 private:
  int m_numChunks = 100;
};

// Runs algorithms: initialize on the caller, then all threads at once, then finalize on the
// caller. What runs inside an algorithm and asks for a pool gets the single-threaded one.
class ThreadPool {
 public:
  explicit ThreadPool(int numThreads) : m_numThreads(numThreads) {}
  virtual ~ThreadPool() = default;
  virtual void execute(ThreadedChunkAlg& algorithm) = 0;
  virtual void execute(ThreadedAlg& algorithm) = 0;

  int numThreads() const { return m_numThreads; }

  static void install(ThreadPool* pool);  // null: the single-threaded one; not owned
  static ThreadPool* get();
  static ThreadPool* getSingleThreadedPool();

 private:
  int m_numThreads;
};

}  // namespace krUtil
