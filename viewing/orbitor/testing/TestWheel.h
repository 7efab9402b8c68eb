#pragma once

#include <string_view>

#include "viewing/orbitor/testing/TestHost.h"
#include "viewing/orbitor/testing/TestRenderer.h"
#include "viewing/orbitor/wheel/Helmdial.h"
#include "viewing/orbitor/wheel/wheelShapes.h"

namespace Orbitor {

// For tests: a TestRenderer that has the region maps of the wheels. It fails the test when a
// picture is drawn that is not loaded, or a text that is gone.
class WheelTestRenderer : public TestRenderer {
 public:
  std::unique_ptr<PixelIcon2D> CreatePixelIcon(TextureID texture) override {
    for (const WheelShape& wheel : kWheelShapes)
      if (wheel.regionMap == texture)
        return MakeMap(64, [&](double x, double y, Vector3& color) {
          return regionColorAt(wheel, x, y, color);
        });
    return nullptr;
  }
  bool RenderResourceIcon2D(ResourceIcon2D* icon) override {
    EXPECT_TRUE(loaded.contains(icon->GetTextureResourceID())) << int(icon->GetTextureResourceID());
    return TestRenderer::RenderResourceIcon2D(icon);
  }
  bool RenderDynamicIcon2D(DynamicIcon2D* icon) override {
    if (icons.contains(icon)) return TestRenderer::RenderDynamicIcon2D(icon);
    ADD_FAILURE() << "an icon that is gone";
    return false;
  }

 protected:
  // `colorAt` is called like regionColorAt.
  static std::unique_ptr<PixelIcon2D> MakeMap(int size, auto colorAt) {
    auto map = std::make_unique<PixelIcon2D>(size, size, PixelIcon2D::RGBA);
    unsigned char* pixel = map->GetImagePixelsRawData();
    for (int row = 0; row < size; ++row)
      for (int column = 0; column < size; ++column, pixel += 4) {
        Vector3 color;
        pixel[3] = colorAt((2.0 * column + 1) / size - 1, 1 - (2.0 * row + 1) / size, color) * 255;
        for (int i = 0; i < 3; ++i) pixel[i] = static_cast<unsigned char>(color[i] * 255);
      }
    return map;
  }
};

// A Helmdial over a sphere of radius 4, and a user who works it. In the end the renderer must have
// got everything back.
class TestWheel : public testing::Test {
 protected:
  TestWheel() {
    renderer.sceneRadius = host.Parameters().GlobalBoundingRadius = 4;
    wheel.SetOrbitor(&host);
    wheel.SetRenderer(&renderer);
    wheel.GetParameters().suppressWelcome = true;
    EXPECT_TRUE(wheel.Create());
    wheel.SetViewportSize(1000, 800);
  }
  ~TestWheel() override {
    wheel.Destroy();
    EXPECT_TRUE(renderer.loaded.empty() && renderer.icons.empty());
    EXPECT_EQ(host.clock.RunningTimers(), 0);
    EXPECT_FALSE(host.IsOperationActive(OperationType::AllOperations));
  }

  void Frame(double seconds = 0.02) {
    host.Frame(seconds);
    renderer.drawn = {};
    wheel.Draw();
  }
  void Settle() {
    for (int i = 0; i < 12; ++i) Frame(0.1);
  }
  void MoveBy(int dx, int dy) {
    wheel.OnMouseMove(x += dx, y += dy);
    Frame();
  }
  // Opens the wheel so that the middle of a wedge lies under the pointer.
  void PointAt(Helmdial::WheelType type, std::string_view word) {
    wheel.SetActiveWheel(type);
    const WedgeShape& wedge =
        *std::ranges::find(kWheelShapes[type].wedges, word, &WedgeShape::word);
    TrackMenu& menu = *wheel.GetActiveTrackMenu();
    const double radius =
        (wedge.innerRadius + wedge.outerRadius) / 4 * menu.GetRegionMap()->GetWidth();
    const double angle = (wedge.fromDegrees + wedge.toDegrees) / 2 * kRadiansPerDegree;
    wheel.OnMouseMove(x, y);
    menu.SetLocation(x - int(radius * std::cos(angle)), y - int(radius * std::sin(angle)));
    MoveBy(0, 0);
  }
  void Press() {
    EXPECT_TRUE(wheel.OnLeftMouseDown(x, y));
    Frame();
  }
  void Release() { wheel.OnLeftMouseUp(x, y); }
  void Click() {
    Press();
    Release();
  }
  void Drag(int dx, int dy) {
    Press();
    MoveBy(dx, dy);
    Frame();
    Release();
    Settle();
  }

  TestHost host;
  WheelTestRenderer renderer;
  Helmdial wheel;
  int x = 540, y = 420;  // the pointer
};

}  // namespace Orbitor
