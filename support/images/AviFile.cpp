/*
 * Writes an AVI movie in one pass: a header to hold the place, the frames as they come, then an
 * index, and last the true header over the first one. `create` opens the file and settles the
 * compression, `addFrame` turns pixels into a chunk and notes its size, and `close` builds index
 * and header from those sizes. The choice of compressor is one static variable shared by all
 * movies, and a movie reads it once, in `create`. A failed frame sets `m_failed`, which `close`
 * reports.
 */
#include "support/images/AviFile.h"

#include <algorithm>

#include "support/images/AviFormat.h"
#include "support/images/JpegFile.h"

namespace krSupport {

using krString::IString;

namespace {

constexpr struct {
  unsigned long handler;
  const char16_t* description;
} kCompressors[] = {{avi::kUncompressed, u"Full Frames (Uncompressed)"},
                    {avi::kMotionJpeg, u"Motion JPEG"}};

constexpr int kBitsPerPixel = 24;
constexpr int kLongestSide = INT16_MAX;  // the stream's header has no more bits for it
constexpr std::uint32_t kIndexEntrySize = 16;

// Starts as 0 and 0, which `create` takes as no compression.
struct {
  unsigned long handler = 0, quality = 0;
} sCompressorOption;

// Handler 0 is what a lookup without a match gives, so an unknown description ends as
// uncompressed. A quality above 10000 becomes 0, which `jpegQuality` turns into the usual one.
void createCompression(unsigned long handler, unsigned long quality) {
  sCompressorOption.handler = handler != 0 ? handler : avi::kUncompressed;
  sCompressorOption.quality = quality <= AviFile::kBestQuality ? quality : 0;
}

// Scales 1 to 10000 down to 1 to 100: 5000 gives 50, while 50 gives 0 and is raised to 1. The
// result must not be 0, since `m_jpegQuality` uses that for plain frames. The range is checked
// here too because `selectCompressionOption` stores its values unchecked.
int jpegQuality(unsigned long quality) {
  constexpr int kUsual = 90;  // no blocks to be seen in rendered pictures
  if (quality == 0 || quality > AviFile::kBestQuality) return kUsual;
  return std::max(int(quality / 100), 1);
}

// The padding byte takes up space but is not part of the size that the chunk states: 5 bytes of
// data take 8 + 5 + 1 = 14.
std::uint64_t chunkSize(std::uint64_t dataSize) {
  return avi::kChunkHeaderSize + dataSize + dataSize % 2;
}

}  // namespace

IString AviFile::getDescriptionByHandler(unsigned long handler) {
  for (const auto& compressor : kCompressors)
    if (compressor.handler == handler) return compressor.description;
  return {};
}

unsigned long AviFile::getHandlerByDescription(const IString& description) {
  for (const auto& compressor : kCompressors)
    if (description.compareNoCase(compressor.description) == 0) return compressor.handler;
  return 0;
}

unsigned long AviFile::getCompressorHandler() { return sCompressorOption.handler; }
unsigned long AviFile::getCompressorQuality() { return sCompressorOption.quality; }

bool AviFile::selectCompressionOption(unsigned long /*window*/, unsigned long handler,
                                      unsigned long quality, int /*width*/, int /*height*/) {
  sCompressorOption = {handler, quality};
  return false;
}

// A movie that is still open is finished first. The sides are checked and the file is opened
// before the compressor changes, so a refusal up to there keeps the old choice.
bool AviFile::create(const IString& path, int width, int height, int framesPerSecond,
                     int /*frameCount*/, const IString& compressor, unsigned long quality) {
  close();
  if (std::min({width, height, framesPerSecond}) < 1 || std::max(width, height) > kLongestSide)
    return false;
  if (!m_file.open(path)) return false;
  if (!compressor.isEmpty()) createCompression(getHandlerByDescription(compressor), quality);

  m_width = width;
  m_height = height;
  m_framesPerSecond = framesPerSecond;
  const bool compresses = sCompressorOption.handler == avi::kMotionJpeg;
  m_jpegQuality = compresses ? jpegQuality(sCompressorOption.quality) : 0;
  m_frameSizes.clear();
  // The sizes must be cleared before this. The number of frames changes values in the header but
  // not its length, so the final one fits exactly over this one.
  const Record empty = header();  // `close` replaces it
  m_failed = !m_file.write(empty.data(), empty.size());
  return !m_failed;
}

bool AviFile::addFrame(const unsigned char* rgb) {
  if (!m_file.isOpen() || m_failed) return false;
  // A null buffer counts as a failure too, and so ends the movie.
  m_failed = !rgb || !encodeFrame(rgb) || !writeFrame();
  return !m_failed;
}

std::uint64_t AviFile::bitmapSize() const {
  return avi::rowBytes(m_width, kBitsPerPixel) * m_height;
}

// The rows keep their order, as both sides have the bottom row first. The zeros from `assign`
// remain as padding: 5 pixels are 15 bytes in a row of 16.
void AviFile::makeDib(const unsigned char* rgb) {
  m_frame.assign(bitmapSize(), 0);
  for (int y = 0; y < m_height; ++y) {
    unsigned char* bgr = &m_frame[y * avi::rowBytes(m_width, kBitsPerPixel)];
    for (int x = 0; x < m_width; ++x, rgb += 3, bgr += 3) std::reverse_copy(rgb, rgb + 3, bgr);
  }
}

bool AviFile::encodeFrame(const unsigned char* rgb) {
  if (!m_jpegQuality) {
    makeDib(rgb);
    return true;
  }
  JpegFile picture;
  picture.setRGB(rgb, m_width, m_height, true);
  picture.setQuality(m_jpegQuality);
  return picture.encode(m_frame);
}

bool AviFile::writeFrame() {
  const std::size_t size = m_frame.size();
  // Counts this frame's entry as well, so that the index still fits if this is the last frame. The
  // test comes before the size is noted, or the index would list a frame that was refused.
  const std::uint64_t indexSize = chunkSize(kIndexEntrySize * (m_frameSizes.size() + 1));
  if (m_file.size() + chunkSize(size) + indexSize > UINT32_MAX) return false;
  m_frameSizes.push_back(size);
  const Record start = Record().text(frameCode()).u32(size);
  return m_file.write(start.data(), start.size()) && m_file.write(m_frame.data(), size) &&
         m_file.write("", size % 2);
}

bool AviFile::close() {
  if (!m_file.isOpen()) return true;
  // Has to come straight after the last frame, where the sizes in the header place it.
  writeIndex();
  const Record complete = header();
  m_file.overwrite(0, complete.data(), complete.size());
  // Assigning a new vector gives the memory back, which `clear` would not do.
  m_frame = std::vector<unsigned char>();
  // The file is closed even after a failed frame, hence this order of the operands.
  return m_file.close() && !m_failed;
}

void AviFile::writeIndex() {
  constexpr std::uint32_t kKeyFrame = 0x10;
  Record index;
  index.text("idx1").u32(kIndexEntrySize * m_frameSizes.size());
  std::uint32_t offset = 4;  // from the name of the frames' list
  for (const std::uint32_t size : m_frameSizes) {
    index.text(frameCode()).u32(kKeyFrame).u32(offset).u32(size);
    // With frames of 48 bytes the offsets are 4, 60, 116 and so on.
    offset += chunkSize(size);
  }
  m_file.write(index.data(), index.size());
}

// All that stands before the first frame.
AviFile::Record AviFile::header() const {
  constexpr std::uint32_t kHasIndex = 0x10;
  std::uint32_t largestFrame = 0, frameListSize = 4;
  for (const std::uint32_t size : m_frameSizes) {
    largestFrame = std::max(largestFrame, size);
    frameListSize += chunkSize(size);
  }

  // Microseconds for a frame, and the most bytes in a second; padding, flags, frames, the first
  // frame; streams, the largest frame, width, height.
  Record movie;
  // The division rounds down: 25 frames a second give 40000, and 24 give 41666.
  movie.u32(1'000'000 / m_framesPerSecond);
  movie.u32(std::min<std::uint64_t>(std::uint64_t(largestFrame) * m_framesPerSecond, UINT32_MAX));
  movie.u32(0).u32(kHasIndex).u32(m_frameSizes.size()).u32(0);
  movie.u32(1).u32(largestFrame).u32(m_width).u32(m_height).zeros(16);

  Record headers;
  headers.text("hdrl").text("avih").sized(movie).text("LIST").sized(streamList(largestFrame));
  Record body;
  body.text("AVI ").text("LIST").sized(headers).text("LIST").u32(frameListSize);
  // Counts all that follows this field. `body` ends with the size of the frames' list but not its
  // contents, and `frameListSize` began at 4 for the name "movi".
  const std::uint32_t size =
      body.size() + frameListSize + chunkSize(kIndexEntrySize * m_frameSizes.size());
  return Record().text("RIFF").u32(size).append(body).text("movi");
}

AviFile::Record AviFile::streamList(std::uint32_t largestFrame) const {
  // Plain pixels are 0 here, not the code `kUncompressed` by which callers choose them.
  const std::uint32_t compression = m_jpegQuality ? avi::kMotionJpeg : 0;
  // Kind, compression, then flags, language and delay; scale, rate, start, length; the largest
  // frame, then quality and sample size; the rectangle.
  Record stream;
  stream.text("vids").u32(compression).zeros(12);
  stream.u32(1).u32(m_framesPerSecond).u32(0).u32(m_frameSizes.size());
  stream.u32(largestFrame).zeros(8);
  stream.u16(0).u16(0).u16(m_width).u16(m_height);

  Record bitmap;
  // A positive height says that the bottom row comes first, which is how `makeDib` leaves it.
  bitmap.u32(avi::kBitmapHeaderSize).u32(m_width).u32(m_height).u16(1).u16(kBitsPerPixel);
  bitmap.u32(compression).u32(bitmapSize()).zeros(16);  // no resolution, no palette
  return Record().text("strl").text("strh").sized(stream).text("strf").sized(bitmap);
}

}  // namespace krSupport
