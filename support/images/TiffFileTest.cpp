/*
 * Checks TIFF reading and writing in a test folder. Two tests build files with libtiff in many
 * layouts and read them back through readPixels, which returns the pixels bottom row first, or
 * nothing for a refused file. Others let TiffFile write, and read the result with TiffFile or,
 * where the stored values matter, with libtiff. The last test cuts and alters a good file and
 * expects a refusal or a result of bounded size.
 */
#include <gtest/gtest.h>
#include <tiffio.h>

#include <random>

#include "krOS/TestFolder.h"
#include "support/images/TiffFile.h"

namespace krSupport {
namespace {

using Bytes = std::vector<unsigned char>;
using krString::IString;

// Empty when it is refused.
Bytes readPixels(const IString& path) {
  TiffFile file;
  const bool done = file.read(path);
  // This takes over the buffer, which has to be null exactly when read() failed.
  const std::unique_ptr<unsigned char[]> pixels(file.getImageBuffer());
  EXPECT_EQ(done, pixels != nullptr);
  const std::size_t size = std::size_t(file.getWidth()) * file.getHeight();
  return Bytes(pixels.get(), pixels.get() + size * file.getSamplesPerPixel());
}

// Grey and not compressed.
void writeForeign(const IString& path, int width, int height, int bits, int orientation,
                  Bytes block, int photometric = PHOTOMETRIC_MINISBLACK, int tileSide = 0) {
  // The raw calls store the block as it is, so it must be packed as the tags say, each row filling
  // whole bytes. With no rows per strip set, strip 0 is the whole picture.
  TIFF* tiff = TIFFOpen(path.asUTF8(), "w");
  TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, width);
  TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, height);
  TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, bits);
  TIFFSetField(tiff, TIFFTAG_ORIENTATION, orientation);
  TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, photometric);
  // The tile sizes make the file a tiled one, so they come before the block.
  if (tileSide)
    for (const auto tag : {TIFFTAG_TILEWIDTH, TIFFTAG_TILELENGTH})
      TIFFSetField(tiff, tag, tileSide);
  (tileSide ? TIFFWriteRawTile : TIFFWriteRawStrip)(tiff, 0, block.data(), block.size());
  TIFFClose(tiff);
}

TEST(TiffFile, ReadsBottomRowFirst) {
  const krOS::TestFolder folder;
  const IString path = folder.path(u"a.tiff");
  // The top row 1 is stored first, so the bottom row 2 has to be returned first. Plain grey of 8
  // bits keeps one sample a pixel.
  writeForeign(path, 1, 2, 8, ORIENTATION_TOPLEFT, {1, 2});
  EXPECT_EQ(readPixels(path), (Bytes{2, 1}));
  writeForeign(path, 1, 2, 8, ORIENTATION_BOTLEFT, {1, 2});
  EXPECT_EQ(readPixels(path), (Bytes{1, 2}));
  // Each row takes a whole byte: 0x80 is a white pixel on top, 0 a black one below. These come
  // back with four samples, black first, alpha 255.
  writeForeign(path, 1, 2, 1, ORIENTATION_TOPLEFT, {0x80, 0});
  EXPECT_EQ(readPixels(path), (Bytes{0, 0, 0, 255, 255, 255, 255, 255}));
  // A tile of 16 rows with 16 bits each takes 16 * 2 = 32 bytes.
  Bytes tile(32);
  tile[0] = 0x80;
  writeForeign(path, 1, 2, 1, ORIENTATION_TOPLEFT, tile, PHOTOMETRIC_MINISBLACK, 16);
  EXPECT_EQ(readPixels(path), (Bytes{0, 0, 0, 255, 255, 255, 255, 255}));
  writeForeign(path, 2, 1, 8, ORIENTATION_BOTRIGHT, {1, 2});
  EXPECT_EQ(readPixels(path), (Bytes{2, 2, 2, 255, 1, 1, 1, 255}));
  writeForeign(path, 2, 1, 8, ORIENTATION_RIGHTTOP, {1, 2});
  EXPECT_EQ(readPixels(path), (Bytes{2, 2, 2, 255, 1, 1, 1, 255}));
  // Four equal bytes mean the same in either byte order, and scale down to 51.
  writeForeign(path, 1, 1, 32, ORIENTATION_TOPLEFT, {51, 51, 51, 51});
  EXPECT_EQ(readPixels(path), (Bytes{51, 51, 51, 255}));
  // Here 0 is white, so 51 becomes 255 - 51 = 204.
  writeForeign(path, 1, 1, 16, ORIENTATION_TOPLEFT, {51, 51}, PHOTOMETRIC_MINISWHITE);
  EXPECT_EQ(readPixels(path), (Bytes{204, 204, 204, 255}));
  // Two bytes cannot fill the 4 * 10^12 pixels that the tags claim.
  writeForeign(path, 2000000, 2000000, 8, ORIENTATION_TOPLEFT, {1, 2});
  EXPECT_EQ(readPixels(path), Bytes());
}

