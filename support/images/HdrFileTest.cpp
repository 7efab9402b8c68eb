#include <gmock/gmock.h>

#include <random>

#include "krPicture/Picture.h"
#include "krPicture/Rgbe.h"
#include "support/images/HdrFile.h"
#include "support/images/TestFullDisk.h"

namespace krSupport {
namespace {

using krString::IString;
namespace rgbe = krPicture::rgbe;
using Bytes = std::vector<std::uint8_t>;

// Values that the format holds exactly, in runs of any length and in stretches without runs.
void fill(HdrFile& file, int width, int height) {
  ASSERT_TRUE(file.create(width, height));
  std::mt19937 random(width);
  float* pixels = file.getRawData();
  for (int i = 0; i < width * height; ++i) {
    const unsigned oddsOfChange[] = {1, 3, 200};
    const bool changes = i == 0 || random() % oddsOfChange[i / 300 % 3] == 0;
    const int exponent = int(random() % 60) - 30;
    for (int k = 3 * i; k < 3 * i + 3; ++k)
      pixels[k] = changes ? std::ldexp(float(random() % 256), exponent) : pixels[k - 3];
  }
}

TEST(HdrFile, ComesBackExactlyHereAndInAnotherReader) {
  const krOS::TestFolder folder;
  const IString path = folder.path(u"a.hdr");
  for (const int width : {1, 7, 8, 1000, 32767, 32768}) {
    for (const bool runLength : {false, true}) {
      HdrFile written, read;
      fill(written, width, 4);
      written.setExposure(0.25f);
      ASSERT_TRUE(written.save(path, runLength) && read.load(path)) << width;
      EXPECT_EQ(read.getExposure(), 0.25f);
      krPicture::Picture other;
      ASSERT_TRUE(krPicture::load(path.asWChar(), other));
      for (int k = 0; k < width * 4 * 3; ++k) {
        ASSERT_EQ(read.getRawData()[k], written.getRawData()[k]) << width;
        ASSERT_EQ(other.floats[k / 3 * 4 + k % 3], written.getRawData()[k]) << width;
      }
    }
  }
}

TEST(HdrFile, ValuesOutOfRangeAreClamped) {
  const struct {
    float rgb[3];
    Bytes rgbe;
  } cases[] = {{{1, 0.5f, 0.25f}, {128, 64, 32, 129}},
               {{1e-33f, 0, -5}, {0, 0, 0, 0}},
               {{1, -0.5f, NAN}, {128, 0, 0, 129}},
               {{INFINITY, 3e38f, 1}, {255, 255, 0, 255}}};
  for (const auto& c : cases) {
    Bytes line;
    rgbe::encodeLine(c.rgb, 1, true, line);
    EXPECT_EQ(line, c.rgbe);
  }
}

TEST(HdrFile, CodesRunsOfFourAndShortOnesThatStandAlone) {
  std::vector<float> pixels;
  const float green[] = {5, 5, 5, 5, 5, 1, 2, 3}, blue[] = {7, 7, 9, 9, 9, 9, 1, 2};
  for (int x = 0; x < 8; ++x) pixels.insert(pixels.end(), {200, green[x], blue[x]});
  Bytes line;
  rgbe::encodeLine(pixels.data(), 8, true, line);
  EXPECT_EQ(line,
            (Bytes{2, 2, 0, 8, 136, 200, 133, 5, 3, 1, 2, 3, 130, 7, 132, 9, 2, 1, 2, 136, 136}));
}

TEST(HdrFile, Headers) {
  const std::pair<std::string, bool> cases[] = {
      {"# no format\nGAMMA=2.5\n\n-Y 2 +X 3\n", true},
      {"#?X\n" + std::string(127, '#') + "\nGAMMA=2.5\n\n-Y 2 +X 3\n", true},
      {"#?X\n\n+X 3 -Y 2\n", false},
      {"#?X\n\n-Y -2 +X -3\n", false},
      {"#?X\n\n-Y 2 +X 4294967299\n", false},
      {"#?X\n\n-Y 2000000000 +X 2000000000\n", false},
  };
  const krOS::TestFolder folder;
  for (const auto& [header, loads] : cases) {
    krOS::writeFile(folder.path(u"a"), header + std::string(24, '\x81'));
    HdrFile file;
    EXPECT_EQ(file.load(folder.path(u"a")), loads) << header;
    EXPECT_EQ(file.getWidth(), loads ? 3 : 0);
    EXPECT_EQ(file.getGamma(), loads ? 2.5 : 1);
  }
}

TEST(HdrFile, CutFilesAreRefusedAndDamagedOnesDoNoHarm) {
  const krOS::TestFolder folder;
  const IString path = folder.path(u"a.hdr");
  HdrFile file;
  fill(file, 12, 3);
  ASSERT_TRUE(file.save(path, true));
  const std::string whole = krOS::readFile(path);
  for (std::size_t i = 0; i < whole.size(); ++i) {
    krOS::writeFile(path, whole.substr(0, i));
    EXPECT_FALSE(file.load(path)) << i;
    for (const char c : {'\0', '\xFF', '9'}) {
      krOS::writeFile(path, std::string(whole).replace(i, 1, 1, c));
      const bool loaded = file.load(path);
      EXPECT_EQ(file.getRawData() != nullptr, loaded);
    }
  }
}

TEST(HdrFile, TilesAndStreamsMustFit) {
  const krOS::TestFolder folder;
  const IString path = folder.path(u"a.hdr");
  TileSet tiles(1, 2, 4, 1);
  std::ranges::copy(Bytes{128, 0, 0, 129, 128, 0, 0, 130}, tiles.createTile(0, 0, 1, 2)->getData());
  HdrFile file;
  file.setRes(1, 2, true);
  EXPECT_FALSE(file.write(path, TileSet(1, 2, 4, 4)) || file.write(path, TileSet(1, 2, 3, 1)));
  EXPECT_FALSE(krOS::doesFileExist(path));
  ASSERT_TRUE(file.write(path, tiles) && file.load(path));

  HdrImage image;
  file.bindTo(image);
  EXPECT_EQ(image.pixel(0, 0).r, 2);
  EXPECT_EQ(image.pixel(0, 1).r, 1);
  ASSERT_TRUE(file.beginOutStream(path, false));
  EXPECT_TRUE(file.writeOutStream(file.getRawData(), 1));
  EXPECT_FALSE(file.writeOutStream(file.getRawData(), 2));
  EXPECT_FALSE(file.endOutStream());
}

TEST(HdrFile, AFullDiskIsAFailure) {
  HdrFile file;
  fill(file, 300, 20);
  expectFailureOnAFullDisk([&](const IString& path) { return file.save(path, true); });
}

}  // namespace
}  // namespace krSupport
