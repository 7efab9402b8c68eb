// How a toolbar glides, grows and fades.
#include <algorithm>
#include <utility>

#include "viewing/orbitor/bar/Toolbar.h"
#include "viewing/orbitor/camera/CameraOperations.h"

namespace Orbitor {
namespace {

void animate(ChangingInTimeValueChain& value, double from, double to, double seconds) {
  value.Clear();
  value.Add({from, to, seconds, ChangingInTimeValue::Linear});
  value.Start();
}

// A value that is on its way goes on to its old target; a later layout gives it the new one.
void glideTo(ChangingInTimeValueChain& value, double target, double seconds) {
  const double now = value.GetValue();
  if (value.IsChangingInTime()) return;
  if (std::abs(now - target) > kEpsilon)
    animate(value, now, target, seconds);
  else
    value = target;
}

void moveTo(ChangingInTimeVector2& value, const Vector2& target, bool animated, double seconds) {
  if (animated) {
    glideTo(value.x, target.x, seconds);
    glideTo(value.y, target.y, seconds);
  } else {
    value.x = target.x;
    value.y = target.y;
  }
}

}  // namespace

std::atomic<double> Toolbar::sFadeDistanceFactor = DEFAULT_FADE_DISTANCE_FACTOR;
std::atomic<double> Toolbar::sFadeStepValue = DEFAULT_FADE_STEP_VALUE;

void Toolbar::SetFadeDistanceFactor(double factor) {
  if (factor > 0) sFadeDistanceFactor = factor;
}

void Toolbar::SetFadeStepValue(double step) {
  if (0 <= step && step <= 1) sFadeStepValue = step;
}

void Toolbar::SetBoundsCenter(const Vector2& center) {
  moveTo(m_bounds.center, center, m_wantAnimation && m_positionGlide.wanted,
         POSITION_ANIMATION_TIME);
  m_positionGlide.inProgress |= m_bounds.center.IsChangingInTime();
}

void Toolbar::SetBoundsExtent(const Vector2& halfSize) {
  moveTo(m_bounds.halfSize, halfSize, m_wantAnimation && m_sizeGlide.wanted, SIZE_ANIMATION_TIME);
  m_sizeGlide.inProgress |= m_bounds.halfSize.IsChangingInTime();
}

void Toolbar::SetVisible(bool visible) {
  m_opacity.Stop();
  if (std::exchange(m_visible, visible) == visible) return;
  if (m_wantAnimation) {
    animate(m_opacity, visible ? 0 : m_opacity.GetValue(),
            visible ? GetOpacityFromMousePosition() : 0, OPACITY_ANIMATION_TIME);
    m_opacityAnimationInProgress = true;
  }
  PostRefresh();
}

bool Toolbar::IsNavigating() const {
  return m_orbitor && m_orbitor->GetApplicationParameters().DisableWheelNavigation;
}

bool Toolbar::UpdateOpacity() {
  if (m_opacity.IsChangingInTime()) return true;
  const double target =
      m_disabled || IsNavigating() ? m_inactiveOpacity : GetOpacityFromMousePosition();
  if (std::abs(target - m_opacity.GetValue()) <= sFadeStepValue) return false;
  m_opacity = target;
  return true;
}

// Opaque within some distance of the panel, and fading over four more of it.
double Toolbar::GetOpacityFromMousePosition() {
  const Box2 bounds = m_bounds;
  if (m_pressedItem || bounds.IsPointInside(m_mouse)) return m_activeOpacity;
  const double near = std::min(bounds.halfSize.x, bounds.halfSize.y) * sFadeDistanceFactor;
  const Vector2 offset = m_mouse - bounds.center;
  const double distance =
      std::max(std::abs(offset.x) - bounds.halfSize.x, std::abs(offset.y) - bounds.halfSize.y);
  return m_inactiveOpacity +
         (m_activeOpacity - m_inactiveOpacity) * (1 - Math::EaseClamp(distance, near, 5 * near));
}

// Each animation gets one more frame after its end.
void Toolbar::DrawAnimations() {
  const bool fading = m_opacity.IsChangingInTime();
  const bool faded = !fading && std::exchange(m_opacityAnimationInProgress, false);
  const bool moved = DrawGlide(m_positionGlide);
  const bool resized = DrawGlide(m_sizeGlide);
  if (fading || faded || moved || resized) RequestUpdate();
  // Other items now lie under the pointer.
  if (moved && !m_positionGlide.inProgress) OnMouseMove(int(m_mouse.x), int(m_mouse.y));
}

// A layout made on the way marks the glide as in progress, and so is followed by another one: also
// when the whole glide has passed during one slow frame.
bool Toolbar::DrawGlide(Glide& glide) {
  if (!std::exchange(glide.inProgress, false)) return false;
  RecalculateLayout();
  ConstrainToViewport();
  glide.wanted = glide.inProgress;
  return true;
}

}  // namespace Orbitor
