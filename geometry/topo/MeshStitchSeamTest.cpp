/*
 * Builds flat bands and open tubes of triangles, stitches their boundaries with MeshStitchSeam,
 * and checks the result mainly by counting edges without a twin. Rows of vertices come from
 * addColumn() or addRing(), and addBand() fills the space between two of them. meshTwin() has to
 * run after the last triangle and before the stitching, since a boundary is recognised by its
 * missing twins. The later tests use broken, jagged or unrelated boundaries, where the walk must
 * end or leave the mesh alone.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/topo/MeshStitchSeam.h"
#include "geometry/topo/MeshTwin.h"

namespace krGeom {
namespace {

using krLinear::Point;
using Vertices = std::vector<TopoMeshVertex>;

// Triangles between two rows of vertices with as many in each.
void addBand(TopoMesh& mesh, const Vertices& left, const Vertices& right) {
  // With left at the smaller x and both rows going up, the triangles run counterclockwise. The
  // free edges of the right row then point up and those of the left row down. So the right row of
  // one band can be the forward side of stitch(), and the left row of another the backward side.
  for (std::size_t i = 0; i + 1 < left.size(); ++i) {
    mesh.allocTriangle(left[i], right[i], right[i + 1]);
    mesh.allocTriangle(left[i], right[i + 1], left[i + 1]);
  }
}

// n + 1 vertices upward from y = 0 to 1.
Vertices addColumn(TopoMesh& mesh, double x, int n, double offset = 0) {
  Vertices column;
  // The offset is for inner vertices only; i % n is 0 at both ends, so the corners stay level.
  for (int i = 0; i <= n; ++i) {
    column.push_back(mesh.allocVertex({x, double(i) / n + (i % n ? offset : 0), 0}));
  }
  return column;
}

Vertices addRing(TopoMesh& mesh, double z, double radius, int n) {
  Vertices ring;
  for (int i = 0; i < n; ++i) {
    const double angle = 2 * M_PI * i / n;
    ring.push_back(mesh.allocVertex({radius * std::cos(angle), radius * std::sin(angle), z}));
  }
  // The first vertex is repeated, so that addBand() closes the ring with its last pair of
  // triangles.
  ring.push_back(ring[0]);
  return ring;
}

int numBoundaryEdges(const TopoMesh& mesh) {
  int n = 0;
  // Goes over half-edges: one inside the mesh has a twin, one on the boundary has none.
  for (TopoMeshEdge e = mesh.firstEdge(); e; e = e.nextEdge()) n += !e.twin();
  return n;
}

// Counts the vertices that are said to go, while they are still there.
class Removals : public krRTB::SignalClient {
 public:
  explicit Removals(MeshStitchSeam& seam) {
    seam.addCallback(new krRTB::FunctionArgMember<TopoMeshVertex, Removals>(this, &Removals::add),
                     *this);
  }
  int count = 0;

 private:
  // The signal must come before the merge, while the vertex still has an edge. One that comes too
  // late adds 100 and spoils the count.
  void add(TopoMeshVertex v) { count += v.edge() ? 1 : 100; }
};

TEST(MeshStitchSeam, JoinsSides) {
  // In the last case the left has vertices at 1/3 and 2/3 and the right at 1/2. Each gets a
  // partner across, so the seam has the places 0, 1/3, 1/2, 2/3 and 1, which is 4 edges. In the
  // first case the vertices are off by 0.001 * 3 = 0.003 of an edge, within the tolerance of 0.01,
  // so nothing is cut.
  const struct {
    const char* name;
    int numLeft, numRight;
    double offset;
    int numSeamEdges;
    bool preservesLeft;
  } cases[] = {
      {"partners", 3, 3, 0.001, 3, true},       {"one edge each", 1, 1, 0, 1, true},
      {"more on the left", 4, 2, 0, 4, true},   {"more on the right", 1, 5, 0, 5, false},
      {"between each other", 3, 2, 0, 4, true},
  };
  for (const auto& c : cases) {
    for (const bool merge : {false, true}) {
      TopoMesh mesh;
      const Vertices left = addColumn(mesh, 1, c.numLeft);
      const Vertices right = addColumn(mesh, 1.01, c.numRight, c.offset);
      addBand(mesh, addColumn(mesh, 0, c.numLeft), left);
      addBand(mesh, right, addColumn(mesh, 2, c.numRight));
      meshTwin(mesh);
      const int numVertices = mesh.numVertices();
      MeshStitchSeam seam(mesh);
      const Removals removals(seam);
      const test::TopoMeshListener listener(mesh);
      seam.stitch(left.front(), left.back(), right.front(), right.back(), 0.01, merge);
      EXPECT_EQ(seam.preservedA(), c.preservesLeft) << c.name;
      EXPECT_EQ(listener.count, 1);
      EXPECT_EQ(removals.count, merge ? c.numSeamEdges + 1 : 0) << c.name;
      // Each cut adds one vertex and one edge to its side. For 3 and 2 edges that become 4 each,
      // this is 8 - 5 = 3.
      const int numAdded = 2 * c.numSeamEdges - c.numLeft - c.numRight;
      EXPECT_EQ(mesh.numVertices(), numVertices + numAdded - removals.count) << c.name;
      // The outer sides and the four short ends stay free. Without merging, both sides of the seam
      // do as well.
      EXPECT_EQ(numBoundaryEdges(mesh),
                c.numLeft + c.numRight + 4 + (merge ? 0 : 2 * c.numSeamEdges))
          << c.name;
      for (TopoMeshFace f = mesh.firstFace(); f; f = f.next()) {
        const TopoMeshEdge e = f.edge();
        EXPECT_TRUE(f.isTriangle());
        // Turned over or flattened triangles would fail here.
        EXPECT_GT(cross(e.vector(), e.next().vector()).z, 1e-4) << c.name;
      }
    }
  }
}

TEST(MeshStitchSeam, JoinsRings) {
  for (const auto& [numUpper, numLower] : {std::pair(8, 8), {8, 6}, {5, 12}, {3, 3}}) {
    TopoMesh mesh;
    const Vertices upper = addRing(mesh, 0.01, 1, numUpper), lower = addRing(mesh, 0, 1, numLower);
    addBand(mesh, addRing(mesh, 1, 1, numUpper), upper);
    addBand(mesh, lower, addRing(mesh, -1, 1, numLower));
    meshTwin(mesh);
    // The two vertices are not at the same angle, so the partners have to be found by distance.
    MeshStitchSeam(mesh).stitchCircular(upper[1], lower[2], 0.01, true);
    EXPECT_EQ(numBoundaryEdges(mesh), numUpper + numLower) << numUpper << " " << numLower;
    // Vertices - edges + faces is 0 for an open tube. Adding the boundary edges makes each edge
    // count as two half-edges. With 3 and 3 this is 9 - (36 + 6) / 2 + 12 = 0.
    EXPECT_EQ(mesh.numVertices() - (mesh.numEdges() + numUpper + numLower) / 2 + mesh.numFaces(),
              0);
  }
}

TEST(MeshStitchSeam, LeavesOtherBoundariesAlone) {
  TopoMesh mesh;
  const Vertices left = addColumn(mesh, 0, 3), middle = addColumn(mesh, 1, 3);
  const Vertices right = addColumn(mesh, 2, 3);
  addBand(mesh, left, middle);
  const TopoMeshVertex alone = mesh.allocVertex({});
  meshTwin(mesh);
  MeshStitchSeam seam(mesh);
  const test::TopoMeshListener listener(mesh);
  // A vertex without triangles has no boundary to start from.
  seam.stitch(middle[0], middle[3], alone, right[3], 0.01, true);
  // The way all round from middle[0] contains the left side too, and runs with a common edge are
  // not joined.
  seam.stitch(middle[0], middle[0], left[0], left[3], 0.01, true);
  seam.stitch(middle[0], right[0], left[0], left[3], 0.01, true);  // never gets there
  seam.stitchCircular(middle[0], left[2], 0.01, true);             // one boundary
  seam.stitchCircular(middle[0], alone, 0.01, true);
  // In all five calls no seam is found, so they return before notify().
  EXPECT_EQ(listener.count, 0);
  EXPECT_EQ(mesh.numFaces(), 6);
}

// Here a walk along the boundary goes round and round without coming back to its start.
TEST(MeshStitchSeam, EndsWhereTrianglesRepeatVertices) {
  constexpr int kTriangles[][3] = {{0, 3, 0}, {0, 1, 3}, {0, 0, 3}, {0, 0, 1}};
  // Two bits for each of the four ends, so all 4^4 choices are tried. For example, 27 stands for
  // v[3], v[2], v[1] and v[0].
  for (int ends = 0; ends < 256; ++ends) {
    // Made anew each time, because stitching changes the mesh.
    TopoMesh mesh;
    const Vertices v = addColumn(mesh, 0, 3);
    for (const auto& [a, b, c] : kTriangles) mesh.allocTriangle(v[a], v[b], v[c]);
    meshTwin(mesh);
    MeshStitchSeam(mesh).stitch(v[ends & 3], v[ends >> 2 & 3], v[ends >> 4 & 3], v[ends >> 6], 0.1,
                                true);
    EXPECT_LE(mesh.numFaces(), 8);
  }
}

// A comb against a straight side: the runs turn apart again and again.
TEST(MeshStitchSeam, EndsOnJaggedSides) {
  for (const double depth : {0.1, 0.5, 3.0}) {
    TopoMesh mesh;
    const Vertices left = addColumn(mesh, 1, 9), right = addColumn(mesh, 1.2, 7);
    addBand(mesh, addColumn(mesh, 0, 9), left);
    addBand(mesh, right, addColumn(mesh, 8, 7));
    // Moves vertices 1, 3 and 5. They are 1/7 apart from their neighbours, so with a depth of 0.5
    // or 3 the side runs backward in places. The far column at x = 8 leaves room for that.
    for (std::size_t i = 1; i < right.size() - 1; i += 2) {
      mesh.setPoint(right[i], right[i].point() + krLinear::Vector(depth, -depth, 0));
    }
    meshTwin(mesh);
    MeshStitchSeam(mesh).stitch(left.front(), left.back(), right.front(), right.back(), 0.01, true);
    for (TopoMeshEdge e = mesh.firstEdge(); e; e = e.nextEdge()) {
      // The left side has more edges and keeps its shape at x = 1, so a free edge with both ends
      // there is a gap in the seam.
      EXPECT_TRUE(e.twin() || std::abs(e.firstVertex().point().x - 1) > 1e-9 ||
                  std::abs(e.secondVertex().point().x - 1) > 1e-9);
    }
  }
}

// One side has a triangle that sticks out and points forward.
TEST(MeshStitchSeam, GoesOnBehindATriangleThatIsTakenIn) {
  for (const bool isLeft : {true, false}) {
    TopoMesh mesh;
    // The extra triangle gives the right side 2 + 1 = 3 edges. With 3 on the left, the left is
    // still the one preserved.
    const int numLeft = isLeft ? 10 : 3, numRight = 2;
    const Vertices left = addColumn(mesh, 1, numLeft), right = addColumn(mesh, 1.01, numRight);
    addBand(mesh, addColumn(mesh, 0, numLeft), left);
    addBand(mesh, right, addColumn(mesh, 2, numRight));
    if (isLeft)
      mesh.allocTriangle(left[2], mesh.allocVertex({1.02, 0.36, 0}), left[3]);
    else
      mesh.allocTriangle(right[0], right[1], mesh.allocVertex({0.99, 0.56, 0}));
    meshTwin(mesh);
    MeshStitchSeam(mesh, 0.3).stitch(left.front(), left.back(), right.front(), right.back(), 0.01,
                                     true);
    // The triangle's short free edge runs backward and is contracted, which takes the triangle's
    // other free edge along. The walk has to go on behind both; if it stopped there, the rest of
    // the seam would stay open and add to this count.
    EXPECT_EQ(numBoundaryEdges(mesh), numLeft + numRight + 4);
  }
}

}  // namespace
}  // namespace krGeom
