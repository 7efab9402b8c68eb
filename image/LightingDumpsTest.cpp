/*
 * Runs the dumps in a temporary folder and compares the files' bytes and sizes with expected ones.
 * The fixture makes its folder the current one, since the dumps write to relative names, and
 * `read` fetches a file back. The map is the same in every direction, so expected numbers follow
 * from three coefficients.
 */
#include <gtest/gtest.h>

#include <filesystem>

#include "image/ImageConvert.h"
#include "image/LightingDumps.h"
#include "krOS/TestFolder.h"

namespace {

using krImage::SH10;
using Float3 = krImage::FloatPixel3<float>;

// The dumps go into the current folder: a new one for each test.
class LightingDumps : public testing::Test {
 protected:
  LightingDumps() { std::filesystem::current_path(m_folder.path(u".").asUTF8()); }
  // Runs before the members are destroyed, so the process has left the folder by the time
  // `m_folder` goes.
  ~LightingDumps() override { std::filesystem::current_path(m_before); }
  std::string read(const char* name) const {
    return krOS::readFile(krString::IString(name, krString::kUTF8));
  }

 private:
  // Initialized before the constructor's body changes the folder, so it holds the old one.
  const std::filesystem::path m_before = std::filesystem::current_path();
  const krOS::TestFolder m_folder;
};

TEST_F(LightingDumps, PictureOfAnImage) {
  krImage::TypedImage<Float3> image(2, 1);
  image.pixel(0, 0) = Float3(0.5f, 1, 2), image.pixel(1, 0) = Float3(-1, 0, 0);
  dumpImage("picture", image, true);
  // 0.5 * 255 is cut to 127, 2 is limited to 255 and -1 to 0. The length is given because the text
  // has zeros in it.
  EXPECT_EQ(read("picture.ppm"), std::string("P6\n2 1\n255\n\x7F\xFF\xFF\0\0\0", 17));
  dumpImage("no/such/folder", image, true);
}

TEST_F(LightingDumps, ReflectionMaps) {
  ReflectionMapImage map(200, 100);
  // Coefficients 0, 2 and 12 are those of order 0 in bands 0, 1 and 3.
  for (SH10 *p = map.pixels(), *end = p + map.area(); p != end; ++p)
    for (const int i : {0, 2, 12})
      p->coefficients[i] = krImage::FloatPixel3<double>(100.0 / (1 + i));

  printshrms("map", nullptr, 1, map, 2);
  const std::string whole = read("map.shrm"), face = read("map_pz.shrm");
  // Band 1 leaves four coefficients, and the scale doubles the maxima 100 and 33.33.
  EXPECT_EQ(face.substr(0, 42), "200.000000 0.000000 66.666667 0.000000 \n20");
  const std::size_t texels = 64 * 64 * 3 * 4 * 2;
  // A value at its maximum is FFFF, and a zero is 7FFF.
  EXPECT_EQ(face.substr(face.size() - texels, 6), "\xFF\xFF\x7F\xFF\xFF\xFF");
  EXPECT_GT(whole.size(), 200 * 100 * 3 * 121 * 2u);

  dumpimage(map, 0, 0, 1, 1);
  const std::string toward = read("tmp.ppm");
  const std::size_t header = toward.size() - 200 * 100 * 3;
  EXPECT_NE(toward[header], 0);
  // Row 60 is at a polar angle of 108 degrees, so its normals face away from a viewer at z.
  EXPECT_EQ(toward[header + 60 * 200 * 3], 0);  // below the horizon
  dumpimageref(map, 0, 0, 1, 1);
  // 400 has as many digits as 200, so the headers are equally long.
  EXPECT_EQ(read("tmpref.ppm").size(), header + 400 * 100 * 3);

  dumpimagesphere(nullptr, nullptr, nullptr, map, 0.6, 0, 0.8, true, 0, 1);
  dumpimagesphereall(nullptr, nullptr, nullptr, map, 0.6, 0, 0.8, true, 0, 1);
  // The last of the series has all the bands, like the single picture.
  EXPECT_EQ(read("tmp3D.ppm"), read("tmp3D10.ppm"));
  EXPECT_NE(read("tmp3D.ppm"), read("tmp3D0.ppm"));
  dumpreflectionsphere(map, std::nan(""), 0, 0, 10, 1);

  std::filesystem::remove("tmp.ppm");
  dumpimage(ReflectionMapImage(), 0, 0, 1, 1);
  EXPECT_FALSE(std::filesystem::exists("tmp.ppm"));
}

}  // namespace
