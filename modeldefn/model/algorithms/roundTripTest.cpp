#include <gtest/gtest.h>

#include <map>
#include <optional>
#include <random>
#include <set>

#include "modelbase/fit/entity_spline_fit.h"
#include "modelbase/material/layered_shader.h"
#include "modelbase/material/surface_material.h"
#include "modelbase/measure/unit.h"
#include "modelbase/model/TestOutput.h"
#include "modelbase/nurbs/TestShells.h"
#include "modelbase/scene/TestScene.h"
#include "modelbase/style/substitution.h"
#include "modelbase/texture/file_channels.h"
#include "modeldefn/brepfit/TestSolids.h"
#include "modeldefn/curves/curve_replica.h"
#include "modeldefn/curves/offset_curve.h"
#include "modeldefn/curves/polyline.h"
#include "modeldefn/hierarchy/hierarchy_compactor.h"
#include "modeldefn/hierarchy/kanvas_surface.h"
#include "modeldefn/model/TestDefinition.h"
#include "modeldefn/model/algorithms/create_model_defn_from_base.h"
#include "modeldefn/surfaces/TestSurfaces.h"
#include "modeldefn/surfaces/curve_bounded_surface.h"
#include "modeldefn/surfaces/rectangular_trimmed_surface.h"
#include "modeldefn/surfaces/ruled_surface.h"
#include "tessellation/stitch/TestFaces.h"

namespace krModelDefn {

namespace {

using krLinear::AffineMatrix;
using krLinear::Point;

kr::Reference<model> definitionOf(model& source) {
  return create_model_defn_from_base("test", &source, source.sceneGraph.getGraph()).perform();
}

kr::Reference<model> savedAndRead(model& saved) {
  const krOS::TestFolder folder;
  return save(saved, folder.path(u"m.tpf")) ? readModel(folder.path(u"m.tpf")) : nullptr;
}

tessellation_settings* levelOf(model& m) {
  return m.tessellationSettings.createTessellationSettings(new label("level"));
}

tolerance_table& tableOf(const representation& shape) {
  return *dynamic_cast<geometric_representation_context&>(*shape.getContextOfItems())
              .getToleranceTable();
}

// The product whose shape holds an item of that name, and that shape.
std::pair<int, geometric_shape_representation*> productWith(model& m, const char* name) {
  for (int i = 0; i < m.product.getNumProducts(); ++i) {
    auto* const shape = dynamic_cast<geometric_shape_representation*>(
        m.product.getProductShape(i)->getShape()->getRepresentation());
    for (representation_iterator at(shape); at.valid(); at.next())
      if (at.getItem()->getName() && *at.getItem()->getName() == name) return {i, shape};
  }
  return {-1, nullptr};
}

class Dice {
 public:
  explicit Dice(int seed) : m_random(seed) {}

  int below(int n) { return m_random() % n; }
  template <class T>
  T oneOf(const std::vector<T>& values) {
    return values[below(values.size())];
  }
  // Rigid, scaled, mirrored or sheared.
  AffineMatrix matrix() {
    AffineMatrix m = shift(below(9), below(9), 1);
    m.rotateZ(below(7)).rotateX(below(7));
    if (below(2)) m.scale(1 + below(2), below(2) ? -1 : 2, 1);
    return below(4) ? m : m.rotateY(1);
  }

