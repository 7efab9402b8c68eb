/*
 * Expands strips, fans, polygons and line strips into separate triangles and lines, and keeps
 * triangle normals and the selection as long as the triangle array. An expansion counts its parts
 * first, sizes the array once and then writes through a plain pointer. Both passes must therefore
 * see the same runs, which holds because both go through forEachRun() and its clamped lengths.
 */
#include "krGeom/CompactMesh.h"

#include "krGeom/PolygonTriangles.h"

namespace krGeom {
namespace {

// Calls visit(points, length) for every run. Lengths from a file may promise more points than there
// are.
template <class Visit>
void forEachRun(const MeshSequence& runs, const Visit& visit) {
  const int* points = runs.indices();
  int left = runs.numIndices();
  for (int run = 0; run < runs.size(); ++run) {
    // With 5 points and the lengths 3 and 4 the runs get 3 and 2 points. As no run takes more than
    // is left, left stays at 0 or above, which std::clamp() needs for its bounds.
    const int length = std::clamp(runs.lengths()[run], 0, left);
    visit(points, length);
    points += length;
    left -= length;
  }
}

// Calls add(points, i) for every run and part i of it, with length - missing parts a run.
template <class Add>
void forEachPart(const MeshSequence& runs, int missing, const Add& add) {
  forEachRun(runs, [&](const int* points, int length) {
    // A run with no more points than missing adds nothing: two points of a strip make no triangle.
    for (int i = 0; i < length - missing; ++i) add(points, i);
  });
}

int countParts(const MeshSequence& runs, int missing) {
  int n = 0;
  forEachPart(runs, missing, [&](const int*, int) { ++n; });
  return n;
}

}  // namespace

void CompactMesh::swap(CompactMesh& other) noexcept {
  PointMesh::swap(other);
  m_triangles.swap(other.m_triangles);
  m_triangleNormals.swap(other.m_triangleNormals);
  m_lines.swap(other.m_lines);
  m_triStrips.swap(other.m_triStrips);
  m_triFans.swap(other.m_triFans);
  m_polys.swap(other.m_polys);
  m_lineStrips.swap(other.m_lineStrips);
  m_selectedTriangles.swap(other.m_selectedTriangles);
  std::swap(m_hasTriangleNormals, other.m_hasTriangleNormals);
}

void CompactMesh::resizeTriangleArray(int n) {
  m_triangles.resize(n);
  // A flag tells whether there are normals, because their array is also empty while there are no
  // triangles. The selection goes by its size, so an empty one stays empty.
  if (m_hasTriangleNormals) m_triangleNormals.resize(n);
  if (m_selectedTriangles.size()) m_selectedTriangles.resize(n);
}

void CompactMesh::copyTriangles(int n, const MeshTriangle* triangles) {
  // The source may lie in m_triangles, so it is copied before any resizing. The call below then
  // only has to adjust the normals and the selection.
  m_triangles.assign(triangles, n);
  resizeTriangleArray(m_triangles.size());
}

void CompactMesh::deleteTriangles() {
  // Without this, the next resize would bring the normals back.
  m_hasTriangleNormals = false;
  m_triangleNormals.clear();
  resizeTriangleArray(0);
}

void CompactMesh::allocTriangleNormalArray() {
  m_hasTriangleNormals = true;
  m_triangleNormals.resize(getNumTriangles());
}

bool CompactMesh::hasSurfaceData() const {
  return getNumTriangles() || getNumTriStrips() || getNumTriFans() || getNumPolys();
}

bool CompactMesh::hasCurveData() const { return getNumLines() || getNumLineStrips(); }

void CompactMesh::fullyPopulateTriangleArray() {
  if (getNumTriangles()) return;
  resizeTriangleArray(countParts(m_triStrips, 2) + countParts(m_triFans, 2) +
                      countParts(m_polys, 2));
  MeshTriangle* out = getTriangles();
  // For i = 1 the strip 0, 1, 2, 3 gives (2, 1, 3), which keeps the facing of (0, 1, 2).
  forEachPart(m_triStrips, 2, [&](const int* s, int i) {
    *out++ = {{s[i + i % 2], s[i + 1 - i % 2], s[i + 2]}};
  });
  forEachPart(m_triFans, 2, [&](const int* f, int i) { *out++ = {{f[0], f[i + 1], f[i + 2]}}; });
  // Polygons are passed on whole, as their split need not be a fan. The maximum keeps out from
  // moving back for runs of fewer than two points.
  forEachRun(m_polys, [&](const int* polygon, int length) {
    splitPolygon(*this, polygon, length, out);
    out += std::max(length - 2, 0);
  });
}

void CompactMesh::fullyPopulateLineArray() {
  if (getNumLines()) return;
  resizeLineArray(countParts(m_lineStrips, 1));
  MeshLine* out = getLines();
  forEachPart(m_lineStrips, 1, [&](const int* s, int i) { *out++ = {{s[i], s[i + 1]}}; });
}

}  // namespace krGeom
