// Items differ in size by orders of magnitude. Small ones are packed into batches and large ones
// cut into chunks, so that tasks are worth their overhead and all threads end together.
#include "occlusion/TaskBatcher.h"

#include <algorithm>

#include "krOS/StopWatch.h"

namespace krOcclusion {

using krUtil::ThreadedTask;

namespace {

constexpr double kRaysPerBatch = 100000;
constexpr int kChunksPerThread = 100;  // over the whole bake

// Tasks report in postExecute, on the thread that submits, so it needs no lock.
struct BakeProgress {
  void add(double work, double expectedWork) {
    done += work;
    total += work - expectedWork;
    if (progress && total > 0) progress->set(done / total);
  }

  double total;
  krUtil::Progress* progress;
  double done = 0;
};

class BatchTask : public ThreadedTask {
 public:
  explicit BatchTask(BakeProgress& record) : m_record(record) {}

  double add(std::unique_ptr<ThreadedTaskObj> item) {
    m_items.push_back(std::move(item));
    return m_cost += m_items.back()->cost();
  }

  void execute(int thread) override {
    m_watch.start();
    for (const auto& item : m_items) {
      item->prepare();
      item->compute(thread, 0, item->numItems());
      item->finish();
      m_work += item->workDone();
    }
    m_watch.stop();
  }

  ThreadedTask* postExecute(int) override {
    m_record.add(m_work, m_cost);
    debugChannel().print("BatchTask (%d objects): %.3f seconds.\n", int(m_items.size()),
                         m_watch.check());
    return nullptr;
  }

 private:
  BakeProgress& m_record;
  WorkItems m_items;
  krOS::StopWatch m_watch;
  double m_cost = 0, m_work = 0;
};

// An item that is cut into pieces.
struct Chunks {
  // The first ones hold one point more.
  int start(int chunk) const {
    return chunk * (item->numItems() / count) + std::min(chunk, item->numItems() % count);
  }

  BakeProgress& record;
  std::unique_ptr<ThreadedTaskObj> item;
  int count;
};

class ChunkTask : public ThreadedTask {
 public:
  ChunkTask(Chunks& chunks, int index) : m_chunks(chunks), m_index(index) {}

  void execute(int thread) override {
    m_watch.start();
    m_chunks.item->compute(thread, m_chunks.start(m_index), m_chunks.start(m_index + 1));
    m_watch.stop();
  }

  ThreadedTask* postExecute(int) override {
    const double share = m_chunks.item->cost() / m_chunks.count;
    m_chunks.record.add(share, share);
    debugChannel().print("ChunkTask (%d of %d): %.3f seconds.\n", m_index, m_chunks.count,
                         m_watch.check());
    return nullptr;
  }

 private:
  Chunks& m_chunks;
  int m_index;
  krOS::StopWatch m_watch;
};

class PreChunkTask : public ThreadedTask {
 public:
  explicit PreChunkTask(Chunks& chunks) : m_chunks(chunks) {}
  void execute(int) override { m_chunks.item->prepare(); }

 private:
  Chunks& m_chunks;
};

class PostChunkTask : public ThreadedTask {
 public:
  explicit PostChunkTask(Chunks& chunks) : m_chunks(chunks) {}
  ThreadedTask* preExecute(int i) override {
    return i < m_chunks.count ? new ChunkTask(m_chunks, i) : nullptr;
  }
  void execute(int) override { m_chunks.item->finish(); }

 private:
  Chunks& m_chunks;
};

// A task that does nothing itself: it puts those of an item's chunks in order, and outlives them.
class ChunkingTask : public ThreadedTask {
 public:
  explicit ChunkingTask(Chunks chunks) : m_chunks(std::move(chunks)) { setNoExecute(); }
  ThreadedTask* preExecute(int i) override { return i ? nullptr : new PreChunkTask(m_chunks); }
  ThreadedTask* postExecute(int i) override { return i ? nullptr : new PostChunkTask(m_chunks); }

 private:
  Chunks m_chunks;
};

// Packs items into tasks of about equal cost. It has the task queue while it lives.
class TaskBatcher {
 public:
  TaskBatcher(double batchCost, double totalWork, krUtil::Progress* progress)
      : m_batchCost(batchCost),
        m_chunkCost(totalWork / (numBakeThreads() * kChunksPerThread)),
        m_record{totalWork, progress} {
    m_queue.acquire();
    m_queue.setCancelObject(progress);
  }
  TaskBatcher(const TaskBatcher&) = delete;
  ~TaskBatcher() { m_queue.release(); }

  void add(std::unique_ptr<ThreadedTaskObj> item) {
    const double cost = item->cost();
    if (cost >= m_batchCost && cost > m_chunkCost && item->numItems() > 1) {
      const int count = int(std::min<double>(cost / m_chunkCost + 1, item->numItems()));
      return m_queue.submit(new ChunkingTask({m_record, std::move(item), count}));
    }
    if (!m_batch) m_batch = std::make_unique<BatchTask>(m_record);
    if (m_batch->add(std::move(item)) >= m_batchCost) m_queue.submit(m_batch.release());
  }

  void finish() {
    if (m_batch) m_queue.submit(m_batch.release());
    m_queue.wait();
  }

 private:
  krUtil::ThreadedTaskQueue& m_queue = *krUtil::ThreadedTaskQueue::get();
  const double m_batchCost, m_chunkCost;
  BakeProgress m_record;
  std::unique_ptr<BatchTask> m_batch;  // the one being filled
};

}  // namespace

void runItems(WorkItems items, int raysPerPoint, krUtil::Progress* progress) {
  std::ranges::stable_sort(items, std::greater(), [](const auto& item) { return item->cost(); });
  double totalWork = 0;
  for (const auto& item : items) totalWork += item->cost();
  TaskBatcher batcher(kRaysPerBatch / raysPerPoint, totalWork, progress);
  for (auto& item : items) {
    if (progress && progress->cancelled()) break;
    batcher.add(std::move(item));
  }
  batcher.finish();
}

}  // namespace krOcclusion
