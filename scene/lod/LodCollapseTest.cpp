/*
 * Builds small groups of triangles below a collapsing node, merges them and checks what comes out,
 * what stays out and what comes back. The merged levels are read through GeometryDataManager,
 * where the position of a vertex tells which part a mesh came from, at which level and under which
 * matrix. The manager is a single shared instance, so tests that add a loader of their own remove
 * it at the end. The occlusion tests go through real files in a WorkingFolder.
 */
#include "scene/lod/LodCollapse.h"
#include "scene/lod/TestLevels.h"
#include "scene/occlusion/OcclusionFiles.h"
#include "scene/visitors/DuplicateVisitor.h"
#include "support/images/TiffFile.h"
#include "support/paging/GeometryDataManager.h"

namespace krScene {
namespace {

using namespace test;
using krLinear::Point;
using krSupport::GeometryData;
using krSupport::GeometryDataManager;

// The text matters: the ids of the merged levels begin with it, as in all_Mesh_L2, and tests look
// these up. The node comes back uncollapsed.
Ref<LodCollapse> collapseOf(std::initializer_list<Ref<Node>> children) {
  const Ref<LodCollapse> node = make<LodCollapse>(u"all");
  for (const auto& child : children) node->insertChild(child);
  return node;
}

// Drops what is loaded before asking again, so that the meshes are made afresh. They are read
// right after the request, which must have finished by then. The reference points into data of the
// level, so it is good only while the node keeps that level.
const GeometryData::Meshes& load(const Node& node, int level) {
  const auto data = levelOf(node, level).getGeometryData();
  GeometryDataManager::instance().requestUnload(data, nullptr, true);
  GeometryDataManager::instance().requestLoad(data, nullptr, true);
  return data->compactMeshes();
}

// In level n of makeLevels this vertex lies at (n+1, n+1, n+1) before any matrix, so level 4 of a
// group shifted by 10 gives (15, 5, 5).
Point tipOf(const Ref<krGeom::CompactMesh>& mesh) { return mesh->getVertices()[2].asPoint(); }

TEST(LodCollapse, MergesTheLevelsInPlaceAndGivesTheSubgraphBack) {
  // Of the groups in this test only `five` and `mirrored` count, so the merged node gets 3 levels.
  // The single level of `hidden` would otherwise bring that down to 1.
  const auto five = makeLevels(5, shift(10)), hidden = makeLevels(1);
  const auto mirrored = makeLevels(3, krLinear::AffineMatrix().scale(-1, 1, 1));
  hidden->setIsVisible(false);
  mirrored->setPatchesOneDeleted(0, true);
  const Ref<LodCollapse> inner = new LodCollapse;  // not collapsed, so just a group
  inner->insertChild(mirrored);
  inner->setMatrix(shift(100));
  const auto switchedOff = groupOf({groupOf({makeLevels(2)})}), deleted = groupOf({makeLevels(2)});
  const auto variant = makeLevels(1);
  switchedOff->setIsVisible(false);
  variant->setIsAlternateVisible(false);
  deleted->setIsDeleted(true);
  const auto node = collapseOf({five, hidden, variant, makeLevels(0), switchedOff, deleted, inner});
  // The node's own matrix must not go into the merged vertices, or it would apply twice. The tips
  // expected below therefore lack the 1000.
  node->setMatrix(shift(0, 1000));
  // This second path to `five` makes an eighth child but no third mesh: a part reached twice is
  // merged once.
  node->insertChild(groupOf({five}));  // which stays where it is

  ASSERT_TRUE(node->collapse());
  ASSERT_EQ(node->childCount(), 3);
  EXPECT_FALSE(node->isDirty(LodCollapse::kDirtyLodCollapse));
  EXPECT_EQ(node->getChild(2)->getUniqueId(), u"all_Mesh_L2");
  EXPECT_EQ(five->getCollapseRoot(), node.get());
  // The patches of the parts are numbered one after the other: patch 0 of `mirrored` becomes 1,
  // and its deleted bit moves along.
  EXPECT_FALSE(node->getPatchesDeleted().testBit(0));
  EXPECT_TRUE(node->getPatchesDeleted().testBit(1));
  Ref<LodCollapse>(new LodCollapse(*node)).reset();  // a copy's end leaves the loader in place
  for (int level = 0; level < 3; ++level) {
    const auto& meshes = load(*node, level);
    ASSERT_EQ(meshes.size(), 2);
    // Levels are spread from the coarsest to the finest. Of five, the merged levels use 0, 2 and
    // 4, so a is 1, 3 and 5; of three they use 0, 1 and 2, so b is 1, 2 and 3.
    const double a = 2 * level + 1, b = level + 1;
    EXPECT_EQ(tipOf(meshes[0]), Point(10 + a, a, a));
    EXPECT_EQ(tipOf(meshes[1]), Point(100 - b, b, b));
    // Mirroring reverses the winding, so the merge has to turn it back, say from 0, 1, 2 to 0, 2,
    // 1. There (0 + 2) % 3 is 2, the next index; unturned, that would be 1.
    const krGeom::MeshTriangle turned = meshes[1]->getTriangles()[0];
    EXPECT_EQ((turned[0] + 2) % 3, turned[1]);
  }

  const int loaders = GeometryDataManager::instance().getLoaders().size();
  EXPECT_TRUE(node->resetCollapseState());
  EXPECT_EQ(GeometryDataManager::instance().getLoaders().size(), loaders - 1);
  EXPECT_EQ(node->childCount(), 8);
  EXPECT_EQ(Point() * worldOf(*five), Point(10, 1000, 0));
  EXPECT_TRUE(node->isDirty(LodCollapse::kDirtyLodCollapse));
}

TEST(LodCollapse, ADuplicateMergesDuplicatesOfTheSameParts) {
  // The fewest levels is 1, so the first group contributes its finest, with the tip at (12, 2, 2).
  const auto node = collapseOf({makeLevels(2, shift(10)), makeLevels(1)});
  ASSERT_TRUE(node->collapse());
  using V = DuplicateVisitor;
  V duplicator(V::kDuplicateHierarchy | V::kDuplicateShareGeometry | V::kDuplicateRename |
               V::kDuplicateMatrix);
  node->accept(duplicator);
  auto& copy = dynamic_cast<LodCollapse&>(*duplicator.getDuplicate(node));
  EXPECT_TRUE(copy.collapse());
  EXPECT_EQ(copy.getCollapseChildCount(), 2);
  ASSERT_EQ(copy.childCount(), 1);
  const auto &meshes = load(copy, 0), &originals = load(*node, 0);
  ASSERT_EQ(meshes.size(), 2);
  for (int i : {0, 1}) EXPECT_EQ(tipOf(meshes[i]), tipOf(originals[i]));
}

TEST(LodCollapse, WaitsForOriginalsButNotForDataThatCannotBeLoaded) {
  const auto group = makeLevels(1), lost = makeLevels(1);
  levelOf(*lost, 0).setGeometryData(new GeometryData);
  lost->setPatchesOneReversed(0, true);
  group->setProperty(Node::kOriginal, false);
  const auto node = collapseOf({});
  EXPECT_TRUE(node->collapse());
  node->insertChild(lost);
  node->insertChild(group);
  EXPECT_FALSE(node->hasProperty(Node::kCollapsed));
  // Clears the flags first, so that the check after the failed collapse can show that the attempt
  // left the group alone.
  clean(*node);
  EXPECT_FALSE(node->collapse());
  EXPECT_FALSE(group->isDirty());
  group->setProperty(Node::kOriginal, true);
  ASSERT_TRUE(node->collapse());
  EXPECT_EQ(load(*node, 0).size(), 1);
}

TEST(LodCollapse, MergesAgainWhenWhatWasMissingIsLoaded) {
  struct Loader : krSupport::GeometryDataLoader {
    bool loadGeometry(Ref<GeometryData> data) override {
      if (works && data == own) addTriangle(*data, 7);
      return works && data == own;
    }
    bool loadSpline(Ref<krSupport::SurfaceData>) override { return false; }
    krString::IString getGeometryId() override { return u"late"; }
    const Ref<GeometryData> own = new GeometryData;
    bool works = false;
  };
  const Ref<Loader> loader = new Loader;
  GeometryDataManager& manager = GeometryDataManager::instance();
  manager.addGeometryDataLoader(loader);
  const auto late = makeLevels(1);
  levelOf(*late, 0).setGeometryData(loader->own);
  const auto node = collapseOf({late, makeLevels(1)});
  ASSERT_TRUE(node->collapse());
  EXPECT_EQ(load(*node, 0).size(), 1);
  // Being incomplete is no reason to merge again by itself, or the node would collapse over and
  // over with the same result.
  EXPECT_FALSE(node->isDirty(LodCollapse::kDirtyLodCollapse));

  loader->works = true;
  manager.requestLoad(loader->own, nullptr, true);
  EXPECT_TRUE(node->isDirty(LodCollapse::kDirtyLodCollapse));
  ASSERT_TRUE(node->collapse());
  const auto& meshes = load(*node, 0);
  ASSERT_EQ(meshes.size(), 2);
  EXPECT_EQ(tipOf(meshes[0]), Point(7, 7, 7));
  EXPECT_FALSE(node->isDirty(LodCollapse::kDirtyLodCollapse));
  manager.removeGeometryDataLoader(loader);
}

TEST(LodCollapse, ReadsEqualPartsOnceAndDifferentOnesOneAfterTheOther) {
  struct Loader : krSupport::GeometryDataLoader {
    bool loadGeometry(Ref<GeometryData> data) override {
      const int part = data == parts[0] ? 0 : 1;
      if (data != parts[part]) return false;
      addTriangle(*data, part + 1);
      ++reads[part];
      // While one part is read the other must not be in memory. That holds only if the merge is
      // done with a part, and has unloaded it, before it asks for the next.
      EXPECT_EQ(parts[1 - part]->getLoadState(), GeometryData::kUnloaded);
      return true;
    }
    bool loadSpline(Ref<krSupport::SurfaceData>) override { return false; }
    const Ref<GeometryData> parts[2] = {new GeometryData, new GeometryData};
    int reads[2] = {};
  };
  const Ref<Loader> loader = new Loader;
  GeometryDataManager::instance().addGeometryDataLoader(loader);
  const auto node = collapseOf({});
  for (int i = 0; i < 6; ++i) {
    const auto placed = makeLevels(1, shift(10 * i));
    levelOf(*placed, 0).setGeometryData(loader->parts[i / 3]);
    node->insertChild(placed);
  }
  ASSERT_TRUE(node->collapse());
  const auto& meshes = load(*node, 0);
  ASSERT_EQ(meshes.size(), 6);
  // The shared vertices have to be copied for each group before its matrix is applied. Group 4
  // uses the second part, so its tip is at 40 + 1 + 1 = 42.
  for (int i = 0; i < 6; ++i) EXPECT_EQ(tipOf(meshes[i]).x, 10 * i + i / 3 + 1);
  for (int part : {0, 1}) {
    EXPECT_EQ(loader->reads[part], 1);
    EXPECT_EQ(loader->parts[part]->getLoadState(), GeometryData::kUnloaded);
  }
  GeometryDataManager::instance().removeGeometryDataLoader(loader);
}

TEST(LodCollapse, TakesTheExactPlaceOfAGroupAndGivesItBack) {
  const auto part = makeLevels(2);
  // With a sibling on each side, a node put at the front or the end would fail the checks on child
  // 1.
  const auto group = groupOf({part}), root = groupOf({new Node, group, new Node});
  group->setUniqueId(u"door");
  group->setMatrix(shift(3));
  group->setIsAlternateVisible(false);
  group->setIsDeleted(true);
  root->setProperty(Node::kDefault, true);
  const Ref<LodCollapse> node = new LodCollapse;
  EXPECT_EQ(node->setCollapseGroup(nullptr), nullptr);
  EXPECT_EQ(node->setCollapseGroup(group), node.get());
  EXPECT_EQ(root->getChild(1), Node::getNodeById(u"door"));
  EXPECT_TRUE(node->isCollapsed() && node->hasProperty(Node::kDefault, true));
  EXPECT_EQ(node->getCollapseChild(0), part.get());
  EXPECT_TRUE(node->getIsVisible() && !node->getIsAlternateVisible() && node->getIsDeleted());

  DuplicateVisitor duplicator(DuplicateVisitor::kDuplicateCopyConstruct);
  node->accept(duplicator);
  EXPECT_EQ(worldOf(dynamic_cast<LodCollapse&>(*duplicator.getDuplicate(node))), shift(3));

  // Changed while the node stands in for the group, so the plain group made next has to receive
  // it.
  node->getAppearance()->addClipLight(u"cut", makeValues(u"a", u"b"));
  const auto plain = node->setCollapseGroup(nullptr);
  EXPECT_EQ(root->getChild(1), plain.get());
  EXPECT_EQ(plain->getUniqueId(), u"door");
  EXPECT_EQ(plain->getAppearance()->getNumClipLights(), 1);
  EXPECT_EQ(worldOf(*part), shift(3));
  EXPECT_EQ(part->getCollapseRoot(), nullptr);
  EXPECT_TRUE(part->hasProperty(Node::kSelectable));
  EXPECT_TRUE(plain->getIsVisible() && !plain->getIsAlternateVisible() && plain->getIsDeleted());
  EXPECT_EQ(levelOf(*part, 0).getState(), MeshGeometry::kCompiled);  // or it is read again
}

TEST(LodCollapse, MergesSurfaces) {
  // A scale of -2 on three axes has the determinant -8, so it mirrors and the normals have to
  // flip.
  const auto group = makeLevels(1, krLinear::AffineMatrix(-2.0));
  group->getSurfaceData()->append(new krSupport::SurfaceDatum(new krNQ::nqCompactSurface));
  group->getSurfaceData()->setLoadState(krSupport::SurfaceData::kLoaded);
  const auto node = collapseOf({group});
  ASSERT_TRUE(node->collapse());
  GeometryDataManager::instance().requestLoad(node->getSurfaceData(), nullptr, true);
  ASSERT_EQ(node->getSurfaceData()->size(), 1);
  EXPECT_TRUE((*node->getSurfaceData())[0]->areNormalsFlipped());
}

TEST(LodCollapse, KeepsOcclusionOfVertices) {
  const WorkingFolder folder;
  const auto without = makeLevels(1), with = makeLevels(1);
  for (const auto& group : {without, with})
    group->getAppearance()->forceDrawPropertyS(u"occlusionSource", u"color");
  // The values go by the id of their level. After the merge they go by that of the merged level,
  // hence all_Mesh_L0 below.
  const krString::CString name = levelOf(*with, 0).getUniqueId().asUTF8();
  const auto data = levelOf(*with, 0).getGeometryData();
  data->compactMeshes()[0]->allocAttributes(name, 1)->asFloat()[1] = 0.25f;
  ASSERT_TRUE(data->saveAttribute(name, folder.path(u"old.aov")));

  const auto node = collapseOf({without, with});
  ASSERT_TRUE(node->collapse());
  const auto& meshes = load(*node, 0);
  ASSERT_TRUE(levelOf(*node, 0).getGeometryData()->reloadAttribute("all_Mesh_L0"));
  // A part without baked values counts as unoccluded, so it is filled with 1.
  EXPECT_EQ(meshes[0]->getAttributes("all_Mesh_L0")->asFloat()[1], 1);
  EXPECT_EQ(meshes[1]->getAttributes("all_Mesh_L0")->asFloat()[1], 0.25f);
  krString::IString file;
  EXPECT_TRUE(node->getAppearance()->getObjectProperties()->getOcclusionAttributesIndexed(0, file));
}

// Its one patch has the domain (2, 0) to (4, 1), and is dark in its quarter of low u and v.
Ref<LodGroup> makeTextured(const krString::IString& file, int width, int dark) {
  const auto group = makeLevels(1);
  krGeom::CompactMesh& mesh = *levelOf(*group, 0).getGeometryData()->compactMeshes()[0];
  mesh.allocUVArray();
  // The domain starts at u = 2, so a transform that ignored its start would look up the wrong
  // pixels.
  std::ranges::copy(std::array{2.f, 0.f, 4.f, 0.f, 4.f, 1.f}, mesh.getUVsRaw());
  krImage::TypedImage<unsigned char> tile(width, 20);
  for (int y = 0; y < 20; ++y)
    for (int x = 0; x < width; ++x) tile.pixel(x, y) = x < width / 2 && y < 10 ? dark : 200;
  krImage::Packing packing(1, kAtlasFilterSize);
  imagePack(packing, {&tile}, 0, true, true);
  EXPECT_TRUE(writeTextureToFile(*packing.image(), file));
  group->setTextureTransforms({patchTransform(mesh.getUVRange(), packing, 0)});
  group->getAppearance()->forceDrawPropertyS(u"occlusionSource", u"texture");
  group->getAppearance()->forceDrawPropertyS(u"occlusionTexture", file);
  return group;
}

TEST(LodCollapse, KeepsOcclusionTexturesInOneAtlasOfLimitedSize) {
  const WorkingFolder folder;
  // The first tile is 3000 wide, over the limit of 2048 checked below, so it has to shrink without
  // losing its dark quarter.
  const auto node = collapseOf({makeTextured(folder.path(u"a.tiff"), 3000, 10),
                                makeTextured(folder.path(u"b.tiff"), 9, 70)});
  ASSERT_TRUE(node->collapse());
  krString::IString file;
  ASSERT_TRUE(node->getAppearance()->getObjectProperties()->getOcclusionTexture(file));
  krSupport::TiffFile atlas;
  ASSERT_TRUE(atlas.read(file));
  const std::unique_ptr<unsigned char[]> pixels(atlas.getImageBuffer());
  EXPECT_LE(atlas.getWidth(), 2048);
  // The transform turns (u, v) into fractions of the atlas, and the size of the atlas turns those
  // into a row and a column. The index relies on one byte for each pixel.
  const auto lookUp = [&](int patch, float u, float v) {
    const krUtil::Transform2d& t = node->textureTransforms()[patch];
    return pixels[int((t.scaleV * v + t.offsetV) * atlas.getHeight()) * atlas.getWidth() +
                  int((t.scaleU * u + t.offsetU) * atlas.getWidth())];
  };
  for (int patch : {0, 1}) {
    EXPECT_EQ(lookUp(patch, 2, 0), patch ? 70 : 10);
    EXPECT_EQ(lookUp(patch, 4, 0), 200);
    EXPECT_EQ(lookUp(patch, 2, 1), 200);
  }
}

TEST(LodCollapse, CarriesOcclusionOverAfreshEachTimeButKeepsItsOwn) {
  const WorkingFolder folder;
  const auto first = makeTextured(folder.path(u"a.tiff"), 9, 10);
  const auto node = collapseOf({first});
  const auto collapseAgainWith = [&](const Ref<LodGroup>& group) {
    node->resetCollapseState();
    node->insertChild(group);
    EXPECT_TRUE(node->collapse());
    return node->textureTransforms().size();
  };
  ASSERT_TRUE(node->collapse());
  // What the first collapse put on the node must not pass for the node's own occlusion, or the
  // second texture would be left out.
  EXPECT_EQ(collapseAgainWith(makeTextured(folder.path(u"b.tiff"), 9, 70)), 2);

  DuplicateVisitor duplicator(DuplicateVisitor::kDuplicateHierarchy |
                              DuplicateVisitor::kDuplicateShareGeometry |
                              DuplicateVisitor::kDuplicateObjectProperties);
  node->accept(duplicator);
  auto& copy = dynamic_cast<LodCollapse&>(*duplicator.getDuplicate(node));
  // The copy loses one of its two parts, so the occlusion that came with its object properties is
  // out of date and just one transform may remain.
  copy.removeChild(copy.getChild(0));
  EXPECT_TRUE(copy.collapse());
  EXPECT_EQ(copy.textureTransforms().size(), 1);

  // One part without occlusion is enough to give up the texture for the whole node, and the
  // property set earlier goes too.
  EXPECT_EQ(collapseAgainWith(makeLevels(1)), 0);
  const auto properties = node->getAppearance()->getObjectProperties();
  EXPECT_FALSE(properties->hasOcclusionTexture());

  // Set from outside, this is the node's own occlusion and has to survive the next collapse. The
  // test writes no such file; the property is what counts.
  node->getAppearance()->forceDrawPropertyS(u"occlusionSource", u"texture");
  node->getAppearance()->forceDrawPropertyS(u"occlusionTexture", folder.path(u"own.tiff"));
  collapseAgainWith(makeLevels(0));
  EXPECT_TRUE(properties->hasOcclusionTexture());
}

}  // namespace
}  // namespace krScene
