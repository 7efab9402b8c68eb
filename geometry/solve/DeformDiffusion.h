#pragma once

#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/solve/ConjugateGradient.h"
#include "geometry/solve/SparseFactor.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

namespace krGeom {

// Deforms a mesh smoothly: some vertices are moved by hand, the others follow the less the farther
// away they are. Pieces without such a vertex, and vertices without triangles, stay. Where a
// picture has a seam, all vertices at a place go together; of several that are moved by hand there,
// the first one counts.
//
//   DeformDiffusion deform(mesh, adjacency, neighbours, false);
//   deform.initialize(vertices);
//   deform.deform(displacements);  // again and again, each time from the shape at the beginning
//
// The mesh must outlive this and keep its number of vertices.
class DeformDiffusion {
 public:
  // The last argument matters only where the system cannot be factored: solutions are then sought
  // from the last one on.
  DeformDiffusion(CompactMesh& mesh, const MeshAdjTris& adjacency,
                  const MeshAdjVertices& neighbours, bool warmStart);

  // Chooses the vertices to be moved, all different. Always true.
  bool initialize(const Array<int>& fixed);
  // Takes a displacement for each of them. False, and the mesh as it was, when there is no
  // solution.
  bool deform(const Array<krLinear::Vector>& displacements);

  unsigned long long estimateNumBytesUsed() const;

 private:
  bool solveIteratively(Array<krLinear::Vector>& displacements);

  CompactMesh& m_mesh;
  bool m_warmStart;
  Array<MeshVertex> m_restPositions;
  MeshPlaces m_places;       // of the surface without seams
  SparseMatrix m_laplacian;  // of these
  Array<int> m_fixed;        // places; -1 for one that came before
  Remap m_freeIndex;         // -1 for a place whose displacement is not sought
  SparseFactor m_factor;
  std::unique_ptr<ConjugateGradient> m_solver;  // without a factor
  NVector m_solutions[3];
};

}  // namespace krGeom
