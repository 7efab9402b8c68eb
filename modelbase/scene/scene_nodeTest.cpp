#include <gtest/gtest.h>

#include "modelbase/fit/entity_spline_fit.h"
#include "modelbase/product/product_origin.h"
#include "modelbase/product/product_shape.h"
#include "modelbase/scene/TestScene.h"
#include "modelbase/style/surface_side_style.h"
#include "nq/TestShapes.h"

namespace krModelDefn {
namespace {

TEST(scene_node, BoxesLieInTheParentsSpaceAndUnit) {
  TestScene s;
  scene_node* millimetres = s.part(0.001, s.moved({1000, 0, 0}, s.square(500)));
  scene_node* shared = s.group({s->newNull(s.thing()), millimetres});
  scene_node *inMetres = s.part(1, shared), *inCentimetres = s.part(0.01, shared);
  scene_node* root = s.part(1, s.group({inMetres, s.moved({0, 0, 3}, inCentimetres), inMetres}));
  s.setRoot(root);
  const bounding_box& box = root->getBoundingBox();
  EXPECT_LT((box.min - krLinear::Point(1, 0, 0)).length(), 1e-12);
  EXPECT_LT((box.max - krLinear::Point(1.5, 0.5, 3)).length(), 1e-12);
}

TEST(scene_node, FitGivesTheBoxWhenTheLevelsGiveNone) {
  TestScene s;
  scene_curve* curve = s->newCurve(s.thing());
  entity_spline_fit* fit =
      s.owner->splineFit.createEntitySplineFit(curve->getEntity()->getEntity());
  fit->update(0.1, new krNQ::nqCompactSpline(shapes::spline(shapes::layouts().front())));
  curve->getEntity()->createEntityLOD()->createMeshLevels()->addDetail(
      new mesh_detail(new mesh_data, nullptr));
  s.setRoot(curve);
  EXPECT_FALSE(fit->getBoundingBox().isUnbounded());
  EXPECT_EQ(curve->getBoundingBox(), fit->getBoundingBox());
}

TEST(scene_node, KeepsItsLevelsWhenTheModelDropsThem) {
  TestScene s;
  s.setRoot(s.square(1));
  const kr::Reference<model> read = s.reread();
  ASSERT_TRUE(read);
  EXPECT_EQ(read->lod.deleteLevel(read->tessellationSettings.getTessellationSettings(0)), 1);
  scene_graph& graph = *read->sceneGraph.getGraph();
  EXPECT_EQ(graph.getRootNode()->getEntityLOD()->getMeshLevels()->getNumDetails(), 0);
  graph.refresh();
  EXPECT_FALSE(graph.getRootNode()->getEntityLOD());
}

TEST(scene_node_switch, ChoosesTheSmallestValueAbove) {
  TestScene s;
  scene_node_switch* levels = s.choice({s.point(), s.point(), s.point(), s.point()});
  int i = 0;
  for (double value : {30, 20, 10, 20}) levels->setValue(i++, value);
  const struct {
    double value;
    int chosen;
    bool changed;
  } steps[] = {{15, 1, true}, {10, 1, false}, {9, 2, true}, {30, -1, true}, {31, -1, false}};
  for (const auto& step : steps) {
    EXPECT_EQ(levels->useChoiceForValue(step.value), step.changed) << step.value;
    EXPECT_EQ(levels->numEnabled(), step.chosen >= 0);
    EXPECT_TRUE(step.chosen < 0 || levels->isEnabled(step.chosen));
  }
}

TEST(scene_shell, FaceStylesGrowWithTheFaces) {
  TestScene s;
  scene_shell *cavity = s->newShell(s.thing()), *skin = s->newShell(s.thing());
  cavity->setOuter(false);
  scene_brep* solid = s->newBrep(s.thing());
  solid->addShell(cavity);
  solid->addShell(skin);
  EXPECT_EQ(solid->getShell(0), skin);
  EXPECT_TRUE(s.moved({}, solid)->refersTo(cavity));

  const kr::Reference style(new surface_side_style(kr::Reference(new layered_shader)));
  skin->setNumFaces(1);
  skin->setFaceStyle(0, true, style.get());
  mesh_data* data = addSquare(skin, "coarse", 1)->getMeshData();
  for (int i = 0; i < 2; ++i) data->appendMesh(new tovra_mesh(new krGeom::CompactMesh));
  s.setRoot(solid);
  EXPECT_EQ(skin->numFaces(), 3);
  EXPECT_EQ(cavity->numFaces(), 0);
  skin->setFaceStyle(2, true, style.get());
  for (int face = 0; face < 4; ++face)
    EXPECT_EQ(skin->getFaceStyle(face, true), face % 2 ? nullptr : style.get());
}

TEST(scene_node_allocator, PartIsNamedAfterItsProductAndNodesNeverMove) {
  TestScene s;
  const kr::Reference shape(new shape_definition_representation(
      new product_definition(new product_origin_top, new label("bolt")),
      new shape_representation(new label("solid"), new geometric_representation_context(
                                                       new identifier("id"), new text("3D"), 3))));
  const scene_node_part* part = s->newNodePart(shape.get(), nullptr, 1, nullptr);
  EXPECT_EQ(part->getName()->asIString(), u"bolt");
  for (int i = 0; i < 100; ++i) s.part(2, nullptr);
  EXPECT_EQ(part->getEntity()->getEntity(), shape.get());
  EXPECT_EQ(s->numNodesAllocated(), 101);
}

}  // namespace
}  // namespace krModelDefn
