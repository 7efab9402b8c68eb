#include <gtest/gtest.h>

#include <vector>

#include "krLinear/operations.h"
#include "modelbase/model/TestModels.h"
#include "modelbase/model/TestOutput.h"
#include "modelbase/scene/TestScene.h"
#include "modelbase/scene/traverse_mesh_data.h"

namespace krModelDefn {
namespace {

using krLinear::AffineMatrix;
using krLinear::Point;

// Writes down the hooks, and where the walk puts the points that it meets.
class Walk : public scene_graph_traversal {
 public:
  explicit Walk(const TestScene& scene) : scene_graph_traversal(scene.graph()) {}

  std::string run() {
    traverse();
    EXPECT_EQ(getPathDepth() + getTransformDepth() + getPartDepth(), 0);
    return std::exchange(m_log, {});
  }

  bool preNode(scene_node* node) override { return node != skipped; }
  bool preNodeGroup(scene_node_group*) override { return note("("); }
  void visitNodeGroup(scene_node_group*) override { note(")"); }
  bool preNodeTransform(scene_node_transform*) override { return note("<"); }
  void visitNodeTransform(scene_node_transform*) override { note(">"); }
  void preSwitchChoice(scene_node_switch*, int i) override { note(std::to_string(i) + "["); }
  void postSwitchChoice(scene_node_switch*, int) override { note("]"); }
  void visitExternalModel(scene_external_model*) override { note("x"); }
  void visitPoint(scene_point* node) override {
    note(isLayerSymmetryOnReflection() ? "q" : "p");
    points.push_back(node->getPoint() * getTransform().getMatrix());
    if (atPoint) atPoint();
  }

  const scene_node* skipped = nullptr;
  std::function<void()> atPoint;
  std::vector<Point> points;

 private:
  bool note(const std::string& text) {
    m_log += text;
    return true;
  }

