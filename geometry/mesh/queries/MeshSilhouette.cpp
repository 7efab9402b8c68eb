/*
 * Finds where the product of vertex normal and viewing vector changes sign over the triangles.
 * compute() gives each vertex a value and a sign, for an eye or a direction; Search then walks the
 * triangles once and writes pairs of places, the start and end of a segment, to the output. Edges
 * with both ends at zero pass through isFold(), which uses adjacency and seams if they were set.
 * makeLines() turns the pairs into vertices and strips.
 */
#include "geometry/mesh/queries/MeshSilhouette.h"

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/elements/TriangleEdges.h"

namespace krGeom {

// Each vertex has a value, above 0 where the surface faces the viewer, and its sign.
struct MeshSilhouette::Search {
  const MeshSilhouette& silhouette;
  std::deque<MeshCoord>& out;
  const Array<double>& values;
  const Array<int>& signs;
  // Triangles whose edge on the silhouette is settled, by themselves or from the neighbour across
  // it.
  BitVector isVisited;

  void run() {
    const int n = silhouette.m_mesh.getNumTriangles();
    isVisited.resize(n);
    for (int t = 0; t < n; ++t) {
      const MeshTriangle& corners = silhouette.m_mesh.getTriangles()[t];
      const int s[] = {signs[corners[0]], signs[corners[1]], signs[corners[2]]};
      int numZeros = 0, numFlips = 0, flip = 0, same = 0;
      // Signs that differ by 2 mark an edge that the line crosses. Signs 1, 1, -1 give two flips,
      // and the line joins the crossings; 1, -1, 0 give one flip, and it ends in the zero corner.
      // With 1, 0, 1 the line merely touches the triangle, so nothing is added.
      for (int k = 0; k < 3; ++k) {
        const int change = std::abs(s[nextCorner(k)] - s[k]);
        numZeros += s[k] == 0;
        if (change == 2) flip = k, ++numFlips;
        if (change == 0) same = k;
      }
      if (numZeros == 3)
        addFlatTriangle(t);
      else if (numZeros == 2)
        addEdge(t, same, s[previousCorner(same)]);
      else if (numFlips == 1)
        add(crossing(t, flip), corner(t, previousCorner(flip)), s[flip] > 0);
      else if (numFlips == 2)
        add(crossing(t, nextCorner(same)), crossing(t, previousCorner(same)), s[same] > 0);
    }
  }

  void add(const MeshCoord& from, const MeshCoord& to, bool forward) {
    out.push_back(forward ? from : to);
    out.push_back(forward ? to : from);
  }
  MeshCoord corner(int triangle, int k) const {
    MeshCoord coord;
    coord.triangle = triangle;
    coord.w[k] = 1;
    return coord;
  }
  // Where the value is 0 on the edge that starts at the corner.
  MeshCoord crossing(int triangle, int k) const {
    // The weights make the interpolated value 0: for a = 3 and b = -1 they are 0.25 and 0.75, and
    // 0.25 * 3 - 0.75 * 1 = 0. Callers pass edges whose ends have opposite signs, so b - a isn't
    // 0.
    const MeshTriangle& corners = silhouette.m_mesh.getTriangles()[triangle];
    const double a = values[corners[k]], b = values[corners[nextCorner(k)]];
    MeshCoord coord;
    coord.triangle = triangle;
    coord.w[k] = b / (b - a);
    coord.w[nextCorner(k)] = 1 - coord.w[k];
    return coord;
  }

  void addFlatTriangle(int t) {
    if (silhouette.m_zeroCrossings) return silhouette.m_zeroCrossings->append(t);
    for (int k = 0; k < 3; ++k) add(corner(t, k), corner(t, nextCorner(k)), true);
  }

