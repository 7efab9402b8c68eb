#pragma once

#include <cstddef>
#include <cstdint>

// What assets are written to and read from. The caller implements the streams.
namespace tremvale::platform::core::io {

enum teStreamPosition : int { fromStart = 0, fromCurrent = 1, fromEnd = 2 };

// Somebody who must agree before a stream lets go of its file or takes it up again.
struct IDataAttachment {
  virtual ~IDataAttachment() = default;
  virtual bool mayDetach() = 0;
  virtual bool mayReattach() = 0;
  virtual void detached(bool succeeded) = 0;
  virtual void reattached(bool succeeded) = 0;
};

struct IDataReader {
  virtual ~IDataReader() = default;
  virtual bool openForRead() = 0;
  virtual bool closeForRead() = 0;
  virtual bool availableToRead() const = 0;
  virtual std::size_t read(void* buffer, std::size_t size) = 0;  // 0 only at the end
  virtual bool fill(void* buffer, std::size_t size) = 0;
  // A stream without a file has nothing to let go of: only the attachment can refuse.
  virtual bool detachFromRead(IDataAttachment* attachment);
  virtual bool reattachToRead(IDataAttachment* attachment);
};

// All four return the new position. A seek stops at the stream's ends, a find that would pass them
// doesn't move.
struct IDataReadStream : IDataReader {
  virtual std::int64_t rseek(std::int64_t offset, teStreamPosition whence) = 0;
  virtual std::int64_t rfind(std::int64_t offset, teStreamPosition whence) = 0;
};

struct IDataWriter {
  virtual ~IDataWriter() = default;
  virtual bool openForWrite() = 0;
  virtual bool closeForWrite() = 0;
  virtual bool availableToWrite() const = 0;
  virtual std::size_t write(const void* data, std::size_t size) = 0;
  virtual bool commit(const void* data, std::size_t size) = 0;
};

struct IDataWriteStream : IDataWriter {
  virtual std::int64_t wseek(std::int64_t offset, teStreamPosition whence) = 0;
  virtual std::int64_t wfind(std::int64_t offset, teStreamPosition whence) = 0;
};

struct IDataStream : IDataReadStream, IDataWriteStream {
  virtual bool open() = 0;
  virtual bool close() = 0;
  virtual bool truncate() = 0;
};

}  // namespace tremvale::platform::core::io
