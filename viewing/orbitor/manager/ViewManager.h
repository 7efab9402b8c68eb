#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "viewing/orbitor/common/ids.h"
#include "viewing/orbitor/values/Box2.h"
#include "viewing/orbitor/values/Box3.h"

namespace Orbitor {

class Cam3DController;
class CameraOperations;
class Gyrobox;
class Helmdial;
class MouseWheelZoomTool;
class NavigationBar;
class OrbitTool;
class PanTool;
class PivotBall;
class Renderer;
class RewindHistory;
class Storyboard;
class Tool;
class Toolbar;
class ViewManagerGyroboxObserver;
class ViewManagerHelmdialObserver;
class ViewManagerRewindShotObserver;
class ViewManagerStoryboardObserver;

// The hub of the widgets of one view: it wires them, lays them out around each other, draws them,
// and decides which of them gets an event. Every widget is optional.
//
//   the setters, AddToolbar, AddTool;  Create();  SetViewportSize, Refresh();
//   ... events and OnDraw ...;  Destroy();
//
// It owns the tools and the pivot ball. All else is borrowed and must outlive it, or be set to null
// before it ends. Positions are viewport pixels with y running up. All on the view's thread.
class ViewManager {
 public:
  ViewManager();
  virtual ~ViewManager();

  // Wiring and tools (ViewManager.cpp). What is set after Create is not wired.

  virtual void SetOrbitor(CameraOperations* orbitor) { m_orbitor = orbitor; }
  virtual void SetRenderer(Renderer* renderer) { m_renderer = renderer; }
  virtual void SetCam3DController(Cam3DController* controller) { m_controller = controller; }
  virtual void SetNavigationBar(NavigationBar* bar) { m_bar = bar; }
  // With it come the rewind history, and navigation by the middle button and the mouse wheel.
  virtual void SetHelmdial(Helmdial* helmdial);
  virtual void SetStoryboard(Storyboard* storyboard);
  virtual void SetGyrobox(Gyrobox* gyrobox);
  // False only for null. One that is there already becomes the last.
  virtual bool AddToolbar(Toolbar* toolbar);
  virtual bool RemoveToolbar(Toolbar* toolbar);
  virtual bool Create();
  virtual bool Destroy();  // ends whatever moves the camera; the renderer is left to its owner

  CameraOperations* GetOrbitor() const { return m_orbitor; }
  Renderer* GetRenderer() const { return m_renderer; }
  Cam3DController* GetCam3DController() const { return m_controller; }
  NavigationBar* GetNavigationBar() const { return m_bar; }
  Helmdial* GetHelmdial() const { return m_helmdial; }
  Storyboard* GetStoryboard() const { return m_storyboard; }
  Gyrobox* GetGyrobox() const { return m_gyrobox; }
  PivotBall* GetPivotBall() const { return m_pivotBall.get(); }
  RewindHistory* GetRewindHistory() const;

  // An id is also the tag of the tool's button in the bar; 0 is no tool. When the id is 0 or taken
  // the tool stays with the caller.
  virtual bool AddTool(int id, std::unique_ptr<Tool>&& tool);
  virtual std::unique_ptr<Tool> RemoveTool(int id);  // null for the active one
  // False for an unknown id, and while the active tool is operating.
  virtual bool SetActiveTool(int id);
  virtual int GetActiveTool() const { return m_activeToolId; }

  // Commands: each begins a shot, and is one element of the rewind history.

  virtual bool FitBoundsToView(const Vector3& center, double radius);
  virtual bool FitAllToView();
  virtual bool FitBoundBoxToView(const Vector3& center, const Box3& box);
  virtual bool FitSelectionToView();
  virtual bool FitToView() { return FitSelectionToView(); }
  virtual bool LevelCamera();  // the eye stays where it is
  virtual bool RestoreCenter(const Vector3& point);

  // Layout and drawing (ViewManagerLayout.cpp). A setter answers whether it changed anything.

