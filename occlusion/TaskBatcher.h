#pragma once

#include <memory>
#include <vector>

#include "krUtil/Progress.h"
#include "krUtil/ThreadedTask.h"
#include "occlusion/SampleContext.h"

namespace krOcclusion {

// A piece of work on a number of points. `prepare` runs first and `finish` last, each on any
// thread; between them several threads may compute ranges at once. After a cancellation it may be
// destroyed at any of these stages.
class ThreadedTaskObj {
 public:
  virtual ~ThreadedTaskObj() = default;
  virtual int numItems() const { return 1; }
  virtual double cost() const = 0;
  virtual void prepare() {}
  virtual void compute(int thread, int begin, int end) = 0;
  virtual void finish() {}
  virtual double workDone() const { return cost(); }  // what it has cost in the end
};

class SampleArrayTaskObject : public ThreadedTaskObj {
 public:
  explicit SampleArrayTaskObject(SampleContext& context, const SampleArray& array = {})
      : m_context(context), m_array(array) {}

  int numItems() const override { return m_array.count; }
  double cost() const override { return numItems(); }
  void compute(int thread, int begin, int end) override {
    m_context.sampleRange(m_array, thread, begin, end);
  }

 protected:
  SampleContext& m_context;
  SampleArray m_array;
};

using WorkItems = std::vector<std::unique_ptr<ThreadedTaskObj>>;

// The threads that runItems uses; their numbers begin at 0.
inline int numBakeThreads() { return krUtil::ThreadedTaskQueue::get()->getNumThreads(); }

// Runs the items on the installed task queue, the most costly first, and waits for them. The cost
// of an item counts its points, each of so many rays. The progress may be null.
void runItems(WorkItems items, int raysPerPoint, krUtil::Progress* progress);

}  // namespace krOcclusion
