/*
 * Refines a polygon mesh into quads and builds spheres that way. A split fans triangles around a
 * new vertex in each face, halves the edges, then removes the fan's lines to the old corners. The
 * sphere starts as an octahedron and repeats the split, pushing new vertices out to the radius
 * after each round. Edges must be twinned beforehand, or a shared edge would be cut once for each
 * face.
 */
#include "geometry/topo/SplitTopoMesh.h"

#include <memory>

#include "geometry/topo/MeshTwin.h"

namespace krGeom {

using krLinear::Normal;
using krLinear::Point;

// Triangles around each face's middle come first. Then the edges are cut, and at last the lines
// from the middles to the old corners go.
void splitTopoMesh(TopoMesh& mesh, kr::vector<TopoMeshVertex>& newVertices) {
  // Faces and edges are gathered before the first cut, so the loops below work through the old
  // ones only.
  kr::vector<TopoMeshFace> faces;
  for (TopoMeshFace f = mesh.firstFace(); f; f = f.next()) faces.append(f);
  if (faces.isEmpty()) return;
  kr::vector<TopoMeshEdge> edges, spokes;
  for (TopoMeshEdge e = mesh.firstEdge(); e; e = e.nextEdge()) {
    if (!e.twin() || e < e.twin()) edges.append(e);
  }
  for (const TopoMeshFace f : faces) {
    const TopoMeshVertex middle = mesh.subdivideFace(f, f.centroid());
    newVertices.append(middle);
    for (TopoMeshEdgeVertexIterator it(middle); it.valid();) spokes.append(it.next());
  }
  for (const TopoMeshEdge e : edges) {
    const TopoMeshEdge twin = e.twin();
    // While the face is still a triangle, the edge before e starts at its middle, so both middles
    // are read before the edge is cut.
    const TopoMeshVertex middle = e.prev().firstVertex(), twinMiddle = twin.prev().firstVertex();
    const Point a = e.firstVertex().point(), b = e.secondVertex().point();
    const TopoMeshVertex v = mesh.subdivideEdge(e, a + (b - a) / 2);
    newVertices.append(v);
    mesh.subdivideFace(e.face(), middle, v);
    if (twin) mesh.subdivideFace(twin.face(), twinMiddle, v);
  }
  for (const TopoMeshEdge spoke : spokes) mesh.deleteEdge(spoke);
  TopoMeshModification modification(&mesh, TopoMeshModification::kContentChanged);
  mesh.modified(modification);
}

TopoMesh* constructSubdividedOctahedron(const krLinear::ParamPlane& plane, int levels,
                                        double radius) {
  constexpr int kFaces[8][3] = {{2, 4, 0}, {4, 3, 0}, {3, 5, 0}, {5, 2, 0},
                                {4, 2, 1}, {2, 5, 1}, {5, 3, 1}, {3, 4, 1}};
  auto mesh = std::make_unique<TopoMesh>();
  TopoMeshVertex corners[6];
  int n = 0;
  // Corners 0 and 1 lie on the normal, 2 and 3 on u, 4 and 5 on v, positive side first; kFaces
  // counts on this order.
  for (const Normal& axis : {plane.normal, Normal(plane.u), Normal(plane.v)}) {
    corners[n++] = mesh->allocVertex(plane.origin + axis * radius);
    corners[n++] = mesh->allocVertex(plane.origin - axis * radius);
  }
  for (const auto& [a, b, c] : kFaces) mesh->allocTriangle(corners[a], corners[b], corners[c]);
  meshTwin(*mesh);
  for (int level = 0; level < levels; ++level) {
    kr::vector<TopoMeshVertex> added;
    splitTopoMesh(*mesh, added);
    for (const TopoMeshVertex v : added) {
      // Only the new vertices move, since the older ones already lie on the sphere.
      mesh->setPoint(v, plane.origin + Normal(v.point() - plane.origin) * radius);
    }
  }
  return mesh.release();
}

}  // namespace krGeom
