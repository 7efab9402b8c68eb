#include <gtest/gtest.h>

#include <random>

#include "drawbridge/mirror/TestEdits.h"
#include "scene/geometry/ImageGeometry.h"
#include "scene/geometry/TextGeometry.h"
#include "scene/lod/LodCollapse.h"
#include "support/environment/DynamicTextures.h"
#include "viewing/viewer/TestViewer.h"

namespace krViewing::stage {
namespace {

using krDrawBridge::test::makeLevels;
using krScene::Light;
using krScene::Node;
using krScene::ShadowCaster;

krScene::Appearance::Material film() {
  const auto material = new krSupport::ValueParameterGroup(u"film", u"Unlit_DT", u"material");
  material->createParameter(u"diffuseSource", krSupport::Parameter::kString, u"texture");
  material->createParameter(u"diffuseTexture", krSupport::Parameter::kString, u"dtx:film");
  return material;
}

// Squares between a lamp and a ground, which takes the shadow of one of them.
class HostCalls : public Settings {
 protected:
  HostCalls() {
    krSupport::PerformanceMonitor::instance().setQualityMode(
        krSupport::PerformanceMonitor::kFullQuality);
    lamp->setUniqueId(u"lamp");
    lamp->setLightType(Light::kDirectionalLight);
    lamp->setLightDirection(krLinear::Normal(-1, 0.5, 2));
    lamp->setValueAsString(u"lightColor", krSupport::Parameter::kDouble4, u"0.5 0.5 0.5 1");
    root->insertChild(lamp);
    add(square(u"1 1 1", 0, 0, 16, -2, u"TPF"), u"ground");
    for (const char16_t* id : {u"a", u"b", u"c"}) add(square(u"1 0 0", 0, 0, 2, 1, u"TPF"), id);
    parts->insertChild(makeLevels(1));
    parts->insertChild(makeLevels(1));
    parts->setMatrix(krLinear::AffineMatrix(6) * shift(13, 9));
    root->insertChild(parts);
    root->setMaterial(film());
    caster->setLight(u"lamp");
    caster->setShadowType(ShadowCaster::kShadowTypePCF);
    caster->addReceiverNode(u"ground");
    caster->addCasterNode(u"a");
  }

  void add(const Ref<Node>& node, const IString& id) {
    node->setUniqueId(id);
    krScene::linkLightToNode(*lamp, *node);
    root->insertChild(node);
  }

  struct Stand {
    explicit Stand(HostCalls& test) {
      setUp(viewer, host, test.root.get());
      static_cast<Display&>(viewer).realize();
    }
    Host host;
    Viewer viewer;
  };

  void showFilm() {
    const int side = int(std::sqrt(pixels.size() / 4));
    films.create(u"film", side, side);
    films.set(u"film", pixels.data());
    films.modified(u"film");
  }

  // What is drawn, and above it what is traced.
  Picture pictures(Viewer& viewer) {
    for (int i = 0; i < 4; ++i) frameOf(viewer);  // levels of detail, merging and shadows settle
    Picture both = frameOf(viewer);
    viewer.setEnableRT(true);
    frameOf(viewer);
    const auto tracer = viewer.getSnapperBrixtelProxy();
    tracer->setRTRefineImageMethod(krQVR::Refinement::kByLevels);
    tracer->setRTRefineImageLevels(1);
    const auto snapper = viewer.getSnapper();
    snapper->getCamera()->assign(viewer.getCamera(0).get());
    snapper->createTileSets(both.width, both.height, 1, kLowDynamicRange);
    EXPECT_TRUE(snapper->snap(both.width, both.height, 1, kColorAndAlphaMask, 0, false));
    const std::size_t size = both.bytes.size();
    both.bytes.resize(2 * size);
    EXPECT_TRUE(snapper->copyRenderedBuffer(&both.bytes[size], 4 * both.width, false));
    both.height *= 2;
    viewer.setEnableRT(false);
    return both;
  }

