#include "krThread/Pool.h"

#include <algorithm>
#include <memory>
#include <thread>

namespace krThread {

namespace {

constexpr int kOnePlace = 1 << 16;

// Looks for a while before it sleeps, so that short jobs in a row need no system calls.
int waitWhile(const std::atomic<int>& state, int value) {
  for (int i = 0; i < 200; ++i) {
    const int now = state.load(std::memory_order_acquire);
    if (now != value) return now;
    if (i < 100)
      for (int k = 0; k < 8; ++k) __builtin_ia32_pause();  // each look slows the writer down
    else
      std::this_thread::yield();
  }
  state.wait(value, std::memory_order_acquire);
  return state.load(std::memory_order_acquire);
}

}  // namespace

PoolImpl::PoolImpl(int numWorkers) {
  for (int i = 0; i < numWorkers; ++i) {
    auto thread =
        std::make_unique<Thread>([](void* crew) { static_cast<PoolImpl*>(crew)->work(); }, this);
    const krUtil::Error error = thread->start();
    if (error.num() != 0) {
      stop();
      throw error;
    }
    m_threads.append(thread.release());
  }
}

PoolImpl::~PoolImpl() { stop(); }

void PoolImpl::stop() {
  m_quit = true;
  ++m_jobNumber;
  m_jobNumber.notify_all();
  for (Thread* thread : m_threads) {
    thread->wait();
    delete thread;
  }
}

void PoolImpl::work() {
  for (int seen = 0;;) {
    seen = waitWhile(m_jobNumber, seen);
    if (m_quit) return;
    int gate = m_gate.load(std::memory_order_relaxed);
    while (gate >= kOnePlace &&
           !m_gate.compare_exchange_weak(gate, gate - kOnePlace + 1, std::memory_order_acquire)) {
    }
    if (gate < kOnePlace) continue;
    m_job(m_argument, gate / kOnePlace);
    if (m_gate.fetch_sub(1, std::memory_order_release) == 1) m_gate.notify_one();
  }
}

void PoolImpl::run(Job job, void* argument, int count) {
  if (count == 0) return;
  m_job = job;
  m_argument = argument;
  m_gate.store(count * kOnePlace, std::memory_order_release);
  m_jobNumber.fetch_add(1, std::memory_order_release);
  m_jobNumber.notify_all();
}

void PoolImpl::finish() {
  int gate = m_gate.fetch_and(kOnePlace - 1, std::memory_order_acquire) % kOnePlace;
  while (gate != 0) gate = waitWhile(m_gate, gate);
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

// Runs share(0) here and share(index) on other threads, until all have returned. They wait for
// the others also when the caller's own share throws, since they use its variables.
template <class Share>
void runOnCrew(PoolImpl& crew, int others, const Share& share) {
  struct Run {
    PoolImpl& crew;
    ~Run() { crew.finish(); }
  } run{crew};
  crew.run([](void* work, int index) { (*static_cast<const Share*>(work))(index); },
           const_cast<Share*>(&share), others);
  share(0);
}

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

// Whoever is free takes the next part, so that nobody waits for a thread that is slow to wake up.
void Pool::execute(krUtil::ThreadedAlg& algorithm) {
  const Session session(*this);
  if (!session) return getSingleThreadedPool()->execute(algorithm);
  const int n = numThreads();
  std::atomic<int> next = 1;
  algorithm.initialize(n);
  runOnCrew(*m_crew, n - 1, [&](int index) {
    if (index == 0) algorithm.execute(0, n);
    for (int part; (part = next.fetch_add(1, std::memory_order_relaxed)) < n;)
      algorithm.execute(part, n);
  });
  algorithm.finalize();
}

void Pool::execute(krUtil::ThreadedChunkAlg& algorithm) {
  const Session session(*this);
  if (!session) return getSingleThreadedPool()->execute(algorithm);
  const int n = numThreads();
  std::atomic<int> next = 0;
  algorithm.initialize(n);
  const int numChunks = algorithm.getNumChunks();
  runOnCrew(*m_crew, std::clamp(numChunks - 1, 0, n - 1), [&](int index) {
    for (int chunk; (chunk = next.fetch_add(1, std::memory_order_relaxed)) < numChunks;)
      algorithm.executeChunk(chunk, index, n);
  });
  algorithm.finalize();
}

}  // namespace krThread
