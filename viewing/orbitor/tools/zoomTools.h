#pragma once

#include "viewing/orbitor/timing/Timer.h"
#include "viewing/orbitor/tools/Tool.h"

namespace Orbitor {

// A drag zooms to the point that was pressed; a click zooms in a step, or with Shift out. While
// the pointer hovers, the pivot follows it over the model.
class ZoomTool : public Tool {
 public:
  ZoomTool() { SetCursorID(CursorID::Zoom); }

  void OnDraw() override;
  bool OnMouseMove(int x, int y) override;
  bool OnMouseDown(int x, int y) override;
  bool OnMouseUp(int x, int y) override;
  void Deactivate() override;
  void Abort() override;

  void SetClickZoomEnabled(bool enabled) { m_clickZoomEnabled = enabled; }
  bool GetClickZoomEnabled() const { return m_clickZoomEnabled; }
  // The camera goes neither through the pivot nor so far back that the scene gets lost.
  void SetConstrainZoom(bool constrain) { m_constrainZoom = constrain; }
  bool GetConstrainZoom() const { return m_constrainZoom; }
  // Whether the tool zooms to the current pivot instead of the point under the pointer.
  void SetUseCurrentPivotPoint(bool use) { m_useCurrentPivotPoint = use; }
  bool GetUseCurrentPivotPoint() const { return m_useCurrentPivotPoint; }
  // Shown at the limits of a constrained zoom.
  void SetMaxZoomInHUD(DynamicIcon2D* icon) { m_maxZoomInHUD = icon; }
  DynamicIcon2D* GetMaxZoomInHUD() const { return m_maxZoomInHUD; }
  void SetMaxZoomOutHUD(DynamicIcon2D* icon) { m_maxZoomOutHUD = icon; }
  DynamicIcon2D* GetMaxZoomOutHUD() const { return m_maxZoomOutHUD; }

 protected:
  // False when a zoom runs already, and for the other two when none does.
  virtual bool BeginZoom(int x, int y);
  virtual bool UpdateZoom(int x, int y);
  virtual bool EndZoom();

 private:
  void Hover();
  void LimitZoom();
  void EndOperation();
  void Finish();
  DynamicIcon2D* LimitHUD() const;

  bool m_clickZoomEnabled = true, m_constrainZoom = false, m_useCurrentPivotPoint = false;
  DynamicIcon2D* m_maxZoomInHUD = nullptr;
  DynamicIcon2D* m_maxZoomOutHUD = nullptr;
  bool m_hoverPending = false;  // a pick is dear, so the next frame makes one for all moves
};

// Turns the steps of the mouse wheel into a drag, which ends half a second after the last one.
// Meanwhile it swallows the other mouse input.
class MouseWheelZoomTool : public ZoomTool {
 public:
  MouseWheelZoomTool() { SetClickZoomEnabled(false); }

  void OnDraw() override;
  bool OnMouseMove(int x, int y) override { return Tool::OnMouseMove(x, y) || IsOperating(); }
  bool OnMouseWheel(int x, int y, int delta) override;
  bool OnMouseDown(int x, int y) override { return Tool::OnMouseDown(x, y) || IsOperating(); }
  bool OnMouseUp(int x, int y) override { return Tool::OnMouseUp(x, y) || IsOperating(); }
  using ZoomTool::EndZoom;

 private:
  int m_anchorX = 0, m_anchorY = 0;
  int m_accumulatedDelta = 0;
  Timer m_idleTimer;
};

}  // namespace Orbitor
