#include "geometry/solve/SparseFactor.h"

#include <climits>

#include "geometry/solve/EliminationOrder.h"

namespace krGeom {
namespace {

// What is left of a diagonal element must be more than this part of it.
constexpr double kLeastPivot = 1e-14;

Array<int> orderFor(const SparseMatrix& a) {
  Array<int> starts(a.size() + 1), adjacent(a.nnz());
  int n = 0;
  for (int i = 0; i < a.size(); ++i) {
    for (const SparseElement& e : a.row(i)) {
      if (e.column != i) adjacent[n++] = e.column;
    }
    starts[i + 1] = n;
  }
  adjacent.resize(n);
  return eliminationOrder(starts, adjacent);
}

}  // namespace

BitVector findConnectedRows(const SparseMatrix& a, const Array<int>& rows) {
  BitVector found(a.size());
  Array<int> open;
  const auto reach = [&](int row) {
    if (found.isBitSet(row)) return;
    found.setBit(row);
    open.append(row);
  };
  for (const int row : rows) reach(row);
  for (int i = 0; i < open.size(); ++i) {
    for (const SparseElement& e : a.row(open[i])) {
      if (e.value != 0) reach(e.column);
    }
  }
  return found;
}

// Row by row. The elements of row k stand in the columns that are reached from those of A over
// parents, the first row in each column: where column i has an element, all below it in that column
// get one in their own.
bool SparseFactor::factorize(const SparseMatrix& a) {
  clear();
  const int n = a.size();
  const Array<int> order = orderFor(a);
  Array<int> places(n), parents(n), reached(n), ends(n);
  for (int k = 0; k < n; ++k) places[order[k]] = k, parents[k] = reached[k] = -1;

  long total = 0;
  for (int k = 0; k < n; ++k) {
    reached[k] = k;
    for (const SparseElement& e : a.row(order[k])) {
      for (int i = places[e.column]; i < k && reached[i] != k; i = parents[i]) {
        if (parents[i] < 0) parents[i] = k;
        reached[i] = k;
        ++ends[i];
        ++total;
      }
    }
  }
  if (total > INT_MAX) return false;
  m_starts.resize(n + 1);
  for (int i = 0; i < n; ++i) {
    m_starts[i + 1] = m_starts[i] + ends[i];
    ends[i] = m_starts[i];
  }
  m_rows.resize(int(total));
  m_values.resize(int(total));
  m_diagonal.resize(n);

  Array<double> row(n);
  Array<int> columns(n), path(n);
  std::fill(reached.begin(), reached.end(), -1);
  for (int k = 0; k < n; ++k) {
    int first = n;  // of the columns with an element, each before its parent
    reached[k] = k;
    for (const SparseElement& e : a.row(order[k])) {
      int i = places[e.column], length = 0;
      if (i > k) continue;
      row[i] = e.value;
      for (; reached[i] != k; i = parents[i]) reached[i] = k, path[length++] = i;
      while (length > 0) columns[--first] = path[--length];
    }
    const double diagonal = std::exchange(row[k], 0);
    double pivot = diagonal;
    for (; first < n; ++first) {
      const int i = columns[first];
      const double x = std::exchange(row[i], 0), value = x / m_diagonal[i];
      for (int p = m_starts[i]; p < ends[i]; ++p) row[m_rows[p]] -= m_values[p] * x;
      pivot -= value * x;
      m_rows[ends[i]] = k;
      m_values[ends[i]++] = value;
    }
    if (!(pivot > kLeastPivot * diagonal)) return clear(), false;
    m_diagonal[k] = pivot;
  }
  m_order = order;
  return true;
}

template <class Value>
void SparseFactor::solveInPlace(Value* b) const {
  Array<Value> x(size());
  for (int i = 0; i < size(); ++i) x[i] = b[m_order[i]];
  for (int i = 0; i < size(); ++i) {
    for (int p = m_starts[i]; p < m_starts[i + 1]; ++p) x[m_rows[p]] -= x[i] * m_values[p];
  }
  for (int i = size(); i-- > 0;) {
    x[i] /= m_diagonal[i];
    for (int p = m_starts[i]; p < m_starts[i + 1]; ++p) x[i] -= x[m_rows[p]] * m_values[p];
  }
  for (int i = 0; i < size(); ++i) b[m_order[i]] = x[i];
}

void SparseFactor::solve(NVector& b) const { solveInPlace(b.data()); }
void SparseFactor::solve(Array<krLinear::Vector>& b) const { solveInPlace(b.data()); }

}  // namespace krGeom
