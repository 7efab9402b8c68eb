#include "geometry/topo/FaceTriangles.h"

namespace krGeom {

void cutIntoTriangles(TopoMesh& mesh, TopoMeshFace face) {
  kr::vector<TopoMeshVertex> vertices;
  kr::vector<krLinear::Point> ring;
  const int n = face.numVertices();
  for (TopoMeshEdge e = face.edge(); ring.size() < n; e = e.next()) {
    vertices.append(e.firstVertex());
    ring.append(e.firstVertex().point());
  }
  kr::vector<int> corners;
  triangulatePolygon(ring, corners);

  // Sides of the triangles are sides of the ring or cut one of its parts.
  kr::vector<TopoMeshFace> parts = {face};
  for (int i = 0; i < corners.size(); ++i) {
    const int from = corners[i], to = corners[i % 3 == 2 ? i - 2 : i + 1];
    if (from > to) continue;  // each inner side comes twice
    for (const TopoMeshFace part : parts) {
      const TopoMeshEdge e = mesh.subdivideFace(part, vertices[from], vertices[to]);
      if (!e) continue;
      parts.append(e.twin().face());
      break;
    }
  }
}

}  // namespace krGeom
