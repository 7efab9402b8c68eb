/*
 * Bakes small textures and compares their texels with known results: closed forms, a dark room and
 * a light floor, a sliver in uv space, and white for meshes that cannot be baked. The helper bake
 * builds an octree of the occluders, sets a size directly in Textures and calls computeTextures.
 * The last test casts no rays and checks how computeResolutions turns lengths into texels.
 */
#include <gtest/gtest.h>

#include <deque>

#include "nq/TestShapes.h"
#include "nq/nq_topo.h"
#include "occlusion/TestOccluders.h"
#include "occlusion/computeTextures.h"

namespace krOcclusion {
namespace {

using namespace test;
using krLinear::Point;
using Texels = std::vector<unsigned char>;

// Holds the images in a deque, where references stay valid as more are added at the end. Making
// m_resolutions public lets a test choose a size without computeResolutions.
struct Textures : TextureSet {
  void initialize(bool, unsigned char value) override {
    for (const auto& size : m_resolutions)
      std::fill_n(images.emplace_back(size.width, size.height).pixels(), size.width * size.height,
                  value);
  }
  krImage::TypedImage<unsigned char>& getTexture(int i) override { return images[i]; }
  using TextureSet::m_resolutions;

  std::deque<krImage::TypedImage<unsigned char>> images;
};

nq_surface* newPlane(Point corner, double width, double height) {
  return kr::Reference(makePlane(corner, {width, 0, 0}, {0, height, 0}))->toNQ();
}

Texels bake(const Options& options, const Mesh& occluders, const Surface& surface, int side = 12) {
  Octree octree;
  octree.initialize(occluders.get(), 16);
  Textures textures;
  textures.m_resolutions = {{0, 0, side, side}};
  computeTextures(options, &octree, {surface}, textures, nullptr);
  return Texels(textures.images[0].pixels(), textures.images[0].pixels() + side * side);
}

TEST(computeTextures, MeetsClosedFormsOnMeshesSurfacesAndFaces) {
  for (const auto& [setting, open] : kClosedForms)
    for (double unit : {1.0, 0.001})
      for (int kind = 0; kind < 4; ++kind) {
        // The surface lies below the floor; only moving its points onto the mesh lets in light.
        const Point below(0, 0, -0.005 * unit);
        // At 0.005 units below the floor and with an offset of 0.003, the points would still be
        // 0.002 under it if they were not moved.
        const shapes::Owned<nq_face> face = nq_face_srf(newPlane(below, unit, unit));
        Surface surface;
        surface.mesh = makeQuad({}, {unit, 0, 0}, {0, unit, 0}, 3);
        surface.transform.translate(float(0.1 * unit), 0, 0);
        Octree meshOctree;
        // Built from the mesh as it is, without the shift in surface.transform.
        meshOctree.initialize(surface.mesh.get(), 12);
        surface.meshOctree = &meshOctree;
        // Kind 0 bakes the mesh alone, 1 and 2 the surface, the latter by chord length, and 3 the
        // face; 2 and 3 also turn on sample culling.
        if (kind == 1 || kind == 2) surface.surface = face->srf;
        if (kind == 3) surface.face = face;
        const Options options{.useChordLength = kind == 2,
                              .normalOffset = float(0.003 * unit),
                              .sampleCulling = kind >= 2};
        for (int texel : bake(options, makeOccluders(setting, unit), surface))
          ASSERT_NEAR(texel, 255 * open, setting == kWall ? 8 : 0) << unit << ' ' << kind;
      }
}

// Where a body stands on a floor, the floor goes on as light as beside it. A room that stands there
// has solid walls.
TEST(computeTextures, ARoomIsDarkInsideButABodyLeavesNoDarkPlace) {
  const Mesh floor = makeQuad({}, {1, 0, 0}, {0, 1, 0});
  Surface surface;
  surface.mesh = floor;
  for (const bool isRoom : {false, true}) {
    kr::vector<Mesh> parts = makeBox({0.2, 0.2, 0}, {0.6, 0.6, 0.4}, kAll - kFloor);
    // The inner walls lie 0.05 inside those of the body. As the edges run downwards, the side
    // called ceiling is the one at the floor, and leaving it out opens the room below.
    if (isRoom)  // from its upper corner on it looks inwards
      for (const Mesh& wall : makeBox({0.75, 0.75, 0.35}, {-0.5, -0.5, -0.35}, kAll - kCeiling))
        parts.append(wall);
    parts.append(floor);
    const Texels texels = bake({.normalOffset = 0.003f}, join(parts), surface, 40);
    // Texel 20 of row 20 is near the middle of the floor, under the box; texel 4 is at about 0.11,
    // short of the box's side at 0.2.
    const int middle = texels[20 * 40 + 20], beside = texels[20 * 40 + 4];
    EXPECT_GT(beside, 100);
    EXPECT_NEAR(middle, isRoom ? 0 : beside, isRoom ? 0 : 40);
  }
}

TEST(computeTextures, IsTheSameOnAnyNumberOfThreads) {
  Surface surface;
  surface.mesh = makeQuad({0.1, 0, 0}, {150, 0, 0}, {0, 150, 0});
  const Options options{.normalOffset = 0.01f};
  const Texels alone = bake(options, makeOccluders(kWall), surface, 40);
  // A uniform image would make the comparison on four threads say nothing, so the dark and the
  // light end must differ.
  EXPECT_LT(alone[0] + 50, alone[39]);  // u leads away from the wall
  const Threads threads(4);
  EXPECT_EQ(bake(options, makeOccluders(kWall), surface, 40), alone);
}

TEST(computeTextures, BakesAMeshThatPassesBetweenAllTexels) {
  Surface surface;
  surface.mesh = makeQuad({0.1, 0, 0}, {1, 0, 0}, {0, 1, 0});
  // The corners get v = u or v = u + 0.0001, so the range is still about 1 by 1 while the mesh
  // covers a ten-thousandth of it.
  for (krGeom::MeshUV& uv : std::span(surface.mesh->getUVs(), 4))
    uv.set(uv.u, uv.u + 1e-4f * uv.v);  // a sliver along the diagonal of its range
  Octree octree;
  const Mesh wall = makeOccluders(kWall);
  octree.initialize(wall.get(), 16);
  Textures textures;
  // A centre on the diagonal would need 7(2i + 1) = 6(2j + 1), odd against even. The nearest ones
  // miss it by 1/84, far more than the sliver's 0.0001.
  textures.m_resolutions = {{0, 0, 6, 7}};  // even by odd, so that no centre is on the diagonal
  computeTextures({.normalOffset = 0.003f}, &octree, {surface}, textures, nullptr);
  for (int texel : std::span(textures.images[0].pixels(), 6 * 7)) ASSERT_NEAR(texel, 128, 10);
}

TEST(computeTextures, LeavesMeshesWithoutUvsNormalsOrAreaWhite) {
  for (int fault = 0; fault < 3; ++fault) {
    Surface surface;
    surface.mesh = makeQuad({}, {1, 0, 0}, {0, 1, 0});
    if (fault == 0) surface.mesh->deleteUVs();
    if (fault == 1) surface.mesh->deleteNormals();
    if (fault == 2) std::fill_n(surface.mesh->getUVsRaw(), 8, 0.5f);
    // In a closed box a baked texel would be dark, so white shows that the mesh was passed over.
    EXPECT_EQ(bake({}, makeOccluders(kClosedBox), surface), Texels(144, 255)) << fault;
  }
}

TEST(TextureSet, SizesFollowTheSurfaceWithinLimits) {
  const struct {
    double width, height, boxSide;
    int texelsU, texelsV;
  } cases[] = {
      {40.5, 20.5, 1024, 40, 20}, {3000.5, 1000.5, 1024, 2048, 682},
      {1, 1000, 1024, 6, 600},    {9000, 2000.5, 1024, 2048, 1801},
      {40, 20, 0, 6, 6},
  };
  // With one texel for a unit, 3000 by 1000 shrinks to 2048 by 682, and 1 by 1000 is raised to 6
  // by 1000, then cut to 600 by the aspect. 9000 exceeds the bound of about 4550 and counts as
  // half of that, 2274, so 2000 shrinks with it to 1801. A box of side 0 gives a scale of 0 and
  // thus the shortest sides.
  for (const auto& c : cases) {
    const shapes::Owned<nq_surface> plane = newPlane({}, c.width, c.height);
    Surface surface;
    surface.surface = plane;
    Textures textures;  // a flat box has two walls, so that a texel is 1 wide
    textures.setMinTileWidth(1);
    textures.computeResolutions({surface}, {Point(), Point(c.boxSide, c.boxSide, 0)}, 2, false);
    EXPECT_EQ(textures.m_resolutions[0].width, c.texelsU) << c.width;
    EXPECT_EQ(textures.m_resolutions[0].height, c.texelsV) << c.width;
  }
}

}  // namespace
}  // namespace krOcclusion
