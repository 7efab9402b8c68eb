/*
 * Times DeformDiffusion against Eigen's sparse Cholesky factorization on a wavy sheet. Eigen gets
 * the same reduced system, made here from the mesh's Laplacian without the fixed rows; initialize
 * is set against its factorization and deform against its solution for three right-hand sides.
 */
#include <Eigen/Sparse>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/measuring/MeshCurvature.h"
#include "geometry/solve/DeformDiffusion.h"
#include "tools/Compare.h"

// On 100,000 vertices, a hundred of which are moved.
int main() {
  using namespace krGeom;
  // 316 * 316 = 99,856 vertices.
  CompactMesh mesh = test::makeSheet(316);
  for (int v = 0; v < mesh.getNumVertices(); ++v) {
    MeshVertex& p = mesh.getVertices()[v];
    p.z = 3 * std::sin(p.x / 9) * std::cos(p.y / 7);
  }
  MeshAdjTris tris;
  MeshAdjVertices neighbours;
  meshAdjTris(mesh, tris);
  meshAdjVertices(mesh, tris, neighbours);
  Array<int> fixed;
  // 500, 1500 and so on up to 99,500, which makes 100.
  for (int v = 500; v < mesh.getNumVertices(); v += 1000) fixed.append(v);
  Array<krLinear::Vector> displacements(fixed.size());
  for (int i = 0; i < fixed.size(); ++i) displacements[i] = {0, 0, double(i % 7)};

  SparseMatrix laplacian, system;
  Remap remap;
  meshLaplacianMatrix(mesh, tris, neighbours, laplacian);
  // Leaves out the fixed vertices as initialize does, so that both sides factor a system of the
  // same size.
  system.copy(laplacian, fixed, remap);
  std::vector<Eigen::Triplet<double>> elements;
  for (int i = 0; i < system.size(); ++i) {
    for (const SparseElement& e : system.row(i)) elements.emplace_back(i, e.column, e.value);
  }
  Eigen::SparseMatrix<double> peerSystem(system.size(), system.size());
  peerSystem.setFromTriplets(elements.begin(), elements.end());
  Eigen::SimplicialLLT<Eigen::SparseMatrix<double>> peer;

  DeformDiffusion deform(mesh, tris, neighbours, false);
  bench::compare(
      "DeformDiffusion: initialize", 2, [&] { deform.initialize(fixed); },
      [&] { peer.compute(peerSystem); });
  // One column for each axis. The values are random, as a direct solution takes the same
  // operations whatever they are.
  const Eigen::MatrixXd b = Eigen::MatrixXd::Random(system.size(), 3);
  bench::compare(
      "DeformDiffusion: deform", 2, [&] { deform.deform(displacements); },
      [&] { bench::keep(Eigen::MatrixXd(peer.solve(b))); });
}
