/*
 * Moves the free vertices so that their displacements solve a Laplace equation with the given
 * displacements as boundary values. The constructor builds the Laplacian once, over places rather
 * than vertices, so that a seam cannot open. initialize divides the places into fixed and free and
 * factors the free part, or sets up conjugate gradients if that fails; deform then only needs new
 * right-hand sides, and adds the resulting moves to the rest positions.
 */
#include "geometry/solve/DeformDiffusion.h"

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/measuring/MeshCurvature.h"

namespace krGeom {

DeformDiffusion::DeformDiffusion(CompactMesh& mesh, const MeshAdjTris& adjacency,
                                 const MeshAdjVertices& neighbours, bool warmStart)
    : m_mesh(mesh), m_warmStart(warmStart), m_places(MeshSeams(mesh).join()) {
  m_restPositions.assign(mesh.getVertices(), mesh.getNumVertices());
  if (!m_places.areShared()) {
    meshLaplacianMatrix(mesh, adjacency, neighbours, m_laplacian);
    return;
  }
  // The adjacency passed in still has the two sides of a seam apart, so the joined surface needs
  // its own.
  const CompactMesh surface = meshJoinPlaces(mesh, m_places);
  MeshAdjTris trianglesAt;
  MeshAdjVertices around;
  meshAdjTris(surface, trianglesAt);
  meshAdjVertices(surface, trianglesAt, around);
  meshLaplacianMatrix(surface, trianglesAt, around, m_laplacian);
}

bool DeformDiffusion::initialize(const Array<int>& fixed) {
  m_fixed.clear();
  Array<int> removed;
  BitVector isFixed(m_restPositions.size());
  for (const int v : fixed) {
    const int place = m_places(v);
    // The -1 keeps m_fixed in step with the caller's displacements: if two handles share place 8,
    // it holds 8 and -1, and the second displacement is passed over.
    m_fixed.append(isFixed.isBitSet(place) ? -1 : place);
    if (!isFixed.isBitSet(place)) removed.append(place);
    isFixed.setBit(place);
  }
  // A piece without a fixed place could shift as a whole, which would make the system singular.
  // Its places are removed as well and get no displacement.
  const BitVector reached = findConnectedRows(m_laplacian, removed);
  for (int v = 0; v < reached.size(); ++v) {
    if (!reached.isBitSet(v)) removed.append(v);
  }
  SparseMatrix system;
  system.copy(m_laplacian, removed, m_freeIndex);
  // Whether there is a solver decides in deform which way is taken, so one from an earlier choice
  // of vertices must go.
  m_solver.reset();
  for (NVector& x : m_solutions) x.setToZero(system.size());
  if (m_factor.factorize(system)) return true;
  m_solver = std::make_unique<ConjugateGradient>(system.size());
  m_solver->A() = system;
  m_solver->initDiagonalPreconditioner();
  return true;
}

bool DeformDiffusion::deform(const Array<krLinear::Vector>& displacements) {
  KR_CHECK(displacements.size() >= m_fixed.size());
  if (m_mesh.getNumVertices() != m_restPositions.size()) return false;
  // What the fixed places contribute stands on the right-hand side.
  Array<krLinear::Vector> x(m_solutions[0].size()), moves(m_restPositions.size());
  for (int i = 0; i < m_fixed.size(); ++i) {
    if (m_fixed[i] < 0) continue;
    moves[m_fixed[i]] = displacements[i];
    for (const SparseElement& e : m_laplacian.row(m_fixed[i])) {
      // In a chain of three whose ends move by 0 and 8, the middle gets 0 + 8 on the right and 2
      // on the diagonal, hence 4.
      if (const int free = m_freeIndex(e.column); free >= 0) x[free] -= displacements[i] * e.value;
    }
  }
  if (m_solver) {
    if (!solveIteratively(x)) return false;
  } else {
    m_factor.solve(x);
  }

  // Places that are neither fixed nor free keep a move of 0.
  for (int place = 0; place < m_freeIndex.getDomainSize(); ++place) {
    if (const int free = m_freeIndex(place); free >= 0) moves[place] = x[free];
  }
  // Starts from the rest positions, so repeated calls do not add up.
  for (int v = 0; v < m_restPositions.size(); ++v) {
    const krLinear::Point p = m_restPositions[v].asPoint() + moves[m_places(v)];
    m_mesh.getVertices()[v].set(p.x, p.y, p.z);
  }
  MeshModification modification(&m_mesh, MeshModification::kVerticesMoved, nullptr);
  m_mesh.modified(modification);
  return true;
}

// Turns right-hand sides into solutions.
bool DeformDiffusion::solveIteratively(Array<krLinear::Vector>& values) {
  const int n = values.size();
  NVector b(n);
  for (int axis = 0; axis < 3; ++axis) {
    NVector& x = m_solutions[axis];
    if (!m_warmStart) x.setToZero(n);
    for (int i = 0; i < n; ++i) b[i] = values[i][axis];
    m_solver->initialize(b, x);
    ConjugateGradient::Status status = ConjugateGradient::kRunning;
    while (!status.isDone()) status = m_solver->iterate(1e-8, krLinear::epsilonTol);
    // Other ends, such as too many steps, are accepted with the x reached. The mesh has not been
    // written to yet, so it stays as it was.
    if (status.code() == ConjugateGradient::kNotPositiveDefinite) return false;
    x = m_solver->x();
    for (int i = 0; i < n; ++i) values[i][axis] = x[i];
  }
  return true;
}

unsigned long long DeformDiffusion::estimateNumBytesUsed() const {
  const unsigned long long numElements = m_laplacian.nnz() + (m_solver ? m_solver->A().nnz() : 0);
  return sizeof *this + m_restPositions.size() * (sizeof(MeshVertex) + sizeof(int)) +
         (m_fixed.size() + m_freeIndex.getDomainSize()) * sizeof(int) +
         numElements * sizeof(SparseElement) + m_factor.numBytesUsed() +
         3 * m_solutions[0].size() * sizeof(double);
}

}  // namespace krGeom
