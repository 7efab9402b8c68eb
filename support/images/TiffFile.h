#pragma once

#include <memory>

#include "support/images/RasterFile.h"

namespace krSupport {

// Writes LZW-compressed TIFF files of grey, RGB or RGBA pixels, in bytes or floats, and reads TIFF
// files into bytes. The top row is written first; with `flip` the rows of a buffer, of a tile set,
// or of each call of a stream are taken last first.
class TiffFile : public RasterFile {
 public:
  enum DensityUnit { kNoUnit = 1, kPerInch, kPerCentimetre };

  TiffFile();
  ~TiffFile();  // ends an open stream

  void setRes(int width, int height, int samplesPerPixel, bool flip);  // 1, 3 or 4 samples
  void setRGBA(const unsigned char* pixels, int width, int height, bool flip);
  void setRGB(const unsigned char* pixels, int width, int height, bool flip);
  void setGreyscale(const unsigned char* pixels, int width, int height, bool flip);
  void setFloatChannel(bool isFloat) { m_isFloat = isFloat; }
  void setDensity(int unit, int x, int y);

  bool write(const krString::IString& path);
  bool write(const krString::IString& path, const TileSet& tiles);

  bool beginOutStream(const krString::IString& path);
  bool writeOutStream(const unsigned char* rows, int rowCount);
  bool endOutStream();

  // Makes a new image buffer, bottom row first, which the caller frees with delete[]. Plain 8-bit
  // grey, RGB and RGBA come as they are; other kinds, but not floats, as RGBA. Alpha is not
  // multiplied in. After a failure there is no buffer and no size.
  bool read(const krString::IString& path);

  unsigned char* getImageBuffer() const { return const_cast<unsigned char*>(m_pixels); }
  int getSamplesPerPixel() const { return m_samplesPerPixel; }
  bool isGreyScale() const { return m_samplesPerPixel == 1; }
  bool isFlip() const { return m_flip; }

 private:
  struct Stream;

  int bytesPerSample() const { return m_isFloat ? sizeof(float) : 1; }
  std::size_t rowBytes() const;
  bool readConverted(const krString::IString& path);
  void setTags();
  bool failToWrite();

  std::unique_ptr<Stream> m_stream;
  const unsigned char* m_pixels = nullptr;
  int m_samplesPerPixel = 3;
  bool m_isFloat = false;
  bool m_flip = false;
  int m_densityUnit = kPerInch;
  int m_xDensity = 72, m_yDensity = 72;
};

}  // namespace krSupport
