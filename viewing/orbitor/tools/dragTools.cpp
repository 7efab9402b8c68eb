/*
 * Turns mouse drags into camera operations. The press opens the step, lets the tool prepare its
 * pivot or parameter overrides and only then begins the operation. Moves feed it positions, and a
 * release, an abort or a second press goes through EndDrag, which undoes this again. The orbit,
 * pan and look tools differ mainly in what they prepare and put back. LookMoveTool runs a second
 * operation, Slide, beside Look and feeds it from the arrow keys while the drag lasts.
 */
#include "viewing/orbitor/tools/dragTools.h"

#include "viewing/orbitor/camera/CameraOperations.h"

namespace Orbitor {

void DragTool::OnDraw() {
  Tool::OnDraw();
  if (IsOperating()) Step().Continue();
}

bool DragTool::OnMouseDown(int x, int y) {
  if (Tool::OnMouseDown(x, y)) return true;
  if (!IsConnected()) return false;
  if (IsOperating()) EndDrag();  // its release never came
  SetOperating(true);
  GetOrbitor()->EndShotForDrag();
  Step().Begin();
  PrepareDrag(x, y);
  GetOrbitor()->BeginOperation(m_type, x, FlipY(y));
  return true;
}

bool DragTool::OnMouseMove(int x, int y) {
  const bool animating = Tool::OnMouseMove(x, y);
  if (!IsOperating() || !GetOrbitor()) return animating;
  // A constrained orbit passes the row of the press here, so moving up or down adds no tilt.
  GetOrbitor()->UpdateOperationParams(x, FlipY(DragRow(y)), m_type);
  return true;
}

bool DragTool::OnMouseUp(int x, int y) {
  const bool animating = Tool::OnMouseUp(x, y);
  if (!IsOperating()) return animating;
  EndDrag();
  return true;
}

void DragTool::Abort() {
  Tool::Abort();
  if (IsOperating()) EndDrag();
}

// Clears the flag first, so a tool whose orbitor is gone still stops operating. FinishDrag comes
// after EndOperation, so PanTool moves the pivot back only once the pan has ended.
void DragTool::EndDrag() {
  SetOperating(false);
  if (!GetOrbitor()) return;
  GetOrbitor()->EndOperation(m_type);
  FinishDrag();
  GetOrbitor()->GetParameterOverrides().Restore(this);
  Step().End();
}

void OrbitTool::PrepareDrag(int, int) {
  using P = ApplicationParameters;
  CameraOperations& orbitor = *GetOrbitor();
  orbitor.ConstrainPivotToViewport();
  ShowPivotBall();
  ParameterOverrides& overrides = orbitor.GetParameterOverrides();
  // Constrained sets preserve but not align, a turntable sets both, and a free orbit sets neither.
  overrides.Set(this, &P::PreserveOrbitUpDirection, m_constrained || m_preserveSceneUp);
  overrides.Set(this, &P::AlignOrbitUpDirection, !m_constrained && m_preserveSceneUp);
  if (!m_constrained) return;
  overrides.Set(this, &P::DoCustomOrbit, true);
  overrides.Set(this, &P::CustomOrbitFront, orbitor.GetWorldFrontDirection());
  overrides.Set(this, &P::CustomOrbitUp, orbitor.GetWorldUpDirection());
}

void OrbitTool::FinishDrag() { HidePivotBall(); }

void PanTool::PrepareDrag(int x, int y) {
  m_savedPivot = GetOrbitor()->RefreshCamera().pivot;
  PickPivot(x, y, PickRay::OfViewport);
}

void PanTool::FinishDrag() { GetOrbitor()->PlacePivot(m_savedPivot); }

void LookTool::PrepareDrag(int, int) {
  ParameterOverrides& overrides = GetOrbitor()->GetParameterOverrides();
  overrides.Set(this, &ApplicationParameters::LookInvertVerticalAxis, m_invertVerticalAxis);
  overrides.Set(this, &ApplicationParameters::AlignOrbitUpDirection, m_alignUpDirection);
}

bool LookMoveTool::OnMouseDown(int x, int y) {
  const bool used = LookTool::OnMouseDown(x, y);
  // SetSlideKey ignores keys outside a drag, so a key released after the last drag would still
  // count as held without this reset.
  m_keys = {};
  if (IsOperating() && GetOrbitor()) GetOrbitor()->BeginOperation(OperationType::Slide, 0, 0);
  return used;
}

void LookMoveTool::FinishDrag() { GetOrbitor()->EndOperation(OperationType::Slide); }

bool LookMoveTool::OnKeyDown(KeyID key) {
  return LookTool::OnKeyDown(key) || SetSlideKey(key, true);
}

bool LookMoveTool::OnKeyUp(KeyID key) { return LookTool::OnKeyUp(key) || SetSlideKey(key, false); }

bool LookMoveTool::SetSlideKey(KeyID key, bool down) {
  if (!IsOperating()) return false;
  switch (key) {
    case KeyID::Up:
      m_keys.forward = down;
      break;
    case KeyID::Down:
      m_keys.back = down;
      break;
    case KeyID::Right:
      m_keys.right = down;
      break;
    case KeyID::Left:
      m_keys.left = down;
      break;
    default:
      return false;
  }
  UpdateSlide();
  return true;
}

// A key acts like a pointer held about a viewport away from the press.
void LookMoveTool::UpdateSlide() {
  constexpr double kPixelsPerKey = 1000, kMostPixels = 1e9;  // the latter fits an int
  if (!GetOrbitor()) return;
  // Clamped before the cast, as a double beyond the range of int has no defined conversion. A
  // factor of 0.4 gives 400 pixels, so Up with Left sends (-400, 400), and opposite keys cancel
  // out.
  const int pixels = int(Math::Clamp(m_speedFactor * kPixelsPerKey, -kMostPixels, kMostPixels));
  GetOrbitor()->UpdateOperationParams((m_keys.right - m_keys.left) * pixels,
                                      (m_keys.forward - m_keys.back) * pixels,
                                      OperationType::Slide);
}

}  // namespace Orbitor
