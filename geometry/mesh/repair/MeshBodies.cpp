// How the triangles belong together is found as for loose ones, each with vertices of its own. That
// takes the time of a sort.

#include "geometry/mesh/repair/MeshBodies.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>
#include <vector>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshComponents.h"
#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/elements/MeshChannels.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Vector;

// The same vertices, wound alike.
bool hasTrianglesTwice(const CompactMesh& mesh) {
  std::vector<std::array<int, 3>> triangles;
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    std::array<int, 3> corners;
    std::ranges::copy(mesh.getTriangles()[t].vertices, corners.begin());
    std::ranges::rotate(corners, std::ranges::min_element(corners));
    triangles.push_back(corners);
  }
  std::ranges::sort(triangles);
  return std::ranges::adjacent_find(triangles) != triangles.end();
}

CompactMesh takeApart(const CompactMesh& mesh) {
  const int n = mesh.getNumTriangles();
  CompactMesh loose;
  loose.resizeVertexArray(3 * n);
  loose.resizeTriangleArray(n);
  for (int i = 0; i < 3 * n; ++i) {
    loose.getVertices()[i] = mesh.getVertices()[mesh.getTrianglesRaw()[i]];
    loose.getTrianglesRaw()[i] = i;
  }
  return loose;
}

// Whether each triangle belongs to a closed piece that isn't flat.
BitVector findBodies(const CompactMesh& surface) {
  struct Piece {
    bool isOpen = false;
    double area = 0, volume = 0;
    bool isBody() const { return !isOpen && std::abs(volume) > 1e-6 * area * std::sqrt(area); }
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
  }
  BitVector bodies(surface.getNumTriangles());
  for (int t = 0; t < bodies.size(); ++t) {
    if (pieces[pieceOf[t]].isBody()) bodies.setBit(t);
  }
  return bodies;
}

}  // namespace

bool meshSeparateBodies(CompactMesh& mesh) {
  if (hasTrianglesTwice(mesh)) return false;
  const CompactMesh loose = takeApart(mesh);
  const MeshPlaces places = MeshSeams(loose, MeshSeams::kSeamsAndCuts).join();
  const BitVector bodies = findBodies(meshJoinPlaces(loose, places));

  struct Corner {
    int vertex, place;  // -1 where it belongs to no body
    int index;
  };
  std::vector<Corner> corners;
  for (int i = 0; i < loose.getNumVertices(); ++i)
    corners.push_back({mesh.getTrianglesRaw()[i], bodies.isBitSet(i / 3) ? places(i) : -1, i});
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
