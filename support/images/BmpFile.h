#pragma once

#include "support/images/RasterFile.h"

namespace krSupport {

// Writes 24-bit bitmap files. Buffers and streams have the bottom row first, and pixels of three
// bytes: blue, green, red. Tile sets are RGB or RGBA.
class BmpFile : public RasterFile {
 public:
  void setRes(int width, int height) { setSize(width, height); }
  void setBGR(const unsigned char* bgr, int width, int height);
  void setRGB(unsigned char* rgb, int width, int height);  // turns the caller's buffer into BGR
  void setDensity(int xPixelsPerMetre, int yPixelsPerMetre);

  bool write(const krString::IString& path);
  bool write(const krString::IString& path, const TileSet& tiles);

  bool beginOutStream(const krString::IString& path);
  bool writeOutStream(const unsigned char* rows, int rowCount);
  bool endOutStream();

 private:
  OutputFile m_file;
  int m_rowsLeft = 0;
  const unsigned char* m_pixels = nullptr;
  int m_xDensity = 2835, m_yDensity = 2835;  // 72 to the inch
};

}  // namespace krSupport