 private:
  std::mt19937 m_random;
};

// Any node may stand anywhere, and in several places; also above the parts.
TEST(DefinitionRoundTrip, AnySceneGraphComesBack) {
  for (int seed = 0; seed < 300; ++seed) {
    Dice dice(seed);
    TestScene scene;
    scene.graph()->createLayer(new label("A"), nullptr, true, 1);
    scene.graph()->createLayer(new label("B"), nullptr, seed % 3, 2);
    std::vector<scene_node*> nodes, parts;
    const auto add = [&](scene_node* node) {
      if (!dice.below(9)) node->setVisible(false);
      if (!dice.below(6)) node->setLayerIndex(dice.below(2));
      node->setSurfaceStyle(true, redStyle(dice.below(10) / 10.0).get());
      nodes.push_back(node);
      return node;
    };
    const auto recent = [&] { return nodes[nodes.size() - 1 - dice.below(3)]; };
    const auto moved = [&](scene_node* item) {
      scene_node_transform* const node = scene.moved({}, item);
      transformation_matrix matrix;
      matrix.setTransform(dice.matrix());
      node->setTransform(matrix);
      return add(node);
    };
    for (int i = 0; i < 3; ++i) add(scene.point({1, 2, 3.0 + i}));
    for (int i = 0; i < 12; ++i) {
      if (const int kind = dice.below(5); kind == 0) {
        add(scene.group({recent(), recent(), dice.oneOf(nodes)}));
      } else if (kind == 1) {
        scene_node_switch* const choices = scene.choice({recent(), dice.oneOf(nodes)});
        choices->setEnabled(dice.below(2), false);
        add(choices);
      } else if (kind == 2) {
        add(scene.part(dice.oneOf<double>({0.001, 0.0254, 0.003, 0}), recent()));
      } else {
        moved(recent());
      }
    }
    for (int i = 0; i < 2; ++i) parts.push_back(add(scene.part(0.01, recent())));
    scene.setRoot(seed % 2 ? parts[0] : add(scene.group({moved(parts[0]), parts[1], parts[0]})));
    const kr::Reference<model> made = definitionOf(*scene.owner);
    EXPECT_EQ(visiblePoints(*made), visiblePoints(*scene.owner)) << "seed " << seed;
  }
}

// The first instance covers what the part's own entities say of themselves.
TEST(DefinitionRoundTrip, SavedInstancesKeepWhatIsTheirOwn) {
  TestDefinition d;
  const auto shown = pointLeaf("shown", {1, 2, 3}), hidden = pointLeaf("hidden");
  const auto choices = groupOf<hierarchical_switch>({pointLeaf("off"), shown, hidden}, shift(0, 1));
  choices->setEnabled(0, false);
  auto* const part = d.product({choices});
  auto* const middle = d.product({pointLeaf("middle")});
  auto* const top = d.product();
  d.instance(middle, part, AffineMatrix().scale(-2, 1, 1));
  mapped_item* const first = d.instance(top, middle, shift(10));
  d.instance(top, middle, shift(20));
  d.style(first)->setVisible(false);
  d.style(hidden.get())->setVisible(false);
  d.style(shown.get(), painted(0.5));
  auto* const outer = d.layer("outer", {first});
  d.layer("own", {shown.get()});

  const Lines expected{"middle 20 0 0", "shown 18 3 3 red 0.5 on own"};
  EXPECT_EQ(visiblePoints(*d.owner), expected);
  const unsigned words[] = {1, 2, 3, 4};
  outer->setUUID(words);
  const kr::Reference<model> made = definitionOf(*savedAndRead(*d.owner));
  EXPECT_EQ(visiblePoints(*made), expected);
  EXPECT_EQ(made->product.getNumProducts(), 3);
  EXPECT_EQ(nodesOf<scene_point>(*made).size(), 8u);
  EXPECT_EQ(made->sceneGraph.getGraph()->getLayer(0)->getUUID(), krOS::Uuid(1, 2, 3, 4));
}

// One that is off may be on again the next day.
TEST(DefinitionRoundTrip, ALayerKeepsThePlaneOfItsMirror) {
  TestDefinition d;
  const auto half = pointLeaf("half");
  d.product({half});
  auto* const pair = d.layer("pair", {half.get()});
  d.owner->sceneGraph.required(false);
  pair->setSymmetricInfo({1, 2, 3}, krLinear::Normal::xAxis);
  const kr::Reference<model> made = definitionOf(*savedAndRead(*d.owner));
  made->sceneGraph.required(false);
  const scene_graph_layer& layer = *made->sceneGraph.getGraph()->getLayer(0);
  EXPECT_FALSE(layer.isSymmetric());
  EXPECT_EQ(layer.getSymmetricPoint(), Point(1, 2, 3));
  EXPECT_EQ(layer.getSymmetricDirection(), krLinear::Normal::xAxis);
}

TEST(DefinitionRoundTrip, WhatOneInstanceHidesStaysInTheOthers) {
  for (const int hiding : {0, 1, 2, 3}) {
    TestDefinition d;
    const auto bolt = pointLeaf("bolt"), plate = pointLeaf("plate");
    auto* const part = d.product({groupOf({bolt, plate}, shift(0, 0, 1)), pointLeaf("nut")});
    auto* const middle = d.product();
    mapped_item* const inside = d.instance(middle, part, shift(0, 1));
    auto* const top = d.product();
    mapped_item* const places[] = {d.instance(top, middle, shift(10)),
                                   d.instance(top, middle, shift(20)),
                                   d.instance(top, part, shift(30)), inside};
    d.style(bolt.get())->addOverride(places[hiding], painted(1))->setVisible(false);
    const Lines expected = visiblePoints(*d.owner);
    EXPECT_EQ(expected.size(), hiding < 3 ? 8u : 7u);
    const kr::Reference<model> made = definitionOf(*savedAndRead(*d.owner));
    EXPECT_EQ(visiblePoints(*made), expected);
    EXPECT_EQ(visiblePoints(*definitionOf(*savedAndRead(*made))), expected);
  }
}

// A part that is painted as a whole stays one product, whatever its instances' colours.
TEST(DefinitionRoundTrip, InstancesKeepTheirOwnColours) {
  TestDefinition d;
  const auto seat = pointLeaf("seat"), leg = pointLeaf("leg");
  auto* const chair = d.product({groupOf({seat, leg})});
  auto* const top = d.product();
  d.style(leg.get(), painted(0));
  for (const int place : {1, 2, 3, 4, 5})
    if (auto* const instance = d.instance(top, chair, shift(place)); place < 5)
      d.style(instance, painted(place % 2 ? 0.25 : 0.75));
  const Lines expected = visiblePoints(*d.owner);
  EXPECT_EQ(expected.back(), "seat 5 0 0");
  EXPECT_EQ(expected[8], "seat 4 0 0 red 0.75");
  kr::Reference<model> made = d.owner;
  for (int round = 0; round < 2; ++round) {
    made = definitionOf(*savedAndRead(*made));
    EXPECT_EQ(visiblePoints(*made), expected);
    EXPECT_EQ(made->product.getNumProducts(), 2);
  }
}

// Whichever of its places the walk meets first. What is in it keeps its own colour.
TEST(DefinitionRoundTrip, APartStaysOneIfAPlaceIsPaintedAsAWhole) {
  for (const int painting : {0, 1, 2}) {
    TestDefinition d;
    const auto rim = pointLeaf("rim"), tyre = pointLeaf("tyre", {0, 1, 0}),
               valve = pointLeaf("valve");
    d.style(rim.get(), painted(0.25));
    d.style(tyre.get(), painted(0.5));
    d.style(valve.get(), painted(0.625));
    auto* const inside = d.product({valve});
    auto* const wheel = d.product({rim, tyre});
    auto* const car = d.product();
    d.instance(wheel, inside, shift(0, 2));
    for (const int place : {0, 1, 2}) {
      mapped_item* const instance = d.instance(car, wheel, shift(10 * place));
      if (place == painting) d.style(instance, painted(0.75));
    }
    const Lines expected = visiblePoints(*d.owner);
    kr::Reference<model> made = d.owner;
    for (int round = 0; round < 2; ++round) {
      made = definitionOf(*savedAndRead(*made));
      EXPECT_EQ(visiblePoints(*made), expected);
      EXPECT_EQ(made->product.getNumProducts(), 3);
    }
    TestDefinition::instance(productWith(*made, "tyre").second, productWith(*made, "valve").second,
                             shift(100));
    EXPECT_EQ(std::ranges::count_if(visiblePoints(*made),
                                    [](const auto& line) { return line.ends_with(" red 0.625"); }),
              4);
  }
}

// So does an item or a group, whichever of its variants is painted.
TEST(DefinitionRoundTrip, WhatStandsInSeveralColoursStaysOne) {
  for (const int painting : {0, 1, 2, 3}) {
    TestDefinition d;
    const auto valve = pointLeaf("valve"), pipe = pointLeaf("pipe");
    const auto pump = groupOf({pointLeaf("pump"), pipe}, shift(0, 1));
    d.style(pipe.get(), painted(0.5));
    const auto asMade = groupOf({valve, pump}), bySystem = groupOf({pump, valve}, shift(10));
    d.product({groupOf<hierarchical_switch>({asMade, bySystem}), pipe});
    if (painting & 1) d.style(asMade.get(), painted(0.25));
    if (painting & 2) d.style(bySystem.get(), painted(0.75));

    kr::Reference<model> made = definitionOf(*savedAndRead(*d.owner));
    EXPECT_EQ(visiblePoints(*made), visiblePoints(*d.owner)) << painting;
    const size_t numNodes = nodesOf<scene_node>(*made).size();
    for (int round = 0; round < 10; ++round) made = definitionOf(*savedAndRead(*made));
    EXPECT_EQ(visiblePoints(*made), visiblePoints(*d.owner)) << painting;
    EXPECT_EQ(nodesOf<scene_node>(*made).size(), numNodes) << painting;
    for (model* const edited : {made.get(), d.owner.get()})
      for (const char* const name : {"valve", "pipe"}) {
        const auto nodes = nodesOf<scene_point>(*edited);
        const auto found = std::ranges::find_if(
            nodes, [&](const scene_point* node) { return *node->getName() == name; });
        dynamic_cast<hierarchical_point&>(*(*found)->getEntity()->getEntity())
            .getPoint()
            ->set(7, 0, 0);
      }
    EXPECT_EQ(visiblePoints(*made), visiblePoints(*d.owner)) << painting;
  }
}

// Whichever variant comes first. The hand has a colour of its own, which shows only as it was made.
TEST(DefinitionRoundTrip, WhatJoinsAVariantGetsItsColours) {
  const auto joinAllGroups = [](model& edited) {
    edited.sceneGraph.required(false);
    std::map<std::string, hierarchical_group*> groups;
    for (scene_node* const node : nodesOf<scene_node>(edited))
      if (auto* const group = dynamic_cast<hierarchical_group*>(node->getEntity()->getEntity());
          group && node->getName())
        groups[node->getName()->asUTF8()] = group;
    for (const auto& [name, group] : groups)
      group->appendItem(pointLeaf(("new in " + name).c_str()));
  };
  for (const std::vector<int>& order : {std::vector{0, 1, 2}, {2, 1, 0}}) {
    TestDefinition d;
    const auto hand = pointLeaf("hand"), six = pointLeaf("six");
    const auto dial = groupOf({six, pointLeaf("twelve")}), hands = groupOf({hand});
    const kr::Reference<hierarchical_group> variants[] = {
        groupOf({dial, hand}), groupOf({dial, hands}, shift(1)),
        groupOf({dial, hand, groupOf({six})}, shift(2))};
    dial->setName(new label("dial"));
    hands->setName(new label("hands"));
    d.style(hand.get(), painted(0.125));
    const auto choices = groupOf<hierarchical_switch>({});
    for (const int i : order) {
      choices->appendItem(variants[i]);
      variants[i]->setName(new label(("variant " + std::to_string(i)).c_str()));
      if (i > 0) d.style(variants[i].get(), painted(0.25 * i));
    }
    auto* const watch = d.product({choices});
    auto* const shop = d.product();
    d.instance(shop, watch, {});
    d.style(d.instance(shop, watch, shift(0, 1)), painted(1));

    kr::Reference<model> made = d.owner;
    for (int round = 0; round < 2; ++round) made = definitionOf(*savedAndRead(*made));
    for (model* const edited : {made.get(), d.owner.get()}) joinAllGroups(*edited);
    EXPECT_EQ(visiblePoints(*made), visiblePoints(*d.owner)) << "variant " << order[0] << " first";
  }
}

// Though other things in the model have variants.
TEST(DefinitionRoundTrip, WhatStandsInAPaintedThingCanBePaintedAnew) {
  TestDefinition d;
  const auto valve = pointLeaf("valve"), seat = pointLeaf("seat"), leg = pointLeaf("leg");
  const auto variant = groupOf({valve}), legs = groupOf({leg, pointLeaf("foot")});
  auto* const chair = d.product({seat, legs});
  auto* const room = d.product({valve, variant});
  for (const int place : {1, 2}) d.instance(room, chair, shift(place));
  d.style(variant.get(), painted(0.25));
  d.style(chair, painted(0.5));
  d.style(legs.get(), painted(0.75));

  const kr::Reference<model> made = definitionOf(*savedAndRead(*d.owner));
  EXPECT_EQ(visiblePoints(*made), visiblePoints(*d.owner));
  style_set& styles = *made->getModelDefn()->styleLayer.getPresentation(0)->getStyleSet();
  for (int i = styles.getNumStyledItems() - 1; i >= 0; --i) {
    const auto* const item = dynamic_cast<const representation_item*>(styles.getItem(i)->getItem());
    if (!item || !item->getName() || *item->getName() != "leg") continue;
    const kr::Reference anew = new styled_item(item);
    anew->addStyle(painted(1));
    styles.removeItem(i);
    styles.addItem(anew);
  }
  EXPECT_EQ(
      visiblePoints(*made),
      (Lines{"foot 1 0 0 red 0.5", "foot 2 0 0 red 0.5", "leg 1 0 0 red 1", "leg 2 0 0 red 1",
             "seat 1 0 0 red 0.5", "seat 2 0 0 red 0.5", "valve 0 0 0", "valve 0 0 0 red 0.25"}));
}

// Each kind of style counts by itself.
TEST(DefinitionRoundTrip, WhatIsPaintedInSeveralKindsOfStylesStaysOne) {
  struct Looks {
    double red = 0, width = 0, size = 0;
  };
  const struct {
    const char* what;
    Looks hull, pipe, asMade, bySystem;
  } cases[] = {
      {"nothing in common", {}, {}, {.width = 3}, {.size = 4}},
      {"only the kind in common", {}, {}, {.red = 0.25, .width = 3}, {.red = 0.5, .size = 4}},
      {"widths and colours within", {.red = 0.25}, {.width = 2}, {}, {.red = 0.5}},
      {"so in both variants", {.red = 0.25}, {.width = 2}, {.red = 0.75}, {.red = 0.5}},
  };
  for (const auto& c : cases) {
    TestDefinition d;
    const auto paint = [&](hierarchical_item& item, const Looks& looks) {
      const kr::Reference styles = new presentation_style_assignment;
      const kr::Reference curve = new curve_style;
      const kr::Reference point = new point_style;
      curve->setCurveWidth(looks.width);
      point->setMarkerSize(looks.size);
      if (looks.red > 0) styles->setSurfaceStyle(painted(looks.red)->getSurfaceStyle(true));
      if (looks.width > 0) styles->setCurveStyle(curve);
      if (looks.size > 0) styles->setPointStyle(point);
      d.style(&item, styles);
    };
    const auto hull = pointLeaf("hull"), pipe = pointLeaf("pipe");
    const auto pump = groupOf({hull, pipe});
    pump->setName(new label("pump"));
    const auto asMade = groupOf({pump}), bySystem = groupOf({pump}, shift(10));
    d.product({groupOf<hierarchical_switch>({asMade, bySystem})});
    paint(*hull, c.hull);
    paint(*pipe, c.pipe);
    paint(*asMade, c.asMade);
    paint(*bySystem, c.bySystem);

    kr::Reference<model> made = d.owner;
    for (int round = 0; round < 3; ++round) made = definitionOf(*savedAndRead(*made));
    EXPECT_EQ(visiblePoints(*made), visiblePoints(*d.owner)) << c.what;
    std::map<std::string, std::set<const entity*>> things;
    for (const scene_node* const node : nodesOf<scene_node>(*made))
      if (node->getName()) things[node->getName()->asUTF8()].insert(node->getEntity()->getEntity());
    for (const char* const name : {"pump", "hull", "pipe"})
      EXPECT_EQ(things[name].size(), 1u) << name << ", " << c.what;
  }
}

// Else each thing in it would get a group of its own with the rest of the paint.
TEST(DefinitionRoundTrip, AGroupStaysPaintedThoughAThingInItHasThatColourAnyhow) {
  TestDefinition d;
  const auto valve = pointLeaf("valve"), pipe = pointLeaf("pipe");
  const auto pump = groupOf({valve, pipe}, shift(1));
  d.product({valve, pipe, pump});
  d.style(valve.get(), painted(0.25));
  const kr::Reference paint = painted(0.25);
  paint->setCurveStyle(new curve_style);
  d.style(pump.get(), paint);

  const Lines expected = visiblePoints(*d.owner);
  const kr::Reference<model> made = definitionOf(*savedAndRead(*d.owner));
  EXPECT_EQ(visiblePoints(*made), expected);
  EXPECT_EQ(nodesOf<scene_node>(*made).size(), nodesOf<scene_node>(*d.owner).size());
}

// As a damaged file may have it.
TEST(DefinitionRoundTrip, WhatStandsInItselfEnds) {
  TestScene scene;
  entity *const bolt = scene.thing(), *const box = scene.thing();
  scene_point *const painted = scene->newPoint(bolt), *const plain = scene->newPoint(bolt);
  painted->setSurfaceStyle(true, redStyle(0.5).get());
  scene_node_group *const inner = scene->newNodeGroup(box), *const outer = scene->newNodeGroup(box);
  inner->addItem(painted);
  outer->addItem(scene.group({inner}));
  scene.setRoot(scene.part(1, scene.group({outer, plain})));
  EXPECT_EQ(visiblePoints(*definitionOf(*scene.owner)), visiblePoints(*scene.owner));
}

// Each place chooses for itself in a saved model, and no choice gets lost.
TEST(DefinitionRoundTrip, VariantsComeBackWithAllTheirChoices) {
  TestDefinition d;
  const auto rims = groupOf<hierarchical_switch>(
      {pointLeaf("steel"), groupOf({pointLeaf("alloy")}, shift(0, 1)), pointLeaf("none")});
  rims->setValue(1, 7);
  auto* const wheel = d.product({rims, pointLeaf("tyre")});
  auto* const car = d.product();
  for (const int place : {1, 2, 3, 4}) d.instance(car, wheel, shift(place));

  const kr::Reference<model> read = savedAndRead(*d.owner);
  const auto choose = [](model& m, int place, int choice) {
    scene_node_switch* const node = nodesOf<scene_node_switch>(m).at(place);
    node->disableAll();
    node->setEnabled(choice, true);
  };
  for (const int place : {0, 1, 2, 3}) choose(*read, place, place == 2 ? 1 : 0);
  const Lines expected{"alloy 3 1 0", "steel 1 0 0", "steel 2 0 0", "steel 4 0 0",
                       "tyre 1 0 0",  "tyre 2 0 0",  "tyre 3 0 0",  "tyre 4 0 0"};
  EXPECT_EQ(visiblePoints(*read), expected);
  const kr::Reference<model> made = definitionOf(*read);
  EXPECT_EQ(visiblePoints(*made), expected);
  EXPECT_EQ(made->product.getNumProducts(), 3);
  const kr::Reference<model> again = savedAndRead(*definitionOf(*savedAndRead(*made)));
  EXPECT_EQ(visiblePoints(*again), expected);
  for (const int place : {0, 1, 2, 3}) choose(*again, place, 1);
  EXPECT_EQ(visiblePoints(*again)[3], "alloy 4 1 0");
  EXPECT_EQ(nodesOf<scene_node_switch>(*again).at(0)->getValue(1), 7);
}

TEST(DefinitionRoundTrip, LoosePartsCanStillComeAndGo) {
  TestDefinition d;
  for (const char* const name : {"a", "b", "c"}) d.product({pointLeaf(name)});
  const auto open = [](model& m) { return definitionOf(*savedAndRead(m)); };
  kr::Reference<model> made = open(*d.owner);
  made->product.removeProductShape(productWith(*made, "a").first);
  EXPECT_EQ(visiblePoints(*made), Lines({"b 0 0 0", "c 0 0 0"}));
  made = open(*made);
  TestDefinition::instance(productWith(*made, "b").second, productWith(*made, "c").second,
                           shift(5));
  EXPECT_EQ(visiblePoints(*made), Lines({"b 0 0 0", "c 5 0 0"}));
  for (int i = 0; i < 3; ++i) {
    made = open(*made);
    const kr::Reference shape = TestDefinition::newShape();
    shape->addItem(pointLeaf("new").get());
    made->product.addProductShape(kr::Reference(new shape_definition_representation(
        new product_definition(new product_origin_system(new identifier("test")), nullptr),
        shape)));
    EXPECT_EQ(visiblePoints(*made).size(), 3 + i);
    EXPECT_EQ(made->product.getNumProducts(), 4 + i);
  }
}

TEST(DefinitionRoundTrip, AProductKeepsWhatItSaysOfItself) {
  for (const char* const given : {"", "Nr. 4711"}) {
    TestDefinition d;
    d.product({pointLeaf("a")});
    product_definition& before = *d.owner->product.getProductShape(0)->getProductDefinition();
    if (*given) before.setDescription(new text(given));
    before.getProductOrigin()->setCoordinateSystem(product_origin::kYUp);
    kr::Reference<model> made = d.owner;
    for (const char* const system : {"first", "second"}) {
      made = savedAndRead(*made);
      made = create_model_defn_from_base(system, made.get(), made->sceneGraph.getGraph()).perform();
      const product_definition& product = *made->product.getProductShape(0)->getProductDefinition();
      EXPECT_EQ(product.getDescription()->asUTF8(),
                *given ? given : std::string("Modified from original by: ") + system);
      EXPECT_EQ(product.getProductOrigin()->getCoordinateSystem(), product_origin::kYUp);
    }
  }
}

// So does the product that is made above it.
TEST(DefinitionRoundTrip, AMovedPartStandsUprightAsBefore) {
  TestScene scene;
  const kr::Reference<product_origin> origin = new product_origin_system(new identifier("test"));
  origin->setCoordinateSystem(product_origin::kYUp);
  const kr::Reference part = new shape_definition_representation(
      new product_definition(origin, nullptr), TestDefinition::newShape());
  scene.setRoot(
      scene.moved({1, 0, 0}, scene->newNodePart(part.get(), scene.point(), 0.001, nullptr)));
  const auto made = create_model_defn_from_base("test", scene.owner.get(), scene.graph()).perform();
  ASSERT_EQ(made->product.getNumProducts(), 2);
  for (const int i : {0, 1})
    EXPECT_EQ(made->product.getProductShape(i)
                  ->getProductDefinition()
                  ->getProductOrigin()
                  ->getCoordinateSystem(),
              product_origin::kYUp);
}

TEST(DefinitionRoundTrip, SidesPicturesAndLightsComeBack) {
  TestDefinition d;
  const kr::Reference sheet = new hierarchical_surface(hillyPatch(), true);
  const kr::Reference<light> lamp = new ambient_light;
  lamp->setIntensity(3);
  d.product({sheet, new hierarchical_light(lamp)});
  const kr::Reference styles = new presentation_style_assignment;
  styles->setSurfaceStyle(new surface_style_usage(surface_side::positive, redStyle(0.25)));
  styles->setSurfaceStyle(new surface_style_usage(surface_side::negative, redStyle(0.75)));
  d.style(sheet.get(), styles);
  const kr::Reference textured = new textured_item(sheet.get());
  textured->addTexture(new bitmap_texture);
  textured->getTexture()->setBitmapData(new bitmap_texture_data);
  d.presentation->setTextureSet(new textured_set);
  d.presentation->getTextureSet()->addItem(textured);

  const kr::Reference<model> made = definitionOf(*savedAndRead(*d.owner));
  ASSERT_TRUE(made->sceneGraph.required(false));
  const scene_surface* const shown = nodesOf<scene_surface>(*made).at(0);
  EXPECT_EQ(redOf(shown->getSurfaceStyle(true)), 0.25);
  EXPECT_EQ(redOf(shown->getSurfaceStyle(false)), 0.75);
  EXPECT_EQ(nodesOf<scene_light>(*made).at(0)->get()->getIntensity(), 3);
  const entity_bitmap_texture* const record = shown->getEntity()->getEntityTexture();
  ASSERT_TRUE(record && record->getBitmaptextures());
  EXPECT_TRUE(record->getBitmaptextures()->getBitmapData());
}

TEST(DefinitionRoundTrip, ColoursAreThoseOfWhatIsSeen) {
  for (const bool byLayer : {false, true}) {
    TestDefinition d;
    auto* const part = d.product({pointLeaf("bolt")});
    auto* const top = d.product();
    mapped_item* const first = d.instance(top, part, shift(10));
    d.style(d.instance(top, part, shift(20)), painted(0.5));
    if (byLayer)
      d.layer("off", {first})->setVisible(false);
    else
      d.style(first)->setVisible(false);
    const Lines expected{"bolt 20 0 0 red 0.5"};
    EXPECT_EQ(visiblePoints(*d.owner), expected);
    EXPECT_EQ(visiblePoints(*definitionOf(*savedAndRead(*d.owner))), expected);
  }
}

// A line for each external model: the nearest name, and how it looks there.
Lines externalModelsIn(model& shown) {
  struct Lister : scene_graph_traversal {
    explicit Lister(const scene_graph* graph) : scene_graph_traversal(graph) { traverse(); }
    bool preExternalModel(scene_external_model* node) override {
      const scene_graph_traversal_path* named = getPath();
      while (!named->getNode()->getName()) named = named->getPrev();
      lines.push_back(std::string(named->getNode()->getName()->asUTF8()) +
                      (node->getVisible() ? "" : " hidden") +
                      (redOf(node->getSurfaceStyle(true)) > 0 ? " red" : "") +
                      (getPath()->getLayer() ? " on layer" : ""));
      return false;
    }
    Lines lines;
  };
  shown.sceneGraph.required(false);
  return Lister(shown.sceneGraph.getGraph()).lines;
}

TEST(DefinitionRoundTrip, ThereAndBackAddsNothing) {
  for (const int ownLook : {0, 1, 2, 3}) {  // of an external shape, apart from the item with it
    TestDefinition d;
    auto* const bolt = d.product({pointLeaf("bolt")});
    std::vector<kr::Reference<hierarchical_item>> wheels;
    for (const char* const name : {"front", "rear", "spare"}) {
      wheels.push_back(new hierarchical_external_model(
          new external_shape(d.owner.get(), new label("wheel.tpf"))));
      wheels.back()->setName(new label(name));
    }
    auto* const pair = d.product({pointLeaf("a"), groupOf({pointLeaf("b"), pointLeaf("c")}),
                                  wheels[0], groupOf({wheels[1]}, shift(2)), wheels[2]});
    d.instance(pair, bolt, shift(1));
    d.style(wheels[0].get(), painted(0.5));
    d.layer("A", {wheels[1].get()});
    entity* const shape = dynamic_cast<hierarchical_external_model&>(*wheels[2]).getExternalModel();
    if (ownLook == 1) d.style(shape)->setVisible(false);
    if (ownLook == 2) d.style(shape, painted(0.5));
    if (ownLook == 3) d.layer("B", {shape});

    const char* const spares[] = {"spare", "spare hidden", "spare red", "spare on layer"};
    const Lines expected{"front red", "rear on layer", spares[ownLook]};
    EXPECT_EQ(externalModelsIn(*d.owner), expected);
    const size_t numNodes = nodesOf<scene_node>(*d.owner).size();
    kr::Reference<model> made = d.owner;
    for (int round = 0; round < 3; ++round) made = definitionOf(*savedAndRead(*made));
    EXPECT_EQ(visiblePoints(*made), visiblePoints(*d.owner));
    EXPECT_EQ(externalModelsIn(*made), expected);
    EXPECT_EQ(nodesOf<scene_node>(*made).size(), numNodes + (ownLook > 0));
  }
}

TEST(DefinitionRoundTrip, NoPartsGiveNoModel) {
  TestScene scene;
  scene.setRoot(scene.group({scene.point()}));
  EXPECT_FALSE(definitionOf(*scene.owner));
}

TEST(DefinitionRoundTrip, MeshesAndShadersComeBack) {
  TestScene scene;
  model_style& style = scene.owner->style;
  layered_shader* const shader =
      style.createLayeredShader(style.createSurfaceMaterial(new label("m")));
  scene_mesh* const square = scene.square(2);
  scene.setRoot(scene.part(1, square));
  square->setLayeredShader(false, shader);
  const kr::Reference<model> made = definitionOf(*scene.owner);
  ASSERT_TRUE(made->sceneGraph.required(false));
  const scene_mesh* const back = nodesOf<scene_mesh>(*made).at(0);
  EXPECT_EQ(back->getEntityLOD()->getMeshLevels()->getDetail(0)->getNumTriangles(), 2);
  EXPECT_EQ(back->getLayeredShader(false), shader);
  EXPECT_EQ(back->getLayeredShader(true), nullptr);
  EXPECT_EQ(made->style.getNumMaterials(), 1);
}

TEST(DefinitionRoundTrip, EachSideKeepsTheWayInWhichAPictureLiesOnIt) {
  TestScene scene;
  model_style& style = scene.owner->style;
  const kr::Reference shader =
      style.createLayeredShader(style.createSurfaceMaterial(new label("m")));
  scene_mesh* const square = scene.square(2);
  scene.setRoot(scene.part(1, square));
  for (const bool front : {true, false}) {
    const kr::Reference side = new surface_side_style(shader);
    side->setTextureMapping(new texture_mapping);
    side->getTextureMapping()->setTransform(shift(front));
    square->setSurfaceStyle(front, side.get());
  }
  const kr::Reference<model> made = definitionOf(*scene.owner);
  ASSERT_TRUE(made->sceneGraph.required(false));
  for (const bool front : {true, false}) {
    const surface_side_style& side = *nodesOf<scene_mesh>(*made).at(0)->getSurfaceStyle(front);
    EXPECT_EQ(side.getTextureMapping()->getTransform(), shift(front));
  }
}

TEST(DefinitionRoundTrip, WhatARulePaintsKeepsItsLines) {
  TestScene scene;
  model_style& rules = scene.owner->style;
  scene_mesh* const square = scene.square(2);
  scene.setRoot(scene.part(1, square));
  const kr::Reference side = redStyle(0.5);
  const kr::Reference rim = new curve_style;
  side->setBoundaryStyle(rim);
  square->setSurfaceStyle(true, side.get());
  rules.createSurfaceMaterial(new label("wood"));
  rules.addSubstitution(new surface_material_substitute_all(u"wood"));
  const kr::Reference<model> made = definitionOf(*scene.owner);
  ASSERT_TRUE(made->sceneGraph.required(false));
  const surface_side_style& style = *nodesOf<scene_mesh>(*made).at(0)->getSurfaceStyle(true);
  EXPECT_EQ(*style.getLayeredShader()->getFirstShader()->getName(), "wood");
  EXPECT_EQ(style.getBoundaryStyle(), rim.get());
}

TEST(DefinitionRoundTrip, AMeshKeepsItsBakedPicture) {
  TestScene scene;
  scene_mesh* const square = scene.square(2);
  scene.setRoot(scene.part(1, square));
  const kr::Reference picture = new bitmap_texture;
  picture->setBitmapData(new bitmap_texture_data);
  square->getEntity()->createEntityTexture()->setBitmapTexture(picture);
  const kr::Reference<model> made = definitionOf(*scene.owner);
  ASSERT_TRUE(made->sceneGraph.required(false));
  const auto* const record = nodesOf<scene_mesh>(*made).at(0)->getEntity()->getEntityTexture();
  EXPECT_TRUE(record && record->getBitmaptextures());
}

// Who gets such a file has no exact shapes.
TEST(DefinitionRoundTrip, AFileWithMeshesOnlyCanBeEdited) {
  TestDefinition d;
  const face_list faces = SolidMaker().box();
  const kr::Reference box = new hierarchical_brep(new closed_shell(faces), true);
  d.product({box, new polyline({0, 0, 0}, {3, 4, 0}, 3)});
  d.style(box.get(), painted(0.25));
  for (const int i : {1, 4}) d.style(faces[i].get(), painted(0.5));
  d.owner->splineFit.required();
  ASSERT_TRUE(d.owner->lod.createLevel(levelOf(*d.owner)));
  d.owner->splineFit.clear();
  const kr::Reference<model> again = savedAndRead(*definitionOf(*savedAndRead(*d.owner)));
  std::map<double, int> triangles;  // of each colour
  for (scene_mesh* const node : nodesOf<scene_mesh>(*again))
    triangles[redOf(node->getSurfaceStyle(true))] +=
        node->getEntityLOD()->getMeshLevels()->getDetail(0)->getNumTriangles();
  EXPECT_EQ(triangles, (std::map<double, int>{{0.25, 8}, {0.5, 4}}));
  const auto curves = nodesOf<scene_curve>(*again);
  ASSERT_EQ(curves.size(), 1u);
  EXPECT_EQ(curves[0]->getBoundingBox().max, Point(3, 4, 0));
}

// Saving renames the pictures. Those of faces have styles of their own.
TEST(DefinitionRoundTrip, SavedElsewhereItLeavesItsSourceThePictures) {
  std::optional<krOS::TestFolder> home(std::in_place);
  const krOS::TestFolder away;
  TestScene scene;
  model& source = *scene.owner;
  source.file.setFilename(home->path(u"m.tpf"));
  const auto styleWith = [&](const char16_t* picture) {
    krOS::writeFile(home->path(picture),
                    std::string("GIF8 ") + krString::IString(picture).asUTF8());
    addTexturedMaterial(source, picture);
    return new surface_side_style(kr::Reference(source.style.createLayeredShader(
        source.style.getSurfaceMaterial(source.style.getNumMaterials() - 1))));
  };
  scene_shell* const shell = scene->newShell(scene.thing());
  source.splineFit.createEntitySplineFit(shell->getEntity()->getEntity())
      ->update(0.1, nq_sh_face(newFacetedFace(0)), {0}, true, true);
  scene.setRoot(scene.part(1, shell));
  shell->setNumFaces(1);
  shell->setFaceStyle(0, true, styleWith(u"face.png"));
  shell->setSurfaceStyle(true, styleWith(u"side.png"));

  const auto picturesIn = [](model& m) {
    m.sceneGraph.required(false);
    const scene_shell& shown = *nodesOf<scene_shell>(m).at(0);
    std::string pictures;
    for (const surface_side_style* const style :
         {shown.getFaceStyle(0, true), shown.getSurfaceStyle(true)}) {
      const surface_material* const material = style->getLayeredShader()->getFirstShader();
      EXPECT_EQ(m.style.getSurfaceMaterial(material->getName()), material);
      pictures +=
          pictureOf(m, dynamic_cast<const file_texture_colour_channel&>(*material->getBumpMap()));
    }
    return pictures;
  };
  const std::string expected = picturesIn(source);
  EXPECT_EQ(expected, "GIF8 face.pngGIF8 side.png");
  const kr::Reference<model> made = definitionOf(source);
  ASSERT_TRUE(save(*made, away.path(u"m.tpf"), kPackage));
  EXPECT_EQ(picturesIn(source), expected);
  ASSERT_TRUE(save(source, home->path(u"m.tpf")));
  EXPECT_EQ(picturesIn(*readModel(home->path(u"m.tpf"))), expected);
  home.reset();
  EXPECT_EQ(picturesIn(*made), expected);
  EXPECT_EQ(picturesIn(*readModel(away.path(u"m.tpf"))), expected);
}

TEST(DefinitionRoundTrip, ExternalModelsStayWithTheirSourceToo) {
  TestScene other, scene;
  other.setRoot(other.part(1, other.point({1, 0, 0})));
  scene_external_model* const external = scene.external(other);
  scene.setRoot(scene.part(1, scene.moved({0, 2, 0}, external)));
  EXPECT_EQ(visiblePoints(*definitionOf(*scene.owner)), Lines{" 1 2 0"});
  EXPECT_FALSE(external->getExternalShape()->fileExists());  // asks its owner, which must be alive
  EXPECT_EQ(visiblePoints(*scene.owner), Lines{" 1 2 0"});

  scene.owner->style.addSubstitution(new layer_substitute_all(u"rule", true));
  EXPECT_EQ(visiblePoints(*scene.owner), Lines{" 1 2 0 on rule"});
  EXPECT_EQ(visiblePoints(*definitionOf(*other.owner)), Lines{" 1 0 0"});
}

// What paints them can't stand in their nodes, which all instances share.
TEST(DefinitionRoundTrip, ExternalModelsKeepTheLooksOfTheirInstances) {
  TestScene other;
  other.graph()->createLayer(new label("A"), nullptr, true, 1);
  scene_point* const point = other.point();
  point->setLayerIndex(0);
  other.setRoot(other.part(1, point));

  TestDefinition d;
  const kr::Reference shape = new external_shape(d.owner.get(), new label("other.tpf"));
  shape->associateNewModel(other.owner.get());
  const auto plain = groupOf({new hierarchical_external_model(shape)});
  const auto red = groupOf({new hierarchical_external_model(shape)}, shift(1));
  const auto own = pointLeaf("own");
  d.product({plain, red, own});
  d.style(red.get(), painted(0.5));
  d.layer("A", {own.get()});
  d.owner->style.addSubstitution(new layer_substitute_by_name(u"A", u"B"));
  d.owner->style.addSubstitution(new layer_substitute_by_name(u"B", u"C"));

  const Lines expected{" 0 0 0 on B", " 1 0 0 red 0.5 on B", "own 0 0 0 on B"};
  EXPECT_EQ(visiblePoints(*d.owner), expected);
  EXPECT_EQ(visiblePoints(*definitionOf(*d.owner)), expected);
  EXPECT_EQ(visiblePoints(*d.owner), expected);
}

TEST(DefinitionRoundTrip, APackageKeepsItsPartsWhoeverHasLoadedThem) {
  const krOS::TestFolder folder;
  krOS::writeFile(folder.path(u"wood.png"), "GIF8 oak");
  const char16_t* below = nullptr;
  for (const char16_t* const name : {u"nut.tpf", u"wheel.tpf", u"car.tpf"}) {
    TestDefinition d;
    auto* const product = d.product({pointLeaf("mark")});
    if (const char16_t* const shown = std::exchange(below, name)) {
      const kr::Reference part =
          new external_shape(d.owner.get(), new label(krString::IString(shown)));
      product->addItem(new hierarchical_external_model(part));
    }
    addTexturedMaterial(*d.owner, u"wood.png");
    ASSERT_TRUE(save(*d.owner, folder.path(name)));
  }
  const krString::IString package = folder.path(u"package"), other = folder.path(u"other");
  ASSERT_TRUE(save(*readModel(folder.path(u"car.tpf")), package, kPackage));
  krOS::fileDelete(folder.path(u"wood.png"));
  const auto isWhole = [&](const krString::IString& path) {
    const kr::Reference<model> read = readModel(path);
    int numPictures = 0;
    const bool loaded = read->unload.loadEverything();
    forEachLoadedModel(*read, [&](model& m) {
      forEachFileChannel(
          m, [&](auto& channel) { numPictures += pictureOf(m, channel) == "GIF8 oak"; });
    });
    return loaded && numPictures == 3;
  };
  ASSERT_TRUE(isWhole(package));

  kr::Reference<model> source = readModel(package);
  ASSERT_TRUE(source->sceneGraph.getExternalShapes()[0]->loadExternalModel());
  const kr::Reference<model> made = definitionOf(*source);
  source.reset();
  EXPECT_TRUE(save(*made, package, kPackage) && isWhole(package));
  EXPECT_TRUE(save(*definitionOf(*made), other, kPackage) && isWhole(other));
  krOS::fileDelete(other);
  EXPECT_TRUE(save(*made, package, kPackage) && isWhole(package));
  EXPECT_TRUE(save(*definitionOf(*made), folder.path(u"unpacked.tpf"), kSingleDirectory));
  EXPECT_TRUE(save(*definitionOf(*made), package, kPackage) && isWhole(package));
}

// A host's way: definition, fits, graph, file, levels of detail; then a definition and a file
// again.
TEST(DefinitionRoundTrip, ShellsAndSurfacesReachAFileAndComeBack) {
  TestDefinition d;
  const face_list faces = SolidMaker().box();
  const kr::Reference trimmed = new kanvas_surface(hillyPatch());
  for (int i = 0; i < 2; ++i) trimmed->addNQFace(nq_face_srf(trimmed->getSurface().toNQ()));
  const kr::Reference sheet = new hierarchical_shell(nq_sh_face(newFacetedFace(0)), false);
  d.product({new hierarchical_brep(new closed_shell(faces), true), sheet,
             new hierarchical_surface(trimmed, true), new hierarchical_surface(hillyPatch(), false),
             new hierarchical_curve(openSpline()), new circle(slantedPlacement(), 1),
             dynamic_cast<face_surface*>(faces[0].get())});
  d.style(faces[4].get(), painted(0.25));
  d.owner->unload.open();
  d.owner->splineFit.required();
  sheet->setFaceStyles(hierarchical_shell::FaceStyles(1, redStyle(0.75)));

  const krOS::TestFolder folder;
  ASSERT_TRUE(save(*d.owner, folder.path(u"m.tpf")));
  const kr::Reference<model> read = readModel(folder.path(u"m.tpf"));
  const kr::Reference<model> made = definitionOf(*read), again = savedAndRead(*made);
  for (model* m : {read.get(), made.get(), again.get()}) {
    const auto shells = nodesOf<scene_shell>(*m);
    ASSERT_EQ(shells.size(), m == read.get() ? 3u : 4u);  // the single face has become one
    EXPECT_EQ(redOf(shells[0]->getFaceStyle(4, true)), 0.25);
    EXPECT_EQ(shells[0]->getFaceStyle(3, true), nullptr);
    EXPECT_EQ(redOf(shells[1]->getFaceStyle(0, true)), 0.75);
    EXPECT_FALSE(shells[1]->getEntity()->getEntitySplineFit()->getOrientation());
    EXPECT_FALSE(
        nodesOf<scene_surface>(*m).at(0)->getEntity()->getEntitySplineFit()->getOrientation());
    EXPECT_EQ(nodesOf<scene_curve>(*m).size(), 2u);

    ASSERT_TRUE(m->lod.createLevel(m->tessellationSettings.createTessellationSettings(
        kr::Reference(new label("level")).get())));
    m->sceneGraph.required(false);
    EXPECT_EQ(m->lod.getAllDetails().size(), 7);
  }
}

// The number of a shape is the radius of a circle, the size of a mesh, or the place of a ball or a
// unit square on the x axis. Squares side by side can be stitched.
struct EditedShapes {
  enum Kind { kSquare, kCircle, kBall, kMesh };
  struct Shape {
    Kind kind;
    int number;
    kr::Reference<geometric_representation_item> item;
  };

