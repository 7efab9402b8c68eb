#include "modeldefn/toponet/TestSolids.h"
#include "modeldefn/toponet/build/Extrude.h"
#include "modeldefn/toponet/build/OffsetFace.h"
#include "modeldefn/toponet/build/Revolve.h"
#include "modeldefn/toponet/primitives/CurvedShapes.h"
#include "modeldefn/toponet/primitives/OpenShapes.h"
#include "modeldefn/toponet/primitives/PolyhedralShapes.h"
#include "modeldefn/toponet/repair/FaceEdits.h"
#include "modeldefn/toponet/repair/Manifold.h"
#include "modeldefn/toponet/surfaces/BoundarySurfaces.h"

namespace krModeling::CNetTopo::test {
namespace {

using krLinear::Normal;

std::pair<int, int> badVerticesAndEdges(const Topology& t) {
  kr::set<Vertex> vertices;
  kr::set<Edge> edges;
  const bool manifold = isCNetManifold(t, vertices, edges);
  EXPECT_EQ(manifold, vertices.isEmpty() && edges.isEmpty());
  return {vertices.size(), edges.size()};
}

TEST(FaceEdits, DetachingKeepsSeamsAndShapes) {
  const auto t = built(ClosedCylinder(tolerances(), true, Vector::zAxis, Point::origin, 1, 1));
  const Face wall = t->firstFace(), top = t->next(wall);
  EXPECT_TRUE(isFaceClosed(wall) && !isFaceClosed(top) && !isFaceSingular(wall));
  EXPECT_TRUE(isFaceSingular(built(ClosedCone(tolerances(), false, {0, 0, 1}, {}))->firstFace()));
  detachFace(*t, top);
  EXPECT_EQ(countsOf(*t), (std::array{3, 4, 3}));
  detachFace(*t, wall);
  EXPECT_EQ(countsOf(*t), (std::array{4, 5, 3}));
  EXPECT_TRUE(isFaceClosed(wall));
  EXPECT_TRUE(fitsTogether(*t));
  EXPECT_TRUE(hasArea(*t, 4 * kPi));

  const auto bare = built(TriPrism(tolerances(), false));
  const std::string before = describe(*bare);
  detachFace(*bare, bare->firstFace());
  EXPECT_EQ(describe(*bare), before);
}

TEST(Manifold, FindsAndPartsWhatIsNot) {
  const auto bowTie = [] {
    const kr::Reference<Topology> t = new Topology;
    const std::vector<Vertex> v =
        addVertices(*t, {{}, {1, 1, 0}, {-1, 1, 0}, {-1, -1, 0}, {1, -1, 0}});
    addLoop(*t, t->allocFace(nullptr), {v[0], v[1], v[2]});
    addLoop(*t, t->allocFace(nullptr), {v[0], v[3], v[4]});
    return t;
  };
  const struct {
    const char* name;
    kr::Reference<Topology> topology;
    std::pair<int, int> bad;
    int edgesAfter;
  } cases[] = {
      {"cube", built(Cube(tolerances())), {0, 0}, 12},
      {"seams", built(ClosedTorus(tolerances(), 2, 1, {0, 0, 1}, {})), {0, 0}, 2},
      {"seam and caps", built(ClosedCylinder(tolerances(), true, {0, 0, 1}, {}, 1, 1)), {0, 0}, 3},
      {"wire on a face", built(HornedSquare(tolerances())), {1, 0}, 5},
      {"fins", built(SharkFin(tolerances(), 4)), {0, 1}, 11},
      {"bow tie", bowTie(), {1, 0}, 6},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(badVerticesAndEdges(*c.topology), c.bad);
    makeCNetManifold(*c.topology);
    EXPECT_EQ(badVerticesAndEdges(*c.topology), std::pair(0, 0));
    EXPECT_EQ(c.topology->numEdges(), c.edgesAfter);
    EXPECT_TRUE(fitsTogether(*c.topology));
  }
  const auto fins = built(SharkFin(tolerances(), 3));
  fins->setCurve(fins->firstEdge(), nullptr, 0, 0, false);
  makeCNetManifold(*fins);  // it must end
  EXPECT_EQ(badVerticesAndEdges(*fins), std::pair(0, 1));
}

TEST(Manifold, CleansACopyOfWingsAndInnerWalls) {
  const auto t = built(Octahedron(tolerances(), 1, Vector::zAxis, Point::origin));
  const Vertex east = vertexAt(*t, {1, 0, 0}), north = vertexAt(*t, {0, 1, 0});
  const Vertex west = vertexAt(*t, {-1, 0, 0}), south = vertexAt(*t, {0, -1, 0});
  setBoundarySurface(*t, addLoop(*t, t->allocFace(nullptr), {east, north, west, south}).face());
  const Vertex tip = t->allocVertex({2, 2, 0});
  setBoundarySurface(*t, addLoop(*t, t->allocFace(nullptr), {east, north, tip}).face());
  reverseFace(*t, t->firstFace());
  const std::string before = describe(*t);

  ComputeManifold cleaner(*t);
  const auto perform = [&] {
    Topology* result = nullptr;
    EXPECT_TRUE(cleaner.perform(result));
    return kr::Reference<Topology>(result);
  };
  EXPECT_EQ(perform()->numFaces(), 10);
  cleaner.deleteWingedFacesOnNMEdge(true);
  EXPECT_EQ(countsOf(*perform()), (std::array{6, 12, 9}));
  cleaner.deleteInsideNMface(true);
  EXPECT_EQ(badVerticesAndEdges(*perform()), std::pair(0, 0));
  EXPECT_TRUE(isSolid(*perform(), 4 * std::sqrt(3.0), 4 / 3.0));
  cleaner.makeOriented(false);
  EXPECT_TRUE(perform()->firstFace().reversed());
  EXPECT_EQ(describe(*t), before);
}

void addSquares(Topology& t) {
  std::vector<Point> points;
  for (int i = 0; i < 16; ++i) points.emplace_back(i / 4, i % 4, 0);
  const std::vector<Vertex> v = addVertices(t, points);
  for (int i = 0; i < 12; ++i)
    if (i % 4 < 3)
      makePolygonFace(
          t, Normal::zAxis,
          addLoop(t, t.allocFace(nullptr), {v[i], v[i + 4], v[i + 5], v[i + 1]}).face());
}

void addSquaresAroundAHole(Topology& t) {
  addSquares(t);
  Face middle = t.firstFace();
  for (int i = 0; i < 4; ++i) middle = t.next(middle);
  t.deleteFace(middle);
}

// Two arcs cut a corner off a square, whose sides they touch.
void addRoundedSquare(Topology& t) {
  const double middle = 1 + std::sqrt(0.5);
  const std::vector<Vertex> v = addVertices(
      t, {{0, 0, 0}, {2, 0, 0}, {2, 1, 0}, {2, 2, 0}, {1, 2, 0}, {0, 2, 0}, {middle, middle, 0}});
  const SplineRef arc = circle({1, 1, 0}, 1, kPi / 2);
  setCurveProjectVertices(t, t.allocEdge(v[2], v[6]), arc, false);
  setCurveProjectVertices(t, t.allocEdge(v[6], v[4]), arc, false);
  for (const std::vector<Vertex>& corners :
       {std::vector{v[0], v[1], v[2], v[6], v[4], v[5]}, {v[2], v[3], v[4], v[6]}})
    makePolygonFace(t, Normal::zAxis, addLoop(t, t.allocFace(nullptr), corners).face());
}

kr::Reference<Topology> withoutInsideFaces(const Topology& t) {
  ComputeManifold cleaner(t);
  cleaner.deleteInsideNMface(true);
  Topology* result = nullptr;
  EXPECT_TRUE(cleaner.perform(result));
  return kr::Reference<Topology>(result);
}

// The end faces of the middle square have only edges with three faces or more, as walls inside
// have. Turned all round, the sheet itself is left within the body.
TEST(Manifold, OfSweptSheetsOnlyTheOutsideStays) {
  const struct {
    const char* name;
    void (*addSheet)(Topology&);
    bool isTurned, isSheetDeleted;
    double area, volume;
  } cases[] = {
      {"squares", addSquares, false, false, 42, 18},
      {"squares, turned", addSquares, true, false, 84 * kPi, 63 * kPi},
      {"squares, turned, without the sheet", addSquares, true, true, 84 * kPi, 63 * kPi},
      {"a hollow ring of squares", addSquaresAroundAHole, true, false, 112 * kPi, 56 * kPi},
      {"a wall of two faces that touches the outside", addRoundedSquare, false, false, 24, 8},
      {"a hollow ring", [](Topology& t) { addFrame(t); }, true, false, 192 * kPi, 96 * kPi},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Topology t;
    c.addSheet(t);
    const kr::set<Entity> sheet = allFaces(t);
    Expansion chosen(sheet);
    if (c.isTurned)
      revolve(t, chosen, {{-2, 0, 0}, Normal::yAxis}, 2 * kPi, tolerances());
    else
      extrude(t, chosen, {0, 0, 2}, tolerances());
    if (c.isSheetDeleted)
      for (const Entity& face : sheet) t.deleteFace(face.asFace());
    const auto body = withoutInsideFaces(t);
    EXPECT_TRUE(isSolid(*body, c.area, c.volume));
    EXPECT_EQ(badVerticesAndEdges(*body), std::pair(0, 0));
  }
}

// Each half has a pocket, and they meet in a frame.
TEST(Manifold, AHousingOfTwoHalvesStaysHollow) {
  Topology t;
  const kr::vector<Loop> rims = loopsOf(addFrame(t));
  for (int half : {1, -1})
    for (int i : {0, 1}) {
      kr::set<Entity> rim;
      for (Coedge coedge : coedgesOf(rims[i])) rim.insert(coedge.edge());
      Expansion chosen(rim);
      const double low = i, high = 4 - i, z = half * (2 - i);
      extrude(t, chosen, {0, 0, z}, tolerances());
      const std::vector<Vertex> corners{vertexAt(t, {low, low, z}), vertexAt(t, {high, low, z}),
                                        vertexAt(t, {high, high, z}), vertexAt(t, {low, high, z})};
      makePolygonFace(t, Normal::zAxis, addLoop(t, t.allocFace(nullptr), corners).face());
    }
  EXPECT_TRUE(isSolid(*withoutInsideFaces(t), 96 + 24, 64 - 8));
}

void addMiddleOfFrame(Topology& t, double z) {
  const std::vector<Vertex> corners{vertexAt(t, {1, 1, z}), vertexAt(t, {3, 1, z}),
                                    vertexAt(t, {3, 3, z}), vertexAt(t, {1, 3, z})};
  makePolygonFace(t, Normal::zAxis, addLoop(t, t.allocFace(nullptr), corners).face());
}

void extrudeFrom(Topology& t, double z, bool withFrame, bool withMiddle, double height) {
  kr::set<Entity> level;
  for (Face face = t.firstFace(); face; face = t.next(face))
    if ((loopsOf(face).size() == 2 ? withFrame : withMiddle) &&
        std::ranges::all_of(coedgesOf(face), [&](Coedge c) { return c.v1().position().z == z; }))
      level.insert(face);
  Expansion chosen(level);
  extrude(t, chosen, {0, 0, height}, tolerances());
}

// Into the plate, from a part of its top, which then grows into a head or gets a cover.
TEST(Manifold, SunkPinsBecomePartOfTheBody) {
  for (const bool isCovered : {false, true}) {
    kr::Reference<Topology> t = new Topology;
    addFrame(*t);
    addMiddleOfFrame(*t, 0);
    extrudeFrom(*t, 0, true, true, 2);
    t = withoutInsideFaces(*t);
    extrudeFrom(*t, 2, false, true, -1);
    extrudeFrom(*t, 2, isCovered, true, 1);
    EXPECT_TRUE(isSolid(*withoutInsideFaces(*t), isCovered ? 80 : 72, isCovered ? 48 : 36));
  }
}

// Its floor and walls are cleaned before they get a lid. A block is made alike. A face of the body
// may look inwards until it is cleaned again.
TEST(Manifold, AHousingStaysHollowUnderItsLid) {
  for (const bool isHousing : {false, true}) {
    kr::Reference<Topology> t = new Topology;
    addFrame(*t);
    addMiddleOfFrame(*t, 0);
    extrudeFrom(*t, 0, true, true, 1);
    extrudeFrom(*t, 1, true, !isHousing, 2);
    t = withoutInsideFaces(*t);
    if (isHousing) addMiddleOfFrame(*t, 3);
    extrudeFrom(*t, 3, true, true, 1);
    reverseFace(*t, t->firstFace());
    EXPECT_TRUE(
        isSolid(*withoutInsideFaces(*t), isHousing ? 96 + 24 : 96, isHousing ? 64 - 8 : 64));
  }
}

void reverseEverySecondFace(Topology& t) {
  bool turn = false;
  for (Face face = t.firstFace(); face; face = t.next(face))
    if ((turn = !turn)) reverseFace(t, face);
}

TEST(Orientation, NormalsComeToPointOutOfTheMaterial) {
  const Vector axis(1, 2, 2);
  const auto hollow = built(Cube(tolerances(), Point::origin));
  Sphere(hollow.get(), tolerances(), {0.4, 0, 0}, Point::origin, axis, true).createAll();
  const kr::Reference<Topology> bentWalls = new Topology;
  const Vertex ends[] = {bentWalls->allocVertex({0, 0, 0}), bentWalls->allocVertex({10, 10, 0})};
  kr::vector<Edge> sides;
  for (const Point& corner : {Point(10, 0, 0), Point(0, 10, 0)}) {
    const Vertex &from = ends[sides.size()], &to = ends[1 - sides.size()];
    sides.append(bentWalls->allocEdge(from, to));
    const kr::vector<SplineRef> legs{lineCurve(from.position(), corner),
                                     lineCurve(corner, to.position())};
    setCurveWithEndPoints(*bentWalls, sides.back(), compactSpline(kernelCurve(legs).get()), false);
  }
  const Face plate =
      bentWalls->allocLoop(bentWalls->allocFace(nullptr), sides, {false, false}).face();
  makePolygonFace(*bentWalls, krLinear::Normal::zAxis, plate);
  Expansion all(kr::set<Entity>{plate});
  extrude(*bentWalls, all, {0, 0, -4}, tolerances());
  // The edge on the axis sweeps a wall without area, whose normal is rounding.
  const kr::Reference<Topology> wedge = new Topology;
  const Face section = addPolygon(*wedge, {{0, 0, 0}, {1, 0, 0}, {0.6, -0.6, 0.8}, {0, -0.6, 0.8}});
  makePolygonFace(*wedge, Normal(0, 0.8, 0.6), section);
  Expansion profile(kr::set<Entity>{section});
  revolve(*wedge, profile, {Point(), Normal(0, -0.6, 0.8)}, 1.2, tolerances());
  const kr::Reference<Topology> tent = new Topology;
  Expansion slope(kr::set<Entity>{addCurve(*tent, lineCurve({6, 0, 0}, {0, 0, 6}))});
  revolve(*tent, slope, {Point(), Normal::zAxis}, 5 * kPi / 3, tolerances());
  OffsetFace(*tent, tolerances())(tent->firstFace(), 1);
  const kr::Reference<Topology> blade = new Topology;
  addPlate(*blade, {{2e-3, 2e-4, 0}, {0, 0, 0}, {20, 0, 0}, {10, 5, 0}});
  Expansion outline(allFaces(*blade));
  extrude(*blade, outline, {0, 0, 1}, tolerances());
  const auto stack = built(Cube(tolerances(), Point::origin));
  Box(stack.get(), tolerances(), {-0.5, -0.5, 0.5}, Normal::xAxis, Normal::yAxis, 1, 1, 1)
      .createAll();
  const auto sunk = built(Cube(tolerances(), Point::origin));
  Sphere(sunk.get(), tolerances(), {0, 0, 1}, {0, 0, 0.5}, axis, false).createAll();
  const struct {
    const char* name;
    kr::Reference<Topology> topology;
    double area, volume;
  } cases[] = {
      {"prism", built(TriPrism(tolerances(), true)), 3 + std::sqrt(2.0), 0.5},
      {"sphere", built(Sphere(tolerances(), axis, {}, true)), kPi, kPi / 6},
      {"torus", built(Torus(tolerances(), 1, 0.5, axis, {})), 2 * kPi * kPi, kPi * kPi / 2},
      {"band", built(Cylinder(tolerances(), true)), 4 * kPi, kPi},
      {"thin sheet",
       built(Box(tolerances(), {}, krLinear::Normal::xAxis, krLinear::Normal::yAxis, 0.1, 0.1,
                 0.0005)),
       0.0202, 5e-6},
      {"hollow cube", hollow, 6 + 0.64 * kPi, 1 - 0.256 * kPi / 3},
      {"walls with a corner in the middle", bentWalls, 200 + 160, 400},
      {"wedge of a cone", wedge, 1.6 + 1.2 * (0.68 + 0.8 * std::hypot(1, 0.4)), 0.392},
      {"blade with a sliver on its edge", blade, 142.35, 50.00},
      {"cubes that touch", stack, 12, 2},
      {"thick tent, open in front", tent, 282.54, 118.20},
      {"ball half sunk in a cube", sunk, 6 + kPi, 1 + kPi / 6},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Topology& t = *c.topology;
    EXPECT_TRUE(enclosesSolid(*kr::Reference<Topology>(t.clone()), c.area, c.volume));
    reverseEverySecondFace(t);
    EXPECT_TRUE(enclosesSolid(t, c.area, c.volume));
  }
}

// For shapes about the origin.
int countFacesTowardsOrigin(const Topology& t) {
  int count = 0;
  for (Face face = t.firstFace(); face; face = t.next(face)) {
    Point middle;
    Normal normal;
    face.evaluate(face.paramBBox().mid(), middle, normal);
    count += middle.asVector() * normal < 0;
  }
  return count;
}

TEST(Orientation, HoldsForOpenShapesCardsAndHolesThatAreWoundLikeTheirOutline) {
  for (int lid = 0; lid < 6; ++lid) {
    const auto tray = built(Cube(tolerances(), Point::origin));
    Face face = tray->firstFace();
    for (int i = 0; i < lid; ++i) face = tray->next(face);
    tray->deleteFace(face);
    reverseEverySecondFace(*tray);
    orientOutwards(*tray);
    EXPECT_EQ(countFacesTowardsOrigin(*tray), 0) << "without face " << lid;
  }
  Topology bowl;
  Expansion rib(
      {addCurve(bowl, bezierCurve({{0, 0, -1}, {0.55, 0, -1}, {1, 0, -0.55}, {1, 0, 0}}))});
  revolve(bowl, rib, {Point::origin, Normal::zAxis}, 2 * kPi, tolerances());
  for (int i = 0; i < 2; ++i) {
    orientOutwards(bowl);
    EXPECT_EQ(countFacesTowardsOrigin(bowl), 0);
    reverseFace(bowl, bowl.firstFace());
  }
  // With flanges at both ends, which look at each other. They have more faces than a plain wall,
  // and more area than a short one.
  const std::vector<std::vector<Point>> profiles{
      {{1.3, 0, -1}, {1, 0, -1}, {1, 0, 1}, {1.3, 0, 1}},
      {{2, 0, -1}, {1, 0, -1}, {1, 0, -0.5}, {1, 0, 0}, {1, 0, 0.5}, {1, 0, 1}, {2, 0, 1}}};
  for (const std::vector<Point>& profile : profiles) {
    Topology duct;
    const std::vector<Vertex> corners = addVertices(duct, profile);
    kr::set<Entity> lines;
    for (size_t i = 1; i < corners.size(); ++i)
      lines.insert(addLine(duct, corners[i - 1], corners[i]));
    Expansion outline(lines);
    revolve(duct, outline, {Point::origin, Normal::zAxis}, 2 * kPi, tolerances());
    for (int i = 0; i < 2; ++i) {
      orientOutwards(duct);
      EXPECT_EQ(countFacesTowardsOrigin(duct), 2);
      reverseEverySecondFace(duct);
    }
  }
  Topology card;
  const std::vector<Vertex> corners =
      addVertices(card, {{0.1, 0.2, 0.3}, {4, 0, 1}, {4.2, 4, 1.7}, {0, 4, 1}});
  setBoundarySurface(card, addLoop(card, card.allocFace(nullptr), corners).face());
  setBoundarySurface(
      card, addLoop(card, card.allocFace(nullptr), {corners.rbegin(), corners.rend()}).face());
  const std::string before = describe(card);
  orientOutwards(card);
  EXPECT_EQ(describe(card), before);
  Topology washer;
  addPlate(washer, {{0, 0, 0}, {4, 0, 0}, {4, 4, 0}, {0, 4, 0}},
           {{{1, 1, 0}, {3, 1, 0}, {3, 3, 0}, {1, 3, 0}}});
  Expansion all(allFaces(washer));
  extrude(washer, all, {0, 0, 1}, tolerances());
  orientOutwards(washer);
  EXPECT_TRUE(isSolid(washer, 24 + 24, 12));
}

}  // namespace
}  // namespace krModeling::CNetTopo::test
