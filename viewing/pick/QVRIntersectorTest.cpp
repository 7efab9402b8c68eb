#include <gmock/gmock.h>

#include <cmath>
#include <numbers>
#include <random>

#include "geometry/mesh/making/MeshRoundSolids.h"
#include "scene/geometry/ImageGeometry.h"
#include "scene/geometry/LineGeometry.h"
#include "scene/geometry/PointGeometry.h"
#include "scene/light/Light.h"
#include "viewing/viewer/TestViewer.h"

namespace krViewing::stage {
namespace {

using krScene::Node;
using testing::UnorderedElementsAreArray;

constexpr int kScene = NativeRenderer::kDrawScene;

class Picking : public Stage {
 protected:
  // At a place of the scene.
  Ref<Intersector> pick(double x, double y, int mode = kScene) {
    const Ref<Intersector> picker = viewer.createIntersector(mode);
    picker->intersect(x / 8 - 1, y / 6 - 1);
    return picker;
  }
};

TEST_F(Picking, HitsComeNearestFirstWithTheirFacts) {
  addSquare(*green->getGeometryData(), 1, 3);  // a second patch, above the corner
  for (const auto& mesh : green->getGeometryData()->compactMeshes()) {
    mesh->allocUVArray();
    std::ranges::copy(std::array{0, 0, 2, 0, 2, 4, 0, 4}, mesh->getUVsRaw());
  }
  red->setMatrix(krLinear::AffineMatrix().rotate(0.1, krLinear::Normal::xAxis) * shift(2, 2));
  frame();

  const auto picker = pick(5.75, 5.5);
  ASSERT_GE(picker->hitCount(), 2);
  EXPECT_EQ(picker->getHit(0), green);
  EXPECT_NEAR((picker->getIntersectionPoint(0) - krLinear::Point(5.75, 5.5, 3)).length(), 0, 1e-4);
  EXPECT_NEAR(picker->getDistanceAtIntersection(0), std::hypot(2.25, 0.5, 7), 1e-4);
  EXPECT_NEAR((picker->getUVAtIntersection(0) - krLinear::Point2(1.5, 2)).length(), 0, 1e-4);
  EXPECT_EQ(picker->getPatchIndexAtIntersection(green, 0), 1);
  EXPECT_EQ(pick(7, 7)->getPatchIndexAtIntersection(green, 0), 0);
  EXPECT_EQ(picker->getPatchIndexAtIntersection(red, 0), -1);
  const int last = picker->hitCount() - 1;
  EXPECT_EQ(picker->getHit(last), red);
  const krLinear::Vector tilted(0, -std::sin(0.1), std::cos(0.1));
  EXPECT_NEAR((picker->getNormalAtIntersection(last) - tilted).length(), 0, 1e-5);
  red->setMatrix(krLinear::AffineMatrix().scale(-1, 1, 1) * shift(6, 2));
  frame();
  EXPECT_EQ(pick(3, 3)->getHit(0), red);
  EXPECT_NEAR(pick(3, 3)->getNormalAtIntersection(0).z, 1, 1e-6);

  EXPECT_FALSE(picker->intersect(0.9, 0.9));
  EXPECT_FALSE(picker->intersect(NAN, 0));
  EXPECT_FALSE(picker->getHit(0));
  EXPECT_EQ(picker->getDistanceAtIntersection(0), -1);
  EXPECT_EQ(picker->getPatchIndexAtIntersection(nullptr, -1), -1);
}

TEST_F(Picking, FollowsFlagsWorldsAndLines) {
  const Ref<krScene::LineGeometry> line = new krScene::LineGeometry;
  line->getGeometryData()->createMesh(std::array{0.0, 3.0, 1.0, 16.0, 3.0, 1.0}.data(), 2);
  line->getGeometryData()->addStripInfo(krSupport::StripInfo::kLineStrip, 0, 2);
  line->getGeometryData()->setLoadState(krSupport::GeometryData::kLoaded);
  const auto ground = square(u"0 0 1", 10, 8, 2);
  ground->setProperty(Node::kEnvironment, true);
  root->insertChild(line);
  root->insertChild(ground);
  frame();
  EXPECT_EQ(pick(3, 3.2)->getHit(0), line);  // two pixels off, and above the square
  EXPECT_NEAR(pick(3, 3.2)->getIntersectionPoint(0).z, 1, 1e-4);
  EXPECT_EQ(pick(3, 3.4)->getHit(0), red);
  EXPECT_EQ(pick(11, 9)->hitCount(), 0);
  EXPECT_EQ(pick(11, 9, NativeRenderer::kDrawEnvironment)->getHit(0), ground);

  green->setProperty(Node::kViewUnselectable, true);
  red->setIsVisible(false);
  frame();
  EXPECT_EQ(pick(5.5, 5.5)->hitCount(), 1);
  EXPECT_FALSE(pick(5.5, 5.5)->getHit(0));
}

// The overlay counts in pixels of the window and lies over all viewports, the backplate behind
// each.
TEST_F(Picking, LabelsAreFoundWhereTheyAreSeen) {
  const Ref<Node> labels[] = {square(u"0 0 1", 20, 30, 30), square(u"1 0 1", 40, 50, 30, 0.5),
                              square(u"0 1 1", 100, 20, 40, 0.2), square(u"1 1 1", 10, 20, 20)};
  const Ref<Node> photo = square(u"1 1 0", 60, 10, 60);
  labels[0]->setMatrix(krScene::test::shift(20, 30, 0.4));  // so it lies below the others
  for (const Ref<Node>& label : labels) label->setProperty(Node::kOverlay, true);
  photo->setProperty(Node::kUnderlay, true);
  const Ref<krScene::ImageGeometry> pin = new krScene::ImageGeometry;  // below labels[1]
  pin->setOrientationConstraint(krScene::ImageGeometry::kFaceViewer);
  pin->setIsFixedPixelSize(true);
  pin->useColor(true);
  pin->setColor(0.6f, 0, 0, 1);
  pin->setMatrix(krScene::test::shift(70, 85));
  pin->setProperty(Node::kOverlay, true);
  const Ref<krScene::PointGeometry> point = new krScene::PointGeometry;
  point->setPosition({30, 42, -3});
  point->setSize(8);
  point->setColor(0, 0.6f, 0);
  point->setProperty(Node::kOverlay, true);
  viewer.setOverlayRoot(
      krScene::test::groupOf({labels[0], point, pin, labels[1], labels[2], labels[3]}).get());
  viewer.setBackplateRoot(krScene::test::groupOf({photo}).get());
  const std::pair<Rgb, Ref<Node>> nodes[] = {{kBlack, nullptr},
                                             {kRed, red},
                                             {kGreen, green},
                                             {kBlue, labels[0]},
                                             {{255, 0, 255}, labels[1]},
                                             {{0, 255, 255}, labels[2]},
                                             {{255, 255, 255}, labels[3]},
                                             {{255, 255, 0}, photo},
                                             {{153, 0, 0}, pin},
                                             {{0, 153, 0}, point}};
  std::mt19937 random(1);
  for (const int viewports : {1, 3}) {
    viewer.setNumActiveViewports(viewports);
    for (int i = 0; i < 3; ++i) frame();
    const Picture picture = frame();
    for (int i = 0; i < 500; ++i) {
      const int column = random() % 160, row = random() % 120;
      const auto* const seen =
          std::ranges::find(nodes, picture.at(column, row), &std::pair<Rgb, Ref<Node>>::first);
      if (seen == std::end(nodes)) continue;  // mixed at an edge
      const double x = (column + 0.5) / 80 - 1, y = (row + 0.5) / 60 - 1;
      const Ref<Intersector> picker = viewer.createIntersector(
          kScene | NativeRenderer::kDrawOverlay | NativeRenderer::kDrawBackplate, x, y);
      picker->intersect(x, y);
      ASSERT_EQ(picker->getHit(0), seen->second)
          << viewports << ": " << column << ' ' << row << " shows " << seen->first;
    }
    const auto box = viewer.createBoxIntersector(NativeRenderer::kDrawOverlay, 0.5, 0);
    EXPECT_EQ(box->intersect(nullptr, 110, 25, 120, 30), 1);
    EXPECT_EQ(box->getHit(0), labels[2]);
    EXPECT_EQ(box->intersect(nullptr, 110, 65, 120, 70), 0);
  }
}

TEST_F(Picking, AParallelViewMayReachBehindItsEye) {
  viewer.getCamera(0)->setNearFarClip(-100, 100);
  const auto label = square(u"0 0 1", 50, 50, 5);
  label->setProperty(Node::kOverlay, true);
  viewer.setOverlayRoot(krScene::test::groupOf({label}).get());
  red->setMatrix(krScene::test::shift(2, 2, 30));  // the eye is at 10, and green at 2
  frame();
  EXPECT_EQ(frame().at(57, 57), kRed);
  EXPECT_EQ(pick(5.75, 5.75)->getHit(0), red);
  EXPECT_EQ(pick(5.25, 5.25, kScene | NativeRenderer::kDrawOverlay)->getHit(0), label);
}

// It has 32 pixels, however small its place is.
TEST_F(Picking, AMarkerOfFixedSizeIsHitWhereItIsSeen) {
  using krScene::ImageGeometry;
  const Ref<ImageGeometry> marker = new ImageGeometry;
  marker->setIsFixedPixelSize(true);
  marker->setColor(0, 0, 1, 1);
  marker->useColor(true);
  marker->setMatrix(krScene::test::shift(12, 3).scale(0.1));
  root->insertChild(marker);
  for (const int constraint :
       {ImageGeometry::kFaceViewer, ImageGeometry::kUnconstrained, ImageGeometry::kFaceViewer}) {
    marker->setOrientationConstraint(constraint);
    for (int i = 0; i < 2; ++i) frame();
    const Picture picture = frame();
    for (const double x : {10.0, 10.7, 12.0, 13.3, 14.0})
      EXPECT_EQ(pick(x, 4)->getHit(0) == marker, picture.at(int(10 * x), 40) == kBlue) << x;
    EXPECT_EQ(picture.at(133, 40) == kBlue, constraint == ImageGeometry::kFaceViewer);
  }
}

TEST_F(Picking, AMarkedPointIsHitWhereItIsSeen) {
  const Ref<krScene::PointGeometry> point = new krScene::PointGeometry;
  point->setColor(0, 0, 1);
  point->setSize(5);
  point->setPosition({3.5, 3.5, 0});  // on the red square
  root->insertChild(point);
  viewer.getCamera(0)->setVerticalFov(2 * std::atan(0.6));
  viewer.getCamera(0)->setView({4, -1, 10}, {4, 4, 0}, {0, 1, 0});
  for (const bool isParallel : {true, false}) {
    viewer.getCamera(0)->setOrthographic(isParallel);
    const Picture picture = frame();
    EXPECT_GT(picture.count(kBlue), 40) << isParallel;
    for (int x = 0; x < 160; x += 3)
      for (int y = 0; y < 120; y += 3) {
        const Rgb seen = picture.at(x, y);
        if (seen != kRed && seen != kBlue) continue;  // a smooth edge
        const auto hit = pick((x + 0.5) / 10, (y + 0.5) / 10)->getHit(0);
        ASSERT_EQ(hit == point, seen == kBlue) << x << ' ' << y << ' ' << isParallel;
      }
  }
}

// So many small meshes are merged for drawing.
TEST_F(Picking, AgreesWithThePictureAmongManyNodes) {
  root->removeChild(red);
  root->removeChild(green);
  std::vector<Ref<Node>> cells;
  for (int i = 0; i < 16 * 12; ++i) {
    cells.push_back(square(u"1 0 0", i % 16, i / 16, 0.5));
    cells.back()->setMaterial(red->getAppearance()->getMaterial());
    root->insertChild(cells.back());
  }
  for (int i = 0; i < 3; ++i) frame();
  const Picture picture = frame();
  std::mt19937 random(1);
  for (int i = 0; i < 200; ++i) {
    const int x = random() % 160, y = random() % 120;
    const auto picker = pick((x + 0.5) / 10, (y + 0.5) / 10);
    ASSERT_EQ(picker->hitCount(), picture.at(x, y) == kRed) << x << " " << y;
    ASSERT_TRUE(picker->hitCount() == 0 || picker->getHit(0) == cells[y / 10 * 16 + x / 10]);
  }

  const auto box = viewer.createBoxIntersector(kScene);
  std::vector<Ref<Node>> found(box->intersect(nullptr, 22, 12, -50, 7));
  for (std::size_t i = 0; i < found.size(); ++i) found[i] = box->getHit(i);
  EXPECT_THAT(found, UnorderedElementsAreArray({cells[16], cells[17], cells[18]}));
}

// The red square lies in a ball that is cut open.
TEST_F(Picking, WhatIsCutOffIsNotInTheWay) {
  const auto ball = square(u"0 0 1", 4, 4, 1);
  const Ref<krGeom::CompactMesh> mesh = new krGeom::CompactMesh;
  constructSphere({}, 3, 6, *mesh);
  ball->getGeometryData()->compactMeshes()[0] = mesh;
  root->insertChild(ball);
  green->setIsVisible(false);
  const Ref<krScene::Light> clip = new krScene::Light;
  clip->setUniqueId(u"clip");
  root->insertChild(clip);
  const auto clipAt = [&](krScene::Light::LightType type, const krLinear::Point& place) {
    clip->setLightType(type);
    clip->setLightDirection({0, 0, 1});
    clip->setLightPosition(place);
    krScene::linkLightToNode(*clip, *ball);
  };
  for (const auto type : {krScene::Light::kClipPlaneLight, krScene::Light::kClipBoxLight}) {
    clipAt(type, {4, 4, 1});
    frame();
    const Picture picture = frame();
    ASSERT_GT(picture.count(kRed), 300) << type;
    for (int x = 0; x < 80; ++x)
      for (int y = 0; y < 80; ++y) {
        const Rgb seen = picture.at(x, y);
        if (seen != kRed && seen != kBlue && seen != kBlack) continue;  // a smooth edge
        const auto hit = pick((x + 0.5) / 10, (y + 0.5) / 10)->getHit(0);
        ASSERT_EQ(seen, hit == red ? kRed : hit ? kBlue : kBlack) << x << ' ' << y << ' ' << type;
      }
  }

  const auto box = viewer.createBoxIntersector(kScene);
  EXPECT_EQ(box->intersect(nullptr, 0, 0, 80, 80), 2);
  clipAt(krScene::Light::kClipPlaneLight, {0, 0, -3});  // all of it, but for a corner
  frame();
  ASSERT_EQ(box->intersect(nullptr, 0, 0, 80, 80), 1);
  EXPECT_EQ(box->getHit(0), red);
}

// A blue print hangs before the red square.
TEST_F(Picking, ASideThatIsntShownIsNotInTheWay) {
  green->setIsVisible(false);
  const auto box = viewer.createBoxIntersector(kScene);
  for (const bool isParallel : {true, false}) {
    viewer.getCamera(0)->setOrthographic(isParallel);
    if (!isParallel) viewer.getCamera(0)->setVerticalFov(2 * std::atan(0.6));
    for (const IString sided : {u"single", u"double"})
      for (const IString normal : {u"normal", u"reverse", u"automatic"})
        for (const double mirror : {1, -1})
          for (const bool isTurned : {false, true}) {
            const auto print = square(u"0 0 1", 0, 0, 2);
            print->getAppearance()->forceDrawPropertyS(u"sided", sided);
            print->getAppearance()->forceDrawPropertyS(u"normal", normal);
            print->setMatrix(krLinear::AffineMatrix()
                                 .translate(4, 4, 1)
                                 .rotateX(isTurned ? std::numbers::pi : 0)
                                 .scale(mirror, 1, 1)
                                 .translate(-1, -1, 0));
            root->insertChild(print);
            const bool shows =
                sided == u"double" || normal == u"automatic" || isTurned == (normal == u"reverse");
            SCOPED_TRACE(std::string(sided.asUTF8()) + ' ' + normal.asUTF8());
            EXPECT_EQ(frame().at(44, 44), shows ? kBlue : kRed) << mirror << ' ' << isTurned;
            EXPECT_EQ(pick(4.45, 4.45)->getHit(0), shows ? print : red);
            EXPECT_EQ(box->intersect(nullptr, 43, 43, 45, 45), shows ? 2 : 1);
            root->removeChild(print);
          }
  }
}

// The red square lies a fiftieth of its side above a blue one, and is seen from many directions.
TEST_F(Picking, TheNearerFaceIsSeenAndHitWithFewDigitsLeftForDepth) {
  const auto blue = square(u"0 0 1", 0, 0, 4, -0.08);
  root->insertChild(blue);
  green->setIsVisible(false);
  viewer.setPositionAndSize(0, 0, 16, 12);
  Camera& camera = *viewer.getCamera(0);
  camera.setOrthographic(false);
  camera.setVerticalFov(0.1);
  std::mt19937 random(1);
  const auto within = [&](double reach) { return (random() % 2001 / 1000.0 - 1) * reach; };
  for (const auto& [near, reach] : {std::pair(0.01, 1e4), {0.01, 1e6}, {0.001, 0}})
    for (int i = 0; i < 10; ++i) {
      SCOPED_TRACE(reach);
      const krLinear::Point middle(within(reach), within(reach), within(reach));
      for (const auto& node : {red, blue})
        node->setMatrix(shift(middle.x - 2, middle.y - 2, middle.z));
      camera.setNearFarClip(near, 1e5);
      camera.setView(middle + krLinear::Vector(within(5), within(5), 10), middle, {0, 1, 0});
      ASSERT_EQ(frame().count(kRed), 16 * 12);
      const auto picker = pick(8.5, 6);
      ASSERT_EQ(picker->getHit(0), red);
      EXPECT_LT((picker->getIntersectionPoint(0) - middle).length(), 0.2);
    }
}

TEST_F(Picking, EachViewportHasItsOwnNodes) {
  const auto second = square(u"0 0 1", 7, 5, 2);
  second->setVisibilityMask(2);
  root->insertChild(second);
  viewer.setNumActiveViewports(2);
  frame();
  const auto right = viewer.createIntersector(kScene, 0.5, 0);
  ASSERT_TRUE(right->intersect(0.5, 0));
  EXPECT_EQ(right->hitCount(), 1);
  EXPECT_EQ(right->getHit(0), second);
  EXPECT_NEAR(right->getIntersectionPoint(0).x, 8, 1e-4);
  const auto box = viewer.createBoxIntersector(kScene, 7, 0);  // outside: the nearest viewport
  EXPECT_EQ(box->intersect(nullptr, 115, 55, 125, 65), 1);
  EXPECT_EQ(box->intersect(nullptr, 85, 55, 105, 65), 0);

  viewer.setNumActiveViewports(1);
  EXPECT_FALSE(right->intersect(0.5, 0));
}

TEST_F(Picking, APickerMayOutliveItsNodesAndItsViewer) {
  root->insertChild(square(u"0 0 1", 10, 8, 2));
  viewer.setEnableRT(true);
  frame();
  const auto picker = pick(11, 9);
  ASSERT_TRUE(picker->getHit(0));
  root->removeChild(root->getChild(2));
  frame();
  EXPECT_FALSE(picker->getHit(0));
  viewer.cleanup();
  EXPECT_NEAR(picker->getNormalAtIntersection(0).z, 1, 1e-6);
  EXPECT_FALSE(picker->intersect(-0.5, -0.5));
}

}  // namespace
}  // namespace krViewing::stage
