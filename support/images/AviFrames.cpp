/*
 * Opens an AVI movie and decodes single frames into a buffer of 32-bit pixels. `load` has
 * AviContents find the format and the frames, lets `Movie::readFormat` check that they can be
 * decoded, and then sizes the buffer. `set` has `Movie::decode` read one frame from the file,
 * decompress it if need be and convert it pixel by pixel. `readFormat` must succeed before a
 * `Movie` is used for anything else, since it sets the sides, the depth and the palette.
 */
#include "support/images/AviFrames.h"

#include <algorithm>
#include <array>
#include <cstdio>

#include "krPicture/Formats.h"
#include "support/images/AviContents.h"
#include "support/images/AviFormat.h"

namespace krSupport {
namespace {

using Bgra = std::array<std::uint8_t, 4>;

constexpr std::uint32_t kHighestRate = 1000;
constexpr Bgra kOutsidePalette = {0x4F, 0x4F, 0x4F, 255};

bool refuse(const char* reason, const krString::IString& path) {
  std::fprintf(stderr, "**** ERROR: unable to %s %s\n", reason, path.asUTF8());
  return false;
}

}  // namespace

// Owns the open file and the places of its frames, so a frame is read when it is asked for and
// only the last one is held.
class AviFrames::Movie {
 public:
  Movie(InputFile file, AviContents contents)
      : m_file(std::move(file)), m_contents(std::move(contents)) {}

  int width() const { return m_width; }
  int height() const { return m_height; }
  unsigned frameCount() const {
    // The header may claim more frames than were found, or fewer. The smaller number keeps
    // `decode` inside the list.
    return unsigned(std::min<std::size_t>(m_contents.length, m_contents.frames.size()));
  }

  // False if the frames can't be decoded.
  bool readFormat() {
    // A header of 40 bytes and 256 colours of 4 bytes, 1064 in all. What goes beyond is not read,
    // which also keeps `readPalette` inside its array.
    constexpr std::size_t kLargestFormat = avi::kBitmapHeaderSize + sizeof m_palette;
    std::vector<std::uint8_t> format(std::min<std::size_t>(m_contents.format.size, kLargestFormat));
    if (format.size() < avi::kBitmapHeaderSize) return false;
    if (!m_file.read(m_contents.format.position, format.data(), format.size())) return false;

    // A negative height marks rows stored from the top. INT32_MIN has no positive counterpart, so
    // `std::abs` could not turn it round.
    const int height = int(avi::u32(&format[8]));
    if (height == INT32_MIN) return false;
    m_width = int(avi::u32(&format[4]));
    m_height = std::abs(height);
    m_bitsPerPixel = int(avi::u16(&format[14]));
    const std::uint32_t compression = avi::u32(&format[16]);
    m_isJpeg = compression == avi::kMotionJpeg;
    // The rows of a JPEG picture start at the top whatever the sign of the height.
    m_topFirst = m_isJpeg || height < 0;
    readPalette(std::span(format).subspan(avi::kBitmapHeaderSize), avi::u32(&format[32]));

    const bool isPlain = (compression == 0 || compression == avi::kUncompressed) &&
                         m_bitsPerPixel % 8 == 0 && m_bitsPerPixel >= 8 && m_bitsPerPixel <= 32;
    // The sides are tested first because `canHoldFrame` divides by the height. One frame at least
    // must be large enough for them, so a damaged header can't make `load` ask for a buffer out of
    // proportion to the file.
    return (m_isJpeg || isPlain) && m_width > 0 && m_height > 0 &&
           std::ranges::any_of(m_contents.frames, [this](auto f) { return canHoldFrame(f.size); });
  }

  // `index` must be below `frameCount()`, and `out` must have room for 4 bytes a pixel. Nothing is
  // written there before the checks have passed, so a failure leaves the previous picture.
  bool decode(unsigned index, bool flip, std::uint8_t* out) {
    const AviContents::Extent frame = m_contents.frames[index];
    m_bytes.resize(frame.size);
    // Tested for this very frame, as `readFormat` is content with one that is large enough.
    // `pixel` relies on it to stay inside `m_bytes`.
    if (!canHoldFrame(frame.size) || !m_file.read(frame.position, m_bytes.data(), frame.size))
      return false;
    if (m_isJpeg && !decompress()) return false;

    for (int y = 0; y < m_height; ++y) {
      // If the order wanted is the file's own, rows are taken as they lie. Otherwise they are
      // counted from the other end: of 3 rows, y = 0 takes row 2.
      const std::size_t row = flip == m_topFirst ? y : m_height - 1 - y;
      for (int x = 0; x < m_width; ++x) out = std::ranges::copy(pixel(x, row), out).out;
    }
    return true;
  }

