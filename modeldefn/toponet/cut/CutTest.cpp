#include <random>

#include "modeldefn/fillet/records/ScopedValue.h"
#include "modeldefn/toponet/TestSolids.h"
#include "modeldefn/toponet/build/Extrude.h"
#include "modeldefn/toponet/build/Revolve.h"
#include "modeldefn/toponet/convert/FaceMeshes.h"
#include "modeldefn/toponet/core/Deleter.h"
#include "modeldefn/toponet/curves/EdgeChain.h"
#include "modeldefn/toponet/curves/SplitEdge.h"
#include "modeldefn/toponet/cut/IntersectSurface.h"
#include "modeldefn/toponet/cut/SplitFace.h"
#include "modeldefn/toponet/primitives/CurvedShapes.h"
#include "modeldefn/toponet/primitives/OpenShapes.h"
#include "modeldefn/toponet/primitives/PolyhedralShapes.h"
#include "modeldefn/toponet/repair/FaceEdits.h"
#include "modeldefn/toponet/surfaces/BoundarySurfaces.h"
#include "modeldefn/toponet/surfaces/PullBack.h"

namespace krModeling::CNetTopo::test {
namespace {

using krLinear::Normal, krLinear::Plane;

// All but the cube about z.
struct Solid {
  kr::Reference<Topology> topology;
  double area, volume;
};
Solid cube() { return {built(Cube(tolerances())), 6, 1}; }
Solid band() { return {built(Cylinder(tolerances(), true)), 4 * kPi, kPi}; }
// Like the band, but its circles begin on different sides.
template <int size = 1>
Solid loft() {
  const kr::Reference<Topology> t(new Topology);
  const Edge bottom = addCircle(*t, {}, size), top = addCircle(*t, {0, 0, size}, size);
  t->setPosition(top.v1(), {size * std::cos(2), size * std::sin(2), size});
  setCurveWithEndPoints(*t, top, transformedCopy(top.curve(), krLinear::AffineMatrix().rotateZ(2)),
                        false);
  const Face wall = t->allocFace(nullptr);
  t->allocLoop(wall, bottom, false);
  t->allocLoop(wall, top, true);
  setRuledSurface(*t, wall);
  for (Edge rim : {bottom, top})
    makePolygonFace(*t, Normal::zAxis,
                    t->allocLoop(t->allocFace(nullptr), rim, rim == bottom).face());
  return {t, 4 * kPi * size * size, kPi * size * size * size};
}
Solid can() {
  return {built(ClosedCylinder(tolerances(), true, {0, 0, 1}, {}, 1, 1)), 4 * kPi, kPi};
}
Solid ball() { return {built(Sphere(tolerances(), {0, 0, 1}, {}, true)), kPi, kPi / 6}; }
Solid cone() {
  return {built(ClosedCone(tolerances(), true, {0, 0, 1}, {})), (1 + sqrt(2)) * kPi, kPi / 3};
}
Solid ring() {
  return {built(ClosedTorus(tolerances(), 1, 0.5, {0, 0, 1}, {})), 2 * kPi * kPi, kPi * kPi / 2};
}

AssertionResult isStillSolid(const Solid& solid) {
  const AssertionResult fits = fitsTogether(*solid.topology, 1e-3);
  return fits ? isSolid(*solid.topology, solid.area, solid.volume) : fits;
}

struct IsoSplit {
  IsoSplit(Topology& t, Face face, int direction, double share) {
    const krLinear::Range2d domain = domainOf(*face.surface());
    const double parameter = std::lerp(domain.min[direction], domain.max[direction], share);
    edge = SplitFace(tolerances(), t)(face, direction, parameter, newFace, first, second);
  }
  Edge edge;
  Face newFace;
  EdgeChain first, second;
};

TEST(SplitFace, IsoCutsKeepSolidsWhole) {
  const struct {
    const char* name;
    Solid (*make)();
    int direction;
    std::array<int, 3> counts;
  } cases[] = {
      {"cube", cube, 0, {10, 15, 7}},           {"can along", can, 0, {4, 6, 4}},
      {"can around", can, 1, {3, 5, 4}},        {"band along", band, 1, {4, 5, 3}},
      {"cone to its apex", cone, 0, {3, 4, 3}}, {"cone around", cone, 1, {3, 4, 3}},
      {"ball around", ball, 0, {3, 3, 2}},      {"ball from pole to pole", ball, 1, {2, 2, 2}},
      {"ring across", ring, 0, {2, 4, 2}},      {"ring along", ring, 1, {2, 4, 2}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const Solid solid = c.make();
    Topology& t = *solid.topology;
    EXPECT_TRUE(IsoSplit(t, t.firstFace(), c.direction, 0.3).edge);
    EXPECT_EQ(countsOf(t), c.counts);
    EXPECT_TRUE(isStillSolid(solid));

    int cuts = 0;  // the part beyond the first cut takes a second, the other doesn't
    for (Face face = t.firstFace(); face && !cuts; face = t.next(face))
      if (face.surface() == t.firstFace().surface())
        cuts += bool(IsoSplit(t, face, c.direction, 0.8).edge);
    EXPECT_EQ(t.numFaces(), c.counts[2] + 1);
    EXPECT_TRUE(isStillSolid(solid));
  }
}

TEST(SplitFace, ChainsLeadThroughTheSplitEdges) {
  const auto strip = built(NSquares(tolerances(), 3));
  const IsoSplit across(*strip, strip->firstFace(), 0, 0.5);
  EXPECT_EQ(across.first.numEdges(), 4);
  EXPECT_EQ(across.second.numVertices(), 5);

  const auto disc = built(Circle(tolerances(), Vector::zAxis, Point::origin));
  reverseFace(*disc, disc->firstFace());
  const IsoSplit chord(*disc, disc->firstFace(), 0, 0.4);
  EXPECT_TRUE(chord.first.isClosed() && chord.first.numEdges() == 3);
  EXPECT_EQ(chord.second.numEdges(), 0);
  EXPECT_TRUE(chord.newFace.reversed());
  EXPECT_TRUE(hasArea(*disc, kPi / 4));
}

TEST(SplitFace, AClosedCutTakesTheWholeSecondLoop) {
  const Solid solid = band();
  Topology& t = *solid.topology;
  const Face wall = t.firstFace();
  Edge half;
  splitEdge(t, t.next(t.firstEdge()), half, 0.5);
  const IsoSplit around(t, wall, 0, 0.25);
  ASSERT_TRUE(around.newFace);
  EXPECT_FALSE(around.newFace.surface());
  EXPECT_EQ(around.newFace.firstLoop().size(), 2);
  t.setSurface(around.newFace, wall.surface());
  EXPECT_TRUE(isStillSolid(solid));
}

TEST(SplitFace, CutsThatDontPartTheFaceChangeNothing) {
  Topology t;
  const Face frame = addFrame(t), bare = addSquare(t);
  const std::string before = describe(t);
  SplitFace split(tolerances(), t);
  Face newFace;
  EdgeChain first, second;
  for (double u : {2.0 /* four crossings */, 0.0 /* along an edge */, -1.0 /* beside it */, 99.0})
    EXPECT_FALSE(split(frame, 0, u, newFace, first, second)) << u;
  EXPECT_FALSE(split(bare, 0, 0.5, newFace, first, second));
  EXPECT_FALSE(split(frame, t.firstVertex(), t.firstVertex(), newFace));
  EXPECT_FALSE(split(frame, t.firstVertex(), bare.firstLoop().firstCoedge().v1(), newFace));
  const std::pair<Point, Point> ways[] = {
      {{0, 0, 0}, {4, 0, 0}},  // along an edge
      {{1, 1, 0}, {3, 3, 0}},  // in the hole
      {{0, 0, 0}, {4, 4, 0}},  // through it
      {{4, 0, 0}, {1, 3, 0}},  // half way through it
  };
  for (const auto& [from, to] : ways)
    EXPECT_FALSE(split(frame, vertexAt(t, from), vertexAt(t, to), newFace)) << to.x << ' ' << to.y;
  EXPECT_EQ(describe(t), before);
}

TEST(SplitFace, BetweenVerticesEachHalfKeepsItsHoles) {
  for (bool reversed : {false, true}) {
    Topology t;
    const Face plate =
        addPlate(t, {{0, 0, 0}, {6, 0, 0}, {6, 6, 0}, {0, 6, 0}},
                 {{{4, 1, 0}, {4, 2, 0}, {5, 1, 0}}, {{1, 4, 0}, {1, 5, 0}, {2, 5, 0}}});
    if (reversed) reverseFace(t, plate);
    Face newFace;
    const Edge edge =
        SplitFace(tolerances(), t)(plate, vertexAt(t, {6, 6, 0}), t.firstVertex(), newFace);
    EXPECT_EQ(edge.evaluate(edge.t0()), Point(6, 6, 0));
    EXPECT_EQ(newFace.reversed(), reversed);
    EXPECT_EQ(loopsOf(newFace).size(), 2);
    EXPECT_TRUE(fitsTogether(t));
    EXPECT_TRUE(hasArea(t, 35));
  }
}

// No face has vertices or middles of edges on both sides.
AssertionResult isDividedBy(const Topology& t, const Plane& plane) {
  for (Face face = t.firstFace(); face; face = t.next(face)) {
    krLinear::Range1d heights(0);
    for (Coedge coedge : coedgesOf(face))
      for (double share : {0.0, 0.3, 0.7})
        heights.include(plane.eval(
            coedge.edge().evaluate(std::lerp(coedge.edge().t0(), coedge.edge().t1(), share))));
    if (heights.min < -1e-3 && heights.max > 1e-3) return AssertionFailure() << "a face crosses it";
  }
  return AssertionSuccess();
}

TEST(IntersectSurface, DividesSolidsAlongTheSection) {
  const struct {
    const char* name;
    Solid (*make)();
    Plane plane;
    int faces;
  } cases[] = {
      {"cube halved", cube, {{0.5, 0, 0}, Normal::xAxis}, 10},
      {"cube through four corners", cube, {{0, 0, 0}, Normal(1, -1, 0)}, 8},
      {"cube through three", cube, {{1, 0, 0}, Normal(1, 1, 1)}, 9},
      {"cube just beside three", cube, {{0.9996, 0, 0}, Normal(1, 1, 1)}, 9},
      {"cube along a face", cube, {{0, 0, 0}, Normal::zAxis}, 6},
      {"cube missed", cube, {{0, 0, 3}, Normal::zAxis}, 6},
      {"can upright", can, {{0.3, 0, 0}, Normal(1, 0.2, 0)}, 7},
      {"can slanted", can, {{0, 0, 0.5}, Normal(0.2, 0.1, 1)}, 4},
      {"can steep", can, {{0.8, 0, 0}, Normal(-1, 0, 1)}, 6},
      {"band upright", band, {{0.3, 0, 0}, Normal(1, 0.2, 0)}, 7},
      {"band slanted", band, {{0, 0, 0.5}, Normal(0.2, 0.1, 1)}, 4},
      {"band steep", band, {{0.8, 0, 0}, Normal(-1, 0, 1)}, 6},
      {"loft upright", loft<>, {{0.3, 0, 0}, Normal(1, 0.2, 0)}, 7},
      {"loft slanted", loft<>, {{0, 0, 0.5}, Normal(0.2, 0.1, 1)}, 4},
      {"large loft slanted", loft<500>, {{0, 0, 250}, Normal(0.2, 0.1, 1)}, 4},
      {"loft steep", loft<>, {{0.8, 0, 0}, Normal(-1, 0, 1)}, 6},
      {"ball across its seam", ball, {{0.2, 0, 0}, Normal::xAxis}, 3},
      {"ball beside its seam", ball, {{-0.2, 0, 0}, Normal::xAxis}, 2},
      {"ball just touched", ball, {{-0.5, 0, 0}, Normal::xAxis}, 1},
      {"cone through the apex", cone, {{0, 0, 0}, Normal::xAxis}, 5},
      {"a thin slice of it", cone, {{0, 0, 1}, Normal(0.54, 0.8414, 0.9996)}, 4},
      {"cone beside it", cone, {{0, 0.3, 0}, Normal::yAxis}, 4},
      {"ball slanted", ball, {{0, 0, 0.1}, Normal(0.3, 0.2, 1)}, 2},
      {"ball through the poles", ball, {{0, 0, 0}, Normal(1, 1, 0)}, 3},
      {"ball through one pole", ball, {{0, 0, 0.5}, Normal(-0.3, 0.2, 1)}, 2},
      {"ring flat", ring, {{0, 0, 0.2}, Normal::zAxis}, 3},
      {"ring beside its seams", ring, {{-0.83, 0, 0.83}, Normal(-1, 0, 1)}, 2},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const Solid solid = c.make();
    EXPECT_FALSE(IntersectSurface(*solid.topology, tolerances()).intersect(c.plane));
    EXPECT_EQ(solid.topology->numFaces(), c.faces);
    EXPECT_TRUE(isDividedBy(*solid.topology, c.plane));
    EXPECT_TRUE(isStillSolid(solid));
  }
}

// A cap of a ball about the z axis, where the ball has a pole or its seam.
Face addCap(Topology& t, double tilt) {
  const Face cap = t.allocFace(nullptr);
  t.allocLoop(cap, addCircle(t, {0, 0, 0.3}, 0.4), false);
  const auto whole = ball().topology;
  setSurfaceAndPullBack(
      t, tolerances(), cap,
      transformedSurface(whole->firstFace(), krLinear::AffineMatrix().rotateY(-tilt)),
      kModReplaced);
  recomputeParamCurves(t, tolerances(), cap);
  return cap;
}

TEST(IntersectSurface, CutsFacesThatLieAcrossASeam) {
  for (const double tilt : {0.0, kPi / 2})
    for (const Plane& plane : {Plane({0.1, 0, 0}, Normal::xAxis), Plane({0, 0.1, 0}, Normal::yAxis),
                               Plane({0, -0.1, 0}, Normal(1, 3, 0.2))}) {
      SCOPED_TRACE(testing::Message() << tilt << " " << plane.normal.y);
      Topology t;
      addCap(t, tilt);
      IntersectSurface(t, tolerances()).intersect(plane);
      EXPECT_EQ(t.numFaces(), 2);
      EXPECT_TRUE(isDividedBy(t, plane));
      EXPECT_TRUE(isSoundInKernel(t));
      EXPECT_TRUE(hasArea(t, kPi * 0.2));
    }
}

TEST(IntersectSurface, CutsThroughOrRightBesideAPoleInsideTheFace) {
  for (const double tilt : {0.0, kPi})
    for (const double beside : {0.0, 1e-6, -1e-4})
      for (const double angle : {0.0, 1.0, 4.0}) {
        SCOPED_TRACE(testing::Message() << tilt << " " << beside << " " << angle);
        Topology t;
        addCap(t, tilt);
        const Normal normals[] = {{std::cos(angle), std::sin(angle), 0},
                                  {-std::sin(angle), std::cos(angle), 0}};
        for (const Normal& normal : normals)
          IntersectSurface(t, tolerances()).intersect({Point() + normal * beside, normal});
        EXPECT_EQ(t.numFaces(), 4);
        for (const Normal& normal : normals) EXPECT_TRUE(isDividedBy(t, {{}, normal}));
        EXPECT_TRUE(isSoundInKernel(t));
        EXPECT_TRUE(hasArea(t, kPi * 0.2));
      }
}

// The edge along the seam ends at the poles, too, at a small angle.
TEST(IntersectSurface, ReachesThePolesBesideTheSeam) {
  for (const double angle : {0.04, -0.044, 0.08}) {
    const auto t = built(Sphere(nullptr, tolerances(), {20, 0, 0}, {}, Vector::zAxis, true));
    IntersectSurface(*t, tolerances()).intersect({{}, Normal(std::sin(angle), std::cos(angle), 0)});
    EXPECT_EQ(t->numFaces(), 3);
    EXPECT_TRUE(isSoundInKernel(*t)) << angle;
  }
}

// There the sections meet inside the face.
TEST(IntersectSurface, CutsAtTheHeightOfASaddle) {
  const struct {
    const char* name;
    double xy, y2, x2, x3, x4;  // factors of z(x, y), from -0.5 to 0.5
    double end;                 // of the face along x
    std::array<int, 3> counts;
  } cases[] = {
      {"two lines", 1, 0, 0, 0, 0, 1, {9, 12, 4}},
      {"a loop between two arms", 0, 1, -0.4, -1, 0, 1, {7, 9, 3}},
      {"an eight, open at its end", 0, 1, -0.16, 0, 1, 0.88, {7, 9, 3}},
      {"an eight on no edge", 0, 1, -0.16, 0, 1, 1, {5, 6, 3}},
  };
  // The powers as control values.
  constexpr double kX[] = {-1 / 2., -1 / 4., 0, 1 / 4., 1 / 2.},
                   kX2[] = {1 / 4., 0, -1 / 12., 0, 1 / 4.},
                   kX3[] = {-1 / 8., 1 / 16., 0, -1 / 16., 1 / 8.},
                   kX4[] = {1 / 16., -1 / 16., 1 / 16., -1 / 16., 1 / 16.};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Topology t;
    const Face face =
        t.allocFace(new krNQ::nqCompactSurface(krTess::test::terrain(4, 1, [&](int i, int j) {
          return c.xy * kX[i] * kX[j] + c.y2 * kX2[j] + c.x2 * kX2[i] + c.x3 * kX3[i] +
                 c.x4 * kX4[i];
        })));
    addLoopOnSurface(t, face, {{0, 0}, {c.end, 0}, {c.end, 1}, {0, 1}});
    const double area = measure(t).area;
    const Plane level({}, Normal::zAxis);
    IntersectSurface(t, tolerances()).intersect(level);
    EXPECT_EQ(countsOf(t), c.counts);
    EXPECT_TRUE(isDividedBy(t, level));
    EXPECT_TRUE(fitsTogether(t, 1e-3));
    EXPECT_TRUE(hasArea(t, area));
  }
}

// Where two sections cross, both pass the edge along the seam within or near the tolerance.
TEST(IntersectSurface, CutsCrossRightBesideASeam) {
  const struct {
    const char* name;
    Solid (*make)();
    double angle;  // about z
    Point point;
    Vector first, second;  // normals
  } cases[] = {
      {"ring above", ring, 0, {1.5, 0, 0.0008}, {0, 1, -1}, {0, -1, 0.5}},
      {"ring below", ring, 0, {1.5, 0, -0.0008}, {0, 1, 1.5}, {0.2, 1, 0}},
      {"ring behind", ring, -2, {1.5, 0, 0.0007}, {0, 1, 1.2}, {0.1, 1, 0.6}},
      {"ring slanted", ring, 0, {1.5, 0, 0.0005}, {0.4, -0.4, 0.8}, {-0.6, 0.5, -0.8}},
      {"ring's underside", ring, 0, {0.0006, -1.0582, -0.4966}, {0.8, 0.3, 0.4}, {-0.8, -0.1, 0.5}},
      {"ball", ball, 0, {0.4, 0.0004, 0.3}, {0, 1, 0.4}, {-0.5, 0.4, 0.3}},
      {"can", can, 0, {1, 0.0007, 0.5}, {-1, -0.6, 0.4}, {-0.1, -0.9, 1}},
      {"cone", cone, 0, {0.5, 0.0005, 0.5}, {0.5, 0.5, 0.2}, {0.4, 0.6, -1}},
      {"cone behind", cone, 0, {0.3, -0.0007, 0.7}, {-0.2, 0.8, -0.8}, {-0.3, -1, 0}},
  };
  for (const auto& c : cases) {
    const Solid solid = c.make();
    const auto turn = krLinear::AffineMatrix().rotateZ(c.angle);
    for (const Vector& normal : {c.first, c.second})
      IntersectSurface(*solid.topology, tolerances())
          .intersect({c.point * turn, Normal(normal * turn)});
    EXPECT_TRUE(isSolid(*solid.topology, solid.area, solid.volume)) << c.name;
  }
}

TEST(IntersectSurface, RandomCutsAndUndoKeepSolidsWhole) {
  std::mt19937 random(1);
  const auto any = [&] { return random() % 2001 / 1000.0 - 1; };
  for (Solid (*make)() : {cube, band, ball, cone}) {
    const Solid solid = make();
    Topology& t = *solid.topology;
    const std::string whole = describe(t);
    const kr::Reference<State> uncut = t.createState();
    for (int step = 0; step < 5; ++step) {
      const Plane plane{{0.3 * any(), 0.3 * any(), 0.3}, Normal{any(), any(), any()}};
      IntersectSurface(t, tolerances()).intersect(plane);
      ASSERT_TRUE(fitsTogether(t, 1e-3)) << step;
    }
    EXPECT_TRUE(isStillSolid(solid));
    t.setState(uncut);
    EXPECT_EQ(describe(t), whole);
  }
}

TEST(IntersectSurface, CutsFacesThatAreSmallOrLooselyMade) {
  const auto plate = [](double size) {
    return built(PlanarRect(nullptr, tolerances(), {}, Normal::xAxis, Normal::yAxis, size, size));
  };
  const auto small = plate(0.0015), loose = plate(100), bare = plate(1);
  translateSurface(*loose, loose->firstFace(), {0, 0, 0.02});
  for (Coedge coedge : coedgesOf(bare->firstFace())) bare->setParamCurve(coedge, nullptr);
  for (const auto& [t, size] : {std::pair(small, 0.0015), {loose, 100}, {bare, 1}}) {
    SCOPED_TRACE(size);
    const kr::Reference<State> whole = t->createState();
    EXPECT_TRUE(IsoSplit(*t, t->firstFace(), 0, 0.5).newFace);
    t->setState(whole);
    IntersectSurface(*t, tolerances()).intersect({{size / 2, 0, 0}, Normal::xAxis});
    EXPECT_EQ(countsOf(*t), (std::array{6, 7, 2}));
    EXPECT_TRUE(hasArea(*t, size * size));
  }
}

TEST(IntersectSurface, InMetresATighterToleranceTellsTheSidesOfASheetApart) {
  Tolerances metres = tolerances();
  metres.setG0Tol(1e-6);
  Topology t;
  Expansion sheet(
      kr::set<Entity>{addPlate(t, {{0, 0, 0}, {0.2, 0, 0}, {0.2, 1.5e-3, 0}, {0, 1.5e-3, 0}})});
  extrude(t, sheet, {0, 0, 6}, metres);
  IntersectSurface(t, metres).intersect({{0, 0, 3}, Normal::zAxis});
  EXPECT_EQ(t.numFaces(), 10);

  Topology strip;
  const Face narrow = addPlate(strip, {{0, 0, 0}, {6, 0, 0}, {6, 5e-4, 0}, {0, 5e-4, 0}});
  Face newFace;
  EdgeChain first, second;
  EXPECT_TRUE(SplitFace(metres, strip)(narrow, 0, 3, newFace, first, second));
  IntersectSurface(strip, metres).intersect({{3e-5, 0, 0}, Normal::xAxis});  // near the corners
  EXPECT_EQ(strip.numFaces(), 3);
}

// A blade, ground down nearly to its edge.
TEST(IntersectSurface, CutsThinPartsInTheUnitOfTheKernelsTolerance) {
  for (const double millimetre : {1.0, 0.001, 1 / 25.4}) {
    const msf::ScopedValue tolerance(NQ_tol_dist, millimetre * NQ_tol_dist);
    Topology t;
    const Vector length(100 * millimetre, 0, 0), width(0, 20 * millimetre, 0);
    Expansion blank(kr::set<Entity>{
        addPlate(t, {Point(), Point() + length, Point() + length + width, Point() + width})});
    extrude(t, blank, {0, 0, 2 * millimetre}, tolerances());
    IntersectSurface(t, tolerances()).intersect({{0, 0, 0.1 * millimetre}, Normal(0, -1.8, 20)});
    EXPECT_EQ(t.numFaces(), 10) << millimetre;
  }
}

// In metres, 5,000 km from the origin.
TEST(IntersectSurface, CutsBuildingsAtNationalCoordinates) {
  const msf::ScopedValue tolerance(NQ_tol_dist, 0.001 * NQ_tol_dist);
  const Point site(3.4e6, 4.1e6, 250);
  const struct {
    const char* name;
    kr::Reference<Topology> topology;
    int numSides;
  } cases[] = {
      {"house", built(Box(nullptr, tolerances(), site, Normal::xAxis, Normal::yAxis, 9, 12, 6)), 4},
      {"tower", built(ClosedCylinder(tolerances(), true, {0, 0, 1}, site, 4, 30)), 1},
  };
  for (const auto& [name, t, numSides] : cases) {
    const int numFaces = t->numFaces();
    IntersectSurface(*t, tolerances()).intersect({site + Vector(1, 2, 3), Normal(0.1, 0, 1)});
    EXPECT_EQ(t->numFaces(), numFaces + numSides) << name;
    EXPECT_TRUE(fitsTogether(*t, 1e-6)) << name;
  }
}

TEST(IntersectSurface, CutsAPipeWhoseSeamIsSlightlyOpen) {
  Topology t;
  const Edge rim = addCircle(t, {}, 8);
  const Point start = rim.v1().position();
  setCurveWithEndPoints(t, rim, withEndsAt(rim.curve(), start, start + Vector(1e-3, 0, 2e-3)),
                        false);
  Expansion expansion(kr::set<Entity>{rim});
  extrude(t, expansion, {0, 0, 10}, tolerances());
  IntersectSurface(t, tolerances()).intersect({{0, 0, 5}, Normal::zAxis});
  EXPECT_EQ(t.numFaces(), 2);
}

// A neighbour's cut has left a vertex on the slanted side of the tip. There the face is a quarter
// as wide as the tip is long, and at last narrower than what counts as one place.
TEST(IntersectSurface, CutsTheTipOfAThinWedge) {
  for (const double length : {0.04, 0.006, 0.002}) {
    Topology t;
    const double origin[] = {0, 0, 0}, right[] = {100, 0, 0}, up[] = {0, 25, 0};
    const Face wedge =
        t.allocFace(compactSurface(krNQ::OwnedSurface(nq_srf_pln(origin, right, up))));
    addLoopOnSurface(t, wedge, {{0, 0}, {1, 1}, {0, 1}});
    const Point cut(100 - length, 25 - length / 4, 0);
    Edge rest;
    splitEdge(t, t.firstEdge(), rest, cut);
    IntersectSurface(t, tolerances()).intersect({cut, Normal::xAxis});
    EXPECT_EQ(t.numFaces(), 2) << length;
  }
}

// The opening of a door: a jamb over [0, 1], the arch by its angle and a jamb by its length.
TEST(IntersectSurface, CutsAnEdgeJoinedFromUnlikePieces) {
  constexpr double kRadius = 350, kHeight = 1000;
  const SplineRef opening = compactSpline(
      kernelCurve({bezierCurve({{kRadius, -kHeight, 0}, {kRadius, 0, 0}}), circle({}, kRadius, kPi),
                   lineCurve({-kRadius, 0, 0}, {-kRadius, -kHeight, 0})})
          .get());
  for (const Plane& plane : {Plane({0, -400, 0}, Normal::yAxis), Plane({0, 200, 0}, Normal::yAxis),
                             Plane({0.2, 0, 0}, Normal::xAxis)}) {
    Topology t;
    const Face wall =
        addPolygon(t, {{-450, -1100, 0}, {450, -1100, 0}, {450, 450, 0}, {-450, 450, 0}});
    const Edge arch = addCurve(t, opening), sill = addLine(t, arch.v2(), arch.v1());
    t.allocLoop(wall, kr::vector<Edge>{sill, arch}, kr::vector<bool>{true, true});
    makePolygonFace(t, Normal::zAxis, wall);
    IntersectSurface(t, tolerances()).intersect(plane);
    EXPECT_EQ(t.numFaces(), 2);
    EXPECT_TRUE(isDividedBy(t, plane));
    EXPECT_TRUE(fitsTogether(t, 1e-3));
    EXPECT_TRUE(hasArea(t, 900 * 1550 - 2 * kRadius * kHeight - kPi * kRadius * kRadius / 2));
  }
}

// At the corners the wall hardly moves with its parameter.
TEST(IntersectSurface, CutsTheWallOfAnOutlineWithoutHandles) {
  const Point corners[] = {{0, 0, 0}, {10, 0, 0}, {10, 10, 0}, {0, 10, 0}};
  kr::vector<SplineRef> sides;
  for (int i = 0; i < 4; ++i) {
    const Point &from = corners[i], &to = corners[(i + 1) % 4];
    sides.append(bezierCurve({from, from, to, to}));
  }
  for (const Plane& plane :
       {Plane({0, 0, 2}, Normal::zAxis), Plane({5, 5, 2}, Normal(0.2, 0.1, 1))}) {
    Topology t;
    const Vertex start = t.allocVertex(corners[0]);
    const Edge outline = t.allocEdge(start, start);
    setCurveWithEndPoints(t, outline, compactSpline(kernelCurve(sides).get()), false);
    t.allocLoop(t.allocFace(nullptr), outline, false);
    makePolygonFace(t, Normal::zAxis, t.firstFace());
    Expansion box(allFaces(t));
    extrude(t, box, {0, 0, 4}, tolerances());
    IntersectSurface(t, tolerances()).intersect(plane);
    EXPECT_EQ(t.numFaces(), 4);
    EXPECT_TRUE(isDividedBy(t, plane));
    EXPECT_TRUE(enclosesSolid(t, 360, 400));
  }
}

// One edge leads round the cut corner and on round a square one. Its parameter curves on the plate
// and on the wall run at slightly different paces.
TEST(IntersectSurface, CutsABoardThroughARoundCorner) {
  constexpr double kRadius = 25, kArea = 100 * 40 - (1 - kPi / 4) * kRadius * kRadius;
  Topology t;
  const Edge outline =
      addCurve(t, compactSpline(kernelCurve({circle({75, 15, 0}, kRadius, kPi / 2),
                                             bezierCurve({{75, 40, 0}, {0, 40, 0}}),
                                             bezierCurve({{0, 40, 0}, {0, 0, 0}})})
                                    .get()));
  const Vertex corner = t.allocVertex({100, 0, 0});
  t.allocLoop(
      t.allocFace(nullptr),
      kr::vector<Edge>{outline, addLine(t, outline.v2(), corner), addLine(t, corner, outline.v1())},
      kr::vector<bool>{false, false, false});
  setPlanarCapSurface(tolerances(), t, t.firstFace());
  Expansion board(allFaces(t));
  extrude(t, board, {0, 0, 5}, tolerances());
  IntersectSurface(t, tolerances()).intersect({{0, 34, 0}, Normal::yAxis});
  EXPECT_TRUE(enclosesSolid(t, 2 * kArea + 5 * (280 - (2 - kPi / 2) * kRadius), 5 * kArea));
}

// Each side of the slot has a thousandth of the edge's domain, as the long pieces go by length.
TEST(IntersectSurface, CutsANarrowSlotBetweenLongPieces) {
  const Point ends[] = {{500, -100, 0}, {30, 0, 0},  {30, 700, 0},
                        {-70, 700, 0},  {-70, 0, 0}, {-500, -100, 0}};
  const SplineRef slot =
      compactSpline(kernelCurve({lineCurve(ends[0], ends[1]), bezierCurve({ends[1], ends[2]}),
                                 bezierCurve({ends[2], ends[3]}), bezierCurve({ends[3], ends[4]}),
                                 lineCurve(ends[4], ends[5])})
                        .get());
  Topology t;
  const Face plate =
      addPolygon(t, {{-600, -200, 0}, {600, -200, 0}, {600, 800, 0}, {-600, 800, 0}});
  const Edge edge = addCurve(t, slot), base = addLine(t, edge.v2(), edge.v1());
  t.allocLoop(plate, kr::vector<Edge>{base, edge}, kr::vector<bool>{true, true});
  makePolygonFace(t, Normal::zAxis, plate);
  const Plane plane({0, 380, 0}, Normal::yAxis);
  IntersectSurface(t, tolerances()).intersect(plane);
  EXPECT_TRUE(isDividedBy(t, plane));
  EXPECT_TRUE(fitsTogether(t, 1e-3));
  EXPECT_TRUE(hasArea(t, 1200 * 1000 - 550 * 100 - 100 * 700));
}

// The other side of the notch is near each crossing, too, and the walls are one creased surface.
TEST(IntersectSurface, CutsASolidBesideANotchsTip) {
  const Point ends[] = {{0, 38, 0}, {18, 12, 0}, {18.5, 35, 0}, {31, 43, 0}};
  for (double height : {12.02, 12.7, 13.0}) {
    Topology t;
    const Edge edge = addCurve(
        t, compactSpline(kernelCurve({lineCurve(ends[0], ends[1]), lineCurve(ends[1], ends[2]),
                                      lineCurve(ends[2], ends[3])})
                             .get()));
    const Vertex corner = t.allocVertex({31, 0, 0}), origin = t.allocVertex({});
    t.allocLoop(t.allocFace(nullptr),
                kr::vector<Edge>{edge, addLine(t, edge.v2(), corner), addLine(t, corner, origin),
                                 addLine(t, origin, edge.v1())},
                kr::vector<bool>{false, false, false, false});
    makePolygonFace(t, Normal::zAxis, t.firstFace());
    Expansion expansion(allFaces(t));
    extrude(t, expansion, {0, 0, 40}, tolerances());
    const Plane plane({0, height, 0}, Normal::yAxis);
    IntersectSurface(t, tolerances()).intersect(plane);
    EXPECT_TRUE(isDividedBy(t, plane)) << height;
    EXPECT_TRUE(fitsTogether(t, 1e-3)) << height;
  }
}

TEST(IntersectSurface, CutsAFaceShorterThanTheKernelsTolerance) {
  constexpr double kSize = 5e-6;
  const auto t =
      built(PlanarRect(nullptr, tolerances(), {}, Normal::xAxis, Normal::yAxis, 20 * kSize, kSize));
  IntersectSurface(*t, tolerances()).intersect({{10 * kSize, 0, 0}, Normal::xAxis});
  EXPECT_EQ(t->numFaces(), 2);
}

TEST(IntersectSurface, TouchesAHoleOnItsVertex) {
  for (bool reversed : {false, true}) {
    Topology t;
    const Face plate = addPolygon(t, {{0, 0, 0}, {4, 0, 0}, {4, 4, 0}, {0, 4, 0}});
    t.allocLoop(plate, addCircle(t, {2, 2, 0}, 1), true);
    makePolygonFace(t, Normal::zAxis, plate);
    if (reversed) reverseFace(t, plate);
    IntersectSurface(t, tolerances()).intersect({{3, 0, 0}, Normal::xAxis});
    EXPECT_EQ(t.numFaces(), 2);
    EXPECT_TRUE(fitsTogether(t));
    EXPECT_TRUE(hasArea(t, 16 - kPi));
  }
}

// The vertex lies where a side passes into a small round.
TEST(IntersectSurface, PassesARoundCornerOfAHoleWithinTheTolerance) {
  for (const Normal& normal : {Normal::xAxis, Normal(-1, 0, 0)}) {
    Topology t;
    const Face plate = addPolygon(t, {{0, 0, 0}, {4, 0, 0}, {4, 4, 0}, {0, 4, 0}});
    const std::vector<Vertex> v =
        addVertices(t, {{1.022, 1, 0}, {1, 2, 0}, {1.02, 2.02, 0}, {3, 2.02, 0}, {3, 1, 0}});
    const Edge round = t.allocEdge(v[1], v[2]);
    setCurveWithEndPoints(t, round, bezierCurve({{1, 2, 0}, {0.99956, 2.02, 0}, {1.02, 2.02, 0}}),
                          false);
    t.allocLoop(plate,
                kr::vector<Edge>{addLine(t, v[0], v[1]), round, addLine(t, v[2], v[3]),
                                 addLine(t, v[3], v[4]), addLine(t, v[4], v[0])},
                kr::vector<bool>{false, false, false, false, false});
    makePolygonFace(t, Normal::zAxis, plate);
    const double area = measure(t).area;
    IntersectSurface(t, tolerances()).intersect({{0.9991, 0, 0}, normal});
    EXPECT_EQ(t.numFaces(), 2);
    EXPECT_TRUE(hasArea(t, area));
  }
}

TEST(IntersectSurface, ReachesAVertexWhoseEdgeTouchesThePlane) {
  Topology t;
  Expansion profile(
      kr::set<Entity>{addCurve(t, bezierCurve({{5, 0, 0}, {5, 0, 0.15}, {5.25, 0, 0.5}}))});
  revolve(t, profile, {{}, Normal::zAxis}, 7, tolerances());
  const double area = measure(t).area;
  const Plane plane({5, 0, 0}, Normal::xAxis);
  IntersectSurface(t, tolerances()).intersect(plane);
  EXPECT_EQ(countsOf(t), (std::array{4, 7, 3}));
  EXPECT_TRUE(isDividedBy(t, plane));
  EXPECT_TRUE(hasArea(t, area));
}

// One side of the outline lies on the axis, or two that meet in the plane.
TEST(IntersectSurface, ASliceOfATurnedPartCanBeClosed) {
  const std::vector<Point> outlines[] = {{{}, {2, 0, 0}, {2, 0, 6}, {0, 0, 6}},
                                         {{}, {2, 0, 0}, {2, 0, 6}, {0, 0, 6}, {0, 0, 3}}};
  for (const std::vector<Point>& outline : outlines) {
    Topology t;
    const Face profile = addPolygon(t, outline);
    makePolygonFace(t, Normal::yAxis, profile);
    Expansion chosen(kr::set<Entity>{profile});
    revolve(t, chosen, {Point::origin, Normal::zAxis}, 1, tolerances());
    IntersectSurface(t, tolerances()).intersect({{0, 0, 3}, Normal::zAxis});
    Deleter upper;
    for (Face face = t.firstFace(); face; face = t.next(face))
      if (std::ranges::any_of(coedgesOf(face), [](Coedge c) { return c.v1().position().z > 3.1; }))
        upper.deleteFace(face);
    upper.apply(t);
    kr::vector<Edge> open, rim;
    kr::vector<bool> reversed;
    for (Edge edge = t.firstEdge(); edge; edge = t.next(edge))
      if (edge.numCoedges() == 1 && edge.curve()) open.append(edge);
    EdgeChain chain;
    ASSERT_TRUE(chain.create(open) && chain.isClosed());
    for (const EdgeLink& link : chain.edges())
      rim.append(link.edge), reversed.append(link.reversed);
    setPlanarCapSurface(tolerances(), t, t.allocLoop(t.allocFace(nullptr), rim, reversed).face());
    EXPECT_TRUE(enclosesSolid(t, 4 + 12 + 6, 6));
  }
}

TEST(IntersectSurface, GoesAroundHoles) {
  for (const Plane& plane : {Plane({2, 0, 0}, Normal::xAxis), Plane({3.5, 0, 0}, Normal(-1, 0, 0)),
                             Plane({0, 0, 0}, Normal(1, -1, 0)), Plane({1, 0, 0}, Normal::xAxis)}) {
    Topology t;
    addFrame(t);
    IntersectSurface(t, tolerances()).intersect(plane);
    EXPECT_EQ(t.numFaces(), 2);
    EXPECT_TRUE(isDividedBy(t, plane));
    EXPECT_TRUE(fitsTogether(t));
    EXPECT_TRUE(hasArea(t, 12));
  }
  // Between the arms of a hole like a U lies a tongue, with a hole of its own.
  Topology t;
  addPlate(
      t, {{0, 0, 0}, {9, 0, 0}, {9, 9, 0}, {0, 9, 0}},
      {{{1, 1, 0}, {1, 8, 0}, {2, 8, 0}, {2, 2, 0}, {7, 2, 0}, {7, 8, 0}, {8, 8, 0}, {8, 1, 0}},
       {{4, 3, 0}, {4, 4, 0}, {5, 3, 0}}});
  const Plane plane({0, 6, 0}, Normal::yAxis);
  IntersectSurface(t, tolerances()).intersect(plane);
  EXPECT_EQ(t.numFaces(), 3);
  EXPECT_TRUE(isDividedBy(t, plane));
  EXPECT_TRUE(hasArea(t, 81 - 19 - 0.5));
}

TEST(FaceMeshes, AnIsoCurveIsShownAcrossTheFace) {
  const Solid solid = can();
  Topology& t = *solid.topology;
  const Face wall = t.firstFace();
  const krNQ::OwnedSpline around = kernelSpline(isoCurve(wall.surface(), 1, 0.5));
  EXPECT_FALSE(tessellateFaceIsoparm(t.next(wall), around, 1, 0.01, 10));  // a cap
  const auto expectRightAcross = [&](Face face) {
    const auto mesh = tessellateFaceIsoparm(face, around, 1, 0.01, 10);
    ASSERT_TRUE(mesh);
    EXPECT_NEAR(mesh->getAttributes("T")->asFloat()[0], 0, 1e-6);
    EXPECT_NEAR(mesh->getAttributes("T")->asFloat()[mesh->getNumVertices() - 1], 1, 1e-6);
  };
  expectRightAcross(wall);
  expectRightAcross(IsoSplit(t, wall, 0, 0.25).newFace);
  expectRightAcross(wall);

  Topology cap;  // across the seam, where the curve ends
  addCap(cap, kPi / 2);
  const SurfaceRef ballSurface = cap.firstFace().surface();
  const auto mesh = tessellateFaceIsoparm(
      cap.firstFace(), kernelSpline(isoCurve(ballSurface, 0, domainOf(*ballSurface).mid().x)), 0,
      0.001, 5);
  ASSERT_TRUE(mesh);
  for (int i = 0; i < mesh->getNumVertices(); ++i) EXPECT_GT(mesh->getVertices()[i].z, 0.299);
}

TEST(FaceMeshes, FillingLeavesHolesOpen) {
  const auto filled = [](Face face) {
    return krTess::test::measure({fillFace(face, krTess::test::adaptive(0.01))});
  };
  Topology t;
  EXPECT_EQ(filled(addPolygon(t, {{0, 0, 0}, {1, 0, 0}, {0, 1, 1}})).triangles, 1);
  EXPECT_EQ(filled(t.allocFace(nullptr)).triangles, 0);
  EXPECT_NEAR(filled(addFrame(t)).area, 12, 1e-5);
  // Both holes are nearest to one corner.
  EXPECT_NEAR(
      filled(addPlate(t, {{0, 0, 0}, {20, 0, 0}, {20, 20, 0}, {0, 20, 0}},
                      {{{5, 1, 0}, {7, 2, 0}, {7, 1, 0}}, {{1, 5, 0}, {1, 7, 0}, {2, 7, 0}}}))
          .area,
      398, 1e-4);
}

}  // namespace
}  // namespace krModeling::CNetTopo::test
