#include "support/images/TiffFile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <tiffio.h>

#include <algorithm>
#include <climits>
#include <cstdint>
#include <new>

#include "krOS/ProtectedWrite.h"
#include "krPicture/Picture.h"
#include "support/images/TileRows.h"

namespace krSupport {

using krString::IString;

namespace {

constexpr std::size_t kStripBytes = 10 << 20;
constexpr std::size_t kMinRowsPerStrip = 10;

// No compression packs more bytes than this into one; runs in Zstandard come nearest.
constexpr double kHighestCompression = 32768;

// Leaves the file open: the library's own closing would not tell of a failure.
using Tiff = std::unique_ptr<TIFF, decltype(&TIFFCleanup)>;

int ignoreMessage(TIFF*, void*, const char*, const char*, va_list) { return 1; }

// The library takes no more than `memoryLimit` bytes in one piece; 0 means any amount.
Tiff openTiff(const krOS::Descriptor& file, const char* mode, tmsize_t memoryLimit) {
  if (!file) return Tiff(nullptr, TIFFCleanup);
  TIFFOpenOptions* options = TIFFOpenOptionsAlloc();
  TIFFOpenOptionsSetErrorHandlerExtR(options, ignoreMessage, nullptr);
  TIFFOpenOptionsSetWarningHandlerExtR(options, ignoreMessage, nullptr);
  TIFFOpenOptionsSetMaxSingleMemAlloc(options, memoryLimit);
  Tiff tiff(TIFFFdOpenExt(file.get(), "picture", mode, options), TIFFCleanup);
  TIFFOpenOptionsFree(options);
  return tiff;
}

template <class T>
T getTag(TIFF* tiff, std::uint32_t tag) {
  T value = 0;
  TIFFGetFieldDefaulted(tiff, tag, &value);
  return value;
}

struct StoredLayout {
  explicit StoredLayout(TIFF* tiff)
      : width(getTag<std::uint32_t>(tiff, TIFFTAG_IMAGEWIDTH)),
        height(getTag<std::uint32_t>(tiff, TIFFTAG_IMAGELENGTH)),
        samples(getTag<std::uint16_t>(tiff, TIFFTAG_SAMPLESPERPIXEL)),
        compression(getTag<std::uint16_t>(tiff, TIFFTAG_COMPRESSION)),
        orientation(getTag<std::uint16_t>(tiff, TIFFTAG_ORIENTATION)) {
    const int colours = getTag<std::uint16_t>(tiff, TIFFTAG_PHOTOMETRIC);
    const bool isGrey = colours == PHOTOMETRIC_MINISBLACK && samples == 1;
    const bool isColour = colours == PHOTOMETRIC_RGB && (samples == 3 || samples == 4) &&
                          getTag<std::uint16_t>(tiff, TIFFTAG_PLANARCONFIG) == PLANARCONFIG_CONTIG;
    const bool isTurned = orientation > ORIENTATION_TOPLEFT && orientation <= ORIENTATION_LEFTBOT &&
                          orientation != ORIENTATION_BOTLEFT;
    isPlain = getTag<std::uint16_t>(tiff, TIFFTAG_BITSPERSAMPLE) == 8 && !TIFFIsTiled(tiff) &&
              (isGrey || isColour) && !hasColoursTimesAlpha(tiff) && !isTurned;
  }

  static bool hasColoursTimesAlpha(TIFF* tiff) {
    std::uint16_t count = 0, *kinds = nullptr;
    TIFFGetFieldDefaulted(tiff, TIFFTAG_EXTRASAMPLES, &count, &kinds);
    return count > 0 && kinds[0] == EXTRASAMPLE_ASSOCALPHA;
  }

  // The most bytes that one byte of the file can stand for.
  double highestCompression() const {
    switch (compression) {
      case COMPRESSION_NONE:
        return 1;
      case COMPRESSION_PACKBITS:
        return 128;
      case COMPRESSION_LZW:
      case COMPRESSION_DEFLATE:
      case COMPRESSION_ADOBE_DEFLATE:
      case COMPRESSION_JPEG:
        return 2048;
      default:
        return kHighestCompression;
    }
  }

  // Keeps a few bytes from taking gigabytes of memory, also where they hold a single colour.
  bool fitsInto(double fileSize) const {
    if (width < 1 || height < 1 || width > INT_MAX || height > INT_MAX) return false;
    const double pixels = double(width) * height;
    return pixels * samples <= fileSize * highestCompression() &&
           (pixels <= 1 << 28 || fileSize >= 1 << 20);
  }

