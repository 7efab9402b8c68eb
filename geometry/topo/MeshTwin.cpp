#include "geometry/topo/MeshTwin.h"

#include "krOS/StopWatch.h"

namespace krGeom {
namespace {

// At each vertex in turn, brings together the half-edges that join it to a later one.
class Twinner {
 public:
  explicit Twinner(TopoMesh& mesh) : m_mesh(mesh) {}

  bool run() {
    for (TopoMeshVertex v = m_mesh.firstVertex(); v; v = v.next()) {
      for (TopoMeshEdgeVertexIterator it(v); it.valid(); it.next()) {
        const TopoMeshEdge out = it.edge(), in = out.prev();
        meet(v, out, out.secondVertex());
        meet(v, in, in.firstVertex());
      }
    }
    return m_linked;
  }

 private:
  struct Waiting {
    int vertex = -1;  // where it waits for another
    int edge = -1;
  };

  void meet(TopoMeshVertex v, TopoMeshEdge e, TopoMeshVertex other) {
    if (!(v < other) || e.twin()) return;
    const int place = int(other.hash());
    if (place >= m_waiting.size()) m_waiting.resize(place + 1);
    Waiting& waiting = m_waiting[place];
    if (waiting.vertex == int(v.hash())) {
      m_mesh.setTwins(e, {&m_mesh, waiting.edge});
      waiting.vertex = -1;
      m_linked = true;
    } else {
      waiting = {int(v.hash()), int(e.hash())};
    }
  }

  TopoMesh& m_mesh;
  Array<Waiting> m_waiting;  // at the other vertex's place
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

}  // namespace krGeom
