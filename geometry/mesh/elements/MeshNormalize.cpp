#include "geometry/mesh/elements/MeshNormalize.h"

#include "geometry/mesh/editing/MeshTransform.h"
#include "geometry/mesh/elements/MeshTriangles.h"
#include "geometry/mesh/elements/TriangleStrips.h"
#include "geometry/mesh/measuring/MeshMeasures.h"
#include "krUtil/blocks.h"

namespace krGeom {
namespace {

using krLinear::Normal;
using krLinear::Vector;

bool facesAway(const Normal& face, const MeshNormal& normal) {
  return face * Vector(krLinear::VectorFlt(normal)) < 0;
}

}  // namespace

void meshNormalize(float* vectors, int count) {
  krUtil::forEachBlock(count, 10000, [=](int, int begin, int end) {
    for (float* v = vectors + 3L * begin; v != vectors + 3L * end; v += 3) {
      const float size2 = v[0] * v[0] + v[1] * v[1] + v[2] * v[2];
      if (size2 > krLinear::epsilon2Tol) {
        const float f = float(1 / std::sqrt(double(size2)));
        v[0] *= f, v[1] *= f, v[2] *= f;
      } else {
        v[0] = v[1] = 0, v[2] = 1;
      }
    }
  });
}

void meshNormalize(PointMesh& mesh) {
  if (!mesh.getNormals()) return;
  meshNormalize(mesh.getNormalsRaw(), mesh.getNumVertices());
  MeshModification modification(&mesh, MeshModification::kAttributesChanged, nullptr);
  modification.normalsModified();
  mesh.modified(modification);
}

void meshNormalizeVertices(CompactMesh& mesh) {
  BoundingBox box;
  meshBoundingBox(mesh, box);
  const krLinear::VectorFlt half = box.halfDiagonal();
  const double scale = 0.5 / std::max({half.x, half.y, half.z});
  if (!box.isValid() || !(scale > 0) || !std::isfinite(float(scale))) return;
  krLinear::AffineMatrix matrix;
  matrix.scale(scale).translate(-krLinear::Point(box.center()).asVector());
  meshTransform(mesh, krLinear::AffineMatrixFlt(matrix));
}

bool meshNormalsMatchWinding(const CompactMesh& mesh) {
  const MeshNormal* normals = mesh.getNormals();
  if (!normals) return true;
  const auto matches = [&](const MeshTriangle& t) {
    const Normal face = trueTriNormal(mesh.getVerticesRaw(), t);
    for (const int v : t.vertices) {
      if (facesAway(face, normals[v])) return false;
    }
    return true;
  };
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    if (!matches(mesh.getTriangles()[t])) return false;
  }
  const MeshSequence& strips = mesh.getTriStrips();
  for (int i = 0; i < strips.size(); ++i) {
    const int* s = strips.start(i);
    for (int k = 0; k + 2 < strips.lengths()[i]; ++k) {
      if (!matches(stripTriangle(s, k))) return false;
    }
  }
  return true;
}

}  // namespace krGeom
