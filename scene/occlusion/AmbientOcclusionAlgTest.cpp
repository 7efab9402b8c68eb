#include "Components/NacreneExt/NacreneAssetLibrary.h"
#include "occlusion/TestOccluders.h"
#include "scene/assets/NacreneParameterGroup.h"
#include "scene/lod/TestLevels.h"
#include "scene/occlusion/AmbientOcclusionAlg.h"
#include "scene/occlusion/OcclusionFiles.h"
#include "support/application/LocalizedStrings.h"
#include "support/images/TiffFile.h"

namespace krScene {
namespace {

using namespace test;
using namespace krOcclusion::test;
using krLinear::AffineMatrix;
using krString::IString;

Ref<MeshGeometry> nodeOf(const krSupport::GeometryData::Meshes& patches) {
  const Ref<MeshGeometry> node = new MeshGeometry;
  node->setId(Node::generateUniqueId(u"mesh"));
  node->getGeometryData()->compactMeshes() = patches;
  node->getGeometryData()->setLoadState(krSupport::GeometryData::kLoaded);
  return node;
}

// Four sides that meet in a point.
Ref<krGeom::CompactMesh> makeRoofOverMat() {
  const krGeom::MeshVertex corners[] = {
      {0.1f, 0, 0}, {1.1f, 0, 0}, {1.1f, 1, 0}, {0.1f, 1, 0}, {0.6f, 0.5f, 1}};
  const int triangles[] = {0, 1, 4, 1, 2, 4, 2, 3, 4, 3, 0, 4};
  const Ref<krGeom::CompactMesh> roof =
      new krGeom::CompactMesh(5, corners, nullptr, nullptr, nullptr);
  roof->copyTriangles(4, triangles);
  roof->allocUVArray();
  for (int i = 0; i < 5; ++i) roof->getUVs()[i].set(corners[i].x, corners[i].y);
  return roof;
}

enum Way { kVertices, kMeshTexture, kSurfaceTexture };

// A mat at the foot of the wall. Its first patch is empty.
struct Bake {
  Bake(Setting setting, Way way, const AffineMatrix& place = {})
      : way(way), room(nodeOf({makeOccluders(setting)})) {
    mat->insertChild(
        nodeOf({new krGeom::CompactMesh, makeQuad({0.1, 0, 0}, {1, 0, 0}, {0, 1, 0})}));
    if (way == kSurfaceTexture) {
      const auto surfaces = mat->getSurfaceData();
      surfaces->append(new krSupport::SurfaceDatum);
      surfaces->append(new krSupport::SurfaceDatum(makePlane({0.1, 0, 0}, {1, 0, 0}, {0, 1, 0})));
      surfaces->back()->setAreNormalsFlipped(true);  // the mesh knows better
      surfaces->setLoadState(krSupport::SurfaceData::kLoaded);
    }
    const auto root = groupOf({room, mat});
    root->setMatrix(place);
    alg.setOccludersRoot(root);
    alg.setUsePolyAttributes(way == kVertices);
    alg.addReceiver(mat);
  }

  // In the middle of the mat, from the file that its appearance names.
  double run() {
    EXPECT_TRUE(alg.prepareData());
    alg.compute();
    const auto properties = mat->getAppearance()->getObjectProperties();
    IString file;
    if (way == kVertices) {
      if (!properties || !properties->getOcclusionAttributesIndexed(0, file)) return -1;
      const std::string bytes = krOS::readFile(file);
      const auto patches = levelOf(*mat, 0).getGeometryData()->compactMeshes();
      EXPECT_EQ(bytes.size(), 4u + 8 + 4 * patches[0]->getNumVertices() + 8 + 16);
      float value;
      std::memcpy(&value, &bytes[bytes.size() - 4], 4);
      return value;
    }
    krSupport::TiffFile atlas;
    if (!properties || !properties->getOcclusionTexture(file) || !atlas.read(file)) return -1;
    const std::unique_ptr<unsigned char[]> pixels(atlas.getImageBuffer());
    const krUtil::Transform2d& t = mat->textureTransforms()[1];
    return pixels[int((t.scaleV / 2 + t.offsetV) * atlas.getHeight()) * atlas.getWidth() +
                  int((t.scaleU / 2 + t.offsetU) * atlas.getWidth())] /
           255.0;
  }

