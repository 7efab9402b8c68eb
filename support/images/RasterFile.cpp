#include "support/images/RasterFile.h"

namespace krSupport {

void RasterFile::setSize(int width, int height) {
  m_width = width;
  m_height = height;
  m_errorMessage.erase();
}

bool RasterFile::open(OutputFile& file, const krString::IString& path) {
  if (file.open(path)) return true;
  fail(u"Can't open %S (%S)\n", path, file.errorText());
  std::fputs(m_errorMessage.asUTF8(), stderr);
  return false;
}

bool RasterFile::close(OutputFile& file, bool isComplete) {
  const bool closed = file.close(isComplete);
  if (file.hasFailed()) fail(u"Can't write the file (%S)\n", file.errorText());
  return closed;
}

}  // namespace krSupport
