#include "geometry/mesh/repair/MeshStitch.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <numeric>
#include <span>
#include <tuple>
#include <vector>

#include "geometry/mesh/editing/MeshNormals.h"
#include "geometry/mesh/editing/MeshWinding.h"
#include "geometry/mesh/elements/JoinedSets.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/queries/MeshSelect.h"
#include "geometry/mesh/repair/BoundarySeams.h"
#include "geometry/topo/MeshModifyRep.h"
#include "geometry/topo/MeshStitchSeam.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Point;
using krLinear::Vector;
using Partners = std::vector<std::pair<BoundaryPlace, BoundaryPlace>>;

// The mesh's selections stay.
void turn(CompactMesh& mesh, BitVector& triangles) {
  triangles.swap(mesh.getSelectedTriangles());
  meshReverseSelectedWinding(mesh);
  triangles.swap(mesh.getSelectedTriangles());
}

BitVector verticesOf(const CompactMesh& mesh, const MeshBoundaries& boundaries,
                     const Array<int>& selected) {
  BitVector vertices(mesh.getNumVertices());
  for (const int b : selected) {
    std::for_each(boundaries.getStart(b), boundaries.getEnd(b), [&](int v) { vertices.setBit(v); });
  }
  return vertices;
}

Array<int> boundariesOf(const MeshBoundaries& boundaries, const BitVector& vertices) {
  Array<int> selected;
  for (int b = 0; b < boundaries.size(); ++b) {
    const auto isSelected = [&](int v) { return vertices.isBitSet(v); };
    if (std::all_of(boundaries.getStart(b), boundaries.getEnd(b), isSelected)) selected.append(b);
  }
  return selected;
}

// Brings partners together in a half-edge mesh of the surroundings: edges are cut where they have
// one, all that belong together move to one point, and edges that then lie on each other are
// joined.
class Stitcher {
 public:
  // Around the vertices of the selected boundaries.
  Stitcher(CompactMesh& mesh, const MeshAdjTris& adjacency, const MeshBoundaries& boundaries,
           const BitVector& selected)
      : m_target(mesh), m_boundaries(boundaries) {
    BitVector triangles, vertices = selected;
    MeshSelect select(mesh, adjacency, triangles, vertices);
    for (int ring = 0; ring < 2; ++ring) {
      select.selectAllTrianglesFromVertices();
      select.selectVerticesFromTriangles();
    }
    m_editor = std::make_unique<MeshModifyRep>(mesh, triangles, vertices, adjacency);
    m_mesh = &m_editor->extract();
    for (int v = 0; v < selected.size(); ++v) {
      if (selected.isBitSet(v)) m_rim.insert(m_editor->getTopoMeshVertex(v));
    }
  }

  // False when nothing was joined. The mesh stays as it is until merge().
  bool stitch(const Partners& partners, double tolerance) {
    group(partners);
    readChannels();
    moveToMiddles();
    deleteFlatTriangles();
    deleteFoldedTriangles(tolerance);
    joinEdges();
    if (deleteSliversInSlits(tolerance)) joinEdges();
    return m_isStitched;
  }

  // Tells which vertices the selected boundaries can have now, and which lie on seams.
  std::pair<BitVector, BitVector> merge() {
    for (const TopoMeshVertex v : m_rim) {  // whose triangles are all gone
      if (v.edge()) continue;
      m_editor->removeVertex(v);
      m_mesh->deleteVertex(v);
    }
    Array<int> vertexMap;
    ArrayMap<TopoMeshVertex, int> indexOf(-1);
    m_editor->merge(vertexMap, &indexOf);
    BitVector vertices(m_target.getNumVertices()), onSeams(m_target.getNumVertices());
    for (const TopoMeshVertex v : m_rim) {
      if (const int index = indexOf.get(v); index >= 0) vertices.setBit(index);
    }
    for (const TopoMeshVertex v : m_members) {
      if (const int index = indexOf.get(v); index >= 0) onSeams.setBit(index);
    }
    return {vertices, onSeams};
  }

