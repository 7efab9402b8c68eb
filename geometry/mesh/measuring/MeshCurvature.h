#pragma once

#include "geometry/solve/SparseMatrix.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"
#include "krLinear/Matrix.h"

// How a mesh bends, from the cotangents of its triangles' angles. Triangles without area have no
// say.
namespace krGeom {

// Of the angle between two vectors; 0 when they span no area.
double cotangent(const krLinear::Vector& a, const krLinear::Vector& b);

struct Cotangents {
  double corners[3];  // of the angles at the triangle's corners
};

// Of the mesh's triangles with these vertices.
void computeCotangents(const CompactMesh& mesh, const MeshVertex* vertices, Array<Cotangents>& out);

enum MeshCurvature {
  kMeanCurvature = 0,  // positive where the surface bends away from its normals
  kGaussianCurvature = 1,
  kMinPrincipalCurvature = 2,  // the smaller one in magnitude
  kMaxPrincipalCurvature = 3,
};

// One value for each vertex of the transformed mesh. Vertices on a boundary take the mean of their
// neighbours. Without normals the mean curvature is not negative.
void meshCurvature(const CompactMesh& mesh, const MeshAdjTris& adjacency,
                   const MeshAdjVertices& neighbours, const krLinear::AffineMatrixFlt& transform,
                   MeshCurvature kind, float* out);

// Makes `out` the symmetric matrix whose product with values at the vertices tells how much each
// exceeds its neighbours: element (v, w) is minus half the cotangents opposite the edge from v to
// w, and every row sums to 0.
void meshLaplacianMatrix(const CompactMesh& mesh, const MeshAdjTris& adjacency,
                         const MeshAdjVertices& neighbours, SparseMatrix& out);

}  // namespace krGeom
