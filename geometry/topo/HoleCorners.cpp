#include "geometry/topo/HoleCorners.h"

#include <algorithm>
#include <set>
#include <span>
#include <vector>

#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/elements/JoinedSets.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

class CornerFinder {
 public:
  CornerFinder(const CompactMesh& mesh, const MeshPlaces& places, const MeshAdjVertices& neighbours,
               const MeshBoundaries& boundaries)
      : m_mesh(mesh),
        m_places(places),
        m_neighbours(neighbours),
        m_boundaries(boundaries),
        m_channels(mesh),
        m_numTouches(boundaries.size()) {}

  JoinedSets find(const kr::list<int>& loops) {
    for (const int loop : std::set<int>(loops.begin(), loops.end())) {
      if (loop < 0 || loop >= m_boundaries.size()) continue;
      std::for_each(m_boundaries.getStart(loop), m_boundaries.getEnd(loop), [&](int v) {
        m_passes.push_back({m_places(v), loop, v});
      });
    }
    std::ranges::stable_sort(m_passes, {}, &Pass::place);
    forEachPlace([&](std::span<const Pass> here) { countTouches(here); });
    JoinedSets corners;
    forEachPlace([&](std::span<const Pass> here) { join(here, corners); });
    return corners;
  }

 private:
  struct Pass {  // of a loop
    int place, loop, vertex;
  };

  template <class Visit>
  void forEachPlace(const Visit& visit) const {
    for (auto first = m_passes.begin(), last = first; first != m_passes.end(); first = last) {
      while (last != m_passes.end() && last->place == first->place) ++last;
      if (last - first > 1) visit(std::span(first, last));
    }
  }

  void countTouches(std::span<const Pass> here) {
    for (const Pass& pass : here) {
      m_numTouches[pass.loop] +=
          std::ranges::any_of(here, [&](const Pass& other) { return touch(pass, other); });
    }
  }

  void join(std::span<const Pass> here, JoinedSets& corners) const {
    std::vector<Pass> one;  // those that become one
    for (const Pass& pass : here) {
      const auto isApart = [&](const Pass& other) { return !areOne(pass, other); };
      if (std::ranges::any_of(one, isApart)) continue;
      one.push_back(pass);
      corners.join(one[0].vertex, pass.vertex);
    }
  }

  bool areOne(const Pass& a, const Pass& b) const {
    if (!m_channels.agree(a.vertex, b.vertex)) return false;
    if (a.loop == b.loop) return !haveCommonNeighbour(a.vertex, b.vertex);
    return (hangs(a.loop) || hangs(b.loop)) && touch(a, b);
  }

  // Whether two loops touch in a corner, and don't run there as the sides of a cut do.
  bool touch(const Pass& a, const Pass& b) const {
    return a.loop != b.loop && !runBesideEachOther(a.vertex, b.vertex);
  }

  // Whether most corners on the rim touch others: the piece hangs in a hole by them. Pieces that
  // touch otherwise have holes of their own.
  bool hangs(int loop) const { return 2 * m_numTouches[loop] > m_boundaries.getLength(loop); }

  // Whether the two vertices have a neighbour in common, as where layers meet or at a slit: as one
  // vertex they would join its edges, too.
  bool haveCommonNeighbour(int v, int w) const {
    return areAnyNeighbours(v, w, [&](int a, int b) { return m_places(a) == m_places(b); });
  }

  // Whether edges of the two vertices run beside each other as the sides of a cut do, also if these
  // have other corners.
  bool runBesideEachOther(int v, int w) const {
    constexpr double kNarrowest = 0.1;  // some six degrees
    return areAnyNeighbours(v, w, [&](int a, int b) {
      const krLinear::Vector edge = at(a) - at(v), other = at(b) - at(w);
      const double along = edge * other;
      return along > 0 && cross(edge, other).length() <= kNarrowest * along;
    });
  }

  template <class Test>
  bool areAnyNeighbours(int v, int w, const Test& test) const {
    for (int i = 0; i < m_neighbours.numVertices(v); ++i) {
      for (int k = 0; k < m_neighbours.numVertices(w); ++k) {
        if (test(m_neighbours.vertexIndices(v)[i], m_neighbours.vertexIndices(w)[k])) return true;
      }
    }
    return false;
  }

  krLinear::Point at(int v) const { return m_mesh.getVertices()[v].asPoint(); }

  const CompactMesh& m_mesh;
  const MeshPlaces& m_places;
  const MeshAdjVertices& m_neighbours;
  const MeshBoundaries& m_boundaries;
  const VertexChannels m_channels;
  std::vector<Pass> m_passes;     // by place
  std::vector<int> m_numTouches;  // of each loop with others
};

}  // namespace

int findHoleCorners(const CompactMesh& mesh, const MeshAdjVertices& neighbours,
                    const MeshBoundaries& boundaries, const kr::list<int>& loops, Remap& joined) {
  const MeshPlaces places(mesh);
  if (!places.areShared()) return 0;
  JoinedSets corners = CornerFinder(mesh, places, neighbours, boundaries).find(loops);
  int numJoined = 0;
  joined.resize(mesh.getNumVertices(), mesh.getNumVertices());
  for (int v = 0; v < mesh.getNumVertices(); ++v) {
    const int first = corners.find(v);
    joined.set(v, first == v ? v - numJoined : joined(first));
    numJoined += first != v;
  }
  joined.setRangeSize(mesh.getNumVertices() - numJoined);
  return numJoined;
}

}  // namespace krGeom
