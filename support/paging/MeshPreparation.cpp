#include "support/paging/MeshPreparation.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshPartition.h"
#include "geometry/mesh/connectivity/MeshTriStrip.h"
#include "geometry/mesh/editing/MeshConcatenate.h"
#include "geometry/mesh/editing/MeshExtract.h"

namespace krSupport {

using krGeom::CompactMesh;

namespace {

constexpr int kMaxStripPoints = 256;

struct Group {
  CompactMeshes meshes;
  kr::vector<int> ids;

  void add(const kr::Reference<CompactMesh>& mesh, int id) {
    meshes.append(mesh);
    ids.append(id);
  }
};

bool hasStrips(const CompactMesh& mesh) {
  return mesh.getNumTriStrips() > 0 || mesh.getNumTriFans() > 0;
}

// UVs stand in for missing STs, or meshes with either would lose both in a merged one.
void completeSTs(const CompactMeshes& meshes) {
  if (std::ranges::none_of(meshes, [](const auto& mesh) { return mesh->getSTs(); })) return;
  for (const auto& mesh : meshes) {
    if (mesh->getSTs() || !mesh->getUVs()) continue;
    mesh->allocSTArray();
    std::copy_n(mesh->getUVs(), mesh->getNumVertices(), mesh->getSTs());
  }
}

// What a merged mesh has only if all its parts have it.
struct Channels {
  bool normals, picture, colours;

  explicit Channels(const CompactMesh& mesh)
      : normals(mesh.getNormals()),
        picture(mesh.getSTs() || mesh.getUVs()),
        colours(mesh.getColours()) {}
  bool operator==(const Channels&) const = default;
};

void merge(const Group& group, CompactMeshes& outMeshes, kr::vector<PrimitiveMap>& outMaps) {
  if (group.meshes.isEmpty()) return;
  if (group.meshes.size() == 1) {
    outMeshes.append(group.meshes[0]);
    outMaps.append({{0, group.ids[0]}});
    return;
  }
  kr::list<krGeom::MeshPlacement> placements;
  PrimitiveMap map;
  for (int i = 0, offset = 0; i < group.meshes.size(); ++i) {
    CompactMesh& mesh = *group.meshes[i];
    mesh.fullyPopulateTriangleArray();  // polygons would not survive the merge
    placements.append({krLinear::AffineMatrixFlt(), &mesh});
    map.append({offset, group.ids[i]});
    offset += mesh.getNumPrimitives();
  }
  const kr::Reference<CompactMesh> merged = new CompactMesh;
  krGeom::meshConcatenate(*merged, placements, nullptr, nullptr);
  if (hasStrips(*merged)) merged->deleteTriangles();
  outMeshes.append(merged);
  outMaps.append(std::move(map));
}

// Meshes with different channels go apart, so that none loses its picture or its shading.
void mergeAlike(const Group& group, CompactMeshes& outMeshes, kr::vector<PrimitiveMap>& outMaps) {
  completeSTs(group.meshes);
  std::vector<std::pair<Channels, Group>> alike;
  for (int i = 0; i < group.meshes.size(); ++i) {
    const Channels channels(*group.meshes[i]);
    auto place = std::ranges::find(alike, channels, &std::pair<Channels, Group>::first);
    if (place == alike.end()) place = alike.insert(place, {channels, {}});
    place->second.add(group.meshes[i], group.ids[i]);
  }
  for (const auto& [channels, members] : alike) merge(members, outMeshes, outMaps);
}

CompactMeshes split(CompactMesh& mesh, int maxVertices) {
  mesh.fullyPopulateTriangleArray();  // only triangles survive the split
  krGeom::MeshAdjTris adjacency;
  krGeom::meshAdjTris(mesh, adjacency);
  krGeom::MeshPartition partition(mesh, adjacency, maxVertices);
  krGeom::Remap places(mesh.getNumVertices(), maxVertices);
  CompactMeshes pieces;
  while (const auto subset = partition.nextSubMesh()) {
    pieces.append(new CompactMesh);
    krGeom::meshExtract(*pieces.back(), mesh, *subset, places);
  }
  return pieces;
}

}  // namespace

void stripify(CompactMesh& mesh) {
  if (hasStrips(mesh) || mesh.getNumTriangles() == 0) return;
  krGeom::MeshAdjTris adjacency;
  krGeom::meshAdjTris(mesh, adjacency);
  krGeom::MeshTriStrip(mesh, adjacency).computeStrips(kMaxStripPoints, false);
}

void meshConcatenate(const kr::vector<int>& ids, const CompactMeshes& meshes,
                     CompactMeshes& outMeshes, kr::vector<PrimitiveMap>& outMaps) {
  KR_CHECK(ids.size() == meshes.size());
  Group plain, strips;
  for (int i = 0; i < meshes.size(); ++i)
    (hasStrips(*meshes[i]) ? strips : plain).add(meshes[i], ids[i]);
  mergeAlike(plain, outMeshes, outMaps);
  mergeAlike(strips, outMeshes, outMaps);
}

bool optimizeForRender(const CompactMeshes& meshes, const krUtil::BitFieldAuto& deleted,
                       int maxVertices, CompactMeshes& outMeshes, kr::vector<PrimitiveMap>& outMaps,
                       bool makeStrips) {
  outMeshes.clear();
  outMaps.clear();
  if (meshes.size() == 1 && meshes[0] && meshes[0]->getNumVertices() <= maxVertices) return false;

  Group pending;
  int pendingVertices = 0;
  for (int i = 0; i < meshes.size(); ++i) {
    if (deleted.testBit(i) || !meshes[i] || !meshes[i]->hasSurfaceData()) continue;
    CompactMesh& mesh = *meshes[i];
    if (mesh.getNumVertices() > maxVertices) {
      for (const auto& piece : split(mesh, maxVertices)) {
        if (makeStrips) stripify(*piece);
        outMeshes.append(piece);
        outMaps.append({{0, i}});
      }
      continue;
    }
    if (makeStrips) stripify(mesh);
    if (mesh.getNumVertices() >= maxVertices - pendingVertices) {
      meshConcatenate(pending.ids, pending.meshes, outMeshes, outMaps);
      pending = {};
      pendingVertices = 0;
    }
    pending.add(meshes[i], i);
    pendingVertices += mesh.getNumVertices();
  }
  meshConcatenate(pending.ids, pending.meshes, outMeshes, outMaps);
  return !outMeshes.isEmpty();
}

}  // namespace krSupport
