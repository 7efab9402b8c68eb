/*
 * Draws two-coloured frames into a window on a test display and compares the screen with them, or
 * takes the window and the display away while the device goes on. Each test gets a fresh screen,
 * host window, child window and device from the fixture. The device is used from one thread at a
 * time and must be released on one before another draws.
 */
#include <gtest/gtest.h>

#include <thread>

#include "krTestScreen/TestScreen.h"
#include "krWindow/Window.h"
#include "platform/graphics/test/Pictures.h"

namespace QVR::Devices {
namespace {

using krWindow::TestScreen;

class DeviceOnAWindow : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(
        QVR::Test::device());  // starts the toolkit; a device without window lives beside ours
    host = screen.makeWindow(10, 20, 200, 200);
    window.reset(krWindow::Window::create(u"", 0, 0, 0, 0, host));
    window->show(true);
    parameters.mDeviceName = Intern(u"VirtualDeviceGL");
    parameters.mWindow = window.get();
    drawing = Sys::CreateVirtualDevice(parameters);
    ASSERT_TRUE(drawing);
  }
  void TearDown() override { Sys::RemoveVirtualDevice(drawing); }

  // Red above, blue below.
  void present(int width, int height, int samples = 1) {
    // One whole frame, in the order that the chain needs: clear both halves, end the frame,
    // present, then give the chain back. Viewports count y from below, so the one at 0.5 is the
    // upper half. Red is cleared with alpha 0, which must not show.
    parameters.mWidth = width, parameters.mHeight = height, parameters.mMultiSampleType = samples;
    drawing->BeginFrame();
    const AutoPtr<ASwapChain> chain(
        drawing->Caches()->Targets()->AcquirePresentableTarget(parameters, false, false, false));
    ATarget* const target = chain;
    drawing->SetTargets(1, &target, nullptr);
    drawing->Viewport({0, 0.5f, 1, 0.5f});
    drawing->Clear(kClearColor, {1, 0.2f, 0, 0}, 1, 0);
    drawing->Viewport({0, 0, 1, 0.5f});
    drawing->Clear(kClearColor, {0, 0, 1, 1}, 1, 0);
    drawing->EndFrame();
    chain->Present();
    chain->EndUse();
  }
  bool shows(int width, int height) {
    // The display catches up in its own time, so the picture is taken again until all pixels fit.
    // The 0.2 of green is 51, or 0x33.
    return krWindow::eventually([&] {
      const TestScreen::Picture picture = screen.picture();
      for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
          if (picture.at(10 + x, 20 + y) != (y < height / 2 ? 0xFF3300 : 0x0000FF)) return false;
      return true;
    });
  }

  // Declared first and so destroyed last, after the window and the device that lie on it.
  TestScreen screen{256, 256};
  TestScreen::WindowId host = 0;
  std::unique_ptr<krWindow::Window> window;
  ACreationParameters parameters;
  AutoPtr<AVirtualDevice> drawing;
};

TEST_F(DeviceOnAWindow, OneFrameFillsEachNewSize) {
  // Grows and shrinks, with and without multisampling, and with an odd width.
  for (const auto& [width, height, samples] : {std::array{40, 30, 1}, {151, 180, 4}, {60, 50, 1}}) {
    window->place(10, 20, width, height);
    int unused;
    window->area(unused, unused, unused, unused);  // waits for the display
    // A context can be current on one thread only, so this thread lets go before the other draws,
    // and that one does the same before it ends.
    drawing->ReleaseThread();
    std::jthread([&] {
      present(width, height, samples);
      drawing->ReleaseThread();
    }).join();
    EXPECT_TRUE(shows(width, height)) << width;
  }
}

TEST_F(DeviceOnAWindow, OutlivesWindowAndDisplay) {
  present(200, 200);
  // The child window goes with its host. Drawing must go on without it, while a new device for the
  // same window is refused.
  screen.destroy(host);
  present(200, 200);
  EXPECT_FALSE(Sys::CreateVirtualDevice(parameters));
  // Makes the next frame take the context anew, now without a window.
  drawing->ReleaseThread();
  present(100, 100);
  screen.switchOff();
  drawing->ReleaseThread();
  present(200, 200);
  present(100, 100);
  EXPECT_FALSE(Sys::CreateVirtualDevice(parameters));
}

// The display goes at some point among the 200 frames. No picture can be compared; the test passes
// if it ends without a crash or a hang.
TEST_F(DeviceOnAWindow, GoesOnWhenTheDisplayGoesInAFrame) {
  present(200, 200);
  std::jthread user([&] { screen.switchOff(); });
  for (int i = 0; i < 200; ++i) present(200, 200);
  user.join();
  present(200, 200);
}

}  // namespace
}  // namespace QVR::Devices