 private:
  int groupOf(TopoMeshVertex v) { return m_groups.find(int(v.hash())); }

  // ---- Partners

  void group(const Partners& partners) {
    std::vector<const BoundaryPlace*> places;
    for (const auto& [place, other] : partners) places.insert(places.end(), {&place, &other});
    const std::vector<TopoMeshVertex> vertices = findVertices(places);
    for (std::size_t i = 0; i < vertices.size(); i += 2) {
      m_groups.join(int(vertices[i].hash()), int(vertices[i + 1].hash()));
    }
    m_members = vertices;
    std::ranges::sort(m_members, {},
                      [&](TopoMeshVertex v) { return std::pair(groupOf(v), v.hash()); });
    m_members.erase(std::unique(m_members.begin(), m_members.end()), m_members.end());
    for (const TopoMeshVertex v : m_members) m_rim.insert(v);
  }

  // Cuts each edge from its start on where it has places of its own.
  std::vector<TopoMeshVertex> findVertices(const std::vector<const BoundaryPlace*>& places) {
    std::vector<int> order(places.size());
    std::iota(order.begin(), order.end(), 0);
    std::ranges::sort(order, {}, [&](int i) {
      return std::tuple(places[i]->boundary, places[i]->k, places[i]->t);
    });
    std::vector<TopoMeshVertex> vertices(places.size());
    BoundaryPlace last{-1, -1, 0};
    TopoMeshVertex vertex;
    for (const int i : order) {
      const auto& [boundary, k, t] = *places[i];
      if (boundary != last.boundary || k != last.k) {
        last = {boundary, k, 0};
        vertex = vertexAt(boundary, k);
      }
      if (t > last.t) {
        vertex = cut(vertex, vertexAt(boundary, k + 1), (t - last.t) / (1 - last.t));
        last.t = t;
      }
      vertices[i] = vertex;
    }
    return vertices;
  }

  TopoMeshVertex vertexAt(int boundary, int k) const {
    return m_editor->getTopoMeshVertex(
        m_boundaries.getStart(boundary)[k % m_boundaries.getLength(boundary)]);
  }

  TopoMeshVertex cut(TopoMeshVertex from, TopoMeshVertex to, double t) {
    const TopoMeshEdge e = TopoMesh::findEdge(from, to);
    if (!e || e.twin()) return from;
    return splitBoundaryEdge(*m_mesh, e, from.point() + (to.point() - from.point()) * t);
  }

  void moveToMiddles() {
    for (auto first = m_members.begin(); first != m_members.end();) {
      const int group = groupOf(*first);
      const auto last = std::find_if(first, m_members.end(),
                                     [&](TopoMeshVertex v) { return groupOf(v) != group; });
      Vector sum;
      for (const TopoMeshVertex v : std::span(first, last)) sum += v.point() - first->point();
      const Point middle = first->point() + sum / double(last - first);
      for (; first != last; ++first) {
        const bool isNew = m_editor->getCompactMeshIndex(*first) < 0;  // where an edge was cut
        if (!isNew && first->point() == middle) continue;
        m_changed.insert(group);
        m_mesh->setPoint(*first, middle);
      }
    }
  }

  // ---- Triangles that are left without an area

  void deleteTriangle(TopoMeshFace face) {
    for (const TopoMeshEdge e : {face.edge(), face.edge().next(), face.edge().prev()}) {
      // What an edge without length joins is one corner, whatever the channels say.
      if (groupOf(e.firstVertex()) == groupOf(e.secondVertex()))
        m_corners.join(int(e.firstVertex().hash()), int(e.secondVertex().hash()));
      m_rim.insert(e.firstVertex());
    }
    m_mesh->deleteFace(face);
  }

