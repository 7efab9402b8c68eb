#pragma once

#include <memory>
#include <optional>

#include "krInput/Input.h"
#include "support/objects/BoundingBox.h"
#include "viewing/orbitor/values/CameraParameters.h"

namespace QVR::Devices {
class AVirtualDevice;
}

namespace Orbitor {
class ApplicationParameters;
class Gyrobox;
class GyroboxParameters;
class Helmdial;
class NavigationBar;
class PivotBall;
class ViewManager;
}  // namespace Orbitor

namespace krViewing {

class Camera;
class Lumivist3dControllerObserver;
class LumivistSpaceMouse;
class OrbitorNavBarObserver;
struct OrbitorNavBarParameters;
class OrbitorOperations;
class OrbitorRenderer;
class Snapper;
class Viewer;

// Gives a viewer its navigation: the tools, the orientation cube, the wheels, the bar, the pivot
// ball and the 3D mouse, all of which it owns. The host derives from it for the cursor and picks:
//
//   ... the folder that holds "Orbitor" goes on kResourceSearchPath ...
//   viewer.initialize(&dispatcher);
//   viewer.setOrbitor(&adapter);
//   adapter.setBoundingBox(box), adapter.setGlobalBoundingBox(box), adapter.enableCube(true);
//
// In its dispatcher the host hands the mouse to the handlers below, and at each time event moves
// the camera, which nothing else does:
//
//   if (viewer.performOrbitorActiveOperations()) {
//     ... viewer.getOrbitorParameters() into the camera and the point of interest ...
//     viewer.setOrbitorChangePending(false);
//   }
//
// A storyboard is the host's own, and works with what the manager has:
//
//   Orbitor::ViewManager& manager = *adapter.getViewManager();
//   board.SetOrbitor(manager.GetOrbitor()), board.SetRenderer(manager.GetRenderer());
//   board.SetRewindHistory(manager.GetRewindHistory());
//   board.SetShotEditor(&panel), panel.SetStoryboard(&board);  // else "+" adds empty sequences
//   board.Create(), manager.SetStoryboard(&board);
//   ... at the end board.Destroy(), manager.SetStoryboard(nullptr) ...
//
// A click on its button in the bar leaves NavigationBar::PlayreelTag, upon which the host shows or
// hides the board.
//
// The widgets speak English. Their menus and cursors are the host's, there is no welcome menu, and
// the look-at tool stays idle, as the viewer tells it of no faces.
//
// Positions run from -1 at the window's left and lower edge to 1. Before `initialize` calls do
// nothing and answer false, 0 or null; so they do when they meet an exception. For the thread of
// the viewer's loop, or any one thread while none runs. Adapter and viewer may end in either order;
// a derived class that ends while the loop runs elsewhere calls setOrbitor(nullptr) first.
class OrbitorInterface {
 public:
  static constexpr unsigned kNoWheel = 8;

  OrbitorInterface();
  virtual ~OrbitorInterface();

  // The host's hooks; they are called under the script lock.
  virtual void setCursor(unsigned /*cursorId*/) {}  // an Orbitor::CursorID
  virtual bool intersect(double /*x*/, double /*y*/, krLinear::Point& /*hit*/) { return false; }
  // Two opposite corners, in pixels from the lower left.
  virtual bool intersectBox(int /*x0*/, int /*y0*/, int /*x1*/, int /*y1*/,
                            krLinear::Point& /*hit*/) {
    return false;
  }

  // What the viewer calls (OrbitorInterface.cpp). All that it hands in is borrowed.

  void initialize(Viewer* viewer);  // once; cube and bar start hidden
  void setViewer(Viewer* viewer) { m_viewer = viewer; }
  Viewer* getViewer() const { return m_viewer; }
  void setDevice(QVR::Devices::AVirtualDevice* device);
  QVR::Devices::AVirtualDevice* getDevice() const { return m_device; }
  void setCamera(Camera* camera);
  Camera* getCamera() const { return m_camera; }
  void setSnapper(Snapper* snapper) { m_snapper = snapper; }
  Snapper* getSnapper() const { return m_snapper; }
  void setViewportSize(int width, int height);
  void getViewportSize(int& width, int& height) const { width = m_width, height = m_height; }
  void performOperations();
  void draw();  // into the device's targets
  bool isDrawing() const { return m_drawing; }
  void doSetCOI(const krLinear::Point& point);

