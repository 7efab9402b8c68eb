#include <tiffio.h>

#include <cmath>
#include <cstdio>

// After <cstdio>, which it needs.
#include <jpeglib.h>

#include "krOS/TestFolder.h"
#include "support/images/JpegFile.h"
#include "support/images/TiffFile.h"
#include "tools/Compare.h"

using namespace krSupport;

namespace {

constexpr int kWidth = 2048, kHeight = 1024, kTileSize = 512;

TileSet makeSnapshot() {
  TileSet tiles(kWidth, kHeight, 4, 1);
  for (int y = 0; y < kHeight; y += kTileSize) {
    for (int x = 0; x < kWidth; x += kTileSize) {
      unsigned char* data = tiles.createTile(x, y, kTileSize, kTileSize)->getData();
      for (int i = 0; i < kTileSize * kTileSize * 4; ++i)
        data[i] = 128 + 100 * std::sin((x + i / 4 % kTileSize) * (i % 4) * 0.01 + i * 1e-5);
    }
  }
  return tiles;
}

std::vector<unsigned char> flatten(const TileSet& tiles, int channels) {
  std::vector<unsigned char> pixels(kWidth * kHeight * channels);
  for (int y = 0; y < kHeight; ++y) tiles.fillScanline(y, &pixels[y * kWidth * channels], channels);
  return pixels;
}

void writeBareJpeg(const char* path, unsigned char* rgb) {
  jpeg_compress_struct record;
  jpeg_error_mgr errors;
  record.err = jpeg_std_error(&errors);
  jpeg_create_compress(&record);
  std::FILE* file = std::fopen(path, "wb");
  jpeg_stdio_dest(&record, file);
  record.image_width = kWidth;
  record.image_height = kHeight;
  record.input_components = 3;
  record.in_color_space = JCS_RGB;
  jpeg_set_defaults(&record);
  jpeg_set_quality(&record, 100, TRUE);
  record.comp_info[0].h_samp_factor = record.comp_info[0].v_samp_factor = 1;  // all colours
  jpeg_start_compress(&record, TRUE);
  for (int y = 0; y < kHeight; ++y, rgb += 3 * kWidth) jpeg_write_scanlines(&record, &rgb, 1);
  jpeg_finish_compress(&record);
  jpeg_destroy_compress(&record);
  std::fclose(file);
}

void writeBareTiff(const char* path, unsigned char* rgba) {
  TIFF* tiff = TIFFOpen(path, "w");
  TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, kWidth);
  TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, kHeight);
  TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, 4);
  TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, 8);
  TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_RGB);
  TIFFSetField(tiff, TIFFTAG_COMPRESSION, COMPRESSION_LZW);
  TIFFWriteEncodedStrip(tiff, 0, rgba, 4 * kWidth * kHeight);
  TIFFClose(tiff);
}

}  // namespace

// The peers always start from a flat buffer.
int main() {
  const krOS::TestFolder folder;
  const krString::IString path = folder.path(u"picture");
  const auto newFile = [&]() -> const krString::IString& {
    krOS::fileDelete(path);  // overwriting makes some systems wait for the disk
    return path;
  };
  const TileSet tiles = makeSnapshot();
  std::vector<unsigned char> rgb = flatten(tiles, 3), rgba = flatten(tiles, 4);

  JpegFile jpeg;
  jpeg.setRGB(rgb.data(), kWidth, kHeight, false);
  const auto bareJpeg = [&] { writeBareJpeg(newFile().asUTF8(), rgb.data()); };
  bench::compare(
      "JPEG from a buffer", 1.05, [&] { jpeg.write(newFile(), 100); }, bareJpeg, 40);
  bench::compare(
      "JPEG from tiles", 1.05, [&] { jpeg.write(newFile(), tiles); }, bareJpeg, 40);

  TiffFile tiff;
  tiff.setRGBA(rgba.data(), kWidth, kHeight, false);
  const auto bareTiff = [&] { writeBareTiff(newFile().asUTF8(), rgba.data()); };
  bench::compare(
      "TIFF from a buffer", 1.05, [&] { tiff.write(newFile()); }, bareTiff, 15);
  bench::compare(
      "TIFF from tiles", 1.05, [&] { tiff.write(newFile(), tiles); }, bareTiff, 15);
}
