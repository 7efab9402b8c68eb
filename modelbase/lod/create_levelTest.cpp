/*
 * Builds small models in memory, runs model_lod::createLevel on them and looks at the details that
 * their entities have afterwards. FixedTree::giveTo puts a graph into a model; its lambda returns
 * the top node and hands the others out through captured variables. The cases go from orientation
 * and reuse, through threads and a listener that changes shapes meanwhile, to scale, external
 * models and units.
 */
#include <gtest/gtest.h>

#include "krThread/Pool.h"
#include "modelbase/lod/create_level.h"
#include "modelbase/model/TestOutput.h"
#include "modelbase/stitch/TestFits.h"

namespace krModelDefn {
namespace {

using krTess::test::rectangle;

// The unit circle about the z axis, given to a new curve node as its fit. Its radius is one model
// unit, which the numbers in the scale and unit tests rest on.
scene_curve* circle(FixedTree& tree) {
  const double centre[3] = {}, up[3] = {0, 0, 1}, start[3] = {1, 0, 0};
  const krNQ::NQSharedHandle spline = nq_bs_carc_ang(centre, up, 1, start, 0, 2 * M_PI, 3);
  scene_curve* const node = tree->newCurve(tree.thing());
  fitOf(tree, node).update(0.01, new krNQ::nqCompactSpline(spline.get()));
  return node;
}

TEST(create_level, TessellatesEachKindInItsOrientationOnce) {
  const kr::Reference<model> m = new model;
  tessellation_settings* const level = levelNamed(*m, "level");
  EXPECT_FALSE(m->lod.createLevel(level));  // no graph
  scene_node *curve, *up, *down, *shell, *mesh;
  FixedTree::giveTo(*m, [&](FixedTree& tree) {
    curve = circle(tree), up = squareAt(tree, 0), down = squareAt(tree, 0, false);
    up->setVisible(false);
    shell = shellNode(tree, {rectangle(0, 0), rectangle(2, 0), rectangle(4, 0)}, false);
    mesh = tree->newMesh(tree.thing());
    addSquare(mesh, "level", 1);
    // The shell is listed twice but must be meshed once. The curve and the two squares give one
    // mesh each and the shell one for each face, so the output says 1 + 1 + 1 + 3 = 6. The mesh
    // node has its detail already, and the last shell is empty.
    return groupOf(tree, {curve, up, down, shell, shell, mesh, tree->newShell(tree.thing())});
  });
  // Now there is a graph, so only the null settings can make this fail.
  EXPECT_FALSE(m->lod.createLevel(nullptr));
  const TestOutput output;
  ASSERT_TRUE(m->lod.createLevel(level));
  EXPECT_TRUE(output.has("Level with 6 meshes and "));
  EXPECT_TRUE(detailOf(curve).hasCurveData());
  EXPECT_NEAR(areaFacingUp(up), 1, 1e-5);
  EXPECT_NEAR(areaFacingUp(down), -1, 1e-5);
  EXPECT_NEAR(areaFacingUp(shell), -3, 1e-5);
  // The meshes face down, yet the face in the fit's own shell must not be left reversed.
  EXPECT_FALSE(shell->getEntity()->getEntitySplineFit()->getShell()->face->rev);
  EXPECT_EQ(shell->getEntityLOD(), shell->getEntity()->getEntityLOD());

  // The reference keeps the first detail alive after another has replaced it, so that the vertex
  // counts can still be compared below. With unchanged settings the same object has to stay.
  const kr::Reference<mesh_detail> before = &detailOf(curve);
  m->lod.createLevel(level);
  EXPECT_EQ(&detailOf(curve), before.get());
  level->setChordalDeviation(1e-4);
  m->lod.createLevel(level);
  EXPECT_GT(detailOf(curve).getNumVertices(), before->getNumVertices());
  EXPECT_EQ(detailOf(mesh).getNumTriangles(), 2);  // it has no fit to make another from

  level->setIsTessellation(false);
  EXPECT_FALSE(m->lod.createLevel(level));
  EXPECT_TRUE(output.has("LOD: Spline tessellation failed on entity 0x"));
}

// Many entities share a shell, which is turned over for every second of them. Its faces can be
// stitched.
TEST(create_level, ThreadsMakeTheSameMeshes) {
  // Returns position and normal z of every vertex, in the order of the model's details. Comparing
  // two such lists with == therefore finds a changed order as well as a changed number.
  const auto numbersWith = [](int numThreads, bool unloaded, bool stitched) {
    krThread::Pool pool(numThreads);
    krUtil::ThreadPool::install(&pool);
    const kr::Reference<model> m = new model;
    FixedTree::giveTo(*m, [&](FixedTree& tree) {
      const auto shared = krTess::test::shellOf({rectangle(0, 0), rectangle(1, 0)});
      std::vector<scene_node*> nodes;
      for (int i = 0; i < 100; ++i) {
        scene_node* const node = tree->newShell(tree.thing());
        fitOf(tree, node).update(0.01, shared, {}, true, i % 2);
        // The scale runs from 1 to 7 and starts again: i = 6 gives 7, i = 7 gives 1. Entities that
        // share the shell are thus shown at different sizes.
        krLinear::AffineMatrix place(1 + i % 7);
        nodes.push_back(placed(tree, node, place.translate(20.0 * i, 0.0, 0.0)));
        nodes.push_back(placed(tree, circle(tree), place));
      }
      return groupOf(tree, nodes);
    });
    if (stitched) m->stitch.performAutoStitch();
    EXPECT_EQ(m->stitch.getNumPartitions() > 0, stitched);
    if (unloaded) m->unload.unloadEverything();
    tessellation_settings* const level = levelNamed(*m, "level");
    level->setChordalDeviation(1e-3);
    EXPECT_TRUE(m->lod.createLevel(level));
    std::vector<float> numbers;
    for (mesh_detail* const detail : m->lod.getAllDetails()) {
      // The meshes may have been unloaded, and getMeshData() is null until they are back.
      EXPECT_TRUE(detail->load());
      for (int i = 0; i < detail->getNumMeshes(); ++i) {
        const krGeom::CompactMesh& mesh = *detail->getMeshData()->getMesh(i)->getMesh();
        for (int v = 0; v < mesh.getNumVertices(); ++v) {
          const auto [x, y, z] = mesh.getVertices()[v];
          numbers.insert(numbers.end(), {x, y, z, mesh.getNormals() ? mesh.getNormals()[v].z : 0});
        }
      }
    }
    return numbers;
  };
  for (const bool unloaded : {false, true})
    for (const bool stitched : {false, true}) {
      // With one thread a mesh_jobs finishes each job as it is added; with four it first collects
      // 8 * 4 = 32, unless details are printed.
      const auto alone = numbersWith(1, unloaded, stitched);
      // Two empty lists would be equal too.
      EXPECT_GT(alone.size(), 1000);
      EXPECT_EQ(numbersWith(4, unloaded, stitched), alone);
    }
}

// The others wait for their threads then, or have got their meshes already.
TEST(create_level, AHostMayChangeShapesWhenItHearsOfOthers) {
  krThread::Pool pool(2);
  krUtil::ThreadPool::install(&pool);
  const kr::Reference<model> m = new model;
  std::vector<scene_node*> squares;
  FixedTree::giveTo(*m, [&](FixedTree& tree) {
    for (const double x : {0, 2, 4}) squares.push_back(squareAt(tree, x));
    return groupOf(tree, squares);
  });
  struct Host {
    void hear(value_modification&) {
      // As soon as the second square has its record, the first loses its fit. Once the second also
      // has its detail, the third is moved from x = 4 to x = 7. isMoved is set before the update,
      // since the update may send a signal that leads back here.
      if (squares[1]->getEntity()->getEntityLOD()) fits[0]->clear();
      if (!hasDetail(*squares[1]->getEntity(), level) || std::exchange(isMoved, true)) return;
      const krNQ::NQSharedHandle face = krTess::test::rectangle(7, 0);
      fits[2]->update(0.01, new krNQ::nqCompactSurface(face->srf), true);
    }
    const std::vector<scene_node*>& squares;
    const tessellation_settings* level;
    std::vector<entity_spline_fit*> fits = {};
    bool isMoved = false;
    krRTB::SignalClient client = {};
  } host{squares, levelNamed(*m, "level")};
  // The callback uses the fits by index, so they are collected before it is connected.
  for (scene_node* const square : squares)
    host.fits.push_back(square->getEntity()->getEntitySplineFit());
  m->valueSignal.addCallback(new krRTB::MemberFunction(&host, &Host::hear), host.client);
  m->lod.createLevel(levelNamed(*m, "level"));
  EXPECT_EQ(detailOf(squares[1]).getBoundingBox().min.x, 2);
  // 7 and not 4: the third square must show the shape it was given during the run.
  EXPECT_EQ(detailOf(squares[2]).getBoundingBox().min.x, 7);
}

// For a given deviation the number of chords around a circle grows with the square root of its
// radius. Shown 16 times as large, the circle needs about 4 times as many, so a factor of 3 leaves
// some room.
TEST(create_level, WhatIsShownLargerGetsFinerMeshes) {
  const kr::Reference<model> m = new model;
  scene_node *small, *large;
  FixedTree::giveTo(*m, [&](FixedTree& tree) {
    small = circle(tree), large = circle(tree);
    return groupOf(tree, {small, placed(tree, large, krLinear::AffineMatrix(16))});
  });
  tessellation_settings* const level = levelNamed(*m, "level");
  level->setChordalDeviation(1e-3);
  m->lod.createLevel(level);
  EXPECT_GT(detailOf(large).getNumVertices(), 3 * detailOf(small).getNumVertices());
}

TEST(create_level, ExternalModelsFollowEvenInARing) {
  const kr::Reference<model> models[] = {new model, new model};
  scene_node* squares[2];
  kr::Reference<external_shape> shapes[2];
  for (const int i : {0, 1}) {
    FixedTree::giveTo(*models[i], [&](FixedTree& tree) {
      shapes[i] = new external_shape(tree.getModel(), new label("other.tpf"));
      squares[i] = squareAt(tree, 0);
      return groupOf(tree, {tree->newExternalModel(tree.thing(), shapes[i].get()), squares[i]});
    });
  }
  // Each model now contains the other, so a walk that followed every external shape without noting
  // where it had been would not end.
  shapes[0]->associateNewModel(models[1].get());
  shapes[1]->associateNewModel(models[0].get());
  levelNamed(*models[0], "level")->setChordalDeviation(0.5);
  levelNamed(*models[1], "level")->setChordalDeviation(7);
  EXPECT_TRUE(models[0]->lod.createLevel(levelNamed(*models[0], "level")));
  EXPECT_EQ(detailOf(squares[1]).getTessellationSettings(), levelNamed(*models[1], "level"));
  // The run's 0.5 has replaced the 7 in the other model's settings of the same name, and the
  // square there refers to that model's own settings object.
  EXPECT_EQ(levelNamed(*models[1], "level")->getChordalDeviation(), 0.5);
  // Opens the ring before the models go out of scope.
  shapes[1]->releaseExternalModel();
}

// The circles have a radius of 1 mm and 1 m, and the deviation is 1e-5 m whichever model is the
// outer one. That is 1/100 of the small radius and 1/100000 of the large one. The ratio of 1000
// gives about sqrt(1000) = 32 times as many chords, well above the 10 asked for.
TEST(create_level, LengthsWithoutAUnitAreTheAssemblysAlsoInItsParts) {
  const double units[] = {0.001, 1};
  for (const int outer : {0, 1}) {
    const kr::Reference<model> models[] = {new model, new model};
    scene_node* circles[2];
    kr::Reference<external_shape> shape;
    for (const int i : {0, 1}) {
      FixedTree::giveTo(*models[i], [&](FixedTree& tree) {
        circles[i] = circle(tree);
        scene_node* content = circles[i];
        if (i == outer) {
          shape = new external_shape(tree.getModel(), new label("part.tpf"));
          content = groupOf(tree, {content, tree->newExternalModel(tree.thing(), shape.get())});
        }
        return tree->newNodePart(nullptr, content, units[i], nullptr);
      });
    }
    shape->associateNewModel(models[1 - outer].get());
    tessellation_settings* const level = levelNamed(*models[outer], "level");
    level->setChordalDeviation(outer ? 1e-5 : 1e-2);  // as much in metres
    // The second run meets the settings that the first one left in the part, and must not convert
    // their length once more.
    for (int i = 0; i < 2; ++i) models[outer]->lod.createLevel(level);
    const int numVertices[] = {detailOf(circles[0]).getNumVertices(),
                               detailOf(circles[1]).getNumVertices()};
    EXPECT_GT(numVertices[1], 10 * numVertices[0]);
  }
}

}  // namespace
}  // namespace krModelDefn
