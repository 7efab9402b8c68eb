#include "geometry/mesh/TestMeshes.h"
#include "support/paging/MeshPreparation.h"
#include "tools/Compare.h"

using namespace krSupport;

namespace {

// Cutting a mesh to pieces takes time in proportion to its size, apart from what the caches hold.
void splitLarge() {
  const auto split = [](int side) {
    return [mesh = kr::Reference<krGeom::CompactMesh>(
                new krGeom::CompactMesh(krGeom::test::makeSheet(side)))] {
      CompactMeshes out;
      kr::vector<PrimitiveMap> maps;
      optimizeForRender({mesh}, {}, 1000, out, maps, false);
    };
  };
  bench::compare("optimizeForRender, one mesh, 16 times as large", 50, split(2000), split(500), 3);
}

}  // namespace

// The peer copies as many bytes, into new arrays about as large as ours.
int main() {
  splitLarge();
  const krGeom::CompactMesh patch = krGeom::test::makeSheet(32);
  CompactMeshes meshes;
  for (int i = 0; i < 10000; ++i) meshes.append(new krGeom::CompactMesh(patch));
  const std::size_t numBytes =
      std::size_t(meshes.size()) * (patch.getNumVertices() * 24 + patch.getNumTriangles() * 12);
  const std::vector<std::vector<char>> arrays(numBytes >> 20, std::vector<char>(1 << 20, 1));
  bench::compare(
      "optimizeForRender, 10 million vertices", 1.5,
      [&] {
        CompactMeshes out;
        kr::vector<PrimitiveMap> maps;
        optimizeForRender(meshes, {}, 65535, out, maps, false);
      },
      [&] { bench::keep(std::vector(arrays)); }, 3);
}
