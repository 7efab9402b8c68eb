#pragma once

#include <libdeflate.h>

#include <cstdint>
#include <memory>
#include <vector>

#include "io/BufferedStream.h"
#include "io/Bytes.h"
#include "krOS/MappedFile.h"
#include "krUtil/ThreadPool.h"

// What buffered streams and package files are put together from: each layer reads from, or writes
// to, the one below it. All layers of a stream share its status.
namespace io {

using Status = ioBufferedStream::Status;

inline constexpr int kBufferSize = 256 * 1024;

class InputLayer {
 public:
  InputLayer(int& status, std::unique_ptr<InputLayer> below)
      : below(std::move(below)), m_status(status) {}
  virtual ~InputLayer() = default;

  std::int64_t read(char* data, std::int64_t count);  // fewer only at the end or after a failure
  const char* take(std::int64_t count);               // null unless they lie in one piece
  int readChar() { return m_next != m_end || fill() ? static_cast<unsigned char>(*m_next++) : -1; }
  int readLine(char* buffer, int size);
  void skip(std::int64_t count);

  virtual std::int64_t tell() const { return below->tell(); }
  virtual bool seek(std::int64_t) { return false; }
  virtual void leave() {}  // goes to the end of what belongs to this layer
  virtual void forgetReadAhead() {}
  virtual ioBufferedStreamInput::FileState fileState() const {
    return below ? below->fileState() : ioBufferedStreamInput::FileState();
  }
  virtual void releaseDescriptor() {
    if (below) below->releaseDescriptor();
  }

  std::unique_ptr<InputLayer> below;

 protected:
  friend class EntryInput;

  // Gets at least one more byte ready at m_next; false at the end or after a failure.
  virtual bool fill() = 0;
  // Reads past the layer's buffer if that pays, else returns 0.
  virtual std::int64_t readDirectly(char*, std::int64_t) { return 0; }
  // Leaves out up to `count` bytes behind m_end without reading them, returns how many.
  virtual std::int64_t skipDirectly(std::int64_t) { return 0; }

  void fail(Status status) {
    if (m_status == 0) m_status = status;
  }

  int& m_status;
  const char* m_next = nullptr;
  const char* m_end = nullptr;
};

// The bytes of a file, or of its map, from `begin` on, `size` of them or all (-1).
class FileInput : public InputLayer {
 public:
  FileInput(int& status, krOS::Descriptor file, std::int64_t begin = 0, std::int64_t size = -1,
            std::shared_ptr<const krOS::MappedFile> map = nullptr);

  std::int64_t tell() const override { return m_position - (m_end - m_next); }
  bool seek(std::int64_t position) override;
  void forgetReadAhead() override;
  ioBufferedStreamInput::FileState fileState() const override;
  void releaseDescriptor() override;

 private:
  bool fill() override;
  std::int64_t readDirectly(char* data, std::int64_t count) override;
  std::int64_t skipDirectly(std::int64_t count) override;
  std::int64_t readFile(char* data, std::int64_t count);
  std::int64_t size() const;

  krOS::Descriptor m_file;
  std::shared_ptr<const krOS::MappedFile> m_map;  // in place of the descriptor
  std::int64_t m_begin;
  const std::int64_t m_size;
  const int m_bufferSize;
  std::int64_t m_position = 0;  // of m_end
  // Small after a jump, since little may be wanted there; it doubles as the reading goes on.
  int m_readAhead = kBufferSize;
  std::unique_ptr<char[]> m_buffer;  // while it is read
};

// Runs of blocks. A block begins with its count of bytes, 0 at the end of the run, and a second
// number that the kind of layer explains.
class BlockInput : public InputLayer {
 public:
  using InputLayer::InputLayer;
  void leave() override;

 protected:
  struct Header {
    std::uint32_t count, second;
  };
  virtual bool isValid(Header) const = 0;    // whether counts are in range
  virtual int storedSize(Header) const = 0;  // bytes that follow in the layer below
  virtual Status badStatus() const = 0;
  // Reads a block to the given place or, for null, to any place that is good until the next one.
  // Null if it is damaged or cut short.
  virtual const char* readBlock(Header header, char* to) = 0;

  bool fill() override;
  std::int64_t readDirectly(char* data, std::int64_t count) override;
  bool enterBlock(Header& header);  // false at the end or after a failure

  char* ownPlace(std::size_t count) {
    m_block.clear();
    return m_block.extend(count);
  }

 private:
  std::int64_t skipDirectly(std::int64_t count) override;
  bool readHeader(Header& header);

  Header m_header{};
  bool m_headerRead = false;  // but not yet its block
  bool m_ended = false;
  Bytes m_block;
};

class ChecksumInput : public BlockInput {
 public:
  using BlockInput::BlockInput;

