/*
 * Sends small networks to kernel shells, kernel faces and half-edge meshes, and some of them back
 * again. The round trips are judged by what must survive them: volume, area, open edges, and
 * whether the parts still fit together. Further cases take geometry away or spoil the orientation,
 * and check what the conversions drop, repair or refuse.
 */
#include "geometry/topo/MeshTwin.h"
#include "krNQ/shells.h"
#include "modeldefn/toponet/TestNetworks.h"
#include "modeldefn/toponet/convert/FromKernel.h"
#include "modeldefn/toponet/convert/MeshConversion.h"
#include "modeldefn/toponet/surfaces/BoundarySurfaces.h"
#include "modeldefn/toponet/surfaces/PullBack.h"

namespace krModeling::CNetTopo::test {
namespace {

using Shell = krNQ::NQSharedHandle<nq_shell>;

Shell shellOf(const Topology& t, bool flip = false) {
  kr::map<Face, nq_face*> faces;
  return CNetToNQConverter(t, flip).convert(faces);
}

// Over the unit square, 3 high.
void addPyramid(Topology& t) {
  krGeom::TopoMesh mesh;
  kr::vector<krGeom::TopoMeshVertex> base;
  for (Point p : {Point(0, 0, 0), Point(0, 1, 0), Point(1, 1, 0), Point(1, 0, 0)})
    base.append(mesh.allocVertex(p));
  const auto apex = mesh.allocVertex({0.5, 0.5, 3});
  mesh.allocFace(base);
  // The base runs clockwise seen from above, so its normal points down and out. Each side takes
  // its base edge the other way, as twins need. The volume is 1 * 3 / 3 = 1.
  for (int i = 0; i < 4; ++i) mesh.allocTriangle(base[(i + 1) % 4], base[i], apex);
  krGeom::meshTwin(mesh);
  ASSERT_TRUE(CNetFromTopoMesh(mesh, t));
}

TEST(NetworkConversion, ASolidGoesToTheKernelAndBack) {
  Topology t, back;
  addPyramid(t);
  ASSERT_TRUE(setRuledSurface(t, t.firstFace(), t.firstEdge()));
  // Makes sure that the trip includes a face that runs against its surface.
  ASSERT_TRUE(t.firstFace().reversed());
  EXPECT_EQ(shellOf(t, true)->type, -1);
  const Shell shell = shellOf(t);
  EXPECT_EQ(krNQ::nq_check(shell.get(), nullptr), 0);
  EXPECT_EQ(shell->type, 1);
  ASSERT_TRUE(convertFromNQ(shell, back));
  // Converting back changes the shell that it reads, whose type was 1 before.
  EXPECT_EQ(shell->type, -1);
  EXPECT_EQ(back.numEdges(), 8);
  for (const Topology* pyramid : {&t, &back}) {
    EXPECT_TRUE(fitsTogether(*pyramid));
    EXPECT_NEAR(measure(*pyramid).volume, 1, 1e-6);
    EXPECT_EQ(measure(*pyramid).openEdges, 0);
  }
}

TEST(NetworkConversion, PolesAndSeamsComeBack) {
  // The torus has the area 4 * pi^2 * 2 * 0.5, which is 4 * pi^2.
  const std::pair<nq_surface*, double> cases[] = {{krTess::test::sphere(1), 4 * kPi},
                                                  {krTess::test::torus(2, 0.5), 4 * kPi * kPi}};
  for (const auto& [surface, area] : cases) {
    Topology whole, trimmed;
    // The face has no loops and runs against its surface, hence the negative volumes below.
    whole.setFaceOrientation(whole.allocFace(compactSurface(krNQ::OwnedSurface(surface))), true);
    const auto face = whole.firstFace().computeTrimmedSurface();
    EXPECT_TRUE(face->rev);
    ASSERT_TRUE(convertFromNQ(face, trimmed));
    EXPECT_TRUE(fitsTogether(trimmed));
    const auto m = measure(trimmed, 5e-3);
    EXPECT_NEAR(m.area, area, 0.01 * area);
    EXPECT_LT(m.volume, 0);
    EXPECT_NEAR(m.volume, measure(whole, 5e-3).volume, 0.02);
    recomputeParamCurves(trimmed, tolerances(), trimmed.firstFace());
    EXPECT_TRUE(fitsTogether(trimmed, 2e-3));
    EXPECT_NEAR(measure(trimmed, 5e-3).volume, m.volume, 0.02);
  }
}

TEST(NetworkConversion, ANeedlesBoreInMetresIsNoPole) {
  // The rims are only about 1.26e-3 round, so a fixed length limit could take them for points. The
  // second argument of measure shrinks with the radius for the same reason.
  constexpr double kRadius = 2e-4, kLength = 1e-3;
  Topology t;
  const Face wall = t.allocFace(nullptr);
  t.allocLoop(wall, addCircle(t, {}, kRadius), false);
  t.allocLoop(wall, addCircle(t, {0, 0, kLength}, kRadius), true);
  ASSERT_TRUE(setRuledSurface(t, wall));
  EXPECT_TRUE(isAbout(measure(t, 1e-3 * kRadius).area, 2 * kPi * kRadius * kLength));
}

TEST(NetworkConversion, MissingGeometryIsLeftOut) {
  Topology t;
  addPyramid(t);
  t.setSurface(t.firstFace(), nullptr);
  t.setCurve(t.firstEdge(), nullptr, 0, 0, false);
  const Coedge bare = t.firstEdge().firstCoedge().nextAroundV1();
  t.setParamCurve(bare, nullptr);
  // Of five faces only the one without a surface drops out; the missing curves cost none.
  EXPECT_EQ(nq_count(shellOf(t).get()), 4);
  EXPECT_FALSE(convertToNQFace(t.firstFace()) || convertToNQFace({}) ||
               computeNQFace(t.firstFace()));
  kr::set<Face> beside;
  adjacentFaces(t.firstEdge(), beside);
  // Leaves a neighbour that still has its surface, so that its conversion can show what becomes of
  // the edge without a curve.
  beside.eraseMatching(t.firstFace());
  kr::map<Coedge, nq_tedge*> tedges;
  const auto face = convertToNQFace(*beside.begin(), tedges);
  EXPECT_TRUE(tedges[adjacent(*beside.begin(), t.firstEdge())]->sing);
  EXPECT_FALSE(convertFromNQ(Shell(), t));
}

TEST(NetworkConversion, AMeshGetsAllPiecesAndOneOrientationInEach) {
  Topology t;
  EXPECT_FALSE(CNetToTopoMesh(t));
  addPyramid(t), addPyramid(t);
  // Sets one face against its neighbours; the twin check below holds only if the conversion evens
  // that out.
  t.reverseLoop(t.next(t.firstLoop()));
  const auto mesh = CNetToTopoMesh(t);
  ASSERT_TRUE(mesh);
  EXPECT_EQ(mesh->numFaces(), 10);
  for (auto half = mesh->firstEdge(); half; half = half.nextEdge())
    EXPECT_TRUE(half.twin().firstVertex() == half.secondVertex());

  // This edge already lies between two faces of a pyramid, and a half-edge has room for one twin
  // only.
  const Edge edge = t.firstEdge();
  addLoop(t, t.allocFace(nullptr), {edge.v1(), edge.v2(), t.allocVertex({})});
  EXPECT_FALSE(CNetToTopoMesh(t));  // three faces at an edge
}

}  // namespace
}  // namespace krModeling::CNetTopo::test
