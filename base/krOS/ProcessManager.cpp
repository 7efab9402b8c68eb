#include "krOS/ProcessManager.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstdint>

#include "krOS/Environment.h"
#include "krOS/errors.h"
#include "krThread/Thread.h"
#include "krUtil/text.h"

namespace krOS {

using krString::CString;
using krString::IString;
using krUtil::Error;

namespace {

std::atomic<ProcessManager*> sInstance = nullptr;

bool isProgram(const IString& path) {
  const CString name = systemPath(path);
  struct stat info;
  return stat(name.asChar(), &info) == 0 && S_ISREG(info.st_mode) &&
         access(name.asChar(), X_OK) == 0;
}

// The path, or the path with ".exe"; empty when neither is a program.
IString programAt(const IString& path) {
  if (isProgram(path)) return path;
  const IString longer = path + u".exe";
  return isProgram(longer) ? longer : IString();
}

class FileActions {
 public:
  FileActions() { posix_spawn_file_actions_init(&m_actions); }
  ~FileActions() { posix_spawn_file_actions_destroy(&m_actions); }

  void changeFolder(const CString& path) {
    posix_spawn_file_actions_addchdir_np(&m_actions, path.asChar());
  }
  void closeStandardStreams() {
    for (int i = 0; i < 3; ++i)
      posix_spawn_file_actions_addopen(&m_actions, i, "/dev/null", i == 0 ? O_RDONLY : O_WRONLY, 0);
  }
  const posix_spawn_file_actions_t* get() const { return &m_actions; }

 private:
  posix_spawn_file_actions_t m_actions;
};

// A program would otherwise be deaf to the signals that the thread which starts it has blocked, and
// in a pipe go on for ever when nobody reads any more, if we ignore that ourselves.
class UsualSignals {
 public:
  UsualSignals() {
    sigset_t none, pipe;
    sigemptyset(&none);
    sigemptyset(&pipe);
    sigaddset(&pipe, SIGPIPE);
    posix_spawnattr_init(&m_attributes);
    posix_spawnattr_setsigmask(&m_attributes, &none);
    posix_spawnattr_setsigdefault(&m_attributes, &pipe);
    posix_spawnattr_setflags(&m_attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
  }
  ~UsualSignals() { posix_spawnattr_destroy(&m_attributes); }

  const posix_spawnattr_t* get() const { return &m_attributes; }

 private:
  posix_spawnattr_t m_attributes;
};

// Some launchers start us with this signal ignored. The system then keeps no exit codes for us.
void askForExitCodes() {
  struct sigaction action;
  if (sigaction(SIGCHLD, nullptr, &action) == 0 && action.sa_handler == SIG_IGN)
    std::signal(SIGCHLD, SIG_DFL);
}

}  // namespace

ProcessManager& ProcessManager::getInstance() {
  if (ProcessManager* const manager = sInstance) return *manager;
  static ProcessManager& standard = *createProcessManager();
  return standard;
}

void ProcessManager::setInstance(ProcessManager* manager) { sInstance = manager; }

ProcessManagerImpl* createProcessManager() { return new ProcessManagerImpl; }

kr::pair<IString, Error> ProcessManagerImpl::findProgram(const Arguments& arguments) {
  if (arguments.isEmpty()) return {IString(), Error(2, "no executable specified")};
  const IString& name = arguments[0];
  IString found;
  if (name.find(u'/') != IString::npos || name.find(u'\\') != IString::npos) {
    found = programAt(name);
  } else {
    IString path;
    GetEnv(u"PATH", path);
    if (path.isEmpty()) return {IString(), Error(3, "PATH environment variable not set.")};
    const auto folders = krUtil::split(path, u':', true, false);
    if (folders.isEmpty()) return {IString(), Error(3, "PATH environment variable is empty.")};
    for (int i = 0; i < folders.size() && found.isEmpty(); ++i)
      found = programAt(Filename::join(folders[i], name));
  }
  if (found.isEmpty()) return {IString(), Error(3, "%S: program not found.", name)};
  return {found, Error()};
}

kr::pair<int, Error> ProcessManagerImpl::launch(const Arguments& arguments,
                                                const Filename& folder) {
  const auto program = findProgram(arguments);
  if (program.second.num() != 0) return {0, program.second};

  kr::vector<char*> words;
  for (const IString& argument : arguments) words.append(const_cast<char*>(argument.asMultibyte()));
  words.append(nullptr);

  FileActions actions;
  Filename path(program.first);
  if (!folder.isEmpty()) {
    actions.changeFolder(systemPath(folder.getPath()));
    if (!path.isAbsolute()) {  // it was found from our own folder
      Filename here;
      here.getCwd();
      path = Filename(here.getPath(), path.getPath());
    }
  }
  if (!isSharingStreams()) actions.closeStandardStreams();

  askForExitCodes();
  pid_t process = 0;
  const int error = posix_spawn(&process, systemPath(path.getPath()).asChar(), actions.get(),
                                UsualSignals().get(), words.data(), environ);
  if (error != 0) return {0, Error(1, "CreateProcess() failed: %S", getWin32ErrorMessage(error))};
  return {process, Error()};
}

Error ProcessManagerImpl::doStartAsync(const Arguments& arguments, const Filename& folder) {
  const auto process = launch(arguments, folder);
  if (process.second.num() == 0)  // somebody has to wait for it, or it stays in the system's table
    krThread_CreateThread(
        [](void* id) { waitForProcess(static_cast<int>(reinterpret_cast<std::intptr_t>(id))); },
        reinterpret_cast<void*>(static_cast<std::intptr_t>(process.first)));
  return process.second;
}

kr::pair<long, Error> ProcessManagerImpl::doStartSync(const Arguments& arguments,
                                                      const Filename& folder) {
  const auto process = launch(arguments, folder);
  if (process.second.num() != 0) return {0, process.second};
  return {waitForProcess(process.first), Error()};
}

int waitForProcess(int processId) {
  int status = 0;
  pid_t result;
  do {
    result = waitpid(processId, &status, 0);
  } while (result < 0 && errno == EINTR);
  return result == processId && WIFEXITED(status) ? WEXITSTATUS(status) : 255;
}

}  // namespace krOS
