#pragma once

#include <sys/file.h>

#include <cerrno>
#include <chrono>
#include <thread>

#include "krOS/descriptor.h"

namespace krOS {

// Keeps out all others who lock the file, until it is closed. False if one of them still has it
// after that time: a program that was stopped would hold everybody up for ever. Some shares know no
// locks; that is no failure.
inline bool lockFile(const Descriptor& file, std::chrono::seconds longestWait) {
  const auto end = std::chrono::steady_clock::now() + longestWait;
  while (flock(file.get(), LOCK_EX | LOCK_NB) != 0) {
    if (errno != EWOULDBLOCK && errno != EINTR)
      return errno == EINVAL || errno == ENOTSUP || errno == ENOSYS || errno == ENOLCK;
    if (std::chrono::steady_clock::now() > end) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return true;
}

}  // namespace krOS
