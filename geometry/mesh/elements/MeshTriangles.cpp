#include "geometry/mesh/elements/MeshTriangles.h"

#include "geometry/mesh/elements/EdgeOrder.h"
#include "krGeom/PolygonTriangles.h"
#include "krOS/StopWatch.h"

namespace krGeom {

void meshTrianglesAsLines(const CompactMesh& mesh, int& numLines, int*& lines) {
  numLines = 0;
  lines = nullptr;
  if (mesh.getNumTriangles() == 0) return;
  Array<MeshLine> edges = triangleEdges(mesh);
  const Array<int> order = sortEdges(mesh.getNumVertices(), edges);
  lines = new int[2L * edges.size()];
  for (int i = 0; i < order.size(); ++i) {
    const MeshLine& edge = edges[order[i]];
    if (i > 0 && sameEnds(edge, edges[order[i - 1]])) continue;
    std::copy_n(edge.vertices, 2, lines + 2L * numLines++);
  }
}

void meshTriangulate(CompactMesh& mesh) {
  Remap polygons;
  meshTriangulate(mesh, polygons);
}

void meshTriangulate(CompactMesh& mesh, Remap& triangleToPolygon) {
  if (mesh.getNumTriangles() || !mesh.getNumPolys()) return;
  const MeshSequence& polys = mesh.getPolys();
  Array<MeshTriangle> triangles;
  Array<int> owners;
  for (int i = 0; i < polys.size(); ++i) {
    const int first = triangles.size(), length = polys.lengths()[i];
    triangles.resize(first + std::max(length - 2, 0));
    splitPolygon(mesh, polys.start(i), length, triangles.data() + first);
    while (owners.size() < triangles.size()) owners.append(i);
  }
  triangleToPolygon.resize(triangles.size(), polys.size());
  for (int t = 0; t < owners.size(); ++t) triangleToPolygon.set(t, owners[t]);
  mesh.copyTriangles(triangles.size(), triangles.data());
  MeshModification modification(&mesh, MeshModification::kContentChanged, nullptr);
  mesh.modified(modification);
}

void meshTriBoundingBox(const MeshVertex* vertices, const MeshTriangle& triangle,
                        BoundingBox& box) {
  const float* a = &vertices[triangle[0]].x;
  const float* b = &vertices[triangle[1]].x;
  const float* c = &vertices[triangle[2]].x;
  for (int i = 0; i < 3; ++i) {
    box.min[i] = std::min(a[i], std::min(b[i], c[i]));
    box.max[i] = std::max(a[i], std::max(b[i], c[i]));
  }
}

void meshTriBoundingBoxes(const MeshVertex* vertices, const MeshTriangle* triangles, int count,
                          BoundingBox* boxes) {
  krOS::StopWatch watch;
  watch.start();
  for (int t = 0; t < count; ++t) meshTriBoundingBox(vertices, triangles[t], boxes[t]);
  debugChannel().print("meshTriBoundingBoxes: %d triangles, %f s\n", count, watch.stop());
}

MeshCoord meshTriClosestPt(const float* vertices, const int* triangles, int triangle,
                           const krLinear::Point& p) {
  MeshCoord coord;
  coord.project(triangle, vertices, triangles, p);
  return coord;
}

}  // namespace krGeom
