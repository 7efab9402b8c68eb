/*
 * Reads and writes files, package entries and other streams through a stack of layers. The stream
 * owns the top layer and each layer owns the one below, so calls enter at the top and data passes
 * down or up from there. Layers report failures into the stream's own status, to which they hold a
 * reference. Reads and writes check it first and do nothing after a failure until it is reset or
 * the stream is opened anew.
 */
#include "io/BufferedStream.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cstring>

#include "io/PackageFile.h"
#include "io/layers.h"
#include "krOS/Filename.h"

namespace {

// Asks another stream for no more than is wanted now: its sender may wait for our answer.
class StreamInput : public io::InputLayer {
 public:
  StreamInput(int& status, krOS::IOStream& stream)
      : InputLayer(status, nullptr), m_stream(stream) {}
  std::int64_t tell() const override { return m_position; }

 private:
  bool fill() override {
    // The buffer is this one byte, so nothing is ever read ahead. At the end of the stream the
    // range stays empty.
    m_next = &m_byte;
    m_end = m_next + readDirectly(&m_byte, 1);
    return m_next != m_end;
  }
  std::int64_t readDirectly(char* data, std::int64_t count) override {
    // After the end the other stream is not asked again, since that request might wait.
    if (m_ended) return 0;
    std::size_t got = 0;
    const int error = m_stream.read(data, count, &got).num();
    constexpr int kClosed = 4;
    // Code 4 is the ordinary end and any other one a failure. Bytes that came with the code still
    // count: if 8 are wanted and 4 arrive with code 4, the result is 4.
    if (error != 0 && error != kClosed) fail(io::Status::kIOError);
    m_ended = error != 0;
    m_position += got;
    return got;
  }

  krOS::IOStream& m_stream;
  std::int64_t m_position = 0;
  char m_byte;
  bool m_ended = false;
};

class StreamOutput : public io::OutputLayer {
 public:
  StreamOutput(int& status, krOS::IOStream& stream)
      : OutputLayer(status, nullptr, io::kBufferSize), m_stream(stream) {}
  // Includes the bytes that still wait in the buffer.
  std::int64_t tell() const override { return m_position + m_used; }

 private:
  void writeBlock(const char* data, std::int64_t count) override {
    // Counts on even after a failure, when the block itself is no longer passed on.
    m_position += count;
    if (m_status == 0 && m_stream.write(data, count, nullptr).num() != 0)
      fail(io::Status::kIOError);
  }
  bool takesLargeBlocks() const override { return true; }

  krOS::IOStream& m_stream;
  std::int64_t m_position = 0;
};

// Layers are switched on and off in a fixed order; what is out of order does nothing.
template <class Layer, class Base>
void push(std::unique_ptr<Base>& top, int& status) {
  // Does nothing on a closed stream or when such a layer is already on top, so switching on twice
  // adds one layer.
  if (top && !dynamic_cast<Layer*>(top.get()))
    top = std::make_unique<Layer>(status, std::move(top));
}

template <class Layer, class Base>
void pop(std::unique_ptr<Base>& top, void (Base::*end)()) {
  // Only the top layer can go. With compression above a checksum, checksum(false) is ignored until
  // compress(false) was called.
  if (!dynamic_cast<Layer*>(top.get())) return;
  (top.get()->*end)();
  // The layer has been ended while it could still reach the one below. That one is moved out
  // before its old owner is destroyed.
  top = std::move(top->below);
}

template <class Layer, class Base>
void toggle(std::unique_ptr<Base>& top, int& status, bool on, void (Base::*end)()) {
  if (on)
    push<Layer>(top, status);
  else
    pop<Layer>(top, end);
}

}  // namespace

std::int64_t ioBufferedStream::fileSize(const krString::IString& path) {
  struct stat info;
  return stat(krOS::systemPath(path).asChar(), &info) == 0 ? info.st_size : 0;
}

// Constructors and destructors are defined here because the header only declares the layer types,
// and unique_ptr needs them complete to delete them.
ioBufferedStreamInput::ioBufferedStreamInput() = default;
ioBufferedStreamInput::~ioBufferedStreamInput() = default;

void ioBufferedStreamInput::open(std::unique_ptr<io::InputLayer> layer) {
  m_top = std::move(layer);
  m_status = m_top ? kGood : kCannotOpen;
}

void ioBufferedStreamInput::openFile(const krString::IString& path) {
  openFile(krOS::Descriptor(path, O_RDONLY));
}

void ioBufferedStreamInput::openFile(krOS::Descriptor file) {
  // A descriptor that failed to open tests false, and the null layer then becomes kCannotOpen.
  open(file ? std::make_unique<io::FileInput>(m_status, std::move(file)) : nullptr);
}

void ioBufferedStreamInput::openPackageFileEntry(const ioPackageFileEntry* entry) {
  open(entry ? entry->open(m_status) : nullptr);
}

void ioBufferedStreamInput::openStream(krOS::IOStream& stream) {
  open(std::make_unique<StreamInput>(m_status, stream));
}

void ioBufferedStreamInput::close() { m_top.reset(); }

std::int64_t ioBufferedStreamInput::tell() const { return m_top ? m_top->tell() : -1; }

