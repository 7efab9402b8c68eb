#include "geometry/mesh/editing/MeshTransform.h"

#include "geometry/mesh/elements/MeshNormalize.h"
#include "kr/unordered_map.h"
#include "krLinear/operations.h"
#include "krUtil/blocks.h"

namespace krGeom {
namespace {

using krLinear::AffineMatrix;
using krLinear::AffineMatrixFlt;
using krUtil::Transform2d;

constexpr int kBlock = 10000;

bool isIdentity(const AffineMatrixFlt& matrix) {
  return krLinear::equivalent(matrix, AffineMatrixFlt::Identity, krLinear::epsilonTolFlt);
}

bool isIdentity(const Transform2d& t) {
  const auto isNear = [](float a, float b) { return std::abs(a - b) < krLinear::epsilonTolFlt; };
  return t.offsetFirst && isNear(t.scaleU, 1) && isNear(t.scaleV, 1) && isNear(t.offsetU, 0) &&
         isNear(t.offsetV, 0);
}

void transformAll(float* points, int count, const AffineMatrixFlt& matrix) {
  if (!points) return;
  krUtil::forEachBlock(count, kBlock, [=](int, int begin, int end) {
    for (float* p = points + 3L * begin; p != points + 3L * end; p += 3) {
      const krLinear::PointFlt moved = krLinear::PointFlt(p) * matrix;
      p[0] = moved.x, p[1] = moved.y, p[2] = moved.z;
    }
  });
}

void transformVertices(PointMesh& mesh, const AffineMatrixFlt& matrix, MeshModification& notice) {
  transformAll(mesh.getVerticesRaw(), mesh.getNumVertices(), matrix);
  if (mesh.getNormals()) {
    meshTransformNormals(mesh.getNormalsRaw(), mesh.getNumVertices(), matrix);
    notice.normalsModified();
  }
  mesh.modified(notice);
}

void sendMoved(TopoMesh& mesh) {
  TopoMeshModification notice(&mesh, TopoMeshModification::kVerticesMoved);
  mesh.modified(notice);
}

}  // namespace

void meshTransform(float* points, int count, const AffineMatrixFlt& matrix) {
  if (!isIdentity(matrix)) transformAll(points, count, matrix);
}

void meshTransformNormals(float* normals, int count, const AffineMatrixFlt& matrix) {
  if (!normals) return;
  bool ok;
  transformAll(normals, count, AffineMatrixFlt(AffineMatrix(matrix).normalMatrix(ok)));
  meshNormalize(normals, count);
}

void meshTransform(PointMesh& mesh, const AffineMatrixFlt& matrix) {
  if (isIdentity(matrix)) return;
  MeshModification notice(&mesh, MeshModification::kVerticesMoved, nullptr);
  transformVertices(mesh, matrix, notice);
}

void meshTransform(CompactMesh& mesh, const AffineMatrixFlt& matrix) {
  if (isIdentity(matrix)) return;
  MeshModification notice(&mesh, MeshModification::kVerticesMoved, nullptr);
  if (mesh.getTriangleNormals()) {
    meshTransformNormals(mesh.getTriangleNormalsRaw(), mesh.getNumTriangles(), matrix);
    notice.triangleNormalsModified();
  }
  transformVertices(mesh, matrix, notice);
}

void meshTransform(TopoMesh& mesh, const AffineMatrix& matrix) {
  for (TopoMeshVertex v = mesh.firstVertex(); v; v = v.next()) {
    mesh.setPoint(v, v.point() * matrix);
  }
  sendMoved(mesh);
}

void meshTransform(TopoMesh& mesh, const kr::vector<TopoMeshEntity>& entities,
                   const AffineMatrix& matrix) {
  kr::unordered_set<TopoMeshVertex> moved;
  const auto move = [&](TopoMeshVertex v) {
    if (v && moved.insert(v).second) mesh.setPoint(v, v.point() * matrix);
  };
  for (const TopoMeshEntity& entity : entities) {
    move(entity.vertex());
    if (const TopoMeshEdge edge = entity.edge()) {
      move(edge.firstVertex());
      move(edge.secondVertex());
    }
    if (const TopoMeshFace face = entity.face()) {
      TopoMeshEdge edge = face.edge();
      do move(edge.firstVertex());
      while ((edge = edge.next()) != face.edge());
    }
  }
  sendMoved(mesh);
}

void meshTransform2d(float* uvs, int count, const Transform2d& t) {
  if (!uvs || isIdentity(t)) return;
  krUtil::forEachBlock(count, kBlock, [&](int, int begin, int end) {
    for (float* uv = uvs + 2L * begin; uv != uvs + 2L * end; uv += 2) {
      if (t.offsetFirst) {
        uv[0] = (uv[0] + t.offsetU) * t.scaleU, uv[1] = (uv[1] + t.offsetV) * t.scaleV;
      } else {
        uv[0] = uv[0] * t.scaleU + t.offsetU, uv[1] = uv[1] * t.scaleV + t.offsetV;
      }
    }
  });
}

void meshTransform2d(PointMesh& mesh, const krString::CString& channel, const Transform2d& t) {
  MeshAttributes* attributes = mesh.getAttributes(channel);
  if (isIdentity(t) || !attributes || attributes->getNumComponents() != 2) return;
  meshTransform2d(attributes->asFloat(), mesh.getNumVertices(), t);
  attributes->invalidateRange();
  if (channel != PointMesh::UVsName && channel != PointMesh::STsName) return;
  MeshModification notice(&mesh, MeshModification::kAttributesChanged, nullptr);
  notice.vertexAttribsModified(channel);
  mesh.modified(notice);
}

Transform2d changeOfBasis2d(const krLinear::Range2d& from, const krLinear::Range2d& to) {
  const auto sizeFrom = from.size(), sizeTo = to.size();
  const double u = sizeTo.x / sizeFrom.x, v = sizeTo.y / sizeFrom.y;
  return {float(u), float(v), float(to.min.x - u * from.min.x), float(to.min.y - v * from.min.y),
          false};
}

}  // namespace krGeom
