#pragma once

#include <vector>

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
  // False, and no factor, when the matrix is not positive definite, or so nearly not that rounding
  // decides, and when elements are stored on one side of the diagonal only.
  bool factorize(const SparseMatrix& a);
  void clear() { *this = {}; }

  int size() const { return m_order.size(); }  // 0 without a factor
  unsigned long long numBytesUsed() const;

  // Turn b into x. The second one solves for three right-hand sides at once.
  void solve(NVector& b) const;
  void solve(Array<krLinear::Vector>& b) const;

 private:
  // Neighbouring columns of L with nearly the same rows, kept as one dense block.
  struct Panel {
    int first, numColumns;
    int rows, numRows;   // where they begin in m_rows; ascending, the columns' own ones first
    std::size_t values;  // where they begin in m_values; column after column
    int parent;          // the panel of the first row below, -1 for none
  };
  class Factorization;

  template <class Value>
  void solveInPlace(Value* b) const;

  // P A P' = L L'.
  Array<int> m_order;  // row i of P A P' is row m_order[i] of A
  std::vector<Panel> m_panels;
  Array<int> m_rows;
  std::vector<double> m_values;
};

}  // namespace krGeom
