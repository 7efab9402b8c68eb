#include <fstream>

#include "krPicture/Picture.h"
#include "viewing/adapter/TestNavigation.h"
#include "viewing/hud/OrbitorRenderer.h"
#include "viewing/hud/TextureNames.h"
#include "viewing/hud/WidgetResources.h"
#include "viewing/orbitor/hud/PivotBall.h"

namespace krViewing::stage {
namespace {

using Orbitor::Box2;
using Orbitor::StringID;
using Orbitor::TextureID;
using Mode = Orbitor::Renderer::RenderMode;
using State = Orbitor::Renderer::RenderState;

// After a frame the window's targets are still set, so a test may draw on.
struct Hud : Navigation {
  Orbitor::Renderer& renderer = *host.getViewManager()->GetRenderer();
  const Box2 window{{280, 240}, {280, 240}};

  bool begin(const Box2& viewport) { return renderer.BeginRender(viewport, {}, Mode::Overlay); }
  bool drawBox(const Box2& box, State state, bool clockwise = true) {
    float corners[12];
    box.ToArray(corners, 0);
    if (!clockwise) std::swap_ranges(corners, corners + 3, corners + 6);
    const Orbitor::Renderer::MaterialParams red{.green = 0, .blue = 0, .renderState = state};
    return renderer.RenderGeometry(4, corners, nullptr, &red);
  }
};

TEST_F(Hud, APassMayOverhangTheWindowButNotExceedIt) {
  EXPECT_FALSE(drawBox(window, State::Solid) || renderer.EndRender());
  EXPECT_FALSE(begin({{9, 9}, {0.5, 9}}) || begin({{300, 9}, {290, 9}}));

  ASSERT_TRUE(begin({{20, 460}, {30, 40}}));  // 10 pixels to the left, 20 above
  EXPECT_FALSE(begin(window));
  drawBox({{25, 35}, {5, 5}}, State::Solid);
  EXPECT_TRUE(renderer.EndRender());
  const Picture picture = pictureOf(viewer);
  EXPECT_EQ(std::pair(picture.at(10, 450), picture.at(19, 459)), std::pair(kRed, kRed));
  EXPECT_EQ(std::pair(picture.at(9, 450), picture.at(19, 460)), std::pair(kBlack, kBlack));
}

TEST_F(Hud, OnlyQuadsThatFaceTheEyeAreDrawnButAFlatOneIsALine) {
  const struct {
    State state;
    bool clockwise;
    double halfHeight;
    bool edge, middle;
  } cases[] = {
      {State::Solid, true, 5, true, true},          {State::Solid, false, 5, false, false},
      {State::TwoSidedOnTop, false, 5, true, true}, {State::WireOnTop, true, 5, true, false},
      {State::WireOnTop, false, 5, false, false},   {State::WireOnTop, true, 0, true, true}};
  for (const auto& c : cases) {
    step();
    begin(window);
    EXPECT_TRUE(drawBox({{20.5, 20.5}, {5, c.halfHeight}}, c.state, c.clockwise));
    renderer.EndRender();
    const Picture picture = pictureOf(viewer);
    EXPECT_EQ(picture.at(20, 20 + c.halfHeight).red > 0, c.edge) << &c - cases;
    EXPECT_EQ(picture.at(20, 20).red > 0, c.middle) << &c - cases;
  }
}

TEST_F(Hud, ThePivotBallIsGreenAndItsRingsShowThroughTheModel) {
  const auto middle = [&](const krLinear::Point& pivot) {
    viewer.getCamera(0)->setView({9, 0, 0}, {0, 0, 0}, {0, 0, 1});
    viewer.setPointOfInterest(pivot);
    step();
    host.setCoiVisibility(true);
    const Picture picture = frameOf(viewer);
    return std::pair(picture.at(280, 240), picture.at(282, 238));
  };
  EXPECT_EQ(middle({2, 0, 0}).second, kGreen);
  const auto [onRing, beside] = middle({0, 0, 0});
  EXPECT_TRUE(onRing.green > 0 && onRing.red < 255) << onRing;
  EXPECT_EQ(beside, kRed);
}

TEST_F(Hud, AThumbnailShowsItsCameraUprightAndLeavesTheHostsSnapshotAlone) {
  Snapper& snapper = *viewer.getSnapper();
  snapper.getCamera()->assign(viewer.getCamera(0).get());
  snapper.createTileSets(8, 8, 1, kLowDynamicRange);
  ASSERT_TRUE(snapper.snap(8, 8, 1, kColorAndAlphaMask, 0, false));
  snapper.setNumActiveViewports(2);
  step();

  Orbitor::CameraParameters camera = host.camera();
  camera.position = {6, 0, 6};
  camera.up = {0, 0, 1};
  camera.projection = Orbitor::CameraParameters::Orthographic;
  camera.orthoHeight = 4;
  EXPECT_FALSE(renderer.CreateThumbnail(0, 40, camera));
  Orbitor::DynamicIcon2D* icon = renderer.CreateThumbnail(40, 40, camera);
  ASSERT_TRUE(icon && begin(window));
  EXPECT_FALSE(renderer.CreateThumbnail(40, 40, camera));
  icon->SetPosition({20.4, 20.4});
  icon->SetOpacity(0);
  EXPECT_FALSE(renderer.RenderDynamicIcon2D(icon));
  icon->SetOpacity(1);
  EXPECT_TRUE(renderer.RenderDynamicIcon2D(icon));
  renderer.EndRender();
  const Picture picture = pictureOf(viewer);
  EXPECT_EQ(std::pair(picture.at(10, 30), picture.at(29, 10)), std::pair(kBlue, kRed));
  EXPECT_EQ(picture.at(1, 1), (Rgb{255, 255, 255}));
  EXPECT_TRUE(renderer.DestroyDynamicIcon(icon) && !icon);

  unsigned char pixels[8 * 8 * 4];
  EXPECT_TRUE(snapper.copyRenderedBuffer(pixels, 8 * 4, false) &&
              snapper.getSettings().getSwizzle());
  EXPECT_EQ(snapper.getCamera()->getPosition().x, -5);
  EXPECT_EQ(snapper.getNumActiveViewports(), 2);
}

TEST_F(Hud, AThumbnailShowsItsCameraAlsoInASplitView) {
  viewer.setNumActiveViewports(2);
  step();
  Orbitor::CameraParameters camera = host.camera();
  camera.position = {6, 0, 0};
  camera.up = {0, 0, 1};
  camera.projection = Orbitor::CameraParameters::Orthographic;
  camera.orthoHeight = 1;
  Orbitor::DynamicIcon2D* icon = renderer.CreateThumbnail(40, 40, camera);
  ASSERT_TRUE(icon && begin(window));
  icon->SetPosition({20, 20});
  renderer.RenderDynamicIcon2D(icon);
  renderer.EndRender();
  const Picture picture = pictureOf(viewer);
  EXPECT_EQ(std::pair(picture.at(5, 20), picture.at(35, 20)), std::pair(kRed, kRed));
  renderer.DestroyDynamicIcon(icon);
}

TEST_F(Hud, TextsComeFromTheirFileAndFitTheirFrames) {
  EXPECT_EQ(renderer.GetString(StringID{50}), u"Orbit");
  EXPECT_EQ(renderer.GetString(StringID{101}), u"");
  const auto sizeOf = [&](Orbitor::DynamicIcon2D* icon) {
    const std::pair size(icon->GetWidth(), icon->GetHeight());
    renderer.DestroyDynamicIcon(icon);
    return size;
  };
  EXPECT_EQ(sizeOf(renderer.CreateTooltip(u"Pan")), std::pair(134.0, 30.0));
  EXPECT_EQ(sizeOf(renderer.CreateTextIcon(u"A name too long for a tile", 10, 64, 16)),
            std::pair(64.0, 16.0));
}

TEST(WidgetResources, TheBuildDrawsEveryPictureThatTheViewerShows) {
  useBuiltResources();
  for (int id = 0; id <= int(kTextureCount); ++id) {
    const bool isWelcome = id >= 77 && id <= 88;
    const bool unused = isWelcome || std::set{150, 151, 162, 184, 185, 188}.contains(id);
    EXPECT_EQ(loadWidgetPicture(TextureID{id}).has_value(), !unused) << id;
  }
}

TEST(WidgetResources, AHostsOwnFilesMayLackLevelsOrBeDamaged) {
  const std::filesystem::path folder = testing::TempDir() + "widgets" + std::to_string(getpid());
  std::filesystem::create_directories(folder / "Orbitor/Textures");
  const auto save = [&](int levelWidth, int width, std::vector<std::uint8_t> bytes) {
    bytes.resize(4 * width * width);
    krPicture::save((folder / textureFileName(TextureID{9}, levelWidth)).u16string().c_str(),
                    {width, width, false, false, bytes, {}});
  };
  save(0, 4, {200, 100, 0, 255});
  save(1, 1, {1, 2, 3, 4});
  std::ofstream(folder / textureFileName(TextureID{0})) << "no picture";
  std::ofstream(folder / "Orbitor/OrbitorRes.txt") << "7\n-1 a\n99999999999 b\n3 Öl\\nzwei\r\n";
  auto& settings = krSupport::ApplicationSettings::instance();
  settings.prependDirectoryToSearchPath(krSupport::kResourceSearchPath, folder.u16string().c_str());

  const std::vector<krPicture::Picture> levels = loadWidgetLevels(TextureID{9});
  ASSERT_EQ(levels.size(), 3u);
  EXPECT_THAT(std::span(levels[1].bytes).first(4), testing::ElementsAre(200, 100, 0, 64));
  EXPECT_THAT(levels[2].bytes, testing::ElementsAre(1, 2, 3, 4));
  EXPECT_TRUE(loadWidgetLevels(TextureID{0}).empty());
  EXPECT_EQ(loadWidgetTexts(), (std::map<StringID, std::u16string>{{StringID{3}, u"Öl\nzwei"}}));
  settings.clearSearchPath(krSupport::kResourceSearchPath);
  std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace krViewing::stage
