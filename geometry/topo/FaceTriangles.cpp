#include "geometry/topo/FaceTriangles.h"

#include "geometry/topo/ArrayMap.h"
#include "krGeom/PolygonTriangles.h"

namespace krGeom {
namespace {

// The pairs of a ring's n vertices that an edge across it joins: bit i * n + j, in both directions.
BitVector findJoined(const kr::vector<TopoMeshVertex>& ring) {
  constexpr int kTooLong = 40000;  // for its square
  const int n = ring.size();
  if (n > kTooLong) return {};
  ArrayMap<TopoMeshVertex, int> places(-1);
  places.reserve(n);
  for (int i = 0; i < n; ++i) places.append(ring[i], i);
  places.sort();
  BitVector joined(n * n);
  const auto set = [&](int i, TopoMeshVertex other) {
    const int j = places.get(other);
    if (j < 0 || (i + 1) % n == j || (j + 1) % n == i) return;
    joined.setBit(i * n + j);
    joined.setBit(j * n + i);
  };
  for (int i = 0; i < n; ++i) {
    for (TopoMeshEdgeVertexIterator it(ring[i]); it.valid(); it.next()) {
      set(i, it.edge().secondVertex());
      set(i, it.edge().prev().firstVertex());
    }
  }
  return joined;
}

bool isJoined(TopoMeshVertex a, TopoMeshVertex b) {
  for (TopoMeshEdgeVertexIterator it(a); it.valid(); it.next()) {
    if (it.edge().secondVertex() == b || it.edge().prev().firstVertex() == b) return true;
  }
  return false;
}

}  // namespace

kr::vector<int> splitFace(const kr::vector<TopoMeshVertex>& ring) {
  const int n = ring.size();
  if (n == 4 && isPlainQuad(ring[0].point(), ring[1].point(), ring[2].point(), ring[3].point()) &&
      !isJoined(ring[0], ring[2])) {
    return {0, 1, 2, 0, 2, 3};
  }
  kr::vector<krLinear::Point> points;
  points.reserve(n);
  for (const TopoMeshVertex v : ring) points.append(v.point());
  kr::vector<int> corners;
  corners.reserve(3 * n);
  const int first = fanCorner(points);
  bool isFree = first >= 0;
  for (int i = 2; i < n - 1 && isFree; ++i) isFree = !isJoined(ring[first], ring[(first + i) % n]);
  if (!isFree) {
    const BitVector joined = findJoined(ring);
    triangulatePolygon(points, corners, &joined);
    return corners;
  }
  for (int i = 2; i < n; ++i) {
    for (const int corner : {first, (first + i - 1) % n, (first + i) % n}) corners.append(corner);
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
  const BitVector joined = findJoined(vertices);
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