  // Those with two corners in one group.
  void deleteFlatTriangles() {
    kr::vector<TopoMeshFace> flat;
    for (const TopoMeshVertex v : m_members) {
      for (TopoMeshEdgeVertexIterator it(v); it.valid(); it.next()) {
        const TopoMeshEdge e = it.edge();
        if (groupOf(e.secondVertex()) == groupOf(v)) flat.append(e.face());
      }
    }
    for (const TopoMeshFace face : flat) {
      if (face.edge()) deleteTriangle(face);
    }
  }

  // Two that share an edge and have come to lie on each other. Wide ones are meant to, such as
  // fins.
  void deleteFoldedTriangles(double tolerance) {
    deleteFolds([&](TopoMeshEdge e, const Point& tip) {
      return std::min(distance(tip, e.firstVertex().point()),
                      distance(tip, e.secondVertex().point())) <= tolerance;
    });
  }

  // Those that share an edge since it was joined can keep a slit open on another side, while the
  // surfaces behind the third one go apart. In a fin they don't.
  bool deleteSliversInSlits(double tolerance) {
    return deleteFolds([&](TopoMeshEdge e, const Point& tip) {
      const Point a = e.firstVertex().point(), b = e.secondVertex().point();
      const double longest = std::max({distance(a, b), distance(b, tip), distance(tip, a)});
      const TopoMeshEdge f = e.twin();
      return cross(b - a, tip - a).length() <= tolerance * longest &&
             ((areOpen(e.next(), f.prev()) && partBehind(e.prev(), f.next())) ||
              (areOpen(e.prev(), f.next()) && partBehind(e.next(), f.prev())));
    });
  }

  static bool areOpen(TopoMeshEdge e, TopoMeshEdge f) { return !e.twin() && !f.twin(); }

  bool partBehind(TopoMeshEdge e, TopoMeshEdge f) {
    const auto across = [](TopoMeshEdge side) { return side.twin().prev().firstVertex(); };
    return e.twin() && f.twin() && groupOf(across(e)) != groupOf(across(f));
  }

  // Whether there were any. The first argument of isToGo is the common edge.
  template <class IsToGo>
  bool deleteFolds(const IsToGo& isToGo) {
    bool isAny = false;
    for (const TopoMeshVertex v : m_members) {
      kr::vector<TopoMeshEdge> folds;
      for (TopoMeshEdgeVertexIterator it(v); it.valid(); it.next()) {
        const TopoMeshEdge e = it.edge().next();
        const TopoMeshVertex across = e.twin().prev().firstVertex();
        if (e.twin() && across != v && groupOf(across) == groupOf(v) && isToGo(e, v.point()))
          folds.append(e);
      }
      for (const TopoMeshEdge e : folds) {
        if (!e.twin()) continue;
        const TopoMeshFace other = e.twin().face();
        deleteTriangle(e.face());
        deleteTriangle(other);
        isAny = true;
      }
    }
    return isAny;
  }

  // ---- Joining

  struct OpenEdge {
    int low, high;  // the groups at its ends
    bool isForward;
    TopoMeshEdge edge;  // null when it is joined

    std::pair<int, int> site() const { return {low, high}; }
  };
  using Site = std::span<OpenEdge>;  // all between the same two groups

  std::vector<OpenEdge> findOpenEdges() {
    std::vector<OpenEdge> open;
    const auto add = [&](TopoMeshEdge e) {
      const int from = groupOf(e.firstVertex()), to = groupOf(e.secondVertex());
      if (!e.twin() && from != to)
        open.push_back({std::min(from, to), std::max(from, to), from < to, e});
    };
    for (const TopoMeshVertex v : m_members) {
      for (TopoMeshEdgeVertexIterator it(v); it.valid(); it.next()) {
        add(it.edge());
        add(it.edge().prev());
      }
    }
    std::ranges::sort(open, {},
                      [](const OpenEdge& o) { return std::tuple(o.low, o.high, o.edge.hash()); });
    const auto isSame = [](const OpenEdge& a, const OpenEdge& b) { return a.edge == b.edge; };
    open.erase(std::unique(open.begin(), open.end(), isSame), open.end());
    return open;
  }

