/*
 * Checks that View gives repeatable pictures, converges, can be stopped and resumed, and copes
 * with awkward scenes and sizes. Most tests build a TestScene and compare what its render()
 * returns. Those that need control between calls update the scene first and then drive a View
 * themselves through start(), sketch() and refine().
 */
#include <gtest/gtest.h>

#include <atomic>
#include <cmath>

#include "zbq/TestScene.h"

namespace zbq {
namespace {

// Something of everything that draws random numbers.
void furnish(TestScene& s) {
  s.setSky({0.5f, 0.7f, 1}, {0.2f, 0.2f, 0.2f});
  ShaderHandle floor = s.shader("Matte"), brushed = s.shader("PerfectMirror");
  Edit edit(floor);
  for (const char* name : {"ambient", "indirect", "occlusion"}) edit->setUniform1f(name, 0.5f);
  edit.end();
  Edit(brushed)->setUniform1f("roughness", 0.2f);
  s.add(square(10), {floor}, moved(0, 0, -1));
  s.add(sphere(1), {s.shader("ClearGlass")});
  s.add(sphere(1), {brushed}, moved(2, 1, 0));
  s.addLamp({3, 2, 5}, Vec3f(1), 0.5f);
}

TEST(View, PixelsDependOnNeitherThreadsNorPieces) {
  TestScene s;
  furnish(s);
  const ViewSettings whole = fromAbove(64, 3);
  const auto expected = s.render(whole, 3, 1);
  // Exact equality is fair because each pixel adds up its own passes in order, whichever thread
  // traces them.
  EXPECT_EQ(s.render(whole, 3, 8), expected);

  for (int quarter = 0; quarter < 4; ++quarter) {
    ViewSettings piece = whole;
    piece.width = piece.height = 32;
    piece.left = quarter % 2 * 32;
    piece.top = quarter / 2 * 32;
    double* m = piece.clipToWorld;
    // Maps the piece's -1 to 1 onto its half of the whole: on the right x becomes 0.5 * x + 0.5,
    // running from 0 to 1. The shift needs the undivided scale, so the halving comes after it. The
    // signs for y are reversed because clip y points upward while rows count downward.
    m[12] += (quarter % 2 ? 0.5 : -0.5) * m[0];
    m[13] += (quarter / 2 ? -0.5 : 0.5) * m[5];
    m[0] /= 2;
    m[5] /= 2;
    const auto part = s.render(piece, 3);
    for (int y = 0; y < 32; ++y)
      for (int x = 0; x < 32; ++x)
        ASSERT_EQ(part[32 * y + x], expected[64 * (piece.top + y) + piece.left + x]);
  }
}

TEST(View, PassesBringThePictureCloserToTheTruth) {
  TestScene s;
  furnish(s);
  const ViewSettings settings = fromAbove(24, 3);
  // Eight times the passes of the longest render compared with it, to stand in for the exact
  // picture.
  const auto truth = s.render(settings, 512, 8);
  const auto error = [&](int passes) {
    double sum = 0;
    const auto picture = s.render(settings, passes, 8);
    for (std::size_t i = 0; i < truth.size(); ++i) sum += std::abs(picture[i].x - truth[i].x);
    return sum / truth.size();
  };
  // Independent numbers would leave a quarter.
  EXPECT_LT(error(64), error(4) / 4);
}

TEST(View, EveryPathEndsAndNothingBadIsShown) {
  for (const char* name : {"PerfectMirror", "Invisible", "NotANumber", "ClearGlass", "Lacquer"}) {
    SCOPED_TRACE(name);
    TestScene s;
    s.setSky({1, 1, 1}, {1, 1, 1});
    // The stack reaches from z = 0 down to -1.99 and the eye is at 0.5, below the extra square at
    // 1, so rays can bounce between the two sides until something ends the path.
    for (int i = 0; i < 200; ++i) s.add(square(5), {s.shader(name)}, moved(0, 0, -0.01f * i));
    s.add(square(5), {s.shader(name)}, moved(0, 0, 1));  // facing the others
    for (const Vec4f& c : s.render(fromEye({0, 0, 0.5f}, {1, 0, 0}, 1, 16, 16), 3)) {
      EXPECT_TRUE(std::isfinite(c.x + c.y + c.z + c.w));
      EXPECT_GE(std::min({c.x, c.y, c.z, c.w}), 0);
    }
  }
}

TEST(View, StopsBetweenTilesAndGoesOn) {
  TestScene s;
  furnish(s);
  s.scene.update(s.source);
  View view;
  const ViewSettings settings = fromAbove(64, 3);
  view.start(settings);
  std::atomic<int> asked = 0;
  // Five questions get a no, so 5 of the 16 tiles have one pass and the others none, and passes()
  // reports 0. The next call first lets those 11 catch up.
  view.refine(s.scene, 2, 0, [&] { return ++asked > 5; });
  EXPECT_EQ(view.passes(), 0);
  view.refine(s.scene, 2);
  EXPECT_EQ(view.passes(), 2);
  EXPECT_TRUE(std::ranges::equal(view.picture(), s.render(settings, 2)));
}

TEST(View, QuietTilesFinishEarly) {
  TestScene s;
  s.setSky({1, 1, 1}, {1, 1, 1});
  s.scene.update(s.source);
  View view;
  view.start(fromAbove(20, 1));
  // A uniform sky gives equal samples and hence no error, so tiles finish at the first pass that
  // is judged, the 16th.
  view.refine(s.scene, 1000, 0.5f);
  EXPECT_TRUE(view.isFinished());
  EXPECT_EQ(view.passes(), 16);
}

TEST(View, SketchCoversThePictureWhateverTheTime) {
  TestScene s;
  s.setSky({1, 0, 0}, {1, 0, 0});
  s.scene.update(s.source);
  View view;
  view.start(fromAbove(37, 1));
  // No time at all forces the largest squares, and 37 is a multiple of neither the tile nor the
  // square, so the cut edges are covered too.
  for (float seconds : {0.f, 1e-9f, 10.f}) {
    view.sketch(s.scene, seconds);
    for (const Vec4f& c : view.picture()) ASSERT_EQ(c, Vec4f(1, 0, 0, 0));
  }
}

// Matrices of single precision put the plane a little behind the square.
TEST(View, WhatLiesInTheNearPlaneIsSeen) {
  TestScene s;
  s.setSky({1, 0, 0}, {1, 0, 0});
  s.add(square(10), {s.shader("Matte")}, moved(0, 0, 10));
  ViewSettings settings = fromAbove(8, 3);
  settings.clipToWorld[14] -= 2e-6;
  // The sky alone would leave alpha at 0, so 1 shows that the square was hit.
  for (const Vec4f& c : s.render(settings, 1)) EXPECT_EQ(c.w, 1);
}

TEST(View, NothingToShow) {
  Scene scene;
  scene.update({});
  View view;
  // Before start() there are no tiles, so this returns at once.
  view.refine(scene, 3);
  EXPECT_TRUE(view.picture().empty());
  view.start({.width = 5, .height = 1});
  view.refine(scene, 3);
  for (const Vec4f& c : view.picture()) EXPECT_EQ(c, Vec4f());
}

}  // namespace
}  // namespace zbq
