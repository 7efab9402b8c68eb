#include "modeldefn/surfalign/TestJoints.h"
#include "modeldefn/surfalign/columns/ArmTools.h"
#include "modeldefn/surfalign/driver/SurfaceAlign.h"
#include "modeldefn/surfalign/rows/TurnedSurface.h"
#include "nq/nq_topo.h"

namespace surfalign::test {
namespace {

// The master's curvature is up to 0.01 and its rate 2e-4.
constexpr Joint kTolerance = {1e-3, 1e-4, 1e-4, 1e-5};

struct Call {
  OwnedSurface master = hillMaster(), slave = hillSlave();
  const nq_ob* face = nullptr;  // in place of the master
  int edge = 0, continuity = 2, passCode = -1, careful = 10;
  double distTol = kTolerance[0], angleTol = kTolerance[1];
  int ends[2] = {};
  int mode = kToEdge, twoStage = 0;
  Vec direction{0, 0.2, 2};
  int masterEdge = 2, armScale = 0;
  OwnedCurve uvCurve;
  Interval stretch;
  zs_alignSlider options;
  double fraction = 0;
  OwnedCurve contact;
  double distance = 0, angle = 0;

  int run() {
    contact.reset();
    return zs_srf_align_srf(face ? face : master.get(), slave, edge, continuity, passCode, careful,
                            100, distTol, angleTol, ends, mode, twoStage, Triple(direction),
                            masterEdge, armScale, uvCurve, stretch.t0, stretch.t1, &options,
                            fraction, contact.address(), &distance, &angle);
  }

  // For the modes that land inside the master, the slave overlaps it.
  void overlap() {
    master = surfaceLike([](double u, double v) { return hill(1.2 * u - 0.1, 1.3 * v); }, 5, 2, 1);
    uvCurve = uvLine(0.1, 0.76, 0.9, 0.78);
  }

  void expectMet(double slack = 1) {
    ASSERT_EQ(run(), kAligned);
    const Joint joint = measureJoint(master, slave, edge);
    for (int order = 0; order <= continuity; ++order)
      EXPECT_LT(joint[order], slack * kTolerance[order]) << "order " << order;
    EXPECT_GT(distance, 0.9 * joint[0] - 1e-7);
    if (continuity > 0) {
      EXPECT_NEAR(angle, joint[1], 0.1 * joint[1] + 1e-6);
    }
  }

