#include <gmock/gmock.h>
#include <unistd.h>

#include <climits>

#include "drawbridge/mirror/TestEdits.h"
#include "krOS/TestFolder.h"
#include "krPicture/Picture.h"
#include "scene/geometry/ImageGeometry.h"
#include "scene/geometry/LineGeometry.h"
#include "scene/geometry/PointGeometry.h"
#include "viewing/viewer/TestViewer.h"

namespace krViewing::stage {
namespace {

constexpr int kElements = 63;

class Snapshots : public Stage {
 protected:
  Snapshots() { snapper->getCamera()->assign(viewer.getCamera(0).get()); }

  bool snap(int width, int height, HdrFormat format = kLowDynamicRange) {
    snapper->createTileSets(width, height, 1, format);
    return snapper->snap(width, height, kElements, kColorAndAlphaMask, 0, false);
  }
  Picture copied(int width, int height, bool flip = false) {
    Picture picture{width, height, std::vector<unsigned char>(4 * width * height)};
    EXPECT_TRUE(snapper->copyRenderedBuffer(picture.bytes.data(), 4 * width, flip));
    return picture;
  }

  const Ref<Snapper> snapper = viewer.getSnapper();
  const krOS::TestFolder folder;
};

// The window is drawn in one piece, so any seam shows as a difference.
TEST_F(Snapshots, TilesGiveThePictureOfTheWindow) {
  constexpr int kWidth = 1060, kHeight = 540;  // three tiles by two, the last ones narrow
  for (int i = 0; i < 12; ++i) {
    const auto tile = square(i % 2 ? u"1 1 0" : u"0 1 1", 0, 0, 2.5, 0.2 * i);
    tile->setMatrix(krLinear::AffineMatrix().rotate(i, krLinear::Normal::zAxis) *
                    shift(2 * i - 2, i % 3 ? 6 : 0.5));
    tile->setVisibilityMask(1 + i % 2);
    root->insertChild(tile);
  }
  root->insertChild(square(u"1 1 1", 6.5, 1, 3, 3));
  const auto label = square(u"1 0 1", 500, 10, 40);
  label->setProperty(krScene::Node::kOverlay, true);
  // Runs two pixels beyond the first tile, into which it reaches by half its width.
  const Ref<krScene::LineGeometry> line = new krScene::LineGeometry;
  line->getGeometryData()->createMesh(std::array{7.637, 8.6, 0.0, 7.637, 11.9, 0.0}.data(), 2);
  line->getGeometryData()->addStripInfo(krSupport::StripInfo::kLineStrip, 0, 2);
  line->getGeometryData()->setLoadState(krSupport::GeometryData::kLoaded);
  line->setMaterial(new krSupport::ValueParameterGroup(u"stroke", u"", u"material"));
  line->getAppearance()->getMaterial()->forceParameter(u"lineWeight", krSupport::Parameter::kDouble,
                                                       u"9");
  root->insertChild(line);
  viewer.setOverlayRoot(krScene::test::groupOf({label}).get());
  viewer.setPositionAndSize(0, 0, kWidth, kHeight);
  viewer.getCamera(0)->setOrthographic(false);
  viewer.getCamera(0)->setVerticalFov(1.1);

  PhotographicTonemapData film;
  film.vignetting = 5;
  const std::pair<const char*, std::function<void()>> changes[] = {
      {"plain", [] {}},
      {"tone mapping", [&] { viewer.SetTonemapParameters(film); }},
      {"two viewports", [&] { viewer.setNumActiveViewports(2); }},
      {"bloom",
       [&] {
         viewer.setNumActiveViewports(1);
         viewer.getDisplayOptions()->forceParameterDouble(u"bloomEnable", 1);
         viewer.getDisplayOptions()->forceParameterDouble(u"bloomThreshold", 0.01);
       }},
      {"occlusion",
       [&] {
         viewer.getDisplayOptions()->forceParameterDouble(u"bloomEnable", 0);
         viewer.getSSAOProxy(0)->enable(true);
       }},
      {"a style", [&] { viewer.getStyleProxy(0)->setStyleType(krQVR::kStyleTech); }},
  };
  Picture before{kWidth, kHeight, std::vector<unsigned char>(4 * kWidth * kHeight)};
  for (const auto& [name, change] : changes) {
    change();
    const Picture window = frame();
    EXPECT_GT(window.countDifferent(before, 8), 2000) << name;
    snapper->getCamera()->assign(viewer.getCamera(0).get());
    ASSERT_TRUE(snap(kWidth, kHeight)) << name;
    // A tile's projection rounds otherwise, which tips a sample on an edge now and then.
    EXPECT_LT(copied(kWidth, kHeight).countDifferent(window, 8), 200) << name;
    before = window;
  }
}

TEST_F(Snapshots, APointBehindASheetIsHiddenInBothOfItsTiles) {
  root->insertChild(square(u"1 0 0", 12, 4, 3));
  const Ref<krScene::PointGeometry> point = new krScene::PointGeometry;
  point->setColor(0, 0, 1);
  point->setSize(6);
  root->insertChild(point);
  for (const double x : {13.58, 13.72}) {  // the second tile begins at 13.65
    point->setPosition({x, 5, -0.1});
    ASSERT_TRUE(snap(600, 450));
    EXPECT_EQ(copied(600, 450).count(kBlue), 0) << x;
  }
}

// The square ends just before the second tile, into which it glows.
TEST_F(Snapshots, TracedTilesShareTheirBloom) {
  constexpr int kWidth = 560, kHeight = 12;
  root->insertChild(square(u"1 1 1", 218, -8, 20));
  viewer.setPositionAndSize(0, 0, kWidth, kHeight);
  viewer.getDisplayOptions()->forceParameterDouble(u"bloomEnable", 1);
  viewer.getDisplayOptions()->forceParameterDouble(u"bloomThreshold", 0.01);
  viewer.setEnableRT(true);
  viewer.getSnapperBrixtelProxy()->setRTRefineImageMethod(krQVR::Refinement::kByLevels);
  viewer.getSnapperBrixtelProxy()->setRTRefineImageLevels(2);
  ASSERT_TRUE(snap(kWidth, kHeight));
  const Picture picture = copied(kWidth, kHeight);
  EXPECT_GT(picture.at(511, 6).red, 15);
  EXPECT_NEAR(picture.at(512, 6).red, picture.at(511, 6).red, 10);
}

TEST_F(Snapshots, ShowAsMuchOfTheirBackgroundTracedAsDrawn) {
  const Ref<krScene::Node> pane = square(u"0 0 0", 8, 2, 6, 0, u"TPF");
  pane->getBaseMaterial()->createParameter(u"transparencyColor", krSupport::Parameter::kDouble3,
                                           u"0.5 0.5 0.5");
  root->insertChild(pane);
  viewer.getSnapperBrixtelProxy()->setRTRefineImageMethod(krQVR::Refinement::kByLevels);
  viewer.getSnapperBrixtelProxy()->setRTRefineImageLevels(2);
  SnapperSettings settings;
  for (const bool isTraced : {false, true})
    for (const double alpha : {0.0, 0.5, 1.0}) {
      SCOPED_TRACE(testing::Message() << isTraced << ' ' << alpha);
      settings.setBackgroundColor(1, 1, 1, alpha);
      snapper->setSettings(settings);
      viewer.setEnableRT(isTraced);
      ASSERT_TRUE(snap(160, 120));
      const auto alphaAt = [&](int x) {
        return copied(160, 120).bytes[4 * (60 * 160 + x) + 3] / 255.0;
      };
      EXPECT_NEAR(alphaAt(150), alpha, 0.01);
      EXPECT_NEAR(alphaAt(110), (1 + alpha) / 2, 0.01) << "through the pane";
    }
}

// With a dome in the scene, glass shows the picture of the surroundings where the dome is open.
TEST_F(Snapshots, AndNewViewportsShowThroughGlassWhatTheWindowDoes) {
  const Ref<krScene::Node> pane = square(u"0 0 0", 8, 2, 6, 0, u"TPF");
  pane->getBaseMaterial()->createParameter(u"transparencyColor", krSupport::Parameter::kDouble3,
                                           u"0.5 0.5 0.5");
  root->insertChild(pane);
  const IString sky = folder.path(u"sky.hdr");
  ASSERT_TRUE(
      krPicture::save(sky.asWChar(), {8, 4, true, true, {}, std::vector<float>(8 * 4 * 4, 0.5f)}));
  const Ref light = new krSupport::ValueParameterGroup(u"sky", u"environment", u"lighting");
  light->createParameter(u"sourceImage", krSupport::Parameter::kString, sky);
  viewer.setEnvironmentLight(light);
  viewer.setUseBackgroundGeometry(true);
  viewer.setEnableRT(true);
  for (int i = 0; i < 3; ++i) frame();
  EXPECT_NEAR(frame().at(110, 60).red, 64, 2);
  ASSERT_TRUE(snap(160, 120));
  EXPECT_NEAR(copied(160, 120).at(110, 60).red, 64, 2);
  viewer.setNumActiveViewports(2);
  pane->setVisibilityMask(2);
  for (int i = 0; i < 3; ++i) frame();
  EXPECT_NEAR(frame().at(140, 60).red, 64, 2);
}

// A green pane before a red one, each over some of the page.
TEST_F(Snapshots, CutOutsLookOnTheirPageAsIfDrawnThere) {
  const std::tuple<double, double, const char16_t*> panes[] = {{8, 1, u"0.9 0.3 0.3"},
                                                               {10, 3, u"0.3 0.9 0.5"}};
  for (const auto& [x, z, color] : panes) {
    const Ref<krScene::Node> pane = square(u"0.2 0.3 0.1", x, 2, 5, z, u"TPF");
    pane->getBaseMaterial()->createParameter(u"transparencyColor", krSupport::Parameter::kDouble3,
                                             color);
    root->insertChild(pane);
  }
  viewer.getSnapperBrixtelProxy()->setRTRefineImageMethod(krQVR::Refinement::kByLevels);
  viewer.getSnapperBrixtelProxy()->setRTRefineImageLevels(2);
  const auto fileOn = [&](const std::array<double, 3>& page, double alpha) {
    SnapperSettings settings;
    settings.setBackgroundColor(page[0], page[1], page[2], alpha);
    snapper->setSettings(settings);
    krPicture::Picture file;
    EXPECT_TRUE(snap(160, 120) && snapper->save(folder.path(u"a.tif")) &&
                krPicture::load(folder.path(u"a.tif").asWChar(), file));
    return file.bytes;
  };
  PhotographicTonemapData film;
  for (const bool isTraced : {false, true})
    for (const bool hasCurve : {false, true})
      for (const std::array<double, 3>& page : {std::array{1.0, 1.0, 1.0}, {0.1, 0.1, 0.35}}) {
        SCOPED_TRACE(testing::Message() << isTraced << hasCurve << ' ' << page[0]);
        viewer.setEnableRT(isTraced);
        film.active = hasCurve;
        viewer.SetTonemapParameters(film);
        const auto expected = fileOn(page, 1), cutOut = fileOn(page, 0);
        ASSERT_EQ(cutOut.size(), expected.size());
        EXPECT_EQ(cutOut[3], 0);
        int worst = 0;
        for (std::size_t i = 0; i < cutOut.size(); ++i) {
          const double alpha = cutOut[i / 4 * 4 + 3] / 255.0;
          if (i % 4 < 3)  // the first pixel shows the page alone
            worst = std::max(worst, int(std::abs(alpha * cutOut[i] + (1 - alpha) * expected[i % 4] -
                                                 expected[i])));
        }
        EXPECT_LE(worst, 2);
      }
}

// The product mirrors the surroundings that belong to the photo, whether that is seen or not.
TEST_F(Snapshots, TracedLayersHoldAPhotoOnlyWhereTheyAskForIt) {
  const auto file = [&](const char16_t* name, const std::vector<std::uint8_t>& color) {
    EXPECT_TRUE(krPicture::save(folder.path(name).asWChar(), {1, 1, false, true, color, {}}));
    return folder.path(name);
  };
  const Ref material = new krSupport::ValueParameterGroup(u"photo", u"Background", u"material");
  for (const auto& [name, value] :
       {std::pair(u"backplateTexture", file(u"photo.png", {0, 0, 255, 255})),
        {u"sourceImage", file(u"sky.png", {0, 255, 0, 255})},
        {u"RayTracingMaterialHint", IString(u"BackplateMIC")}})
    material->createParameter(name, krSupport::Parameter::kString, value);
  material->forceParameterAffineMatrix(u"backplateUVMatrix",
                                       krLinear::AffineMatrix().scale(1 / 160.0, 1 / 120.0, 1));
  const Ref photo = new krScene::ImageGeometry;
  photo->setProperty(krScene::Node::kUnderlay, true);
  photo->setMatrix(krLinear::AffineMatrix().scale(80, 60, 1) * shift(80, 60));
  photo->setMaterial(material);
  const Ref<krScene::Node> mirror = square(u"0 0 0", 2, 2, 4, 1, u"TPF");
  mirror->getBaseMaterial()->createParameter(u"reflectSource", krSupport::Parameter::kString,
                                             u"value");
  root->insertChild(mirror);
  viewer.setBackplateRoot(krScene::test::groupOf({photo}).get());
  viewer.setEnableRT(true);
  viewer.getSnapperBrixtelProxy()->setRTRefineImageMethod(krQVR::Refinement::kByLevels);
  viewer.getSnapperBrixtelProxy()->setRTRefineImageLevels(2);
  SnapperSettings settings;
  settings.setBackgroundColor(1, 1, 1, 0);
  snapper->setSettings(settings);

  using enum NativeRenderer::DrawElement;
  const struct {
    int elements;
    bool hasPhoto, hasProduct;
  } layers[] = {{kDrawScene | kDrawEnvironment, false, true},
                {kDrawBackplate, true, false},
                {kDrawScene | kDrawEnvironment | kDrawBackplate, true, true}};
  for (const auto& layer : layers) {
    SCOPED_TRACE(layer.elements);
    snapper->createTileSets(160, 120, 1, kLowDynamicRange);
    ASSERT_TRUE(snapper->snap(160, 120, layer.elements, kColorAndAlphaMask, 0, false));
    const Picture picture = copied(160, 120);
    EXPECT_EQ(picture.at(150, 110), layer.hasPhoto ? kBlue : kBlack);
    EXPECT_EQ(picture.bytes[4 * 159 + 3], layer.hasPhoto ? 255 : 0);
    EXPECT_EQ(picture.at(40, 40), layer.hasProduct ? kGreen : kBlue);
  }
  viewer.setBackplateRoot(nullptr);
  ASSERT_TRUE(snap(160, 120));
  EXPECT_EQ(copied(160, 120).bytes[4 * 159 + 3], 0);
}

// From a window of 160 x 120 that shows 16 x 12.
TEST_F(Snapshots, OfAnotherShapeKeepLabelsAtTheirPartsAndPartsInTheirPhoto) {
  const auto label = square(u"1 0 1", 80, 80, 10);  // at the upper right corner of the green square
  label->setProperty(krScene::Node::kOverlay, true);
  viewer.setOverlayRoot(krScene::test::groupOf({label}).get());
  const auto photo = square(u"0 0 1", 40, 40, 20);  // a spot of it, where the red square ends
  photo->setProperty(krScene::Node::kUnderlay, true);
  for (const bool hasPhoto : {false, true}) {
    viewer.setBackplateRoot(hasPhoto ? krScene::test::groupOf({photo}).get() : nullptr);
    red->setIsVisible(!hasPhoto);
    frame();
    for (const auto& [width, height] : {std::pair(320, 120), {160, 240}, {80, 60}, {700, 525}}) {
      SCOPED_TRACE(testing::Message() << hasPhoto << ": " << width << " x " << height);
      ASSERT_TRUE(snap(width, height));
      // A photo ends with the window: a wider picture shows less of its height.
      const double scale = hasPhoto ? std::max(width / 160.0, height / 120.0) : height / 120.0;
      const Picture picture = copied(width, height);
      const auto at = [&](double x, double y) {  // in pixels of the window
        return picture.at(int((x - 80) * scale + width / 2.0),
                          int((y - 60) * scale + height / 2.0));
      };
      EXPECT_EQ(at(78.5, 78.5), kGreen);
      EXPECT_EQ(at(81.5, 81.5), (Rgb{255, 0, 255}));
      EXPECT_EQ(at(78.5, 81.5), kBlack);
      EXPECT_EQ(at(81.5, 78.5), kBlack);
      EXPECT_EQ(at(41.5, 58.5), hasPhoto ? kBlue : kRed);
      EXPECT_EQ(at(41.5, 61.5), kBlack);
    }
  }
  EXPECT_NEAR(snapper->getCamera()->getWindowHeight(), 12, 1e-9);

  // Of two viewports the left one shows x from 4 to 12 in 80 columns; a picture half as wide
  // has 40.
  viewer.setBackplateRoot(nullptr);
  red->setIsVisible(true);
  viewer.setNumActiveViewports(2);
  label->setMatrix(shift(40, 80));
  frame();
  ASSERT_TRUE(snap(80, 120));
  EXPECT_EQ(copied(80, 120).at(18, 78), kGreen);
  EXPECT_EQ(copied(80, 120).at(21, 82), (Rgb{255, 0, 255}));
  EXPECT_EQ(copied(80, 120).at(18, 82), kBlack);

  // Also in tiles; one twice as wide has room beside each viewport's labels for the neighbour's.
  for (const int scale : {1, 6}) {
    ASSERT_TRUE(snap(320 * scale, 120 * scale));
    const Picture wide = copied(320 * scale, 120 * scale);
    label->setMatrix(shift(90, 80));
    frame();
    ASSERT_TRUE(snap(320 * scale, 120 * scale));
    const Picture moved = copied(320 * scale, 120 * scale);
    label->setMatrix(shift(40, 80));
    frame();
    EXPECT_EQ(wide.at(85 * scale, 85 * scale), (Rgb{255, 0, 255}));
    EXPECT_EQ(moved.at(215 * scale, 85 * scale), (Rgb{255, 0, 255}));
    EXPECT_EQ(wide.count({255, 0, 255}), 100 * scale * scale);
    EXPECT_EQ(moved.count({255, 0, 255}), 100 * scale * scale);
  }
}

// Unlike a photo it has no sides.
TEST_F(Snapshots, OfAnotherShapeShowASkyAsAWindowOfThatShapeDoes) {
  krPicture::Picture sky{64, 32, true, true, {}, {}};
  for (int i = 0; i < 64 * 32; ++i)
    for (const float c : {i / 64 / 32.0f, i % 64 / 64.0f, 0.2f, 1.0f}) sky.floats.push_back(c);
  const IString file = folder.path(u"sky.hdr");
  ASSERT_TRUE(krPicture::save(file.asWChar(), sky));
  const Ref material = new krSupport::ValueParameterGroup(u"sky", u"Background", u"material");
  for (const auto& [name, value] : {std::pair(u"backplateMapping", IString(u"latLong")),
                                    {u"backplateTexture", file},
                                    {u"RayTracingMaterialHint", u"BackplateMIC"}})
    material->createParameter(name, krSupport::Parameter::kString, value);
  const auto uvMatrix =
      material->createParameter(u"backplateUVMatrix", krSupport::Parameter::kAffineMatrix, u"");
  const Ref image = new krScene::ImageGeometry;
  image->setProperty(krScene::Node::kUnderlay, true);
  image->setMaterial(material);
  viewer.setBackplateRoot(krScene::test::groupOf({image}).get());
  Camera& camera = *viewer.getCamera(0);
  camera.setOrthographic(false);
  camera.setVerticalFov(1);
  camera.setView({8, -9, 6}, {8, 6, 2}, {0, 0, 1});
  viewer.getSnapperBrixtelProxy()->setRTRefineImageMethod(krQVR::Refinement::kByLevels);
  viewer.getSnapperBrixtelProxy()->setRTRefineImageLevels(2);

  const auto snapFrom = [&](int windowWidth, int windowHeight) {
    image->setMatrix(krLinear::AffineMatrix()
                         .translate(windowWidth / 2.0, windowHeight / 2.0, 0)
                         .scale(windowWidth / 2.0, windowHeight / 2.0, 1));
    uvMatrix->setValueAsAffineMatrix(
        krLinear::AffineMatrix().scale(1.0 / windowWidth, 1.0 / windowHeight, 1));
    material->dirtyOwners();
    viewer.setPositionAndSize(0, 0, windowWidth, windowHeight);
    frame();
    snapper->getCamera()->assign(&camera);
    EXPECT_TRUE(snap(300, 120));
    return copied(300, 120);
  };
  for (const bool isTraced : {false, true}) {
    viewer.setEnableRT(isTraced);
    const Picture expected = snapFrom(300, 120);
    EXPECT_NE(expected.at(2, 60), expected.at(297, 60));
    for (const auto& [width, height] : {std::pair(160, 120), {90, 120}, {300, 60}})
      EXPECT_LT(snapFrom(width, height).countDifferent(expected, 8), 200)
          << isTraced << ' ' << width << " x " << height;
  }
}

TEST_F(Snapshots, ShowTheLevelsThatTheirOwnViewAsksFor) {
  auto& monitor = krSupport::PerformanceMonitor::instance();
  const auto levels = krDrawBridge::test::makeLevels(3);  // up to 0.75 wide
  levels->setMaterial(red->getBaseMaterial());
  levels->setMatrix(krLinear::AffineMatrix(8) * shift(20, 0));  // beside the window's view
  root->insertChild(levels);
  const auto pixelsShown = [&] {
    snapper->getCamera()->setView({28, 6, 10}, {28, 6, 0}, {0, 1, 0});
    EXPECT_TRUE(snap(160, 120));
    return 160 * 120 - copied(160, 120).count(kBlack);
  };
  viewer.getSnapperBrixtelProxy()->setRTRefineImageMethod(krQVR::Refinement::kByLevels);
  viewer.getSnapperBrixtelProxy()->setRTRefineImageLevels(1);

  monitor.setQualityMode(krSupport::PerformanceMonitor::kFixedQuality);
  monitor.setQualityLevel(0);
  for (const char* round : {"first", "again"}) {
    for (int i = 0; i < 2; ++i) frame();
    EXPECT_NEAR(pixelsShown(), 20 * 20, 40) << round;
    viewer.setEnableRT(true);
    for (int i = 0; i < 2; ++i) frame();
    EXPECT_NEAR(pixelsShown(), 60 * 60, 120) << round;
    viewer.setEnableRT(false);
  }
  monitor.setQualityMode(krSupport::PerformanceMonitor::kFullQuality);
  EXPECT_NEAR(pixelsShown(), 60 * 60, 120);
}

TEST_F(Snapshots, AreFalseWhileAnotherViewerShowsTheScene) {
  frame();
  {
    Host otherHost;
    Viewer other;
    setUp(other, otherHost, krScene::test::groupOf({square(u"0 0 1", 2, 2, 4)}).get());
    static_cast<Display&>(other).realize();
    EXPECT_EQ(frameOf(other).at(30, 30), kBlue);
    EXPECT_FALSE(snap(160, 120));
  }
  ASSERT_TRUE(snap(160, 120));
  EXPECT_EQ(copied(160, 120).at(30, 30), kRed);
}

TEST_F(Snapshots, EachFormatHoldsThePicture) {
  const struct {
    const char16_t *name, *written;
    HdrFormat pixels;
  } cases[] = {{u"a.JPG", u"a.JPG", kLowDynamicRange},
               {u"a.tiff", u"a.tiff", kLowDynamicRange},
               {u"a.bmp", u"a.bmp", kLowDynamicRange},
               {u"a_b.tif_hdr", u"a_b.tif", kFloatChannels},
               {u"a.hdr", u"a.hdr", kSharedExponent}};
  for (const auto& [name, written, pixels] : cases) {
    SCOPED_TRACE(IString(name).asUTF8());
    ASSERT_TRUE(snap(800, 600, pixels));
    ASSERT_TRUE(snapper->save(folder.path(name)));
    krPicture::Picture file;
    ASSERT_TRUE(krPicture::load(folder.path(written).asWChar(), file));
    ASSERT_EQ(file.width, 800);
    const auto value = [&](int x, int yFromBottom, int channel) {
      const int at = 4 * ((599 - yFromBottom) * 800 + x) + channel;
      return file.isFloat ? file.floats[at] : file.bytes[at] / 255.0;
    };
    EXPECT_NEAR(value(150, 150, 0), 1, 0.02);
    EXPECT_NEAR(value(150, 150, 2), 0, 0.02);
    EXPECT_NEAR(value(350, 350, 1), 1, 0.02);
    EXPECT_NEAR(value(150, 450, 0), 0, 0.02);
    EXPECT_FALSE(snapper->save(folder.path(name))) << "the layers are gone";
  }
}

TEST_F(Snapshots, LayersAreFilledInPassesAndNamed) {
  const Ref<krSupport::Progress> progress = new krSupport::Progress;
  snapper->setProgress(*progress);
  SnapperSettings settings;
  settings.setBackgroundColor(0, 0, 1, 1);
  snapper->setSettings(settings);
  snapper->createTileSets(640, 480, 2, kLowDynamicRange);
  ASSERT_TRUE(snapper->snap(640, 480, kElements, kColorAndAlphaMask, 0, false));
  ASSERT_TRUE(snapper->snap(640, 480, kElements, kColorMask, 1, false));
  EXPECT_EQ(progress->getProgress(), 0.75);
  settings.setBackgroundColor(0, 0, 0, 0);
  snapper->setSettings(settings);
  viewer.getDisplayOptions()->forceParameterDouble(u"bloomEnable", 1);  // other margins
  ASSERT_TRUE(snapper->snap(640, 480, kElements, kAlphaMask, 1, false));
  EXPECT_EQ(progress->getProgress(), 1);

  const Picture flipped = copied(640, 480, true);
  EXPECT_EQ(flipped.at(120, 479 - 120), kRed);
  EXPECT_EQ(flipped.bytes[4 * (120 * 640 + 120) + 3], 255);
  EXPECT_EQ(flipped.at(639, 0), kBlue);
  EXPECT_EQ(flipped.bytes.back(), 0);

  snapper->setLayerName(1, u"product");
  snapper->setLayerName(2, u"none");
  ASSERT_TRUE(snapper->save(folder.path(u"a.psd")));
  EXPECT_THAT(krOS::readFile(folder.path(u"a.psd")), testing::HasSubstr("product"));

  progress->setIsCancelled();
  EXPECT_FALSE(snap(640, 480));
}

TEST_F(Snapshots, OfColoursAloneAreNotClear) {
  SnapperSettings settings;
  for (const double alpha : {1.0, 0.0})
    for (const char16_t* name : {u"a.tif", u"a.jpg"}) {
      settings.setBackgroundColor(1, 1, 1, alpha);
      snapper->setSettings(settings);
      snapper->createTileSets(160, 120, 1, kLowDynamicRange);
      for (const int elements : {0, int(kElements)})  // as in a film that begins with nothing
        ASSERT_TRUE(snapper->snap(160, 120, elements, kColorMask, 0, false));
      ASSERT_TRUE(snapper->save(folder.path(name)));
      krPicture::Picture picture;
      ASSERT_TRUE(krPicture::load(folder.path(name).asWChar(), picture));
      const unsigned char* pixel = &picture.bytes[4 * (80 * 160 + 40)];  // of the red square
      EXPECT_GT(pixel[0], 250);
      EXPECT_LT(pixel[1], 5);
      EXPECT_EQ(pixel[3], 255);
    }
}

TEST_F(Snapshots, OfOneColourHoldThatColour) {
  SnapperSettings settings;
  settings.setBackgroundColor(1, 1, 1, 1);
  snapper->setSettings(settings);
  for (const auto& [name, written, format] :
       {std::tuple(u"a.tif", u"a.tif", kLowDynamicRange), {u"b.tif_hdr", u"b.tif", kFloatChannels}})
    for (const ColorMask mask : {kRedMask, kGreenMask, kBlueMask}) {
      snapper->createTileSets(8, 8, 1, format);
      ASSERT_TRUE(snapper->snap(8, 8, 0, mask, 0, false));
      ASSERT_TRUE(snapper->save(folder.path(name)));
      krPicture::Picture file;
      ASSERT_TRUE(krPicture::load(folder.path(written).asWChar(), file));
      int lit = 0;
      for (int i = 0; i < 3; ++i)
        if (file.isFloat ? file.floats[i] > 0.5f : file.bytes[i] > 127) lit |= 1 << i;
      EXPECT_EQ(lit, mask) << "as floats: " << file.isFloat;
    }
}

TEST_F(Snapshots, FilesTellTheirDensity) {
  SnapperSettings settings;
  settings.setDensity(kPerCentimetre, 118);
  snapper->setSettings(settings);
  ASSERT_TRUE(snap(8, 8) && snapper->save(folder.path(u"a.jpeg")));
  EXPECT_EQ(krOS::readFile(folder.path(u"a.jpeg")).substr(13, 3), std::string("\2\0\x76", 3));
  snapper->setSettings({});
  ASSERT_TRUE(snap(8, 8) && snapper->save(folder.path(u"a.bmp")));
  EXPECT_EQ(krOS::readFile(folder.path(u"a.bmp")).substr(38, 2), "\x12\x0B");  // 2834 a metre
}

TEST_F(Snapshots, BadRequestsAreFalse) {
  for (const auto& [width, height] :
       {std::pair(0, 9), {9, -1}, {INT_MAX, INT_MAX}, {1 << 20, 1 << 20}}) {
    EXPECT_FALSE(snap(width, height)) << width;
    snapper->createTileSets(9, 9, 1, kLowDynamicRange);
    EXPECT_FALSE(snapper->snap(width, height, kElements, kColorMask, 0, false)) << width;
  }
  for (const int layer : {-1, 1}) EXPECT_FALSE(snapper->snap(9, 9, 1, kColorMask, layer, false));
  for (const char16_t* name : {u"a.png", u"a.hdr", u"a.tif_hdr", u"missing/a.jpg"})
    EXPECT_FALSE(snap(9, 9) && snapper->save(folder.path(name)));
  EXPECT_FALSE(snap(9, 9, kSharedExponent) && snapper->save(folder.path(u"a.jpg")));

  unsigned char buffer[4 * 9 * 9];
  ASSERT_TRUE(snap(9, 9));
  EXPECT_FALSE(snapper->copyRenderedBuffer(buffer, 4 * 8, false));
  snapper->createTileSets(9, 9, 1, kLowDynamicRange);
  EXPECT_FALSE(snapper->copyRenderedBuffer(buffer, 4 * 9, false)) << "nothing snapped yet";
  ASSERT_TRUE(snap(9, 9));
  EXPECT_FALSE(snapper->snap(99, 9, kElements, kAlphaMask, 0, false)) << "other tiles";
  EXPECT_FALSE(snapper->copyRenderedBuffer(buffer, 4 * 9, false));

  viewer.setNumActiveViewports(5);
  EXPECT_TRUE(snap(3, 3)) << "fewer columns than viewports";
  viewer.cleanup();
  EXPECT_FALSE(snap(9, 9) || snapper->getCamera());
}

TEST_F(Snapshots, AFullDiskIsFalse) {
  for (const char16_t* suffix : {u".jpg", u".tif", u".bmp", u".psd", u".hdr", u".tif_hdr"}) {
    const bool isFloat = IString(suffix) == u".tif_hdr";
    ASSERT_TRUE(snap(160, 120, isFloat ? kFloatChannels : HdrFormat(IString(suffix) == u".hdr")));
    const krOS::SizeLimit limit(100);
    EXPECT_FALSE(snapper->save(folder.path(IString(u"full") + suffix))) << IString(suffix).asUTF8();
  }
}

TEST_F(Snapshots, TheWindowIsSavedOnceAsItIsShown) {
  auto& monitor = krSupport::PerformanceMonitor::instance();
  monitor.setQualityMode(krSupport::PerformanceMonitor::kFixedQuality);
  monitor.setLockMode_AntiAliasQualityLevel(4);
  viewer.setNumActiveViewports(2);
  red->setMatrix(shift(3, 1).rotateZ(0.3));  // so that its edges are smoothed
  for (const bool fades : {false, true}) {
    viewer.setUseFade(fades);
    viewer.setFadeFactor(0.5);
    frame();
    green->setMatrix(shift(fades, 2));
    const IString path = folder.path(u"window.tif");
    snapper->saveViewport(path);
    const Picture shown = frame();
    red->setIsVisible(fades);
    frame();
    krPicture::Picture file;
    ASSERT_TRUE(krPicture::load(path.asWChar(), file));
    for (std::size_t i = 0; i < file.bytes.size(); i += 4)
      std::swap(file.bytes[i], file.bytes[i + 2]);
    EXPECT_EQ(shown.countDifferent({160, 120, file.bytes}), 0) << fades;
  }
}

// Loses its device in the first tries.
struct Unlucky : Snapper {
  void saveViewport(const IString&) override {}
  bool beginSnap() override { return ++tries; }
  void beginViewport(int) override { done = false; }
  bool tileDone() override { return done; }
  bool snapTile() override {
    if (tries <= losses) setNeedRedo();
    return done = tries > losses;
  }
  void endViewport() override {}
  bool endSnap() override { return true; }

  int losses = 0, tries = 0;
  bool done = false;
};

TEST(Snapper, TriesThreeTimesWhenTheDeviceIsRestored) {
  for (const int losses : {2, 3}) {
    Unlucky snapper;
    snapper.losses = losses;
    snapper.createTileSets(9, 9, 2, kLowDynamicRange);
    EXPECT_EQ(snapper.snap(9, 9, 1, kColorMask, 1, false), losses == 2);
    EXPECT_EQ(snapper.tries, 3);
    EXPECT_EQ(int(snapper.exchangeLayers({}).tileSets.size()), losses == 2 ? 2 : 0);
  }
}

}  // namespace
}  // namespace krViewing::stage
