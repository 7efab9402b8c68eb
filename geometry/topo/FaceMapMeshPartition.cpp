#include "geometry/topo/FaceMapMeshPartition.h"

#include <algorithm>

#include "geometry/mesh/elements/InvertRemap.h"
#include "krOS/StopWatch.h"

namespace krGeom {

FaceMapMeshPartition::FaceMapMeshPartition(const CompactMesh& mesh,
                                           kr::unordered_map<int, TopoMeshFace>& faceMap,
                                           const Remap& triangleToNumber)
    : m_mesh(&mesh), m_faceMap(&faceMap) {
  invertRemap(triangleToNumber, m_trianglesOfNumber);
}

kr::list<kr::Reference<MeshSubset>> FaceMapMeshPartition::partition(
    kr::unordered_map<TopoMeshFace, kr::Reference<MeshSubset>>& subsetOfFace, int) {
  krOS::StopWatch watch;
  watch.start();
  kr::unordered_map<TopoMeshFace, int> places;
  kr::vector<TopoMeshFace> faces;
  kr::vector<kr::vector<int>> triangles;  // of each face
  for (auto& [number, face] : *m_faceMap) {
    if (!face) continue;
    const auto [place, isNew] = places.insert(face, faces.size());
    if (isNew) {
      faces.append(face);
      triangles.append(kr::vector<int>());
    }
    face = {};
    if (number < 0 || number >= m_trianglesOfNumber.size()) continue;
    const int* first = m_trianglesOfNumber.getSet(number);
    kr::vector<int>& list = triangles[place.value()];
    list.insert(list.end(), first, first + m_trianglesOfNumber.getSetSize(number));
  }

  subsetOfFace.clear();
  kr::list<kr::Reference<MeshSubset>> subsets;
  kr::vector<int> vertices;
  for (int i = 0; i < faces.size(); ++i) {
    vertices.clear();
    for (const int t : triangles[i]) {
      for (const int v : m_mesh->getTriangles()[t].vertices) vertices.append(v);
    }
    std::sort(vertices.begin(), vertices.end());
    const int numVertices = int(std::unique(vertices.begin(), vertices.end()) - vertices.begin());
    subsets.append(
        new MeshSubset(numVertices, vertices.data(), triangles[i].size(), triangles[i].data()));
    subsetOfFace[faces[i]] = subsets.back();
  }
  debugChannel().print("FaceMapMeshPartition: computed %d subsets in %f s\n", subsets.size(),
                       watch.stop());
  return subsets;
}

}  // namespace krGeom
