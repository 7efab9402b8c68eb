/*
 * Covers the triangles of a mesh with strips, greedily in their order. From each triangle not yet
 * used up to three strips are grown, one over each edge, and the longest is taken. The strips are
 * gathered in one array of points, linked if asked for, and written to the mesh, which is told of
 * the change last.
 */
#include "geometry/mesh/connectivity/MeshTriStrip.h"

#include <array>

#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/mesh/elements/VisitMarks.h"
#include "krOS/StopWatch.h"

namespace krGeom {
namespace {

struct Strip {
  Array<int> points;
  Array<int> triangles;
};

class StripBuilder {
 public:
  StripBuilder(const CompactMesh& mesh, const MeshAdjTris& adjacency, int maxPoints)
      : m_triangles(mesh.getTriangles()),
        m_adjacency(adjacency),
        m_maxPoints(maxPoints),
        m_isUsed(mesh.getNumTriangles()),
        m_isInStrip(mesh.getNumTriangles()) {}

  // The longest strip from the triangle on, over one of its edges.
  const Strip& build(int triangle) {
    int best = 0;
    for (int edge = 0; edge < 3; ++edge) {
      grow(m_strips[edge], triangle, edge);
      if (m_strips[edge].points.size() >= m_strips[best].points.size()) best = edge;
      if (m_strips[edge].points.size() >= m_maxPoints) break;
    }
    // Ties go to the later edge, so a lone triangle would come from strip 2. Strip 0 is taken
    // instead, which gives 2, 0, 1 for the corners 0, 1, 2.
    if (m_strips[best].triangles.size() == 1) best = 0;
    // Only the chosen strip claims its triangles; those of the other tries stay free for later
    // strips.
    for (const int t : m_strips[best].triangles) m_isUsed.setBit(t);
    return m_strips[best];
  }
  bool isUsed(int triangle) const { return m_isUsed.isBitSet(triangle); }

 private:
  void grow(Strip& strip, int triangle, int edge) {
    m_isInStrip.clear();
    strip.points.clear();
    strip.triangles.clear();
    for (const int corner : {previousCorner(edge), edge, nextCorner(edge)}) {
      strip.points.append(m_triangles[triangle][corner]);
    }
    strip.triangles.append(triangle);
    m_isInStrip.mark(triangle);
    while (strip.points.size() < m_maxPoints) {
      // By now cross has moved on to the next triangle. mark fails if this strip has been there,
      // which keeps it from running round a ring into itself.
      if (!cross(triangle, edge) || m_isUsed.isBitSet(triangle) || !m_isInStrip.mark(triangle))
        return;
      strip.points.append(m_triangles[triangle][previousCorner(edge)]);
      strip.triangles.append(triangle);
      // The way out lies between the last two points, and its side alternates as the winding does.
      // After 0, 1, 2 the triangle 2, 1, 3 is entered at edge 0; with 4 points the next edge is 2,
      // from 3 to 2.
      edge = strip.points.size() % 2 ? nextCorner(edge) : previousCorner(edge);
    }
  }

  // Goes on to the triangle that runs along the edge the other way.
  bool cross(int& triangle, int& edge) const {
    // A neighbour wound differently also has this edge from a to b and isn't found, so the strip
    // ends there.
    const int a = m_triangles[triangle][edge], b = m_triangles[triangle][nextCorner(edge)];
    const int* around = m_adjacency.triIndices(a);
    for (int i = 0; i < m_adjacency.numTris(a); ++i) {
      const int found = findDirectedEdge(m_triangles[around[i]], b, a);
      if (found < 0) continue;
      triangle = around[i];
      edge = found;
      return true;
    }
    return false;
  }

  const MeshTriangle* m_triangles;
  const MeshAdjTris& m_adjacency;
  const int m_maxPoints;
  BitVector m_isUsed;
  VisitMarks m_isInStrip;
  Strip m_strips[3];
};

}  // namespace

void MeshTriStrip::computeStrips(int maxPoints, bool joinStrips) {
  krOS::StopWatch watch;
  watch.start();
  StripBuilder builder(m_mesh, m_adjacency, std::max(maxPoints, 3));
  Array<int> points, lengths;
  for (int t = 0; t < m_mesh.getNumTriangles(); ++t) {
    if (builder.isUsed(t)) continue;
    const Strip& strip = builder.build(t);
    if (joinStrips && points.size() > 0) {  // each strip must begin at an even place
      // The repeated points make triangles without area. After 2, 0, 1 come 1 and 6, which makes 5
      // points, so another 6 is added and the strip 6, 4, 5 begins at place 6 with its winding
      // kept.
      points.append(points[points.size() - 1]);
      points.append(strip.points[0]);
      if (points.size() % 2) points.append(strip.points[0]);
    }
    const int first = points.size();
    points.resize(first + strip.points.size());
    std::copy(strip.points.begin(), strip.points.end(), points.begin() + first);
    // Joined, there is one length, set again to the total after each strip.
    if (joinStrips)
      lengths.assign(std::array{points.size()}.data(), 1);
    else
      lengths.append(strip.points.size());
  }

  m_mesh.deleteTriFans();
  m_mesh.resizeTriStripArrays(points.size(), lengths.size());
  std::copy(points.begin(), points.end(), m_mesh.getTriStripPoints());
  std::copy(lengths.begin(), lengths.end(), m_mesh.getTriStripLengths());
  MeshModification modification(&m_mesh, MeshModification::kAttributesChanged, nullptr);
  modification.stripsAndFansModified();
  m_mesh.modified(modification);
  const double compactness = points.size() ? 2.0 * m_mesh.getNumVertices() / points.size() : 1;
  debugChannel().print("MeshTriStrip: triangles(%d) compactness(%f): %f s\n",
                       m_mesh.getNumTriangles(), compactness, watch.stop());
}

}  // namespace krGeom
