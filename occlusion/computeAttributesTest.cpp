/*
 * Checks baked vertex values against known results, and that neither the unit of length nor the
 * number of threads matters. The tests go through bake, which sets the channels to -1 before it
 * calls computeAttributes, so that a vertex left unwritten shows. Skipped meshes and cancellation
 * are recognized by this mark.
 */
#include <gtest/gtest.h>

#include "occlusion/TestOccluders.h"
#include "occlusion/computeAttributes.h"

namespace krOcclusion {
namespace {

using namespace test;

// The values of all meshes in a row; -1 where none was written.
std::vector<float> bake(const Options& options, const Mesh& occluders,
                        const kr::vector<Mesh>& meshes, krUtil::Progress* progress = nullptr) {
  // The extra triangle stays in the caller's mesh; baking twice with the same occluders adds a
  // second one.
  const int count = occluders->getNumTriangles();
  occluders->resizeTriangleArray(count + 1);
  occluders->getTriangles()[count] = {{0, 1, 1 << 28}};  // no such vertex: it must not count
  Octree octree;
  octree.initialize(occluders.get(), 16);
  kr::vector<krGeom::MeshAttributes*> channels;
  for (const Mesh& mesh : meshes) {
    channels.append(mesh->allocAttributes("value", 1));
    std::fill_n(channels.back()->asFloat(), mesh->getNumVertices(), -1);
  }
  computeAttributes(options, &octree, meshes, channels, progress);
  std::vector<float> values;
  for (const auto* channel : channels)
    values.insert(values.end(), channel->asFloat(), channel->asFloat() + channel->getNumElements());
  return values;
}

Mesh makeMat(double unit, int n) {
  return makeQuad({0.1 * unit, 0, 0}, {unit, 0, 0}, {0, unit, 0}, n);
}

TEST(computeAttributes, MeetsClosedFormsInMillimetresAndMetres) {
  for (const auto& [setting, open] : kClosedForms)
    for (double unit : {1.0, 0.001})
      for (bool adaptive : {false, true}) {
        // The offset shrinks with the unit, from 0.01 to 0.00001, so that both scenes differ in
        // nothing but scale.
        Options options{.normalOffset = float(0.01 * unit), .adaptive = adaptive};
        options.adaptiveMinSamples = 101;
        // A tolerance of 0 asks for the exact value; beside the wall the sampled share may be off
        // by 0.04.
        for (float value : bake(options, makeOccluders(setting, unit), {makeMat(unit, 5)}))
          ASSERT_NEAR(value, open, setting == kWall ? 0.04 : 0) << unit << ' ' << adaptive;
      }
}

TEST(computeAttributes, AWallIsAsDarkAtItsFootAsAbove) {
  // The lowest of its three rows is at z = 0 and the normals are level, so without the inset these
  // points would start in the plane of the floor.
  const Mesh wall = makeQuad({0, 0, 0}, {0, 1, 0}, {0, 0, 1}, 3);
  for (float value : bake({.normalOffset = 0.01f}, makeOccluders(kOpenPlane), {wall}))
    EXPECT_NEAR(value, 0.5, 0.05);
}

TEST(computeAttributes, WeighsHitsByTheirDistance) {
  const Mesh ceiling = makeQuad({-100, -100, 1}, {200, 0, 0}, {0, 200, 0});
  Options options{.minCosine = 0, .useFalloff = true};
  // Rays within 60 degrees of the normal, half of all, meet the ceiling within 2.
  options.falloff = [](double distance) { return distance < 2 ? 7.0 : -3.0; };
  // The expected half needs the weights 7 and -3 to be held to 1 and 0, so that half of the rays
  // count in full and the others not at all.
  EXPECT_NEAR(bake(options, ceiling, {makeMat(1, 2)})[0], 0.5, 0.02);
  // Without a single ray the value has to be 0, not the result of a division by zero.
  options = {.numSamples = 0, .useFalloff = true};
  EXPECT_EQ(bake(options, ceiling, {makeMat(1, 2)})[0], 0);
}

TEST(computeAttributes, IsTheSameOnAnyNumberOfThreadsAndSkipsMeshesWithoutNormals) {
  kr::vector<Mesh> meshes = {makeMat(1, 2), makeMat(1, 47)};
  meshes[0]->deleteNormals();
  for (int n = 2; n < 16; ++n) meshes.append(makeMat(1, n));
  const Options options{.normalOffset = 0.01f};
  const std::vector<float> alone = bake(options, makeOccluders(kWall), meshes);
  // The four belong to the first mesh, 2 by 2 vertices, which has lost its normals.
  EXPECT_EQ(std::ranges::count(alone, -1), 4);

  const Threads threads(4);
  krUtil::Progress progress;
  EXPECT_EQ(bake(options, makeOccluders(kWall), meshes, &progress), alone);
  EXPECT_NEAR(progress.get(), 1, 1e-9);
  progress.cancel();
  // Cancelled before it starts, the bake must leave the whole row at -1.
  EXPECT_EQ(std::ranges::max(bake(options, makeOccluders(kWall), meshes, &progress)), -1);
}

}  // namespace
}  // namespace krOcclusion
