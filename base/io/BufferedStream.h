#pragma once

#include <cstdint>
#include <memory>

#include "krOS/IOStream.h"
#include "krOS/descriptor.h"
#include "krString/CString.h"
#include "krString/IString.h"

class ioPackageFileEntry;

namespace io {
class InputLayer;
class OutputLayer;
}  // namespace io

// What reading and writing streams have in common.
//
// A checksum and a compression layer can be switched on for a part of the stream: the checksum
// first, the compression above it, and off in the reverse order. A layer's data is a run of blocks
// that ends by itself, so that the stream can go on behind it.
class ioBufferedStream {
 public:
  enum Status {
    kGood = 0,
    kCannotOpen = 1,
    kEndOfData = 2,  // more was asked for than there is
    kIOError = 4,
    kDiskFull = 5,
    kBadCompression = 6,
    kBadChecksum = 7
  };

  virtual ~ioBufferedStream() = default;
  ioBufferedStream(const ioBufferedStream&) = delete;
  ioBufferedStream& operator=(const ioBufferedStream&) = delete;

  virtual std::int64_t tell() const = 0;         // -1 unless open
  virtual bool seek(std::int64_t position) = 0;  // negative: the end. Not while a layer is on.
  virtual void checksum(bool on) = 0;
  virtual void compress(bool on) = 0;
  virtual void close() = 0;

  // The first failure stays; after it nothing more is read or written.
  int getStatus() const { return m_status; }
  virtual void resetStatus() { m_status = kGood; }

  static std::int64_t fileSize(const krString::IString& path);  // 0 for none

 protected:
  ioBufferedStream() = default;
  void fail(Status status) {
    if (m_status == kGood) m_status = status;
  }

  int m_status = kGood;
};

class ioBufferedStreamInput : public ioBufferedStream {
 public:
  ioBufferedStreamInput();
  ~ioBufferedStreamInput() override;

  void openFile(const krString::IString& path);
  void openFile(krOS::Descriptor file);  // which is open already; it is read from its start
  // The entry's original bytes. The package file may be closed meanwhile.
  void openPackageFileEntry(const ioPackageFileEntry* entry);
  // Takes no more from the other stream than it is asked for. That one must live on.
  void openStream(krOS::IOStream& stream);

  std::int64_t tell() const override;
  bool seek(std::int64_t position) override;  // also ends the status "end of data"
  // Also forgets what was read ahead, so that what has been written to the file since is seen.
  void resetStatus() override;
  // Size and time of the file's last change: other ones when somebody has written over it. Unknown
  // once the descriptor was released.
  struct FileState {
    std::int64_t size = -1, nanoseconds = 0;
    bool isKnown() const { return size >= 0; }
    bool operator==(const FileState&) const = default;
  };
  FileState getFileState() const;
  // For a file that nobody writes any more: it stays readable, even without its name. But where
  // many files are open it no longer counts as one of the few that a process may have. Not while a
  // layer is on; seek before you read on.
  void releaseDescriptor();
  void checksum(bool on) override;
  void compress(bool on) override;
  void close() override;

  int readChar();                        // -1 at the end
  int readLine(char* buffer, int size);  // up to and with the line feed, terminated; its length
  int readData(void* data, int count);   // the number read
  // The next `count` bytes where they lie, valid until the next call; null, with nothing read,
  // when they are not there in one piece.
  const char* take(int count);

 private:
  void open(std::unique_ptr<io::InputLayer> layer);
  bool isReadable();

  std::unique_ptr<io::InputLayer> m_top;
};

class ioBufferedStreamOutput : public ioBufferedStream {
 public:
  ioBufferedStreamOutput();
  ~ioBufferedStreamOutput() override;

  void truncateOnOpen(bool truncate) { m_truncate = truncate; }  // true at first
  void openFile(const krString::IString& path);                  // made if missing
  // A file that is open already. If somebody will wait for the disk, let that start early.
  void openFile(krOS::Descriptor file, bool startDisk = false);
  void openStream(krOS::IOStream& stream);  // which must live on

  std::int64_t tell() const override;
  bool seek(std::int64_t position) override;
  void checksum(bool on) override;
  void compress(bool on) override;
  void flush();
  // Cuts the file back to `size` bytes and goes there. Open layers and what lies unwritten behind
  // that place are dropped. The status stays: reset it to go on after a failure. False where the
  // file cannot be cut, or never got as many bytes.
  bool truncate(std::int64_t size);
  // Gives the disk the space of bytes that nobody will read, where it can take that. They count on.
  void freeSpace(std::int64_t begin, std::int64_t size);
  void close() override;  // ends open layers and flushes; the status tells whether all went well

  void writeChar(char c) { writeData(&c, 1); }
  void writeString(const char* text);
  void writeData(const void* data, int count);
  template <class... Arguments>
  void printf(const char* format, const Arguments&... arguments) {
    krString::CString text;
    text.format(format, arguments...);
    writeData(text.asChar(), text.length());
  }

 private:
  void open(std::unique_ptr<io::OutputLayer> layer);

  std::unique_ptr<io::OutputLayer> m_top;
  bool m_truncate = true;
};
