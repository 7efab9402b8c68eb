/*
 * Bakes occlusion for mesh vertices, with rays that start slightly inside the triangles. A mesh
 * that passes the checks gets an inset copy of its vertices, which forms a SampleArray together
 * with the mesh's normals and the output channel. The work items made from these share one context
 * and run together in runItems, so meshes and channels must stay alive until the call returns.
 */
#include "occlusion/computeAttributes.h"

#include "krOS/StopWatch.h"
#include "occlusion/TaskBatcher.h"

namespace krOcclusion {
namespace {

using krGeom::CompactMesh;
using krLinear::PointFlt;
using krLinear::VectorFlt;

constexpr float kMostInwards = 0.3f;  // of the way to the middles of the triangles

// The vertices, moved along the surface to a place a little inside their triangles. At the foot of
// a part the vertices themselves lie in the floor, and would see what is below it.
std::vector<krGeom::MeshVertex> insetVertices(const CompactMesh& mesh, float offset) {
  std::vector<VectorFlt> inwards(mesh.getNumVertices(), VectorFlt(0, 0, 0));
  for (const krGeom::MeshTriangle& t : std::span(mesh.getTriangles(), mesh.getNumTriangles())) {
    const auto corner = [&](int i) { return PointFlt(mesh.getVertices()[t[i]]); };
    // A third of the sum of the two edges leads from the corner to the triangle's centroid. Around
    // an inner vertex of an even, flat mesh these cancel out, and it stays in place.
    for (const int i : {0, 1, 2})
      inwards[t[i]] += ((corner((i + 1) % 3) - corner(i)) + (corner((i + 2) % 3) - corner(i))) / 3;
  }
  std::vector<krGeom::MeshVertex> inset;
  for (int i = 0; i < mesh.getNumVertices(); ++i) {
    const VectorFlt normal(mesh.getNormals()[i]);
    // Taking away the part along the normal keeps the shift in the tangent plane; this relies on
    // normals of length 1.
    const VectorFlt along = inwards[i] - normal * (inwards[i] * normal);
    const float length = along.length();
    // With an offset of 0.01, a shift of length 0.5 is scaled by 0.02 and moves the vertex by
    // 0.01, while one of length 0.02 is held to 0.3 of itself, 0.006.
    const PointFlt place = PointFlt(mesh.getVertices()[i]) +
                           along * (length > 0 ? std::min(offset / length, kMostInwards) : 0);
    inset.push_back({place.x, place.y, place.z});
  }
  return inset;
}

}  // namespace

void computeAttributes(const Options& options, const Octree* octree,
                       const kr::vector<kr::Reference<krGeom::CompactMesh>>& meshes,
                       const kr::vector<krGeom::MeshAttributes*>& values,
                       krUtil::Progress* progress) {
  if (!octree || octree->isEmpty() || meshes.isEmpty()) return;
  krOS::StopWatch watch;
  watch.start();
  SampleContext context(numBakeThreads(), options, *octree);
  WorkItems items;
  // Sized up front and declared outside the loop, as the sample arrays point into these vectors
  // until runItems returns.
  std::vector<std::vector<krGeom::MeshVertex>> places(meshes.size());
  for (int i = 0; i < std::min(meshes.size(), values.size()); ++i) {
    const CompactMesh* mesh = meshes[i].get();
    if (!mesh || !mesh->getNormals() || !values[i] || values[i]->getNumComponents() != 1 ||
        values[i]->getNumElements() != mesh->getNumVertices())
      continue;
    places[i] = insetVertices(*mesh, options.normalOffset);
    const SampleArray array{mesh->getNumVertices(), 0, places[i].data(), mesh->getNormals(),
                            values[i]->asFloat()};
    items.push_back(std::make_unique<SampleArrayTaskObject>(context, array));
  }
  runItems(std::move(items), context.options().numSamples, progress);
  debugChannel().print("Per-vertex occlusion: %.0f seconds.\n", watch.clear());
}

}  // namespace krOcclusion
