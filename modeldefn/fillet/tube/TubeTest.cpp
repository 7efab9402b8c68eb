#include "modeldefn/fillet/LeakWatch.h"
#include "modeldefn/fillet/tube/TestTubes.h"
#include "modeldefn/fillet/tube/TubeFromCurve.h"

namespace msf::test {
namespace {

using Surfaces = shapes::Owned<nq_srfl>;

Curve circle(double radius) {
  return nq_crv_carc_ang(Triple(), Triple({0, 0, 1}), radius, Triple({1, 0, 0}), 0, 360 * kDegree,
                         3);
}

TEST(Tube, AroundACircleIsATorus) {
  const LeakWatch watch;
  const struct {
    int closed, degree, spans;
    double tol;  // the profile's own error and the fit's, which is 1 % of the radius when open
    double ring = 10;
  } cases[] = {{0, 5, 3, 0.021}, {0, 5, 3, 0.021, 20}, {0, 7, 9, 0.021},
               {0, 3, 1, 0.021}, {1, 5, 12, 0.003},    {1, 3, 3, 0.005}};
  for (const auto& c : cases) {
    const Surfaces tube(zs_tube_from_crv(circle(c.ring), 2, nullptr, 3, 0, 0, 0, c.closed, kTol,
                                         c.degree, c.spans, 0, 0));
    ASSERT_TRUE(tube);
    const nq_surface* srf = tube->first->srf;
    for (int i = 0; i <= 200; ++i) {
      const SurfacePoint S = pointOn(srf, i / 200.0, i % 23 / 22.0);
      const Vector spoke = S.P - c.ring * unit({S.P.x, S.P.y, 0});
      ASSERT_NEAR(spoke.length(), 2, c.tol) << &c - cases;
      ASSERT_GT(unit(cross(S.Su, S.Sv)) * unit(spoke), 0.99);
    }
    EXPECT_TRUE(near(pointOn(srf, 0.3, 0).P, pointOn(srf, 0.3, 1).P));
    EXPECT_EQ(srf->formv == 2, c.closed);
  }
}

TEST(Tube, FollowsATwistedCurveWithItsLaw) {
  const Curve curve(
      nq_crv_bs(shapes::bezier(3, {{0, 0, 0}, {20, 10, 0}, {30, -10, 20}, {50, 0, 30}}).release()));
  const Spline law = shapes::bezier(1, {{1}, {3}});
  nq_bs_chv_ln(law, 4, 9);
  const Surfaces tube(zs_tube_from_crv(curve, 0, law, 3, 4, 0, 0, 0, kTol, 5, 3, 0, 0));
  ASSERT_TRUE(tube);
  for (int i = 0; i <= 50; ++i) {
    const Vector P = pointOn(tube->first->srf, i / 50.0, i % 7 / 6.0).P;
    double t = 0;
    rma_clspt_crv(curve, Triple(P), 0, &t);
    EXPECT_NEAR(distance(P, curvePoint(curve, t)), 1 + 2 * t, 0.011);
  }
}

TEST(Tube, TheStripUnderItDoesNotTwistFarFromTheOrigin) {
  for (int i = 0; i < 40; ++i) {
    const Vector centre(1e5 + i, -3e4, 2e4);
    const Spline arc(nq_bs_carc_ang(Triple(centre), Triple(unit({1, 2, 3})), 7,
                                    Triple(centre + Vector(2, -1, 0)), 0, 0.7 + 0.01 * i, 3));
    const Surface strip(nq_srf_parallel_ruled_srf(arc, 0.25, 0, 0));
    // Along a plane curve its lean against that plane stays the same.
    const auto lean = [&](double along) {
      return unit(pointOn(strip, along, 0).Sv) * unit({1, 2, 3});
    };
    for (int j = 1; j <= 500; ++j) ASSERT_NEAR(lean(j / 500.0), lean(0), 1e-3) << i;
  }
}

TEST(Tube, IsSplitAtItsCurvesPiecesAndIntoBezierSpans) {
  const LeakWatch watch;
  const Curve curve(nq_crv_bs(shapes::bezier(3, {{0, 0, 0}, {10, 0, 0}, {20, 0, 0}}).release()));
  nq_crv_app_bs(curve, shapes::bezier(3, {{20, 0, 0}, {30, 0, 0}, {40, 15, 5}}).release());
  for (int closed : {0, 1})
    for (int bezier : {0, 1}) {
      const Surfaces tube(zs_tube_from_crv(curve, 2, nullptr, 3, 0, bezier, 1, closed, kTol, 5,
                                           closed ? 8 : 3, 0, 0));
      const auto pieces = surfacesOf(tube);
      ASSERT_GE(pieces.size(), 2u);
      EXPECT_TRUE(bezier || pieces.size() == 2);
      EXPECT_NEAR(pointOn(pieces.back(), 0, 0.3).P.x, 20, 0.01);
      for (const nq_surface* piece : pieces) {
        EXPECT_TRUE(!bezier || piece->nsu == 1);
        for (int i = 0; i <= 20; ++i) {
          const Vector P = pointOn(piece, i / 20.0, i % 7 / 6.0).P;
          double t = 0;
          rma_clspt_crv(curve, Triple(P), 0, &t);
          ASSERT_NEAR(distance(P, curvePoint(curve, t)), 2, 0.025) << closed << bezier;
        }
      }
    }
}

// Lines through the points, as pieces of one curve.
Curve path(const std::vector<Vector>& points) {
  Curve curve;
  for (size_t i = 1; i < points.size(); ++i) {
    Curve line(nq_crv_line_2pt(Triple(points[i - 1]), Triple(points[i]), 3));
    if (+curve)
      nq_crv_app_bs(curve, nq_bs_copy(line->first));
    else
      curve = std::move(line);
  }
  return curve;
}

TEST(Tube, HasMitresAtCorners) {
  const LeakWatch watch;
  const auto bend = [](double degrees) {
    const double a = degrees * kDegree;
    return std::vector<Vector>{{-90, 0, 0}, {}, {90 * std::cos(a), 90 * std::sin(a), 0}};
  };
  const std::vector<Vector> cases[] = {
      bend(1),
      bend(90),
      bend(170),
      {{0, 0, 0}, {50, 0, 0}, {50, 40, 0}, {50, 40, 30}, {90, 60, 30}},
      {{0, 0, 0}, {50, 0, 0}, {50, 50, 0}, {0, 50, 10}, {0, 0, 0}},  // with one at its seam
  };
  for (const auto& points : cases)
    for (int closed : {0, 1}) {
      const Surfaces tube(
          zs_tube_from_crv(path(points), 2, nullptr, 3, 0, 0, 0, closed, kTol, 5, 8, 0, 0));
      ASSERT_TRUE(tube) << &points - cases;
      const auto legs = surfacesOf(tube);
      ASSERT_EQ(legs.size(), points.size() - 1);
      const bool ring = near(points.front(), points.back());
      for (size_t i = 0; i < legs.size(); ++i) {
        const Vector& corner = points[points.size() - 1 - i];  // it runs against its curve
        const Vector along = unit(points[points.size() - 2 - i] - corner);
        for (int j = 0; j <= 60; ++j) {
          ASSERT_NEAR(across(pointOn(legs[i], j / 60.0, j % 7 / 6.0).P - corner, along).length(), 2,
                      0.002);
          if (i == 0 && !ring) continue;
          const nq_surface* before = i ? legs[i - 1] : legs.back();
          ASSERT_TRUE(near(pointOn(legs[i], 0, j / 60.0).P, pointOn(before, 1, j / 60.0).P, 1e-9));
        }
      }
    }
}

TEST(Tube, HasMitresBesideBends) {
  const LeakWatch watch;
  const Vector up(0, 0, 1), along = unit({30, 30, 10});
  for (double bend : {20, 5})
    for (int closed : {0, 1}) {
      const Vector centre(0, bend, 0);
      Curve curve = path({{-30, -30, -10}, {}});
      nq_crv_app_bs(curve,
                    nq_bs_carc_ang(Triple(centre), Triple(up), bend, Triple(), 0, kDegree * 90, 3));
      const Surfaces tube(
          zs_tube_from_crv(curve, 2, nullptr, 3, 0, 0, 0, closed, kTol, 5, 8, 0, 0));
      ASSERT_TRUE(tube);
      ASSERT_EQ(tube->n, 2);
      const auto legs = surfacesOf(tube);
      for (int i = 0; i <= 1000; ++i) {
        const double side = i % 23 / 22.0;
        const Vector P = pointOn(legs[0], i / 1000.0, side).P - centre;
        // The arc goes straight on behind its start.
        const double ring = P.x < 0 ? P.y + bend : std::hypot(P.x, P.y) - bend;
        ASSERT_NEAR(std::hypot(ring, P.z), 2, 0.02);
        ASSERT_NEAR(across(pointOn(legs[1], i / 1000.0, side).P, along).length(), 2, 0.02);
        ASSERT_TRUE(
            near(pointOn(legs[0], 1, i / 1000.0).P, pointOn(legs[1], 0, i / 1000.0).P, 1e-6));
      }
    }
}

// As the outlines of fonts do, whose control points may lie in the ends of a piece.
TEST(Tube, FollowsACurveThatStandsStillWhereAPieceEnds) {
  const LeakWatch watch;
  Curve curve(
      nq_crv_bs(shapes::bezier(3, {{0, 0, 0}, {0, 0, 0}, {30, 30, 0}, {60, 30, 0}}).release()));
  nq_crv_app_bs(curve,
                shapes::bezier(3, {{60, 30, 0}, {90, 30, 0}, {120, 0, 0}, {120, 0, 0}}).release());
  nq_crv_app_bs(curve,
                shapes::bezier(3, {{120, 0, 0}, {120, 0, 0}, {0, 0, 0}, {0, 0, 0}}).release());
  const Curve joined(nq_crv_bs(nq_bs_crv(curve)));
  nq_crv_app_bs(curve, shapes::bezier(3, {{0, 0, 0}, {0, 0, 0}}).release());
  for (const auto& [path, closed] :
       {std::pair<const nq_curve*, int>(curve, 0), {curve, 1}, {joined, 1}}) {
    const Surfaces tube(zs_tube_from_crv(path, 1, nullptr, 3, 0, 0, 0, closed, kTol, 5, 3, 0, 0));
    ASSERT_TRUE(tube);
    for (const nq_surface* srf : surfacesOf(tube))
      for (int i = 0; i <= 1000; ++i) {
        const Vector P = pointOn(srf, i / 1000.0, i % 23 / 22.0).P;
        double t = 0;
        rma_clspt_crv(curve, Triple(P), 0, &t);
        const Vector foot = curvePoint(curve, t);
        if (foot.x < 5 || foot.x > 115) continue;  // the mitres
        ASSERT_NEAR(distance(P, foot), 1, 0.0125) << i;
      }
  }
}

// The first of its two pieces is ten times as long as the other.
TEST(Tube, EndsWhereALineEndsThatStartsWithoutAHandle) {
  Curve pieces(
      nq_crv_bs(shapes::bezier(3, {{0, 0, 0}, {0, 0, 0}, {20 / 3.0, 0, 0}, {10, 0, 0}}).release()));
  nq_crv_app_bs(pieces, shapes::bezier(3, {{10, 0, 0}, {11, 0, 0}}).release());
  const Curve line(nq_crv_bs(nq_bs_crv(pieces)));
  const Surfaces tube(zs_tube_from_crv(line, 1, nullptr, 3, 0, 0, 0, 0, kTol, 5, 3, 0, 0));
  ASSERT_TRUE(tube);
  for (int i = 0; i <= 100; ++i) EXPECT_NEAR(pointOn(tube, i / 100.0, 0).P.x, 5.5, 5.5 + kTol);
}

TEST(Tube, CrossesItselfWhereItIsTooThickForItsCurve) {
  const LeakWatch watch;
  const Curve shortSide = path({{0, 0, 0}, {10, 0, 0}, {10, 3, 0}, {0, 3, 0}}), ring = circle(10);
  for (int closed : {0, 1}) {
    const auto around = [&](const nq_curve* curve, double radius) {
      return Surfaces(
          zs_tube_from_crv(curve, radius, nullptr, 3, 0, 0, 0, closed, kTol, 5, 3, 0, 0));
    };
    const Surfaces bent = around(shortSide, 2), torus = around(ring, 12);
    ASSERT_TRUE(bent && torus);
    for (int i = 0; i <= 200; ++i) {
      const Vector P = pointOn(surfacesOf(bent)[1], i / 200.0, i % 23 / 22.0).P;
      ASSERT_NEAR(std::hypot(P.x - 10, P.z), 2, 0.02);
      const Vector Q = pointOn(torus->first->srf, i / 200.0, i % 23 / 22.0).P;
      const double out = std::hypot(Q.x, Q.y);
      ASSERT_LT(std::min(std::abs(std::hypot(out - 10, Q.z) - 12),
                         std::abs(std::hypot(out + 10, Q.z) - 12)),
                0.12);
    }
    EXPECT_FALSE(around(path({{0, 0, 0}, {10, 0, 0}, {1, 0, 0}}), 1));
  }
}

TEST(Tube, StaysSmoothWhereTheCurvesPaceJumps) {
  Curve curve = path({{-50, 0, 0}, {}});
  nq_crv_app_bs(
      curve, nq_bs_carc_ang(Triple({0, 5, 0}), Triple({0, 0, 1}), 5, Triple(), 0, 90 * kDegree, 3));
  nq_crv_app_bs(curve, nq_bs_copy(path({{5, 5, 0}, {5, 60, 0}})->first));
  const Surfaces tube(zs_tube_from_crv(curve, 4, nullptr, 3, 0, 0, 0, 0, kTol, 5, 3, 0, 0));
  ASSERT_TRUE(tube);
  EXPECT_EQ(tube->n, 1);
  for (int i = 1; i < 1000; ++i) {
    const SurfacePoint S = pointOn(tube->first->srf, i / 1000.0, i % 23 / 22.0);
    double t = 0;
    rma_clspt_crv(curve, Triple(S.P), 0, &t);
    const Vector spoke = S.P - curvePoint(curve, t);
    ASSERT_NEAR(spoke.length(), 4, 0.04);
    ASSERT_GT(normalOf(S) * unit(spoke), std::cos(2 * kDegree));
  }
}

TEST(Tube, FromNoCurveOrWithoutRadiusThereIsNone) {
  const LeakWatch watch;
  const Curve point(nq_crv_line_2pt(Triple(), Triple(), 3)), flat(uvLine(0, 0, 1, 1)),
      ring = circle(10);
  for (int closed : {0, 1}) {
    const auto around = [&](const nq_curve* curve, double radius) {
      return Surfaces(
          zs_tube_from_crv(curve, radius, nullptr, 3, 0, 0, 0, closed, kTol, 5, 3, 0, 0));
    };
    for (const nq_curve* curve : {static_cast<nq_curve*>(nullptr), +point, +flat})
      EXPECT_FALSE(around(curve, 1));
    for (double radius : {0.0, -1.0, std::nan("")}) EXPECT_FALSE(around(ring, radius));
  }
}

// The rail bends at the origin, in which two planes meet at the x axis. The centre lines of a tube
// that lies beside it only meet there if it crosses that axis at a right angle.
TEST(Tube, IsRoundUpToItsMitre) {
  const LeakWatch watch;
  const struct {
    double crease, from, to, legs[2];  // the directions are measured from the y axis
    int result = 1;
    double w0 = 0;
  } cases[] = {{0, 0, 90, {10, 80}},    {0, 20, 110, {80, 25}},     {3, 0, 0, {30, 30}},
               {30, 0, 0, {80, 10}},    {30, 14, 14, {40, 40}},     {60, 40, 40, {40, 40}},
               {45, 30, -20, {40, 40}}, {30, 0, 0, {40, 40}, 1, 1}, {30, 14, 14, {40, 40}, -4, 1}};
  for (const auto& c : cases) {
    const Vector X = Vector::xAxis;
    const Vector slopes[] = {{0, 1, 0},
                             {0, std::cos(c.crease * kDegree), std::sin(c.crease * kDegree)}};
    const Surface planes[] = {plane({}, X, slopes[0]), plane({}, X, slopes[1])};
    const double x[] = {std::sin(c.from * kDegree), std::sin(c.to * kDegree)};
    const double y[] = {std::cos(c.from * kDegree), std::cos(c.to * kDegree)};
    const Curve rails[] = {uvLine(-c.legs[0] * x[0], -c.legs[0] * y[0], 0, 0),
                           uvLine(0, 0, c.legs[1] * x[1], c.legs[1] * y[1])};
    nq_ob* const objects[] = {planes[0], planes[1]};
    const nq_curve* const curves[] = {rails[0], rails[1]};
    const int flips[] = {0, 0}, index[] = {0, 1};
    OneRailInput in;
    in.side = {2, objects, flips, 2, index, curves};
    in.dist_tol = kTol;
    in.angle_tol = kAngleTol;
    in.radius = 2;
    in.fit.bez_spans = c.legs[0] != c.legs[1];
    Corner job;
    const auto build = [&](const auto& input, auto** header) {
      return tube(input, {0, c.w0, 0, 5, 3, 0, 360}, header);
    };
    ASSERT_EQ(job.run(build, in), c.result) << &c - cases;
    if (c.result != 1) continue;
    for (int i = 0; i <= 1000; ++i) {
      const Vector P = job.at(i / 1000.0, i % 23 / 22.0);
      double off = 1;
      for (int leg : {0, 1}) {
        const Vector spoke =
            across(P - 2 * c.w0 * cross(X, slopes[leg]), x[leg] * X + y[leg] * slopes[leg]);
        off = std::min(off, std::abs(spoke.length() - 2));
      }
      ASSERT_LT(off, 0.04) << &c - cases;
    }
  }
}

// Beyond the corner both legs have to bend with the hill, or they pass each other.
TEST(Tube, IsNotPinchedAtASharpCornerOnAHill) {
  const LeakWatch watch;
  const Surface ground = hill();
  const double ends[][2] = {{0.34, 0.6}, {0.26, 0.6}}, corner[] = {0.3, 0.3};
  TubeJob job;
  job.add(0, hill().release());
  job.addRail(0, 0, uvLine(ends[0][0], ends[0][1], corner[0], corner[1]));
  job.addRail(0, 0, uvLine(corner[0], corner[1], ends[1][0], ends[1][1]));
  job.in.radius = 0.5;
  ASSERT_EQ(job.build({}), 1);
  double nearest = HUGE_VAL;
  for (int i = 0; i <= 1000; ++i) {
    const Vector P = job.at(i / 1000.0, i % 23 / 22.0);
    for (const double* end : ends)
      for (int k = 0; k <= 200; ++k) {
        const double uv[] = {std::lerp(corner[0], end[0], k / 200.0),
                             std::lerp(corner[1], end[1], k / 200.0)};
        nearest = std::min(nearest, distance(P, evalSurface(ground, uv, 0)->P));
      }
  }
  EXPECT_GT(nearest, 0.9 * job.in.radius);
}

// A tube of radius 2 along the x axis on the plane z = 0.
class TubeOnPlane : public testing::Test {
 protected:
  int build(const TubeShape& shape, double radius = 2) {
    OneRailInput in;
    in.side = {1, &m_object, &m_zero, 1, &m_index, m_rail.address()};
    in.dist_tol = kTol;
    in.angle_tol = kAngleTol;
    in.radius = radius;
    in.fit.split_mode = m_split;
    in.fit.split_side = 3;
    return m_job.run([&](const auto& input, auto** header) { return tube(input, shape, header); },
                     in);
  }

