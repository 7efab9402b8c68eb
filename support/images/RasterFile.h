#pragma once

#include "support/images/OutputFile.h"
#include "support/images/TileSet.h"

namespace krSupport {

// What the writers of pictures share. Each writes a buffer that it borrows, or a tile set of the
// size given to `setRes`, or a stream: beginOutStream, writeOutStream until all rows are there,
// endOutStream. Nothing is thrown. Only a whole picture takes the place of an old file: input that
// is refused, missing rows and a full disk leave that one. One thread at a time.
class RasterFile {
 public:
  RasterFile(const RasterFile&) = delete;
  RasterFile& operator=(const RasterFile&) = delete;

  int getWidth() const { return m_width; }
  int getHeight() const { return m_height; }
  const krString::IString& getErrorMessage() const { return m_errorMessage; }  // in English

 protected:
  RasterFile() = default;
  ~RasterFile() = default;

  void setSize(int width, int height);  // and forgets the last error
  bool hasSize() const { return m_width > 0 && m_height > 0; }

  // These set the message and return false.
  template <class... Arguments>
  bool fail(const char16_t* format, const Arguments&... arguments) {
    m_errorMessage.format(format, arguments...);
    return false;
  }
  bool failForInvalidData() { return fail(u"Invalid image data provided."); }

  bool open(OutputFile& file, const krString::IString& path);  // prints its failure too
  bool close(OutputFile& file, bool isComplete = true);

  int m_width = 0, m_height = 0;
  krString::IString m_errorMessage;
};

}  // namespace krSupport
