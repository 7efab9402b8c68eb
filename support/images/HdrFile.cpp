#include "support/images/HdrFile.h"

#include <cstring>

#include "krPicture/Rgbe.h"
#include "support/images/InputFile.h"
#include "support/images/TileRows.h"

namespace krSupport {

namespace rgbe = krPicture::rgbe;
using Pixel = krImage::FloatPixel3<float>;

// A window that moves through the file, so that the bytes are still in the cache when decoded.
class HdrFile::Input {
 public:
  explicit Input(const IString& path) : m_file(path) {}

  std::uint64_t size() const { return m_file.size(); }

  // What comes next: at least `count` bytes, or all that is left. The caller takes from its front.
  rgbe::Bytes& ahead(std::size_t count) {
    constexpr std::size_t kReadAhead = 256 << 10;
    if (m_ahead.size() >= count || m_end == size()) return m_ahead;
    const std::uint64_t start = m_end - m_ahead.size();
    m_window.resize(std::min<std::uint64_t>(2 * count + kReadAhead, size() - start));
    m_end = start + m_window.size();
    if (!m_file.read(start, m_window.data(), m_window.size())) {
      m_window.clear();
      m_end = size();
    }
    return m_ahead = m_window;
  }

  // Without its line feed. No text has a line that begins with a zero byte.
  bool takeLine(std::string& line) {
    line.clear();
    for (rgbe::Bytes& rest = ahead(1); !rest.empty(); ahead(1)) {
      const char c = char(rest.front());
      rest = rest.subspan(1);
      if (c == '\n') return true;
      if (c == 0 && line.empty()) return false;
      line += c;
    }
    return false;
  }

 private:
  const InputFile m_file;
  std::vector<std::uint8_t> m_window;
  rgbe::Bytes m_ahead;
  std::uint64_t m_end = 0;  // of the window, in the file
};

namespace {

void readSetting(const std::string& line, std::string_view name, float& value) {
  if (!line.starts_with(name)) return;
  const char *start = line.c_str() + name.size(), *end = start;
  const double number = krString::toDouble(start, &end);
  if (end != start) value = float(number);
}

}  // namespace

HdrFile::~HdrFile() { dropPixels(); }

void HdrFile::setRes(int width, int height, bool flip) {
  m_width = width;
  m_height = height;
  m_flip = flip;
}

void HdrFile::setData(float* pixels, int width, int height) {
  setRawData(pixels);
  setRes(width, height, m_flip);
}

void HdrFile::setRawData(float* pixels) {
  m_pixels = pixels;
  m_pixelsAreAnImages = false;
}

void HdrFile::destroy() {
  if (!m_pixelsAreAnImages) delete[] m_pixels;
  setRawData(nullptr);
}

void HdrFile::dropPixels() { m_autoDestroy ? destroy() : setRawData(nullptr); }

bool HdrFile::create(int width, int height) {
  dropPixels();
  setRes(width, height, m_flip);
  if (width <= 0 || height <= 0) return false;
  const std::size_t count = 3 * std::size_t(width) * height;
  try {
    m_pixels = new float[count];
  } catch (const std::bad_alloc&) {
    return false;
  }
  HdrImage::preferLargePages(m_pixels, count * sizeof(float));
  return true;
}

void HdrFile::bindTo(HdrImage& image) {
  Pixel* const pixels = reinterpret_cast<Pixel*>(m_pixels);
  if (!pixels) {
    image.setSize(0, 0);
  } else if (!m_pixelsAreAnImages) {
    image.bind(pixels, m_width, m_height, true);
    m_pixelsAreAnImages = true;
  } else if (pixels != image.pixels()) {  // another image's, which can't be given away
    image.setSize(m_width, m_height);
    std::copy_n(pixels, image.area(), image.pixels());
  }
}

void HdrFile::bindFrom(HdrImage& image) {
  dropPixels();
  setData(static_cast<float*>(image.data()), image.xSize(), image.ySize());
  m_pixelsAreAnImages = true;
}

bool HdrFile::load(const IString& path) {
  Input input(path);
  if (readHeader(input) && readPixels(input)) return true;
  dropPixels();
  setRes(0, 0, m_flip);
  return false;
}

bool HdrFile::readHeader(Input& input) {
  constexpr std::size_t kLongestProgramType = 15;
  m_programType.clear();
  m_gamma = m_exposure = 1;
  std::string line;
  if (!input.takeLine(line)) return false;
  if (line.starts_with("#?")) {
    m_programType = line.substr(2, kLongestProgramType);
    m_programType = m_programType.substr(0, std::strcspn(m_programType.c_str(), " \t\r\v\f"));
  }
  while (!line.empty()) {
    readSetting(line, "GAMMA=", m_gamma);
    readSetting(line, "EXPOSURE=", m_exposure);
    if (!input.takeLine(line)) return false;
  }
  long long width = 0, height = 0;
  if (!input.takeLine(line) ||
      std::sscanf(line.c_str(), "-Y %18lld +X %18lld", &height, &width) != 2)
    return false;
  setRes(int(width), int(height), m_flip);
  return width > 0 && height > 0 && m_width == width && m_height == height;
}

bool HdrFile::readPixels(Input& input) {
  constexpr std::uint64_t kMostPixelsPerByte = 16;  // four runs of 127 take 8 bytes
  if (std::uint64_t(m_width) * m_height > kMostPixelsPerByte * input.size()) return false;
  if (!create(m_width, m_height)) return false;
  rgbe::LineDecoder decoder(m_width);
  for (int y = 0; y < m_height; ++y) {
    float* const row = m_pixels + 3 * std::size_t(m_width) * y;
    if (!decoder.decode(input.ahead(decoder.longestLine()), row)) return false;
  }
  return true;
}

bool HdrFile::save(const IString& path, bool runLength) {
  if (!m_pixels || !beginOutStream(path, runLength)) return false;
  writeOutStream(m_pixels, m_height);
  return endOutStream();
}

bool HdrFile::write(const IString& path, const TileSet& tiles) {
  TileRows rows(tiles, {m_width, m_height, 4}, m_flip);
  if (!rows.fit() || !beginOutStream(path, false)) return false;
  for (int i = 0; i < m_height && m_file.write(rows.row(i), 4 * std::size_t(m_width)); ++i)
    --m_rowsLeft;
  return endOutStream();
}

bool HdrFile::beginOutStream(const IString& path, bool runLength) {
  endOutStream();
  if (m_width <= 0 || m_height <= 0 || !m_file.open(path)) return false;
  m_runLength = runLength;
  m_rowsLeft = m_height;
  return writeHeader();
}

bool HdrFile::writeHeader() {
  krString::CString text;
  text.format("#?%s\nGAMMA=%g\nEXPOSURE=%g\nFORMAT=32-bit_rle_rgbe\n\n-Y %d +X %d\n",
              m_programType.c_str(), m_gamma, m_exposure, m_height, m_width);
  return m_file.write(text.asChar(), text.length());
}

bool HdrFile::writeOutStream(const float* rows, int rowCount) {
  if (!m_file.isOpen() || !rows || rowCount > m_rowsLeft) return false;
  std::vector<std::uint8_t> line;
  for (int i = 0; i < rowCount; ++i, --m_rowsLeft) {
    const std::size_t row = m_flip ? rowCount - 1 - i : i;
    rgbe::encodeLine(rows + 3 * row * m_width, m_width, m_runLength, line);
    if (!m_file.write(line.data(), line.size())) return false;
  }
  return true;
}

bool HdrFile::endOutStream() {
  if (!m_file.isOpen()) return true;
  return m_file.close(m_rowsLeft == 0);
}

}  // namespace krSupport
