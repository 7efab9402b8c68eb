/*
 * Walks a navigator over scenes built from flat slabs and compares its steps with ones worked out
 * by hand. A test adds its slabs, calls start, and then feeds eyes and goals to stepFrom, which
 * sets the view and returns how far the eye was moved. The scenes cover a stair in three units, a
 * floor in and out of reach, and a wall beside the way.
 */
#include <gtest/gtest.h>

#include <cstdlib>

#include "support/navigation/EgocentricNavigator.h"
#include "viewing/smartnav/NavPrototype.h"
#include "viewing/viewer/TestViewer.h"

namespace krViewing::stage {
namespace {

using krLinear::AffineMatrix;
using krLinear::Point;
using krLinear::Vector;

class Walk : public Stage {
 protected:
  Walk() { root->removeAllChildren(); }
  // The environment belongs to the whole process, so a variable left set would change the tests
  // that follow.
  ~Walk() override {
    unsetenv("SMARTNAV_USE_AVOIDANCE");
    unsetenv("SMARTNAV_USE_BBOXES");
  }

  // The unit square in its place, in two levels; each has 2 x cells x cells triangles.
  void addSlab(const AffineMatrix& place, int cells = 1) {
    const Ref<krScene::LodGroup> group = new krScene::LodGroup;
    group->setProperty(krScene::Node::kOriginal, true);
    group->requestPreload(true);
    group->setMatrix(place);
    group->setMaterial(red->getAppearance()->getMaterial());
    std::vector<double> corners;
    std::vector<int> triangles;
    for (int y = 0, i = 0; y <= cells; ++y)
      for (int x = 0; x <= cells; ++x, ++i) {
        corners.insert(corners.end(), {double(x) / cells, double(y) / cells, 0});
        // Each row has cells + 1 corners. With one cell, i is 0 and the two triangles are 0, 1, 3
        // and 0, 3, 2.
        if (x < cells && y < cells)
          triangles.insert(triangles.end(),
                           {i, i + 1, i + cells + 2, i, i + cells + 2, i + cells + 1});
      }
    // Both levels hold the same triangles, so it doesn't matter which one is tested.
    for (int level = 0; level < 2; ++level) {
      const Ref<krScene::MeshGeometry> mesh = new krScene::MeshGeometry;
      const auto data = mesh->getGeometryData();
      data->createMesh(corners.data(), corners.size() / 3);
      data->compactMeshes().back()->copyTriangles(triangles.size() / 3, triangles.data());
      data->setLoadState(krSupport::GeometryData::kLoaded);
      group->insertChild(mesh);
    }
    root->insertChild(group);
  }
  void start() {
    frame();
    steering.startNavSequence(root);
  }
  Vector stepFrom(const Point& eye, const Point& goal) {
    navigator.setView(eye, eye + Vector::yAxis);
    steering.smartAdvance(eye, goal, navigator);
    return navigator.getViewPosition() - eye;
  }

  krSupport::EgocentricNavigator navigator;
  NavPrototype steering;
};

void expectNear(const Vector& actual, const Vector& expected) {
  for (int i = 0; i < 3; ++i) EXPECT_NEAR(actual[i], expected[i], 1e-5) << "axis " << i;
}

TEST_F(Walk, ClimbsAStairInAnyUnitAndStopsBeforeTheGoal) {
  for (const double metre : {1.0, 1000.0, 0.001}) {
    SCOPED_TRACE(metre);
    root->removeAllChildren();
    const auto tread = [&](double y, double depth, double z) {
      addSlab(AffineMatrix().scale(metre).translate(-3, y, z).scale(6, depth, 1), 6);
    };
    tread(-5, 5, 0);
    for (int i = 0; i < 10; ++i) tread(0.4 * i, 0.4, 0.2 * (i + 1));
    tread(4, 8, 2);
    steering.setUnitsMultiplier(metre);
    navigator.setBaseSpeed(0.2);
    start();

    Point eye(0, -3 * metre, 1.7 * metre);
    for (int i = 0; i < 100; ++i) {
      const Vector step = stepFrom(eye, Point(0, 9 * metre, 3.7 * metre));
      EXPECT_TRUE(step.y >= 0 && std::abs(step.z) < 0.25 * metre) << i;
      eye += step;
      // The stair rises 0.2 for each 0.4 forward, so by half of y, up to the landing at 2 metres.
      EXPECT_NEAR(eye.z / metre, 1.7 + std::clamp(eye.y / metre / 2, 0.0, 2.0), 0.3) << i;
    }
    // One metre before the goal at 9. The last steps shrink and creep up on it, hence the
    // tolerance.
    EXPECT_NEAR(eye.y / metre, 8, 0.01);
    EXPECT_NEAR(eye.z / metre, 3.7, 0.001);
    steering.endNavSequence();
  }
}

TEST_F(Walk, OnlyAFloorWithinReachSetsTheHeight) {
  navigator.setBaseSpeed(2);
  // One cell makes 2 triangles, which are tested as they are; 30 cells make 1800, which are
  // trimmed first.
  for (const int cells : {1, 30}) {
    SCOPED_TRACE(cells);
    root->removeAllChildren();
    addSlab(AffineMatrix().translate(-50, -50, 0).scale(100), cells);
    addSlab(AffineMatrix().translate(20, 0, 0).rotateX(1.5).scale(30), cells);
    start();
    // The way is (0, 30, 40), 50 long, so a speed of 2 gives (0, 1.2, 1.6). The floor at 0 is
    // certain and replaces the climb with 1.7 - 1 = 0.7.
    expectNear(stepFrom({0, 0, 1}, {0, 30, 41}), {0, 1.2, 0.7});
    expectNear(stepFrom({0, 0, 1}, {0, 0, 9}), {0, 0, 0.7});
    expectNear(stepFrom({0, 0, 1}, {0, 2, 1}), {0, 0.5, 0.7});
    expectNear(stepFrom({0, 0, 1}, {0, 0.9, 1}), {});
    expectNear(stepFrom({25, 0.1, 20}, {25, -30, 20}), {0, -2, 0});  // in the box of the steep one
    steering.endNavSequence();
    // The same walk without a sequence keeps its climb of 1.6.
    expectNear(stepFrom({0, 0, 1}, {0, 30, 41}), {0, 1.2, 1.6});
  }
}

TEST_F(Walk, ObstaclesBendTheWayWhenAskedTo) {
  // A wall at x = 0.5, to the right of a way along y.
  addSlab(AffineMatrix().translate(0.5, -5, -5).rotateY(-std::numbers::pi / 2).scale(10));
  start();
  EXPECT_EQ(stepFrom({}, {0, 20, 0}).x, 0);
  setenv("SMARTNAV_USE_AVOIDANCE", "", 1);
  const Vector bent = stepFrom({}, {0, 20, 0});
  EXPECT_LT(bent.x, -0.05);
  // Rays that go forward into the wall push back as well as aside, which slows the walk.
  EXPECT_LT(bent.y, 1);
  setenv("SMARTNAV_USE_BBOXES", "", 1);
  // The wall is flat and square to the x axis, so its box gives the same hits as its triangles.
  expectNear(stepFrom({}, {0, 20, 0}), bent);
}

}  // namespace
}  // namespace krViewing::stage
