#include "geometry/solve/SparseFactor.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "geometry/solve/EliminationOrder.h"

namespace krGeom {
namespace {

// What is left of a diagonal element must be more than this part of it.
constexpr double kLeastPivot = 1e-14;

// Whether each element has its counterpart across the diagonal: the sum of a number for each pair
// of indices then stays the same when they are exchanged, and hardly ever else.
bool hasSymmetricPattern(const SparseMatrix& a) {
  std::uint64_t difference = 0;
  const auto number = [](std::uint64_t i, std::uint64_t j) {
    std::uint64_t x = (i << 32 | j) * 0x9E3779B97F4A7C15u;
    x = (x ^ x >> 32) * 0xD6E8FEB86659FD93u;
    return x ^ x >> 32;
  };
  for (int i = 0; i < a.size(); ++i) {
    for (const SparseElement& e : a.row(i)) difference += number(i, e.column) - number(e.column, i);
  }
  return difference == 0;
}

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

// Multifrontal: a panel is factored in a dense matrix of all its rows, its front. What this leaves
// for the rows below the panel goes into the front of its parent. Panels come so that each finds
// what its children left on top of a stack.
class SparseFactor::Factorization {
 public:
  Factorization(const SparseMatrix& a, SparseFactor& out)
      : m_a(a), m_out(out), m_n(a.size()), m_places(m_n), m_local(m_n) {}
  bool run();

 private:
  struct Update {
    int panel;
    std::size_t start;  // in m_updates
  };

  void findPlaces();
  Array<int> findParents() const;
  void sortTree();
  Array<int> countColumns(const Array<int>& parents) const;
  void findPanels();
  void findRows();

  void assemble(const Panel& panel);
  void addUpdates(int panel);
  bool factorFront(const Panel& panel);
  void store(int panel);

  template <class Visit>
  void forEachBelow(int column, const Visit& visit) const {  // with the diagonal
    for (const SparseElement& e : m_a.row(m_out.m_order[column])) {
      if (m_places[e.column] >= column) visit(m_places[e.column], e.value);
    }
  }

