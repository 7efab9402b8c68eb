#include "geometry/topo/MeshTwin.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <compare>
#include <tuple>
#include <vector>

#include "geometry/mesh/connectivity/EdgeSides.h"
#include "krLinear/operations.h"
#include "krOS/StopWatch.h"

namespace krGeom {
namespace {

// At each vertex in turn, brings together the half-edges that join it to a later one. Where more
// than two join the same vertices, those that run against each other come first: so bodies that
// touch along an edge keep their orientation.
class Twinner {
 public:
  explicit Twinner(TopoMesh& mesh) : m_mesh(mesh) {}

  bool run() {
    for (TopoMeshVertex v = m_mesh.firstVertex(); v; v = v.next()) {
      bool isDone = true;
      for (TopoMeshEdgeVertexIterator it(v); it.valid(); it.next()) {
        const TopoMeshEdge out = it.edge(), in = out.prev();
        isDone &= meet(v, out, out.secondVertex(), false);
        isDone &= meet(v, in, in.firstVertex(), true);
      }
      if (!isDone) linkRest(v);
    }
    return m_linked;
  }

 private:
  struct Waiting {
    int vertex = -1;  // where it waits for another
    int edge = -1;
    bool arrives = false;
  };
  struct Spoke {
    int other;
    bool arrives;
    int edge;
    friend auto operator<=>(const Spoke&, const Spoke&) = default;
  };

  // Links a half-edge between v and a later vertex to one that waits there, or lets it wait. False
  // when that one runs the same way.
  bool meet(TopoMeshVertex v, TopoMeshEdge e, TopoMeshVertex other, bool arrives) {
    if (!(v < other) || e.twin()) return true;
    const int place = int(other.hash());
    if (place >= m_waiting.size()) m_waiting.resize(place + 1);
    Waiting& waiting = m_waiting[place];
    if (waiting.vertex != int(v.hash())) {
      waiting = {int(v.hash()), int(e.hash()), arrives};
    } else {
      if (waiting.arrives == arrives) return false;
      link(int(e.hash()), waiting.edge);
      waiting.vertex = -1;
    }
    return true;
  }

  void linkRest(TopoMeshVertex v) {
    m_rest.clear();
    const auto collect = [&](TopoMeshEdge e, TopoMeshVertex other, bool arrives) {
      if (v < other && !e.twin()) m_rest.append({int(other.hash()), arrives, int(e.hash())});
    };
    for (TopoMeshEdgeVertexIterator it(v); it.valid(); it.next()) {
      collect(it.edge(), it.edge().secondVertex(), false);
      collect(it.edge().prev(), it.edge().prev().firstVertex(), true);
    }
    // Of those that join the same two vertices, the ones that leave come before those that arrive.
    std::sort(m_rest.begin(), m_rest.end());
    for (const Spoke *first = m_rest.begin(), *end = first; first != m_rest.end(); first = end) {
      while (end != m_rest.end() && end->other == first->other) ++end;
      for (const Spoke* last = end; last - first > 1;) link((first++)->edge, (--last)->edge);
    }
  }

  void link(int e, int f) {
    m_mesh.setTwins({&m_mesh, e}, {&m_mesh, f});
    m_linked = true;
  }

  TopoMesh& m_mesh;
  Array<Waiting> m_waiting;  // at the other vertex's place
  Array<Spoke> m_rest;
  bool m_linked = false;
};

}  // namespace

bool linkTwins(TopoMesh& mesh) {
  krOS::StopWatch watch;
  watch.start();
  const bool linked = Twinner(mesh).run();
  debugChannel().print("meshTwin: %d vertices: %f s\n", mesh.numVertices(), watch.stop());
  return linked;
}

void meshTwin(TopoMesh& mesh) {
  if (!linkTwins(mesh)) return;
  TopoMeshModification modification(&mesh, TopoMeshModification::kContentChanged);
  mesh.modified(modification);
}

namespace {

// From the edge into its face, which may have any number of corners.
krLinear::Vector inwardFrom(TopoMeshEdge edge) {
  const krLinear::Point start = edge.firstVertex().point();
  krLinear::Vector normal;
  for (TopoMeshEdge e = edge.next(); e.next() != edge; e = e.next()) {
    normal += cross(e.firstVertex().point() - start, e.secondVertex().point() - start);
  }
  return cross(normal, edge.secondVertex().point() - start);
}

}  // namespace

kr::unordered_map<TopoMeshEdge, TopoMeshEdge> findSeams(const TopoMesh& mesh) {
  struct Side {
    std::array<double, 6> places;  // the lower end first
    bool isReversed;
    TopoMeshEdge edge;
  };
  std::vector<Side> sides;
  for (TopoMeshEdge e = mesh.firstEdge(); e; e = e.nextEdge()) {
    if (e.twin()) continue;
    krLinear::Point a = e.firstVertex().point(), b = e.secondVertex().point();
    if (!std::isfinite(a.x + a.y + a.z + b.x + b.y + b.z)) continue;  // has no order
    const bool isReversed = std::tie(b.x, b.y, b.z) < std::tie(a.x, a.y, a.z);
    if (isReversed) std::swap(a, b);
    sides.push_back({{a.x, a.y, a.z, b.x, b.y, b.z}, isReversed, e});
  }
  std::ranges::sort(sides, {}, &Side::places);
  kr::unordered_map<TopoMeshEdge, TopoMeshEdge> seams;
  for (auto side = sides.begin(), end = side; side != sides.end(); side = end) {
    while (end != sides.end() && end->places == side->places) ++end;
    if (end - side < 2) continue;
    std::vector<EdgeSide> faces;
    for (auto s = side; s != end; ++s) faces.push_back({inwardFrom(s->edge), !s->isReversed});
    const auto& p = side->places;
    const std::vector<int> partners =
        pairEdgeSides(krLinear::Vector(p[3] - p[0], p[4] - p[1], p[5] - p[2]), faces);
    for (int i = 0; i < end - side; ++i) {
      const int other = partners[i];
      if (other >= 0 && faces[i].isForward != faces[other].isForward) {
        seams[side[i].edge] = side[other].edge;
      }
    }
  }
  return seams;
}

}  // namespace krGeom
