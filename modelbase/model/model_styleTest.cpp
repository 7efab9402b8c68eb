#include <gtest/gtest.h>

#include "modelbase/material/surface_material_iterator.h"
#include "modelbase/model/TestModels.h"
#include "modelbase/style/substitution.h"
#include "modelbase/style/surface_side_style.h"

namespace krModelDefn {
namespace {

surface_material* material(model& m, const char* name) {
  return m.style.createSurfaceMaterial(new label(name));
}

surface_side_style* styleWith(model& m, const char* name) {
  return new surface_side_style(kr::Reference(m.style.createLayeredShader(material(m, name))));
}

TEST(model_style, ImportsShareOrReplaceContent) {
  model m, other;
  surface_material* const own = material(m, "a");
  EXPECT_EQ(material(m, "a"), own);
  material(other, "a")->setShaderType("other");
  material(other, "b");
  EXPECT_EQ(m.style.importMaterials(&other, false), 1);
  EXPECT_EQ(material(m, "b"), material(other, "b"));
  EXPECT_EQ(own->getShaderType(), "unknown");
  EXPECT_EQ(m.style.importMaterials(&other, true), 2);
  EXPECT_EQ(material(m, "a"), own);
  EXPECT_EQ(own->getShaderType(), "other");
}

TEST(model_style, FindsAShaderByItsPresentMaterials) {
  model m;
  const kr::Reference<surface_material> a = material(m, "a"), b = material(m, "b");
  layered_shader* const shader = m.style.createLayeredShader(a);
  EXPECT_EQ(m.style.createLayeredShader(a), shader);
  shader->appendShader(b);
  EXPECT_EQ(m.style.createLayeredShader({a, b}), shader);
  shader->replaceShader(0, b);
  EXPECT_EQ(m.style.getUniqueShader(new layered_shader({b, b})), shader);
  EXPECT_NE(m.style.createLayeredShader(a), shader);
  EXPECT_EQ(m.style.getNumLayeredShaders(), 2);
}

TEST(model_style, FirstSubstitutionWinsButForThoseOfAllLayers) {
  model m;
  scene_node* node = nullptr;
  FixedTree::giveTo(m, [&](FixedTree& tree) {
    node = tree->newMesh(tree.thing());
    node->setSurfaceStyle(true, styleWith(m, "own"));
    node->setLayerIndex(m.sceneGraph.getGraph()->createLayer(new label("a"), nullptr, true, 0));
    return node;
  });
  const auto expect = [&](const char* shown, const char16_t* layer) {
    m.sceneGraph.required(false);
    EXPECT_EQ(node->getLayeredShader(true)->getFirstShader(), material(m, shown));
    EXPECT_EQ(node->getLayerIndex(), m.sceneGraph.getGraph()->getLayerIndex(layer));
  };
  for (const char* name : {"first", "second"})
    m.style.addSubstitution(
        new surface_material_substitute_all(material(m, name)->getName()->asIString()));
  m.style.addSubstitution(new layer_substitute_by_name(u"a", u"b"));
  m.style.addSubstitution(new layer_substitute_by_name(u"b", u"c"));
  expect("first", u"b");
  m.style.addSubstitution(new layer_substitute_all(u"d", false));
  expect("first", u"d");
  m.style.deleteSubstitutions();
  expect("own", u"a");
}

TEST(model_style, RemovesOnlyMaterialsThatNothingUses) {
  model m;
  FixedTree::giveTo(m, [&](FixedTree& tree) {
    scene_shell* const shell = tree->newShell(tree.thing());
    shell->setSurfaceStyle(false, styleWith(m, "hidden"));
    shell->setNumFaces(2);
    shell->setFaceStyle(1, true, styleWith(m, "of a face"));
    scene_node_switch* const choice = tree->newNodeSwitch(tree.thing());
    choice->setEnabled(choice->addItem(shell), false);
    return choice;
  });
  for (const char* name : {"unused", "of a rule", "of a listener"}) material(m, name);
  m.style.addSubstitution(new surface_material_substitute_by_layer(u"of a rule", u"none"));
  m.style.removingUnusedMaterials.addCallback(new krRTB::GlobalFunction(
      +[](surface_materials_unused& unused) { unused.materialUsed(unused.materials.back()); }));
  EXPECT_EQ(m.style.removeUnusedMaterials(), 1);
  EXPECT_EQ(m.style.getNumMaterials(), 4);
  EXPECT_FALSE(m.style.getSurfaceMaterial(u"unused"));
  EXPECT_TRUE(m.style.getSurfaceMaterial(u"of a listener"));
}

}  // namespace
}  // namespace krModelDefn
