// The size and the place of the panel and of its cells. "Length" is the size along the toolbar,
// "breadth" the size across it.
#include <algorithm>

#include "viewing/orbitor/bar/Toolbar.h"
#include "viewing/orbitor/values/Math.h"

namespace Orbitor {
namespace {

using enum ToolbarItem::Type;

// The space between the grip or the close button and the items, and before the customize button.
constexpr int kGroupSpacing = 5;
// Added to each half size, so the region overhangs the panel by 4 on every side.
constexpr double kRegionMargin = 4;

// A grip turns with the toolbar.
int lengthOf(const ToolbarItem& item, bool vertical) {
  // The band adds to the length in both directions of the toolbar: a horizontal flyout 24 wide
  // with an icon size of 8 takes 32.
  const int band = item.GetType() == FlyoutButton ? item.GetFlyoutIconSize() : 0;
  return (vertical || item.GetType() == GripHandle ? item.GetHeight() : item.GetWidth()) + band;
}

int breadthOf(const ToolbarItem& item, bool vertical) {
  return vertical || item.GetType() == GripHandle ? item.GetWidth() : item.GetHeight();
}

// The band of a flyout's arrow lies at the bottom of its cell, or at the right.
void placeCell(ToolbarItem& item, const Box2& cell, bool vertical) {
  item.SetBounds(cell);
  Box2 body = cell;
  if (item.GetType() == FlyoutButton) {
    const int axis = vertical ? 1 : 0, towardsBand = vertical ? -1 : 1;
    Box2 band = cell;
    // Each part moves by the other's half size, so the two fill the cell without a gap. In a
    // horizontal cell centred at 100 with half size 16 and an icon size of 8, the band gets half
    // size 4 and centre 112, the body 12 and 96, and they meet at 108. The body has to shrink
    // before the band's centre is worked out.
    band.halfSize[axis] = item.GetFlyoutIconSize() / 2.0;
    body.halfSize[axis] -= band.halfSize[axis];
    band.center[axis] += towardsBand * body.halfSize[axis];
    body.center[axis] -= towardsBand * band.halfSize[axis];
    item.SetFlyoutIconBounds(band);
    item.SetNonFlyoutIconBounds(body);
  }
  item.GetIcon().SetPosition(body.center);
}

void clampInto(Vector2& offset, const Vector2& lowest, const Vector2& highest) {
  for (int axis : {0, 1}) offset[axis] = Math::Clamp(offset[axis], lowest[axis], highest[axis]);
}

}  // namespace

// Filled by MeasureItems, corrected by HideWhatDoesNotFit and read by PlaceItems. Both sizes
// include the insets. The pointers lead into m_items, so they hold only while no item is added or
// removed.
struct Toolbar::Measure {
  int length = 0, breadth = 0;
  ToolbarItem *close = nullptr, *customize = nullptr, *grip = nullptr, *more = nullptr;

