// clang-format off
#include <cstdio>  // jpeglib.h needs it
#include <csetjmp>

#include <jpeglib.h>
#include <jerror.h>
// clang-format on

#include "krPicture/Orientation.h"

namespace krPicture {
namespace {

struct Errors : jpeg_error_mgr {
  std::jmp_buf back;
};

void fail(j_common_ptr jpeg) { std::longjmp(static_cast<Errors*>(jpeg->err)->back, 1); }

// The library would fill a damaged picture with grey and only warn. What it can ignore without
// loss stays a warning.
void warn(j_common_ptr jpeg, int level) {
  const int code = jpeg->err->msg_code;
  if (level < 0 && (code == JWRN_JPEG_EOF || code == JWRN_HIT_MARKER || code == JWRN_HUFF_BAD_CODE))
    fail(jpeg);
}

// Four inks, as image editors write them: inverted.
void inksToColors(std::uint8_t* row, int width) {
  for (std::uint8_t* p = row; p != row + 4 * width; p += 4) {
    for (int i = 0; i < 3; ++i) p[i] = static_cast<std::uint8_t>((p[i] * p[3] + 127) / 255);
    p[3] = 255;
  }
}

// Errors of the library jump back to the caller of setjmp, so what has a destructor lives here.
struct Reader {
  static constexpr int kNoteMarker = JPEG_APP0 + 1;

  Reader() {
    jpeg.err = jpeg_std_error(&errors);
    errors.error_exit = fail;
    errors.emit_message = warn;
  }
  ~Reader() { jpeg_destroy_decompress(&jpeg); }

  bool header(Bytes file, Picture& picture) {
    if (setjmp(errors.back)) return false;
    jpeg_create_decompress(&jpeg);
    jpeg_mem_src(&jpeg, file.data(), file.size());
    jpeg_save_markers(&jpeg, kNoteMarker, 0xFFFF);
    jpeg_read_header(&jpeg, TRUE);
    return setSize(picture, jpeg.image_width, jpeg.image_height, false);
  }

  bool pixels(Picture& picture) {
    if (setjmp(errors.back)) return false;
    const bool inks = jpeg.num_components == 4;
    jpeg.out_color_space = inks ? JCS_CMYK : JCS_EXT_RGBA;
    jpeg_start_decompress(&jpeg);
    while (jpeg.output_scanline < jpeg.output_height) {
      JSAMPROW row = byteRow(picture, static_cast<int>(jpeg.output_scanline));
      jpeg_read_scanlines(&jpeg, &row, 1);
      if (inks) inksToColors(row, picture.width);
    }
    jpeg_finish_decompress(&jpeg);
    return true;
  }

  int orientation() const {
    for (const jpeg_marker_struct* marker = jpeg.marker_list; marker; marker = marker->next)
      if (const int found = orientationOf({marker->data, marker->data_length}); found > 1)
        return found;
    return 1;
  }

  // Arithmetic coding needs far less than a bit for a block that is like the one before.
  double mostPixelsPerByte() const { return jpeg.arith_code ? 8192 : kMostJpegPixelsPerByte; }

  jpeg_decompress_struct jpeg{};
  Errors errors;
};

}  // namespace

bool readJpeg(Bytes file, Picture& picture, bool pixels) {
  Reader reader;
  if (!reader.header(file, picture)) return false;
  const int orientation = reader.orientation();  // forgotten with the last row
  if (pixels) {
    if (!canHold(file, picture, reader.mostPixelsPerByte())) return false;
    allocate(picture);
    if (!reader.pixels(picture)) return false;
  }
  putUpright(picture, orientation);
  return true;
}

}  // namespace krPicture
