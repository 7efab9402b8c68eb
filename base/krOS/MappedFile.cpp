#include "krOS/MappedFile.h"

#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <utility>

namespace krOS {

namespace {

const std::int64_t kPageSize = sysconf(_SC_PAGESIZE);

}  // namespace

MappedFile::MappedFile(const Descriptor& file, std::int64_t begin, std::int64_t size) {
  const std::int64_t lead = begin % kPageSize;
  if (size <= 0) return;
  void* const start = mmap(nullptr, lead + size, PROT_READ, MAP_SHARED, file.get(), begin - lead);
  if (start == MAP_FAILED) return;
  m_begin = static_cast<char*>(start) + lead;
  m_size = size;
  char first;
  if (readAt(0, &first, 1) != 1) *this = MappedFile();  // some sandboxes forbid the call below
}

MappedFile::MappedFile(MappedFile&& other) noexcept
    : m_begin(std::exchange(other.m_begin, nullptr)), m_size(std::exchange(other.m_size, 0)) {}

MappedFile& MappedFile::operator=(MappedFile&& other) noexcept {
  std::swap(m_begin, other.m_begin);
  std::swap(m_size, other.m_size);
  return *this;
}

MappedFile::~MappedFile() {
  if (!m_begin) return;
  const std::int64_t lead = reinterpret_cast<std::intptr_t>(m_begin) % kPageSize;
  munmap(m_begin - lead, lead + m_size);
}

// A plain copy would end the process where the file was cut or can't be read. The system's own copy
// only fails there.
std::int64_t MappedFile::readAt(std::int64_t position, void* data, std::size_t count) const {
  if (position < 0 || position >= m_size) return 0;
  const std::size_t wanted = std::min<std::size_t>(count, m_size - position);
  std::size_t done = 0;
  while (done < wanted) {
    const iovec to{static_cast<char*>(data) + done, wanted - done};
    const iovec from{m_begin + position + done, wanted - done};
    const ssize_t n = process_vm_readv(getpid(), &to, 1, &from, 1, 0);
    if (n <= 0) return -1;
    done += n;
  }
  return static_cast<std::int64_t>(done);
}

// Each file gets the lowest free number.
MappedFile mapIfManyAreOpen(Descriptor& file, std::int64_t begin, std::int64_t size) {
  rlimit most;
  if (!file || getrlimit(RLIMIT_NOFILE, &most) != 0 || rlim_t(file.get()) < most.rlim_cur / 4)
    return {};
  MappedFile map(file, begin, size);
  if (map) file.close();
  return map;
}

}  // namespace krOS
