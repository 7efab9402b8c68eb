#pragma once

#include "kr/pair.h"
#include "kr/vector.h"
#include "krOS/Filename.h"
#include "krUtil/Error.h"

namespace krOS {

// Starts programs. Element 0 of the arguments names the program; each argument reaches it as it
// is, since no shell is involved. An empty working folder means ours.
class ProcessManager {
 public:
  using Arguments = kr::vector<krString::IString>;

  virtual ~ProcessManager() = default;
  virtual krUtil::Error doStartAsync(const Arguments& arguments, const Filename& folder) = 0;
  virtual kr::pair<long, krUtil::Error> doStartSync(const Arguments& arguments,
                                                    const Filename& folder) = 0;

  krUtil::Error startAsync(const Arguments& arguments, const Filename& folder) {
    return doStartAsync(arguments, folder);
  }
  // The exit code: 255 for a program that a signal ended, 0 for one that could not start.
  kr::pair<long, krUtil::Error> startSync(const Arguments& arguments, const Filename& folder) {
    return doStartSync(arguments, folder);
  }

  // Whether programs get our standard input, output and error (true at first), or none.
  bool isSharingStreams() const { return m_sharingStreams; }
  void setSharingStreams(bool share) { m_sharingStreams = share; }

  static ProcessManager& getInstance();              // a ProcessManagerImpl unless set
  static void setInstance(ProcessManager* manager);  // which must live on; null: the first again

 private:
  bool m_sharingStreams = true;
};

class ProcessManagerImpl : public ProcessManager {
 public:
  krUtil::Error doStartAsync(const Arguments& arguments, const Filename& folder) override;
  kr::pair<long, krUtil::Error> doStartSync(const Arguments& arguments,
                                            const Filename& folder) override;

  // The path of the program that the arguments name. Code 2: no arguments; code 3: not found.
  virtual kr::pair<krString::IString, krUtil::Error> findProgram(const Arguments& arguments);
  // The process id. The caller has to wait for the process (waitForProcess).
  virtual kr::pair<int, krUtil::Error> launch(const Arguments& arguments, const Filename& folder);
};

ProcessManagerImpl* createProcessManager();  // the caller owns it

// Waits for the end of a process that we launched and returns its exit code, 255 after a signal.
int waitForProcess(int processId);

}  // namespace krOS
