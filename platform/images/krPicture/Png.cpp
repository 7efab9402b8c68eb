/*
 * Turns PNG bytes in memory into the rows of a Picture, and a Picture into an 8-bit RGBA file. For
 * reading, the header sets size and depth and the caller may stop there; otherwise readPng
 * allocates the picture and sets one row pointer per line before pixels() lets libpng fill them.
 * Reader and Writer own libpng's structs, and the methods that run libpng's coding set a jump
 * target of their own, so that an error ends as a false result.
 */
#include <png.h>

#include <algorithm>
#include <bit>
#include <cstring>

#include "krPicture/Formats.h"

namespace krPicture {
namespace {

// libpng requires that an error handler doesn't return. The 1 is what setjmp yields the second
// time, which makes the method that called it return false.
void fail(png_structp png, png_const_charp) { png_longjmp(png, 1); }
void ignore(png_structp, png_const_charp) {}

void take(png_structp png, png_bytep to, std::size_t size) {
  Bytes& rest = *static_cast<Bytes*>(png_get_io_ptr(png));
  // png_error doesn't come back, so the copy below runs only when enough bytes are left.
  if (size > rest.size()) png_error(png, "cut");
  std::memcpy(to, rest.data(), size);
  // The span is the Reader's own member, so the next call goes on where this one ended.
  rest = rest.subspan(size);
}

void append(png_structp png, png_bytep from, std::size_t size) {
  auto& content = *static_cast<std::vector<std::uint8_t>*>(png_get_io_ptr(png));
  content.insert(content.end(), from, from + size);
}

// Errors of libpng jump back to the caller of setjmp, so what has a destructor lives here.
struct Reader {
  explicit Reader(Bytes file) : rest(file) {}
  ~Reader() { png_destroy_read_struct(&png, &info, nullptr); }

  bool header(Picture& picture) {
    if (!png || !info || setjmp(png_jmpbuf(png))) return false;
    png_set_read_fn(png, &rest, take);
    png_set_user_limits(png, 32768, 32768);
    // Texts and the like are skipped: libpng would take the memory that their length claims.
    png_set_keep_unknown_chunks(png, PNG_HANDLE_CHUNK_NEVER, nullptr, -1);
    png_read_info(png, info);
    // Taken before pixels() asks for conversions, so it describes the samples in the file: 4 for a
    // 4-bit palette, 48 for 16-bit RGB.
    bitsPerPixel = png_get_channels(png, info) * png_get_bit_depth(png, info);
    return setSize(picture, png_get_image_width(png, info), png_get_image_height(png, info),
                   png_get_bit_depth(png, info) == 16);
  }

  bool pixels() {
    // The jump target set in header() died when that method returned, so a new one is needed here.
    if (setjmp(png_jmpbuf(png))) return false;
    png_set_expand(png);  // palettes, small samples and a transparent colour
    png_set_gray_to_rgb(png);
    // Adds alpha only where the file has none. 0xFFFF is opaque in 16 bits, and its low byte is
    // opaque in 8.
    png_set_add_alpha(png, 0xFFFF, PNG_FILLER_AFTER);
    png_set_swap(png);  // 16-bit samples in this machine's order
    png_set_interlace_handling(png);
    // Puts the requested conversions into effect, so it must follow them all. From here a row
    // takes 4 bytes per pixel, or 8 with 16-bit samples.
    png_read_update_info(png, info);
    png_read_image(png, rows.data());
    // Reads up to the end chunk, so a file cut off after its last row fails too.
    png_read_end(png, nullptr);
    return true;
  }

  Bytes rest;
  png_structp png = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, fail, ignore);
  png_infop info = png ? png_create_info_struct(png) : nullptr;
  std::vector<png_bytep> rows;
  int bitsPerPixel = 0;
};

struct Writer {
  ~Writer() { png_destroy_write_struct(&png, &info); }

  bool write(int width, int height) {
    if (!png || !info || setjmp(png_jmpbuf(png))) return false;
    png_set_write_fn(png, &content, append, nullptr);
    png_set_IHDR(png, info, width, height, 8, PNG_COLOR_TYPE_RGB_ALPHA, PNG_INTERLACE_NONE,
                 PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
    png_set_compression_level(png, 3);
    png_write_info(png, info);
    png_write_image(png, rows.data());
    png_write_end(png, nullptr);
    return true;
  }

  std::vector<std::uint8_t> content;
  png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, fail, ignore);
  png_infop info = png ? png_create_info_struct(png) : nullptr;
  std::vector<png_bytep> rows;
};

}  // namespace

bool readPng(Bytes file, Picture& picture, bool pixels) {
  static_assert(std::endian::native == std::endian::little);
  Reader reader(file);
  if (!reader.header(picture)) return false;
  if (!pixels) return true;
  constexpr double kBestRatio = 1032;  // of deflate
  // The last argument is the most pixels that one file byte can yield: 1032 * 8 / 24 = 344 for
  // 8-bit RGB. The test comes before allocate, so that a tiny file can't claim a huge picture.
  if (!canHold(file, picture, kBestRatio * 8 / reader.bitsPerPixel)) return false;
  allocate(picture);
  std::vector<std::uint16_t> wide(picture.floats.size());
  // 16-bit rows go to `wide` first, since libpng delivers integers and not floats; 8-bit rows are
  // written straight into the picture.
  for (int y = 0; y < picture.height; ++y)
    reader.rows.push_back(picture.isFloat ? reinterpret_cast<png_bytep>(
                                                wide.data() + std::size_t(4) * picture.width * y)
                                          : byteRow(picture, y));
  if (!reader.pixels()) return false;
  std::ranges::transform(wide, picture.floats.begin(), [](int sample) { return sample / 65535.f; });
  return true;
}

std::vector<std::uint8_t> writePng(const Picture& picture) {
  Writer writer;
  for (int y = 0; y < picture.height; ++y)
    writer.rows.push_back(byteRow(const_cast<Picture&>(picture), y));  // libpng only reads them
  if (!writer.write(picture.width, picture.height)) return {};
  // A member of a local isn't moved by itself on return; without std::move the whole file would be
  // copied.
  return std::move(writer.content);
}

}  // namespace krPicture
