/*
 * Compares the time to extract a fully selected sheet with that of building the same triangles in
 * OpenMesh. The sheet has 708 vertices a side, so 707 * 707 * 2 = 999698 triangles, and its
 * adjacency is worked out before the comparison.
 */
#include <OpenMesh/Core/Mesh/TriMesh_ArrayKernelT.hh>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/topo/MeshConvertRep.h"
#include "tools/Compare.h"

// On a million triangles.
int main() {
  using namespace krGeom;
  using Peer = OpenMesh::TriMesh_ArrayKernelT<>;
  CompactMesh mesh = test::makeSheet(708);
  MeshAdjTris adjacency;
  meshAdjTris(mesh, adjacency);
  BitVector triangles(mesh.getNumTriangles()), vertices(mesh.getNumVertices());
  for (int t = 0; t < triangles.size(); ++t) triangles.setBit(t);
  for (int v = 0; v < vertices.size(); ++v) vertices.setBit(v);

  bench::compare(
      "extract", 0.7,
      [&] {
        // A new converter for each run, as extract() may be called only once. The result belongs
        // to it, so it has to be used before the lambda ends.
        MeshConvertRep convert(mesh, triangles, vertices, adjacency);
        bench::keep(convert.extract());
      },
      [&] {
        Peer peer;
        std::vector<Peer::VertexHandle> handles;
        for (int v = 0; v < mesh.getNumVertices(); ++v) {
          const MeshVertex& p = mesh.getVertices()[v];
          handles.push_back(peer.add_vertex({p.x, p.y, p.z}));
        }
        for (int t = 0; t < mesh.getNumTriangles(); ++t) {
          const MeshTriangle& corners = mesh.getTriangles()[t];
          peer.add_face(handles[corners[0]], handles[corners[1]], handles[corners[2]]);
        }
        bench::keep(peer);
      });
}