  Orbitor::Gyrobox* getGyrobox() const { return m_gyrobox.get(); }
  Orbitor::NavigationBar* getNavigationBar() const { return m_bar.get(); }
  Orbitor::Helmdial* getHelmdial() const { return m_helmdial.get(); }
  // Keys, the mouse wheel and the middle button go to it directly.
  Orbitor::ViewManager* getViewManager() const { return m_manager.get(); }
  OrbitorOperations* getCameraOperations() const { return m_operations.get(); }
  Orbitor::GyroboxParameters* getGyroboxParameters() const;
  OrbitorNavBarParameters* getNavBarParameters() const;

  // What navigation calls

  void doSetCamera(const Orbitor::CameraParameters& camera);
  void setActive(bool active);
  void setWalking(bool walking);
  void doSetCursor(unsigned cursorId);
  bool doIntersect(int px, int py, krLinear::Point& hit);
  bool doIntersectBox(int x0, int y0, int x1, int y1, krLinear::Point& hit);
  bool movePointer(int px, int pyTop);  // false without a window

  // Input (OrbitorInput.cpp): true when a widget or a tool has used it

  bool onMouseDown(double x, double y);
  bool onMouseMove(double x, double y);
  bool onMouseUp(double x, double y);
  bool onMouseRightDown(double x, double y);
  bool onMouseRightUp(double x, double y);
  bool onKeyUp(unsigned, unsigned, unsigned) { return true; }
  static bool isSpaceMouseEnabled();  // unless LUMIVIST_DISABLE_SPACEMOUSE exists
  bool isSpaceMouseEvent(const krInput::NativeEvent& message) const;  // on any thread
  void onSpaceMouse(const krInput::Event* event);                     // each one of type kNative

  // While a drag asks for it the pointer comes in again at the opposite edge, and the pixels go on
  // counting beyond the window.
  bool getWrapCursor() const;
  void getScreenCoords(double x, double y, int& px, int& pyTop, int& pyBottom, bool,
                       bool resetWrap);
  void orbitorToVirtual(int px, int py, double& x, double& y) const;
  // The ray goes through the viewport that lies there; its direction has length 1.
  void getScreenRay(double x, double y, krLinear::Point& origin, krLinear::Vector& direction);

  // What the last left release leaves for the host to do: the bar's item that was clicked, or whose
  // flyout was pressed, or 0; and the Orbitor::MenuID to open, which is answered only once.
  unsigned getNavBarButtonTag() const { return m_buttonTag; }
  unsigned getNavBarFlyoutTag() const { return m_flyoutTag; }
  unsigned getNavBarButtonContextMenuTag() const;
  unsigned getMenuID();
  unsigned getCurrentCursorID() const;

  // The scene (OrbitorCommands.cpp)

  void setBoundingBox(const krSupport::BoundingBox& box);        // what is fitted and orbited
  void setGlobalBoundingBox(const krSupport::BoundingBox& box);  // of everything; gives the speeds
  void SetBoundingBoxSelection(const krSupport::BoundingBox& box);
  void setSomethingIsSelected(bool selected) { m_somethingSelected = selected; }
  void setHomeView(Orbitor::CameraParameters camera);
  void onSetViewHome();
  // The side of the world that the view shows becomes its front, and so the cube's.
  void onMakeFront();
  void onResetFront();  // +y and +z
  void setFlyPlanarMotion(bool planar);
  void setToolSelectionSensitivity(bool sensitive);

  // Widgets

  void enableCube(bool on);
  void enablePivot(bool on);
  void setCoiVisibility(bool on);
  void enableNavBar(bool visible, bool resetTool);
  // After a change of getNavBarParameters. A host that stores these can put them back the next day.
  // Only enableCube shows or hides the cube, though. The place of a bar that is not linked to it is
  // NavigationBar::GetLocation and its offset.
  void updateNavBarSettings();
  void doClearRewindHistory();

