// Where more than two triangles share an edge, they are taken apart, and how they belong together
// is found as for loose ones. That takes the time of a sort.

#include "geometry/mesh/repair/MeshBodies.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>
#include <vector>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshComponents.h"
#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/elements/EdgeOrder.h"
#include "geometry/mesh/elements/MeshChannels.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Vector;

// Finds triangles by their vertices and winding.
class TriangleFinder {
 public:
  explicit TriangleFinder(const CompactMesh& mesh) {
    for (int t = 0; t < mesh.getNumTriangles(); ++t)
      m_triangles.emplace_back(cornersOf(mesh.getTriangles()[t]), t);
    std::ranges::sort(m_triangles);
  }
  bool isAnyTwice() const {
    return std::ranges::adjacent_find(m_triangles, {}, &Entry::first) != m_triangles.end();
  }
  int findBack(const MeshTriangle& triangle) const {  // with the same vertices wound around, or -1
    const Corners back = cornersOf({{triangle[0], triangle[2], triangle[1]}});
    const auto found = std::ranges::lower_bound(m_triangles, back, {}, &Entry::first);
    return found != m_triangles.end() && found->first == back ? found->second : -1;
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

// Whether each triangle belongs to a closed piece that isn't flat. One that lies back to back with
// another all over is no body but the other side of one, as in meshes to be seen from both sides.
BitVector findBodies(const CompactMesh& mesh, const TriangleFinder& finder,
                     const CompactMesh& surface) {
  struct Piece {
    bool isOpen = false;
    int back = -2;  // the piece behind all its triangles, -1 if there is none, -2 if not yet known
    double area = 0, volume = 0;
    bool isBody() const {
      return !isOpen && back < 0 && std::abs(volume) > 1e-6 * area * std::sqrt(area);
    }
  };
  MeshTriAdjTris neighbours;
  meshTriAdjTris(surface, neighbours);
  Array<int> pieceOf;
  std::vector<Piece> pieces(meshComponents(surface, neighbours, &pieceOf));
  for (int t = 0; t < surface.getNumTriangles(); ++t) {
    const MeshTriangle& triangle = surface.getTriangles()[t];
    const auto corner = [&](int i) {
      return surface.getVertices()[triangle[i]].asPoint() - surface.getVertices()[0].asPoint();
    };
    const Vector twiceArea = cross(corner(1) - corner(0), corner(2) - corner(0));
    Piece& piece = pieces[pieceOf[t]];
    piece.area += twiceArea.length() / 2;
    piece.volume += corner(0) * twiceArea / 6;
    piece.isOpen = piece.isOpen || neighbours.numTris(t) < 3;
    const int behind = finder.findBack(mesh.getTriangles()[t]);
    const int back = behind < 0 ? -1 : pieceOf[behind];
    piece.back = piece.back == -2 || piece.back == back ? back : -1;
  }
  BitVector bodies(surface.getNumTriangles());
  for (int t = 0; t < bodies.size(); ++t) {
    if (pieces[pieceOf[t]].isBody()) bodies.setBit(t);
  }
  return bodies;
}

}  // namespace

bool meshSeparateBodies(CompactMesh& mesh) {
  const TriangleFinder finder(mesh);
  if (finder.isAnyTwice()) return false;
  const CompactMesh loose = takeApart(mesh);
  const MeshPlaces places = MeshSeams(loose, MeshSeams::kSeamsAndCuts).join();
  const BitVector bodies = findBodies(mesh, finder, meshJoinPlaces(loose, places));

  struct Corner {
    int vertex, place;  // -1 where it belongs to no body
    int index;
  };
  std::vector<Corner> corners;
  for (int i = 0; i < loose.getNumVertices(); ++i) {
    const int place = bodies.isBitSet(i / 3) ? places(loose.getTrianglesRaw()[i]) : -1;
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
