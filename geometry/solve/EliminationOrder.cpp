#include "geometry/solve/EliminationOrder.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace krGeom {
namespace {

// Minimum degree: takes the vertex with the fewest neighbours out and makes these neighbours of
// each other, again and again. Such a clique is kept as one list, a front, named by the vertex that
// left it. Vertices with the same neighbours are merged and leave together. Degrees are bounds
// that are cheap to keep: the neighbours that two fronts share may count twice.
class MinimumDegree {
 public:
  MinimumDegree(const Array<int>& starts, const Array<int>& adjacent);
  Array<int> run();

 private:
  struct Vertex {
    int start, numFronts = 0, numVertices = 0;  // in m_lists: fronts it is in, other neighbours
    int weight = 1;                             // vertices merged into it, 0 when it has left
    int degree = 0;
    int next = -1, previous = -1;  // of the same degree
    int nextMember = -1, lastMember;
  };
  struct Front {
    std::vector<int> vertices;
    int weight = -1;  // of its vertices; -1 when it has none or has gone into another
    int outside = 0;  // weight of those that are not in the newest front
    int stamp = 0;    // when that was computed
  };

  void enlist(int i);
  void delist(int i);
  int takeNext();
  void gather(int pivot);
  void countOutside(int pivot);
  bool update(int i, int pivot);
  void mergeEqual();
  bool haveSameLists(const Vertex& a, const Vertex& b) const;
  void merge(int into, int i);

