#pragma once

#include "viewing/orbitor/common/ids.h"
#include "viewing/orbitor/rewind/NavigationStep.h"
#include "viewing/orbitor/tools/picking.h"
#include "viewing/orbitor/values/Vector2.h"

namespace Orbitor {

class CameraOperations;
class DynamicIcon2D;
class PivotBall;
class Renderer;
class RewindHistory;

// Turns the input of a view into operations and shots, and draws hints beside the pointer and at
// the foot of the view. Positions are viewport pixels with y running up. A handler answers true
// when it has used the event; an override calls the base handler first. All pointers are borrowed.
class Tool {
 public:
  virtual ~Tool() = default;

  virtual void SetOrbitor(CameraOperations* orbitor) { m_orbitor = orbitor; }
  virtual void SetRenderer(Renderer* renderer) { m_renderer = renderer; }
  virtual void SetRewindHistory(RewindHistory* history) { m_rewindHistory = history; }

  virtual void OnDraw();
  // These four keep track of the mouse, and answer whether the tool is animating.
  virtual bool OnMouseMove(int x, int y);
  virtual bool OnMouseWheel(int x, int y, int delta);
  virtual bool OnMouseDown(int x, int y);
  virtual bool OnMouseUp(int x, int y);
  // These keep track of Shift and Ctrl, and answer false.
  virtual bool OnKeyDown(KeyID key);
  virtual bool OnKeyUp(KeyID key);
  // Neither ends a drag.
  virtual void Activate() {}
  virtual void Deactivate() {}
  // For a tool that will get no release and no further frame: it ends what it has begun, and begins
  // nothing. A shot plays on.
  virtual void Abort() { m_mouseDown = false; }

  CameraOperations* GetOrbitor() const { return m_orbitor; }
  Renderer* GetRenderer() const { return m_renderer; }
  RewindHistory* GetRewindHistory() const { return m_rewindHistory; }
  void SetPivotBall(PivotBall* ball) { m_pivotBall = ball; }
  PivotBall* GetPivotBall() const { return m_pivotBall; }
  void SetMouseHUD(DynamicIcon2D* icon) { m_mouseHUD = icon; }
  DynamicIcon2D* GetMouseHUD() const { return m_mouseHUD; }
  void SetViewportHUD(DynamicIcon2D* icon) { m_viewportHUD = icon; }
  DynamicIcon2D* GetViewportHUD() const { return m_viewportHUD; }
  // Shifts the viewport hint of every tool in the process.
  static void SetViewHUDOffsetAll(const Vector2& offset);

  CursorID GetCursorID() const { return m_cursor; }
  bool WantCursorWrapping() const { return m_wrapCursor && m_operating; }

  int GetMouseX() const { return m_mouseX; }
  int GetMouseY() const { return m_mouseY; }
  int GetMouseDownX() const { return m_mouseDownX; }
  int GetMouseDownY() const { return m_mouseDownY; }
  bool IsMouseDown() const { return m_mouseDown; }
  // Whether the mouse has been dragged beyond the dead zone since the last press.
  bool WasMouseDragged() const { return m_mouseDragged; }
  bool IsMouseDragging() const { return m_mouseDown && m_mouseDragged; }
  void SetMouseDragDeadZone(int pixels) { m_dragDeadZone = pixels; }
  int GetMouseDragDeadZone() const { return m_dragDeadZone; }
  bool IsShiftKeyDown() const { return m_shiftDown; }
  bool IsCtrlKeyDown() const { return m_ctrlDown; }

  // True from a press that starts an operation to its release.
  bool IsOperating() const { return m_operating; }
  // True while a shot of this tool plays; presses are swallowed then.
  bool IsAnimating() const { return m_animating; }

 protected:
  Tool() = default;

  void SetCursorID(CursorID cursor) { m_cursor = cursor; }
  void SetWrapCursor(bool wrap) { m_wrapCursor = wrap; }
  void SetOperating(bool operating) { m_operating = operating; }
  void SetAnimating(bool animating) { m_animating = animating; }
  void SetDrawOnlyWhileOperating(bool only) { m_drawOnlyWhileOperating = only; }
  void SetViewHUDOffset(const Vector2& offset) { m_viewHUDOffset = offset; }

  // It has camera operations and a renderer, as the three below need.
  bool IsConnected() const { return m_orbitor && m_renderer; }
  // The y of an operation, which runs down.
  int FlipY(int y) const;
  // Makes the scene point under the pointer the pivot, or else the one in the plane of the target.
  void PickPivot(int x, int y, PickRay ray);
  // Shows the ball at the pivot of the working camera; nothing without a ball.
  void ShowPivotBall();
  void HidePivotBall();
  NavigationStep Step() const { return {m_orbitor, m_rewindHistory}; }

 private:
  void DrawHUDs();

  CameraOperations* m_orbitor = nullptr;
  Renderer* m_renderer = nullptr;
  RewindHistory* m_rewindHistory = nullptr;
  PivotBall* m_pivotBall = nullptr;
  DynamicIcon2D* m_mouseHUD = nullptr;
  DynamicIcon2D* m_viewportHUD = nullptr;
  Vector2 m_viewHUDOffset;
  CursorID m_cursor = CursorID::NoRequest;
  bool m_wrapCursor = true;
  int m_mouseX = -1, m_mouseY = -1;
  int m_mouseDownX = 0, m_mouseDownY = 0;
  int m_dragDeadZone = 0;
  bool m_mouseDown = false, m_mouseDragged = false;
  bool m_shiftDown = false, m_ctrlDown = false;
  bool m_operating = false, m_animating = false;
  bool m_drawOnlyWhileOperating = true;
};

// Does nothing: for a button whose action happens elsewhere.
class DummyTool : public Tool {};

// A coordinate of a pointer that has run over the edges, brought back to 0 .. size - 1.
inline int wrapIntoViewport(int coordinate, int size) {
  const int wrapped = coordinate % size;
  return wrapped < 0 ? wrapped + size : wrapped;
}

}  // namespace Orbitor