  WorkingFolder folder;
  Way way;
  Ref<MeshGeometry> room;
  Ref<LodGroup> mat = new LodGroup;
  AmbientOcclusionAlg alg;
};

// The last is a hall in millimetres, five kilometres away.
TEST(AmbientOcclusionAlg, MeetsClosedFormsInAnyUnitAndPlaceAndUnderMirrors) {
  for (const auto& [setting, open] : kClosedForms)
    for (Way way : {kVertices, kMeshTexture, kSurfaceTexture})
      for (const AffineMatrix& place : {shift(5, 6, 7), AffineMatrix().scale(-1e-3, 1e-3, 1e-3),
                                        shift(5e6, 5e6, 5e6).scale(50)})
        EXPECT_NEAR(Bake(setting, way, place).run(), open, 0.04) << way << ' ' << place(0, 0);
}

TEST(AmbientOcclusionAlg, APartKeepsItsOcclusionHoweverFarOthersStand) {
  for (Way way : {kVertices, kMeshTexture, kSurfaceTexture}) {
    Bake bake(kClosedBox, way);
    bake.room->getParent(0)->insertChild(nodeOf({makeQuad({1e6, 0, 0}, {1, 0, 0}, {0, 1, 0})}));
    EXPECT_NEAR(bake.run(), 0, 0.04) << way;
  }
}

// A long mat that ends in the middle of a closed room.
TEST(AmbientOcclusionAlg, ACornerInsideAnotherPartDarkensOnlyWhatIsInside) {
  for (const auto& [start, least, most] : {std::tuple(1000.0, 0.7, 1.0), {100.0, 0.0, 0.0}}) {
    Bake bake(kClosedBox, kVertices);
    levelOf(*bake.mat, 0).getGeometryData()->compactMeshes()[1] =
        makeQuad({start, 0, 100}, {-start, 0, 0}, {0, 10, 0});
    const double open = bake.run();
    EXPECT_GE(open, least);
    EXPECT_LE(open, most);
  }
}

TEST(AmbientOcclusionAlg, TakesPolygonsAndLeavesOutTrianglesWithoutTheirVertices) {
  for (Way way : {kVertices, kMeshTexture, kSurfaceTexture}) {
    Bake bake(kWall, way);
    krGeom::CompactMesh& room = *bake.room->getGeometryData()->compactMeshes()[0];
    room.resizePolyArrays(3 * room.getNumTriangles(), room.getNumTriangles());
    std::copy_n(room.getTrianglesRaw(), room.getNumPolyPoints(), room.getPolyPoints());
    std::fill_n(room.getPolyLengths(), room.getNumPolys(), 3);
    room.deleteTriangles();
    krGeom::CompactMesh& mat = *levelOf(*bake.mat, 0).getGeometryData()->compactMeshes()[1];
    mat.resizeTriangleArray(3);
    mat.getTriangles()[2] = {{0, 1, 1 << 28}};
    EXPECT_NEAR(bake.run(), 0.5, 0.04) << way;
  }
}

// Of a wall that stands on the floor.
TEST(AmbientOcclusionAlg, BrokenVerticesSpoilNoOthers) {
  Bake bake(kOpenPlane, kVertices);
  const Ref<krGeom::CompactMesh> wall = makeQuad({0, 0, 0}, {60, 0, 0}, {0, 0, 60}, 5);
  for (const int i : {7, 12, 18}) wall->getVertices()[i].z = NAN;
  levelOf(*bake.mat, 0).getGeometryData()->compactMeshes()[0] = wall;
  bake.run();
  IString file;
  bake.mat->getAppearance()->getObjectProperties()->getOcclusionAttributesIndexed(0, file);
  const std::string bytes = krOS::readFile(file);
  for (int i = 0; i < wall->getNumVertices(); ++i) {
    float value;
    std::memcpy(&value, &bytes[12 + 4 * i], 4);
    EXPECT_TRUE(std::isnan(wall->getVertices()[i].z) || (value > 0.45 && value < 0.7)) << value;
  }
}

// Both triangles lie at the same uvs, where a texture could hold the light of only one, or the uvs
// are all 0, as loaders leave them.
TEST(AmbientOcclusionAlg, MeshesWithoutUniqueUVsGetValuesAtTheirVertices) {
  const auto& [setting, open] = kClosedForms[1];
  for (const bool areAllZero : {false, true}) {
    Bake bake(setting, kMeshTexture);
    const auto mesh = dynamic_cast<MeshGeometry&>(*bake.mat->getChild(0)).getGeometryData();
    krGeom::MeshUV* const uvs = mesh->compactMeshes()[1]->getUVs();
    uvs[1] = uvs[2];
    if (areAllZero) std::fill_n(uvs, 4, krGeom::MeshUV{0, 0});
    bake.way = kVertices;
    EXPECT_NEAR(bake.run(), open, 0.04) << areAllZero;
  }
}

TEST(AmbientOcclusionAlg, CountsOnlyWhatIsShownOpaqueAndNearEnough) {
  Bake bake(kClosedBox, kVertices);
  bake.alg.setUseDropoffDistance(true);
  bake.alg.setDropoffDistance(90);  // the ceiling is at 100
  EXPECT_EQ(bake.run(), 1);
  bake.alg.setDropoffDistance(FLT_MAX);
  EXPECT_EQ(bake.run(), 0);
  const auto root = bake.room->getParent(0), building = groupOf({bake.room});
  root->removeChild(bake.room);
  root->insertChild(building);
  building->setIsVisible(false);
  EXPECT_EQ(bake.run(), 1);
  building->setIsVisible(true);
  bake.room->setMaterial(makeValues(u"transparencySource", u"alpha"));
  EXPECT_EQ(bake.run(), 1);
  bake.room->setMaterial(nullptr);
  building->setMaterial(makeValues(u"transparencySource", u"alpha"));
  EXPECT_EQ(bake.run(), 1);
  building->setMaterial(nullptr);

  bake.mat->setPatchesOneReversed(1, true);  // it looks down, onto a floor
  bake.alg.setUseEnvFloorPosition(true);
  bake.alg.setEnvFloorZcoord(0);
  EXPECT_LT(bake.run(), 0.1);
}

// As it is drawn: without a source the colour counts.
TEST(AmbientOcclusionAlg, WhatLiesBehindGlassIsLight) {
  NacreneExt::NacreneAssetLibrary library;
  library.loadSystemLibrary();
  const auto asset = [&](const IString& kind, const IString& transparency = {}) {
    const Appearance::Material material = new NacreneParameterGroup(library.createAsset(kind));
    if (const auto value = material->getParameterByName(u"material_Transparency"))
      value->setValueAsString(transparency);
    return material;
  };
  const auto colored = [](const IString& color) {
    const Appearance::Material material = makeValues(u"diffuseSource", u"color");
    material->createParameter(u"transparencyColor", krSupport::Parameter::kDouble4, color);
    return material;
  };
  const struct {
    Appearance::Material material;
    double open;
  } cases[] = {{colored(u"0 0 0 1"), 0},     {colored(u"0.5 0 0 1"), 1},
               {asset(u"Generic", u"0"), 0}, {asset(u"Generic", u"0.5"), 1},
               {asset(u"Metal"), 0},         {asset(u"Glazing"), 1},
               {asset(u"SolidGlass"), 1},    {asset(u"Water"), 1}};
  Bake bake(kClosedBox, kVertices);
  for (int i = 0; const auto& [material, open] : cases) {
    bake.room->setMaterial(material);
    EXPECT_EQ(bake.run(), open) << i++;
  }
  library.unloadLibrary();
}

// As one side of a coat is dark, whichever way it was wound.
TEST(AmbientOcclusionAlg, WithAutomaticNormalsTheLighterSideCounts) {
  for (Way way : {kVertices, kMeshTexture, kSurfaceTexture}) {
    Bake bake(kOpenPlane, way);
    bake.mat->setMatrix(shift(0, 0, 1));
    bake.mat->setPatchesOneReversed(1, true);
    EXPECT_LT(bake.run(), 0.1) << way;
    bake.mat->getAppearance()->forceDrawPropertyS(u"normal", u"automatic");
    EXPECT_GT(bake.run(), 0.9) << way;

    // As the underside of a closed part it sees only the floor.
    levelOf(*bake.mat, 0).getGeometryData()->compactMeshes()[0] = makeRoofOverMat();
    for (const bool reversed : {true, false}) {
      bake.mat->setPatchesOneReversed(1, reversed);
      EXPECT_LT(bake.run(), 0.1) << way << reversed;
    }
  }
}

// Its lower side is lighter, but the wall stands on the upper one. A roof over a wall has no
// shadow.
TEST(AmbientOcclusionAlg, WithAutomaticNormalsAGroundKeepsTheShadowOfWhatStandsOnIt) {
  for (Way way : {kVertices, kMeshTexture, kSurfaceTexture}) {
    for (const bool isRoof : {false, true}) {
      Bake bake(kWall, way);
      bake.room->getGeometryData()->compactMeshes()[0] =
          makeQuad({0, -9, 0}, {0, 18, 0}, {0, 0, isRoof ? -0.6 : 0.6});
      bake.mat->setPatchesOneReversed(1, isRoof);
      bake.mat->getAppearance()->forceDrawPropertyS(u"normal", u"automatic");
      EXPECT_EQ(bake.run() > 0.9, isRoof) << way;
    }
  }
}

// The room has no ceiling, and its walls are farther away than the drop-off distance.
TEST(AmbientOcclusionAlg, WithAutomaticNormalsAFloorBetweenWallsKeepsTheShadowOfWhatStandsOnIt) {
  Bake bake(kWall, kVertices);
  auto& patches = bake.room->getGeometryData()->compactMeshes();
  patches[0] = makeQuad({0, -0.5, 0}, {0, 2, 0}, {0, 0, 0.6});
  for (const double x : {-1, 2}) patches.append(makeQuad({x, -1, 0}, {0, 3, 0}, {0, 0, 9}));
  for (const double y : {-1, 2}) patches.append(makeQuad({-1, y, 0}, {3, 0, 0}, {0, 0, 9}));
  bake.mat->getAppearance()->forceDrawPropertyS(u"normal", u"automatic");
  bake.alg.setUseDropoffDistance(true);
  bake.alg.setDropoffDistance(1);
  EXPECT_LT(bake.run(), 0.9);
  bake.alg.setDropoffDistance(FLT_MAX);
}

// The mat is the floor of a tent that is wound to be seen from inside, where a chest stands. Where
// winding and normals disagree, the normals count.
TEST(AmbientOcclusionAlg, WithAutomaticNormalsARoomKeepsTheShadowsInIt) {
  for (const auto& [way, isOddlyWound] :
       {std::pair(kVertices, false), {kVertices, true}, {kMeshTexture, false}}) {
    Bake bake(kWall, way);
    bake.room->getGeometryData()->compactMeshes() = makeBox({0.5, 0.3, 0}, {0.2, 0.4, 0.3});
    for (const auto& side : bake.room->getGeometryData()->compactMeshes())
      for (auto& t : std::span(side->getTriangles(), isOddlyWound ? side->getNumTriangles() : 0))
        std::swap(t[0], t[1]);
    levelOf(*bake.mat, 0).getGeometryData()->compactMeshes()[0] = makeRoofOverMat();
    for (MeshGeometry* changed : {bake.room.get(), &levelOf(*bake.mat, 0)})
      changed->getGeometryData()->setLoadState(krSupport::GeometryData::kLoaded);  // for the boxes
    bake.mat->setPatchesOneReversed(0, true);
    bake.mat->getAppearance()->forceDrawPropertyS(u"normal", u"automatic");
    bake.alg.setResolutionFactor(0.1f);
    bake.alg.setUseDropoffDistance(true);
    bake.alg.setDropoffDistance(50);
    const double open = bake.run();
    EXPECT_GT(open, 0.1) << way;
    EXPECT_LT(open, 0.9) << way;
    bake.alg.setDropoffDistance(FLT_MAX);
  }
}

TEST(AmbientOcclusionAlg, TheDropoffDistanceHoldsBeforeAnythingWasDrawn) {
  Bake bake(kClosedBox, kVertices, AffineMatrix().scale(1e-3));
  const auto root = bake.room->getParent(0);
  const Ref<LodGroup> levels = new LodGroup;  // it has no box until a level is compiled
  root->removeChild(bake.room);
  levels->insertChild(bake.room);
  root->insertChild(levels);
  bake.alg.setUseDropoffDistance(true);
  bake.alg.setDropoffDistance(90);
  EXPECT_EQ(bake.run(), 1);
  bake.alg.setDropoffDistance(FLT_MAX);
}

TEST(AmbientOcclusionAlg, ProgramsThatBakeInOneFolderGetDifferentFiles) {
  const WorkingFolder folder;
  std::atomic<int> ours = 1, theirs = 1;
  EXPECT_NE(unusedOcclusionFile("AO", ours, ".tiff"), unusedOcclusionFile("AO", theirs, ".tiff"));
}

TEST(AmbientOcclusionAlg, CancellingLeavesTheSceneAsItWas) {
  // Cancels when the second receiver is loaded, which is after the first was baked.
  struct Canceller : krSupport::GeometryDataLoader {
    bool loadGeometry(Ref<krSupport::GeometryData>) override { return alg->cancel(), false; }
    bool loadSpline(Ref<krSupport::SurfaceData>) override { return false; }
    AmbientOcclusionAlg* alg;
  };
  for (Way way : {kVertices, kMeshTexture}) {
    Bake bake(kWall, way);
    const Ref<MeshGeometry> paged = new MeshGeometry;
    paged->setIsVisible(false);
    bake.mat->getParent(0)->insertChild(paged);
    bake.alg.addReceiver(paged);
    const Ref<Canceller> canceller = new Canceller;
    canceller->alg = &bake.alg;
    krSupport::GeometryDataManager::instance().addGeometryDataLoader(canceller);
    EXPECT_EQ(bake.run(), -1);
    krSupport::GeometryDataManager::instance().removeGeometryDataLoader(canceller);

    EXPECT_TRUE(bake.alg.cancelled());
    EXPECT_FALSE(bake.mat->hasTextureTransforms());
    const MeshGeometry& level = levelOf(*bake.mat, 0);
    const krString::CString name = level.getUniqueId().asUTF8();
    EXPECT_FALSE(level.getGeometryData()->reloadAttribute(name));
    EXPECT_EQ(level.getGeometryData()->compactMeshes()[1]->getAttributes(name), nullptr);

    EXPECT_NEAR(bake.run(), 0.5, 0.04);
    EXPECT_EQ(level.getGeometryData()->compactMeshes()[1]->getAttributes(name) != nullptr,
              way == kVertices);
  }
}

TEST(AmbientOcclusionAlg, TellsItsProgressInTheWordsOfTheHost) {
  krSupport::LocalizedStrings::instance().setString(0, u"Waiting");
  krSupport::LocalizedStrings::instance().setString(2, u"");
  Bake bake(kOpenPlane, kVertices);
  EXPECT_FALSE(bake.alg.addReceiver(new Group));
  EXPECT_EQ(bake.alg.getProgressDescription(), u"Waiting");
  bake.run();
  const auto tells = [&](const char* text) {
    return std::string(bake.alg.getProgressDescription().asUTF8()).starts_with(text);
  };
  EXPECT_TRUE(tells("99.99%    ."));
  krSupport::LocalizedStrings::instance().setString(2, u"Baking %.");
  EXPECT_TRUE(tells("Baking 99.99%    ."));
}

}  // namespace
}  // namespace krScene
