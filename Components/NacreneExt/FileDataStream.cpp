/*
 * Offers a C FILE handle as an asset stream. The handle is null while the stream is closed;
 * reading or writing some bytes then throws, while seeking, committing nothing and truncating
 * report failure by their result. Opening goes through openAs(), which gives the file the stream's
 * own buffer. Detaching saves the position and closes the file, and reattaching opens it again and
 * seeks back.
 */
#include "Components/NacreneExt/FileDataStream.h"

#include <unistd.h>

#include <utility>

#include "krOS/Filename.h"

namespace NacreneExt {
namespace {

// The default argument is evaluated at the call, so place names the line that failed and not this
// helper.
template <class Exception>
[[noreturn]] void fail(const char16_t* message, const char* operation,
                       std::source_location place = std::source_location::current()) {
  core::GetReportingEntry()->report(message);
  throw Exception(message, operation, place);
}

}  // namespace

// Opens nothing yet. A size of 4096 allocates 4104 bytes; 0 leaves the buffer empty, which
// openAs() turns into unbuffered output.
FileDataStream::FileDataStream(const char16_t* fileName, const char16_t* mode,
                               std::size_t bufferSize)
    : m_buffer(bufferSize ? bufferSize + 8 : 0),
      m_fileName(fileName),
      m_mode(core::string::toUTF8(mode)) {}

// On an open stream this succeeds at once and ignores `mode`.
bool FileDataStream::openAs(const core::string::UTF8String& mode) {
  if (m_file) return true;
  // "e": child processes don't get the file.
  m_file = std::fopen(krOS::systemPath(m_fileName).asChar(), (mode + 'e').c_str());
  if (!m_file) return false;
  // setvbuf has to come before any other operation on the file. The C library uses this memory
  // until fclose, so m_buffer must not be resized while the file is open.
  std::setvbuf(m_file, m_buffer.data(), m_buffer.empty() ? _IONBF : _IOFBF, m_buffer.size());
  return true;
}

// The member is cleared before fclose, because the handle is gone even when that fails. Closing a
// closed stream succeeds.
bool FileDataStream::close() { return !m_file || std::fclose(std::exchange(m_file, nullptr)) == 0; }

std::size_t FileDataStream::read(void* buffer, std::size_t size) {
  const std::size_t count = m_file ? std::fread(buffer, 1, size, m_file) : 0;
  // Fewer bytes at the end of the file are a normal result; only a stream error or a closed stream
  // throws.
  if (count != size && (!m_file || std::ferror(m_file)))
    fail<core::IOException>(u"File read error", "NacreneExt::FileDataStream::read");
  return count;
}

std::size_t FileDataStream::write(const void* data, std::size_t size) {
  const std::size_t count = m_file && size ? std::fwrite(data, 1, size, m_file) : 0;
  if (count != size && (!m_file || std::ferror(m_file)))
    fail<core::IOException>(u"File write error", "NacreneExt::FileDataStream::write");
  return count;
}

bool FileDataStream::fill(void*, std::size_t) {
  fail<core::NotImplementedException>(u"FileDataStream::fill is not implemented",
                                      "NacreneExt::FileDataStream::fill");
}

bool FileDataStream::commit(const void* data, std::size_t size) {
  // Committing zero bytes to a closed stream passes write() without a throw, so the handle is
  // tested here as well.
  return write(data, size) == size && m_file && std::fflush(m_file) == 0;
}

bool FileDataStream::truncate() {
  // Buffered bytes must reach the file first, or a later flush would write them behind the cut.
  return m_file && std::fflush(m_file) == 0 && ftruncate(fileno(m_file), ftello(m_file)) == 0;
}

std::int64_t FileDataStream::rseek(std::int64_t offset, teStreamPosition whence) {
  // whence goes to fseeko unconverted, so the build stops if the values differ from those of C.
  static_assert(core::io::fromStart == SEEK_SET && core::io::fromCurrent == SEEK_CUR &&
                core::io::fromEnd == SEEK_END);
  if (!m_file) return -1;
  fseeko(m_file, offset, whence);
  return ftello(m_file);
}

bool FileDataStream::detachFromRead(core::io::IDataAttachment* attachment) {
  // The attachment can refuse, and then the file isn't touched. It is told the outcome in either
  // case.
  const bool done = (!attachment || attachment->mayDetach()) && detach();
  if (attachment) attachment->detached(done);
  return done;
}

bool FileDataStream::reattachToRead(core::io::IDataAttachment* attachment) {
  const bool done = (!attachment || attachment->mayReattach()) && reattach();
  if (attachment) attachment->reattached(done);
  return done;
}

bool FileDataStream::detach() {
  // A stream that is closed already keeps the position saved earlier, so detaching twice does no
  // harm.
  if (m_file) m_savedPosition = ftello(m_file);
  if (close()) return true;
  m_savedPosition = -1;
  return false;
}

bool FileDataStream::reattach() {
  // "rb+" keeps the contents and still allows writing, but needs the file to exist.
  if (!openAs(m_mode.starts_with('w') ? "rb+" : m_mode)) return false;  // "w" would empty the file
  // The position is used up here, so another reattach of the open stream doesn't jump back.
  if (m_savedPosition >= 0) rseek(std::exchange(m_savedPosition, -1), core::io::fromStart);
  return true;
}

}  // namespace NacreneExt
