/*
 * Exercises free rails from adding their pieces, through the sync, to reading points, frames and
 * closest points back. Tests fill a Rails with curves in (u, v), sync it and compare points at
 * fractions of the common domain with positions known from the geometry or from dense samples. The
 * sync has to come before such reads, as it lays out the pieces and sets the domain the fractions
 * refer to.
 */
#include "modeldefn/fillet/TestFillets.h"
#include "modeldefn/fillet/rails/FreeRail.h"
#include "modeldefn/fillet/rails/FreeRailSync.h"

namespace msf::test {
namespace {

// Rails on one surface.
struct Rails {
  // Declared before the owner and so destroyed after it, because the header only borrows the
  // surface.
  Surface surface;
  OwnedHeader owner = newHeader();
  zs_msf_header* header = owner.get();

  // The four options become `ff_opt` 0 to 3: sideOpt and rule for closed rails, then the switch
  // and the rule for open ends.
  explicit Rails(Surface s = plane(), std::array<int, 4> opt = {}) : surface(std::move(s)) {
    zs_msf_add_srf_to_multiSrf(header, surface, 0, kBorrowed, 0);
    zs_msf_freeRail_init(header, 0, 0, 0, nullptr, opt[0], opt[1], opt[2], opt[3]);
  }
  void add(int side, nq_curve* uv, int crv_opt = 0) {
    zs_msf_add_freeRail_piece(header, side, crv_opt, header->multiSrf[0]->first, uv);
  }
  Interval range() const { return {header->freeRail->u0, header->freeRail->u1}; }
  Vector at(int side, double fraction) const {
    return railPointAt(header, side, range().at(fraction)).value().P;
  }
};

// Starts at the angle `from` in radians. The sense is the z of the axis, so -1 makes the circle
// run clockwise.
nq_curve* uvCircle(double r, double from, double sense) {
  nq_curve* circle =
      nq_crv_carc_ang(Triple(), Triple({0, 0, sense}), r,
                      Triple({std::cos(from), std::sin(from), 0}), 0, 2 * std::numbers::pi, 3);
  nq_crv_dim_down(circle, 2);
  return circle;
}

nq_curve* uvBow() {
  return nq_crv_bs(shapes::bezier(2, {{0.1, 0.1}, {0.15, 0.2}, {0.3, 1}, {0.9, 0.3}}).release());
}

TEST(FreeRail, PiecesAreTurnedIntoAChain) {
  // Bit i turns piece i round: 6 is binary 110 and turns pieces 1 and 2. The chain has to run from
  // x = 0 to 3 each time.
  for (int turned : {0, 1, 2, 4, 6}) {
    Rails rails;
    for (int i = 0; i < 3; ++i)
      rails.add(0, turned >> i & 1 ? uvLine(i + 1, 0, i, 0) : uvLine(i, 0, i + 1, 0));
    zs_msf_freeRail_sync(rails.header);
    for (double f : {0.1, 0.4, 0.9}) EXPECT_TRUE(near(rails.at(0, f), {3 * f, 0, 0})) << turned;
    EXPECT_EQ(zs_msf_freeRail_collinear(rails.header, 0), 1);
    // A piece that goes off at a right angle ends the collinearity.
    rails.add(0, uvLine(3, 0, 3, 1));
    EXPECT_EQ(zs_msf_freeRail_collinear(rails.header, 0), 0);
  }
}

TEST(FreeRail, ParameterBecomesArcLength) {
  Rails rails(hill());
  rails.add(0, uvBow(), 1);
  zs_msf_freeRail_sync(rails.header);
  double length = 0;
  // The chords add up to the arc length, so the sum up to each sample must be the parameter there.
  for (int i = 1; i <= 2000; ++i) {
    length += distance(rails.at(0, (i - 1) / 2000.0), rails.at(0, i / 2000.0));
    ASSERT_NEAR(length, rails.range().at(i / 2000.0), 0.02);
  }
  EXPECT_NEAR(length, rails.range().t1, 1e-4);
  const nq_curve* uv = rails.header->freeRail->first0->uv_crv;
  // The curve's stored count has to agree with its ring of splines.
  EXPECT_EQ(uv->n, nqi::length(uv->first));

  // A curve of no length must still keep a domain that is not empty.
  const Curve point(uvLine(1, 1, 1, 1));
  zs_msf_pcrv_arclen_3d(point, nullptr, 1e-3);
  EXPECT_GT(domainOf(point).length(), 0);
}

TEST(FreeRail, FrameHasTheDerivativesOfItsPoints) {
  Rails rails(hill());
  rails.add(0, uvBow());
  zs_msf_freeRail_sync(rails.header);
  const RailFrame frame = *railFrameAt(rails.header, 0, 0.3);
  const double h = 1e-4;
  // Central differences stand against the derivatives. The frame takes a parameter and at() a
  // fraction, which agree only on a range from 0 to 1.
  EXPECT_TRUE(near(frame.dP, (rails.at(0, 0.3 + h) - rails.at(0, 0.3 - h)) / (2 * h), 1e-5));
  EXPECT_TRUE(
      near(frame.d2P, (rails.at(0, 0.3 + h) + rails.at(0, 0.3 - h) - 2 * frame.P) / (h * h), 1e-4));
  EXPECT_EQ(railFrameAt(rails.header, 0, 1.5)->beyond, 1);
  EXPECT_FALSE(railFrameAt(rails.header, 1, 0.3));
}

TEST(FreeRail, ClosestPointsAgreeWithDenseSamples) {
  Rails rails(hill());
  rails.add(0, uvBow());
  zs_msf_freeRail_sync(rails.header);
  std::mt19937 random(3);
  std::uniform_real_distribution<double> uniform(-5, 35);
  for (int round = 0; round < 60; ++round) {
    const Vector P(uniform(random), uniform(random), uniform(random) / 4);
    // The z of 3 keeps the direction from being null.
    const Triple dir({uniform(random) - 15, uniform(random) - 15, 3});
    double nearest = 1e9, nearestAt = 0, inPlane = 1e9, t, dist;
    for (int i = 0; i <= 1000; ++i) {
      const Vector offset = rails.at(0, i / 1000.0) - P;
      if (offset.length() < nearest) nearest = offset.length(), nearestAt = i;
      // A change of sign between neighbouring samples means that the rail crosses the plane
      // through P across dir.
      if (i > 0 && (offset * Vector(dir)) * ((rails.at(0, (i - 1) / 1000.0) - P) * Vector(dir)) < 0)
        inPlane = std::min(inPlane, offset.length());
    }
    // A nearest sample at an end of the rail is no foot of a perpendicular, so no point may be
    // found and the distance is 0.
    const bool foot = nearestAt > 0 && nearestAt < 1000;
    ASSERT_EQ(zs_msf_freeRail_close_pt(rails.header, 0, Triple(P), nullptr, &t, &dist), foot);
    EXPECT_NEAR(dist, foot ? nearest : 0, 1e-3);
    ASSERT_EQ(zs_msf_freeRail_close_pt(rails.header, 0, Triple(P), dir, &t, &dist), inPlane < 1e9);
    // Looser than above: distance hardly changes around a minimum, but at a crossing it changes in
    // proportion to the step between samples.
    EXPECT_NEAR(dist, inPlane < 1e9 ? inPlane : 0, 0.1);
  }
}

TEST(FreeRailSync, ClosedRailsFaceEachOther) {
  for (int sideOpt : {1, 2})
    for (int rule : {0, 1}) {
      Rails rails(plane(), {sideOpt, rule});
      rails.add(0, uvCircle(10, 0, 1));
      // Starts elsewhere and runs the other way, so the sync must both turn it and move its start.
      // Partners then lie on one ray from the origin, at radii 10 and 14.
      rails.add(1, uvCircle(14, 2, -1));
      zs_msf_freeRail_sync(rails.header);
      for (int j = 0; j <= 16; ++j)
        EXPECT_TRUE(near(1.4 * rails.at(0, j / 16.0), rails.at(1, j / 16.0), 1e-6))
            << sideOpt << rule << " " << j;
    }
}

TEST(FreeRailSync, OpenRailsKeepTheirCommonPart) {
  // In the third case side 1 covers -3 to 8. The extended start keeps the longer rail, so side 0
  // stays at its end 0 while side 1 is at -3; the other end stops at the shorter rail, 8.
  const struct {
    int ends;
    double from, to;  // side 1; side 0 runs from 0 to 10
    double x[2][2];   // of both sides at the start and the end
  } cases[] = {{kNoEnd, 8, -3, {{0, 8}, {0, 8}}},
               {kNoEnd, 2, 10, {{2, 10}, {2, 10}}},
               {kStartOnly, -3, 8, {{0, 8}, {-3, 8}}},
               {kBothEnds, 8, -3, {{0, 10}, {-3, 8}}}};
  for (const auto& c : cases) {
    Rails rails(plane(), {0, 0, 1, 1});
    rails.header->extended_ends = c.ends;
    rails.add(0, uvLine(0, 0, 10, 0));
    rails.add(1, uvLine(c.from, 1, 5, 1));
    rails.add(1, uvLine(5, 1, c.to, 1));
    zs_msf_freeRail_sync(rails.header);
    for (int side : {0, 1})
      for (int end : {0, 1})
        EXPECT_NEAR(rails.at(side, end).x, c.x[side][end], 1e-9) << "case " << &c - cases;
    EXPECT_EQ(zs_msf_freeRail_side(rails.header, 0), 1);
    EXPECT_EQ(zs_msf_freeRail_side(rails.header, 1), 2);
  }
}

TEST(FreeRailSync, MapsThatDoNotRiseChangeNothing) {
  Rails rails;
  rails.add(0, uvLine(0, 0, 10, 0));
  zs_msf_freeRail_sync(rails.header);
  // The first table falls from 6 to 4 in its wanted parameters; the second stops at 3, short of
  // the rail's end at 10.
  const std::vector<std::array<double, 2>> tables[] = {{{0, 0}, {6, 3}, {4, 7}, {10, 10}},
                                                       {{0, 0}, {6, 3}}};
  for (const auto& rows : tables) {
    const shapes::Owned<nq_cpl> table(nq_bld_cpl(nullptr, nullptr, 0, 2));
    for (const auto& row : rows) nq_cpl_app_pt(table, row.data());
    EXPECT_FALSE(mapRailByTable(rails.header, 0, table));
  }
  double r0, r1;
  EXPECT_EQ(zs_msf_freeRail_map_linear(rails.header, 0, 0, 5, 10, 1, &r0, &r1), -1);
  // The refused maps must have left the rail as it was: a fifth of the way along is still x = 2.
  EXPECT_TRUE(near(rails.at(0, 0.2), {2, 0, 0}));
}

}  // namespace
}  // namespace msf::test