  void addEdge(int t, int edge, int side) {
    if (isVisited.isBitSet(t)) return;
    isVisited.setBit(t);
    if (isFold(t, edge, side)) add(corner(t, edge), corner(t, nextCorner(edge)), side > 0);
  }
  // Whether the triangle beyond the edge lies on the other side and has not shown the edge yet.
  bool isFold(int t, int edge, int side) {
    if (!silhouette.m_adjacency) return true;
    const MeshTriangle* triangles = silhouette.m_mesh.getTriangles();
    int other = -1, second = -1;
    if (!getSharedEdgeAdjacentTriangle(t, edge, triangles, *silhouette.m_adjacency, other,
                                       second)) {
      // The seams can lead to a neighbour that has vertices of its own along the edge, which
      // shared indices don't show.
      const MeshSeams::Side beyond = silhouette.m_seams->across(t, edge);
      other = beyond.triangle;
      second = beyond.corner;
    }
    if (other < 0 || isVisited.isBitSet(other)) return false;
    // The neighbour would come to this same edge later. If it has two zero corners, this is its
    // one edge to show, so marking it hides nothing else.
    isVisited.setBit(other);
    // The shared edge starts at `second` in the neighbour, so the corner before that is the one
    // opposite.
    const int otherSide = signs[triangles[other][previousCorner(second)]];
    return otherSide != 0 && otherSide != side;
  }
};

void MeshSilhouette::setAdjacentTrianglesForDuplicateEdgeDetection(const MeshAdjTris& adjacency) {
  m_adjacency = &adjacency;
  // Built once here for later views; isFold() relies on both members being set together.
  m_seams = std::make_shared<MeshSeams>(m_mesh);
}

template <class Facing>
void MeshSilhouette::compute(std::deque<MeshCoord>& out, const Facing& facing) const {
  out.clear();
  if (!m_mesh.getNormals()) return;
  const int n = m_mesh.getNumVertices();
  Array<double> values(n);
  Array<int> signs(n);
  for (int v = 0; v < n; ++v) {
    const krLinear::Vector normal = krLinear::VectorFlt(m_mesh.getNormals()[v]);
    values[v] = normal * facing(m_mesh.getVertices()[v].asPoint());
    // With a tolerance of 0.001, 0.5 gives 1, -0.5 gives -1 and 0.0005 gives 0.
    signs[v] = (values[v] > m_tolerance) - (values[v] < -m_tolerance);
  }
  Search{*this, out, values, signs, {}}.run();
}

void MeshSilhouette::computePerspOnMesh(const krLinear::PointFlt& eye,
                                        std::deque<MeshCoord>& out) const {
  // The way to the eye isn't normalized, so the farther the eye, the narrower the angle that the
  // tolerance covers.
  compute(out, [&](const krLinear::Point& p) { return krLinear::Point(eye) - p; });
}

void MeshSilhouette::computeOrthoOnMesh(const krLinear::VectorFlt& direction,
                                        std::deque<MeshCoord>& out) const {
  compute(out, [&](const krLinear::Point&) { return krLinear::Vector(direction); });
}

kr::Reference<CompactMesh> MeshSilhouette::computePersp(const krLinear::PointFlt& eye) const {
  std::deque<MeshCoord> segments;
  computePerspOnMesh(eye, segments);
  return makeLines(segments);
}

kr::Reference<CompactMesh> MeshSilhouette::computeOrtho(
    const krLinear::VectorFlt& direction) const {
  std::deque<MeshCoord> segments;
  computeOrthoOnMesh(direction, segments);
  return makeLines(segments);
}

kr::Reference<CompactMesh> MeshSilhouette::makeLines(const std::deque<MeshCoord>& segments) const {
  kr::Reference<CompactMesh> lines(new CompactMesh);
  const int n = int(segments.size());
  lines->resizeVertexArray(n);
  lines->resizeLineStripArrays(n, n / 2);
  // Segments share no vertices: places 2 and 3 form strip 1.
  for (int i = 0; i < n; ++i) {
    const krLinear::Point p = segments[i].evaluate(m_mesh.getVertices(), m_mesh.getTriangles());
    lines->getVertices()[i].set(p.x, p.y, p.z);
    lines->getLineStripPoints()[i] = i;
    lines->getLineStripLengths()[i / 2] = 2;
  }
  return lines;
}

}  // namespace krGeom