  // Where solids touch at an edge, four or more lie at one place. There those that already meet at
  // a vertex, since their neighbours are joined, belong to one solid.
  void joinEdges() {
    std::vector<OpenEdge> open = findOpenEdges();
    std::vector<Site> crowded;
    for (auto first = open.begin(); first != open.end();) {
      const auto last = std::find_if(first, open.end(),
                                     [&](const OpenEdge& o) { return o.site() != first->site(); });
      const Site site(first, last);
      if (site.size() > 2 || (site.size() == 2 && !joinAny(site, false))) crowded.push_back(site);
      first = last;
    }
    kr::unordered_map<int, std::vector<int>> crowdedAt;  // by group
    std::vector<int> queue;
    for (int i = 0; i < int(crowded.size()); ++i) {
      for (const int group : {crowded[i][0].low, crowded[i][0].high}) crowdedAt[group].push_back(i);
      queue.push_back(i);
    }
    const auto joinAt = [&](int i, bool mustMeet) {
      if (!joinAny(crowded[i], mustMeet)) return false;
      for (const int group : {crowded[i][0].low, crowded[i][0].high}) {
        queue.insert(queue.end(), crowdedAt[group].begin(), crowdedAt[group].end());
      }
      return true;
    };
    for (int i = 0; i < int(crowded.size());) {
      while (!queue.empty()) {
        const int next = queue.back();
        queue.pop_back();
        joinAt(next, true);
      }
      if (!joinAt(i, false)) ++i;
    }
  }

  // Any two that run against each other.
  bool joinAny(Site site, bool mustMeet) {
    for (OpenEdge& a : site) {
      if (!a.edge || !a.isForward) continue;
      for (OpenEdge& b : site) {
        if (!b.edge || b.isForward || (mustMeet && !meet(a.edge, b.edge)) || !join(a.edge, b.edge))
          continue;
        a.edge = b.edge = {};
        return true;
      }
    }
    return false;
  }

  // False where the mesh would be no surface. Corners that differ in a channel lie on each other by
  // now, and so they stay.
  bool join(TopoMeshEdge e, TopoMeshEdge f) {
    const std::pair<TopoMeshVertex, TopoMeshVertex> ends[] = {{e.firstVertex(), f.secondVertex()},
                                                              {e.secondVertex(), f.firstVertex()}};
    if (agree(ends[0].first, ends[0].second) && agree(ends[1].first, ends[1].second)) {
      if (wouldOverlap(e, f) || !m_mesh->mergeVertices(e, f)) return false;
      for (const auto& [kept, gone] : ends) {
        if (kept == gone) continue;
        m_editor->removeVertex(gone);
        m_corners.join(int(kept.hash()), int(gone.hash()));
      }
      m_isStitched = true;
    }
    for (const auto& [v, other] : ends) {
      m_isStitched |= m_changed.contains(groupOf(v));
      m_fans.join(int(v.hash()), int(other.hash()));
    }
    return true;
  }

  bool meet(TopoMeshEdge e, TopoMeshEdge f) {
    const auto isOne = [&](TopoMeshVertex a, TopoMeshVertex b) {
      return m_fans.find(int(a.hash())) == m_fans.find(int(b.hash()));
    };
    return isOne(e.firstVertex(), f.secondVertex()) || isOne(e.secondVertex(), f.firstVertex());
  }

  // ---- Channels

  struct Channel {
    Array<float> values;  // of each vertex
    int size;
    float tolerance;
  };