  // The host's menus. Tools go by the tags of OrbitorNavBarObserver.h.

  void onSetActiveTool(unsigned tool, bool toggle);
  bool isActiveTool(int tool) const;
  // 200 to 219. "Fit all", "Selected" and "Window" below "Zoom" can't be hidden alone: with each of
  // them (204 to 206) the whole button goes, until the next updateNavBarSettings.
  void onCustomizeNavBar(unsigned tag);
  void onViewObjectWheel() { openWheel(0); }
  void onTourBuildingWheel() { openWheel(1); }
  void onFullNavigationWheel() { openWheel(2); }
  void onMiniViewObjectWheel() { openWheel(4); }
  void onMiniTourBuildingWheel() { openWheel(5); }
  void onMiniFullNavigationWheel() { openWheel(6); }
  void onCloseWheel();
  // Closes the wheel, or brings back the one closed last. True when it has opened one.
  bool onShowHideHelmdial(bool hideIfOpen);
  unsigned getHelmdialNone() const { return kNoWheel; }
  void onIncreaseWalkSpeed();
  void onDecreasWalkSpeed();
  void onGoHome();  // the host gets the message "BOOKMARK_HOME"
  void onFitToWindow();
  void onLockSelection();
  void onLevelCamera();
  void onRestoreOriginalCenter();
  void onOrthoWithFaces() {}

 private:
  // Counts the pixels of a drag along one axis.
  struct Wrap {
    int pointer = 0;          // where it was last seen
    int offset = 0;           // what its jumps have added
    std::optional<int> goal;  // of a jump that it may not have made
    bool apply(int& position, int size);
    int counted() const { return pointer + offset; }
  };
  struct Pixel {
    int x, y;  // y up
  };

  // What `call` answers, or the type's neutral value before `initialize` and after an exception.
  template <class Call>
  auto guarded(Call call) const -> decltype(call()) {
    try {
      if (m_initialized) return call();
    } catch (...) {
    }
    return decltype(call())();
  }

  void createWidgets();
  void openSpaceMouse();
  void drawViewports();
  void wrapCursor(int& px, int& pyTop);
  Pixel toPixel(double x, double y, bool resetWrap);
  Orbitor::CameraParameters queryCamera() const;
  Orbitor::ApplicationParameters& parameters() const;
  Orbitor::PivotBall* pivotBall() const;
  void setWorldDirections(const Orbitor::Vector3& front, const Orbitor::Vector3& up);
  unsigned activeWheel() const;
  void setWheel(unsigned wheel);
  void openWheel(unsigned wheel);
  void linkNavBarToGyrobox(bool linked);
  void goToPreviousView();

  Viewer* m_viewer = nullptr;
  QVR::Devices::AVirtualDevice* m_device = nullptr;
  Camera* m_camera = nullptr;
  Snapper* m_snapper = nullptr;
  int m_width = 0, m_height = 0;

  // Each may use those above it to its very end.
  std::unique_ptr<OrbitorOperations> m_operations;
  std::unique_ptr<OrbitorRenderer> m_renderer;
  std::unique_ptr<LumivistSpaceMouse> m_spaceMouse;  // null without a driver
  std::unique_ptr<Lumivist3dControllerObserver> m_spaceMouseObserver;
  std::unique_ptr<Orbitor::Helmdial> m_helmdial;
  std::unique_ptr<Orbitor::Gyrobox> m_gyrobox;
  std::unique_ptr<OrbitorNavBarObserver> m_barObserver;
  std::unique_ptr<Orbitor::NavigationBar> m_bar;
  std::unique_ptr<Orbitor::ViewManager> m_manager;

  unsigned m_buttonTag = 0, m_flyoutTag = 0;
  unsigned m_previousWheel = kNoWheel, m_currentWheel = kNoWheel;
  bool m_wrapping = false;
  Wrap m_wrapX, m_wrapY;
  bool m_initialized = false, m_drawing = false, m_somethingSelected = false;
};

}  // namespace krViewing
