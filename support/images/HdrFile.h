#pragma once

#include <string>

#include "image/Image.h"
#include "support/images/OutputFile.h"
#include "support/images/TileSet.h"

namespace krSupport {

using HdrImage = krImage::TypedImage<krImage::FloatPixel3<float>>;

// Reads and writes Radiance pictures (".hdr"). Pixels are three floats, the top row first; with
// `flip` the rows of the pixels, of a tile set, or of each call of a stream are written last first.
// Gamma and exposure are only noted in the file. One thread at a time.
class HdrFile {
 public:
  using IString = krString::IString;

  HdrFile() = default;
  ~HdrFile();

  // These replace the pixels; those of `create` are not set. A failed `load` leaves none.
  bool create(int width, int height);
  bool load(const IString& path);

  bool save(const IString& path, bool runLength);
  // The set has the size given to setRes, and bytes that are red, green, blue and exponent already.
  bool write(const IString& path, const TileSet& tiles);

  bool beginOutStream(const IString& path, bool runLength);
  bool writeOutStream(const float* rows, int rowCount);
  bool endOutStream();  // false if rows are missing or could not be written

  void setRes(int width, int height, bool flip);
  int getWidth() const { return m_width; }
  int getHeight() const { return m_height; }
  float getGamma() const { return m_gamma; }
  void setGamma(float gamma) { m_gamma = gamma; }
  float getExposure() const { return m_exposure; }
  void setExposure(float exposure) { m_exposure = exposure; }

  // The setters free nothing. Unless auto destroy is switched off, what they are given must come
  // from new[] and ends with this object.
  void setData(float* pixels, int width, int height);
  void setRawData(float* pixels);
  float* getRawData() const { return m_pixels; }
  void setAutoDestroy(bool on) { m_autoDestroy = on; }
  void destroy();

  // After both the image owns the pixels, and this object sees them for as long as they last.
  void bindTo(HdrImage& image);
  void bindFrom(HdrImage& image);

 private:
  class Input;

  void dropPixels();
  bool readHeader(Input& input);
  bool readPixels(Input& input);
  bool writeHeader();

  int m_width = 0, m_height = 0;
  bool m_flip = false;
  std::string m_programType = "RGBE";
  float m_gamma = 1, m_exposure = 1;

  float* m_pixels = nullptr;
  bool m_pixelsAreAnImages = false;
  bool m_autoDestroy = true;

  OutputFile m_file;
  bool m_runLength = false;
  int m_rowsLeft = 0;
};

}  // namespace krSupport
