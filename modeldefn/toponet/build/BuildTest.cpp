#include "modeldefn/toponet/TestSolids.h"
#include "modeldefn/toponet/build/Extrude.h"
#include "modeldefn/toponet/build/OffsetCurve.h"
#include "modeldefn/toponet/build/OffsetEdge.h"
#include "modeldefn/toponet/build/OffsetFace.h"
#include "modeldefn/toponet/build/Revolve.h"
#include "modeldefn/toponet/build/Transform.h"
#include "modeldefn/toponet/convert/FromKernel.h"
#include "modeldefn/toponet/primitives/CurvedShapes.h"
#include "modeldefn/toponet/primitives/OpenShapes.h"
#include "modeldefn/toponet/repair/FaceEdits.h"
#include "modeldefn/toponet/surfaces/BoundarySurfaces.h"
#include "modeldefn/toponet/sweep/SweepFace.h"

namespace krModeling::CNetTopo::test {
namespace {

using krLinear::AffineMatrix, krLinear::Line, krLinear::Normal;

const Line kZAxis(Point::origin, Normal::zAxis);

TEST(Copy, TakesGeometryAlongAndKeepsCurvesShared) {
  const auto t = built(NSquares(tolerances(), 2));
  const Edge rail = t->next(t->firstEdge());
  const Vertex bare = t->allocVertex();
  kr::set<Entity> entities = allFaces(*t);
  entities.insert(t->allocEdge(bare, t->firstVertex()));
  reverseFace(*t, t->firstFace());

  const auto copies =
      copyEntitiesWithGeometry(*t, entities, AffineMatrix().scale(2), 2, tolerances());
  EXPECT_EQ(countsOf(*t), (std::array{14, 16, 4}));
  EXPECT_TRUE(fitsTogether(*t));
  EXPECT_TRUE(hasArea(*t, 2 + 8));
  EXPECT_TRUE(copies->getCopy(t->firstFace()).reversed());
  EXPECT_FALSE(copies->getCopy(bare).positionValid());
  const Edge onward = commonEdge(rail.v2(), vertexAt(*t, {1, 2, 1}));
  EXPECT_EQ(copies->getCopy(rail).curve(), copies->getCopy(onward).curve());

  const auto structure = copyEntities(*t, kr::set<Entity>{t->firstFace()});
  EXPECT_EQ(structure->getCopy(rail.v2()).position(), rail.v2().position());
  EXPECT_FALSE(structure->getCopy(rail).curve());
  EXPECT_TRUE(isSound(*t));
}

// After an undo, new faces lie in memory the other way round.
TEST(Copy, KeepsTheOrderOfFaces) {
  Topology t;
  const kr::Reference<State> empty = t.createState();
  const auto addSquares = [&] {
    for (int i = 0; i < 4; ++i) addSquare(t);
  };
  addSquares();
  t.setState(empty);
  addSquares();
  const auto copies = copyEntities(t, allFaces(t));
  ASSERT_EQ(t.numFaces(), 8);
  Face face = t.firstFace(), copy = face;
  for (int i = 0; i < 4; ++i) copy = t.next(copy);
  for (; copy; face = t.next(face), copy = t.next(copy)) EXPECT_EQ(copies->getCopy(face), copy);
}

TEST(Extrude, FacesBecomeSolidsAndUndoTakesThemBack) {
  Topology frame;
  addFrame(frame);
  const std::string before = describe(frame);
  const kr::Reference<State> flat = frame.createState();
  const Modification heard(&frame);
  Expansion plate(allFaces(frame));
  const auto extrusion = extrude(frame, plate, {0, 0, 3}, tolerances());
  ASSERT_EQ(heard.getAnnotations().size(), 1);
  EXPECT_EQ(heard.getAnnotations()[0].get(), extrusion.get());
  EXPECT_TRUE(enclosesSolid(frame, 24 + 3 * 24, 36));
  frame.setState(flat);
  EXPECT_EQ(describe(frame), before);

  const auto disc = built(Circle(tolerances(), Vector::zAxis, Point::origin));
  Expansion round(allFaces(*disc));
  extrude(*disc, round, {0, 0, -2}, tolerances());
  EXPECT_TRUE(enclosesSolid(*disc, 2.5 * kPi, kPi / 2));

  Topology dot;
  Expansion lone(kr::set<Entity>{dot.allocVertex({1, 2, 3})});
  extrude(dot, lone, {0, 0, 1}, tolerances());
  EXPECT_EQ(dot.firstEdge().evaluate(1), Point(1, 2, 4));
}

TEST(Extrude, TheEditorFollowsANewVectorFarFromTheOrigin) {
  Topology t;
  const Point far(10000.1, -20000.7, 3000.3);
  const Edge edge =
      addCurve(t, bezierCurve({far, far + Vector(1, 1, 0), far + Vector(2, 0, 0)}), true);
  Expansion expansion(kr::set<Entity>{edge});
  const Vector first(0.1, 0.2, 0.7), second(0, 0.3, 2);
  extrude(t, expansion, first, tolerances());

  EdgeExtrusionEditor editor(tolerances(), t);
  EXPECT_FALSE(editor.isValid() || editor.checkW1(first));
  editor.update(first);
  reverseFace(t, t.firstFace());  // which side is which doesn't depend on the loop's direction
  editor.initialize(edge, t.firstFace());
  const auto checks = [&](const Vector& d) {
    return editor.checkV1(d) + editor.checkV2(d) + editor.checkW1(d) + editor.checkW2(d) +
           editor.checkE(d);
  };
  EXPECT_TRUE(editor.isValid());
  EXPECT_EQ(checks(first), 5);
  EXPECT_EQ(checks(second), 0);
  EXPECT_FALSE(editor.checkW1(first * 1.000001));
  editor.update(second);
  EXPECT_EQ(checks(second), 5);
  EXPECT_TRUE(fitsTogether(t));
  editor.updateInputEdge(-first);
  EXPECT_TRUE(editor.checkE(first) && editor.checkV1(first));
}

TEST(Revolve, ProfilesBecomeSolids) {
  const double root2 = std::sqrt(2.0);
  const std::vector<Point> square{{1, 0, 0}, {2, 0, 0}, {2, 0, 1}, {1, 0, 1}};
  const std::vector<Point> triangle{{0, 0, 0}, {1, 0, 0}, {0, 0, 1}};
  const std::vector<Point> large{{100, 0, 0}, {200, 0, 0}, {200, 0, 100}, {100, 0, 100}};
  const struct {
    const char* name;
    std::vector<Point> profile;
    double angle, area, volume;
  } cases[] = {
      {"quarter ring", square, kPi / 2, 3 * kPi + 2, 0.75 * kPi},
      {"half ring backwards", square, -kPi, 6 * kPi + 2, 1.5 * kPi},
      {"ring", square, 2 * kPi, 12 * kPi, 3 * kPi},
      {"more than a turn backwards", square, -7, 12 * kPi, 3 * kPi},
      {"large ring", large, 2 * kPi, 12e4 * kPi, 3e6 * kPi},
      {"cone", triangle, 2 * kPi, (1 + root2) * kPi, kPi / 3},
      {"half cone", triangle, kPi, (1 + root2) * kPi / 2 + 1, kPi / 6},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Topology t;
    const Face face = addPolygon(t, c.profile);
    const bool closed = std::abs(c.angle) >= 2 * kPi;
    if (!closed) makePolygonFace(t, Normal::yAxis, face);
    Expansion expansion(allFaces(t));
    EXPECT_EQ(revolve(t, expansion, kZAxis, c.angle, tolerances())->closed, closed);
    RevolvedEdgeEditor editor(tolerances(), t);
    for (Face wall = t.firstFace(); !editor.getTopArc(); wall = t.next(wall))
      if (wall != face) editor.initialize(t.firstEdge(), wall);
    EXPECT_TRUE(editor.checkTA(kZAxis, editor.clamp(c.angle)));
    EXPECT_TRUE(editor.checkBA(kZAxis, editor.clamp(c.angle)));
    if (closed) t.deleteFace(face);
    EXPECT_TRUE(fitsTogether(t, tolerances().g0Tol() / 2)) << "the arcs follow the surface";
    EXPECT_TRUE(enclosesSolid(t, c.area, c.volume));
  }
}

TEST(Revolve, TheEditorMovesEitherEdge) {
  Topology t;
  const Edge edge = addCurve(t, bezierCurve({{1, 0, 0}, {2, 0, 1}, {1, 0, 2}}));
  const Vertex lone = t.allocVertex({3, 0, 0});
  Expansion expansion(kr::set<Entity>{edge, lone});
  revolve(t, expansion, kZAxis, -1, tolerances());
  EXPECT_TRUE(lone.firstEdge().curve());
  RevolvedEdgeEditor editor(tolerances(), t);
  editor.update(kZAxis, 1);
  editor.initialize(edge, t.firstFace());
  const auto checks = [&](double a) {
    return editor.checkV1(kZAxis, a) + editor.checkV2(kZAxis, a) + editor.checkE(kZAxis, a) +
           editor.checkTA(kZAxis, a) + editor.checkBA(kZAxis, a);
  };
  EXPECT_EQ(checks(-1), 5);
  EXPECT_EQ(checks(2), 0);
  const Point end = editor.getRevolvedEdge().v1().position();
  editor.updateReversed(kZAxis, 2);
  EXPECT_EQ(checks(2), 5);
  EXPECT_EQ(editor.getRevolvedEdge().v1().position(), end);
  EXPECT_TRUE(fitsTogether(t, 1e-3));
}

TEST(OffsetEdge, KeepsItsDistanceOnTheSideOfTheCurve) {
  const struct {
    const char* name;
    SplineRef curve;
    bool reversed;
  } cases[] = {
      {"line", lineCurve({0, 0, 0}, {10, 0, 0}), false},
      {"parabola", bezierCurve({{0, 0, 0}, {5, 0, 0}, {5, 5, 0}}), true},
      {"large parabola", bezierCurve({{0, 0, 0}, {500, 0, 0}, {500, 500, 0}}), false},
      {"sagging rope", bezierCurve({{0, 0, 0}, {30, 6, 0.5}, {60, 0, 1}}), false},
      {"arc", circle({0, 3, 0}, 3, 4), false},
      {"periodic", circleCurve(Point::origin, Vector::zAxis, 3), false},
      {"line without handles", bezierCurve({{0, 0, 0}, {0, 0, 0}, {9, 4, 0}, {9, 4, 0}}), false},
      {"bend without one", bezierCurve({{0, 0, 0}, {0, 0, 0}, {8, 0, 0}, {10, 5, 0}}), true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Topology t;
    const Edge edge = addCurve(t, c.curve, c.reversed);
    OffsetEdge offset(t, tolerances());
    offset(edge, 1, Normal::zAxis);
    OffsetEdgeEditor editor(t, tolerances());
    OffsetEdgeEditor(editor).init(edge, offset.getFace());
    ASSERT_EQ(editor.getOffset(), offset.getOffsetEdge());
    editor.offset(2, Normal::zAxis);
    EXPECT_TRUE(fitsTogether(t));
    for (double share : {0.0, 0.13, 0.5, 0.77, 1.0}) {
      const double at = std::lerp(edge.t0(), edge.t1(), share);
      const Normal right(cross(derivativeAt(*c.curve, at), Vector::zAxis));
      EXPECT_LT(distance(editor.getOffset().evaluate(at), edge.evaluate(at) + right * 2), 1e-3);
    }
  }
}

TEST(OffsetEdge, BesideAClosedEdgeIsARingUnlessThatHasACorner) {
  const SplineRef drop = bezierCurve({{0, 0, 0}, {60, 20, 0}, {60, -20, 0}, {0, 0, 0}});
  for (const SplineRef& curve : {circle({1000, 500, 200}, 50), drop}) {
    Topology t;
    const Vertex start = t.allocVertex(pointAt(*curve, domainOf(*curve).min));
    const Edge edge = t.allocEdge(start, start);
    setCurveWithEndPoints(t, edge, curve, false);
    OffsetEdge strip(t, tolerances());
    strip(edge, 2, Normal::zAxis);
    EXPECT_EQ(t.numEdges(), curve == drop ? 4 : 3);
    const double area = measure(t, 1e-3).area;
    OffsetFace(t, tolerances())(strip.getFace(), 3);
    orientOutwards(t);
    EXPECT_TRUE(isAbout(measure(t, 1e-3).volume, 3 * area));
    EXPECT_EQ(measure(t, 1e-3).openEdges, 0);
  }
}

TEST(OffsetCurve, IsTheSameInMillimetresAndMetres) {
  int spans[2];
  for (int i : {0, 1}) {
    const double unit = i ? 1e-3 : 1;
    const krNQ::OwnedSpline arc = kernelSpline(bezierCurve({{0, 0, 0}, {50, 0, 0}, {50, 50, 0}}));
    nq_scale(arc, coordinates(Point::origin), unit);
    nq_bs_chv_ln(arc, 0, 80 * unit);  // about its length
    const SplineRef curve = compactSpline(arc.get());
    const auto offsetAt = [&](double t) -> std::optional<Point> {
      Point P;
      krNQ::evaluate(arc, t, P);
      return P + Normal(cross(derivativeAt(*curve, t), Vector::zAxis)) * (20 * unit);
    };
    const SplineRef fit = fitOffsetCurve(curve, offsetAt, true, 1e-3 * unit);
    ASSERT_TRUE(fit);
    for (int k = 0; k <= 1000; ++k) {
      const double t = 0.08 * unit * k;
      EXPECT_LT(distance(pointAt(*fit, t), *offsetAt(t)), 2e-3 * unit) << unit;
    }
    spans[i] = fit->n;
  }
  EXPECT_EQ(spans[0], spans[1]);
}

TEST(OffsetEdge, RefusesWhatHasNoOffset) {
  Topology t;
  const Edge upright = addCurve(t, lineCurve({0, 0, 0}, {0, 0, 1}));
  const Edge bare = t.allocEdge(upright.v1(), upright.v2());
  const Face frame = addFrame(t);
  const std::string before = describe(t);
  OffsetEdge offset(t, tolerances());
  for (Edge edge : {upright, bare, Edge()}) offset(edge, 1, Normal::zAxis);
  OffsetFace(t, tolerances())(Face(), 1);
  offset(upright, NAN, Normal::xAxis);
  OffsetFace(t, tolerances())(frame, INFINITY);
  Expansion all(allFaces(t));
  EXPECT_FALSE(extrude(t, all, {0, 0, NAN}, tolerances()));
  EXPECT_EQ(describe(t), before);
  EXPECT_FALSE(offset.getFace());
}

TEST(OffsetFace, PushesAlongTheFacesOwnNormal) {
  Topology t;
  const Face frame = addFrame(t);
  reverseFace(t, frame);
  OffsetFace offset(t, tolerances());
  offset(frame, 5);
  ASSERT_EQ(offset.numWalls(), 8);
  EXPECT_TRUE(vertexAt(t, {1, 3, -5}));

  OffsetFaceEditor editor(t, tolerances());
  kr::vector<Face> walls;
  for (int i : {0, 2, 4, 6, 7, 5, 3, 1}) walls.append(offset.getWall(i));
  editor.init(frame, walls, offset.getOffset());
  editor.offset(2);
  EXPECT_TRUE(enclosesSolid(t, 24 + 2 * 24, 24));

  offset(addPlate(t, {{9, 0, 0}, {10, 0, 0}, {9, 1, 0}}), 1);  // the first stays as it is
  EXPECT_TRUE(vertexAt(t, {1, 3, -2}));
}

TEST(OffsetFace, ClothMayBeThinnerThanTheTolerance) {
  Topology t;
  OffsetFace(t, tolerances())(addPlate(t, {{0, 0, 0}, {4, 0, 0}, {0, 3, 0}}), 5e-4);
  EXPECT_TRUE(fitsTogether(t, 1e-9));
  EXPECT_TRUE(enclosesSolid(t, 12 + 12 * 5e-4, 6 * 5e-4));
}

TEST(OffsetFace, APlaneStaysOneThoughASideBendsOutOfIt) {
  Topology t;
  const Face face =
      addPolygon(t, {{0, 0, 0}, {1000, 0, 0}, {1000, 1000, 0}, {500, 1500, 0}, {0, 1000, 0}});
  const SplineRef bent = bezierCurve({{0, 0, 0}, {500, -0.005, 2e-4}, {1000, 0, 0}});
  setCurveWithEndPoints(t, t.firstEdge(), bent, false);
  makePolygonFace(t, Normal::zAxis, face);
  OffsetFace(t, tolerances())(face, 100);
  EXPECT_TRUE(enclosesSolid(t, 2.5e6 + 3e5 + 1e5 * std::sqrt(2), 1.25e8));
}

TEST(OffsetFace, ACurvedFaceBecomesAShell) {
  Topology t;
  Expansion arc(kr::set<Entity>{addCurve(t, circle(Point::origin, 2, kPi / 2))});
  extrude(t, arc, {0, 0, 1}, tolerances());
  OffsetFace(t, tolerances())(t.firstFace(), 1);
  EXPECT_TRUE(enclosesSolid(t, 2.5 * kPi + 2.5 * kPi + 2, 1.25 * kPi));
}

TEST(OffsetFace, ACurvedFaceKeepsItsHole) {
  Topology t;
  Expansion arc(kr::set<Entity>{addCurve(t, circle(Point::origin, 2, kPi / 2))});
  extrude(t, arc, {0, 0, 1}, tolerances());
  const Face face = t.firstFace();
  ASSERT_TRUE(face.reversed());  // so the hole runs counter-clockwise
  addLoopOnSurface(t, face, {{0.3, 0.3}, {0.7, 0.3}, {0.5, 0.7}});
  const double volume = measure(t).area * 1.25;
  OffsetFace(t, tolerances())(face, 1);
  orientOutwards(t);
  EXPECT_TRUE(fitsTogether(t, 5e-3));
  EXPECT_TRUE(isAbout(measure(t).volume, volume));
}

TEST(OffsetFace, AWindowInABallIsEvenlyThick) {
  Topology ball;
  const SplineRef meridian =
      transformedCopy(circle(Point::origin, 50, 1), AffineMatrix().rotateX(kPi / 2).rotateZ(-0.5));
  Expansion profile(kr::set<Entity>{addCurve(ball, meridian)});
  revolve(ball, profile, kZAxis, 1, tolerances());
  for (const std::vector<krLinear::Point2>& sides :
       {std::vector<krLinear::Point2>{{0, 0}, {1, 0}, {1, 1}, {0, 1}},
        {{0.1, 0.1}, {0.9, 0.1}, {0.9, 0.6}, {0.5, 0.9}, {0.1, 0.6}}}) {
    Topology t;
    const Face face = t.allocFace(ball.firstFace().surface());
    addLoopOnSurface(t, face, sides);
    const double area = measure(t, 0.01).area;
    OffsetFace(t, tolerances())(face, -1);  // outwards
    orientOutwards(t);
    EXPECT_TRUE(fitsTogether(t, 5e-3));
    const auto m = measure(t, 0.01);
    EXPECT_TRUE(isAbout(m.volume, area * (51 * 51 * 51 - 50 * 50 * 50) / 7500)) << m.volume;
    EXPECT_EQ(m.openEdges, 0);
  }
}

// The least and the largest distance of a surface from another.
krLinear::Range1d distancesFrom(const SurfaceRef& other, const krNQ::nqCompactSurface& surface) {
  krLinear::Range1d distances;
  const krLinear::Range2d domain = domainOf(surface);
  for (int i = 0; i < 81; ++i) {
    const Point point = pointAt(surface, {std::lerp(domain.min.x, domain.max.x, i % 9 / 8.0),
                                          std::lerp(domain.min.y, domain.max.y, i / 9 / 8.0)});
    krLinear::Point2 uv;
    krNQ::closestPoint(*other, point, uv);
    const double found = distance(point, pointAt(*other, uv));
    distances.unite({found, found});
  }
  return distances;
}

// Turned about z, or spanned between corners.
struct FaceToPush {
  SplineRef profile = {};
  double angle = 2 * kPi;
  std::vector<Point> corners = {};
  std::vector<SplineRef> sides = {};  // the first ones; the others are straight

  Face build(Topology& t) const {
    if (profile) {
      Expansion expansion(kr::set<Entity>{addCurve(t, profile)});
      revolve(t, expansion, kZAxis, angle, tolerances());
      return t.firstFace();
    }
    const Face face = addPolygon(t, corners);
    Edge edge = t.firstEdge();
    for (const SplineRef& side : sides) {
      setCurveWithEndPoints(t, edge, side, false);
      edge = t.next(edge);
    }
    setBoundarySurface(t, face);
    return face;
  }
};

TEST(OffsetFace, IsEvenlyThickAndClosedAndHasNothingInside) {
  const SplineRef slope = lineCurve({3, 0, 0}, {0, 0, 4});  // each unit of thickness lifts its tip
  const double lift = 5 / 3.0;
  const SplineRef meridian = transformedCopy(circle(Point::origin, 2, kPi),
                                             AffineMatrix().rotateX(kPi / 2).rotateZ(kPi / 2));
  // The corners of this one are round.
  const std::vector<Point> tops{{9, 0, 1}, {0, 9, -1}, {-9, 0, 1}, {0, -9, -1}};
  std::vector<SplineRef> saddleRim;
  for (int i = 0; i < 4; ++i) {
    const Point &a = tops[i], &b = tops[(i + 1) % 4];
    const Vector toB(b.x, b.y, 0), toA(a.x, a.y, 0);
    saddleRim.push_back(bezierCurve({a, a + toB * 0.5523, b + toA * 0.5523, b}));
  }
  const struct {
    const char* name;
    double distance;
    int walls;
    double most;    // of the thickness, at a tip
    double volume;  // none: not known
    FaceToPush face;
  } cases[] = {
      {"pipe", 1, 2, 1, 3 * kPi, {lineCurve({2, 0, 0}, {2, 0, 1})}},
      {"ball", 1, 0, 1, 76 / 3.0 * kPi, {meridian}},
      {"cone", 1, 1, 1, 511 / 45.0 * kPi, {slope}},
      {"hood", -1, 1, lift, 871 / 45.0 * kPi, {slope}},
      {"quarter of a hood", -1, 4, lift, 871 / 180.0 * kPi, {slope, kPi / 2}},
      {"twisted", 1, 4, 1, 0, {.corners = {{0, 0, 0}, {10, 0, 5}, {10, 10, 0}, {0, 10, 5}}}},
      {"three sides",
       -0.5,
       3,
       0.5,
       0,
       {.corners = {{0, 0, 0}, {9, 0, 0}, {0, 9, 0}},
        .sides = {bezierCurve({{0, 0, 0}, {4, 0, 3}, {9, 0, 0}})}}},
      {"oval saddle", 0.5, 4, 0.5, 0, {.corners = tops, .sides = saddleRim}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Topology t;
    const Face face = c.face.build(t);
    for (Coedge coedge : coedgesOf(face)) t.setParamCurve(coedge, nullptr);  // it finds them
    OffsetFace offset(t, tolerances());
    offset(face, c.distance);
    ASSERT_TRUE(offset.getOffset());
    EXPECT_EQ(offset.numWalls(), c.walls);
    const auto thickness = distancesFrom(face.surface(), *offset.getOffset().surface());
    EXPECT_NEAR(thickness.min, std::abs(c.distance), 2e-3);
    EXPECT_NEAR(thickness.max, c.most, 2e-3);
    for (Edge edge = t.firstEdge(); edge; edge = t.next(edge))
      EXPECT_TRUE(edge.numCoedges() == 2 || !edge.curve());

    const bool wasReversed = face.reversed();
    orientOutwards(t);
    const auto body = measure(t, 1e-3);
    EXPECT_EQ(body.openEdges, 0);
    EXPECT_TRUE(!c.volume || isAbout(body.volume, c.volume)) << body.volume;

    // There and back, though the faces have been turned meanwhile.
    OffsetFaceEditor editor(t, tolerances());
    kr::vector<Face> walls;
    for (int i = 0; i < offset.numWalls(); ++i) walls.append(offset.getWall(i));
    editor.init(face, walls, offset.getOffset());
    editor.offset(0.1);
    editor.offset(face.reversed() == wasReversed ? c.distance : -c.distance);
    EXPECT_TRUE(fitsTogether(t, 5e-3));
    EXPECT_TRUE(isAbout(measure(t, 1e-3).volume, body.volume));
  }
}

// Exact, as in parts that are read from files. On either side of a tip an edge ends at a vertex of
// its own there.
TEST(OffsetFace, PushesRoundFacesFromFiles) {
  const struct {
    const char* name;
    Point from, to;
    double angle, distance, volume;
  } cases[] = {{"hood", {3, 0, 0}, {0, 0, 4}, kPi / 2, 1, 871 / 180.0 * kPi},
               {"cone", {3, 0, 0}, {0, 0, 4}, kPi / 2, -1, 511 / 180.0 * kPi},
               {"rod, pushed to its axis", {2, 0, 0}, {2, 0, 1}, 2 * kPi, -2, 4 * kPi}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const krNQ::OwnedSpline profile = kernelSpline(lineCurve(c.from, c.to));
    nq_surface* surface = nq_srf_rev_seg_fit(profile, coordinates(Point::origin),
                                             krTess::test::kZAxis, 0, c.angle, 0, 0, nullptr);
    Topology t;
    convertFromNQ(krNQ::NQSharedHandle(nq_sh_face(nq_face_srf(surface))), t);
    OffsetFace(t, tolerances())(t.firstFace(), c.distance);
    EXPECT_TRUE(fitsTogether(t, 5e-3));
    orientOutwards(t);
    const auto body = measure(t, 1e-3);
    EXPECT_EQ(body.openEdges, 0);
    EXPECT_TRUE(isAbout(body.volume, c.volume)) << body.volume;
  }
}

TEST(OffsetFace, ThinClothComesToATipAsWell) {
  constexpr double kThickness = 5e-4;  // half the tolerance
  Topology t;
  const Face tent = FaceToPush{lineCurve({2, 0, 0}, {0, 0, 3}), 1.5}.build(t);
  const double area = measure(t).area;
  OffsetFace(t, tolerances())(tent, kThickness);
  orientOutwards(t);
  EXPECT_TRUE(isAbout(measure(t, 1e-3).volume, area * kThickness));
}

TEST(OffsetFace, ALargeFaceKeepsTheTolerance) {
  Topology t;
  const SplineRef profile =
      bezierCurve({{400, 0, 0}, {1200, 0, 300}, {300, 0, 1e3}, {500, 0, 1e3}});
  OffsetFace(t, tolerances())(FaceToPush{profile, 1.5}.build(t), 50);
  EXPECT_TRUE(fitsTogether(t, tolerances().g0Tol()));
}

TEST(OffsetFace, RefusesWhatWouldTearOrFold) {
  const krNQ::OwnedCurve roof =
      kernelCurve(kr::vector{lineCurve({0, 0, 0}, {5, 0, 5}), lineCurve({5, 0, 5}, {10, 0, 0})});
  const SplineRef arch =
      transformedCopy(circle(Point::origin, 2, kPi), AffineMatrix().rotateX(kPi / 2));
  const struct {
    const char* name;
    SplineRef curve;  // extruded along y
    double distance;
  } cases[] = {{"outside of a crease", compactSpline(roof.get()), 1},
               {"inside of a crease", compactSpline(roof.get()), -1},
               {"narrow hollow", arch, 3}};
  for (const auto& c : cases) {
    Topology t;
    Expansion curve(kr::set<Entity>{addCurve(t, c.curve)});
    extrude(t, curve, {0, 10, 0}, tolerances());
    const std::string before = describe(t);
    OffsetFace offset(t, tolerances());
    offset(t.firstFace(), c.distance);
    EXPECT_FALSE(offset.getOffset()) << c.name;
    EXPECT_EQ(describe(t), before) << c.name;
  }
}

TEST(ClosedEdge, MayHaveItsVertexAnywhereOnItsCurve) {
  const struct {
    const char* name;
    void (*build)(Topology&, Expansion&);
    double area, volume;  // none: open
  } cases[] = {
      {"extrude",
       [](Topology& t, Expansion& disc) {
         extrude(t, disc, {0, 0, 1}, tolerances());
       },
       4 * kPi, kPi},
      {"revolve",
       [](Topology& t, Expansion& disc) {
         revolve(t, disc, {{3, 0, 0}, Normal::yAxis}, 1, tolerances());
       },
       8 * kPi, 3 * kPi},
      {"offset face",
       [](Topology& t, Expansion&) { OffsetFace(t, tolerances())(t.firstFace(), 1); }, 4 * kPi,
       kPi},
      {"offset edge",
       [](Topology& t, Expansion&) {
         OffsetEdge(t, tolerances())(t.firstEdge(), 1, Normal::zAxis);
       },
       4 * kPi, 0},
      {"sweep",
       [](Topology& t, Expansion&) {
         addLine(t, t.firstVertex(), t.allocVertex({0, 1, 1}));
         SweepFace(tolerances(), t, t.firstFace()).sweep(0, 1);
       },
       4 * kPi, kPi},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Topology t;
    const Edge rim = addCircle(t, Point::origin, 1);
    t.setPosition(rim.v1(), {0, 1, 0});
    setCurveProjectVertices(t, rim, rim.curve(), false);
    makePolygonFace(t, Normal::zAxis, t.allocLoop(t.allocFace(nullptr), rim, false).face());
    Expansion disc(allFaces(t));
    c.build(t, disc);
    EXPECT_TRUE(fitsTogether(t, 2e-3));
    EXPECT_TRUE(c.volume ? enclosesSolid(t, c.area, c.volume) : hasArea(t, c.area));
  }
}

TEST(Transform, SmallStepsLeaveNoVertexBehind) {
  const auto t = built(ClosedCone(tolerances(), true, Vector::zAxis, Point::origin));
  const Vertex lone = t->allocVertex({5, 5, 5});
  for (int step = 0; step < 10; ++step)
    transform(tolerances(), *t, AffineMatrix().translate(0.0004, 0, 0), 1);
  EXPECT_NEAR(t->firstVertex().position().x, 0.004, 1e-12);
  EXPECT_TRUE(fitsTogether(*t));
  EXPECT_EQ(lone.position(), Point(5, 5, 5));

  const Modification heard(t.get());
  transformEntity(tolerances(), *t, t->firstEdge(), AffineMatrix::Identity, 1);
  EXPECT_EQ(heard.find(t->firstVertex()), kModConsistent);
  EXPECT_EQ(heard.find(t->firstEdge()), kModMoved);
  EXPECT_EQ(heard.getAnnotations()[0]->name(), "transform");
}

TEST(Transform, AMirroredSolidIsNotInsideOut) {
  const auto t = built(ClosedCone(tolerances(), true, Vector::zAxis, Point::origin));
  const auto m = measure(*t);
  const AffineMatrix mirror = AffineMatrix().scale(1, -2, 1);
  const kr::Reference<State> before = t->createState();
  transform(tolerances(), *t, mirror, 1);
  EXPECT_TRUE(fitsTogether(*t));
  EXPECT_NEAR(measure(*t).volume, 2 * m.volume, 0.01);
  t->setState(before);
  copyEntitiesWithGeometry(*t, allFaces(*t), mirror, 1, tolerances());
  EXPECT_TRUE(fitsTogether(*t));
  EXPECT_NEAR(measure(*t).volume, 3 * m.volume, 0.01);
}

TEST(Transform, MirrorsOntoPartners) {
  Topology t;
  const Edge source = addCurve(t, bezierCurve({{1, 0, 0}, {3, 1, 0}, {2, 2, 0}}));
  const Edge target = t.allocEdge(t.allocVertex(), t.allocVertex());
  const krLinear::Plane plane({0.5, 0, 0}, Normal::xAxis);
  makeSymmetric(t, source.v1(), target.v2(), plane);
  makeSymmetric(t, source.v2(), target.v1(), plane);
  makeSymmetric(t, source, target, plane, true);
  EXPECT_EQ(target.evaluate(0.5), Point(-1.25, 1, 0));
  EXPECT_TRUE(fitsTogether(t));
}

}  // namespace
}  // namespace krModeling::CNetTopo::test
