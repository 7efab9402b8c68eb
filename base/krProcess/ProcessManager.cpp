/*
 * Runs programs and tells of their end. start() launches one under the lock, puts it in a table
 * and wakes a single thread, which polls a pidfd for each running program. When one ends, that
 * thread collects the exit code, sends the exit signal and then lets wait() return. References are
 * counted, as the caller may let go of a process before or after its end.
 */
#include "krProcess/ProcessManager.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <sys/eventfd.h>
extern "C" {  // the header forgets to say so
#include <sys/pidfd.h>
}

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <memory>

#include "kr/map.h"
#include "krOS/descriptor.h"
#include "krOS/errors.h"
#include "krThread/Mutex.h"
#include "krThread/Thread.h"

namespace krProcess {

using krThread::Lock;
using krUtil::Error;

namespace {

class Manager;

class ProcessImpl : public Process {
 public:
  ProcessImpl(Manager& manager, const kr::vector<krString::IString>& arguments)
      : m_manager(manager), m_arguments(arguments) {}

  bool isRunning() override { return m_running; }
  const kr::vector<krString::IString>& getArguments() override { return m_arguments; }
  int getExitCode() override { return m_exitCode; }
  ExitSignal& getExitSignal() override { return m_exitSignal; }
  const ExitSignal& getExitSignal() const override { return m_exitSignal; }
  void kill() override;
  int wait() override;

 private:
  friend class Manager;

  Manager& m_manager;
  const kr::vector<krString::IString> m_arguments;
  ExitSignal m_exitSignal;
  // m_started stays true for good, m_running ends once the exit code is in, and m_finished follows
  // when the exit signal's listeners have run. In between, both m_running and m_finished are
  // false.
  std::atomic<bool> m_started = false, m_running = false, m_finished = false;
  std::atomic<int> m_exitCode = 0;

  // Under the manager's lock.
  int m_references = 1;  // of the caller, and of the table while the program runs
  int m_id = 0;
  krOS::Descriptor m_handle;  // unlike the id, it never names a later process
};

class Manager : public ProcessManager {
 public:
  Manager();

  Error start(Process* process, const krOS::Filename& folder) override;
  void deallocate(Process* process) override;

  krThread::Mutex& mutex() { return m_mutex; }
  krThread::Condition& finished() { return m_finished; }

 private:
  Process* doAllocate(const Arguments& arguments) override {
    return new ProcessImpl(*this, arguments);
  }
  void watch();
  void handleEnd(ProcessImpl* process);