  std::uint32_t width, height;
  int samples, compression, orientation;
  bool isPlain;  // its rows are those of an image buffer
};

// Returns the number of rows that were read.
std::uint32_t readPlain(TIFF* tiff, const StoredLayout& layout, unsigned char* pixels) {
  const std::size_t rowBytes = std::size_t(layout.width) * layout.samples;
  std::uint32_t row = 0;
  for (; row < layout.height; ++row) {
    const std::size_t place =
        layout.orientation == ORIENTATION_BOTLEFT ? row : layout.height - 1 - row;
    if (TIFFReadScanline(tiff, pixels + place * rowBytes, row, 0) < 0) break;
  }
  return row;
}

unsigned char toByte(float value) {
  return static_cast<unsigned char>(std::clamp(value, 0.f, 1.f) * 255 + 0.5f);
}

}  // namespace

struct TiffFile::Stream {
  explicit Stream(const IString& path)
      : path(path), replacement(path), file(begin()), tiff(openTiff(file, "w", 0)) {}

  krOS::Descriptor begin() {
    replacement.skipDiskWait();
    return replacement.init() ? replacement.create() : krOS::Descriptor();
  }

  IString path;
  krOS::ProtectedWrite replacement;
  krOS::Descriptor file;
  Tiff tiff;
  int scanline = 0;
  bool failed = false;
};

TiffFile::TiffFile() = default;
TiffFile::~TiffFile() = default;

void TiffFile::setRes(int width, int height, int samplesPerPixel, bool flip) {
  setSize(width, height);
  m_samplesPerPixel = samplesPerPixel;
  m_flip = flip;
}

void TiffFile::setRGBA(const unsigned char* pixels, int width, int height, bool flip) {
  m_pixels = pixels;
  setRes(width, height, 4, flip);
}

void TiffFile::setRGB(const unsigned char* pixels, int width, int height, bool flip) {
  m_pixels = pixels;
  setRes(width, height, 3, flip);
}

void TiffFile::setGreyscale(const unsigned char* pixels, int width, int height, bool flip) {
  m_pixels = pixels;
  setRes(width, height, 1, flip);
}

void TiffFile::setDensity(int unit, int x, int y) {
  m_densityUnit = unit;
  m_xDensity = x;
  m_yDensity = y;
}

std::size_t TiffFile::rowBytes() const {
  return std::size_t(m_width) * m_samplesPerPixel * bytesPerSample();
}

bool TiffFile::write(const IString& path) {
  if (!m_pixels) return failForInvalidData();
  if (!beginOutStream(path)) return false;
  writeOutStream(m_pixels, m_height);
  return endOutStream();
}

bool TiffFile::write(const IString& path, const TileSet& tiles) {
  TileRows rows(tiles, {m_width, m_height, m_samplesPerPixel, bytesPerSample()}, m_flip);
  if (!rows.fit()) return failForInvalidData();
  if (!beginOutStream(path)) return false;
  for (int i = 0; i < m_height; ++i)
    if (!writeOutStream(rows.row(i), 1)) break;
  return endOutStream();
}

bool TiffFile::beginOutStream(const IString& path) {
  m_stream.reset();
  if (!hasSize()) return fail(u"Invalid image size provided.");
  if (m_samplesPerPixel != 1 && m_samplesPerPixel != 3 && m_samplesPerPixel != 4)
    return failForInvalidData();
  auto stream = std::make_unique<Stream>(path);
  if (!stream->tiff) return fail(u"Can't open %S\n", path);
  m_stream = std::move(stream);
  setTags();
  return true;
}

void TiffFile::setTags() {
  TIFF* tiff = m_stream->tiff.get();
  const int rowsThatFit = int(kStripBytes / rowBytes());
  TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP,
               rowsThatFit > m_height ? m_height : std::max<int>(rowsThatFit, kMinRowsPerStrip));
  TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, m_width);
  TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, m_height);
  TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, m_samplesPerPixel);
  if (m_isFloat) TIFFSetField(tiff, TIFFTAG_SAMPLEFORMAT, SAMPLEFORMAT_IEEEFP);
  TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, 8 * bytesPerSample());
  TIFFSetField(tiff, TIFFTAG_ORIENTATION, ORIENTATION_TOPLEFT);
  TIFFSetField(tiff, TIFFTAG_COMPRESSION, COMPRESSION_LZW);
  TIFFSetField(tiff, TIFFTAG_RESOLUTIONUNIT, m_densityUnit);
  TIFFSetField(tiff, TIFFTAG_XRESOLUTION, double(m_xDensity));
  TIFFSetField(tiff, TIFFTAG_YRESOLUTION, double(m_yDensity));
  TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, isGreyScale() ? PHOTOMETRIC_MINISBLACK : PHOTOMETRIC_RGB);
  TIFFSetField(tiff, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
  const std::uint16_t alpha = EXTRASAMPLE_UNASSALPHA;
  if (m_samplesPerPixel == 4) TIFFSetField(tiff, TIFFTAG_EXTRASAMPLES, 1, &alpha);
}

