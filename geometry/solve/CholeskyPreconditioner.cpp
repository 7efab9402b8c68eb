/*
 * Factors a sparse symmetric matrix once, in the constructor, and solves with the factor in
 * applyInverse(). dissect() orders the unknowns by cutting the matrix graph into halves and a
 * layer between them, and after both halves calls addFront() for the layer. That gathers matrix
 * elements and what the children left over in a dense front, eliminates its unknowns and keeps the
 * remainder for the parent. So children precede parents in m_fronts, which applyInverse() relies
 * on: it walks the fronts forward, then backward.
 */
#include "geometry/solve/CholeskyPreconditioner.h"

#include <cmath>

namespace krGeom {
namespace {

// Parts up to the first size are not cut further. A front of 6000 rows takes 36 million doubles,
// 288 MB; beyond that the factorization gives up.
constexpr int kSmallPart = 32, kLargestFront = 6000;

// Takes multiples of four columns from another one, from row `first` on.
void subtractColumns(double* to, const double* from, int size, int first, const double (&s)[4]) {
  const double *a = from, *b = a + size, *c = b + size, *d = c + size;
  for (int r = first; r < size; ++r)
    to[r] -= a[r] * s[0] + b[r] * s[1] + (c[r] * s[2] + d[r] * s[3]);
}

void subtractColumn(double* to, const double* from, int size, int first, double s) {
  for (int r = first; r < size; ++r) to[r] -= from[r] * s;
}

}  // namespace

CholeskyPreconditioner::CholeskyPreconditioner(const SparseMatrix& a)
    : m_a(&a), m_order(a.size()), m_place(a.size()), m_part(a.size()), m_level(a.size()) {
  for (int i = 0; i < a.size(); ++i) {
    m_order[i] = i;
    // Pivots are judged relative to the largest diagonal element, so the unit of the matrix
    // doesn't matter.
    m_negligible = std::max(m_negligible, 1e-15 * a.getElement(i, i));
  }
  dissect(0, a.size());
  // The matrix is needed only up to here. m_order stays, as applyInverse() translates with it.
  m_a = nullptr;
  m_part = m_found = m_level = m_place = {};
}

// The row of a place in the front: its own unknowns first, then the sorted border. With begin 10,
// end 13 and border 20, 25, place 11 is row 1 and 25 is row 4. The place must be in the front, or
// the row is that of another one.
int CholeskyPreconditioner::Front::rowOf(int place) const {
  if (place < end) return place - begin;
  return end - begin + int(std::lower_bound(border.begin(), border.end(), place) - border.begin());
}

// Cuts a part in two by taking out a layer in its middle, which is eliminated after the halves. So
// few unknowns come to depend on many others. Returns the part's last front, -1 for an empty part.
int CholeskyPreconditioner::dissect(int begin, int end) {
  const int n = end - begin;
  if (n == 0 || !m_isValid) return -1;
  int numFirst = 0, numSecond = 0;
  if (n > kSmallPart) {
    search(begin, end, m_order[begin]);
    search(begin, end, m_found[n - 1]);  // from one end to the other
    // An element joins unknowns at most one level apart, so without this level nothing links the
    // halves. In a chain of 100 it is level 50, with 50 unknowns before and 49 after. The layer
    // contains at least m_found[n / 2], so the halves are smaller than the part and the recursion
    // ends.
    const int middle = m_level[m_found[n / 2]];
    const auto isBefore = [&](int level) {
      return [=, this](int i) { return m_level[i] < level; };
    };
    const int* layer = std::partition_point(m_found.begin(), m_found.end(), isBefore(middle));
    const int* second = std::partition_point(m_found.begin(), m_found.end(), isBefore(middle + 1));
    numFirst = int(layer - m_found.begin());
    numSecond = int(m_found.end() - second);
    int* out = std::copy(m_found.begin(), numFirst + m_found.begin(), m_order.begin() + begin);
    out = std::copy(second, second + numSecond, out);
    std::copy(layer, second, out);
  }
  const int layer = begin + numFirst + numSecond;
  // Before the halves, since their fronts look up the places of neighbours in this layer to find
  // their borders.
  for (int i = layer; i < end; ++i) m_place[m_order[i]] = i;
  const int first = dissect(begin, begin + numFirst);
  const int other = dissect(begin + numFirst, layer);
  return addFront(layer, end, first, other);
}

// Breadth first. What hangs on nothing follows at the end, as if it were further away.
void CholeskyPreconditioner::search(int begin, int end, int start) {
  // Two new numbers per search, so that marks of earlier ones needn't be cleared. Unknowns outside
  // the part carry other numbers and are skipped.
  const int part = ++m_numParts, isFound = ++m_numParts;
  for (int i = begin; i < end; ++i) m_part[m_order[i]] = part;
  m_found.resize(end - begin);
  int numFound = 0, level = 0;
  const auto add = [&](int i) {
    if (m_part[i] != part) return;
    m_part[i] = isFound;
    m_level[i] = level;
    m_found[numFound++] = i;
  };
  add(start);
  for (int next = 0, seed = begin; next < end - begin; ++next) {
    if (next == numFound) {
      ++level;
      while (m_part[m_order[seed]] != part) ++seed;
      add(m_order[seed]);
    }
    const int i = m_found[next];
    level = m_level[i] + 1;
    for (const SparseElement& e : m_a->row(i)) add(e.column);
  }
}

int CholeskyPreconditioner::addFront(int begin, int end, int child, int otherChild) {
  if (!m_isValid) return -1;
  Front front{begin, end, {}, {}, {}};
  const auto addToBorder = [&](int place) {
    if (place >= end) front.border.append(place);
  };
  for (int i = begin; i < end; ++i) {
    for (const SparseElement& e : m_a->row(m_order[i])) addToBorder(m_place[e.column]);
  }
  // What a child's unknowns touch beyond this front is changed by their elimination, so it belongs
  // to this border too, even where the matrix has no element.
  for (const int c : {child, otherChild}) {
    if (c >= 0) std::for_each(m_fronts[c].border.begin(), m_fronts[c].border.end(), addToBorder);
  }
  std::sort(front.border.begin(), front.border.end());
  front.border.resize(
      int(std::unique(front.border.begin(), front.border.end()) - front.border.begin()));
  const int size = front.size(), numUnknowns = end - begin;
  if (size > kLargestFront) return m_isValid = false, -1;

  Array<double> columns(size * size);  // the part below the diagonal counts
  for (int i = begin; i < end; ++i) {
    for (const SparseElement& e : m_a->row(m_order[i])) {
      const int place = m_place[e.column];
      // Earlier places are left out: their elements were added in the front that eliminates them,
      // and within the front this takes one of two symmetric elements.
      if (place >= i) columns[(i - begin) * size + front.rowOf(place)] += e.value;
    }
  }
  for (const int c : {child, otherChild}) {
    if (c >= 0) addRemainder(front, columns, c);
  }
  eliminate(columns, size, numUnknowns);
  front.factor.assign(columns.data(), numUnknowns * size);
  // What elimination leaves of the border's rows and columns, to be added to the parent's front.
  front.remainder.resize(front.border.size() * front.border.size());
  for (int c = numUnknowns; c < size; ++c) {
    std::copy_n(columns.data() + c * size + numUnknowns, front.border.size(),
                front.remainder.data() + (c - numUnknowns) * front.border.size());
  }
  m_fronts.append(std::move(front));
  return m_fronts.size() - 1;
}

void CholeskyPreconditioner::addRemainder(Front& front, Array<double>& columns, int child) {
  Front& from = m_fronts[child];
  const int n = from.border.size(), size = front.size();
  Array<int> rows(n);
  // The child's border lies within this front, as addFront() merged it. Both are sorted, so rows
  // ascend and elements below the diagonal stay there.
  for (int i = 0; i < n; ++i) rows[i] = front.rowOf(from.border[i]);
  for (int c = 0; c < n; ++c) {
    double* to = columns.data() + rows[c] * size;
    const double* column = from.remainder.data() + c * n;
    for (int r = c; r < n; ++r) to[rows.data()[r]] += column[r];
  }
  // Only the parent needs it, so the memory is released early.
  from.remainder = {};
}

// A few columns at a time, which stay near while all others change by them.
void CholeskyPreconditioner::eliminate(Array<double>& columns, int size, int numUnknowns) const {
  constexpr int kPanel = 32;
  const auto column = [&](int c) { return columns.data() + std::ptrdiff_t(c) * size; };
  for (int begin = 0; begin < numUnknowns; begin += kPanel) {
    const int end = std::min(begin + kPanel, numUnknowns);
    for (int c = begin; c < end; ++c) {
      double* own = column(c);
      // Also true if not a number. The column becomes one of the identity, so this unknown changes
      // no later one and no root of a negative number is taken.
      if (!(own[c] > m_negligible)) {
        std::fill(own + c, own + size, 0);
        own[c] = 1;
      }
      const double scale = 1 / std::sqrt(own[c]);
      for (int r = c; r < size; ++r) own[r] *= scale;
      for (int other = c + 1; other < end; ++other) {
        subtractColumn(column(other), own, size, other, own[other]);
      }
    }
    // These columns, the border's among them, wait until the panel is finished and then take its
    // changes in one go.
    for (int other = end; other < size; ++other) {
      int c = begin;
      for (; c + 4 <= end; c += 4) {
        subtractColumns(
            column(other), column(c), size, other,
            {column(c)[other], column(c + 1)[other], column(c + 2)[other], column(c + 3)[other]});
      }
      for (; c < end; ++c) subtractColumn(column(other), column(c), size, other, column(c)[other]);
    }
  }
}

void CholeskyPreconditioner::applyInverse(const NVector& r, NVector& z) const {
  NVector x(r.size());  // by place
  for (int i = 0; i < r.size(); ++i) x[i] = r[m_order[i]];
  for (const Front& front : m_fronts) {
    const int numUnknowns = front.end - front.begin, size = front.size();
    double* own = x.data() + front.begin;
    for (int c = 0; c < numUnknowns; ++c) {
      const double* column = front.factor.data() + c * size;
      own[c] /= column[c];
      for (int k = c + 1; k < numUnknowns; ++k) own[k] -= column[k] * own[c];
      const double* below = column + numUnknowns;
      for (int k = 0; k < front.border.size(); ++k) x[front.border[k]] -= below[k] * own[c];
    }
  }
  // Parents first: the border's values must be final before an unknown is computed from them.
  for (int f = m_fronts.size() - 1; f >= 0; --f) {
    const Front& front = m_fronts[f];
    const int numUnknowns = front.end - front.begin, size = front.size();
    double* own = x.data() + front.begin;
    for (int c = numUnknowns - 1; c >= 0; --c) {
      const double* column = front.factor.data() + c * size;
      double sum = own[c];
      for (int k = c + 1; k < numUnknowns; ++k) sum -= column[k] * own[k];
      const double* below = column + numUnknowns;
      for (int k = 0; k < front.border.size(); ++k) sum -= below[k] * x[front.border[k]];
      own[c] = sum / column[c];
    }
  }
  for (int i = 0; i < r.size(); ++i) z[m_order[i]] = x[i];
}

}  // namespace krGeom
