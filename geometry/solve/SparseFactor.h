#pragma once

#include "geometry/solve/SparseMatrix.h"
#include "krLinear/Point.h"

namespace krGeom {

// The rows that hang together with the given ones through elements other than 0, with these. Of a
// Laplacian, a part with no row where the values are given has no single solution.
BitVector findConnectedRows(const SparseMatrix& a, const Array<int>& rows);

// Solves A x = b again and again for one symmetric positive definite matrix with few elements in
// most rows. For the matrix of a mesh with n vertices the first step takes some n^1.5 operations
// and a solution n log n.
class SparseFactor {
 public:
  // All elements must be stored, above the diagonal and below it. False, and no factor, when the
  // matrix is not positive definite, or so nearly not that rounding decides.
  bool factorize(const SparseMatrix& a);
  void clear() { *this = {}; }

  int size() const { return m_order.size(); }  // 0 without a factor
  int nnz() const { return m_rows.size() + size(); }

  // Turn b into x. The second one solves for three right-hand sides at once.
  void solve(NVector& b) const;
  void solve(Array<krLinear::Vector>& b) const;

 private:
  void findPattern(const SparseMatrix& a, const Array<int>& places);
  bool computeRow(const SparseMatrix& a, int row);
  template <class Value>
  void solveInPlace(Value* b) const;

  // P A P' = L D L'. Column j of L, without its 1, stands at m_starts[j] to m_starts[j + 1] - 1.
  Array<int> m_order;  // row i of P A P' is row m_order[i] of A
  Array<int> m_starts;
  Array<int> m_rows;
  Array<double> m_values;
  Array<double> m_diagonal;
};

}  // namespace krGeom
