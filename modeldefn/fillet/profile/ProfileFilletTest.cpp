/*
 * Builds fillets over small sets of surfaces and rails and judges them by result codes and by
 * geometry: gaps, angles, closure and distance from the drawn profiles. Most tests fill a Profiled
 * with surfaces, rails and profiles, change its input and call build, which runs profileFillet on
 * the fixture's own header. That header stays from one build to the next, so a repeated build with
 * the same input is expected to give 0. The last test calls the four-sided patch directly instead.
 */
#include <unistd.h>

#include <filesystem>

#include "modeldefn/fillet/LeakWatch.h"
#include "modeldefn/fillet/TestRails.h"
#include "modeldefn/fillet/profile/FourSidedRegion.h"
#include "modeldefn/fillet/profile/ProfileFillet.h"
#include "modeldefn/fillet/profile/ProfileSection.h"
#include "modeldefn/fillet/rails/ClosedRail.h"

namespace msf::test {
namespace {

using Points = std::vector<Vector>;

// The points become control points, so the curve meets the first and the last and in general only
// leans towards the others. Four points make a cubic.
Spline bezierThrough(const Points& points) {
  std::vector<std::vector<double>> rows;
  for (const Vector& P : points) rows.push_back({P.x, P.y, P.z});
  return shapes::bezier(3, rows);
}

// Adds the drawn profiles and the input to the surfaces and rails of a RailedCorner. Settings made
// in `in` last from build to build.
struct Profiled : RailedCorner {
  OwnedCurveList profiles;
  ProfileInput in{.sides = {}, .dist_tol = kTol, .angle_tol = kAngleTol, .crv_opt = {1, 1}};

  explicit Profiled(RailedCorner corner = {}) : RailedCorner(std::move(corner)) {}

