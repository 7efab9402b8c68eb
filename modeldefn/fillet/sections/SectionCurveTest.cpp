#include "modeldefn/fillet/LeakWatch.h"
#include "modeldefn/fillet/fit/FittedSurfaces.h"
#include "modeldefn/fillet/rails/FreeRail.h"
#include "modeldefn/fillet/rails/FreeRailSync.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/rolling/TestCorners.h"
#include "modeldefn/fillet/sections/BezierTools.h"
#include "modeldefn/fillet/sections/ContactSolve.h"
#include "modeldefn/fillet/sections/SectionAt.h"
#include "modeldefn/fillet/sections/SectionCurve.h"
#include "modeldefn/fillet/sections/SectionFrame.h"
#include "modeldefn/fillet/sections/SectionList.h"

namespace msf::test {
namespace {

// With contact of order k the gap grows with the power k + 1 of the way from the contact.
int orderOfContact(const zs_msf_xsection* x, int side) {
  const auto gap = [&](double t) {
    return distanceTo(surfaceOf(x->srf(side)), bezierAt(x->deg, x->ctl, side ? 1 - t : t));
  };
  return int(std::lround(std::log2(gap(0.008) / gap(0.004)))) - 1;
}

TEST(SectionCurve, TouchesCurvedSidesToTheOrderOfItsType) {
  const struct {
    int type, mode, orders[2];
  } cases[] = {{11, 0, {0, 0}}, {12, 0, {0, 1}}, {18, 0, {2, 0}}, {19, 6, {1, 2}}, {30, 0, {3, 0}},
               {33, 0, {1, 3}}, {34, 6, {3, 2}}, {36, 0, {3, 3}}, {2, 2, {2, 2}},  {2, 4, {3, 3}},
               {2, 5, {3, 3}},  {6, 0, {2, 1}},  {7, 0, {1, 2}}};
  Corner c = curvedCorner();
  ASSERT_EQ(c.roll(c.input(5)), 1);
  zs_msf_header* header = c.header.get();
  header->centralK[0] = 0.7, header->centralK[1] = 0.6;
  for (const auto& k : cases) {
    header->xsectType = k.type;
    header->xsect_mode = k.mode;
    const OwnedSection x = sectionAt(header, 0.4 * header->cenRail->u1);
    ASSERT_TRUE(x);
    for (int side : {0, 1})
      EXPECT_EQ(orderOfContact(x.get(), side), k.orders[side]) << k.type << " " << k.mode;
  }
}

TEST(SectionCurve, ShapedOnesChangeSteadilyWithTheAngle) {
  for (double share : {0.2, 0.5}) {
    const double centralK[] = {share, 0};
    double before = 0;
    for (int degrees = 80; degrees <= 150; ++degrees) {
      Corner c = wedge(degrees);
      RollingInput in = c.input(2);
      in.shape = {kQuinticArc, centralK, kShapedQuintic};
      ASSERT_EQ(c.roll(in), 1);
      const double height = distance(c.at(0.5, 0.5), {15, 0, 0}) / 2;
      EXPECT_TRUE(degrees == 80 || std::abs(height - before) < 0.04) << share << " " << degrees;
      before = height;
    }
  }
}

TEST(SectionCurve, ShapedOnesAreTheSameAllRoundABoss) {
  const double centralK[] = {0.2, 0};
  Corner c = boss();
  RollingInput in = c.input(2);
  in.size.chordType = 1;
  in.size.chord = 3;
  in.shape = {kSexticArc, centralK, kShapedSextic};
  ASSERT_EQ(c.roll(in), 1);
  const auto outline = [&](double along, double across) {
    const Vector P = c.at(along, across);
    return Vector(std::hypot(P.x, P.y), 0, P.z);
  };
  for (int i = 0; i <= 100; ++i)
    for (double across : {0.25, 0.5, 0.75})
      EXPECT_TRUE(near(outline(i / 100.0, across), outline(0, across), 2 * kTol)) << i;
}

TEST(SectionCurve, ChordalQuarticsAreSymmetric) {
  Corner c = wedge();
  RollingInput in = c.input(0);
  in.size = {0, nullptr, 1, 3};
  in.shape.xsectType = kQuarticArc;
  ASSERT_EQ(c.roll(in), 1);
  for (double across : {0.2, 0.35}) {
    const Vector P = c.at(0.5, across), Q = c.at(0.5, 1 - across);
    EXPECT_TRUE(near(P, {Q.x, Q.z, Q.y}, 1e-6));
  }
}

TEST(SectionCurve, CornersDoNotRunBack) {
  const double centralK[] = {0.5, 0.1};
  Corner c = wedge(120);
  RollingInput in = c.input(2);
  in.shape = {kCornerG2OnSide0, centralK};
  ASSERT_EQ(c.roll(in), 1);
  const Vector chord = c.at(0.5, 1) - c.at(0.5, 0);
  for (int i = 1; i <= 100; ++i)
    EXPECT_GT((c.at(0.5, i / 100.0) - c.at(0.5, (i - 1) / 100.0)) * chord, 0) << i;
}

TEST(SectionCurve, ACornerAtAContactStaysTangent) {
  for (int type : {kCorner, kCornerG2OnSide0, kCornerG2OnSide1})
    for (double place : {0, 1}) {
      const double centralK[] = {0.5, place};
      Corner c = wedge();
      RollingInput in = c.input(5);
      in.shape = {type, centralK};
      ASSERT_EQ(c.roll(in), 1);
      const Vector contact = c.at(0.5, place);
      double way = 0;
      while (distance(c.at(0.5, std::abs(place - way)), contact) < 0.01) way += 0.001;
      const Vector start = unit(c.at(0.5, std::abs(place - way)) - contact);
      EXPECT_LT(place ? start.y : start.z, 0.02) << type << " " << place;
    }
}

TEST(SectionCurve, MiddleOfTheUnitArc) {
  const LeakWatch watch;
  for (int type : {0, 25, 27, 2})
    for (double degrees : {40, 180}) {
      const OwnedHeader header = newHeader(kFreeRails, type);
      double k, m;
      ASSERT_EQ(zs_msf_unit_arc_mid(header.get(), degrees * kDegree, &k, &m), 0);
      EXPECT_EQ(header->rail_mode, kFreeRails);
      if (type == 2) {  // flat at its ends, so no circle; the half turn keeps the cubic's height
        EXPECT_EQ(m > 1.001, degrees == 40);
        EXPECT_GT(std::abs(k - 1), 0.1);
      } else {
        EXPECT_NEAR(m, 1, 0.005) << type << " " << degrees;
        EXPECT_NEAR(k, 1, 0.13) << type << " " << degrees;
      }
    }
}

TEST(ContactSolve, FindsContactsJustBeforeAKnotOfALargeSurface) {
  const double size = 1e5;
  const Spline circle(
      nq_bs_carc_ang(Triple(), Triple({0, 0, 1}), size, Triple({1, 0, 0}), 0, 360 * kDegree, 3));
  const Surface wall(nq_srf_extr_bs(circle, Triple({0, 0, 1}), size, 0, 1));
  const Surface floor = plane({}, {1, 0, 0}, {0, 1, 0}, 2 * size);
  zs_msf_xsection x;
  x.deg = 3;
  x.uv1[0] = distinctKnotsInU(wall)[1];
  const SurfacePoint S = *evalSurface(wall, x.uv1, 1);
  x.uv0[0] = S.P.x, x.uv0[1] = S.P.y;
  const Triple before(S.P - 0.4 * NQ_tol_knot * S.Su);
  EXPECT_GT(zs_msf_osrf_osrf_pl(500, before, Triple(-S.Su), floor, 1, wall, 1, &x), 0);
}

TEST(ContactSolve, StartsFromAPoleAndRefusesTheWrongWayRound) {
  const Surface wall = plane({-1, 0, 0}, {0, 1, 0}, {0, 0, 1}),
                ball(nq_srf_sph(Triple(), 5, nullptr));
  for (double heading : {1, -1}) {
    zs_msf_xsection x;
    x.uv1[0] = surfaceDomainOf(ball).u.t1;
    const int steps =
        zs_msf_osrf_osrf_pl(2, Triple(), Triple({0, heading, 0}), wall, 1, ball, 1, &x);
    ASSERT_NEAR(std::abs(x.centre[2]), std::sqrt(48), 1e-5);
    EXPECT_EQ(steps > 0, x.centre[2] * heading > 0);
  }
}

// Straight rails along x: on the floor at y = 4, and on a wall at z = 4.
class OnFreeRails : public testing::Test {
 protected:
  zs_msf_header* setUp(int type, int code0, int code1, int flip = 0) {
    m_header = newHeader(kFreeRails, type);
    zs_msf_header* h = m_header.get();
    h->centralK[0] = h->centralK[1] = 1;
    zs_msf_freeRail_init(h, 0, 0, 0, nullptr, 0, 0, 0, 0);
    for (int side : {0, 1}) {
      zs_msf_add_srf_to_multiSrf(h, m_sides[side], side, kBorrowed, flip);
      zs_msf_add_freeRail_piece(h, side, 0, h->multiSrf[side]->first, uvLine(0, 4, 30, 4));
    }
    zs_msf_freeRail_sync(h);
    h->freeRail->side0 = code0;
    h->freeRail->side1 = code1;
    return h;
  }

