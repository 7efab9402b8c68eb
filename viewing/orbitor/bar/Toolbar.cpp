// The life of a toolbar, its settings, its items and its events. The other Toolbar*.cpp hold the
// rest.
#include "viewing/orbitor/bar/Toolbar.h"

#include <utility>

#include "viewing/orbitor/camera/CameraOperations.h"

namespace Orbitor {

bool Toolbar::Create() { return m_created = m_created || UpdateTextures(false); }

bool Toolbar::Destroy() {
  if (!m_created) return false;
  UpdateTextures(true);
  m_created = false;
  return true;
}

void Toolbar::ApplyItemChanges() {
  if (!m_created) return;
  UpdateTextures(false);
  Refresh();
}

bool Toolbar::UpdateTextures(bool release) {
  const std::vector<TextureID> before = std::exchange(m_usedTextures, {});
  if (!m_renderer) return false;
  for (TextureID texture : before) m_renderer->DecrementTextureUsage(texture);
  const auto use = [&](const auto&... icons) {
    (m_usedTextures.push_back(icons.GetTextureResourceID()), ...);
  };
  if (!release) {
    for (const ToolbarItem& item : m_items) {
      use(item.GetIcon());
      for (const ToolbarItem& other : item.GetFlyoutItems()) use(other.GetIcon());
    }
    use(m_flyoutIcon, m_gripHandleIcon.horizontal, m_gripHandleIcon.vertical,
        m_moreControlsIcon.horizontal, m_moreControlsIcon.vertical);
    for (const Corners* corners : {&m_corners, &m_highlightedCorners})
      use(corners->topLeft, corners->topRight, corners->bottomLeft, corners->bottomRight);
  }
  for (TextureID texture : m_usedTextures) m_renderer->IncrementTextureUsage(texture);
  m_renderer->ApplyTextureUsage();
  return true;
}

void Toolbar::RequestUpdate() {
  if (m_orbitor) m_orbitor->RequestApplicationUpdate();
}

void Toolbar::PostRefresh() {
  if (m_orbitor && !std::exchange(m_refreshPosted, true)) RequestUpdate();
}

void Toolbar::Refresh() {
  m_refreshPosted = false;
  if (!m_created) return;
  RecalculateLayout();
  Update();
}

void Toolbar::SetFlyoutIcon(TextureID texture, int width, int height) {
  m_flyoutIcon = makeToolbarIcon(texture, width, height);
}

void Toolbar::SetGripHandleIcon(Orientation orientation, TextureID texture, int width, int height) {
  m_gripHandleIcon.For(orientation) = makeToolbarIcon(texture, width, height);
}

void Toolbar::SetMoreControlsIcon(Orientation orientation, TextureID texture, int width,
                                  int height) {
  m_moreControlsIcon.For(orientation) = makeToolbarIcon(texture, width, height);
}

void Toolbar::SetCornerIcons(TextureID topLeft, TextureID topRight, TextureID bottomLeft,
                             TextureID bottomRight, int width, int height) {
  m_corners.Set({topLeft, topRight, bottomLeft, bottomRight}, width, height);
}

void Toolbar::SetCornerHighlightedIcons(TextureID topLeft, TextureID topRight, TextureID bottomLeft,
                                        TextureID bottomRight, int width, int height) {
  m_highlightedCorners.Set({topLeft, topRight, bottomLeft, bottomRight}, width, height);
}

void Toolbar::Corners::Set(const std::array<TextureID, 4>& textures, int width, int height) {
  topLeft = makeToolbarIcon(textures[0], width, height);
  topRight = makeToolbarIcon(textures[1], width, height);
  bottomLeft = makeToolbarIcon(textures[2], width, height);
  bottomRight = makeToolbarIcon(textures[3], width, height);
}

void Toolbar::SetPosition(Position position) {
  if (position == m_position || unsigned(position) > BottomLeft) return;
  m_position = position;
  m_orientation = position == Top || position == Bottom ? Horizontal : Vertical;
  OnPositionChanged();
  PostRefresh();
}

void Toolbar::SetOrientation(Orientation orientation) {
  if (std::exchange(m_orientation, orientation) != orientation) PostRefresh();
}

void Toolbar::SetViewportSize(int width, int height) {
  m_viewport = Vector2(width, height);
  ConstrainToViewport();
  Refresh();
}

void Toolbar::SetRibbonSize(int width, int height) {
  m_ribbon = Vector2(width, height);
  PostRefresh();
}

void Toolbar::SetSizeLimits(int width, int height) {
  const Vector2 limits(width, height);
  if (std::exchange(m_sizeLimits, limits) != limits) PostRefresh();
}

const ToolbarItem* Toolbar::FindItem(int tag) const {
  for (const ToolbarItem& item : m_items)
    if (item.GetTag() == tag || item.FindFlyoutItem(tag)) return &item;
  return nullptr;
}

ToolbarItem* Toolbar::FindItem(int tag) {
  return const_cast<ToolbarItem*>(std::as_const(*this).FindItem(tag));
}

// The list is open to its owner, so an index that was kept may have gone stale.
const ToolbarItem* Toolbar::ItemAt(Index index) const {
  return index && *index < m_items.GetCount() ? &m_items.GetAt(*index) : nullptr;
}

bool Toolbar::SetItemEnabled(int tag, bool enabled) {
  ToolbarItem* item = FindItem(tag);
  if (!item || item->IsEnabled() == enabled) return false;
  item->SetEnabled(enabled);
  PostRefresh();
  return true;
}

bool Toolbar::IsItemEnabled(int tag) const {
  const ToolbarItem* item = FindItem(tag);
  return item && item->IsEnabled();
}

bool Toolbar::SetItemExcluded(int tag, bool excluded) {
  ToolbarItem* item = FindItem(tag);
  if (!item || item->IsExcluded() == excluded) return false;
  item->SetExcluded(excluded);
  m_sizeGlide.wanted = true;
  PostRefresh();
  return true;
}

bool Toolbar::IsItemExcluded(int tag) const {
  const ToolbarItem* item = FindItem(tag);
  return item && item->IsExcluded();
}

bool Toolbar::IsItemHidden(int tag) const {
  const ToolbarItem* item = FindItem(tag);
  return item && item->IsHidden();
}

bool Toolbar::SetItemSelected(int tag, bool selected) {
  for (ToolbarItem& item : m_items) {
    const ToolbarItem* other = item.GetTag() == tag ? nullptr : item.FindFlyoutItem(tag);
    if (other && selected)
      item.StandFor(*other);
    else if ((!other && item.GetTag() != tag) || item.IsSelected() == selected)
      continue;
    item.SetSelected(selected);
    PostRefresh();
    return true;
  }
  return false;
}

bool Toolbar::IsItemSelected(int tag) const {
  const ToolbarItem* item = std::ranges::find(m_items, tag, &ToolbarItem::GetTag);
  return item != m_items.end() && item->IsSelected();
}

bool Toolbar::ChooseFlyoutItem(int tag) {
  ToolbarItem* item = FindItem(tag);
  if (!item || IsFlyoutItemChosen(tag)) return false;
  item->StandFor(*item->FindFlyoutItem(tag));
  PostRefresh();
  return true;
}

bool Toolbar::IsFlyoutItemChosen(int tag) const {
  return std::ranges::find(m_items, tag, &ToolbarItem::GetTag) != m_items.end();
}

const std::u16string& Toolbar::GetTooltip() const {
  static const std::u16string kNone;
  const ToolbarItem* item = ItemAt(m_hoverItem);
  return item && !m_leftButtonDown ? item->tooltip : kNone;
}

int Toolbar::GetCurrentTooltipItemTag() const {
  const ToolbarItem* item = ItemAt(m_hoverItem);
  return item && !m_leftButtonDown ? item->GetTag() : 0;
}

void Toolbar::OnItemClicked(const ToolbarItem& item) {
  m_observers.Notify(&ToolbarObserver::OnItemClicked, item);
}

void Toolbar::OnItemMouseDown(const ToolbarItem& item) {
  if (m_observers.NotifyUntil([&](ToolbarObserver& each) { return each.OnItemMouseDown(item); }))
    PostRefresh();
}

void Toolbar::OnItemMouseEnter(const ToolbarItem& item) {
  m_observers.Notify(&ToolbarObserver::OnItemMouseEnter, item);
}

void Toolbar::OnItemMouseExit(const ToolbarItem& item) {
  m_observers.Notify(&ToolbarObserver::OnItemMouseExit, item);
}

void Toolbar::OnItemFlyoutOpened(ToolbarItem& item) {
  const int tag = item.GetTag();
  if (!m_observers.NotifyUntil(
          [&](ToolbarObserver& each) { return each.OnItemFlyoutOpened(item); }))
    return;
  if (ToolbarItem* button = FindItem(tag)) {
    if (button->GetTag() == tag) button->StandFor(item);
    item = *button;
  }
  PostRefresh();
  OnItemClicked(item);
}

void Toolbar::OnItemContextMenu(const ToolbarItem& item) {
  if (m_observers.NotifyUntil([&](ToolbarObserver& each) { return each.OnItemContextMenu(item); }))
    PostRefresh();
}

void Toolbar::OnItemVisibilityChanged(const ToolbarItem& item) {
  m_observers.Notify(&ToolbarObserver::OnItemVisibilityChanged, item);
}

void Toolbar::OnPositionChanged() { m_observers.Notify(&ToolbarObserver::OnPositionChanged); }

void Toolbar::OnToolbarDragged() { m_observers.Notify(&ToolbarObserver::OnToolbarDragged); }

}  // namespace Orbitor