  // Null for the types of which there may be many.
  ToolbarItem** SlotFor(ToolbarItem::Type type) {
    if (type == CloseButton) return &close;
    if (type == CustomizeButton) return &customize;
    if (type == GripHandle) return &grip;
    return type == MoreControls ? &more : nullptr;
  }
};

void Toolbar::RecalculateLayout() {
  // Everything is shown again for measuring, so the old states are kept to tell afterwards which
  // items really changed.
  std::vector<bool> wasHidden;
  for (ToolbarItem& item : m_items) {
    wasHidden.push_back(item.IsHidden());
    item.SetHidden(false);
  }
  Measure measure = MeasureItems();
  HideWhatDoesNotFit(measure);
  PlacePanel(IsVertical() ? Vector2(measure.breadth, measure.length)
                          : Vector2(measure.length, measure.breadth));
  PlaceItems(measure);

  // Changes are reported once all cells are placed. A handler may alter m_items, so it gets a copy
  // of the item, and the loop stops when the count no longer matches the saved states.
  for (std::size_t i = 0; i < wasHidden.size() && m_items.GetCount() == wasHidden.size(); ++i)
    if (const ToolbarItem& item = m_items.GetAt(i);
        !item.IsExcluded() && item.IsHidden() != wasHidden[i])
      OnItemVisibilityChanged(ToolbarItem(item));
}

int Toolbar::Inset() const { return std::max(m_borderWidth, 0) + std::max(m_padding, 0); }

Toolbar::Measure Toolbar::MeasureItems() {
  const bool vertical = IsVertical();
  Measure m;
  for (ToolbarItem& item : m_items) {
    ToolbarItem** slot = m.SlotFor(item.GetType());
    // The first item of a single type wins and later ones are excluded. Nothing in the layout
    // clears that mark again.
    if (slot && *slot) item.SetExcluded(true);
    if (item.IsExcluded()) continue;
    if (slot) *slot = &item;
    // This button is shown only when others are hidden, and HideWhatDoesNotFit adds its length
    // then. Its breadth counts from the start.
    if (item.GetType() != MoreControls) m.length += lengthOf(item, vertical);
    m.breadth = std::max(m.breadth, breadthOf(item, vertical));
  }
  if (vertical && m.close && m.grip) m.length -= m.grip->GetHeight();  // they share the top row
  if (!vertical && m.close && m.customize) {                           // they count as one column
    // The column is as wide as the wider button: widths of 16 and 12 were counted as 28, and
    // taking off 12 leaves 16.
    m.length -= std::min(m.close->GetWidth(), m.customize->GetWidth());
    m.breadth = std::max(m.breadth, m.close->GetHeight() + m.customize->GetHeight());
  }
  m.breadth += 2 * Inset();
  m.length += 2 * Inset();
  if (m.grip || m.close) m.length += kGroupSpacing;
  if (m.customize) m.length += kGroupSpacing;
  return m;
}

void Toolbar::HideWhatDoesNotFit(Measure& m) {
  const bool vertical = IsVertical();
  const int room = vertical ? GetAvailableHeight(m.breadth) : GetAvailableWidth();
  // A negative limit means that only the viewport restricts the toolbar, while 0 is a real limit.
  const int wish = int(vertical ? m_sizeLimits.y : m_sizeLimits.x);
  const int limit = wish < 0 ? room : std::min(wish, room);
  if (m.length <= limit) {
    if (m.more) m.more->SetHidden(true);
    return;
  }
  if (m.more) m.length += lengthOf(*m.more, vertical);
  if (m.customize) m.customize->SetHidden(true);
  if (m.customize && vertical) m.length -= m.customize->GetHeight();
  // Items go from the end of the list until the rest fits. With a limit of 100, a length of 140
  // and cells of 20, the last two are hidden, as 100 is no longer above the limit. Excluded items
  // are passed over because their length was never counted.
  for (std::size_t i = m_items.GetCount(); i-- > 0 && m.length > limit;) {
    ToolbarItem& item = m_items.GetAt(i);
    if (item.IsExcluded() || m.SlotFor(item.GetType())) continue;
    item.SetHidden(true);
    m.length -= lengthOf(item, vertical);
  }
}

void Toolbar::PlacePanel(const Vector2& size) {
  // These are the centres of a panel that touches the low or the high edges of the viewport. For a
  // panel 200 wide in a viewport of 1000 they run from 100 to 900.
  const Vector2 half = size * 0.5, lowest = half, highest = m_viewport - half;
  Vector2 middle = m_viewport * 0.5 + m_edgeOffset;
  for (int axis : {0, 1}) {
    // The offset may be from a larger window.
    if (lowest[axis] <= highest[axis])
      middle[axis] = Math::Clamp(middle[axis], lowest[axis], highest[axis]);
    middle[axis] = std::floor(middle[axis]);
  }
  const Vector2 lowCorner = lowest + m_cornerOffset, highCorner = highest - m_cornerOffset;
  const Vector2 centers[] = {{lowest.x + m_edgeOffset.x, middle.y},
                             {middle.x, highest.y + m_edgeOffset.y},
                             {highest.x + m_edgeOffset.x, middle.y},
                             {middle.x, lowest.y + m_edgeOffset.y},
                             {lowCorner.x, highCorner.y},
                             highCorner,
                             {highCorner.x, lowCorner.y},
                             lowCorner};  // in the order of Position
  // The position is the index, so a change to the order of the enumeration needs the same change
  // in this table.
  SetBoundsCenter(centers[m_position]);
  SetBoundsExtent(half);
  m_region = m_bounds;
  m_region.halfSize += kRegionMargin;
}

void Toolbar::PlaceItems(const Measure& m) {
  const bool vertical = IsVertical();
  Box2 inner = m_bounds;
  inner.halfSize -= Vector2(Inset());
  const Vector2 low = inner.Min(), high = inner.Max();
  const double breadth = m.breadth - 2 * Inset();
  const double reach = m_padding - 1;  // of the grip and the small buttons into the padding

  // The run is measured back from the far end, so that it keeps still there while the panel grows.
  int head = m.grip ? m.grip->GetHeight() : 0;
  if (m.close && vertical) head = m.close->GetHeight();
  if (m.close && !vertical && !m.grip) head = m.close->GetWidth();
  // This is the distance from the far end, right or bottom, to the start of the next ordinary
  // item.
  double remaining = m.length - 2 * Inset() - head - kGroupSpacing;

  for (ToolbarItem& item : m_items) {
    if (!item.IsShown()) continue;
    const double length = lengthOf(item, vertical);
    const bool small = item.GetType() == CloseButton || item.GetType() == CustomizeButton;
    const double across = small ? breadthOf(item, vertical) : breadth;
    const Vector2 half = (vertical ? Vector2(across, length) : Vector2(length, across)) * 0.5;
    // Gives the centre of a cell whose near side lies the given distance from the far end. With
    // high.x at 300, a distance of 100 and a length of 30, the cell spans 200 to 230; the next one
    // starts at a distance of 70.
    const auto beginningAt = [&](double fromFarEnd) {
      return vertical ? Vector2(inner.center.x, low.y + fromFarEnd - half.y)
                      : Vector2(high.x - fromFarEnd + half.x, inner.center.y);
    };
    Vector2 center;
    if (item.GetType() == CloseButton) {
      center = vertical ? high - half + Vector2(reach, m_padding)
                        : Vector2(low.x + half.x - m_padding, high.y - half.y + reach);
    } else if (item.GetType() == CustomizeButton) {
      center = {high.x - half.x + reach, low.y + half.y - reach};
    } else if (item.GetType() == GripHandle) {
      center = beginningAt((vertical ? high.y - low.y : high.x - low.x) + reach);
    } else if (item.GetType() == MoreControls) {
      // Starting its own length from the far end, the cell ends flush with it, where the hidden
      // customize button would have been.
      center = beginningAt(length);
    } else {
      center = beginningAt(remaining);
      remaining -= length;
    }
    placeCell(item, {center, half}, vertical);
  }
}

bool Toolbar::IsGyroboxLeft() const {
  return m_gyroboxLocation == GyroboxParameters::TopLeft ||
         m_gyroboxLocation == GyroboxParameters::BottomLeft;
}

int Toolbar::GetAvailableHeight(int width) const {
  const bool right = m_position == Right || m_position == BottomRight;
  if (m_position != Left && !right) return m_viewport.y;
  // The cube takes height when it is on the toolbar's side, or when the viewport is too narrow for
  // both side by side.
  const bool meetsCube = IsGyroboxLeft() != right || m_viewport.x - GyroboxWidth() < width;
  // A cube in the top right corner is itself pushed down by a wide ribbon.
  const int topWidth = m_gyroboxLocation == GyroboxParameters::TopRight ? GyroboxWidth() : width;
  const bool meetsRibbon = !right || m_viewport.x - m_ribbon.x < topWidth;
  return m_viewport.y - (meetsCube ? GyroboxHeight() : 0) - (meetsRibbon ? m_ribbon.y : 0);
}

int Toolbar::GetAvailableWidth() const {
  if (m_position != Top && m_position != Bottom) return m_viewport.x;
  // The cube takes width when it is at the toolbar's own edge, or when the height left beside the
  // ribbon is less than the cube's.
  const bool meetsCube = IsGyroboxAtBottomEdge() == (m_position == Bottom) ||
                         m_viewport.y - m_ribbon.y < GyroboxHeight();
  return m_viewport.x - (meetsCube ? GyroboxWidth() : 0);
}

void Toolbar::ConstrainToViewport() {
  // Corner positions come after Bottom in the enumeration and are placed by m_cornerOffset, so the
  // edge offset has no use there.
  if (m_position > Bottom) {
    m_edgeOffset = {};
    return;
  }
  const Vector2 half = m_bounds.halfSize, play = m_viewport - half * 2;
  // Along its edge the offset counts from the middle, across it from the edge.
  const int across = m_position == Left || m_position == Right ? 0 : 1;
  const bool atLowEdge = m_position == Left || m_position == Bottom;
  Vector2 lowest = play * -0.5, highest = play * 0.5;
  // For a panel of 40 x 300 at the left of a 1000 x 800 viewport, y may run from -250 to 250 and x
  // from 0 to 960; at the right, x runs from -960 to 0.
  lowest[across] = atLowEdge ? 0 : -play[across];
  highest[across] = atLowEdge ? play[across] : 0;

  // The x offset is brought into range first because IsUnderRibbon works out the panel's left edge
  // from it.
  m_edgeOffset.x = Math::Clamp(m_edgeOffset.x, lowest.x, highest.x);
  if (IsUnderRibbon(half.x)) highest.y -= m_ribbon.y;
  AdjustToGyrobox(lowest, highest);
  clampInto(m_edgeOffset, lowest, highest);
  // A dragged panel may float away from its edge; otherwise it returns there. At the top under a
  // ribbon, the highest offset is minus the ribbon's height, so the panel rests just below it.
  if (!m_dragging) m_edgeOffset[across] = atLowEdge ? lowest[across] : highest[across];
}

bool Toolbar::IsUnderRibbon(double halfWidth) const {
  if (m_ribbon.x <= 0 || m_ribbon.y <= 0) return false;
  const double taken = m_ribbon.x + (IsGyroboxAtBottomEdge() ? 0 : GyroboxWidth());
  double leftEdge = m_edgeOffset.x;
  if (m_position == Right) leftEdge += m_viewport.x - 2 * halfWidth;
  if (m_position == Top || m_position == Bottom) leftEdge += m_viewport.x / 2 - halfWidth;
  // With a viewport of 1000, a ribbon of 600 and a cube of 120 at the top, a top panel 200 wide at
  // offset 0 starts at 400 and is under the ribbon. At offset 250 it starts at 650 and fits into
  // the free 280.
  return 2 * halfWidth >= m_viewport.x - taken || leftEdge <= m_ribbon.x;
}

void Toolbar::AdjustToGyrobox(Vector2& lowest, Vector2& highest) {
  if (m_leftButtonDown) return;
  const Box2 panel = m_bounds, &cube = m_gyroboxBounds;
  // A gap on either axis means that the two do not meet, and the limits stay. The test uses the
  // bounds of the last placement, not the offset being limited.
  for (int axis : {0, 1})
    if (std::abs(std::floor(cube.center[axis] - panel.center[axis])) >
        panel.halfSize[axis] + cube.halfSize[axis])
      return;
  const int along = m_position == Top || m_position == Bottom ? 0 : 1;
  const bool cubeAtLowEnd = along == 0 ? IsGyroboxLeft()
                                       : m_gyroboxLocation == GyroboxParameters::BottomLeft ||
                                             m_gyroboxLocation == GyroboxParameters::BottomRight;
  if (cubeAtLowEnd) {
    lowest[along] += 2 * cube.halfSize[along];
    // The other limit is pulled along so that the range never turns round: -50 to 50 with a cube
    // of 120 becomes the single value 70.
    highest[along] = std::max(lowest[along], highest[along]);
  } else {
    highest[along] -= 2 * cube.halfSize[along];
    lowest[along] = std::min(lowest[along], highest[along]);
  }
}

bool Toolbar::ConvertToEdgePosition() {
  if (m_position <= Bottom) return false;
  const bool left = m_position == TopLeft || m_position == BottomLeft;
  const bool top = m_position == TopLeft || m_position == TopRight;
  // The distance from the viewport's middle to the panel's centre, so the panel keeps its place.
  // With a height of 800, a half size of 150 and a corner offset of 10 it is 240, which puts a top
  // panel's centre at 640 as before.
  const double fromMiddle = m_viewport.y / 2 - m_bounds.halfSize.y.GetValue() - m_cornerOffset.y;
  m_edgeOffset = {left ? m_cornerOffset.x : -m_cornerOffset.x, top ? fromMiddle : -fromMiddle};
  m_position = left ? Left : Right;
  return true;
}

}  // namespace Orbitor
