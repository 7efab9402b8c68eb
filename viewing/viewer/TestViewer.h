#pragma once

// For tests: a small viewer that is stepped by hand, above flat shapes in plain colours.

#include <filesystem>
#include <functional>
#include <ostream>
#include <vector>

#include "drawbridge/mirror/TestMirror.h"
#include "krWindow/Window.h"
#include "support/application/ApplicationSettings.h"
#include "support/application/PerformanceMonitor.h"
#include "viewing/viewer/Viewer.h"

namespace krViewing::stage {

using krDrawBridge::test::addSquare;
using krDrawBridge::test::makeSquare;
using krScene::test::Ref;
using krScene::test::shift;
using krString::IString;

struct Rgb {
  int red, green, blue;
  bool operator==(const Rgb&) const = default;
  friend std::ostream& operator<<(std::ostream& out, const Rgb& c) {
    return out << c.red << " " << c.green << " " << c.blue;
  }
};
constexpr Rgb kBlack{0, 0, 0}, kRed{255, 0, 0}, kGreen{0, 255, 0}, kBlue{0, 0, 255};

// Blue, green, red and alpha, the top row first.
struct Picture {
  int width = 0, height = 0;
  std::vector<unsigned char> bytes;

  Rgb at(int x, int yFromBottom) const {
    const unsigned char* pixel = &bytes.at(4 * (std::size_t(height - 1 - yFromBottom) * width + x));
    return {pixel[2], pixel[1], pixel[0]};
  }
  int count(const Rgb& color) const {
    int n = 0;
    for (int i = 0; i < width * height; ++i) n += at(i % width, i / width) == color;
    return n;
  }
  int countDifferent(const Picture& other, int tolerance = 0) const {  // channels
    int n = 0;
    for (std::size_t i = 0; i < bytes.size(); ++i)
      n += std::abs(bytes[i] - other.bytes.at(i)) > tolerance;
    return n;
  }
};

inline Ref<krScene::MeshGeometry> square(const IString& rgb, double x, double y, double size,
                                         double z = 0, const IString& shading = u"Unlit_DC") {
  const auto material = new krSupport::ValueParameterGroup(u"paint", shading, u"material");
  material->createParameter(u"diffuseColor", krSupport::Parameter::kDouble3, rgb);
  const Ref<krScene::MeshGeometry> mesh = makeSquare(size, z);
  mesh->setMaterial(material);
  mesh->setMatrix(shift(x, y));
  return mesh;
}

// Notes the events, and calls `onEvent` with each.
struct Host : krInput::EventDispatcher {
  void dispatch(krInput::Event& event) override {
    events.emplace_back(&event);
    if (onEvent) onEvent(event);
  }
  int count(krInput::EventType type) const {
    return std::ranges::count(events, type, [](const auto& event) { return event->type; });
  }

  std::vector<Ref<krInput::Event>> events;
  std::function<void(krInput::Event&)> onEvent;
};

// 160 x 120 pixels that show x from 0 to 16 and y from 0 to 12, from z = 10, without tone mapping.
inline void setUp(Viewer& viewer, Host& host, krScene::Node* scene) {
  Display::setBackgroundColor(0, 0, 0, 1);
  viewer.initialize(&host);
  viewer.setPositionAndSize(0, 0, 160, 120);
  viewer.setScene(scene);
  PhotographicTonemapData plain;
  plain.active = false;
  viewer.SetTonemapParameters(plain);
  Camera& camera = *viewer.getCamera(0);
  camera.setOrthographic(true);
  camera.setOrthoWindow(0, 0, 16, 12);
  camera.setView({8, 6, 10}, {8, 6, 0}, {0, 1, 0});
  camera.setNearFarClip(1, 100);
}

inline ASwapChain* swapChainOf(Viewer& viewer) {
  return queryAs<ASwapChain>(
      static_cast<NativeRenderer*>(viewer.getImplementation())->getColorBuffer());
}

inline Picture pictureOf(Viewer& viewer) {
  const ATarget* target = swapChainOf(viewer);
  if (!target) return {};
  Picture picture{target->Width(), target->Height(), {}};
  picture.bytes.resize(4 * picture.width * picture.height);
  static_cast<NativeRenderer*>(viewer.getImplementation())
      ->copyRenderedBuffer(picture.bytes.data(), kLowDynamicRange, {0, 0},
                           {picture.width, picture.height}, kWriteAll);
  return picture;
}

inline Picture frameOf(Viewer& viewer) {
  viewer.setActivityStatus(true);  // so that the step doesn't sleep
  viewer.step();
  return pictureOf(viewer);
}

inline int threadCount() {
  return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
}

// The process's settings are as before afterwards, and no window lies on a screen.
class Settings : public testing::Test {
 protected:
  Settings() { krWindow::useDisplay(false); }
  ~Settings() override {
    Display::resetBackgroundColor();
    krSupport::PerformanceMonitor::destruct();
    krSupport::ApplicationSettings::instance().setReleaseAllMemory(true);
  }
};

// A realized viewer with a red square from (2, 2) to (6, 6), and a green one above it from (5, 5)
// to (8, 8).
class Stage : public Settings {
 protected:
  Stage() {
    setUp(viewer, host, root.get());
    static_cast<Display&>(viewer).realize();
  }

  Picture frame() { return frameOf(viewer); }

  const Ref<krScene::MeshGeometry> red = square(u"1 0 0", 2, 2, 4);
  const Ref<krScene::MeshGeometry> green = square(u"0 1 0", 5, 5, 3, 2);
  const Ref<krScene::Group> root = krScene::test::groupOf({red, green});
  Host host;
  Viewer viewer;
};

}  // namespace krViewing::stage
