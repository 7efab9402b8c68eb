/*
 * Tests what is generated from small made-up scenes, and the moves and queries on it. The fixture
 * turns a scene into path data and that into a mesh; a test then walks from point to point and
 * looks where it ends. Scenes have z upwards. Targets that are reached can be compared exactly,
 * since a move that isn't held returns the target itself, with the height it was given.
 */
#include <gtest/gtest.h>
#include <zlib.h>

#include <cmath>
#include <cstring>
#include <functional>
#include <numbers>
#include <random>

#include "Navo/NavMesh.h"
#include "Navo/TestScene.h"
#include "krOS/TestFolder.h"

namespace Navo {
namespace {

using krLinear::Point;
using krLinear::PointFlt;
using krLinear::Vector;

constexpr double kRadius = 0.2f, kTolerance = 0.85;

// Adds up signed areas as seen from above: a triangle facing down subtracts, and a slope counts
// with its ground plan only. It starts anew with each picture, so one meter can serve several.
struct AreaMeter : IVisualGeometry {
  void begin() override { area = 0; }
  void pushTriangle(const PointFlt& a, const PointFlt& b, const PointFlt& c) override {
    area += cross(b - a, c - a).z / 2;
  }
  void end() override {}
  double area = -1;
};

class NavMeshTest : public testing::Test {
 protected:
  // A floor of 24 m a side, in four tiles and wound downwards.
  void addFloor(const PointFlt& middle = {}) {
    m_scene.addRectangle(middle + krLinear::VectorFlt(-12, -12, 0), {0, 24, 0}, {24, 0, 0});
  }

  // Where generating fails, the mesh isn't touched and still holds what was built before.
  Status build() {
    const Status status = generate(m_scene, {}, {}, m_data);
    return status == kSuccess ? m_mesh.build(m_data) : status;
  }

  Point move(const Point& from, const Point& to, double radius = kRadius) const {
    return m_mesh.moveStraight(from, to, radius, kTolerance);
  }

