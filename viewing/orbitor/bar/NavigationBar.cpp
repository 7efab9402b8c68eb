#include "viewing/orbitor/bar/NavigationBar.h"

#include <functional>
#include <utility>

#include "viewing/orbitor/camera/CameraOperations.h"

namespace Orbitor {
namespace {

using enum NavigationBar::Tag;

struct WheelButton {
  Helmdial::WheelType wheel;
  NavigationBar::Tag tag;
  int texture, tooltip;
};
constexpr WheelButton kWheelButtons[] = {
    {Helmdial::FULL_NAVIGATION, FullNavigationTag, 155, 91},
    {Helmdial::MINI_FULL_NAVIGATION, MiniFullNavigationTag, 156, 92},
    {Helmdial::MINI_VIEW_OBJECT, MiniViewObjectTag, 157, 93},
    {Helmdial::MINI_TOUR_BUILDING, MiniTourBuildingTag, 158, 94},
    {Helmdial::VIEW_OBJECT, ViewObjectTag, 159, 95},
    {Helmdial::TOUR_BUILDING, TourBuildingTag, 160, 96},
    {Helmdial::TWO_D, TwoDTag, 161, 97}};

constexpr int kButtonPicture = 32, kSmallPicture = 8;  // pixels
constexpr int kFlyoutBand = 10;

// What the fixed items are made from. Sizes are those of the cells.
struct ItemRecipe {
  ToolbarItem::Type type = ToolbarItem::Button;
  int width = NavigationBar::COMMON_ITEM_WIDTH, height = NavigationBar::COMMON_ITEM_HEIGHT;
  TextureID texture = TextureID::None;
  int pictureSize = kButtonPicture;
  StringID tooltip = StringID::None;
};
constexpr ItemRecipe button(int texture, int tooltip) {
  return {.texture = TextureID{texture}, .tooltip = StringID{tooltip}};
}
constexpr ItemRecipe kGyroboxButton = button(154, 90), kPlayreelButton = button(170, 98);
constexpr ItemRecipe kClose{
    ToolbarItem::CloseButton, 10, 10, TextureID{147}, kSmallPicture, StringID{86}};
constexpr ItemRecipe kCustomize{
    ToolbarItem::CustomizeButton, 10, 10, TextureID{148}, kSmallPicture, StringID{87}};
constexpr ItemRecipe kGrip{
    .type = ToolbarItem::GripHandle, .width = 24, .height = 12, .tooltip = StringID{88}};
constexpr ItemRecipe kMoreControls{
    .type = ToolbarItem::MoreControls, .width = 12, .height = 12, .tooltip = StringID{89}};
constexpr ItemRecipe kSeparator{.type = ToolbarItem::Separator, .width = 4, .height = 4};

ToolbarItem makeItem(Renderer& renderer, int tag, const ItemRecipe& recipe) {
  ToolbarItem item;
  item.SetTag(tag);
  item.SetType(recipe.type);
  item.SetSize(recipe.width, recipe.height);
  item.SetHidden(recipe.type == ToolbarItem::MoreControls);
  if (recipe.texture != TextureID::None)
    item.SetIcon(recipe.texture, recipe.pictureSize, recipe.pictureSize);
  if (recipe.tooltip != StringID::None) item.tooltip = renderer.GetString(recipe.tooltip);
  return item;
}

ToolbarItem makeWheelChooser(Renderer& renderer) {
  ToolbarItem chooser = makeItem(renderer, 0, {.type = ToolbarItem::FlyoutButton});
  chooser.SetFlyoutIconSize(kFlyoutBand);
  for (const WheelButton& each : kWheelButtons)
    chooser.GetFlyoutItems().Append(
        makeItem(renderer, each.tag, button(each.texture, each.tooltip)));
  chooser.StandFor(chooser.GetFlyoutItems().GetAt(0));
  return chooser;
}

void decorate(Toolbar& toolbar) {
  constexpr int size = kSmallPicture;
  toolbar.SetFlyoutIcon(TextureID{149}, size, size);
  toolbar.SetMoreControlsIcon(Toolbar::Horizontal, TextureID{152}, size, size);
  toolbar.SetMoreControlsIcon(Toolbar::Vertical, TextureID{153}, size, size);
  toolbar.SetCornerIcons(TextureID{171}, TextureID{172}, TextureID{173}, TextureID{174}, size,
                         size);
  toolbar.SetCornerHighlightedIcons(TextureID{175}, TextureID{176}, TextureID{177}, TextureID{178},
                                    size, size);
}

struct MenuPlace {
  int x, y;
  explicit MenuPlace(const ToolbarItem& item)
      : x(item.GetBounds().Max().x), y(item.GetBounds().Min().y) {}
};

}  // namespace

bool NavigationBar::Create() {
  if (m_toolbar || !m_orbitor || !m_renderer) return false;
  m_toolbar = InstantiateToolbar();
  if (!m_toolbar) return false;
  m_toolbar->SetOrbitor(m_orbitor);
  m_toolbar->SetRenderer(m_renderer);
  decorate(*m_toolbar);
  PlaceToolbar();
  m_toolbar->SetVisible(m_visible);
  PopulateItems();
  const bool created = m_toolbar->Create();
  if (created) {
    m_toolbarObserver = std::make_unique<NavigationBarToolbarObserver>(m_toolbar.get(), this);
    m_toolbar->AddObserver(m_toolbarObserver.get());
  }
  m_toolbar->SetWantAnimation(true);
  return created;
}

bool NavigationBar::Destroy() {
  if (!m_toolbar) return false;
  m_toolbar->RemoveObserver(m_toolbarObserver.get());
  m_toolbarObserver.reset();
  return std::exchange(m_toolbar, nullptr)->Destroy();
}

void NavigationBar::PopulateItems() {
  if (!m_toolbar || !m_renderer) return;
  ToolbarItem::List& items = m_toolbar->GetItems();
  const auto append = [&](Tag tag, const ItemRecipe& recipe, bool excluded = false) {
    ToolbarItem item = makeItem(*m_renderer, tag, recipe);
    item.SetExcluded(excluded);
    items.Append(item);
  };
  append(GyroboxTag, kGyroboxButton, m_gyroboxVisible || m_gyroboxItemExcluded);
  append(CloseTag, kClose);
  append(CustomizeTag, kCustomize);
  append(GripTag, kGrip, IsLinkedToGyrobox());
  items.Append(makeWheelChooser(*m_renderer));
  append(FirstSeparatorTag, kSeparator);
  PopulateApplicationItems();
  append(SecondSeparatorTag, kSeparator);
  append(PlayreelTag, kPlayreelButton);
  append(MoreControlsTag, kMoreControls);
  OnItemsPopulated();
}

void NavigationBar::SetLocation(Location location, const Vector2& offset) {
  m_location = location;
  m_locationOffset = offset;
  if (m_toolbar) {
    PlaceToolbar();
    m_toolbar->Refresh();  // also if it only moves along its edge
  }
  UpdateGrip();
}

void NavigationBar::PlaceToolbar() {
  m_toolbar->SetEdgeOffset(m_locationOffset);
  if (Left <= m_location && m_location <= Bottom)
    m_toolbar->SetPosition(Toolbar::Position(m_location - Left));
}

NavigationBar::Location NavigationBar::GetLocation() {
  if (!m_toolbar) return m_location;
  const Toolbar::Position position = m_toolbar->GetPosition();
  return m_location =
             position <= Toolbar::Bottom ? Location(int(position) + Left) : LinkedToGyrobox;
}

const Vector2& NavigationBar::GetLocationOffset() {
  if (m_toolbar) m_locationOffset = m_toolbar->GetEdgeOffset();
  return m_locationOffset;
}

void NavigationBar::SetLinkedToGyrobox(bool link) {
  if (link == IsLinkedToGyrobox()) return;
  m_location = link ? LinkedToGyrobox : Right;
  m_locationOffset = {};
  if (!link && m_toolbar) {
    m_toolbar->ConvertToEdgePosition();
    GetLocation();
    GetLocationOffset();
  }
  UpdateGrip();
}

void NavigationBar::UpdateGrip() {
  SetItemExcluded(GripTag, IsLinkedToGyrobox());
  if (m_orbitor) m_orbitor->RequestApplicationUpdate();
}

void NavigationBar::SetVisible(bool visible) {
  m_visible = visible;
  if (m_toolbar) m_toolbar->SetVisible(visible);
}

void NavigationBar::SetGyroboxIsVisible(bool visible) {
  if (std::exchange(m_gyroboxVisible, visible) != visible)
    SetItemExcluded(GyroboxTag, m_gyroboxItemExcluded);
}

void NavigationBar::SetActiveHelmdial(Helmdial::WheelType wheel) {
  if (std::exchange(m_activeWheel, wheel) == wheel) return;
  if (wheel == Helmdial::NO_WHEEL) SetItemSelected(FullNavigationTag, false);  // the whole chooser
  for (const WheelButton& each : kWheelButtons)
    if (each.wheel == wheel) SetItemSelected(each.tag, true);
}

bool NavigationBar::SetItemExcluded(int tag, bool excluded) {
  if (tag == GyroboxTag) {
    m_gyroboxItemExcluded = excluded;
    excluded |= m_gyroboxVisible;
  }
  if (!m_toolbar || !m_toolbar->SetItemExcluded(tag, excluded)) return false;
  UpdateSeparators();
  return true;
}

void NavigationBar::UpdateSeparators() {
  const bool nothingBefore =
      m_toolbar->IsItemExcluded(GyroboxTag) && m_toolbar->IsItemExcluded(FullNavigationTag);
  const bool nothingAfter = m_toolbar->IsItemExcluded(PlayreelTag);
  const bool nothingBetween = !HasApplicationItems();
  m_toolbar->SetItemExcluded(FirstSeparatorTag, nothingBefore || nothingBetween);
  m_toolbar->SetItemExcluded(SecondSeparatorTag, nothingAfter || nothingBetween);
}

bool NavigationBar::HasApplicationItems() const {
  bool between = false;
  for (const ToolbarItem& item : m_toolbar->GetItems()) {
    if (between && item.GetTag() == SecondSeparatorTag) break;
    if (between && !item.IsExcluded()) return true;
    between |= item.GetTag() == FirstSeparatorTag;
  }
  return false;
}

bool NavigationBar::IsItemExcluded(int tag) const {
  return tag == GyroboxTag ? m_gyroboxItemExcluded : m_toolbar && m_toolbar->IsItemExcluded(tag);
}

bool NavigationBar::IsItemHidden(int tag) const {
  return !(tag == GyroboxTag && m_gyroboxItemExcluded) && m_toolbar && m_toolbar->IsItemHidden(tag);
}

const std::u16string& NavigationBar::GetTooltip() const {
  static const std::u16string kNone;
  return m_toolbar ? m_toolbar->GetTooltip() : kNone;
}

void NavigationBar::SetViewportSize(int width, int height) {
  if (m_toolbar) m_toolbar->SetViewportSize(width, height);
}

void NavigationBar::Draw() {
  if (m_toolbar) m_toolbar->Draw();
}

bool NavigationBar::OnMouseMove(int x, int y) { return m_toolbar && m_toolbar->OnMouseMove(x, y); }

bool NavigationBar::OnLeftMouseDown(int x, int y) {
  return m_toolbar && m_toolbar->OnLeftMouseDown(x, y);
}

bool NavigationBar::OnLeftMouseUp(int x, int y) {
  return m_toolbar && m_toolbar->OnLeftMouseUp(x, y);
}

bool NavigationBar::OnRightMouseDown(int x, int y) {
  return m_toolbar && m_toolbar->OnRightMouseDown(x, y);
}

bool NavigationBar::OnRightMouseUp(int x, int y) {
  return m_toolbar && m_toolbar->OnRightMouseUp(x, y);
}

bool NavigationBar::ChooseFlyoutItem(int tag) {
  return m_toolbar && m_toolbar->ChooseFlyoutItem(tag);
}

bool NavigationBar::IsFlyoutItemChosen(int tag) const {
  return m_toolbar && m_toolbar->IsFlyoutItemChosen(tag);
}

bool NavigationBar::IsItemEnabled(int tag) const {
  return m_toolbar && m_toolbar->IsItemEnabled(tag);
}

bool NavigationBar::IsItemSelected(int tag) const {
  return m_toolbar && m_toolbar->IsItemSelected(tag);
}

bool NavigationBar::SetItemEnabled(int tag, bool enabled) {
  return m_toolbar && m_toolbar->SetItemEnabled(tag, enabled);
}

bool NavigationBar::SetItemSelected(int tag, bool selected) {
  return m_toolbar && m_toolbar->SetItemSelected(tag, selected);
}

void NavigationBar::OnItemClicked(const ToolbarItem& item) {
  m_observers.Notify(&NavigationBarObserver::OnItemClicked, item.GetTag());
}

bool NavigationBar::OnItemPressed(const ToolbarItem& item) {
  const MenuPlace at(item);
  if (item.GetTag() == CustomizeTag)
    return m_observers.NotifyUntil([&](auto& each) { return each.OnCustomizePressed(at.x, at.y); });
  if (item.GetTag() != MoreControlsTag) return false;
  int chosen = 0;
  m_observers.NotifyUntil([&](auto& each) {
    chosen = each.OnMoreControlsPressed(at.x, at.y);
    return chosen != 0;
  });
  if (chosen == 0) return false;
  ChooseFlyoutItem(chosen);
  m_observers.Notify(&NavigationBarObserver::OnItemClicked, chosen);
  return true;
}

bool NavigationBar::OnItemFlyoutPressed(ToolbarItem& item) {
  const MenuPlace at(item);
  int tag = item.GetTag();
  const bool chosen = m_observers.NotifyUntil([&](auto& each) {
    return each.OnItemFlyoutPressed(tag, at.x, at.y) && tag != item.GetTag();
  });
  if (chosen) ChooseFlyoutItem(tag);
  return chosen;
}

bool NavigationBar::OnItemContextMenu(const ToolbarItem& item) {
  const int tag = item.GetTag();
  if (tag < MoreControlsTag || tag == FirstSeparatorTag || tag == SecondSeparatorTag) return false;
  const MenuPlace at(item);
  return m_observers.NotifyUntil(
      [&](auto& each) { return each.OnItemContextMenu(tag, at.x, at.y); });
}

void NavigationBar::OnItemVisibilityChanged(const ToolbarItem& item) {
  if (item.GetTag() == MoreControlsTag)
    m_observers.Notify(&NavigationBarObserver::OnMoreControlsVisibilityChanged, !item.IsHidden());
}

void NavigationBar::OnItemsPopulated() {
  m_observers.Notify(&NavigationBarObserver::OnItemsPopulated);
}

void NavigationBar::OnPopulateApplicationItems() {
  if (m_toolbar)
    m_observers.Notify(&NavigationBarObserver::OnPopulateApplicationItems,
                       std::ref(m_toolbar->GetItems()));
}

void NavigationBar::OnPositionChanged(bool dragged) {
  m_observers.Notify(&NavigationBarObserver::OnPositionChanged, dragged);
}

void NavigationBarToolbarObserver::OnItemClicked(const ToolbarItem& item) {
  m_bar->OnItemClicked(item);
}

bool NavigationBarToolbarObserver::OnItemMouseDown(const ToolbarItem& item) {
  return m_bar->OnItemPressed(item);
}

bool NavigationBarToolbarObserver::OnItemFlyoutOpened(ToolbarItem& item) {
  return m_bar->OnItemFlyoutPressed(item);
}

bool NavigationBarToolbarObserver::OnItemContextMenu(const ToolbarItem& item) {
  return m_bar->OnItemContextMenu(item);
}

void NavigationBarToolbarObserver::OnItemVisibilityChanged(const ToolbarItem& item) {
  m_bar->OnItemVisibilityChanged(item);
}

void NavigationBarToolbarObserver::OnPositionChanged() { m_bar->OnPositionChanged(false); }

void NavigationBarToolbarObserver::OnToolbarDragged() { m_bar->OnPositionChanged(true); }

}  // namespace Orbitor
