/*
 * Writes a picture of two pixels, compares its bytes with the expected layout, then reads whole,
 * shortened and altered copies through one lambda, which gives name and pixels as text or
 * "refused".
 */
#include <gtest/gtest.h>

#include <memory>

#include "krOS/TestFolder.h"
#include "modeldefn/tools/rgb_file.h"

namespace krModelDefn {

namespace {

TEST(RgbFile, StoresPlanesAndRefusesDamage) {
  const krOS::TestFolder folder;
  const krString::IString path = folder.path(u"picture.rgb");
  const auto* const pixels = reinterpret_cast<const unsigned char*>("rgbRGB");
  EXPECT_FALSE(writeRGB(path, "", pixels, 3, 1, 2));
  EXPECT_FALSE(writeRGB(path, "", pixels, 65536, 0, 1));
  ASSERT_TRUE(writeRGB(path, "", pixels, 2, 1, 3));
  const std::string whole = krOS::readFile(path);
  // The length is given because the text holds zero bytes, which would end it early.
  EXPECT_EQ(whole.substr(0, 12), std::string("\1\332\0\1\0\3\0\2\0\1\0\3", 12));
  EXPECT_EQ(whole.substr(512), "rRgGbB");

  const auto read = [&](const std::string& bytes) -> std::string {
    krOS::writeFile(path, bytes);
    krString::CString name;
    unsigned char* data = nullptr;
    int width, height, channels;
    if (!readRGB(path, name, data, width, height, channels)) return "refused";
    const std::unique_ptr<unsigned char[]> owned(data);
    return name.asChar() + std::string(data, data + width * height * channels);
  };
  EXPECT_EQ(read(whole), "RGB_TexturergbRGB");
  for (size_t size = 0; size < whole.size(); ++size)
    EXPECT_EQ(read(whole.substr(0, size)), "refused");
  // 127 at offset 6 makes the width 127 * 256 + 2 = 32514, more than the file holds; at offset 10
  // it spoils the channels. The others hit fixed values.
  for (const int offset : {2, 3, 5, 6, 10, 15, 18, 107})
    EXPECT_EQ(read(std::string(whole).replace(offset, 1, "\177")), "refused") << offset;
}

}  // namespace

}  // namespace krModelDefn