  const SparseMatrix& m_a;
  SparseFactor& m_out;
  int m_n;
  Array<int> m_places;          // of the rows of A in the order
  Array<int> m_local;           // of the rows of the current front in it
  std::vector<double> m_front;  // the lower half counts
  std::vector<double> m_updates;
  std::vector<Update> m_pending;
};

void SparseFactor::Factorization::findPlaces() {
  for (int i = 0; i < m_n; ++i) m_places[m_out.m_order[i]] = i;
}

// The elimination tree: a column's parent is the first row below the diagonal in its column of L,
// -1 for none. Shortcuts over the tops found so far make this nearly linear (Liu).
Array<int> SparseFactor::Factorization::findParents() const {
  Array<int> parents(m_n), tops(m_n);
  for (int k = 0; k < m_n; ++k) {
    parents[k] = tops[k] = -1;
    for (const SparseElement& e : m_a.row(m_out.m_order[k])) {
      for (int i = m_places[e.column]; i >= 0 && i < k;) {
        const int next = std::exchange(tops[i], k);
        if (next < 0) parents[i] = k;
        i = next;
      }
    }
  }
  return parents;
}

// Puts all that hangs below a column in the tree right before it. L keeps its elements, but for
// their order.
void SparseFactor::Factorization::sortTree() {
  const Array<int> parents = findParents();
  Array<int> firstChild(m_n + 1), nextChild(m_n), order(m_n);  // the root stands at m_n
  std::fill(firstChild.begin(), firstChild.end(), -1);
  for (int i = m_n; i-- > 0;) {
    int& first = firstChild[parents[i] < 0 ? m_n : parents[i]];
    nextChild[i] = std::exchange(first, i);
  }
  int n = 0;
  for (int i = firstChild[m_n]; i >= 0;) {
    while (firstChild[i] >= 0) i = std::exchange(firstChild[i], -1);
    order[n++] = m_out.m_order[i];
    i = nextChild[i] >= 0 ? nextChild[i] : parents[i];
  }
  m_out.m_order = order;
  findPlaces();
}

// Counts the elements below the diagonal in each column of L. Its row k has those columns that lie
// on the ways up the tree from the elements of A to k.
Array<int> SparseFactor::Factorization::countColumns(const Array<int>& parents) const {
  Array<int> counts(m_n), reached(m_n);
  for (int k = 0; k < m_n; ++k) {
    reached[k] = k;
    for (const SparseElement& e : m_a.row(m_out.m_order[k])) {
      for (int i = m_places[e.column]; i < k && reached[i] != k; i = parents[i]) {
        reached[i] = k;
        ++counts[i];
      }
    }
  }
  return counts;
}

void SparseFactor::Factorization::findPanels() {
  const Array<int> parents = findParents(), counts = countColumns(parents);
  Array<int> panelOf(m_n);
  for (int first = 0, last; first < m_n; first = last + 1) {
    // A column joins while the block does not get too many zeros: a third of a narrow one, a
    // twelfth of a wide one.
    long zeros = 0;
    for (last = first; last + 1 < m_n && parents[last] == last + 1; ++last) {
      const long columns = last + 1 - first;
      const long more = columns * (counts[last + 1] + 1 - counts[last]);
      const long size = (columns + 1) * (columns + 1 + counts[last + 1]);
      if ((zeros + more) * (columns < 12 ? 3 : 12) > size) break;
      zeros += more;
    }
    const int numColumns = last + 1 - first;
    for (int i = first; i <= last; ++i) panelOf[i] = int(m_out.m_panels.size());
    m_out.m_panels.push_back({first, numColumns, 0, numColumns + counts[last], 0, parents[last]});
  }
  for (Panel& panel : m_out.m_panels) {
    if (panel.parent >= 0) panel.parent = panelOf[panel.parent];
  }
}

// The rows of each panel: those of A, and those that its children hand on.
void SparseFactor::Factorization::findRows() {
  std::vector<std::vector<int>> handedOn(m_out.m_panels.size());
  Array<int> seen(m_n);
  Array<int>& rows = m_out.m_rows;
  std::size_t numValues = 0;
  for (int p = 0; p < int(m_out.m_panels.size()); ++p) {
    Panel& panel = m_out.m_panels[p];
    panel.rows = rows.size();
    panel.values = numValues;
    numValues += std::size_t(panel.numRows) * panel.numColumns;
    const int below = panel.first + panel.numColumns;
    for (int i = panel.first; i < below; ++i) rows.append(i);
    const auto add = [&](int row) {
      if (row >= below && std::exchange(seen[row], p + 1) != p + 1) rows.append(row);
    };
    for (int i = panel.first; i < below; ++i) forEachBelow(i, [&](int row, double) { add(row); });
    for (const int row : handedOn[p]) add(row);
    std::vector<int>().swap(handedOn[p]);
    std::sort(rows.begin() + panel.rows + panel.numColumns, rows.end());
    panel.numRows = rows.size() - panel.rows;
    if (panel.parent >= 0) {
      std::vector<int>& up = handedOn[panel.parent];
      up.insert(up.end(), rows.begin() + panel.rows + panel.numColumns, rows.end());
    }
  }
  m_out.m_values.resize(numValues);
}

void SparseFactor::Factorization::assemble(const Panel& panel) {
  const int m = panel.numRows;
  m_front.assign(std::size_t(m) * m, 0);
  for (int i = 0; i < m; ++i) m_local[m_out.m_rows[panel.rows + i]] = i;
  for (int c = 0; c < panel.numColumns; ++c) {
    forEachBelow(panel.first + c, [&](int row, double value) {
      m_front[std::size_t(c) * m + m_local[row]] += value;
    });
  }
}

void SparseFactor::Factorization::addUpdates(int p) {
  const std::size_t m = m_out.m_panels[p].numRows;
  while (!m_pending.empty() && m_out.m_panels[m_pending.back().panel].parent == p) {
    const Panel& child = m_out.m_panels[m_pending.back().panel];
    const int n = child.numRows - child.numColumns;
    const int* rows = m_out.m_rows.data() + child.rows + child.numColumns;
    const double* update = &m_updates[m_pending.back().start];
    for (int c = 0; c < n; ++c, update += n) {
      double* column = &m_front[m_local[rows[c]] * m];
      for (int r = c; r < n; ++r) column[m_local[rows[r]]] += update[r];
    }
    m_updates.resize(m_pending.back().start);
    m_pending.pop_back();
  }
}

// y -= the sum of four columns times a factor each.
void subtractColumns(double* y, const double* x, std::size_t stride, const double factors[4],
                     int n) {
  using Four [[gnu::vector_size(32), gnu::aligned(8), gnu::may_alias]] = double;
  const double *x1 = x + stride, *x2 = x1 + stride, *x3 = x2 + stride;
  const double f0 = factors[0], f1 = factors[1], f2 = factors[2], f3 = factors[3];
  int i = 0;
  for (; i + 4 <= n; i += 4) {
    const auto at = [i](const double* p) { return *reinterpret_cast<const Four*>(p + i); };
    *reinterpret_cast<Four*>(y + i) =
        at(y) - ((at(x) * f0 + at(x1) * f1) + (at(x2) * f2 + at(x3) * f3));
  }
  for (; i < n; ++i) y[i] -= (x[i] * f0 + x1[i] * f1) + (x2[i] * f2 + x3[i] * f3);
}

bool SparseFactor::Factorization::factorFront(const Panel& panel) {
  const std::size_t m = panel.numRows;
  const int k = panel.numColumns;
  // Column c minus all earlier ones times their element in row c.
  const auto subtractEarlier = [&](int c, int numEarlier) {
    double* y = &m_front[c * m + c];
    int p = 0;
    for (; p + 4 <= numEarlier; p += 4) {
      const double* x = &m_front[p * m + c];
      const double factors[] = {x[0], x[m], x[2 * m], x[3 * m]};
      subtractColumns(y, x, m, factors, int(m) - c);
    }
    for (; p < numEarlier; ++p) {
      const double* x = &m_front[p * m + c];
      const double factor = x[0];
      for (int i = 0; i < int(m) - c; ++i) y[i] -= x[i] * factor;
    }
  };
  for (int c = 0; c < k; ++c) {
    double* column = &m_front[c * m];
    const double diagonal =
        m_a.getElement(m_out.m_order[panel.first + c], m_out.m_order[panel.first + c]);
    subtractEarlier(c, c);
    if (!(column[c] > kLeastPivot * diagonal)) return false;
    const double scale = 1 / std::sqrt(column[c]);
    for (std::size_t i = c; i < m; ++i) column[i] *= scale;
  }
  for (int c = k; c < int(m); ++c) subtractEarlier(c, k);
  return true;
}

void SparseFactor::Factorization::store(int p) {
  const Panel& panel = m_out.m_panels[p];
  const std::size_t m = panel.numRows, k = panel.numColumns, n = m - k;
  std::copy_n(m_front.begin(), m * k, m_out.m_values.begin() + panel.values);
  if (n == 0) return;
  m_pending.push_back({p, m_updates.size()});
  for (std::size_t c = k; c < m; ++c) {
    m_updates.insert(m_updates.end(), m_front.begin() + c * m + k, m_front.begin() + c * m + m);
  }
}

bool SparseFactor::Factorization::run() {
  m_out.m_order = orderFor(m_a);
  findPlaces();
  sortTree();
  findPanels();
  findRows();
  for (int p = 0; p < int(m_out.m_panels.size()); ++p) {
    assemble(m_out.m_panels[p]);
    addUpdates(p);
    if (!factorFront(m_out.m_panels[p])) return false;
    store(p);
  }
  return true;
}

bool SparseFactor::factorize(const SparseMatrix& a) {
  clear();
  const bool done = hasSymmetricPattern(a) && Factorization(a, *this).run();
  if (!done) clear();
  return done;
}

template <class Value>
void SparseFactor::solveInPlace(Value* b) const {
  Array<Value> x(size());
  for (int i = 0; i < size(); ++i) x[i] = b[m_order[i]];
  for (const Panel& panel : m_panels) {
    const int* rows = m_rows.data() + panel.rows;
    const double* column = m_values.data() + panel.values;
    for (int c = 0; c < panel.numColumns; ++c, column += panel.numRows) {
      const Value value = x[rows[c]] / column[c];
      x[rows[c]] = value;
      for (int i = c + 1; i < panel.numRows; ++i) x[rows[i]] -= value * column[i];
    }
  }
  for (auto panel = m_panels.rbegin(); panel != m_panels.rend(); ++panel) {
    const int* rows = m_rows.data() + panel->rows;
    for (int c = panel->numColumns; c-- > 0;) {
      const double* column = m_values.data() + panel->values + std::size_t(c) * panel->numRows;
      Value value = x[rows[c]];
      for (int i = c + 1; i < panel->numRows; ++i) value -= x[rows[i]] * column[i];
      x[rows[c]] = value / column[c];
    }
  }
  for (int i = 0; i < size(); ++i) b[m_order[i]] = x[i];
}

void SparseFactor::solve(NVector& b) const { solveInPlace(b.data()); }
void SparseFactor::solve(Array<krLinear::Vector>& b) const { solveInPlace(b.data()); }

unsigned long long SparseFactor::numBytesUsed() const {
  return (m_order.size() + m_rows.size()) * sizeof(int) + m_panels.size() * sizeof(Panel) +
         m_values.size() * sizeof(double);
}

}  // namespace krGeom
