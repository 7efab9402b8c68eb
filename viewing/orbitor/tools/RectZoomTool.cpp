/*
 * Turns a dragged rectangle into a camera flight. A press stores the anchor and begins a history
 * step, moves and Ctrl changes rebuild the rectangle, and the release either drops it or lets
 * BeginShot pick a pivot and start the shot. From then on OnDraw is in charge: it draws the
 * growing rectangle while a shot is active and ends the step in the first frame without one. The
 * rectangle is kept after the release because the flight is drawn from it.
 */
#include "viewing/orbitor/tools/RectZoomTool.h"

#include <algorithm>

#include "viewing/orbitor/hud/PivotBall.h"
#include "viewing/orbitor/hud/RenderPass.h"
#include "viewing/orbitor/shots/moveShots.h"

namespace Orbitor {
namespace {

constexpr double kShotSeconds = 0.75;
constexpr float kCrosshairPixels = 10;

constexpr Renderer::MaterialParams kWhite{.renderState = Renderer::RenderState::WireOnTop};
constexpr Renderer::MaterialParams kBlack{
    .red = 0, .green = 0, .blue = 0, .renderState = Renderer::RenderState::WireOnTop};

void drawOutline(Renderer& renderer, const Box2& box, const Renderer::MaterialParams& material) {
  float corners[12];
  box.ToArray(corners, 0);
  renderer.RenderGeometry(4, corners, nullptr, &material);
}

void drawCrosshair(Renderer& renderer, float x, float y) {
  const float vertical[] = {x, y + kCrosshairPixels, 0, x, y - kCrosshairPixels, 0};
  const float horizontal[] = {x - kCrosshairPixels, y, 0, x + kCrosshairPixels, y, 0};
  renderer.RenderGeometry(2, vertical, nullptr, &kWhite);
  renderer.RenderGeometry(2, horizontal, nullptr, &kWhite);
}

}  // namespace

bool RectZoomTool::OnMouseDown(int x, int y) {
  m_anchor = Vector2(x, y);
  const bool animating = Tool::OnMouseDown(x, y);
  // A press during a flight counts as used but starts nothing.
  if (animating || IsOperating() || !IsConnected()) return animating;
  SetOperating(true);
  m_rectangle = Box2(m_anchor);
  GetOrbitor()->EndShotForDrag();
  Step().Begin();
  return true;
}

bool RectZoomTool::OnMouseMove(int x, int y) {
  // Clamps first, as the base handler stores the position that a later Ctrl change reads back.
  CheckCursorBounds(x, y);
  const bool animating = Tool::OnMouseMove(x, y);
  UpdateRectangle(x, y);
  return animating || IsOperating();
}

bool RectZoomTool::OnMouseUp(int x, int y) {
  CheckCursorBounds(x, y);
  const bool animating = Tool::OnMouseUp(x, y);
  // Cancel and Abort have already cleared this, so the release that follows them starts no flight.
  if (!IsOperating()) return animating;
  SetOperating(false);
  if (!IsConnected()) return false;
  GetOrbitor()->RequestApplicationUpdate();  // the rectangle goes in any case
  if (!WasMouseDragged() || m_rectangle.halfSize.x <= 0 || m_rectangle.halfSize.y <= 0)
    return false;
  BeginShot();
  return true;
}

bool RectZoomTool::OnKeyDown(KeyID key) {
  Tool::OnKeyDown(key);
  // The base handler must have recorded Ctrl by now, because IsCentered reads it. The rectangle
  // changes shape at once, without waiting for a move.
  if (key == KeyID::Ctrl) UpdateRectangle(GetMouseX(), GetMouseY());
  if (key == KeyID::Cancel) {
    SetOperating(false);
    if (GetOrbitor()) GetOrbitor()->RequestApplicationUpdate();
  }
  return true;
}

bool RectZoomTool::OnKeyUp(KeyID key) {
  Tool::OnKeyUp(key);
  if (key == KeyID::Ctrl) UpdateRectangle(GetMouseX(), GetMouseY());
  return true;
}

void RectZoomTool::Abort() {
  SetOperating(false);  // there is no operation to end
  ZoomTool::Abort();
}

Box2 RectZoomTool::Viewport() const { return GetOrbitor()->GetViewportAt(int(m_anchor.x)); }

// Changes the caller's coordinates in place. With Ctrl they stay as they are, since
// UpdateRectangle limits the size itself.
void RectZoomTool::CheckCursorBounds(int& x, int& y) const {
  if (IsCentered() || !GetOrbitor()) return;
  const Box2 viewport = Viewport();
  x = std::clamp(x, int(viewport.Min().x), int(viewport.Max().x));
  y = std::clamp(y, int(viewport.Min().y), int(viewport.Max().y));
}

void RectZoomTool::UpdateRectangle(int x, int y) {
  if (!IsOperating() || !GetOrbitor()) return;
  const Vector2 reach(std::abs(x - m_anchor.x), std::abs(y - m_anchor.y));
  if (IsCentered()) {
    const Vector2 viewport = Viewport().halfSize * 2;
    // The larger share sets the size, so the pointer is never outside the rectangle until the
    // limit is reached. In a viewport of 800 by 600, a reach of 200 and 60 gives shares of 0.25
    // and 0.1, hence half sizes of 200 and 150. At 0.5 the rectangle is as large as the viewport.
    const double share = std::max(reach.x / viewport.x, reach.y / viewport.y);
    m_rectangle = {m_anchor, viewport * std::min(share, 0.5)};
  } else {
    // Anchor and pointer are opposite corners: x from 100 to 300 gives a center of 200 and a half
    // size of 100.
    m_rectangle = {(m_anchor + Vector2(x, y)) * 0.5, reach * 0.5};
  }
  GetOrbitor()->RequestApplicationUpdate();
}

// The point of the scene in the rectangle comes to the middle of the view, and so much nearer that
// the rectangle fits.
void RectZoomTool::BeginShot() {
  CameraOperations& orbitor = *GetOrbitor();
  const Vector2 low = m_rectangle.Min(), high = m_rectangle.Max();
  // A hit reported for the rectangle as a whole comes first; without one, the pivot is picked
  // through its center.
  if (Vector3 hit; GetRenderer()->QueryScreenRectRaySceneIntersection(
          int(low.x), int(low.y), int(high.x), int(high.y), hit))
    orbitor.PlacePivot(hit);
  else
    PickPivot(int(m_rectangle.center.x), int(m_rectangle.center.y), PickRay::OfViewport);
  ShowPivotBall();  // to place and size it
  HidePivotBall();

  const CameraParameters& camera = orbitor.GetCameraParameters();
  // Must follow the placing of the pivot. In the camera's own frame, x and y are the moves that
  // bring the pivot to the middle of the view.
  const Vector3 pivot = ViewFrame(camera).ToLocal(camera.ToPivot());
  const Vector2 filled = m_rectangle.halfSize, whole = Viewport().halfSize;
  // The larger share decides, so that both sides fit. With a share of 0.25 and a pivot 100 ahead,
  // the camera moves forward by 75 and a quarter of the distance remains.
  const double share = std::max(filled.x / whole.x, filled.y / whole.y);
  orbitor.BeginShot(ZoomRectShotParameters{.duration = kShotSeconds,
                                           .moveRight = pivot.x,
                                           .moveUp = pivot.y,
                                           .moveForward = pivot.z * (1 - share)});
  SetAnimating(true);
}

void RectZoomTool::OnDraw() {
  Tool::OnDraw();
  if (!IsConnected()) return;
  if (IsOperating()) DrawRectangle(m_rectangle, IsCentered());
  if (!IsAnimating()) return;
  if (GetOrbitor()->IsShotActive()) {
    DrawFlight();
    Step().Continue();
  } else {
    SetAnimating(false);
    Step().End();
  }
}

// White inside black shows on any background.
void RectZoomTool::DrawRectangle(const Box2& rectangle, bool withCrosshair) {
  Renderer& renderer = *GetRenderer();
  const RenderPass pass{renderer, *GetOrbitor()};
  if (!pass) return;
  drawOutline(renderer, rectangle, kWhite);
  drawOutline(renderer, {rectangle.center, rectangle.halfSize + Vector2(1)}, kBlack);
  if (withCrosshair) drawCrosshair(renderer, m_anchor.x, m_anchor.y);
}

// The rectangle grows along with what it framed.
void RectZoomTool::DrawFlight() {
  // Null when the active shot is of another kind. Nothing is drawn then, though OnDraw still waits
  // for that shot to finish.
  const auto* shot = dynamic_cast<const ZoomRectShot*>(GetOrbitor()->GetActiveShot());
  Vector2 pivot;
  if (!shot || !GetRenderer()->ProjectToScreen(GetOrbitor()->GetCameraParameters().pivot, pivot))
    return;
  const double t = shot->GetProgress();
  DrawRectangle({m_rectangle.center * (1 - t) + pivot * t,
                 m_rectangle.halfSize * Math::LinearInterp(t, 1, shot->GetZoomFactor())},
                false);
}

}  // namespace Orbitor
