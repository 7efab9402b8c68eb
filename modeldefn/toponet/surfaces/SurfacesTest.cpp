/*
 * Tests the surfaces that faces get from their boundaries, from planes and from other faces. The
 * tests build small topologies from vertices, edges and loops, call the function under test and
 * compare area, volume or normals with values known from geometry. An area shows whether the right
 * region is bounded and holes are left out, while the sign of a volume shows which way the faces
 * are turned. fitsTogether checks that the parts of a topology agree with each other.
 */
#include "modeldefn/toponet/TestSolids.h"
#include "modeldefn/toponet/curves/SplitEdge.h"
#include "modeldefn/toponet/primitives/CurvedShapes.h"
#include "modeldefn/toponet/surfaces/BoundarySurfaces.h"
#include "modeldefn/toponet/surfaces/PlanarCaps.h"
#include "modeldefn/toponet/surfaces/PullBack.h"

namespace krModeling::CNetTopo::test {
namespace {

using krLinear::Normal;

// Of a flat face whose loop runs counter-clockwise about z.
void expectFlat(const Topology& t, Face face, double area) {
  EXPECT_TRUE(fitsTogether(t));
  // The area is that of the whole topology, so the face has to be the only one in it.
  EXPECT_NEAR(measure(t).area, area, 1e-3 * area);
  Point p;
  Normal n;
  face.evaluate(face.paramBBox().mid(), p, n);
  // This is the face's normal with the reversed flag taken into account, so it points up even if
  // the surface's own normal points down. The middle may fall into a hole, which doesn't matter on
  // a plane.
  EXPECT_NEAR(n.z, 1, 1e-9);
  EXPECT_TRUE(face.isPlanar(1e-6));
}

TEST(BoundarySurfaces, TwoToFourSides) {
  for (int sides : {2, 3, 4}) {
    SCOPED_TRACE(sides);
    Topology t;  // a half disc, whose diameter is bent down into further sides
    const std::vector<Point> corners[] = {{{1, 0, 0}, {-1, 0, 0}},
                                          {{1, 0, 0}, {-1, 0, 0}, {0, -1, 0}},
                                          {{1, 0, 0}, {-1, 0, 0}, {-0.5, -1, 0}, {0.5, -1, 0}}};
    const auto v = addVertices(t, corners[sides - 2]);
    kr::vector<Edge> edges{t.allocEdge(v[0], v[1])};
    setCurveWithEndPoints(t, edges[0], circle({}, 1, kPi), false);
    // The straight sides close the loop. With two sides there is just the diameter from v[1] back
    // to v[0].
    for (int i = 1; i < sides; ++i) edges.append(addLine(t, v[i], v[(i + 1) % sides]));
    const Face face =
        t.allocLoop(t.allocFace(nullptr), edges, kr::vector<bool>(sides, false)).face();
    Edge half;
    // The point lies on the unit circle, as 0.36 + 0.64 = 1. The loop now has one edge more than
    // it has sides, so the case of four sides has five edges and still must get a surface.
    splitEdge(t, edges[0], half, Point(0.6, 0.8, 0));  // it stays one side
    ASSERT_TRUE(setBoundarySurface(t, face));
    // The half disc has the area pi / 2. Below it lies nothing, a triangle of 2 * 1 / 2 = 1 or a
    // trapezoid of (2 + 1) / 2 = 1.5.
    expectFlat(t, face, kPi / 2 + std::array{0.0, 1.0, 1.5}[sides - 2]);
  }
}

TEST(BoundarySurfaces, AnUnfitFaceLosesItsSurface) {
  Topology t;
  const Face pentagon = addPolygon(t, {{0, 0, 0}, {2, 0, 0}, {3, 1, 0}, {1, 2, 0}, {-1, 1, 0}});
  // The face needs a surface first, so that the calls below can show which of them removes it: a
  // failing setRuledSurface keeps it, a failing setBoundarySurface takes it away.
  makePolygonFace(t, Normal::zAxis, pentagon);
  EXPECT_FALSE(setRuledSurface(t, pentagon, t.firstEdge()));
  EXPECT_TRUE(pentagon.surface());
  EXPECT_FALSE(setBoundarySurface(t, pentagon));
  EXPECT_FALSE(pentagon.surface());
  EXPECT_FALSE(setRuledSurface(t, pentagon));
  const Face square = addSquare(t);
  t.setCurve(square.firstLoop().firstCoedge().edge(), nullptr, 0, 0, false);
  // The first call returns false, so the second one, for a null face, is made too.
  EXPECT_FALSE(setBoundarySurface(t, square) || setBoundarySurface(t, {}));
}

TEST(BoundarySurfaces, RuledBetweenOppositeSides) {
  Topology t;
  const Face face = addPolygon(t, {{0, 0, 0}, {3, 0, 0}, {2, 1, 0}, {0, 1, 0}});
  ASSERT_TRUE(setRuledSurface(t, face, t.next(t.firstEdge())));
  // The parallel sides of 3 and 2 are 1 apart: (3 + 2) / 2 = 2.5.
  expectFlat(t, face, 2.5);
}

TEST(BoundarySurfaces, ACylinderOfTwoCirclesIsClosed) {
  Topology t;
  const Edge bottom = addCircle(t, {}, 1), top = addCircle(t, {0, 0, 2}, 1);
  const Face wall = t.allocFace(nullptr);
  // The rims run in opposite directions, so that the wall lies on the left of both. The caps below
  // use each rim the other way round, which leaves no edge open.
  t.allocLoop(wall, bottom, false), t.allocLoop(wall, top, true);
  ASSERT_TRUE(setRuledSurface(t, wall));
  for (Edge rim : {bottom, top})
    setPlanarCapSurface(tolerances(), t,
                        t.allocLoop(t.allocFace(nullptr), rim, rim == bottom).face());
  EXPECT_TRUE(fitsTogether(t, 1e-3));
  const auto m = measure(t);
  // The wall has 2 * pi * 2 = 4 pi and the two caps have pi each. The volume is pi * 2.
  EXPECT_NEAR(m.area, 6 * kPi, 0.01);
  EXPECT_NEAR(m.volume, 2 * kPi, 0.01);
  EXPECT_EQ(m.openEdges, 0);

  // Reversing every loop turns the solid inside out. The orientation must be found anew from the
  // loops, and the volume changes its sign.
  for (Loop loop = t.firstLoop(); loop; loop = t.next(loop)) t.reverseLoop(loop);
  for (Face face = t.firstFace(); face; face = t.next(face))
    recomputeParamCurves(t, tolerances(), face);
  EXPECT_NEAR(measure(t).volume, -2 * kPi, 0.01);
  EXPECT_EQ(measure(t).openEdges, 0);
}

// An ellipse parallel to the xy plane. Half axes of 4 and 1 with begin 0.8 put the vertex at (4
// cos 0.8, sin 0.8), about (2.79, 0.72) from the centre.
struct Oval {
  double a, b;   // the half axes along x and y
  double begin;  // where its vertex lies: the angle on the circle that it is stretched from
  Point centre{};
};

Edge addOval(Topology& t, const Oval& oval) {
  const Edge edge = addCircle(t, {}, 1);
  const auto place =
      krLinear::AffineMatrix().translate(oval.centre).scale(oval.a, oval.b, 1).rotateZ(oval.begin);
  // The vertex goes through the same matrix as the curve, so that it stays at the curve's
  // beginning.
  t.setPosition(edge.v1(), Point(1, 0, 0) * place);
  setCurveWithEndPoints(t, edge, transformedCopy(edge.curve(), place), false);
  return edge;
}

// Rulings that simply joined vertex to vertex would twist the tube and narrow its middle. With
// unit circles whose vertices are pi apart, they would all cross in one point and leave 2 pi / 3
// of the volume 2 pi. The cases range from a tiny turn to a half turn and also mix ellipses of
// different shapes.
TEST(BoundarySurfaces, ATubeIsNotPinchedWhereverItsVerticesLie) {
  const Point aside(3, 0, 2), above(0, 0, 2);
  const std::pair<Oval, Oval> cases[] = {
      {{1, 1, 0}, {1, 1, 0, aside}},   {{1, 1, 0}, {1, 1, 1e-4, aside}},
      {{1, 1, 0}, {1, 1, 1, aside}},   {{1, 1, 0}, {1, 1, kPi, aside}},
      {{1, 1, 0}, {1, 1, 5, aside}},   {{4, 1, 0.8}, {2, 0.5, 0.8, above}},
      {{2, 0.5, 4}, {4, 1, 1, aside}}, {{4, 1, 0.8}, {1, 1, 0, above}},
      {{1, 3, 0.5}, {3, 1, 2, above}}, {{75, 75, 3e-3}, {75, 75, 0, above}},
  };
  for (const auto& [low, high] : cases) {
    SCOPED_TRACE(testing::Message()
                 << low.a << " from " << low.begin << ", " << high.a << " from " << high.begin);
    Topology t;
    const Edge bottom = addOval(t, low), top = addOval(t, high);
    const Face wall = t.allocFace(nullptr);
    t.allocLoop(wall, bottom, false);
    t.allocLoop(wall, top, true);
    ASSERT_TRUE(setRuledSurface(t, wall));
    for (Edge rim : {bottom, top})
      makePolygonFace(t, Normal::zAxis,
                      t.allocLoop(t.allocFace(nullptr), rim, rim == bottom).face());
    EXPECT_TRUE(fitsTogether(t, 1e-3));
    EXPECT_TRUE(isSoundInKernel(t));
    const auto m = measure(t);
    // Halfway up or anywhere else, the half axes are blended linearly between the rims.
    // Integrating pi * a * b over the height of 2 gives this formula: 5 pi for half axes of 4 and
    // 1 below and 1 and 1 above. Moving the top aside changes nothing.
    const double volume =
        kPi / 3 * (2 * (low.a * low.b + high.a * high.b) + low.a * high.b + high.a * low.b);
    EXPECT_NEAR(m.volume, volume, 2e-3 * volume);
    EXPECT_EQ(m.openEdges, 0);
  }
}

// The wall of a cylinder with its seam; the loop begins with the top.
Face addRevolvedWall(Topology& t) {
  const Edge bottom = addCircle(t, {}, 1), top = addCircle(t, {0, 0, 2}, 1);
  const Edge seam = addLine(t, top.v1(), bottom.v1());
  const Face wall = t.allocFace(nullptr);
  // The loop goes around the top, down the seam, around the bottom and up the seam again. The seam
  // thus has two coedges, which belong at opposite ends of the closed direction.
  t.allocLoop(wall, top, true, seam, false, bottom, false, seam, true);
  EXPECT_TRUE(setRevolvedSurface(t, seam, wall, {Point(), Vector::zAxis}, 2 * kPi, tolerances()));
  return wall;
}

TEST(BoundarySurfaces, ASideGoesOnWhereTheCurveOfItsRimBegins) {
  for (int begin : {0, 1, 2}) {
    SCOPED_TRACE(begin);
    Topology
        t;  // a tube; the front takes two edges of each rim, the back the third, and one wall all
    kr::vector<Edge> rims[2];
    for (int level : {0, 1}) {
      std::vector<Point> points;
      for (int corner : {0, 1, 2}) {
        // The corner numbered `begin` falls on angle 0, where the circle's curve begins. The first
        // two edges take a quarter of the rim each and the third takes half.
        const double angle = (corner - begin) * kPi / 2;
        points.emplace_back(std::cos(angle), std::sin(angle), 2 * level);
      }
      const auto v = addVertices(t, points);
      const SplineRef rim = circle({0, 0, 2.0 * level}, 1);
      for (int i : {0, 1, 2}) {
        // The middle edge runs against the others, so the loops also have to cope with edges of
        // mixed directions.
        const bool turned = i == 1;
        rims[level].append(turned ? t.allocEdge(v[2], v[1]) : t.allocEdge(v[i], v[(i + 1) % 3]));
        setCurveProjectVertices(t, rims[level].back(), rim, turned);
      }
    }
    const auto &bottom = rims[0], &top = rims[1];
    const Edge a = addLine(t, bottom[0].v1(), top[0].v1());
    const Edge b = addLine(t, bottom[2].v1(), top[2].v1());
    const Face front =
        t.allocLoop(t.allocFace(nullptr), {bottom[0], bottom[1], b, top[1], top[0], a},
                    {false, true, false, false, true, true})
            .face();
    const Face back =
        t.allocLoop(t.allocFace(nullptr), bottom[2], false, a, false, top[2], true, b, true).face();
    // This loop goes around the whole tube and uses `a` twice, up and down, as its seam. Its eight
    // coedges make only four sides.
    const Face round = t.allocLoop(t.allocFace(nullptr),
                                   {bottom[0], bottom[1], bottom[2], a, top[2], top[1], top[0], a},
                                   {false, true, false, false, true, false, true, true})
                           .face();
    for (Face face : {front, back, round}) ASSERT_TRUE(setBoundarySurface(t, face));
    EXPECT_TRUE(fitsTogether(t, 1e-3));
    // The tube has 2 * pi * 2 = 4 pi; front and back cover it once and the round wall covers it
    // again.
    EXPECT_TRUE(hasArea(t, 8 * kPi));
  }
}

TEST(BoundarySurfaces, RevolvedFromAnyCoedge) {
  Topology t;
  addRevolvedWall(t);
  EXPECT_TRUE(fitsTogether(t, 1e-3));
  EXPECT_NEAR(measure(t).area, 4 * kPi, 0.01);
  // A volume is a third of the integral of position times normal. On this wall of radius 1 that
  // product is 1, which leaves a third of the area 4 pi.
  EXPECT_NEAR(measure(t).volume, 4 * kPi / 3, 0.01);  // the wall's share: its normals point out
}

TEST(PullBack, TheTwoSidesOfASeamStayApart) {
  for (bool mirrored : {false, true}) {
    Topology t;
    const Face wall = addRevolvedWall(t);
    // The mirror plane y = 0 contains the seam, so the mirrored surface still fits the unchanged
    // edges.
    const auto matrix = krLinear::AffineMatrix().scale(1, mirrored ? -1 : 1, 1);
    setSurfaceOnFaceAsCopyFromFace(t, wall, wall, tolerances(), matrix, 2);
    // Mirroring turns the surface's normal inwards, and the flag has to make up for it.
    EXPECT_EQ(wall.reversed(), mirrored);
    recomputeParamCurves(t, tolerances(), wall);
    EXPECT_TRUE(fitsTogether(t, 2e-3));
    EXPECT_NEAR(measure(t).volume, 4 * kPi / 3, 0.01);

    translateSurface(t, wall, {0, 0, 5});
    Point p;
    Normal n;
    wall.evaluate(wall.paramBBox().mid(), p, n);
    // Only the surface moves, and the parameter curves stay. The middle of the wall, at height 1,
    // is therefore evaluated at 1 + 5.
    EXPECT_NEAR(p.z, 6, 1e-6);
  }
}

TEST(PlanarCaps, APlateWithAHoleFarFromTheOrigin) {
  for (double up : {1, -1}) {
    Topology t;
    const Vector far(2000.123, 2000.456, 2000.789);
    const Face face = addPolygon(
        t, {Point() + far, Point(4, 0, 0) + far, Point(4, 4, 0) + far, Point(0, 4, 0) + far});
    t.allocLoop(face, addCircle(t, Point(2, 2, 0) + far, 1), true);
    krLinear::Plane plane;
    ASSERT_TRUE(isFaceBoundaryPlanar(tolerances(), face, plane));
    EXPECT_NEAR(std::abs(plane.normal.z), 1, 1e-9);
    makePolygonFace(t, Normal(0, 0, up), face);
    // With the normal pointing down, the same loop runs clockwise in the surface, so the face must
    // be reversed.
    EXPECT_EQ(face.reversed(), up < 0);
    expectFlat(t, face, 16 - kPi);
    setPlanarCapSurface(tolerances(), t, face);
    // The kernel's plane replaces the surface here, but the flag has to survive.
    EXPECT_EQ(face.reversed(), up < 0);
    EXPECT_NEAR(measure(t).area, 16 - kPi, 0.02);

    // The triangle lies at z = 0 and the plate at z = 2000.789, so no single plane holds both.
    addLoop(t, face, addVertices(t, {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}));  // parallel, but elsewhere
    EXPECT_FALSE(isFaceBoundaryPlanar(tolerances(), face, plane));
  }
}

TEST(PlanarCaps, ASideThatBendsLittleDoesntTellThePlane) {
  Topology t;
  const Face face = addPolygon(t, {{0, 0, 0}, {1e4, 0, 0}, {1e4, 1e4, 0}, {0, 1e4, 0}});
  // This side bends by 1 in y and 5e-4 in z. A plane through it alone would be off by 5 at the far
  // side, 1e4 away, though no control point is more than 5e-4 from z = 0.
  setCurveWithEndPoints(t, t.firstEdge(), bezierCurve({{0, 0, 0}, {5e3, -1, 5e-4}, {1e4, 0, 0}}),
                        false);
  setCurveWithEndPoints(t, face.firstLoop().firstCoedge().prevLoopCoedge().edge(),
                        bezierCurve({{0, 1e4, 0}, {-1e3, 5e3, 0}, {0, 0, 0}}), false);
  krLinear::Plane plane;
  EXPECT_TRUE(isFaceBoundaryPlanar(tolerances(), face, plane));
  EXPECT_EQ(std::abs(plane.normal.z), 1);
}

TEST(PlanarCaps, AVeryShortSideDoesntTellThePlane) {
  Topology t;
  // The third corner rises 5e-4 over 0.002, a slope of 1 in 4. A plane through the first three
  // corners would pass 2.5 above the last one.
  const Face face = addPolygon(t, {{0, 0, 0}, {10, 0, 0}, {10, 0.002, 5e-4}, {10, 10, 0}});
  krLinear::Plane plane;
  EXPECT_TRUE(isFaceBoundaryPlanar(tolerances(), face, plane));
}

TEST(PlanarCaps, ARegularPolygon) {
  Topology t;
  // Only the second vertex matters, as the start at radius 2; the others are moved away from the
  // origin.
  const Face face = addPolygon(t, {{}, {2, 0, 0}, {}, {}, {}, {}, {}});
  makePolygonFace(t, face, Point(), Normal::zAxis, t.next(t.firstVertex()));
  expectFlat(t, face, 7 * 2 * std::sin(2 * kPi / 7));
  EXPECT_NEAR(domainOf(*face.surface()).max.x, 2.4, 1e-12);
}

TEST(PullBack, AFaceMayLieAcrossTheSeam) {
  const auto tube = built(ClosedCylinder(tolerances(), false, Vector::zAxis, Point::origin, 1, 3));
  const SurfaceRef surface = tube->firstFace().surface();
  // Between two shares of the way around, from height z to z + height.
  const auto addPatch = [&](Topology& t, Face face, double from, double to, double z,
                            double height) {
    const auto arc = [&](double at) {
      // The closed circle is made to begin at `from`, so that an arc such as 0.75 to 1.25 can be
      // cut out across the seam.
      const SplineRef circle = startedAt(isoCurve(surface, 1, at), from);
      return trimmedCopy(circle, from, to);
    };
    const Edge low = addCurve(t, arc(z)), high = addCurve(t, arc(z + height));
    return t.allocLoop(face, low, false, addLine(t, low.v2(), high.v2()), false, high, true,
                       addLine(t, high.v1(), low.v1()), false);
  };
  Topology t;
  const Face face = t.allocFace(surface);
  addPatch(t, face, 0.75, 1.25, 0, 3);
  // The reversed patch is a hole. It lies past the seam, where 0.05 also counts as 1.05, so it has
  // to be seen as part of the region from 0.75 to 1.25.
  t.reverseLoop(addPatch(t, face, 0.05, 0.15, 1, 1));
  recomputeParamCurves(t, tolerances(), face);
  EXPECT_FALSE(face.reversed());
  // The patch is half the way around and 3 high: pi * 3. The hole takes a tenth of 2 pi at height
  // 1.
  EXPECT_TRUE(hasArea(t, 3 * kPi - 0.2 * kPi));
}

TEST(PullBack, OneCircleAroundASphereBoundsTheCapOnItsLeft) {
  const auto sphere = built(Sphere(tolerances(), Vector::zAxis, Point::origin, false));
  for (bool clockwise : {false, true})
    for (bool reversed : {false, true}) {
      Topology t;
      const Face face = t.allocFace(sphere->firstFace().surface());
      t.allocLoop(face, addCircle(t, {0, 0, 0.3}, 0.4), clockwise);
      // A single loop around the sphere bounds a region on either side, so the flag is set
      // beforehand and must come through unchanged.
      t.setFaceOrientation(face, reversed);
      recomputeParamCurves(t, tolerances(), face);
      EXPECT_EQ(face.reversed(), reversed);
      // The circle lies on a sphere of radius 0.5, as 0.3 and 0.4 show. The cap above it is 0.2
      // high and has 2 * pi * 0.5 * 0.2 = 0.2 pi of the whole area pi.
      EXPECT_TRUE(hasArea(t, clockwise == reversed ? 0.2 * kPi : 0.8 * kPi));
    }
}

}  // namespace
}  // namespace krModeling::CNetTopo::test