  Vec arm(double u) const { return evaluate(slave, u, 0, 1).Sv; }
};

TEST(SurfaceAlign, MeetsEveryEdgeInBothDirections) {
  for (int i = 0; i < 16; ++i) {
    SCOPED_TRACE(i);
    Call call;
    call.edge = i % 4;
    call.masterEdge = i / 4;
    call.continuity = 3 - (i + i / 4) % 2;
    zs_srf_map_edgeNo_to_edge0(2, call.master);
    if (i % 3 == 0) nq_srf_rev_dir_u(call.master);
    zs_srf_undo_map_edgeNo_to_edge0(call.masterEdge, call.master);
    zs_srf_undo_map_edgeNo_to_edge0(call.edge, call.slave);
    setDomain(call.master, {2, 5}, {2, 5});
    setDomain(call.slave, {-0.3, 0.7}, {10, 30});
    call.stretch = i % 3 == 0 ? Interval{5, 2} : Interval{2, 5};
    const auto before = pointsOf(call.master);
    call.expectMet();
    EXPECT_EQ(pointsOf(call.master), before);
    EXPECT_EQ(domainOf(call.slave, 0).t0, -0.3);
    EXPECT_EQ(domainOf(call.slave, 1).t1, 30);
  }
}

TEST(SurfaceAlign, EveryModeReachesEveryContinuity) {
  for (int mode = kToNearest; mode <= kToFittedCurve; ++mode)
    for (int continuity = 0; continuity <= 3; ++continuity) {
      SCOPED_TRACE(testing::Message() << "mode " << mode << " G" << continuity);
      Call call;
      call.mode = mode;
      call.continuity = continuity;
      if (mode < kToEdge || mode >= kToCurve) call.overlap();
      call.expectMet();
      EXPECT_EQ(bool(call.contact), mode < kToEdge);
    }
}

TEST(SurfaceAlign, MeetsAWallWhoseProfileHasNoHandles) {
  for (int mode : {kToEdge, kToEdgeByParameter, kRefitThenToEdge})
    for (int masterEdge : {0, 2}) {
      SCOPED_TRACE(testing::Message() << "mode " << mode << " edge " << masterEdge);
      const double y = masterEdge ? 1 : 0, out = masterEdge ? 1 : -1;
      Call call;
      call.master =
          surfaceLike([](double u, double v) { return plane(u, std::round(v)); }, 3, 1, 1);
      call.slave = surfaceLike(
          [&](double u, double v) { return plane(u, y + out * v) + Vec(0, out, 9 * v + 1); }, 3, 2,
          2);
      call.masterEdge = masterEdge;
      call.stretch = {0, 1};
      call.mode = mode;
      ASSERT_EQ(call.run(), kAligned);
      EXPECT_LT(call.angle, 1e-6);
      EXPECT_GT(std::abs(normalAt(call.slave, 0.4, 0).z), 1 - 1e-9);
    }
}

TEST(SurfaceAlign, RationalSurfaces) {
  for (int mode : {kToNearest, kToEdge, kToEdgeByParameter})
    for (int which = 1; which <= 3; ++which) {
      SCOPED_TRACE(testing::Message() << "mode " << mode << " weights " << which);
      Call call;
      call.mode = mode;
      call.continuity = 3;
      if (mode == kToNearest) call.overlap();
      if (which & 1) call.master = withWeights(call.master);
      if (which & 2) call.slave = withWeights(call.slave);
      call.expectMet();
    }
}

// The parameter is uneven along a rational arc, and a meridian ends where the parallels are points.
TEST(SurfaceAlign, RingsAndMeridians) {
  const double centre[3] = {};
  const OwnedSurface ring = copyOnUnitSquare(cylinder(100, 2 * kPi, 50));
  OwnedSurface sphere = copyOnUnitSquare(OwnedSurface(nq_srf_sph(centre, 100, nullptr))), rest;
  nq_srf_div(0.5, 0, sphere.address(), rest.address());
  setDomain(sphere, {}, {});
  for (int mode : {kToEdge, kToEdgeByParameter})
    for (const nq_surface* master : {ring.get(), sphere.get()}) {
      SCOPED_TRACE(testing::Message() << "mode " << mode << " sphere " << (master == sphere));
      Call call;
      call.mode = mode;
      call.master = copyOf(master);
      call.distTol *= 10;
      call.angleTol *= 20;
      const Vec ahead = master == sphere ? Vec(0, -30, 0) : Vec(0, 0, 30);
      call.slave = surfaceLike(
          [&](double u, double v) { return at(master, u, 1) + v * ahead + Vec(0.3, 0.2, 0.4 * u); },
          5, 6, 2);
      call.expectMet(20);
    }
}

// Given derivatives at the ends would cost twice the distance.
TEST(SurfaceAlign, EndsAreFreeWhereTheKnotsSuffice) {
  Call call;
  call.mode = kToEdgeByParameter;
  call.distTol = 0.05;
  call.angleTol = 0.02;
  call.slave = hillSlave(3, 2);
  ASSERT_EQ(call.run(), kAligned);
  EXPECT_EQ(call.slave->nsu, 2);
  EXPECT_LT(measureJoint(call.master, call.slave)[0], 0.01);
}

// Between the two arcs of the ring the edge's second derivative jumps.
TEST(SurfaceAlign, PartOfARingByParameter) {
  Call call;
  call.master = copyOnUnitSquare(cylinder(18, 3.1, 20));
  call.mode = kToEdgeByParameter;
  call.stretch = {0.2, 0.7};
  call.slave = surfaceLike(
      [&](double u, double v) {
        return at(call.master, call.stretch.at(u), 1) + v * Vec(0, 1, 9) + Vec(0.1, 0.05, 0.1 * u);
      },
      5, 7, 2);
  call.distTol *= 3;
  call.angleTol *= 20;
  call.expectMet(20);
}

// Two neighbours in a plane ring, whose common edge waves more than the slave's knots can follow,
// or whose ends follow the master, with arms that may be short in the middle.
TEST(SurfaceAlign, AligningAgainByParameterMovesNothing) {
  const struct {
    double turn, waves;
    int masterSpans, slaveSpans;
    double slide;  // of the slave's edge along the master's, at most
    int armLensLocked, ends;
    int slaveDegree = 3;
    double waist = 0;
  } cases[] = {{0.25, 1, 8, 6, 0.3, 0, kFreeEnd},
               {0.1, 2, 12, 8, HUGE_VAL, 0, kFreeEnd},
               {0.02, 2, 12, 8, HUGE_VAL, 1, kFreeEnd},
               {0.2, 0, 8, 3, HUGE_VAL, 0, kFollowParameterLine},
               {0.33, 0, 12, 1, HUGE_VAL, 0, kFollowParameterLine, 5, 7},
               {0.4, 0, 12, 2, HUGE_VAL, 0, kFollowParameterLine, 5, 7}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.turn);
    const auto from30To = [&](double radius, double waist = 0) {
      return [=](double u, double v) {
        const double angle = 2 * kPi * c.turn * u;
        const double r =
            std::lerp(30 + std::sin(2 * kPi * c.waves * u), radius - 4 * waist * u * (1 - u), v);
        return Vec(r * std::cos(angle), r * std::sin(angle), 0);
      };
    };
    Call call;
    call.master = surfaceLike(from30To(22), 3, c.masterSpans, 3);
    call.masterEdge = 0;
    call.slave = surfaceLike(from30To(38, c.waist), c.slaveDegree, c.slaveSpans, 3);
    call.mode = kToEdgeByParameter;
    call.careful = 1;
    call.continuity = 3;
    call.distTol = 0.01;
    call.options.armLensLocked = c.armLensLocked;
    call.ends[0] = call.ends[1] = c.ends;
    ASSERT_EQ(call.run(), kAligned);
    EXPECT_LT(call.distance, call.distTol);
    EXPECT_LT(largestAlong(
                  [&](double u) { return distance(at(call.slave, u, 0), at(call.master, u, 0)); }),
              c.slide);

    const OwnedSurface first = copyOf(call.slave);
    for (int again = 0; again < 10; ++again) ASSERT_EQ(call.run(), kAligned);
    EXPECT_LT(largestOver([&](double u, double v) {
                return distance(at(call.slave, u, v), at(first, u, v));
              }),
              1e-9);
  }
}

// The slave's few knots leave much of the third order, however far its row would go for the rest.
TEST(SurfaceAlign, AligningAgainToARoundEdgeMovesNothing) {
  const auto bead = [](double u, double v) {
    const double turn = kPi * u, steepness = kPi / 2 * v, r = 32 + 10 * std::sin(steepness);
    return Vec(r * std::cos(turn), r * std::sin(turn), 10 * std::cos(steepness));
  };
  const auto lid = [](double u, double v) {
    const double turn = kPi * u, r = 32 - 30 * v;
    return Vec(r * std::cos(turn), r * std::sin(turn), 10 + 3 * v + 10 * v * v);
  };
  Call call;
  call.master = surfaceLike(bead, 5, 8, 2);
  call.masterEdge = 0;
  call.slave = surfaceLike(lid, 3, 2, 1);
  call.careful = 1;
  call.continuity = 3;
  call.distTol = call.angleTol = 0.01;
  ASSERT_EQ(call.run(), kAligned);
  const auto first = pointsOf(call.slave);
  ASSERT_EQ(call.run(), kAligned);
  EXPECT_EQ(pointsOf(call.slave), first);
}

// The slave's few knots leave more of its shape along the master to wish for than its curvature.
TEST(SurfaceAlign, ATangentSlaveGetsTheMastersCurvature) {
  const auto round = [](double height, double flare) {
    return [=](double u, double v) {
      const double angle = 2 * kPi * u, r = 40 + flare * v;
      return Vec(r * std::cos(angle), r * std::sin(angle), height + 2 * std::cos(3 * v) + 30 * v);
    };
  };
  Call call;
  call.master = surfaceLike(round(0, 0), 5, 8, 2);
  call.slave = surfaceLike(round(28 + 2 * std::cos(3.0), 24), 3, 3, 2);
  call.careful = 1;
  call.ends[0] = call.ends[1] = kFollowParameterLine;
  for (int continuity : {1, 2}) {
    call.continuity = continuity;
    ASSERT_EQ(call.run(), kAligned);
  }
  EXPECT_LT(measureJoint(call.master, call.slave)[2], kTolerance[2]);
}

// By less than what the slave's few knots leave of its place and tangent.
TEST(SurfaceAlign, ASlaveFollowsWhereOnlyItsMastersCurvatureChanges) {
  const auto cone = [](double from, double width, double bulge) {
    return [=](double u, double v) {
      const double angle = 0.6 * kPi * u, r = from + width * v;
      return Vec(r * std::cos(angle), r * std::sin(angle), 0.3 * r + bulge * (1 - v) * (1 - v));
    };
  };
  Call call;
  call.slave = surfaceLike(cone(70, 20, 4), 3, 1, 2);
  call.mode = kToEdgeByParameter;
  call.careful = 1;
  for (double bulge : {0.0, 0.1}) {
    call.master = surfaceLike(cone(30, 40, bulge), 5, 8, 2);
    ASSERT_EQ(call.run(), kAligned);
    EXPECT_LT(measureJoint(call.master, call.slave)[2], 0.5 * kTolerance[2]) << bulge;
  }
}

// As in a file that counts in metres; the gap is less than the kernel's tolerance.
TEST(SurfaceAlign, MeetsTheMasterOfATinyPart) {
  const auto tiny = [](double from, double height) {
    return [=](double u, double v) { return 1e-5 * (hill(u, from + v / 2) + Vec(0, 0, height)); };
  };
  Call call;
  call.master = surfaceLike(tiny(0.5, 0), 4, 3, 2);
  call.slave = surfaceLike(tiny(1, 0.5), 5, 6, 2);
  call.continuity = 0;
  ASSERT_EQ(call.run(), kAligned);
  EXPECT_LT(call.distance, 1e-8);
}

TEST(SurfaceAlign, DirectionMeetsARoundMasterSteeply) {
  Call call;
  call.master = copyOnUnitSquare(cylinder(100, kPi, 50));
  call.slave = surfaceLike(
      [](double u, double v) {
        const double angle = kPi * (0.1 + 0.8 * u), r = 100.5 + 36 * v;
        return Vec(r * std::cos(angle), r * std::sin(angle), 15 + 15 * u + 72 * v);
      },
      3, 6, 2);
  call.mode = kAlongDirection;
  call.direction = {0, 1, 0};
  call.distTol *= 3;
  call.angleTol *= 20;
  call.expectMet(20);
}

TEST(SurfaceAlign, SmallPartsHaveFineTolerances) {
  for (int mode : {kToEdge, kToEdgeByParameter}) {
    SCOPED_TRACE(mode);
    Call call;
    call.mode = mode;
    for (nq_surface* surface : {call.master.get(), call.slave.get()})
      nq_scale(surface, Triple(), 0.01);
    call.distTol = 2 * NQ_tol_dist;
    call.angleTol = 2e-5;
    ASSERT_EQ(call.run(), kAligned);
    const Joint joint = measureJoint(call.master, call.slave, 0, 1e-3);
    EXPECT_LT(joint[0], call.distTol);
    EXPECT_LT(joint[1], call.angleTol);
  }
}

TEST(SurfaceAlign, ReportsWhatOneRoundLeaves) {
  for (int mode : {kToNearest, kAlongDirection, kToEdge, kToEdgeByParameter, kToFittedCurve}) {
    SCOPED_TRACE(mode);
    Call call;
    call.slave = hillSlave(3, 1);
    call.mode = mode;
    call.careful = 0;
    if (mode < kToEdge || mode >= kToCurve) call.overlap();
    ASSERT_EQ(call.run(), kAligned);
    const Joint joint = measureJoint(call.master, call.slave);
    EXPECT_EQ(call.slave->nsu, 1);
    EXPECT_GT(joint[0], kTolerance[0]);
    EXPECT_LT(joint[0], 0.3);
    EXPECT_NEAR(call.distance, joint[0], 0.02 * joint[0]);
    EXPECT_NEAR(call.angle, joint[1], 0.02 * joint[1]);
  }
}

TEST(SurfaceAlign, MixedModes) {
  for (int mode : {kToNearest, kAlongDirection, kToEdge, kToCurve})
    for (double fraction : {0.5, 1.0}) {
      SCOPED_TRACE(testing::Message() << "mode " << mode << " fraction " << fraction);
      Call call;
      call.mode = mode;
      call.fraction = fraction;
      if (mode != kToEdge) call.overlap();
      call.expectMet();
    }
}

TEST(SurfaceAlign, SecondStageMovesOnlyAlongItsDirections) {
  for (int twoStage : {1, 2}) {
    SCOPED_TRACE(twoStage);
    Call call;
    call.mode = kToEdgeByParameter;
    call.slave = hillSlave(4, 12);
    call.twoStage = twoStage;
    call.continuity = 3;
    call.careful = 1;
    const OwnedSurface before = copyOf(call.slave);
    call.expectMet(10);
    for (int depth = 1; depth <= 3; ++depth) {
      const Vec old = rowPoints(before, depth)[7], uv = footOn(before, old);
      const Vec way = unit(rowPoints(call.slave, depth)[7] - old);
      EXPECT_LT(
          cross(way, twoStage == 1 ? unit(call.direction) : normalAt(before, uv.x, uv.y)).length(),
          twoStage == 2 && depth == 3 ? 0.05 : 1e-6);
    }
  }
}

TEST(SurfaceAlign, ContactCurveLiesUnderTheEdge) {
  for (int mode : {kToNearest, kAlongDirection})
    for (int byFit : {0, 1}) {
      Call call;
      call.overlap();
      call.mode = mode;
      call.options.contactByFit = byFit;
      ASSERT_EQ(call.run(), kAligned);
      const OwnedSpline edge = weightedRow(call.slave, 0, 0);
      const auto image = [&](double t) {
        const Vec uv = pointAt(call.contact.get(), t);
        return pointAt(call.master, uv.x, uv.y);
      };
      EXPECT_LT(largestAlong([&](double t) { return distanceTo(edge, image(t)); }), 3e-3);
      EXPECT_LT(distance(image(0), at(edge, 0)), 3e-3);
    }
}

TEST(SurfaceAlign, EndConditionsSteerTheSides) {
  const auto sideOf = [](const Call& call) { return unit(call.arm(1)); };
  Call free;
  const Vec own = sideOf(free), parameterLine = unit(evaluate(free.master, 1, 1, 1).Sv);
  const Vec normal = normalAt(free.master, 1, 1);
  free.expectMet();
  EXPECT_LT(distance(sideOf(free), unit(across(own, normal))), 0.01);
  EXPECT_GT(distance(sideOf(free), parameterLine), 0.05);

  for (int condition : {kFollowParameterLine, kFollowBoundary})
    for (int armScale : {0, 1}) {
      SCOPED_TRACE(testing::Message() << condition << " " << armScale);
      Call call;
      const krNQ::Owned<nq_face> face(nq_face_srf(nq_srf_copy(call.master)));
      face->rev = 1;
      call.face = face;
      call.ends[0] = call.ends[1] = condition;
      call.armScale = armScale;
      call.expectMet();
      EXPECT_LT(distance(sideOf(call), parameterLine), 1e-6);
      EXPECT_EQ(call.ends[0], condition == kFollowBoundary ? kFollowBoundaryFully : condition);
    }

  Call turned;
  turned.options.endAngleOn[1] = 1;
  turned.options.endAngle[1] = 10;
  turned.expectMet();
  EXPECT_NEAR(std::acos(sideOf(turned) * sideOf(free)), 10 * kPi / 180, 0.01);
}

TEST(SurfaceAlign, BoundaryOfASkewedFaceIsFollowed) {
  Call call;
  call.overlap();
  call.mode = kToCurve;
  call.uvCurve = uvLine(0, 0.7, 1, 0.8);
  call.ends[0] = call.ends[1] = kFollowBoundary;
  call.expectMet();
  EXPECT_LT(distance(unit(call.arm(1)), unit(evaluate(call.master, 1, 0.8, 1).Sv)), 1e-6);
}

TEST(SurfaceAlign, ArmsGetTheirLengths) {
  for (int isLength : {0, 1}) {
    Call call;
    call.options = {
        .tanArmMode = 1, .tanArmLenIsAbs = isLength, .kArmMode = 2, .kArmLen = {13, 15}};
    call.options.tanArmLen[0] = isLength ? 5 : 1.5;
    call.options.tanArmLen[1] = isLength ? 6 : 1.5;
    const OwnedSurface before = copyOf(call.slave);
    const double middle = call.arm(0.5).length();
    call.expectMet();
    for (int end : {0, 1}) {
      const double unit = isLength ? 1 : zs_srf_align_srf_get_tan_CV_armLen(before, 0, end);
      EXPECT_NEAR(zs_srf_align_srf_get_tan_CV_armLen(call.slave, 0, end),
                  unit * call.options.tanArmLen[end], 1e-6);
      EXPECT_NEAR(zs_srf_align_srf_get_k_CV_armLen(call.slave, 0, end), call.options.kArmLen[end],
                  0.01);
    }
    if (!isLength) {
      EXPECT_NEAR(call.arm(0.5).length(), 1.5 * middle, 0.01 * middle);
    }
  }
}

TEST(SurfaceAlign, ArmsFollowALaw) {
  Call call;
  const OwnedSpline law = curveLike([](double t) { return Vec(3 + 2 * t, 0, 0); }, 1, 1);
  call.options = {.tanArmMode = 2, .tanArmLens = law, .kArmMode = 1};
  call.careful = 1;
  call.expectMet(10);
  const ControlNet net(call.slave);
  EXPECT_NEAR(columnOf(net, 5).tangentLength(), 4, 1e-3);
}

TEST(SurfaceAlign, CurvatureOptions) {
  Call call;
  call.options.kNFactor = 0;
  call.options.kSideFactor = 2;
  call.options.endSideOn[1] = 1;
  call.options.endSideFactor[1] = 0.01;
  ASSERT_EQ(call.run(), kAligned);
  const SurfacePoint corner = evaluate(call.slave, 1, 0, 2);
  const Vec curvature = corner.Svv / (corner.Sv * corner.Sv);
  EXPECT_NEAR(curvature * normalAt(call.master, 1, 1), 0, 1e-6);
  EXPECT_NEAR(curvature * unit(across(corner.Su, unit(corner.Sv))), 0.02, 1e-5);
}

TEST(SurfaceAlign, LockedArmsEndInAPlane) {
  Call call;
  call.master = surfaceLike(plane);
  call.slave = surfaceLike([](double u, double v) {
    return Vec(100 * u, 81 + v * (30 + 9 * std::sin(kPi * u)), 2 * v);
  });
  call.options.armLensLocked = 1;
  call.expectMet();
  for (int depth : {1, 2})
    EXPECT_NEAR(rowPoints(call.slave, depth)[3].y, rowPoints(call.slave, depth)[0].y, 1e-3);
}

// A slave that begins on the seam of a closed master leads on from there, whatever is said of it.
TEST(SurfaceAlign, AMasterGoesOnOverItsSeam) {
  const struct {
    const char* name;
    double size;
    int form;
  } cases[] = {{"marked as closed", 1, 1}, {"marked as open", 1, 0}, {"very large", 1e5, 1}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const double radius = 20 * c.size;
    Call call;
    call.master = copyOnUnitSquare(cylinder(radius, 2 * kPi, 2 * radius));
    call.master->formu = c.form;
    call.slave = surfaceLike(
        [&](double u, double v) { return Vec(radius, v * radius, (u + 0.5) * radius); }, 3, 2, 1);
    call.mode = kToNearest;
    call.continuity = 1;
    call.careful = 1;
    ASSERT_EQ(call.run(), kAligned);
    EXPECT_GT(call.arm(0.5).y, 0);
  }
}

TEST(SurfaceAlign, ContactCurveDoesNotRunRoundAClosedMaster) {
  Call call;
  call.master = cylinder(50, 2 * kPi, 40);
  call.slave = surfaceLike([](double u, double v) {
    return Vec(51 * std::cos(u - 1), 51 * std::sin(u - 1), 20 + 30 * v);  // ends on the seam
  });
  call.mode = kToNearest;
  call.continuity = 0;
  call.expectMet();
  ASSERT_TRUE(call.contact);
  const auto away = [&](double t) {
    const Vec uv = pointAt(call.contact.get(), t);
    return distanceTo(call.slave, pointAt(call.master, uv.x, uv.y));
  };
  EXPECT_LT(largestAlong(away), 3e-3);
}

TEST(SurfaceAlign, RowsBehindAreBlended) {
  for (int continuity : {1, 3}) {
    Call call;
    call.continuity = continuity;
    call.careful = 1;
    call.options = {.blendOn = 1, .blendRows = 1, .blendPower = 1};
    const OwnedSurface before = copyOf(call.slave);
    ASSERT_EQ(call.run(), kAligned);
    const auto way = [&](int depth) {
      return rowPoints(call.slave, depth)[4] - rowPoints(before, depth)[4];
    };
    EXPECT_LT(distance(way(continuity + 1), way(continuity) / 2), 1e-9);
    EXPECT_LT(way(continuity + 2).length(), 1e-9);
    EXPECT_EQ(call.options.blendOn, 1);
  }
}

TEST(SurfaceAlign, KeepsTheEdgeOfAFitSurface) {
  Call first, second;
  first.mode = kToEdgeByParameter;
  first.careful = second.careful = 1;
  second.distTol = 0.01;
  ASSERT_EQ(first.run(), kAligned);
  second.options.fitSrf = first.slave;
  second.expectMet(10);
  EXPECT_LT(zs_srf_measure_CV_movment(first.slave, second.slave, 0, 0), 1e-12);
  EXPECT_EQ(second.options.fitSrfCopy, nullptr);
}

TEST(SurfaceAlign, RetriesWhenTheSlaveStandsAtRightAngles) {
  Call call;
  call.master = surfaceLike(plane);
  call.slave = surfaceLike([](double u, double v) { return Vec(100 * u, 80, 30 * v); });
  call.expectMet();
  EXPECT_GT(call.arm(0.5).y, 29);
}

TEST(SurfaceAlign, WallsThatLeanOverTheMasterLeaveItAllTheSame) {
  const double leans[][2] = {{-1, -1}, {-3, 1}, {0, 0}};  // at both ends, in degrees outwards
  for (const auto& lean : leans)
    for (int mode : {kToNearest, kToEdge, kToCurve, kToFittedCurve})
      for (int end : {kFreeEnd, kFollowParameterLine}) {
        SCOPED_TRACE(testing::Message() << lean[0] << " mode " << mode << " end " << end);
        Call call;
        call.master = surfaceLike(plane);
        call.slave = surfaceLike([&](double u, double v) {
          const double angle = std::lerp(lean[0], lean[1], u) * kPi / 180;
          return Vec(100 * (1 - u), 80 + 30 * v * std::sin(angle), 30 * v * std::cos(angle));
        });
        call.mode = mode;
        call.uvCurve = uvLine(1, 1, 0, 1);
        if (mode == kToEdge) call.stretch = {1, 0};
        call.ends[0] = call.ends[1] = end;
        call.expectMet();
        EXPECT_LT(largestAlong([&](double u) { return distance(unit(call.arm(u)), Vec(0, 1, 0)); }),
                  1e-3);
      }

  Call pushed;  // over the master
  pushed.master = surfaceLike(plane);
  pushed.slave = surfaceLike([](double u, double v) { return Vec(100 * u, 80, 30 * v); });
  pushed.twoStage = 1;
  pushed.direction = {0, -1, -1};
  ASSERT_EQ(pushed.run(), kAligned);
  EXPECT_EQ(pushed.angle, 1);
}

// Where a side of the slave runs into the edge, its arm can't tell to which side the slave leans.
TEST(SurfaceAlign, SidesThatRunIntoTheEdgeKeepTheirDirection) {
  Call call;
  call.master = surfaceLike(plane);
  call.slave = surfaceLike(
      [](double u, double v) {
        return Vec(100 * u + 20 * v * (1 - 2 * u), 80 + 30 * u * (1 - u) * v, u * (1 - u) * v);
      },
      5, 3, 2);
  call.mode = kToNearest;
  call.continuity = 1;
  const Vec arm = call.arm(0.1);
  ASSERT_EQ(call.run(), kAligned);
  EXPECT_LT(call.angle, 1e-3);
  EXPECT_LT(distance(unit(call.arm(0.1)), unit(Vec(arm.x, arm.y, 0))), 0.01);
}

TEST(SurfaceAlign, NoSlaveIsThrownOut) {
  const SurfaceFunction finelyRounded = [](double u, double v) {
    return Vec(100 * u, 80 + 0.05 * std::sin(v), 0.05 - 0.05 * std::cos(v));
  };
  const SurfaceFunction flat = [](double u, double v) { return Vec(100 * u, 80 + 30 * v, 0); };
  const SurfaceFunction cornerInEdge = [](double u, double v) {
    return Vec(100 * u + 30 * v * (1 - u), 80, 30 * (u * v + std::max(v - 0.2, 0.0)));
  };
  const SurfaceFunction tilted = [](double u, double v) {
    return Vec(100 * u, 80 + 30 * v, 9 * v);
  };
  const struct {
    const char* name;
    SurfaceFunction master, slave;
    int mode, result;
  } cases[] = {
      {"beside a sharp bend", finelyRounded, flat, kToEdge, kAligned},
      {"a side that runs into the edge", plane, cornerInEdge, kToNearest, kAligned},
      {"along a direction that hardly leads there", plane, tilted, kAlongDirection, kNoFit},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Call call;
    call.master = surfaceLike(c.master);
    call.slave = surfaceLike(c.slave);
    call.careful = 1;
    call.mode = c.mode;
    call.direction = {0, 1, 1e-4};
    const auto before = pointsOf(call.slave);
    ASSERT_EQ(call.run(), c.result);
    for (const Vec& point : pointsOf(call.slave)) EXPECT_LT(distance(point, Vec(50, 80, 0)), 150);
    if (c.result == kAligned) {
      EXPECT_LT(call.angle, 0.01);
    } else {
      EXPECT_EQ(pointsOf(call.slave), before);
    }
  }
}

// Longer arms would run into each other, or leave a small round far behind its radius.
TEST(SurfaceAlign, ArmsEndBeforeTheyMeetAndWithinTheRadius) {
  const SurfaceFunction pipe = [](double u, double v) {
    return Vec(2 * std::cos(kPi * u), 2 * std::sin(kPi * u), 10 * v);
  };
  for (int continuity = 1; continuity <= 3; ++continuity)
    for (int mode : {kToNearest, kToCurve}) {
      SCOPED_TRACE(testing::Message() << "pipe, mode " << mode << " G" << continuity);
      Call call;
      call.master =
          surfaceLike([](double u, double v) { return Vec(20 * u - 10, 20 * v - 10, 0); }, 1, 1, 1);
      call.slave = surfaceLike(pipe, 5, 4, 1);
      const OwnedSpline place =
          curveLike([&](double u) { return (pipe(u, 0) + Vec(10, 10, 0)) / 20; }, 5, 4);
      nq_bs_dim_down(place, 2);
      call.uvCurve.reset(nq_crv_bs(nq_bs_copy(place)));
      call.mode = mode;
      call.continuity = continuity;
      call.careful = 1;
      ASSERT_EQ(call.run(), kAligned);
      const double least =
          -largestOver([&](double u, double v) { return -at(call.slave, u, v).y; });
      EXPECT_GT(least, -0.1);  // on its side of the axis, but for the ends
    }

  for (double radius : {1.0, 3.0})
    for (int continuity : {2, 3}) {
      SCOPED_TRACE(testing::Message() << "round of " << radius << " G" << continuity);
      Call call;
      call.master = surfaceLike(
          [&](double u, double v) {
            const double angle = 1.5 * (v - 1);
            return Vec(100 * u, radius * std::sin(angle), radius - radius * std::cos(angle));
          },
          5, 1, 4);
      call.slave = surfaceLike([](double u, double v) { return Vec(100 * u, 20 * v, 0); }, 3, 1, 1);
      call.continuity = continuity;
      call.careful = 1;
      ASSERT_EQ(call.run(), kAligned);
      EXPECT_LT(largestOver([&](double u, double v) { return std::abs(at(call.slave, u, v).z); }),
                radius);
      EXPECT_LT(measureJoint(call.master, call.slave, 0, 0.01 * radius)[2], 0.01);
    }
}

TEST(SurfaceAlign, ArmsOfOppositeSidesOfASlotEndBeforeTheyMeet) {
  constexpr double kHalfWidth = 5;
  const auto side = [](double u) { return kHalfWidth * std::sin(2 * kPi * u); };
  for (int continuity = 1; continuity <= 3; ++continuity) {
    SCOPED_TRACE(continuity);
    Call call;
    call.master =
        surfaceLike([](double u, double v) { return Vec(80 * u - 40, 80 * v - 40, 0); }, 1, 1, 1);
    call.slave = surfaceLike(
        [&](double u, double v) { return Vec(20 * std::cos(2 * kPi * u), side(u), 60 * v); }, 5, 24,
        1);
    call.mode = kToNearest;
    call.continuity = continuity;
    call.careful = 1;
    ASSERT_EQ(call.run(), kAligned);
    EXPECT_LT(largestOver([&](double u, double v) {
                const double y = at(call.slave, u, v).y;
                return std::abs(side(u)) < kHalfWidth / 2 ? 0 : side(u) < 0 ? y : -y;
              }),
              0.1);
  }
}

// The second order makes this slave larger, which doesn't let the third throw it farther out.
TEST(SurfaceAlign, AThirdOrderThatLeadsFarOutIsLeftAway) {
  Call call;
  call.master = surfaceLike([](double u, double v) {
    return Vec(100 * u, 80 + 4 * std::sin(v - 1), 4 - 4 * std::cos(v - 1));
  });
  call.slave =
      surfaceLike([](double u, double v) { return Vec(100 * u, 80 + 100 * v, 0); }, 3, 4, 1);
  call.careful = 1;
  call.continuity = 3;
  ASSERT_EQ(call.run(), kAligned);
  EXPECT_LT(measureJoint(call.master, call.slave)[2], 0.01);
  for (const Vec& point : pointsOf(call.slave)) EXPECT_LT(distance(point, Vec(50, 80, 0)), 400);
}

TEST(SurfaceAlign, TheTipOfAThreeSidedSlaveStaysATip) {
  Call call;
  call.slave = surfaceLike(
      [](double u, double v) { return hill(u, 1) + Vec(0, 50 * u * v, 5 * u * v * v); }, 4, 3, 2);
  call.expectMet(10);
  EXPECT_LT(distance(at(call.slave, 0, 1), at(call.slave, 0, 0)), 1e-9);
}

// The tip's arms are only rounding errors there.
TEST(SurfaceAlign, HalvesOfAnEighthOfABallFarFromTheOrigin) {
  const Vec centre(5000, -5000, 1667);
  for (double scale : {1.0, 10.0})
    for (int mode : {kToEdge, kToEdgeByParameter, kRefitThenToEdge}) {
      SCOPED_TRACE(testing::Message() << "mode " << mode << " scale " << scale);
      Call call;
      call.mode = mode;
      call.master = copyOnUnitSquare(OwnedSurface(nq_srf_sph(Triple(scale * centre), 10, nullptr)));
      OwnedSurface below, others, part;
      nq_srf_div(0.5, 1, call.master.address(), below.address());
      nq_srf_div(0.25, 0, call.master.address(), others.address());
      nq_srf_div(0.125, 0, call.master.address(), part.address());
      call.slave = std::move(part);
      for (nq_surface* half : {call.master.get(), call.slave.get()}) setDomain(half, {}, {});
      for (int dir : {0, 1}) nq_srf_deg_up(call.slave, dir);
      nq_translate(call.slave, Triple({0.1, 0, 0}));
      ASSERT_EQ(call.run(), kAligned);
      EXPECT_LT(call.distance, kTolerance[0]);
      EXPECT_LT(call.angle, 10 * kTolerance[1]);
    }
}

TEST(SurfaceAlign, RefitKeepsWhatIsRound) {
  const double centre[3] = {};
  const struct {
    const char* name;
    OwnedSurface surface;
    int edge;
  } shapes[] = {
      {"tube", copyOnUnitSquare(cylinder(10, 2.6, 20)), 0},
      {"pole of a sphere", copyOnUnitSquare(OwnedSurface(nq_srf_sph(centre, 10, nullptr))), 1},
  };
  for (const auto& shape : shapes)
    for (int raised = 0; raised < 3; ++raised) {  // neither, the slave, the master
      SCOPED_TRACE(testing::Message() << shape.name << " " << raised);
      Call call;
      call.mode = kRefitOnly;
      call.edge = call.masterEdge = shape.edge;
      call.master = copyOf(shape.surface);
      call.slave = copyOf(shape.surface);
      if (raised > 0) {
        nq_surface* other = raised == 1 ? call.slave : call.master;
        nq_srf_deg_up(other, shape.edge);
        nq_srf_add_knu(0.3, 1, other, NQ_tol_knot);
        nq_srf_add_knv(0.3, 1, other, NQ_tol_knot);
      }
      ASSERT_EQ(call.run(), kAligned);
      EXPECT_LT(gap(call.slave, shape.surface), 1e-6);
      for (nq_surface* surface : {call.slave.get(), call.master.get()})
        zs_srf_map_edgeNo_to_edge0(shape.edge, surface);
      EXPECT_TRUE(sameLayout(call.slave, call.master, 0));
    }
}

// A bunched parameter would need more knots to become that of the edge, and a nearly even one has
// nothing to gain.
TEST(SurfaceAlign, RefitLeavesASlaveThatHasTheKnots) {
  for (double bunched : {1.0, 3e-4}) {
    Call call;
    call.mode = kRefitOnly;
    call.master = surfaceLike(hill, 3, 1, 1);
    call.slave = surfaceLike(
        [&](double u, double v) { return hill(std::lerp(u, u * u, bunched), 1 + v / 2); }, 3, 1, 1);
    const auto points = pointsOf(call.slave);
    EXPECT_EQ(call.run(), kAligned);
    EXPECT_EQ(pointsOf(call.slave), points) << bunched;
  }
}

TEST(SurfaceAlign, RefitTakesTheMastersKnotsOrRefuses) {
  Call call;
  call.mode = kRefitOnly;
  const OwnedSurface before = copyOf(call.slave);
  ASSERT_EQ(call.run(), kAligned);
  EXPECT_TRUE(sameLayout(call.slave, call.master, 0));
  EXPECT_LT(gap(call.slave, before), 0.05);

  call.master = surfaceLike(plane, 1, 1, 1);
  const auto points = pointsOf(call.slave);
  EXPECT_EQ(call.run(), kNoFit);
  EXPECT_EQ(pointsOf(call.slave), points);
}

TEST(SurfaceAlign, ContinuesTheMastersNetExactly) {
  const OwnedSurface master = cylinder(100, kPi / 2, 50), slave = cylinder(101, kPi / 2, 40);
  for (int raise = 0; raise < 2; ++raise) nq_srf_deg_up(slave, 1), nq_srf_deg_up(master, 1);
  nq_translate(slave, Triple({0, 0, 51}));
  double distance, angle;
  ASSERT_EQ(zs_srf_align_srf_master_CV(master, slave, 0, 2, 0, 0, 2, domainOf(master, 0).t0,
                                       domainOf(master, 0).t1, &distance, &angle),
            kAligned);
  const Joint joint = measureJoint(master, slave);
  for (int order = 0; order <= 2; ++order) EXPECT_LT(joint[order], 1e-8);
  EXPECT_NEAR(zs_srf_align_srf_get_tan_CV_armLen(slave, 0, 1), 40 / 3.0, 1e-9);
}

// Row 3 starts beside its place, and four points cannot follow what is left of that along the arc.
TEST(SurfaceAlign, ThirdOrderHoldsBetweenFewColumns) {
  Call call;
  call.master = copyOnUnitSquare(cylinder(100, kPi / 3, 50));
  call.slave = cylinder(100, kPi / 3, 10);
  for (int dir : {0, 1, 1, 1}) nq_srf_deg_up(call.slave, dir);
  nq_translate(call.slave, Triple({0.1, 0.3, 50}));
  call.continuity = 3;
  call.expectMet();
}

// Once turned down to the master, the slave's net is steep behind the three rows that meet it.
TEST(SurfaceAlign, ThirdOrderKeepsAWallInShape) {
  Call call;
  call.mode = kToEdgeByParameter;
  call.continuity = 3;
  call.slave = surfaceLike([](double u, double v) { return hill(u, 1) + v * Vec(0, 15, 30); }, 5);
  const OwnedSurface before = copyOf(call.slave);
  const auto moved = [&](const nq_surface* from) {
    return largestOver(
        [&](double u, double v) { return distance(at(call.slave, u, v), at(from, u, v)); });
  };
  call.expectMet(2);
  EXPECT_LT(moved(before), 20);
  const OwnedSurface first = copyOf(call.slave);
  call.expectMet(2);
  EXPECT_LT(moved(first), 0.01);
}

TEST(SurfaceAlign, BadInputChangesNothing) {
  const std::function<void(Call&)> spoilers[] = {
      [](Call& c) { c.master.reset(); },
      [](Call& c) { c.edge = 4; },
      [](Call& c) { c.masterEdge = -1; },
      [](Call& c) { c.continuity = 4; },
      [](Call& c) { c.passCode = 0; },
      [](Call& c) { c.mode = kToCurve; },
      [](Call& c) { c.mode = kAlongDirection, c.direction = {}; },
      [](Call& c) { c.twoStage = 1, c.direction.x = NAN; },
      [](Call& c) {
        c.stretch = {0.5, 0.5};
      },
      [](Call& c) {
        c.stretch = {2, 3};
      },
      [](Call& c) { c.stretch.t1 = NAN; },
      [](Call& c) { c.distTol = NAN; },
      [](Call& c) { c.fraction = HUGE_VAL; },
      [](Call& c) { c.options.tanArmMode = 2; },
      [](Call& c) { c.options.kNFactor = NAN; },
      [](Call& c) { c.master->first->crd[1] = NAN; },
  };
  for (const auto& spoil : spoilers) {
    Call call;
    const auto before = pointsOf(call.slave);
    spoil(call);
    EXPECT_EQ(call.run(), kInvalidInput) << &spoil - spoilers;
    EXPECT_EQ(pointsOf(call.slave), before);
  }
  for (int mode : {kToNearest, kAlongDirection}) {  // the slave lies beside the master
    Call call;
    call.mode = mode;
    const auto before = pointsOf(call.slave);
    EXPECT_EQ(call.run(), kNoMasterPoint);
    EXPECT_EQ(pointsOf(call.slave), before);
  }
}

}  // namespace
}  // namespace surfalign::test
