/*
 * Turns a press into a trip through the history of camera positions. The press starts m_showTimer;
 * when that fires, or the mouse moves far enough, the timeline opens, and from then on each move
 * slides its bracket and places the camera to match. A release while the timeline is still shut
 * counts as a click, which flies back one element and shows the timeline until m_hideTimer closes
 * it. Whether the timeline is open is thus what tells a hold from a click.
 */
#include "viewing/orbitor/wheel/RewindRegionListener.h"

#include <cstdlib>

#include "viewing/orbitor/wheel/Helmdial.h"

namespace Orbitor {
namespace {

constexpr StringID kEmptyMessage{33}, kBracketLabel{52};

// A press that lasts this long or moves this far is no click.
constexpr double kHoldSeconds = 0.25;
constexpr int kDragPixels = 4;
// Used for both the flight back and the hide timer, so the timeline stays up for as long as the
// flight is set to last.
constexpr double kStepSeconds = 0.5;
constexpr double kLabelDistancePixels = 76;

}  // namespace

RewindHistory& RewindRegionListener::History() const { return *m_wheel->GetHistory(); }

void RewindRegionListener::HoldResources() {
  using H = RewindHistory;
  Hold({H::kFrameTexture, H::kLitFrameTexture, H::kBracketTexture, H::kSnappedBracketTexture,
        H::kPlaceholderTexture});
  m_bracketLabel = Hold(kBracketLabel);
  m_emptyMessage = Hold(kEmptyMessage);
}

// Reached from the timer, from a drag and from StepBack, whichever comes first. It stops the timer
// so that a drag leaves no late call, and opens at the point of the press even if the mouse has
// moved on.
void RewindRegionListener::OpenTimeline() {
  m_showTimer.Stop();
  if (History().IsTimelineOpen()) return;
  History().UpdateThumbnails();
  History().OpenTimeline(Vector2(m_mouseDownX, m_mouseDownY), GetOrbitor().QuerySettledCamera());
  GetOrbitor().RequestApplicationUpdate();
}

// The timers and the suspended menu are reset even when no timeline is open, so it can be called
// from any state.
void RewindRegionListener::CloseTimeline() {
  m_showTimer.Stop();
  m_hideTimer.Stop();
  m_menu->SetSuspendUpdateActiveRegion(false);
  if (!History().IsTimelineOpen()) return;
  History().CloseTimeline(Vector2(m_mouseX, m_mouseY));
  GetOrbitor().RequestApplicationUpdate();
}

void RewindRegionListener::HideTimelineTimer::OnTimer() {
  m_owner->CloseTimeline();
  m_owner->ShowMenu();
}

void RewindRegionListener::OnLeftMouseDown(int x, int y) {
  RegionListener::OnLeftMouseDown(x, y);
  CloseTimeline();  // of the click before, so that each of several quick clicks counts
  SuspendMenu();
  m_showTimer.Start(kHoldSeconds, false);
}

void RewindRegionListener::OnMouseMove(int x, int y) {
  RegionListener::OnMouseMove(x, y);
  if (!IsMouseDown()) return;
  // The larger of the two axis distances counts: 3 pixels right and 3 up is still a click, 4 along
  // one axis opens the timeline.
  if (std::max(std::abs(x - m_mouseDownX), std::abs(y - m_mouseDownY)) >= kDragPixels)
    OpenTimeline();
  if (!History().IsTimelineOpen()) return;
  History().SlideTimeline(Vector2(x, y));
  CameraParameters camera;
  if (!History().GetInterpolatedCamera(camera)) return;
  GetOrbitor().EndShot();  // or it would take the camera back in the next frame
  GetOrbitor().PlaceCamera(camera);
  GetOrbitor().RequestApplicationUpdate();
}

void RewindRegionListener::OnLeftMouseUp(int x, int y) {
  RegionListener::OnLeftMouseUp(x, y);
  if (!History().IsTimelineOpen()) return StepBack();
  const Vector2 bracket = History().GetBracketPosition();
  CloseTimeline();
  // Any move during the press counts as a drag here, so only a motionless hold leaves the cursor
  // where it was.
  if (IsMouseDrag()) {  // the wheel comes back where the user is looking
    GetRenderer().SetMousePosition(int(bracket.x), int(bracket.y));
    m_menu->OnMouseMove(int(bracket.x), int(bracket.y));
  }
  ShowMenu();
}

// With no earlier element there is no flight, but the timeline still opens and closes again by the
// timer.
void RewindRegionListener::StepBack() {
  CameraParameters camera;
  if (History().ShiftBackOneElement() && History().GetTransitionCamera(camera))
    GetOrbitor().BeginShot(TransitionShotParameters{camera, 1, kStepSeconds});
  OpenTimeline();
  m_hideTimer.Start(kStepSeconds, false);
}

void RewindRegionListener::Abort() {
  // Has to run before the base handler, which clears the button state tested here. The timer is
  // tested too because after a click the button is already up while the timeline still shows.
  if (IsMouseDown() || m_hideTimer.IsRunning()) CloseTimeline();
  RegionListener::Abort();
}

void RewindRegionListener::OnDraw() {
  if (!IsMouseDown() && !m_hideTimer.IsRunning()) return;
  History().Draw(GetOrbitor().GetCameraParameters());
  const RenderPass pass = m_menu->BeginOverlay();
  if (!pass) return;
  if (History().IsTimelineEmpty())
    DrawMessage(Parameters().showMessages ? m_emptyMessage : nullptr);
  else if (History().IsTimelineOpen() && !m_hideTimer.IsRunning())
    DrawBracketLabel();
}

// The label stands below the bracket, where there is room for it.
void RewindRegionListener::DrawBracketLabel() const {
  if (!m_bracketLabel || !(Parameters().showCursorLabels || IsOnBasicWheel())) return;
  const Vector2 bracket = History().GetBracketPosition();
  // With y running up, a bracket at 200 has its label at 124, while one at 50 has no room below
  // and gets it above, at 126.
  const double side = bracket.y < kLabelDistancePixels ? 1 : -1;
  m_bracketLabel->SetPosition(bracket + Vector2(0, side * kLabelDistancePixels));
  GetRenderer().RenderDynamicIcon2D(m_bracketLabel);
}

}  // namespace Orbitor
