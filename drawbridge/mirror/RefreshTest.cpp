#include <gtest/gtest.h>

#include <numbers>
#include <span>

#include "drawbridge/fragments/TestDrawing.h"
#include "drawbridge/mirror/NodeCountAgent.h"
#include "drawbridge/mirror/TestEdits.h"
#include "drawbridge/nodes/GlobalLODStrategy.h"
#include "drawbridge/nodes/LeafNodes.h"
#include "qvr/WorldWalk.h"
#include "scene/geometry/CircleGeometry.h"
#include "scene/geometry/LineGeometry.h"
#include "scene/geometry/PointGeometry.h"
#include "scene/geometry/RpcGeometry.h"
#include "scene/geometry/TextGeometry.h"
#include "scene/lod/LodCollapse.h"
#include "scene/node/NodeSignals.h"
#include "scene/visitors/DuplicateVisitor.h"
#include "support/application/PerformanceMonitor.h"
#include "support/paging/GeometryDataManager.h"
#include "support/parameters/ParameterConstants.h"

namespace krDrawBridge::test {
namespace {

using drawing::Color;
using krSupport::PerformanceMonitor;
using Picture = std::vector<Color>;

constexpr int kSize = 64;
constexpr Color kBlack{0, 0, 0, 1}, kRed{1, 0, 0, 1}, kGreen{0, 1, 0, 1};

int count(const Picture& picture, const Color& color) { return std::ranges::count(picture, color); }

struct Grip : krScene::Locator {
  IString getTemplateGeomId() const override { return u"grip template"; }
  void accept(krScene::NodeVisitor& visitor) override { visitor.apply(*this); }
};

// Draws as a viewer does. The picture shows x and y from -1 to 1, and lower z in front.
class Mirror : public testing::Test {
 protected:
  Mirror() {
    m_context->AddVoidAttachment(Intern(u"::gLODStrategy"), static_cast<ALODStrategy*>(strategy));
    monitor.setQualityMode(PerformanceMonitor::kFullQuality);
    root->setMaterial(paint(u"1 0 0 1"));
    mirrorAfresh();
  }
  ~Mirror() override {
    Refresh::destruct();
    PerformanceMonitor::destruct();
  }

  static WorldManager& worlds() { return Refresh::instance().getWorldManager(); }

  void mirrorAfresh() {
    effects = &bindRefresh(*m_context);
    Refresh::instance().setScene(root);
  }

  Picture frame(WorldType type = kDefaultWorld, int view = 0) {
    Sys::NextFrameStamp();
    worlds().updateConsolidation();
    Refresh::instance().update();
    worlds().mergeNewGeometry();
    const drawing::Canvas canvas(kBlack, kSize);
    AutoPtr<ARenderCamera>(new ARenderCamera)->Activate(*m_context);
    strategy->PreFrame();
    m_levels->Render(*m_context, worlds().getWorld(type, view));
    m_drawing->Render(*m_context, worlds().getWorld(type, view));
    strategy->PostFrame();
    return canvas.pixels();
  }

  // A level is chosen in one frame, converted in the next, and merged in the third.
  Picture settled() {
    for (int i = 0; i < 3; ++i) frame();
    return frame();
  }

