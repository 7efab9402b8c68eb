#include "geometry/mesh/repair/MeshSheets.h"

#include <algorithm>
#include <map>
#include <set>
#include <utility>
#include <vector>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/editing/MeshDelete.h"
#include "geometry/mesh/elements/EdgeOrder.h"
#include "geometry/mesh/elements/JoinedSets.h"
#include "geometry/mesh/elements/MeshChannels.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

// By edges: number 3 t + i runs from corner i of triangle t to the next one.
BitVector findBorder(const CompactMesh& mesh) {
  const CompactMesh surface = meshJoinPlaces(mesh, MeshSeams(mesh).join());
  MeshTriAdjTris neighbours;
  meshTriAdjTris(surface, neighbours);
  return meshBorderEdges(surface, neighbours);
}

// Sheets of triangles back to back that hang on closed bodies by common vertices: leaves, and
// scraps that tessellations and cuts leave. To keep one side of them would open the bodies, or
// leave it to chance which triangles are theirs.
class HangingSheets {
 public:
  HangingSheets(CompactMesh& mesh, const MeshAdjTris& adjacency) : m_mesh(mesh) {
    for (int t = 0; t < mesh.getNumTriangles(); ++t) m_backs.push_back(findBack(adjacency, t));
  }

  bool takeOff() {
    if (!areBodiesClosed()) return false;
    findSheets();
    return separate();
  }

 private:
  struct Back {
    int triangle = -1;       // with the same vertices, wound around
    bool isOnOther = false;  // there is another triangle that has no back
  };
  struct Sheet {
    int numTriangles = 0;
    double area = 0, hangingLength2 = 0;  // the sum over the edges
    bool hasRim = false, hasOwnVertices = false;

    // A single triangle on an edge, or much narrower than the edge is long.
    bool isScrap() const {
      constexpr double kNarrow = 0.01;
      return hangingLength2 > 0 && (numTriangles == 1 || area < kNarrow * hangingLength2);
    }
    // A leaf that is to be seen from both sides is none.
    bool isToTakeOff() const { return hasRim && (!hasOwnVertices || isScrap()); }
  };

  // Where there are several they are paired off by their numbers.
  Back findBack(const MeshAdjTris& adjacency, int triangle) const {
    const MeshTriangle& t = m_mesh.getTriangles()[triangle];
    const int v = std::ranges::min(t.vertices, {}, [&](int v) { return adjacency.numTris(v); });
    std::vector<int> alike, around;
    for (int i = 0; i < adjacency.numTris(v); ++i) {
      const int other = adjacency.triIndices(v)[i];
      const MeshTriangle& u = m_mesh.getTriangles()[other];
      if (std::ranges::any_of(t.vertices, [&](int corner) { return cornerOf(u, corner) < 0; }))
        continue;
      (findDirectedEdge(u, t[0], t[1]) >= 0 ? alike : around).push_back(other);
    }
    const std::size_t place = std::ranges::find(alike, triangle) - alike.begin();
    if (place >= around.size()) return {};
    return {around[place], alike.size() != around.size()};
  }

  // Whether the bodies are closed, without the sheets, all along the edges of these.
  bool areBodiesClosed() const {
    CompactMesh bodies = m_mesh;
    std::set<std::pair<int, int>> edges;  // of sheets
    int n = 0;
    for (int t = 0; t < m_mesh.getNumTriangles(); ++t) {
      const MeshTriangle& corners = m_mesh.getTriangles()[t];
      if (m_backs[t].triangle < 0) bodies.getTriangles()[n++] = corners;
      for (int i = 0; i < 3 && m_backs[t].triangle >= 0; ++i)
        edges.emplace(corners[i], corners[nextCorner(i)]);
    }
    if (n == 0 || edges.empty()) return false;
    bodies.resizeTriangleArray(n);
    const BitVector border = findBorder(bodies);
    for (int i = 0; i < border.size(); ++i) {
      const MeshTriangle& corners = bodies.getTriangles()[i / 3];
      if (border.isBitSet(i) && edges.contains({corners[i % 3], corners[nextCorner(i % 3)]}))
        return false;
    }
    return true;
  }

