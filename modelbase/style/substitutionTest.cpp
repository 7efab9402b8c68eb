#include <gtest/gtest.h>

#include "modelbase/scene/TestScene.h"
#include "modelbase/style/substitution.h"
#include "modelbase/style/surface_side_style.h"

namespace krModelDefn {
namespace {

// Each rule passes through a file first, and then meets three nodes: the first lies on layer "a"
// and has no style; the second has the materials "old" and "other" in front, and the reverse at the
// back; the third has a fill colour at the back.
TEST(appearance_substitution, EachRuleFindsItsNodes) {
  using ByColour = surface_material_substitute_by_rgb_value;
  const struct {
    kr::Reference<appearance_substitution> rule;
    const char* expected;  // for each node: layer, and which sides have the new material
  } cases[] = {
      {new layer_substitute_all(u"b", false), "1.. -.. -.. "},
      {new layer_substitute_all(u"b", true), "1.. 1.. 1.. "},
      {new layer_substitute_by_name(u"a", u"b"), "1.. -.. -.. "},
      {new layer_substitute_by_name(u"missing", u"b"), "0.. -.. -.. "},
      {new surface_material_substitute_all(u"new"), "0.. -fb -.b "},
      {new surface_material_substitute_all(u"missing"), "0.. -.. -.. "},
      {new surface_material_substitute_by_layer(u"new", u"a"), "0fb -.. -.. "},
      {new surface_material_substitute_by_layer(u"new", u"missing"), "0.. -.. -.. "},
      {new surface_material_substitute_by_name(u"new", u"old"), "0.. -f. -.. "},
      {new ByColour(u"new", 0.50009f, 0, 1), "0.. -.. -.b "},
      {new ByColour(u"new", 0.5001f, 0, 1), "0.. -.. -.. "},
  };
  for (const auto& c : cases) {
    TestScene s;
    s.graph()->createLayer(new label("a"), nullptr, true, 0);
    const auto material = [&](const char* name) {
      return s.owner->style.createSurfaceMaterial(new label(name));
    };
    const auto layered = [&](const char* first, const char* second) {
      return new surface_side_style(
          kr::Reference(new layered_shader({material(first), material(second)})));
    };
    scene_node* nodes[] = {s.point(), s.point(), s.point()};
    nodes[0]->setLayerIndex(0);
    nodes[1]->setSurfaceStyle(true, layered("old", "other"));
    nodes[1]->setSurfaceStyle(false, layered("other", "old"));
    nodes[2]->setSurfaceStyle(false, new surface_side_style(kr::Reference(new fill_area_style(
                                         new fill_area_style_colour(new colour_rgb(0.5, 0, 1))))));
    const surface_material* replacement = material("new");

    const auto rule = TestPackets().copyOf(*c.rule);
    ASSERT_TRUE(rule);
    rule->initialize(s.owner.get());
    rule->initialize(s.owner.get());  // adds no second layer
    std::string result;
    for (scene_node* node : nodes) {
      rule->perform(node);
      result += node->getLayerIndex() < 0 ? "-" : std::to_string(node->getLayerIndex());
      for (const bool front : {true, false}) {
        const layered_shader* shader = node->getLayeredShader(front);
        result += shader && shader->getFirstShader() == replacement ? (front ? 'f' : 'b') : '.';
      }
      result += ' ';
    }
    EXPECT_EQ(result, c.expected) << "case " << &c - cases;
  }
}

}  // namespace
}  // namespace krModelDefn
