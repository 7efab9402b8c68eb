#include "geometry/mesh/editing/MeshNormals.h"

#include <algorithm>

#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/elements/MeshNormalize.h"
#include "geometry/mesh/elements/MeshTriangles.h"
#include "geometry/mesh/repair/MeshCompact.h"
#include "krOS/StopWatch.h"
#include "krUtil/Progress.h"
#include "krUtil/blocks.h"

namespace krGeom {

void meshComputeNormals(CompactMesh& mesh) {
  const int numVertices = mesh.getNumVertices();
  if (numVertices == 0) return;
  debugChannel().print("meshComputeNormals:  vertices %d  triangles %d\n", numVertices,
                       mesh.getNumTriangles());
  mesh.allocNormalArray();
  const MeshVertex* vertices = mesh.getVertices();
  MeshNormal* normals = mesh.getNormals();
  std::fill_n(mesh.getNormalsRaw(), 3L * numVertices, 0.f);
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const auto [a, b, c] = mesh.getTriangles()[t].vertices;
    const krLinear::Point p = vertices[a].asPoint();
    const krLinear::Vector ab = vertices[b].asPoint() - p, ac = vertices[c].asPoint() - p;
    krLinear::Vector normal = cross(ab, ac);
    const double size2 = normal.length2(), longest2 = std::max(ab.length2(), ac.length2());
    if (!(size2 > krLinear::epsilon2Tol * longest2 * longest2) || !std::isfinite(size2)) continue;
    normal *= 1 / std::sqrt(size2);
    const krLinear::VectorFlt n(normal);
    for (const int v : {a, b, c}) {
      normals[v].x += n.x, normals[v].y += n.y, normals[v].z += n.z;
    }
  }
  meshNormalize(mesh.getNormalsRaw(), numVertices);
  mesh.setNormalsComputed(true);
  MeshModification modification(&mesh, MeshModification::kAttributesChanged, nullptr);
  modification.normalsModified();
  mesh.modified(modification);
}

void meshRenewNormals(CompactMesh& mesh, const BitVector* moved) {
  CompactMesh surface(mesh.getNumVertices(), mesh.getVertices(), mesh.getNormals(), nullptr,
                      nullptr);
  surface.copyTriangles(mesh.getNumTriangles(), mesh.getTriangles());
  krUtil::Progress progress;
  Remap vertices(mesh.getNumVertices(), mesh.getNumVertices());
  vertices.setSequential();
  if (MeshPlaces(surface).areShared()) meshCompact(surface, progress, vertices);
  meshComputeNormals(surface);
  BitVector isNew(surface.getNumVertices());
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const auto& corners = mesh.getTriangles()[t].vertices;
    const auto isMoved = [&](int v) { return !moved || moved->isBitSet(v); };
    if (std::none_of(corners, corners + 3, isMoved)) continue;
    for (const int v : corners) isNew.setBit(vertices(v));
  }
  for (int v = 0; v < mesh.getNumVertices(); ++v) {
    if (isNew.isBitSet(vertices(v))) mesh.getNormals()[v] = surface.getNormals()[vertices(v)];
  }
}

void meshComputeTriangleNormals(CompactMesh& mesh) {
  if (mesh.getNumTriangles() == 0) return;
  debugChannel().print("meshComputeTriangleNormals:  vertices %d  triangles %d\n",
                       mesh.getNumVertices(), mesh.getNumTriangles());
  krOS::StopWatch watch;
  watch.start();
  mesh.allocTriangleNormalArray();
  const float* vertices = mesh.getVerticesRaw();
  const MeshTriangle* triangles = mesh.getTriangles();
  MeshNormal* normals = mesh.getTriangleNormals();
  krUtil::forEachBlock(mesh.getNumTriangles(), 10000, [=](int, int begin, int end) {
    for (int t = begin; t < end; ++t) {
      const krLinear::Normal n = meshTriNormal(vertices, triangles[t].vertices);
      normals[t].set(n.x, n.y, n.z);
    }
  });
  debugChannel().print("  normalized: %f s\n", watch.clear());
  MeshModification modification(&mesh, MeshModification::kAttributesChanged, nullptr);
  modification.triangleNormalsModified();
  mesh.modified(modification);
}

}  // namespace krGeom
