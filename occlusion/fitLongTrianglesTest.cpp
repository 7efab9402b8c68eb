#include <gtest/gtest.h>

#include "occlusion/TestOccluders.h"
#include "occlusion/computeAttributes.h"
#include "occlusion/fitLongTriangles.h"

namespace krOcclusion {
namespace {

using namespace test;

// The fitted values of patches among others.
std::vector<float> bake(const kr::vector<Mesh>& patches, const kr::vector<Mesh>& others) {
  kr::list<krGeom::MeshPlacement> placements;
  kr::vector<krGeom::MeshAttributes*> values;
  for (const Mesh& patch : patches) {
    placements.append({{}, patch.get()});
    values.append(patch->allocAttributes("value", 1));
  }
  for (const Mesh& other : others) placements.append({{}, other.get()});
  krGeom::CompactMesh occluders;
  meshConcatenate(occluders, placements, nullptr, nullptr);
  Octree octree;
  octree.initialize(&occluders, 12);
  const Options options{.normalOffset = 0.02f};
  computeAttributes(options, &octree, patches, values, nullptr);
  krUtil::Progress progress;
  fitLongTriangles(options, octree, patches, values, 4, progress);
  std::vector<float> all;
  for (const auto* channel : values)
    all.insert(all.end(), channel->asFloat(), channel->asFloat() + channel->getNumElements());
  return all;
}

// Its corners are inside the frame.
TEST(fitLongTriangles, AnInsetPanelIsNotBlack) {
  kr::vector<Mesh> frame;
  for (const double side : {-5, 95}) {
    for (const Mesh& wall : makeBox({side, -5, -5}, {10, 110, 10})) frame.append(wall);
    for (const Mesh& wall : makeBox({-5, side, -5}, {110, 10, 10})) frame.append(wall);
  }
  for (const float value : bake({makeQuad({0, 0, 0}, {100, 0, 0}, {0, 100, 0})}, frame))
    EXPECT_GT(value, 0.6);
}

// Only the second one lies in the shadow of a block.
TEST(fitLongTriangles, PatchesThatMeetSmoothlyHaveOneValueThere) {
  const std::vector<float> values = bake({makeQuad({0, 0, 0}, {100, 0, 0}, {0, 100, 0}),
                                          makeQuad({100, 0, 0}, {100, 0, 10}, {0, 100, 0})},
                                         makeBox({120, 20, 0}, {60, 60, 90}));
  EXPECT_EQ(values[1], values[4]);
  EXPECT_EQ(values[3], values[6]);
  EXPECT_LT(values[1], values[0]);
}

}  // namespace
}  // namespace krOcclusion
