#pragma once

#include "krGeom/CompactMesh.h"
#include "krGeom/TopoMesh.h"
#include "krUtil/values.h"

// Moves points, normals and meshes. A matrix that is the identity within krLinear::epsilonTolFlt
// does nothing, not even send a notice; only half-edge meshes always do.
namespace krGeom {

void meshTransform(float* points, int count, const krLinear::AffineMatrixFlt& matrix);
// Normals stay normal to the surface and come out with unit length, whatever the matrix. One that
// mirrors also turns them round, since it leaves the winding of triangles alone.
void meshTransformNormals(float* normals, int count, const krLinear::AffineMatrixFlt& matrix);

// With all normals.
void meshTransform(PointMesh& mesh, const krLinear::AffineMatrixFlt& matrix);
void meshTransform(CompactMesh& mesh, const krLinear::AffineMatrixFlt& matrix);

void meshTransform(TopoMesh& mesh, const krLinear::AffineMatrix& matrix);
// The vertices that belong to the entities, each once.
void meshTransform(TopoMesh& mesh, const kr::vector<TopoMeshEntity>& entities,
                   const krLinear::AffineMatrix& matrix);

// Pairs of texture coordinates; a channel of two components. Only "uvs" and "sts" send a notice.
void meshTransform2d(float* uvs, int count, const krUtil::Transform2d& transform);
void meshTransform2d(PointMesh& mesh, const krString::CString& channel,
                     const krUtil::Transform2d& transform);

krUtil::Transform2d changeOfBasis2d(const krLinear::Range2d& from, const krLinear::Range2d& to);

}  // namespace krGeom
