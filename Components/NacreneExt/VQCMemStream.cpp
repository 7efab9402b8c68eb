/*
 * Implements a byte stream over a vector whose length may exceed the data in it. The reading moves
 * keep the shared position within the data, while the writing moves may pass its end. Those then
 * lengthen the buffer but leave it to write() to count the new bytes as data.
 */
#include "Components/NacreneExt/VQCMemStream.h"

#include <algorithm>
#include <cstdlib>

namespace NacreneExt {
namespace {

constexpr std::size_t kFirstLength = 8192;

bool isKnown(core::io::teStreamPosition whence) {
  return whence >= core::io::fromStart && whence <= core::io::fromEnd;
}

}  // namespace

bool VQCMemStream::open() { return open(kFirstLength); }

bool VQCMemStream::open(std::size_t length) {
  m_buffer.resize(length);
  // Five bytes of data become four after open(4), while a longer buffer keeps all five.
  m_dataSize = std::min(m_dataSize, std::ssize(m_buffer));
  m_position = 0;
  return true;
}

bool VQCMemStream::open(void* data, std::size_t size) {
  open(size);
  std::copy_n(static_cast<const char*>(data), size, m_buffer.begin());
  std::free(data);
  m_dataSize = size;
  return true;
}

std::size_t VQCMemStream::read(void* buffer, std::size_t size) {
  if (!buffer || !availableToRead()) return 0;
  const std::size_t count = std::min<std::size_t>(m_dataSize - m_position, size);
  std::copy_n(m_buffer.begin() + m_position, count, static_cast<char*>(buffer));
  m_position += count;
  return count;
}

bool VQCMemStream::fill(void* buffer, std::size_t size) {
  if (!buffer || dataSize() < size) return false;
  std::copy_n(m_buffer.begin(), size, static_cast<char*>(buffer));
  return true;
}

std::size_t VQCMemStream::write(const void* data, std::size_t size) {
  // Growing fills with zeros, so bytes skipped by a move beyond the end read as 0.
  growTo(m_position + size);
  std::copy_n(static_cast<const char*>(data), size, m_buffer.begin() + m_position);
  m_position += size;
  m_dataSize = std::max(m_dataSize, m_position);
  return size;
}

std::int64_t VQCMemStream::rseek(std::int64_t offset, teStreamPosition whence) {
  return m_position = std::clamp<std::int64_t>(target(offset, whence), 0, m_dataSize);
}

std::int64_t VQCMemStream::rfind(std::int64_t offset, teStreamPosition whence) {
  const std::int64_t to = target(offset, whence);
  // Unlike rseek(), which clamps, this stays put when the target is outside: with 10 bytes, 100
  // leaves the position alone.
  if (isKnown(whence) && to >= 0 && to <= m_dataSize) m_position = to;
  return m_position;
}

std::int64_t VQCMemStream::wseek(std::int64_t offset, teStreamPosition whence) {
  if (isKnown(whence)) m_position = std::max<std::int64_t>(target(offset, whence), 0);
  growTo(m_position);
  return m_position;
}

std::int64_t VQCMemStream::wfind(std::int64_t offset, teStreamPosition whence) {
  // Only a negative target is refused here; an unknown `whence` gets through and is ignored by
  // wseek().
  return target(offset, whence) < 0 ? m_position : wseek(offset, whence);
}

void* VQCMemStream::releaseBufferToCaller() {
  void* block = m_buffer.empty() ? nullptr : std::malloc(m_buffer.size());
  if (!block) return nullptr;
  // Copies the full buffer, so the block has room for all that dataSize() promises.
  std::ranges::copy(m_buffer, static_cast<char*>(block));
  m_buffer = std::vector<char>();
  m_dataSize = m_position = 0;
  return block;
}

std::int64_t VQCMemStream::target(std::int64_t offset, teStreamPosition whence) const {
  if (whence == core::io::fromCurrent) return m_position + offset;
  // An unknown `whence` counts from the start, which is how rseek() treats it.
  return whence == core::io::fromEnd ? m_dataSize + offset : offset;
}

void VQCMemStream::growTo(std::size_t length) {
  if (length > m_buffer.size()) m_buffer.resize(length);
}

}  // namespace NacreneExt