  std::mt19937 random;
  krSupport::DynamicTextures films;
  std::vector<unsigned char> pixels;
  const Ref<krScene::Group> root = new krScene::Group, parts = new krScene::Group;
  const Ref<Light> lamp = new Light;
  Ref<ShadowCaster> caster = new ShadowCaster;
};

// The caster only watches the part.
TEST_F(HostCalls, TheShadowGoesWithAPartWhoseAssemblyIsHidden) {
  const Ref<Node> part = Node::getNodeById(u"a");
  root->removeChild(part);
  const Ref<krScene::Group> assembly = krScene::test::groupOf({part});
  assembly->setMatrix(shift(7, 5));
  root->insertChild(assembly);
  Stand stand(*this);
  caster = stand.viewer.addShadowCaster(caster);
  const auto draw = [&] {
    for (int i = 0; i < 3; ++i) frameOf(stand.viewer);
    return frameOf(stand.viewer);
  };
  const Picture shown = draw();
  assembly->setIsVisible(false);
  const Picture hidden = draw();
  caster->setIsEnabled(false);
  EXPECT_EQ(draw().countDifferent(hidden), 0);
  assembly->setIsVisible(true);
  EXPECT_GT(draw().countDifferent(shown, 20), 100);
}

// The caster doesn't hear of it, and fits the shadow to what it knows of.
TEST_F(HostCalls, TheShadowComesBackWithAPartWhoseAssemblyWasDeleted) {
  const Ref<Node> part = Node::getNodeById(u"a");
  root->removeChild(part);
  const Ref<krScene::Group> assembly = krScene::test::groupOf({part});
  assembly->setMatrix(shift(9, 7));
  root->insertChild(assembly);
  caster->addCasterNode(u"b");
  Stand stand(*this);
  caster = stand.viewer.addShadowCaster(caster);
  const auto draw = [&] {
    for (int i = 0; i < 3; ++i) frameOf(stand.viewer);
    return frameOf(stand.viewer);
  };
  const Picture shown = draw();
  assembly->setIsDeleted(true);
  draw();
  caster->removeCasterNode(u"b");
  caster->addCasterNode(u"b");
  draw();
  assembly->setIsDeleted(false);
  EXPECT_EQ(draw().countDifferent(shown), 0);
}

// As for notes and pins on a product that throws one. A pin was as large as 32 pixels of the
// shadow's map, and a text or a deleted part far away left few of them for the product.
TEST_F(HostCalls, LabelsAndDeletedPartsHaveNoPartInAShadow) {
  caster->setShadowMapSize(64);
  Node::getNodeById(u"a")->setMatrix(shift(3, 7));
  Stand stand(*this);
  caster = stand.viewer.addShadowCaster(caster);
  const auto draw = [&] {
    for (int i = 0; i < 3; ++i) frameOf(stand.viewer);
    return frameOf(stand.viewer);
  };
  const Picture bare = draw();
  const Ref<krScene::ImageGeometry> pin = new krScene::ImageGeometry;
  pin->setOrientationConstraint(krScene::ImageGeometry::kFaceViewer);
  pin->setIsFixedPixelSize(true);
  const Ref<krScene::TextGeometry> text = new krScene::TextGeometry;
  text->setText(u"far");
  const Ref<Node> deleted = square(u"1 0 0", 0, 0, 2);
  deleted->setIsDeleted(true);
  for (const Ref<Node>& node : {Ref<Node>(pin), Ref<Node>(text), deleted}) {
    node->setMatrix(shift(-30, -30, 1));
    add(node, u"node");
    caster->addCasterNode(u"node");
    EXPECT_EQ(draw().countDifferent(bare), 0);
  }
}

// It has its look from the root at first.
TEST_F(HostCalls, TheShadowStaysOnAGroundThatAnotherGroupPaints) {
  const Ref<Node> ground = Node::getNodeById(u"ground");
  const auto white = ground->getBaseMaterial();
  const auto paint = [&](Node& node) {
    node.setMaterial(white);
    krScene::linkLightToNode(*lamp, node);
  };
  Node::getNodeById(u"a")->setMatrix(shift(7, 5));
  root->removeChild(ground);
  const Ref<krScene::Group> floors = krScene::test::groupOf({ground});
  root->insertChild(floors);
  ground->setMaterial(nullptr);
  paint(*root);
  Stand stand(*this);
  caster = stand.viewer.addShadowCaster(caster);
  const auto draw = [&] {
    for (int i = 0; i < 3; ++i) frameOf(stand.viewer);
    return frameOf(stand.viewer);
  };
  draw();
  paint(*floors);
  const Picture shown = draw();
  caster->setIsEnabled(false);
  EXPECT_GT(draw().countDifferent(shown, 20), 100);
}

TEST_F(HostCalls, LeadToThePictureOfAFreshViewer) {
  auto stand = std::make_unique<Stand>(*this);
  const auto below = [&](int n) { return int(random() % n); };
  const auto anyNode = [&] { return root->getChild(2 + below(3)); };
  const std::pair<const char*, std::function<void()>> calls[] = {
      {"scene",
       [&] {
         stand->viewer.setScene(nullptr);
         if (below(2)) frameOf(stand->viewer);
         stand->viewer.setScene(root.get());
       }},
      {"second viewer",
       [&] {
         Stand second(*this);
         frameOf(second.viewer);
       }},
      {"elements", [&] { stand->viewer.setDrawElements(below(2) ? 63 : 62); }},
      {"viewports", [&] { stand->viewer.setNumActiveViewports(1 + below(2)); }},
      {"lamp", [&] { lamp->setIsVisible(below(3)); }},
      {"shadow", [&] { caster = stand->viewer.addShadowCaster(caster); }},
      {"no shadow", [&] { caster->setIsEnabled(below(3)); }},
      {"caster",
       [&] {
         caster->resetCasterNodes();
         caster->addCasterNode(anyNode()->getUniqueId());
       }},
      {"move", [&] { anyNode()->setMatrix(shift(1 + below(10), 1 + below(7))); }},
      {"paint", [&] { anyNode()->setMaterial(square(u"0 1 0", 0, 0, 1)->getBaseMaterial()); }},
      {"film worn", [&] { anyNode()->setMaterial(film()); }},
      {"film",
       [&] {
         pixels.assign(4 << 2 * (1 + below(3)), below(256));
         showFilm();
       }},
      {"merge",
       [&] {
         auto* const merged = dynamic_cast<krScene::LodCollapse*>(root->getChildren().back().get());
         if (merged)
           merged->setCollapseGroup(nullptr);
         else
           Ref<krScene::LodCollapse>(new krScene::LodCollapse)->setCollapseGroup(parts);
       }},
  };
  for (unsigned seed = 0; seed < 6; ++seed) {
    random.seed(seed);
    std::string log;
    for (int i = 0; i < 30; ++i) {
      const auto& [name, call] = calls[below(std::size(calls))];
      call();
      log += std::string(name) + ", ";
      if (below(2)) frameOf(stand->viewer);
    }
    const int elements = stand->viewer.getDrawElements(),
              viewports = stand->viewer.numActiveViewports();
    const Picture after = pictures(stand->viewer);

    stand.reset();
    stand = std::make_unique<Stand>(*this);
    stand->viewer.setNumActiveViewports(viewports);
    stand->viewer.setDrawElements(elements);
    caster = stand->viewer.addShadowCaster(caster);
    showFilm();
    ASSERT_LT(after.countDifferent(pictures(stand->viewer), 60), 100) << seed << ": " << log;
  }
}

TEST_F(HostCalls, TracingSwitchesLevelsAlsoInShadows) {
  const Ref<krScene::LodGroup> levels = makeLevels(3);
  levels->requestPreload(true);
  levels->setMatrix(krLinear::AffineMatrix(4));
  add(levels, u"levels");
  caster->resetCasterNodes();
  caster->addCasterNode(u"levels");
  Stand stand(*this);
  caster = stand.viewer.addShadowCaster(caster);
  const auto settled = [&] {
    for (int i = 0; i < 4; ++i) frameOf(stand.viewer);
    return frameOf(stand.viewer);
  };
  const Picture fine = settled();
  auto& monitor = krSupport::PerformanceMonitor::instance();
  monitor.setQualityMode(krSupport::PerformanceMonitor::kFixedQuality);
  monitor.setQualityLevel(0);
  EXPECT_GT(settled().countDifferent(fine, 6), 100);
  stand.viewer.setEnableRT(true);
  frameOf(stand.viewer);
  stand.viewer.setEnableRT(false);
  monitor.setQualityMode(krSupport::PerformanceMonitor::kFullQuality);
  EXPECT_EQ(settled().countDifferent(fine, 6), 0);
}

}  // namespace
}  // namespace krViewing::stage
