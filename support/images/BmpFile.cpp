/*
 * Writes uncompressed 24-bit bitmaps: a header, then rows filled up to a multiple of four bytes.
 * `beginOutStream` writes the header for the size set before, `writeOutStream` appends rows and
 * counts down `m_rowsLeft`, and `endOutStream` takes the file as complete if none are left. Both
 * `write` methods go through these three, one with a whole buffer and the other row by row from
 * tiles.
 */
#include "support/images/BmpFile.h"

#include <bit>
#include <cstdint>

#include "support/images/TileRows.h"

namespace krSupport {

using krString::IString;

namespace {

static_assert(std::endian::native == std::endian::little, "the header is stored as it lies");

constexpr int kChannels = 3;

// Packed, as the signature's two bytes would otherwise push the next field to offset 4 and the
// size to 56.
struct [[gnu::packed]] Header {
  char signature[2] = {'B', 'M'};
  std::uint32_t fileSize;
  std::uint32_t reserved = 0;
  std::uint32_t pixelOffset = 54;
  std::uint32_t infoSize = 40;  // from here on
  std::int32_t width, height;
  std::uint16_t planes = 1;
  std::uint16_t bitsPerPixel = 24;
  std::uint32_t compression = 0;
  std::uint32_t imageSize;
  std::int32_t xDensity, yDensity;
  std::uint32_t coloursUsed = 0, coloursImportant = 0;
};
static_assert(sizeof(Header) == 54);

std::size_t rowBytes(int width) { return std::size_t(width) * kChannels; }
// 5 pixels are 15 bytes and need 1 more. 4 pixels are 12, where the outer remainder turns 4 into
// 0.
std::size_t paddingBytes(int width) { return (4 - rowBytes(width) % 4) % 4; }

void swapRedAndBlue(unsigned char* pixels, std::int64_t count) {
  for (; count > 0; --count, pixels += kChannels) std::swap(pixels[0], pixels[2]);
}

}  // namespace

// Keeps the pointer and makes no copy, so the pixels must live until `write` is done.
void BmpFile::setBGR(const unsigned char* bgr, int width, int height) {
  m_pixels = bgr;
  setSize(width, height);
}

// The swap is done in place, so a second call with the same buffer would turn it back into RGB.
void BmpFile::setRGB(unsigned char* rgb, int width, int height) {
  setBGR(rgb, width, height);
  if (rgb && hasSize()) swapRedAndBlue(rgb, std::int64_t(width) * height);
}

void BmpFile::setDensity(int xPixelsPerMetre, int yPixelsPerMetre) {
  m_xDensity = xPixelsPerMetre;
  m_yDensity = yPixelsPerMetre;
}

bool BmpFile::write(const IString& path) {
  if (!m_pixels) return failForInvalidData();
  if (!beginOutStream(path)) return false;
  // The result can be dropped: a row that failed is still counted in `m_rowsLeft`, which
  // `endOutStream` checks.
  writeOutStream(m_pixels, m_height);
  return endOutStream();
}

bool BmpFile::write(const IString& path, const TileSet& tiles) {
  TileRows rows(tiles, {m_width, m_height, kChannels}, true);
  if (!rows.fit()) return failForInvalidData();
  if (!beginOutStream(path)) return false;
  std::vector<unsigned char> bgr(rowBytes(m_width));
  for (int i = 0; i < m_height; ++i) {
    // Copied because the swap works in place and must not change what `rows` hands out.
    std::copy_n(rows.row(i), bgr.size(), bgr.begin());
    swapRedAndBlue(bgr.data(), m_width);
    if (!writeOutStream(bgr.data(), 1)) break;
  }
  return endOutStream();
}

bool BmpFile::beginOutStream(const IString& path) {
  if (!hasSize()) return failForInvalidData();
  const std::uint64_t imageSize = (rowBytes(m_width) + paddingBytes(m_width)) * m_height;
  // The file's size has a field of 32 bits and includes the header's own 54 bytes.
  if (imageSize > UINT32_MAX - sizeof(Header)) return failForInvalidData();
  if (!open(m_file, path)) return false;
  m_rowsLeft = m_height;
  const Header header{.fileSize = std::uint32_t(sizeof(Header) + imageSize),
                      .width = m_width,
                      .height = m_height,
                      .imageSize = std::uint32_t(imageSize),
                      .xDensity = m_xDensity,
                      .yDensity = m_yDensity};
  return m_file.write(&header, sizeof(header)) || close(m_file);
}

bool BmpFile::writeOutStream(const unsigned char* rows, int rowCount) {
  if (!m_file.isOpen()) return false;
  // Rows may come in several calls. A call with more than are left is refused before it writes any
  // of them.
  if (!rows || rowCount > m_rowsLeft) return failForInvalidData();
  constexpr unsigned char kPadding[3] = {};
  for (int i = 0; i < rowCount; ++i, --m_rowsLeft) {
    m_file.write(rows + i * rowBytes(m_width), rowBytes(m_width));
    if (!m_file.write(kPadding, paddingBytes(m_width))) return close(m_file);
  }
  return true;
}

bool BmpFile::endOutStream() {
  // The counter is set back to 0 here, so an unfinished picture leaves no rows for a later call.
  const bool complete = std::exchange(m_rowsLeft, 0) == 0;
  // Invalid data is reported only if the file itself has not failed, so a write error is not also
  // taken for bad input.
  return close(m_file, complete) || (!m_file.hasFailed() && failForInvalidData());
}

}  // namespace krSupport