 private:
  // A count of 0 means all the entries that are there, and a count above that is cut to it.
  // Indices beyond keep the grey, so any byte is a valid index. The fourth byte of an entry is not
  // used as alpha.
  void readPalette(std::span<const std::uint8_t> entries, std::size_t coloursUsed) {
    m_palette.fill(kOutsidePalette);
    const std::size_t count = entries.size() / 4;
    for (std::size_t i = 0; i < (coloursUsed == 0 ? count : std::min(count, coloursUsed)); ++i)
      m_palette[i] = {entries[4 * i], entries[4 * i + 1], entries[4 * i + 2], 255};
  }

  std::uint64_t rowBytes() const { return avi::rowBytes(m_width, m_bitsPerPixel); }

  // For 5 by 3 pixels of 24 bits a row takes 16 bytes: 48 / 3 = 16 is enough, 47 / 3 = 15 is not.
  bool canHoldFrame(std::uint64_t size) const {
    return m_isJpeg ? std::uint64_t(m_width) * m_height <= krPicture::kMostJpegPixelsPerByte * size
                    : rowBytes() <= size / m_height;
  }

  // The sides must match the stream's header before the second call, since `pixel` works out its
  // offsets from `m_width`.
  bool decompress() {
    return krPicture::readJpeg(m_bytes, m_picture, false) && m_picture.width == m_width &&
           m_picture.height == m_height && krPicture::readJpeg(m_bytes, m_picture, true);
  }

  Bgra pixel(std::size_t x, std::size_t row) const {
    if (m_isJpeg) {
      const std::uint8_t* rgba = &m_picture.bytes[4 * (row * m_width + x)];
      return {rgba[2], rgba[1], rgba[0], 255};
    }
    const std::uint8_t* p = &m_bytes[row * rowBytes() + x * (m_bitsPerPixel / 8)];
    switch (m_bitsPerPixel) {
      case 8:
        return m_palette[*p];
      case 16: {
        // The cast drops the bits above the field: 0x7C41 gives 0x08, 0x10 and 0xF8 for blue,
        // green and red.
        const auto field = [p](int i) { return std::uint8_t(avi::u16(p) >> 5 * i << 3); };
        return {field(0), field(1), field(2), 255};
      }
      case 24:
        return {p[0], p[1], p[2], 255};
      // This is 32 bits, as `readFormat` lets no other depth get here. The alpha is the file's
      // own.
      default:
        return {p[0], p[1], p[2], p[3]};
    }
  }

  const InputFile m_file;
  const AviContents m_contents;
  int m_width = 0, m_height = 0, m_bitsPerPixel = 0;
  bool m_isJpeg = false, m_topFirst = false;
  std::array<Bgra, 256> m_palette;

  std::vector<std::uint8_t> m_bytes;  // of the last frame, as the file has them
  krPicture::Picture m_picture;       // and what they give if they are compressed
};

// Defined here because `unique_ptr` needs the complete `Movie` to destroy it.
AviFrames::AviFrames() = default;
AviFrames::~AviFrames() = default;

bool AviFrames::load(const krString::IString& path) {
  // Dropped first, so that each return of false below leaves no movie and a frame count of 0.
  m_movie.reset();
  m_frame.clear();
  InputFile file(path);
  std::optional<AviContents> contents = AviContents::read(file);
  if (!contents) return refuse("open movie file", path);
  if (contents->stream < 0) return refuse("extract the movie file", path);
  if (contents->format.size == 0) return refuse("get the data stream", path);
  if (contents->length < 1 || contents->rate > kHighestRate) return false;

  auto movie = std::make_unique<Movie>(std::move(file), std::move(*contents));
  if (!movie->readFormat()) {
    std::fputs("**** WARNING: Failed to get a movie frame\n", stderr);
    return false;
  }
  // With `sizeof` in front the product is computed as `size_t`, not as `int`.
  m_frame.resize(sizeof(Bgra) * movie->width() * movie->height());
  m_movie = std::move(movie);
  return true;
}

bool AviFrames::set(unsigned index, bool flip) {
  // Without a movie the count is 0, so the pointer is not followed.
  return index < getFrameCount() && m_movie->decode(index, flip, m_frame.data());
}

int AviFrames::width() const { return m_movie ? m_movie->width() : 0; }
int AviFrames::height() const { return m_movie ? m_movie->height() : 0; }
unsigned AviFrames::getFrameCount() const { return m_movie ? m_movie->frameCount() : 0; }

}  // namespace krSupport
