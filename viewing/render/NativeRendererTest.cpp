#include <gtest/gtest.h>

#include <cmath>

#include "drawbridge/effects/TestStudio.h"
#include "drawbridge/mirror/TestEdits.h"
#include "krOS/TestFolder.h"
#include "krPicture/Picture.h"
#include "scene/appearance/MaterialCatalog.h"
#include "scene/geometry/ImageGeometry.h"
#include "scene/geometry/LineGeometry.h"
#include "scene/geometry/PointGeometry.h"
#include "scene/geometry/TextGeometry.h"
#include "viewing/TestAllocations.h"
#include "viewing/viewer/TestViewer.h"

namespace krViewing::stage {
namespace {

using krScene::Node;
using krSupport::PerformanceMonitor;

class Frames : public Stage {
 protected:
  Frames() {
    PerformanceMonitor::instance().setQualityMode(PerformanceMonitor::kFixedQuality);
    setAntiAliasing(0);
  }

  NativeRenderer& renderer() { return *static_cast<NativeRenderer*>(viewer.getImplementation()); }
  static void setAntiAliasing(int level) {
    PerformanceMonitor::instance().setLockMode_AntiAliasQualityLevel(level);
  }
  void setBloom(double threshold, double size) {
    const std::pair<const char16_t*, double> options[] = {{u"bloomEnable", size},
                                                          {u"bloomIntensity", 1},
                                                          {u"bloomSize", size},
                                                          {u"bloomThreshold", threshold}};
    for (const auto& [name, value] : options)
      viewer.getDisplayOptions()->getNativeParameterByName(name)->setValueAsDouble(0, value);
  }
  void setDrawStates(int states, bool on = true) {
    for (const Ref<Node>& node : root->getChildren())
      node->getAppearance()->setDrawState(states, on);
  }
  Ref<Node> add(Node::WorldType world, const Ref<Node>& node) {
    node->setProperty(world, true);
    root->insertChild(node);
    return node;
  }
};

TEST_F(Frames, EachWorldHasItsBitAndItsDepths) {
  const struct {
    Node::WorldType world;
    int element;
    bool isInFront;
  } cases[] = {{Node::kEnvironment, NativeRenderer::kDrawEnvironment, false},
               {Node::kCrossSection, NativeRenderer::kDrawScene, false},
               {Node::kCrossSectionOutline, NativeRenderer::kDrawScene, false},
               {Node::kSceneWidget, NativeRenderer::kDrawBackplate, false},
               {Node::kLocator, NativeRenderer::kDrawLocators, false},
               {Node::kManipulator, NativeRenderer::kDrawLocators, true},
               {Node::kOffscreen, NativeRenderer::kDrawOffscreen, true}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.world);
    const Ref<Node> below = add(c.world, square(u"0 0 1", 1, 1, 2, -1));
    viewer.setDrawElements(c.element | NativeRenderer::kDrawScene);
    EXPECT_EQ(frame().count(kBlue), c.isInFront ? 400 : 300);
    viewer.setDrawElements(c.world == Node::kSceneWidget ? 0 : 127 - c.element);
    EXPECT_EQ(frame().count(kBlue), 0);
    root->removeChild(below);
  }
}

TEST_F(Frames, EachWorldHasTheLevelsOfDetailThatTheQualityAsksFor) {
  PerformanceMonitor::instance().setQualityMode(PerformanceMonitor::kFullQuality);
  viewer.setDrawElements(127);
  for (const auto world : {Node::kEnvironment, Node::kCrossSection, Node::kSceneWidget,
                           Node::kLocator, Node::kManipulator, Node::kOffscreen, Node::kOverlay}) {
    const auto levels = krDrawBridge::test::makeLevels(3, 0);  // up to 0.75 wide
    levels->setMaterial(square(u"0 0 1", 0, 0, 1)->getBaseMaterial());
    levels->setMatrix(krLinear::AffineMatrix(world == Node::kOverlay ? 40 : 4) *
                      (world == Node::kOverlay ? shift(100, 80) : shift(10, 8)));
    add(world, levels);
    for (int i = 0; i < 2; ++i) frame();
    EXPECT_NEAR(frame().count(kBlue), 30 * 30, 60) << world;
    root->removeChild(levels);
  }
}

TEST_F(Frames, TheBackplateHidesNothingInAnyKindOfFrame) {
  add(Node::kUnderlay, square(u"0 0 1", 0, 0, 160, 1.5));
  viewer.setDrawElements(NativeRenderer::kDrawScene | NativeRenderer::kDrawBackplate);
  const auto expectBoth = [&](const char* kind) {
    const Picture picture = frame();
    EXPECT_EQ(picture.at(120, 100), kBlue) << kind;
    EXPECT_EQ(picture.at(30, 30), kRed) << kind;
  };
  expectBoth("plain");
  viewer.getSSAOProxy(0)->enable(true);
  expectBoth("occluded");
  viewer.getStyleProxy(0)->setIsToneEnabled(false);
  viewer.getStyleProxy(0)->setStyleType(krQVR::kStyleRealisticEdges);
  expectBoth("styled");
}

TEST_F(Frames, ToneMappingComesOnceAndBeforeWhatIsDrawnOverTheScene) {
  add(Node::kLocator, square(u"0 0 1", 12, 2, 2));
  add(Node::kOffscreen, square(u"1 0 0", 12, 8, 2));
  viewer.setDrawElements(127);
  viewer.SetTonemapParameters({});
  const Picture picture = frame();
  const Rgb mapped = picture.at(30, 30);
  EXPECT_TRUE(mapped.red > 50 && mapped.red < 250) << mapped;
  EXPECT_EQ(picture.at(130, 90), mapped);
  EXPECT_EQ(picture.at(130, 30), kBlue);
  viewer.SetGlobalPhysicalScale(2000);
  EXPECT_GT(frame().at(30, 30).red, mapped.red);
  EXPECT_FLOAT_EQ(renderer().getGlobalPhysicalScale(), 2000);

  viewer.setDrawElements(NativeRenderer::kDrawOverlay);
  EXPECT_EQ(frame().count(kBlack), 160 * 120);  // nothing stays of the last frame
}

Ref<krScene::LineGeometry> lineBetween(const krLinear::Point& from, const krLinear::Point& to) {
  const Ref<krScene::LineGeometry> line = new krScene::LineGeometry;
  const double ends[] = {from.x, from.y, from.z, to.x, to.y, to.z};
  krSupport::GeometryData& data = *line->getGeometryData();
  data.createMesh(ends, 2);
  krGeom::CompactMesh& mesh = *data.compactMeshes().back();
  mesh.resizeLineStripArrays(2, 1);
  mesh.getLineStripPoints()[0] = 0, mesh.getLineStripPoints()[1] = 1;
  mesh.getLineStripLengths()[0] = 2;
  data.setLoadState(krSupport::GeometryData::kLoaded);
  return line;
}

TEST_F(Frames, AColorIsTheSameOnPartsLinesAndPictures) {
  viewer.setDrawElements(127);
  for (const auto& [world, scale, expected] :
       {std::tuple(Node::kEnvironment, 1., Rgb{55, 13, 133}),  // light, as no tone curve follows
        {Node::kLocator, 1., Rgb{128, 64, 191}},
        {Node::kOverlay, 10., Rgb{128, 64, 191}}}) {
    const float red = 128 / 255.f, green = 64 / 255.f, blue = 191 / 255.f;
    const Ref<krScene::PointGeometry> point = new krScene::PointGeometry;
    point->setColor(red, green, blue);
    point->setSize(5);
    point->setPosition({11 * scale, 2 * scale, 1});
    const Ref<krScene::TextGeometry> text = new krScene::TextGeometry;
    text->setColor(red, green, blue, 1);
    text->setText(u"\u2588\u2588");
    text->setHeight(float(2 * scale));
    text->setMatrix(shift(12.5 * scale, scale));
    const Ref<krScene::ImageGeometry> image = new krScene::ImageGeometry;
    image->useColor(true);
    image->setColor(red, green, blue, 1);
    image->setMatrix(shift(11 * scale, 5 * scale).scale(scale));
    const auto line = lineBetween({12.5 * scale, 5 * scale, 1}, {14 * scale, 5 * scale, 1});
    const auto material = new krSupport::ValueParameterGroup(u"line", u"line", u"material");
    material->createParameter(u"color", krSupport::Parameter::kDouble4, u"0.502 0.251 0.749 1");
    material->createParameter(u"lineWeight", krSupport::Parameter::kDouble, u"9");
    line->setMaterial(material);
    const Ref<krScene::Group> all = krScene::test::groupOf(
        {square(u"0.502 0.251 0.749", 10 * scale, 7 * scale, 2 * scale), point, text, image, line});
    for (const Ref<Node>& node : all->getChildren()) node->setProperty(world, true);
    root->insertChild(all);
    const Picture picture = frame();
    for (const auto& [x, y] : {std::pair(110, 80), {110, 20}, {130, 20}, {110, 50}, {132, 50}})
      EXPECT_EQ(picture.at(x, y), expected) << world << ": " << x << ' ' << y;
    root->removeChild(all);
  }
}

// However closely, as on the inner side of a metal sheet: its radius is 0.5 here.
TEST_F(Frames, APointOnAPartIsAWholeDiskAndOneBehindItIsHidden) {
  const Ref<krScene::PointGeometry> point = new krScene::PointGeometry;
  point->setColor(0, 0, 1);
  point->setSize(5);
  root->insertChild(point);
  for (const double y : {4., -1., 9.}) {  // of the eye, above the middle of the red square
    viewer.getCamera(0)->setView({4, y, 10}, {4, 4, 0}, {0, 1, 0});
    for (const auto& [z, pixels] : {std::pair(0., 69), {-0.25, 0}, {-1., 0}}) {
      point->setPosition({4, 4, z});
      EXPECT_NEAR(frame().count(kBlue), pixels, pixels / 20) << y << ' ' << z;
    }
  }

  viewer.getCamera(0)->setView({4, 4, 10}, {4, 4, 0}, {0, 1, 0});
  point->setPosition({4, 4, 0});
  const auto line = lineBetween({3, 4, 1}, {5, 4, 1});
  const auto wide = new krSupport::ValueParameterGroup(u"line", u"line", u"material");
  wide->createParameter(u"color", krSupport::Parameter::kDouble4, u"0 0 0 1");
  wide->createParameter(u"lineWeight", krSupport::Parameter::kDouble, u"2");
  line->setMaterial(wide);
  root->insertChild(line);
  EXPECT_NEAR(frame().count(kBlue), 69 - 18, 5);
  root->removeChild(line);

  const Ref<krScene::PointGeometry> highlight = new krScene::PointGeometry(*point);
  highlight->setColor(1, 1, 1);
  highlight->setPosition({4.05, 4, 0});
  add(Node::kLocator, highlight);
  viewer.setDrawElements(127);
  EXPECT_NEAR(frame().count({255, 255, 255}), 69, 3);
}

// The wall is 1.4 pixels thick, and seen at a slant, so at some pixels about the point's middle it
// lies as deep as that.
TEST_F(Frames, APointBehindASheetStaysHiddenWhileTheViewTurns) {
  const Ref<krScene::PointGeometry> point = new krScene::PointGeometry;
  point->setColor(0, 0, 1);
  point->setSize(5);
  root->insertChild(point);
  for (const double z : {-0.14, 0.0}) {
    point->setPosition({3.53, 3.51, z});
    int seen = 0;
    for (int i = 0; i < 30; ++i) {
      const double angle = 0.7 + 0.01 * i;
      viewer.getCamera(0)->setView({4 + 10 * std::sin(angle), 4, 10 * std::cos(angle)}, {4, 4, 0},
                                   {0, 1, 0});
      seen += frame().count(kBlue) > 5;
    }
    EXPECT_EQ(seen, z == 0 ? 30 : 0) << z;
  }
}

TEST_F(Frames, APointWhoseMiddleLiesBesideTheViewReachesIntoIt) {
  const Ref<krScene::PointGeometry> point = new krScene::PointGeometry;
  point->setColor(0, 0, 1);
  point->setSize(5);
  point->setPosition({-0.1, 9, 0});
  root->insertChild(point);
  EXPECT_NEAR(frame().count(kBlue), 30, 6);
}

TEST_F(Frames, AnIconOnAPartIsSeenFromStraightAbove) {
  const Ref<krScene::ImageGeometry> icon = new krScene::ImageGeometry;
  icon->useColor(true);
  icon->setColor(0, 0, 1, 1);
  icon->setOrientationConstraint(krScene::ImageGeometry::kFaceViewer);
  icon->setIsFixedPixelSize(true);
  root->insertChild(icon);
  viewer.getCamera(0)->setOrthographic(false);
  for (const double height : {7., 9., 12.5}) {
    viewer.getCamera(0)->setView({4.1, 4.2, height}, {4.1, 4.2, 0}, {0, 1, 0});
    icon->setMatrix(shift(4, 4));
    EXPECT_GT(frame().count(kBlue), 900) << height;  // of 32 x 32
  }
}

TEST_F(Frames, APartThatIsPutAboveTheOthersHasItsColorThere) {
  viewer.setDrawElements(127);
  const auto part = square(u"0.502 0.251 0.749", 10, 7, 2);
  root->insertChild(part);
  frame();
  part->setProperty(Node::kLocator, true);
  EXPECT_EQ(frame().at(110, 80), (Rgb{128, 64, 191}));
}

TEST_F(Frames, APartAboveATracedSceneHasItsShadowThere) {
  viewer.setDrawElements(127);
  frame();
  viewer.setEnableRT(true);
  const Ref<krScene::Light> lamp = new krScene::Light;
  lamp->setUniqueId(u"lamp");
  lamp->setLightType(krScene::Light::kDirectionalLight);
  lamp->setLightDirection(krLinear::Normal(-1, 0, 2));
  root->insertChild(lamp);
  const Ref<Node> part = square(u"1 1 1", 8, 0, 8, -4, u"TPF");
  part->setUniqueId(u"part");
  krScene::linkLightToNode(*lamp, *part);
  root->insertChild(part);
  green->setUniqueId(u"green");
  const auto caster = viewer.addShadowCaster(new krScene::ShadowCaster);
  caster->setLight(u"lamp");
  caster->addCasterNode(u"green");
  caster->addCasterNode(u"part");
  caster->addReceiverNode(u"part");

  frame();
  part->setProperty(Node::kLocator, true);
  const Picture traced = frame();
  EXPECT_GT(traced.at(140, 20).red, traced.at(95, 65).red + 40);  // 6 lower, so 3 to the right
  viewer.setEnableRT(false);
  const Picture drawn = frame();
  for (const auto& [x, y] : {std::pair(140, 20), {95, 65}})
    EXPECT_EQ(traced.at(x, y), drawn.at(x, y)) << x << ' ' << y;
}

TEST_F(Frames, APartThatBecomesOneOfTheSurroundingsIsDrawnWithThem) {
  viewer.setDrawElements(NativeRenderer::kDrawScene);
  EXPECT_EQ(frame().at(30, 30), kRed);
  red->setProperty(Node::kEnvironment, true);
  EXPECT_EQ(frame().at(30, 30), kBlack);
  red->setProperty(Node::kEnvironment, false);
  EXPECT_EQ(frame().at(30, 30), kRed);
}

TEST_F(Frames, OnlyWhatIsBrighterThanTheThresholdGlows) {
  viewer.SetTonemapParameters({});
  const Picture plain = frame();
  setBloom(1, 2);  // no colour of the scene is shown as white
  EXPECT_EQ(frame().countDifferent(plain), 0);
  EXPECT_EQ(renderer().getTileMargin(), 16);

  setBloom(0.1, 2);
  const Picture glowing = frame();
  EXPECT_GT(glowing.at(17, 40).red, 20);
  EXPECT_GT(glowing.at(17, 40).red, glowing.at(13, 40).red);
  EXPECT_EQ(glowing.at(3, 40), kBlack);  // beyond the margin

  viewer.SetTonemapParameters({.active = false});
  setBloom(0.5, 2);
  EXPECT_GT(frame().at(17, 40).red, 10);
}

TEST_F(Frames, TheFadeMixesEachViewportButNotTheOverlay) {
  add(Node::kOverlay, square(u"0 1 0", 0, 110, 10));
  viewer.setNumActiveViewports(2);
  setAntiAliasing(1);
  const Picture plain = frame();
  viewer.setUseFade(true);
  viewer.setFadeColor(0, 0, 1);
  viewer.setFadeFactor(0);
  EXPECT_EQ(frame().countDifferent(plain, 1), 0);
  viewer.setFadeFactor(1);
  const Picture faded = frame();
  EXPECT_EQ(faded.count(kGreen), 100);
  EXPECT_EQ(faded.count(kBlue), 160 * 120 - 100);
}

TEST_F(Frames, PassesSmoothEdgesAndKeepTheLight) {
  red->setMatrix(shift(3, 1).rotateZ(0.3));
  green->setIsVisible(false);
  const auto measure = [&](int level) {
    setAntiAliasing(level);
    const Picture picture = frame();
    std::set<int> shades;
    double area = 0;
    for (int i = 0; i < 160 * 120; ++i) {
      shades.insert(picture.at(i % 160, i / 160).red);
      area += picture.at(i % 160, i / 160).red / 255.0;
    }
    EXPECT_NEAR(area, 1600, 8) << level;
    return shades.size();
  };
  EXPECT_GT(measure(9), 4 * measure(0));
}

TEST_F(Frames, EachEyeHasItsOwnCamera) {
  Camera& camera = *viewer.getCamera(0);
  const auto edgeOfGreen = [&](StereoActiveEye eye) {  // it lies 2 in front of the centre
    camera.setActiveEye(eye);
    renderer().renderScene();
    const Picture picture = pictureOf(viewer);
    int x = 0;
    while (x < 160 && picture.at(x, 70) != kGreen) ++x;
    return x;
  };
  viewer.enableCameraAdjustment(0, 0, 0.5, 1, 0, 0, 0, 0, 0, 0, 0, 0);
  EXPECT_EQ(frame().count(kGreen), 60 * 30);

  viewer.enableManualStereo(0, 0, 1, 1, 0, 0, 1, 1, -2, 0, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,
                            0);
  viewer.setUseFade(true);  // so that the target is no swap chain
  frame();
  EXPECT_EQ(edgeOfGreen(kLeftEye), 40);
  EXPECT_EQ(edgeOfGreen(kRightEye), 60);

  renderer().enableStereo();
  viewer.setFocusDistance(100);
  EXPECT_NEAR(edgeOfGreen(kLeftEye) - edgeOfGreen(kRightEye), 6, 1);  // 3 apart, 10 away
  renderer().disableStereo();
  viewer.disableManualStereo();
  viewer.disableCameraAdjustment();
  EXPECT_EQ(edgeOfGreen(kLeftEye), 50);
}

TEST_F(Frames, TheHighlightMarksWhatIsSeenOfTheSelection) {
  // The lines of the moving grid are thinner than a pixel, and at times all fall between two.
  auto& catalog = krScene::MaterialCatalog::instance();
  const double velocity = catalog.getSelectionGridVelocity();
  catalog.setSelectionGridVelocity(0);
  const Picture plain = frame();
  red->setProperty(Node::kSelected, true);
  const Picture marked = frame();
  red->setProperty(Node::kNodeFlag2, true);
  EXPECT_GT(frame().countDifferent(marked, 50), 100) << "highlighted, in a colour of its own";
  red->setProperty(Node::kNodeFlag2, false);
  const Ref<Node> lamp = add(Node::kLocator, square(u"0 0 1", 12, 2, 2));
  EXPECT_EQ(frame().count(kBlue), 400);
  lamp->setProperty(Node::kSelected, true);
  EXPECT_LT(frame().count(kBlue), 390);
  root->removeChild(lamp);
  viewer.setSelectionDrawMode(Display::kWireframe);
  EXPECT_GT(frame().countDifferent(plain, 50), 300) << "the edges between two lines of the grid";
  viewer.setSelectionDrawMode(Display::kSolid);
  catalog.setSelectionGridVelocity(velocity);
  EXPECT_LT(marked.count(kRed), plain.count(kRed));
  EXPECT_EQ(marked.count(kGreen), plain.count(kGreen));
  renderer().setEnableSelectionDraw(false);
  EXPECT_EQ(frame().countDifferent(plain), 0);

  viewer.setDrawMode(Display::kWireframe);
  add(Node::kLocator, square(u"0 0 1", 12, 2, 2));
  const Picture wires = frame();
  EXPECT_EQ(wires.at(50, 30), kBlack);
  EXPECT_EQ(wires.count(kBlue), 400);
}

// The green square, from 50 to 80 across and up, lights the row through its middle.
TEST_F(Frames, AWideGlowFadesEvenly) {
  root->removeChild(red);
  setBloom(0.1, 100);
  viewer.getDisplayOptions()->forceParameterDouble(u"bloomIntensity", 100);
  const Picture picture = frame();
  for (int x = 81; x < picture.width; ++x)
    EXPECT_LE(picture.at(x, 65).green, picture.at(x - 1, 65).green + 1) << x;
  EXPECT_GT(picture.at(100, 65).green, 40);
}

// The square shows a black field of a checker, beside which the white ones begin.
TEST_F(Frames, APatternHasNoLinesAtTheEdgesOfAPart) {
  namespace studio = krDrawBridge::studio;
  const auto part = studio::square(3);
  part->setMaterial(studio::asset(u"Generic", {{u"material_Color", u"0 0 0 1"},
                                               {u"material_Emission_source", u"Checker"},
                                               {u"material_Emission_map_Width", u"2"},
                                               {u"material_Emission_map_Height", u"2"}}));
  root->insertChild(part);
  for (const double share : {0.0, 0.02, 0.04, 0.06, 0.08}) {  // of a pixel: ten times that
    part->setMatrix(shift(12 + share, 4 + share, 3));
    const Picture picture = frame();
    for (int y = 20; y < 60; ++y)
      for (int x = 100; x < 140; ++x) EXPECT_LT(picture.at(x, y).red, 20) << x << ' ' << y;
  }
}

TEST_F(Frames, OcclusionDarkensCornersOnly) {
  green->setMatrix(shift(5, 5, -1.6));
  viewer.getSSAOProxy(0)->enable(true);
  const Picture plain = frame();
  setDrawStates(krScene::Appearance::kDrawScreenSpaceOcclusion);
  const Picture picture = frame();
  EXPECT_LT(picture.at(48, 56).red, 245);
  EXPECT_EQ(picture.at(25, 25), kRed);
  EXPECT_EQ(picture.at(70, 70), kGreen);
  setDrawStates(krScene::Appearance::kDrawScreenSpaceOcclusion, false);
  EXPECT_EQ(frame().countDifferent(plain), 0);
}

TEST_F(Frames, EachStyleDrawsLinesAndLeavesNoTrace) {
  Display::setBackgroundColor(1, 1, 1, 1);
  for (const double x : {9, 11}) root->insertChild(square(u"0 1 0", x, 0.2, 2));  // flush
  const Ref<krScene::Light> cut = new krScene::Light;  // takes away the upper half of the green one
  cut->setUniqueId(u"cut");
  cut->setLightType(krScene::Light::kClipPlaneLight);
  cut->setLightPosition({0, 7, 0});
  cut->setLightDirection(krLinear::Normal::yAxis);
  krScene::linkLightToNode(*cut, *green);
  setDrawStates(krScene::Appearance::kDrawObjectId);
  const Picture plain = frame();
  for (int style = krQVR::kStyleFlatColor; style <= krQVR::kStyleStrokeAndPencil; ++style) {
    viewer.getStyleProxy(0)->setStyleType(style);
    const Picture picture = frame();
    const auto darkestAbout = [&](int x, int y) {
      int darkest = 255;
      for (int i = 0; i < 64; ++i)
        darkest = std::min(darkest, picture.at(x - 4 + i % 8, y - 4 + i / 8).green);
      return darkest;
    };
    EXPECT_LT(darkestAbout(80, 60), 100) << style;
    EXPECT_LT(darkestAbout(110, 12), 100) << style;
    EXPECT_GT(darkestAbout(65, 80), 150) << style;
    EXPECT_GT(picture.at(130, 30).green, 150) << style;
  }
  viewer.getStyleProxy(0)->setStyleType(krQVR::kStyleOff);
  EXPECT_EQ(frame().countDifferent(plain), 0);
}

// As for trees and people, which would stand in frames.
TEST_F(Frames, StrokesLeaveOutTheRimsOfPictures) {
  Display::setBackgroundColor(1, 1, 1, 1);
  viewer.getStyleProxy(0)->setStyleType(krQVR::kStyleScannedStroke);
  const Picture bare = frame();
  const Ref<krScene::ImageGeometry> picture = new krScene::ImageGeometry;
  picture->setColor(1, 1, 1, 0);
  picture->setMatrix(shift(11, 6, 3).scale(3));
  root->insertChild(picture);
  frame();
  EXPECT_EQ(frame().countDifferent(bare), 0);
}

// Many squares that are turned about one middle in one plane, a smaller one closely behind, and a
// small one that stands out by 0.04 mm, if the eye is 1 m away.
TEST_F(Frames, StylesHaveLinesOnlyWhereAnEdgeIsSeen) {
  Display::setBackgroundColor(1, 1, 1, 1);
  root->removeAllChildren();
  const auto add = [&](double size, double z, double turn) {
    const auto sheet = square(u"0.8 0.8 0.8", 0, 0, size, z);
    sheet->setMatrix(shift(-size / 2, -size / 2) * krLinear::AffineMatrix().rotateZ(turn));
    root->insertChild(sheet);
  };
  add(12, 0.0047, 0.2);
  for (int i = 0; i < 20; ++i) add(80, 0, 0.3 + 0.5 * i);
  add(40, -0.5, 2);
  setDrawStates(krScene::Appearance::kDrawObjectId);
  viewer.getStyleProxy(0)->setStyleType(krQVR::kStyleFlatColor);
  Camera& camera = *viewer.getCamera(0);
  // The last eye is so close that some of the sheets lie behind it.
  for (const auto& [isOrthographic, near, far, distance] : {std::tuple(false, 0.01, 100000., 1.),
                                                            {true, 0.01, 100000., 1.},
                                                            {false, 50., 500., 1.},
                                                            {true, -200., 200., 0.1}}) {
    camera.setNearFarClip(near, far);
    camera.setOrthographic(isOrthographic);
    camera.setOrthoWindow(-80, -60, 160, 120);
    if (!isOrthographic) camera.setVerticalFov(0.9);
    for (const double x : {0, 30, -60}) {
      camera.setView({distance * x, distance * -40, distance * 110}, {0, 0, 0}, {0, 1, 0});
      const Picture picture = frame();
      int small = 0, inside = 0, all = 0;
      for (int i = 0; i < 160 * 120; ++i) {
        const bool isDark = picture.at(i % 160, i / 160).green < 150;
        const double radius = std::hypot(i % 160 - 79.5, i / 160 - 59.5);
        all += isDark;
        small += isDark && radius < 12;
        inside += isDark && radius >= 12 && radius < 25;
      }
      EXPECT_GT(all, 200);
      EXPECT_GT(small, 30) << near << ' ' << x;
      EXPECT_EQ(inside, 0) << near << ' ' << x;
      EXPECT_EQ(frame().countDifferent(picture), 0);
    }
  }
}

// The picture, from 25 to 75 across and up, lies before both squares and behind a clear one.
TEST_F(Frames, PicturesHideTheLinesOfWhatLiesBehindThem) {
  Display::setBackgroundColor(1, 1, 1, 1);
  const Ref<krScene::ImageGeometry> image = new krScene::ImageGeometry;
  image->setColor(1, 1, 1, 1);
  image->setMatrix(shift(5, 5, 3).scale(2.5));
  root->insertChild(image);
  const auto pane = square(u"0 0 0", 4, 4, 2, 5);
  pane->setMaterial(
      krDrawBridge::studio::material(u"TPF", {{u"transparencyColor", u"0.9 0.9 0.9"}}));
  root->insertChild(pane);
  setDrawStates(krScene::Appearance::kDrawObjectId);
  for (int style = krQVR::kStyleFlatColor; style <= krQVR::kStyleStrokeAndPencil; ++style) {
    viewer.getStyleProxy(0)->setStyleType(style);
    frame();
    const Picture picture = frame();
    for (int y = 28; y < 72; ++y)
      for (int x = 28; x < 72; ++x) {
        const bool isBeside = std::max(std::abs(x - 50), std::abs(y - 50)) > 14;
        EXPECT_TRUE(!isBeside || picture.at(x, y).green > 240) << style << ' ' << x << ' ' << y;
      }
    for (const auto& [x, y] : {std::pair(40, 50), {60, 50}, {50, 40}, {50, 60}}) {
      int darkest = 255;
      for (int i = -3; i < 4; ++i)
        darkest = std::min(darkest, picture.at(x + i * (y == 50), y + i * (x == 50)).green);
      EXPECT_LT(darkest, 100) << style << ' ' << x << ' ' << y;
    }
  }
}

// Of sheets that are seen almost from their edge, where a pixel's middle may lie beside them and so
// beyond the section. Lines reach up to half a pixel beyond their ends.
TEST_F(Frames, NothingIsLeftOfWhatASectionTakesAway) {
  root->removeAllChildren();
  const Ref<krScene::Light> cut = new krScene::Light;
  cut->setUniqueId(u"cut");
  cut->setLightType(krScene::Light::kClipPlaneLight);
  cut->setLightDirection(krLinear::Normal(0, 0, -1));
  cut->setLightPosition({0, 0, 4.5});
  root->insertChild(cut);
  for (int i = 0; i < 40; ++i) {
    const auto sheet = square(u"1 0 0", 0, 0, 4);
    sheet->setMatrix(krLinear::AffineMatrix().rotateX(1.5 + 0.003 * i) *
                     shift(1 + 4 * (i % 3), 1 + 0.263 * i));
    krScene::linkLightToNode(*cut, *sheet);
    root->insertChild(sheet);
  }
  for (const auto& [mode, most] : {std::pair(Display::kSolid, 0), {Display::kWireframe, 20}}) {
    viewer.setDrawMode(mode);
    frame();
    EXPECT_LE(160 * 120 - frame().count(kBlack), most) << mode;
  }

  // In perspective, at the back edge of a floor that begins close to the eye.
  viewer.setDrawMode(Display::kSolid);
  root->removeAllChildren();
  const auto floor = square(u"1 0 0", -50, -50, 100);
  krScene::linkLightToNode(*cut, *floor);
  for (const Ref<Node>& node : {Ref<Node>(cut), Ref<Node>(floor)}) root->insertChild(node);
  cut->setLightDirection(krLinear::Normal(0, -1, 0));
  cut->setLightPosition({0, 50.5, 0});
  Camera& camera = *viewer.getCamera(0);
  camera.setOrthographic(false);
  camera.setVerticalFov(0.5);
  camera.setNearFarClip(10, 1000);
  for (const double height : {3, 10, 30}) {
    camera.setView({7, -200, height}, {0, 0, 0}, {0, 0, 1});
    EXPECT_EQ(frame().count(kBlack), 160 * 120) << height;
  }
}

// Far from the origin, too, where triangles meet.
TEST_F(Frames, ASectionIsStraightAcrossTriangles) {
  constexpr double kFar = 10000;
  root->removeAllChildren();
  const Ref<krScene::Light> cut = new krScene::Light;
  cut->setUniqueId(u"cut");
  cut->setLightType(krScene::Light::kClipPlaneLight);
  cut->setLightDirection(krLinear::Normal(0, 1, 0));
  cut->setLightPosition({0, kFar + 6, 0});
  root->insertChild(cut);
  for (int i = 0; i < 40; ++i) {
    const auto strip = square(u"1 0 0", 0, 0, 10);
    strip->setMatrix(krLinear::AffineMatrix().scale(0.0331, 1, 1).rotateX(-1.2) *
                     shift(1 + 0.331 * i, kFar + 3));
    krScene::linkLightToNode(*cut, *strip);
    root->insertChild(strip);
  }
  viewer.getCamera(0)->setOrthographic(false);
  viewer.getCamera(0)->setVerticalFov(1);
  viewer.getCamera(0)->setView({8, kFar + 6, 10}, {8, kFar + 6, 0}, {0, 1, 0});
  const Picture picture = frame();
  int least = 120, most = 0;
  for (int x = 50; x < 110; ++x) {
    int height = 0;
    for (int y = 0; y < 120; ++y) height += picture.at(x, y).red > 100;
    least = std::min(least, height), most = std::max(most, height);
  }
  EXPECT_GT(least, 20);
  EXPECT_LE(most - least, 1);
}

TEST_F(Frames, TheLightOfTheEnvironmentCastsAShadow) {
  const Ref<krScene::Light> sun = new krScene::Light;
  sun->setUniqueId(u"sun");
  sun->attributes()->setName(u"sun");
  sun->setLightType(krScene::Light::kDirectionalLight);
  sun->setLightPosition({-93.5, 6.5, 102});  // this kind of shadow goes by that, not the direction
  add(Node::kEnvironment, sun);
  const Ref<Node> ground = add(Node::kEnvironment, square(u"1 1 1", 0, 0, 16, -2, u"TPF"));
  const auto material = ground->getAppearance()->getMaterial();
  material->createParameter(u"shadowReceiveType", krSupport::Parameter::kString,
                            u"shadowReceiveEnv");
  material->createParameter(u"transparencyColor", krSupport::Parameter::kDouble4, u"1 1 1 1");
  ground->getAppearance()->setLighting(sun->attributes());
  ground->setUniqueId(u"ground");
  green->setUniqueId(u"green");
  Display::setBackgroundColor(1, 1, 1, 1);

  const auto caster = viewer.addShadowCaster(new krScene::ShadowCaster);
  caster->setShadowType(krScene::ShadowCaster::kShadowTypeELGS);
  caster->setShadowMapSize(128);
  caster->setLight(u"sun");
  caster->addCasterNode(u"green");
  caster->addReceiverNode(u"ground");
  frame();
  const Picture picture = frame();
  EXPECT_LT(picture.at(105, 65).red, picture.at(145, 20).red - 40);  // 4 lower, so 4 to the right
  EXPECT_EQ(picture.at(20, 100), picture.at(145, 20));
}

TEST_F(Frames, RayTracingRefinesUntilItsLimit) {
  viewer.setPositionAndSize(0, 0, 32, 24);
  Display::setBackgroundColor(0, 0, 1, 1);
  frame();
  viewer.setEnableRT(true);
  const auto tracer = viewer.getBrixtelProxy(0);
  tracer->setRTRefineImageMethod(krQVR::Refinement::kByLevels);
  tracer->setRTRefineImageLevels(4);
  Picture picture = frame();
  for (int i = 0; i < 100 && tracer->isRefiningProgressive(); ++i) picture = frame();
  EXPECT_FALSE(tracer->isRefiningProgressive());
  EXPECT_EQ(picture.at(26, 18), kBlue);
  EXPECT_EQ(picture.at(6, 6), (Rgb{255, 255, 255}));
  EXPECT_EQ(frame().countDifferent(picture), 0);

  viewer.getCamera(0)->setView({-20, 6, 10}, {-20, 6, 0}, {0, 1, 0});
  EXPECT_EQ(frame().at(6, 6), kBlue);
  EXPECT_TRUE(tracer->isRefiningProgressive());
  viewer.setEnableRT(false);
  EXPECT_EQ(frame().count(kBlue), 32 * 24);
}

TEST_F(Frames, TheTracedBackplateIsTheDrawnOne) {
  const krOS::TestFolder folder;
  const auto paint = [&](const char16_t* name, int width,
                         int height) {  // red to the right, green down
    krPicture::Picture picture{width, height, false, false, {}, {}};
    for (int i = 0; i < width * height; ++i)
      picture.bytes.insert(picture.bytes.end(), {std::uint8_t(i % width * 255 / width),
                                                 std::uint8_t(i / width * 255 / height), 0, 255});
    EXPECT_TRUE(krPicture::save(folder.path(name).asWChar(), picture));
    return folder.path(name);
  };
  const IString wide = paint(u"wide.png", 128, 64), cross = paint(u"cross.png", 96, 128);
  const Ref<krScene::ImageGeometry> plate = new krScene::ImageGeometry;
  plate->setMatrix(krLinear::AffineMatrix().scale(80, 60, 1) * shift(80, 60));
  add(Node::kUnderlay, plate);
  viewer.setDrawElements(NativeRenderer::kDrawScene | NativeRenderer::kDrawBackplate);
  viewer.getCamera(0)->setOrthographic(false);
  viewer.getCamera(0)->setView({100, 0, 0}, {130, 100, 10}, {0, 0, 1});
  viewer.getBrixtelProxy(0)->setRTSyncTimeout(-1);
  viewer.getBrixtelProxy(0)->setRTRefineImageMethod(krQVR::Refinement::kByLevels);
  viewer.getBrixtelProxy(0)->setRTRefineImageLevels(2);

  using krSupport::Parameter;
  const struct {
    const char16_t* mapping;
    IString file, rotation = u"0 0 0", offset = u"0";
    int viewports = 1;
    IString horizon = u"0", closeUp = u"1";
  } cases[] = {{u"planar", wide},
               {u"latLong", wide},
               {u"latLong", wide, u"0 0 30", u"0.1"},
               {u"latLong", wide, u"20 10 -15", u"0.2"},
               {u"planar", wide, u"0 0 0", u"0", 2},
               {u"latLong", wide, u"0 0 0", u"0", 2},
               {u"latLong", wide, u"0 0 0", u"0", 1, u"0.2", u"0.5"},
               {u"cube", cross},
               {u"cube", cross, u"0 0 30", u"0.1"},
               {u"planar", wide}};
  for (const auto& c : cases) {
    const auto material = new krSupport::ValueParameterGroup(u"plate", u"Background", u"material");
    material->createParameter(u"RayTracingMaterialHint", Parameter::kString, u"BackplateMIC");
    material->createParameter(u"backplateMapping", Parameter::kString, c.mapping);
    material->createParameter(u"backplateTexture", Parameter::kString, c.file);
    material->createParameter(u"backplateRotation", Parameter::kDouble3, c.rotation);
    material->createParameter(u"backplateHorizontalOffset", Parameter::kDouble, c.offset);
    material->createParameter(u"backplateHorizon", Parameter::kDouble, c.horizon);
    material->createParameter(u"backplateCloseUp", Parameter::kDouble, c.closeUp);
    material->forceParameterAffineMatrix(u"backplateUVMatrix",
                                         krLinear::AffineMatrix().scale(1 / 160.0, 1 / 120.0, 1));
    plate->setMaterial(material);
    viewer.setNumActiveViewports(c.viewports);
    viewer.setEnableRT(false);
    const Picture drawn = frame();
    viewer.setEnableRT(true);
    frame();
    const Picture traced = frame();
    EXPECT_GT(drawn.at(40, 40).green, 0);
    EXPECT_LT(traced.countDifferent(drawn, 4), 160 * 120 / 10)
        << &c - cases << ": " << drawn.at(40, 40) << ", " << drawn.at(120, 80) << " and "
        << traced.at(40, 40) << ", " << traced.at(120, 80);
    EXPECT_FALSE(material->hasParameter(u"rtBackplateRotate"));
  }

  plate->setIsVisible(false);
  frame();
  EXPECT_EQ(frame().count(kBlack), 160 * 120);
  plate->setIsVisible(true);
  frame();
  EXPECT_GT(frame().at(40, 40).green, 0);

  Display::setBackgroundColor(0.5, 0.5, 0.5, 1);  // all that a plate without a picture shows
  plate->getBaseMaterial()->removeParameterByName(u"backplateTexture");
  plate->getBaseMaterial()->dirtyOwners();
  frame();
  const Rgb bare = frame().at(40, 40);
  plate->setIsVisible(false);
  frame();
  EXPECT_EQ(frame().at(40, 40), bare);
}

TEST_F(Frames, APhotoThatWasPaintedAnewIsReadAgain) {
  const krOS::TestFolder folder;
  const auto paint = [&](std::uint8_t green) {
    krPicture::Picture picture{1, 1, false, false, {0, green, 255, 255}, {}};
    EXPECT_TRUE(krPicture::save(folder.path(u"photo.png").asWChar(), picture));
  };
  paint(0);
  const auto material = new krSupport::ValueParameterGroup(u"photo", u"Background", u"material");
  using krSupport::Parameter;
  material->createParameter(u"RayTracingMaterialHint", Parameter::kString, u"BackplateMIC");
  material->createParameter(u"backplateTexture", Parameter::kString, folder.path(u"photo.png"));
  material->forceParameterAffineMatrix(u"backplateUVMatrix",
                                       krLinear::AffineMatrix().scale(1 / 160.0, 1 / 120.0, 1));
  const Ref<krScene::ImageGeometry> photo = new krScene::ImageGeometry;
  photo->setProperty(Node::kUnderlay, true);
  photo->setMatrix(krLinear::AffineMatrix().scale(80, 60, 1) * shift(80, 60));
  photo->setMaterial(material);
  viewer.setBackplateRoot(krScene::test::groupOf({photo}).get());
  for (const bool isTraced : {false, true}) {
    viewer.setEnableRT(isTraced);
    paint(0);
    Display::reloadBackplateImage();
    frame();
    EXPECT_EQ(frame().at(150, 110), kBlue) << isTraced;
    paint(255);
    Display::reloadBackplateImage();
    frame();
    EXPECT_EQ(frame().at(150, 110), (Rgb{0, 255, 255})) << isTraced;
  }
}

TEST_F(Frames, PicturesThatFillAPlaneDoNotShowTheirOtherSideAtTheirRims) {
  const krOS::TestFolder folder;
  const krPicture::Picture halves{2, 1, false, false, {0, 0, 255, 255, 0, 255, 0, 255}, {}};
  ASSERT_TRUE(krPicture::save(folder.path(u"halves.png").asWChar(), halves));
  for (const auto world : {Node::kUnderlay, Node::kOverlay}) {
    const Ref<krScene::ImageGeometry> image =
        new krScene::ImageGeometry(true, world == Node::kUnderlay ? u"Background" : u"Images");
    image->setImagePath(folder.path(u"halves.png"));
    image->setMagFilterMode(u"Linear");
    image->setMinFilterMode(u"Linear");
    image->getBaseMaterial()->createParameter(u"backplateTexture", krSupport::Parameter::kString,
                                              folder.path(u"halves.png"));
    image->setMatrix(krLinear::AffineMatrix().scale(80, 60, 1) * shift(80, 60));
    add(world, image);
    const Picture picture = frame();
    EXPECT_EQ(picture.at(0, 60), kBlue) << world;
    EXPECT_EQ(picture.at(159, 60), kGreen) << world;
    root->removeChild(image);
  }
}

TEST_F(Frames, AnImageThatTurnsAboutAnAxisShowsItsFront) {
  const krOS::TestFolder folder;
  krPicture::Picture picture{2, 2, false, false, {}, {}};
  picture.bytes = {0, 0, 255, 255, 0, 0, 0, 255, 0, 0, 0, 255, 0, 0, 0, 255};  // blue at top left
  ASSERT_TRUE(krPicture::save(folder.path(u"corner.png").asWChar(), picture));
  const Ref<krScene::ImageGeometry> image = new krScene::ImageGeometry;
  image->setImagePath(folder.path(u"corner.png"));
  image->setMatrix(krLinear::AffineMatrix().scale(2, 2, 2) * shift(12, 6));
  root->insertChild(image);
  for (int constraint = 0; constraint <= krScene::ImageGeometry::kTurnAboutY; ++constraint) {
    image->setOrientationConstraint(constraint);
    EXPECT_EQ(frame().at(110, 70), kBlue) << constraint;
  }
}

#ifdef KR_COUNTS_ONLY_NEW
TEST_F(Frames, AQuietFrameAllocatesNothing) {
  red->setProperty(Node::kSelected, true);
  viewer.SetTonemapParameters({});
  const auto allocations = [&] {
    for (int i = 0; i < 5; ++i) frame();
    host.events.clear();
    sAllocations = 0;
    viewer.step();
    return sAllocations;
  };
  PerformanceMonitor::instance().setForceAlwaysDraw(true);
  EXPECT_EQ(allocations(), 0);
  setBloom(0.5, 2);
  setAntiAliasing(1);
  viewer.setUseFade(true);
  EXPECT_EQ(allocations(), 0);
}
#endif

TEST(NativeRenderer, DrawsNothingBeforeItsStartAndAfterItsEnd) {
  const AutoPtr<NativeRenderer> renderer(new NativeRenderer(nullptr));
  EXPECT_FALSE(renderer->getCamera()->isOrthographic());
  for (int round = 0; round < 2; ++round) {
    EXPECT_FALSE(renderer->initialize(nullptr));
    renderer->setMPAALevel(3);
    renderer->setBloomParameters(1, 1, 4);
    renderer->setUseBloom(true);
    renderer->setWorldIndex(1);
    renderer->setUiWindow(0, 0, 4, 4);
    renderer->triggerRedraw();
    renderer->renderScene();
    EXPECT_FALSE(renderer->RenderFrame());
    EXPECT_EQ(renderer->getTileMargin(), 0);
    EXPECT_FALSE(renderer->copyRenderedBuffer(nullptr, kLowDynamicRange, {}, {}, kWriteAll));
    renderer->cleanup();
  }
}

}  // namespace
}  // namespace krViewing::stage
