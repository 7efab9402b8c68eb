#pragma once

#include <optional>

#include "krWindow/Window.h"
#include "viewing/orbitor/controller/Cam3DController.h"

namespace Orbitor {
class NavigationBar;
}

namespace krViewing {

class NativeWindow;

// The 3D mouse behind krAbsent::SpaceMouseDriver. In the 2D mode the driver's rotations are
// switched off; a user who switches them on again leaves that mode. For the viewer's thread.
class LumivistSpaceMouse : public Orbitor::Cam3DController {
 public:
  // Both are fixed when they are first asked for; the number is 0 when it is switched off.
  static bool isEnabled();
  static std::uint32_t messageNumber();

  ~LumivistSpaceMouse() override;

  bool open(NativeWindow* window);  // false without a window, a driver or a device
  void handle(const krWindow::Message& message);
  void SetNavigationMode(NavigationMode mode) override;

 private:
  void followFilters();
  void saveAxes();

  void* m_device = nullptr;
  std::optional<int> m_savedAxes;  // of the driver, during the 2D mode
};

// Shows the 3D mouse's mode in the bar, which is borrowed.
class Lumivist3dControllerObserver : public Orbitor::Cam3DControllerObserver {
 public:
  Lumivist3dControllerObserver(Orbitor::Cam3DController* controller, Orbitor::NavigationBar* bar)
      : Cam3DControllerObserver(controller), m_bar(bar) {}

  void OnInput(double, double, double, double, double, double) override {}
  void OnKeyDown(Orbitor::Cam3DControllerKeyID) override {}
  void OnKeyUp(Orbitor::Cam3DControllerKeyID) override {}
  void OnNavigationModeChanged(Orbitor::Cam3DNavigationMode mode) override;

 private:
  Orbitor::NavigationBar* m_bar;
};

}  // namespace krViewing
