#include "modeldefn/toponet/TestNetworks.h"
#include "modeldefn/toponet/primitives/CurvedShapes.h"
#include "modeldefn/toponet/primitives/OpenShapes.h"
#include "modeldefn/toponet/primitives/PolyhedralShapes.h"

namespace krModeling::CNetTopo::test {
namespace {

using krLinear::Normal;

TEST(Primitive, ACylinderBecomesAKernelShell) {
  ClosedCylinder cylinder(tolerances(), true, Vector::zAxis, Point::origin, 2, 5);
  cylinder.createAll();
  kr::map<Face, nq_face*> faces;
  const krNQ::NQSharedHandle<nq_shell> shell =
      CNetToNQConverter(cylinder.topo(), false).convert(faces);
  EXPECT_EQ(faces.size(), 3);  // in the topology: wall, top, bottom
  EXPECT_EQ(shell->type, 1);   // closed, normals outwards
}

TEST(Primitive, ShapesHaveTheirCountsAreaAndVolume) {
  const Tolerances& tol = tolerances();
  const Vector axis(2, 4, 4);
  const Point at(3, -2, 1), rim = at + Vector(4, -4, 2) / 3;  // at 2 from it, across the axis
  const Normal u(2, -2, 1), v(axis);
  const double root2 = std::sqrt(2.0), root3 = std::sqrt(3.0), kSheet = 0;
  const struct {
    const char* name;
    kr::Reference<Topology> shape;
    std::array<int, 3> counts;
    double area, volume;
  } cases[] = {
      {"square", built(Square(tol, axis, at)), {4, 4, 1}, 1, kSheet},
      {"horned square", built(HornedSquare(tol)), {5, 5, 1}, 1, kSheet},
      {"circle", built(Circle(tol, axis, at)), {1, 1, 1}, kPi / 4, kSheet},
      {"two edges", built(TwoEdgeFace(tol)), {2, 2, 1}, 2 / 3.0, kSheet},
      {"disc", built(PlanarDisc(tol, axis, at, rim)), {1, 1, 1}, 4 * kPi, kSheet},
      {"rectangle", built(PlanarRect(nullptr, tol, at, u, v, 2, 3)), {4, 4, 1}, 6, kSheet},
      {"triangle", built(Polygon(tol, 3, axis, at)), {3, 3, 1}, 0.75 * root3, kSheet},
      {"heptagon", built(Polygon(tol, 7, axis, at)), {7, 7, 1}, 3.5 * sin(2 * kPi / 7), kSheet},
      {"no sides", built(Polygon(tol, 0, axis, at)), {0, 0, 1}, 0, kSheet},
      {"strip", built(NSquares(tol, 3)), {8, 10, 3}, 3, kSheet},
      {"no squares", built(NSquares(tol, 0)), {4, 4, 1}, 1, kSheet},
      {"fins", built(SharkFin(tol, 4)), {6, 9, 4}, 0, kSheet},
      {"clam", built(ClamShell(tol)), {6, 7, 2}, 2.1228, kSheet},
      {"cube", built(Cube(tol)), {8, 12, 6}, 6, 1},
      {"box", built(Box(tol, at, u, v, 2, 3, 4)), {8, 12, 6}, 52, 24},
      {"prism", built(TriPrism(tol, true)), {6, 9, 5}, 3 + root2, -0.5},
      {"bare prism", built(TriPrism(tol, false)), {6, 9, 5}, 0, kSheet},
      {"octahedron", built(Octahedron(tol, 3, axis, at)), {6, 12, 8}, 36 * root3, 36},
      {"polyhedron", built(Polyhedron(tol, 3, 0)), {6, 12, 8}, 36 * root3, 36},
      {"tube", built(Cylinder(tol, false)), {2, 2, 1}, 2 * kPi, kSheet},
      {"cylinder", built(Cylinder(tol, true)), {2, 2, 3}, 4 * kPi, kPi},
      {"ribs", built(CylinderWithRibs(tol, 2)), {4, 4, 5}, 0, kSheet},
      {"torus", built(Torus(tol, 1, .5, axis, at)), {0, 0, 1}, 2 * kPi * kPi, kPi * kPi / 2},
      {"seams", built(ClosedTorus(tol, 1, .5, axis, at)), {1, 2, 1}, 2 * kPi * kPi, kPi * kPi / 2},
      {"sphere", built(Sphere(tol, axis, at, false)), {0, 0, 1}, kPi, kPi / 6},
      {"seam", built(Sphere(nullptr, tol, rim, at, axis, true)), {2, 1, 1}, 16 * kPi, 32 * kPi / 3},
      {"can", built(ClosedCylinder(tol, true, axis, at, 2, 3)), {2, 3, 3}, 20 * kPi, 12 * kPi},
      {"can by its rim",
       built(ClosedCylinder(nullptr, tol, true, axis, at, rim, 3)),
       {2, 3, 3},
       20 * kPi,
       12 * kPi},
      {"no height", built(ClosedCylinder(tol, true, axis, at, 2, 0)), {2, 3, 3}, 0, kSheet},
      {"cone", built(ClosedCone(tol, true, axis, at)), {2, 2, 2}, (1 + root2) * kPi, kPi / 3},
      {"cone by its rim",
       built(ClosedCone(nullptr, tol, true, axis, at, rim, 1.5)),
       {2, 2, 2},
       9 * kPi,
       2 * kPi},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(countsOf(*c.shape), c.counts);
    EXPECT_TRUE(fitsTogether(*c.shape, tol.g0Tol()));
    EXPECT_TRUE(c.volume == kSheet ? hasArea(*c.shape, c.area)
                                   : isSolid(*c.shape, c.area, c.volume));
  }
}

TEST(Primitive, PlacesItsVertices) {
  const auto downwards = built(Circle(tolerances(), -Vector::zAxis, {1, 0, 0}));
  EXPECT_LT(distance(downwards->firstVertex().position(), Point(0.5, 0, 0)), 1e-12);

  const Point rim(0, 2, 0);
  const auto disc = built(PlanarDisc(tolerances(), Vector::zAxis, Point::origin, rim));
  EXPECT_LT(distance(disc->firstEdge().evaluate(0), rim), 1e-12);

  const auto ball = built(Polyhedron(tolerances(), 2, 1));
  EXPECT_EQ(countsOf(*ball), (std::array{26, 48, 24}));
  for (Vertex v = ball->firstVertex(); v; v = ball->next(v))
    EXPECT_NEAR(v.position().asVector().length(), 2, 1e-6);

  NSquares strip(tolerances(), 3);
  strip.createAll();
  EdgeChain rail;
  ASSERT_TRUE(strip.getEdgeChain1(rail));
  EXPECT_EQ(rail.numEdges(), 3);
  EXPECT_EQ(rail.firstEdge().curve(), rail.lastEdge().curve());
  EXPECT_EQ(rail.front().v1().position().x, 1);
  EXPECT_TRUE(adjacent(strip.getFace(0), strip.getConnectingEdge(1)));
  EXPECT_TRUE(adjacent(strip.getFace(1), strip.getConnectingEdge(1)));
}

TEST(Primitive, LeavesATopologyThatOthersHold) {
  kr::Reference<Topology> held;
  {
    Cube cube(tolerances());
    cube.createAll();
    held = &cube.topo();
  }
  Sphere(held.get(), tolerances(), Vector::zAxis, Point::origin, true).createAll();
  EXPECT_EQ(countsOf(*held), (std::array{10, 13, 7}));
  EXPECT_TRUE(isSound(*held));
}

TEST(Primitive, DumpListsTheEntities) {
  testing::internal::CaptureStdout();
  dumpTopology(built(Torus(tolerances(), 2, 1, Vector::zAxis, Point::origin)).get());
  dumpTopology(built(TwoEdgeFace(tolerances())).get());
  const std::string text = testing::internal::GetCapturedStdout();
  EXPECT_TRUE(
      text.starts_with("No Topology or Empty topology FoundTotal 1 Faces, 2 Edges and 2 Vertices   "
                       "     Face 1 :: "));
  EXPECT_NE(text.find("        Vertex 2 :: "), std::string::npos);
}

}  // namespace
}  // namespace krModeling::CNetTopo::test
