/*
 * Keeps a ball, its halo and a label on the camera's pivot. Each drawing moves the ball to the
 * current pivot and works out its opacity and the label's place afresh, but not its size: fading
 * is measured against the size left by the last UpdateSize. The models go into a scene pass, the
 * label into an overlay pass after it. A delayed hiding ends in the same SetVisible that callers
 * use.
 */
#include "viewing/orbitor/hud/PivotBall.h"

#include "viewing/orbitor/camera/lens.h"
#include "viewing/orbitor/hud/RenderPass.h"

namespace Orbitor {
namespace {

// The ball's size, as a share of the longer side of one display.
constexpr double kShareOfView = 0.025;
// The ball fades once the view has shrunk to this share of what it was sized for.
constexpr double kFadeBelow = 0.25;

// The share of the view that lies on the low side of its axis.
double shareBelowAxis(double lowDegrees, double highDegrees) {
  // Tangents, because distances on a flat picture grow with them: 45 degrees on both sides gives 1
  // / (1 + 1) = 0.5. A sum of zero can't be divided by and counts as centred.
  const double low = tanDegrees(lowDegrees), whole = low + tanDegrees(highDegrees);
  return whole != 0 ? low / whole : 0.5;
}

}  // namespace

void PivotBallHideTimer::OnTimer() {
  m_owner->SetVisible(false);
  if (CameraOperations* orbitor = m_owner->GetOrbitor()) orbitor->RequestApplicationUpdate();
}

PivotBall::PivotBall() {
  // Drawing overwrites both alphas, so only the colours set here last.
  m_ball.GetMaterial() = {.red = 0, .green = 1, .blue = 0, .alpha = 1};
  m_halo.GetMaterial() = {.red = 0, .green = 0.25f, .blue = 0, .alpha = 0.5f};
  m_ball.visible = m_halo.visible = false;
}

bool PivotBall::Create() {
  if (!m_renderer) return false;
  if (!m_labelIcon) m_labelIcon = m_renderer->GetStringTexture(m_label);
  return true;
}

bool PivotBall::Destroy() {
  // Comes before the renderer check, so that no pending hiding is left even when this returns
  // false.
  m_hideTimer.Stop();
  if (!m_renderer) return false;
  if (m_labelIcon) {
    // The null it returns clears the pointer before ApplyTextureUsage can destroy the icon.
    m_labelIcon = m_renderer->ReleaseStringTexture(m_label);
    m_renderer->ApplyTextureUsage();
  }
  return true;
}

void PivotBall::SetLabel(StringID label) {
  if (label == m_label) return;
  if (m_renderer) {
    if (m_labelIcon) m_renderer->ReleaseStringTexture(m_label);
    m_labelIcon = m_renderer->GetStringTexture(label);
  }
  m_label = label;
}

void PivotBall::SetVisible(bool visible) {
  if (visible && !m_visibilityAllowed) return;
  // A hiding still pending would otherwise hide a ball that has just been shown again. A refused
  // request returns earlier and leaves the timer running.
  m_hideTimer.Stop();
  m_ball.visible = m_halo.visible = visible;
}

void PivotBall::ShowAtPivot(const CameraParameters& camera) {
  // The position must come first, since UpdateSize measures the view at the ball.
  SetPosition(camera.pivot);
  UpdateSize(camera);
  SetVisible(true);
}

bool PivotBall::Hide(double delaySeconds) {
  if (!IsVisible()) return false;
  // A delay that is zero, negative or NaN, or a timer that doesn't start, hides the ball at once.
  if (!(delaySeconds > 0 && m_hideTimer.Start(delaySeconds, false))) SetVisible(false);
  return true;
}

Vector2 PivotBall::ViewSizeAtBall(const CameraParameters& camera) const {
  return viewSize(camera,
                  camera.ToTarget().Normalized().Dot(m_ball.GetPosition() - camera.position));
}

void PivotBall::UpdateSize(const CameraParameters& camera) {
  Vector2 size = ViewSizeAtBall(camera);
  if (m_orbitor)
    for (int axis : {0, 1}) size[axis] /= m_orbitor->GetApplicationParameters().DisplayWall[axis];
  m_ball.SetSize(kShareOfView * std::max(size.x, size.y));
}

void PivotBall::UpdateOpacity(const CameraParameters& camera) {
  const Vector2 view = ViewSizeAtBall(camera);
  const double fittingSize = kShareOfView * std::max(view.x, view.y), size = m_ball.GetSize();
  // A ball sized for a view of 20 is 0.5 large. In a view of 2.5 the fitting size is 0.0625 and
  // the ratio 0.125, halfway up the fade. The size check avoids a division by zero.
  m_ball.GetMaterial().alpha =
      size > kEpsilon ? Math::EaseClamp(fittingSize / size, 0, kFadeBelow) : 0;
}

void PivotBall::UpdateLabelPosition(const CameraParameters& camera, int width, int height) {
  const Vector3 ball = ViewFrame(camera).ToLocal(m_ball.GetPosition() - camera.position);
  // At or behind the camera there is no place to project to, so the label goes wholly past the
  // lower left corner.
  if (ball.z <= 0)
    return m_labelIcon->SetPosition({-m_labelIcon->GetWidth(), -m_labelIcon->GetHeight()});
  const Vector2 half = viewHalfExtents(camera, ball.z, Vector2(width, height));
  const auto [columns, rows, column, row] = m_orbitor->GetApplicationParameters().DisplayWall;
  const double x = shareBelowAxis(camera.leftFov, camera.rightFov) * (1 + ball.x / half.x);
  const double y = shareBelowAxis(camera.bottomFov, camera.topFov) * (1 + ball.y / half.y);
  // Lifts the label by half the ball's size on screen and a quarter of its own height. With size
  // 0.5, half.y 10, one row and height 800 the ball's part is 10 pixels.
  const double above = m_ball.GetSize() / 4 / half.y * rows * height + m_labelIcon->GetHeight() / 4;
  // From a share of the whole wall to pixels of this display: x = 0.75 on the second of two
  // columns gives 0.75 * 2 - 1 = 0.5, its middle.
  m_labelIcon->SetPosition({(x * columns - column) * width, (y * rows - row) * height + above});
}

void PivotBall::Draw() {
  if (!IsVisible() || !m_orbitor || !m_renderer) return;
  const CameraParameters& camera = m_orbitor->GetCameraParameters();
  const ApplicationParameters& parameters = m_orbitor->GetApplicationParameters();
  m_ball.SetPosition(camera.pivot);
  UpdateOpacity(camera);
  const Box2 viewport =
      RenderPass::ViewportBox(parameters, Vector2(parameters.ViewportX, parameters.ViewportY));
  // The pass ends with this statement, before the overlay pass begins.
  if (const RenderPass pass{*m_renderer, viewport, camera, Renderer::RenderMode::SceneCamera})
    DrawModels();
  if (!m_labelIcon) return;
  const Vector2 size = parameters.GetViewportSize();
  UpdateLabelPosition(camera, int(size.x), int(size.y));
  if (const RenderPass pass{*m_renderer, viewport, camera, Renderer::RenderMode::Overlay})
    m_renderer->RenderDynamicIcon2D(m_labelIcon);
}

// The halo is drawn twice: faint where the model hides it, stronger where it lies open.
void PivotBall::DrawModels() {
  m_halo.SetPosition(m_ball.GetPosition());
  m_halo.SetSize(m_ball.GetSize());
  m_halo.GetMaterial().alpha = m_ball.GetMaterial().alpha / 2;
  for (const auto state : {Renderer::RenderState::SolidNoDepth, Renderer::RenderState::Solid}) {
    m_halo.GetMaterial().renderState = state;
    m_renderer->RenderIcon3D(&m_halo);
  }
  m_renderer->RenderIcon3D(&m_ball);
}

}  // namespace Orbitor
