#pragma once

#include <vector>

#include "Components/NacreneExt/platform.h"

namespace NacreneExt {

// A stream in memory that grows as it is written. Reading and writing share one position.
class VQCMemStream : public core::io::IDataStream {
 public:
  using teStreamPosition = core::io::teStreamPosition;

  // These go to the start and give the buffer a length; data beyond it is dropped.
  bool open() override;
  bool openForWrite() override { return open(); }
  bool open(std::size_t length);
  bool open(void* data, std::size_t size);  // takes over a block from malloc

  bool openForRead() override { return true; }
  bool closeForRead() override { return true; }
  bool closeForWrite() override { return true; }
  bool close() override { return true; }
  bool truncate() override { return true; }
  bool commit(const void*, std::size_t) override { return true; }  // writes nothing
  bool availableToWrite() const override { return true; }
  bool availableToRead() const override { return m_position < m_dataSize; }

  std::size_t read(void* buffer, std::size_t size) override;
  bool fill(void* buffer, std::size_t size) override;  // from the first byte, without moving
  std::size_t write(const void* data, std::size_t size) override;

  std::int64_t rseek(std::int64_t offset, teStreamPosition whence) override;
  std::int64_t rfind(std::int64_t offset, teStreamPosition whence) override;
  std::int64_t wseek(std::int64_t offset, teStreamPosition whence) override;
  std::int64_t wfind(std::int64_t offset, teStreamPosition whence) override;

  const char* data() const { return m_buffer.data(); }
  std::uint64_t dataSize() const { return m_dataSize; }  // the furthest end of any write

  // Empties the stream. The whole buffer, which may be longer than dataSize(), in a block that the
  // caller frees with free(); null if there is no buffer or no memory.
  void* releaseBufferToCaller();

 private:
  std::int64_t target(std::int64_t offset, teStreamPosition whence) const;
  void growTo(std::size_t length);

  std::vector<char> m_buffer;
  std::int64_t m_dataSize = 0;  // never above the buffer's length
  std::int64_t m_position = 0;
};

}  // namespace NacreneExt
