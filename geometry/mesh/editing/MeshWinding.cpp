#include "geometry/mesh/editing/MeshWinding.h"

#include "geometry/mesh/elements/TriangleStrips.h"
#include "geometry/mesh/queries/MeshSelect.h"
#include "krOS/StopWatch.h"

namespace krGeom {
namespace {

void negate(MeshNormal& n) { n = {-n.x, -n.y, -n.z}; }

void reverse(MeshTriangle& triangle) { std::swap(triangle[0], triangle[1]); }

}  // namespace

void meshReverseWinding(CompactMesh& mesh, bool negateNormals) {
  debugChannel().print("meshReverseWinding: %d triangles\n", mesh.getNumTriangles());
  krOS::StopWatch watch;
  watch.start();
  std::for_each_n(mesh.getTriangles(), mesh.getNumTriangles(), reverse);
  reverseStrips(mesh.getTriStrips());
  reverseFans(mesh.getTriFans());
  reverseFans(mesh.getPolys());
  if (negateNormals && mesh.getNormals()) {
    std::for_each_n(mesh.getNormals(), mesh.getNumVertices(), negate);
  }
  if (mesh.getTriangleNormals()) {
    std::for_each_n(mesh.getTriangleNormals(), mesh.getNumTriangles(), negate);
  }

  MeshModification modification(&mesh, MeshModification::kContentChanged, nullptr);
  if (negateNormals)
    modification.normalsModified();
  else
    modification.normalsValid();
  modification.triangleNormalsModified();
  modification.uvsValid();
  modification.stripsAndFansModified();
  if (mesh.getNumPolys()) modification.polysModified();
  mesh.modified(modification);
  debugChannel().print("  remapped triangle indices: %f s\n", watch.stop());
}

void meshReverseSelectedWinding(CompactMesh& mesh) {
  const BitVector& selected = mesh.getSelectedTriangles();
  debugChannel().print("meshReverseSelectedWinding: %d triangles\n", selected.size());
  krOS::StopWatch watch;
  watch.start();
  BitVector corners(mesh.getNumVertices());
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    if (!selected.isBitSet(t)) continue;
    reverse(mesh.getTriangles()[t]);
    for (const int v : mesh.getTriangles()[t].vertices) corners.setBit(v);
    if (mesh.getTriangleNormals()) negate(mesh.getTriangleNormals()[t]);
  }
  if (MeshNormal* normals = mesh.getNormals()) {
    for (int v = 0; v < corners.size(); ++v) {
      if (corners.isBitSet(v)) negate(normals[v]);
    }
  }

  MeshModification modification(&mesh, MeshModification::kContentChanged, nullptr);
  modification.normalsModified();
  modification.triangleNormalsModified();
  modification.uvsValid();
  mesh.modified(modification);
  debugChannel().print("  mesh reverse selected winding: %f s\n", watch.stop());
}

void meshReverseWinding(CompactMesh& mesh, const MeshAdjTris& adjacency, int triangle) {
  MeshSelect select(mesh, adjacency);
  select.getSelectedTriangles().setBit(triangle);
  select.selectTrianglesRecursive(false);
  meshReverseSelectedWinding(mesh);
}

}  // namespace krGeom
