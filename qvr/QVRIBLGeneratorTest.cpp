#include <gtest/gtest.h>

#include "krOS/TestFolder.h"
#include "qvr/QVRErrorHandler.h"
#include "qvr/QVRIBLGenerator.h"
#include "qvr/TestValues.h"

namespace krQVR {
namespace {

using namespace Test;

struct ImageLight : testing::Test {
  bool compute(const IString& file) {
    return generator.compute(file, reflection, glossy, diffuse, isCube);
  }
  const krOS::TestFolder folder;
  QVRIBLGenerator generator{*device()};
  QVRIBLGenerator::Texture reflection, glossy, diffuse;
  bool isCube = false;
};

TEST_F(ImageLight, IsFilteredOnceUnlessAPartWasDropped) {
  const IString file = writePicture(folder.path(u"sky.hdr"), 16, 8, 2);
  EXPECT_FALSE(generator.tryAcquireCachedResults(file, reflection, glossy, diffuse, isCube));
  EXPECT_TRUE(reflection);
  ASSERT_TRUE(compute(file));
  EXPECT_FALSE(isCube);
  const AutoPtr<IBaseRaster> first(glossy->TheTexture());
  ASSERT_TRUE(compute(file));
  EXPECT_EQ(glossy->TheTexture(), first);

  device()->Caches()->Textures()->Remove(diffuse->TheTexture()->Name());
  ASSERT_TRUE(compute(file));
  const AutoPtr<IBaseRaster> second(glossy->TheTexture());
  EXPECT_NE(second.Get(), first.Get());
  EXPECT_TRUE(generator.tryAcquireCachedResults(file, reflection, glossy, diffuse, isCube));
  EXPECT_EQ(glossy->TheTexture(), second);

  ASSERT_TRUE(compute(writePicture(folder.path(u"cross.hdr"), 12, 16, 2)));
  EXPECT_TRUE(isCube);
}

TEST_F(ImageLight, RefusesWhatCannotBeLoaded) {
  EXPECT_FALSE(compute(u"DTX:video"));
  EXPECT_FALSE(compute(u"/no/such.hdr"));

  IErrorHandler* const handler = ObjModel::ErrorHandler();
  const IString file = writePicture(folder.path(u"large.hdr"), 64, 32, 1);
  const std::uint64_t limit = std::exchange(ObjModel::mDeviceMemoryLimit, 1000);
  EXPECT_FALSE(compute(file));
  EXPECT_FALSE(reflection);
  EXPECT_EQ(ObjModel::ErrorHandler(), handler);
  ObjModel::mDeviceMemoryLimit = limit;
  EXPECT_TRUE(compute(file));
}

TEST(ErrorHandlers, ThrowOnlyWhatTheyShould) {
  KString error(u"QVR ERROR: "), warning(u"QVR WARNING: ");
  const auto throws = [](IErrorHandler&& handler, KString& severity, KString message) {
    try {
      handler.LogError(&severity, nullptr, &message, nullptr, u"", 0);
    } catch (const QVRException&) {
      return true;
    }
    return false;
  };
  EXPECT_TRUE(throws(QVRErrorHandler(false, true), warning, u"text"));
  EXPECT_FALSE(throws(QVRErrorHandler(false, true), error, u"text"));

  const std::uint64_t used = ObjModel::mMemoryMonitor->GetUsedDeviceMemory();
  const std::uint64_t limit = std::exchange(ObjModel::mDeviceMemoryLimit, used + 1000);
  const std::pair<const char16_t*, bool> cases[] = {{u"LargeTextureSize(800)", false},
                                                    {u"LargeTextureSize(801)", true},
                                                    {u"LargeTextureSize(4294967297)", true},
                                                    {u"anything else", true},
                                                    {u"zu groß", false}};
  for (const auto& [message, expected] : cases)
    EXPECT_EQ(throws(LargeTextureErrorHandler(), warning, message), expected);
  ObjModel::mDeviceMemoryLimit = limit;
}

}  // namespace
}  // namespace krQVR
