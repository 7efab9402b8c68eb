#include "occlusion/computeAttributes.h"

#include "krOS/StopWatch.h"
#include "occlusion/TaskBatcher.h"

namespace krOcclusion {

void computeAttributes(const Options& options, const Octree* octree,
                       const kr::vector<kr::Reference<krGeom::CompactMesh>>& meshes,
                       const kr::vector<krGeom::MeshAttributes*>& values,
                       krUtil::Progress* progress) {
  if (!octree || octree->isEmpty() || meshes.isEmpty()) return;
  krOS::StopWatch watch;
  watch.start();
  SampleContext context(numBakeThreads(), options, *octree);
  WorkItems items;
  for (int i = 0; i < std::min(meshes.size(), values.size()); ++i) {
    const krGeom::CompactMesh* mesh = meshes[i].get();
    if (!mesh || !mesh->getNormals() || !values[i] || values[i]->getNumComponents() != 1 ||
        values[i]->getNumElements() != mesh->getNumVertices())
      continue;
    const SampleArray array{mesh->getNumVertices(), 0, mesh->getVertices(), mesh->getNormals(),
                            values[i]->asFloat()};
    items.push_back(std::make_unique<SampleArrayTaskObject>(context, array));
  }
  runItems(std::move(items), context.options().numSamples, progress);
  debugChannel().print("Per-vertex occlusion: %.0f seconds.\n", watch.clear());
}

}  // namespace krOcclusion
