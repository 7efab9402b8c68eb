/*
 * Moves bytes through stacked layers, with a file at the bottom and checksums or compression above
 * it. An input layer hands out the bytes between m_next and m_end, which fill() renews, unless
 * readDirectly() can put them straight into the caller's memory; an output layer gathers them in a
 * buffer for writeBlock(). Checksum and compression blocks begin with two little-endian numbers,
 * and a count of 0 ends them. finish() does not finish the layer below, so layers are finished
 * from the top down.
 */
#include "io/layers.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "krOS/bytes.h"

namespace io {

namespace {

constexpr int kChecksumBlock = 64 * 1024;
constexpr int kCompressionBlock = 256 * 1024;

// Blocks are gzip streams. Packing harder makes meshes an eighth smaller, but saving far slower.
constexpr int kLevel = 1;

bool readNumber(InputLayer& from, std::uint32_t& number) {
  int bytes;
  if (from.read(reinterpret_cast<char*>(&bytes), 4) != 4) return false;
  number = static_cast<std::uint32_t>(krOS::swapLittle(bytes));
  return true;
}

void writeNumber(OutputLayer& to, std::uint32_t number) {
  const int bytes = krOS::swapLittle(static_cast<int>(number));
  to.write(reinterpret_cast<const char*>(&bytes), 4);
}

// Two for each thread, so that a slow one holds the others up less.
int blocksAtOnce() {
  constexpr int kMost = 32;
  const int numThreads = krUtil::ThreadPool::get()->numThreads();
  // 4 threads give 8 blocks and 20 give the most, 32. The 1 for a single thread keeps
  // CompressionInput to one block at a time.
  return numThreads == 1 ? 1 : std::min(2 * numThreads, kMost);
}

std::uint32_t checksum(const char* data, std::int64_t count) {
  return libdeflate_crc32(0, data, count);
}

}  // namespace

std::int64_t InputLayer::read(char* data, std::int64_t count) {
  std::int64_t done = 0;
  while (done < count) {
    if (m_next == m_end) {
      // Here 0 does not mean the end, only that the bytes have to come through the buffer.
      if (const std::int64_t n = readDirectly(data + done, count - done)) {
        done += n;
        continue;
      }
      if (!fill()) break;
    }
    const std::int64_t n = std::min<std::int64_t>(count - done, m_end - m_next);
    std::memcpy(data + done, m_next, n);
    m_next += n;
    done += n;
  }
  return done;
}

// Lends bytes only if all of them are buffered, and uses up none otherwise. They stay in place
// until the next fill().
const char* InputLayer::take(std::int64_t count) {
  if (m_end - m_next < count) return nullptr;
  m_next += count;
  return m_next - count;
}

// Keeps the line feed and ends the text with a zero. With size 4, the line abcdef comes as abc,
// def and a lone line feed. For sizes above 1, a result of 0 means that no data is left.
int InputLayer::readLine(char* buffer, int size) {
  int length = 0;
  while (length < size - 1 && (m_next != m_end || fill())) {
    const std::int64_t room = std::min<std::int64_t>(size - 1 - length, m_end - m_next);
    const void* const feed = std::memchr(m_next, '\n', room);
    const std::int64_t n = feed ? static_cast<const char*>(feed) + 1 - m_next : room;
    std::memcpy(buffer + length, m_next, n);
    m_next += n;
    length += static_cast<int>(n);
    if (feed) break;
  }
  if (size > 0) buffer[length] = 0;
  return length;
}

void InputLayer::skip(std::int64_t count) {
  while (count > 0) {
    if (m_next == m_end) {
      if (const std::int64_t n = skipDirectly(count)) {
        count -= n;
        continue;
      }
      if (!fill()) return;
    }
    const std::int64_t n = std::min<std::int64_t>(count, m_end - m_next);
    m_next += n;
    count -= n;
  }
}

// A negative size means up to the end of the file. Positions count from begin, and m_position is
// where the next read goes, so it belongs to m_end, not to m_next.
FileInput::FileInput(int& status, krOS::Descriptor file, std::int64_t begin, std::int64_t size,
                     std::shared_ptr<const krOS::MappedFile> map)
    : InputLayer(status, nullptr),
      m_file(std::move(file)),
      m_map(std::move(map)),
      m_begin(begin),
      m_size(size),
      m_bufferSize(
          static_cast<int>(size < 0 ? kBufferSize : std::min<std::int64_t>(size, kBufferSize))) {}

std::int64_t FileInput::readFile(char* data, std::int64_t count) {
  if (m_size >= 0) count = std::min(count, m_size - m_position);
  // skipDirectly and seek can set m_position behind the end, which makes count negative.
  if (count <= 0) return 0;
  const std::int64_t n = m_map ? m_map->readAt(m_begin + m_position, data, count)
                               : m_file.readAt(m_begin + m_position, data, count);
  if (n < 0) fail(Status::kIOError);
  if (n > 0) m_position += n;
  return std::max<std::int64_t>(n, 0);
}

bool FileInput::fill() {
  if (!m_buffer) m_buffer = std::make_unique_for_overwrite<char[]>(m_bufferSize);
  m_next = m_buffer.get();
  m_end = m_next + readFile(m_buffer.get(), std::min(m_readAhead, m_bufferSize));
  m_readAhead = std::min(2 * m_readAhead, kBufferSize);
  return m_next != m_end;
}

std::int64_t FileInput::readDirectly(char* data, std::int64_t count) {
  if (count < m_readAhead) return 0;
  // The buffer no longer ends at m_position, so seek must not find its way back into it.
  m_next = m_end = nullptr;
  return readFile(data, count);
}

std::int64_t FileInput::skipDirectly(std::int64_t count) {
  if (count < kBufferSize) return 0;
  m_next = m_end = nullptr;
  m_position += count;  // reading finds out whether that is behind the end
  return count;
}

bool FileInput::seek(std::int64_t position) {
  if (position < 0) position = size();
  // Where the buffer begins: with m_position 8192 and 4096 bytes buffered, seeking to anything
  // from 4096 to 8192 only moves m_next.
  const std::int64_t first = m_position - (m_end - m_buffer.get());
  if (m_end && position >= first && position <= m_position) {
    m_next = m_buffer.get() + (position - first);
  } else {
    constexpr int kPageSize = 4096;
    // A jump starts with small reads again; fill() then doubles the amount with each call, up to
    // kBufferSize.
    if (position != m_position) m_readAhead = kPageSize;
    m_next = m_end = nullptr;
    m_position = position;
  }
  return true;
}

std::int64_t FileInput::size() const {
  if (m_size >= 0) return m_size;
  if (m_map) return m_map->size() - m_begin;
  struct stat info;
  return fstat(m_file.get(), &info) == 0 ? info.st_size - m_begin : 0;
}

void FileInput::forgetReadAhead() {
  m_position = tell();
  m_next = m_end = nullptr;
}

ioBufferedStreamInput::FileState FileInput::fileState() const {
  struct stat info;
  if (fstat(m_file.get(), &info) != 0) return {};
  return {info.st_size, info.st_mtim.tv_sec * 1'000'000'000 + info.st_mtim.tv_nsec};
}

void FileInput::releaseDescriptor() {
  krOS::MappedFile map = krOS::mapIfManyAreOpen(m_file, m_begin, size());
  if (!map) return;
  m_map = std::make_shared<krOS::MappedFile>(std::move(map));
  m_begin = 0;
  // Lets go of m_next and m_end before the buffer they point into is freed.
  forgetReadAhead();
  m_buffer.reset();
}

// Reads a header once and keeps it until its block is entered or skipped, so readDirectly can turn
// a block down and fill() still finds the header. A count of 0 has no second number after it.
bool BlockInput::readHeader(Header& header) {
  if (!m_headerRead) {
    if (m_ended || !readNumber(*below, m_header.count)) return false;
    m_ended = m_header.count == 0;
    if (m_ended || !readNumber(*below, m_header.second)) return false;
    // Checked before memory is set aside, as a wrong count could ask for almost 4 GiB.
    if (!isValid(m_header)) {
      m_ended = true;
      fail(badStatus());
      return false;
    }
  }
  m_headerRead = true;
  header = m_header;
  return true;
}

bool BlockInput::enterBlock(Header& header) {
  const bool entered = readHeader(header);
  m_headerRead = false;
  return entered;
}

bool BlockInput::fill() {
  Header header;
  if (!enterBlock(header)) return false;
  m_next = readBlock(header, nullptr);
  m_end = m_next ? m_next + header.count : nullptr;
  m_ended = !m_next;
  return m_next;
}

std::int64_t BlockInput::readDirectly(char* data, std::int64_t count) {
  Header header;
  // Only whole blocks go straight to the caller: with blocks of 65536, a read of 100000 bytes
  // takes one here and the other 34464 bytes through fill().
  if (!readHeader(header) || header.count > count) return 0;
  m_headerRead = false;
  m_ended = !readBlock(header, data);
  return m_ended ? 0 : header.count;
}

std::int64_t BlockInput::skipDirectly(std::int64_t count) {
  Header header;
  if (!readHeader(header) || header.count > count) return 0;
  m_headerRead = false;
  below->skip(storedSize(header));
  return header.count;
}

void BlockInput::leave() {
  m_next = m_end = nullptr;
  // Goes on to the end mark, which leaves the layer below right behind these blocks. If the data
  // stops before a block's header is complete, m_ended stays false.
  while (skipDirectly(kBufferSize)) {
  }
  if (!m_ended) fail(Status::kEndOfData);
}

bool ChecksumInput::isValid(Header header) const { return header.count <= kChecksumBlock; }

const char* ChecksumInput::readBlock(Header header, char* to) {
  const char* data = to ? nullptr : below->take(header.count);
  if (!data) {
    if (!to) to = ownPlace(header.count);
    if (below->read(to, header.count) != header.count) return nullptr;
    data = to;
  }
  if (checksum(data, header.count) == header.second) return data;
  fail(badStatus());
  return nullptr;
}

CompressionInput::CompressionInput(int& status, std::unique_ptr<InputLayer> below)
    : BlockInput(status, std::move(below)), m_mostAtOnce(blocksAtOnce()) {
  // Single blocks are unpacked as thread 0 without the pool, so its inflater must exist from the
  // start.
  CompressionInput::initialize(1);
}

bool CompressionInput::isValid(Header header) const {
  // Equal counts mark a block that is stored as it is; a packed one is at least a byte shorter.
  return header.count <= kCompressionBlock && header.second >= 1 && header.second <= header.count;
}

const char* CompressionInput::readBlock(Header header, char* to) {
  const char* stored = below->take(header.second);
  if (!stored) {
    m_packed.clear();
    stored = m_packed.extend(header.second);
    if (below->read(m_packed.data(), header.second) != header.second) return nullptr;
  }
  if (header.second == header.count && !to) return stored;
  if (!to) to = ownPlace(header.count);
  if (unpack(0, header, stored, to)) return to;
  fail(badStatus());
  return nullptr;
}

bool CompressionInput::unpack(int thread, Header header, const char* packed, char* to) const {
  if (header.second == header.count) {
    std::memcpy(to, packed, header.count);
    return true;
  }
  // Without a place for the actual size, libdeflate succeeds only if the output has exactly
  // header.count bytes. The check of used makes sure that no packed bytes are left over.
  std::size_t used = 0;
  return libdeflate_gzip_decompress_ex(m_inflaters[thread].get(), packed, header.second, to,
                                       header.count, &used, nullptr) == LIBDEFLATE_SUCCESS &&
         used == header.second;
}

bool CompressionInput::fill() {
  // Doubles with each call, so that short reads unpack little: from 1 the number goes to 2, 4 and
  // 8 with 4 threads.
  const int numWanted = std::exchange(m_atOnce, std::min(2 * m_atOnce, m_mostAtOnce));
  if (numWanted == 1) return BlockInput::fill();
  m_blocks.clear();
  m_packed.clear();
  std::size_t count = 0;
  for (Header header; int(m_blocks.size()) < numWanted && enterBlock(header);) {
    const std::size_t begin = m_packed.size();
    if (below->read(m_packed.extend(header.second), header.second) != header.second) break;
    // Places are kept as offsets, since the packed bytes may move when extend() makes room for
    // more.
    m_blocks.push_back({header, begin, count, false});
    count += header.count;
  }
  if (count == 0) return false;
  m_unpacked = ownPlace(count);
  setNumChunks(int(m_blocks.size()));
  krUtil::ThreadPool::get()->execute(*this);
  // One bad block rejects the whole batch, including the good ones before it.
  if (!std::ranges::all_of(m_blocks, &Block::isGood)) {
    fail(badStatus());
    return false;
  }
  m_next = m_unpacked;
  m_end = m_next + count;
  return true;
}

std::int64_t CompressionInput::readDirectly(char* data, std::int64_t count) {
  // With several threads, 0 sends the bytes through fill(), which unpacks blocks in parallel.
  return m_mostAtOnce == 1 ? BlockInput::readDirectly(data, count) : 0;
}

void CompressionInput::initialize(int numThreads) {
  // There is one for each thread, as two can't use the same libdeflate object at once. Those from
  // earlier calls stay.
  while (int(m_inflaters.size()) < numThreads) {
    m_inflaters.emplace_back(libdeflate_alloc_decompressor());
    if (!m_inflaters.back()) throw std::bad_alloc();
  }
}

void CompressionInput::executeChunk(int block, int thread, int) {
  Block& b = m_blocks[block];
  b.isGood = unpack(thread, b.header, m_packed.data() + b.packed, m_unpacked + b.unpacked);
}

OutputLayer::OutputLayer(int& status, std::unique_ptr<OutputLayer> below, int blockSize)
    : below(std::move(below)),
      m_status(status),
      m_blockSize(blockSize),
      m_buffer(new char[blockSize]) {}

void OutputLayer::write(const char* data, std::int64_t count) {
  while (count > 0) {
    // With 10 of 65536 bytes used, a write of 140000 fills the buffer with 65526 and empties it,
    // passes 65536 on directly if large blocks aren't taken, and leaves 8938 buffered.
    std::int64_t n = std::min<std::int64_t>(count, m_blockSize - m_used);
    if (n == m_blockSize) {  // the buffer is empty and not needed
      if (takesLargeBlocks()) n = count;
      writeBlock(data, n);
    } else {
      std::memcpy(m_buffer.get() + m_used, data, n);
      m_used += static_cast<int>(n);
      if (m_used == m_blockSize) writeBuffer();
    }
    data += n;
    count -= n;
  }
}

void OutputLayer::writeBuffer() {
  // An empty block must not get out: its count of 0 would be read as the end mark.
  if (m_used == 0) return;
  writeBlock(m_buffer.get(), m_used);
  m_used = 0;
}

void OutputLayer::flush() {
  writeBuffer();
  if (below) below->flush();
}

void OutputLayer::finish() { writeBuffer(); }

void OutputLayer::failBySystem() {
  const bool isFull = errno == ENOSPC || errno == EDQUOT || errno == EFBIG;
  fail(isFull ? Status::kDiskFull : Status::kIOError);
}

void FileOutput::writeBlock(const char* data, std::int64_t count) {
  constexpr std::int64_t kDiskStep = 1 << 22;
  m_position += count;
  if (m_status != 0) return;
  if (m_file.write(data, count) != static_cast<std::size_t>(count)) return failBySystem();
  if (!m_startsDisk || m_position - m_toldDisk < kDiskStep) return;
  // Starts writing to disk after each 4 MiB or more without waiting, so it doesn't promise that
  // the data has arrived.
  sync_file_range(m_file.get(), m_toldDisk, m_position - m_toldDisk, SYNC_FILE_RANGE_WRITE);
  m_toldDisk = m_position;
}

bool FileOutput::seek(std::int64_t position) {
  writeBuffer();
  const std::int64_t reached =
      lseek(m_file.get(), std::max<std::int64_t>(position, 0), position < 0 ? SEEK_END : SEEK_SET);
  if (reached < 0) return false;
  m_position = reached;
  return true;
}

bool FileOutput::truncate(std::int64_t size) {
  // Drops the buffered bytes behind size: with m_position 1000 and 200 bytes buffered, a size of
  // 1050 keeps 50.
  m_used = static_cast<int>(std::clamp<std::int64_t>(size - m_position, 0, m_used));
  writeBuffer();
  struct stat info;
  // ftruncate would lengthen a shorter file with zeros, so that is refused.
  if (fstat(m_file.get(), &info) != 0 || info.st_size < size) return false;
  return ftruncate(m_file.get(), size) == 0 && seek(size);
}

void FileOutput::freeSpace(std::int64_t begin, std::int64_t size) {
  // The file keeps its size, and the freed bytes read as zeros. The result is not looked at, so
  // where this isn't supported the bytes just stay.
  fallocate(m_file.get(), FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, begin, size);
}

void FileOutput::finish() {
  writeBuffer();
  // Closing can report a write that failed late, so it counts as a failure too.
  if (!m_file.close()) failBySystem();
}

ChecksumOutput::ChecksumOutput(int& status, std::unique_ptr<OutputLayer> below)
    : OutputLayer(status, std::move(below), kChecksumBlock) {}

void ChecksumOutput::writeBlock(const char* data, std::int64_t count) {
  writeNumber(*below, static_cast<std::uint32_t>(count));
  writeNumber(*below, checksum(data, count));
  below->write(data, count);
}

void ChecksumOutput::finish() {
  writeBuffer();
  // The end mark, without which BlockInput::leave() reports kEndOfData.
  writeNumber(*below, 0);
}

CompressionOutput::CompressionOutput(int& status, std::unique_ptr<OutputLayer> below)
    : OutputLayer(status, std::move(below), blocksAtOnce() * kCompressionBlock),
      m_packed(new char[m_blockSize]) {}

char* CompressionOutput::packed(int block) const {
  return m_packed.get() + std::int64_t(block) * kCompressionBlock;
}

void CompressionOutput::initialize(int numThreads) {
  while (int(m_deflaters.size()) < numThreads) {
    m_deflaters.emplace_back(libdeflate_alloc_compressor(kLevel));
    if (!m_deflaters.back()) throw std::bad_alloc();
  }
}

void CompressionOutput::executeChunk(int block, int thread, int) {
  Block& b = m_blocks[block];
  // With a limit of one byte less than the block, libdeflate returns 0 if it doesn't shrink.
  // writeBlock then stores it plain, and the equal counts tell the reader so.
  b.packedCount = libdeflate_gzip_compress(m_deflaters[thread].get(), b.data, b.count,
                                           packed(block), b.count - 1);
}

void CompressionOutput::writeBlock(const char* data, std::int64_t count) {
  m_blocks.clear();
  for (std::int64_t i = 0; i < count; i += kCompressionBlock)
    m_blocks.push_back({data + i, std::min<std::int64_t>(count - i, kCompressionBlock), 0});
  setNumChunks(int(m_blocks.size()));
  krUtil::ThreadPool::get()->execute(*this);

  // Blocks go out in their order in the data, whichever thread was done first.
  for (int i = 0; i < getNumChunks(); ++i) {
    const Block& block = m_blocks[i];
    const bool smaller = block.packedCount > 0;
    const std::int64_t stored = smaller ? block.packedCount : block.count;
    writeNumber(*below, static_cast<std::uint32_t>(block.count));
    writeNumber(*below, static_cast<std::uint32_t>(stored));
    below->write(smaller ? packed(i) : block.data, stored);
  }
}

void CompressionOutput::finish() {
  writeBuffer();
  writeNumber(*below, 0);
}

}  // namespace io
