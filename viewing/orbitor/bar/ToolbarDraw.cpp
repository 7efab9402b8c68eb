// The panel is four round corners with flat fills and lines between them. Lines lie half a pixel
// off whole coordinates, so that they cover one row of pixels.
#include "viewing/orbitor/bar/Toolbar.h"
#include "viewing/orbitor/hud/RenderPass.h"

namespace Orbitor {
namespace {

using enum Renderer::RenderState;
using enum ToolbarItem::State;

// Turns edges into the centre and half size that Box2 holds: 10 to 30 across and 0 to 8 up give
// the centre (20, 4) and the half size (10, 4).
Box2 spanning(double left, double right, double bottom, double top) {
  return {Vector2(left + right, bottom + top) * 0.5, Vector2(right - left, top - bottom) * 0.5};
}

bool hasTexture(const ResourceIcon2D& icon) {
  return icon.GetTextureResourceID() != TextureID::None;
}

// The first match wins. The pointer leads into the list itself, so it holds only until items are
// added or removed.
const ToolbarItem* findUsable(const ToolbarItem::List& items, ToolbarItem::Type type) {
  for (const ToolbarItem& item : items)
    if (item.GetType() == type && item.IsShown() && item.IsEnabled()) return &item;
  return nullptr;
}

}  // namespace

void Toolbar::Draw() {
  if (m_viewport.x < 1 || m_viewport.y < 1 || !m_orbitor || !m_renderer) return;
  // The layout has to be up to date before anything below reads the bounds or the items.
  if (m_refreshPosted) Refresh();
  // A toolbar that was just hidden is still drawn while it fades out; DrawAnimations clears the
  // flag in the frame after the fade has ended.
  if ((!m_visible && !m_opacityAnimationInProgress) || m_items.IsEmpty()) return;
  if (IsNavigating()) UpdateOpacity();
  // Read once, because m_opacity may change with time: DrawIcon and MaterialOf multiply by this
  // value, so all parts of a frame fade alike.
  m_frameOpacity = m_opacity.GetValue();
  DrawPanel();
  // A button that went down beside the items belongs to some other gesture, whose cursor is left
  // as it is.
  if (m_dragging)
    m_renderer->SetCursorID(CursorID::Pan);
  else if (m_mouseInRegion && (!m_leftButtonDown || m_pressedItem))
    m_renderer->SetCursorID(CursorID::Arrow);
  // Comes last because it may lay the toolbar out anew; the panel above is drawn from one layout,
  // and the new one shows in the next frame.
  DrawAnimations();
}

void Toolbar::DrawPanel() {
  // The box runs from (0, 0) to the viewport's size, so everything in this pass is given in
  // viewport pixels.
  const RenderPass pass{*m_renderer, Box2(m_viewport * 0.5, m_viewport * 0.5),
                        m_orbitor->GetCameraParameters(), Renderer::RenderMode::Overlay};
  if (!pass) return;
  // With a grip, the close button stands on a band of the grip's colour.
  const ToolbarItem* closeButton = findUsable(m_items, ToolbarItem::GripHandle)
                                       ? findUsable(m_items, ToolbarItem::CloseButton)
                                       : nullptr;
  // A plain copy of values that may be gliding, so that background and borders agree.
  const Box2 bounds = m_bounds;
  DrawBackground({{std::floor(bounds.center.x), std::floor(bounds.center.y)}, bounds.halfSize},
                 closeButton);
  if (m_borderWidth >= 1) DrawBorders(bounds, closeButton);
  // The items are left out only while the panel moves and changes size at once; during one of the
  // two alone they are drawn.
  if (m_bounds.center.IsChangingInTime() && m_bounds.halfSize.IsChangingInTime()) return;
  for (const ToolbarItem& item : m_items)
    if (item.IsShown()) DrawItem(item);
}

// A close button here means that there is a band: at the top of a vertical toolbar, at the left
// end of a horizontal one. The corners are drawn first, since the fills are cut to their sizes.
void Toolbar::DrawBackground(const Box2& bounds, const ToolbarItem* closeButton) {
  const bool vertical = IsVertical(), band = closeButton != nullptr;
  const auto drawCorner = [&](const ResourceIcon2D& icon, int towardsX, int towardsY) {
    // The icon's centre lies half an icon inside the corner: with a half width of 50 and an icon 8
    // wide, reach is 46 and the icon covers 42 to 50.
    const Vector2 half = icon.GetBounds().halfSize, reach = bounds.halfSize - half;
    DrawIcon(icon, bounds.center + Vector2(towardsX * reach.x, towardsY * reach.y));
    return half * 2;
  };
  const auto corners = [&](bool onBand) -> auto& {
    return onBand ? m_highlightedCorners : m_corners;
  };
  // Their sizes
  const Vector2 topLeft = drawCorner(corners(band).topLeft, -1, 1);
  // The band touches both top corners when vertical and both left ones when horizontal, so the top
  // left is highlighted in either case and the bottom right in neither.
  const Vector2 bottomLeft = drawCorner(corners(band && !vertical).bottomLeft, -1, -1);
  const Vector2 topRight = drawCorner(corners(band && vertical).topRight, 1, 1);
  const Vector2 bottomRight = drawCorner(m_corners.bottomRight, 1, -1);

  const auto fill = [&](bool onBand, double left, double right, double bottom, double top) {
    DrawBox(spanning(left, right, bottom, top), onBand ? m_colors.grip : m_colors.background,
            onBand ? Solid : SolidNoDepth);
  };
  const auto [left, bottom] = bounds.Min();
  const auto [right, top] = bounds.Max();
  const double border = m_borderWidth;
  if (vertical) {
    const double belowCorners = top - topLeft.y;
    // The 1 is the row of the separator that DrawBorders adds. With top 200, a border of 2,
    // corners 8 high and a button 20 high, the band fills 177 to 192 and the separator lies at
    // 177.5. Without a band this equals belowCorners, and the main fill reaches up to the corners.
    const double belowBand = band ? top - (closeButton->GetHeight() + border + 1) : belowCorners;
    fill(false, left + border, right - border, bottom + bottomLeft.y, belowBand);
    fill(false, left + bottomLeft.x, right - bottomRight.x, bottom + border,
         bottom + bottomRight.y);
    fill(band, left + topLeft.x, right - topRight.x, belowCorners, top - border);
    if (band) fill(true, left + border, right - border, belowBand, belowCorners);
  } else {
    const double afterCorners = left + topLeft.x;
    // The same along x: with left 0 and the sizes above, the band ends at 23 and the separator
    // lies at 22.5.
    const double afterBand = band ? left + closeButton->GetWidth() + border + 1 : afterCorners;
    fill(false, afterBand, right - topRight.x, bottom + border, top - border);
    fill(band, left + border, afterCorners, bottom + bottomLeft.y, top - topLeft.y);
    fill(false, right - topRight.x, right - border, bottom + bottomRight.y, top - topRight.y);
    if (band) fill(true, afterCorners, afterBand, bottom + border, top - border);
  }
}

void Toolbar::DrawBorders(const Box2& bounds, const ToolbarItem* closeButton) {
  constexpr double kOvershoot = 0.1;  // so that a line gets its last pixel
  const auto [left, bottom] = bounds.Min();
  const auto [right, top] = bounds.Max();
  const double border = m_borderWidth;
  if (closeButton && IsVertical()) {
    const double y = top - (border + closeButton->GetHeight()) - 0.5;
    DrawLine({left + border, y}, {right - border, y}, m_colors.separator);
  } else if (closeButton) {
    const double x = left + border + closeButton->GetWidth() + 0.5;
    DrawLine({x, bottom + border}, {x, top - border}, m_colors.separator);
  }

  // Each side is two dark lines about its middle, and a light one further in.
  const auto drawSide = [&](Vector2 from, Vector2 to, const Vector2& inwards, double highlightAt) {
    for (double shift : {-0.5, 0.5})
      DrawLine(from + inwards * shift, to + inwards * shift, m_colors.border);
    DrawLine(from + inwards * highlightAt, to + inwards * highlightAt, m_colors.highlight,
             m_highlightWidth);
  };
  // The plain top left corner gives the size for all four, so the lines meet the corners only if
  // these are equally large.
  const double cornerHeight = m_corners.topLeft.GetHeight();
  const double cornerWidth = m_corners.topLeft.GetWidth() - 1 + border / 2;
  for (int inwards : {1, -1}) {
    const double x = bounds.center.x - inwards * (bounds.halfSize.x - border / 2);
    drawSide({x, bottom + cornerHeight}, {x, top - cornerHeight + kOvershoot}, Vector2(inwards, 0),
             (border + m_highlightWidth) / 2);
  }
  for (int inwards : {-1, 1}) {
    const double y = bounds.center.y - inwards * (bounds.halfSize.y - border / 2);
    drawSide({left + cornerWidth, y}, {right - cornerWidth + kOvershoot, y}, Vector2(0, inwards),
             m_highlightWidth);
  }
}

void Toolbar::DrawItem(const ToolbarItem& item) {
  const bool grip = item.GetType() == ToolbarItem::GripHandle;
  if (!grip) DrawItemFill(item);
  DrawItemPicture(item);
  // Relies on the order of the states: Disabled, Normal and Selected come before MouseOver and get
  // no outline.
  if (grip || item.GetState() < MouseOver) return;
  const auto outline = [&](const Box2& box) {
    // Half a pixel smaller on each side, so that the line runs through the outermost pixels of the
    // cell: 0 to 24 becomes 0.5 to 23.5.
    DrawBox({box.center, box.halfSize - Vector2(0.5)}, m_colors.outline, WireOnTop);
  };
  outline(item.GetBounds());
  if (item.GetType() == ToolbarItem::FlyoutButton) outline(item.GetFlyoutIconBounds());
}

void Toolbar::DrawItemFill(const ToolbarItem& item) {
  const ToolbarItem::State state = item.GetState();
  if (item.GetType() != ToolbarItem::FlyoutButton) {
    if (state == MouseDown) DrawBox(item.GetBounds(), m_colors.mouseDown, Solid);
    if (state == MouseOver) DrawBox(item.GetBounds(), m_colors.mouseOver, Solid);
    if (state == Selected) DrawBox(item.GetBounds(), m_colors.selected, Solid);
    return;
  }
  // The pressed part gets the pressed colour and the other part the hover colour, so the cell
  // shows which of its two halves will act.
  if (state == MouseDown || state == MouseDownFlyout) {
    const auto colorOf = [&](bool down) { return down ? m_colors.mouseDown : m_colors.mouseOver; };
    DrawBox(item.GetNonFlyoutIconBounds(), colorOf(state == MouseDown), Solid);
    DrawBox(item.GetFlyoutIconBounds(), colorOf(state == MouseDownFlyout), Solid);
  } else if (state >= Selected) {
    DrawBox(item.GetBounds(), m_colors.mouseOver, Solid);
  }
  DrawIcon(m_flyoutIcon, item.GetFlyoutIconBounds().center - Vector2(0.5, 0));
}

// An icon of the item's own goes before the picture that its type would give it.
void Toolbar::DrawItemPicture(const ToolbarItem& item) {
  const Box2& cell = item.GetBounds();
  if (ResourceIcon2D icon = item.GetIcon(); hasTexture(icon)) {
    // DrawIcon replaces the icon's opacity, so the icon's own is passed along: 0.8 becomes 0.4
    // when disabled, before the fade of the panel.
    DrawIcon(icon, icon.GetPosition(), icon.GetOpacity() * (item.GetState() == Disabled ? 0.5 : 1));
  } else if (item.GetType() == ToolbarItem::GripHandle) {
    DrawIcon(m_gripHandleIcon.For(m_orientation), cell.center);
  } else if (item.GetType() == ToolbarItem::MoreControls) {
    DrawIcon(m_moreControlsIcon.For(m_orientation), cell.center);
  } else if (item.GetType() == ToolbarItem::Separator) {
    constexpr int kGapToBorder = 3;
    // The index of the axis along the toolbar: 1 is y. The separator has no extent on this axis
    // and lies across the toolbar.
    const int along = IsVertical() ? 1 : 0;
    Box2 line(cell.center, cell.halfSize - Vector2(kGapToBorder - m_padding));
    line.center[along] = std::floor(cell.center[along]) + 0.5;
    line.halfSize[along] = 0;
    DrawBox(line, m_colors.separator, WireOnTop);
  }
}

// The icon comes by value, so the position and the faded opacity never get into the stored one,
// where they would add up from frame to frame.
void Toolbar::DrawIcon(ResourceIcon2D icon, const Vector2& center, double opacity) {
  if (!hasTexture(icon)) return;
  icon.SetPosition(center);
  icon.SetOpacity(opacity * m_frameOpacity);
  m_renderer->RenderResourceIcon2D(&icon);
}

Renderer::MaterialParams Toolbar::MaterialOf(const ColorRGBA& color,
                                             Renderer::RenderState state) const {
  return {float(color.red),  float(color.green),
          float(color.blue), float(color.alpha * m_frameOpacity),
          TextureID::None,   state};
}

void Toolbar::DrawBox(const Box2& box, const ColorRGBA& color, Renderer::RenderState state) {
  // Four corners with three coordinates each.
  float corners[12];
  box.ToArray(corners, 0);
  const Renderer::MaterialParams material = MaterialOf(color, state);
  m_renderer->RenderGeometry(4, corners, nullptr, &material);
}

void Toolbar::DrawLine(const Vector2& from, const Vector2& to, const ColorRGBA& color,
                       float width) {
  // A width of 0 thus switches the highlight off.
  if (width <= 0) return;
  const float ends[] = {float(from.x), float(from.y), 0, float(to.x), float(to.y), 0};
  Renderer::MaterialParams material = MaterialOf(color, WireOnTop);
  // For lines, this field carries the width.
  material.visibilityFactor = width;
  m_renderer->RenderGeometry(2, ends, nullptr, &material);
}

}  // namespace Orbitor
