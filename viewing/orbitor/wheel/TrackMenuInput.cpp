// How a TrackMenu follows the pointer: its position, its active region and its tooltip.
#include <utility>

#include "viewing/orbitor/wheel/TrackMenu.h"

namespace Orbitor {
namespace {

// Key colours are made of 0, 0.5 and 1, so this takes in a file's rounding and no neighbour.
constexpr double kColorTolerance = 0.14;
constexpr int kHoldPixels = 3;
constexpr double kTooltipFromSeconds = 2, kTooltipUntilSeconds = 6;
// They bring a leap across any screen down to a small part of a pixel.
constexpr int kBisections = 25;

bool matches(const Vector3& a, const Vector3& b) { return (a - b).Length() < kColorTolerance; }

bool isTooltipTime(double seconds) {
  return seconds >= kTooltipFromSeconds && seconds <= kTooltipUntilSeconds;
}

}  // namespace

// Here and below the listener is copied, since what it does may replace the active region.
void TrackMenu::OnMouseMove(int x, int y) {
  if (m_ignoreMouseMovement) return;
  m_mouseX = x;
  m_mouseY = y;
  if (const auto listener = m_activeRegion.listener) listener->OnMouseMove(x, y);
  Update();
}

void TrackMenu::OnLeftMouseDown(int x, int y) {
  const auto listener = m_activeRegion.listener;
  if (listener && listener->IsMouseDown()) listener->Abort();  // its release never came
  NoteDragOffset();
  m_mouseX = x;
  m_mouseY = y;
  m_leftButtonDown = true;
  if (listener) listener->OnLeftMouseDown(x, y);
}

void TrackMenu::NoteDragOffset() {
  const ResourceIcon2D* icon = m_activeRegion.icon.get();
  m_dragOffset = icon ? icon->GetPosition() - GetMouseCoords() : Vector2();
}

void TrackMenu::OnLeftMouseUp(int x, int y) {
  m_mouseX = x;
  m_mouseY = y;
  m_leftButtonDown = false;
  const auto listener = m_activeRegion.listener;
  if (listener && listener->IsMouseDown()) listener->OnLeftMouseUp(x, y);
}

void TrackMenu::OnKey(KeyID key, bool down) {
  if (key == KeyID::Shift) m_modifierADown = down;
  if (key == KeyID::Ctrl) m_modifierBDown = down;
  if (const auto listener = m_activeRegion.listener)
    down ? listener->OnKeyDown(key) : listener->OnKeyUp(key);
  UpdateActiveRegion();
}

void TrackMenu::Update() {
  const bool moved = UpdatePosition();
  const bool switched = UpdateActiveRegion();
  if (UpdateTimer() || moved || switched) RequestUpdateIfVisible();
}

bool TrackMenu::UpdatePosition() {
  PixelIcon2D* map = GetRegionMap();
  if (!map || m_ignoreMouseMovement || !HasViewport()) return false;
  const Vector2 before = map->GetPosition();
  if (!m_locked) {
    if (m_visible)
      map->Move(GetMouseCoords() - GetClosestPoint(GetMouseCoords()));
    else
      map->SetPosition(Wrapped(m_mouseX, m_mouseY) + m_dragOffset);
    if (!m_visible || map->GetPosition() != before) m_tooltipTimer.Reset();
  }
  PlaceRegions();
  return map->GetPosition() != before;
}

Vector2 TrackMenu::GetClosestPoint(const Vector2& point) {
  const PixelIcon2D& map = *GetRegionMap();
  Vector3 color;
  if (map.GetColor(point, color)) return point;
  Vector2 inside = map.GetPosition(), outside = point;
  for (int i = 0; i < kBisections; ++i) {
    const Vector2 middle = (inside + outside) * 0.5;
    (map.GetColor(middle, color) ? inside : outside) = middle;
  }
  // A whole number of pixels from the point, so that the pictures stay sharp; and inwards, so that
  // rounding can't push it off the map.
  for (int axis : {0, 1}) {
    const double way = inside[axis] - point[axis];
    inside[axis] = point[axis] + (way > 0 ? std::ceil(way) : std::floor(way));
  }
  return inside;
}

bool TrackMenu::IsNearColor(const Vector3& color) {
  for (int dx : {-kHoldPixels, 0, kHoldPixels})
    for (int dy : {-kHoldPixels, 0, kHoldPixels}) {
      Vector3 seen;
      if ((dx != 0 || dy != 0) &&
          GetRegionMap()->GetColor(GetMouseCoords() + Vector2(dx, dy), seen) &&
          matches(seen, color))
        return true;
    }
  return false;
}

const TrackMenu::Region* TrackMenu::FindRegion(const Vector3& color) const {
  if (!m_enabled || matches(m_disabledRegion.color, color)) return &m_disabledRegion;
  for (auto region = m_regions.rbegin(); region != m_regions.rend(); ++region)
    if (region->enabled && matches(region->color, color)) return &*region;
  return nullptr;
}

bool TrackMenu::UpdateActiveRegion() {
  if (!GetRegionMap() || m_ignoreMouseMovement || m_suspendUpdateActiveRegion) return false;
  Vector3 color;
  const bool onMap = GetRegionMap()->GetColor(GetMouseCoords(), color);
  if (!onMap && !m_leftButtonDown) {
    if (m_useSingleIcon) m_activeRegion = m_disabledRegion;
    return false;
  }
  // A press keeps its colour off the map, and once its listener has hidden the menu: then only a
  // key that swaps two regions can move it.
  if (m_leftButtonDown && (!onMap || !m_visible)) color = m_activeRegion.color;
  if (!m_regions.empty() && m_regions.front().sticky && IsNearColor(m_activeRegion.color))
    color = m_activeRegion.color;

  const Region* region = FindRegion(color);
  if (!region) return false;
  const bool otherIcon = region->icon != m_activeRegion.icon;
  const auto previous = m_activeRegion.listener;
  m_activeRegion = *region;
  if (m_activeRegion.listener != previous) HandOver(previous.get());
  return otherIcon;
}

// A press goes on in the new region, and a tooltip that was showing is followed by the next.
void TrackMenu::HandOver(RegionListener* previous) {
  if (previous && previous->IsMouseDown()) {
    if (!previous->IsWelcomeListener()) previous->OnLeftMouseUp(m_mouseX, m_mouseY);
    if (m_visible) NoteDragOffset();
    if (const auto next = m_activeRegion.listener) {
      m_handingOverPress = true;
      next->OnLeftMouseDown(m_mouseX, m_mouseY);
      m_handingOverPress = false;
      next->OnMouseMove(m_mouseX, m_mouseY);
    }
  }
  m_tooltipTimer.End();
  const bool showing = isTooltipTime(m_tooltipTimer.accumulated);
  m_tooltipTimer.Reset();
  if (showing && m_activeRegion.tooltipTexture) m_tooltipTimer.accumulated = kTooltipFromSeconds;
}

bool TrackMenu::IsTooltipPending() const {
  return m_activeRegion.tooltipTexture && m_tooltipTimer.accumulated <= kTooltipUntilSeconds;
}

bool TrackMenu::UpdateTimer() {
  DynamicIcon2D* tooltip = m_activeRegion.tooltipTexture;
  if (!tooltip) return false;
  m_tooltipTimer.Lap();
  const bool shown = isTooltipTime(m_tooltipTimer.accumulated);
  return std::exchange(tooltip->flag, shown) != shown;
}

}  // namespace Orbitor
