#pragma once

#include <optional>

#include "viewing/orbitor/tools/RectZoomTool.h"
#include "viewing/orbitor/tools/WalkTool.h"
#include "viewing/orbitor/tools/dragTools.h"
#include "viewing/orbitor/tools/pickTools.h"
#include "viewing/orbitor/wheel/WheelRegionListener.h"

// The wedges that hand their press to a tool. Their text icons are valid while the menu is active.
namespace Orbitor {

// Hides the menu from the press to the release, and passes the mouse and the frames on.
class ToolRegionListener : public WheelRegionListener {
 public:
  using WheelRegionListener::WheelRegionListener;

  void OnMouseMove(int x, int y) override;
  void OnLeftMouseDown(int x, int y) override;
  void OnLeftMouseUp(int x, int y) override;
  void OnDraw() override;
  void Abort() override;

 protected:
  // The one at work.
  virtual Tool& GetTool() = 0;
  // Called at each press, before the tool sees it. It may choose another tool.
  virtual void Prepare() {}
  // While it is busy, presses are ignored.
  virtual bool IsBusy() { return GetTool().IsAnimating(); }
  // For a listener that suspends the menu, so that it gets the frames of its tool's shot.
  void ResumeMenuWhenIdle();
  void SetPivotLabel(StringID label) const;
};

class PanRegionListener : public ToolRegionListener {
 public:
  using ToolRegionListener::ToolRegionListener;

 private:
  Tool& GetTool() override { return m_tool; }

  PanTool m_tool;
};

class LookRegionListener : public ToolRegionListener {
 public:
  using ToolRegionListener::ToolRegionListener;

 private:
  Tool& GetTool() override { return m_tool; }
  void Prepare() override;

  LookTool m_tool;
};

class OrbitRegionListener : public ToolRegionListener {
 public:
  // The message is shown during a free orbit.
  OrbitRegionListener(TrackMenu* menu, Helmdial* wheel, StringID pivotLabel, StringID message,
                      bool alwaysKeepUp)
      : ToolRegionListener(menu, wheel),
        m_pivotLabel(pivotLabel),
        m_messageId(message),
        m_alwaysKeepUp(alwaysKeepUp) {}

 private:
  Tool& GetTool() override { return m_tool; }
  void Prepare() override;
  void HoldResources() override { m_message = Hold(m_messageId); }

  StringID m_pivotLabel, m_messageId;
  bool m_alwaysKeepUp;
  DynamicIcon2D* m_message = nullptr;
  OrbitTool m_tool;
};

class CenterRegionListener : public ToolRegionListener {
 public:
  CenterRegionListener(TrackMenu* menu, Helmdial* wheel, StringID pivotLabel)
      : ToolRegionListener(menu, wheel), m_tool(nullptr, nullptr, pivotLabel) {}

  void OnDraw() override;

 private:
  Tool& GetTool() override { return m_tool; }
  void Prepare() override;
  bool IsBusy() override { return false; }
  void HoldResources() override { m_message = Hold(StringID::PointAtModel); }

  DynamicIcon2D* m_message = nullptr;
  CenterTool m_tool;
};

// Looks round while keys slide; with Shift at the press it looks at a face.
class LookMoveRegionListener : public ToolRegionListener {
 public:
  LookMoveRegionListener(TrackMenu* menu, Helmdial* wheel, bool allowLookAt)
      : ToolRegionListener(menu, wheel), m_allowLookAt(allowLookAt) {}

  void OnKeyDown(KeyID key) override;
  void OnKeyUp(KeyID key) override;
  void OnDraw() override;

 private:
  Tool& GetTool() override { return m_lookingAt ? static_cast<Tool&>(m_lookAtTool) : m_lookTool; }
  void Prepare() override;
  void HoldResources() override;

  bool m_allowLookAt, m_lookingAt = false;
  DynamicIcon2D* m_message = nullptr;
  DynamicIcon2D* m_lookLabel = nullptr;
  DynamicIcon2D* m_lookAtLabel = nullptr;
  LookMoveTool m_lookTool;
  LookAtTool m_lookAtTool;
};

// Zooms; with Shift before the drag begins, to a rectangle. With Ctrl it keeps the pivot.
class ZoomRegionListener : public ToolRegionListener {
 public:
  ZoomRegionListener(TrackMenu* menu, Helmdial* wheel, StringID pivotLabel, StringID zoomInLimit,
                     StringID zoomOutLimit, bool constrainZoom, bool allowWindowZoom);

  void OnMouseMove(int x, int y) override;
  void OnLeftMouseUp(int x, int y) override;
  void OnKeyDown(KeyID key) override;
  void OnKeyUp(KeyID key) override;
  void OnDraw() override;

 private:
  Tool& GetTool() override { return m_windowZoom ? m_windowTool : m_zoomTool; }
  void Prepare() override;
  void HoldResources() override;
  void ChooseTool(bool windowZoom);

  StringID m_pivotLabel, m_zoomInLimit, m_zoomOutLimit;
  bool m_allowWindowZoom, m_windowZoom = false;
  DynamicIcon2D* m_zoomLabel = nullptr;
  DynamicIcon2D* m_windowLabel = nullptr;
  ZoomTool m_zoomTool;
  RectZoomTool m_windowTool;
};

// Walks, with keys for the speed and two hints that fade in one after the other. Shift hands the
// press to the wedge Up/down; when it comes back, the walk goes on as it was.
class WalkRegionListener : public ToolRegionListener {
 public:
  using ToolRegionListener::ToolRegionListener;

  void OnLeftMouseDown(int x, int y) override;
  void OnLeftMouseUp(int x, int y) override;
  void OnKeyDown(KeyID key) override;
  void OnKeyUp(KeyID key) override;
  void OnDraw() override;
  void Abort() override;

 private:
  // The first says how to start, the second how to rise and sink.
  enum class Hints { Pending, FirstShown, FirstFading, Done };

  Tool& GetTool() override { return m_tool; }
  void Prepare() override;
  void HoldResources() override;
  void EndBoost();
  void UpdateHints();
  void Fade(DynamicIcon2D* hint, double from, double to);

  WalkTool m_tool;
  Hints m_hints = Hints::Pending;
  std::optional<Vector2> m_pointerAtShift;
  std::optional<double> m_speedBeforeBoost;
};

}  // namespace Orbitor
