#include "support/images/OutputFile.h"

#include <cerrno>

#include "krOS/errors.h"

namespace krSupport {

bool OutputFile::open(const krString::IString& path) {
  close(false);
  m_error = 0;
  m_size = 0;
  m_replacement.emplace(path);
  m_replacement->skipDiskWait();
  if (!check(m_replacement->init())) return false;
  krOS::Descriptor file = m_replacement->create();
  if (!check(bool(file))) return false;  // fdopen would hide the reason
  m_file = fdopen(file.get(), "wb");
  if (!check(m_file)) return false;
  file.release();
  std::setvbuf(m_file, m_buffer.get(), _IOFBF, kBufferSize);
  return true;
}

bool OutputFile::write(const void* data, std::size_t size) {
  m_size += size;
  if (!m_file || m_error != 0) return false;
  return check(size == 0 || std::fwrite(data, 1, size, m_file) == size);
}

bool OutputFile::overwrite(std::uint64_t position, const void* data, std::size_t size) {
  if (!m_file || m_error != 0) return false;
  return check(fseeko(m_file, position, SEEK_SET) == 0 &&
               (size == 0 || std::fwrite(data, 1, size, m_file) == size) &&
               fseeko(m_file, 0, SEEK_END) == 0);
}

bool OutputFile::close(bool isComplete) {
  if (m_file) {
    check(!std::ferror(m_file));
    check(std::fclose(std::exchange(m_file, nullptr)) == 0);
    if (isComplete && m_error == 0) check(m_replacement->finalize());
  }
  m_replacement.reset();  // with what isn't whole
  return isComplete && m_error == 0;
}

krString::IString OutputFile::errorText() const { return krOS::getWin32ErrorMessage(m_error); }

bool OutputFile::check(bool succeeded) {
  if (!succeeded && m_error == 0) m_error = errno != 0 ? errno : EIO;
  return succeeded;
}

}  // namespace krSupport