  kr::Reference<geometric_representation_item> newItem(Kind kind, int number) const {
    if (kind == kCircle) return new circle(uprightAt(0, 0, 0), number);
    if (kind == kBall) return new spherical_surface(uprightAt(number, 0, 0), 1);
    if (kind == kMesh) return new hierarchical_geometric_mesh(new geometric_mesh(mesh(number)));
    return new hierarchical_shell(square(number), true);
  }
  static mesh_detail* mesh(int size) { return new mesh_detail(squareMesh(size), nullptr); }
  static nq_shell* square(int x) { return nq_sh_face(krTess::test::rectangle(x, 0)); }

  void add(Kind kind, int number) {
    shapes.push_back({kind, number, newItem(kind, number)});
    part->addItem(shapes.back().item.get());
  }
  void remove(int i) {
    part->removeItem(shapes[i].item);
    shapes.erase(shapes.begin() + i);
  }
  void change(int i, int newNumber) {
    auto& [kind, number, item] = shapes[i];
    number = newNumber;
    if (kind == kMesh) {
      geometric_mesh& levels = *dynamic_cast<hierarchical_geometric_mesh&>(*item).getMesh();
      levels.addMeshDetail(mesh(number));
      levels.removeMeshDetail(0);
    } else if (kind == kSquare)
      dynamic_cast<hierarchical_shell&>(*item).replaceShell(square(number));
    else if (kind == kCircle)
      dynamic_cast<circle&>(*item).getRadius()->set(number);
    else
      dynamic_cast<spherical_surface&>(*item).getAxis()->getLocation()->set(number, 0, 0);
  }

