#include "geometry/mesh/editing/MeshSplit.h"

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshPartition.h"
#include "geometry/mesh/editing/MeshExtract.h"
#include "krOS/StopWatch.h"

namespace krGeom {

void meshSplit(const CompactMesh& mesh, int maxVertices, kr::vector<CompactMesh*>& pieces) {
  pieces.clear();
  krOS::StopWatch watch;
  watch.start();
  MeshAdjTris adjacency;
  meshAdjTris(mesh, adjacency);
  const MeshSubsets subsets = MeshPartition(mesh, adjacency, maxVertices).partition();
  if (subsets.size() == 1) return;
  pieces.reserve(subsets.size());
  Remap places(mesh.getNumVertices(), maxVertices);
  for (const kr::Reference<MeshSubset>& subset : subsets) {
    pieces.append(new CompactMesh);
    meshExtract(*pieces.back(), mesh, *subset, places);
  }
  debugChannel().print("meshSplit: %f s\n", watch.stop());
}

void meshTriSubsetMembership(const CompactMesh& mesh, const MeshSubsets& subsets,
                             Remap& membership) {
  membership.resize(mesh.getNumTriangles(), subsets.size());
  int place = 0;
  for (const kr::Reference<MeshSubset>& subset : subsets) {
    for (int i = 0; i < subset->getNumTriangles(); ++i) {
      membership.set(subset->getTriangles()[i], place);
    }
    ++place;
  }
}

void meshVertSubsetMembership(const CompactMesh& mesh, const MeshSubsets& subsets,
                              ArrayOfSets& membership) {
  Array<int> pairs;
  int place = 0;
  for (const kr::Reference<MeshSubset>& subset : subsets) {
    for (int i = 0; i < subset->getNumVertices(); ++i) {
      pairs.append(subset->getVertices()[i]);
      pairs.append(place);
    }
    ++place;
  }
  membership.assignFromPairs(mesh.getNumVertices(), pairs.size() / 2, pairs.data());
}

void meshSwap(CompactMesh& a, CompactMesh& b) {
  a.swap(b);
  MeshModification modifications[] = {{&a, MeshModification::kContentChanged, nullptr},
                                      {&b, MeshModification::kContentChanged, nullptr}};
  for (MeshModification& modification : modifications) {
    for (const CompactMesh* mesh : {&a, &b}) {
      for (int i = 0; const MeshAttributes* channel = mesh->getAttributes(i); ++i) {
        modification.vertexAttribsModified(channel->getName());
      }
      if (mesh->getNumPolys()) modification.polysModified();
      if (mesh->getNumTriStrips() || mesh->getNumTriFans()) modification.stripsAndFansModified();
      if (mesh->getTriangleNormals()) modification.triangleNormalsModified();
      if (mesh->getNumLines()) modification.linesModified();
      if (mesh->getNumLineStrips()) modification.lineStripsModified();
    }
  }
  a.modified(modifications[0]);
  b.modified(modifications[1]);
}

}  // namespace krGeom
