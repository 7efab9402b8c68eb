#include "geometry/topo/HoleRings.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Normal;
using krLinear::Vector;

class RingFinder {
 public:
  RingFinder(const CompactMesh& mesh, const MeshAdjTris& adjacency)
      : m_mesh(mesh), m_adjacency(adjacency), m_isUnsettled(mesh.getNumVertices()) {}

  void add(const int* begin, const int* end) {
    const int first = int(m_steps.size()), last = first + int(end - begin) - 1;
    for (const int* v = begin; v != end; ++v) {
      const int step = int(m_steps.size());
      m_steps.push_back({*v, step == first ? last : step - 1, step == last ? first : step + 1});
    }
  }

  // Finds how the rings go on at vertices that they pass several times, if no other boundary passes
  // there.
  void crossOver(const MeshBoundaries& boundaries) {
    Array<int> numPasses(m_mesh.getNumVertices());
    for (int b = 0; b < boundaries.size(); ++b) {
      std::for_each(boundaries.getStart(b), boundaries.getEnd(b), [&](int v) { ++numPasses[v]; });
    }
    std::vector<std::pair<int, int>> shared;  // vertex and step
    for (int step = 0; step < int(m_steps.size()); ++step) {
      if (numPasses[m_steps[step].vertex] > 1) shared.emplace_back(m_steps[step].vertex, step);
    }
    std::ranges::sort(shared);
    for (auto first = shared.begin(), last = first; first != shared.end(); first = last) {
      while (last != shared.end() && last->first == first->first) ++last;
      m_isUnsettled.setBit(first->first);
      if (last - first == numPasses[first->first]) crossOver({first, last});
    }
  }

  // A ring that comes back to a vertex where it was not to be seen how it goes on becomes two.
  kr::vector<kr::vector<int>> getRings() const {
    kr::vector<kr::vector<int>> rings;
    std::vector<bool> isDone(m_steps.size());
    for (int first = 0; first < int(m_steps.size()); ++first) {
      kr::vector<int> ring;
      for (int step = first; !isDone[step]; step = m_steps[step].next) {
        isDone[step] = true;
        const int v = m_steps[step].vertex;
        if (m_isUnsettled.isBitSet(v)) cutBefore(ring, v, rings);
        ring.append(v);
      }
      if (!ring.isEmpty()) rings.append(ring);
    }
    return rings;
  }

 private:
  struct Step {
    int vertex, previous, next;  // the latter are steps
  };
  struct Ray {  // an edge of a rim that leaves or reaches a vertex
    double angle;
    int step;
    bool isLeaving;
  };

  // If the ring has been at the vertex, what came since is a ring of its own.
  static void cutBefore(kr::vector<int>& ring, int v, kr::vector<kr::vector<int>>& rings) {
    const auto last = std::find(ring.begin(), ring.end(), v);
    if (last == ring.end()) return;
    rings.append(kr::vector<int>());
    for (auto passed = last; passed != ring.end(); ++passed) rings.back().append(*passed);
    ring.setSize(int(last - ring.begin()));
  }

  // The surface lies to the left of its boundaries, and a hole to the right. So counterclockwise, a
  // ray that reaches the vertex is followed by the one on which the hole's rim leaves it.
  void crossOver(const std::vector<std::pair<int, int>>& passes) {
    const int v = passes[0].first;
    Normal normal;
    if (!isSheetAround(v, normal)) return;
    const Vector x = normal.orthogonalVector().normalized(), y = cross(normal, x);
    const auto angleTo = [&](int step) {
      const Vector way = at(m_steps[step].vertex) - at(v);
      return std::atan2(way * y, way * x);
    };
    std::vector<Ray> rays;
    for (const auto& [vertex, step] : passes) {
      rays.push_back({angleTo(m_steps[step].next), step, true});
      rays.push_back({angleTo(m_steps[step].previous), m_steps[step].previous, false});
    }
    std::ranges::sort(rays, {}, &Ray::angle);
    const int n = int(rays.size());
    for (int i = 0; i < n; ++i) {
      if (rays[i].isLeaving == rays[(i + 1) % n].isLeaving) return;  // they lie over each other
    }
    for (int i = 0; i < n; ++i) {
      if (!rays[i].isLeaving) m_steps[rays[i].step].next = rays[(i + 1) % n].step;
    }
    m_isUnsettled.clearBit(v);
  }

  // Whether all triangles around the vertex face to one side, which bodies that touch don't.
  bool isSheetAround(int v, Normal& normal) const {
    Vector sum;
    std::vector<Vector> areas;
    for (int i = 0; i < m_adjacency.numTris(v); ++i) {
      const auto [a, b, c] = m_mesh.getTriangles()[m_adjacency.triIndices(v)[i]].vertices;
      areas.push_back(cross(at(b) - at(a), at(c) - at(a)));
      sum += areas.back();
    }
    normal = Normal(sum);
    return normal.isValid() &&
           std::ranges::all_of(areas, [&](const Vector& area) { return area * normal >= 0; });
  }

  krLinear::Point at(int v) const { return m_mesh.getVertices()[v].asPoint(); }

  const CompactMesh& m_mesh;
  const MeshAdjTris& m_adjacency;
  std::vector<Step> m_steps;
  BitVector m_isUnsettled;  // vertices with several steps at which the rims stay as they were
};

}  // namespace

kr::vector<kr::vector<int>> findHoleRings(const CompactMesh& mesh, const MeshAdjTris& adjacency,
                                          const MeshBoundaries& boundaries,
                                          const kr::list<int>& loops) {
  RingFinder finder(mesh, adjacency);
  std::vector<bool> isAdded(boundaries.size());
  BitVector isOnRim(mesh.getNumVertices());
  const auto add = [&](int loop) {
    isAdded[loop] = true;
    finder.add(boundaries.getStart(loop), boundaries.getEnd(loop));
  };
  for (const int loop : loops) {
    if (loop < 0 || loop >= boundaries.size() || isAdded[loop]) continue;
    add(loop);
    std::for_each(boundaries.getStart(loop), boundaries.getEnd(loop),
                  [&](int v) { isOnRim.setBit(v); });
  }
  for (int loop = 0; loop < boundaries.size(); ++loop) {
    const bool hangs = std::all_of(boundaries.getStart(loop), boundaries.getEnd(loop),
                                   [&](int v) { return isOnRim.isBitSet(v); });
    if (hangs && !isAdded[loop]) add(loop);
  }
  finder.crossOver(boundaries);
  return finder.getRings();
}

}  // namespace krGeom
