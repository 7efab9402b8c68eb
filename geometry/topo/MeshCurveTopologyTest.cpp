/*
 * Lays curves on small meshes, builds a topology over them and checks which curves remain and
 * which points they share. The topology edits the curve list in place, so several checks read the
 * list after the constructor has run rather than the topology itself. Tests on the sheet compare
 * the network as text through describe(). Those on thin or stacked triangles build their own mesh,
 * because there points can be close in space without having a face in common.
 */
#include <gtest/gtest.h>

#include "geometry/topo/MeshTwin.h"
#include "geometry/topo/TestCurves.h"

namespace krGeom {
namespace {

class MeshCurveTopologyTest : public test::SheetTest {
 protected:
  // How often each point with an entry is used, "x,y:degree", sorted by place.
  static std::string describe(MeshCurveTopology& topology) {
    // The set orders by text, not by number, and would fold two entries with equal text into one.
    // Six digits from %g hide the rounding of computed crossings.
    std::set<std::string> points;
    for (const auto& [point, iPoint] : topology.getIPoints()) {
      char text[64];
      std::snprintf(text, sizeof text, "%g,%g:%d", point->position().x, point->position().y,
                    iPoint.getDegree());
      points.insert(text);
      // Merging must also rewrite the places in the curves: one that still held the merged point
      // would fail here.
      for (const auto& [curve, position] : iPoint.getIncidences()) EXPECT_EQ(*position, point);
    }
    std::string all;
    for (const std::string& text : points) all += (all.empty() ? "" : " ") + text;
    return all;
  }
};

TEST_F(MeshCurveTopologyTest, CurvesMeetInOnePoint) {
  // The number after the colon counts places in curves. At 0.7,0.4 each of the two lines has one,
  // hence 2, while a loose end has 1. In the last case the curve drawn first goes although it is
  // longer, so 3.5,0.5 is missing.
  const struct {
    const char* name;
    std::vector<std::array<double, 4>> lines;
    const char* points;
  } cases[] = {
      {"crossing inside a face",
       {{0.7, 0.2, 0.7, 0.6}, {0.6, 0.4, 0.9, 0.4}},
       "0.6,0.4:1 0.7,0.2:1 0.7,0.4:2 0.7,0.6:1 0.9,0.4:1"},
      {"ends meet",
       {{0.25, 0.5, 2.5, 0.5}, {2.5, 0.5, 2.5, 3.25}},
       "0.25,0.5:1 2.5,0.5:2 2.5,3.25:1"},
      {"a triangle",
       {{0.5, 0.25, 2.5, 0.25}, {2.5, 0.25, 1.5, 3.5}, {0.5, 0.25, 1.5, 3.5}},
       "0.5,0.25:2 1.5,3.5:2 2.5,0.25:2"},
      {"one ends on a mesh edge along which the other runs",
       {{0, 2, 4, 2}, {1.5, 2, 1.5, 3.25}},
       "0,2:1 1.5,2:2 1.5,3.25:1 4,2:1"},
      {"both through a vertex",
       {{0.5, 1.5, 3.5, 2.5}, {2, 0.5, 2, 3.5}},
       "0.5,1.5:1 2,0.5:1 2,2:2 2,3.5:1 3.5,2.5:1"},
      {"the same first segment",
       {{0.25, 0.5, 3.5, 0.5}, {0.25, 0.5, 2.25, 0.5}},
       "0.25,0.5:1 2.25,0.5:1"},
  };
  for (const auto& c : cases) {
    m_curves.clear();
    for (const auto& [x0, y0, x1, y1] : c.lines) draw(x0, y0, x1, y1);
    MeshCurveTopology topology(*m_mesh, m_curves, kTol);
    EXPECT_EQ(describe(topology), c.points) << c.name;
  }
}

TEST_F(MeshCurveTopologyTest, ClosedCurve) {
  std::deque<TopoMeshCoord> chain;
  const double corners[][2] = {{0.5, 0.25}, {3.5, 0.25}, {3.5, 2.5}, {0.5, 0.25}};
  for (int i = 0; i < 3; ++i) {
    const auto line =
        test::drawLine(*m_mesh, corners[i][0], corners[i][1], corners[i + 1][0], corners[i + 1][1]);
    chain.insert(chain.end(), line.begin(), line.end());  // corners twice
  }
  MeshCurveTopology::convert(m_curves, chain, kTol);
  ASSERT_EQ(m_curves.size(), 1);
  MeshCurveTopology topology(*m_mesh, m_curves, kTol);
  // convert compares only neighbours in the chain, so the two ends begin as separate points. The
  // constructor merges them.
  EXPECT_EQ(m_curves.front().front(), m_curves.front().back());
  // The one curve counts twice here, once for each end. With degree 2 this is no free end, so
  // trimming leaves the ring whole.
  EXPECT_EQ(describe(topology), "0.5,0.25:2");
  topology.trimInteriorEndPoints();
  EXPECT_EQ(m_curves.size(), 1);

  // Not the same as one that only begins like it.
  m_curves.clear();
  MeshCurveTopology::convert(m_curves, chain, kTol);
  // Begins with the ring's first segment, but the ring is closed and would go only if all its
  // points lay on this line too.
  draw(0.5, 0.25, 2.25, 0.25);
  MeshCurveTopology(*m_mesh, m_curves, kTol);
  EXPECT_EQ(m_curves.size(), 2);
  m_curves.clear();
  // Now every point of the first ring has a match in the second, so the first one goes.
  for (int i = 0; i < 2; ++i) MeshCurveTopology::convert(m_curves, chain, kTol);
  MeshCurveTopology(*m_mesh, m_curves, kTol);
  EXPECT_EQ(m_curves.size(), 1);
}

TEST_F(MeshCurveTopologyTest, TrimsFreeEnds) {
  draw(0, 1.5, 3.25, 1.5);    // from the boundary past the crossing
  draw(1.5, 0, 1.5, 4);       // across
  draw(2.5, 2.25, 3.5, 3.5);  // meets nothing
  MeshCurveTopology topology(*m_mesh, m_curves, kTol);
  topology.trimInteriorEndPoints();
  EXPECT_EQ(m_curves.size(), 2);
  // 0,1.5 has degree 1 but lies on the boundary, so it is not free. The crossing keeps degree 2,
  // since the shortened curve now ends there.
  EXPECT_EQ(describe(topology), "0,1.5:1 1.5,0:1 1.5,1.5:2 1.5,4:1");
  EXPECT_DOUBLE_EQ(m_curves.front().back()->position().x, 1.5);
}

TEST_F(MeshCurveTopologyTest, ConvertSplitsAndDropsRepeats) {
  // Even an empty chain adds a curve, which the constructor later removes.
  MeshCurveTopology::convert(m_curves, {}, kTol);
  EXPECT_EQ(m_curves.size(), 1);
  const TopoMeshCoord corner = test::coordAt(*m_mesh, 1, 1), far = test::coordAt(*m_mesh, 3.5, 3.2);
  // The second corner is dropped as a repeat, and far shares no face with the first, so it starts
  // another curve. With the empty one that makes three.
  MeshCurveTopology::convert(m_curves, {corner, corner, far}, kTol);
  ASSERT_EQ(m_curves.size(), 3);
  EXPECT_EQ((++m_curves.begin())->size(), 1);
  MeshCurveTopology topology(*m_mesh, m_curves, kTol);
  EXPECT_TRUE(m_curves.isEmpty());
  EXPECT_TRUE(topology.getIPoints().isEmpty());
}

TopoMeshFace addTriangle(TopoMesh& mesh, const std::array<krLinear::Point, 3>& corners) {
  TopoMeshVertex v[3];
  // Fresh vertices on every call: triangles made here are not neighbours, even where their corners
  // coincide.
  for (int i = 0; i < 3; ++i) v[i] = mesh.allocVertex(corners[i]);
  return mesh.allocTriangle(v[0], v[1], v[2]);
}

// Both sides of a sheet thinner than the tolerance.
TEST(MeshCurveTopology, CurvesOnOppositeFacesStay) {
  TopoMesh mesh;
  MeshCurveTopology::Curves curves;
  for (const double z : {0.0, 0.001}) {
    TopoMeshCoord from, to;
    from.face = to.face = addTriangle(mesh, {{{0, 0, z}, {4, 0, z}, {0, 4, z}}});
    from.setFromPoint(from.face, {0, 1, z});
    to.setFromPoint(to.face, {2, 0, z});
    MeshCurveTopology::convert(curves, {from, to}, 0.01);
  }
  const MeshCurveTopology topology(mesh, curves, 0.01);
  // The curves are 0.001 apart with a tolerance of 0.01, so distance alone would make them the
  // same. They stay because their points have no face in common.
  EXPECT_EQ(curves.size(), 2);
}

// The chain names only the far side of the triangle between two others, which is thinner than the
// tolerance, or only the near one.
TEST(MeshCurveTopology, CurvePassesAThinTriangle) {
  // Turns the corner with which the thin triangle begins, as the search for a bridge walks its
  // edges from there.
  for (const int first : {0, 1, 2}) {
    TopoMesh mesh;
    const TopoMeshVertex thin[] = {mesh.allocVertex({0, 0, 0}), mesh.allocVertex({4, 0, 0}),
                                   mesh.allocVertex({4, 0.006, 0})};
    const TopoMeshFace lower = mesh.allocTriangle(thin[1], thin[0], mesh.allocVertex({2, -4, 0}));
    const TopoMeshFace between =
        mesh.allocTriangle(thin[first], thin[(first + 1) % 3], thin[(first + 2) % 3]);
    const TopoMeshFace upper = mesh.allocTriangle(thin[0], thin[2], mesh.allocVertex({2, 4, 0}));
    linkTwins(mesh);
    // At x = 2 the thin triangle reaches from y = 0 to 0.003. The chain names one of these sides,
    // and a bridge on the other must join it to the neighbour beyond.
    for (const double y : {0.0, 0.003}) {
      std::deque<TopoMeshCoord> chain(3);
      chain[0].setFromPoint(lower, {2, -1, 0});
      chain[1].setFromPoint(between, {2, y, 0});
      chain[2].setFromPoint(upper, {2, 1, 0});
      MeshCurveTopology::Curves curves;
      MeshCurveTopology::convert(curves, chain, 0.01);
      EXPECT_EQ(curves.size(), 1) << first << " " << y;
    }
  }
}

// Across the short way of two triangles, whose outer corners have no face in common.
TEST(MeshCurveTopology, CurveHoldsTogetherOnThinTriangles) {
  TopoMesh mesh;
  const TopoMeshFace lower = addTriangle(mesh, {{{0, 0, 0}, {2, -0.006, 0}, {4, 0, 0}}});
  const TopoMeshEdge shared = lower.edge().prev();
  // Takes the shared corners in reverse order, so that the two half-edges run opposite ways and
  // can be twins.
  const TopoMeshFace upper = mesh.allocTriangle(shared.secondVertex(), shared.firstVertex(),
                                                mesh.allocVertex({2, 0.006, 0}));
  mesh.setTwins(shared, upper.edge());
  for (const TopoMeshFace middle : {lower, upper}) {
    std::deque<TopoMeshCoord> chain(3);
    chain[0].setFromPoint(lower, {2, -0.006, 0});
    chain[1].setFromPoint(middle, {2, 0, 0});
    chain[2].setFromPoint(upper, {2, 0.006, 0});
    MeshCurveTopology::Curves curves;
    MeshCurveTopology::convert(curves, chain, 0.01);
    ASSERT_EQ(curves.size(), 1);
    // The middle is 0.006 from both outer corners, within the tolerance. Should it move onto one
    // of them, it is the same place as that end of the chain and one of the two is dropped, but a
    // bridge takes its place, so there are still three points.
    EXPECT_EQ(curves.front().size(), 3);
  }
}

TEST_F(MeshCurveTopologyTest, ExtendsFreeEndsToTheEdge) {
  draw(0.75, 0.25, 2.75, 0.25);
  draw(2.75, 0.25, 2.75, 3);
  MeshCurveTopology::extend(m_curves, kTol);
  const auto& [first, second] = std::pair(m_curves.front(), m_curves.back());
  // Moved on by 0.5 from x = 0.75 to the side of its triangle. The place is computed, hence the
  // margin, while ends that must stay are compared exactly.
  EXPECT_NEAR(first.front()->position().x, 0.25, 1e-12);  // the diagonal
  EXPECT_EQ(first.front()->type(), 1);
  EXPECT_EQ(first.back()->position().x, 2.75);  // met by the other
  // Not met by another curve, but on a mesh edge already, and only ends inside a triangle are
  // moved.
  EXPECT_EQ(second.back()->position().y, 3);
}

}  // namespace
}  // namespace krGeom
