#pragma once

namespace krSupport {

// Whose turn it is to take the mutex under which GeometryDataManager runs one request at a time:
// callers, who want theirs to run at once, or the worker with the queued ones. By the mutex alone
// the worker, which lets go of it only to take it again, would run all that is queued first. So it
// lets callers go first; but after two of them it has its turn, and further callers line up behind
// it. This class has no lock of its own: the manager's m_queueMutex is held in every call.
class RequestTurns {
 public:
  void callerComes() { ++m_callers; }
  bool mayCallerRun() const { return !m_workerWaits; }
  void callerIsDone() {
    --m_callers;
    ++m_callersBefore;
  }

  bool mayWorkerRun() const { return m_callers == 0 || m_callersBefore >= kMostBefore; }
  void workerComes() {
    m_workerWaits = true;
    m_callersBefore = 0;
  }
  void workerRuns() { m_workerWaits = false; }  // it has the mutex

 private:
  static constexpr int kMostBefore = 2;

  int m_callers = 0;           // that wait or run
  int m_callersBefore = 0;     // that have run since the worker's last request
  bool m_workerWaits = false;  // for the mutex, with a request in hand
};

}  // namespace krSupport