  TestScene m_scene;
  PathData m_data;
  NavMesh m_mesh{{}};
};

TEST_F(NavMeshTest, OnlyWhatCanBeClimbedOrPassedBelowLetsThrough) {
  const auto ramp = [](float degrees) {
    return [=](TestScene& s) {
      // The ramp rises from x = 2 to x = 4 and meets a box of the same height: 1.68 m at 40
      // degrees, 2.86 m at 55.
      const float top = 2 * std::tan(degrees * std::numbers::pi_v<float> / 180);
      s.addRectangle({2, -12, 0}, {2, 0, top}, {0, 24, 0});
      s.addBox({4, -12, 0}, {8, 24, top});
    };
  };
  const struct {
    const char* name;
    std::function<void(TestScene&)> add;
    bool passes;
  } cases[] = {
      {"sheet",
       [](auto& s) {
         s.addRectangle({2, -12, 0}, {0, 24, 0}, {0, 0, 3});
       },
       false},
      {"fence of many triangles",
       [](auto& s) {
         // Posts of 1 cm, one every 4 cm from y = -12 to 11.96, so that the fence leaves no way
         // round it.
         for (int i = 0; i < 600; ++i) s.addBox({2, i / 25.f - 12, 0}, {0.01, 0.01, 1});
       },
       false},
      {"kerb",
       [](auto& s) {
         s.addBox({2, -12, 0}, {10, 24, 0.35});
       },
       true},
      {"ledge",
       [](auto& s) {
         s.addBox({2, -12, 0}, {10, 24, 0.6});
       },
       false},
      {"high beam",
       [](auto& s) {
         s.addBox({2, -12, 1.9}, {1, 24, 1});
       },
       true},
      {"low beam",
       [](auto& s) {
         s.addBox({2, -12, 1.5}, {1, 24, 1});
       },
       false},
      {"ramp", ramp(40), true},
      {"steep ramp", ramp(55), false},
  };
  for (const auto& c : cases) {
    m_scene = {};
    addFloor();
    c.add(m_scene);
    ASSERT_EQ(build(), kSuccess) << c.name;
    const Point reached = move({-5, 1, 0}, {8, 1, 0});
    // Who passes must arrive exactly; who is held must stop between x = 1.45 and 2.25, about where
    // the obstacle begins.
    EXPECT_NEAR(reached.x, c.passes ? 8 : 1.85, c.passes ? 0 : 0.4) << c.name;
    // A held move ends on the line between the given points, so y and z stay as they were,
    // whatever the surface does.
    EXPECT_TRUE(reached.y == 1 && reached.z == 0) << c.name;
  }
}

// Whatever the level of the floor, also on a tower.
TEST_F(NavMeshTest, WhoeverIsLowerThanALintelPassesIt) {
  for (const float level : {0.f, 0.03f, 3.35f, 380.f})
    for (const float height : {1.5f, 1.7f, 1.85f, 1.95f})
      for (const float room : {-0.01f, 0.035f}) {
        m_scene = {};
        // A stack of boxes in a corner, far from the path, fills the height from zero up to the
        // floor: none at level 0, four at 3.35, 380 at 380.
        for (int i = 0; i < level; ++i) m_scene.addBox({-11, -11, float(i)}, {1, 1, 1});
        addFloor({0, 0, level});
        // For a height of 1.85 on level 0 the lintel begins at 1.84, which must stop him, or at
        // 1.885, which must not.
        m_scene.addBox({-6, -12, level + height + room}, {0.1, 24, 1});
        ASSERT_EQ(generate(m_scene, {.EntityHeight = height}, {}, m_data), kSuccess);
        ASSERT_EQ(m_mesh.build(m_data), kSuccess);
        const Point behind(-2, -3, level);
        EXPECT_EQ(move({-9, -3, level}, behind) == behind, room > 0) << level << ' ' << height;
      }
}

// As in a door, where the floors of two rooms end at the wall, and at a sill with a steep side.
TEST_F(NavMeshTest, GapsAndSteepSidesAsWideAsAWallAreSteppedOver) {
  const struct {
    float width, rise;
    bool passes;
  } cases[] = {{0.19, 0, true}, {0.15, 0.3, true}, {0.15, 0.6, false}, {0.5, 0, false}};
  for (const int halvings : {0, 1, 2})
    for (const auto& c : cases) {
      m_scene = {};
      m_scene.addRectangle({-6, -5, 0}, {6, 0, 0}, {0, 10, 0});
      m_scene.addRectangle({c.width, -5, c.rise}, {6, 0, 0}, {0, 10, 0});
      // Both slopes are steeper than the ramp refused above, 63 degrees for a rise of 0.3 and 76
      // for 0.6, so only the height of the step decides. Without a rise the gap stays open.
      if (c.rise > 0) m_scene.addRectangle({0, -5, 0}, {c.width, 0, c.rise}, {0, 10, 0});
      ASSERT_EQ(generate(m_scene, {.MostHalvings = halvings}, {}, m_data), kSuccess);
      ASSERT_EQ(m_mesh.build(m_data), kSuccess);
      EXPECT_EQ(move({-3, 1, 0}, {3, 2, 0}) == Point(3, 2, 0), c.passes)
          << halvings << ' ' << c.width << ' ' << c.rise;
    }
}

// Treads about the origin, each a step higher than the one before.
void addSpiral(TestScene& scene, float radius) {
  // A tread takes 30 degrees, so the nine of them make three quarters of a turn and none lies
  // above another.
  const auto at = [&](int step, float height) {
    const double angle = step * std::numbers::pi / 6;
    return PointFlt(std::cos(angle) * radius, std::sin(angle) * radius, height);
  };
  for (int i = 0; i < 9; ++i) {
    const float height = 0.19f * (i + 1);
    scene.corners.insert(scene.corners.end(), {{0, 0, height}, at(i, height), at(i + 1, height)});
  }
}

TEST_F(NavMeshTest, WindingStairsAreClimbedAndNarrowRowsPassed) {
  const struct {
    int halvings;
    float radius, row;
  } cases[] = {{0, 1.4, 0.9}, {1, 1, 0.75}, {2, 0.8, 0.55}};
  for (const auto& c : cases) {
    m_scene = {};
    addFloor();
    addSpiral(m_scene, c.radius);
    // `along` is 4 m long and `across` is a unit vector square to it, so the two sheets stand
    // exactly `row` apart. The walk begins 1 m before them and ends 1 m behind.
    const krLinear::VectorFlt along(3.2, 2.4, 0), across(-0.6, 0.8, 0), up(0, 0, 1);
    const PointFlt row(4, -6, 0);
    for (const float side : {-c.row / 2, c.row / 2})
      m_scene.addRectangle(row + across * side, along, up);
    ASSERT_EQ(generate(m_scene, {.MostHalvings = c.halvings}, {}, m_data), kSuccess);
    ASSERT_EQ(m_mesh.build(m_data), kSuccess);

    const Point before(row - along / 4), behind(row + along * 1.25f);
    EXPECT_EQ(move(before, behind), behind) << c.row;
    // A point at 0.55 of the radius, at the height of the tread it is over: step 3.5 is at 105
    // degrees on the fourth tread, 0.76 m up. Eighths are exact in binary, so the height changes
    // just where the tread does.
    const auto onLine = [&](double step) {
      const double angle = step * std::numbers::pi / 6, line = 0.55 * c.radius;
      return Point(std::cos(angle) * line, std::sin(angle) * line, 0.19 * (std::floor(step) + 1));
    };
    for (double step = 0.5; step < 8; step += 0.125)
      ASSERT_EQ(move(onLine(step), onLine(step + 0.125)), onLine(step + 0.125))
          << c.radius << ' ' << step;
  }
}

TEST_F(NavMeshTest, ASceneThatGrowsLargeGetsTheCellsOfALargeOne) {
  addFloor();
  for (int i = 0; i < 300; ++i) m_scene.addBox({i % 20 - 9.7f, i / 20 - 7.3f, 0}, {0.3, 0.4, 1});
  // A strip 1 cm wide stretches the scene to 4 km. The halvings asked for below must then have no
  // effect: same cell size, same tiles, same vertices.
  m_scene.addRectangle({0, 0, 0}, {4000, 0, 0}, {0, 0.01, 0});
  PathData large;
  ASSERT_EQ(generate(m_scene, {}, {}, m_data), kSuccess);
  ASSERT_EQ(generate(m_scene, {.MostHalvings = 2}, {}, large), kSuccess);
  EXPECT_EQ(large.header.cellSize, m_data.header.cellSize);
  ASSERT_EQ(large.tiles.size(), m_data.tiles.size());
  for (std::size_t i = 0; i < large.tiles.size(); ++i)
    EXPECT_EQ(large.tiles[i].vertices, m_data.tiles[i].vertices) << i;
}

// Many moves begin where an edge ended the last one, at every angle to it.
TEST_F(NavMeshTest, ARandomWalkerNeverLeavesASlantingRoomAndCrossesItFreely) {
  // At 7000 m floats are about half a millimetre apart, so rounding is put to the test as well.
  for (const float away : {0, 7000}) {
    m_scene = {};
    const PointFlt middle(away, -away, 0);
    addFloor(middle);
    // Unit vectors at right angles, turned by about 37 degrees, so that the walls run slanting to
    // the raster. They stand 5 m from the middle.
    const krLinear::VectorFlt u(0.8, 0.6, 0), v(-0.6, 0.8, 0), up(0, 0, 3);
    for (const float side : {-5, 5}) {
      m_scene.addRectangle(middle + u * side - v * 5, v * 10, up);
      m_scene.addRectangle(middle + v * side - u * 5, u * 10, up);
    }
    ASSERT_EQ(build(), kSuccess);
    // The distance to the nearest wall: 4 m along u and 1 m along v leave 1 m. Beyond a wall it is
    // negative.
    const auto toWall = [&](const Point& p) {
      return 5 - std::max(std::abs((p - Point(middle)) * Vector(u)),
                          std::abs((p - Point(middle)) * Vector(v)));
    };

    std::mt19937 random(1);
    Point at = middle;
    for (int i = 0; i < 20000; ++i) {
      const double angle = random() % 720 * std::numbers::pi / 360;
      // From 4 m down to about 1.3 mm, in factors of five; the directions are multiples of half a
      // degree.
      const double length = 4 * std::pow(0.2, random() % 6);
      const Vector step = Vector(std::cos(angle), std::sin(angle), 0) * length;
      // The same step again, so that a walker who was stopped pushes on against the edge from
      // where he stands.
      for (int again = 0; again < 3; ++again) {
        const Point reached = move(at, at + step);
        ASSERT_GT(toWall(reached), 0.05) << away << ", move " << i;
        // A move may fall short only near a wall; stopping in the open room is an error.
        ASSERT_TRUE(reached == at + step || toWall(reached) < 0.65) << away << ", move " << i;
        at = reached;
      }
    }
  }
}

TEST_F(NavMeshTest, RaysThroughCornersAndAlongEdgesGetOn) {
  for (const double slope : {0.0, 0.5}) {
    m_scene = {};
    m_scene.addRectangle({-12, -12, float(-12 * slope)}, {24, 0, float(24 * slope)}, {0, 24, 0});
    ASSERT_EQ(build(), kSuccess);
    const auto onFloor = [=](int x, int y) { return Point(x, y, x * slope); };
    // The digits of i in base 9 are the four coordinates, so each pair of points on a grid from -4
    // to 4 comes up once: 1000 is the way from (-3, -1) to (-1, -3).
    for (int i = 0; i < 81 * 81; ++i) {
      const Point from = onFloor(i % 9 - 4, i / 9 % 9 - 4),
                  to = onFloor(i / 81 % 9 - 4, i / 729 - 4);
      ASSERT_EQ(move(from, to), to) << slope << ' ' << i;
    }
  }
}

// As close as his radius allows, where the surface has ended already.
TEST_F(NavMeshTest, WhoBeginsBesideAWallIsHeldByIt) {
  for (const double angle : {0.0, 0.3, 0.8}) {
    m_scene = {};
    addFloor();
    const Vector along(std::cos(angle), std::sin(angle), 0), away(-along.y, along.x, 0);
    m_scene.addRectangle(PointFlt(Point() - along * 8), krLinear::VectorFlt(along * 16), {0, 0, 3});
    ASSERT_EQ(build(), kSuccess);
    for (const double side : {-1.0, 1.0})
      for (int i = 0; i < 100; ++i) {
        const Vector out = away * side;
        // Between 0.21 and 0.48 m from the wall, on either side of it.
        const Point from = Point() + along * (i * 0.08 - 4) + out * (0.21 + i % 10 * 0.03);
        EXPECT_TRUE(m_mesh.distanceToSurface(from, kTolerance));
        // The product with `out` is the distance from the wall on his own side; it would be
        // negative if he had got through.
        EXPECT_GT((move(from, from - out * 3) - Point()) * out, 0.15) << angle << ' ' << i;
        EXPECT_EQ(move(from, from + out * 3), from + out * 3) << angle << ' ' << i;
      }
  }
}

// Whose edges are jagged, as the raster leaves them.
TEST_F(NavMeshTest, WhoWalksAlongASlantingWallGetsOn) {
  for (const double angle : {0.1, 0.3}) {
    m_scene = {};
    addFloor();
    const Vector along(std::cos(angle), std::sin(angle), 0), away(-along.y, along.x, 0);
    m_scene.addRectangle(PointFlt(Point() - along * 8), krLinear::VectorFlt(along * 16), {0, 0, 3});
    ASSERT_EQ(build(), kSuccess);
    for (int i = 0; i < 100; ++i) {
      const Point from = Point() + along * (i * 0.08 - 6) + away * 0.42;
      Point at = from;
      // Each step starts where the last one ended, so a step cut short is never made up for and
      // shows in the total of 2 m.
      for (int k = 0; k < 40; ++k) at = move(at, at + along * 0.05);
      EXPECT_NEAR((at - from).length(), 2, 1e-6) << angle << ' ' << i;
    }
  }
}

TEST_F(NavMeshTest, AWiderWalkerStopsEarlierButCanBackAway) {
  addFloor();
  m_scene.addBox({2, -12, 0}, {1, 24, 3});
  ASSERT_EQ(build(), kSuccess);
  const Point narrow = move({-5, 1, 0}, {8, 1, 0});
  // The mesh already keeps 0.2 m free, so a radius of 1.2 adds a margin of 1 m.
  EXPECT_NEAR(move({-5, 1, 0}, {8, 1, 0}, 1.2).x, narrow.x - 1, 0.03);
  // He starts well within that margin: moving off and walking parallel to the wall are allowed,
  // but a move towards it leaves him exactly where he was.
  EXPECT_EQ(move(narrow, {-5, 1, 0}, 1.2), Point(-5, 1, 0));
  EXPECT_EQ(move({1, 1, 0}, {1, -5, 0}, 1.2), Point(1, -5, 0));
  EXPECT_EQ(move({1, 1, 0}, {2, 1, 0}, 1.2), Point(1, 1, 0));

  Point at(0, 1, 0);
  // Steps of 0.05 mm come to 2 m in all. Each is tiny beside the margin, yet together they mustn't
  // let him creep into it.
  for (int i = 0; i < 40000; ++i) at = move(at, at + Vector(5e-5, 0, 0), 1.2);
  EXPECT_NEAR(at.x, narrow.x - 1, 0.03);
}

TEST_F(NavMeshTest, IslandsCountAcrossTilesAndHeightsWithinTheTolerance) {
  m_scene.addRectangle({-2.5, -2.5, 0}, {5, 0, 0}, {0, 5, 0});  // under 10 m² in each tile
  // Only 9 m² altogether, so this island gets no surface, while the first with its 25 m² does.
  m_scene.addRectangle({18.5, -1.5, 0}, {3, 0, 0}, {0, 3, 0});
  ASSERT_EQ(build(), kSuccess);
  EXPECT_TRUE(m_mesh.distanceToSurface({1, 1, 0.8}, kTolerance));
  EXPECT_FALSE(m_mesh.distanceToSurface({1, 1, 1.2}, kTolerance));
  EXPECT_FALSE(m_mesh.distanceToSurface({20, 0, 0}, kTolerance));
  // A start 1 m below the surface is outside the tolerance, so nothing holds him, not even where
  // there is no floor.
  EXPECT_EQ(move({1, 1, -1}, {9, 9, 9}), Point(9, 9, 9));

  AreaMeter meter;
  m_mesh.showSurface(meter);
  // The surface ends about 0.3 m inside each edge of the 5 m floor. The area would be negative if
  // its triangles faced down.
  EXPECT_NEAR(meter.area, 4.4 * 4.4, 0.5);
  m_mesh.showGraph(meter);
  EXPECT_GT(meter.area, 0.1);
}

TEST_F(NavMeshTest, WhatCantBeDoneIsTold) {
  EXPECT_EQ(build(), kNothingWalkable);
  m_scene.addRectangle({0, 0, 0}, {3, 0, 0}, {0, 3, 0});
  m_scene.addRectangle({0, 0, NAN}, {9, 0, 0}, {0, 9, 0});
  m_scene.addRectangle({0, 0, 0}, {1e30, 0, 0}, {0, 9, 0});
  // The floor of 9 m² is too small, and the rectangles with NaN and 1e30 neither add a surface nor
  // make the scene count as too large.
  EXPECT_EQ(build(), kNothingWalkable);
  EXPECT_EQ(generate(m_scene, {.EntityHeight = NAN}, {}, m_data), kBadConfig);
  // Too large on the ground, 7001 by 7000 m, and then too high: an upright sheet 1 m wide and 900
  // m tall.
  for (const krLinear::VectorFlt& side : {krLinear::VectorFlt(0, 7000, 0), {0, 0, 900}}) {
    m_scene = {};
    m_scene.addRectangle({0, 0, 0}, {side.y + 1, 0, 0}, side);
    EXPECT_EQ(build(), kTooLarge);
  }
}

TEST_F(NavMeshTest, DamagedFilesAreRefusedOrHarmless) {
  addFloor();
  m_scene.addBox({2, 2, 0}, {1, 1, 3});
  ASSERT_EQ(build(), kSuccess);
  const krOS::TestFolder folder;
  const krString::IString path = folder.path(u"a");
  EXPECT_EQ(m_data.write(folder.path(u"missing/a")), kCannotWrite);
  EXPECT_EQ(m_data.read(path), kCannotRead);
  ASSERT_EQ(m_data.write(path), kSuccess);
  const std::string bytes = krOS::readFile(path);
  // A file cut off at any of these lengths, the empty one included, must be refused.
  for (std::size_t size = 0; size < bytes.size(); size += 7) {
    krOS::writeFile(path, bytes.substr(0, size));
    EXPECT_EQ(m_data.read(path), kDamaged);
  }

  constexpr std::size_t kBody = 19;  // after the first line and the checksum
  std::mt19937 random(1);
  // One to three bytes are overwritten each time, in odd rounds with values below 8 and in even
  // ones with any.
  for (int i = 0; i < 3000; ++i) {
    std::string changed = bytes;
    for (int k = 0; k <= i % 3; ++k)
      changed[kBody + random() % (bytes.size() - kBody)] = random() % (i % 2 ? 8 : 256);
    // The checksum fills the four bytes before the body. It is renewed so that the damage gets
    // past it to whatever reads and builds from the contents.
    const std::uint32_t sum =
        crc32(0, reinterpret_cast<const Bytef*>(&changed[kBody]), bytes.size() - kBody);
    std::memcpy(&changed[kBody - sizeof sum], &sum, sizeof sum);
    krOS::writeFile(path, changed);
    // Refusing is a good outcome. Only data that still makes a mesh is walked on and drawn.
    if (m_data.read(path) != kSuccess || m_mesh.build(m_data) != kSuccess) continue;
    // A move ends between its two points, whose x are opposite, so it can't leave -9 to 9 whatever
    // the mesh holds. Radius 0 and 1 take turns, without a margin and with one.
    for (const Point& from : {Point(-9, -8, 0), Point(9, 8, 0), Point(-9, 8, 0), Point(1, -1, 0)})
      EXPECT_LE(std::abs(move(from, {-from.x, -from.y, 0}, i % 2).x), 9);
    // The area isn't checked: drawing a damaged mesh just has to come to an end.
    AreaMeter meter;
    m_mesh.showSurface(meter);
    m_mesh.showGraph(meter);
  }
}

}  // namespace
}  // namespace Navo
