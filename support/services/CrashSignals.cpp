// The thread that crashes may hold any lock, the heap's included, so the handler neither locks nor
// allocates. It notes what happened, wakes a thread that was made beforehand, and waits for that
// only so long, in case it runs into such a lock.

#include "support/services/CrashSignals.h"

#include <execinfo.h>
#include <poll.h>
#include <semaphore.h>
#include <sys/mman.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <thread>

namespace krSupport {
namespace {

constexpr int kSignals[] = {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT, SIGINT};
constexpr int kPatienceMilliseconds = 5000;
constexpr int kPollMilliseconds = 10;
constexpr std::size_t kHandlerStackBytes = 256 << 10;  // ample for unwinding

std::atomic<void (*)(const CrashInfo&)> sReport = nullptr;
std::atomic<pid_t> sReporterProcess = 0;  // a forked child has the handler, but not the thread
std::atomic<bool> sReportingStarted = false, sReportingDone = false;
sem_t sCrashed;
CrashInfo sCrash;

void waitAndReport() {
  while (sem_wait(&sCrashed) != 0) continue;
  sReport.load()(sCrash);
  sReportingDone = true;
}

[[noreturn]] void endBy(int signal) {
  if (signal != SIGINT) {
    std::signal(signal, SIG_DFL);
    sigset_t only;
    sigemptyset(&only);
    sigaddset(&only, signal);
    pthread_sigmask(SIG_UNBLOCK, &only, nullptr);
    std::raise(signal);
  }
  _exit(signal);
}

// A thread that crashes second waits too: threads that share work tend to crash together.
void handleCrash(int signal) {
  if (getpid() != sReporterProcess) endBy(signal);
  if (!sReportingStarted.exchange(true)) {
    sCrash.signal = signal;
    sCrash.depth = backtrace(sCrash.callStack.data(), int(sCrash.callStack.size()));
    sem_post(&sCrashed);
  }
  for (int waited = 0; waited < kPatienceMilliseconds && !sReportingDone;
       waited += kPollMilliseconds)
    poll(nullptr, 0, kPollMilliseconds);
  endBy(signal);
}

// It blocks all signals, so that it is never the one to handle the crash.
void startReporter() {
  void* frame;
  backtrace(&frame, 1);  // the first call loads a library
  sem_init(&sCrashed, 0, 0);
  sigset_t all, before;
  sigfillset(&all);
  pthread_sigmask(SIG_SETMASK, &all, &before);
  try {
    std::thread(waitAndReport).detach();
    sReporterProcess = getpid();
  } catch (const std::system_error&) {
    // Crashes then end the process without a report.
  }
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
}

void provideHandlerStack() {
  stack_t stack{};
  if (sigaltstack(nullptr, &stack) != 0 || !(stack.ss_flags & SS_DISABLE)) return;
  stack.ss_size = kHandlerStackBytes;
  stack.ss_flags = 0;
  stack.ss_sp =
      mmap(nullptr, stack.ss_size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (stack.ss_sp != MAP_FAILED) sigaltstack(&stack, nullptr);
}

}  // namespace

void reportCrashesTo(void (*report)(const CrashInfo&)) {
  sReport = report;
  if (getpid() != sReporterProcess) startReporter();
  provideHandlerStack();

  struct sigaction action {};
  action.sa_handler = handleCrash;
  action.sa_flags = SA_ONSTACK;
  sigfillset(&action.sa_mask);
  for (const int signal : kSignals) sigaction(signal, &action, nullptr);
}

}  // namespace krSupport
