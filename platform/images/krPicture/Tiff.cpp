/*
 * Decodes a TIFF held in memory into a Picture, with libtiff reading through callbacks over a
 * Source. readTiff collects the tags in a Layout and sets the size from them; pixels follow only
 * on request. Plain grey and RGB samples go block by block through readPlain and place, which keep
 * more than 8 bits as floats, and the rest goes through libtiff's RGBA conversion. The length
 * check must come before both, as they allocate, and the turn upright comes last, as both keep the
 * file's orientation.
 */
#include <tiffio.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <memory>

#include "krPicture/Orientation.h"

namespace krPicture {
namespace {

struct Source {
  Bytes file;
  toff_t at = 0;
};

tmsize_t take(thandle_t handle, void* to, tmsize_t size) {
  Source& source = *static_cast<Source*>(handle);
  // seek() may leave the position behind the end; without this test the subtraction below would
  // wrap around.
  if (source.at >= source.file.size()) return 0;
  const std::size_t count = std::min<std::size_t>(size, source.file.size() - source.at);
  std::memcpy(to, source.file.data() + source.at, count);
  source.at += count;
  return static_cast<tmsize_t>(count);
}
tmsize_t refuse(thandle_t, void*, tmsize_t) { return 0; }
toff_t seek(thandle_t handle, toff_t offset, int from) {
  Source& source = *static_cast<Source*>(handle);
  const toff_t base = from == SEEK_CUR ? source.at : from == SEEK_END ? source.file.size() : 0;
  // The offset is unsigned, so a step back arrives as a huge number and the sum wraps to the right
  // place: -8 from the end gives size - 8. The range is left to take().
  return source.at = base + offset;
}
int close(thandle_t) { return 0; }
toff_t size(thandle_t handle) { return static_cast<Source*>(handle)->file.size(); }
// Without it the library refuses uncompressed tiles whose bytes aren't a multiple of 1024.
int map(thandle_t handle, void** data, toff_t* length) {
  const Source& source = *static_cast<Source*>(handle);
  *data = const_cast<std::uint8_t*>(source.file.data());  // only read
  *length = source.file.size();
  // 1 reports success, and the library then reads the file's bytes in place.
  return 1;
}
void unmap(thandle_t, void*, toff_t) {}
// A result other than 0 keeps the library from passing the message on to its global handlers.
int ignore(TIFF*, void*, const char*, const char*, va_list) { return 1; }

struct Close {
  void operator()(TIFF* tiff) const { TIFFClose(tiff); }
};
using Tiff = std::unique_ptr<TIFF, Close>;

Tiff open(Source& source) {
  // Handlers given as options hold for this file alone and already cover messages during opening.
  TIFFOpenOptions* options = TIFFOpenOptionsAlloc();
  TIFFOpenOptionsSetErrorHandlerExtR(options, ignore, nullptr);
  TIFFOpenOptionsSetWarningHandlerExtR(options, ignore, nullptr);
  Tiff tiff(TIFFClientOpenExt("picture", "r", &source, take, refuse, seek, close, size, map, unmap,
                              options));
  // The opened file keeps its own copy of the handlers, so the options can go, whether opening
  // succeeded or not.
  TIFFOpenOptionsFree(options);
  return tiff;
}

// The tags that decide how samples are read. A tag that is missing and has no default in the
// library leaves the initial value here.
struct Layout {
  std::uint32_t width = 0, height = 0;
  std::uint16_t bits = 1, samples = 1, format = SAMPLEFORMAT_UINT, color = 0, planes = 1,
                orientation = ORIENTATION_TOPLEFT, alpha = 0;