  LeakWatch m_watch;
  Surface m_plane = plane();
  nq_ob* m_object = m_plane;
  Curve m_rail = uvLine(0, 0, 30, 0);
  int m_zero = 0, m_index = 0, m_split = kSplitAutomatic;
  Corner m_job;
};

TEST_F(TubeOnPlane, LiesWhereItsOffsetsAndAnglesSay) {
  ASSERT_EQ(build({0, 1, 0, 5, 9, 0, 90}), 1);
  EXPECT_TRUE(near(m_job.at(0, 0), {0, 0, 0}, kTol));
  EXPECT_TRUE(near(m_job.at(1, 1), {30, 2, 2}, kTol));
  EXPECT_EQ(build({0, 1, 0, 5, 9, 0, 90}), 0);
  ASSERT_EQ(build({0, 0, -1, 5, 1, 90, 180}), 1);
  EXPECT_TRUE(near(m_job.at(0, 1), {0, -2, 2}, kTol));
}

TEST_F(TubeOnPlane, IsRoundAndTouchesHoweverLarge) {
  const struct {
    int degree, spans;
    double from, to;
  } cases[] = {{3, 1, 0, 360}, {2, 1, 0, 180}, {3, 5, -90, 270}, {5, 3, -180, 180}};
  for (const auto& c : cases) {
    ASSERT_EQ(build({0, 1, 0, c.degree, c.spans, c.from, c.to}, 20), 1);
    double lowest = 1;
    for (int i = 0; i <= 1000; ++i) {
      const Vector P = m_job.at(0.3, i / 1000.0);
      EXPECT_NEAR(std::hypot(P.y, P.z - 20), 20, 0.2) << &c - cases;
      lowest = std::min(lowest, P.z);
    }
    EXPECT_NEAR(lowest, 0, kTol) << &c - cases;
  }
}

TEST_F(TubeOnPlane, HasAMitreAtACornerOfItsRail) {
  m_rail = uvLine(0, 0, 30, 0);
  nq_crv_app_bs(m_rail, nq_bs_copy(Curve(uvLine(30, 0, 30, 30))->first));
  for (int mode : {kSplitAutomatic, kSplitEvenly, kSplitIntoPieces}) {
    m_split = mode;
    m_job.header.reset();
    ASSERT_EQ(build({0, 1, 0, 5, 3, 0, 360}), 1) << mode;
    const auto surfaces = surfacesOf(m_job.header->filSrf);
    for (const nq_surface* srf : surfaces)
      for (int i = 0; i <= 200; ++i) {
        const Vector P = pointOn(srf, i / 200.0, i % 23 / 22.0).P - Vector(30, 0, 2);
        const double off[] = {std::hypot(P.y, P.z) - 2, std::hypot(P.x, P.z) - 2};
        ASSERT_LT(std::min(std::abs(off[0]), std::abs(off[1])), 0.002) << mode;
        ASSERT_FALSE(P.x < 0 && P.y > 0 && std::min(off[0], off[1]) < -0.002) << mode;
      }
    EXPECT_EQ(build({0, 1, 0, 5, 3, 0, 360}), 0);
  }
  m_job.header.reset();
  EXPECT_EQ(build({0, 1, 0, 5, 3, 0, 360}, 40), -4);  // no room for it
}

TEST_F(TubeOnPlane, ClosesAtACornerOfItsRail) {
  m_rail = uvLine(0, 0, 30, 0);
  nq_crv_app_bs(m_rail, nq_bs_copy(Curve(uvLine(30, 0, 30, 30))->first));
  nq_crv_app_bs(m_rail, nq_bs_copy(Curve(uvLine(30, 30, 0, 0))->first));
  ASSERT_EQ(build({0, 1, 0, 5, 3, 0, 360}), 1);
  for (double across : {0.0, 0.2, 0.6}) {
    const Vector start = m_job.at(0, across);
    EXPECT_TRUE(near(start, m_job.at(1, across)));
    EXPECT_NEAR(start.y, start.x * std::tan(22.5 * kDegree), kTol);
  }
}

TEST_F(TubeOnPlane, KeepsItsSectionsInsideATightBend) {
  m_rail = Curve(
      nq_crv_carc_ang(Triple(), Triple({0, 0, 1}), 10, Triple({1, 0, 0}), 0, 200 * kDegree, 3));
  nq_crv_dim_down(m_rail, 2);
  ASSERT_EQ(build({0, 1, 0, 5, 1, 0, 180}, 12), 1);
  for (double along : {0.0, 0.3, 1.0}) {
    const Vector low = m_job.at(along, 0), top = m_job.at(along, 1);
    EXPECT_NEAR(std::hypot(low.x, low.y), 10, kTol);
    EXPECT_TRUE(near(top, low + Vector(0, 0, 24), 0.05));
  }
}

TEST_F(TubeOnPlane, KeepsItsToleranceAllAround) {
  // A parabola, whose sides see more of its bend than the lines above and below it.
  m_rail = Curve(nq_crv_bs(shapes::bezier(3, {{10, 40, 0}, {30, 0, 0}, {50, 40, 0}}).release()));
  const Curve spine(nq_crv_copy(m_rail));
  nq_crv_dim_down(m_rail, 2);
  const struct {
    double radius, height, tol;
  } cases[] = {{4, 0, 0.044}, {1, 1, 0.001}};  // around the rail, and on the plane
  for (const auto& c : cases) {
    ASSERT_EQ(build({0, c.height / c.radius, 0, 5, 3, 0, 360}, c.radius), 1);
    for (int i = 0; i <= 1000; ++i) {
      const Vector P = m_job.at(i / 1000.0, i % 23 / 22.0) - Vector(0, 0, c.height);
      double t = 0;
      rma_clspt_crv(spine, Triple(P), 0, &t);
      ASSERT_NEAR(distance(P, curvePoint(spine, t)), c.radius, c.tol) << &c - cases;
    }
  }
}

TEST_F(TubeOnPlane, RunsFromPoleToPoleFarFromTheOrigin) {
  const Vector centre(-2599, -1434, 313);
  m_plane = shapes::sphereWithNoisyPole();
  nq_scale(m_plane, Triple(), 86);
  nq_translate(m_plane, Triple(centre));
  m_object = m_plane;
  const auto [u, v] = surfaceDomainOf(m_plane);
  m_rail = uvLine(u.t0, v.at(0.3), u.t1, v.at(0.3));
  ASSERT_EQ(build({0, 0, 0, 5, 3, 0, 360}, 20), 1);
  const auto rail = [&](double along) {
    const double uv[] = {u.at(along), v.at(0.3)};
    return evalSurface(m_plane, uv, 0)->P - centre;
  };
  const Vector plane = unit(cross(rail(0), rail(0.5)));
  for (int i = 0; i <= 1000; ++i) {
    const Vector P = m_job.at(i / 1000.0, i % 23 / 22.0) - centre;
    ASSERT_NEAR(std::hypot(P * plane, across(P, plane).length() - 86), 20, 0.22) << i;
  }
}

TEST_F(TubeOnPlane, AutomaticArcReachesTenDegreesPastTheSurface) {
  for (int mode : {1, 2}) {
    ASSERT_EQ(build({mode, 0.5, 0}), 1);
    EXPECT_NEAR(m_job.header->tube_data->start_angle, mode == 1 ? 50 : -70, 0.01);
    EXPECT_NEAR(m_job.header->tube_data->end_angle, mode == 1 ? 310 : 70, 0.01);
  }
}

TEST_F(TubeOnPlane, FailuresHaveTheirCodes) {
  EXPECT_EQ(build({0, 0, 0, 5, 3, 90, 0}), -2);
  EXPECT_EQ(build({0, 0, 0, 40, 3}), -2);
  m_plane = plane({}, {1, 0, 0}, {0, 0.01, 0});  // narrower than the circle
  m_object = m_plane;
  m_job.header.reset();
  EXPECT_EQ(build({1}), -8);
  m_job.header.reset();
  m_index = 1;
  EXPECT_EQ(build({}), -1);
  EXPECT_FALSE(m_job.header);
}

TEST_F(TubeOnPlane, PrimaryTubeHasSectionsOnly) {
  zs_msf_header* header = nullptr;
  ASSERT_EQ(zs_msf_primary_tube(1, &m_object, &m_zero, 1, &m_index, m_rail.address(), 0, kTol,
                                kAngleTol, 0, 1, 2, nullptr, &header),
            1);
  const OwnedHeader owner(header);
  EXPECT_FALSE(header->filSrf);
  EXPECT_EQ(header->xsections->count, 11);
  EXPECT_TRUE(near(Vector(header->xsections->first->point(0)), {0, 0, 4}));
}

}  // namespace
}  // namespace msf::test
