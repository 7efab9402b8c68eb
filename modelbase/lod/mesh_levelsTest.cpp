/*
 * Checks that changes of meshes climb from their data to the entity being watched, and that vertex
 * counts and boxes asked for afterwards are right. Each new mesh has all its vertices at one
 * point, so its share of a box shows as a single number. A ChangeLog collects the messages that
 * reach the outermost entity.
 */
#include <gtest/gtest.h>

#include "modelbase/entity/TestEntities.h"
#include "modelbase/scene/TestScene.h"

namespace krModelDefn {
namespace {

// So many vertices, all at (x, x, x).
tovra_mesh* newMesh(int numVertices, float x) {
  const kr::vector<krGeom::MeshVertex> vertices(numVertices, {x, x, x});
  return new tovra_mesh(
      new krGeom::CompactMesh(numVertices, vertices.data(), nullptr, nullptr, nullptr));
}

mesh_detail* newDetail(int numVertices, float x) {
  const kr::Reference data(new mesh_data);
  data->appendMesh(newMesh(numVertices, x));
  return new mesh_detail(data, nullptr);
}

TEST(mesh_levels, AreOrderedBySizeAndBoundedByTheirVertices) {
  entity_lod record(nullptr);
  mesh_levels& levels = *record.createMeshLevels();
  ChangeLog log(record);
  EXPECT_EQ(levels.addDetail(newDetail(100, 5)), 0);
  EXPECT_EQ(levels.addDetail(newDetail(1000, 7)), 1);
  EXPECT_EQ(levels.addDetail(newDetail(0, 0)), 0);
  // The order is now 0, 100 and 1000 vertices. The first detail with more than 100 is at index 2,
  // so a newcomer lands behind its equals.
  EXPECT_EQ(levels.addDetail(newDetail(100, 6)), 2);
  EXPECT_EQ(log.take(), "v07 v07 v07 v07");
  EXPECT_EQ(record.getBoundingBox(), bounding_box({5, 5, 5}, {7, 7, 7}));
  EXPECT_EQ(levels.findDetail(static_cast<tessellation_settings*>(nullptr)), -1);

  levels.getDetail(3)->throwAway();  // with no way back
  EXPECT_EQ(levels.getDetail(3)->getNumVertices(), -1);
  // Takes out the 100 vertices at 5. The empty detail and the one thrown away add nothing, so the
  // box shrinks to the point at 6.
  levels.removeDetail(1);
  EXPECT_EQ(record.getBoundingBox(), bounding_box({6, 6, 6}, {6, 6, 6}));
}

TEST(mesh_data, AnnouncesOneChangeUntilItIsAskedAgain) {
  const kr::Reference detail(newDetail(3, 1));
  ChangeLog log(*detail);
  detail->getMeshData()->appendMesh(newMesh(4, 2));
  detail->getMeshData()->appendMesh(newMesh(5, 3));
  EXPECT_EQ(log.take(), "v05");
  // Asking for the count, 3 + 4 + 5, is what lets the removal below be announced again.
  EXPECT_EQ(detail->getNumVertices(), 12);
  detail->getMeshData()->removeMesh(0);
  EXPECT_EQ(log.take(), "v05");
  EXPECT_EQ(detail->getBoundingBox().min.x, 2);
}

TEST(mesh_detail, NoChangeIsDroppedByUnloading) {
  TestScene s;
  s.setRoot(s.square(1));
  const kr::Reference<model> read = s.reread();
  ASSERT_TRUE(read);
  scene_graph& graph = *read->sceneGraph.getGraph();
  mesh_detail* detail = graph.getRootNode()->getEntityLOD()->getMeshLevels()->getDetail(0);
  read->unload.open();
  for (int round = 1; round <= 3; ++round) {
    detail->getMeshData()->appendMesh(newMesh(10, 10.0f * round));
    ASSERT_TRUE(read->unload.unload(detail));
    EXPECT_FALSE(detail->getMeshData());
    EXPECT_EQ(detail->getNumVertices(), 4 + 10 * round);
    graph.refresh();
    EXPECT_EQ(graph.getRootNode()->getBoundingBox().max.x, 10 * round);
    ASSERT_TRUE(detail->load());
    ASSERT_EQ(detail->getMeshData()->getNumMesh(), 1 + round);
  }
  // Mesh 0 is the square, so mesh 2 comes from round 2, at 10 * 2.
  EXPECT_EQ(detail->getMeshData()->getMesh(2)->getMesh()->getVertices()[0].x, 20);
}

}  // namespace
}  // namespace krModelDefn
