#pragma once

#include <algorithm>
#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "krOS/AppOutput.h"
#include "krUtil/blocks.h"

namespace krModelDefn {

// Makes meshes on the thread pool, a batch at a time. The caller's thread prepares the jobs and
// stores what they have made, both in order, so that the number of threads changes nothing. A job's
// compute() runs on any thread, beside those of others, and must not throw.
template <class Job>
class mesh_jobs {
 public:
  explicit mesh_jobs(std::function<void(const Job&)> store) : m_store(std::move(store)) {
    constexpr int kForEachThread = 8;  // the more, the less they wait for a long one at the end
    const int numThreads = krUtil::ThreadPool::get()->numThreads();
    // One by one while details are printed, so that those of a job stay together.
    if (numThreads > 1 && krOS::AppOutput::getInstance().getLevel() == 0)
      m_batch = kForEachThread * numThreads;
  }

  void add(std::unique_ptr<Job> job) {
    m_waiting.push_back(std::move(job));
    if (m_waiting.size() >= m_batch) finish();
  }

  template <class Test>
  bool anyWaits(const Test& test) const {
    return std::ranges::any_of(m_waiting, [&](const auto& job) { return test(*job); });
  }

  void finish() {
    auto jobs = std::exchange(m_waiting, {});
    krUtil::forEachBlock(int(jobs.size()), 1, [&](int i, int, int) { jobs[i]->compute(); });
    for (auto& job : jobs) {
      m_store(*job);
      job.reset();
    }
  }

 private:
  const std::function<void(const Job&)> m_store;
  size_t m_batch = 1;
  std::vector<std::unique_ptr<Job>> m_waiting;
};

}  // namespace krModelDefn
