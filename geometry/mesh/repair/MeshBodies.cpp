// Where more than two triangles share an edge, they are taken apart, and how they belong together
// is found as for loose ones. That takes the time of a sort.

#include "geometry/mesh/repair/MeshBodies.h"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshComponents.h"
#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/editing/MeshDelete.h"
#include "geometry/mesh/elements/EdgeOrder.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/elements/MeshChannels.h"
#include "geometry/mesh/elements/TriangleEdges.h"

namespace krGeom {
namespace {

// Finds triangles by their vertices and winding.
class TriangleFinder {
 public:
  explicit TriangleFinder(const CompactMesh& mesh) {
    for (int t = 0; t < mesh.getNumTriangles(); ++t)
      m_triangles.emplace_back(cornersOf(mesh.getTriangles()[t]), t);
    std::ranges::sort(m_triangles);
  }
  kr::vector<int> findRepeated() const {
    kr::vector<int> repeated;
    for (std::size_t i = 1; i < m_triangles.size(); ++i) {
      if (m_triangles[i].first == m_triangles[i - 1].first) repeated.append(m_triangles[i].second);
    }
    return repeated;
  }
  int findBack(const MeshTriangle& triangle) const {  // with the same vertices wound around, or -1
    const Corners back = cornersOf({{triangle[0], triangle[2], triangle[1]}});
    const auto found = std::ranges::lower_bound(m_triangles, back, {}, &Entry::first);
    return found != m_triangles.end() && found->first == back ? found->second : -1;
  }
  bool isAnyBackToBack(const CompactMesh& mesh) const {
    const MeshTriangle* const triangles = mesh.getTriangles();
    return std::any_of(triangles, triangles + mesh.getNumTriangles(),
                       [this](const MeshTriangle& triangle) { return findBack(triangle) >= 0; });
  }

 private:
  using Corners = std::array<int, 3>;  // the lowest first
  using Entry = std::pair<Corners, int>;

  static Corners cornersOf(const MeshTriangle& triangle) {
    Corners corners;
    std::ranges::copy(triangle.vertices, corners.begin());
    std::ranges::rotate(corners, std::ranges::min_element(corners));
    return corners;
  }

  std::vector<Entry> m_triangles;
};

// Two triangles that have an edge for themselves stay together, so that a body never gives up its
// own neighbours for those of another one that lies at the same place. All others get vertices of
// their own.
CompactMesh takeApart(const CompactMesh& mesh) {
  const int n = mesh.getNumTriangles();
  CompactMesh loose;
  loose.resizeVertexArray(3 * n);
  loose.resizeTriangleArray(n);
  int* vertices = loose.getTrianglesRaw();
  for (int i = 0; i < 3 * n; ++i) {
    loose.getVertices()[i] = mesh.getVertices()[mesh.getTrianglesRaw()[i]];
    vertices[i] = i;
  }
  const auto findFirst = [&](int i) {
    while (vertices[i] != i) i = vertices[i] = vertices[vertices[i]];
    return i;
  };
  Array<MeshLine> edges = triangleEdges(mesh);
  const Array<int> order = sortEdges(mesh.getNumVertices(), edges);
  for (int begin = 0, end; begin < order.size(); begin = end) {
    const MeshLine edge = edges[order[begin]];
    for (end = begin; end < order.size() && sameEnds(edge, edges[order[end]]);) ++end;
    if (end - begin != 2) continue;
    const int t = order[begin] / 3, u = order[begin + 1] / 3;
    for (const int v : edge.vertices) {
      const int a = findFirst(3 * t + cornerOf(mesh.getTriangles()[t], v));
      const int b = findFirst(3 * u + cornerOf(mesh.getTriangles()[u], v));
      vertices[std::max(a, b)] = std::min(a, b);
    }
  }
  for (int i = 0; i < 3 * n; ++i) vertices[i] = vertices[vertices[i]];  // ascending, so that is all
  return loose;
}

// Whether each triangle belongs to a piece of its own. One that lies back to back with another all
// over, or with itself, is none but the other side of it, as in meshes to be seen from both sides.
// A single triangle is a scrap.
BitVector findOwnPieces(const CompactMesh& mesh, const TriangleFinder& finder,
                        const CompactMesh& surface) {
  constexpr int kUnknown = -2;
  MeshTriAdjTris neighbours;
  meshTriAdjTris(surface, neighbours);
  Array<int> pieceOf;
  const int numPieces = meshComponents(surface, neighbours, &pieceOf);
  std::vector<int> backs(numPieces,
                         kUnknown);  // behind all triangles, -1 if there is no such piece
  std::vector<int> sizes(numPieces);
  for (int t = 0; t < surface.getNumTriangles(); ++t) {
    const int behind = finder.findBack(mesh.getTriangles()[t]);
    const int back = behind < 0 ? -1 : pieceOf[behind];
    int& known = backs[pieceOf[t]];
    known = known == kUnknown || known == back ? back : -1;
    ++sizes[pieceOf[t]];
  }
  BitVector own(surface.getNumTriangles());
  for (int t = 0; t < own.size(); ++t) {
    if (backs[pieceOf[t]] < 0 && sizes[pieceOf[t]] > 1) own.setBit(t);
  }
  return own;
}

}  // namespace

bool meshSeparateBodies(CompactMesh& mesh) {
  const TriangleFinder finder(mesh);
  if (const kr::vector<int> repeated = finder.findRepeated(); !repeated.isEmpty()) {
    if (!finder.isAnyBackToBack(mesh)) return false;
    MeshDeleteSelected{mesh}(*SimpleMeshCache().getAdjTris(mesh), repeated);
    return true;
  }
  const CompactMesh loose = takeApart(mesh);
  const MeshPlaces places = MeshSeams(loose, MeshSeams::kSeamsAndCuts).join();
  const BitVector own = findOwnPieces(mesh, finder, meshJoinPlaces(loose, places));

  struct Corner {
    int vertex, place;  // -1 where it belongs to no piece of its own
    int index;
  };
  std::vector<Corner> corners;
  for (int i = 0; i < loose.getNumVertices(); ++i) {
    const int place = own.isBitSet(i / 3) ? places(loose.getTrianglesRaw()[i]) : -1;
    corners.push_back({mesh.getTrianglesRaw()[i], place, i});
  }
  std::ranges::sort(corners, {}, [](const Corner& c) { return std::pair(c.vertex, c.place); });
  Array<int> copies;  // the vertex of each new one
  for (auto begin = corners.begin(); begin != corners.end();) {
    const auto end = std::find_if(
        begin, corners.end(), [&](const Corner& corner) { return corner.vertex != begin->vertex; });
    int vertex = begin->vertex;
    for (auto corner = begin; corner != end && begin->place >= 0; ++corner) {
      if (corner != begin && corner->place != corner[-1].place) {
        vertex = mesh.getNumVertices() + copies.size();
        copies.append(corner->vertex);
      }
      mesh.getTrianglesRaw()[corner->index] = vertex;
    }
    begin = end;
  }
  if (copies.size() == 0) return false;
  appendVertexCopies(mesh, copies.size(), copies.data());
  MeshModification modification(&mesh, MeshModification::kContentChanged, nullptr);
  mesh.modified(modification);
  return true;
}

}  // namespace krGeom
