/*
 * Reads the user's applications from .app files, matches them with processes, starts them, and
 * serves them to C callers by handle. The C functions at the end read the folder anew when they
 * look for applications, and handleOf enters what they find in a table shared by the whole
 * process. Later calls turn a handle back into its entry, without the files. Entries are added
 * under a mutex and not changed or removed, so the strings handed out stay valid.
 */
#include "tdxHub/Applications.h"

#include <fcntl.h>
#include <spawn.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <deque>
#include <fstream>
#include <mutex>

namespace tdxHub {
namespace {

namespace fs = std::filesystem;

// Missing or unreadable parts stay 0: "1.2" gives 1, 2, 0, 0, and "1.x.3" stops after the 1. A
// fifth part is ignored.
std::array<std::uint32_t, 4> parseVersion(std::string_view text) {
  std::array<std::uint32_t, 4> version{};
  const char *at = text.data(), *end = at + text.size();
  for (std::uint32_t& number : version) {
    at = std::from_chars(at, end, number).ptr;
    if (at == end || *at++ != '.') break;
  }
  return version;
}

Application readApplication(const fs::path& file) {
  Application application;
  std::ifstream stream(file);
  for (std::string line; std::getline(stream, line);) {
    // Files with Windows line ends would otherwise keep the '\r' in their values.
    if (line.ends_with('\r')) line.pop_back();
    // Cuts at the first '=', so a value may contain others. If a key is repeated, the last one
    // counts.
    const std::string value = line.substr(line.find('=') + 1);
    if (line.starts_with("name=")) application.name = value;
    if (line.starts_with("path=")) application.path = value;
    if (line.starts_with("version=")) application.version = parseVersion(value);
  }
  return application;
}

// A new process goes on when the terminal or the pipes of the one that starts it are gone.
struct Detachment {
  Detachment() {
    posix_spawnattr_init(&attributes);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSID);
    posix_spawn_file_actions_init(&streams);
    // The open has to come first, as the two below duplicate it.
    posix_spawn_file_actions_addopen(&streams, STDIN_FILENO, "/dev/null", O_RDWR, 0);
    posix_spawn_file_actions_adddup2(&streams, STDIN_FILENO, STDOUT_FILENO);
    posix_spawn_file_actions_adddup2(&streams, STDIN_FILENO, STDERR_FILENO);
  }
  ~Detachment() {
    posix_spawn_file_actions_destroy(&streams);
    posix_spawnattr_destroy(&attributes);
  }
  // A copy would destroy the same attributes twice.
  Detachment(const Detachment&) = delete;

  posix_spawnattr_t attributes;
  posix_spawn_file_actions_t streams;
};

// Starts with a nameless entry at index 0, which stands for unknown handles. A deque leaves
// references to its elements valid when it grows at the end; a vector would not.
struct Entries {
  std::mutex mutex;
  std::deque<Application> all{Application()};
};

// Not destroyed at exit, so names handed out can still be read by code that runs then.
Entries& entries() {
  static auto& sEntries = *new Entries;
  return sEntries;
}

}  // namespace

// An update puts another file in the place of the one that a process goes on running.
bool Application::isRunBy(pid_t process) const {
  const fs::path running = "/proc/" + std::to_string(process) + "/exe";
  std::error_code error;
  // Compares the files themselves, so links and different spellings of a path don't matter.
  if (fs::equivalent(path, running, error)) return true;
  constexpr std::string_view kReplaced = " (deleted)";
  // Once the file is replaced, Linux shows the link as "/opt/a/run (deleted)", and the path is
  // what remains to compare. If the link can't be read, the string is empty and nothing matches.
  std::string file = fs::read_symlink(running, error);
  if (file.ends_with(kReplaced)) file.resize(file.size() - kReplaced.size());
  return !file.empty() && file == fs::weakly_canonical(path, error);
}

pid_t Application::start(std::span<const char* const> arguments,
                         std::span<const char* const> environment) const {
  std::vector<const char*> words{path.c_str()};
  words.insert(words.end(), arguments.begin(), arguments.end());
  words.push_back(nullptr);

  std::vector<const char*> variables(environment.begin(), environment.end());
  for (char** inherited = environ; *inherited; ++inherited) {
    // The key includes the '=', so a given "HOME=/x" replaces the inherited HOME but not HOMEDIR.
    const std::string_view text = *inherited, key = text.substr(0, text.find('=') + 1);
    const auto replacesIt = [&](std::string_view given) { return given.starts_with(key); };
    if (std::ranges::none_of(environment, replacesIt)) variables.push_back(*inherited);
  }
  variables.push_back(nullptr);

  const Detachment detachment;
  pid_t process = -1;
  // Returns the error number itself instead of setting errno. The process has its own session but
  // is still a child of this one.
  const int error =
      posix_spawn(&process, path.c_str(), &detachment.streams, &detachment.attributes,
                  const_cast<char**>(words.data()), const_cast<char**>(variables.data()));
  return error ? -1 : process;
}