  const AutoPtr<ADrawContext> m_context = new ADrawContext(drawing::device());
  const AutoPtr<ARenderer> m_levels = new ScriptPipeRenderer(u"ConsolidationFilterAgent,LODAgent");
  const AutoPtr<ARenderer> m_drawing =
      new ScriptPipeRenderer(u"DrawFilterAgent,RealizeBoxAgent,FrustumAgent,SwapAgent,DrawAgent");
  const AutoPtr<GlobalLODStrategy> strategy = new GlobalLODStrategy;
  PerformanceMonitor& monitor = PerformanceMonitor::instance();
  Ref<Group> root = new Group;
  SolidEffects* effects = nullptr;
};

// The marks of selection, which these agents don't draw, by the scene nodes that have one.
std::map<const Node*, UString*> selectionMarks(IWorld* world) {
  std::map<const Node*, UString*> marks;
  krQVR::forEachNode(world, [&](ARenderNode& node) {
    if (EffectInstance* effect = queryAs<RenderNode>(&node)->SelectionEffectInst())
      marks[QVRBridge::of(node)->getSceneNode()] = effect->Name();
  });
  return marks;
}

TEST_F(Mirror, ThePictureFollowsRandomEdits) {
  int painted = 0;
  for (unsigned seed = 0; seed < 8; ++seed) {
    root = new Group;
    root->setMaterial(paint(u"1 0 0 1"));
    Refresh::instance().setScene(root);
    RandomEdits edits(*root, seed);
    for (int round = 0; round < 6; ++round) {
      Refresh::instance().setUseConsolidation(seed % 2);
      Refresh::instance().setRTUpdateMode(seed % 4 == 3);
      Refresh::instance().setRTEnabled(seed % 4 == 3);
      for (int i = 0; i < 40; ++i) {
        edits.edit();
        if (i % (1 + round) == 0) frame();
      }
      const Picture edited = settled();
      const auto marks = selectionMarks(worlds().getWorld(kDefaultWorld, 0));
      const int nodes = worlds().getWorld(kDefaultWorld, 0)->Count();

      Refresh::instance().setUseConsolidation(false);
      mirrorAfresh();
      const Picture fresh = settled();
      int different = 0;
      for (std::size_t i = 0; i < fresh.size(); ++i) different += fresh[i] != edited[i];
      // Merged vertices are rounded once more, which may tip a pixel on an edge.
      ASSERT_LE(different, seed % 2 ? 2 : 0) << "seed " << seed << ", round " << round;
      ASSERT_EQ(marks, selectionMarks(worlds().getWorld(kDefaultWorld, 0))) << seed;
      ASSERT_EQ(nodes, worlds().getWorld(kDefaultWorld, 0)->Count()) << seed;
      painted += kSize * kSize - count(fresh, kBlack);
    }
  }
  EXPECT_GT(painted, 48 * 200);
}

TEST_F(Mirror, ASceneAtRestIsMergedAndDoesNoWork) {
  ObjModel::Factory().AddObject(Intern(u"NodeCountAgent"), new NodeCountAgent);
  for (int i = 0; i < 4; ++i) {
    root->insertChild(i < 3 ? Ref<Node>(makeSquare(0.25)) : Ref<Node>(makeLevels(2)));
    root->getChild(i)->setMatrix(shift(i / 2.0 - 1));
  }
  root->getChild(0)->setMaterial(paint(u"0 1 0 1"));
  const Picture picture = settled();
  EXPECT_EQ(count(picture, kGreen), 8 * 8);
  EXPECT_EQ(count(picture, kRed), 2 * 8 * 8 + 16 * 16);

  const int clearings = effects->cacheClearings;
  strategy->lodChanged(true);
  EXPECT_EQ(frame(), picture);
  EXPECT_EQ(effects->cacheClearings, clearings);
  EXPECT_TRUE(worlds().isConsolidationDone());
  EXPECT_FALSE(strategy->lodChanged(false) || root->isDirty());

  Refresh::instance().setDebugConsolidation(true);
  Refresh::instance().updateStatistics();
  EXPECT_EQ(monitor.getOriginalNodeCount(), 4);
  EXPECT_EQ(monitor.getEffectiveNodeCount(), 2);
  EXPECT_EQ(monitor.getConsolidatedNodeCount(), 1);

  krSupport::BoundingBox box;
  root->getBoundingBox(box);
  EXPECT_EQ(box, krSupport::BoundingBox({-1, 0, 0.5}, {1, 0.5, 0.5}));
}

TEST_F(Mirror, WhatLooksAlikeIsWorkedOutOnce) {
  const auto green = paint(u"0 1 0 1");
  for (int i = 0; i < 16; ++i) {
    root->insertChild(makeSquare(0.25));
    root->getChild(i)->setMatrix(shift(i % 4 / 2.0 - 1, i / 4 / 2.0 - 1));
    if (i % 2) root->getChild(i)->setMaterial(green);
    if (i == 3) root->getChild(i)->getAppearance()->setStyleType(1, true);
  }
  EXPECT_EQ(count(frame(), kGreen), 8 * 64);
  EXPECT_EQ(effects->creations, 4);  // green before, with and after the style
  green->getParameterByName(u"color")->setValueAsString(u"0 0 1 1");
  green->dirtyOwners();
  EXPECT_EQ(count(frame(), kGreen), 0);
  EXPECT_EQ(effects->creations, 7);
}

TEST_F(Mirror, AMaterialMayChangeWhileItsNodesAreMirrored) {
  struct Painter : krScene::NodeBridgeChangedListener {
    void onNodeBridgeChanged(krScene::Node*) override {
      look->getParameterByName(u"color")->setValueAsString(u"0 1 0 1");
      look->dirtyOwners();
    }
    krScene::Appearance::Material look = paint(u"1 0 0 1");
  } painter;
  for (int i = 0; i < 3; ++i) {
    root->insertChild(makeSquare(0.25));
    root->getChild(i)->setMatrix(shift(i / 2.0 - 1, 0));
    root->getChild(i)->setMaterial(painter.look);
  }
  painter.monitorBridge(*root->getChild(1));
  EXPECT_EQ(count(frame(), kGreen), 2 * 64) << "the first was mirrored before";
}

// Thousands may share it, and if each told all others, a frame would take seconds.
TEST_F(Mirror, AllWhoShareAMeshHearOfItTwiceInAnUpdate) {
  struct Listener : krSupport::Owner {
    const IString& getOwnerType() const override { return type; }
    void onOwnedObjectDirty(krSupport::OwnedObject*) override { ++calls; }
    const IString type = u"listener";
    int calls = 0;
  } listener;
  const Ref<krSupport::GeometryData> data = new krSupport::GeometryData;
  const Ref<Group> pair = new Group;
  root->insertChild(pair);
  std::vector<Ref<MeshGeometry>> meshes;
  for (int i = 0; i < 4; ++i) {
    meshes.push_back(new MeshGeometry);
    meshes[i]->setGeometryData(data);
    meshes[i]->setMatrix(shift(i / 2.0 - 1));
    (i < 2 ? pair : root)->insertChild(meshes[i]);
  }
  frame();
  addSquare(*data, 0.25);
  meshes[0]->requestRecompile();
  EXPECT_EQ(count(frame(), kRed), 4 * 8 * 8) << "the others have waited for it";

  data->compactMeshes().clear();
  addSquare(*data, 0.5);
  for (const auto& mesh : meshes) mesh->setState(MeshGeometry::kNeedsRecompile);
  meshes[1]->setDirty(Node::kDirtySomething);
  frame();
  meshes[3]->setDirty(Node::kDirtySomething);
  EXPECT_EQ(count(frame(), kRed), 4 * 16 * 16) << "the first was passed before";

  data->addOwner(&listener);
  for (const auto& mesh : meshes) mesh->requestRecompile();
  frame();
  EXPECT_LE(listener.calls, 3) << "by a load, an unload and the end of the walk";
  data->removeOwner(&listener);
}

TEST_F(Mirror, ANewPartHasTheShapeToWhichItsMeshIsEditedInTheSameFrame) {
  const Ref<MeshGeometry> former = makeSquare(1), added = new MeshGeometry;
  const Ref<krSupport::GeometryData> data = former->getGeometryData();
  root->insertChild(former);
  frame();
  data->compactMeshes().clear();
  addSquare(*data, 0.5);
  former->requestRecompile();
  added->setGeometryData(data);
  root->insertChildAtIndex(added, 0);
  EXPECT_EQ(count(frame(), kRed), 16 * 16);
}

// Else the device would keep a copy of each. Nor does it keep what was changed, and so drawn by
// itself, once that is merged again.
TEST_F(Mirror, ManyNewMeshesAreMergedBeforeTheyAreDrawn) {
  for (int i = 0; i < 1024; ++i) {
    root->insertChild(makeSquare(1 / 16.0));
    root->getChild(i)->setMatrix(shift(i % 32 / 16.0 - 1, i / 32 / 16.0 - 1));
  }
  const std::uint64_t before = ObjModel::mMemoryMonitor->GetUsedDeviceMemory();
  EXPECT_EQ(count(frame(), kRed), kSize * kSize);
  EXPECT_TRUE(worlds().getRenderNode(*root->getChild(0))->Flags() & kNodeMerged);
  const std::uint64_t merged = ObjModel::mMemoryMonitor->GetUsedDeviceMemory() - before;
  for (int i = 0; i < 1024; i += 100) root->getChild(i)->setDirty(Node::kDirtyMatrix);
  EXPECT_EQ(count(frame(), kRed), kSize * kSize);
  EXPECT_FALSE(worlds().getRenderNode(*root->getChild(0))->Flags() & kNodeMerged);
  EXPECT_EQ(count(settled(), kRed), kSize * kSize);
  EXPECT_TRUE(worlds().getRenderNode(*root->getChild(0))->Flags() & kNodeMerged);
  EXPECT_EQ(ObjModel::mMemoryMonitor->GetUsedDeviceMemory() - before, merged);
}

TEST_F(Mirror, MuchThatCameToRestIsMergedInSteps) {
  constexpr int kCount = kSize * kSize;
  for (int i = 0; i < kCount; ++i) {
    root->insertChild(makeSquare(2.0 / kSize));
    root->getChild(i)->setMatrix(
        shift(2.0 * (i % kSize) / kSize - 1, 2.0 * (i / kSize) / kSize - 1));
  }
  settled();
  for (const Ref<Node>& node : root->getChildren()) node->setDirty(Node::kDirtyIsVisible);
  std::vector<int> steps;
  for (int i = 0; i < 5; ++i) {
    EXPECT_EQ(count(frame(), kRed), kCount) << i;
    steps.push_back(std::ranges::count_if(root->getChildren(), [&](const Ref<Node>& node) {
      return worlds().getRenderNode(*node)->Flags() & kNodeMerged;
    }));
    EXPECT_EQ(worlds().isConsolidationDone(), steps.back() == kCount) << i;
  }
  EXPECT_EQ(steps, (std::vector{0, 0, 2000, 4000, kCount}));
}

// As below a material that is dragged. What then looks like others is merged with them at rest.
TEST_F(Mirror, WhatIsPaintedAlikeStaysMerged) {
  const auto own = paint(u"0 1 0 1"), other = paint(u"0 0 1 1");
  for (int i = 0; i < 16; ++i) {
    root->insertChild(makeSquare(1 / 8.0));
    root->getChild(i)->setMatrix(shift(i / 8.0 - 1, 0));
    root->getChild(i)->setMaterial(i == 7  ? other
                                   : i % 2 ? own
                                           : root->getAppearance()->getMaterial());
  }
  settled();
  const auto merged = [&] {
    return std::ranges::count_if(root->getChildren(), [&](const Ref<Node>& node) {
      return worlds().getRenderNode(*node)->Flags() & kNodeMerged;
    });
  };
  const auto repaint = [&](const krScene::Appearance::Material& material, const IString& color) {
    material->getParameterByName(u"color")->setValueAsString(color);
    material->dirtyOwners();
  };
  EXPECT_EQ(merged(), 15);
  repaint(own, u"0 1 1 1");
  const Picture dragged = frame();
  EXPECT_EQ(merged(), 15);
  EXPECT_EQ(count(dragged, {0, 1, 1, 1}), 7 * 16);
  EXPECT_EQ(count(dragged, kRed), 8 * 16);
  repaint(other, u"0 1 1 1");
  EXPECT_EQ(count(frame(), {0, 1, 1, 1}), 8 * 16);
  EXPECT_EQ(count(settled(), {0, 1, 1, 1}), 8 * 16);
  EXPECT_EQ(merged(), 16);
  root->getChild(0)->setMaterial(other);
  EXPECT_EQ(count(frame(), {0, 1, 1, 1}), 9 * 16);
}

TEST_F(Mirror, MergingStartsAndStopsWithTheDeviceMemory) {
  struct Memory : AMemoryMonitor {
    std::uint64_t GetUsedDeviceMemory() override { return usedGigabytes << 30; }
    std::uint64_t GetDeviceMemorySize() override { return std::uint64_t(100) << 30; }
    std::uint64_t usedGigabytes = 0;
  } memory;
  AMemoryMonitor* const former = std::exchange(ObjModel::mMemoryMonitor, &memory);
  for (int i = 0; i < 2; ++i) root->insertChild(makeSquare(0.25));
  for (const auto& [used, merged] : {std::pair{81, false}, {79, true}, {94, true}, {96, false}}) {
    memory.usedGigabytes = used;
    settled();
    EXPECT_EQ(bool(worlds().getRenderNode(*root->getChild(0))->Flags() & kNodeMerged), merged)
        << used;
  }
  ObjModel::mMemoryMonitor = former;
}

TEST_F(Mirror, NodesFindTheirWorld) {
  const Ref<Node> node = makeSquare(0.5);
  root->insertChild(node);
  node->setVisibilityMask(0b110);
  EXPECT_EQ(worlds().getWorldKey(*node), WorldKey(kUnplacedRayTracedWorld, 0));
  EXPECT_EQ(count(frame(), kRed), 0);

  for (int i = 0; i < 2; ++i) {
    worlds().createWorlds(1);
    EXPECT_EQ(count(frame(kDefaultWorld, 1), kRed), 16 * 16);
    worlds().destroyWorlds(1);
  }
  node->setProperty(Node::kOverlay, true);
  EXPECT_EQ(count(frame(kOverlayWorld), kRed), 16 * 16);
  node->setProperty(Node::kUnderlay, true);
  EXPECT_EQ(worlds().getWorldKey(*node), WorldKey(kUnderlayWorld, 0));

  const Ref<Node> formerRoot = root;
  Refresh::instance().setScene(new Group);
  EXPECT_EQ(count(frame(kOverlayWorld), kRed), 0);
  EXPECT_FALSE(node->getBridge());
}

TEST_F(Mirror, LevelsFollowTheQuality) {
  const Ref<LodGroup> group = makeLevels(4);
  root->insertChild(group);
  const struct {
    int mode, quality, level;
  } cases[] = {
      {PerformanceMonitor::kFullQuality, 0, 3},       {PerformanceMonitor::kFixedQuality, 30, 1},
      {PerformanceMonitor::kFixedQuality, 100, 3},    {PerformanceMonitor::kAutomaticQuality, 0, 0},
      {PerformanceMonitor::kAutomaticQuality, 50, 2},  // the score of the only node is 0.55
  };
  for (const auto& c : cases) {
    monitor.setQualityMode(c.mode);
    monitor.setQualityLevel(c.quality);
    const int side = 8 * (c.level + 1);
    EXPECT_EQ(count(settled(), kRed), side * side) << c.mode << ' ' << c.quality;
    EXPECT_EQ(group->getCurrentLevel(), c.level);
    EXPECT_TRUE(strategy->lodChanged(true));
  }
}

TEST_F(Mirror, ALevelWithoutDataIsAskedForOnceAndShownWhenItComes) {
  const Ref<LodGroup> group = makeLevels(1);
  const Ref<MeshGeometry> late = new MeshGeometry;
  group->insertChild(late);
  root->insertChild(group);
  EXPECT_EQ(count(settled(), kRed), 8 * 8);
  strategy->lodChanged(true);
  frame();
  EXPECT_FALSE(strategy->lodChanged(true) || root->isDirty());

  addSquare(*late->getGeometryData(), 1);
  late->getGeometryData()->dirtyOwners();
  EXPECT_EQ(count(frame(), kRed), 32 * 32);
}

TEST_F(Mirror, AShapeThatIsTakenAwayIsNoLongerDrawn) {
  const Ref<MeshGeometry> mesh = makeSquare(1);
  mesh->setMaterial(paint(u"1 0 0 1"));
  root->insertChild(mesh);
  const Ref<LodGroup> group = makeLevels(1);
  root->insertChild(group);
  EXPECT_GT(count(settled(), kRed), 0);
  for (const Ref<MeshGeometry>& each :
       {mesh, Ref<MeshGeometry>(dynamic_cast<MeshGeometry*>(group->getChild(0).get()))}) {
    each->setGeometryData(nullptr);
    each->requestRecompile();
  }
  EXPECT_EQ(count(settled(), kRed), 0);
}

TEST_F(Mirror, ALevelWithOtherDataFollowsWithTheNextChangeOfItsGroup) {
  const Ref<LodGroup> group = makeLevels(1);
  root->insertChild(group);
  EXPECT_EQ(count(settled(), kRed), 8 * 8);
  auto& level = dynamic_cast<MeshGeometry&>(*group->getChild(0));
  level.setGeometryData(makeSquare(1)->getGeometryData());
  level.setState(MeshGeometry::kNeedsRecompile);
  group->setMaterial(paint(u"0 1 0 1"));
  EXPECT_EQ(count(frame(), kGreen), 32 * 32);
}

TEST_F(Mirror, ALevelWhoseLoadFailsForANewNodeComesBackWithItsData) {
  struct Loader : krSupport::GeometryDataLoader {
    bool loadGeometry(Ref<krSupport::GeometryData> data) override {
      if (works) addSquare(*data, 1);
      return works;
    }
    bool loadSpline(Ref<krSupport::SurfaceData>) override { return false; }
    IString getGeometryId() override { return u"paged"; }
    bool works = true;
  };
  const Ref<Loader> loader = new Loader;
  auto& manager = krSupport::GeometryDataManager::instance();
  manager.addGeometryDataLoader(loader);
  const Ref<LodGroup> group = makeLevels(0);
  const Ref<MeshGeometry> levels[] = {new MeshGeometry, new MeshGeometry};
  for (const auto& level : levels) group->insertChild(level);
  root->insertChild(group);
  ASSERT_EQ(count(settled(), kRed), 32 * 32);

  loader->works = false;
  for (const auto& level : levels) manager.requestUnload(level->getGeometryData(), nullptr, true);
  Refresh::instance().setScene(nullptr);
  frame();
  mirrorAfresh();
  EXPECT_EQ(count(settled(), kRed), 0);

  loader->works = true;
  manager.requestLoad(levels[1]->getGeometryData(), nullptr, true);
  EXPECT_EQ(count(settled(), kRed), 32 * 32);
  manager.removeGeometryDataLoader(loader);
}

TEST_F(Mirror, ACollapseIsDrawnInPlaceOfItsSubgraph) {
  const Ref<Group> parts = groupOf({makeLevels(2), makeLevels(2)});
  parts->getChild(1)->setMatrix(shift(-1));
  root->insertChild(parts);
  const Picture apart = settled();
  ASSERT_EQ(count(apart, kRed), 2 * 16 * 16);

  const Ref<krScene::LodCollapse> collapse = new krScene::LodCollapse;
  collapse->setCollapseGroup(parts);
  EXPECT_EQ(settled(), apart);
  EXPECT_EQ(worlds().getWorld(kDefaultWorld, 0)->Count(), 1);

  Refresh::instance().reset();  // as each change of the scene does
  mirrorAfresh();
  EXPECT_EQ(settled(), apart);

  krScene::DuplicateVisitor copying(0x273);  // as hosts copy parts
  collapse->accept(copying);
  root->insertChild(copying.getDuplicate(collapse));
  collapse->setIsVisible(false);
  EXPECT_EQ(settled(), apart);
  root->removeChild(copying.getDuplicate(collapse));
  collapse->setIsVisible(true);

  collapse->setCollapseGroup(nullptr);
  EXPECT_EQ(settled(), apart);
  EXPECT_EQ(worlds().getWorld(kDefaultWorld, 0)->Count(), 2);
}

TEST_F(Mirror, AGripShowsItsTemplateWhereverThatStands) {
  const Ref<Node> shape = makeSquare(0.25);
  shape->setUniqueId(u"grip template");
  shape->setProperty(Node::kOffscreen, true);
  shape->setMatrix(AffineMatrix(2).translate(0, 0, -0.25));
  const Ref<Grip> before = new Grip, after = new Grip;
  after->setMatrix(shift(-1, -1));
  after->setMaterial(paint(u"0 1 0 1"));
  after->setProperty(Node::kOverlay, true);
  root->insertChild(groupOf({before, shape, after}));
  EXPECT_EQ(count(frame(), kRed), 16 * 16);
  const Picture overlay = frame(kOverlayWorld);
  EXPECT_EQ(count(overlay, kGreen), 16 * 16);
  EXPECT_EQ(overlay[kSize * (kSize - 1)], kGreen);

  before->setShowGrip(false);
  EXPECT_EQ(count(frame(), kRed), 0);
  EXPECT_FALSE(root->isDirty());
}

// Its place, which is all that its box has, lies beside the view.
TEST_F(Mirror, AnIconThatReachesIntoTheViewIsSeen) {
  const Ref<krScene::ImageGeometry> icon = new krScene::ImageGeometry;
  icon->setUniqueId(u"grip template");
  icon->setOrientationConstraint(krScene::ImageGeometry::kFaceViewer);
  icon->setIsFixedPixelSize(true);
  icon->setProperty(Node::kOffscreen, true);
  const Ref<Grip> grip = new Grip;
  grip->setMatrix(shift(1.25, 0));
  root->insertChild(groupOf({icon, grip}));
  EXPECT_EQ(count(frame(), kRed), 8 * 32);
}

TEST_F(Mirror, OverlaysAreDrawnFromTheGreatestZ) {
  for (const double z : {1, 3, 2, 3}) {
    const Ref<Node> node = makeSquare(1);
    node->setProperty(Node::kOverlay, true);
    node->setMatrix(shift(0, 0, z));
    root->insertChild(node);
  }
  const auto drawingOrder = [&] {
    Refresh::instance().update();
    std::string indices;
    krQVR::forEachNode(worlds().getWorld(kOverlayWorld, 0),
                       [&](ARenderNode& node) {
                         indices +=
                             char('0' + root->getChildIndex(QVRBridge::of(node)->getSceneNode()));
                       },
                       {.filter = kDrawingOrder});
    return indices;
  };
  EXPECT_EQ(drawingOrder(), "1320");
  root->getChild(0)->setMatrix(shift(0, 0, 4));
  root->getChild(2)->setIsVisible(false);
  EXPECT_EQ(drawingOrder(), "013");
}

TEST_F(Mirror, LinesPointsCirclesAndPicturesFollowTheirEdits) {
  const Ref<krScene::LineGeometry> line = new krScene::LineGeometry;
  const double ends[] = {-1, -0.9, 0.5, 0, -0.9, 0.5};
  line->getGeometryData()->createMesh(ends, 2);
  line->getGeometryData()->addStripInfo(krSupport::StripInfo::kLineStrip, 0, 2);
  line->getGeometryData()->setLoadState(krSupport::GeometryData::kLoaded);
  const Ref<krScene::PointGeometry> point = new krScene::PointGeometry;
  const Ref<krScene::CircleGeometry> circle = new krScene::CircleGeometry;
  const Ref<krScene::ImageGeometry> image = new krScene::ImageGeometry;
  image->setMaterial(paint(u"1 1 0 1"));
  image->setMatrix(shift(0.75, 0.75, 0.5).scale(0.25));
  root->insertChild(groupOf({line, point, circle, image, new krScene::RpcGeometry}));
  EXPECT_NEAR(count(frame(), kRed), 32, 1);

  line->setMaterial(paint(u"-1 7 0 1"));
  line->getAppearance()->getMaterial()->forceParameter(u"lineWeight", krSupport::Parameter::kDouble,
                                                       u"3");
  point->setPosition({0, 0, 0.5});
  point->setSize(5);
  point->setColor(0, 0, 1);
  circle->setControlPoints({0.5, 0, 0.5}, {0, 0.5, 0.5}, {-0.5, 0, 0.5});
  circle->setColor(1, 0, 0);
  const Picture picture = frame();
  EXPECT_NEAR(count(picture, kGreen), 3 * 32, 3);
  EXPECT_NEAR(count(picture, {0, 0, 1, 1}), 78, 6);
  const krSupport::BoundingBox marked = point->updateBoundingBox(true);  // its size is in pixels
  EXPECT_EQ(marked.min, krLinear::Point(0, 0, 0.5));
  EXPECT_EQ(marked.max, marked.min);
  EXPECT_NEAR(count(picture, kRed), 90, 10);
  EXPECT_EQ(count(picture, {1, 1, 0, 1}), 16 * 16);
  EXPECT_FALSE(root->isDirty() || point->isDirty());

  line->setMaterial(new krSupport::ValueParameterGroup(u"plain", u"", u"material"));
  EXPECT_NEAR(count(frame(), {1, 1, 1, 1}), 32, 1);
  image->setMatrix(AffineMatrix().rotateX(std::numbers::pi / 2).scale(0.25) *
                   shift(0.75, 0.75, 0.5));  // edge-on
  for (const auto& [constraint, pixels] : {std::pair{krScene::ImageGeometry::kFaceViewer, 16 * 16},
                                           {krScene::ImageGeometry::kUnconstrained, 0}}) {
    image->setOrientationConstraint(constraint);
    EXPECT_EQ(count(frame(), {1, 1, 0, 1}), pixels);
  }
  image->setOrientationConstraint(krScene::ImageGeometry::kFaceViewer);
  image->setIsFixedPixelSize(true);
  frame();
  EXPECT_EQ(image->updateBoundingBox(true).size().asVector().length(), 0);
}

TEST_F(Mirror, TextIsCutToItsWidthAndStandsOnItsOrigin) {
  const Ref<krScene::TextGeometry> text = new krScene::TextGeometry;
  root->insertChild(text);
  const auto shown = [&](const char16_t* words, float width) {
    text->setWidth(width);
    Refresh::instance().update();
    text->setText(words);
    Refresh::instance().update();
    return std::u16string(queryAs<TextNode>(worlds().getRenderNode(*text))->TextData().String());
  };
  EXPECT_EQ(shown(u"a {b}", 0), u"a \\{b\\}");
  EXPECT_EQ(shown(u"a & b", 500), u"a & b");
  EXPECT_EQ(shown(u"{{{{", 1), u"\\{...");
  const std::u16string cut = shown(u"abcdefghijklmnopqrstuvwxyz", 100);
  EXPECT_TRUE(cut.starts_with(u"abcde") && cut.ends_with(u"..."));
  const SBox3 box = worlds().getRenderNode(*text)->WorldBox();
  EXPECT_LE(box.mMax[0], 100);
  EXPECT_NEAR(box.mMin[1], 0, 1e-3);

  text->setMatrix(AffineMatrix().rotateZ(std::numbers::pi / 2).scale(2));  // now it runs upwards
  for (const float height : {16, 40}) {
    text->setHeight(height);
    Refresh::instance().update();
    const SBox3 turned = worlds().getRenderNode(*text)->WorldBox();
    EXPECT_LT(turned.mMin[0], -2 * 0.9 * height);
    EXPECT_NEAR(turned.mMax[0], 0, 1e-3);
    EXPECT_NEAR(turned.mMin[1], 0, 1e-3);
  }
}

// One square faces the viewer; the other, which comes second, lies behind it and faces away.
TEST_F(Mirror, TransparentMeshesDrawTheirBackFacesFirst) {
  const Ref<MeshGeometry> mesh = makeSquare(1, 0.25);
  addSquare(*mesh->getGeometryData(), 1, 0.75);
  std::ranges::reverse(
      std::span(mesh->getGeometryData()->compactMeshes()[1]->getTrianglesRaw(), 6));
  mesh->setMaterial(paint(u"1 1 1 0.5"));
  root->insertChild(mesh);
  drawing::device()->BeginFrame();
  StateSetter states(drawing::device());
  states.RenderState(Intern(u"BlendOver"));
  states.Commit();
  const float filled = frame()[kSize * 8 + 56].x;
  states.FillMode(kFillWireFrame);
  states.Restore();
  states.Commit();
  const float wireframe = frame()[kSize * 8 + 40].x;
  states.Restore();
  drawing::device()->EndFrame();
  EXPECT_GT(filled, 0.7f);  // both layers have added to it
  EXPECT_EQ(wireframe, 0);
}

TEST_F(Mirror, PrintsItsWorlds) {
  const Ref<Node> node = makeSquare(1);
  node->setUniqueId(u"square");
  node->setMatrix(shift(-12.5));
  node->setIsVisible(false);
  root->insertChild(groupOf({node, makeSquare(1)}));
  Refresh::instance().update();
  testing::internal::CaptureStdout();
  worlds().printWorlds(false);
  const std::string text = testing::internal::GetCapturedStdout();
  EXPECT_EQ(text.substr(0, text.find("Underlay")),
            "Default\n\t-krDrawBridge.MeshNode square\n"
            "\t\t| 1.00  0.00  0.00  -12.50 |\n"
            "\t\t| 0.00  1.00  0.00    0.00 |\n"
            "\t\t| 0.00  0.00  1.00    0.00 |\n"
            "Dynamic: World does not exist.\nOverlay: World is empty.\n");
}

TEST_F(Mirror, BoundDynamicTexturesKeepTheViewerAwake) {
  DynTextureManager& textures = *Refresh::instance().getDynTextureManager();
  const int channel = krSupport::ParameterConstants::kDiffuseTexture;
  textures.bindTextureToAppearance(u"dtx:film", root->getAppearance(), channel);
  settled();
  EXPECT_FALSE(monitor.getIgnoreIdleMode()) << "nothing to show yet";
  textures.create(u"film", 2, 2);
  settled();
  EXPECT_TRUE(monitor.getIgnoreIdleMode());
  textures.unbindTextureFromAppearance(u"dtx:film", root->getAppearance(), channel);
  frame();
  EXPECT_FALSE(monitor.getIgnoreIdleMode());
}

}  // namespace
}  // namespace krDrawBridge::test
