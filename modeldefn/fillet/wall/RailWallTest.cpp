/*
 * Tests walls by building them on planes and hills and measuring the surfaces that come out. Each
 * test sets up a Wall with its base and rail, adjusts `in`, calls build and compares points on the
 * foot (across 0) and the top (across 1) with values worked out by hand. On a plane a wall of
 * height 5 and draft a reaches 5 sin(a) sideways and 5 cos(a) up. The header stays in the Wall
 * between builds, so several tests also check what a second call makes of an existing wall.
 */
#include "modeldefn/fillet/LeakWatch.h"
#include "modeldefn/fillet/TestRails.h"
#include "modeldefn/fillet/tube/TestTubes.h"
#include "modeldefn/fillet/wall/RailWall.h"

namespace msf::test {
namespace {

// The settings in `in` last from one build to the next. The side is taken afresh each time, so
// rails added or flips changed in between are seen.
struct Wall : RailedCorner {
  OneRailInput in{.side = {}, .dist_tol = kTol, .angle_tol = kAngleTol, .radius = 5, .fit = {}};

  explicit Wall(Surface base) { add(0, base.release()); }
  Wall(Surface base, nq_curve* rail) : Wall(std::move(base)) { addRail(0, 0, rail); }
  int build(const WallShape& shape) {
    in.side = side(0);
    return run([&](auto& input, auto** address) { return railWall(input, shape, address); }, in);
  }
};

// The rail runs along x and the normal is z, so normal x tangent is y: 30 degrees from the normal
// puts the end of the top at (20, 2.5, 4.33). The slanted pull (3, 4, 12) has the part (3, 4) in
// the plane, which is (0.6, 0.8) at unit length.
TEST(RailWall, DirectionsOnAPlane) {
  const double down[] = {0, 0, -2}, slanted[] = {3, 4, 12}, c = std::sqrt(0.75);
  const struct {
    const char* name;
    WallShape shape;
    Vector direction;
  } cases[] = {
      {"from the normal", {.draft_angle = 30}, {0, 0.5, c}},
      {"towards -Sv", {.draft_angle = 30, .wall_opt = 3}, {0, -0.5, c}},
      {"against a pull", {.wall_kind = 1, .draft_angle = 30, .pull = {down}}, {0, -0.5, -c}},
      {"pull turned up", {.wall_kind = 1, .pull = {down}, .pull_sign = 1}, {0, 0, 1}},
      {"pull in the plane", {.wall_kind = 1, .pull = {slanted}, .pull_sign = 2}, {0.6, 0.8, 0}},
  };
  const LeakWatch leaks;
  Wall wall(plane(), uvLine(0, 0, 20, 0));
  for (const auto& k : cases) {
    ASSERT_EQ(wall.build(k.shape), 1) << k.name;
    EXPECT_TRUE(near(wall.at(1, 1), Vector(20, 0, 0) + 5 * k.direction, kTol)) << k.name;
    // The same shape again gives 0, nothing changed, except with sign 1, where the stored sign is
    // reset after turning and the wall is built again.
    EXPECT_EQ(wall.build(k.shape), k.shape.pull_sign == 1) << k.name;
  }
}

TEST(RailWall, KeepsItsDraftAndHeightOnAHill) {
  const double up[] = {0, 0, 1};
  const Spline height = linearLaw(2, 6);
  Wall wall(hill(), uvLine(0.1, 0.2, 0.9, 0.7));
  wall.in.radius_law = height;
  ASSERT_EQ(wall.build({.wall_kind = 1, .draft_angle = 7, .pull = {up}}), 1);
  // Steps of 1/32 are exact in binary, so the loop does reach f = 1.
  for (double f = 0; f <= 1; f += 1 / 32.0) {
    const SurfacePoint foot = pointOn(wall.header->filSrf, f, 0);
    EXPECT_LT(distanceTo(static_cast<nq_surface*>(wall.srfs[0][0]), foot.P), kTol);
    // With a vertical pull, a wall 7 degrees off it has a normal whose z is sin(7 degrees).
    EXPECT_NEAR(std::asin(std::abs(normalOf(foot).z)), 7 * kDegree, kAngleTol);
  }
  // The height law runs from 2 to 6, and heights are measured along the slanted wall.
  EXPECT_NEAR(distance(wall.at(0, 0), wall.at(0, 1)), 2, kTol);
  EXPECT_NEAR(distance(wall.at(1, 0), wall.at(1, 1)), 6, kTol);
}

using Corners = std::vector<Vector>;

// The last corner is joined to the first, so the outline is closed. Corners must be given
// anticlockwise for a positive angle to lean inwards.
Wall wallRound(const Corners& corners) {
  Wall wall(plane());
  for (size_t i = 0; i < corners.size(); ++i) {
    const Vector &A = corners[i], &B = corners[(i + 1) % corners.size()];
    wall.addRail(0, 0, uvLine(A.x, A.y, B.x, B.y));
  }
  return wall;
}

// An L with one corner that turns inwards, at (20, 15). The angles reach from walls lying flat
// outside the outline (-90) through upright ones to walls lying flat inside it (90).
TEST(RailWall, WallsRoundAnOutlineKeepTheirDraftAndMeetInMitres) {
  Wall wall = wallRound({{0, 0, 0}, {40, 0, 0}, {40, 15, 0}, {20, 15, 0}, {20, 30, 0}, {0, 30, 0}});
  for (int split : {kSplitIntoPieces, kSplitAutomatic})
    for (double angle : {-90, -30, 0, 30, 90}) {
      SCOPED_TRACE(testing::Message() << angle << " degrees, split " << split);
      wall.in.fit = {split, 3};
      ASSERT_EQ(wall.build({.draft_angle = angle}), 1);
      const nq_srfl* walls = wall.header->filSrf;
      ASSERT_EQ(walls->n, split == kSplitIntoPieces ? 6 : 1);
      // The first and the last wall must share the top of their mitre too.
      EXPECT_TRUE(near(pointOn(walls, 0, 1).P, pointOn(walls, 1, 1).P));
      // Odd multiples of 1/128 miss the ends and every sixth between them.
      for (double f = 1 / 128.0; f < 1; f += 1 / 64.0) {
        const SurfacePoint foot = pointOn(walls, f, 0), top = pointOn(walls, f, 1);
        // The outline runs anticlockwise, so z x tangent points into it. At 30 degrees the top is
        // 2.5 inwards and 4.33 up.
        const Vector inwards = cross({0, 0, 1}, unit(foot.Su));
        EXPECT_NEAR((top.P - foot.P) * inwards, 5 * std::sin(angle * kDegree), kTol) << f;
        EXPECT_NEAR(top.P.z, 5 * std::cos(angle * kDegree), kTol) << f;
        EXPECT_LT(sineBetween(unit(top.Su), unit(foot.Su)), kAngleTol) << f;
      }
    }
}

// The arrow's edges at (37, -13) are only about 15 degrees apart, so the mitre cuts far along both
// walls. Every top point must still keep the distance 5 sin(angle) from the line of its own side,
// 0.87 inwards for the first outline and 0.87 outwards for the second.
TEST(RailWall, StaysPlaneBesideSharpCorners) {
  const struct {
    Corners outline;
    double angle;
  } cases[] = {
      {{{0, 0, 0},
        {12, 0, 0},
        {12, 45, 0},
        {26, 0, 0},
        {40, 45, 0},
        {40, 0, 0},
        {52, 0, 0},
        {52, 70, 0},
        {37, 70, 0},
        {26, 26, 0},
        {15, 70, 0},
        {0, 70, 0}},
       10},
      {{{0, -9, 0}, {42, -9, 0}, {37, -13, 0}, {67, 0, 0}, {37, 13, 0}, {42, 9, 0}, {0, 9, 0}},
       -10}};
  for (const auto& [outline, angle] : cases) {
    Wall wall = wallRound(outline);
    wall.in.fit = {kSplitIntoPieces, 3};
    ASSERT_EQ(wall.build({.draft_angle = angle}), 1);
    const std::vector<const nq_surface*> walls = surfacesOf(wall.header->filSrf);
    ASSERT_EQ(walls.size(), outline.size());
    for (size_t i = 0; i < outline.size(); ++i) {
      const Vector along = unit(outline[(i + 1) % outline.size()] - outline[i]);
      for (int j = 0; j <= 20; ++j) {
        const Vector top = pointOn(walls[i], j / 20.0, 1).P - outline[i];
        EXPECT_NEAR(top * cross({0, 0, 1}, along), 5 * std::sin(angle * kDegree), kTol) << i;
      }
    }
  }
}

// The first two control points coincide, so the derivative at the start is 0 and gives no tangent.
// The two pieces join smoothly at (15, 5), both running along (5, 5), so even the split into
// pieces must yield a single surface.
TEST(RailWall, ASmoothRailMakesOneWallThoughItStartsWithoutAHandle) {
  Curve rail(nq_crv_bs(shapes::bezier(2, {{0, 0}, {0, 0}, {10, 0}, {15, 5}}).release()));
  nq_crv_app_bs(rail, shapes::bezier(2, {{15, 5}, {20, 10}, {25, 10}, {30, 10}}).release());
  Wall wall(plane(), nq_crv_bs(nq_bs_crv(rail)));
  wall.in.fit = {kSplitIntoPieces, 3};
  ASSERT_EQ(wall.build({}), 1);
  EXPECT_EQ(wall.header->filSrf->n, 1);
}

TEST(RailWall, ClosesWhereverTheOutlineBegins) {
  for (Outline outline : {Outline::kOval, Outline::kDrop, Outline::kStandingDrop})
    for (int split : {kSplitIntoPieces, kSplitAutomatic})
      for (double angle : {-30, 30}) {
        SCOPED_TRACE(testing::Message() << int(outline) << ", " << angle << ", split " << split);
        Wall wall(plane());
        addOutline(wall, outline);
        wall.in.fit = {split, 3};
        ASSERT_EQ(wall.build({.draft_angle = angle}), 1);
        for (double across : {0.0, 0.5, 1.0}) {
          const Vector start = pointOn(wall.header->filSrf, 0, across).P;
          EXPECT_TRUE(near(start, pointOn(wall.header->filSrf, 1, across).P));
          EXPECT_NEAR(start.y, 0, 2 * kTol);
        }
        // Seen from above, the top at 30 degrees is 5 sin(30) = 2.5 from the rail. The nearest of
        // all rail pieces is taken, as a point by a corner is close to two.
        for (double f = 0; f <= 1 && angle > 0; f += 1 / 128.0) {
          const Vector top = pointOn(wall.header->filSrf, f, 1).P;
          double nearest = 1e300;
          for (const nq_curve* rail : wall.rails[0]) {
            double t;
            rma_clspt_crv(rail, Triple({top.x, top.y, 0}), 0, &t);
            nearest = std::min(nearest, distance(curvePoint(rail, t), {top.x, top.y, 0}));
          }
          EXPECT_NEAR(nearest, 2.5, 0.02) << f;
        }
      }
}

// Two cones, and a rail whose second piece is passed a hundred times as fast as the first.
TEST(RailWall, CurvedWallsMeetWhereTheirEdgesCross) {
  constexpr double kR = 20, kLean = 5 * std::numbers::sqrt2 / 2;
  const auto arc = [](const Vector& centre, const Vector& start) {
    return nq_crv_carc_ang(Triple(centre), Triple({0, 0, 1}), kR, Triple(start), 0, 1, 2);
  };
  nq_curve* second = arc({-kR, 0, 0}, {});
  nq_crv_chv_ln(second, 0, 0.01);
  Wall wall(plane(), arc({0, kR, 0}, {-kR * std::sin(1), kR - kR * std::cos(1), 0}));
  wall.addRail(0, 0, second);
  for (int split : {kSplitIntoPieces, kSplitAutomatic})
    for (double angle : {-45, 45}) {
      wall.in.fit = {split, 3};
      ASSERT_EQ(wall.build({.draft_angle = angle}), 1);
      // A positive angle leans towards the centres, which shrinks the top's radius from 20 to
      // 16.46; a negative one widens it to 23.54. Each top point has to lie on one of the two
      // circles, so a wall that ran past the crossing or fell short of it would show.
      const double r = kR - std::copysign(kLean, angle);
      for (double f = 0; f <= 1; f += 1 / 256.0) {
        const Vector P = pointOn(wall.header->filSrf, f, 1).P;
        const double off[] = {std::hypot(P.x, P.y - kR) - r, std::hypot(P.x + kR, P.y) - r};
        EXPECT_LT(std::min(std::abs(off[0]), std::abs(off[1])), 0.02) << f;
        EXPECT_NEAR(P.z, kLean, kTol);
      }
    }
}

// The arc's parameter is an angle, the line's its length.
TEST(RailWall, LargeWallsMeetAtTheirCorner) {
  const Vector corner(0, 5e4, 0);
  Wall wall(
      plane({}, Vector::xAxis, Vector::yAxis, 1e5),
      nq_crv_carc_ang(Triple(), Triple({0, 0, 1}), 5e4, Triple({1, 0, 0}), 0, 90 * kDegree, 2));
  wall.addRail(0, 0, uvLine(0, 5e4, 0, 0));
  wall.in.dist_tol = 1;
  wall.in.radius = 5e3;
  wall.in.fit = {kSplitIntoPieces, 3};
  ASSERT_EQ(wall.build({.draft_angle = 10}), 1);
  EXPECT_TRUE(near(pointOn(surfacesOf(wall.header->filSrf)[1], 0, 0).P, corner, 2));
}

TEST(RailWall, OneSurfaceOverCornersKeepsToItsSpans) {
  Wall wall(hill(), uvLine(0.2, 0.2, 0.8, 0.2));
  wall.addRail(0, 0, uvLine(0.8, 0.2, 0.8, 0.8));
  wall.in.fit.u_max = 8;
  // Running into the limit of 8 spans still counts as built, and the foot may then stray from the
  // hill by more than the tolerance.
  ASSERT_EQ(wall.build({.draft_angle = 30}), 1);
  ASSERT_EQ(wall.header->filSrf->n, 1);
  EXPECT_LE(nq_n_spu_in_srf(wall.fillet()), 8);
  for (double f = 0; f <= 1; f += 1 / 128.0)
    EXPECT_LT(distanceTo(static_cast<nq_surface*>(wall.srfs[0][0]), wall.at(f, 0)), 10 * kTol) << f;
}

// Where the rail runs along the pull, which is for a thousandth of it.
TEST(RailWall, TellsOfAHoleThatIsLongerThanTheWallIsHigh) {
  const double pull[] = {1, 1, 0};
  Wall wall(plane({}, Vector::xAxis, Vector::yAxis, 1000), uvLine(-900, 0, 0, 0));
  wall.addRail(0, 0, nq_crv_carc_ang(Triple({0, 3, 0}), Triple({0, 0, 1}), 3, Triple(), 0, 1.5, 2));
  // A wall contains the rail's tangent, so it cannot stand 7 degrees off the pull where the
  // tangent is nearer to it than that. The arc of radius 3 turns through those 14 degrees in a
  // length of 0.73, which is more than the height 0.5 and less than 5.
  for (double height : {0.5, 5.0}) {
    wall.in.radius = height;
    ASSERT_EQ(wall.build({.wall_kind = 1, .draft_angle = 7, .pull = {pull}}), 1);
    EXPECT_EQ(wall.header->xsections->has_hole, height < 1);
  }
}

TEST(RailWall, LeansAlongTheCallersSurfaceWhenItFollowsAnEdgeInV) {
  Wall wall(plane(), uvLine(100, -100, 100, 100));
  wall.in.fit.u_degree = 0;
  // At 90 degrees the wall lies in the plane, and option 2 sends it along Su, here x, straight
  // across the rail.
  ASSERT_EQ(wall.build({.draft_angle = 90, .wall_opt = 2}), 1);
  EXPECT_TRUE(near(wall.at(0, 1) - wall.at(0, 0), {5, 0, 0}, kTol));
}

TEST(RailWall, Refusals) {
  const LeakWatch leaks;
  const double zero[3] = {}, along[] = {1, 0, 0.1};
  // This law is zero at a third of its length. Its control values stay partly negative even after
  // halving, and the usable vector beside it does not help.
  const Spline throughZero(nq_bs_line_t2pt(0, 1, Triple({0, 0, 1}), Triple({0, 0, -2}), 3));
  Wall wall(plane(), uvLine(0, 0, 20, 0));
  EXPECT_EQ(wall.build({.wall_kind = 1, .pull = {zero}}), -3);
  EXPECT_EQ(wall.build({.wall_kind = 1, .pull = {along, throughZero}}), -3);
  // A refused pull removes the wall data but keeps the header.
  EXPECT_FALSE(wall.header->railWall_data);
  // The pull is 5.7 degrees from the rail, so a draft of 20 is out of reach everywhere and no
  // section can be made.
  EXPECT_EQ(wall.build({.wall_kind = 1, .draft_angle = 20, .pull = {along}}), -4);
  EXPECT_EQ(wall.build({.draft_angle = NAN}), -4);
  // Leaving out the only surface makes the rail unusable, and that failure frees the header.
  wall.flips[0][0] = kLeaveOut;
  wall.in.reset = 1;
  EXPECT_EQ(wall.build({}), -1);
  EXPECT_FALSE(wall.header);
}

}  // namespace
}  // namespace msf::test