bool ioBufferedStreamInput::seek(std::int64_t position) {
  if (!m_top || !m_top->seek(position)) return false;
  // Other failures outlast a seek and need resetStatus().
  if (m_status == kEndOfData) m_status = kGood;
  return true;
}

void ioBufferedStreamInput::resetStatus() {
  ioBufferedStream::resetStatus();
  if (m_top) m_top->forgetReadAhead();
}

ioBufferedStreamInput::FileState ioBufferedStreamInput::getFileState() const {
  return m_top ? m_top->fileState() : FileState();
}

void ioBufferedStreamInput::releaseDescriptor() {
  if (m_top) m_top->releaseDescriptor();
}

void ioBufferedStreamInput::checksum(bool on) {
  toggle<io::ChecksumInput>(m_top, m_status, on, &io::InputLayer::leave);
}

void ioBufferedStreamInput::compress(bool on) {
  toggle<io::CompressionInput>(m_top, m_status, on, &io::InputLayer::leave);
}

int ioBufferedStreamInput::readChar() {
  const int c = isReadable() ? m_top->readChar() : -1;
  // fail() keeps an earlier status, so an I/O error met by a layer is not turned into the end of
  // the data.
  if (c < 0) fail(kEndOfData);
  return c;
}

int ioBufferedStreamInput::readLine(char* buffer, int size) {
  // Done before the status check, so that the caller has a terminated string even after a failure.
  if (size > 0) buffer[0] = 0;
  const int length = isReadable() ? m_top->readLine(buffer, size) : 0;
  // A line has at least its line feed, so 0 means the end. With a size of 1 there is room for the
  // terminator alone, and 0 says nothing.
  if (length == 0 && size > 1) fail(kEndOfData);
  return length;
}

int ioBufferedStreamInput::readData(void* data, int count) {
  if (!isReadable() || count <= 0) return 0;
  const std::int64_t n = m_top->read(static_cast<char*>(data), count);
  if (n < count) fail(kEndOfData);
  return static_cast<int>(n);
}

const char* ioBufferedStreamInput::take(int count) {
  // Null does not become kEndOfData here, because readData() may still deliver the bytes.
  return isReadable() ? m_top->take(count) : nullptr;
}

bool ioBufferedStreamInput::isReadable() {
  if (!m_top) fail(kCannotOpen);
  return m_status == kGood;
}

ioBufferedStreamOutput::ioBufferedStreamOutput() = default;
// Ends layers and flushes, but nobody can ask for the status afterwards; call close() first to
// learn of failures.
ioBufferedStreamOutput::~ioBufferedStreamOutput() { close(); }

void ioBufferedStreamOutput::open(std::unique_ptr<io::OutputLayer> layer) {
  close();
  m_top = std::move(layer);
  m_status = m_top ? kGood : kCannotOpen;
}

void ioBufferedStreamOutput::openFile(const krString::IString& path) {
  close();  // it may be the same file
  // O_TRUNC acts before open() is entered. If closing were left to that, the old buffer would be
  // flushed into the file just cut.
  openFile(krOS::Descriptor(path, O_WRONLY | O_CREAT | (m_truncate ? O_TRUNC : 0)));
}

void ioBufferedStreamOutput::openFile(krOS::Descriptor file, bool startDisk) {
  open(file ? std::make_unique<io::FileOutput>(m_status, std::move(file), startDisk) : nullptr);
}

void ioBufferedStreamOutput::openStream(krOS::IOStream& stream) {
  open(std::make_unique<StreamOutput>(m_status, stream));
}

void ioBufferedStreamOutput::close() {
  while (m_top) {
    // Goes from the top down, since what an upper layer still holds has to pass through those
    // below it.
    m_top->finish();
    m_top = std::move(m_top->below);
  }
}

std::int64_t ioBufferedStreamOutput::tell() const { return m_top ? m_top->tell() : -1; }

bool ioBufferedStreamOutput::seek(std::int64_t position) { return m_top && m_top->seek(position); }

bool ioBufferedStreamOutput::truncate(std::int64_t size) {
  if (!m_top) return false;
  while (m_top->below) m_top = std::move(m_top->below);
  // Unlike in close(), the layers above were dropped without finish(), so their pending data never
  // reaches the file.
  return m_top->truncate(size);
}

void ioBufferedStreamOutput::freeSpace(std::int64_t begin, std::int64_t size) {
  if (m_top) m_top->freeSpace(begin, size);
}

void ioBufferedStreamOutput::checksum(bool on) {
  toggle<io::ChecksumOutput>(m_top, m_status, on, &io::OutputLayer::finish);
}

void ioBufferedStreamOutput::compress(bool on) {
  toggle<io::CompressionOutput>(m_top, m_status, on, &io::OutputLayer::finish);
}

void ioBufferedStreamOutput::flush() {
  if (m_top) m_top->flush();
}

void ioBufferedStreamOutput::writeString(const char* text) {
  writeData(text, static_cast<int>(std::strlen(text)));
}

void ioBufferedStreamOutput::writeData(const void* data, int count) {
  // This also protects the next line: without a layer the status cannot be kGood, so the null
  // pointer is not used.
  if (!m_top) fail(kCannotOpen);
  if (m_status == kGood && count > 0) m_top->write(static_cast<const char*>(data), count);
}
