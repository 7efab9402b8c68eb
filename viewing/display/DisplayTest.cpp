#include <gmock/gmock.h>

#include <cmath>

#include "support/application/TimeManager.h"
#include "viewing/display/Renderer.h"
#include "viewing/viewer/TestViewer.h"

namespace krViewing::stage {
namespace {

using krSupport::TimeManager;
using testing::ElementsAre;

// A host's display that dispatches and draws nothing.
struct Blind : Renderer {
  using Display::update;
  // clang-format off
  bool performOrbitorActiveOperations() override { return false; }
  const Orbitor::CameraParameters& getOrbitorParameters() const override { return camera; }
  void setOrbitorParameters(const Orbitor::CameraParameters&) override {}
  bool isOrbitorChangePending() const override { return false; }
  void setOrbitorChangePending(bool) override {}
  Ref<Intersector> createIntersector(int, double, double) override { return {}; }
  Ref<Intersector> createIntersector(int) override { return {}; }
  void setOverwriteCameraMatrices(bool, bool) override {}
  void setOverwriteCameraMatricesFromCurrent(float) override {}
  void setOverwriteCameraWorldToView(const ProjMatrix&, const ProjMatrix&) override {}
  void setOverwriteCameraProjection(const ProjMatrix&, const ProjMatrix&) override {}
  void setOverwriteCameraWorldToViewRightEye(const ProjMatrix&, const ProjMatrix&) override {}
  void setOverwriteCameraProjectionRightEye(const ProjMatrix&, const ProjMatrix&) override {}
  // clang-format on
  Orbitor::CameraParameters camera;
};

// Each frame is half a second later.
class Displays : public Settings {
 protected:
  Displays() {
    display.Display::initialize(&host);
    TimeManager::instance().setTimeMode(TimeManager::kFixedStep);
    TimeManager::instance().start(0, 0.5);
  }
  ~Displays() override { TimeManager::destruct(); }

  std::vector<int> frame() {
    host.events.clear();
    display.update();
    TimeManager::instance().setFrameTime(0);
    std::vector<int> types;
    for (const auto& event : host.events) types.push_back(event->type);
    return types;
  }

  Host host;
  Blind display;
};

TEST_F(Displays, BecomeIdleAfterMoreThanAQuietSecond) {
  using namespace krInput;
  for (int i = 0; i < 4; ++i) {
    EXPECT_FALSE(display.getIdleState()) << i;
    EXPECT_THAT(frame(), ElementsAre(kTime));
  }
  EXPECT_THAT(frame(), ElementsAre(kIdle, kTime));
  EXPECT_THAT(frame(), ElementsAre(kTime));

  const auto root = krScene::test::groupOf({});
  display.setScene(root.get());
  krScene::test::clean(*root);
  host.onEvent = [&](Event&) { root->setMatrix(shift(1)); };
  frame();
  host.onEvent = nullptr;
  EXPECT_THAT(frame(), ElementsAre(kActivity, kNotIdle, kTime));

  krSupport::PerformanceMonitor::instance().setIgnoreIdleMode(true);
  for (int i = 0; i < 6; ++i) EXPECT_THAT(frame(), ElementsAre(kTime));
  display.setExitRequest(true);
  EXPECT_THAT(frame(), ElementsAre());
}

TEST_F(Displays, CountTimeOnFromTheHostsValue) {
  std::vector<Ref<krInput::Event>> kept;
  host.onEvent = [&](krInput::Event& event) { kept.emplace_back(&event); };
  display.setFrameTimeValue(5);
  frame();
  frame();
  display.setFrameTimeValue(2);
  frame();
  ASSERT_EQ(kept.size(), 3u);
  EXPECT_THAT((std::vector{kept[0]->time, kept[1]->time, kept[2]->time}), ElementsAre(5, 5.5, 2));
}

TEST_F(Displays, RefuseToneMapsOutOfRange) {
  using Data = PhotographicTonemapData;
  const struct {
    float Data::*field;
    float good, bad;
  } cases[] = {{&Data::shutterSpeed, 1e-6f, 0},  {&Data::fNumber, 59, 60},
               {&Data::filmIso, 1, 10000},       {&Data::burnHighlights, 1, 1.1f},
               {&Data::gammaScale, 0.1f, 0.09f}, {&Data::crushBlacks, 0, -1},
               {&Data::saturation, 5, 5.1f},     {&Data::vignetting, 25, 26},
               {&Data::gamma, 4, NAN},           {&Data::whitePointTemperature, 100, 99}};
  for (const auto& [field, good, bad] : cases) {
    Data data;
    data.useWhitePointColor = false;
    data.whitePointColor[1] = 2;
    data.*field = good;
    EXPECT_TRUE(display.SetTonemapParameters(data)) << good;
    Data wrong = data;
    wrong.*field = bad;
    EXPECT_FALSE(display.SetTonemapParameters(wrong)) << bad;
    EXPECT_EQ(display.GetTonemapParameters(), data);
    data.useWhitePointColor = true;
    EXPECT_FALSE(data.IsValid());
  }
}

}  // namespace
}  // namespace krViewing::stage
