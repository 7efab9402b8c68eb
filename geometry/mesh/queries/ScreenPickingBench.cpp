#include <Eigen/Dense>
#include <vector>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/queries/ScreenPicking.h"
#include "tools/Compare.h"

// A click on a mesh of 1,000,000 triangles against projecting its vertices and nothing else.
int main() {
  const krGeom::CompactMesh mesh = krGeom::test::makeWavySphere(1000000);
  krLinear::ProjMatrixFlt matrix;
  matrix(0, 0) = matrix(1, 1) = 500;
  matrix(3, 0) = matrix(3, 1) = 500;
  const krLinear::Line line(krLinear::Point(0.2, 0.3, 5), krLinear::Vector(0, 0, -1));
  Eigen::Matrix4d peerMatrix;
  for (int i = 0; i < 4; ++i)
    for (int j = 0; j < 4; ++j) peerMatrix(j, i) = matrix(i, j);
  const Eigen::Map<const Eigen::Matrix3Xf> vertices(mesh.getVerticesRaw(), 3,
                                                    mesh.getNumVertices());
  Eigen::Matrix4Xd projected(4, mesh.getNumVertices());
  int triangle = -1;
  bench::compare(
      "click on 1,000,000 triangles", 2,
      [&] { triangle = meshRayIntersectScreen(mesh, matrix, 600, 650, 3, line).triangle; },
      [&] {
        projected.noalias() = peerMatrix * vertices.cast<double>().colwise().homogeneous();
        bench::keep(projected);
      });
  if (triangle < 0) std::puts("Missed.");
}