  void addProfile(const Points& points) {
    zs_msf_crvl_add(profiles.address(), nq_crv_bs(bezierThrough(points).release()));
  }
  // Goes through the rail's (u, v) to the surface, so that a profile can be drawn to end exactly
  // on a rail.
  Vector onRail(int side, int piece, double fraction) const {
    const nq_curve* rail = rails[side][piece];
    const Triple uv(curvePoint(rail, domainOf(rail).at(fraction)));
    return evalSurface(srfs[side][railSrfIdx[side][piece]], uv, 0)->P;
  }
  // The sides and profiles are taken afresh each time, as a test may have added some since the
  // last build.
  int build(int alignMode = 0) {
    in.sides[0] = side(0);
    in.sides[1] = side(1);
    in.profiles = profiles;
    return run(
        [&](auto& input, auto** address) { return profileFillet(input, alignMode, address); }, in);
  }
  void expectThrough(const nq_curve* profile) const {
    for (double t : {0.0, 0.3, 0.5, 1.0})
      EXPECT_LT(distanceTo(fillet(), curvePoint(profile, t)), 10 * kTol);
  }
};

TEST(ProfileFillet, MeetsCurvedSidesAsAsked) {
  const LeakWatch leaks;
  Profiled c(railedCurvedCorner());
  const Vector a = c.onRail(0, 1, 0.7), b = c.onRail(1, 0, 0.6), d = c.onRail(0, 0, 0.2),
               e = c.onRail(1, 2, 0.6);
  // Three control points here and four in the next, so profiles of unlike degree have to work
  // together.
  c.addProfile({a, {a.x, 1, 1}, b});
  c.addProfile({e, {e.x, 0, 5}, {d.x, 5, 0}, d});  // from side 1, and before the first
  for (int kind : {0, kChordalPlacement})
    for (int cont = 0; cont <= 3; ++cont) {
      SCOPED_TRACE(testing::Message() << "kind " << kind << ", G" << cont);
      c.in.kind = kind;
      c.in.meets[0].cont = c.in.meets[1].cont = cont;
      ASSERT_EQ(c.build(), 1);
      // The same input again: nothing has changed.
      EXPECT_EQ(c.build(), 0);
      const FilletMeasure m = measure(c.header.get(), 0, 23);
      EXPECT_LT(m.gap(), kTol);
      // An equality, so contact in position alone must also leave a real angle; the curvature is
      // tested both ways too.
      EXPECT_EQ(m.sine() < kAngleTol, cont >= 1);
      for (const EdgeMeasure& edge : m.sides) EXPECT_EQ(edge.curvature < 3e-3, cont >= 2);
      EXPECT_TRUE(cont < 2 || c.fillet()->nsu <= 8);
      // Only for contact in position: from G1 on, the ends of the sections are bent to suit the
      // sides and need not keep to the drawn curve.
      for (const nq_crvs* member : members(cont == 0 ? c.profiles.get() : nullptr))
        c.expectThrough(member->crv);
    }
  c.in.extended_ends = kBothEnds;  // beyond one of the rails
  for (int alignMode : {0, 1}) {
    ASSERT_EQ(c.build(alignMode), 1);
    EXPECT_LT(largestStep(c.header.get()), 0.2);
  }
}

// A strip along one rail, and a vault over two.
TEST(ProfileFillet, MeetsProfilesBetweenItsEnds) {
  const double heights[] = {4, 14, 3};
  for (int sides : {1, 2}) {
    Profiled c;
    c.in.sideCount = sides;
    for (int side = 0; side < sides; ++side) {
      c.add(side, plane().release());
      c.addRail(side, 0, uvLine(-60, 10 * side, 60, 10 * side));
    }
    for (int i : {0, 1, 2}) {
      const Vector foot(60 * (i - 1), 0, 0), up(0, 0, heights[i]), across(0, 10, 0);
      // A parabola reaches half the height of its middle control point, hence 2 * up: with 14 the
      // point is at 28 and the vault at 14. The feet are at x = -60, 0 and 60, both ends and the
      // middle of the rails.
      c.addProfile(sides == 1 ? Points{foot, foot + up}
                              : Points{foot, foot + 2 * up + across / 2, foot + across});
    }
    ASSERT_EQ(c.build(), 1);
    EXPECT_LE(c.fillet()->nsu, 20);  // which would be 50 if the blends between them counted as much
    for (const nq_crvs* member : members(c.profiles.get())) c.expectThrough(member->crv);
  }
}

TEST(ProfileFillet, AStraightProfileAtAFixedAngle) {
  Profiled c{RailedCorner(wedge())};
  c.addRail(0, 0, uvLine(0, 0.1, 1, 0.2));
  c.addRail(1, 0, uvLine(0, 0.1, 1, 0.3));
  c.addProfile({{0, 4, 0}, {0, 0, 4}});
  for (double angle : {0, 20, 70}) {  // 0: only in position
    c.in.meets[0] = {angle ? kAtFixedAngle : 0, angle};
    ASSERT_EQ(c.build(), 1);
    EXPECT_LT(measure(c.header.get(), 0).gap(), kTol);
    // The first side lies flat, so the arcsine of the unit tangent's z is its angle above that
    // side; for 20 degrees z is about 0.342.
    const Vector leaving = unit(pointOn(c.header->filSrf, 0.6, 0).Sv);
    EXPECT_TRUE(!angle || std::abs(std::asin(leaving.z) - angle * kDegree) < kAngleTol) << angle;
  }
}

TEST(ProfileFillet, OneClosedRailCarriesASplineRound) {
  const LeakWatch leaks;
  Profiled c;
  c.in.sideCount = 1;
  c.add(0, plane().release());
  c.addRail(
      0, 0,
      nq_crv_carc_ang(Triple(), Triple({0, 0, 1}), 10, Triple({1, 0, 0}), 0, 360 * kDegree, 3));
  c.addProfile({{0, 14, 5}, {0, 13, 1}, {0, 12, 0}, {0, 10, 0}});
  // With a knot inside, the profile is no longer a single Bezier span.
  nq_bs_add_knot(0.4, 1, c.profiles->first->crv->first, NQ_tol_knot);
  ASSERT_EQ(c.build(), 1);
  EXPECT_EQ(zs_msf_q_closed(c.header.get()), 3);
  // The profile was drawn towards the rail, yet v = 0 has to lie on the rail. The seam is where
  // the profile stands, at (0, 10, 0), a quarter turn from the circle's x axis.
  EXPECT_TRUE(near(c.at(0, 0), {0, 10, 0}, kTol));
  EXPECT_TRUE(near(c.at(1, 1), {0, 14, 5}, kTol));
  c.expectThrough(c.profiles->first->crv);
  // Steps of 1/64 are exact in binary, so the loop really reaches f = 1. The far end, 4 outside
  // the circle of radius 10 and 5 up, must keep to radius 14 all the way round.
  for (double f = 0; f <= 1; f += 1 / 64.0) {
    EXPECT_NEAR(std::hypot(c.at(f, 1).x, c.at(f, 1).y), 14, 3 * kTol);
    EXPECT_NEAR(c.at(f, 1).z, 5, kTol);
  }
}

TEST(ProfileFillet, AFrameHasMitres) {
  const LeakWatch leaks;
  const double corners[][2] = {{0, 0}, {20, 0}, {20, 25}, {0, 25}, {0, 0}};
  for (bool oneCurve : {false, true}) {
    Profiled c;
    c.in.sideCount = 1;
    c.add(0, plane().release());
    for (int i = 0; i < 4; ++i) {
      nq_curve* line = uvLine(corners[i][0], corners[i][1], corners[i + 1][0], corners[i + 1][1]);
      // Either four rails, or one rail with the corners inside it. In the second case a copy of
      // each further line is appended and the temporary Curve frees the line itself.
      if (i == 0 || !oneCurve)
        c.addRail(0, 0, line);
      else
        nq_crv_app_bs(c.ownedRails[0], nq_bs_copy(Curve(line)->first));
    }
    c.addProfile({{9, 0, 0}, {9, 0.2, 1.5}, {9, 1.5, 1.2}, {9, 2, 0.5}});
    ASSERT_EQ(c.build(), 1);
    EXPECT_EQ(c.build(), 0);
    // One surface for each side of the frame, with the mitres between them.
    ASSERT_EQ(c.header->filSrf->n, 4);
    for (double across : {0.0, 0.5, 1.0}) {
      const Vector P = pointOn(c.header->filSrf, 0, across).P;
      EXPECT_TRUE(near(P, pointOn(c.header->filSrf, 1, across).P));
      // The seam is at the corner (0, 0), and a mitre there lies in the plane x = y.
      EXPECT_NEAR(P.x, P.y, kTol);
      for (double f = 0; f <= 1; f += 1 / 64.0) {
        const Vector Q = pointOn(c.header->filSrf, f, across).P;
        // The left side is the distance to the nearest side of the 20 by 25 outline, which has to
        // be the same all round. At the profile's inner end the start is (2, 2), and a point at
        // (18, 6) gives min(2, 6) = 2.
        EXPECT_NEAR(std::min(10 - std::abs(Q.x - 10), 12.5 - std::abs(Q.y - 12.5)), P.x, kTol) << f;
      }
    }
  }
}

TEST(ProfileFillet, ClosesWhereverTheOutlineBegins) {
  const LeakWatch leaks;
  for (Outline outline : {Outline::kOval, Outline::kDrop, Outline::kStandingDrop}) {
    Profiled c;
    c.in.sideCount = 1;
    c.add(0, plane().release());
    addOutline(c, outline);
    // A tiny step along the rail gives its direction at the start, and up x T is then level and
    // square to it. The profile thus stands exactly where the outline begins and closes.
    const Vector P = c.onRail(0, 0, 0), T = unit(c.onRail(0, 0, 1e-3) - P);
    const Vector up(0, 0, 1), inwards = cross(up, T);
    c.addProfile({P, P + up, P + 2 * up + inwards, P + 2 * up + 2 * inwards});
    ASSERT_EQ(c.build(), 1) << int(outline);
    for (double across : {0.0, 0.5, 1.0}) {
      const Vector start = pointOn(c.header->filSrf, 0, across).P;
      EXPECT_TRUE(near(start, pointOn(c.header->filSrf, 1, across).P)) << int(outline);
      // At all three heights the seam has to lie in the plane y = 0.
      EXPECT_NEAR(start.y, 0, 0.01) << int(outline);
    }
  }
}

TEST(ProfileFillet, StaysTangentUpToAMitreOnAHill) {
  Profiled c;
  c.in.sideCount = 1;
  c.in.meets[0].cont = 1;
  c.add(0, hill().release());
  c.addRail(0, 0, uvLine(0.2, 0.2, 0.8, 0.2));
  c.addRail(0, 0, uvLine(0.8, 0.2, 0.8, 0.8));
  const Vector P = c.onRail(0, 0, 0.5);
  c.addProfile({P, P + Vector(0, -2, 0), P + Vector(0, -3, 1), P + Vector(0, -3, 3)});
  ASSERT_EQ(c.build(), 1);
  for (double f = 0; f <= 1; f += 1 / 256.0) {
    // A new measure at each f, so that every point is judged by itself and a failure tells where
    // it is.
    EdgeMeasure m;
    measureContact(c.header->multiSrf[0], pointOn(c.header->filSrf, f, 0), kTol, m);
    EXPECT_LT(m.gap, 2 * kTol) << f;
    EXPECT_LT(m.sine, 2 * kAngleTol) << f;
  }
}

TEST(ProfileFillet, FollowsARoundedOutline) {
  const double size = 40, r = 0.4;
  Profiled c;
  c.in.sideCount = 1;
  c.add(0, plane().release());
  for (int i = 0; i < 4; ++i) {
    // Corners 0 to 3 are (0, 0), (40, 0), (40, 40) and (0, 40).
    const auto corner = [&](int k) { return Vector(k == 1 || k == 2, k == 2 || k == 3, 0) * size; };
    const Vector A = corner(i), B = corner((i + 1) % 4), C = corner((i + 2) % 4);
    // For i = 0 the line stops at end = (39.6, 0), and the arc turns round (39.6, 0.4) into the
    // next side. Rails therefore meet without a corner.
    const Vector T = unit(B - A), U = unit(C - B), end = B - r * T, centre = end + r * U;
    c.addRail(0, 0, uvLine(A.x + r * T.x, A.y + r * T.y, end.x, end.y));
    c.addRail(
        0, 0,
        nq_crv_carc_ang(Triple(centre), Triple({0, 0, 1}), r, Triple(end), 0, 90 * kDegree, 2));
  }
  c.addProfile({{9, 0, 0}, {9, -1, 0}, {9, -2, 1}, {9, -2, 2}});
  ASSERT_EQ(c.build(), 1);
  for (double f = 0; f <= 1; f += 1 / 512.0) {
    const Vector P = pointOn(c.header->filSrf, f, 0).P, Q = pointOn(c.header->filSrf, f, 1).P;
    // The profile leans 2 outwards and 2 up, so its ends are sqrt(8) apart. Carried rigidly round
    // the outline it must keep that length and its height of 2, on the tiny arcs too.
    EXPECT_NEAR(distance(P, Q), std::sqrt(8.0), 5 * kTol) << f;
    EXPECT_NEAR(Q.z, 2, kTol) << f;
  }
}

TEST(ProfileFillet, AlignsWithTheEdgesBetweenFaces) {
  namespace fs = std::filesystem;
  const fs::path before = fs::current_path();
  // The process id keeps runs side by side out of each other's folder.
  const fs::path folder = fs::temp_directory_path() / ("profiles" + std::to_string(getpid()));
  fs::create_directory(folder);
  fs::current_path(folder);  // one rail leaves a file
  for (int sides : {1, 2}) {
    const LeakWatch leaks;
    Profiled c{RailedCorner(slantedCorner())};
    // Each side has two faces, with a rail at v = 0.2 across each of them.
    for (int i = 0; i < 2 * sides; ++i) c.addRail(i / 2, i % 2, uvLine(0, 0.2, 1, 0.2));
    c.addProfile({{1.2, 4, 0}, {0.5, 2, 0}, {0, 0.5, 2}, {-0.8, 0, 4}});
    c.in.sideCount = sides;
    c.in.kind = sides == 1 ? kChordalPlacement : 0;
    c.in.meets[0].cont = 1;
    // Gives G1 on the second side when there is one, and 0 otherwise.
    c.in.meets[1].cont = sides - 1;
    c.in.fit = {kSplitIntoPieces, 2, 3};
    ASSERT_EQ(c.build(1), 1) << sides;
    ASSERT_EQ(c.header->filSrf->n, 2);
    const SurfaceDomain domain = surfaceDomainOf(c.fillet());
    for (int side = 0; side < sides; ++side) {
      // The end of the first of the two surfaces, thus the joint between them, at the given side.
      const double uv[] = {domain.u.t1, domain.v.at(side)};
      const SurfacePoint joint = evalSurface(c.fillet(), uv, 1).value();
      // The edges between the faces start at (14, 0, 0). A rail at v = 0.2 crosses them a fifth of
      // the way along, at (13, 4, 0) on one side and (15.4, 0, 4) on the other. Alignment means
      // that the joint leaves there along the edge itself.
      const Vector edge = side ? Vector(7, 0, 20) : Vector(-5, 20, 0);
      EXPECT_TRUE(near(joint.P, Vector(14, 0, 0) + edge / 5, 0.01));
      EXPECT_LT(sineBetween(unit(joint.Sv), unit(edge)), kAngleTol) << sides;
    }
    EXPECT_EQ(c.header->freeRail->count1, 2 * (sides - 1));
  }
  EXPECT_TRUE(fs::exists("msf_profile_1rail_aligned.nq"));
  // The folder must not be the current one when it is removed.
  fs::current_path(before);
  fs::remove_all(folder);
}

TEST(ProfileFillet, RefusesProfilesThatDoNotFit) {
  // In turn: no profile at all; an end at y = 1, away from the wall; two profiles whose order
  // along one rail is the reverse of that along the other; two that start at the same place. All
  // have to fail in the set-up, which also frees the header.
  const struct {
    const char* name;
    std::vector<Points> profiles;
  } cases[] = {{"none", {}},
               {"off a side", {{{5, 4, 0}, {5, 1, 4}}}},
               {"crossing", {{{5, 4, 0}, {20, 0, 4}}, {{20, 4, 0}, {5, 0, 4}}}},
               {"from one point", {{{5, 4, 0}, {5, 0, 4}}, {{5, 4, 0}, {9, 0, 4}}}}};
  const LeakWatch leaks;
  for (const auto& k : cases) {
    Profiled c{RailedCorner(wedge())};
    for (int side : {0, 1}) c.addRail(side, 0, uvLine(0, 0.1, 1, 0.1));
    for (const auto& points : k.profiles) c.addProfile(points);
    EXPECT_EQ(c.build(), -4) << k.name;
    EXPECT_FALSE(c.header);
  }
}

TEST(ProfileFillet, CannotTurnOverBetweenItsProfiles) {
  const LeakWatch leaks;
  Profiled c{RailedCorner(wedge())};
  for (int side : {0, 1}) c.addRail(side, 0, uvLine(0, 0.1, 1, 0.1));
  c.addProfile({{5, 4, 0}, {5, 1, 0}, {5, 0, 1}, {5, 0, 4}});
  c.addProfile({{25, 4, 0}, {25, 6, 3}, {25, 3, 6}, {25, 0, 4}});  // leaves the floor outwards
  EXPECT_EQ(c.build(), 1);
  c.in.meets[0].cont = 1;  // between the profiles the floor's tangent would have to jump
  // Laid flat on the floor, the first profile's leg (0, -3, 0) still points to -y, but the
  // second's, (0, 2, 3), points to +y. Between two sections the leg and its reach both change
  // sign, and turnsOver refuses them.
  EXPECT_EQ(c.build(), -2);
}

TEST(ProfileFillet, WarnsWhereARailPassesBelowTheOther) {
  const Vector up(std::sqrt(0.75), 0, 0.5);
  // Measured along the slanted plane, which rises at 30 degrees, this puts the upper rail at x =
  // 5. The floor rail moves from x = 3 to 5.5 and passes under it at y = 24.
  const double height = 5 / up.x;
  Profiled c;
  c.add(0, plane().release());
  c.add(1, plane({}, {0, 1, 0}, up).release(), 1);
  c.addRail(0, 0, uvLine(3, 0, 5.5, 30));
  c.addRail(1, 0, uvLine(0, height, 30, height));
  const Vector start(3.25, 3, 0), end = Vector(0, 3, 0) + height * up;
  c.addProfile({start, start + Vector(1.5, 0, 0), end - 1.6 * up, end});
  EXPECT_EQ(c.build(), 1);
  c.in.meets[0].cont = c.in.meets[1].cont = 1;
  // The surface is built all the same; 2 only tells of the part that is upside down.
  EXPECT_EQ(c.build(), 2);
}

TEST(ProfileFillet, FillsAHoleTangentToAllFourSides) {
  const LeakWatch leaks;
  const Surface whole = hill();
  const Spline railA(nq_bs_line_t2pt(0, 1, Triple({0.3, 0.3, 0}), Triple({0.7, 0.3, 0}), 2));
  // Drawn against railA, so its rev of 1 brings both to one direction.
  const Spline railB(nq_bs_line_t2pt(0, 1, Triple({0.7, 0.7, 0}), Triple({0.3, 0.7, 0}), 2));
  const auto profileAt = [&](double u) {
    const Spline iso(nq_bs_srf_u(u, whole, nullptr));
    return Spline(nq_bs_trim(0.3, 0.7, iso));
  };
  const Surface patch(zs_msf_profile_4_sided_region(100, 30, kTol, kAngleTol, 0, railA, whole, 1,
                                                    railB, whole, 0, profileAt(0.7), whole, 0.7, 1,
                                                    profileAt(0.3), whole, 0.3));
  ASSERT_TRUE(patch);
  for (int i = 0; i < 80; ++i) {
    double uv[2], foot[2];
    // Twenty points on each of the four edges: i / 40 picks the coordinate that is held, i / 20 %
    // 2 its end, and the other one runs from 0 to 1. For i = 25 this is (1, 5/19).
    uv[i / 40] = i / 20 % 2;
    uv[!(i / 40)] = i % 20 / 19.0;
    const SurfacePoint own = evalSurface(patch, uv, 1).value();
    // The patch has its own parameters, so the hill is compared at the closest point.
    rma_clspt_srf(whole, Triple(own.P), 0, foot);
    const SurfacePoint around = evalSurface(whole, foot, 1).value();
    EXPECT_TRUE(near(own.P, around.P, kTol));
    EXPECT_LT(sineBetween(normalOf(own), normalOf(around)), 1.5 * kAngleTol) << i;
  }
}

}  // namespace
}  // namespace msf::test
