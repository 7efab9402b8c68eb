#include <gtest/gtest.h>

#include <random>

#include "krThread/Pool.h"
#include "support/environment/Resampling.h"
#include "support/environment/TestSky.h"

namespace krSupport {
namespace {

using Pixel = krImage::FloatPixel3<float>;

constexpr struct {
  int layout, width, height;
} kShapes[] = {{kLatLongLayout, 128, 64}, {kCrossLayout, 96, 128}, {kSphereLayout, 100, 100}};

TEST(Resampling, EveryLayoutGivesEveryOtherOnAnyNumberOfThreads) {
  krThread::Pool pool(3);
  for (const auto& from : kShapes) {
    HdrImage source(2 * from.width, 2 * from.height);
    paintSky(source, from.layout);
    for (const auto& to : kShapes) {
      HdrImage alone(to.width, to.height), shared(to.width, to.height);
      krUtil::Progress progress;
      ASSERT_TRUE(reparameterizeImage(from.layout, source, to.layout, alone, 2, 3, progress));
      EXPECT_LT(differenceFromSky(alone, to.layout), 0.02) << from.layout << " " << to.layout;
      krUtil::ThreadPool::install(&pool);
      reparameterizeImage(from.layout, source, to.layout, shared, 2, 3, progress);
      krUtil::ThreadPool::install(nullptr);
      EXPECT_TRUE(std::equal(alone.pixels(), alone.pixels() + alone.area(), shared.pixels()));
    }
  }
}

TEST(Resampling, NothingDarkComesInFromBesideTheMap) {
  for (const auto& from : kShapes) {
    HdrImage source(from.width, from.height), target(128, 64);
    paintSky(source, from.layout);
    for (Pixel& p : std::span(source.pixels(), source.area()))
      if (p.r + p.g + p.b > 0) p = Pixel(1.0f);
    krUtil::Progress progress;
    reparameterizeImage(from.layout, source, kLatLongLayout, target, 3, 3, progress);
    for (const Pixel& p : std::span(target.pixels(), target.area()))
      ASSERT_NEAR(p.g, 1, 1e-5) << from.layout;
  }
}

TEST(Resampling, WhatIsRefusedOrCancelledLeavesTheTarget) {
  HdrImage source(2, 1), target(100, 1), empty;
  krImage::fillBlack(source);
  krImage::fillWhite(target);
  krUtil::Progress progress;
  EXPECT_FALSE(reparameterizeImage(4, source, 1, target, 1, 1, progress));
  EXPECT_FALSE(reparameterizeImage(1, source, 0, target, 1, 1, progress));
  EXPECT_FALSE(reparameterizeImage(1, empty, 1, target, 1, 1, progress));
  rescaleImage(empty, target);
  EXPECT_EQ(target.pixel(0, 0).r, 1);

  struct Impatient : krRTB::SignalClient {
    void giveUp(krUtil::Progress& watched) { watched.cancel(); }
  } user;
  progress.updateSignal().addCallback(
      new krRTB::FunctionArgMember<krUtil::Progress&, Impatient>(&user, &Impatient::giveUp), user);
  EXPECT_TRUE(reparameterizeImage(1, source, 1, target, 1, 1, progress));
  EXPECT_EQ(target.pixel(0, 0).r, 0);
  EXPECT_EQ(target.pixel(99, 0).r, 1);
}

TEST(Resampling, RegionsWeighPixelsByTheirOverlap) {
  HdrImage image(3, 2);
  for (int i = 0; i < 6; ++i) image.pixels()[i] = Pixel(float(1 << 2 * i));
  EXPECT_EQ(accumulateImageRegion(image, 0.5f, 0, 2.25f, 1).r, 0.5 + 4 + 4);
  EXPECT_EQ(accumulateImageRegion(image, 1.25f, 1.25f, 1.75f, 1.5f).g, 256 / 8);
  EXPECT_EQ(accumulateImageRegion(image, 2, -5, 1e20f, 9).b, 16 + 1024);
  EXPECT_EQ(accumulateImageRegion(image, 2, 0, 1, NAN).b, 0);
}

TEST(Resampling, RescalingGivesTheMeanOfEachRegion) {
  std::mt19937 random(1);
  for (int round = 0; round < 100; ++round) {
    const auto side = [&] { return 1 + int(random() % 20); };
    HdrImage source{side(), side()}, target{side(), side()};
    for (Pixel& p : std::span(source.pixels(), source.area())) p = {float(random() % 100), 1, 0};
    rescaleImage(source, target);
    const float dx = float(std::max(source.xSize() - 1, 1)) / target.xSize();
    const float dy = float(std::max(source.ySize() - 1, 1)) / target.ySize();
    for (int y = 0; y < target.ySize(); ++y) {
      for (int x = 0; x < target.xSize(); ++x) {
        const Pixel sum = accumulateImageRegion(source, x * dx, y * dy, (x + 1) * dx, (y + 1) * dy);
        ASSERT_NEAR(target.pixel(x, y).r, sum.r / (dx * dy), 1e-2);
        ASSERT_NEAR(target.pixel(x, y).g, 1, 1e-5);
      }
    }
  }
}

}  // namespace
}  // namespace krSupport