  std::string m_log;
};

void expectPoints(const std::vector<Point>& actual, const std::vector<Point>& expected) {
  ASSERT_EQ(actual.size(), expected.size());
  for (size_t i = 0; i < actual.size(); ++i)
    EXPECT_LT((actual[i] - expected[i]).length(), 1e-9) << "point " << i;
}

TEST(scene_graph_traversal, OptionsDecideWhatIsEntered) {
  TestScene s;
  s.graph()->createLayer(new label("hidden"), nullptr, false, 0);
  s.graph()->createLayer(new label("shown"), nullptr, true, 1);
  scene_point *shared = s.point(), *invisible = s.point(), *onHidden = s.point();
  invisible->setVisible(false);
  onHidden->setLayerIndex(0);
  shared->setLayerIndex(7);  // no such layer
  scene_node_switch* variants = s.choice({shared, s.point(), shared});
  variants->setEnabled(1, false);
  scene_node_group* outerLayerWins = s.group({onHidden});
  outerLayerWins->setLayerIndex(1);
  s.setRoot(s.group({variants, invisible, outerLayerWins, onHidden}));

  Walk walk(s);
  EXPECT_EQ(walk.run(), "(0[p]2[p]p(p)p)");
  walk.enableInvisibleCulling(true);
  EXPECT_EQ(walk.run(), "(0[p]2[p](p))");
  walk.reset();
  walk.enableAllChoices(true);
  walk.enableVisitOnce(true);
  EXPECT_EQ(walk.run(), "(0[p]1[p]2[]p(p))");
  walk.skipped = outerLayerWins;
  EXPECT_EQ(walk.run(), "(0[p]1[p]2[]pp)");
}

TEST(scene_graph_traversal, NestedPartsAreScaledToTheNearestKnownUnit) {
  TestScene s;
  scene_point* point = s.point({1000, 0, 0});
  scene_node* millimetres = s.part(0.001, s.moved({0, 500, 0}, point));
  s.setRoot(s.part(
      1, s.moved({0, 0, 2}, s.group({millimetres, s.part(0, millimetres), s.part(-1, point)}))));
  Walk walk(s);
  walk.enableTransform(true);
  walk.setTargetUnitMagnitude(0.5);
  walk.run();
  expectPoints(walk.points, {{2, 1, 4}, {2, 1, 4}, {2000, 0, 4}});
}

TEST(scene_graph_traversal, SymmetricLayerIsMirroredWithinItsPart) {
  for (const bool inPart : {true, false}) {
    TestScene s;
    scene_graph_layer* layer = s.graph()->createLayers(1);
    layer->setSymmetric(true);
    layer->setSymmetricInfo({0, 1, 0}, krLinear::Normal::yAxis);
    scene_node* half = s.moved({0, 2, 0}, s.moved({1, 0, 0}, s.point({0, 1, 0})));
    half->setLayerIndex(0);
    s.setRoot(s.moved({0, 100, 0}, inPart ? s.part(1, half) : half));

    Walk walk(s);
    walk.enableTransform(true);
    walk.enableLayerSymmetry(true);
    walk.atPoint = [&] {
      EXPECT_EQ(walk.getTransform().hasMirror(), walk.isLayerSymmetryOnReflection());
      AffineMatrix product;
      const transformation_matrix *mirror, *part;
      walk.getTransformPath()->getAccumulated(product, mirror, part);
      product.preMult(walk.getTransformPath()->getLocal()->getMatrix());
      for (const transformation_matrix* factor : {mirror, part})
        if (factor) product *= factor->getMatrix();
      EXPECT_TRUE(equivalent(product, walk.getTransform().getMatrix(), 1e-9));
    };
    EXPECT_EQ(walk.run(), "<<<p>><<q>>>");
    expectPoints(walk.points, {{1, 103, 0}, {1, inPart ? 99.0 : -101.0, 0}});
    EXPECT_FALSE(walk.isLayerSymmetryActive());

    walk.atPoint = [&] { walk.invalidate(); };
    EXPECT_EQ(walk.run(), "<<<p");
    EXPECT_EQ(walk.run(), "");
  }
}

TEST(scene_graph_traversal, ModelsThatShowEachOtherAreWalkedOnce) {
  TestScene a, b;
  scene_external_model* back = b.external(a);
  b.setRoot(b.group({b.point(), back}));
  a.setRoot(a.group({a.external(b), a.point()}));
  const TestOutput output;
  EXPECT_EQ(Walk(a).run(), "((p)xp)");
  EXPECT_TRUE(output.has("There is a cycle among the external model references"));
  back->getExternalShape()->releaseExternalModel();
}

TEST(traverse_mesh_data, SelectsDetailsAndRestoresWhatWasUnloaded) {
  struct Sides : traverse_mesh_data {
    using traverse_mesh_data::traverse_mesh_data;
    void processMeshData(entity_spline_fit*, mesh_data* data, int index, int count) override {
      text += std::to_string(index) + "/" + std::to_string(count) + ":" +
              std::to_string(int(data->getBoundingBox().max.x)) + " ";
    }
    std::string text;
  };
  TestScene s;
  scene_node* mesh = s.square(5);
  mesh_detail* unloaded = addSquare(mesh, "middle", 6);
  addSquare(mesh, "fine", 7);
  s.setRoot(s.group({mesh, s->newMesh(s.thing())}));
  s.owner->unload.open();
  ASSERT_TRUE(s.owner->unload.unload(unloaded));

  const struct {
    Sides::detail_selection selection;
    bool load, unloadAfter;
    const char* expected;
  } cases[] = {{Sides::first_detail, true, true, "0/3:5 "},
               {Sides::last_detail, true, true, "2/3:7 "},
               {Sides::all_details, false, false, "0/3:5 2/3:7 "},
               {Sides::all_details, true, true, "0/3:5 1/3:6 2/3:7 "},
               {Sides::all_details, true, false, "0/3:5 1/3:6 2/3:7 "}};
  for (const auto& c : cases) {
    Sides walk(s.owner.get(), s.graph(), c.selection, c.load, c.unloadAfter);
    walk.traverse();
    EXPECT_EQ(walk.text, c.expected);
    EXPECT_EQ(unloaded->isLoaded(), c.load && !c.unloadAfter);
  }
}

struct Shapes : traverse_mesh_data {
  using traverse_mesh_data::traverse_mesh_data;
  void processMeshData(entity_spline_fit*, mesh_data*, int, int) override { ++count; }
  int count = 0;
};

TEST(traverse_mesh_data, StopsInATreeOfTooManyLeaves) {
  TestScene part, whole;  // 2^12 leaves each, and so 2^24 together
  scene_node *inner = part.square(1), *outer = whole.external(part);
  for (int i = 0; i < 12; ++i) {
    inner = part.group({inner, inner});
    outer = whole.group({outer, outer});
  }
  part.setRoot(inner);
  whole.setRoot(outer);
  const TestOutput output;
  Shapes walk(whole.owner.get(), whole.graph(), Shapes::first_detail, false, false);
  walk.traverse();
  EXPECT_FALSE(walk.isValid());
  EXPECT_EQ(walk.count, 10'000'000);
  EXPECT_TRUE(output.has("more than 10000000 parts"));
}

TEST(traverse_mesh_data, CountsTheLeavesOfEachWalkAnew) {
  TestScene s;  // 2^22 leaves
  scene_node* inner = s.square(1);
  for (int i = 0; i < 22; ++i) inner = s.group({inner, inner});
  s.setRoot(inner);
  Shapes walk(s.owner.get(), s.graph(), Shapes::first_detail, false, false);
  for (int i = 0; i < 3; ++i) walk.traverse();
  EXPECT_EQ(walk.count, 3 << 22);
}

}  // namespace
}  // namespace krModelDefn