  TestDefinition d;
  geometric_shape_representation* const part = d.product();
  std::vector<Shape> shapes;
};

// A host that answers each change by bringing the model up to date.
struct Watcher {
  explicit Watcher(model& m) : watched(m) {
    m.valueSignal.addCallback(new krRTB::MemberFunction(this, &Watcher::hear), client);
  }
  void hear(value_modification&) {
    watched.sceneGraph.required(false);
    watched.splineFit.required();
  }
  model& watched;
  krRTB::SignalClient client;
};

// For each leaf the boxes of its fit, its meshes and its node.
Lines boxesIn(model& m) {
  EXPECT_TRUE(m.sceneGraph.required(false) && m.lod.createLevel(levelOf(m)));
  Lines lines;
  for (scene_leaf* const leaf : nodesOf<scene_leaf>(m)) {
    std::ostringstream line;
    const entity_spline_fit* const fit = leaf->getEntity()->getEntitySplineFit();
    const bounding_box& meshes = leaf->getEntityLOD()->getBoundingBox();
    for (const krLinear::Range3d& box :
         {fit ? fit->getBoundingBox() : meshes, meshes, leaf->getBoundingBox()})
      line << std::lround(1000 * box.min.x) << ' ' << std::lround(1000 * box.max.x) << "  ";
    lines.push_back(line.str());
  }
  return lines;
}

TEST(EditedDefinition, IsSavedAndTessellatedAsIfItWereNew) {
  for (int seed = 0; seed < 60; ++seed) {
    Dice dice(seed);
    EditedShapes edited, fresh;
    model& m = *edited.d.owner;
    std::optional<Watcher> watcher;
    if (seed % 2) watcher.emplace(m);
    bool rational = true;
    double tolerance = 0.1;
    const auto anyShape = [&] { return dice.below(edited.shapes.size()); };
    const auto add = [&] { edited.add(EditedShapes::Kind(dice.below(4)), 1 + dice.below(9)); };
    const std::vector<std::function<void()>> steps{
        add,
        [&] { edited.change(anyShape(), 1 + dice.below(9)); },
        [&] {
          if (edited.shapes.size() > 1) edited.remove(anyShape());
        },
        [&] {
          tableOf(*edited.part).setFitTolerance(tolerance = dice.oneOf<double>({0.1, 1e-3}));
        },
        [&] {
          edited.shapes[anyShape()].item->setLocalFitTolerance(dice.oneOf<double>({-1, 1e-2}));
        },
        [&] { m.splineFit.required(); },
        [&] { m.splineFit.create(rational = dice.below(2), true, true, true); },
        [&] { m.sceneGraph.required(false); },
        [&] { m.stitch.performAutoStitch(); },
        [&] { m.lod.createLevel(levelOf(m)); },
        [&] { m.unload.unloadEverything(); },
        [&] { savedAndRead(m); },
    };
    add();
    for (int i = 0; i < 15; ++i) dice.oneOf(steps)();

    for (const auto& shape : edited.shapes) {
      fresh.add(shape.kind, shape.number);
      fresh.shapes.back().item->setLocalFitTolerance(shape.item->getLocalFitTolerance());
    }
    tableOf(*fresh.part).setFitTolerance(tolerance);
    fresh.d.owner->splineFit.create(rational, true, true, true);
    const Lines expected = boxesIn(*fresh.d.owner);
    EXPECT_EQ(expected.size(), edited.shapes.size());
    const kr::Reference<model> read = savedAndRead(m);
    EXPECT_EQ(read->splineFit.getNumLocalFitEntities(),
              fresh.d.owner->splineFit.getNumLocalFitEntities());
    EXPECT_EQ(boxesIn(*read), expected) << "seed " << seed;
    EXPECT_EQ(boxesIn(m), expected) << "seed " << seed;
  }
}

// A level is made anew; a host's own mesh, which nobody can make anew, stays until the shape
// changes.
TEST(EditedDefinition, IsSavedWithMeshesOfItsPresentShapes) {
  EditedShapes shapes;
  model& m = *shapes.d.owner;
  shapes.add(EditedShapes::kBall, 1);
  ASSERT_TRUE(m.sceneGraph.required(false) && m.lod.createLevel(levelOf(m)));
  const auto addOwn = [&](int size) {
    nodesOf<scene_leaf>(m).at(0)->getEntity()->createEntityLOD()->createMeshLevels()->addDetail(
        EditedShapes::mesh(size));
  };
  const auto savedEnds = [&] {  // on the x axis
    const kr::Reference<model> read = savedAndRead(m);
    std::set<long> ends;
    for (const mesh_detail* const detail : read->lod.getAllDetails())
      ends.insert(std::lround(detail->getBoundingBox().max.x));
    return ends;
  };
  using Ends = std::set<long>;
  addOwn(5);
  EXPECT_EQ(savedEnds(), Ends({2, 5}));
  m.splineFit.create(false, true, true, true);
  EXPECT_EQ(savedEnds(), Ends({2, 5}));
  shapes.shapes[0].item->setLocalFitTolerance(1e-3);
  EXPECT_EQ(savedEnds(), Ends({2, 5}));
  shapes.change(0, 2);
  addOwn(6);
  EXPECT_EQ(savedEnds(), Ends({3, 6}));
  m.splineFit.clear();
  shapes.change(0, 4);
  EXPECT_EQ(savedEnds(), Ends({5}));
  shapes.change(0, 3);
  m.splineFit.required();
  m.lod.deleteLevel(levelOf(m));
  EXPECT_EQ(savedEnds(), Ends());
}

TEST(EditedDefinition, KeepsTheMeshesOfWhatIsInAMovedGroup) {
  TestDefinition d;
  model& m = *d.owner;
  const kr::Reference shell = new hierarchical_shell(EditedShapes::square(1), true);
  const auto group = groupOf({groupOf({shell})});
  d.product({group});
  ASSERT_TRUE(m.sceneGraph.required(false) && m.lod.createLevel(levelOf(m)));
  m.persistent.getPersistent(shell.get())
      ->getEntityLOD()
      ->getMeshLevels()
      ->addDetail(EditedShapes::mesh(5));
  group->setLocalTransform(new hierarchical_transform_matrix(shift(7)));
  m.splineFit.required();
  EXPECT_EQ(m.lod.getAllDetails().size(), 2);
}

TEST(EditedDefinition, KeepsClearedFitsOutOfFiles) {
  TestDefinition d;
  model& m = *d.owner;
  const kr::Reference shell = new hierarchical_shell(EditedShapes::square(1), true);
  shell->setFaceStyles(hierarchical_shell::FaceStyles(1, redStyle(0.75)));
  d.product({shell});
  const auto numSaved = [&] {
    const kr::Reference<model> read = savedAndRead(m);
    EXPECT_EQ(read->lod.getAllDetails().size(), 1);
    EXPECT_EQ(redOf(nodesOf<scene_shell>(*read).at(0)->getFaceStyle(0, true)), 0.75);
    return read->splineFit.getNumLocalFitEntities();
  };
  ASSERT_TRUE(m.sceneGraph.required(false) && m.lod.createLevel(levelOf(m)));
  EXPECT_EQ(numSaved(), 1);
  m.splineFit.clear();
  EXPECT_EQ(numSaved(), 0);
  for (const bool isShown : {false, true}) {
    shell->setName(new label("builds the graph anew"));
    if (isShown) m.sceneGraph.required(false);
    EXPECT_EQ(numSaved(), 0);
  }
  m.lod.deleteLevel(levelOf(m));
  m.lod.createLevel(levelOf(m));
  EXPECT_EQ(numSaved(), 0);
  shell->replaceShell(EditedShapes::square(2));
  EXPECT_EQ(numSaved(), 1);
  shell->replaceShell(EditedShapes::square(3));
  m.splineFit.clear();
  EXPECT_EQ(numSaved(), 0);
  m.splineFit.required();
  EXPECT_EQ(numSaved(), 1);
}

// Neither is a change of the shapes.
TEST(EditedDefinition, KeepsClearedFitsOutOfFilesWhenPaintedAndMoved) {
  TestDefinition d;
  model& m = *d.owner;
  const kr::Reference shell = new hierarchical_shell(EditedShapes::square(1), true);
  auto* const part = d.product({shell});
  auto* const top = d.product();
  mapped_item* const instance = d.instance(top, part, shift(1));
  ASSERT_TRUE(m.sceneGraph.required(false) && m.lod.createLevel(levelOf(m)));
  m.splineFit.clear();
  d.style(shell.get(), painted(0.5));
  instance->setScale(2, 2, 2);
  EXPECT_EQ(savedAndRead(m)->splineFit.getNumLocalFitEntities(), 0);
  shell->setLocalFitTolerance(1e-3);
  EXPECT_EQ(m.lod.getAllDetails().size(), 1);
  const kr::Reference<model> read = savedAndRead(m);
  EXPECT_EQ(read->splineFit.getNumLocalFitEntities(), 0);
  EXPECT_EQ(read->lod.getAllDetails().size(), 1);
  part->addItem(new hierarchical_shell(EditedShapes::square(2), true));
  EXPECT_EQ(savedAndRead(m)->splineFit.getNumLocalFitEntities(), 2);
}

TEST(EditedDefinition, KeepsTheFitsOfShapesWithoutMeshes) {
  EditedShapes shapes;
  model& m = *shapes.d.owner;
  for (const auto kind : {EditedShapes::kBall, EditedShapes::kCircle, EditedShapes::kSquare})
    shapes.add(kind, 1);
  m.splineFit.required();
  for (int round = 0; round < 2; ++round) {
    m.splineFit.clear();
    const kr::Reference<model> read = savedAndRead(m);
    EXPECT_EQ(read->splineFit.getNumLocalFitEntities(), 3);
    read->splineFit.clear();  // nobody could make them again
    EXPECT_EQ(savedAndRead(*read)->splineFit.getNumLocalFitEntities(), 3);
  }
}

TEST(EditedDefinition, IsSavedWholeAfterAListenerThrew) {
  struct Thrower {
    void hear(value_modification&) {
      if (numHeard++ == throwsAt) throw std::runtime_error("once");
    }
    const int throwsAt;
    int numHeard = 0;
    krRTB::SignalClient client = {};
  };
  const auto boxes = [](int throwsAt) {
    EditedShapes shapes;
    model& m = *shapes.d.owner;
    for (const auto kind : {EditedShapes::kBall, EditedShapes::kMesh, EditedShapes::kSquare})
      shapes.add(kind, 1);
    shapes.d.product({shapes.newItem(EditedShapes::kSquare, 5)});
    EXPECT_TRUE(m.sceneGraph.required(false) && m.lod.createLevel(levelOf(m)));
    for (const int i : {0, 1, 2}) shapes.change(i, 3);
    Thrower thrower{throwsAt};
    m.valueSignal.addCallback(new krRTB::MemberFunction(&thrower, &Thrower::hear), thrower.client);
    bool hasThrown = false;
    try {
      m.splineFit.required();
      savedAndRead(m);
    } catch (const std::runtime_error&) {
      hasThrown = true;
    }
    EXPECT_EQ(hasThrown, thrower.numHeard > throwsAt);
    const kr::Reference<model> read = savedAndRead(m);
    EXPECT_EQ(read->lod.getAllDetails().size(), 4) << "message " << throwsAt;
    return std::pair(boxesIn(*read), hasThrown);
  };
  const Lines expected = boxes(1000).first;
  EXPECT_EQ(expected.size(), 4);
  for (int throwsAt = 0; throwsAt < 1000; ++throwsAt) {
    const auto [found, hasThrown] = boxes(throwsAt);
    if (!hasThrown) break;
    EXPECT_EQ(found, expected) << "message " << throwsAt;
  }
}

// The host holds the mesh itself, and may edit it at any time.
TEST(EditedDefinition, IsSavedWithAMeshThatTheHostGoesOnEditing) {
  TestDefinition d;
  const kr::Reference scan = squareMesh(1)->getMesh(0)->getMesh();
  d.product({createHierarchicalGeomMesh(scan.get())});
  d.owner->unload.open();
  ASSERT_TRUE(d.owner->sceneGraph.required(false));
  scan->getVertices()[1].x = 5;
  const kr::Reference<model> read = savedAndRead(*d.owner);
  mesh_detail* const detail = read->lod.getAllDetails()[0];
  ASSERT_TRUE(detail->load());
  EXPECT_EQ(detail->getMeshData()->getMesh(0)->getMesh()->getVertices()[1].x, 5);
}

TEST(EditedDefinition, AnEditInAPartLeavesTheFitsOfItsAssemblyCleared) {
  TestDefinition part, assembly;
  const kr::Reference shell = new hierarchical_shell(EditedShapes::square(1), true);
  part.product({shell});
  const kr::Reference shown = new external_shape(assembly.owner.get(), new label("part"));
  shown->associateNewModel(part.owner.get());
  assembly.product({new hierarchical_external_model(shown)});
  for (const TestDefinition* d : {&part, &assembly}) {
    d->owner->splineFit.required();
    d->owner->splineFit.clear();
  }
  shell->replaceShell(EditedShapes::square(2));
  EXPECT_FALSE(part.owner->splineFit.isWithheld());
  EXPECT_TRUE(assembly.owner->splineFit.isWithheld());
}

TEST(EditedDefinition, AHostThatFollowsEachChangeShowsNoRemovedStyle) {
  TestDefinition d;
  const Watcher watcher(*d.owner);
  const auto leaf = pointLeaf("leaf");
  d.product({leaf});
  for (const bool isWhole : {false, true}) {
    d.style(leaf.get(), painted(0.5));
    EXPECT_EQ(visiblePoints(*d.owner), Lines{"leaf 0 0 0 red 0.5"});
    if (isWhole)
      d.definition->styleLayer.removePresentation(0);
    else
      d.presentation->getStyleSet()->removeItem(0);
    EXPECT_EQ(visiblePoints(*d.owner), Lines{"leaf 0 0 0"});
  }
}

TEST(EditedDefinition, AHostMayDropWhatItHearsOf) {
  EditedShapes shapes;
  model& m = *shapes.d.owner;
  for (const auto kind : {EditedShapes::kSquare, EditedShapes::kCircle}) shapes.add(kind, 1);
  struct Listener {
    void hear(value_modification&) {
      m.splineFit.clear();
      m.lod.deleteLevel(levelOf(m));
    }
    model& m;
    krRTB::SignalClient client = {};
  };
  {
    Listener listener{m};
    m.valueSignal.addCallback(new krRTB::MemberFunction(&listener, &Listener::hear),
                              listener.client);
    m.splineFit.required();
    m.lod.createLevel(levelOf(m));
    EXPECT_EQ(m.splineFit.getNumLocalFitEntities(), 0);
    EXPECT_EQ(m.lod.getAllDetails().size(), 0);
  }
  m.lod.createLevel(levelOf(m));
  EXPECT_EQ(m.lod.getAllDetails().size(), 2);
}

// What a listener adds as it hears of what is made for the file, or for its scene graph: an item,
// or a product beside the others, for which the model makes one above them.
TEST(EditedDefinition, IsSavedWithWhatAListenerAddsMeanwhile) {
  struct Adder {
    void hear(value_modification&) {
      if (numHeard++ != addsAt) return;
      if (addsProduct)
        shapes.d.product({pointLeaf("late")});
      else
        shapes.part->addItem(pointLeaf("late").get());
    }
    EditedShapes& shapes;
    const bool addsProduct;
    const int addsAt;
    int numHeard = 0;
    krRTB::SignalClient client = {};
  };
  for (const bool addsProduct : {false, true}) {
    for (int addsAt = 0;; ++addsAt) {
      EditedShapes shapes;
      for (const auto kind : {EditedShapes::kMesh, EditedShapes::kSquare}) shapes.add(kind, 1);
      shapes.d.product({pointLeaf("first")});
      Adder adder{shapes, addsProduct, addsAt};
      model& m = *shapes.d.owner;
      m.valueSignal.addCallback(new krRTB::MemberFunction(&adder, &Adder::hear), adder.client);
      const kr::Reference<model> read = savedAndRead(m);
      if (addsAt > 0 && adder.numHeard <= addsAt) break;  // the last message has been tried
      EXPECT_EQ(visiblePoints(*read), Lines({"first 0 0 0", "late 0 0 0"})) << "message " << addsAt;
    }
  }
}

TEST(EditedDefinition, IsSavedWithAPictureThatAListenerAddsMeanwhile) {
  struct Painter {
    void hear(value_modification&) {
      if (m.style.getNumMaterials() == 0) addTexturedMaterial(m, u"wood.png");
    }
    model& m;
    krRTB::SignalClient client = {};
  };
  const krOS::TestFolder folder, elsewhere;
  krOS::writeFile(folder.path(u"wood.png"), "GIF8 oak");
  TestDefinition d;
  for (const char* const name : {"a", "b"}) d.product({pointLeaf(name)});
  d.owner->file.setFilename(folder.path(u"m.tpf"));
  Painter painter{*d.owner};
  d.owner->valueSignal.addCallback(new krRTB::MemberFunction(&painter, &Painter::hear),
                                   painter.client);
  ASSERT_TRUE(save(*d.owner, elsewhere.path(u"m.tpf"), kPackage));
  const kr::Reference<model> read = readModel(elsewhere.path(u"m.tpf"));
  ASSERT_EQ(read->style.getNumMaterials(), 1);
  forEachFileChannel(*read, [&](auto& c) { EXPECT_EQ(pictureOf(*read, c), "GIF8 oak"); });
}

Lines pointsAndUnits(model& m) {
  Lines lines = visiblePoints(m);
  for (const scene_node_part* const part : nodesOf<scene_node_part>(m))
    lines.push_back(std::to_string(part->getUnitMagnitude()));
  return lines;
}

// Names, layers, styles, visibility, places and units, in parts that share their groups.
TEST(EditedDefinition, LooksAsIfItWereNew) {
  for (int seed = 0; seed < 40; ++seed) {
    Dice dice(seed);
    TestDefinition d;
    std::vector<kr::Reference<hierarchical_item>> items{pointLeaf("a"), pointLeaf("b")};
    std::vector<kr::Reference<hierarchical_group>> groups;
    std::vector<geometric_shape_representation*> parts;
    std::vector<representation_item*> places;
    for (int i = 0; i < 9; ++i) {
      const AffineMatrix matrix = shift(dice.below(3) ? 0 : 1 << i);
      groups.push_back(dice.below(4) ? groupOf({dice.oneOf(items)}, matrix)
                                     : groupOf<hierarchical_switch>({dice.oneOf(items)}, matrix));
      items.push_back(groups.back());
    }
    for (int i = 0; i < 4; ++i) {
      parts.push_back(d.product({dice.oneOf(items), dice.oneOf(items)}));
      for (int k = 0; k < 2 && i > 0; ++k)
        places.push_back(d.instance(parts[i], parts[dice.below(i)], shift(0, 1 << places.size())));
    }
    for (const auto& item : items) places.push_back(item.get());
    const kr::Reference bare = TestDefinition::newShape();  // of no product
    places.push_back(d.instance(parts[0], bare.get(), shift(0, 0, 1)));
    const kr::Reference related = TestDefinition::place(*parts[0], *parts[3], shift(0, 0, 2));
    const std::vector<presentation_layer_assignment*> layers{d.layer("A", {}), d.layer("B", {})};
    std::vector<styled_item*> styles{d.style(dice.oneOf(places))};
    const kr::Reference contextual = painted<presentation_style_by_context>(0.5);
    styles[0]->addStyle(contextual);
    const auto shows = [&] { return pointsAndUnits(*d.owner); };
    const std::vector<std::function<void()>> steps{
        [&] { dice.oneOf(places)->setName(new label(dice.below(2) ? "x" : "y")); },
        [&] { dice.oneOf(layers)->setName(new label("C")); },
        [&] { dice.oneOf(layers)->setVisible(dice.below(2)); },
        [&] { dice.oneOf(layers)->addItem(dice.oneOf(places)); },
        [&] { styles.push_back(d.style(dice.oneOf(places))); },
        [&] { dice.oneOf(styles)->setVisible(dice.below(2)); },
        [&] {
          dice.oneOf(styles)
              ->addOverride(dice.oneOf(places), painted(0.5))
              ->setVisible(dice.below(2));
        },
        [&] { dice.oneOf(groups)->appendItem(dice.oneOf(items)); },
        [&] { contextual->addContextItem(dice.oneOf(places)); },
        [&] { bare->addItem(dice.oneOf(items).get()); },
        [&] { related->setScale(1 + dice.below(3)); },
        [&] {
          tableOf(*dice.oneOf(parts)).setLengthUnit(create_length_unit(dice.below(2) ? "m" : "in"));
        },
        [&] {
          const Lines before = shows();
          hierarchy_compactor(dice.oneOf(groups).get(), d.presentation->getStyleSet()).doIt();
          EXPECT_EQ(shows(), before) << "compacted, seed " << seed;
        },
    };
    for (int i = 0; i < 25; ++i) {
      dice.oneOf(steps)();
      const Lines shown = shows();
      d.owner->announceValueChange();
      ASSERT_EQ(shown, shows()) << "seed " << seed;
    }

    const kr::Reference<model> read = savedAndRead(*d.owner);
    EXPECT_EQ(pointsAndUnits(*read), shows()) << "seed " << seed;
    EXPECT_EQ(visiblePoints(*definitionOf(*read)), visiblePoints(*d.owner)) << "seed " << seed;
  }
}

TEST(SplineFitUpdate, FitsOnlyWhatHasChanged) {
  TestDefinition d;
  const auto frame = slantedPlacement();
  auto* const part = d.product({new circle(frame, 1), new spherical_surface(uprightAt(0, 0, 0), 1),
                                lineThrough({}, {1, 0, 0})});
  auto* const top = d.product();
  for (int i = 0; i < 2; ++i) d.instance(top, part, shift(i));
  d.owner->unload.open();
  const auto fits = [&](const char* curves, const char* surfaces) {
    const TestOutput warnings(0), summary(1);
    d.owner->splineFit.create(true, true, true, true);
    return summary.has(curves) && summary.has(surfaces) && warnings.has("An unbounded curve");
  };
  EXPECT_TRUE(fits("Created 1 curve in", "Created 1 surface in"));
  EXPECT_TRUE(fits("Created 0 curves in", "Created 0 surfaces in"));
  frame->getLocation()->set(7, 7, 7);
  d.owner->sceneGraph.required(false);
  EXPECT_TRUE(fits("Created 1 curve in", "Created 0 surfaces in"));
  EXPECT_GT(nodesOf<scene_curve>(*d.owner).at(0)->getBoundingBox().min.x, 5);

  const TestOutput summary(1);
  d.owner->lod.createLevel(levelOf(*d.owner));
  EXPECT_TRUE(savedAndRead(*d.owner));
  EXPECT_FALSE(summary.has("Created spline fit"));
}

TEST(SplineFitUpdate, WarnsOfWhatCannotBeFitted) {
  TestDefinition d;
  const TestOutput output;
  const kr::Reference ball = new spherical_surface(uprightAt(0, 0, 0), 1);
  d.product({ball});
  d.owner->splineFit.required();
  EXPECT_FALSE(output.has("can't be fitted"));
  const kr::Reference<curve> bent = new polyline({0, 0, 0}, {1, 0, 0}, {1, 1, 0}, 3);
  d.product({new offset_curve_3d(bent, 1, krLinear::Vector::zAxis, false)});
  d.owner->splineFit.required();
  EXPECT_TRUE(output.has("A shape can't be fitted.  It is missing"));
  ball->getRadius()->set(INFINITY);
  EXPECT_TRUE(savedAndRead(*d.owner));
  EXPECT_TRUE(output.has("A changed shape can't be fitted.  Its earlier form stays"));
}

TEST(SplineFitUpdate, AListenerThatFitsAtOnceGetsTheNewShape) {
  const auto rail = openSpline();
  const kr::Reference strip =
      new ruled_surface(rail, openSpline(), ruled_surface::by_parameter, 0, 0);
  const kr::Reference leaf = new hierarchical_surface(strip, true);
  TestDefinition d;
  d.product({groupOf({leaf})});
  d.owner->splineFit.required();
  struct Listener {
    void hear(value_modification&) { fits.create(true, true, true, true); }
    model_spline_fit& fits;
    krRTB::SignalClient client = {};
  } listener{d.owner->splineFit};
  d.owner->valueSignal.addCallback(new krRTB::MemberFunction(&listener, &Listener::hear),
                                   listener.client);
  for (int i = 0; i < 2; ++i) {
    reverse(rail.get());
    d.owner->splineFit.required();
    Point corner;
    d.owner->persistent.getPersistent(leaf.get())
        ->getEntitySplineFit()
        ->getSurface()
        ->eval(0, 0, &corner.x);
    EXPECT_LT((corner - strip->evalPoint(0, 0)).length(), 1e-6);
  }
}

TEST(SplineFitUpdate, ABadFaceLeavesTheOthersTheirStyles) {
  SolidMaker maker;
  face_list faces = maker.box();
  faces.insert(faces.begin(), maker.flat({{0, 0, 9}, {2e-5, 0, 9}, {0, 2e-5, 9}}));
  TestDefinition d;
  d.product({new hierarchical_brep(new closed_shell(faces), true)});
  for (int i = 0; i < faces.size(); ++i) d.style(faces[i].get(), painted(i / 10.0));
  d.owner->splineFit.required();
  d.owner->sceneGraph.required(false);
  const scene_shell* const shell = nodesOf<scene_shell>(*d.owner).at(0);
  ASSERT_EQ(shell->getEntity()->getEntitySplineFit()->getNumFaces(), 6);
  for (int i = 0; i < 6; ++i) EXPECT_EQ(redOf(shell->getFaceStyle(i, true)), (i + 1) / 10.0);
}

TEST(SplineFitUpdate, AFitFacesTheWayOfItsSurface) {
  for (const int turns : {0, 1, 2, 3}) {
    const kr::Reference basis = new plane(uprightAt(0, 0, 0));
    basis->setOrientation(turns & 1);
    const double from = turns & 2 ? 1 : 0;
    const kr::Reference shown =
        new rectangular_trimmed_surface(basis, from, 1 - from, 0., 1., true, true);
    TestDefinition d;
    d.product({shown});
    d.owner->splineFit.required();
    const auto* const fit = d.owner->persistent.getPersistent(shown.get())->getEntitySplineFit();
    double point[3], normal[3];
    fit->getSurface()->evalNormal(0.5, 0.5, point, normal);
    EXPECT_EQ((normal[2] > 0) == fit->getOrientation(), basis->getOrientation()) << turns;
  }
}

TEST(SplineFitUpdate, ATrimmedSurfaceCanBeTurnedOver) {
  for (const bool ownWay : {false, true}) {
    const kr::Reference<curve> rim = new circle(uprightAt(0, 0, 0), 1);
    const kr::Reference disc = new curve_bounded_surface(
        kr::Reference(new plane(uprightAt(0, 0, 0))),
        {new outer_boundary_curve({new composite_curve_segment(rim, true, Continuous)}, false)});
    disc->setOrientation(ownWay);
    const kr::Reference leaf = new hierarchical_surface(disc, true);
    TestDefinition d;
    d.product({leaf});
    for (const bool leafsWay : {true, false}) {
      leaf->setOrientation(leafsWay);
      d.owner->splineFit.required();
      const persistent_entity& record = *d.owner->persistent.getPersistent(leaf.get());
      EXPECT_EQ(record.getEntitySplineFit()->getOrientation(), ownWay == leafsWay);
    }
  }
}

// A bolt in inches that holds a nut in metres, in a gear in millimetres and in its frame in metres.
TEST(TopProductBuilder, WhatIsNoProductAnyMoreKeepsItsSize) {
  for (const bool isFromElsewhere : {false, true}) {
    TestDefinition d;
    std::optional<TestDefinition> library(std::in_place);
    TestDefinition& owner = isFromElsewhere ? *library : d;
    auto* const nut = owner.product({pointLeaf("nut", {1, 0, 0})});
    auto* const bolt = owner.product({pointLeaf("bolt", {1, 0, 0})});
    auto* const frame = owner.product({pointLeaf("frame", {1, 0, 0})});
    auto* const gear = owner.product({pointLeaf("gear", {1, 0, 0})});
    for (auto* const shape : {nut, frame}) tableOf(*shape).setLengthUnit(create_length_unit("m"));
    tableOf(*bolt).setLengthUnit(create_length_unit("in"));
    TestDefinition::instance(bolt, nut, shift(0, 1));
    TestDefinition::instance(frame, bolt, shift(0, 0, 1));
    TestDefinition::instance(gear, bolt, shift(0, 0, 1));
    TestDefinition::instance(gear, frame, shift(0));
    const Lines expected{"bolt 25.4 0 1", "bolt 25.4 0 1000", "frame 1000 0 0",
                         "gear 1 0 0",    "nut 1000 25.4 1",  "nut 1000 25.4 1000"};
    EXPECT_EQ(visiblePoints(*owner.owner), expected);
    if (isFromElsewhere) {
      d.owner->product.addProductShape(library->owner->product.getProductShape(3));
      EXPECT_EQ(visiblePoints(*d.owner), expected);
      library.reset();
      d.owner->announceValueChange();
    } else {
      d.owner->product.removeProductShape(1);
    }
    EXPECT_EQ(visiblePoints(*d.owner), expected);
    EXPECT_EQ(visiblePoints(*definitionOf(*savedAndRead(*d.owner))), expected);
  }
}

// A bolt in inches, by a frame two inches from its origin, in a gear in millimetres.
TEST(TopProductBuilder, FramesAreMeasuredInTheUnitOfTheirShape) {
  TestDefinition d;
  auto* const bolt = d.product({pointLeaf("bolt", {3, 0, 0})});
  auto* const gear = d.product();
  tableOf(*bolt).setLengthUnit(create_length_unit("in"));
  const kr::Reference frame = create_axis2_placement_3d(2, 0, 0, 0, 0, 1, 1, 0, 0);
  const kr::Reference map = new representation_map(frame, bolt);
  const kr::Reference placed =
      new mapped_item(map, new affine_transformation_operator_3d(shift(0, 5)));
  placed->setScale(10, 1, 1);
  gear->addItem(placed.get());
  TestDefinition::place(*bolt, *gear, shift(0, 7))
      ->replaceTransform(new item_defined_transformation(
          nullptr, nullptr, frame, new affine_transformation_operator_3d(shift(0, 7))));
  const Lines expected{"bolt 25.4 7 0", "bolt 711.2 5 0"};
  EXPECT_EQ(visiblePoints(*d.owner), expected);
  EXPECT_EQ(visiblePoints(*definitionOf(*savedAndRead(*d.owner))), expected);
}

TEST(TopProductBuilder, LightsAndTexturesReachTheirNodes) {
  TestDefinition d;
  const kr::Reference<light> lamp = new ambient_light;
  const auto root =
      groupOf({new hierarchical_light(lamp), new hierarchical_surface(hillyPatch(), true)});
  d.product({root});
  const kr::Reference textured = new textured_item(root.get());
  textured->addTexture(new bitmap_texture);
  d.presentation->setTextureSet(new textured_set);
  d.presentation->getTextureSet()->addItem(textured);
  d.owner->sceneGraph.required(false);
  EXPECT_EQ(nodesOf<scene_light>(*d.owner).at(0)->get(), lamp);
  const auto* const record =
      nodesOf<scene_surface>(*d.owner).at(0)->getEntity()->getEntityTexture();
  EXPECT_EQ(record->getBitmaptextures(), textured->getTexture());
  textured->addTexture(new bitmap_texture);
  d.owner->sceneGraph.required(false);
  EXPECT_EQ(record->getBitmaptextures(), textured->getTexture());
  d.presentation->getTextureSet()->removeItem(0);
  d.owner->sceneGraph.required(false);
  EXPECT_EQ(record->getBitmaptextures(), nullptr);
}

TEST(TopProductBuilder, AReplicaShowsTheNewNameOfItsParent) {
  TestDefinition d;
  const kr::Reference ring = new circle(slantedPlacement(), 1);
  d.product({new curve_replica(ring, new affine_transformation_operator_3d(shift(1)))});
  d.owner->sceneGraph.required(false);
  ring->setName(new label("ring"));
  d.owner->sceneGraph.required(false);
  const label* const name = nodesOf<scene_curve>(*d.owner).at(0)->getName();
  EXPECT_TRUE(name && *name == "ring");
}

TEST(TopProductBuilder, AnUnnamedLightHasTheNameOfItsItem) {
  TestDefinition d;
  const kr::Reference item = new hierarchical_light(new ambient_light);
  item->setName(new label("lamp"));
  d.product({item});
  d.owner->sceneGraph.required(false);
  EXPECT_TRUE(*nodesOf<scene_light>(*d.owner).at(0)->getName() == "lamp");
}

TEST(TopProductBuilder, TheFilterKeepsChoicesAndCategoriesInStep) {
  TestDefinition d;
  const auto a = pointLeaf("a"), b = pointLeaf("b"), c = pointLeaf("c"), e = pointLeaf("e");
  const auto choices = groupOf<hierarchical_switch>({a, pointLeaf("by name"), e, b, c});
  choices->setEnabled(3, false);
  d.product({choices});
  const kr::Reference category = new presentation_category_assignment(nullptr, nullptr);
  category->addLayer(d.layer("dropped", {a.get()}));
  category->addLayer(d.layer("kept", {c.get()}));
  d.presentation->getCategorySet()->addCategory(category);
  d.style(e.get(), painted(1))
      ->getStyle(0)
      ->getSurfaceStyle(true)
      ->getStyle()
      ->setName(new label("x"));
  for (const auto& [kind, name] : {std::pair{0, u"dropped"}, {1, u"x"}, {2, u"by name"}})
    d.owner->filter.addPattern(model_filter::kExclude, kind, name);

  EXPECT_EQ(visiblePoints(*d.owner), Lines{"c 0 0 0 on kept"});
  const scene_graph_category& listed = *d.owner->sceneGraph.getGraph()->getCategory(0);
  ASSERT_EQ(listed.getNumLayers(), 1);
  EXPECT_EQ(listed.getLayer(0), 0);
}

}  // namespace

}  // namespace krModelDefn
