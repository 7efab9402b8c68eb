/*
 * Runs trees of tasks, with the owning thread doing the bookkeeping and the workers of a pool
 * executing. A node is asked for its earlier sub-tasks, is executed, is asked for its later ones
 * and is freed when they are gone. It travels from m_local through m_ready to a worker and comes
 * back through m_done; these last two lists, m_inFlight and m_stop are what the mutex guards. A
 * thread acquires the queue, submits and releases it; one that does not own it is served by the
 * single-threaded queue.
 */
#include "krThread/TaskQueue.h"

#include <atomic>
#include <thread>
#include <utility>

#include "kr/BlockAllocator.h"
#include "krThread/Mutex.h"
#include "krThread/Pool.h"
#include "krUtil/Progress.h"

namespace krThread {

namespace {

enum State {
  kExpandingBefore,  // asked for the tasks that run before it
  kWaitingBefore,
  kReady,     // for a worker
  kExecuted,  // asked for the tasks that run after it
  kWaitingAfter,
  kDone
};

// A waiting node is in no list and is reached only through the parent pointer of its children, so
// a wrong pendingChildren would leave it behind forever.
struct Node {
  krUtil::ThreadedTask* task;
  Node* parent;
  Node* next = nullptr;
  int pendingChildren = 0;
  int nextChild = 0;
  State state = kExpandingBefore;
  bool cancelled = false;
};

class NodeList {
 public:
  Node* front() const { return m_front; }

  void prepend(Node* node) {
    node->next = m_front;
    m_front = node;
    if (!m_back) m_back = node;
    ++m_size;
  }
  void append(Node* node) {
    // takeFront() leaves the old next in the node; uncleared, it would run on past the back of
    // this list.
    node->next = nullptr;
    (m_back ? m_back->next : m_front) = node;
    m_back = node;
    ++m_size;
  }
  // The list must not be empty.
  Node* takeFront() {
    Node* const node = m_front;
    m_front = node->next;
    if (!m_front) m_back = nullptr;
    --m_size;
    return node;
  }
  int size() const { return m_size; }

 private:
  Node* m_front = nullptr;
  Node* m_back = nullptr;
  int m_size = 0;
};

thread_local krUtil::Progress* sCancelObject = nullptr;  // may be set before the queue is taken
thread_local const void* sWorksFor = nullptr;            // the queue, in its worker threads

// A cancelled node skips its task but still becomes kExecuted, because its way to being freed
// leads through that state.
void execute(Node* node, int thread) {
  if (!node->cancelled) node->task->execute(thread);
  node->state = kExecuted;
}

}  // namespace

// Serves the thread that has taken it.
class TaskQueue::Impl : public krUtil::ThreadedTaskQueue {
 public:
  Impl() : m_pool(dynamic_cast<Pool*>(krUtil::ThreadPool::get())) {
    if (m_pool) m_numThreads = m_pool->numThreads();
  }
  ~Impl() override { Impl::release(); }

  bool isMine() const { return m_owner == std::this_thread::get_id(); }
  // The exchange succeeds while nobody owns the queue; isMine() lets the owner acquire it again.
  bool take() {
    std::thread::id nobody;
    return m_owner.compare_exchange_strong(nobody, std::this_thread::get_id()) || isMine();
  }

  void acquire() override;
  void submit(krUtil::ThreadedTask* task) override;
  void wait() override;
  void release() override;
  int getNumThreads() override { return m_numThreads; }
  void setCancelObject(krUtil::Progress* progress) override { m_progress = progress; }
  bool cancelled() override;

 private:
  void createNode(krUtil::ThreadedTask* task, Node* parent);
  bool expand(Node* node);
  void process();
  void collect();
  void step();
  void handOver(Node* node);
  void finish(Node* node);
  void freeNode(Node* node);
  void sleep();
  void work(int thread);

  Pool* const m_pool;
  std::atomic<std::thread::id> m_owner{};
  int m_numThreads = 1;
  bool m_crewTaken = false;
  std::atomic<krUtil::Progress*> m_progress = nullptr;  // tasks may ask for a cancellation
  std::atomic<bool> m_cancellable = true;
  std::atomic<bool> m_cancelDetected = false;

  kr::BlockAllocator m_nodes{sizeof(Node), 20};
  int m_outstanding = 0;  // nodes not yet freed
  NodeList m_local;       // for the submitting thread to work on
  bool m_waitForWorkers = false;

