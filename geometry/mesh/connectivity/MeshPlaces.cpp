/*
 * Finds vertices that lie at the same point and decides which of them are one vertex of the
 * surface. MeshPlaces maps each vertex to the first one at its position. With that, MeshSeams
 * looks beyond an edge for a triangle that has the same two positions but other vertices, and
 * pairs the sides by direction if there are several. Its join unites the vertices along such
 * seams, then takes some apart again where triangles without area would pinch the surface
 * together. The adjacency over places is built only if places are shared, so the methods check
 * that first.
 */
#include "geometry/mesh/connectivity/MeshPlaces.h"

#include <algorithm>
#include <array>
#include <bit>
#include <map>
#include <numeric>
#include <vector>

#include "geometry/mesh/connectivity/EdgeSides.h"
#include "geometry/mesh/connectivity/FanFinder.h"
#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/elements/JoinedSets.h"
#include "geometry/mesh/elements/TriangleEdges.h"

namespace krGeom {
namespace {

// -0 lies where 0 does.
unsigned bitsOf(float x) { return std::bit_cast<unsigned>(x + 0.0f); }

std::uint64_t hashOf(const MeshVertex& p) {
  constexpr std::uint64_t kFactor = 0x9e3779b97f4a7c15;  // spreads all bits to the highest ones
  return ((bitsOf(p.x) * kFactor + bitsOf(p.y)) * kFactor + bitsOf(p.z)) * kFactor;
}

}  // namespace

// A table of vertices finds each place in constant time.
MeshPlaces::MeshPlaces(const CompactMesh& mesh) : m_first(mesh.getNumVertices()) {
  const int n = mesh.getNumVertices();
  const MeshVertex* vertices = mesh.getVertices();
  // The table is the smallest power of two above n + n / 2: 16 slots for 10 vertices, 32 for 11.
  // It thus has free slots at all times, and the search below comes to an end.
  const int numBits = std::bit_width(unsigned(n) + n / 2);
  Array<int> table(1 << numBits);  // counted from 1
  for (int v = 0; v < n; ++v) {
    m_first[v] = v;
    if (!(vertices[v] == vertices[v])) continue;  // not a number: nowhere
    // The slot comes from the highest bits of the hash, where the factor has mixed most. With no
    // vertices the shift would be by 64, but then the loop does not run.
    unsigned slot = hashOf(vertices[v]) >> (64 - numBits);
    while (table[slot] && !(vertices[table[slot] - 1] == vertices[v])) {
      slot = (slot + 1) & (table.size() - 1);
    }
    // Vertices come in ascending order, so the entry found is the lowest number at this position.
    if (table[slot])
      m_first[v] = table[slot] - 1, m_areShared = true;
    else
      table[slot] = v + 1;
  }
}

// Carries the places over to new vertex numbers, where a negative one means that the vertex is
// gone. If the first vertex of a place is gone, the next survivor takes its role: places 0, 1, 0
// without vertex 0 become 0, 1, as the old vertex 2 is now 1 and stands for itself.
void MeshPlaces::renumber(const Remap& vertices) {
  const Array<int> before = m_first;
  Array<int> now(before.size());  // of each place that was, counted from 1
  m_first.resize(vertices.getRangeSize());
  for (int v = 0; v < before.size(); ++v) {
    if (vertices(v) < 0) continue;
    int& first = now[before[v]];
    if (first == 0) first = vertices(v) + 1;
    m_first[vertices(v)] = first - 1;
  }
}

// Without channels there are no seams, so nobody will ask for the places.
MeshSeams::MeshSeams(const CompactMesh& mesh, Kind kind)
    : m_mesh(mesh),
      m_channels(mesh),
      m_kind(kind),
      m_places(kind == kSeams && m_channels.isEmpty() ? MeshPlaces() : MeshPlaces(mesh)) {
  if (m_places.areShared()) meshAdjTris(meshJoinPlaces(mesh, m_places), m_trianglesAt);
}

// True also for a triangle of three different vertices if two of them lie at one point. Without
// shared places the corners are used directly, as the places may be a default object without
// entries.
bool MeshSeams::isCollapsed(int triangle) const {
  const MeshTriangle& corners = m_mesh.getTriangles()[triangle];
  return repeatsVertex(m_places.areShared() ? m_places(corners) : corners);
}

// Returns the triangle beyond an edge if only positions connect it to this one. The result is
// empty at a border, and also where an ordinary neighbour has the same two vertices.
MeshSeams::Side MeshSeams::across(int triangle, int corner) const {
  if (!m_places.areShared() || isCollapsed(triangle)) return {};
  const MeshTriangle* triangles = m_mesh.getTriangles();
  const int a = triangles[triangle][corner], b = triangles[triangle][nextCorner(corner)];
  // A triangle on the edge is listed at both its ends, so going through one list is enough.
  const int from = m_places(a), to = m_places(b), pivot = quietEnd(m_trianglesAt, from, to);
  const int* tris = m_trianglesAt.triIndices(pivot);
  const int numTris = m_trianglesAt.numTris(pivot);
  bool isBesideCollapsed = false;
  for (int i = 0; i < numTris; ++i) {
    if (tris[i] == triangle || findEdge(triangles[tris[i]], a, b) < 0) continue;
    if (!isCollapsed(tris[i])) return {};
    // Vertices shared with a triangle without area do not close the edge. They do keep it from
    // counting as a cut further down.
    isBesideCollapsed = true;
  }
  Side found;
  for (int i = 0; i < numTris; ++i) {
    const MeshTriangle corners = m_places(triangles[tris[i]]);
    const int edge = findEdge(corners, from, to);
    if (tris[i] == triangle || edge < 0 || repeatsVertex(corners)) continue;
    // A second match means that more than two triangles meet here, and the first one found would
    // be arbitrary.
    if (found.triangle >= 0) {
      found = choose(triangle, corner, pivot);
      break;
    }
    found = {tris[i], edge, corners[edge] == from};
  }
  if (found.triangle < 0 || m_kind == kSeamsAndCuts || isBesideCollapsed) return found;
  // When the triangles run against each other, a lies at d and b at c; when they run the same way,
  // a lies at c. If all channels agree at both ends, nothing explains the doubled vertices, and
  // the edge counts as a cut.
  const int c = triangles[found.triangle][found.corner];
  const int d = triangles[found.triangle][nextCorner(found.corner)];
  const bool isCut = m_channels.agree(a, found.runsSameWay ? c : d) &&
                     m_channels.agree(b, found.runsSameWay ? d : c);
  return isCut ? Side() : found;
}

// Chooses among several sides beyond an edge. Those whose vertices others have as well belong to
// these.
MeshSeams::Side MeshSeams::choose(int triangle, int corner, int pivot) const {
  struct Candidate {
    std::pair<int, int> vertices;
    Side side;
  };
  const MeshTriangle own = m_places(m_mesh.getTriangles()[triangle]);
  // The direction goes from the lower place to the higher, whichever triangle asks. Until the end,
  // runsSameWay is relative to this direction and not to the asking triangle.
  const auto [from, to] = std::minmax({own[corner], own[nextCorner(corner)]});
  std::vector<Candidate> candidates;
  for (int i = 0; i < m_trianglesAt.numTris(pivot); ++i) {
    const int t = m_trianglesAt.triIndices(pivot)[i];
    const MeshTriangle& vertices = m_mesh.getTriangles()[t];
    const MeshTriangle corners = m_places(vertices);
    const int edge = findEdge(corners, from, to);
    if (edge < 0 || repeatsVertex(corners)) continue;
    candidates.push_back({std::minmax({vertices[edge], vertices[nextCorner(edge)]}),
                          {t, edge, corners[edge] == from}});
  }
  std::ranges::stable_sort(candidates, {}, &Candidate::vertices);
  const auto at = [&](int place) { return m_mesh.getVertices()[place].asPoint(); };
  std::vector<EdgeSide> sides;
  std::vector<Side> open;
  for (std::size_t i = 0; i < candidates.size(); ++i) {
    const auto& [vertices, side] = candidates[i];
    // Sorting has put equal vertex pairs side by side. Of the pairs (1, 2), (1, 2), (5, 6), (7, 8)
    // the first two belong together already, and only the others look for partners.
    if ((i > 0 && candidates[i - 1].vertices == vertices) ||
        (i + 1 < candidates.size() && candidates[i + 1].vertices == vertices)) {
      continue;
    }
    const int opposite = m_mesh.getTriangles()[side.triangle][previousCorner(side.corner)];
    sides.push_back({at(opposite) - at(from), side.runsSameWay});
    open.push_back(side);
  }
  const std::vector<int> partners = pairEdgeSides(at(to) - at(from), sides);
  // The asking triangle is sure to be in the list: across has returned earlier if another triangle
  // with area uses the same two vertices.
  const auto self = std::ranges::find(open, triangle, &Side::triangle) - open.begin();
  if (partners[self] < 0) return {};
  Side found = open[partners[self]];
  // Turns the direction back into one relative to the asking triangle: two sides that agree with
  // the edge, or two that oppose it, run the same way.
  found.runsSameWay = found.runsSameWay == open[self].runsSameWay;
  found.isOneOfSeveral = open.size() > 2;
  return found;
}

MeshPlaces MeshSeams::join() const {
  MeshPlaces joined;
  Array<int>& first = joined.m_first;
  first.resize(m_mesh.getNumVertices());
  std::iota(first.begin(), first.end(), 0);
  if (!m_places.areShared()) return joined;
  JoinedSets sets;
  const MeshTriangle* triangles = m_mesh.getTriangles();
  bool areCollapsed = false;
  for (int t = 0; t < m_mesh.getNumTriangles(); ++t) {
    const bool isJoining = isCollapsed(t);
    areCollapsed |= isJoining;
    for (int i = 0; i < 3; ++i) {
      const int a = triangles[t][i], b = triangles[t][nextCorner(i)];
      // across gives nothing for a triangle without area, so its coinciding corners are united
      // here. Otherwise the surfaces on its two sides would stay apart.
      if (isJoining && m_places(a) == m_places(b)) sets.join(a, b);
      const Side beyond = across(t, i);
      if (beyond.triangle < 0) continue;
      const int c = triangles[beyond.triangle][beyond.corner];
      const int d = triangles[beyond.triangle][nextCorner(beyond.corner)];
      sets.join(a, beyond.runsSameWay ? c : d);
      sets.join(b, beyond.runsSameWay ? d : c);
    }
  }
  for (int v = 0; v < first.size(); ++v) {
    first[v] = sets.find(v);
    joined.m_areShared |= first[v] != v;
  }
  // Taking one neck apart can uncover another, so this goes on until a pass changes nothing.
  while (areCollapsed && separateNecks(joined)) {
  }
  return joined;
}

// Where a neck of the surface has shrunk to a line, vertices at one end of it stay apart, with the
// triangles without area between them: as one, they would join the neck's sides at an edge of four
// triangles. Returns whether there were any, as others may then lie on such an edge.
bool MeshSeams::separateNecks(MeshPlaces& joined) const {
  const int numVertices = m_mesh.getNumVertices();
  Array<MeshTriangle> triangles;
  BitVector isJoined(numVertices);
  for (int t = 0; t < m_mesh.getNumTriangles(); ++t) {
    const MeshTriangle& own = m_mesh.getTriangles()[t];
    const MeshTriangle corners = joined(own);
    if (!repeatsVertex(corners)) triangles.append(corners);
    for (int i = 0; i < 3; ++i) {
      const int next = nextCorner(i);
      // Marks the vertices in which different ones were drawn together by a triangle without area.
      // No others can become necks.
      if (corners[i] == corners[next] && own[i] != own[next]) isJoined.setBit(corners[i]);
    }
  }
  CompactMesh surface(numVertices, m_mesh.getVertices(), nullptr, nullptr, nullptr);
  surface.copyTriangles(triangles.size(), triangles.data());
  MeshAdjTris adjacency;
  meshAdjTris(surface, adjacency);
  FanFinder fans(surface, adjacency);
  BitVector isNeck(numVertices);
  for (int v = 0; v < numVertices; ++v) {
    if (isJoined.isBitSet(v) && adjacency.numTris(v) > 0 && fans.find(v) == 0) isNeck.setBit(v);
  }
  if (isNeck.numSet() == 0) return false;
  // The copy keeps the old groups readable while the loop overwrites them, and shows at the end
  // whether anything has changed.
  const MeshPlaces before = joined;
  for (int v = 0; v < numVertices; ++v) {
    if (isNeck.isBitSet(before(v))) joined.m_first[v] = v;
  }
  closeNecks(isNeck, before, joined);
  return !std::ranges::equal(joined.m_first, before.m_first);
}

// Joins the seams again that end at a neck and were opened there: where there was one edge, there
// now are two of one triangle each, which run against each other.
void MeshSeams::closeNecks(const BitVector& isNeck, const MeshPlaces& before,
                           MeshPlaces& joined) const {
  std::map<std::array<int, 4>, bool> open;  // the places before, and the vertices now: if turned
  for (int t = 0; t < m_mesh.getNumTriangles(); ++t) {
    const MeshTriangle corners = joined(m_mesh.getTriangles()[t]);
    for (int i = 0; i < 3 && !repeatsVertex(corners); ++i) {
      int a = corners[i], b = corners[nextCorner(i)];
      if (!isNeck.isBitSet(before(a)) && !isNeck.isBitSet(before(b))) continue;
      const bool isTurned = before(a) > before(b);
      if (isTurned) std::swap(a, b);
      const auto [edge, isNew] = open.insert({{before(a), before(b), a, b}, isTurned});
      // The second triangle on an edge removes it, so that edges with a single triangle remain.
      if (!isNew) open.erase(edge);
    }
  }
  JoinedSets sets;
  // The map is sorted by the old places first, which puts the two halves of an opened edge next to
  // each other. For instance, {3, 8, 3, 8} and a turned {3, 8, 5, 9} join 3 with 5 and 8 with 9.
  for (auto next = open.begin(); next != open.end();) {
    const auto& [edge, isTurned] = *next;
    if (++next == open.end()) break;
    const auto& [other, isOtherTurned] = *next;
    if (edge[0] != other[0] || edge[1] != other[1] || isTurned == isOtherTurned) continue;
    sets.join(edge[2], other[2]);
    sets.join(edge[3], other[3]);
    // Steps over the partner, so that it is not joined a second time.
    ++next;
  }
  // Goes through the current representatives and not the vertices, so groups away from the necks
  // stay whole.
  for (int& first : joined.m_first) first = sets.find(first);
}

// Vertices and triangles keep their numbers, so results for the joined mesh can be used with the
// original. Vertices that are not the first of their place remain without triangles, and collapsed
// triangles remain with repeated corners.
CompactMesh meshJoinPlaces(const CompactMesh& mesh, const MeshPlaces& places) {
  CompactMesh joined(mesh.getNumVertices(), mesh.getVertices(), nullptr, nullptr, nullptr);
  joined.copyTriangles(mesh.getNumTriangles(), mesh.getTriangles());
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    joined.getTriangles()[t] = places(mesh.getTriangles()[t]);
  }
  return joined;
}

}  // namespace krGeom
