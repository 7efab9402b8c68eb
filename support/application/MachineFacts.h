#pragma once

#include <cstdint>

#include "krString/IString.h"

// What the system's own files tell about the machine, read anew at each call. What they don't tell
// is empty or 0. Tests give a `root` of their own in place of "/".
namespace krSupport::machine {

struct ScreenSize {
  int width = 0, height = 0;
};
// The preferred mode of the first connected output.
ScreenSize screenSize(const char* root = "/");

krString::IString processorNames(const char* root = "/");  // one for each socket, joined by " | "
krString::IString systemName(const char* root = "/");

struct ProcessMemory {
  std::uint64_t residentKB = 0;
  std::uint64_t dataKB = 0;  // heap and stacks, whether resident or not
};
ProcessMemory processMemory(const char* root = "/");

}  // namespace krSupport::machine