 private:
  bool isValid(Header header) const override;
  int storedSize(Header header) const override { return static_cast<int>(header.count); }
  Status badStatus() const override { return Status::kBadChecksum; }
  const char* readBlock(Header header, char* to) override;
};

// Unpacks several blocks at once, if the host has installed a pool of threads.
class CompressionInput : public BlockInput, private krUtil::ThreadedChunkAlg {
 public:
  CompressionInput(int& status, std::unique_ptr<InputLayer> below);

 private:
  struct Block {
    Header header;
    std::size_t packed, unpacked;  // where its bytes begin
    bool isGood;
  };
  struct FreeDecompressor {
    void operator()(libdeflate_decompressor* used) const { libdeflate_free_decompressor(used); }
  };

  bool isValid(Header header) const override;
  int storedSize(Header header) const override { return static_cast<int>(header.second); }
  Status badStatus() const override { return Status::kBadCompression; }
  const char* readBlock(Header header, char* to) override;
  bool fill() override;
  std::int64_t readDirectly(char* data, std::int64_t count) override;
  void initialize(int numThreads) override;
  void executeChunk(int block, int thread, int numThreads) override;
  bool unpack(int thread, Header header, const char* packed, char* to) const;

  const int m_mostAtOnce;
  int m_atOnce = 1;  // little may be wanted, so it doubles as the reading goes on
  std::vector<Block> m_blocks;
  Bytes m_packed;
  char* m_unpacked = nullptr;
  std::vector<std::unique_ptr<libdeflate_decompressor, FreeDecompressor>> m_inflaters;  // by thread
};

class OutputLayer {
 public:
  OutputLayer(int& status, std::unique_ptr<OutputLayer> below, int blockSize);
  virtual ~OutputLayer() = default;

  void write(const char* data, std::int64_t count);
  void flush();           // down to the file
  virtual void finish();  // no more will come

  virtual std::int64_t tell() const { return below->tell(); }
  virtual bool seek(std::int64_t) { return false; }
  virtual bool truncate(std::int64_t) { return false; }  // forgets what lies behind, and goes there
  virtual void freeSpace(std::int64_t, std::int64_t) {}

  std::unique_ptr<OutputLayer> below;

 protected:
  virtual void writeBlock(const char* data, std::int64_t count) = 0;
  virtual bool takesLargeBlocks() const { return false; }  // larger than the block size
  void writeBuffer();

  void fail(Status status) {
    if (m_status == 0) m_status = status;
  }
  void failBySystem();  // a write or close that failed with errno

  int& m_status;
  const int m_blockSize;
  int m_used = 0;  // of the buffer

 private:
  std::unique_ptr<char[]> m_buffer;
};

class FileOutput : public OutputLayer {
 public:
  FileOutput(int& status, krOS::Descriptor file, bool startsDisk = false)
      : OutputLayer(status, nullptr, kBufferSize),
        m_file(std::move(file)),
        m_startsDisk(startsDisk) {}

  std::int64_t tell() const override { return m_position + m_used; }
  bool seek(std::int64_t position) override;
  bool truncate(std::int64_t size) override;
  void freeSpace(std::int64_t begin, std::int64_t size) override;
  void finish() override;

 private:
  void writeBlock(const char* data, std::int64_t count) override;
  bool takesLargeBlocks() const override { return true; }

  krOS::Descriptor m_file;
  const bool m_startsDisk;
  std::int64_t m_position = 0;
  std::int64_t m_toldDisk = 0;  // how far it was told to write
};

class ChecksumOutput : public OutputLayer {
 public:
  ChecksumOutput(int& status, std::unique_ptr<OutputLayer> below);
  void finish() override;

 private:
  void writeBlock(const char* data, std::int64_t count) override;
};

// Packs several blocks at once, if the host has installed a pool of threads. Their number doesn't
// change what is written.
class CompressionOutput : public OutputLayer, private krUtil::ThreadedChunkAlg {
 public:
  CompressionOutput(int& status, std::unique_ptr<OutputLayer> below);
  void finish() override;

 private:
  struct Block {
    const char* data;
    std::int64_t count;
    std::int64_t packedCount;  // 0 if the bytes don't get fewer
  };
  struct FreeCompressor {
    void operator()(libdeflate_compressor* used) const { libdeflate_free_compressor(used); }
  };

  void writeBlock(const char* data, std::int64_t count) override;
  void initialize(int numThreads) override;
  void executeChunk(int block, int thread, int numThreads) override;
  char* packed(int block) const;

  std::vector<Block> m_blocks;
  const std::unique_ptr<char[]> m_packed;
  std::vector<std::unique_ptr<libdeflate_compressor, FreeCompressor>> m_deflaters;  // by thread
};

}  // namespace io
