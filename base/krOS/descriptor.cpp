/*
 * Wraps a file number that has one owner at a time and closes it in the end. Reading and writing
 * go through repeat(), which carries on after short transfers and interruptions, so callers
 * needn't loop. Moving or releasing leaves -1 behind, which stands for no file.
 */
#include "krOS/descriptor.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <utility>

#include "krOS/Filename.h"

namespace krOS {

namespace {

constexpr std::size_t kMostAtOnce = 1 << 30;  // the system moves less than 2 GB in one call

// Calls transfer(done, count) until everything is moved, it returns 0, or it fails.
template <class Transfer>
std::size_t repeat(std::size_t count, bool& failed, Transfer transfer) {
  std::size_t done = 0;
  while (done < count) {
    const ssize_t n = transfer(done, std::min(count - done, kMostAtOnce));
    // An interrupted call has moved nothing, so the same piece is asked for again.
    if (n < 0 && errno == EINTR) continue;
    failed = n < 0;
    if (n <= 0) break;
    done += n;
  }
  return done;
}

}  // namespace

Descriptor::Descriptor(const krString::IString& path, int flags, int mode) {
  const krString::CString name = systemPath(path);
  if (name.isEmpty()) errno = ENOENT;
  m_number = name.isEmpty() ? -1 : ::open(name.asChar(), flags | O_CLOEXEC, mode);
}

Descriptor& Descriptor::operator=(Descriptor&& other) noexcept {
  if (this == &other) return *this;
  // The old file has to be closed before its number is overwritten, or it would stay open.
  close();
  m_number = other.release();
  return *this;
}

int Descriptor::release() { return std::exchange(m_number, -1); }

// The number is given up before the system call, so even a failed close is not tried again, when
// the number might already belong to another file. Without a file this succeeds.
bool Descriptor::close() { return m_number < 0 || ::close(release()) == 0; }

std::int64_t Descriptor::read(void* data, std::size_t count) const {
  bool failed = false;
  const std::size_t done = repeat(count, failed, [&](std::size_t at, std::size_t n) {
    return ::read(m_number, static_cast<char*>(data) + at, n);
  });
  return failed ? -1 : static_cast<std::int64_t>(done);
}

// Leaves the file's own position alone, unlike read().
std::int64_t Descriptor::readAt(std::int64_t position, void* data, std::size_t count) const {
  bool failed = false;
  const std::size_t done = repeat(count, failed, [&](std::size_t at, std::size_t n) {
    return ::pread(m_number, static_cast<char*>(data) + at, n, position + at);
  });
  return failed ? -1 : static_cast<std::int64_t>(done);
}

std::size_t Descriptor::write(const void* data, std::size_t count) const {
  bool failed = false;
  return repeat(count, failed, [&](std::size_t at, std::size_t n) {
    return ::write(m_number, static_cast<const char*>(data) + at, n);
  });
}

bool Descriptor::copyTo(const Descriptor& target) const {
  constexpr std::int64_t kStep = 1 << 20;
  const std::unique_ptr<char[]> buffer(new char[kStep]);
  // A full step means that more may follow. A file of exactly 1 MiB takes a second read, which
  // gets 0 bytes and ends the loop.
  for (std::int64_t n = kStep; n == kStep;) {
    n = read(buffer.get(), kStep);
    if (n < 0 || target.write(buffer.get(), n) != static_cast<std::size_t>(n)) return false;
  }
  return true;
}

}  // namespace krOS
