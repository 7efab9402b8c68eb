#pragma once

#include <cstdio>
#include <vector>

#include "Components/NacreneExt/platform.h"

namespace NacreneExt {

// A file as a stream for assets. A failed read or write is reported and thrown as
// core::IOException; so is one on a closed stream.
class FileDataStream : public core::io::IDataStream {
 public:
  using teStreamPosition = core::io::teStreamPosition;

  static constexpr std::size_t kUsualBufferSize = 4096;

  // `mode` is that of fopen. Without a buffer size every write goes straight to the file.
  FileDataStream(const char16_t* fileName, const char16_t* mode, std::size_t bufferSize);
  ~FileDataStream() override { close(); }
  FileDataStream(const FileDataStream&) = delete;
  FileDataStream& operator=(const FileDataStream&) = delete;

  bool open() override { return openAs(m_mode); }
  bool openForRead() override { return open(); }
  bool openForWrite() override { return open(); }
  bool close() override;  // false if the last bytes couldn't be written; closed in any case
  bool closeForRead() override { return close(); }
  bool closeForWrite() override { return close(); }

  bool availableToRead() const override { return m_file && !std::feof(m_file); }
  bool availableToWrite() const override { return m_file; }

  std::size_t read(void* buffer, std::size_t size) override;
  bool fill(void* buffer, std::size_t size) override;  // throws core::NotImplementedException
  std::size_t write(const void* data, std::size_t size) override;
  bool commit(const void* data, std::size_t size) override;  // writes and flushes
  bool truncate() override;                                  // at the position

  // -1 while the stream is closed.
  std::int64_t rseek(std::int64_t offset, teStreamPosition whence) override;
  std::int64_t rfind(std::int64_t offset, teStreamPosition whence) override {
    return rseek(offset, whence);
  }
  std::int64_t wseek(std::int64_t offset, teStreamPosition whence) override {
    return rseek(offset, whence);
  }
  std::int64_t wfind(std::int64_t offset, teStreamPosition whence) override {
    return rseek(offset, whence);
  }

  // Closes the file, and opens it again at the same byte.
  bool detachFromRead(core::io::IDataAttachment* attachment) override;
  bool reattachToRead(core::io::IDataAttachment* attachment) override;

 private:
  bool openAs(const core::string::UTF8String& mode);
  bool detach();
  bool reattach();

  std::FILE* m_file = nullptr;
  std::int64_t m_savedPosition = -1;  // while detached
  std::vector<char> m_buffer;
  const krString::IString m_fileName;
  const core::string::UTF8String m_mode;
};

}  // namespace NacreneExt
