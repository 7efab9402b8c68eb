#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "QVR/Geometry.h"
#include "QVR/Textures.h"

namespace QVR::Devices {
namespace {

using Outline = std::vector<vec2<double>>;  // radii and heights

// An outline that runs upwards, turned about z, gives a wall that faces outwards.
AutoPtr<SimpleMesh> turned(const Outline& outline, int sides, double scale = 1) {
  std::vector<float> positions;
  const auto add = [&](const vec2<double>& p, int side) {
    const double angle = 2 * std::numbers::pi * (side % sides) / sides;
    for (const double x : {p.x * std::cos(angle), p.x * std::sin(angle), p.y})
      positions.push_back(float(x * scale));
  };
  for (std::size_t i = 1; i < outline.size(); ++i)
    for (int side = 0; side < sides; ++side) {
      const vec2<double>&a = outline[i - 1], &b = outline[i];
      add(a, side), add(a, side + 1), add(b, side + 1);
      add(a, side), add(b, side + 1), add(b, side);
    }
  VertexBufferBuilder vertices(nullptr);
  vertices.VertexFormat(FormatCache().Acquire(kVertexPosition));
  vertices.SetVertices(int(positions.size() / 3), positions.data());
  return new SimpleMesh(kTriangleList, vertices.ToVertexBuffer(0, 1, 4), nullptr, nullptr);
}

const Outline kDrink{{0, 0}, {30, 0}, {30, 70}, {0, 70}}, kGlass{{0, 0}, {30, 0}, {30, 70}};

TEST(MeshForm, TellsTheLayerAndHowFarAMeshLiesBelowItsShape) {
  Outline board{{0, 0}, {70, 0}};  // with round edges
  for (int i = 0; i <= 6; ++i) {
    const double angle = std::numbers::pi * (i / 6. - 0.5);
    board.push_back({70 + 5 * std::cos(angle), 5 + 5 * std::sin(angle)});
  }
  board.push_back({0, 10});
  const struct {
    const char* name;
    Outline outline;
    int sides;
    int layer;
    double sag;
  } cases[] = {
      {"drink", kDrink, 24, MeshForm::kBody, 30 * (1 - std::cos(std::numbers::pi / 24))},
      {"coarse drink", kDrink, 12, MeshForm::kBody, 30 * (1 - std::cos(std::numbers::pi / 12))},
      {"glass", kGlass, 24, MeshForm::kBody, 30 * (1 - std::cos(std::numbers::pi / 24))},
      {"glass with a hole",
       {{5, 0}, {30, 0}, {30, 70}},
       24,
       MeshForm::kBody,
       30 * (1 - std::cos(std::numbers::pi / 24))},
      {"sleeve",
       {{30, 0}, {30, 70}},
       24,
       MeshForm::kSleeve,
       30 * (1 - std::cos(std::numbers::pi / 24))},
      {"sleeve over a shoulder",
       {{30, 0}, {30, 70}, {10, 90}},
       24,
       MeshForm::kSleeve,
       30 * (1 - std::cos(std::numbers::pi / 24))},
      {"closed sleeve",
       {{30, 0}, {30.1, 0}, {30.1, 70}, {30, 70}, {30, 0}},
       24,
       MeshForm::kSleeve,
       30 * (1 - std::cos(std::numbers::pi / 24))},
      {"box", kDrink, 4, MeshForm::kBody, 0},
      {"board", board, 4, MeshForm::kBody, 3.5 * (1 - std::cos(std::numbers::pi / 12))},
      {"lid",
       {{30, 0}, {30, 10}, {0, 10}},
       24,
       MeshForm::kLid,
       30 * (1 - std::cos(std::numbers::pi / 24))},
      {"disc", {{0, 0}, {30, 0}}, 24, MeshForm::kFlat, 0},
      {"disc with two sides", {{0, 0}, {30, 0}, {0, 0}}, 24, MeshForm::kSleeve, 0},
      {"nothing", {}, 24, MeshForm::kFlat, 0},
  };
  for (const auto& c : cases)
    for (const double scale : {1e-8, 1., 1e8}) {
      SCOPED_TRACE(c.name + std::to_string(scale));
      const MeshForm form = turned(c.outline, c.sides, scale)->Form();
      EXPECT_EQ(form.layer, c.layer);
      EXPECT_GE(form.sag, c.sag * scale);
      EXPECT_LE(form.sag, 1.5 * c.sag * scale + 1e-6 * scale);
    }
}

TEST(MeshForm, ASleeveIsAsWideAsItsShapeHoweverCoarseItIs) {
  for (const int sides : {12, 24, 96})
    EXPECT_NEAR(turned({{30, 0}, {30, 70}}, sides)->Form().girth, 30, 0.1) << sides;
  EXPECT_GE(turned({{30, 0}, {INFINITY, 70}}, 24)->Form().girth, 0);  // isn't NAN
}

TEST(MeshForm, AFaceDrawnTheOtherWayRoundIsNoOpening) {
  const AutoPtr<SimpleMesh> glass = turned(kGlass, 24);
  auto* const positions = static_cast<float*>(glass->VertexBuffer()->Lock(kLockWrite));
  for (int i = 0; i < 24 * 2 * 9; i += 9)  // its bottom
    std::swap_ranges(positions + i, positions + i + 3, positions + i + 3);
  EXPECT_EQ(glass->Form().layer, MeshForm::kBody);
}

TEST(MeshForm, FacetsWithNormalsOfTheirOwnAreFlat) {
  const AutoPtr<SimpleMesh> mesh = turned(kDrink, 24);
  const AutoPtr<AVertexFormat> format = FormatCache().Acquire(kVertexPosition | kVertexNormal);
  mesh->VertexBuffer(
      MeshSupplement::ComputeMissingData(mesh->VertexBuffer(), nullptr, kTriangleList, format));
  EXPECT_LT(mesh->Form().sag, 1e-4);
}

TEST(MeshForm, AGlassIsLessFullThanItsDrink) {
  for (const double height : {1, 10, 100, 1000}) {
    const auto fullness = [&](Outline outline) {
      for (auto& p : outline) p.y *= height / 70;
      return turned(outline, 24)->Form().fullness;
    };
    EXPECT_LT(fullness(kGlass), fullness(kDrink)) << height;
  }
}

TEST(MeshForm, FollowsChangesAndLeavesOutWhatIsNoTriangle) {
  const AutoPtr<SimpleMesh> mesh = turned(kDrink, 24);
  const MeshForm before = mesh->Form();
  auto* const positions = static_cast<float*>(mesh->VertexBuffer()->Lock(kLockWrite));
  positions[0] = NAN;
  EXPECT_NEAR(mesh->Form().sag, before.sag, 1e-6);
  EXPECT_NEAR(mesh->Form().fullness, before.fullness, 0.1);
  for (int i = 0; i < 3 * mesh->VertexBuffer()->VertexCount(); ++i) positions[i] *= 2;
  mesh->VertexBuffer()->Lock(kLockWrite);
  EXPECT_NEAR(mesh->Form().sag, 2 * before.sag, 1e-5);
}

}  // namespace
}  // namespace QVR::Devices