  virtual void SetViewportOffset(int x, int y);
  virtual void SetViewportSize(int width, int height);  // the widgets follow at the next Refresh
  virtual void Refresh();
  int GetViewportOffsetX() const { return m_offsetX; }
  int GetViewportOffsetY() const { return m_offsetY; }
  int GetViewportWidth() const { return m_width; }
  int GetViewportHeight() const { return m_height; }
  void GetGyroboxSize(int& width, int& height) const;
  Box2 GetGyroboxBounds() const;

  virtual bool SetGyroboxVisible(bool visible);
  virtual bool IsGyroboxVisible() const;
  virtual bool SetNavigationBarVisible(bool visible);
  virtual bool IsNavigationBarVisible() const;
  virtual bool SetNavigationBarLinkedToGyrobox(bool linked);
  virtual bool IsNavigationBarLinkedToGyrobox() const;
  // The ribbon is what the host shows in the upper left corner; the widgets keep clear of it.
  virtual bool SetRibbonVisible(bool visible);
  virtual bool IsRibbonVisible() const { return m_ribbonVisible && !m_cleanScreen; }
  virtual bool SetRibbonSize(int width, int height);
  virtual int GetRibbonWidth() const { return m_ribbonWidth; }
  virtual int GetRibbonHeight() const { return m_ribbonHeight; }
  // Cube, wheel and bar are then neither drawn nor pressed.
  virtual void SetCleanScreen(bool clean);
  virtual void OnPlayreelStartPlayback() { SetPlayreelPlaying(true); }
  virtual void OnPlayreelStopPlayback() { SetPlayreelPlaying(false); }

  virtual void OnDraw();
  virtual void OnDrawInScene();  // for each viewport
  virtual void OnDrawOverlay();  // once, over all of them
  const std::u16string& GetTooltip() const;

  // Input (ViewManagerInput.cpp): true when it is used up. A press while another button is down is
  // passed over.

  virtual bool OnSetCursor();
  virtual bool OnMouseMove(int x, int y);
  virtual bool OnMouseWheel(int x, int y, int delta);
  virtual bool OnLeftMouseDown(int x, int y);
  virtual bool OnLeftMouseUp(int x, int y);
  virtual bool OnMiddleMouseDown(int x, int y);
  virtual bool OnMiddleMouseUp(int x, int y);
  virtual bool OnRightMouseDown(int x, int y);
  virtual bool OnRightMouseUp(int x, int y);
  virtual bool OnKeyDown(KeyID key);
  virtual bool OnKeyUp(KeyID key);
  int GetMouseX() const { return m_mouse.x; }
  int GetMouseY() const { return m_mouse.y; }
  bool IsLeftMouseDown() const { return m_leftDown; }
  bool IsMiddleMouseDown() const { return m_middleDown; }
  bool IsRightMouseDown() const { return m_rightDown; }
  bool IsShiftKeyDown() const { return m_shiftDown; }
  // The host then lets the pointer run round the window's edges.
  bool WantCursorWrapping() const { return m_wrapCursor; }

 protected:
  virtual std::unique_ptr<PivotBall> InstantiatePivotBall();
  virtual void RemoveAllTools();
  virtual void LinkNavBarToGyrobox();

  // Who is to be at work where the pointer is now.
  virtual bool WantActiveToolEnabled();
  virtual bool WantCam3DControllerEnabled();
  virtual bool WantHelmdialEnabled();
  virtual bool WantHelmdialVisible();
  virtual bool WantGyroboxEnabled();
  virtual bool IsMouseInRibbonRegion() const;
  virtual bool IsMouseInToolbarRegion() const;

  // While a wheel is open the middle button pans, with Shift it orbits, and the mouse wheel zooms
  // (ViewManagerMiddleMouse.cpp).
  virtual bool WantMiddleMouseNavigation();
  virtual bool BeginMiddleMouseNavigation();
  virtual bool EndMiddleMouseNavigation();
  virtual bool BeginOrbitingWithMouse();
  virtual bool EndOrbitingWithMouse();
  virtual bool BeginPanningWithMouse();
  virtual bool EndPanningWithMouse();
  virtual bool BeginZoomingWithMouse();
  virtual bool EndZoomingWithMouse();
  // Where the wheel lies from the pointer, while it is hidden.
  void SaveHelmdialPosition();
  void RestoreHelmdialPosition();

