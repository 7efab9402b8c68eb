#pragma once

#include <memory>
#include <vector>

#include "support/images/RasterFile.h"

struct jpeg_common_struct;

namespace krSupport {

// Writes baseline JPEG files from pixels of three bytes: red, green, blue. The top row comes first;
// with `flip` the rows of a buffer, of a tile set, or of each call of a stream are taken last
// first.
class JpegFile : public RasterFile {
 public:
  enum DensityUnit { kNoUnit, kPerInch, kPerCentimetre };

  JpegFile();
  ~JpegFile();  // ends an open stream

  void setRes(int width, int height, bool flip);
  void setRGB(const unsigned char* rgb, int width, int height, bool flip);
  void setDensity(int unit, int x, int y);
  // 1 to 100. Below 100, and in memory, colours have half the resolution of the brightness.
  void setQuality(int quality) { m_quality = quality; }

  bool write(const krString::IString& path, int quality);
  bool write(const krString::IString& path, const TileSet& tiles);
  bool encode(std::vector<unsigned char>& file);  // the buffer, into memory

  bool beginOutStream(const krString::IString& path);
  bool writeOutStream(const unsigned char* rows, int rowCount);
  bool endOutStream();

 protected:
  // Throws a krUtil::Error through the library, which would otherwise end the process.
  [[noreturn]] static void JPEGLIB_Error_Handler(jpeg_common_struct* record);

 private:
  struct Stream;

  template <class Step>
  bool attempt(Step step);
  bool hasValidSize() const;
  bool startCompressing(std::FILE* destination);

  std::unique_ptr<Stream> m_stream;
  const unsigned char* m_pixels = nullptr;
  bool m_flip = false;
  int m_quality = 100;
  int m_densityUnit = kPerInch;
  int m_xDensity = 72, m_yDensity = 72;
};

}  // namespace krSupport
