#pragma once

#include "krOS/ProcessManager.h"
#include "krRTB/Signal.h"

namespace krProcess {

// A program that was started or will be. ProcessManager makes it and takes it back.
class Process {
 public:
  using ExitSignal = krRTB::SignalArg<Process*>;

  virtual ~Process() = default;
  virtual bool isRunning() = 0;
  virtual const kr::vector<krString::IString>& getArguments() = 0;
  virtual int getExitCode() = 0;  // 0 until the end, 255 if a signal ended it

  // Sent once, by the thread that watches all programs: slots must be quick and must not wait for
  // another program. They are connected before the start.
  virtual ExitSignal& getExitSignal() = 0;
  virtual const ExitSignal& getExitSignal() const = 0;

  virtual void kill() = 0;
  virtual int wait() = 0;  // for the end; returns the exit code, at once if it never started
};

// Starts programs and watches them until they end. Safe to use from several threads.
class ProcessManager : public krOS::ProcessManager {
 public:
  static ProcessManager& getInstance();  // throws krUtil::Error if there is no thread for it

  Process* allocate(const Arguments& arguments) { return doAllocate(arguments); }

  krUtil::Error doStartAsync(const Arguments& arguments, const krOS::Filename& folder) override;
  kr::pair<long, krUtil::Error> doStartSync(const Arguments& arguments,
                                            const krOS::Filename& folder) override;
  virtual krUtil::Error start(Process* process, const krOS::Filename& folder) = 0;  // once
  virtual void deallocate(Process* process) = 0;  // the program may go on

 protected:
  virtual Process* doAllocate(const Arguments& arguments) = 0;
};

}  // namespace krProcess
