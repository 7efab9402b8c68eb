// The three writers, read back by krPicture, which shares no code with them.

#include <gtest/gtest.h>

#include <cerrno>
#include <functional>

#include "krOS/TestFolder.h"
#include "krOS/errors.h"
#include "krPicture/Formats.h"
#include "support/images/BmpFile.h"
#include "support/images/JpegFile.h"
#include "support/images/TestFullDisk.h"
#include "support/images/TiffFile.h"

namespace krSupport {
namespace {

using krString::IString;

constexpr int kWidth = 37, kHeight = 21;  // rows of a bitmap need padding

int sample(int x, int y, int channel) {
  const int values[] = {20 + 3 * x, 230 - 4 * y, 10 + x + y, 255};
  return values[channel];
}

// Four tiles, of which three reach beyond the edges.
TileSet makeTiles() {
  TileSet tiles(kWidth, kHeight, 4, 1);
  for (int i = 0; i < 4; ++i) {
    const auto tile = tiles.createTile(i % 2 * 20, i / 2 * 16, 20, 16);
    for (int k = 0; k < 20 * 16 * 4; ++k)
      tile->getData()[k] = sample(tile->getX() + k / 4 % 20, tile->getY() + k / 80, k % 4);
  }
  return tiles;
}

std::vector<unsigned char> bottomFirstRGB() {
  std::vector<unsigned char> pixels(kWidth * kHeight * 3);
  for (std::size_t k = 0; k < pixels.size(); ++k)
    pixels[k] = sample(k / 3 % kWidth, kHeight - 1 - k / 3 / kWidth, k % 3);
  return pixels;
}

struct Format {
  const char* name;
  bool (*read)(krPicture::Bytes, krPicture::Picture&, bool);
  int tolerance;
  std::function<bool(const IString&, const TileSet&)> writeTiles;
  std::function<bool(const IString&, unsigned char*)> writeBuffer;
};

const Format kFormats[] = {
    {"BMP", krPicture::readBmp, 0,
     [](const IString& path, const TileSet& tiles) {
       BmpFile file;
       file.setRes(kWidth, kHeight);
       return file.write(path, tiles);
     },
     [](const IString& path, unsigned char* pixels) {
       BmpFile file;
       file.setRGB(pixels, kWidth, kHeight);
       return file.write(path);
     }},
    {"JPEG", krPicture::readJpeg, 2,
     [](const IString& path, const TileSet& tiles) {
       JpegFile file;
       file.setRes(kWidth, kHeight, false);
       return file.write(path, tiles);
     },
     [](const IString& path, unsigned char* pixels) {
       JpegFile file;
       file.setRGB(pixels, kWidth, kHeight, true);
       return file.write(path, 100);
     }},
    {"TIFF", krPicture::readTiff, 0,
     [](const IString& path, const TileSet& tiles) {
       TiffFile file;
       file.setRes(kWidth, kHeight, 4, false);
       return file.write(path, tiles);
     },
     [](const IString& path, unsigned char* pixels) {
       TiffFile file;
       file.setRGB(pixels, kWidth, kHeight, true);
       return file.write(path);
     }},
};

int largestError(const Format& format, const IString& path) {
  const std::string file = krOS::readFile(path);
  krPicture::Picture picture;
  if (!format.read({reinterpret_cast<const std::uint8_t*>(file.data()), file.size()}, picture,
                   true))
    return 256;
  if (picture.width != kWidth || picture.height != kHeight) return 256;
  int largest = 0;
  for (int k = 0; k < kWidth * kHeight * 4; ++k) {
    const int expected = sample(k / 4 % kWidth, k / 4 / kWidth, k % 4);
    largest = std::max(largest, std::abs(picture.bytes[k] - expected));
  }
  return largest;
}

TEST(RasterFile, TilesAndBuffersGiveThePictureTheRightWayUp) {
  const krOS::TestFolder folder;
  for (const Format& format : kFormats) {
    EXPECT_TRUE(format.writeTiles(folder.path(u"tiles"), makeTiles())) << format.name;
    EXPECT_LE(largestError(format, folder.path(u"tiles")), format.tolerance) << format.name;
    EXPECT_TRUE(format.writeBuffer(folder.path(u"büffer"), bottomFirstRGB().data())) << format.name;
    EXPECT_LE(largestError(format, folder.path(u"büffer")), format.tolerance) << format.name;
  }
}

TEST(RasterFile, ThinLinesKeepTheirColourInTheBestJpegFiles) {
  const krOS::TestFolder folder;
  constexpr int kSide = 32, kLine = 9;
  std::vector<unsigned char> rgb(3 * kSide * kSide, 255);
  for (int y = 0; y < kSide; ++y)
    rgb[3 * (y * kSide + kLine) + 1] = rgb[3 * (y * kSide + kLine) + 2] = 0;
  JpegFile file;
  file.setRGB(rgb.data(), kSide, kSide, false);
  krPicture::Picture picture;
  ASSERT_TRUE(file.write(folder.path(u"a.jpg"), 100));
  ASSERT_TRUE(krPicture::load(folder.path(u"a.jpg").asWChar(), picture));
  const unsigned char* pixel = &picture.bytes[4 * (16 * kSide + kLine)];
  EXPECT_GT(pixel[0], 250);
  EXPECT_LT(pixel[1], 5);
}

TEST(RasterFile, InputThatDoesNotFitMakesNoFile) {
  const krOS::TestFolder folder;
  const IString path = folder.path(u"picture");
  for (const Format& format : kFormats) {
    for (const TileSet& tiles : {TileSet(kWidth, kHeight, 4, 4), TileSet(kWidth, kHeight, 2, 1),
                                 TileSet(kWidth + 1, kHeight, 4, 1), TileSet(kWidth, 1, 4, 1)})
      EXPECT_FALSE(format.writeTiles(path, tiles)) << format.name;
    EXPECT_FALSE(format.writeBuffer(path, nullptr)) << format.name;
    EXPECT_FALSE(krOS::doesFileExist(path)) << format.name;
    EXPECT_FALSE(format.writeTiles(folder.path(u"no/folder"), makeTiles())) << format.name;
  }
}

TEST(RasterFile, AFileThatCanNotBeMadeTellsTheReason) {
  const krOS::TestFolder folder;
  const krOS::OpenFileLimit none(0);
  OutputFile file;
  EXPECT_FALSE(file.open(folder.path(u"picture")));
  EXPECT_EQ(file.errorText(), krOS::getWin32ErrorMessage(EMFILE));
}

TEST(RasterFile, AFullDiskIsAFailureUpToTheLastByte) {
  for (const Format& format : kFormats) {
    SCOPED_TRACE(format.name);
    expectFailureOnAFullDisk(
        [&](const IString& path) { return format.writeTiles(path, makeTiles()); });
  }
}

void expectExactNumberOfRows(auto& file, const IString& path) {
  const unsigned char rows[3 * 3] = {};
  for (const int count : {1, 2, 3}) {
    ASSERT_TRUE(file.beginOutStream(path));
    EXPECT_EQ(file.writeOutStream(rows, count), count <= 2);
    EXPECT_EQ(file.endOutStream(), count == 2);
    EXPECT_FALSE(file.writeOutStream(rows, 1));
  }
  EXPECT_FALSE(file.getErrorMessage().isEmpty());
}

TEST(RasterFile, AStreamNeedsAllItsRowsAndNoMore) {
  const krOS::TestFolder folder;
  BmpFile bmp;
  bmp.setRes(1, 2);
  expectExactNumberOfRows(bmp, folder.path(u"bmp"));
  JpegFile jpeg;
  jpeg.setRes(1, 2, false);
  expectExactNumberOfRows(jpeg, folder.path(u"jpeg"));
  TiffFile tiff;
  tiff.setRes(1, 2, 3, false);
  expectExactNumberOfRows(tiff, folder.path(u"tiff"));
}

}  // namespace
}  // namespace krSupport
