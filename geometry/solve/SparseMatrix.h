#pragma once

#include <iosfwd>

#include "kr/vector.h"
#include "krGeom/Array.h"
#include "krGeom/Remap.h"
#include "krString/CString.h"

// What the mesh solvers build their systems with. The sizes of what is combined must agree.
namespace krGeom {

struct SparseElement {
  int column = -1;
  double value = 0;

  SparseElement() = default;
  SparseElement(int column, double value) : column(column), value(value) {}
  friend bool operator<(const SparseElement& a, const SparseElement& b) {
    return a.column < b.column;
  }
};

class NVector {
 public:
  explicit NVector(int n = 0) : m_values(n) {}
  void setToZero(int n);  // and sizes

  int size() const { return m_values.size(); }
  double* data() { return m_values.data(); }
  const double* data() const { return m_values.data(); }
  double& operator[](int i) { return m_values[i]; }
  double operator[](int i) const { return m_values[i]; }

  double dot(const NVector& v) const;
  double infinityNorm() const;
  // a + s * b, either of which may be this one.
  void setToVectorPlusScalarTimesVector(const NVector& a, double s, const NVector& b);

 private:
  Array<double> m_values;
};
std::ostream& operator<<(std::ostream& out, const NVector& v);

// Square. Each row lists its elements in the order in which they were added, and is searched from
// the end, so rows should be short. Zeros that were added are stored.
class SparseMatrix {
 public:
  explicit SparseMatrix(int n = 0) { setToZero(n); }
  void setToZero(int n);  // and sizes
  // The source without some of its rows and columns; `remap` gets the new indices. The elements
  // of a row come out in reverse order.
  void copy(const SparseMatrix& source, const Array<int>& removed, Remap& remap);

  int size() const { return m_rows.size(); }
  int nnz() const;  // stored elements
  const kr::vector<SparseElement>& row(int i) const { return m_rows[i]; }
  kr::vector<SparseElement>& row(int i) { return m_rows[i]; }

  void addToElement(int row, int column, double value);
  double getElement(int row, int column) const;
  bool getElement(int row, int column, double& value) const;  // false when it is not stored

  bool isSymmetric() const;  // within 1e-6
  // Positive on the diagonal and nowhere else, no row sum negative and not all of them 0.
  bool isMMatrix() const;
  bool isLowerTriangular() const;
  bool isUpperTriangular() const;
  bool isPositiveDefinite() const;  // costs a factorisation
  // The dense lower factor of a symmetric matrix, whose upper part is read. False, with the
  // columns before that one, at a pivot that is not positive. Cubic.
  bool choleskyFactorization(SparseMatrix& lower) const;

  void transpose(SparseMatrix& out) const;
  void getUpperTriangular(SparseMatrix& out) const;  // adds to the rows of out
  void copyRow(int row, NVector& out) const;
  void copyColumn(int column, NVector& out) const;

  void getMatrixTimesVector(const NVector& x, NVector& out) const;
  void getVectorMinusMatrixTimesVector(const NVector& b, const NVector& x, NVector& out) const;
  double vectorDotMatrixTimesVector(const NVector& u, const NVector& v) const;

  krString::CString toMmaString() const;  // a nested list in braces
  void dumpRowLengths() const;            // a histogram on standard output

 private:
  double rowTimes(int row, const NVector& x) const {
    double sum = 0;
    for (const SparseElement& e : m_rows[row]) sum += e.value * x[e.column];
    return sum;
  }
  SparseElement* find(int row, int column);

  kr::vector<kr::vector<SparseElement>> m_rows;
};
std::ostream& operator<<(std::ostream& out, const SparseMatrix& m);

}  // namespace krGeom