  // Shared with the workers under the condition's mutex.
  Condition m_work;
  Semaphore m_wake;  // the submitting thread sleeps on it
  NodeList m_ready, m_done;
  int m_inFlight = 0;  // nodes handed over and not yet collected
  bool m_stop = false;
};

void TaskQueue::Impl::createNode(krUtil::ThreadedTask* task, Node* parent) {
  m_local.prepend(new (m_nodes.alloc()) Node{task, parent});
  ++m_outstanding;
}

// Asks the node for its next sub-task, which becomes the front of the list. Without one the node
// goes on to its next state, and the answer is false.
bool TaskQueue::Impl::expand(Node* node) {
  const bool before = node->state == kExpandingBefore;
  if (!node->cancelled) {
    const int i = node->nextChild++;
    if (auto* child = before ? node->task->preExecute(i) : node->task->postExecute(i)) {
      ++node->pendingChildren;
      createNode(child, node);
      return true;
    }
  }
  node->nextChild = 0;
  // Children can finish before the parent is asked for its next one, so the count may be 0 here
  // although there were some.
  if (node->pendingChildren > 0)
    node->state = before ? kWaitingBefore : kWaitingAfter;
  else if (before)
    node->state = node->task->getNoExecute() ? kExecuted : kReady;
  else
    node->state = kDone;
  return false;
}

// Works at the front, where expand() puts each new child, so trees are walked depth first. A node
// that has become kExecuted stays there to be asked for its later sub-tasks; others without a
// further child leave the list.
void TaskQueue::Impl::process() {
  while (m_inFlight < 2 * m_numThreads && m_local.front()) {
    Node* const node = m_local.front();
    if (cancelled()) node->cancelled = true;
    if (expand(node) || node->state == kExecuted) continue;
    m_local.takeFront();
    if (node->state == kReady)
      handOver(node);
    else if (node->state == kDone)
      finish(node);
  }
}

// Without workers the task is executed at once and its node goes back to the local list, so
// submit() then returns with the whole tree done.
void TaskQueue::Impl::handOver(Node* node) {
  if (!m_crewTaken) {
    execute(node, 0);
    m_local.prepend(node);
    return;
  }
  Lock lock(m_work.getMutex());
  ++m_inFlight;
  m_ready.append(node);
  m_work.signal();
  m_waitForWorkers = true;
}

// Frees the node and carries on with those above it that waited for it alone.
void TaskQueue::Impl::finish(Node* node) {
  while (node && node->state == kDone) {
    Node* const parent = node->parent;
    freeNode(node);
    if (!parent || --parent->pendingChildren > 0) return;
    if (parent->state == kWaitingBefore) {
      parent->state = parent->task->getNoExecute() ? kExecuted : kReady;
      if (parent->state == kReady)
        handOver(parent);
      else
        m_local.prepend(parent);
      return;
    }
    if (parent->state == kWaitingAfter) parent->state = kDone;
    // A parent that is still being expanded has stayed in m_local; its state ends the loop.
    node = parent;
  }
}

void TaskQueue::Impl::freeNode(Node* node) {
  delete node->task;
  // Only the owning thread allocates and frees nodes, so the allocator needs no lock.
  m_nodes.free(node);
  --m_outstanding;
}

void TaskQueue::Impl::collect() {
  // Only the owning thread changes m_inFlight, so it can read it without the mutex. It writes
  // under the mutex because the workers read it too.
  if (m_inFlight == 0) return;
  Lock lock(m_work.getMutex());
  NodeList done = std::exchange(m_done, {});
  m_inFlight -= done.size();
  m_waitForWorkers = m_inFlight > 0;
  lock.unlock();
  while (done.front()) {
    Node* const node = done.takeFront();
    if (cancelled()) node->cancelled = true;
    m_local.prepend(node);
  }
}

// The flag is set by handOver() or collect() while work is under way, so the thread does not wait
// when nobody is left to wake it. A surplus post costs just one more round, since the callers
// check their counts again.
void TaskQueue::Impl::sleep() {
  if (!std::exchange(m_waitForWorkers, false)) return;
  m_wake.wait();
}

// Keeps at most two tasks for each worker under way.
void TaskQueue::Impl::step() {
  collect();
  process();
  // With 4 workers this blocks at 8 nodes under way. Once there are fewer, process() has emptied
  // m_local and only the workers can bring new work.
  while (m_inFlight >= 2 * m_numThreads) {
    sleep();
    collect();
    process();
  }
}

// Wakes the submitting thread when about half of the work under way is done, so that it neither
// wakes for every task nor lets the workers run dry.
void TaskQueue::Impl::work(int thread) {
  sWorksFor = this;
  Lock lock(m_work.getMutex());
  while (!m_stop) {
    if (!m_ready.front()) {
      m_work.wait(krUtil::Interval());
      continue;
    }
    Node* const node = m_ready.takeFront();
    lock.unlock();
    execute(node, thread);
    lock.lock();
    m_done.append(node);
    // Each finished node raises this by 2, so one of the two values is met whether m_inFlight is
    // odd or even: with 5 under way the third node gives 6 - 5 = 1, with 4 the second gives 0.
    const int ahead = 2 * m_done.size() - m_inFlight;
    if (ahead == 0 || ahead == 1) m_wake.post();
  }
  sWorksFor = nullptr;
}

void TaskQueue::Impl::acquire() {
  if (m_crewTaken || !m_pool || !m_pool->getPoolImpl()->tryTake()) return;
  m_crewTaken = true;
  m_pool->acquire();
  m_pool->getPoolImpl()->run(
      [](void* queue, int index) { static_cast<Impl*>(queue)->work(index - 1); }, this,
      m_numThreads);
}

// Takes the task over, and deletes it right here after a cancellation. One task that is not
// cancellable turns cancelling off for everything in the queue until release().
void TaskQueue::Impl::submit(krUtil::ThreadedTask* task) {
  if (!task || cancelled()) {
    delete task;
    return;
  }
  if (!task->isCancellable()) m_cancellable = false;
  createNode(task, nullptr);
  step();
}

void TaskQueue::Impl::wait() {
  while (m_outstanding != 0) {
    step();
    sleep();
  }
}

// The order matters. wait() empties the lists before m_stop sends the workers away, m_stop is
// cleared for the next crew only after finish(), and the owner is reset last, since another thread
// may take the queue from then on.
void TaskQueue::Impl::release() {
  wait();
  if (m_crewTaken) {
    Lock lock(m_work.getMutex());
    m_stop = true;
    m_work.broadcast();
    lock.unlock();
    m_pool->getPoolImpl()->finish();
    m_pool->getPoolImpl()->giveBack();
    m_pool->release();
    m_stop = false;
    m_crewTaken = false;
  }
  m_cancellable = true;
  m_cancelDetected = false;
  m_progress = nullptr;
  m_owner = std::thread::id();
}

bool TaskQueue::Impl::cancelled() {
  krUtil::Progress* const progress = m_progress;
  if (!progress || !m_cancellable) return false;
  if (!m_cancelDetected && progress->cancelled()) m_cancelDetected = true;
  return m_cancelDetected;
}

TaskQueue::TaskQueue() : m_impl(new Impl), m_ownsImpl(true) {}

TaskQueue::TaskQueue(const TaskQueue& other)
    : ThreadedTaskQueue(other), m_impl(other.m_impl), m_ownsImpl(false) {}

TaskQueue::~TaskQueue() {
  if (get() == this) install(nullptr);
  if (m_ownsImpl) delete m_impl;
}

krUtil::ThreadedTaskQueue& TaskQueue::ofThisThread() {
  return m_impl->isMine() ? static_cast<ThreadedTaskQueue&>(*m_impl) : *getSingleThreaded();
}

void TaskQueue::acquire() {
  if (!m_impl->take()) return;
  // An object set before take() went to the single-threaded queue, so it is passed on from the
  // thread's own copy.
  m_impl->setCancelObject(sCancelObject);
  m_impl->acquire();
}
void TaskQueue::release() {
  if (m_impl->isMine()) m_impl->release();
  getSingleThreaded()->release();
  sCancelObject = nullptr;
}
void TaskQueue::setCancelObject(krUtil::Progress* progress) {
  sCancelObject = progress;
  ofThisThread().setCancelObject(progress);
}
void TaskQueue::submit(krUtil::ThreadedTask* task) { ofThisThread().submit(task); }
void TaskQueue::wait() { ofThisThread().wait(); }
int TaskQueue::getNumThreads() { return m_impl->getNumThreads(); }
bool TaskQueue::cancelled() {
  // A worker does not own the queue, so ofThisThread() would lead it away from the Impl it works
  // for.
  return sWorksFor == m_impl ? m_impl->cancelled() : ofThisThread().cancelled();
}

}  // namespace krThread
