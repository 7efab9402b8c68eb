#include "geometry/topo/MeshTwin.h"

#include <algorithm>

#include "geometry/mesh/EdgeOrder.h"
#include "krOS/StopWatch.h"

namespace krGeom {

void meshTwin(TopoMesh& mesh) {
  krOS::StopWatch watch;
  watch.start();
  Array<TopoMeshEdge> halves(mesh.numEdges());
  Array<MeshLine> ends(mesh.numEdges());
  int n = 0, numVertices = 0;
  for (TopoMeshFace face = mesh.firstFace(); face; face = face.next()) {
    TopoMeshEdge e = face.edge();
    do {
      const TopoMeshEdge next = e.next();
      if (!e.twin()) {
        const int from = int(e.firstVertex().hash()), to = int(next.firstVertex().hash());
        numVertices = std::max({numVertices, from + 1, to + 1});
        halves[n] = e;
        ends[n++] = {from, to};
      }
      e = next;
    } while (e != face.edge());
  }
  ends.resize(n);

  const Array<int> order = sortEdges(numVertices, ends);
  bool linked = false;
  for (int i = 0; i + 1 < n; ++i) {
    if (!sameEnds(ends[order[i]], ends[order[i + 1]])) continue;
    mesh.setTwins(halves[order[i]], halves[order[i + 1]]);
    linked = true;
    ++i;
  }
  if (linked) {
    TopoMeshModification modification(&mesh, TopoMeshModification::kContentChanged);
    mesh.modified(modification);
  }
  debugChannel().print("meshTwin: %d vertices: %f s\n", mesh.numVertices(), watch.stop());
}

}  // namespace krGeom