  explicit Layout(TIFF* tiff) {
    TIFFGetField(tiff, TIFFTAG_IMAGEWIDTH, &width);
    TIFFGetField(tiff, TIFFTAG_IMAGELENGTH, &height);
    TIFFGetFieldDefaulted(tiff, TIFFTAG_BITSPERSAMPLE, &bits);
    TIFFGetFieldDefaulted(tiff, TIFFTAG_SAMPLESPERPIXEL, &samples);
    TIFFGetFieldDefaulted(tiff, TIFFTAG_SAMPLEFORMAT, &format);
    TIFFGetField(tiff, TIFFTAG_PHOTOMETRIC, &color);
    TIFFGetFieldDefaulted(tiff, TIFFTAG_PLANARCONFIG, &planes);
    TIFFGetFieldDefaulted(tiff, TIFFTAG_ORIENTATION, &orientation);
    std::uint16_t extras = 0;
    std::uint16_t* kinds = nullptr;
    // The array belongs to the library. Its first entry is enough, because only the first extra
    // sample is used as alpha.
    if (TIFFGetFieldDefaulted(tiff, TIFFTAG_EXTRASAMPLES, &extras, &kinds) && extras)
      alpha = kinds[0];
  }

  int colors() const { return color == PHOTOMETRIC_RGB ? 3 : 1; }
  // Grey with two samples or RGB with four has alpha; samples after that one are skipped.
  bool hasAlpha() const { return samples > colors(); }
  bool isLinear() const { return format == SAMPLEFORMAT_IEEEFP; }
  bool isWhole() const { return format == SAMPLEFORMAT_UINT || format == SAMPLEFORMAT_VOID; }
  // Plain grey or colour samples; the library's own conversion does the rest, in 8 bits and with
  // the alpha multiplied in.
  bool isPlain() const {
    // The condition before the question mark is the whole "16 or 32": those depths may be floating
    // or whole, while 8 bits must be whole. Signed samples and other depths are not plain.
    return (color == PHOTOMETRIC_RGB || color == PHOTOMETRIC_MINISBLACK ||
            color == PHOTOMETRIC_MINISWHITE) &&
           samples >= colors() && samples <= 16 &&
           (bits == 16 || bits == 32 ? isLinear() || isWhole() : bits == 8 && isWhole());
  }
};

float fromHalf(std::uint16_t half) {
  const int exponent = half >> 10 & 31, fraction = half & 1023;
  // Normal numbers have a hidden 1024: 0x3C00 has exponent 15 and fraction 0, so 1024 * 2^-10 = 1.
  // With exponent 0 there is no hidden bit and the scale is that of exponent 1, down to 2^-24.
  float size = std::ldexp(float(exponent ? fraction + 1024 : fraction), std::max(exponent, 1) - 25);
  // Exponent 31 is reserved for infinity and, with a fraction, NaN.
  if (exponent == 31) size = fraction ? NAN : HUGE_VALF;
  return half >> 15 ? -size : size;
}

float toFloat(const std::uint8_t* sample, const Layout& layout) {
  if (layout.bits == 32) {
    std::uint32_t value;
    // Copied and not cast, since the sample is only a place in a byte buffer.
    std::memcpy(&value, sample, sizeof value);
    // The division is done in double, because a float can't hold 4294967295 exactly.
    return layout.isLinear() ? std::bit_cast<float>(value) : float(value / 4294967295.);
  }
  std::uint16_t value;
  std::memcpy(&value, sample, sizeof value);
  return layout.isLinear() ? fromHalf(value) : value / 65535.f;
}

// Copies one strip or tile, which holds all samples of a pixel or (separate planes) one of them.
void place(const std::vector<std::uint8_t>& block, int blockWidth, int left, int top, int rows,
           int plane, const Layout& layout, Picture& picture) {
  const int channels = layout.colors() + layout.hasAlpha();
  // Samples per pixel in this block. `from` advances by all of them, so extra ones after alpha are
  // passed over.
  const int stored = layout.planes == PLANARCONFIG_SEPARATE ? 1 : layout.samples;
  const int size = layout.bits / 8;
  // Tiles at the right edge reach past the picture: at width 100 the tile from 64 on gives only 36
  // columns. The row step below still uses the full block width.
  const int width = std::min(blockWidth, picture.width - left);
  for (int row = 0; row < rows; ++row) {
    const std::uint8_t* from = block.data() + std::size_t(row) * blockWidth * stored * size;
    const int y = top + row;
    for (int x = left; x < left + width; ++x, from += stored * size) {
      for (int s = 0; s < std::min(stored, channels - plane); ++s) {
        const int channel = plane + s;
        // Alpha goes to channel 3 for grey too, where it is sample 1 in the file.
        const int first = channel < layout.colors() ? channel : 3;
        const int last = layout.colors() == 1 && channel == 0 ? 2 : first;  // grey fills three
        for (int c = first; c <= last; ++c)
          if (picture.isFloat)
            floatRow(picture, y)[4 * x + c] = toFloat(from + s * size, layout);
          else
            byteRow(picture, y)[4 * x + c] = from[s];
      }
    }
  }
}

void invertColors(Picture& picture) {
  for (std::size_t i = 0; i < picture.bytes.size(); ++i)
    if (i % 4 < 3) picture.bytes[i] = 255 - picture.bytes[i];
  for (std::size_t i = 0; i < picture.floats.size(); ++i)
    if (i % 4 < 3) picture.floats[i] = 1 - picture.floats[i];
}

// Undoes colours multiplied by alpha: 64 at alpha 128 becomes (64 * 255 + 64) / 128 = 128. Pixels
// with alpha 0 stay as they are, since there is nothing to divide by. Bytes are capped at 255 for
// colours above their alpha; floats are not capped.
void takeAlphaOut(Picture& picture) {
  for (std::size_t i = 0; i < picture.bytes.size(); i += 4)
    if (const int alpha = picture.bytes[i + 3])
      for (std::size_t c = i; c < i + 3; ++c)
        picture.bytes[c] =
            static_cast<std::uint8_t>(std::min(255, (picture.bytes[c] * 255 + alpha / 2) / alpha));
  for (std::size_t i = 0; i < picture.floats.size(); i += 4)
    if (const float alpha = picture.floats[i + 3]; alpha > 0)
      for (std::size_t c = i; c < i + 3; ++c) picture.floats[c] /= alpha;
}

bool readPlain(TIFF* tiff, const Layout& layout, Picture& picture) {
  allocate(picture);
  // place() writes no alpha for such files, so it is made opaque here.
  if (!layout.hasAlpha()) {
    for (std::size_t i = 3; i < picture.bytes.size(); i += 4) picture.bytes[i] = 255;
    for (std::size_t i = 3; i < picture.floats.size(); i += 4) picture.floats[i] = 1;
  }
  const bool tiled = TIFFIsTiled(tiff);
  std::uint32_t blockWidth = layout.width, blockHeight = layout.height;
  if (tiled) {
    TIFFGetField(tiff, TIFFTAG_TILEWIDTH, &blockWidth);
    TIFFGetField(tiff, TIFFTAG_TILELENGTH, &blockHeight);
  } else {
    TIFFGetFieldDefaulted(tiff, TIFFTAG_ROWSPERSTRIP, &blockHeight);
    // Without the tag the default is the largest 32-bit number, meaning one strip for the whole
    // picture.
    blockHeight = std::min(blockHeight, layout.height);
  }
  const bool separate = layout.planes == PLANARCONFIG_SEPARATE;
  const std::size_t pixelSize = std::size_t(separate ? 1 : layout.samples) * (layout.bits / 8);
  // A block size of 0 would keep the loops below from advancing, and the upper limit bounds the
  // buffer. For strips the width tested is the picture's.
  if (!blockWidth || !blockHeight || blockWidth > 65536 || blockHeight > 65536) return false;

  std::vector<std::uint8_t> block(pixelSize * blockWidth * blockHeight);
  // Separate planes after alpha aren't read at all.
  const int planes = separate ? std::min<int>(layout.samples, layout.colors() + 1) : 1;
  for (int plane = 0; plane < planes; ++plane)
    for (std::uint32_t top = 0; top < layout.height; top += blockHeight)
      for (std::uint32_t left = 0; left < layout.width; left += blockWidth) {
        const std::uint32_t rows = std::min(blockHeight, layout.height - top);
        // A tile is stored whole even when it hangs over the bottom, but the last strip has only
        // the rows left: with height 100 and blocks of 64, a tile is read with 64 rows and a strip
        // with 36.
        const auto wanted =
            static_cast<tmsize_t>(pixelSize * blockWidth * (tiled ? blockHeight : rows));
        const tmsize_t read =
            tiled ? TIFFReadEncodedTile(tiff, TIFFComputeTile(tiff, left, top, 0, plane),
                                        block.data(), wanted)
                  : TIFFReadEncodedStrip(tiff, TIFFComputeStrip(tiff, top, plane), block.data(),
                                         wanted);
        // Covers errors, which give -1, as well as blocks that end early.
        if (read != wanted) return false;
        place(block, blockWidth, left, top, rows, plane, layout, picture);
      }
  // Done after the loops, when all planes are in place, so that each value is inverted once.
  if (layout.color == PHOTOMETRIC_MINISWHITE) invertColors(picture);
  if (layout.hasAlpha() && layout.alpha == EXTRASAMPLE_ASSOCALPHA) takeAlphaOut(picture);
  return true;
}

// The library turns nothing when it is asked for the orientation that the file has.
bool readConverted(TIFF* tiff, const Layout& layout, Picture& picture) {
  allocate(picture);
  // The library packs red into the lowest byte of each number, which is R, G, B, A in the memory
  // of a little-endian machine. The final 1 makes it stop at the first error.
  return TIFFReadRGBAImageOriented(tiff, picture.width, picture.height,
                                   reinterpret_cast<std::uint32_t*>(picture.bytes.data()),
                                   layout.orientation, 1);
}

// Whether the samples, and one tile of them, can come out of so few bytes.
bool isLongEnough(Bytes file, TIFF* tiff, const Layout& layout, const Picture& picture) {
  std::uint16_t compression = COMPRESSION_NONE;
  TIFFGetFieldDefaulted(tiff, TIFFTAG_COMPRESSION, &compression);
  const bool packsMore = compression == COMPRESSION_CCITTFAX3 ||
                         compression == COMPRESSION_CCITTFAX4 || compression == COMPRESSION_LZMA ||
                         compression == COMPRESSION_ZSTD || compression == COMPRESSION_WEBP;
  // The best of these takes four bytes for a block of 128 KB; LZW's longest code stands for 4 KB.
  const double mostPerByte = packsMore ? 32768 : 4096;
  // The last argument is pixels per file byte: 4096 * 8 / 24, about 1365, for 8-bit RGB in LZW. A
  // tile may be far larger than its picture and needs a buffer of full size, so it is tested by
  // itself.
  return canHold(file, picture, mostPerByte * 8 / (double(layout.samples) * layout.bits)) &&
         (!TIFFIsTiled(tiff) || double(TIFFTileSize64(tiff)) <= double(file.size()) * mostPerByte);
}

}  // namespace

bool readTiff(Bytes file, Picture& picture, bool pixels) {
  // The library keeps a pointer to this, so it is declared before `tiff` and outlives it.
  Source source{file};
  const Tiff tiff = open(source);
  if (!tiff) return false;
  const Layout layout(tiff.get());
  const bool plain = layout.isPlain();
  // What isn't plain is set up with 8 bits whatever its depth, because readConverted fills only
  // bytes.
  if (!setSize(picture, layout.width, layout.height, plain && layout.bits > 8,
               plain && layout.isLinear()))
    return false;
  if (pixels) {
    if (!isLongEnough(file, tiff.get(), layout, picture)) return false;
    if (!(plain ? readPlain(tiff.get(), layout, picture)
                : readConverted(tiff.get(), layout, picture)))
      return false;
  }
  // Also runs when only the header was asked for.
  putUpright(picture, layout.orientation);
  return true;
}

}  // namespace krPicture