 private:
  struct Pixel {
    int x = 0, y = 0;
    bool operator==(const Pixel&) const = default;
  };
  enum class MouseNavigation { None, Orbiting, Panning, Zooming };

  void Wire(Tool& tool, PivotBall* ball) const;
  template <class Widget>
  bool CreateWidget(Widget* widget);
  bool CreateHelmdial();
  std::vector<Tool*> AllTools() const;
  void StopMoving();
  template <class BeginShot>
  bool RecordShot(BeginShot beginShot);
  template <class BeginShot>
  bool Fit(BeginShot beginShot);
  void RequestUpdate() const;

  Toolbar* BarToolbar() const;
  Pixel RibbonRoom() const;  // 0 x 0 unless it is switched on
  void TellBarOfGyrobox() const;
  void LayOutGyrobox();
  void LayOutBar();
  int WelcomeMenuHeight() const;
  void LayOutStoryboard();
  void SetPlayreelPlaying(bool playing);
  void DrawTools();
  void DrawGyrobox();

  // Tells the bar, unless the screen is clean, and then the toolbars, until one takes the event.
  bool OfferToBars(bool (NavigationBar::*barHandler)(int, int), bool (Toolbar::*handler)(int, int));
  bool RouteLeftDown(int x, int y);
  bool RouteLeftUp(int x, int y);
  bool RouteMove(int x, int y, bool& dragging);
  bool RouteRightDown();
  bool RouteKey(KeyID key, bool down);
  bool MoveOverGyrobox(int x, int y);
  void EndGyroboxDrag();
  bool IsStoryboardBusy() const;          // the pointer is on it, or drags one of its tiles
  bool IsStoryboardMovingCamera() const;  // it plays, or records a walk
  bool IsInteracting() const;
  void SetInteracting(bool interacting);
  void UpdateControllerEnabled();
  void CatchUp();
  void Enter(MouseNavigation navigation, Tool& tool, StringID label);
  void Leave(Tool& tool, StringID label);
  void HideHelmdial();

  CameraOperations* m_orbitor = nullptr;
  Renderer* m_renderer = nullptr;
  Cam3DController* m_controller = nullptr;
  NavigationBar* m_bar = nullptr;
  Helmdial* m_helmdial = nullptr;
  Storyboard* m_storyboard = nullptr;
  Gyrobox* m_gyrobox = nullptr;
  std::vector<Toolbar*> m_toolbars;

  std::unique_ptr<PivotBall> m_pivotBall;  // from Create to Destroy
  std::map<int, std::unique_ptr<Tool>> m_tools;
  int m_activeToolId = 0;
  Tool* m_activeTool = nullptr;
  std::unique_ptr<OrbitTool> m_orbitTool;  // these three while there is a Helmdial
  std::unique_ptr<PanTool> m_panTool;
  std::unique_ptr<MouseWheelZoomTool> m_zoomTool;
  std::unique_ptr<ViewManagerRewindShotObserver> m_shotObserver;
  std::unique_ptr<ViewManagerStoryboardObserver> m_storyboardObserver;
  std::unique_ptr<ViewManagerHelmdialObserver> m_helmdialObserver;
  std::unique_ptr<ViewManagerGyroboxObserver> m_gyroboxObserver;

  int m_offsetX = 0, m_offsetY = 0, m_width = 0, m_height = 0;
  int m_ribbonWidth = 0, m_ribbonHeight = 0;
  bool m_ribbonVisible = false, m_cleanScreen = false, m_playreelPlaying = false;
  bool m_gyroboxOnlyShows = false;  // by the host's wish, while a story plays

  Pixel m_mouse{-1, -1}, m_leftPress, m_helmdialFromMouse;
  int m_wheelDelta = 0;
  bool m_leftDown = false, m_middleDown = false, m_rightDown = false;
  bool m_shiftDown = false, m_ctrlDown = false;
  bool m_leftRouted = false, m_middleRouted = false, m_rightRouted = false;  // not passed over
  bool m_wrapCursor = false;
  bool m_gyroboxDragShown = false, m_pointerLeftGyrobox = false;
  MouseNavigation m_mouseNavigation = MouseNavigation::None;
};

}  // namespace Orbitor