  int m_n;
  std::vector<int> m_lists;
  std::vector<Vertex> m_vertices;
  std::vector<Front> m_fronts;
  std::vector<int> m_firstOfDegree;
  int m_leastDegree = 0;
  int m_numLeft;
  std::vector<int> m_marks;
  int m_mark = 0;
  std::vector<int> m_kept;                       // scratch
  std::vector<std::pair<unsigned, int>> m_sums;  // of the lists of a front's vertices
  std::vector<int> m_last;                       // vertices with very many neighbours
};

MinimumDegree::MinimumDegree(const Array<int>& starts, const Array<int>& adjacent)
    : m_n(starts.size() - 1),
      m_lists(adjacent.begin(), adjacent.end()),
      m_vertices(m_n),
      m_fronts(m_n),
      m_firstOfDegree(m_n + 1, -1),
      m_numLeft(m_n),
      m_marks(m_n) {
  const double tooMany = std::max(16.0, 10 * std::sqrt(m_n));
  for (int i = 0; i < m_n; ++i) {
    Vertex& v = m_vertices[i];
    v.start = starts[i];
    v.lastMember = i;
    if (starts[i + 1] - starts[i] <= tooMany) continue;
    v.weight = 0;
    --m_numLeft;
    m_last.push_back(i);
  }
  for (int i = 0; i < m_n; ++i) {
    Vertex& v = m_vertices[i];
    if (v.weight == 0) continue;
    for (int k = starts[i]; k < starts[i + 1]; ++k) {
      if (m_vertices[adjacent[k]].weight) m_lists[v.start + v.numVertices++] = adjacent[k];
    }
    v.degree = v.numVertices;
    enlist(i);
  }
}

void MinimumDegree::enlist(int i) {
  Vertex& v = m_vertices[i];
  v.previous = -1;
  v.next = m_firstOfDegree[v.degree];
  if (v.next >= 0) m_vertices[v.next].previous = i;
  m_firstOfDegree[v.degree] = i;
  m_leastDegree = std::min(m_leastDegree, v.degree);
}

void MinimumDegree::delist(int i) {
  const Vertex& v = m_vertices[i];
  (v.previous < 0 ? m_firstOfDegree[v.degree] : m_vertices[v.previous].next) = v.next;
  if (v.next >= 0) m_vertices[v.next].previous = v.previous;
}

int MinimumDegree::takeNext() {
  while (m_firstOfDegree[m_leastDegree] < 0) ++m_leastDegree;
  const int i = m_firstOfDegree[m_leastDegree];
  delist(i);
  return i;
}

// Puts all neighbours of the pivot into its front. The fronts it was in go into that one.
void MinimumDegree::gather(int pivot) {
  const Vertex& p = m_vertices[pivot];
  Front& front = m_fronts[pivot];
  front.weight = 0;
  m_marks[pivot] = ++m_mark;
  const auto add = [&](int i) {
    if (m_vertices[i].weight == 0 || m_marks[i] == m_mark) return;
    m_marks[i] = m_mark;
    front.vertices.push_back(i);
    front.weight += m_vertices[i].weight;
    delist(i);
  };
  for (int k = 0; k < p.numVertices; ++k) add(m_lists[p.start + p.numFronts + k]);
  for (int k = 0; k < p.numFronts; ++k) {
    Front& old = m_fronts[m_lists[p.start + k]];
    if (old.weight < 0) continue;
    for (const int i : old.vertices) add(i);
    std::vector<int>().swap(old.vertices);
    old.weight = -1;
  }
}

// For every front that shares vertices with the new one.
void MinimumDegree::countOutside(int pivot) {
  for (const int i : m_fronts[pivot].vertices) {
    const Vertex& v = m_vertices[i];
    for (int k = 0; k < v.numFronts; ++k) {
      Front& other = m_fronts[m_lists[v.start + k]];
      if (other.weight < 0) continue;
      if (std::exchange(other.stamp, m_mark) != m_mark) other.outside = other.weight;
      other.outside -= v.weight;
    }
  }
}

// Takes what the new front covers out of the vertex's lists. False when nothing else is left: then
// it can leave with the pivot.
bool MinimumDegree::update(int i, int pivot) {
  Vertex& v = m_vertices[i];
  int degree = 0;
  unsigned sum = pivot;
  m_kept.clear();
  m_kept.push_back(pivot);
  const auto keep = [&](int index, int weight) {
    m_kept.push_back(index);
    sum += index;
    degree += weight;
  };
  for (int k = 0; k < v.numFronts; ++k) {
    const int f = m_lists[v.start + k];
    if (m_fronts[f].weight < 0) continue;
    if (m_fronts[f].outside > 0)
      keep(f, m_fronts[f].outside);
    else
      m_fronts[f].weight = -1;  // it lies in the new one
  }
  const int numFronts = int(m_kept.size());
  for (int k = 0; k < v.numVertices; ++k) {
    const int j = m_lists[v.start + v.numFronts + k];
    if (m_vertices[j].weight && m_marks[j] != m_mark) keep(j, m_vertices[j].weight);
  }
  if (m_kept.size() == 1) return false;
  // At least one entry went for the one that came.
  std::copy(m_kept.begin(), m_kept.end(), m_lists.begin() + v.start);
  v.numFronts = numFronts;
  v.numVertices = int(m_kept.size()) - numFronts;
  v.degree = std::min(v.degree, degree);  // still without the new front
  m_sums.emplace_back(sum, i);
  return true;
}

void MinimumDegree::merge(int into, int i) {
  Vertex &a = m_vertices[into], &b = m_vertices[i];
  a.weight += std::exchange(b.weight, 0);
  m_vertices[a.lastMember].nextMember = i;
  a.lastMember = b.lastMember;
}

bool MinimumDegree::haveSameLists(const Vertex& a, const Vertex& b) const {
  if (a.numFronts != b.numFronts || a.numVertices != b.numVertices) return false;
  const int *listA = &m_lists[a.start], *listB = &m_lists[b.start];
  const int size = a.numFronts + a.numVertices;
  return std::is_permutation(listA, listA + size, listB);
}

void MinimumDegree::mergeEqual() {
  std::sort(m_sums.begin(), m_sums.end());
  for (std::size_t a = 0; a < m_sums.size(); ++a) {
    const int i = m_sums[a].second;
    if (m_vertices[i].weight == 0) continue;
    for (std::size_t b = a + 1; b < m_sums.size() && m_sums[b].first == m_sums[a].first; ++b) {
      const int j = m_sums[b].second;
      if (m_vertices[j].weight && haveSameLists(m_vertices[i], m_vertices[j])) merge(i, j);
    }
  }
}

Array<int> MinimumDegree::run() {
  Array<int> order(m_n);
  int numOrdered = 0;
  while (m_numLeft > 0) {
    const int pivot = takeNext();
    gather(pivot);
    countOutside(pivot);
    Front& front = m_fronts[pivot];
    m_sums.clear();
    for (const int i : front.vertices) {
      if (update(i, pivot)) continue;
      front.weight -= m_vertices[i].weight;
      merge(pivot, i);
    }
    mergeEqual();
    m_numLeft -= std::exchange(m_vertices[pivot].weight, 0);
    for (int i = pivot; i >= 0; i = m_vertices[i].nextMember) order[numOrdered++] = i;

    std::erase_if(front.vertices, [&](int i) { return m_vertices[i].weight == 0; });
    for (const int i : front.vertices) {
      Vertex& v = m_vertices[i];
      v.degree = std::min(v.degree + front.weight, m_numLeft) - v.weight;
      enlist(i);
    }
    if (front.vertices.empty()) front.weight = -1;
  }
  std::copy(m_last.begin(), m_last.end(), order.begin() + numOrdered);
  return order;
}

}  // namespace

Array<int> eliminationOrder(const Array<int>& starts, const Array<int>& adjacent) {
  return starts.size() < 2 ? Array<int>() : MinimumDegree(starts, adjacent).run();
}

}  // namespace krGeom
