#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "qvr/TestValues.h"
#include "qvr/Textures.h"

namespace krQVR {
namespace {

using namespace Test;
using Bytes = std::vector<unsigned char>;

TEST(Textures, ARectangleIsCopiedByChannels) {
  Bytes pixels(3 * 2 * 4);
  std::iota(pixels.begin(), pixels.end(), 0);
  const AutoPtr<ASimpleTexture> texture(
      CreateTexture(device(), 3, 2, kFormatRGBA8, pixels.data(), kUsageDefault));
  Bytes copy(8, 99);
  EXPECT_TRUE(CopyRaster(texture, copy.data(), {1, 1}, {3, 2}, EColorWriteEnable(4 | 8), false));
  EXPECT_EQ(copy, (Bytes{16, 99, 99, 19, 20, 99, 99, 23}));
  EXPECT_TRUE(CopyRaster(texture, copy.data(), {2, 0}, {3, 2}, kWriteAll, false));
  EXPECT_EQ(copy, (Bytes{8, 9, 10, 11, 20, 21, 22, 23}));

  EXPECT_FALSE(CopyRaster(texture, copy.data(), {2, 1}, {3, 3}, kWriteAll, false));
  EXPECT_FALSE(CopyRasterHDR(texture, copy.data(), {2, 1}, {3, 2}));  // it holds no floats
}

TEST(Textures, AnyLightValueHasAnRGBECode) {
  const std::pair<vec4<float>, Bytes> cases[] = {{{1, 0.5f, 0.25f}, {128, 64, 32, 129}},
                                                 {{0, 0, 0}, {0, 0, 0, 0}},
                                                 {{-3, NAN, 1}, {0, 0, 128, 129}},
                                                 {{INFINITY, 3e38f, 1}, {255, 255, 0, 255}}};
  for (const auto& [color, expected] : cases) {
    const AutoPtr<ASimpleTexture> texture(
        CreateTexture(device(), 1, 1, kFormatRGBA32F, &color, kUsageDefault));
    Bytes code(4, 7);
    EXPECT_TRUE(CopyRasterHDR(texture, code.data(), {0, 0}, {1, 1}));
    EXPECT_EQ(code, expected);
  }
}

TEST(Textures, NamesStandForOneThing) {
  const unsigned pixels[2] = {};
  for (const int width : {1, 2}) {
    ASSERT_TRUE(SetDynamicTexture(device(), u"mem:a", width, 1, kFormatRGBA8, pixels));
    EXPECT_EQ(GetDynamicTexture(device(), u"mem:a")->Width(), width);
  }
  UString* const name = CreateTextureSampler(device(), kFilterLinear, kAddressMirror, false);
  EXPECT_EQ(CreateTextureSampler(device(), kFilterLinear, kAddressMirror, false), name);
  EXPECT_EQ(AcquireSamplerState(device(), name)->AddressV(), kAddressMirror);
}

}  // namespace
}  // namespace krQVR
