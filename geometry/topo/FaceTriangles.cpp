#include "geometry/topo/FaceTriangles.h"

#include <algorithm>

#include "geometry/plane/TriangulatePolygon.h"
#include "krGeom/PolygonTriangles.h"

namespace krGeom {
namespace {

// Visits the vertices that an edge or a diagonal joins to v, until visit(other) returns true. That
// is the result, too.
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
// Where vertices have gone side by side the ring may pass one several times; these are pairs too.
BitVector findJoined(const kr::vector<TopoMeshVertex>& ring, const FaceDiagonals* diagonals) {
  constexpr int kTooLong = 40000;  // for its square
  const int n = ring.size();
  if (n > kTooLong) return {};
  kr::vector<std::pair<TopoMeshVertex, int>> places;
  places.reserve(n);
  for (int i = 0; i < n; ++i) places.append({ring[i], i});
  std::sort(places.begin(), places.end());
  BitVector joined(n * n);
  for (int i = 0; i < n; ++i) {
    const auto join = [&](TopoMeshVertex other) {
      auto place = std::lower_bound(places.begin(), places.end(), std::pair(other, 0));
      for (; place != places.end() && place->first == other; ++place) {
        const int j = place->second;
        if (i == j || (i + 1) % n == j || (j + 1) % n == i) continue;
        joined.setBit(i * n + j);
        joined.setBit(j * n + i);
      }
      return false;
    };
    join(ring[i]);
    visitJoined(ring[i], diagonals, join);
  }
  return joined;
}

bool passesOneTwice(kr::vector<TopoMeshVertex> ring) {
  std::sort(ring.begin(), ring.end());
  return std::adjacent_find(ring.begin(), ring.end()) != ring.end();
}

// Forbids all but one of several diagonals between the same two vertices. Whether there were any.
bool forbidDoubles(const kr::vector<TopoMeshVertex>& ring, const kr::vector<int>& corners,
                   BitVector& joined) {
  const int n = ring.size();
  kr::vector<std::pair<std::pair<TopoMeshVertex, TopoMeshVertex>, int>> diagonals;
  for (int i = 0; i < corners.size() && joined.size() > 0; ++i) {
    const int a = corners[i], b = corners[i % 3 == 2 ? i - 2 : i + 1];
    if (a > b || a + 1 == b || (a == 0 && b == n - 1)) continue;  // comes both ways
    diagonals.append({std::minmax({ring[a], ring[b]}), a * n + b});
  }
  std::sort(diagonals.begin(), diagonals.end());
  bool isFound = false;
  for (int i = 1; i < diagonals.size(); ++i) {
    if (diagonals[i].first != diagonals[i - 1].first) continue;
    const int a = diagonals[i].second / n, b = diagonals[i].second % n;
    joined.setBit(a * n + b);
    joined.setBit(b * n + a);
    isFound = true;
  }
  return isFound;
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
  bool isFree = first >= 0 && !passesOneTwice(ring);
  for (int i = 2; i < n - 1 && isFree; ++i) {
    isFree = !isJoined(ring[first], ring[(first + i) % n], diagonals);
  }
  if (!isFree) return triangulateRing(ring, diagonals, nullptr);
  for (int i = 2; i < n; ++i) {
    for (const int corner : {first, (first + i - 1) % n, (first + i) % n}) corners.append(corner);
  }
  return corners;
}

}  // namespace

kr::vector<int> triangulateRing(const kr::vector<TopoMeshVertex>& ring,
                                const FaceDiagonals* diagonals, krUtil::Progress* progress) {
  kr::vector<krLinear::Point> points;
  points.reserve(ring.size());
  for (const TopoMeshVertex v : ring) points.append(v.point());
  BitVector joined = findJoined(ring, diagonals);
  kr::vector<int> corners;
  // In sheets from which random triangles were deleted, one does for 98 of 100 rings that pass a
  // vertex several times, and six have been the most.
  constexpr int kTries = 10;
  for (int i = 0; i < kTries; ++i) {
    if (!triangulatePolygon(points, corners, &joined, progress)) return {};
    if (!forbidDoubles(ring, corners, joined)) break;
  }
  return corners;
}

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
