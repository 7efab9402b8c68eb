#include <gtest/gtest.h>

#include <thread>

#include "krOS/TestFolder.h"
#include "krPicture/Picture.h"
#include "support/application/LocalizedStrings.h"
#include "support/environment/EnvironmentCreator.h"
#include "support/environment/PreviewCreator.h"
#include "support/environment/TestSky.h"

namespace krSupport {
namespace {

class Environment : public testing::Test {
 protected:
  ~Environment() override { LocalizedStrings::destruct(); }

  void prepare(int width, int height, int layout, float glossiness = 1) {
    ASSERT_TRUE(saveSky(path, width, height, layout) && creator.initialize(path));
    creator.setBackdropParameters(true, kSphereLayout, 0.125f, false);
    creator.setDiffuseParameters(true, kLatLongLayout, 0.25f, 0.5f);
    creator.setSpecularParameters(true, kCrossLayout, 0.25f, glossiness);
    creator.setReflectParameters(true, kLatLongLayout, 0.125f);
  }

  const HdrImage& saved(bool (EnvironmentCreator::*save)(const krString::IString&)) {
    EXPECT_TRUE((creator.*save)(path) && loadHDR(path, image));
    return image;
  }

  const krOS::TestFolder folder;
  const krString::IString path = folder.path(u"sky.HDR");
  EnvironmentCreator creator;
  HdrImage image;
};

TEST_F(Environment, AllTexturesShowTheSourceWhateverItsLayout) {
  using Creator = EnvironmentCreator;
  for (const auto& [width, height, layout] :
       {std::tuple{200, 60, kLatLongLayout}, {192, 256, kCrossLayout}, {175, 170, kSphereLayout}}) {
    SCOPED_TRACE(layout);
    prepare(width, height, layout);
    creator.compute();
    EXPECT_LT(differenceFromSky(saved(&Creator::saveBackdropTexture), kSphereLayout), 0.03);
    EXPECT_EQ(image.area(), 128 * 128);
    EXPECT_LT(differenceFromSky(saved(&Creator::saveReflectTexture), kLatLongLayout), 0.03);
    EXPECT_EQ(image.area(), 128 * 64);
    EXPECT_LT(differenceFromSky(saved(&Creator::saveSpecularTexture), kCrossLayout), 0.03);
    EXPECT_EQ(image.area(), 96 * 128);
    // Over a hemisphere the mean of the cosine is 1/2, and that of its square 1/3.
    EXPECT_LT(differenceFromSky(saved(&Creator::saveDiffuseTexture), kLatLongLayout, 0.5f, 1 / 3.f),
              0.02);

    krPicture::Picture preview;
    ASSERT_TRUE(creator.computeAndSaveBackdropPreview(path, 0, 0, 0));
    ASSERT_TRUE(krPicture::load(path.asWChar(), preview));
    ASSERT_EQ(preview.bytes.size(), 256 * 128 * 4u);
    EXPECT_NEAR(preview.bytes[4 * (96 * 256 + 128) + 2], 255 * (1 - std::sqrt(0.5)), 8);
  }
}

TEST_F(Environment, CrossesHaveWholeFacesAtEveryResolution) {
  prepare(8, 4, kLatLongLayout);
  for (int n = 1; n < 9; ++n) {
    creator.setReflectParameters(true, kCrossLayout, (n + 0.5f) / 512);
    creator.compute();
    saved(&EnvironmentCreator::saveReflectTexture);
    EXPECT_EQ(image.xSize() % 3, 0) << n;
    EXPECT_EQ(image.xSize() / 3 * 4, image.ySize()) << n;
  }
}

TEST_F(Environment, ASmallSunIsAsBrightWhereverItStands) {
  creator.setBackdropParameters(true, kLatLongLayout, 1 / 16.0f, false);
  creator.setDiffuseParameters(false, kLatLongLayout, 1, 1);
  creator.setSpecularParameters(false, kLatLongLayout, 1, 1);
  creator.setReflectParameters(false, kLatLongLayout, 1);
  HdrImage sky(1024, 512);
  for (int place = 0; place < 8; ++place) {
    krImage::fillBlack(sky);
    for (int i = 0; i < 9; ++i) sky.pixel(400 + place + i % 3, 300 + place + i / 3).r = 1000;
    HdrFile file;
    file.bindFrom(sky);
    ASSERT_TRUE(file.save(path, true) && creator.initialize(path) && creator.compute());
    const double brightness =
        krImage::imageAverage(saved(&EnvironmentCreator::saveBackdropTexture)).r;
    EXPECT_NEAR(brightness / krImage::imageAverage(sky).r, 1, 0.2) << place;
  }
}

TEST_F(Environment, TheFacesOfALargeCrossKeepTheirEdges) {
  HdrImage cross(300, 400);
  paintSky(cross, kCrossLayout);
  for (auto& p : std::span(cross.pixels(), cross.area()))
    if (p.r + p.g + p.b > 0) p = krImage::FloatPixel3<float>(1);
  krImage::imageFlipVertical(cross);
  HdrFile file;
  file.bindFrom(cross);
  ASSERT_TRUE(file.save(path, true) && creator.initialize(path));
  creator.setBackdropParameters(true, kLatLongLayout, 1 / 16.0f, false);
  creator.compute();
  saved(&EnvironmentCreator::saveBackdropTexture);
  for (const auto& p : std::span(image.pixels(), image.area())) ASSERT_NEAR(p.g, 1, 0.01);
}

TEST_F(Environment, LessGlossBlursMore) {
  double difference = 0;
  for (const float glossiness : {1.0f, 0.0f}) {
    prepare(128, 64, kLatLongLayout, glossiness);
    creator.compute();
    const double before = difference;
    difference = differenceFromSky(saved(&EnvironmentCreator::saveSpecularTexture), kCrossLayout);
    EXPECT_GT(difference, 3 * before);
  }
}

TEST_F(Environment, WithoutASourceOrWhenCancelledThereIsNothingToSave) {
  EXPECT_FALSE(creator.initialize(path));
  EXPECT_TRUE(creator.compute());
  EXPECT_FALSE(creator.saveBackdropTexture(path) ||
               creator.computeAndSaveBackdropPreview(path, 0, 0, 0));
  prepare(8, 4, kLatLongLayout);
  creator.cancel();
  EXPECT_TRUE(creator.compute());
  EXPECT_FALSE(creator.saveDiffuseTexture(path));
  EXPECT_EQ(creator.getProgress(), 1);
}

TEST_F(Environment, OddParametersDoNoHarm) {
  prepare(8, 4, kLatLongLayout);
  creator.setBackdropParameters(true, 9, 1, false);
  creator.setDiffuseParameters(true, kSphereLayout, 0.05f, NAN);
  creator.setSpecularParameters(true, kCrossLayout, -1, NAN);
  creator.setReflectParameters(false, kCrossLayout, 1);
  creator.compute();
  EXPECT_TRUE(creator.saveBackdropTexture(folder.path(u"b")) &&
              loadHDR(folder.path(u"b.hdr"), image));
  EXPECT_EQ(image.area(), 1);
  EXPECT_EQ(saved(&EnvironmentCreator::saveDiffuseTexture).pixel(3, 3).r, 0);
  EXPECT_FALSE(creator.saveSpecularTexture(path) || creator.saveReflectTexture(path));
}

TEST_F(Environment, AnotherThreadWatchesTheProgress) {
  for (int i = 5; i <= 9; ++i)
    LocalizedStrings::instance().setString(i, krString::IString(char16_t(u'0' + i)) + u" %.0f%%%s");
  prepare(8, 4, kLatLongLayout);
  {
    const std::jthread worker([this] { creator.compute(); });
    while (creator.getProgress() < 1) creator.getProgressDescription();
  }
  EXPECT_EQ(creator.getProgressDescription(), u"8 100%");
  const EnvironmentCreator next;
  EXPECT_EQ(next.getProgressDescription(), u"5 0%.");
  EXPECT_EQ(next.getProgressDescription(), u"5 0%..");
}

}  // namespace
}  // namespace krSupport
