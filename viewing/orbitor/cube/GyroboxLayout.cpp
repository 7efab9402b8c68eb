// Where the cube stands in the viewport, how large and how opaque it is, and its label.
#include <algorithm>
#include <utility>

#include "viewing/orbitor/camera/CameraOperations.h"
#include "viewing/orbitor/cube/Gyrobox.h"
#include "viewing/orbitor/hud/icons.h"

namespace Orbitor {
namespace {

// Distances of the pointer from the cube's corner, in cube sizes: the cube is opaque up to the
// first, and faint from the second.
constexpr float kNear = 1.05f, kFar = 1.8f;
// The room that the cube takes with its compass, in cube sizes.
constexpr double kCompassWidth = 1.4, kCompassHeight = 1.425;

CameraParameters cubeCamera(const Vector3& view, const Vector3& up, double distance, double fov) {
  CameraParameters camera;
  camera.position = -view * distance;
  camera.up = up;
  camera.SetHorizontalFOV(fov);
  camera.SetVerticalFOV(fov);
  return camera;
}

}  // namespace

void Gyrobox::SetViewportSize(int width, int height) {
  m_viewportWidth = width;
  m_viewportHeight = height;
  SetLocation();
  SetSize();
  if (m_orbitor && m_parameters.enabled) m_orbitor->RequestApplicationUpdate();
}

Gyrobox::Anchor Gyrobox::GetAnchor() const {
  using enum GyroboxParameters::Location;
  const bool right = m_parameters.location == TopRight || m_parameters.location == BottomRight;
  const bool top = m_parameters.location == TopRight || m_parameters.location == TopLeft;
  return {Vector2(right ? m_viewportWidth : 0, top ? m_viewportHeight : 0),
          Vector2(right ? -1 : 1, top ? -1 : 1)};
}

Vector2 Gyrobox::FromCorner(const GyroboxParameters::Place& place) const {
  const auto [origin, direction] = GetAnchor();
  return origin + Vector2(m_parameters.horizontalOffset, m_parameters.verticalOffset) +
         Vector2(place[0] * direction.x, place[1] * direction.y) * m_cubeSize;
}

void Gyrobox::SetLocation() {
  if (std::exchange(m_lastLocation, m_parameters.location) != m_parameters.location)
    m_observers.Notify(&GyroboxObserver::OnLocationChanged, m_parameters.location);
}

void Gyrobox::SetSize() {
  const GyroboxParameters& p = m_parameters;
  const int fitting = int(std::min(m_viewportWidth, m_viewportHeight) * p.automaticSizeFraction);
  const int sizes[] = {int(Math::Clamp(fitting, p.tinySize, p.normalSize)), p.tinySize, p.smallSize,
                       p.normalSize, p.largeSize};
  const int before = m_cubeSize;
  if (unsigned(p.size) < std::size(sizes)) m_cubeSize = sizes[p.size];

  const bool labelFits = m_cubeSize == before && m_labelHasCompassSize == p.showCompass;
  if (p.showUCSMenu ? !m_ucsLabel || !labelFits : m_ucsLabel != nullptr) UpdateUCSMenuLabel(false);
}

void Gyrobox::GetRegionSize(int& width, int& height) const {
  const GyroboxParameters& p = m_parameters;
  width = p.showCompass ? int(m_cubeSize * kCompassWidth) : m_cubeSize;
  height = p.showCompass ? int(m_cubeSize * kCompassHeight) : m_cubeSize;
  if (!p.showUCSMenu) return;
  // The label has a smaller font beside a small cube, and perhaps a second line.
  const int labelHeight = (m_cubeSize < 48 ? 24 : 32) + (ShowsDefaultUCSToo() ? 14 : 0);
  const auto& place = p.showCompass ? p.ucsLabelPositionWithCompass : p.ucsLabelPosition;
  height = int(place[1] * m_cubeSize) + labelHeight;
}

void Gyrobox::UpdateOpacity() {
  const GyroboxParameters& p = m_parameters;
  // As if the cube stood in the top left corner, with y running up.
  const auto [origin, direction] = GetAnchor();
  const double x = m_mouseX * direction.x + origin.x, y = m_mouseY * direction.y + origin.y;
  const bool inViewport = 0 <= x && x < m_viewportWidth && 0 <= y && y <= m_viewportHeight;
  const bool navigating = m_orbitor->GetApplicationParameters().DisableWheelNavigation;
  m_mouseInRegion = false;
  m_activation = 0;
  if (!p.displayOnly && (m_dragActive || (inViewport && !navigating))) {
    const float size = m_cubeSize;
    const double top = m_viewportHeight + p.verticalOffset;
    const float width = (p.showCompass ? 1.31f : 1.0f) + (IsLocked() ? p.lockSize : 0);
    const float height = p.showCompass ? 1.61f : 1.2f;
    m_mouseInRegion = 0 < x && x < size * width && top - size * height < y && y < m_viewportHeight;
    m_activation = m_dragActive
                       ? 1
                       : std::min(1 - Math::EaseClamp(x, kNear * size, kFar * size),
                                  Math::EaseClamp(y, top - kFar * size, top - kNear * size));
  }
  m_opacity = p.inactiveOpacity + (1 - p.inactiveOpacity) * m_activation;
}

void Gyrobox::GetPerspectiveCamera(Box2& viewport, CameraParameters& camera, const Vector3& view,
                                   const Vector3& up) const {
  const GyroboxParameters& p = m_parameters;
  const float scale = p.showCompass ? p.compassScale : 1;
  const int side = int(m_cubeSize * scale);
  const Vector2 corner = FromCorner({0, 0}), direction = GetAnchor().direction;
  const Vector2 inset(p.horizontalInset, p.verticalInset);
  viewport.halfSize = Vector2(side / 2.0);
  for (int axis : {0, 1}) {
    const double toLowerEdge = direction[axis] * inset[axis] + (direction[axis] - 1) / 2;
    viewport.center[axis] = std::trunc(corner[axis] + toLowerEdge * side) + side / 2.0;
  }
  camera = cubeCamera(view, up, p.cameraDistance * scale, p.fieldOfView);
}

void Gyrobox::GetOverlayCamera(Box2& viewport, CameraParameters& camera, const Vector3& view,
                               const Vector3& up) const {
  viewport.center = viewport.halfSize = Vector2(m_viewportWidth, m_viewportHeight) * 0.5;
  camera = cubeCamera(view, up, m_parameters.cameraDistance, m_parameters.fieldOfView);
}

void Gyrobox::SetActiveUCS(const char16_t* name, bool requestUpdate) {
  const std::u16string next = name ? name : u"";
  const bool renamed = std::exchange(m_activeUCS, next) != next;
  if (renamed || m_parameters.showUCSMenu != (m_ucsLabel != nullptr))
    UpdateUCSMenuLabel(requestUpdate);
}

bool Gyrobox::ShowsDefaultUCSToo() const {
  return !m_parameters.showActiveUCSOnly && m_activeUCS != m_defaultUCS;
}

void Gyrobox::UpdateUCSMenuLabel(bool requestUpdate) {
  if (!m_renderer || !m_created) return;
  DestroyUCSMenuLabel();
  if (m_parameters.showUCSMenu) {
    m_labelHasCompassSize = m_parameters.showCompass;
    const int size = m_labelHasCompassSize ? int(m_cubeSize * kCompassWidth) : m_cubeSize;
    const char16_t* second = ShowsDefaultUCSToo() ? m_defaultUCS.c_str() : u"";
    m_ucsLabel = m_renderer->CreateUCSMenuLabel(GetActiveUCS(), second, false, size);
    m_ucsLabelHighlighted = m_renderer->CreateUCSMenuLabel(GetActiveUCS(), second, true, size);
  }
  if (requestUpdate && m_orbitor) m_orbitor->RequestApplicationUpdate();
}

void Gyrobox::DestroyUCSMenuLabel() {
  if (m_ucsLabel) m_renderer->DestroyDynamicIcon(m_ucsLabel);
  if (m_ucsLabelHighlighted) m_renderer->DestroyDynamicIcon(m_ucsLabelHighlighted);
}

Box2 Gyrobox::GetUCSMenuBounds(const DynamicIcon2D& label) const {
  const GyroboxParameters& p = m_parameters;
  GyroboxParameters::Place place =
      p.showCompass ? p.ucsLabelPositionWithCompass : p.ucsLabelPosition;
  const double inwards = GetAnchor().direction.y;
  if (inwards > 0) place[1] *= 0.925f;  // above the cube there is no shadow to keep clear of
  const Vector2 half = label.GetBounds().halfSize;
  return {FromCorner(place) + Vector2(0, half.y * inwards), half};
}

}  // namespace Orbitor
