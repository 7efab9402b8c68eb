/*
 * Gathers the bounds of the triangles around each vertex, one triangle's box at a time.
 */
#include "geometry/mesh/queries/MeshNeighbourBoxes.h"

#include "geometry/mesh/elements/MeshTriangles.h"

namespace krGeom {

void meshComputeNeighbourBBoxes(const CompactMesh& mesh, const MeshAdjTris& adjacency,
                                float* boxes) {
  for (int v = 0; v < mesh.getNumVertices(); ++v) {
    // Fresh boxes for each vertex keep the previous one's triangles out.
    BoundingBox all, box;
    for (int i = 0; i < adjacency.numTris(v); ++i) {
      meshTriBoundingBox(mesh.getVertices(), mesh.getTriangles()[adjacency.triIndices(v)[i]], box);
      all.extend(box);
    }
    // Vertex 2 fills boxes[12] to boxes[17].
    std::copy_n(all.min, 3, boxes + 6L * v);
    std::copy_n(all.max, 3, boxes + 6L * v + 3);
  }
}

}  // namespace krGeom
