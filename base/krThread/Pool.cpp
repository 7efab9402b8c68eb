#include "krThread/Pool.h"

#include <algorithm>
#include <memory>

#include "krThread/Thread.h"

namespace krThread {

namespace {

enum State { kIdle, kCalled, kWorking, kQuit };

// Looks for some microseconds before it sleeps, so that short jobs in a row need no system calls.
int waitWhile(const std::atomic<int>& state, int value) {
  for (int i = 0; i < 500; ++i) {
    const int now = state.load(std::memory_order_acquire);
    if (now != value) return now;
    __builtin_ia32_pause();
  }
  state.wait(value, std::memory_order_acquire);
  return state.load(std::memory_order_acquire);
}

}  // namespace

// Worker and caller pass the state to and fro: idle, called, working, idle.
struct alignas(64) PoolImpl::Worker {
  std::atomic<int> state = kIdle;
  int index;
  PoolImpl* crew;
  std::unique_ptr<Thread> thread;

  void set(State next) {
    state.store(next, std::memory_order_release);
    state.notify_one();
  }
};

PoolImpl::PoolImpl(int numWorkers) : m_workers(new Worker[numWorkers]) {
  for (int i = 0; i < numWorkers; ++i) {
    Worker& worker = m_workers[i];
    worker.index = i + 1;
    worker.crew = this;
    worker.thread = std::make_unique<Thread>(work, &worker);
    const krUtil::Error error = worker.thread->start();
    if (error.num() != 0) {
      stop();
      throw error;
    }
    ++m_numWorkers;
  }
}

PoolImpl::~PoolImpl() { stop(); }

void PoolImpl::stop() {
  for (int i = 0; i < m_numWorkers; ++i) m_workers[i].set(kQuit);
  for (int i = 0; i < m_numWorkers; ++i) m_workers[i].thread->wait();
  delete[] m_workers;
}

void PoolImpl::work(void* argument) {
  Worker& worker = *static_cast<Worker*>(argument);
  for (;;) {
    int state = waitWhile(worker.state, kIdle);
    if (state == kQuit) return;
    if (state != kCalled || !worker.state.compare_exchange_strong(state, kWorking)) continue;
    const PoolImpl& crew = *worker.crew;
    crew.m_job(crew.m_argument, worker.index, crew.m_numWorkers);
    worker.set(kIdle);
  }
}

void PoolImpl::run(Job job, void* argument, int count) {
  m_job = job;
  m_argument = argument;
  m_count = count;
  for (int i = 0; i < count; ++i) m_workers[i].set(kCalled);
}

void PoolImpl::join() {
  for (int i = 0; i < m_count; ++i)
    for (int state; (state = m_workers[i].state.load(std::memory_order_acquire)) != kIdle;)
      waitWhile(m_workers[i].state, state);
}

void PoolImpl::recall() {
  for (int i = 0; i < m_count; ++i) {
    int state = kCalled;
    m_workers[i].state.compare_exchange_strong(state, kIdle);
  }
  join();
}

namespace {

// While it lives, the crew and the pool serve one algorithm.
class Session {
 public:
  explicit Session(Pool& pool) : m_pool(pool), m_taken(pool.getPoolImpl()->tryTake()) {
    if (m_taken) m_pool.acquire();
  }
  ~Session() {
    if (!m_taken) return;
    m_pool.getPoolImpl()->giveBack();
    m_pool.release();
  }
  explicit operator bool() const { return m_taken; }

 private:
  Pool& m_pool;
  const bool m_taken;
};

// Calls `join` also when the caller's own share throws: the workers use its variables.
template <class Work, class Join>
void runThenJoin(Work work, Join join) {
  struct Joiner {
    Join& join;
    ~Joiner() { join(); }
  } joiner{join};
  work();
}

struct ChunkRun {
  krUtil::ThreadedChunkAlg& algorithm;
  const int numChunks, numThreads;
  std::atomic<int> next = 0;

  void work(int thread) {
    for (int chunk; (chunk = next.fetch_add(1, std::memory_order_relaxed)) < numChunks;)
      algorithm.executeChunk(chunk, thread, numThreads);
  }
};

}  // namespace

Pool::Pool(int numThreads)
    : ThreadPool(std::max(numThreads, 1)), m_crew(new PoolImpl(std::max(numThreads, 1))) {}

Pool::~Pool() {
  acquire();
  delete m_crew;
}

void Pool::acquire() {
  if (get() == this) install(nullptr);
}

void Pool::release() {
  if (get() == getSingleThreadedPool()) install(this);
}

// The caller is thread 0, the workers up to the last but one are the others.
void Pool::execute(krUtil::ThreadedAlg& algorithm) {
  const Session session(*this);
  if (!session) return getSingleThreadedPool()->execute(algorithm);
  algorithm.initialize(numThreads());
  m_crew->run(
      [](void* argument, int thread, int numThreads) {
        static_cast<krUtil::ThreadedAlg*>(argument)->execute(thread, numThreads);
      },
      &algorithm, numThreads() - 1);
  runThenJoin([&] { algorithm.execute(0, numThreads()); }, [&] { m_crew->join(); });
  algorithm.finalize();
}

// Chunks go to whoever asks next. Workers that wake up too late are not waited for.
void Pool::execute(krUtil::ThreadedChunkAlg& algorithm) {
  const Session session(*this);
  if (!session) return getSingleThreadedPool()->execute(algorithm);
  algorithm.initialize(numThreads());
  ChunkRun run{algorithm, algorithm.getNumChunks(), numThreads()};
  m_crew->run(
      [](void* argument, int thread, int) { static_cast<ChunkRun*>(argument)->work(thread); }, &run,
      std::clamp(run.numChunks - 1, 0, run.numThreads - 1));
  runThenJoin([&] { run.work(0); }, [&] { m_crew->recall(); });
  algorithm.finalize();
}

}  // namespace krThread
