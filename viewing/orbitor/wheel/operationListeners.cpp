/*
 * Turns drags on a wheel's wedges into camera operations. A press hides the menu, stops a running
 * shot, lets Prepare set things up and, if that agrees, begins the operation of m_type; moves feed
 * it, and the release or an abort ends it and goes on to Finish, which closes the history step.
 * Forward adds a click, whose shot outlives the press and is normally finished from OnDraw. The
 * pivot pick runs no operation and moves the pivot directly during the drag.
 */
#include "viewing/orbitor/wheel/operationListeners.h"

#include <algorithm>
#include <utility>

#include "viewing/orbitor/camera/lens.h"
#include "viewing/orbitor/hud/heightGauge.h"
#include "viewing/orbitor/operations/moveOperations.h"
#include "viewing/orbitor/operations/zoomOperations.h"
#include "viewing/orbitor/tools/picking.h"
#include "viewing/orbitor/wheel/Helmdial.h"

namespace Orbitor {
namespace {

constexpr TextureID kForwardGauge{98}, kForwardHandle{99};
constexpr TextureID kRollDial{101};

// The measures of those pictures, in pixels from their centres.
constexpr double kGaugeHalfSize = 64;
constexpr double kForwardTrackStart = -50, kForwardTrackEnd = 16;
constexpr double kNeedleInner = 39.5, kNeedleOuter = 45.5, kNeedleHalfWidth = 1.5;

// Forward rests for this long a drag at the start and at the model, so that one can stop there.
constexpr int kForwardRestPixels = 200;
constexpr double kForwardClickSeconds = 0.5, kForwardClickShare = 1.0 / 3;

// Expects a direction of length 1, or the needle changes its size and place. With the centre at
// (100, 100) and the direction (0, 1) it covers x from 98.5 to 101.5 and y from 139.5 to 145.5.
// The corners go round the edge in order, three floats for each.
void drawNeedle(Renderer& renderer, const Vector2& center, const Vector2& direction) {
  static constexpr Renderer::MaterialParams kMaterial{
      0, 0, 0, 0.75f, TextureID::None, Renderer::RenderState::TwoSidedOnTop, 4};
  const Vector2 side = Vector2(-direction.y, direction.x) * kNeedleHalfWidth;
  const Vector2 inner = center + direction * kNeedleInner,
                outer = center + direction * kNeedleOuter;
  const Vector2 corners[] = {outer - side, inner - side, inner + side, outer + side};
  float positions[12] = {};
  for (int i = 0; i < 4; ++i) corners[i].ToArray(positions + 3 * i);
  renderer.RenderGeometry(4, positions, nullptr, &kMaterial);
}

}  // namespace

// The menu counts y upwards from 0, the camera operations downwards: in a view 600 high, 599
// becomes 0 and 0 becomes 599.
int OperationRegionListener::FlipY(int y) const { return m_menu->GetViewportHeight() - 1 - y; }

const Operation* OperationRegionListener::GetOperation() const {
  return m_operating ? GetOrbitor().GetActiveOperation(m_type) : nullptr;
}

// An override that returns false gets no operation and so no Finish at the release; it must do so
// before it has begun a step.
bool OperationRegionListener::Prepare(int, int) {
  Step().Begin();
  return true;
}

void OperationRegionListener::Finish() { Step().End(); }

void OperationRegionListener::OnLeftMouseDown(int x, int y) {
  RegionListener::OnLeftMouseDown(x, y);
  HideMenu();
  // This comes before Prepare, which may read the camera that the drag starts from.
  GetOrbitor().EndShotForDrag();
  m_operating = Prepare(x, y) && GetOrbitor().BeginOperation(m_type, x, FlipY(y));
}

void OperationRegionListener::OnMouseMove(int x, int y) {
  RegionListener::OnMouseMove(x, y);
  if (m_operating) GetOrbitor().UpdateOperationParams(x, FlipY(y), m_type);
}

void OperationRegionListener::OnLeftMouseUp(int x, int y) {
  RegionListener::OnLeftMouseUp(x, y);
  if (EndOperation()) Finish();
  ShowMenu();
}

void OperationRegionListener::Abort() {
  RegionListener::Abort();
  if (EndOperation()) Finish();
}

// Clearing m_operating first makes a second call return false, so a release after an abort doesn't
// run Finish again. The overrides set under this listener's key are taken back here, before the
// operation ends.
bool OperationRegionListener::EndOperation() {
  if (!std::exchange(m_operating, false)) return false;
  GetOrbitor().GetParameterOverrides().Restore(this);
  return GetOrbitor().EndOperation(m_type);
}

void ForwardRegionListener::HoldResources() {
  Hold({kForwardGauge, kForwardHandle});
  m_message = Hold(StringID::PointAtModel);
}

bool ForwardRegionListener::Prepare(int x, int y) {
  CameraOperations& orbitor = GetOrbitor();
  // A new press can come while the shot of the last click is still marked as running; its step has
  // to be closed before another begins.
  if (m_shotRunning) Finish();
  // Taken before the switch to perspective, so that the history step starts from the view the user
  // had. The step itself begins only after a hit, and a press beside the model leaves none.
  const CameraParameters before = orbitor.QuerySettledCamera();
  orbitor.AutoSwitchToPerspectiveProjection();
  orbitor.RecalculateSceneBounds();
  const ScenePick pick = pickScene(orbitor, GetRenderer(), x, y);
  if (!pick.onModel) return false;

  Step().Begin(before);
  CameraParameters camera = orbitor.GetCameraParameters();
  camera.pivot = pick.point;
  if (camera.IsOrthographic()) {  // the target slides to the depth of the point
    const Vector3 forward = camera.ToTarget().Normalized();
    // Only the depth counts: looking along (0, 0, -1) from a target at the origin, a point at (3,
    // 2, -5) gives 5 and a slide of (0, 0, -5). Position and target move together, which keeps
    // direction and distance.
    const Vector3 slide = forward * forward.Dot(pick.point - camera.target);
    camera.position += slide;
    camera.target += slide;
  }
  orbitor.PlaceCamera(camera);
  ShowPivotBall();

  using P = ApplicationParameters;
  ParameterOverrides& overrides = orbitor.GetParameterOverrides();
  overrides.Set(this, &P::ZoomInSnapSize, kForwardRestPixels);
  overrides.Set(this, &P::ZoomOutSnapSize, kForwardRestPixels);
  overrides.Set(this, &P::ZoomMinLimitMotion, true);
  overrides.Set(this, &P::ZoomSenseReversed, false);
  overrides.Set(this, &P::ZoomBackDistance, BackDistance(pick));
  return true;
}

// How far one may go back: up to the wall behind the camera, or else until the scene takes half of
// the view.
double ForwardRegionListener::BackDistance(const ScenePick& pick) const {
  const CameraParameters& camera = GetOrbitor().GetCameraParameters();
  const Vector3 forward = camera.ToTarget().Normalized();
  if (Vector3 wall; !camera.IsOrthographic() &&
                    GetRenderer().QueryRaySceneIntersection(pick.origin, -pick.direction, wall))
    return forward.Dot(camera.position - wall);
  const ApplicationParameters& parameters = GetOrbitor().GetApplicationParameters();
  double reach = 2 * parameters.SceneBoundingRadius;
  if (!camera.IsOrthographic()) {
    double narrowest = 90;  // an edge on the view axis or beyond it sets no limit
    for (double degrees : {camera.leftFov, camera.rightFov, camera.topFov, camera.bottomFov})
      if (degrees > 0) narrowest = std::min(narrowest, degrees);
    // At a distance d a half angle a shows d * tan(a), which is to be twice the radius. With a
    // radius of 10 and 45 degrees the reach is 20 / 1 = 20; if the scene's centre lies 5 ahead, 15
    // are left for going back.
    reach /= tanDegrees(narrowest);
  }
  return std::max(0.0, reach - forward.Dot(parameters.SceneCenter - camera.position));
}

void ForwardRegionListener::OnLeftMouseUp(int x, int y) {
  // A drag leaves EndOperation to the base class. So does a press that missed the model, for which
  // the base finds nothing to end and just shows the menu. What remains is a click: its operation
  // is over, but its step stays open until the shot is finished.
  if (IsMouseDrag() || !EndOperation()) return OperationRegionListener::OnLeftMouseUp(x, y);
  RegionListener::OnLeftMouseUp(x, y);
  GetOrbitor().BeginShot(
      ZoomShotParameters{.duration = kForwardClickSeconds, .amount = kForwardClickShare});
  m_shotRunning = true;
  SuspendMenu();
}

void ForwardRegionListener::Finish() {
  // Only the suspension is lifted and the menu stays hidden, because Prepare calls this at the
  // start of a new drag. OnDraw shows the menu itself.
  if (std::exchange(m_shotRunning, false)) m_menu->SetSuspendUpdateActiveRegion(false);
  HidePivotBall();
  Step().End();
}

void ForwardRegionListener::Abort() {
  OperationRegionListener::Abort();
  // Only one of the two calls can reach Finish: Prepare clears a running shot before an operation
  // begins, and a click ends its operation before the shot.
  if (m_shotRunning) Finish();
}

void ForwardRegionListener::OnDraw() {
  if (m_shotRunning && !GetOrbitor().IsShotActive()) {
    Finish();
    ShowMenu();
  }
  if (m_shotRunning || GetOperation()) {
    if (const RenderPass pass = m_menu->BeginOverlay()) DrawGauge();
    Step().Continue();
  } else if (IsMouseDown()) {
    GetRenderer().SetCursorID(CursorID::OffModel);
    if (const RenderPass pass = m_menu->BeginOverlay()) DrawMessage(m_message);
  }
}

// 0 at the press and 1 at the model.
double ForwardRegionListener::Progress() const {
  if (const auto* zoom = dynamic_cast<const ZoomOperation*>(GetOperation()))
    return zoom->GetLimitProgress();
  // Without an operation the cast above gives null and the shot is asked; at 0.6 of its run the
  // gauge stands at 0.3.
  const Shot* shot = GetOrbitor().GetActiveShot();
  return shot ? shot->GetProgress() / 2 : 0;
}

// The track runs into the distance, so the handle shrinks on its way.
void ForwardRegionListener::DrawGauge() const {
  constexpr double kDropPixels = 22, kGaugeOpacity = 0.8;
  constexpr double kHandleAtStart = 70, kHandleAtEnd = 18, kSmallestHandle = 10;
  const Vector2 center(m_mouseDownX, m_mouseDownY - kDropPixels);
  drawTexture(GetRenderer(), kForwardGauge, {center, {kGaugeHalfSize, 2 * kGaugeHalfSize}},
              kGaugeOpacity);
  // Halfway, at 0.5, the handle is 44 pixels wide and sits 17 below the gauge's centre.
  const double t = Progress();
  const double side =
      std::max(Math::LinearInterp(t, kHandleAtStart, kHandleAtEnd), kSmallestHandle);
  const Vector2 along(0, Math::LinearInterp(t, kForwardTrackStart, kForwardTrackEnd));
  drawTexture(GetRenderer(), kForwardHandle, {center + along, Vector2(side / 2)});
}

void HeightRegionListener::HoldResources() {
  Hold({kHeightGauge, kHeightStartHandle, kHeightHandle});
}

double HeightRegionListener::HeightFraction() const {
  const auto* height = dynamic_cast<const HeightOperation*>(GetOperation());
  return height ? height->GetHeightFraction() : 0.5;
}

void HeightRegionListener::OnLeftMouseDown(int x, int y) {
  OperationRegionListener::OnLeftMouseDown(x, y);
  // Read after the base class has begun the operation; before that HeightFraction would give its
  // fallback of 0.5.
  m_startFraction = HeightFraction();
}

void HeightRegionListener::OnDraw() {
  if (!GetOperation()) return;
  Step().Continue();
  if (const RenderPass pass = m_menu->BeginOverlay())
    drawHeightGauge(GetRenderer(), m_menu->Wrapped(m_mouseDownX, m_mouseDownY), m_startFraction,
                    HeightFraction());
}

void RollRegionListener::HoldResources() { Hold({kRollDial}); }

bool RollRegionListener::Prepare(int, int) {
  Step().Begin();
  ShowPivotBall();
  return true;
}

void RollRegionListener::Finish() {
  HidePivotBall();
  Step().End();
}

void RollRegionListener::OnDraw() {
  if (!GetOperation()) return;
  const CameraParameters& camera = GetOrbitor().GetCameraParameters();
  const ViewFrame frame(camera);
  const Vector3 pivot = frame.ToLocal(camera.ToPivot());
  const Vector2 viewport(m_menu->GetViewportWidth(), m_menu->GetViewportHeight());
  const Vector2 half = viewHalfExtents(camera, pivot.z, viewport);
  if (!(half.x > 0 && half.y > 0)) return;  // the pivot is not before the eye
  // The quotient runs from -1 to 1 across the view. In a width of 801 a pivot on the axis gives
  // 400.5, cut to 400 so that the dial sits on whole pixels.
  const Vector2 center(std::trunc((1 + pivot.x / half.x) / 2 * viewport.x),
                       std::trunc((1 + pivot.y / half.y) / 2 * viewport.y));
  // The old up direction seen in the present view: the needle points straight up at the press and
  // then turns against the roll, marking where up was.
  const Vector3 startUp = frame.ToLocal(GetOperation()->GetStartCamera().up);
  if (const RenderPass pass = m_menu->BeginOverlay()) {
    drawTexture(GetRenderer(), kRollDial, {center, Vector2(kGaugeHalfSize)});
    drawNeedle(GetRenderer(), center, Vector2(startUp.x, startUp.y).Normalize());
  }
}

void PivotPickRegionListener::OnLeftMouseDown(int x, int y) {
  RegionListener::OnLeftMouseDown(x, y);
  HideMenu();
  if (PivotBall* ball = m_wheel->GetPivotBall()) ball->SetLabel(StringID::PivotLabel);
  // Saved before the first Pick, which may already move the pivot.
  m_savedPivot = GetOrbitor().RefreshCamera().pivot;
  Pick(x, y);
}

void PivotPickRegionListener::OnMouseMove(int x, int y) {
  RegionListener::OnMouseMove(x, y);
  if (IsMouseDown()) Pick(x, y);
}

void PivotPickRegionListener::Pick(int x, int y) {
  const bool inside =
      x >= 0 && y >= 0 && x < m_menu->GetViewportWidth() && y < m_menu->GetViewportHeight();
  const ScenePick pick = inside ? pickScene(GetOrbitor(), GetRenderer(), x, y) : ScenePick();
  // A point that PlacePivot refuses counts as off the model too.
  m_onModel = pick.onModel && GetOrbitor().PlacePivot(pick.point);
  m_onModel ? ShowPivotBall() : HidePivotBall();
  GetOrbitor().RequestApplicationUpdate();
}

void PivotPickRegionListener::OnLeftMouseUp(int x, int y) {
  RegionListener::OnLeftMouseUp(x, y);
  Finish();
  ShowMenu();
}

void PivotPickRegionListener::Abort() {
  // Without a press there is nothing to undo, and Finish could put back a pivot saved in an
  // earlier one.
  if (IsMouseDown()) Finish();
  RegionListener::Abort();
}

void PivotPickRegionListener::Finish() {
  HidePivotBall();
  // The last Pick decides: a drag that crosses the model but ends beside it gets the old pivot
  // back.
  if (!m_onModel) GetOrbitor().PlacePivot(m_savedPivot);
}

void PivotPickRegionListener::OnDraw() {
  if (IsMouseDown() && !m_onModel) GetRenderer().SetCursorID(CursorID::OffModel);
}

}  // namespace Orbitor