bool TiffFile::failToWrite() {
  m_stream->failed = true;
  return fail(u"Write %S (scanline %d) failed.\n", m_stream->path, m_stream->scanline);
}

bool TiffFile::writeOutStream(const unsigned char* rows, int rowCount) {
  if (!m_stream || m_stream->failed) return false;
  if (!rows || rowCount > m_height - m_stream->scanline) return failForInvalidData();
  for (int i = 0; i < rowCount; ++i, ++m_stream->scanline) {
    // Without a predictor and in the machine's byte order the library only reads the row.
    auto* row = const_cast<unsigned char*>(rows) + (m_flip ? rowCount - 1 - i : i) * rowBytes();
    if (TIFFWriteScanline(m_stream->tiff.get(), row, m_stream->scanline, 0) < 0)
      return failToWrite();
  }
  return true;
}

bool TiffFile::endOutStream() {
  if (!m_stream) return true;
  const bool flushed =
      !m_stream->failed && m_stream->scanline == m_height && TIFFFlush(m_stream->tiff.get());
  m_stream->tiff.reset();
  const bool done =
      (flushed && m_stream->file.close() && m_stream->replacement.finalize()) || failToWrite();
  m_stream.reset();
  return done;
}

bool TiffFile::read(const IString& path) {
  setRGB(nullptr, 0, 0, m_flip);
  const krOS::Descriptor file(path, O_RDONLY);
  struct stat status {};
  fstat(file.get(), &status);
  // Not mapped ("m"): a file that is cut meanwhile would end the process.
  const Tiff tiff = openTiff(file, "rm", tmsize_t(status.st_size * kHighestCompression));
  if (!tiff) return fail(u"Can't open %S\n", path);

  const StoredLayout layout(tiff.get());
  if (!layout.isPlain) return readConverted(path);
  std::unique_ptr<unsigned char[]> pixels;
  if (layout.fitsInto(status.st_size)) {
    const std::size_t size = std::size_t(layout.width) * layout.height * layout.samples;
    pixels.reset(new (std::nothrow) unsigned char[size]());
  }
  const std::uint32_t rows = pixels ? readPlain(tiff.get(), layout, pixels.get()) : 0;
  if (!pixels || rows < layout.height) return fail(u"Read %S (scanline %d) failed.\n", path, rows);

  m_pixels = pixels.release();
  m_isFloat = false;
  setRes(layout.width, layout.height, layout.samples, m_flip);
  return true;
}

bool TiffFile::readConverted(const IString& path) {
  krPicture::Picture picture;
  std::unique_ptr<unsigned char[]> pixels;
  if (krPicture::load(path.asWChar(), picture) && !picture.isLinear)
    pixels.reset(new (std::nothrow) unsigned char[std::size_t(4) * picture.width * picture.height]);
  if (!pixels) return fail(u"Read %S (scanline %d) failed.\n", path, 0);

  const std::size_t rowSamples = std::size_t(4) * picture.width;
  unsigned char* to = pixels.get();
  for (std::size_t row = picture.height; row-- > 0; to += rowSamples) {
    if (picture.isFloat)
      std::transform(&picture.floats[row * rowSamples],
                     &picture.floats[row * rowSamples] + rowSamples, to, toByte);
    else
      std::copy_n(&picture.bytes[row * rowSamples], rowSamples, to);
  }
  m_isFloat = false;
  setRGBA(pixels.release(), picture.width, picture.height, m_flip);
  return true;
}

}  // namespace krSupport
