#include "support/application/MachineFacts.h"

#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <set>
#include <string>

namespace krSupport::machine {

using krString::IString;
using std::filesystem::path;

namespace {

// What follows the separator in a line like `model name : X` or `NAME="X"`.
std::string valueOf(const std::string& line, char separator) {
  constexpr const char* kWrapping = " \t\"'";
  const std::size_t first = line.find_first_not_of(kWrapping, line.find(separator) + 1);
  if (first == line.npos) return {};
  return line.substr(first, line.find_last_not_of(kWrapping) + 1 - first);
}

}  // namespace

ScreenSize screenSize(const char* root) {
  std::error_code ignored;
  std::set<path> outputs;
  for (const auto& entry :
       std::filesystem::directory_iterator(path(root) / "sys/class/drm", ignored))
    outputs.insert(entry.path());
  for (const path& output : outputs) {
    std::string status;
    std::ifstream(output / "status") >> status;
    if (status != "connected") continue;
    ScreenSize size;
    char times;  // the modes read like 1920x1080
    if (std::ifstream(output / "modes") >> size.width >> times >> size.height) return size;
  }
  return {};
}

IString processorNames(const char* root) {
  std::ifstream file(path(root) / "proc/cpuinfo");
  std::map<std::string, std::string> nameOfSocket;
  std::string name;
  for (std::string line; std::getline(file, line);) {  // a block for each core, the name first
    if (line.starts_with("model name")) name = valueOf(line, ':');
    if (line.starts_with("physical id")) nameOfSocket[valueOf(line, ':')] = name;
  }
  std::string names;
  for (const auto& socket : nameOfSocket) names += (names.empty() ? "" : " | ") + socket.second;
  return IString((names.empty() ? name : names).c_str(), krString::kUTF8);
}

IString systemName(const char* root) {
  for (const char* place : {"etc/os-release", "usr/lib/os-release"}) {
    std::ifstream file(path(root) / place);
    for (std::string line; std::getline(file, line);)
      if (line.starts_with("PRETTY_NAME=")) return {valueOf(line, '=').c_str(), krString::kUTF8};
  }
  return {};
}

ProcessMemory processMemory(const char* root) {
  std::uint64_t total, resident, shared, text, libraries, data;  // in pages
  std::ifstream file(path(root) / "proc/self/statm");
  if (!(file >> total >> resident >> shared >> text >> libraries >> data)) return {};
  const std::uint64_t pageKB = sysconf(_SC_PAGESIZE) / 1024;
  return {resident * pageKB, data * pageKB};
}

}  // namespace krSupport::machine
