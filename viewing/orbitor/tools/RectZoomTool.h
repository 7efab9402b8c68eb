#pragma once

#include "viewing/orbitor/tools/zoomTools.h"
#include "viewing/orbitor/values/Box2.h"

namespace Orbitor {

// The user drags a rectangle, and the camera flies so that it fills the view. With Ctrl it is
// centred on the press and has the shape of the viewport. The key Cancel drops it. None of the
// settings of a ZoomTool apply.
class RectZoomTool : public ZoomTool {
 public:
  RectZoomTool() { SetWrapCursor(false); }

  void OnDraw() override;
  bool OnMouseMove(int x, int y) override;
  bool OnMouseDown(int x, int y) override;
  bool OnMouseUp(int x, int y) override;
  bool OnKeyDown(KeyID key) override;
  bool OnKeyUp(KeyID key) override;
  void Abort() override;

  // Only kept for the host.
  void SetDrawRectHUD(DynamicIcon2D* icon) { m_drawRectHUD = icon; }
  DynamicIcon2D* GetDrawRectHUD() const { return m_drawRectHUD; }

 protected:
  void CheckCursorBounds(int& x, int& y) const;
  void UpdateRectangle(int x, int y);

 private:
  Box2 Viewport() const;  // under the press
  bool IsCentered() const { return IsCtrlKeyDown(); }
  void BeginShot();
  void DrawRectangle(const Box2& rectangle, bool withCrosshair);
  void DrawFlight();

  Vector2 m_anchor;
  Box2 m_rectangle;
  DynamicIcon2D* m_drawRectHUD = nullptr;
};

}  // namespace Orbitor
