#include "geometry/topo/FaceTriangles.h"

#include <algorithm>

#include "geometry/topo/ArrayMap.h"
#include "krGeom/PolygonTriangles.h"

namespace krGeom {
namespace {

// Until visit(other) returns true, which is the result.
template <class Visit>
bool visitJoined(TopoMeshVertex v, const FaceDiagonals* diagonals, const Visit& visit) {
  for (TopoMeshEdgeVertexIterator it(v); it.valid(); it.next()) {
    if (visit(it.edge().secondVertex()) || visit(it.edge().prev().firstVertex())) return true;
  }
  if (!diagonals) return false;
  const auto others = diagonals->find(v);
  return others != diagonals->end() &&
         std::any_of(others.value().begin(), others.value().end(), visit);
}

bool isJoined(TopoMeshVertex a, TopoMeshVertex b, const FaceDiagonals* diagonals) {
  return visitJoined(a, diagonals, [b](TopoMeshVertex other) { return other == b; });
}

// The pairs of a ring's n vertices that an edge across it joins: bit i * n + j, in both directions.
BitVector findJoined(const kr::vector<TopoMeshVertex>& ring, const FaceDiagonals* diagonals) {
  constexpr int kTooLong = 40000;  // for its square
  const int n = ring.size();
  if (n > kTooLong) return {};
  ArrayMap<TopoMeshVertex, int> places(-1);
  places.reserve(n);
  for (int i = 0; i < n; ++i) places.append(ring[i], i);
  places.sort();
  BitVector joined(n * n);
  for (int i = 0; i < n; ++i) {
    visitJoined(ring[i], diagonals, [&](TopoMeshVertex other) {
      const int j = places.get(other);
      if (j < 0 || (i + 1) % n == j || (j + 1) % n == i) return false;
      joined.setBit(i * n + j);
      joined.setBit(j * n + i);
      return false;
    });
  }
  return joined;
}

kr::vector<int> cornersOfTriangles(const kr::vector<TopoMeshVertex>& ring,
                                   const FaceDiagonals* diagonals) {
  const int n = ring.size();
  if (n == 4 && isPlainQuad(ring[0].point(), ring[1].point(), ring[2].point(), ring[3].point()) &&
      !isJoined(ring[0], ring[2], diagonals)) {
    return {0, 1, 2, 0, 2, 3};
  }
  kr::vector<krLinear::Point> points;
  points.reserve(n);
  for (const TopoMeshVertex v : ring) points.append(v.point());
  kr::vector<int> corners;
  corners.reserve(3 * n);
  const int first = fanCorner(points);
  bool isFree = first >= 0;
  for (int i = 2; i < n - 1 && isFree; ++i) {
    isFree = !isJoined(ring[first], ring[(first + i) % n], diagonals);
  }
  if (!isFree) {
    const BitVector joined = findJoined(ring, diagonals);
    triangulatePolygon(points, corners, &joined);
    return corners;
  }
  for (int i = 2; i < n; ++i) {
    for (const int corner : {first, (first + i - 1) % n, (first + i) % n}) corners.append(corner);
  }
  return corners;
}

}  // namespace

kr::vector<int> splitFace(const kr::vector<TopoMeshVertex>& ring, FaceDiagonals* diagonals) {
  const kr::vector<int> corners = cornersOfTriangles(ring, diagonals);
  for (int i = 0; diagonals && i < corners.size(); ++i) {
    const int a = corners[i], b = corners[i % 3 == 2 ? i - 2 : i + 1];
    if ((a + 1) % ring.size() != b) (*diagonals)[ring[a]].append(ring[b]);  // comes both ways
  }
  return corners;
}

void cutIntoTriangles(TopoMesh& mesh, TopoMeshFace face) {
  kr::vector<TopoMeshVertex> vertices;
  kr::vector<krLinear::Point> ring;
  const int n = face.numVertices();
  for (TopoMeshEdge e = face.edge(); ring.size() < n; e = e.next()) {
    vertices.append(e.firstVertex());
    ring.append(e.firstVertex().point());
  }
  kr::vector<int> corners;
  const BitVector joined = findJoined(vertices, nullptr);
  triangulatePolygon(ring, corners, &joined);

  // Sides of the triangles are sides of the ring or cut one of its parts.
  kr::vector<TopoMeshFace> parts = {face};
  for (int i = 0; i < corners.size(); ++i) {
    const int from = corners[i], to = corners[i % 3 == 2 ? i - 2 : i + 1];
    if (from > to) continue;  // each inner side comes twice
    for (const TopoMeshFace part : parts) {
      const TopoMeshEdge e = mesh.subdivideFace(part, vertices[from], vertices[to]);
      if (!e) continue;
      parts.append(e.twin().face());
      break;
    }
  }
}

}  // namespace krGeom
