#include "krOS/MappedFile.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

namespace krOS {

namespace {

const std::int64_t kPageSize = sysconf(_SC_PAGESIZE);

// A plain copy would end the process where the file was cut or can't be read. The system's own copy
// only fails there. Some sandboxes forbid the first way, which needs no descriptor.
std::int64_t copyFromMap(const char* from, char* to, std::size_t size) {
  const iovec source{const_cast<char*>(from), size}, target{to, size};
  const std::int64_t count = process_vm_readv(getpid(), &target, 1, &source, 1, 0);
  if (count >= 0 || errno == EFAULT) return count;
  return Descriptor(u"/proc/self/mem", O_RDONLY)
      .readAt(reinterpret_cast<std::intptr_t>(from), to, size);
}

}  // namespace

MappedFile::MappedFile(const Descriptor& file, std::int64_t begin, std::int64_t size) {
  const std::int64_t lead = begin % kPageSize;
  if (size <= 0) return;
  void* const start = mmap(nullptr, lead + size, PROT_READ, MAP_SHARED, file.get(), begin - lead);
  if (start == MAP_FAILED) return;
  m_begin = static_cast<char*>(start) + lead;
  m_size = size;
  char first;
  if (readAt(0, &first, 1) != 1) *this = MappedFile();  // the system forbids both ways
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

std::int64_t MappedFile::readAt(std::int64_t position, void* data, std::size_t count) const {
  if (position < 0 || position >= m_size) return 0;
  const std::size_t wanted = std::min<std::size_t>(count, m_size - position);
  std::size_t done = 0;
  while (done < wanted) {
    const std::int64_t n =
        copyFromMap(m_begin + position + done, static_cast<char*>(data) + done, wanted - done);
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
