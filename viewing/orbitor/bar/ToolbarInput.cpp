// The pointer on a toolbar: the states of the items, clicks, and dragging it to another edge.
#include <algorithm>
#include <utility>

#include "viewing/orbitor/bar/Toolbar.h"

namespace Orbitor {
namespace {

using enum ToolbarItem::State;

bool isPressed(ToolbarItem::State state) { return state == MouseDown || state == MouseDownFlyout; }

bool isOnArrow(const ToolbarItem& item, const Vector2& point) {
  return item.GetType() == ToolbarItem::FlyoutButton &&
         item.GetFlyoutIconBounds().IsPointInside(point);
}

}  // namespace

// Returns whether the state calls for a new frame. It also keeps m_hoverItem and m_pressedItem, so
// Update must clear the former before it goes through the items.
bool Toolbar::UpdateItemState(std::size_t index) {
  ToolbarItem& item = m_items.GetAt(index);
  if (!item.IsShown()) return false;
  if (!item.IsEnabled() || item.GetType() == ToolbarItem::Separator) {
    item.SetState(Disabled);
    return false;
  }
  const ToolbarItem::State before = item.GetState();
  ToolbarItem::State state = item.IsSelected() ? Selected : Normal;
  // While the button is held, the place of the press counts and not the pointer: the pressed item
  // stays the hovered one, and others that the pointer crosses do not light up.
  if (m_visible && item.GetBounds().IsPointInside(m_leftButtonDown ? m_press : m_mouse)) {
    m_hoverItem = index;
    state = MouseOver;
    if (!m_leftButtonDown && (isOnArrow(item, m_mouse) || before == MouseDownFlyout))
      state = MouseOverFlyout;
    // Pressed only while the pointer is in the cell. Which half is pressed was settled by the
    // press and does not change as the pointer moves.
    if (m_leftButtonDown && item.GetBounds().IsPointInside(m_mouse))
      state = isOnArrow(item, m_press) ? MouseDownFlyout : MouseDown;
  }
  if (state == before) return false;
  if (isPressed(state) && !m_pressedItem)
    m_pressedItem = index;
  else if (isPressed(before) && !m_leftButtonDown)
    m_pressedItem.reset();
  item.SetState(state);
  return true;
}

void Toolbar::Update() {
  bool changed = false;
  if (!m_dragging) {
    m_hoverItem.reset();
    // The |= evaluates its right side even when changed is already true; a || would skip items,
    // and below it the opacity.
    for (std::size_t i = 0; i < m_items.GetCount(); ++i) changed |= UpdateItemState(i);
  }
  const bool inBounds = m_visible && m_bounds.IsPointInside(m_mouse);
  const bool inRegion = m_visible && m_region.IsPointInside(m_mouse);
  changed |= std::exchange(m_mouseInBounds, inBounds) != inBounds;
  changed |= std::exchange(m_mouseInRegion, inRegion) != inRegion;
  changed |= UpdateOpacity();
  if (changed && m_visible) RequestUpdate();
}

void Toolbar::UpdateWithHoverEvents() {
  const Index before = m_hoverItem;
  Update();
  if (m_hoverItem == before) return;
  // The handlers get copies, since one that changes the list would leave a reference into it
  // dangling. The entered item is looked up only after the exit handler has run.
  if (const ToolbarItem* left = ItemAt(before)) OnItemMouseExit(ToolbarItem(*left));
  if (const ToolbarItem* entered = ItemAt(m_hoverItem)) OnItemMouseEnter(ToolbarItem(*entered));
}

void Toolbar::SetDisabled(bool disabled) {
  if (std::exchange(m_disabled, disabled) != disabled) UpdateWithHoverEvents();
}

bool Toolbar::OnMouseMove(int x, int y) {
  // Stored even when disabled, so that the next update starts from where the pointer is.
  m_mouse = Vector2(x, y);
  if (m_disabled) return false;
  if (!m_dragging) {
    UpdateWithHoverEvents();
    return IsMouseDownOnItem();
  }
  // Counted from the press and not from the last move: pressed at x 100 with an offset of 20, a
  // pointer at 130 gives 50, however many moves lie between.
  m_edgeOffset = m_dragStartEdgeOffset + m_mouse - m_press;
  ConstrainToViewport();
  Refresh();
  RequestUpdate();
  return true;
}

bool Toolbar::OnLeftMouseDown(int x, int y) {
  if (m_disabled) return false;
  m_mouse = m_press = Vector2(x, y);
  m_leftButtonDown = true;
  // UpdateItemState notes a pressed item only when there is none, so the old one has to go before
  // Update.
  m_pressedItem.reset();
  m_dragging = false;
  Update();
  if (!ItemAt(m_pressedItem)) return m_mouseInBounds;

  ToolbarItem item = *ItemAt(m_pressedItem);
  if (item.GetType() == ToolbarItem::GripHandle) {
    // Must come before the offset is saved, as the drag is measured from the offset that this
    // leaves.
    ConvertToEdgePosition();
    m_dragging = true;
    m_dragStartEdgeOffset = m_edgeOffset;
    // Without a glide the panel keeps up with the pointer.
    m_positionGlide.wanted = false;
    if (m_renderer) m_renderer->SetCursorID(CursorID::Pan);
  } else if (item.GetState() == MouseDownFlyout) {
    OnItemFlyoutOpened(item);
  } else {
    OnItemMouseDown(item);
  }
  return true;
}

bool Toolbar::OnLeftMouseUp(int x, int y) {
  m_mouse = Vector2(x, y);
  m_leftButtonDown = false;
  const bool tracked = IsMouseDownOnItem();
  std::optional<ToolbarItem> clicked;
  if (m_dragging)
    Drop();  // also when disabled meanwhile, or it would stick to the pointer afterwards
  else if (const ToolbarItem* item = ItemAt(m_pressedItem);
           item && isPressed(item->GetState()) && item->GetBounds().IsPointInside(m_mouse))
    clicked = *item;
  m_pressedItem.reset();
  if (m_disabled) return false;
  Update();
  if (clicked) OnItemClicked(*clicked);
  return tracked;
}

// Between two edges that are equally near it stays at the top or the bottom, or else goes to a
// side.
Toolbar::Position Toolbar::NearestEdge() {
  const Box2 bounds = m_bounds;
  // Whole pixels, so that equal distances compare as equal.
  const Vector2 center(std::floor(bounds.center.x + 0.5), std::floor(bounds.center.y + 0.5));
  // The ribbon lowers the top edge only for a panel that starts within its width. In a viewport of
  // 800 by 600 without a ribbon, a centre at (150, 420) is 150 from the left and 180 from the top,
  // and so goes left.
  const double ceiling = m_viewport.y - (bounds.Min().x <= m_ribbon.x ? m_ribbon.y : 0);
  const double left = center.x, right = m_viewport.x - center.x;
  const double bottom = center.y, top = ceiling - center.y;
  const Position side = left < right ? Left : Right, end = bottom < top ? Bottom : Top;
  const double toSide = std::min(left, right), toEnd = std::min(bottom, top);
  return toEnd < toSide || (toEnd == toSide && end == m_position) ? end : side;
}

void Toolbar::Drop() {
  const Vector2 droppedAt = m_bounds.center, fromMiddle = droppedAt - m_viewport * 0.5;
  m_position = NearestEdge();
  m_orientation = m_position == Top || m_position == Bottom ? Horizontal : Vertical;
  // The offset is kept along the edge only, from the middle of the viewport.
  m_edgeOffset = IsVertical() ? Vector2(0, fromMiddle.y) : Vector2(fromMiddle.x, 0);
  // With both glides off, the layout puts the panel at its final place at once, and
  // OnToolbarDragged finds it there.
  m_sizeGlide.wanted = m_positionGlide.wanted = false;
  RecalculateLayout();
  ConstrainToViewport();
  m_dragging = false;
  OnToolbarDragged();

  // Back to where it was let go, still without a glide; only then is the glide switched on, so
  // that the second layout moves it visibly to the edge.
  SetBoundsCenter(droppedAt);
  m_positionGlide.wanted = true;
  RecalculateLayout();
  if (m_renderer) m_renderer->SetCursorID(CursorID::Arrow);
  RequestUpdate();
}

bool Toolbar::OnRightMouseDown(int x, int y) {
  if (m_disabled) return false;
  m_mouse = Vector2(x, y);
  Update();
  const ToolbarItem* item = ItemAt(m_hoverItem);
  if (m_leftButtonDown || !item) return false;
  OnItemContextMenu(ToolbarItem(*item));
  return true;
}

bool Toolbar::OnRightMouseUp(int x, int y) {
  if (m_disabled) return false;
  m_mouse = Vector2(x, y);
  // No update here: the hovered item is the one found by the last event.
  return !m_leftButtonDown && m_hoverItem;
}

}  // namespace Orbitor