  // The floor's lines in v are slanted.
  Surface m_sides[2] = {plane({-2, 0, 0}, {1, 0, 0}, {0.5, 1, 0}), plane({}, {1, 0, 0}, {0, 0, 1})};
  OwnedHeader m_header;
};

TEST_F(OnFreeRails, SideCodesChooseTheTangentWhicheverWayTheNormalPoints) {
  const struct {
    int code, flip;
    Vector tangent;
  } cases[] = {{0, 0, {0, -1, 0}}, {2, 0, {0, -1, 0}},    {1, 1, {0, -1, 0}},
               {1, 0, {0, 1, 0}},  {4, 0, {-0.5, -1, 0}}, {3, 1, {-0.5, -1, 0}}};
  for (const auto& c : cases) {
    const OwnedSection x = sectionAt(setUp(17, c.code, 0, c.flip), 10);
    ASSERT_TRUE(x);
    EXPECT_TRUE(near(unit(cv(x.get(), 0, 1) - cv(x.get(), 0)), unit(c.tangent))) << &c - cases;
    EXPECT_TRUE(near(unit(cv(x.get(), 1, 1) - cv(x.get(), 1)), {0, 0, -1}));
  }
}

TEST_F(OnFreeRails, AnAngleLawTurnsTheTangentFromTheIsoLine) {
  zs_msf_header* h = setUp(17, 0, 5);
  h->freeRail->crv_opt1 = 2;  // against v
  h->freeRail->align_crv1 = shapes::bezier(1, {{0.3}, {0.3}}).release();
  const OwnedSection x = sectionAt(h, 10);
  EXPECT_TRUE(near(unit(cv(x.get(), 1, 1) - cv(x.get(), 1)), {std::sin(0.3), 0, -std::cos(0.3)}));
}

TEST_F(OnFreeRails, GoOnBeyondTheirEnds) {
  zs_msf_header* h = setUp(21, 0, 0);
  const OwnedSection x = sectionAt(h, 33);
  ASSERT_TRUE(x);
  EXPECT_FALSE(x->srf0 || x->srf1);
  EXPECT_TRUE(near(cv(x.get(), 1), {33, 0, 4}));
  EXPECT_NEAR(curvatureVector(x.get(), 0).length(), 0, 1e-9);
  EXPECT_EQ(h->xsectType, 21);
}

TEST_F(OnFreeRails, SectionsAreFoundByTheirParameter) {
  zs_msf_header* h = setUp(17, 0, 0);
  ASSERT_EQ(zs_msf_construct_all_xses(h, 10, 1), 0);
  zs_msf_xsection* x;
  EXPECT_EQ(zs_msf_find_xse(h, 30, &x), 0);
  EXPECT_EQ(zs_msf_find_xse(h, 4, &x), 1);
  EXPECT_NEAR(x->u, 3, 1e-9);
  EXPECT_EQ(zs_msf_find_xse(h, 30.1, &x), -1);
  EXPECT_NEAR(zs_msf_xse_total_len(h), 30, 1e-9);
}

TEST_F(OnFreeRails, TakeTheShapeOfANeighbour) {
  const double centralK[] = {0.4, 0.5};
  for (const auto& [type, mode] : {std::pair{1, 0}, {25, 0}, {2, 1}}) {
    Corner neighbour = wedge();
    RollingInput in = neighbour.input(4);
    in.shape = {type, centralK, mode};
    ASSERT_EQ(neighbour.roll(in), 1);
    zs_msf_header* h = setUp(type, 0, 0);
    h->xsect_mode = mode;
    const OwnedSection own = sectionAt(h, 15);
    zs_msf_freeRail* rails = h->freeRail;
    rails->has_ext_opt = 1;
    rails->src_filSrf = nq_copy(neighbour.header->filSrf);
    rails->src_rail0 = zs_msf_get_filSrf_rail(0, rails->src_filSrf);
    rails->src_rail1 = zs_msf_get_filSrf_rail(1, rails->src_filSrf);
    const OwnedSection x = sectionAt(h, 15);
    EXPECT_TRUE(near(bezierAt(x->deg, x->ctl, 0.3), neighbour.at(0.5, 0.3), 1e-4)) << type;
    EXPECT_FALSE(near(bezierAt(own->deg, own->ctl, 0.3), neighbour.at(0.5, 0.3), 1e-4)) << type;
  }
}

}  // namespace
}  // namespace msf::test