  bool isInSheet(int t) const { return m_backs[t].triangle >= 0 && !m_backs[t].isOnOther; }
  Sheet& sheetOf(int t) { return m_found[m_sheets.find(t)]; }

  void findSheets() {
    Array<MeshLine> edges = triangleEdges(m_mesh);
    const Array<int> order = sortEdges(m_mesh.getNumVertices(), edges);
    std::vector<int> hanging, rims;  // sides
    for (int begin = 0, end; begin < order.size(); begin = end) {
      int first = -1;
      bool isOnBody = false;
      for (end = begin; end < order.size() && sameEnds(edges[order[begin]], edges[order[end]]);
           ++end) {
        const int t = order[end] / 3;
        isOnBody = isOnBody || m_backs[t].triangle < 0;
        if (!isInSheet(t)) continue;
        if (first < 0) first = order[end];
        m_sheets.join(first / 3, t);
      }
      if (first >= 0 && isOnBody) hanging.push_back(first);
      if (first >= 0 && end - begin == 2) rims.push_back(first);
    }
    BitVector isOnBody(m_mesh.getNumVertices());
    for (int t = 0; t < m_mesh.getNumTriangles(); ++t) {
      for (const int v : m_mesh.getTriangles()[t].vertices)
        if (!isInSheet(t)) isOnBody.setBit(v);
    }
    const auto pointAt = [this](int v) { return m_mesh.getVertices()[v].asPoint(); };
    for (const int side : rims) sheetOf(side / 3).hasRim = true;
    for (const int side : hanging)
      sheetOf(side / 3).hangingLength2 +=
          distance2(pointAt(edges[side][0]), pointAt(edges[side][1]));
    for (int t = 0; t < m_mesh.getNumTriangles(); ++t) {
      if (!isInSheet(t) || m_backs[t].triangle < t) continue;
      const MeshTriangle& c = m_mesh.getTriangles()[t];
      ++sheetOf(t).numTriangles;
      for (const int v : c.vertices) {
        if (!isOnBody.isBitSet(v)) sheetOf(t).hasOwnVertices = true;
      }
      sheetOf(t).area +=
          cross(pointAt(c[1]) - pointAt(c[0]), pointAt(c[2]) - pointAt(c[0])).length() / 2;
    }
  }

  bool separate() {
    BitVector triangles(m_mesh.getNumTriangles()), vertices(m_mesh.getNumVertices());
    Array<int> copies;
    std::map<int, int> copyOf;
    for (int t = 0; t < m_mesh.getNumTriangles(); ++t) {
      const Back& back = m_backs[t];
      if (back.triangle < 0 || (!back.isOnOther && !sheetOf(t).isToTakeOff())) continue;
      MeshTriangle& corners = m_mesh.getTriangles()[t];
      if (back.isOnOther || back.triangle < t || sheetOf(t).isScrap()) {
        triangles.setBit(t);
        for (const int v : corners.vertices) vertices.setBit(v);
        continue;
      }
      for (int& v : corners.vertices) {
        const auto [copy, isNew] = copyOf.emplace(v, m_mesh.getNumVertices() + copies.size());
        if (isNew) copies.append(v);
        v = copy->second;
      }
    }
    if (copies.size() > 0) appendVertexCopies(m_mesh, copies.size(), copies.data());
    vertices.resize(m_mesh.getNumVertices());
    MeshDeleteSelected{m_mesh}(triangles, vertices);
    return triangles.numSet() > 0;
  }

  CompactMesh& m_mesh;
  std::vector<Back> m_backs;
  JoinedSets m_sheets;  // of triangles
  std::map<int, Sheet> m_found;
};

}  // namespace

bool meshIsClosed(const CompactMesh& mesh) { return findBorder(mesh).numSet() == 0; }

bool meshTakeOffSheets(CompactMesh& mesh, const MeshAdjTris& adjacency) {
  return HangingSheets(mesh, adjacency).takeOff();
}

}  // namespace krGeom