  const std::unique_ptr<krOS::ProcessManagerImpl> m_platform;
  krThread::Mutex m_mutex;
  krThread::Condition m_finished;
  kr::set<ProcessImpl*> m_running;
  krOS::Descriptor m_wake;  // tells the watching thread of a new program
};

void ProcessImpl::kill() {
  const Lock lock(m_manager.mutex());
  // The handle is empty before the start and after the end; then nothing is sent. The lock keeps
  // handleEnd() from closing it between the test and the call.
  if (m_handle) pidfd_send_signal(m_handle.get(), SIGKILL, nullptr, 0);
}

// Returns 0 at once if the program was never started. A listener of the exit signal must not call
// this for its own process: m_finished is set on the same thread, after the listeners return.
int ProcessImpl::wait() {
  krThread::Condition& finished = m_manager.finished();
  const Lock lock(finished.getMutex());
  while (m_started && !m_finished) finished.wait(krUtil::Interval());
  return m_exitCode;
}

Manager::Manager() : m_platform(krOS::createProcessManager()), m_wake(eventfd(0, EFD_CLOEXEC)) {
  if (!m_wake) throw Error(1, "Cannot create semaphore: %S\n", krOS::getLastWin32ErrorMessage());
  krThread::Thread thread([](void* self) { static_cast<Manager*>(self)->watch(); }, this);
  const Error error = thread.start();
  if (error.num() != 0) throw Error(1, "Cannot create ProcessManager thread: %s", error.message());
}

Error Manager::start(Process* handle, const krOS::Filename& folder) {
  ProcessImpl* const process = static_cast<ProcessImpl*>(handle);
  const Lock lock(m_mutex);
  if (process->m_started) return Error(1, "the process was started already");
  const auto launched = m_platform->launch(process->m_arguments, folder);
  if (launched.second.num() != 0) return launched.second;
  process->m_id = launched.first;
  process->m_handle = krOS::Descriptor(pidfd_open(launched.first, 0));
  if (!process->m_handle) {
    const Error error(1, "CreateProcess() failed: %S", krOS::getLastWin32ErrorMessage());
    ::kill(launched.first, SIGKILL);  // nobody could tell of its end
    krOS::waitForProcess(launched.first);
    return error;
  }
  process->m_running = true;
  process->m_started = true;
  // Lets the caller deallocate right after the start: 2 becomes 1, and handleEnd() brings it to 0.
  ++process->m_references;
  m_running.insert(process);
  const std::uint64_t one = 1;
  // Without this, poll would go on with its old list. The insertion comes first, so the list made
  // after waking has the new program.
  m_wake.write(&one, sizeof one);
  return Error();
}

void Manager::deallocate(Process* handle) {
  if (!handle) return;
  ProcessImpl* const process = static_cast<ProcessImpl*>(handle);
  {
    const Lock lock(m_mutex);
    if (--process->m_references > 0) return;
  }
  delete process;
}

void Manager::watch() {
  kr::vector<pollfd> handles;
  kr::vector<ProcessImpl*> processes;
  for (;;) {
    handles.clear();
    processes.clear();
    handles.append({m_wake.get(), POLLIN, 0});
    {
      const Lock lock(m_mutex);
      for (ProcessImpl* process : m_running) {
        handles.append({process->m_handle.get(), POLLIN, 0});
        processes.append(process);
      }
    }
    // Waits without the lock, so that others can start and kill programs meanwhile. The pointers
    // and handles stay good, since this thread alone takes processes out of the table.
    if (poll(handles.data(), handles.size(), -1) < 0) {
      if (errno != EINTR)
        std::printf("WaitForMultipleObjects failed: %s\n",
                    krOS::getLastWin32ErrorMessage().asUTF8());
      continue;
    }
    std::uint64_t count;
    // Reading sets the counter back to 0, or poll would return at once for ever. With nothing to
    // read it would block, hence the test.
    if (handles[0].revents) m_wake.read(&count, sizeof count);
    for (int i = 0; i < processes.size(); ++i)
      if (handles[i + 1].revents) handleEnd(processes[i]);
  }
}

void Manager::handleEnd(ProcessImpl* process) {
  // Stored before m_running falls, so whoever sees that the program has ended finds its code.
  process->m_exitCode = krOS::waitForProcess(process->m_id);
  process->m_running = false;
  {
    const Lock lock(m_mutex);
    process->m_handle.close();
    m_running.eraseMatching(process);
  }
  // No lock is held here, so listeners may start or kill programs.
  process->m_exitSignal.send(process);
  {
    const Lock lock(m_finished.getMutex());
    // Set under the waiters' mutex, or one of them could test it, miss the broadcast and sleep on.
    process->m_finished = true;
    m_finished.broadcast();
  }
  deallocate(process);
}

}  // namespace

ProcessManager& ProcessManager::getInstance() {
  static ProcessManager& manager = *new Manager;  // its thread runs as long as the process
  return manager;
}

Error ProcessManager::doStartAsync(const Arguments& arguments, const krOS::Filename& folder) {
  Process* const process = allocate(arguments);
  const Error error = start(process, folder);
  // After a successful start the table may still hold the object; after a failed one this deletes
  // it.
  deallocate(process);
  return error;
}

kr::pair<long, Error> ProcessManager::doStartSync(const Arguments& arguments,
                                                  const krOS::Filename& folder) {
  Process* const process = allocate(arguments);
  const Error error = start(process, folder);
  const int exitCode = error.num() == 0 ? process->wait() : 0;
  deallocate(process);
  return {exitCode, error};
}

}  // namespace krProcess
