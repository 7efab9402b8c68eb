#include "modeldefn/toponet/TestSolids.h"
#include "modeldefn/toponet/build/Extrude.h"
#include "modeldefn/toponet/build/Revolve.h"
#include "modeldefn/toponet/convert/FromKernel.h"
#include "modeldefn/toponet/primitives/CurvedShapes.h"
#include "modeldefn/toponet/primitives/OpenShapes.h"
#include "modeldefn/toponet/repair/FaceEdits.h"
#include "modeldefn/toponet/surfaces/BoundarySurfaces.h"
#include "modeldefn/toponet/sweep/Rails.h"
#include "modeldefn/toponet/sweep/SquareProfileRail.h"
#include "modeldefn/toponet/sweep/SweepFace.h"

namespace krModeling::CNetTopo::test {
namespace {

// A straight wire of length 4, up from the vertex.
Edge addRail(Topology& t, Vertex foot, bool towardsFoot, bool againstCurve) {
  const Vertex head = t.allocVertex(foot.position() + Vector(0, 0, 4));
  const Edge rail = towardsFoot ? addLine(t, head, foot) : addLine(t, foot, head);
  if (againstCurve) setCurveWithEndPoints(t, rail, reversedCopy(rail.curve()), true);
  return rail;
}

TEST(Rails, SplitLeavesThePartFromTheStart) {
  for (int variant = 0; variant < 4; ++variant) {
    SCOPED_TRACE(variant);
    Topology t;
    const Vertex a = t.allocVertex({0, 0, 0}), b = t.allocVertex({1, 0, 0});
    const Edge first = addRail(t, a, variant & 1, variant & 2);
    const kr::Reference<Birail> rails = new Birail(first, a, addRail(t, b, false, false), b);
    EXPECT_EQ(rails->classifyPoint(tolerances(), 0.0001), Rail::AtStart);
    EXPECT_EQ(rails->classifyPoint(tolerances(), 1), Rail::AtEnd);
    EXPECT_FALSE(rails->asMonorail());
    EXPECT_TRUE(rails->contains(new Monorail(first, a)));
    rails->split(t, tolerances(), 1);
    EXPECT_EQ(t.numEdges(), 2);

    const kr::Reference<Birail> part = rails->split(t, tolerances(), 0.25)->asBirail();
    Point ends[2];
    Edge pieces[2];
    part->evaluate(1, ends);
    part->splitEdge(pieces);
    EXPECT_LT(distance(ends[0], Point(0, 0, 1)) + distance(ends[1], Point(1, 0, 1)), 1e-9);
    EXPECT_EQ(pieces[0], commonEdge(a, vertexAt(t, ends[0])));
    EXPECT_TRUE(fitsTogether(t));
  }
}

TEST(SquareProfileRail, BuildsAClosedBox) {
  Topology bent;
  SquareProfileRail(tolerances(), bent)
      .create(addCurve(bent, bezierCurve({{0, 0, 0}, {1, 0, 0}, {2, 1.5, 0}})));
  EXPECT_EQ(countsOf(bent), (std::array{8, 12, 6}));
  EXPECT_TRUE(vertexAt(bent, {0, 1, 0}) && vertexAt(bent, {0, 1, 1}) && vertexAt(bent, {0, 0, 1}));

  Topology t;
  SquareProfileRail(tolerances(), t).create(addCurve(t, lineCurve({1, 1, 1}, {3, 3, 2}), true));
  for (Face face = t.firstFace(); face; face = t.next(face)) setBoundarySurface(t, face);
  EXPECT_TRUE(enclosesSolid(t, 14, 3));
}

TEST(SweepFace, OneRailInEveryDirection) {
  for (int variant = 0; variant < 8; ++variant) {
    SCOPED_TRACE(variant);
    Topology t;
    const Face face = addPlate(t, {{0, 0, 0}, {3, 0, 0}, {0, 4, 0}});
    if (variant & 4) reverseFace(t, face);
    setCurveWithEndPoints(t, t.firstEdge(), reversedCopy(t.firstEdge().curve()), true);
    addRail(t, vertexAt(t, {3, 0, 0}), variant & 1, variant & 2);
    SweepFace sweep(tolerances(), t, face);
    ASSERT_EQ(sweep.numValidSweeps(), 1);
    Point end;
    nq_set_pt_soe_bs(sweep.sweepPoint(0, {1, 1, 0}).get(), 1, coordinates(end));
    EXPECT_LT(distance(end, Point(1, 1, 4)), 1e-6);

    const std::string before = describe(t);
    sweep.sweep(0, 0);
    sweep.sweep(1, 0.5);
    EXPECT_EQ(describe(t), before);
    sweep.sweep(0, 0.5);
    EXPECT_EQ(countsOf(t), (std::array{7, 10, 5}));
    EXPECT_TRUE(enclosesSolid(t, 12 + 24, 12));
  }
}

TEST(SweepFace, ASlitGetsNoWalls) {
  Topology t;
  const auto v = addVertices(
      t, {{0, 0, 0}, {4, 0, 0}, {4, 4, 0}, {0, 4, 0}, {1, 1, 0}, {1, 3, 0}, {3, 3, 0}, {3, 1, 0}});
  const Face frame =
      addLoop(t, t.allocFace(nullptr), {v[0], v[1], v[2], v[3], v[0], v[4], v[5], v[6], v[7], v[4]})
          .face();
  makePolygonFace(t, krLinear::Normal::zAxis, frame);
  addRail(t, v[1], false, false);
  SweepFace(tolerances(), t, frame).sweep(0, 0.25);
  EXPECT_EQ(t.numFaces(), 10);
  EXPECT_TRUE(enclosesSolid(t, 24 + 24, 12));
}

// At its pole a turned face has an edge without a curve, and one from the kernel none.
TEST(SweepFace, APieceOfATurnedFaceMayReachItsPole) {
  const SplineRef profiles[] = {
      lineCurve({3, 0, 0}, {0, 0, 6}), lineCurve({3, 0, 0}, {}),
      transformedCopy(circle({}, 3, kPi / 2), krLinear::AffineMatrix().rotateX(kPi / 2))};
  for (const SplineRef& profile : profiles)
    for (bool fromKernel : {false, true}) {
      SCOPED_TRACE(testing::Message() << &profile - profiles << " " << fromKernel);
      Topology t;
      Expansion side(kr::set<Entity>{addCurve(t, profile)});
      revolve(t, side, {Point::origin, krLinear::Normal::zAxis}, 2, tolerances());
      if (fromKernel) {
        const auto face = convertToNQFace(t.firstFace());
        t.deleteFace(t.firstFace());
        convertFromNQ(face, t);
      }
      Coedge rim = t.firstFace().firstLoop().firstCoedge();
      while (std::abs(rim.v1().position().z) > 1e-6) rim = rim.nextLoopCoedge();
      addRail(t, rim.v1(), false, false);
      const double area = measure(t).area;
      SweepFace(tolerances(), t, t.firstFace()).sweep(0, 0.5);
      EXPECT_TRUE(enclosesSolid(t, 2 * area + 2 * (3 + 3 + 6), 9 * 2));
    }
}

TEST(SweepFace, ADiscAndACurvedRail) {
  const auto t = built(Circle(tolerances(), Vector::zAxis, Point::origin));
  addRail(*t, t->firstVertex(), false, false);
  SweepFace sweep(tolerances(), *t, t->firstFace());
  EXPECT_EQ(sweep.numValidSweeps(), 2);
  sweep.sweep(1, 1);
  EXPECT_TRUE(enclosesSolid(*t, 4.5 * kPi, kPi));

  const auto bent = built(Square(tolerances(), Vector::zAxis, Point::origin));
  const Edge arc = bent->allocEdge(bent->firstVertex(), bent->allocVertex({-2, 0, 4}));
  setCurveWithEndPoints(*bent, arc, bezierCurve({{0, 0, 0}, {0, 0, 2}, {-2, 0, 4}}), false);
  SweepFace(tolerances(), *bent, bent->firstFace()).sweep(0, 0.8);
  orientOutwards(*bent);
  EXPECT_TRUE(fitsTogether(*bent, 1e-3));
  EXPECT_EQ(bent->numFaces(), 6);
  EXPECT_EQ(measure(*bent, 1e-3).openEdges, 0);
}

// The volume is the profile's area times the way of its centre, however it leans aside.
TEST(SweepFace, KeepsTheProfileThroughBendsAndCorners) {
  const auto bend = [](double radius, double radians) {  // from the origin up, and over to -x
    return transformedCopy(circle({-radius, 0, 0}, radius, radians),
                           krLinear::AffineMatrix().rotateX(kPi / 2));
  };
  const SplineRef corner = compactSpline(
      kernelCurve({lineCurve({}, {0, 0, 100}), lineCurve({0, 0, 100}, {100, 0, 100})}).get());
  const Point turn(0, 0, 20);
  const SplineRef frameCorner = compactSpline(
      kernelCurve({lineCurve({}, turn), lineCurve(turn, {10 * std::sqrt(3), 0, 10})}).get());
  const struct {
    const char* name;
    Face (*addProfile)(Topology&);
    SplineRef rail;
    int faces;
    double volume;
  } cases[] = {
      {"disc along a half circle",
       [](Topology& t) {
         const Edge rim = addCircle(t, {-1, 0, 0}, 1);
         const Face disc = t.allocLoop(t.allocFace(nullptr), rim, false).face();
         makePolygonFace(t, krLinear::Normal::zAxis, disc);
         return disc;
       },
       bend(5, kPi), 3, kPi * kPi * 4},
      {"leaning pentagon",
       [](Topology& t) {
         std::vector<Point> corners;
         for (int i = 0; i < 5; ++i) {
           const double x = std::cos(0.4 * kPi * i) - 1, y = std::sin(0.4 * kPi * i);
           corners.emplace_back(x, y * std::cos(0.3), y * std::sin(0.3));
         }
         const Face face = addPolygon(t, corners);
         makePolygonFace(t, {0, -std::sin(0.3), std::cos(0.3)}, face);
         return face;
       },
       bend(10, 1.5), 7, 2.5 * std::sin(0.4 * kPi) * std::cos(0.3) * 9 * 1.5},
      {"on the inner side of a corner",
       [](Topology& t) {
         return addPlate(t, {{0, 0, 0}, {10, 0, 0}, {10, 5, 0}, {0, 5, 0}});
       },
       corner, 6, 50 * 190},
      {"frame", [](Topology& t) { return addFrame(t); }, bend(10, 1), 10, 12 * 12},
      {"post round the mitred corner of a triangular frame",
       [](Topology& t) {
         std::vector<Point> corners;
         for (int i = 0; i < 6; ++i)
           corners.emplace_back(2 - 2 * std::cos(kPi / 3 * i), -2 * std::sin(kPi / 3 * i), 0);
         return addPlate(t, corners);
       },
       frameCorner, 8, 6 * std::sqrt(3) * (40 - 4 * std::sqrt(3))},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Topology t;
    const Face face = c.addProfile(t);
    const Vertex end = t.allocVertex(pointAt(*c.rail, domainOf(*c.rail).max));
    setCurveWithEndPoints(t, t.allocEdge(t.firstVertex(), end), c.rail, false);
    SweepFace(tolerances(), t, face).sweep(0, 1);
    orientOutwards(t);
    EXPECT_TRUE(fitsTogether(t, 1e-3));
    EXPECT_EQ(t.numFaces(), c.faces);
    EXPECT_TRUE(isAbout(measure(t, 1e-3).volume, c.volume)) << measure(t, 1e-3).volume;
    EXPECT_EQ(measure(t, 1e-3).openEdges, 0);
  }
}

TEST(SweepFace, ACurvedFaceEndsInItself) {
  Topology sheet;
  Expansion arc(kr::set<Entity>{addCurve(sheet, circle({}, 2, 2))});
  extrude(sheet, arc, {0, 0, 3}, tolerances());
  double volumes[2];
  for (bool swept : {false, true}) {
    Topology t;
    const Face face = t.allocFace(sheet.firstFace().surface());
    addLoopOnSurface(t, face, {{0.1, 0.1}, {0.9, 0.1}, {0.9, 0.6}, {0.5, 0.9}, {0.1, 0.6}});
    const Vector way(4, 4, 0);
    if (swept) {
      const Vertex foot = t.firstVertex();
      addLine(t, foot, t.allocVertex(foot.position() + way));
      SweepFace(tolerances(), t, face).sweep(0, 1);
    } else {
      Expansion all(kr::set<Entity>{face});
      extrude(t, all, way, tolerances());
    }
    orientOutwards(t);
    EXPECT_TRUE(fitsTogether(t, 2e-3));
    EXPECT_EQ(measure(t).openEdges, 0);
    volumes[swept] = measure(t).volume;
  }
  EXPECT_TRUE(isAbout(volumes[1], volumes[0])) << volumes[1] << " for " << volumes[0];
}

// The unit square, with walls on its first side that reach to these heights.
Face addSquareWithWalls(Topology& t, std::initializer_list<Vector> walls) {
  const Face face = addPlate(t, {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}});
  const Vertex a = t.firstVertex(), b = t.next(a);
  for (const Vector& up : walls) {
    const std::vector<Vertex> top = addVertices(t, {a.position() + up, b.position() + up});
    setBoundarySurface(t, addLoop(t, t.allocFace(nullptr), {b, a, top[0], top[1]}).face());
  }
  return face;
}

TEST(SweepFace, TwoRailsSplitTheFaceBetweenThem) {
  for (bool wallHasSurface : {true, false}) {
    Topology t;
    const Face face = addSquareWithWalls(t, {{0, 0, 4}}), wall = t.next(face);
    if (!wallHasSurface) t.setSurface(wall, nullptr);
    SweepFace sweep(tolerances(), t, face);
    ASSERT_EQ(sweep.numValidSweeps(), 1);
    sweep.sweep(0, 0.5);
    EXPECT_EQ(countsOf(t), (std::array{10, 15, 7}));
    EXPECT_TRUE(fitsTogether(t));
    EXPECT_TRUE(hasArea(t, wallHasSurface ? 12 : 8));
  }
  Topology t;
  SweepFace(tolerances(), t, addSquareWithWalls(t, {{0, 0, 4}})).sweep(0, 1);
  EXPECT_EQ(countsOf(t), (std::array{8, 12, 6}));
  EXPECT_TRUE(enclosesSolid(t, 2 + 16, 4));
}

// About z from the side of x on, rising by 1.5 each turn. The speed jumps where it ends within an
// arc.
SplineRef helix(const Point& start, double turns) {
  constexpr int kArcs = 24;  // a turn
  const double step = 2 * kPi / kArcs, radius = start.x, end = 2 * kPi * turns;
  const auto at = [&](double angle) {
    return start + Vector(radius * (std::cos(angle) - 1), radius * std::sin(angle),
                          1.5 * angle / (2 * kPi));
  };
  const auto along = [&](double angle) {
    return Vector(-radius * std::sin(angle), radius * std::cos(angle), 1.5 / (2 * kPi)) / 3;
  };
  kr::vector<SplineRef> arcs;
  for (int i = 0; i < kArcs * turns; ++i) {
    const double a = i * step, b = std::min(a + step, end);
    arcs.append(
        bezierCurve({at(a), at(a) + along(a) * (b - a), at(b) - along(b) * (b - a), at(b)}));
  }
  return compactSpline(kernelCurve(arcs).get());
}

TEST(SweepFace, AThreadBetweenTwoHelicesKeepsItsProfile) {
  constexpr double kTurns = 3.6, kArea = (1.3 + 0.2) / 2 * 0.92, kHole = 0.1 * 0.1 / 2;
  Topology t;
  const Face face = addPolygon(t, {{4.08, 0, 0}, {4.08, 0, 1.3}, {5, 0, 0.75}, {5, 0, 0.55}});
  addLoop(t, face, addVertices(t, {{4.5, 0, 0.6}, {4.6, 0, 0.6}, {4.5, 0, 0.7}}));
  makePolygonFace(t, krLinear::Normal::yAxis, face);
  const Vertex feet[] = {t.firstVertex(), t.next(t.firstVertex())};
  for (Vertex foot : feet) {
    const SplineRef rail = helix(foot.position(), kTurns);
    const Vertex end = t.allocVertex(pointAt(*rail, domainOf(*rail).max));
    setCurveWithEndPoints(t, t.allocEdge(foot, end), rail, false);
  }
  SweepFace(tolerances(), t, face).sweep(0, 1);
  orientOutwards(t);
  const double centre = 4.08 + 0.92 * (1.3 + 2 * 0.2) / (3 * (1.3 + 0.2));
  const auto thread = measure(t, 1e-3);
  EXPECT_EQ(thread.openEdges, 0);
  EXPECT_TRUE(isAbout(thread.volume, 2 * kPi * kTurns * (kArea * centre - kHole * (4.5 + 0.1 / 3))))
      << thread.volume;
}

// Halfway, its rails lean by 20 degrees, one forwards and one backwards.
TEST(SweepFace, ATwistedTroughKeepsItsWall) {
  constexpr double kWall = 0.1;
  Topology t;
  const auto corners =
      addVertices(t, {{-3, 0, 0}, {3, 0, 0}, {3 + kWall, 0, 0}, {-3 - kWall, 0, 0}});
  const auto bow = [&](int from, int to, double depth) {
    const Edge edge = t.allocEdge(corners[from], corners[to]);
    const Point a = corners[from].position(), b = corners[to].position();
    const Vector down(0, -depth, 0);
    setCurveWithEndPoints(t, edge, bezierCurve({a, a + down, b + down, b}), false);
    return edge;
  };
  const Edge inner = bow(0, 1, 4), rim = addLine(t, corners[1], corners[2]),
             outer = bow(2, 3, 4 + kWall * 4 / 3), otherRim = addLine(t, corners[3], corners[0]);
  const Face face = t.allocFace(nullptr);
  t.allocLoop(face, inner, false, rim, false, outer, false, otherRim, false);
  makePolygonFace(t, krLinear::Normal::zAxis, face);
  for (int side : {-1, 1}) {
    const SplineRef rail = bezierCurve({{3. * side, 0, 0},
                                        {3. * side, 0, 3},
                                        {2.1 * side, 2.1 * side, 5},
                                        {2.1 * side, 2.1 * side, 8}});
    const Edge edge = t.allocEdge(corners[side > 0], t.allocVertex(pointAt(*rail, 1)));
    setCurveWithEndPoints(t, edge, rail, false);
  }
  SweepFace(tolerances(), t, face).sweep(0, 1);
  EXPECT_TRUE(fitsTogether(t));
  const SurfaceRef inside = t.next(face).surface();
  const Point bottom = pointAt(*inside, domainOf(*inside).mid());
  krLinear::Point2 foot;
  const SurfaceRef outside = t.next(t.next(t.next(face))).surface();
  krNQ::closestPoint(*outside, bottom, foot);
  EXPECT_NEAR(distance(bottom, pointAt(*outside, foot)), kWall, 0.2 * kWall);
}

TEST(SweepFace, TwoHalvesOfAClosedRailMakeARing) {
  Topology t;
  const Face face = addPolygon(t, {{10, 0, 0}, {12, 0, 0}, {12, 0, 2}, {10, 0, 2}});
  addLoop(t, face, addVertices(t, {{10.5, 0, 0.5}, {10.5, 0, 1.5}, {11.5, 0, 0.5}}));
  makePolygonFace(t, krLinear::Normal::yAxis, face);
  const Edge rail = t.allocEdge(t.firstVertex(), t.firstVertex());
  setCurveWithEndPoints(t, rail, circle({}, 10), false);
  SweepFace(tolerances(), t, face).sweep(0, 0.4);
  Face inside = t.firstFace();
  while (t.next(inside)) inside = t.next(inside);
  SweepFace(tolerances(), t, inside).sweep(0, 1);
  for (Face cap : {face, inside}) t.deleteFace(cap);
  const double outer = 4 * 11, hole = 0.5 * (10.5 + 1 / 3.);  // areas by radii
  const double sides = 2 * (10 + 12 + 2 * 11), holeSides = 10.5 + 11 + std::sqrt(2) * 11;
  EXPECT_TRUE(enclosesSolid(t, 2 * kPi * (sides + holeSides), 2 * kPi * (outer - hole)));
}

TEST(SweepFace, OfTwoNeighboursTheOneThatLeansOverComesFirst) {
  Topology t;
  const Face face = addSquareWithWalls(t, {{0, -1, -4}, {0, 1, 4}});
  const SweepFace sweep(tolerances(), t, face);
  ASSERT_EQ(sweep.numValidSweeps(), 2);
  kr::vector<Entity> rails;
  sweep.getRails(0, rails);
  ASSERT_EQ(rails.size(), 2);
  EXPECT_EQ(rails[0].asEdge(), commonEdge(t.firstVertex(), vertexAt(t, {0, 1, 4})));
  EXPECT_EQ(SweepFace(tolerances(), t, Face()).numValidSweeps(), 0);

  const auto tube = built(ClosedCylinder(tolerances(), false, Vector::zAxis, Point::origin, 1, 1));
  addRail(*tube, tube->firstVertex(), false, false);
  EXPECT_EQ(SweepFace(tolerances(), *tube, tube->firstFace()).numValidSweeps(), 0);
}

}  // namespace
}  // namespace krModeling::CNetTopo::test
