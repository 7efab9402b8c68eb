/*
 * Checks edge alignment on small corners of two sides: a fillet is rolled beyond both ends of the
 * corner, aligned with three codes for start, length and end, and then measured. Most checks
 * compare corner points and cross directions with the known edges of the faces, or the gap and
 * angle to the sides. The last two tests cover the fallback, where the result must equal the
 * header's own plain fillet.
 */
#include "modeldefn/fillet/LeakWatch.h"
#include "modeldefn/fillet/TestRails.h"
#include "modeldefn/fillet/align/EdgeAlign.h"

namespace msf::test {
namespace {

// The range passes 0 and 1 because slanted edges lead outwards: one that leaves x = 0 with slant
// -4 is at x = -0.8 where the fillet of radius 4 touches it.
constexpr double kRadius = 4, kBeyondBothEnds[] = {-0.3, 1.3};

struct Aligned {
  int result;
  OwnedSurfaceList surfaces;
};
Aligned align(Corner& c, std::array<int, 3> codes) {
  // Needs no initial value, as zs_msf_eAlign sets it to null before its first return.
  nq_srfl* surfaces;
  const int result = zs_msf_eAlign(c.header.get(), codes.data(), 3, 1, 0, &surfaces);
  return {result, OwnedSurfaceList(surfaces)};
}

Corner extendedFillet(Corner c, int xsectType = 0, FitOptions fit = {}) {
  const double centralK[] = {1, 1};
  RollingInput in = c.input(kRadius);
  in.shape = {xsectType, centralK};
  in.fit = fit;
  in.clip = 1;
  in.clip_range = kBeyondBothEnds;
  EXPECT_EQ(c.roll(in), 1);
  return c;
}

// The fillet's corner lies on the edge that leaves (x, 0, 0) with that slant, and continues it.
void expectOnEdge(const SurfacePoint& corner, int side, double x, double slant) {
  // The sides meet at a right angle, so the fillet touches each at a distance of 4 from the corner
  // line, a fifth of the edge vector. For slant 6 at x = 0 on side 0 that is (1.2, 4, 0).
  const Vector edge = side ? Vector(slant, 0, 20) : Vector(slant, 20, 0);
  EXPECT_TRUE(near(corner.P, Vector(x, 0, 0) + kRadius / 20 * edge, 3 * kTol)) << x << " " << side;
  EXPECT_LT(sineBetween(unit(corner.Sv), unit(edge)), kAngleTol) << x << " " << side;
}

void expectTangent(Corner& c, nq_srfl* surfaces) {
  const FilletMeasure m = measureAgainst(c.header.get(), surfaces);
  EXPECT_LT(m.gap(), 2 * kTol);
  EXPECT_LT(m.sine(), 1.5 * kAngleTol);
}

TEST(EdgeAlign, EndsContinueTheEdgesOfTheFaces) {
  const struct {
    const char* name;
    int xsectType, along;
    FitOptions fit;
  } cases[] = {{"only the ends change", 0, 0, {}},
               {"all along", 0, 2, {}},
               {"quintic arcs", 25, 0, {}},
               {"G2", 2, 0, {}},
               {"end surfaces apart", 0, 0, {kSplitIntoPieces, 2, 1.5}}};
  for (const auto& k : cases) {
    SCOPED_TRACE(k.name);
    // Declared first, so that it is destroyed after the corner and the surfaces have been freed.
    const LeakWatch leaks;
    Corner c = extendedFillet(slantedCorner(), k.xsectType, k.fit);
    const Aligned aligned = align(c, {1, k.along, 1});
    ASSERT_EQ(aligned.result, 0);
    expectTangent(c, aligned.surfaces);
    expectOnEdge(pointOn(aligned.surfaces, 0, 0), 0, 0, 6);
    expectOnEdge(pointOn(aligned.surfaces, 0, 1), 1, 0, -4);
    expectOnEdge(pointOn(aligned.surfaces, 1, 0), 0, 30, -8);
    expectOnEdge(pointOn(aligned.surfaces, 1, 1), 1, 30, 5);
    // Only section type 0 is held to the cylinder of radius 4 about the line y = z = 4.
    if (k.xsectType != 0) continue;
    for (double f = 0; f <= 1; f += 0.125) {  // it is the same cylinder, only cut otherwise
      const Vector P = pointOn(aligned.surfaces, f, 0.5).P;
      EXPECT_NEAR(std::hypot(P.y - kRadius, P.z - kRadius), kRadius, 5 * kTol);
    }
  }
}

TEST(EdgeAlign, JointsContinueTheEdgesBetweenFaces) {
  Corner c = extendedFillet(slantedCorner(), 0, {kSplitIntoPieces, 2, 1.5});
  const Aligned aligned = align(c, {1, 1, 1});
  ASSERT_EQ(aligned.result, 0);
  expectTangent(c, aligned.surfaces);
  ASSERT_EQ(aligned.surfaces->n, 2);
  // The first surface is taken by itself so that u = 1 means the joint and not the end of the
  // whole fillet. The joint should run from x = 14 - 1 = 13 on side 0 to x = 14 + 1.4 = 15.4 on
  // side 1.
  const OwnedSurfaceList first(nq_bld_srfl(nq_srf_copy(aligned.surfaces->first->srf)));
  expectOnEdge(pointOn(first, 1, 0), 0, 14, -5);
  expectOnEdge(pointOn(first, 1, 1), 1, 14, 7);
}

TEST(EdgeAlign, AnEndThatIsNotAlignedKeepsItsLongerSide) {
  const LeakWatch leaks;
  Corner c = extendedFillet(slantedCorner());
  const Aligned aligned = align(c, {0, 0, 1});
  ASSERT_EQ(aligned.result, 0);
  // At this end the edges are reached at x = 1.2 on side 0 and x = -0.8 on side 1. Unaligned, the
  // end is a straight cut at the farther of the two, so both corners have x = -0.8.
  EXPECT_TRUE(near(pointOn(aligned.surfaces, 0, 0).P, {-0.8, 4, 0}, 0.01));
  EXPECT_TRUE(near(pointOn(aligned.surfaces, 0, 1).P, {-0.8, 0, 4}, 0.01));
  expectOnEdge(pointOn(aligned.surfaces, 1, 0), 0, 30, -8);
  EXPECT_EQ(c.header->multiSrf[0]->count, 2);
}

TEST(EdgeAlign, CarriesTheCurvatureOfAnEdge) {
  for (int code : {1, 3}) {
    Corner sides;
    const Spline edge = shapes::bezier(3, {{0, 0, 0}, {0, 10, 0}, {8, 20, 0}});  // x = y^2 / 50
    sides.add(0, nq_srf_extr_bs(edge, Triple(Vector::xAxis), 30, 0, 1), 1);
    sides.add(1, parallelogram({}, {30, 0, 0}, {0, 0, 20}), 1);
    Corner c = extendedFillet(std::move(sides), 2);
    const Aligned aligned = align(c, {code, 0, 0});
    ASSERT_EQ(aligned.result, 0);
    const SurfacePoint S = pointOn(aligned.surfaces, 0, 0);
    // Dividing the part of Svv across Sv by the square of Sv gives the curvature whatever the
    // speed of the parameter.
    const double curvature = across(S.Svv, unit(S.Sv)).length() / S.Sv.length2();
    // For x = y^2 / 50 the slope at y = 4 is 0.16 and the second derivative 0.04, which makes a
    // curvature of about 0.0385. Code 1 has to miss this value, which shows that code 3 does not
    // meet it by chance.
    EXPECT_EQ(std::abs(curvature - 0.04 / std::pow(1 + 0.16 * 0.16, 1.5)) < 1e-3, code == 3);
    EXPECT_TRUE(code != 3 || across(S.Svv, unit(S.Sv)).x > 0);
  }
}

TEST(EdgeAlign, StaysTangentOnCurvedSidesAtAnyScale) {
  for (double scale : {1, 30}) {
    Corner c = curvedCorner(scale, {1000, -2000, 500});
    RollingInput in = c.input(3 * scale);
    in.clip = 1;
    const double range[] = {-0.08, 1.08};
    in.clip_range = range;
    ASSERT_EQ(c.roll(in), 1);
    for (int along : {0, 1, 2}) {
      SCOPED_TRACE(testing::Message() << scale << " " << along);
      // The corner is rolled once per scale but aligned three times, so each run must also leave
      // the header fit for the next.
      const Aligned aligned = align(c, {1, along, 2});
      ASSERT_EQ(aligned.result, 0);
      EXPECT_NEAR(pointOn(aligned.surfaces, 0, 0).P.x, 1000, 0.01);
      expectTangent(c, aligned.surfaces);
    }
  }
}

TEST(EdgeAlign, WhereItWouldFoldItIsThePlainFillet) {
  const LeakWatch leaks;
  Corner sides;  // the floor goes on far beyond the ends of a half round wall
  sides.add(0, plane({}, Vector::xAxis, Vector::yAxis, 300).release());
  const Spline arc(nq_bs_carc_ang(Triple(), Triple(Vector::zAxis), 60, Triple(Vector::xAxis), 0,
                                  180 * kDegree, 3));
  sides.add(1, nq_srf_extr_bs(arc, Triple(Vector::zAxis), 20, 0, 1));
  Corner c = extendedFillet(std::move(sides));
  const Aligned aligned = align(c, {1, 2, 1});
  // A fallback to the plain fillet counts as success; the caller can tell it only by the surface.
  ASSERT_EQ(aligned.result, 0);
  EXPECT_EQ(nq_compare(aligned.surfaces->first->srf, c.fillet()), 0);
}

TEST(EdgeAlign, WithNothingToAlignItIsThePlainFillet) {
  Corner c = wedge();
  // There is no fillet in the header before the roll.
  EXPECT_EQ(align(c, {1, 0, 1}).result, -1);
  ASSERT_EQ(c.roll(c.input(kRadius)), 1);
  const int codes[] = {0, 1, 0};
  OwnedSurfaceList plain;
  // Although nothing is aligned, the header takes over degree 5, and the result is a copy of its
  // fillet after that.
  ASSERT_EQ(zs_msf_eAlign(c.header.get(), codes, 5, 1, 0, plain.address()), 0);
  EXPECT_EQ(plain->first->srf->degu, 5);
  EXPECT_EQ(nq_compare(plain->first->srf, c.fillet()), 0);
}

}  // namespace
}  // namespace msf::test