TEST(TiffFile, APixelWithAlphaIsTheSameHoweverItIsStored) {
  const krOS::TestFolder folder;
  // The bits of `kind` are independent choices: 1 tiles, 2 separate planes, 4 two-byte samples, 8
  // grey, 16 colours multiplied by alpha, 32 LZW.
  for (int kind = 0; kind < 64; ++kind) {
    const bool tiled = kind & 1, separate = kind & 2, grey = kind & 8, multiplied = kind & 16;
    // Alpha 85 is a third of 255 and the colours divide by 3, so nothing is lost: 150 is stored as
    // 50, and 50 / (85 / 255) is 150 again.
    const Bytes pixel = grey ? Bytes{150, 85} : Bytes{150, 90, 30, 85};
    const int bytes = kind & 4 ? 2 : 1, side = tiled ? 16 : 1, samples = int(pixel.size()),
              planes = separate ? samples : 1;
    TIFF* tiff = TIFFOpen(folder.path(u"a.tiff").asUTF8(), "w");
    for (const auto tag : {TIFFTAG_IMAGEWIDTH, TIFFTAG_IMAGELENGTH}) TIFFSetField(tiff, tag, 1);
    if (tiled)
      for (const auto tag : {TIFFTAG_TILEWIDTH, TIFFTAG_TILELENGTH}) TIFFSetField(tiff, tag, side);
    TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, 8 * bytes);
    TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, samples);
    TIFFSetField(tiff, TIFFTAG_COMPRESSION, kind & 32 ? COMPRESSION_LZW : COMPRESSION_NONE);
    TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, grey ? PHOTOMETRIC_MINISBLACK : PHOTOMETRIC_RGB);
    TIFFSetField(tiff, TIFFTAG_PLANARCONFIG,
                 separate ? PLANARCONFIG_SEPARATE : PLANARCONFIG_CONTIG);
    const std::uint16_t alpha = multiplied ? EXTRASAMPLE_ASSOCALPHA : EXTRASAMPLE_UNASSALPHA;
    TIFFSetField(tiff, TIFFTAG_EXTRASAMPLES, 1, &alpha);
    // One pixel needs one strip or tile per plane, so the plane's number is also its block's
    // number.
    for (int plane = 0; plane < planes; ++plane) {
      Bytes block(samples / planes * bytes * side * side);
      for (std::size_t i = 0; i < block.size(); ++i) {
        // Both bytes of a wide sample get the same value, so byte order does not matter. With four
        // such samples in one plane, byte 5 belongs to sample 5 / 2 % 4 = 2.
        const int sample = separate ? plane : int(i) / bytes % samples;
        block[i] = pixel[sample] / (multiplied && sample < samples - 1 ? 3 : 1);
      }
      (tiled ? TIFFWriteEncodedTile : TIFFWriteEncodedStrip)(tiff, plane, block.data(),
                                                             block.size());
    }
    TIFFClose(tiff);
    EXPECT_EQ(readPixels(folder.path(u"a.tiff")), grey ? (Bytes{150, 150, 150, 85}) : pixel)
        << kind;
  }
}

TEST(TiffFile, ABlankTextureComesBackHoweverWellItPacks) {
  const krOS::TestFolder folder;
  // Over four million equal bytes pack into very little, so a small file with a large picture must
  // not count as broken.
  const Bytes pixels(2048 * 2048, 255);
  TiffFile file;
  file.setGreyscale(pixels.data(), 2048, 2048, true);
  ASSERT_TRUE(file.write(folder.path(u"a.tiff")));
  EXPECT_TRUE(readPixels(folder.path(u"a.tiff")) == pixels);
}

TEST(TiffFile, WritesFloatsAndDensity) {
  const krOS::TestFolder folder;
  // -1 and 1e6 lie outside the range of a colour, so clamping on the way would show.
  const float pixel[4] = {-1, 0.1f, 1e6f, 0.5f};
  TileSet tiles(1, 1, 4, 4);
  std::memcpy(tiles.createTile(0, 0, 1, 1)->getData(), pixel, sizeof(pixel));
  TiffFile file;
  file.setRes(1, 1, 4, false);
  file.setFloatChannel(true);
  file.setDensity(TiffFile::kPerCentimetre, 118, 59);
  ASSERT_TRUE(file.write(folder.path(u"a.tiff"), tiles));

  TIFF* tiff = TIFFOpen(folder.path(u"a.tiff").asUTF8(), "r");
  // The zeros remain if a tag is missing, and the checks below then fail.
  float stored[4], yDensity = 0;
  std::uint16_t format = 0;
  TIFFGetField(tiff, TIFFTAG_SAMPLEFORMAT, &format);
  TIFFGetField(tiff, TIFFTAG_YRESOLUTION, &yDensity);
  TIFFReadScanline(tiff, stored, 0, 0);
  TIFFClose(tiff);
  EXPECT_EQ(format, SAMPLEFORMAT_IEEEFP);
  EXPECT_EQ(yDensity, 59);
  EXPECT_TRUE(std::ranges::equal(stored, pixel));
}

TEST(TiffFile, CutAndMutatedFilesDoNoHarm) {
  const krOS::TestFolder folder;
  const IString path = folder.path(u"a.tiff");
  // A fixed seed repeats the same bytes, so the number printed with a failure leads back to its
  // file.
  std::mt19937 random(1);
  Bytes pixels(5 * 4 * 4);
  std::ranges::generate(pixels, random);
  TiffFile file;
  file.setRGBA(pixels.data(), 5, 4, true);
  ASSERT_TRUE(file.write(path));
  ASSERT_EQ(readPixels(path), pixels);

  const std::string whole = krOS::readFile(path);
  for (std::size_t size = 0; size < whole.size(); ++size) {
    krOS::writeFile(path, whole.substr(0, size));
    const Bytes read = readPixels(path);  // the last bytes hold only the density
    EXPECT_TRUE(read.empty() || read == pixels) << size;
  }
  for (int i = 0; i < 1000; ++i) {
    // Each round starts from the good file, so changes do not add up.
    std::string mutated = whole;
    for (int k = 0; k < 2; ++k) mutated[random() % mutated.size()] = char(random());
    krOS::writeFile(path, mutated);
    // The good picture has 80 bytes. Altered sizes may yield more, but it has to stay below 1 MiB.
    EXPECT_LT(readPixels(path).size(), 1u << 20) << i;
  }
}

}  // namespace
}  // namespace krSupport