// Relative settings are ignored. With no absolute one the result is empty, and reading it gives no
// applications.
fs::path applicationsFolder() {
  const char *settings = std::getenv("XDG_CONFIG_HOME"), *home = std::getenv("HOME");
  if (settings && *settings == '/') return fs::path(settings) / "tdxhub";
  return home && *home == '/' ? fs::path(home) / ".config/tdxhub" : fs::path();
}

std::vector<Application> readApplications(const fs::path& folder) {
  std::vector<fs::path> files;
  std::error_code error, unreadable;
  // With error codes, a missing folder ends the loop instead of throwing.
  for (fs::directory_iterator file(folder, error), end; file != end; file.increment(error))
    if (file->path().extension() == ".app" && file->is_regular_file(unreadable))
      files.push_back(file->path());
  // Directories come in no fixed order. Sorting also decides which application applicationOf finds
  // first when several match.
  std::ranges::sort(files);

  std::vector<Application> applications;
  for (const fs::path& file : files)
    if (Application read = readApplication(file); !read.name.empty() && read.path.starts_with('/'))
      applications.push_back(std::move(read));
  return applications;
}

Application applicationOf(pid_t process, const fs::path& folder) {
  for (const Application& application : readApplications(folder))
    if (application.isRunBy(process)) return application;
  return {};
}

// Handles start at 1, since index 0 is the nameless entry. The version is part of the comparison,
// so an updated application gets a new handle while the old one keeps its entry.
TdxHandle handleOf(const Application& application) {
  if (application.name.empty()) return -1;
  auto& [mutex, all] = entries();
  std::lock_guard lock(mutex);
  const std::size_t index = std::ranges::find(all, application) - all.begin();
  if (index == all.size()) all.push_back(application);
  return TdxHandle(index);
}

const Application& applicationNamedBy(TdxHandle handle) {
  auto& [mutex, all] = entries();
  std::lock_guard lock(mutex);
  // The reference outlives the lock, which guards the lookup alone.
  return all[handle > 0 && handle < std::ssize(all) ? handle : 0];
}

}  // namespace tdxHub

using tdxHub::applicationNamedBy;

const char* TdxHub_AppInfo_getName(TdxHandle info) { return applicationNamedBy(info).name.c_str(); }

const char* TdxHub_AppInfo_getExecutablePath(TdxHandle info) {
  return applicationNamedBy(info).path.c_str();
}

int TdxHub_AppInfo_isInstalled(TdxHandle info) {
  const std::string& path = applicationNamedBy(info).path;
  std::error_code error;
  // Access alone would also accept a directory that can be searched.
  return std::filesystem::is_regular_file(path, error) && access(path.c_str(), X_OK) == 0;
}

int TdxHub_AppInfo_getArchitecture(TdxHandle) { return 1; }

void TdxHub_AppInfo_getNumericVersion(TdxHandle info, std::uint32_t* numbers, int count) {
  // Writes at most four numbers and leaves the rest of a longer array as it was.
  std::copy_n(applicationNamedBy(info).version.begin(), std::clamp(count, 0, 4), numbers);
}

// Returns how many there are, not how many were written: with 5 applications and a capacity of 3,
// it fills 3 and returns 5. A null array just asks for the number.
int TdxHub_AppDir_getAllInfos(TdxHandle* infos, int capacity) {
  const auto applications = tdxHub::readApplications(tdxHub::applicationsFolder());
  const int count = int(applications.size());
  for (int i = 0; infos && i < std::min(count, capacity); ++i) infos[i] = handleOf(applications[i]);
  return count;
}

TdxHandle TdxHub_AppProcess_getLocalAppInfo() {
  return handleOf(tdxHub::applicationOf(getpid(), tdxHub::applicationsFolder()));
}

// If no application matches, the handle is -1 and the name is empty, not null.
const char* TdxHub_AppProcess_getLocalAppName() {
  return TdxHub_AppInfo_getName(TdxHub_AppProcess_getLocalAppInfo());
}
