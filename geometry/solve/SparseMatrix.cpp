// Rows are plain lists, which suits meshes: a handful of elements each, found by looking at them
// all. The Cholesky factor here is dense and for small systems; SparseFactor is for meshes.

#include "geometry/solve/SparseMatrix.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <ostream>

namespace krGeom {

using krString::CString;
using Row = kr::vector<SparseElement>;

void NVector::setToZero(int n) {
  m_values.resize(n);
  std::fill(m_values.begin(), m_values.end(), 0);
}

// Several sums at once, since each addition waits for the one before.
double NVector::dot(const NVector& v) const {
  // A longer v is allowed; what it has beyond this size is ignored.
  KR_CHECK(v.size() >= size());
  const double *a = data(), *b = v.data();
  constexpr int kSums = 16;
  double sums[kSums] = {};
  int i = size();
  // Blocks are taken from the end, so the rest stands at the front: of 35 elements, 34 to 19 and
  // 18 to 3 go in blocks, and 2 to 0 are left for the last loop.
  for (; i >= kSums; i -= kSums) {
    for (int k = 0; k < kSums; ++k) sums[k] += a[i - 1 - k] * b[i - 1 - k];
  }
  double sum = 0;
  for (const double part : sums) sum += part;
  while (i-- > 0) sum += a[i] * b[i];
  return sum;
}

double NVector::infinityNorm() const {
  double norm = 0;
  for (const double value : m_values) norm = std::max(norm, std::abs(value));
  return norm;
}

// The size of this vector decides how much is computed, so it must be set before. It may itself be
// a or b, as each element is read before it is written.
void NVector::setToVectorPlusScalarTimesVector(const NVector& a, double s, const NVector& b) {
  KR_CHECK(a.size() >= size() && b.size() >= size());
  double* out = data();
  const double *pa = a.data(), *pb = b.data();
  for (int i = 0; i < size(); ++i) out[i] = pb[i] * s + pa[i];
}

std::ostream& operator<<(std::ostream& out, const NVector& v) {
  out << "(";
  for (int i = 0; i < v.size(); ++i) out << v[i] << " ";
  return out << ")";
}

void SparseMatrix::setToZero(int n) {
  m_rows.clear();
  m_rows.setSize(std::max(n, 0));
}

// Leaves out the removed rows and the columns of the same indices. The remap is filled for the
// caller too and gives a negative number for what was removed. An index listed twice counts once,
// since the bits are counted. The result is built apart and swapped in last, so the source may be
// this matrix.
void SparseMatrix::copy(const SparseMatrix& source, const Array<int>& removed, Remap& remap) {
  BitVector isRemoved(source.size());
  for (const int i : removed) isRemoved.setBit(i);
  remap.resize(source.size(), source.size() - isRemoved.numSet());
  remap.setDeleteMap(isRemoved);
  SparseMatrix result(remap.getRangeSize());
  for (int i = 0; i < source.size(); ++i) {
    if (remap(i) < 0) continue;
    const Row& from = source.row(i);
    Row& to = result.row(remap(i));
    to.reserve(from.size());
    // Going backwards turns the order of the elements in a row around; lookups go by column and do
    // not mind.
    for (int k = from.size() - 1; k >= 0; --k) {
      const int column = remap(from[k].column);
      if (column >= 0) to.append({column, from[k].value});
    }
  }
  m_rows.swap(result.m_rows);
}

// Counts stored elements, those with value 0 too.
int SparseMatrix::nnz() const {
  int n = 0;
  for (const Row& row : m_rows) n += row.size();
  return n;
}

// Null when nothing is stored there. The pointer holds only until the row is changed, since
// appending may move its elements.
SparseElement* SparseMatrix::find(int row, int column) {
  Row& elements = m_rows[row];
  for (int k = elements.size() - 1; k >= 0; --k) {
    if (elements[k].column == column) return &elements[k];
  }
  return nullptr;
}

// Looking first keeps a column from standing twice in a row, which find relies on, as it stops at
// the first match. Only this side of the diagonal is changed; a symmetric matrix needs a second
// call.
void SparseMatrix::addToElement(int row, int column, double value) {
  if (SparseElement* element = find(row, column))
    element->value += value;
  else
    m_rows[row].append({column, value});
}

bool SparseMatrix::getElement(int row, int column, double& value) const {
  const SparseElement* element = const_cast<SparseMatrix*>(this)->find(row, column);
  // Without an element the value stays as it was; the overload below relies on this for its 0.
  if (element) value = element->value;
  return element;
}

double SparseMatrix::getElement(int row, int column) const {
  double value = 0;
  getElement(row, column, value);
  return value;
}

bool SparseMatrix::isSymmetric() const {
  for (int i = 0; i < size(); ++i) {
    for (const SparseElement& e : m_rows[i]) {
      // A missing counterpart counts as 0, so a lone element of 1e-7 passes here, though
      // SparseFactor would refuse the pattern. The negated comparison makes NaN fail.
      if (e.column != i && !(std::abs(e.value - getElement(e.column, i)) < 1e-6)) return false;
    }
  }
  return true;
}

// Wants positive diagonal elements, none above 0 elsewhere, no negative row sum and at least one
// positive sum. Rows like 2 -1 -1 pass but sum to 0, so one like 3 -1 -1 must be among them. The
// sums are compared without a tolerance.
bool SparseMatrix::isMMatrix() const {
  bool dominant = false;
  for (int i = 0; i < size(); ++i) {
    double sum = 0;
    for (const SparseElement& e : m_rows[i]) {
      if (e.column == i ? !(e.value > 0) : e.value > 0) return false;
      sum += e.value;
    }
    if (sum < 0) return false;
    dominant |= sum > 0;
  }
  return dominant;
}

// Goes by position, not value: a stored 0 above the diagonal is enough for false.
bool SparseMatrix::isLowerTriangular() const {
  for (int i = 0; i < size(); ++i) {
    for (const SparseElement& e : m_rows[i]) {
      if (e.column > i) return false;
    }
  }
  return true;
}

bool SparseMatrix::isUpperTriangular() const {
  for (int i = 0; i < size(); ++i) {
    for (const SparseElement& e : m_rows[i]) {
      if (e.column < i) return false;
    }
  }
  return true;
}

bool SparseMatrix::isPositiveDefinite() const {
  // Does the whole dense factorization, some n^3 operations, and drops the factor.
  SparseMatrix lower;
  return choleskyFactorization(lower);
}

// Column after column, so that element k of a row of the factor is the one of column k.
bool SparseMatrix::choleskyFactorization(SparseMatrix& lower) const {
  const int n = size();
  SparseMatrix factor(n);
  bool ok = true;
  for (int j = 0; j < n; ++j) {
    const Row& pivotRow = factor.row(j);
    // Element (i, j) less what the earlier columns account for. It is read as (j, i) with i >= j,
    // so only the upper triangle counts and symmetry is not checked. For rows 4 2 and 2 5 the
    // first pivot is 2 and the element below it 2 / 2 = 1; then 5 - 1 * 1 = 4 gives the pivot 2.
    const auto reduced = [&](int i) {
      double value = getElement(j, i);
      for (int k = j - 1; k >= 0; --k) value -= factor.row(i)[k].value * pivotRow[k].value;
      return value;
    };
    const double square = reduced(j);
    // NaN fails this comparison too.
    ok = square > 0;
    if (!ok) break;
    const double pivot = std::sqrt(square);
    factor.row(j).append({j, pivot});
    for (int i = j + 1; i < n; ++i) factor.row(i).append({j, reduced(i) / pivot});
  }
  // Also done after a failure: lower then holds the columns finished so far.
  lower.m_rows.swap(factor.m_rows);
  return ok;
}

// Built apart, so out may be this matrix. Rows are visited in order, so each new row has ascending
// columns.
void SparseMatrix::transpose(SparseMatrix& out) const {
  SparseMatrix result(size());
  for (int i = 0; i < size(); ++i) {
    for (const SparseElement& e : m_rows[i]) result.m_rows[e.column].append({i, e.value});
  }
  out.m_rows.swap(result.m_rows);
}

void SparseMatrix::getUpperTriangular(SparseMatrix& out) const {
  for (int i = 0; i < size(); ++i) {
    for (const SparseElement& e : m_rows[i]) {
      // Appends to the rows that out already has, so it must come with enough of them, and empty
      // ones.
      if (e.column >= i) out.m_rows[i].append(e);
    }
  }
}

void SparseMatrix::copyRow(int row, NVector& out) const {
  out.setToZero(size());
  for (const SparseElement& e : m_rows[row]) out[e.column] = e.value;
}

void SparseMatrix::copyColumn(int column, NVector& out) const {
  out.setToZero(size());
  // Columns are not stored together, so this searches every row, where copyRow reads just one.
  for (int i = 0; i < size(); ++i) out[i] = getElement(i, column);
}

// out must have its size already and must not be x, which later rows still read.
void SparseMatrix::getMatrixTimesVector(const NVector& x, NVector& out) const {
  for (int i = 0; i < size(); ++i) out[i] = rowTimes(i, x);
}

void SparseMatrix::getVectorMinusMatrixTimesVector(const NVector& b, const NVector& x,
                                                   NVector& out) const {
  // Here out may be b, since b[i] is read before out[i] is written, but not x.
  for (int i = 0; i < size(); ++i) out[i] = b[i] - rowTimes(i, x);
}

double SparseMatrix::vectorDotMatrixTimesVector(const NVector& u, const NVector& v) const {
  double sum = 0;
  for (int i = 0; i < size(); ++i) sum += u[i] * rowTimes(i, v);
  return sum;
}

// Writes all n * n elements as nested lists in braces, those not stored as 0, so it suits small
// matrices.
CString SparseMatrix::toMmaString() const {
  CString text("{\n"), number;
  for (int i = 0; i < size(); ++i) {
    text += "{";
    for (int j = 0; j < size(); ++j) {
      number.format("%.10f", getElement(i, j));
      if (j > 0) text += ",";
      text += number;
    }
    text += i + 1 < size() ? "},\n" : "}\n";
  }
  return text += "}";
}

void SparseMatrix::dumpRowLengths() const {
  kr::vector<int> counts;
  for (const Row& row : m_rows) {
    // A row of length 5 needs a count at index 5, hence the size of 6.
    if (row.size() >= counts.size()) counts.setSize(row.size() + 1);
    ++counts[row.size()];
  }
  std::printf("  total rows: %d", size());
  for (int length = 0; length < counts.size(); ++length) {
    if (counts[length]) std::printf("  length %d: %d rows", length, counts[length]);
  }
}

std::ostream& operator<<(std::ostream& out, const SparseMatrix& m) {
  out << "SparseMatrix{";
  CString number;
  for (int i = 0; i < m.size(); ++i) {
    out << std::endl;
    for (int j = 0; j < m.size(); ++j) {
      const double value = m.getElement(i, j);
      number.format("%.10f", value);
      // The second space stands in for the minus sign, which keeps columns aligned.
      out << (value < 0 ? " " : "  ") << number.asChar();
    }
  }
  return out << "\n}";
}

}  // namespace krGeom