  void readChannels() {
    constexpr float kRounding = 1e-4f;  // of the largest value; neither eye nor screen sees less
    for (int i = 1; const MeshAttributes* channel = m_target.getAttributes(i); ++i) {
      if (channel->getName() == PointMesh::NormalsName && m_target.getNormalsComputed()) continue;
      const Array<float> values = m_editor->valuesOf(*channel);
      float largest = 0;
      for (const float value : values) largest = std::max(largest, std::abs(value));
      m_channels.push_back({values, channel->getNumComponents(), kRounding * largest});
    }
  }

  bool agree(TopoMeshVertex a, TopoMeshVertex b) {
    if (a == b || m_corners.find(int(a.hash())) == m_corners.find(int(b.hash()))) return true;
    return std::ranges::all_of(m_channels, [&](const Channel& channel) {
      const float* values = channel.values.data() + a.hash() * channel.size;
      const float* others = channel.values.data() + b.hash() * channel.size;
      return std::equal(values, values + channel.size, others,
                        [&](float x, float y) { return std::abs(x - y) <= channel.tolerance; });
    });
  }

  CompactMesh& m_target;
  const MeshBoundaries& m_boundaries;
  std::unique_ptr<MeshModifyRep> m_editor;
  TopoMesh* m_mesh;
  std::vector<Channel> m_channels;
  std::vector<TopoMeshVertex> m_members;    // of groups, one group after the other
  kr::unordered_set<TopoMeshVertex> m_rim;  // what was or can be on the selected boundaries
  kr::unordered_set<int> m_changed;         // groups with vertices that were moved or made
  // Of vertices: those that come to one point, those whose triangles hang together there, and those
  // that have become one.
  JoinedSets m_groups, m_fans, m_corners;
  bool m_isStitched = false;
};

}  // namespace

bool meshStitch(CompactMesh& mesh, kr::Reference<MeshAdjTris> adjacency,
                kr::Reference<MeshBoundaries> boundaries, const kr::vector<int>& selected,
                double matchTolerance, double seamTolerance) {
  constexpr int kRounds = 2;  // the second one closes what the first has left between its seams
  if (!(matchTolerance > 0)) return false;
  Array<int> ordered;
  ordered.assign(selected.data(), selected.size());
  std::sort(ordered.begin(), ordered.end());
  BitVector vertices = verticesOf(mesh, *boundaries, ordered);
  BitVector onSeams(mesh.getNumVertices());
  SimpleMeshCache cache;
  const auto find = [&] {
    return findBoundarySeams(mesh, *adjacency, *boundaries, ordered, onSeams, matchTolerance,
                             seamTolerance);
  };
  const auto findAgain = [&] {  // there can be fewer boundaries now, or more
    adjacency = cache.getAdjTris(mesh);
    boundaries = cache.getBoundaries(mesh);
    ordered = boundariesOf(*boundaries, vertices);
    return find();
  };
  BoundarySeams found = find();
  if (found.trianglesToTurn.numSet() > 0) {
    turn(mesh, found.trianglesToTurn);
    found = findAgain();
  }
  bool isStitched = false;
  for (int round = 0; round < kRounds && !found.partners.empty(); ++round) {
    if (round > 0) found = findAgain();
    Stitcher stitcher(mesh, *adjacency, *boundaries, vertices);
    if (!stitcher.stitch(found.partners, matchTolerance)) break;
    std::tie(vertices, onSeams) = stitcher.merge();
    isStitched = true;
  }
  if (isStitched && mesh.getNormals() && mesh.getNormalsComputed()) meshComputeNormals(mesh);
  return isStitched;
}

bool meshStitch(CompactMesh& mesh, kr::Reference<MeshAdjTris> adjacency,
                kr::Reference<MeshBoundaries> boundaries, double matchTolerance,
                double seamTolerance) {
  kr::vector<int> all;
  for (int b = 0; b < boundaries->size(); ++b) all.append(b);
  return meshStitch(mesh, adjacency, boundaries, all, matchTolerance, seamTolerance);
}

}  // namespace krGeom
